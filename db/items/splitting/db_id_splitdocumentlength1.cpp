// Keeps the first length within the sheet and not above the second, and opens it only while
// documents are split.
#define OS_UNIT "db_id_splitdocumentlength1"

#include "db/items/splitting/db_splitdocument.h"

EDBSTS CSPLITDOCUMENTLENGTH1::FixDefault()
{
    return DbSplitDocumentLength(this);
}

EDBSTS CSPLITDOCUMENTLENGTH1::FixCurrent()
{
    // Comes first, so that the comparison with the second length sees the adjusted range.
    DbFollowSheetHeight(this);
    DbKeepNotAbove(this, DB_ID_SPLITDOCUMENTLENGTH2);
    return DbRecheckAccess(this, {DB_ID_SPLITDOCUMENTCOUNT});
}

EDBSTS CSPLITDOCUMENTLENGTH1::FixAccess()
{
    return DbAccessIf(this, DbIsSplittingDocuments());
}
