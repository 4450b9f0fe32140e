#define OS_UNIT "db_cdbsortbarcode"

#include "db/sorting/db_cdbsortbarcode.h"

#include "os/core/os_habits.h"

namespace {

constexpr char kBarcodeGroup[] = "sortbarcoderulegroup";
constexpr char kBarcodeLimit[] = "sortbarcoderulegroupcount";
constexpr char kBarcodeRotated[] = "sortbarcodeuserotatedimage";

// What a request names: a group, or a rule of it.
struct BarcodeItem {
    explicit BarcodeItem(const DbSortElement& item)
    {
        const DbSortElement* const group = item.Find(kBarcodeGroup);
        groupid = group ? group->Id() : "";
        rule = group ? group->Find(CDbSortBarcodeRuleGroup::kRule) : nullptr;
    }
    bool LacksRuleId() const
    {
        const bool lacks = rule && !rule->children.empty() && rule->Id().empty();
        if (lacks)
            OsLogError("Couldn't find the <sortmgrid> for the embedded Rule. Rule XML = %s...",
                       rule->children.front().name.c_str());
        return lacks;
    }

    std::string groupid;
    const DbSortElement* rule;
};

}  // namespace

EOSSTS CDbSortBarcode::Read(const DbSortElement& child)
{
    if (child.name == kBarcodeGroup)
        return ReadGroup(child);
    m_userotatedimage.modified |= child.name == GetNames().enable;  // its access follows
    return child.name == kBarcodeRotated ? SetPlainText(m_userotatedimage, child) : OS_STS_SUCCESS;
}

// A set appends a group, and so does the begin of an add that holds no rule; every other command finds one by its id.
EOSSTS CDbSortBarcode::ReadGroup(const DbSortElement& group)
{
    const E_SORTER_CMD_ACTION command = m_sorter->GetCmdAction();
    const bool adds = command == SORTER_CMD_ADDBEGIN;
    if (command == SORTER_CMD_SET || (adds && !group.Find(CDbSortBarcodeRuleGroup::kRule))) {
        if (m_groups.IsFull(m_sorter->RangeMax(kBarcodeLimit))) {
            OsLogError("Too many Sort BarcodeRule Groups. We already have <%zu>...", m_groups.items.size());
            return OS_STS_FAIL;
        }
        return m_groups.Append(CDbSortBarcodeRuleGroup(m_sorter), adds).Read(group);
    }
    const std::string id = adds && group.Id().empty() ? DbSortId(m_groups.selected) : group.Id();
    const std::optional<size_t> position = m_groups.Find(id);
    if (!position) {
        OsLogError("No Sort BarcodeRule Groups are defined. We can't update it <%zu>...", m_groups.items.size());
        return OS_STS_FAIL;
    }
    m_sorter->GetEdit().groupid = id;
    m_groups.selected = *position;
    return m_groups.items[*position].Read(group);
}

EOSSTS CDbSortBarcode::Check()
{
    // The group that is being added may be the one that fills the list.
    const bool room =
        !m_groups.IsFull(m_sorter->RangeMax(kBarcodeLimit)) || (m_sorter->IsAdding() && m_sorter->GetEdit().groupid.empty());
    m_userotatedimage.access = m_groups.accesslist = DbSortEnabled(IsEnabled());
    m_groups.accessadd = DbSortEnabled(IsEnabled() && room);
    m_groups.accessmove = DbSortEnabled(IsEnabled() && m_groups.items.size() > 1);
    for (CDbSortBarcodeRuleGroup& group : m_groups.items) {
        if (const EOSSTS status = group.Validate(IsEnabled())) {
            OsLogError("Barcode Rule Group Validation error...%d", status);
            return status;
        }
    }
    return OS_STS_SUCCESS;
}

void CDbSortBarcode::Write(std::string& out, bool report)
{
    if (report)
        m_groups.ReportAccess(m_sorter, out, 1);
    WriteSwitch(out, GetNames().enable, m_enable, report);
    WriteSwitch(out, kBarcodeRotated, m_userotatedimage, report);
    const E_SORTER_REPORTTYPE type = m_sorter->GetReportType();
    const bool one = report && m_sorter->GetCmdAction() != SORTER_CMD_NONE &&
                     (type == SORTER_REPORTTYPE_CHANGES || type == SORTER_REPORTTYPE_COMPLETEITEM);
    const size_t count = m_groups.items.size();
    for (size_t position = 0; position < count; ++position) {
        if (one && m_groups.Find(m_sorter->GetEdit().groupid) != position)
            continue;
        DbSortOpen(out, 1, kBarcodeGroup);
        if (report) {
            DbSortReportItem(m_sorter, out, position, DbSortEnabled(IsEnabled() && position > 0),
                             DbSortEnabled(IsEnabled() && position + 1 < count));
            m_groups.items[position].Report(out);
        } else {
            m_groups.items[position].Write(out);
        }
        DbSortClose(out, 1, kBarcodeGroup);
    }
}

void CDbSortBarcode::ClearModifiedFlags()
{
    m_enable.modified = m_userotatedimage.modified = false;
    for (CDbSortBarcodeRuleGroup& group : m_groups.items)
        group.ClearModifiedFlags();
}

bool CDbSortBarcode::IsChanging(E_SORTER_REPORTCONTEXT level) const
{
    if (level != SORTER_REPORTCONTEXT_RULE)
        return m_groups.IsChanging();
    return std::ranges::any_of(m_groups.items,
                               [](const CDbSortBarcodeRuleGroup& group) { return group.rules.IsChanging(); });
}

EOSSTS CDbSortBarcode::BackupRule(const DbSortElement& item)
{
    const BarcodeItem named(item);
    const E_SORTER_REPORTCONTEXT level = named.rule ? SORTER_REPORTCONTEXT_RULE : SORTER_REPORTCONTEXT_GROUP;
    if (IsChanging(level))
        OsLogError("We already have a Backup %s defined. This should not happen...", named.rule ? "Rule" : "Rule Group");
    EndChange(level, /*cancel=*/false);

    const std::optional<size_t> group = m_groups.Find(named.groupid);
    const std::optional<size_t> rule =
        group && named.rule ? m_groups.items[*group].rules.Find(named.rule->Id()) : std::nullopt;
    if (rule && !named.LacksRuleId()) {
        m_groups.items[*group].rules.BeginChange(*rule);
    } else if (group && !named.rule) {
        m_groups.BeginChange(*group);
    } else {
        OsLogError("Copy %s failed...", named.rule ? "Rule" : "Rule Group");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

void CDbSortBarcode::EndAdd(E_SORTER_REPORTCONTEXT level, bool cancel)
{
    if (level != SORTER_REPORTCONTEXT_RULE)
        return m_groups.EndAdd(cancel);
    for (CDbSortBarcodeRuleGroup& group : m_groups.items)
        group.rules.EndAdd(cancel);
}

EOSSTS CDbSortBarcode::EndChange(E_SORTER_REPORTCONTEXT level, bool cancel)
{
    const bool rule = level == SORTER_REPORTCONTEXT_RULE;
    if (cancel && !IsChanging(level)) {
        OsLogError("We don't have a Backup %s defined. This should not happen...", rule ? "Rule" : "Rule Group");
        return OS_STS_FAIL;
    }
    if (!rule)
        m_groups.EndChange(cancel);
    else
        for (CDbSortBarcodeRuleGroup& group : m_groups.items)
            group.rules.EndChange(cancel);
    return OS_STS_SUCCESS;
}

void CDbSortBarcode::CancelEdit()
{
    for (const E_SORTER_REPORTCONTEXT level : {SORTER_REPORTCONTEXT_RULE, SORTER_REPORTCONTEXT_GROUP}) {
        EndChange(level, IsChanging(level));
        EndAdd(level, /*cancel=*/true);
    }
}

EOSSTS CDbSortBarcode::DeleteRuleOrGroup(const DbSortElement& item)
{
    const BarcodeItem named(item);
    const std::optional<size_t> group = m_groups.Find(named.groupid);
    if (!group || (!named.rule && named.groupid.empty())) {
        OsLogError("Couldn't find the Rule Group to Delete. Rule Group ID=%s...", named.groupid.c_str());
        return OS_STS_FAIL;
    }
    if (!named.rule) {
        m_groups.Delete(*group);
        return Validate();
    }
    CDbSortList<CDbSortBarcodeRule>& rules = m_groups.items[*group].rules;
    const std::optional<size_t> rule = rules.Find(named.rule->children.empty() ? "0" : named.rule->Id());
    if (named.LacksRuleId() || !rule) {
        OsLogError("Error deleting Barcode Rule...%d", OS_STS_FAIL);
        return OS_STS_FAIL;
    }
    rules.Delete(*rule);
    m_sorter->GetEdit().groupid = named.groupid;  // the one to report
    return Validate();
}

EOSSTS CDbSortBarcode::MoveRuleGroup(const DbSortElement& item, E_SORTER_CMD_ACTION action)
{
    const std::string id = BarcodeItem(item).groupid;
    const std::optional<size_t> from = m_groups.Find(id);
    if (id.empty() || !from) {
        OsLogError("Couldn't find the <sortmgrid> for the Rule Group. XML = %s...", id.c_str());
        return OS_STS_FAIL;
    }
    const size_t to = action == SORTER_CMD_MOVEUP ? *from - 1 : *from + 1;
    if (to >= m_groups.items.size()) {
        OsLogError("The Rule Group is at the end of the list already...<%s>", id.c_str());
        return OS_STS_FAIL;
    }
    m_groups.Swap(*from, to);
    m_groups.selected = to;
    return Validate();
}
