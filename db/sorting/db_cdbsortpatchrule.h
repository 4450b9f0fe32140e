#pragma once
// Where sheets with one patch code go, and the sheets that follow them.

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"

class CDbSortPatchRule {
public:
    static constexpr int kFeature = DB_SORTER_FEATURE_PATCH;
    static constexpr char kElement[] = "sortpatchrule";
    static constexpr char kLimit[] = "sortpatchrulecount";

    CDbSortPatchRule(CDbSorter* sorter, const std::vector<CDbSortPatchRule>& others);

    const CDbSortString& GetKey() const { return m_pSortPatchType; }  // what no two rules should share
    bool GoesLast() const { return m_pSortPatchType == "all"; }
    EOSSTS Read(const DbSortElement& rule, const CDbSortPatchRule* other);
    EOSSTS Validate(bool enabled);
    void Write(std::string& out) const;
    void Report(std::string& out, const DbSortTaken& taken);
    void ClearModifiedFlags();

private:
    void SetSortPatchFollowingMode(const std::string& mode);

    CDbSorter* m_sorter;
    CDbSortString m_pSortPatchType{"all"};
    CDbSortString m_pSortPatchDeleteImage{"false"};
    CDbSortString m_destination{"rearexit"};
    CDbSortString m_pSortPatchFollowingMode{"none"};
    CDbSortString m_followingdestination;
    CDbSortRange m_pSortPatchFollowingCount{0, 0, 8, 1};
};
