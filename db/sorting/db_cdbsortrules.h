#pragma once
// The features that are a switch and one list of rules: by patch code and by length.

#include "db/sorting/db_cdbsortfeature.h"
#include "db/sorting/db_cdbsortlist.h"
#include "db/sorting/db_cdbsortpatchrule.h"
#include "db/sorting/db_cdbsortsizerule.h"

template <class Rule>
class CDbSortRules final : public CDbSortFeature {
public:
    explicit CDbSortRules(CDbSorter* sorter) : CDbSortFeature(sorter, Rule::kFeature) {}

    std::unique_ptr<CDbSortFeature> Copy() const override { return std::make_unique<CDbSortRules>(*this); }
    void ClearModifiedFlags() override;
    EOSSTS BackupRule(const DbSortElement& item) override;
    void EndAdd(E_SORTER_REPORTCONTEXT, bool cancel) override;
    EOSSTS EndChange(E_SORTER_REPORTCONTEXT, bool cancel) override;
    void CancelEdit() override;
    EOSSTS DeleteRuleOrGroup(const DbSortElement& item) override;

private:
    EOSSTS Read(const DbSortElement& child) override;
    EOSSTS Check() override;
    void Write(std::string& out, bool report) override;
    static std::string RuleId(const DbSortElement& item);
    bool IsReported(size_t position) const;
    void MovePatchTypeAllRuleToLast();

    CDbSortList<Rule> m_rules;
};

extern template class CDbSortRules<CDbSortPatchRule>;
extern template class CDbSortRules<CDbSortSizeRule>;
using CDbSortPatch = CDbSortRules<CDbSortPatchRule>;
using CDbSortSize = CDbSortRules<CDbSortSizeRule>;
