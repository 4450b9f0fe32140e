#pragma once
// Sheets with a barcode go to a tray: a list of groups, each with a list of rules. An editor may add or change a rule while
// its group is being added or changed, so the two levels are undone apart.

#include "db/sorting/db_cdbsortbarcoderulegroup.h"
#include "db/sorting/db_cdbsortfeature.h"

class CDbSortBarcode final : public CDbSortFeature {
public:
    explicit CDbSortBarcode(CDbSorter* sorter);

    static E_SORTER_REPORTCONTEXT SetReportContext(std::string_view request);  // the level that it speaks of

    void ClearModifiedFlags() override;
    EOSSTS BackupRule(const char* request) override;
    EOSSTS RestoreBackupRule(const char* request) override;
    EOSSTS ClearBackupRule(const char* request) override;
    EOSSTS DeleteRuleOrGroup(const char* request) override;
    EOSSTS MoveRuleGroup(const char* request, E_SORTER_CMD_ACTION action) override;
    void EndAdd(E_SORTER_REPORTCONTEXT level, bool cancel) override;
    void EndChange(E_SORTER_REPORTCONTEXT level, bool cancel) override;

private:
    static constexpr DbSortSetting kUseRotatedImage = {"sortbarcodeuserotatedimage"};
    static const DbSortTemplate kTemplate;

    // clang-format off
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfig);
    OS_XML_HANDLER(CDbSortBarcode, ExitSortbarcodeconfig);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcodeenable);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcodeuserotatedimage);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroup);
    OS_XML_HANDLER(CDbSortBarcode, ExitSortbarcodeconfigSortbarcoderulegroup);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortmgrid);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodepaperdestination);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodefollowingmode);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodefollowingcount);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcodefollowingpaperdestination);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderule);
    OS_XML_HANDLER(CDbSortBarcode, ExitSortbarcodeconfigSortbarcoderulegroupSortbarcoderule);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortmgrid);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodetype);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodeside);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodeindex);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparemode);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparemodenumber);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparemodestring);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparenumber);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodecomparestring);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodelengthmode);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodelength1);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleSortbarcodelength2);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcode);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeBarcodesearchmode);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeBarcodesearcharea);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegion);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImageoffsetx);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImageoffsety);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImagewidth);
    OS_XML_HANDLER(CDbSortBarcode, EnterSortbarcodeconfigSortbarcoderulegroupSortbarcoderuleBarcodeRegionImageheight);
    // clang-format on

    EOSSTS EnterGroup(const char* content);
    EOSSTS CreateGroup();
    EOSSTS ExitGroup();
    EOSSTS EnterRule(const char* content);
    EOSSTS ExitRule();

    EOSSTS SetSortBarcodeEnable(const char* text) { return SetEnable(text, &m_userotatedimage); }
    EOSSTS SetSortBarcodeUseRotatedImage(const char* text);
    const char* GetSortBarcodeEnable() const { return m_enable.GetCurrentString(); }
    const char* GetSortBarcodeUseRotatedImage() const { return m_userotatedimage.GetCurrentString(); }
    void SetSelectedRuleGroup(const std::string& id) { m_groups.Select(id); }
    int GetMaxRuleGroups() { return GetLimit("sortbarcoderulegroupcount"); }
    int GetMaxRulesPerGroup() { return GetLimit("sortbarcoderulecount"); }

    static std::string GroupId(std::string_view text);
    static std::optional<int> RulePosition(std::string_view request);
    CDbSortBarcodeRuleGroup* FindGroup(const std::string& id);
    bool IsChanging(E_SORTER_REPORTCONTEXT level);
    EOSSTS DeleteGroup(const std::string& id);

    void Initialize() override;
    void ReadLimits() override;
    Undo Keep() override { return KeepValues(m_enable, m_userotatedimage, m_groups); }
    EOSSTS Check() override;
    void Write(std::string& out, bool report) override;
    void DumpCurrent() override;

    CDbSortString m_userotatedimage;
    CDbSortList<CDbSortBarcodeRuleGroup> m_groups;
    int m_maxrules = 0;                          // of a group
    CDbSortBarcodeRuleGroup* m_group = nullptr;  // those whose elements are being read
    CDbSortBarcodeRule* m_rule = nullptr;
};
