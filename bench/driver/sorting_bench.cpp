// With 12 groups of 2 barcode rules, 12 patch rules and 3 size rules: a changed setting takes less than 300 microseconds,
// the report of all rules less than 3 milliseconds, and choosing a profile that holds them less than 15.
#include <benchmark/benchmark.h>

#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/sortrules.h"

namespace {

std::string SortingRules()
{
    return OsTestBarcodeRules(12, 2) + OsTestMultifeedRule() + OsTestPatchRules(12) + OsTestSizeRules();
}

void SortingCommand(benchmark::State& state, const std::string& request)
{
    OsTestDatabase database("everything");
    database->SorterSetXml(DB_SORTER_FEATURES_ALL, SortingRules().c_str(), false);
    for (auto _ : state)
        if (!OsPtr<char>(database->GetDbSorter()->ProcessSortmgrSend(request.c_str())))
            state.SkipWithError("it failed");
}

void SortingChooseProfile(benchmark::State& state)
{
    OsTestDatabase database("everything");
    database->SorterSetXml(DB_SORTER_FEATURES_ALL, SortingRules().c_str(), false);
    database->ProfileCreate("Sorted", nullptr);
    for (auto _ : state) {
        state.PauseTiming();
        database->ProfileSetCurrent("Color");
        state.ResumeTiming();
        if (database->ProfileSetCurrent("Sorted") != OS_STS_SUCCESS)
            state.SkipWithError("no such profile");
    }
}

}  // namespace

BENCHMARK_CAPTURE(
    SortingCommand, ,
    "<sortmgrsettingchanged><sortbarcodeconfig><sortbarcodeenable>true</sortbarcodeenable></sortbarcodeconfig></sortmgrsettingchanged>")
    ->Name("sorting/change a setting")
    ->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(SortingCommand, ,
                  "<sortmgrget><sortbarcodeconfig/><sortmultifeedconfig/><sortpatchconfig/><sortsizeconfig/></sortmgrget>")
    ->Name("sorting/report all")
    ->Unit(benchmark::kMillisecond);
BENCHMARK(SortingChooseProfile)->Name("sorting/choose a profile")->Unit(benchmark::kMillisecond);
