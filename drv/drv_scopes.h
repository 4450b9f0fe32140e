#pragma once
// What a command holds while it works.

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdev.h"

// A state of the database.
class DbStateScope {
public:
    DbStateScope(CDatabase* database, EDBSTATE state) : m_database(database), m_state(state) { database->SetDbState(state); }
    ~DbStateScope() { m_database->ClearDbState(m_state); }
    DbStateScope(const DbStateScope&) = delete;
    DbStateScope& operator=(const DbStateScope&) = delete;

private:
    CDatabase* m_database;
    EDBSTATE m_state;
};

// The scanner, unless the status says that somebody else has it.
class DevResourceScope {
public:
    explicit DevResourceScope(CDev* dev) : status(dev->ResourceLock()), m_dev(dev) {}
    ~DevResourceScope()
    {
        if (status == DEV_STS_SUCCESS)
            m_dev->ResourceUnlock();
    }
    DevResourceScope(const DevResourceScope&) = delete;
    DevResourceScope& operator=(const DevResourceScope&) = delete;

    const EDEVSTS status;

private:
    CDev* m_dev;
};
