// A database whose memory ran out while it was made: it says so, or all of it works.

#include <gtest/gtest.h>

#include <atomic>
#include <cstdlib>

#include "os/xml/os_cosresource.h"
#include "tests/support/driver/database.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

namespace {

// How many allocations still succeed before one fails; below 0, all do.
std::atomic<int> s_untilFailure{-1};

bool Fails()
{
    return s_untilFailure >= 0 && s_untilFailure.fetch_sub(1) == 0;
}

TEST(Database, IsWholeOrSaysThatItIsNot)
{
    constexpr int kStep = 7;  // there are many alike
    const OsTestInstallation installation;
    setenv("ZOR_NOLOGGING", "1", 1);  // a database without a scanner has much to say
    setenv("ZOR_ASSERT", "0", 1);
    const OsTestDriverServices services(0);
    int refused = 0;
    for (int n = 0, left = -1; left < 0; n += kStep) {
        s_untilFailure = n;
        CDatabase database(nullptr);
        left = s_untilFailure.exchange(-1);
        if (database.IsWhole() &&
            database.Load(DB_API_DRIVER, DB_LOADMETHOD_RESOURCE, OS_RESOURCE_LOCAL, nullptr, false) == OS_STS_SUCCESS)
            EXPECT_EQ(database.FixDefaultAll(), 0) << n;
        else
            ++refused;
    }
    EXPECT_GT(refused, 150) << "each setting has several copies";
}

}  // namespace

// The driver's allocations come here, too.
extern "C" void* __libc_malloc(size_t size);
extern "C" void* __libc_calloc(size_t count, size_t size);
extern "C" void* malloc(size_t size)
{
    return Fails() ? nullptr : __libc_malloc(size);
}
extern "C" void* calloc(size_t count, size_t size)
{
    return Fails() ? nullptr : __libc_calloc(count, size);
}

#endif
