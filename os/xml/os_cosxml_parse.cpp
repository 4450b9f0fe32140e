#define OS_UNIT "os_cosxml"
// Reads a document's text in one pass into the table of elements and attributes.

#include <algorithm>
#include <cstring>

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include "os/xml/os_cosxmlimpl.h"

namespace {

constexpr int32_t kXmlDeclarationIncrement = 8;
constexpr size_t kXmlMinText = 7;
constexpr size_t kXmlMaxText = INT32_MAX - 65536;  // offsets have 32 bits
constexpr int32_t kXmlOpen = -1;                   // content length of an element whose end is still to come

// The first of the wanted characters, or the end. Reads whole blocks, up to 15 bytes behind the end.
template <char... Wanted>
inline const char* XmlFind(const char* at, const char* end)
{
#ifdef __SSE2__
    for (; at < end; at += 16) {
        const __m128i block = _mm_loadu_si128(reinterpret_cast<const __m128i*>(at));
        __m128i hits = _mm_setzero_si128();
        ((hits = _mm_or_si128(hits, _mm_cmpeq_epi8(block, _mm_set1_epi8(Wanted)))), ...);
        if (const int mask = _mm_movemask_epi8(hits)) {
            at += __builtin_ctz(mask);
            return at < end ? at : end;
        }
    }
    return end;
#else
    while (at < end && !((*at == Wanted) || ...))
        ++at;
    return at;
#endif
}

// The places of '<' in a text. They are looked up for a whole block at once, so that finding the next tag needn't wait
// for the one before to be read. Reads up to 63 bytes behind the end.
class XmlOpenings {
public:
    XmlOpenings(const char* text, const char* end) : m_block(text), m_end(end), m_places(Places(text)) {}

    // The first one that isn't before the given place, or the end.
    const char* Next(const char* from)
    {
        if (from - m_block >= kBlock)
            Load(from);
        for (;;) {
            while (!m_places) {
                if (m_end - m_block <= kBlock)
                    return m_end;
                Load(m_block + kBlock);
            }
            const char* const at = m_block + __builtin_ctzll(m_places);
            m_places &= m_places - 1;
            if (at >= from)
                return at < m_end ? at : m_end;
        }
    }

private:
    static constexpr ptrdiff_t kBlock = 64;

    void Load(const char* block)
    {
        m_block = block;
        m_places = Places(block);
    }

    // A bit for each character of the block.
    static uint64_t Places(const char* block)
    {
        uint64_t places = 0;
#ifdef __SSE2__
        for (int i = 0; i < kBlock; i += 16) {
            const __m128i part = _mm_loadu_si128(reinterpret_cast<const __m128i*>(block + i));
            places |=
                static_cast<uint64_t>(static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(part, _mm_set1_epi8('<')))))
                << i;
        }
#else
        for (int i = 0; i < kBlock; ++i)
            places |= static_cast<uint64_t>(block[i] == '<') << i;
#endif
        return places;
    }

    const char* m_block;
    const char* const m_end;
    uint64_t m_places;
};

// Names are short: one block tells most of them apart. Reads up to 15 bytes behind the end.
inline bool XmlSame(const char* a, const char* b, int32_t length)
{
#ifdef __SSE2__
    if (length <= 16) {
        const __m128i equal = _mm_cmpeq_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(a)),
                                             _mm_loadu_si128(reinterpret_cast<const __m128i*>(b)));
        return (~_mm_movemask_epi8(equal) & ((1 << length) - 1)) == 0;
    }
#endif
    return memcmp(a, b, length) == 0;
}

// Where the next CDATA section's content ends, or the end of the text.
const char* XmlFindCdataEnd(const char* at, const char* end)
{
    while ((at = XmlFind<']'>(at, end)) != end) {
        if (static_cast<size_t>(end - at) < kXmlCdataEnd.size())
            return end;
        if (memcmp(at, kXmlCdataEnd.data(), kXmlCdataEnd.size()) == 0)
            return at;
        ++at;
    }
    return end;
}

// Appends to a table. The count is brought up to date at the end only: kept in a register, it costs nothing.
class XmlAppender {
public:
    XmlAppender(OsXmlAtomTable& table, int32_t increment) : m_table(table), m_increment(increment) { Begin(); }
    ~XmlAppender() { m_table.lInUse = Count(); }
    XmlAppender(const XmlAppender&) = delete;
    XmlAppender& operator=(const XmlAppender&) = delete;

    int32_t Count() const { return static_cast<int32_t>(m_next - m_first); }
    OsXmlAtom& operator[](int32_t index) { return m_first[index]; }

    // Null without memory. The next call may move what this one returned.
    OsXmlAtom* Add()
    {
        if (m_next == m_limit) {
            m_table.lInUse = Count();
            if (!m_table.Grow(m_increment))
                return nullptr;
            Begin();
        }
        return m_next++;
    }

private:
    void Begin()
    {
        m_first = m_table.atoms.get();
        m_next = m_first + m_table.lInUse;
        m_limit = m_first + m_table.lAllocated;
    }

    OsXmlAtomTable& m_table;
    const int32_t m_increment;
    OsXmlAtom* m_first;
    OsXmlAtom* m_next;
    OsXmlAtom* m_limit;
};

// One pass over a text. Each step takes the place behind what it recognised and answers where the scan goes on, null
// after it has logged a fault.
class XmlParser {
public:
    XmlParser(const char* text, size_t length, int32_t increment, OsXmlAtomTable& atoms, OsXmlAtomTable& declarations)
        : m_text(text), m_end(text + length), m_atoms(atoms, increment),
          m_declarations(declarations, kXmlDeclarationIncrement)
    {
    }

    EOSSTS Run()
    {
        if (m_text == m_end || *m_text != '<') {
            OsLogSerious("XML abort...first char not <");
            return OS_STS_FAIL;
        }
        XmlOpenings openings(m_text, m_end);
        for (const char* at = m_text; (at = openings.Next(at)) != m_end;) {
            switch (at[1]) {
            case '?': at = Declaration(at + 2); break;
            case '!': at = Cdata(at); break;
            case '/': at = ClosingTag(at + 2); break;
            default: at = StartTag(at + 1); break;
            }
            if (!at)
                return m_lowMemory ? OS_STS_LOWMEMORY : OS_STS_FAIL;
        }
        if (m_depth >= 0) {
            OsLogSerious("XML abort...nesting problem in document.");
            return OS_STS_FAIL;
        }
        return OS_STS_SUCCESS;
    }

private:
    int Position(const char* at) const { return static_cast<int>(at - m_text); }

    OsXmlAtom* Add(XmlAppender& table, EOSXMLTYPE type, int32_t depth, const char* name, const char* nameEnd)
    {
        OsXmlAtom* const atom = table.Add();
        if (!atom) {
            OsLogSerious("XML abort...out of memory. pos=<%d>", Position(name));
            m_lowMemory = true;
            return nullptr;
        }
        atom->eosxmltype = type;
        atom->lDepth = depth;
        atom->szName = Position(name);
        atom->lName = static_cast<int32_t>(nameEnd - name);
        return atom;
    }

    // Pairs of a name and a value up to "?>". The first name includes the declaration's target word.
    const char* Declaration(const char* at)
    {
        for (;;) {
            const char* const equals = XmlFind<'='>(at, m_end);
            if (equals == at || equals == m_end) {
                OsLogSerious("XML abort...didn't find '=' in property name. pos=<%d>", Position(equals));
                return nullptr;
            }
            if (equals[1] != '\'') {
                OsLogSerious("XML abort...expected single quote. pos=<%d>", Position(equals + 1));
                return nullptr;
            }
            const char* const value = equals + 2;
            const char* const quote = XmlFind<'\''>(value, m_end);
            if (quote == value || quote == m_end) {
                OsLogSerious("XML abort...didn't find ending single quote in property. pos=<%d>", Position(value));
                return nullptr;
            }
            OsXmlAtom* const pair = Add(m_declarations, OS_XML_TYPE_PROPERTY, 0, at, equals);
            if (!pair)
                return nullptr;
            pair->szData = Position(value);
            pair->lData = static_cast<int32_t>(quote - value);

            at = quote + 1;
            if (*at == ' ') {
                ++at;
                continue;
            }
            if (*at != '?') {
                OsLogSerious("XML abort...expected '?' character. pos=<%d>", Position(at));
                return nullptr;
            }
            if (*++at != '>') {
                OsLogSerious("XML abort...expected '>'. pos=<%d>", Position(at));
                return nullptr;
            }
            return at + 1;
        }
    }

    // The last section of an element becomes its content; whatever stands around it is dropped.
    const char* Cdata(const char* at)
    {
        if (m_depth < 0) {
            OsLogSerious("XML abort...get have a problem");
            return nullptr;
        }
        const char* const content = at + kXmlCdataStart.size();
        if (content >= m_end || memcmp(at, kXmlCdataStart.data(), kXmlCdataStart.size()) != 0) {
            OsLogSerious("XML abort...invalid CDATA section. pos=<%d>", Position(content));
            return nullptr;
        }
        const char* const end = XmlFindCdataEnd(content, m_end);
        OsXmlAtom& element = m_atoms[m_open[m_depth]];
        element.szData = Position(content);
        element.lData = static_cast<int32_t>(end - content);
        return end == m_end ? m_end : end + kXmlCdataEnd.size();
    }

    const char* ClosingTag(const char* name)
    {
        if (m_depth < 0) {
            OsLogSerious("XML abort...more closing tags than opens. pos=<%d>", Position(name));
            return nullptr;
        }
        OsXmlAtom& element = m_atoms[m_open[m_depth]];
        const char* const behind = name + element.lName;
        if (behind >= m_end || *behind != '>' || !XmlSame(name, m_text + element.szName, element.lName))
            return WrongClosingTag(name, element);

        if (element.lData == kXmlOpen)
            element.lData = Position(name - 2) - element.szData;
        --m_depth;
        return behind + 1;
    }

    const char* WrongClosingTag(const char* name, const OsXmlAtom& element) const
    {
        const char* const bracket = XmlFind<'>'>(name, m_end);
        if (bracket == name || bracket == m_end)
            OsLogSerious("XML abort...didn't find '>' in closing tag.  pos=<%d>", Position(name));
        else if (name + element.lName > m_end)
            OsLogSerious("XML abort...ran out of buffer.  pos=<%d>", Position(name));
        else
            OsLogSerious("XML abort...tags out of synch (closing doesn't match opening) %d %d %d %.64s", element.szName,
                         Position(name), Position(m_end), m_text);
        return nullptr;
    }

    const char* StartTag(const char* name)
    {
        if (++m_depth >= kXmlMaxDepth) {
            OsLogSerious("XML abort...exceeded max tag depth. pos=<%d>", Position(name));
            return nullptr;
        }
        const char* at = XmlFind<' ', '/', '>'>(name, m_end);
        if (at == name || at == m_end) {
            OsLogSerious("XML abort...can't find ' ' or '>' or '/>' in tag. pos=<%d>", Position(name));
            return nullptr;
        }
        const int32_t index = m_atoms.Count();
        if (!Add(m_atoms, OS_XML_TYPE_TAG, m_depth, name, at))
            return nullptr;

        if (*at == ' ' && !(at = Attributes(at + 1)))
            return nullptr;

        // Attributes may have moved the table.
        OsXmlAtom& stored = m_atoms[index];
        if (*at == '/') {
            // The character behind the slash is passed over unseen.
            const char* const behind = at + 2 < m_end ? at + 2 : m_end;
            stored.szData = Position(behind);
            stored.lData = 0;
            --m_depth;
            return behind;
        }
        stored.szData = Position(at + 1);
        stored.lData = kXmlOpen;
        m_open[m_depth] = index;
        return at + 1;
    }

    // Answers the '>' or '/' that ends the tag.
    const char* Attributes(const char* at)
    {
        for (;;) {
            while (*at == ' ' || *at == '\t' || *at == '\r' || *at == '\n')
                ++at;
            const char* const equals = XmlFind<'='>(at, m_end);
            if (equals == at || equals == m_end) {
                OsLogSerious("XML abort...can't find '=' in property. pos=<%d>", Position(equals));
                return nullptr;
            }
            if (equals[1] != '\'') {
                OsLogSerious("XML abort...can't find ' after '=' in property (spaces after = not allowed). pos=<%d>",
                             Position(equals + 1));
                return nullptr;
            }
            const char* const value = equals + 2;
            const char* const quote = XmlFind<'\''>(value, m_end);
            if (quote == value || quote == m_end) {
                OsLogSerious("XML abort...can't find closing ' in property data.  pos=<%d>", Position(quote));
                return nullptr;
            }
            OsXmlAtom* const attribute = Add(m_atoms, OS_XML_TYPE_PROPERTY, m_depth, at, equals);
            if (!attribute)
                return nullptr;
            attribute->szData = Position(value);
            attribute->lData = static_cast<int32_t>(quote - value);

            at = quote + 1;
            if (*at == '>' || *at == '/')
                return at;
            if (*at != ' ') {
                OsLogSerious("XML abort...expected closing bracket '>' or '/>'.  pos=<%d>", Position(at));
                return nullptr;
            }
            ++at;
        }
    }

    const char* const m_text;
    const char* const m_end;  // a NUL
    XmlAppender m_atoms;
    XmlAppender m_declarations;
    int32_t m_open[kXmlMaxDepth];
    int m_depth = -1;
    bool m_lowMemory = false;
};

}  // namespace

// At least by half, so that a large document isn't copied again and again.
bool OsXmlAtomTable::Grow(int32_t a_lIncrement)
{
    const int32_t wanted = lAllocated + (a_lIncrement > lAllocated / 2 ? a_lIncrement : lAllocated / 2);
    OsPtr<OsXmlAtom> larger(OsAlloc((static_cast<size_t>(wanted) + 1) * sizeof(OsXmlAtom)));
    if (!larger)
        return false;
    if (lInUse)
        memcpy(larger.get(), atoms.get(), lInUse * sizeof(OsXmlAtom));
    atoms = std::move(larger);
    lAllocated = wanted;
    return true;
}

void OsXmlAtomTable::End()
{
    if (lFormer > lInUse)
        memset(&atoms[lInUse], 0, (lFormer - lInUse) * sizeof(OsXmlAtom));
    lFormer = 0;
}

void OsXmlAtomTable::Clear()
{
    lFormer = std::max(lFormer, lInUse);
    lInUse = 0;
    End();
}

// Leading blanks are left out, so that offsets count from the first '<'.
bool COsXmlImpl::CopyText(const char* a_szDocument, size_t a_sizetLength)
{
    while (a_sizetLength && strchr("\t \r\n", *a_szDocument)) {
        ++a_szDocument;
        --a_sizetLength;
    }
    if (a_sizetLength > kXmlMaxText) {
        OsLogSerious("OsMemAlloc failed...");
        return false;
    }
    if (!m_text || a_sizetLength >= m_sizetTextCapacity) {
        const size_t capacity = a_sizetLength + m_lIncrement;
        // The former text goes last: the document may be a part of it.
        OsPtr<char> larger(OsAlloc(capacity + kXmlTextSlack));
        if (!larger) {
            OsLogSerious("OsMemAlloc failed...");
            return false;
        }
        memcpy(larger.get(), a_szDocument, a_sizetLength);
        m_text = std::move(larger);
        m_sizetTextCapacity = capacity;
    } else {
        memmove(m_text.get(), a_szDocument, a_sizetLength);
    }
    m_text[a_sizetLength] = 0;
    m_sizetText = a_sizetLength;
    return true;
}

EOSSTS COsXmlImpl::DocumentLoad(const char* a_szDocument, size_t a_sizetLength)
{
    m_blLoaded = false;
    m_lCurrentNode = 0;
    m_alNode[0] = 0;
    if (!a_szDocument || a_sizetLength < kXmlMinText) {
        if (a_szDocument)
            OsLogSerious("a_lDocumentLength is too small...");
        else
            OsLogSerious("a_szDocument is null...");
        Discard();
        return OS_STS_FAIL;
    }
    if (!CopyText(a_szDocument, strnlen(a_szDocument, a_sizetLength))) {
        Discard();
        return OS_STS_LOWMEMORY;
    }
    m_table.Begin();
    m_declarations.Begin();
    if (EOSSTS eossts = XmlParser(Text(), m_sizetText, m_lIncrement, m_table, m_declarations).Run();
        eossts != OS_STS_SUCCESS) {
        Discard();
        return eossts;
    }
    m_table.End();
    m_declarations.End();
    m_eState = OS_XML_DOCUMENTSTATE_LOADED;
    m_blLoaded = true;
    return OS_STS_SUCCESS;
}

// What a failed load leaves: no text and no node, whatever the state says.
void COsXmlImpl::Discard()
{
    m_blLoaded = false;
    m_table.Clear();
    m_declarations.Clear();
    m_text = OsPtr<char>();
    m_sizetTextCapacity = 0;
    m_sizetText = 0;
}

// The buffers stay for the next document.
void COsXmlImpl::DocumentFree()
{
    m_eState = OS_XML_DOCUMENTSTATE_FREE;
    m_blLoaded = false;
    m_lCurrentNode = 0;
    m_table.Clear();
    m_declarations.Clear();
    m_sizetText = 0;
    if (m_text)
        m_text[0] = 0;
}
