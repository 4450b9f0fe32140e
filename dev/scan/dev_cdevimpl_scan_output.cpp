#define OS_UNIT "dev_cdevimpl_scan"
// The front end's side of the image queue: takes images out, and says when it is done with one.

#include <cstring>

#include "dev/dev_cdev.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "dev/scan/dev_cimgqueue.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/image/os_cosimage.h"

namespace {

constexpr int kOutputLookMs = 10;
constexpr int kOutputPaperMs = 100;

// Whether nothing will be queued any more, or nothing before the front end is done with an image.
bool OutputIsAtRest(CDevImpl& devimpl)
{
    const DevScan& scan = devimpl.m_pod->scan;
    return scan.finalqueued || !devimpl.ScanIsScanning() ||
           devimpl.m_pod->devimageend->GetCountPending() >= scan.imagecachesize;
}

// After a stop the images under way still come. When none has come for so long, image processing may hang.
void OutputGiveUpHanging(CDevImpl& devimpl)
{
    constexpr std::chrono::milliseconds kSilence{60000};
    const DevScan& scan = devimpl.m_pod->scan;
    if (scan.stoprequested && std::chrono::steady_clock::now() - scan.lastoutput.load() >= kSilence)
        devimpl.GiveUpProcessing(kSilence.count());
}

// Whether the next image is the last one of its sheet although its report denies it. Waits for what follows it.
bool OutputEndsSheet(CDevImpl& devimpl)
{
    const DevScan& scan = devimpl.m_pod->scan;
    if (!scan.lookahead && !scan.lookaheadflatbed)
        return false;
    for (;;) {
        const bool atrest = OutputIsAtRest(devimpl);
        const int ends = devimpl.m_pod->imgqueue->CheckEndOfSheetStatus(!scan.lookahead, scan.lookaheadflatbed);
        if (ends >= 0 || atrest || devimpl.m_pod->imgqueue->IsFull(static_cast<unsigned>(scan.imagecachesize)))
            return ends > 0;
        OutputGiveUpHanging(devimpl);
        COsTime::Sleep(kOutputLookMs, OS_UNIT, __LINE__);
    }
}

// An entry of the queue on its way to the front end.
struct OutputEntry {
    EDEVSTS Take(CImgQueue& queue)
    {
        images = pages = pageimages = pagesides = 0;
        const EDEVSTS status =
            queue.Pop(text.get(), static_cast<int>(size), &images, &pages, &pageimages, &pagesides, nullptr, 0, true);
        if (status != DEV_STS_USERINPUT)
            COsXml::GetContent(text.get(), "<reportimage>", "</reportimage>", text.get(), size, false);
        return status;
    }

    const size_t size = COsMem::ReportimageSize();
    const OsPtr<char> text{OsAlloc(size)};
    int images = 0;
    int pages = 0;
    int pageimages = 0;
    int pagesides = 0;
};

// The queue was empty. Success when it is worth another look.
EDEVSTS OutputWait(CDevImpl& devimpl, bool atrest)
{
    DevScan& scan = devimpl.m_pod->scan;
    OutputGiveUpHanging(devimpl);
    if (scan.stopstatus == DEV_STS_DISCONNECTED) {
        OsLogError("GetOutput: DEV_STS_NOIMAGEAVAILABLE --> DEV_STS_DISCONNECTED");
        return DEV_STS_DISCONNECTED;
    }
    if (!scan.paperondemand || atrest)
        return DEV_STS_NOIMAGEAVAILABLE;
    // The scan thread feeds the next sheet only when it is asked for.
    if (scan.paperondemandwait.exchange(false))
        devimpl.ScanThreadSetEvent(false);
    devimpl.m_pod->imgqueue->WaitForEntry(kOutputPaperMs);
    return DEV_STS_SUCCESS;
}

}  // namespace

EDEVSTS CDevImpl::GetOutput(char* report, int size, int* imagecount, int* pagecount, int* pageimagecount)
{
    DevScan& scan = m_pod->scan;
    if (!m_pod->imgqueue || !m_pod->devimageend)
        return DEV_STS_FAIL;
    OutputEntry entry;
    char* const text = entry.text.get();
    if (!text) {
        OsLogSerious("OsMemReportimageAlloc failed...");
        return DEV_STS_LOWMEMORY;
    }

    for (;;) {
        const bool endsheet = OutputEndsSheet(*this);
        const bool atrest = OutputIsAtRest(*this);  // before the look into the queue
        OsLogDebug("imgqueue: GetOutput...");
        const EDEVSTS status = entry.Take(*m_pod->imgqueue);
        switch (status) {
        case DEV_STS_SUCCESS:
            scan.lastoutput = std::chrono::steady_clock::now();
            if (endsheet)
                COsString::SStrReplace(text, entry.size, "<endofsheet>false</endofsheet>", "<endofsheet>true</endofsheet>",
                                       false);
            if (scan.imagesremaining > 0)
                --scan.imagesremaining;
            StatisticsUpdate(text, entry.images, entry.pagesides, entry.pages);
            SaveImage(text);
            for (const auto& [out, value] :
                 {std::pair{imagecount, entry.images}, {pagecount, entry.pages}, {pageimagecount, entry.pageimages}})
                if (out)
                    *out = value;
            COsString::SStrCpy(report, static_cast<size_t>(size), text);
            return status;
        case DEV_STS_USERINPUT:
            OsLogDebug("Getoutput: DEV_STS_USERINPUT");
            COsString::SStrCpy(report, static_cast<size_t>(size), text);
            return status;

        case DEV_STS_DISCONNECTED:
            // Told when the queue is empty.
            OsLogDebug("Getoutput: DEV_STS_DISCONNECTED");
            scan.stopstatus = DEV_STS_DISCONNECTED;
            break;
        case DEV_STS_ENDOFOUTPUT: OsLogDebug("Getoutput: DEV_STS_ENDOFOUTPUT"); break;
        case DEV_STS_ENDOFSHEET:
            OsLogDebug("Getoutput: DEV_STS_ENDOFSHEET");
            if (scan.useendofsheet != 0)
                return status;
            break;
        case DEV_STS_NOIMAGEAVAILABLE:
            if (const EDEVSTS nothing = OutputWait(*this, atrest))
                return nothing;
            break;

        default:
            OsLogDebug("Getoutput: %d", status);
            // The front end gets no report, so it can't end the image either.
            if (text[0])
                ImageEnd(DevScanText(text, "imagefilename").c_str(), false);
            return status;
        }
    }
}

// For looking into what the application got.
void CDevImpl::SaveImage(const char* report)
{
    const DevScan& scan = m_pod->scan;
    if (!scan.imagestoapp || !scan.image)
        return;
    // The file's ending and format follow the data. With this flag an image that is a whole file stays as it is.
    const std::string path = scan.imagestoappfolder + DevScanText(report, "imageid");
    const bool iswhole = strstr(report, "<imagefileext>");
    const EOSSTS status =
        scan.image->Create(path.c_str(), report, false, false, OS_IMAGEFILEFORMAT_AUTO, OS_IMAGEMULTIPAGE_NONE, false,
                           /*a_bIccProfile=*/iswhole, 0, /*a_szPfxFile=*/nullptr, /*a_szPfxPassword=*/nullptr,
                           /*a_szEncryptionProfile=*/nullptr, /*a_bSign=*/false, /*a_bDateTime=*/false,
                           /*a_bHeaderOnly=*/false);
    // On a full disk it would be a good file with black rows.
    scan.image->Close(/*a_bDeleteInput=*/false, /*a_bDeleteOutput=*/status != OS_STS_SUCCESS, /*a_bCloseOnly=*/false);
}

// Image ends

int CDevImpl::GetCacheFromFilename(const char* filename)
{
    if (!filename || !filename[0]) {
        OsLogError("can't do imageend with this reportimage...<%s>", "");
        return DEV_PRODUCER_NONE;
    }
    if (strstr(filename, "/drvlet/"))
        return DEV_PRODUCER_DRVLET;
    return strstr(filename, "/ziriv/") ? DEV_PRODUCER_ZIRIV : DEV_PRODUCER_DEVICE;
}

EDEVSTS CDevImpl::ImageEnd(const char* text, bool internal)
{
    const std::string filename = !text                             ? std::string()
                                 : strstr(text, "<imagefilename>") ? DevScanText(text, "imagefilename")
                                                                   : std::string(text);
    if (filename.empty()) {
        OsLogDebug("imgqueue: ImageEnd() - caller didn't give us a filename...");
        return DEV_STS_SUCCESS;
    }
    if (!m_pod->devimageend)
        return DEV_STS_SUCCESS;
    if (!internal) {
        // The scan thread ends the images that it queued; after its end this thread does.
        m_pod->devimageend->ClearPendingFlagPushed(filename.c_str());
        m_pod->devimageend->SendAll(true);
        ScanThreadSetEvent(true);
        return DEV_STS_SUCCESS;
    }

    OsLogDebug("imgqueue: ImageEnd(%s) - isdevice (was already pop'd)", filename.c_str());
    const EDBID_FIRMWARE firmware = m_pod->firmwarecurrent;
    const int producer = GetCacheFromFilename(filename.c_str());
    if (producer == DEV_PRODUCER_DEVICE)
        m_pod->devdevice->ImageEnd(firmware, filename.c_str());
    else if (CDevZiriv* const ziriv = producer == DEV_PRODUCER_ZIRIV ? m_pod->ziriv[firmware] : m_pod->zirivdrvlet[firmware])
        ziriv->ImageEnd(filename.c_str());  // who made it, whatever role that has in this scan
    return DEV_STS_SUCCESS;
}

// What the session itself puts into the queues

EDEVSTS CDevImpl::UserInput(const char* text)
{
    if (!m_pod->userinputqueue)
        return DEV_STS_FAIL;
    const EDEVSTS status = m_pod->userinputqueue->Push(DEV_STS_SUCCESS, text, text, 0, 0, 0, 0, false);
    if (status != DEV_STS_SUCCESS)
        OsLogError("Push failed...<%s>", text);
    ScanThreadSetEvent(true);
    return status;
}

EDEVSTS CDevImpl::ImageQueuePush(bool push, EDEVSTS status, const char* text)
{
    if (!m_pod->imgqueue || !m_pod->devimageend)
        return DEV_STS_FAIL;
    if (!push) {
        m_pod->devimageend->ClearPendingFlagPushed(text);
        return DEV_STS_SUCCESS;
    }
    const EDEVSTS result = m_pod->imgqueue->Push(status, text, nullptr, 0, 0, 0, 0, false);
    if (status == DEV_STS_USERINPUT) {
        m_pod->dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
        ScanThreadSetEvent(true);
    }
    return result;
}
