#define OS_UNIT "db_cdbsortbarcoderulegroup"

#include "db/sorting/db_cdbsortbarcoderulegroup.h"

#include "os/core/os_habits.h"

namespace {

constexpr DbSortChoice kGroupDestination = {"sortbarcodepaperdestination", kDbSortTrays};
constexpr DbSortChoice kGroupFollowingMode = {"sortbarcodefollowingmode", kDbSortFollowingModes};
constexpr DbSortChoice kGroupFollowingDestination = {"sortbarcodefollowingpaperdestination", kDbSortTrays,
                                                     kGroupDestination.id};
constexpr char kGroupCount[] = "sortbarcodefollowingcount";
constexpr char kGroupLimit[] = "sortbarcoderulecount";

}  // namespace

CDbSortBarcodeRuleGroup::CDbSortBarcodeRuleGroup(CDbSorter* sorter)
    : m_pDbSorter(sorter), m_pSortBarcodePaperDestination(sorter->GetDefaultDestination()),
      m_pSortBarcodeFollowingCount(sorter->RangeMin(kGroupCount), sorter->RangeMin(kGroupCount),
                                   sorter->RangeMax(kGroupCount), 1),
      m_pSortBarcodeFollowingPaperDestination(m_pSortBarcodePaperDestination)
{
}

EOSSTS CDbSortBarcodeRuleGroup::Read(const DbSortElement& group)
{
    CDbSortRange& count = m_pSortBarcodeFollowingCount;
    for (const DbSortElement& child : group.children) {
        if (child.name == kGroupDestination.id) {
            m_pSortBarcodePaperDestination.SetCurrentString(child.text);
        } else if (child.name == kGroupFollowingMode.id) {
            m_pSortBarcodeFollowingMode.SetCurrentString(child.text);
            count.modified = m_pSortBarcodeFollowingPaperDestination.modified = true;  // their accesses follow
        } else if (child.name == kGroupFollowingDestination.id) {
            m_pSortBarcodeFollowingPaperDestination.SetCurrentString(child.text);
        } else if (child.name == kGroupCount) {
            const std::optional<int> number = DbSortNumber(child.text);
            if (!number || !count.SetCurrentConstraints(*number, count.GetMin(), count.GetMax()))
                return OS_STS_FAIL;
        } else if (child.name == kRule) {
            if (const EOSSTS status = ReadRule(child))
                return status;
        }
    }
    return OS_STS_SUCCESS;
}

// A set and the begin of an add append a rule; every other command finds one by its id.
EOSSTS CDbSortBarcodeRuleGroup::ReadRule(const DbSortElement& rule)
{
    const E_SORTER_CMD_ACTION command = m_pDbSorter->GetCmdAction();
    if (command == SORTER_CMD_SET || command == SORTER_CMD_ADDBEGIN) {
        if (rules.IsFull(m_pDbSorter->RangeMax(kGroupLimit))) {
            OsLogSerious("Too many Sort Barcode Rules. We already have <%zu>...", rules.items.size());
            return OS_STS_FAIL;
        }
        return rules.Append(CDbSortBarcodeRule(m_pDbSorter), command == SORTER_CMD_ADDBEGIN).Read(rule);
    }
    const std::optional<size_t> position = rules.Find(rule.Id());
    if (!position) {
        OsLogError("Couldn't find Barcode Rule <%s>...", rule.Id().c_str());
        return OS_STS_FAIL;
    }
    m_pDbSorter->GetEdit().ruleid = rule.Id();
    rules.selected = *position;
    return rules.items[*position].Read(rule);
}

EOSSTS CDbSortBarcodeRuleGroup::Validate(bool enabled)
{
    if (!m_pDbSorter->ValidateChoice(kGroupDestination, m_pSortBarcodePaperDestination) ||
        !m_pDbSorter->ValidateChoice(kGroupFollowingMode, m_pSortBarcodeFollowingMode) ||
        !m_pDbSorter->ValidateChoice(kGroupFollowingDestination, m_pSortBarcodeFollowingPaperDestination))
        return OS_STS_FAIL;

    // The rule that is being added may be the one that fills the group.
    const bool adding = m_pDbSorter->IsAdding() && m_pDbSorter->GetReportContext() == SORTER_REPORTCONTEXT_RULE &&
                        m_pDbSorter->GetEdit().ruleid.empty();
    rules.accessadd = DbSortEnabled(enabled && (adding || !rules.IsFull(m_pDbSorter->RangeMax(kGroupLimit))));
    rules.accessmove = DB_ACCESS_HIDDEN;
    rules.accesslist = DbSortEnabled(enabled);
    m_pSortBarcodePaperDestination.access = m_pSortBarcodeFollowingMode.access = DbSortShown(enabled);
    m_pSortBarcodeFollowingCount.access = DbSortShown(enabled && m_pSortBarcodeFollowingMode == "some");
    m_pSortBarcodeFollowingPaperDestination.access = DbSortShown(enabled && m_pSortBarcodeFollowingMode != "none");
    for (CDbSortBarcodeRule& rule : rules.items)
        rule.Validate();
    return OS_STS_SUCCESS;
}

void CDbSortBarcodeRuleGroup::Write(std::string& out) const
{
    DbSortWrite(out, 2, kGroupDestination.id, m_pSortBarcodePaperDestination);
    DbSortWrite(out, 2, kGroupFollowingMode.id, m_pSortBarcodeFollowingMode);
    DbSortWrite(out, 2, kGroupCount, m_pSortBarcodeFollowingCount);
    DbSortWrite(out, 2, kGroupFollowingDestination.id, m_pSortBarcodeFollowingPaperDestination);
    for (const CDbSortBarcodeRule& rule : rules.items) {
        DbSortOpen(out, 2, kRule);
        rule.Write(out);
        DbSortClose(out, 2, kRule);
    }
}

bool CDbSortBarcodeRuleGroup::IsReported(size_t position) const
{
    const std::string& id = m_pDbSorter->GetEdit().ruleid;
    switch (m_pDbSorter->GetCmdAction()) {
    case SORTER_CMD_SETTINGCHANGED: return rules.Find(id) == position;
    case SORTER_CMD_ADDBEGIN:
        return m_pDbSorter->GetReportContext() != SORTER_REPORTCONTEXT_RULE || rules.Find(id) == position;
    case SORTER_CMD_CHANGEBEGIN: return id.empty() || rules.Find(id) == position;
    default: return true;
    }
}

void CDbSortBarcodeRuleGroup::Report(std::string& out) const
{
    rules.ReportAccess(m_pDbSorter, out, 2);
    m_pDbSorter->ReportEnum(out, kGroupDestination, m_pSortBarcodePaperDestination);
    m_pDbSorter->ReportEnum(out, kGroupFollowingMode, m_pSortBarcodeFollowingMode);
    m_pDbSorter->ReportRange(out, kGroupCount, m_pSortBarcodeFollowingCount);
    m_pDbSorter->ReportEnum(out, kGroupFollowingDestination, m_pSortBarcodeFollowingPaperDestination);
    for (size_t position = 0; position < rules.items.size(); ++position) {
        if (!IsReported(position))
            continue;
        DbSortOpen(out, 2, kRule);
        DbSortReportItem(m_pDbSorter, out, position, DB_ACCESS_DISABLED, DB_ACCESS_DISABLED);
        rules.items[position].Report(out);
        DbSortClose(out, 2, kRule);
    }
}

void CDbSortBarcodeRuleGroup::ClearModifiedFlags()
{
    m_pSortBarcodePaperDestination.modified = m_pSortBarcodeFollowingMode.modified = false;
    m_pSortBarcodeFollowingCount.modified = m_pSortBarcodeFollowingPaperDestination.modified = false;
    for (CDbSortBarcodeRule& rule : rules.items)
        rule.ClearModifiedFlags();
}
