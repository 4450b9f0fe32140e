#define OS_UNIT "db_cdbsortpatchrule"

#include "db/sorting/db_cdbsortpatchrule.h"

#include <algorithm>

#include "os/core/os_habits.h"

namespace {

constexpr const char* kPatchTypes[] = {"patchtransfer", "patchtype1",  "patchtype2",  "patchtype3",  "patchtype4",
                                       "patchtype6",    "patchtype10", "patchtype11", "patchtype12", "patchtype13",
                                       "patchtype14",   "patchtype15", "all"};
constexpr DbSortChoice kPatchType = {"sortpatchtype", kPatchTypes};
constexpr DbSortChoice kPatchDeleteImage = {"sortpatchdeleteimage"};
constexpr DbSortChoice kPatchDestination = {"sortpatchpaperdestination", kDbSortTrays};
constexpr DbSortChoice kPatchFollowingMode = {"sortpatchfollowingmode", kDbSortFollowingModes};
constexpr DbSortChoice kPatchFollowingDestination = {"sortpatchfollowingpaperdestination", kDbSortTrays,
                                                     kPatchDestination.id};
constexpr char kPatchCount[] = "sortpatchfollowingcount";

}  // namespace

CDbSortPatchRule::CDbSortPatchRule(CDbSorter* sorter, const std::vector<CDbSortPatchRule>& others)
    : m_sorter(sorter), m_followingdestination(sorter->GetDefaultDestination())
{
    const auto taken = [&](std::string_view type) {
        return std::ranges::any_of(others, [&](const CDbSortPatchRule& other) { return other.m_pSortPatchType == type; });
    };
    if (const std::string type = taken("all") ? sorter->FirstFree(kPatchType, taken) : ""; !type.empty())
        m_pSortPatchType.SetCurrentString(type);
}

// The accesses of the other two follow from the mode.
void CDbSortPatchRule::SetSortPatchFollowingMode(const std::string& mode)
{
    m_pSortPatchFollowingMode.SetCurrentString(mode);
    m_pSortPatchFollowingCount.modified = m_followingdestination.modified = true;
}

EOSSTS CDbSortPatchRule::Read(const DbSortElement& rule, const CDbSortPatchRule*)
{
    for (const auto& [name, text, children] : rule.children) {
        if (name == kPatchType.id) {
            m_pSortPatchType.SetCurrentString(text);
            m_pSortPatchFollowingMode.modified = m_pSortPatchFollowingCount.modified = m_followingdestination.modified =
                true;
        } else if (name == kPatchDeleteImage.id) {
            m_pSortPatchDeleteImage.SetCurrentString(text);
        } else if (name == kPatchDestination.id) {
            m_destination.SetCurrentString(text);
        } else if (name == kPatchFollowingMode.id) {
            SetSortPatchFollowingMode(text);
        } else if (name == kPatchFollowingDestination.id) {
            m_followingdestination.SetCurrentString(text);
        } else if (name == kPatchCount) {
            const std::optional<int> count = DbSortNumber(text);
            if (!count || !m_pSortPatchFollowingCount.SetCurrentConstraints(*count, m_sorter->RangeMin(kPatchCount),
                                                                            m_sorter->RangeMax(kPatchCount)))
                return OS_STS_FAIL;
        }
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortPatchRule::Validate(bool enabled)
{
    if (!m_sorter->ValidateChoice(kPatchType, m_pSortPatchType) ||
        m_sorter->ValidateTrueFalse(kPatchDeleteImage.id, m_pSortPatchDeleteImage.GetCurrentString()) != OS_STS_SUCCESS ||
        !m_sorter->ValidateChoice(kPatchDestination, m_destination) ||
        !m_sorter->ValidateChoice(kPatchFollowingMode, m_pSortPatchFollowingMode) ||
        !m_sorter->ValidateChoice(kPatchFollowingDestination, m_followingdestination))
        return OS_STS_FAIL;
    m_pSortPatchFollowingCount.SetLimits(m_sorter->RangeMin(kPatchCount), m_sorter->RangeMax(kPatchCount));
    m_pSortPatchFollowingCount.Snap();

    if (enabled && GoesLast())
        SetSortPatchFollowingMode("none");
    m_pSortPatchType.access = m_pSortPatchDeleteImage.access = m_destination.access = DbSortShown(enabled);
    m_pSortPatchFollowingMode.access = enabled ? DbSortEnabled(!GoesLast()) : DB_ACCESS_HIDDEN;
    m_pSortPatchFollowingCount.access = DbSortShown(enabled && m_pSortPatchFollowingMode == "some");
    m_followingdestination.access = DbSortShown(enabled && m_pSortPatchFollowingMode != "none");
    return OS_STS_SUCCESS;
}

void CDbSortPatchRule::Write(std::string& out) const
{
    DbSortWrite(out, 2, kPatchType.id, m_pSortPatchType);
    DbSortWrite(out, 2, kPatchDeleteImage.id, m_pSortPatchDeleteImage);
    DbSortWrite(out, 2, kPatchDestination.id, m_destination);
    DbSortWrite(out, 2, kPatchFollowingMode.id, m_pSortPatchFollowingMode);
    DbSortWrite(out, 2, kPatchFollowingDestination.id, m_followingdestination);
    DbSortWrite(out, 2, kPatchCount, m_pSortPatchFollowingCount);
}

void CDbSortPatchRule::Report(std::string& out, const DbSortTaken& taken)
{
    m_sorter->ReportEnum(out, kPatchType, m_pSortPatchType, taken);
    m_sorter->ReportEnum(out, kPatchDeleteImage, m_pSortPatchDeleteImage);
    m_sorter->ReportEnum(out, kPatchDestination, m_destination);
    m_sorter->ReportEnum(out, kPatchFollowingMode, m_pSortPatchFollowingMode);
    m_sorter->ReportEnum(out, kPatchFollowingDestination, m_followingdestination);
    m_sorter->ReportRange(out, kPatchCount, m_pSortPatchFollowingCount);
}

void CDbSortPatchRule::ClearModifiedFlags()
{
    m_pSortPatchType.modified = m_pSortPatchDeleteImage.modified = m_destination.modified = false;
    m_pSortPatchFollowingMode.modified = m_pSortPatchFollowingCount.modified = m_followingdestination.modified = false;
}
