#define OS_UNIT "os_cosfile"
// The byte codings of compressed blocks: runs of equal bytes, and bytes as places in a list of those used last.

#include <algorithm>
#include <cstring>
#include <numeric>

#include "os/core/os_habits.h"
#include "os/files/os_cosfileimpl.h"

namespace {

// A control byte up to 127 is followed by that many bytes; one above by a byte that stands for as many as it is above 128.
constexpr uint8_t kCodingMaxLiterals = 127;
constexpr uint8_t kCodingRun = 128;
constexpr uint8_t kCodingMaxRun = 255;

EOSSTS CodingTooSmall()
{
    OsLogSerious("Output buffer is too small...");
    return OS_STS_FAIL;
}

// The byte values, the one used last in front.
struct CodingList {
    uint8_t bytes[256];
    CodingList() { std::iota(std::begin(bytes), std::end(bytes), 0); }
    void MoveToFront(size_t place)
    {
        const uint8_t byte = bytes[place];
        memmove(bytes + 1, bytes, place);
        bytes[0] = byte;
    }
};

}  // namespace

EOSSTS COsFileImpl::PackBits(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t* length)
{
    *length = 0;
    if (destination.size() < source.size() || destination.empty())
        return CodingTooSmall();
    const size_t end = source.size();
    uint8_t* const out = destination.data();
    size_t control = 0;  // of the open group
    size_t at = 1;
    out[control] = 0;
    for (size_t i = 0; i < end;) {
        if (destination.size() - at < 3)  // a control byte, its byte, and the next control byte
            return CodingTooSmall();
        const uint8_t byte = source[i];
        if (i + 2 < end && source[i + 1] == byte && source[i + 2] == byte) {
            if (out[control] != 0)
                control = at++;
            // The last of the equal bytes isn't part of the run; it is coded next.
            size_t run = 1;
            while (kCodingRun + run < kCodingMaxRun && i + run + 1 < end && source[i + run + 1] == byte)
                ++run;
            out[control] = static_cast<uint8_t>(kCodingRun + run);
            out[at++] = byte;
            i += run;
        } else {
            out[at++] = byte;
            ++i;
            if (++out[control] < kCodingMaxLiterals)
                continue;
        }
        control = at++;
        out[control] = 0;
    }
    *length = static_cast<uint32_t>(out[control] ? at : control);
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::UnpackBits(std::span<uint8_t> destination, std::span<const uint8_t> source, uint32_t* length)
{
    *length = 0;
    size_t written = 0;
    for (size_t at = 0; at + 1 < source.size();) {
        const uint8_t control = source[at++];
        const bool literal = control < kCodingRun;
        const size_t count = literal ? control : control - kCodingRun;
        if (literal && count > source.size() - at) {
            OsLogError("PackBits group is cut...");
            return OS_STS_FAIL;
        }
        if (count > destination.size() - written)
            return CodingTooSmall();
        if (literal)
            memcpy(destination.data() + written, source.data() + at, count);
        else
            memset(destination.data() + written, source[at], count);
        written += count;
        at += literal ? count : 1;
    }
    *length = static_cast<uint32_t>(written);
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::MoveToFront(std::span<uint8_t> destination, std::span<const uint8_t> source)
{
    if (destination.size() < source.size())
        return CodingTooSmall();
    CodingList list;
    for (size_t i = 0; i < source.size(); ++i) {
        const uint8_t byte = source[i];
        if (list.bytes[0] == byte) {
            destination[i] = 0;
            continue;
        }
        const size_t place = static_cast<const uint8_t*>(memchr(list.bytes, byte, sizeof(list.bytes))) - list.bytes;
        destination[i] = static_cast<uint8_t>(place);
        list.MoveToFront(place);
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsFileImpl::UnmoveToFront(std::span<uint8_t> destination, std::span<const uint8_t> source)
{
    if (destination.size() < source.size())
        return CodingTooSmall();
    CodingList list;
    for (size_t i = 0; i < source.size(); ++i) {
        destination[i] = list.bytes[source[i]];
        if (source[i])
            list.MoveToFront(source[i]);
    }
    return OS_STS_SUCCESS;
}
