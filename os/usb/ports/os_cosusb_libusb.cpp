#define OS_UNIT "os_cosusb"
// The transport's device on libusb-1.0.

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <span>

#include "os/core/os_habits.h"
#include "os/usb/ports/os_clibusb.h"
#include "os/usb/ports/os_usblink.h"
#include "os/usb/ports/os_usbtrace.h"

namespace {

struct LibusbSpeed {
    int speed;
    int version;
    uint32_t packet;
};
constexpr LibusbSpeed kLibusbSpeeds[] = {
    {LIBUSB_SPEED_LOW, 0x100, 8},
    {LIBUSB_SPEED_FULL, OS_USBVERSION_1, 64},
    {LIBUSB_SPEED_HIGH, OS_USBVERSION_2, 512},
};
constexpr LibusbSpeed kLibusbOtherSpeed = {LIBUSB_SPEED_SUPER, OS_USBVERSION_3, 1024};

libusb_device* LibusbDeviceOf(OsUsbDeviceId device)
{
    return reinterpret_cast<libusb_device*>(device);
}

OsUsbDeviceId LibusbIdOf(libusb_device* device)
{
    return reinterpret_cast<OsUsbDeviceId>(device);
}

EOSSTS LibusbTransferStatus(libusb_transfer_status status)
{
    switch (status) {
    case LIBUSB_TRANSFER_COMPLETED: return OS_STS_SUCCESS;
    case LIBUSB_TRANSFER_TIMED_OUT: return OS_STS_TIMEOUT;
    case LIBUSB_TRANSFER_CANCELLED: return OS_STS_CANCEL;
    case LIBUSB_TRANSFER_NO_DEVICE: return OS_STS_OFFLINE;
    default: return OsUsbPort::Unhandled(status);
    }
}

class LibusbPort final : public OsUsbPort {
public:
    LibusbPort(CLibusb& library, OsUsbLink& link) : m_library(library), m_link(link) {}

    const char* Text(int result) override { return m_library.LibusbStrerror(result); }
    EOSSTS Status(int result) override;

    OsUsbDeviceId DeviceOf(const OsUsbInfo& entry) override { return LibusbIdOf(entry.plibusbdevice); }
    void SetDeviceOf(OsUsbInfo& entry, OsUsbDeviceId device) override { entry.plibusbdevice = LibusbDeviceOf(device); }
    std::optional<OsUsbIds> ReadArrivingIds(OsUsbDeviceId device) override;
    std::string ReadSerialNumber(OsUsbDeviceId device) override
    {
        return m_library.ReadSerialNumber(LibusbDeviceOf(device));
    }
    EOSSTS GnuGetInfo(OsUsbDeviceId, OsUsbInfo& info) override;

    OsUsbDeviceId Choose(OsUsbDeviceId device) override;
    bool CheckDescriptors(const OsUsbOpen& open) override;
    bool Open(const OsUsbOpen&) override;
    void Close() override;
    std::optional<int> GetConfiguration() override;
    int SetConfiguration(int configuration) override { return m_library.LibusbSetConfiguration(configuration); }
    bool SelectAlternate(const OsUsbOpen&) override { return true; }
    std::optional<OsUsbInterfaces> ListEndpoints(const OsUsbOpen&) override;

    int Claim() override { return m_library.LibusbClaimInterface(); }
    int Release() override { return m_library.LibusbReleaseInterface(); }
    void ReleaseAll() override;
    void ResetDevice() override { m_library.LibusbResetDevice(); }
    void ClearHalt(uint8_t address) override { m_library.LibusbClearHalt(address); }
    bool ResetEndpoint(uint8_t) override { return false; }

    int Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count) override;
    int Submit(const OsUsbTransfer& transfer) override;
    int Cancel(EOSUSBPIPE pipe) override { return m_library.LibusbCancelTransfer(m_transfers[pipe]); }
    void Abandon(EOSUSBPIPE pipe) override { m_library.LibusbForgetTransfer(m_transfers[pipe].exchange(nullptr)); }
    void FreeTransfers() override;

    int Watch() override;
    void Unwatch() override { m_library.LibusbHotplugDeregisterCallback(); }

private:
    static void OsUsbLibusbIoctlCallback(libusb_transfer* transfer);
    static int OsUsbLibusbPnpEventLaunchpad(libusb_context*, libusb_device* device, libusb_hotplug_event event, void* port);
    void LibusbPnpEvent(libusb_device* device, libusb_hotplug_event event);

    CLibusb& m_library;
    OsUsbLink& m_link;
    libusb_config_descriptor* m_configuration = nullptr;                           // from CheckDescriptors on; the library's
    std::array<std::atomic<libusb_transfer*>, OS_USBPIPE_LAST + 1> m_transfers{};  // each is used again and again
};

EOSSTS LibusbPort::Status(int result)
{
    switch (result) {
    case LIBUSB_SUCCESS: return OS_STS_SUCCESS;
    case LIBUSB_ERROR_TIMEOUT: return OS_STS_TIMEOUT;
    case LIBUSB_ERROR_NO_DEVICE: return OS_STS_OFFLINE;
    default: return OS_STS_FAIL;
    }
}

std::optional<OsUsbIds> LibusbPort::ReadArrivingIds(OsUsbDeviceId device)
{
    libusb_device_descriptor descriptor{};
    if (const int result = m_library.LibusbGetDeviceDescriptor(&descriptor, LibusbDeviceOf(device))) {
        OsLogError("usb>>> Unable to Get Device Descriptor on LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED (will retry): %d", result);
        LogText(result);
        return std::nullopt;
    }
    return OsUsbIds{descriptor.idVendor, descriptor.idProduct};
}

EOSSTS LibusbPort::GnuGetInfo(OsUsbDeviceId, OsUsbInfo& info)
{
    libusb_device_descriptor descriptor{};
    if (const int result = m_library.LibusbGetDeviceDescriptor(&descriptor)) {
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> LibusbOpen LibusbGetDeviceDescriptor...%d", result);
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> %s", Text(result));
        return OS_STS_FAIL;
    }
    const auto read = [this](uint8_t index, auto& text) {
        m_library.LibusbGetStringDescriptorAscii(index, reinterpret_cast<unsigned char*>(text), sizeof text);
    };
    read(descriptor.iManufacturer, info.szMfg);
    read(descriptor.iProduct, info.szMdl);
    read(descriptor.iSerialNumber, info.szSerialNumber);
    std::ranges::copy(info.szSerialNumber, info.szUsbSerialNumber);

    const auto known = std::ranges::find(kLibusbSpeeds, m_library.LibusbGetDeviceSpeed(), &LibusbSpeed::speed);
    const LibusbSpeed& speed = known == std::end(kLibusbSpeeds) ? kLibusbOtherSpeed : *known;
    info.eosusbversion = static_cast<EOSUSBVERSION>(speed.version);
    info.u32MaxBulkXfer = speed.packet;
    info.u32MaxIntrXfer = kOsUsbInterruptBytes;
    info.u32MaxIsocXfer = 0;
    LogSpeed(info);
    return OS_STS_SUCCESS;
}

OsUsbDeviceId LibusbPort::Choose(OsUsbDeviceId device)
{
    m_library.GetDeviceDone();
    if (device)
        m_library.SetLibusbDevice(LibusbDeviceOf(device));
    return LibusbIdOf(m_library.CurrentDevice());
}

bool LibusbPort::CheckDescriptors(const OsUsbOpen& open)
{
    OsLogDebug("usb>>> libusb_get_device_descriptor(%lu)", LibusbIdOf(m_library.CurrentDevice()));
    libusb_device_descriptor device{};
    if (const int result = m_library.LibusbGetDeviceDescriptor(&device)) {
        OsLogError("usb>>> libusb_get_device_descriptor: unable to get device descriptor: %d", result);
        return LogText(result);
    }
    if (!HasConfiguration(open, device.bNumConfigurations))
        return false;
    if (const int result = m_library.LibusbGetConfigDescriptor(&m_configuration)) {
        OsLogError("usb>>> libusb_get_config_descriptor: unable to get config descriptor: %d", result);
        return LogText(result);
    }
    const bool described = m_configuration->bNumInterfaces > 0 && m_configuration->interface[0].num_altsetting > 0;
    return HasInterface(open, m_configuration->bNumInterfaces) &&
           HasEndpoints(open, described ? m_configuration->interface[0].altsetting[0].bNumEndpoints : 0);
}

bool LibusbPort::Open(const OsUsbOpen&)
{
    const int result = OpenPatiently([this] { return m_library.LibusbOpen(); });
    OsLogDebug("usb>>> libusb_open=%p", OsUsbAddress(m_library.CurrentDevice()));
    if (result != LIBUSB_SUCCESS) {
        OsLogError("usb>>> libusb_open failed...%d", result);
        return LogText(result);
    }
    m_library.StartEventLoop();
    return true;
}

void LibusbPort::Close()
{
    if (!m_library.IsOpen())
        return;
    OsLogDebug("usb>>> CloseDevice");
    m_library.LibusbClose();
}

std::optional<int> LibusbPort::GetConfiguration()
{
    int configuration = 0;
    if (const int result = m_library.LibusbGetConfiguration(&configuration)) {
        OsLogError("usb>>> libusb_get_configuration failed...%s", strerror(errno));
        LogText(result);
        return std::nullopt;
    }
    return configuration;
}

std::optional<OsUsbInterfaces> LibusbPort::ListEndpoints(const OsUsbOpen&)
{
    const OsUsbFieldTrace trace("libusb", OS_LOG_DEBUG);
    OsUsbInterfaces interfaces;
    for (const libusb_interface& interface : std::span(m_configuration->interface, m_configuration->bNumInterfaces)) {
        std::vector<OsUsbEndpoint>& endpoints = interfaces.emplace_back();
        if (interface.num_altsetting < 1)
            continue;
        const libusb_interface_descriptor& first = interface.altsetting[0];
        OsLogDebug("libusb>>> libusb_interface_descriptor()");
        trace.Interface(first);
        for (const libusb_endpoint_descriptor& endpoint : std::span(first.endpoint, first.bNumEndpoints)) {
            OsLogDebug("libusb>>> libusb_endpoint_descriptor()");
            trace.Endpoint(endpoint);
            endpoints.push_back({endpoint.bEndpointAddress, endpoint.bmAttributes});
        }
    }
    return interfaces;
}

// The open and each nested lock have claimed.
void LibusbPort::ReleaseAll()
{
    do
        m_library.LibusbReleaseInterface();
    while (m_library.GetClaimCount() > 0);
}

int LibusbPort::Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count)
{
    const int result = m_library.LibusbControlTransfer(setup.bmRequestType, setup.bRequest, setup.wValue, setup.wIndex, data,
                                                       setup.wLength, timeout);
    count = std::max(result, 0);
    return std::min(result, 0);
}

int LibusbPort::Submit(const OsUsbTransfer& transfer)
{
    if (!m_transfers[transfer.pipe])
        m_transfers[transfer.pipe] = m_library.LibusbAllocTransfer();
    libusb_transfer* const record = m_transfers[transfer.pipe];
    if (!record)
        return LIBUSB_ERROR_NO_MEM;
    m_library.LibusbFillBulkTransfer(record, transfer.address, transfer.data, static_cast<int>(transfer.length),
                                     OsUsbLibusbIoctlCallback, this, transfer.interrupt ? 0 : transfer.timeout);
    if (transfer.interrupt)
        record->type = LIBUSB_TRANSFER_TYPE_INTERRUPT;
    return m_library.LibusbSubmitTransfer(record);
}

void LibusbPort::OsUsbLibusbIoctlCallback(libusb_transfer* transfer)
{
    LibusbPort& port = *static_cast<LibusbPort*>(transfer->user_data);
    for (size_t pipe = 0; pipe < port.m_transfers.size(); ++pipe)
        if (port.m_transfers[pipe] == transfer)
            return port.m_link.transfers.IoctlCallback(static_cast<EOSUSBPIPE>(pipe), LibusbTransferStatus(transfer->status),
                                                       transfer->actual_length);
}

void LibusbPort::FreeTransfers()
{
    for (std::atomic<libusb_transfer*>& transfer : m_transfers)
        m_library.LibusbFreeTransfer(transfer.exchange(nullptr));
}

int LibusbPort::Watch()
{
    return m_library.LibusbHotplugRegisterCallback(LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT,
                                                   /*flags=*/0, LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY,
                                                   LIBUSB_HOTPLUG_MATCH_ANY, OsUsbLibusbPnpEventLaunchpad, this);
}

int LibusbPort::OsUsbLibusbPnpEventLaunchpad(libusb_context*, libusb_device* device, libusb_hotplug_event event, void* port)
{
    static_cast<LibusbPort*>(port)->LibusbPnpEvent(device, event);
    return 0;  // stay registered
}

void LibusbPort::LibusbPnpEvent(libusb_device* device, libusb_hotplug_event event)
{
    const bool arrived = event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED;
    OsLogDebug("USB Event (%s) Received for Device %p",
               arrived ? "LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED" : "LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT", OsUsbAddress(device));
    if (!arrived && event != LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT) {
        OsLogError("Unhandled USB Event: %d", event);
        return;
    }
    m_library.LibusbRefDevice(device);
    const std::shared_ptr<libusb_device> reference(device,
                                                   [this](libusb_device* held) { m_library.LibusbUnrefDevice(held); });
    m_link.plugevents.Push({arrived, LibusbIdOf(device), reference});
    m_link.wake();
}

}  // namespace

std::unique_ptr<OsUsbPort> OsUsbPort::On(CLibusb& library, OsUsbLink& link)
{
    return std::make_unique<LibusbPort>(library, link);
}
