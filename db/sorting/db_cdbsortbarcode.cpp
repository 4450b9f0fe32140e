// Carries out requests, given as XML text, on a list of groups that hold rules. SetReportContext
// tells whether a request is about a rule or a group, GroupId, FindGroup and RulePosition find
// what it names, and the list or the group does the work. BackupRule opens a change;
// RestoreBackupRule takes it back and ClearBackupRule keeps it. Check sets access values that
// depend on the number and order of the groups, so deleting or moving a group ends with a
// revalidation.
#define OS_UNIT "db_cdbsortbarcode"
// The groups of barcode rules: checking them, and the edits of their list.

#include "db/sorting/db_cdbsortbarcode.h"

#include "os/core/os_habits.h"

namespace {

const char* BarcodeItemName(E_SORTER_REPORTCONTEXT level)
{
    return level == SORTER_REPORTCONTEXT_RULE ? "Rule" : "Rule Group";
}

}  // namespace

CDbSortBarcode::CDbSortBarcode(CDbSorter* sorter) : CDbSortFeature(sorter, DB_SORTER_FEATURE_BARCODE, kTemplate)
{
    Cleanup();
}

void CDbSortBarcode::Initialize()
{
    m_userotatedimage.InitString(DB_ACCESS_DISABLED, "false");
    m_groups.Clear();
}

void CDbSortBarcode::ReadLimits()
{
    m_groups.SetLimit(GetMaxRuleGroups());
    m_maxrules = GetMaxRulesPerGroup();
}

EOSSTS CDbSortBarcode::SetSortBarcodeUseRotatedImage(const char* text)
{
    return CDbSorter::SetSortString(m_userotatedimage, text, kUseRotatedImage.id);
}

EOSSTS CDbSortBarcode::Check()
{
    const bool enabled = IsEnabled();
    if (m_pDbSorter->IsLoading()) {
        // While loading, a bad rule or group is left out instead of failing the whole load. Rules
        // go first, so that their group may still pass without them. Groups are only marked in
        // this loop and removed after it.
        for (CDbSortBarcodeRuleGroup& group : m_groups) {
            group.LeaveOutUnusableRules();
            if (group.Validate(enabled) != OS_STS_SUCCESS)
                group.SetUnusable(CDbSortBarcodeRuleGroup::kElement);
        }
        m_groups.LeaveOutUnusable();
    }
    // Counted after the removal, so that the positions below fit the groups that remain.
    const int count = m_groups.Count();
    m_groups.SetAccess(enabled, m_pDbSorter->IsAdding() && m_pDbSorter->GetEdit().groupid.empty(), DbSortEnabled(enabled),
                       DbSortEnabled(enabled && count > 1));
    for (int position = 0; position < count; ++position) {
        CDbSortBarcodeRuleGroup* const group = m_groups.At(position);
        // The first failure ends the check, and the groups from there on keep the access values
        // that they had.
        if (const EOSSTS status = group->Validate(enabled)) {
            OsLogError("Barcode Rule Group Validation error...%d", status);
            return status;
        }
        // With three groups and the feature enabled, the two middle values are off and on for
        // position 0, both on for 1, and on and off for 2; a single group has both off. These are
        // the ends at which MoveRuleGroup refuses.
        group->SetAccessValues(DB_ACCESS_ENABLED, DbSortEnabled(enabled && position > 0),
                               DbSortEnabled(enabled && position + 1 < count), DB_ACCESS_ENABLED);
    }
    return OS_STS_SUCCESS;
}

void CDbSortBarcode::ClearModifiedFlags()
{
    m_enable.SetModified(false);
    m_userotatedimage.SetModified(false);
    m_groups.ClearModifiedFlags();
}

void CDbSortBarcode::DumpCurrent()
{
    OsLogDebug("Sort Barcode Config..............................");
    OsLogDebug("   SortBarcodeEnable.........................<%s>", GetSortBarcodeEnable());
    OsLogDebug("   SortBarcodeUseRotatedImage.................<%s>", GetSortBarcodeUseRotatedImage());
    OsLogDebug("   Rule Group count..........................<%d>", m_groups.Count());
    m_groups.Dump();
}

// What a request names

E_SORTER_REPORTCONTEXT CDbSortBarcode::SetReportContext(std::string_view request)
{
    // Stores nothing. A rule element decides, even when the request also has the group's id.
    return DbSortHolds(request, CDbSortBarcodeRule::kElement) ? SORTER_REPORTCONTEXT_RULE : SORTER_REPORTCONTEXT_GROUP;
}

// The group's own, never that of a rule in it.
std::string CDbSortBarcode::GroupId(std::string_view text)
{
    // Searches the text before each rule, then cuts it off together with the rule. If a rule with
    // the id 2 stands before the group's id 1, the first pass finds nothing and the remaining text
    // gives 1. The distance is valid only because the block is a view into text.
    for (std::string_view rule; !(rule = DbSortBlock(text, CDbSortBarcodeRule::kElement)).empty();) {
        const size_t before = static_cast<size_t>(rule.data() - text.data());
        if (std::string id = DbSortFirstId(text.substr(0, before)); !id.empty())
            return id;
        text.remove_prefix(before + rule.size());
    }
    return DbSortFirstId(text);
}

// An empty element is the first rule. None for one that has values but no id.
std::optional<int> CDbSortBarcode::RulePosition(std::string_view request)
{
    const std::string rule(DbSortContent(request, CDbSortBarcodeRule::kElement).value_or(request));
    if (rule.empty())
        return 0;
    if (const std::string id = DbSortFirstId(rule); !id.empty())
        return DbSortPosition(id);
    OsLogError("Couldn't find the <sortmgrid> for the embedded Rule. Rule XML = %s...", rule.c_str());
    return std::nullopt;
}

// Without an id, the last.
CDbSortBarcodeRuleGroup* CDbSortBarcode::FindGroup(const std::string& id)
{
    // With an id, null means that no group has it; without one, that the list is empty.
    CDbSortBarcodeRuleGroup* const group = m_groups.FindOrLast(id);
    if (!group && id.empty())
        OsLogError("No Sort BarcodeRule Groups are defined. We can't update it <%d>...", m_groups.Count());
    else if (!group)
        OsLogError("Couldn't find Barcode Rule Group <%s>...", id.c_str());
    return group;
}

// Adding and changing

void CDbSortBarcode::EndAdd(E_SORTER_REPORTCONTEXT level, bool cancel)
{
    const bool rule = level == SORTER_REPORTCONTEXT_RULE;
    // Cancel reaches only the level that is asked for: ending the add of a group also ends those
    // of rules, but keeps the rules. Ending the add of a rule leaves that of a group open.
    for (CDbSortBarcodeRuleGroup& group : m_groups)
        group.GetRules().EndAdd(cancel && rule);
    if (!rule)
        m_groups.EndAdd(cancel);
}

bool CDbSortBarcode::IsChanging(E_SORTER_REPORTCONTEXT level)
{
    if (level != SORTER_REPORTCONTEXT_RULE)
        return m_groups.IsChanging();
    return std::ranges::any_of(m_groups, [](CDbSortBarcodeRuleGroup& group) { return group.GetRules().IsChanging(); });
}

void CDbSortBarcode::EndChange(E_SORTER_REPORTCONTEXT level, bool cancel)
{
    // Unlike in EndAdd, the end of a group's change leaves the open changes of rules alone.
    if (level != SORTER_REPORTCONTEXT_RULE)
        return m_groups.EndChange(cancel);
    for (CDbSortBarcodeRuleGroup& group : m_groups)
        group.GetRules().EndChange(cancel);
}

EOSSTS CDbSortBarcode::BackupRule(const char* request)
{
    const E_SORTER_REPORTCONTEXT level = SetReportContext(request);
    if (IsChanging(level))
        LogStaleBackup(BarcodeItemName(level));
    // A change still open at this level is accepted before a new one begins, even if the request
    // then turns out to name no existing group.
    EndChange(level, /*cancel=*/false);

    CDbSortBarcodeRuleGroup* const group = FindGroup(GroupId(request));
    if (group && level == SORTER_REPORTCONTEXT_GROUP) {
        m_groups.BeginChange(*group);
        return OS_STS_SUCCESS;
    }
    if (group && group->CopyRule(RulePosition(request).value_or(-1)) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Copy %s failed...", BarcodeItemName(level));
    return OS_STS_FAIL;
}

EOSSTS CDbSortBarcode::RestoreBackupRule(const char* request)
{
    const E_SORTER_REPORTCONTEXT level = SetReportContext(request);
    CDbSortBarcodeRuleGroup* const group = FindGroup(GroupId(request));
    // A group needs no rule position; the 0 only lets it pass the test below.
    const std::optional<int> rule = level == SORTER_REPORTCONTEXT_RULE ? RulePosition(request) : 0;
    if (!group || !rule)
        return OS_STS_FAIL;
    if (!IsChanging(level))
        return NoBackup(BarcodeItemName(level));
    if (level == SORTER_REPORTCONTEXT_GROUP) {
        m_groups.EndChange(/*cancel=*/true);
    } else if (group->RestoreBackupRule(*rule) != OS_STS_SUCCESS) {
        OsLogError("Restore Rule failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcode::ClearBackupRule(const char* request)
{
    // Ends what is open at this level, whichever group the request names.
    EndChange(SetReportContext(request), /*cancel=*/false);
    return OS_STS_SUCCESS;
}

// Deleting and moving

EOSSTS CDbSortBarcode::DeleteRuleOrGroup(const char* request)
{
    if (SetReportContext(request) == SORTER_REPORTCONTEXT_GROUP)
        return DeleteGroup(GroupId(request));
    // The defaults hold for deleting, too: without a group id the last group is meant, and an
    // empty rule element means its first rule.
    CDbSortBarcodeRuleGroup* const group = FindGroup(GroupId(request));
    const std::optional<int> rule = RulePosition(request);
    if (!group || !rule)
        return OS_STS_FAIL;
    if (const EOSSTS status = group->DeleteRule(*rule)) {
        OsLogError("Error deleting Barcode Rule...%d", status);
        return status;
    }
    // Set before the validation, so that the group is known to the reply even when that fails.
    m_pDbSorter->GetEdit().groupid = group->GetSortMgrId();  // the one that the reply shows
    const EOSSTS status = group->Validate(IsEnabled());
    if (status != OS_STS_SUCCESS)
        OsLogError("Error validating Barcode Rule Group...%d", status);
    return status;
}

EOSSTS CDbSortBarcode::DeleteGroup(const std::string& id)
{
    // Find is used and not FindGroup, which would take the last group for a request without an id.
    if (!m_groups.Find(id)) {
        OsLogError("Couldn't find the Rule Group to Delete. Rule Group ID=%s...", id.c_str());
        return OS_STS_FAIL;
    }
    m_groups.Delete(DbSortPosition(id));
    return Revalidate();
}

EOSSTS CDbSortBarcode::MoveRuleGroup(const char* request, E_SORTER_CMD_ACTION action)
{
    const std::string id = GroupId(request);
    if (id.empty()) {
        OsLogError("Couldn't find the <sortmgrid> for the Rule Group. XML = %s...", request);
        return OS_STS_FAIL;
    }
    if (action != SORTER_CMD_MOVEUP && action != SORTER_CMD_MOVEDOWN) {
        OsLogError("Bad move action, not Up or Down...%d", action);
        return OS_STS_FAIL;
    }
    if (!FindGroup(id))
        return OS_STS_FAIL;
    const int from = DbSortPosition(id);
    const int to = action == SORTER_CMD_MOVEUP ? from - 1 : from + 1;
    // Relies on At giving null outside the list: of three groups, 0 can't move up to -1, nor 2
    // down to 3.
    if (!m_groups.At(to)) {
        OsLogError("The Rule Group is at the end of the list already...<%s>", id.c_str());
        return OS_STS_FAIL;
    }
    m_groups.Swap(from, to);
    // The id is made from the new position, so the selection goes along with the moved group.
    SetSelectedRuleGroup(DbSortId(to));
    return Revalidate();
}
