// Keeps the second length within the sheet and not below the first.
#define OS_UNIT "db_id_splitdocumentlength2"

#include "db/items/splitting/db_splitdocument.h"

EDBSTS CSPLITDOCUMENTLENGTH2::FixDefault()
{
    return DbSplitDocumentLength(this);
}

EDBSTS CSPLITDOCUMENTLENGTH2::FixCurrent()
{
    DbFollowSheetHeight(this);
    DbKeepNotBelow(this, DB_ID_SPLITDOCUMENTLENGTH1);
    return DbRecheckAccess(this, {DB_ID_SPLITDOCUMENTCOUNT, DB_ID_SPLITDOCUMENTLENGTHMODE});
}

EDBSTS CSPLITDOCUMENTLENGTH2::FixAccess()
{
    // Only a "between" mode needs two lengths. In any other mode this one is hidden; in "between"
    // without splitting it stays visible but disabled.
    const bool between = DbValue(DB_ID_SPLITDOCUMENTLENGTHMODE) == DB_ID_SPLITDOCUMENTLENGTHMODE_ENUM_BETWEEN;
    return DbAccessIf(this, between && DbIsSplittingDocuments(), DB_ACCESS_READWRITE,
                      between ? DB_ACCESS_DISABLED : DB_ACCESS_HIDDEN);
}
