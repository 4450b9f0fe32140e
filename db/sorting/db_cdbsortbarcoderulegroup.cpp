#define OS_UNIT "db_cdbsortbarcoderulegroup"

#include "db/sorting/db_cdbsortbarcoderulegroup.h"

#include "os/core/os_habits.h"

// clang-format off
constinit const DbSortField<CDbSortBarcodeRuleGroup> CDbSortBarcodeRuleGroup::kFields[] = {
    {&CDbSortBarcodeRuleGroup::m_destination,          "      SortBarcodePaperDestination............", {"sortbarcodepaperdestination", s_sortBarcodePaperDestinationUI}},
    {&CDbSortBarcodeRuleGroup::m_followingmode,        "      SortBarcodeFollowingMode...............", {"sortbarcodefollowingmode", s_sortBarcodeFollowingModeUI}},
    {&CDbSortBarcodeRuleGroup::m_followingcount,       "      SortBarcodeFollowingCount..............", "sortbarcodefollowingcount"},
    {&CDbSortBarcodeRuleGroup::m_followingdestination, "      SortBarcodeFollowingPaperDestination...",
     {.id = "sortbarcodefollowingpaperdestination", .order = s_sortBarcodeFollowingPaperDestinationUI, .list = "sortbarcodepaperdestination"}},
};
// clang-format on

CDbSortBarcodeRuleGroup::CDbSortBarcodeRuleGroup(int position, int maxrules, CDbSorter* sorter)
    : CDbSortItem(sorter, position), m_destination(sorter->GetDefaultDestination(kFields[Destination].setting))
{
    m_followingmode.SetCurrentString(sorter->FirstValue(kFields[FollowingMode].setting, "none"));
    const char* const count = kFields[FollowingCount].setting.id;
    m_followingcount = {sorter->RangeGetMin(count), sorter->RangeGetMin(count), sorter->RangeGetMax(count), 1};
    m_followingdestination = m_destination;
    m_rules.SetLimit(maxrules);
}

// The values

EOSSTS CDbSortBarcodeRuleGroup::SetSortBarcodePaperDestination(const char* text)
{
    return CDbSorter::SetSortString(m_destination, text, kFields[Destination].setting.id);
}

EOSSTS CDbSortBarcodeRuleGroup::SetSortBarcodeFollowingMode(const char* text)
{
    const EOSSTS status = SetFollowingMode(text, kFields[FollowingMode].setting.id);
    if (status != OS_STS_SUCCESS)
        OsLogError("SetSortBarcodeFollowingMode() failed...%d", status);
    return status;
}

EOSSTS CDbSortBarcodeRuleGroup::SetSortBarcodeFollowingCount(const char* text)
{
    return CDbSorter::SetSortRange(m_followingcount, text, m_followingcount.GetMin(), m_followingcount.GetMax());
}

EOSSTS CDbSortBarcodeRuleGroup::SetSortBarcodeFollowingPaperDestination(const char* text)
{
    return CDbSorter::SetSortString(m_followingdestination, text, kFields[FollowingDestination].setting.id);
}

// The rules

CDbSortBarcodeRule* CDbSortBarcodeRuleGroup::GetLatestRule()
{
    OsLogDebugAt(OS_LOG_ENTRY, "GetLatestRule()");
    return m_rules.At(m_rules.Count() - 1);
}

CDbSortBarcodeRule* CDbSortBarcodeRuleGroup::AddRule()
{
    OsLogDebugAt(OS_LOG_ENTRY, "AddRule()");
    if (!m_rules.IsFull() || m_pDbSorter->IsLoading())
        return m_rules.Append(CDbSortBarcodeRule(m_pDbSorter), m_pDbSorter->IsAdding());
    OsLogSerious("Too many Sort Barcode Rules. We already have <%d>...", m_rules.Count());
    return nullptr;
}

EOSSTS CDbSortBarcodeRuleGroup::DeleteRule(int position)
{
    OsLogDebugAt(OS_LOG_ENTRY, "DeleteRule()");
    if (!m_rules.At(position)) {
        OsLogSerious("Invalid index <%d>...", position);
        return OS_STS_FAIL;
    }
    m_rules.Delete(position);
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRuleGroup::CopyRule(int position)
{
    if (!m_rules.At(position))
        return OS_STS_FAIL;
    m_rules.BeginChange(*m_rules.At(position));
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcodeRuleGroup::RestoreBackupRule(int position)
{
    if (!m_rules.At(position)) {
        OsLogError("Rule ID is not within the expected range: ID: %d; Range: 0 - %d", position, m_rules.Count());
        return OS_STS_FAIL;
    }
    if (!m_rules.IsChanging())
        return OS_STS_FAIL;
    m_rules.EndChange(/*cancel=*/true);
    return OS_STS_SUCCESS;
}

// Checking and writing

void CDbSortBarcodeRuleGroup::LeaveOutUnusableRules()
{
    const bool hadrules = m_rules.Count() > 0;
    m_rules.LeaveOutUnusable();
    if (hadrules && m_rules.Count() == 0)
        SetUnusable(kElement);
}

EOSSTS CDbSortBarcodeRuleGroup::Validate(bool enabled)
{
    for (const Value value : {Destination, FollowingMode, FollowingDestination})
        if (!IsListed(kFields[value].setting, this->*kFields[value].text))
            return OS_STS_FAIL;
    if (!CDbSorter::ValidateRange(m_followingcount, /*snap=*/false)) {
        OsLogError("'sortbarcodefollowingcount' current value is out of range: current=%d, min=%d, max=%d",
                   m_followingcount.GetCurrent(), m_followingcount.GetMin(), m_followingcount.GetMax());
        return OS_STS_FAIL;
    }
    const DbSortEdit& edit = m_pDbSorter->GetEdit();
    m_rules.SetAccess(enabled, m_pDbSorter->IsAdding() && edit.level == SORTER_REPORTCONTEXT_RULE && edit.ruleid.empty(),
                      DbSortEnabled(enabled), DB_ACCESS_HIDDEN);
    m_destination.SetAccess(DbSortShown(enabled));
    m_followingmode.SetAccess(DbSortShown(enabled));
    SetFollowingAccess(enabled);
    for (CDbSortBarcodeRule& rule : m_rules) {
        rule.Validate();
        rule.SetAccessValues(DB_ACCESS_ENABLED, DB_ACCESS_DISABLED, DB_ACCESS_DISABLED, DB_ACCESS_ENABLED);
    }
    return OS_STS_SUCCESS;
}

// The id of the one rule that a report shows (empty: the last); null when it shows all.
const std::string* CDbSortBarcodeRuleGroup::ReportedRule() const
{
    const std::string& id = m_pDbSorter->GetEdit().ruleid;
    switch (m_pDbSorter->GetCmdAction()) {
    case SORTER_CMD_SETTINGCHANGED: return &id;
    case SORTER_CMD_ADDBEGIN: return m_pDbSorter->GetReportContext() == SORTER_REPORTCONTEXT_RULE ? &id : nullptr;
    case SORTER_CMD_CHANGEBEGIN: return id.empty() ? nullptr : &id;
    default: return nullptr;
    }
}

void CDbSortBarcodeRuleGroup::ReconstructXML(std::string& out, bool report)
{
    WriteHead(out, 1, kElement, report);
    if (report)
        m_rules.ReportAccess(m_pDbSorter, out, 2);
    for (const auto& field : kFields)
        WriteField(out, 2, field, report);
    m_rules.Write(out, report, report ? ReportedRule() : nullptr);
    DbSortClose(out, 1, kElement);
}

void CDbSortBarcodeRuleGroup::ClearModifiedFlags()
{
    ClearFields(kFields);
    m_rules.ClearModifiedFlags();
}

void CDbSortBarcodeRuleGroup::Dump() const
{
    DumpLine("   Rule Group................................", GetSortMgrId());
    DumpFields(kFields);
    DumpLine("      Rule count.............................", std::to_string(m_rules.Count()));
    DumpLine("      Selected Rule..........................", m_rules.GetSelected());
    m_rules.Dump();
}
