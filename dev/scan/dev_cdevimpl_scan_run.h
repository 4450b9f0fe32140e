#pragma once
// One run of the scan thread. Only its two files include this: dev_cdevimpl_scan_thread.cpp has its begin and its end,
// dev_cdevimpl_scan_images.cpp what happens to the images in between.

#include <cstring>

#include "dev/dev_cdev.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "dev/scan/dev_cdevworker.h"
#include "dev/scan/dev_cimgqueue.h"
#include "os/core/os_habits.h"

inline constexpr int kDevScanFullMs = 100;  // between two looks when too many images wait for the front end

// How a scan ended: what the front end gets, and the history and the counts of troubles keep; what messages and events go
// by.
struct DevScanEnding {
    EDEVSTS queued;
    EDEVSTS told;
};

// These stand for what is known only then.
inline constexpr EDEVSTS kDevStopStatus = static_cast<EDEVSTS>(-1);  // what the scan was stopped with
inline constexpr EDEVSTS kDevIfLost = static_cast<EDEVSTS>(-2);  // disconnected when it was stopped for that, else success
inline constexpr EDEVSTS kDevLastResult = static_cast<EDEVSTS>(-3);  // of the latest call

inline constexpr DevScanEnding kDevEndOfJob = {DEV_STS_ENDOFJOB, DEV_STS_ENDOFJOB};
inline constexpr DevScanEnding kDevEndStopped = {kDevStopStatus, kDevStopStatus};
inline constexpr DevScanEnding kDevEndNeverStarted = {kDevStopStatus, kDevIfLost};  // stopped while it waited
inline constexpr DevScanEnding kDevEndOffline = {DEV_STS_DISCONNECTED, DEV_STS_DISCONNECTED};
inline constexpr DevScanEnding kDevEndNoPaper = {DEV_STS_NOMEDIA, DEV_STS_SUCCESS};
inline constexpr DevScanEnding kDevEndOutputFailed = {kDevLastResult, DEV_STS_SUCCESS};  // paper jam, ...
inline constexpr DevScanEnding kDevEndStepFailed = {kDevLastResult, kDevLastResult};
inline constexpr DevScanEnding kDevEndBroken = {DEV_STS_FAIL, DEV_STS_FAIL};

inline bool DevScanHas(const char* report, const char* text)
{
    return strstr(report, text) != nullptr;
}

// One run of the thread. The steps answer how the scan ended, or null when it goes on.
class DevScanRun {
public:
    DevScanRun(CDevImpl& devimpl, COsThread* thread, COsSync* event)
        : m_devimpl(devimpl), m_pod(*devimpl.m_pod), m_scan(m_pod.scan), m_database(*m_pod.database),
          m_module(*m_pod.devdevice), m_queue(*m_pod.imgqueue), m_imageend(*m_pod.devimageend), m_thread(thread),
          m_event(event), m_firmware(m_pod.firmwarecurrent), m_preview(m_scan.preview)
    {
    }

    void Run();

private:
    using Next = const DevScanEnding*;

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
    void Finish(const DevScanEnding& ending);
    EDEVSTS Resolve(EDEVSTS status) const;
    void TellEnd(EDEVSTS told, EDEVSTS outcome);
    void Record(EDEVSTS outcome);

    bool IsStopped() const { return m_thread->GetCommand() != OS_THREADCMD_RUN; }
    // The flatbed accessory scans only beside the feeder scanner.
    bool IsScannerGone() { return m_module.GetDeviceStatus() == kDevNotAllOnline; }
    bool IsOffline() { return IsScannerGone() || m_module.IsGone(m_firmware); }
    bool UsesZiriv() { return DevScanUsesZiriv(m_devimpl); }
    void Message(EDEVMSG message, int number = 0) { m_module.MessageProc(DEV_DLG_SCANNING, message, nullptr, number); }
    void Drop(const char* why);
    void FinishWork();
    void Sleep(int ms) { COsTime::Sleep(ms, "dev_cdevimpl_scan", __LINE__); }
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

    OsPtr<char> m_report;
    EDEVSTS m_result = DEV_STS_SUCCESS;
    bool m_begun = false;  // the module scans
    bool m_stopsent = false;
    bool m_waitmessage = false;  // the user sees what the scan waits for
    bool m_fulllogged = false;
    bool m_fed = false;  // a sheet came, whatever became of its images

    // Of the sheet
    bool m_baffle = false;
    bool m_useraction = false;

    int m_lastindex = -1;
    int m_previousindex = -1;
    int m_multifeeds = 0;
    int m_firstimage = 0;
    int m_firstpage = 0;
    OsTimeRecord m_start{};
};
