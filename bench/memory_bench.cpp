// One allocation and its release among 1,000 live blocks, beside calloc and free of the same size. The tracked pair may
// cost three times the plain one.
#define OS_UNIT "bench"
#include <benchmark/benchmark.h>

#include <cstdlib>
#include <thread>
#include <vector>

#include "os/core/os_habits.h"

namespace {

constexpr int kMemoryLive = 1000;

// The C library's allocator takes no locks before a process has its first further thread; all of the suite's have some.
void MemoryHaveThreads()
{
    std::thread([] {}).join();
}

void MemoryTracked(benchmark::State& state)
{
    MemoryHaveThreads();
    COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    const size_t size = static_cast<size_t>(state.range(0));
    std::vector<void*> live(kMemoryLive);
    for (void*& block : live)
        block = OsAlloc(size);
    size_t at = 0;
    for (auto _ : state) {
        OsFree(live[at]);
        benchmark::DoNotOptimize(live[at] = OsAlloc(size));
        at = (at + 7) % kMemoryLive;
    }
    for (void* block : live)
        OsFree(block);
}

void MemoryPlain(benchmark::State& state)
{
    MemoryHaveThreads();
    const size_t size = static_cast<size_t>(state.range(0));
    std::vector<void*> live(kMemoryLive);
    for (void*& block : live)
        block = calloc(1, size);
    size_t at = 0;
    for (auto _ : state) {
        free(live[at]);
        benchmark::DoNotOptimize(live[at] = calloc(1, size));
        at = (at + 7) % kMemoryLive;
    }
    for (void* block : live)
        free(block);
}

void MemoryThreadBuffer(benchmark::State& state)
{
    COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    const size_t size = static_cast<size_t>(state.range(0));
    for (auto _ : state)
        benchmark::DoNotOptimize(memory.ThreadSafeAlloc("bench", size, OS_UNIT, __LINE__, OS_LOG_MEMORY));
}

}  // namespace

BENCHMARK(MemoryTracked)->Name("memory/OsAlloc+OsFree")->Arg(100)->Arg(4096)->Arg(65536);
BENCHMARK(MemoryPlain)->Name("memory/calloc+free")->Arg(100)->Arg(4096)->Arg(65536);
BENCHMARK(MemoryThreadBuffer)->Name("memory/ThreadSafeAlloc again")->Arg(65536);
