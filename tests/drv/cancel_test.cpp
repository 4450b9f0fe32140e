// An application whose user presses Cancel, or closes the window, while a thread of it does one job after the other.

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "tests/support/driver/frontend.h"

namespace {

using Clock = std::chrono::steady_clock;
// Bounds a single scanend or interfaceclose made beside a busy worker. The worker starts its next
// job at once, so a call that waited for the jobs to run out would get no end at all.
constexpr std::chrono::seconds kFarLessThanWithoutAnEnd{5};

// Returns at the first change it sees, so more than one job may have ended by then. It blocks for
// good if the thread that counts has stopped.
void WaitForAnother(const std::atomic<int>& jobs)
{
    for (const int now = jobs; jobs == now;)
        std::this_thread::sleep_for(std::chrono::microseconds(100));
}

class Cancel : public testing::Test, protected OsTestFrontEnd {
protected:
    // The word that ends the scan. Whoever keeps an image for a while is between two calls when the cancel comes.
    static std::string Scan(std::chrono::milliseconds keeps)
    {
        EXPECT_EQ(Status("scanbegin"), "success");
        int images = 0;
        for (;;) {
            const std::string reply = Next();
            std::string word = Element(reply, "status");
            if (word == "success") {
                ++images;
                std::this_thread::sleep_for(keeps);
                // The reply to imageend replaces the word, so a cancel that arrives while the
                // image is kept is noticed here and not at the next image.
                word = Status("imageend", "<imagefilename>" + Element(reply, "imagefilename") + "</imagefilename>");
            }
            if (word != "success" && word != "endofsheet") {
                // Two sheets have four sides. A scan that ends in another way than by a cancel
                // must have delivered all of them.
                EXPECT_TRUE(word == "cancel" || images == 4) << images;
                return word;
            }
        }
    }
};

TEST_F(Cancel, EndsOneScanAtMost)
{
    Open("sheets 2\n");
    ASSERT_EQ(Set("imageresolutionx", "100_dpi"), "success");
    std::atomic<bool> done{false};
    std::atomic<int> whole{0};
    std::atomic<int> cancelled{0};
    std::thread worker([&] {
        while (!done) {
            const std::string word = Scan(std::chrono::milliseconds(whole % 2 * 10));
            EXPECT_TRUE(word == "endofoutput" || word == "cancel") << word;
            // A cancelled scan leaves whole as it is, so the next one keeps its images equally
            // long: 0 ms when whole is even, 10 ms when it is odd.
            ++(word == "cancel" ? cancelled : whole);
            Status("scanend");
        }
    });
    // Waits for the end of a scan first, so that the time taken next covers a job from its start.
    WaitForAnother(whole);
    const Clock::time_point first = Clock::now();
    WaitForAnother(whole);
    const Clock::duration job = Clock::now() - first;
    for (int i = 0; i < 20; ++i) {
        WaitForAnother(whole);
        // As 7 and 20 have no common factor, the 20 rounds cancel once at each twentieth of a job:
        // 0, 7, 14, 1, 8 and so on.
        std::this_thread::sleep_for(job * (i * 7 % 20) / 20);
        const int before = cancelled;
        const Clock::time_point begin = Clock::now();
        Status("scanend");
        EXPECT_LT(Clock::now() - begin, kFarLessThanWithoutAnEnd);
        WaitForAnother(whole);
        EXPECT_LE(cancelled - before, 1);
    }
    EXPECT_GT(cancelled, 0);
    done = true;
    worker.join();
}

// A window begins and ends the scans, and a second thread of it asks for images all the time.
TEST_F(Cancel, IsToldOnceToWhoeverTakesImages)
{
    // Each question comes from a thread of its own, but the join keeps the order of calls fixed.
    const auto ask = [] {
        std::string word;
        std::thread([&] { word = Element(Next(), "status"); }).join();
        return word;
    };
    Open("sheets 2\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(ask(), "success");
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_EQ(ask(), "cancel");
    EXPECT_EQ(ask(), "invalidstate");

    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_TRUE(TakeAll().ends_with("endofoutput"));
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_EQ(ask(), "invalidstate") << "nothing was cancelled";
}

TEST_F(Cancel, StopsAScannerThatHangsWithoutWaitingForIt)
{
    constexpr std::chrono::seconds kHangs{2};
    Open("takes scanrequeststop 2000\nsheet\npause 60000\nsheet\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Element(Next(), "status"), "success");
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status("scanrequeststop"), "success");
    EXPECT_LT(Clock::now() - begin, kHangs);
    // The leading space makes this fail if endofoutput is all that TakeAll returns.
    EXPECT_TRUE(TakeAll().ends_with(" endofoutput"));
    EXPECT_EQ(Status("scanend"), "success");
}

class CloseBeside : public Cancel, public testing::WithParamInterface<std::string> {};

TEST_P(CloseBeside, JobsWithoutAPauseComesNext)
{
    Open("sheets 2\n");
    std::atomic<int> jobs{0};
    std::thread worker([&] {
        // The word of the last step decides whether another job follows. Once the interface is
        // closed a failing step ends the loop, without which the join below would hang.
        for (std::string word = "success"; word == "success"; ++jobs)
            for (const char* const step : {"begin", "run", "end"})
                if (GetParam() + step != "scanrun")
                    word = Status(GetParam() + step);
    });
    WaitForAnother(jobs);
    const Clock::time_point begin = Clock::now();
    EXPECT_EQ(Status("interfaceclose"), "success");
    EXPECT_LT(Clock::now() - begin, kFarLessThanWithoutAnEnd);
    worker.join();
}

INSTANTIATE_TEST_SUITE_P(, CloseBeside, testing::Values("scan", "calibrate"), [](const auto& job) { return job.param; });

}  // namespace
