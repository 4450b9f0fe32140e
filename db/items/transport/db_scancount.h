#pragma once
// A scan ends after a number of sheets or after a number of images: one of the two counts is 0.

#include "db/items/db_rules.h"

// Whether a change means that the count no longer ends the scan; other is the other count.
bool DbIsCountOver(EDBID other);

template <class Item>
EDBSTS DbFollowCounts(Item* item, EDBID other)
{
    if (DbIsCountOver(other))
        item->SetCurrentLong(0);
    return DbRecheckAccess(item, {DB_ID_PAPERSOURCE});
}

// A flatbed scans one sheet, unless it is told to repeat.
EDBSTS DbCountAccess(CDbRange* item, EDBACCESS off);

// The sheet count that a developer forces; below 1 is none.
int DbForcedSheetCount();
// The scan takes its sheets from the feeder, which can count them.
bool DbIsFeederCounting();
