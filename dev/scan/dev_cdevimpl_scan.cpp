#define OS_UNIT "dev_cdevimpl_scan"
// A scan from outside its thread: wake it, ask it to stop, end it.

#include <cstring>
#include <mutex>
#include <utility>

#include "db/core/db_counting.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_leaving.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "dev/scan/dev_cdevworker.h"
#include "dev/scan/dev_cimgqueue.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/usb/os_cosusb.h"

namespace {

constexpr int kScanPollMs = 10;
constexpr int kScanStartMs = 5000;
constexpr int kScanEndStartMs = 1000;
constexpr int kScanEndMs = 3000;
constexpr int kScanEndSlowMs = 7000;  // more for image processing that is busy with a large image

// One end of a scan at a time, whichever device it is. Held for seconds, or minutes beside a scanner that hangs, so it
// sleeps.
std::mutex s_scanEnd;

// As a rule it waits for its workers, and they for a partner that doesn't answer.
void ScanBreakThread(CDevImpl& devimpl, COsThread* thread)
{
    constexpr int kLookMs = 100;
    if (thread->ThreadWait(static_cast<int>(DevLeaving::Patience(kScanEndSlowMs))) == OS_STS_SUCCESS)
        return;
    for (int waited = 0; waited < kScanEndMs; waited += kLookMs) {
        devimpl.GiveUpProcessing(0);
        if (thread->ThreadWait(kLookMs) == OS_STS_SUCCESS)
            return;
    }
    // One that came back from the module later would go on with objects that are gone.
    thread->Stop(false, kOsUsbLongestHangMs);
}

// Whether there was one.
bool ScanEndThread(CDevImpl& devimpl)
{
    DevScan& scan = devimpl.m_pod->scan;
    for (int waited = 0; !scan.threadstarted && devimpl.ScanIsScanning() && waited < kScanEndStartMs; waited += kScanPollMs)
        COsTime::Sleep(kScanPollMs, OS_UNIT, __LINE__);

    COsThread* thread;
    COsSync* event;
    {
        const OsSpinGuard lock(scan.threadlock);
        thread = std::exchange(scan.thread, nullptr);
        event = std::exchange(scan.event, nullptr);
    }
    if (thread) {
        scan.stopstatus = DEV_STS_CANCEL;
        thread->SetCommand(OS_THREADCMD_HALT, true);
        event->SimpleEventSet();
        if (thread->ThreadWait(static_cast<int>(DevLeaving::Patience(kScanEndMs))) != OS_STS_SUCCESS) {
            OsLogError("scan thread won't die, exiting anyways...");
            ScanBreakThread(devimpl, thread);
        }
    }
    scan.stopper.Stop(false, kOsUsbLongestHangMs);
    const bool scanned = thread != nullptr;
    // They look at the thread, so they go first.
    OsDelete(scan.primary);
    OsDelete(scan.secondary);
    OsDelete(thread);
    OsDelete(event);
    scan.threadstarted = false;
    return scanned;
}

// At once, so that no further sheet is fed; the scan thread asks again when it is free. A scanner that hangs holds up this
// thread instead of whoever stops the scan.
void* ScanSendStop(void* thread)
{
    CDevImpl& devimpl = *static_cast<CDevImpl*>(static_cast<COsThread*>(thread)->GetArg());
    const DevImplPod& pod = *devimpl.m_pod;
    // In this order: the next scan forgets the request before it has a thread.
    if (devimpl.ScanIsScanning() && pod.scan.stoprequested)
        pod.devdevice->ScanRequestStop(pod.firmwarecurrent);
    return nullptr;
}

void ScanEndModules(CDevImpl& devimpl, bool scanned)
{
    const DevImplPod& pod = *devimpl.m_pod;
    CDevDevice* const devdevice = pod.devdevice;
    const EDBID_FIRMWARE firmware = pod.firmwarecurrent;
    if (devdevice && devdevice->GetFirmware() != kDevNoModule) {
        if (const EDBID_FIRMWARE other = DevScanModuleToNotify(pod.database, firmware); other != kDevNoModule)
            devdevice->ScanEnd(other, true, false);
        devdevice->ScanEnd(firmware, scanned, false);
    }
    if (DevScanUsesZiriv(devimpl, "scanend"))
        devimpl.UseZiriv(DEV_ZIRIV_ACTIVE, firmware)->ScanEnd(scanned);
    // When the scan has skipped image processing, that was the drvlet alone. The next scan decides anew.
    CDevZiriv* const active = pod.zirivactive[firmware];
    if (active && active->IsSkipImageProcessingZiriv()) {
        active->ResetSkipImageProcessingZiriv();
        active->ScanEnd(false);
    }
}

// What the scan counted goes into the settings now: their rules run for it, and during a scan commands read them. The
// modules may still tell better numbers when their scan ends.
void ScanStoreCounts(CDevImpl& devimpl)
{
    CDatabase* const database = devimpl.m_pod->database;
    const DbCounting counting(database);
    devimpl.SetPrinterIndex();
    const int stampcount = devimpl.m_pod->scan.stampcount.exchange(-1);
    CDbDatum* const datum = stampcount < 0 ? nullptr : database->Find(DB_ID_STAMPCOUNT);
    if (datum)
        database->ForceCurrentLong(datum, stampcount);
}

void ScanLogIndexes(CDatabase* database)
{
    if (!OsLogIsDebug())
        return;
    if (database->IsIdSupported(DB_ID_IMAGEADDRESS) && database->IsIdSupported(DB_ID_IMAGEADDRESSSCANNER))
        OsLogDebug("DB_ID_IMAGEADDRESSSCANNER...%s", database->GetCurrentStringFromId(DB_ID_IMAGEADDRESSSCANNER));
    if (database->IsIdSupported(DB_ID_INDEXINGDOCUMENT))
        OsLogDebug("DB_ID_INDEXINGDOCUMENT...%d", database->GetCurrentLongFromId(DB_ID_INDEXINGDOCUMENT));
    if (database->IsIdSupported(DB_ID_INDEXINGSHEET))
        OsLogDebug("DB_ID_INDEXINGSHEET...%d", database->GetCurrentLongFromId(DB_ID_INDEXINGSHEET));
}

}  // namespace

EDBID_FIRMWARE DevScanModuleToNotify(CDatabase* database, EDBID_FIRMWARE scanning)
{
    if (!database->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL) ||
        !database->ConfigExists("model", DB_CONFIGTARGET_ADF))
        return kDevNoModule;
    const bool feeder = scanning == DB_ID_FIRMWARE_ENUM_ADF;
    const char* const wants =
        database->ConfigEnumGetFirst("usenotificationonly", feeder ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF);
    if (!wants || strcmp(wants, "scanbegin") != 0)
        return kDevNoModule;
    return feeder ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
}

// The thread from outside. The scan's end takes both objects away.

bool CDevImpl::ScanIsScanning()
{
    const OsSpinGuard lock(m_pod->scan.threadlock);
    return m_pod->scan.thread != nullptr;
}

// Nothing works without the feeder scanner; a flatbed accessory is missed only by a scan of its own.
bool CDevImpl::ScanNeeds(EDBID_FIRMWARE firmware)
{
    return ScanIsScanning() && (firmware != DB_ID_FIRMWARE_ENUM_FLATBED || firmware == m_pod->firmwarecurrent);
}

EOSSTS CDevImpl::ScanThreadSetCommand(EOSTHREADCMD command)
{
    DevScan& scan = m_pod->scan;
    const OsSpinGuard lock(scan.threadlock);
    if (!scan.thread)
        return OS_STS_SUCCESS;
    const EOSSTS status = scan.thread->SetCommand(command, true);
    scan.event->SimpleEventSet();
    return status;
}

// The scan thread has no need to wake itself.
void CDevImpl::ScanThreadSetEvent(bool scaneventtoo)
{
    DevScan& scan = m_pod->scan;
    const OsSpinGuard lock(scan.threadlock);
    if (!scan.thread || scan.thread->GetId() == COsThread::GetThreadId())
        return;
    scan.thread->SetEvent(1);
    if (scaneventtoo)
        scan.event->SimpleEventSet();
}

// Stop

EDEVSTS CDevImpl::ScanRequestStop(EDEVSTOPACTION action)
{
    OsLogDebug("CDevImpl::ScanRequestStop(%d)", action);
    DevScan& scan = m_pod->scan;
    if (action == DEV_STOPACTION_STOPFEEDING) {
        if (!scan.stoprequested)
            scan.lastoutput = std::chrono::steady_clock::now();
        // A scan that is only being set up finds the mark when its thread begins.
        if (!scan.stoprequested.exchange(true) && ScanIsScanning()) {
            scan.stopper.Start("ScanStop", ScanSendStop, this);
            ScanThreadSetEvent(true);
        }
        return DEV_STS_SUCCESS;
    }
    if (!ScanIsScanning())
        return DEV_STS_CANCEL;
    for (int waited = 0; !scan.threadstarted && ScanIsScanning() && waited < kScanStartMs; waited += kScanPollMs)
        COsTime::Sleep(kScanPollMs, OS_UNIT, __LINE__);

    if (action != DEV_STOPACTION_CANCEL && action != DEV_STOPACTION_DISCONNECTED) {
        OsLogSerious("Unrecognized a_escnstopaction...%d", action);
        return DEV_STS_BADARG;
    }
    scan.stopstatus = action == DEV_STOPACTION_DISCONNECTED ? DEV_STS_DISCONNECTED : DEV_STS_CANCEL;
    ScanThreadSetCommand(OS_THREADCMD_HALT);
    return DEV_STS_SUCCESS;
}

// End

void CDevImpl::ScanEnd()
{
    if (GetDriverState() <= DRV_STATE_OPEN && !ScanIsScanning())
        return;
    const DevLeaving leaving;
    bool scanned;
    {
        const std::lock_guard lock(s_scanEnd);
        scanned = ScanEndThread(*this);
        if (scanned)
            ScanStoreCounts(*this);
        ScanEndModules(*this, scanned);
        m_pod->scan.imagesremaining = 0;
        m_pod->scan.adftoflatbed = false;
        for (CImgQueue* queue : {m_pod->imgqueue, m_pod->userinputqueue})
            if (queue)
                queue->ResetAll();
        if (m_pod->devimageend)
            m_pod->devimageend->ClearLists();
    }
    if (!scanned)
        return;
    ScanLogIndexes(m_pod->database);
    if (m_pod->devdata)
        m_pod->devdata->UpdateDeviceXml(m_pod->firmwarecurrent, m_pod->database, m_pod->dev);
}
