#define OS_UNIT "db_id_printerdate"
// A date to print in place of today's.

#include <cstdlib>

#include "db/items/printer/db_printer.h"

namespace {

bool IsDate(const char* text)
{
    if (!DbHasShape(text, "0000/00/00"))
        return false;
    constexpr int kDays[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
    const int year = atoi(text);
    const int month = atoi(text + 5);
    const int day = atoi(text + 8);
    if (month < 1 || month > 12)
        return false;
    const bool leap = month == 2 && (year % 400 == 0 || (year % 4 == 0 && year % 100 != 0));
    return day >= 1 && day <= kDays[month - 1] + leap;
}

}  // namespace

EDBSTS CPRINTERDATE::FixDefault()
{
    return DbPrintingSupported(this);
}

EDBSTS CPRINTERDATE::FixCurrent()
{
    return DbPrintingAfterChange(this);
}

EDBSTS CPRINTERDATE::FixAccess()
{
    return DbPrinterAccess(this);
}

EDBSTS CPRINTERDATE::Validate(EDBID_WINDOW window, const char* text)
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    const EDBSTS status = CDbString::Validate(window, text);
    if (status != DB_STS_SUCCESS)
        return status;
    return !text[0] || IsDate(text) ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}
