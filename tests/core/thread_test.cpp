#include <gtest/gtest.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "tests/support/common/command.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

#define OS_UNIT "thread_test"

using Clock = std::chrono::steady_clock;

static double ThreadSecondsSince(Clock::time_point begin)
{
    return std::chrono::duration<double>(Clock::now() - begin).count();
}

// Counts its wake-ups until it is asked to end.
static void* ThreadCount(void* a_pvArg)
{
    COsThread* const thread = static_cast<COsThread*>(a_pvArg);
    auto* const count = static_cast<std::atomic<int>*>(thread->GetArg());
    while (thread->GetCommand() == OS_THREADCMD_RUN) {
        const EOSSTS woken = thread->WaitForEvent(-1, OS_UNIT, __LINE__);
        if (woken != OS_STS_SUCCESS && woken != OS_STS_TIMEOUT)
            break;
        ++*count;
    }
    return nullptr;
}

static void* ThreadReturn(void*)
{
    return nullptr;
}

TEST(Thread, RunsUntilStopped)
{
    COsThread thread;
    std::atomic<int> count{0};
    EXPECT_EQ(thread.Start("none", nullptr, nullptr), OS_STS_BADARG);
    EXPECT_EQ(thread.SetCommand(OS_THREADCMD_HALT, true), OS_STS_FAIL) << "nobody to tell";
    EXPECT_EQ(thread.Stop(false, 1000), OS_STS_SUCCESS);

    for (int round = 0; round < 3; ++round) {
        ASSERT_EQ(thread.Start("count", ThreadCount, &count), OS_STS_SUCCESS);
        EXPECT_EQ(thread.Start("count", ThreadCount, &count), OS_STS_FAIL);
        EXPECT_EQ(thread.GetState(), OS_THREADSTATE_RUNNING);
        EXPECT_EQ(thread.GetStatus(), 2);
        EXPECT_TRUE(COsThread::IsThreadRunning(thread.GetId()));
        EXPECT_EQ(thread.ThreadWait(20), OS_STS_TIMEOUT);
        const Clock::time_point begin = Clock::now();
        thread.Stop(false, COsThread::kStopMs);
        EXPECT_LT(ThreadSecondsSince(begin), 5);
        EXPECT_EQ(thread.GetState(), OS_THREADSTATE_STOPPED);
        EXPECT_EQ(thread.GetStatus(), 1);
    }
    EXPECT_EQ(count, 3);
}

TEST(Thread, EndsByItselfAndStartsAgain)
{
    COsThread thread;
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(thread.Start("return", ThreadReturn, nullptr), OS_STS_SUCCESS);
        EXPECT_EQ(thread.ThreadWait(-1), OS_STS_SUCCESS);
        ASSERT_EQ(thread.Start(
                      "exit",
                      [](void* a_pvArg) -> void* {
                          static_cast<COsThread*>(a_pvArg)->Exit();
                          return nullptr;
                      },
                      nullptr),
                  OS_STS_SUCCESS);
        while (thread.GetStatus() != 1)
            std::this_thread::yield();
        // Nobody waited for this one before the next start.
    }
}

TEST(Thread, StopsItself)
{
    struct Seen {
        std::atomic<bool> ignored{false}, returned{false};
    } seen;
    COsThread thread;
    ASSERT_EQ(thread.Start(
                  "self",
                  [](void* a_pvArg) -> void* {
                      COsThread* const self = static_cast<COsThread*>(a_pvArg);
                      Seen* const told = static_cast<Seen*>(self->GetArg());
                      self->Stop(true, 0);
                      told->ignored = self->GetCommand() == OS_THREADCMD_RUN;
                      self->WaitForEvent(-1, OS_UNIT, __LINE__);
                      self->Stop(false, 0);
                      told->returned = true;
                      return nullptr;
                  },
                  &seen),
              OS_STS_SUCCESS);
    thread.SetEvent(1);
    EXPECT_EQ(thread.ThreadWait(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_TRUE(seen.ignored);
    EXPECT_FALSE(seen.returned);
}

// A thread that ignores its command is cancelled, also after somebody else had already asked it to halt. It leaves no
// lock behind, neither its own nor those of the log, the memory and its event.
TEST(Thread, CancelsWhoDoesNotListen)
{
    const OsTestInstallation installation;
    const OsTestServices services(4);
    static OsSpinWord s_word;
    const OsThreadProc deaf = [](void* a_pvArg) -> void* {
        COsThread* const thread = static_cast<COsThread*>(a_pvArg);
        for (;;) {
            const OsSpinGuard guard(s_word);
            thread->WaitForEvent(0, OS_UNIT, __LINE__);
            OsFree(OsAlloc(100));
            OsLogError("still here");
        }
    };
    for (int round = 0; round < 5; ++round) {
        COsThread thread;
        ASSERT_EQ(thread.Start("deaf", deaf, nullptr), OS_STS_SUCCESS);
        thread.SetCommand(OS_THREADCMD_HALT, true);
        thread.Stop(false, round * 5);
        EXPECT_EQ(thread.GetState(), OS_THREADSTATE_STOPPED);
        EXPECT_EQ(COsSync::SpinLockNoWait(&s_word), OS_STS_SUCCESS);
        COsSync::SpinUnlock(&s_word);
        OsFree(OsAlloc(100));
    }
    EXPECT_TRUE(installation.IsLogged("a thread we asked to stop isn't terminating"));
}

TEST(Thread, TakesItsArgumentsOutOfTheEnvironment)
{
    static char s_szVariable[128];
    COsThread thread;
    ASSERT_EQ(thread.Start(
                  "arguments",
                  [](void*) -> void* {
                      snprintf(s_szVariable, sizeof s_szVariable, "ZOR_OSSERVICESARGUMENTSB64_%llx_%llx",
                               COsThread::GetProcessId(), COsThread::GetThreadId());
                      COsCfg::SetEnv(s_szVariable, "text");
                      return nullptr;
                  },
                  nullptr),
              OS_STS_SUCCESS);
    EXPECT_EQ(thread.ThreadWait(kTestPatienceMs), OS_STS_SUCCESS);
    EXPECT_EQ(COsCfg::ExistEnv(s_szVariable), 1);
}

TEST(Thread, RestrictsProcessors)
{
    if (COsCfg::NumberOfProcessors() < 2)
        GTEST_SKIP() << "one processor";
    COsThread first, second;
    std::atomic<int> count{0};
    ASSERT_EQ(first.Start("first", ThreadCount, &count), OS_STS_SUCCESS);
    const long long all = first.AffinityGetMask();
    const long long one = all & -all;
    EXPECT_EQ(first.AffinitySetMask(one), OS_STS_SUCCESS);
    EXPECT_EQ(first.AffinityGetMask(), one);
    EXPECT_EQ(first.AffinitySetMask(0), OS_STS_FAIL);
    COsThread::AffinitySetGlobalMask(one);
    ASSERT_EQ(second.Start("second", ThreadCount, &count), OS_STS_SUCCESS);
    EXPECT_EQ(second.AffinityGetMask(), one);
    COsThread::AffinitySetGlobalMask(0);
}

#undef OS_UNIT
