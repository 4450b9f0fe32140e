// What a user of the settings window waits for, on a scanner that has every capability, with all of them registered.

#include <gtest/gtest.h>

#include <chrono>

#include "tests/support/driver/frontend.h"
#include "tests/support/driver/window.h"

static void WindowRow(const char* name, int times, double mostms, const std::function<void()>& work)
{
    const auto begin = std::chrono::steady_clock::now();
    work();
    const std::chrono::duration<double, std::milli> took = std::chrono::steady_clock::now() - begin;
    printf("%-32s %8.3f ms   (at most %.1f)\n", name, took.count() / times, mostms);
}

TEST(Window, Waits)
{
    OsTestFrontEnd application;
    OsTestWindow window(application.installation);
    application.Open("inquiry everything\n");
    WindowRow("window/uibegin", 1, 100, [&] { EXPECT_EQ(window.Begin(), "success"); });
    window.RegisterAll();

    // The program asks again as soon as it has its reply.
    const auto repeat = [&](const char* name, int pairs, double mostms, const std::string& one, const std::string& other) {
        std::string lines;
        for (int i = 0; i < pairs; ++i)
            lines += "send " + one + "\nsend " + other + "\n";
        WindowRow(name, 2 * pairs, mostms, [&] { window.Reply(window.Tell(lines)); });
    };
    repeat("window/setvalue with its reply", 250, 0.5, "<setvalue><id>contrast</id><value>1</value></setvalue>",
           "<setvalue><id>contrast</id><value>2</value></setvalue>");
    repeat("window/full reply", 25, 3, "<getregistered></getregistered>", "<getregistered></getregistered>");
    WindowRow("window/uiend", 1, 100, [&] { EXPECT_EQ(application.Status("uiend"), "success"); });
}
