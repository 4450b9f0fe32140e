#define OS_UNIT "os_cosusb"
// Follows an open USB scanner when it is pulled out and comes back. All of it runs on the thread of OsUsbPlugEvents.

#include "os/usb/os_cosusbimpl.h"
#include "os/usb/os_usblink.h"

static constexpr int kHotplugDescriptorAttempts = 300;
static constexpr int kHotplugDescriptorPauseMs = 100;

bool COsUsbImpl::FollowPlugEvent(const OsUsbPlugEvent& event)
{
    const OsUsbOperation running(m_turns);
    if (!running)
        return false;
    std::optional<OsUsbHold> connection(std::in_place, m_vpvLockConnection);
    if (!*connection || m_turns.IsCalledOff())
        return false;
    if (!m_pod->m_lIsOpen)
        return true;

    OsUsbLink& link = *m_pod->m_posusblink;
    if (event.kind == OsUsbPlugEvent::kLeft && event.device == link.port->DeviceOf(CopyEntry())) {
        link.transfers.MarkLost();
        if (IsConnected())
            OsLogError("!!! Device has been removed...%p", reinterpret_cast<void*>(event.device));
    }
    if (link.transfers.IsLost() && IsConnected())
        Disconnect(/*iofailure=*/false, /*lockpipe=*/false);
    if (!m_pod->m_lIsOpen)
        return true;  // the owner has closed from his callback
    if (event.kind != OsUsbPlugEvent::kArrived || IsConnected() || (event.searches && !m_blLost) ||
        !IsOwnScanner(*link.port, event.device))
        return true;
    SetUsbDevice(link.port->Choose(event.device));
    OsLogError("!!! Device has been added...%p", reinterpret_cast<void*>(event.device));
    Reconnect(/*iofailure=*/false);
    if (IsTaken()) {
        connection.reset();
        if (OsUsbLockFile share; AwaitOtherProgram(share)) {
            connection.emplace(m_vpvLockConnection);
            if (*connection && m_pod->m_lIsOpen && !IsConnected())
                Reconnect(/*iofailure=*/false, /*inturn=*/true);
        }
        if (m_turns.IsCalledOff())
            return false;
    }
    // Another computer may keep it for long. One that was opened on the network has a thread which looks for it.
    if (m_blLost && !m_blPnpListMonitorBorrowed)
        link.plugevents.Repeat(event, OsUsbSearchPause(event.searches));
    return true;
}

// Another one of the model isn't: the lock and the owner's data go by the serial number.
bool COsUsbImpl::IsOwnScanner(OsUsbPort& port, unsigned long device)
{
    std::optional<OsUsbIds> ids = port.ReadArrivingIds(device);
    for (int attempt = 1; !ids && attempt < kHotplugDescriptorAttempts && m_turns.Pause(kHotplugDescriptorPauseMs);
         ++attempt)
        ids = port.ReadArrivingIds(device);
    const OsUsbInfo entry = CopyEntry();
    if (!ids || !ids->u16Vid || !ids->u16Pid || ids->u16Vid != entry.lVid || ids->u16Pid != entry.lPid)
        return false;
    const std::string serial = port.ReadSerialNumber(device);
    return serial.empty() || !*entry.szSerialNumber || serial == entry.szSerialNumber;
}
