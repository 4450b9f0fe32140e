#define OS_UNIT "os_cosusb"

// The close: in full, or only of the connection to a scanner that may come back.

#include "os/core/os_costime.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr int kCloseAttempts = 100;
constexpr int kCloseTransfersMs = 5000;

}  // namespace

void COsUsb::Close(bool a_blDisconnectOnly, const char* a_szFile, long a_lLine)
{
    if (!m_posusbimpl)
        return;
    for (int attempt = 0; attempt < kCloseAttempts; ++attempt) {
        if (m_posusbimpl->Close(a_blDisconnectOnly, a_szFile, static_cast<int>(a_lLine)) == OS_STS_SUCCESS)
            return;
        COsTime::Sleep(kOsUsbCloseRetryMs, OS_UNIT, __LINE__);
    }
    OsLogError("Unable to fully close COsUsbImpl, exiting anyways...");
}

// OS_STS_BUSY while another close runs.
EOSSTS COsUsbImpl::Close(bool disconnectonly, const char* caller, int line)
{
    OsLogDebug("usb>>> closing osusb...%d <%s@%d>", disconnectonly, caller ? caller : "", line);
    if (m_blSkipClose) {
        OsLogDebug("usb>>> closing osusb (skip requested)...");
        return OS_STS_SUCCESS;
    }
    if (m_blCloseBusy.exchange(true)) {
        OsLogDebug("usb>>> closing osusb (busy)...");
        return OS_STS_BUSY;
    }
    if (disconnectonly) {
        // After a move that failed nothing is open, but it is looked for.
        const OsUsbOperation running(m_turns);
        if (running && (HasSomethingOpen() || Presence() == OsUsbPresence::kGone))
            DropConnection(OsUsbPresence::kDropped);
    } else if (OsUsbExclusive exclusive(m_turns, /*wait=*/m_interruptthread != std::this_thread::get_id()); !exclusive) {
        // The move waits for the end of this very thread, and then goes no further.
        OsLogDebug("usb>>> closing osusb (left to the reopen)...");
        m_blCloseLeftToReopen = true;
    } else {
        EndOperations(exclusive);
        StopFollowing();
        if (HasSomethingOpen())
            CloseFully();
    }
    m_blCloseBusy = false;
    return OS_STS_SUCCESS;
}

bool COsUsbImpl::HasSomethingOpen()
{
    if (!m_posusbinfo)
        OsLogDebug("usb>>> closing osusb (ppod->m_posusbinfo is null)...");
    else if (!m_pod->m_lIsOpen)
        OsLogDebug("usb>>> closing osusb (ppod->m_lIsOpen is 0)...");
    return m_posusbinfo && m_pod->m_lIsOpen;
}

// The transport stays open, with its description and its threads. Other operations may be running.
void COsUsbImpl::DropConnection(OsUsbPresence presence)
{
    const bool unlock = !m_pod->m_blInterruptRequest && !IsConnected();
    OsLogDebug("usb>>> disconnect path...");
    // First, so that the transfers which end here find the scanner gone.
    m_blDeviceIsReady = false;
    NoteAway(presence);
    FreeSockets();
    CancelUsbTransfers(/*disconnected=*/true);
    if (unlock) {
        OsLogDebug("usb>>> closing osusb (DeviceUnlock)...");
        EndLostLock(/*owed=*/false);
    }
}

// Returns when no other thread is inside the transport any longer.
void COsUsbImpl::EndOperations(OsUsbExclusive& exclusive)
{
    const auto cancel = [this] {
        m_pod->m_sockets.CancelUsed();
        CancelPing();
        CancelUsbTransfers();
    };
    if (exclusive.Drain(kCloseTransfersMs, cancel))
        return;
    EndUsbTransfers();  // lets go of those that wait for a transfer which never completes
    exclusive.Drain(OsUsbTurns::kForever, cancel);
}

// With the transport to itself.
void COsUsbImpl::CloseFully()
{
    OsUsbPod& pod = *m_pod;
    pod.m_lIsOpen = 0;
    pod.m_vblIsClosing = true;
    OsLogDebug("usb>>> closing osusb (DeviceUnlock)...");
    DeviceUnlock(/*force=*/true);
    OsLogDebug("usb>>> close path...");
    ReleaseWire();

    m_blDeviceIsReady = false;
    NoteAway(OsUsbPresence::kClosed);
    if (!pod.m_oOsUsbOpen.u8EventChannel)
        pod.m_oOsUsbOpen = {};
    // The next open may be of another scanner.
    pod.m_blHasInquiry = false;
    pod.m_szLockMode.clear();
    if (pod.m_posfileDeviceLock)
        pod.m_posfileDeviceLock.emplace();
    m_posusbinfo = nullptr;
    OsLogDebug("usb>>> closing osusb: we are completely closed...");
}

// Sockets, transfers, the interrupt thread that waits for one of them, and the device.
void COsUsbImpl::ReleaseWire()
{
    FreeSockets();
    EndUsbTransfers();
    StopInterruptThread();
    CloseUsbDevice();
}
