// What a user of the settings window waits for, on a scanner that has every capability, with all of them registered.

#include <gtest/gtest.h>

#include <algorithm>
#include <chrono>

#include "tests/support/driver/frontend.h"
#include "tests/support/driver/window.h"

namespace {

void WindowRow(const char* name, std::vector<double> milliseconds, double most)
{
    std::ranges::sort(milliseconds);
    printf("%-32s %8.3f ms   (median of %zu, fastest %.3f; at most %.1f)\n", name, milliseconds[milliseconds.size() / 2],
           milliseconds.size(), milliseconds.front(), most);
}

double WindowTime(const std::function<std::string()>& command)
{
    const auto begin = std::chrono::steady_clock::now();
    EXPECT_EQ(command(), "success");
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

// By the program's own clock, from the request's first byte to the reply's last. It asks the two in turn.
std::vector<double> WindowRoundTrips(OsTestWindow& window, const std::string& one, const std::string& other)
{
    constexpr int kPairs = 250;
    for (const std::string& request : {one, other})
        EXPECT_EQ(OsTestFrontEnd::Element(window.Ask(request), "status"), "success");
    const size_t before = window.Documents().size();
    int last = 0;
    for (int i = 0; i < kPairs; ++i)
        last = window.Tell("time " + one + "\ntime " + other);
    window.Reply(last);
    std::vector<double> milliseconds;
    const std::vector<std::string> replies = window.Documents();
    for (size_t i = before; i < replies.size(); ++i)
        milliseconds.push_back(stod(OsTestFrontEnd::Element(replies[i], "took")) / 1000);
    return milliseconds;
}

TEST(Window, Waits)
{
    constexpr int kWindows = 9;
    OsTestFrontEnd application;
    OsTestWindow window(application.installation);
    application.Open("inquiry everything\n");
    std::vector<double> begins, ends;
    for (int i = 0; i < kWindows; ++i) {
        begins.push_back(WindowTime([&] { return window.Begin(); }));
        window.RegisterAll();
        ends.push_back(WindowTime([&] { return application.Status("uiend"); }));
    }
    WindowRow("window/uibegin", begins, 100);
    WindowRow("window/uiend", ends, 100);

    ASSERT_EQ(window.Begin(), "success");
    window.RegisterAll();
    WindowRow("window/setvalue with its reply",
              WindowRoundTrips(window, "<setvalue><id>contrast</id><value>1</value></setvalue>",
                               "<setvalue><id>contrast</id><value>2</value></setvalue>"),
              0.5);
    const std::string all = "<getregistered></getregistered>";
    WindowRow("window/full reply", WindowRoundTrips(window, all, all), 3);
}

}  // namespace
