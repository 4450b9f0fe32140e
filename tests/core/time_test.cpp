/*
 * Exercises COsTime: differences, deadlines, text forms, the way from system time to local time
 * and back, a network-time reply and the repeating timer. Apart from the timer, the calls fill
 * records and buffers owned by the test, which are then compared with worked-out values. The timer
 * calls back while the test goes on, so Eventually polls for its end instead of sleeping for a
 * fixed time. The time zone set for the local-time test stays set for the rest of the process.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "os/core/os_costime.h"
#include "tests/support/common/command.h"

namespace {

// A caller's wait for something that another thread does; it ends with the event.
template <class Condition>
bool Eventually(Condition condition)
{
    for (int at = 0; at < kTestPatienceMs && !condition(); ++at)
        COsTime::Sleep(1, "", 0);
    // Asked once more, so that an event during the last sleep still counts; the condition has to
    // bear being asked again.
    return condition();
}

}  // namespace

TEST(Time, DifferenceKeepsMillisecondsWithinADay)
{
    const OsTimeRecord morning{2025, 1, 0, 1, 9, 59, 59, 750};
    const OsTimeRecord later{2025, 1, 0, 1, 10, 0, 0, 250};
    // First argument minus second: 10:00:00.250 less 9:59:59.750 is 500 ms, and swapping them
    // turns the sign.
    EXPECT_EQ(500, COsTime::GetDifference(&later, &morning));
    EXPECT_EQ(-500, COsTime::GetDifference(&morning, &later));
    const OsTimeRecord night{2025, 1, 0, 1, 23, 59, 59, 999};
    const OsTimeRecord next{2025, 1, 0, 2, 0, 0, 0, 0};
    // Across midnight whole seconds count: 23:59:59 to 0:00:00 gives 1000, although only 1 ms lies
    // between.
    EXPECT_EQ(1000, COsTime::GetDifference(&next, &night));
}

TEST(Time, Deadlines)
{
    const timespec base{10, 999'000'000};
    timespec deadline{};
    COsTime::CalculateTimeSpec(&deadline, 1, &base);
    // 999,000,000 ns and 1 ms make exactly 1,000,000,000 ns, which must be carried into the
    // seconds, as tv_nsec has to stay below that.
    EXPECT_EQ(11, deadline.tv_sec);
    EXPECT_EQ(0, deadline.tv_nsec);
    COsTime::CalculateTimeSpec(&deadline, -1, &base);
    // A negative wait becomes 365 days, 31,536,000 s, and drops the nanoseconds of the base.
    EXPECT_EQ(10 + 31'536'000, deadline.tv_sec);
    EXPECT_EQ(0, deadline.tv_nsec);
}

TEST(Time, TextForms)
{
    const OsTimeRecord moment{2025, 7, 1, 21, 9, 30, 5, 123};
    char text[32];
    // The text has 17 digits and a terminator, yet 19 bytes are the least accepted; the longer
    // form below has 20 digits and is given 22.
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetStringTime(&moment, text, 19));
    EXPECT_STREQ("20250721093005123", text);
    EXPECT_EQ(OS_STS_FAIL, COsTime::GetStringTime(&moment, text, 18));
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetStringTimeEx(&moment, 7, text, 22));
    EXPECT_STREQ("20250721093005123007", text);

    OsTimeRecord read{};
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetTimeFromLexiconString("2025/07/21 09:30:05.123", &read));
    // The text carries no weekday, so it is copied over before all bytes are compared.
    read.dayofweek = moment.dayofweek;
    EXPECT_EQ(0, memcmp(&read, &moment, sizeof(read)));
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::GetTimeFromLexiconString("2025/07/21 09:30:05", &read));
    EXPECT_EQ(0, read.millisecond);
    EXPECT_EQ(OS_STS_FAIL, COsTime::GetTimeFromLexiconString("2025-07-21 09:30:05", &read));
    // A wrong separator ends the reading: the year before it is kept, and the month is 0 instead
    // of the former 7.
    EXPECT_EQ(2025, read.year);
    EXPECT_EQ(0, read.month);
}

TEST(Time, LocalTimeAndBackInEveryMonth)
{
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    for (uint16_t month = 1; month <= 12; ++month) {
        // Berlin is one or two hours ahead, so 23:30 falls on the next local day in every month,
        // in winter and summer time alike.
        const OsTimeRecord moment{2025, month, 0, 15, 23, 30, 5, 0};
        OsTimeRecord local{};
        OsTimeRecord back{};
        EXPECT_EQ(OS_STS_SUCCESS, COsTime::ConvertSystemToLocal(&local, &moment));
        EXPECT_NE(moment.hour, local.hour);
        EXPECT_EQ(OS_STS_SUCCESS, COsTime::ConvertLocalToSystem(&back, &local));
        EXPECT_EQ(0, memcmp(&moment, &back, sizeof(back))) << month;
    }
    const OsTimeRecord epoch{1970, 1, 4, 1, 0, 0, 0, 0};
    // Starts at neither 0 nor the usual error value -1, so the 0 below must have been written.
    time_t seconds = -5;
    EXPECT_EQ(OS_STS_SUCCESS, COsTime::ConvertSystemToTimet(&epoch, &seconds));
    EXPECT_EQ(0, seconds);
}

TEST(Time, NetworkTimeIsNowAndTheOffset)
{
    const struct {
        const char* text;
        EOSSTS status;
        int offset;
    } cases[] = {
        {"server offset +3600.345s\r\n", OS_STS_SUCCESS, 3600},
        {"server offset -60.1s", OS_STS_SUCCESS, -60},
        {"offset 12.5s", OS_STS_SUCCESS, 12},
        {"offset +12s", OS_STS_FAIL, 0},
        {"offset x12.5s", OS_STS_FAIL, 0},
        {"offset +12.5", OS_STS_FAIL, 0},
        {"12.5s", OS_STS_FAIL, 0},
        {" \n", OS_STS_FAIL, 0},
        {"", OS_STS_BADARG, 0},
    };
    for (const auto& row : cases) {
        char text[64];
        strcpy(text, row.text);
        OsTimeRecord record{};
        EXPECT_EQ(row.status, COsTime::ParseNetworkTime(text, &record)) << row.text;
        if (row.status != OS_STS_SUCCESS)
            continue;
        time_t seconds = 0;
        COsTime::ConvertSystemToTimet(&record, &seconds);
        // Two seconds of tolerance cover the fraction of the offset and a clock that ticks between
        // the calls.
        EXPECT_NEAR(static_cast<double>(time(nullptr) + row.offset), static_cast<double>(seconds), 2);
    }
}

TEST(Time, TimerRunsUntilItsCallbackEndsIt)
{
    static std::atomic<int> calls;
    calls = 0;
    // With 3 wanted, the first two calls return success and the third returns failure, which ends
    // the timer.
    const auto callback = [](void* wanted) { return ++calls < *static_cast<int*>(wanted) ? OS_STS_SUCCESS : OS_STS_FAIL; };
    int wanted = 3;
    COsTime timer;
    EXPECT_EQ(OS_STS_FAIL, timer.TimerStart(0, callback, &wanted));
    EXPECT_EQ(OS_STS_SUCCESS, timer.TimerStart(5, callback, &wanted));
    EXPECT_TRUE(Eventually([&] { return timer.TimerStatus() == 1; }));
    EXPECT_EQ(3, calls);

    // Again on the same object, ended from outside long before its interval is over.
    wanted = 1000;
    EXPECT_EQ(OS_STS_SUCCESS, timer.TimerStart(60'000, callback, &wanted));
    EXPECT_EQ(2, timer.TimerStatus());
    EXPECT_EQ(OS_STS_FAIL, timer.TimerStart(60'000, callback, &wanted));
    EXPECT_EQ(OS_STS_SUCCESS, timer.TimerStop());
    EXPECT_TRUE(Eventually([&] { return timer.TimerStatus() == 1; }));
    EXPECT_EQ(3, calls);
}
