#define OS_UNIT "os_cosringbuffer"
#include "os/core/memory/os_cosringbuffer.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "os/core/memory/os_cosmem.h"
#include "os/core/os_habits.h"

static constexpr int kRingHeader = sizeof(OsRingBufferHeader);
static constexpr int kRingMessage = sizeof(OsRingBufferMessage);
static constexpr int kRingUserArea = sizeof(OsRingBufferHeader::user);
static constexpr uint8_t kRingVersion = 1;

// The lock that the two processes share. It is tried once.
class RingLock {
public:
    explicit RingLock(const void* memory)
        : m_memory(g_posmem && g_posmem->SharedLock(memory, OS_UNIT, __LINE__) == OS_STS_LOCKED ? memory : nullptr)
    {
        if (!m_memory)
            OsLogDebug("memory is currently locked, need to retry");
    }
    ~RingLock()
    {
        if (m_memory && g_posmem)
            g_posmem->SharedUnlock(m_memory, OS_UNIT, __LINE__);
    }
    RingLock(const RingLock&) = delete;
    RingLock& operator=(const RingLock&) = delete;
    explicit operator bool() const { return m_memory != nullptr; }

private:
    const void* m_memory;
};

// A message header is never split: when none fits before the end, it stands at the begin of the data area, and the bytes
// between count as used until the reader has passed them too.
static int RingSkipped(const OsRingBufferHeader& header, int offset)
{
    const int left = header.end - offset;
    return left < kRingMessage ? left : 0;
}

static int RingMessageOffset(const OsRingBufferHeader& header, int offset)
{
    return header.end - offset < kRingMessage ? kRingHeader : offset;
}

static int RingAdvance(const OsRingBufferHeader& header, int offset, int bytes)
{
    const int next = offset + bytes;
    return next < header.end ? next : next - header.end + kRingHeader;
}

// Nothing but messages takes room.
static bool RingIsEmpty(const OsRingBufferHeader& header)
{
    return header.free == header.end - kRingHeader;
}

static bool RingIsMessage(const OsRingBufferHeader& header, const OsRingBufferMessage& message)
{
    return message.size > 0 && message.size <= header.end - kRingHeader - kRingMessage && message.read >= 0 &&
           message.read < message.size;
}

// Copies between the ring and plain memory; what reaches the end of the data area goes on at its begin.
static void RingCopyIn(unsigned char* ring, const OsRingBufferHeader& header, int offset, const unsigned char* data,
                       int size)
{
    const int first = std::min(size, header.end - offset);
    memcpy(ring + offset, data, static_cast<size_t>(first));
    memcpy(ring + kRingHeader, data + first, static_cast<size_t>(size - first));
}

static void RingCopyOut(const unsigned char* ring, const OsRingBufferHeader& header, int offset, unsigned char* buffer,
                        int size)
{
    const int first = std::min(size, header.end - offset);
    memcpy(buffer, ring + offset, static_cast<size_t>(first));
    memcpy(buffer + first, ring + kRingHeader, static_cast<size_t>(size - first));
}

COsRingBuffer::COsRingBuffer() : m_pucMemory(nullptr), m_u64Size(0), m_blWriter(false), m_u8Taken(0) {}

COsRingBuffer::~COsRingBuffer()
{
    Close();
}

int COsRingBuffer::RoundUp(int a_iSize)
{
    return (a_iSize + 7) / 8 * 8;
}

int COsRingBuffer::UserAreaSize()
{
    return kRingUserArea;
}

int COsRingBuffer::BufferOverhead()
{
    return kRingHeader + kRingMessage;
}

EOSSTS COsRingBuffer::Create(const char* a_szName, bool a_blWriter, int a_iSize)
{
    if (m_pucMemory || !a_szName || !a_szName[0]) {
        OsLogError("memory already created or connected to");
        return OS_STS_FAIL;
    }
    if (a_iSize < 0 || a_iSize > INT_MAX - BufferOverhead() - 7) {
        OsLogError("requested size too large");
        return OS_STS_FAIL;
    }
    const int total = RoundUp(a_iSize) + BufferOverhead();
    m_pucMemory = g_posmem ? static_cast<unsigned char*>(g_posmem->SharedAlloc(
                                 OS_SHAREDALLOC_TEMPORARY, a_szName, static_cast<uint64_t>(total), 0, total,
                                 OS_SHAREDLOCK_LOCK, OS_SHAREDFLAG_NOPAGEFILE | OS_SHAREDFLAG_OWNUSER, OS_UNIT, __LINE__))
                           : nullptr;
    if (!m_pucMemory) {
        OsLogError("unable to create the memory");
        return OS_STS_FAIL;
    }
    m_u64Size = static_cast<uint64_t>(total);
    m_blWriter = a_blWriter;
    m_u8Taken = 0;

    OsRingBufferHeader header{};
    header.version = kRingVersion;
    header.valid = 1;
    header.end = total;
    header.free = total - kRingHeader;
    (a_blWriter ? header.writer : header.reader) = kRingHeader;
    PutHeader(header);
    g_posmem->SharedUnlock(m_pucMemory, OS_UNIT, __LINE__);
    OsLogDebug("created as a %s process", a_blWriter ? "writer" : "reader");
    return OS_STS_SUCCESS;
}

EOSSTS COsRingBuffer::Connect(const char* a_szName, bool a_blWriter)
{
    if (m_pucMemory || !a_szName || !a_szName[0]) {
        OsLogError("memory already created or connected to");
        return OS_STS_FAIL;
    }
    m_pucMemory =
        g_posmem ? static_cast<unsigned char*>(g_posmem->SharedAlloc(
                       OS_SHAREDALLOC_OPEN, a_szName, 0, 0, 0, OS_SHAREDLOCK_NONE, OS_SHAREDFLAG_OWNUSER, OS_UNIT, __LINE__))
                 : nullptr;
    OsMemSettings settings{};
    if (!m_pucMemory || g_posmem->GetSettings(static_cast<const void*>(m_pucMemory), &settings, false) != OS_STS_SUCCESS) {
        OsLogError("unable to map view of file");
        Close();
        return OS_STS_FAIL;
    }
    m_u64Size = std::min(settings.size, settings.view);
    m_blWriter = a_blWriter;
    m_u8Taken = 0;
    const EOSSTS status = Attach(a_blWriter);
    if (status != OS_STS_SUCCESS)
        Close();
    return status;
}

// Takes the role in a memory that the other side has made.
EOSSTS COsRingBuffer::Attach(bool a_blWriter)
{
    const RingLock lock(m_pucMemory);
    if (!lock)
        return OS_STS_BUSY;
    OsRingBufferHeader header;
    if (!GetHeader(header)) {
        OsLogError("version number not compatible");
        return OS_STS_FAIL;
    }
    if ((a_blWriter ? header.writer : header.reader) != 0) {
        OsLogError("%s process is already in use", a_blWriter ? "writer" : "reader");
        return OS_STS_FAIL;
    }
    (a_blWriter ? header.writer : header.reader) = kRingHeader;
    PutHeader(header);
    OsLogDebug("connected as a %s process", a_blWriter ? "writer" : "reader");
    return OS_STS_SUCCESS;
}

void COsRingBuffer::Close()
{
    OsFree(m_pucMemory);
    m_pucMemory = nullptr;
    m_u64Size = 0;
}

bool COsRingBuffer::IsReady(Use a_use) const
{
    if (m_pucMemory && (a_use == Use::Both || m_blWriter == (a_use == Use::Write)))
        return true;
    if (a_use == Use::Both)
        OsLogError("memory not created/connected");
    else
        OsLogError("memory not created/connected OR not setup as %s", a_use == Use::Write ? "writer" : "reader");
    return false;
}

// The other process may write anything into the memory: no offset is used that leads out of it.
bool COsRingBuffer::GetHeader(OsRingBufferHeader& a_header) const
{
    if (m_u64Size < sizeof a_header)
        return false;
    memcpy(&a_header, m_pucMemory, sizeof a_header);
    const auto isposition = [&](int32_t offset) {
        return offset == 0 || (offset >= kRingHeader && offset <= a_header.end && offset % 8 == 0);
    };
    return a_header.version == kRingVersion && a_header.end % 8 == 0 && a_header.end >= kRingHeader + kRingMessage &&
           static_cast<uint64_t>(a_header.end) <= m_u64Size && a_header.free >= 0 && a_header.free % 8 == 0 &&
           a_header.free <= a_header.end - kRingHeader && isposition(a_header.writer) && isposition(a_header.reader);
}

void COsRingBuffer::PutHeader(const OsRingBufferHeader& a_header)
{
    memcpy(m_pucMemory, &a_header, sizeof a_header);
}

EOSSTS COsRingBuffer::Write(const unsigned char* a_pucData, int a_iOffset, int a_iSize, int* a_piWritten)
{
    if (a_piWritten)
        *a_piWritten = 0;
    if (!IsReady(Use::Write))
        return OS_STS_FAIL;
    if (!a_pucData || a_iSize <= 0 || a_iOffset < 0) {
        OsLogError("memory not created/connected OR not setup as writer");
        return OS_STS_FAIL;
    }
    const RingLock lock(m_pucMemory);
    if (!lock)
        return OS_STS_BUSY;
    OsRingBufferHeader header;
    if (!GetHeader(header) || !header.writer)
        return OS_STS_FAIL;

    header.free -= RingSkipped(header, header.writer);
    header.writer = RingMessageOffset(header, header.writer);
    constexpr int kSmallest = 8;
    if (header.free < kRingMessage + kSmallest) {
        OsLogDebug("not enough free space, need to retry...%d < (%d + %d)", header.free, kRingMessage, kSmallest);
        return OS_STS_NODATA;
    }

    OsRingBufferMessage message{};
    message.size = std::min(a_iSize, header.free - kRingMessage);
    const int taken = kRingMessage + RoundUp(message.size);
    RingCopyIn(m_pucMemory, header, RingAdvance(header, header.writer, kRingMessage), a_pucData + a_iOffset, message.size);
    memcpy(m_pucMemory + header.writer, &message, sizeof message);
    header.writer = RingAdvance(header, header.writer, taken);
    header.free -= taken;
    ++header.written;
    PutHeader(header);
    OsLogDebug("wrote %d bytes to memory", message.size);
    if (a_piWritten)
        *a_piWritten = message.size;
    return OS_STS_SUCCESS;
}

EOSSTS COsRingBuffer::Read(unsigned char* a_pucBuffer, int a_iOffset, int a_iMax, int* a_piRead, int* a_piRemaining)
{
    if (a_piRead)
        *a_piRead = 0;
    if (a_piRemaining)
        *a_piRemaining = 0;
    if (!IsReady(Use::Read))
        return OS_STS_FAIL;
    if (!a_pucBuffer || a_iMax <= 0 || a_iOffset < 0) {
        OsLogError("memory not created/connected OR not setup as reader");
        return OS_STS_FAIL;
    }
    // A first look without the lock. The count alone would miss exactly 256 messages.
    OsRingBufferHeader header;
    memcpy(&header, m_pucMemory, sizeof header);
    if (header.written == m_u8Taken && RingIsEmpty(header))
        return OS_STS_NODATA;

    const RingLock lock(m_pucMemory);
    if (!lock)
        return OS_STS_BUSY;
    if (!GetHeader(header) || !header.reader)
        return OS_STS_FAIL;
    if (RingIsEmpty(header)) {
        OsLogDebug("no data to read");
        return OS_STS_NODATA;
    }
    header.free += RingSkipped(header, header.reader);
    header.reader = RingMessageOffset(header, header.reader);
    OsRingBufferMessage message;
    memcpy(&message, m_pucMemory + header.reader, sizeof message);
    if (message.size == 0) {
        OsLogDebug("no data to read");
        return OS_STS_NODATA;
    }
    if (!RingIsMessage(header, message))
        return OS_STS_FAIL;

    const int count = std::min(message.size - message.read, a_iMax);
    RingCopyOut(m_pucMemory, header, RingAdvance(header, header.reader, kRingMessage + message.read),
                a_pucBuffer + a_iOffset, count);
    message.read += count;
    const int remaining = message.size - message.read;
    if (remaining) {
        memcpy(m_pucMemory + header.reader, &message, sizeof message);
    } else {
        const int taken = kRingMessage + RoundUp(message.size);
        memset(m_pucMemory + header.reader, 0, sizeof message);
        header.reader = RingAdvance(header, header.reader, taken);
        header.free += taken;
        PutHeader(header);
        ++m_u8Taken;
    }
    OsLogDebug("read %d bytes from memory", count);
    if (a_piRead)
        *a_piRead = count;
    if (a_piRemaining)
        *a_piRemaining = remaining;
    return OS_STS_SUCCESS;
}

int COsRingBuffer::AvailableBytes()
{
    OsRingBufferHeader header;
    if (!IsReady(Use::Read) || !GetHeader(header) || !header.reader || RingIsEmpty(header))
        return 0;
    OsRingBufferMessage message;
    memcpy(&message, m_pucMemory + RingMessageOffset(header, header.reader), sizeof message);
    return RingIsMessage(header, message) ? message.size - message.read : 0;
}

EOSSTS COsRingBuffer::UserAreaWrite(const unsigned char* a_pucData, int a_iSize, int* a_piWritten)
{
    if (!IsReady(Use::Both))
        return OS_STS_FAIL;
    const RingLock lock(m_pucMemory);
    if (!lock)
        return OS_STS_BUSY;
    const int size = std::clamp(a_iSize, 0, kRingUserArea);
    if (size)
        memcpy(m_pucMemory + offsetof(OsRingBufferHeader, user), a_pucData, static_cast<size_t>(size));
    OsLogDebug("wrote %d bytes to user area", size);
    if (a_piWritten)
        *a_piWritten = size;
    return OS_STS_SUCCESS;
}

EOSSTS COsRingBuffer::UserAreaRead(unsigned char* a_pucBuffer, int a_iSize, int* a_piRead)
{
    if (!IsReady(Use::Both))
        return OS_STS_FAIL;
    const RingLock lock(m_pucMemory);
    if (!lock)
        return OS_STS_BUSY;
    const int size = std::clamp(a_iSize, 0, kRingUserArea);
    if (size)
        memcpy(a_pucBuffer, m_pucMemory + offsetof(OsRingBufferHeader, user), static_cast<size_t>(size));
    OsLogDebug("read %d bytes from user data", size);
    if (a_piRead)
        *a_piRead = size;
    return OS_STS_SUCCESS;
}
