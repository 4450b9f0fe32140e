// The settings window as a front end and a settings program meet it: buttons, previews, rubbish, and a program that dies.

#include <gtest/gtest.h>

#include <chrono>
#include <filesystem>
#include <thread>

#include "tests/support/driver/frontend.h"
#include "tests/support/driver/sortrules.h"
#include "tests/support/driver/window.h"

namespace {

using ChannelClock = std::chrono::steady_clock;

constexpr char kChannelSheet[] = "paper 2400 2400\nsheet\n";  // a small one

class Channel : public testing::Test, protected OsTestFrontEnd {
protected:
    void Show(const std::string& script = kChannelSheet)
    {
        Open(script);
        ShowAgain();
    }
    void ShowAgain()
    {
        ASSERT_EQ(window.Begin(), "success");
        window.RegisterAll();
    }

    // The value of the next event of that name.
    static std::string Event(const std::string& name)
    {
        for (const auto deadline = ChannelClock::now() + std::chrono::seconds(30); ChannelClock::now() < deadline;) {
            const std::string list = Send("get", "<id>eventlist</id>");
            if (const size_t at = list.find("<event>" + name + "</event>"); at != list.npos)
                return Element(list.substr(at), "value");
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
        return "no event";
    }
    static bool Has(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }
    static long Count(const char* folder) { return std::distance(std::filesystem::directory_iterator(folder), {}); }
    std::string Change(const std::string& id, const std::string& value) { return Element(window.Set(id, value), "status"); }
    std::string Preview()
    {
        return window.Ask("<requestpreview><previewimageacquire>true</previewimageacquire></requestpreview>");
    }

    OsTestWindow window{installation};
};

TEST_F(Channel, OkKeepsTheChangesAndCancelTakesThemBack)
{
    Show();
    EXPECT_EQ(Status("uibegin", "<mode>scan</mode>"), "invalidstate");
    EXPECT_EQ(Status("resourceend"), "invalidstate");
    EXPECT_TRUE(Has(window.Ask("<getregistered></getregistered>"), "<reportenum><id>imageresolutionx</id>"));
    EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
    EXPECT_EQ(window.Status("requestok"), "success");
    EXPECT_EQ(Event("uibutton"), "ok");
    EXPECT_EQ(Status("uiend"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "150_dpi");
    const long descriptors = Count("/proc/self/fd");

    ShowAgain();
    EXPECT_EQ(Change("imageresolutionx", "100_dpi"), "success");
    EXPECT_EQ(Status("setmany", "<id>imageresolutionx</id><value>300_dpi</value>"), "success");
    EXPECT_TRUE(Has(window.Reply(0), "<id>imageresolutionx</id><value>300_dpi</value>"));
    EXPECT_EQ(window.Status("requestcancel"), "success");
    EXPECT_EQ(Event("uibutton"), "cancel");
    EXPECT_EQ(Status("uiend"), "success");
    EXPECT_EQ(Current("imageresolutionx"), "150_dpi");
    EXPECT_EQ(Count("/proc/self/fd"), descriptors);
    EXPECT_EQ(Status("resourcebegin"), "success");  // the scanner was given back
    EXPECT_EQ(RunScan(kChannelSheet), "front1 rear1 endofoutput");
}

TEST_F(Channel, AnswersQuestionsInWellFormedDocuments)
{
    Show("inquiry everything\n");
    const std::pair<const char*, const char*> cases[] = {
        {"<get><id>nosuch</id></get>", "<reportundefines><id>nosuch</id></reportundefines>"},
        {"<get><id><![CDATA[a<b]]></id></get>", "<id><![CDATA[a<b]]></id>"},
        {"<getvaluesregistered></getvaluesregistered>", "<id>papersource</id><access>"},
        {"<getvalues><id>XRESOLUTION</id></getvalues>", "<id>imageresolutionx</id><value>"},
        {"<getlabels><l>model</l><l>nosuch</l></getlabels>", "<label>nosuch</label><text><![CDATA[???]]>"},
        {"<getallcamerawindowvalues><id>imageresolutionx</id></getallcamerawindowvalues>", "<cameratype>rear</cameratype>"},
        {"<getallcamerawindowvalues><id>nosuch</id></getallcamerawindowvalues>", "<status>fail</status>"},
        {"<getallversions></getallversions>", "<cdtitle>"},
        {"<querysupport></querysupport>", "<profilemax>65536</profilemax>"},
        {"<reportversionuser><version>1.2</version></reportversionuser>", "<status>success</status>"},
        {"<GET></GET>", "<status>badcmd</status>"},
    };
    for (const auto& [request, part] : cases)
        EXPECT_TRUE(Has(window.Ask(request), part)) << request;
    std::string all = "<all>";
    for (const std::string& document : window.Documents())
        all += document;
    OsTestInstallation::Write(installation.Var("/all.xml"), all + "</all>");
    EXPECT_EQ(system(("xmllint --noout " + installation.Var("/all.xml")).c_str()), 0);
}

TEST_F(Channel, PreviewsAndAsksBeforeItRefreshes)
{
    Show();
    const std::string image = Preview();
    EXPECT_EQ(Element(image, "cameratype"), "front");
    EXPECT_FALSE(OsTestInstallation::Read(Element(image, "imagefilename")).empty());
    EXPECT_EQ(window.Status("imageend"), "success");

    const int change = window.Tell("post <setvalue><id>contrast</id><value>5</value></setvalue>");
    window.Await("<buttons>yes,no</buttons>");
    EXPECT_EQ(Status("get", "<id>papersource</id>"), "success");  // while the box is open
    window.Tell("answer yes");
    EXPECT_TRUE(Has(window.Reply(change), "<imagefilename>"));
    EXPECT_EQ(window.Status("imageend"), "success");

    window.Tell("post <setvalue><id>contrast</id><value>6</value></setvalue>\nanswer no");
    window.Await("<imagesize>0</imagesize>");
}

TEST_F(Channel, SortingRulesStayOnlyAfterOk)
{
    Open("inquiry everything\n");
    const auto edit = [&](const std::string& command, const std::string& rules) {
        return window.Status("sortmgrsend", OsTestTag(command, rules));
    };
    for (const std::string end : {"requestok", "requestcancel", "kill"}) {
        SCOPED_TRACE(end);
        ShowAgain();
        EXPECT_EQ(edit("sortmgrset", OsTestPatchRules(13)), "badvalue");
        EXPECT_EQ(edit("sortmgrset", OsTestPatchRules(end == "requestok" ? 1 : 3)), "success");
        EXPECT_EQ(edit("sortmgraddbegin", "<sortpatchconfig><sortpatchrule></sortpatchrule></sortpatchconfig>"), "success");
        if (end == "kill")
            window.Tell(end);
        else
            EXPECT_EQ(window.Status(end), "success");
        EXPECT_EQ(Event("uibutton"), end == "requestok" ? "ok" : "cancel");
        EXPECT_EQ(Status("uiend"), "success");
        const std::string rules = Send("get", "<id>sortpatchconfig</id>");
        EXPECT_TRUE(Has(rules, "<sortmgrid>0<"));
        EXPECT_FALSE(Has(rules, "<sortmgrid>1<"));
    }
}

TEST_F(Channel, CancelsASlowPreview)
{
    Show("pause 60000\nsheet\n");
    const int preview = window.Tell("post <requestpreview></requestpreview>");
    window.Await("<dialogtype>scanning</dialogtype>");
    EXPECT_EQ(window.Status("requestscancancel"), "success");
    EXPECT_EQ(Element(window.Reply(preview), "status"), "success");
    module.SetScript(kChannelSheet);
    EXPECT_TRUE(Has(Preview(), "<imagefilename>"));
}

TEST_F(Channel, ScansForTheFrontEndAlsoAfterTrouble)
{
    Show("answer scanbegin coveropen 1 1\n");
    const std::pair<const char*, const char*> cases[] = {
        {"paper 2400 2400\nsheet\npaperjam\n", "front1 rear1 paperjam"},
        {"sheet\n", "coveropen"},
        {kChannelSheet, "front1 rear1 endofoutput"},
    };
    for (const auto& [script, seen] : cases) {
        module.SetScript(script);
        EXPECT_EQ(window.Status("requestscan"), "success");
        EXPECT_EQ(window.Status("resetscanner"), "fail");
        EXPECT_EQ(window.Status("imageend"), "success");
        EXPECT_EQ(TakeAll(), seen);
        EXPECT_EQ(Status("scanend"), "success");
    }
    // The scan outlives the window, and its end gives the scanner back.
    EXPECT_EQ(window.Status("requestscan"), "success");
    window.Tell("kill");
    EXPECT_EQ(Event("uibutton"), "cancel");
    EXPECT_EQ(Status("uiend"), "success");
    EXPECT_EQ(TakeAll(), "front1 rear1 endofoutput");
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_EQ(Status("resourcebegin"), "success");
}

TEST_F(Channel, LetsBothSidesChangeSettingsAtOnce)
{
    Show();
    constexpr int kRounds = 30;
    int last = 0;
    for (int i = 0; i < kRounds; ++i) {
        last = window.Tell(std::string("post <setvalue><id>imageresolutionx</id><value>") + (i % 2 ? "100" : "150") +
                           "_dpi</value></setvalue>");
        EXPECT_EQ(Set("imageresolutionx", "300_dpi"), "success");
    }
    EXPECT_EQ(Element(window.Reply(last), "status"), "success");
}

TEST_F(Channel, FailsToBeginWithoutAWorkingProgram)
{
    Open(kChannelSheet);
    EXPECT_EQ(window.Begin("exit", "nosuch"), "badvalue");
    EXPECT_EQ(window.Begin("exit"), "fail");
    EXPECT_EQ(window.Begin("send <getallversions></getallversions>\nkill"), "fail");
    std::filesystem::remove(installation.Opt("/zor_pilvo/lib/pelmat"));
    EXPECT_EQ(window.Begin(), "notavailable");
    EXPECT_EQ(Status("uiend"), "invalidstate");
    EXPECT_EQ(RunScan(kChannelSheet), "front1 rear1 endofoutput");
    EXPECT_EQ(Status("resourcebegin"), "success");
}

TEST_F(Channel, CancelsOnceForALostProgram)
{
    Open(kChannelSheet);
    const std::string before = Current("imageresolutionx");
    const std::string preview = "send <requestpreview></requestpreview>\n";
    for (const std::string& end : {
             std::string("kill"),
             preview + "kill",
             preview + "send <imageend></imageend>\npost <setvalue><id>contrast</id><value>5</value></setvalue>\n"
                       "await yes,no\nkill",
             std::string("send <ecdocustombegin></ecdocustombegin>\nkill"),
             std::string("send <diagnosticbegin></diagnosticbegin>\nkill"),
             std::string("raw <task id='1' reply='0'></task>\\0"),
             std::string("raw <task bytes='5' id='1' reply='0'></task>\\0"),
             std::string("raw <task bytes='393217' id='1' reply='0'>"),
         }) {
        SCOPED_TRACE(end);
        ShowAgain();
        EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
        window.Tell(end);
        EXPECT_EQ(Event("uibutton"), "cancel");
        EXPECT_EQ(Status("uiend"), "success");
        EXPECT_FALSE(Has(Send("get", "<id>eventlist</id>"), "uibutton"));
        EXPECT_EQ(Current("imageresolutionx"), before);
        EXPECT_EQ(RunScan(kChannelSheet), "front1 rear1 endofoutput");
    }
}

TEST_F(Channel, ServesTheLastWordOfAProgramThatEnds)
{
    Show();
    window.Tell(
        "post <setvalue><id>imageresolutionx</id><value>150_dpi</value></setvalue>\npost <requestok></requestok>\nexit");
    EXPECT_EQ(Event("uibutton"), "ok");
    EXPECT_EQ(Current("imageresolutionx"), "150_dpi");
}

TEST_F(Channel, IsUnharmedByRubbish)
{
    Show();
    window.Tell("raw <task bytes='49' id='900' reply='0'><a></b></task\\0");
    window.Tell("raw <task bytes='34' reply='0'></task>\\0");
    EXPECT_EQ(Element(window.Reply(900), "status"), "fail");
    EXPECT_EQ(window.Status("getvalues", "<id>" + std::string(5000, 'x') + "</id>"), "success");
    int last = 0;
    for (int i = 0; i < 100; ++i)
        last = window.Tell("post <nosuch></nosuch><uivisible></uivisible>");
    EXPECT_EQ(Element(window.Reply(last, 0), "status"), "badcmd");
    EXPECT_EQ(Element(window.Reply(last, 1), "status"), "success");
}

TEST_F(Channel, EditsTheDropoutColorsOfImageProcessing)
{
    installation.AddProcessing();
    Show("inquiry feeder\n");
    EXPECT_TRUE(Has(window.Ask("<ecdocustombegin></ecdocustombegin>"), "<reportvalues>"));
    EXPECT_EQ(window.Status("ecdocustomnew", "<ecdo>Teal</ecdo>"), "success");
    EXPECT_TRUE(Has(window.Ask("<getecdocustom></getecdocustom>"), "Teal"));
    EXPECT_TRUE(Has(window.Ask("<ecdocustomend></ecdocustomend>"), "<reportvalues>"));
    EXPECT_TRUE(Has(module.Log(), "ziriv.ecdocustomnew"));
}

}  // namespace
