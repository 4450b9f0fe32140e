#pragma once
// Which bytes from outside a document can hold.

#include <algorithm>
#include <bit>
#include <cstddef>
#include <iterator>
#include <string_view>

// The bytes of the character with which a text begins; 0 when they are no UTF-8, or no character of a document.
inline size_t OsUtf8Character(std::string_view text)
{
    constexpr char32_t kSmallest[] = {0, 0, 0x80, 0x800, 0x10000};  // by the number of bytes
    const auto lead = static_cast<unsigned char>(text[0]);
    const size_t bytes = std::countl_one(lead);
    if (bytes == 0)
        return 1;
    if (bytes == 1 || bytes >= std::size(kSmallest) || bytes > text.size())
        return 0;
    char32_t value = lead & 0x7F >> bytes;
    for (const unsigned char next : text.substr(1, bytes - 1)) {
        if (std::countl_one(next) != 1)
            return 0;
        value = value << 6 | (next & 0x3F);
    }
    const bool character = value < 0xD800 || (value >= 0xE000 && value <= 0xFFFD) || (value >= 0x10000 && value <= 0x10FFFF);
    return character && value >= kSmallest[bytes] ? bytes : 0;
}

inline bool OsIsUtf8(std::string_view text)
{
    for (size_t bytes; !text.empty(); text.remove_prefix(bytes))
        if ((bytes = OsUtf8Character(text)) == 0)
            return false;
    return true;
}

// UTF-8 has these, documents don't.
inline bool OsIsBareControl(unsigned char c)
{
    return c < ' ' && c != '\t' && c != '\n' && c != '\r';
}

inline bool OsIsDocumentText(std::string_view text)
{
    return OsIsUtf8(text) && std::ranges::none_of(text, OsIsBareControl);
}
