#define OS_UNIT "db_id_ecdo"
// The dropout of an image. Its values carry the names that the scanner gives them.

#include "db/core/model/db_cdblookup.h"
#include "db/items/dropout/db_dropout.h"

namespace {

constexpr int kNone = DB_ID_ECDO_ENUM_NONE;

// The first entry is "none"; the scanner's own follow as far as there are values for them.
void LoadEcdo(CECDO* item)
{
    int value = kNone;
    for (DbEcdo& entry : DbItems()->DeviceGetEcdoHeader()->ecdo) {
        if (!entry.name[0] || !DbItems()->LookupDbEnum(item->GetLookup(), value))
            break;
        entry.value = value++;
    }
}

bool HasSeveralColors(int dropout)
{
    return DbItems()->IsEcdoMultipleColor(static_cast<EDBID_ECDO>(dropout));
}

const char* NameForScanner(CECDO* item, int value)
{
    CDatabase* const db = DbItems();
    if (CDbDatum::TestDbState(DB_STATE_CUSTOMLEARN))
        return db->GetEcdoCustomSettings()->name;

    const auto own = [db](int one) { return DbFindDropout(db->DeviceGetEcdoHeader(), one); };
    const auto taught = [db](int one) { return DbFindDropout(db->DeviceGetEcdoCustomHeader(), one); };
    // What the host's task chose for this scan goes before the settings.
    const DbOverride* const override = db->GetOverride();
    if (override->ecdocustom != 0 || override->ecdo != 0) {
        const DbEcdo* const chosen = override->ecdocustom != 0 ? taught(override->ecdocustom) : own(override->ecdo);
        return chosen ? chosen->name : nullptr;
    }
    // A taught dropout leaves the scanner's own at none.
    const int custom = value == kNone ? DbValueInBin(DB_ID_ECDOCUSTOM, item->GetBin()) : 0;
    const DbEcdo* const entry = custom > DB_ID_ECDOCUSTOM_ENUM_NONE ? taught(custom) : own(value);
    if (!entry)
        return nullptr;
    return db->NeedScanFromFlatbed(false) ? entry->nameflatbed : entry->name;
}

}  // namespace

EDBSTS CECDO::FixDefault()
{
    if (!DbHasDropouts(this))
        return DB_STS_SUCCESS;
    LoadEcdo(this);
    DeleteAllDefaultItems();
    {
        const DbLookupUnlock unlock;
        for (const DbEcdo& entry : DbItems()->DeviceGetEcdoHeader()->ecdo) {
            DbLookup2Enum* const record = entry.name[0] ? DbItems()->LookupDbEnum(GetLookup(), entry.value) : nullptr;
            if (!record)
                break;
            AddDefaultItem(entry.value);
            record->lexicon = entry.name;
            record->label = entry.text;
        }
    }
    FixDefaultReset();
    return CDbEnum::FixDefault();
}

EDBSTS CECDO::FixAccess()
{
    return DbAccessIf(this, DbCanDropOut(this));
}

EDBSTS CECDO::FixCurrent()
{
    if (DbIsProfileApplied() || WasModified())
        return DB_STS_SUCCESS;
    if (DbWasModifiedInBin(this, {DB_ID_ECDOCUSTOM}) && GetModified()->GetCurrentLong() != DB_ID_ECDOCUSTOM_ENUM_NONE)
        SetCurrentLong(kNone);
    if (!DbWasModified({DB_ID_LANGUAGE}))
        return DbRecheckAccess(this, {DB_ID_IMAGEFORMAT, DB_ID_WINDOWBIN});

    // The scanner is asked once for its texts in the new language. That brings both lists anew, without their values.
    const int value = GetCurrentLong();
    if (GetBin() == DB_BIN_BITONAL_FRONT)
        Load();
    FixDefault();
    SetCurrentLong(value);
    CDbDatum* const custom = DbFindSupported(0, DB_ID_ECDOCUSTOM, GetBin());
    if (!custom)
        return DB_STS_SUCCESS;
    CDbEnum* const list = static_cast<CDbEnum*>(custom);
    const int customvalue = list->GetCurrentLong();
    list->FixDefault();
    list->SetCurrentLong(list->HasCurrentItem(customvalue) ? customvalue : static_cast<int>(DB_ID_ECDOCUSTOM_ENUM_NONE));
    return DB_STS_SUCCESS;
}

// Where the other image can't have several colours dropped, none isn't a difference.
int CECDO::Compare(long a, long b)
{
    const auto stands = [](long one, long other) { return one == kNone && HasSeveralColors(static_cast<int>(other)); };
    return a != b && !stands(a, b) && !stands(b, a);
}

void CECDO::Copy(long value)
{
    const int dropout = static_cast<int>(value);
    CopyCurrentLong(DbIsColorBin(GetBin()) && HasSeveralColors(dropout) ? kNone : dropout);
}

void CECDO::MakeXml(long value, EDBDEVICEDATA mask)
{
    if (const char* const name = NameForScanner(this, static_cast<int>(value)))
        CDbDatum::MakeXml(reinterpret_cast<long>(name), mask, "ecdo");
}
