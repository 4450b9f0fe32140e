/*
 * Tests the memory manager's blocks: heap blocks, page blocks with changeable access, and named
 * buffers that belong to one thread each. The small helpers wrap g_posmem, whose table is asked
 * through GetSettings whether a block is still known. Several tests run many threads at once or
 * one after another, since buffers of ended threads are released by calls that other threads make
 * later. The last test fills the table and reads the log to see that errors are told and survived.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <barrier>
#include <cstring>
#include <filesystem>
#include <map>
#include <random>
#include <thread>
#include <vector>

#define OS_UNIT "test"
#include "os/core/os_habits.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

// The level chooses the kind of block too: OS_LOG_MEMORYVIRTUAL gives whole pages whose access can
// be changed, the default gives a heap block.
void* Allocate(size_t size, int level = OS_LOG_MEMORY)
{
    return g_posmem->Alloc(size, OS_UNIT, __LINE__, static_cast<EOSLOGFLAG>(level), true);
}

void* ThreadBuffer(const char* name, size_t size)
{
    return g_posmem->ThreadSafeAlloc(name, size, OS_UNIT, __LINE__, OS_LOG_MEMORY);
}

// Looks the pointer up and doesn't read what it points to, so the tests can ask about a block that
// is already released.
bool IsTracked(const void* block)
{
    OsMemSettings settings;
    return g_posmem->GetSettings(block, &settings, true) == OS_STS_SUCCESS;
}

// A system call that stores a byte there, which fails where the program itself would end.
bool IsWriteable(void* address)
{
    // The kernel checks the address itself: read returns -1 for a page without write access, where
    // a direct store would raise a signal. On success the first byte at the address is overwritten
    // with 0.
    int pipes[2];
    EXPECT_EQ(0, pipe(pipes));
    EXPECT_EQ(1, write(pipes[1], "", 1));
    const bool writeable = read(pipes[0], address, 1) == 1;
    close(pipes[0]);
    close(pipes[1]);
    return writeable;
}

class Memory : public testing::Test {
protected:
    COsMem memory{OS_MEMMETHOD_GLOBALALLOC, 1};
};

}  // namespace

TEST_F(Memory, FindsEveryBlockAmongManyThatComeAndGo)
{
    // The fixed seed repeats the same sequence of steps in each run.
    std::mt19937 random(7);
    std::map<void*, size_t> live;
    for (int step = 0; step < 20'000; ++step) {
        // Allocates on about half the steps until 1000 blocks live; at 1000 a step can only
        // release.
        if (live.size() < 1000 && random() % 2) {
            const size_t size = random() % 300;
            live[Allocate(size ? size : 1)] = size ? size : 1;
        } else if (!live.empty()) {
            // Picks the victim by its position in address order, so blocks don't go in the order
            // they came.
            const auto it = std::next(live.begin(), static_cast<long>(random() % live.size()));
            OsFree(it->first);
            live.erase(it);
        }
    }
    for (const auto& [block, size] : live) {
        OsMemSettings settings;
        ASSERT_EQ(OS_STS_SUCCESS, g_posmem->GetSettings(block, &settings, false));
        // The manager adds 64 bytes to what was asked for: a block of 1 byte counts as 65.
        EXPECT_EQ(size + 64, settings.size);
        EXPECT_EQ(OS_MEMTYPE_GLOBALALLOC, settings.type);
        OsFree(block);
        EXPECT_FALSE(IsTracked(block));
    }
}

TEST_F(Memory, PagesChangeTheirAccess)
{
    // 5000 bytes become whole pages, which is 8192 with pages of 4096.
    void* const pages = Allocate(5000, OS_LOG_MEMORYVIRTUAL);
    OsMemSettings settings;
    ASSERT_EQ(OS_STS_SUCCESS, g_posmem->GetSettings(pages, &settings, false));
    EXPECT_EQ(0u, settings.size % COsMem::GetPageSize());
    EXPECT_EQ(OS_STS_SUCCESS, g_posmem->SetAccess(pages, OS_MEMACCESS_READONLY));
    EXPECT_FALSE(IsWriteable(pages));
    EXPECT_EQ(OS_STS_SUCCESS, g_posmem->SetAccess(pages, OS_MEMACCESS_READWRITE));
    EXPECT_TRUE(IsWriteable(pages));
    OsFree(pages);

    void* const heap = Allocate(100);
    // Access is set for whole pages, and a heap block shares its pages with others, so this has to
    // be refused.
    EXPECT_EQ(OS_STS_FAIL, g_posmem->SetAccess(heap, OS_MEMACCESS_READONLY));
    OsFree(heap);
}

TEST_F(Memory, AnImpossibleSizeGivesNull)
{
    // Adding 64 to this size would wrap around to 53, and rounding it up to pages would wrap as
    // well. Unchecked, the caller would get a tiny block for a huge request.
    EXPECT_EQ(nullptr, Allocate(SIZE_MAX - 10));
    EXPECT_EQ(nullptr, Allocate(SIZE_MAX - 10, OS_LOG_MEMORYVIRTUAL));
}

TEST_F(Memory, ThreadsHaveBuffersOfTheirOwn)
{
    char* const first = static_cast<char*>(ThreadBuffer("buf", 100));
    strcpy(first, "kept");
    EXPECT_EQ(first, ThreadBuffer("buf", 100));
    // A smaller request gets the larger buffer that is already there.
    EXPECT_EQ(first, ThreadBuffer("buf", 50));
    EXPECT_NE(first, ThreadBuffer("other", 100));
    void* foreign = nullptr;
    // The thread has ended after join, but its buffer stays in the table until a later call clears
    // it away.
    std::thread([&] { foreign = ThreadBuffer("buf", 100); }).join();
    EXPECT_NE(first, foreign);
    EXPECT_TRUE(IsTracked(foreign));

    // Growing may move the buffer, so first must not be used from here on; the content moves
    // along.
    char* const grown = static_cast<char*>(ThreadBuffer("buf", 10'000));
    EXPECT_STREQ("kept", grown);
    EXPECT_EQ(grown, ThreadBuffer("buf", 10'000));
    // A name with a colon is refused.
    EXPECT_EQ(nullptr, ThreadBuffer("a:b", 100));

    // The ended thread's buffer goes although the name is another one.
    g_posmem->ThreadSafeFree("other", OS_UNIT, __LINE__, OS_LOG_MEMORY);
    EXPECT_FALSE(IsTracked(foreign));
    // The calling thread still lives, so freeing another name must leave its buffer alone.
    EXPECT_EQ(grown, ThreadBuffer("buf", 10));
    g_posmem->ThreadSafeFree("buf", OS_UNIT, __LINE__, OS_LOG_MEMORY);
    EXPECT_FALSE(IsTracked(grown));
    // What the thread remembers of it must be forgotten too.
    void* const fresh = ThreadBuffer("buf", 10);
    EXPECT_TRUE(IsTracked(fresh));
    g_posmem->ThreadSafeFree("buf", OS_UNIT, __LINE__, OS_LOG_MEMORY);
}

// A session has new threads for each scan, all day long.
TEST_F(Memory, HasBuffersForAnyNumberOfThreads)
{
    // The threads run one after another, so 2100 of them have ended when the loop is done. Each
    // must get its buffer although those before it never freed theirs.
    for (int number = 0; number < 2100; ++number)
        std::thread([] { ASSERT_TRUE(ThreadBuffer("scan", 100)); }).join();
    g_posmem->ThreadSafeFree("scan", OS_UNIT, __LINE__, OS_LOG_MEMORY);
}

// Threads that begin at once all find the buffers that those before them have left.
TEST_F(Memory, ReleasesAnEndedThreadsBufferOnce)
{
    constexpr int kThreads = 16;
    constexpr size_t kBuffer = 100;
    // Blocks of this size are likely to get the very memory of a buffer just released. If two
    // threads released the same old buffer, the second release would then hit one of these blocks.
    constexpr size_t kAlike = kBuffer + 64;  // as much as the system really gives for it
    std::barrier together(kThreads);
    for (int round = 0; round < 50; ++round) {
        std::vector<std::thread> threads;
        for (int number = 0; number < kThreads; ++number)
            threads.emplace_back([&together] {
                // Lets all 16 threads go at the same moment. From the second round on they find
                // the 16 buffers of the round before.
                together.arrive_and_wait();
                ThreadBuffer("scan", kBuffer);
                void* blocks[kThreads];
                for (void*& block : blocks)
                    block = Allocate(kAlike);
                // No thread checks its blocks before all have asked for their buffers and
                // allocated, so a wrong release has already happened by then.
                together.arrive_and_wait();
                for (void* const block : blocks) {
                    EXPECT_TRUE(IsTracked(block)) << "released by another thread";
                    OsFree(block);
                }
            });
        for (std::thread& thread : threads)
            thread.join();
    }
    g_posmem->ThreadSafeFree("scan", OS_UNIT, __LINE__, OS_LOG_MEMORY);
}

TEST_F(Memory, ThreadsAllocateAtOnce)
{
    std::vector<std::thread> threads;
    for (int number = 0; number < 4; ++number)
        threads.emplace_back([number] {
            for (size_t at = 0; at < 2000; ++at) {
                // These two come and go in each step to keep the shared table busy while the
                // buffer beside them grows.
                void* const blocks[] = {Allocate(20), Allocate(200)};
                char* const mine = static_cast<char*>(ThreadBuffer("busy", at + 1));
                // All bytes from earlier steps must still be this thread's letter: thread 2
                // expects 'c' throughout. A lost copy while growing or a buffer mixed up with
                // another thread's would lower the count.
                ASSERT_EQ(at, static_cast<size_t>(std::count(mine, mine + at, 'a' + number))) << "another's, or not kept";
                mine[at] = static_cast<char>('a' + number);
                OsFree(blocks[0]);
                OsFree(blocks[1]);
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    g_posmem->ThreadSafeFree("busy", OS_UNIT, __LINE__, OS_LOG_MEMORY);
}

// Messages are written after the table's lock is released: the log itself may map files.
TEST(MemoryLog, TellsWhatGoesWrongAndGoesOn)
{
    // Declared before the services, so it is destroyed after them and the log's folder exists as
    // long as they do.
    const OsTestInstallation installation;
    const OsTestServices services;
    g_poslog->EnableAssert(0);  // keeps the messages off the console
    std::vector<void*> blocks;
    // Comes near the limit in one go; the loop below then goes on in steps of 20, so the test
    // needs no exact number of slots. Its bound of 4000 ends the test if the message doesn't come.
    for (int at = 0; at < 1900; ++at)
        blocks.push_back(Allocate(10));
    while (!installation.IsLogged("mem>>> No free slots...")) {
        for (int at = 0; at < 20; ++at)
            blocks.push_back(Allocate(10));
        ASSERT_LT(blocks.size(), 4000u);
    }
    // Blocks that found no slot are released all the same.
    OsFree(blocks.back());
    EXPECT_TRUE(installation.IsLogged("mem>>> Can't find managed item..."));
    // This block is already released, so it must leave the list before the loop below frees the
    // rest.
    blocks.pop_back();
    for (void* block : blocks)
        OsFree(block);

    void* const block = Allocate(100);
    OsFree(block);
    // An address that was never allocated must be reported with its value and not followed.
    OsFree(reinterpret_cast<void*>(0x10));
    g_posmem->Dump(nullptr);
    // 100 bytes asked for and the 64 that the manager adds.
    EXPECT_TRUE(installation.IsLogged("SZ:164"));
    EXPECT_TRUE(installation.IsLogged("mem>>> Can't find managed item...0x10"));
    EXPECT_TRUE(installation.IsLogged("mem>>> OsMemDump end..."));

    // An allocation that fails leaves the process's memory map beside the log.
    EXPECT_EQ(nullptr, Allocate(SIZE_MAX - 100));
    ASSERT_FALSE(installation.LogFiles().empty());
    const std::filesystem::path folder = std::filesystem::path(installation.LogFiles()[0]).parent_path();
    std::string map;
    // Looks in the folder of the first log file for the map, whose full name isn't known here.
    for (const auto& entry : std::filesystem::directory_iterator(folder))
        if (entry.path().filename().string().starts_with("ZorMemCrash_"))
            map = OsTestInstallation::Read(entry.path());
    // The name of a loaded library shows that the file holds a real map and not just a heading.
    EXPECT_NE(std::string::npos, map.find("libc.so"));
}
