// Drives a USB device through libopenusb, behind the OsUsbPort interface that the transport calls.
// CheckDescriptors has to come before ListEndpoints, which reads the configuration descriptor it
// stores, and Open has to come before the calls that use the handle. Bulk and interrupt transfers
// are asynchronous: Submit keeps one request record per pipe, and the library's callback passes
// the outcome to the shared OsUsbLink, whose transfers wake the waiting caller. Control transfers
// block until they are done. Plug events take the same link, as entries in a queue followed by a
// wake.
#define OS_UNIT "os_cosusb"
// The transport's device on libopenusb.

#include <cerrno>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/ports/os_copenusb.h"
#include "os/usb/ports/os_usblink.h"

namespace {

constexpr unsigned kOpenusbClosingTimeoutMs = 10;
// Given to interrupt requests, so that waiting for data ends with data, an error or a cancel, and
// not by time.
constexpr uint32_t kOpenusbNoTimeout = UINT32_MAX;
constexpr openusb_dev_handle_t kOpenusbLastHandle = 254;  // what lies above isn't closed

// The size of a bulk packet tells the speed of the line.
EOSUSBVERSION OpenusbSpeedOf(int packet)
{
    if (packet < 64)
        OsLogError("usb>>> unrecognized wMaxPacketSize...%d", packet);
    // The limits are tested from the top: 1024 gives USB 3, 512 gives USB 2 and 64 gives USB 1. A
    // size under 64 is only logged and counts as USB 1 too.
    return packet >= 1024 ? OS_USBVERSION_3 : packet >= 512 ? OS_USBVERSION_2 : OS_USBVERSION_1;
}

// Size is deduced from the target array, so the limit given to the conversion can't differ from
// the real buffer. A missing descriptor leaves the text as it was.
template <size_t Size>
void OpenusbConvert(const char* what, usb_string_desc* descriptor, char (&text)[Size])
{
    if (!descriptor)
        return;
    // Cleared first, so that a failed conversion doesn't leave the text of an earlier device. The
    // failure itself is only logged, since these strings aren't needed to use the device.
    memset(text, 0, Size);
    if (const EOSSTS status = GnuConvertString(text, Size, descriptor))
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> error converting %s string: %d", what, status);
}

class OpenusbPort final : public OsUsbPort {
public:
    OpenusbPort(COpenUsb& library, OsUsbLink& link) : m_library(library), m_link(link) {}

    const char* Text(int result) override { return m_library.OpenusbStrerror(result); }
    EOSSTS Status(int result) override;

    OsUsbDeviceId DeviceOf(const OsUsbInfo& entry) override { return entry.ulOpenusbId; }
    void SetDeviceOf(OsUsbInfo& entry, OsUsbDeviceId device) override { entry.ulOpenusbId = device; }
    std::optional<OsUsbIds> ReadArrivingIds(OsUsbDeviceId device) override;
    std::string ReadSerialNumber(OsUsbDeviceId device) override;
    EOSSTS GnuGetInfo(OsUsbDeviceId device, OsUsbInfo& info) override;

    OsUsbDeviceId Choose(OsUsbDeviceId device) override;
    bool CheckDescriptors(const OsUsbOpen& open) override;
    bool Open(const OsUsbOpen& open) override;
    void Close() override;
    std::optional<int> GetConfiguration() override;
    int SetConfiguration(int configuration) override { return m_library.OpenusbSetConfiguration(m_handle, configuration); }
    bool SelectAlternate(const OsUsbOpen& open) override;
    std::optional<OsUsbInterfaces> ListEndpoints(const OsUsbOpen& open) override;

    int Claim() override;
    int Release() override { return m_library.OpenusbReleaseInterface(m_handle, m_interface); }
    void ReleaseAll() override { Release(); }
    void ResetDevice() override { m_library.OpenusbReset(m_handle); }
    void ClearHalt(uint8_t address) override { m_library.OpenusbClearHalt(m_handle, address); }
    bool ResetEndpoint(uint8_t address) override;

    int Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count) override;
    int Submit(const OsUsbTransfer& transfer) override;
    // The pipe must have a request record. OsUsbTransfers sees to that: it cancels only what is
    // underway, and its submit lock keeps a cancel out until Submit has returned.
    int Cancel(EOSUSBPIPE pipe) override { return m_library.OpenusbAbort(&m_requests[pipe]->handle); }
    // Gives up ownership without freeing the record, because the library may still write to it and
    // call back with it. The null port tells such a late callback to do nothing, and the next
    // Submit on this pipe makes a new record.
    void Abandon(EOSUSBPIPE pipe) override { m_requests[pipe].release()->port = nullptr; }
    void FreeTransfers() override {}  // they are used again, and go with this object

    int Watch() override;
    void Unwatch() override;

private:
    // Passed as the device id by CheckDescriptors, Open and ListEndpoints in place of an explicit
    // id. The id itself is kept in the library wrapper, where Choose puts it.
    static constexpr openusb_devid_t kSelected = 0;

    // One pipe's request: handle points to bulk, and through its arg back to this record. The
    // library holds these addresses while a transfer runs, so a record must not move or be freed
    // before its callback has come.
    struct Request {
        std::atomic<OpenusbPort*> port;  // null once it is abandoned
        EOSUSBPIPE pipe;
        openusb_request_handle handle;
        openusb_bulk_request bulk;  // an interrupt request is the same record
    };

    static int OsUsbIoctlCallback(openusb_request_handle* handle);
    static void OsUsbOpenusbPnpEventLaunchpad(openusb_handle_t, openusb_devid_t device, openusb_event event, void* port);
    void OpenusbPnpEvent(openusb_devid_t device, openusb_event event);
    EOSSTS ReadSpeed(OsUsbDeviceId device, OsUsbInfo& info);

    COpenUsb& m_library;
    OsUsbLink& m_link;
    usb_config_desc m_configuration{};  // from CheckDescriptors on
    // 0 while no device is open. It is atomic because Close may swap it out while another thread
    // is reading it.
    std::atomic<openusb_dev_handle_t> m_handle = 0;
    std::atomic<uint8_t> m_interface = 0;
    // Indexed by pipe and filled on first use. The records are on the heap, so their addresses
    // stay the same for as long as the library holds them.
    std::array<std::unique_ptr<Request>, OS_USBPIPE_LAST + 1> m_requests;
};

// Translates the library's results into those of the transport. OsUsbTransfers acts on the
// difference: a time-out may be retried by OpenPatiently, while offline marks the device as lost.
EOSSTS OpenusbPort::Status(int result)
{
    switch (result) {
    case OPENUSB_SUCCESS: return OS_STS_SUCCESS;
    case OPENUSB_IO_TIMEOUT: return OS_STS_TIMEOUT;
    case OPENUSB_IO_CANCELED: return OS_STS_CANCEL;
    case OPENUSB_UNKNOWN_DEVICE: return OS_STS_OFFLINE;
    // Any other code ends here, so OPENUSB_PLATFORM_FAILURE (-1) becomes OS_STS_FAIL. The transfer
    // callback turns that into offline, but Control leaves it as it is.
    default: return OS_STS_FAIL;
    }
}

// Asks for the given device, not the chosen one, since an arrival can concern any device on the
// bus. An empty result means that the descriptor couldn't be read yet.
std::optional<OsUsbIds> OpenusbPort::ReadArrivingIds(OsUsbDeviceId device)
{
    usb_device_desc descriptor{};
    if (const int result = m_library.OpenusbParseDeviceDesc(device, nullptr, 0, &descriptor)) {
        OsLogError("usb>>> Unable to Get Device Descriptor on USB_ATTACH (will retry): %d", result);
        LogText(result);
        return std::nullopt;
    }
    return OsUsbIds{descriptor.idVendor, descriptor.idProduct};
}

std::string OpenusbPort::ReadSerialNumber(OsUsbDeviceId device)
{
    OsUsbInfo info{};
    // The status is dropped on purpose of the result type: when the device data can't be read, the
    // serial number is the empty text that info began with.
    GnuGetInfo(device, info);
    return info.szSerialNumber;
}

// Fills the texts and transfer limits from the library's device data, then the speed from the
// descriptors. The returned status after that point is that of ReadSpeed, so it can be a failure
// with texts and limits already filled in.
EOSSTS OpenusbPort::GnuGetInfo(OsUsbDeviceId device, OsUsbInfo& info)
{
    openusb_dev_data* data = nullptr;
    if (const int result = m_library.OpenusbGetDeviceData(device, 0, &data)) {
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> openusb_get_device_data failed...%d", result);
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> %s", Text(result));
        return OS_STS_FAIL;
    }
    OpenusbConvert("vendor", data->manufacturer, info.szMfg);
    OpenusbConvert("product", data->product, info.szMdl);
    OpenusbConvert("serial number", data->serialnumber, info.szSerialNumber);
    info.u32MaxCtrlXfer = data->ctrl_max_xfer_size;
    info.u32MaxIntrXfer = data->intr_max_xfer_size;
    info.u32MaxBulkXfer = data->bulk_max_xfer_size;
    info.u32MaxIsocXfer = data->isoc_max_xfer_size;
    // The strings belong to this record, so they have to be converted before it is freed.
    m_library.OpenusbFreeDeviceData(data);
    OsLogDebug("usb>>> u32MaxCtrlXfer: %u", info.u32MaxCtrlXfer);
    OsLogDebug("usb>>> u32MaxIntrXfer: %u", info.u32MaxIntrXfer);
    OsLogDebug("usb>>> u32MaxBulkXfer: %u", info.u32MaxBulkXfer);
    OsLogDebug("usb>>> u32MaxIsocXfer: %u", info.u32MaxIsocXfer);

    const EOSSTS status = ReadSpeed(device, info);
    LogSpeed(info);
    return status;
}

// Derives the speed from the packet size of the first bulk endpoint, looking at the first
// configuration, interface 0 and alternate setting 0. Without a bulk endpoint the default of USB 2
// stays.
EOSSTS OpenusbPort::ReadSpeed(OsUsbDeviceId device, OsUsbInfo& info)
{
    info.eosusbversion = OS_USBVERSION_2;
    OsLogDebug("usb>>> try to determine our line speed, starting with a default of 0x%04x...", info.eosusbversion);
    usb_interface_desc interface{};
    if (const int result = m_library.OpenusbParseInterfaceDesc(device, nullptr, 0, 0, 0, 0, &interface)) {
        OsLogError("usb>>> error parsing the interface descriptor: %d", result);
        // An unreadable interface isn't a failure for the caller, who goes on with the default
        // speed. An unreadable endpoint, below, is one.
        return OS_STS_SUCCESS;
    }
    for (uint8_t index = 0; index < interface.bNumEndpoints; ++index) {
        usb_endpoint_desc endpoint{};
        if (const int result = m_library.OpenusbParseEndpointDesc(device, nullptr, 0, 0, 0, 0, index, &endpoint)) {
            OsLogError("usb>>> error parsing the interface descriptor: %d", result);
            return OS_STS_FAIL;
        }
        // The other bits of bmAttributes have meanings of their own, so the type is masked out
        // before it is compared.
        if ((endpoint.bmAttributes & kOsUsbTypeMask) == kOsUsbTypeBulk) {
            info.eosusbversion = OpenusbSpeedOf(endpoint.wMaxPacketSize);
            break;
        }
    }
    return OS_STS_SUCCESS;
}

// Device 0 asks for the present choice without changing it; another id replaces the choice first.
// The result is in both cases what the library wrapper now holds.
OsUsbDeviceId OpenusbPort::Choose(OsUsbDeviceId device)
{
    if (device)
        m_library.SetOpenusbdevidtAdf(device);
    return m_library.GetOpenusbdevidtAdf();
}

// Checks the wanted configuration, interface and alternate setting from the outside in, as each
// level is looked up within the one before. LogText returns false, so a failed read both logs and
// refuses.
bool OpenusbPort::CheckDescriptors(const OsUsbOpen& open)
{
    OsLogDebug("usb>>> openusb_parse_device_desc(%lu)", m_library.GetOpenusbdevidtAdf());
    usb_device_desc device{};
    if (const int result = m_library.OpenusbParseDeviceDesc(kSelected, nullptr, 0, &device)) {
        OsLogError("usb>>> openusb_parse_device_desc: unable to get device descriptor: %d", result);
        return LogText(result);
    }
    if (!HasConfiguration(open, device.bNumConfigurations))
        return false;
    // Configurations are numbered from 1 but their descriptors from 0: configuration 1 is found at
    // index 0.
    const uint8_t index = open.u8Configuration - 1;
    // Kept in the object and not in a local, because ListEndpoints takes the number of interfaces
    // from it.
    if (const int result = m_library.OpenusbParseConfigDesc(kSelected, nullptr, 0, index, &m_configuration)) {
        OsLogError("usb>>> openusb_parse_config_desc: unable to get config descriptor: %d", result);
        return LogText(result);
    }
    if (!HasInterface(open, m_configuration.bNumInterfaces))
        return false;
    usb_interface_desc interface{};
    if (const int result = m_library.OpenusbParseInterfaceDesc(kSelected, nullptr, 0, index, open.u8Interface,
                                                               open.u8Alternate, &interface)) {
        OsLogError("usb>>> openusb_parse_interface_desc: unable to get interface descriptor: %d", result);
        return LogText(result);
    }
    return HasEndpoints(open, interface.bNumEndpoints);
}

bool OpenusbPort::Open(const OsUsbOpen& open)
{
    openusb_dev_handle_t handle = 0;
    // Repeats the open while it times out, up to the configured limit; other failures come back at
    // once.
    const int result = OpenPatiently([&] { return m_library.OpenusbOpenDevice(kSelected, USB_INIT_DEFAULT, &handle); });
    OsLogDebug("usb>>> openusb_open_device=%p", reinterpret_cast<void*>(handle));
    if (result != OPENUSB_SUCCESS) {
        OsLogError("usb>>> openusb_open_device failed...%d", result);
        return LogText(result);
    }
    // Set before the handle, so that a thread that sees the new handle also finds the interface
    // that goes with it.
    m_interface = open.u8Interface;
    m_handle = handle;
    return true;
}

void OpenusbPort::Close()
{
    // The exchange lets just one caller have the handle. A second Close, or one without an Open,
    // gets 0 and returns.
    const openusb_dev_handle_t handle = m_handle.exchange(0);
    if (!handle)
        return;
    OsLogDebug("usb>>> CloseDevice=%p", reinterpret_cast<void*>(handle));
    if (handle <= kOpenusbLastHandle)
        m_library.OpenusbCloseDevice(handle);
}

std::optional<int> OpenusbPort::GetConfiguration()
{
    uint8_t configuration = 0;
    if (const int result = m_library.OpenusbGetConfiguration(m_handle, &configuration)) {
        OsLogError("usb>>> usb_get_configuration failed...%s", strerror(errno));
        LogText(result);
        return std::nullopt;
    }
    return configuration;
}

bool OpenusbPort::SelectAlternate(const OsUsbOpen& open)
{
    // The alternate setting is touched only if the configuration asks for it; otherwise the device
    // keeps what it has and this counts as success.
    if (OsCfgNumber(OS_CFGTAG_FORCEOPENUSBSETALTSETTING) == 0)
        return true;
    uint8_t current = 0;
    if (const int result = m_library.OpenusbGetAltSetting(m_handle, open.u8Interface, &current)) {
        OsLogError("usb>>> usb_get_altsetting failed...%d %d %d %s", open.u8Configuration, open.u8Interface,
                   open.u8Alternate, Text(result));
        // An unreadable setting is taken for 0, the default one. A wanted setting of 1 is then
        // still set, while a wanted 0 needs no call.
        current = 0;
    }
    if (current == open.u8Alternate)
        return true;
    OsLogDebug("usb>>> usb_set_altsetting(%d)", open.u8Alternate);
    if (const int result = m_library.OpenusbSetAltSetting(m_handle, open.u8Interface, open.u8Alternate)) {
        OsLogError("usb>>> usb_set_altsetting failed...%d %d %d %s", open.u8Configuration, open.u8Interface,
                   open.u8Alternate, Text(result));
        return LogText(result);
    }
    return true;
}

// Reads the endpoints of the interfaces of the chosen configuration, in a list indexed by
// interface number. One unreadable descriptor gives no list at all, so the caller never works with
// part of it.
std::optional<OsUsbInterfaces> OpenusbPort::ListEndpoints(const OsUsbOpen& open)
{
    const uint8_t configuration = open.u8Configuration - 1;
    // Before CheckDescriptors has run, m_configuration is all zeros and the list would be empty.
    OsUsbInterfaces interfaces(m_configuration.bNumInterfaces);
    for (uint8_t number = 0; number < interfaces.size(); ++number) {
        usb_interface_desc interface{};
        if (const int result = m_library.OpenusbParseInterfaceDesc(kSelected, nullptr, 0, configuration, number,
                                                                   open.u8Alternate, &interface)) {
            OsLogError("usb>>> unable to get interface descriptor: %d", result);
            LogText(result);
            return std::nullopt;
        }
        for (uint8_t index = 0; index < interface.bNumEndpoints; ++index) {
            usb_endpoint_desc endpoint{};
            if (const int result = m_library.OpenusbParseEndpointDesc(kSelected, nullptr, 0, configuration, number,
                                                                      open.u8Alternate, index, &endpoint)) {
                OsLogError("usb>>> unable to get endpoint descriptor: %d", result);
                LogText(result);
                return std::nullopt;
            }
            interfaces[number].push_back({endpoint.bEndpointAddress, endpoint.bmAttributes});
        }
    }
    return interfaces;
}

int OpenusbPort::Claim()
{
    // Read once, so that the test and the claim use the same handle even if Close runs in between.
    const openusb_dev_handle_t handle = m_handle;
    // No open device counts as success, as there is nothing to claim. Only an answer of 1 means
    // claimed; 0 or an error goes on to try the claim.
    if (!handle || m_library.OpenusbIsInterfaceClaimed(handle, m_interface) == 1)
        return OPENUSB_SUCCESS;
    return m_library.OpenusbClaimInterface(handle, m_interface, USB_INIT_DEFAULT);
}

bool OpenusbPort::ResetEndpoint(uint8_t address)
{
    m_library.OpenusbResetEp(m_handle, address);
    return true;
}

// Runs a control transfer in the calling thread. The records can live on the stack because
// OpenusbXferWait returns only when the transfer is over.
int OpenusbPort::Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count)
{
    // The result isn't listed and so starts at zero. If the library fails before it fills the
    // result in, count becomes 0.
    openusb_ctrl_request control{
        {setup.bmRequestType, setup.bRequest, setup.wValue, setup.wIndex}, data, setup.wLength, timeout};
    openusb_request_handle handle{.dev = m_handle, .type = USB_TYPE_CONTROL, .req = {.ctrl = &control}};
    const int result = m_library.OpenusbXferWait(&handle);
    count = control.result.transferred_bytes;
    return result;
}

int OpenusbPort::Submit(const OsUsbTransfer& transfer)
{
    // A record can be used again because OsUsbTransfers lets no second transfer onto a busy pipe.
    std::unique_ptr<Request>& request = m_requests[transfer.pipe];
    if (!request)
        request.reset(new Request{this, transfer.pipe});
    // Assigning the whole record also clears the result of the transfer before.
    request->bulk = {transfer.data, static_cast<uint32_t>(transfer.length),
                     transfer.interrupt ? kOpenusbNoTimeout : transfer.timeout};
    request->handle = {.dev = m_handle,
                       .interface = m_interface,
                       .endpoint = transfer.address,
                       .type = transfer.interrupt ? USB_TYPE_INTERRUPT : USB_TYPE_BULK,
                       .req = {.bulk = &request->bulk},
                       .cb = OsUsbIoctlCallback,
                       .arg = request.get()};
    return m_library.OpenusbXferAio(&request->handle);
}

// Gives the end of a transfer to the waiting caller. An abandoned request has no port any more and
// is ignored.
int OpenusbPort::OsUsbIoctlCallback(openusb_request_handle* handle)
{
    const Request& request = *static_cast<Request*>(handle->arg);
    OpenusbPort* const port = request.port;
    if (!port)
        return 0;
    const openusb_request_result& result = request.bulk.result;
    const EOSSTS status = port->Status(result.status);
    // A plain failure is logged and becomes offline, which makes OsUsbTransfers mark the device as
    // lost. For example, -63 arrives as a cancel and loses nothing, but -1 ends as offline.
    port->m_link.transfers.IoctlCallback(request.pipe, status == OS_STS_FAIL ? Unhandled(result.status) : status,
                                         result.transferred_bytes);
    return 0;
}

int OpenusbPort::Watch()
{
    const int attach = m_library.OpenusbSetEventCallback(USB_ATTACH, OsUsbOpenusbPnpEventLaunchpad, this);
    const int remove = m_library.OpenusbSetEventCallback(USB_REMOVE, OsUsbOpenusbPnpEventLaunchpad, this);
    // Both callbacks are asked for even if the first fails, and the first failure is the one
    // returned.
    return attach != OPENUSB_SUCCESS ? attach : remove;
}

void OpenusbPort::Unwatch()
{
    m_library.OpenusbSetDefaultTimeout(USB_TYPE_ALL, kOpenusbClosingTimeoutMs);
    // The callbacks carry a pointer to this object, so they have to be taken back before it goes.
    for (const openusb_event event : {USB_ATTACH, USB_REMOVE})
        m_library.OpenusbSetEventCallback(event, nullptr, nullptr);
}

// The library wants a plain function, so this one is static and gets its object from the argument
// that Watch gave.
void OpenusbPort::OsUsbOpenusbPnpEventLaunchpad(openusb_handle_t, openusb_devid_t device, openusb_event event, void* port)
{
    static_cast<OpenusbPort*>(port)->OpenusbPnpEvent(device, event);
}

void OpenusbPort::OpenusbPnpEvent(openusb_devid_t device, openusb_event event)
{
    OsLogDebug("USB Event (%s) Received for Dev Id %lu", event == USB_ATTACH ? "USB_ATTACH" : "USB_REMOVE", device);
    if (event != USB_ATTACH && event != USB_REMOVE) {
        OsLogError("Unhandled USB Event: %d", event);
        return;
    }
    // Queued before the wake, so that the woken thread finds the event. The device isn't queried
    // here; the callback returns quickly.
    m_link.plugevents.Push({event == USB_ATTACH, device, nullptr});
    m_link.wake();
}

}  // namespace

// Keeps the class private to its source: callers get only the interface. The port holds both
// arguments by reference, so they have to outlive it.
std::unique_ptr<OsUsbPort> OsUsbPort::On(COpenUsb& library, OsUsbLink& link)
{
    return std::make_unique<OpenusbPort>(library, link);
}
