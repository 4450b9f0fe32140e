// Holds one size rule and keeps its lengths within what its tray and the other rule allow. Each
// setter that changes the tray, the mode or a length calls UpdateMinMax first and then moves the
// lengths into the new limits. Validate goes by the tray's limits alone and decides which values
// are shown. In a report, an edited rule may also take over a free mode, which changes its limits
// and lengths before they are written.
#define OS_UNIT "db_cdbsortsizerule"

#include "db/sorting/db_cdbsortsizerule.h"

#include "db/sorting/db_cdbsortsize.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"

namespace {

// A tray that isn't listed here has no range, and TrayRange refuses it.
constexpr OsRow<const char*, const char*> kSizeTrayRanges[] = {
    {"lowertray", "sortsizelowertraylength"},
    {"uppertray", "sortsizeuppertraylength"},
    {"rearexit", "sortsizerearexitlength"},
};

// In 1/1200 inch.
constexpr int kSizeStep = 12;
// In these units a step of 12 is a hundredth of an inch, 7200 is 6 inches and 18000 is 15.
constexpr int kSizeFirstLength1 = 7200;
constexpr int kSizeFirstLength2 = 18000;

}  // namespace

// clang-format off
constinit const DbSortField<CDbSortSizeRule> CDbSortSizeRule::kFields[] = {
    {&CDbSortSizeRule::m_destination, "      SortSizePaperDestination............", {"sortsizepaperdestination", s_sortSizePaperDestinationUI}},
    {&CDbSortSizeRule::m_mode,        "      SortSizeLengthMode...............",    {"sortsizelengthmode", s_sortSizeLengthModeUI}},
    {&CDbSortSizeRule::m_length1,     "      SortSizeLength1..............",        "sortsizelength1"},
    {&CDbSortSizeRule::m_length2,     "      SortSizeLength2..............",        "sortsizelength2"},
};
// clang-format on

// It begins as "between", the one mode in which both lengths get limits.
CDbSortSizeRule::CDbSortSizeRule(int position, CDbSorter* sorter, CDbSortSize* feature)
    : CDbSortRule(sorter, position), m_feature(feature),
      m_destination(sorter->GetDefaultDestination(kFields[Destination].setting)), m_mode("between"),
      m_length1(0, 0, 0, kSizeStep), m_length2(m_length1)
{
    // The order matters: UpdateMinMax reads the limits that this call leaves in the feature, and
    // the lengths are then clamped to the result.
    feature->GetOtherRuleConstraints(*this);
    UpdateMinMax();
    m_length1.SetCurrent(kSizeFirstLength1, /*clamp=*/true);
    m_length2.SetCurrent(kSizeFirstLength2, /*clamp=*/true);
    // Replaces the starting mode, so limits, lengths and the access of the second length are
    // worked out once more.
    SetSortSizeLengthMode(sorter->FirstValue(kFields[Mode].setting, "lessthan").c_str());
}

// The limits

const char* CDbSortSizeRule::TrayRange() const
{
    for (const auto& [tray, range] : kSizeTrayRanges)
        if (m_destination == tray)
            return range;
    Refuse(kFields[Destination].setting, m_destination);
    return nullptr;
}

int CDbSortSizeRule::GetCurrentPaperDestinationMinValue() const
{
    const char* const range = TrayRange();
    // Without a tray both limits become -1. Validate calls TrayRange before it sets limits, so it
    // never works with this value.
    return range ? m_pDbSorter->RangeGetMin(range) : -1;
}

int CDbSortSizeRule::GetCurrentPaperDestinationMaxValue() const
{
    const char* const range = TrayRange();
    return range ? m_pDbSorter->RangeGetMax(range) : -1;
}

void CDbSortSizeRule::SetTrayLimits(CDbSortRange& length) const
{
    length.SetMin(GetCurrentPaperDestinationMinValue());
    length.SetMax(GetCurrentPaperDestinationMaxValue());
}

void CDbSortSizeRule::UpdateMinMax()
{
    // Starting from the tray's limits drops those that another rule set earlier.
    SetTrayLimits(m_length1);
    // "greaterthan" is open upwards, so only the lower limit matters to it, and "lessthan" needs
    // only the upper one. Without a limit from the feature, the tray's stays.
    if (IsBetween() || m_mode == "greaterthan")
        m_length1.SetMin(m_feature->GetLowerLimit().value_or(m_length1.GetMin()));
    if (IsBetween() || m_mode == "lessthan")
        m_length1.SetMax(m_feature->GetUpperLimit().value_or(m_length1.GetMax()));
    // In the other modes the second length isn't used and keeps the limits it had.
    if (IsBetween()) {
        m_length2.SetMin(m_length1.GetMin());
        m_length2.SetMax(m_length1.GetMax());
    }
}

// The values

void CDbSortSizeRule::SetLength2(int length)
{
    // With a first length of 9000, a second of 8000 becomes 9000. The clamp comes last, so the
    // range's limits win over the first length.
    m_length2.SetCurrent(IsBetween() ? std::max(length, GetSortSizeLength1()) : length, /*clamp=*/true);
}

EOSSTS CDbSortSizeRule::SetSortSizePaperDestination(const char* text)
{
    if (const EOSSTS status = CDbSorter::SetSortString(m_destination, text, kFields[Destination].setting.id))
        return status;
    // The new tray may have a shorter or longer range, so both lengths are moved into it at once.
    UpdateMinMax();
    m_length1.SetCurrent(GetSortSizeLength1(), /*clamp=*/true);
    m_length2.SetCurrent(GetSortSizeLength2(), /*clamp=*/true);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSizeRule::SetSortSizeLengthMode(const char* text)
{
    if (const EOSSTS status = CDbSorter::SetSortString(m_mode, text, kFields[Mode].setting.id))
        return status;
    m_length2.SetAccess(DbSortShown(IsBetween()));
    // Must follow the change of m_mode, which decides the limits that apply.
    UpdateMinMax();
    SetLength2(GetSortSizeLength2());
    m_length1.SetCurrent(GetSortSizeLength1(), /*clamp=*/true);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSizeRule::SetSortSizeLength1(const char* text)
{
    const std::optional<int> length = DbSortNumber(text);
    if (!length)
        return OS_STS_FAIL;
    UpdateMinMax();
    m_length1.SetCurrent(*length, /*clamp=*/true);
    // Raising the first length takes the second with it: from 7200 and 18000, a first length of
    // 19200 gives 19200 for both, if the limits allow it.
    if (IsBetween() && GetSortSizeLength2() < GetSortSizeLength1())
        SetLength2(GetSortSizeLength1());
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSizeRule::SetSortSizeLength2(const char* text)
{
    const std::optional<int> length = DbSortNumber(text);
    if (!length)
        return OS_STS_FAIL;
    SetTrayLimits(m_length2);  // in a mode that doesn't use it no other rule limits it: a stored rule reads back as it was
    // For "between" this replaces the tray's limits just set by the narrower ones shared with the
    // first length.
    UpdateMinMax();
    if (IsBetween())  // the rule that limited the first length may have gone
        m_length1.SetCurrent(GetSortSizeLength1(), /*clamp=*/true);
    SetLength2(*length);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSizeRule::Validate()
{
    // TrayRange comes last and guards the loop below, which needs a real range.
    if (!IsListed(kFields[Destination].setting, m_destination) || !IsListed(kFields[Mode].setting, m_mode) || !TrayRange())
        return OS_STS_FAIL;
    for (CDbSortRange* const length : {&m_length1, &m_length2}) {
        SetTrayLimits(*length);
        CDbSorter::ValidateRange(*length, /*snap=*/true);
    }
    // Tested after the lengths are adjusted, so it judges the values that stay. Equal lengths
    // pass.
    if (IsBetween() && GetSortSizeLength2() < GetSortSizeLength1()) {
        OsLogError("'sortsizelength2' (%d) must be greater than 'sortsizelength1' (%d)...", GetSortSizeLength2(),
                   GetSortSizeLength1());
        return OS_STS_FAIL;
    }
    for (const Value value : {Destination, Mode, Length1, Length2})
        kFields[value].Of(*this).SetAccess(DbSortShown(m_feature->IsEnabled() && (value != Length2 || IsBetween())));
    return OS_STS_SUCCESS;
}

// The forms

void CDbSortSizeRule::ReconstructXML(std::string& out, bool report)
{
    WriteHead(out, 1, kElement, report);
    if (report)
        Report(out);
    else
        for (const auto& field : kFields)
            WriteField(out, 2, field, report);
    DbSortClose(out, 1, kElement);
}

void CDbSortSizeRule::Report(std::string& out)
{
    WriteField(out, 2, kFields[Destination], /*report=*/true);
    const auto taken = [this](const char* mode) { return m_feature->IsLengthModeInUse(mode, GetSortMgrId()); };
    // The mode comes before the lengths because setting it can move them. The copy is needed as
    // the answer may point into m_mode, the very text that the setter replaces.
    if (const char* const shown = ReportEnum(out, kFields[Mode].setting, m_mode, taken, "Length Mode"))
        SetSortSizeLengthMode(std::string(shown).c_str());
    // Their limits are the tray's.
    m_pDbSorter->ReportRange(out, kFields[Length1].setting.id, m_length1, /*force=*/m_destination.IsModified());
    // A new tray brings new limits, so both ranges are reported then even if the lengths stayed
    // the same.
    m_pDbSorter->ReportRange(out, kFields[Length2].setting.id, m_length2, /*force=*/m_destination.IsModified());
}

void CDbSortSizeRule::ClearModifiedFlags()
{
    ClearFields(kFields);
}

void CDbSortSizeRule::Dump() const
{
    DumpLine("   Rule................................", GetSortMgrId());
    DumpFields(kFields);
}
