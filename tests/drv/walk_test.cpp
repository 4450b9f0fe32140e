// Random walks over all settings, as an application changes them. WALK_STEPS makes a longer one.

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <utility>

#include "tests/support/driver/frontend.h"
#include "tests/support/driver/settings.h"

namespace {

// The parameter is the scanner named in the script's inquiry line; each has its own walk.
class Walk : public testing::TestWithParam<const char*> {};

// A command and its arguments.
std::pair<std::string, std::string> WalkStep(OsTestSettings& settings)
{
    // Names the setting either in its own way or by its bare id, so both forms are tried. The
    // CDATA keeps drawn values with markup characters from breaking the arguments.
    const auto assignment = [&] {
        const OsTestSettings::Setting& setting = settings.DrawSetting();
        return (settings.Draw(2) ? setting.Name() : "<id>" + setting.id + "</id>") + "<value><![CDATA[" +
               settings.DrawValue(setting) + "]]></value>";
    };
    // Of the numbers 0 to 11, one resets a setting, one asks for a missing profile, three set
    // several at once, and the other seven set a single one.
    switch (settings.Draw(12)) {
    case 0: return {"reset", settings.DrawSetting().Name()};
    case 1: return {"set", "<id>profile</id><value>nosuchprofile</value>"};
    case 2:
    case 3:
    case 4: {
        std::string all = assignment();
        // With several assignments a bad one can follow good ones, which then have to be taken
        // back.
        for (size_t more = settings.Draw(4); more > 0; --more)
            all += assignment();
        return {"setmany", all};
    }
    default: return {"set", assignment()};
    }
}

TEST_P(Walk, WhatIsRefusedChangesNothing)
{
    OsTestFrontEnd application;
    application.Open(std::string("inquiry ") + GetParam() + "\nsheet\n");
    OsTestSettings settings;
    const char* const wanted = getenv("WALK_STEPS");
    int refused = 0, taken = 0;
    std::string before = settings.Report();
    // If WALK_STEPS is not a number, atoi gives 0 and the walk takes no step, which the counts at
    // the end report.
    for (int steps = wanted ? atoi(wanted) : 200; steps > 0; --steps) {
        const auto [command, arguments] = WalkStep(settings);
        const std::string status = OsTestFrontEnd::Status(command, arguments);
        const std::string after = settings.Report();
        ++(status == "success" ? taken : refused);
        if (status != "success") {
            EXPECT_EQ(settings.Difference(before, after), "") << status << " " << command << " " << arguments;
        }
        // Each step is compared with the state right before it, whether the former step was taken
        // or refused.
        before = after;
    }
    // Both kinds must occur more than 30 times, so a walk needs at least 62 steps to pass.
    EXPECT_GT(refused, 30);
    EXPECT_GT(taken, 30);
}

INSTANTIATE_TEST_SUITE_P(, Walk, testing::Values("feeder", "everything", "flatbed"),
                         [](const auto& scanner) { return std::string(scanner.param); });

TEST(Refused, LeavesEverythingAsItWas)
{
    OsTestFrontEnd application;
    // The scripted answers to setconfig are used up as the cases send it, so the cases depend on
    // their order.
    application.Open("inquiry everything\nsheet\nanswer setconfig busy 1\nanswer setconfig fail 1 3\n");
    const OsTestSettings settings;
    ASSERT_EQ(application.Status("create", "<id>profile</id><text>Mine</text>"), "success");
    ASSERT_EQ(application.Set("profile", "Default"), "success");
    ASSERT_EQ(application.Set("sheetheight", "40800"), "success");
    ASSERT_EQ(application.Set("contrast", "7"), "success");
    // The driver still knows the profile "Mine", but its file is gone, so choosing it fails
    // half-way.
    for (const auto& file : std::filesystem::recursive_directory_iterator(application.installation.Var("")))
        if (file.path().extension() == ".profile")  // another program deletes it
            std::filesystem::remove(file.path());

    const std::string before = settings.Report();
    // Empties the record, so that the first case doesn't count what the preparations sent.
    application.module.Tasks();
    const struct {
        const char* command;
        const char* arguments;
        const char* answer;
        // A value refused beforehand sends nothing. In the setmany case the 90 goes out, "pink" is
        // refused, and the former value is sent back: 2.
        int sent = 0;  // to the scanner, the way back too
    } cases[] = {
        {"set", "<id>profile</id><value>Mine</value>", "fail"},
        {"set", "<id>powerofftimeout</id><value>241</value>", "badvalue"},
        {"set", "<id>powerofftimeout</id><value>90</value>", "busy", 2},
        {"setmany", "<id>powerofftimeout</id><value>90</value><id>imageformat</id><value>pink</value>", "badvalue", 2},
        {"reset", "<id>profile</id>", "fail", 4},
    };
    for (const auto& one : cases) {
        SCOPED_TRACE(one.arguments);
        EXPECT_EQ(application.Status(one.command, one.arguments), one.answer);
        EXPECT_EQ(std::ranges::count(application.module.Tasks(), "setconfig"), one.sent);
        EXPECT_EQ(settings.Difference(before, settings.Report()), "");
    }
}

}  // namespace
