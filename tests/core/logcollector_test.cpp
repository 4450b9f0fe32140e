// Runs log collectors and talks to them as clients do, through COsLogCollector and through a bare
// socket. A client names its log file when it starts and then sends text, which the collector
// writes to that file. The first test has a collector process that belongs to one application, the
// last a central one that is found through a locked file. Since the collector works on its own
// time, results are awaited with Soon, and services are stopped only after the clients are gone.
#define OS_UNIT "logcollector_test"

#include "os/core/log/os_coslogcollector.h"

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <functional>
#include <string>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/config/os_services.h"
#include "os/net/os_cossocket.h"
#include "tests/support/common/installation.h"

namespace {

// Polls because the collector gives no sign when it has finished something: 1000 tries with 10 ms
// between them, so about ten seconds before it gives up, and no longer than needed when the
// condition comes true.
bool Soon(const std::function<bool()>& happened)
{
    for (int i = 0; i < 1000; ++i) {
        if (happened())
            return true;
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    return false;
}

// An application whose installation collects its logs: the program of its own that does it, from start to end.
TEST(LogCollectorTest, ServesAnApplicationAndEndsWithIt)
{
    const OsTestInstallation installation("LogCollector=enabled\n");
    OsServicesStart(nullptr, 1);
    char port[16] = "";
    long long application = 0;
    ASSERT_TRUE(COsLogCollector::SpawnLogCollectorDataGet(port, sizeof port, &application));
    EXPECT_EQ(application, getpid());
    int64_t collector = 0;
    // The process number of the collector, which waitpid needs at the end.
    COsCfg::GetLogCollectorSettings(nullptr, nullptr, &collector);

    const std::string log = installation.Var("/log.run/child.log");
    const std::string unused = installation.Var("/log.run/unused.log");
    {
        COsLogCollector client(LOGCOLLECTORMODE_CLIENT, nullptr);
        ASSERT_EQ(client.Start(log.c_str(), true), OS_STS_SUCCESS);
        // The lengths leave out the terminator, and the two parts must join with nothing between
        // them.
        EXPECT_TRUE(client.Send("one ", 4));
        EXPECT_TRUE(client.Send("two", 3));
        COsLogCollector silent(LOGCOLLECTORMODE_CLIENT, nullptr);
        ASSERT_EQ(silent.Start(unused.c_str(), true), OS_STS_SUCCESS);
        // Has to be checked inside the block: the file is there while its client lives and goes
        // away with it, as nothing was sent.
        EXPECT_TRUE(Soon([&] { return std::filesystem::exists(unused); }));
    }
    EXPECT_TRUE(Soon([&] { return OsTestInstallation::Read(log) == "one two"; }));
    EXPECT_TRUE(Soon([&] { return !std::filesystem::exists(unused); }));

    // A peer ends with the mark that every version of the suite sends.
    const std::string ended = installation.Var("/log.run/ended.log");
    COsSocket ending;
    ASSERT_EQ(ending.Connect("127.0.0.1", port), OS_STS_SUCCESS);
    size_t count = 0;
    // A connection begins with a header that names the file; what follows directly behind it is
    // text for the log.
    ending.WriteString(("<log><logfile>" + ended + "</logfile></log>text").c_str(), &count);
    EXPECT_TRUE(Soon([&] { return OsTestInstallation::Read(ended) == "text"; }));
    ending.WriteString("|||EEXXIITT|||", &count);
    unsigned char none = 0;
    EXPECT_EQ(ending.Read(&none, 1, &count, 5000), OS_STS_PROCESSEXITED);  // the collector hangs up
    EXPECT_EQ(OsTestInstallation::Read(ended), "text");
    ending.Close(true);

    // Whoever connects gets logs written, and no other files.
    const std::string other = installation.Var("/other.txt");
    // There beforehand and empty, so that both a deletion and a write would show below.
    OsTestInstallation::Write(other);
    COsSocket peer;
    ASSERT_EQ(peer.Connect("127.0.0.1", port), OS_STS_SUCCESS);
    peer.WriteString(("<log><logfile>" + other + "</logfile></log>text").c_str(), &count);
    EXPECT_NE(peer.Read(&none, 1, &count, 0), OS_STS_SUCCESS);  // it hangs up
    EXPECT_TRUE(std::filesystem::exists(other));
    EXPECT_EQ(OsTestInstallation::Read(other), "");
    peer.Close(true);

    OsServicesStop();
    int status = -1;
    // With WNOHANG the result is 0 while the collector still runs, and its process number once it
    // has ended.
    EXPECT_TRUE(Soon([&] { return waitpid(static_cast<pid_t>(collector), &status, WNOHANG) != 0; }));
}

// Anybody can write the file that leads to a central one. Who looks for the collector deletes a file that nobody holds.
TEST(LogCollectorTest, IsLookedForOnlyWhereItIsWanted)
{
    const OsTestInstallation installation;
    const std::string file = installation.Var("/common/logcollector.txt");
    OsTestInstallation::Write(file, " <log><ip>127.0.0.1</ip><port>1</port><log>");
    // The installation has no LogCollector setting, so the start must not go looking for a
    // collector.
    OsServicesStart(nullptr, 0);
    OsServicesStop();
    EXPECT_TRUE(std::filesystem::exists(file));
}

// One collector for all processes, which find it through a locked file.
TEST(LogCollectorTest, ServesAllProcessesAndObeysCommands)
{
    const OsTestInstallation installation("LogCollector=central\n");
    // A number from 20000 to 39999 made from the process number, so that test runs side by side
    // seldom share one: 45678 gives 25678.
    setenv("ZOR_LOGCOLLECTOR", std::to_string(20000 + getpid() % 20000).c_str(), 1);
    OsServicesStart(nullptr, 0);
    {
        const std::string log = installation.Var("/log.run/client.log");
        COsLogCollector client(LOGCOLLECTORMODE_CENTRALCLIENT, nullptr);
        EXPECT_EQ(client.Start(log.c_str(), true), OS_STS_FAIL);  // nobody is there

        COsLogCollector collector(LOGCOLLECTORMODE_CENTRAL, nullptr);
        ASSERT_EQ(collector.Start(nullptr, true), OS_STS_SUCCESS);
        // The lock on the file tells the client that a collector is there, so its second Start
        // waits for this.
        EXPECT_TRUE(Soon([&] { return client.LockTest(); }));
        EXPECT_EQ(COsLogCollector(LOGCOLLECTORMODE_CENTRAL, nullptr).Start(nullptr, true), OS_STS_BUSY);
        ASSERT_EQ(client.Start(log.c_str(), true), OS_STS_SUCCESS);
        EXPECT_TRUE(client.Send("text", 4));
        EXPECT_TRUE(Soon([&] { return OsTestInstallation::Read(log) == "text"; }));
        // The answer depends on who asks and when: success for the owner, notowner for a client,
        // and notavailable once the collector has stopped.
        EXPECT_STREQ(collector.Show(true), "success");
        EXPECT_STREQ(client.Show(true), "notowner");

        EXPECT_FALSE(COsLogCollector::IsExiting());
        // This is a command and not text for a log. It takes effect a little later, hence the
        // wait.
        COsLogCollector::Flush("exitall");
        EXPECT_TRUE(Soon([] { return COsLogCollector::IsExiting(); }));
        char folder[512];
        // Stop also hands back the folder that the logs went to, here the one of client.log.
        collector.Stop(folder, sizeof folder);
        EXPECT_EQ(folder, installation.Var("/log.run"));
        EXPECT_STREQ(client.Show(true), "notavailable");
    }
    OsServicesStop();
}

}  // namespace
