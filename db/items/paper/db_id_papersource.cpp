#define OS_UNIT "db_id_papersource"
// Where the sheets come from. A source "with flatbed" scans from the flatbed while the feeder is empty.

#include <ranges>

#include "db/core/db_papersource.h"
#include "db/items/db_rules.h"
#include "os/core/os_habits.h"

namespace {

bool HasPaperSourceFlatbed()
{
    for (const char* const key : {"modeldirectoryflatbed", "inquiryflatbed", "flatbedtype"})
        if (DbHasKey(key))
            return true;
    return false;
}

int WithoutFlatbed(int source)
{
    if (source == DB_ID_PAPERSOURCE_ENUM_PLATEN)
        return DB_ID_PAPERSOURCE_ENUM_ADF;
    for (const DbFeederSource& row : kDbFeederSources)
        if (source == row.withflatbed)
            return row.feeder;
    return source;
}

// What the feeder's module gets: it knows nothing of the flatbed beside it.
int PaperSourceOfFeeder(CPAPERSOURCE* item, int source)
{
    if (source != DB_ID_PAPERSOURCE_ENUM_PLATEN)
        return WithoutFlatbed(source);
    for (const DbFeederSource& row : kDbFeederSources | std::views::reverse)
        if (item->HasCurrentItem(row.feeder))
            return row.feeder;
    return DB_ID_PAPERSOURCE_ENUM_ADF;
}

}  // namespace

// The source that the model prefers, or -1.
int GetDefaultOverrideFromDbConfig(CDatabase* database, CDbDatum* datum)
{
    const DbLookup2* const lookup = database->LookupGet(datum);
    if (!lookup) {
        OsLogSerious("pdblookup2 is NULL (%d)", datum->GetId());
        return -1;
    }
    const char* const key = HasPaperSourceFlatbed() ? "papersourcedefaultflatbed" : "papersourcedefault";
    const char* const keyword = database->ConfigEnumGetFirst(key, DB_CONFIGTARGET_MODEL);
    const DbLookup2Enum* const entry = keyword ? database->LookupLexiconEnum(lookup, keyword) : nullptr;
    return entry ? entry->value : -1;
}

EDBSTS CPAPERSOURCE::FixDefault()
{
    int value = GetOwnDefaultLong();
    int preferred = GetDefaultOverrideFromDbConfig(DbItems(), this);
    if (!HasPaperSourceFlatbed()) {
        DbFilteredList(this);
        DeleteDefaultItem(DB_ID_PAPERSOURCE_ENUM_PLATEN);
        for (const DbFeederSource& row : kDbFeederSources)
            DeleteDefaultItem(row.withflatbed);
        value = WithoutFlatbed(value);
        preferred = WithoutFlatbed(preferred);
    } else if (DbItems()->ConfigEnumExists("papersource", "adf", DB_CONFIGTARGET_MODEL)) {
        DbFilteredList(this);
        AddDefaultItem(DB_ID_PAPERSOURCE_ENUM_PLATEN);
        for (const DbFeederSource& row : kDbFeederSources)
            if (HasDefaultItem(row.feeder))
                AddDefaultItem(row.withflatbed);
    } else {
        DeleteDefaultItem(DB_ID_PAPERSOURCE_ENUM_AUTO);
        for (const DbFeederSource& row : kDbFeederSources)
            DeleteDefaultItem(row.feeder);
    }
    FixDefaultReset();

    const int count = GetDefaultItemCount();
    if (count > 0) {
        if (preferred >= 0 && HasDefaultItem(preferred))
            value = preferred;
        else if (!HasDefaultItem(value))
            value = GetCurrentItem(0);
        SetOwnDefaultLong(value);
        SetCurrentLong(value);
    }
    if (count < 2)
        SetAccess(DB_ACCESS_DISABLEDRW);
    return DB_STS_SUCCESS;
}

EDBSTS CPAPERSOURCE::FixCurrent()
{
    const auto is = [this](int source) { return GetCurrentLong() == source; };
    switch (DbModifiedId()) {
    case DB_ID_CROPPINGMODE:
        // Long paper doesn't fit on a flatbed.
        if (is(DB_ID_PAPERSOURCE_ENUM_PLATEN) && GetModified()->GetCurrentLong() == DB_ID_CROPPINGMODE_ENUM_CONTINUOUS)
            SetCurrentLong(DB_ID_PAPERSOURCE_ENUM_ADF);
        break;
    case DB_ID_TOGGLEPATCH:
        // Nor do patch sheets change anything there.
        if (!is(DB_ID_PAPERSOURCE_ENUM_PLATEN) || GetModified()->GetCurrentLong() == DB_ID_TOGGLEPATCH_ENUM_DISABLED)
            break;
        for (const int source : {DB_ID_PAPERSOURCE_ENUM_AUTO, DB_ID_PAPERSOURCE_ENUM_ADF})
            if (HasCurrentItem(source)) {
                SetCurrentLong(source);
                break;
            }
        break;
    case DB_ID_CAMERAENABLE:
        // The flatbed scans fronts only. A profile has the source that its user left beside his rears.
        if (!DbIsProfileApplied() && DbValueInWindow0(DB_ID_CAMERAENABLE, DB_BIN_BITONAL_FRONT) == kDbFalse &&
            DbValueInWindow0(DB_ID_CAMERAENABLE, DB_BIN_COLOR_FRONT) == kDbFalse && is(DB_ID_PAPERSOURCE_ENUM_AUTO) &&
            HasCurrentItem(DB_ID_PAPERSOURCE_ENUM_ADF))
            SetCurrentLong(DB_ID_PAPERSOURCE_ENUM_ADF);
        break;
    default: break;
    }
    return DB_STS_SUCCESS;
}

void CPAPERSOURCE::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (DbHasKey("modeldirectoryflatbed"))
        value = DbItems()->NeedScanFromFlatbed(false) ? DB_ID_PAPERSOURCE_ENUM_PLATEN
                                                      : PaperSourceOfFeeder(this, static_cast<int>(value));
    CDbEnum::MakeXml(value, mask);
}
