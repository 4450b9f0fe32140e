#pragma once
// Texts as documents hold them.

#include <cstring>
#include <string>

#include <string_view>
#include "os/xml/os_cosxmltask.h"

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

// Texts in a document. As CDATA always, or only when they hold markup.
inline void DbAddCdata(COsXmlTask& task, const char* name, const char* text)
{
    task.AddArgumentSafe(name, DbForCdata(text).c_str());
}

inline void DbAddPlain(COsXmlTask& task, const char* name, const char* text)
{
    if (strpbrk(text, "<&"))
        DbAddCdata(task, name, text);
    else
        task.AddArgument(name, text);
}
