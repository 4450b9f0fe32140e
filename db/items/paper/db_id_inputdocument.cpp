#define OS_UNIT "db_id_inputdocument"
// Which sides of a document are scanned.

#include "db/items/db_rules.h"

namespace {

int SidesWithCameras()
{
    const auto on = [](EDBBIN bin) { return DbValueInWindow0(DB_ID_CAMERAENABLE, bin) == kDbTrue; };
    if (!on(DB_BIN_BITONAL_REAR) && !on(DB_BIN_COLOR_REAR))
        return DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT;
    const bool front = on(DB_BIN_BITONAL_FRONT) || on(DB_BIN_COLOR_FRONT);
    return front ? DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED : DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR;
}

// A flatbed sees the front only.
void OfferSides(CINPUTDOCUMENT* item, bool flatbed)
{
    const int value = item->GetCurrentLong();
    item->DeleteAllCurrentItems();
    for (int i = 0; !flatbed && i < item->GetDefaultItemCount(); ++i)
        item->AddCurrentItem(item->GetDefaultItem(i));
    if (flatbed)
        item->AddCurrentItem(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    item->SetCurrentLong(flatbed ? static_cast<int>(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT) : value);
}

// Images can be printed on where there are some.
void AllowPrintOnImage(EDBID side, bool scanned)
{
    if (CDbDatum* const print = DbFindSupported(0, side, DB_BIN_MACHINE))
        DbAccessIf(print, scanned, DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

}  // namespace

EDBSTS CINPUTDOCUMENT::FixDefault()
{
    if (!DbHasKey("duplex")) {
        DeleteDefaultItem(DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
        DeleteDefaultItem(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
    }
    SetOwnDefaultLong(SidesWithCameras());
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

EDBSTS CINPUTDOCUMENT::FixCurrent()
{
    const int before = GetCurrentLong();
    const int value = DbWasModified({DB_ID_PAPERSOURCE, DB_ID_SLEEVEDOCUMENT}) ? GetModified()->GetCurrentLong() : 0;
    const auto change = [this](int from, int to) {
        if (GetCurrentLong() == from && HasCurrentItem(to))
            SetCurrentLong(to);
    };

    switch (DbModifiedId()) {
    case DB_ID_CAMERAENABLE:
        if (GetCurrentItemCount() != 1)
            SetCurrentLong(SidesWithCameras());
        break;
    case DB_ID_INPUTDOCUMENT:
        if (DbIsFromFlatbed())
            OfferSides(this, /*flatbed=*/true);  // a reset has offered all
        break;
    case DB_ID_PAPERSOURCE: OfferSides(this, value == DB_ID_PAPERSOURCE_ENUM_PLATEN); break;
    case DB_ID_SLEEVEDOCUMENT:
        if (value == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED || value == DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED) {
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
        } else if (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT) {
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
        } else if (value == DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR) {
            change(DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT, DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
        }
        break;
    default: break;
    }
    if (!DbIsProfileApplied() && (WasModified() || GetCurrentLong() != before)) {
        AllowPrintOnImage(DB_ID_PRINTONIMAGEFRONT, GetCurrentLong() != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR);
        AllowPrintOnImage(DB_ID_PRINTONIMAGEREAR, GetCurrentLong() != DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    }
    return DB_STS_SUCCESS;
}
