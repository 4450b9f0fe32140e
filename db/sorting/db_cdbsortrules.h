#pragma once
// What sorting by patch and by size share: a switch and one list of rules, each with a value that is its alone.

#include "db/sorting/db_cdbsortfeature.h"
#include "db/sorting/db_cdbsortlist.h"

class CDbSortRule : public CDbSortItem {
protected:
    using CDbSortItem::CDbSortItem;

    // While a rule is edited, its report doesn't offer what other rules have, and shows the first free value in place of
    // such a one. Answers what it has shown then, else null.
    const char* ReportEnum(std::string& out, const DbSortSetting& setting, const CDbSortString& value,
                           const DbSortTaken& taken, const char* what) const;
};

template <class Rule>
class CDbSortRules : public CDbSortFeature {
public:
    void ClearModifiedFlags() override;
    EOSSTS BackupRule(const char* request) override;
    EOSSTS RestoreBackupRule(const char* request) override;
    EOSSTS ClearBackupRule(const char* request) override;
    EOSSTS DeleteRuleOrGroup(const char* request) override { return DeleteRule(request); }
    void EndAdd(E_SORTER_REPORTCONTEXT level, bool cancel) override;
    void EndChange(E_SORTER_REPORTCONTEXT, bool cancel) override { m_rules.EndChange(cancel); }

protected:
    using CDbSortFeature::CDbSortFeature;

    virtual Rule NewRule(int position) = 0;

    EOSSTS EnterRule(const char* content);
    EOSSTS EnterRuleId(const char* id) { return *id ? NoteId(m_pDbSorter->GetEdit().ruleid, id, *m_rule) : OS_STS_SUCCESS; }
    EOSSTS ExitRule();
    // Whether a rule but the asking one has this text in that value.
    bool IsInUse(const char* (Rule::*value)() const, std::string_view text, std::string_view asking) const;
    void DumpRules() const;

    void Initialize() override { m_rules.Clear(); }

    CDbSortList<Rule> m_rules;
    Rule* m_rule = nullptr;  // the one whose element is being read

private:
    int GetMaxRules() { return GetLimit(GetNames().inquiry + std::string("rulecount")); }
    void SetSelectedRule(const std::string& id) { m_rules.Select(id); }
    EOSSTS DeleteRule(const char* request);
    EOSSTS CreateRule();
    EOSSTS LocateRule(std::string_view id);
    Rule* NamedRule(const char* request, const char* adjective);

    void ReadLimits() override { m_rules.SetLimit(GetMaxRules()); }
    Undo Keep() override { return KeepValues(m_enable, m_rules); }
    EOSSTS Check() override;
    void Write(std::string& out, bool report) override;
};
