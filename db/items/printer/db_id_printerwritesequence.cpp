// Starts from the full list of elements and takes out those for image addresses when the database
// has no image address part.
#define OS_UNIT "db_id_printerwritesequence"
// What a user can choose from for the printed text.

#include "db/items/printer/db_printer.h"

// A new element that needs image addresses belongs here too, or it would be offered without them.
static constexpr int kImageAddressElements[] = {
    DB_ID_PRINTERWRITESEQUENCE_ENUM_CURRENTLEVELIA,      DB_ID_PRINTERWRITESEQUENCE_ENUM_FIXEDIA,
    DB_ID_PRINTERWRITESEQUENCE_ENUM_FULLIAALLDELIMITERS, DB_ID_PRINTERWRITESEQUENCE_ENUM_FULLIAFIXEDDELIMITERS,
    DB_ID_PRINTERWRITESEQUENCE_ENUM_FULLIANODELIMITERS,  DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESS_A,
    DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESS_B,      DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESS_C,
    DB_ID_PRINTERWRITESEQUENCE_ENUM_IMAGEADDRESS_D,      DB_ID_PRINTERWRITESEQUENCE_ENUM_INDEXIA,
};

EDBSTS CPRINTERWRITESEQUENCE::FixDefault()
{
    DbPrintingSupported(this);
    // Nothing to take out for an unsupported item, nor where image addresses exist.
    if (GetAccess() == DB_ACCESS_UNDEFINED || DbItems()->GetDbIa())
        return DB_STS_SUCCESS;
    for (const int element : kImageAddressElements)
        DeleteDefaultItem(element);
    // Comes last, so that the reset sees the list without the deleted elements.
    FixDefaultReset();
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERWRITESEQUENCE::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERWRITESEQUENCE::FixAccess()
{
    return DbPrinterAccess(this);
}
