#pragma once
// A row of the transport beside a plain client.

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>

inline double BenchMs(int times, const std::function<void()>& work)
{
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < times; ++i)
        work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count();
}

// Each side says how long its round took; the best rounds count.
inline void BenchRow(const char* work, int times, const char* target, const std::function<double()>& ours,
                     const std::function<double()>& plain, int rounds = 9)
{
    double best[] = {ours(), plain()};
    for (int round = 1; round < rounds; ++round) {
        best[0] = std::min(best[0], ours());
        best[1] = std::min(best[1], plain());
    }
    printf("%-36s %9.3f ms, plain %9.3f ms: %.2f times (%s)\n", work, best[0] / times, best[1] / times, best[0] / best[1],
           target);
}
