#pragma once
// The capability database as a session has it after its open: names, default profile, the installed and the user's
// profiles, and what a simulated scanner reports. One at a time in a process.

#include <functional>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "tests/support/common/installation.h"

// The driver's services, with every message in the log.
class OsTestDriverServices {
public:
    explicit OsTestDriverServices(int debug = 1);
    ~OsTestDriverServices();
    OsTestDriverServices(const OsTestDriverServices&) = delete;
    OsTestDriverServices& operator=(const OsTestDriverServices&) = delete;
};

// The same as the driver's entry point starts them, with its own settings; whether the feeder is asked for paper is one of
// them. Once in a process.
class OsTestDriverEntryServices {
public:
    OsTestDriverEntryServices();
    ~OsTestDriverEntryServices();
    OsTestDriverEntryServices(const OsTestDriverEntryServices&) = delete;
    OsTestDriverEntryServices& operator=(const OsTestDriverEntryServices&) = delete;
};

class OsTestDatabase {
public:
    // Scanner: a file of sim/models without its ending; empty: only the default profile is read. What the scanner reports
    // can be changed behind it: "everything -duplex +preview +background_adf=white -papersource=adf". A text that begins as
    // a document does is the report itself. The task is the one that opened the session. Prepare stores what else a scanner
    // tells before the settings get their defaults.
    explicit OsTestDatabase(const std::string& scanner = "feeder", const char* interfaceopen = nullptr,
                            const std::function<void(CDatabase*)>& prepare = nullptr);
    ~OsTestDatabase();
    OsTestDatabase(const OsTestDatabase&) = delete;
    OsTestDatabase& operator=(const OsTestDatabase&) = delete;

    CDatabase* operator->() { return m_database; }
    CDatabase* Get() { return m_database; }

private:
    CDatabase* m_database;
};
