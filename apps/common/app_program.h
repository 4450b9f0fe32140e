#pragma once
// What velmond and tarnix do alike: their services, their command lines, their results.

#include <algorithm>
#include <cstddef>
#include <string>
#include <string_view>

#include "os/config/os_coscfg_text.h"

// What a program answers; its exit status is the low eight bits.
enum : int {
    kAppSuccess = 0,
    kAppCancelled = -1,
    kAppFailed = -2,
    kAppNoMemory = -3,
    kAppMissingArgument = -4,
    kAppUnsupported = -6,
    kAppNotOwner = -7,
    kAppBusy = -8,
};

// The framework's services run while this lives.
class AppServices {
public:
    AppServices();
    ~AppServices();
    AppServices(const AppServices&) = delete;
    AppServices& operator=(const AppServices&) = delete;
};

// For the log: each in quotes, as many as fit into a line.
std::string AppQuoteArguments(int argc, const char** argv);
bool AppIsHelpOption(std::string_view argument);

// One of the program's own resources, without a byte-order mark. False when it has none of that name.
bool AppReadResource(const char* name, std::string& text);

// A row of a table that gives the values of an enumeration their words.
template <class Value>
struct AppWord {
    Value value;
    const char* text;
};

template <class Value, size_t Count>
const char* AppWordOf(const AppWord<Value> (&words)[Count], Value value, const char* otherwise = "unknown")
{
    const auto word = std::ranges::find(words, value, &AppWord<Value>::value);
    return word == std::end(words) ? otherwise : word->text;
}

// Letter case is ignored.
template <class Value, size_t Count>
Value AppValueOf(const AppWord<Value> (&words)[Count], std::string_view text, Value otherwise = {})
{
    const auto word = std::ranges::find_if(words, [text](const auto& one) { return OsCfgIsSame(one.text, text); });
    return word == std::end(words) ? otherwise : word->value;
}
