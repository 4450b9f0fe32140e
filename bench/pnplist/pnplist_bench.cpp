// A look at a pnp.list in which nothing has changed, beside the least that it takes: the file's bytes and a test of each
// lock.

#include <benchmark/benchmark.h>
#include <fcntl.h>

#include <memory>
#include <string>
#include <vector>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_services.h"
#include "os/core/os_guards.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_usbtext.h"
#include "tests/support/common/installation.h"

namespace {

constexpr int kPnpBenchEntries = 100;
// The distance between two slots in the file: slot 1 begins at byte 4104 and slot 100 at 410,400.
// A buffer of 101 strides, 414,504 bytes, therefore reaches from slot 0 to the end of slot 100.
constexpr int kPnpBenchStride = 4104;

struct PnpBenchFile {
    PnpBenchFile()
    {
        OsServicesStart(nullptr, 0);
        for (int number = 0; number < kPnpBenchEntries; ++number) {
            const std::string name = std::to_string(number);
            char entry[1024];
            BuildPnpListEntry(entry, sizeof entry, nullptr, "Demo 1000", "Demo 1000", "adf", name.c_str(), name.c_str());
            owners.push_back(std::make_unique<COsUsbPnpList>(nullptr, entry));
        }
    }
    ~PnpBenchFile()
    {
        // The entries go while the services still run. The installation is a member declared
        // first, so it outlasts both.
        owners.clear();
        OsServicesStop();
    }

    const OsTestInstallation installation;
    std::vector<std::unique_ptr<COsUsbPnpList>> owners;
};

void PollPnpList(benchmark::State& state)
{
    COsUsbPnpList reader;
    std::vector<char> changes(COsUsbPnpList::kPollSize);
    const auto poll = [&] { return reader.Poll(changes.data(), changes.size(), /*force=*/true, /*quiet=*/true); };
    // Without this check an empty list would be timed and would look fast.
    if (poll() != OS_STS_SUCCESS || !changes[0])
        return state.SkipWithError("no entries");
    for (auto _ : state)
        poll();
}
BENCHMARK(PollPnpList);

void PollPlainReadAndLocks(benchmark::State& state)
{
    const OsDescriptor descriptor(open(OsCfgPath(OS_PATH_WRITEABLE_FILE_PNPLIST).c_str(), O_RDWR | O_CLOEXEC));
    std::vector<char> bytes((kPnpBenchEntries + 1) * kPnpBenchStride);
    for (auto _ : state) {
        benchmark::DoNotOptimize(pread(descriptor.Get(), bytes.data(), bytes.size(), 0));
        for (int slot = 1; slot <= kPnpBenchEntries; ++slot) {
            // F_OFD_GETLK only asks whether the lock could be had and takes nothing. It needs
            // l_pid to be 0, which the initializer ensures for the fields it leaves out.
            struct flock lock = {.l_type = F_WRLCK, .l_whence = SEEK_SET, .l_start = slot * kPnpBenchStride, .l_len = 1};
            fcntl(descriptor.Get(), F_OFD_GETLK, &lock);
        }
    }
}
BENCHMARK(PollPlainReadAndLocks);

}  // namespace

// The entries are made once, before the benchmarks, so both of them look at the same file.
int main(int count, char** arguments)
{
    const PnpBenchFile file;
    benchmark::Initialize(&count, arguments);
    benchmark::RunSpecifiedBenchmarks();
}
