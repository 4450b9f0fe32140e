// Runs the log against real files and reads back what it wrote. Open replaces the global g_poslog
// with a new log at m_path, the logging calls write through it, and Lines and Texts return the
// file with or without header and prefix. From there the tests check the format, the selection by
// mask and by unit, many threads at once, the change to a new file, silence, and the last resort
// when the file can't be opened. Two more deal with deleting old run folders and with moving
// roaming data.
#define OS_UNIT "log_test"

#include "os/core/log/os_coslog.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <condition_variable>
#include <filesystem>
#include <fstream>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/log/os_coslogimpl.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/os_habits.h"
#include "tests/support/common/installation.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::MatchesRegex;

class LogTest : public testing::Test {
protected:
    void SetUp() override { std::filesystem::create_directories(m_installation.Var()); }
    // Runs before the members are destroyed, so the log ends while m_memory and m_installation
    // still exist.
    void TearDown() override { Close(); }

    void Open(int mask, const char* filter = nullptr)
    {
        // A test may open several logs in turn, and the former one must be deleted before the
        // pointer is overwritten.
        Close();
        g_poslog = new COsLog("test", nullptr, 0, nullptr);
        g_poslog->Setup(m_path.c_str(), mask, filter, nullptr);
    }

    void Close()
    {
        delete g_poslog;
        g_poslog = nullptr;
    }

    std::vector<std::string> Lines() const
    {
        std::vector<std::string> lines;
        // Binary, so that the carriage return at the end of each line is kept for the check.
        std::ifstream file(m_path, std::ios::binary);
        for (std::string line; std::getline(file, line);) {
            EXPECT_TRUE(line.ends_with('\r')) << line;
            line.pop_back();
            lines.push_back(line);
        }
        return lines;
    }

    // What was logged below the header.
    std::vector<std::string> Texts() const
    {
        std::vector<std::string> texts;
        // Lines of the header contain ### and are left out. Of the others, everything up to four
        // characters from the blank before the V is cut: "S9 VP value 7" becomes "value 7".
        for (const std::string& line : Lines())
            if (const size_t kind = line.find(" V"); line.find("###") == std::string::npos)
                texts.push_back(line.substr(kind + 4));
        return texts;
    }

    OsTestInstallation m_installation;
    const std::string m_path = m_installation.Var("/test.log");
    COsMem m_memory{OS_MEMMETHOD_GLOBALALLOC, 1};
};

TEST_F(LogTest, WritesHeaderAndLines)
{
    OsTestInstallation::Write(m_path, "of a former run\n");
    // A umask can only be read by setting one. The second call therefore restores the old mask and
    // at the same time shows that the log has left 022 in force.
    const mode_t mask = umask(022);
    Open(0);
    // Callers may log before they look at errno, so a message must leave it unchanged.
    errno = ENOENT;
    g_poslog->Message("/folder/OS_Unit_With_A_Name_Longer_Than_The_Column.cpp", 42, OS_LOG_PROGRESS, "value %d", 7);
    EXPECT_EQ(errno, ENOENT);
    EXPECT_EQ(umask(mask), 022u);

    const std::string prefix = "[0-9]{9} os_unit_with_a_name_longer_than_    42     2 T[0-9]{4,} S9 VP ";
    const std::string fine = "[0-9]{12} os_unit_with_a_name_longer_than_    42     2 T[0-9]{4,} S9 VP ";
    EXPECT_THAT(
        Lines(),
        ElementsAre(MatchesRegex("00000 " + prefix + "### \\([0-9/: .]+\\) Debug=0 DebugFilter=<> Version=~19.15.0.0"),
                    MatchesRegex("00001 " + prefix + "### systemInfo <arch:9 .* integrity:(high|medium)>"),
                    MatchesRegex("00002 " + fine + "### osInfo <Os:.+ Kernel:.+>"),
                    MatchesRegex("00003 " + prefix +
                                 "### appInfo <.+> cd=\\(n/a\\) versioncfg=.+ versionresource=.+ versionsimple=.+"),
                    MatchesRegex("00004 " + fine + "### log <" + m_path + ">"),
                    MatchesRegex("00005 " + prefix + "value 7")));
}

TEST_F(LogTest, KeepsAFormerLogWhenAsked)
{
    OsTestInstallation::Write(m_path, "of a former run\r\n");
    // With 0x2 the log appends, whereas the mask 0 in the test above replaced the old content.
    Open(0x2);
    OsLogError("new");
    EXPECT_EQ(Lines().front(), "of a former run");
    // One old line, five of the header and the new one.
    EXPECT_EQ(Lines().size(), 7u);

    // What the log creates is for everybody.
    std::filesystem::remove(m_path);
    // The file is gone, so this message has to create it again, and its mode must be 0666 whatever
    // the umask would take away.
    OsLogError("newer");
    struct stat status{};
    ASSERT_EQ(stat(m_path.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0666u);
}

TEST_F(LogTest, SelectsByLevel)
{
    // Mask bits have numbers of their own: the mask 0x040 selects memory, while level 64 is
    // serious. The level virtual, 0x1100, contains the 0x100 of memory, and the two are written or
    // left out together. Errors and serious messages pass each mask below, while find needs 0x400.
    const std::map<std::string, int> levels = {{"error", 1},      {"entry", 2},    {"debug", 4},
                                               {"device", 8},     {"find", 32},    {"serious", 64},
                                               {"progress", 128}, {"memory", 256}, {"virtual", 0x1100}};
    const struct {
        int mask;
        std::set<std::string> written;
    } cases[] = {
        {0x000, {"error", "entry", "debug", "device", "serious", "progress", "memory", "virtual"}},
        {0x400, {"error", "entry", "debug", "device", "find", "serious", "progress", "memory", "virtual"}},
        {0x010, {"error", "device", "serious"}},
        {0x040, {"error", "memory", "serious", "virtual"}},
        {0x800, {"error", "progress", "serious"}},
    };
    for (const auto& [mask, written] : cases) {
        Open(mask);
        for (const auto& [name, level] : levels)
            g_poslog->Message(OS_UNIT, __LINE__, static_cast<EOSLOGFLAG>(level), "%s", name.c_str());
        const std::vector<std::string> texts = Texts();
        EXPECT_EQ(std::set<std::string>(texts.begin(), texts.end()), written) << "mask " << mask;
    }
}

TEST_F(LogTest, SelectsByUnit)
{
    // Words are separated by blanks or tabs, and a tilde excludes. OS_ matches os_coscfg, so a
    // word need be neither the whole name nor in the same case. Exclusion wins: os_cosmem contains
    // os_ too and is still left out. With nothing but an exclusion, the other units pass.
    const struct {
        const char* filter;
        std::vector<std::string> written;
    } cases[] = {
        {"", {"os_cosmem", "os_coscfg", "drv_cdriver"}},
        {" OS_ \t ~os_cosmem", {"os_coscfg"}},
        {"~os_cosmem", {"os_coscfg", "drv_cdriver"}},
    };
    for (const auto& [filter, written] : cases) {
        Open(0, filter);
        for (const char* const unit : {"os_cosmem", "os_coscfg", "drv_cdriver"})
            g_poslog->Message(unit, 1, OS_LOG_DEBUG, "%s", unit);
        EXPECT_EQ(Texts(), written) << filter;
    }
    // The log still has the last filter, ~os_cosmem, which has just held back a debug line of this
    // same unit.
    g_poslog->Message("os_cosmem", 1, OS_LOG_ERROR, "errors always");
    EXPECT_EQ(Texts().back(), "errors always");
}

TEST_F(LogTest, NeitherLosesNorMixesLinesOfManyThreads)
{
    Open(0);
    constexpr int kThreads = 12;
    constexpr int kLines = 300;
    std::vector<std::thread> threads;
    for (int number = 0; number < kThreads; ++number)
        threads.emplace_back([number] {
            // Lengths run from 0 to 299 * 40 = 11960 characters, so short and very long lines
            // meet, and the letter shows whose text it is.
            for (int i = 0; i < kLines; ++i)
                OsLogProgress("%d:%d:%s", number, i, std::string(i * 40, 'a' + number).c_str());
        });
    for (std::thread& thread : threads)
        thread.join();

    std::vector<int> next(kThreads);
    for (const std::string& text : Texts()) {
        int number = -1;
        int i = -1;
        ASSERT_EQ(sscanf(text.c_str(), "%d:%d:", &number, &i), 2) << text.substr(0, 80);
        // Threads may interleave as they like, but the lines of one thread must come in sequence
        // and without a gap.
        ASSERT_EQ(i, next.at(number)++);
        // The filling has no colon, so the last colon is the one right before it.
        ASSERT_EQ(text.substr(text.rfind(':') + 1), std::string(i * 40, 'a' + number));
    }
    EXPECT_THAT(next, testing::Each(kLines));
}

// What came before stays in a second file, once.
TEST_F(LogTest, BeginsAnewWhenItIsFull)
{
    constexpr int kThreads = 4;
    constexpr int kLines = 100;
    // Leaves 2000 bytes below 50 million. The 400 lines hold at least 17 characters of text each,
    // 6800 in all, so they are sure to cross the limit, and far too few to cross it twice.
    constexpr uintmax_t kAlmostFull = 50'000'000 - 2000;
    const auto count = [](const std::string& text, const std::string& part) {
        int found = 0;
        for (size_t at = 0; (at = text.find(part, at)) != std::string::npos; ++at)
            ++found;
        return found;
    };
    Open(0);
    for (const char* const time : {"first", "second"}) {
        OsLogProgress("%s time", time);
        // Stretches the file with zero bytes, which spares writing 50 million of them.
        std::filesystem::resize_file(m_path, kAlmostFull);
        std::vector<std::thread> threads;
        for (int number = 0; number < kThreads; ++number)
            threads.emplace_back([time] {
                for (int i = 0; i < kLines; ++i)
                    OsLogProgress("line of the %s", time);
            });
        for (std::thread& thread : threads)
            thread.join();
        const std::string former = OsTestInstallation::Read(m_installation.Var("/test_former.log"));
        const std::string text = OsTestInstallation::Read(m_path);
        // What was logged before the stretch must have moved to the former file. In the second
        // round this shows that the newer content has taken the place of the first.
        EXPECT_EQ(count(former, std::string(time) + " time"), 1);
        const std::string line = std::string("line of the ") + time;
        EXPECT_GT(count(former, line), 0);
        // The change can fall between any two lines, so only the sum is fixed: 4 * 100.
        EXPECT_EQ(count(former, line) + count(text, line), kThreads * kLines);
        EXPECT_EQ(count(text, "### appInfo"), 1);
        EXPECT_EQ(m_installation.LogFiles().size(), 2u);
    }
}

TEST_F(LogTest, GivesPlacesOfEndedThreadsToNewOnes)
{
    Open(0);
    // Each thread ends before the next begins. If ended threads kept their places, a hundred would
    // be needed although one runs at a time.
    for (int i = 0; i < 100; ++i)
        std::thread([i] { OsLogProgress("%d", i); }).join();
    EXPECT_EQ(Texts().size(), 100u);
}

TEST_F(LogTest, IsSilentUntilSetUpAndForOneThreadAlone)
{
    // This log has a path but no Setup yet, and so writes nothing.
    g_poslog = new COsLog("test", m_path.c_str(), 0, nullptr);
    OsLogProgress("too early");
    EXPECT_THAT(Texts(), IsEmpty());
    Open(0);
    // Silences the calling thread alone and returns the value that was set before.
    EXPECT_EQ(COsLog::SetHopeless(5), 0);
    OsLogProgress("silenced");
    std::thread([] { OsLogProgress("other thread"); }).join();
    EXPECT_EQ(COsLog::SetHopeless(kLogOn), 5);
    OsLogProgress("again");
    EXPECT_THAT(Texts(), ElementsAre("other thread", "again"));
    // kLogOff is final: setting kLogOn afterwards doesn't bring the messages back.
    COsLog::SetHopeless(kLogOff);
    COsLog::SetHopeless(kLogOn);
    OsLogProgress("never");
    EXPECT_EQ(Texts().size(), 2u);
}

TEST_F(LogTest, FollowsNoLinkInTheFolderForTemporaryFiles)
{
    const OsTestLastResort last;
    const std::string victim = m_installation.Var("/victim");
    OsTestInstallation::Write(victim, "precious");
    std::filesystem::create_directories(m_path);  // can't be opened
    Open(0);
    OsLogProgress("somewhere");
    EXPECT_TRUE(last.Holds("somewhere"));

    std::filesystem::remove(last.kPath);
    // The log must not write through the link. With its own file out of reach as well, it has
    // nowhere left to write and turns itself off.
    std::filesystem::create_symlink(victim, last.kPath);
    OsLogProgress("nowhere");
    EXPECT_EQ(COsLog::GetHopeless(), kLogOff);
    EXPECT_EQ(OsTestInstallation::Read(victim), "precious");
}

TEST_F(LogTest, RemovesOldRunFoldersThatNobodyUses)
{
    const std::string root = m_installation.Var("/logs");
    const auto make = [&](const char* run) { OsTestInstallation::Write(root + run + "/a.log", "x"); };
    make("/log.202001010000");
    make("/deeper/log.202001010000");
    make("/other");
    make("/log.own");
    g_poslog = new COsLog("test", nullptr, 0, nullptr);
    g_poslog->Setup((root + "/log.own/b.log").c_str(), 0, nullptr, nullptr);

    // The age isn't taken from the name: folders called 202001010000 were made just now, so 1
    // spares them and 0 doesn't.
    COsLog::DeleteLogFolders(root.c_str(), 1);  // they are too young
    EXPECT_TRUE(std::filesystem::exists(root + "/log.202001010000"));
    COsLog::DeleteLogFolders(root.c_str(), 0);
    EXPECT_FALSE(std::filesystem::exists(root + "/log.202001010000"));
    EXPECT_FALSE(std::filesystem::exists(root + "/deeper/log.202001010000"));
    EXPECT_TRUE(std::filesystem::exists(root + "/other/a.log"));
    EXPECT_TRUE(std::filesystem::exists(root + "/log.own/a.log"));
}

TEST_F(LogTest, MovesAModelsRoamingData)
{
    const std::string local = m_installation.Var();
    const std::string roaming = local + "/roaming";
    const auto read = [&](const std::string& file) { return OsTestInstallation::Read(file); };
    OsTestInstallation::Write(roaming + "/zor_pilvo/sub/profile", "roaming");
    OsTestInstallation::Write(roaming + "/zor_pilvo/kept", "roaming");
    OsTestInstallation::Write(local + "/zor_pilvo/kept", "local");
    OsTestInstallation::Write(roaming + "/tarnix/history", "roaming");
    char buttons[512];
    COsCfg::GetPath(buttons, sizeof buttons, OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_BUTTONS, "XMODELDIRX", "zor_pilvo");
    // Puts the file at the same place below roaming, by cutting the leading local part off its
    // path.
    OsTestInstallation::Write(roaming + std::string(buttons).substr(local.size()), "roaming");

    // The fourth argument lets roaming files replace local ones, and the fifth deletes the roaming
    // folder. With both false, the local kept wins and the roaming files remain, which the next
    // call needs.
    LogMoveRoaming(local, roaming, "zor_pilvo", false, false);
    EXPECT_EQ(read(local + "/zor_pilvo/sub/profile"), "roaming");
    EXPECT_EQ(read(local + "/zor_pilvo/kept"), "local");
    EXPECT_EQ(read(local + "/tarnix/history"), "roaming");
    EXPECT_EQ(read(buttons), "roaming");
    LogMoveRoaming(local, roaming, "zor_pilvo", true, false);
    EXPECT_EQ(read(local + "/zor_pilvo/kept"), "roaming");

    LogMoveRoaming(local, roaming, "zor_pilvo", false, true);
    EXPECT_FALSE(std::filesystem::exists(roaming));
    EXPECT_EQ(read(local + "/zor_pilvo/sub/profile"), "roaming");
}

}  // namespace
