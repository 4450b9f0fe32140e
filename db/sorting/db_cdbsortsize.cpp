// Reads and checks the size feature's XML and works out how one size rule limits another. Entering
// a rule's element finds or creates the rule, takes limits from the other rule into m_lower and
// m_upper, and passes them on through UpdateMinMax before the lengths are read. Leaving the
// element clears both limits, and so does the end of Validate, so they apply only around the
// reading of a rule.
#define OS_UNIT "db_cdbsortsize"

#include "db/sorting/db_cdbsortsize.h"

#include "os/core/os_habits.h"

namespace {

// The number is the depth of an element. A handler's name is made of the names on the path to it,
// so a change here needs the same change in the handlers below.
constexpr DbSortElement kSizeElements[] = {
    {0, "sortsizeconfig", DbSortElement::EnterExit},
    {1, "sortsizeenable"},
    {1, "sortsizerule", DbSortElement::EnterExit},
    {2, "sortmgrid"},
    {2, "sortsizepaperdestination"},
    {2, "sortsizelengthmode"},
    {2, "sortsizelength1"},
    {2, "sortsizelength2"},
};
constexpr DbSortTemplate kSizeTemplate = {"dbsortsize", "CDbSortSize", kSizeElements};

}  // namespace

// clang-format off
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortSize, ExitSortsizeconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeenable, SetSortSizeEnable(content));
// Must succeed before the handlers of the inner elements run, since they dereference m_rule.
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizerule, EnterLimitedRule(content));
DB_SORT_HANDLER(CDbSortSize, ExitSortsizeconfigSortsizerule, ExitLimitedRule());
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortmgrid, EnterRuleId(content));
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizepaperdestination, Read(*m_rule, &CDbSortSizeRule::SetSortSizePaperDestination, content));
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizelengthmode, Read(*m_rule, &CDbSortSizeRule::SetSortSizeLengthMode, content));
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizelength1, Read(*m_rule, &CDbSortSizeRule::SetSortSizeLength1, content));
DB_SORT_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizelength2, Read(*m_rule, &CDbSortSizeRule::SetSortSizeLength2, content));
// clang-format on

CDbSortSize::CDbSortSize(CDbSorter* sorter) : CDbSortRules(sorter, DB_SORTER_FEATURE_SIZE, kSizeTemplate)
{
    Cleanup();
}

bool CDbSortSize::IsLengthModeInUse(const char* mode, std::string_view asking) const
{
    return IsInUse(&CDbSortSizeRule::GetSortSizeLengthMode, mode, asking);
}

EOSSTS CDbSortSize::GetOtherRuleConstraints(const CDbSortSizeRule& rule)
{
    // Cleared first, so that each early return leaves no limits from an earlier rule.
    ClearOtherRuleConstraints();
    // The first rule looks at the second, and any other looks at the first. A rule under
    // construction isn't in the list yet: at position 0 of an empty list it finds nothing at 1 and
    // stays unlimited.
    const CDbSortSizeRule* const other = m_rules.At(rule.GetSortMgrId() == DbSortId(0) ? 1 : 0);
    if (!other || m_pDbSorter->IsLoading())
        return OS_STS_SUCCESS;
    const std::string_view mode = other->GetSortSizeLengthMode();
    // The limits are the edges of what the other rule leaves free. If it takes lengths below 7200,
    // this one starts at 7200. If it takes 7200 to 18000, the upper limit is 7200 and the lower
    // 18000: "lessthan" uses just the first and "greaterthan" just the second.
    if (mode == "lessthan") {
        m_lower = other->GetSortSizeLength1();
    } else if (mode == "greaterthan") {
        m_upper = other->GetSortSizeLength1();
    } else if (mode == "between") {
        m_upper = other->GetSortSizeLength1();
        m_lower = other->GetSortSizeLength2();
    } else {
        OsLogSerious("We don't have a valid length mode...<%s>", other->GetSortSizeLengthMode());
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSize::EnterLimitedRule(const char* content)
{
    if (const EOSSTS status = EnterRule(content))
        return status;
    if (GetOtherRuleConstraints(*m_rule) != OS_STS_SUCCESS) {
        OsLogError("Failed to get 'other' Rule's constraint data...");
        return OS_STS_FAIL;
    }
    // A rule that was found still has the limits of its last use, so they are worked out anew.
    m_rule->UpdateMinMax();
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortSize::ExitLimitedRule()
{
    ClearOtherRuleConstraints();
    return ExitRule();
}

EOSSTS CDbSortSize::Validate(const char* xml, bool parsed)
{
    const EOSSTS status = CDbSortRules::Validate(xml, parsed);
    ClearOtherRuleConstraints();  // a reading that fails doesn't reach the end of its rule
    return status;
}

void CDbSortSize::DumpCurrent()
{
    OsLogDebug("Sort Size Config.................................");
    OsLogDebug("   SortSizeEnable............................<%s>", GetSortSizeEnable());
    DumpRules();
}
