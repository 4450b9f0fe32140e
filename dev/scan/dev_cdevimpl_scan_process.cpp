#define OS_UNIT "dev_cdevimpl_scan"
// One image on its way through image processing: what the workers do with each report.

#include <cstring>

#include "db/core/db_cfg.h"
#include "dev/dev_leaving.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "dev/scan/dev_cdevworker.h"
#include "dev/scan/dev_cimgqueue.h"
#include "os/core/os_habits.h"

namespace {

constexpr int kProcessBusyMs = 100;
constexpr unsigned kProcessQueued = kDevImageQueueSlots / 3;  // images; there are marks between them

enum class ProcessStage { kZiriv, kDrvlet };

// A report of the scanner's module, or of the stage before, and what its stage makes of it.
class ProcessRun {
public:
    ProcessRun(CDevImpl& devimpl, COsThread* scanthread, const ProcessImageData& item, CDevZiriv& host, ProcessStage stage)
        : m_devimpl(devimpl), m_scan(devimpl.m_pod->scan), m_queue(*devimpl.m_pod->imgqueue),
          m_imageend(*devimpl.m_pod->devimageend), m_host(host), m_scanthread(scanthread), m_status(item.status),
          m_input(item.report), m_inputname(DevScanText(item.report, "imagefilename")),
          m_useraction(strstr(item.report, "<useraction>")), m_counts(!m_useraction && !m_scan.preview), m_stage(stage)
    {
    }

    // next: who gets the images instead of the front end.
    EDEVSTS Run(CDevSecondary* next);

private:
    EDEVSTS Input();
    EDEVSTS Outputs(CDevSecondary* next);
    EDEVSTS Deliver(const char* output);
    void WaitForFrontEnd();

    bool IsStopped() const { return m_scanthread->GetCommand() != OS_THREADCMD_RUN; }
    const char* Name() const { return m_stage == ProcessStage::kZiriv ? "Ziriv" : "Secondary"; }
    EDEVSTS Cancelled() const
    {
        OsLogDebug("ScanThread: image end (cancel)...");
        OsLogDebugAt(OS_LOG_DEVICEIO, "ScanThread: Aborting %s getoutput loop...",
                     m_stage == ProcessStage::kZiriv ? "ziriv" : "secondary");
        return m_scan.stopstatus;
    }
    EDEVSTS Failed(const char* step, EDEVSTS status) const
    {
        OsLogDebug("ScanThread: image end (error)...");
        OsLogError("ScanThread: %s%s failed...%d", Name(), step, status);
        return IsStopped() ? m_scan.stopstatus.load() : status;  // who cancels may have given the host up
    }

    CDevImpl& m_devimpl;
    DevScan& m_scan;
    CImgQueue& m_queue;
    CDevImageEnd& m_imageend;
    CDevZiriv& m_host;
    COsThread* m_scanthread;
    const EDEVSTS m_status;
    const char* const m_input;
    const std::string m_inputname;
    const bool m_useraction;
    const bool m_counts;
    const ProcessStage m_stage;

    bool m_passedon = false;   // an image of its own went further
    bool m_sameimage = false;  // the input's image went further as it is
};

EDEVSTS ProcessRun::Run(CDevSecondary* next)
{
    EDEVSTS status = Input();
    if (status == DEV_STS_SUCCESS)
        status = Outputs(next);
    // Its producer hears of every image once: here, or from whoever has it now.
    if (m_sameimage)
        return status;
    if (!m_passedon)
        m_devimpl.ImageEnd(m_input, true);
    else if (m_stage == ProcessStage::kZiriv || !m_useraction)
        m_imageend.AddPendingScratchpad(m_input);
    return status;
}

EDEVSTS ProcessRun::Input()
{
    EDEVSTS status;
    while ((status = m_host.SetInput(m_input, true)) == DEV_STS_BUSY) {
        if (IsStopped())
            return Cancelled();
        m_imageend.SendAll(true);
        COsTime::Sleep(kProcessBusyMs, OS_UNIT, __LINE__);
    }
    return status == DEV_STS_SUCCESS ? status : Failed("SetInput", status);
}

EDEVSTS ProcessRun::Outputs(CDevSecondary* next)
{
    const size_t size = COsMem::ReportimageSize();
    const OsPtr<char> buffer(OsAlloc(size));
    if (!buffer) {
        OsLogError("OsMemReportimageAlloc failed...");
        return DEV_STS_FAIL;
    }
    char* const output = buffer.get();
    for (int count = 0;; ++count) {
        if (IsStopped())
            return Cancelled();
        m_imageend.SendAll(true);
        output[0] = 0;
        const EDEVSTS status = m_host.GetOutput(output, static_cast<int>(size), true);
        if (status == DEV_STS_ENDOFOUTPUT)
            return DEV_STS_SUCCESS;
        if (status != DEV_STS_SUCCESS)
            return Failed("GetOutput", status);
        if (!strstr(output, "<reportimage>"))
            return Failed("GetOutput", DEV_STS_FAIL);  // it didn't fit
        if (!DevScanHasImageFile(output)) {
            m_devimpl.ImageEnd(output, true);
            return Failed("GetOutput (no such image file)", DEV_STS_FAIL);
        }

        if (!m_useraction && m_devimpl.DiscardBlankImage(output)) {
            m_scan.blankdiscarded = true;
            if (DevScanText(m_input, "paperdestination") == "parked")
                m_scan.sheetparked = true;
            else if (DbCfgNumber(DB_CFGTAG_FORCEIMAGEENDBLANKZIRIVIMAGES) != 0 &&
                     DevScanText(output, "imagefilename") != m_inputname)
                m_devimpl.ImageEnd(output, true);
            continue;
        }
        if (next) {
            m_passedon = true;
            m_sameimage |= DevScanText(output, "imagefilename") == m_inputname;
            next->AddWork(DEV_STS_SUCCESS, output);
        } else if (const EDEVSTS pushed = Deliver(output)) {
            return Failed("Push", pushed);
        }
        OsLogDebug("ScanThread: image end (success) #%d...", count);
    }
}

// Some images become many: the queue must have room for each.
void ProcessRun::WaitForFrontEnd()
{
    while (m_queue.IsFull(kProcessQueued) && !IsStopped()) {
        m_imageend.SendAll(true);
        COsTime::Sleep(kProcessBusyMs, OS_UNIT, __LINE__);
    }
}

EDEVSTS ProcessRun::Deliver(const char* output)
{
    WaitForFrontEnd();
    if (OsLogIsDebug())
        OsLogDebug("st: %s.push <%s> <%s>", m_stage == ProcessStage::kZiriv ? "primary" : "secondary",
                   DevScanText(output, "windowid").c_str(), DevScanText(output, "imagefilename").c_str());
    m_scan.imagequeued = true;
    m_imageend.AddPendingPushed(output);
    const char* const extra = strstr(m_input, "<useraction>show") ? m_input : nullptr;
    const EDEVSTS pushed =
        m_queue.Push(m_status, output, extra, m_devimpl.ZirivGetImageCount(), m_devimpl.ZirivGetPageCount(),
                     m_devimpl.ZirivGetPageImageCount(), m_devimpl.ZirivGetPageSideCount(), true);
    const bool sameimage = DevScanText(output, "imagefilename") == m_inputname;
    if (pushed != DEV_STS_SUCCESS) {
        m_imageend.ClearPendingFlagPushed(output);
        m_sameimage |= sameimage;
        return pushed;
    }
    m_passedon = true;
    m_sameimage |= sameimage;
    if (m_counts) {
        m_scan.ziriv.CountImage();
        m_scan.sheetimage = true;
    }
    m_devimpl.ScanThreadImageAvailable();
    return DEV_STS_SUCCESS;
}

}  // namespace

EDEVSTS CDevImpl::ProcessImageInit()
{
    if (!DevScanUsesZiriv(*this))
        return DEV_STS_SUCCESS;
    const DevSettingUp settingup;
    const EDEVSTS status = UseZiriv(DEV_ZIRIV_ACTIVE, m_pod->firmwarecurrent)->ScanBegin(m_pod->scan.imagecachesize);
    if (status != DEV_STS_SUCCESS)
        OsLogError("ZirivScanBegin failed...%d", status);
    return status;
}

void CDevImpl::ProcessImageCleanup()
{
    OsLogDebug("ProcessImageCleanup enter");
    const bool uses = DevScanUsesZiriv(*this);
    if (uses)
        ScanThreadImageAvailable();
    OsLogDebug("ProcessImageCleanup exit%s...", uses ? "" : " (no ziriv)");
}

EDEVSTS CDevImpl::ProcessImagePrimary(COsThread* scanthread, ProcessImageData* item, bool chained)
{
    const char* const report = item->report;
    if (!report) {
        OsLogError("a_szReportimageDevice is null...");
        return DEV_STS_FAIL;
    }
    CDevZiriv* const host = UseZiriv(DEV_ZIRIV_ACTIVE, m_pod->firmwarecurrent);
    if (!host || !host->UseImageProcessing(nullptr, nullptr)) {
        OsLogError("getting here shouldn't be possible...");
        return DEV_STS_FAIL;
    }

    // These tell image processing something; they aren't pages.
    const auto endwith = [&](const char* command, EDEVSTS status) {
        if (status != DEV_STS_SUCCESS) {
            OsLogDebug("ScanThread: image end (error)...");
            OsLogError("ScanThread: Ziriv%s failed...%d", command, status);
        }
        ImageEnd(report, true);
        return status;
    };
    if (DevScanText(report, "imagetype") == "bafflebackground")
        return endwith("SetBaffle", host->SetBaffle(report));
    if (m_pod->scan.togglepatch && DevScanText(report, "patchdetected") == "true")
        return endwith("SetToggle",
                       DevScanText(report, "patchtype") == "patchtype4" ? host->SetToggle(report) : DEV_STS_SUCCESS);

    if (!strstr(report, "<useraction>") && !m_pod->scan.preview)
        m_pod->scan.device.CountImage();
    return ProcessRun(*this, scanthread, *item, *host, ProcessStage::kZiriv).Run(chained ? m_pod->scan.secondary : nullptr);
}

EDEVSTS CDevImpl::ProcessImageSecondary(COsThread* scanthread, ProcessImageData* item)
{
    CDevZiriv* const host = UseZiriv(DEV_ZIRIV_DRVLET, m_pod->firmwarecurrent);
    if (!item->report || !host)
        return DEV_STS_FAIL;
    return ProcessRun(*this, scanthread, *item, *host, ProcessStage::kDrvlet).Run(nullptr);
}
