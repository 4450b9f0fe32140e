// What a front end may say to the driver, when, and what it hears.

#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <string>
#include <thread>

#include "os/core/os_cossync.h"
#include "tests/support/common/installation.h"
#include "tests/support/driver/module.h"

extern "C" const char* DriverEntry(const char* task);

namespace {

std::string Element(const std::string& xml, const std::string& name)
{
    const size_t begin = xml.find("<" + name + ">");
    const size_t end = xml.find("</" + name + ">", begin);
    return begin == xml.npos || end == xml.npos ? "" : xml.substr(begin + name.size() + 2, end - begin - name.size() - 2);
}

std::string Send(const std::string& commands)
{
    return DriverEntry(("<task id='00000000000000000007' reply='0'>\n" + commands + "\n</task>\n").c_str());
}

std::string Status(const std::string& commands)
{
    return Element(Send(commands), "status");
}

std::string Set(const std::string& id, const std::string& value)
{
    return "<set><id>" + id + "</id><value>" + value + "</value></set>";
}

std::string Current(const std::string& id)
{
    return Element(Send("<get><id>" + id + "</id></get>"), "valuecurrent");
}

class Session : public testing::Test {
protected:
    Session() : m_module(m_installation, "sheets 2\n") {}
    ~Session() override { Send("<interfaceclose></interfaceclose>"); }

    void Open()
    {
        ASSERT_EQ(Status("<interfaceopen><callername>test</callername></interfaceopen>"), "success");
        ASSERT_EQ(Status("<sessionbegin></sessionbegin>"), "success");
    }

    OsTestInstallation m_installation;
    OsTestModule m_module;
};

TEST_F(Session, AllowsEachCommandInItsStateOnly)
{
    EXPECT_EQ(Status("<get><id>eventlist</id></get>"), "fail");
    EXPECT_EQ(Status("<scanbegin></scanbegin>"), "fail");
    EXPECT_STREQ(DriverEntry(nullptr), DriverEntry(""));

    const std::string opened = Send("<interfaceopen><callername>test</callername></interfaceopen>");
    EXPECT_EQ(Element(opened, "status"), "success");
    EXPECT_TRUE(Element(opened, "eventname").starts_with("DriverEvent_"));
    for (const std::string& reply : {opened, Send("<get><id>eventlist</id></get>")})
        EXPECT_NE(reply.find("reply='00000000000000000007'"), std::string::npos) << reply;
    EXPECT_EQ(Status("<interfaceopen></interfaceopen>"), "invalidstate");
    EXPECT_EQ(Status("<scanbegin></scanbegin>"), "invalidstate");

    const std::string begun = Send("<sessionbegin></sessionbegin>");
    EXPECT_EQ(Element(begun, "status"), "success");
    EXPECT_NE(begun.find("<reportinquiry>"), std::string::npos);
    for (const char* const command : {"sessionbegin", "resourceend", "getoutput", "imageend", "scanend", "scanrequeststop"})
        EXPECT_EQ(Status(std::string("<") + command + "></" + command + ">"), "invalidstate") << command;
    EXPECT_EQ(Status("<resourcebegin></resourcebegin>"), "success");
    EXPECT_EQ(Status("<resourcebegin></resourcebegin>"), "invalidstate");
    EXPECT_EQ(Status("<resourceend></resourceend>"), "success");
    EXPECT_EQ(Status("<scanbegin></scanbegin>"), "success");
    EXPECT_EQ(Status(Set("imageformat", "gray_8")), "invalidstate");
    EXPECT_EQ(Current("imageformat"), "rgb_24");
    EXPECT_EQ(Status("<scanend></scanend>"), "success");

    EXPECT_EQ(Status("<sessionend></sessionend>"), "success");
    EXPECT_EQ(Status("<sessionbegin></sessionbegin>"), "success");
    EXPECT_EQ(Status("<interfaceclose></interfaceclose>"), "success");
    EXPECT_EQ(Status("<interfaceopen></interfaceopen>"), "fail");  // the services start once
}

TEST_F(Session, RefusesATaskThatIsNotOneKnownCommand)
{
    Open();
    EXPECT_EQ(Status("<makecoffee></makecoffee>"), "badcmd");
    EXPECT_EQ(Status(Set("imageformat", "gray_8") + "<scanbegin></scanbegin>"), "fail");
    EXPECT_EQ(Current("imageformat"), "rgb_24");
    EXPECT_EQ(Status(""), "badcmd");
    EXPECT_STREQ(DriverEntry("this is no task"), DriverEntry("<task"));
}

TEST_F(Session, ChangesSettings)
{
    Open();
    EXPECT_NE(Send("<get><id>imageformat</id></get>").find("<text><![CDATA[Grayscale]]></text>"), std::string::npos);
    const std::string changed = Send(Set("imageformat", "gray_8"));
    EXPECT_EQ(Element(changed, "status"), "success");
    EXPECT_NE(changed.find("<valuecurrent>gray_8</valuecurrent>"), std::string::npos);
    const struct {
        std::string command;
        const char* status;
    } cases[] = {
        {Set("imageformat", "purple"), "badvalue"},
        {Set("nosuchsetting", "1"), "notavailable"},
        {Set("", ""), "notavailable"},
        {"<get><id>nosuchsetting</id></get>", "notavailable"},
        {"<set><id>imageformat</id><windowtag>rearcolor_00</windowtag><value>rgb_24</value></set>", "success"},
        {"<set><id>imageformat</id><windowtag>nowhere</windowtag><value>rgb_24</value></set>", "notavailable"},
        {Set("printerwritesequencemessage1", "no printing, no text"), "notavailable"},
        {Set("printerwritesequencemessage1", "a]]>b"), "badvalue"},
        {"<setmany><id>imageformat</id><value>rgb_24</value><id>imageresolutionx</id></setmany>", "fail"},
    };
    for (const auto& [command, status] : cases)
        EXPECT_EQ(Status(command), status) << command;

    // All or nothing
    EXPECT_EQ(Status("<setmany><id>imageformat</id><value>rgb_24</value><id>imageresolutionx</id><value>none</value></setmany>"),
              "badvalue");
    EXPECT_EQ(Current("imageformat"), "gray_8");
    EXPECT_EQ(Status("<setmany><id>imageformat</id><value>rgb_24</value><id>imageresolutionx</id><value>300_dpi</value></setmany>"),
              "success");
    EXPECT_EQ(Current("imageformat") + Current("imageresolutionx"), "rgb_24300_dpi");
    EXPECT_EQ(Status("<reset><id>imageresolutionx</id></reset>"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "200_dpi");
}

TEST_F(Session, KeepsSettingsForLater)
{
    Open();
    const auto profile = [](const std::string& command, const std::string& name) {
        return Status("<" + command + "><id>profile</id><text>" + name + "</text></" + command + ">");
    };
    const auto load = [](const std::string& file, const std::string& size) {
        return Status("<set><id>datafile</id><value>profileall</value><filename>" + file + "</filename><datasize>" + size +
                      "</datasize></set>");
    };
    EXPECT_EQ(Status(Set("imageresolutionx", "300_dpi")), "success");
    EXPECT_EQ(profile("create", "Mine"), "success");
    EXPECT_EQ(profile("create", "Color"), "badvalue") << "an installed one";
    const std::string file = Send("<get><id>datafile</id><value>profileall</value></get>");
    EXPECT_EQ(Status(Set("profile", "Default")), "success");
    EXPECT_EQ(Current("imageresolutionx"), "200_dpi");
    EXPECT_EQ(load(Element(file, "filename"), Element(file, "datasize")), "success");
    EXPECT_EQ(Current("imageresolutionx"), "300_dpi");
    EXPECT_EQ(load(m_installation.Var("/nosuch"), "10"), "fail");
    EXPECT_EQ(Current("imageresolutionx"), "300_dpi") << "what failed changes nothing";

    EXPECT_EQ(Status(Set("profile", "Mine")), "success");
    EXPECT_EQ(Current("imageresolutionx"), "300_dpi");
    EXPECT_EQ(profile("rename", "Yours"), "success");
    EXPECT_EQ(profile("destroy", "Default"), "success");
    EXPECT_EQ(Status(Set("profile", "Yours")), "fail");

    const std::string log = m_installation.Var("/scanner.qvlog");
    EXPECT_EQ(Status("<export><id>qvlog</id><filename>" + log + "</filename><text>It hums</text></export>"), "success");
    EXPECT_FALSE(OsTestInstallation::Read(log + ".zip").empty());
}

TEST_F(Session, EndsAScanThatWasForgotten)
{
    Open();
    ASSERT_EQ(Status("<scanbegin></scanbegin>"), "success");
    while (Status("<getoutput></getoutput>") == "noimageready")
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    m_module.Tasks();
    EXPECT_EQ(Status("<interfaceclose></interfaceclose>"), "success");
    std::string ends;
    for (const std::string& task : m_module.Tasks())
        if (task == "scanend" || task == "sessionend" || task == "interfaceclose")
            ends += task + " ";
    EXPECT_EQ(ends, "scanend sessionend interfaceclose ");
}

// The accessory is a scanner of its own, with a module and a model of its own.
TEST_F(Session, ScansFromTheFlatbedBesideTheFeeder)
{
    m_module.AddFlatbed("zor_platen");
    m_module.SetScript("accessory zor_platen\nsheets 1\n");
    Open();
    EXPECT_EQ(Send("<get><id>eventlist</id></get>").find("deviceoffline"), std::string::npos);
    const std::string inquiry = Send("<get><id>reportinquiry</id></get>");
    const auto value = [&](const std::string& id) { return Element(inquiry.substr(inquiry.find("<id>" + id + "</id>")), "value"); };
    EXPECT_EQ(value("model") + value("modelflatbed"), "<![CDATA[Demo 1000]]><![CDATA[Demo 1001]]>");

    for (const std::string source : {"flatbed", "adf"}) {
        EXPECT_EQ(Status(Set("papersource", source)), "success");
        m_module.Tasks();
        ASSERT_EQ(Status("<scanbegin></scanbegin>"), "success") << source;
        while (Status("<getoutput></getoutput>") == "noimageready")
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        EXPECT_EQ(Status("<scanend></scanend>"), "success");
        const std::vector<std::string> tasks = m_module.Tasks();
        EXPECT_EQ(std::count(tasks.begin(), tasks.end(), "flatbed.scanbegin"), source == "flatbed");
        EXPECT_EQ(std::count(tasks.begin(), tasks.end(), "scanbegin"), source == "adf");
    }
}

// Some feeders only find out by feeding that they are empty.
TEST_F(Session, GoesOnWithTheFlatbedAfterAnEmptyFeeder)
{
    m_module.AddFlatbed("zor_platen");
    m_module.SetScript("lacks paperdetectable\naccessory zor_platen\nsheets 0\n");
    Open();
    EXPECT_EQ(Status(Set("papersource", "adfflatbed")), "success");
    for (const bool stops : {false, true, false}) {
        ASSERT_EQ(Status("<scanbegin></scanbegin>"), "success");
        if (stops) {
            EXPECT_EQ(Status("<scanrequeststop></scanrequeststop>"), "success");
        }
        std::string images;
        for (std::string status; status != "endofoutput" && status != "cancel";) {
            const std::string reply = Send("<getoutput></getoutput>");
            status = Element(reply, "status");
            ASSERT_TRUE(status != "fail" && status != "invalidstate") << status;
            if (status != "success")
                continue;
            images += Element(reply, "cameratype");
            Send("<imageend><imagefilename>" + Element(reply, "imagefilename") + "</imagefilename></imageend>");
        }
        EXPECT_EQ(images, stops ? "" : "flatbed");
        EXPECT_EQ(Status("<scanend></scanend>"), "success");
    }
}

// Whoever stops a scan from another thread writes no reply over the one that is being read, nor takes it away.
TEST_F(Session, LeavesEachThreadItsReply)
{
    Open();
    const char* const reply = DriverEntry("<task id='1' reply='0'><get><id>imageformat</id></get></task>");
    const std::string asgiven = reply;
    EXPECT_EQ(Element(asgiven, "valuecurrent"), "rgb_24");
    std::thread([] {
        EXPECT_EQ(Status("<scanend></scanend>"), "invalidstate");
        EXPECT_EQ(Status("<interfaceclose></interfaceclose>"), "success");
    }).join();
    EXPECT_EQ(reply, asgiven);
}

// A front end asks for events and stops scans from threads of its own.
TEST_F(Session, HearsEventsAndStopsBesideItsCommands)
{
    Open();
    std::atomic<bool> done{false};
    std::thread events([&] {
        for (int i = 0; !done; ++i) {
            Send("<get><id>eventlist</id></get>");
            if (i % 100 == 99)
                Send("<scanrequeststop></scanrequeststop>");
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    });
    for (int scan = 0; scan < 3; ++scan) {
        ASSERT_EQ(Status("<scanbegin></scanbegin>"), "success");
        std::string reply;
        std::string status;
        do {
            reply = Send("<getoutput></getoutput>");
            status = Element(reply, "status");
            if (status == "success")
                Send("<imageend><imagefilename>" + Element(reply, "imagefilename") + "</imagefilename></imageend>");
        } while (status == "success" || status == "noimageready" || status == "endofsheet");
        EXPECT_TRUE(status == "endofoutput" || status == "cancel") << status;
        EXPECT_EQ(Status("<scanend></scanend>"), "success");
        EXPECT_EQ(Status(Set("imageformat", scan % 2 ? "rgb_24" : "gray_8")), "success");
    }
    EXPECT_EQ(Status("<interfaceclose></interfaceclose>"), "success");
    done = true;
    events.join();
}

// It sleeps until the driver's event, and then takes what there is.
TEST_F(Session, WakesAFrontEndForEachImage)
{
    constexpr int kMuchLongerThanASheetMs = 10000;
    m_module.SetScript("sheet\npause 100\nsheets 3\npause 100\n");
    const std::string name = Element(Send("<interfaceopen><callername>test</callername></interfaceopen>"), "eventname");
    ASSERT_EQ(Status("<sessionbegin></sessionbegin>"), "success");
    COsSync event;
    ASSERT_EQ(event.SimpleEventOpen(name.c_str(), false), OS_STS_SUCCESS);
    for (int scan = 0; scan < 3; ++scan) {
        ASSERT_EQ(Status("<scanbegin></scanbegin>"), "success");
        int images = 0;
        for (std::string status; status != "endofoutput";) {
            ASSERT_EQ(event.SimpleEventWait(kMuchLongerThanASheetMs), OS_STS_SUCCESS) << images;
            if (Send("<get><id>eventlist</id></get>").find("<event>imageavailable</event>") == std::string::npos)
                continue;
            do {
                const std::string reply = Send("<getoutput></getoutput>");
                status = Element(reply, "status");
                if (status == "success") {
                    ++images;
                    Send("<imageend><imagefilename>" + Element(reply, "imagefilename") + "</imagefilename></imageend>");
                }
            } while (status == "success" || status == "endofsheet");
        }
        EXPECT_EQ(images, 8);
        EXPECT_EQ(Status("<scanend></scanend>"), "success");
    }
    event.SimpleEventClose();
}

// Some values live in the scanner, which may refuse to take or tell them.
TEST_F(Session, SaysWhenTheScannerRefusesAValue)
{
    m_module.SetScript("inquiry everything\nanswer setconfig coveropen 1\nanswer getconfig busy\n");
    Open();
    EXPECT_EQ(Status(Set("magnificationfrontx", "3")), "coveropen");
    EXPECT_EQ(Status(Set("imageformat", "gray_8")), "success");
    EXPECT_EQ(Status("<get><id>magnificationfrontx</id><id>imageformat</id></get>"), "busy");
    EXPECT_EQ(Status("<get><id>imageformat</id></get>"), "success");
}

// Each service is begun, run and ended; the front end hears of a refusal, and of how the work went.
TEST_F(Session, ServesTheScanner)
{
    m_module.SetScript("inquiry everything\nsheets 2\nanswer calibratebegin coveropen 1\nanswer calibraterun paperjam 1\n"
                       "answer diagnosticrun busy 1\nanswer downloadrun criticalerror 1\n");
    Open();
    const std::string firmware = m_installation.Var("/firmware");
    OsTestInstallation::Write(firmware, "firmware");
    const std::string diagnostic = "<diagnosticrun><id>diagimagetest</id><value>true</value></diagnosticrun>";
    const std::pair<std::string, const char*> steps[] = {
        {"<calibratebegin></calibratebegin>", "coveropen"},
        {"<calibratebegin></calibratebegin>", "success"},
        {"<calibraterun></calibraterun>", "success"},
        {"<calibrateend></calibrateend>", "paperjam"},
        {"<calibratebegin></calibratebegin>", "success"},
        {"<calibraterun></calibraterun>", "success"},
        {"<calibrateend></calibrateend>", "success"},
        {"<diagnosticbegin></diagnosticbegin>", "success"},
        {diagnostic, "busy"},
        {diagnostic, "success"},
        {"<diagnosticend></diagnosticend>", "success"},
        {"<downloadbegin><datafile><filename>" + firmware + "</filename><datasize>8</datasize></datafile></downloadbegin>", "success"},
        {"<downloadrun></downloadrun>", "criticalerror"},
        {"<downloadrun></downloadrun>", "success"},
        {"<downloadend></downloadend>", "success"},
        {"<clearlog><logtype>activity</logtype></clearlog>", "success"},
        {"<resetscanner></resetscanner>", "success"},
    };
    for (const auto& [command, status] : steps)
        EXPECT_EQ(Status(command), status) << command;
}

class Flawless : public Session, public testing::WithParamInterface<const char*> {};

// Whoever looks for a fault reads the log, and mustn't find others there.
TEST_P(Flawless, SessionLeavesNoErrorsInTheLog)
{
    m_module.AddFlatbed("zor_platen");
    m_module.SetScript(GetParam() + std::string("\nsheets 2\n"));
    Open();
    EXPECT_EQ(Status("<scanbegin></scanbegin>"), "success");
    for (std::string reply, status = "success"; status == "success" || status == "noimageready" || status == "endofsheet";) {
        reply = Send("<getoutput></getoutput>");
        status = Element(reply, "status");
        if (status == "success")
            Send("<imageend><imagefilename>" + Element(reply, "imagefilename") + "</imagefilename></imageend>");
    }
    EXPECT_EQ(Status("<scanend></scanend>"), "success");
    EXPECT_EQ(Status("<interfaceclose></interfaceclose>"), "success");
    for (const OsTestLogLine& line : m_installation.Log())
        EXPECT_TRUE(line.kind != 'A' && line.kind != 'E') << line.unit << ": " << line.text;
}

INSTANTIATE_TEST_SUITE_P(, Flawless, testing::Values("inquiry feeder", "inquiry everything", "accessory zor_platen"));

}  // namespace
