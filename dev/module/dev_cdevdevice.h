#pragma once
// The host of the scanner's modules: loads them, sends each command as a task document, and reads the reply into the
// capability database. Slot 1 is the feeder scanner, slot 2 a flatbed accessory.
//
// Every command answers the status of the module's reply; a slot without a module answers DEV_STS_FAIL. Load and Unload run
// while nobody else uses the host. Between them every thread may send commands, and it is the module that orders them.

#include <atomic>
#include <mutex>

#include "db/sorting/db_cdbsorter.h"
#include "dev/dev_types.h"
#include "dev/module/replies/dp_cdispatch.h"

class CDev;
class CDevData;
class COsFile;
class COsXmlTask;
struct DeviceLog;

class CDevDevice {
public:
    CDevDevice(CDatabase* database, CDev* device);  // both outlive the host
    ~CDevDevice();                                  // sends nothing: Unload comes first
    CDevDevice(const CDevDevice&) = delete;
    CDevDevice& operator=(const CDevDevice&) = delete;

    // The module libraries. The flag refuses a library that this process already has.
    EDEVSTS Load(EDBID_FIRMWARE firmware, bool refuseloaded);
    void Unload(EDBID_FIRMWARE firmware, CDevData* data);

    // One call of a module, and the reading of its reply. The reply is the module's and holds until its next call on
    // the same thread. The context may be the database, a DeviceLog or null.
    const char* ScannerEntry(EDBID_FIRMWARE firmware, COsXmlTask* task, int unused = 0);
    EDEVSTS Dispatch(const char* reply, const DpContext& context, bool interfaceopen, EDBID_FIRMWARE firmware);
    // Whether the calling thread is reading a reply of any host: what it changes came from the scanner, and isn't sent back.
    static bool IsDispatching();
    EDEVSTS RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user);
    EDEVSTS MessageRelay(EDBID_FIRMWARE firmware, const char* text);
    void MessageProc(EDEVDLG dialog, EDEVMSG message, char* text, int number);

    // State
    void SetDeviceStatus(EDBID_FIRMWARE firmware, int online);  // 1 online, 0 offline
    int GetDeviceStatus();  // kDevAllOnline or kDevNotAllOnline: of the scanner, whatever a flatbed accessory beside it does
    // Whether that device was there and is offline now, or given up.
    bool IsGone(EDBID_FIRMWARE firmware) const { return m_connection[firmware] == Connection::Offline; }
    int GetFirmware();  // the loaded modules: 0 none, 1 feeder, 2 flatbed, 3 both
    void WIAMode(EDEVWIAMODE mode);
    int GetLampWarmupTimeout();             // milliseconds; -1000 when the scanner didn't say
    bool SetAllowResourceLock(bool allow);  // the former value
    CDatabase* GetDatabase();
    CDev* GetDevice();

    // Interface and session
    EDEVSTS InterfaceOpen(EDBID_FIRMWARE firmware, bool usesziriv);
    void InterfaceClose(EDBID_FIRMWARE firmware);
    EDEVSTS SessionBegin(DevMessageProc messageproc, EDBID_FIRMWARE firmware, DevCallback opencomplete, void* user);
    EDEVSTS CompleteOpen(bool callback, EDBID_FIRMWARE firmware);
    void SessionEnd(EDBID_FIRMWARE firmware, CDevData* data);
    void SessionBounce();
    EDEVSTS NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online);

    // The accessory's part of a command that goes to both devices; send answers the module's status. The feeder works
    // without the flatbed: one that is away isn't asked, and "disconnected" says the same before its module has told.
    template <class Send>
    EDEVSTS SendToFlatbedToo(Send send)
    {
        if (!IsLoaded(kDevFlatbed) || (IsLoaded(kDevAdf) && IsGone(kDevFlatbed)))
            return DEV_STS_SUCCESS;
        const EDEVSTS status = send();
        return status == DEV_STS_DISCONNECTED && IsLoaded(kDevAdf) ? DEV_STS_SUCCESS : status;
    }

    // The scanner's locks
    EDEVSTS ResourceBegin(bool keeplocked);
    void ResourceEnd();
    bool IsResourceBegun() const { return m_resourcebegun; }
    EDEVSTS ResourceLock(bool flatbedonly);
    void ResourceUnlock(bool flatbedonly);

    // Set-up and scan
    EDEVSTS SetupBegin(EDBID_FIRMWARE firmware, bool setupscan);
    EDEVSTS SetupEnd(EDBID_FIRMWARE firmware, bool cancel);
    EDEVSTS ScanBegin(EDBID_FIRMWARE firmware, int imagebuffercount, bool notificationonly);
    EDEVSTS ScanRequestStop(EDBID_FIRMWARE firmware);
    EDEVSTS ScanEnd(EDBID_FIRMWARE firmware, bool force, bool ignorereply);
    // report: room for COsMem::ReportimageSize() bytes; receives what the reply holds.
    EDEVSTS GetOutput(EDBID_FIRMWARE firmware, char* report);
    EDEVSTS ImageEnd(EDBID_FIRMWARE firmware, const char* filename);
    EDEVSTS ImageEnd(EDBID_FIRMWARE firmware, unsigned char* image);  // in a tracked block of shared memory
    int IsFeederLoaded();                                             // a value of DB_ID_FEEDERLOADED: 2 paper, 1 none
    bool IsPaperDetected();  // the same from the scanner alone, for a thread that mustn't touch the settings

    // Single settings and meters. devicetype: "adf", "flatbedviaadf", ...
    EDEVSTS GetConfig(EDBID_FIRMWARE firmware, COsXmlTask* task);
    EDEVSTS GetConfig(EDBID_FIRMWARE firmware, EDBID id);
    EDEVSTS SetConfig(EDBID_FIRMWARE firmware, EDBID id);
    EDEVSTS GetMeter(EDBID_FIRMWARE firmware, const char* devicetype);
    EDEVSTS SetMeter(EDBID_FIRMWARE firmware, EDBID id, const char* devicetype);
    EDEVSTS SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* devicetype);
    EDEVSTS GetSerialNumber(EDBID_FIRMWARE firmware, const char* devicetype);
    EDEVSTS SetSerialNumber(EDBID_FIRMWARE firmware, const char* devicetype);
    EDEVSTS SetConsumableMeter(const char* text);
    EDEVSTS ResetConsumableMeter(const char* text);
    EDEVSTS GetConsumableMeters(char** text);  // released by the caller
    EDEVSTS GetCartridgeDetected();
    EDEVSTS SetOcpButtons(const char* text);
    EDEVSTS GetOcpButton(EDBID_FIRMWARE firmware);
    EDEVSTS Sortappconfig(const char* text);
    EDEVSTS SetSortingFeature(EDB_SORTER_FEATURE feature, const char* text);
    EDEVSTS Appinput(const char* text);

    // Maintenance
    EDEVSTS CalibrateBegin();
    EDEVSTS CalibrateRun();
    EDEVSTS CalibrateReset();
    EDEVSTS CalibrateEnd();
    EDEVSTS DiagnosticBegin(EDBID_FIRMWARE firmware);
    EDEVSTS DiagnosticRun(EDBID id, int value);
    EDEVSTS DiagnosticRun(EDBID_FIRMWARE firmware, EDBID id);
    EDEVSTS DiagnosticRun(const char* name, const char* value, DeviceLog* log);
    EDEVSTS DiagnosticEnd(EDBID_FIRMWARE firmware);
    EDEVSTS DownloadBegin(EDBID_FIRMWARE firmware, char* file, unsigned int size);
    EDEVSTS DownloadRun(EDBID_FIRMWARE firmware);
    EDEVSTS DownloadEnd(EDBID_FIRMWARE firmware);
    EDEVSTS GetLog(DeviceLog* log);
    EDEVSTS GetDebugLog(DeviceLog* log);
    EDEVSTS ClearLog(const char* logtype);
    EDEVSTS EolReset(EDBID_FIRMWARE firmware);

    // Given to the modules, which call them from threads of their own with a document.
    static EOSSTS CallBackSetDeviceStatusAdf(void* document);
    static EOSSTS CallBackSetDeviceStatusFlatbed(void* document);
    static EOSSTS CallBackPnpChange(void* document);
    static EOSSTS CompleteOpenCallbackAdf(void* host);
    static EOSSTS CompleteOpenCallbackFlatbed(void* host);

private:
    using Entry = char* (*)(char*);

    bool IsLoaded(EDBID_FIRMWARE firmware) const { return m_entry[firmware].load() != nullptr; }
    // The scanner itself: the feeder's module, or the flatbed's where there is no feeder.
    EDBID_FIRMWARE MainSlot() const { return IsLoaded(kDevAdf) || !IsLoaded(kDevFlatbed) ? kDevAdf : kDevFlatbed; }
    void WaitForFlatbed();
    bool IsEachInquired() const;
    EDBID_FIRMWARE CalibratedSlot();
    EDEVSTS InquireModule(EDBID_FIRMWARE slot);
    EDEVSTS LearnModule(EDBID_FIRMWARE slot);
    // Restarts one of the kept tasks with a command, and sends a finished one.
    void StartCommand(COsXmlTask* task, const char* command);
    const char* SendCommand(COsXmlTask* task, const char* command, EDBID_FIRMWARE firmware);
    EDEVSTS AskPart(EDBID_FIRMWARE firmware, const char* question, const char* devicetype);
    EDEVSTS SendText(const char* command, const char* inner, const char* text);
    EDEVSTS SendValue(EDBID_FIRMWARE firmware, EDBID id, const char* command, const char* devicetype);
    EDEVSTS DiagnosticSend(EDBID_FIRMWARE firmware, const char* type, const char* value, const DpContext& context);
    const char* DiagnosticRunUnsupported(DeviceLog* log);
    void UnpackScannerTrace();

    CDatabase* m_database = nullptr;
    CDev* m_device = nullptr;
    COsXmlTask* m_opentask = nullptr;      // interface open and close, diagnostics
    COsXmlTask* m_outputtask = nullptr;    // the scan thread's
    COsXmlTask* m_imageendtask = nullptr;  // under m_imageendlock
    COsXmlTask* m_resourcetask = nullptr;  // under m_resourcelock
    CDispatch* m_dispatch = nullptr;       // under m_dispatchlock
    COsFile* m_library[kDevModuleSlots] = {};
    std::atomic<Entry> m_entry[kDevModuleSlots] = {};
    std::atomic<int> m_taskid{0};
    std::atomic<DevMessageProc> m_messageproc{nullptr};
    DevCallback m_opencomplete = nullptr;
    void* m_opencompleteuser = nullptr;
    EDEVWIAMODE m_wiamode = DEV_WIAMODE_NONE;

    // What each device was last known to be
    enum class Connection { Untold, Offline, Online };
    std::atomic<Connection> m_connection[kDevModuleSlots] = {};

    // How far each module's session has come. A begin that follows a refused one goes on from there.
    enum class Stage { None, Incomplete, Begun, Inquired };
    std::atomic<Stage> m_stage[kDevModuleSlots] = {};
    bool m_inquiriesmerged = false;
    std::atomic<bool> m_resourcebegun{false};
    bool m_flatbedlocked = false;  // alone, when a device came back to a scanner that is held; under m_resourcelock
    std::atomic<bool> m_allowresourcelock{false};
    std::atomic<EDBID_FIRMWARE> m_calibrated{kDevNoModule};  // whose calibration was begun
    std::atomic<bool> m_scanbegun{false};
    std::atomic<bool> m_scanning{false};
    std::atomic<bool> m_scanstopped{false};

    // Each is held while a module answers, so they sleep.
    std::recursive_mutex m_dispatchlock;
    std::mutex m_diagnosticlock;
    std::mutex m_completeopenlock;
    std::mutex m_resourcelock;
    std::mutex m_imageendlock;
};
