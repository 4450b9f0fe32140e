#pragma once
// The record through which the log, information and diagnostic commands collect what a scanner tells.

#include <cstddef>
#include <cstdint>

#include "db/core/db_types.h"

// Further data files of one report: names of the second and later ones lie one after another in one buffer.
inline constexpr int kDeviceLogNames = 256;
inline constexpr int32_t kDeviceLogNameBuffer = 65536;

// Plain data: zero it before use. The owner frees the two pointers with the tracked allocator.
struct DeviceLog {
    EDBID_FIRMWARE firmware;  // whose log
    EDBID_LOG log;            // which one
    uint8_t firstlog;
    uint8_t lastlog;
    uint8_t scannerlogs;
    char logtype[512];  // as the module names it
    char filename[512];
    int32_t datasize;  // of the file, or of the last data file
    char* names;       // null until a report has a second data file
    int32_t namescapacity;
    int32_t nameoffsets[kDeviceLogNames];  // into names; -1: none
    char* text;                            // the log itself, when it isn't in a file
    size_t textlength;
    char sharedmemory[512];  // the name of the block in which a module left its log
    char information[512];
    char version[512];
};
