#pragma once
// The simulated scanner as a USB device: a test bed of umockdev under the real libusb. It only moves bytes; what they mean
// is the business of whoever stands behind the endpoints.

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "sim/scanner/pipes.h"

// What stands behind the endpoints. Any thread may call; no call waits, and none calls the device in turn.
class UsbEndpoints {
public:
    // The bytes of one transfer. A client is one opening of the device: a number above 0 that is never used again. False
    // while the pipe is stalled: offer the same bytes again later.
    virtual bool Receive(uint64_t client, Pipe pipe, std::string_view bytes) = 0;
    // What ends one transfer: the next message of the pipe, or as much of it as fits. Nothing while there is none.
    virtual std::optional<std::string> Take(Pipe pipe, size_t most) = 0;
    // Whether the transfer that is due ends with an error.
    virtual bool Fails() = 0;
    // How often the computer has slept: the transfers that waited then end as if the device had gone.
    virtual unsigned Sleeps() = 0;
    // The client has closed the device, or has died.
    virtual void Gone(uint64_t client) = 0;

protected:
    ~UsbEndpoints() = default;
};

// One call at a time, from any thread.
class UsbDevice {
public:
    // First in main: starts the program again with umockdev's preload, unless it has it.
    static void Preload(char** argv);

    // An empty test bed.
    explicit UsbDevice(UsbEndpoints& endpoints);
    ~UsbDevice();
    UsbDevice(const UsbDevice&) = delete;
    UsbDevice& operator=(const UsbDevice&) = delete;

    std::string Folder() const;            // a client's UMOCKDEV_DIR
    void Plug(const std::string& serial);  // only while unplugged
    void Unplug();                         // only while plugged; its clients need no Gone
    // A second device of the model, which only answers for its descriptors.
    void AddTwin(const std::string& serial);
    void RemoveTwins();

private:
    class Impl;
    std::unique_ptr<Impl> m_impl;
};
