#pragma once
// The stamp on an image: up to three lines of text, a graphic and a border. Each of these has a switch (DB_ID_STAMPTEXT,
// DB_ID_STAMPGRAPHIC, DB_ID_STAMPBORDER), and its settings are the user's while that is on.

#include "db/items/printer/db_candidate.h"

inline EDBSTS DbStampSupported(CDbDatum* item)
{
    return DbSupportedByKey(item, "stamp");
}
EDBSTS DbStampAccess(CDbDatum* item, EDBID which);
EDBSTS DbStampAccessAfterChange(CDbDatum* item, EDBID which);

// Whether the lines stay within their length with the candidate.
EDBSTS DbCheckStampText(const DbCandidate& candidate);

// One to six hexadecimal digits.
EDBSTS DbValidateStampColor(const char* text);

EDBSTS DbStampPositionDefault(CDbRange* item, const char* key);
