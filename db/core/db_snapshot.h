#pragma once
// The whole state of the settings at one moment, and the exact way back to it (CDatabase::Keep and PutBack): no rule runs
// and nothing is checked. Any number of them can be held at once. None may be used when its database has gone.

#include <algorithm>
#include <atomic>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "db/core/db_flatbed.h"
#include "db/core/db_types.h"

// A profile as the current one. Its revision tells whether it has been saved since.
struct DbChosenProfile {
    std::string id;
    unsigned revision = 0;
    bool hidden = false;
    std::pair<unsigned, unsigned> applied = {};  // of the profile and of the machine's own values: those that are set
};

struct DbSnapshot {
    // Stamp graphics and dropouts are numbered anew when one comes or goes.
    struct Item {
        int32_t value;
        std::string name;
    };
    struct Choice {
        CDbDatum* datum;
        EDBACCESS access;
        Item current, profile;
    };

    std::vector<CDbDatum*> settings;
    std::vector<int32_t> state;  // of all of these, one after the other
    std::vector<Choice> choices;
    std::vector<CDbDatum*> differences[3];  // from the profile, from the other side and from the other image
    DbChosenProfile profile;
    std::function<void(bool withprofile)> sorting;
    int language = 0;
    int32_t copyimages = 0;
    DbFlatbed flatbed;
    size_t told = 0;  // changes so far of what only the scanner holds
};

// Writes the state of settings down, or puts it back: each kind of setting lists what belongs to its state, once for both.
// Other threads read settings meanwhile, so only what differs is stored, and each number in one piece.
class DbStateCopy {
public:
    enum Part { Own, Profiles };  // what the profile says about a setting may have changed for good

    explicit DbStateCopy(std::vector<int32_t>& target) : m_target(&target) {}
    DbStateCopy(const std::vector<int32_t>& source, bool withprofile) : m_source(source.data()), m_withprofile(withprofile)
    {
    }

    template <class Value>
    void Number(Value& value, Part part = Own)
    {
        static_assert(sizeof(Value) == sizeof(int32_t));
        if (m_target)
            return m_target->push_back(static_cast<int32_t>(value));
        const Value kept = static_cast<Value>(*m_source++);
        if (value != kept && IsWanted(part))
            std::atomic_ref(value).store(kept, std::memory_order_relaxed);
    }

    void SetWanted(bool wanted) { m_wanted = wanted; }  // else what follows stays as it is

    // Reserve makes room for a count of items, or answers false.
    template <class Reserve>
    void List(int32_t& count, int32_t*& items, Reserve reserve, Part part = Own)
    {
        if (m_target) {
            m_target->push_back(count);
            m_target->insert(m_target->end(), items, items + count);
            return;
        }
        const int32_t keptcount = *m_source++;
        const int32_t* const kept = m_source;
        m_source += keptcount;
        if (!IsWanted(part) || std::equal(kept, kept + keptcount, items, items + count) || !reserve(keptcount))
            return;
        std::copy(kept, kept + keptcount, items);
        count = keptcount;
    }

    void Text(char* text, Part part = Own);  // into the buffer that it came from

private:
    bool IsWanted(Part part) const { return m_wanted && (part == Own || m_withprofile); }

    std::vector<int32_t>* m_target = nullptr;
    const int32_t* m_source = nullptr;
    bool m_withprofile = true;
    bool m_wanted = true;
};
