// Offers the filtered choices and disables the item while a conflicting setting is in use.
#define OS_UNIT "db_id_splitdocumentcount"
// Into how many images a sheet is cut.

#include "db/items/db_rules.h"

EDBSTS CSPLITDOCUMENTCOUNT::FixDefault()
{
    return DbFilteredChoice(this);
}

EDBSTS CSPLITDOCUMENTCOUNT::FixCurrent()
{
    // The list is wider than what FixAccess reads directly: a change to the paper source, for
    // example, also triggers a recheck.
    return DbRecheckAccess(
        this, {DB_ID_AUTOCOLORCONTENT, DB_ID_IMAGEMERGE, DB_ID_INPUTDOCUMENT, DB_ID_PAPERSOURCE, DB_ID_SIDESDIFFERENT,
               DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEMULTIDOCLOCATE, DB_ID_TOGGLEPATCH});
}

EDBSTS CSPLITDOCUMENTCOUNT::FixAccess()
{
    const bool conflict = DbIsInUse(DB_ID_IMAGEMERGE) || DbIsInUse(DB_ID_TOGGLEPATCH) ||
                          DbReadWriteValue(DB_ID_SLEEVEDOCUMENT) == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED;
    return DbAccessIf(this, !conflict, DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}
