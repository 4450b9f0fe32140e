#pragma once
// Sorting by barcode: a list of groups, each a list of rules. An edit of a rule may stand within an edit of its group.

#include "db/sorting/db_cdbsortbarcoderulegroup.h"
#include "db/sorting/db_cdbsortfeature.h"

class CDbSortBarcode final : public CDbSortFeature {
public:
    explicit CDbSortBarcode(CDbSorter* sorter) : CDbSortFeature(sorter, DB_SORTER_FEATURE_BARCODE) {}

    std::unique_ptr<CDbSortFeature> Copy() const override { return std::make_unique<CDbSortBarcode>(*this); }
    void ClearModifiedFlags() override;
    EOSSTS BackupRule(const DbSortElement& item) override;
    void EndAdd(E_SORTER_REPORTCONTEXT level, bool cancel) override;
    EOSSTS EndChange(E_SORTER_REPORTCONTEXT level, bool cancel) override;
    void CancelEdit() override;
    EOSSTS DeleteRuleOrGroup(const DbSortElement& item) override;
    EOSSTS MoveRuleGroup(const DbSortElement& item, E_SORTER_CMD_ACTION action) override;

private:
    EOSSTS Read(const DbSortElement& child) override;
    EOSSTS ReadGroup(const DbSortElement& group);
    EOSSTS Check() override;
    void Write(std::string& out, bool report) override;
    bool IsChanging(E_SORTER_REPORTCONTEXT level) const;

    CDbSortString m_userotatedimage{"false", DB_ACCESS_DISABLED};
    CDbSortList<CDbSortBarcodeRuleGroup> m_groups;
};
