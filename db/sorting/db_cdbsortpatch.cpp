// Reads, orders and dumps the patch rules, while the handling of the list itself comes from
// CDbSortRules. In a document, entering a sortpatchrule begins a rule, the elements inside it fill
// the rule that m_rule refers to, and leaving it ends the rule.
#define OS_UNIT "db_cdbsortpatch"

#include "db/sorting/db_cdbsortpatch.h"

#include "os/core/os_habits.h"

namespace {

// Rows at depth 2 lie inside sortpatchrule, so their handlers carry both outer names before their
// own.
constexpr DbSortElement kPatchElements[] = {
    {0, "sortpatchconfig", DbSortElement::EnterExit},
    {1, "sortpatchenable"},
    {1, "sortpatchrule", DbSortElement::EnterExit},
    {2, "sortmgrid"},
    {2, "sortpatchtype"},
    {2, "sortpatchdeleteimage"},
    {2, "sortpatchpaperdestination"},
    {2, "sortpatchfollowingmode"},
    {2, "sortpatchfollowingcount"},
    {2, "sortpatchfollowingpaperdestination"},
};
constexpr DbSortTemplate kPatchTemplate = {"dbsortpatch", "CDbSortPatch", kPatchElements};

}  // namespace

// clang-format off
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortPatch, ExitSortpatchconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchenable, SetSortPatchEnable(content));
// Has to come before the handlers of the inner elements, which dereference m_rule without a test.
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchrule, EnterRule(content));
DB_SORT_HANDLER(CDbSortPatch, ExitSortpatchconfigSortpatchrule, ExitRule());
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortmgrid, EnterRuleId(content));
// While stored rules are loaded, Read skips an empty text, and a refused one marks the rule
// unusable but still returns success, so that reading goes on. Otherwise the setter's error is
// returned.
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchtype, Read(*m_rule, &CDbSortPatchRule::SetSortPatchType, content));
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchdeleteimage, Read(*m_rule, &CDbSortPatchRule::SetSortPatchDeleteImage, content));
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchpaperdestination, Read(*m_rule, &CDbSortPatchRule::SetSortPatchPaperDestination, content));
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchfollowingmode, Read(*m_rule, &CDbSortPatchRule::SetSortPatchFollowingMode, content));
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchfollowingcount, Read(*m_rule, &CDbSortPatchRule::SetSortPatchFollowingCount, content));
DB_SORT_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchfollowingpaperdestination, Read(*m_rule, &CDbSortPatchRule::SetSortPatchFollowingPaperDestination, content));
// clang-format on

CDbSortPatch::CDbSortPatch(CDbSorter* sorter) : CDbSortRules(sorter, DB_SORTER_FEATURE_PATCH, kPatchTemplate)
{
    Cleanup();
}

bool CDbSortPatch::IsPatchTypeInUse(const char* type, std::string_view asking) const
{
    // The asking rule's own id is passed along, so that keeping its type doesn't count as a clash.
    return IsInUse(&CDbSortPatchRule::GetSortPatchType, type, asking);
}

void CDbSortPatch::MovePatchTypeAllRuleToLast()
{
    // The other rules keep their order. With the rule for all at 0 and selected, followed by two
    // others, it ends at 2, the others become 0 and 1, and the selection changes to 2.
    m_rules.MoveToEnd([](const CDbSortPatchRule& rule) { return rule.IsForAll(); });
}

void CDbSortPatch::DumpCurrent()
{
    OsLogDebug("Sort Patch Config................................");
    OsLogDebug("   SortPatchEnable............................<%s>", GetSortPatchEnable());
    DumpRules();
}
