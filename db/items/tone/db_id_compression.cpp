#define OS_UNIT "db_id_compression"
// How an image is compressed. Group 4 of a bitonal image and JPEG of a colour image count as the same choice.

#include "db/items/tone/db_tone.h"

EDBSTS CCOMPRESSION::FixDefault()
{
    if (!DbIsCompressionAllowed()) {
        DeleteAllDefaultItems();
        AddDefaultItem(DB_ID_COMPRESSION_ENUM_NONE);
        SetOwnDefaultLong(DB_ID_COMPRESSION_ENUM_NONE);
        FixDefaultReset();
    }
    return CDbEnum::FixDefault();
}

int CCOMPRESSION::Compare(long a, long b)
{
    const auto common = [](long value) {
        return value == DB_ID_COMPRESSION_ENUM_GROUP4 ? long{DB_ID_COMPRESSION_ENUM_JPEG} : value;
    };
    return common(a) != common(b);
}

void CCOMPRESSION::Copy(long value)
{
    const bool color = DbIsColorBin(GetBin());
    if (color && value == DB_ID_COMPRESSION_ENUM_GROUP4)
        value = DB_ID_COMPRESSION_ENUM_JPEG;
    else if (!color && value == DB_ID_COMPRESSION_ENUM_JPEG)
        value = DB_ID_COMPRESSION_ENUM_GROUP4;
    CopyCurrentLong(static_cast<int>(value));
}

void CCOMPRESSION::MakeXml(long value, EDBDEVICEDATA mask)
{
    CDbEnum::MakeXml(DbPreviewValue(value, DB_ID_COMPRESSION_ENUM_NONE), mask);
}
