#define OS_UNIT "os_cosstring"
// Search, compare, split.

#include <algorithm>
#include <cctype>
#include <cstring>
#include <cwchar>
#include <new>
#include <vector>

#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"

// An empty affix matches a text of at most one character, and an empty needle only an empty text. Callers test lists
// with gaps this way, so an empty entry must not match everything.

bool COsString::StrStartsWith(const char* a_szText, const char* a_szPrefix, bool a_blIgnoreCase)
{
    if (!a_szText || !a_szPrefix) {
        OsLogSerious("StrStartsWith failed...%p %p", a_szText, a_szPrefix);
        return false;
    }
    const size_t length = strlen(a_szPrefix);
    if (!length)
        return !a_szText[0] || !a_szText[1];
    return (a_blIgnoreCase ? strncasecmp(a_szText, a_szPrefix, length) : strncmp(a_szText, a_szPrefix, length)) == 0;
}

bool COsString::StrEndsWith(const char* a_szText, const char* a_szSuffix, bool a_blIgnoreCase)
{
    if (!a_szText || !a_szSuffix) {
        OsLogSerious("StrEndsWith failed...%p %p", a_szText, a_szSuffix);
        return false;
    }
    const size_t text = strlen(a_szText);
    const size_t length = strlen(a_szSuffix);
    if (!length)
        return text <= 1;
    if (text < length)
        return false;
    const char* const end = a_szText + text - length;
    return (a_blIgnoreCase ? strcasecmp(end, a_szSuffix) : strcmp(end, a_szSuffix)) == 0;
}

bool COsString::WcsEndsWith(const wchar_t* a_szText, const wchar_t* a_szSuffix, bool a_blIgnoreCase)
{
    if (!a_szText || !a_szSuffix) {
        OsLogSerious("StrEndsWith failed...%p %p", a_szText, a_szSuffix);
        return false;
    }
    const size_t text = wcslen(a_szText);
    const size_t length = wcslen(a_szSuffix);
    if (!length)
        return text <= 1;
    if (text < length)
        return false;
    const wchar_t* const end = a_szText + text - length;
    return (a_blIgnoreCase ? wcscasecmp(end, a_szSuffix) : wcscmp(end, a_szSuffix)) == 0;
}

const char* COsString::StrIstr(const char* a_szText, const char* a_szNeedle)
{
    if (!a_szText || !a_szNeedle) {
        OsLogSerious("StrIstr failed...%p %p", a_szText, a_szNeedle);
        return nullptr;
    }
    return StrNstr(a_szText, a_szNeedle, SIZE_MAX, true);
}

const char* COsString::StrNstr(const char* a_szText, const char* a_szNeedle, size_t a_sizetLimit, bool a_blIgnoreCase)
{
    if (!a_szText || !a_szNeedle) {
        OsLogSerious("StrNstr failed...%p %p", a_szText, a_szNeedle);
        return nullptr;
    }
    const size_t needle = strlen(a_szNeedle);
    if (!needle)
        return a_sizetLimit && !*a_szText ? a_szText : nullptr;
    const size_t text = strnlen(a_szText, a_sizetLimit);
    if (!a_blIgnoreCase)
        return static_cast<const char*>(memmem(a_szText, text, a_szNeedle, needle));

    const char first[] = {static_cast<char>(tolower(static_cast<unsigned char>(*a_szNeedle))),
                          static_cast<char>(toupper(static_cast<unsigned char>(*a_szNeedle)))};
    for (size_t at = 0; at + needle <= text; ++at)
        if ((a_szText[at] == first[0] || a_szText[at] == first[1]) && !strncasecmp(a_szText + at, a_szNeedle, needle))
            return a_szText + at;
    return nullptr;
}

int COsString::StrWildCmp(const char* a_szPattern, const char* a_szText, bool a_blIgnoreCase)
{
    if (!a_szPattern || !a_szText)
        return 1;
    const auto same = [a_blIgnoreCase](char a, char b) {
        return a == b ||
               (a_blIgnoreCase && tolower(static_cast<unsigned char>(a)) == tolower(static_cast<unsigned char>(b)));
    };

    for (; *a_szText && *a_szPattern != '*'; ++a_szText, ++a_szPattern)
        if (*a_szPattern != '?' && !same(*a_szPattern, *a_szText))
            return 1;

    // A mismatch behind a star lets that star take one more character.
    const char* star = a_szPattern;
    const char* taken = a_szText;
    while (*a_szText) {
        if (*a_szPattern == '*') {
            star = ++a_szPattern;
            if (!*star)
                return 0;
            taken = a_szText + 1;
        } else if (*a_szPattern == '?' || same(*a_szPattern, *a_szText)) {
            ++a_szPattern;
            ++a_szText;
        } else {
            a_szPattern = star;
            a_szText = taken++;
        }
    }
    while (*a_szPattern == '*')
        ++a_szPattern;
    return *a_szPattern;
}

int COsString::StrIcmpLocale(const char* a_szA, const char* a_szB)
{
    if (!a_szA || !a_szB)
        return 0;
    try {
        std::vector<wchar_t> a(strlen(a_szA) + 1);
        std::vector<wchar_t> b(strlen(a_szB) + 1);
        COsLocale::CopyUnicodeFromUtf8(a.data(), a.size(), a_szA);
        COsLocale::CopyUnicodeFromUtf8(b.data(), b.size(), a_szB);
        return WcsIcmpLocale(a.data(), b.data());
    } catch (const std::bad_alloc&) {
        return 0;
    }
}

int COsString::WcsIcmpLocale(const wchar_t* a_szA, const wchar_t* a_szB)
{
    return wcscasecmp(a_szA, a_szB);
}

char* COsString::SStrTok(char* a_szText, const char* a_szDelimiters, char** a_pszState)
{
    if (!a_szDelimiters || !a_pszState) {
        OsLogSerious("SStrTok failed...%p %p", a_szDelimiters, a_pszState);
        return nullptr;
    }
    return strtok_r(a_szText, a_szDelimiters, a_pszState);
}

wchar_t* COsString::SWcsTok(wchar_t* a_szText, const wchar_t* a_szDelimiters, wchar_t** a_pszState)
{
    return wcstok(a_szText, a_szDelimiters, a_pszState);
}

const char* COsString::StrFirstWhitespace(const char* a_szSrc)
{
    if (!a_szSrc) {
        OsLogSerious("a_szSrc is null...");
        return nullptr;
    }
    return a_szSrc + strcspn(a_szSrc, " \t\n\v\f\r");
}

const char* COsString::StrFirstNonWhitespace(const char* a_szSrc)
{
    if (!a_szSrc) {
        OsLogSerious("a_szSrc is null...");
        return nullptr;
    }
    return a_szSrc + strspn(a_szSrc, " \t\n\v\f\r");
}
