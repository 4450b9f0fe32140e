// Offers the choice only where the image really drops a colour, and sends it only while it can be
// changed. Changes that DbWasDropoutChanged reports lead back to FixAccess.
#define OS_UNIT "db_id_ecdoincludenondropped"

#include "db/items/dropout/db_dropout.h"

EDBSTS CECDOINCLUDENONDROPPED::FixDefault()
{
    if (!DbItems()->ConfigExists("ecdoincludenondropped", DB_CONFIGTARGET_ADF))
        SetAccess(DB_ACCESS_UNDEFINED);
    return CDbEnum::FixDefault();
}

EDBSTS CECDOINCLUDENONDROPPED::FixAccess()
{
    // Checked first, so that the dropout's value isn't read where one of the two settings is
    // unsupported.
    if (!DbItems()->IsIdSupported(DB_ID_ECDO) || !DbItems()->IsIdSupported(DB_ID_ECDOINCLUDENONDROPPED))
        return DbSetDropoutAccess(this, DB_ACCESS_DISABLED);
    const bool drops = DbCanDropOut(this) && DbDropout(GetBin()) != DB_ID_ECDO_ENUM_NONE;
    return DbSetDropoutAccess(this, drops ? DB_ACCESS_READWRITE : DB_ACCESS_HIDDENRW);
}

EDBSTS CECDOINCLUDENONDROPPED::FixCurrent()
{
    return DbWasDropoutChanged(this) ? FixAccess() : DB_STS_SUCCESS;
}

void CECDOINCLUDENONDROPPED::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (GetAccess() == DB_ACCESS_READWRITE)
        CDbEnum::MakeXml(DbPreviewValue(value, kDbFalse), mask);
}
