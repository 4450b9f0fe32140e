/*
 * Adds to the general list of rules what patch codes need: a test whether a type is already taken,
 * and an order that keeps the rule for all codes behind the specific ones. PutInOrder is the hook
 * through which that order is restored after an edit.
 */
#pragma once
// Sheets with a patch code, and those behind them, go to a tray. The rule for "all" codes is the last.

#include "db/sorting/db_cdbsortpatchrule.h"

class CDbSortPatch final : public CDbSortRules<CDbSortPatchRule> {
public:
    explicit CDbSortPatch(CDbSorter* sorter);

    bool IsPatchTypeInUse(const char* type, std::string_view asking) const;  // by a rule with another id
    void PutInOrder() override { MovePatchTypeAllRuleToLast(); }

private:
    // One handler for entering each element of the table in the source file, and one more for
    // leaving where it says EnterExit: ten rows, two of them so marked, make twelve.
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfig);
    OS_XML_HANDLER(CDbSortPatch, ExitSortpatchconfig);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchenable);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchrule);
    OS_XML_HANDLER(CDbSortPatch, ExitSortpatchconfigSortpatchrule);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortmgrid);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchtype);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchdeleteimage);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchpaperdestination);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchfollowingmode);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchfollowingcount);
    OS_XML_HANDLER(CDbSortPatch, EnterSortpatchconfigSortpatchruleSortpatchfollowingpaperdestination);

    EOSSTS SetSortPatchEnable(const char* text) { return SetEnable(text); }
    const char* GetSortPatchEnable() const { return m_enable.GetCurrentString(); }
    void MovePatchTypeAllRuleToLast();

    // The rule is handed this feature's address, which stays valid because a feature can't be
    // copied.
    CDbSortPatchRule NewRule(int position) override { return {position, m_pDbSorter, this}; }
    void DumpCurrent() override;
};
