#pragma once
// What a simulated scanner can do, as its report inquiry tells, and which settings it therefore accepts.

#include <map>
#include <set>
#include <string>
#include <utility>

struct Element;

class Settings {
public:
    // feeder, everything or flatbed. False when there is no such inquiry.
    bool Load(const std::string& inquiry);

    const std::string& Inquiry() const { return m_text; }                  // what stands between the tags of reportinquiry
    bool HasValue(const std::string& id, const std::string& value) const;  // in a list of the inquiry
    int Largest(const std::string& id) const;                              // upper limit of a range of the inquiry, or 0
    // Values that the inquiry doesn't list.
    void Add(const std::string& name, const std::set<std::string>& values)
    {
        m_values[name].insert(values.begin(), values.end());
    }
    // The scanner knows the setting and can do the value. The inquiry's lists and limits count, else the family's.
    bool Allows(const std::string& name, const std::string& value) const;

    // Takes a way of sorting out of the inquiry, such as "sortpatch". Any other name changes nothing.
    void RemoveSorting(const std::string& block);
    // What the scanner can't do of the rules of a sortpatchconfig or its like; empty when it takes them.
    std::string RefusedSorting(const Element& config) const;

private:
    std::string RefusedRules(const Element& list) const;

    struct Known {
        std::string kind;  // enumeration, range, string
        std::set<std::string> values;
    };

    void ReadInquiry(const Element& list);

    std::string m_text;
    std::map<std::string, Known> m_known;  // the settings of the family, whatever this model makes of them
    std::map<std::string, std::set<std::string>> m_values;
    std::map<std::string, std::pair<long, long>> m_limits;
};
