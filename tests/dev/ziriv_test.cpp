// The host of image processing alone: its exchange with the host program, and what it reads from replies.

#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "db/core/model/db_cdbversion.h"
#include "dev/processing/dev_cdevziriv.h"
#include "dev/processing/dev_creportimage.h"
#include "os/core/memory/os_cosmem.h"
#include "os/core/text/os_cosstring.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/module.h"

namespace {

// Global because a lambda that becomes a plain function pointer can't capture anything.
std::string s_tasks;

// Runs the processing host without a CDev around it. A test that needs the host program calls Load
// itself, so it can change the configuration first.
class Ziriv : public testing::Test {
protected:
    // Runs after m_host has been constructed; the processing module only has to be there once Load
    // looks for it.
    Ziriv() { m_installation.AddProcessing(); }

    // The steps build on each other. A failed ASSERT leaves only this function, not the test that
    // called it.
    void Load()
    {
        ASSERT_EQ(m_host.CheckForZirivInterfaceOpen(), DEV_STS_SUCCESS);
        ASSERT_TRUE(m_host.HaveAdfZiriv());
        m_host.SetConfiguration(DEV_ZIRIVCONFIG_PROCESSING, true, nullptr);
        ASSERT_EQ(m_host.Load(), DEV_STS_SUCCESS);
        // Has to be in place before InterfaceOpen; the angle brackets are there because tasks are
        // written as markup.
        m_database->ConfigSetString("callername", "Scan <Pro>", DB_CONFIGTARGET_MODEL);
        ASSERT_EQ(m_host.InterfaceOpen(), DEV_STS_SUCCESS);
    }
    // Also runs after a test that has unloaded already, so a second Unload must do no harm.
    ~Ziriv() override { m_host.Unload(); }

    OsTestInstallation m_installation;
    OsTestModule m_module{m_installation, "pad ziriv.resourcebegin 100000 1\npieces 2\n"};
    OsTestDriverServices m_services;
    OsTestDatabase m_database{""};
    CDevZiriv m_host{DEV_ZIRIV_PROCESSING, DB_ID_FIRMWARE_ENUM_ADF, "test", m_database.Get()};
};

TEST_F(Ziriv, GetsOneReplyForEachTask)
{
    Load();
    // Too long for the buffer; what is left of it is nobody's reply.
    EXPECT_EQ(m_host.ResourceBegin(), DEV_STS_FAIL);
    // Had the rest of the long reply stayed in the channel, it would be read here in place of the
    // version.
    EXPECT_EQ(m_host.GetVersion(nullptr), DEV_STS_SUCCESS);
    EXPECT_STREQ(m_database->GetDbVersion()->GetVersionNumberZirivAdf(), "6.10.12");
    EXPECT_STREQ(m_database->GetDbVersion()->GetVersionZirivAdf(), "6.10.12 simulated");
    OsMemList memory = {};
    EXPECT_EQ(m_host.GetFreeMemory(&memory), DEV_STS_SUCCESS);
    EXPECT_EQ(memory.count, 1);
    // 1u << 30 is 1073741824.
    EXPECT_EQ(memory.size[0], 1u << 30);

    m_host.Unload();
    // Once unloaded, a task gets no reply at all instead of an old one.
    EXPECT_EQ(m_host.ZuvOrare(nullptr, "<task><getversion></getversion></task>", false, true), nullptr);
}

// An application may look at what is sent and change what is answered.
TEST_F(Ziriv, AsksTheFunctionsOfTheApplication)
{
    using TaskFunction = const char* (*)(const char*);
    using ReplyFunction = const char* (*)(const char*, const char*);
    const TaskFunction task = [](const char* text) -> const char* { return s_tasks += text, ""; };
    // Only a task with the mark gets a new reply. For others nullptr leaves the reply as it came,
    // which the open inside Load depends on.
    const ReplyFunction reply = [](const char* text, const char*) {
        return strstr(text, "<mine>") ? "<task><reportstatus><status>mine</status></reportstatus></task>" : nullptr;
    };
    // The configuration holds text, so the addresses travel as strings. 32 characters are enough
    // for a 64-bit address, which has at most 20 decimal digits.
    char addresses[2][32];
    COsString::PtrToStr(addresses[0], sizeof addresses[0], reinterpret_cast<const void*>(task));
    COsString::PtrToStr(addresses[1], sizeof addresses[1], reinterpret_cast<const void*>(reply));
    const std::string functions = std::string("<drvletziriv><drvletprezirivtaskmodifieradfcs>") + addresses[0] +
                                  "</drvletprezirivtaskmodifieradfcs><drvletpostzirivreplymodifieradfcs>" + addresses[1] +
                                  "</drvletpostzirivreplymodifieradfcs></drvletziriv>";
    // Must come before Load, or the functions would miss the interface open that is looked for
    // below.
    m_database->ConfigSetString("cfgmgrdata", functions.c_str(), DB_CONFIGTARGET_MODEL);

    Load();
    EXPECT_NE(strstr(m_host.HipPassThrough("<mine></mine>"), "<status>mine</status>"), nullptr);
    EXPECT_NE(s_tasks.find("<interfaceopen>"), std::string::npos);
}

TEST_F(Ziriv, KnowsTheStatusOfEachReply)
{
    CReportImage reader(m_database.Get());
    // The result of Process and the status are separate: "endofmessages" returns 0 but has a
    // status of its own, "endofoutput" returns 6. An unknown word such as "else" counts as a plain
    // failure with 1.
    const struct {
        const char* word;
        int result;
        EDEVSTS status;
    } cases[] = {
        {"success", 0, DEV_STS_SUCCESS},
        {"endofmessages", 0, DEV_STS_ENDOFMESSAGES},
        {"endofoutput", 6, DEV_STS_ENDOFJOB},
        {"nomemory", 2, DEV_STS_LOWMEMORY},
        {"else", 1, DEV_STS_FAIL},
        {"ecdocustomlearnfail", 15, DEV_STS_ECDOCUSTOMLEARNFAIL},
    };
    // One reader serves all cases, so each reply must replace the status of the one before.
    for (const auto& each : cases) {
        const std::string reply = std::string("<task><reportstatus><status>") + each.word +
                                  "</status><statusinfo>first</statusinfo></reportstatus></task>";
        EXPECT_EQ(reader.Process(reply.c_str(), DB_ID_FIRMWARE_ENUM_ADF, nullptr), each.result) << each.word;
        EXPECT_EQ(reader.GetStatus(), each.status) << each.word;
    }
    // What was said before doesn't count.
    EXPECT_EQ(reader.Process("<task><reportmessage>text</reportmessage></task>", DB_ID_FIRMWARE_ENUM_ADF, m_database.Get()),
              0);
    // The last case left DEV_STS_ECDOCUSTOMLEARNFAIL; a reply without a status sets it back to
    // success.
    EXPECT_EQ(reader.GetStatus(), DEV_STS_SUCCESS);
    EXPECT_STREQ(m_database->GetData(true), "text");
    // The status info, unlike the status, stays until another reply brings one. The loop passed no
    // database, so it was stored through the one given to the constructor.
    EXPECT_STREQ(m_database->ConfigGetString("zirivstatusinfo", DB_CONFIGTARGET_MODEL), "first");
}

}  // namespace
