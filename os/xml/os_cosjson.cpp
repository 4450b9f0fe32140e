#define OS_UNIT "os_cosjson"

#include "os/xml/os_cosjson.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <cwchar>
#include <string>
#include <string_view>
#include <vector>

#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/xml/os_cosjsonparser.h"

namespace {

constexpr size_t kJsonMaxKey = 511;
constexpr int kJsonMaxKeyParts = 31;
constexpr size_t kJsonEditSize = 65536;   // characters
constexpr size_t kJsonDumpValue = 65536;  // bytes
constexpr int kJsonIndent = 4;
constexpr size_t kJsonMaxTagName = 511;
constexpr size_t kJsonTagName = 509;
constexpr std::string_view kJsonArrayMark = "[].";

// A text without its delimiters: one character at each side, or a backslash with a quote; a bare name has none.
std::string_view JsonUnquote(std::string_view text)
{
    const size_t delimiter = text.empty() ? 0 : text[0] == '\\' ? 2 : text[0] == '"' || text[0] == '\'' ? 1 : 0;
    return text.substr(delimiter, text.size() - 2 * delimiter);
}

}  // namespace

class COsJsonImpl {
public:
    bool Load(const char* a_szJson, uint32_t* a_pu32ErrorPosition, bool a_blBuildEditList)
    {
        Unload();
        m_blEdit = a_blBuildEditList;
        if (!a_szJson)
            return true;
        try {
            m_text = a_szJson;
            JsonParser parser(m_text, m_nodes);
            if (parser.Run())
                return true;
            if (a_pu32ErrorPosition)
                *a_pu32ErrorPosition = parser.Position();
            OsLogDebug("json>>> Load: Deserialize failed...");
        } catch (const std::bad_alloc&) {
            OsLogError("json>>> Load: OsMemAlloc failed...");
        }
        Unload();
        return false;
    }

    bool Get(std::string_view a_key, char* a_szValue, uint32_t a_u32Value, EPROPERTYTYPE* a_pepropertytype,
             bool a_blLogNotFound, uint32_t* a_pu32Length)
    {
        if (m_nodes.empty()) {
            OsLogError("json>>> Get: empty JSON string...");
            return false;
        }
        const JsonNode* const node = a_key.empty() ? &m_nodes[0] : Find(m_nodes[0], a_key);
        if (!node) {
            if (a_blLogNotFound)
                OsLogError("json>>> Get: key not found...%.*s", static_cast<int>(a_key.size()), a_key.data());
            return false;
        }
        const std::string_view value = a_key.empty() ? std::string_view(m_text) : Value(*node);
        if (a_pepropertytype)
            *a_pepropertytype = node->type;
        if (a_pu32Length)
            *a_pu32Length = static_cast<uint32_t>(value.size());
        if (!a_szValue || !a_u32Value)
            return true;
        if (value.size() >= a_u32Value) {
            OsLogError("json>>> GetValue: buffer is too small...");
            return false;
        }
        value.copy(a_szValue, value.size());
        a_szValue[value.size()] = 0;
        return true;
    }

    uint32_t FindKey(std::string_view a_key, uint32_t a_u32Start, uint32_t a_u32Count)
    {
        if (m_nodes.empty()) {
            OsLogError("json>>> FindKey: empty JSON string...");
            return OS_JSON_NOTFOUND;
        }
        const size_t mark = a_key.find(kJsonArrayMark);
        if (mark == a_key.npos)
            return OS_JSON_NOTFOUND;
        const JsonNode* const array = mark ? Find(m_nodes[0], a_key.substr(0, mark)) : &m_nodes[0];
        const std::string_view member = a_key.substr(mark + kJsonArrayMark.size());
        if (!array || array->type != PROPERTYTYPE_ARRAY)
            return OS_JSON_NOTFOUND;

        const uint64_t end = a_u32Count ? uint64_t{a_u32Start} + a_u32Count : OS_JSON_NOTFOUND;
        uint32_t index = 0;
        for (const JsonNode* element = Node(array->child); element && index < end; element = Node(element->next), ++index) {
            if (index < a_u32Start)
                continue;
            if (element->type != PROPERTYTYPE_OBJECT)
                break;
            if (Find(*element, member))
                return index;
        }
        return OS_JSON_NOTFOUND;
    }

    bool GetXml(char** a_pszXml, std::string_view a_root, std::string_view a_element, bool a_blStripTypes,
                EOSJSONESCAPEMODE a_eosjsonescapemode)
    {
        if (m_nodes.empty())
            return false;
        std::string out;
        out.reserve(4 * m_text.size());
        const XmlForm form = {a_element, a_blStripTypes, a_eosjsonescapemode};
        if (!WriteXml(out, m_nodes[0], a_root, form))
            return false;
        char* const xml = static_cast<char*>(OsAlloc(out.size() + 1));
        if (!xml)
            return false;
        out.copy(xml, out.size());
        *a_pszXml = xml;
        return true;
    }

    bool EditMakeString(wchar_t** a_pszJson)
    {
        if (!m_blEdit)
            return false;
        std::string out;
        if (!m_nodes.empty()) {
            WriteEdit(out, m_nodes[0], 0);
            RemoveLastComma(out);
        }
        OsPtr<wchar_t> created;
        if (!*a_pszJson) {
            created = OsPtr<wchar_t>(OsAlloc(kJsonEditSize * sizeof(wchar_t)));
            if (!created)
                return false;
        }
        wchar_t* const text = *a_pszJson ? *a_pszJson : created.get();
        const size_t used = wcslen(text);
        if (used + JsonCharacters(out) >= kJsonEditSize) {
            OsLogError("buffer overflow...%d", static_cast<int>(out.size()));
            return false;
        }
        COsLocale::CopyUnicodeFromUtf8(text + used, kJsonEditSize - used, out.c_str());
        if (created)
            *a_pszJson = created.release();
        return true;
    }

    void EditClear() { m_blEdit = false; }

    void Dump(bool a_blStdout)
    {
        if (!m_nodes.empty())
            DumpNode(m_nodes[0], 0, 0, a_blStdout);
    }

private:
    struct XmlForm {
        std::string_view element;
        bool strip;
        EOSJSONESCAPEMODE escape;
    };

    void Unload()
    {
        m_nodes.clear();
        m_text.clear();
        m_blEdit = false;
    }

    const JsonNode* Node(uint32_t index) const { return index ? &m_nodes[index] : nullptr; }
    std::string_view Written(const JsonNode& node) const
    {
        return std::string_view(m_text).substr(node.valueStart, node.valueLength);
    }
    std::string_view WrittenName(const JsonNode& node) const
    {
        return std::string_view(m_text).substr(node.nameStart, node.nameLength);
    }
    std::string_view Value(const JsonNode& node) const
    {
        return node.type == PROPERTYTYPE_STRING ? JsonUnquote(Written(node)) : Written(node);
    }

    // Follows a key path from the members of an object, or from a root array itself.
    const JsonNode* Find(const JsonNode& from, std::string_view key) const
    {
        if (key.size() > kJsonMaxKey || std::count(key.begin(), key.end(), '.') >= kJsonMaxKeyParts) {
            OsLogError("json>>> Get: key goes too deep...");
            return nullptr;
        }
        const JsonNode* candidates = from.type == PROPERTYTYPE_OBJECT ? Node(from.child) : &from;
        for (;;) {
            const size_t dot = key.find('.');
            const std::string_view part = key.substr(0, dot);
            const size_t bracket = part.find('[');
            const std::string_view name = part.substr(0, bracket);
            const JsonNode* node = candidates;
            while (node && JsonUnquote(WrittenName(*node)) != name)
                node = Node(node->next);
            if (node && bracket != part.npos)
                node = Element(*node, part.substr(bracket));
            if (!node || dot == key.npos)
                return node;
            if (node->type != PROPERTYTYPE_OBJECT)
                return nullptr;
            candidates = Node(node->child);
            key.remove_prefix(dot + 1);
        }
    }

    // The index is written as "[n]".
    const JsonNode* Element(const JsonNode& array, std::string_view index) const
    {
        if (array.type != PROPERTYTYPE_ARRAY || index.size() < 3 || index.back() != ']')
            return nullptr;
        uint32_t count = 0;
        const char* const end = &index.back();
        const auto [stop, error] = std::from_chars(index.data() + 1, end, count);
        if (error != std::errc() || stop != end)
            return nullptr;
        const JsonNode* element = Node(array.child);
        while (element && count--)
            element = Node(element->next);
        return element;
    }

    bool WriteXml(std::string& out, const JsonNode& node, std::string_view given, const XmlForm& form) const
    {
        std::string tag(given);
        if (const std::string_view name = JsonUnquote(WrittenName(node)); node.nameLength) {
            if (name.size() > kJsonMaxTagName)
                return false;
            if (!form.strip)
                tag.append(1, "?aosbnu"[node.type]).append(":");
            tag += name.substr(0, kJsonTagName);
        } else if (tag.empty()) {
            tag = node.type == PROPERTYTYPE_ARRAY    ? "a"
                  : node.type != PROPERTYTYPE_OBJECT ? "z"
                  : form.element.empty()             ? "o"
                                                     : form.element;
        }
        out.append("<").append(tag).append(">");
        if (!node.child)
            WriteXmlValue(out, node, form.escape);
        for (const JsonNode* child = Node(node.child); child; child = Node(child->next))
            if (!WriteXml(out, *child, {}, form))
                return false;
        out.append("</").append(tag).append(">");
        return true;
    }

    void WriteXmlValue(std::string& out, const JsonNode& node, EOSJSONESCAPEMODE escape) const
    {
        const std::string_view value = Value(node);
        if (node.type != PROPERTYTYPE_STRING || escape == OS_JSONESCAPEMODE_NONE ||
            value.find_first_of("<>&") == value.npos) {
            out += value;
            return;
        }
        // A text that would end its own CDATA section is escaped in any case.
        if (escape != OS_JSONESCAPEMODE_ENTITIES && value.find("]]>") == value.npos) {
            out.append("<![CDATA[").append(value).append("]]>");
            return;
        }
        for (const char c : value) {
            switch (c) {
            case '<': out += "&lt;"; break;
            case '>': out += "&gt;"; break;
            case '&': out += "&amp;"; break;
            default: out += c; break;
            }
        }
    }

    void WriteEdit(std::string& out, const JsonNode& node, int depth) const
    {
        out.append(depth * kJsonIndent, ' ');
        if (node.nameLength)
            out.append(WrittenName(node)).append(": ");
        if (node.type != PROPERTYTYPE_ARRAY && node.type != PROPERTYTYPE_OBJECT) {
            out.append(Written(node)).append(",\n");
            return;
        }
        const bool isArray = node.type == PROPERTYTYPE_ARRAY;
        out += isArray ? "[\n" : "{\n";
        for (const JsonNode* child = Node(node.child); child; child = Node(child->next))
            WriteEdit(out, *child, depth + 1);
        RemoveLastComma(out);
        out.append(depth * kJsonIndent, ' ').append(isArray ? "],\n" : "},\n");
    }

    static void RemoveLastComma(std::string& out)
    {
        if (out.ends_with(",\n"))
            out.erase(out.size() - 2, 1);
    }

    bool DumpNode(const JsonNode& node, int index, int depth, bool toStdout) const
    {
        std::string line(std::min(depth * kJsonIndent, 80), ' ');
        if (depth == 0)
            line += "root";
        else if (node.nameLength)
            line += JsonUnquote(WrittenName(node));
        else
            line += std::to_string(index);
        line += ": ";
        const std::string_view value = Value(node);
        if (value.size() >= kJsonDumpValue) {
            OsLogError("json>>> Dump: error>>> %d", depth);
            if (toStdout)
                printf("\r\nerror>>> %d\r\n", depth);
            return false;
        }
        for (const char c : value)
            if (c == '\n')
                line += '$';
            else if (static_cast<unsigned char>(c) >= ' ' && c != 0x7F)
                line += c;
        OsLogError("%s\r\n", line.c_str());
        if (toStdout)
            printf("%s\r\n", line.c_str());

        int position = 0;
        for (const JsonNode* child = Node(node.child); child; child = Node(child->next))
            if (!DumpNode(*child, position++, depth + 1, toStdout))
                return false;
        return true;
    }

    std::string m_text;
    std::vector<JsonNode> m_nodes;  // the root first; empty without a document
    bool m_blEdit = false;          // the edit list exists: it always equals the tree
};

#define JSON_FORWARD(...)                 \
    do {                                  \
        if (!m_posjsonimpl) {             \
            OsLogSerious("null impl..."); \
            return __VA_ARGS__;           \
        }                                 \
    } while (0)

COsJson::COsJson() : m_posjsonimpl(OsNew<COsJsonImpl>())
{
    if (!m_posjsonimpl)
        OsLogSerious("OsMemNew failed...");
}

COsJson::~COsJson()
{
    OsDelete(m_posjsonimpl);
}

bool COsJson::Load(const char* a_szJson, uint32_t* a_pu32ErrorPosition, bool a_blBuildEditList)
{
    JSON_FORWARD(false);
    return m_posjsonimpl->Load(a_szJson, a_pu32ErrorPosition, a_blBuildEditList);
}

bool COsJson::Get(const char* a_szKey, char* a_szValue, uint32_t a_u32Value, EPROPERTYTYPE* a_pepropertytype,
                  bool a_blLogNotFound, uint32_t* a_pu32Length)
{
    if (a_szValue && a_u32Value)
        *a_szValue = 0;
    JSON_FORWARD(false);
    if (!a_szKey) {
        OsLogError("json>>> Get: null argument...");
        return false;
    }
    return m_posjsonimpl->Get(a_szKey, a_szValue, a_u32Value, a_pepropertytype, a_blLogNotFound, a_pu32Length);
}

uint32_t COsJson::FindKey(const char* a_szKey, uint32_t a_u32Start, uint32_t a_u32Count)
{
    JSON_FORWARD(OS_JSON_NOTFOUND);
    return a_szKey ? m_posjsonimpl->FindKey(a_szKey, a_u32Start, a_u32Count) : OS_JSON_NOTFOUND;
}

uint32_t COsJson::FindGet(const char* a_szKey, uint32_t a_u32Start, uint32_t a_u32Count, char* a_szValue,
                          uint32_t a_u32Value, EPROPERTYTYPE* a_pepropertytype, bool a_blLogNotFound, uint32_t* a_pu32Length)
{
    if (a_szValue && a_u32Value)
        *a_szValue = 0;
    const uint32_t index = FindKey(a_szKey, a_u32Start, a_u32Count);
    if (index == OS_JSON_NOTFOUND)
        return OS_JSON_NOTFOUND;
    std::string key(a_szKey);
    key.insert(key.find(kJsonArrayMark) + 1, std::to_string(index));
    return Get(key.c_str(), a_szValue, a_u32Value, a_pepropertytype, a_blLogNotFound, a_pu32Length) ? index
                                                                                                    : OS_JSON_NOTFOUND;
}

bool COsJson::GetXml(char** a_pszXml, const char* a_szRoot, const char* a_szElement, bool a_blStripTypes,
                     EOSJSONESCAPEMODE a_eosjsonescapemode)
{
    if (a_pszXml)
        *a_pszXml = nullptr;
    JSON_FORWARD(false);
    return a_pszXml && m_posjsonimpl->GetXml(a_pszXml, a_szRoot ? a_szRoot : "", a_szElement ? a_szElement : "",
                                             a_blStripTypes, a_eosjsonescapemode);
}

bool COsJson::EditMakeString(wchar_t** a_pszJson)
{
    JSON_FORWARD(false);
    return a_pszJson && m_posjsonimpl->EditMakeString(a_pszJson);
}

// Nobody edits yet: the list is only written.
bool COsJson::EditAdd(const char* a_szPath, const char* a_szName, const char* a_szValue, EPROPERTYTYPE a_epropertytype)
{
    JSON_FORWARD(false);
    return true;
}

void COsJson::EditClear()
{
    JSON_FORWARD();
    m_posjsonimpl->EditClear();
}

void COsJson::Dump(bool a_blStdout)
{
    JSON_FORWARD();
    m_posjsonimpl->Dump(a_blStdout);
}

#undef JSON_FORWARD
