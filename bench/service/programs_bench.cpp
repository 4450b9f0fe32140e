// How long the two programs keep their user waiting, and what a service keeps of its reloads.

#include <dlfcn.h>
#include <signal.h>

#include <filesystem>

#include "bench/service/rows.h"
#include "tests/support/common/process.h"

namespace {

class ProgramRows : public testing::Test, protected OsTestSandbox {
protected:
    using OsTestSandbox::Run;

    static constexpr int kRounds = 9;
    static inline const std::string kAddress = "127.0.0.77";

    ProgramRows() : OsTestSandbox(/*hurried=*/false) {}

    static void Row(const char* work, double value, const char* unit, const char* target)
    {
        printf("%-64s %9.1f %-3s (target: %s)\n", work, value, unit, target);
    }

    // Wall time of a single run. The callers repeat it and take the median where one run says too
    // little.
    static double MsOf(const std::function<void()>& work)
    {
        const RowClock::time_point begin = RowClock::now();
        work();
        return RowMsSince(begin);
    }

    // In a process of its own, because a driver's services start once.
    static double InterfaceOpenMs()
    {
        std::vector<double> times;
        for (int round = 0; round < kRounds; ++round) {
            // The child's memory is not shared with this process, so the time comes back through a
            // file. That file is complete only after Wait.
            OsTestProcess application([] {
                // Loading the driver stays outside the measured time: only the interfaceopen task
                // is timed.
                const auto entry =
                    reinterpret_cast<const char* (*)(const char*)>(dlsym(dlopen(kDriver.c_str(), RTLD_NOW), "DriverEntry"));
                const auto send = [&](const std::string& command) {
                    entry(("<task id='00000000000000000001' reply='0'><" + command + "></" + command + "></task>").c_str());
                };
                Write("/tmp/ms", std::to_string(MsOf([&] { send("interfaceopen"); })));
                send("interfaceclose");
            });
            application.Go();
            application.Wait();
            times.push_back(std::stod(Read("/tmp/ms")));
        }
        // With nine rounds the median is the fifth smallest time, so a few slow rounds do not move
        // it.
        return RowMedian(times);
    }

    // The iterator leaves out "." and "..", so for task and fd below /proc the count is that of
    // threads and open descriptors.
    static long Count(const std::string& folder) { return std::distance(std::filesystem::directory_iterator(folder), {}); }
};

TEST_F(ProgramRows, StartAndEndWithAUsbScanner)
{
    StartScanner({"--usb"});
    std::vector<double> starts, ends;
    for (int round = 0; round < kRounds; ++round) {
        // Declared outside the timed lambda, so that the service lives on until the second
        // measurement stops it.
        Running service;
        starts.push_back(MsOf([&] {
            service = StartService();
            // The start counts until the scanner is listed, not just until the process exists.
            EXPECT_TRUE(WaitForText(kPnpList, "<usb>"));
        }));
        ends.push_back(MsOf([&] { service->Stop(SIGTERM); }));
    }
    Row("velmond -d to online with a USB scanner listed", RowMedian(starts), "ms", "below 300");
    Row("SIGTERM to its end, USB only", RowMedian(ends), "ms", "below 500");
}

TEST_F(ProgramRows, ConnectByUsb)
{
    StartScanner({"--usb"});
    const Running service = StartService();
    Row("tarnix -u", MsOf([] { EXPECT_EQ(Run(kUser, {kConnect, "-u"}), 0); }), "ms", "below 9000");
}

TEST_F(ProgramRows, ConnectByAddressAndEndDuringALongPoll)
{
    BindButtons({{1, "/bin/true"}});
    StartScanner({"--net", kAddress});
    const Running service = StartService();
    Row("tarnix -n to a static address", MsOf([] { EXPECT_EQ(Run(kUser, {kConnect, "-n", kAddress}), 0); }), "ms",
        "below 14000");
    // Ends the row if no registration comes, so that the stop of a service without one is not
    // reported as this row.
    ASSERT_TRUE(WaitForRegistration());
    Row("SIGTERM to its end, during a long poll", MsOf([&] { service->Stop(SIGTERM); }), "ms", "below 2000");
}

TEST_F(ProgramRows, InterfaceOpen)
{
    unsetenv("ZOR_SIMWIRE");
    Running service = StartService();
    const double served = InterfaceOpenMs();
    service->Stop(SIGTERM);
    // With the process stopped and its file gone, the second measurement runs without a service.
    // If opening takes 14 ms with it and 6 ms without, the row says 8.
    std::filesystem::remove(kService);
    Row("the driver's interface open: more while the service runs", served - InterfaceOpenMs(), "ms", "at most 10");
}

TEST_F(ProgramRows, Reloads)
{
    const Running service = StartService();
    const std::string process = "/proc/" + std::to_string(service->Pid());
    const auto reload = [](int times) {
        for (int round = 0; round < times; ++round) {
            // Emptied before the reload is provoked, or the "monitorbegin" of the round before
            // would satisfy the wait at once.
            std::filesystem::resize_file(kTasks, 0);
            // Opening to append and closing leaves the content as it is.
            fclose(fopen(kFilter.c_str(), "a"));
            ASSERT_TRUE(WaitForText(kTasks, "monitorbegin") &&
                        OsTestWaitUntil([] { return std::filesystem::exists(kOnline); }));
        }
    };
    const auto kilobytes = [&] {
        const std::string status = Read(process + "/status");
        // 8 is the length of "RssAnon:". stol skips the blanks after it and stops before the unit,
        // so "RssAnon:    1234 kB" gives 1234.
        return std::stol(status.substr(status.find("RssAnon:") + 8));
    };
    // Twenty reloads come first, so that what is allocated once and then kept belongs to the
    // starting values and not to the growth.
    reload(20);
    const long memory = kilobytes(), threads = Count(process + "/task"), descriptors = Count(process + "/fd");
    reload(1000);
    Row("1,000 reloads of the library: more memory", kilobytes() - memory, "KB", "below 512");
    Row("  more threads", Count(process + "/task") - threads, "", "none");
    Row("  more descriptors", Count(process + "/fd") - descriptors, "", "none");
}

}  // namespace
