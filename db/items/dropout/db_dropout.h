#pragma once
// Colour dropout: the scanner leaves colours out of a bitonal or gray image. It brings the dropouts, and the custom ones
// that it learned, as lists of its own; each entry becomes a value of a setting.

#include "db/items/db_rules.h"

// The scanner's lists have arrived. Without them dropout isn't supported; false then.
bool DbHasDropouts(CDbDatum* item);

// Only bitonal and gray images can have a dropout.
bool DbCanDropOut(const CDbDatum* item);

// The entry with that value; null when the list has none.
template <class Header>
const DbEcdo* DbFindDropout(const Header* header, int value)
{
    for (const DbEcdo& entry : header->ecdo) {
        if (!entry.name[0])
            break;
        if (entry.value == value)
            return &entry;
    }
    return nullptr;
}

// The dropout of an image in the current window.
inline int DbDropout(EDBBIN bin)
{
    return DbValueInBin(DB_ID_ECDO, bin);
}

// Something changed on which the access of an image's dropout options depends.
bool DbWasDropoutChanged(const CDbDatum* item);
// Sets the access, and has front ends read the setting anew when it is another one.
EDBSTS DbSetDropoutAccess(CDbDatum* item, EDBACCESS access);

// The rule of what exists for custom dropouts only.
template <class Kind>
EDBSTS DbCustomDropoutFixDefault(Kind* item)
{
    if (!DbHasDropouts(item))
        return DB_STS_SUCCESS;
    DbSupportedByKey(item, "ecdocustom");
    return item->Kind::FixDefault();
}
