#pragma once
// The real service in the sandbox, with its own pauses. Each TEST of this folder is a row, measured in a sandbox of its own.

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>
#include <vector>

#include "tests/support/sandbox/sandbox.h"

using RowClock = std::chrono::steady_clock;

inline double RowMsSince(RowClock::time_point begin)
{
    return std::chrono::duration<double, std::milli>(RowClock::now() - begin).count();
}

inline double RowMedian(std::vector<double> values)
{
    std::ranges::sort(values);
    return values.empty() ? 0 : values[values.size() / 2];
}
