// Turns two source documents, the lookup and the labels, into a compact form that is written out
// as .brant files. The templates name the elements of a source and, in their enter and exit
// attributes, the CDez callbacks that belong to them; CompileSource is given the template. The
// callbacks append short one-letter elements to m_form, count what they meet and check that an
// item is complete. The exit callback of a root runs last and deals with the head, since counts
// and sizes are final by then. The form and the counters are members that the callbacks share, so
// the result depends on the order of the document.
#define OS_UNIT "drv_dbcentry"
// lookup.dez and labels.dez: the keywords of capabilities and values, and every text that the driver shows.

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "db/compiler/drv_dbcentry.h"
#include "os/core/os_habits.h"

namespace {

// The tags db and lx occur at several levels with different callbacks: directly under item they
// describe the capability, inside en they describe one of its values, and an lx under tw is a
// further keyword.
constexpr char kDezLookupTemplate[] =
    "<lookup_dez enter='this.EnterLookup' exit='this.ExitLookup'>"
    "<item enter='this.EnterLookupItem' exit='this.ExitLookupItem'>"
    "<db><id enter='this.EnterDbId'/></db>"
    "<lx><id enter='this.EnterLexiconId'/></lx>"
    "<tw><grp enter='this.EnterTwainGroup'/><lx enter='this.EnterTwainLexicon'/></tw>"
    "<en enter='this.EnterEnum' exit='this.ExitEnum'>"
    "<db enter='this.EnterDbIdEnum'/>"
    "<lx enter='this.EnterLexiconIdEnum'/>"
    "</en>"
    "</item>"
    "</lookup_dez>";

// Handed to CompileSource together with the root name "labels"; CompileLookup passes null for
// both.
constexpr char kDezLabelsMerge[] = "<labels><item enter='this.MergeLanguageEnterItem'/></labels>";

// The user value is the letter of the language's element in the form.
constexpr char kDezLabelsTemplate[] =
    "<labels enter='this.EnterLabelLabels' exit='this.ExitLabelLabels'>"
    "<item exit='this.ExitLabelItem'>"
    "<label enter='this.EnterLabelLabel'/>"
    "<comment enter='this.EnterLabelComment'/>"
    "<en_usa enter='this.EnterLabelText' user='0x63'/>"
    "<ar_arb enter='this.EnterLabelText' user='0x64'/>"
    "<ch_chn enter='this.EnterLabelText' user='0x65'/>"
    "<ch_twn enter='this.EnterLabelText' user='0x66'/>"
    "<cs_cze enter='this.EnterLabelText' user='0x67'/>"
    "<de_deu enter='this.EnterLabelText' user='0x68'/>"
    "<el_grc enter='this.EnterLabelText' user='0x69'/>"
    "<es_esp enter='this.EnterLabelText' user='0x6a'/>"
    "<fr_fra enter='this.EnterLabelText' user='0x6b'/>"
    "<hu_hun enter='this.EnterLabelText' user='0x6c'/>"
    "<it_ita enter='this.EnterLabelText' user='0x6d'/>"
    "<jp_jpn enter='this.EnterLabelText' user='0x6e'/>"
    "<ko_kor enter='this.EnterLabelText' user='0x6f'/>"
    "<nl_nld enter='this.EnterLabelText' user='0x70'/>"
    "<pl_pol enter='this.EnterLabelText' user='0x71'/>"
    "<pt_bra enter='this.EnterLabelText' user='0x72'/>"
    "<ro_rom enter='this.EnterLabelText' user='0x73'/>"
    "<ru_rus enter='this.EnterLabelText' user='0x74'/>"
    "<tr_tur enter='this.EnterLabelText' user='0x75'/>"
    "</item>"
    "</labels>";
// The slot of a language is its letter minus this one: en_usa has 0x63, which is 'c' and gives
// slot 0, and tr_tur has 0x75, 'u', which gives 18. A new language must continue the letters
// without a gap, because EnterLabelText accepts the slots only in sequence.
constexpr char kDezFirstLanguage = 'c';

// One bit for each element that an item must have. A missing group leaves 15 - 8 = 7, which is the
// number that ExitLookupItem logs. The list of values has no bit, so an item may do without it.
enum DezField { kDezSymbol = 1, kDezKeyword = 2, kDezDriverKeyword = 4, kDezGroup = 8, kDezAllFields = 15 };

// "@n", "@r" and "@t" stand for line feed, carriage return and tab; any other "@" vanishes.
std::string DezUnescape(std::string_view text)
{
    std::string plain;
    bool escaped = false;
    for (const char c : text) {
        if (c != '@')
            plain += !escaped ? c : c == 'n' ? '\n' : c == 'r' ? '\r' : c == 't' ? '\t' : c;
        // A second "@" in a row keeps the flag set, so "@@n" also ends as a single line feed and
        // no "@" reaches the result.
        escaped = c == '@';
    }
    return plain;
}

}  // namespace

// The form is written only after a successful compile, so a rejected source does not get as far as
// WriteForm.
EOSSTS CDez::CompileLookup()
{
    const EOSSTS status = CompileSource("lookup.dez", nullptr, nullptr, kDezLookupTemplate);
    return status != OS_STS_SUCCESS ? status : WriteForm("lookup.brant");
}

EOSSTS CDez::EnterLookup(OsXmlCallback*)
{
    m_records = m_values = 0;
    return OS_STS_SUCCESS;
}

// The closing tag is appended before PutRoot is called, and by then m_records and m_values have
// their final values.
EOSSTS CDez::ExitLookup(OsXmlCallback*)
{
    m_form += "</lookup>";
    PutRoot("lookup");
    return OS_STS_SUCCESS;
}

// These three belong to a single item. Without the reset, an element of the previous item would
// hide its absence in this one.
EOSSTS CDez::EnterLookupItem(OsXmlCallback*)
{
    m_fields = m_symbolcount = m_keywordcount = 0;
    return OS_STS_SUCCESS;
}

// Checks what the callbacks of the item have gathered. Values are compared by number alone: three
// db and two lx elements fail, while an item without values has 0 and 0 and passes.
EOSSTS CDez::ExitLookupItem(OsXmlCallback*)
{
    if (m_fields != kDezAllFields) {
        OsLogSerious("Missing field...0x%0x", m_fields);
        return OS_STS_FAIL;
    }
    if (m_symbolcount != m_keywordcount) {
        OsLogSerious("Mismatch of db/lx fields in enum...%d %d", m_symbolcount, m_keywordcount);
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

// An empty id rejects the source, but an id that the headers do not know is merely printed. It
// still gets an empty b element, so the record keeps its shape.
EOSSTS CDez::EnterDbId(OsXmlCallback* callback)
{
    if (!*callback->szContent) {
        OsLogSerious("Every item must have an EDBID value...");
        return OS_STS_FAIL;
    }
    m_fields |= kDezSymbol;
    ++m_records;
    Append("a", callback->szContent);
    if (const Symbol* const symbol = Find(callback->szContent)) {
        Append("b", symbol->value);
    } else {
        std::printf("\r\nUnrecognized edbid: <%s>", callback->szContent);
        Append("b", "");
    }
    return OS_STS_SUCCESS;
}

// The bit says that the element was there, not that it held text: an empty keyword is accepted.
EOSSTS CDez::EnterLexiconId(OsXmlCallback* callback)
{
    m_fields |= kDezKeyword;
    Append("c", callback->szContent);
    return OS_STS_SUCCESS;
}

// Follows the pattern of EnterDbId: an empty group fails, an unknown one is printed and leaves k
// empty.
EOSSTS CDez::EnterTwainGroup(OsXmlCallback* callback)
{
    if (!*callback->szContent) {
        OsLogSerious("Item must have a group...");
        return OS_STS_FAIL;
    }
    m_fields |= kDezGroup;
    if (const Symbol* const symbol = Find(callback->szContent)) {
        Append("k", symbol->value);
    } else {
        std::printf("\r\nUnrecognized TWAIN conversion: %s", callback->szContent);
        Append("k", "");
    }
    return OS_STS_SUCCESS;
}

// The letter l is used again by EnterDbIdEnum for the symbol of a value. What tells the two apart
// is the Z element around the values.
EOSSTS CDez::EnterTwainLexicon(OsXmlCallback* callback)
{
    m_fields |= kDezDriverKeyword;
    Append("l", callback->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::EnterEnum(OsXmlCallback*)
{
    m_form += "<Z>";
    return OS_STS_SUCCESS;
}

EOSSTS CDez::ExitEnum(OsXmlCallback*)
{
    m_form += "</Z>";
    return OS_STS_SUCCESS;
}

// Raises two counts of different span: m_symbolcount is compared at the end of the item, m_values
// runs on through the whole document.
EOSSTS CDez::EnterDbIdEnum(OsXmlCallback* callback)
{
    ++m_symbolcount;
    ++m_values;
    Append("l", callback->szContent);
    if (const Symbol* const symbol = Find(callback->szContent)) {
        Append("m", symbol->value);
    } else {
        std::printf("\r\nUnrecognized edbid enumeration: %s", callback->szContent);
        Append("m", "");
    }
    return OS_STS_SUCCESS;
}

// Counted apart from the symbols, so that ExitLookupItem can notice a value that has lost its
// keyword.
EOSSTS CDez::EnterLexiconIdEnum(OsXmlCallback* callback)
{
    ++m_keywordcount;
    Append("n", callback->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS CDez::CompileLanguage()
{
    const EOSSTS status = CompileSource("labels.dez", kDezLabelsMerge, "labels", kDezLabelsTemplate);
    return status != OS_STS_SUCCESS ? status : WriteForm("labels.brant");
}

// The record count starts at 1, not at 0 as in EnterLookup, so three labels are stated as
// records='000004'. Clearing m_texts also forgets the languages, which get their slots again as
// they are met.
EOSSTS CDez::EnterLabelLabels(OsXmlCallback*)
{
    m_records = 1;
    m_keybytes = 0;
    m_texts.clear();
    return OS_STS_SUCCESS;
}

// Begins a label: the key counts with its length plus one, so "abc" adds 4 bytes, and the next
// text has to be that of slot 0. The copy in m_label serves the message in ExitLabelItem.
EOSSTS CDez::EnterLabelLabel(OsXmlCallback* callback)
{
    ++m_records;
    m_label = callback->szContent;
    m_keybytes += m_label.size() + 1;
    m_expected = 0;
    Append("a", callback->szContent);
    return OS_STS_SUCCESS;
}

// The comment of a label is accepted in the source but adds nothing to the form.
EOSSTS CDez::EnterLabelComment(OsXmlCallback*)
{
    return OS_STS_SUCCESS;
}

// Adds one translation and its share of the language totals. The languages of a label must follow
// one another without a gap: ch_chn has slot 'e' - 'c' = 2 and passes only when en_usa and ar_arb
// have come before it.
EOSSTS CDez::EnterLabelText(OsXmlCallback* callback)
{
    // The user pointer carries a plain number, not an address. With the zero behind it the letter
    // serves as the element name.
    const char letter[] = {static_cast<char>(reinterpret_cast<uintptr_t>(callback->pvUser)), '\0'};
    // A letter before 'c' would give a negative difference, which becomes huge as size_t and so
    // fails the comparison below.
    const size_t slot = static_cast<size_t>(letter[0] - kDezFirstLanguage);
    if (slot != m_expected) {
        std::printf("Labels for a language are not in the proper order <%s at %zu>...\r\n", callback->szTag, m_expected);
        OsLogSerious("Labels for a language are not in the proper order <%s at %zu>...", callback->szTag, m_expected);
        return OS_STS_FAIL;
    }
    const std::string text = DezUnescape(callback->szContent);
    // Texts with markup characters are wrapped in CDATA, as they would otherwise be read as tags
    // or entities in the form.
    const bool markup = std::strpbrk(callback->szContent, "<>&") != nullptr;
    Append(letter, markup ? ("<![CDATA[" + text + "]]>").c_str() : text.c_str());

    // The slot equals m_expected here, so the table grows by one entry at most and leaves no
    // unnamed slot between.
    if (m_texts.size() <= slot)
        m_texts.resize(slot + 1);
    m_texts[slot].name = callback->szTag;
    // Counts the unescaped text plus one, without the CDATA wrapping: "a@nb" becomes three
    // characters and adds 4.
    m_texts[slot].bytes += text.size() + 1;
    ++m_texts[slot].count;
    m_expected = slot + 1;
    return OS_STS_SUCCESS;
}

// A label that lacks a language is reported, yet the compile goes on. The counts run over the
// whole document, so a language that falls behind causes the message at later labels too; the
// first label named is the one to look at.
EOSSTS CDez::ExitLabelItem(OsXmlCallback*)
{
    // With no language met so far the range is empty and the lambda is not called, so m_texts[0]
    // is not touched.
    const bool differ = std::any_of(m_texts.begin(), m_texts.end(),
                                    [this](const Language& language) { return language.count != m_texts[0].count; });
    if (differ) {
        std::printf("Wrong number of languages at label <%s>...\r\n", m_label.c_str());
        OsLogSerious("Wrong number of languages at label <%s>...", m_label.c_str());
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDez::ExitLabelLabels(OsXmlCallback*)
{
    m_form += "</labels>";
    // The root and an index of the languages come first; the stated length counts only the labels.
    char text[128];
    // The size must be taken before the head is inserted below, or it would include the head.
    std::snprintf(text, sizeof(text), "<labels bytes='%06zx' records='%06x'><a>bytes=%06zx,0</a>", m_form.size(),
                  static_cast<unsigned>(m_records), m_keybytes);
    std::string head = text;
    // The index number is the slot plus one, since 0 stands for the keys in the head: 12 bytes of
    // en_usa give <en_usa>bytes=00000c,1</en_usa>.
    for (size_t slot = 0; slot < m_texts.size(); ++slot) {
        const Language& language = m_texts[slot];
        std::snprintf(text, sizeof(text), ">bytes=%06zx,%zx</", language.bytes, slot + 1);
        head.append("<").append(language.name).append(text).append(language.name).append(">");
    }
    m_form.insert(0, head + "<endlangs></endlangs>");
    return OS_STS_SUCCESS;
}
