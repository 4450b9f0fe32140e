// Offers the jam responses that the model's configuration names. Without such a list FixDefault
// makes the item undefined; otherwise it rebuilds the choices and keeps the current one if it is
// still among them.
#define OS_UNIT "db_id_paperjamresponse"

#include "db/items/db_rules.h"

// In the order in which the configuration lists the keywords.
void BuildListFromDbConfig(CPAPERJAMRESPONSE* item)
{
    constexpr char kKey[] = "paperjamresponse";
    CDatabase* const db = DbItems();
    // Kept from before the list is emptied, to be put back at the end.
    const int value = item->GetCurrentLong();
    item->DeleteAllDefaultItems();
    // A keyword that the lexicon doesn't know is skipped.
    for (const char* keyword = db->ConfigEnumGetFirst(kKey, DB_CONFIGTARGET_MODEL); keyword;
         keyword = db->ConfigEnumGetNext(kKey, keyword, DB_CONFIGTARGET_MODEL))
        if (const DbLookup2Enum* const entry = db->LookupLexiconEnum(item->GetLookup(), keyword))
            item->AddDefaultItem(entry->value);
    // Has to follow the loop: a default that isn't listed gives way to the first entry.
    if (!item->HasDefaultItem(item->GetOwnDefaultLong()))
        item->SetOwnDefaultLong(item->GetDefaultItem(0));
    item->FixDefaultReset();
    item->SetCurrentLong(item->HasCurrentItem(value) ? value : item->GetCurrentItem(0));
}

EDBSTS CPAPERJAMRESPONSE::FixDefault()
{
    if (!DbItems()->ConfigEnumGetFirst("paperjamresponse", DB_CONFIGTARGET_MODEL)) {
        SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    BuildListFromDbConfig(this);
    return CDbEnum::FixDefault();
}

EDBSTS CPAPERJAMRESPONSE::FixAccess()
{
    return DbAccessIfListed(this, "paperjamresponse");
}
