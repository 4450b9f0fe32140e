#define OS_UNIT "db_id_windowsize"
// The named page size that a window's frame matches.

#include <algorithm>

#include "db/items/db_rules.h"
#include "os/core/os_coslocale.h"

namespace {

constexpr int kSizeNone = 1;

int WindowValue(int window, EDBID id, int bin)
{
    CDbDatum* const datum = CDbDatum::DbDatumFind(window, id, bin);
    return datum ? datum->GetCurrentLong() : 0;
}

bool IsLongPaper(int mode)
{
    return mode == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS;
}

bool HasFreeSize()
{
    CDbDatum* const sizes = DbItems()->FindDirect(DB_BIN_MACHINE, DB_ID_SUPPORTEDSIZES);
    return sizes && static_cast<CDbEnum*>(sizes)->HasCurrentItem(kSizeNone);
}

EDBSTS AccessOfWindowSize(CDbDatum* item, int croppingmode)
{
    return DbAccessIf(item, HasFreeSize() && DbItems()->IsCroppingBoxAllow(static_cast<EDBID_CROPPINGMODE>(croppingmode)),
                      DB_ACCESS_READWRITE, DB_ACCESS_DISABLEDRW);
}

}  // namespace

EDBSTS CWINDOWSIZE::FixDefault()
{
    constexpr int kUsLetter = 2;
    constexpr int kA4 = 18;
    constexpr int kFirstCustom = 75;
    constexpr int kLastCustom = 84;
    CDatabase* const db = DbItems();
    const int maxwidth = db->ConfigRangeGetMax("sheetwidth", DB_CONFIGTARGET_MODEL);
    const int maxheight = db->ConfigRangeGetMax("sheetheight", DB_CONFIGTARGET_MODEL);
    const auto fits = [&](int size) {
        const auto supported = static_cast<EDBID_SUPPORTEDSIZES>(size);
        const int width = db->Convert1200FromSupportedSizes(supported, false, 0, 0, DB_ID_FRAMEWIDTH);
        const int height = db->Convert1200FromSupportedSizes(supported, false, 0, 0, DB_ID_FRAMEHEIGHT);
        return width >= 1 && height >= 1 && width <= maxwidth && height <= maxheight;
    };
    for (int i = GetDefaultItemCount() - 1; i >= 0; --i)
        if (const int size = GetDefaultItem(i); size != kSizeNone && !fits(size))
            DeleteDefaultItem(size);
    db->ConvertLoadCustomSupportedSizes();
    for (int size = kFirstCustom; size <= kLastCustom; ++size)
        if (fits(size))
            AddDefaultItem(size);

    const int measurement = COsLocale::GetMeasurement();
    if (measurement == 1 || measurement == 2)
        Base()->SetOwnDefaultLong(measurement == 1 ? kA4 : kUsLetter);
    FixDefaultReset();
    db->FixImagePresetFromPhysicalHeightAdjust(this);
    return CDbEnum::FixDefault();
}

EDBSTS CWINDOWSIZE::FixAccess()
{
    return AccessOfWindowSize(this, WindowValue(GetWindow(), DB_ID_CROPPINGMODE, GetBin()));
}

EDBSTS CWINDOWSIZE::FixCurrent()
{
    CDbDatum* const modified = GetModified();
    if (!modified)
        return DB_STS_SUCCESS;
    const int window = modified->GetWindow();
    const EDBBIN bin = modified->GetBin();
    const bool other = bin != GetBin();
    const auto changed = [&](EDBID id) { return WindowValue(window, id, bin); };

    switch (modified->GetId()) {
    case DB_ID_CROPPINGMODE: {
        const int mode = modified->GetCurrentLong();
        if (other && IsLongPaper(mode))
            SetCurrentLong(changed(DB_ID_WINDOWSIZE));
        if (!other || IsLongPaper(mode) || IsLongPaper(modified->GetPreviousLong()))
            AccessOfWindowSize(this, mode);
        break;
    }
    case DB_ID_FRAMEHEIGHT:
    case DB_ID_FRAMEWIDTH:
    case DB_ID_FRAMEXOFFSET:
    case DB_ID_FRAMEYOFFSET:
    case DB_ID_IMAGESKEWANGLE:
        if (other && !IsLongPaper(changed(DB_ID_CROPPINGMODE)))
            break;
        if (changed(DB_ID_IMAGESKEWANGLE) != 0)
            SetCurrentLong(kSizeNone);
        else
            SetCurrentLong(DbItems()->ConvertWindowSizeFromFrame(changed(DB_ID_FRAMEXOFFSET), changed(DB_ID_FRAMEYOFFSET),
                                                                 changed(DB_ID_FRAMEWIDTH), changed(DB_ID_FRAMEHEIGHT)));
        break;
    case DB_ID_PHYSICALHEIGHTADJUST: DbItems()->FixImagePresetFromPhysicalHeightAdjust(this); break;
    case DB_ID_SUPPORTEDSIZES:
        for (int one = 0; !DbIsProfileApplied() && one < DbItems()->GetWindowMax(); ++one)
            if (CDbDatum* const size = DbDatumFind(one, DB_ID_WINDOWSIZE, GetBin()))
                size->SetCurrentLong(modified->GetCurrentLong());
        break;
    case DB_ID_WINDOWSIZE:
        if (other && IsLongPaper(changed(DB_ID_CROPPINGMODE)))
            SetCurrentLong(modified->GetCurrentLong());
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}
