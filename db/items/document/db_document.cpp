#define OS_UNIT "db_document"

#include "db/items/document/db_document.h"

EDBSTS DbFollowDocument(CDbEnum* item, int DbColorTableDocument::* implied)
{
    if (DbIsProfileApplied())
        return DB_STS_SUCCESS;
    if (DbWasModifiedInBin(item, {DB_ID_COLORTABLE}) && DbItems()->IsIdSupported(DB_ID_DEVICEDLL)) {
        for (const DbColorTableDocument& one : kDbColorTableDocuments)
            if (one.colortable == CDbDatum::GetModified()->GetCurrentLong())
                item->SetCurrentLong(one.*implied);
    } else if (DbWasModified({item->GetId()})) {
        if (DbHasKey("documentmediatypeperside"))
            DbFollowSameSide(item);
        else if (CDbDatum::GetModified()->GetBin() != item->GetBin())
            item->SetCurrentLong(CDbDatum::GetModified()->GetCurrentLong());
    }
    return DB_STS_SUCCESS;
}
