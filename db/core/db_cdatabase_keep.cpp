#define OS_UNIT "db_cdatabase"
// Keeping all settings, and going back to them.

#include "db/core/db_cdatabase_state.h"
#include "db/core/db_cdbdatum.h"
#include "db/core/db_kept.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"

DbKept CDatabase::KeepAll()
{
    DbKept kept;
    kept.profile = m_state->profiles->GetCurrentName();
    for (CDbDatum* datum = CDbDatum::DbDatumFindFirst(); datum; datum = CDbDatum::DbDatumFindNext(datum)) {
        const DbLookup2* const lookup = datum->GetLookup();
        if (!lookup || lookup->groups == DB_GROUP_METER || lookup->groups == DB_GROUP_DEVICE)  // not the user's
            continue;
        DbKept::Value& value = kept.values.emplace_back(DbKept::Value{datum, 0, {}, {}});
        if (datum->GetDataType() == DB_DATATYPE_STRING) {
            value.text = datum->GetCurrentStringNoCallback();
            continue;
        }
        value.number = datum->GetCurrentLongNoCallback();
        if (datum == datum->Base() && datum->GetContainerType() == DB_CONTAINERTYPE_ENUM && EnumIsSelectionList(datum))
            for (int i = 0, count = EnumGetCurrentItemCount(datum); i < count; ++i)
                value.selection.push_back(EnumGetCurrentItem(datum, i));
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
        if (!value.selection.empty())
            EnumDeleteAllItems(value.datum);
        for (const int item : value.selection)
            EnumAddItem(value.datum, item);
        if (value.datum->GetDataType() == DB_DATATYPE_STRING)
            value.datum->SetCurrentString(value.text.c_str());
        else
            value.datum->SetCurrentLong(value.number);
        CDbDatum::ClearModified();
    }
    for (const auto& [feature, rules] : kept.rules)
        SorterSetXml(feature, rules.empty() ? nullptr : rules.c_str(), /*backup=*/false);
    FixAccessAll();
}
