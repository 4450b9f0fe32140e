#pragma once
// Texts of the model configuration, which is what a session has learned about its scanner.

#include "db/core/db_cdatabase.h"

// An entry's text; the other one without such an entry.
inline const char* DevConfigText(CDatabase* database, const char* key, EDBCONFIGTARGET target = DB_CONFIGTARGET_MODEL,
                                 const char* otherwise = "")
{
    const char* const text = database->ConfigExists(key, target) ? database->ConfigGetString(key, target) : nullptr;
    return text ? text : otherwise;
}
