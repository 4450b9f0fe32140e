#include "sim/device/colors.h"

#include <algorithm>

static constexpr const char* kColorCommands[] = {
    "getecdocustom",    "ecdocustombegin",          "ecdocustomend",
    "ecdocustomnew",    "ecdocustomrename",         "ecdocustomdelete",
    "ecdocustomimport", "ecdocustomexport",         "ecdocustomreset",
    "ecdocustomsave",   "ecdocustomsettingssingle", "ecdocustomsettingsmultiple",
};

bool CustomColors::Knows(const std::string& command)
{
    return std::ranges::any_of(kColorCommands, [&](const char* known) { return command == known; });
}

std::string CustomColors::Do(const Element& command, std::string& reports)
{
    const std::string& name = command.Get("ecdo");
    const auto found = std::ranges::find(m_names, name);
    if (command.name == "getecdocustom") {
        reports += Tag("reportecdocustom", Entries());
    } else if (command.name == "ecdocustomnew") {
        if (name.empty() || found != m_names.end())
            return "fail";
        m_names.push_back(name);
    } else if (command.name == "ecdocustomrename") {
        if (found == m_names.end() || command.Get("text").empty())
            return "fail";
        *found = command.Get("text");
    } else if (command.name == "ecdocustomdelete") {
        if (found == m_names.end())
            return "fail";
        m_names.erase(found);
    }
    return "success";
}

std::string CustomColors::Entries() const
{
    std::string entries;
    for (const std::string& name : m_names)
        entries += CdataTag("ecdo", name) + CdataTag("text", name) + Tag("algorithm", std::string("discovery"));
    return entries;
}
