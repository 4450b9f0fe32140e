#pragma once
// A task's command, and the elements inside its arguments.

#include <string>
#include <string_view>
#include <vector>

#include "db/core/db_types.h"

struct DrvElement {
    std::string name;
    std::string content;  // without a CDATA wrapper
};

// The elements that stand side by side in a text.
std::vector<DrvElement> DrvElements(const std::string& xml);
// Of the first one with that name; empty without one.
std::string DrvContent(const std::vector<DrvElement>& elements, std::string_view name);

// What a reply says for the database's status.
const char* DrvStatusWord(EDBSTS status);

// These need nothing of the framework: it may not run yet.
std::string_view DrvCommandOf(std::string_view task);  // the name of its first element; empty when there is none
int DrvCountCommands(std::string_view task);
