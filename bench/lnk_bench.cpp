#define OS_UNIT "lnk_bench"

// The framework's list beside std::list: its users mostly append, walk, and take from the front.

#include <benchmark/benchmark.h>

#include <list>
#include <random>

#include "os/core/memory/os_coslnk.h"
#include "os/core/memory/os_cosmem.h"

namespace {

struct LnkBenchItem {
    int key;
    char rest[60];
};

int LnkBenchCompare(const void* a, const void* b)
{
    return static_cast<const LnkBenchItem*>(a)->key - static_cast<const LnkBenchItem*>(b)->key;
}

void ListCOsLnk(benchmark::State& state)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    COsLnk list(sizeof(LnkBenchItem), 64);
    long sum = 0;
    for (auto _ : state) {
        for (int i = 0; i < state.range(0); ++i) {
            const LnkBenchItem item{i};
            list.Add(&item);
        }
        for (const LnkBenchItem& item : OsLnkItems<LnkBenchItem>(list, __func__, OS_UNIT, __LINE__))
            sum += item.key;
        while (!list.IsEmpty()) {
            const LnkBenchItem item =
                *static_cast<LnkBenchItem*>(list.GetFirstAndLock(__func__, OS_UNIT, __LINE__, true, true));
            list.Unlock();
            list.Remove(&item, false, true);
        }
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ListCOsLnk)->Arg(100)->Arg(10000);

void ListStdList(benchmark::State& state)
{
    std::list<LnkBenchItem> list;
    long sum = 0;
    for (auto _ : state) {
        for (int i = 0; i < state.range(0); ++i)
            list.push_back({i});
        for (const LnkBenchItem& item : list)
            sum += item.key;
        while (!list.empty())
            list.pop_front();
    }
    benchmark::DoNotOptimize(sum);
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(ListStdList)->Arg(100)->Arg(10000);

void SortCOsLnk(benchmark::State& state)
{
    const COsMem memory(OS_MEMMETHOD_GLOBALALLOC, 1);
    std::mt19937 random(1);
    for (auto _ : state) {
        state.PauseTiming();
        COsLnk list(sizeof(LnkBenchItem), 1024);
        for (int i = 0; i < state.range(0); ++i) {
            const LnkBenchItem item{static_cast<int>(random() >> 1)};
            list.Add(&item);
        }
        state.ResumeTiming();
        list.Sort(LnkBenchCompare, true);
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(SortCOsLnk)->Arg(10000);

void SortStdList(benchmark::State& state)
{
    std::mt19937 random(1);
    for (auto _ : state) {
        state.PauseTiming();
        std::list<LnkBenchItem> list;
        for (int i = 0; i < state.range(0); ++i)
            list.push_back({static_cast<int>(random() >> 1)});
        state.ResumeTiming();
        list.sort([](const LnkBenchItem& a, const LnkBenchItem& b) { return a.key < b.key; });
    }
    state.SetItemsProcessed(state.iterations() * state.range(0));
}
BENCHMARK(SortStdList)->Arg(10000);

}  // namespace
