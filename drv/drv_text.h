#pragma once
// A task's command, and the elements inside its arguments.

#include <string>
#include <string_view>
#include <vector>

struct DrvElement {
    std::string name;
    std::string content;  // without a CDATA wrapper
};

// The elements that stand side by side in a text.
std::vector<DrvElement> DrvElements(const std::string& xml);

// The name of the task's first element; empty when there is none. Nothing of the framework is needed: it may not run yet.
std::string_view DrvCommandOf(std::string_view task);
