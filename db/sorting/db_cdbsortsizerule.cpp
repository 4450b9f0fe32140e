#define OS_UNIT "db_cdbsortsizerule"

#include "db/sorting/db_cdbsortsizerule.h"

#include <algorithm>

#include "os/core/os_habits.h"

namespace {

constexpr const char* kSizeModes[] = {"lessthan", "greaterthan", "between"};
constexpr DbSortChoice kSizeDestination = {"sortsizepaperdestination", kDbSortTrays};
constexpr DbSortChoice kSizeMode = {"sortsizelengthmode", kSizeModes};
constexpr char kSizeLength1[] = "sortsizelength1";
constexpr char kSizeLength2[] = "sortsizelength2";

}  // namespace

CDbSortSizeRule::CDbSortSizeRule(CDbSorter* sorter, const std::vector<CDbSortSizeRule>& others)
    : m_sorter(sorter), m_destination(sorter->GetDefaultDestination())
{
    const Room room = GetOtherRuleConstraints(others.empty() ? nullptr : &others.front()).value_or(Room{});
    UpdateMinMax(room);
    m_length1.SetCurrent(7200);
    m_length2.SetCurrent(18000);
    SetSortSizeLengthMode("lessthan", room);
}

std::optional<CDbSortSizeRule::Room> CDbSortSizeRule::GetOtherRuleConstraints(const CDbSortSizeRule* other)
{
    if (!other)
        return Room{};
    if (other->m_mode == "lessthan")
        return Room{other->m_length1.GetCurrent(), std::nullopt};
    if (other->m_mode == "greaterthan")
        return Room{std::nullopt, other->m_length1.GetCurrent()};
    if (other->m_mode == "between")
        return Room{other->m_length2.GetCurrent(), other->m_length1.GetCurrent()};
    OsLogSerious("We don't have a valid length mode...<%s>", other->m_mode.GetCurrentString().c_str());
    return std::nullopt;
}

std::pair<int, int> CDbSortSizeRule::DestinationLimits() const
{
    const std::string& tray = m_destination.GetCurrentString();
    if (std::ranges::find(kDbSortTrays, tray) == std::end(kDbSortTrays)) {
        OsLogError("'sortsizepaperdestination' contains an invalid value...%s", tray.c_str());
        return {-1, -1};
    }
    const std::string range = "sortsize" + tray + "length";
    return {m_sorter->RangeMin(range.c_str()), m_sorter->RangeMax(range.c_str())};
}

void CDbSortSizeRule::UpdateMinMax(const Room& room)
{
    const auto [min, max] = DestinationLimits();
    const bool between = m_mode == "between";
    m_length1.SetLimits(between || m_mode == "greaterthan" ? room.lower.value_or(min) : min,
                        between || m_mode == "lessthan" ? room.upper.value_or(max) : max);
    if (between)
        m_length2.SetLimits(m_length1.GetMin(), m_length1.GetMax());
}

void CDbSortSizeRule::SetSortSizeLength2(int length)
{
    m_length2.SetCurrent(m_mode == "between" ? std::max(length, m_length1.GetCurrent()) : length);
}

void CDbSortSizeRule::SetSortSizeLengthMode(const std::string& mode, const Room& room)
{
    m_mode.SetCurrentString(mode);
    m_length2.access = DbSortShown(m_mode == "between");
    UpdateMinMax(room);
    SetSortSizeLength2(m_length2.GetCurrent());
    m_length1.SetCurrent(m_length1.GetCurrent());
}

EOSSTS CDbSortSizeRule::Read(const DbSortElement& rule, const CDbSortSizeRule* other)
{
    const std::optional<Room> room = GetOtherRuleConstraints(other);
    if (!room) {
        OsLogError("Failed to get 'other' Rule's constraint data...");
        return OS_STS_FAIL;
    }
    UpdateMinMax(*room);
    for (const auto& [name, text, children] : rule.children) {
        if (name == kSizeDestination.id) {
            m_destination.SetCurrentString(text);
            UpdateMinMax(*room);
            m_length1.SetCurrent(m_length1.GetCurrent());
            m_length2.SetCurrent(m_length2.GetCurrent());
        } else if (name == kSizeMode.id) {
            SetSortSizeLengthMode(text, *room);
        } else if (name == kSizeLength1 || name == kSizeLength2) {
            const std::optional<int> length = DbSortNumber(text);
            if (!length)
                return OS_STS_FAIL;
            if (name == kSizeLength2) {
                SetSortSizeLength2(*length);
                continue;
            }
            m_length1.SetCurrent(*length);
            if (m_mode == "between" && m_length2.GetCurrent() < m_length1.GetCurrent())
                m_length2.SetCurrent(m_length1.GetCurrent());
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSizeRule::Validate(bool enabled)
{
    if (!m_sorter->ValidateChoice(kSizeDestination, m_destination) || !m_sorter->ValidateChoice(kSizeMode, m_mode))
        return OS_STS_FAIL;
    const auto [min, max] = DestinationLimits();
    if (max < 0)
        return OS_STS_FAIL;
    for (CDbSortRange* const length : {&m_length1, &m_length2}) {
        length->SetLimits(min, max);
        length->Snap();
    }
    if (m_mode == "between" && m_length2.GetCurrent() < m_length1.GetCurrent()) {
        OsLogError("'sortsizelength2' (%d) must be greater than 'sortsizelength1' (%d)...", m_length2.GetCurrent(),
                   m_length1.GetCurrent());
        return OS_STS_FAIL;
    }
    m_destination.access = m_mode.access = m_length1.access = DbSortShown(enabled);
    m_length2.access = DbSortShown(enabled && m_mode == "between");
    return OS_STS_SUCCESS;
}

void CDbSortSizeRule::Write(std::string& out) const
{
    DbSortWrite(out, 2, kSizeDestination.id, m_destination);
    DbSortWrite(out, 2, kSizeMode.id, m_mode);
    DbSortWrite(out, 2, kSizeLength1, m_length1);
    DbSortWrite(out, 2, kSizeLength2, m_length2);
}

// A rule whose mode another one has takes the first free one.
void CDbSortSizeRule::Report(std::string& out, const DbSortTaken& taken)
{
    const bool tray = !m_sorter->ReportEnum(out, kSizeDestination, m_destination).empty();
    if (const std::string shown = m_sorter->ReportEnum(out, kSizeMode, m_mode, taken); taken && !shown.empty())
        SetSortSizeLengthMode(shown, {});
    m_sorter->ReportRange(out, kSizeLength1, m_length1, tray);
    m_sorter->ReportRange(out, kSizeLength2, m_length2, tray);
}

void CDbSortSizeRule::ClearModifiedFlags()
{
    m_destination.modified = m_mode.modified = m_length1.modified = m_length2.modified = false;
}
