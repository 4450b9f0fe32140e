#define OS_UNIT "drv_cdrvguiimpl"
// The buttons of the settings window: Scan, Preview, OK and Cancel.

#include <algorithm>
#include <chrono>
#include <cstring>

#include "db/core/db_cfg.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_scopes.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr std::chrono::milliseconds kGuiPollTime{100};
constexpr std::chrono::milliseconds kGuiFlushTime{100};
constexpr int kGuiNoProfileSync = 2;  // a bit of ForceProfileSync
// What feeds paper as soon as its turn comes.
constexpr std::string_view kGuiScans[] = {"autocolorlearn", "ecdocustomlearnvariability", "requestpreview", "requestscan"};

}  // namespace

struct CDrvGuiImpl::Preview {
    long long reply;
    std::string report;
    bool again = false;  // from the flatbed, since the feeder was empty
    bool sent = false;
};

// The front end's scan has it off, and its thread reads it.
void CDrvGuiImpl::SetPreviewFlag(EDBID id, bool on)
{
    if (!IsScanning() && m_database->IsIdSupported(id))
        m_database->SetCurrentLongFromId(id, on ? kDbTrue : kDbFalse, false);
}

bool CDrvGuiImpl::IsAcquiringPreview()
{
    return m_database->IsIdSupported(DB_ID_PREVIEWIMAGEACQUIRE) &&
           m_database->GetCurrentLongFromId(DB_ID_PREVIEWIMAGEACQUIRE) == kDbTrue;
}

// OK and Cancel

// Whether the front end is told OK; with onlyrestore, whether the settings were taken back.
bool CDrvGuiImpl::RequestOkCancel(bool ok, bool onlyrestore)
{
    const auto rule = [](EDBPROFILECONFIG bit) { return CDbProfileList::CheckConfig(bit) != 0; };
    const bool locked = rule(DB_PROFILECONFIG_LOCKPROFILES) && rule(DB_PROFILECONFIG_LOCKPROFILESRESET);
    const bool readonly = rule(DB_PROFILECONFIG_READONLYRESET) && m_database->ProfileIsReadOnly();
    const bool forced = ok && (locked || readonly) && m_database->ProfileIsModified();
    if (forced && locked)
        OsLogDebug("DB_PROFILECONFIG_LOCKPROFILES and DB_PROFILECONFIG_LOCKPROFILESRESET are set, so reset settings");
    else if (forced)
        OsLogDebug("DB_PROFILECONFIG_READONLYRESET is set and is read-only, so reset settings");
    if ((forced || !ok) && IsScanning())
        m_restoreafterscan = true;
    else if (forced || !ok)
        m_database->PutBack(m_kept);
    if (onlyrestore)
        return forced || !ok;

    if (!(DbCfgNumber(DB_CFGTAG_FORCEPROFILESYNC) & kGuiNoProfileSync) && m_database->ProfileGetSyncProfileFolder()) {
        OsLogDebug("global dirty bit set, so issue OK");
        return true;
    }
    if (forced)
        OsLogDebug("profile was forced to be restored, so issue Cancel");
    return ok && !forced;
}

// The front end will stop the channel: the program gets its last reply first.
void CDrvGuiImpl::RaiseButton(const char* button)
{
    {
        std::unique_lock lock(m_mutex);
        m_changed.wait_for(lock, kGuiFlushTime, [&] { return m_drv2gui.ring.empty() || IsOver(); });
    }
    m_dev->SetDriverEvent(DEV_EVENT_UIBUTTON, button, kDevNoModule);
}

int CDrvGuiImpl::IssueOk(long long reply)
{
    m_buttonraised = true;
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    RaiseButton("ok");
    return 0;
}

int CDrvGuiImpl::IssueCancel(long long reply)
{
    m_buttonraised = true;
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    if (!IsScanning())  // its scan goes on, and the application takes the images
        m_dev->AllowNotifyImageAvailable(false);
    RaiseButton("cancel");
    return 0;
}

int CDrvGuiImpl::DispatcherRequestOk(COsXml*, long long reply)
{
    if (m_blRequestOkPressed.exchange(true))
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    EndShownPreview();
    const bool ok = RequestOkCancel(/*ok=*/true, /*onlyrestore=*/false);
    SetPreviewFlag(DB_ID_PREVIEWMODE, false);
    m_blRequestOkPressed = true;  // the end of a preview releases the buttons
    if (IsScanning() || m_dev->SetAttributes(/*settingsonly=*/true, /*flatbed=*/false) != DEV_STS_DISCONNECTED)
        return ok ? IssueOk(reply) : IssueCancel(reply);

    m_dev->ResourceEnd();
    if (m_dev->ResourceBegin(/*keeplocked=*/true) == DEV_STS_SUCCESS)
        return ok ? IssueOk(reply) : IssueCancel(reply);
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    m_blRequestOkPressed = false;
    CDrvGuiBase busy = {DEV_DLG_MESSAGE, DEV_MSG_ERROR, m_database->LabelGet("messagebusy", "scanner is busy...", -1)};
    return Action(DRV_GUIACTION_MESSAGEMANAGERANDWAITFOROK, &busy);
}

int CDrvGuiImpl::DispatcherRequestCancel(COsXml*, long long reply)
{
    EndOpenWork();  // its end would change the restored settings again
    return RequestOkCancel(/*ok=*/false, /*onlyrestore=*/false) ? IssueOk(reply) : IssueCancel(reply);
}

// Scan

int CDrvGuiImpl::DispatcherRequestScan(COsXml*, long long reply)
{
    if (IsScanning() || m_blRequestScanPressed || m_blRequestPreviewPressed)
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    if (!m_scanended)
        PreviewCancel();  // the driver's end of a scan would forget a Cancel that is meant for this one
    if (m_blRequestCancelPressed.exchange(false))
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    m_blRequestScanPressed = true;
    const bool restored = RequestOkCancel(/*ok=*/true, /*onlyrestore=*/true);
    TaskBegin(reply);
    CmdStatus(DRV_STS_SUCCESS);
    if (restored) {
        m_wholelist = true;
        CmdReportProfiles();
    }
    TaskEnd();
    SendToGui();

    m_database->ConfigSetNumber("useendofsheet", 1, DB_CONFIGTARGET_MODEL);
    const EDEVSTS status = m_driver->ScanBeginUnasked();
    // After the begin, which empties both.
    m_database->ConfigSetString("state-imageavailablesent", "", DB_CONFIGTARGET_MODEL);
    m_database->ConfigSetString("state-requestscan", "true", DB_CONFIGTARGET_MODEL);
    if (m_blRequestCancelPressed)  // perhaps just before the begin, which forgets former stops
        StopFeeding();
    return status;
}

void CDrvGuiImpl::StopFeeding()
{
    m_driver->SetGotImage();  // the user doesn't want the flatbed's image either
    m_dev->ScanRequestStop(DEV_STOPACTION_STOPFEEDING);
}

// On the receiving thread, while a preview runs. What waits behind it to scan is answered, and never begins.
int CDrvGuiImpl::DispatcherRequestScanCancel(COsXml*, long long reply)
{
    UnderInterfaceLock([this] { SetPreviewFlag(DB_ID_PREVIEWMODE, false); });  // so no waiting change starts a preview
    bool pressed = false;
    std::vector<long long> unbegun;
    Announce([&] {
        pressed = m_blRequestCancelPressed.exchange(true);
        std::erase_if(m_gui2drv.ring, [&](const std::string& text) {
            const bool scans = std::ranges::count(kGuiScans, DrvCommandOf(text)) > 0 && DrvCountCommands(text) == 1;
            if (scans)
                unbegun.push_back(DrvGuiAttribute(text, "id").value_or(0));
            return scans;
        });
    });
    if (!pressed)
        SendEmptyImage();
    CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    for (const long long request : unbegun)
        CreateUiTaskReportStatus(request, DRV_STS_SUCCESS);
    if (!pressed) {
        if (m_dialogs >> DEV_DLG_SCANNING & 1)
            MessageManager(DEV_DLG_SCANNING, DEV_MSG_CANCELING, nullptr, 0, DEV_BUTTONS_NONE, nullptr);
        StopFeeding();
    }
    return 0;
}

// Preview

bool CDrvGuiImpl::IsFlatbedLearning()
{
    return m_database->TestDbState(DB_STATE_CUSTOMLEARN) && m_database->IsIdSupported(DB_ID_FIRMWARE) &&
           m_database->GetFirmware() == kDevFlatbed;
}

// Whether the image is of the side and the kind that the window shows.
bool CDrvGuiImpl::IsShownImage(const char* report)
{
    if (!IsAcquiringPreview() || m_database->TestDbState(DB_STATE_CUSTOMLEARN))
        return true;
    const auto is = [&](const std::string& name, const char* value) {
        char text[64] = "";
        COsXml::GetContent(report, ("<" + name + ">").c_str(), ("</" + name + ">").c_str(), text, sizeof text, true);
        return strcmp(text, value) == 0;
    };
    const bool rear = is("cameratype", "rear");
    if (m_database->KeepStampingPreviewImageRear())
        return rear;
    const EDBBIN bin = CameraBin();
    return DbIsRearBin(bin) == rear && DbIsBitonalBin(bin) == is("imageformat", "bw");
}

// Hands one image over, and answers what ended the output.
EDEVSTS CDrvGuiImpl::TakePreviewOutput(Preview& preview)
{
    const auto cancelled = [&] { return m_blRequestCancelPressed || IsOver(); };
    char* const report = preview.report.data();
    while (!cancelled()) {
        int images = 0;
        int pages = 0;
        int pageimages = 0;
        const EDEVSTS status =
            m_driver->GetOutput(report, static_cast<int>(preview.report.size()), &images, &pages, &pageimages);
        if (cancelled())
            break;
        if (status == DEV_STS_BUSY || status == DEV_STS_NOIMAGEAVAILABLE) {
            std::unique_lock lock(m_mutex);
            m_changed.wait_for(lock, kGuiPollTime, cancelled);
        } else if (status == DEV_STS_SUCCESS && (preview.sent || !IsShownImage(report))) {
            m_dev->ImageEnd(report);
        } else if (status == DEV_STS_SUCCESS) {
            preview.sent = true;
            m_scanended = false;
            TaskBegin(preview.reply);
            CmdStatus(DRV_STS_SUCCESS);
            CmdReportImage(report);
            TaskEnd();
            SendToGui();
        } else if (status != DEV_STS_ENDOFSHEET) {
            return status;
        }
    }
    OsLogDebug("Preview canceled...telling the GUI...");
    return DEV_STS_CANCEL;
}

// Scans and answers. An empty feeder is followed by the flatbed, once.
EDEVSTS CDrvGuiImpl::RunPreview(Preview& preview, bool mayrescan)
{
    if (m_driver->ScanBegin(DRV_SCANTYPE_PREVIEW, preview.again) != DEV_STS_SUCCESS) {
        CreateUiTaskReportStatus(preview.reply, DRV_STS_FAIL);
        return DEV_STS_FAIL;
    }
    const EDEVSTS status = TakePreviewOutput(preview);
    // A sensor isn't asked for a scan that never waits for paper, so such a feeder, too, may turn out to be empty.
    const bool knowspaper = preview.sent && m_database->ConfigExists("paperdetectable", DB_CONFIGTARGET_MODEL) &&
                            !m_database->ConfigExists("prompttostart", DB_CONFIGTARGET_MODEL);
    // The chosen module says nothing about the source but while a colour is learned: with an accessory it is the flatbed's.
    const bool eithersource = !knowspaper && !IsFlatbedLearning() &&
                              m_database->GetCurrentLongFromId(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_AUTO;
    if (status == DEV_STS_ENDOFJOB || (status == DEV_STS_NOMEDIA && eithersource)) {
        if (eithersource)
            preview.again = true;
        else
            CreateUiTaskReportStatus(preview.reply, DRV_STS_SUCCESS);
        if (mayrescan && m_driver->NeedRescanFromFlatbed()) {
            m_dev->ScanEnd();
            return RunPreview(preview, /*mayrescan=*/false);
        }
        if (!preview.sent)
            CreateUiTaskReportStatus(preview.reply, DRV_STS_FAIL);
        return status;
    }

    // The window shows by itself that the scanner has gone, but not that only the flatbed has.
    const bool failed = status != DEV_STS_CANCEL && (status != DEV_STS_DISCONNECTED || m_driver->IsFlatbedGone(status));
    OsLogDebug("%s", failed                     ? "GetImage failed..."
                     : status == DEV_STS_CANCEL ? "GetImage cancelled..."
                                                : "GetImage disconnected...");
    if (IsAcquiringPreview()) {
        SetPreviewFlag(DB_ID_PREVIEWMODE, false);
        SendEmptyImage();
    }
    CreateUiTaskReportStatus(preview.reply, failed ? DRV_STS_FAIL : DRV_STS_SUCCESS);
    if (status == DEV_STS_CANCEL)
        m_blRequestCancelPressed = false;
    return status;
}

// False when the program wants the preview mode to stay on after a preview without an image.
bool CDrvGuiImpl::ReadPreviewRequest(COsXml* request)
{
    const std::vector<DrvElement> arguments = DrvGuiChildren(request);
    if (arguments.size() > 1 && arguments[1].name == "ecdo")
        NameEcdoColor(arguments[1].content.c_str());
    if (arguments.empty() || arguments[0].name != "previewimageacquire")
        return true;
    if (arguments[0].content == "false")
        return false;
    SetPreviewFlag(DB_ID_PREVIEWIMAGEACQUIRE, true);
    return true;
}

int CDrvGuiImpl::DispatcherRequestPreview(COsXml* request, long long reply)
{
    if (m_blRequestScanPressed || m_blRequestPreviewPressed)
        return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    if (IsScanning() || IsOver())
        return CreateUiTaskReportStatus(reply, DRV_STS_FAIL);
    m_blRequestPreviewPressed = true;
    if (IsFlatbedLearning())
        m_database->SetDbState(DB_STATE_PREVIEW);
    m_database->SetWindow(DB_ID_WINDOW_ENUM_BASE);
    const bool reset = ReadPreviewRequest(request);

    Preview preview = {reply, std::string(g_posmem->ReportimageSize(), '\0')};
    m_database->ConfigSetNumber("useendofsheet", 0, DB_CONFIGTARGET_MODEL);
    m_dev->SkipSendingEvent(true);
    const EDEVSTS status = RunPreview(preview, /*mayrescan=*/true);
    // With an image the scan stays open until "imageend".
    if (!preview.sent) {
        m_driver->ScanEnd(true, false);
        if (reset)
            SetPreviewFlag(DB_ID_PREVIEWMODE, false);
    }
    if (status != DEV_STS_DISCONNECTED || m_driver->IsFlatbedGone(status))
        MessageManagerClear(DEV_DLG_SCANNING);
    m_blRequestPreviewPressed = false;
    m_database->ClearDbState(DB_STATE_PREVIEW);
    m_database->ClearDbState(DB_STATE_PREVIEWRESCAN);
    m_dev->SkipSendingEvent(false);

    char mark[1024] = "";
    if (COsCfg::GetPath(mark, sizeof mark, OS_PATH_WRITEABLE_FILE_SHOWEXITMESSAGE) == OS_STS_SUCCESS &&
        COsFile::Exists(mark))
        COsFile::Delete(mark, OS_FILETYPE_FILE);
    return 0;
}

void CDrvGuiImpl::EndShownPreview()
{
    if (!m_scanended && !IsScanning())
        m_driver->ScanEnd(true, false);
}

// On the receiving thread: the preview returns first, and the next one begins afterwards.
int CDrvGuiImpl::DispatcherImageEnd(COsXml*, long long reply)
{
    UnderInterfaceLock([this, reply] {
        if (!IsScanning()) {
            MessageManagerClear(DEV_DLG_SCANNING);
            m_driver->ScanEnd(true, false);
        }
        CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
    });
    return 0;
}

void CDrvGuiImpl::PreviewCancel()
{
    if (IsScanning())
        return;
    m_dev->ScanEnd();
    m_scanended = true;  // the image has gone with its scan
    SetPreviewFlag(DB_ID_PREVIEWMODE, false);
}

int CDrvGuiImpl::DispatcherRequestPreviewCancel(COsXml*, long long reply)
{
    PreviewCancel();
    return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
}

// A new preview after changes

int CDrvGuiImpl::ShowPreviewRescanMessage()
{
    if (!m_refreshquestion)
        return 0;
    EDBINFOBUTTON answer;
    MessageManager(DEV_DLG_MESSAGE, DEV_MSG_WARNING,
                   m_database->LabelGet("messagepreviewupdate", "messagepreviewupdate...", -1), 0, DEV_BUTTONS_YESNO,
                   &answer);
    if (answer == DB_INFOBUTTON_OK) {
        if (!IsScanning())
            m_database->SetDbState(DB_STATE_PREVIEWRESCAN);
        SetPreviewFlag(DB_ID_PREVIEWIMAGEACQUIRE, true);
        return 1;
    }
    if (answer != DB_INFOBUTTON_NO) {
        OsLogError("Unexpected button pressed.");
        return 0;
    }
    m_refreshquestion = m_previewrefresh = false;
    SetPreviewFlag(DB_ID_PREVIEWMODE, false);
    SetPreviewFlag(DB_ID_PREVIEWIMAGEACQUIRE, false);
    SendEmptyImage();
    return 0;
}

int CDrvGuiImpl::DispatcherUpdateSuspend(COsXml*, long long reply)
{
    m_updatessuspended = true;
    m_refreshquestion = m_previewrefresh = false;
    return CreateUiTaskReportStatus(reply, DRV_STS_SUCCESS);
}

int CDrvGuiImpl::DispatcherUpdateResume(COsXml*, long long reply)
{
    if (!IsScanning()) {
        m_database->ValidateSleeveDocument();
        ShowPreviewRescanMessage();
        if (m_previewrefresh)
            DispatcherRequestPreview(nullptr, reply);
    }
    m_refreshquestion = m_previewrefresh = m_updatessuspended = false;
    return DispatcherGetRegistered(nullptr, reply);
}
