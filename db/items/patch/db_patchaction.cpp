#define OS_UNIT "db_patchaction"

#include "db/items/patch/db_patchaction.h"

namespace {
constexpr char kPatchActions[] = "patchtypeaction";
constexpr int kPatchActionNone = DB_ID_PATCHTYPE10_ENUM_NONE;
}  // namespace

EDBSTS DbPatchActionDefault(CDbEnum* item)
{
    return DbOrderedList(item, kPatchActions, 1, 5, DbListForm::WithKind);
}

EDBSTS DbPatchActionFollow(CDbEnum* item)
{
    const int id = DbModifiedId();
    if (id < DB_ID_PATCHTYPE10 || id > DB_ID_PATCHTYPE15 || item->WasModified())
        return DB_STS_SUCCESS;
    const int action = CDbDatum::GetModified()->GetCurrentLong();
    if (action != kPatchActionNone && action == item->GetCurrentLong())
        item->SetCurrentLong(kPatchActionNone);
    return DB_STS_SUCCESS;
}

EDBSTS DbPatchActionAccess(CDbEnum* item)
{
    return DbAccessIfListed(item, kPatchActions);
}
