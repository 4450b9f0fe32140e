#pragma once
// The connections to a network scanner, one for each pipe, and the frames in which messages travel on them.

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <span>
#include <vector>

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

constexpr uint16_t kOsUsbFrameVersion = 1;

// Whether new connections are tested with an echo. Settled at the first call of the process.
bool OsUsbWantsEcho();
// Sends the text with its NUL, unframed, and expects it back; the word names the pipe in the log. OS_STS_BUSY when that
// fails; for a ping, OS_STS_OFFLINE without a line when the connection is lost in the read.
EOSSTS OsUsbEcho(COsSocket& socket, const char* text, const char* word, unsigned timeout, bool ping);

// Whoever uses it holds a share; the last one closes it.
struct OsUsbPipeSocket {
    explicit OsUsbPipeSocket(bool outward) : graceful(outward) {}
    ~OsUsbPipeSocket() { socket.Close(graceful); }

    // Reads the header of the next frame, whose payload is pending then. Time-outs are those of a pipe: 0 is none.
    EOSSTS BeginFrame(unsigned timeout, bool quiet, bool trace);
    // Pending bytes, as many as fit; with once only what has arrived. The count holds also after a failure.
    EOSSTS ReadPending(std::span<unsigned char> buffer, size_t& count, unsigned timeout, bool quiet, bool once);

    COsSocket socket;
    const bool graceful;
    bool closed = false;        // by the scanner, in good order: a minute later that looks broken, too
    OsUsbFrameHeader header{};  // of the frame that is being read
    size_t pending = 0;         // its bytes that nobody has read yet
};

// A pipe that was seen to fail, with the connection that it had then; null: none.
struct OsUsbFailedPipe {
    EOSUSBPIPE pipe;
    std::shared_ptr<OsUsbPipeSocket> socket;
};

// Any thread.
class OsUsbSockets {
public:
    using Share = std::shared_ptr<OsUsbPipeSocket>;

    Share Get(EOSUSBPIPE pipe) const;           // null: not connected
    void Put(EOSUSBPIPE pipe, Share socket);    // ends the waits on the one that was there
    bool Move(EOSUSBPIPE from, EOSUSBPIPE to);  // false when it was freed meanwhile
    // The data pipes as the scanner lists them: it wants them connected so, and closed the other way round.
    void SetOrder(std::vector<EOSUSBPIPE> order);
    std::vector<EOSUSBPIPE> Order() const;
    bool HasEnded() const;                              // the scanner has closed one, or is lost
    std::optional<OsUsbFailedPipe> FindBroken() const;  // one that the scanner hasn't merely closed
    void Free();                                        // empties every slot
    void CancelUsed();                                  // ends the waits on the sockets that somebody uses now
    // Takes back a cancel that nobody was there to hear. One that comes with the freeing of the socket holds.
    void ForgetCancel(EOSUSBPIPE pipe);

private:
    mutable std::mutex m_mutex;
    std::array<Share, OS_USBPIPE_LAST + 1> m_slots;
    std::vector<EOSUSBPIPE> m_aiPipeOrder;
};
