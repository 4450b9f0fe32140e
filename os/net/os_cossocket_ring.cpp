#define OS_UNIT "os_cossocket"

#include "os/net/os_cossocket_ring.h"

#include <algorithm>
#include <climits>
#include <filesystem>
#include <string_view>

#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/net/os_cossocketimpl.h"

namespace {

constexpr int kRingBytes = 131072;
constexpr char kRingCancelEvent[] = "EventCancel";

// Repeats a step while the other process holds the ring. As a rule that is for microseconds: pauses come only later.
template <class Step>
EOSSTS RingUnlessBusy(Step step, int attempts = SocketRing::kBusyAttempts)
{
    constexpr int kQuickAttempts = 100;
    EOSSTS status = step();
    for (int attempt = -kQuickAttempts; status == OS_STS_BUSY && attempt < attempts; ++attempt) {
        COsTime::Sleep(attempt < 0 ? 0 : SocketRing::kBusyPauseMs, OS_UNIT, __LINE__);
        status = step();
    }
    return status;
}

int RingCount(size_t size)
{
    return static_cast<int>(std::min<size_t>(size, INT_MAX));
}

}  // namespace

EOSSTS SocketRing::Open(const std::string& path)
{
    const EOSSTS opened = m_creator ? m_ring.Create(path.c_str(), m_writer, kRingBytes)
                                    : RingUnlessBusy([&] { return m_ring.Connect(path.c_str(), m_writer); });
    if (opened != OS_STS_SUCCESS) {
        OsLogError("RingBuffer.Create failed...<%d>", opened);
        return OS_STS_FAIL;
    }
    if (EnterProcess() != OS_STS_SUCCESS || OpenEvents(std::filesystem::path(path).stem()) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (const EOSSTS announced = m_creator ? OS_STS_SUCCESS : PeerEvent().EventSet()) {
        OsLogError("OsSync.EventSet failed...<%d>", announced);
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS SocketRing::ReadProcesses(Processes& processes, int attempts)
{
    auto* const bytes = reinterpret_cast<unsigned char*>(&processes);
    return RingUnlessBusy([&] { return m_ring.UserAreaRead(bytes, sizeof processes, nullptr); }, attempts);
}

EOSSTS SocketRing::EnterProcess()
{
    Processes processes{};
    if (const EOSSTS status = m_creator ? OS_STS_SUCCESS : ReadProcesses(processes, kBusyAttempts)) {
        OsLogError("RingBuffer.UserAreaRead failed...<%d>", status);
        return status;
    }
    (m_creator ? processes.creator : processes.connector) = COsThread::GetProcessId();
    const auto* const bytes = reinterpret_cast<const unsigned char*>(&processes);
    const EOSSTS status = RingUnlessBusy([&] { return m_ring.UserAreaWrite(bytes, sizeof processes, nullptr); });
    if (status != OS_STS_SUCCESS)
        OsLogError("RingBuffer.UserAreaWrite failed...<%d>", status);
    return status;
}

// The creator groups the event that it waits for with the cancel event, so that either ends its wait.
EOSSTS SocketRing::OpenEvents(const std::string& base)
{
    const std::pair<COsSync*, const char*> events[] = {
        {&m_okToRead, "EventOkToRead"}, {&m_okToWrite, "EventOkToWrite"}, {&m_cancel, kRingCancelEvent}};
    for (const auto& [event, suffix] : events) {
        const std::string name = base + suffix;
        const char* const group = event == &PeerEvent() ? nullptr : base.c_str();
        const EOSSTS status = m_creator
                                  ? event->EventCreate(name.c_str(), group, /*a_blFresh=*/false, /*a_blReportMissing=*/true)
                                  : event->EventOpen(name.c_str(), /*a_blReportMissing=*/true);
        if (status == OS_STS_SUCCESS)
            continue;
        if (!m_creator && event == &m_cancel)
            OsLogError("OsSync.EventOpen failed...<%d>", status);
        else
            OsLogError("OsSync.EventCreate failed...<%d>", status);
        return status;
    }
    return OS_STS_SUCCESS;
}

EOSSTS SocketRing::AwaitConnector(unsigned timeout, unsigned long started)
{
    const EOSSTS status = Watch(started) == OS_STS_SUCCESS ? Wait(timeout) : OS_STS_PROCESSEXITED;
    if (status == OS_STS_CANCEL)
        OsLogDebug("Accept: EventWait cancelled...");
    else if (status != OS_STS_SUCCESS)
        OsLogDebug("Accept: EventWait failed...%d", status);
    return status;
}

EOSSTS SocketRing::FindPeer(unsigned long& peer, int attempts)
{
    Processes processes{};
    const EOSSTS status = ReadProcesses(processes, attempts);
    peer = m_creator ? processes.connector : processes.creator;
    return status;
}

EOSSTS SocketRing::Watch(unsigned long peer)
{
    return OwnEvent().EventIncludeProcessId(peer);
}

EOSSTS SocketRing::Wait(unsigned timeout)
{
    char fired[512] = "";
    const EOSSTS status = OwnEvent().EventWait(timeout, fired, sizeof fired);
    return m_cancelled.exchange(false) || std::string_view(fired).ends_with(kRingCancelEvent) ? OS_STS_CANCEL : status;
}

// For data, or for room.
EOSSTS SocketRing::WaitForPeer(unsigned timeout)
{
    const EOSSTS status = Wait(timeout);
    if (status == OS_STS_SUCCESS || status == OS_STS_TIMEOUT || status == OS_STS_CANCEL)
        return status;
    if (status != OS_STS_PROCESSEXITED)
        OsLogError("Event Failed %d...", status);
    return OS_STS_FAIL;
}

EOSSTS SocketRing::Read(unsigned char* buffer, size_t size, size_t* received, unsigned timeout)
{
    const SocketDeadline deadline(static_cast<int>(timeout));
    int taken = 0;
    int left = 0;
    EOSSTS status;
    while ((status = RingUnlessBusy([&] { return m_ring.Read(buffer, 0, RingCount(size), &taken, &left); })) ==
           OS_STS_NODATA)
        if (const EOSSTS waited = WaitForPeer(static_cast<unsigned>(deadline.Left())))
            return waited;
    if (status == OS_STS_BUSY)
        OsLogError("Retry %d for the busy RingBuffer.Read()", 0);
    else if (status != OS_STS_SUCCESS)
        OsLogError("RingBuffer.Read failed...");
    if (status != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (left == 0)
        m_okToWrite.EventSet();
    *received = taken;
    return OS_STS_SUCCESS;
}

EOSSTS SocketRing::Write(const unsigned char* data, size_t size, size_t* written)
{
    for (size_t sent = 0; sent < size;) {
        int stored = 0;
        const EOSSTS status = RingUnlessBusy([&] { return m_ring.Write(data + sent, 0, RingCount(size - sent), &stored); });
        if (status == OS_STS_BUSY) {
            OsLogError("Retry %d for the busy RingBuffer.Write()", 0);
            return OS_STS_FAIL;
        }
        if (status != OS_STS_SUCCESS && status != OS_STS_NODATA) {
            OsLogError("RingBuffer.Write failed...");
            return OS_STS_FAIL;
        }
        if (stored)
            m_okToRead.EventSet();
        sent += stored;
        if (const EOSSTS waited = sent < size ? WaitForPeer(COsSync::kForever) : OS_STS_SUCCESS)
            return waited;
    }
    *written = size;
    return OS_STS_SUCCESS;
}

void SocketRing::Cancel()
{
    m_cancel.EventSet();
    if (m_creator)
        return;
    m_cancelled = true;
    OwnEvent().EventSet();
}
