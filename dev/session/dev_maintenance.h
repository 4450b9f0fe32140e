#pragma once
// The state of a calibration and of the diagnostics.

#include <atomic>
#include <vector>

#include "dev/dev_types.h"

class COsThread;

struct DevCalibration {
    std::atomic<EDEVSTS> status{DEV_STS_PROCESSERROR};  // busy while it runs, and when the scanner was
    std::atomic<bool> running{false};                   // the thread has work to do
    std::atomic<bool> ended{false};                     // calibrateend has been sent
    std::atomic<bool> givenup{false};                   // nobody waits for the paper any more
    std::atomic<long long> lampready{0};                // seconds since 1970
    COsThread* thread = nullptr;

    void Finish(EDEVSTS outcome)
    {
        status = outcome;
        running = false;
    }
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
