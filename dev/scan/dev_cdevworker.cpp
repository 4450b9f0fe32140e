#define OS_UNIT "dev_cdevimpl_scan"

#include "dev/scan/dev_cdevworker.h"

#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cimgqueue.h"
#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

static constexpr int kWorkerStopMs = 3000;
static constexpr int kWorkerPauseMs = 100;  // when a wait fails, so that it doesn't end in a loop without rest

static void WorkerWait(COsSync& event)
{
    const EOSSTS status = event.SimpleEventWait(COsSync::kForever);
    if (status != OS_STS_SUCCESS && status != OS_STS_TIMEOUT)
        COsTime::Sleep(kWorkerPauseMs, OS_UNIT, __LINE__);
}

CDevWorker::CDevWorker(const char* name, EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread,
                       CDevDevice* devdevice, CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv)
    : m_firmware(firmware), m_devimpl(devimpl), m_scanthread(scanthread), m_devdevice(devdevice), m_imgqueue(imgqueue),
      m_devimageend(devimageend), m_devziriv(devziriv), m_name(name)
{
    for (COsSync* const event : {&m_workevent, &m_emptyevent})
        if (event->SimpleEventOpen(nullptr, true) != OS_STS_SUCCESS)
            OsLogSerious("SimpleEventOpen failed...");
}

CDevWorker::~CDevWorker()
{
    RemoveWork(true);
}

void CDevWorker::Start()
{
    RegisterEvent(&m_workevent, false);
    if (m_thread.Start(m_name, ThreadLaunchpad, this) == OS_STS_SUCCESS)
        return;
    RegisterEvent(&m_workevent, true);
    Fail(DEV_STS_FAIL);  // else the scan would end well, without its images
}

void CDevWorker::Stop()
{
    m_thread.SetCommand(OS_THREADCMD_SHUTDOWN, true);
    m_workevent.SimpleEventSet();
    m_thread.Stop(false, kWorkerStopMs);
}

void CDevWorker::AddWork(EDEVSTS status, const char* report)
{
    const size_t size = COsMem::ReportimageSize();
    OsPtr<char> copy(OsAlloc(size));
    if (copy && !COsString::SStrCpy(copy.get(), size, report))
        copy = {};
    {
        const std::lock_guard lock(m_worklock);
        if (!m_ended) {
            m_work.push_back({status, copy.release()});
            m_workevent.SimpleEventSet();
            return;
        }
    }
    m_devimpl->ImageEnd(report, true);
}

void CDevWorker::RemoveWork(bool all)
{
    const std::lock_guard lock(m_worklock);
    do {
        if (m_work.empty())
            break;
        OsFree(m_work.front().report);
        m_work.pop_front();
    } while (all);
    if (m_work.empty())
        m_emptyevent.SimpleEventSet();
}

void CDevWorker::WaitTillWorkIsEmpty()
{
    const auto isempty = [this] {
        const std::lock_guard lock(m_worklock);
        return m_ended || m_work.empty();
    };
    while (!isempty())
        WorkerWait(m_emptyevent);
    m_devimageend->SendAll(true);
}

// ---- The thread ----

void* CDevWorker::ThreadLaunchpad(void* thread)
{
    static_cast<CDevWorker*>(static_cast<COsThread*>(thread)->GetArg())->Run();
    return nullptr;
}

void CDevWorker::Run()
{
    // Also when the thread is cancelled, nobody may wait for it.
    struct Ending {
        CDevWorker& worker;
        ~Ending()
        {
            const OsCancelOff whole;
            {
                const std::lock_guard lock(worker.m_worklock);
                worker.m_ended = true;
            }
            worker.RegisterEvent(&worker.m_workevent, true);
            worker.RemoveWork(true);
        }
    };
    const Ending ending{*this};

    Begin();
    for (ProcessImageData item; WaitForWork(item); RemoveWork(false)) {
        EDEVSTS status = DEV_STS_FAIL;
        try {
            status = Process(&item);
        } catch (const std::exception& error) {
            OsLogSerious("ScanThread: exception...%s", error.what());
        }
        // The images that this one's have replaced, here or at the other worker, are done with.
        m_devimageend->ClearPendingFlagScratchpad(true, true);
        m_devimageend->SendAll(true);
        if (status != DEV_STS_SUCCESS) {
            Fail(status);
            break;
        }
    }
    m_devimageend->LeaveThread();
}

// False when the worker shall end.
bool CDevWorker::WaitForWork(ProcessImageData& item)
{
    for (;;) {
        m_devimageend->SendAll(true);
        if (m_thread.GetCommand() != OS_THREADCMD_RUN)
            return false;
        {
            const std::lock_guard lock(m_worklock);
            if (!m_work.empty()) {
                item = m_work.front();
                return true;
            }
        }
        WorkerWait(m_workevent);
    }
}

void CDevWorker::Fail(EDEVSTS status)
{
    if (status != DEV_STS_CANCEL) {
        OsLogError("ScanThread: %s failed...%d", m_name, status);
        m_devdevice->ScanRequestStop(m_firmware);
    }
    EDEVSTS none = DEV_STS_SUCCESS;
    m_devimpl->m_pod->scan.processingfailure.compare_exchange_strong(none, status);
    m_imgqueue->Push(status, nullptr, nullptr, 0, 0, 0, 0, false);
    m_devimpl->ScanThreadImageAvailable();

    // The first one has been seen to; the others' producers would wait for ever.
    std::deque<ProcessImageData> rest;
    {
        const std::lock_guard lock(m_worklock);
        m_ended = true;
        rest = m_work;
    }
    for (size_t i = 1; i < rest.size(); ++i)
        if (rest[i].report)
            m_devimpl->ImageEnd(rest[i].report, true);
}

// ---- The drvlet's worker ----

CDevSecondary::CDevSecondary(EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
                             CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv)
    : CDevWorker("SecondaryThread", firmware, devimpl, scanthread, devdevice, imgqueue, devimageend, devziriv)
{
}

bool CDevSecondary::IsSkipImageProcessingZiriv()
{
    return m_devziriv && m_devziriv->IsSkipImageProcessingZiriv();
}

EDEVSTS CDevSecondary::Process(ProcessImageData* item)
{
    return m_devimpl->ProcessImageSecondary(m_scanthread, item);
}

void CDevSecondary::RegisterEvent(COsSync* event, bool forget)
{
    m_devimageend->RegisterEventsPushed(nullptr, event, forget);
}

// ---- The image-processing library's worker ----

CDevPrimary::CDevPrimary(EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
                         CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv, CDevSecondary* secondary)
    : CDevWorker("PrimaryThread", firmware, devimpl, scanthread, devdevice, imgqueue, devimageend, devziriv),
      m_secondary(secondary)
{
}

void CDevPrimary::Begin()
{
    m_chained = m_devziriv && m_devziriv->HaveZirivAndDrvlet(m_firmware) && !m_secondary->IsSkipImageProcessingZiriv();
    if (m_chained)
        m_secondary->Start();
}

EDEVSTS CDevPrimary::Process(ProcessImageData* item)
{
    return m_devimpl->ProcessImagePrimary(m_scanthread, item, m_chained);
}

void CDevPrimary::RegisterEvent(COsSync* event, bool forget)
{
    m_devimageend->RegisterEventsPushed(event, nullptr, forget);
}
