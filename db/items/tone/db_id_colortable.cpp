// Fills the scanner's table header and makes the item's choices from it. FixDefault loads the
// tables first, then adds each one as a default item and takes the default value from the header's
// first entry. Loading works on the one header that the database hands out, so each load replaces
// the last.
#define OS_UNIT "db_id_colortable"
// The colour tables that a scanner applies to its images, each for a kind of document.

#include "db/core/model/db_cdblookup.h"
#include "db/items/tone/db_tone.h"
#include "os/core/text/os_cosstring.h"

namespace {

// The name goes into the header as it stands, while label is the key under which the shown text is
// looked up, with fallback passed along.
struct ColorTable {
    EDBID_COLORTABLE value;
    const char* name;
    const char* label;
    const char* fallback;
};
constexpr ColorTable kColorTables[] = {
    {DB_ID_COLORTABLE_ENUM_FILE01, "Pictures", "colortable_picture", "picture"},
    {DB_ID_COLORTABLE_ENUM_FILE02, "Text", "colortable_text", "text"},
    {DB_ID_COLORTABLE_ENUM_FILE03, "Text with Pictures", "colortable_textwithpicture", "text with picture"},
};
constexpr EDBID_COLORTABLE kDefaultColorTable = DB_ID_COLORTABLE_ENUM_FILE03;

}  // namespace

void LoadColorTables()
{
    CDatabase* const db = DbItems();
    if (!db->IsIdSupported(DB_ID_COLORTABLE))
        return;
    DbColorTableHeader& header = *db->DeviceGetColorTableHeader();
    // Zeroing everything leaves an empty label behind the last table, which is where the loop in
    // FixDefault stops. The array therefore needs a spare entry: five for three tables.
    header = {};
    DbColorTable* table = header.table;
    COsString::SStrCpy(table->name, sizeof table->name, "(unknown)");
    COsString::SStrCpy(table->label, sizeof table->label, "(unknown)");
    // In this first entry, number holds the value of the default table.
    table->number = kDefaultColorTable;

    // Lives until the function returns, so it spans the changes to the enum's labels.
    const DbLookupUnlock unlock;
    const DbLookup2* const lookup = db->LookupEdbid(DB_ID_COLORTABLE);
    for (const ColorTable& one : kColorTables) {
        ++table;
        table->value = one.value;
        // Here number is a flag instead: 1 for FILE03 and 0 for the other two.
        table->number = one.value == kDefaultColorTable;
        COsString::SStrCpy(table->name, sizeof table->name, one.name);
        COsString::SStrCpy(table->label, sizeof table->label, db->LabelGet(one.label, one.fallback, -1));
        if (DbLookup2Enum* const entry = db->LookupDbEnum(lookup, one.value))
            entry->label = table->label;
    }
}

EDBSTS CCOLORTABLE::FixDefault()
{
    // A model without rgb_24 images has this item undefined, and no tables are loaded for it here.
    if (!DbItems()->ConfigEnumExists("imageformat", "rgb_24", DB_CONFIGTARGET_MODEL)) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    LoadColorTables();
    DeleteAllDefaultItems();
    const DbColorTable* const head = DbItems()->DeviceGetColorTableHeader()->table;
    // Starts behind the first entry, which is no table of its own.
    for (const DbColorTable* table = head + 1; table->label[0]; ++table)
        AddDefaultItem(table->value);
    SetOwnDefaultLong(head->number);
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

// The labels of a new language arrive only later in the pass: the language's own rule loads the tables again.
EDBSTS CCOLORTABLE::FixCurrent()
{
    return DB_STS_SUCCESS;
}
