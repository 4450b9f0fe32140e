// What the service and an application cost while nothing happens, how soon a scanner is listed, and what replugging leaves.

#include <poll.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <filesystem>
#include <future>
#include <thread>

#include "bench/service/rows.h"

namespace {

using Box = OsTestSandbox;
constexpr auto kIdleTime = std::chrono::seconds(60);
constexpr auto kSettleTime = std::chrono::seconds(8);  // the service starts afresh when it first sees a scanner

// A snapshot of one process. Processor time and wake-ups add up since its threads began, so only
// the difference of two snapshots says something; the other fields are the state at that moment.
struct Usage {
    double processorms = 0;
    long wakeups = 0;
    long residentkb = 0;
    long threads = 0;
    long descriptors = 0;
    long children = 0;
};

// Reads the number behind the first occurrence of key, skipping blanks and stopping at a unit:
// "VmRSS:   1234 kB" gives 1234. A missing key gives 0, just as a real zero does.
long NumberAfter(const std::string& text, const std::string& key)
{
    const size_t at = text.find(key);
    return at == text.npos ? 0 : atol(text.c_str() + at + key.size());
}

Usage UsageOf(pid_t pid)
{
    const std::string process = "/proc/" + std::to_string(pid);
    Usage usage = {.residentkb = NumberAfter(Box::Read(process + "/status"), "VmRSS:")};
    for (const std::filesystem::path& thread : std::filesystem::directory_iterator(process + "/task")) {
        // The first number of schedstat is the thread's nanoseconds on a processor, and atof stops
        // behind it; 1e6 of them make a millisecond.
        usage.processorms += atof(Box::Read(thread / "schedstat").c_str()) / 1e6;
        // The newline in front keeps the key from matching inside nonvoluntary_ctxt_switches.
        usage.wakeups += NumberAfter(Box::Read(thread / "status"), "\nvoluntary_ctxt_switches:");
        ++usage.threads;
    }
    // Only the names of processes are numbers, so atoi gives 0 for the other entries of /proc and
    // their status isn't read. Direct children count, grandchildren don't.
    for (const std::filesystem::path& other : std::filesystem::directory_iterator("/proc"))
        usage.children += atoi(other.filename().c_str()) && NumberAfter(Box::Read(other / "status"), "PPid:") == pid;
    usage.descriptors = std::distance(std::filesystem::directory_iterator(process + "/fd"), {});
    return usage;
}

struct Idler {
    const char* name;
    pid_t pid;
    const char* target;
    Usage before;
};

// First lets everything settle, then takes the snapshots of all idlers around one common sleep, so
// that they are measured over the same minute. The list is taken by value because before is filled
// in here.
void PrintIdle(std::vector<Idler> idlers)
{
    std::this_thread::sleep_for(kSettleTime);
    for (Idler& idler : idlers)
        idler.before = UsageOf(idler.pid);
    std::this_thread::sleep_for(kIdleTime);
    const double seconds = kIdleTime.count();
    for (const auto& [name, pid, target, before] : idlers) {
        const Usage after = UsageOf(pid);
        // Milliseconds per second, divided by 10, are percent: 12 ms within 60 s are 0.2 ms a
        // second, or 0.02 %.
        printf("idle, %s: %.4f %% of a processor, %.2f wake-ups a second, %.1f MB   (target: below %s)\n", name,
               (after.processorms - before.processorms) / seconds / 10, (after.wakeups - before.wakeups) / seconds,
               after.residentkb / 1024.0, target);
    }
}

// Without a buttons file: under umockdev libusb polls without rest.
TEST(Idle, WithAUsbScanner)
{
    Box box(/*hurried=*/false);
    box.StartScanner({"--usb"});
    const auto service = box.StartService();
    // Must come after StartService, as the running service keeps the environment that it was
    // started with.
    unsetenv("LD_PRELOAD");  // umockdev looks at each of its calls, and it needs no USB
    const auto application = box.StartWatcher();
    ASSERT_TRUE(application->WaitFor("connected\n"));
    PrintIdle({{"velmond with a USB scanner", service->Pid(), "0.02 %, 0.5, 12 MB"},
               {"an application that follows the lists", application->Pid(), "0.02 %, 1.5"}});
}

TEST(Idle, WithANetworkScanner)
{
    Box box(/*hurried=*/false);
    box.BindButtons({{1, "/bin/true"}});
    box.StartScanner({"--net", "127.3.4.5"});
    const auto service = box.StartService();
    ASSERT_EQ(box.Run(Box::kUser, {Box::kConnect, "-n", "127.3.4.5"}), 0);
    ASSERT_TRUE(OsTestWaitUntil([&] { return box.WaitForRegistration(); }, 2 * kTestPatienceMs));
    PrintIdle({{"velmond with a network scanner", service->Pid(), "0.1 %, 3, 24 MB"}});
}

// Sleeps until the list is written, as its readers do.
class ListWatch {
public:
    ListWatch() { inotify_add_watch(m_watch, Box::kLists.c_str(), IN_CLOSE_WRITE); }
    ~ListWatch() { close(m_watch); }

    // Looks at the list first and sleeps only if it isn't as wanted. The watch exists since the
    // constructor, so a write between the look and the poll still leaves an event that ends the
    // poll. Events left from earlier writes cost just one more look. The patience starts anew with
    // each event; false means that it ran out or that reading failed.
    bool WaitUntil(bool listed)
    {
        char events[4096];
        pollfd wait = {m_watch, POLLIN, 0};
        while ((Box::Read(Box::kPnpList).find("</usb>") != std::string::npos) != listed)
            if (poll(&wait, 1, kTestPatienceMs) != 1 || read(m_watch, events, sizeof events) < 0)
                return false;
        return true;
    }

private:
    // Initialized before the constructor's body, which already adds a watch to it.
    const int m_watch = inotify_init1(IN_CLOEXEC);
};

// The median time from a plug until it is seen; sees(false) waits for the unplugging.
double PlugMs(Box& box, const std::function<bool(bool)>& sees)
{
    constexpr int kPlugs = 51;
    std::vector<double> times;
    for (int plug = 0; plug < kPlugs && !testing::Test::HasFailure(); ++plug) {
        box.Tell("unplug");
        EXPECT_TRUE(sees(false));
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
        const auto begin = RowClock::now();
        // The wait runs in a thread of its own, begun before the plug, and takes the time there as
        // soon as the plug is seen. A wait that fails gives -1, which the check below turns into a
        // failure that ends the loop.
        auto seen = std::async(std::launch::async, [&] { return sees(true) ? RowMsSince(begin) : -1; });
        box.Tell("plug");
        times.push_back(seen.get());
        EXPECT_GE(times.back(), 0);
    }
    return RowMedian(times);
}

// One after the other: under umockdev a second udevadm takes the first one's events.
TEST(Plug, ToListed)
{
    Box box(/*hurried=*/false);
    box.StartScanner({"--usb"});
    // Into a pipe, udevadm would collect its output in blocks; stdbuf -oL makes it write line by
    // line, without which the measured time would include the buffering.
    auto bare = box.Start(Box::kUser, {"stdbuf", "-oL", "udevadm", "monitor", "--udev", "--property"});
    ASSERT_TRUE(bare->WaitFor("UDEV - "));
    const double printed = PlugMs(box, [&](bool plugged) { return bare->WaitFor(plugged ? " bind " : " remove "); });
    // Ends udevadm before the service starts, so that the two don't compete for the events.
    bare.reset();

    const auto service = box.StartService();
    std::this_thread::sleep_for(kSettleTime);
    ListWatch list;
    const double listed = PlugMs(box, [&](bool plugged) { return list.WaitUntil(plugged); });
    printf("plug to listed: %.1f ms; to a bare udevadm's line: %.1f ms   (target: at most 10 ms more)\n", listed, printed);
}

TEST(Plug, AThousandTimes)
{
    constexpr int kWarmUp = 50;
    constexpr int kPlugs = 1000;
    Box box(/*hurried=*/false);
    box.Set("ForceNetInitializeButtonChangingWires", "100");
    box.BindButtons({{1, "/bin/true"}});
    box.StartScanner({"--usb"});
    const auto service = box.StartService();
    ASSERT_TRUE(box.WaitForRegistration());
    std::this_thread::sleep_for(kSettleTime);
    ListWatch list;
    Usage before;
    // Makes 1050 replugs, of which the first 50 only warm up: what the service sets up once isn't
    // taken for a leak. Waiting for the list after each step keeps a plug from overtaking the
    // unplug before it.
    for (int plug = 1; plug <= kWarmUp + kPlugs; ++plug) {
        box.Tell("unplug");
        ASSERT_TRUE(list.WaitUntil(false)) << plug;
        box.Tell("plug");
        ASSERT_TRUE(list.WaitUntil(true)) << plug;
        // Only each tenth plug waits for the registration too, as the remainder is otherwise not 0
        // and ends the test early. Plug 50 is among them, so the buttons are registered before the
        // first snapshot.
        ASSERT_TRUE(plug % 10 || box.WaitForRegistration()) << plug;
        if (plug != kWarmUp)
            continue;
        std::this_thread::sleep_for(kSettleTime);
        before = UsageOf(service->Pid());
    }
    // The same pause as before the first snapshot, so that both show the service at rest.
    std::this_thread::sleep_for(kSettleTime);
    const Usage after = UsageOf(service->Pid());
    printf("%d replugs: %+ld KB, %+ld threads, %+ld descriptors, %+ld children   (target: below 256 KB, and no more)\n",
           kPlugs, after.residentkb - before.residentkb, after.threads - before.threads,
           after.descriptors - before.descriptors, after.children - before.children);
}

}  // namespace
