#define OS_UNIT "db_id_imagesdifferent"

#include "db/items/db_rules.h"

EDBSTS CIMAGESDIFFERENT::FixCurrent()
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    const bool affected = DbWasModified({DB_ID_WINDOWBIN})
                              ? DbCfgNumber(DB_CFGTAG_FORCESLEEVEDOCUMENTFIX) != 0 ||
                                    DbValue(DB_ID_SLEEVEDOCUMENT) == DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED
                              : DbWasModified({DB_ID_AUTOCOLORCONTENT, DB_ID_CAMERAENABLE, DB_ID_INPUTDOCUMENT,
                                               DB_ID_PAPERSOURCE, DB_ID_SLEEVEDOCUMENT, DB_ID_TOGGLEPATCH});
    if (affected)
        DbItems()->FixImagesDifferent(false);
    return DB_STS_SUCCESS;
}
