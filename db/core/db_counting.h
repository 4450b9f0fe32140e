#pragma once
// What the scanner counts while this lives isn't the user's change: the profile doesn't count as modified for it. Choosing
// that profile again still brings its own numbers back.

#include <set>

#include "db/core/db_types.h"

class DbCounting {
public:
    explicit DbCounting(CDatabase* database);
    ~DbCounting();
    DbCounting(const DbCounting&) = delete;
    DbCounting& operator=(const DbCounting&) = delete;

private:
    CDatabase* const m_database;
    std::set<CDbDatum*> m_modified;
};
