#define OS_UNIT "drv_cdrvguiimpl"
// Finds the handler of each request of the settings program, and runs it on the right thread.

#include <algorithm>

#include "drv/drv_cdriver.h"
#include "drv/drv_scopes.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

namespace {

// The dispatcher may be waiting for just this: at the head of a document, the receiving thread serves it, without the lock.
constexpr unsigned kGuiAtOnce = 1;
// It calls the scanner or image processing, or changes settings under the scan thread.
constexpr unsigned kGuiNotInScan = 2;

}  // namespace

struct CDrvGuiImpl::Request {
    std::string_view name;
    int (CDrvGuiImpl::*handler)(COsXml*, long long);
    unsigned flags = 0;
};

const CDrvGuiImpl::Request* CDrvGuiImpl::FindRequest(std::string_view name)
{
    static constexpr Request s_drvdispatchertable[] = {
        {"autocolorlearn", &CDrvGuiImpl::DispatcherAutoColorLearn, kGuiNotInScan},
        {"calibratebegin", &CDrvGuiImpl::DispatcherCalibrateBegin, kGuiNotInScan},
        {"calibrateend", &CDrvGuiImpl::DispatcherCalibrateEnd, kGuiAtOnce | kGuiNotInScan},
        {"calibratereset", &CDrvGuiImpl::DispatcherCalibrateReset, kGuiNotInScan},
        {"calibraterun", &CDrvGuiImpl::DispatcherCalibrateRun, kGuiNotInScan},
        {"clearlog", &CDrvGuiImpl::DispatcherClearLog, kGuiNotInScan},
        {"create", &CDrvGuiImpl::DispatcherCreate, kGuiNotInScan},
        {"destroy", &CDrvGuiImpl::DispatcherDestroy, kGuiNotInScan},
        {"diagnosticbegin", &CDrvGuiImpl::DispatcherDiagnosticBegin, kGuiNotInScan},
        {"diagnosticend", &CDrvGuiImpl::DispatcherDiagnosticEnd, kGuiNotInScan},
        {"diagnosticrun", &CDrvGuiImpl::DispatcherDiagnosticRun, kGuiNotInScan},
        {"dialogcleared", &CDrvGuiImpl::DispatcherDialogCleared, kGuiAtOnce},
        {"downloadbegin", &CDrvGuiImpl::DispatcherDownloadBegin, kGuiNotInScan},
        {"downloadend", &CDrvGuiImpl::DispatcherDownloadEnd, kGuiNotInScan},
        {"downloadrun", &CDrvGuiImpl::DispatcherDownloadRun, kGuiNotInScan},
        {"ecdocustombegin", &CDrvGuiImpl::DispatcherEcdoCustomBegin, kGuiNotInScan},
        {"ecdocustomdelete", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomend", &CDrvGuiImpl::DispatcherEcdoCustomEnd, kGuiNotInScan},
        {"ecdocustomexport", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomimport", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomlearnvariability", &CDrvGuiImpl::DispatcherEcdoCustomLearnVariability, kGuiNotInScan},
        {"ecdocustomnew", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomrename", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomreset", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomsave", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomsettingsmultiple", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"ecdocustomsettingssingle", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"export", &CDrvGuiImpl::DispatcherExport},
        {"get", &CDrvGuiImpl::DispatcherGet},
        {"getallcamerawindowvalues", &CDrvGuiImpl::DispatcherGetAllCameraWindowValues},
        {"getallversions", &CDrvGuiImpl::DispatcherGetAllVersions},
        {"getecdo", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"getecdocustom", &CDrvGuiImpl::DispatchEcdoCustom, kGuiNotInScan},
        {"getlabels", &CDrvGuiImpl::DispatcherGetLabels},
        {"getlogdirectory", &CDrvGuiImpl::DispatcherGetLogDirectory},
        {"getregistered", &CDrvGuiImpl::DispatcherGetRegistered},
        {"getvalues", &CDrvGuiImpl::DispatcherGetValues},
        {"getvaluesregistered", &CDrvGuiImpl::DispatcherGetValuesRegistered},
        {"imageend", &CDrvGuiImpl::DispatcherImageEnd, kGuiAtOnce},
        {"import", &CDrvGuiImpl::DispatcherImport, kGuiNotInScan},
        {"messagecleared", &CDrvGuiImpl::DispatcherMessageCleared, kGuiAtOnce},
        {"passthroughziriv", &CDrvGuiImpl::DispatcherPassThroughZiriv, kGuiNotInScan},
        {"querysimulation", &CDrvGuiImpl::DispatcherQuerySimulation},
        {"querysupport", &CDrvGuiImpl::DispatcherQuerySupport},
        {"register", &CDrvGuiImpl::DispatcherRegister},
        {"rename", &CDrvGuiImpl::DispatcherRename, kGuiNotInScan},
        {"reportversionuser", &CDrvGuiImpl::DispatcherReportVersionUser},
        {"requestcancel", &CDrvGuiImpl::DispatcherRequestCancel},
        {"requestok", &CDrvGuiImpl::DispatcherRequestOk},
        {"requestpreview", &CDrvGuiImpl::DispatcherRequestPreview},
        {"requestpreviewcancel", &CDrvGuiImpl::DispatcherRequestPreviewCancel},
        {"requestscan", &CDrvGuiImpl::DispatcherRequestScan},
        {"requestscancancel", &CDrvGuiImpl::DispatcherRequestScanCancel, kGuiAtOnce},
        {"reset", &CDrvGuiImpl::DispatcherReset, kGuiNotInScan},
        {"resetscanner", &CDrvGuiImpl::DispatcherResetScanner, kGuiNotInScan},
        {"set", &CDrvGuiImpl::DispatcherSet, kGuiNotInScan},
        {"setdebug", &CDrvGuiImpl::DispatcherSetDebug},
        {"setsimulation", &CDrvGuiImpl::DispatcherSetSimulation},
        {"setvalue", &CDrvGuiImpl::DispatcherSetValue, kGuiNotInScan},
        {"setvaluelist", &CDrvGuiImpl::DispatcherSetValueList, kGuiNotInScan},
        {"sortmgrsend", &CDrvGuiImpl::DispatcherSortmgrSend, kGuiNotInScan},
        {"stampgraphicadd", &CDrvGuiImpl::DispatcherStampGraphicAdd, kGuiNotInScan},
        {"stampgraphicdelete", &CDrvGuiImpl::DispatcherStampGraphicDelete, kGuiNotInScan},
        {"stamptextremember", &CDrvGuiImpl::DispatcherStampTextRemember},
        {"stamptextrestore", &CDrvGuiImpl::DispatcherStampTextRestore, kGuiNotInScan},
        {"uiready", &CDrvGuiImpl::DispatcherUiReady},
        {"uivisible", &CDrvGuiImpl::DispatcherUiVisible},
        {"updateresume", &CDrvGuiImpl::DispatcherUpdateResume},
        {"updatesuspend", &CDrvGuiImpl::DispatcherUpdateSuspend},
        {"windowadd", &CDrvGuiImpl::DispatcherWindowAdd, kGuiNotInScan},
        {"windowdelete", &CDrvGuiImpl::DispatcherWindowDelete, kGuiNotInScan},
    };
    static_assert(std::ranges::is_sorted(s_drvdispatchertable, {}, &Request::name));
    const Request* const found = std::ranges::lower_bound(s_drvdispatchertable, name, {}, &Request::name);
    return found != std::end(s_drvdispatchertable) && found->name == name ? found : nullptr;
}

bool CDrvGuiImpl::IsScanning() const
{
    return m_driver->GetState() >= DRV_STATE_SCANNING;
}

DrvGuiReply& CDrvGuiImpl::Reply()
{
    const std::thread::id self = std::this_thread::get_id();
    return self == m_dispatcherid ? m_dispatcherreply : self == m_receiverid ? m_receiverreply : m_otherreply;
}

int CDrvGuiImpl::CreateUiTaskReportStatus(long long reply, EDRVSTS status)
{
    DrvGuiReply task;
    task.Begin(reply);
    task.Status(status);
    task.End();
    return SendToGui(task);
}

void CDrvGuiImpl::DrvGuiDispatcher()
{
    m_dispatcherid = std::this_thread::get_id();
    std::unique_lock lock(m_mutex);
    for (;;) {
        WaitUntil(lock, [&] { return !m_gui2drv.ring.empty() || m_received || m_blGuiStopping; });
        if (m_blGuiStopping)
            return;
        if (m_gui2drv.ring.empty())
            break;
        const std::string text = std::move(m_gui2drv.ring.front());
        m_gui2drv.ring.pop_front();
        m_blRequestCancelPressed = false;  // what it was meant for has ended
        m_changed.notify_all();
        lock.unlock();
        ServeDocument(text, /*atonce=*/false);
        lock.lock();
    }
    lock.unlock();
    CancelForLostProgram();
    Announce([&] { m_served = true; });
}

// True when nothing of the document is left for the dispatcher.
bool CDrvGuiImpl::ServeAtOnce(const std::string& text)
{
    const Request* const first = FindRequest(DrvCommandOf(text));
    return first && (first->flags & kGuiAtOnce) && ServeDocument(text, /*atonce=*/true);
}

// At once, only its first request; the dispatcher then passes that one over. False when others follow it.
bool CDrvGuiImpl::ServeDocument(const std::string& text, bool atonce)
{
    const std::optional<long long> id = DrvGuiAttribute(text, "id");
    COsXml document;
    if (document.DocumentLoad(text.c_str()) != OS_STS_SUCCESS) {
        OsLogError("DocumentLoad failed...");
        CreateUiTaskReportStatus(id.value_or(0), DRV_STS_FAIL);
        return true;
    }
    if (!id || !DrvGuiAttribute(text, "reply")) {
        OsLogError("GetProperty failed...");
        return true;
    }
    if (document.NodeChild() != OS_STS_SUCCESS)
        return true;
    if (atonce)
        return !ServeRequest(document, *id) || document.NodeSibling() != OS_STS_SUCCESS;
    const Request* const first = FindRequest(DrvCommandOf(text));
    if (first && (first->flags & kGuiAtOnce) && document.NodeSibling() != OS_STS_SUCCESS)
        return true;

    const DrvInterfaceScope interface(this, "DrvGuiDispatcher");
    do {
        const DbStateScope gui(m_database, DB_STATE_GUI);
        if (!ServeRequest(document, *id))
            break;
    } while (!m_blGuiStopping && document.NodeSibling() == OS_STS_SUCCESS);
    return true;
}

// False when the rest of the document is given up.
bool CDrvGuiImpl::ServeRequest(COsXml& document, long long id)
{
    char name[64] = "";
    if (document.NodeGetName(name, sizeof name) != OS_STS_SUCCESS) {
        OsLogError("NodeGetName failed...");
        return false;
    }
    const Request* const request = FindRequest(name);
    if (!request) {
        OsLogDebug("Unsupported cmd: <%s>", name);
        CreateUiTaskReportStatus(id, DRV_STS_BADCMD);
    } else if ((request->flags & kGuiNotInScan) && IsScanning()) {
        CreateUiTaskReportStatus(id, DRV_STS_FAIL);
    } else {
        document.NodePush();
        (this->*request->handler)(&document, id);
        document.NodePop();
    }
    return true;
}
