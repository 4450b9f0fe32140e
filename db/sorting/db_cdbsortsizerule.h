#pragma once
// Where sheets of some lengths go. Each tray takes its own lengths, and the first other rule narrows them further.

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"

class CDbSortSizeRule {
public:
    static constexpr int kFeature = DB_SORTER_FEATURE_SIZE;
    static constexpr char kElement[] = "sortsizerule";
    static constexpr char kLimit[] = "sortsizerulecount";

    CDbSortSizeRule(CDbSorter* sorter, const std::vector<CDbSortSizeRule>& others);

    const CDbSortString& GetKey() const { return m_mode; }  // what no two rules should share
    bool GoesLast() const { return false; }
    EOSSTS Read(const DbSortElement& rule, const CDbSortSizeRule* other);
    EOSSTS Validate(bool enabled);
    void Write(std::string& out) const;
    void Report(std::string& out, const DbSortTaken& taken);
    void ClearModifiedFlags();

private:
    // What another rule leaves free.
    struct Room {
        std::optional<int> lower;
        std::optional<int> upper;
    };
    static std::optional<Room> GetOtherRuleConstraints(const CDbSortSizeRule* other);

    std::pair<int, int> DestinationLimits() const;
    void UpdateMinMax(const Room& room);
    void SetSortSizeLengthMode(const std::string& mode, const Room& room);
    void SetSortSizeLength2(int length);

    CDbSorter* m_sorter;
    CDbSortString m_destination;
    CDbSortString m_mode{"between"};
    CDbSortRange m_length1{12, 12, 120, 12};
    CDbSortRange m_length2{12, 12, 120, 12};
};
