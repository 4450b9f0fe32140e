// Prepares a scan, starts the thread that runs it, and lets other threads stop or end it.
// ScanBegin clears the marks of the last scan, picks module and paper source, copies the settings
// into the scan record and starts the thread last. A stop request leaves a status for the thread
// and wakes it; ScanEnd takes the thread down, tells the modules, empties the queues and stores
// the counts. The pointers to the thread and its event are shared under threadlock, and a non-null
// thread is what counts as a running scan.
#define OS_UNIT "dev_cdevimpl_scan"
// Begin, stop and end of a scan, as the front end asks for them. What happens in between stands in
// dev_cdevimpl_scan_thread.cpp.

#include "dev/dev_cdevimpl_scan.h"

#include <algorithm>
#include <cstring>
#include <mutex>
#include <utility>

#include "db/core/db_simulate.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevdata.h"
#include "dev/dev_cdevdevice.h"
#include "dev/dev_cdevimageend.h"
#include "dev/dev_cimgqueue.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/image/os_cosimage.h"

namespace {

constexpr EDBBIN kScanBins[] = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

// Their colour images of 600 dpi and more are so large that only two may be on their way.
constexpr const char* kScanLargeImageModels[] = {"Demo_1015", "Demo_1016"};

// Milliseconds. The waits below add up their sleeps, not the clock: with steps of 10, kScanStartMs
// allows up to 500 polls and kScanEndStartMs up to 100.
constexpr int kScanPollMs = 10;
constexpr int kScanStartMs = 5000;
constexpr int kScanEndStartMs = 1000;
constexpr int kScanEndMs = 3000;

// One end of a scan at a time, whichever device it is. Held for seconds, so it sleeps.
std::mutex s_scanEnd;

bool ScanIsLargeImageModel(CDatabase* database)
{
    const char* const model = database->ConfigGetString("model", DB_CONFIGTARGET_ADF);
    return model && std::ranges::any_of(kScanLargeImageModels, [=](const char* name) { return !strcmp(name, model); });
}

// size is already the total for both sides; duplex is there to scale a forced size, and is false
// for the flatbed even when two sides are asked for.
struct ScanCacheSize {
    int size;
    bool duplex;
};

// The first case that fits decides. One-sided: 2 from the flatbed, 1 with paper on demand,
// otherwise 3. Two-sided: 2 for the flatbed, for paper on demand and for large images, otherwise
// 6.
ScanCacheSize ScanUsualCacheSize(CDatabase* database, bool paperondemand)
{
    const bool flatbed = database->GetScanSource() == DB_SCANSOURCE_FLATBED;
    if (DevScanValue(database, DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED)
        return {flatbed ? 2 : paperondemand ? 1 : 3, false};
    if (flatbed)
        return {2, false};
    if (paperondemand)
        return {2, true};
    // All three must hold: a listed model, 24-bit colour and 600 dpi or more. The front colour bin
    // speaks for both sides, and >= relies on the enum's resolutions being in ascending order.
    if (ScanIsLargeImageModel(database) &&
        DevScanValue(database, DB_BIN_COLOR_FRONT, DB_ID_IMAGEFORMAT) == DB_ID_IMAGEFORMAT_ENUM_RGB_24 &&
        DevScanValue(database, DB_BIN_COLOR_FRONT, DB_ID_XRESOLUTION) >= DB_ID_XRESOLUTION_ENUM_600) {
        OsLogDebugAt(OS_LOG_DEVICEIO, "### lCacheSize reduced for large images...%d", 2);
        return {2, true};
    }
    return {6, true};
}

struct ScanForcedCacheSize {
    const char* name;
    int size;
};

// A size for low resolutions counts only up to them.
ScanForcedCacheSize ScanFindForcedCacheSize(CDatabase* database)
{
    // Becomes the highest resolution of the bins that exist and are switched on. With none it
    // stays 0.
    int resolution = 0;
    for (const EDBBIN bin : kScanBins)
        if (database->GetAccessFromId(DB_ID_XRESOLUTION, bin) != DB_ACCESS_UNDEFINED && database->GetCameraEnable(bin))
            resolution = std::max(resolution, DevScanValue(database, bin, DB_ID_XRESOLUTION));

    struct Row {
        int highest;
        EDEVSCANFORCE tag;
        const char* name;
    };
    // Lowest limit first, as the first row that fits wins. At 300 dpi with all three sizes set,
    // the 200 row is passed over and the 300 row is taken; with just the 200 size set, nothing is
    // forced.
    constexpr Row kRows[] = {
        {DB_ID_XRESOLUTION_ENUM_200, DEV_SCANFORCE_IMAGECACHESIZE200, "ForceImageCacheSize200"},
        {DB_ID_XRESOLUTION_ENUM_300, DEV_SCANFORCE_IMAGECACHESIZE300, "ForceImageCacheSize300"},
        {INT32_MAX, DEV_SCANFORCE_IMAGECACHESIZE, "ForceImageCacheSize"},
    };
    for (const Row& row : kRows)
        if (const int size = DevScanForced(row.tag); size != 0 && resolution <= row.highest)
            return {row.name, size};
    return {nullptr, 0};
}

// How many images may be on their way to the front end.
int ScanCalculateCacheSize(CDatabase* database, bool paperondemand)
{
    // Two streams means bitonal and colour from the same side; bitonal front with colour rear
    // doesn't count.
    const bool dualstream =
        (database->GetCameraEnable(DB_BIN_BITONAL_FRONT) && database->GetCameraEnable(DB_BIN_COLOR_FRONT)) ||
        (database->GetCameraEnable(DB_BIN_BITONAL_REAR) && database->GetCameraEnable(DB_BIN_COLOR_REAR));
    auto [size, duplex] = ScanUsualCacheSize(database, paperondemand);
    OsLogDebugAt(OS_LOG_DEVICEIO, "### lCacheSize calculated...%d", size);

    if (const ScanForcedCacheSize forced = ScanFindForcedCacheSize(database); forced.name) {
        // A forced size is per side and stream, so 3 becomes 3 * 2 * 2 = 12 for two sides with two
        // streams. The usual size is a total and isn't multiplied.
        size = forced.size * (duplex ? 2 : 1) * (dualstream ? 2 : 1);
        OsLogDebugAt(OS_LOG_DEVICEIO, "### lCacheSize overridden by const.ini %s...%d (%s)", forced.name, size,
                     duplex ? "duplex" : "simplex");
    }
    if (DevScanIsPreview(database)) {
        size = 4;
        OsLogDebugAt(OS_LOG_DEVICEIO, "### lCacheSize forced to 4 for preview mode...");
    }
    OsLogDebugAt(OS_LOG_DEVICEIO, "### lCacheSize final...%d", size);
    return size;
}

// The next scan starts on a new page.
void ScanBeginPage(DevCounters& counters, bool restart)
{
    // Above 1 means that the page has had images already. Page 4 with pageimage 3 becomes page 5
    // with pageimage 1; with pageimage 1 it stays page 4. The image number runs on unless restart
    // sets it back to 1.
    if (counters.pageimage > 1)
        ++counters.page;
    counters.pageimage = 1;
    counters.pageside = 1;
    if (restart)
        counters.image = counters.page = 1;
}

void ScanResetMarks(DevImplPod& pod)
{
    CDatabase* const database = pod.database;
    DevScan& scan = pod.scan;
    for (const char* number : {"lampwarmuptime", "multifeedcount", "patchcountfront", "patchcountrear"})
        database->ConfigSetNumber(number, 0, DB_CONFIGTARGET_MODEL);
    for (const char* state : {"state-requestscan", "state-imageavailablesent"})
        database->ConfigSetString(state, "", DB_CONFIGTARGET_MODEL);

    scan.statistics.delivered = 0;
    scan.blankdiscarded = false;
    scan.sheetparked = false;
    scan.sheetimage = false;
    scan.imagequeued = false;
    scan.finalqueued = false;
    scan.stoprequested = false;
    scan.stopstatus = DEV_STS_CANCEL;

    // Previews and learning scans count from 1 again, others go on from the scan before. The
    // device's and the ziriv's counters take the same step.
    const bool restart = DevScanIsPreview(database) || database->TestDbState(DB_STATE_CUSTOMLEARN) ||
                         database->TestDbState(DB_STATE_SCANLEARN);
    ScanBeginPage(scan.device, restart);
    ScanBeginPage(scan.ziriv, restart);
}

// The module that scans, and where its paper comes from.
void ScanChooseSource(DevImplPod& pod)
{
    CDatabase* const database = pod.database;
    const auto has = [&](const char* key) { return database->ConfigExists(key, DB_CONFIGTARGET_MODEL); };
    // Slot and source are separate choices: with no flatbed module, a flatbed scan goes through
    // the ADF slot, yet its source is the flatbed and its paper source the platen.
    if (database->NeedScanFromFlatbed(true)) {
        pod.firmwarecurrent = has("modeldirectoryflatbed") ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
        database->SetScanSource(DB_SCANSOURCE_FLATBED);
        pod.scan.papersource = DB_ID_PAPERSOURCE_ENUM_PLATEN;
    } else {
        pod.firmwarecurrent = DB_ID_FIRMWARE_ENUM_ADF;
        database->SetScanSource(DB_SCANSOURCE_ADF);
        pod.scan.papersource = !has("inquiryflatbed") || database->IsPapersourceADFSpecific()
                                   ? static_cast<int>(DB_ID_PAPERSOURCE_ENUM_ADF)
                                   : DevScanValue(database, DB_ID_PAPERSOURCE);
    }
}

// What the scan needs of the settings, so that its threads needn't look into a database that commands use.
void ScanReadSettings(CDatabase* database, DevScan& scan)
{
    const auto has = [&](const char* key, EDBCONFIGTARGET target) { return database->ConfigExists(key, target); };

    scan.useendofsheet = database->ConfigGetNumber("useendofsheet", DB_CONFIGTARGET_MODEL);
    scan.lookahead = has("endofsheetreportimage", DB_CONFIGTARGET_MODEL);
    scan.lookaheadflatbed = has("endofsheetreportimage", DB_CONFIGTARGET_FLATBED);
    // Such a model has one answer for both modules, so this must follow the flatbed's own lookup,
    // which it replaces.
    if (has("usedevicetypecommandset", DB_CONFIGTARGET_MODEL))
        scan.lookaheadflatbed = scan.lookahead;

    const int togglepatch = DevScanValue(database, DB_ID_TOGGLEPATCH);
    scan.togglepatch = togglepatch >= DB_ID_TOGGLEPATCH_ENUM_BOTHSIDE && togglepatch <= DB_ID_TOGGLEPATCH_ENUM_SAMESIDE;
    // The setting's keywords are the reverse of its numbers.
    scan.paperondemand = DevScanValue(database, DB_ID_AUTOSCAN) == DB_ID_AUTOSCAN_ENUM_FALSE;
    scan.paperondemandwait = scan.paperondemand;
    for (const EDBBIN bin : kScanBins)
        scan.blankpage[bin] = {DevScanValue(database, bin, DB_ID_BLANKPAGESIZE),
                               DevScanValue(database, bin, DB_ID_BLANKPAGECONTENT),
                               DevScanValue(database, bin, DB_ID_BLANKPAGEMODE)};
    // Needs paperondemand from above and the scan source that ScanChooseSource has set.
    scan.imagecachesize = ScanCalculateCacheSize(database, scan.paperondemand);

    scan.printerindex = DevScanValue(database, DB_ID_PRINTERINDEX);
    scan.labelsheet = database->LabelGet("sheet", "???", -1);
    scan.labelpage = database->LabelGet("page", "???", -1);
    scan.labelfront = database->LabelGet("images_front", "???", -1);
    scan.labelrear = database->LabelGet("images_back", "???", -1);
}

void ScanPrepareImagesToApp(CDatabase* database, DevScan& scan)
{
    const DbDebug* const debug = database->GetDebug();
    scan.imagestoapp = debug && strcmp(debug->imagestoapp, "on") == 0;
    if (!scan.imagestoapp)
        return;
    char* const folder = scan.imagestoappfolder;
    constexpr size_t size = sizeof scan.imagestoappfolder;
    COsFile::PathSet(folder, size, g_poscfg ? g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_LOGDIRECTORY) : "");
    COsFile::PathAppend(folder, size, "images");
    COsFile::Create(folder);
    COsFile::PathAppend(folder, size, "app");
    if (!scan.image)
        scan.image = OsNew<COsImage>();
}

// On success the scan record holds both objects until ScanEndThread takes them out; on failure
// they are deleted here.
EDEVSTS ScanStartThread(CDevImpl& devimpl)
{
    DevScan& scan = devimpl.m_pod->scan;
    COsSync* event = OsNew<COsSync>();
    COsThread* thread = OsNew<COsThread>();
    if (!event || !thread) {
        OsLogSerious("OsMemNew failed...");
    } else if (event->SimpleEventOpen(nullptr, true) == OS_STS_SUCCESS) {
        {
            // Published before the start, since the new thread may look for them at once. The lock
            // is let go first, so that the thread can take it.
            const OsSpinGuard lock(scan.threadlock);
            scan.thread = thread;
            scan.event = event;
        }
        if (thread->Start("ScanThread", CDevImpl::OsThreadProcScanThread, &devimpl) == OS_STS_SUCCESS)
            return DEV_STS_SUCCESS;
        const OsSpinGuard lock(scan.threadlock);
        scan.thread = nullptr;
        scan.event = nullptr;
    }
    OsDelete(thread);
    OsDelete(event);
    return DEV_STS_FAIL;
}

// Whether there was one.
bool ScanEndThread(CDevImpl& devimpl)
{
    DevScan& scan = devimpl.m_pod->scan;
    // Gives a thread that was just launched about a second to report that it runs before it is
    // halted.
    for (int waited = 0; !scan.threadstarted && devimpl.ScanIsScanning() && waited < kScanEndStartMs; waited += kScanPollMs)
        COsTime::Sleep(kScanPollMs, OS_UNIT, __LINE__);

    COsThread* thread;
    COsSync* event;
    {
        const OsSpinGuard lock(scan.threadlock);
        // Swapping under the lock gives the pair to one caller. The other methods here use the
        // objects under the same lock, so from then on they find null.
        thread = std::exchange(scan.thread, nullptr);
        event = std::exchange(scan.event, nullptr);
    }
    if (thread) {
        // Status, command, event, in that order: the event wakes a thread that waits, and by then
        // it must find the other two.
        scan.stopstatus = DEV_STS_CANCEL;
        thread->SetCommand(OS_THREADCMD_HALT, true);
        event->SimpleEventSet();
        if (thread->ThreadWait(kScanEndMs) != OS_STS_SUCCESS)
            OsLogError("scan thread won't die, exiting anyways...");
    }
    const bool scanned = thread != nullptr;
    OsDelete(thread);
    OsDelete(event);
    // The next start relies on this: both waits for a starting thread test the flag, and ScanBegin
    // doesn't clear it.
    scan.threadstarted = false;
    return scanned;
}

void ScanEndModules(CDevImpl& devimpl, bool scanned)
{
    const DevImplPod& pod = *devimpl.m_pod;
    CDevDevice* const devdevice = pod.devdevice;
    const EDBID_FIRMWARE firmware = pod.firmwarecurrent;
    if (devdevice) {
        if (const EDBID_FIRMWARE other = DevScanModuleToNotify(pod.database, firmware); other != kDevNoModule)
            devdevice->ScanEnd(other, true, false);
        devdevice->ScanEnd(firmware, scanned, false);
    }
    if (DevScanUsesZiriv(devimpl, "scanend"))
        devimpl.UseZiriv(DEV_ZIRIV_ACTIVE, firmware)->ScanEnd(scanned);
}

// What the scan counted goes into the settings now: their rules run for it, and during a scan commands read them.
void ScanStoreCounts(CDevImpl& devimpl)
{
    CDatabase* const database = devimpl.m_pod->database;
    devimpl.SetPrinterIndex();
    // Takes the count and leaves -1 for none, so that a later end doesn't store it twice. A count
    // of 12 is stored once; 0 is a count too.
    const int stampcount = devimpl.m_pod->scan.stampcount.exchange(-1);
    CDbDatum* const datum = stampcount < 0 ? nullptr : database->Find(DB_ID_STAMPCOUNT);
    if (datum)
        database->ForceCurrentLong(datum, stampcount);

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

// Names the module that isn't scanning if it wants to hear of the scan. Both must exist, and the
// first entry of its usenotificationonly must be "scanbegin"; during a feeder scan it is the
// flatbed's configuration that is asked.
EDBID_FIRMWARE DevScanModuleToNotify(CDatabase* database, EDBID_FIRMWARE scanning)
{
    if (!database->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL) ||
        !database->ConfigExists("model", DB_CONFIGTARGET_ADF))
        return kDevNoModule;
    const bool feeder = scanning == DB_ID_FIRMWARE_ENUM_ADF;
    const char* const wants = database->ConfigEnumGetFirst("usenotificationonly",
                                                           feeder ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF);
    if (!wants || strcmp(wants, "scanbegin") != 0)
        return kDevNoModule;
    return feeder ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
}

// Begin

EDEVSTS CDevImpl::ScanBegin()
{
    if (!m_pod->devdevice || !m_pod->imgqueue || !m_pod->userinputqueue || !m_pod->devimageend)
        return DEV_STS_FAIL;  // opened without modules
    // Has to stand before the reset below, which would otherwise clear marks that a running thread
    // uses.
    if (ScanIsScanning())
        return DEV_STS_BUSY;

    // The order matters: the source comes before the settings, whose cache size depends on it, and
    // sets the slot for UseZiriv. The queues and lists are emptied before the new thread can fill
    // them.
    ScanResetMarks(*m_pod);
    m_pod->scan.imagesremaining = ImageCountCalculate();
    OsLogDebug("m_lImagesRemaining=%d", m_pod->scan.imagesremaining.load());
    ScanChooseSource(*m_pod);
    if (CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, m_pod->firmwarecurrent))
        ziriv->CheckForZirivSetupScan(false);
    ScanReadSettings(m_pod->database, m_pod->scan);
    ScanPrepareImagesToApp(m_pod->database, m_pod->scan);
    m_pod->imgqueue->ResetAll();
    m_pod->userinputqueue->ResetAll();
    m_pod->devimageend->ClearLists();
    StatisticsStart();
    ScanRegisterImageAvailableCallback(m_pod->scan.firstimage, m_pod->scan.firstimageuser);
    if (OsLogIsDebug() && g_posmem)
        g_posmem->DumpSystem("ZorMemStartScan.txt");
    return ScanStartThread(*this);
}

// The thread from outside. The scan's end takes both objects away.

bool CDevImpl::ScanIsScanning()
{
    // A thread that has run to its end still counts as scanning until ScanEnd takes the pointer,
    // so ScanBegin answers busy until then.
    const OsSpinGuard lock(m_pod->scan.threadlock);
    return m_pod->scan.thread != nullptr;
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
    if (!ScanIsScanning())
        return DEV_STS_CANCEL;
    DevScan& scan = m_pod->scan;
    // Waits about 5 s for a thread that is still starting. ScanIsScanning ends the wait early if
    // the scan is ended meanwhile; after the time limit the request goes ahead anyway.
    for (int waited = 0; !scan.threadstarted && ScanIsScanning() && waited < kScanStartMs; waited += kScanPollMs)
        COsTime::Sleep(kScanPollMs, OS_UNIT, __LINE__);

    switch (action) {
    case DEV_STOPACTION_STOPFEEDING:
        // At once, so that no further sheet is fed; the thread asks again when it is free.
        m_pod->devdevice->ScanRequestStop(m_pod->firmwarecurrent);
        // The status goes in before the flag, so that a thread that sees the request finds its
        // reason.
        scan.stopstatus = DEV_STS_CANCEL;
        scan.stoprequested = true;
        ScanThreadSetEvent(true);
        return DEV_STS_SUCCESS;
    case DEV_STOPACTION_CANCEL:
    case DEV_STOPACTION_DISCONNECTED:
        scan.stopstatus = action == DEV_STOPACTION_CANCEL ? DEV_STS_CANCEL : DEV_STS_DISCONNECTED;
        ScanThreadSetCommand(OS_THREADCMD_HALT);
        return DEV_STS_SUCCESS;
    }
    OsLogSerious("Unrecognized a_escnstopaction...%d", action);
    scan.stopstatus = DEV_STS_CANCEL;
    return DEV_STS_BADARG;
}

// End

void CDevImpl::ScanEnd()
{
    constexpr int kOpenWithoutSession = 3;
    // Returns only if there is neither a session nor a scan; a running scan is ended whatever the
    // session's state.
    if ((!g_poslog || g_poslog->GetDsState() <= kOpenWithoutSession) && !ScanIsScanning())
        return;
    bool scanned;
    {
        const std::lock_guard lock(s_scanEnd);
        // The thread goes first, as it works with the queues emptied below. A second caller that
        // waited for the mutex finds no thread and gets false.
        scanned = ScanEndThread(*this);
        ScanEndModules(*this, scanned);
        m_pod->scan.imagesremaining = 0;
        for (CImgQueue* queue : {m_pod->imgqueue, m_pod->userinputqueue})
            if (queue)
                queue->ResetAll();
        if (m_pod->devimageend)
            m_pod->devimageend->ClearLists();
    }
    // An end without a scan still tells the modules and empties the queues, but has no counts to
    // store.
    if (!scanned)
        return;
    ScanStoreCounts(*this);
    if (m_pod->devdata)
        m_pod->devdata->UpdateDeviceXml(m_pod->firmwarecurrent, m_pod->database, m_pod->dev);
}
