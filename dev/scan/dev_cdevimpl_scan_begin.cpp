#define OS_UNIT "dev_cdevimpl_scan"
// The begin of a scan: everything that its threads need is worked out here, on the front end's thread.

#include <algorithm>
#include <cstring>

#include "db/core/db_cfg.h"
#include "db/core/db_simulate.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cdevimpl_scan.h"
#include "dev/scan/dev_cimgqueue.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/image/os_cosimage.h"

namespace {

constexpr EDBBIN kScanBins[] = {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR};

struct ScanCacheSize {
    int size;
    bool duplex;
};

ScanCacheSize ScanUsualCacheSize(CDatabase* database, bool paperondemand)
{
    const bool flatbed = database->GetScanSource() == DB_SCANSOURCE_FLATBED;
    if (DevScanValue(database, DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED)
        return {flatbed ? 2 : paperondemand ? 1 : 3, false};
    if (flatbed)
        return {2, false};
    if (paperondemand)
        return {2, true};
    // Some models' images are so large that only two may be on their way.
    if (database->ConfigExists("largeimages", DB_CONFIGTARGET_MODEL) &&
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
    int resolution = 0;
    for (const EDBBIN bin : kScanBins)
        if (database->GetAccessFromId(DB_ID_XRESOLUTION, bin) != DB_ACCESS_UNDEFINED && database->GetCameraEnable(bin))
            resolution = std::max(resolution, DevScanValue(database, bin, DB_ID_XRESOLUTION));

    struct Row {
        int highest;
        EDBCFGTAG tag;
        const char* name;
    };
    constexpr Row kRows[] = {
        {DB_ID_XRESOLUTION_ENUM_200, DB_CFGTAG_FORCEIMAGECACHESIZE200, "ForceImageCacheSize200"},
        {DB_ID_XRESOLUTION_ENUM_300, DB_CFGTAG_FORCEIMAGECACHESIZE300, "ForceImageCacheSize300"},
        {INT32_MAX, DB_CFGTAG_FORCEIMAGECACHESIZE, "ForceImageCacheSize"},
    };
    for (const Row& row : kRows)
        if (const int size = DbCfgNumber(row.tag); size != 0 && resolution <= row.highest)
            return {row.name, size};
    return {nullptr, 0};
}

// How many images may be on their way to the front end.
int ScanCalculateCacheSize(CDatabase* database, bool paperondemand)
{
    const bool dualstream =
        (database->GetCameraEnable(DB_BIN_BITONAL_FRONT) && database->GetCameraEnable(DB_BIN_COLOR_FRONT)) ||
        (database->GetCameraEnable(DB_BIN_BITONAL_REAR) && database->GetCameraEnable(DB_BIN_COLOR_REAR));
    auto [size, duplex] = ScanUsualCacheSize(database, paperondemand);
    OsLogDebugAt(OS_LOG_DEVICEIO, "### lCacheSize calculated...%d", size);

    if (const ScanForcedCacheSize forced = ScanFindForcedCacheSize(database); forced.name) {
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
    scan.stopstatus = DEV_STS_CANCEL;
    scan.processingfailure = DEV_STS_SUCCESS;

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
    if (database->NeedScanFromFlatbed(true)) {
        pod.firmwarecurrent = has("modeldirectoryflatbed") ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
        database->SetScanSource(DB_SCANSOURCE_FLATBED);
        pod.scan.papersource = DB_ID_PAPERSOURCE_ENUM_PLATEN;
    } else {
        pod.firmwarecurrent = DB_ID_FIRMWARE_ENUM_ADF;
        database->SetScanSource(DB_SCANSOURCE_ADF);
        pod.scan.papersource = !has("inquiryflatbed") || database->IsPapersourceADFSpecific()
                                   ? DB_ID_PAPERSOURCE_ENUM_ADF
                                   : static_cast<EDBID_PAPERSOURCE>(DevScanValue(database, DB_ID_PAPERSOURCE));
    }
}

// What the scan needs of the settings, so that its threads needn't look into a database that commands use.
void ScanReadSettings(CDatabase* database, DevScan& scan)
{
    const auto has = [&](const char* key, EDBCONFIGTARGET target) { return database->ConfigExists(key, target); };

    scan.useendofsheet = database->ConfigGetNumber("useendofsheet", DB_CONFIGTARGET_MODEL);
    scan.lookahead = has("endofsheetreportimage", DB_CONFIGTARGET_MODEL);
    scan.lookaheadflatbed = has("endofsheetreportimage", DB_CONFIGTARGET_FLATBED);
    if (has("usedevicetypecommandset", DB_CONFIGTARGET_MODEL))
        scan.lookaheadflatbed = scan.lookahead;

    scan.preview = DevScanIsPreview(database);
    const int togglepatch = DevScanValue(database, DB_ID_TOGGLEPATCH);
    scan.togglepatch = togglepatch >= DB_ID_TOGGLEPATCH_ENUM_BOTHSIDE && togglepatch <= DB_ID_TOGGLEPATCH_ENUM_SAMESIDE;
    // The setting's keywords are the reverse of its numbers.
    scan.paperondemand = DevScanValue(database, DB_ID_AUTOSCAN) == DB_ID_AUTOSCAN_ENUM_FALSE;
    scan.paperondemandwait = scan.paperondemand;
    // A flatbed has no rears.
    scan.autosource = DevScanValue(database, DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_AUTO &&
                      DevScanValue(database, DB_ID_INPUTDOCUMENT) != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
    scan.multifeedcounted =
        DevScanValue(database, DB_ID_MULTIFEEDRESPONSE) == DB_ID_MULTIFEEDRESPONSE_ENUM_ENDOFJOBGENERATEIMAGE;
    for (const EDBBIN bin : kScanBins)
        scan.blankpage[bin] = {DevScanValue(database, bin, DB_ID_BLANKPAGESIZE),
                               DevScanValue(database, bin, DB_ID_BLANKPAGECONTENT),
                               static_cast<EDBID_BLANKPAGEMODE>(DevScanValue(database, bin, DB_ID_BLANKPAGEMODE))};
    CDbDatum* const tray = database->Find(DB_ID_PAPERDESTINATION);
    scan.tray = tray && database->GetAccess(tray) != DB_ACCESS_UNDEFINED ? database->GetCurrentLong(tray) : 0;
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
    COsFile::PathSet(folder, size, OsCfgSetting(OS_CFGTAG_LOGDIRECTORY));
    COsFile::PathAppend(folder, size, "images");
    COsFile::Create(folder);
    COsFile::PathAppend(folder, size, "app");
    if (!scan.image)
        scan.image = OsNew<COsImage>();
}

EDEVSTS ScanStartThread(CDevImpl& devimpl)
{
    DevScan& scan = devimpl.m_pod->scan;
    scan.sortrules = CDevData::PackSortRules(devimpl.m_pod->database);
    COsSync* event = OsNew<COsSync>();
    COsThread* thread = OsNew<COsThread>();
    if (!event || !thread) {
        OsLogSerious("OsMemNew failed...");
    } else if (event->SimpleEventOpen(nullptr, true) == OS_STS_SUCCESS) {
        {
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

}  // namespace

EDEVSTS CDevImpl::ScanBegin()
{
    if (!m_pod->devdevice || !m_pod->imgqueue || !m_pod->userinputqueue || !m_pod->devimageend)
        return DEV_STS_FAIL;  // opened without modules
    if (ScanIsScanning())
        return DEV_STS_BUSY;

    ScanResetMarks(*m_pod);
    m_pod->scan.imagesremaining = ImageCountCalculate();
    OsLogDebug("m_lImagesRemaining=%d", m_pod->scan.imagesremaining.load());
    ScanChooseSource(*m_pod);
    if (CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, m_pod->firmwarecurrent))
        ziriv->CheckForZirivSetupScan(false);
    ScanReadSettings(m_pod->database, m_pod->scan);
    ScanGetCurrentFeederLoaded(true);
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
