#pragma once
// The barcode that a sheet must carry: its type, its place, its content and its length.

#include "db/sorting/db_cdbsortitem.h"

class CDbSortBarcodeRule : public CDbSortItem {
public:
    static constexpr char kElement[] = "sortbarcoderule";

    explicit CDbSortBarcodeRule(CDbSorter* sorter);

    // A refused value leaves the rule as it was. OS_STS_BADARG: the user has mistyped it, and the former one is marked so
    // that the report sends it back.
    // clang-format off
    EOSSTS SetSortBarcodeType(const char* text);
    EOSSTS SetSortBarcodeSide(const char* text)              { return SetText(Side, text, ValidateSortBarcodeSide(text)); }
    EOSSTS SetSortBarcodeIndex(const char* text);
    EOSSTS SetSortBarcodeCompareMode(const char* text);
    EOSSTS SetSortBarcodeCompareModeNumber(const char* text) { return SetText(ModeNumber, text, ValidateSortBarcodeCompareModeNumber(text)); }
    EOSSTS SetSortBarcodeCompareModeString(const char* text) { return SetText(ModeString, text, ValidateSortBarcodeCompareModeString(text)); }
    EOSSTS SetSortBarcodeCompareNumber(const char* text);
    EOSSTS SetSortBarcodeCompareString(const char* text);
    EOSSTS SetSortBarcodeLengthMode(const char* text);
    EOSSTS SetSortBarcodeLength1(const char* text)           { return SetLength(Length1, text, ValidateSortBarcodeLength1(text)); }
    EOSSTS SetSortBarcodeLength2(const char* text)           { return SetLength(Length2, text, ValidateSortBarcodeLength2(text)); }
    EOSSTS SetSortBarcodeSearchMode(const char* text)        { return SetText(SearchMode, text, ValidateSortBarcodeSearchMode(text)); }
    EOSSTS SetSortBarcodeSearchArea(const char* text);
    EOSSTS SetSortBarcodeImageOffsetX(const char* text)      { return SetRegion(OffsetX, text, ValidateSortBarcodeImageOffsetX(text)); }
    EOSSTS SetSortBarcodeImageOffsetY(const char* text)      { return SetRegion(OffsetY, text, ValidateSortBarcodeImageOffsetY(text)); }
    EOSSTS SetSortBarcodeImageWidth(const char* text)        { return SetRegion(Width, text, ValidateSortBarcodeImageWidth(text)); }
    EOSSTS SetSortBarcodeImageHeight(const char* text)       { return SetRegion(Height, text, ValidateSortBarcodeImageHeight(text)); }
    // clang-format on

    void Validate();  // the access of each value, from the modes
    void ReconstructXML(std::string& out, bool report) const;
    void ClearModifiedFlags();
    void Dump() const;

private:
    // clang-format off
    enum Value {
        Type, Side,
        Index, CompareMode, ModeNumber, ModeString, Number, String, LengthMode, Length1, Length2,  // of a barcode that is there
        SearchMode, SearchArea, OffsetX, OffsetY, Width, Height,
        Values
    };
    static const DbSortField<CDbSortBarcodeRule> kFields[Values];

    // Whether the setter would take it.
    bool ValidateSortBarcodeType(const char* text) const              { return Lists(Type, text); }
    bool ValidateSortBarcodeSide(const char* text) const              { return Lists(Side, text); }
    bool ValidateSortBarcodeIndex(const char* text) const;
    bool ValidateSortBarcodeCompareMode(const char* text) const       { return Lists(CompareMode, text); }
    bool ValidateSortBarcodeCompareModeNumber(const char* text) const { return Lists(ModeNumber, text); }
    bool ValidateSortBarcodeCompareModeString(const char* text) const { return Lists(ModeString, text); }
    bool ValidateSortBarcodeCompareNumber(const char* text) const;
    bool ValidateSortBarcodeCompareString(const char* text) const;
    bool ValidateSortBarcodeLengthMode(const char* text) const        { return Lists(LengthMode, text); }
    bool ValidateSortBarcodeLength1(const char* text) const           { return Holds(m_length1, text); }
    bool ValidateSortBarcodeLength2(const char* text) const           { return Holds(m_length2, text); }
    bool ValidateSortBarcodeSearchMode(const char* text) const        { return Lists(SearchMode, text); }
    bool ValidateSortBarcodeSearchArea(const char* text) const        { return Lists(SearchArea, text); }
    bool ValidateSortBarcodeImageOffsetX(const char* text) const      { return Holds(m_offsetx, text); }
    bool ValidateSortBarcodeImageOffsetY(const char* text) const      { return Holds(m_offsety, text); }
    bool ValidateSortBarcodeImageWidth(const char* text) const        { return Holds(m_width, text); }
    bool ValidateSortBarcodeImageHeight(const char* text) const       { return Holds(m_height, text); }
    // clang-format on

    void Initialize();
    // The region begins as the whole sheet, as large as that is now.
    void InitSortBarcodeImageOffsetX() { m_offsetx = RegionOffset(SheetWidth()); }
    void InitSortBarcodeImageOffsetY() { m_offsety = RegionOffset(SheetHeight()); }
    void InitSortBarcodeImageWidth() { m_width = RegionSize(SheetWidth()); }
    void InitSortBarcodeImageHeight() { m_height = RegionSize(SheetHeight()); }
    static CDbSortRange RegionOffset(int sheet);
    static CDbSortRange RegionSize(int sheet);
    int LongestSheet() const;
    int SheetHeight() const;
    int SheetWidth() const;

    int BarcodeCount() const;
    bool Lists(Value value, const char* text) const;
    static bool Holds(const CDbSortRange& range, const char* text);
    EOSSTS SetText(Value value, const char* text, bool valid);
    EOSSTS SetLength(Value value, const char* text, bool valid);
    EOSSTS SetRegion(Value value, const char* text, bool valid);
    static EOSSTS RefuseValue(Value value, const char* text);
    EOSSTS Revert(Value value);
    void Mark(Value first, Value last);
    bool Applies(Value value) const;

    CDbSortString m_type, m_side, m_comparemode, m_modenumber, m_modestring, m_number, m_string, m_lengthmode;
    CDbSortString m_searchmode, m_searcharea;
    CDbSortRange m_index, m_length1, m_length2;
    CDbSortRange m_offsetx, m_offsety, m_width, m_height;  // in 1/1200 inch
};
