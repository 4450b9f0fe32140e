#pragma once
// What a COsUsb holds. Only the files of os/usb include this.
//
// The order of the locks: an OsUsbOperation, then m_vpvLockConnection, then m_vpvLockDevice. A change of the connection
// holds both, also while it calls the owner back. A thread may take again what it holds, so nobody says whether he does.
// One that holds either never waits to report a lost connection: OsUsbSetConnection then only marks the entry, and the
// operation under way fails. The event threads of the USB libraries take none of them. Every std::mutex is a leaf.

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_cosusb_tables.h"
#include "os/usb/os_usbinfo.h"
#include "os/usb/os_usblockfile.h"
#include "os/usb/os_usbping.h"
#include "os/usb/os_usbsockets.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/os_usbturns.h"

class CLibusb;
class COpenUsb;
class COsMonitor;
class COsUsbPnpList;
class COsUsbProbe;
class COsXmlTask;
class OsUsbLink;
class OsUsbPort;

// First line of a member of COsUsb. The prefix of the message is "" or "usb>>> ".
#define OS_USB_FORWARD(prefix, ...)                       \
    do {                                                  \
        if (!m_posusbimpl) {                              \
            OsLogError(prefix "m_posusbimpl is null..."); \
            return __VA_ARGS__;                           \
        }                                                 \
    } while (0)

// Second line of one that reaches m_pod: keeps the record alive, or answers so while another thread closes or reopens.
#define OS_USB_OPERATION(...)                            \
    const OsUsbOperation running(m_posusbimpl->m_turns); \
    if (!running)                                        \
    return __VA_ARGS__

// Cuts what doesn't fit; null is the empty text.
template <size_t Size>
void OsUsbSetText(char (&field)[Size], const char* text)
{
    field[std::string_view(text ? text : "").copy(field, Size - 1)] = '\0';
}

// Whether a network scanner answers on the usual lock port, each connection within a second. The last address counts as
// long as the host's name can't be looked up.
bool OsUsbPing(const char* host, int tries, EOSSOCKETTLS tls, const char* modeldirectory, EOSSOCKETTLS* spoken = nullptr,
               const OsUsbPingRunner& run = nullptr, const char* lastaddress = "");

// Before the next look for a lost scanner, after so many. The last pause lasts.
std::chrono::seconds OsUsbSearchPause(int searches);

// What a trace of a transfer shows.
enum EOSUSBSTYLE : int32_t {
    OS_USBSTYLE_COMMAND = 1,
    OS_USBSTYLE_DATA = 2,
    OS_USBSTYLE_BOTH = 3,
};

// Where the scanner of a transport is.
enum class OsUsbPresence {
    kClosed,  // not open, or not there yet
    kThere,
    kBack,     // there again, but the owner hasn't heard it
    kGone,     // looked for until it is back
    kDropped,  // the owner has hung up, or refused its return: only news of it or his next transfer connect again
};

constexpr int kOsUsbCloseRetryMs = 10;

template <class T>
using OsUsbPerPipe = std::array<T, OS_USBPIPE_LAST + 1>;

// What the interrupt thread is armed with.
struct OsUsbInterrupt {
    uint64_t u64Size;
    COsUsb* posusb;
    EOSUSBPIPE eosusbpipe;
    unsigned char* pu8Command;
    uint64_t u64Command;
    unsigned char* pu8Data;
    uint64_t u64Data;
    uint64_t u64Spare;
};
static_assert(sizeof(OsUsbInterrupt) == 64);

// As the retry operations carry it.
struct alignas(8) OsUsbRetry {
    int32_t i32Attempts;  // of a network transfer; 0 means 1, below 0 it is skipped
    int32_t i32Reserved;
};

struct OsUsbRegistered {
    EOSSTS (*pfn)(void*) = nullptr;
    void* pvArg = nullptr;
};

// The owner's callbacks. The kinds that belong to no pipe stand under OS_USBPIPE_LAST.
class OsUsbCallbacks {
public:
    void Set(EOSUSBPIPE pipe, EOSUSBCALLBACK kind, OsUsbRegistered callback)
    {
        const std::lock_guard lock(m_mutex);
        m_slots[pipe][kind] = callback;
    }
    OsUsbRegistered Get(EOSUSBPIPE pipe, EOSUSBCALLBACK kind) const
    {
        const std::lock_guard lock(m_mutex);
        return m_slots[pipe][kind];
    }

private:
    mutable std::mutex m_mutex;
    OsUsbPerPipe<std::array<OsUsbRegistered, 10>> m_slots;
};

// All that belongs to a scanner on one wire. A reopen makes a new one.
struct OsUsbPod {
    ~OsUsbPod();  // after the wire was released and the back end deleted

    // ---- Fixed by the construction and Init ----

    bool m_blIsNetXfer = false;
    bool m_blDebugUsb = false;
    bool m_blIs16KLimit = false;
    int m_lDeviceLockInterval = 0;
    char m_szPcid[kOsUsbPcidSize] = "";
    COsUsbPnpList* m_posusbpnplist = nullptr;  // a flatbed's registration, or a reader
    COsUsbProbe* m_posusbprobe = nullptr;
    CLibusb* m_poslibusb = nullptr;  // at most one of the two back ends
    COpenUsb* m_posopenusb = nullptr;
    OsUsbLink* m_posusblink = nullptr;  // the transfers on the back end

    // ---- The open ----

    bool m_blSimulation = false;
    OsUsbOpen m_oOsUsbOpen{};  // its pipes stand at their own numbers
    bool m_blLockEndpoint = false;
    bool m_blClaimRefused = false;  // why a USB open has failed: others have the scanner
    std::atomic<int> m_lIsOpen = 0;
    std::atomic<bool> m_vblIsClosing = false;  // from a full close to the next open

    // ---- Transfers ----

    OsUsbPerPipe<std::atomic<int>> m_alTimeout{};
    OsUsbPerPipe<std::atomic<OsUsbRetry>> m_aosusbretry{};
    std::atomic<size_t> m_sizetMaxChunkSize = 0;  // 0: not worked out yet

    // ---- The interrupt thread, under its mutex ----

    std::mutex m_mutexInterrupt;
    std::condition_variable m_interruptchanged;
    bool m_blInterruptPending = false;  // it hasn't taken the request yet
    bool m_blInterruptEnded = false;
    COsThread* m_posthreadInterrupt = nullptr;
    OsUsbInterrupt m_osusbinterrupt{};
    std::atomic<bool> m_blInterruptRequest = false;  // it is armed and reads
    std::atomic<bool> m_blInterruptLost = false;     // it was, until its connection ended

    // ---- The device lock, under m_vpvLockDevice ----

    std::optional<OsUsbLockFile> m_posfileDeviceLock;  // none: a mere monitor, whose device lock is disabled
    std::atomic<bool> m_blLockFileBusy = false;        // at the last try
    COsFile* m_posfilePingLock = nullptr;
    COsFile* m_posfileLockAux = nullptr;
    COsXmlTask* m_posxmltask = nullptr;  // writes the lock and unlock tasks
    bool m_blHasInquiry = false;         // with the ports; it is asked for only once
    std::atomic<int> m_lLockId = 0;
    std::atomic<bool> m_blResourceLocked = false;
    std::string m_szLockMode;
    std::string m_szLockReply;  // replayed where the lock mode asks for no further exchange

    // ---- The network. The ports are under m_vpvLockDevice ----

    OsUsbSockets m_sockets;
    OsUsbPerPipe<int> m_aiPort{};
    int m_lReadTimeout = 0;                  // the scanner's own, ms
    std::atomic<bool> m_blLockSent = false;  // what the last write on the lock pipe was
    std::atomic<bool> m_blUnlockSent = false;
};

// The arguments of a constructor that register a flatbed.
struct OsUsbRegistration {
    COsResource* posresource = nullptr;
    const char* szDeviceFileName = nullptr;
    const char* szDeviceFriendlyName = nullptr;
    const char* szSerialNumber = nullptr;
};

// The last change of the user, for a monitor that starts later.
struct OsUsbUser {
    bool blLoggedIn = false;
    std::string szSessionId;
    std::string szUserName;
};

// One call of Ioctl.
struct OsUsbRequest {
    EOSUSBIOCTL eosusbioctl;
    unsigned char* pu8Command = nullptr;
    unsigned long ulCommand = 0;
    unsigned char* pu8Data = nullptr;
    unsigned long ulData = 0;
    unsigned uTimeout = 0;  // 0: the pipe's own
};

class COsUsbImpl {
public:
    COsUsbImpl(COsUsb* owner, bool skipclose);
    ~COsUsbImpl();

    // ---- What outlives a reopen ----

    COsUsb* const m_posusb;
    const bool m_blSkipClose;
    OsUsbTurns m_turns;
    OsUsbLock m_vpvLockConnection{m_turns};
    OsUsbLock m_vpvLockDevice{m_turns};
    OsUsbCallbacks m_callbacks;
    COsMonitor* m_posmonitor = nullptr;
    std::atomic<bool> m_blUseNewPnpList = false;
    std::atomic<int> m_lDeviceLockRef = 0;  // changed under m_vpvLockDevice
    // References that a loss took from an owner who listens for interrupts. The next lock gives back what he hasn't unlocked
    // meanwhile. Changed as the others are.
    std::atomic<int> m_lLocksOwed = 0;
    std::atomic<int> m_lTaskId = 0;  // of the last lock or unlock task
    uint64_t m_firstUnanswered = 1;  // the first such task whose reply may still come. Under m_vpvLockDevice

    // The owner sets these at any time.
    std::atomic<bool> m_blSkipPhysicalScannerLock = false;
    std::atomic<bool> m_blDisconnectWontUnlock = false;
    std::atomic<bool> m_blSessionEnd = false;
    std::atomic<bool> m_blDeviceIsReady = false;

    // Never null. Replaced only while no operation runs and the transport's own threads have ended.
    std::unique_ptr<OsUsbPod> m_pod;

    // ---- The current device entry: a copy, as a probe rewrites its records whenever a list changes ----

    std::atomic<OsUsbInfo*> m_posusbinfo = nullptr;  // Entry(), or null while there is none

    OsUsbInfo& Entry() { return m_osusbinfo; }  // there as long as the object
    EOSUSBWIRE Wire() const
    {
        const std::lock_guard lock(m_mutexEntry);
        return m_osusbinfo.eosusbwire;
    }
    void AdoptEntry(const OsUsbInfo& entry);  // may be Entry() itself
    OsUsbInfo CopyEntry();

    // ---- Where it is. Only these, and the entry that is adopted, change that. Any thread: _connection ----

    OsUsbPresence Presence();
    bool IsConnected();
    void NoteThere();                       // it answers: after a loss it is back
    void NoteAway(OsUsbPresence presence);  // closed, gone or dropped
    bool TakeReturn();                      // whether the owner must still hear that it is back; then it is there

    // ---- The object: os_cosusb.cpp, _find, _loader, _log ----

    bool Constructor(EOSUSBMONITORMODE mode, const char* device, const OsUsbRegistration& flatbed);
    void Destructor(bool releasewatch);
    EOSSTS Init(int wiremask, const char* devicelist, const char* simulation, COsFile* library);
    EOSSTS FindFirst(OsUsbFind* found, const char* group, const char* serialnumber = "");  // empty: any scanner
    EOSSTS FindNext(OsUsbFind* found, const char* group);
    EOSSTS CopyOsUsbFindFromOsUsbInfo(OsUsbFind* found, OsUsbInfo* entry);
    size_t CalculateMaxChunkSize(EOSUSBWIRE wire, bool cached);
    bool Validate(const OsUsbFind* entry);
    EOSSTS GetDeviceInfo(unsigned char* data, unsigned long size, unsigned long* needed);
    EOSSTS LoadOsUsbOpen(const char* text, OsUsbOpen* open);
    // Costs nothing without the debug log.
    void Log(EOSUSBSTYLE style, EOSUSBIOCTL operation, const unsigned char* command, unsigned long commandsize,
             const unsigned char* data, unsigned long datasize, unsigned timeout);
    void Log(EOSUSBSTYLE style, const OsUsbRequest& r)
    {
        Log(style, r.eosusbioctl, r.pu8Command, r.ulCommand, r.pu8Data, r.ulData, r.uTimeout);
    }

    // ---- The device lock: _lock ----

    // reconnect: new lock sockets, even if there are some.
    EOSSTS DeviceLock(int ms, const char* caller, bool reconnect = false, OsUsbIds* reported = nullptr);
    EOSSTS DeviceUnlock(bool force);
    int IsDeviceLocked();

    // ---- The connection: _connection, _watch, _close ----

    // iofailure: a network transfer failed, of which the owner isn't told. lockpipe: the device lock stays.
    // failed: what was seen; a newer connection of that pipe isn't ended.
    // It may wait for the locks and calls the owner: not for the event thread of a USB library.
    EOSSTS OsUsbSetConnection(EOSUSBCONNECTION state, bool iofailure = false, bool lockpipe = false,
                              const OsUsbFailedPipe* failed = nullptr);
    // Completes the record and calls what is registered. OS_STS_OFFLINE when nothing is, or the transport closes.
    EOSSTS InvokeCallback(EOSUSBPIPE pipe, EOSUSBCALLBACK kind, OsUsbCallback& record);
    void NoteNews();  // of where the scanner is: on the list's watch
    EOSSTS Close(bool disconnectonly, const char* caller, int line);

    // ---- The network: _net, _frames, _reach ----

    EOSSTS OpenSocketAndDeviceLock(OsUsbOpen* open, bool lockports);
    // noreconnect: for the lock exchange, which has just connected its sockets.
    EOSSTS IoctlSocket(const OsUsbRequest& request, unsigned long* returned, bool noreconnect = false);
    void InterruptSocketThread(COsThread* thread);  // the launchpad clears the flags afterwards
    void FreeSockets();
    OsUsbIds AskForIds(const OsUsbInfo& scanner, const OsUsbFind& ports);

    // ---- Both wires: _open, _io, _interrupt ----

    EOSSTS OpenAndLock(OsUsbOpen* open, bool lockports);
    // Copies the description into the record with those pipes that this opener gets, and adopts the entry of its handle.
    EOSSTS StoreOpen(const OsUsbOpen& open, bool network);
    // The operations that only set or tell a value; nothing for all others.
    std::optional<EOSSTS> IoctlValue(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    int SetTimeout(EOSUSBPIPE pipe, int ms);
    EOSSTS RegisterCallback(EOSUSBPIPE pipe, EOSUSBCALLBACK kind, EOSSTS (*function)(void*), void* argument);
    EOSSTS DeviceIoSimulation(EOSUSBIOCTL operation, EOSUSBPIPE pipe, unsigned long code, void* command,
                              unsigned long commandsize, void* data, unsigned long datasize, unsigned long* returned,
                              unsigned long timeout, OsUsbCallback* callback, COsThread* thread);
    EOSSTS StartInterruptThread();  // if the description has the pipe and none runs; any thread, also that one
    void StopInterruptThread();
    EOSSTS ArmInterruptThread(const OsUsbRequest& request);
    // On the interrupt thread: sleeps until it is armed. False when it shall end.
    bool TakeInterruptRequest(COsThread* thread, OsUsbInterrupt& request);
    void ReportInterrupt(unsigned char* data, size_t size, bool error);

    // ---- USB: _open, _io, _interrupt. All may be called without a back end ----

    EOSSTS CreateUsbBackEnd();  // in place of an earlier one; hands it to the probe
    void DeleteUsbBackEnd();
    EOSSTS OpenAndDeviceLock(OsUsbOpen* open);
    EOSSTS Ioctl(const OsUsbRequest& request, unsigned long* returned);
    EOSSTS ClaimUsbInterface();
    void ReleaseUsbInterface();
    bool HasLockInEndpoint();
    // Any thread, at any time; doesn't wait. They answer OS_STS_CANCEL, or OS_STS_OFFLINE when disconnected.
    void CancelUsbTransfers(bool disconnected = false);
    void EndUsbTransfers();                      // cancels, waits, and ends the hot-plug events; no transfer can follow
    void CloseUsbDevice();                       // after the interrupt thread has ended
    static int ForceUsbReset();                  // 0 none, 1 each endpoint, 2 the device, 3 each endpoint's halt
    static bool ForceOpenusbReset(bool* reset);  // false when no rule of the model decides

private:
    friend class COsUsb;
    friend class OsUsbLockExchange;

    bool RegisterFlatbed(const OsUsbRegistration& flatbed);
    EOSSTS RegisterSimulation(COsFile& library);
    bool RefuseWhileOpen();
    bool HasPipe(EOSUSBPIPE pipe) const { return m_pod->m_oOsUsbOpen.aosusbopenpipe[pipe].eosusbpipe == pipe; }
    size_t BusChunkSize();
    size_t SocketChunkSize();

    const std::string& DeviceLockPath();
    EOSSTS LockOnThisComputer(int ms);
    EOSSTS LockFile(int ms);
    static EOSSTS TryLockFile(OsUsbLockFile& file, const char* name);
    void OpenAuxLock();
    bool NeedsResourceLock(bool reconnect);
    void EndLostLock(bool owed);  // owed: to an owner who listens for interrupts
    void GiveBackLostLocks();
    void ReleaseFile();

    EOSSTS LockSockets(const OsUsbOpen* open);
    EOSSTS ConnectPipe(EOSUSBPIPE pipe, const std::string& address, const char* echo);
    EOSSTS SocketOf(EOSUSBPIPE pipe, OsUsbSockets::Share& socket);
    EOSSTS DispatchSocket(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    template <class Attempt>
    EOSSTS Attempts(EOSUSBPIPE pipe, Attempt attempt);
    EOSSTS ReadFramed(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    EOSSTS ReadAttempt(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    EOSSTS ReadPiece(const OsUsbRequest& request, EOSUSBPIPE pipe, OsUsbPipeSocket& socket, unsigned long& returned);
    EOSSTS WriteFramed(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    EOSSTS WriteAttempt(const OsUsbRequest& request, EOSUSBPIPE pipe, std::span<unsigned char> frame);
    EOSSTS SendFrame(EOSUSBPIPE pipe, const OsUsbSockets::Share& socket, std::span<const unsigned char> frame);
    EOSSTS Simulate(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    EOSSTS InterruptAttempt(const OsUsbRequest& request, unsigned long& count);

    // inturn: after AwaitOtherProgram.
    EOSSTS Reconnect(bool inturn = false);
    bool IsTaken();
    bool AwaitOtherProgram(OsUsbLockFile& share);
    EOSSTS OpenAgain(bool inturn);
    EOSSTS Disconnect(bool iofailure, bool lockpipe);
    EOSSTS TellOwner(EOSUSBCONNECTIONCHANGE change);
    bool OwnerListens() const;
    EOSSTS StartFollowing();
    void StopFollowing();
    bool HasPnpList();
    EOSSTS StartPnpListWatch();
    static void* FollowLaunchpad(void* thread);
    int Follow();
    bool FollowBus();
    bool IsOwnScanner(OsUsbPort& port, unsigned long device);
    bool IsOnBus();
    bool HasSettled();
    int FollowRest();
    bool LookForScanner(bool told, bool inturn);
    void WakeFollower() { m_threadFollow.SetEvent(1); }
    bool IsInUse();
    enum Place { kSame, kReaddressed, kMoved, kGone };  // where the list has the scanner
    Place TakeListed(const OsUsbFind& listed, bool used);
    bool HasNews();
    bool Answers(const OsUsbFind& entry);
    void CancelPing();
    EOSSTS Reopen(OsUsbFind* entry);
    EOSSTS Rebuild(OsUsbFind& entry, OsUsbOpen& open);

    bool HasSomethingOpen();
    void DropConnection(OsUsbPresence presence);
    void EndOperations(OsUsbExclusive& exclusive);
    void CloseFully();
    void ReleaseWire();

    void HandBackEndToProbe();
    void SetUsbDevice(unsigned long device);
    bool CompleteOpen(OsUsbOpen& open);
    EOSSTS OpenUsbInSteps(int lockms, int attempts, bool& locked);
    EOSSTS LockForUsbOpen(int ms, int attempts);
    void UnwindUsbOpen(bool reopen, bool locked);
    static void DropUsbHandle(OsUsbLink& link);
    bool OpenUsbDevice(OsUsbLink& link);
    static bool WantsReclaim(const OsUsbOpen& open);
    void ReclaimUsbInterface(EOSLOGFLAG level);
    bool ReadUsbInfo(OsUsbPort& port);
    bool FindUsbEndpoints(OsUsbLink& link);
    std::vector<std::pair<EOSUSBPIPE, uint8_t>> ResettableEndpoints() const;
    void ResetUsbEndpoints(OsUsbPort& port, int policy);

    EOSSTS IoctlOnPipe(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    EOSSTS IoctlTransfer(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned);
    EOSSTS IoctlControl(const OsUsbRequest& request, unsigned long& returned);
    EOSSTS IoctlChunkSize(const OsUsbRequest& request, bool network, unsigned long& returned);
    void IoctlResetAll(const OsUsbRequest& request);
    EOSSTS BulkIOControl(EOSUSBPIPE pipe, unsigned char* data, unsigned long length, unsigned long& transferred,
                         unsigned timeout);

    static void* OsUsbInterruptThreadLaunchpad(void* thread);
    void InterruptThread(COsThread* thread);
    bool ReadInterrupts(COsThread* thread, const OsUsbInterrupt& request);
    bool AwaitInterruptPipe(COsThread* thread, EOSSTS status);
    bool InterruptThreadShallEnd(COsThread* thread);
    void DisarmInterruptThread(bool ends);
    void CancelInterruptRequest();

    mutable std::mutex m_mutexEntry;  // for the presence, what a list changes, and copies of the whole
    OsUsbInfo m_osusbinfo{};
    OsUsbPresence m_presence = OsUsbPresence::kClosed;

    // What Init and LoadOsUsbOpen were given first, for a reopen.
    int m_lWireMask = 0;
    std::optional<std::string> m_szDeviceList;
    std::optional<std::string> m_szSimulation;
    std::optional<std::string> m_szOsUsbOpen;
    COsFile* m_posfileSimulation = nullptr;  // not owned

    COsFile* m_posfilePnpListMonitor = nullptr;
    std::atomic<bool> m_blPnpListMonitorBorrowed = false;  // it watches the service program's list

    // ---- The thread that follows the scanner from the open to the close. What isn't atomic is its own ----

    COsThread m_threadFollow;
    std::atomic<bool> m_blNews = false;  // of where it is. A move or a removal waits so for the end of the scanner's use
    int m_searches = 0;                  // since it was lost, or since the last news
    std::chrono::steady_clock::time_point m_nextSearch;
    std::mutex m_mutexPing;
    COsSocket* m_possocketPing = nullptr;  // under way
    std::atomic<bool> m_blCloseBusy = false;
    std::atomic<std::thread::id> m_interruptthread;   // while it runs
    std::atomic<bool> m_blCloseLeftToReopen = false;  // the owner has closed from that thread's callback

    std::mutex m_mutexUser;
    OsUsbUser m_user;
};
