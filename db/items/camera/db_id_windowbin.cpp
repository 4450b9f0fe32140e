#define OS_UNIT "db_id_windowbin"
// The current image: a window and one of its four cameras in one value, window * 4 + camera.

#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

namespace {

constexpr int kCameras = 4;
constexpr int kTags = kDbWindows * kCameras;

bool IsFront(int tag)
{
    return tag >= 0 && tag < kTags && tag % 2 == 0;
}

int GetOppositeSide(int tag)
{
    return tag < 0 || tag >= kTags ? -1 : IsFront(tag) ? tag + 1 : tag - 1;
}

int WindowsOfModel()
{
    CDbDatum* const window = DbItems()->Find(DB_ID_WINDOW);
    return window ? static_cast<CDbEnum*>(window)->GetDefaultItemCount() : 0;
}

}  // namespace

EDBSTS CWINDOWBIN::FixDefault()
{
    for (int camera = 0; camera < kCameras; ++camera)
        if (!DbHasImage(DB_BIN_BITONAL_FRONT + camera))
            for (int window = 0, end = WindowsOfModel(); window < end; ++window)
                DeleteDefaultItem(window * kCameras + camera);

    CDbEnum* const profile = NewProfileContainer();
    if (!profile) {
        OsLogError("OsMemNew failed...");
        return DB_STS_FAIL;
    }
    const int value = Base()->GetOwnDefaultLong();
    profile->InitEnumLong(GetId(), GetBin(), GetAccess(), GetDeviceData(), value, value);
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

EDBSTS CWINDOWBIN::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    const int value = modified && modified->GetDataType() == DB_DATATYPE_LONG ? modified->GetCurrentLong() : 0;
    const int tag = GetCurrentLong();
    const bool twosided =
        DbValue(DB_ID_INPUTDOCUMENT, DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED) == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED;

    // Only one side is left: 1 front, 2 rear, 0 both, -1 no such value.
    int side = 0;
    switch (DbModifiedId()) {
    case DB_ID_PAPERSOURCE: side = value == DB_ID_PAPERSOURCE_ENUM_PLATEN ? 1 : 0; break;
    case DB_ID_INPUTDOCUMENT:
        side = value < 1 || value > 3 ? -1 : value == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR ? 2 : 1;
        break;
    case DB_ID_SLEEVEDOCUMENT:
        if (DbIsFromFlatbed())
            return DB_STS_SUCCESS;
        switch (value) {
        case DB_ID_SLEEVEDOCUMENT_ENUM_NONE: break;
        case DB_ID_SLEEVEDOCUMENT_ENUM_FOLDED:
        case DB_ID_SLEEVEDOCUMENT_ENUM_TWOSIDED: side = 1; break;
        case DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDFRONT: side = twosided ? 0 : 1; break;
        case DB_ID_SLEEVEDOCUMENT_ENUM_ONESIDEDREAR: side = twosided ? 0 : 2; break;
        default: side = -1; break;
        }
        break;
    case DB_ID_WINDOW:
        if (value < 0 || value >= kDbWindows || tag < 0 || tag >= kTags) {
            OsLogSerious("trouble...");
            SetCurrentLong(kTags);
        } else {
            SetCurrentLong(value * kCameras + tag % kCameras);
        }
        return DB_STS_SUCCESS;
    case DB_ID_WINDOWBIN: DbItems()->CompareProfileContainer(this); return DB_STS_SUCCESS;
    default: return DB_STS_SUCCESS;
    }
    if (side < 0) {
        OsLogError("Unexpected %s: %d", DbItems()->GetName(modified), value);
        return DB_STS_FAIL;
    }
    if (side != 0 && IsFront(tag) != (side == 1))
        SetCurrentLong(GetOppositeSide(tag));
    return DB_STS_SUCCESS;
}

// Puts the images of the current kind first in every window.
void OrderWindowCamera(CWINDOWBIN* item)
{
    constexpr int kBitonalFirst[kCameras] = {0, 2, 1, 3};
    constexpr int kColorFirst[kCameras] = {2, 0, 3, 1};
    const int current = item->GetCurrentLong();
    if (current == item->GetCurrentItem(0))
        return;
    const auto& order = current % kCameras >= 2 ? kColorFirst : kBitonalFirst;
    item->DeleteAllCurrentItems();
    for (int window = 0, end = WindowsOfModel(); window < end; ++window)
        for (const int camera : order)
            if (item->HasDefaultItem(window * kCameras + camera))
                item->AddCurrentItem(window * kCameras + camera);
}
