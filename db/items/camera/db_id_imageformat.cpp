#define OS_UNIT "db_id_imageformat"

#include <cstring>

#include "db/items/db_rules.h"

EDBSTS CIMAGEFORMAT::FixDefault()
{
    constexpr struct {
        int value;
        const char* keyword;
    } kOptional[] = {{DB_ID_IMAGEFORMAT_ENUM_BW, "bw"}, {DB_ID_IMAGEFORMAT_ENUM_GRAY_8, "gray_8"}};
    for (const auto& [value, keyword] : kOptional) {
        if (DbItems()->ConfigEnumExists("imageformat", keyword, DB_CONFIGTARGET_MODEL))
            continue;
        DeleteDefaultItem(value);
        FixDefaultReset();
    }
    DbSetOtherWindows(this, GetCurrentLong());
    return CDbEnum::FixDefault();
}

// The other images of the windows 1 and up take a changed format; their own stays that of window 0.
EDBSTS CIMAGEFORMAT::FixCurrent()
{
    if (DbWasModified({DB_ID_IMAGEFORMAT}) && !WasModified())
        DbSetOtherWindows(this, GetModified()->GetCurrentLong());
    return DB_STS_SUCCESS;
}

void CIMAGEFORMAT::MakeXml(long value, EDBDEVICEDATA mask)
{
    // While the scanner learns how a colour varies, it has to see it.
    const bool learning =
        TestDbState(DB_STATE_CUSTOMLEARN) && strcmp(DbItems()->GetEcdoCustomSettings()->name, "(none)") == 0;
    CDbEnum::MakeXml(learning ? static_cast<long>(DB_ID_IMAGEFORMAT_ENUM_RGB_24) : value, mask);
}
