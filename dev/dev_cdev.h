#pragma once
// The device of a driver session: the single entry into the scanner's modules, the scan and its images.
//
// The driver calls for one command at a time. These may be called beside it, from any thread: events, messages and the last
// error, GetDeviceStatus, ScanIsScanning and ScanRequestStop. Texts that are returned stay the device's; the reply of a
// module or of image processing holds until the same thread's next call.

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
    // database and driver stay their owners', and must outlive the device. driver: null for a device object without a
    // session. data: an existing data object to borrow, or null. dataout: where the data object in use is reported, or null.
    CDev(CDatabase* database, CDriver* driver, DevCallback statuscallback, CDevData* data, CDevData** dataout);
    ~CDev();
    CDev(const CDev&) = delete;
    CDev& operator=(const CDev&) = delete;

    // Opening and the scanner's locks
    EDEVSTS InterfaceOpen(EDEVDRIVER driver);
    void InterfaceClose();
    EDEVSTS SessionBegin(DevMessageProc messageproc);
    void SessionBounce();
    EDEVSTS ResourceBegin(bool keeplocked);  // also while the scanner is disconnected
    void ResourceEnd();
    EDEVSTS ResourceLock();
    void ResourceUnlock();
    void NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online);
    void NotifyDeviceStatusDeviceOnline(bool online);
    EDEVSTS RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user);

    // Status and texts
    const char* GetLexiconStatus(EDEVSTS status);
    int GetDeviceStatus();                 // the scanner's: kDevAllOnline or kDevNotAllOnline
    bool IsGone(EDBID_FIRMWARE firmware);  // that device, also a flatbed accessory, was there and isn't now
    EDEVSTS GetDeviceStatusCallback();     // of the latest value that the scanner was asked for or handed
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
    EDEVSTS SetupBegin(bool setupscan);
    void SetupEnd(bool cancel);
    EDEVSTS SetAttributes(bool settingsonly, bool flatbed);  // sends the settings; settingsonly: for no scan
    EDEVSTS ScanBegin();
    void ScanEnd();
    void ScanForgetStop();  // before each scan's set-up: whoever stops feeding from then on means that scan
    EDEVSTS ScanRequestStop(EDEVSTOPACTION action);
    // From any thread: image processing that has owed an answer for so many milliseconds is given up, which ends the call
    // that waits for it. The next scan starts it again.
    void GiveUpProcessing(int waited);
    bool ScanIsScanning();
    bool ScanNeeds(EDBID_FIRMWARE firmware);  // a scan runs that can't go on without that device
    bool ScanIsFlatbedNext();                 // the feeder was empty, and the flatbed was allowed, too
    EDEVSTS GetOutput(char* report, int size, int* imagecount, int* pagecount, int* pageimagecount);
    EDEVSTS ImageEnd(const char* file);
    EDEVSTS UserInput(const char* text);
    EDEVSTS ImageQueuePush(bool push, EDEVSTS status, const char* text);  // false: the image of that text is done with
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
    EDEVSTS SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* devicetype);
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
    void CalibrateStopWaiting();   // from any thread: nobody waits for paper or for the lamps any more
    EDEVSTS GetCalibrateStatus();  // busy also when the scanner refused the begin
    bool IsCalibrating();
    void SetCalibrateStatus(EDEVSTS status);
    EDEVSTS GetConfig(EDBID_FIRMWARE firmware, EDBID id);
    EDEVSTS DiagnosticBegin(bool quiet);  // quiet: parts aren't moved by their settings
    EDEVSTS DiagnosticRun(const char* name, const char* value);
    EDEVSTS DiagnosticGetInputResult(DeviceLog* log);
    EDEVSTS DiagnosticEnd();
    EDEVSTS ResetScanner();
    EDEVSTS DownloadBegin(const char* file, unsigned size);
    EDEVSTS DownloadRun();
    EDEVSTS DownloadEnd();
    void EndMaintenance();  // a calibration, diagnostics and a download that were begun and not ended
    bool KnowsMeter(EDBID_FIRMWARE firmware, EDBID id);  // the database has that device's value
    const char* ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task);
    const char* ZuvOrare(EDBID_FIRMWARE firmware, COsXmlTask* task);
    const char* PassThroughZiriv(const char* text);
    EDEVSTS Appinput(const char* text);

    // Device data
    EOSSTS UnpackScanHistory(const char* file, const char* out, OsTimeRecord* since);
    void DevDataCommGetSocketInfo(const char** address, const char** port);
    // Arguments without a name have no effect.
    EDEVSTS GetVersionInfo(DeviceLog* log, bool);
    EDEVSTS GetLog(DeviceLog* log, bool);
    EDEVSTS ClearLog(const char* name);
    EDEVSTS SaveLog(const char* file, const char* text, bool saveimages);
    // action: begin, status or cancel. The task gets a report of how far the package is.
    bool SaveLogProgress(const char* action, COsXmlTask* task, const char* file, const char* text, bool saveimages);

private:
    CDevImpl* m_pdevimpl;
};
