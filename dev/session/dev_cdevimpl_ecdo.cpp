// Fills the database's two dropout colour tables, one for ordinary and one for custom colours, and
// prepares and ends the learning of a custom one. GetEcdo writes one XML question, puts it to the
// feeder and, if present, the flatbed, parses both replies into temporary lists and copies the
// common entries behind a fixed "(none)". An empty name ends a list throughout, so tables are
// cleared before they are filled. Learning is a pair: EcdoCustomBegin keeps the settings in
// m_pod->beforelearning and sets up a plain front side scan, and EcdoCustomEnd reloads the colours
// and puts the settings back.
#define OS_UNIT "dev_cdevimpl"
// The dropout colours that the scanner or its image processing offers, and the learning of a new one.

#include <algorithm>
#include <cstring>
#include <iterator>
#include <memory>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// What a reply fills at most; entry 0 of the database's tables is its own.
constexpr int kEcdoMost = 62;
// ParseEcdo stops as soon as either limit is reached and has no other bound for its writes, so
// neither may exceed the size of its array.
constexpr int kEcdoCustomMost = 9;

// Compared and stored as a name; the text shown for it comes from the labels.
constexpr char kEcdoNone[] = "(none)";

// The colours of one scanner part.
struct EcdoLists {
    DbEcdoHeader list;
    DbEcdoCustomHeader custom;
};

// Sets just these fields and leaves the others as they are, so the caller clears the table first.
void EcdoInitFirst(DbEcdo& entry, const char* text, const char* algorithm)
{
    constexpr int kNoneValue = 2;
    entry.value = kNoneValue;
    COsString::SStrCpy(entry.name, sizeof entry.name, kEcdoNone);
    COsString::SStrCpy(entry.nameflatbed, sizeof entry.nameflatbed, kEcdoNone);
    COsString::SStrCpy(entry.text, sizeof entry.text, text);
    COsString::SStrCpy(entry.algorithm, sizeof entry.algorithm, algorithm);
}

// Takes the array by reference, so that the ordinary and the custom table can share the code and a
// table without an empty entry still ends at N. The comparison is case-sensitive, and an empty
// name is not found.
template <size_t N>
bool EcdoExists(const char* name, const DbEcdo (&entries)[N])
{
    for (const DbEcdo& entry : entries) {
        if (!entry.name[0])
            return false;
        if (strcmp(entry.name, name) == 0)
            return true;
    }
    return false;
}

// Logs a table up to its first empty name, and costs next to nothing while debug logging is off.
template <size_t N>
void EcdoDump(const char* what, const char* whose, const DbEcdo (&entries)[N])
{
    if (!OsLogIsDebug())
        return;
    for (size_t index = 0; index < N && entries[index].name[0]; ++index)
        OsLogDebug("GetEcdo(): %s (%s) Item#=<%d>; szEcdo=<%s>; szText=<%s>; szAlgorithm=<%s>", what, whose,
                   static_cast<int>(index), entries[index].name, entries[index].text, entries[index].algorithm);
}

// Goes to the first element of the reply, and reads it when it is the status.
bool EcdoIsRefused(COsXml& xml)
{
    char name[64] = "";
    // A reply that does not begin with a status is not a refusal; ParseEcdo then goes on from
    // where the reader stands.
    if (xml.NodeChild() != OS_STS_SUCCESS || xml.NodeGetName(name, sizeof name) != OS_STS_SUCCESS ||
        strcmp(name, "reportstatus") != 0)
        return false;
    char word[64] = "";
    // The pop brings the reader back to the status element, from which ParseEcdo steps to its
    // sibling, the list.
    xml.NodePush();
    if (xml.NodeChild() == OS_STS_SUCCESS)
        xml.NodeGetContent(word, sizeof word);
    xml.NodePop();
    // A status without any content leaves the word empty and so counts as a refusal.
    if (strcmp(word, "success") == 0)
        return false;
    OsLogError("<reportstatus> from <getecdo> failed...<%s>", word);
    return true;
}

// Appends a copy behind the entries that are there. The last entry stays empty, as the table's end.
class EcdoTable {
public:
    // Entry 0 is skipped because it holds "(none)". With N = 4, entries 1 and 2 can be filled, and
    // entry 3 is not written, so it ends the table provided the caller has cleared it.
    template <size_t N>
    explicit EcdoTable(DbEcdo (&entries)[N]) : m_next(entries + 1), m_end(entries + N - 1)
    {
    }

    void Add(const DbEcdo& entry)
    {
        // A full table drops further entries without a message.
        if (m_next == m_end)
            return;
        *m_next = entry;
        // Both slots know the colour by the same name here. The size is that of name, so
        // nameflatbed must not be smaller.
        memcpy(m_next->nameflatbed, entry.name, sizeof entry.name);
        ++m_next;
        m_filled = true;
    }
    // Tells whether anything was added, not whether the table is full.
    bool IsFilled() const { return m_filled; }

private:
    DbEcdo* m_next;
    DbEcdo* m_end;
    bool m_filled = false;
};

}  // namespace

// ---- The lists ----

bool CDevImpl::ItemExistsInEcdoList(const char* name, const DbEcdoHeader* list)
{
    return EcdoExists(name, list->ecdo);
}

bool CDevImpl::ItemExistsInEcdoCustomList(const char* name, const DbEcdoCustomHeader* list)
{
    return EcdoExists(name, list->ecdo);
}

// The children of reportecdo are a name, its text and its algorithm in turn. What is missing is as in the entry before.
EDEVSTS CDevImpl::ParseEcdo(const char* reply, DbEcdoHeader* list, DbEcdoCustomHeader* customlist)
{
    constexpr int kAtoms = 4096;
    // Cleared before anything can fail, so a refused or unreadable reply leaves two empty lists.
    memset(list, 0, sizeof *list);
    memset(customlist, 0, sizeof *customlist);

    COsXml xml;
    xml.SetAtomIncrement(kAtoms);
    // A missing reply takes the same error path as one that cannot be loaded.
    if (const EOSSTS status = reply ? xml.DocumentLoad(reply) : OS_STS_NODATA) {
        OsLogError("Fail to DocumentLoad...%d", status);
        return DEV_STS_FAIL;
    }
    if (EcdoIsRefused(xml))
        return DEV_STS_FAIL;
    char name[64] = "";
    // A reply without a list is still a success; the caller sees it by the empty first name.
    if (xml.NodeSibling() != OS_STS_SUCCESS || xml.NodeGetName(name, sizeof name) != OS_STS_SUCCESS ||
        strcmp(name, "reportecdo") != 0)
        return DEV_STS_SUCCESS;

    // Declared outside the loop because name and text carry over to the next entry when the reply
    // leaves them out.
    DbEcdo entry{};
    int count = 0;
    int customcount = 0;
    bool more = xml.NodeChild() == OS_STS_SUCCESS;
    // Reads the current element when it has that name, and goes on to the next one.
    const auto take = [&](const char* wanted, char* content, int size) {
        // On a mismatch the reader stays where it is, so the next call can try the same element
        // under another name.
        if (!more || xml.NodeGetName(name, sizeof name) != OS_STS_SUCCESS || strcmp(name, wanted) != 0)
            return false;
        xml.NodeGetContent(content, size);
        more = xml.NodeSibling() == OS_STS_SUCCESS;
        return true;
    };
    // Reaching one limit ends both lists: after the ninth custom colour, ordinary ones that follow
    // are not read either.
    while (more && count < kEcdoMost && customcount < kEcdoCustomMost) {
        const bool named = take("ecdo", entry.name, sizeof entry.name);
        const bool described = take("text", entry.text, sizeof entry.text);
        const bool typed = take("algorithm", entry.algorithm, sizeof entry.algorithm);
        // Without this step the reader would stay on the unknown element and the loop would not
        // end.
        if (!named && !described && !typed) {
            more = xml.NodeSibling() == OS_STS_SUCCESS;  // an element that nobody knows
            continue;
        }
        // Unlike name and text, the algorithm does not carry over. After a "pmcdo" entry, one
        // without an algorithm becomes "normal" and goes to the ordinary list.
        if (!typed)
            COsString::SStrCpy(entry.algorithm, sizeof entry.algorithm, "normal");
        // Whatever is none of these three counts as custom, "discovery" for example. Only the
        // counter of the chosen list advances, so both lists stay without gaps.
        const bool custom = strcmp(entry.algorithm, "normal") != 0 && strcmp(entry.algorithm, "normalformdata") != 0 &&
                            strcmp(entry.algorithm, "pmcdo") != 0;
        (custom ? customlist->ecdo[customcount++] : list->ecdo[count++]) = entry;
    }
    return DEV_STS_SUCCESS;
}

// Asks the scanner's module, or else the image processing, of one slot.
bool CDevImpl::QueryEcdo(EDBID_FIRMWARE firmware, COsXmlTask* task, DbEcdoHeader* list, DbEcdoCustomHeader* customlist)
{
    const bool adf = firmware == DB_ID_FIRMWARE_ENUM_ADF;
    CDevDevice* const device = m_pod->devdevice;
    // The setting decides who is asked. When the scanner's module is asked and fails, the image
    // processing is not tried as a second choice.
    if (m_pod->database->ConfigExists("ecdo", adf ? DB_CONFIGTARGET_ADF : DB_CONFIGTARGET_FLATBED) && device) {
        // The reply is parsed before the lock is given back, and only a lock that was gained here
        // is released.
        const bool locked = device->ResourceLock(false) == DEV_STS_SUCCESS;
        const EDEVSTS status = ParseEcdo(device->ScannerEntry(firmware, task), list, customlist);
        if (locked)
            device->ResourceUnlock(false);
        return status == DEV_STS_SUCCESS;
    }
    CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_PROCESSING, firmware);
    // Returns without touching the lists, so a caller that goes on to use them must empty them
    // itself.
    if (!ziriv || !(adf ? ziriv->HaveAdfZiriv() : ziriv->HaveFlatbedZiriv()))
        return false;
    return ParseEcdo(ziriv->ZuvOrare(task, /*text=*/nullptr, /*forwardall=*/false, /*lock=*/true), list, customlist) ==
           DEV_STS_SUCCESS;
}

// The same question later goes to the flatbed too, but its language is chosen by the feeder's
// configuration.
static void EcdoWriteQuestion(CDatabase* database, COsXmlTask& task)
{
    const bool askscanner = database->ConfigExists("ecdo", DB_CONFIGTARGET_ADF);
    task.StartTask(0, 0, nullptr, nullptr);
    task.StartCommand("getecdo", 1);
    task.AddArgument("language", database->ConfigUseLanguage(askscanner, DB_ID_FIRMWARE_ENUM_ADF));
    task.AddArgument("ecdotype", database->ConfigExists("ecdocustom", DB_CONFIGTARGET_MODEL) ? "all" : "default");
    task.FinalizeCommand("getecdo");
    task.FinalizeTask();
}

// With a flatbed, only what both offer can be chosen. Whether there is anything but "(none)".
static bool EcdoFillChoices(const EcdoLists& adf, const EcdoLists* flatbed, DbEcdoHeader* choices,
                            DbEcdoCustomHeader* customchoices)
{
    // The algorithm is the outer loop, so the choices are grouped by it and keep the reply's order
    // within a group. A reply with A normal, B pmcdo and C normal gives B, A, C in entries 1 to 3.
    // If the table fills up, the "normal" ones are the first to be lost.
    EcdoTable table(choices->ecdo);
    for (const char* const algorithm : {"pmcdo", "normalformdata", "normal"})
        for (const DbEcdo& entry : adf.list.ecdo)
            if (entry.name[0] && strcmp(entry.algorithm, algorithm) == 0 &&
                (!flatbed || CDevImpl::ItemExistsInEcdoList(entry.name, &flatbed->list)))
                table.Add(entry);
    // Custom colours keep the order of the reply. As above, the flatbed is matched by name alone,
    // and the entry that is copied is the feeder's.
    EcdoTable customtable(customchoices->ecdo);
    for (const DbEcdo& entry : adf.custom.ecdo)
        if (entry.name[0] && (!flatbed || CDevImpl::ItemExistsInEcdoCustomList(entry.name, &flatbed->custom)))
            customtable.Add(entry);
    return table.IsFilled() || customtable.IsFilled();
}

EDEVSTS CDevImpl::GetEcdo()
{
    CDatabase* const database = m_pod->database;
    // Set to 0 first, so that each early return below leaves it saying that there are no colours.
    database->ConfigSetNumber("gotecdovalues", 0, DB_CONFIGTARGET_MODEL);

    DbEcdoHeader* const header = database->DeviceGetEcdoHeader();
    DbEcdoCustomHeader* const customheader = database->DeviceGetEcdoCustomHeader();
    memset(header, 0, sizeof *header);
    memset(customheader, 0, sizeof *customheader);
    const char* const none = database->LabelGet("enum_ecdo_(none)", "???", -1);
    // In place before anything is asked, so "(none)" can be chosen even if the scanner offers
    // nothing or memory runs out.
    EcdoInitFirst(header->ecdo[0], none, "normal");
    EcdoInitFirst(customheader->ecdo[0], none, "discovery");

    const std::unique_ptr<COsXmlTask> task(OsNew<COsXmlTask>(nullptr, kDevTaskBytes));
    const std::unique_ptr<EcdoLists> adf(OsNew<EcdoLists>());
    const std::unique_ptr<EcdoLists> flatbed(OsNew<EcdoLists>());
    if (!task || !adf || !flatbed) {
        OsLogSerious("OsMemAlloc failed...");
        return DEV_STS_FAIL;
    }
    EcdoWriteQuestion(database, *task);
    // The ordinary list decides: a feeder that names custom colours alone is treated as not
    // supporting dropout. That is no error, so the result is a success with "(none)" as the one
    // choice.
    if (!QueryEcdo(DB_ID_FIRMWARE_ENUM_ADF, task.get(), &adf->list, &adf->custom) || !adf->list.ecdo[0].name[0]) {
        OsLogDebug("GetEcdo() - ADF does not support it");
        return DEV_STS_SUCCESS;
    }
    // A flatbed that is gone does not narrow the choices; the feeder's colours are then offered as
    // they are.
    const bool hasflatbed = HasFlatbed() && !m_pod->devdevice->IsGone(kDevFlatbed);
    // An empty list, not a null one. Null would mean that there is no flatbed and let all the
    // feeder's colours through, while an empty list has nothing in common with them and leaves
    // "(none)".
    if (hasflatbed && !QueryEcdo(DB_ID_FIRMWARE_ENUM_FLATBED, task.get(), &flatbed->list, &flatbed->custom))
        *flatbed = {};
    if (EcdoFillChoices(*adf, hasflatbed ? flatbed.get() : nullptr, header, customheader))
        database->ConfigSetNumber("gotecdovalues", 1, DB_CONFIGTARGET_MODEL);

    EcdoDump("Ecdo", "ADF", adf->list.ecdo);
    EcdoDump("Ecdo", "Flatbed", flatbed->list.ecdo);
    EcdoDump("Ecdo", "final", header->ecdo);
    EcdoDump("Custom Ecdo", "ADF", adf->custom.ecdo);
    EcdoDump("Custom Ecdo", "Flatbed", flatbed->custom.ecdo);
    EcdoDump("Custom Ecdo", "final", customheader->ecdo);
    return DEV_STS_SUCCESS;
}

// ---- Learning ----

// Settings of the current image that learning keeps although it starts from the defaults.
struct EcdoKeptSetting {
    EDBID id;
    // Names the field that belongs to the setting, so that one table serves both for saving and
    // for writing back.
    int32_t DbEcdoCustomSettings::* kept;
};
static constexpr EcdoKeptSetting kEcdoKept[] = {
    {DB_ID_IMAGEFORMAT, &DbEcdoCustomSettings::imageformat}, {DB_ID_DOCUMENTTYPE, &DbEcdoCustomSettings::documenttype},
    {DB_ID_MEDIATYPE, &DbEcdoCustomSettings::mediatype},     {DB_ID_XRESOLUTION, &DbEcdoCustomSettings::xresolution},
    {DB_ID_CONTRAST, &DbEcdoCustomSettings::contrast},
};
static constexpr EcdoKeptSetting kEcdoKeptBitonal[] = {
    {DB_ID_HALFTONES, &DbEcdoCustomSettings::halftones},
    {DB_ID_THRESHOLD, &DbEcdoCustomSettings::threshold},
};
static constexpr EcdoKeptSetting kEcdoKeptColor[] = {{DB_ID_BRIGHTNESS, &DbEcdoCustomSettings::brightness}};

// Runs the action for the five common settings, then for halftones and threshold with a bitonal
// bin, or for brightness with any other.
template <class Action>
static void EcdoForKept(EDBBIN bin, Action action)
{
    std::for_each(std::begin(kEcdoKept), std::end(kEcdoKept), action);
    if (DbIsBitonalBin(bin))
        std::for_each(std::begin(kEcdoKeptBitonal), std::end(kEcdoKeptBitonal), action);
    else
        std::for_each(std::begin(kEcdoKeptColor), std::end(kEcdoKeptColor), action);
}

EDEVSTS CDevImpl::EcdoCustomBegin()
{
    CDatabase* const database = m_pod->database;
    database->SetDbState(DB_STATE_CUSTOMLEARN);
    database->ClearDbState(DB_STATE_PREVIEW);
    database->SetCurrentLongFromId(DB_ID_PREVIEWMODE, kDbFalse, false);
    // Must come before the profile reset below, which would otherwise be what EcdoCustomEnd puts
    // back.
    m_pod->beforelearning = database->Keep();

    DbEcdoCustomSettings* const settings = database->GetEcdoCustomSettings();
    const EDBBIN formerbin = database->GetBinFromWindowBin(database->GetWindowBin());
    // Read from the bin of the current window while the user's settings are still in place.
    EcdoForKept(formerbin, [&](const EcdoKeptSetting& setting) {
        settings->*setting.kept = database->GetCurrentLongFromIdBin(setting.id, formerbin);
    });
    // The cameras are read now because the reset replaces them, and the choice of colour below
    // depends on what was enabled before.
    const bool bitonalfront = database->GetCameraEnable(DB_BIN_BITONAL_FRONT);
    const bool bitonalrear = database->GetCameraEnable(DB_BIN_BITONAL_REAR);
    const bool colorfront = database->GetCameraEnable(DB_BIN_COLOR_FRONT);
    const bool colorrear = database->GetCameraEnable(DB_BIN_COLOR_REAR);

    // A plain scan of the front side, in colour when that was chosen.
    const bool folderchanged = database->ProfileGetSyncProfileFolder();
    database->ProfileReset(true);
    // The mark is taken away again unless it was there before, so that the reset does not itself
    // pass for a change of the profile folder.
    if (!folderchanged)
        database->ProfileClearSyncProfileFolder();
    database->SetCurrentLongFromId(DB_ID_COMPRESSION, DB_ID_COMPRESSION_ENUM_GROUP4, false);
    database->SetCurrentLongFromId(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT, false);
    // An enabled bitonal front wins over colour. With colour rear alone, the colour front is
    // scanned in its place; with bitonal rear and colour rear, and no front, the cameras stay as
    // the reset left them.
    if (!bitonalfront && (colorfront || (!bitonalrear && colorrear))) {
        database->SetCurrentLongFromIdBin(DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT, kDbTrue);
        database->SetCurrentLongFromIdBin(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_FRONT, kDbFalse);
    }
    database->SetCurrentWindowBin();
    database->FixImagesDifferent(true);
    database->SetCurrentLongFromId(DB_ID_FIRMWARE, DB_ID_FIRMWARE_ENUM_ADF, false);

    // Looked up again, because the reset and the camera choice may have led to another bin than
    // the one the settings were read from.
    const EDBBIN bin = database->GetBinFromWindowBin(database->GetWindowBin());
    EcdoForKept(bin, [&](const EcdoKeptSetting& setting) {
        database->SetCurrentLongFromIdBin(setting.id, bin, settings->*setting.kept);
    });
    return DEV_STS_SUCCESS;
}

// Expects an EcdoCustomBegin before it, since the kept settings are used up here. The learning
// state is cleared last, so the reload and the return of the settings still run under it.
EDEVSTS CDevImpl::EcdoCustomEnd()
{
    CDatabase* const database = m_pod->database;
    database->ReloadEcdo();  // now with what was learned
    database->PutBack(m_pod->beforelearning);
    m_pod->beforelearning = {};
    database->ClearDbState(DB_STATE_CUSTOMLEARN);
    return DEV_STS_SUCCESS;
}
