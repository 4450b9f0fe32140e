#define OS_UNIT "db_id_stampgraphicfilename"

#include "db/core/db_lookup2.h"
#include "db/core/settings/db_cdbstamps.h"
#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPGRAPHICFILENAME::FixDefault()
{
    DbStampSupported(this);
    return GetAccess() != DB_ACCESS_UNDEFINED ? DbItems()->GetDbStamps()->BuildListFromFolderContents(this) : DB_STS_SUCCESS;
}

// Choosing a graphic is the moment to look whether files came or went, also while none is stamped.
EDBSTS CSTAMPGRAPHICFILENAME::FixCurrent()
{
    constexpr int kFixedRecords = 2;
    if (DbWasModified({DB_ID_STAMPGRAPHICFILENAME}) &&
        DbItems()->GetDbStamps()->CountFolderContents() != GetLookup()->enumcount - kFixedRecords)
        DbItems()->GetDbStamps()->BuildListFromFolderContents(this);
    return DbStampAccessAfterChange(this, DB_ID_STAMPGRAPHIC);
}

EDBSTS CSTAMPGRAPHICFILENAME::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPGRAPHIC);
}
