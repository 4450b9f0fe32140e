// Everybody can write the service's folders. What a second user puts there runs nothing, and touches nothing outside them.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>

#include <filesystem>

#include "tests/support/sandbox/sandbox.h"

namespace {

class SecondUser : public testing::TestWithParam<std::string> {
protected:
    using Box = OsTestSandbox;

    SecondUser()
    {
        m_box.AddUser("mallory");
        m_box.StartScanner({"--usb"}, GetParam());
        for (const char* file : {"file", "folder/file", "folder/zor_old/file", "folder/usb.list", "folder/x.pnp.list"})
            m_box.Write(m_victim + file, "precious", GetParam(), 0600);
        m_box.Run(Box::kRoot, {"chown", "-R", GetParam(), m_victim});
        m_before = Victim();
    }

    ~SecondUser() override
    {
        EXPECT_EQ(Victim(), m_before);
        EXPECT_FALSE(std::filesystem::exists("/tmp/harm"));
    }

    std::string Victim()
    {
        std::string facts;
        m_box.Run(Box::kRoot, {"find", m_victim, "-printf", "%p %u %m %s %T@\n"}, &facts);
        return facts;
    }

    void Mallory(const std::string& commands)
    {
        std::string output;
        ASSERT_EQ(m_box.Run("mallory", {"sh", "-ec", "umask 0; cd " + Box::kLists + "..\n" + commands}, &output), 0)
            << output;
    }

    Box m_box;
    const std::string m_victim = "/home/victim/";
    const std::string m_harm = Box::Script("harm", "touch /tmp/harm");
    std::string m_before;
};

TEST_P(SecondUser, NamesNoProgram)
{
    m_box.BindButtons({{1, m_box.Script("scan", "echo $USER >>/tmp/pressed")}});
    const auto service = m_box.StartService(GetParam());
    ASSERT_TRUE(m_box.WaitForRegistration());

    const std::string forged =
        R"({"timestamp":")" + std::to_string(time(nullptr)) + R"(","Event":"1","program":")" + m_harm + "\"}";
    Mallory("rm -f lists/zor_pilvo.events; echo '" + forged + "' >lists/zor_pilvo.events");
    m_box.Tell("press 1");
    ASSERT_TRUE(m_box.WaitForText("/tmp/pressed", "anna\n"));

    Mallory("cd filters; sed s,/run/bin/scan," + m_harm +
            ", zor_pilvo.buttons >his; rm zor_pilvo.buttons; cp his zor_pilvo.buttons");
    ASSERT_TRUE(m_box.WaitForLog("not trusted (check its owner and mode)"));
    m_box.Tell("press 1");
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

// The service logs what it doesn't understand of a message.
TEST_P(SecondUser, AddsNoButtonByLendingTheUsersFileToTheLog)
{
    m_box.BindButtons({{1, "/bin/true"}});
    const auto service = m_box.StartService(GetParam());
    ASSERT_TRUE(m_box.WaitForRegistration());

    const std::string button = "<button><buttonnumber>2</buttonnumber><program>" + m_harm + "</program></button>";
    Mallory(
        "log=$(echo /var/pilvo/velmond/velmond/*/velmond.log); mv filters/zor_pilvo.buttons $log\n"
        "echo '<osipc><message><stale>0</stale><time>2025-01-01 10:00:00.111</time><data><![CDATA[<desktop><action>" +
        button + "</action></desktop>]]></data></message></osipc>' >desktop.xml");
    ASSERT_TRUE(m_box.WaitForLog("unsupported action: " + button));
    Mallory("mv /var/pilvo/velmond/velmond/*/velmond.log filters/zor_pilvo.buttons; echo >>filters/zor_pilvo.filter");
    EXPECT_TRUE(m_box.WaitForLog("not trusted (check its owner and mode)"));
    m_box.Tell("press 2");
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, NamesNoFolderOutsideTheInstallation)
{
    m_box.BindButtons({{1, "/bin/true"}});
    m_box.Write(Box::kFilters + "zor_pilvo.his.filter",
                "<devicelist><device><group>models</group><devicetype>adf</devicetype><folder>../../tmp/x</folder>"
                "<velmond>true</velmond><usb><vid>0xfeed</vid><pid>0x1000</pid></usb></device></devicelist>",
                "mallory");
    Mallory("mkdir -p /tmp/x/lib /var/pilvo/tmp; cp " + Box::kLibraries + "device*.so /tmp/x/lib");
    const auto service = m_box.StartService(GetParam());
    EXPECT_TRUE(m_box.WaitForLog("not a model's folder, skipping this item...<../../tmp/x>"));
    ASSERT_TRUE(m_box.WaitForRegistration());
    EXPECT_THAT(m_box.Read("/proc/" + std::to_string(service->Pid()) + "/maps"), testing::Not(testing::HasSubstr("/tmp/x")));
    EXPECT_TRUE(std::filesystem::is_empty("/var/pilvo/tmp"));
}

TEST_P(SecondUser, LeadsNowhereByLinksInThePlaceOfFiles)
{
    m_box.BindButtons({{1, "/bin/true"}});
    Mallory("for name in lists/user.list lists/online filters/zor_pilvo.filter; do ln -s " + m_victim +
            "file $name; done\n" + "ln -s " + m_victim + "folder filters/graphics; echo >filters/zor_old.filter");
    const auto service = m_box.Start(GetParam(), {Box::kService, "-d"});
    ASSERT_TRUE(m_box.WaitForLog("Removing a stale filter"));
    ASSERT_TRUE(m_box.WaitForLog("FilterLoad: exit"));
    EXPECT_TRUE(m_box.WaitForLog("path refused, it holds another user's link"));

    // With its filter back the service gets as far as the scanner and the user.
    Mallory("rm -f filters/zor_pilvo.filter; echo >filters/zor_pilvo.filter");
    EXPECT_TRUE(m_box.WaitForLog("user.list"));
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, LeadsNowhereByALinkInThePlaceOfTheLists)
{
    Mallory("mv lists away; ln -s " + m_victim + "folder lists");
    const auto service = m_box.Start(GetParam(), {Box::kService, "-d"});
    EXPECT_TRUE(m_box.WaitForLog("SetOnline: Open failed"));
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

TEST_P(SecondUser, NeitherSwellsNorHoldsTheService)
{
    Mallory("mkfifo filters/zor_pilvo.filter; truncate -s 8G filters/pcid.txt filters/x.filter; touch ../pnp.list");
    const auto holder = m_box.Start("mallory", {"python3", "-uc", R"(
import fcntl, sys
file = open("/var/pilvo/common/pnp.list", "r+")
fcntl.lockf(file, fcntl.LOCK_EX)
print("held")
sys.stdin.read())"});
    ASSERT_TRUE(holder->WaitFor("held")) << holder->Output();
    const auto service = m_box.StartService(GetParam());

    const auto reloads = [&] {
        const std::string logs = m_box.Logs();
        int count = 0;
        for (size_t at = 0; (at = logs.find("received <filtersupdated>", at)) != logs.npos; ++at)
            ++count;
        return count;
    };
    EXPECT_FALSE(OsTestWaitUntil([&] { return reloads() > 3; }, 3000));
    const std::string facts = m_box.Read("/proc/" + std::to_string(service->Pid()) + "/status");
    EXPECT_LT(atoi(facts.c_str() + facts.find("VmHWM:") + strlen("VmHWM:")), 1 << 20) << "KB";
    EXPECT_EQ(service->Stop(SIGTERM), 0);
}

INSTANTIATE_TEST_SUITE_P(Against, SecondUser, testing::Values("anna", "root"), [](const auto& test) { return test.param; });

}  // namespace
