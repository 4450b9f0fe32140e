#pragma once
// A task as a tree of elements, and the writing of reports and replies.

#include <string>
#include <string_view>
#include <vector>

struct Element {
    std::string name;
    std::string text;  // as written, without a CDATA wrapper
    std::vector<Element> children;

    // False when the text isn't XML.
    bool Parse(const char* document);
    // The text of a child; empty when there is none.
    const std::string& Get(const char* child) const;
    const Element* Find(const char* child) const;
};

std::string Tag(const std::string& name, const std::string& content);
std::string Tag(const std::string& name, long number);
std::string CdataTag(const std::string& name, const std::string& text);

constexpr std::string_view kTaskEnd = "</task>";
std::string Reply(const char* task, const std::string& status, const std::string& reports);

// What stands between two marks of a text; empty without the first, the rest without the second.
std::string Between(std::string_view text, std::string_view before, std::string_view after);
