#pragma once
// What is scanned: the kind of document and its paper. A colour table implies both.

#include "db/items/db_rules.h"

struct DbColorTableDocument {
    int colortable, documenttype, mediatype;
};
inline constexpr DbColorTableDocument kDbColorTableDocuments[] = {
    {DB_ID_COLORTABLE_ENUM_FILE01, DB_ID_DOCUMENTTYPE_ENUM_PHOTO, DB_ID_MEDIATYPE_ENUM_GLOSSYPAPER},
    {DB_ID_COLORTABLE_ENUM_FILE02, DB_ID_DOCUMENTTYPE_ENUM_TEXT, DB_ID_MEDIATYPE_ENUM_PLAINPAPER},
    {DB_ID_COLORTABLE_ENUM_FILE03, DB_ID_DOCUMENTTYPE_ENUM_TEXTWITHGRAPHICS, DB_ID_MEDIATYPE_ENUM_PLAINPAPER},
};

// Follows the colour table (implied: what one implies for this item) and the item's other images.
EDBSTS DbFollowDocument(CDbEnum* item, int DbColorTableDocument::* implied);
