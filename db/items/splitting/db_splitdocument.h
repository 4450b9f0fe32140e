#pragma once

#include "db/items/db_rules.h"

inline bool DbCanSplitDocuments()
{
    return DbItems()->ConfigEnumGetFirst("splitdocumentcount", DB_CONFIGTARGET_MODEL) != nullptr;
}
inline bool DbIsSplittingDocuments()
{
    return DbValue(DB_ID_SPLITDOCUMENTCOUNT, DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE) != DB_ID_SPLITDOCUMENTCOUNT_ENUM_NONE;
}

// The limits that both lengths share; without them those of the default profile stay.
EDBSTS DbSplitDocumentLength(CDbRange* item);
// No length exceeds the longest sheet.
void DbFollowSheetHeight(CDbRange* item);
