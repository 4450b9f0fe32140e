// Stores and checks the two kinds of setting value, a text and a number with limits and a step.
// SetCurrentString, and SetCurrent when it succeeds, mark the value as modified; the range's init
// and constraints don't.
#define OS_UNIT "db_cdbsortvalue"

#include "db/sorting/db_cdbsortvalue.h"

#include "os/core/os_habits.h"

namespace {

// One rule can leave another with limits that hold nothing, so this is no std::clamp.
bool SortFit(int& value, int min, int max, bool clamp)
{
    if (value >= min && value <= max)
        return true;
    // With a minimum of 18000 and a maximum of 7200, 9000 becomes 18000 and 20000 becomes 7200.
    if (clamp)
        value = value < min ? min : max;
    else if (value < min)
        OsLogError("current is less than minimum...");
    else
        OsLogError("current is greater than maximum...");
    return clamp;
}

}  // namespace

void CDbSortString::InitString(EDBACCESS access, std::string_view text)
{
    SetCurrentString(text);
    SetAccess(access);
}

void CDbSortString::SetCurrentString(std::string_view text)
{
    m_szCurrent = text;
    SetModified();
}

void CDbSortRange::InitRangeLong(EDBACCESS access, int current, int min, int max, int step)
{
    SetAccess(access);
    m_iCurrent = current;
    m_iMin = min;
    m_iMax = max;
    m_iStep = step;
}

EDBSTS CDbSortRange::Validate(int value) const
{
    // Both ends are valid even off the step: from 0 to 100 by 12, 96 and 100 pass and 97 fails.
    // Testing the step first avoids a division by zero.
    const bool valid = value == m_iMin || value == m_iMax || (m_iStep && Holds(value) && (value - m_iMin) % m_iStep == 0);
    return valid ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}

EDBSTS CDbSortRange::SetCurrent(int value, bool clamp)
{
    if (!SortFit(value, m_iMin, m_iMax, clamp))
        return DB_STS_BADARG;
    m_iCurrent = value;
    SetModified();
    return DB_STS_SUCCESS;
}

EDBSTS CDbSortRange::SetCurrentConstraints(int current, int min, int max, int step, bool clamp)
{
    if (min > max) {
        OsLogError("min is greater than max...");
        return DB_STS_BADARG;
    }
    // Widened to 64 bits because the distance between two ints can overflow an int.
    if (min != max && int64_t{max} - min < step) {
        OsLogError("step size is too large...");
        return DB_STS_BADARG;
    }
    if (!SortFit(current, min, max, clamp))
        return DB_STS_BADARG;
    // A single-valued range gets step 0; elsewhere a step of 0 becomes 1.
    InitRangeLong(GetAccess(), current, min, max, min == max ? 0 : step ? step : 1);
    return DB_STS_SUCCESS;
}
