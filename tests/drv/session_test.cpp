// What a front end may say to the driver, when, and what it hears.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "os/core/threads/os_cossync.h"
#include "tests/support/common/command.h"
#include "tests/support/driver/frontend.h"

extern "C" const char* DriverEntry(const char* task);

namespace {

class Session : public testing::Test, protected OsTestFrontEnd {};

TEST_F(Session, AllowsEachCommandInItsStateOnly)
{
    const OsTestLastResort last;
    EXPECT_EQ(Status("get", "<id>eventlist</id>"), "fail");
    EXPECT_EQ(Status("scanbegin"), "fail");
    EXPECT_STREQ(DriverEntry(nullptr), DriverEntry(""));

    const std::string opened = Send("interfaceopen", "<callername>test</callername>");
    EXPECT_EQ(Element(opened, "status"), "success");
    EXPECT_TRUE(Element(opened, "eventname").starts_with("DriverEvent_"));
    for (const std::string& reply : {opened, Send("get", "<id>eventlist</id>")})
        EXPECT_NE(reply.find("reply='00000000000000000007'"), std::string::npos) << reply;
    EXPECT_EQ(Status("interfaceopen"), "invalidstate");
    EXPECT_EQ(Status("scanbegin"), "invalidstate");

    const std::string begun = Send("sessionbegin");
    EXPECT_EQ(Element(begun, "status"), "success");
    EXPECT_NE(begun.find("<reportinquiry>"), std::string::npos);
    for (const char* const command : {"sessionbegin", "resourceend", "getoutput", "imageend", "scanend", "scanrequeststop"})
        EXPECT_EQ(Status(command), "invalidstate") << command;
    EXPECT_EQ(Status("resourcebegin"), "success");
    EXPECT_EQ(Status("resourcebegin"), "invalidstate");
    EXPECT_EQ(Status("resourceend"), "success");
    EXPECT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Set("imageformat", "gray_8"), "invalidstate");
    EXPECT_EQ(Current("imageformat"), "rgb_24");
    EXPECT_EQ(Status("scanend"), "success");

    EXPECT_EQ(Status("sessionend"), "success");
    EXPECT_EQ(Status("sessionbegin"), "success");
    EXPECT_EQ(Status("interfaceclose"), "success");
    EXPECT_EQ(Status("interfaceopen"), "fail");  // the services start once
}

TEST_F(Session, RefusesATaskThatIsNotOneKnownCommand)
{
    Open();
    EXPECT_EQ(Status("makecoffee"), "badcmd");
    const auto say = [](const std::string& text) {
        return Element(DriverEntry(("<task id='1' reply='0'>\n" + text + "</task>\n").c_str()), "status");
    };
    EXPECT_EQ(say("<set><id>imageformat</id><value>gray_8</value></set><scanbegin></scanbegin>"), "fail");
    EXPECT_EQ(Current("imageformat"), "rgb_24");
    EXPECT_EQ(say(""), "badcmd");
    EXPECT_STREQ(DriverEntry("this is no task"), DriverEntry("<task"));
}

TEST_F(Session, TakesAProfilesNameOnlyAsAName)
{
    Open();
    EXPECT_EQ(Status("create", "<id>profile</id><text><![CDATA[<interfaceclose/>]]></text>"), "success");
    EXPECT_EQ(Element(Send("get", "<id>profileitem</id>"), "value"), "<interfaceclose/>");
    for (const char* const command : {"create", "rename", "destroy"})
        for (const char* const name : {"<value>Name</value>", "<text>a]]>b</text>", "<filename>a]]>b</filename>"})
            EXPECT_EQ(Status(command, std::string("<id>profile</id>") + name), "badvalue") << command << name;
}

TEST_F(Session, ChangesSettings)
{
    Open();
    EXPECT_NE(Send("get", "<id>imageformat</id>").find("<text><![CDATA[Grayscale]]></text>"), std::string::npos);
    const std::string changed = Send("set", "<id>imageformat</id><value>gray_8</value>");
    EXPECT_EQ(Element(changed, "status"), "success");
    EXPECT_NE(changed.find("<valuecurrent>gray_8</valuecurrent>"), std::string::npos);
    EXPECT_EQ(Set("imageformat", "purple"), "badvalue");
    EXPECT_EQ(Set("nosuchsetting", "1"), "notavailable");
    EXPECT_EQ(Set("", ""), "notavailable");
    EXPECT_EQ(Set("printerwritesequencemessage1", "no printing, no text"), "notavailable");
    for (const char* const text : {"a]]>b", "Gr\xFC\xDF", "a\x01"})
        EXPECT_EQ(Set("printerwritesequencemessage1", text), "badvalue") << text;
    EXPECT_EQ(Status("get", "<id>nosuchsetting</id>"), "notavailable");
    EXPECT_EQ(Status("set", "<id>imageformat</id><windowtag>rearcolor_00</windowtag><value>rgb_24</value>"), "success");
    EXPECT_EQ(Status("set", "<id>imageformat</id><windowtag>nowhere</windowtag><value>rgb_24</value>"), "notavailable");

    // All or nothing
    EXPECT_EQ(Status("setmany", "<id>imageformat</id><value>rgb_24</value><id>imageresolutionx</id>"), "fail");
    EXPECT_EQ(Status("setmany", "<id>imageformat</id><value>rgb_24</value><id>imageresolutionx</id><value>none</value>"),
              "badvalue");
    EXPECT_EQ(Current("imageformat"), "gray_8");
    EXPECT_EQ(Status("setmany", "<id>imageformat</id><value>rgb_24</value><id>imageresolutionx</id><value>300_dpi</value>"),
              "success");
    EXPECT_EQ(Current("imageformat") + Current("imageresolutionx"), "rgb_24300_dpi");
    EXPECT_EQ(Status("reset", "<id>imageresolutionx</id>"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "200_dpi");
}

// Of some settings the scanner is told several values at once.
TEST_F(Session, ChoosesAmongSeveralValues)
{
    module.SetScript("inquiry everything\nsheets 1\n");
    Open();
    EXPECT_EQ(Set("barcodeenable", "true"), "success");
    EXPECT_EQ(Status("set", "<id>barcodetype</id><value>code3of9</value><value>code128</value>"), "success");
    EXPECT_EQ(Set("snaptosizeenabled", "true"), "success");
    EXPECT_EQ(Status("set", "<id>snaptosize</id><value>uslegal</value><value>a4</value>"), "success");
    EXPECT_EQ(Status("setmany", "<id>barcodetype</id><value>ean13</value><value>purple</value>"), "badvalue");
    EXPECT_EQ(Status("set", "<id>imageformat</id><value>gray_8</value><value>rgb_24</value>"), "badvalue");
    module.Tasks();
    EXPECT_EQ(Status("scanbegin"), "success");
    std::string told;
    for (const std::string& task : module.Tasks(true))
        told += task;
    std::erase_if(told, isspace);
    EXPECT_NE(told.find("<snaptosizelist><snaptosize>uslegal</snaptosize><snaptosize>a4</snaptosize></snaptosizelist>"),
              std::string::npos)
        << told;
    EXPECT_NE(told.find("<barcodetype>code3of9</barcodetype><barcodetype>code128</barcodetype><barcodesearchmode>"),
              std::string::npos)
        << told;
    EXPECT_EQ(Status("scanend"), "success");

    const std::string types = Element(Send("get", "<id>barcodetype</id>"), "reportenum");
    EXPECT_THAT(types,
                testing::HasSubstr("<valuecurrent>code3of9</valuecurrent>\n\t\t<valuecurrent>code128</valuecurrent>"));
    EXPECT_THAT(types, testing::HasSubstr("<value>qrcode</value>")) << "could be chosen";

    // Choosing the profile again takes a change back, also one behind the first value.
    EXPECT_EQ(Status("create", "<id>profile</id><text>Mine</text>"), "success");
    const std::string chosen = Element(Send("get", "<id>barcodetype</id>"), "reportenum");
    for (const char* const change : {"set", "reset"}) {
        EXPECT_EQ(Status(change, "<id>barcodetype</id><value>code3of9</value>"), "success");
        EXPECT_NE(Element(Send("get", "<id>barcodetype</id>"), "reportenum"), chosen);
        module.Tasks();
        EXPECT_EQ(Set("profile", "Mine"), "success");
        EXPECT_THAT(module.Tasks(), testing::ElementsAre("resourcelock", "resourceunlock"))
            << "asks the scanner for nothing";
        EXPECT_EQ(Element(Send("get", "<id>barcodetype</id>"), "reportenum"), chosen) << change;
    }
}

TEST_F(Session, KeepsSettingsForLater)
{
    Open();
    const auto profile = [](const std::string& command, const std::string& name) {
        return Status(command, "<id>profile</id><text>" + name + "</text>");
    };
    const auto load = [](const std::string& file, const std::string& size) {
        return Status("set", "<id>datafile</id><value>profileall</value><filename>" + file + "</filename><datasize>" + size +
                                 "</datasize>");
    };
    EXPECT_EQ(Set("imageresolutionx", "300_dpi"), "success");
    EXPECT_EQ(profile("create", "Mine"), "success");
    EXPECT_EQ(profile("create", "Color"), "badvalue") << "an installed one";
    const std::string file = Send("get", "<id>datafile</id><value>profileall</value>");
    EXPECT_EQ(Set("profile", "Default"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "200_dpi");
    EXPECT_EQ(load(Element(file, "filename"), Element(file, "datasize")), "success");
    EXPECT_EQ(Current("imageresolutionx"), "300_dpi");
    EXPECT_EQ(load(installation.Var("/nosuch"), "10"), "fail");
    EXPECT_EQ(Current("imageresolutionx"), "300_dpi") << "what failed changes nothing";

    EXPECT_EQ(Set("profile", "Mine"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "300_dpi");
    EXPECT_EQ(profile("rename", "Yours"), "success");
    EXPECT_EQ(profile("destroy", "Default"), "success");
    EXPECT_EQ(Set("profile", "Yours"), "fail");

    const std::string log = installation.Var("/scanner.qvlog");
    EXPECT_EQ(Status("export", "<id>qvlog</id><filename>" + log + "</filename><text>It hums</text>"), "success");
    EXPECT_FALSE(OsTestInstallation::Read(log + ".zip").empty());
}

TEST_F(Session, EndsAScanThatWasForgotten)
{
    const auto heard = [this](const std::string& commands) {
        std::string found;
        for (const std::string& task : module.Tasks())
            if (commands.find(" " + task + " ") != commands.npos)
                found += " " + task;
        return found + " ";
    };
    const std::string begin = " resourcebegin setupbegin setupend scanbegin ";
    const std::string end = " scanend sessionend interfaceclose ";
    Open("sheets 2\n");
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Element(Next(), "status"), "success");
    EXPECT_EQ(heard(begin), begin);
    EXPECT_EQ(Status("interfaceclose"), "success");
    EXPECT_EQ(heard(end), end);
}

// The accessory is a scanner of its own, with a module and a model of its own.
TEST_F(Session, ScansFromTheFlatbedBesideTheFeeder)
{
    module.AddFlatbed("zor_platen");
    Open("accessory zor_platen\nsheets 1\n");
    EXPECT_EQ(Send("get", "<id>eventlist</id>").find("deviceoffline"), std::string::npos);
    const std::string inquiry = Send("get", "<id>reportinquiry</id>");
    const auto value = [&](const std::string& id) {
        return Element(inquiry.substr(inquiry.find("<id>" + id + "</id>")), "value");
    };
    EXPECT_EQ(value("model") + value("modelflatbed"), "Demo 1000Demo 1001");

    for (const std::string source : {"flatbed", "adf"}) {
        EXPECT_EQ(Set("papersource", source), "success");
        module.Tasks();
        ASSERT_EQ(Status("scanbegin"), "success") << source;
        EXPECT_EQ(Element(Next(), "status"), "success");
        EXPECT_EQ(Status("scanend"), "success");
        const std::vector<std::string> tasks = module.Tasks();
        EXPECT_EQ(std::count(tasks.begin(), tasks.end(), "flatbed.scanbegin"), source == "flatbed");
        EXPECT_EQ(std::count(tasks.begin(), tasks.end(), "scanbegin"), source == "adf");
    }
}

// Some feeders only find out by feeding that they are empty; a scan that never waits for paper doesn't ask the others.
class SessionWithEmptyFeeder : public Session, public testing::WithParamInterface<const char*> {};

TEST_P(SessionWithEmptyFeeder, GoesOnWithTheFlatbed)
{
    module.AddFlatbed("zor_platen");
    Open(GetParam() + std::string("accessory zor_platen\nsheets 0\n"));
    EXPECT_EQ(Set("papersource", "adfflatbed"), "success");
    for (const bool stops : {false, true, false}) {
        ASSERT_EQ(Status("scanbegin"), "success");
        if (stops) {
            EXPECT_EQ(Status("scanrequeststop"), "success");
        }
        const std::string seen = TakeAll();
        EXPECT_TRUE(stops ? seen == "endofoutput" || seen == "cancel" : seen == "flatbed1 endofoutput") << seen;
        EXPECT_EQ(Status("scanend"), "success");
    }
}

INSTANTIATE_TEST_SUITE_P(, SessionWithEmptyFeeder, testing::Values("lacks paperdetectable\n", ""));

// Whoever stops a scan from another thread writes no reply over the one that is being read, nor takes it away.
TEST_F(Session, LeavesEachThreadItsReply)
{
    Open();
    const char* const reply = DriverEntry("<task id='1' reply='0'><get><id>imageformat</id></get></task>");
    const std::string asgiven = reply;
    EXPECT_EQ(Element(asgiven, "valuecurrent"), "rgb_24");
    std::thread([] {
        EXPECT_EQ(Status("scanend"), "invalidstate");
        EXPECT_EQ(Status("interfaceclose"), "success");
    }).join();
    EXPECT_EQ(reply, asgiven);
}

// A front end asks for events and stops scans from threads of its own.
TEST_F(Session, HearsEventsAndStopsBesideItsCommands)
{
    Open("sheets 2\n");
    std::atomic<bool> done{false};
    std::thread events([&] {
        for (int i = 0; !done; ++i) {
            Send("get", "<id>eventlist</id>");
            if (i % 100 == 99)
                Send("scanrequeststop");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    for (int scan = 0; scan < 3; ++scan) {
        ASSERT_EQ(Status("scanbegin"), "success");
        const std::string seen = TakeAll();
        EXPECT_TRUE(seen.ends_with("endofoutput") || seen.ends_with("cancel")) << seen;
        EXPECT_EQ(Status("scanend"), "success");
        EXPECT_EQ(Set("imageformat", scan % 2 ? "rgb_24" : "gray_8"), "success");
    }
    EXPECT_EQ(Status("interfaceclose"), "success");
    done = true;
    events.join();
}

// It sleeps until the driver's event, and then takes what there is.
TEST_F(Session, WakesAFrontEndForEachImage)
{
    setenv("ZOR_FORCEAUTOSCAN", "1", 1);  // else getoutput waits for each sheet, and never finds the queue empty
    module.SetScript("paper 2400 2400\nsheet\npause 100\nsheets 3\npause 100\n");
    const std::string name = Element(Send("interfaceopen", "<callername>test</callername>"), "eventname");
    ASSERT_EQ(Status("sessionbegin"), "success");
    COsSync event;
    ASSERT_EQ(event.SimpleEventOpen(name.c_str(), false), OS_STS_SUCCESS);
    for (int scan = 0; scan < 3; ++scan) {
        ASSERT_EQ(Status("scanbegin"), "success");
        int images = 0;
        for (std::string status; status != "endofoutput";) {
            ASSERT_EQ(event.SimpleEventWait(kTestPatienceMs), OS_STS_SUCCESS) << images;
            if (Send("get", "<id>eventlist</id>").find("<event>imageavailable</event>") == std::string::npos)
                continue;
            do {
                const std::string reply = Send("getoutput");
                status = Element(reply, "status");
                if (status == "success") {
                    ++images;
                    EndImage(reply);
                }
            } while (status == "success" || status == "endofsheet");
        }
        EXPECT_EQ(images, 8);
        EXPECT_EQ(Status("scanend"), "success");
    }
    event.SimpleEventClose();
}

// Some values live in the scanner, which may refuse to take or tell them.
TEST_F(Session, SaysWhenTheScannerRefusesAValue)
{
    Open("inquiry everything\nanswer setconfig coveropen 1\nanswer getconfig busy\n");
    EXPECT_EQ(Set("magnificationfrontx", "3"), "coveropen");
    EXPECT_EQ(Set("imageformat", "gray_8"), "success");
    EXPECT_EQ(Status("get", "<id>magnificationfrontx</id><id>imageformat</id>"), "busy");
    EXPECT_EQ(Status("get", "<id>imageformat</id>"), "success");
}

// Each service is begun, run and ended; the front end hears of a refusal, and of how the work went.
TEST_F(Session, ServesTheScanner)
{
    Open(
        "inquiry everything\nsheets 2\nanswer calibratebegin coveropen 1\nanswer calibraterun paperjam 1\n"
        "answer diagnosticrun busy 1\nanswer downloadrun criticalerror 1\n");
    const std::string firmware = installation.Var("/firmware");
    OsTestInstallation::Write(firmware, "firmware");
    const std::string diagnostic = "<id>diagimagetest</id><value>true</value>";
    const struct {
        const char* command;
        std::string arguments;
        const char* status;
    } steps[] = {
        {"calibratebegin", "", "coveropen"},
        {"calibratebegin", "", "success"},
        {"calibraterun", "", "success"},
        {"calibrateend", "", "paperjam"},
        {"calibratebegin", "", "success"},
        {"calibraterun", "", "success"},
        {"calibrateend", "", "success"},
        {"diagnosticbegin", "", "success"},
        {"diagnosticrun", diagnostic, "busy"},
        {"diagnosticrun", diagnostic, "success"},
        {"diagnosticend", "", "success"},
        {"downloadbegin", "<datafile><filename>" + firmware + "</filename><datasize>8</datasize></datafile>", "success"},
        {"downloadrun", "", "criticalerror"},
        {"downloadrun", "", "success"},
        {"downloadend", "", "success"},
        {"clearlog", "<logtype>activity</logtype>", "success"},
        {"resetscanner", "", "success"},
    };
    for (const auto& [command, arguments, status] : steps)
        EXPECT_EQ(Status(command, arguments), status) << command;
}

class Flawless : public Session, public testing::WithParamInterface<const char*> {};

// Whoever looks for a fault reads the log, and mustn't find others there.
TEST_P(Flawless, SessionLeavesNoErrorsInTheLog)
{
    module.AddFlatbed("zor_platen");
    Open(GetParam() + std::string("\nsheets 2\n"));
    EXPECT_TRUE(RunScan(GetParam() + std::string("\nsheets 2\n")).ends_with(" endofoutput"));
    EXPECT_EQ(Status("interfaceclose"), "success");
    for (const OsTestLogLine& line : installation.Log())
        EXPECT_TRUE(line.kind != 'A' && line.kind != 'E') << line.unit << ": " << line.text;
}

INSTANTIATE_TEST_SUITE_P(, Flawless,
                         testing::Values("inquiry feeder", "inquiry everything", "accessory zor_platen",
                                         "inquiry everything\naccessory zor_platen"));

}  // namespace
