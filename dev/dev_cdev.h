#pragma once
// The device of a driver session: the single entry into the scanner's modules, the scan and its images.

#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_types.h"

class CDatabase;
class CDevData;
class CDevImpl;
class CDriver;
class COsXmlTask;
struct DeviceLog;
struct OsTimeRecord;

class CDev {
public:
    // driver: null for a device object without a session. data: an existing data object to borrow, or null.
    // dataout: where the data object in use is reported, or null.
    CDev(CDatabase* database, CDriver* driver, DevCallback statuscallback, CDevData* data, CDevData** dataout);
    ~CDev();
    CDev(const CDev&) = delete;
    CDev& operator=(const CDev&) = delete;

    // Opening and the scanner's locks
    EDEVSTS InterfaceOpen(EDEVDRIVER driver);
    void InterfaceClose();
    EDEVSTS SessionBegin(DevMessageProc messageproc);
    void SessionBounce();
    EDEVSTS ResourceBegin(bool flag);
    void ResourceEnd();
    EDEVSTS ResourceLock();
    void ResourceUnlock();
    void NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online);
    void NotifyDeviceStatusDeviceOnline(bool online);
    EDEVSTS RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user);

    // Status and texts
    const char* GetLexiconStatus(EDEVSTS status);
    int GetDeviceStatus();  // kDevAllOnline or kDevNotAllOnline
    EDEVSTS GetDeviceStatusCallback();  // of the latest value that the scanner was asked for or handed
    void SetDeviceStatusCallback(EDEVSTS status);
    void SetLastErrorText(const char* text);
    const char* GetLastErrorText();
    void MessageProc(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons);
    EOSSTS RegisterPnpchangeProc(DevCallback callback, void* user);
    void PnpChange(const char* text);
    const char* GetReportInquiry();
    EDEVSTS SetDriverEvent(EDEVEVENT event, const char* text, EDBID_FIRMWARE firmware);
    EDEVSTS GetDriverEvent(COsXmlTask* task);
    const char* GetDriverEventName();
    void SkipSendingEvent(bool skip);
    void AllowNotifyImageAvailable(bool allow);

    // Scanning
    EDEVSTS SetupBegin(bool flag);
    void SetupEnd(bool flag);
    EDEVSTS SetAttributes(bool preview, bool again);
    EDEVSTS ScanBegin();
    void ScanEnd();
    EDEVSTS ScanRequestStop(EDEVSTOPACTION action);
    bool ScanIsScanning();
    bool ScanIsFlatbedNext();  // the feeder was empty, and the flatbed was allowed, too
    EDEVSTS GetOutput(char* report, int size, int* count1, int* count2, int* count3);
    EDEVSTS ImageEnd(const char* file);
    EDEVSTS UserInput(const char* text);
    EDEVSTS ImageQueuePush(bool adf, EDEVSTS status, const char* text);
    void ScanStatisticsReset();
    const char* ScanStatisticsGetSheetCount();
    const char* ScanStatisticsGetPageCount();
    int ScanStatisticsGetImageCountFromZero();
    int ScanImageCountRemaining();
    int GetOutputImageCount();
    EOSSTS RegisterFirstImageCallback(DevCallback callback, void* user);
    bool IsDiscardBlankImage();

    // The scanner's services
    bool SetUpdateMeters(bool update);  // the former value
    EDEVSTS SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* text);
    EDEVSTS SetOcpButtons(const char* text);
    EDEVSTS Sortappconfig(const char* text);
    EDEVSTS SetSortingFeature(EDB_SORTER_FEATURE feature, const char* text);
    EDEVSTS SetConsumableMeter(const char* text);
    EDEVSTS ResetConsumableMeter(const char* text);
    EDEVSTS GetConsumableMeters(char** text);  // released by the caller
    EDEVSTS GetCartridgeDetected();
    EDEVSTS EcdoCustomBegin();
    EDEVSTS EcdoCustomEnd();
    EDEVSTS CalibrateBegin();
    EDEVSTS CalibrateRun();
    EDEVSTS CalibrateReset();
    EDEVSTS CalibrateEnd();
    EDEVSTS GetCalibrateStatus();
    void SetCalibrateStatus(EDEVSTS status);
    EDEVSTS GetConfig(EDBID_FIRMWARE firmware, EDBID id);
    EDEVSTS DiagnosticBegin(bool flag);
    EDEVSTS DiagnosticRun(const char* name, const char* value);
    EDEVSTS DiagnosticGetInputResult(DeviceLog* log);
    EDEVSTS DiagnosticEnd();
    EDEVSTS ResetScanner();
    EDEVSTS DownloadBegin(const char* file, unsigned size);
    EDEVSTS DownloadRun();
    EDEVSTS DownloadEnd();
    const char* ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task);
    const char* ZuvOrare(EDBID_FIRMWARE firmware, COsXmlTask* task);
    const char* PassThroughZiriv(const char* text);
    EDEVSTS Appinput(const char* text);

    // Device data
    EOSSTS UnpackScanHistory(const char* file, const char* out, OsTimeRecord* since);
    void DevDataCommGetSocketInfo(const char** address, const char** port);
    EDEVSTS GetVersionInfo(DeviceLog* log, bool flag);
    EDEVSTS GetLog(DeviceLog* log, bool flag);
    EDEVSTS ClearLog(const char* name);
    EDEVSTS SaveLog(const char* file, const char* text, bool saveimages, bool flag1, const char* text2, bool flag2,
                    bool flag3);
    bool SaveLogProgress(const char* action, COsXmlTask* task, const char* file, const char* text, bool saveimages,
                         bool flag1, const char* text2, bool flag2, bool flag3);

private:
    CDevImpl* m_pdevimpl;
};
