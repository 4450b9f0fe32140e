// Converts XML text to a compact byte stream and back. Packing loads the document, walks its
// elements depth first from the root and writes a token for each start, a value for each leaf and
// an end mark for each element with children. Unpacking reads the stream front to back, writing
// indented XML as it goes and keeping the open names on a stack. The stream holds dictionary
// references as bare byte offsets, so both directions need the same dictionary texts in the same
// order.
#define OS_UNIT "os_cosxml"
// Elements and leaf contents as a stream of bytes, with the names that a dictionary knows as references into it.

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <string>
#include <vector>

#include "os/xml/os_cosxmlimpl.h"

namespace {

// The low half of a token's first byte. A reference has its lowest four bits in the high half, the others in a second
// byte. Every leaf is followed by one value.
enum XmlPackToken : uint8_t {
    OS_XML_PACKTOKEN_TAG = 0,  // an element with children: name and NUL follow
    OS_XML_PACKTOKEN_TAG_DICT = 1,
    OS_XML_PACKTOKEN_LEAF = 2,  // an element without children
    OS_XML_PACKTOKEN_LEAF_DICT = 3,
    OS_XML_PACKTOKEN_TAG_END = 4,  // of the innermost element with children
    OS_XML_PACKTOKEN_TEXT = 5,
    OS_XML_PACKTOKEN_TEXT_DICT = 6,
    // The token itself carries the byte count: 300 needs two bytes, so it becomes token 8 followed
    // by 0x2C and 0x01.
    OS_XML_PACKTOKEN_UNSIGNED = 7,  // to 10: with 1 to 4 bytes, lowest first
    OS_XML_PACKTOKEN_SIGNED = 11,   // to 14: negative numbers without their leading 0xFF bytes
};

// This limit and the next are exclusive: the longest name has 63 bytes, the longest packed content
// 1023.
constexpr size_t kXmlPackMaxName = 64;
constexpr size_t kXmlPackMaxLeaf = 1024;
// The largest offset that fits in 12 bits, four in the token's byte and eight in the one behind
// it.
constexpr size_t kXmlPackMaxReference = 4095;
constexpr size_t kXmlUnpackedSize = 65536;
constexpr size_t kXmlUnpackLevels = 10;
constexpr int kXmlUnpackTabs = 20;

// Texts with their NULs, ended by an empty one.
class XmlDictionary {
public:
    // Measures up to the closing empty text. "ab", "c" and the empty one give a size of 5, with
    // "ab" at offset 0 and "c" at 3. The texts are borrowed, not copied, and null counts as an
    // empty dictionary.
    explicit XmlDictionary(const char* texts) : m_texts(texts ? texts : "")
    {
        while (m_texts[m_size])
            m_size += strlen(m_texts + m_size) + 1;
    }

    // The text's offset, or npos.
    size_t Find(std::string_view text) const
    {
        // Steps from text to text, so a match is a whole entry and not the tail of one. The first
        // of two equal entries wins.
        for (size_t offset = 0; offset < m_size; offset += strlen(m_texts + offset) + 1)
            if (text == m_texts + offset)
                return offset;
        return std::string_view::npos;
    }

    // Null behind the end.
    const char* At(size_t offset) const { return offset < m_size ? m_texts + offset : nullptr; }

private:
    const char* const m_texts;
    size_t m_size = 0;
};

// Writes into a buffer that the caller owns. A false from any method runs up through the recursion
// and ends the packing; what was written by then is of no use.
class XmlPacker {
public:
    XmlPacker(const COsXmlImpl& document, const XmlDictionary& dictionary, uint8_t* out, size_t size)
        : m_document(document), m_dictionary(dictionary), m_out(out), m_size(size)
    {
    }

    // Recursive, one call per element. Without a dictionary, <a><b>5</b></a> becomes 0 'a' 0, 2
    // 'b' 0, 7 5, 4: the leaf b is closed by its value, a by the end token. Content of an element
    // that has children isn't written.
    bool Element(int32_t element)
    {
        const std::string_view name = m_document.NameOf(element);
        if (name.size() >= kXmlPackMaxName) {
            OsLogError("overflow...");
            return false;
        }
        int32_t child = m_document.ChildOf(element);
        if (child < 0)
            return Text(name, OS_XML_PACKTOKEN_LEAF) && Value(m_document.ContentOf(element));
        if (!Text(name, OS_XML_PACKTOKEN_TAG))
            return false;
        for (; child >= 0; child = m_document.SiblingOf(child, m_reached))
            if (!Element(child))
                return false;
        return Put(OS_XML_PACKTOKEN_TAG_END);
    }

    size_t Length() const { return m_length; }

private:
    // Each kind of text has the token for its dictionary form next to the plain one.
    bool Text(std::string_view text, uint8_t token)
    {
        // An empty text can't be a dictionary entry, since it marks the dictionary's end, so it
        // takes the plain form.
        const size_t offset = text.empty() ? std::string_view::npos : m_dictionary.Find(text);
        if (offset == std::string_view::npos) {
            if (!Put(token))
                return false;
            for (const char c : text)
                if (!Put(static_cast<uint8_t>(c)))
                    return false;
            return Put(0);
        }
        // A known text too far back for a reference fails the packing; it isn't written out in
        // plain form instead.
        if (offset > kXmlPackMaxReference) {
            OsLogError("offset overflow...");
            return false;
        }
        // The token next to the plain one goes in the low half. A tag name at offset 300, which is
        // 0x12C, gives 0xC1 and 0x12.
        return Put(static_cast<uint8_t>((token + 1) | (offset & 0xF) << 4)) && Put(static_cast<uint8_t>(offset >> 4));
    }

    bool Value(std::string_view content)
    {
        if (content.size() >= kXmlPackMaxLeaf) {
            OsLogError("overflow...");
            return false;
        }
        int64_t number = 0;
        // Empty content is no number either and becomes a text token with just its NUL.
        if (!IsCanonicalNumber(content, number))
            return Text(content, OS_XML_PACKTOKEN_TEXT);

        // The size of the magnitude decides, as the token tells the sign and the reader puts the
        // 0xFF bytes back. So -200 fits in one byte: 0x38 is stored with token 11 and read as
        // 0xFFFFFF38.
        const uint64_t magnitude = number < 0 ? -number : number;
        const int bytes = magnitude <= 0xFF ? 1 : magnitude <= 0xFFFF ? 2 : magnitude <= 0xFFFFFF ? 3 : 4;
        if (!Put(static_cast<uint8_t>((number < 0 ? OS_XML_PACKTOKEN_SIGNED : OS_XML_PACKTOKEN_UNSIGNED) + bytes - 1)))
            return false;
        for (int i = 0; i < bytes; ++i)
            if (!Put(static_cast<uint8_t>(number >> 8 * i)))
                return false;
        return true;
    }

    // Only a text that comes back letter by letter is kept as a number: a barcode keeps its leading zeros.
    static bool IsCanonicalNumber(std::string_view text, int64_t& number)
    {
        const char* const end = text.data() + text.size();
        const auto [stop, error] = std::from_chars(text.data(), end, number);
        // The range is that of a signed or an unsigned 32-bit number together. The comparison with
        // the printed number turns away "007" and "-0", which parse but would come back changed.
        return error == std::errc() && stop == end && number >= INT32_MIN && number <= UINT32_MAX &&
               std::to_string(number) == text;
    }

    // The one place that writes to the buffer, so its bound is checked here alone.
    bool Put(uint8_t byte)
    {
        if (m_length == m_size) {
            OsLogError("overflow...");
            return false;
        }
        m_out[m_length++] = byte;
        return true;
    }

    const COsXmlImpl& m_document;
    const XmlDictionary& m_dictionary;
    uint8_t* const m_out;
    const size_t m_size;
    size_t m_length = 0;
    int32_t m_reached = 0;
};

// Reads the stream in place. The open names are pointers into the stream or the dictionary, so
// both must outlive the run.
class XmlUnpacker {
public:
    XmlUnpacker(const uint8_t* packed, size_t length, const XmlDictionary& dictionary, int indentation)
        : m_at(packed), m_end(packed + length), m_dictionary(dictionary), m_indentation(indentation)
    {
    }

    // False for a stream that isn't whole and sound.
    bool Run(std::string& out)
    {
        // Exactly 65536 characters may pass here, because the last line break is still to be taken
        // off; the final check then wants fewer.
        while (m_at < m_end)
            if (!Token(out) || out.size() > kXmlUnpackedSize)
                return false;
        if (out.ends_with('\n'))
            out.pop_back();
        return out.size() < kXmlUnpackedSize;
    }

private:
    bool Token(std::string& out)
    {
        const uint8_t first = *m_at++;
        const uint8_t token = first & 0xF;
        // The flag lasts for one token only: a value closes the element just before it if that was
        // opened as a leaf.
        const bool wasLeaf = std::exchange(m_isLeaf, false);
        switch (token) {
        case OS_XML_PACKTOKEN_TAG:
        case OS_XML_PACKTOKEN_TAG_DICT:
        case OS_XML_PACKTOKEN_LEAF:
        case OS_XML_PACKTOKEN_LEAF_DICT: {
            const char* const name = ReadText(first);
            // Ten elements may be open at once; an eleventh level fails the run.
            if (!name || strlen(name) >= kXmlPackMaxName || m_open.size() == kXmlUnpackLevels)
                return false;
            m_isLeaf = token == OS_XML_PACKTOKEN_LEAF || token == OS_XML_PACKTOKEN_LEAF_DICT;
            Indent(out);
            // A leaf's start tag gets no line break, so that its value and end tag stay on the
            // same line.
            out.append("<").append(name).append(m_isLeaf ? ">" : ">\n");
            m_open.push_back(name);
            return true;
        }
        case OS_XML_PACKTOKEN_TAG_END:
            if (m_open.empty()) {
                OsLogError("OS_XML_PACKTOKEN_TAG_END underflow...");
                return false;
            }
            Close(out, true);
            return true;
        default: break;
        }

        if (token == OS_XML_PACKTOKEN_TEXT || token == OS_XML_PACKTOKEN_TEXT_DICT) {
            const char* const text = ReadText(first);
            if (!text)
                return false;
            // Dictionary texts go out bare, plain ones inside a CDATA section. An empty plain text
            // adds nothing, which leaves the leaf with its two tags.
            if (token == OS_XML_PACKTOKEN_TEXT_DICT)
                out += text;
            else if (*text)
                out.append(kXmlCdataStart).append(text).append(kXmlCdataEnd);
        } else if (!ReadNumber(token, out)) {
            return false;
        }
        if (!wasLeaf)
            return true;
        if (m_open.empty()) {
            OsLogError("iAutoEndTag underflow...");
            return false;
        }
        Close(out, false);
        return true;
    }

    // Odd element tokens and the text token 6 refer to the dictionary; the others have the text behind them.
    const char* ReadText(uint8_t first)
    {
        const uint8_t token = first & 0xF;
        if (token == OS_XML_PACKTOKEN_TAG_DICT || token == OS_XML_PACKTOKEN_LEAF_DICT || token == OS_XML_PACKTOKEN_TEXT_DICT)
            return m_at < m_end ? m_dictionary.At(first >> 4 | *m_at++ << 4) : nullptr;
        // The NUL must lie within the stream; this is what lets the callers treat the result as an
        // ordinary C string.
        const void* const nul = memchr(m_at, 0, m_end - m_at);
        if (!nul)
            return nullptr;
        const char* const text = reinterpret_cast<const char*>(m_at);
        m_at = static_cast<const uint8_t*>(nul) + 1;
        return text;
    }

    bool ReadNumber(uint8_t token, std::string& out)
    {
        const bool isSigned = token >= OS_XML_PACKTOKEN_SIGNED;
        // Token 15 would mean five bytes and is refused here, as is a number cut off by the
        // stream's end.
        const int bytes = token - (isSigned ? OS_XML_PACKTOKEN_SIGNED : OS_XML_PACKTOKEN_UNSIGNED) + 1;
        if (bytes > 4 || m_end - m_at < bytes)
            return false;
        // Starts with the bytes that the packer left out: 0xFF for a negative number, zero
        // otherwise. The copy then replaces the lowest ones, which relies on a machine that stores
        // the lowest byte first.
        uint32_t number = isSigned ? UINT32_MAX : 0;
        memcpy(&number, m_at, bytes);
        m_at += bytes;
        out += isSigned ? std::to_string(static_cast<int32_t>(number)) : std::to_string(number);
        return true;
    }

    void Close(std::string& out, bool indented)
    {
        const char* const name = m_open.back();
        // Popped before indenting, so that the end tag gets the same depth as its start tag, which
        // was indented before the push.
        m_open.pop_back();
        if (indented)
            Indent(out);
        out.append("</").append(name).append(">\n");
    }

    void Indent(std::string& out) const
    {
        // The caller's indentation is added to the depth and may be negative: with -1 the root and
        // its children get no tab, the next level gets one.
        out.append(std::clamp(m_indentation + static_cast<int>(m_open.size()), 0, kXmlUnpackTabs), '\t');
    }

    const uint8_t* m_at;
    const uint8_t* const m_end;
    const XmlDictionary& m_dictionary;
    const int m_indentation;
    std::vector<const char*> m_open;  // names, in the stream or the dictionary
    bool m_isLeaf = false;            // the token before opened a leaf
};

}  // namespace

// Returns 0 only for null output arguments. Every later failure returns 1 like a success does, so
// the caller must look at the packed pointer, which stays null unless packing succeeded. The
// dictionary may be null.
int COsXml::Pack(uint8_t** a_ppu8Packed, size_t* a_psizetPacked, const char* a_szXml, const char* a_szDictionary)
{
    if (!a_ppu8Packed || !a_psizetPacked) {
        OsLogError("null arg...");
        return 0;
    }
    *a_ppu8Packed = nullptr;
    *a_psizetPacked = 0;

    COsXml osxml;
    if (!osxml.m_posxmlimpl) {
        OsLogError("OsXml failed...");
        return 1;
    }
    if (osxml.DocumentLoad(a_szXml) != OS_STS_SUCCESS || osxml.m_posxmlimpl->Current() < 0) {
        OsLogError("DocumentLoad failed...");
        return 1;
    }
    // The XML text's own length is the limit for the packed form; a stream that would be longer
    // fails in Put.
    const size_t size = strlen(a_szXml);
    OsPtr<uint8_t> packed(OsAlloc(size));
    if (!packed) {
        OsLogError("OsMemAlloc failed...");
        return 1;
    }
    const XmlDictionary dictionary(a_szDictionary);
    XmlPacker packer(*osxml.m_posxmlimpl, dictionary, packed.get(), size);
    if (!packer.Element(0))
        return 1;
    *a_psizetPacked = packer.Length();
    *a_ppu8Packed = packed.release();
    return 1;
}

// On success the caller owns the text. On failure the result is false and the output pointer, if
// there is one, is null. Unlike packing, this insists on a dictionary, though it may be an empty
// one.
bool COsXml::Unpack(char** a_pszXml, const uint8_t* a_pu8Packed, size_t a_sizetPacked, const char* a_szDictionary,
                    int a_lIndentation)
{
    if (a_pszXml)
        *a_pszXml = nullptr;
    if (!a_pszXml || !a_pu8Packed || !a_szDictionary) {
        OsLogError("null arg...");
        return false;
    }
    // The buffer has the fixed full size, whatever the text needs; Run accepts only results
    // shorter than that, so the copy below fits.
    OsPtr<char> text(OsAlloc(kXmlUnpackedSize));
    if (!text) {
        OsLogError("OsMemAlloc failed...");
        return false;
    }
    const XmlDictionary dictionary(a_szDictionary);
    std::string out;
    if (!XmlUnpacker(a_pu8Packed, a_sizetPacked, dictionary, a_lIndentation).Run(out))
        return false;
    out.copy(text.get(), out.size());
    *a_pszXml = text.release();
    return true;
}
