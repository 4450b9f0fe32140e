#pragma once
// What waits to be told to the front end.

#include <atomic>

#include "dev/dev_types.h"

class COsSync;

inline constexpr int kDevEventSlots = 32;

// One queued driver event. Kind 0: the slot is empty.
struct DevEventSlot {
    EDEVEVENT kind;
    char name[32];  // "adf" or "flatbed" for buttons
    char text[4096];
};

// Driver events. The slots are packed at the front, oldest first, under one lock for all device objects.
struct DevEvents {
    DevEventSlot slots[kDevEventSlots] = {};
    char name[512] = {};  // of the event object that the front end waits for
    COsSync* event = nullptr;
    std::atomic<bool> skipsending{false};
    std::atomic<bool> allowimageavailable{false};
};
