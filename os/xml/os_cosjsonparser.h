#pragma once
// Reads a JSON text into a chain of nodes that refer to it. For COsJson only.

#include <cstdint>
#include <string_view>
#include <vector>

#include "os/xml/os_cosjson.h"

// Offsets and lengths are bytes of the text, delimiters included. Links are positions in the list of nodes; 0, the
// root's, stands for none.
struct JsonNode {
    uint32_t next;
    uint32_t child;
    EPROPERTYTYPE type;
    uint32_t nameStart;
    uint32_t nameLength;
    uint32_t valueStart;
    uint32_t valueLength;
};

// The number of characters in a UTF-8 text.
size_t JsonCharacters(std::string_view text);

// Takes more than standard JSON: names may be bare, and both quotes delimit strings, also behind a backslash.
class JsonParser {
public:
    // The text ends with a NUL.
    JsonParser(std::string_view text, std::vector<JsonNode>& nodes) : m_text(text), m_nodes(nodes) {}

    bool Run();
    // The character where parsing stopped.
    uint32_t Position() const { return static_cast<uint32_t>(JsonCharacters(m_text.substr(0, m_at))); }

private:
    bool Document();
    bool Container(uint32_t node, int depth);
    bool Value(uint32_t node, int depth);
    bool Name(uint32_t node);
    bool String();
    bool Escape();
    bool Number();
    bool Literal(std::string_view word);

    uint32_t Add();
    void SkipBlanks();
    bool AtEnd() const { return m_at >= m_text.size(); }
    char Here() const { return m_text.data()[m_at]; }
    char Next() const { return AtEnd() ? '\0' : m_text.data()[m_at + 1]; }

    const std::string_view m_text;
    std::vector<JsonNode>& m_nodes;
    size_t m_at = 0;
};
