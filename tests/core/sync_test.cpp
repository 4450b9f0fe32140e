/*
 * Tests the events and mutexes of COsSync, alone and together with the ring buffer, between
 * threads and between processes. Named objects live in records, files in the common folder that
 * each user maps, with a table of users, a table of flags and one lock. Many tests start child
 * processes and kill or suspend them at a chosen moment, then check that the survivors go on. In
 * those, the parent creates the events before it calls Go(), because the child opens them by name.
 * SyncOutsider works on such a record directly, as a foreign library would.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/mount.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/memory/os_cosringbuffer.h"
#include "os/core/os_guards.h"
#include "os/core/threads/os_cossyncimpl.h"
#include "os/core/threads/os_costhread.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/common/process.h"
#include "tests/support/framework/program.h"

using Clock = std::chrono::steady_clock;

// Uses the steady clock, which a change of the system time doesn't move.
static double SyncSecondsSince(Clock::time_point begin)
{
    return std::chrono::duration<double>(Clock::now() - begin).count();
}

// Needs running services, since the folder comes from the configuration. The record of an event
// "job" is the file "event_job" there, that of a mutex "m" is "mutex_m"; an empty name gives the
// folder itself.
static std::string SyncCommonFile(const std::string& name)
{
    return std::string(g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOTCOMMONDIRECTORY)) + "/" + name;
}

// A record as an outside library has it: it knows the tables, the mutex and the condition.
class SyncOutsider {
public:
    // The file must exist already, so some COsSync has to have created the object before. The
    // descriptor closes at the end of the constructor, and the mapping stays valid without it.
    explicit SyncOutsider(const std::string& file)
    {
        const OsDescriptor descriptor(open(SyncCommonFile(file).c_str(), O_RDWR | O_CLOEXEC));
        m_view = mmap(nullptr, sizeof(OsSyncGroup), PROT_READ | PROT_WRITE, MAP_SHARED, descriptor.Get(), 0);
        EXPECT_NE(m_view, MAP_FAILED);
    }
    ~SyncOutsider() { munmap(m_view, sizeof(OsSyncGroup)); }
    SyncOutsider(const SyncOutsider&) = delete;
    SyncOutsider& operator=(const SyncOutsider&) = delete;

    // The tables are shared with other threads and processes; a caller holds Lock() while they may
    // be in use.
    OsSyncPublic& Tables() { return static_cast<OsSyncGroup*>(m_view)->ossyncpublic; }
    void Lock() { pthread_mutex_lock(&Private().pthreadmutext); }
    void Unlock() { pthread_mutex_unlock(&Private().pthreadmutext); }

    // Enters itself as a user of the record, with this process's number and its own address as the
    // object. It takes the last place of the table, away from the first ones, which COsSync
    // objects take.
    void Enter()
    {
        Lock();
        Tables().aossyncobject[kSyncObjects - 1] = {OS_SYNCMODE_OPEN, static_cast<uint64_t>(getpid()),
                                                    static_cast<uint64_t>(getpid()), reinterpret_cast<uintptr_t>(this), 0};
        Unlock();
    }
    // The flag is set under the lock and the broadcast comes after it. A waiter that has just
    // found the flag at 0 is already in the condition when the lock becomes free, so no signal
    // gets lost.
    void Signal()
    {
        Lock();
        Tables().aossyncflag[0].vi64Condition = 1;
        Unlock();
        pthread_cond_broadcast(&Private().pthreadcondt);
    }
    // Checks the flag again after each waking, as a condition may wake without cause or for
    // another waiter. Setting it back to 0 uses the signal up, so one signal lets one waiter
    // through.
    void Wait()
    {
        Lock();
        while (!Tables().aossyncflag[0].vi64Condition)
            pthread_cond_wait(&Private().pthreadcondt, &Private().pthreadmutext);
        Tables().aossyncflag[0].vi64Condition = 0;
        Unlock();
    }

private:
    OsSyncPrivate& Private() { return static_cast<OsSyncGroup*>(m_view)->ossyncprivate; }

    void* m_view;
};

// Dies as a process does that is killed at the worst moment.
static void SyncDieWithRecordLocked(const std::string& file)
{
    SyncOutsider record(file);
    record.Lock();
    // SIGKILL runs no destructor and no Unlock, so the lock in the shared file stays held by a
    // process that is gone.
    raise(SIGKILL);
}

// The kernel's file begins with the number of the system call in which the process's main thread
// is blocked. The space behind the number keeps a longer number with the same beginning from
// matching.
static bool SyncSleeps(const OsTestProcess& process)
{
    const std::string call = "/proc/" + std::to_string(process.Pid()) + "/syscall";
    return OsTestInstallation::Read(call).starts_with(std::to_string(SYS_futex) + " ");
}

TEST(Sync, SpinGuardExcludesThreads)
{
    // Null is the free state of the word.
    OsSpinWord word = nullptr;
    long count = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&] {
            for (int round = 0; round < 20000; ++round) {
                const OsSpinGuard guard(word);
                // A plain long, so any overlap of two threads would lose counts and give less than
                // 4 * 20,000.
                ++count;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(count, 80000);
    // The first call succeeds only if the last guard has left the word free. The second finds it
    // busy although the same thread holds it: the lock doesn't nest.
    EXPECT_EQ(COsSync::SpinLockNoWait(&word), OS_STS_SUCCESS);
    EXPECT_EQ(COsSync::SpinLockNoWait(&word), OS_STS_BUSY);
}

TEST(Sync, UnnamedEventKeepsOneSignal)
{
    COsSync event;
    // Waiting on an object that was not yet created fails at once instead of timing out.
    EXPECT_EQ(event.EventWait(0), OS_STS_FAIL);
    ASSERT_EQ(event.EventCreate(nullptr, nullptr, false, true), OS_STS_SUCCESS);
    EXPECT_EQ(event.EventCreate(nullptr, nullptr, false, true), OS_STS_FAIL) << "the object is in use";
    EXPECT_EQ(event.EventWait(0), OS_STS_TIMEOUT);
    event.EventSet();
    // The second signal adds nothing to the first: one wait succeeds, the next one times out.
    event.EventSet();
    EXPECT_EQ(event.EventWait(0), OS_STS_SUCCESS);
    EXPECT_EQ(event.EventWait(10), OS_STS_TIMEOUT);
    event.EventSet();
    event.EventReset();
    EXPECT_EQ(event.EventWait(0), OS_STS_TIMEOUT);

    // The signal may come before or after the thread begins to wait; both work, because an event
    // keeps it until somebody takes it.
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
    // The body runs in a process of its own, which has its own services. It opens "ready", so this
    // process must have created that event before it calls Go().
    OsTestProcess creator([] {
        const OsTestServices services;
        COsSync ours, ready;
        EXPECT_EQ(ours.EventCreate("job", nullptr, true, true), OS_STS_SUCCESS);
        EXPECT_EQ(ready.EventOpen("ready", true), OS_STS_SUCCESS);
        ready.EventSet();
        EXPECT_EQ(ours.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
        ready.EventSet();
        // Stays alive with the event open until it is killed, so no close is ever done for it.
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
    // Closing one of several users must leave the record to the others, which the file check
    // confirms.
    joined.EventClose();
    EXPECT_TRUE(std::filesystem::exists(SyncCommonFile("event_job")));
    job.EventSet();
    // The answer shows that a signal set through this process's object reached the creator in the
    // other one.
    EXPECT_EQ(ready.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
    // Now the creator is the only user left, so its death alone decides whether the event lives.
    job.EventClose();

    kill(creator.Pid(), SIGKILL);
    creator.Wait();
    // The file alone isn't enough: without a living user, opening fails.
    EXPECT_EQ(job.EventOpen("job", false), OS_STS_FAIL);
    ASSERT_EQ(job.EventCreate("job", nullptr, false, true), OS_STS_SUCCESS);
    EXPECT_EQ(joined.EventOpen("job", true), OS_STS_SUCCESS);
    job.EventClose();
    // Both users belong to this process. joined is still open here, yet the creator's close
    // already takes the file away.
    EXPECT_FALSE(std::filesystem::exists(SyncCommonFile("event_job")));
}

// Mapped files take their room when they are made: a write to one without it would kill the application.
TEST(Sync, FullDiskRefusesSharedRecords)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    const std::string folder = SyncCommonFile("");
    std::filesystem::create_directories(folder);
    // A tiny file system over the common folder can be filled up without touching the real disk.
    // Mounting it usually needs root, so the test is skipped elsewhere.
    if (mount("none", folder.c_str(), "tmpfs", 0, "size=64k") != 0)
        GTEST_SKIP() << "needs the right to mount a file system";
    // Unmounts on each way out of the test, before the services and the installation are
    // destroyed. MNT_DETACH works even while files in it are still open.
    struct Unmount {
        const std::string& folder;
        ~Unmount() { umount2(folder.c_str(), MNT_DETACH); }
    } const unmount{folder};
    // 65,536 bytes are the whole 64 KiB, which leaves no page for a record or a ring.
    std::ofstream(SyncCommonFile("filler")) << std::string(65536, 'x');

    COsSync event;
    COsRingBuffer ring;
    const std::string stream = SyncCommonFile("stream");
    EXPECT_EQ(event.EventCreate("job", nullptr, false, true), OS_STS_FAIL);
    EXPECT_EQ(ring.Create(stream.c_str(), true, 10000), OS_STS_FAIL);
    // With the room back the same calls succeed, so the refusals came from the full disk and left
    // nothing behind that blocks a second try.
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
    // 15 users and first make 16, which fills the table; the next one must be refused and logged.
    for (int user = 0; user < 15; ++user)
        EXPECT_EQ(users.emplace_back(std::make_unique<COsSync>())->EventOpen("a", true), OS_STS_SUCCESS);
    COsSync more;
    EXPECT_EQ(more.EventOpen("a", true), OS_STS_FAIL);
    EXPECT_TRUE(installation.IsLogged("sync>>> no room for a new object...<a>"));
    // The destructor closes the object, which frees its place for more.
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
    // Frees the place of "m3". The next two checks differ only in the name: "m4" is refused
    // because it still exists, "m8" fits in.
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
    // Signalled before anybody waits; the flag in the shared record has to keep it until data
    // looks.
    cancel.EventSet();
    // other opened "data" and must not take the signal of "cancel", so it is still there for the
    // next line.
    EXPECT_EQ(other.EventWait(10), OS_STS_TIMEOUT) << "who opened a member hears of this one only";
    // data created its member and therefore wakes for "cancel" too; name tells which member it
    // was.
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
    // The creating thread has ended after join, so a check for living users that looked at threads
    // would take both records for abandoned.
    std::thread([&] {
        EXPECT_EQ(event.EventCreate("e", nullptr, true, true), OS_STS_SUCCESS);
        EXPECT_EQ(mutex.MutexCreate("m", nullptr, true), OS_STS_SUCCESS);
    }).join();
    EXPECT_EQ(other.EventOpen("e", true), OS_STS_SUCCESS) << "an event lives as long as its process";
    other.EventSet();
    EXPECT_EQ(event.EventWait(0), OS_STS_SUCCESS);
    other.EventClose();
    // The mutex is claimed by another thread than the one that created it.
    EXPECT_EQ(mutex.MutexClaim(0), OS_STS_SUCCESS);
    EXPECT_EQ(other.MutexOpen("m", true), OS_STS_SUCCESS);
    // Opening is allowed while the mutex is held, but claiming isn't, even within one process.
    EXPECT_EQ(other.MutexClaim(0), OS_STS_TIMEOUT);
}

TEST(Sync, MutexExcludesProcessesAndOutlivesItsOwner)
{
    const OsTestInstallation installation;
    const std::string counter = installation.Var("/counter");
    // Reads, adds one and writes back with no protection but the mutex. Two processes in here at
    // once would lose a step, and the sum would stay below 100. An empty file counts as 0.
    const auto count = [&](COsSync& mutex, int rounds) {
        for (int round = 0; round < rounds; ++round) {
            // Released at the end of each round, so the other process gets its turns between.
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
        // Waits until the parent has finished its own 50 rounds; otherwise the claim below, which
        // is never released, would block them.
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
    // done comes only after the peer has counted 50 and claimed the mutex again, so the counter is
    // complete and the mutex is held.
    ASSERT_EQ(done.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(counter), "100");

    EXPECT_EQ(mutex.MutexClaim(1), OS_STS_TIMEOUT);
    // The holder dies without releasing. The claim below has to notice that by itself and within 3
    // seconds.
    kill(peer.Pid(), SIGKILL);
    peer.Wait();
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(mutex.MutexClaim(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_LT(SyncSecondsSince(begin), 3);

    // A second claim by the same object succeeds and isn't counted: the single release below is
    // enough for second to get the mutex.
    EXPECT_EQ(mutex.MutexClaim(0), OS_STS_SUCCESS) << "claims of one object don't nest";
    ASSERT_EQ(second.MutexOpen("m", true), OS_STS_SUCCESS);
    EXPECT_EQ(second.MutexClaim(1), OS_STS_TIMEOUT) << "two objects of a process exclude each other";
    mutex.MutexRelease("m");
    EXPECT_EQ(second.MutexClaim(0), OS_STS_SUCCESS);
}

// An application's helpers wait for an event; one is killed in its sleep, another one suspended.
TEST(Sync, NoSignalWaitsForAWaiter)
{
    const OsTestInstallation installation;
    // Each helper sleeps without a time limit and answers each signal it takes, so an answer means
    // that a living helper was woken.
    const auto help = [] {
        const OsTestServices services(0);
        COsSync job, done;
        EXPECT_EQ(job.EventOpen("job", true), OS_STS_SUCCESS);
        EXPECT_EQ(done.EventOpen("done", true), OS_STS_SUCCESS);
        while (job.EventWait(COsSync::kForever) == OS_STS_SUCCESS)
            done.EventSet();
    };
    OsTestProcess killed(help), suspended(help), helper(help);
    const OsTestServices services;
    COsSync job, done;
    ASSERT_EQ(job.EventCreate("job", nullptr, true, true), OS_STS_SUCCESS);
    ASSERT_EQ(done.EventCreate("done", nullptr, true, true), OS_STS_SUCCESS);
    for (OsTestProcess* const process : {&killed, &suspended, &helper}) {
        process->Go();
        job.EventSet();
        ASSERT_EQ(done.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
        // Goes on only when this helper is back asleep, so that all three are waiting when the
        // first is killed.
        ASSERT_TRUE(OsTestWaitUntil([&] { return SyncSleeps(*process); }));
    }
    kill(killed.Pid(), SIGKILL);
    killed.Wait();
    // A stopped process still stands among the waiters but can't run. A signal handed to it in
    // particular would go unanswered.
    kill(suspended.Pid(), SIGSTOP);
    for (int round = 0; round < 100; ++round) {
        // Of the three only one helper can still answer. It must get all 100 signals, each before
        // the parent's patience ends.
        job.EventSet();
        ASSERT_EQ(done.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
    }
    kill(suspended.Pid(), SIGCONT);
}

// Two processes wait for the record of an event; its unlock wakes the first, which has been suspended meanwhile.
TEST(Sync, NobodySleepsBesideAFreeRecord)
{
#ifdef __SANITIZE_THREAD__
    GTEST_SKIP() << "locks in a simpler way there";
#endif
    const OsTestInstallation installation;
    const auto signal = [] {
        const OsTestServices services(0);
        COsSync job;
        EXPECT_EQ(job.EventOpen("job", true), OS_STS_SUCCESS);
        // Stops itself once the event is open, so the parent can lock the record before either
        // child tries to signal.
        raise(SIGSTOP);
        job.EventSet();
    };
    OsTestProcess suspended(signal), second(signal);
    const OsTestServices services;
    COsSync job;
    ASSERT_EQ(job.EventCreate("job", nullptr, true, true), OS_STS_SUCCESS);
    for (OsTestProcess* const process : {&suspended, &second}) {
        process->Go();
        // WUNTRACED makes waitpid return for a child that has stopped, not only for one that has
        // ended.
        waitpid(process->Pid(), nullptr, WUNTRACED);
    }
    SyncOutsider record("event_job");
    record.Lock();
    // Continued one after the other, each only when the one before is asleep, so suspended is the
    // first in the queue for the lock.
    for (const OsTestProcess* const process : {&suspended, &second}) {
        kill(process->Pid(), SIGCONT);
        ASSERT_TRUE(OsTestWaitUntil([&] { return SyncSleeps(*process); }));
    }
    kill(suspended.Pid(), SIGSTOP);
    // The unlock may wake just the first sleeper, which can't run now. The second has to find the
    // free lock by itself, and its signal is what the wait below receives.
    record.Unlock();
    EXPECT_EQ(job.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
}

TEST(Sync, MutexIsFreeSoonWhoeverIsKilled)
{
    const OsTestInstallation installation;
    const auto claim = [] {
        const OsTestServices services(0);
        COsSync mutex;
        EXPECT_EQ(mutex.MutexOpen("m", true), OS_STS_SUCCESS);
        // Claims and releases without end; only the kill stops it.
        for (;;)
            const OsSyncMutexGuard one(mutex, "m", kTestPatienceMs);
    };
    std::vector<std::unique_ptr<OsTestProcess>> claimers;
    for (int number = 0; number < 10; ++number)
        claimers.push_back(std::make_unique<OsTestProcess>(claim));
    const OsTestServices services;
    COsSync mutex;
    ASSERT_EQ(mutex.MutexCreate("m", nullptr, true), OS_STS_SUCCESS);
    for (const auto& claimer : claimers)
        claimer->Go();
    std::mt19937 random(1);
    while (!claimers.empty()) {
        // Each claim runs against the claimers still alive and after one was killed, perhaps as
        // the holder or halfway through a release.
        ASSERT_EQ(mutex.MutexClaim(kTestPatienceMs), OS_STS_SUCCESS) << claimers.size();
        mutex.MutexRelease("m");
        // Up to 20 milliseconds of random length, so the kills strike at different points of the
        // claimers' work.
        std::this_thread::sleep_for(std::chrono::microseconds(random() % 20000));
        kill(claimers.back()->Pid(), SIGKILL);
        claimers.pop_back();
    }
}

// It sleeps in the condition and signals nothing else; its answers come a little later than it gives them.
TEST(Sync, AgreesWithAnOutsideLibrary)
{
    constexpr int kRounds = 50;
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync question, answer;
    ASSERT_EQ(question.EventCreate("question", nullptr, true, true), OS_STS_SUCCESS);
    ASSERT_EQ(answer.EventCreate("answer", nullptr, true, true), OS_STS_SUCCESS);
    // Starts only after both events are created, since SyncOutsider maps their existing files.
    std::thread outside([] {
        SyncOutsider questions("event_question"), answers("event_answer");
        questions.Enter();
        answers.Enter();
        for (int round = 0; round < kRounds; ++round) {
            // Waits in the plain condition of the record, so EventSet has to wake that one as well
            // as its own waiters.
            questions.Wait();
            answers.Signal();
        }
    });
    std::vector<double> times;
    for (int round = 0; round < kRounds; ++round) {
        const Clock::time_point begin = Clock::now();
        question.EventSet();
        ASSERT_EQ(answer.EventWait(kTestPatienceMs), OS_STS_SUCCESS);
        times.push_back(SyncSecondsSince(begin));
    }
    outside.join();
    // Puts the median at its place, index 25 of 50. A few slow rounds on a busy machine don't
    // spoil the result, but a delay in most rounds does.
    std::ranges::nth_element(times, times.begin() + kRounds / 2);
    EXPECT_LT(times[kRounds / 2], 0.1);
}

TEST(Sync, OutlivesAForkedChildOfItsCreator)
{
    const OsTestInstallation installation;
    const OsTestServices services(0);
    COsSync event, other;
    ASSERT_EQ(event.EventCreate("e", "group", false, true), OS_STS_SUCCESS);
    const pid_t child = fork();
    if (child == 0) {
        // The child has a copy of the object but isn't the process that created it. Its close must
        // leave the parent's place in the shared record alone.
        event.EventClose();
        // Unlike exit, _exit runs no exit handlers, and the destructors of the copied services and
        // installation don't run either. They would clean up what the parent is still using.
        _exit(0);
    }
    EXPECT_EQ(waitpid(child, nullptr, 0), child);
    // Opening needs a living user in the record, so this fails if the child's close removed the
    // parent.
    ASSERT_EQ(other.EventOpen("e", true), OS_STS_SUCCESS);
    other.EventSet();
    EXPECT_EQ(event.EventWait(0), OS_STS_SUCCESS);
}

// An application waits a little for an event, looks at other things, and waits again: all night.
TEST(Sync, ManyShortWaitsSleepAsDeeplyAsOne)
{
    constexpr int kWaits = 30;
    const OsTestInstallation installation;
    const OsTestServices services(0);
    COsSync event;
    ASSERT_EQ(event.EventCreate("e", nullptr, true, true), OS_STS_SUCCESS);
    rusage before, after;
    // Counts this thread alone, so threads of the services don't disturb the figure.
    getrusage(RUSAGE_THREAD, &before);
    for (int wait = 0; wait < kWaits; ++wait)
        EXPECT_EQ(event.EventWait(20), OS_STS_TIMEOUT);
    getrusage(RUSAGE_THREAD, &after);
    // Each voluntary switch is a time the thread went to sleep. 30 waits may have fewer than 210,
    // under 7 for each 20 milliseconds; a wait that looked every millisecond would need about 20.
    EXPECT_LT(after.ru_nvcsw - before.ru_nvcsw, kWaits * 7);
}

// After a restart the numbers of processes begin anew.
TEST(Sync, FormerProcessOfTheSameNumberIsGone)
{
    // Added to the number stored for an object, it changes the upper bits and leaves the lower 48
    // as they were.
    constexpr uint64_t kOtherStart = uint64_t{1} << 48;
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync event, holder, next, later;
    ASSERT_EQ(event.EventCreate("e", nullptr, true, true), OS_STS_SUCCESS);
    // Place 0 is the creator's. The process number beside it stays that of this living process, so
    // only the changed value can tell that the entry is from a former one.
    SyncOutsider("event_e").Tables().aossyncobject[0].u64Object += kOtherStart;
    EXPECT_EQ(later.EventOpen("e", true), OS_STS_FAIL);

    ASSERT_EQ(next.MutexCreate("m", nullptr, true), OS_STS_SUCCESS);
    ASSERT_EQ(holder.MutexOpen("m", true), OS_STS_SUCCESS);
    ASSERT_EQ(holder.MutexClaim(0), OS_STS_SUCCESS);
    // Place 1 belongs to holder, which opened the mutex second and has claimed it. Once its entry
    // looks like a former process's, next may take the mutex over.
    SyncOutsider("mutex_m").Tables().aossyncobject[1].u64Object += kOtherStart;
    EXPECT_EQ(next.MutexClaim(0), OS_STS_SUCCESS);
}

TEST(Sync, SleepInANamedEventCanBeCancelled)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsSync event;
    ASSERT_EQ(event.EventCreate("e", nullptr, true, true), OS_STS_SUCCESS);
    COsThread thread;
    ASSERT_EQ(thread.Start(
                  "sleeper",
                  [](void* self) -> void* {
                      // The thread function gets the COsThread itself; the event comes from its
                      // argument.
                      static_cast<COsSync*>(static_cast<COsThread*>(self)->GetArg())->EventWait(COsSync::kForever);
                      return nullptr;
                  },
                  &event),
              OS_STS_SUCCESS);
    thread.Stop(false, 10);
    EXPECT_EQ(thread.GetState(), OS_THREADSTATE_STOPPED);
    // The cancelled sleeper must have left the record unlocked and must not swallow this signal as
    // a waiter that is gone.
    event.EventSet();
    EXPECT_EQ(event.EventWait(0), OS_STS_SUCCESS);
}

// One process streams through a ring buffer with events beside it, and is killed while it holds the events' record.
TEST(Sync, StreamSurvivesTheDeathOfItsWriter)
{
    constexpr int kMessages = 1000;
    const OsTestInstallation installation;
    const std::string ring = installation.Var("/stream");
    // Lengths from 1 to 5000 in scattered order: message 1 has 2920 bytes, as 7919 modulo 5000 is
    // 2919.
    const auto size = [](int message) { return 1 + message * 7919 % 5000; };
    // Each byte follows from message and position, modulo 256, so the reader can check a part
    // without having the original.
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
            // sent += written also runs after a refused call, so the loop relies on Write setting
            // written to 0 then.
            for (int sent = 0, written = 0; sent < size(message); sent += written) {
                const EOSSTS status = buffer.Write(text.data(), sent, size(message) - sent, &written);
                // No room: waits for the reader's signal, but tries again after a second in any
                // case.
                if (status == OS_STS_NODATA)
                    room.EventWait(1000);
                else if (status == OS_STS_SUCCESS)
                    data.EventSet();
                else
                    ASSERT_EQ(status, OS_STS_BUSY);
            }
        }
        // Dies only after the last message is written, holding the lock of the very record in
        // which the reader waits.
        SyncDieWithRecordLocked("event_data");
    });

    const OsTestServices services(0);
    COsSync data, room, cancel;
    COsRingBuffer buffer;
    ASSERT_EQ(data.EventCreate("data", "stream", false, true), OS_STS_SUCCESS);
    // Not of the group: this process would take its own signal back while it waits for data.
    ASSERT_EQ(room.EventCreate("room", nullptr, true, true), OS_STS_SUCCESS);
    ASSERT_EQ(cancel.EventCreate("cancel", "stream", false, true), OS_STS_SUCCESS);
    // This side made the ring and reads from it, as false tells; the writer connects with true.
    ASSERT_EQ(buffer.Create(ring.c_str(), false, 16384), OS_STS_SUCCESS);
    // With the writer's process included, a wait on data also ends when that process does, with
    // OS_STS_PROCESSEXITED.
    ASSERT_EQ(data.EventIncludeProcessId(static_cast<unsigned long>(writer.Pid())), OS_STS_SUCCESS);
    writer.Go();

    // A message may arrive in parts, as there was room for it.
    EOSSTS woken = OS_STS_SUCCESS;
    Clock::time_point last = Clock::now();
    int message = 0, position = 0;
    while (woken != OS_STS_PROCESSEXITED) {
        // Smaller than the longest message of 5000 bytes, so long ones need more than one read.
        unsigned char part[3000];
        int got = 0, left = 0;
        const EOSSTS status = buffer.Read(part, 0, sizeof part, &got, &left);
        // Waits only when the ring is empty. The signals are not counted, so one waking may stand
        // for several messages, and all of them are read before the next wait.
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
        // The ring gives room back only for a message that was read completely, so waking the
        // writer earlier would be of no use.
        if (left == 0)
            room.EventSet();
    }
    EXPECT_EQ(message, kMessages);
    // Measured from the last data received: the death must be noticed soon although the record's
    // lock was never released.
    EXPECT_LT(SyncSecondsSince(last), 3);

    // The dead writer's lock is no obstacle, nor its place in the record.
    cancel.EventSet();
    char name[64] = "";
    // Number 0 ends the watch on the dead writer, so the following waits are about signals again.
    data.EventIncludeProcessId(0);
    // cancel is of the same group as data, so data's creator hears it, through the record whose
    // lock the writer took along.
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
    // A wait by a thread that ends right after it must not make the event look abandoned; the open
    // below would fail then.
    std::thread([&] { event.EventWait(0); }).join();
    EXPECT_EQ(opener.EventOpen("waited", true), OS_STS_SUCCESS);

    ASSERT_EQ(claimer.MutexCreate("held", nullptr, false), OS_STS_SUCCESS);
    ASSERT_EQ(holder.MutexOpen("held", true), OS_STS_SUCCESS);
    std::thread([&] { EXPECT_EQ(holder.MutexClaim(0), OS_STS_SUCCESS); }).join();
    // The claim belongs to the object, not to the thread that made it, so the mutex is still held
    // after that thread's end.
    EXPECT_EQ(claimer.MutexClaim(0), OS_STS_TIMEOUT);
    // Closing releases the claim, and the next claim gets the mutex at once.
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
        // Leaves the event's file behind, as no close is done.
        raise(SIGKILL);
    });
    killed.Go();
    killed.Wait();
    const OsTestServices services;
    COsSync living;
    // The thread that created this event has ended but its process lives, so the event must not
    // count as abandoned.
    std::thread([&] { EXPECT_EQ(living.EventCreateExclusive("App_living"), OS_STS_SUCCESS); }).join();
    // Makes sure that there is something to remove; otherwise the check after the call would prove
    // nothing.
    ASSERT_TRUE(std::filesystem::exists(SyncCommonFile("event_App_killed")));

    // Looks at events whose names begin with this text and removes those without a living process.
    COsSync::EventRemoveAbandoned("App_");
    EXPECT_FALSE(std::filesystem::exists(SyncCommonFile("event_App_killed")));
    EXPECT_TRUE(std::filesystem::exists(SyncCommonFile("event_App_living")));
}
