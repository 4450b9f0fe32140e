// Times single log calls with Google Benchmark: two loops of debug lines, one loop of progress
// lines, and a plain stdio loop that formats and appends a similar line. Each benchmark puts a
// LogBenchFile on its stack, which makes a folder, points the global g_poslog at a new log there
// and undoes both at the end. Because they share that global, two of these benchmarks must not run
// at the same time.
#define OS_UNIT "log_bench"

// Log lines that are dropped, and lines that are written, beside the same work done with the C library.

#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cstdio>
#include <ctime>
#include <filesystem>
#include <string>

#include "os/core/log/os_coslog.h"
#include "os/core/os_habits.h"

namespace {

struct LogBenchFile {
    LogBenchFile()
    {
        std::filesystem::create_directories(folder);
        g_poslog = new COsLog("bench", nullptr, 0, nullptr);
        g_poslog->Setup(path.c_str(), 0, nullptr, nullptr);
    }
    ~LogBenchFile()
    {
        delete g_poslog;
        g_poslog = nullptr;
        std::filesystem::remove_all(folder);
    }

    // The process id keeps the folders of two runs at the same time apart, as the destructor
    // removes the whole folder.
    const std::string folder = "/tmp/suite_bench_" + std::to_string(getpid());
    // Must stay below folder: members are initialized in the order of their declaration, and this
    // one reads folder.
    const std::string path = folder + "/bench.log";
};

void LogDroppedDetail(benchmark::State& state)
{
    const LogBenchFile file;
    for (auto _ : state)
        OsLogDebug("a detail %d", 1);
}
BENCHMARK(LogDroppedDetail);

void LogDroppedByMask(benchmark::State& state)
{
    const LogBenchFile file;
    g_poslog->SetDebugLevel(0x40);
    for (auto _ : state)
        OsLogDebug("a detail %d", 1);
}
BENCHMARK(LogDroppedByMask);

void LogWrittenLine(benchmark::State& state)
{
    const LogBenchFile file;
    for (auto _ : state)
        OsLogProgress("thr>>> starting <%s> %d", "a thread", 1);
}
BENCHMARK(LogWrittenLine)->Threads(1);

// What a line costs at least when the file isn't kept open: time, text, fopen, fprintf, fclose.
void LogStdioLine(benchmark::State& state)
{
    const LogBenchFile file;
    for (auto _ : state) {
        timespec now;
        tm local;
        clock_gettime(CLOCK_REALTIME, &now);
        localtime_r(&now.tv_sec, &local);
        // The "a" appends as a log does, so the file grows with the iterations; the "e" opens it
        // close-on-exec.
        FILE* const stream = fopen(file.path.c_str(), "ae");
        fprintf(stream, "%05d %02d%02d%02d%03ld %-32.32s %5d %5d T%04d S%d V%c thr>>> starting <%s> %d\r\n", 1,
                local.tm_hour, local.tm_min, local.tm_sec, now.tv_nsec / 1000000, OS_UNIT, __LINE__, 0, gettid(), 9, 'P',
                "a thread", 1);
        fclose(stream);
    }
}
BENCHMARK(LogStdioLine);

}  // namespace
