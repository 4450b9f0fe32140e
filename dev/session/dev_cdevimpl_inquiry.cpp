// Builds the "reportinquiry" element in the session's XML task from the model configuration and
// the database's settings, and hands out the finished text. CreateReportInquiry makes one
// InquiryReport, whose constructor settles which device is described and whether the model prints;
// its Write then runs the steps in element order, driven by three tables. The steps emit through
// an InquiryWriter, which looks values up and writes them to the task that GetReportInquiry later
// reads. Some lists go back through CDevImpl::AddReportInquiryEnum, which writes to the same task,
// so they land in sequence too.
#define OS_UNIT "dev_cdevimpl"
// The report inquiry: tells the front end what the connected scanner can do beyond the settings' own values.

#include <cstdlib>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_configtext.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr EDBCONFIGTARGET kInquiryModel = DB_CONFIGTARGET_MODEL;
// Marks a feature row that no setting decides. InquiryIsFeatureThere tests for it before it asks
// the database about the id.
constexpr EDBID kInquiryNoId = static_cast<EDBID>(0);

// Keys of the model configuration of which an element needs one.
enum InquiryNeeds { NeedsNothing, NeedsPrintOnImage, NeedsPrinting };

// Settings whose current limits are reported.
struct InquiryRange {
    const char* id;
    EDBID setting;
    // Comes on top of support for the setting: WriteModel asks the database only once this need is
    // met.
    InquiryNeeds needs;
};
// Written in this order. A row whose setting is unsupported or can't be found leaves no element.
constexpr InquiryRange kInquiryRanges[] = {
    {"multifeedlength", DB_ID_PAGESIZELIMIT, NeedsNothing},
    {"printerposition", DB_ID_PRINTERPOSITION, NeedsNothing},
    {"printonimagepositionx", DB_ID_PRINTONIMAGEPOSITIONX, NeedsPrintOnImage},
    {"printonimagepositiony", DB_ID_PRINTONIMAGEPOSITIONY, NeedsPrintOnImage},
    {"printerindexresetvalue", DB_ID_PRINTERINDEXRESETVALUE, NeedsNothing},
    {"printerfontresize", DB_ID_PRINTERFONTRESIZE, NeedsPrinting},
};

// Settings whose default choices are reported.
struct InquiryChoices {
    const char* id;
    EDBID setting;
    // If true, WriteChoices first asks whether the setting is supported. If false, the row goes
    // straight to InquiryWriter::Choices, which still writes nothing when it finds no datum or no
    // lookup.
    bool mustbesupported;
};
// Written in this order. The rows for filternoise, printerfont and splitdocumentlengthmode have a
// further condition in WriteChoices, and the two color modes a second place to look in
// InquiryWriter::Choices, so changing their settings here means changing those tests too.
constexpr InquiryChoices kInquiryChoices[] = {
    {"adfhandling", DB_ID_FEEDERMODE, false},
    {"background", DB_ID_BACKGROUND, false},
    {"blankimagemode", DB_ID_BLANKPAGEMODE, false},
    {"documenttype", DB_ID_DOCUMENTTYPE, false},
    {"filternoise", DB_ID_NOISEFILTER, true},
    {"imagecroppingmode", DB_ID_CROPPINGMODE, false},
    {"imagerotateorthogonal", DB_ID_ORTHOGONALROTATE, false},
    {"multifeedresponse", DB_ID_MULTIFEEDRESPONSE, false},
    {"paperjamresponse", DB_ID_PAPERJAMRESPONSE, true},
    {"papersource", DB_ID_PAPERSOURCE, false},
    {"patchtogglemode", DB_ID_TOGGLEPATCH, false},
    {"colorbrightnessmode", DB_ID_COLORBRIGHTNESSMODE, false},
    {"colorbalancemode", DB_ID_COLORBALANCEMODE, false},
    {"edgefill", DB_ID_IMAGEEDGEFILL, false},
    {"printerfont", DB_ID_PRINTERFONT, true},
    {"printerindexformat", DB_ID_PRINTERINDEXFORMAT, true},
    {"printerindexincrement", DB_ID_PRINTERINDEXINCREMENT, true},
    {"printerindexreset", DB_ID_PRINTERINDEXRESET, true},
    {"adftimeoutresponse", DB_ID_TRANSPORTTIMEOUTRESPONSE, true},
    {"adfactivefeed", DB_ID_ADFACTIVEFEED, true},
    {"adfseparation", DB_ID_ADFSEPARATION, true},
    {"sleevedocument", DB_ID_SLEEVEDOCUMENT, true},
    {"sleevemultidoclocate", DB_ID_SLEEVEMULTIDOCLOCATE, true},
    {"flatbedmultidoclocate", DB_ID_FLATBEDMULTIDOCLOCATE, true},
    {"splitdocumentcount", DB_ID_SPLITDOCUMENTCOUNT, true},
    {"splitdocumentlengthmode", DB_ID_SPLITDOCUMENTLENGTHMODE, true},
    {"intelligentdocumentprotection", DB_ID_INTELLIGENTDOCUMENTPROTECTION, true},
};

// Features, by a setting or by the key of the same name in the model configuration; with neither, always there.
struct InquiryFeature {
    const char* id;
    EDBID setting;
    // Goes before the setting: when a key is given, the setting is not looked at.
    const char* key;
    const char* otherkey;  // needed too
};
// For example, "stampedstringsupported" is reported only if the model configuration has both that
// key and "stamp", while "endofsheet" has neither setting nor key and is reported for every model.
constexpr InquiryFeature kInquiryFeatures[] = {
    {"autocolorcontent", DB_ID_AUTOCOLORCONTENT, nullptr, nullptr},
    {"autocolorignorebackground", DB_ID_AUTOCOLORIGNOREBACKGROUND, nullptr, nullptr},
    {"barcodeenhancement", DB_ID_BARCODEENHANCEMENT, nullptr, nullptr},
    {"ecdoenum", DB_ID_ECDO, nullptr, nullptr},
    {"ecdoincludenondropped", DB_ID_ECDOINCLUDENONDROPPED, nullptr, nullptr},
    {"holefillenabled", DB_ID_HOLEFILLENABLED, nullptr, nullptr},
    {"ia", kInquiryNoId, "ia", nullptr},
    {"iacheckdigit", DB_ID_CHECKDIGIT, nullptr, nullptr},
    {"paperdetectable", kInquiryNoId, "paperdetectable", nullptr},
    {"powerofftimeoutenabled", DB_ID_POWEROFFTIMEOUTENABLED, nullptr, nullptr},
    {"preview", kInquiryNoId, "preview", nullptr},
    {"printerhighres", kInquiryNoId, "printerhighres", nullptr},
    {"printerwritesequencemessage1", DB_ID_PRINTERWRITESEQUENCEMESSAGE1, nullptr, nullptr},
    {"printerwritesequencemessage2", DB_ID_PRINTERWRITESEQUENCEMESSAGE2, nullptr, nullptr},
    {"printerwritesequencemessage3", DB_ID_PRINTERWRITESEQUENCEMESSAGE3, nullptr, nullptr},
    {"printerwritesequencemessage4", DB_ID_PRINTERWRITESEQUENCEMESSAGE4, nullptr, nullptr},
    {"printerwritesequencemessage5", DB_ID_PRINTERWRITESEQUENCEMESSAGE5, nullptr, nullptr},
    {"printerwritesequencemessage6", DB_ID_PRINTERWRITESEQUENCEMESSAGE6, nullptr, nullptr},
    {"printonimage", kInquiryNoId, "printonimage", nullptr},
    {"prompttostart", kInquiryNoId, "prompttostart", nullptr},
    {"dualstacking", kInquiryNoId, "dualstacking", nullptr},
    {"dualstackingpatchtype10thru15", kInquiryNoId, "dualstackingpatchtype10thru15", "dualstacking"},
    {"cartridgedetect", kInquiryNoId, "cartridgedetect", nullptr},
    {"textenhancement", DB_ID_TEXTENHANCEMENT, nullptr, nullptr},
    {"endofsheet", kInquiryNoId, nullptr, nullptr},
    {"stamp", kInquiryNoId, "stamp", nullptr},
    {"stampedstringsupported", kInquiryNoId, "stampedstringsupported", "stamp"},
    {"autoatpbasic", kInquiryNoId, "autoatpbasic", nullptr},
    {"eolreset", kInquiryNoId, "eolreset", nullptr},
    {"snaptosize", kInquiryNoId, "snaptosize", nullptr},
    {"qvloguseszip", kInquiryNoId, nullptr, nullptr},
};

// Writes the elements; each method answers to one form of them.
class InquiryWriter {
public:
    // The writer borrows both pointers and deletes neither, so they must outlive it.
    InquiryWriter(CDatabase* database, COsXmlTask* task) : m_database(database), m_task(task) {}

    bool Has(const char* key, EDBCONFIGTARGET target = kInquiryModel) const { return m_database->ConfigExists(key, target); }
    const char* Text(const char* key, EDBCONFIGTARGET target) const { return DevConfigText(m_database, key, target); }
    // Turns a missing list into an empty string, so that callers can test the first character
    // without a null check.
    const char* First(const char* name, EDBCONFIGTARGET target = kInquiryModel) const
    {
        const char* const value = m_database->ConfigEnumGetFirst(name, target);
        return value ? value : "";
    }

    // The value must not be null, as its first character is read at once; an empty one leaves no
    // element.
    void String(const char* id, const char* value, bool cdata)
    {
        if (!value[0])
            return;
        // The 2 is the nesting depth, one below the 1 with which Write starts "reportinquiry".
        m_task->StartCommand("string", 2);
        m_task->AddArgument("id", id);
        if (cdata)
            m_task->AddArgumentSafe("value", value);
        else
            m_task->AddArgument("value", value);
        m_task->FinalizeCommand("string");
    }

    void Range(const char* id, int min, int max)
    {
        m_task->StartCommand("range", 2);
        m_task->AddArgument("id", id);
        m_task->AddArgument("rangemin", min);
        m_task->AddArgument("rangemax", max);
        m_task->FinalizeCommand("range");
    }

    // One value, unless it is empty.
    void Single(const char* id, const char* value)
    {
        if (!value[0])
            return;
        m_task->StartCommand("enum", 2);
        m_task->AddArgument("id", id);
        m_task->AddArgument("value", value);
        m_task->FinalizeCommand("enum");
    }

    // A list of the model configuration, also when it is empty.
    int List(const char* id, const char* name, EDBCONFIGTARGET target = kInquiryModel, unsigned depth = 2)
    {
        int count = 0;
        m_task->StartCommand("enum", depth);
        m_task->AddArgument("id", id);
        // The value just written is the handle for finding the next one. The count goes up once
        // for each value, and AddReportInquiryEnum relies on it to tell its caller whether
        // anything was listed.
        for (const char* value = m_database->ConfigEnumGetFirst(name, target); value;
             value = m_database->ConfigEnumGetNext(name, value, target), ++count)
            m_task->AddArgument("value", value);
        m_task->FinalizeCommand("enum");
        return count;
    }
    // The id is both the name of the configuration list and the id written. The test on the first
    // value avoids the empty element that List alone would leave.
    void ListIfAny(const char* id)
    {
        if (First(id)[0])
            List(id, id);
    }

    // Goes from the setting to its datum, from there to its lookup table, and writes the lexicon
    // text of each default item. Without a datum or a lookup there is no element at all.
    void Choices(const InquiryChoices& choices)
    {
        CDbDatum* datum = m_database->Find(choices.setting);
        // These two settings are looked for in the front color bin when the plain search finds
        // nothing.
        if (!datum && (choices.setting == DB_ID_COLORBRIGHTNESSMODE || choices.setting == DB_ID_COLORBALANCEMODE))
            datum = m_database->FindInBin(DB_BIN_COLOR_FRONT, choices.setting);
        const DbLookup2* const lookup = datum ? m_database->LookupGet(datum) : nullptr;
        if (!lookup)
            return;
        m_task->StartCommand("enum", 2);
        m_task->AddArgument("id", choices.id);
        // Counts the default items, not the current ones, so the index below must go to
        // EnumGetDefaultItem as well.
        const int count = m_database->EnumGetDefaultItemCount(datum);
        for (int index = 0; index < count; ++index) {
            const DbLookup2Enum* const entry =
                m_database->LookupDbEnum(lookup, m_database->EnumGetDefaultItem(datum, index));
            // An item without a lexicon text is passed over. The element has been started by now,
            // so it may end up with no values.
            if (entry && entry->lexicon && entry->lexicon[0])
                m_task->AddArgument("value", entry->lexicon);
        }
        m_task->FinalizeCommand("enum");
    }

private:
    CDatabase* m_database;
    COsXmlTask* m_task;
};

// The tests run from the strongest to the weakest: a configuration key decides alone, then a row
// without a setting counts as present, and only then is the setting's support asked for.
bool InquiryIsFeatureThere(CDatabase* database, const InquiryFeature& feature)
{
    if (feature.key)
        return database->ConfigExists(feature.key, kInquiryModel) &&
               (!feature.otherkey || database->ConfigExists(feature.otherkey, kInquiryModel));
    if (feature.setting == kInquiryNoId)
        return true;
    // Depends on another setting as well as its own: without DB_ID_ECDO it is not reported even if
    // it is supported itself.
    if (feature.setting == DB_ID_ECDOINCLUDENONDROPPED && !database->IsIdSupported(DB_ID_ECDO))
        return false;
    // DB_ID_ECDO needs a real choice: with one current item the feature is left out, with two it
    // is reported.
    return database->IsIdSupported(feature.setting) &&
           (feature.setting != DB_ID_ECDO || database->EnumGetCurrentItemCount(DB_ID_ECDO) > 1);
}

// True if the text starts with a number other than zero. "12AB" gives 12 and counts, while "",
// "000" and "AB12" give 0 and don't. A number too long for the type is clamped to its limit, so it
// still counts.
bool InquiryIsNumber(const char* serialnumber)
{
    return strtoll(serialnumber, nullptr, 10) != 0;
}

// The report of one scanner. Its steps follow the order of the elements.
class InquiryReport {
public:
    // The device counts as a flatbed only if a flatbed model is configured and a feeder model is
    // not. With both, or with neither, the feeder is the target.
    explicit InquiryReport(CDevImpl& device)
        : m_device(device), m_database(device.m_pod->database), m_task(device.m_pod->inquirytask),
          m_writer(m_database, m_task),
          m_isflatbed(!m_writer.Has("model", DB_CONFIGTARGET_ADF) && m_writer.Has("model", DB_CONFIGTARGET_FLATBED)),
          m_target(m_isflatbed ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF),
          m_printonimage(m_writer.Has("printonimage")), m_printing(m_writer.Has("printer") || m_printonimage)
    {
    }

    // Needs a task that isn't null, which CreateReportInquiry checks. Everything between the start
    // and the finalize becomes a child of the element, including what the sorter adds.
    void Write()
    {
        m_task->StartNonTask("reportinquiry", 1);
        WriteIdentity();
        WriteModel();
        WriteChoices();
        WriteFeatures();
        m_task->FinalizeNonTask("reportinquiry");
    }

private:
    void WriteIdentity();
    void WriteModel();
    void WriteLimits();
    void WriteChoices();
    void WriteFeatures();
    // Takes the limits from the configuration, with the id as the key, whereas the table of ranges
    // reports the current limits of settings.
    void WriteRange(const char* id, EDBCONFIGTARGET target)
    {
        m_writer.Range(id, m_database->ConfigRangeGetMin(id, target), m_database->ConfigRangeGetMax(id, target));
    }

    // Members are initialized in the order declared here, and later ones use earlier ones: the
    // writer needs the database and the task, m_isflatbed needs the writer, m_target needs
    // m_isflatbed, and m_printing needs m_printonimage. Keep this order.
    CDevImpl& m_device;
    CDatabase* const m_database;
    COsXmlTask* const m_task;
    InquiryWriter m_writer;
    const bool m_isflatbed;  // without a feeder
    const EDBCONFIGTARGET m_target;
    const bool m_printonimage;
    // True with a "printer" key or with "printonimage", so a model that only prints on the image
    // still reports the printer font.
    const bool m_printing;
};

void InquiryReport::WriteIdentity()
{
    m_writer.String("model", m_writer.Text("model", m_target), true);
    if (m_isflatbed)
        return;
    // Beside a feeder, the flatbed is named by its model if one is configured, otherwise by its
    // friendly name.
    const bool hasmodel = m_writer.Has("model", DB_CONFIGTARGET_FLATBED);
    m_writer.String("modelflatbed", m_writer.Text(hasmodel ? "model" : "devicefriendlyname", DB_CONFIGTARGET_FLATBED), true);
    // The scanner is asked only when the configuration holds no usable number and the setting is
    // supported.
    if (!InquiryIsNumber(m_writer.Text("serialnumber", kInquiryModel)) && m_database->IsIdSupported(DB_ID_SERIALNUMBER))
        m_device.AskSerialNumber(kDevAdf);
    // Read again rather than kept from above, so that a number which AskSerialNumber has put into
    // the configuration is picked up. Without one, no element is written.
    if (const char* const serialnumber = m_writer.Text("serialnumber", kInquiryModel); InquiryIsNumber(serialnumber))
        m_writer.String("serialnumber", serialnumber, false);
}

// What the model configuration knows.
void InquiryReport::WriteModel()
{
    // A return of 0 means that nothing was written, so the second list can take the same id
    // without making a duplicate element.
    if (m_device.AddReportInquiryEnum(m_target, "barcodetype", "barcodetype") == 0)
        m_device.AddReportInquiryEnum(m_target, "ziriv_barcodetype", "barcodetype");
    m_device.AddReportInquiryEnum(m_target, "barcodesearchmode", "barcodesearchmode");
    m_device.AddReportInquiryEnum(m_target, "barcodesearcharea", "barcodesearcharea");
    // The key tested depends on the device, but the limits are read under "barcodecount" from the
    // device's own target.
    if (m_writer.Has(m_isflatbed ? "barcodecount_flatbed_rangemax" : "barcodecount_adf_rangemax"))
        WriteRange("barcodecount", m_target);
    // Written even when the list is empty, unlike the consumable meter types below.
    m_writer.List("cameratype", "cameratype");
    m_writer.ListIfAny("consumablemetertype");
    if (m_database->IsIdSupported(DB_ID_DIAGCLEANMODE))
        m_writer.Single("diagnostictype", "diagcleanmode");
    // The device's own value goes first; the model's stands in when that is empty.
    const char* const frontside = m_writer.First("frontside", m_target);
    m_writer.Single("frontside", frontside[0] ? frontside : m_writer.First("frontside"));
    m_writer.List("imageformat", "imageformat");
    // The list is reported only if "none" is among its values.
    if (m_database->ConfigEnumExists("indexingformat", "none", kInquiryModel))
        m_writer.List("indexingformat", "indexingformat");
    m_writer.Single("printer", m_writer.Text("printer", kInquiryModel));
    for (const InquiryRange& range : kInquiryRanges) {
        // On a model without "printonimage", for example, the two image position rows give false
        // here; the datum then stays null and no range is written.
        const bool possible =
            range.needs == NeedsNothing || (range.needs == NeedsPrintOnImage ? m_printonimage : m_printing);
        CDbDatum* const datum =
            possible && m_database->IsIdSupported(range.setting) ? m_database->Find(range.setting) : nullptr;
        if (datum)
            m_writer.Range(range.id, m_database->RangeGetCurrentMin(datum), m_database->RangeGetCurrentMax(datum));
    }
    // The actions are read from the configuration, but whether they are reported hangs on a
    // setting.
    if (m_database->IsIdSupported(DB_ID_PATCHTYPE10))
        m_writer.ListIfAny("patchtypeaction");
    m_writer.Single("resolutionxoptical", m_writer.First("resolutionxoptical"));
    WriteLimits();
    m_writer.Single("ocpconfigurability", m_writer.First("ocpconfigurability"));
    m_writer.Single("backgroundsidessame", m_writer.First("backgroundsidessame"));
}

void InquiryReport::WriteLimits()
{
    // Read from the flatbed's configuration whichever device the report is about; nothing is
    // written if it is empty.
    m_writer.Single("sheetalignment", m_writer.Text("sheetalignment", DB_CONFIGTARGET_FLATBED));
    // The minimum comes from the configuration in either case. The maximum does so only with
    // "usesheetheight"; otherwise it is the current value of the physical height setting.
    m_writer.Range("sheetheight", m_database->ConfigRangeGetMin("sheetheight", m_target),
                   m_writer.Has("usesheetheight") ? m_database->ConfigRangeGetMax("sheetheight", m_target)
                                                  : m_database->GetCurrentLongFromId(DB_ID_PHYSICALHEIGHTADJUST));
    WriteRange("sheetwidth", m_target);
    if (m_database->IsIdSupported(DB_ID_THINTHICKENAMOUNT))
        WriteRange("thinthickenamount", kInquiryModel);
    if (m_database->IsIdSupported(DB_ID_SPLITDOCUMENTLENGTH1))
        WriteRange("splitdocumentlength", kInquiryModel);
}

void InquiryReport::WriteChoices()
{
    for (const InquiryChoices& choices : kInquiryChoices) {
        // Any one of these drops the row. The noise filter needs a value in the configuration
        // besides its support, and the length mode is left out when the document count isn't
        // supported, even if the mode itself is.
        if ((choices.mustbesupported && !m_database->IsIdSupported(choices.setting)) ||
            (choices.setting == DB_ID_NOISEFILTER && !m_writer.First("filternoise")[0]) ||
            (choices.setting == DB_ID_PRINTERFONT && !m_printing) ||
            (choices.setting == DB_ID_SPLITDOCUMENTLENGTHMODE && !m_database->IsIdSupported(DB_ID_SPLITDOCUMENTCOUNT)))
            continue;
        m_writer.Choices(choices);
    }
    m_writer.ListIfAny("paperdestination");
    if (m_writer.Has("stamp"))
        m_writer.ListIfAny("stampgraphicfileformat");
    m_device.AddReportInquiryEnum(m_target, "imagerotateorthogonalcharset", "imagerotateorthogonalcharset");
    // The test for a first flatbed type keeps the wrapper from being written around an empty list.
    // The list is nested one level deeper, hence the 3.
    if ((m_writer.Has("inquiryflatbed") || m_writer.Has("inquiryflatbedaccessory")) && m_writer.First("flatbedtype")[0]) {
        m_task->StartCommand("inquiryflatbed", 2);
        m_writer.List("flatbedtype", "flatbedtype", kInquiryModel, 3);
        m_task->FinalizeCommand("inquiryflatbed");
    }
}

void InquiryReport::WriteFeatures()
{
    // The comparison is exact, case included. The permissions go out as a range whose two ends are
    // equal, so the reader gets one number from either.
    if (strcmp(m_writer.Text("callername", kInquiryModel), "twain") == 0) {
        const int permissions = CDbProfileList::CheckConfig(DB_PROFILECONFIG_ALL);
        m_writer.Range("profileconfig", permissions, permissions);
    }
    // Needs both keys, and gets a "supported" element of its own inside "stamp", apart from the
    // general one below.
    if (m_writer.Has("stamp") && m_writer.Has("stampcount")) {
        m_task->StartCommand("stamp", 2);
        m_task->StartCommand("supported", 3);
        m_task->AddArgument("id", "stampcount");
        m_task->FinalizeCommand("supported");
        m_task->FinalizeCommand("stamp");
    }
    // All features share this one element, one id each. It is never empty, since the table has
    // rows that are always there.
    m_task->StartCommand("supported", 2);
    for (const InquiryFeature& feature : kInquiryFeatures)
        if (InquiryIsFeatureThere(m_database, feature))
            m_task->AddArgument("id", feature.id);
    m_task->FinalizeCommand("supported");

    // The sorter writes into the same task, so this must come before Write finalizes the element.
    // A failure is logged and the report goes on without stopping.
    if (CDbSorter* const sorter = m_database->GetDbSorter(); sorter && sorter->UpdateReportInquiry(m_task) != OS_STS_SUCCESS)
        OsLogError("CreateReportInquiry: error adding Sorter data to <reportinquiry>...");
    if (const char* const sortapp = m_writer.Text("sortapp", kInquiryModel); sortapp[0])
        m_task->AddPassThrough(sortapp);
}

}  // namespace

// Gives an empty string, not null, when there is no task or no text yet. The text comes from the
// task, which the destructor deletes, so it should not be kept beyond the device object.
const char* CDevImpl::GetReportInquiry()
{
    const char* const text = m_pod->inquirytask ? m_pod->inquirytask->GetTaskBuffer() : nullptr;
    return text ? text : "";
}

// Returns how many values were written, with 0 for no element at all. The name picks the list and
// the id is what the front end sees; they differ for "ziriv_barcodetype". The inquiry task must
// exist, as it is not tested here.
int CDevImpl::AddReportInquiryEnum(EDBCONFIGTARGET target, const char* name, const char* id)
{
    InquiryWriter writer(m_pod->database, m_pod->inquirytask);
    return writer.First(name, target)[0] ? writer.List(id, name, target) : 0;
}

void CDevImpl::CreateReportInquiry()
{
    // The task is missing if it couldn't be made, or if InterfaceOpen returned before
    // CreateSessionObjects; then there is simply no report.
    if (m_pod->inquirytask)
        InquiryReport(*this).Write();
}
