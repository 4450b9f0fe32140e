// The capability database as a front end's user feels it: opening a session, changing one setting with all the rules that
// follow (100 microseconds at most), and choosing a profile (100 milliseconds at most).
#include <benchmark/benchmark.h>

#include "tests/support/driver/database.h"

namespace {

void DatabaseOpen(benchmark::State& state)
{
    for (auto _ : state)
        OsTestDatabase database("everything");
}

void DatabaseSet(benchmark::State& state)
{
    OsTestDatabase database("everything");
    int value = 0;
    for (auto _ : state)
        database->SetCurrentLongFromIdBin(DB_ID_CONTRAST, DB_BIN_COLOR_FRONT, ++value % 10);
}

void DatabaseChooseProfile(benchmark::State& state)
{
    OsTestDatabase database("everything");
    bool color = false;
    for (auto _ : state) {
        color = !color;
        if (database->ProfileSetCurrent(color ? "Color" : "Black and white") != OS_STS_SUCCESS)
            state.SkipWithError("no such profile");
    }
}

}  // namespace

BENCHMARK(DatabaseOpen)->Name("database/open")->Unit(benchmark::kMillisecond);
BENCHMARK(DatabaseSet)->Name("database/set")->Unit(benchmark::kMicrosecond);
BENCHMARK(DatabaseChooseProfile)->Name("database/choose a profile")->Unit(benchmark::kMillisecond);

int main(int argc, char** argv)
{
    const OsTestInstallation installation;
    installation.AddModel("");  // this driver doesn't lie in a model's folder
    const OsTestDriverServices services(0);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
