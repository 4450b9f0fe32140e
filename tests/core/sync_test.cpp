#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/wait.h>
#include <unistd.h>

#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_cosringbuffer.h"
#include "os/core/os_cossyncimpl.h"
#include "os/core/os_guards.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/common/process.h"
#include "tests/support/framework/program.h"

using Clock = std::chrono::steady_clock;

static double SyncSecondsSince(Clock::time_point begin)
{
    return std::chrono::duration<double>(Clock::now() - begin).count();
}

static std::string SyncCommonFile(const std::string& name)
{
    return std::string(g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOTCOMMONDIRECTORY)) + "/" + name;
}

// Dies as a process does that is killed at the worst moment.
static void SyncDieWithRecordLocked(const std::string& file)
{
    const OsDescriptor descriptor(open(file.c_str(), O_RDWR | O_CLOEXEC));
    void* const view = mmap(nullptr, sizeof(OsSyncGroup), PROT_READ | PROT_WRITE, MAP_SHARED, descriptor.Get(), 0);
    ASSERT_NE(view, MAP_FAILED);
    pthread_mutex_lock(&static_cast<OsSyncGroup*>(view)->ossyncprivate.pthreadmutext);
    raise(SIGKILL);
}

TEST(Sync, SpinGuardExcludesThreads)
{
    OsSpinWord word = nullptr;
    long count = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            for (int round = 0; round < 20000; ++round) {
                const OsSpinGuard guard(word);
                ++count;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, 80000);
    EXPECT_EQ(COsSync::SpinLockNoWait(&word), OS_STS_SUCCESS);
    EXPECT_EQ(COsSync::SpinLockNoWait(&word), OS_STS_BUSY);
}

TEST(Sync, UnnamedEventKeepsOneSignal)
{
    COsSync event;
    EXPECT_EQ(event.EventWait(0), OS_STS_FAIL);
    ASSERT_EQ(event.EventCreate(nullptr, nullptr, false, true), OS_STS_SUCCESS);
    EXPECT_EQ(event.EventCreate(nullptr, nullptr, false, true), OS_STS_FAIL) << "the object is in use";
    EXPECT_EQ(event.EventWait(0), OS_STS_TIMEOUT);
    event.EventSet();
    event.EventSet();
    EXPECT_EQ(event.EventWait(0), OS_STS_SUCCESS);
    EXPECT_EQ(event.EventWait(10), OS_STS_TIMEOUT);
    event.EventSet();
    event.EventReset();
    EXPECT_EQ(event.EventWait(0), OS_STS_TIMEOUT);

    std::thread waiter([&] { EXPECT_EQ(event.EventWait(COsSync::kForever), OS_STS_SUCCESS); });
    event.EventSet();
    waiter.join();
    event.EventClose();
    EXPECT_EQ(event.GetType(), OS_SYNCTYPE_UNDEFINED);
    EXPECT_EQ(event.EventCreate(nullptr, nullptr, false, true), OS_STS_SUCCESS) << "closed objects can be used again";
}

// Another process creates an event and is killed: nobody can open it any more, and the next creator starts afresh.
TEST(Sync, NamedEventEndsWithItsLastProcess)
{
    const OsTestInstallation installation;
    OsTestProcess creator([] {
        const OsTestServices services;
        COsSync ours, ready;
        EXPECT_EQ(ours.EventCreate("job", nullptr, true, true), OS_STS_SUCCESS);
        EXPECT_EQ(ready.EventOpen("ready", true), OS_STS_SUCCESS);
        ready.EventSet();
        EXPECT_EQ(ours.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
        ready.EventSet();
        pause();
    });
    const OsTestServices services;
    COsSync ready;
    ASSERT_EQ(ready.EventCreate("ready", nullptr, true, true), OS_STS_SUCCESS);
    creator.Go();
    ASSERT_EQ(ready.EventWait(kTestPatienceMs), OS_STS_SUCCESS);

    COsSync job, joined;
    ASSERT_EQ(job.EventOpen("job", true), OS_STS_SUCCESS);
    ASSERT_EQ(joined.EventCreate("job", nullptr, false, true), OS_STS_SUCCESS) << "joins the live one";
    joined.EventClose();
    EXPECT_TRUE(std::filesystem::exists(SyncCommonFile("event_job")));
    job.EventSet();
    EXPECT_EQ(ready.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
    job.EventClose();

    kill(creator.Pid(), SIGKILL);
    creator.Wait();
    EXPECT_EQ(job.EventOpen("job", false), OS_STS_FAIL);
    ASSERT_EQ(job.EventCreate("job", nullptr, false, true), OS_STS_SUCCESS);
    EXPECT_EQ(joined.EventOpen("job", true), OS_STS_SUCCESS);
    job.EventClose();
    EXPECT_FALSE(std::filesystem::exists(SyncCommonFile("event_job")));
}

// Mapped files take their room when they are made: a write to one without it would kill the application.
TEST(Sync, FullDiskRefusesSharedRecords)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    const std::string folder = SyncCommonFile("");
    std::filesystem::create_directories(folder);
    if (mount("none", folder.c_str(), "tmpfs", 0, "size=64k") != 0)
        GTEST_SKIP() << "needs the right to mount a file system";
    struct Unmount {
        const std::string& folder;
        ~Unmount() { umount2(folder.c_str(), MNT_DETACH); }
    } const unmount{folder};
    std::ofstream(SyncCommonFile("filler")) << std::string(65536, 'x');

    COsSync event;
    COsRingBuffer ring;
    const std::string stream = SyncCommonFile("stream");
    EXPECT_EQ(event.EventCreate("job", nullptr, false, true), OS_STS_FAIL);
    EXPECT_EQ(ring.Create(stream.c_str(), true, 10000), OS_STS_FAIL);
    std::filesystem::remove(SyncCommonFile("filler"));
    EXPECT_EQ(event.EventCreate("job", nullptr, false, true), OS_STS_SUCCESS);
    EXPECT_EQ(ring.Create(stream.c_str(), true, 10000), OS_STS_SUCCESS);
    ring.Close();
    event.EventClose();
}

TEST(Sync, RecordHasRoomForSixteenUsersAndEightMembers)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync first;
    ASSERT_EQ(first.EventCreate("a", nullptr, true, true), OS_STS_SUCCESS);
    std::vector<std::unique_ptr<COsSync>> users;
    for (int user = 0; user < 15; ++user)
        EXPECT_EQ(users.emplace_back(std::make_unique<COsSync>())->EventOpen("a", true), OS_STS_SUCCESS);
    COsSync more;
    EXPECT_EQ(more.EventOpen("a", true), OS_STS_FAIL);
    EXPECT_TRUE(installation.IsLogged("sync>>> no room for a new object...<a>"));
    users.pop_back();
    EXPECT_EQ(more.EventOpen("a", true), OS_STS_SUCCESS) << "a closed user gives its place back";

    std::vector<std::unique_ptr<COsSync>> members;
    for (int member = 0; member < 8; ++member)
        EXPECT_EQ(members.emplace_back(std::make_unique<COsSync>())
                      ->EventCreate(("m" + std::to_string(member)).c_str(), "g", false, true),
                  OS_STS_SUCCESS);
    COsSync ninth;
    EXPECT_EQ(ninth.EventCreate("m8", "g", false, true), OS_STS_FAIL);
    EXPECT_TRUE(installation.IsLogged("sync>>> no room for a new flag...<m8>"));
    members.erase(members.begin() + 3);
    EXPECT_EQ(ninth.EventCreate("m4", "g", false, true), OS_STS_FAIL) << "its name is taken";
    EXPECT_EQ(ninth.EventCreate("m8", "g", false, true), OS_STS_SUCCESS);
}

// The creator of a member hears of every member, also of one that was signalled before it began to wait.
TEST(Sync, CreatorHearsOfItsWholeGroup)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync data, cancel, other;
    ASSERT_EQ(data.EventCreate("data", "pipe", false, true), OS_STS_SUCCESS);
    ASSERT_EQ(cancel.EventCreate("cancel", "pipe", false, true), OS_STS_SUCCESS);
    ASSERT_EQ(other.EventOpen("data", true), OS_STS_SUCCESS);
    char name[64] = "";
    cancel.EventSet();
    EXPECT_EQ(other.EventWait(10), OS_STS_TIMEOUT) << "who opened a member hears of this one only";
    EXPECT_EQ(data.EventWait(10000, name, sizeof name), OS_STS_SUCCESS);
    EXPECT_STREQ(name, "cancel");
    std::thread signaller([&] { other.EventSet(); });
    EXPECT_EQ(data.EventWait(10000, name, sizeof name), OS_STS_SUCCESS);
    EXPECT_STREQ(name, "data");
    signaller.join();
}

// What a thread opened stays usable after its end, also where dead users are swept away meanwhile.
TEST(Sync, ObjectOutlivesTheThreadThatOpenedIt)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync event, mutex, other;
    std::thread([&] {
        EXPECT_EQ(event.EventCreate("e", nullptr, true, true), OS_STS_SUCCESS);
        EXPECT_EQ(mutex.MutexCreate("m", nullptr, true), OS_STS_SUCCESS);
    }).join();
    event.EventIncludeProcessId(static_cast<unsigned long>(getpid()));
    EXPECT_EQ(event.EventWait(1), OS_STS_TIMEOUT);
    EXPECT_EQ(other.EventOpen("e", true), OS_STS_SUCCESS);
    other.EventSet();
    EXPECT_EQ(event.EventWait(0), OS_STS_SUCCESS);
    other.EventClose();
    EXPECT_EQ(mutex.MutexClaim(0), OS_STS_SUCCESS);
    EXPECT_EQ(other.MutexOpen("m", true), OS_STS_SUCCESS);
    EXPECT_EQ(other.MutexClaim(0), OS_STS_TIMEOUT);
}

TEST(Sync, MutexExcludesProcessesAndOutlivesItsOwner)
{
    const OsTestInstallation installation;
    const std::string counter = installation.Var("/counter");
    const auto count = [&](COsSync& mutex, int rounds) {
        for (int round = 0; round < rounds; ++round) {
            const OsSyncMutexGuard claim(mutex, "m", kTestPatienceMs);
            ASSERT_TRUE(claim);
            const std::string text = OsTestInstallation::Read(counter);
            OsTestInstallation::Write(counter, std::to_string(text.empty() ? 1 : std::stoi(text) + 1));
        }
    };
    OsTestProcess peer([&] {
        const OsTestServices services;
        COsSync mutex, done, go;
        EXPECT_EQ(mutex.MutexOpen("m", true), OS_STS_SUCCESS);
        EXPECT_EQ(done.EventOpen("done", true), OS_STS_SUCCESS);
        EXPECT_EQ(go.EventOpen("go", true), OS_STS_SUCCESS);
        count(mutex, 50);
        EXPECT_EQ(go.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
        EXPECT_EQ(mutex.MutexClaim(kTestPatienceMs), OS_STS_SUCCESS);
        done.EventSet();
        pause();
    });
    const OsTestServices services;
    COsSync mutex, second, done, go;
    ASSERT_EQ(mutex.MutexCreate("m", nullptr, true), OS_STS_SUCCESS);
    ASSERT_EQ(done.EventCreate("done", nullptr, true, true), OS_STS_SUCCESS);
    ASSERT_EQ(go.EventCreate("go", nullptr, true, true), OS_STS_SUCCESS);
    peer.Go();
    count(mutex, 50);
    go.EventSet();
    ASSERT_EQ(done.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(counter), "100");

    EXPECT_EQ(mutex.MutexClaim(1), OS_STS_TIMEOUT);
    kill(peer.Pid(), SIGKILL);
    peer.Wait();
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(mutex.MutexClaim(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_LT(SyncSecondsSince(begin), 3);

    EXPECT_EQ(mutex.MutexClaim(0), OS_STS_SUCCESS) << "claims of one object don't nest";
    ASSERT_EQ(second.MutexOpen("m", true), OS_STS_SUCCESS);
    EXPECT_EQ(second.MutexClaim(1), OS_STS_TIMEOUT) << "two objects of a process exclude each other";
    mutex.MutexRelease("m");
    EXPECT_EQ(second.MutexClaim(0), OS_STS_SUCCESS);
}

// One process streams through a ring buffer with events beside it, and is killed while it holds the events' record.
TEST(Sync, StreamSurvivesTheDeathOfItsWriter)
{
    constexpr int kMessages = 1000;
    const OsTestInstallation installation;
    const std::string ring = installation.Var("/stream");
    const auto size = [](int message) { return 1 + message * 7919 % 5000; };
    const auto content = [](int message, int position) { return static_cast<unsigned char>(message * 31 + position); };

    OsTestProcess writer([&] {
        const OsTestServices services(0);
        COsSync data, room;
        COsRingBuffer buffer;
        EXPECT_EQ(data.EventOpen("data", true), OS_STS_SUCCESS);
        EXPECT_EQ(room.EventOpen("room", true), OS_STS_SUCCESS);
        EXPECT_EQ(buffer.Connect(ring.c_str(), true), OS_STS_SUCCESS);
        for (int message = 0; message < kMessages; ++message) {
            std::vector<unsigned char> text(static_cast<size_t>(size(message)));
            for (int position = 0; position < size(message); ++position)
                text[static_cast<size_t>(position)] = content(message, position);
            for (int sent = 0, written = 0; sent < size(message); sent += written) {
                const EOSSTS status = buffer.Write(text.data(), sent, size(message) - sent, &written);
                if (status == OS_STS_NODATA)
                    room.EventWait(1000);
                else if (status == OS_STS_SUCCESS)
                    data.EventSet();
                else
                    ASSERT_EQ(status, OS_STS_BUSY);
            }
        }
        SyncDieWithRecordLocked(SyncCommonFile("event_data"));
    });

    const OsTestServices services(0);
    COsSync data, room, cancel;
    COsRingBuffer buffer;
    ASSERT_EQ(data.EventCreate("data", "stream", false, true), OS_STS_SUCCESS);
    // Not of the group: this process would take its own signal back while it waits for data.
    ASSERT_EQ(room.EventCreate("room", nullptr, true, true), OS_STS_SUCCESS);
    ASSERT_EQ(cancel.EventCreate("cancel", "stream", false, true), OS_STS_SUCCESS);
    ASSERT_EQ(buffer.Create(ring.c_str(), false, 16384), OS_STS_SUCCESS);
    ASSERT_EQ(data.EventIncludeProcessId(static_cast<unsigned long>(writer.Pid())), OS_STS_SUCCESS);
    writer.Go();

    // A message may arrive in parts, as there was room for it.
    EOSSTS woken = OS_STS_SUCCESS;
    Clock::time_point last = Clock::now();
    int message = 0, position = 0;
    while (woken != OS_STS_PROCESSEXITED) {
        unsigned char part[3000];
        int got = 0, left = 0;
        const EOSSTS status = buffer.Read(part, 0, sizeof part, &got, &left);
        if (status == OS_STS_NODATA) {
            woken = data.EventWait(kTestPatienceMs);
            ASSERT_TRUE(woken == OS_STS_SUCCESS || woken == OS_STS_PROCESSEXITED) << woken;
            continue;
        }
        if (status == OS_STS_BUSY)
            continue;
        ASSERT_EQ(status, OS_STS_SUCCESS);
        for (int index = 0; index < got; ++index) {
            ASSERT_EQ(part[index], content(message, position)) << message << " at " << position;
            if (++position == size(message)) {
                ++message;
                position = 0;
            }
        }
        last = Clock::now();
        if (left == 0)
            room.EventSet();
    }
    EXPECT_EQ(message, kMessages);
    EXPECT_LT(SyncSecondsSince(last), 3);

    // The dead writer's lock is no obstacle, nor its place in the record.
    cancel.EventSet();
    char name[64] = "";
    data.EventIncludeProcessId(0);
    EXPECT_EQ(data.EventWait(1000, name, sizeof name), OS_STS_SUCCESS);
    COsSync next;
    EXPECT_EQ(next.EventOpen("data", true), OS_STS_SUCCESS);
    next.EventSet();
    EXPECT_EQ(data.EventWait(1000, name, sizeof name), OS_STS_SUCCESS);
}

TEST(Sync, OutlivesTheThreadsThatWaitedAndIsFreedByItsClose)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync event, opener, holder, claimer;
    ASSERT_EQ(event.EventCreate("waited", nullptr, false, true), OS_STS_SUCCESS);
    std::thread([&] { event.EventWait(0); }).join();
    EXPECT_EQ(opener.EventOpen("waited", true), OS_STS_SUCCESS);

    ASSERT_EQ(claimer.MutexCreate("held", nullptr, false), OS_STS_SUCCESS);
    ASSERT_EQ(holder.MutexOpen("held", true), OS_STS_SUCCESS);
    std::thread([&] { EXPECT_EQ(holder.MutexClaim(0), OS_STS_SUCCESS); }).join();
    EXPECT_EQ(claimer.MutexClaim(0), OS_STS_TIMEOUT);
    holder.MutexClose();
    EXPECT_EQ(claimer.MutexClaim(0), OS_STS_SUCCESS);
}

TEST(Sync, RemovesOnlyTheEventsOfEndedProcesses)
{
    const OsTestInstallation installation;
    OsTestProcess killed([] {
        const OsTestServices services;
        COsSync event;
        event.EventCreateExclusive("App_killed");
        raise(SIGKILL);
    });
    killed.Go();
    killed.Wait();
    const OsTestServices services;
    COsSync living;
    std::thread([&] { EXPECT_EQ(living.EventCreateExclusive("App_living"), OS_STS_SUCCESS); }).join();
    ASSERT_TRUE(std::filesystem::exists(SyncCommonFile("event_App_killed")));

    COsSync::EventRemoveAbandoned("App_");
    EXPECT_FALSE(std::filesystem::exists(SyncCommonFile("event_App_killed")));
    EXPECT_TRUE(std::filesystem::exists(SyncCommonFile("event_App_living")));
}
