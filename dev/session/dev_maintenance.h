#pragma once
// The state of a calibration and of the diagnostics, and who holds the scanner.

#include <atomic>
#include <chrono>
#include <mutex>
#include <vector>

#include "dev/dev_types.h"

class COsThread;

// All under the lock.
struct DevResource {
    std::mutex lock;
    int commands = 0;   // that run with the scanner's lock, or would have it if it weren't locked for longer
    bool kept = false;  // a thread went on with the lock of one
};

struct DevCalibration {
    std::atomic<EDEVSTS> status{DEV_STS_PROCESSERROR};  // busy while it runs, and when the scanner was
    std::atomic<bool> running{false};                   // the thread has work to do
    std::atomic<bool> begun{false};                     // the scanner is in it until calibrateend
    std::atomic<bool> ended{false};                     // calibrateend has been sent
    std::atomic<bool> givenup{false};                   // nobody waits for the paper or the lamps any more
    std::atomic<std::chrono::steady_clock::time_point> lampready{};
    COsThread* thread = nullptr;
};

// The value that keeps a part of the scanner moving while diagnostics are open.
constexpr int DevCycleOf(EDBID part)
{
    return part == DB_ID_DIAGFLATBED ? int{DB_ID_DIAGFLATBED_ENUM_CYCLE} : int{DB_ID_DIAGCOOLINGFAN_ENUM_CYCLE};
}

struct DevDiagnostic {
    int nesting = 0;             // begins without an end
    unsigned papersources = 0;   // bits of those at which an elevator can stop
    std::vector<int> positions;  // where each part that can cycle was moved last; the thread's while it runs
    COsThread* thread = nullptr;
};
