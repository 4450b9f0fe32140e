#define OS_UNIT "db_id_togglepatch"
// Patch sheets that switch between the colour and the black-and-white image. Whatever needs one kind of image ends it.

#include "db/items/db_rules.h"

EDBSTS CTOGGLEPATCH::FixDefault()
{
    DbFilteredList(this);
    return DbAccessIf(this, GetDefaultItemCount() > 0, DB_ACCESS_READWRITE, DB_ACCESS_UNDEFINED);
}

EDBSTS CTOGGLEPATCH::FixCurrent()
{
    const auto changed = [](EDBID id) { return DbModifiedId() == id ? GetModified()->GetCurrentLong() : 0; };
    const auto inuse = [](EDBID id, int value) { return DbModifiedId() == id && DbReadWriteValue(id) == value; };
    const bool conflict =
        changed(DB_ID_AUTOCOLORCONTENT) > DB_ID_AUTOCOLORCONTENT_ENUM_NONE ||
        changed(DB_ID_CROPPINGMODE) == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS ||
        changed(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_PLATEN || inuse(DB_ID_FLATBEDMULTIDOCLOCATE, kDbTrue) ||
        inuse(DB_ID_SLEEVEDOCUMENT, DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED) || inuse(DB_ID_SLEEVEMULTIDOCLOCATE, kDbTrue) ||
        (DbModifiedId() == DB_ID_SPLITDOCUMENTCOUNT && DbIsInUse(DB_ID_SPLITDOCUMENTCOUNT));
    if (conflict)
        SetCurrentLong(DB_ID_TOGGLEPATCH_ENUM_DISABLED);
    return DB_STS_SUCCESS;
}

void CTOGGLEPATCH::MakeXml(long value, EDBDEVICEDATA mask)
{
    CDbEnum::MakeXml(DbPreviewValue(value, DB_ID_TOGGLEPATCH_ENUM_DISABLED), mask);
}
