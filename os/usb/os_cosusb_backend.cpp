#define OS_UNIT "os_cosusb"
// The USB back end of a transport, and what the probes, the device lock and the close ask of it.

#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_clibusb.h"
#include "os/usb/ports/os_copenusb.h"
#include "os/usb/ports/os_usblink.h"
#include "os/usb/search/os_cosusbprobe.h"

static constexpr unsigned kOpenusbDebugLevel = 2;

EOSSTS COsUsbImpl::CreateUsbBackEnd()
{
    DeleteUsbBackEnd();
    OsUsbPod& pod = *m_pod;
    const auto wake = [this] {
        CancelPing();
        WakeFollower();
    };
    if (CLibusb::UseLibusb()) {
        if ((pod.m_poslibusb = OsNew<CLibusb>()))
            pod.m_posusblink = OsNew<OsUsbLink>(*pod.m_poslibusb, wake);
        if (!pod.m_posusblink)
            OsLogError("CLibusb failed...");
    } else {
        if ((pod.m_posopenusb = OsNew<COpenUsb>())) {
            pod.m_posopenusb->OpenusbSetDebug(OsLogIsDebug() ? kOpenusbDebugLevel : 0, 0, OsUsbDebugCallback);
            pod.m_posusblink = OsNew<OsUsbLink>(*pod.m_posopenusb, wake);
        }
        if (!pod.m_posusblink)
            OsLogError("COpenUsb failed...");
    }
    if (!pod.m_posusblink) {
        DeleteUsbBackEnd();
        return OS_STS_FAIL;
    }
    HandBackEndToProbe();
    return OS_STS_SUCCESS;
}

void COsUsbImpl::DeleteUsbBackEnd()
{
    OsUsbPod& pod = *m_pod;
    EndUsbTransfers();
    CloseUsbDevice();
    OsDelete(pod.m_posusblink);
    OsDelete(pod.m_poslibusb);
    OsDelete(pod.m_posopenusb);
    HandBackEndToProbe();

    // The entry's device has gone with its library.
    const std::lock_guard lock(m_mutexEntry);
    m_osusbinfo.plibusbdevice = nullptr;
    m_osusbinfo.ulOpenusbId = 0;
}

void COsUsbImpl::HandBackEndToProbe()
{
    if (COsUsbProbe* const probe = m_pod->m_posusbprobe) {
        probe->SetLibusb(m_pod->m_poslibusb);
        probe->SetOpenUsb(m_pod->m_posopenusb);
    }
}

// ---- For the probes ----

EOSSTS COsUsb::GnuGetInfo(unsigned long openusbid, unsigned long, OsUsbInfo* info)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    OsUsbLink* const link = m_posusbimpl->m_pod->m_posusblink;
    return link && info ? link->port->GnuGetInfo(openusbid, *info) : OS_STS_FAIL;
}

void COsUsb::SetOpenusbdevidt(unsigned long id)
{
    OS_USB_FORWARD("");
    OS_USB_OPERATION();
    if (COpenUsb* const library = m_posusbimpl->m_pod->m_posopenusb) {
        library->SetOpenusbdevidtAdf(id);
        m_posusbimpl->SetUsbDevice(id);
    }
}

OsUsbInfo* COsUsb::SetLibusbDevice(unsigned long device)
{
    OS_USB_FORWARD("", nullptr);
    OS_USB_OPERATION(nullptr);
    if (CLibusb* const library = m_posusbimpl->m_pod->m_poslibusb) {
        library->SetLibusbDevice(reinterpret_cast<libusb_device*>(device));
        m_posusbimpl->SetUsbDevice(device);
    }
    return m_posusbimpl->m_posusbinfo;
}

void COsUsbImpl::SetUsbDevice(unsigned long device)
{
    const std::lock_guard lock(m_mutexEntry);
    m_pod->m_posusblink->port->SetDeviceOf(m_osusbinfo, device);
}

// ---- For the device lock ----

// Refused by another program: OS_STS_BUSY.
EOSSTS COsUsbImpl::ClaimUsbInterface()
{
    OsUsbLink* const link = m_pod->m_posusblink;
    const int result = link ? link->port->Claim() : 0;
    if (result == 0)
        return OS_STS_SUCCESS;
    OsLogError("usb>>> COsUsbImpl::DeviceLock: usb_claim_interface failed...%d %d %s", m_pod->m_oOsUsbOpen.u8Configuration,
               m_pod->m_oOsUsbOpen.u8Interface, link->port->Text(result));
    return link->port->Status(result) == OS_STS_OFFLINE ? OS_STS_OFFLINE : OS_STS_BUSY;
}

void COsUsbImpl::ReleaseUsbInterface()
{
    if (OsUsbLink* const link = m_pod->m_posusblink)
        link->port->ReleaseAll();
}

bool COsUsbImpl::HasLockInEndpoint()
{
    return m_pod->m_posusblink && m_pod->m_posusblink->haslockin;
}

// ---- For the close ----

// Whether the library or the departure is first to end a transfer is chance, so both answer alike.
void COsUsbImpl::CancelUsbTransfers(bool disconnected)
{
    if (OsUsbLink* const link = m_pod->m_posusblink)
        link->transfers.Abort(disconnected ? OS_STS_OFFLINE : OS_STS_CANCEL);
}

void COsUsbImpl::EndUsbTransfers()
{
    OsUsbLink* const link = m_pod->m_posusblink;
    if (!link)
        return;
    link->transfers.End(OS_STS_CANCEL, [link] { link->port->Unwatch(); });
    link->plugevents.Clear();
}

void COsUsbImpl::CloseUsbDevice()
{
    OsUsbLink* const link = m_pod->m_posusblink;
    if (!link)
        return;
    link->port->Close();
    link->haslockin = false;
}
