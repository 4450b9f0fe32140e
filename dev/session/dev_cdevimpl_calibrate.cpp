// Takes a calibration from the wait for paper through the lamps' warm-up to its result.
// CalibrateBegin prepares it, CalibrateRun starts the thread that does the work, and CalibrateEnd
// waits for that thread and closes what it left open. They share m_pod->calibration: running keeps
// a second calibration out, ended sees to it that the device is told the end once, and givenup
// cuts the waits short.
#define OS_UNIT "dev_cdevimpl"
// Calibration: begin, run on a thread of its own, end. The application's message procedure shows how far it is.

#include <chrono>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "os/core/os_habits.h"

namespace {

void CalibrateShow(CDevImpl* device, EDEVMSG message, int seconds = 0)
{
    device->MessageProc(DEV_DLG_CALIBRATE, message, nullptr, seconds, DEV_BUTTONS_NONE);
}

// These two are done by hand, without a sheet.
bool CalibrateNeedsPaper(CDatabase* database)
{
    const int type = database->GetCurrentLongFromId(DB_ID_CALIBRATIONTYPE);
    return type != DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST && type != DB_ID_CALIBRATIONTYPE_ENUM_TOUCHSCREEN &&
           database->GetFirmware() != DB_ID_FIRMWARE_ENUM_FLATBED &&
           database->GetCurrentLongFromId(DB_ID_TRANSPORTAUTOSTART) == DB_ID_TRANSPORTAUTOSTART_ENUM_TRUE;
}

EDEVSTS CalibrateWaitForPaper(CDevImpl* device)
{
    constexpr int kSeconds = 10;
    constexpr int kLookMs = 250;
    // Only a clear FALSE counts as empty; with any other answer the calibration goes on.
    const auto isempty = [device] { return device->ScanIsFeederLoaded(true) == DB_ID_FEEDERLOADED_ENUM_FALSE; };
    if (!CalibrateNeedsPaper(device->m_pod->database) || !isempty())
        return DEV_STS_SUCCESS;
    CalibrateShow(device, DEV_MSG_WAITFORPAPER, kSeconds);
    // Looks up to 40 times, 250 ms apart. The time that the questions to the scanner take comes on
    // top of the 10 seconds.
    for (int waited = 0; waited < kSeconds * 1000; waited += kLookMs) {
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
        // Both flags are set by other threads, through CalibrateEnd and CalibrateStopWaiting. They
        // are looked at before the feeder, so a cancel wins over a sheet inserted in the same
        // moment.
        if (device->m_pod->calibration.ended || device->m_pod->calibration.givenup)
            return DEV_STS_CANCEL;
        if (!isempty())
            return DEV_STS_SUCCESS;
    }
    CalibrateShow(device, DEV_MSG_NOPAPER);
    return DEV_STS_FAIL;
}

}  // namespace

EDEVSTS CDevImpl::GetCalibrateStatus()
{
    return m_pod->calibration.status;
}

bool CDevImpl::IsCalibrating()
{
    return m_pod->calibration.running;
}

void CDevImpl::SetCalibrateStatus(EDEVSTS status)
{
    m_pod->calibration.status = status;
}

EDEVSTS CDevImpl::CalibrateBegin()
{
    DevCalibration& calibration = m_pod->calibration;
    CDatabase* const database = m_pod->database;
    if (!IsOnline()) {
        calibration.status = DEV_STS_FAIL;
        return DEV_STS_FAIL;
    }
    if (calibration.running)
        return DEV_STS_BUSY;
    CalibrateShow(this, DEV_MSG_PROGRESS);
    // Cleared before the wait for paper, which looks at both. A request to stop that came before
    // this point is forgotten.
    calibration.ended = calibration.givenup = false;
    calibration.status = DEV_STS_SUCCESS;
    // A time long past, so that no warm-up is due until the device has been asked.
    calibration.lampready = std::chrono::steady_clock::time_point();
    // Set to 0 so that the number read back after the device's CalibrateBegin can't be left from
    // an earlier calibration.
    database->ConfigSetNumber("lampwarmuptime", 0, DB_CONFIGTARGET_MODEL);

    if (const EDEVSTS status = CalibrateWaitForPaper(this)) {
        calibration.status = status;
        return status;
    }
    const EDEVSTS status = m_pod->devdevice->CalibrateBegin();
    const int warmup = database->ConfigGetNumber("lampwarmuptime", DB_CONFIGTARGET_MODEL);
    calibration.lampready = std::chrono::steady_clock::now() + std::chrono::seconds(warmup);
    // Warming lamps are no failure: the caller gets success at once, and the calibration's thread
    // waits until lampready.
    calibration.begun = status == DEV_STS_SUCCESS || status == DEV_STS_LAMPSWARMINGUP;
    if (status == DEV_STS_LAMPSWARMINGUP) {
        SetDriverEvent(DEV_EVENT_LAMPSWARMING, std::to_string(warmup).c_str(), kDevNoModule, nullptr);
        calibration.status = DEV_STS_SUCCESS;
        return DEV_STS_SUCCESS;
    }
    calibration.status = status;
    if (status != DEV_STS_SUCCESS)
        CalibrateShow(this, DEV_MSG_FAILED);
    return status;
}

// Busy from now on: nobody may take the calibration for done before its thread has begun. The scanner stays locked for it.
EDEVSTS CDevImpl::CalibrateRun()
{
    DevCalibration& calibration = m_pod->calibration;
    if (!IsOnline())
        return DEV_STS_FAIL;
    OS_FORWARD(calibration.thread, DEV_STS_FAIL);
    // Test and mark are one step: of two callers at the same time one finds false and goes on, the
    // other gets DEV_STS_BUSY.
    if (calibration.running.exchange(true))
        return DEV_STS_BUSY;
    calibration.status = DEV_STS_BUSY;
    // Its counterpart is in CalibrateFinish, which therefore has to follow on each way out, also
    // when the thread doesn't start.
    ResourceKeep();
    calibration.thread->ThreadWait(COsThread::kStopMs);  // the former one has done its work
    if (calibration.thread->Start("DriverCalibrate", OsThreadProcCalibrate, this) == OS_STS_SUCCESS)
        return DEV_STS_SUCCESS;
    CalibrateFinish(DEV_STS_FAIL);
    return DEV_STS_FAIL;
}

void CDevImpl::CalibrateFinish(EDEVSTS outcome)
{
    ResourceKeepNoLonger();
    m_pod->calibration.status = outcome;
    // Last, because CalibrateEnd takes a cleared flag as the sign that all is over. Whoever sees
    // it finds the final status, no longer DEV_STS_BUSY.
    m_pod->calibration.running = false;
}

void* CDevImpl::OsThreadProcCalibrate(void* thread)
{
    CDevImpl* const device = static_cast<CDevImpl*>(static_cast<COsThread*>(thread)->GetArg());
    if (!device) {
        OsLogError("a_pvArg is NULL...");
        return nullptr;
    }
    device->CalibrateRunThread();
    return nullptr;
}

void CDevImpl::CalibrateRunThread()
{
    constexpr int kWorthShowing = 2;
    constexpr int kLookMs = 100;
    DevCalibration& calibration = m_pod->calibration;
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevImpl::CalibrateRunThread()");

    // Rounded up, so that 0.3 seconds left still count as 1 and the wait doesn't end early. Once
    // the time is reached it gives 0 or less.
    const auto warming = [&] {
        return std::chrono::ceil<std::chrono::seconds>(calibration.lampready.load() - std::chrono::steady_clock::now())
            .count();
    };
    if (const int seconds = static_cast<int>(warming()); seconds > kWorthShowing)
        CalibrateShow(this, DEV_MSG_LAMPSWARMING, seconds);
    // Only the wait is given up: an end that comes right after the run waits for the calibration.
    EOSTHREADCMD command = OS_THREADCMD_RUN;
    bool givenup = false;
    // When no warm-up is due, neither givenup nor the command is read, and command keeps
    // OS_THREADCMD_RUN. Otherwise givenup and command tell afterwards why the loop ended.
    while (warming() > 0 && !(givenup = calibration.givenup) &&
           (command = calibration.thread->GetCommand()) == OS_THREADCMD_RUN)
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    if (givenup || command == OS_THREADCMD_HALT || command == OS_THREADCMD_SHUTDOWN)
        return CalibrateFinish(DEV_STS_CANCEL);
    if (command != OS_THREADCMD_RUN) {
        OsLogError("Unrecognized eosthreadcmd...%d", command);
        return CalibrateFinish(DEV_STS_FAIL);
    }

    const bool testing =
        m_pod->database->GetCurrentLongFromId(DB_ID_CALIBRATIONTYPE) == DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST;
    CalibrateShow(this, testing ? DEV_MSG_TESTING : DEV_MSG_CALIBRATING);
    const EDEVSTS run = m_pod->devdevice->CalibrateRun();
    // Set before the device's CalibrateEnd, which is called after a failed run too.
    // CDevImpl::CalibrateEnd finds the flag set and doesn't call it again.
    calibration.ended = true;
    calibration.begun = false;
    const EDEVSTS end = m_pod->devdevice->CalibrateEnd();

    struct Outcome {
        EDEVSTS status;
        EDEVMSG message;
    };
    // A double feed and a paper jam keep their own status and message, whatever the end returned.
    // Any other failure of either call becomes DEV_STS_FAIL: a good run with a failed end counts
    // as failed.
    const Outcome outcome = run == DEV_STS_DOUBLEDOCUMENT ? Outcome{run, DEV_MSG_MULTIFEED}
                            : run == DEV_STS_PAPERJAM     ? Outcome{run, DEV_MSG_PAPERJAM}
                            : run || end                  ? Outcome{DEV_STS_FAIL, DEV_MSG_FAILED}
                                                          : Outcome{DEV_STS_SUCCESS, DEV_MSG_SUCCESS};
    CalibrateShow(this, outcome.message);
    CalibrateFinish(outcome.status);
}

// Once for each calibration: here, or by the thread.
EDEVSTS CDevImpl::CalibrateEnd()
{
    constexpr int kLookMs = 250;
    DevCalibration& calibration = m_pod->calibration;
    if (!IsOnline())
        return DEV_STS_FAIL;
    CalibrateShow(this, DEV_MSG_DONE);
    if (calibration.thread)
        calibration.thread->SetCommand(OS_THREADCMD_SHUTDOWN, true);
    // Has no time limit: it lasts until CalibrateFinish has cleared the flag, so a calibration in
    // progress is waited for to its end.
    while (calibration.running)
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    calibration.begun = false;
    // When the thread was cancelled during the warm-up, ended is still false, and the device is
    // told here. Setting it also ends a wait for paper that is under way in CalibrateBegin.
    return calibration.ended.exchange(true) ? DEV_STS_SUCCESS : m_pod->devdevice->CalibrateEnd();
}

void CDevImpl::CalibrateStopWaiting()
{
    // Stays set until the next CalibrateBegin. It has no effect on a calibration that is past its
    // warm-up.
    m_pod->calibration.givenup = true;
}

EDEVSTS CDevImpl::CalibrateReset()
{
    return IsOnline() ? m_pod->devdevice->CalibrateReset() : DEV_STS_FAIL;
}
