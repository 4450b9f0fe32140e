#define OS_UNIT "dev_cdevimpl_scan"
// What the scan thread does with the answers of the scanner's module: images, ends of sheets, the end of the job.

#include "dev/scan/dev_cdevimpl_scan_run.h"

static constexpr int kScanNoImageMs = 5000;  // the module tells when there is one
static constexpr int kScanNoImageShortMs = 500;
static constexpr int kScanRoom = 8;  // entries that one answer and the workers may bring, and the final status

DevScanRun::Next DevScanRun::Pass()
{
    if (IsOffline()) {
        OsLogError("ScanThread: device off-line...");
        return &kDevEndOffline;
    }
    if (IsStopped()) {
        OsLogDebug("ScanThread: OS_THREADCMD_HALT request...");
        return &kDevEndStopped;
    }
    // The scanner finishes what it has fed, and then ends the job.
    if (m_scan.stoprequested && !m_stopsent) {
        OsLogDebug("ScanThread: ScanRequestStop...");
        m_result = m_module.ScanRequestStop(m_firmware);
        if (m_result != DEV_STS_SUCCESS) {
            OsLogError("ScanThread: ScanRequestStop failed %d...", m_result);
            return &kDevEndStepFailed;
        }
        m_stopsent = true;
    }
    m_imageend.SendAll(true);
    // Ends of sheets take places, too, when whole sheets are blank.
    if ((!m_preview && m_imageend.GetCountPushed() >= m_scan.imagecachesize) || !m_queue.HasRoom(kScanRoom)) {
        Wait(kDevScanFullMs);
        return nullptr;
    }
    if (const Next ending = SendUserInput())
        return ending;
    if (m_scan.paperondemandwait) {
        OsLogDebug("ScanThread: Wait for getoutput from caller on paperondemand mode");
        Wait(-1);
        return nullptr;
    }
    if (IsQueueFull()) {
        Wait(kDevScanFullMs);
        return nullptr;
    }
    return Output();
}

// Answers of the user that the scanner waits for.
DevScanRun::Next DevScanRun::SendUserInput()
{
    char* const text = m_report.get();
    const int size = static_cast<int>(COsMem::ReportimageSize());
    while (m_pod.userinputqueue->Pop(text, size, /*imagecount=*/nullptr, /*pagecount=*/nullptr, /*pageimagecount=*/nullptr,
                                     /*pagesidecount=*/nullptr, /*extra=*/nullptr, 0,
                                     /*dump=*/false) != DEV_STS_NOIMAGEAVAILABLE) {
        if (!DevScanSendText(m_module, text)) {
            OsLogError("ScanThread: m_pimgqueueDeviceManagerScanThread failed %d...", 1);
            return &kDevEndBroken;
        }
    }
    return nullptr;
}

bool DevScanRun::IsQueueFull()
{
    if (!UsesZiriv() || !m_queue.IsFull(static_cast<unsigned>(m_scan.imagecachesize))) {
        m_fulllogged = false;
        return false;
    }
    if (!m_fulllogged)
        OsLogDebug("The scan queue is full, so we're doing some waits...%d", m_scan.imagecachesize.load());
    m_fulllogged = true;
    return true;
}

DevScanRun::Next DevScanRun::Output()
{
    const char* const report = m_report.get();
    OsLogDebug("ScanThread: image begin...");
    m_result = m_module.GetOutput(m_firmware, m_report.get());
    const auto withoutimage = [&]() -> Next {
        OsLogDebug("ScanThread: image end (error)...");
        OsLogError("ScanThread: GetOutput return success but not reportimage...");
        return &kDevEndBroken;
    };
    const bool hasimage = DevScanHas(report, "<reportimage>");

    switch (m_result) {
    case DEV_STS_SUCCESS: m_useraction = false; return hasimage ? TakeSheetReport(true) : withoutimage();
    case DEV_STS_USERACTION:
        m_useraction = true;
        if (!DevScanHas(report, "<useraction>show"))
            OsLogDebug("ScanThread: useraction button...");
        else if (!hasimage)
            return withoutimage();
        return TakeSheetReport(false);
    case DEV_STS_ECDOCUSTOMLEARNFAIL:
        m_scan.primary->WaitTillWorkIsEmpty();
        return hasimage ? TakeSheetReport(!m_useraction) : withoutimage();
    case DEV_STS_ENDOFSHEET: return EndSheet();
    case DEV_STS_ENDOFJOB: return EndJob();
    case DEV_STS_NOIMAGEAVAILABLE: {
        const bool soon = m_preview || m_scan.stoprequested || m_database.TestDbState(DB_STATE_ASSISTANT);
        const int ms = soon ? kScanNoImageShortMs : kScanNoImageMs;
        OsLogDebug("ScanThread: getoutput (noimageavailable)...%d", ms);
        if (const EOSSTS status = m_event->SimpleEventWait(static_cast<unsigned>(ms));
            status != OS_STS_SUCCESS && status != OS_STS_TIMEOUT)
            Sleep(kDevScanFullMs);
        return nullptr;
    }
    default:
        OsLogDebug("ScanThread: image end (error)...");
        OsLogDebug("ScanThread: error...%d", m_result);
        return &kDevEndOutputFailed;
    }
}

// An image that goes no further.
void DevScanRun::Drop(const char* why)
{
    OsLogDebug("ScanThread: image end (%s)...", why);
    m_devimpl.ImageEnd(m_report.get(), true);
}

// counts: the report tells about the sheet, too; reports for the user don't.
DevScanRun::Next DevScanRun::TakeSheetReport(bool counts)
{
    const char* const report = m_report.get();
    m_fed = true;
    if (counts) {
        if (const std::string index = DevScanText(report, "printerindex"); !index.empty()) {
            m_devimpl.SetPrinterIndex(atoi(index.c_str()));
            m_previousindex = std::exchange(m_lastindex, m_devimpl.GetPrinterIndex());
        }
        if (const std::string count = DevScanText(report, "stampcount"); !count.empty())
            m_devimpl.SetStampCount(atoi(count.c_str()));
        // Once for all images of a sheet, as far as the printer tells them apart.
        if ((m_multifeeds == 0 || m_lastindex != m_previousindex) && DevScanText(report, "multifeed") == "true")
            ++m_multifeeds;
    }

    const bool baffle = DevScanText(report, "imagetype") == "bafflebackground";
    m_baffle |= baffle;
    if (DevScanHas(report, "<reportimage>") && UsesZiriv()) {
        m_scan.primary->AddWork(m_result, report);
        return nullptr;
    }
    if (baffle) {
        Drop("baffle");
        return nullptr;
    }
    if (m_scan.togglepatch && DevScanText(report, "patchdetected") == "true" &&
        DevScanText(report, "patchtype") == "patchtype4") {
        Drop("toggle");
        return nullptr;
    }
    if (!DevScanHas(report, "<useraction>") && m_devimpl.DiscardBlankImage(report)) {
        Drop("blank");
        m_scan.blankdiscarded = true;
        if (DevScanText(report, "paperdestination") == "parked")
            m_scan.sheetparked = true;
        return nullptr;
    }
    return Deliver();
}

DevScanRun::Next DevScanRun::Deliver()
{
    const char* const report = m_report.get();
    const bool hasimage = DevScanHas(report, "<reportimage>");
    if (hasimage && !DevScanHasImageFile(report)) {
        OsLogError("ScanThread: no such image file...<%s>", DevScanText(report, "imagefilename").c_str());
        Drop("missing");
        return &kDevEndBroken;
    }
    m_scan.imagequeued = true;
    if (OsLogIsDebug())
        OsLogDebug("st: scanthread.push <%s> <%s>", DevScanText(report, "windowid").c_str(),
                   DevScanText(report, "imagefilename").c_str());
    if (hasimage)
        m_imageend.AddPendingPushed(report);
    OsLogDebug("imgqueue: ScanThread (Scan)...");
    const EDEVSTS pushed =
        m_queue.Push(m_result, report, nullptr, m_devimpl.DeviceGetImageCount(), m_devimpl.DeviceGetPageCount(),
                     m_devimpl.DeviceGetPageImageCount(), m_devimpl.DeviceGetPageSideCount(), true);
    if (pushed != DEV_STS_SUCCESS) {
        // A page would be missing without anybody noticing.
        if (hasimage)
            m_imageend.ClearPendingFlagPushed(report);
        m_result = pushed;
        return &kDevEndStepFailed;
    }
    OsLogDebug("ScanThread: image end (success)...");

    if (DevScanHas(report, "<useraction>") || m_preview)
        return nullptr;
    m_scan.device.CountImage();
    m_scan.sheetimage = true;
    if (m_queue.CheckEndOfSheetStatus(false, false) >= 0)
        m_devimpl.ScanThreadImageAvailable();
    return nullptr;
}

// What the workers have is part of the sheet that ends.
void DevScanRun::FinishWork()
{
    m_scan.primary->WaitTillWorkIsEmpty();
    m_scan.secondary->WaitTillWorkIsEmpty();
    m_imageend.SendAll(false);
}

DevScanRun::Next DevScanRun::EndSheet()
{
    OsLogDebug("ScanThread: image end (DEV_STS_ENDOFSHEET)...");
    FinishWork();

    const bool counts = !m_preview && !m_baffle && !m_useraction;
    const auto turn = [&](DevCounters& counters) {
        counters.pageimage = 1;
        counters.page += counts;
        counters.pageside += counts;
    };
    turn(m_scan.device);
    if (!m_preview && UsesZiriv())
        turn(m_scan.ziriv);

    // The scanner holds a sheet for which it expects to be told a tray.
    const bool parked = m_scan.sheetparked && !m_scan.sheetimage && m_scan.blankdiscarded;
    m_scan.sheetimage = false;
    m_scan.sheetparked = false;
    if (parked) {
        OsLogDebug("Found Parked sheet (ENDOFSHEET)");
        m_result = m_devimpl.EjectParkedSheet();
        if (m_result != DEV_STS_SUCCESS) {
            OsLogError("Failed to eject the parked sheet: %d", m_result);
            return &kDevEndStepFailed;
        }
    }
    if (m_scan.imagequeued) {
        // First, because whoever finds the sheet's end asks for the next sheet.
        m_scan.paperondemandwait = m_scan.paperondemand;
        m_queue.Push(DEV_STS_ENDOFSHEET, nullptr, nullptr, 0, 0, 0, 0, false);
        m_devimpl.ScanThreadImageAvailable();
    }
    m_baffle = false;
    m_useraction = false;
    m_fulllogged = false;
    return nullptr;
}

DevScanRun::Next DevScanRun::EndJob()
{
    OsLogDebug("ScanThread: image end (DEV_STS_ENDOFJOB)...");
    FinishWork();

    // With a sensor, too: it isn't asked for a scan that never waits for paper.
    if (!m_fed && !m_preview && m_scan.autosource && m_scan.papersource == DB_ID_PAPERSOURCE_ENUM_ADF)
        m_scan.adftoflatbed = true;
    m_scan.sheetimage = false;
    m_scan.sheetparked = false;
    m_begun = false;
    return &kDevEndOfJob;
}
