// The settings window as a front end and a settings program meet it: buttons, previews, scans and rubbish.

#include "tests/gui/channel.h"

#include "db/core/db_lookup2.h"
#include "tests/support/driver/settings.h"
#include "tests/support/driver/sortrules.h"

namespace {

TEST_F(Channel, OkKeepsTheChangesAndCancelTakesThemBack)
{
    Show();
    // While the window is open, the front end can neither open a second one nor give the scanner
    // back.
    EXPECT_EQ(Status("uibegin", "<mode>scan</mode>"), "invalidstate");
    EXPECT_EQ(Status("resourceend"), "invalidstate");
    EXPECT_TRUE(Has(window.Ask("<getregistered></getregistered>"), "<reportenum><id>imageresolutionx</id>"));
    EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
    // A refused value must leave the accepted one in place, and setting that one once more is no
    // error.
    EXPECT_EQ(Change("imageresolutionx", "151_dpi"), "badvalue");
    EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
    EXPECT_EQ(window.Status("requestok"), "success");
    EXPECT_EQ(Event("uibutton"), "ok");
    EXPECT_EQ(Status("uiend"), "success");
    // Read from the images of a real scan, which shows that the value reached the scanner and not
    // just the settings.
    EXPECT_EQ(ScannedResolution(), "150_dpi");

    ShowAgain();
    EXPECT_EQ(Change("imageresolutionx", "100_dpi"), "success");
    // Cancel also takes back what the front end itself set while the window was open: 100 from the
    // window and 300 from here both give way to the 150 that the former OK kept.
    EXPECT_EQ(Status("setmany", "<id>imageresolutionx</id><value>300_dpi</value>"), "success");
    // Reply 0 is what the window is told without having asked.
    EXPECT_TRUE(Has(window.Reply(0), "<id>imageresolutionx</id><value>300_dpi</value>"));
    EXPECT_EQ(window.Status("requestcancel"), "success");
    EXPECT_EQ(Event("uibutton"), "cancel");
    EXPECT_EQ(Status("uiend"), "success");
    EXPECT_EQ(Status("resourcebegin"), "success");  // the scanner was given back
    EXPECT_EQ(ScannedResolution(), "150_dpi");
}

// Whatever the window changed, a wrong value and the editor of dropout colours among it.
TEST_F(Channel, CancelLeavesNoTraceAndOkKeepsEverything)
{
    Open("inquiry everything\n");
    OsTestSettings settings;
    // Cancel therefore has to return to the state at the window's opening, not to the last saved
    // profile.
    ASSERT_EQ(Set("contrast", "7"), "success");  // isn't saved
    // The second cancel starts from what the first one restored, so a restoration that only looks
    // complete would show there.
    for (const std::string button : {"cancel", "cancel", "ok"}) {
        const std::string before = settings.Report();
        ShowAgain();
        for (int changes = 0; changes < 40; ++changes) {
            const OsTestSettings::Setting& setting = settings.DrawSetting();
            // The answer is ignored, since some of the drawn values are meant to be refused.
            Change(setting.lookup->lexicon, settings.DrawValue(setting));
        }
        const std::string changed = settings.Report();
        // If nothing had changed, the comparison at the end of the round would prove nothing.
        EXPECT_NE(changed, before);
        // Opening and closing the editor without an edit must leave the changed settings as they
        // are.
        window.Ask("<ecdocustombegin></ecdocustombegin>");
        window.Ask("<ecdocustomend></ecdocustomend>");
        EXPECT_EQ(settings.Difference(changed, settings.Report()), "");
        EXPECT_EQ(window.Status("request" + button), "success");
        EXPECT_EQ(Event("uibutton"), button);
        EXPECT_EQ(Status("uiend"), "success");
        EXPECT_EQ(settings.Difference(button == "ok" ? changed : before, settings.Report()), "");
    }
}

TEST_F(Channel, OkTakesChangesOfALockedProfileBack)
{
    Configure("ForceProfileConfig=0x28");
    Show();
    const std::string before = Current("imageresolutionx");
    EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
    // The scan already takes the change back: the answer brings the window a new list of profiles,
    // and the images report the resolution from before.
    EXPECT_TRUE(Has(window.Ask("<requestscan></requestscan>"), "<reportprofilelist>"));
    EXPECT_EQ(Event("imageavailable"), "");
    EXPECT_EQ(TakeAll([&](const std::string& image) { EXPECT_EQ(Element(image, "imageresolutionx"), before); }), kScanned);
    EXPECT_EQ(Status("scanend"), "success");

    EXPECT_EQ(Change("imageresolutionx", "150_dpi"), "success");
    EXPECT_EQ(window.Status("requestok"), "success");
    // The window's OK succeeds, but the front end hears of a cancel, because none of the changes
    // was kept.
    EXPECT_EQ(Event("uibutton"), "cancel");
    EXPECT_EQ(Current("imageresolutionx"), before);
}

TEST_F(Channel, CancelCountsAsOkOnlyInTheWindowThatChangedTheProfiles)
{
    Open(kSheet);
    EXPECT_EQ(Set("profile", "Black and white"), "success");
    // The renaming comes first, so the second window shows that its mark on the former one is
    // gone. Only the first round sends the rename, since the condition below stops at !renames in
    // the second.
    for (const bool renames : {true, false}) {
        ShowAgain();
        EXPECT_TRUE(!renames || window.Status("rename", "<id>profile</id><text>Mine</text>") == "success");
        EXPECT_EQ(window.Status("requestcancel"), "success");
        EXPECT_EQ(Event("uibutton"), renames ? "ok" : "cancel");
        EndWindow();
        EXPECT_EQ(Element(Send("get", "<id>profileitem</id>"), "profilestate"), "current");
    }
}

TEST_F(Channel, OkIsPressedAgainAfterABusyScanner)
{
    Show("answer setupbegin disconnected 1\nanswer resourcebegin busy 1 1\n");
    EXPECT_EQ(window.Status("requestok"), "success");
    window.Await("<dialogtype>message</dialogtype><message>21</message>");
    // An OK that fails must not reach the front end. The window stays open, and once the message
    // is answered the same button works.
    EXPECT_FALSE(Has(Events(), "uibutton"));
    window.Tell("answer ok");
    EXPECT_EQ(window.Status("requestok"), "success");
    EXPECT_EQ(Event("uibutton"), "ok");
}

TEST_F(Channel, ShowsTheProfileThatTheFrontEndChooses)
{
    Open(kSheet);
    EXPECT_EQ(Set("imageresolutionx", "150_dpi"), "success");
    EXPECT_EQ(Status("create", "<id>profile</id><text>Mine</text>"), "success");
    // Exported while Mine holds 150_dpi, so importing it is a second way to arrive at that
    // profile.
    const std::string file = Element(Send("get", "<id>datafile</id><value>profileall</value>"), "reportdatafile");
    for (const std::string& arguments :
         {std::string("<id>profile</id><value>Mine</value>"), "<id>datafile</id><value>profileall</value>" + file}) {
        ShowAgain();
        // Moves the window away from 150_dpi first; otherwise the value it is told below could be
        // one it already had.
        EXPECT_EQ(Change("imageresolutionx", "100_dpi"), "success");
        EXPECT_EQ(Status("set", arguments), "success");
        const std::string told = window.Reply(0);
        EXPECT_TRUE(Has(Element(told, "reportvalues"), "<id>imageresolutionx</id><value>150_dpi</value>")) << arguments;
        EXPECT_TRUE(Has(told, "Mine")) << arguments;
        EndWindow();
    }
}

TEST_F(Channel, ShowsTheImageThatTheFrontEndChooses)
{
    Open("inquiry everything\nsheet\n");
    // Changes only the image that is current now. The one chosen below still has 200_dpi, and the
    // window has to be told that value instead of 300.
    EXPECT_EQ(Set("imageresolutionx", "300_dpi"), "success");
    ShowAgain();
    EXPECT_EQ(Set("windowtag", "frontbitonal_00"), "success");
    const std::string told = window.Reply(0);
    EXPECT_TRUE(Has(Element(told, "reportvalues"), "<id>imageresolutionx</id><value>200_dpi</value>"));
    EndWindow();
}

TEST_F(Channel, AnswersQuestionsInWellFormedDocuments)
{
    Show("inquiry everything\n");
    // Each request stands with a part that its answer must contain. Unknown ids come back as
    // undefined, a name with markup in it stays wrapped, XRESOLUTION is answered under the name
    // imageresolutionx, and a command in capitals is unknown.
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
    // An XML document has exactly one root element, so the collected answers get a common one and
    // a single run of xmllint checks them together.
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

    // Tell doesn't wait for the answer but returns the request's number. That is needed here, as
    // the answer only comes once the question in the box has been settled.
    const int change = window.Tell("post <setvalue><id>contrast</id><value>5</value></setvalue>");
    window.Await("<buttons>yes,no</buttons>");
    // An open question in the window must not hold up the front end.
    EXPECT_EQ(Status("get", "<id>papersource</id>"), "success");  // while the box is open
    window.Tell("answer yes");
    EXPECT_TRUE(Has(window.Reply(change), "<imagefilename>"));
    EXPECT_EQ(window.Status("imageend"), "success");

    // Without the refresh the old image no longer fits the settings, so the window is told of an
    // empty one.
    window.Tell("post <setvalue><id>contrast</id><value>6</value></setvalue>\nanswer no");
    window.Await("<imagesize>0</imagesize>");
}

TEST_F(Channel, SortingRulesStayOnlyAfterOk)
{
    Open("inquiry everything\n");
    const auto edit = [&](const std::string& command, const std::string& rules) {
        return window.Status("sortmgrsend", OsTestTag(command, rules));
    };
    // OK comes first, so that the two windows given up after it have a kept rule to fall back to.
    // A killed window counts as cancelled.
    for (const std::string end : {"requestok", "requestcancel", "kill"}) {
        SCOPED_TRACE(end);
        ShowAgain();
        EXPECT_EQ(edit("sortmgrset", OsTestPatchRules(13)), "badvalue");
        // One rule is kept by OK, and three are set in the windows that are given up. An id 1 in
        // the list below would thus come from a window whose rules should be gone.
        EXPECT_EQ(edit("sortmgrset", OsTestPatchRules(end == "requestok" ? 1 : 3)), "success");
        // Begins to add a rule and doesn't finish, so each window closes in the middle of an edit.
        EXPECT_EQ(edit("sortmgraddbegin", "<sortpatchconfig><sortpatchrule></sortpatchrule></sortpatchconfig>"), "success");
        // A killed window answers nothing, so there is no status to wait for.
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
    // The pause stands before the sheet, so no image can arrive in time and only the cancel can
    // end the preview.
    Show("pause 60000\nsheet\n");
    const int preview = window.Tell("post <requestpreview></requestpreview>");
    // Without this wait the cancel might arrive before the preview has begun.
    window.Await("<dialogtype>scanning</dialogtype>");
    const auto since = Clock::now();
    EXPECT_EQ(window.Status("requestscancancel"), "success");
    // A cancelled preview isn't an error. It succeeds without an image, and the window is told of
    // an empty one.
    EXPECT_EQ(Element(window.Reply(preview), "status"), "success");
    EXPECT_TRUE(Within(1, since));
    window.Await("<imagesize>0</imagesize>");
    module.SetScript(kSheet);
    EXPECT_TRUE(Has(Preview(), "<imagefilename>"));
    EXPECT_EQ(window.Status("imageend"), "success");
    EXPECT_EQ(window.Status("requestscancancel"), "success");  // too late, and not meant for the next one
    EXPECT_TRUE(Has(Preview(), "<imagefilename>"));
}

// The user sees the image, but the scanner hasn't finished: he presses Preview again and changes a setting.
TEST_F(Channel, CancelReachesWhatWaitsBehindAPreview)
{
    // Here the pause follows the sheet: the image arrives while the scan behind it is still
    // running.
    Show(kSheet + std::string("pause 60000\n"));
    ASSERT_EQ(Change("previewupdate", "true"), "success");
    EXPECT_TRUE(Has(Preview(), "<imagefilename>"));
    // Tell returns the number of the last of the four requests. If that is 10, the loop below
    // checks 7 to 10, and each of them has to be answered although it was waiting behind the first
    // preview.
    const int change = window.Tell(
        "post <imageend></imageend>\npost <requestpreview></requestpreview>\npost <autocolorlearn></autocolorlearn>\n"
        "post <setvalue><id>contrast</id><value>5</value></setvalue>");
    const auto since = Clock::now();
    EXPECT_EQ(window.Status("requestscancancel"), "success");
    for (int request = change - 3; request <= change; ++request)
        EXPECT_EQ(Element(window.Reply(request), "status"), "success");
    EXPECT_TRUE(Within(1, since));
    // Cancel stops the scanning but not the change of the setting.
    EXPECT_EQ(Current("contrast"), "5");
    // Only the first preview reached the scanner; those that waited were dropped before they
    // began.
    EXPECT_EQ(std::ranges::count(module.Tasks(), "scanbegin"), 1);
}

// A preview whose image is still out is ended first, which takes its time.
TEST_F(Channel, CancelReachesWhatStillEndsAShownPreview)
{
    Show("takes scanend 500\n" + std::string(kSheet));
    for (const std::string next : {"requestpreview", "requestscan"}) {
        EXPECT_TRUE(Has(Preview(), "<imagefilename>"));
        // Drops the commands noted so far, or the preview's own scanbegin would be found in the
        // check below.
        module.Tasks();
        window.Tell("post " + OsTestTag(next, ""));
        // Now the former preview is being ended and the new request is waiting for it, which is
        // the moment that the cancel has to hit.
        EXPECT_TRUE(Soon([&] { return WasTold("scanend"); }));
        EXPECT_EQ(window.Status("requestscancancel"), "success");
        // Its answer shows that the cancelled request has been dealt with, so a scanbegin can no
        // longer be on its way.
        EXPECT_EQ(window.Status("querysupport"), "success");  // behind it
        EXPECT_FALSE(WasTold("scanbegin")) << next;
        EXPECT_EQ(Status("scanrequeststop"), "invalidstate");
    }
}

TEST_F(Channel, PreviewsTheShownSideAndAdmitsTrouble)
{
    Show("inquiry everything\nanswer setupbegin busy 1\n");
    EXPECT_EQ(Element(Preview(), "status"), "fail");
    module.SetScript("paperjam\n");
    EXPECT_EQ(Element(Preview(), "status"), "fail");
    window.Await("<imagesize>0</imagesize>");

    module.SetScript(kSheet);
    // The preview follows the side whose settings the window shows.
    EXPECT_EQ(Change("windowtag", "rearcolor_00"), "success");
    EXPECT_EQ(Element(Preview(), "cameratype"), "rear");
    // The colours wait while the image is out, whichever way it is given back.
    const int colors = window.Tell("post <getecdo></getecdo>");
    const int end = window.Tell("post <imageend></imageend>");
    EXPECT_EQ(Element(window.Reply(end), "status") + Element(window.Reply(colors), "status"), "successsuccess");
    Preview();
    EXPECT_EQ(window.Status("requestpreviewcancel"), "success");
    EXPECT_EQ(window.Status("getecdo"), "success");
    // Previews belong to the window; the front end isn't told of their images.
    EXPECT_FALSE(Has(Events(), "<event>imageavailable"));

    module.SetScript("disconnected\n");
    // The lost scanner is no failure of the preview. The front end learns of it through an event.
    EXPECT_EQ(Element(Preview(), "status"), "success");
    EXPECT_NE(Event("deviceoffline"), "no event");
}

class ChannelWithEmptyFeeder : public Channel, public testing::WithParamInterface<const char*> {};

TEST_P(ChannelWithEmptyFeeder, PreviewsFromTheFlatbed)
{
    module.AddFlatbed("zor_platen");
    // The parameter comes first in the script. The feeder is empty in both cases, but in one the
    // scanner lacks the means to tell, and the flatbed has to be used all the same.
    Show(GetParam() + std::string("accessory zor_platen\nsheets 0\n"));
    EXPECT_EQ(Set("papersource", "adfflatbed"), "success");
    EXPECT_EQ(Element(Preview(), "cameratype"), "flatbed");
    // The flatbed's clock is a day ahead, and stays so.
    const std::string log = module.Log();
    const auto sentto = [&](const std::string& device) {
        // Finds the last date sent to the device. The line break in front keeps the search for the
        // feeder, whose prefix is empty, from stopping at a line of the flatbed.
        return Element(log.substr(log.rfind("\n" + device + "setconfig <timedate>")), "timedate").substr(0, 10);
    };
    EXPECT_LT(sentto(""), sentto("flatbed."));

    EXPECT_EQ(window.Status("imageend"), "success");
    module.SwitchFlatbed(false);
    EXPECT_EQ(Element(Preview(), "status"), "fail");
}

INSTANTIATE_TEST_SUITE_P(, ChannelWithEmptyFeeder, testing::Values("lacks paperdetectable\n", ""));

TEST_F(Channel, StopsAScanThatIsStillBeingSetUp)
{
    Show("takes setupend 300\npause 60000\nsheet\n");
    EXPECT_EQ(window.Status("requestscancancel"), "success");  // too late for a former scan, and not meant for this one
    // The slow setupend gives the cancel time to arrive before the scan runs.
    window.Tell("send <requestscan></requestscan>\npost <requestscancancel></requestscancancel>");
    EXPECT_EQ(Event("imageavailable"), "");
    const std::string seen = TakeAll();
    // Both ends are right, depending on how far the scan had come. The front end is told of the
    // scan in either case, as it has to end it.
    EXPECT_TRUE(seen == "cancel" || seen == "endofoutput") << seen;
}

// The front end hears of each scan that it has to end, and of no other.
TEST_F(Channel, ScansForTheFrontEndAlsoAfterTrouble)
{
    Show(
        "answer scanbegin coveropen 1 1\nanswer setupbegin busy 1 2\nanswer setupbegin disconnected 1 2\n"
        "takes calibraterun 1000\n");
    // The window's request succeeds whatever happens to the scan. The trouble reaches the front
    // end as the last word of the images it takes.
    const auto scan = [&](const std::string& script, const std::string& seen) {
        SCOPED_TRACE(seen);
        module.SetScript(script);
        EXPECT_EQ(window.Status("requestscan"), "success");
        EXPECT_EQ(Event("imageavailable"), "");
        // While the front end still has a scan to end, the scanner can't be reset.
        EXPECT_EQ(window.Status("resetscanner"), "fail");
        EXPECT_EQ(window.Status("imageend"), "success");
        EXPECT_EQ(TakeAll(), seen);
        EXPECT_EQ(Status("scanend"), "success");
        EXPECT_FALSE(Has(Events(), "<event>imageavailable"));
    };
    EXPECT_EQ(window.Status("calibratebegin"), "success");
    // Calibration still holds the scanner here, so the scan is refused as busy.
    scan(kSheet, "busy");
    EXPECT_EQ(window.Status("calibrateend"), "success");
    scan("paper 2400 2400\nsheet\npaperjam\n", "front1 rear1 paperjam");
    scan("sheet\n", "coveropen");
    scan("sheet\n", "busy");
    scan("sheet\n", "disconnected");
    scan(kSheet + std::string("pause 100\nsheet\n"), "front1 rear1 front2 rear2 endofoutput");
    // The scan outlives the window, and its end gives the scanner back.
    module.SetScript(kSheet);
    EXPECT_EQ(window.Status("requestscan"), "success");
    window.Tell("kill");
    EXPECT_EQ(Event("uibutton"), "cancel");
    EXPECT_EQ(Status("uiend"), "success");
    EXPECT_EQ(TakeAll(), kScanned);
    EXPECT_EQ(Status("scanend"), "success");
    // Succeeds only if the end of the scan has released the scanner.
    EXPECT_EQ(Status("resourcebegin"), "success");
}

TEST_F(Channel, TellsOfItsScanAlsoAfterCancel)
{
    Show("lampswarming 1\n" + std::string(kSheet));
    EXPECT_EQ(window.Status("requestscan"), "success");
    EXPECT_EQ(window.Status("requestcancel"), "success");
    // Each event is handed out once, and the two may come in different answers, so the answers are
    // added up.
    std::string events;
    EXPECT_TRUE(Soon([&] {
        events += Events();
        return Has(events, "<event>uibutton") && Has(events, "<event>imageavailable");
    }));
    EXPECT_EQ(TakeAll(), kScanned);
}

TEST_F(Channel, TellsATwainApplicationOfImagesOncePerScan)
{
    module.SetScript(kSheet);
    ASSERT_EQ(Status("interfaceopen", "<callername>twain</callername>"), "success");
    ASSERT_EQ(Status("sessionbegin"), "success");
    // Two sheets with two sides each.
    EXPECT_EQ(Set("imagecount", "4"), "success");
    module.SetScript(kSheet + std::string("pause 200\nsheet\n"));
    ShowAgain();
    EXPECT_EQ(window.Status("requestscan"), "success");
    EXPECT_EQ(window.Status("uivisible"), "success");  // now the scan has begun
    EXPECT_EQ(Event("imageavailable"), "");
    EXPECT_EQ(TakeAll(), "front1 rear1 front2 rear2 endofoutput");
    // The second sheet follows after a pause but belongs to the same scan, so it isn't announced
    // again.
    EXPECT_FALSE(Has(Events(), "<event>imageavailable"));
}

TEST_F(Channel, LetsBothSidesChangeSettingsAtOnce)
{
    Show();
    constexpr int kRounds = 30;
    int last = 0;
    for (int i = 0; i < kRounds; ++i) {
        // Posted without waiting for the answer, so the window's change and the front end's
        // overlap. Even rounds send 150 and odd ones 100, which makes each of them a real change.
        last = window.Tell(std::string("post <setvalue><id>imageresolutionx</id><value>") + (i % 2 ? "100" : "150") +
                           "_dpi</value></setvalue>");
        EXPECT_EQ(Set("imageresolutionx", "300_dpi"), "success");
    }
    EXPECT_EQ(Element(window.Reply(last), "status"), "success");
    EXPECT_TRUE(Has(window.Reply(0), "<id>imageresolutionx</id><value>300_dpi</value>"));
}

TEST_F(Channel, IsUnharmedByRubbish)
{
    Show();
    // The 49 bytes are the exact length of the text, which lacks its last bracket and closes a
    // with b. The length is right, and only the content is broken.
    window.Tell("raw <task bytes='49' id='900' reply='0'><a></b></task\\0");
    // Has a correct length too, but no id to answer to.
    window.Tell("raw <task bytes='34' reply='0'></task>\\0");
    EXPECT_EQ(Element(window.Reply(900), "status"), "fail");
    EXPECT_EQ(window.Status("getvalues", "<id>" + std::string(5000, 'x') + "</id>"), "success");
    window.Tell("post " + OsTestTag(std::string(100, 'x'), ""));
    // A document that comes in pieces.
    window.Tell(
        "raw <?xml version='1.0'?>\npause 50\nraw <task bytes='80' id='901' re\npause 50\n"
        "raw ply='0'><uivisible/>    </task>\\0");
    EXPECT_EQ(Element(window.Reply(901), "status"), "success");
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
    // A name that is already taken is refused, and the first colour stays.
    EXPECT_EQ(window.Status("ecdocustomnew", "<ecdo>Teal</ecdo>"), "fail");
    EXPECT_TRUE(Has(window.Ask("<getecdocustom></getecdocustom>"), "Teal"));
    EXPECT_TRUE(Has(window.Ask("<ecdocustomend></ecdocustomend>"), "<reportvalues>"));
    // The log shows that the new colour went beyond the window's own answers.
    EXPECT_TRUE(Has(module.Log(), "ziriv.ecdocustomnew"));
}

}  // namespace
