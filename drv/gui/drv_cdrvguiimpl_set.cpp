// Takes the front end's requests to set one value, a list of values or a profile, and to reset a
// setting, and turns each into changes of the settings database and a reply. A single value is
// read, compared with the current one, checked against the preview and stored; a list skips the
// comparison and the preview marks, and stores value by value. Either way the leader of the linked
// settings is written first and the others follow it. Both paths take a snapshot before they touch
// anything, and put it back on a refusal, so a refused request leaves no half of itself behind.
// The notification marks in the database collect what changed, and must be cleared before storing
// and kept until the reply is written. The two preview members carry over from one change to the
// next while updates are suspended.
#define OS_UNIT "drv_cdrvguiimpl"
// The requests that change settings. What is linked between front and rear, or between bitonal and colour, follows at once,
// and a change that the preview shows may start a new one.

#include <algorithm>
#include <climits>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdev.h"
#include "drv/drv_arguments.h"
#include "drv/drv_links.h"
#include "drv/drv_scopes.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_utf8.h"

namespace {

// The limit counts bytes, not characters, and the test is a strict one: 1023 bytes pass and 1024
// are refused.
constexpr size_t kSetValueBytes = 1024;
constexpr size_t kSetMostItems = 2048;
// More ids than this in one list are still set, but are left out of the report on all camera
// windows.
constexpr size_t kSetMostCameraWindowIds = 9;
constexpr int kSetRescanForStamp = 3;  // a value of DB_ID_FORCEPREVIEWRESCAN

// They change so much that the program is told everything anew.
constexpr EDBID kSetFullReply[] = {DB_ID_AUTOCOLORCONTENT, DB_ID_FIRMWARE,       DB_ID_IMAGEFORMAT, DB_ID_IMAGEMERGE,
                                   DB_ID_INPUTDOCUMENT,    DB_ID_SLEEVEDOCUMENT, DB_ID_WINDOWBIN};
// These describe one frame together, so a new value of one is checked with the current values of
// the others before it is stored.
constexpr EDBID kSetFrame[] = {DB_ID_FRAMEHEIGHT, DB_ID_FRAMEWIDTH, DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET,
                               DB_ID_IMAGESKEWANGLE};
// Setting them does something, also with the value that they have.
constexpr EDBID kSetAlways[] = {DB_ID_LOG,           DB_ID_SERIALNUMBER, DB_ID_METERFIRSTSCAN, DB_ID_METERLAMPFRONT,
                                DB_ID_METERLAMPREAR, DB_ID_METERPOWER,   DB_ID_METERREAREXIT,  DB_ID_METERTRANSPORT,
                                DB_ID_METERTRAY};
// The preview shows them, and can follow them by itself when it is updated automatically.
constexpr EDBID kSetShownByPreview[] = {DB_ID_AUTOMATICDESKEW,
                                        DB_ID_BACKGROUNDADJUSTAGGRESSIVENESS,
                                        DB_ID_BACKGROUNDADJUSTAPPLYTO,
                                        DB_ID_BACKGROUNDADJUSTMODE,
                                        DB_ID_BRIGHTNESS,
                                        DB_ID_COLORBALANCEAUTOMATICAGGRESSIVENESS,
                                        DB_ID_COLORBALANCEBLUE,
                                        DB_ID_COLORBALANCEGREEN,
                                        DB_ID_COLORBALANCEMODE,
                                        DB_ID_COLORBALANCERED,
                                        DB_ID_COLORBRIGHTNESSMODE,
                                        DB_ID_COLORSHARPEN,
                                        DB_ID_CONTRAST,
                                        DB_ID_ECDOAGGRESSIVENESS,
                                        DB_ID_FOREGROUNDBOLDNESSAGGRESSIVENESS,
                                        DB_ID_FOREGROUNDBOLDNESSMODE,
                                        DB_ID_HALFTONES,
                                        DB_ID_HOLEFILLENABLED,
                                        DB_ID_IMAGEEDGEBOTTOM,
                                        DB_ID_IMAGEEDGEFILL,
                                        DB_ID_IMAGEEDGEFILLALLSIDES,
                                        DB_ID_IMAGEEDGELEFT,
                                        DB_ID_IMAGEEDGERIGHT,
                                        DB_ID_IMAGEEDGETOP,
                                        DB_ID_IMAGEFILTER,
                                        DB_ID_NOISEFILTER,
                                        DB_ID_PIXELFLAVOR,
                                        DB_ID_STAMPBORDERCOLORHEX,
                                        DB_ID_STAMPBORDERTHICKNESS,
                                        DB_ID_STAMPOPACITY,
                                        DB_ID_STAMPORIENTATION,
                                        DB_ID_STAMPPOSITIONX,
                                        DB_ID_STAMPPOSITIONY,
                                        DB_ID_STREAKREMOVALAGGRESSIVENESS,
                                        DB_ID_STREAKREMOVALENABLED,
                                        DB_ID_TEXTENHANCEMENT,
                                        DB_ID_THINTHICKENAMOUNT,
                                        DB_ID_THRESHOLD};
// For these the user is always asked.
constexpr EDBID kSetNeedNewPreview[] = {DB_ID_BACKGROUND,
                                        DB_ID_DOCUMENTTYPE,
                                        DB_ID_INPUTDOCUMENT,
                                        DB_ID_MEDIATYPE,
                                        DB_ID_PREVIEWQUALITY,
                                        DB_ID_PREVIEWUPDATE,
                                        DB_ID_STAMPBORDER,
                                        DB_ID_STAMPGRAPHIC,
                                        DB_ID_STAMPGRAPHICALIGNMENT,
                                        DB_ID_STAMPGRAPHICFILENAME,
                                        DB_ID_STAMPSIDE,
                                        DB_ID_STAMPTEXT,
                                        DB_ID_STAMPTEXTCOLORHEX,
                                        DB_ID_STAMPTEXTSIZE};

bool SetIsAmong(EDBID id, const auto& ids)
{
    return std::ranges::find(ids, id) != std::ranges::end(ids);
}

// 0 when the model lacks the setting.
int SetCurrentOf(CDatabase* database, EDBID id)
{
    return database->IsIdSupported(id) ? database->GetCurrentLongFromId(id) : 0;
}

bool SetIsPreviewOn(CDatabase* database)
{
    return SetCurrentOf(database, DB_ID_PREVIEWMODE) == DB_ID_PREVIEWMODE_ENUM_TRUE;
}

bool SetIsWritable(const std::string& value)
{
    // The sequence "]]>" ends a CDATA section in XML, so a text that contains it could not be
    // carried whole inside one.
    return value.size() < kSetValueBytes && OsIsDocumentText(value) && value.find("]]>") == value.npos;
}

void SetLogDifferences(const DrvLinks& links)
{
    // Logging is all that happens here: a difference that remains after the linked settings have
    // followed does not refuse the change. The sides count only if the link spans front and rear,
    // the images only if it spans bitonal and colour.
    if (const int count = links.side ? links.database->NotifyGetSidesCount() : 0)
        OsLogSerious("There is different value between the front and rear %d...", count);
    if (const int count = links.image ? links.database->NotifyGetImagesCount() : 0)
        OsLogSerious("There is different value between the bitonal to color or color to bitonal %d...", count);
}

// Also of the linked images: they get the frame, too, and would not be cut by it.
void SetCropping(CDatabase* database, int mode)
{
    CDbDatum* const cropping = database->Find(DB_ID_CROPPINGMODE);
    // When the setting has the mode already, or the model lacks it, the linked settings are not
    // touched either.
    if (!cropping || cropping->GetCurrentLong() == mode)
        return;
    const DrvLinks links(database, cropping, DrvLinks::By::Window);
    database->SetCurrentLong(links.leader, mode, /*force=*/false);
    links.Follow();
}

// False also when the scanner refuses a value that lives there.
bool SetStoreNumber(CDatabase* database, CDev* dev, CDbDatum* datum, int number)
{
    // Storing an equal value needs force to have an effect. It is given just for the settings that
    // act on being set; for example, the same number written again to a meter is forced, the same
    // brightness is not.
    const bool again = number == datum->GetCurrentLongNoCallback() && SetIsAmong(datum->GetId(), kSetAlways);
    // Cleared first, because the status is read again after the storing. A failure left from an
    // earlier request would otherwise be taken for a refusal of this value.
    dev->SetDeviceStatusCallback(DEV_STS_SUCCESS);
    return database->SetCurrentLong(datum, number, /*force=*/again) == DB_STS_SUCCESS &&
           dev->GetDeviceStatusCallback() == DEV_STS_SUCCESS;
}

bool SetStoreText(CDatabase* database, CDev* dev, CDbDatum* datum, const std::string& text)
{
    // A copy, since the text has to be compared after the database may have replaced it.
    const std::string former = datum->GetCurrentStringNoCallback();
    dev->SetDeviceStatusCallback(DEV_STS_SUCCESS);
    if (database->SetCurrentString(datum, text.c_str()) || dev->GetDeviceStatusCallback() != DEV_STS_SUCCESS)
        return false;
    // The database keeps a text that can't be changed now, and calls that a success.
    return datum->IsModifiable() || text == former || datum->GetCurrentStringNoCallback() != former;
}

// The digits at its beginning. What doesn't fit must not turn into another number that does.
int SetLeadingNumber(const std::string& text)
{
    // "12abc" gives 12 and a text without digits gives 0. "4294967297" is clamped to INT_MAX,
    // where a plain cast to a 32-bit int would have made it 1. Numbers too long even for long long
    // are already held at its limits by strtoll.
    return static_cast<int>(std::clamp<long long>(strtoll(text.c_str(), nullptr, 10), INT_MIN, INT_MAX));
}

bool SetIsValidFrame(CDatabase* database, EDBID changed, int number)
{
    // The frame is judged as it would be after the change: the new number stands in for the
    // changed setting, and the rest comes from the database. With a width of 500 stored and 700
    // requested, 700 is checked against the current offset, height and angle.
    const auto value = [&](EDBID id) { return id == changed ? number : database->GetCurrentLongFromId(id); };
    const auto least = [&](EDBID id) { return database->RangeGetCurrentMin(database->Find(id)); };
    return database->IsValidFrame(value(DB_ID_FRAMEXOFFSET), value(DB_ID_FRAMEYOFFSET), value(DB_ID_FRAMEWIDTH),
                                  value(DB_ID_FRAMEHEIGHT), value(DB_ID_IMAGESKEWANGLE), least(DB_ID_FRAMEWIDTH),
                                  least(DB_ID_FRAMEHEIGHT), value(DB_ID_PHYSICALWIDTH), value(DB_ID_PHYSICALHEIGHTADJUST));
}

std::optional<int> SetEntryOf(CDatabase* database, const DbLookup2* lookup, const std::string& keyword)
{
    if (const DbLookup2Enum* const entry = database->LookupLexiconEnum(lookup, keyword.c_str()))
        return entry->value;
    OsLogSerious("Unrecognized lexicon enum %s...", keyword.c_str());
    return std::nullopt;
}

// Gives the items in the order of the list, or nothing if a single one is unknown or unsupported.
// Duplicates are kept and count towards the limit.
std::optional<std::vector<int>> SetReadItems(CDatabase* database, CDbDatum* datum, const std::string& list)
{
    std::vector<int> items;
    for (const DrvElement& element : DrvElements(list)) {
        const std::optional<int> item = SetEntryOf(database, datum->GetLookup(), element.content);
        if (!item)
            return std::nullopt;
        // Tested before the item is added, so a list of exactly 2048 items is accepted and the
        // 2049th refuses it as a whole.
        if (items.size() == kSetMostItems) {
            OsLogError("Array overflow for the enumeration %d...", static_cast<int>(kSetMostItems));
            return std::nullopt;
        }
        // An item must be among the setting's default items, not merely a word known to the
        // lexicon, which can hold values that this model does not offer.
        if (!database->EnumHasDefaultItem(datum, *item)) {
            OsLogError("App asked to add unsupported enum...%d", *item);
            return std::nullopt;
        }
        items.push_back(*item);
    }
    if (!items.empty())
        return items;
    OsLogError("The caller passed in an empty <enum> list. There must be at least one item in the list...");
    return std::nullopt;
}

}  // namespace

// One "setvalue" on its way.
struct CDrvGuiImpl::Change {
    CDbDatum* datum;
    std::string text;
    bool listed;  // it came with a list of items
    // Belongs to the caller and was taken before the list of items was applied, so putting it back
    // undoes both the items and the value. It must outlive the change.
    const DbSnapshot& before;
    // Stays 0 for a text, so code that looks at the number must not expect it to tell texts apart.
    int number = 0;  // the text's meaning for an enumeration or a range

    EDBID Id() const { return datum->GetId(); }
};

// ---- One value ----

int CDrvGuiImpl::DispatcherSet(COsXml* request, long long reply)
{
    return DispatcherSetValue(request, reply);
}

int CDrvGuiImpl::DispatcherSetValue(COsXml* request, long long reply)
{
    std::vector<DrvElement> parts = DrvGuiChildren(request);
    // Has to be found out before the resizing, after which there are three parts in any case.
    const bool listed = parts.size() > 2;
    // Missing parts become empty elements, so the three can be indexed below without further
    // checks; parts after the third are dropped.
    parts.resize(3);
    // A reference into the vector, taken after the resizing because that may move the elements.
    const std::string& keyword = parts[0].content;
    if (keyword == "profile")
        return SetProfile(parts[1].content, reply);

    const DbLookup2* const lookup = m_database->LookupLexicon(keyword.c_str());
    CDbDatum* const datum = lookup ? m_database->Find(static_cast<EDBID>(lookup->id)) : nullptr;
    if (listed && !datum)
        OsLogError("%s is NULL <%s>", lookup ? "hdbdatum" : "pdblookup2", keyword.c_str());
    // Taken before the items are chosen, since those are changed in the database before the value
    // is even read.
    const DbSnapshot before = m_database->Keep();
    if (listed && !(datum && DispatchSetValueSubCommand(datum, parts[2]))) {
        OsLogDebug("Subcommand failed...%s", keyword.c_str());
        m_database->PutBack(before);
        return datum ? AnswerValue(reply, DRV_STS_FAIL, datum) : CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    if (datum) {
        Change change{datum, parts[1].content, listed, before};
        return SetValue(change, reply);
    }
    OsLogError("Unrecognized item...<%s>", keyword.c_str());
    // An unknown setting without a list of items is no failure: the reply reports success and
    // names the id as undefined. With a list it has already been answered with a failure above.
    return Answer(reply, DRV_STS_SUCCESS, [&] {
        Reply().Open("reportundefines");
        Reply().Plain("id", keyword);
        Reply().Close("reportundefines");
    });
}

bool CDrvGuiImpl::DispatchSetValueSubCommand(CDbDatum* datum, const DrvElement& command)
{
    if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM) {
        OsLogSerious("Unsupported subcommand <%s> for setvalue",
                     datum->GetContainerType() == DB_CONTAINERTYPE_RANGE ? "range" : "string");
        return false;
    }
    if (command.name != "enum") {
        OsLogError("Wrong subcomand <%s> for the ID <%s>", command.name.c_str(), datum->GetLookup()->lexicon);
        return false;
    }
    const auto items = SetReadItems(m_database, datum, command.content);
    if (!items)
        return false;
    // The items go to the leader of the linked settings, the same one that later receives the
    // value. What comes back is the first item refused, if there is one; the caller then puts the
    // snapshot back.
    const std::optional<int> refused =
        DrvChooseItems(m_database, DrvLinks(m_database, datum, DrvLinks::By::Window).leader, *items);
    if (refused)
        OsLogError("EnumAddItem failed...%d", *refused);
    return !refused;
}

int CDrvGuiImpl::SetValue(Change& change, long long reply)
{
    {
        // The state lasts to the end of this inner block, so it covers reading, storing and the
        // question about the preview, but is over when the reply to a successful change is
        // written.
        const DbStateScope setting(m_database, DB_STATE_GUISET);
        // Nothing of the value is stored yet, but the items that came with it may be, so a refusal
        // here has to put the snapshot back as well.
        if (const EDRVSTS status = ReadValue(change))
            return RefuseValue(change, status, reply);
        if (IsUnchanged(change))
            return m_updatessuspended ? CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS)
                                      : AnswerValue(reply, DRV_STS_SUCCESS, change.datum);
        // From here on the marks belong to this change alone, and AnswerChange reports from them.
        // An unchanged value returns earlier and leaves the former marks as they are.
        m_database->NotifyResetAll();
        // While updates are suspended the marks for the preview are kept, so that several changes
        // add up to one refresh and one question.
        if (!m_updatessuspended)
            m_previewrefresh = m_refreshquestion = false;
        if (SetIsPreviewOn(m_database))
            MarkPreview(change.Id(), change.number);
        if (const EDRVSTS status = StoreValue(change))
            return RefuseValue(change, status, reply);
        if (SetIsPreviewOn(m_database) && !m_updatessuspended && AskAboutPreview())
            RefreshPreview(reply);
    }
    return m_updatessuspended ? CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS) : AnswerChange(change.datum, reply);
}

EDRVSTS CDrvGuiImpl::ReadValue(Change& change)
{
    if (!SetIsWritable(change.text))
        return DRV_STS_BADVALUE;
    switch (change.datum->GetContainerType()) {
    case DB_CONTAINERTYPE_STRING: return DRV_STS_SUCCESS;
    case DB_CONTAINERTYPE_RANGE: {
        // An empty text counts as 0. Unlike in a list of values, a text that isn't a whole number
        // is refused rather than cut at its digits.
        const std::optional<int> number = change.text.empty() ? 0 : DrvWholeNumber(change.text);
        change.number = number.value_or(0);
        return number ? DRV_STS_SUCCESS : DRV_STS_BADVALUE;
    }
    case DB_CONTAINERTYPE_ENUM: {
        const DbLookup2* const lookup = change.datum->GetLookup();
        if (const DbLookup2Enum* const entry = m_database->LookupLexiconEnum(lookup, change.text.c_str())) {
            change.number = entry->value;
            return DRV_STS_SUCCESS;
        }
        OsLogDebug("Unrecognized value...%s %s", lookup->lexicon, change.text.c_str());
        return DRV_STS_BADVALUE;
    }
    default: OsLogError("Unrecognized container...<%d>", change.datum->GetContainerType()); return DRV_STS_FAIL;
    }
}

bool CDrvGuiImpl::IsUnchanged(const Change& change)
{
    CDbDatum* const datum = change.datum;
    // A selection list is always stored, because the equal current value says nothing about the
    // items that were chosen.
    if (SetIsAmong(change.Id(), kSetAlways) || m_database->EnumIsSelectionList(datum))
        return false;
    const bool same = datum->GetDataType() == DB_DATATYPE_STRING ? change.text == m_database->GetCurrentString(datum)
                                                                 : change.number == m_database->GetCurrentLong(datum);
    // An equal value is still stored when the linked other side differs, as this brings the two
    // sides together again.
    return same && (!m_database->GetLinkedSide(datum) || m_database->IsCurrentOtherSideMatch(datum));
}

EDRVSTS CDrvGuiImpl::StoreValue(const Change& change)
{
    const DrvLinks links(m_database, change.datum, DrvLinks::By::Window);
    if (SetIsAmong(change.Id(), kSetFrame)) {
        const int cropping = SetCurrentOf(m_database, DB_ID_CROPPINGMODE);
        // A frame has no use under a mode that allows no cropping box, so the mode is changed
        // first. If the frame then proves invalid, the caller's snapshot takes the mode back, too.
        if (!m_database->IsCroppingBoxAllow(static_cast<EDBID_CROPPINGMODE>(cropping)))
            SetCropping(m_database, DB_ID_CROPPINGMODE_ENUM_TRANSPORT);
        if (!SetIsValidFrame(m_database, change.Id(), change.number))
            return DRV_STS_BADVALUE;
    }

    const EDBDATATYPE type = links.leader->GetDataType();
    if (type != DB_DATATYPE_STRING && type != DB_DATATYPE_LONG) {
        OsLogError("Unrecognized data type...<%d>", type);
        return DRV_STS_FAIL;
    }
    if (type == DB_DATATYPE_STRING ? !SetStoreText(m_database, m_dev, links.leader, change.text)
                                   : !SetStoreNumber(m_database, m_dev, links.leader, change.number))
        return DRV_STS_BADVALUE;
    // The items were chosen before SetValue cleared all marks, so the mark for the profiles has to
    // be set here, after the clearing.
    if (change.listed && m_database->EnumIsSelectionList(links.leader))
        m_database->NotifySet(DB_NOTIFY_PROFILES, links.leader);

    // Reached only once the leader has accepted the value, so a refused value never spreads to the
    // linked settings.
    links.Follow();
    SetLogDifferences(links);
    m_database->CopyImagesDifferent(/*force=*/false);
    return DRV_STS_SUCCESS;
}

int CDrvGuiImpl::RefuseValue(const Change& change, EDRVSTS status, long long reply)
{
    // The order matters: the reply then shows the value that is in force again, not the refused
    // one.
    m_database->PutBack(change.before);
    return AnswerValue(reply, status, change.datum);
}

int CDrvGuiImpl::AnswerValue(long long reply, EDRVSTS status, CDbDatum* datum)
{
    return Answer(reply, status, [&] { CmdReportValues(DRV_REPORT_ONE, datum); });
}

int CDrvGuiImpl::AnswerChange(CDbDatum* datum, long long reply)
{
    // Settings with wide effects get the complete reply, the others just what was marked as
    // changed. Without a refresh of the preview the complete reply is left to
    // DispatcherGetRegistered; otherwise it is built here unsent, so that it can be set aside
    // while the preview writes its own.
    const bool full = SetIsAmong(datum->GetId(), kSetFullReply);
    if (full && !m_previewrefresh)
        return DispatcherGetRegistered(nullptr, reply);
    if (full)
        TaskGet(reply);
    else
        SendDispatcherSetValueReportsToGui(reply, DRV_REPORT_CHANGED, datum, /*send=*/false);
    if (!m_previewrefresh)
        return SendToGui();
    const DrvGuiReply answer = Reply();  // the preview writes replies of its own
    RefreshPreview(reply);
    return SendToGui(answer);
}

// ---- The preview ----

// Before the change is made.
void CDrvGuiImpl::MarkPreview(EDBID id, int number)
{
    // Answers with the new number for the setting being changed and with the stored one for
    // others. Raising the preview quality to high therefore already counts as high in the rules
    // below.
    const auto becomes = [&](EDBID other) { return other == id ? number : SetCurrentOf(m_database, other); };
    const auto cropping = [&](int mode) { return m_database->GetCroppingForPreview(static_cast<EDBID_CROPPINGMODE>(mode)); };
    const auto refresh = [this](bool ask) {
        m_previewrefresh = true;
        // Once a question is due it stays due, even if a later change could do without one.
        m_refreshquestion = m_refreshquestion || ask;
    };
    const bool high = becomes(DB_ID_PREVIEWQUALITY) == DB_ID_PREVIEWQUALITY_ENUM_HIGH;
    const bool automatic = becomes(DB_ID_PREVIEWUPDATE) == DB_ID_PREVIEWUPDATE_ENUM_TRUE;

    switch (id) {
    case DB_ID_BLANKPAGEMODE:
        if (number == DB_ID_BLANKPAGEMODE_ENUM_CONTENT)
            refresh(false);
        break;
    case DB_ID_CAMERAENABLE:
    case DB_ID_XRESOLUTION:
        // Matters just for a high quality preview, and then the user is asked even if the preview
        // is updated automatically.
        if (high)
            refresh(true);
        break;
    case DB_ID_CROPPINGMODE:
        // Modes are compared by what the preview makes of them. Two modes that map to the same
        // cropping there need no new preview.
        if (cropping(number) != cropping(m_database->GetCurrentLongFromId(id)))
            refresh(!automatic);
        break;
    case DB_ID_ECDO: refresh(high); break;
    case DB_ID_FORCEPREVIEWRESCAN:
        // The second value asks for a rescan only if the values of the stamp have changed.
        if (number == DB_ID_FORCEPREVIEWRESCAN_ENUM_TRUE || (number == kSetRescanForStamp && m_stamp.CheckIfValuesChanged()))
            refresh(true);
        break;
    case DB_ID_IMAGEFORMAT: refresh(!automatic || high); break;
    case DB_ID_WINDOWBIN: {
        // A flatbed has not seen the rear of the sheet.
        const bool rear = DbIsRearBin(m_database->GetBinFromWindowBin(static_cast<EDBID_WINDOWBIN>(number)));
        // With automatic updates the user is still asked if the preview is not of high quality,
        // the scan comes from the flatbed and a rear window is chosen.
        refresh(!automatic || (!high && rear && m_database->GetScanSource() == DB_SCANSOURCE_FLATBED));
        break;
    }
    default:
        if (SetIsAmong(id, kSetShownByPreview))
            refresh(!automatic);
        else if (SetIsAmong(id, kSetNeedNewPreview))
            refresh(true);
    }
    // Without automatic updates a refresh needs the user's consent, so one that raised no question
    // is dropped. For instance, switching the blank page mode to content marks a refresh without a
    // question: it survives with automatic updates and is cancelled here without them.
    if (!automatic && !m_refreshquestion)
        m_previewrefresh = false;
}

// While the user thinks, a command of the front end may clear the marks from which the reply is yet to be written.
bool CDrvGuiImpl::AskAboutPreview()
{
    // Collected before the question and set again after it, whatever the answer is.
    std::vector<std::pair<EDBNOTIFY, CDbDatum*>> marks;
    for (const EDBNOTIFY kind : {DB_NOTIFY_VALUE, DB_NOTIFY_ACCESS, DB_NOTIFY_CONSTRAINT})
        for (CDbDatum* datum = m_database->NotifyGetFirst(kind); datum; datum = m_database->NotifyGetNext(kind, datum))
            marks.emplace_back(kind, datum);
    const bool agreed = ShowPreviewRescanMessage();
    for (const auto& [kind, datum] : marks)
        m_database->NotifySet(kind, datum);
    return agreed;
}

void CDrvGuiImpl::RefreshPreview(long long reply)
{
    if (m_previewrefresh)
        DispatcherRequestPreview(nullptr, reply);
    m_previewrefresh = false;
}

void CDrvGuiImpl::OfferPreview(long long reply)
{
    // Both are set, so the question comes up without regard to automatic updates. Whether the
    // preview then follows depends on what the question leaves in m_previewrefresh, not on the
    // answer returned.
    m_previewrefresh = m_refreshquestion = true;
    AskAboutPreview();
    RefreshPreview(reply);
}

// ---- A profile ----

int CDrvGuiImpl::SetProfile(const std::string& name, long long reply)
{
    // Read before the switch, so the offer below goes by whether the preview was on under the
    // former profile.
    const bool previewed = SetIsPreviewOn(m_database);
    const DbSnapshot before = m_database->Keep();
    if (m_database->ProfileSetCurrent(name.c_str()) != OS_STS_SUCCESS) {
        m_database->PutBack(before);
        CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }

    const auto on = [this](EDBBIN bin) { return m_database->GetCameraEnable(bin); };
    const int shown = m_database->GetWindowBin();
    // The offer is made if at least one front and one rear camera are on and the window shown is a
    // front one.
    if (previewed && m_database->IsIdSupported(DB_ID_PREVIEWUPDATE) &&
        (on(DB_BIN_COLOR_FRONT) || on(DB_BIN_BITONAL_FRONT)) && (on(DB_BIN_COLOR_REAR) || on(DB_BIN_BITONAL_REAR)) &&
        (shown == DB_ID_WINDOWBIN_ENUM_BASE_COLOR_FRONT || shown == DB_ID_WINDOWBIN_ENUM_BASE_BITONAL_FRONT))
        OfferPreview(reply);
    DispatcherGetRegistered(nullptr, reply);
    // Two replies go out for a profile, the settings and then the sorter; the caller gets the
    // result of the second.
    return DispatcherGetSorter(nullptr, reply);
}

// ---- A list of values: all of them, or none ----

struct CDrvGuiImpl::ChangeList {
    // Each value uses both up. Their order doesn't matter as long as both stand before the value:
    // id, windowtag, value works as well as windowtag, id, value.
    std::optional<EDBID> id;  // these two are for the next value
    std::optional<int> windowbin;
    std::vector<EDBID> camerawindowids;
    bool full = false;
    bool background = false;
};

int CDrvGuiImpl::DispatcherSetValueList(COsXml* request, long long reply)
{
    const DbSnapshot before = m_database->Keep();
    // Cleared once for the whole list, not for each value, so that the one reply at the end covers
    // the changes of all of them.
    m_database->NotifyResetAll();
    ChangeList list;
    for (const DrvElement& element : DrvGuiChildren(request)) {
        if (TakeListElement(list, element))
            continue;
        // Values stored earlier in the list are undone along with the failed one, and the elements
        // after it are not looked at.
        m_database->PutBack(before);
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    // Waits until the whole list is stored, so that the user is asked at most once and the preview
    // sees the final settings.
    if (list.background && SetIsPreviewOn(m_database))
        OfferPreview(reply);
    if (list.full)
        return DispatcherGetRegistered(nullptr, reply);
    return Answer(reply, DRV_STS_SUCCESS, [&] {
        ReportChanges();
        for (const EDBID id : list.camerawindowids)
            CmdReportAllCameraWindowValues(id);
        CmdReportProfileItem();
    });
}

bool CDrvGuiImpl::TakeListElement(ChangeList& list, const DrvElement& element)
{
    if (element.name == "value")
        return TakeListValue(list, element.content);
    // Elements with other names are passed over and don't fail the list.
    if (element.name != "id" && element.name != "windowtag")
        return true;
    const char* const keyword = element.name == "id" ? element.content.c_str() : "windowtag";
    const DbLookup2* const lookup = m_database->LookupLexicon(keyword);
    if (!lookup) {
        OsLogError("pdblookup2 is NULL <%s>", keyword);
        return false;
    }
    if (element.name == "windowtag") {
        list.windowbin = SetEntryOf(m_database, lookup, element.content);
        return list.windowbin.has_value();
    }
    list.id = static_cast<EDBID>(lookup->id);
    // An id that occurs twice is noted twice, and takes two of the places.
    if (SetIsAmong(*list.id, m_camerawindowids) && list.camerawindowids.size() < kSetMostCameraWindowIds)
        list.camerawindowids.push_back(*list.id);
    return true;
}

bool CDrvGuiImpl::TakeListValue(ChangeList& list, const std::string& value)
{
    if (!list.id || !list.windowbin) {
        OsLogError("The <id> and <windowtag> are required for every set value");
        return false;
    }
    const EDBID id = *list.id;
    CDbDatum* const datum = m_database->FindInWindowBin(static_cast<EDBID_WINDOWBIN>(*list.windowbin), id);
    // Cleared also when the setting isn't found below, so the next value can't be stored under the
    // id or window of this one.
    list.id.reset();
    list.windowbin.reset();
    if (!datum) {
        OsLogDebug("hdbdatum is NULL <%d>", id);
        // A setting that this window lacks is skipped, and the rest of the list still counts.
        return true;
    }
    list.full = list.full || SetIsAmong(id, kSetFullReply);
    list.background = list.background || id == DB_ID_BACKGROUND;
    return SetValueLexicon(datum, value);
}

// The shorter way for a list: no check of the frame, no comparison with the current value and no
// marks for the preview. A false result makes the caller undo the whole list.
bool CDrvGuiImpl::SetValueLexicon(CDbDatum* datum, const std::string& text)
{
    if (!SetIsWritable(text))
        return false;
    const DrvLinks links(m_database, datum, DrvLinks::By::Window);
    const DbLookup2* const lookup = m_database->LookupEdbid(datum->GetId());
    bool stored = false;
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_STRING: stored = SetStoreText(m_database, m_dev, links.leader, text); break;
    // Takes the leading digits, so "300dpi" is stored as 300 here, while a single value of that
    // form is refused by ReadValue.
    case DB_CONTAINERTYPE_RANGE: stored = SetStoreNumber(m_database, m_dev, links.leader, SetLeadingNumber(text)); break;
    case DB_CONTAINERTYPE_ENUM:
        if (!lookup)
            OsLogError("pdblookup2 is NULL <%d>", datum->GetId());
        else if (const std::optional<int> number = SetEntryOf(m_database, lookup, text))
            stored = SetStoreNumber(m_database, m_dev, links.leader, *number);
        break;
    default: OsLogError("Unrecognized container...<%d>", datum->GetContainerType());
    }
    if (stored)
        links.Follow();
    return stored;
}

// ---- Reset ----

int CDrvGuiImpl::DispatcherReset(COsXml* request, long long reply)
{
    // Two ids are known: one resets a single enumeration, the other restores the installed
    // profiles and answers with the whole list. Others are refused.
    const ProfileRequest wanted = DispatchProfile(request);
    if (wanted.id == "snaptosize")
        return ResetEnum("snaptosize", m_database->Find(DB_ID_SNAPTOSIZE), reply);
    if (wanted.id != "profilelist")
        return RefuseId("Unsupported Id for reset command (%s)...", wanted, reply);
    if (const EOSSTS status = m_database->ProfileRestoreInstalledProfiles(wanted.saveimages)) {
        OsLogError("Fail to reset profilelist %d...", status);
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    return AnswerWholeList(reply);
}

int CDrvGuiImpl::ResetEnum(const char* name, CDbDatum* datum, long long reply)
{
    if (!datum) {
        OsLogError("Missing datum for id...%s", name);
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    m_database->NotifyResetAll();
    // Has to be read before the reset, as DrvMarkItems needs the former items to mark what the
    // reset changed.
    const std::vector<int> former = DrvCurrentItems(m_database, datum);
    if (m_database->ResetCurrent(datum) != DB_STS_SUCCESS) {
        OsLogError("Failed to reset %s", name);
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    // Comes before the reply, which reports changed values and so depends on the marks.
    DrvMarkItems(m_database, datum, former);
    return Answer(reply, DRV_STS_SUCCESS, [&] {
        CmdReportValues(DRV_REPORT_CHANGED, datum);
        CmdReportProfileItem();
    });
}
