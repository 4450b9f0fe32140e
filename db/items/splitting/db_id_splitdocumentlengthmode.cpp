// Offers the filtered modes if the model lists any split counts and is undefined otherwise; access
// follows whether documents are being split.
#define OS_UNIT "db_id_splitdocumentlengthmode"

#include "db/items/splitting/db_splitdocument.h"

EDBSTS CSPLITDOCUMENTLENGTHMODE::FixDefault()
{
    if (DbCanSplitDocuments())
        return DbFilteredChoice(this);
    SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS CSPLITDOCUMENTLENGTHMODE::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_SPLITDOCUMENTCOUNT});
}
EDBSTS CSPLITDOCUMENTLENGTHMODE::FixAccess()
{
    return DbAccessIf(this, DbIsSplittingDocuments());
}
