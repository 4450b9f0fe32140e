// Offers the date formats the model lists, or a shortened built-in list where it names none. A
// missing list therefore doesn't make the item unsupported, as it would with DbPrintingList.
#define OS_UNIT "db_id_printerdateformat"

#include "db/items/printer/db_printer.h"

// Imprinters that don't tell their formats print no year of two digits.
static void BuildLegacyList(CPRINTERDATEFORMAT* item)
{
    for (const int format : {DB_ID_PRINTERDATEFORMAT_ENUM_MMDDYY, DB_ID_PRINTERDATEFORMAT_ENUM_DDMMYY,
                             DB_ID_PRINTERDATEFORMAT_ENUM_YYMMDD, DB_ID_PRINTERDATEFORMAT_ENUM_YYDDD})
        item->DeleteDefaultItem(format);
    // Follows the deletions, so that the reset works from the shortened list.
    item->FixDefaultReset();
}

EDBSTS CPRINTERDATEFORMAT::FixDefault()
{
    constexpr char kKey[] = "printerdateformat";
    DbPrintingSupported(this);
    // The support check leaves its answer in the access, so that is read here and its status is
    // dropped.
    if (GetAccess() == DB_ACCESS_UNDEFINED)
        return DB_STS_SUCCESS;
    if (DbItems()->ConfigEnumGetFirst(kKey, DB_CONFIGTARGET_MODEL))
        return DbPrintingList(this, kKey, 10);
    BuildLegacyList(this);
    return CDbEnum::FixDefault();
}

EDBSTS CPRINTERDATEFORMAT::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERDATEFORMAT::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERDATEFORMAT::Validate(EDBID_WINDOW window, int value)
{
    return DbCheckPrinting(CDbEnum::Validate(window, value), {DB_ID_PRINTERDATEFORMAT, value});
}
