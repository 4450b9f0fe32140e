#pragma once
// The values of sorting rules: numbers and texts, each with the access that the settings program shows.

#include <string>
#include <string_view>
#include <utility>

#include "db/core/db_types.h"

class CDbSortValue {
public:
    EDBACCESS GetAccess() const { return m_eAccess; }
    EDBACCESS SetAccess(EDBACCESS access) { return std::exchange(m_eAccess, access); }
    // Modified: part of the next report of changes, whether or not it differs from before.
    bool IsModified() const { return m_blModified; }
    void SetModified(bool modified = true) { m_blModified = modified; }

private:
    EDBACCESS m_eAccess = DB_ACCESS_UNDEFINED;
    bool m_blModified = false;
};

class CDbSortString : public CDbSortValue {
public:
    explicit CDbSortString(std::string_view text = "") { SetCurrentString(text); }
    void InitString(EDBACCESS access, std::string_view text);

    const char* GetCurrentString() const { return m_szCurrent.c_str(); }
    void SetCurrentString(std::string_view text);
    bool operator==(std::string_view text) const { return m_szCurrent == text; }

private:
    std::string m_szCurrent;
};

class CDbSortRange : public CDbSortValue {
public:
    CDbSortRange() = default;
    CDbSortRange(int current, int min, int max, int step) { InitRangeLong(DB_ACCESS_UNDEFINED, current, min, max, step); }
    void InitRangeLong(EDBACCESS access, int current, int min, int max, int step);  // unchecked

    int GetCurrent() const { return m_iCurrent; }
    int GetMin() const { return m_iMin; }
    int GetMax() const { return m_iMax; }
    int GetStep() const { return m_iStep; }
    void SetMin(int min) { m_iMin = min; }  // the value stays, also outside of the limits
    void SetMax(int max) { m_iMax = max; }
    bool Holds(int value) const { return value >= m_iMin && value <= m_iMax; }
    EDBSTS Validate(int value) const;  // within the limits, and on a step

    // With clamp a value is moved into the limits, else refused. Only the first of the two marks it as modified.
    EDBSTS SetCurrent(int value, bool clamp);
    EDBSTS SetCurrentConstraints(int current, int min, int max, int step, bool clamp);

private:
    int m_iCurrent = 0;
    int m_iMin = 0;
    int m_iMax = 0;
    int m_iStep = 0;
};

inline EDBACCESS DbSortEnabled(bool enabled)
{
    return enabled ? DB_ACCESS_ENABLED : DB_ACCESS_DISABLED;
}

inline EDBACCESS DbSortShown(bool shown)
{
    return shown ? DB_ACCESS_ENABLED : DB_ACCESS_HIDDEN;
}
