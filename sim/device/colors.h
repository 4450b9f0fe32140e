#pragma once
// The dropout colours that a user has made, as the scanner's module or image processing keeps them. Commands name one in
// <ecdo>; a rename gives the new name in <text>.

#include <string>
#include <vector>

#include "sim/device/element.h"

class CustomColors {
public:
    static bool Knows(const std::string& command);
    std::string Do(const Element& command, std::string& reports);  // the status word
    std::string Entries() const;                                   // as they stand in a report

private:
    std::vector<std::string> m_names;
};
