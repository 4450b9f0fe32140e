#define OS_UNIT "db_cdbsortrules"

#include "db/sorting/db_cdbsortrules.h"

#include "os/core/os_habits.h"

// A set and the begin of an add append a rule; every other command finds one by its id.
template <class Rule>
EOSSTS CDbSortRules<Rule>::Read(const DbSortElement& child)
{
    if (child.name != Rule::kElement)
        return OS_STS_SUCCESS;
    std::vector<Rule>& rules = m_rules.items;
    std::string& id = m_sorter->GetEdit().ruleid;
    const E_SORTER_CMD_ACTION command = m_sorter->GetCmdAction();
    if (command == SORTER_CMD_SET || command == SORTER_CMD_ADDBEGIN) {
        if (m_rules.IsFull(m_sorter->RangeMax(Rule::kLimit))) {
            OsLogError("Too many Sort %s Rules. We already have <%zu>...", GetNames().title, rules.size());
            return OS_STS_FAIL;
        }
        m_sorter->SetReportContext(SORTER_REPORTCONTEXT_RULE);
        m_rules.Append(Rule(m_sorter, rules), command == SORTER_CMD_ADDBEGIN);
    } else {
        const std::string named = child.Id().empty() ? id : child.Id();
        const std::optional<size_t> position = m_rules.Find(named);
        if (!position) {
            OsLogError("No Sort %s Rules are defined. We can't update it <%zu>...", GetNames().title, rules.size());
            return OS_STS_FAIL;
        }
        id = named;
        m_rules.selected = *position;
    }
    const size_t other = m_rules.selected == 0 ? 1 : 0;
    return rules[m_rules.selected].Read(child, other < rules.size() ? &rules[other] : nullptr);
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::Check()
{
    // The rule that is being added may be the one that fills the list.
    const bool room =
        !m_rules.IsFull(m_sorter->RangeMax(Rule::kLimit)) || (m_sorter->IsAdding() && m_sorter->GetEdit().ruleid.empty());
    m_rules.accessadd = DbSortEnabled(IsEnabled() && room);
    m_rules.accessmove = DB_ACCESS_HIDDEN;
    m_rules.accesslist = DbSortEnabled(IsEnabled() && !m_rules.items.empty());
    for (Rule& rule : m_rules.items) {
        if (const EOSSTS status = rule.Validate(IsEnabled()); status != OS_STS_SUCCESS) {
            OsLogError("'Sort by %s' Rule Validation error...%d", GetNames().title, status);
            return OS_STS_FAIL;
        }
    }
    return OS_STS_SUCCESS;
}

template <class Rule>
bool CDbSortRules<Rule>::IsReported(size_t position) const
{
    const DbSortEdit& edit = m_sorter->GetEdit();
    const E_SORTER_REPORTTYPE type = m_sorter->GetReportType();
    if (type == SORTER_REPORTTYPE_COMPLETEITEM && edit.action == SORTER_CMD_CHANGEBEGIN)
        return DbSortPosition(edit.ruleid) == position;
    const bool added = type == SORTER_REPORTTYPE_COMPLETEITEM && m_sorter->IsAdding() &&
                       m_sorter->GetReportContext() == SORTER_REPORTCONTEXT_RULE;
    return (type != SORTER_REPORTTYPE_CHANGES && !added) || m_rules.Find(edit.ruleid) == position;
}

template <class Rule>
void CDbSortRules<Rule>::Write(std::string& out, bool report)
{
    if (report)
        m_rules.ReportAccess(m_sorter, out, 1);
    WriteSwitch(out, GetNames().enable, m_enable, report);
    const E_SORTER_CMD_ACTION command = m_sorter->GetCmdAction();
    const bool editing =
        command == SORTER_CMD_ADDBEGIN || command == SORTER_CMD_CHANGEBEGIN || command == SORTER_CMD_SETTINGCHANGED;
    for (size_t position = 0; position < m_rules.items.size(); ++position) {
        if (report && !IsReported(position))
            continue;
        Rule& rule = m_rules.items[position];
        const DbSortTaken taken = [&](std::string_view value) {
            return std::ranges::any_of(m_rules.items,
                                       [&](const Rule& other) { return &other != &rule && other.GetKey() == value; });
        };
        DbSortOpen(out, 1, Rule::kElement);
        if (report) {
            DbSortReportItem(m_sorter, out, position, DB_ACCESS_HIDDEN, DB_ACCESS_HIDDEN);
            rule.Report(out, editing ? taken : nullptr);
        } else {
            rule.Write(out);
        }
        DbSortClose(out, 1, Rule::kElement);
    }
}

template <class Rule>
void CDbSortRules<Rule>::ClearModifiedFlags()
{
    m_enable.modified = false;
    for (Rule& rule : m_rules.items)
        rule.ClearModifiedFlags();
}

template <class Rule>
std::string CDbSortRules<Rule>::RuleId(const DbSortElement& item)
{
    const DbSortElement* const rule = item.Find(Rule::kElement);
    return (rule ? *rule : item).Id();
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::BackupRule(const DbSortElement& item)
{
    const std::string id = RuleId(item);
    const std::optional<size_t> position = m_rules.Find(id);
    if (m_rules.IsChanging())
        OsLogError("We already have a Backup Rule defined. This should not happen...");
    m_rules.EndChange(/*cancel=*/false);
    if (id.empty() || !position) {
        OsLogError("Couldn't find the <sortmgrid> for the specified Rule. Rule XML = %s...", id.c_str());
        return OS_STS_FAIL;
    }
    m_rules.BeginChange(*position);
    return OS_STS_SUCCESS;
}

template <class Rule>
void CDbSortRules<Rule>::EndAdd(E_SORTER_REPORTCONTEXT, bool cancel)
{
    m_rules.EndAdd(cancel);
    if (!cancel && m_sorter->GetCmdAction() == SORTER_CMD_ADDEND)
        MovePatchTypeAllRuleToLast();
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::EndChange(E_SORTER_REPORTCONTEXT, bool cancel)
{
    if (cancel && !m_rules.IsChanging()) {
        OsLogError("We don't have a Backup Rule defined. This should not happen...");
        return OS_STS_FAIL;
    }
    m_rules.EndChange(cancel);
    if (!cancel)
        MovePatchTypeAllRuleToLast();
    return OS_STS_SUCCESS;
}

template <class Rule>
void CDbSortRules<Rule>::CancelEdit()
{
    m_rules.EndChange(/*cancel=*/true);
    m_rules.EndAdd(/*cancel=*/true);
}

template <class Rule>
void CDbSortRules<Rule>::MovePatchTypeAllRuleToLast()
{
    for (size_t position = 1; position < m_rules.items.size(); ++position)
        if (m_rules.items[position - 1].GoesLast() && !m_rules.items[position].GoesLast())
            m_rules.Swap(position - 1, position);
}

template <class Rule>
EOSSTS CDbSortRules<Rule>::DeleteRuleOrGroup(const DbSortElement& item)
{
    const std::string id = RuleId(item);
    const std::optional<size_t> position = m_rules.Find(id);
    if (id.empty() || !position) {
        OsLogError("Couldn't find the Rule to Delete. Rule ID=%s...", id.c_str());
        return OS_STS_FAIL;
    }
    m_rules.Delete(*position);
    return Validate();
}

template class CDbSortRules<CDbSortPatchRule>;
template class CDbSortRules<CDbSortSizeRule>;
