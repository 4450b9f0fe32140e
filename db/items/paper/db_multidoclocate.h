#pragma once
// Finding several documents in one image, on the flatbed or in a sleeve.

#include "db/items/db_rules.h"

// Off and disabled where another setting needs the whole image, or where the documents aren't (elsewhere); else readwrite.
EDBSTS DbMultiDocLocateAccess(CDbEnum* item, bool elsewhere);

template <class Item>
EDBSTS DbMultiDocLocateFollow(Item* item)
{
    return DbRecheckAccess(item, {DB_ID_AUTOCOLORCONTENT, DB_ID_IMAGEMERGE, DB_ID_INPUTDOCUMENT, DB_ID_PAPERSOURCE,
                                  DB_ID_SIDESDIFFERENT, DB_ID_SLEEVEDOCUMENT, DB_ID_TOGGLEPATCH});
}
