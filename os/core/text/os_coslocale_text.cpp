// Converts between wide, 16-bit, UTF-8 and locale-dependent text in buffers that the caller
// provides. The UTF-8 conversions run through templates that clear the target, then take one
// character at a time and stop at the first that is illegal or doesn't fit. The multibyte ones
// rest on mbstowcs and wcstombs, and so on the current C locale; those between narrow kinds only
// copy bytes. Results differ in what they count, and in whether the terminator is included.
#define OS_UNIT "os_coslocale"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <cwchar>

#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"

namespace {

// Bytes of the sequence that a lead byte opens; 0 for a byte that opens none.
int TextSequenceLength(unsigned char lead)
{
    if (lead < 0x80)
        return 1;
    // 0x80 to 0xBF continue a sequence and can't open one.
    if (lead < 0xC0)
        return 0;
    return lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : lead < 0xFC ? 5 : 6;
}

// Decodes UTF-8 into 32 or 16 bits; what 16 bits cannot hold is read as a sequence of three.
template <class Unit>
size_t TextFromUtf8(Unit* target, size_t size, const char* source)
{
    if (!target || size == 0)
        return 0;
    // Clearing everything first means that the text is terminated wherever the loop stops, so no
    // exit has to add a NUL.
    std::fill_n(target, size, Unit{0});
    if (!source)
        return 0;

    const auto* const bytes = reinterpret_cast<const unsigned char*>(source);
    size_t at = 0;
    size_t written = 0;
    while (bytes[at]) {
        const unsigned char lead = bytes[at];
        int length = TextSequenceLength(lead);
        if (sizeof(Unit) == 2)
            length = std::min(length, 3);
        // A text that ends within a sequence is as wrong as a byte that opens none.
        if (length == 0 || memchr(&bytes[at], 0, length)) {
            OsLogError("Illegal character...s=%d@%zu d=%zu", lead, at, written);
            return at;
        }
        // The room is checked against the bytes of the sequence, although it fills a single unit.
        // A target of strlen(source) + 1 units is therefore enough for any source, while a tighter
        // one may be refused.
        if (written + length >= size) {
            OsLogError("Buffer overflow...");
            return at;
        }
        // The shift leaves the payload bits of the lead: 0x0F for a length of three. E2 82 AC
        // gives 0x2, then 0x82, then 0x20AC.
        uint32_t value = length == 1 ? lead : lead & (0x7F >> length);
        for (int i = 1; i < length; ++i)
            value = value << 6 | (bytes[at + i] & 0x3F);
        target[written++] = static_cast<Unit>(value);
        at += length;
    }
    return written;
}

// Bytes that a character takes in UTF-8; 0 for one that isn't allowed.
template <class Unit>
size_t TextUtf8Length(Unit unit)
{
    const uint32_t value = static_cast<uint32_t>(unit);
    // Surrogates and values above 0xFFFF are refused, so nothing here takes more than three bytes.
    // Where wchar_t is signed, the cast makes a negative unit large and it's refused too.
    if (value > 0xFFFF || (value >= 0xD800 && value <= 0xDFFF))
        return 0;
    return value < 0x80 ? 1 : value < 0x800 ? 2 : 3;
}

template <class Unit>
size_t TextUtf8Lengths(const Unit* source, int count)
{
    size_t total = 0;
    // A negative count means up to the terminator; otherwise exactly that many units are taken,
    // and a NUL among them counts as one byte. The terminator itself is never added to the sum.
    for (int i = 0; source && (count < 0 ? source[i] != 0 : i < count); ++i) {
        const size_t length = TextUtf8Length(source[i]);
        if (length == 0)
            break;
        total += length;
    }
    return total;
}

// How far an encoding got. The flag tells a full target from an illegal character, since both end
// the loop early.
struct TextEncoded {
    size_t read;     // units
    size_t written;  // bytes
    bool overflow;
};

template <class Unit>
TextEncoded TextToUtf8(char* target, size_t size, const Unit* source, int count)
{
    TextEncoded done{};
    memset(target, 0, size);
    for (; source && (count < 0 ? source[done.read] != 0 : done.read < static_cast<size_t>(count)); ++done.read) {
        const uint32_t value = static_cast<uint32_t>(source[done.read]);
        const size_t length = TextUtf8Length(source[done.read]);
        if (length == 0) {
            OsLogError("Illegal character...");
            return done;
        }
        // One byte stays free for the terminator: a character of three bytes needs a size of four.
        if (done.written + length >= size) {
            OsLogError("Buffer overflow...");
            done.overflow = true;
            return done;
        }
        char* const out = target + done.written;
        if (length == 1) {
            out[0] = static_cast<char>(value);
        } else if (length == 2) {
            // 0xE9 becomes C3 A9: the upper bits 0x3 go into the lead, the lower six, 0x29, behind
            // it.
            out[0] = static_cast<char>(0xC0 | value >> 6);
            out[1] = static_cast<char>(0x80 | (value & 0x3F));
        } else {
            out[0] = static_cast<char>(0xE0 | value >> 12);
            out[1] = static_cast<char>(0x80 | (value >> 6 & 0x3F));
            out[2] = static_cast<char>(0x80 | (value & 0x3F));
        }
        done.written += length;
    }
    return done;
}

size_t TextCopy(char* target, size_t size, const char* source)
{
    // A null source leaves the target untouched. An empty one gives 1, for its terminator, so 0
    // always means that nothing was copied.
    if (!target || size == 0 || !source)
        return 0;
    const size_t length = strlen(source);
    COsString::SStrCpy(target, size, source);
    if (length < size)
        return length + 1;
    target[0] = '\0';  // refused, and logged as such
    return 0;
}

}  // namespace

size_t COsLocale::CopyUnicodeFromUtf8(wchar_t* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return TextFromUtf8(a_szDst, a_sizetDst, a_szSrc);
}

size_t COsLocale::CopyUnicode2FromUtf8(uint16_t* a_pu16Dst, size_t a_sizetDst, const char* a_szSrc)
{
    return TextFromUtf8(a_pu16Dst, a_sizetDst, a_szSrc);
}

size_t COsLocale::CopyUtf8FromUnicode(char* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, int a_iCount)
{
    if (!a_szDst || a_sizetDst == 0)
        return GetUtf8LengthFromUnicode(a_szSrc, a_iCount);
    const TextEncoded done = TextToUtf8(a_szDst, a_sizetDst, a_szSrc, a_iCount);
    // An overflow gives 0 although the target keeps what fitted; an illegal character gives the
    // bytes written before it.
    return done.overflow ? 0 : done.written;
}

size_t COsLocale::CopyUtf8FromUnicode2(char* a_szDst, size_t a_sizetDst, const uint16_t* a_pu16Src, int a_iCount)
{
    if (!a_szDst || a_sizetDst == 0)
        return GetUtf8LengthFromUnicode2(a_pu16Src, a_iCount);
    const TextEncoded done = TextToUtf8(a_szDst, a_sizetDst, a_pu16Src, a_iCount);
    // The terminator counts as converted when the text has one and all of it fitted.
    const bool terminator = a_pu16Src && a_iCount < 0 && a_pu16Src[done.read] == 0;
    // The result counts source units, not bytes. "ab" gives 3 with a target of three bytes, but 1
    // with a target of two, where only the "a" fits.
    return done.read + terminator;
}

size_t COsLocale::GetUtf8LengthFromUnicode(const wchar_t* a_szSrc, int a_iCount)
{
    return TextUtf8Lengths(a_szSrc, a_iCount);
}

size_t COsLocale::GetUtf8LengthFromUnicode2(const uint16_t* a_pu16Src, int a_iCount)
{
    return TextUtf8Lengths(a_pu16Src, a_iCount);
}

size_t COsLocale::CopyUnicodeFromMultibyte(wchar_t* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || a_sizetDst == 0)
        return 0;
    wmemset(a_szDst, L'\0', a_sizetDst);
    // mbstowcs adds no terminator when it fills its limit, so the last element is held back and
    // stays zero. A longer text is cut without an error: "abcdef" into four elements gives "abc"
    // and 4.
    const size_t count = a_szSrc ? mbstowcs(a_szDst, a_szSrc, a_sizetDst - 1) : size_t(-1);
    if (count != size_t(-1))
        return count + 1;
    OsLogError("mbstowcs failed <%s>", a_szSrc ? a_szSrc : "");
    return 0;
}

size_t COsLocale::CopyUnicodeFromString(wchar_t* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    // An empty or null text is no error here: the target is cleared and the result is 0, without a
    // log line.
    if (a_szSrc && *a_szSrc)
        return CopyUnicodeFromMultibyte(a_szDst, a_sizetDst, a_szSrc);
    if (a_szDst && a_sizetDst)
        wmemset(a_szDst, L'\0', a_sizetDst);
    return 0;
}

size_t COsLocale::CopyMultibyteFromUnicode(char* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (!a_szDst || a_sizetDst == 0)
        return 0;
    memset(a_szDst, 0, a_sizetDst);
    // The limit is in bytes, and wcstombs leaves out a character that doesn't fit whole.
    const size_t count = a_szSrc ? wcstombs(a_szDst, a_szSrc, a_sizetDst - 1) : size_t(-1);
    if (count != size_t(-1))
        return count + 1;
    OsLogError("wcstombs failed <%S>", a_szSrc ? a_szSrc : L"");
    return 0;
}

size_t COsLocale::CopyStringFromUnicode(char* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (a_szSrc && *a_szSrc)
        return CopyMultibyteFromUnicode(a_szDst, a_sizetDst, a_szSrc);
    if (a_szDst && a_sizetDst)
        memset(a_szDst, 0, a_sizetDst);
    return 0;
}

size_t COsLocale::CopyStringFromUtf8(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return TextCopy(a_szDst, a_sizetDst, a_szSrc);
}

size_t COsLocale::CopyUtf8FromString(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return TextCopy(a_szDst, a_sizetDst, a_szSrc);
}

size_t COsLocale::CopyStringFromMultibyte(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return TextCopy(a_szDst, a_sizetDst, a_szSrc);
}

size_t COsLocale::CopyMultibyteFromString(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return TextCopy(a_szDst, a_sizetDst, a_szSrc);
}
