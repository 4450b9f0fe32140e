#pragma once
// Texts as documents hold them.

#include <string>
#include <string_view>

// The text behind its byte-order mark.
inline std::string_view DbWithoutMark(std::string_view text)
{
    return text.starts_with("\xEF\xBB\xBF") ? text.substr(3) : text;
}

// A text for a CDATA section, which it must not end.
inline std::string DbForCdata(std::string text)
{
    for (size_t at = text.find("]]>"); at != std::string::npos; at = text.find("]]>", at))
        text.replace(at, 3, "]] >");
    return text;
}
