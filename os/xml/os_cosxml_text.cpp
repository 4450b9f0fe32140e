// Answers questions about XML in a character buffer by string search alone, keeping no state
// between calls. XmlFindElement yields a place and a length, from which GetContent copies and
// around which ReplaceContent and RemoveTag shift the rest of the buffer. Tags match literally and
// the first match wins. The task functions read numbers from a start tag or pick the command or
// status behind it. The cache functions stamp a text with a checksum and test it later; both empty
// the same element first, or the sums would differ.
#define OS_UNIT "os_cosxml"
// Finds, replaces and removes single elements in a plain text, by looking for their tags.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <cwchar>
#include <string>

#include "os/core/memory/os_cosmem.h"
#include "os/xml/os_cosxmlimpl.h"

namespace {

constexpr size_t kXmlTaskWindow = 256;  // where a task's attributes and its command lie
constexpr std::string_view kXmlTaskStart = "<task ";
constexpr std::string_view kXmlCacheStart = "<cacheversion>";
constexpr std::string_view kXmlCacheEnd = "</cacheversion>";
// Room that CacheVersionUpdate adds for the terminator and a new stamp of at most 8 hex digits.
constexpr size_t kXmlCacheSpare = 64;
// 15 hex digits are 60 bits, so strtoull cannot overflow on a stamp within this limit.
constexpr size_t kXmlCacheMaxStamp = 15;

constexpr bool XmlIsBlank(char c)
{
    return c == ' ' || c == '\t';
}

// strncmp stops at the terminator, so a text shorter than the start is not read past its end.
bool XmlStartsWith(const char* text, std::string_view start)
{
    return strncmp(text, start.data(), start.size()) == 0;
}

// What one line break takes behind the text: CR LF, CR or LF.
size_t XmlLineBreak(const char* text)
{
    if (*text == '\r')
        return text[1] == '\n' ? 2 : 1;
    return *text == '\n' ? 1 : 0;
}

// The element from its first start tag to the next end tag.
template <class Char>
struct XmlElement {
    const Char* start = nullptr;  // null without the element
    const Char* content = nullptr;
    size_t length = 0;  // of the content

    explicit operator bool() const { return start != nullptr; }
};

const char* XmlSearch(const char* text, const char* wanted)
{
    return strstr(text, wanted);
}
const wchar_t* XmlSearch(const wchar_t* text, const wchar_t* wanted)
{
    return wcsstr(text, wanted);
}

// The second search begins behind the start tag, so an earlier end tag does not count. With an
// element nested in one of its own name, the outer start tag pairs with the inner end tag. If
// either tag is missing, the pointers are null and the length is 0.
template <class Char>
XmlElement<Char> XmlFindElement(const Char* text, const Char* startTag, const Char* endTag)
{
    XmlElement<Char> element;
    const Char* const start = XmlSearch(text, startTag);
    if (!start)
        return element;
    const Char* const content = start + std::char_traits<Char>::length(startTag);
    const Char* const end = XmlSearch(content, endTag);
    if (!end)
        return element;
    return {start, content, static_cast<size_t>(end - content)};
}

// Drops the wrapper of a content that begins with a CDATA section.
template <class Char>
void XmlStripCdata(XmlElement<Char>& element, const Char* cdataStart)
{
    const size_t before = kXmlCdataStart.size();
    const size_t after = kXmlCdataEnd.size();
    // A missing element has length 0 and returns here before its null pointer is read, so callers
    // may strip first and test afterwards.
    if (element.length < before || std::char_traits<Char>::compare(element.content, cdataStart, before) != 0)
        return;
    element.content += before;
    element.length -= before;
    // The min keeps the unsigned length from wrapping when fewer than three characters are left. A
    // wrapped abc has 15 characters: 9 go in front, which leaves 6, and 3 at the end, which leaves
    // abc.
    element.length -= std::min(element.length, after);
}

// The attribute comes with its equals sign and opening quote. On false the value is untouched; an
// attribute that does not start with a digit gives 0 and true.
bool XmlTaskProperty(const char* xml, const char* attribute, uint64_t* value, bool needsQuote)
{
    if (!XmlStartsWith(xml, kXmlTaskStart)) {
        OsLogSerious("not an XML task");
        return false;
    }
    // Keeps a hit further down in the document from being taken for an attribute; strnlen ends the
    // window early for a shorter text.
    const size_t window = strnlen(xml, kXmlTaskWindow);
    const char* const found = static_cast<const char*>(memmem(xml, window, attribute, strlen(attribute)));
    if (!found)
        return false;
    // strtoull would accept blanks and a minus sign by itself, so it is called below only if a
    // digit stands here.
    const char* const digits = found + strlen(attribute);
    // A text cut off inside the value, with no quote left, fails here instead of giving a part of
    // the number.
    if (needsQuote && !strchr(digits, '\''))
        return false;
    *value = *digits >= '0' && *digits <= '9' ? strtoull(digits, nullptr, 10) : 0;
    return true;
}

// The text between two places, for callers that want it whole.
bool XmlCopyText(std::string_view text, char* destination, size_t size)
{
    // An equal size is refused too, since the terminator needs a byte. None is written here: both
    // callers zero the whole destination first and rely on that.
    if (text.size() >= size) {
        OsLogError("buffer overflow...");
        return false;
    }
    text.copy(destination, text.size());
    return true;
}

}  // namespace

bool COsXml::GetTaskPropertyId(const char* a_szXml, uint64_t* a_pu64Id)
{
    if (!a_szXml || !a_pu64Id) {
        OsLogSerious("%s", a_szXml ? "a_pu64Id is null" : "a_szXml is null");
        return false;
    }
    return XmlTaskProperty(a_szXml, "id='", a_pu64Id, false);
}

bool COsXml::GetTaskPropertyReply(const char* a_szXml, uint64_t* a_pu64Reply)
{
    if (!a_szXml || !a_pu64Reply) {
        OsLogSerious("%s", a_szXml ? "a_pu64Reply is null" : "a_szXml is null");
        return false;
    }
    return XmlTaskProperty(a_szXml, "reply='", a_pu64Reply, false);
}

bool COsXml::GetTaskPropertyBytes(const char* a_szXml, uint64_t* a_pu64Bytes)
{
    if (!a_szXml || !a_pu64Bytes) {
        OsLogSerious("%s", a_szXml ? "a_pu64Bytes is null" : "a_szXml is null");
        return false;
    }
    return XmlTaskProperty(a_szXml, "bytes='", a_pu64Bytes, true);
}

// In place, with destination and source the same pointer, a CDATA wrapper goes whatever
// a_blStripCdata says, and an empty content counts as a failure. A size of 0 turns the overflow
// check off, so the caller must know that the result fits. A missing element or an overflow leaves
// an empty text, which in place means that the source is gone.
bool COsXml::GetContent(const char* a_szXml, const char* a_szStartTag, const char* a_szEndTag, char* a_szContent,
                        size_t a_sizetContent, bool a_blStripCdata, bool a_blWithTags)
{
    if (!a_szContent)
        return false;
    // In place the destination cannot be emptied before the search, as that would erase the text
    // to be searched.
    const bool inPlace = a_szContent == a_szXml;
    if (!inPlace)
        *a_szContent = 0;
    if (!a_szXml || !a_szStartTag || !a_szEndTag)
        return false;

    XmlElement<char> element = XmlFindElement(a_szXml, a_szStartTag, a_szEndTag);
    if (element && (inPlace || a_blStripCdata))
        XmlStripCdata(element, kXmlCdataStart.data());
    if (!element || (inPlace && element.length == 0)) {
        *a_szContent = 0;
        return false;
    }
    const size_t before = a_blWithTags ? strlen(a_szStartTag) : 0;
    const size_t after = a_blWithTags ? strlen(a_szEndTag) : 0;
    // The terminator needs one more byte: hi between tags of 3 and 4 characters makes 9 and needs
    // a size of 10.
    if (a_sizetContent && before + element.length + after >= a_sizetContent) {
        OsLogSerious("data overflow: %s %s", a_szStartTag, a_szXml);
        *a_szContent = 0;
        return false;
    }
    // The content moves first: in place, an end tag written earlier could overwrite content that
    // has not moved yet. The ranges may overlap, hence memmove.
    memmove(a_szContent + before, element.content, element.length);
    memcpy(a_szContent, a_szStartTag, before);
    memcpy(a_szContent + before + element.length, a_szEndTag, after);
    a_szContent[before + element.length + after] = 0;
    return true;
}

// The size counts wide characters, not bytes. Unlike in the char version, a missing element gives
// an empty text and true.
bool COsXml::GetContent(const wchar_t* a_szXml, const wchar_t* a_szStartTag, const wchar_t* a_szEndTag, wchar_t* a_szContent,
                        size_t a_sizetContent, bool a_blStripCdata)
{
    if (!a_szContent)
        return false;
    const bool inPlace = a_szContent == a_szXml;
    if (!inPlace)
        *a_szContent = 0;
    if (!a_szXml || !a_szStartTag || !a_szEndTag)
        return false;

    XmlElement<wchar_t> element = XmlFindElement(a_szXml, a_szStartTag, a_szEndTag);
    if (element && (inPlace || a_blStripCdata))
        XmlStripCdata(element, L"<![CDATA[");
    if (a_sizetContent && element.length >= a_sizetContent) {
        OsLogSerious("data overflow: %S %S", a_szStartTag, a_szXml);
        *a_szContent = 0;
        return false;
    }
    if (element)
        wmemmove(a_szContent, element.content, element.length);
    a_szContent[element.length] = 0;
    return true;
}

// Works inside the caller's buffer; a_sizetXml is its capacity, not the length of the text. When
// the result is false, the text is unchanged.
bool COsXml::ReplaceContent(char* a_szXml, size_t a_sizetXml, const char* a_szStartTag, const char* a_szEndTag,
                            const char* a_szContent, bool a_blPlain)
{
    if (!a_szXml || !*a_szXml || !a_sizetXml || !a_szStartTag || !*a_szStartTag || !a_szEndTag || !*a_szEndTag ||
        !a_szContent)
        return false;
    const XmlElement<char> element = XmlFindElement<char>(a_szXml, a_szStartTag, a_szEndTag);
    if (!element)
        return false;

    // A new content that is itself a part of the text would move away below our hands.
    std::string own;
    if (a_szContent >= a_szXml && a_szContent < a_szXml + a_sizetXml)
        a_szContent = own.assign(a_szContent).c_str();

    const size_t length = strlen(a_szContent);
    // A CDATA section stays one: the new content gets a wrapper if the old one had it and the new
    // one brings none. With a_blPlain the old wrapper goes along with the old content.
    const bool wrap =
        !a_blPlain && XmlStartsWith(element.content, kXmlCdataStart) && !XmlStartsWith(a_szContent, kXmlCdataStart);
    const size_t wrapper = wrap ? kXmlCdataStart.size() + kXmlCdataEnd.size() : 0;
    char* const content = a_szXml + (element.content - a_szXml);
    char* const rest = content + element.length;
    const size_t restSize = strlen(rest) + 1;
    // restSize includes the terminator, so a sum equal to the capacity fits. Writing yes for x
    // between tags of 3 and 4 characters takes 3 + 3 + 0 + 5 = 11 bytes, where the old text took
    // 9.
    if ((content - a_szXml) + length + wrapper + restSize > a_sizetXml)
        return false;

    // The rest must move before the new content is written, or a longer content would overwrite
    // it.
    memmove(content + length + wrapper, rest, restSize);
    char* at = content;
    if (wrap)
        at += kXmlCdataStart.copy(at, kXmlCdataStart.size());
    memcpy(at, a_szContent, length);
    if (wrap)
        kXmlCdataEnd.copy(at + length, kXmlCdataEnd.size());
    return true;
}

// With a_blTrim, an element alone on its line takes the line along; if other text shares the line,
// the blanks around the element stay.
bool COsXml::RemoveTag(char* a_szXml, const char* a_szStartTag, const char* a_szEndTag, bool a_blTrim)
{
    if (!a_szXml || !*a_szXml || !a_szStartTag || !*a_szStartTag || !a_szEndTag || !*a_szEndTag)
        return false;
    const XmlElement<char> element = XmlFindElement<char>(a_szXml, a_szStartTag, a_szEndTag);
    if (!element)
        return false;
    char* from = a_szXml + (element.start - a_szXml);
    char* to = a_szXml + (element.content + element.length + strlen(a_szEndTag) - a_szXml);

    if (a_blTrim) {
        char* line = from;
        while (line > a_szXml && XmlIsBlank(line[-1]))
            --line;
        const bool afterBreak = line > a_szXml && line[-1] == '\n';
        char* next = to;
        while (XmlIsBlank(*next))
            ++next;
        // The break behind goes and the one before stays, so the neighbouring lines keep one break
        // between them. The test on from catches an element at the very start of the text, which
        // has no break before it.
        if (const size_t lineBreak = XmlLineBreak(next); lineBreak && (afterBreak || from == a_szXml)) {
            from = line;
            to = next + lineBreak;
        } else if (!*next && afterBreak) {
            // The last line: the break before it goes instead.
            from = line - 1;
            if (from > a_szXml && from[-1] == '\r')
                --from;
            to = next;
        }
    }
    memmove(from, to, strlen(to) + 1);
    return true;
}

// A negative window searches the whole text. Otherwise the command must lie entirely inside the
// window: with 10, a command of 5 characters at offset 6 is not found.
bool COsXml::CheckForCommand(const char* a_szXml, const char* a_szCommand, int a_lWindow)
{
    if (!a_szXml || !a_szCommand)
        return false;
    if (a_lWindow < 0)
        return strstr(a_szXml, a_szCommand) != nullptr;
    return memmem(a_szXml, strnlen(a_szXml, a_lWindow), a_szCommand, strlen(a_szCommand)) != nullptr;
}

// The two searches are independent, so the order of command and argument in the text does not
// matter.
bool COsXml::CheckForCommandAndArgument(const char* a_szXml, const char* a_szCommand, const char* a_szArgument,
                                        int a_lWindow)
{
    return CheckForCommand(a_szXml, a_szArgument, a_lWindow) && CheckForCommand(a_szXml, a_szCommand, a_lWindow);
}

// Copies what stands between the brackets of the command's tag, attributes included.
bool COsXml::GetLexiconCommand(const char* a_szTask, char* a_szCommand, size_t a_sizetCommand)
{
    if (!a_szCommand || !a_sizetCommand) {
        OsLogError("null buffer...");
        return false;
    }
    // Supplies the terminator that XmlCopyText leaves out, and an empty text for the failures
    // below.
    memset(a_szCommand, 0, a_sizetCommand);
    if (!a_szTask || !*a_szTask) {
        OsLogError("null or empty task...");
        return false;
    }
    // In a task the command is the first tag behind the start tag; a bare command follows at least one character.
    const char* const bracket = strchr(a_szTask, '>');
    const bool isTask = strstr(a_szTask, "<task") != nullptr;
    const char* const start = isTask ? (bracket ? strchr(bracket, '<') : nullptr) : strchr(a_szTask + 1, '<');
    const char* const end = isTask ? (start ? strchr(start, '>') : nullptr) : bracket;
    // A slash means an end tag, thus a task without a command. A bare command at the very first
    // character fails too, as the search skipped its bracket.
    if (!start || !end || end < start || start[1] == '/') {
        OsLogError("no command...");
        return false;
    }
    return XmlCopyText({start + 1, static_cast<size_t>(end - start - 1)}, a_szCommand, a_sizetCommand);
}

bool COsXml::GetLexiconStatus(const char* a_szReply, char* a_szStatus, size_t a_sizetStatus)
{
    if (!a_szStatus || !a_sizetStatus) {
        OsLogError("null buffer...");
        return false;
    }
    memset(a_szStatus, 0, a_sizetStatus);
    if (!a_szReply || !*a_szReply) {
        OsLogError("null or empty reply...");
        return false;
    }
    const char* const bracket = strchr(a_szReply, '>');
    if (!bracket || !strstr(a_szReply, "<task")) {
        OsLogError("incomplete reply...");
        return false;
    }
    const XmlElement<char> status = XmlFindElement(bracket, "<status>", "</status>");
    if (!status) {
        OsLogError("no status...");
        return false;
    }
    return XmlCopyText({status.content, status.length}, a_szStatus, a_sizetStatus);
}

// Hands out a place in a_szXml, not a copy, so it is good as long as the caller's text is. Without
// a key tag, the first item that has the required tag matches. OS_STS_FAIL means bad arguments, a
// missing list or an item without end tag; OS_STS_ENDOFLIST means that no item matched.
EOSSTS COsXml::FindBlock(const char** a_pszBlock, size_t* a_psizetBlock, const char* a_szXml, const char* a_szListTag,
                         const char* a_szItemTag, const char* a_szKeyTag, const char* a_szKeyValue,
                         const char* a_szRequiredTag)
{
    if (!a_pszBlock || !a_psizetBlock || !a_szXml || !a_szListTag || !a_szItemTag || (a_szKeyTag && !a_szKeyValue))
        return OS_STS_FAIL;
    *a_pszBlock = nullptr;
    *a_psizetBlock = 0;

    const auto startTag = [](const char* name) { return "<" + std::string(name) + ">"; };
    const auto endTag = [](const char* name) { return "</" + std::string(name) + ">"; };
    const std::string_view text(a_szXml);
    const size_t listStart = text.find(startTag(a_szListTag));
    const size_t listEnd = text.find(endTag(a_szListTag));
    if (listStart == text.npos || listEnd == text.npos || listEnd < listStart) {
        OsLogDebug("List tag not found: %s", a_szListTag);
        return OS_STS_FAIL;
    }

    const std::string itemStart = startTag(a_szItemTag);
    const std::string itemEnd = endTag(a_szItemTag);
    // The 2 stands for the brackets of the list's start tag. from moves behind an item before the
    // item is tested, so continue goes on with the next one.
    for (size_t from = listStart + strlen(a_szListTag) + 2;;) {
        const size_t start = text.find(itemStart, from);
        if (start == text.npos || start >= listEnd)
            break;
        const size_t end = text.find(itemEnd, start);
        if (end == text.npos) {
            OsLogDebug("No matching end tag found: %s", a_szItemTag);
            return OS_STS_FAIL;
        }
        from = end + itemEnd.size();

        // The copy confines the searches to this item; in the whole text, a key missing here would
        // be found in a later item.
        const std::string item(text.substr(start, from - start));
        if (a_szKeyTag) {
            XmlElement<char> key = XmlFindElement(item.c_str(), startTag(a_szKeyTag).c_str(), endTag(a_szKeyTag).c_str());
            XmlStripCdata(key, kXmlCdataStart.data());
            if (!key || std::string_view(key.content, key.length) != a_szKeyValue)
                continue;
        }
        if (a_szRequiredTag && item.find(startTag(a_szRequiredTag)) == item.npos)
            continue;

        OsLogDebug("Found a match");
        // Takes in the blanks around the item and one line break, so cutting out an item that
        // stands alone on its line leaves no empty line.
        const char* block = a_szXml + start;
        while (block > a_szXml && XmlIsBlank(block[-1]))
            --block;
        const char* behind = a_szXml + from;
        while (XmlIsBlank(*behind))
            ++behind;
        behind += XmlLineBreak(behind);
        *a_pszBlock = block;
        *a_psizetBlock = behind - block;
        return OS_STS_SUCCESS;
    }
    OsLogDebug("No match found");
    return OS_STS_ENDOFLIST;
}

// The stamp is the checksum of the text with an empty cacheversion element.
EOSSTS COsXml::CacheVersionUpdate(const char* a_szXml, char** a_pszXml, uint32_t a_u32Seed)
{
    if (a_pszXml)
        *a_pszXml = nullptr;
    if (!a_szXml || !*a_szXml || !a_pszXml || !a_u32Seed) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    const size_t size = strlen(a_szXml) + kXmlCacheSpare;
    OsPtr<char> copy(OsAlloc(size));
    if (!copy) {
        OsLogError("OsStrDupPlus failed...");
        return OS_STS_FAIL;
    }
    strcpy(copy.get(), a_szXml);
    // Empties the element first, so the sum does not depend on an earlier stamp.
    if (!ReplaceContent(copy.get(), size, kXmlCacheStart.data(), kXmlCacheEnd.data(), "", true)) {
        OsLogError("cacheversion missing...<%s>", a_szXml);
        return OS_STS_FAIL;
    }
    char stamp[16];
    snprintf(stamp, sizeof(stamp), "%X", COsMem::Checksum32Fast(copy.get(), strlen(copy.get()), true, a_u32Seed));
    // Cannot fail, as the element was found above and the spare covers the stamp. The copy then
    // passes to the caller, who owns it.
    ReplaceContent(copy.get(), size, kXmlCacheStart.data(), kXmlCacheEnd.data(), stamp, true);
    *a_pszXml = copy.release();
    return OS_STS_SUCCESS;
}

// OS_STS_BADXML covers a missing, empty or overlong stamp and a sum that differs; OS_STS_FAIL
// covers a bad argument or a lack of memory.
EOSSTS COsXml::CacheVersionCheck(const char* a_szXml, uint32_t a_u32Seed)
{
    if (!a_szXml || !*a_szXml || !a_u32Seed) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    char stamp[kXmlCacheMaxStamp + 1];
    XmlElement<char> element = XmlFindElement(a_szXml, kXmlCacheStart.data(), kXmlCacheEnd.data());
    XmlStripCdata(element, kXmlCdataStart.data());
    if (!element || element.length == 0 || element.length > kXmlCacheMaxStamp)
        return OS_STS_BADXML;
    *std::copy_n(element.content, element.length, stamp) = 0;

    OsPtr<char> copy(OsAlloc(strlen(a_szXml) + 1));
    if (!copy) {
        OsLogError("OsStrDup failed...");
        return OS_STS_FAIL;
    }
    strcpy(copy.get(), a_szXml);
    // Must prepare the text just as CacheVersionUpdate does before its sum. The text does not
    // grow, so its own size is enough.
    ReplaceContent(copy.get(), strlen(a_szXml) + 1, kXmlCacheStart.data(), kXmlCacheEnd.data(), "", true);
    const uint32_t sum = COsMem::Checksum32Fast(copy.get(), strlen(copy.get()), true, a_u32Seed);
    // Compared in 64 bits, so a stamp with extra digits in front does not match by being cut to
    // 32.
    return strtoull(stamp, nullptr, 16) == sum ? OS_STS_SUCCESS : OS_STS_BADXML;
}
