#define OS_UNIT "os_cosmem"
// Base64, percent encoding, and the reversible scrambler.

#include <array>
#include <cstring>

#include "os/core/memory/os_cosmem.h"
#include "os/core/os_habits.h"

namespace {

constexpr char kBase64Standard[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr char kBase64Url[] = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

// Both alphabets at once; -1 for a byte that belongs to neither.
constexpr std::array<int8_t, 256> s_aiBase64MapFrom = [] {
    std::array<int8_t, 256> map{};
    map.fill(-1);
    for (int digit = 0; digit < 64; ++digit)
        map[static_cast<uint8_t>(kBase64Standard[digit])] = map[static_cast<uint8_t>(kBase64Url[digit])] =
            static_cast<int8_t>(digit);
    return map;
}();

constexpr std::array<bool, 256> kUriSafe = [] {
    std::array<bool, 256> safe{};
    for (int digit = 0; digit < 62; ++digit)
        safe[static_cast<uint8_t>(kBase64Standard[digit])] = true;
    return safe;
}();

constexpr char kUriDigits[] = "0123456789ABCDEF";

int EncodeHexDigit(uint8_t character)
{
    if (character >= '0' && character <= '9')
        return character - '0';
    character |= 0x20;
    return character >= 'a' && character <= 'f' ? character - 'a' + 10 : -1;
}

constexpr size_t kHashSecondTerminator = 52;  // texts up to this length get two

}  // namespace

EOSSTS COsMem::ConvertToBase64(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength,
                               bool a_blUrl)
{
    if (!a_pvDst || a_iDstSize <= 0 || !a_piDstLength || !a_pvSrc || a_iSrcLength < 0) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    *a_piDstLength = 0;
    memset(a_pvDst, 0, static_cast<size_t>(a_iDstSize));
    const int64_t length = (static_cast<int64_t>(a_iSrcLength) + 2) / 3 * 4;
    if (length + 1 > a_iDstSize) {
        OsLogError("destination overflow...%d %d", a_iDstSize, a_iSrcLength);
        return OS_STS_FAIL;
    }

    const char* const alphabet = a_blUrl ? kBase64Url : kBase64Standard;
    const uint8_t* source = static_cast<const uint8_t*>(a_pvSrc);
    char* put = static_cast<char*>(a_pvDst);
    int left = a_iSrcLength;
    for (; left >= 3; left -= 3, source += 3) {
        const uint32_t group = source[0] << 16 | source[1] << 8 | source[2];
        *put++ = alphabet[group >> 18];
        *put++ = alphabet[group >> 12 & 63];
        *put++ = alphabet[group >> 6 & 63];
        *put++ = alphabet[group & 63];
    }
    if (left) {
        const uint32_t group = source[0] << 16 | (left == 2 ? source[1] << 8 : 0);
        *put++ = alphabet[group >> 18];
        *put++ = alphabet[group >> 12 & 63];
        *put++ = left == 2 ? alphabet[group >> 6 & 63] : '=';
        *put++ = '=';
    }
    *a_piDstLength = static_cast<int>(length);
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::ConvertFromBase64(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength)
{
    if (!a_pvDst || a_iDstSize <= 0 || !a_piDstLength || !a_pvSrc) {
        OsLogError("bad argument...%p %d %p %p", a_pvDst, a_iDstSize, static_cast<void*>(a_piDstLength), a_pvSrc);
        return OS_STS_FAIL;
    }
    *a_piDstLength = 0;
    memset(a_pvDst, 0, static_cast<size_t>(a_iDstSize));
    if (a_iSrcLength % 4) {
        OsLogError("a_iSrc is not a multiple of 3...%d", a_iSrcLength);
        return OS_STS_FAIL;
    }

    const uint8_t* const source = static_cast<const uint8_t*>(a_pvSrc);
    uint8_t* const put = static_cast<uint8_t*>(a_pvDst);
    uint32_t bits = 0;
    int held = 0;
    int length = 0;
    for (int at = 0; at < a_iSrcLength && source[at] != '='; ++at) {
        const int digit = s_aiBase64MapFrom[source[at]];
        if (digit < 0) {
            OsLogError("illegal character...Base64-%d", source[at]);
            memset(a_pvDst, 0, static_cast<size_t>(length));
            return OS_STS_FAIL;
        }
        bits = bits << 6 | static_cast<uint32_t>(digit);
        held += 6;
        if (held < 8)
            continue;
        if (length == a_iDstSize) {
            OsLogError("destination overflow...%d %d", a_iDstSize, a_iSrcLength);
            memset(a_pvDst, 0, static_cast<size_t>(length));
            return OS_STS_FAIL;
        }
        held -= 8;
        put[length++] = static_cast<uint8_t>(bits >> held);
    }
    *a_piDstLength = length;
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::ConvertToUri(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength)
{
    if (a_piDstLength)
        *a_piDstLength = 0;
    if (!a_pvDst || a_iDstSize <= 0 || !a_pvSrc || a_iSrcLength < 0) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    memset(a_pvDst, 0, static_cast<size_t>(a_iDstSize));
    if (a_iDstSize < static_cast<int64_t>(a_iSrcLength) * 3 + 1) {
        OsLogError("destination is too small...%d %d", a_iDstSize, a_iSrcLength);
        return OS_STS_LOWMEMORY;
    }
    const uint8_t* const source = static_cast<const uint8_t*>(a_pvSrc);
    char* put = static_cast<char*>(a_pvDst);
    for (int at = 0; at < a_iSrcLength; ++at) {
        if (kUriSafe[source[at]]) {
            *put++ = static_cast<char>(source[at]);
            continue;
        }
        *put++ = '%';
        *put++ = kUriDigits[source[at] >> 4];
        *put++ = kUriDigits[source[at] & 15];
    }
    if (a_piDstLength)
        *a_piDstLength = static_cast<int>(put - static_cast<char*>(a_pvDst));
    return OS_STS_SUCCESS;
}

EOSSTS COsMem::ConvertFromUri(void* a_pvDst, int a_iDstSize, int* a_piDstLength, const void* a_pvSrc, int a_iSrcLength)
{
    if (a_piDstLength)
        *a_piDstLength = 0;
    if (!a_pvDst || a_iDstSize <= 0 || !a_pvSrc || a_iSrcLength < 0) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    memset(a_pvDst, 0, static_cast<size_t>(a_iDstSize));
    // Callers read the result as text, so its terminator needs room too.
    if (a_iDstSize <= a_iSrcLength) {
        OsLogError("destination is too small...%d %d", a_iDstSize, a_iSrcLength);
        return OS_STS_LOWMEMORY;
    }
    const uint8_t* const source = static_cast<const uint8_t*>(a_pvSrc);
    uint8_t* put = static_cast<uint8_t*>(a_pvDst);
    for (int at = 0; at < a_iSrcLength; ++at) {
        const bool sequence = source[at] == '%' && at + 2 < a_iSrcLength;
        const int high = sequence ? EncodeHexDigit(source[at + 1]) : -1;
        const int low = sequence ? EncodeHexDigit(source[at + 2]) : -1;
        if (high < 0 || low < 0) {
            *put++ = source[at];
            continue;
        }
        *put++ = static_cast<uint8_t>(high << 4 | low);
        at += 2;
    }
    if (a_piDstLength)
        *a_piDstLength = static_cast<int>(put - static_cast<uint8_t*>(a_pvDst));
    return OS_STS_SUCCESS;
}

// The key is a byte that the text doesn't hold: no scrambled byte can become the terminator then.
void COsMem::HashString(char* a_szText)
{
    const size_t length = strlen(a_szText);
    int key = 1;
    while (key < 256 && memchr(a_szText, key, length))
        ++key;
    if (key > 255)
        return;
    memmove(a_szText + 1, a_szText, length);
    a_szText[0] = static_cast<char>(key);
    for (size_t at = 1; at <= length; ++at)
        a_szText[at] = static_cast<char>(a_szText[at] ^ key);
    a_szText[length + 1] = static_cast<char>(key);
    a_szText[length + 2] = 0;
    if (length <= kHashSecondTerminator)
        a_szText[length + 3] = 0;
}

void COsMem::UnhashString(char* a_szText)
{
    const char key = a_szText[0];
    if (!key)
        return;
    size_t at = 0;
    for (; a_szText[at + 1]; ++at)
        a_szText[at] = static_cast<char>(a_szText[at + 1] ^ key);
    a_szText[at] = 0;
    if (at)
        a_szText[at - 1] = 0;
}
