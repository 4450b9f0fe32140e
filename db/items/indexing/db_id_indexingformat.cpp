#define OS_UNIT "db_id_indexingformat"
// How documents are numbered. Whoever changes anything of the image address wants to number by it.

#include <cstring>

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

EDBSTS CINDEXINGFORMAT::FixDefault()
{
    return DbIaFixDefault(this);
}

EDBSTS CINDEXINGFORMAT::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    if (!modified || DbIsProfileApplied() || GetCurrentLong() == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS)
        return DB_STS_SUCCESS;
    const int id = modified->GetId();
    bool addressed = false;
    if (DbWasModified(
            {DB_ID_IMAGEADDRESS, DB_ID_IMAGEADDRESS_A, DB_ID_IMAGEADDRESS_B, DB_ID_IMAGEADDRESS_C, DB_ID_IMAGEADDRESS_D})) {
        addressed = strcmp(modified->GetPreviousString(), modified->GetCurrentString()) != 0;
    } else if ((id >= DB_ID_BATCHCOUNT && id <= DB_ID_BATCHSTARTFUNCTION) ||
               (id >= DB_ID_PATCHCODEDETECTIONENABLED && id <= DB_ID_PATCHTRANSFER) ||
               DbWasModified({DB_ID_CHECKDIGIT, DB_ID_IMAGEADDRESSTEMPLATES, DB_ID_LEVELTOFOLLOW1, DB_ID_LEVELTOFOLLOW2,
                              DB_ID_LEVELTOFOLLOW3, DB_ID_PRINTERIMAGEADDRESSFORMAT, DB_ID_PRINTERIMAGEADDRESSLEVEL})) {
        addressed = modified->GetPreviousLong() != modified->GetCurrentLong();
    } else if (id == DB_ID_PRINTERWRITESEQUENCESTRING && GetCurrentLong() == DB_ID_INDEXINGFORMAT_ENUM_NONE) {
        // A to D print a field of the image address, E and F count documents and sheets.
        const char* const code = strpbrk(modified->GetCurrentString(), "ABCDEF");
        if (code && *code >= 'E') {
            OsLogError(
                "'E' and 'F' are not allowed in Print string for Indexing Format 'None'. Change Indexing Format first, then "
                "the Print string...");
            return DB_STS_FAIL;
        }
        addressed = code != nullptr;
    }
    if (!addressed)
        return DB_STS_SUCCESS;
    SetCurrentLong(DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS);
    // The starting address comes earlier in the walk, and the access of all settings leaves it alone.
    CDbDatum* const starting = DbItems()->Find(DB_ID_IMAGEADDRESS);
    return starting ? DbIaFixAccess(starting) : DB_STS_SUCCESS;
}
