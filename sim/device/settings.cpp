// Reads a scanner's inquiry and answers from it which settings and sorting rules the scanner
// takes. Load fills three tables: the lists and limits of this model, and the settings of the
// whole family. Allows asks the model's tables before it falls back on the family's values. The
// inquiry's text is kept beside them, and the presence of a sorting block is judged by that text
// alone, so RemoveSorting has its effect on RefusedSorting by cutting the text.
#define OS_UNIT "settings"

#include "sim/device/settings.h"

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "os/core/os_habits.h"
#include "os/xml/os_cosresource.h"
#include "sim/device/element.h"

namespace {

// A missing resource and an empty one both give an empty string.
std::string ReadResource(const std::string& name)
{
    COsResource resource;
    if (resource.Open(OS_RESOURCE_LOCAL, name.c_str()) != OS_STS_SUCCESS || !resource.GetPointer())
        return "";
    return std::string(static_cast<const char*>(resource.GetPointer()), resource.GetSize());
}

}  // namespace

// Everything is cleared first, so after a failure nothing of the former inquiry is left.
bool Settings::Load(const std::string& inquiry)
{
    *this = {};
    const std::string document = ReadResource(inquiry);
    Element root;
    if (document.empty() || !root.Parse(document.c_str()))
        return false;
    m_text = root.text;
    ReadInquiry(root);
    // A built-in flatbed is a paper source, alone and beside each of the others.
    if (root.Find("inquiryflatbed")) {
        std::set<std::string>& sources = m_values["papersource"];
        // Goes through a copy: in the set itself the loop would meet its own insertions and
        // lengthen them without end. A lone "feeder" becomes feeder, feederflatbed and, from the
        // line after the loop, flatbed.
        for (const std::string& source : std::set<std::string>(sources))
            sources.insert(source + "flatbed");
        sources.insert("flatbed");
    }

    std::istringstream lines(ReadResource("SETTINGS"));
    for (std::string line; std::getline(lines, line);) {
        // A line holds the name, the kind and then any values. A later line for the same name
        // replaces the earlier one.
        std::istringstream words(line);
        std::string name;
        Known known;
        words >> name >> known.kind;
        for (std::string value; words >> value;)
            known.values.insert(value);
        m_known[name] = known;
    }
    return true;
}

// Its flatbed and its stamps have lists of their own.
void Settings::ReadInquiry(const Element& list)
{
    for (const Element& item : list.children) {
        const std::string& id = item.Get("id");
        if (item.name == "range") {
            const std::pair limits(atol(item.Get("rangemin").c_str()), atol(item.Get("rangemax").c_str()));
            // An id may occur in several lists; the widest span counts. 0 to 10 and 5 to 20
            // together give 0 to 20.
            auto& widest = m_limits.try_emplace(id, limits).first->second;
            widest = {std::min(widest.first, limits.first), std::max(widest.second, limits.second)};
        } else if (item.name == "enum") {
            for (const Element& part : item.children)
                if (part.name == "value")
                    m_values[id].insert(part.text);
        } else {
            // Any other element is searched for lists in turn, and what it holds goes into the
            // same tables.
            ReadInquiry(item);
        }
    }
}

bool Settings::HasValue(const std::string& id, const std::string& value) const
{
    const auto values = m_values.find(id);
    return values != m_values.end() && values->second.contains(value);
}

int Settings::Largest(const std::string& id) const
{
    const auto limits = m_limits.find(id);
    return limits == m_limits.end() ? 0 : static_cast<int>(limits->second.second);
}

void Settings::RemoveSorting(const std::string& block)
{
    const std::string end = "</" + block + ">";
    // Only the text is cut. The block's values and limits stay in the tables.
    if (const size_t at = m_text.find("<" + block + ">"); block.starts_with("sort") && at != m_text.npos)
        m_text.erase(at, m_text.find(end, at) + end.size() - at);
}

std::string Settings::RefusedSorting(const Element& config) const
{
    // "sortpatchconfig" gives "sortpatch". When the inquiry has no such block, its bare name is
    // the answer.
    const std::string block = config.name.substr(0, config.name.rfind("config"));
    return m_text.find("<" + block + ">") == m_text.npos ? block : RefusedRules(config);
}

std::string Settings::RefusedRules(const Element& list) const
{
    int items = 0;
    for (const Element& part : list.children) {
        // A part is counted only if the inquiry has a range named after it with "count" added.
        // With an upper limit of 8 the ninth is refused. Nested lists start again at 0.
        if (m_limits.contains(part.name + "count") && ++items > Largest(part.name + "count"))
            return "one " + part.name + " too many";
        if (const std::string refused = RefusedRules(part); !refused.empty())
            return refused;
        // The sheets that follow go to the same trays.
        std::string id = part.name;
        // What stands before the match is kept; everything from there on becomes
        // "paperdestination".
        if (const size_t at = id.find("followingpaperdestination"); at != id.npos)
            id.replace(at, id.npos, "paperdestination");
        // A name for which the inquiry has no list passes unchecked.
        if (m_values.contains(id) && !HasValue(id, part.text))
            return part.name + "=" + part.text;
    }
    return "";
}

bool Settings::Allows(const std::string& name, const std::string& value) const
{
    const auto known = m_known.find(name);
    if (known == m_known.end())
        return false;
    // This model's list decides alone, even where the family knows more values.
    if (const auto values = m_values.find(name); values != m_values.end())
        return values->second.contains(value);
    if (known->second.kind == "enumeration")
        return known->second.values.contains(value);
    if (known->second.kind == "string")
        return true;
    char* end = nullptr;
    const long number = strtol(value.c_str(), &end, 10);
    // The whole text must be a number: "300" passes, "300x" and an empty value don't.
    if (value.empty() || *end)
        return false;
    const auto limits = m_limits.find(name);
    // Both limits are allowed values themselves. Without limits any whole number will do.
    return limits == m_limits.end() || (number >= limits->second.first && number <= limits->second.second);
}
