#pragma once
// All settings of the open session, as an application sees them; and random values for them. Make it after the front end's
// open.

#include <random>
#include <string>
#include <vector>

struct DbLookup2;

class OsTestSettings {
public:
    struct Setting {
        std::string id;
        std::string tag;  // of the image; empty: the machine's
        const DbLookup2* lookup;

        std::string Name() const;  // as a command names it
    };

    OsTestSettings();

    // Every setting's report, and whether the profile counts as modified.
    std::string Report() const;
    // Where two such reports part; empty when they don't.
    static std::string Difference(const std::string& before, const std::string& after);

    // WALK_SEED chooses another series.
    size_t Draw(size_t count);  // below the count
    const Setting& DrawSetting() { return m_settings[Draw(m_settings.size())]; }
    std::string DrawValue(const Setting& setting);  // now and then a wrong one, or one that isn't allowed now

private:
    std::vector<Setting> m_settings;
    std::mt19937 m_random{1};
};
