/*
 * Declares the records, numbers and functions through which the port talks to libopenusb.
 * Descriptors are filled in by the parse functions for a device named by its id, while transfers
 * go through a request handle that points to a control or bulk record, where the result comes
 * back. As the library is opened at run time, neither compiler nor linker checks these
 * declarations against it. A changed field order, width or number would still build and then
 * misread memory.
 */
#pragma once
// What the transport needs to know of libopenusb. No distribution brings the library, so these declarations are our
// own, and only the stand-in of sim/openusb has ever been built with them.

#include <cstdarg>
#include <cstdint>

// Instances, buses, devices and open devices are all named by a number; 0 is none.
using openusb_handle_t = unsigned long;
using openusb_busid_t = unsigned long;
using openusb_devid_t = unsigned long;
using openusb_dev_handle_t = unsigned long;

// Success is 0 and the errors here are negative, so callers can test a result as a truth value:
// anything but 0 is a failure.
enum openusb_result : int {
    OPENUSB_SUCCESS = 0,
    OPENUSB_PLATFORM_FAILURE = -1,
    OPENUSB_NOT_SUPPORTED = -4,
    OPENUSB_UNKNOWN_DEVICE = -11,
    OPENUSB_IO_TIMEOUT = -62,
    OPENUSB_IO_CANCELED = -63,
};

// The same numbers serve to register a callback and to tell it what has happened.
enum openusb_event : int {
    USB_ATTACH = 0,
    USB_REMOVE = 1,
};

// These aren't the type numbers of an endpoint's bmAttributes, where the USB standard has 2 for
// bulk and 3 for interrupt. Here it is the other way round, so one must not be cast to the other.
enum openusb_transfer_type : int {
    // Meant for openusb_set_default_timeout, to reach the transfer types in one call; a request
    // names its own type.
    USB_TYPE_ALL = 0,
    USB_TYPE_CONTROL = 1,
    USB_TYPE_INTERRUPT = 2,
    USB_TYPE_BULK = 3,
    USB_TYPE_ISOCHRONOUS = 4,
};

enum openusb_init_flag : int {
    USB_INIT_DEFAULT = 0,
};

// ---- Descriptors, with the fields of the USB standard ----

struct usb_device_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    // Binary-coded decimal: 0x0200 is USB 2.0.
    uint16_t bcdUSB;
    uint8_t bDeviceClass;
    uint8_t bDeviceSubClass;
    uint8_t bDeviceProtocol;
    uint8_t bMaxPacketSize0;
    uint16_t idVendor;
    uint16_t idProduct;
    uint16_t bcdDevice;
    // The three string fields are indexes and not text; 0 means that the device has no such
    // string.
    uint8_t iManufacturer;
    uint8_t iProduct;
    uint8_t iSerialNumber;
    // A count, which CheckDescriptors compares with the configuration number, itself counted from
    // 1.
    uint8_t bNumConfigurations;
};

struct usb_config_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    uint16_t wTotalLength;
    // ListEndpoints takes its interface numbers from this count: 2 gives the interfaces 0 and 1.
    uint8_t bNumInterfaces;
    // The number by which a configuration is set on the device, unlike the index from 0 that the
    // parse functions take.
    uint8_t bConfigurationValue;
    uint8_t iConfiguration;
    uint8_t bmAttributes;
    // In units of 2 mA at USB 2.0 speeds, so 50 stands for 100 mA.
    uint8_t bMaxPower;
};

struct usb_interface_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    uint8_t bInterfaceNumber;
    uint8_t bAlternateSetting;
    // Endpoint 0, the control endpoint, isn't counted. An interface can thus have 0 here, which
    // HasEndpoints refuses.
    uint8_t bNumEndpoints;
    uint8_t bInterfaceClass;
    uint8_t bInterfaceSubClass;
    uint8_t bInterfaceProtocol;
    uint8_t iInterface;
};

struct usb_endpoint_desc {
    uint8_t bLength;
    uint8_t bDescriptorType;
    // The top bit is the direction and the low four bits are the number: 0x81 is endpoint 1
    // towards the host, 0x01 is endpoint 1 towards the device.
    uint8_t bEndpointAddress;
    // The low two bits hold the transfer type.
    uint8_t bmAttributes;
    // For a bulk endpoint this depends on the line speed, which is how ReadSpeed can tell the
    // speed from it.
    uint16_t wMaxPacketSize;
    uint8_t bInterval;
    uint8_t bRefresh;
    uint8_t bSynchAddress;
};

struct usb_string_desc {
    uint8_t bLength;  // of the whole descriptor, in bytes
    uint8_t bDescriptorType;
    // The used part is bLength less the 2 bytes of the header: a bLength of 10 leaves 8 bytes,
    // which is 4 units. No null ends the text.
    uint8_t bString[254];  // 16-bit units, the low byte first
};

// A string that the device doesn't have is null.
struct openusb_dev_data {
    // The strings go with the record in openusb_free_device_data, so what is still needed has to
    // be copied out before.
    usb_string_desc* manufacturer;
    usb_string_desc* product;
    usb_string_desc* serialnumber;
    uint32_t ctrl_max_xfer_size;
    uint32_t intr_max_xfer_size;
    uint32_t bulk_max_xfer_size;
    uint32_t isoc_max_xfer_size;
};

// ---- Requests. Time-outs are in ms ----

struct openusb_request_result {
    // One of the openusb_result numbers, for the transfer itself. The result of openusb_xfer_aio
    // tells only whether the request was taken.
    int32_t status;
    uint32_t transferred_bytes;
};

struct openusb_ctrl_request {
    // The setup packet without its wLength; the port passes that in the length field below.
    struct {
        uint8_t bmRequestType;
        uint8_t bRequest;
        uint16_t wValue;
        uint16_t wIndex;
    } setup;
    // Only a pointer, so the buffer has to stay valid until the transfer has ended.
    uint8_t* payload;
    uint32_t length;
    uint32_t timeout;
    openusb_request_result result;
};

// Submit fills this record by position. Length and time-out have the same type, so swapping them
// here would still build but exchange their values.
struct openusb_bulk_request {
    uint8_t* payload;
    uint32_t length;
    uint32_t timeout;
    openusb_request_result result;
};
using openusb_intr_request = openusb_bulk_request;

// Declared without contents: the prototypes can name pointers to them, but no such request can be
// made from here.
struct openusb_isoc_request;
struct openusb_multi_request_handle;

// Must stay in place, together with the record it points to, until the request has ended. The port
// fills it by field name, which C++ allows only in the order of declaration; fields it leaves out
// are zero, such as the endpoint of a control request.
struct openusb_request_handle {
    openusb_dev_handle_t dev;
    uint8_t interface;
    uint8_t endpoint;
    openusb_transfer_type type;
    // The type field tells which pointer counts. The port sets bulk for interrupt requests as
    // well, which works because both names stand for the same record.
    union {
        openusb_ctrl_request* ctrl;
        openusb_intr_request* intr;
        openusb_bulk_request* bulk;
    } req;
    int (*cb)(openusb_request_handle*);  // of an asynchronous request, on a thread of the library
    // Left to the caller; the port stores its Request here to find it again in the callback.
    void* arg;
};

using openusb_event_callback_t = void (*)(openusb_handle_t, openusb_devid_t, openusb_event, void*);
using openusb_debug_callback_t = void (*)(openusb_handle_t, const char*, va_list);

// Only their types are used: the library is opened at run time.
extern "C" {
int openusb_init(unsigned flags, openusb_handle_t* instance);
void openusb_fini(openusb_handle_t instance);
int openusb_set_event_callback(openusb_handle_t instance, openusb_event type, openusb_event_callback_t callback, void* arg);
void openusb_coldplug_callbacks_done(openusb_handle_t instance);
void openusb_set_debug(openusb_handle_t instance, unsigned level, unsigned flags, openusb_debug_callback_t callback);
int openusb_set_default_timeout(openusb_handle_t instance, openusb_transfer_type type, unsigned timeout);
const char* openusb_strerror(int result);
int openusb_parse_data(char* format, uint8_t* data, unsigned length, void* record, unsigned size, unsigned* count);

// The list is allocated by the library and goes back through the matching free function, as with
// the device ids, device data and raw descriptors below.
int openusb_get_busid_list(openusb_handle_t instance, openusb_busid_t** buses, unsigned* count);
void openusb_free_busid_list(openusb_busid_t* buses);
int openusb_get_devids_by_bus(openusb_handle_t instance, openusb_busid_t bus, openusb_devid_t** ids, unsigned* count);
int openusb_get_devids_by_vendor(openusb_handle_t instance, int vendor, int product, openusb_devid_t** ids, unsigned* count);
int openusb_get_devids_by_class(openusb_handle_t instance, short deviceclass, short subclass, short protocol,
                                openusb_devid_t** ids, unsigned* count);
void openusb_free_devid_list(openusb_devid_t* ids);
int openusb_get_device_data(openusb_handle_t instance, openusb_devid_t id, unsigned flags, openusb_dev_data** data);
void openusb_free_device_data(openusb_dev_data* data);
int openusb_get_raw_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t type, uint8_t index, uint16_t language,
                         uint8_t** buffer, uint16_t* length);
void openusb_free_raw_desc(uint8_t* buffer);
// The port passes a null buffer with length 0 here and in the other parse calls, and names the
// descriptor by device and index alone.
int openusb_parse_device_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t* buffer, uint16_t length,
                              usb_device_desc* descriptor);
int openusb_parse_config_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t* buffer, uint16_t length,
                              uint8_t configuration, usb_config_desc* descriptor);
int openusb_parse_interface_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t* buffer, uint16_t length,
                                 uint8_t configuration, uint8_t interface, uint8_t alternate,
                                 usb_interface_desc* descriptor);
// The indexes go from the outside in and have the same type, so the compiler won't notice if two
// are swapped.
int openusb_parse_endpoint_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t* buffer, uint16_t length,
                                uint8_t configuration, uint8_t interface, uint8_t alternate, uint8_t endpoint,
                                usb_endpoint_desc* descriptor);
int openusb_get_max_xfer_size(openusb_handle_t instance, openusb_busid_t bus, openusb_transfer_type type, unsigned* bytes);

int openusb_open_device(openusb_handle_t instance, openusb_devid_t id, openusb_init_flag flags, openusb_dev_handle_t* dev);
int openusb_close_device(openusb_dev_handle_t dev);
int openusb_get_devid(openusb_dev_handle_t dev, openusb_devid_t* id);
int openusb_get_lib_handle(openusb_dev_handle_t dev, openusb_handle_t* instance);
int openusb_get_configuration(openusb_dev_handle_t dev, uint8_t* configuration);
int openusb_set_configuration(openusb_dev_handle_t dev, uint8_t configuration);
int openusb_claim_interface(openusb_dev_handle_t dev, uint8_t interface, openusb_init_flag flags);
int openusb_release_interface(openusb_dev_handle_t dev, uint8_t interface);
int openusb_is_interface_claimed(openusb_dev_handle_t dev, uint8_t interface);  // 1, 0 or an error
int openusb_get_altsetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t* alternate);
int openusb_set_altsetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t alternate);
int openusb_reset(openusb_dev_handle_t dev);
void* usbi_find_handle(openusb_handle_t instance);
int openusb_resetep(openusb_dev_handle_t dev, unsigned endpoint);
int usb_clear_halt(void* found, unsigned endpoint);
int openusb_clear_halt(openusb_dev_handle_t dev, unsigned endpoint);

// Blocks until the transfer is over, while openusb_xfer_aio returns at once and reports the end
// through the callback.
int openusb_xfer_wait(openusb_request_handle* request);
int openusb_xfer_aio(openusb_request_handle* request);
int openusb_ctrl_xfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_ctrl_request* request);
int openusb_intr_xfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_intr_request* request);
int openusb_bulk_xfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_bulk_request* request);
int openusb_isoc_xfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_isoc_request* request);
// Only asks for the end. The transport still waits for the callback before it takes the request as
// finished.
int openusb_abort(openusb_request_handle* request);
int openusb_wait(unsigned count, openusb_request_handle** requests, openusb_request_handle** done);
int openusb_poll(unsigned count, openusb_request_handle** requests, openusb_request_handle** done);
int openusb_start(openusb_multi_request_handle* requests);
int openusb_stop(openusb_multi_request_handle* requests);
}
