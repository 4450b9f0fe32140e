// Programs of other kinds than a desktop application: daemons, and servers with a process for each job.

#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <string>

#include "tests/application/application.h"
#include "tests/support/common/process.h"

namespace {

constexpr int kImages = 4;

void ExpectEnd(Driver& driver)
{
    EXPECT_EQ(TakeImages(driver, 1), "endofoutput");
    EXPECT_EQ(driver.Status("<scanend></scanend>"), "success");
    EXPECT_EQ(driver.Status("<interfaceclose></interfaceclose>"), "success");
}

// What it prints must not go into a socket of image processing.
TEST_F(Application, MayBeADaemonWithoutStandardStreams)
{
    m_installation.AddProcessing();
    OsTestProcess daemon([] {
        for (const int stream : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
            close(stream);
        Driver driver;
        BeginScan(driver);
        for (int image = 0; image < kImages; ++image) {
            EXPECT_EQ(TakeImages(driver, 1), "success");
            for (const int stream : {STDOUT_FILENO, STDERR_FILENO})
                dprintf(stream, "image %d\n", image);
        }
        ExpectEnd(driver);
    });
    daemon.Go();
    EXPECT_EQ(daemon.Wait(), 0);
}

// A child that ends with `exit` tidies up like the program itself: its global objects end a scan that isn't its own.
TEST_F(Application, MayForkWhileItScans)
{
    m_installation.AddProcessing();
    OsTestProcess server([] {
        atexit([] { _exit(testing::Test::HasFailure()); });  // the last, after the objects of the driver
        static Driver s_driver;
        BeginScan(s_driver);
        EXPECT_EQ(TakeImages(s_driver, kImages / 2), "success");
        const pid_t child = fork();
        if (child == 0) {
            for (const char* const entry : {"DriverEntry", "DataEntry", "DeviceEvent"})
                for (const char* const command : {"scanend", "sessionend", "interfaceclose", "interfaceopen"})
                    EXPECT_EQ(s_driver.Status("<" + std::string(command) + "></" + command + ">", entry), "fail");
            exit(0);
        }
        int status = -1;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0);
        EXPECT_EQ(TakeImages(s_driver, kImages / 2), "success");
        ExpectEnd(s_driver);
    });
    server.Go();
    EXPECT_EQ(server.Wait(), 0);
}

TEST_F(Application, MayScanInTheProcessesThatItForks)
{
    Driver driver;
    const auto scan = [&] {
        BeginScan(driver);
        EXPECT_EQ(TakeImages(driver, kImages), "success");
        ExpectEnd(driver);
    };
    for (int worker = 0; worker < 2; ++worker) {
        OsTestProcess process(scan);
        process.Go();
        EXPECT_EQ(process.Wait(), 0) << worker;
    }
    scan();
}

}  // namespace
