#define OS_UNIT "os_cosusb"
// What the USB bus tells of an open scanner: that it was pulled out, and that it is plugged in again.

#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_usblink.h"

static constexpr int kHotplugDescriptorAttempts = 300;
static constexpr int kHotplugDescriptorPauseMs = 100;

// On the thread that follows the scanner. False when the owner was told that it has gone, and may have closed.
bool COsUsbImpl::FollowBus()
{
    const OsUsbHold held(m_vpvLockConnection);
    OsUsbLink* const link = m_pod->m_posusblink;
    if (!held || !link || !m_pod->m_lIsOpen)
        return true;
    while (!link->transfers.IsLost() || !IsConnected()) {
        const std::optional<OsUsbPlugEvent> event = link->plugevents.Take();
        if (!event || m_turns.IsCalledOff())
            return true;
        if (!event->arrived && event->device == link->port->DeviceOf(CopyEntry())) {
            link->transfers.MarkLost();
            SetUsbDevice(0);
        } else if (event->arrived && !IsConnected() && IsOwnScanner(*link->port, event->device)) {
            SetUsbDevice(link->port->Choose(event->device));
            m_blNews = true;
        }
    }
    Disconnect(/*iofailure=*/false, /*lockpipe=*/false);
    return false;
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

// As long as the device that was open hasn't left.
bool COsUsbImpl::IsOnBus()
{
    OsUsbLink* const link = m_pod->m_posusblink;
    return m_pod->m_lIsOpen && link && OsUsbIsBus(Wire()) && link->port->DeviceOf(CopyEntry());
}
