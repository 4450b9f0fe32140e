#pragma once
// A one-way stream of messages from one writer process to one reader process through named shared memory, with a small
// area beside it that both sides read and write. Nothing here waits: OS_STS_BUSY means that the other side holds the
// lock, OS_STS_NODATA that the ring is full or empty. One thread at a time on each side.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

#pragma pack(push, 1)
struct OsRingBufferHeader {
    uint8_t version;
    uint8_t valid;
    int32_t end;      // size of the whole memory; data that reaches it goes on behind this header
    int32_t free;     // bytes of the data area
    int32_t writer;   // where the next message header will be written; 0 without a writer
    int32_t reader;   // where the next one will be read; 0 without a reader
    uint8_t written;  // messages, modulo 256
    uint8_t reserved[5];
    uint8_t user[64];
};
struct OsRingBufferMessage {
    int32_t size;
    int32_t read;
    uint8_t reserved[8];
};
#pragma pack(pop)
static_assert(sizeof(OsRingBufferHeader) == 88 && sizeof(OsRingBufferMessage) == 16);

class COsRingBuffer {
public:
    COsRingBuffer();
    ~COsRingBuffer();
    COsRingBuffer(const COsRingBuffer&) = delete;
    COsRingBuffer& operator=(const COsRingBuffer&) = delete;

    // A role is taken once in the memory's life: a second writer or reader is refused, also after the first one closed.
    EOSSTS Create(const char* a_szName, bool a_blWriter, int a_iSize);
    EOSSTS Connect(const char* a_szName, bool a_blWriter);
    void Close();

    // Stores size bytes from data + offset as one message, or as many of them as there is room for.
    EOSSTS Write(const unsigned char* a_pucData, int a_iOffset, int a_iSize, int* a_piWritten);
    // Takes up to max bytes of the current message to buffer + offset; the rest comes with the next calls.
    EOSSTS Read(unsigned char* a_pucBuffer, int a_iOffset, int a_iMax, int* a_piRead, int* a_piRemaining);
    int AvailableBytes();

    EOSSTS UserAreaWrite(const unsigned char* a_pucData, int a_iSize, int* a_piWritten);
    EOSSTS UserAreaRead(unsigned char* a_pucBuffer, int a_iSize, int* a_piRead);
    int UserAreaSize();
    int BufferOverhead();
    static int RoundUp(int a_iSize);  // to a multiple of 8

private:
    enum class Use { Write, Read, Both };

    EOSSTS Attach(bool a_blWriter);
    bool IsReady(Use a_use) const;
    bool GetHeader(OsRingBufferHeader& a_header) const;  // false when it doesn't fit the memory
    void PutHeader(const OsRingBufferHeader& a_header);

    unsigned char* m_pucMemory;
    uint64_t m_u64Size;  // of the mapped memory
    bool m_blWriter;
    uint8_t m_u8Taken;  // messages completely read, modulo 256
};
