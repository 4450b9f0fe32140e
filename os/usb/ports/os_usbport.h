#pragma once
// The transport's device on one of the two USB libraries. All in which they differ stands behind this class:
// os_cosusb_libusb.cpp and os_cosusb_openusb.cpp.

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbinfo.h"

class CLibusb;
class COpenUsb;
class OsUsbLink;

// The address of a libusb device, or an id of libopenusb; 0 is none.
using OsUsbDeviceId = unsigned long;

// Of an endpoint's address and attributes.
constexpr uint8_t kOsUsbIn = 0x80;
constexpr uint8_t kOsUsbEndpointNumber = 0x0f;
constexpr uint8_t kOsUsbTypeMask = 3;
constexpr uint8_t kOsUsbTypeBulk = 2;
constexpr uint8_t kOsUsbTypeInterrupt = 3;

struct OsUsbEndpoint {
    uint8_t address;
    uint8_t attributes;
};
using OsUsbInterfaces = std::vector<std::vector<OsUsbEndpoint>>;

// The set-up packet of a control transfer, as it travels.
struct OsUsbControl {
    uint8_t bmRequestType;
    uint8_t bRequest;
    uint16_t wValue;
    uint16_t wIndex;
    uint16_t wLength;
};
static_assert(sizeof(OsUsbControl) == 8);

struct OsUsbTransfer {
    EOSUSBPIPE pipe;
    uint8_t address;
    bool interrupt;  // not a bulk transfer; it has no time-out
    unsigned char* data;
    unsigned long length;
    unsigned timeout;
};

// An int is a result of the library: 0 is success, and nothing was logged. The other operations log their failures.
class OsUsbPort {
public:
    static std::unique_ptr<OsUsbPort> On(CLibusb& library, OsUsbLink& link);
    static std::unique_ptr<OsUsbPort> On(COpenUsb& library, OsUsbLink& link);
    virtual ~OsUsbPort() = default;

    virtual const char* Text(int result) = 0;
    virtual EOSSTS Status(int result) = 0;
    bool LogText(int result);             // the line that follows each failure; always false
    static EOSSTS Unhandled(int status);  // what a transfer answers that ends in a way that we don't know

    // ---- Any device ----

    virtual OsUsbDeviceId DeviceOf(const OsUsbInfo& entry) = 0;
    virtual void SetDeviceOf(OsUsbInfo& entry, OsUsbDeviceId device) = 0;
    virtual std::optional<OsUsbIds> ReadArrivingIds(OsUsbDeviceId device) = 0;
    virtual std::string ReadSerialNumber(OsUsbDeviceId device) = 0;  // empty when it isn't known
    // Strings, speed and transfer limits. libusb tells them of its current device, the strings only while it is open.
    virtual EOSSTS GnuGetInfo(OsUsbDeviceId device, OsUsbInfo& info) = 0;

    // ---- Opening ----

    virtual OsUsbDeviceId Choose(OsUsbDeviceId device) = 0;  // 0 keeps the choice; answers what is chosen
    virtual bool CheckDescriptors(const OsUsbOpen& open) = 0;
    virtual bool Open(const OsUsbOpen& open) = 0;
    virtual void Close() = 0;
    virtual std::optional<int> GetConfiguration() = 0;
    virtual int SetConfiguration(int configuration) = 0;
    virtual bool SelectAlternate(const OsUsbOpen& open) = 0;
    virtual std::optional<OsUsbInterfaces> ListEndpoints(const OsUsbOpen& open) = 0;

    // ---- The open device. Claims succeed without one ----

    virtual int Claim() = 0;
    virtual int Release() = 0;
    virtual void ReleaseAll() = 0;
    virtual void ResetDevice() = 0;
    virtual void ClearHalt(uint8_t address) = 0;
    virtual bool ResetEndpoint(uint8_t address) = 0;  // false when the library has no such thing

    // ---- Transfers, one for each pipe. Their ends go to the link's OsUsbTransfers ----

    virtual int Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count) = 0;
    virtual int Submit(const OsUsbTransfer& transfer) = 0;
    virtual int Cancel(EOSUSBPIPE pipe) = 0;
    virtual void Abandon(EOSUSBPIPE pipe) = 0;  // its transfer never ended, so the library keeps it
    virtual void FreeTransfers() = 0;

    // ---- Arrivals and departures, which go to the link's OsUsbPlugEvents ----

    virtual int Watch() = 0;     // also when it does already
    virtual void Unwatch() = 0;  // no transfer ends after it

protected:
    // Calls open until it no longer times out, or ForceOpenUsbOpenTimeout is over.
    int OpenPatiently(const std::function<int()>& open);
    static void LogSpeed(const OsUsbInfo& info);
    static bool HasConfiguration(const OsUsbOpen& open, int configurations);
    static bool HasInterface(const OsUsbOpen& open, int interfaces);
    static bool HasEndpoints(const OsUsbOpen& open, int endpoints);
};
