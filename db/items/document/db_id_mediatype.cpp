// Ties this setting to the mediatype member of the document's colour table through
// DbFollowDocument.
#define OS_UNIT "db_id_mediatype"

#include "db/items/document/db_document.h"

EDBSTS CMEDIATYPE::FixCurrent()
{
    return DbFollowDocument(this, &DbColorTableDocument::mediatype);
}
