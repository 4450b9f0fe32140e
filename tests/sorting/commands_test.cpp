// The rules on their way from an application to the scanner, the profiles and the history.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>

#include "os/core/memory/os_cosmem.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"
#include "tests/support/common/process.h"
#include "tests/support/driver/frontend.h"
#include "tests/support/driver/sortrules.h"

namespace {

using testing::HasSubstr;
using testing::Not;
constexpr auto Tag = OsTestTag;

// What stands between the marks, each time: "a b c ".
std::string SortEach(const std::string& text, const std::string& before, const std::string& after)
{
    std::string found;
    // The search goes on from the start of the value just taken, so values follow in the order of
    // the text. SortValues on two elements a with 1 and 2 gives "1 2 ", an empty one adds only the
    // blank, and without a closing mark the rest of the text is taken, as substr cuts an npos
    // length down.
    for (size_t at = text.find(before); at != text.npos; at = text.find(before, at)) {
        at += before.size();
        found += text.substr(at, text.find(after, at) - at) + " ";
    }
    return found;
}

std::string SortValues(const std::string& text, const std::string& name)
{
    return SortEach(text, "<" + name + ">", "</" + name + ">");
}

std::string SortOneLine(std::string text)
{
    std::erase_if(text, [](char c) { return c == '\n' || c == '\t'; });
    return text;
}

// Drives the front end through the commands of an application and reads back what the scanner
// module was told. The helpers are static, as the calls they build on are; Sent is not, as it
// needs this object's module.
class SortFrontEnd : public OsTestFrontEnd {
public:
    // Tests add lines to it to make the scanner lack or refuse something. Without the inquiry
    // line, as in ScannerWithoutTraysGetsNoRules, no rules are available.
    static constexpr char kScript[] = "inquiry everything\nsheet\n";
    static constexpr char kCancel[] = "<cancel>true</cancel>";

    // The id to set is the name of the root element: in rules that begin with sortpatchconfig in
    // angle brackets, the closing bracket is at 16 and the 15 characters from 1 are taken. The
    // root must therefore be a plain start tag without attributes.
    static std::string SetRules(const std::string& rules) { return Set(rules.substr(1, rules.find('>') - 1), rules); }
    static void SetAll(int groups = 2, int rules = 2, int patches = 3)
    {
        for (const std::string& one :
             {OsTestBarcodeRules(groups, rules), OsTestMultifeedRule(), OsTestPatchRules(patches), OsTestSizeRules()})
            EXPECT_EQ(SetRules(one), "success") << one;
    }
    static std::string Edit(const std::string& command, const std::string& content)
    {
        return Status("sortmgrsend", Tag("sortmgr" + command, content));
    }
    static std::string State() { return Element(Send("get", "<id>profileitem</id>"), "profilestate"); }

    // The rules that a scan hands to the scanner before its set-up ends.
    std::string Sent(const std::string& script = kScript)
    {
        module.Tasks();
        // Without an image the scan itself has failed, and an empty result would say nothing about
        // the rules.
        EXPECT_THAT(RunScan(script), HasSubstr("front1"));
        std::string sent;
        // Whatever comes after the set-up has ended is not counted, so rules that are sent too
        // late are missing from the result. The first word of a task becomes the element and the
        // rest its content, which makes the result searchable with SortValues.
        for (const std::string& task : module.Tasks(true)) {
            if (task.starts_with("setupend"))
                break;
            const size_t blank = task.find(' ');
            if (task.starts_with("sort"))
                sent += Tag(task.substr(0, blank), task.substr(blank + 1));
        }
        return sent;
    }
};

class Sorting : public testing::Test, public SortFrontEnd {};

TEST_F(Sorting, RulesReachTheScannerAndTheHistory)
{
    Open(kScript);
    const std::string inquiry = Send("get", "<id>reportinquiry</id>");
    for (const char* const block : {"sortbarcode", "sortmultifeed", "sortpatch", "sortsize"})
        EXPECT_NE(Element(inquiry, block), "") << block;
    EXPECT_EQ(SortValues(Sent(), "sortmultifeedpaperdestination"), "lowertray ");
    SetAll();
    const std::string sent = Sent();
    // The strings name group and rule, so g0r1 before g1r0 shows that the order is kept through
    // both levels.
    EXPECT_EQ(SortValues(sent, "sortbarcodecomparestring"), "g0r0 g0r1 g1r0 g1r1 ");
    EXPECT_THAT(sent, HasSubstr(OsTestMultifeedRule()));
    EXPECT_EQ(SortValues(sent, "sortpatchtype"), "patchtransfer patchtype1 patchtype2 ");
    EXPECT_EQ(SortValues(sent, "sortsizelength1"), "6000 20000 9000 ");

    const std::string history = OsTestInstallation::Read(installation.Var("/zor_pilvo/data/12345678/scanhistory.xml"));
    // The last scan in the history is the one just made. Its sorter element holds the rules packed
    // and then in base64, which turns four characters into three bytes, so a buffer of the text's
    // length is large enough.
    const std::string text = Element(history.substr(history.rfind("<scan>")), "sorter");
    std::vector<uint8_t> packed(text.size());
    int size = 0;
    ASSERT_EQ(COsMem::ConvertFromBase64(packed.data(), static_cast<int>(packed.size()), &size, text.data(),
                                        static_cast<int>(text.size())),
              0);
    char* unpacked = nullptr;
    ASSERT_TRUE(COsXml::Unpack(&unpacked, packed.data(), static_cast<size_t>(size), "sortmgr\0", 0));
    // The history puts values in CDATA and on lines of their own; with both taken away it has to
    // be what the scanner got, character by character. OsPtr takes over the buffer that Unpack
    // made.
    EXPECT_EQ(std::regex_replace(SortOneLine(OsPtr<char>(unpacked).get()), std::regex(R"(<!\[CDATA\[|\]\]>)"), ""),
              Tag("sorter", sent));

    for (const char* const id : {"sortbarcodeconfig", "sortmultifeedconfig", "sortpatchconfig", "sortsizeconfig"}) {
        const std::string reply = Send("get", Tag("id", id));
        EXPECT_THAT(Element(Element(reply, "sortmgrreply"), id), HasSubstr("<reportenum>"));
        OsTestInstallation::Write(installation.Var("/reply.xml"), reply);
        EXPECT_EQ(system(("xmllint --noout " + installation.Var("/reply.xml")).c_str()), 0) << id;
    }
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Status("get", "<id>sortpatchconfig</id>"), "invalidstate");
    EXPECT_EQ(Edit("get", "<sortpatchconfig></sortpatchconfig>"), "invalidstate");
}

TEST_F(Sorting, ScannerWithoutTraysGetsNoRules)
{
    Open();
    EXPECT_EQ(SetRules(OsTestPatchRules(1)), "notavailable");
    EXPECT_EQ(Status("get", "<id>sortpatchconfig</id>"), "fail");
    EXPECT_EQ(Sent("sheet\n"), "");
    EXPECT_THAT(OsTestInstallation::Read(installation.Var("/zor_pilvo/data/12345678/scanhistory.xml")),
                Not(HasSubstr("sorter")));
}

TEST_F(Sorting, MissingFeatureLeavesTheOthersWorking)
{
    const std::string script = kScript + std::string("lacks sortpatch\n");
    Open(script);
    EXPECT_EQ(SetRules(OsTestPatchRules(1)), "notavailable");
    EXPECT_EQ(SetRules(OsTestSizeRules()), "success");
    const std::string sent = Sent(script);
    EXPECT_THAT(sent, Not(HasSubstr("sortpatch")));
    // The size rules were switched on by their set, while the barcode rules still have their
    // default, off.
    EXPECT_EQ(SortValues(sent, "sortsizeenable") + SortValues(sent, "sortbarcodeenable"), "true false ");
}

TEST_F(Sorting, EditsOfFullListsHitWhatTheyName)
{
    Open(kScript);
    SetAll(12, 1, 12);
    const std::string rule =
        Tag("sortbarcoderule", Tag("sortbarcodecomparemode", "string") + Tag("sortbarcodecomparestring", "new"));
    const std::string tray = Tag("sortpatchpaperdestination", "uppertray");
    // Ids are positions in one digit, 0 to 9 and then a and b, and they are given anew after a
    // deletion. Both lists begin full with 12, so addbegin fails, yet a cancelled addend is
    // accepted with nothing to undo. moveup of b puts g11 before g10; deleting 9 removes g9, and
    // what was b is then a, so deleting a removes g10. Ten groups are left, and the new one goes
    // in behind group 0.
    const struct {
        const char* command;
        std::string content;
        const char* status = "success";
    } steps[] = {
        {"addbegin", OsTestSortGroup(""), "fail"},
        {"addend", kCancel + OsTestSortGroup("")},
        {"addbegin", OsTestSortPatch(""), "fail"},
        {"addend", kCancel + OsTestSortPatch("")},
        {"moveup", OsTestSortGroup("b")},
        {"delete", OsTestSortGroup("9")},
        {"delete", OsTestSortGroup("a")},
        {"addbegin", OsTestSortGroup("0", rule)},
        {"addend", OsTestSortGroup("0", rule)},
        {"addbegin", OsTestSortGroup("")},
        {"addend", kCancel + OsTestSortGroup("")},
        {"changebegin", OsTestSortPatch("0")},
        {"settingchanged", OsTestSortPatch("0", tray)},
        {"changeend", OsTestSortPatch("0")},
        {"changebegin", OsTestSortPatch("b")},
        {"settingchanged", OsTestSortPatch("b", tray)},
        {"changeend", kCancel + OsTestSortPatch("b")},
        {"delete", kCancel + OsTestSortPatch("1")},
        {"settingchanged", Tag("sortbarcodeconfig", Tag("sortbarcodeuserotatedimage", "true")) +
                               Tag("sortsizeconfig", Tag("sortsizeenable", "false"))},
    };
    for (const auto& step : steps)
        EXPECT_EQ(Edit(step.command, step.content), step.status) << step.command << step.content;

    const std::string sent = Sent();
    const std::string strings = "g0r0 new g1r0 g2r0 g3r0 g4r0 g5r0 g6r0 g7r0 g8r0 g11r0 ";
    EXPECT_EQ(SortValues(sent, "sortbarcodecomparestring"), strings);
    // Patch 0 kept its new tray. The change of b was cancelled, as was the deletion of 1, so
    // eleven of the twelve keep theirs.
    EXPECT_THAT(SortValues(sent, "sortpatchpaperdestination"), testing::MatchesRegex("uppertray (rearexit ){11}"));
    EXPECT_EQ(SortValues(sent, "sortbarcodeuserotatedimage") + SortValues(sent, "sortsizeenable"), "true false ");
    const std::string shown = Send("sortmgrsend", Tag("sortmgrget", Tag("sortbarcodeconfig", "")));
    EXPECT_EQ(Element(shown, "sortmgrreporttype"), "completelist");
    // The mark spans three elements, so only strings whose access is enabled are found, and the
    // report must list the same ones as the scan.
    EXPECT_EQ(SortEach(SortOneLine(shown),
                       "<id>sortbarcodecomparestring</id><access>enabled</access><valuecurrent><![CDATA[", "]]>"),
              strings);
}

TEST(SortingProfile, KeepsTheRulesForAnotherProcess)
{
    SortFrontEnd application;
    // A value that looks like the end of its own block: it has to come through the profile
    // unharmed.
    const std::string markup = Tag(
        "sortbarcoderule", Tag("sortmgrid", "0") + Tag("sortbarcodecomparestring", "<![CDATA[a&</sortbarcodeconfig>]]>"));
    const std::string file = application.installation.Var("/sent");
    // The first process alone makes the rules, and the one below opens the same installation
    // afterwards, so that they can meet only in files. What the first one sent is written out for
    // the same reason.
    OsTestProcess first([&] {
        application.Open(SortFrontEnd::kScript);
        application.SetAll();
        EXPECT_EQ(application.SetRules(OsTestBarcodeRules(12, 12)), "fail") << "they are set, but too many to report";
        EXPECT_EQ(application.Edit("settingchanged", OsTestSortGroup("0", markup)), "success");
        EXPECT_EQ(application.Status("get", "<id>sortbarcodeconfig</id>"), "fail") << "too long for a reply";
        EXPECT_EQ(application.Status("create", "<id>profile</id><text>A</text>"), "success");
        OsTestInstallation::Write(file, application.Sent());
        EXPECT_EQ(application.Set("profile", "Color"), "success");
        EXPECT_THAT(application.Sent(), Not(HasSubstr("sortpatchrule")));
        EXPECT_EQ(application.Status("interfaceclose"), "success");
    });
    first.Go();
    ASSERT_EQ(first.Wait(), 0);
    const std::string saved = OsTestInstallation::Read(file);
    // g11r11 is the last of the 12 times 12 = 144 rules, so the set that answered "fail" has
    // nevertheless taken effect to the end.
    EXPECT_THAT(saved, testing::AllOf(HasSubstr("a&</sortbarcodeconfig>"), HasSubstr("g11r11")));

    application.Open(SortFrontEnd::kScript);
    ASSERT_EQ(application.Set("profile", "A"), "success");
    EXPECT_EQ(application.State(), "current");
    EXPECT_EQ(application.Sent(), saved);
    EXPECT_EQ(application.SetRules(Tag("sortpatchconfig", Tag("sortpatchenable", "false"))), "success");
    EXPECT_EQ(application.State(), "modified");
    ASSERT_EQ(application.Set("profile", "A"), "success");
    EXPECT_EQ(application.Sent(), saved);
}

TEST_F(Sorting, UnsavedRulesOutlastAFailedChangeAndADataFileOfOthers)
{
    Open(kScript);
    ASSERT_EQ(SetRules(OsTestBarcodeRules(1, 1)), "success");
    const std::string data = Element(Send("get", "<id>datafile</id><value>profilesortbarcode</value>"), "reportdatafile");
    SetAll();
    const std::string before = Sent();
    // An unknown id makes the whole setmany fail; what is in force afterwards must include rules
    // that are in no profile yet.
    EXPECT_NE(Status("setmany", "<id>nosuchsetting</id><value>1</value>"), "success");
    EXPECT_EQ(Sent(), before);
    EXPECT_EQ(Status("set", "<id>datafile</id><value>profilesortbarcode</value>" + data), "success");
    const std::string after = Sent();
    EXPECT_EQ(SortValues(after, "sortbarcodecomparestring"), "g0r0 ");
    // The data file holds barcode rules only. These come first in what is sent, so everything from
    // the multifeed block on has to be unchanged.
    EXPECT_EQ(after.substr(after.find("<sortmultifeedconfig>")), before.substr(before.find("<sortmultifeedconfig>")));
}

TEST_F(Sorting, StoredRulesComeBackAsTheyWere)
{
    Open(kScript);
    SetAll();
    // A region that needs a long sheet, and a size rule that is made to reach into the range of the third.
    const std::string region =
        Tag("barcode", Tag("barcodesearcharea", "partialdocument") + Tag("region", Tag("imageheight", "30000")));
    // The region of 30000 is refused until the sheet height is 36000, so the order of these calls
    // matters.
    const std::string rules = OsTestSortGroup("", Tag("sortbarcoderule", region));
    EXPECT_EQ(SetRules(rules), "badvalue");
    ASSERT_EQ(Set("sheetheight", "36000"), "success");
    ASSERT_EQ(SetRules(rules), "success");
    ASSERT_EQ(
        Edit("settingchanged", Tag("sortsizeconfig", OsTestSortItem("sortsizerule", "0", Tag("sortsizelength1", "12000")))),
        "success");
    const std::string before = Sent();
    EXPECT_NE(Status("setmany", "<id>nosuchsetting</id><value>1</value>"), "success");
    EXPECT_EQ(Sent(), before);
    EXPECT_THAT(Send("get", "<id>sortbarcodeconfig</id>"), HasSubstr("<rangemax>36000<"));

    // The sheet is now shorter than the region of 30000. Rules that come back from a profile are
    // still taken as they were stored, neither cut to fit nor dropped.
    ASSERT_EQ(Set("sheetheight", "12000"), "success");
    ASSERT_EQ(Status("create", "<id>profile</id><text>A</text>"), "success");
    ASSERT_EQ(Set("profile", "Color"), "success");
    ASSERT_EQ(Set("profile", "A"), "success");
    EXPECT_EQ(Sent(), before);
}

TEST_F(Sorting, RulesTooLongForTheirFormAreNotLeftOutInSilence)
{
    Open(kScript);
    SetAll();
    const std::string tray = Tag("sortmultifeedpaperdestination", std::string(393216, 'x'));
    EXPECT_EQ(Edit("settingchanged", Tag("sortmultifeedconfig", tray)), "fail");
    // The oversized tray stays among the rules, so both storing and scanning have to fail instead
    // of going on without it. A valid multifeed block ends this, and the other rules are still
    // there.
    EXPECT_EQ(Status("create", "<id>profile</id><text>A</text>"), "fail");
    EXPECT_EQ(Status("scanbegin"), "fail");
    EXPECT_EQ(SetRules(OsTestMultifeedRule()), "success");
    EXPECT_THAT(Sent(), HasSubstr("<sortpatchrule>"));
}

TEST_F(Sorting, BadRequestsChangeNothing)
{
    Open(kScript);
    SetAll();
    const std::string before = Sent();
    const auto barcode = [](const char* name, const std::string& value) {
        return OsTestSortGroup("0", Tag("sortbarcoderule", Tag("sortmgrid", "0") + Tag(name, value)));
    };
    const std::string values[] = {
        barcode("sortbarcodetype", "pdf417"),
        barcode("sortbarcodelength1", std::string(30, '9')),
        barcode("sortbarcodecomparestring", std::string(33, 'x')),
        OsTestSortGroup("0", Tag("sortbarcodepaperdestination", "floor")),
        OsTestSortPatch("0", Tag("sortpatchpaperdestination", "floor")),
        Tag("sortbarcodeconfig", Tag("sortbarcodeuserotatedimage", "<![CDATA[<x>]]>")),
        Tag("sortmultifeedconfig", Tag("sortmultifeedpaperdestination", "<![CDATA[<x>]]>")),
        Tag("sortmultifeedconfig", Tag("sortmultifeedpaperdestination", "<![CDATA[a&b]]>")),
        Tag("sortsizeconfig", Tag("sortsizeenable", "<![CDATA[<x>]]>")),
    };
    // Among these are lists with 13 entries where 12 is the limit, a move up of what is already
    // first, and a deletion that names two things at once.
    std::vector<std::string> requests = {"",
                                         "<sortmgrset><sortpatchconfig><a></sortpatchconfig></sortmgrset>",
                                         Tag("sortmgrexplode", OsTestSortPatch("0")),
                                         Tag("sortmgrdelete", OsTestSortGroup("0") + OsTestSortPatch("0")),
                                         Tag("sortmgrmoveup", OsTestSortGroup("0")),
                                         Tag("sortmgrset", OsTestPatchRules(13)),
                                         Tag("sortmgrset", OsTestBarcodeRules(1, 13))};
    // There are groups 0 and 1 and patch rules 0 to 2, so none of these ids names anything.
    for (const char* const id : {"c", "zz", "-1"})
        for (const std::string& item : {OsTestSortGroup(id), OsTestSortPatch(id)})
            for (const char* const command : {"sortmgrdelete", "sortmgrsettingchanged"})
                requests.push_back(Tag(command, item));
    for (const std::string& value : values)
        for (const char* const command : {"sortmgrset", "sortmgrsettingchanged"})
            requests.push_back(Tag(command, value));
    const auto shown = [] {
        const char* const all = "<sortbarcodeconfig/><sortmultifeedconfig/><sortpatchconfig/><sortsizeconfig/>";
        return SortValues(Send("sortmgrsend", Tag("sortmgrget", all)), "valuecurrent");
    };
    const std::string report = shown();
    for (const std::string& request : requests) {
        EXPECT_THAT(Status("sortmgrsend", request), testing::AnyOf("fail", "badvalue")) << request;
        // Stops at the first difference, because later requests would be compared with rules that
        // have already changed.
        ASSERT_EQ(shown(), report) << request;
    }
    EXPECT_EQ(SetRules(values[0]), "badvalue");
    EXPECT_EQ(Set("sortsizeconfig", OsTestPatchRules(1)), "badvalue");
    EXPECT_EQ(Sent(), before);
}

TEST_F(Sorting, EditThatIsNeverEndedHindersNothing)
{
    Open(kScript);
    for (const char* const begin : {"addbegin", "changebegin"}) {
        for (const std::string& item : {OsTestSortGroup("0"), OsTestSortPatch("0")}) {
            SetAll();
            const std::string whole = Sent();
            EXPECT_EQ(Edit(begin, item), "success");
            EXPECT_EQ(Edit("changebegin", item), "success");
            // New lists end the open edit, and so does the choice of a profile further down;
            // nothing of it may show in the next scan.
            SetAll();
            EXPECT_EQ(Sent(), whole) << begin << item;
            EXPECT_EQ(Edit(begin, item), "success");
            EXPECT_EQ(Set("profile", "Color"), "success");
            EXPECT_THAT(Sent(), Not(HasSubstr("rule")));
        }
    }
}

TEST_F(Sorting, ScannerThatRefusesTheRulesFailsOnlyThatScan)
{
    Open(kScript + std::string("answer sortpatchconfig fail 1\n"));
    // The refusal holds for one call, so the scan in Sent gets its rules through.
    EXPECT_EQ(Status("scanbegin"), "fail");
    EXPECT_THAT(Sent(), HasSubstr("sortpatchconfig"));
}

}  // namespace
