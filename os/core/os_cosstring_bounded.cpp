#define OS_UNIT "os_cosstring"
// Copy, append, trim, formatted print and replace on the caller's buffers.

#include <cstdio>
#include <cstring>
#include <cwchar>

#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"

namespace {

// The set of isspace in the C locale, which no host program can change under us.
template <class Char>
bool BoundedIsSpace(Char character)
{
    return character == ' ' || (character >= '\t' && character <= '\r');
}

// Cuts white space off both ends and gives the length of the rest.
template <class Char>
size_t BoundedTrim(const Char*& text)
{
    while (BoundedIsSpace(*text))
        ++text;
    size_t length = std::char_traits<Char>::length(text);
    while (length && BoundedIsSpace(text[length - 1]))
        --length;
    return length;
}

}  // namespace

// ---- Narrow ----

char* COsString::SStrCpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrCpy failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    if (a_szDst == a_szSrc)
        return a_szDst;

    const size_t length = strlen(a_szSrc);
    if (length >= a_sizetDst) {
        OsLogSerious("SStrCpy failed...<%s>", a_szSrc);
        return nullptr;
    }
    memmove(a_szDst, a_szSrc, length + 1);
    return a_szDst;
}

char* COsString::SStrNcpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc || !a_sizetCount) {
        OsLogSerious("SStrNcpy failed...%p %u %p %u", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc,
                     static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    if (a_sizetCount >= a_sizetDst && strnlen(a_szSrc, a_sizetDst) == a_sizetDst) {
        OsLogSerious("SStrNcpy failed...<%s>", a_szSrc);
        return nullptr;
    }
    const size_t count = std::min(a_sizetCount, a_sizetDst);
    const size_t length = strnlen(a_szSrc, count);
    memmove(a_szDst, a_szSrc, length);
    memset(a_szDst + length, 0, count - length);
    return a_szDst;
}

char* COsString::SStrCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrCat failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    const size_t held = strnlen(a_szDst, a_sizetDst);
    const size_t length = strlen(a_szSrc);
    if (length >= a_sizetDst - held) {
        OsLogSerious("SStrCat failed...<%s>", a_szSrc);
        return nullptr;
    }
    memmove(a_szDst + held, a_szSrc, length);
    a_szDst[held + length] = 0;
    return a_szDst;
}

char* COsString::SStrNcat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrNcat failed...%p %p %p %u", a_szDst, reinterpret_cast<void*>(a_sizetDst), a_szSrc,
                     static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    const size_t held = strnlen(a_szDst, a_sizetDst);
    const size_t length = strnlen(a_szSrc, a_sizetCount);
    if (length >= a_sizetDst - held) {
        OsLogSerious("SStrNcat failed...<%s>", a_szSrc);
        return nullptr;
    }
    memmove(a_szDst + held, a_szSrc, length);
    a_szDst[held + length] = 0;
    return a_szDst;
}

char* COsString::SStrTrim(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrTrim failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    const char* text = a_szSrc;
    const size_t length = BoundedTrim(text);
    if (length >= a_sizetDst) {
        OsLogSerious("SStrTrim failed...<%s>", a_szSrc);
        return nullptr;
    }
    memmove(a_szDst, text, length);
    a_szDst[length] = 0;
    return a_szDst;
}

char* COsString::SMbsCpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return SStrCpy(a_szDst, a_sizetDst, a_szSrc);
}

char* COsString::SMbsNcpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    return SStrNcpy(a_szDst, a_sizetDst, a_szSrc, a_sizetCount);
}

char* COsString::SMbsCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return SStrCat(a_szDst, a_sizetDst, a_szSrc);
}

char* COsString::SMbsNcat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    return SStrNcat(a_szDst, a_sizetDst, a_szSrc, a_sizetCount);
}

// ---- Wide ----

wchar_t* COsString::SWcsCpy(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SWcsCpy failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst),
                     a_szSrc);
        return nullptr;
    }
    const size_t length = wcslen(a_szSrc);
    if (length >= a_sizetDst) {
        OsLogSerious("SWcsCpy failed...<%S>", a_szSrc);
        return nullptr;
    }
    wmemmove(a_szDst, a_szSrc, length + 1);
    return a_szDst;
}

wchar_t* COsString::SWcsNcpy(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, size_t a_sizetCount)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc || !a_sizetCount) {
        OsLogSerious("SWcsNcpy failed...%p %u %p %u", a_szDst, static_cast<unsigned>(a_sizetDst),
                     a_szSrc, static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    if (a_sizetCount >= a_sizetDst && wcsnlen(a_szSrc, a_sizetDst) == a_sizetDst) {
        OsLogSerious("SWcsNcpy failed...<%S>", a_szSrc);
        return nullptr;
    }
    const size_t count = std::min(a_sizetCount, a_sizetDst);
    const size_t length = wcsnlen(a_szSrc, count);
    wmemmove(a_szDst, a_szSrc, length);
    wmemset(a_szDst + length, 0, count - length);
    return a_szDst;
}

wchar_t* COsString::SWcsCat(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SWcsCat failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst),
                     a_szSrc);
        return nullptr;
    }
    const size_t held = wcsnlen(a_szDst, a_sizetDst);
    const size_t length = wcslen(a_szSrc);
    if (length >= a_sizetDst - held) {
        OsLogSerious("SWcsCat failed...<%S>", a_szSrc);
        return nullptr;
    }
    wmemmove(a_szDst + held, a_szSrc, length);
    a_szDst[held + length] = 0;
    return a_szDst;
}

wchar_t* COsString::SWcsNcat(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, size_t a_sizetCount)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc || !a_sizetCount) {
        OsLogSerious("SWcsNcat failed...%p %u %p %u", a_szDst, static_cast<unsigned>(a_sizetDst),
                     a_szSrc, static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    const size_t held = wcsnlen(a_szDst, a_sizetDst);
    const size_t length = wcsnlen(a_szSrc, a_sizetCount);
    if (length >= a_sizetDst - held) {
        OsLogSerious("SWcsNcat failed...<%S>", a_szSrc);
        return nullptr;
    }
    wmemmove(a_szDst + held, a_szSrc, length);
    a_szDst[held + length] = 0;
    return a_szDst;
}

wchar_t* COsString::SWcsTrim(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SWcsTrim failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst),
                     a_szSrc);
        return nullptr;
    }
    const wchar_t* text = a_szSrc;
    const size_t length = BoundedTrim(text);
    if (length >= a_sizetDst) {
        OsLogSerious("SWcsTrim failed...<%S>", a_szSrc);
        return nullptr;
    }
    wmemmove(a_szDst, text, length);
    a_szDst[length] = 0;
    return a_szDst;
}

// ---- Formatted print ----

int COsString::SStrPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    if (!a_szDst || !a_sizetDst || !a_szFormat) {
        OsLogSerious("SStrPrintf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        return -1;
    }
    va_list values;
    va_start(values, a_szFormat);
    const int length = vsnprintf(a_szDst, a_sizetDst, a_szFormat, values);
    va_end(values);
    if (length < 0 || static_cast<size_t>(length) >= a_sizetDst) {
        OsLogSerious("SStrPrintf failed...<%s>", a_szFormat);
        return -1;
    }
    return length;
}

int COsString::SMbsPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    if (!a_szDst || !a_sizetDst || !a_szFormat) {
        OsLogSerious("SMbsPrintf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        return -1;
    }
    va_list values;
    va_start(values, a_szFormat);
    const int length = vsnprintf(a_szDst, a_sizetDst, a_szFormat, values);
    va_end(values);
    if (length < 0 || static_cast<size_t>(length) >= a_sizetDst) {
        OsLogSerious("SMbsPrintf failed...<%s>", a_szFormat);
        return -1;
    }
    return length;
}

int COsString::SWcsPrintf(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szFormat, ...)
{
    if (!a_szDst || !a_sizetDst || !a_szFormat) {
        OsLogSerious("SWcsPrintf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst),
                     a_szFormat);
        return -1;
    }
    va_list values;
    va_start(values, a_szFormat);
    const int length = vswprintf(a_szDst, a_sizetDst, a_szFormat, values);
    va_end(values);
    if (length < 0) {
        a_szDst[a_sizetDst - 1] = 0;
        OsLogSerious("SWcsPrintf failed...<%S>", a_szFormat);
        return -1;
    }
    return length;
}

int COsString::SStrCatf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    if (!a_szDst || !a_sizetDst || !a_szFormat) {
        OsLogSerious("SStrCatf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        return -1;
    }
    const size_t held = strnlen(a_szDst, a_sizetDst);
    int length = -1;
    if (held < a_sizetDst) {
        va_list values;
        va_start(values, a_szFormat);
        length = vsnprintf(a_szDst + held, a_sizetDst - held, a_szFormat, values);
        va_end(values);
    }
    if (length < 0 || static_cast<size_t>(length) >= a_sizetDst - held) {
        OsLogSerious("SStrCatf failed...<%s>", a_szFormat);
        return -1;
    }
    return static_cast<int>(held) + length;
}

int COsString::SStrVprintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, va_list a_valist)
{
    if (!a_szDst || !a_sizetDst || !a_szFormat) {
        OsLogSerious("SStrVprintf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        return -1;
    }
    const int length = vsnprintf(a_szDst, a_sizetDst, a_szFormat, a_valist);
    if (length < 0)
        OsLogError("SStrVprintf failed...<%s>", a_szFormat);
    return length;
}

int COsString::StrVcprintf(const char* a_szFormat, va_list a_valist)
{
    if (!a_szFormat) {
        OsLogSerious("StrVcprintf null argument...%p", a_szFormat);
        return -1;
    }
    va_list values;
    va_copy(values, a_valist);
    const int length = vsnprintf(nullptr, 0, a_szFormat, values);
    va_end(values);
    if (length < 0)
        OsLogError("StrVcprintf failed...<%s>", a_szFormat);
    return length;
}

// ---- Replace ----

EOSSTS COsString::SStrReplace(char* a_szDst, size_t a_sizetDst, const char* a_szPattern, const char* a_szReplacement,
                              bool a_blAll)
{
    if (!a_szDst || !a_szPattern || !a_szReplacement) {
        OsLogError("null argument...%p %d %p %p <%s> <%s> <%s>", a_szDst, static_cast<int>(a_sizetDst), a_szPattern,
                   a_szReplacement, a_szDst ? a_szDst : "", a_szPattern ? a_szPattern : "",
                   a_szReplacement ? a_szReplacement : "");
        return OS_STS_FAIL;
    }
    if (!a_sizetDst) {
        OsLogDebug("0 dest size...%p %d %p %p <%s> <%s> <%s>", a_szDst, 0, a_szPattern, a_szReplacement, a_szDst,
                   a_szPattern, a_szReplacement);
        return OS_STS_SUCCESS;
    }
    const size_t gone = strlen(a_szPattern);
    if (!gone)
        return OS_STS_SUCCESS;
    char* found = strstr(a_szDst, a_szPattern);
    if (!found)
        return OS_STS_NODATA;

    const size_t put = strlen(a_szReplacement);
    char* end = found + strlen(found);
    do {
        // One character less than would fit: callers have always known this bound.
        const size_t whole = static_cast<size_t>(end - a_szDst) - gone + put;
        if (put > gone && whole + 1 >= a_sizetDst) {
            OsLogError("buffer overflow...<%s> %d <%s> <%s>", a_szDst, static_cast<int>(a_sizetDst), a_szPattern,
                       a_szReplacement);
            return OS_STS_FAIL;
        }
        if (put != gone)
            memmove(found + put, found + gone, static_cast<size_t>(end - found) - gone + 1);
        memcpy(found, a_szReplacement, put);
        end = a_szDst + whole;
        found = a_blAll ? strstr(found + put, a_szPattern) : nullptr;
    } while (found);
    return OS_STS_SUCCESS;
}

EOSSTS COsString::SWcsReplace(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szPattern,
                              const wchar_t* a_szReplacement, bool a_blAll)
{
    if (!a_szDst || !a_sizetDst || !a_szPattern || !a_szReplacement) {
        OsLogError("null argument...%p %d %p %p <%S> <%S> <%S>", a_szDst,
                   static_cast<int>(a_sizetDst), a_szPattern,
                   a_szReplacement, a_szDst && a_sizetDst ? a_szDst : L"",
                   a_szPattern ? a_szPattern : L"", a_szReplacement ? a_szReplacement : L"");
        return OS_STS_FAIL;
    }
    const size_t gone = wcslen(a_szPattern);
    if (!gone)
        return OS_STS_SUCCESS;
    wchar_t* found = wcsstr(a_szDst, a_szPattern);
    if (!found)
        return OS_STS_NODATA;

    const size_t put = wcslen(a_szReplacement);
    wchar_t* end = found + wcslen(found);
    do {
        const size_t whole = static_cast<size_t>(end - a_szDst) - gone + put;
        if (put > gone && whole + 1 > a_sizetDst) {
            OsLogError("buffer overflow...<%S> %d <%S> <%S>", a_szDst, static_cast<int>(a_sizetDst), a_szPattern,
                       a_szReplacement);
            return OS_STS_FAIL;
        }
        if (put != gone)
            wmemmove(found + put, found + gone, static_cast<size_t>(end - found) - gone + 1);
        wmemcpy(found, a_szReplacement, put);
        end = a_szDst + whole;
        found = a_blAll ? wcsstr(found + put, a_szPattern) : nullptr;
    } while (found);
    return OS_STS_SUCCESS;
}
