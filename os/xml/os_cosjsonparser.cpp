#define OS_UNIT "os_cosjson"

#include "os/xml/os_cosjsonparser.h"

#include <cctype>
#include <cstring>
#include <cwctype>
#include <string>

#include "os/core/os_habits.h"
#include "os/core/os_pin.h"

namespace {

constexpr int kJsonMaxDepth = 64;

constexpr bool JsonIsDigit(char c)
{
    return c >= '0' && c <= '9';
}

// The length of the whole UTF-8 sequence at the start of the text, 0 when it is none.
size_t JsonSequence(std::string_view text)
{
    const unsigned char lead = text.empty() ? 0 : text[0];
    const size_t length = lead < 0x80 ? 1 : lead < 0xC0 ? 0 : lead < 0xE0 ? 2 : lead < 0xF0 ? 3 : lead < 0xF8 ? 4 : 0;
    if (length > text.size())
        return 0;
    for (size_t i = 1; i < length; ++i)
        if ((text[i] & 0xC0) != 0x80)
            return 0;
    return length;
}

// Of a bare name. Letters of every script count as far as the locale knows them.
size_t JsonNameCharacter(std::string_view text)
{
    const size_t length = JsonSequence(text);
    if (length == 1)
        return isalnum(static_cast<unsigned char>(text[0])) || text[0] == '_' || text[0] == '$';
    if (length == 0)
        return 0;
    wint_t character = static_cast<unsigned char>(text[0]) & (0xFF >> (length + 1));
    for (size_t i = 1; i < length; ++i)
        character = character << 6 | (text[i] & 0x3F);
    return iswalnum(character) ? length : 0;
}

}  // namespace

size_t JsonCharacters(std::string_view text)
{
    size_t count = 0;
    for (const char c : text)
        count += (c & 0xC0) != 0x80;
    return count;
}

uint32_t JsonParser::Add()
{
    m_nodes.push_back({});
    return static_cast<uint32_t>(m_nodes.size() - 1);
}

void JsonParser::SkipBlanks()
{
    while (Here() == ' ' || (Here() >= '\t' && Here() <= '\r'))
        ++m_at;
}

bool JsonParser::Run()
{
    const bool whole = Document();
    if (!whole && !m_text.empty())
        OsLogError("%s", OsBeginWithoutPin(m_text).c_str());
    return whole;
}

bool JsonParser::Document()
{
    if (m_text.empty()) {
        OsLogError("json>>> Deserialize: null argument...");
        return false;
    }
    SkipBlanks();
    if (AtEnd()) {
        OsLogError("json>>> Deserialize: we ran out of data...");
        return false;
    }
    const bool isObject = Here() == '{';
    if (!isObject && Here() != '[') {
        OsLogError("json>>> Deserialize: bad token...");
        return false;
    }
    if (!Container(Add(), 1)) {
        OsLogError("json>>> Deserialize: %s failed...", isObject ? "ParseObject" : "ParseArray");
        return false;
    }
    SkipBlanks();
    if (!AtEnd()) {
        OsLogError("json>>> Deserialize: found trailing cruft...");
        return false;
    }
    return true;
}

// An object or an array; the bracket is the next character.
bool JsonParser::Container(uint32_t node, int depth)
{
    const bool isObject = Here() == '{';
    const char* const who = isObject ? "ParseObject" : "ParseArray";
    if (depth > kJsonMaxDepth) {
        OsLogError("json>>> %s: nested too deep...", who);
        return false;
    }
    const char closing = isObject ? '}' : ']';
    m_nodes[node].type = isObject ? PROPERTYTYPE_OBJECT : PROPERTYTYPE_ARRAY;
    m_nodes[node].valueStart = static_cast<uint32_t>(m_at++);

    SkipBlanks();
    for (uint32_t last = 0; last || Here() != closing;) {
        if (AtEnd()) {
            OsLogError("json>>> %s: we ran out of data...", who);
            return false;
        }
        const uint32_t item = Add();
        (last ? m_nodes[last].next : m_nodes[node].child) = item;
        last = item;
        if (isObject && !Name(item))
            return false;
        if (!Value(item, depth)) {
            OsLogError("json>>> %s: ParseValue failed...", who);
            return false;
        }
        SkipBlanks();
        if (Here() == closing)
            break;
        if (Here() != ',') {
            if (AtEnd())
                OsLogError("json>>> %s: we ran out of data...", who);
            else
                OsLogError("json>>> %s: expected a closing %s...", who, isObject ? "curly" : "square bracket");
            return false;
        }
        ++m_at;
        SkipBlanks();
    }
    ++m_at;
    m_nodes[node].valueLength = static_cast<uint32_t>(m_at - m_nodes[node].valueStart);
    return true;
}

// A member's name and the colon behind it.
bool JsonParser::Name(uint32_t node)
{
    const size_t start = m_at;
    if (Here() == '"' || Here() == '\'' || Here() == '\\') {
        if (!String()) {
            OsLogError("json>>> ParseObject: ParseString failed...");
            return false;
        }
    } else {
        while (const size_t length = JsonNameCharacter(m_text.substr(m_at)))
            m_at += length;
        if (m_at == start) {
            OsLogError("json>>> ParseString: expected a valid property name...");
            OsLogError("json>>> ParseObject: ParseString failed...");
            return false;
        }
    }
    m_nodes[node].nameStart = static_cast<uint32_t>(start);
    m_nodes[node].nameLength = static_cast<uint32_t>(m_at - start);
    SkipBlanks();
    if (Here() != ':') {
        OsLogError("json>>> ParseObject: expected a colon...");
        return false;
    }
    ++m_at;
    SkipBlanks();
    return true;
}

bool JsonParser::Value(uint32_t node, int depth)
{
    const size_t start = m_at;
    EPROPERTYTYPE type = PROPERTYTYPE_NONE;
    bool valid = false;
    switch (Here()) {
    case '{':
    case '[': return Container(node, depth + 1);
    case '"':
    case '\'':
    case '\\':
        type = PROPERTYTYPE_STRING;
        valid = String();
        break;
    case 't':
        type = PROPERTYTYPE_BOOLEAN;
        valid = Literal("true");
        break;
    case 'f':
        type = PROPERTYTYPE_BOOLEAN;
        valid = Literal("false");
        break;
    case 'n':
        type = PROPERTYTYPE_NULL;
        valid = Literal("null");
        break;
    default:
        if (Here() != '-' && !JsonIsDigit(Here())) {
            OsLogError("json>>> ParseValue: unexpected token at (%d)...<%c>", static_cast<int>(Position()), Here());
            return false;
        }
        type = PROPERTYTYPE_NUMBER;
        valid = Number();
        break;
    }
    m_nodes[node].type = type;
    m_nodes[node].valueStart = static_cast<uint32_t>(start);
    m_nodes[node].valueLength = static_cast<uint32_t>(m_at - start);
    return valid;
}

// The closing delimiter is the same as the opening one: a quote, or a backslash with a quote.
bool JsonParser::String()
{
    const bool embedded = Here() == '\\';
    if (embedded && Next() != '"' && Next() != '\'') {
        OsLogError("json>>> ParseString: expected an opening quote...");
        return false;
    }
    const char quote = embedded ? Next() : Here();
    m_at += embedded ? 2 : 1;
    for (;;) {
        // Most characters need no second look.
        while (Here() >= ' ' && Here() < 0x7F && Here() != '"' && Here() != '\'' && Here() != '\\')
            ++m_at;
        const unsigned char c = Here();
        const size_t length = AtEnd() ? 0 : JsonSequence(m_text.substr(m_at, 4));
        if (!length) {
            OsLogError("json>>> ParseString: expected a closing quote or something...");
            return false;
        }
        if (c < ' ' || c == 0x7F) {
            OsLogError("json>>> ParseString: detected a control character...");
            return false;
        }
        if (embedded ? c == '\\' && Next() == quote : c == quote) {
            m_at += embedded ? 2 : 1;
            return true;
        }
        if (c != '\\')
            m_at += length;
        else if (!Escape())
            return false;
    }
}

bool JsonParser::Escape()
{
    static constexpr const char* kNoDigit[] = {"Xxxx", "xXxx", "xxXx", "xxxX"};
    ++m_at;
    if (Here() != 'u') {
        if (AtEnd() || !strchr("\"/\\bfnrt", Here())) {
            OsLogError("json>>> ParseString: bad escape character at (%d)...<%c>", static_cast<int>(Position()), Here());
            return false;
        }
        ++m_at;
        return true;
    }
    ++m_at;
    for (const char* const fault : kNoDigit) {
        if (!isxdigit(static_cast<unsigned char>(Here()))) {
            OsLogError("json>>> ParseString: it ain't a \\u%s", fault);
            return false;
        }
        ++m_at;
    }
    return true;
}

// A number is followed by a blank, a comma or a closing bracket.
bool JsonParser::Number()
{
    const auto digits = [this] {
        const size_t start = m_at;
        while (JsonIsDigit(Here()))
            ++m_at;
        return m_at > start;
    };
    const auto fail = [](const char* reason) {
        OsLogError("json>>> ParseNumber: %s", reason);
        return false;
    };

    if (Here() == '-')
        ++m_at;
    if (Here() == '.')
        return fail("bad decimal point...");
    if (Here() == 'e' || Here() == 'E')
        return fail("bad exponent...");
    if (Here() == '0' && Next() == '0')
        return fail("found a leading zero...");
    if (Here() == '0' && JsonIsDigit(Next()))
        return false;
    if (!digits())
        return fail("problem with how minus is being used...");
    if (Here() == '.') {
        ++m_at;
        if (!digits() && (Here() == 'e' || Here() == 'E'))
            return fail("bad exponent...");
    }
    if (Here() == '.')
        return fail("bad decimal point...");
    if (Here() == 'e' || Here() == 'E') {
        ++m_at;
        if (Here() == '+' || Here() == '-')
            ++m_at;
        if (!digits() || Here() == 'e' || Here() == 'E')
            return fail("bad exponent...");
    }
    if (AtEnd())
        return false;
    if (Here() == '-')
        return fail("problem with how minus is being used...");
    if (!strchr("\t\n\r ,]}", Here()))
        return fail("not a valid token in a number...");
    return true;
}

// The message shows the first wrong letter in capitals.
bool JsonParser::Literal(std::string_view word)
{
    for (size_t i = 0; i < word.size(); ++i, ++m_at) {
        if (Here() == word[i])
            continue;
        std::string shown(word);
        shown[i] = static_cast<char>(toupper(shown[i]));
        OsLogError("json>>> ParseValue: it ain't %s...", shown.c_str());
        return false;
    }
    return true;
}
