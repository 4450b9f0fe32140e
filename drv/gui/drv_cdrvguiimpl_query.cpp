// Answers the settings program's questions about settings, labels, versions and the model's
// abilities. DispatcherRegister stores which settings the program wants, per bin, in m_registered,
// and notes the names that the model lacks in m_undefined; later requests such as
// DispatcherGetRegistered report on that stored set. Other handlers look up the names in the
// request itself and keep no registration. An answer is written to Reply() between TaskBegin and
// TaskEnd and leaves with SendToGui, so the Task methods that only fill the reply need a caller
// that sends it.
#define OS_UNIT "drv_cdrvguiimpl"
// The settings program's questions: settings, labels, versions, and what the model can do.

#include <algorithm>

#include "db/core/model/db_cdbversion.h"
#include "db/core/settings/db_cdbdatum.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsortfeature.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_scopes.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr size_t kGuiNameLength = 127;
constexpr size_t kGuiModelLength = 31;
constexpr int kGuiProfileMax = 65536;
constexpr char kGuiCopyrightYear[] = "2025";
constexpr std::string_view kGuiRangeLabel = "range_";

std::string GuiText(const char* text)
{
    return text ? text : "";
}

void GuiNoteUndefined(std::vector<std::string>& names, const std::string& name)
{
    if (names.size() < kDbIds)
        names.push_back(name.size() <= kGuiNameLength ? name : "???");
}

// A label is never a format.
std::string GuiReplaceFirst(std::string text, std::initializer_list<std::string_view> placeholders, const std::string& value)
{
    // Placeholders are tried in the order given, not in the order they appear in the text, and
    // just one occurrence is replaced: "%d-%d" with "2025" gives "2025-%d". Text without a
    // placeholder comes back unchanged.
    for (const std::string_view placeholder : placeholders)
        if (const size_t at = text.find(placeholder); at != text.npos)
            return text.replace(at, placeholder.size(), value);
    return text;
}

}  // namespace

// Settings

void CDrvGuiImpl::ClearRegistration()
{
    for (int bin = 0; bin < kDbBins; ++bin) {
        std::ranges::fill(m_registered[bin], nullptr);
        m_undefined[bin].clear();
    }
    m_camerawindowids.clear();
}

int CDrvGuiImpl::DispatcherRegister(COsXml* request, long long reply)
{
    // A registration replaces the previous one. This must come first, as it also empties the
    // camera window ids that the next line sets.
    ClearRegistration();
    m_camerawindowids = {DB_ID_AUTOCOLORCONTENT, DB_ID_BACKGROUND};
    // Makes the next profile report carry the whole list, not just the profile item.
    m_wholelist = true;
    for (const DrvElement& id : DrvGuiChildren(request)) {
        if (id.content.empty()) {
            OsLogError("We have an empty id in the register list...");
            // Skipped entirely, so an empty id does not show up among the undefined names.
            continue;
        }
        const DbLookup2* const lookup = m_database->LookupLexicon(id.content.c_str());
        // Each bin is checked on its own: a setting found in one bin but not in another is
        // registered for the first and listed as undefined for the second. A name that the lexicon
        // lacks is undefined in every bin of this loop.
        for (int bin = DB_BIN_BITONAL_FRONT; bin < DB_BIN_LAST; ++bin) {
            CDbDatum* const datum =
                lookup ? m_database->FindMachineOrBin(static_cast<EDBBIN>(bin), static_cast<EDBID>(lookup->id)) : nullptr;
            if (datum)
                m_registered[bin][lookup->id] = datum;
            else
                GuiNoteUndefined(m_undefined[bin], id.content);
        }
    }
    return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
}

void CDrvGuiImpl::TaskGet(long long reply)
{
    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    CmdReportWindows();
    CmdReportUndefines();
    CmdReportContainers(DRV_REPORT_ALL, nullptr);
    CmdReportProfiles();
    ReportAllValuesAndAccesses();
    // The log is reported only if the program registered it, and the bitonal front bin is the one
    // consulted.
    if (m_registered[DB_BIN_BITONAL_FRONT][DB_ID_LOG])
        CmdReportLog();
    CmdReportDebug();
    for (const EDBID id : m_camerawindowids)
        CmdReportAllCameraWindowValues(id);
    // The driver writes its window list to a COsXmlTask and not to a DrvGuiReply, so it goes to a
    // separate buffer whose text is then added to this reply.
    COsXmlTask windows(nullptr, kDevTaskBytes);
    m_driver->CmdReportWindowList(false, &windows);
    Reply().Add(windows.GetTaskBuffer());
    TaskEnd();
}

int CDrvGuiImpl::DispatcherGetRegistered(COsXml*, long long reply)
{
    // While stopping, the request is closed with a success status and none of the reports below
    // are built.
    if (m_blGuiStopping) {
        OsLogDebugAt(OS_LOG_ENTRY, "gui>>> m_blGuiStopping detected, aborting DispatcherGetRegistered...");
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    }
    TaskGet(reply);
    return SendToGui();
}

void CDrvGuiImpl::TaskGetValues(long long reply)
{
    // Leaves out the windows, containers, profiles and log that TaskGet sends.
    TaskReports(reply, DRV_STS_SUCCESS, [this] {
        CmdReportUndefines();
        ReportAllValuesAndAccesses();
    });
}

int CDrvGuiImpl::DispatcherGetValuesRegistered(COsXml*, long long reply)
{
    TaskGetValues(reply);
    return SendToGui();
}

void CDrvGuiImpl::TaskGetValuesCurrentBin(long long reply)
{
    TaskReports(reply, DRV_STS_SUCCESS, [this] { ReportAllValuesAndAccesses(/*currentbinonly=*/true); });
}

// Without the machine's settings. No request has this handler.
int CDrvGuiImpl::DispatcherGetValuesRegisteredCurrentBin(COsXml*, long long reply)
{
    TaskGetValuesCurrentBin(reply);
    return SendToGui();
}

// It registers nothing: the names only tell which ones the model lacks.
int CDrvGuiImpl::DispatcherGet(COsXml* request, long long reply)
{
    // Only the search bin's list is rebuilt; names that DispatcherRegister noted for other bins
    // stay.
    m_undefined[DB_BIN_SEARCH].clear();
    for (const DrvElement& id : DrvGuiChildren(request))
        if (!m_database->FindFromName(CameraBin(), id.content.c_str()))
            GuiNoteUndefined(m_undefined[DB_BIN_SEARCH], id.content);
    // The answer is the full report on the registered settings, whichever names this request held.
    return DispatcherGetRegistered(request, reply);
}

int CDrvGuiImpl::DispatcherGetValues(COsXml* request, long long reply)
{
    // Lives until the method returns, so the GUI report state covers each ReportValue call below.
    const DbStateScope report(m_database, DB_STATE_GUIREPORT);
    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    Reply().Open("reportvalues");
    for (const DrvElement& id : DrvGuiChildren(request)) {
        // An unknown name, or a setting without a lookup entry, is logged and left out while the
        // rest is still reported. Only a false result from ReportValue turns the answer into a
        // failure.
        CDbDatum* const datum = m_database->FindFromName(CameraBin(), id.content.c_str());
        if (!datum)
            OsLogError("GetValues unable to find %s", id.content.c_str());
        else if (!datum->GetLookup())
            OsLogError("LookupGet failed for %d", datum->GetId());
        else if (!ReportValue(datum))
            return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    Reply().Close("reportvalues");
    TaskEnd();
    return SendToGui();
}

int CDrvGuiImpl::DispatcherGetAllCameraWindowValues(COsXml* request, long long reply)
{
    const std::vector<DrvElement> ids = DrvGuiChildren(request);
    // Only the first element counts. A request without elements gives an empty id, which is
    // treated like an unknown one.
    const std::string id = ids.empty() ? "" : ids.front().content;
    const DbLookup2* const lookup = id.empty() ? nullptr : m_database->LookupLexicon(id.c_str());
    if (!lookup) {
        OsLogError("Unrecognized id...<%s>", id.c_str());
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    }
    // The lambda uses lookup by reference, so Answer has to run it before this method returns.
    return Answer(reply, DRV_STS_SUCCESS, [&] { CmdReportAllCameraWindowValues(static_cast<EDBID>(lookup->id)); });
}

// Labels

std::string CDrvGuiImpl::LabelText(const std::string& name)
{
    // The model and its directory come from the configuration, not from the label table. The
    // database may have no model name, and GuiText then turns the null into an empty string.
    if (name == "model")
        return GuiText(m_database->ConfigGetString("model", DB_CONFIGTARGET_ADF));
    if (name == "modeldir")
        return OsCfgSetting(OS_CFGTAG_MODELDIRECTORY);
    const std::string label = m_database->LabelGet(name.c_str(), "???", -1);
    // The labels of these two names may hold a %s, which is filled with the model's dialog name.
    if (name == "mainform" || name == "tooltip_help")
        return GuiReplaceFirst(label, {"%s"},
                               GuiText(m_database->ConfigGetString("modelnamedialog", DB_CONFIGTARGET_MODEL)));
    // The year replaces a %d or, failing that, a %s, since a label may use either.
    return name == "about_copyright" ? GuiReplaceFirst(label, {"%d", "%s"}, kGuiCopyrightYear) : label;
}

// The label of each value that the setting may have.
void CDrvGuiImpl::ReportRangeLabels(const std::string& name)
{
    // Skips the "range_" prefix, so the caller must have checked that the name starts with it.
    const char* const setting = name.c_str() + kGuiRangeLabel.size();
    // The bitonal front setting is preferred, and the colour one is tried only if that is missing.
    // A setting found in neither, or one that is not a range, adds no labels.
    CDbDatum* datum = m_database->FindFromName(DB_BIN_BITONAL_FRONT, setting);
    if (!datum)
        datum = m_database->FindFromName(DB_BIN_COLOR_FRONT, setting);
    if (!datum || datum->GetContainerType() != DB_CONTAINERTYPE_RANGE)
        return;
    const int step = m_database->RangeGetDefaultStep(datum);
    const int most = m_database->RangeGetDefaultMax(datum);
    // With minimum 0, maximum 100 and step 50, "range_x" yields range_x_0, range_x_50 and
    // range_x_100. A step of zero or less would never reach the maximum, so it yields nothing. The
    // value is a long long so that adding the step near the largest int cannot overflow, and a
    // full reply ends the loop early.
    for (long long value = m_database->RangeGetDefaultMin(datum); step > 0 && value <= most && !Reply().IsFull();
         value += step) {
        const std::string key = name + "_" + std::to_string(value);
        Reply().Plain("label", key);
        Reply().Cdata("text", LabelText(key));
    }
}

int CDrvGuiImpl::DispatcherGetLabels(COsXml* request, long long reply)
{
    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    Reply().Open("reportlabels");
    for (const DrvElement& label : DrvGuiChildren(request)) {
        const bool range = label.content.starts_with(kGuiRangeLabel);
        Reply().Plain("label", label.content);
        // A range name gets an empty text of its own; the labels of its values follow as further
        // pairs.
        Reply().Cdata("text", range ? "" : LabelText(label.content));
        if (range)
            ReportRangeLabels(label.content);
    }
    Reply().Close("reportlabels");
    TaskEnd();
    return SendToGui();
}

// Versions

int CDrvGuiImpl::DispatcherGetAllVersions(COsXml*, long long reply)
{
    if (m_blGuiStopping) {
        OsLogDebugAt(OS_LOG_ENTRY, "gui>>> m_blGuiStopping detected, aborting DispatcherGetAllVersions...");
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    }
    // The log is both input and output: firmware and log select what GetVersionInfo fetches, and
    // its information, version and text are read further down.
    DeviceLog* const log = m_driver->GetDeviceLog();
    log->firmware = kDevAdf;
    log->log = DB_ID_LOG_ENUM_ABOUT;
    m_dev->GetVersionInfo(log, false);
    // The name is cut to 31 characters and its spaces become underscores before it goes into the
    // address: "AB 12" turns into "AB_12".
    std::string model = LabelText("model").substr(0, kGuiModelLength);
    std::ranges::replace(model, ' ', '_');
    const std::string url = GuiReplaceFirst(OsCfgSetting(OS_CFGTAG_URLSUPPORTMODEL), {"$MODEL$"}, model);

    CDbVersion* const versions = m_database->GetDbVersion();
    // A version that is null is still sent, as an empty element, unlike the support address, which
    // is left out when empty.
    const auto add = [&](const char* name, const char* text) { Reply().Plain(name, GuiText(text)); };
    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    Reply().Open("reportallversions");
    add("driver", versions->GetVersionDriver());
    add("firmwareadf", versions->GetVersionFirmwareAdf());
    add("firmwareflatbed", versions->GetVersionFirmwareFlatbed());
    add("zirivadf", versions->GetVersionZirivAdf());
    add("zirivflatbed", versions->GetVersionZirivFlatbed());
    add("cdtitle", log->information);
    add("cdversion", log->version);
    if (!url.empty())
        Reply().Cdata("urlsupportmodel", url);
    add("allversions", log->text);
    add("sorvik", versions->GetVersionSorvik());
    add("driverquarn", versions->GetVersionDriverQuarn());
    add("yarrow", versions->GetVersionYarrow());
    Reply().Close("reportallversions");
    TaskEnd();
    return SendToGui();
}

int CDrvGuiImpl::DispatcherReportVersionUser(COsXml* request, long long reply)
{
    // Only the first element is used. Without one the stored version stays as it was, and the
    // answer is still success.
    if (const std::vector<DrvElement> version = DrvGuiChildren(request); !version.empty())
        m_database->GetDbVersion()->SetVersionUi(version.front().content.c_str());
    return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
}

// What the model can do

int CDrvGuiImpl::DispatcherQuerySupport(COsXml*, long long reply)
{
    constexpr EDBCONFIGTARGET kModel = DB_CONFIGTARGET_MODEL;
    DrvGuiReply& out = Reply();
    // Tests only that the model's configuration has the entry; its value is not looked at.
    const auto has = [&](const char* name) { return m_database->ConfigExists(name, kModel); };
    const auto flag = [&](const char* name, bool on) { out.Plain(name, on ? "true" : "false"); };
    const auto first = [&](const char* name, EDBCONFIGTARGET target) {
        return GuiText(m_database->ConfigEnumGetFirst(name, target));
    };
    // Leaves the element out when the configuration has no value, where frontside below is sent
    // even if empty.
    const auto optional = [&](const char* name) {
        if (const std::string value = first(name, kModel); !value.empty())
            out.Plain(name, value);
    };

    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    out.Open("reportinquiry");
    out.Number("processid", static_cast<long long>(COsThread::GetProcessId()));
    out.Plain("model", LabelText("model"));
    flag("clearflash", m_database->ConfigEnumExists("diagnostictype", "diagclearflash", DB_CONFIGTARGET_ADF));
    optional("componenttab");
    for (const char* const name : {"fwdownload", "imagetest"})
        flag(name, has(name));
    out.Number("zoomtofitwidth", m_database->ConfigRangeGetMax("zoomtofitwidth", kModel));
    flag("criticalerror", false);
    out.Plain("frontside", first("frontside", DB_CONFIGTARGET_ADF));
    flag("acddetectonly", false);
    // Read first so that a missing value can be sent as "none".
    const std::string eolmode = first("eolmode", kModel);
    out.Plain("eolmode", eolmode.empty() ? "none" : eolmode);
    // A configured printer is named by its own string; failing that, printonimage makes it
    // "digital", and with neither it is "none".
    out.Plain("printer", has("printer")        ? GuiText(m_database->ConfigGetString("printer", kModel))
                         : has("printonimage") ? "digital"
                                               : "none");
    for (const char* const name : {"dualstacking", "calibrateuddslandscape", "calibrateuddstarget"})
        flag(name, has(name));
    optional("backgroundsidessame");
    if (has("stamp"))
        ReportStampFormats();
    // Without a sorter the reply simply lacks the sorting features; otherwise each entry of
    // kDbSortNames adds its own inquiry data.
    if (CDbSorter* const sorter = m_database->GetDbSorter())
        for (const DbSortNames& names : kDbSortNames)
            out.Add(sorter->Get(names.feature, DB_SORTER_DATATYPE_INQUIRY));
    out.Number("profilemax", kGuiProfileMax);
    out.Number("profileconfig", CDbProfileList::CheckConfig(DB_PROFILECONFIG_ALL));
    // The language details are left out when there is no locale object.
    if (g_poslocale)
        out.Add(g_poslocale->GetLangInfo());
    if (has("helpweblink"))
        out.Cdata("helpweblink", GuiText(m_database->ConfigGetString("helpweblink", kModel)));
    out.Close("reportinquiry");
    TaskEnd();
    return SendToGui();
}

// Writes to the reply that DispatcherQuerySupport has open, so it may only be called between that
// element's Open and Close. The formats are walked by handing the current one to
// ConfigEnumGetNext, until null or an empty string ends the list; with no formats, the enum holds
// just its id.
void CDrvGuiImpl::ReportStampFormats()
{
    constexpr char kFormats[] = "stampgraphicfileformat";
    Reply().Open("stamp", 2);
    Reply().Open("enum", 3);
    Reply().Plain("id", kFormats, 4);
    for (const char* format = m_database->ConfigEnumGetFirst(kFormats, DB_CONFIGTARGET_MODEL); format && format[0];
         format = m_database->ConfigEnumGetNext(kFormats, format, DB_CONFIGTARGET_MODEL))
        Reply().Plain("value", format, 4);
    Reply().Close("enum", 3);
    Reply().Close("stamp", 2);
}
