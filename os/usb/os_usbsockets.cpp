#define OS_UNIT "os_cosusb"

#include "os/usb/os_usbsockets.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>
#include <vector>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/usb/os_usbtext.h"

static_assert(std::endian::native == std::endian::little);

namespace {

constexpr size_t kSocketsEchoSize = 32;

// A read without a time-out couldn't be cancelled.
EOSSTS SocketsRead(COsSocket& socket, std::span<unsigned char> buffer, size_t& count, unsigned timeout, bool quiet)
{
    size_t received = 0;
    const EOSSTS status = socket.Read(buffer.data() + count, buffer.size() - count, &received, timeout ? timeout : UINT_MAX,
                                      0, nullptr, nullptr, quiet);
    count += received;
    return status;
}

}  // namespace

bool OsUsbWantsEcho()
{
    static const bool s_iForceNetConnectEcho =
        COsCfg::GetEnvLong("ZOR_NETCONNECTECHO", OsCfgNumber(OS_CFGTAG_FORCENETCONNECTECHO)) != 0;
    return s_iForceNetConnectEcho;
}

EOSSTS OsUsbEcho(COsSocket& socket, const char* text, const char* word, unsigned timeout, bool ping)
{
    const size_t length = std::min(strlen(text) + 1, kSocketsEchoSize);
    size_t count = 0;
    EOSSTS status = socket.Write(reinterpret_cast<const unsigned char*>(text), strlen(text) + 1, &count);
    if (status != OS_STS_SUCCESS) {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: write echo failed: %s, we're changing this to a busy...%d <%s> %d", word,
                   status, text, static_cast<int>(count));
        return OS_STS_BUSY;
    }
    char reply[kSocketsEchoSize + 1] = "";
    count = 0;
    // It may arrive in pieces.
    do
        status = SocketsRead(socket, {reinterpret_cast<unsigned char*>(reply), kSocketsEchoSize}, count, timeout,
                             /*quiet=*/false);
    while (status == OS_STS_SUCCESS && count < length && memcmp(reply, text, count) == 0);
    if (status == OS_STS_OFFLINE && ping)
        return status;
    if (status != OS_STS_SUCCESS) {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: read echo failed: %s, we're changing this to a busy...%d <%s> %d", word,
                   status, text, static_cast<int>(count));
        return OS_STS_BUSY;
    }
    if (strcmp(reply, text) == 0)
        return OS_STS_SUCCESS;
    OsLogError("usb>>> COsUsbImpl::DeviceLock: echo compare failed(%s,%s): %s, we're changing this to a busy...", text,
               reply, word);
    return OS_STS_BUSY;
}

EOSSTS OsUsbPipeSocket::BeginFrame(unsigned timeout, bool quiet, bool trace)
{
    const std::span bytes(reinterpret_cast<unsigned char*>(&header), sizeof(header));
    for (size_t count = 0; count < bytes.size();) {
        if (count && trace)
            OsLogAt(OS_LOG_DEBUG, "usb>>> got partial header %d, reading to...%d", static_cast<int>(count),
                    static_cast<int>(bytes.size()));
        if (const EOSSTS status = SocketsRead(socket, bytes, count, timeout, quiet); status != OS_STS_SUCCESS)
            return status;
    }
    if (header.u32TotalLength < header.u16HeaderSize) {
        OsLogError("usb>>> header size too small...%d %d %d", header.u16Version, static_cast<int>(header.u32TotalLength),
                   header.u16HeaderSize);
        return OS_STS_OFFLINE;
    }
    pending = header.u32TotalLength - header.u16HeaderSize;
    return OS_STS_SUCCESS;
}

EOSSTS OsUsbPipeSocket::ReadPending(std::span<unsigned char> buffer, size_t& count, unsigned timeout, bool quiet, bool once)
{
    buffer = buffer.first(std::min(buffer.size(), pending));
    count = 0;
    EOSSTS status = OS_STS_SUCCESS;
    while (status == OS_STS_SUCCESS && count < buffer.size() && !(once && count))
        status = SocketsRead(socket, buffer, count, timeout, quiet);
    pending -= count;
    return status;
}

OsUsbSockets::Share OsUsbSockets::Get(EOSUSBPIPE pipe) const
{
    const std::lock_guard lock(m_mutex);
    return m_slots[pipe];
}

void OsUsbSockets::Put(EOSUSBPIPE pipe, Share socket)
{
    {
        const std::lock_guard lock(m_mutex);
        m_slots[pipe].swap(socket);
    }
    if (socket.use_count() > 1)
        socket->socket.CancelSelect();
}

bool OsUsbSockets::Move(EOSUSBPIPE from, EOSUSBPIPE to)
{
    std::unique_lock lock(m_mutex);
    if (!m_slots[from])
        return false;
    m_slots[from].swap(m_slots[to]);
    lock.unlock();
    Put(from, nullptr);
    return true;
}

void OsUsbSockets::SetOrder(std::vector<EOSUSBPIPE> order)
{
    const std::lock_guard lock(m_mutex);
    m_aiPipeOrder = std::move(order);
}

std::vector<EOSUSBPIPE> OsUsbSockets::Order() const
{
    const std::lock_guard lock(m_mutex);
    return m_aiPipeOrder;
}

bool OsUsbSockets::HasEnded() const
{
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_slots, [](const Share& slot) { return slot && slot->socket.HasPeerLeft(); });
}

std::optional<OsUsbFailedPipe> OsUsbSockets::FindBroken() const
{
    const std::lock_guard lock(m_mutex);
    const auto broken = std::ranges::find_if(m_slots, [this](const Share& slot) {
        if (!slot || slot->closed)
            return false;
        // Nothing more comes without the lock, however that was closed.
        const bool locks = &slot == &m_slots[OS_USBPIPE_LOCKIN] || &slot == &m_slots[OS_USBPIPE_LOCKOUT];
        const bool left = slot->socket.HasPeerLeft();
        const bool breaks = slot->socket.IsBroken();
        slot->closed = left && !breaks && !locks;
        return breaks;
    });
    if (broken == m_slots.end())
        return std::nullopt;
    return OsUsbFailedPipe{static_cast<EOSUSBPIPE>(broken - m_slots.begin()), *broken};
}

void OsUsbSockets::Free()
{
    const std::vector<EOSUSBPIPE> order = Order();
    for (auto pipe = order.rbegin(); pipe != order.rend(); ++pipe)
        Put(*pipe, nullptr);
    for (int pipe = OS_USBPIPE_UNDEFINED; pipe < OS_USBPIPE_LAST; ++pipe)
        Put(static_cast<EOSUSBPIPE>(pipe), nullptr);
}

void OsUsbSockets::ForgetCancel(EOSUSBPIPE pipe)
{
    const std::lock_guard lock(m_mutex);
    if (m_slots[pipe])
        m_slots[pipe]->socket.ForgetCancel();
}

void OsUsbSockets::CancelUsed()
{
    const std::lock_guard lock(m_mutex);
    for (const Share& slot : m_slots)
        if (slot.use_count() > 1)
            slot->socket.CancelSelect();
}
