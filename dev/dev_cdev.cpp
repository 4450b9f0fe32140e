// Passes the operations of the device on to CDevImpl, which does the work, so that users of CDev
// needn't know its members. Each operation first hands m_pdevimpl to OS_FORWARD, with the answer
// for a device that has no implementation if one is due, and only then uses the pointer. A few
// operations reach into the shared m_pod themselves, fill in fixed arguments or translate a
// status. The order of calls that belong together, such as ResourceBegin and ResourceEnd, isn't
// checked here; callers must keep it.
#define OS_UNIT "dev_cdev"
// The public face of the device object: one forward for each operation.

#include "dev/dev_cdev.h"

#include "dev/dev_cdevimpl.h"
#include "os/core/os_habits.h"

// CDevImpl is handed this before m_pdevimpl has a value, so its constructor may keep the pointer
// but can't call operations through it yet. The result of OsNew is tested below before it is used.
CDev::CDev(CDatabase* database, CDriver* driver, DevCallback statuscallback, CDevData* data, CDevData** dataout)
    : m_pdevimpl(OsNew<CDevImpl>(database, this, driver, statuscallback, data, dataout))
{
    // ScanForgetStop, ScanIsFlatbedNext and KnowsMeter go through m_pod without testing it, so an
    // implementation without one isn't kept.
    if (m_pdevimpl && !m_pdevimpl->m_pod)
        OsDelete(m_pdevimpl);
}

CDev::~CDev()
{
    // Its threads and the scanner's modules still call this object while they end.
    CDevImpl* gone = m_pdevimpl;
    // Deleting through a copy leaves m_pdevimpl set until the destructor of CDevImpl has returned,
    // so calls that come in meanwhile are still passed on. Clearing it first would turn them into
    // failures.
    OsDelete(gone);
    m_pdevimpl = nullptr;
}

EDEVSTS CDev::InterfaceOpen(EDEVDRIVER driver)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->InterfaceOpen(driver, this);
}

void CDev::InterfaceClose()
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->InterfaceClose();
}

EDEVSTS CDev::SessionBegin(DevMessageProc messageproc)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    // The second and third arguments are fixed here, so a caller of CDev can't choose them.
    return m_pdevimpl->SessionBegin(messageproc, false, nullptr);
}

void CDev::SessionBounce()
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->SessionBounce();
}

EDEVSTS CDev::ResourceBegin(bool keeplocked)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    // Logged after the forward, so a device without an implementation leaves no line that suggests
    // a begin.
    OsLogDebug("ResourceBegin...");
    return m_pdevimpl->ResourceBegin(keeplocked);
}

void CDev::ResourceEnd()
{
    OS_FORWARD(m_pdevimpl);
    OsLogDebug("ResourceEnd...");
    m_pdevimpl->ResourceEnd();
}

// Passes the same fixed false as ResourceUnlock; change the two together, or a lock and its
// release may no longer match.
EDEVSTS CDev::ResourceLock()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ResourceLock(false);
}

void CDev::ResourceUnlock()
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->ResourceUnlock(false);
}

void CDev::NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->NotifyDeviceStatusDeviceOnline(firmware, online);
}

void CDev::NotifyDeviceStatusDeviceOnline(bool online)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->NotifyDeviceStatusDeviceOnline(online);
}

EDEVSTS CDev::RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->RegisterCallback(firmware, name, callback, user);
}

// ---- Status and texts ----

const char* CDev::GetLexiconStatus(EDEVSTS status)
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->GetLexiconStatus(status);
}

int CDev::GetDeviceStatus()
{
    OS_FORWARD(m_pdevimpl, 0);
    return m_pdevimpl->GetDeviceStatus();
}

bool CDev::IsGone(EDBID_FIRMWARE firmware)
{
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->IsGone(firmware);
}

EDEVSTS CDev::GetDeviceStatusCallback()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetDeviceStatusCallback();
}

void CDev::SetDeviceStatusCallback(EDEVSTS status)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->SetDeviceStatusCallback(status);
}

void CDev::SetLastErrorText(const char* text)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->SetLastErrorText(text);
}

const char* CDev::GetLastErrorText()
{
    // Gives a text where other operations give null, so there is something to print even without
    // an implementation.
    OS_FORWARD(m_pdevimpl, "null impl");
    return m_pdevimpl->GetLastErrorText();
}

void CDev::MessageProc(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->MessageProc(dialog, message, text, number, buttons);
}

EOSSTS CDev::RegisterPnpchangeProc(DevCallback callback, void* user)
{
    OS_FORWARD(m_pdevimpl, OS_STS_FAIL);
    return m_pdevimpl->RegisterPnpchangeProc(callback, user);
}

void CDev::PnpChange(const char* text)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->PnpChange(text);
}

const char* CDev::GetReportInquiry()
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->GetReportInquiry();
}

EDEVSTS CDev::SetDriverEvent(EDEVEVENT event, const char* text, EDBID_FIRMWARE firmware)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    // The implementation answers with an OS status here, while callers expect a device status.
    // Each failure becomes DEV_STS_FAIL, so its kind is lost at this point. The fourth argument is
    // fixed at null.
    return m_pdevimpl->SetDriverEvent(event, text, firmware, nullptr) == OS_STS_SUCCESS ? DEV_STS_SUCCESS : DEV_STS_FAIL;
}

EDEVSTS CDev::GetDriverEvent(COsXmlTask* task)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetDriverEvent(task);
}

const char* CDev::GetDriverEventName()
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->GetDriverEventName();
}

void CDev::SkipSendingEvent(bool skip)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->SkipSendingEvent(skip);
}

void CDev::AllowNotifyImageAvailable(bool allow)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->AllowNotifyImageAvailable(allow);
}

// ---- Scanning ----

EDEVSTS CDev::SetupBegin(bool setupscan)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SetupBegin(setupscan);
}

void CDev::SetupEnd(bool cancel)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->SetupEnd(cancel);
}

EDEVSTS CDev::SetAttributes(bool settingsonly, bool flatbed)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SetAttributes(settingsonly, flatbed);
}

EDEVSTS CDev::ScanBegin()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ScanBegin();
}

void CDev::ScanEnd()
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->ScanEnd();
}

void CDev::ScanForgetStop()
{
    OS_FORWARD(m_pdevimpl);
    // Writes the flag in the shared state directly. It has to be cleared before the set-up: a stop
    // requested after that is meant for the new scan, and would be lost if the flag were cleared
    // later.
    m_pdevimpl->m_pod->scan.stoprequested = false;
}

EDEVSTS CDev::ScanRequestStop(EDEVSTOPACTION action)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ScanRequestStop(action);
}

void CDev::GiveUpProcessing(int waited)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->GiveUpProcessing(waited);
}

bool CDev::ScanNeeds(EDBID_FIRMWARE firmware)
{
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->ScanNeeds(firmware);
}

bool CDev::ScanIsScanning()
{
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->ScanIsScanning();
}

bool CDev::ScanIsFlatbedNext()
{
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->m_pod->scan.adftoflatbed;
}

// Without an implementation the report and the three counts stay as the caller left them, so set
// them beforehand or read them only after a success.
EDEVSTS CDev::GetOutput(char* report, int size, int* imagecount, int* pagecount, int* pageimagecount)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetOutput(report, size, imagecount, pagecount, pageimagecount);
}

EDEVSTS CDev::ImageEnd(const char* file)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ImageEnd(file, false);
}

EDEVSTS CDev::UserInput(const char* text)
{
    // Success and not failure: without an implementation there is no scan that the input could
    // concern, so the caller isn't stopped.
    OS_FORWARD(m_pdevimpl, DEV_STS_SUCCESS);
    return m_pdevimpl->UserInput(text);
}

EDEVSTS CDev::ImageQueuePush(bool push, EDEVSTS status, const char* text)
{
    // Success for the same reason as in UserInput: without a queue there is nothing to push or to
    // finish.
    OS_FORWARD(m_pdevimpl, DEV_STS_SUCCESS);
    return m_pdevimpl->ImageQueuePush(push, status, text);
}

void CDev::ScanStatisticsReset()
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->ScanStatisticsReset();
}

const char* CDev::ScanStatisticsGetSheetCount()
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->ScanStatisticsGetSheetCount();
}

const char* CDev::ScanStatisticsGetPageCount()
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->ScanStatisticsGetPageCount();
}

int CDev::ScanStatisticsGetImageCountFromZero()
{
    OS_FORWARD(m_pdevimpl, 0);
    return m_pdevimpl->ScanStatisticsGetImageCountFromZero();
}

int CDev::ScanImageCountRemaining()
{
    OS_FORWARD(m_pdevimpl, 0);
    return m_pdevimpl->ScanImageCountRemaining();
}

int CDev::GetOutputImageCount()
{
    OS_FORWARD(m_pdevimpl, 0);
    // The implementation has this under another name, just as IsDiscardBlankImage leads to
    // ScanIsDiscardBlankImage.
    return m_pdevimpl->ScanGetOutputImageCount();
}

EOSSTS CDev::RegisterFirstImageCallback(DevCallback callback, void* user)
{
    OS_FORWARD(m_pdevimpl, OS_STS_FAIL);
    m_pdevimpl->ScanRegisterFirstImageCallback(callback, user);
    // No result of the implementation is looked at, so success says only that there was one to
    // register with.
    return OS_STS_SUCCESS;
}

bool CDev::IsDiscardBlankImage()
{
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->ScanIsDiscardBlankImage();
}

// ---- The scanner's services ----

bool CDev::SetUpdateMeters(bool update)
{
    // The caller gets the former value and can put it back afterwards; false may also mean that
    // there was no implementation.
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->SetUpdateMeters(update);
}

EDEVSTS CDev::SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* devicetype)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SendMeterCommand(firmware, type, id, devicetype);
}

EDEVSTS CDev::SetOcpButtons(const char* text)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SetOcpButtons(text);
}

EDEVSTS CDev::Sortappconfig(const char* text)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->Sortappconfig(text);
}

EDEVSTS CDev::SetSortingFeature(EDB_SORTER_FEATURE feature, const char* text)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SetSortingFeature(feature, text);
}

EDEVSTS CDev::SetConsumableMeter(const char* text)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SetConsumableMeter(text);
}

EDEVSTS CDev::ResetConsumableMeter(const char* text)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ResetConsumableMeter(text);
}

EDEVSTS CDev::GetConsumableMeters(char** text)
{
    // Without an implementation *text isn't written, so the caller should set it to null
    // beforehand, or it may release a stray pointer.
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetConsumableMeters(text);
}

EDEVSTS CDev::GetCartridgeDetected()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetCartridgeDetected();
}

EDEVSTS CDev::EcdoCustomBegin()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->EcdoCustomBegin();
}

EDEVSTS CDev::EcdoCustomEnd()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->EcdoCustomEnd();
}

// Starts a sequence that CalibrateEnd closes, with CalibrateRun in between. If it is broken off,
// EndMaintenance closes it, as it does for diagnostics and downloads.
EDEVSTS CDev::CalibrateBegin()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->CalibrateBegin();
}

EDEVSTS CDev::CalibrateRun()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->CalibrateRun();
}

EDEVSTS CDev::CalibrateReset()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->CalibrateReset();
}

EDEVSTS CDev::CalibrateEnd()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->CalibrateEnd();
}

void CDev::CalibrateStopWaiting()
{
    OS_FORWARD(m_pdevimpl, );
    m_pdevimpl->CalibrateStopWaiting();
}

bool CDev::IsCalibrating()
{
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->IsCalibrating();
}

EDEVSTS CDev::GetCalibrateStatus()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetCalibrateStatus();
}

void CDev::SetCalibrateStatus(EDEVSTS status)
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->SetCalibrateStatus(status);
}

EDEVSTS CDev::GetConfig(EDBID_FIRMWARE firmware, EDBID id)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetConfig(firmware, id);
}

EDEVSTS CDev::DiagnosticBegin(bool quiet)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DiagnosticBegin(quiet);
}

EDEVSTS CDev::DiagnosticRun(const char* name, const char* value)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DiagnosticRun(name, value);
}

EDEVSTS CDev::DiagnosticGetInputResult(DeviceLog* log)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DiagnosticGetInputResult(log);
}

EDEVSTS CDev::DiagnosticEnd()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DiagnosticEnd();
}

EDEVSTS CDev::ResetScanner()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ResetScanner();
}

// DownloadRun takes no arguments, so the file and its size can come only from this call, which has
// to be first.
EDEVSTS CDev::DownloadBegin(const char* file, unsigned size)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DownloadBegin(file, size);
}

EDEVSTS CDev::DownloadRun()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DownloadRun();
}

EDEVSTS CDev::DownloadEnd()
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->DownloadEnd();
}

void CDev::EndMaintenance()
{
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->EndMaintenance();
}

bool CDev::KnowsMeter(EDBID_FIRMWARE firmware, EDBID id)
{
    OS_FORWARD(m_pdevimpl, false);
    // Finds the id first and compares the device second: an id kept for the ADF gives false when
    // asked for the flatbed. The test against end() must stand before the comparison, since an
    // unknown id has no entry to read.
    const auto known = m_pdevimpl->m_pod->meters.find(id);
    return known != m_pdevimpl->m_pod->meters.end() && known->second == firmware;
}

const char* CDev::ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task)
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->ScannerEntry(firmware, task);
}

const char* CDev::ZuvOrare(EDBID_FIRMWARE firmware, COsXmlTask* task)
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->ZuvOrare(firmware, task);
}

const char* CDev::PassThroughZiriv(const char* text)
{
    OS_FORWARD(m_pdevimpl, nullptr);
    return m_pdevimpl->PassThroughZiriv(text);
}

EDEVSTS CDev::Appinput(const char* text)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->Appinput(text);
}

// ---- Device data ----

EOSSTS CDev::UnpackScanHistory(const char* file, const char* out, OsTimeRecord* since)
{
    OS_FORWARD(m_pdevimpl, OS_STS_FAIL);
    return m_pdevimpl->UnpackScanHistory(file, out, since);
}

void CDev::DevDataCommGetSocketInfo(const char** address, const char** port)
{
    // Neither pointer is written without an implementation, and no status tells the caller so;
    // both should be set before the call.
    OS_FORWARD(m_pdevimpl);
    m_pdevimpl->DevDataCommGetSocketInfo(address, port);
}

EDEVSTS CDev::GetVersionInfo(DeviceLog* log, bool)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    // The second parameter has no name and isn't read; false goes on whatever the caller gave.
    // GetLog does the same.
    return m_pdevimpl->GetVersionInfo(log, false);
}

EDEVSTS CDev::GetLog(DeviceLog* log, bool)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->GetLog(log, false);
}

EDEVSTS CDev::ClearLog(const char* name)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->ClearLog(name);
}

// Returns only when the package is written or has failed, and holds the caller's thread until
// then.
EDEVSTS CDev::SaveLog(const char* file, const char* text, bool saveimages)
{
    OS_FORWARD(m_pdevimpl, DEV_STS_FAIL);
    return m_pdevimpl->SaveLog(file, text, saveimages);
}

bool CDev::SaveLogProgress(const char* action, COsXmlTask* task, const char* file, const char* text, bool saveimages)
{
    // Leaves before the task is touched, so without an implementation the task gets no report,
    // while an action that the implementation refuses still gets one.
    OS_FORWARD(m_pdevimpl, false);
    return m_pdevimpl->SaveLogProgress(action, task, file, text, saveimages);
}
