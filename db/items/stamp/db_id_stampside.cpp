// Moves the stamp to the scanned side when the input document becomes one-sided; any other
// document type leaves the chosen side alone.
#define OS_UNIT "db_id_stampside"

#include "db/items/stamp/db_stamp.h"
#include "os/core/os_habits.h"

EDBSTS CSTAMPSIDE::FixDefault()
{
    return DbStampSupported(this);
}

// A document of one side is stamped there.
EDBSTS CSTAMPSIDE::FixCurrent()
{
    if (!DbWasModified({DB_ID_INPUTDOCUMENT}))
        return DB_STS_SUCCESS;
    // The check above lets only the input document through, so the modified item is that one and
    // its value can be compared with the document types.
    const int document = GetModified()->GetCurrentLong();
    if (document == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT && GetCurrentLong() != DB_ID_STAMPSIDE_ENUM_FRONT) {
        OsLogDebug("StampSide must be 'front' when InputDoc is 'onesidedfront'");
        DbSetListed(this, DB_ID_STAMPSIDE_ENUM_FRONT);
    } else if (document == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR && GetCurrentLong() != DB_ID_STAMPSIDE_ENUM_REAR) {
        OsLogDebug("StampSide must be 'rear' when InputDoc is 'onesidedrear'");
        DbSetListed(this, DB_ID_STAMPSIDE_ENUM_REAR);
    }
    return DB_STS_SUCCESS;
}
