#define OS_UNIT "dev_cdevimpl_scan"
// The thread of a scan: gets the scanner going, and tells everybody how the scan ended.

#include <chrono>
#include <exception>

#include "dev/data/dev_cdevdata.h"
#include "dev/scan/dev_cdevimpl_scan_run.h"
#include "os/core/os_guards.h"

static constexpr int kScanPaperSeconds = 10;
static constexpr int kScanPaperPollMs = 250;

// How a scan ends that the module didn't begin. A word that tells the front end to ask again would never end it.
static const DevScanEnding* ScanEndOfRefusal(EDEVSTS status)
{
    const bool again = status == DEV_STS_NOIMAGEAVAILABLE || status == DEV_STS_ENDOFSHEET || status == DEV_STS_USERACTION;
    return again ? &kDevEndBroken : &kDevEndStepFailed;
}

void DevScanRun::Run()
{
    m_firstimage = m_devimpl.DeviceGetImageCount();
    m_firstpage = m_devimpl.DeviceGetPageCount();
    COsTime::GetSystemTime(&m_start);
    Next ending = &kDevEndBroken;
    try {
        ending = Scan();
    } catch (const std::exception& error) {
        // For want of memory. The front end has to hear of an end all the same.
        OsLogSerious("ScanThread: exception...%s", error.what());
    }
    Finish(*ending);
}

DevScanRun::Next DevScanRun::Scan()
{
    if (IsStopped() || m_scan.stoprequested) {
        OsLogDebug("ScanThread: detected request to shutdown...");
        return &kDevEndNeverStarted;
    }
    m_scan.secondary = OsNew<CDevSecondary>(m_firmware, &m_devimpl, m_thread, &m_module, &m_queue, &m_imageend,
                                            m_devimpl.UseZiriv(DEV_ZIRIV_DRVLET, m_firmware));
    m_scan.primary = OsNew<CDevPrimary>(m_firmware, &m_devimpl, m_thread, &m_module, &m_queue, &m_imageend,
                                        m_devimpl.UseZiriv(DEV_ZIRIV_ACTIVE, m_firmware), m_scan.secondary);
    if (!m_scan.secondary || !m_scan.primary) {
        OsLogSerious("OsMemNew failed...");
        return &kDevEndBroken;
    }
    m_report = OsPtr<char>(OsAlloc(COsMem::ReportimageSize()));
    if (!m_report) {
        OsLogError("ScanThread: OsMemReportimageAlloc failed...");
        return &kDevEndBroken;
    }

    if (const Next ending = WaitForPaper())
        return ending;
    if (const Next ending = BeginModule())
        return ending;
    for (;;)
        if (const Next ending = Pass())
            return ending;
}

DevScanRun::Next DevScanRun::WaitForPaper()
{
    if (m_scan.papersource == DB_ID_PAPERSOURCE_ENUM_ADF && !m_scan.feederloaded) {
        const auto deadline = std::chrono::steady_clock::now() + std::chrono::seconds(kScanPaperSeconds);
        Message(DEV_MSG_WAITFORPAPER, kScanPaperSeconds);
        m_waitmessage = true;
        for (; !m_module.IsPaperDetected(); Wait(kScanPaperPollMs)) {
            if (IsStopped() || m_scan.stoprequested)
                return &kDevEndNeverStarted;
            if (std::chrono::steady_clock::now() >= deadline) {
                Message(DEV_MSG_CLEAR);
                m_waitmessage = false;
                return &kDevEndNoPaper;
            }
            if (IsOffline()) {
                OsLogError("ScanThread: device off-line...");
                return &kDevEndOffline;
            }
        }
        m_scan.feederloaded = true;
        Message(DEV_MSG_CLEAR);
        m_waitmessage = false;
    }
    if (!IsStopped() && !m_scan.stoprequested)
        return nullptr;
    OsLogDebug("ScanThread: detected request to shutdown...");
    return &kDevEndStopped;
}

DevScanRun::Next DevScanRun::BeginModule()
{
    if (const EDBID_FIRMWARE other = DevScanModuleToNotify(&m_database, m_firmware); other != kDevNoModule)
        m_module.ScanBegin(other, m_scan.imagecachesize, true);

    m_result = m_module.ScanBegin(m_firmware, m_scan.imagecachesize, false);
    if (m_result != DEV_STS_SUCCESS && m_result != DEV_STS_LAMPSWARMINGUP) {
        OsLogError("ScanThread: ScanBegin failed %d...", m_result);
        return ScanEndOfRefusal(m_result);
    }
    m_begun = true;
    if (m_result == DEV_STS_LAMPSWARMINGUP)
        if (const Next ending = WaitForLamps())
            return ending;

    m_result = m_devimpl.ProcessImageInit();
    if (m_result != DEV_STS_SUCCESS) {
        OsLogDebug("ScanThread: ProcessImageInit failed...%d", m_result);
        return &kDevEndStepFailed;
    }
    if (UsesZiriv())
        m_scan.primary->Start();
    if (m_waitmessage)
        Message(DEV_MSG_CLEAR);
    m_waitmessage = false;
    Message(DEV_MSG_SCANNING);
    // The front end has to ask for the first image before there is one.
    if (m_scan.paperondemand) {
        m_pod.dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
        m_event->SimpleEventSet();
    }
    return nullptr;
}

DevScanRun::Next DevScanRun::WaitForLamps()
{
    int timeout = m_module.GetLampWarmupTimeout();
    char seconds[16];
    snprintf(seconds, sizeof seconds, "%d", timeout / 1000);
    m_devimpl.SetDriverEvent(DEV_EVENT_LAMPSWARMING, seconds, kDevNoModule, nullptr);

    while (m_result == DEV_STS_LAMPSWARMINGUP) {
        if (IsStopped() || m_scan.stoprequested) {
            OsLogDebug("ScanThread: detected request to shutdown...");
            return &kDevEndNeverStarted;
        }
        if (IsOffline()) {
            OsLogError("ScanThread: device off-line...");
            return &kDevEndOffline;
        }
        const int left = std::abs(timeout) / 1000;
        if (!m_waitmessage && left > 2) {
            Message(DEV_MSG_LAMPSWARMING, left);
            m_waitmessage = true;
        }
        // Without a time from the scanner it is asked every second.
        if (Wait(timeout > 0 ? timeout : 1000) != OS_STS_TIMEOUT)
            continue;
        m_result = m_module.ScanBegin(m_firmware, m_scan.imagecachesize, false);
        timeout = m_module.GetLampWarmupTimeout();
    }
    if (m_result == DEV_STS_SUCCESS)
        return nullptr;
    OsLogError("ScanThread: ScanBegin fail %d...", m_result);
    return ScanEndOfRefusal(m_result);
}

// Other results than woken and time-out come at once, so they mustn't end in a loop without rest.
EOSSTS DevScanRun::Wait(int ms)
{
    const EOSSTS status = m_thread->WaitForEvent(ms, OS_UNIT, __LINE__);
    if (status != OS_STS_SUCCESS && status != OS_STS_TIMEOUT)
        Sleep(kDevScanFullMs);
    return status;
}

// The end

EDEVSTS DevScanRun::Resolve(EDEVSTS status) const
{
    const EDEVSTS stop = m_scan.stopstatus;
    if (status == kDevStopStatus)
        return stop;
    if (status == kDevIfLost)
        return stop == DEV_STS_DISCONNECTED ? stop : DEV_STS_SUCCESS;
    return status == kDevLastResult ? m_result : status;
}

void DevScanRun::Finish(const DevScanEnding& ending)
{
    const EDEVSTS queued = Resolve(ending.queued);
    const EDEVSTS told = Resolve(ending.told);
    if (m_begun)
        m_module.ScanRequestStop(m_firmware);
    if (m_scan.primary && m_scan.secondary)
        FinishWork();

    // Without this entry the front end would wait for ever.
    while (m_queue.Push(queued, nullptr, nullptr, 0, 0, 0, 0, false) != DEV_STS_SUCCESS && m_devimpl.ScanIsScanning())
        Sleep(kDevScanFullMs);
    m_scan.finalqueued = true;
    m_devimpl.ScanThreadImageAvailable();
    OsLogDebugAt(OS_LOG_DEVICEIO, "Exiting thread... edevsts=%d", told);

    const bool lost = told == DEV_STS_DISCONNECTED || IsOffline();
    // Nobody shows or announces that only the flatbed accessory is gone.
    const bool scannerlost = lost && (m_firmware != kDevFlatbed || IsScannerGone());
    if (m_waitmessage && !scannerlost)
        Message(DEV_MSG_CLEAR);
    TellEnd(told, queued);
    if (scannerlost)
        m_devimpl.SetDriverEvent(DEV_EVENT_DEVICEOFFLINE, nullptr, kDevNoModule, nullptr);

    OsDelete(m_scan.primary);  // uses the other one, so it goes first
    OsDelete(m_scan.secondary);
    m_devimpl.ProcessImageCleanup();
    // What the front end was told first has ended the scan for it.
    const EDEVSTS failure = m_scan.processingfailure;
    Record(failure != DEV_STS_SUCCESS ? failure : queued);
    m_imageend.LeaveThread();
}

void DevScanRun::TellEnd(EDEVSTS told, EDEVSTS outcome)
{
    const auto raise = [&](EDEVEVENT event) { m_devimpl.SetDriverEvent(event, nullptr, kDevNoModule, nullptr); };
    if (told == DEV_STS_ENDOFJOB) {
        m_pod.dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
        m_event->SimpleEventSet();
    }
    if (outcome == DEV_STS_FAIL)
        m_devimpl.SetLastErrorText("Unknown Error");
    else if (outcome == DEV_STS_DOUBLEDOCUMENT)
        m_devimpl.SetLastErrorText("Multi-Page Paper Feed Detected");
    else if (outcome == DEV_STS_PAPERJAM)
        m_devimpl.SetLastErrorText("Paper Jam");

    if (told == DEV_STS_DOUBLEDOCUMENT)
        raise(DEV_EVENT_MULTIFEED);
    else if (told == DEV_STS_PAPERJAM)
        raise(DEV_EVENT_PAPERJAM);
    else if (told != DEV_STS_ENDOFJOB || !m_scan.imagequeued)
        raise(DEV_EVENT_IMAGEAVAILABLE);
}

// Meters and history
void DevScanRun::Record(EDEVSTS outcome)
{
    const int images = m_devimpl.DeviceGetImageCount() - m_firstimage;
    const int pages = m_devimpl.DeviceGetPageCount() - m_firstpage;
    const auto has = [&](const char* key) { return m_database.ConfigExists(key, DB_CONFIGTARGET_MODEL); };
    if (images > 0 && !(has("useprinterindexnext") && has("printerindexnextsupported")))
        m_devimpl.SetPrinterIndex(m_devimpl.GetPrinterIndex() + 1);

    bool othererror = false;
    switch (outcome) {
    case DEV_STS_DOUBLEDOCUMENT:
        // With that response the image came, and was counted.
        if (!m_scan.multifeedcounted)
            ++m_multifeeds;
        break;
    case DEV_STS_SUCCESS:
    case DEV_STS_CANCEL:
    case DEV_STS_ENDOFJOB:
    case DEV_STS_NOIMAGEAVAILABLE:
    case DEV_STS_PAPERJAM:
    case DEV_STS_NOMEDIA: break;
    default: othererror = true;
    }
    if (!m_pod.devdata)
        return;
    m_pod.devdata->IncrementAccumulators(m_firmware, true, m_multifeeds, true, outcome == DEV_STS_PAPERJAM, true, othererror,
                                         &m_database);
    m_pod.devdata->CreateScanHistory(m_firmware, &m_database, outcome, &m_start, m_multifeeds, images, pages,
                                     m_scan.sortrules);
}

void* CDevImpl::OsThreadProcScanThread(void* thread)
{
    auto* const self = static_cast<COsThread*>(thread);
    if (!self) {
        OsLogSerious("a_pvArg is NULL...");
        return nullptr;
    }
    if (auto* const devimpl = static_cast<CDevImpl*>(self->GetArg()))
        devimpl->ScanThread();
    else
        OsLogSerious("Thread arg is NULL...");
    return nullptr;
}

void CDevImpl::ScanThread()
{
    DevScan& scan = m_pod->scan;
    COsThread* thread;
    COsSync* event;
    {
        const OsSpinGuard lock(scan.threadlock);
        thread = scan.thread;
        event = scan.event;
    }
    scan.threadstarted = true;
    // The scan's end waits for the mark above, so that it doesn't take them away before.
    if (thread && event)
        DevScanRun(*this, thread, event).Run();
}
