#define OS_UNIT "os_cossocket"
// Channels between two processes of one user, over shared memory or message queues: their names, and their two sides.
// A server reads what is named "r..." and writes what is named "w..."; its client does the opposite.

#include <strings.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <filesystem>
#include <mutex>

#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/net/os_cossocket_ring.h"
#include "os/net/os_cossocketimpl.h"

namespace {

struct LocalKind {
    const char* address;
    const char* word;  // the folder of generated names, and their extension
    EOSSOCKETTYPE reads;
    EOSSOCKETTYPE writes;
    EOSSOCKETTYPE both;
};
constexpr LocalKind kLocalRings = {kSocketSharedMemory, "socket", OS_SOCKETTYPE_SHAREDMEMORY_READONLY,
                                   OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY, OS_SOCKETTYPE_SHAREDMEMORY_READWRITE};
constexpr LocalKind kLocalQueues = {kSocketMessageQueue, "messagequeue", OS_SOCKETTYPE_MESSAGEQUEUE_READONLY,
                                    OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY, OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE};
constexpr char kLocalProcessMark[] = "_pid";

const LocalKind& LocalKindOf(EOSSOCKETTYPE type)
{
    return type <= kLocalRings.both ? kLocalRings : kLocalQueues;
}

bool LocalIsGiven(const char* text)
{
    return text && *text && strcmp(text, "0") != 0;
}

// No two endpoints of a process get the same one: their names may be alike in all else.
std::string LocalUniqueTime()
{
    static std::mutex s_lock;
    static char s_last[32] = "";
    const std::lock_guard one(s_lock);
    for (;; COsTime::Sleep(1, OS_UNIT, __LINE__)) {
        OsTimeRecord now{};
        char text[sizeof s_last] = "";
        COsTime::GetSystemTime(&now);
        COsTime::GetStringTime(&now, text, sizeof text);
        if (strcmp(text, s_last) != 0)
            return strcpy(s_last, text);
    }
}

// A generated name, but for the letter of its side.
std::string LocalNameTail(const LocalKind& kind, const char* socketname)
{
    return LocalUniqueTime() + (socketname ? socketname : "") + kLocalProcessMark +
           std::to_string(COsThread::GetProcessId()) + "." + kind.word;
}

// What a client is to a server with these names; undefined when they are no server's.
EOSSOCKETTYPE LocalClientType(const LocalKind& kind, const char* names)
{
    if (strchr(names, ';'))
        return kind.both;
    const std::string name = std::filesystem::path(names).filename();
    return name.starts_with('r') ? kind.writes : name.starts_with('w') ? kind.reads : OS_SOCKETTYPE_UNDEFINED;
}

void LocalLogArguments(const char* addr, const char* port, EOSSOCKETTYPE type, const char* socketname)
{
    OsLogDebug("a_szAddr..............................................<%s>", addr ? addr : "");
    OsLogDebug("a_szPort..............................................<%s>", port);
    OsLogDebug("a_esockettype.........................................%d", type);
    OsLogDebug("a_szSocketName........................................<%s>", socketname ? socketname : "");
}

}  // namespace

bool COsSocketImpl::LocalReads() const
{
    return m_esockettype != LocalKindOf(m_esockettype).writes;
}

bool COsSocketImpl::LocalWrites() const
{
    return m_esockettype != LocalKindOf(m_esockettype).reads;
}

// ---- Names ----

void COsSocketImpl::SetSharedFilename(const char* addr, const char* port, const char* socketname, bool create)
{
    const LocalKind& kind = LocalKindOf(m_esockettype);
    const bool twoWay = m_esockettype == kind.both;
    const bool isServers = LocalIsGiven(addr) && strcasecmp(addr, kSocketSharedMemory) == 0;  // as GetAddress gave them
    SocketLocalSide& only = LocalReads() ? m_reading : m_writing;
    m_reading.path.clear();
    m_writing.path.clear();

    if (twoWay && LocalIsGiven(addr)) {
        const char* const separator = strchr(port, ';');
        if (!separator && !isServers)
            OsLogSerious("badly constructed name...<%s>", port);
        if (!separator)
            return;
        m_reading.path.assign(port, separator);
        m_writing.path.assign(separator + 1);
        if (isServers || !create)
            std::swap(m_reading.path, m_writing.path);
        return;
    }
    if (isServers) {
        only.path = port;
        return;
    }

    const std::string folder = LocalIsGiven(addr) ? addr : SocketInLogFolder(kind.word);
    if (&kind == &kLocalRings)
        COsFile::Create(folder.c_str());
    if (!twoWay && LocalIsGiven(port)) {
        only.path = std::filesystem::path(folder) / std::filesystem::path(port).relative_path();
        return;
    }
    const std::string tail = LocalNameTail(kind, socketname);
    if (LocalReads())
        m_reading.path = folder + "/r" + tail;
    if (LocalWrites())
        m_writing.path = folder + "/w" + tail;
}

EOSSTS COsSocketImpl::LocalGetAddress(char* addr, size_t addrsize, char* port, size_t portsize)
{
    const LocalKind& kind = LocalKindOf(m_esockettype);
    const std::string names = m_reading.path + (m_esockettype == kind.both ? ";" : "") + m_writing.path;
    const bool fits = (!addr || COsString::SStrCpy(addr, addrsize, kind.address)) &&
                      (!port || COsString::SStrCpy(port, portsize, names.c_str()));
    return fits ? OS_STS_SUCCESS : OS_STS_FAIL;
}

// ---- Opening and closing ----

EOSSTS COsSocketImpl::CreateSharedMemory(SocketLocalSide& side, bool create)
{
    auto ring = std::make_shared<SocketRing>(/*writer=*/&side == &m_writing, create);
    if (const EOSSTS status = ring->Open(side.path))
        return status;
    const std::lock_guard whole(m_ringsLock);
    side.ring = std::move(ring);
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketImpl::LocalOpen(const char* addr, const char* port, const char* socketname, bool create)
{
    LocalClose();
    SetSharedFilename(addr, port, socketname, create);
    if (!UsesRings()) {
        LocalLogArguments(addr, port, m_esockettype, socketname);
        return QueuesOpen(create);
    }
    if ((!LocalReads() || CreateSharedMemory(m_reading, create) == OS_STS_SUCCESS) &&
        (!LocalWrites() || CreateSharedMemory(m_writing, create) == OS_STS_SUCCESS))
        return OS_STS_SUCCESS;
    if (create)
        OsLogError("CreateSharedMemory failed...");
    return OS_STS_FAIL;
}

// Both directions: a writer would wait for ever for the room that a dead reader doesn't make.
EOSSTS COsSocketImpl::RingsWatch(unsigned long peer)
{
    for (const SocketLocalSide* const side : {&m_reading, &m_writing})
        if (const EOSSTS status = side->ring ? side->ring->Watch(peer) : OS_STS_SUCCESS)
            return status;
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketImpl::LocalConnect(const char* addr, const char* names, const char* socketname, unsigned long pid)
{
    const LocalKind& kind = strcmp(addr, kSocketSharedMemory) == 0 ? kLocalRings : kLocalQueues;
    m_esockettype = LocalClientType(kind, names);
    if (m_esockettype == OS_SOCKETTYPE_UNDEFINED) {
        OsLogError("bad port...<%s>", names);
        return OS_STS_FAIL;
    }
    if (const EOSSTS status = LocalOpen(addr, names, socketname, /*create=*/false))
        return status;

    if (UsesRings()) {
        if (!pid)
            (LocalReads() ? m_reading : m_writing).ring->FindPeer(pid);
        return RingsWatch(pid);
    }
    if (const size_t mark = std::string_view(names).rfind(kLocalProcessMark); mark != std::string_view::npos) {
        m_ulWatchedPid = strtoul(names + mark + strlen(kLocalProcessMark), nullptr, 10);
        m_blWatchesChild = false;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsSocketImpl::LocalAccept(unsigned timeout, COsThread* thread)
{
    if (!UsesRings())
        return OS_STS_SUCCESS;
    OsLogDebug("Accept(sockettype=%d,timeout=%ld,thread=%p) lretry=%ld timeout=%ld", m_esockettype.load(),
               static_cast<long>(timeout), thread, long{SocketRing::kBusyAttempts}, long{SocketRing::kBusyPauseMs});
    const std::shared_ptr<SocketRing> ring = (LocalReads() ? m_reading : m_writing).ring;
    if (!ring) {
        OsLogError("sock>>> accept: must call SocketCreate() first...");
        return OS_STS_BADARG;
    }
    if (const EOSSTS status =
            ring->AwaitConnector(timeout ? timeout : COsSync::kForever, thread ? thread->SpawnGetProcessId() : 0))
        return status;

    unsigned long connector = 0;
    EOSSTS status = OS_STS_FAIL;
    if (ring->FindPeer(connector, static_cast<int>(std::clamp<unsigned>(timeout, SocketRing::kBusyAttempts, INT_MAX))))
        OsLogError("Accept: RingBuffer.UserAreaRead failed...");
    else if ((status = RingsWatch(connector)))
        OsLogError("Accept: OsSync.EventIncludeProcessId failed...");
    if (status != OS_STS_SUCCESS)
        LocalClose();
    return status;
}

void COsSocketImpl::LocalClose()
{
    QueuesClose();
    const std::lock_guard whole(m_ringsLock);
    m_reading.ring.reset();
    m_writing.ring.reset();
}

// ---- Data ----

EOSSTS COsSocketImpl::LocalRead(unsigned char* buffer, size_t size, size_t* received, unsigned timeout)
{
    if (m_reading.queue)
        return QueueRead(buffer, size, received, timeout);
    if (m_reading.ring)
        return m_reading.ring->Read(buffer, size, received, timeout);
    OsLogError("sock>>> read: must open a socket first...");
    return OS_STS_BADARG;
}

EOSSTS COsSocketImpl::LocalWrite(const unsigned char* data, size_t size, size_t* written, unsigned timeout)
{
    if (m_writing.queue)
        return QueueWrite(data, size, written, timeout);
    if (m_writing.ring)
        return m_writing.ring->Write(data, size, written);
    OsLogError("sock>>> write: must open a socket first...");
    return OS_STS_BADARG;
}

// A reader of a queue hears the socket's own cancel mark.
void COsSocketImpl::LocalCancel()
{
    const std::lock_guard whole(m_ringsLock);
    for (const SocketLocalSide* const side : {&m_reading, &m_writing})
        if (side->ring)
            side->ring->Cancel();
}
