#pragma once
// Where the sheets of some lengths go. Each tray has lengths of its own, and a length is moved into its limits.

#include "db/sorting/db_cdbsortrules.h"

class CDbSortSize;

class CDbSortSizeRule : public CDbSortRule {
public:
    static constexpr char kElement[] = "sortsizerule";

    CDbSortSizeRule(int position, CDbSorter* sorter, CDbSortSize* feature);

    // Validate judges the texts.
    EOSSTS SetSortSizePaperDestination(const char* text);
    EOSSTS SetSortSizeLengthMode(const char* text);
    EOSSTS SetSortSizeLength1(const char* text);
    EOSSTS SetSortSizeLength2(const char* text);
    const char* GetSortSizeLengthMode() const { return m_mode.GetCurrentString(); }
    int GetSortSizeLength1() const { return m_length1.GetCurrent(); }
    int GetSortSizeLength2() const { return m_length2.GetCurrent(); }
    void UpdateMinMax();  // from the tray and the other rule; the lengths stay

    EOSSTS Validate();
    void ReconstructXML(std::string& out, bool report);  // an edited rule takes the mode that its report shows
    void ClearModifiedFlags();
    void Dump() const;

private:
    enum Value { Destination, Mode, Length1, Length2, Values };
    static const DbSortField<CDbSortSizeRule> kFields[Values];

    bool IsBetween() const { return m_mode == "between"; }
    const char* TrayRange() const;  // null for what is no tray
    int GetCurrentPaperDestinationMinValue() const;
    int GetCurrentPaperDestinationMaxValue() const;
    void SetTrayLimits(CDbSortRange& length) const;
    void SetLength2(int length);
    void Report(std::string& out);

    CDbSortSize* m_feature;
    CDbSortString m_destination;
    CDbSortString m_mode;
    CDbSortRange m_length1;
    CDbSortRange m_length2;
};
