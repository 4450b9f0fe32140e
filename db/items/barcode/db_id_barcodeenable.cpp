// Offers the switch for reading barcodes only where some kind of barcode can be read, with off as
// its default, and keeps the two images of a side alike.
#define OS_UNIT "db_id_barcodeenable"

#include <cstring>

#include "db/items/db_rules.h"

namespace {

// The scanner reads some kind of barcode, or image processing does of every image that the scanner makes.
bool AreBarcodesRead()
{
    // Looks through both lists for an entry other than "none" that also passes the list's own
    // test.
    CDatabase* const db = DbItems();
    const auto lists = [db](const char* key, auto counts) {
        for (const char* type = db->ConfigEnumGetFirst(key, DB_CONFIGTARGET_ADF); type;
             type = db->ConfigEnumGetNext(key, type, DB_CONFIGTARGET_ADF))
            if (strcmp(type, "none") != 0 && counts(type))
                return true;
        return false;
    };
    constexpr char kProcessing[] = "ziriv_barcodetype";
    const auto frombothsources = [&](const char* type) {
        // With a flatbed, a type that image processing lists for the feeder alone doesn't count.
        return !DbHasKey("modeldirectoryflatbed") || db->ConfigEnumExists(kProcessing, type, DB_CONFIGTARGET_FLATBED);
    };
    return lists("barcodetype", [](const char*) { return true; }) || lists(kProcessing, frombothsources);
}

}  // namespace

EDBSTS CBARCODEENABLE::FixDefault()
{
    CDbDatum::FixDefault();
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    if (!AreBarcodesRead())
        SetAccess(DB_ACCESS_UNDEFINED);
    // Also runs after the access became undefined, so an unsupported switch still reads as off.
    SetOwnDefaultLong(DB_ID_BARCODEENABLE_ENUM_FALSE);
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

EDBSTS CBARCODEENABLE::FixCurrent()
{
    DbFollowSameSide(this);
    return DB_STS_SUCCESS;
}
