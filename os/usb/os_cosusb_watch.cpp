#define OS_UNIT "os_cosusb"

// A scanner that was opened on the network is followed through the service program's list: when it leaves, when it
// returns, and when it moves to another wire.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusb_velmond.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_cosusbprobe.h"

namespace {

constexpr int kWatchRelockMs = 30000;
constexpr char kWatchLabel[] = "COsUsbImpl::OpenSocketAndDeviceLock(pnp.list)";

EOSSTS MonitorPnpListLaunchpad(void* watch)
{
    COsFile* const file = static_cast<COsFile*>(watch);
    bool starting = false;
    void* transport = nullptr;
    file->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &transport, nullptr);
    return starting || !transport ? OS_STS_SUCCESS : static_cast<COsUsbImpl*>(transport)->MonitorPnpList(file);
}

}  // namespace

// The service program writes the lists itself, and watches none.
EOSSTS COsUsbImpl::StartPnpListWatch()
{
    if (m_blPnpListMonitorBorrowed || OsIsServiceProgram())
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

void COsUsbImpl::StopPnpListWatch()
{
    if (m_blPnpListMonitorBorrowed.exchange(false))
        m_posfilePnpListMonitor->MonitorStop();
    m_blRelockPending = false;
}

// On the watch's thread, after each change of the list.
EOSSTS COsUsbImpl::MonitorPnpList(COsFile* file)
{
    const OsUsbOperation running(m_turns);
    if (OsUsbLockFile share; running && !FollowPnpList(file, /*inturn=*/false) && AwaitOtherProgram(share))
        FollowPnpList(file, /*inturn=*/true);
    return OS_STS_SUCCESS;
}

// False when the scanner is there, but taken.
bool COsUsbImpl::FollowPnpList(COsFile* file, bool inturn)
{
    if (!m_pod->m_posusbprobe || !m_posusbinfo)
        return true;
    // A service that starts empties the list before it has looked for the scanner. That ends no scan.
    OsFileMonitorEvent change{};
    OsFileInfo list{};
    file->MonitorGetInfo(nullptr, nullptr, 0, nullptr, nullptr, nullptr, &change);
    if (IsConnected() && COsFile::GetFileInfo(change.szPath, &list) == OS_STS_SUCCESS && list.u64Size == 0)
        return true;
    OsUsbFind listed{};
    const bool online = m_pod->m_posusbprobe->Online(&listed, file);
    const bool moved = online && listed.eosusbwire != OS_USBWIRE_UNDEFINED && listed.eosusbwire != Wire();
    if (moved && listed.eosusbwire == OS_USBWIRE_STATICIP && !OsUsbPing(listed.szIpv4, 1, OS_SOCKETTLS_TRY, listed.szFolder))
        return true;

    const OsUsbHold held(m_vpvLockConnection);
    if (!held || m_turns.IsCalledOff())
        return true;
    if (moved) {
        if (Reopen(&listed) == OS_STS_SUCCESS)
            Relock();
        return !IsTaken();
    }
    TakeListedNames(listed);
    if (online) {
        Relock();
        const bool unheard = IsConnected() && !OwnerListens();
        if (Reconnect(/*iofailure=*/false, inturn) == OS_STS_SUCCESS || unheard)
            return true;
    } else {
        Disconnect(/*iofailure=*/false, /*lockpipe=*/false);
    }
    // Nobody shall wait for a scanner that this process can't use.
    if (IsDeviceLocked()) {
        m_blRelockPending = true;
        DeviceUnlock(/*force=*/true);
    }
    return !online || !IsTaken();
}

void COsUsbImpl::TakeListedNames(const OsUsbFind& listed)
{
    const std::lock_guard lock(m_mutexEntry);
    if (listed.eosusbwire != m_osusbinfo.eosusbwire)
        return;
    if (*listed.szDeviceFileName)
        OsUsbSetText(m_osusbinfo.szDeviceFileName, listed.szDeviceFileName);
    if (*listed.szMdnsName)
        OsUsbSetText(m_osusbinfo.szMdnsName, listed.szMdnsName);
}

void COsUsbImpl::Relock()
{
    if (std::exchange(m_blRelockPending, false))
        DeviceLock(kWatchRelockMs, "MonitorPnpList");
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
        StopPnpListWatch();
        return OS_STS_FAIL;
    }
    Destructor(/*releasewatch=*/false);
    m_blSkipPhysicalScannerLock = m_blDisconnectWontUnlock = m_blSessionEnd = m_blDeviceIsReady = false;

    const EOSSTS status = Rebuild(*entry, open);
    if (status != OS_STS_SUCCESS) {
        // The next change of the list tries again with these.
        if (!m_posusbinfo)
            AdoptEntry({*entry});
        if (!m_pod->m_oOsUsbOpen.pvHandle && (open.pvHandle = m_posusbinfo))
            StoreOpen(open, OsUsbIsNetwork(Wire()));
        SetConnection(OS_USBCONNECTION_DISCONNECTED);
    }
    exclusive.Release();
    if (status == OS_STS_SUCCESS)
        TellOwner(OS_USBCONNECTIONCHANGE_BACK);
    DeviceUnlock(/*force=*/true);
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
    if (status == OS_STS_SUCCESS)
        status = FindFirst(&entry, "models");
    if (status != OS_STS_SUCCESS)
        return status;
    open.osusbfind = entry;
    open.pvHandle = m_posusbinfo;
    return OpenAndLock(&open, /*lockports=*/true);
}
