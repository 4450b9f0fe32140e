#pragma once
// The values of sorting rules, and what reading and writing them has in common.

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "db/core/db_types.h"

// A modified value is part of the next report of changes.
struct CDbSortValue {
    EDBACCESS access = DB_ACCESS_UNDEFINED;
    bool modified = false;
};

class CDbSortString : public CDbSortValue {
public:
    explicit CDbSortString(std::string text = "", EDBACCESS initial = DB_ACCESS_UNDEFINED)
        : CDbSortValue{initial, true}, m_text(std::move(text))
    {
    }

    const std::string& GetCurrentString() const { return m_text; }
    void SetCurrentString(std::string text);
    bool operator==(std::string_view text) const { return m_text == text; }

private:
    std::string m_text;
};

class CDbSortRange : public CDbSortValue {
public:
    CDbSortRange(int current, int min, int max, int step) : m_iCurrent(current), m_iMin(min), m_iMax(max), m_iStep(step) {}

    int GetCurrent() const { return m_iCurrent; }
    int GetMin() const { return m_iMin; }
    int GetMax() const { return m_iMax; }
    int GetStep() const { return m_iStep; }
    bool Holds(int value) const { return value >= m_iMin && value <= m_iMax; }
    void SetLimits(int min, int max);  // the value stays, also outside of them
    void SetCurrent(int value);        // moved into the limits; modified
    void Snap();                       // the same, for a value that is outside
    // A value with new limits, which doesn't count as modified. False when they don't hold it.
    bool SetCurrentConstraints(int current, int min, int max);

private:
    int m_iCurrent;
    int m_iMin;
    int m_iMax;
    int m_iStep;
};

// A value that is one of a list of the scanner's.
struct DbSortChoice {
    const char* id;
    std::span<const char* const> order = {};  // in which the settings program shows them; empty: the scanner's
    const char* list = nullptr;               // null: the list is named as the value is
    bool model = false;                       // a list of the feeder's, not of the sorter's
};

inline constexpr const char* kDbSortTrays[] = {"uppertray", "lowertray", "rearexit"};
inline constexpr const char* kDbSortFollowingModes[] = {"none", "some", "between", "all"};

// A part of a request, or of a stored form.
struct DbSortElement {
    std::string name;
    std::string text;  // of one without children, CDATA unwrapped
    std::vector<DbSortElement> children;

    EOSSTS Parse(const std::string& xml);
    const DbSortElement* Find(std::string_view child) const;
    std::string Id() const;  // its sortmgrid, or empty
};

// The first element of a name with its tags; empty without one.
std::string DbSortBlock(std::string_view text, const std::string& name);
std::string DbSortContent(std::string_view text, const std::string& name);

// Decimal digits; too many of them are the largest number. Logs any other text.
std::optional<int> DbSortNumber(const std::string& text);
// An id is a position in a list, in hexadecimal.
std::string DbSortId(size_t position);
std::optional<size_t> DbSortPosition(const std::string& id);

inline EDBACCESS DbSortEnabled(bool enabled)
{
    return enabled ? DB_ACCESS_ENABLED : DB_ACCESS_DISABLED;
}

inline EDBACCESS DbSortShown(bool shown)
{
    return shown ? DB_ACCESS_ENABLED : DB_ACCESS_HIDDEN;
}

// Lines of a form, indented by tabs.
void DbSortOpen(std::string& out, int depth, std::string_view name);
void DbSortClose(std::string& out, int depth, std::string_view name);
void DbSortWrite(std::string& out, int depth, std::string_view name, std::string_view text);
void DbSortWrite(std::string& out, int depth, std::string_view name, const CDbSortString& value);
void DbSortWrite(std::string& out, int depth, std::string_view name, const CDbSortRange& value);
