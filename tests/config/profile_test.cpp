#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>

#include <string>

#include "os/config/os_coscfg.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

class Profile : public testing::Test {
protected:
    std::string Get(const std::string& file, const char* section, const char* key)
    {
        char value[256];
        const EOSSTS sts = g_poscfg->ProfileGet(file.c_str(), section, key, value, sizeof value, true, false);
        return sts == OS_STS_SUCCESS ? value : "(" + std::to_string(sts) + ")" + value;
    }
    EOSSTS Set(const char* section, const char* key, const char* value)
    {
        return g_poscfg->ProfileSet(m_file.c_str(), section, key, value, false);
    }
    EOSSTS Flush() { return g_poscfg->ProfileFlush(m_file.c_str(), true, false); }
    std::string Text() { return OsTestInstallation::Read(m_file); }

    const OsTestInstallation m_installation;
    const OsTestServices m_services;
    const std::string m_file = m_installation.Var("/m1/registry.ini");
};

TEST_F(Profile, ReadsWhatStandsInTheFile)
{
    OsTestInstallation::Write(m_file, "\xEF\xBB\xBF[One]\r\n\r\nKey= a=b \r\n; Other=1\r\n[Two]\r\nKey=2\r\n");
    const struct {
        const char* section;
        const char* key;
        const char* expected;
    } cases[] = {{"one", "KEY", " a=b "}, {"One", "@0", " a=b "}, {"One", "@2", "(1)"},   {"One", "Other", "(1)"},
                 {"Two", "Key", "2"},     {"Two", "", "(1)"},     {"Three", "Key", "(1)"}};
    for (const auto& [section, key, expected] : cases)
        EXPECT_EQ(Get(m_file, section, key), expected) << section << " " << key;
    EXPECT_EQ(Get("/nowhere/x.ini", "One", "Key"), "(257)");

    OsTestInstallation::Write(m_file, "[One]\nKey=changed\n");
    EXPECT_EQ(Get(m_file, "One", "Key"), "changed");
}

TEST_F(Profile, EditsInPlace)
{
    OsTestInstallation::Write(m_file, "[One]\nA=1\n;B=2\n[Two]\nC=3\n");
    EXPECT_EQ(Set("One", "a", "10"), OS_STS_SUCCESS);
    EXPECT_EQ(Set("One", "D", "4"), OS_STS_SUCCESS);
    EXPECT_EQ(Set("Two", "E", "5"), OS_STS_SUCCESS);
    EXPECT_EQ(Set("Three", "F", "6"), OS_STS_SUCCESS);
    EXPECT_EQ(g_poscfg->ProfileDelete(m_file.c_str(), "Two", "C"), OS_STS_SUCCESS);
    EXPECT_EQ(Set("Two", "", "x"), OS_STS_FAIL);
    EXPECT_EQ(Text(), "[One]\nA=1\n;B=2\n[Two]\nC=3\n") << "written before the flush";
    EXPECT_EQ(Flush(), OS_STS_SUCCESS);
    EXPECT_EQ(Text(), "[One]\nA=10\nD=4\n;B=2\n\n[Two]\nE=5\n\n[Three]\nF=6\n");
}

TEST_F(Profile, KeepsAllOfALargeFile)
{
    std::string text = "[One]\n";
    for (int i = 0; i < 3000; ++i)
        text += "Key" + std::to_string(i) + "=" + std::to_string(i) + "\n";
    OsTestInstallation::Write(m_file, text);
    EXPECT_EQ(Get(m_file, "One", "Key2999"), "2999");
    Set("One", "Key0", "new");
    Flush();
    EXPECT_EQ(Text(), text.replace(text.find("=0"), 2, "=new"));
}

TEST_F(Profile, KeepsEditsThatCouldNotBeWritten)
{
    OsTestInstallation::Write(m_file);
    Set("One", "Long", std::string(200, 'x').c_str());
    signal(SIGXFSZ, SIG_IGN);
    rlimit limit{};
    getrlimit(RLIMIT_FSIZE, &limit);
    const rlimit full{100, limit.rlim_max};
    setrlimit(RLIMIT_FSIZE, &full);
    const EOSSTS sts = Flush();
    const EOSSTS all = g_poscfg->ProfileFlush(nullptr, true, false);
    const EOSSTS constants = g_poscfg->ProfileSet(m_installation.Opt("/common/const.ini").c_str(), "One", "Long",
                                                  std::string(200, 'x').c_str(), false);
    setrlimit(RLIMIT_FSIZE, &limit);
    for (const EOSSTS one : {sts, all, constants})
        EXPECT_EQ(one, OS_STS_FAIL);
    EXPECT_EQ(Flush(), OS_STS_SUCCESS);
    EXPECT_EQ(Text(), "[One]\nLong=" + std::string(200, 'x') + "\n");
}

TEST_F(Profile, WritesEditsWhenOtherFilesNeedTheRoom)
{
    OsTestInstallation::Write(m_file);
    Set("One", "Key", "1");
    for (int i = 0; i < 16; ++i) {
        const std::string other = m_installation.Var("/m1/other" + std::to_string(i) + ".ini");
        OsTestInstallation::Write(other, "[One]\nKey=" + std::to_string(i) + "\n");
        EXPECT_EQ(Get(other, "One", "Key"), std::to_string(i));
    }
    EXPECT_EQ(Text(), "[One]\nKey=1\n");
}

TEST_F(Profile, AppliesConstantsAtOnce)
{
    const std::string constants = m_installation.Opt("/common/const.ini");
    OsTestInstallation::Write(constants, "TlsSecurityLevel=0\n");
    EXPECT_STREQ(COsCfg::SysConstGetValue("SocketType", "1"), "1");
    EXPECT_EQ(g_poscfg->ProfileSet(constants.c_str(), "all", "SocketType", "2", false), OS_STS_SUCCESS);
    EXPECT_STREQ(COsCfg::SysConstGetValue("SocketType", "1"), "2");
}

// An installation's shared files stay untouched by somebody who looks for a fault.
TEST_F(Profile, KeepsDebuggingOutOfTheModelsFile)
{
    const std::string shared = m_installation.Var("/m1/const.ini");
    OsTestInstallation::Write(shared, "[dsidentity]\nDebug=9\nForceProbe=1\n");
    EXPECT_EQ(g_poscfg->ProfileSet(shared.c_str(), "dsidentity", "Debug", "5", false), OS_STS_SUCCESS);
    g_poscfg->ProfileFlush(nullptr, true, false);
    EXPECT_EQ(OsTestInstallation::Read(shared), "[dsidentity]\nDebug=9\nForceProbe=1\n");
    EXPECT_EQ(OsTestInstallation::Read(m_installation.Var("/common/debug/test_debug.ini")), "[m1.dsidentity]\nDebug=5\n");
    EXPECT_EQ(Get(shared, "dsidentity", "Debug"), "5");
    EXPECT_EQ(Get(shared, "dsidentity", "ForceProbe"), "1");
}

}  // namespace
