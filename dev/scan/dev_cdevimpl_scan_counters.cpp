#define OS_UNIT "dev_cdevimpl_scan"
// Numbers about the scan: which image comes next, how many are still expected, the statistics that the user sees, and
// whether there is paper.

#include "db/core/db_cfg.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/scan/dev_cdevimpl_scan.h"

// clang-format off
int CDevImpl::DeviceGetImageCount() { return m_pod->scan.device.image; }
void CDevImpl::DeviceSetImageCount(int count) { m_pod->scan.device.image = count; }
int CDevImpl::DeviceGetPageCount() { return m_pod->scan.device.page; }
void CDevImpl::DeviceSetPageCount(int count) { m_pod->scan.device.page = count; }
int CDevImpl::DeviceGetPageImageCount() { return m_pod->scan.device.pageimage; }
void CDevImpl::DeviceSetPageImageCount(int count) { m_pod->scan.device.pageimage = count; }
int CDevImpl::DeviceGetPageSideCount() { return m_pod->scan.device.pageside; }
void CDevImpl::DeviceSetPageSideCount(int count) { m_pod->scan.device.pageside = count; }
int CDevImpl::ZirivGetImageCount() { return m_pod->scan.ziriv.image; }
void CDevImpl::ZirivSetImageCount(int count) { m_pod->scan.ziriv.image = count; }
int CDevImpl::ZirivGetPageCount() { return m_pod->scan.ziriv.page; }
void CDevImpl::ZirivSetPageCount(int count) { m_pod->scan.ziriv.page = count; }
int CDevImpl::ZirivGetPageImageCount() { return m_pod->scan.ziriv.pageimage; }
void CDevImpl::ZirivSetPageImageCount(int count) { m_pod->scan.ziriv.pageimage = count; }
int CDevImpl::ZirivGetPageSideCount() { return m_pod->scan.ziriv.pageside; }
void CDevImpl::ZirivSetPageSideCount(int count) { m_pod->scan.ziriv.pageside = count; }
// clang-format on

// The imprinter and the stamp

int CDevImpl::GetPrinterIndex()
{
    return m_pod->scan.printerindex;
}
void CDevImpl::SetPrinterIndex(int index)
{
    m_pod->scan.printerindex = index;
}

// An index that has outgrown its digits or its range starts again at 0.
void CDevImpl::SetPrinterIndex()
{
    CDatabase* const database = m_pod->database;
    CDbDatum* const datum = database->Find(DB_ID_PRINTERINDEX);
    if (!datum)
        return;
    int index = m_pod->scan.printerindex;
    const int digits = snprintf(nullptr, 0, "%d", index);
    if ((database->IsIdSupported(DB_ID_PRINTERINDEXDIGITS) && digits > DevScanValue(database, DB_ID_PRINTERINDEXDIGITS)) ||
        index > database->RangeGetCurrentMax(datum))
        index = 0;
    database->ForceCurrentLong(datum, index);
}

void CDevImpl::SetStampCount(int count)
{
    m_pod->scan.stampcount = count;
}

// Images to come

int CDevImpl::ImageCountCalculate()
{
    CDatabase* const database = m_pod->database;
    if (DevScanIsPreview(database)) {
        int cameras = 0;
        for (const EDBBIN bin : {DB_BIN_BITONAL_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_COLOR_REAR})
            cameras += database->GetCameraEnable(bin);
        return cameras;
    }
    if (database->TestDbState(DB_STATE_PREVIEW) || database->TestDbState(DB_STATE_SCANLEARN))
        return -1;
    const int images = DevScanValue(database, DB_ID_XFERCOUNT);
    const int pages = DevScanValue(database, DB_ID_PAGECOUNT);
    if (images > 0)
        return images;
    return pages > 0 ? database->GetOutputImageCountGivenPageCount(pages) : -1;
}

int CDevImpl::ScanImageCountRemaining()
{
    const int remaining = m_pod->scan.imagesremaining;
    return remaining < 0 ? -1 : remaining;
}

int CDevImpl::ScanGetOutputImageCount()
{
    CDatabase* const database = m_pod->database;
    if (DevScanIsPreview(database)) {
        const bool both = DevScanValue(database, DB_ID_PREVIEWIMAGEACQUIRE) != 1 &&
                          DevScanValue(database, DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;
        return both ? 4 : 2;
    }
    if (database->TestDbState(DB_STATE_SCANLEARN) && !database->TestDbState(DB_STATE_PREVIEW))
        return 0;
    const int images = DevScanValue(database, DB_ID_XFERCOUNT);
    const int pages = database->TestDbState(DB_STATE_PREVIEW) ? 0 : DevScanValue(database, DB_ID_PAGECOUNT);
    if (images > 0)
        return images;
    if (pages > 0)
        return database->GetOutputImageCountGivenPageCount(pages);
    return images == 0 && pages == 0 ? 0 : -1;
}

// Statistics

void CDevImpl::StatisticsStart()
{
    DevStatistics& statistics = m_pod->scan.statistics;
    if (statistics.start == 0)
        statistics.start = COsTime::GetTimeStamp();
    statistics.remaining = ImageCountCalculate();
}

void CDevImpl::ScanStatisticsReset()
{
    DevStatistics& statistics = m_pod->scan.statistics;
    statistics.lastimage = 0;
    statistics.delivered = 0;
    statistics.seconds = 0;
    statistics.start = 0;
    statistics.bytes = 0;
    statistics.bytespersecond = 0;
    statistics.smallest = 0;
    statistics.largest = 0;
    statistics.average = 0;
    statistics.page.Set("");
    statistics.sheet.Set("");
    statistics.remaining = ImageCountCalculate();
}

void CDevImpl::StatisticsUpdate(const char* report, int imagecount, int, int pagecount)
{
    if (!report || !report[0])
        return;
    DevScan& scan = m_pod->scan;
    DevStatistics& statistics = scan.statistics;
    const long long size = atoi(DevScanText(report, "imagesize").c_str());
    const auto magnitude = static_cast<unsigned long long>(size);

    ++statistics.delivered;
    statistics.bytes += size;
    statistics.lastimage = imagecount;
    statistics.remaining = scan.imagesremaining;
    statistics.seconds = static_cast<int>(COsTime::GetTimeStamp() - statistics.start);
    statistics.bytespersecond = statistics.bytes / (statistics.seconds ? statistics.seconds : 1);
    if (statistics.smallest == 0 || magnitude < statistics.smallest)
        statistics.smallest = magnitude;
    if (magnitude > statistics.largest)
        statistics.largest = magnitude;
    statistics.average = statistics.bytes / (imagecount ? imagecount : 1);

    const auto label = [](const char* text) { return text ? text : ""; };
    char text[512];
    COsString::SStrPrintf(text, sizeof text, "%s %d", label(scan.labelpage), imagecount);
    statistics.page.Set(text);
    const bool rear = DevScanText(report, "cameratype") == "rear";
    COsString::SStrPrintf(text, sizeof text, "%s %d : %s", label(scan.labelsheet), pagecount,
                          label(rear ? scan.labelrear : scan.labelfront));
    statistics.sheet.Set(text);
}

// clang-format off
int CDevImpl::ScanStatisticsGetImageCountFromZero() { return m_pod->scan.statistics.delivered; }
const char* CDevImpl::ScanStatisticsGetPageCount() { return m_pod->scan.statistics.page.Get(); }
const char* CDevImpl::ScanStatisticsGetSheetCount() { return m_pod->scan.statistics.sheet.Get(); }
bool CDevImpl::ScanIsDiscardBlankImage() { return m_pod->scan.blankdiscarded; }
// clang-format on

// Whoever waits for images

void CDevImpl::ScanRegisterFirstImageCallback(DevCallback callback, void* user)
{
    m_pod->scan.firstimage = callback;
    m_pod->scan.firstimageuser = user;
}

void CDevImpl::ScanRegisterImageAvailableCallback(DevCallback callback, void* user)
{
    m_pod->scan.imageavailableuser = user;
    m_pod->scan.imageavailable = callback;
}

void CDevImpl::ScanThreadImageAvailable()
{
    if (const DevCallback callback = m_pod->scan.imageavailable)
        callback(m_pod->scan.imageavailableuser);
}

// Paper: answers are values of DB_ID_FEEDERLOADED.

int CDevImpl::ScanGetCurrentFeederLoaded(bool scanning)
{
    CDatabase* const database = m_pod->database;
    const auto has = [&](const char* key) { return database->ConfigExists(key, DB_CONFIGTARGET_MODEL); };
    const auto ask = [&] {
        if (DevScanIsPreview(database) && DevScanValue(database, DB_ID_PREVIEWIMAGEACQUIRE) == 1)
            return database->GetScanSource() == DB_SCANSOURCE_FLATBED ? kDbFalse : kDbTrue;
        // Without a sensor, or before the scanner has asked the user to start, only a scan tells.
        if (!has("paperdetectable") || (scanning && !m_pod->scan.imagequeued && has("prompttostart")) ||
            DevScanValue(database, DB_ID_TRANSPORTAUTOSTART) == kDbFalse)
            return kDbTrue;
        return m_pod->devdevice ? m_pod->devdevice->IsFeederLoaded() : kDbFalse;
    };
    const int loaded = ask();
    m_pod->scan.feederloaded = loaded != DB_ID_FEEDERLOADED_ENUM_FALSE;
    return loaded;
}

int CDevImpl::ScanIsFeederLoaded(bool force)
{
    CDatabase* const database = m_pod->database;
    const auto has = [&](const char* key) { return database->ConfigExists(key, DB_CONFIGTARGET_MODEL); };
    if (!database->ConfigEnumExists("papersource", "adf", DB_CONFIGTARGET_MODEL))
        return kDbFalse;
    // The feeder has just been found empty.
    if (m_pod->scan.adftoflatbed.exchange(false))
        return kDbFalse;
    const bool scanning = ScanIsScanning();
    if (has("paperdetectable") && (m_pod->scan.imagequeued || !scanning || !has("prompttostart")) &&
        DbCfgNumber(DB_CFGTAG_FORCEFEEDERLOADED) != 0) {
        const int loaded = ScanGetCurrentFeederLoaded(scanning);
        return loaded ? loaded : kDbFalse;
    }
    return GetDriverState() == DRV_STATE_HELD && !scanning && !force ? kDbFalse : kDbTrue;
}
