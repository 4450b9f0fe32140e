// What an editor of sorting rules is told: the items, accesses and choices of each report.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <regex>
#include <sstream>

#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/sortrules.h"

namespace {

constexpr char kEditorCancel[] = "<cancel>true</cancel>";

// "type=ean8 side=rear" as the elements of a feature.
std::string EditorValues(const std::string& feature, const std::string& values)
{
    std::string xml;
    std::istringstream words(values);
    // Each word is cut at its first equals sign: with "barcode", type=ean8 becomes sortbarcodetype
    // with ean8 in it. "type=" gives an empty element, and a value can't hold a blank, as blanks
    // part the words.
    for (std::string word; words >> word;)
        xml += OsTestTag("sort" + feature + word.substr(0, word.find('=')), word.substr(word.find('=') + 1));
    return xml;
}

std::string EditorCode(const std::string& group, const std::string& rule, const std::string& values = "")
{
    return OsTestSortGroup(group, OsTestSortItem("sortbarcoderule", rule, EditorValues("barcode", values)));
}

std::string EditorPatch(const std::string& id, const std::string& values = "")
{
    return OsTestSortPatch(id, EditorValues("patch", values));
}

std::string EditorSize(const std::string& id, const std::string& values = "")
{
    return OsTestTag("sortsizeconfig", OsTestSortItem("sortsizerule", id, EditorValues("size", values)));
}

// A whole list for "set", switched on, whose rules have no ids. An empty string makes a rule with
// nothing in it, which then gets the defaults.
std::string EditorSizes(std::initializer_list<const char*> rules)
{
    std::string xml = OsTestTag("sortsizeenable", "true");
    for (const char* const values : rules)
        xml += OsTestTag("sortsizerule", EditorValues("size", values));
    return OsTestTag("sortsizeconfig", xml);
}

// Talks to the sorter of a database directly, with no scan and no front end between. Send gives
// the report in short form, and Rules the stored state, so that tests can check both the answer
// and what an edit left behind.
class SortEditor : public testing::Test {
protected:
    enum Detail { Values, Accesses, Choices };

    // A report in one line. Values: "#id", then "name=value", with "-" before a hidden and "!" before a disabled one.
    // Accesses: ">selected" with list, add and move; "#id" with change, delete, up and down; each by its first letter.
    static std::string Brief(const std::string& report, Detail detail)
    {
        // Matches only a line that holds a whole element, with or without CDATA around its text,
        // so the lines that just open or close a block are passed over.
        static const std::regex element(R"(\t*<(\w+)>(?:<!\[CDATA\[)?(.*?)(?:\]\]>)?</\w+>)");
        static const std::regex feature("^sort(barcode|multifeed|patch|size)");
        std::string brief;
        // An item tells its id, then its access, then its value, each on its own line; the name
        // has to be kept from the first to the second.
        std::string name;
        std::istringstream lines(report);
        std::smatch found;
        for (std::string line; getline(lines, line);) {
            if (!std::regex_match(line, found, element))
                continue;
            const std::string tag = found[1];
            const std::string text = found[2];
            if (tag == "sortmgrid")
                brief += " #" + text + (detail == Accesses ? ":" : "");
            else if (detail == Accesses && tag == "sortmgridselected")
                brief += " >" + text + ":";
            else if (detail == Accesses)
                brief += tag.starts_with("sortmgraccess") ? text.substr(0, 1) : "";
            else if (tag == "id")
                name = std::regex_replace(text, feature, "");
            else if (tag == "access")
                brief += (text == "hidden" ? " -" : text == "disabled" ? " !" : " ") + name;
            else if (tag == "valuecurrent")
                brief += "=" + text;
            else if (detail == Choices && (tag == "value" || tag.starts_with("range")))
                brief += "," + text;
        }
        // Items were added with a blank in front, so the first character goes. The empty case
        // needs its own branch, since substr(1) of an empty string throws.
        return brief.empty() ? "" : brief.substr(1);
    }

    std::string Send(const std::string& command, const std::string& content, Detail detail = Values)
    {
        // The status belongs to the sorter, not to the reply, and one left by an earlier request
        // would be taken for this one's. No reply at all reads "fail"; a reply with a status other
        // than 0 reads "badvalue" before the report of what was kept.
        sorter->ResetReplyStatus();
        const OsPtr<char> reply(sorter->ProcessSortmgrSend(OsTestTag("sortmgr" + command, content).c_str()));
        return !reply ? "fail" : (sorter->GetReplyStatus() ? "badvalue " : "") + Brief(reply.get(), detail);
    }

    std::string Rules() { return OsPtr<char>(database->SorterGetXml(DB_SORTER_FEATURES_ALL, false)).get(); }

    OsTestInstallation installation;
    OsTestDriverServices services;
    OsTestDatabase database{"everything"};
    // Has to stand below the database, as members are initialised in the order of their
    // declaration.
    CDbSorter* const sorter = database->GetDbSorter();
};

TEST_F(SortEditor, ChangeIsAnsweredWithWhatDependsOnIt)
{
    Send("set", OsTestBarcodeRules(2, 2) + OsTestPatchRules(2) + OsTestSizeRules());
    // The steps build on each other. In rule 1 of group 0, between starts with 7 and 7; length2=2
    // pulls length1 down to 2; 65 is refused, so length2=2 is reported as still valid. Size rule 1
    // may be 21000 long until it is sent to lowertray, which ends at 16800. A refused value
    // doesn't stop the rest: side=rear is taken although 12a is no number.
    const std::pair<std::string, const char*> steps[] = {
        {EditorCode("0", "0", "comparemode=number"),
         "#0 #0 comparemode=number comparemodenumber=equal comparenumber=1 -comparemodestring=equal -comparestring=g0r0"},
        {EditorCode("0", "0", "comparenumber=0042"), "#0 #0 comparenumber=0042"},
        {EditorCode("0", "0", "side=rear comparenumber=12a index=2"), "badvalue #0 #0 side=rear comparenumber=0042"},
        {EditorCode("0", "0", "comparenumber="), "fail"},
        {EditorCode("0", "1", "index=3 length1=7"), "#0 #1"},
        {EditorCode("0", "1", "lengthmode=between"), "#0 #1 lengthmode=between length1=7 length2=7"},
        {EditorCode("0", "1", "length2=2"), "#0 #1 length1=2"},
        {EditorCode("0", "1", "length2=65"), "badvalue #0 #1 length2=2"},
        {EditorCode("0", "1", "type=nonedetected"),
         "#0 #1 type=nonedetected -index=3 -comparemode=none -comparemodenumber=equal -comparenumber=1 "
         "-comparemodestring=equal -comparestring=g0r1 -lengthmode=any -length1=2 -length2=2"},
        {OsTestSortGroup("0", EditorValues("barcode", "followingmode=between")),
         "#0 followingmode=between -followingcount=1 followingpaperdestination=lowertray #1"},
        {OsTestSortGroup("1", EditorValues("barcode", "followingcount=3")), "#1 #1"},
        {OsTestTag("sortbarcodeconfig", EditorValues("barcode", "enable=false")),
         "enable=false !userotatedimage=false #1 #1"},
        {OsTestTag("sortmultifeedconfig", EditorValues("multifeed", "enable=true")),
         "enable=true paperdestination=lowertray"},
        {EditorPatch("0", "followingmode=some") + EditorSize("1", "length1=21000"),
         "#0 followingmode=some followingpaperdestination=lowertray followingcount=1 #1 length1=21000"},
        {EditorPatch("0", "type=all"),
         "#0 type=all !followingmode=none -followingpaperdestination=lowertray -followingcount=1"},
        {EditorPatch("1", "followingcount=9"), "fail"},
        {EditorSize("1", "paperdestination=lowertray"), "#1 paperdestination=lowertray length1=16800 -length2=16800"},
    };
    for (const auto& [request, report] : steps)
        EXPECT_EQ(Send("settingchanged", request), report) << request;

    // After "fail", nothing of a request may remain, not even of a part that came before the bad
    // value.
    const std::string before = Rules();
    EXPECT_EQ(Send("settingchanged", EditorPatch("1", "deleteimage=true") + EditorSize("0", "lengthmode=odd")), "fail");
    EXPECT_EQ(
        Send("settingchanged", OsTestSortGroup("0", EditorValues("barcode", "paperdestination=floor") +
                                                        OsTestTag("sortbarcoderule", EditorValues("barcode", "length1=0")))),
        "fail");
    EXPECT_EQ(Rules(), before);
}

TEST_F(SortEditor, AccessItemsSayWhatMayBeDone)
{
    // One sequence again, where each step finds what the last one left. After a set of three
    // groups the first can't go up (eede) and the last can't go down (eeed); the selection follows
    // group 2 to position 1 when it moves. Size rules hide their move items, so movedown fails. A
    // third size rule fills the list and turns add from e to d until one is deleted.
    const struct {
        const char* command;
        std::string request;
        const char* report;
    } steps[] = {
        {"set", OsTestBarcodeRules(1, 1), ">0:eed #0:eedd >0:eeh #0:eedd"},
        {"set", OsTestBarcodeRules(3, 0), ">2:eee #0:eede >0:eeh #1:eeee >0:eeh #2:eeed >0:eeh"},
        {"moveup", OsTestSortGroup("2"), ">1:eee #0:eede >0:eeh #1:eeee >0:eeh #2:eeed >0:eeh"},
        {"delete", OsTestSortGroup("2"), ">1:eee #0:eede >0:eeh #1:eeed >0:eeh"},
        {"addbegin", EditorCode("0", ""), ">0:eee #0:eede >0:eeh #0:eedd"},
        {"addend", EditorCode("0", ""), ">0:eee #0:eede >0:eeh #0:eedd"},
        {"delete", EditorCode("0", "0"), ">0:eee #0:eede >0:eeh"},
        {"settingchanged", OsTestTag("sortbarcodeconfig", EditorValues("barcode", "enable=false")), ">0:ddd #1:eedd >0:ddh"},
        {"set", OsTestPatchRules(0), ">0:deh"},
        {"set", EditorPatch(""), ">0:ddh #0:eehh"},
        {"set", EditorSizes({"", "lengthmode=greaterthan"}), ">1:eeh #0:eehh #1:eehh"},
        {"addbegin", EditorSize(""), ">2:eeh #2:eehh"},  // it fills the list, and has no id yet
        {"settingchanged", EditorSize("2"), ">2:edh #2:eehh"},
        {"addend", EditorSize("2"), ">2:edh #0:eehh #1:eehh #2:eehh"},
        {"delete", EditorSize("2"), ">1:eeh #0:eehh #1:eehh"},
        {"movedown", EditorSize("0"), "fail"},
    };
    for (const auto& step : steps)
        EXPECT_EQ(Send(step.command, step.request, Accesses), step.report) << step.command << step.request;
}

TEST_F(SortEditor, RuleIsNotOfferedWhatOthersHave)
{
    // Eleven rules hold eleven types. Rule 1 may choose between its own patchtype1, the free
    // patchtype15 and all. Once it has taken all, a new rule is offered patchtype1 and patchtype15
    // only.
    Send("set", OsTestPatchRules(11));
    EXPECT_THAT(Send("changebegin", EditorPatch("1", "type=all"), Choices),
                testing::StartsWith("#1 type=all,patchtype1,patchtype15,all deleteimage=false,false,true "));
    Send("changeend", EditorPatch("1"));
    EXPECT_THAT(Send("addbegin", EditorPatch(""), Choices),
                testing::StartsWith("#b type=patchtype1,patchtype1,patchtype15 "));
    // The rule for all stays at the end: the new one was b while it was open, and takes a when it
    // is added, which makes b of the other.
    EXPECT_THAT(Send("addend", EditorPatch("")), testing::ContainsRegex("#a type=patchtype1 .* #b type=all "));

    Send("set", EditorSizes({"lengthmode=lessthan length1=6000"}));
    // With a lessthan rule there, a new one is offered only greaterthan and between. The numbers
    // behind the current value of a length are its range.
    EXPECT_EQ(Send("addbegin", EditorSize(""), Choices),
              "#1 paperdestination=lowertray,uppertray,lowertray,rearexit lengthmode=between,greaterthan,between "
              "length1=7200,3000,16800,12 length2=16800,3000,16800,12");
    // Nothing has been ended yet: an open new rule is already among the stored ones, which is why
    // addend has to be able to cancel it.
    EXPECT_THAT(Rules(), testing::HasSubstr("<sortsizelengthmode>between<"));
}

TEST_F(SortEditor, FirstOtherSizeRuleLimitsTheLengths)
{
    // In each case the first rule stands and the second gives way. Beside lessthan 6000 a
    // greaterthan 5000 is raised to 6000, and a between below it becomes 6000 to 6000. Beside 6000
    // to 9000 a lessthan 7000 is lowered to 6000 and a greaterthan 7000 raised to 9000. The order
    // of the words counts: length2=5000 and then length1=8000 gives 8000 for both.
    const struct {
        const char* first;
        const char* second;
        const char* lengths;
    } cases[] = {
        {"lengthmode=lessthan length1=6000", "lengthmode=greaterthan length1=5000", "length1=6000 -length2=16800"},
        {"lengthmode=lessthan length1=6000", "lengthmode=between length1=5000 length2=4000", "length1=6000 length2=6000"},
        {"lengthmode=greaterthan length1=9000", "lengthmode=lessthan length1=12000", "length1=9000 -length2=9000"},
        {"lengthmode=greaterthan length1=9000", "lengthmode=between length2=5000 length1=8000", "length1=8000 length2=8000"},
        {"lengthmode=between length1=6000 length2=9000", "lengthmode=lessthan length1=7000 length2=8000",
         "length1=6000 -length2=8000"},
        {"lengthmode=between length1=6000 length2=9000", "lengthmode=greaterthan length1=7000 length2=99999",
         "length1=9000 -length2=16800"},
    };
    for (const auto& one : cases) {
        EXPECT_THAT(Send("set", EditorSizes({one.first, one.second})), testing::EndsWith(one.lengths)) << one.second;
        const std::string rules = Rules();
        const OsPtr<char> stored(database->SorterGetXml(DB_SORTER_FEATURES_ALL, /*report=*/false));
        database->SorterSetXml(DB_SORTER_FEATURES_ALL, stored.get(), /*backup=*/false);
        EXPECT_EQ(Rules(), rules) << "a stored rule reads back as it was";
    }
    Send("set", EditorSizes({"length1=4000", "lengthmode=greaterthan length1=9000", "lengthmode=between length1=5000"}));
    // Rules 1 and 2 are both others to rule 0; the first of them, with 9000, sets the limit.
    EXPECT_EQ(Send("settingchanged", EditorSize("0", "length1=12000")), "#0 length1=9000");

    // The rule that a deleted one hid limits from now on.
    Send("set", EditorSizes({"length1=4000", "lengthmode=greaterthan length1=12000",
                             "lengthmode=between length1=13000 length2=15000"}));
    Send("delete", EditorSize("0"));
    // With rule 0 gone, the former rule 2 has the id 1. Its first other rule is now greaterthan
    // 12000, so both its lengths come down to 12000.
    EXPECT_EQ(Send("settingchanged", EditorSize("1", "length2=14000")), "#1 length1=12000 length2=12000");
}

TEST_F(SortEditor, RefusedRulesLeaveAnOpenEdit)
{
    Send("set", OsTestPatchRules(1));
    const std::string before = Rules();
    EXPECT_THAT(Send("addbegin", OsTestTag("sortpatchconfig", "<sortpatchrule></sortpatchrule>")),
                testing::StartsWith("#1 "));
    EXPECT_EQ(Send("set", OsTestPatchRules(13)), "badvalue ");
    EXPECT_EQ(Send("set", OsTestSizeRules() + OsTestPatchRules(13)), "badvalue ") << "none of them";
    // Ends the add begun before the refusals, with the id that it was told then; only if the edit
    // is still open does the list grow.
    Send("addend", OsTestTag("sortpatchconfig", OsTestTag("sortpatchrule", "<sortmgrid>1</sortmgrid>")));
    EXPECT_EQ(Rules().size() > before.size(), true);
}

TEST_F(SortEditor, RuleIsEditedWithinTheEditOfItsGroup)
{
    Send("set", OsTestBarcodeRules(2, 1));
    const std::string before = Rules();
    for (const std::string edit : {"add", "change"}) {
        const std::string group = edit == "add" ? "2" : "0";
        EXPECT_THAT(Send(edit + "begin", OsTestSortGroup(group)), testing::StartsWith("#" + group + " paperdestination="));
        EXPECT_THAT(Send("addbegin", EditorCode(group, "")), testing::HasSubstr("type=any1d side=front index=0 "));
        Send("addend", EditorCode(group, ""));
        const std::string added = Rules();
        EXPECT_THAT(Send("changebegin", EditorCode(group, "0", "side=rear")), testing::HasSubstr("side=rear"));
        EXPECT_EQ(Send("changeend", kEditorCancel + EditorCode(group, "0")), "");
        // Cancelling the inner change goes back to the state with the added rule, and cancelling
        // the edit of the group to that before both, so the finished inner add is undone as well.
        // Each level therefore has to keep a state of its own.
        EXPECT_EQ(Rules(), added);
        EXPECT_NE(added, before);
        EXPECT_EQ(Send(edit + "end", kEditorCancel + OsTestSortGroup(group)), "");
        EXPECT_EQ(Rules(), before) << edit;
    }
}

TEST_F(SortEditor, EmptyRuleIsOne)
{
    Send("set", OsTestBarcodeRules(2, 2));
    const auto count = [this](const std::string& element) {
        const std::string rules = Rules();
        int found = 0;
        // The brackets belong to the search, or sortbarcoderule would count the groups too.
        for (size_t at = 0; (at = rules.find("<" + element + ">", at)) != rules.npos; ++at)
            ++found;
        return found;
    };
    // An element without content still names a rule. Two groups of two make 4 rules, the add makes
    // 5 and the delete 4 again; if the empty element were overlooked, the requests would apply to
    // group 0 itself and the number of groups would change.
    const std::string request = OsTestSortGroup("0", "<sortbarcoderule/>");
    EXPECT_THAT(Send("addbegin", request), testing::HasSubstr("type=any1d"));
    Send("addend", request);
    EXPECT_EQ(count("sortbarcoderulegroup"), 2);
    EXPECT_EQ(count("sortbarcoderule"), 5);
    Send("delete", request);
    EXPECT_EQ(count("sortbarcoderulegroup"), 2);
    EXPECT_EQ(count("sortbarcoderule"), 4);
}

TEST_F(SortEditor, ChangeWithAnEmptyIdStaysWithItsRule)
{
    Send("set", OsTestPatchRules(3));
    const std::string before = Rules();
    Send("changebegin", EditorPatch("0"));
    // While a change is open, an empty id means the rule that it was begun with. The end with
    // cancel then takes back this setting too.
    EXPECT_EQ(
        Send("settingchanged", OsTestSortPatch("", "<sortmgrid></sortmgrid>" + EditorValues("patch", "deleteimage=true"))),
        "#0 deleteimage=true");
    Send("changeend", kEditorCancel + EditorPatch("0"));
    EXPECT_EQ(Rules(), before);
}

TEST_F(SortEditor, ProfileThatThisScannerRefusesIsChosenWithoutThoseRules)
{
    Send("set", OsTestBarcodeRules(1, 1) + OsTestPatchRules(1));
    Send("settingchanged", OsTestSortGroup("0", OsTestTag("sortbarcoderule",
                                                          "<barcode><barcodesearchmode>vertical"
                                                          "</barcodesearchmode></barcode>")));
    ASSERT_EQ(database->ProfileCreate("Other", nullptr), OS_STS_SUCCESS);
    Send("set", OsTestPatchRules(0));
    // From here on the scanner no longer lists the value that the stored barcode rule uses.
    // Choosing the profile succeeds nevertheless, drops the barcode group, brings back the patch
    // rule and doesn't count as modified.
    database->ConfigEnumDelete("barcodesearchmode", "vertical", DB_CONFIGTARGET_ADF);
    EXPECT_EQ(database->ProfileSetCurrent("Other"), OS_STS_SUCCESS);
    EXPECT_THAT(Rules(), testing::AllOf(testing::HasSubstr("<sortpatchrule>"), testing::Not(testing::HasSubstr("group>"))));
    EXPECT_FALSE(database->ProfileIsModified());
    EXPECT_TRUE(installation.IsLogged("Invalid Value for 'sortbarcodesearchmode'...<vertical>"));
}

TEST_F(SortEditor, StoredRuleThatCantBeUsedIsLeftOutAlone)
{
    const auto group = [](const std::string& destination, std::initializer_list<const char*> rules) {
        std::string xml = EditorValues("barcode", destination);
        for (const char* const values : rules)
            xml += OsTestTag("sortbarcoderule", EditorValues("barcode", values));
        return OsTestTag("sortbarcoderulegroup", xml);
    };
    // Each block mixes usable rules with others. The pdf417 rules, patchtype9 and the floor
    // destinations are dropped, the barcode one with its whole group and the ean13 in it; an empty
    // type becomes any1d. Of the two between rules only one is kept.
    const std::string stored =
        OsTestTag("sortbarcodeconfig", group("", {"type=pdf417", "type=ean8"}) + group("", {"type=pdf417"}) +
                                           group("paperdestination=floor", {"type=ean13"}) +
                                           group("", {"type= side=rear"})) +
        OsTestTag("sortpatchconfig", OsTestTag("sortpatchrule", EditorValues("patch", "type=patchtype1")) +
                                         OsTestTag("sortpatchrule", EditorValues("patch", "type=patchtype9")) +
                                         OsTestTag("sortpatchrule", EditorValues("patch", "type=patchtype2"))) +
        EditorSizes({"lengthmode=lessthan length1=6000", "paperdestination=floor", "lengthmode=greaterthan length1=20000",
                     "lengthmode=between", "lengthmode=between length1=9000"});
    // Reading from storage is lenient, and skips rule by rule; the same text through "set" further
    // down is refused as a whole and changes nothing.
    ASSERT_TRUE(database->SorterSetXml(DB_SORTER_FEATURES_ALL, stored.c_str(), /*backup=*/true));
    const std::string rules = Rules();
    std::string kept;
    static const std::regex known("<sort(?:barcodetype|patchtype|sizelengthmode)>(\\w+)<");
    for (std::sregex_iterator found(rules.begin(), rules.end(), known), end; found != end; ++found)
        kept += (*found)[1].str() + " ";
    EXPECT_EQ(kept, "ean8 any1d patchtype1 patchtype2 lessthan greaterthan between ");
    EXPECT_TRUE(installation.IsLogged("can't use a stored <sortpatchrule>, and leaves it out...1"));
    EXPECT_FALSE(database->ProfileIsModified());
    EXPECT_EQ(Send("set", stored), "badvalue ");
    EXPECT_EQ(Rules(), rules);
}

TEST_F(SortEditor, SelectionFollowsTheRuleThatWasAdded)
{
    Send("set", OsTestPatchRules(0));
    // The rule for all stays last, so patchtype1 goes in before it at 0 and patchtype2 between the
    // two at 1, and the selection goes along.
    for (const char* const type : {"all", "patchtype1", "patchtype2"}) {
        Send("addbegin", EditorPatch("", std::string("type=") + type));
        const std::string report = Send("addend", EditorPatch(""), Accesses);
        EXPECT_THAT(report, testing::StartsWith(type == std::string("patchtype2") ? ">1:" : ">0:")) << type;
    }
}

// Whatever a new rule begins with then: the scanner lists it, and it reads back as it was stored.
TEST(SortLimits, ScannerMayListOneEntryLess)
{
    OsTestInstallation installation;
    OsTestDriverServices services(0);
    // Builds a database from a scanner's report in which one entry is missing, adds an empty rule
    // of each kind and looks at the defaults that were filled in.
    const auto tryrules = [](const std::string& report, const std::string& missing) {
        OsTestDatabase database(report);
        for (const std::string kind : {"barcode", "patch", "size"}) {
            // Without these the scanner can't follow such a rule.
            if (missing.ends_with("rulecount") || missing.ends_with("groupcount") || missing == "sortsizepaperdestination")
                continue;
            const std::string rule = "<sort" + kind + "rule></sort" + kind + "rule>";
            const std::string config =
                OsTestTag("sort" + kind + "config",
                          OsTestTag("sort" + kind + "enable", "true") +
                              (kind == "barcode" ? "<sortbarcoderulegroup>" + rule + "</sortbarcoderulegroup>" : rule));
            CDbSorter* const sorter = database->GetDbSorter();
            sorter->ResetReplyStatus();
            const bool added = OsPtr<char>(sorter->ProcessSortmgrSend(OsTestTag("sortmgrset", config).c_str())) &&
                               sorter->GetReplyStatus() == 0;
            EXPECT_TRUE(added) << kind << " without " << missing;
        }
        const std::string rules = OsPtr<char>(database->SorterGetXml(DB_SORTER_FEATURES_ALL, false)).get();
        // An empty element would be a setting for which no default was found.
        EXPECT_THAT(rules, testing::Not(testing::HasSubstr("></"))) << missing;
        database->SorterSetXml(DB_SORTER_FEATURES_ALL, rules.c_str(), true);
        EXPECT_EQ(OsPtr<char>(database->SorterGetXml(DB_SORTER_FEATURES_ALL, false)).get(), rules) << missing;
    };
    const std::string whole = OsTestInstallation::Read(SUITE_SOURCE_DIR "/sim/models/everything.xml");
    static const std::regex setting("\t*<\\w+><id>((?:sort|barcode(?:count|search))\\w*)</id>.*");
    static const std::regex value("<value>(\\w+)</value>");
    std::istringstream lines(whole);
    std::smatch name;
    for (std::string line; getline(lines, line);) {
        if (!std::regex_match(line, name, setting))
            continue;
        // First the whole setting goes, then one value at a time from a fresh copy. The position
        // found within the line is added to where the line begins in the model, so each round
        // leaves out a single entry, and a failure names it by the id, or by the id, an equals
        // sign and the value.
        std::string less = whole;
        tryrules(less.erase(whole.find(line), line.size()), name[1]);
        for (std::sregex_iterator found(line.begin(), line.end(), value), end; found != end; ++found) {
            less = whole;
            tryrules(less.erase(whole.find(line) + found->position(), found->length()),
                     name[1].str() + "=" + (*found)[1].str());
        }
    }
}

TEST_F(SortEditor, DumpShowsEveryValue)
{
    Send("set", OsTestBarcodeRules(1, 1) + OsTestPatchRules(1) + OsTestSizeRules());
    EXPECT_EQ(sorter->DumpAll(DB_SORTER_DATATYPE_CURRENT), OS_STS_SUCCESS);
    EXPECT_EQ(sorter->DumpAll(DB_SORTER_DATATYPE_BACKUP), OS_STS_SUCCESS);
    EXPECT_EQ(sorter->DumpAll(static_cast<EDB_SORTER_DATATYPE>(6)), OS_STS_FAIL);
    for (const char* const line :
         {"SortBarcodeCompareString...............<g0r0>", "SortMultifeedPaperDestination............<lowertray>",
          "m_pSortPatchType.....................<patchtransfer>", "SortSizeLength1..............<20000>",
          "Dumping SortBarcode m_szProfile Data>>> NULL"})
        EXPECT_TRUE(installation.IsLogged(line)) << line;
    EXPECT_FALSE(installation.IsLogged("Dumping SortPatch m_szProfile"));
}

}  // namespace
