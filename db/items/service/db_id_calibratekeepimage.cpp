// Lets the calibration type decide who rules over the images: for some types the user chooses, for
// the others the value is forced and the item disabled.
#define OS_UNIT "db_id_calibratekeepimage"
// Whether a calibration leaves its images on the disk.

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

EDBSTS CCALIBRATEKEEPIMAGE::FixCurrent()
{
    return DbRecheckAccess(this, {DB_ID_CALIBRATIONTYPE});
}

EDBSTS CCALIBRATEKEEPIMAGE::FixAccess()
{
    const int type = DbValue(DB_ID_CALIBRATIONTYPE);
    switch (type) {
    case DB_ID_CALIBRATIONTYPE_ENUM_IMAGE:
    case DB_ID_CALIBRATIONTYPE_ENUM_MECHANICAL:
    // Returns at once, as the code after the switch would disable the item.
    case DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATION: SetAccess(DB_ACCESS_READWRITE); return DB_STS_SUCCESS;
    // Raw images are the one case in which keeping is forced on.
    case DB_ID_CALIBRATIONTYPE_ENUM_GETRAWIMAGE: SetCurrentLong(kDbTrue); break;
    case DB_ID_CALIBRATIONTYPE_ENUM_UDDS:
    case DB_ID_CALIBRATIONTYPE_ENUM_MAGNIFICATIONTEST:
    case DB_ID_CALIBRATIONTYPE_ENUM_LCDCONTRAST:
    case DB_ID_CALIBRATIONTYPE_ENUM_IMAGENOTARGET:
    case DB_ID_CALIBRATIONTYPE_ENUM_PATCHREADER:
    case DB_ID_CALIBRATIONTYPE_ENUM_MICROPHONETEST:
    case DB_ID_CALIBRATIONTYPE_ENUM_TOUCHSCREEN: SetCurrentLong(kDbFalse); break;
    // An unknown type changes neither value nor access, and still counts as success.
    default: OsLogSerious("Unrecognized calibrationtype...%d", type); return DB_STS_SUCCESS;
    }
    SetAccess(DB_ACCESS_DISABLED);
    return DB_STS_SUCCESS;
}
