#pragma once
// The connections to a network scanner, one for each pipe, and the frames in which messages travel on them.

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <span>

#include "os/net/os_cossocket.h"
#include "os/usb/os_cosusb.h"

// Little-endian, as this machine is.
struct OsUsbFrameHeader {
    uint32_t u32TotalLength;
    uint16_t u16Version;
    uint16_t u16HeaderSize;
    uint32_t u32Reserved;
    int32_t i32LockId;
};
static_assert(sizeof(OsUsbFrameHeader) == 16);

// Whoever uses it holds a share; the last one closes it.
struct OsUsbPipeSocket {
    explicit OsUsbPipeSocket(bool outward) : graceful(outward) {}
    ~OsUsbPipeSocket() { socket.Close(graceful); }

    COsSocket socket;
    const bool graceful;
    OsUsbFrameHeader header{};  // of the frame that is being read
    size_t pending = 0;         // its bytes that nobody has read yet
};

// Any thread.
class OsUsbSockets {
public:
    using Share = std::shared_ptr<OsUsbPipeSocket>;

    Share Get(EOSUSBPIPE pipe) const;  // null: not connected
    void Put(EOSUSBPIPE pipe, Share socket);
    // Empties every slot, these pipes first and from last to first, and ends the waits on them. False when none was filled.
    bool Free(std::span<const EOSUSBPIPE> order);
    void CancelUsed();  // ends the waits on the sockets that somebody uses now

private:
    mutable std::mutex m_mutex;
    std::array<Share, OS_USBPIPE_LAST + 1> m_slots;
};
