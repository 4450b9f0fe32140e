#define OS_UNIT "db_cdbsortbarcode"
// Reading and writing the document of the barcode rules. What an element does depends on the command:
//
//     command                          group                                      rule
//     set                              is appended                                is appended
//     add begin                        is appended; found, if it holds a rule     is appended
//     change begin, setting changed    is found by its id; without one, the last  the same
//
// An item is in its list from its start tag on: a command whose reading fails puts the saved copy back.

#include "db/sorting/db_cdbsortbarcode.h"
#include "os/core/os_habits.h"

namespace {

constexpr DbSortElement kBarcodeElements[] = {
    {0, "sortbarcodeconfig", DbSortElement::EnterExit},
    {1, "sortbarcodeenable"},
    {1, "sortbarcodeuserotatedimage"},
    {1, "sortbarcoderulegroup", DbSortElement::EnterExit},
    {2, "sortmgrid"},
    {2, "sortbarcodepaperdestination"},
    {2, "sortbarcodefollowingmode"},
    {2, "sortbarcodefollowingcount"},
    {2, "sortbarcodefollowingpaperdestination"},
    {2, "sortbarcoderule", DbSortElement::EnterExit},
    {3, "sortmgrid"},
    {3, "sortbarcodetype"},
    {3, "sortbarcodeside"},
    {3, "sortbarcodeindex"},
    {3, "sortbarcodecomparemode"},
    {3, "sortbarcodecomparemodenumber"},
    {3, "sortbarcodecomparemodestring"},
    {3, "sortbarcodecomparenumber"},
    {3, "sortbarcodecomparestring"},
    {3, "sortbarcodelengthmode"},
    {3, "sortbarcodelength1"},
    {3, "sortbarcodelength2"},
    {3, "barcode"},
    {4, "barcodesearchmode"},
    {4, "barcodesearcharea"},
    {4, "region"},
    {5, "imageoffsetx"},
    {5, "imageoffsety"},
    {5, "imagewidth"},
    {5, "imageheight"},
};

}  // namespace

const DbSortTemplate CDbSortBarcode::kTemplate = {"dbsortbarcode", "CDbSortBarcode", kBarcodeElements};

// clang-format off
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortBarcode, ExitSortbarcodeconfig, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcodeenable, SetSortBarcodeEnable(content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcodeuserotatedimage, SetSortBarcodeUseRotatedImage(content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroup, EnterGroup(content));
DB_SORT_HANDLER(CDbSortBarcode, ExitSortbarcodeconfigSortbarcoderulegroup, ExitGroup());
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortmgrid, NoteId(m_pDbSorter->GetEdit().groupid, content, *m_group));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodepaperdestination, Read(*m_group, &CDbSortBarcodeRuleGroup::SetSortBarcodePaperDestination, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodefollowingmode, Read(*m_group, &CDbSortBarcodeRuleGroup::SetSortBarcodeFollowingMode, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodefollowingcount, Read(*m_group, &CDbSortBarcodeRuleGroup::SetSortBarcodeFollowingCount, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodefollowingpaperdestination, Read(*m_group, &CDbSortBarcodeRuleGroup::SetSortBarcodeFollowingPaperDestination, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderule, EnterRule(content));
DB_SORT_HANDLER(CDbSortBarcode, ExitSortbarcodeconfigSortbarcoderulegroupSortbarcoderule, ExitRule());
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortmgrid, NoteId(m_pDbSorter->GetEdit().ruleid, content, *m_rule));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodetype, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeType, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodeside, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeSide, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodeindex, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeIndex, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparemode, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeCompareMode, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparemodenumber, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeCompareModeNumber, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparemodestring, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeCompareModeString, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparenumber, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeCompareNumber, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparestring, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeCompareString, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodelengthmode, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeLengthMode, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodelength1, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeLength1, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodelength2, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeLength2, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcode, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeBarcodesearchmode, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeSearchMode, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeBarcodesearcharea, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeSearchArea, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegion, OS_STS_SUCCESS);
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImageoffsetx, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeImageOffsetX, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImageoffsety, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeImageOffsetY, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImagewidth, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeImageWidth, content));
DB_SORT_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImageheight, Read(*m_rule, &CDbSortBarcodeRule::SetSortBarcodeImageHeight, content));
// clang-format on

EOSSTS CDbSortBarcode::EnterGroup(const char* content)
{
    const E_SORTER_CMD_ACTION command = m_pDbSorter->GetCmdAction();
    const bool adds = command == SORTER_CMD_ADDBEGIN;
    if (command == SORTER_CMD_SET || (adds && SetReportContext(content) == SORTER_REPORTCONTEXT_GROUP))
        return CreateGroup();
    std::string id = GroupId(content);
    if (adds && id.empty() && m_groups.Count() > 0)  // the new rule goes where the user is
        m_pDbSorter->GetEdit().groupid = id = m_groups.GetSelected();
    m_group = FindGroup(id);
    if (!m_group)
        return OS_STS_FAIL;
    SetSelectedRuleGroup(m_group->GetSortMgrId());
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcode::CreateGroup()
{
    if (m_groups.IsFull() && !m_pDbSorter->IsLoading()) {
        OsLogError("Too many Sort BarcodeRule Groups. We already have <%d>...", m_groups.Count());
        return OS_STS_FAIL;
    }
    m_group = m_groups.Append({m_groups.Count(), m_maxrules, m_pDbSorter}, m_pDbSorter->IsAdding());
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcode::ExitGroup()
{
    m_group = nullptr;
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcode::EnterRule(const char* content)
{
    const E_SORTER_CMD_ACTION command = m_pDbSorter->GetCmdAction();
    if (command == SORTER_CMD_SET || command == SORTER_CMD_ADDBEGIN) {
        m_rule = m_group->AddRule();
        if (!m_rule)
            OsLogError("Error adding Barcode Rule to Rule Group. Status = <%d>...", OS_STS_FAIL);
        return m_rule ? OS_STS_SUCCESS : OS_STS_FAIL;
    }
    const std::string id = DbSortFirstId(content);
    m_rule = id.empty() ? m_group->GetLatestRule() : m_group->GetRule(id);
    if (!m_rule) {
        OsLogError("Couldn't find Barcode Rule <%s>...", id.c_str());
        return OS_STS_FAIL;
    }
    m_group->SetSelectedRule(m_rule->GetSortMgrId());
    return OS_STS_SUCCESS;
}

EOSSTS CDbSortBarcode::ExitRule()
{
    m_rule = nullptr;
    return OS_STS_SUCCESS;
}

void CDbSortBarcode::Write(std::string& out, bool report)
{
    if (report)
        m_groups.ReportAccess(m_pDbSorter, out, 1);
    if (!IsItemReport(report)) {
        WriteValue(out, {GetNames().enable}, m_enable, report);
        WriteValue(out, kUseRotatedImage, m_userotatedimage, report);
    }
    const DbSortEdit& edit = m_pDbSorter->GetEdit();
    const bool named = edit.action != SORTER_CMD_NONE || m_pDbSorter->GetCmdAction() == SORTER_CMD_DELETE;
    m_groups.Write(out, report, IsChangesReport(report) || (IsItemReport(report) && named) ? &edit.groupid : nullptr);
}
