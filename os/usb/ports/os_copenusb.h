#pragma once
// The transport's back end over libopenusb, which is searched and opened at run time: one instance of the library.
//
// Results are the library's. Without the library, an entry point, an instance or a device a wrapper calls nothing and
// answers OPENUSB_NOT_SUPPORTED. A device id of 0 is the selected device, a device handle of 0 the one opened last.

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "os/core/os_def.h"
#include "os/usb/ports/os_openusb.h"

struct OsOpenusbEntries;

// The wrappers take no locks. The library calls back on threads of its own.
class COpenUsb {
public:
    COpenUsb();
    ~COpenUsb();
    COpenUsb(const COpenUsb&) = delete;
    COpenUsb& operator=(const COpenUsb&) = delete;

    // ---- The instance ----

    bool IsOpen() const { return m_instance != 0; }
    int OpenusbInit(unsigned flags);
    void OpenusbFini();
    const char* OpenusbStrerror(int result);
    void OpenusbSetDebug(unsigned level, unsigned flags, openusb_debug_callback_t callback);
    int OpenusbSetEventCallback(openusb_event type, openusb_event_callback_t callback, void* arg);
    void OpenusbColdplugCallbacksDone();
    int OpenusbSetDefaultTimeout(openusb_transfer_type type, unsigned timeout);
    int OpenusbParseData(char* format, uint8_t* data, unsigned length, void* record, unsigned size, unsigned* count);

    // ---- The attached devices. The caller frees what the library hands out ----

    void SetOpenusbdevidtAdf(openusb_devid_t id) { m_selected = id; }
    openusb_devid_t GetOpenusbdevidtAdf() const { return m_selected; }
    int OpenusbGetBusidList(openusb_busid_t** buses, unsigned* count);
    void OpenusbFreeBusidList(openusb_busid_t* buses);
    int OpenusbGetDevidsByBus(openusb_busid_t bus, openusb_devid_t** ids, unsigned* count);  // 0: all buses
    int OpenusbGetDevidsByVendor(int vendor, int product, openusb_devid_t** ids, unsigned* count);
    int OpenusbGetDevidsByClass(short deviceclass, short subclass, short protocol, openusb_devid_t** ids, unsigned* count);
    void OpenusbFreeDevidList(openusb_devid_t* ids);
    int OpenusbGetDeviceData(openusb_devid_t id, unsigned flags, openusb_dev_data** data);
    void OpenusbFreeDeviceData(openusb_dev_data* data);
    int OpenusbGetRawDesc(openusb_devid_t id, uint8_t type, uint8_t index, uint16_t language, uint8_t** buffer,
                          uint16_t* length);
    void OpenusbFreeRawDesc(uint8_t* buffer);
    int OpenusbGetMaxXferSize(openusb_busid_t bus, openusb_transfer_type type, unsigned* bytes);

    // Without a buffer the descriptor is read from the device. Configuration, interface and endpoint are indexes.
    int OpenusbParseDeviceDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, usb_device_desc* descriptor);
    int OpenusbParseConfigDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, uint8_t configuration,
                               usb_config_desc* descriptor);
    int OpenusbParseInterfaceDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, uint8_t configuration,
                                  uint8_t interface, uint8_t alternate, usb_interface_desc* descriptor);
    int OpenusbParseEndpointDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, uint8_t configuration,
                                 uint8_t interface, uint8_t alternate, uint8_t endpoint, usb_endpoint_desc* descriptor);

    // ---- An open device ----

    int OpenusbOpenDevice(openusb_devid_t id, openusb_init_flag flags, openusb_dev_handle_t* dev);
    int OpenusbCloseDevice(openusb_dev_handle_t dev);
    int OpenusbGetDevid(openusb_dev_handle_t dev, openusb_devid_t* id);
    int OpenusbGetConfiguration(openusb_dev_handle_t dev, uint8_t* configuration);
    int OpenusbSetConfiguration(openusb_dev_handle_t dev, uint8_t configuration);
    int OpenusbClaimInterface(openusb_dev_handle_t dev, uint8_t interface, openusb_init_flag flags);
    int OpenusbReleaseInterface(openusb_dev_handle_t dev, uint8_t interface);
    int OpenusbIsInterfaceClaimed(openusb_dev_handle_t dev, uint8_t interface);
    int OpenusbGetAltSetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t* alternate);
    int OpenusbSetAltSetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t alternate);
    // These three succeed when the library can't do them.
    int OpenusbReset(openusb_dev_handle_t dev);
    int OpenusbResetEp(openusb_dev_handle_t dev, unsigned endpoint);
    int OpenusbClearHalt(openusb_dev_handle_t dev, unsigned endpoint);

    // ---- Transfers ----

    int OpenusbXferWait(openusb_request_handle* request);
    int OpenusbXferAio(openusb_request_handle* request);
    int OpenusbAbort(openusb_request_handle* request);
    int OpenusbCtrlXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_ctrl_request* request);
    int OpenusbIntrXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_intr_request* request);
    int OpenusbBulkXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_bulk_request* request);
    int OpenusbIsocXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_isoc_request* request);
    int OpenusbWait(unsigned count, openusb_request_handle** requests, openusb_request_handle** done);
    int OpenusbPoll(unsigned count, openusb_request_handle** requests, openusb_request_handle** done);
    int OpenusbStart(openusb_multi_request_handle* requests);
    int OpenusbStop(openusb_multi_request_handle* requests);

private:
    // The files to try, in order.
    static std::vector<std::string> LibraryCandidates();

    openusb_dev_handle_t DevOrCurrent(openusb_dev_handle_t dev) const { return dev ? dev : m_current.load(); }

    template <class Entry, class... Args>
    int Call(Entry entry, Args... args);
    template <class Entry, class... Args>
    int CallOnDevice(Entry entry, openusb_dev_handle_t dev, Args... args);
    template <class Entry, class... Args>
    int CallOnId(Entry entry, openusb_devid_t id, Args... args);
    template <class Entry, class Request>
    int CallOnRequest(const char* name, Entry entry, Request* request);
    template <class Entry, class Request>
    int Xfer(const char* kind, Entry entry, openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, Request* request);

    std::unique_ptr<OsOpenusbEntries> m_entries;
    openusb_handle_t m_instance = 0;
    std::atomic<openusb_dev_handle_t> m_current = 0;
    std::atomic<openusb_devid_t> m_selected = 0;
};

// Routes the library's messages into the log.
void OsUsbDebugCallback(openusb_handle_t instance, const char* format, va_list values);

// A string descriptor as text; what Latin-1 doesn't have becomes '?'.
EOSSTS GnuConvertString(char* text, unsigned long size, usb_string_desc* descriptor);
