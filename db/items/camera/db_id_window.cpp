#define OS_UNIT "db_id_window"

#include <algorithm>

#include "db/items/db_rules.h"

// The first rule of a model: all others see how many windows it has.
EDBSTS CWINDOW::FixDefault()
{
    ms_pdatumcommon->windows = std::min(GetCurrentItemCount(), kDbWindows);
    return CDbEnum::FixDefault();
}

EDBSTS CWINDOW::FixCurrent()
{
    if (!DbWasModified({DB_ID_WINDOWBIN}))
        return DB_STS_SUCCESS;
    EDBID_WINDOW window;
    EDBBIN bin;
    DbItems()->DecomposeWindowBin(static_cast<EDBID_WINDOWBIN>(GetModified()->GetCurrentLong()), &window, &bin);
    SetCurrentLong(window);
    return DB_STS_SUCCESS;
}
