#pragma once
// The barcode that a sheet must carry. Every value is checked when it is set.

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"

class CDbSortBarcodeRule {
public:
    explicit CDbSortBarcodeRule(CDbSorter* sorter);

    EOSSTS Read(const DbSortElement& rule);  // 3: an operand was refused; its former value counts as modified
    void Validate();                         // sets the accesses
    void Write(std::string& out) const;
    void Report(std::string& out) const;
    void ClearModifiedFlags();

private:
    EOSSTS SetValue(const std::string& name, const std::string& text);
    EOSSTS SetChoice(const DbSortChoice& choice, CDbSortString& value, const std::string& text);
    EOSSTS SetSortBarcodeType(const std::string& text);
    EOSSTS SetSortBarcodeIndex(const std::string& text);
    EOSSTS SetSortBarcodeCompareMode(const std::string& text);
    EOSSTS SetSortBarcodeCompareNumber(const std::string& text);
    EOSSTS SetSortBarcodeCompareString(const std::string& text);
    EOSSTS SetSortBarcodeLengthMode(const std::string& text);
    EOSSTS SetSortBarcodeSearchArea(const std::string& text);
    EOSSTS SetLength(const std::string& name, CDbSortRange& length, const std::string& text);
    int BarcodeCount() const;

    CDbSorter* m_sorter;
    CDbSortString m_type, m_side;
    CDbSortRange m_index{0, 0, 0, 1};
    CDbSortString m_comparemode, m_modenumber, m_number, m_modestring, m_string;
    CDbSortString m_lengthmode;
    CDbSortRange m_length1, m_length2;
    CDbSortString m_searchmode, m_searcharea;
    std::vector<CDbSortRange> m_region;  // left, top, width, height
};
