// Programs and computers that have little left: room on the stack, memory, or a disk.

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>
#include <string>

#include "tests/application/application.h"
#include "tests/support/common/process.h"
#include "tests/support/common/smalldisk.h"

namespace {

constexpr char kOpen[] = "<interfaceopen></interfaceopen>";

#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
constexpr bool kSanitized = true;  // needs far more of both
#else
constexpr bool kSanitized = false;
#endif

TEST_F(Application, MayCallFromAThreadWithASmallStack)
{
    if (kSanitized)
        GTEST_SKIP();
    Driver driver;
    pthread_attr_t small;
    pthread_attr_init(&small);
    pthread_attr_setstacksize(&small, 64 * 1024);
    // The lambda captures nothing, because only then does it convert to the plain function pointer
    // that pthread_create takes. The driver comes in through the argument instead.
    const auto scan = [](void* argument) -> void* {
        for (const std::string command : {"interfaceopen", "sessionbegin", "scanbegin", "getoutput", "interfaceclose"})
            EXPECT_EQ(static_cast<Driver*>(argument)->Status("<" + command + "></" + command + ">"), "success") << command;
        return nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, &small, scan, &driver), 0);
    pthread_join(thread, nullptr);
    pthread_attr_destroy(&small);
}

TEST_F(Application, HearsOfMemoryThatRanOut)
{
    if (kSanitized)
        GTEST_SKIP();
    for (const int kilobytes : {500, 1500, 3000, 12000}) {
        // The limit holds for a whole process, so each size gets a process of its own.
        OsTestProcess program([kilobytes] {
            Driver driver;
            size_t pages = 0;
            std::ifstream("/proc/self/statm") >> pages;
            // The first number in statm is the size of the address space in pages. The limit is
            // that size plus the headroom, 512000 bytes more in the first round. The hard limit
            // stays infinite, so that the soft one can be raised again.
            rlimit memory = {pages * getpagesize() + kilobytes * 1024, RLIM_INFINITY};
            setrlimit(RLIMIT_AS, &memory);
            const std::string word = driver.Status(kOpen);
            // Lifted before anything is checked, since a failing expectation needs memory for its
            // message.
            memory.rlim_cur = RLIM_INFINITY;
            setrlimit(RLIMIT_AS, &memory);
            // Up to 3000 the open has to fail. With 12000 either outcome will do.
            EXPECT_TRUE(word == "fail" || kilobytes > 3000) << word;
            EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
        });
        program.Go();
        EXPECT_EQ(program.Wait(), 0) << kilobytes;
    }
}

TEST_F(Application, FindsOutWhyNothingCanBeKept)
{
    const OsTestSmallDisk disk(m_installation.Var());
    if (!disk)
        GTEST_SKIP() << "needs the right to mount a file system";
    const OsTestLastResort last;
    // The reason is the system's own text for the error, so the two cases below differ only in
    // that part.
    const auto told = [&](const std::string& reason) {
        return last.Holds("its data folder can't be written: " + reason + "...<" + m_installation.Var() + ">");
    };
    const auto open = [] {
        Driver driver;
        EXPECT_EQ(driver.Status(kOpen), "fail");
        EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
    };
    // Takes up the room on the disk, so that the driver finds none for its own files.
    std::ofstream(m_installation.Var("/full")) << std::string(100000, '.');
    open();
    EXPECT_TRUE(told("No space left on device"));
    ASSERT_TRUE(disk.Protect());
    open();
    EXPECT_TRUE(told("Read-only file system"));
}

}  // namespace
