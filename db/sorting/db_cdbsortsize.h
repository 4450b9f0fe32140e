#pragma once
// Sheets that are shorter than, longer than or between given lengths go to a tray.

#include "db/sorting/db_cdbsortsizerule.h"

class CDbSortSize final : public CDbSortRules<CDbSortSizeRule> {
public:
    explicit CDbSortSize(CDbSorter* sorter);

    bool IsLengthModeInUse(const char* mode, std::string_view asking) const;  // by a rule with another id
    // While a rule's element is read, the first other rule keeps its lengths out of its own range.
    EOSSTS GetOtherRuleConstraints(const CDbSortSizeRule& rule);
    std::optional<int> GetLowerLimit() const { return m_lower; }
    std::optional<int> GetUpperLimit() const { return m_upper; }
    EOSSTS Validate(const char* xml, bool parsed) override;

private:
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfig);
    OS_XML_HANDLER(CDbSortSize, ExitSortsizeconfig);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeenable);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizerule);
    OS_XML_HANDLER(CDbSortSize, ExitSortsizeconfigSortsizerule);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortmgrid);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizepaperdestination);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizelengthmode);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizelength1);
    OS_XML_HANDLER(CDbSortSize, EnterSortsizeconfigSortsizeruleSortsizelength2);

    EOSSTS SetSortSizeEnable(const char* text) { return SetEnable(text); }
    const char* GetSortSizeEnable() const { return m_enable.GetCurrentString(); }
    EOSSTS EnterLimitedRule(const char* content);
    EOSSTS ExitLimitedRule();
    void ClearOtherRuleConstraints() { m_lower = m_upper = std::nullopt; }

    CDbSortSizeRule NewRule(int position) override { return {position, m_pDbSorter, this}; }
    void DumpCurrent() override;

    std::optional<int> m_lower;
    std::optional<int> m_upper;
};
