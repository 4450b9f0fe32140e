// A setting that is offered reaches the scanner. Whoever adds one and forgets to have it sent finds out here.

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <optional>
#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "tests/support/driver/frontend.h"

namespace {

// What has to be set before others can be. No length goes beyond the sheet.
constexpr struct {
    // Pairs of name=value, parted by spaces and set from left to right, so one that depends on
    // another stands after it.
    const char* first;
    // Names parted by spaces. Each belongs in one row only, since a later row would replace what
    // an earlier one asks for.
    const char* settings;
} kEveryNeeds[] = {
    {"adftimeoutenabled=true", "adftimeout adftimeoutresponse"},
    {"autocolorcontent=custom", "autocoloramount autocolorthreshold"},
    {"backgroundadjustmode=automatic", "backgroundadjustaggressiveness"},
    {"barcodeenable=true", "barcodecount barcodesearcharea barcodesearchmode barcodetype"},
    {"barcodeenable=true barcodesearcharea=partialdocument",
     "barcodesearchregionheight barcodesearchregionoffsetx barcodesearchregionoffsety barcodesearchregionwidth"},
    {"blankimagemode=content", "blankimagecontent"},
    {"blankimagemode=size", "blankimagesize"},
    {"colorbalancemode=automatic", "colorbalanceautomaticaggressiveness"},
    {"colorbalancemode=manual", "colorbalanceblue colorbalancegreen colorbalancered"},
    {"colorbrightnessmode=manual", "colorbrightness contrast"},
    {"compressionmode=jpeg", "compressionjpegquality"},
    {"devicetype=adf", "magnificationfrontx magnificationfronty magnificationrearx magnificationreary"},
    {"imageformat=gray_8", "ecdoenum"},
    {"imageformat=gray_8 ecdoenum=Red", "ecdoincludenondropped"},
    {"edgefill=white", "edgefillallsides edgefillallsize edgefillbottom edgefillleft edgefillright edgefilltop"},
    {"foregroundboldnessmode=automatic", "foregroundboldnessaggressiveness"},
    {"imagecroppingmode=fixed",
     "imageframelandscape imageheight imageoffsetx imageoffsety imagepreset imageskewangle imagewidth"},
    {"imagerotateorthogonal=auto", "imagerotateorthogonalcharset"},
    {"multifeedlengthenabled=true", "multifeedresponse multifeedsoundenabled"},
    {"multifeedlengthenabled=true sheetheight=40800", "multifeedlength"},
    {"multifeeduddssensitivity=low",
     "multifeeduddssensorcenter multifeeduddssensorleft multifeeduddssensorleftcenter multifeeduddssensorright "
     "multifeeduddssensorrightcenter"},
    {"multifeeduddssensitivity=low multifeeduddssensorcenter=ignorezone", "multifeeduddssensorzoneheight"},
    {"printerenabled=true",
     "printer printerdate printerdatedelimiter printerdateformat printerfont printerindexdigits printerindexformat "
     "printertime printertimeformat printerwritesequencemessage1 printerwritesequencemessage2 "
     "printerwritesequencemessage3 printerwritesequencemessage4 printerwritesequencemessage5 printerwritesequencemessage6 "
     "printerwritesequencestring"},
    {"printerenabled=true sheetheight=40800", "printerposition"},
    {"snaptosizeenabled=true", "snaptosize"},
    {"splitdocumentcount=intotwoimages", "splitdocumentlengthmode"},
    {"splitdocumentcount=intotwoimages sheetheight=40800", "splitdocumentlength1"},
    {"splitdocumentcount=intotwoimages splitdocumentlengthmode=between sheetheight=40800", "splitdocumentlength2"},
    {"stampborder=on", "stampbordercolorhex stampborderthickness"},
    {"stampgraphic=on", "stampgraphicalignment stampgraphicfilename"},
    {"stamptext=on",
     "stampcount stamptextcolorhex stamptextdate stamptextdatedelimiter stamptextdateformat stamptextindexdigits "
     "stamptextindexformat stamptextmessage1 stamptextmessage2 stamptextmessage3 stamptextmessage4 stamptextmessage5 "
     "stamptextmessage6 stamptextsize stamptexttemplate stamptexttime stamptexttimeformat"},
    {"streakremoval=true", "streakremovalaggressiveness"},
    {"windowtag=frontbitonal_00 windowenabled=true",
     "binarizationmode filterimage filternoise invertcolor textenhancement thinthickenamount"},
    {"windowtag=frontbitonal_00 windowenabled=true binarizationmode=atp", "binarizationthreshold"},
    {"windowtag=frontbitonal_00 windowenabled=true compressionmode=group4", "invertcolorgroup4"},
};

// What can't be tried here, and why.
const std::set<std::string> kEveryUntried = {
    "ecdoaggressiveness",  // this scanner can't drop several colours at once
    "multifeedsound",      // wants a sound file
    "paperdetected",       // a sensor
    "paperondemand",       // has one value
    "patchenabled",        // goes with indexing
};

// The value to try, where any other one won't do.
const std::map<std::string, std::string> kEveryValues = {
    {"barcodesearchregionheight", "2400"},
    {"barcodesearchregionoffsetx", "612"},
    {"barcodesearchregionoffsety", "624"},
    {"barcodesearchregionwidth", "3600"},
    {"blankimagemode", "content"},
    {"imageoffsetx", "1200"},
    {"imageoffsety", "1200"},
    {"imagepreset", "a5"},
    {"imagewidth", "9600"},
    {"printerdate", "2026/01/02"},
    {"printertime", "12:34"},
    {"stamptexttemplate", "1"},
    {"windowenabled", "true"},
};

// What the scanner is told in other words; nothing for what is the driver's own, belongs to a service, or decides which
// images it is asked for.
const std::map<std::string, std::string> kEveryTranslated = {
    {"adfunique", ""},
    {"autocolorcontent", "<autocolordetect>on</autocolordetect>"},
    {"barcodesearchregionheight", "<imageheight>2400</imageheight>"},
    {"barcodesearchregionoffsetx", "<imageoffsetx>612</imageoffsetx>"},
    {"barcodesearchregionoffsety", "<imageoffsety>624</imageoffsety>"},
    {"barcodesearchregionwidth", "<imagewidth>3600</imagewidth>"},
    {"blankimagesize", ""},
    {"calibrationtype", ""},
    {"devicetype", ""},
    {"diagcleanmode", ""},
    {"diagimagetest", ""},
    {"diaglockcamera", ""},
    {"ecdoenum", "<ecdo>Red</ecdo>"},
    {"edgefillallsides", ""},
    {"edgefillallsize", ""},
    {"imageframelandscape", ""},
    {"imagepreset", "<imagewidth>6984</imagewidth>"},
    {"imagesdifferent", ""},
    {"indicatorsmode", ""},
    {"inputdocument", ""},
    {"invertcolorgroup4", "<invertcolor>true</invertcolor>"},
    {"language", ""},
    {"lowpowermodeunique", ""},
    {"magnificationfrontx", ""},
    {"magnificationfronty", ""},
    {"magnificationrearx", ""},
    {"magnificationreary", ""},
    {"previewmode", ""},
    {"printer", ""},
    {"printerwritesequencestring", "<printerwritesequence1>"},
    {"serialnumber", ""},
    {"sidesdifferent", ""},
    {"timedateutc", ""},
    {"uimessage", ""},
    {"uiprogress", ""},
    {"units", ""},
    {"windowenabled", ""},
    {"windowtag", ""},
};

constexpr std::string_view kEveryFactorys = "serialnumber";  // only service may change it

// Values are compared and sent without their CDATA wrapping. "<![CDATA[abc]]>" has 15 characters;
// less 9 in front and 3 behind, "abc" is left. Other text comes back unchanged.
std::string EveryPlain(std::string text)
{
    constexpr std::string_view kCdata = "<![CDATA[";
    return text.starts_with(kCdata) ? text.substr(kCdata.size(), text.size() - kCdata.size() - 3) : text;
}

// Another value than the current one; above the range when that is asked for.
std::optional<std::string> EveryOther(const std::string& id, const std::string& report, bool toolarge = false)
{
    // Made plain because the values it is compared with are plain too.
    const std::string current = EveryPlain(OsTestFrontEnd::Element(report, "valuecurrent"));
    const std::string most = OsTestFrontEnd::Element(report, "rangemax");
    // With a rangemax of 100 this gives "101". It stands before the table of fixed values, so
    // settings listed there have their upper limit tried as well.
    if (!most.empty() && toolarge)
        return std::to_string(std::stol(most) + 1);
    // Without a range there is nothing to exceed, and the caller leaves that check out.
    if (toolarge)
        return std::nullopt;
    // A fixed value goes before the range and is not compared with the current one, so an entry in
    // the table must differ from what the setting has after a reset.
    if (const auto known = kEveryValues.find(id); known != kEveryValues.end())
        return known->second;
    // The upper end is taken unless the setting is already there, and then the lower one.
    if (!most.empty())
        return most != current ? most : OsTestFrontEnd::Element(report, "rangemin");
    if (report.find("<reportstring>") != report.npos)
        return "abc";
    // The report is cut at each item in turn, so that the value read is that item's own. If the
    // current value is "off" and the items are "off" and "on", the first is passed over and "on"
    // returned.
    for (size_t at = report.find("<enumitem>"); at != report.npos; at = report.find("<enumitem>", at + 1))
        if (const std::string value = EveryPlain(OsTestFrontEnd::Element(report.substr(at), "value")); value != current)
            return value;
    // Reached when no item differs from the current value, or when the report shows neither range,
    // string nor items. The test then wants the setting listed as untried.
    return std::nullopt;
}

// In quarters, which run side by side.
class EverySetting : public testing::TestWithParam<int> {};

// Goes through the settings named in the guide. Each starts from a reset profile, gets what it
// needs first, is refused a value above its range, takes another value and is scanned with; then
// the tasks the scanner received are searched for it.
TEST_P(EverySetting, ReachesTheScanner)
{
    // Must agree with the range at the end of the file. With more parts than parameters, some rows
    // would be tried by nobody and no test would say so.
    constexpr int kParts = 4;
    OsTestFrontEnd application;
    application.Open("inquiry everything\nsheets 1\n");
    std::map<std::string, std::string> needs;
    // Turned round here, from settings listed under a need to the need of each setting.
    for (const auto& [first, settings] : kEveryNeeds) {
        std::istringstream each(settings);
        for (std::string id; each >> id;)
            needs[id] = first;
    }
    // The reset keeps one row's changes from reaching the next. The report is fetched only after
    // the needs are set, because access and choices can depend on them. A setting without needs
    // finds an empty string in the map, and nothing is set for it.
    const auto prepare = [&](const std::string& id) {
        EXPECT_EQ(application.Status("reset", "<id>profile</id>"), "success");
        std::istringstream each(needs[id]);
        // Split at the first equals sign: "sheetheight=40800" sets sheetheight to 40800.
        for (std::string first; each >> first;)
            EXPECT_EQ(application.Set(first.substr(0, first.find('=')), first.substr(first.find('=') + 1)), "success")
                << id << ": " << first;
        return application.Send("get", "<id>" + id + "</id>");
    };

    int sent = 0;
    // Counts only the table rows, since the test before it in the condition keeps other lines from
    // reaching the increment. Quarter 1 takes rows 1, 5, 9 and so on.
    int number = 0;
    std::istringstream guide(OsTestInstallation::Read(SUITE_SOURCE_DIR "/docs/settings.md"));
    for (std::string row; std::getline(guide, row);) {
        if (!row.starts_with("| `") || number++ % kParts != GetParam())
            continue;
        // The name begins after the three characters that open a row. In "| `units` |" the closing
        // backtick is at 8, so 5 characters from 3 on are taken.
        const std::string id = row.substr(3, row.find('`', 3) - 3);
        const std::string report = prepare(id);
        const std::string access = application.Element(report, "access");
        const auto value = EveryOther(id, report);
        // This works one way only: what can't be changed must be listed as untried, but a listed
        // setting that turns out to be changeable is tried like any other.
        if (!value || (access != "readwrite" && access != "enabled")) {
            EXPECT_TRUE(kEveryUntried.contains(id))
                << id << " can't be changed: does sim/models/everything.xml have it? What does it need first?";
            continue;
        }
        // Any answer but success will do here. The value to be set afterwards was chosen before
        // this attempt.
        if (const auto above = EveryOther(id, report, /*toolarge=*/true)) {
            EXPECT_NE(application.Set(id, *above), "success") << id << " " << *above;
        }
        // Has to come before the setting is made, so that what goes to the scanner at that moment
        // is still there to be collected after the scan.
        application.module.Tasks();  // some settings live in the scanner, and go there at once
        EXPECT_EQ(application.Set(id, *value), id == kEveryFactorys ? "badvalue" : "success") << id << " " << *value;
        // A setting missing from the table is looked for under its own name, one with text is
        // looked for by that text, and one with an empty text ends here without a scan.
        const auto translated = kEveryTranslated.find(id);
        if (translated != kEveryTranslated.end() && translated->second.empty())
            continue;
        // No image is fetched between the two; beginning the scan is enough to have the settings
        // sent.
        EXPECT_EQ(application.Status("scanbegin"), "success") << id;
        EXPECT_EQ(application.Status("scanend"), "success") << id;
        std::string told;
        for (const std::string& task : application.module.Tasks(/*content=*/true))
            told += task;
        const std::string tag = "<" + id + ">";
        // The character after the value makes sure that all of it was sent: looking for
        // "<contrast>10<" doesn't find "<contrast>100<". The second form is for values that travel
        // as CDATA.
        const bool reached =
            translated != kEveryTranslated.end()
                ? told.find(translated->second) != told.npos
                : told.find(tag + *value + "<") != told.npos || told.find(tag + "<![CDATA[" + *value + "]") != told.npos;
        EXPECT_TRUE(reached) << "the scanner isn't told " << id << " " << *value;
        sent += reached;
    }
    // Each quarter counts for itself, so at least 104 settings have to arrive in all. Without
    // this, a guide whose rows are no longer recognised would let the loop do nothing and the test
    // pass.
    EXPECT_GT(sent, 25);  // else the guide has changed its form
}

// The upper end is left out, so the parameters are 0 to 3, the remainders that dividing by kParts
// can give.
INSTANTIATE_TEST_SUITE_P(Quarter, EverySetting, testing::Range(0, 4));

}  // namespace
