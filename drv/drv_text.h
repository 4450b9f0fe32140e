#pragma once
// Elements inside an argument of a command.

#include <string>
#include <vector>

struct DrvElement {
    std::string name;
    std::string content;  // without a CDATA wrapper
};

// The elements that stand side by side in a text.
std::vector<DrvElement> DrvElements(const std::string& xml);
