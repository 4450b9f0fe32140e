// Opens the JPEG quality while compression is allowed and is JPEG in the same bin.
#define OS_UNIT "db_id_jpegquality"

#include "db/items/tone/db_tone.h"

EDBSTS CJPEGQUALITY::FixCurrent()
{
    // With a profile applied, a new compression doesn't touch the access.
    return DbIsProfileApplied() ? DB_STS_SUCCESS : DbRecheckAccess(this, {DB_ID_COMPRESSION}, true);
}

EDBSTS CJPEGQUALITY::FixAccess()
{
    return DbAccessIf(this,
                      DbIsCompressionAllowed() && DbValueInBin(DB_ID_COMPRESSION, GetBin()) == DB_ID_COMPRESSION_ENUM_JPEG);
}
