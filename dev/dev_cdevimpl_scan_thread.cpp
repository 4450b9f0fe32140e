// Runs one scan from start to finish on its own thread. OsThreadProcScanThread reaches ScanThread,
// which copies the thread and its event under a lock and builds a ScanRun. That waits for paper,
// begins the module, then loops over Pass, which asks for output and either hands a report to the
// primary worker or pushes it into the image queue itself. Steps return null to go on or point to
// a ScanEnding, and Finish turns that into the final queue entry, events, meters and history. The
// flags in the shared DevScan carry stop requests and sheet state between the steps.
#define OS_UNIT "dev_cdevimpl_scan"
// The thread of a scan: takes the images from the scanner's module and passes them on, until the job has ended.

#include <cstring>
#include <memory>

#include "dev/dev_cdev.h"
#include "dev/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevimageend.h"
#include "dev/dev_cdevimpl_scan.h"
#include "dev/dev_cdevworker.h"
#include "dev/dev_cimgqueue.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr int kScanOffline = 3;  // what the modules' host answers when not every module is online

constexpr int kScanPaperSeconds = 10;
constexpr int kScanPaperPollMs = 250;
// Shared by the image cache check and the queue check, and also used as the pause after a failed
// wait.
constexpr int kScanFullMs = 100;        // between two looks when too many images wait for the front end
constexpr int kScanNoImageMs = 5000;    // the module tells when there is one
constexpr int kScanNoImageShortMs = 500;
constexpr uint32_t kScanTaskBytes = 65536;

// How a scan ended. The front end gets the first status; messages and events go by the second, history and meters by
// the third.
struct ScanEnding {
    EDEVSTS queued;
    EDEVSTS told;
    EDEVSTS recorded;
};

// These stand for what is known only then:
constexpr EDEVSTS kScanStopStatus = static_cast<EDEVSTS>(-1);  // what the scan was stopped with
// Resolve swaps these placeholders for real statuses, so an ending has to pass through it before
// its fields are used.
constexpr EDEVSTS kScanLost = static_cast<EDEVSTS>(-2);        // disconnected when it was stopped for that, else success
constexpr EDEVSTS kScanResult = static_cast<EDEVSTS>(-3);      // of the latest call

constexpr ScanEnding kScanEndOfJob        = {DEV_STS_ENDOFJOB, DEV_STS_ENDOFJOB, DEV_STS_ENDOFJOB};
constexpr ScanEnding kScanEndStopped      = {kScanStopStatus, kScanStopStatus, kScanStopStatus};
// Used for a stop before or during the waits for paper and lamps. The queue still gets the stop
// status, but messages and history see success unless the stop came from a lost connection.
constexpr ScanEnding kScanEndNeverStarted = {kScanStopStatus, kScanLost, kScanLost};  // stopped while it waited
constexpr ScanEnding kScanEndOffline      = {DEV_STS_DISCONNECTED, DEV_STS_DISCONNECTED, DEV_STS_DISCONNECTED};
// An empty feeder isn't an error: only the queue entry says NOMEDIA.
constexpr ScanEnding kScanEndNoPaper      = {DEV_STS_NOMEDIA, DEV_STS_SUCCESS, DEV_STS_SUCCESS};
// With a paper jam the queue and the history get the jam, but told is success, so TellEnd raises
// IMAGEAVAILABLE and not PAPERJAM. The front end then finds the jam in the queue.
constexpr ScanEnding kScanEndOutputFailed = {kScanResult, DEV_STS_SUCCESS, kScanResult};  // paper jam, double feed, ...
// Unlike the one above, messages and events get the failure too. A step that returns this must
// have stored its status in m_result before.
constexpr ScanEnding kScanEndStepFailed   = {kScanResult, kScanResult, kScanResult};
constexpr ScanEnding kScanEndBroken       = {DEV_STS_FAIL, DEV_STS_FAIL, DEV_STS_FAIL};

// A plain text search, not an XML parse: the tag must appear exactly as written, and the report
// must end with a null character.
bool ScanHas(const char* report, const char* text)
{
    return strstr(report, text) != nullptr;
}

// Lets unique_ptr release with OsDelete what came from OsNew.
struct ScanDelete {
    template <class T>
    void operator()(T* object) const
    {
        OsDelete(object);
    }
};

// One run of the thread. The steps answer how the scan ended, or null when it goes on.
class ScanRun {
public:
    // Members are initialised in the order of their declaration, so m_pod has to stay ahead of the
    // references taken from it, and m_database ahead of m_preview.
    ScanRun(CDevImpl& devimpl, COsThread* thread, COsSync* event)
        : m_devimpl(devimpl), m_pod(*devimpl.m_pod), m_scan(m_pod.scan), m_database(*m_pod.database),
          m_module(*m_pod.devdevice), m_queue(*m_pod.imgqueue), m_imageend(*m_pod.devimageend), m_thread(thread),
          m_event(event), m_firmware(m_pod.firmwarecurrent), m_preview(DevScanIsPreview(&m_database))
    {
    }

    void Run();

private:
    using Next = const ScanEnding*;

    // Before the first image
    Next Scan();
    Next WaitForPaper();
    Next BeginModule();
    Next WaitForLamps();

    // Images
    Next Pass();
    Next Output();
    Next SendUserInput();
    bool IsQueueFull();
    Next TakeSheetReport(bool counts);
    Next Deliver();
    Next EndSheet();
    Next EndJob();

    // The end
    void Finish(const ScanEnding& ending);
    EDEVSTS Resolve(EDEVSTS status) const;
    void TellEnd(EDEVSTS told, EDEVSTS recorded);
    void Record(EDEVSTS outcome);

    // Harder than stoprequested: this ends the loop at the next pass, whereas stoprequested lets
    // the scanner finish the paper it has fed.
    bool IsStopped() const { return m_thread->GetCommand() != OS_THREADCMD_RUN; }
    bool IsOffline() { return m_module.GetDeviceStatus() == kScanOffline; }
    bool UsesZiriv() { return DevScanUsesZiriv(m_devimpl); }
    void Message(EDEVMSG message, int number = 0) { m_module.MessageProc(DEV_DLG_SCANNING, message, nullptr, number); }
    void Drop(const char* why);
    void FinishWork();
    void Sleep(int ms) { COsTime::Sleep(ms, OS_UNIT, __LINE__); }
    EOSSTS Wait(int ms);

    CDevImpl& m_devimpl;
    DevImplPod& m_pod;
    DevScan& m_scan;
    CDatabase& m_database;
    CDevDevice& m_module;
    CImgQueue& m_queue;
    CDevImageEnd& m_imageend;
    // Copies: the end of the scan takes the fields away while this thread still runs.
    COsThread* m_thread;
    COsSync* m_event;
    EDBID_FIRMWARE m_firmware;
    bool m_preview;

    std::unique_ptr<CDevSecondary, ScanDelete> m_secondary;
    std::unique_ptr<CDevPrimary, ScanDelete> m_primary;  // uses the other one, so it goes first
    // One buffer for the whole run. SendUserInput uses it for the user's answers and GetOutput
    // then overwrites it, so a report is valid only until the next pass.
    OsPtr<char> m_report;
    // What kScanResult stands for at the end. A failed push is stored here as well, so that the
    // ending carries its status.
    EDEVSTS m_result = DEV_STS_SUCCESS;
    // Set as soon as ScanBegin is accepted, even while the lamps still warm up, and cleared at the
    // end of the job. If it is still set in Finish, the module has to be told to stop.
    bool m_begun = false;         // the module scans
    // Keeps the stop request from being sent again on each pass while the scanner runs out its
    // paper.
    bool m_stopsent = false;
    bool m_waitmessage = false;   // the user sees what the scan waits for
    // Limits the log to one line for each stretch in which the queue stays full.
    bool m_fulllogged = false;

    // Of the sheet
    bool m_baffle = false;
    // Like m_baffle, it keeps EndSheet from counting a page. The next plain image clears it, so it
    // reflects the latest kind of report.
    bool m_useraction = false;

    // The printer index of the latest report that had one, and below it the one before. While they
    // are equal, TakeSheetReport takes the images as sides of the same sheet.
    int m_lastindex = -1;
    int m_previousindex = -1;
    int m_multifeeds = 0;
    // The counters as they stood at the start. Record subtracts them, so a job that takes the
    // image count from 12 to 20 is recorded with 8 images.
    int m_firstimage = 0;
    int m_firstpage = 0;
    OsTimeRecord m_start{};
};

// Finish runs whatever Scan answers, so even a scan that never began leaves its final queue entry.
// The endings are constants with static lifetime, so the pointer stays valid after Scan returns.
void ScanRun::Run()
{
    m_pod.events.imageavailablenotified = false;
    m_firstimage = m_devimpl.DeviceGetImageCount();
    m_firstpage = m_devimpl.DeviceGetPageCount();
    COsTime::GetSystemTime(&m_start);
    Finish(*Scan());
}

ScanRun::Next ScanRun::Scan()
{
    if (IsStopped() || m_scan.stoprequested) {
        OsLogDebug("ScanThread: detected request to shutdown...");
        return &kScanEndNeverStarted;
    }
    // Created before the primary worker, which is given a pointer to it.
    m_secondary.reset(OsNew<CDevSecondary>(m_firmware, &m_devimpl, m_thread, &m_module, &m_queue, &m_imageend,
                                           m_devimpl.UseZiriv(DEV_ZIRIV_DRVLET, m_firmware)));
    m_primary.reset(OsNew<CDevPrimary>(m_firmware, &m_devimpl, m_thread, &m_module, &m_queue, &m_imageend,
                                       m_devimpl.UseZiriv(DEV_ZIRIV_ACTIVE, m_firmware), m_secondary.get()));
    m_report = OsPtr<char>(OsAlloc(COsMem::ReportimageSize()));
    // Finish copes with a missing worker, so it is fine to leave here with only some of these
    // created.
    if (!m_secondary || !m_primary || !m_report) {
        OsLogSerious("OsMemNew failed...");
        return &kScanEndBroken;
    }

    // The paper comes first: the module isn't begun for an empty feeder. The first step that
    // answers an ending skips the rest.
    for (const auto step : {&ScanRun::WaitForPaper, &ScanRun::BeginModule})
        if (const Next ending = (this->*step)())
            return ending;
    // A null answer means either that a report was dealt with or that the pass only waited. Both
    // lead to a new pass with all its checks.
    for (;;)
        if (const Next ending = Pass())
            return ending;
}

// Waits only when the source is the ADF and the feeder reports empty. With a start at second 100
// the deadline is 110, and the feeder is looked at about every 250 ms until then.
ScanRun::Next ScanRun::WaitForPaper()
{
    // A preview that acquires no image doesn't ask the device, but goes by the feeder state kept
    // in m_scan.
    const bool asks = !(m_preview && DevScanValue(&m_database, DB_ID_PREVIEWIMAGEACQUIRE) == kDbFalse);
    const auto isempty = [&] {
        // Only an explicit false counts as empty. Any other answer lets the scan go on.
        return (asks ? m_devimpl.ScanGetCurrentFeederLoaded() : m_scan.feederloaded.load()) == kDbFalse;
    };
    bool empty = isempty();
    if (m_scan.papersource == DB_ID_PAPERSOURCE_ENUM_ADF && empty) {
        const time_t deadline = COsTime::GetTimeStamp() + kScanPaperSeconds;
        Message(DEV_MSG_WAITFORPAPER, kScanPaperSeconds);
        m_waitmessage = true;
        for (; empty; empty = isempty()) {
            // Leaves with m_waitmessage still set, and Finish then clears the message.
            if (IsStopped() || m_scan.stoprequested)
                return &kScanEndNeverStarted;
            if (COsTime::GetTimeStamp() >= deadline) {
                Message(DEV_MSG_CLEAR);
                m_waitmessage = false;
                return &kScanEndNoPaper;
            }
            if (IsOffline()) {
                OsLogError("ScanThread: device off-line...");
                return &kScanEndOffline;
            }
            Wait(kScanPaperPollMs);
        }
        Message(DEV_MSG_CLEAR);
        m_waitmessage = false;
    }
    // Checked even when there was no wait. From here a stop is told and recorded with its own
    // status, not as a scan that never started.
    if (!IsStopped() && !m_scan.stoprequested)
        return nullptr;
    OsLogDebug("ScanThread: detected request to shutdown...");
    return &kScanEndStopped;
}

ScanRun::Next ScanRun::BeginModule()
{
    // The other module is only notified: its answer doesn't decide whether the scan goes on.
    if (const EDBID_FIRMWARE other = DevScanModuleToNotify(&m_database, m_firmware); other != kDevNoModule)
        m_module.ScanBegin(other, m_scan.imagecachesize, true);

    // Warming lamps are no failure: the call is repeated in WaitForLamps until it answers
    // something else.
    m_result = m_module.ScanBegin(m_firmware, m_scan.imagecachesize, false);
    if (m_result != DEV_STS_SUCCESS && m_result != DEV_STS_LAMPSWARMINGUP) {
        OsLogError("ScanThread: ScanBegin failed %d...", m_result);
        return &kScanEndStepFailed;
    }
    // Set before the wait for the lamps, so that a stop or a lost device during the warm-up still
    // makes Finish send ScanRequestStop.
    m_begun = true;
    if (m_result == DEV_STS_LAMPSWARMINGUP)
        if (const Next ending = WaitForLamps())
            return ending;

    m_result = m_devimpl.ProcessImageInit();
    if (m_result != DEV_STS_SUCCESS) {
        OsLogDebug("ScanThread: ProcessImageInit failed...%d", m_result);
        return &kScanEndStepFailed;
    }
    // Without Ziriv no work is added to the primary worker by this thread: TakeSheetReport filters
    // and queues the images itself.
    if (UsesZiriv())
        m_primary->Start();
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

// Repeats ScanBegin until the lamps are ready. A positive timeout is waited out in full, while a
// negative one means a new try every second: with -45000 the user sees 45 seconds and ScanBegin is
// called after each 1000 ms.
ScanRun::Next ScanRun::WaitForLamps()
{
    int timeout = m_module.GetLampWarmupTimeout();
    char seconds[16];
    snprintf(seconds, sizeof seconds, "%d", timeout / 1000);
    m_devimpl.SetDriverEvent(DEV_EVENT_LAMPSWARMING, seconds, kDevNoModule, nullptr);

    while (m_result == DEV_STS_LAMPSWARMINGUP) {
        if (IsStopped() || m_scan.stoprequested) {
            OsLogDebug("ScanThread: detected request to shutdown...");
            return &kScanEndNeverStarted;
        }
        if (IsOffline()) {
            OsLogError("ScanThread: device off-line...");
            return &kScanEndOffline;
        }
        // Whole seconds, rounded down, so 2999 ms gives 2 and shows no message, while 3000 ms
        // gives 3 and does. The message is shown once and not counted down.
        const int left = std::abs(timeout) / 1000;
        if (!m_waitmessage && left > 2) {
            Message(DEV_MSG_LAMPSWARMING, left);
            m_waitmessage = true;
        }
        // Only a time-out leads to the next ScanBegin. When the thread is woken, the stop and
        // offline checks come first and the wait begins again.
        if (Wait(timeout < 0 ? 1000 : timeout) != OS_STS_TIMEOUT)
            continue;
        m_result = m_module.ScanBegin(m_firmware, m_scan.imagecachesize, false);
        timeout = m_module.GetLampWarmupTimeout();
    }
    if (m_result == DEV_STS_SUCCESS)
        return nullptr;
    OsLogError("ScanThread: ScanBegin fail %d...", m_result);
    return &kScanEndStepFailed;
}

// Other results than woken and time-out come at once, so they mustn't end in a loop without rest.
EOSSTS ScanRun::Wait(int ms)
{
    // Sleeps on the thread's own event. m_event is another one, used for news of images, so waking
    // one doesn't end a wait on the other.
    const EOSSTS status = m_thread->WaitForEvent(ms, OS_UNIT, __LINE__);
    if (status != OS_STS_SUCCESS && status != OS_STS_TIMEOUT)
        Sleep(kScanFullMs);
    return status;
}

// Images

ScanRun::Next ScanRun::Pass()
{
    // Comes before the check for a stop, so a scan that is both stopped and offline ends as
    // disconnected.
    if (IsOffline()) {
        OsLogError("ScanThread: device off-line...");
        return &kScanEndOffline;
    }
    if (IsStopped()) {
        OsLogDebug("ScanThread: OS_THREADCMD_HALT request...");
        return &kScanEndStopped;
    }
    // The scanner finishes what it has fed, and then ends the job.
    if (m_scan.stoprequested && !m_stopsent) {
        OsLogDebug("ScanThread: ScanRequestStop...");
        // After this the passes go on as before, because the images of the paper already fed still
        // have to be fetched. ENDOFJOB from GetOutput is the normal way out.
        m_result = m_module.ScanRequestStop(m_firmware);
        if (m_result != DEV_STS_SUCCESS) {
            OsLogError("ScanThread: ScanRequestStop failed %d...", m_result);
            return &kScanEndStepFailed;
        }
        m_stopsent = true;
    }
    // Done on every pass that gets this far, also on those that then only wait, so image ends keep
    // flowing while the cache limit below holds back new images.
    m_imageend.SendAll(true);
    // With a cache size of 20, the twentieth pushed image holds up GetOutput until the count falls
    // to 19. A preview isn't held back.
    if (!m_preview && m_imageend.GetCountPushed() >= m_scan.imagecachesize) {
        Wait(kScanFullMs);
        return nullptr;
    }
    if (const Next ending = SendUserInput())
        return ending;
    // EndSheet sets this and nothing in this class clears it, so whoever clears it also has to
    // wake the thread.
    if (m_scan.paperondemandwait) {
        OsLogDebug("ScanThread: Wait for getoutput from caller on paperondemand mode");
        Wait(-1);
        return nullptr;
    }
    if (IsQueueFull()) {
        Wait(kScanFullMs);
        return nullptr;
    }
    return Output();
}

// Answers of the user that the scanner waits for.
ScanRun::Next ScanRun::SendUserInput()
{
    char* const text = m_report.get();
    const int size = static_cast<int>(COsMem::ReportimageSize());
    // Empties the whole queue before the next image is asked for, one task per answer.
    while (m_pod.userinputqueue->Pop(text, size, nullptr, nullptr, nullptr, nullptr, nullptr, 0, false) !=
           DEV_STS_NOIMAGEAVAILABLE) {
        OsLogDebug("ScanThread: message to device manager <\n%s>...", text);
        COsXmlTask task(nullptr, kScanTaskBytes);
        task.StartTask(0, 0, nullptr, nullptr);
        task.AddPassThrough(text);
        task.FinalizeTask();
        const char* const reply = m_module.ScannerEntry(DB_ID_FIRMWARE_ENUM_ADF, &task);
        // No reply at all counts as a failure, as does a reply without the success tag. Either
        // ends the scan.
        if (!reply || !ScanHas(reply, "<status>success</status>")) {
            OsLogError("ScanThread: m_pimgqueueDeviceManagerScanThread failed %d...", 1);
            return &kScanEndBroken;
        }
    }
    return nullptr;
}

bool ScanRun::IsQueueFull()
{
    // Applies only when Ziriv is used. Otherwise the count of pushed images in Pass is what limits
    // the scan.
    if (!UsesZiriv() || !m_queue.IsFull(static_cast<unsigned>(m_scan.imagecachesize))) {
        m_fulllogged = false;
        return false;
    }
    // Nobody asks for images yet, so nobody removes the marks of blank ones either.
    if (!m_pod.events.imageavailablenotified) {
        OsLogDebug("The scan queue is full. Try to unplug the scan queue by sending imageends...");
        // Even when this makes room, the method still answers true. The pass waits once and the
        // next one looks again.
        while (m_queue.PopIf(DEV_STS_BLANKIMAGE)) {
        }
    }
    if (!m_fulllogged)
        OsLogDebug("The scan queue is full, so we're doing some waits...%d", m_scan.imagecachesize.load());
    m_fulllogged = true;
    return true;
}

ScanRun::Next ScanRun::Output()
{
    const char* const report = m_report.get();
    OsLogDebug("ScanThread: image begin...");
    // Fills m_report in place, which is why the report pointer taken above shows the new text.
    m_result = m_module.GetOutput(m_firmware, m_report.get());
    const auto withoutimage = [&]() -> Next {
        OsLogDebug("ScanThread: image end (error)...");
        OsLogError("ScanThread: GetOutput return success but not reportimage...");
        return &kScanEndBroken;
    };
    // SUCCESS promises an image, so a report without one ends the scan as broken rather than being
    // skipped.
    const bool hasimage = ScanHas(report, "<reportimage>");

    switch (m_result) {
    case DEV_STS_SUCCESS:
        m_useraction = false;
        return hasimage ? TakeSheetReport(true) : withoutimage();
    case DEV_STS_USERACTION:
        m_useraction = true;
        // A button press needs no image, but a request to show something does.
        if (!ScanHas(report, "<useraction>show"))
            OsLogDebug("ScanThread: useraction button...");
        else if (!hasimage)
            return withoutimage();
        return TakeSheetReport(false);
    case DEV_STS_ECDOCUSTOMLEARNFAIL:
        // The workers finish the earlier images first, so that this report can't overtake them.
        m_primary->WaitTillWorkIsEmpty();
        return hasimage ? TakeSheetReport(!m_useraction) : withoutimage();
    case DEV_STS_ENDOFSHEET:
        return EndSheet();
    case DEV_STS_ENDOFJOB:
        return EndJob();
    case DEV_STS_NOIMAGEAVAILABLE: {
        // In these cases the loop should look at its state sooner, so it waits 500 ms at most
        // instead of 5000.
        const bool soon = m_preview || m_scan.stoprequested || m_database.TestDbState(DB_STATE_ASSISTANT);
        const int ms = soon ? kScanNoImageShortMs : kScanNoImageMs;
        OsLogDebug("ScanThread: getoutput (noimageavailable)...%d", ms);
        if (const EOSSTS status = m_event->SimpleEventWait(static_cast<unsigned>(ms));
            status != OS_STS_SUCCESS && status != OS_STS_TIMEOUT)
            Sleep(kScanFullMs);
        return nullptr;
    }
    default:
        OsLogDebug("ScanThread: image end (error)...");
        OsLogDebug("ScanThread: error...%d", m_result);
        return &kScanEndOutputFailed;
    }
}

// An image that goes no further.
void ScanRun::Drop(const char* why)
{
    OsLogDebug("ScanThread: image end (%s)...", why);
    // The image never gets into the queue, so no reader will end it. That has to happen here.
    m_devimpl.ImageEnd(m_report.get(), true);
}

// counts: the report tells about the sheet, too; reports for the user don't.
ScanRun::Next ScanRun::TakeSheetReport(bool counts)
{
    const char* const report = m_report.get();
    if (counts) {
        if (const std::string index = DevScanText(report, "printerindex"); !index.empty()) {
            m_devimpl.SetPrinterIndex(atoi(index.c_str()));
            // The exchange shifts the indexes: after reports with 7, 7 and 8 the pairs of previous
            // and last are -1 and 7, 7 and 7, then 7 and 8.
            m_previousindex = std::exchange(m_lastindex, m_devimpl.GetPrinterIndex());
        }
        if (const std::string count = DevScanText(report, "stampcount"); !count.empty())
            m_devimpl.SetStampCount(atoi(count.c_str()));
        // Once for all images of a sheet, as far as the printer tells them apart.
        if ((m_multifeeds == 0 || m_lastindex != m_previousindex) && DevScanText(report, "multifeed") == "true")
            ++m_multifeeds;
    }

    const bool baffle = DevScanText(report, "imagetype") == "bafflebackground";
    // Stays set for the rest of the sheet once one such image came, and EndSheet then doesn't
    // count the page.
    m_baffle |= baffle;
    // From here the image belongs to the worker, and the checks below are skipped for it. They
    // apply to images this thread queues itself and to reports without an image.
    if (ScanHas(report, "<reportimage>") && UsesZiriv()) {
        m_primary->AddWork(m_result, report);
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
    // What is to be shown to the user is kept even if it looks blank.
    if (!ScanHas(report, "<useraction>") && m_devimpl.DiscardBlankImage(report)) {
        Drop("blank");
        m_scan.blankdiscarded = true;
        // Noted only for discarded images. EndSheet ejects the sheet if none of its images was
        // kept.
        if (DevScanText(report, "paperdestination") == "parked")
            m_scan.sheetparked = true;
        return nullptr;
    }
    return Deliver();
}

ScanRun::Next ScanRun::Deliver()
{
    const char* const report = m_report.get();
    const bool hasimage = ScanHas(report, "<reportimage>");
    m_scan.imagequeued = true;
    if (OsLogIsDebug())
        OsLogDebug("st: scanthread.push <%s> <%s>", DevScanText(report, "windowid").c_str(),
                   DevScanText(report, "imagefilename").c_str());
    // Registered before the push, because another thread can take the image as soon as it is in
    // the queue.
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
        return &kScanEndStepFailed;
    }
    OsLogDebug("ScanThread: image end (success)...");

    if (ScanHas(report, "<useraction>") || m_preview)
        return nullptr;
    // Raised only after the push, which passes on the numbers of this image. Reports for the user
    // and previews leave the counters alone.
    m_devimpl.DeviceSetImageCount(m_devimpl.DeviceGetImageCount() + 1);
    m_devimpl.DeviceSetPageImageCount(m_devimpl.DeviceGetPageImageCount() + 1);
    m_scan.sheetimage = true;
    if (m_queue.CheckEndOfSheetStatus(false, false) >= 0)
        m_devimpl.ScanThreadImageAvailable();
    return nullptr;
}

// What the workers have is part of the sheet that ends.
void ScanRun::FinishWork()
{
    // The primary worker can still hand work to the secondary, so it must be empty first. Image
    // ends are sent when both are done. Both workers must exist.
    m_primary->WaitTillWorkIsEmpty();
    m_secondary->WaitTillWorkIsEmpty();
    m_imageend.SendAll(false);
}

ScanRun::Next ScanRun::EndSheet()
{
    OsLogDebug("ScanThread: image end (DEV_STS_ENDOFSHEET)...");
    FinishWork();

    // Added as 0 or 1: after page 3 a normal sheet leads to page 4, while a preview, a baffle or a
    // user action leaves it at 3. The image number within the page goes back to 1 in any case.
    const bool counts = !m_preview && !m_baffle && !m_useraction;
    const auto turn = [&](DevCounters& counters) {
        counters.pageimage = 1;
        counters.page += counts;
        counters.pageside += counts;
    };
    // Scanner and Ziriv have separate counters, and both must move on at the same sheet.
    turn(m_scan.device);
    if (!m_preview && UsesZiriv())
        turn(m_scan.ziriv);

    // The scanner holds a sheet for which it expects to be told a tray.
    const bool parked = m_scan.sheetparked && !m_scan.sheetimage && m_scan.blankdiscarded;
    // Read into parked above before being cleared, so the next sheet starts without the marks of
    // this one.
    m_scan.sheetimage = false;
    m_scan.sheetparked = false;
    // True for a sheet whose images were all dropped with at least one reported as parked. A
    // single kept image makes it false.
    if (parked) {
        OsLogDebug("Found Parked sheet (ENDOFSHEET)");
        m_result = m_devimpl.EjectParkedSheet();
        if (m_result != DEV_STS_SUCCESS) {
            OsLogError("Failed to eject the parked sheet: %d", m_result);
            return &kScanEndStepFailed;
        }
    }
    // As long as nothing was queued in this scan, a sheet's end isn't announced, and a scan on
    // demand goes on to the next sheet without waiting to be asked.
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

ScanRun::Next ScanRun::EndJob()
{
    OsLogDebug("ScanThread: image end (DEV_STS_ENDOFJOB)...");
    FinishWork();

    const auto has = [&](const char* key) { return m_database.ConfigExists(key, DB_CONFIGTARGET_MODEL); };
    // Marks that the flatbed should take over: the source was automatic, the feeder was tried and
    // gave nothing. It applies only to models that can't detect paper or that prompt before they
    // start, and never to a preview.
    if (!m_scan.imagequeued && (!has("paperdetectable") || has("prompttostart")) && !m_preview &&
        DevScanValue(&m_database, DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_AUTO &&
        m_scan.papersource == DB_ID_PAPERSOURCE_ENUM_ADF)
        m_scan.adftoflatbed = true;
    m_scan.sheetimage = false;
    m_scan.sheetparked = false;
    // The scanner ended the job itself, so Finish needn't request a stop.
    m_begun = false;
    return &kScanEndOfJob;
}

// The end

EDEVSTS ScanRun::Resolve(EDEVSTS status) const
{
    const EDEVSTS stop = m_scan.stopstatus;
    if (status == kScanStopStatus)
        return stop;
    // A scan stopped because the device went away stays disconnected. Any other stop status, such
    // as a cancel, becomes success.
    if (status == kScanLost)
        return stop == DEV_STS_DISCONNECTED ? stop : DEV_STS_SUCCESS;
    return status == kScanResult ? m_result : status;
}

void ScanRun::Finish(const ScanEnding& ending)
{
    // All three are resolved up front, so the queue, the events and the history agree even if the
    // stop status changes during the clean-up.
    const EDEVSTS queued = Resolve(ending.queued);
    const EDEVSTS told = Resolve(ending.told);
    EDEVSTS recorded = Resolve(ending.recorded);
    if (m_begun)
        m_module.ScanRequestStop(m_firmware);
    // The workers are missing when the scan was stopped before they were created. Otherwise their
    // images must be out before the final entry.
    if (m_primary && m_secondary)
        FinishWork();

    // Without this entry the front end would wait for ever.
    while (m_queue.Push(queued, nullptr, nullptr, 0, 0, 0, 0, false) != DEV_STS_SUCCESS && m_devimpl.ScanIsScanning())
        Sleep(kScanFullMs);
    // Set only after the final entry was tried, and before the front end is notified, so that it
    // finds the mark when it looks.
    m_scan.finalqueued = true;
    m_devimpl.ScanThreadImageAvailable();
    OsLogDebugAt(OS_LOG_DEVICEIO, "Exiting thread... edevsts=%d", told);

    if (m_waitmessage && told != DEV_STS_DISCONNECTED)
        Message(DEV_MSG_CLEAR);
    // The device may also have gone away during the clean-up. The history then says disconnected,
    // though the queue entry keeps its earlier status.
    const bool lost = told == DEV_STS_DISCONNECTED || IsOffline();
    if (lost)
        recorded = DEV_STS_DISCONNECTED;
    TellEnd(told, recorded);
    if (lost)
        m_devimpl.SetDriverEvent(DEV_EVENT_DEVICEOFFLINE, nullptr, kDevNoModule, nullptr);

    // The workers go before ProcessImageCleanup, so that none of them can still be using what it
    // takes down.
    m_primary.reset();
    m_secondary.reset();
    m_devimpl.ProcessImageCleanup();
    Record(recorded);
    m_imageend.LeaveThread();
}

// Texts go by recorded and events by told. After a jam reported by GetOutput, the text is set to
// Paper Jam but the event is IMAGEAVAILABLE.
void ScanRun::TellEnd(EDEVSTS told, EDEVSTS recorded)
{
    const auto raise = [&](EDEVEVENT event) { m_devimpl.SetDriverEvent(event, nullptr, kDevNoModule, nullptr); };
    if (told == DEV_STS_ENDOFJOB) {
        m_pod.dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
        m_event->SimpleEventSet();
    }
    if (recorded == DEV_STS_FAIL)
        m_devimpl.SetLastErrorText("Unknown Error");
    else if (recorded == DEV_STS_DOUBLEDOCUMENT)
        m_devimpl.SetLastErrorText("Multi-Page Paper Feed Detected");
    else if (recorded == DEV_STS_PAPERJAM)
        m_devimpl.SetLastErrorText("Paper Jam");

    // A job that ended normally with images raises nothing here, as its event was sent above. One
    // without images gets IMAGEAVAILABLE, so the front end looks and finds the end.
    if (told == DEV_STS_DOUBLEDOCUMENT)
        raise(DEV_EVENT_MULTIFEED);
    else if (told == DEV_STS_PAPERJAM)
        raise(DEV_EVENT_PAPERJAM);
    else if (told != DEV_STS_ENDOFJOB || !m_scan.imagequeued)
        raise(DEV_EVENT_IMAGEAVAILABLE);
}

// Meters and history
void ScanRun::Record(EDEVSTS outcome)
{
    const int images = m_devimpl.DeviceGetImageCount() - m_firstimage;
    const int pages = m_devimpl.DeviceGetPageCount() - m_firstpage;
    const auto has = [&](const char* key) { return m_database.ConfigExists(key, DB_CONFIGTARGET_MODEL); };
    // Moves the index on by one for the next job if images came, unless the model has both
    // settings.
    if (images > 0 && !(has("useprinterindexnext") && has("printerindexnextsupported")))
        m_devimpl.SetPrinterIndex(m_devimpl.GetPrinterIndex() + 1);

    bool othererror = false;
    switch (outcome) {
    case DEV_STS_DOUBLEDOCUMENT:
        // With that response the image came, and was counted.
        if (DevScanValue(&m_database, DB_ID_MULTIFEEDRESPONSE) != DB_ID_MULTIFEEDRESPONSE_ENUM_ENDOFJOBGENERATEIMAGE)
            ++m_multifeeds;
        break;
    case DEV_STS_SUCCESS:
    case DEV_STS_CANCEL:
    case DEV_STS_ENDOFJOB:
    case DEV_STS_NOIMAGEAVAILABLE:
    case DEV_STS_PAPERJAM:
    case DEV_STS_NOMEDIA:
        break;
    // Whatever isn't listed, such as FAIL or DISCONNECTED, goes to the meters as another error.
    default:
        othererror = true;
    }
    // Without device data there are no meters or history to write, but the printer index has
    // already moved on.
    if (!m_pod.devdata)
        return;
    m_pod.devdata->IncrementAccumulators(m_firmware, true, m_multifeeds, true, outcome == DEV_STS_PAPERJAM, true,
                                         othererror, &m_database);
    m_pod.devdata->CreateScanHistory(m_firmware, &m_database, outcome, &m_start, m_multifeeds, images, pages);
}

}  // namespace

// Entry point with the signature of a thread procedure. The object comes from the thread's
// argument, and a missing thread or argument is logged and ends the thread without a scan.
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
        // Held only while the two pointers are copied. The scan itself runs for long without the
        // lock.
        const OsSpinGuard lock(scan.threadlock);
        thread = scan.thread;
        event = scan.event;
    }
    scan.threadstarted = true;
    // The scan's end waits for the mark above, so that it doesn't take them away before.
    if (thread && event)
        ScanRun(*this, thread, event).Run();
}
