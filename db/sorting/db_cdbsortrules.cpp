// Runs a feature's list of rules, in one template that serves both patch and size. While XML is
// read, EnterRule appends or finds a rule and leaves it in m_rule, the handlers of the inner
// elements fill it, and ExitRule lets go of it. Check validates the rules and sets their access,
// and Write puts them out, in some reports with the id of the edited rule. A change starts with
// BackupRule and ends with RestoreBackupRule, which cancels it, or ClearBackupRule, which keeps
// it.
#define OS_UNIT "db_cdbsortrules"

#include "db/sorting/db_cdbsortrules.h"

#include "db/sorting/db_cdbsortpatchrule.h"
#include "db/sorting/db_cdbsortsizerule.h"
#include "os/core/os_habits.h"

const char* CDbSortRule::ReportEnum(std::string& out, const DbSortSetting& setting, const CDbSortString& value,
                                    const DbSortTaken& taken, const char* what) const
{
    const E_SORTER_CMD_ACTION command = m_pDbSorter->GetCmdAction();
    const bool edited =
        command == SORTER_CMD_ADDBEGIN || command == SORTER_CMD_CHANGEBEGIN || command == SORTER_CMD_SETTINGCHANGED;
    // Outside these three commands, or for a value the sorter doesn't report, the list goes out
    // without regard to other rules, and null tells the caller that nothing was replaced.
    if (!edited || !m_pDbSorter->IsReported(value.IsModified())) {
        m_pDbSorter->ReportEnum(out, setting, value);
        return nullptr;
    }
    const char* const current =
        taken(value.GetCurrentString()) ? m_pDbSorter->FirstFree(setting, taken) : value.GetCurrentString();
    // The value is taken and no free one is left, so nothing is written for this setting.
    if (!current) {
        OsLogSerious("Error finding current %s...", what);
        return nullptr;
    }
    // The replacement goes into a copy, as the rule itself isn't to change here. A caller that
    // wants it must set it from the answer.
    CDbSortString shown = value;
    shown.SetCurrentString(current);
    m_pDbSorter->ReportEnum(out, setting, shown, taken);
    return current;
}

// Reading. A set and the begin of an add append a rule for each element; the other commands that read find one.

template <class Rule>
EOSSTS CDbSortRules<Rule>::EnterRule(const char* content)
{
    const E_SORTER_CMD_ACTION command = m_pDbSorter->GetCmdAction();
    if (command == SORTER_CMD_SET || command == SORTER_CMD_ADDBEGIN)
        return CreateRule();
    // An id in the element's content comes before the one noted in the edit.
    const std::string id = DbSortFirstId(content);
    return LocateRule(id.empty() ? m_pDbSorter->GetEdit().ruleid : id);
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::CreateRule()
{
    // While loading, a full list doesn't stop a further rule from being read.
    if (m_rules.IsFull() && !m_pDbSorter->IsLoading()) {
        OsLogError("Too many Sort %s Rules. We already have <%d>...", GetNames().title, m_rules.Count());
        return OS_STS_FAIL;
    }
    // Write looks for this context to recognize the report of an added rule.
    if (m_pDbSorter->IsAdding())
        m_pDbSorter->SetReportContext(SORTER_REPORTCONTEXT_RULE);
    // The count before the append is the new rule's position, so the first rule gets 0. m_rule
    // then points to the rule just appended.
    m_rule = m_rules.Append(NewRule(m_rules.Count()), m_pDbSorter->IsAdding());
    return OS_STS_SUCCESS;
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::LocateRule(std::string_view id)
{
    m_rule = m_rules.FindOrLast(id);
    if (m_rule)
        SetSelectedRule(m_rule->GetSortMgrId());
    else if (id.empty())
        OsLogError("No Sort %s Rules are defined. We can't update it <%d>...", GetNames().title, m_rules.Count());
    else
        OsLogError("Couldn't find %s Rule <%s>...", GetNames().title, std::string(id).c_str());
    return m_rule ? OS_STS_SUCCESS : OS_STS_FAIL;
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::ExitRule()
{
    m_rule = nullptr;
    return OS_STS_SUCCESS;
}

template <class Rule>
bool CDbSortRules<Rule>::IsInUse(const char* (Rule::*value)() const, std::string_view text, std::string_view asking) const
{
    // The text is a string_view, so == compares characters and not pointers. Leaving out the
    // asking id keeps a rule from finding its own value taken.
    return std::ranges::any_of(m_rules,
                               [&](const Rule& rule) { return rule.GetSortMgrId() != asking && (rule.*value)() == text; });
}

// Checking and writing

template <class Rule>
EOSSTS CDbSortRules<Rule>::Check()
{
    // Loading drops the rules that fail, so one bad stored rule doesn't cost the whole feature. In
    // other cases an invalid rule stays in the list and fails the check below.
    if (m_pDbSorter->IsLoading()) {
        for (Rule& rule : m_rules)
            if (rule.Validate() != OS_STS_SUCCESS)
                rule.SetUnusable(Rule::kElement);
        m_rules.LeaveOutUnusable();
    }
    // Has to follow the dropping of rules, because the access depends on how many are left.
    m_rules.SetAccess(IsEnabled(), m_pDbSorter->IsAdding() && m_pDbSorter->GetEdit().ruleid.empty(),
                      DbSortEnabled(IsEnabled() && m_rules.Count() > 0), DB_ACCESS_HIDDEN);
    for (Rule& rule : m_rules) {
        // Any status but zero counts as an error here, which relies on OS_STS_SUCCESS being 0.
        if (const EOSSTS status = rule.Validate()) {
            OsLogError("'Sort by %s' Rule Validation error...%d", GetNames().title, status);
            return OS_STS_FAIL;
        }
        rule.SetAccessValues(DB_ACCESS_ENABLED, DB_ACCESS_HIDDEN, DB_ACCESS_HIDDEN, DB_ACCESS_ENABLED);
    }
    return OS_STS_SUCCESS;
}

template <class Rule>
void CDbSortRules<Rule>::Write(std::string& out, bool report)
{
    if (report)
        m_rules.ReportAccess(m_pDbSorter, out, 1);
    if (!IsItemReport(report))
        WriteValue(out, {GetNames().enable}, m_enable, report);

    const DbSortEdit& edit = m_pDbSorter->GetEdit();
    const bool changed = IsItemReport(report) && edit.action == SORTER_CMD_CHANGEBEGIN;
    const bool added = IsItemReport(report) && m_pDbSorter->GetReportContext() == SORTER_REPORTCONTEXT_RULE;
    // An item report at the begin of a change writes no rules until a rule id is known. The id is
    // passed for reports of changes and of a changed or added rule; other reports pass null.
    if (!changed || !edit.ruleid.empty())
        m_rules.Write(out, report, IsChangesReport(report) || changed || added ? &edit.ruleid : nullptr);
}

template <class Rule>
void CDbSortRules<Rule>::ClearModifiedFlags()
{
    m_enable.SetModified(false);
    m_rules.ClearModifiedFlags();
}

template <class Rule>
void CDbSortRules<Rule>::DumpRules() const
{
    OsLogDebug("   Rule count................................<%d>", m_rules.Count());
    m_rules.Dump();
}

// Edits

template <class Rule>
Rule* CDbSortRules<Rule>::NamedRule(const char* request, const char* adjective)
{
    // A request without an id is logged whole, an unknown id by itself. The adjective serves only
    // the first message.
    const std::string id = DbSortFirstId(request);
    if (id.empty())
        OsLogError("Couldn't find the <sortmgrid> for the %s Rule. Rule XML = %s...", adjective, request);
    else if (!m_rules.Find(id))
        OsLogError("Couldn't find %s Rule <%s>...", GetNames().title, id.c_str());
    return m_rules.Find(id);
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::BackupRule(const char* request)
{
    if (m_rules.IsChanging())
        LogStaleBackup("Rule");
    // Ends a change that is still open and keeps its edits. This happens before the request is
    // looked at, so it holds even when the new backup fails.
    m_rules.EndChange(/*cancel=*/false);
    Rule* const rule = NamedRule(request, GetNames().feature == DB_SORTER_FEATURE_SIZE ? "embedded" : "specified");
    if (!rule) {
        OsLogError("Copy Rule failed...");
        return OS_STS_FAIL;
    }
    m_rules.BeginChange(*rule);
    return OS_STS_SUCCESS;
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::RestoreBackupRule(const char* request)
{
    // The id only has to exist. What gets cancelled is the change that the list has open.
    if (!NamedRule(request, "specified"))
        return OS_STS_FAIL;
    if (!m_rules.IsChanging())
        return NoBackup("Rule");
    m_rules.EndChange(/*cancel=*/true);
    return OS_STS_SUCCESS;
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::ClearBackupRule(const char*)
{
    m_rules.EndChange(/*cancel=*/false);
    return OS_STS_SUCCESS;
}

template <class Rule>
void CDbSortRules<Rule>::EndAdd(E_SORTER_REPORTCONTEXT, bool cancel)
{
    const DbSortEdit& edit = m_pDbSorter->GetEdit();
    // A cancel counts only if the edit is the begin of an add for this very feature; otherwise the
    // list is told to end the add without cancelling.
    m_rules.EndAdd(cancel && edit.action == SORTER_CMD_ADDBEGIN && edit.feature == GetNames().feature);
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::DeleteRule(const char* request)
{
    const std::string id = DbSortFirstId(request);
    if (!m_rules.Find(id)) {
        OsLogError("Couldn't find the Rule to Delete. Rule ID=%s...", id.c_str());
        return OS_STS_FAIL;
    }
    m_rules.Delete(DbSortPosition(id));
    // The rule has gone by now, so a failure answered from here doesn't mean that it is still in
    // the list.
    return Revalidate();
}

// The members are defined in this file, so a further kind of rule needs its own line here, or its
// feature won't link.
template class CDbSortRules<CDbSortPatchRule>;
template class CDbSortRules<CDbSortSizeRule>;
