#define OS_UNIT "os_cosusb"

// From the open to the close a thread of the transport follows the scanner: it is woken when the bus or the service
// program's list tells of it, when the transport has lost it, and by locks. A connection that works is left alone until the
// last unlock: the list tells of names and announcements, not of the scan that is under way. It never ends the search for
// a lost scanner, either: it only says whether looking makes sense now. As long as a scanner is on the bus no list counts.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusb_velmond.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_usblink.h"
#include "os/usb/search/os_cosusbprobe.h"

using std::chrono::steady_clock;

namespace {

constexpr int kWatchUntilWoken = -1;
constexpr int kWatchUsedMs = 5000;
constexpr int kWatchLockingMs = 100;
constexpr char kWatchLabel[] = "COsUsbImpl::OpenSocketAndDeviceLock(pnp.list)";

EOSSTS MonitorPnpListLaunchpad(void* watch)
{
    bool starting = false;
    void* transport = nullptr;
    static_cast<COsFile*>(watch)->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &transport, nullptr);
    if (!starting && transport)
        static_cast<COsUsbImpl*>(transport)->NoteNews();
    return OS_STS_SUCCESS;
}

const char* WatchAddressOf(const OsUsbFind& entry)
{
    return *entry.szIpv4 ? entry.szIpv4 : entry.szAddress;
}

}  // namespace

std::chrono::seconds OsUsbSearchPause(int searches)
{
    constexpr int kPauses[] = {1, 2, 4, 8, 15};
    return std::chrono::seconds(kPauses[std::min<size_t>(searches, std::size(kPauses) - 1)]);
}

EOSSTS COsUsbImpl::StartFollowing()
{
    // On USB it does without the list.
    if (const EOSSTS watched = StartPnpListWatch(); watched != OS_STS_SUCCESS && OsUsbIsNetwork(Wire()))
        return watched;
    const EOSSTS status = OsUsbStartThread(m_threadFollow, "usbfollow", FollowLaunchpad, this);
    if (status != OS_STS_SUCCESS) {
        OsLogError("usb>>> the thread that follows the scanner failed to start...%d", status);
        StopFollowing();
    }
    return status;
}

// After the transport's operations have ended, or on the thread itself.
void COsUsbImpl::StopFollowing()
{
    if (m_blPnpListMonitorBorrowed.exchange(false))
        m_posfilePnpListMonitor->MonitorStop();
    OsUsbStopThread(m_threadFollow);
    m_blNews = false;
    m_lLocksOwed = 0;
}

// The service program writes the lists itself, and follows none.
bool COsUsbImpl::HasPnpList()
{
    return !OsIsServiceProgram() && m_pod->m_posusbprobe && m_pod->m_posusbprobe->HasList();
}

EOSSTS COsUsbImpl::StartPnpListWatch()
{
    if (m_blPnpListMonitorBorrowed || !HasPnpList())
        return OS_STS_SUCCESS;
    constexpr uint32_t kEvents = OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN;
    const OsPtr<char> configuration(COsUsb::DeviceConfig(nullptr, /*a_blWhql=*/false));
    const bool own = UseNewPnpList(configuration.get());
    const std::string path =
        OsCfgPath(own ? OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST : OS_PATH_WRITEABLE_FILE_PNPLIST);
    const size_t slash = path.rfind('/');
    const EOSSTS status =
        own ? m_posfilePnpListMonitor->MonitorStart(kWatchLabel, path.substr(0, slash).c_str(),
                                                    path.substr(slash + 1).c_str(), MonitorPnpListLaunchpad, this, kEvents)
            : m_posfilePnpListMonitor->MonitorStart(kWatchLabel, path.c_str(), MonitorPnpListLaunchpad, this, kEvents);
    if (status != OS_STS_SUCCESS)
        OsLogError("usb>>> MonitorStart failed...");
    m_blPnpListMonitorBorrowed = status == OS_STS_SUCCESS;
    return status;
}

void COsUsbImpl::NoteNews()
{
    m_blNews = true;
    CancelPing();
    WakeFollower();
}

// Not looked at yet.
bool COsUsbImpl::HasNews()
{
    OsUsbLink* const link = m_pod->m_posusblink;
    return m_blNews || (m_pod->m_lIsOpen && link && OsUsbIsBus(Wire()) && !link->plugevents.IsEmpty());
}

void* COsUsbImpl::FollowLaunchpad(void* argument)
{
    COsThread& thread = *static_cast<COsThread*>(argument);
    COsUsbImpl& self = *static_cast<COsUsbImpl*>(thread.GetArg());
    while (thread.GetCommand() == OS_THREADCMD_RUN)
        if (const int rest = self.Follow(); rest && thread.WaitForEvent(rest, OS_UNIT, __LINE__) == OS_STS_FAIL)
            break;
    return nullptr;
}

// Answers how long there is nothing to do unless it is woken, in ms.
int COsUsbImpl::Follow()
{
    const OsUsbOperation running(m_turns);
    if (!running || !m_pod->m_posusbprobe || !m_posusbinfo)
        return kWatchUntilWoken;
    if (OsUsbIsBus(Wire()) && !FollowBus())
        return 0;
    if (!HasSettled())
        return kWatchLockingMs;
    const bool told = m_blNews.exchange(false);
    if (told)
        m_searches = 0;  // it may need a moment longer than its announcement
    if (const int rest = told ? 0 : FollowRest())
        return rest;
    const bool taken = !LookForScanner(told, /*inturn=*/false);
    if (m_threadFollow.GetCommand() != OS_THREADCMD_RUN)
        return 0;  // the owner has closed from his callback, and may be opening already
    if (OsUsbLockFile share; taken && AwaitOtherProgram(share))
        LookForScanner(told, /*inturn=*/true);
    // The owner's calls have waited meanwhile.
    m_nextSearch = std::max(m_nextSearch, steady_clock::now() + OsUsbSearchPause(0));
    return !m_blNews ? 0 : IsInUse() ? kWatchUsedMs : kWatchLockingMs;
}

// Whether what the transport takes for connected is so, and its owner knows it. If not, it sees to that.
bool COsUsbImpl::HasSettled()
{
    if (!IsConnected())
        return true;
    // The other pipes may live on. But without its lock the scanner sends nothing more, and a read would wait for that.
    if (const std::optional<OsUsbFailedPipe> broken = m_pod->m_sockets.FindBroken()) {
        OsUsbSetConnection(OS_USBCONNECTION_DISCONNECTED, /*iofailure=*/false, /*lockpipe=*/false, &*broken);
        return false;
    }
    if (Presence() != OsUsbPresence::kBack)
        return true;
    if (const OsUsbHold held(m_vpvLockConnection); held && Presence() == OsUsbPresence::kBack)
        Reconnect();
    return false;
}

int COsUsbImpl::FollowRest()
{
    if (Presence() != OsUsbPresence::kGone) {
        m_searches = 0;
        return m_lDeviceLockRef > 0 ? kWatchUsedMs : kWatchUntilWoken;
    }
    const steady_clock::time_point now = steady_clock::now();
    const bool due = m_searches && now >= m_nextSearch;
    if (due || !m_searches)
        m_nextSearch = now + OsUsbSearchPause(m_searches++);
    return due ? 0 : static_cast<int>(std::chrono::ceil<std::chrono::milliseconds>(m_nextSearch - now).count());
}

// On the network, as long as somebody has it locked and the connection stands. Who tries to lock it at a former address has
// none, and would otherwise never hear of the new one.
bool COsUsbImpl::IsInUse()
{
    return IsConnected() && m_lDeviceLockRef > 0 && m_pod->m_sockets.Get(OS_USBPIPE_LOCKIN) && !m_pod->m_sockets.HasEnded();
}

// Where the bus or the list has it now; told: there are news of it. False when the scanner is there, but taken.
bool COsUsbImpl::LookForScanner(bool told, bool inturn)
{
    const bool onbus = IsOnBus();
    if (onbus && IsConnected())
        return true;
    OsUsbFind listed{};
    const bool online = onbus || (HasPnpList() && m_pod->m_posusbprobe->Online(&listed, m_posfilePnpListMonitor));
    const bool used = IsInUse();
    const Place place = !online ? kGone : listed.eosusbwire == OS_USBWIRE_UNDEFINED ? kSame : TakeListed(listed, used);
    if (place != kSame && used) {
        OsLogDebug("usbpnp>>> the scanner has %s, but is in use...", online ? "moved" : "left the list");
        m_blNews = true;
        return true;
    }
    // Who only has it locked would notice with his next transfer.
    if (place != kSame && IsConnected() && m_pod->m_sockets.HasEnded())
        OsUsbSetConnection(OS_USBCONNECTION_DISCONNECTED);
    // One that never opened on USB is searched for afresh: it may be another device by now.
    const bool unopened = place == kSame && listed.eosusbwire == OS_USBWIRE_USB && !m_pod->m_lIsOpen;
    const bool moved = place == kMoved || unopened;
    // A fixed address is listed for ever, and an announcement outlives a power cut.
    const bool lost = !IsConnected() && !onbus;
    const bool doubtful =
        moved ? OsUsbIsNetwork(listed.eosusbwire) && (lost || listed.eosusbwire == OS_USBWIRE_STATICIP) : lost;
    if (online && doubtful && !Answers(moved ? listed : CopyEntry()))
        return true;

    // Whoever locks it just now goes on with it, too. While he is waited for, others may need the connection's lock: it
    // comes second, and is only tried.
    const bool leaves = moved || !online;
    std::optional<OsUsbHold> device;
    if (leaves)
        device.emplace(m_vpvLockDevice, /*wait=*/IsConnected());
    const OsUsbHold held(m_vpvLockConnection, /*wait=*/!leaves);
    if (m_turns.IsCalledOff() || (!held && !leaves))
        return true;
    if (leaves) {
        if (!held || HasNews() || (*device ? IsInUse() : IsConnected())) {
            m_blNews = true;
            return true;
        }
        if (moved) {
            Reopen(&listed);
            return !IsTaken();
        }
        Disconnect(/*iofailure=*/false, /*lockpipe=*/false);
    } else {
        if (told && Presence() == OsUsbPresence::kThere)
            TellOwner(OS_USBCONNECTIONCHANGE_STILLTHERE);
        if (IsConnected() || Reconnect(inturn) == OS_STS_SUCCESS)
            return true;
    }
    // Nobody shall wait for a scanner that this process can't use.
    if (m_lDeviceLockRef > 0)
        EndLostLock(/*owed=*/false);
    return !online || !IsTaken();
}

// The entry takes the wire of a scanner that is still at its address, the address of one that is still on its wire, and the
// names of both. While it is used its address stays.
COsUsbImpl::Place COsUsbImpl::TakeListed(const OsUsbFind& listed, bool used)
{
    const std::lock_guard lock(m_mutexEntry);
    const bool network = OsUsbIsNetwork(listed.eosusbwire) && OsUsbIsNetwork(m_osusbinfo.eosusbwire);
    const bool addressed = network && *WatchAddressOf(listed);
    const bool readdressed = addressed && strcmp(WatchAddressOf(listed), WatchAddressOf(m_osusbinfo)) != 0;
    if (listed.eosusbwire != m_osusbinfo.eosusbwire && (!addressed || readdressed))
        return kMoved;
    if (readdressed && used)
        return kReaddressed;
    m_osusbinfo.eosusbwire = listed.eosusbwire;
    if (*listed.szDeviceFileName)
        OsUsbSetText(m_osusbinfo.szDeviceFileName, listed.szDeviceFileName);
    if (*listed.szMdnsName)
        OsUsbSetText(m_osusbinfo.szMdnsName, listed.szMdnsName);
    if (addressed) {
        OsUsbSetText(m_osusbinfo.szIpDns, listed.szIpDns);
        OsUsbSetText(m_osusbinfo.szIpv4, listed.szIpv4);
        OsUsbSetText(m_osusbinfo.szAddress, WatchAddressOf(listed));
    }
    return readdressed ? kReaddressed : kSame;
}

// A scanner that hangs still takes connections, and is waited for long. A close ends that, and so do news: it may have
// arrived on the bus. They are looked at first, and then it is asked again.
bool COsUsbImpl::Answers(const OsUsbFind& entry)
{
    const auto run = [this](COsSocket& socket, const std::function<EOSSTS()>& attempt) {
        const auto show = [this](COsSocket* underway) {
            const std::lock_guard lock(m_mutexPing);
            m_possocketPing = underway;
        };
        show(&socket);
        const EOSSTS status = m_turns.IsCalledOff() || HasNews() ? OS_STS_CANCEL : attempt();
        show(nullptr);
        return status;
    };
    const bool answers = OsUsbIsNetwork(entry.eosusbwire) &&
                         OsUsbPing(WatchAddressOf(entry), 1, entry.eossockettls, entry.szFolder, /*spoken=*/nullptr, run);
    if (!HasNews())
        return answers;
    m_blNews = true;
    return false;
}

void COsUsbImpl::CancelPing()
{
    const std::lock_guard lock(m_mutexPing);
    if (m_possocketPing)
        m_possocketPing->CancelSelect();
}

// Builds the transport anew around the scanner on its new wire. Under m_vpvLockConnection.
EOSSTS COsUsbImpl::Reopen(OsUsbFind* entry)
{
    if (IsConnected())
        TellOwner(OS_USBCONNECTIONCHANGE_GONE);
    m_blCloseLeftToReopen = false;
    OsUsbExclusive exclusive(m_turns, /*wait=*/false);
    if (!exclusive || !m_posusbinfo)
        return OS_STS_FAIL;  // the owner closes
    EndOperations(exclusive);
    const OsUsbHold held(m_vpvLockDevice);
    OsUsbOpen open = m_pod->m_oOsUsbOpen;
    if (!m_blSkipClose && m_pod->m_lIsOpen)
        CloseFully();
    if (m_blCloseLeftToReopen) {
        StopFollowing();
        return OS_STS_FAIL;
    }
    Destructor(/*releasewatch=*/false);
    m_blSkipPhysicalScannerLock = m_blDisconnectWontUnlock = m_blSessionEnd = m_blDeviceIsReady = false;

    const EOSSTS status = Rebuild(*entry, open);
    if (status != OS_STS_SUCCESS) {
        // The search, or the next change of the list, tries again with these.
        if (!m_posusbinfo)
            AdoptEntry({*entry});
        if (!m_pod->m_oOsUsbOpen.pvHandle && (open.pvHandle = m_posusbinfo))
            StoreOpen(open, OsUsbIsNetwork(Wire()));
        NoteAway(OsUsbPresence::kGone);
    }
    exclusive.Release();
    if (status == OS_STS_SUCCESS)
        TellOwner(OS_USBCONNECTIONCHANGE_BACK);
    DeviceUnlock(/*force=*/status != OS_STS_SUCCESS);
    return status;
}

// What the owner once did, from the construction to the open.
EOSSTS COsUsbImpl::Rebuild(OsUsbFind& entry, OsUsbOpen& open)
{
    const std::optional<std::string> devices = std::exchange(m_szDeviceList, std::nullopt);
    const auto given = [](const std::optional<std::string>& text) { return text ? text->c_str() : nullptr; };
    // The stored pipes stand at their numbers; a description has them in a row.
    std::ranges::stable_partition(open.aosusbopenpipe, [](const OsUsbOpenPipe& pipe) { return pipe.eosusbpipe != 0; });
    if (m_szOsUsbOpen) {
        std::ranges::fill(open.aosusbopenpipe, OsUsbOpenPipe{});
        LoadOsUsbOpen(m_szOsUsbOpen->c_str(), &open);
    }
    open.osusbfind = entry;

    EOSSTS status = Constructor(OS_USBMONITORMODE_NONE, given(devices), {}) ? OS_STS_SUCCESS : OS_STS_FAIL;
    if (status == OS_STS_SUCCESS)
        status = Init(m_lWireMask, given(devices), given(m_szSimulation), m_posfileSimulation);
    m_szDeviceList = devices;
    const std::string serialnumber = entry.szSerialNumber;  // another one may come first in the list
    if (status == OS_STS_SUCCESS)
        status = FindFirst(&entry, "models", serialnumber.c_str());
    if (status != OS_STS_SUCCESS)
        return status;
    open.osusbfind = entry;
    open.pvHandle = m_posusbinfo;
    return OpenAndLock(&open, /*lockports=*/true);
}
