// What the user gets to choose for the paper's way, the counts, the messages and the service, and how it stays consistent.

#include <gtest/gtest.h>

#include <cstdlib>

#include "db/core/db_cfg.h"
#include "db/core/settings/db_cdbdatum.h"
#include "drv/drv_services.h"
#include "tests/items/support/rules.h"

// everything: a feeder with elevators 250 and 500 and a flatbed in the same scanner. A flatbed with a module of its own
// has the key modeldirectoryflatbed.

TEST(PaperRules, Source)
{
    // clang-format off
    OsTestRules({
        {"each source of the feeder brings its combination with the flatbed", "everything", {},
         {"papersource{adf elevator500 elevator250 flatbed adfflatbed elevator250flatbed elevator500flatbed}", "papersource=adf",
          "papersource@readwrite"}},
        {"the model's preference, without the flatbed that it lacks",
         "everything -inquiryflatbed +papersourcedefault=elevator500flatbed", {},
         {"papersource{adf elevator500 elevator250}", "papersource=elevator500"}},
        {"one source is no choice", "feeder", {}, {"papersource=adf", "papersource@disabledrw"}},
        {"only a flatbed", "everything -papersource", {},
         {"papersource{flatbed elevator100flatbed elevator250flatbed elevator500flatbed elevator750flatbed elevator300flatbed}"}},
        {"a flatbed sees fronts only", "everything", {"papersource=flatbed"},
         {"inputdocument{onesidedfront}", "inputdocument=onesidedfront", "rearcolor.windowenabled=false", "sleevedocument@disabledrw",
          "intelligentdocumentprotection@hidden"}},
        {"the feeder's sides come back", "everything", {"papersource=flatbed", "papersource=adf"},
         {"inputdocument{twosided onesidedfront onesidedrear}", "inputdocument=twosided", "rearcolor.windowenabled=true",
          "rearbitonal.windowenabled=false", "sleevedocument@readwrite",
          "intelligentdocumentprotection@readwrite"}},
        {"and so does the rear alone", "everything", {"inputdocument=onesidedrear", "papersource=flatbed", "papersource=adf"},
         {"inputdocument=onesidedrear", "rearcolor.windowenabled=true", "frontcolor.windowenabled=false"}},
        {"and patch sheets, and long paper", "everything", {"patchtogglemode=bothsides", "papersource=flatbed", "papersource=adf"},
         {"patchtogglemode=bothsides", "imagesdifferent=true"}},
        {"for all images", "everything",
         {"frontcolor.imagecroppingmode=longpaper", "papersource=flatbed", "papersource=adf"},
         {"frontcolor.imagecroppingmode=longpaper", "rearbitonal.imagecroppingmode=longpaper"}},
        {"unless the flatbed is left for patch sheets", "everything",
         {"frontcolor.imagecroppingmode=longpaper", "papersource=flatbed", "patchtogglemode=bothsides"},
         {"patchtogglemode=bothsides", "frontcolor.imagecroppingmode=fixed", "inputdocument=twosided"}},
        {"whatever is chosen there", "everything",
         {"patchtogglemode=bothsides", "papersource=flatbed", "sheetcount=3", "papersource=adf"}, {"patchtogglemode=bothsides", "sheetcount=3"}},
        {"a flatbed scans whatever a sleeve holds", "everything", {"papersource=flatbed", "sleevedocument=onesidedrear"},
         {"frontcolor.windowenabled=true", "windowtag=frontcolor_00", "inputdocument=onesidedfront"}},
        {"its image is the current one", "everything", {"inputdocument=onesidedrear", "papersource=flatbed"}, {"windowtag=frontcolor_00"}},
        {"also where the sides differ", "everything",
         {"sidesdifferent=true", "rearbitonal.windowenabled=true", "rearcolor.windowenabled=false", "papersource=flatbed", "papersource=adf"},
         {"inputdocument=twosided", "frontcolor.windowenabled=true", "rearbitonal.windowenabled=true", "rearcolor.windowenabled=false"}},
        {"long paper needs the feeder", "everything", {"papersource=flatbed", "frontcolor.imagecroppingmode=longpaper"},
         {"papersource=adf", "inputdocument{twosided onesidedfront onesidedrear}", "inputdocument=twosided", "rearcolor.windowenabled=true",
          "rearcolor.windowenabled@readwrite", "sleevedocument@readwrite",
          "printerenabled@readwrite", "intelligentdocumentprotection@readwrite", "frontbitonal.imagecroppingmode=longpaper",
          "rearbitonal.imagecroppingmode=longpaper", "rearcolor.imagecroppingmode=longpaper"}},
        {"with elevators only, the flatbed stays", "everything -papersource=adf", {"papersource=elevator250flatbed", "papersource=flatbed", "patchtogglemode=frontside"},
         {"papersource=flatbed", "inputdocument{onesidedfront}"}},
        {"patch sheets need the feeder", "everything", {"papersource=flatbed", "patchtogglemode=frontside"},
         {"papersource=adfflatbed", "inputdocument{twosided onesidedfront onesidedrear}"}},
        {"no front, no flatbed", "everything", {"papersource=adfflatbed", "inputdocument=onesidedrear", "rearbitonal.windowenabled=true"},
         {"papersource=adf"}},
        {"the feeder's module hears nothing of a flatbed beside it", "everything +modeldirectoryflatbed", {"papersource=elevator250flatbed"},
         {">papersource=elevator250"}},
        {"a scan from that flatbed", "everything +modeldirectoryflatbed", {"papersource=flatbed"}, {">papersource=flatbed"}},
        {"the same flatbed while a scan runs", "everything +modeldirectoryflatbed", {"papersource=flatbed", "#9"},
         {">papersource=elevator500"}},
    });
    // clang-format on
}

// The side chosen in inputdocument, the windowenabled of the images and the sleeve describe one
// thing, so a change to one pulls the others along and the latest change wins. From onesidedfront,
// enabling rearcolor gives twosided; from a twosided sleeve, choosing onesidedrear makes the
// sleeve onesidedrear too. A folded sleeve gives way to none when the sides differ, when colour
// detection is on or when patch sheets are used. The two multidoclocate settings go with their
// places: leaving the flatbed not only disables flatbedmultidoclocate but also puts it back to
// off.
TEST(PaperRules, SidesAndSleeves)
{
    // clang-format off
    OsTestRules({
        {"without a rear camera there is one side", "everything -duplex", {}, {"inputdocument{onesidedfront}", "inputdocument=onesidedfront"}},
        {"cameras and sides agree", "everything", {"inputdocument=onesidedrear"},
         {"frontcolor.windowenabled=false", "rearcolor.windowenabled=true", "printonimagefront@disabledrw", "printonimagerear@readwrite"}},
        {"also when a camera decides", "everything", {"inputdocument=onesidedfront", "rearcolor.windowenabled=true"},
         {"inputdocument=twosided", "printonimagerear@readwrite", "imagemerge@readwrite"}},
        {"a sleeve with two sides needs both", "everything", {"inputdocument=onesidedfront", "sleevedocument=twosided"},
         {"inputdocument=twosided"}},
        {"a one-sided sleeve keeps to the side scanned", "everything", {"inputdocument=onesidedfront", "sleevedocument=onesidedrear"},
         {"inputdocument=onesidedrear"}},
        {"a sleeve follows the side", "everything", {"sleevedocument=twosided", "inputdocument=onesidedrear"},
         {"sleevedocument=onesidedrear"}},
        {"sides that differ can't fold", "everything", {"sleevedocument=folded", "sidesdifferent=true"}, {"sleevedocument=none"}},
        {"nor can colour detection on either side", "everything", {"sleevedocument=folded", "rearbitonal.autocolorcontent=medium"},
         {"sleevedocument=none", "rearcolor.autocolorcontent=medium"}},
        {"nor can patch sheets", "everything", {"sleevedocument=folded", "patchtogglemode=frontside"}, {"sleevedocument=none"}},
        {"documents are found on the flatbed", "everything", {"papersource=flatbed", "flatbedmultidoclocate=on"},
         {"flatbedmultidoclocate=on", "sleevemultidoclocate@disabled"}},
        {"and not in the feeder", "everything", {"papersource=flatbed", "flatbedmultidoclocate=on", "papersource=adf"},
         {"flatbedmultidoclocate=off", "flatbedmultidoclocate@disabled"}},
        {"documents are found in a sleeve", "everything", {"sleevedocument=twosided", "sleevemultidoclocate=on"}, {"sleevemultidoclocate=on"}},
        {"merged images hold one document", "everything", {"papersource=adfflatbed", "imagemerge=frontontop"}, {"flatbedmultidoclocate@disabled"}},
    });
    // clang-format on
}

// What a model offers comes from its keys, and the cases take them away by degrees. Dropping a
// value, as in -adfhandling=special, shortens the list; dropping the key and adding normal alone
// leaves a single choice, which is hidden; dropping the key altogether makes the setting
// undefined. Defaults adapt as well: without uppertray a reset of paperdestination lands on
// lowertray, and that is sent. A flatbed in the same scanner joins the firmware list and adf stays
// the start value, while modeldirectoryflatbed makes flatbed the start value. paperondemand offers
// true alone here; CountsByEnvironment has the forced case with false.
TEST(PaperRules, FeederAndModules)
{
    // clang-format off
    OsTestRules({
        {"lists of the model", "everything -adfhandling=special -adfactivefeed=gentle", {},
         {"adfhandling{normal stackingimproved stackingbest fragile lightweight thick thin}", "adfactivefeed{none normal}",
          "paperjamresponse{endofjob stopfeeder}", "adfseparation{off on}"}},
        {"one way to handle paper is hidden", "everything -adfhandling +adfhandling=normal", {}, {"adfhandling@hiddenrw"}},
        {"a stacker without the usual tray", "everything -paperdestination=uppertray", {"paperdestination=rearexit", "~paperdestination"},
         {"paperdestination=lowertray", ">paperdestination=lowertray"}},
        {"what the model lacks", "everything -adfhandling -adfactivefeed -adfseparation -paperjamresponse -paperdestination -stapledetection", {},
         {"adfhandling@undefined", "adfactivefeed@undefined", "adfseparation@undefined", "paperjamresponse@undefined", "paperdestination@undefined", "stapledetection@undefined",
          "backgroundflatbed@undefined"}},
        {"scanning starts by itself only when forced", "everything", {}, {"paperondemand{true}"}},
        {"one module", "feeder", {}, {"firmware{adf}", "firmware@disabledrw"}},
        {"a flatbed in the scanner", "everything", {}, {"firmware=adf", "firmware{adf flatbed}"}},
        {"a flatbed beside it", "everything +modeldirectoryflatbed +backgroundflatbed=black", {},
         {"firmware=flatbed", "backgroundflatbed@readonly", "backgroundflatbed=black"}},
    });
    // clang-format on
}

// Sheets and images are counted one way at a time: setting either count clears the other, which is
// then sent as 0. A scanner without sheetcount gets images instead, 3 sheets * 2 sides = 6, as the
// usual setup is twosided with one colour image a side. On the flatbed a sheetcount of 1 stays
// open but 2 is locked. adftimeout is refused until its switch is on and then goes out for the
// first page too; with adfflatbed the first page gets 0, so that an empty feeder doesn't hold up
// the flatbed. swappowerandsleep sends the 60 as lowpowermodetimeout and 0 for power-off.
TEST(PaperRules, CountsAndTimeouts)
{
    // clang-format off
    OsTestRules({
        {"images replace sheets", "everything", {"sheetcount=3", "imagecount=5"},
         {"sheetcount=0", ">sheetcount=0", ">imagecount=5"}},
        {"sheets replace images", "everything", {"imagecount=5", "sheetcount=3"}, {"imagecount=0", ">sheetcount=3", ">imagecount=0"}},
        {"a scanner that counts images only", "everything -sheetcount", {"sheetcount=3"}, {">!sheetcount", ">imagecount=6"}},
        {"long paper has no count", "everything", {"sheetcount=3", "frontcolor.imagecroppingmode=longpaper"}, {"sheetcount=0"}},
        {"a flatbed scans once", "everything", {"sheetcount=2", "papersource=flatbed"}, {"sheetcount@disabled", "imagecount@readwrite"}},
        {"one sheet is fine", "everything", {"sheetcount=1", "papersource=flatbed"}, {"sheetcount@readwrite"}},
        {"a preview takes one image of each camera", "everything", {"previewmode=true"}, {">imagecount=2"}},
        {"a time-out needs its switch", "everything", {"adftimeout!100", "adftimeoutenabled=true", "adftimeout=100"},
         {">adftimeout=100", ">adftimeoutfirstpage=100"}},
        {"an empty feeder leaves the first sheet to the flatbed", "everything", {"papersource=adfflatbed"}, {">adftimeoutfirstpage=0"}},
        {"power-off has a switch", "everything", {"powerofftimeoutenabled=false"}, {"powerofftimeout@disabled", ">powerofftimeout=60"}},
        {"a scanner that can only sleep", "everything +swappowerandsleep", {}, {">lowpowermodetimeout=60", ">powerofftimeout=0"}},
        {"a time out of range is refused", "everything", {"powerofftimeout!100000"}, {"powerofftimeout=60"}},
    });
    // clang-format on
}

// The list depends on the path taken, not just on the switches. At the start indicatorsmode offers
// none, info and error; with indicatorswarmup on it offers none, warning and warmup; after
// switching that off again none and info remain. error returns with indicators=true, which brings
// all five values. So a change here has to be checked along the whole sequence, as turning a
// switch on and off doesn't restore the first list.
TEST(PaperRules, Messages)
{
    // clang-format off
    OsTestRules({
        {"off, unless somebody asks", "everything", {}, {"indicators=false", "indicatorsmode{none info error}"}},
        {"warm-up messages alone", "everything", {"indicatorswarmup=true"}, {"indicatorsmode{none warning warmup}"}},
        {"errors come back with all messages", "everything", {"indicatorswarmup=true", "indicatorswarmup=false"}, {"indicatorsmode{none info}"}},
        {"all messages", "everything", {"indicatorswarmup=true", "indicatorswarmup=false", "indicators=true"},
         {"indicatorsmode{none info error warning warmup}"}},
    });
    // clang-format on
}

// What an administrator or the application's interface wants to show.
TEST(PaperRules, MessagesByConfiguration)
{
    const OsTestInstallation installation;
    // Ends the test if the services can't be had, before the loop uses g_poscfg. The installation
    // is declared first and so outlives them.
    ASSERT_TRUE(DrvServicesAcquire(nullptr));
    const struct {
        const char* indicators;
        const char* warmup;
        // Where both settings are 2, the protocol decides: 202 turns on the warm-up messages
        // alone, 203 the general ones. With 3 and 4 both switches start off, yet indicatorsmode
        // lists all five values, unlike the plain start in Messages with three.
        const char* protocol;
        std::vector<const char*> expected;
    } cases[] = {
        {"1", "1", "0", {"indicators=true", "indicatorswarmup=true", "indicatorsmode{none info warning error warmup}"}},
        {"2", "2", "202", {"indicators=false", "indicatorswarmup=true", "indicatorsmode{none warning warmup}"}},
        {"2", "2", "203", {"indicators=true", "indicatorswarmup=false", "indicatorsmode{none info warning error warmup}"}},
        {"3", "4", "0", {"indicators=false", "indicatorswarmup=false", "indicatorsmode{none info warning error warmup}"}},
    };
    for (const auto& one : cases) {
        g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCEINDICATORS, one.indicators, false);
        g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, DB_CFGTAG_FORCEINDICATORSWARMUP, one.warmup, false);
        // The 1 overwrites the value from the case before.
        setenv("ZOR_APPPROTOCOL", one.protocol, 1);
        // Made after the configuration and the environment are set, as the expectations look at
        // its starting values with no change in between. A new one for each case keeps the state
        // of the previous one out.
        OsTestDatabase database("everything");
        for (const char* const expectation : one.expected)
            OsTestExpect(database.Get(), expectation);
    }
    // The environment belongs to the process, so a protocol left behind would reach the tests that
    // run later.
    unsetenv("ZOR_APPPROTOCOL");
    // Pairs with DrvServicesAcquire; the databases are gone by now, each having ended with its
    // turn of the loop.
    DrvServicesRelease();
}

TEST(PaperRules, CountsByEnvironment)
{
    // Both variables are set before OsTestRules runs, so the two cases start under them.
    setenv("ZOR_SHEETCOUNT", "2", 1);
    setenv("ZOR_FORCEAUTOSCAN", "1", 1);
    // The forced 2 beats the user's imagecount of 5, which is sent as 0 since the two counts
    // exclude each other. Without sheetcount it goes out as 2 images just as it stands, unlike a
    // user's sheets in CountsAndTimeouts, where 3 become 6.
    OsTestRules({
        {"a forced sheet count", "everything", {"imagecount=5"}, {">sheetcount=2", ">imagecount=0", "paperondemand{false}"}},
        {"as images", "everything -sheetcount", {}, {">imagecount=2"}},
    });
    // Left set, the 2 would replace counts that other tests expect, such as sheetcount=3 in
    // CountsAndTimeouts.
    unsetenv("ZOR_SHEETCOUNT");
    unsetenv("ZOR_FORCEAUTOSCAN");
}

// firmware picks the module that the service settings speak of, so switching it changes which of
// them show. On the flatbed diagtray and metertransport are hidden and the calibration list
// shrinks to image. Where the model has no list for the flatbed, metertransport stays hidden,
// while six calibration types are offered and the rear magnification is disabled. Choosing
// getrawimage switches calibrationsavedata on and locks it; mechanical unlocks it. The elevator
// case goes to the flatbed and back, so its choices, cycle and the three feeder sources, must be
// there on return. A serialnumber is refused before #5 and taken after it.
TEST(ServiceRules, FollowTheModule)
{
    // clang-format off
    OsTestRules({
        {"what the feeder has", "everything", {}, {"diagtray@readwrite", "diagflatbed@readwrite", "metertransport@readwrite", "magnificationrearx@readwrite"}},
        {"what the flatbed has", "everything", {"firmware=flatbed"},
         {"diagtray@hidden", "diagflatbed@readwrite", "metertransport@hidden", "meterlampfront@readwrite", "calibrationtype{image}"}},
        {"meters of a scanner that doesn't tell", "everything -metertypeenabled_flatbed", {"firmware=flatbed"},
         {"metertransport@hidden", "meterlampfront@readwrite"}},
        {"a flatbed has no rear", "everything -calibrationtypeenabled_flatbed", {"firmware=flatbed"},
         {"magnificationfrontx@readwrite", "magnificationrearx@disabled",
          "calibrationtype{image mechanical lcdcontrast getrawimage microphonetest touchscreen}"}},
        {"an elevator that goes to the paper sources", "everything -diagnostictype_adf=diagelevator +diagnostictype_adf=diagelevatorpos",
         {"firmware=flatbed", "firmware=adf"}, {"diagelevator@readwrite", "diagelevator{cycle adf elevator250 elevator500}"}},
        {"raw images are kept", "everything", {"calibrationtype=getrawimage"}, {"calibrationsavedata=true", "calibrationsavedata@disabled"}},
        {"others are the user's choice", "everything", {"calibrationtype=getrawimage", "calibrationtype=mechanical"}, {"calibrationsavedata@readwrite"}},
        {"a serial number is set by the settings program only", "everything", {"serialnumber!123", "#5", "serialnumber=456"}, {"serialnumber=456"}},
    });
    // clang-format on
}

// The labels belong to a database, the languages to the process.
TEST(ServiceRules, EverySessionSpeaksTheLanguageChosen)
{
    // Declared first, so it is there before the services start and until they have ended.
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    // The second round meets a process that has already used both languages, but a database with
    // fresh labels; it would fail if labels were filled only when a language is loaded for the
    // first time.
    for (int session = 0; session < 2; ++session) {
        OsTestDatabase database("everything");
        // A std::string keeps the text itself: the language change may replace what the pointer
        // leads to, and comparing two char pointers would compare addresses.
        const auto label = [&] { return std::string(database->LookupEdbid(DB_ID_PAPERSOURCE)->label); };
        // Set outright, because the round before ended in German and the language belongs to the
        // process.
        OsTestChange(database.Get(), "language=en_usa");
        const std::string english = label();
        OsTestChange(database.Get(), "language=de_deu");
        EXPECT_NE(label(), english) << session;
        // A placeholder differs from the English too, so the check above alone would accept it.
        EXPECT_NE(label(), "???") << session;
    }
}
