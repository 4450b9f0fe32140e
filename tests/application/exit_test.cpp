// Programs that end while the driver is at work. `exit` destroys the global objects of the driver before those that the
// program had made earlier, and other threads go on meanwhile.

#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <cstdlib>
#include <optional>
#include <string>
#include <thread>

#include "tests/application/application.h"
#include "tests/support/common/process.h"
#include "tests/support/common/scanner.h"

namespace {

constexpr char kEndless[] = "pause 20\nsheets 2000\n";

// What many applications have as a global object.
struct ApplicationsScanner {
    std::optional<Driver> driver;
    size_t threads = 0;

    ~ApplicationsScanner()
    {
        for (const char* const command : {"scanend", "sessionend", "interfaceclose"})
            EXPECT_EQ(driver->Status("<" + std::string(command) + "></" + command + ">"), "success") << command;
        EXPECT_EQ(Threads(), threads);
        driver.reset();
        _exit(testing::Test::HasFailure());  // what the driver keeps at the end of a program would count as a leak
    }
};

class ProgramEnd : public Application, public testing::WithParamInterface<std::string> {
protected:
    ProgramEnd()
    {
        SetScript(kEndless);
        if (GetParam() == "processing")
            m_installation.AddProcessing();
        if (GetParam() == "tls")
            m_scanner.emplace(m_installation, OsTestScanner::Options{.net = true, .tls = true});
    }

    std::optional<OsTestScanner> m_scanner;
};

TEST_P(ProgramEnd, EndsTheScanInOrderFromAGlobalObject)
{
    OsTestProcess program([] {
        static ApplicationsScanner s_scanner;
        s_scanner.threads = Threads();
        s_scanner.driver.emplace();
        BeginScan(*s_scanner.driver);
        EXPECT_EQ(TakeImages(*s_scanner.driver, 2), "success");
        exit(1);
    });
    program.Go();
    EXPECT_EQ(program.Wait(), 0);
}

// The user quits while a thread fetches images, and the program still has something to do.
TEST_P(ProgramEnd, MayComeWhileAThreadFetchesImages)
{
    for (int moment = 0; moment < 3; ++moment) {
        OsTestProcess program([moment] {
            atexit([] { std::this_thread::sleep_for(std::chrono::milliseconds(100)); });
            static Driver* const s_driver = new Driver;
            BeginScan(*s_driver);
            EXPECT_EQ(TakeImages(*s_driver, 1), "success");
            std::thread([] { TakeImages(*s_driver, 1000000); }).detach();
            std::this_thread::sleep_for(std::chrono::milliseconds(moment * 30));
            exit(testing::Test::HasFailure());
        });
        program.Go();
        EXPECT_EQ(program.Wait(), 0) << moment;
    }
}

INSTANTIATE_TEST_SUITE_P(With, ProgramEnd, testing::Values("nothing", "processing", "tls"),
                         [](const auto& instance) { return instance.param; });

}  // namespace
