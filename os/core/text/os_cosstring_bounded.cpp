// Writes text into the caller's buffers without passing their size. Templates in the unnamed
// namespace do the work for narrow and wide characters alike; the public methods check their
// arguments, measure the source, call a template and log a refusal. Copy, append and trim compare
// lengths before the first write, so a refused call leaves the destination as it was. Replace and
// the prints differ: they can fail with part of their work already in the buffer.
#define OS_UNIT "os_cosstring"
// Copy, append, trim, formatted print and replace on the caller's buffers.

#include <cstdio>
#include <cstring>
#include <cwchar>
#include <string_view>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

// The set of isspace in the C locale, which no host program can change under us.
template <class Char>
bool BoundedIsSpace(Char character)
{
    // The range runs from tab through line feed, vertical tab and form feed to carriage return.
    // Bytes from 0x80 up match nothing, whether char is signed or not.
    return character == ' ' || (character >= '\t' && character <= '\r');
}

// Cuts white space off both ends and gives the length of the rest.
template <class Char>
size_t BoundedTrim(const Char*& text)
{
    // The loop ends at the terminator at the latest, since NUL is no white space. The reference
    // leaves the caller's pointer at the first character kept: "  ab \n" moves it by two and gives
    // 2. A blank text gives 0.
    while (BoundedIsSpace(*text))
        ++text;
    size_t length = std::char_traits<Char>::length(text);
    while (length && BoundedIsSpace(text[length - 1]))
        --length;
    return length;
}

// Puts so many characters and a NUL, if they fit.
template <class Char>
bool BoundedPut(Char* dst, size_t size, const Char* src, size_t length)
{
    // The NUL needs an element too, so a size of 4 takes three characters at most.
    if (length >= size)
        return false;
    // Source and destination may overlap, as when a text is trimmed in place, so this must be a
    // move. The NUL has to follow it: trimming "  ab" writes it to index 2, where the "a" still
    // stood before.
    std::char_traits<Char>::move(dst, src, length);
    dst[length] = 0;
    return true;
}

size_t BoundedLength(const char* text, size_t most)
{
    // Without a NUL within the limit the result is the limit itself, which the callers below take
    // as "not terminated".
    return strnlen(text, most);
}

size_t BoundedLength(const wchar_t* text, size_t most)
{
    return wcsnlen(text, most);
}

// As strncpy: fills up with NULs, and puts none behind so many characters.
template <class Char>
bool BoundedPutCount(Char* dst, size_t size, const Char* src, size_t count)
{
    // Only a source that has no end within the size is refused. With size 4 and count 10, "abc"
    // passes and "abcd" doesn't.
    if (count >= size && BoundedLength(src, size) == size)
        return false;
    // The padding must stop at the end of the buffer even if the count goes beyond it. A count
    // below the size leaves the elements behind it untouched, so "abcdef" with count 2 writes "ab"
    // and no NUL.
    count = std::min(count, size);
    const size_t length = BoundedLength(src, count);
    std::char_traits<Char>::move(dst, src, length);
    std::char_traits<Char>::assign(dst + length, count - length, 0);
    return true;
}

template <class Char>
bool BoundedAppend(Char* dst, size_t size, const Char* src, size_t length)
{
    // A destination without a terminator gives held == size. That leaves no room, and BoundedPut
    // then refuses even an empty source. With size 8 and "abc" held, five elements remain, enough
    // for four characters and the NUL.
    const size_t held = BoundedLength(dst, size);
    return BoundedPut(dst + held, size - held, src, length);
}

// OS_STS_FAIL when the text would grow beyond the size; what was replaced before stays.
template <class Char>
EOSSTS BoundedReplace(Char* dst, size_t size, std::basic_string_view<Char> pattern, std::basic_string_view<Char> replacement,
                      bool all)
{
    // An empty pattern would be found at every position, so it counts as done with nothing
    // changed.
    if (pattern.empty())
        return OS_STS_SUCCESS;
    // The destination must be terminated, as this search for its end knows no limit. Pattern and
    // replacement are views of the caller's texts and mustn't lie inside the destination, where
    // the moves below would change them.
    size_t length = std::char_traits<Char>::length(dst);
    size_t found = std::basic_string_view<Char>(dst, length).find(pattern);
    if (found == pattern.npos)
        return OS_STS_NODATA;

    do {
        const size_t whole = length - pattern.size() + replacement.size();
        // Only a longer replacement can outgrow the buffer. The test comes before the move, so on
        // failure the text is still whole and terminated, with the earlier replacements in it.
        if (replacement.size() > pattern.size() && whole >= size)
            return OS_STS_FAIL;
        const size_t rest = found + pattern.size();
        // From here on the position is that behind the replacement. The next search starts there,
        // so turning "a" into "aa" comes to an end.
        found += replacement.size();
        // The tail moves first, with its NUL, or a longer replacement would overwrite it. For
        // "a-b-c" with "-" to "::" the four elements from index 2 go to index 3, then "::" lands
        // at index 1, giving "a::b-c".
        std::char_traits<Char>::move(dst + found, dst + rest, length - rest + 1);
        replacement.copy(dst + found - replacement.size(), replacement.size());
        length = whole;
        found = all ? std::basic_string_view<Char>(dst, length).find(pattern, found) : pattern.npos;
    } while (found != pattern.npos);
    return OS_STS_SUCCESS;
}

// The name goes into the log lines, so that they show which public method was called. The values
// are used up here; the caller still has to end the list.
__attribute__((format(printf, 4, 0))) int BoundedPrint(const char* function, char* dst, size_t size, const char* format,
                                                       va_list values)
{
    if (!dst || !size || !format) {
        OsLogSerious("%s failed...%p %u %p", function, dst, static_cast<unsigned>(size), format);
        return -1;
    }
    const int length = vsnprintf(dst, size, format, values);
    // vsnprintf returns the length that the full output would have, so a result equal to the size
    // already means a cut. "abcd" into four bytes leaves "abc" and gives -1.
    if (length < 0 || static_cast<size_t>(length) >= size) {
        OsLogSerious("%s failed...<%s>", function, format);
        return -1;
    }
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
    // Copying a text onto itself changes nothing and returns before the length is compared with
    // the size.
    if (a_szDst == a_szSrc)
        return a_szDst;

    if (!BoundedPut(a_szDst, a_sizetDst, a_szSrc, strlen(a_szSrc))) {
        OsLogSerious("SStrCpy failed...<%s>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

char* COsString::SStrNcpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    // A count of 0 is refused like a null pointer.
    if (!a_szDst || !a_sizetDst || !a_szSrc || !a_sizetCount) {
        OsLogSerious("SStrNcpy failed...%p %u %p %u", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc,
                     static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    if (!BoundedPutCount(a_szDst, a_sizetDst, a_szSrc, a_sizetCount)) {
        OsLogSerious("SStrNcpy failed...<%s>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

char* COsString::SStrCat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrCat failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    if (!BoundedAppend(a_szDst, a_sizetDst, a_szSrc, strlen(a_szSrc))) {
        OsLogSerious("SStrCat failed...<%s>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

char* COsString::SStrNcat(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrNcat failed...%p %p %p %u", a_szDst, reinterpret_cast<void*>(a_sizetDst), a_szSrc,
                     static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    // The source needs no terminator within the count. Unlike SStrNcpy, this always terminates
    // what it writes, and a count of 0 succeeds by appending nothing.
    if (!BoundedAppend(a_szDst, a_sizetDst, a_szSrc, strnlen(a_szSrc, a_sizetCount))) {
        OsLogSerious("SStrNcat failed...<%s>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

char* COsString::SStrTrim(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SStrTrim failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    // BoundedTrim moves this pointer, while the log line needs the original. Only the trimmed
    // length has to fit: "  ab  " goes into three bytes.
    const char* text = a_szSrc;
    const size_t length = BoundedTrim(text);
    if (!BoundedPut(a_szDst, a_sizetDst, text, length)) {
        OsLogSerious("SStrTrim failed...<%s>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

char* COsString::SMbsCpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc)
{
    return SStrCpy(a_szDst, a_sizetDst, a_szSrc);
}

char* COsString::SMbsNcpy(char* a_szDst, size_t a_sizetDst, const char* a_szSrc, size_t a_sizetCount)
{
    // The count is in bytes here as well, not in characters.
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
        OsLogSerious("SWcsCpy failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    // There is no shortcut for a text copied onto itself, so here its length is checked too.
    if (!BoundedPut(a_szDst, a_sizetDst, a_szSrc, wcslen(a_szSrc))) {
        OsLogSerious("SWcsCpy failed...<%S>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

wchar_t* COsString::SWcsNcpy(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, size_t a_sizetCount)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc || !a_sizetCount) {
        OsLogSerious("SWcsNcpy failed...%p %u %p %u", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc,
                     static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    if (!BoundedPutCount(a_szDst, a_sizetDst, a_szSrc, a_sizetCount)) {
        OsLogSerious("SWcsNcpy failed...<%S>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

wchar_t* COsString::SWcsCat(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SWcsCat failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    if (!BoundedAppend(a_szDst, a_sizetDst, a_szSrc, wcslen(a_szSrc))) {
        OsLogSerious("SWcsCat failed...<%S>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

wchar_t* COsString::SWcsNcat(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc, size_t a_sizetCount)
{
    // A count of 0 is an error here, while SStrNcat accepts it.
    if (!a_szDst || !a_sizetDst || !a_szSrc || !a_sizetCount) {
        OsLogSerious("SWcsNcat failed...%p %u %p %u", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc,
                     static_cast<unsigned>(a_sizetCount));
        return nullptr;
    }
    if (!BoundedAppend(a_szDst, a_sizetDst, a_szSrc, wcsnlen(a_szSrc, a_sizetCount))) {
        OsLogSerious("SWcsNcat failed...<%S>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

wchar_t* COsString::SWcsTrim(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szSrc)
{
    if (!a_szDst || !a_sizetDst || !a_szSrc) {
        OsLogSerious("SWcsTrim failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szSrc);
        return nullptr;
    }
    const wchar_t* text = a_szSrc;
    // The white space is the same small ASCII set as for narrow text; a no-break space, for
    // instance, stays.
    const size_t length = BoundedTrim(text);
    if (!BoundedPut(a_szDst, a_sizetDst, text, length)) {
        OsLogSerious("SWcsTrim failed...<%S>", a_szSrc);
        return nullptr;
    }
    return a_szDst;
}

// ---- Formatted print ----

int COsString::SStrPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    va_list values;
    va_start(values, a_szFormat);
    const int length = BoundedPrint("SStrPrintf", a_szDst, a_sizetDst, a_szFormat, values);
    va_end(values);
    return length;
}

int COsString::SMbsPrintf(char* a_szDst, size_t a_sizetDst, const char* a_szFormat, ...)
{
    // Variable arguments can't be handed on to SStrPrintf, so the list is opened here again and
    // given to the shared function.
    va_list values;
    va_start(values, a_szFormat);
    const int length = BoundedPrint("SMbsPrintf", a_szDst, a_sizetDst, a_szFormat, values);
    va_end(values);
    return length;
}

int COsString::SWcsPrintf(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szFormat, ...)
{
    if (!a_szDst || !a_sizetDst || !a_szFormat) {
        OsLogSerious("SWcsPrintf failed...%p %u %p", a_szDst, static_cast<unsigned>(a_sizetDst), a_szFormat);
        return -1;
    }
    va_list values;
    va_start(values, a_szFormat);
    const int length = vswprintf(a_szDst, a_sizetDst, a_szFormat, values);
    va_end(values);
    // Unlike vsnprintf, vswprintf answers a text that is too long with a negative number, so there
    // is no length to compare.
    if (length < 0) {
        // After a failure the buffer may have been filled without a terminator; this one keeps it
        // readable as a string.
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
    // If the destination has no terminator there is no place to append at. The length then stays
    // -1 and the call ends as a failure.
    if (held < a_sizetDst) {
        va_list values;
        va_start(values, a_szFormat);
        length = vsnprintf(a_szDst + held, a_sizetDst - held, a_szFormat, values);
        va_end(values);
    }
    // The sign is tested first, because the cast would make a huge number of -1. With size 8 and
    // "abc" held, printing 12345 needs five characters plus the NUL in five bytes: the result is
    // -1 and the buffer holds "abc1234".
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
    // A cut isn't reported or logged here, so the caller must compare the result with the size.
    // The list is used up and needs a fresh start or a copy before it's used again.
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
    // Measuring works on a copy, so the caller can pass the same list to the print that follows,
    // with a buffer of the result plus one.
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
    // A size of 0 counts as success with nothing done, whereas SWcsReplace treats it as an error.
    if (!a_sizetDst) {
        OsLogDebug("0 dest size...%p %d %p %p <%s> <%s> <%s>", a_szDst, 0, a_szPattern, a_szReplacement, a_szDst,
                   a_szPattern, a_szReplacement);
        return OS_STS_SUCCESS;
    }
    // One character less than would fit: callers have always known this bound.
    const EOSSTS status = BoundedReplace<char>(a_szDst, a_sizetDst - 1, a_szPattern, a_szReplacement, a_blAll);
    // With size 8 a growing text may reach six characters, not seven. A pattern that doesn't occur
    // is passed on as OS_STS_NODATA without a log line.
    if (status == OS_STS_FAIL)
        OsLogError("buffer overflow...<%s> %d <%s> <%s>", a_szDst, static_cast<int>(a_sizetDst), a_szPattern,
                   a_szReplacement);
    return status;
}

EOSSTS COsString::SWcsReplace(wchar_t* a_szDst, size_t a_sizetDst, const wchar_t* a_szPattern,
                              const wchar_t* a_szReplacement, bool a_blAll)
{
    if (!a_szDst || !a_sizetDst || !a_szPattern || !a_szReplacement) {
        OsLogError("null argument...%p %d %p %p <%S> <%S> <%S>", a_szDst, static_cast<int>(a_sizetDst), a_szPattern,
                   a_szReplacement, a_szDst && a_sizetDst ? a_szDst : L"", a_szPattern ? a_szPattern : L"",
                   a_szReplacement ? a_szReplacement : L"");
        return OS_STS_FAIL;
    }
    // The full size is passed, so with size 8 a growing text may reach seven characters. The
    // template argument is spelled out because it can't be deduced from plain pointers.
    const EOSSTS status = BoundedReplace<wchar_t>(a_szDst, a_sizetDst, a_szPattern, a_szReplacement, a_blAll);
    if (status == OS_STS_FAIL)
        OsLogError("buffer overflow...<%S> %d <%S> <%S>", a_szDst, static_cast<int>(a_sizetDst), a_szPattern,
                   a_szReplacement);
    return status;
}
