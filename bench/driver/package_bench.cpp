// 200 profiles with 20 MB of pictures: an export, and an import without the reload, take at most twice as long as a copy of
// the folder that is flushed.
#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <filesystem>

#include "db/profiles/db_profiles.h"
#include "os/core/os_guards.h"
#include "tests/support/driver/database.h"

namespace {

// The profiles of the other rows stay few.
class PackageBench {
public:
    PackageBench()
    {
        for (int profile = 0; profile < 200; ++profile) {
            const std::string name = std::to_string(profile);
            OsTestInstallation::Write(folder + "/" + name + ".profile",
                                      "<profile><header></header>" + std::string(20000, ' '));
            OsTestInstallation::Write(folder + "/graphics/" + name + ".png", std::string(100000, 'p'));
        }
        database->ProfileExport(package.c_str(), nullptr);
    }
    ~PackageBench() { std::filesystem::remove_all(folder); }

    OsTestDatabase database;
    const std::string folder = DbProfilePath(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER);
    const std::string package = folder + ".package";
};

void PackageCopy(benchmark::State& state)
{
    const PackageBench bench;
    const std::string copy = bench.folder + ".copy";
    for (auto _ : state) {
        std::filesystem::remove_all(copy);
        std::filesystem::copy(bench.folder, copy, std::filesystem::copy_options::recursive);
        for (const auto& entry : std::filesystem::recursive_directory_iterator(copy))
            fsync(OsDescriptor(open(entry.path().c_str(), O_RDONLY)).Get());
    }
}

void PackageTransfer(benchmark::State& state, bool exports)
{
    PackageBench bench;
    for (auto _ : state)
        if ((exports ? bench.database->ProfileExport(bench.package.c_str(), nullptr)
                     : bench.database->ProfileImport(bench.package.c_str(), /*noreload=*/true, nullptr)) != OS_STS_SUCCESS)
            state.SkipWithError("it failed");
}

}  // namespace

BENCHMARK(PackageCopy)->Name("package/copy and flush")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(PackageTransfer, , true)->Name("package/export")->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK_CAPTURE(PackageTransfer, , false)->Name("package/import")->Unit(benchmark::kMillisecond)->UseRealTime();
