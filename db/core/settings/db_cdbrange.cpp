// Implements a numeric setting with two sets of limits, the defaults and the current ones, beside
// the value kept by CDbDatum. SetDefault lays down the outer limits, SetCurrent may narrow them
// together with a new value, and Validate tests a candidate against the current ones. Reset and
// FixDefaultReset bring the current limits back to the defaults. SetCurrent and Reset also mark
// the constraint as changed.
#define OS_UNIT "db_cdbrange"

#include "db/core/settings/db_cdbrange.h"

#include "db/core/db_snapshot.h"
#include "db/core/settings/db_cdbnotify.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

CDbRange::CDbRange()
{
    CDbRange::InitRangeLong(EDBID{}, DB_BIN_SEARCH, DB_ACCESS_UNDEFINED, DB_DEVICEDATA_NONE, 0, 0, 0, 0, 0, 0, 0, 0);
}

CDbRange::CDbRange(EDBID id, EDBBIN bin) : CDbRange()
{
    InitCDbDatum(id, bin, nullptr);
}

// Tells equal from different, not which is larger: 3 and 5 give 1 in either order.
int CDbRange::Compare(long a, long b)
{
    return a != b;
}

EDBSTS CDbRange::InitRangeLong(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, int current, int min,
                               int max, int step, int value, int defaultmin, int defaultmax, int defaultstep)
{
    // The limits are stored as given, without the tests and the step rule of SetCurrent and
    // SetDefault.
    m_containertype = DB_CONTAINERTYPE_RANGE;
    InitDatumLong(id, bin, access, devicedata, current, value);
    m_current = {min, max, step};
    m_default = {defaultmin, defaultmax, defaultstep};
    return DB_STS_SUCCESS;
}

int CDbRange::GetMin()
{
    return m_current.min;
}

int CDbRange::GetMax()
{
    return m_current.max;
}

int CDbRange::GetStep()
{
    return m_current.step;
}

int CDbRange::GetDefaultMin()
{
    return m_default.min;
}

int CDbRange::GetDefaultMax()
{
    return m_default.max;
}

int CDbRange::GetDefaultStep()
{
    return m_default.step;
}

void CDbRange::Reset()
{
    // The value comes from the base setting's default. Without a base the value stays, while the
    // limits are still restored.
    if (const CDbDatum* const base = Base())
        SetCurrentLong(base->GetOwnDefaultLong());
    m_current = m_default;
    m_users = {};
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
}

int CDbRange::GetUsersLong()
{
    // If a rule replaced 300 by 200 and then called KeepUsersLong(300), this gives 300 while the
    // current value is 200, and 240 once that is set. A cleared pair does no harm, as a current 0
    // then gives 0.
    const int now = GetCurrentLong();
    return now == m_users.replacement ? m_users.value : now;
}

namespace {

// A range of one value has no step; a missing step is 1.
int RangeStep(int min, int max, int step)
{
    // So 0 to 100 with step 0 gets step 1, and 5 to 5 with step 10 gets step 0.
    return min == max ? 0 : step == 0 ? 1 : step;
}

EDBSTS RangeRefuse(const char* why)
{
    OsLogError("%s...", why);
    return DB_STS_BADARG;
}

bool RangeStepTooLarge(int min, int max, int step)
{
    // Computed in 64 bits, as the width from -2000000000 to 2000000000 doesn't fit an int. A step
    // as wide as the range passes: 0 to 10 allows 10 but not 11.
    return min != max && static_cast<int64_t>(max) - min < step;
}

}  // namespace

EDBSTS CDbRange::SetCurrent(int current, int min, int max, int step)
{
    // The tests come before the first write, so a refusal leaves value and limits as they were.
    if (max < min)
        return RangeRefuse("min is greater than max");
    if (min < m_default.min)
        return RangeRefuse("min is less than default minimum");
    if (max > m_default.max)
        return RangeRefuse("max is greater than default maximum");
    if (RangeStepTooLarge(min, max, step))
        return RangeRefuse("step size is too large");
    if (current < min)
        return RangeRefuse("current is less than minimum");
    if (current > max)
        return RangeRefuse("current is greater than maximum");
    SetCurrentLong(current);
    m_current = {min, max, RangeStep(min, max, step)};
    GetDbNotify()->Set(DB_NOTIFY_CONSTRAINT, this);
    return DB_STS_SUCCESS;
}

EDBSTS CDbRange::SetDefault(int value, int min, int max, int step)
{
    if (max < min)
        return RangeRefuse("min is greater than max");
    if (RangeStepTooLarge(min, max, step))
        return RangeRefuse("step size is too large");
    if (value < min)
        return RangeRefuse("default is less than minimum");
    if (value > max)
        return RangeRefuse("current is greater than maximum");
    SetOwnDefaultLong(value);
    // The current limits are not touched; Reset or FixDefaultReset copies the new defaults over
    // them.
    m_default = {min, max, RangeStep(min, max, step)};
    return DB_STS_SUCCESS;
}

EDBSTS CDbRange::Validate(EDBID_WINDOW, int value)
{
    if (!IsModifiable())
        return DB_STS_NOTMODIFIABLE;
    // The ends pass before the step is looked at, so a maximum off the grid is valid: 0 to 10 with
    // step 4 accepts 0, 4, 8 and 10.
    if (value == m_current.min || value == m_current.max)
        return DB_STS_SUCCESS;
    // This also keeps a step of 0 away from the remainder below.
    if (m_current.step == 0 || value < m_current.min || value > m_current.max)
        return DB_STS_BADVALUE;
    // Steps count from the minimum, not from zero: with minimum 10 and step 25, 35 is valid and 25
    // is not.
    return (static_cast<int64_t>(value) - m_current.min) % m_current.step == 0 ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}

EDBSTS CDbRange::FixAccess()
{
    return DB_STS_SUCCESS;
}

EDBSTS CDbRange::FixCurrent()
{
    return DB_STS_SUCCESS;
}

EDBSTS CDbRange::FixDefault()
{
    return CDbDatum::FixDefault();
}

void CDbRange::MakeXml(long value, EDBDEVICEDATA mask)
{
    const DbLookup2* const lookup = GetLookup();
    if (!lookup) {
        OsLogError("pdblookup2 is NULL...");
        return;
    }
    if (!IsWanted(mask))
        return;
    char number[32];
    COsString::SStrFromNum(static_cast<int>(value), number, sizeof number, 10);
    AddToDocument(lookup->lexicon, number, false);
}

void CDbRange::Copy(long value)
{
    CopyCurrentLong(static_cast<int>(value));
}

void CDbRange::FixDefaultReset()
{
    // Unlike Reset, this keeps the remembered user's value and marks no constraint.
    if (const CDbDatum* const base = Base())
        FixDefaultResetLong(base->GetOwnDefaultLong());
    m_current = m_default;
}

void CDbRange::CopyState(DbStateCopy& copy)
{
    CDbDatum::CopyState(copy);
    for (Limits* const limits : {&m_current, &m_default}) {
        copy.Number(limits->min);
        copy.Number(limits->max);
        copy.Number(limits->step);
    }
    copy.Number(m_users.value);
    copy.Number(m_users.replacement);
}

// Whether the setting may be shown as one value for all sides: the supported sides offer the same limits.
int CDbRange::MatchAcrossBins()
{
    if (GetBin() == DB_BIN_MACHINE)
        return 1;
    const CDbRange* first = nullptr;
    for (int bin = DB_BIN_BITONAL_FRONT; bin <= DB_BIN_COLOR_REAR; ++bin) {
        const CDbDatum* const datum = ms_pdatumcommon->slot[0][GetId()][bin];
        if (!datum || datum->GetAccess() == DB_ACCESS_UNDEFINED)
            continue;
        const CDbRange* const side = static_cast<const CDbRange*>(datum);
        // The first supported side is measured against its own defaults, later ones against the
        // first. If the first runs 0 to 50 under a default of 0 to 100, the answer is 0 even when
        // the sides agree.
        if (!(side->m_current == (first ? first->m_current : side->m_default)))
            return 0;
        if (!first)
            first = side;
    }
    // Also reached when no side is supported.
    return 1;
}
