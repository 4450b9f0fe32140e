#pragma once
// The PIN that a scanner's panel asks for stands in buttons files and registrations. It must never reach a log.

#include <algorithm>
#include <string>
#include <string_view>

// For the log: the text with "(redacted)" in the place of each PIN. One that has no end takes the rest of the text with it.
inline std::string OsWithoutPin(std::string_view text)
{
    constexpr std::string_view kInstead = "(redacted)";
    constexpr struct {
        std::string_view start;
        std::string_view end;
        bool json;  // with escapes, and white space before the value
    } kForms[] = {{"<securitypin>", "</securitypin>", false}, {"\"SecurityPin\"", "\"", true}};

    std::string shown(text);
    for (const auto& [start, end, json] : kForms)
        for (size_t from = shown.find(start); from != shown.npos; from = shown.find(start, from)) {
            from += start.size();
            if (json) {
                from = std::min(shown.find_first_not_of(" \t\r\n:", from), shown.size());
                from += shown.compare(from, 1, "\"") == 0;
            }
            size_t to = from;
            while (to < shown.size() && shown.compare(to, end.size(), end) != 0)
                to += json && shown[to] == '\\' ? 2 : 1;
            shown.replace(from, std::min(to, shown.size()) - from, kInstead);
        }
    return shown;
}

// For the log, of a text that makes no sense: its begin tells enough, and who sent it may do so for ever.
inline std::string OsBeginWithoutPin(std::string_view text)
{
    constexpr size_t kShown = 200;
    return OsWithoutPin(text).substr(0, kShown);
}
