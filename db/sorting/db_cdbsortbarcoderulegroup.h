#pragma once
// Barcode rules, and where the sheets go that match them and those that follow.

#include "db/sorting/db_cdbsortbarcoderule.h"
#include "db/sorting/db_cdbsortlist.h"

class CDbSortBarcodeRuleGroup : public CDbSortItem, private CDbSortFollowing {
public:
    static constexpr char kElement[] = "sortbarcoderulegroup";

    CDbSortBarcodeRuleGroup(int position, int maxrules, CDbSorter* sorter);

    // Validate judges the texts.
    EOSSTS SetSortBarcodePaperDestination(const char* text);
    EOSSTS SetSortBarcodeFollowingMode(const char* text);
    EOSSTS SetSortBarcodeFollowingCount(const char* text);
    EOSSTS SetSortBarcodeFollowingPaperDestination(const char* text);

    // Null where there is no such rule, or no room.
    CDbSortBarcodeRule* GetRule(std::string_view id) { return m_rules.Find(id); }
    CDbSortBarcodeRule* GetLatestRule();
    CDbSortBarcodeRule* AddRule();  // a new one, which is selected
    void SetSelectedRule(const std::string& id) { m_rules.Select(id); }
    EOSSTS DeleteRule(int position);
    EOSSTS CopyRule(int position);  // keeps it for the cancel of a change
    EOSSTS RestoreBackupRule(int position);
    CDbSortList<CDbSortBarcodeRule>& GetRules() { return m_rules; }

    void LeaveOutUnusableRules();   // and itself, when none is left: it would take every sheet
    EOSSTS Validate(bool enabled);  // the feature's switch
    void ReconstructXML(std::string& out, bool report);
    void ClearModifiedFlags();
    void Dump() const;

private:
    enum Value { Destination, FollowingMode, FollowingCount, FollowingDestination, Values };
    static const DbSortField<CDbSortBarcodeRuleGroup> kFields[Values];

    const std::string* ReportedRule() const;

    CDbSortString m_destination;
    CDbSortList<CDbSortBarcodeRule> m_rules;
};
