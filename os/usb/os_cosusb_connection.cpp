#define OS_UNIT "os_cosusb"

// A scanner that goes and comes back. Whoever notices reports here; the owner is told through his callback.

#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr int kConnectionBusyAttempts = 50;
constexpr int kConnectionBusyPauseMs = 100;
constexpr int kConnectionOtherProgramMs = 250;

EOSSTS ConnectionCallbackFailed(EOSSTS status)
{
    OsLogError("!!! OS_USBCALLBACK_CONNECTIONCHANGED callback failed...%d", status);
    return status;
}

}  // namespace

// ---- Where the scanner is. Its module reads the connection in the entry ----

OsUsbPresence COsUsbImpl::Presence()
{
    const std::lock_guard lock(m_mutexEntry);
    return m_presence;
}

bool COsUsbImpl::IsConnected()
{
    const OsUsbPresence presence = Presence();
    return presence == OsUsbPresence::kThere || presence == OsUsbPresence::kBack;
}

void COsUsbImpl::NoteThere()
{
    {
        const std::lock_guard lock(m_mutexEntry);
        if (m_presence == OsUsbPresence::kClosed)
            m_presence = OsUsbPresence::kThere;
        else if (m_presence != OsUsbPresence::kThere)
            m_presence = OsUsbPresence::kBack;
        m_osusbinfo.eosusbconnection = OS_USBCONNECTION_CONNECTED;
    }
    WakeFollower();
}

void COsUsbImpl::NoteAway(OsUsbPresence presence)
{
    {
        const std::lock_guard lock(m_mutexEntry);
        m_presence = presence;
        const bool closed = presence == OsUsbPresence::kClosed && !m_pod->m_lIsOpen;
        m_osusbinfo.eosusbconnection = closed ? OS_USBCONNECTION_CLOSED : OS_USBCONNECTION_DISCONNECTED;
    }
    WakeFollower();
}

bool COsUsbImpl::TakeReturn()
{
    const std::lock_guard lock(m_mutexEntry);
    if (m_presence != OsUsbPresence::kBack)
        return false;
    m_presence = OsUsbPresence::kThere;
    return true;
}

// ---- Its changes ----

EOSSTS COsUsbImpl::OsUsbSetConnection(EOSUSBCONNECTION state, bool iofailure, bool lockpipe, const OsUsbFailedPipe* failed)
{
    OsLogDebug("OsUsbSetConnection: %d %d %d", state, iofailure, lockpipe);
    const OsUsbOperation running(m_turns);
    if (!m_posusbinfo) {
        OsLogError("OsUsbSetConnection: m_posusbinfo is NULL...");
        return OS_STS_FAIL;
    }
    if (!running || m_turns.IsCalledOff() || m_pod->m_vblIsClosing) {
        OsLogError("OsUsbSetConnection: m_vblIsClosing is true, so skip connection changes...");
        return OS_STS_SUCCESS;
    }
    if (state != OS_USBCONNECTION_CONNECTED && state != OS_USBCONNECTION_DISCONNECTED) {
        OsLogError("OsUsbSetConnection: unrecognized a_eosusbconnection...%d", state);
        return OS_STS_FAIL;
    }
    // From within a change or a lock exchange: that one fails, and clears up.
    if (m_vpvLockConnection.IsMine() || m_vpvLockDevice.IsMine()) {
        if (state == OS_USBCONNECTION_DISCONNECTED)
            NoteAway(OsUsbPresence::kGone);
        return OS_STS_SUCCESS;
    }
    const OsUsbHold held(m_vpvLockConnection);
    if (!held || (failed && m_pod->m_sockets.Get(failed->pipe) != failed->socket))
        return OS_STS_SUCCESS;
    return state == OS_USBCONNECTION_CONNECTED ? Reconnect() : Disconnect(iofailure, lockpipe);
}

// Under m_vpvLockConnection.
EOSSTS COsUsbImpl::Reconnect(bool inturn)
{
    if (Presence() == OsUsbPresence::kThere)
        return TellOwner(OS_USBCONNECTIONCHANGE_STILLTHERE);
    const OsUsbHold held(m_vpvLockDevice);
    if (!held)
        return OS_STS_OFFLINE;
    // Else a lock of the owner's was quicker. After a move that failed it has connected what isn't open.
    const bool opens = !IsConnected() || !m_pod->m_lIsOpen;
    if (opens && Presence() != OsUsbPresence::kClosed)
        OsLogError("!!! Device has been added...");
    if (const EOSSTS opened = opens ? OpenAgain(inturn) : OS_STS_SUCCESS; opened != OS_STS_SUCCESS) {
        DeviceUnlock(/*force=*/true);
        NoteAway(OsUsbPresence::kGone);
        return opened;
    }

    const bool tell = TakeReturn() && !m_blSessionEnd && OwnerListens();
    const EOSSTS told = tell ? TellOwner(OS_USBCONNECTIONCHANGE_BACK) : OS_STS_SUCCESS;
    if (told != OS_STS_SUCCESS) {
        ConnectionCallbackFailed(told);
        DropConnection(OsUsbPresence::kDropped);
    }
    // The open took a reference.
    if (opens && !m_pod->m_oOsUsbOpen.u8NoDeviceLock && !m_blDisconnectWontUnlock)
        DeviceUnlock(/*force=*/told != OS_STS_SUCCESS);
    return told;
}

EOSSTS COsUsbImpl::OpenAgain(bool inturn)
{
    if (OsUsbIsNetwork(Wire())) {
        FreeSockets();  // a loss that was only marked has left them
        return OpenSocketAndDeviceLock(nullptr, /*lockports=*/true);
    }
    if (!OsUsbIsBus(Wire())) {
        OsLogError("OsUsbSetConnection: unrecognized eosusbwire...%d", Wire());
        return OS_STS_FAIL;
    }
    // This process's other transports share the lock file, and each has the interface for a while.
    for (int left = inturn ? kConnectionBusyAttempts : 1;; --left) {
        const EOSSTS status = OpenAndLock(nullptr, /*lockports=*/true);
        if (status == OS_STS_SUCCESS || !IsTaken() || left == 1 || !m_turns.Pause(kConnectionBusyPauseMs))
            return status;
    }
}

// All programs that follow a scanner open it at the same moment. After such a try: whether another one was quicker. Another
// computer doesn't count: it may keep the scanner for hours, and nobody shall wait here for that.
bool COsUsbImpl::IsTaken()
{
    return !IsConnected() && (m_pod->m_blClaimRefused || m_pod->m_blLockFileBusy);
}

// That program may keep it for long. Waits for its lock file, under no lock, and takes a share in it. False when the calling
// thread is called off.
bool COsUsbImpl::AwaitOtherProgram(OsUsbLockFile& share)
{
    if (!m_pod->m_posfileDeviceLock || m_pod->m_oOsUsbOpen.u8NoDeviceLock)
        return true;
    if (const OsUsbHold held(m_vpvLockDevice); !held)
        return false;
    else
        share.m_szLockPath = DeviceLockPath();
    EOSSTS status;
    while ((status = TryLockFile(share, "devicelock.return")) == OS_STS_BUSY)
        if (!m_turns.Pause(kConnectionOtherProgramMs))
            return false;
    return status == OS_STS_SUCCESS;
}

// Under m_vpvLockConnection. The transfers end first: who holds the device lock may be waiting for one.
EOSSTS COsUsbImpl::Disconnect(bool iofailure, bool lockpipe)
{
    if (!iofailure && !IsConnected())
        return OS_STS_SUCCESS;
    if (!iofailure)
        OsLogError("!!! Device has been removed...");
    const bool interrupts = m_pod->m_blInterruptRequest || m_pod->m_blInterruptLost;
    // Before its first lock it hasn't been there for the owner: he won't hear that it is back.
    DropConnection(iofailure && m_lTaskId == 0 ? OsUsbPresence::kClosed : OsUsbPresence::kGone);
    if (!(iofailure && lockpipe))
        EndLostLock(/*owed=*/interrupts);
    if (iofailure || m_blSessionEnd || !OwnerListens())
        return OS_STS_SUCCESS;

    m_blDeviceIsReady = false;
    const EOSSTS told = TellOwner(OS_USBCONNECTIONCHANGE_GONE);
    return told == OS_STS_SUCCESS ? told : ConnectionCallbackFailed(told);
}

bool COsUsbImpl::OwnerListens() const
{
    return m_callbacks.Get(OS_USBPIPE_LAST, OS_USBCALLBACK_CONNECTIONCHANGED).pfn;
}

EOSSTS COsUsbImpl::TellOwner(EOSUSBCONNECTIONCHANGE change)
{
    OsUsbCallback record{};
    record.eosusbconnection = change;
    return InvokeCallback(OS_USBPIPE_LAST, OS_USBCALLBACK_CONNECTIONCHANGED, record);
}

EOSSTS COsUsbImpl::InvokeCallback(EOSUSBPIPE pipe, EOSUSBCALLBACK kind, OsUsbCallback& record)
{
    const OsUsbRegistered callback = m_callbacks.Get(pipe, kind);
    if (!callback.pfn || m_pod->m_vblIsClosing || m_turns.IsCalledOff())
        return OS_STS_OFFLINE;
    record.u64Size = sizeof(record);
    record.eosusbpipe = pipe == OS_USBPIPE_LAST ? OS_USBPIPE_UNDEFINED : pipe;
    record.eosusbcallback = kind;
    record.pvArg = callback.pvArg;
    record.posusb = m_posusb;
    OsLogDebug("usb>>> InvokeCallback begin (%d %d)", pipe, kind);
    const EOSSTS status = callback.pfn(&record);
    OsLogDebug("usb>>> InvokeCallback end   (%d %d) returned=%d", pipe, kind, status);
    return status;
}

// The transport looks for itself.
EOSSTS COsUsb::SetDeviceConnection(EOSUSBCONNECTION a_eosusbconnection)
{
    OS_USB_FORWARD("usb>>> ", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    OsLogDebug("usb>>> set device connection...%d", a_eosusbconnection);
    if (a_eosusbconnection != OS_USBCONNECTION_CONNECTED && a_eosusbconnection != OS_USBCONNECTION_DISCONNECTED) {
        OsLogError("usb>>> unrecognized a_eosusbconnection...%d", a_eosusbconnection);
        return OS_STS_FAIL;
    }
    m_posusbimpl->WakeFollower();
    return OS_STS_SUCCESS;
}
