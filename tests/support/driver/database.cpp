/*
 * Starts the services of a driver test and fills a database with a simulated scanner's abilities.
 * OsTestDatabase loads the local resource, takes in an inquiry report, applies the listed changes,
 * lets the caller's function adjust the rest and then fixes the defaults; with an empty scanner it
 * stops after the load. Each service class sets ZOR_DEBUG before it starts anything and stops its
 * services in the destructor.
 */
#include "tests/support/driver/database.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <sstream>

#include "drv/drv_services.h"
#include "os/config/os_services.h"
#include "os/xml/os_cosresource.h"

namespace {

// "+key", "-key" (with its values and limits), "+key=value" or "-key=value"
void ChangeConfiguration(CDatabase* database, const std::string& change)
{
    // In "+adf=on" the sign '=' is at 4, so the key is the 3 characters from 1 on, and the value
    // begins at 5. Without '=' the count is huge and substr stops at the end.
    const std::string key = change.substr(1, change.find('=') - 1);
    const std::string value = key.size() + 1 < change.size() ? change.substr(key.size() + 2) : "";
    const bool add = change[0] == '+';
    if (!value.empty()) {
        (database->*(add ? &CDatabase::ConfigEnumAdd : &CDatabase::ConfigEnumDelete))(key.c_str(), value.c_str(),
                                                                                      DB_CONFIGTARGET_MODEL);
    } else if (add) {
        database->ConfigAdd(key.c_str(), DB_CONFIGTARGET_MODEL);
    } else {
        // Takes the first value again and again until none is listed. The copy keeps the text
        // alive while its entry is deleted.
        while (const char* const listed = database->ConfigEnumGetFirst(key.c_str(), DB_CONFIGTARGET_MODEL))
            database->ConfigEnumDelete(key.c_str(), std::string(listed).c_str(), DB_CONFIGTARGET_MODEL);
        // The empty part stands for the key itself.
        for (const char* const part : {"", "_rangemin", "_rangemax"})
            database->ConfigDelete((key + part).c_str(), DB_CONFIGTARGET_MODEL);
    }
}

}  // namespace

OsTestDriverServices::OsTestDriverServices(int debug)
{
    setenv("ZOR_DEBUG", std::to_string(debug).c_str(), 1);
    OsServicesStart(nullptr, 0);
}

OsTestDriverServices::~OsTestDriverServices()
{
    OsServicesStop();
}

OsTestDriverEntryServices::OsTestDriverEntryServices()
{
    setenv("ZOR_DEBUG", "1", 1);
    EXPECT_TRUE(DrvServicesAcquire(nullptr)) << "works once in a process";
}

OsTestDriverEntryServices::~OsTestDriverEntryServices()
{
    DrvServicesRelease();
}

OsTestDatabase::OsTestDatabase(const std::string& scanner, const char* interfaceopen,
                               const std::function<void(CDatabase*)>& prepare)
    : m_database(new CDatabase(interfaceopen))
{
    EXPECT_EQ(m_database->Load(DB_API_DRIVER, DB_LOADMETHOD_RESOURCE, OS_RESOURCE_LOCAL, interfaceopen, false), 0);
    if (scanner.empty())
        return;
    // A text that begins with '<' is the report itself and carries no changes. Otherwise the first
    // word names a file in sim/models and the others are changes, as in "demo +adf=on -duplex".
    const bool isreport = scanner.starts_with('<');
    std::istringstream words(isreport ? "" : scanner);
    std::string word;
    words >> word;
    const std::string inquiry =
        isreport ? scanner : OsTestInstallation::Read(SUITE_SOURCE_DIR "/sim/models/" + word + ".xml");
    EXPECT_TRUE(m_database->ConfigLoadReportInquiry(inquiry.c_str(), inquiry.size(), false, false, DB_ID_FIRMWARE_ENUM_ADF));
    EXPECT_TRUE(m_database->ConfigProcessReportInquiry("Demo 1000", nullptr));
    while (words >> word)
        ChangeConfiguration(m_database, word);
    if (prepare)
        prepare(m_database);
    // Comes last, so that the defaults are fixed against the configuration as changed.
    EXPECT_EQ(m_database->FixDefaultAll(), 0);
}

OsTestDatabase::~OsTestDatabase()
{
    delete m_database;
}
