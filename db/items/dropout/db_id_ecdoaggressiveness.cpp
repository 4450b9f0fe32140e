// The access follows from the image and its dropout, and is worked out again when
// DbWasDropoutChanged reports a change. It also decides about the XML: the value is sent only
// while it is read-write.
#define OS_UNIT "db_id_ecdoaggressiveness"
// How much of several colours is dropped: shown when the scanner can drop several, changeable when the image does.

#include <algorithm>
#include <cstring>
#include <iterator>

#include "db/items/dropout/db_dropout.h"

static EDBACCESS AccessOfAggressiveness(const CDbDatum* item)
{
    const int dropout = DbDropout(item->GetBin());
    if (!DbCanDropOut(item) || dropout == DB_ID_ECDO_ENUM_NONE)
        return DB_ACCESS_HIDDENRW;
    if (DbItems()->IsEcdoMultipleColor(static_cast<EDBID_ECDO>(dropout)))
        return DB_ACCESS_READWRITE;
    // The chosen dropout takes out a single colour here. The option stays in view but disabled if
    // an entry of the scanner's list has the algorithm "pmcdo", and is hidden if none has.
    const auto& entries = DbItems()->DeviceGetEcdoHeader()->ecdo;
    const bool severaloffered = std::any_of(std::begin(entries), std::end(entries),
                                            [](const DbEcdo& entry) { return strcmp(entry.algorithm, "pmcdo") == 0; });
    return severaloffered ? DB_ACCESS_DISABLED : DB_ACCESS_HIDDENRW;
}

EDBSTS CECDOAGGRESSIVENESS::FixAccess()
{
    return DbHasDropouts(this) ? DbSetDropoutAccess(this, AccessOfAggressiveness(this)) : DB_STS_SUCCESS;
}

EDBSTS CECDOAGGRESSIVENESS::FixCurrent()
{
    return DbWasDropoutChanged(this) ? FixAccess() : DB_STS_SUCCESS;
}

void CECDOAGGRESSIVENESS::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (GetAccess() == DB_ACCESS_READWRITE)
        CDbDatum::MakeXml(value, mask, nullptr);
}
