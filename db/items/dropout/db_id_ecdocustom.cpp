// Turns the scanner's list of taught dropouts into the values of this setting. The entries are
// sorted and numbered in place in the device's header, then each becomes a default item labelled
// with its text. Other code finds an entry by the number given here, so the numbering comes before
// any such search. A dropout chosen in DB_ID_ECDO sets this one back to none.
#define OS_UNIT "db_id_ecdocustom"
// The dropouts that users taught the scanner. An image has one of these or one of the scanner's own.

#include <algorithm>
#include <cstring>
#include <iterator>

#include "db/core/model/db_cdblookup.h"
#include "db/items/dropout/db_dropout.h"

// "None" stays first, the others are offered by their texts.
static void LoadEcdoCustom(CECDOCUSTOM* item)
{
    auto& entries = DbItems()->DeviceGetEcdoCustomHeader()->ecdo;
    DbEcdo* const end =
        std::find_if(std::begin(entries), std::end(entries), [](const DbEcdo& entry) { return !entry.name[0]; });
    // With an empty list the sort below would start one past its end.
    if (end == std::begin(entries))
        return;
    // A list of none, "Red", "Blue" becomes none, "Blue", "Red", numbered upwards from the value
    // of none. The order is by bytes, so capitals come before small letters.
    std::stable_sort(std::begin(entries) + 1, end,
                     [](const DbEcdo& a, const DbEcdo& b) { return strcmp(a.text, b.text) < 0; });
    int value = DB_ID_ECDOCUSTOM_ENUM_NONE;
    for (DbEcdo* entry = std::begin(entries); entry != end && DbItems()->LookupDbEnum(item->GetLookup(), value); ++entry)
        entry->value = value++;
}

EDBSTS CECDOCUSTOM::FixDefault()
{
    if (!DbHasDropouts(this))
        return DB_STS_SUCCESS;
    LoadEcdoCustom(this);
    DeleteAllDefaultItems();
    {
        // The block ends the life of this object before the defaults are reset.
        const DbLookupUnlock unlock;
        for (const DbEcdo& entry : DbItems()->DeviceGetEcdoCustomHeader()->ecdo) {
            DbLookup2Enum* const record = entry.name[0] ? DbItems()->LookupDbEnum(GetLookup(), entry.value) : nullptr;
            if (!record)
                break;
            AddDefaultItem(entry.value);
            record->label = entry.text;
        }
    }
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

// Bitonal images keep the access that they have.
EDBSTS CECDOCUSTOM::FixAccess()
{
    return DbIsColorBin(GetBin()) ? DbAccessIf(this, DbCanDropOut(this)) : DB_STS_SUCCESS;
}

EDBSTS CECDOCUSTOM::FixCurrent()
{
    if (DbWasModifiedInBin(this, {DB_ID_ECDO}) && GetModified()->GetCurrentLong() != DB_ID_ECDO_ENUM_NONE)
        SetCurrentLong(DB_ID_ECDOCUSTOM_ENUM_NONE);
    // The new format is at hand in the modified item, so the access is decided from it directly:
    // gray opens the setting, another format closes it.
    if (DbIsColorBin(GetBin()) && DbWasModifiedInBin(this, {DB_ID_IMAGEFORMAT}))
        DbAccessIf(this, GetModified()->GetCurrentLong() == DB_ID_IMAGEFORMAT_ENUM_GRAY_8);
    return DB_STS_SUCCESS;
}
