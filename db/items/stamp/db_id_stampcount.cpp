// Keeps the stamp counter within the number of digits that the stamped text allows, and opens it
// only while digital stamping is enabled.
#define OS_UNIT "db_id_stampcount"

#include <string>

#include "db/items/stamp/db_stamp.h"
#include "os/core/os_habits.h"

// A counter that can't be stamped any more starts anew.
EDBSTS CSTAMPCOUNT::FixCurrent()
{
    // Besides the counter itself, these settings can make an unchanged counter too long.
    if (!DbWasModified({DB_ID_STAMPCOUNT, DB_ID_STAMPGRAPHIC, DB_ID_STAMPTEXT, DB_ID_STAMPTEXTINDEXDIGITS}))
        return DB_STS_SUCCESS;
    // Reuses the check for user input, with an empty window, on the value already stored.
    if (Validate(EDBID_WINDOW{}, GetCurrentLong()) != DB_STS_SUCCESS)
        SetCurrentLong(0);
    return FixAccess();
}

EDBSTS CSTAMPCOUNT::FixAccess()
{
    if (!DbHasKey("stampcount")) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    return DbAccessIf(this, DbItems()->IsDigitalStampingEnabled(), DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

EDBSTS CSTAMPCOUNT::Validate(EDBID_WINDOW window, int value)
{
    // No limit is checked, not even the range, while a profile is being applied.
    if (DbIsProfileApplied() || !DbItems()->IsIdSupported(DB_ID_STAMPCOUNT))
        return DB_STS_SUCCESS;
    if (DbValue(DB_ID_STAMPTEXT) == kDbTrue) {
        CDbDatum* const digits = DbItems()->Find(DB_ID_STAMPTEXTINDEXDIGITS);
        // Counted as unsigned: 12345 has five digits and fails a limit of four, while -1 becomes
        // 4294967295 and counts as ten.
        const std::string number = std::to_string(static_cast<uint32_t>(value));
        if (digits && static_cast<int>(number.size()) > digits->GetCurrentLong()) {
            OsLogError("Length of Stamp Count exceeds the maximum number of digits");
            DbItems()->SetLastPrinterError("E_EXCEEDSMAXIMUMDIGITS");
            return DB_STS_BADVALUE;
        }
        DbCheckStampText({DB_ID_STAMPCOUNT, value});  // only tells why the text would be too long
    }
    return CDbRange::Validate(window, value);
}
