// Holds one patch-sorting rule: takes its values as text, checks them and writes them back as XML.
// The table kFields ties each value to its setting, and the constructor, the setters, the check
// and the writers reach the values or their ids through it. Validate has to run after the setters,
// since it brings the count's limits up to date and derives access from the feature's switch and
// the patch type. The feature is asked which types other rules hold, so that a new or edited rule
// can show a free one.
#define OS_UNIT "db_cdbsortpatchrule"

#include "db/sorting/db_cdbsortpatchrule.h"

#include "db/sorting/db_cdbsortpatch.h"
#include "os/core/os_habits.h"

// clang-format off
constinit const DbSortField<CDbSortPatchRule> CDbSortPatchRule::kFields[] = {
    {&CDbSortPatchRule::m_type,                 "      m_pSortPatchType.....................", {"sortpatchtype", s_sortPatchTypeUI}},
    {&CDbSortPatchRule::m_deleteimage,          "      m_pSortPatchDeleteImage..............", {"sortpatchdeleteimage"}},
    {&CDbSortPatchRule::m_destination,          "      SortPatchPaperDestination............", {"sortpatchpaperdestination", s_sortPatchPaperDestinationUI}},
    {&CDbSortPatchRule::m_followingmode,        "      m_pSortPatchFollowingMode............", {"sortpatchfollowingmode", s_sortPatchFollowingModeUI}},
    {&CDbSortPatchRule::m_followingcount,       "      m_pSortPatchFollowingCount...........", "sortpatchfollowingcount"},
    {&CDbSortPatchRule::m_followingdestination, "      SortPatchFollowingPaperDestination...",
     {.id = "sortpatchfollowingpaperdestination", .order = s_sortPatchFollowingPaperDestinationUI, .list = "sortpatchpaperdestination"}},
};
// clang-format on

CDbSortPatchRule::CDbSortPatchRule(int position, CDbSorter* sorter, CDbSortPatch* feature)
    : CDbSortRule(sorter, position), m_feature(feature)
{
    // The loop writes through a field's text member, so the list has string values only. The count
    // is a range and gets its start further down.
    constexpr std::pair<Value, const char*> kUsual[] = {
        {Type, "all"}, {DeleteImage, "false"}, {Destination, "rearexit"}, {FollowingMode, "none"}};
    for (const auto& [value, usual] : kUsual)
        (this->*kFields[value].text).SetCurrentString(sorter->FirstValue(kFields[value].setting, usual));
    m_followingdestination.SetCurrentString(sorter->GetDefaultDestination(kFields[FollowingDestination].setting));
    // The count begins at 0 whatever the minimum is. Validate hands it to ValidateRange later,
    // with the limits of that moment.
    m_followingcount = {0, GetSortPatchFollowingCountMin(), GetSortPatchFollowingCountMax(), 1};
    // Comes after the loop, which has set the type that is tested here. If another rule already
    // has "all", the first free type takes its place; if none is free, the type stays as it is.
    if (Taken()(GetSortPatchType()))
        if (const char* const type = sorter->FirstFree(kFields[Type].setting, Taken()))
            m_type.SetCurrentString(type);
}

DbSortTaken CDbSortPatchRule::Taken() const
{
    // The rule's own id goes along so that the feature can tell it from the others. The function
    // returned holds this rule's address and must not outlive it.
    return [this](const char* type) { return m_feature->IsPatchTypeInUse(type, GetSortMgrId()); };
}

int CDbSortPatchRule::GetSortPatchFollowingCountMin() const
{
    // Asked of the sorter at each call and not kept, so a range that changes there reaches the
    // count at the next Validate.
    return m_pDbSorter->RangeGetMin(kFields[FollowingCount].setting.id);
}

int CDbSortPatchRule::GetSortPatchFollowingCountMax() const
{
    return m_pDbSorter->RangeGetMax(kFields[FollowingCount].setting.id);
}

// A value marks those whose access follows from it.

EOSSTS CDbSortPatchRule::SetSortPatchType(const char* text)
{
    // Marked before the text is set, so these three count as modified even when SetSortString
    // fails.
    for (const Value dependent : {FollowingMode, FollowingCount, FollowingDestination})
        kFields[dependent].Of(*this).SetModified();
    const EOSSTS status = CDbSorter::SetSortString(m_type, text, kFields[Type].setting.id);
    if (status != OS_STS_SUCCESS)
        OsLogError("SetSortPatchType() failed...%d", status);
    return status;
}

EOSSTS CDbSortPatchRule::SetSortPatchDeleteImage(const char* text)
{
    return CDbSorter::SetSortString(m_deleteimage, text, kFields[DeleteImage].setting.id);
}

EOSSTS CDbSortPatchRule::SetSortPatchPaperDestination(const char* text)
{
    return CDbSorter::SetSortString(m_destination, text, kFields[Destination].setting.id);
}

EOSSTS CDbSortPatchRule::SetSortPatchFollowingMode(const char* text)
{
    const EOSSTS status = SetFollowingMode(text, kFields[FollowingMode].setting.id);
    if (status != OS_STS_SUCCESS)
        OsLogError("SetSortPatchFollowingMode() failed...%d", status);
    return status;
}

EOSSTS CDbSortPatchRule::SetSortPatchFollowingCount(const char* text)
{
    return CDbSorter::SetSortRange(m_followingcount, text, GetSortPatchFollowingCountMin(), GetSortPatchFollowingCountMax());
}

EOSSTS CDbSortPatchRule::SetSortPatchFollowingPaperDestination(const char* text)
{
    return CDbSorter::SetSortString(m_followingdestination, text, kFields[FollowingDestination].setting.id);
}

EOSSTS CDbSortPatchRule::Validate()
{
    const DbSortSetting& deleteimage = kFields[DeleteImage].setting;
    // The chain ends at the first value that fails. The conditional binds more loosely than ||, so
    // Refuse belongs to the true/false branch, and its answer is then the result for that value.
    const bool valid =
        IsListed(kFields[Type].setting, m_type) &&
        (m_deleteimage == "" ? IsListed(deleteimage, m_deleteimage)
                             : CDbSorter::ValidateTrueFalse(deleteimage.id, m_deleteimage) == OS_STS_SUCCESS ||
                                   Refuse(deleteimage, m_deleteimage)) &&
        IsListed(kFields[Destination].setting, m_destination) && IsListed(kFields[FollowingMode].setting, m_followingmode) &&
        IsListed(kFields[FollowingDestination].setting, m_followingdestination);
    if (!valid)
        return OS_STS_FAIL;
    // The limits go in first because ValidateRange works on the range it is given. No status is
    // taken from it, so the count can't fail the rule.
    m_followingcount.SetMin(GetSortPatchFollowingCountMin());
    m_followingcount.SetMax(GetSortPatchFollowingCountMax());
    CDbSorter::ValidateRange(m_followingcount, /*snap=*/true);

    const bool enabled = m_feature->IsEnabled();
    for (const Value value : {Type, DeleteImage, Destination, FollowingMode})
        kFields[value].Of(*this).SetAccess(DbSortShown(enabled));
    // A rule for all types gets its following mode set back and disabled. This has to come after
    // the loop above, which would otherwise overwrite the disabled access.
    if (enabled && IsForAll()) {
        SetSortPatchFollowingMode(m_pDbSorter->FirstValue(kFields[FollowingMode].setting, "none").c_str());
        m_followingmode.SetAccess(DB_ACCESS_DISABLED);
    }
    SetFollowingAccess(enabled);
    return OS_STS_SUCCESS;
}

// ReportEnum may show a free type in place of a taken one, but this method is const and drops its
// answer, so m_type keeps its old text.
void CDbSortPatchRule::ReconstructXML(std::string& out, bool report) const
{
    WriteHead(out, 1, kElement, report);
    if (report)
        ReportEnum(out, kFields[Type].setting, m_type, Taken(), "Patch Type");
    else
        WriteField(out, 2, kFields[Type], report);
    for (const Value value : {DeleteImage, Destination, FollowingMode, FollowingDestination, FollowingCount})
        WriteField(out, 2, kFields[value], report);
    DbSortClose(out, 1, kElement);
}

void CDbSortPatchRule::ClearModifiedFlags()
{
    ClearFields(kFields);
}

void CDbSortPatchRule::Dump() const
{
    DumpLine("   Rule................................", GetSortMgrId());
    DumpFields(kFields);
}
