// When the scanner says no: every task returns, nothing that wasn't done is a success, and the next attempt works.

#include <gtest/gtest.h>

#include <algorithm>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "tests/support/common/process.h"
#include "tests/support/driver/frontend.h"

namespace {

constexpr char kRefusalScanner[] = "inquiry everything\npaper 3000 3000\nsheets 2\n";

// Each job tells whether the front end heard that all went well.
bool RefusalScan()
{
    if (OsTestFrontEnd::Status("scanbegin") != "success")
        return false;
    std::string seen, status;
    while ((status = OsTestFrontEnd::Element(seen = OsTestFrontEnd::Next(), "status")) == "success" ||
           status == "endofsheet")
        if (status == "success")
            OsTestFrontEnd::Status("imageend",
                                   "<imagefilename>" + OsTestFrontEnd::Element(seen, "imagefilename") + "</imagefilename>");
    EXPECT_NE(status, "noimageready");
    return OsTestFrontEnd::Status("scanend") == "success" && status == "endofoutput";
}

bool RefusalCalibrate()
{
    const bool ran =
        OsTestFrontEnd::Status("calibratebegin") == "success" && OsTestFrontEnd::Status("calibraterun") == "success";
    return OsTestFrontEnd::Status("calibrateend") == "success" && ran;
}

bool RefusalSet()
{
    static int s_minutes = 20;
    return OsTestFrontEnd::Set("lowpowermodetimeout", std::to_string(++s_minutes)) == "success";
}

struct RefusalJob {
    const char* name;
    bool (*run)();
};

void PrintTo(const RefusalJob& job, std::ostream* out)
{
    *out << job.name;
}

class Refusal : public testing::TestWithParam<RefusalJob> {
protected:
    // The services start once in a process, and the scanner reads its answers once.
    static bool Apart(const std::function<void(OsTestFrontEnd&)>& body)
    {
        OsTestProcess process([&] {
            OsTestFrontEnd application;
            body(application);
        });
        process.Go();
        return process.Wait() == 0;
    }
};

TEST_P(Refusal, OfEachCommandOfAJob)
{
    // What nobody waits for: ends, and questions on the side.
    const std::set<std::string> passedover = {"resourceunlock",  "resourceend", "imageend", "scanend",
                                              "scanrequeststop", "getconfig",   "getstatus"};
    const OsTestInstallation own;
    ASSERT_TRUE(Apart([&](OsTestFrontEnd& application) {
        application.Open(kRefusalScanner);
        const std::vector<std::string> opening = application.module.Tasks();
        EXPECT_TRUE(GetParam().run());
        const std::vector<std::string> job = application.module.Tasks();
        std::string commands;
        for (const std::string& command : std::set(job.begin(), job.end()))
            commands += command + " " + std::to_string(std::ranges::count(opening, command)) + "\n";
        OsTestInstallation::Write(own.Var("/commands"), commands);
    }));

    std::istringstream commands(OsTestInstallation::Read(own.Var("/commands")));
    ASSERT_FALSE(commands.str().empty());
    for (std::string command, before; commands >> command >> before;)
        for (const std::string word : {"busy", "fail", "disconnected", "exception"}) {
            const std::string answer = "answer " + command + " " + word + " 1 " + before + "\n";
            const auto refuse = [&](OsTestFrontEnd& application) {
                application.Open(kRefusalScanner + answer);
                const bool heard = GetParam().run();
                const std::vector<std::string> sent = application.module.Tasks();
                const bool askedagain = std::ranges::count(sent, command) > std::stoi(before) + 1;
                EXPECT_TRUE(!heard || passedover.contains(command) || (word == "busy" && askedagain));
                if (command == "scanend")
                    return;  // that module is still scanning
                EXPECT_TRUE(GetParam().run());
                EXPECT_EQ(application.RunScan(kRefusalScanner), "front1 rear1 front2 rear2 endofoutput");
            };
            if (!Apart(refuse))
                FAIL() << answer;
        }
}

INSTANTIATE_TEST_SUITE_P(Jobs, Refusal,
                         testing::Values(RefusalJob{"scan", RefusalScan}, RefusalJob{"calibration", RefusalCalibrate},
                                         RefusalJob{"set", RefusalSet}));

TEST(Refusals, ReachTheFrontEndInTheScannersWord)
{
    const struct {
        const char* script;
        const char* command;
        const char* arguments;
        const char* expected;
        const char* neversent = "";
    } cases[] = {
        {"answer calibratebegin busy 1", "calibratebegin", "", "busy"},
        {"answer getlog fail", "resetscanner", "", "fail", "clearlog"},
        {"answer setconfig notowner", "resetscanner", "", "notowner"},
        {"answer setconfig fail", "set", "<id>powerofftimeout</id><value>90</value>", "fail"},
        {"answer getconfig fail", "get", "<id>timedateutc</id>", "fail"},
    };
    for (const auto& one : cases) {
        OsTestProcess process([&] {
            OsTestFrontEnd application;
            application.Open(kRefusalScanner + std::string(one.script));
            EXPECT_EQ(application.Status(one.command, one.arguments), one.expected);
            EXPECT_EQ(std::ranges::count(application.module.Tasks(), one.neversent), 0);
        });
        process.Go();
        ASSERT_EQ(process.Wait(), 0) << one.script;
    }
}

TEST(Refusals, OfAReset)
{
    OsTestFrontEnd application;
    application.Open(kRefusalScanner + std::string("answer setconfig fail 1 1"));
    ASSERT_EQ(application.Set("lowpowermodetimeout", "21"), "success");
    EXPECT_EQ(application.Status("reset", "<id>lowpowermodetimeout</id>"), "fail");
}

TEST(Refusals, ToBeginAScanEndIt)
{
    OsTestFrontEnd application;
    application.Open("answer scanbegin noimageready 1");
    EXPECT_EQ(application.RunScan("sheet"), "fail");
}

TEST(Refusals, OfASessionKeepFeederAndFlatbed)
{
    for (const std::string command :
         {"sessionbegin", "querysupport", "flatbed.sessionbegin", "flatbed.querysupport", "registercallback"}) {
        OsTestProcess process([&] {
            OsTestFrontEnd application;
            application.module.AddFlatbed("zor_platen");
            application.module.SetScript("accessory zor_platen\nanswer " + command + " busy 1\n");
            ASSERT_EQ(application.Status("interfaceopen"), "success");
            EXPECT_EQ(application.Status("sessionbegin"), "busy");
            ASSERT_EQ(application.Status("sessionbegin"), "success");
            for (const auto& [source, pages] : {std::pair{"adf", "front1 rear1"}, {"flatbed", "flatbed1"}}) {
                EXPECT_EQ(application.Set("papersource", source), "success");
                EXPECT_EQ(application.RunScan("accessory zor_platen\nsheet"), pages + std::string(" endofoutput"));
            }
        });
        process.Go();
        ASSERT_EQ(process.Wait(), 0) << command;
    }
}

}  // namespace
