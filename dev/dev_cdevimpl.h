#pragma once
// The device object behind CDev, and the one record in which all of its files keep their state. Each group of fields
// belongs to one subject; the file of that subject says more.

#include <atomic>
#include <map>
#include <string>
#include <vector>

#include "db/core/db_snapshot.h"
#include "db/sorting/db_cdbsorter.h"
#include "dev/data/dev_savelog.h"
#include "dev/dev_sharedtext.h"
#include "dev/dev_types.h"
#include "dev/scan/dev_scan.h"
#include "dev/session/dev_events.h"
#include "dev/session/dev_maintenance.h"
#include "os/core/os_costime.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_cossync.h"
#include "os/core/threads/os_costhread.h"

class CDatabase;
class CDev;
class CDevData;
class CDevDevice;
class CDevImageEnd;
class CDevZiriv;
class CDriver;
class CImgQueue;
class COsSocket;
class COsUsb;
class COsXmlTask;
struct DeviceLog;
struct ProcessImageData;

struct DevImplPod {
    // Given to the constructor; not owned.
    CDatabase* database = nullptr;
    CDev* dev = nullptr;
    CDriver* driver = nullptr;             // null for a device object without a session
    DevCallback statuscallback = nullptr;  // the session's: an empty feeder hands over to the flatbed

    // Made by the interface open, null before it and after one without modules.
    CDevDevice* devdevice = nullptr;
    CDevZiriv* zirivactive[kDevModuleSlots] = {};  // one of the two below: the one in use
    CDevZiriv* ziriv[kDevModuleSlots] = {};
    CDevZiriv* zirivdrvlet[kDevModuleSlots] = {};
    CImgQueue* imgqueue = nullptr;
    CImgQueue* userinputqueue = nullptr;  // messages for the scanner's module, sent by the scan thread
    CDevImageEnd* devimageend = nullptr;
    COsXmlTask* inquirytask = nullptr;  // holds the report inquiry
    COsUsb* usb = nullptr;              // registers a flatbed without modules

    EDEVDRIVER drivertype = DEV_DRIVER_APPLICATION;
    // What the interface open loaded (0 none, 3 all), then the slot of the latest scan.
    std::atomic<EDBID_FIRMWARE> firmwarecurrent{kDevNoModule};
    EDBID_FIRMWARE firmwaresetup = kDevNoModule;  // of the set-up exchange under way, none between two
    std::atomic<bool> updatemeters{false};
    std::atomic<EDEVSTS> callbackstatus{DEV_STS_SUCCESS};  // the first refusal of a value
    CDbDatum* unread = nullptr;                            // when reading this one was refused
    DevSharedText<512> lasterror;

    std::atomic<DevMessageProc> messageproc{nullptr};
    std::atomic<DevCallback> pnpchange{nullptr};
    std::atomic<void*> pnpchangeuser{nullptr};

    // The device's data files, and the thread of their bridge.
    CDevData* devdata = nullptr;
    bool devdataborrowed = false;
    CDevData** devdataout = nullptr;
    COsThread* devdatathread = nullptr;
    COsSocket* devdatasocket = nullptr;

    DevEvents events;
    DevResource resource;
    DevCalibration calibration;
    DevDiagnostic diagnostic;
    EDBID_FIRMWARE download = kDevNoModule;  // who waits for new firmware
    std::map<EDBID, EDBID_FIRMWARE> meters;  // whose value the database has
    DevScan scan;
    DevSaveLog savelog;
    DbSnapshot beforelearning;  // of a dropout
};

// The front end's thread, the scan's threads and those of the scanner's modules meet here. What several of them use is
// atomic or under a lock that its group of fields names; the rest belongs to the thread of the front end's commands.
class CDevImpl {
public:
    CDevImpl(CDatabase* database, CDev* dev, CDriver* driver, DevCallback statuscallback, CDevData* data,
             CDevData** dataout);
    ~CDevImpl();
    CDevImpl(const CDevImpl&) = delete;
    CDevImpl& operator=(const CDevImpl&) = delete;

    // ---- Opening: dev_cdevimpl_open.cpp, dev_cdevimpl_session.cpp ----

    EDEVSTS InterfaceOpen(EDEVDRIVER driver, CDev* dev);
    void InterfaceClose();
    EDEVSTS ConfigureDevZiriv(EDBID_FIRMWARE firmware);
    // The image-processing host that serves a role for a slot; may be null.
    CDevZiriv* UseZiriv(EDEVZIRIV role, EDBID_FIRMWARE firmware);
    EDEVSTS ZirivInterfaceOpen();
    EDEVSTS ZirivRestart();
    void GiveUpProcessing(int waited);
    void DropFlatbed();  // the model then counts as one without a flatbed

    EDEVSTS SessionBegin(DevMessageProc messageproc, bool calledback, COsThread* thread);
    EDEVSTS ZirivSessionBegin();
    EDEVSTS CompleteOpen(bool calledback);
    static EOSSTS CompleteOpenCallback(void* devimpl);
    void MessageRelay(EDBID_FIRMWARE firmware);
    void SessionBounce();
    void NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online);
    void NotifyDeviceStatusDeviceOnline(bool online);
    EDEVSTS RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user);

    // ---- Small things: dev_cdevimpl.cpp ----

    static const char* GetLexiconStatus(EDEVSTS status);
    int GetDeviceStatus();
    bool IsOnline();  // the scanner; not whether a flatbed accessory beside it is, too
    bool IsGone(EDBID_FIRMWARE firmware);
    EDEVSTS GetDeviceStatusCallback();
    void SetDeviceStatusCallback(EDEVSTS status);
    void SetLastErrorText(const char* text);
    const char* GetLastErrorText();
    bool SetUpdateMeters(bool update);
    void AllowNotifyImageAvailable(bool allow);
    void MessageProc(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons);
    EOSSTS RegisterPnpchangeProc(DevCallback callback, void* user);
    void PnpChange(const char* text);
    EOSSTS UnpackScanHistory(const char* file, const char* out, OsTimeRecord* since);
    EDEVSTS SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* text);
    EDEVSTS SetOcpButtons(const char* text);
    EDEVSTS Sortappconfig(const char* text);
    int GetOcpButton();
    bool HasFeeder();
    bool HasFlatbed();  // with a module of its own, which hasn't failed

    // ---- The scanner's locks and its settings: dev_cdevimpl_resource.cpp, dev_cdevimpl_setup.cpp ----

    EDEVSTS ResourceLock(bool flatbedonly);
    void ResourceUnlock(bool flatbedonly);
    bool ResourceRemainLocked(bool remain);
    void ResourceKeep();
    void ResourceKeepNoLonger();
    EDEVSTS ResourceBegin(bool keeplocked);
    void ResourceEnd();
    EDEVSTS SetupBegin(bool setupscan);
    void SetupEnd(bool cancel);
    EDEVSTS SetAttributes(bool settingsonly, bool flatbed);
    // Send the database's settings task to the slot that the current settings scan from.
    EDBID_FIRMWARE GetSettingsSlot();
    const char* ScannerEntry();
    const char* ZuvOrare();
    static EOSSTS ScannerEntryCallbackFriend(void* devimpl);
    static EOSSTS ZuvOrareCallbackFriend(void* devimpl);

    // ---- Driver events: dev_cdevimpl_event.cpp ----

    EOSSTS SetDriverEvent(EDEVEVENT event, const char* text, EDBID_FIRMWARE firmware, const char* name);
    EDEVSTS GetDriverEvent(COsXmlTask* task);
    const char* GetDriverEventName();
    void SkipSendingEvent(bool skip);
    // Called by the scanner's modules with a document.
    static EOSSTS CallBackButtonEventAdf(void* document);
    static EOSSTS CallBackButtonEventFlatbed(void* document);
    static EOSSTS CallBackImageAvailable(void* document);

    // ---- Report inquiry and dropout colours: dev_cdevimpl_inquiry.cpp, dev_cdevimpl_ecdo.cpp ----

    void CreateReportInquiry();
    int AddReportInquiryEnum(EDBCONFIGTARGET target, const char* name, const char* id);
    const char* GetReportInquiry();
    EDEVSTS GetEcdo();
    EDEVSTS ParseEcdo(const char* reply, DbEcdoHeader* list, DbEcdoCustomHeader* customlist);
    static bool ItemExistsInEcdoList(const char* name, const DbEcdoHeader* list);
    static bool ItemExistsInEcdoCustomList(const char* name, const DbEcdoCustomHeader* list);
    EDEVSTS EcdoCustomBegin();
    EDEVSTS EcdoCustomEnd();

    // ---- Scan: dev_cdevimpl_scan*.cpp ----

    EDEVSTS ScanBegin();
    EDEVSTS ScanRequestStop(EDEVSTOPACTION action);
    void ScanEnd();
    EOSSTS ScanThreadSetCommand(EOSTHREADCMD command);
    void ScanThreadSetEvent(bool scaneventtoo);
    static void* OsThreadProcScanThread(void* thread);
    void ScanThread();
    bool DiscardBlankImage(const char* report);
    EDEVSTS EjectParkedSheet();

    // Counters and statistics
    int DeviceGetImageCount();
    void DeviceSetImageCount(int count);
    int DeviceGetPageCount();
    void DeviceSetPageCount(int count);
    int DeviceGetPageImageCount();
    void DeviceSetPageImageCount(int count);
    int DeviceGetPageSideCount();
    void DeviceSetPageSideCount(int count);
    int ZirivGetImageCount();
    void ZirivSetImageCount(int count);
    int ZirivGetPageCount();
    void ZirivSetPageCount(int count);
    int ZirivGetPageImageCount();
    void ZirivSetPageImageCount(int count);
    int ZirivGetPageSideCount();
    void ZirivSetPageSideCount(int count);
    int GetPrinterIndex();
    void SetPrinterIndex(int index);
    void SetPrinterIndex();  // into the database
    void SetStampCount(int count);
    int ImageCountCalculate();
    int ScanImageCountRemaining();
    int ScanGetOutputImageCount();
    void StatisticsStart();
    void StatisticsUpdate(const char* report, int imagecount, int sidecount, int pagecount);
    void ScanStatisticsReset();
    int ScanStatisticsGetImageCountFromZero();
    const char* ScanStatisticsGetPageCount();
    const char* ScanStatisticsGetSheetCount();
    bool ScanIsDiscardBlankImage();
    bool ScanIsScanning();
    bool ScanNeeds(EDBID_FIRMWARE firmware);
    void ScanRegisterFirstImageCallback(DevCallback callback, void* user);
    void ScanRegisterImageAvailableCallback(DevCallback callback, void* user);
    void ScanThreadImageAvailable();
    int ScanGetCurrentFeederLoaded(bool scanning);  // a value of DB_ID_FEEDERLOADED. scanning: a scan runs or is about to
    int ScanIsFeederLoaded(bool force);

    // Output
    EDEVSTS GetOutput(char* report, int size, int* imagecount, int* pagecount, int* pageimagecount);
    EDEVSTS ImageEnd(const char* text, bool internal);
    void SaveImage(const char* report);
    EDEVSTS UserInput(const char* text);
    EDEVSTS ImageQueuePush(bool push, EDEVSTS status, const char* text);
    static int GetCacheFromFilename(const char* filename);  // an EDEVPRODUCER: the name's folder tells

    // Image processing on threads of its own
    EDEVSTS ProcessImageInit();
    EDEVSTS ProcessImagePrimary(COsThread* scanthread, ProcessImageData* item, bool chained);
    EDEVSTS ProcessImageSecondary(COsThread* scanthread, ProcessImageData* item);
    void ProcessImageCleanup();

    // ---- Values that live in the scanner: dev_cdevimpl_values.cpp ----

    EDEVSTS GetConfig(EDBID_FIRMWARE firmware, EDBID id);
    EDEVSTS AskSerialNumber(EDBID_FIRMWARE firmware);  // into the model configuration
    EDEVSTS ClearMeters();
    EDEVSTS GetCartridgeDetected();
    EDEVSTS SetSortingFeature(EDB_SORTER_FEATURE feature, const char* text);
    EDEVSTS SetConsumableMeter(const char* text);
    EDEVSTS ResetConsumableMeter(const char* text);
    EDEVSTS GetConsumableMeters(char** text);

    // Called by the database before such a value is read and after it was set.
    using ValueCallback = EOSSTS(DbCallbackBlock*);
    static ValueCallback CallBackBackgroundFront, CallBackBackgroundRear, CallBackElevator, CallBackCoolingFan,
        CallBackFeederClutch, CallBackFrontLamps, CallBackRearLamps, CallBackRearExit, CallBackTransportMotor, CallBackTray,
        CallBackFlatbed;
    static ValueCallback CallBackEnergyStar, CallBackPowerOffTimeout, CallBackPowerOffTimeoutEnabled, CallBackFeederLoaded,
        CallBackTimeDate, CallBackTimeDateUtc, CallBackSetDeviceOnline, CallBackEcdo, CallBackPaperSource,
        CallBackSetSerialNumber, CallBackGetSerialNumber, CallBackGetImageAddressScanner;
    static ValueCallback CallBackGetMagnificationFrontX, CallBackSetMagnificationFrontX, CallBackGetMagnificationFrontY,
        CallBackSetMagnificationFrontY, CallBackGetMagnificationRearX, CallBackSetMagnificationRearX,
        CallBackGetMagnificationRearY, CallBackSetMagnificationRearY;
    static ValueCallback CallBackGetMeterLampFront, CallBackSetMeterLampFront, CallBackGetMeterLampRear,
        CallBackSetMeterLampRear, CallBackGetMeterPageCount, CallBackSetMeterPageCount, CallBackGetMeterPower,
        CallBackSetMeterPower, CallBackGetMeterTransport, CallBackSetMeterTransport, CallBackGetMeterTray,
        CallBackSetMeterTray, CallBackGetMeterFirstScan, CallBackSetMeterFirstScan, CallBackGetMeterRearExit,
        CallBackSetMeterRearExit;
    static ValueCallback CallBackSetIndexingDocument, CallBackGetIndexingDocument, CallBackSetIndexingSheet,
        CallBackGetIndexingSheet;

    // ---- Calibration and diagnostics: dev_cdevimpl_calibrate.cpp, dev_cdevimpl_diagnostic.cpp ----

    EDEVSTS CalibrateBegin();
    EDEVSTS CalibrateRun();
    EDEVSTS CalibrateReset();
    EDEVSTS CalibrateEnd();
    void CalibrateStopWaiting();
    EDEVSTS GetCalibrateStatus();
    bool IsCalibrating();
    void SetCalibrateStatus(EDEVSTS status);
    static void* OsThreadProcCalibrate(void* thread);
    void CalibrateRunThread();
    void CalibrateFinish(EDEVSTS outcome);
    EDEVSTS DiagnosticBegin(bool quiet);
    EDEVSTS DiagnosticRun(const char* type, const char* value);
    EDEVSTS DiagnosticGetInputResult(DeviceLog* log);
    EDEVSTS DiagnosticEnd();
    static void* OsThreadProcDiagnostic(void* thread);
    void DiagnosticRunCycle();
    void DiagnosticRunCycle(EDBID id, int* last, long long* deadline, int period);

    // ---- Reset, download and pass-through: dev_cdevimpl_service.cpp ----

    EDEVSTS ResetScanner();
    EDEVSTS DownloadBegin(const char* file, unsigned size);
    EDEVSTS DownloadRun();
    EDEVSTS DownloadEnd();
    void EndMaintenance();
    const char* ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task);
    const char* ZuvOrare(EDBID_FIRMWARE firmware, COsXmlTask* task);
    const char* PassThroughZiriv(const char* text);
    EDEVSTS Appinput(const char* text);
    void DevDataCommGetSocketInfo(const char** address, const char** port);

    // ---- Logs: dev_cdevimpl_log.cpp ----

    EDEVSTS GetVersionInfo(DeviceLog* log, bool);
    EDEVSTS GetLog(DeviceLog* log, bool);
    EDEVSTS ClearLog(const char* name);
    EDEVSTS SaveLog(const char* file, const char* text, bool saveimages);
    bool SaveLogProgress(const char* action, COsXmlTask* task, const char* file, const char* text, bool saveimages);

    DevImplPod* m_pod = nullptr;

private:
    static int GetDriverState();  // an EDRVSTATE, or 9 after the session's end

    // The hosts in use that have image processing or a drvlet. Null: this slot needs none, or there is no flatbed.
    struct ZirivSlots {
        CDevZiriv* adf;
        CDevZiriv* flatbed;
    };
    ZirivSlots GetZirivSlots();

    // Steps of the interface open
    bool CreateHosts(CDev* dev);
    void CreateSessionObjects();
    void StartDataThread();
    EDEVSTS OpenModules();
    EDEVSTS OpenDriverEvent();

    // Steps of the session begin and the complete open
    EDEVSTS TakeScanner();
    EDEVSTS BeginSessions();
    EDEVSTS BeginBothSessions();
    EDEVSTS RegisterInPnpList();
    bool RegisterModuleCallbacks();
    void ConnectValues();
    void ChooseProfile();
    void UpdateScanner();

    bool DecideFlatbedState();
    EDEVSTS SendAttributes(EDBID_FIRMWARE slot, CDevZiriv* ziriv, bool setupscan);

    void LockFlatbedWithFeeder(EDEVEVENT event, EDBID_FIRMWARE firmware);
    bool TakeDriverEvents(std::vector<DevEventSlot>& list);
    bool IsImageAvailableKnown();

    EDEVSTS DiagnosticSend(EDEVSTS (CDevDevice::*command)(EDBID_FIRMWARE));

    bool QueryEcdo(EDBID_FIRMWARE firmware, COsXmlTask* task, DbEcdoHeader* list, DbEcdoCustomHeader* customlist);
};
