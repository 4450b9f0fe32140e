// How soon the buttons of a scanner work, and how soon a press starts its program.

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "bench/service/rows.h"

namespace {

// A program that says through a FIFO that it runs.
class Starts {
public:
    static constexpr char kProgram[] = "/bin/sh";
    static constexpr char kLine[] = "echo >/run/started";

    Starts()
    {
        mkfifo("/run/started", 0);
        chmod("/run/started", 0666);
        m_fifo = open("/run/started", O_RDWR | O_CLOEXEC);
    }
    ~Starts() { close(m_fifo); }

    // Milliseconds from the cause to the program's word; below 0 without one.
    double After(const std::function<void()>& cause, int patience = kTestPatienceMs)
    {
        std::this_thread::sleep_for(std::chrono::milliseconds(200));  // the channel polls again
        const auto begin = RowClock::now();
        cause();
        pollfd wait = {m_fifo, POLLIN, 0};
        char word;
        return poll(&wait, 1, patience) == 1 && read(m_fifo, &word, 1) == 1 ? RowMsSince(begin) : -1;
    }

private:
    int m_fifo;
};

void PrintPressToStart(bool usb)
{
    constexpr int kPresses = 31;
    OsTestSandbox box(/*hurried=*/false);
    box.Set("ForceButtonDebounceTime", "0");
    box.BindButtons({{1, Starts::kProgram, {"-c", Starts::kLine}}});
    box.StartScanner(usb ? OsTestSandbox::Words{"--usb"} : OsTestSandbox::Words{"--net", "127.3.4.5"});
    const auto service = box.StartService();
    ASSERT_TRUE(usb || box.Run(box.kUser, {box.kConnect, "-n", "127.3.4.5"}) == 0);
    Starts starts;
    const auto press = [&] { box.Tell("press 1"); };
    ASSERT_TRUE(OsTestWaitUntil([&] { return starts.After(press, 1000) >= 0; }, 2 * kTestPatienceMs));

    std::vector<double> pressed;
    std::vector<double> bare;
    for (int round = 0; round < kPresses; ++round) {
        pressed.push_back(starts.After(press));
        const char* const words[] = {Starts::kProgram, "-c", Starts::kLine, nullptr};
        pid_t child = 0;
        bare.push_back(
            starts.After([&] { posix_spawn(&child, *words, nullptr, nullptr, const_cast<char**>(words), environ); }));
        waitpid(child, nullptr, 0);
    }
    printf("press to the program's start, %s: %.1f ms; a bare spawn: %.1f ms   (target: at most 15 ms more)\n",
           usb ? "USB" : "network", RowMedian(pressed), RowMedian(bare));
}

TEST(Press, OnUsb)
{
    PrintPressToStart(/*usb=*/true);
}

TEST(Press, OnTheNetwork)
{
    PrintPressToStart(/*usb=*/false);
}

// Of a scanner that was attached before: a new one changes the filter, and the service starts afresh.
TEST(Plug, ToRegistered)
{
    OsTestSandbox box(/*hurried=*/false);
    box.BindButtons({{1, "/bin/true", {}, "first"}});
    box.StartScanner({"--usb"});
    const auto service = box.StartService();
    ASSERT_TRUE(box.WaitForRegistration("first"));
    std::vector<double> times;
    for (const std::string text : {"second", "third", "fourth"}) {
        box.Tell("unplug");
        box.BindButtons({{1, "/bin/true", {}, text}});
        std::this_thread::sleep_for(std::chrono::seconds(1));
        const auto begin = RowClock::now();
        box.Tell("plug");
        ASSERT_TRUE(box.WaitForRegistration(text));
        times.push_back(RowMsSince(begin));
    }
    printf("plug to registered: %.2f s   (target: below 5.5 s, of which 5 are a pause)\n", RowMedian(times) / 1000);
}

}  // namespace
