/*
 * Exercises COsFile's monitor against real files in a temporary folder. MonitorStart hands over a
 * callback and a Reports object; the callback turns what MonitorGetInfo tells it into text, and
 * the test waits until the expected text has arrived. The same is tried with the system's watches
 * exhausted, where changes must still be found, and with no callback, where SnapshotCompare tells
 * what differs. Callback and test share Reports, so its list is guarded by a mutex.
 */
#include <gtest/gtest.h>
#include <sched.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "os/files/os_cosfile.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

namespace fs = std::filesystem;

// What a monitor has reported, as "kind name", or "end" for a watch that failed.
struct Reports {
    std::mutex mutex;
    std::condition_variable changed;
    std::vector<std::string> all;
    // Atomic because the callback reads it before it takes the mutex.
    std::atomic<bool> stops = false;

    // True once text was reported more than the given number of times, false when kTestPatienceMs
    // run out first. The list is never emptied, so a test that waits for another report of the
    // same kind passes the count so far: with 2 the third one ends the wait.
    bool WaitFor(const std::string& text, size_t more = 0)
    {
        std::unique_lock lock(mutex);
        return changed.wait_for(lock, std::chrono::milliseconds(kTestPatienceMs),
                                [&] { return static_cast<size_t>(std::count(all.begin(), all.end(), text)) > more; });
    }
    size_t Count(const std::string& text)
    {
        const std::lock_guard lock(mutex);
        return std::count(all.begin(), all.end(), text);
    }
};

EOSSTS Report(void* file)
{
    COsFile* const monitor = static_cast<COsFile*>(file);
    bool starting;
    EOSSTS status;
    void* context;
    OsFileMonitorEvent event;
    monitor->MonitorGetInfo(&starting, nullptr, 0, &status, nullptr, &context, &event);
    Reports& reports = *static_cast<Reports*>(context);
    // The stop comes before the lock, so the mutex isn't held during it. Reports made while
    // starting don't stop the monitor, which lets a restart succeed with stops still set.
    if (reports.stops && !starting)
        monitor->MonitorStop();
    const std::lock_guard lock(reports.mutex);
    reports.all.push_back(status ? "end" : std::to_string(event.u32Event) + " " + event.szName);
    reports.changed.notify_all();
    return OS_STS_SUCCESS;
}

class OsFileMonitorTest : public testing::Test {
protected:
    OsFileMonitorTest()
    {
        // An array, since mkdtemp writes the final name over the X's.
        char name[] = "/tmp/osmonitorXXXXXX";
        m_folder = mkdtemp(name);
    }
    ~OsFileMonitorTest() override { fs::remove_all(m_folder); }
    std::string Path(const std::string& name) const { return m_folder + "/" + name; }
    void Write(const std::string& name, const std::string& text) { OsTestInstallation::Write(Path(name), text); }

    OsTestInstallation m_installation;
    OsTestServices m_services;
    std::string m_folder;
    Reports m_reports;
    // Declared behind m_reports and so destroyed before it, as the callback writes there.
    COsFile m_monitor;
};

TEST_F(OsFileMonitorTest, FileUntilItIsGone)
{
    Write("pnp.list", "1");
    const auto start = [&](const char* name) {
        return m_monitor.MonitorStart("test", Path(name).c_str(), Report, &m_reports,
                                      OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN);
    };
    EXPECT_EQ(start("none"), OS_STS_FILE_NOTFOUND);
    ASSERT_EQ(start("pnp.list"), OS_STS_SUCCESS);
    // Counted without waiting: the report of the start is there when MonitorStart returns.
    EXPECT_EQ(m_reports.Count("1 "), 1u);
    // Starting again on the same path is accepted while the monitor runs, but another path is
    // refused.
    EXPECT_EQ(start("pnp.list"), OS_STS_SUCCESS);
    EXPECT_EQ(start("other"), OS_STS_FAIL);
    Write("pnp.list", "2");
    EXPECT_TRUE(m_reports.WaitFor("8 "));

    // A new file that takes the name is watched too.
    Write("new", "3");
    // One write may be reported more than once, so the count is taken afresh before the next step.
    size_t before = m_reports.Count("8 ");
    fs::rename(Path("new"), Path("pnp.list"));
    EXPECT_TRUE(m_reports.WaitFor("8 ", before));
    before = m_reports.Count("8 ");
    Write("pnp.list", "4");
    EXPECT_TRUE(m_reports.WaitFor("8 ", before));

    fs::remove(Path("pnp.list"));
    EXPECT_TRUE(m_reports.WaitFor("end"));
    m_monitor.MonitorStop();
}

TEST_F(OsFileMonitorTest, FolderByFilter)
{
    // Patterns are separated by semicolons and ignore case: "A.Buttons" matches "*.buttons".
    const auto start = [&] {
        return m_monitor.MonitorStart("test", m_folder.c_str(), "*.buttons;*.list", Report, &m_reports, 0xff);
    };
    ASSERT_EQ(start(), OS_STS_SUCCESS);
    Write("ignored", "x");
    Write("A.Buttons", "x");
    EXPECT_TRUE(m_reports.WaitFor("8 A.Buttons"));
    EXPECT_EQ(m_reports.Count("2 A.Buttons"), 1u);
    // "ignored" was written first, so a report of it would have come before the one just awaited.
    EXPECT_EQ(m_reports.Count("2 ignored"), 0u);
    fs::rename(Path("A.Buttons"), Path("b.list"));
    EXPECT_TRUE(m_reports.WaitFor("32 b.list"));

    // A callback may stop its own monitor, which can be started again.
    m_reports.stops = true;
    fs::remove(Path("b.list"));
    EXPECT_TRUE(m_reports.WaitFor("4 b.list"));
    // The callback's stop may take a while to complete, so the start is repeated, with a pause of
    // 1 ms, up to 2000 times.
    for (int tries = 0; tries < 2000 && start() != OS_STS_SUCCESS; ++tries)
        COsTime::Sleep(1, "test", __LINE__);
    m_monitor.MonitorStop();
}

// A user of his own within this process, whose other programs have used up what the system grants him.
class NoWatchesLeft {
protected:
    NoWatchesLeft()
    {
        // Read before unshare, since afterwards the ids have no mapping yet. User 1000 gives "0
        // 1000 1": one id, 1000 outside, is 0 inside.
        const std::string ourselves[] = {"0 " + std::to_string(geteuid()) + " 1", "0 " + std::to_string(getegid()) + " 1"};
        m_made = unshare(CLONE_NEWUSER) == 0;
        if (!m_made)
            return;
        std::ofstream("/proc/self/uid_map") << ourselves[0];
        // Without this the kernel refuses the gid_map of a process that has no privileges outside.
        std::ofstream("/proc/self/setgroups") << "deny";
        std::ofstream("/proc/self/gid_map") << ourselves[1];
    }
    static void Limit(const std::string& what, int count) { std::ofstream("/proc/sys/user/max_inotify_" + what) << count; }

    bool m_made;
};

// NoWatchesLeft is the first base so that unshare runs before the fixture's members are made: it
// fails in a process that has several threads.
class OsFileMonitorWithoutWatch : NoWatchesLeft, public OsFileMonitorTest {
protected:
    void SetUp() override
    {
        if (!m_made)
            GTEST_SKIP() << "needs a user of its own";
    }
    using NoWatchesLeft::Limit;
};

TEST_F(OsFileMonitorWithoutWatch, LooksItself)
{
    // With no inotify instance to be had, MonitorStart still succeeds and logs which limit to
    // raise.
    Limit("instances", 0);
    for (const char* const name : {"kept.list", "changed.list", "moved.list", "gone.list"})
        Write(name, "1");
    ASSERT_EQ(m_monitor.MonitorStart("test", m_folder.c_str(), "*.list", Report, &m_reports, 0xff), OS_STS_SUCCESS);
    EXPECT_TRUE(m_installation.IsLogged("raise fs.inotify.max_user_instances..."));
    Write("changed.list", "22");
    Write("new.list", "1");
    Write("ignored", "1");
    fs::remove(Path("gone.list"));
    fs::rename(Path("moved.list"), Path("there.list"));
    EXPECT_TRUE(m_reports.WaitFor("8 there.list"));
    m_monitor.MonitorStop();
    // A set, as repeated reports don't matter here. Without inotify a rename shows as "4" for the
    // old name and "2" and "8" for the new one, not as "32". The untouched kept.list and the
    // unmatched "ignored" must not appear.
    EXPECT_EQ(std::set(m_reports.all.begin(), m_reports.all.end()),
              (std::set<std::string>{"1 ", "2 new.list", "2 there.list", "4 gone.list", "4 moved.list", "8 changed.list",
                                     "8 new.list", "8 there.list"}));

    Limit("instances", 10);
    // Now an instance can be made but no watch added, which is the other way to run out.
    Limit("watches", 0);
    ASSERT_EQ(m_monitor.MonitorStart("test", Path("kept.list").c_str(), Report, &m_reports, 0xff), OS_STS_SUCCESS);
    EXPECT_TRUE(m_installation.IsLogged("raise fs.inotify.max_user_watches..."));
    Write("kept.list", "22");
    EXPECT_TRUE(m_reports.WaitFor("8 "));
    fs::remove(Path("kept.list"));
    EXPECT_TRUE(m_reports.WaitFor("end"));
}

TEST_F(OsFileMonitorTest, SnapshotsTellWhatChanged)
{
    Write("kept.txt", "1");
    Write("changed.txt", "1");
    Write("gone.txt", "1");
    Write("other", "1");
    ASSERT_EQ(m_monitor.MonitorStart("test", m_folder.c_str(), "*.txt", nullptr, nullptr, 0), OS_STS_SUCCESS);
    EXPECT_FALSE(m_monitor.SnapshotCompare(nullptr));
    // The length stays the same, so size alone wouldn't reveal this change.
    Write("changed.txt", "2");
    Write("added.txt", "1");
    fs::remove(Path("gone.txt"));

    OsFileSnapshot* list = nullptr;
    EXPECT_TRUE(m_monitor.SnapshotCompare(&list));
    std::vector<std::string> states;
    for (const OsFileSnapshot* one = list; one; one = one->pNext)
        states.push_back(fs::path(one->szPath).filename().string() + " " + std::to_string(one->u32State));
    std::sort(states.begin(), states.end());
    // The list holds unchanged files too: 1 is added, 2 gone, 3 changed and 4 kept. "other"
    // doesn't match the filter.
    EXPECT_EQ(states, (std::vector<std::string>{"added.txt 1", "changed.txt 3", "gone.txt 2", "kept.txt 4"}));
    // A comparison becomes the base of the next, so the same changes aren't told twice.
    EXPECT_FALSE(m_monitor.SnapshotCompare(&list));
    Write("gone.txt", "1");
    EXPECT_TRUE(m_monitor.SnapshotCompare(&list));
    m_monitor.SnapshotClean(&list);
    EXPECT_EQ(list, nullptr);
}

}  // namespace
