// Fills the list from the scanner's types or else from those of image processing, and hides it
// when there is nothing to choose.
#define OS_UNIT "db_id_barcodetype"
// The kinds of barcodes to read; a user chooses several.

#include "db/items/barcode/db_barcode.h"
#include "db/items/db_selection.h"

static constexpr char kBarcodeTypes[] = "barcodetype";

EDBSTS CBARCODETYPE::FixDefault()
{
    CDbDatum::FixDefault();
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    SetSelectionList(true);
    if (DbHasBarcodeList(kBarcodeTypes))
        DbFilteredList(this, DB_CONFIGTARGET_ADF);
    else
        DbTakeBarcodeListOfImageProcessing(this);
    if (GetDefaultItemCount() == 0) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    FixDefaultReset();
    // A single type leaves no choice. FixAccess makes the same test, or it would show the list
    // again.
    if (GetDefaultItemCount() == 1)
        SetAccess(DB_ACCESS_HIDDENRW);
    return CDbEnum::FixDefault();
}

EDBSTS CBARCODETYPE::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    // The switch for reading barcodes changes only the access; other changes go to the rule for
    // selections, which is given the input document.
    return DbWasModified({DB_ID_BARCODEENABLE}) ? FixAccess() : DbFollowSelection(this, {DB_ID_INPUTDOCUMENT});
}

EDBSTS CBARCODETYPE::FixAccess()
{
    if (GetDefaultItemCount() == 1)
        return DbBarcodeAccess(this, DB_ACCESS_HIDDENRW);
    return DbBarcodeAccess(this, DbHasBarcodeList(kBarcodeTypes) ? DB_ACCESS_READWRITE : DB_ACCESS_DISABLEDRW);
}
