// Resets the template's options to their defaults where the stamp is supported, with access that
// follows DB_ID_STAMPTEXT.
#define OS_UNIT "db_id_stamptexttemplateoptions"

#include "db/items/stamp/db_stamp.h"

EDBSTS CSTAMPTEXTTEMPLATEOPTIONS::FixDefault()
{
    DbStampSupported(this);
    // The status of the support check is dropped; the access that it leaves decides.
    if (GetAccess() != DB_ACCESS_UNDEFINED)
        FixDefaultReset();
    return DB_STS_SUCCESS;
}

EDBSTS CSTAMPTEXTTEMPLATEOPTIONS::FixCurrent()
{
    return DbStampAccessAfterChange(this, DB_ID_STAMPTEXT);
}

EDBSTS CSTAMPTEXTTEMPLATEOPTIONS::FixAccess()
{
    return DbStampAccess(this, DB_ID_STAMPTEXT);
}
