#define OS_UNIT "test"
// What a scanner module's replies change in the capability database and in a log's record.

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <string>

#include "db/core/db_cdatabase.h"
#include "db/core/db_cdbversion.h"
#include "db/core/db_simulate.h"
#include "dev/dev_devicelog.h"
#include "dev/dp_cdispatch.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "tests/support/common/installation.h"

namespace {

std::string Reply(const std::string& reports)
{
    return "<task bytes='00000000000000000000' id='00000000000000000001' reply='00000000000000000001'>\n" + reports +
           "</task>\n";
}

std::string Status(const std::string& word)
{
    return "<reportstatus><status>" + word + "</status></reportstatus>";
}

class Replies : public testing::Test {
protected:
    Replies()
    {
        OsServicesStart(nullptr, 0);
        m_database = std::make_unique<CDatabase>(nullptr);
        m_database->Load(DB_API_DRIVER, DB_LOADMETHOD_RESOURCE, "OsResourceGetLocal", nullptr, false);
        m_dispatch = std::make_unique<CDispatch>();
    }
    ~Replies() override
    {
        m_dispatch.reset();
        m_database.reset();
        OsServicesStop();
    }
    void SetUp() override
    {
        ASSERT_EQ(m_dispatch->SetupDispatchTemplate(), 0);
        ASSERT_EQ(m_dispatch->SetupDispatchOutput(), 0);
    }

    int Read(const std::string& reports, const DpContext& context)
    {
        return m_dispatch->Process(Reply(reports).c_str(), context, false, DB_ID_FIRMWARE_ENUM_ADF);
    }
    int Read(const std::string& reports) { return Read(reports, m_database.get()); }
    std::string Config(const char* key, EDBCONFIGTARGET target = DB_CONFIGTARGET_MODEL)
    {
        return m_database->ConfigExists(key, target) ? m_database->ConfigGetString(key, target) : "(none)";
    }

    OsTestInstallation m_installation;
    std::unique_ptr<CDatabase> m_database;
    std::unique_ptr<CDispatch> m_dispatch;
};

TEST_F(Replies, StatusWordDecides)
{
    const struct {
        std::string reports;
        int code;
    } cases[] = {
        {Status("success"), 0},
        {Status("notowner"), 25},
        {Status("Success"), 1},
        {Status(""), 1},
        {Status(std::string(40, 'x')), 1},
        {Status("paperjam") + Status("busy"), 2},
        {Status("paperjam") + "<reportstatus><origin>x</origin></reportstatus>", 0},
        {"<unheard><of>1</of></unheard>" + Status("coveropen"), 5},
        {"<reportcommands><command>x</command></reportcommands>", 0},  // not the status of the reply before
    };
    for (const auto& wanted : cases)
        EXPECT_EQ(Read(wanted.reports), wanted.code) << wanted.reports;
    EXPECT_EQ(m_dispatch->Process(nullptr, m_database.get(), false, DB_ID_FIRMWARE_ENUM_ADF), 1);
    EXPECT_EQ(m_dispatch->Process("<task", m_database.get(), false, DB_ID_FIRMWARE_ENUM_ADF), 1);
    EXPECT_EQ(m_dispatch->ProcessOutput(Reply(Status("endofoutput")).c_str(), nullptr), 11);
}

TEST_F(Replies, SerialNumberIsFitForAPath)
{
    const struct {
        const char* reported;
        const char* kept;
    } cases[] = {{"AB12-3_x", "AB12-3_x"}, {"AB12 34", "AB12"}, {" AB12", "00000000"}, {"../../x", "00000000"}, {"", "00000000"}};
    for (const auto& wanted : cases) {
        Read("<reportconfig><serialnumber>" + std::string(wanted.reported) + "</serialnumber></reportconfig>");
        EXPECT_EQ(Config("serialnumber"), wanted.kept);
    }
}

TEST_F(Replies, VersionsComeInBothForms)
{
    const struct {
        const char* reported;
        const char* kept;
    } cases[] = {{"1020304", "1.2.3.4"}, {"1020300", "1.2.3"}, {"1020000", "1.2"}, {"1020004", "1.2.0.4"}, {"2000000", "2.0"}, {"5.1.2", "5.1.2"}};
    for (const auto& wanted : cases) {
        Read("<reportversion><versionnumber>" + std::string(wanted.reported) + "</versionnumber></reportversion>");
        EXPECT_STREQ(m_database->GetDbVersion()->GetVersionNumberAdf(), wanted.kept);
        EXPECT_STREQ(m_database->GetDbVersion()->GetVersionFirmwareAdf(), wanted.kept);
    }
}

}  // namespace
