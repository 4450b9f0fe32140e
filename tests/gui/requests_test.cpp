// What the settings program's requests do: values, windows, profiles, stamps and the scanner's services.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <thread>

#include "tests/support/driver/frontend.h"
#include "tests/support/driver/window.h"

namespace {

using testing::Contains;
using testing::HasSubstr;
using testing::Not;

// Sends the settings program's requests to the driver and checks the status, the reply and what
// reached the scanner. Show opens a session with a scripted module, starts the window and
// registers its values; the lines handed to it can make the module refuse, delay or jam a task.
// Change and window.Set act as the program, while Set, Status and Of act as the front end, so a
// test can compare both views of one value. module.Tasks() also drops what it returns, hence the
// calls whose result is ignored.
class Requests : public testing::Test, protected OsTestFrontEnd {
protected:
    void Show(const std::string& script = "")
    {
        installation.AddProcessing(/*apart=*/false);
        Open("inquiry everything\npaper 2400 2400\nsheet\n" + script);
        ASSERT_EQ(window.Begin(), "success");
        window.RegisterAll();
    }

    // The content goes in as it is, without escaping, so that tags can be nested and several
    // entries can be joined.
    static std::string Tag(const std::string& name, const std::string& content = "")
    {
        return "<" + name + ">" + content + "</" + name + ">";
    }
    static std::string Listed(const std::string& id, const std::string& windowtag, const std::string& value)
    {
        return Tag("id", id) + Tag("windowtag", windowtag) + Tag("value", value);
    }
    static std::string Named(const std::string& name) { return Tag("id", "profile") + Tag("text", name); }
    // Asks through the front end, not the window, so it shows the value for that windowtag,
    // whichever one the window has chosen.
    static std::string Of(const std::string& id, const std::string& windowtag)
    {
        return Element(Send("get", Tag("id", id) + Tag("windowtag", windowtag)), "valuecurrent");
    }
    std::string Change(const std::string& id, const std::string& value) { return Element(window.Set(id, value), "status"); }
    std::string Firmware() const
    {
        // The announced size of 8 is the length of the text written here, so the two have to
        // change together.
        OsTestInstallation::Write(installation.Var("/firmware"), "firmware");
        return Tag("datafile", Tag("filename", installation.Var("/firmware")) + Tag("datasize", "8"));
    }

    OsTestWindow window{installation};
};

TEST_F(Requests, EachOneIsAnswered)
{
    Show();
    const std::string package = Tag("id", "profilelist") + Tag("filename", installation.Var("/package"));
    const std::string color = Tag("ecdo", "Ink");
    // The cases share one session and lean on their order: Mine is created, renamed to Ours,
    // exported, destroyed and found again after the import. contrast is set to 1 under
    // updatesuspend, and updateresume then reports it. Services are begun before they are run or
    // ended. A part that is left empty matches any reply, since an empty text is found at once.
    const struct {
        std::string request, arguments = "", part = "", status = "success";
        bool box = false;  // a message box is to be answered
    } cases[] = {
        {"uiready"},
        {"uivisible"},
        {"register", Tag("id", "contrast") + Tag("id", "magnificationfrontx") + Tag("id", "windowtag")},
        {"get", Tag("id", "nosuch"), "<reportundefines><id>nosuch</id>"},
        {"getregistered", "", "<reportprofilesdirectory>"},
        {"getvaluesregistered", "", "<reportaccesses>"},
        {"getvalues", Tag("id", "contrast"), "<id>contrast</id><value>0</value>"},
        {"getlabels", Tag("id", "autocolorlearn_paperjam"), "Colors not learned, paper jam"},
        {"getallcamerawindowvalues", Tag("id", "contrast"), "<cameratype>rear</cameratype>"},
        {"reportversionuser", Tag("version", "1.0")},
        {"getallversions", "", "<firmwareadf>"},
        {"querysupport", "", "<profilemax>"},
        {"updatesuspend"},
        {"set", Tag("id", "contrast") + Tag("value", "1")},
        {"updateresume", "", "<id>contrast</id><value>1</value>"},
        {"setvalue", Tag("id", "contrast") + Tag("value", "2"), "<id>contrast</id><value>2</value>"},
        {"setvaluelist", Listed("contrast", "frontbitonal_00", "3"), "<id>contrast</id><value>3</value>"},
        {"create", Named("Mine"), "Mine"},
        {"rename", Named("Ours"), "Ours"},
        {"export", package},
        {"destroy", Named(""), "<reportprofilesdirectory>"},
        {"import", package, "Ours"},
        {"reset", Tag("id", "profilelist"), "<reportprofilesdirectory>"},
        {"windowadd", "", "", "fail"},  // the models have one window
        {"windowdelete"},
        {"sortmgrsend", Tag("sortmgrget"), "<sortmgrreporttype>completelist<"},
        {"sortmgrsend", Tag("nosuch"), "", "fail"},
        {"stamptextremember"},
        {"stamptextrestore"},
        {"stampgraphicadd", "", "", "fail"},
        {"stampgraphicdelete", Tag("stampgraphicfilename", "gone.png")},
        {"calibratebegin"},
        {"calibrateend"},
        {"calibratereset", "", "<id>magnificationfrontx</id>"},
        {"setvalue", Tag("id", "calibrationtype") + Tag("value", "lcdcontrast")},
        {"calibratebegin", "", "", "success", true},
        {"calibraterun"},
        {"calibrateend"},
        {"diagnosticbegin", "", "<reportaccesses>"},
        {"diagnosticrun", Tag("id", "diagcoolingfan") + Tag("value", "on")},
        {"diagnosticend", "", "<reportaccesses>"},
        {"downloadbegin", Firmware()},
        {"downloadrun"},
        {"downloadend"},
        {"clearlog", Tag("logtype", "activity")},
        {"clearlog", Tag("type", "activity"), "", "fail"},
        {"getlogdirectory", "", installation.Var()},
        {"resetscanner"},
        {"passthroughziriv", Tag("getversion"), "<versionnumber>"},
        {"setdebug", Tag("logging", "<![CDATA[a<b]]>") + Tag("logginglevel", "3"),
         "<![CDATA[a<b]]></logging><logginglevel>3<"},
        {"setsimulation", Tag("simulation", "once") + Tag("slow", "yes"), "<slow>yes</slow></reportsimulation>"},
        {"querysimulation", "", "<reportsimulation><simulation>false<"},
        {"ecdocustombegin"},
        {"getecdo", "", "<reportecdo>"},
        {"ecdocustomnew", color},
        {"ecdocustomsettingssingle", color},
        {"ecdocustomsettingsmultiple", color},
        {"ecdocustomsave", color},
        {"ecdocustomreset", color},
        {"ecdocustomexport", color},
        {"ecdocustomimport", color},
        {"ecdocustomrename", color + Tag("text", "Pen")},
        {"getecdocustom", "", "Pen"},
        {"ecdocustomdelete", Tag("ecdo", "Pen")},
        {"ecdocustomlearnvariability", "", "", "success", true},
        {"ecdocustomend"},
        {"autocolorlearn", "", "", "success", true},
        {"messagecleared", Tag("button", "ok")},
        {"dialogcleared", Tag("dialogtype", "scanning") + Tag("button", "ok")},
        {"requestpreview", "", "<reportimage>"},
        {"imageend"},
        {"requestpreviewcancel"},
        {"requestscancancel"},
        {"requestok"},
        {"requestcancel"},
        {"requestscan"},
    };
    for (const auto& one : cases) {
        const int id = window.Tell("post " + Tag(one.request, one.arguments));
        // The box holds the reply to the posted request back. Waiting for the reply to the answer
        // itself makes sure that ok has been given before the request's own reply is read.
        if (one.box)
            window.Reply(window.Tell("answer ok"));
        const std::string reply = window.Reply(id);
        // An unanswered request stops the test here, as later cases build on earlier ones.
        ASSERT_NE(reply, "") << one.request;
        EXPECT_EQ(Element(reply, "status"), one.status) << one.request;
        EXPECT_NE(reply.find(one.part), reply.npos) << one.request << ": " << reply.substr(0, 1000);
    }
}

TEST_F(Requests, SetsAValueForEverythingThatIsLinked)
{
    Show();
    ASSERT_EQ(Change("windowtag", "rearbitonal_00"), "success");
    EXPECT_THAT(window.Set("contrast", "7"), HasSubstr("<id>contrast</id><value>7</value>"));
    for (const char* const windowtag : {"frontbitonal_00", "rearbitonal_00"})
        EXPECT_EQ(Of("contrast", windowtag), "7") << windowtag;
    // Not a number, out of range, too big for 32 bits and too long. 4294967297 is 2 to the power
    // of 32 plus 1, and would pass as 1 if its upper bits were cut off.
    for (const std::string& bad :
         {std::string("12x"), std::string("99999"), std::string("4294967297"), std::string(2000, '0')}) {
        const std::string reply = window.Set("contrast", bad);
        EXPECT_EQ(Element(reply, "status"), "badvalue") << bad;
        EXPECT_EQ(Element(reply, "value"), "7") << bad;
    }
    // An unknown name is no error here: the request succeeds and lists the name as undefined.
    EXPECT_THAT(window.Set("nosuch", "1"), HasSubstr("success</status></reportstatus><reportundefines><id>nosuch</id>"));

    // A list that is chosen on the rear is not overwritten by the front's.
    ASSERT_EQ(Change("barcodeenable", "true"), "success");
    const std::string codes = Tag("value", "code128") + Tag("value", "codabar");
    const auto choose = [&](const std::string& list) {
        return window.Status("setvalue", Tag("id", "barcodetype") + Tag("value", "code128") + Tag("enum", list));
    };
    EXPECT_EQ(choose(codes), "success");
    // Neither an unknown nor an empty list may touch the two codes chosen before.
    EXPECT_EQ(choose(Tag("value", "nosuch")), "fail");
    EXPECT_EQ(choose(""), "fail");
    EXPECT_EQ(Element(window.Ask(Tag("getvalues", Tag("id", "barcodetype"))), "enum"), codes);

    ASSERT_EQ(Change("sidesdifferent", "true"), "success");
    EXPECT_EQ(Change("contrast", "9"), "success");
    // With the sides apart only the chosen rear takes the 9, which gives 7 and 9. Linking them
    // again brings the rear back to the front's 7.
    EXPECT_EQ(Of("contrast", "frontbitonal_00") + Of("contrast", "rearbitonal_00"), "79");
    EXPECT_THAT(window.Set("sidesdifferent", "false"), HasSubstr("<id>contrast</id><value>7</value>"));
}

TEST_F(Requests, AFrameFixesTheCroppingUnlessItIsRefused)
{
    Show();
    ASSERT_EQ(Change("imagecroppingmode", "automatic"), "success");
    // The largest signed 32-bit number. A refused width must leave the cropping automatic; the
    // accepted 2400 then turns it to fixed for the four linked tags.
    EXPECT_EQ(Change("imagewidth", "2147483647"), "badvalue");
    EXPECT_EQ(window.Value("croppingmode"), "automatic");
    EXPECT_EQ(Change("imagewidth", "2400"), "success");
    for (const char* const linked : {"frontcolor_00", "rearcolor_00", "frontbitonal_00", "rearbitonal_00"})
        EXPECT_EQ(Of("imagecroppingmode", linked) + Of("imagewidth", linked), "fixed2400") << linked;
    EXPECT_FALSE(installation.IsLogged("There is different value"));
}

TEST_F(Requests, AChangeIsToldThoughTheFrontEndCameBetween)
{
    Show();
    ASSERT_EQ(Change("previewmode", "true"), "success");
    const int id = window.Tell("post " + Tag("setvalue", Tag("id", "stamptext") + Tag("value", "on")));
    // The setting waits for its answer here. The front end's change in the meantime must not
    // swallow the report of what stamptext altered, even though the question is answered with no.
    window.Await("<buttons>yes,no</buttons>");
    EXPECT_EQ(Set("contrast", "2"), "success");
    window.Tell("answer no");
    EXPECT_THAT(window.Reply(id), HasSubstr("<id>stampcount</id><access>readwrite</access>"));
}

TEST_F(Requests, AListIsSetWholeOrNotAtAll)
{
    Show();
    const std::string good = Listed("contrast", "rearbitonal_00", "5");
    // Each bad entry stands behind a good one for the rear that would set both sides to 5 on its
    // own. The front still being 0 proves that the good one wasn't applied either. 4294967299 is 2
    // to the power of 32 plus 3, and would become a valid 3 if cut to 32 bits.
    for (const std::string& bad : {Tag("id", "contrast") + Tag("value", "6"), Listed("nosuch", "frontbitonal_00", "1"),
                                   Listed("contrast", "nosuch", "1"), Listed("contrast", "frontbitonal_00", "99999"),
                                   Listed("contrast", "frontbitonal_00", "4294967299")}) {
        EXPECT_EQ(window.Status("setvaluelist", good + bad), "fail") << bad;
        EXPECT_EQ(Of("contrast", "frontbitonal_00"), "0") << bad;
    }
    EXPECT_EQ(window.Status("setvaluelist", good), "success");
    EXPECT_EQ(Of("contrast", "frontbitonal_00") + Of("contrast", "rearbitonal_00"), "55");
    EXPECT_EQ(window.Status("setvaluelist", Listed("contrast", "frontbitonal_00", "6")), "success");
    const std::string inscanner = window.Value("magnificationfrontx");
    // Changed twice, so that going back a single step would end at 3; cancel must return to the
    // value from before the first change.
    EXPECT_EQ(Change("magnificationfrontx", "3") + Change("magnificationfrontx", "4"), "successsuccess");
    EXPECT_EQ(window.Status("requestcancel"), "success");
    EXPECT_EQ(Of("contrast", "frontbitonal_00"), "0");
    EXPECT_EQ(window.Value("magnificationfrontx"), inscanner);
    EXPECT_EQ(Element(Send("get", Tag("id", "profileitem")), "profilestate"), "current");
}

TEST_F(Requests, AValueThatTheScannerRefusesStaysAsItWas)
{
    // setconfig is refused each time, diagnosticrun just once, which is what the trailing 1 does.
    Show("answer setconfig busy\nanswer diagnosticrun busy 1\n");
    const std::pair<const char*, const char*> cases[] = {
        {"magnificationfrontx", "3"}, {"meterpagecount", "7"}, {"meterpower", "0"}, {"serialnumber", "87654321"}};
    for (const auto& [id, value] : cases) {
        const std::string before = window.Value(id);
        const std::string reply = window.Set(id, value);
        // The reply carries the refusal together with the old value, so the window learns what
        // still holds.
        EXPECT_EQ(Element(reply, "status") + Element(reply, "value"), "badvalue" + before) << id;
        EXPECT_EQ(window.Status("setvaluelist", Listed(id, "frontcolor_00", value)), "fail") << id;
    }
    ASSERT_EQ(window.Status("diagnosticbegin"), "success");
    EXPECT_EQ(Change("diagcoolingfan", "on"), "badvalue");
    // Clears the refused attempt, so the diagnosticrun found below belongs to the second one.
    module.Tasks();
    EXPECT_EQ(Change("diagcoolingfan", "on"), "success");
    EXPECT_THAT(module.Tasks(), Contains("diagnosticrun"));
}

TEST_F(Requests, AServiceThatIsRefusedFailsAndWorksTheNextTime)
{
    // The order counts: a diagnostic or a download is run only after its begin. The script is
    // built from the same table, so each service is busy once and works when repeated.
    const std::pair<std::string, std::string> cases[] = {
        {"calibratereset", ""},
        {"diagnosticbegin", ""},
        {"diagnosticrun", Tag("id", "diagcoolingfan") + Tag("value", "on")},
        {"downloadbegin", Firmware()},
        {"downloadrun", ""},
        {"downloadend", ""},
        {"clearlog", Tag("logtype", "activity")},
    };
    std::string script;
    for (const auto& one : cases)
        script += "answer " + one.first + " busy 1\n";
    // clearlog is busy first and succeeds when repeated; this failure comes third. resetscanner
    // meets it, and its message says that the log could not be cleared.
    Show(script + "answer clearlog fail 1 1\n");
    for (const auto& [request, arguments] : cases) {
        EXPECT_EQ(window.Status(request, arguments), "fail") << request;
        EXPECT_EQ(window.Status(request, arguments), "success") << request;
    }
    EXPECT_EQ(window.Status("resetscanner"), "fail");
    EXPECT_THAT(window.Await("<message>21</message>"), HasSubstr("The log could not be cleared"));
    window.Tell("answer ok");
    EXPECT_EQ(window.Status("resetscanner"), "success");
}

TEST_F(Requests, AdmitThatTheScannerHasGone)
{
    Show("disconnected\n");
    EXPECT_EQ(window.Status("autocolorlearn"), "fail");
    window.Tell("answer ok");
    window.Await("<message>6</message>");
    // contrast can be set without a scanner; the three values below need one and are refused.
    EXPECT_EQ(Change("contrast", "1"), "success");
    for (const char* const id : {"serialnumber", "meterpower", "magnificationfrontx"})
        EXPECT_EQ(Change(id, "1"), "badvalue") << id;
    EXPECT_EQ(window.Status("resetscanner"), "fail");
    window.Await("<message>21</message><text><![CDATA[disconnected]]>");
}

TEST_F(Requests, LeaveTheScannerAloneDuringAScan)
{
    Show();
    ASSERT_EQ(Status("scanbegin"), "success");
    // The images are all taken, yet the scan stays open until scanend, and so the refusals below
    // still apply.
    ASSERT_EQ(TakeAll(), "front1 rear1 endofoutput");
    module.Tasks();
    for (const char* const request : {"autocolorlearn", "calibratebegin", "calibrateend", "clearlog", "diagnosticbegin",
                                      "downloadrun", "passthroughziriv", "resetscanner", "setvalue"})
        EXPECT_EQ(window.Status(request, Tag("logtype", "activity")), "fail") << request;
    // What needs no scanner still works: the serial number is listed, and only the log's report is
    // left out.
    EXPECT_THAT(window.Ask(Tag("getregistered")),
                testing::AllOf(HasSubstr("<id>serialnumber</id>"), Not(HasSubstr("<reportlog>"))));
    EXPECT_EQ(window.Status("getvalues", Tag("id", "feederloaded")), "success");
    EXPECT_EQ(window.Status("export", Tag("id", "qvlog") + Tag("filename", installation.Var("/logs"))), "success");
    // None of the requests above, refused or served, may have reached the scanner.
    EXPECT_THAT(module.Tasks(), testing::IsEmpty());
    EXPECT_EQ(Status("scanend"), "success");
}

TEST_F(Requests, TellWhereTheChosenLogIs)
{
    Show();
    for (const auto& [type, part] : {std::pair{"activity", "Pages"}, {"about", "firmware"}}) {
        const std::string reply = window.Set("logtype", type);
        const std::string text = OsTestInstallation::Read(Element(reply, "logfilename"));
        // Type and size are joined to check both at once: a log of 1234 bytes must give
        // activity1234.
        EXPECT_EQ(Element(reply, "logtype") + Element(reply, "totalbytes"), type + std::to_string(text.size()));
        EXPECT_THAT(text, HasSubstr(part));
    }
}

TEST_F(Requests, KeepsProfilesAndTellsWhatItCannotDo)
{
    Show();
    // 4 goes into the profile Mine, then 5 replaces it in the window, so that choosing Mine must
    // bring the 4 back.
    EXPECT_EQ(Change("contrast", "4"), "success");
    EXPECT_EQ(window.Status("create", Named("Mine")), "success");
    EXPECT_EQ(window.Status("create", Named("Color")), "badvalue");
    // This name holds the characters that end a CDATA section, which is how replies wrap texts. Of
    // its neighbours, Color is taken already and 2000 letters are too many.
    EXPECT_EQ(window.Status("create", Named("a]]>b")), "badvalue");
    EXPECT_EQ(window.Status("rename", Named(std::string(2000, 'x'))), "badvalue");
    EXPECT_EQ(window.Status("destroy", Tag("id", "other")), "fail");
    EXPECT_EQ(Change("contrast", "5"), "success");
    EXPECT_THAT(window.Set("profile", "Mine"), HasSubstr("<id>contrast</id><value>4</value>"));

    for (const std::string& request : {Tag("setvalue", Tag("id", "profile") + Tag("value", "Nobody's")),
                                       Tag("import", Tag("id", "profilelist") + Tag("filename", "/nonexistent"))}) {
        const int id = window.Tell("post " + request);
        EXPECT_EQ(Element(window.Reply(id), "status"), "fail") << request;
        // Besides the failed status, the same request brings the list of profiles.
        EXPECT_THAT(window.Reply(id, 1), HasSubstr("<reportprofilesdirectory>")) << request;
    }
    EXPECT_EQ(window.Status("export", Tag("id", "qvlog") + Tag("filename", installation.Var("/logs.QVLOG"))), "success");
    EXPECT_TRUE(std::filesystem::exists(installation.Var("/logs.QVLOG.zip")));
    EXPECT_THAT(window.Ask(Tag("export", Tag("id", "qvlogprogress") + Tag("action", "status"))),
                HasSubstr("<reportqvlogprogress>"));
}

TEST_F(Requests, TakesAnEditOfTheStampTextBack)
{
    Show();
    ASSERT_EQ(Change("stamptext", "on"), "success");
    EXPECT_EQ(window.Status("stamptextrestore"), "success");
    EXPECT_NE(window.Value("stamptextdateformat"), "");
    EXPECT_EQ(window.Status("stamptextremember"), "success");
    // Remembered a moment ago and unchanged since, the texts give nothing to report. Once paid has
    // been entered, restoring reports that field with its earlier content.
    EXPECT_THAT(window.Ask(Tag("stamptextrestore")), Not(HasSubstr("<reportvalues>")));
    EXPECT_EQ(Change("stamptextmessage3", "paid"), "success");
    EXPECT_EQ(window.Value("stamptextmessage3"), "paid");
    EXPECT_THAT(window.Ask(Tag("stamptextrestore")), HasSubstr("<id>stamptextmessage3</id><value><![CDATA[]]></value>"));
}

TEST_F(Requests, CancelGoesBackToTheSameStampGraphic)
{
    Show();
    const auto add = [&](const std::string& name) {
        const std::string file = installation.Var("/" + name);
        // The length is passed because the content has zero bytes, at which a plain C string would
        // end.
        OsTestInstallation::Write(file, std::string("\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\1\0\0\0\1", 24));
        return window.Ask(Tag("stampgraphicadd", Tag("stampgraphicfilename", file)));
    };
    const std::string early = Element(add("early.png"), "reportenum");
    EXPECT_THAT(early, HasSubstr("/early.png</value>")) << "while none is stamped";
    // Cuts the full path out of the list, as only its end is known here: end is the closing tag
    // behind the name, and begin lies just after the last bracket before it.
    const size_t end = early.find("</value>", early.find("/early.png"));
    const size_t begin = early.rfind('>', end) + 1;
    const std::string path = early.substr(begin, end - begin);
    ASSERT_EQ(Change("stampgraphic", "on"), "success");
    EXPECT_EQ(Change("stampgraphicfilename", path), "success");
    window.Ask(Tag("stampgraphicdelete", Tag("stampgraphicfilename", path)));
    // Deleting the chosen graphic must move the choice to another one; neither the deleted path
    // nor an empty one may remain.
    EXPECT_THAT(window.Value("stampgraphicfilename"), Not(testing::AnyOf(path, "")));
    EXPECT_EQ(Element(add("a]]>b.png"), "status"), "fail");
    const std::string offered = Element(add("paid.png"), "reportenum");
    EXPECT_THAT(offered, HasSubstr("/paid.png</value>"));
    const std::string paid = window.Value("stampgraphicfilename");
    EXPECT_THAT(paid, testing::EndsWith("/paid.png"));

    // The installed graphics stand before the user's, which moves up.
    ASSERT_EQ(Status("uiend"), "success");
    // A new window starts here, so cancel returns to paid and not to the state at the test's
    // start.
    ASSERT_EQ(window.Begin(), "success");
    window.RegisterAll();
    const std::string first = Element(offered, "value");
    // Deleting the first entry shifts the places of the later ones. Cancel must come back to the
    // same path, not to whatever stands at the old place.
    EXPECT_THAT(window.Ask(Tag("stampgraphicdelete", Tag("stampgraphicfilename", first))), Not(HasSubstr(first)));
    EXPECT_EQ(window.Status("requestcancel"), "success");
    EXPECT_EQ(window.Value("stampgraphicfilename"), paid);
}

TEST_F(Requests, ShowsACalibrationAndAdmitsARefusal)
{
    // The first begin is refused, a run takes 1000, and the second run meets a paper jam.
    Show("answer calibratebegin busy 1\ntakes calibraterun 1000\nanswer calibraterun paperjam 1 1\n");
    EXPECT_EQ(window.Status("calibratebegin"), "fail");
    ASSERT_EQ(Change("calibrationtype", "magnification"), "success");
    EXPECT_EQ(window.Status("calibratebegin"), "success");
    // While the window calibrates, the scanner is busy for the front end.
    for (const char* const command : {"scanbegin", "resetscanner"})
        EXPECT_EQ(Status(command), "busy") << "the front end's";
    window.Await("<dialogtype>calibrate</dialogtype><message>17</message>");
    // Sent while the run is still under way, and it must report the magnification all the same. In
    // the second round the jam makes calibrateend fail.
    EXPECT_THAT(window.Ask(Tag("calibrateend")), HasSubstr("<id>magnificationfrontx</id>"));
    EXPECT_THAT(module.Tasks(), Contains("calibraterun"));

    window.Status("calibratebegin");
    EXPECT_EQ(window.Status("calibrateend"), "fail");
}

TEST_F(Requests, EndsTheServicesThatWereLeftOpen)
{
    Show();
    EXPECT_EQ(window.Status("diagnosticbegin"), "success");
    EXPECT_EQ(window.Status("diagnosticbegin"), "success");
    EXPECT_EQ(window.Status("downloadbegin", Firmware()), "success");
    module.Tasks();
    window.Tell("kill");
    EXPECT_EQ(Status("uiend"), "success");
    // The killed program ended neither service, so closing the window must do it; the scan that
    // follows shows that the scanner is usable again.
    EXPECT_THAT(module.Tasks(), testing::IsSupersetOf({"diagnosticend", "downloadend"}));
    EXPECT_THAT(RunScan("inquiry everything\npaper 2400 2400\nsheet\n"), HasSubstr("front1"));
}

}  // namespace
