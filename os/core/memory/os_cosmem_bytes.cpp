// Works on byte buffers that belong to the caller: sets, copies and shows runs of bits, computes
// checksums, exchanges byte pairs and searches for a pattern. Nothing is kept between calls; where
// a checksum runs over several pieces, the caller carries the value along. The bit methods share
// one range check and one mask, and they refuse a bad range before they touch a byte. The CRC
// tables are constants computed at compile time, so the checksum can be used at any point of the
// program's start.
#define OS_UNIT "os_cosmem"
// Bits, checksums, and a search in bytes.

#include <array>
#include <cstring>
#include <string>

#include "os/core/memory/os_cosmem.h"
#include "os/core/os_habits.h"

namespace {

// How each byte changes the CRC when that many zero bytes follow it: many bytes can be added at once.
constexpr std::array<std::array<uint32_t, 256>, 16> s_au32Tables = [] {
    std::array<std::array<uint32_t, 256>, 16> tables{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        uint32_t value = byte;
        // Divides one byte by the reflected CRC-32 polynomial, lowest bit first. Byte 0x80 shifts
        // down to 1 in seven steps, and the eighth leaves 0xEDB88320.
        for (int bit = 0; bit < 8; ++bit)
            value = value >> 1 ^ (value & 1 ? 0xEDB88320 : 0);
        tables[0][byte] = value;
    }
    // Each table follows from the one before by feeding one more zero byte through the first
    // table, so they must be filled in this order.
    for (size_t zeros = 1; zeros < tables.size(); ++zeros)
        for (size_t byte = 0; byte < 256; ++byte)
            tables[zeros][byte] = tables[zeros - 1][byte] >> 8 ^ tables[0][tables[zeros - 1][byte] & 0xFF];
    return tables;
}();

// Bit 0 gives 0x80, bit 7 gives 0x01, and bit 10 gives 0x20 in the second byte.
constexpr uint8_t BytesBitMask(int bit)
{
    return static_cast<uint8_t>(0x80 >> bit % 8);
}

// Calculates in 64 bits, because eight times the size may not fit an int. With 2 bytes, 6 bits
// from bit 10 are accepted and 7 are not; an empty range is refused as well.
bool BytesIsRange(int size, int first, int bits)
{
    return size > 0 && bits > 0 && first >= 0 && static_cast<int64_t>(first) + bits <= static_cast<int64_t>(size) * 8;
}

}  // namespace

// ---- Bits ----

EOSSTS COsMem::SetBits(void* a_pvMem, int a_iSize, int a_iFirstBit, int a_iBits, bool a_blValue)
{
    if (!a_pvMem || !BytesIsRange(a_iSize, a_iFirstBit, a_iBits)) {
        OsLogSerious("OsMemCpyBits failed...%p %d %d %d %d", a_pvMem, a_iSize, a_iFirstBit, a_iBits, a_blValue);
        return OS_STS_FAIL;
    }
    uint8_t* const bytes = static_cast<uint8_t*>(a_pvMem);
    // Whole bytes on a byte boundary need no masks.
    if (a_iFirstBit % 8 == 0 && a_iBits % 8 == 0) {
        memset(bytes + a_iFirstBit / 8, a_blValue ? 0xFF : 0, static_cast<size_t>(a_iBits / 8));
        return OS_STS_SUCCESS;
    }
    // Changes only the bits in the range: setting 3 bits from bit 6 in two zero bytes gives 0x03
    // 0x80.
    for (int bit = a_iFirstBit; bit < a_iFirstBit + a_iBits; ++bit) {
        uint8_t& byte = bytes[bit / 8];
        byte = static_cast<uint8_t>(a_blValue ? byte | BytesBitMask(bit) : byte & ~BytesBitMask(bit));
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::CpyBits(void* a_pvDst, int a_iDstSize, int a_iDstFirstBit, const void* a_pvSrc, int a_iSrcSize,
                       int a_iSrcFirstBit, int a_iBits)
{
    if (!a_pvDst || !a_pvSrc || !BytesIsRange(a_iDstSize, a_iDstFirstBit, a_iBits) ||
        !BytesIsRange(a_iSrcSize, a_iSrcFirstBit, a_iBits)) {
        OsLogSerious("OsMemCpyBits failed...%p %d %d %p %d %d %d %d %d", a_pvDst, a_iDstSize, a_iDstFirstBit, a_pvSrc,
                     a_iSrcSize, a_iSrcFirstBit, a_iBits, !a_pvDst, !a_pvSrc);
        return OS_STS_FAIL;
    }
    uint8_t* const to = static_cast<uint8_t*>(a_pvDst);
    const uint8_t* const from = static_cast<const uint8_t*>(a_pvSrc);
    // All three numbers must be multiples of 8; equal but uneven offsets still go bit by bit.
    // memmove allows the two areas to overlap.
    if (a_iDstFirstBit % 8 == 0 && a_iSrcFirstBit % 8 == 0 && a_iBits % 8 == 0) {
        memmove(to + a_iDstFirstBit / 8, from + a_iSrcFirstBit / 8, static_cast<size_t>(a_iBits / 8));
        return OS_STS_SUCCESS;
    }
    // Runs upward and writes as it reads, so here the source must not overlap a destination that
    // lies further on.
    for (int bit = 0; bit < a_iBits; ++bit) {
        const int source = a_iSrcFirstBit + bit;
        const int destination = a_iDstFirstBit + bit;
        uint8_t& byte = to[destination / 8];
        const bool set = from[source / 8] & BytesBitMask(source);
        byte = static_cast<uint8_t>(set ? byte | BytesBitMask(destination) : byte & ~BytesBitMask(destination));
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::DisplayBits(const void* a_pvMem, int a_iSize, int a_iFirstBit, int a_iBits, bool a_blRuler)
{
    // A count of 0 means everything up to the end: 4 bytes from bit 8 give 24 bits. If that is too
    // many for an int the count stays 0, and the range check refuses it.
    const int64_t all = static_cast<int64_t>(a_iSize) * 8 - a_iFirstBit;
    const int bits = a_iBits || all > INT32_MAX ? a_iBits : static_cast<int>(all);
    if (!a_pvMem || !BytesIsRange(a_iSize, a_iFirstBit, bits)) {
        OsLogSerious("OsMemCpyBits failed...%p %d %d %d %s %d", a_pvMem, a_iSize, a_iFirstBit, a_iBits, "", a_blRuler);
        return OS_STS_FAIL;
    }
    // One line, with a character for each bit and a space between groups of eight.
    const auto log = [&](auto character) {
        std::string line;
        for (int bit = 0; bit < bits; ++bit) {
            if (bit && bit % 8 == 0)
                line += ' ';
            line += static_cast<char>(character(a_iFirstBit + bit));
        }
        OsLogError("dspbits>>> %s", line.c_str());
    };
    // The ruler is read downwards: above bit 123 stand 1, 2 and 3. The digits are positions in the
    // buffer, not in the line, while the number of rows depends on how many bits are shown.
    if (a_blRuler) {
        if (bits > 99)
            log([](int bit) { return '0' + bit / 100 % 10; });
        if (bits >= 10)
            log([](int bit) { return '0' + bit / 10 % 10; });
        log([](int bit) { return '0' + bit % 10; });
        log([](int) { return '~'; });
    }
    const uint8_t* const bytes = static_cast<const uint8_t*>(a_pvMem);
    log([bytes](int bit) { return bytes[bit / 8] & BytesBitMask(bit) ? '1' : '0'; });
    return OS_STS_SUCCESS;
}

// ---- Checksums ----

uint32_t COsMem::Checksum32Fast(const void* a_pvMem, size_t a_sizetLength, bool a_blContinue, uint32_t a_u32Previous)
{
    // Inverting the previous result undoes the inversion at the end, so the CRC of a second piece
    // continues that of the first. A null buffer returns the previous value, or 0 without one.
    uint32_t value = a_blContinue ? ~a_u32Previous : 0xFFFFFFFF;
    const uint8_t* bytes = static_cast<const uint8_t*>(a_pvMem);
    const auto& tables = s_au32Tables;
    constexpr size_t kStep = std::tuple_size_v<decltype(s_au32Tables)>;
    for (; bytes && a_sizetLength >= kStep; a_sizetLength -= kStep, bytes += kStep) {
        uint32_t words[kStep / 4];
        memcpy(words, bytes, kStep);
        // The running value is mixed into the first four bytes only. This relies on little-endian
        // words, whose lowest byte is the first in memory.
        words[0] ^= value;
        value = 0;
        for (size_t i = 0; i < std::size(words); ++i) {
            // Each byte uses the table for the number of bytes behind it in the step: the first of
            // 16 uses table 15, the last table 0.
            const auto* const table = &tables[kStep - 4 - 4 * i];
            value ^= table[3][words[i] & 0xFF] ^ table[2][words[i] >> 8 & 0xFF] ^ table[1][words[i] >> 16 & 0xFF] ^
                     table[0][words[i] >> 24];
        }
    }
    // Handles the 0 to 15 bytes that are left.
    for (; bytes && a_sizetLength > 0; --a_sizetLength, ++bytes)
        value = value >> 8 ^ tables[0][(value ^ *bytes) & 0xFF];
    return ~value;
}

int32_t COsMem::Checksum32(const void* a_pvMem, size_t a_sizetLength, int32_t* a_pi32Sum)
{
    // Continues from the caller's sum, which must therefore be set before the first call. Unsigned
    // arithmetic lets it wrap around.
    uint32_t sum = static_cast<uint32_t>(*a_pi32Sum);
    const uint8_t* const bytes = static_cast<const uint8_t*>(a_pvMem);
    for (size_t at = 0; at < a_sizetLength; ++at)
        sum += bytes[at];
    const int32_t whole = static_cast<int32_t>(sum);
    *a_pi32Sum = whole;
    // Folds the upper half onto the lower: 0x12345 gives 0x2346. The second fold takes in a carry
    // from the first: 0x1FFFF gives 0x10000, then 1.
    const int32_t folded = (whole >> 16) + (whole & 0xFFFF);
    return (folded >> 16) + (folded & 0xFFFF);
}

uint16_t COsMem::ChecksumInternet(const void* a_pvMem, int64_t a_i64Length)
{
    if (!a_pvMem || a_i64Length < 1)
        return 0;
    const uint8_t* bytes = static_cast<const uint8_t*>(a_pvMem);
    uint64_t sum = 0;
    // Adds 16-bit words in the machine's own byte order, so the result can be stored in a packet
    // without a swap. Carries collect in the upper bits until the end.
    for (; a_i64Length > 1; a_i64Length -= 2, bytes += 2) {
        uint16_t word;
        memcpy(&word, bytes, sizeof(word));
        sum += word;
    }
    // An odd last byte counts as a low byte. On a little-endian machine 01 02 03 gives 0x0201 +
    // 0x03 = 0x0204, and the result is 0xFDFB.
    if (a_i64Length)
        sum += *bytes;
    while (sum >> 16)
        sum = (sum >> 16) + (sum & 0xFFFF);
    return static_cast<uint16_t>(~sum);
}

// ---- Others ----

void COsMem::Swab(void* a_pvDst, const void* a_pvSrc, size_t a_sizetLength)
{
    uint8_t* const to = static_cast<uint8_t*>(a_pvDst);
    const uint8_t* const from = static_cast<const uint8_t*>(a_pvSrc);
    for (size_t at = 0; at + 1 < a_sizetLength; at += 2) {
        // Saved before the first write, so a buffer can be swapped in place. An odd last byte is
        // not written: a length of 5 changes 4 bytes.
        const uint8_t first = from[at];
        to[at] = from[at + 1];
        to[at + 1] = first;
    }
}

int64_t COsMem::Find(const void* a_pvMem, int64_t a_i64Start, int64_t a_i64End, const void* a_pvPattern,
                     int64_t a_i64PatternLength)
{
    if (!a_pvMem || !a_pvPattern || a_i64Start < 0 || a_i64Start >= a_i64End || a_i64PatternLength < 1)
        return -1;
    const char* const start = static_cast<const char*>(a_pvMem) + a_i64Start;
    const void* const found =
        memmem(start, static_cast<size_t>(a_i64End - a_i64Start), a_pvPattern, static_cast<size_t>(a_i64PatternLength));
    // The caller adds the start to get a position in the buffer: "ab" in "xxabab" from 3 to 6 lies
    // at 4, and the result is 1.
    return found ? static_cast<const char*>(found) - start : -1;
}
