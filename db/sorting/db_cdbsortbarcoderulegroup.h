#pragma once
// Barcode rules, with the tray for a sheet that matches them and for the sheets that follow it.

#include "db/sorting/db_cdbsortbarcoderule.h"
#include "db/sorting/db_cdbsortlist.h"

class CDbSortBarcodeRuleGroup {
public:
    static constexpr char kRule[] = "sortbarcoderule";

    explicit CDbSortBarcodeRuleGroup(CDbSorter* sorter);

    EOSSTS Read(const DbSortElement& group);
    EOSSTS Validate(bool enabled);
    void Write(std::string& out) const;
    void Report(std::string& out) const;
    void ClearModifiedFlags();

    CDbSortList<CDbSortBarcodeRule> rules;

private:
    EOSSTS ReadRule(const DbSortElement& rule);
    bool IsReported(size_t position) const;

    CDbSorter* m_pDbSorter;
    CDbSortString m_pSortBarcodePaperDestination;
    CDbSortString m_pSortBarcodeFollowingMode{"none"};
    CDbSortRange m_pSortBarcodeFollowingCount;
    CDbSortString m_pSortBarcodeFollowingPaperDestination;
};
