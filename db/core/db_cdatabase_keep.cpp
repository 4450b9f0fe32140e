#define OS_UNIT "db_cdatabase"
// Keeping all settings, and going back to them.

#include "db/core/db_cdatabase_state.h"
#include "db/core/db_cdbstring.h"
#include "db/core/db_kept.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"

namespace {

DbKept::Value KeptValueOf(CDatabase* database, CDbDatum* datum)
{
    if (datum->GetDataType() == DB_DATATYPE_STRING)
        return {datum, 0, datum->GetCurrentStringNoCallback(), {}};
    DbKept::Value value{datum, datum->GetCurrentLongNoCallback(), {}, {}};
    if (datum->GetContainerType() != DB_CONTAINERTYPE_ENUM)
        return value;
    if (const DbLookup2Enum* const entry = database->LookupDbEnum(datum->Base()->GetLookup(), value.number))
        value.text = entry->lexicon;
    if (datum == datum->Base() && database->EnumIsSelectionList(datum))
        for (int i = 0, count = database->EnumGetCurrentItemCount(datum); i < count; ++i)
            value.selection.push_back(database->EnumGetCurrentItem(datum, i));
    return value;
}

// Stamp graphics and dropout colours are numbered anew when one comes or goes. A file or a colour that is gone stays so.
void KeptPutBack(CDatabase* database, const DbKept::Value& value)
{
    CDbDatum* const datum = value.datum;
    if (datum->GetDataType() == DB_DATATYPE_STRING) {
        if (static_cast<CDbString*>(datum)->Validate(datum->GetWindow(), value.text.c_str()) != DB_STS_BADVALUE ||
            value.text.empty())
            datum->SetCurrentString(value.text.c_str());
        return;
    }
    if (!value.selection.empty())
        database->EnumDeleteAllItems(datum);
    for (const int item : value.selection)
        database->EnumAddItem(datum, item);
    const DbLookup2* const lookup = datum->Base()->GetLookup();
    const DbLookup2Enum* const same = value.text.empty() ? nullptr : database->LookupDbEnum(lookup, value.number);
    if (value.text.empty() || (same && value.text == same->lexicon))
        datum->SetCurrentLong(value.number);
    else if (const DbLookup2Enum* const moved = database->LookupLexiconEnum(lookup, value.text.c_str()))
        datum->SetCurrentLong(moved->value);
}

}  // namespace

DbKept CDatabase::KeepAll()
{
    DbKept kept;
    kept.profile = m_state->profiles->GetCurrentName();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum)) {
        const DbLookup2* const lookup = datum->GetLookup();
        if (!lookup || lookup->groups == DB_GROUP_METER || lookup->groups == DB_GROUP_DEVICE)  // not the user's
            continue;
        for (int window = 0; window < GetWindowMax(); ++window)
            if (CDbDatum* const one = CDbDatum::ms_pdatumcommon->slot[window][datum->GetId()][datum->GetBin()])
                kept.values.push_back(KeptValueOf(this, one));
    }
    CDbSorter* const sorter = m_state->sorter;
    for (int feature = DB_SORTER_FEATURE_BARCODE; sorter && feature <= DB_SORTER_FEATURE_SIZE; ++feature) {
        if (!sorter->FeatureExists(feature))
            continue;
        const OsPtr<char> rules(sorter->Get(static_cast<EDB_SORTER_FEATURE>(feature), DB_SORTER_DATATYPE_CURRENT, false));
        kept.rules[feature] = rules ? rules.get() : "";
    }
    return kept;
}

void CDatabase::ReturnTo(const DbKept& kept)
{
    m_state->profiles->SetCurrent(kept.profile.c_str());
    for (const DbKept::Value& value : kept.values) {
        KeptPutBack(this, value);
        CDbDatum::ClearModified();
    }
    for (const auto& [feature, rules] : kept.rules)
        SorterSetXml(feature, rules.empty() ? nullptr : rules.c_str(), /*backup=*/false);
    FixAccessAll();
}
