// Shared rules for the stamp's items: access that follows a switch, and checks of new values. Text
// settings hand their new value over as a candidate, which is put among the other settings so that
// the database judges the text as a whole.
#define OS_UNIT "db_stamp"

#include "db/items/stamp/db_stamp.h"

#include <cstring>
#include <string>

#include "os/core/os_habits.h"

EDBSTS DbStampAccess(CDbDatum* item, EDBID which)
{
    return DbAccessIf(item, DbValueInBin(which, item->GetBin()) == kDbTrue);
}

EDBSTS DbStampAccessAfterChange(CDbDatum* item, EDBID which)
{
    // A change of another item leaves the access as it is and counts as success.
    return DbWasModified({which}) ? DbStampAccess(item, which) : DB_STS_SUCCESS;
}

EDBSTS DbCheckStampText(const DbCandidate& with)
{
    const char* const lines = with.Text(DB_ID_STAMPTEXTTEMPLATE);
    // The six message ids must be consecutive: number 3 gives DB_ID_STAMPTEXTMESSAGE1 + 2.
    const auto message = [&](int number) { return with.Text(DB_ID_STAMPTEXTMESSAGE1 + number - 1); };
    // A candidate for DB_ID_STAMPCOUNT brings its own number; with other candidates the database's
    // counter applies.
    const int counter = with.id == DB_ID_STAMPCOUNT ? with.number : DbItems()->GetStampCounter();
    return DbItems()->ValidateStampTextStrings(
        lines ? lines : "", with.Number(DB_ID_STAMPTEXTDATEDELIMITER), with.Number(DB_ID_STAMPTEXTDATEFORMAT), counter,
        with.Number(DB_ID_STAMPTEXTINDEXDIGITS), with.Number(DB_ID_STAMPTEXTINDEXFORMAT),
        with.Number(DB_ID_STAMPTEXTTIMEFORMAT), message(1), message(2), message(3), message(4), message(5), message(6));
}

EDBSTS DbValidateStampColor(const char* text)
{
    // Null counts as length 0 and fails below, so strspn gets a real string.
    const size_t length = text ? strlen(text) : 0;
    if (length < 1 || length > 6) {
        OsLogSerious("Hex Color string must be between 1 and 6 characters in length...<%s>", text ? text : "");
        return DB_STS_FAIL;
    }
    // For "12G4" strspn stops at 2, not 4, so the text fails.
    if (strspn(text, "0123456789ABCDEFabcdef") != length) {
        OsLogSerious("Invalid character in Hex Color string...<%s>", text);
        return DB_STS_FAIL;
    }
    return DB_STS_SUCCESS;
}

EDBSTS DbStampPositionDefault(CDbRange* item, const char* key)
{
    // The joined key is a temporary that lives until this call returns.
    DbSupportedByKeys(item, {"stamp", (std::string(key) + "_rangemax").c_str()});
    if (item->GetAccess() != DB_ACCESS_UNDEFINED)
        DbRangeFromMinimum(item, key);
    return DB_STS_SUCCESS;
}
