#define OS_UNIT "db_cdatabase"
// The settings as the scanner and the image processing get them before a scan: a series of documents, one command each.

#include <cstdlib>
#include <cstring>
#include <span>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_cfg.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "db/core/settings/db_cdbstring.h"
#include "db/sorting/db_cdbsortfeature.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// What each command holds, in this order.

// clang-format off
constexpr EDBID kSetConfig[] = {
    DB_ID_TIMEDATE, DB_ID_TIMEDATEUTC, DB_ID_TRANSPORTAUTOSTART, DB_ID_FEEDERMODE, DB_ID_ADFACTIVEFEED,
    DB_ID_ADFSEPARATION, DB_ID_ADFTIMEOUTENABLED, DB_ID_TRANSPORTTIMEOUT, DB_ID_TRANSPORTTIMEOUTRESPONSE,
    DB_ID_PAPERJAMRESPONSE, DB_ID_BATCHCOUNTENABLED, DB_ID_BATCHCOUNT, DB_ID_BATCHLEVEL, DB_ID_BATCHSTARTFUNCTION,
    DB_ID_BATCHENDFUNCTION, DB_ID_COUNTONLYMODE, DB_ID_DUALSTACKINGENABLED, DB_ID_DUALSTACKINGLENGTHMODE,
    DB_ID_DUALSTACKINGLENGTH1, DB_ID_DUALSTACKINGLENGTH2, DB_ID_DUALSTACKINGMULTIFEED,
    DB_ID_DUALSTACKINGPATCHTRANSFER, DB_ID_DUALSTACKINGPATCHTYPE1, DB_ID_DUALSTACKINGPATCHTYPE2,
    DB_ID_DUALSTACKINGPATCHTYPE3, DB_ID_DUALSTACKINGPATCHTYPE4, DB_ID_DUALSTACKINGPATCHTYPE6,
    DB_ID_DUALSTACKINGPATCHTYPE10, DB_ID_DUALSTACKINGPATCHTYPE11, DB_ID_DUALSTACKINGPATCHTYPE12,
    DB_ID_DUALSTACKINGPATCHTYPE13, DB_ID_DUALSTACKINGPATCHTYPE14, DB_ID_DUALSTACKINGPATCHTYPE15,
    DB_ID_DUALSTACKINGSTACK, DB_ID_ECDOCUSTOMLEARN, DB_ID_ECDOCUSTOMCLEARDATA, DB_ID_FLATBEDMULTIDOCLOCATE,
    DB_ID_FUNCTIONKEY1, DB_ID_FUNCTIONKEY2, DB_ID_FUNCTIONKEY3, DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_B,
    DB_ID_IMAGEADDRESS_C, DB_ID_IMAGEADDRESS_D, DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESSSCANNER,
    DB_ID_IMAGEPROCESSINGTEST, DB_ID_INDEXINGDOCUMENT, DB_ID_INDEXINGFORMAT, DB_ID_INDEXINGPRINTONPATCH,
    DB_ID_INDEXINGSHEET, DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW2, DB_ID_LEVELTOFOLLOW3, DB_ID_CHECKDIGIT,
    DB_ID_PAGECOUNT, DB_ID_XFERCOUNT, DB_ID_IMAGEMERGE, DB_ID_INTELLIGENTDOCUMENTPROTECTION, DB_ID_ENERGYSTAR,
    DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_PAGESIZELIMIT, DB_ID_MULTIFEEDRESPONSE, DB_ID_MULTIFEEDSOUNDENABLED,
    DB_ID_MULTIFEEDSOUND, DB_ID_ULTRASONICSENSITIVITY, DB_ID_ULTRASONICSENSORZONEHEIGHT, DB_ID_ULTRASONICSENSORLEFT,
    DB_ID_ULTRASONICSENSORLEFTCENTER, DB_ID_ULTRASONICSENSORCENTER, DB_ID_ULTRASONICSENSORRIGHTCENTER,
    DB_ID_ULTRASONICSENSORRIGHT, DB_ID_AUTOSCAN, DB_ID_PAPERSOURCE, DB_ID_PATCHALARM, DB_ID_PATCHCODEDETECTIONENABLED,
    DB_ID_PATCHHEAD1, DB_ID_PATCHHEAD2, DB_ID_PATCHHEAD3, DB_ID_PATCHHEAD4, DB_ID_TOGGLEPATCH, DB_ID_PATCHFEATURE1,
    DB_ID_PATCHLEVEL2, DB_ID_PATCHLEVEL3, DB_ID_PATCHFEATURE4, DB_ID_PATCHFEATURE6, DB_ID_PATCHTRANSFER,
    DB_ID_PATCHTYPE10, DB_ID_PATCHTYPE11, DB_ID_PATCHTYPE12, DB_ID_PATCHTYPE13, DB_ID_PATCHTYPE14, DB_ID_PATCHTYPE15,
    DB_ID_PREVIEWIMAGEACQUIRE, DB_ID_PREVIEWMODE, DB_ID_PREVIEWQUALITY, DB_ID_PREVIEWSTYLE, DB_ID_PRINTERENABLED,
    DB_ID_PRINTERDATE, DB_ID_PRINTERDATEDELIMITER, DB_ID_PRINTERDATEFORMAT, DB_ID_PRINTERTIME,
    DB_ID_PRINTERTIMEFORMAT, DB_ID_PRINTERFONT, DB_ID_PRINTERFONTFORMAT, DB_ID_PRINTERFONTRESIZE,
    DB_ID_PRINTERIMAGEADDRESSFORMAT, DB_ID_PRINTERINDEX, DB_ID_PRINTERINDEXDIGITS, DB_ID_PRINTERINDEXFORMAT,
    DB_ID_PRINTERINDEXINCREMENT, DB_ID_PRINTERINDEXRESET, DB_ID_PRINTERINDEXRESETVALUE, DB_ID_PRINTERPOSITION,
    DB_ID_PRINTERWRITESEQUENCESTRING, DB_ID_PRINTERWRITESEQUENCEMESSAGE1, DB_ID_PRINTERWRITESEQUENCEMESSAGE2,
    DB_ID_PRINTERWRITESEQUENCEMESSAGE3, DB_ID_PRINTERWRITESEQUENCEMESSAGE4, DB_ID_PRINTERWRITESEQUENCEMESSAGE5,
    DB_ID_PRINTERWRITESEQUENCEMESSAGE6, DB_ID_PRINTERTEST, DB_ID_PRINTONIMAGEFRONT, DB_ID_PRINTONIMAGEPOSITIONX,
    DB_ID_PRINTONIMAGEPOSITIONY, DB_ID_PRINTONIMAGEREAR, DB_ID_PHYSICALHEIGHTADJUST, DB_ID_POWEROFFTIMEOUT,
    DB_ID_POWEROFFTIMEOUTENABLED, DB_ID_PAPERDESTINATION, DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEMULTIDOCLOCATE,
    DB_ID_SPLITDOCUMENTCOUNT, DB_ID_SPLITDOCUMENTLENGTHMODE, DB_ID_SPLITDOCUMENTLENGTH1, DB_ID_SPLITDOCUMENTLENGTH2,
    DB_ID_SNAPTOSIZEENABLED, DB_ID_SNAPTOSIZE, DB_ID_STAPLEDETECTION,
};

constexpr EDBID kStampConfig[] = {
    DB_ID_STAMPTEXT, DB_ID_STAMPTEXTSIZE, DB_ID_STAMPTEXTCOLORHEX, DB_ID_STAMPTEXTTEMPLATE, DB_ID_STAMPTEXTDATE,
    DB_ID_STAMPTEXTDATEDELIMITER, DB_ID_STAMPTEXTDATEFORMAT, DB_ID_STAMPTEXTTIME, DB_ID_STAMPTEXTTIMEFORMAT,
    DB_ID_STAMPTEXTINDEXDIGITS, DB_ID_STAMPTEXTINDEXFORMAT, DB_ID_STAMPTEXTMESSAGE1, DB_ID_STAMPTEXTMESSAGE2,
    DB_ID_STAMPTEXTMESSAGE3, DB_ID_STAMPTEXTMESSAGE4, DB_ID_STAMPTEXTMESSAGE5, DB_ID_STAMPTEXTMESSAGE6,
    DB_ID_STAMPGRAPHIC, DB_ID_STAMPGRAPHICFILENAME, DB_ID_STAMPGRAPHICALIGNMENT, DB_ID_STAMPBORDER,
    DB_ID_STAMPBORDERCOLORHEX, DB_ID_STAMPBORDERTHICKNESS, DB_ID_STAMPOPACITY, DB_ID_STAMPSIDE,
    DB_ID_STAMPFIRSTPAGEONLY, DB_ID_STAMPPOSITIONX, DB_ID_STAMPPOSITIONY, DB_ID_STAMPORIENTATION, DB_ID_STAMPCOUNT,
};
// clang-format on

constexpr EDBID kCreateCamera[] = {
    DB_ID_BACKGROUND,       DB_ID_AUTOCOLORAMOUNT, DB_ID_AUTOCOLORTHRESHOLD,
    DB_ID_AUTOCOLORCONTENT, DB_ID_BARCODEENABLE,   DB_ID_AUTOCOLORIGNOREBACKGROUND,
};

// clang-format off
constexpr EDBID kWindowAdd[] = {
    DB_ID_ADDBORDER, DB_ID_BACKGROUNDADJUSTAGGRESSIVENESS, DB_ID_BACKGROUNDADJUSTAPPLYTO, DB_ID_BACKGROUNDADJUSTMODE,
    DB_ID_HALFTONES, DB_ID_THRESHOLD, DB_ID_CONTRAST, DB_ID_COLORBRIGHTNESSMODE, DB_ID_COLORBALANCEMODE,
    DB_ID_COLORBALANCEAUTOMATICAGGRESSIVENESS, DB_ID_COLORBALANCEBLUE, DB_ID_COLORBALANCEGREEN, DB_ID_COLORBALANCERED,
    DB_ID_BRIGHTNESS, DB_ID_COLORSHARPEN, DB_ID_COLOROUTPUTROMM, DB_ID_COMPRESSION, DB_ID_JPEGQUALITY, DB_ID_ECDO,
    DB_ID_ECDOAGGRESSIVENESS, DB_ID_ECDOINCLUDENONDROPPED, DB_ID_ECDOTREATASCOLOR,
    DB_ID_FOREGROUNDBOLDNESSAGGRESSIVENESS, DB_ID_FOREGROUNDBOLDNESSMODE, DB_ID_IMAGEEDGEFILL, DB_ID_IMAGEEDGELEFT,
    DB_ID_IMAGEEDGERIGHT, DB_ID_IMAGEEDGETOP, DB_ID_IMAGEEDGEBOTTOM, DB_ID_IMAGEFILTER, DB_ID_NOISEFILTER,
    DB_ID_CROPPINGMODE, DB_ID_IMAGEFORMAT, DB_ID_AUTOMATICDESKEW, DB_ID_FRAMEXOFFSET, DB_ID_FRAMEYOFFSET,
    DB_ID_FRAMEWIDTH, DB_ID_FRAMEHEIGHT, DB_ID_IMAGESKEWANGLE, DB_ID_XRESOLUTION, DB_ID_ORTHOGONALROTATE,
    DB_ID_PIXELFLAVOR, DB_ID_DOCUMENTTYPE, DB_ID_MEDIATYPE, DB_ID_HOLEFILLENABLED, DB_ID_BLANKPAGEMODE,
    DB_ID_BLANKPAGECONTENT, DB_ID_STREAKREMOVALENABLED, DB_ID_STREAKREMOVALAGGRESSIVENESS, DB_ID_TEXTENHANCEMENT,
    DB_ID_THINTHICKENAMOUNT, DB_ID_BARCODEENHANCEMENT,
};
// clang-format on

constexpr EDBSTS kStatusOffline = 15;

// A setting that goes to the device, or null.
CDbDatum* ForDevice(EDBID id, int bin)
{
    CDbDatum* const datum = DbFindSupported(0, id, bin);
    return datum && datum->GetDeviceData() != DB_DEVICEDATA_NONE ? datum : nullptr;
}

bool IsCameraOn(int window, int bin)
{
    return DbSupportedValue(window, DB_ID_CAMERAENABLE, bin) == kDbTrue;
}

// The scanner chooses the image by the colours of the sheet.
bool IsColorDetected(int window, int bin)
{
    constexpr int kNone = DB_ID_AUTOCOLORCONTENT_ENUM_NONE;
    return DbSupportedValue(window, DB_ID_AUTOCOLORCONTENT, bin, kNone) != kNone;
}

// The item of window 0 writes the value, whichever window that is from.
void WriteSetting(CDbDatum* datum)
{
    CDbDatum* const item = datum->Base();
    switch (item->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: static_cast<CDbEnum*>(item)->MakeXml(datum->GetCurrentLong(), DB_DEVICEDATA_SETTINGS); break;
    case DB_CONTAINERTYPE_RANGE:
        static_cast<CDbRange*>(item)->MakeXml(datum->GetCurrentLong(), DB_DEVICEDATA_SETTINGS);
        break;
    case DB_CONTAINERTYPE_STRING:
        static_cast<CDbString*>(item)->MakeXml(reinterpret_cast<long>(datum->GetCurrentString()), DB_DEVICEDATA_SETTINGS);
        break;
    default: OsLogError("Unrecognized container type..."); break;
    }
}

// How a scan looks at the moment when its settings are sent.
struct ScanView {
    explicit ScanView(CDatabase* database);

    bool IsSelected(int window, int bin) const;
    bool IsCurrent(int window, int bin) const
    {
        return db->ComposeWindowBin(static_cast<EDBID_WINDOW>(window), static_cast<EDBBIN>(bin)) == db->GetWindowBin();
    }
    const char* Camera(int bin) const { return DbIsRearBin(bin) ? camera[1] : camera[0]; }

    CDatabase* db;
    bool preview;
    bool keeprear;
    bool singlewindow;
    int firstwindow;
    int endwindow;
    bool togglepatch;
    bool learning;       // custom colour-dropout learning runs
    bool learningplain;  // and learns without a custom dropout
    bool flatbed;
    const char* camera[2] = {"", ""};
};

bool IsTogglePatch()
{
    const int value = DbSupportedValue(0, DB_ID_TOGGLEPATCH, DB_BIN_MACHINE, DB_ID_TOGGLEPATCH_ENUM_DISABLED);
    return value != DB_ID_TOGGLEPATCH_ENUM_DISABLED && value != DB_ID_TOGGLEPATCH_ENUM_DETECTONLY;
}

ScanView::ScanView(CDatabase* database) : db(database)
{
    preview = DbSupportedValue(0, DB_ID_PREVIEWMODE, DB_BIN_MACHINE) == kDbTrue;
    keeprear = db->KeepStampingPreviewImageRear();
    singlewindow = preview && DbSupportedValue(0, DB_ID_PREVIEWIMAGEACQUIRE, DB_BIN_MACHINE) == kDbFalse && !keeprear;
    firstwindow = preview ? db->GetWindow() : 0;
    endwindow = preview ? firstwindow + 1 : db->GetWindowMax();
    togglepatch = IsTogglePatch();
    learning = db->TestDbState(DB_STATE_CUSTOMLEARN) != 0;
    learningplain = learning && strcmp(db->GetEcdoCustomSettings()->name, "(none)") == 0;
    flatbed = db->NeedScanFromFlatbed(false);
}

bool ScanView::IsSelected(int window, int bin) const
{
    if (IsCameraOn(window, bin))
        return true;
    // The first window's other image may be chosen while the sheet is scanned.
    return window == 0 && IsCameraOn(window, CDbDatum::GetBinSameSide(static_cast<EDBBIN>(bin))) &&
           (IsColorDetected(window, bin) || togglepatch || learningplain);
}

}  // namespace

// The series. Each step answers 0 or ends it.

namespace {

class SettingsSender {
public:
    SettingsSender(CDatabase* db, CDatabase::MakeXmlCallback processing, CDatabase::MakeXmlCallback scanner, void* user)
        : m_db(db), m_view(db), m_task(db->GetDbMakeXml()->task), m_processing(processing), m_scanner(scanner), m_user(user)
    {
    }

    EDBSTS SendConfigs();
    EDBSTS SendSorting();
    EDBSTS SendStamps();
    EDBSTS SendCameras();
    EDBSTS SendWindows();
    EDBSTS SendWindowOrder();

private:
    void Begin(const char* command)
    {
        m_task->Clear();
        m_task->StartTask(0, 0, nullptr, nullptr);
        m_task->StartCommand(command, 1);
    }

    void WriteMachineSettings(std::span<const EDBID> ids)
    {
        for (const EDBID id : ids)
            if (CDbDatum* const datum = ForDevice(id, DB_BIN_MACHINE))
                WriteSetting(datum);
    }

    // Finishes the document and hands it on. With toldoffline a module that is offline ends the series with a status of
    // its own.
    EDBSTS End(const char* command, bool scanneroffline, bool processingoffline)
    {
        m_task->FinalizeCommand(command);
        m_task->FinalizeTask(false, false);
        if (m_task->IsError(true)) {
            OsLogError("%s doesn't fit the task...", command);
            return DB_STS_FAIL;
        }
        const EDBSTS status = Hand(m_scanner, command, "Device", scanneroffline);
        return status != DB_STS_SUCCESS ? status : Hand(m_processing, command, "Ziriv", processingoffline);
    }

    EDBSTS Hand(CDatabase::MakeXmlCallback callback, const char* command, const char* module, bool toldoffline)
    {
        const EOSSTS status = callback ? callback(m_user) : OS_STS_SUCCESS;
        if (status == OS_STS_SUCCESS)
            return DB_STS_SUCCESS;
        if (!toldoffline) {
            OsLogError("%s for %s DLL failed...", command, module);
            return DB_STS_FAIL;
        }
        if (status == OS_STS_OFFLINE) {
            OsLogError("%s for %s DLL failed...offline", command, module);
            return kStatusOffline;
        }
        OsLogError("%s for %s DLL failed...%d", command, module, status);
        return DB_STS_FAIL;
    }

    const char* FindRegions(int bin) const;
    void WriteIllumination();

    CDatabase* m_db;
    ScanView m_view;
    COsXmlTask* m_task;
    CDatabase::MakeXmlCallback m_processing;
    CDatabase::MakeXmlCallback m_scanner;
    void* m_user;
};

// A scanner with two modules gets the machine settings of each.
EDBSTS SettingsSender::SendConfigs()
{
    CDbDatum* const source = m_db->FindDirect(DB_BIN_MACHINE, DB_ID_PAPERSOURCE);
    CDbEnum* const sources = static_cast<CDbEnum*>(source);
    const bool both = sources && sources->HasDefaultItem(DB_ID_PAPERSOURCE_ENUM_ADF) &&
                      sources->HasDefaultItem(DB_ID_PAPERSOURCE_ENUM_PLATEN) &&
                      m_db->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL);
    EDBSTS status = DB_STS_SUCCESS;
    for (int module = 0; status == DB_STS_SUCCESS && module < (both ? 2 : 1); ++module) {
        if (both)
            m_db->SetEdbidFirmwareForceDownload(module == 0 ? DB_ID_FIRMWARE_ENUM_ADF : DB_ID_FIRMWARE_ENUM_FLATBED);
        Begin("setconfig");
        WriteMachineSettings(kSetConfig);
        status = End("setconfig", true, false);
    }
    if (both)
        m_db->SetEdbidFirmwareForceDownload(EDBID_FIRMWARE{});
    return status;
}

EDBSTS SettingsSender::SendSorting()
{
    CDbSorter* const sorter = m_db->GetDbSorter();
    if (!sorter)
        return DB_STS_SUCCESS;
    for (const DbSortNames& names : kDbSortNames) {
        if (!sorter->FeatureExists(names.feature))
            continue;
        char* const rules = sorter->ReconstructXML(names.feature, /*report=*/false);
        if (!rules)
            return DB_STS_FAIL;  // the scanner would sort by the rules of an earlier scan
        m_task->Clear();
        m_task->StartTask(0, 0, nullptr, nullptr);
        m_task->AddPassThrough(rules);
        m_task->FinalizeTask(false, false);
        OsFree(rules);
        const char* const name = sorter->GetFeatureName(names.feature);
        if (m_task->IsError(true)) {
            OsLogError("<%s> doesn't fit the task...", name);
            return DB_STS_FAIL;
        }
        const EOSSTS status = m_scanner ? m_scanner(m_user) : OS_STS_SUCCESS;
        if (status == OS_STS_OFFLINE) {
            OsLogError("<%s> for Device DLL failed...offline", name);
            return kStatusOffline;
        }
        if (status != OS_STS_SUCCESS) {
            OsLogError("<%s> for Device DLL failed...%d", name, status);
            return DB_STS_FAIL;
        }
    }
    return DB_STS_SUCCESS;
}

EDBSTS SettingsSender::SendStamps()
{
    if (!m_db->ConfigExists("stamp", DB_CONFIGTARGET_MODEL))
        return DB_STS_SUCCESS;
    Begin("stampconfig");
    WriteMachineSettings(kStampConfig);
    return End("stampconfig", true, true);
}

void SettingsSender::WriteIllumination()
{
    const bool ownmodule = m_view.flatbed && m_db->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL);
    if (const char* const light =
            m_db->ConfigEnumGetFirst("illumination", ownmodule ? DB_CONFIGTARGET_FLATBED : DB_CONFIGTARGET_ADF))
        m_task->AddArgument("illumination", light, false, true);
}

EDBSTS SettingsSender::SendCameras()
{
    for (int window = m_view.firstwindow; window < m_view.endwindow; ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            if ((m_view.singlewindow && !m_view.IsCurrent(window, bin)) || !m_view.IsSelected(window, bin))
                continue;
            if (DbIsFrontBin(bin))
                m_view.camera[0] = m_view.flatbed ? "flatbed" : "front";
            else if (!m_view.flatbed)
                m_view.camera[1] = "rear";
        }
    }
    for (const char* const camera : m_view.camera) {
        if (!camera[0])
            continue;
        EDBBIN bin = strcmp(camera, "rear") == 0 ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT;
        if (!DbHasImage(bin))
            bin = CDbDatum::GetBinSameSide(bin);
        Begin("createcamera");
        m_task->AddArgument("cameratype", camera, false, true);
        m_task->AddArgument("cameraid", camera, false, true);
        WriteIllumination();
        for (const EDBID id : kCreateCamera) {
            const bool machine = CDbDatum::ms_pdatumcommon->slot[0][id][DB_BIN_MACHINE] != nullptr;
            if (CDbDatum* const datum = ForDevice(id, machine ? DB_BIN_MACHINE : bin))
                WriteSetting(datum);
        }
        if (m_db->MakeXmlBarCodeSubCommand(m_task, camera) != DB_STS_SUCCESS)
            OsLogError("MakeXmlBarCodeSubCommand() failed...");
        if (m_db->MakeXmlImageRotateOrthogonalCharSetSubCommand(m_task, camera) != DB_STS_SUCCESS)
            OsLogError("MakeXmlImageRotateOrthogonalCharSetSubCommand() failed...");
        if (const EDBSTS status = End("createcamera", false, false); status != DB_STS_SUCCESS)
            return status;
    }
    return DB_STS_SUCCESS;
}

// What a preview looks for on the sheet; null leaves it to the scanner.
const char* SettingsSender::FindRegions(int bin) const
{
    const int cropping = DbSupportedValue(0, DB_ID_CROPPINGMODE, bin);
    if (!m_view.preview ||
        m_db->GetCroppingForPreview(static_cast<EDBID_CROPPINGMODE>(cropping)) == DB_ID_CROPPINGMODE_ENUM_TRANSPORT)
        return "none";
    const bool photo = DbSupportedValue(0, DB_ID_DOCUMENTTYPE, bin) == DB_ID_DOCUMENTTYPE_ENUM_PHOTO;
    const bool aggressive = cropping == DB_ID_CROPPINGMODE_ENUM_AGGRESSIVEAUTOCROP;
    if (!photo && (aggressive || cropping == DB_ID_CROPPINGMODE_ENUM_AUTOMATICBORDERDETECTION))
        return "document";
    return photo && aggressive ? "multiplephotos" : nullptr;
}

EDBSTS SettingsSender::SendWindows()
{
    int sent = 0;
    for (int window = m_view.firstwindow; window < m_view.endwindow; ++window) {
        for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
            const bool considered = !m_view.singlewindow || m_view.learning || m_view.IsCurrent(window, bin);
            if (!considered || !m_view.IsSelected(window, bin) || (m_view.flatbed && DbIsRearBin(bin)) ||
                (bin == DB_BIN_BITONAL_FRONT && m_view.learningplain))
                continue;

            Begin("windowadd");
            m_task->AddArgument("cameraid", m_view.Camera(bin), false, true);
            m_task->AddArgument("windowtype", DbIsBitonalBin(bin) ? "bitonal" : "color", false, true);
            char text[32];
            COsString::SStrPrintf(text, sizeof text, "window_%02d%d", window, bin);
            m_task->AddArgument("windowid", text, false, true);
            if (const char* const regions = FindRegions(bin))
                m_task->AddArgument("findregions", regions, false, true);
            for (const EDBID id : kWindowAdd) {
                CDbDatum* const datum = CDbDatum::DbDatumFind(window, id, bin);
                if (!datum || datum->GetDeviceData() == DB_DEVICEDATA_NONE || datum->GetAccess() == DB_ACCESS_UNDEFINED ||
                    (datum->GetAccess() == DB_ACCESS_DISABLED && id != DB_ID_AUTOMATICDESKEW))
                    continue;
                WriteSetting(datum);
            }
            m_db->GetPatchToggleState(static_cast<EDBBIN>(bin), text, sizeof text);
            m_task->AddArgument("patchtogglestate", text, false, true);
            if (const EDBSTS status = End("windowadd", false, false); status != DB_STS_SUCCESS)
                return status;
            ++sent;
        }
    }
    if (sent > 0)
        return DB_STS_SUCCESS;
    OsLogError("windowadd failed, none were enabled...");
    return DB_STS_FAIL;
}

// The order in which a sheet's images are delivered.
EDBSTS SettingsSender::SendWindowOrder()
{
    constexpr EDBBIN kBitonalFirst[] = {DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR};
    constexpr EDBBIN kColorFirst[] = {DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_FRONT, DB_BIN_COLOR_REAR, DB_BIN_BITONAL_REAR};
    constexpr EDBBIN kBitonalRearFirst[] = {DB_BIN_BITONAL_REAR, DB_BIN_COLOR_REAR, DB_BIN_BITONAL_FRONT,
                                            DB_BIN_COLOR_FRONT};
    constexpr EDBBIN kColorRearFirst[] = {DB_BIN_COLOR_REAR, DB_BIN_BITONAL_REAR, DB_BIN_COLOR_FRONT, DB_BIN_BITONAL_FRONT};

    bool color = true;
    bool rearfirst = false;
    if (m_db->IsIdSupported(DB_ID_WINDOWBIN)) {
        CDbDatum* const order = m_db->FindDirect(DB_BIN_MACHINE, DB_ID_WINDOWBIN);
        color = m_db->GetBinFromWindowBin(static_cast<EDBID_WINDOWBIN>(m_db->EnumGetItem(order, 0))) >= DB_BIN_COLOR_FRONT;
        rearfirst = m_view.preview && m_view.keeprear;
    }
    const auto& bins = color ? (rearfirst ? kColorRearFirst : kColorFirst) : (rearfirst ? kBitonalRearFirst : kBitonalFirst);

    Begin("setwindoworder");
    const auto name = [&](int window, int bin) {
        char text[32];
        COsString::SStrPrintf(text, sizeof text, "window_%02d%d", window, bin);
        m_task->AddArgument("windowid", text, false, true);
    };
    if (m_view.singlewindow && !m_view.learning) {
        EDBID_WINDOW window;
        EDBBIN bin;
        m_db->DecomposeWindowBin(m_db->GetWindowBin(), &window, &bin);
        name(window, bin);
    } else {
        for (int window = m_view.firstwindow; window < m_view.endwindow; ++window)
            for (const EDBBIN bin : bins)
                if (m_view.IsSelected(window, bin) && !(m_view.flatbed && DbIsRearBin(bin)))
                    name(window, bin);
    }
    return End("setwindoworder", false, false);
}

}  // namespace

EDBSTS CDatabase::MakeXmlAll(MakeXmlCallback imageprocessing, MakeXmlCallback scanner, void* user)
{
    SettingsSender sender(this, imageprocessing, scanner, user);
    EDBSTS status = sender.SendConfigs();
    if (status != DB_STS_SUCCESS || TestDbState(DB_STATE_ATTRIBUTES))
        return status;
    for (const auto step : {&SettingsSender::SendSorting, &SettingsSender::SendStamps, &SettingsSender::SendCameras,
                            &SettingsSender::SendWindows, &SettingsSender::SendWindowOrder}) {
        status = (sender.*step)();
        if (status != DB_STS_SUCCESS)
            return status;
    }
    return DB_STS_SUCCESS;
}

// Parts of createcamera

namespace {

// One element per value that a selection list holds.
EDBSTS WriteChosenValues(CDatabase* database, COsXmlTask* task, CDbDatum* datum, const char* name)
{
    const DbLookup2* const lookup = datum->GetLookup();
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL (%d)", datum->GetId());
        return DB_STS_FAIL;
    }
    for (int i = 0, count = database->EnumGetCurrentItemCount(datum); i < count; ++i) {
        const int value = database->EnumGetCurrentItem(datum, i);
        const DbLookup2Enum* const entry = database->LookupDbEnum(lookup, value);
        if (!entry) {
            OsLogSerious("pdblookupenum is NULL for the Id = %d; Value = %d", datum->GetId(), value);
            return DB_STS_FAIL;
        }
        task->AddArgument(name, entry->lexicon, false, true);
    }
    return DB_STS_SUCCESS;
}

// The image that speaks for a camera's side: the colour one when it is on.
EDBBIN CameraBin(const char* camera)
{
    const bool rear = strcmp(camera, "rear") == 0;
    const EDBBIN color = rear ? DB_BIN_COLOR_REAR : DB_BIN_COLOR_FRONT;
    return IsCameraOn(0, color) ? color : rear ? DB_BIN_BITONAL_REAR : DB_BIN_BITONAL_FRONT;
}

EDBSTS WriteBarcode(CDatabase* database, COsXmlTask* task, EDBBIN bin)
{
    if (CDbDatum* const types = DbFindSupported(0, DB_ID_BARCODETYPE, bin))
        if (WriteChosenValues(database, task, types, "barcodetype") != DB_STS_SUCCESS)
            return DB_STS_FAIL;
    if (database->MakeXmlAddArgument(task, DB_ID_BARCODESEARCHMODE, bin, nullptr) != DB_STS_SUCCESS ||
        database->MakeXmlAddArgument(task, DB_ID_BARCODECOUNT, bin, nullptr) != DB_STS_SUCCESS)
        return DB_STS_FAIL;
    CDbDatum* const area = DbFindSupported(0, DB_ID_BARCODESEARCHAREA, bin);
    if (!area)
        return DB_STS_SUCCESS;
    if (database->MakeXmlAddArgument(task, DB_ID_BARCODESEARCHAREA, bin, "barcodesearcharea") != DB_STS_SUCCESS)
        return DB_STS_FAIL;
    if (area->GetCurrentLong() != DB_ID_BARCODESEARCHAREA_ENUM_PARTIALDOCUMENT)
        return DB_STS_SUCCESS;

    constexpr struct {
        EDBID id;
        const char* name;
    } kRegion[] = {{DB_ID_BARCODESEARCHREGIONOFFSETX, "imageoffsetx"},
                   {DB_ID_BARCODESEARCHREGIONOFFSETY, "imageoffsety"},
                   {DB_ID_BARCODESEARCHREGIONWIDTH, "imagewidth"},
                   {DB_ID_BARCODESEARCHREGIONHEIGHT, "imageheight"}};
    EDBSTS status = DB_STS_SUCCESS;
    task->StartCommand("region", 3);
    for (const auto& [id, name] : kRegion)
        if (status == DB_STS_SUCCESS)
            status = database->MakeXmlAddArgument(task, id, bin, name);
    task->FinalizeCommand("region");
    return status;
}

}  // namespace

EDBSTS CDatabase::MakeXmlBarCodeSubCommand(COsXmlTask* task, const char* camera)
{
    if (DbCfgNumber(DB_CFGTAG_FORCEBARCODESUBCOMMANDOFF) != 0) {
        OsLogDebug("Skipping <barcode> subcommand...");
        return DB_STS_SUCCESS;
    }
    const EDBBIN bin = CameraBin(camera);
    if (DbSupportedValue(0, DB_ID_BARCODEENABLE, bin) != kDbTrue)
        return DB_STS_SUCCESS;
    task->StartCommand("barcode", 2);
    const EDBSTS status = WriteBarcode(this, task, bin);
    task->FinalizeCommand("barcode");
    return status;
}

EDBSTS CDatabase::MakeXmlImageRotateOrthogonalCharSetSubCommand(COsXmlTask* task, const char* camera)
{
    constexpr char kList[] = "imagerotateorthogonalcharsetlist";
    const EDBBIN bin = CameraBin(camera);
    if (!IsCameraOn(0, bin)) {
        OsLogDebug("No cameras enabled for this side...");
        return DB_STS_SUCCESS;
    }
    CDbDatum* const charsets = DbFindSupported(0, DB_ID_IMAGEROTATEORTHOGONALCHARSET, bin);
    if (!charsets)
        return DB_STS_SUCCESS;
    task->StartCommand(kList, 2);
    const EDBSTS status = WriteChosenValues(this, task, charsets, "imagerotateorthogonalcharset");
    task->FinalizeCommand(kList);
    return status;
}

EDBSTS CDatabase::MakeXmlAddArgument(COsXmlTask* task, EDBID id, EDBBIN bin, const char* name)
{
    CDbDatum* const datum = DbFindSupported(0, id, bin);
    if (!datum)
        return DB_STS_SUCCESS;
    const DbLookup2* const lookup = datum->GetLookup();
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL (%d)", id);
        return DB_STS_FAIL;
    }
    char element[63];
    COsString::SStrPrintf(element, sizeof element, "%s", name ? name : lookup->lexicon);
    const int value = datum->GetCurrentLong();
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_RANGE: task->AddArgument(element, value, false); return DB_STS_SUCCESS;
    case DB_CONTAINERTYPE_ENUM:
        if (const DbLookup2Enum* const entry = LookupDbEnum(lookup, value)) {
            task->AddArgument(element, entry->lexicon, false, true);
            return DB_STS_SUCCESS;
        }
        OsLogSerious("pdblookupenum is NULL for the Id = %d; Value = %d", id, value);
        return DB_STS_FAIL;
    default: OsLogError("Unrecognized container type..."); return DB_STS_FAIL;
    }
}

bool CDatabase::GetNeedSendWindowAdd(EDBBIN bin, EDBID_WINDOW window, EDBDEVICEDATA, char* text, size_t size)
{
    const char* format = "rgb_24";
    switch (bin) {
    case DB_BIN_BITONAL_REAR:
    case DB_BIN_COLOR_REAR:
        if (NeedScanFromFlatbed(false) ||
            DbSupportedValue(0, DB_ID_PAPERSOURCE, DB_BIN_MACHINE) == DB_ID_PAPERSOURCE_ENUM_PLATEN)
            return false;
        break;
    case DB_BIN_BITONAL_FRONT:
    case DB_BIN_COLOR_FRONT: break;
    default:
        OsLogError("Unrecognized bin %d...", bin);
        COsString::SStrCpy(text, size, format);
        return false;
    }
    if (DbIsBitonalBin(bin))
        format = "bw";
    else if (DbSupportedValue(window, DB_ID_IMAGEFORMAT, bin) == DB_ID_IMAGEFORMAT_ENUM_GRAY_8)
        format = "gray_8";
    COsString::SStrCpy(text, size, format);

    if (IsCameraOn(window, bin))
        return true;
    return IsCameraOn(window, CDbDatum::GetBinSameSide(bin)) && (IsColorDetected(window, bin) || IsTogglePatch());
}

void CDatabase::DeviceUpdateAll()
{
    OsLogDebug("DeviceUpdateAll enter...");
    for (int id = 1; id < kDbLastId; ++id) {
        CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[0][id][DB_BIN_MACHINE];
        if (datum && datum->GetDeviceData() != DB_DEVICEDATA_NONE)
            datum->DeviceUpdate();
    }
    OsLogDebug("DeviceUpdateAll exit...");
}
