#pragma once
// The transport to one scanner over USB or the network. The static members need no scanner: device configuration,
// reachability, and the service program that watches for scanners.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"
#include "os/net/os_cossocket.h"
#include "os/usb/os_usbfind.h"

class COsDeviceList;
class COsDnsResolver;
class COsFile;
class COsResource;

// The operations of Ioctl.
enum EOSUSBIOCTL : int32_t {
    OS_USBIOCTL_UNDEFINED = 0,
    OS_USBIOCTL_BULKIN = 1,
    OS_USBIOCTL_BULKOUT = 2,
    OS_USBIOCTL_CONTROL = 3,
    OS_USBIOCTL_IMAGEFRONT = 4,
    OS_USBIOCTL_IMAGEREAR = 5,
    OS_USBIOCTL_INTERRUPT = 6,
    OS_USBIOCTL_CANCELIOBULKIN = 7,
    OS_USBIOCTL_CANCELIOBULKOUT = 8,
    OS_USBIOCTL_CANCELIOCONTROL = 9,
    OS_USBIOCTL_CANCELIOIMAGEFRONT = 10,
    OS_USBIOCTL_CANCELIOIMAGEREAR = 11,
    OS_USBIOCTL_CANCELIOINTERRUPT = 12,
    OS_USBIOCTL_TIMEOUTBULKIN = 13,
    OS_USBIOCTL_TIMEOUTBULKOUT = 14,
    OS_USBIOCTL_TIMEOUTCONTROL = 15,
    OS_USBIOCTL_TIMEOUTIMAGEFRONT = 16,
    OS_USBIOCTL_TIMEOUTIMAGEREAR = 17,
    OS_USBIOCTL_TIMEOUTINTERRUPT = 18,
    OS_USBIOCTL_RESETALL = 19,
    OS_USBIOCTL_SCSIIN = 20,
    OS_USBIOCTL_SCSIOUT = 21,
    OS_USBIOCTL_RETRYBULKIN = 22,
    OS_USBIOCTL_RETRYBULKOUT = 23,
    OS_USBIOCTL_RETRYCONTROL = 24,
    OS_USBIOCTL_RETRYIMAGEFRONT = 25,
    OS_USBIOCTL_RETRYIMAGEREAR = 26,
    OS_USBIOCTL_RETRYINTERRUPT = 27,
    OS_USBIOCTL_GETCHUNKSIZEBULKIN = 28,
    OS_USBIOCTL_GETCHUNKSIZEBULKOUT = 29,
    OS_USBIOCTL_GETCHUNKSIZECONTROL = 30,
    OS_USBIOCTL_GETCHUNKSIZEIMAGEFRONT = 31,
    OS_USBIOCTL_GETCHUNKSIZEIMAGEREAR = 32,
    OS_USBIOCTL_GETCHUNKSIZEINTERRUPT = 33,
    OS_USBIOCTL_SCANBEGIN = 34,
    OS_USBIOCTL_DEVICEINFO = 39,
    OS_USBIOCTL_SETMINIMUMDATAXFER = 40,
    OS_USBIOCTL_BULKINVARIABLE = 41,
    OS_USBIOCTL_IMAGEFRONTVARIABLE = 42,
    OS_USBIOCTL_IMAGEREARVARIABLE = 43,
    OS_USBIOCTL_LOCKIN = 44,
    OS_USBIOCTL_LOCKOUT = 45,
    OS_USBIOCTL_MGRIN = 46,
    OS_USBIOCTL_MGROUT = 47,
    OS_USBIOCTL_CANCELIOLOCKIN = 48,
    OS_USBIOCTL_CANCELIOLOCKOUT = 49,
    OS_USBIOCTL_CANCELIOMGRIN = 50,
    OS_USBIOCTL_CANCELIOMGROUT = 51,
    OS_USBIOCTL_BULKOUTINTERRUPT = 52,
    OS_USBIOCTL_CANCELIOBULKOUTINTERRUPT = 53,
    OS_USBIOCTL_LAST = 54,
};

enum EOSUSBPIPE : int32_t {
    OS_USBPIPE_UNDEFINED = 0,
    OS_USBPIPE_BULKIN = 1,
    OS_USBPIPE_BULKOUT = 2,
    OS_USBPIPE_CONTROL = 3,
    OS_USBPIPE_IMAGEFRONT = 4,
    OS_USBPIPE_IMAGEREAR = 5,
    OS_USBPIPE_INTERRUPT = 6,
    OS_USBPIPE_BULKINTERRUPT = 7,
    OS_USBPIPE_LOCKIN = 8,
    OS_USBPIPE_LOCKOUT = 9,
    OS_USBPIPE_MGRIN = 10,
    OS_USBPIPE_MGROUT = 11,
    OS_USBPIPE_BULKOUTINTERRUPT = 12,
    OS_USBPIPE_LAST = 13,
};

enum EOSUSBPIPEFLAGS : int32_t {
    OS_USBPIPEFLAGS_UNDEFINED = 0,
    OS_USBPIPEFLAGS_PAUSE = 1,  // paused and resumed around its use
    OS_USBPIPEFLAGS_ALTERNATE = 2,
    OS_USBPIPEFLAGS_MONITORBUTTONEVENTS = 4,     // only for the button monitor
    OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS = 8,  // only for others
    OS_USBPIPEFLAGS_BULKINTERRUPT = 16,
    OS_USBPIPEFLAGS_REMOVEFROMWINDOWS = 32,
    OS_USBPIPEFLAGS_REMOVEFROMNET = 64,
    OS_USBPIPEFLAGS_OPENUSBRESET = 128,
    OS_USBPIPEFLAGS_WINDOWSSKIPRESET = 256,
    OS_USBPIPEFLAGS_LAST = 257,
};

enum EOSUSBMONITORMODE : int32_t {
    OS_USBMONITORMODE_NONE = 0,  // a plain transport
    OS_USBMONITORMODE_CLIENT = 1,
    OS_USBMONITORMODE_SERVICE = 2,
    OS_USBMONITORMODE_CLIENT3 = 3,
    OS_USBMONITORMODE_CLIENTTRANSPORT = 4,
};

enum EOSUSBREMOTECONTROL : int32_t {
    OS_USBREMOTECONTROL_PAUSE = 1,
    OS_USBREMOTECONTROL_RESUME = 2,
};

// The kinds 3, 4, 6, 7 and 8 are taken and never called.
enum EOSUSBCALLBACK : int32_t {
    OS_USBCALLBACK_INTERRUPT = 1,
    OS_USBCALLBACK_CONNECTIONCHANGED = 2,
    OS_USBCALLBACK_SIMULATION = 5,
};

struct OsUsbOpenPipe {
    EOSUSBPIPE eosusbpipe;
    uint8_t u8Endpoint;
    EOSUSBPIPEFLAGS eosusbpipeflags;
    char szSocketPort[16];  // decimal; network wires
};

// What to open, and how. Fill it with zeros first.
struct OsUsbOpen {
    OsUsbInfo* pvHandle;  // of the entry that was found
    uint8_t au8Reserved1[8];
    uint8_t u8Adf;  // set by the open
    uint8_t u8ButtonMonitor;
    uint8_t u8NoDeviceLock;
    int32_t i32LockTime;  // how long the open waits for the device lock, ms
    uint8_t u8Configuration;
    uint8_t u8Interface;
    uint8_t u8Alternate;
    OsUsbOpenPipe aosusbopenpipe[14];
    uint8_t u8EventChannel;
    uint8_t au8Reserved2[8];
    OsUsbFind osusbfind;
};

// What a connection callback is told.
enum EOSUSBCONNECTIONCHANGE : int32_t {
    OS_USBCONNECTIONCHANGE_BACK = 1,
    OS_USBCONNECTIONCHANGE_GONE = 2,  // or about to be opened on another wire
    OS_USBCONNECTIONCHANGE_STILLTHERE = 3,
};

class COsUsb;

// The argument of every registered callback.
struct OsUsbCallback {
    uint64_t u64Size;
    EOSUSBPIPE eosusbpipe;
    EOSUSBCALLBACK eosusbcallback;
    void* pvArg;  // as registered
    int32_t i32Timeout;
    int32_t i32Reserved;
    int32_t i32Error;  // 1: the interrupt read failed, and no further one follows
    unsigned char* pu8Data;
    uint64_t u64Data;
    EOSUSBCONNECTIONCHANGE eosusbconnection;
    COsUsb* posusb;
    uint8_t au8Reserved[328];
};
static_assert(sizeof(OsUsbCallback) == 400);

// A scanner on USB that hangs holds a command for as long as each attempt to send it takes, and the wait for the answer.
constexpr int kOsUsbDefaultTimeoutMs = 120000;
constexpr int kOsUsbWriteAttempts = 3;
constexpr int kOsUsbLongestHangMs = (kOsUsbWriteAttempts + 1) * kOsUsbDefaultTimeoutMs;

using OsUsbMonitorCallback = int (*)(const char*, void*);

class COsUsbImpl;

// A caller constructs, inits, finds, locks, opens, transfers with Ioctl, unlocks and closes. Once it is open, any thread
// may transfer (one at a time on each pipe), cancel, lock and close. While it closes, or follows its scanner to another
// wire, the operations of other threads answer OS_STS_OFFLINE.
//
// Callbacks come on the thread that noticed the event. A connection callback may use the transport itself, but must not
// wait for another thread that does.
class COsUsb {
public:
    // With a device configuration the flatbed of that name stands in pnp.list as long as the object lives.
    explicit COsUsb(COsResource* a_posresource = nullptr, const char* a_szDeviceFileName = nullptr,
                    const char* a_szDeviceFriendlyName = nullptr, const char* a_szSerialNumber = nullptr,
                    bool a_blSkipClose = false, EOSUSBMONITORMODE a_eosusbmonitormode = OS_USBMONITORMODE_NONE,
                    const char* a_szDevice = nullptr, const char* a_szMonitorName = nullptr,
                    OsUsbMonitorCallback a_osusbmonitorcallback = nullptr, void* a_pvArg = nullptr,
                    bool a_blMonitorFlag1 = false, char* a_szOutput = nullptr, size_t a_sizetOutput = 0,
                    bool a_blMonitorFlag2 = false);
    ~COsUsb();
    COsUsb(const COsUsb&) = delete;
    COsUsb& operator=(const COsUsb&) = delete;

    // ---- Finding and opening ----

    // A mask of wires, the devicelist text, and what stands in for devices in a simulation.
    EOSSTS Init(int a_iWireMask, const char* a_szDeviceList, const char* a_szSimulation, COsFile* a_posfileSimulation);
    EOSSTS FindFirstConnected(OsUsbFind* a_posusbfind, const char* a_szGroup);
    EOSSTS FindNextConnected(OsUsbFind* a_posusbfind, const char* a_szGroup);
    EOSSTS FindFirstConstraint(OsUsbFind* a_posusbfind);
    EOSSTS FindNextConstraint(OsUsbFind* a_posusbfind);
    EOSSTS FindFirstDeviceSelection(OsUsbFind* a_posusbfind);
    EOSSTS FindNextDeviceSelection(OsUsbFind* a_posusbfind);
    EOSSTS LoadOsUsbOpen(const char* a_szOsUsbOpen, OsUsbOpen* a_posusbopen);
    EOSSTS OpenAndLock(OsUsbOpen* a_posusbopen, bool a_blFlag);  // null: as the last time
    void Close(bool a_blDisconnectOnly, const char* a_szFile, long a_lLine);
    OsUsbFind* GetOsUsbFind();
    const char* GetWire(OsUsbFind* a_posusbfind);
    EOSSTS GnuGetInfo(unsigned long a_ulOpenusbId, unsigned long a_ulLibusbDevice, OsUsbInfo* a_posusbinfo);
    void SetOpenusbdevidt(unsigned long a_ulOpenusbId);
    OsUsbInfo* SetLibusbDevice(unsigned long a_ulLibusbDevice);
    void DiscoverStaticipModel(const char* a_szHost, const char* a_szLockPortOut, const char* a_szLockPortIn,
                               const char* a_szEventPortIn, char* a_szDevice, size_t a_sizetDevice);

    // ---- Transfers. Time-out 0: the pipe's own ----

    EOSSTS Ioctl(EOSUSBIOCTL a_eosusbioctl, unsigned char* a_pu8Command, unsigned long a_ulCommand, unsigned char* a_pu8Data,
                 unsigned long a_ulData, unsigned long* a_pulReturned, unsigned a_uTimeout);
    int SetTimeout(EOSUSBPIPE a_eosusbpipe, int a_iMs);  // the previous one
    EOSSTS RegisterCallback(EOSUSBPIPE a_eosusbpipe, EOSUSBCALLBACK a_eosusbcallback, EOSSTS (*a_pfn)(void*), void* a_pvArg);
    void CancelCallbackSet(EOSSTS (*a_pfn)(void*), void* a_pvArg);
    EOSSTS RemoteControl(int, int, char*, EOSUSBPIPE, EOSUSBREMOTECONTROL, unsigned long, unsigned char*);
    EOSSTS SetDeviceConnection(EOSUSBCONNECTION a_eosusbconnection);

    // ---- The device lock. 0 ms tries once, -1 waits without limit ----

    EOSSTS Lock(int a_iMs);
    EOSSTS Unlock();
    int IsLocked();
    void SetSkipPhysicalScannerLock(bool a_blSkip);
    void SetDisconnectWontUnlock(bool a_blWont);
    void SetSessionEndFlag();
    EOSSTS DeviceIsReady();
    const char* GetTaskLock(char* a_szTask, size_t a_sizetTask, size_t* a_psizetLength, int a_iTaskId);

    // ---- pnp.list ----

    EOSSTS PnpAdd(const char* a_szEntry);
    void PnpRemove();
    EOSSTS PnpGetSerialNumbers(char* a_szSerialNumbers, size_t a_sizetSerialNumbers);
    EOSSTS IsResourceAvailable(const char* a_szDeviceFileName);
    const char* PnpGetChange();

    // ---- The event monitor ----

    EOSSTS MonitorStart(bool a_blFlag);
    void MonitorStop();
    void MonitorUserChanged(const char* a_szLoggedIn, const char* a_szSessionId, const char* a_szUserName);
    COsDeviceList* MonitorGetSnapshot(bool a_blFlag1, bool a_blFlag2, EOSUSBWIRE a_eosusbwire);
    void MonitorFreeSnapshot(COsDeviceList** a_pposdevicelist);
    char* MonitorConfigureGet();
    EOSSTS MonitorConfigureSet(const char*, const char*, const char*, char**, const char*, const char*);
    char* MonitorConfigureNicsGet();
    bool MonitorConfigureNicsSet(const char*, const char*);
    bool MonitorConfigureNicsRevert(const char*, const char*);
    OsUsbFind* MonitorLinkGetFirstAndLock(const char* a_szLockName, const char* a_szFile, int a_iLine,
                                          COsDeviceList* a_posdevicelist);
    OsUsbFind* MonitorLinkGetNext(COsDeviceList* a_posdevicelist, OsUsbFind* a_posusbfind);
    void MonitorLinkUnlock(COsDeviceList* a_posdevicelist);

    // ---- Device configuration: tracked texts that the caller frees ----

    // The DEVICECONFIG resource of a device library; without a path, of the current model's. An empty text when there is
    // none. The resource output receives the opened resource, which the caller deletes.
    static char* DeviceConfig(const char* a_szLibrary, bool a_blWhql, COsResource** a_pposresource = nullptr);
    // The <device> of that library which is online now, or null.
    static char* DeviceConfigOnline(const char* a_szLibrary, char** a_pszList, const char* a_szMatch, bool a_blAdf,
                                    bool a_blSkipList);

    // ---- Reachability and names ----

    static bool Ping(const char* a_szHost, int a_iLockPortOut, int a_iLockPortIn, int a_iTries, int a_iTimeout,
                     EOSSOCKETTLS* a_peossockettls, char* a_szAddr, size_t a_sizetAddr, bool a_blLogNotFound,
                     EOSSOCKETTLS a_eossockettls, const char* a_szModelDirectory);
    static EOSSTS DnsLookup(const char* a_szHost, char* a_szAddr, size_t a_sizetAddr);
    static EOSSTS GetDnsName(const char* a_szHost, EOSUSBWIRE a_eosusbwire, const char* a_szIpv4, char* a_szName,
                             size_t a_sizetName, EOSSOCKETTLS a_eossockettls);
    static bool SsidNameClear(OsUsbSsidName* a_posusbssidname);
    static bool SsidNameCopy(OsUsbSsidName* a_posusbssidnameDst, const OsUsbSsidName* a_posusbssidnameSrc);
    static bool SsidNameSetFromName(OsUsbSsidName* a_posusbssidname, const char* a_szName);
    static bool SsidNameSetFromHex(OsUsbSsidName* a_posusbssidname, const char* a_szHex);
    static bool SsidNameSetFromOctet(OsUsbSsidName* a_posusbssidname, const uint8_t* a_pu8Octets, size_t a_sizetOctets);
    static const char* SimulateSerialNumber(bool a_blAdf, bool a_blDefaults);

    // ---- Device lists ----

    static OsUsbFind* ParseDeviceList(const char*, const char*);
    static char* CreateDeviceList(COsDeviceList*, bool, OsUsbFind*, char*, int, OsUsbFind*, bool, bool, COsDnsResolver*,
                                  bool, bool, bool);

    // ---- Other programs ----

    static int IsBusy(const char* a_szFolder);  // 1 a device is locked, 0 none is, -1 unknown
    static bool IsInstallerRunning(int a_iFlags, uint64_t* a_pu64Pid);
    static const char* GetPcidFilePath();
    // 0 the service program doesn't serve this driver, 1 it would but doesn't run, 2 it does.
    static int IsVelmondAvailable(bool a_blForce, bool* a_pblUsesService);
    static bool IsVelmondRunning(uint64_t* a_pu64Pid);
    static void StartVelmondDesktop(int a_iWaitMs, bool a_blWriteProgramInfo);
    static const char* GetInfData(const char* a_szText, char* a_szData, size_t a_sizetData);
    static int IsFileFlagSessionAware();
    static void WaitForWia(COsUsb* a_posusb);

private:
    COsUsbImpl* m_posusbimpl;
};

// Whether the model of a device text has a list file of its own; true without a text.
bool UseNewPnpList(const char* device);

// This computer's identifier from the file, which is made when it is missing or holds none.
constexpr size_t kOsUsbPcidSize = 64;
void OsUsbReadPcid(const char* path, char (&pcid)[kOsUsbPcidSize]);

// Called by the stop of the services.
void OsUsbCleanupStatic();
