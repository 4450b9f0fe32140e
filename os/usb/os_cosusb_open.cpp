#define OS_UNIT "os_cosusb"
// Opening a scanner: what both wires do alike, and the steps on USB.

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_usblink.h"

namespace {

constexpr int kOpenLockAttempts = 6;
constexpr int kOpenLockPauseMs = 1000;
constexpr int kOpenReclaimPauseMs = 100;
constexpr unsigned long kOpenSmallChunk = 16384;
constexpr uint32_t kOpenPlatformWindows = 1;
constexpr int kOpenByResetPolicy = 2;  // ForceOpenUsbSetConfiguration
constexpr int kOpenResetWhole = 2;     // ForceUsbReset32

// What ForceUsbReset answers. Any other value resets each endpoint.
enum OpenResetPolicy { kOpenResetNone = 0, kOpenResetDevice = 2, kOpenResetHalts = 3 };

bool OpenIsPipe(EOSUSBPIPE pipe)
{
    return pipe > OS_USBPIPE_UNDEFINED && pipe < OS_USBPIPE_LAST;
}

// Why this opener doesn't get an interrupt pipe; null when it does.
const char* OpenInterruptObjection(int flags, bool monitor, bool network)
{
    const bool allowed = !(network && (flags & OS_USBPIPEFLAGS_REMOVEFROMNET));
    if (flags & OS_USBPIPEFLAGS_MONITORBUTTONEVENTS && !(monitor && allowed))
        return "Removing button monitor interrupt...";
    if (flags & OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS && monitor)
        return "Removing non-button monitor interrupt...";
    constexpr int wanted =
        OS_USBPIPEFLAGS_PAUSE | OS_USBPIPEFLAGS_MONITORBUTTONEVENTS | OS_USBPIPEFLAGS_NOTMONITORBUTTONEVENTS;
    return flags & wanted || (monitor && allowed) ? nullptr : "Removing interrupt line (we don't need it)...";
}

bool OpenKeepsPipe(const OsUsbOpen& open, const OsUsbOpenPipe& entry, bool network)
{
    const int flags = entry.eosusbpipeflags;
    if (!network && flags & OS_USBPIPEFLAGS_REMOVEFROMNET &&
        (COsCfg::IsWia() || (open.osusbfind.eosusbwire != OS_USBWIRE_USB && COsUsb::IsVelmondAvailable(false, nullptr)))) {
        OsLogDebug("Removing usbhttp endpoint...%d", entry.eosusbpipe);
        return false;
    }
    if (entry.eosusbpipe == OS_USBPIPE_INTERRUPT || flags & OS_USBPIPEFLAGS_BULKINTERRUPT) {
        if (const char* const objection = OpenInterruptObjection(flags, open.u8ButtonMonitor, network)) {
            OsLogDebug("%s", objection);
            return false;
        }
    }
    if (!network && flags & OS_USBPIPEFLAGS_REMOVEFROMWINDOWS &&
        COsCfg::InfoGetLong(OS_CFGINFO_OS_PLATFORM, 0, /*log=*/false) == kOpenPlatformWindows) {
        OsLogDebug("Removing endpoint on windows (OS_USBPIPEFLAGS_REMOVEFROMWINDOWS)...");
        return false;
    }
    return true;
}

// On the network the bulk-interrupt pipe is the interrupt pipe.
void OpenMergeInterruptPipes(OsUsbOpen& open)
{
    if (!open.aosusbopenpipe[OS_USBPIPE_BULKINTERRUPT].u8Endpoint)
        return;
    OsUsbOpenPipe& merged = open.aosusbopenpipe[OS_USBPIPE_INTERRUPT];
    merged = std::exchange(open.aosusbopenpipe[OS_USBPIPE_BULKINTERRUPT], {});
    merged.eosusbpipe = OS_USBPIPE_INTERRUPT;
    merged.eosusbpipeflags = static_cast<EOSUSBPIPEFLAGS>(merged.eosusbpipeflags & ~OS_USBPIPEFLAGS_BULKINTERRUPT);
}

void OpenDumpPipes(const OsUsbOpen& open)
{
    if (!OsLogIsDebug())
        return;
    OsLogAt(OS_LOG_DEVICEIO, "DMP : OsUsbOpen (internal)");
    for (int index = 0; index < OS_USBPIPE_LAST; ++index) {
        const OsUsbOpenPipe& entry = open.aosusbopenpipe[index];
        OsLogAt(OS_LOG_DEVICEIO, "DMP : index:                  ....%d", index);
        OsLogAt(OS_LOG_DEVICEIO, "DMP :   endpoint:             ....0x%02x", entry.u8Endpoint);
        OsLogAt(OS_LOG_DEVICEIO, "DMP :   pipe:                 ....%s%s",
                OsUsbLookupText(s_aosusblookuppipe, entry.eosusbpipe),
                entry.eosusbpipe == OS_USBPIPE_CONTROL ? " (this is bad)" : "");
        OsLogAt(OS_LOG_DEVICEIO, "DMP :   flags:                ....0x%x", entry.eosusbpipeflags);
        OsLogAt(OS_LOG_DEVICEIO, "DMP :   socketport:           ....%s", entry.szSocketPort);
    }
}

// Learns from an endpoint of the device what the description's pipes can do.
void OpenNoteEndpoint(OsUsbOpen& open, OsUsbLink& link, OsUsbEndpoint endpoint)
{
    const int type = endpoint.attributes & kOsUsbTypeMask;
    const int number = endpoint.address & kOsUsbEndpointNumber;
    const bool in = endpoint.address & kOsUsbIn;
    if (type != kOsUsbTypeBulk && type != kOsUsbTypeInterrupt) {
        OsLogError("usb>>> transfer_type...UNSUPPORTED, %s, %d", in ? "in" : "out", number);
        OsLogError("usb>>> endpoint...%x", endpoint.address);
        return;
    }
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> transfer_type...USB_ENDPOINT_TYPE_%s, %s, %d",
                 type == kOsUsbTypeBulk ? "BULK" : "INTERRUPT", in ? "in" : "out", number);
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> endpoint...%x", endpoint.address);

    const auto serves = [&](EOSUSBPIPE pipe) {
        return in && (open.aosusbopenpipe[pipe].u8Endpoint & kOsUsbEndpointNumber) == number;
    };
    if (type == kOsUsbTypeBulk && serves(OS_USBPIPE_LOCKIN))
        link.haslockin = true;
    // A true interrupt endpoint replaces its substitute. A reopen writes nothing here: other threads read the pipes then.
    OsUsbOpenPipe& substitute = open.aosusbopenpipe[OS_USBPIPE_BULKINTERRUPT];
    if (type == kOsUsbTypeInterrupt && serves(OS_USBPIPE_INTERRUPT) && substitute.eosusbpipe != OS_USBPIPE_UNDEFINED)
        substitute = {};
}

bool OpenSelectConfiguration(OsUsbPort& port, int wanted, bool bydefault)
{
    const std::optional<int> current = port.GetConfiguration();
    if (!current)
        return false;
    int select = OsCfgNumber(OS_CFGTAG_FORCEOPENUSBSETCONFIGURATION);
    if (select == kOpenByResetPolicy) {
        select = bydefault;
        OsLogDebug("usb>>> forceopenusbsetconfiguration 2 --> %d", select);
    }
    if (!select || *current > 1 || *current == wanted)
        return true;
    if (const int result = port.SetConfiguration(0)) {
        OsLogError("usb>>> usb_set_configuration failed...0 %s", strerror(errno));
        port.LogText(result);
    }
    OsLogDebug("usb>>> Multiple configurations detected");
    OsLogDebug("usb>>> usb_set_configuration succeeded");
    if (const int result = port.SetConfiguration(wanted)) {
        OsLogError("usb>>> usb_set_configuration failed...%d %s", wanted, strerror(errno));
        return port.LogText(result);
    }
    return true;
}

// Tells the service that the departure and arrival which follow are our doing.
void OpenAnnounceReclaim()
{
    if (std::string_view(OsCfgSetting(OS_CFGTAG_APPLICATION)).ends_with("corvath"))
        return;
    COsFile::WriteFile((OsCfgSetting(OS_CFGTAG_DEVICEDIRECTORYLEGACY) + std::string("/usbresetskip")).c_str(), "skip");
}

}  // namespace

// ---- Both wires ----

EOSSTS COsUsb::OpenAndLock(OsUsbOpen* open, bool lockports)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->OpenAndLock(open, lockports);
}

EOSSTS COsUsbImpl::OpenAndLock(OsUsbOpen* open, bool lockports)
{
    if (!m_posusbinfo) {
        OsLogError("usb>>> must call GetFirst first...");
        return OS_STS_FAIL;
    }
    if (open && !CompleteOpen(*open))
        return OS_STS_FAIL;
    if (!m_pod->m_lIsOpen)
        m_pod->m_vblIsClosing = false;

    const EOSUSBWIRE wire = open ? open->pvHandle->eosusbwire : Wire();
    if (OsUsbIsNetwork(wire))
        return OpenSocketAndDeviceLock(open, lockports);
    if (OsUsbIsBus(wire))
        return OpenAndDeviceLock(open);
    OsLogError("unrecognized eosusbwire...%d %p", wire, static_cast<void*>(open));
    return OS_STS_FAIL;
}

bool COsUsbImpl::CompleteOpen(OsUsbOpen& open)
{
    if (m_pod->m_lIsOpen) {
        OsLogError("usb>>> device is already open...");
        return false;
    }
    if (!open.pvHandle) {
        OsLogError("usb>>> must set OsUsbOpen.pvHandle to the appropriate OsUsbFind structure...");
        return false;
    }
    if (const std::string_view group = open.pvHandle->szGroup; group == "models" || group == "flatbed")
        open.u8Adf = group == "models";
    if (open.osusbfind.eosusbwire == OS_USBWIRE_UNDEFINED)
        open.osusbfind = CopyEntry();
    return Validate(&open.osusbfind);
}

EOSSTS COsUsbImpl::StoreOpen(const OsUsbOpen& open, bool network)
{
    if (!open.pvHandle) {
        OsLogError("usb>>> OsUsbOpen.pvHandle is null...");
        return OS_STS_FAIL;
    }
    AdoptEntry(*open.pvHandle);
    OsUsbOpen stored = open;
    std::ranges::fill(stored.aosusbopenpipe, OsUsbOpenPipe{});
    const std::span given(open.aosusbopenpipe, OS_USBPIPE_LAST);
    for (const OsUsbOpenPipe& entry : given) {
        if (!OpenIsPipe(entry.eosusbpipe))
            break;
        if (!OpenKeepsPipe(open, entry, network))
            continue;
        OsUsbOpenPipe& kept = stored.aosusbopenpipe[entry.eosusbpipe] = entry;
        kept.szSocketPort[sizeof kept.szSocketPort - 1] = '\0';
    }
    if (network) {
        OpenMergeInterruptPipes(stored);
    } else {
        m_pod->m_blLockEndpoint = std::ranges::any_of(given, [](const OsUsbOpenPipe& entry) {
            return entry.eosusbpipe == OS_USBPIPE_LOCKIN || entry.eosusbpipe == OS_USBPIPE_LOCKOUT;
        });
        OsLogDebugAt(OS_LOG_DEVICEIO, "DMP : blLockEndpoint:         ....%d", m_pod->m_blLockEndpoint);
    }
    m_pod->m_oOsUsbOpen = stored;
    return OS_STS_SUCCESS;
}

// ---- USB ----

EOSSTS COsUsbImpl::OpenAndDeviceLock(OsUsbOpen* open)
{
    const OsUsbHold connection(m_vpvLockConnection);
    if (!connection)
        return OS_STS_OFFLINE;
    if (open && StoreOpen(*open, /*network=*/false) != OS_STS_SUCCESS)
        return OS_STS_FAIL;

    OsUsbPod& pod = *m_pod;
    const bool reopen = pod.m_lIsOpen;
    bool locked = false;
    const EOSSTS status = OpenUsbInSteps(open ? open->i32LockTime : 0, reopen ? 1 : kOpenLockAttempts, locked);
    if (status == OS_STS_SUCCESS)
        GiveBackLostLocks();
    else
        UnwindUsbOpen(reopen, locked);
    return status;
}

// A scanner with lock pipes can be locked only when it is open. Any other is locked before it is touched.
EOSSTS COsUsbImpl::OpenUsbInSteps(int lockms, int attempts, bool& locked)
{
    OsUsbPod& pod = *m_pod;
    const bool locks = !pod.m_oOsUsbOpen.u8NoDeviceLock;
    pod.m_blClaimRefused = pod.m_blLockFileBusy = false;
    if (locks && !pod.m_blLockEndpoint) {
        if (const EOSSTS status = LockForUsbOpen(lockms, attempts))
            return status;
        locked = true;
    }
    if (pod.m_blSimulation)
        NoteThere();
    else if (!pod.m_posusblink || !OpenUsbDevice(*pod.m_posusblink))
        return pod.m_blClaimRefused ? OS_STS_BUSY : OS_STS_FAIL;
    if (locks && pod.m_blLockEndpoint && !pod.m_blSimulation) {
        if (const EOSSTS status = LockForUsbOpen(lockms, /*attempts=*/1))
            return status;
        locked = true;
    }

    pod.m_lIsOpen = 1;
    CalculateMaxChunkSize(Wire(), /*cached=*/false);
    if (const EOSSTS status = StartInterruptThread())
        return status;
    return pod.m_blSimulation ? OS_STS_SUCCESS : StartFollowing();
}

EOSSTS COsUsbImpl::LockForUsbOpen(int ms, int attempts)
{
    for (;;) {
        const EOSSTS status = DeviceLock(ms, "OpenAndDeviceLock");
        if (status == OS_STS_SUCCESS)
            return status;
        if (status == OS_STS_BUSY && --attempts > 0) {
            OsLogDebug("usb>>> unable to acquire device lock...<busy>");
            if (m_turns.Pause(kOpenLockPauseMs))
                continue;
        }
        OsLogDebug("usb>>> unable to acquire device lock...<%d>", status);
        return status;
    }
}

// After a failed reopen the transport stays open and listens to the bus, so that it follows the next arrival.
void COsUsbImpl::UnwindUsbOpen(bool reopen, bool locked)
{
    if (locked)
        DeviceUnlock(/*force=*/false);
    ReleaseUsbInterface();
    if (reopen) {
        if (m_pod->m_posusblink)
            DropUsbHandle(*m_pod->m_posusblink);
        NoteAway(OsUsbPresence::kGone);
        return;
    }
    m_pod->m_lIsOpen = 0;
    EndUsbTransfers();
    StopInterruptThread();
    CloseUsbDevice();
}

void COsUsbImpl::DropUsbHandle(OsUsbLink& link)
{
    link.transfers.End(OS_STS_OFFLINE, [&link] { link.port->Close(); });
}

bool COsUsbImpl::OpenUsbDevice(OsUsbLink& link)
{
    OsUsbOpen& open = m_pod->m_oOsUsbOpen;
    OsUsbPort& port = *link.port;
    DropUsbHandle(link);
    SetUsbDevice(port.Choose(port.DeviceOf(CopyEntry())));
    if (!port.CheckDescriptors(open) || !port.Open(open))
        return false;

    const int policy = ForceUsbReset();
    if (!OpenSelectConfiguration(port, open.u8Configuration, m_pod->m_posopenusb || policy != kOpenResetNone))
        return false;
    OsLogDebug("usb>>> usb_set_configuration succeeded...");
    if (const int result = port.Claim()) {
        OsLogError("usb>>> usb_claim_interface failed...%d %d %s", open.u8Configuration, open.u8Interface,
                   port.Text(result));
        m_pod->m_blClaimRefused = port.Status(result) != OS_STS_OFFLINE;
        return port.LogText(result);
    }
    const bool reclaim = WantsReclaim(open);
    OsLogDebug("usb>>> openusbreset: final setting: %d", reclaim);
    if (reclaim) {
        OpenAnnounceReclaim();
        OsLogDebug("usb>>> resetting the configuration and claiming the interface again...");
        ReclaimUsbInterface(OS_LOG_DEBUG);
    }
    if (!port.SelectAlternate(open) || !ReadUsbInfo(port) || !FindUsbEndpoints(link))
        return false;

    if (const int result = port.Watch())
        OsLogError("Unable to set event callback: %d:%s", result, port.Text(result));
    ResetUsbEndpoints(port, policy);
    const unsigned long packet = CopyEntry().u32MaxBulkXfer;
    link.transfers.Begin(m_pod->m_blIs16KLimit || packet == 0 ? kOpenSmallChunk : packet);
    NoteThere();
    return true;
}

void COsUsbImpl::ReclaimUsbInterface(EOSLOGFLAG level)
{
    OsUsbPort& port = *m_pod->m_posusblink->port;
    const OsUsbOpen& open = m_pod->m_oOsUsbOpen;
    const auto step = [level](const char* name, int result, int value) {
        if (level != OS_LOG_DEBUG || OsLogIsDebug())
            OsLogAt(level, "usb>>> %s...%d %d", name, result, value);
        COsTime::Sleep(kOpenReclaimPauseMs, OS_UNIT, __LINE__);
    };
    COsTime::Sleep(kOpenReclaimPauseMs, OS_UNIT, __LINE__);
    step("ReleaseInterface", port.Release(), open.u8Interface);
    step("SetConfiguration", port.SetConfiguration(0), 0);
    step("SetConfiguration", port.SetConfiguration(open.u8Configuration), open.u8Configuration);
    step("ClaimInterface", port.Claim(), open.u8Interface);
}

bool COsUsbImpl::ReadUsbInfo(OsUsbPort& port)
{
    const OsUsbOpen& open = m_pod->m_oOsUsbOpen;
    OsUsbInfo info = CopyEntry();
    if (port.GnuGetInfo(port.DeviceOf(info), info) != OS_STS_SUCCESS) {
        OsLogError("usb>>> GnuGetInfo failed...%d %d %d %s", open.u8Configuration, open.u8Interface, open.u8Alternate,
                   strerror(errno));
        return false;
    }
    // Field by field: during a reopen other threads read the rest.
    const std::lock_guard lock(m_mutexEntry);
    const char* const known = m_osusbinfo.szSerialNumber;
    if (m_pod->m_lIsOpen && *known && *info.szSerialNumber && strcmp(known, info.szSerialNumber) != 0) {
        OsLogError("usb>>> this is another scanner...<%s> <%s>", info.szSerialNumber, known);
        return false;
    }
    // One that is just leaving tells nothing: then what is known stays.
    for (const auto text : {&OsUsbInfo::szMfg, &OsUsbInfo::szMdl, &OsUsbInfo::szSerialNumber, &OsUsbInfo::szUsbSerialNumber})
        if (*(info.*text))
            std::ranges::copy(info.*text, m_osusbinfo.*text);
    for (const auto limit :
         {&OsUsbInfo::u32MaxCtrlXfer, &OsUsbInfo::u32MaxBulkXfer, &OsUsbInfo::u32MaxIntrXfer, &OsUsbInfo::u32MaxIsocXfer})
        m_osusbinfo.*limit = info.*limit;
    m_osusbinfo.eosusbversion = info.eosusbversion;
    return true;
}

bool COsUsbImpl::FindUsbEndpoints(OsUsbLink& link)
{
    OsUsbOpen& open = m_pod->m_oOsUsbOpen;
    const std::optional<OsUsbInterfaces> interfaces = link.port->ListEndpoints(open);
    if (!interfaces)
        return false;
    for (size_t number = 0; number < interfaces->size(); ++number) {
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> ---------- Interface %zu ----------", number);
        for (const OsUsbEndpoint endpoint : (*interfaces)[number])
            OpenNoteEndpoint(open, link, endpoint);
    }
    OpenDumpPipes(open);
    return true;
}

std::vector<std::pair<EOSUSBPIPE, uint8_t>> COsUsbImpl::ResettableEndpoints() const
{
    std::vector<std::pair<EOSUSBPIPE, uint8_t>> endpoints;
    for (const OsUsbOpenPipe& entry : m_pod->m_oOsUsbOpen.aosusbopenpipe) {
        if (!entry.u8Endpoint || entry.eosusbpipe == OS_USBPIPE_CONTROL)
            continue;
        const bool in = !OsUsbIsOutPipe(entry.eosusbpipe) && entry.eosusbpipe != OS_USBPIPE_INTERRUPT;
        endpoints.emplace_back(entry.eosusbpipe, entry.u8Endpoint | (in ? kOsUsbIn : 0));
    }
    return endpoints;
}

void COsUsbImpl::ResetUsbEndpoints(OsUsbPort& port, int policy)
{
    if (policy == kOpenResetNone) {
        OsLogDebug("usb>>> IOCTL_RESET_PIPE is disabled (returning success and continuing)...");
        return;
    }
    if (policy == kOpenResetDevice)
        return port.ResetDevice();
    if (OsCfgNumber(OS_CFGTAG_FORCEUSBRESET32) == kOpenResetWhole) {
        OsLogDebug("usb>>> IOCTL_RESET_PIPE (ClearHalt)...%s", m_pod->m_posopenusb ? "" : "(skipped)");
        if (m_pod->m_posopenusb)
            port.ResetDevice();
        return;
    }
    OsLogDebug("usb>>> IOCTL_RESET_PIPE...");
    for (const auto& [pipe, address] : ResettableEndpoints()) {
        if (policy == kOpenResetHalts) {
            OsLogDebug("usb>>> Reset (ClearHalt)...%d", pipe);
            port.ClearHalt(address);
        } else {
            const bool done = port.ResetEndpoint(address);
            OsLogDebug("usb>>> Reset (ResetEp)...%d%s", pipe, done ? "" : " (skipped)");
        }
    }
}
