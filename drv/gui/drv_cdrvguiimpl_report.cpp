// Turns database values into the elements of a reply to the settings program. The value, container
// and access commands pick their datums through Chosen, either from the registered ones or by
// walking the change marks, and then write them into the one shared reply. The report commands
// neither begin nor send a task, so a caller must have one open. The Send methods near the end do
// that: TaskBegin, the reports in a fixed order, TaskEnd, then SendToGui. Change marks are read
// here but not used up, except by DRV_REPORT_ONE, which resets them.
#define OS_UNIT "drv_cdrvguiimpl"
// The reports from which the settings program learns values, allowed values and access. Only what it registered, and only
// of the machine and of the image that it shows.

#include <algorithm>
#include <utility>

#include "db/core/settings/db_cdbdatum.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_scopes.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"

namespace {

// Pairs an element name in the reply with the id its number is read from. The order of the table
// is the order of the elements under each window in CmdReportWindows.
struct GuiFrameValue {
    const char* name;
    EDBID id;
};
constexpr GuiFrameValue kGuiFrameValues[] = {
    {"imageoffsetx", DB_ID_FRAMEXOFFSET}, {"imageoffsety", DB_ID_FRAMEYOFFSET},     {"imagewidth", DB_ID_FRAMEWIDTH},
    {"imageheight", DB_ID_FRAMEHEIGHT},   {"imageskewangle", DB_ID_IMAGESKEWANGLE},
};

// One value of an enumeration.
void GuiAddEntry(DrvGuiReply& reply, const DbLookup2Enum* entry)
{
    reply.Plain("value", entry ? entry->lexicon : "???");
    reply.Cdata("text", entry && entry->label ? entry->label : "???");
}

// A free string has no label, so the same text serves as value and as text.
void GuiAddString(DrvGuiReply& reply, const char* text)
{
    reply.Cdata("value", text);
    reply.Cdata("text", text);
}

}  // namespace

// What is reported

EDBBIN CDrvGuiImpl::CameraBin()
{
    // This bin is also the row of m_registered that counts at the moment, so what is reported
    // changes with the window bin.
    return m_database->GetBinFromWindowBin(m_database->GetWindowBin());
}

// Walks the marks of one kind from first on and keeps what may be shown now. A null first gives an
// empty list. The marks are left as they are, so the same walk can be repeated.
std::vector<CDbDatum*> CDrvGuiImpl::Reported(EDBNOTIFY kind, CDbDatum* first)
{
    const EDBBIN bin = CameraBin();
    std::vector<CDbDatum*> found;
    for (CDbDatum* datum = first; datum; datum = m_database->NotifyGetNext(kind, datum)) {
        // Machine values are registered in the row of the camera bin. With the front bitonal image
        // shown, a machine datum is looked up in the DB_BIN_BITONAL_FRONT row, and own then equals
        // bin, so it also passes the bin test below.
        const EDBBIN own = datum->GetBin() == DB_BIN_MACHINE ? bin : datum->GetBin();
        if (!m_registered[own][datum->GetId()]) {
            if (datum->GetBin() != DB_BIN_MACHINE)
                OsLogDebug("Not reporting %s in bin %d change because its not registered", datum->GetName(), own);
        } else if (own != bin) {
            OsLogDebug("Not reporting %s in bin %d change because its not in the current camera or machine bin",
                       datum->GetName(), own);
        } else if (CDbDatum* const shown = m_database->FindInBin(datum->GetBin(), datum->GetId())) {
            // Only datums with a lookup get into the list. ReportValue, ReportContainer and
            // CmdReportAccesses use GetLookup() without a test and depend on it; Registered keeps
            // the same rule.
            if (shown->GetLookup())
                found.push_back(shown);
            else
                OsLogSerious("LookupGet failed for %d", shown->GetId());
        }
    }
    return found;
}

// Of the current window.
std::vector<CDbDatum*> CDrvGuiImpl::Registered()
{
    const EDBID_WINDOW window = m_database->GetWindow();
    std::vector<CDbDatum*> found;
    // A row can hold null entries for ids that aren't registered. The registered datum only
    // supplies id and bin; the one reported is found anew for the current window.
    for (CDbDatum* const datum : m_registered[CameraBin()])
        if (CDbDatum* const shown = datum ? CDbDatum::DbDatumFind(window, datum->GetId(), datum->GetBin()) : nullptr)
            if (shown->GetLookup())
                found.push_back(shown);
    return found;
}

// The one place that decides which datums a report covers. For DRV_REPORT_ALL and
// DRV_REPORT_DIFFERENT, marks and datum are ignored; leaving out what doesn't differ is up to
// ReportContainer. An unknown kind is logged and gives an empty list.
std::vector<CDbDatum*> CDrvGuiImpl::Chosen(EDRVREPORT kind, EDBNOTIFY marks, CDbDatum* datum, bool currentbinonly)
{
    std::vector<CDbDatum*> chosen;
    switch (kind) {
    case DRV_REPORT_ALL:
    case DRV_REPORT_DIFFERENT: chosen = Registered(); break;
    // The reset must come before the walk in Reported, which goes from datum to the next marked
    // one. It drops the marks of every kind, so later reports of changes no longer see them.
    case DRV_REPORT_ONE: m_database->NotifyResetAll(); [[fallthrough]];
    case DRV_REPORT_CHANGED:
        // Only logged: the walk from null ends at once and the list stays empty.
        if (!datum)
            OsLogError("No items in the notify list...");
        chosen = Reported(marks, datum);
        break;
    default: OsLogError("Unrecognized a_edrvreport...%d", kind);
    }
    if (currentbinonly)
        std::erase_if(chosen, [](const CDbDatum* one) { return one->GetBin() == DB_BIN_MACHINE; });
    return chosen;
}

// During a scan a value callback would ask the module beside the scan thread.
int CDrvGuiImpl::NumberOf(CDbDatum* datum)
{
    return IsScanning() ? datum->GetCurrentLongNoCallback() : datum->GetCurrentLong();
}

const char* CDrvGuiImpl::TextOf(CDbDatum* datum)
{
    const char* const text = IsScanning() ? datum->GetCurrentStringNoCallback() : datum->GetCurrentString();
    // A null string becomes an empty one, so callers can hand the pointer straight to the reply.
    return text ? text : "";
}

// Values

// False, with nothing written, when a value has no keyword.
bool CDrvGuiImpl::ReportValue(CDbDatum* datum)
{
    // Not tested for null: Chosen has dropped datums without a lookup, and CmdReportValuesMag
    // tests for itself.
    const DbLookup2* const lookup = datum->GetLookup();
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM:
        if (CreateReportValuesEnum(datum, lookup))
            return true;
        OsLogDebug("CreateReportValuesEnum() failed...");
        return false;
    case DB_CONTAINERTYPE_STRING:
        Reply().Plain("id", lookup->lexicon);
        GuiAddString(Reply(), TextOf(datum));
        return true;
    case DB_CONTAINERTYPE_RANGE: {
        const std::string number = std::to_string(NumberOf(datum));
        Reply().Plain("id", lookup->lexicon);
        Reply().Plain("value", number);
        // The label key is made from symbol and number: symbol ABC with value 5 asks for
        // ABC_RANGE_5, with "5" as the default text. The inner parentheses make a std::string
        // first, since two plain C strings can't be added.
        Reply().Cdata("text", m_database->LabelGet((lookup->symbol + ("_RANGE_" + number)).c_str(), number.c_str(), -1));
        return true;
    }
    // Counts as reported although nothing is written, so the caller doesn't take it for a missing
    // keyword.
    default: OsLogError("Unrecognized container...%d", datum->GetContainerType()); return true;
    }
}

// Works in two passes: all entries are looked up before the first write, so a failure leaves the
// reply untouched by this method. A selection list gives an enum element with one value per
// current item, even when there are none; any other enumeration gives one value with its text.
bool CDrvGuiImpl::CreateReportValuesEnum(CDbDatum* datum, const DbLookup2* lookup)
{
    const bool selection = m_database->EnumIsSelectionList(datum);
    std::vector<const DbLookup2Enum*> entries;
    // Without a selection the count is 1, which guarantees that entries.front() below exists.
    for (int i = 0, count = selection ? m_database->EnumGetCurrentItemCount(datum) : 1; i < count; ++i) {
        const int value = selection ? m_database->EnumGetCurrentItem(datum, i) : NumberOf(datum);
        if (!entries.emplace_back(m_database->LookupDbEnum(lookup, value))) {
            OsLogSerious("LookupDbEnum failed for %s", lookup->symbol);
            return false;
        }
    }
    Reply().Plain("id", lookup->lexicon);
    if (!selection) {
        GuiAddEntry(Reply(), entries.front());
        return true;
    }
    Reply().Open("enum", 2);
    for (const DbLookup2Enum* const entry : entries)
        Reply().Plain("value", entry->lexicon, 3);
    Reply().Close("enum", 2);
    return true;
}

// All values share one element; each changed one has its own.
int CDrvGuiImpl::CmdReportValues(EDRVREPORT kind, CDbDatum* datum, bool currentbinonly)
{
    // Lives until the method returns, so both the choice of datums and the reading of their values
    // fall within it.
    const DbStateScope report(m_database, DB_STATE_GUIREPORT);
    const std::vector<CDbDatum*> chosen = Chosen(kind, DB_NOTIFY_VALUE, datum, currentbinonly);
    // Here a value without a keyword is only logged and the result stays 0; values whose access is
    // undefined are left out.
    if (kind == DRV_REPORT_ALL) {
        Reply().Open("reportvalues");
        for (CDbDatum* const one : chosen)
            if (one->GetAccess() != DB_ACCESS_UNDEFINED && !ReportValue(one))
                OsLogSerious("Likely mismatch between lookup and label files...%s", one->GetLookup()->symbol);
        Reply().Close("reportvalues");
        return 0;
    }
    bool whole = true;
    for (CDbDatum* const one : chosen) {
        Reply().Open("reportvalues");
        // ReportValue stands first so that it runs even after a failure. If the second of three
        // values fails, whole goes true, false, false, the third is still written, and the method
        // returns 1.
        whole = ReportValue(one) && whole;
        Reply().Close("reportvalues");
    }
    return !whole;
}

// Reports the four magnifications whether registered or not. Those that aren't found or have no
// lookup are skipped, and the element is written even if none remains.
void CDrvGuiImpl::CmdReportValuesMag()
{
    Reply().Open("reportvalues");
    for (const EDBID id :
         {DB_ID_MAGNIFICATIONFRONTX, DB_ID_MAGNIFICATIONFRONTY, DB_ID_MAGNIFICATIONREARX, DB_ID_MAGNIFICATIONREARY})
        if (CDbDatum* const datum = m_database->Find(id); datum && datum->GetLookup())
            ReportValue(datum);
    Reply().Close("reportvalues");
}

void CDrvGuiImpl::CmdReportAllCameraWindowValues(EDBID id)
{
    const DbStateScope report(m_database, DB_STATE_GUIREPORT);
    DrvGuiReply& reply = Reply();
    bool open = false;
    // Relies on the image bins being numbered without gaps from DB_BIN_BITONAL_FRONT up to
    // DB_BIN_LAST, which is excluded.
    for (int bin = DB_BIN_BITONAL_FRONT; bin < DB_BIN_LAST; ++bin) {
        CDbDatum* const datum = DbFindSupported(m_database->GetWindow(), id, bin);
        if (!datum || !datum->GetLookup())
            continue;
        // std::exchange returns the former value, so only the first bin that supports the id opens
        // the element and writes the id. If no bin does, nothing is written at all.
        if (!std::exchange(open, true)) {
            reply.Open("reportallcamerawindowvalues");
            reply.Plain("id", datum->GetLookup()->lexicon);
        }
        reply.Plain("cameratype", DbIsFrontBin(bin) ? "front" : "rear");
        reply.Plain("windowtype", DbIsBitonalBin(bin) ? "bitonal" : "color");
        if (datum->GetContainerType() == DB_CONTAINERTYPE_ENUM) {
            GuiAddEntry(reply, m_database->LookupDbEnum(datum->GetLookup(), NumberOf(datum)));
        } else if (datum->GetContainerType() == DB_CONTAINERTYPE_STRING) {
            GuiAddString(reply, TextOf(datum));
        } else if (datum->GetContainerType() == DB_CONTAINERTYPE_RANGE) {
            const int number = NumberOf(datum);
            reply.Number("value", number);
            reply.Number("text", number);
        } else {
            OsLogError("Unrecognized container...<%d>", datum->GetContainerType());
            // Leaves the loop over the bins; the element already opened is still closed below.
            break;
        }
    }
    if (open)
        reply.Close("reportallcamerawindowvalues");
}

// Allowed values and access

void CDrvGuiImpl::ReportContainer(CDbDatum* datum, EDRVREPORT kind)
{
    DrvGuiReply& reply = Reply();
    const DbLookup2* const lookup = datum->GetLookup();
    const EDBCONTAINERTYPE type = datum->GetContainerType();
    const bool isenum = type == DB_CONTAINERTYPE_ENUM;
    const bool isrange = type == DB_CONTAINERTYPE_RANGE;
    // Tested before the element is opened, so an unknown type leaves no trace in the reply.
    if (!isenum && !isrange && type != DB_CONTAINERTYPE_STRING) {
        OsLogError("Unrecognized container...%d", type);
        return;
    }
    // A datum whose allowed values match across the bins is skipped. Strings have no such
    // comparison and are reported each time.
    if (kind == DRV_REPORT_DIFFERENT &&
        ((isenum && m_database->EnumMatchAcrossBins(datum)) || (isrange && m_database->RangeMatchAcrossBins(datum))))
        return;

    const char* const element = isenum ? "reportenum" : isrange ? "reportrange" : "reportstring";
    reply.Open(element);
    reply.Plain("id", lookup->lexicon);
    if (isenum) {
        // The current items of a selection are its value.
        const bool selection = m_database->EnumIsSelectionList(datum);
        const int count = selection ? m_database->EnumGetDefaultItemCount(datum) : m_database->EnumGetItemCount(datum);
        for (int i = 0; i < count; ++i) {
            const int item = selection ? m_database->EnumGetDefaultItem(datum, i) : m_database->EnumGetItem(datum, i);
            GuiAddEntry(reply, m_database->LookupDbEnum(lookup, item));
        }
    } else if (isrange) {
        // In a full report the maximum frame height is asked of DB_ID_PHYSICALHEIGHTADJUST in the
        // machine bin, with the range's own maximum passed along. Reports of one or of changed
        // datums give the range's own maximum.
        const bool bysheet = datum->GetId() == DB_ID_FRAMEHEIGHT && (kind == DRV_REPORT_ALL || kind == DRV_REPORT_DIFFERENT);
        const int most = m_database->RangeGetCurrentMax(datum);
        reply.Number("rangemin", m_database->RangeGetCurrentMin(datum));
        reply.Number("rangemax", bysheet ? DbSupportedValue(0, DB_ID_PHYSICALHEIGHTADJUST, DB_BIN_MACHINE, most) : most);
        reply.Number("rangestep", m_database->RangeGetCurrentStep(datum));
    } else {
        reply.Number("stringmaxlength", static_cast<long long>(m_database->StringGetMaxLength(datum)));
    }
    reply.Close(element);
}

int CDrvGuiImpl::CmdReportContainers(EDRVREPORT kind, CDbDatum* datum)
{
    for (CDbDatum* const one : Chosen(kind, DB_NOTIFY_CONSTRAINT, datum, /*currentbinonly=*/false))
        ReportContainer(one, kind);
    return 0;
}

// A null datum means all registered ones, together in one element. Otherwise the marks are walked
// from datum on, and each one found gets an element of its own.
int CDrvGuiImpl::CmdReportAccesses(CDbDatum* datum, bool currentbinonly)
{
    const auto element = [&](const std::vector<CDbDatum*>& datums) {
        Reply().Open("reportaccesses");
        for (CDbDatum* const one : datums) {
            Reply().Plain("id", one->GetLookup()->lexicon);
            Reply().Plain("access", m_database->GetAccessTag(one->GetAccess()));
        }
        Reply().Close("reportaccesses");
    };
    // Uses DRV_REPORT_CHANGED and not DRV_REPORT_ONE, which would reset the marks.
    const std::vector<CDbDatum*> chosen =
        Chosen(datum ? DRV_REPORT_CHANGED : DRV_REPORT_ALL, DB_NOTIFY_ACCESS, datum, currentbinonly);
    if (!datum)
        element(chosen);
    else
        for (CDbDatum* const one : chosen)
            element({one});
    return 0;
}

// What goes together

void CDrvGuiImpl::ReportAllValuesAndAccesses(bool currentbinonly)
{
    CmdReportValues(DRV_REPORT_ALL, nullptr, currentbinonly);
    CmdReportAccesses(nullptr, currentbinonly);
}

// Values and accesses are marked separately, so each walk needs its own first datum. Without one
// the report is left out, since Chosen would log an error for null.
void CDrvGuiImpl::ReportChangedValuesAndAccesses()
{
    if (CDbDatum* const first = m_database->NotifyGetFirst(DB_NOTIFY_VALUE))
        CmdReportValues(DRV_REPORT_CHANGED, first);
    if (CDbDatum* const first = m_database->NotifyGetFirst(DB_NOTIFY_ACCESS))
        CmdReportAccesses(first);
}

// Constraints go first, so the new allowed values precede the values in the reply.
void CDrvGuiImpl::ReportChanges()
{
    if (CDbDatum* const first = m_database->NotifyGetFirst(DB_NOTIFY_CONSTRAINT))
        CmdReportContainers(DRV_REPORT_CHANGED, first);
    ReportChangedValuesAndAccesses();
}

// The other reports

// Those of the last "get" come first.
void CDrvGuiImpl::CmdReportUndefines()
{
    // One row or the other, never both: with two names in the search row and three in the row of
    // the camera bin, only the two are written.
    const std::vector<std::string>& names = m_undefined[m_undefined[DB_BIN_SEARCH].empty() ? CameraBin() : DB_BIN_SEARCH];
    if (names.empty())
        return;
    Reply().Open("reportundefines");
    for (const std::string& name : names)
        Reply().Plain("id", name);
    Reply().Close("reportundefines");
}

void CDrvGuiImpl::CmdReportWindows()
{
    const EDBBIN bin = CameraBin();
    // The registered window bin datum serves twice: its lookup gives the window id, and it is
    // marked as changed at the end.
    CDbDatum* const tag = m_registered[bin][DB_ID_WINDOWBIN];
    if (!tag) {
        OsLogDebug("You didn't register for windows...");
        return;
    }
    const DbLookup2* const lookup = tag->GetLookup();
    const DbLookup2Enum* const current = lookup ? m_database->LookupDbEnum(lookup, m_database->GetWindowBin()) : nullptr;
    if (!lookup)
        OsLogSerious("pdblookup2 is NULL");
    else if (!current)
        OsLogSerious("pdblookupenum is NULL");
    Reply().Open("reportwindows");
    // Testing current here means that without a keyword the element is still written, but empty.
    for (int window = 0; current && window < m_database->GetWindowMax(); ++window) {
        CDbDatum* const enabled = DbFindSupported(window, DB_ID_CAMERAENABLE, bin);
        // The first window that doesn't support the id ends the list; later ones aren't looked at.
        if (!enabled)
            break;
        char format[64];
        // A window that isn't enabled is still listed if the database says it needs to be sent.
        // The call requires a buffer, but the text in it isn't used here.
        if (NumberOf(enabled) != kDbTrue && !m_database->GetNeedSendWindowAdd(bin, static_cast<EDBID_WINDOW>(window),
                                                                              DB_DEVICEDATA_NONE, format, sizeof format))
            continue;
        Reply().Plain("windowid", current->lexicon);
        for (const GuiFrameValue& value : kGuiFrameValues)
            Reply().Number(value.name, DbSupportedValue(window, value.id, bin));
    }
    Reply().Close("reportwindows");
    // Marks the window bin as changed, so that a later report of changed values can pick it up.
    m_database->NotifySet(DB_NOTIFY_VALUE, tag);
}

void CDrvGuiImpl::CmdReportLog()
{
    // The device isn't asked for its log while a scan runs; the reply then simply lacks the
    // element.
    if (IsScanning())
        return;
    DeviceLog* const log = m_driver->GetDeviceLog();
    // The struct belongs to the driver and is passed to the device, so the log kind and firmware
    // must be set before GetLog.
    log->log = static_cast<EDBID_LOG>(m_database->GetCurrentLongFromId(DB_ID_LOG));
    log->firmware = m_database->GetFirmware();
    if (m_dev->GetLog(log, false) != DEV_STS_SUCCESS)
        return;
    Reply().Open("reportlog");
    Reply().Plain("logtype", log->logtype);
    Reply().Number("totalbytes", log->datasize);
    Reply().Plain("logfilename", log->filename);
    Reply().Close("reportlog");
    // Is handed the same struct, so it comes after the log's fields have gone into the reply.
    m_dev->GetVersionInfo(log, false);
}

// The report must already be finished markup, as in SendEmptyImage, because it is added between
// the tags as it stands. A null or empty one writes nothing and returns OS_STS_BADARG.
int CDrvGuiImpl::CmdReportImage(const char* report)
{
    if (!report || !report[0]) {
        OsLogSerious("a_szReportImage is null...");
        return OS_STS_BADARG;
    }
    Reply().Open("reportimage");
    Reply().Add(report);
    Reply().Close("reportimage");
    return 0;
}

void CDrvGuiImpl::CmdSetContext(EDBBIN bin)
{
    Reply().Open("setcontext");
    Reply().Plain("context", m_database->GetContextTag(bin));
    Reply().Close("setcontext");
}

// Tasks of their own

// No preview image will come.
void CDrvGuiImpl::SendEmptyImage()
{
    // No request is being answered, so 0 stands where an answer passes its reply id.
    TaskBegin(0);
    CmdReportImage("\t\t<imagesize>0</imagesize>\n");
    TaskEnd();
    SendToGui();
}

// What the front end changed. The marks stay: its own reply reads them afterwards.
void CDrvGuiImpl::SendChangedValues()
{
    if (!m_connected || IsOver())
        return;
    // Collected beforehand to see whether anything would be reported; changes to unregistered
    // values alone send no task.
    const std::vector<CDbDatum*> changed = Reported(DB_NOTIFY_VALUE, m_database->NotifyGetFirst(DB_NOTIFY_VALUE));
    if (changed.empty())
        return;
    TaskBegin(0);
    if (std::ranges::any_of(changed, [](const CDbDatum* datum) { return datum->GetId() == DB_ID_WINDOWBIN; })) {
        CmdReportContainers(DRV_REPORT_DIFFERENT, nullptr);  // the window shows another image now
        ReportAllValuesAndAccesses();
    } else {
        // Walks the marks a second time, which works because Reported leaves them in place.
        // DRV_REPORT_ONE would clear them and the front end's own reply would miss them.
        CmdReportValues(DRV_REPORT_CHANGED, m_database->NotifyGetFirst(DB_NOTIFY_VALUE));
    }
    TaskEnd();
    SendToGui();
}

// The front end has chosen a profile, or changed the list of them.
void CDrvGuiImpl::SendAllValues()
{
    if (!m_connected || IsOver())
        return;
    TaskBegin(0);
    CmdReportContainers(DRV_REPORT_ALL, nullptr);
    // Must be set before CmdReportProfiles, as in the answer to a scan request that restored the
    // settings.
    m_wholelist = true;
    CmdReportProfiles();
    ReportAllValuesAndAccesses();
    CmdReportSorter();
    TaskEnd();
    SendToGui();
}

// Answers a set request: the status first, then the log, the settings and the profile item. The
// datum only decides whether the log is included; which values are reported depends on kind and
// the marks.
int CDrvGuiImpl::SendDispatcherSetValueReportsToGui(long long reply, EDRVREPORT kind, CDbDatum* datum, bool send)
{
    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    if (datum && datum->GetId() == DB_ID_LOG)
        CmdReportLog();
    if (kind == DRV_REPORT_ALL) {
        // Only containers that differ between the bins are sent again here, while SendAllValues
        // sends all of them.
        CmdReportContainers(DRV_REPORT_DIFFERENT, nullptr);
        ReportAllValuesAndAccesses();
    } else {
        ReportChanges();
    }
    CmdReportProfileItem();
    TaskEnd();
    // With send false the task is complete but stays unsent, and calling SendToGui is left to the
    // caller.
    if (send)
        SendToGui();
    return 0;
}
