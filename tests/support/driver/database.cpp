#include "tests/support/driver/database.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "os/config/os_services.h"
#include "os/xml/os_cosresource.h"

OsTestDriverServices::OsTestDriverServices(int debug)
{
    setenv("ZOR_DEBUG", std::to_string(debug).c_str(), 1);
    OsServicesStart(nullptr, 0);
}

OsTestDriverServices::~OsTestDriverServices()
{
    OsServicesStop();
}

OsTestDatabase::OsTestDatabase(const std::string& scanner, const char* interfaceopen)
    : m_database(new CDatabase(interfaceopen))
{
    EXPECT_EQ(m_database->Load(DB_API_DRIVER, DB_LOADMETHOD_RESOURCE, OS_RESOURCE_LOCAL, interfaceopen, false), 0);
    if (scanner.empty())
        return;
    const std::string inquiry = OsTestInstallation::Read(SUITE_SOURCE_DIR "/sim/models/" + scanner + ".xml");
    EXPECT_TRUE(m_database->ConfigLoadReportInquiry(inquiry.c_str(), inquiry.size(), false, false, DB_ID_FIRMWARE_ENUM_ADF));
    EXPECT_TRUE(m_database->ConfigProcessReportInquiry("Demo 1000", nullptr));
    EXPECT_EQ(m_database->FixDefaultAll(), 0);
}

OsTestDatabase::~OsTestDatabase()
{
    delete m_database;
}
