// The settings program's life: one that doesn't start, dies or goes deaf, a stranger in its place, and what is left after
// it.

#include <arpa/inet.h>
#include <sys/fsuid.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

#include "tests/gui/channel.h"
#include "tests/support/driver/sortrules.h"

namespace {

// Puts the settings program through scripted lives, told line by line, and checks what the driver
// makes of each end. A test shows the window and tells the program to exit, fall silent, stop
// reading or send broken frames; then it looks at the button event that the front end gets, the
// tasks that the scanner's module heard and the values that remain. Two helpers look for child
// processes and count descriptors and threads, so that leftovers show.
bool ProgramHasChild()
{
    siginfo_t child;
    // WNOWAIT leaves a dead child for the driver to collect. With WNOHANG the call also returns 0
    // for a child that still runs; it fails if there is none. So a zombie counts as a leftover
    // too.
    return waitid(P_ALL, 0, &child, WEXITED | WNOHANG | WNOWAIT) == 0;
}

// Descriptors and threads of this process.
long ProgramHoldings()
{
    // Reading /proc/self/fd opens a descriptor that is counted as well. That is the same in each
    // call, so the totals can be compared.
    const auto count = [](const char* folder) { return std::distance(std::filesystem::directory_iterator(folder), {}); };
    return count("/proc/self/fd") + count("/proc/self/task");
}

TEST_F(Channel, FailsToBeginWithoutAWorkingProgram)
{
    Open(kSheet);
    EXPECT_EQ(window.Begin("exit", "nosuch"), "badvalue");
    // Gone at once, gone after one request, and alive but silent: the last doesn't end by itself
    // in time, so Begin has to give up on it and still leave no child.
    for (const char* const lines : {"exit", "send <getallversions></getallversions>\nkill", "pause 60000"}) {
        const auto since = Clock::now();
        EXPECT_EQ(window.Begin(lines), "fail") << lines;
        EXPECT_TRUE(Within(10, since)) << lines;
        EXPECT_FALSE(ProgramHasChild()) << lines;
    }
    std::filesystem::remove(installation.Opt("/zor_pilvo/lib/pelmat"));
    EXPECT_EQ(window.Begin(), "notavailable");
    // No failed start counts as an open window, and none sends a button event; the return value
    // alone tells of it.
    EXPECT_EQ(Status("uiend"), "invalidstate");
    EXPECT_FALSE(Has(Events(), "uibutton"));
    EXPECT_EQ(RunScan(kSheet), kScanned);
    EXPECT_EQ(Status("resourcebegin"), "success");  // the scanner was given back
}

// They are files then, below the log folder of an application that may have a long name.
TEST_F(Channel, FindsItsChannelsInSharedMemory)
{
    OsTestInstallation::Write(installation.Opt("/common/const.ini"), "SocketType=5\n");
    ASSERT_EQ(Status("interfaceopen", "<callername>" + std::string(60, 'a') + "</callername>"), "success");
    ASSERT_EQ(Status("sessionbegin"), "success");
    window.Begin("exit");  // the simulated program itself speaks TCP only
    for (const char* const name : {"drv2gui", "gui2drv"}) {
        const std::string files = Element(Element(window.Sockets(), name), "port");
        EXPECT_GT(files.size(), 256u) << files;
    }
}

TEST_F(Channel, LeavesNothingBehindHoweverItEnds)
{
    std::thread([] {}).join();  // a sanitizer starts its own with the first one
    window.Begin();             // and this test keeps the program's script open
    const auto nomore = [](long before) { return !ProgramHasChild() && Soon([&] { return ProgramHoldings() <= before; }); };
    const long closed = ProgramHoldings();
    Open(kSheet);
    const long open = ProgramHoldings();
    ShowAgain();
    Preview();
    EndWindow();
    EXPECT_TRUE(nomore(open));

    module.SetScript("pause 60000\nsheet\n");
    ShowAgain();
    window.Tell("send <diagnosticbegin></diagnosticbegin>\npost <requestpreview></requestpreview>");
    // Waits until the scan runs, so that the close hits an open diagnostic and a preview held up
    // by the pause. It must return long before that pause ends.
    window.Await("<dialogtype>scanning</dialogtype>");
    module.Tasks();
    const auto since = Clock::now();
    EXPECT_EQ(Status("interfaceclose"), "success");
    EXPECT_TRUE(Within(3, since));
    EXPECT_TRUE(WasTold("diagnosticend"));
    EXPECT_TRUE(nomore(closed));
}

TEST_F(Channel, CancelsOnceForALostProgram)
{
    Open(kSheet);
    const std::string before = Current("imageresolutionx");
    const std::string preview = "send <requestpreview></requestpreview>\n";
    const std::string running = "await <dialogtype>scanning\nkill";
    const char* const slow = "pause 600000\nsheet\n";
    // Each entry loses the program at another point: idle, during a scan, with a request
    // unanswered, at an open question, within a service, or by a frame whose byte count is
    // missing, wrong or not filled.
    const struct {
        std::string lines;
        const char* ends = nullptr;  // what the scanner's module must hear
        const char* script = kSheet;
    } cases[] = {
        {"kill"},
        {preview + "kill", "scanend"},
        {"post <requestpreview></requestpreview>\n" + running, "scanend", slow},
        {"post <autocolorlearn></autocolorlearn>\n" + running, "scanend", slow},
        {"post <requestpreview></requestpreview>\npost <autocolorlearn></autocolorlearn>\n" + running, "scanend", slow},
        {preview + "post <getecdo></getecdo>\nkill", "scanend"},
        {preview + "send <imageend></imageend>\npost <setvalue><id>contrast</id><value>5</value></setvalue>\n"
                   "await yes,no\nkill"},
        {"send <ecdocustombegin></ecdocustombegin>\nkill"},
        {"send <diagnosticbegin></diagnosticbegin>\nkill", "diagnosticend"},
        {"hangup"},
        {"raw <task id='1' reply='0'></task>\\0"},
        {"raw <task bytes='5' id='1' reply='0'></task>\\0"},
        {"raw <task bytes='393217' id='1' reply='0'>"},
    };
    for (const auto& [lines, ends, script] : cases) {
        SCOPED_TRACE(lines);
        module.SetScript(script);
        ShowAgain();
        EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
        // Drops the tasks heard before, so that WasTold can only find what this case causes.
        module.Tasks();
        window.Tell(lines);
        ASSERT_EQ(Event("uibutton"), "cancel");
        EXPECT_TRUE(!ends || WasTold(ends));
        EndWindow();
        EXPECT_FALSE(Has(Events(), "uibutton"));
        EXPECT_EQ(ScannedResolution(), before);
    }
}

TEST_F(Channel, CancelsForAProgramThatStopsReading)
{
    Show();
    const std::string before = Current("imageresolutionx");
    EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
    // Each reply repeats the name: together they are more than the sockets hold, and cost nothing to make.
    const std::string name(30000, 'x');
    window.Tell("deaf");
    for (int i = 0; i < 40; ++i)
        window.Tell("post <getlabels><l>" + name + "</l></getlabels>");
    EXPECT_EQ(Event("uibutton"), "cancel");
    EndWindow();
    EXPECT_EQ(ScannedResolution(), before);
    EXPECT_TRUE(installation.IsLogged("it doesn't read"));
}

TEST_F(Channel, ServesTheLastWordOfAProgramThatEnds)
{
    Open(kSheet);
    // The second time the driver is still busy with the image's end long after the program has gone.
    for (const std::string slow : {"", "takes scanend 1500\n"}) {
        module.SetScript(kSheet + slow);
        ShowAgain();
        // The rounds want different values, so the second can't pass on what the first one left
        // behind.
        const std::string wanted = slow.empty() ? "150_dpi" : "100_dpi";
        EXPECT_EQ(Change("imageresolutionx", wanted), "success");
        Preview();
        // Nobody waits for the replies: the program is gone while its last request may still be in
        // the queue. The driver must serve it and report ok, where a lost program otherwise means
        // cancel.
        window.Tell("post <imageend></imageend>\npause 50\npost <requestok></requestok>\nexit");
        EXPECT_EQ(Event("uibutton"), "ok");
        EXPECT_EQ(Status("uiend"), "success");
        EXPECT_EQ(Current("imageresolutionx"), wanted);
    }
}

TEST_F(Channel, DoesNotWaitForACalibrationsPaper)
{
    Open("sheets 0\n");
    EXPECT_EQ(Set("adfautostart", "true"), "success");
    for (const bool killed : {false, true}) {
        ShowAgain();
        window.Tell("post <calibratebegin></calibratebegin>");
        window.Await("<number>10</number>");  // the seconds that it would wait
        // The clock starts once the driver waits for paper, and the end must come well before the
        // 10 seconds are over.
        const auto since = Clock::now();
        if (killed) {
            window.Tell("kill");
            EXPECT_EQ(Event("uibutton"), "cancel");
        }
        EXPECT_EQ(Status("uiend"), "success");
        EXPECT_TRUE(Within(3, since));
        EXPECT_FALSE(WasTold("calibraterun"));
    }
}

TEST_F(Channel, EndsAfterTheScanWhatItCouldNotEndDuringIt)
{
    Open(std::string("inquiry everything\n") + kSheet);
    const std::string before = Current("imageresolutionx");
    const struct {
        const char *begin, *leave, *end;
    } cases[] = {
        {"diagnosticbegin", "kill", "diagnosticend"},
        {"ecdocustombegin", "", "ecdocustomend"},
        {"diagnosticbegin", "send <requestcancel></requestcancel>", "diagnosticend"},
    };
    for (const auto& [begin, leave, end] : cases) {
        SCOPED_TRACE(leave);
        // Resets the case before, since a window that is closed without a cancel need not give its
        // change back.
        EXPECT_EQ(Set("imageresolutionx", before), "success");
        ShowAgain();
        EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
        EXPECT_EQ(window.Status(begin), "success");
        EXPECT_EQ(Status("scanbegin"), "success");
        window.Tell(leave);
        EXPECT_TRUE(!*leave || Event("uibutton") == "cancel");
        EndWindow();
        EXPECT_TRUE(Has(TakeAll(), "front1"));
        // While the scan is open the module must not hear of the service's end; scanend is what
        // lets it through.
        EXPECT_FALSE(WasTold(end));
        EXPECT_EQ(Status("scanend"), "success");
        EXPECT_TRUE(WasTold(end));
    }
    EXPECT_EQ(Current("imageresolutionx"), before);  // the Cancel
}

TEST_F(Channel, AnIdleWindowAddsNothingToTheLog)
{
    setenv("ZOR_DEBUG", "1", 1);
    Open(kSheet);
    ASSERT_EQ(window.Begin(), "success");
    window.Reply(2);
    // For longer than the channel's threads sleep. The last request's lines may still be coming at first.
    EXPECT_TRUE(Soon([&] {
        // Two counts must agree with 1200 ms between them. The log must also hold something, or
        // one that was never switched on would pass.
        const size_t lines = installation.Log().size();
        std::this_thread::sleep_for(std::chrono::milliseconds(1200));
        return lines > 0 && installation.Log().size() == lines;
    }));
}

TEST_F(Channel, TurnsAnotherUserAway)
{
    constexpr uid_t kNobody = 65534;
    if (geteuid() != 0)
        GTEST_SKIP() << "only root can be somebody else";
    Open(kSheet);
    const std::string file = installation.Var("/stolen");
    const std::string body =
        "' id='1' reply='0'>" + OsTestTag("export", "<id>profilelist</id>" + OsTestTag("filename", file)) + "</task>";
    // The count covers the whole frame, its own digits included: 13 characters before them, three
    // for the digits, then the body. A body of 150 gives 166. This holds as long as the total has
    // three digits.
    const std::string task = "<task bytes='" + std::to_string(body.size() + strlen("<task bytes='000")) + body;
    const auto intrude = [&](const char* name) {
        const int port = atoi(Element(Element(window.Sockets(), name), "port").c_str());
        sockaddr_in address = {AF_INET, htons(static_cast<uint16_t>(port)), {htonl(INADDR_LOOPBACK)}, {}};
        setfsuid(kNobody);  // of this thread only; a socket belongs to who makes it
        const int connection = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
        setfsuid(0);
        EXPECT_EQ(connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
        // The extra byte is the closing zero of the string. The driver may already have hung up,
        // so the result is ignored and MSG_NOSIGNAL keeps SIGPIPE from ending the test.
        send(connection, task.c_str(), task.size() + 1, MSG_NOSIGNAL);
        return connection;
    };
    for (const bool stays : {true, false}) {
        std::filesystem::remove(installation.Var("/window.log"));  // it names the former ports
        std::vector<int> staying;
        // Begin blocks until the program reports, so the stranger needs a thread of its own. The
        // program gets its lines only after both channels have met the stranger, who therefore
        // comes first.
        std::jthread stranger([&] {
            ASSERT_TRUE(Soon([&] { return !window.Sockets().empty(); }));
            for (const char* const name : {"drv2gui", "gui2drv"})
                if (const int connection = intrude(name); stays)
                    staying.push_back(connection);
                else
                    close(connection);
            std::ofstream(installation.Var("/window")) << "send <uiready></uiready>\nsend <querysupport></querysupport>\n";
        });
        ASSERT_EQ(window.Begin(""), "success");
        stranger.join();
        EXPECT_TRUE(Has(window.Reply(2), "<reportinquiry>"));
        EndWindow();
        EXPECT_FALSE(std::filesystem::exists(file));
        for (const int connection : staying) {
            char byte;
            // 0 is a closed connection and -1 an empty or broken one; a positive count would be an
            // answer.
            EXPECT_LE(recv(connection, &byte, 1, MSG_DONTWAIT), 0);
            close(connection);
        }
    }
    const auto tells = [](const OsTestLogLine& line) { return Has(line.text, "turned away a peer"); };
    // Two rounds with two channels each.
    EXPECT_EQ(std::ranges::count_if(installation.Log(), tells), 4);
}

}  // namespace
