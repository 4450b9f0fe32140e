#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/xml/os_cosresource.h"
#include "tests/support/common/installation.h"

namespace {

// A library file that can't be loaded but describes its model's devices.
void WriteLibrary(const std::string& path, const std::string& config)
{
    OsResourceFooter footer{};
    OsResourceEntry& entry = footer.aentry[62];
    strcpy(entry.szName, "DEVICECONFIG");
    entry.u64Size = config.size();
    OsResourceEntry& trailer = footer.aentry[63];
    strcpy(trailer.szName, "@!@zor@!@");
    trailer.u64Size = config.size() + sizeof footer;
    trailer.u64Flags = 1;  // offsets count from the container's start
    std::string elf("\177ELF\2\1\1", 7);
    elf.resize(64);
    elf[18] = 62;
    OsTestInstallation::Write(path, elf + config + std::string(reinterpret_cast<const char*>(&footer), sizeof footer));
}

TEST(Constants, ReadsKeysAndValues)
{
    const OsTestInstallation installation("\r\n; Comment=1\n[section]\n=x\n Key = Value \r\nFlag\nkey=second\nEmpty=\n");
    const struct {
        const char* key;
        const char* expected;
        bool found;
    } cases[] = {{"KEY", "Value", true},      {"Flag", "", true},      {"Empty", "", true},
                 {"Comment", "none", false}, {"missing", "none", false}, {"", "none", false}};
    for (const auto& [key, expected, isthere] : cases) {
        bool found = !isthere;
        EXPECT_STREQ(COsCfg::SysConstGetValue(key, "none", &found), expected) << key;
        EXPECT_EQ(found, isthere) << key;
    }
    EXPECT_STREQ(COsCfg::SysConstGetValue("missing"), "");
}

TEST(Constants, KeepsValuesWhileTheFileIsReadAgain)
{
    const OsTestInstallation installation("Key=old\n");
    const char* const old = COsCfg::SysConstGetValue("Key");
    OsTestInstallation::Write(installation.Opt("/common/const.ini"), "Key=new\n");
    EXPECT_STREQ(COsCfg::SysConstGetValue("Key"), "old");
    EXPECT_STREQ(COsCfg::SysConstGetAll(true), "Key=new");
    EXPECT_STREQ(COsCfg::SysConstGetValue("Key"), "new");
    EXPECT_STREQ(old, "old");
}

TEST(Constants, TakeDefaultsFromAnEmptyFile)
{
    const OsTestInstallation installation(" \r\n\t\n");
    EXPECT_STREQ(COsCfg::SysConstGetAll(false), "");
    EXPECT_EQ(COsCfg::TlsSecurityLevel(), 1);
}

TEST(Constants, FindsTheModelsThatLogLocally)
{
    const OsTestInstallation installation;
    const auto add = [&installation](const std::string& model, const std::string& config) {
        WriteLibrary(installation.Opt("/" + model + "/lib/deviceevent.so"), config);
    };
    add("m1", "<velmond>true</velmond><uselocalfolder>true</uselocalfolder>");
    add("m2", "<velmond>true</velmond>");
    add("m3", "<velmond>false</velmond>");
    COsCfg::SetLocalLogFlags();
    EXPECT_TRUE(COsCfg::GetLocalLogFlag("m1", -1, nullptr, 0, nullptr));
    EXPECT_FALSE(COsCfg::GetLocalLogFlag("m2", -1, nullptr, 0, nullptr));
    EXPECT_FALSE(COsCfg::GetLocalLogFlag(nullptr, 2, nullptr, 0, nullptr));
    EXPECT_EQ(COsCfg::NeedLocalAndRoaming(), 3);
}

TEST(Constants, FindsTheTwainManagerOfAnyModel)
{
    const OsTestInstallation installation;
    char path[512];
    const std::string library = installation.Opt("/m2/lib/twaindsm/libtwaindsm.so");
    OsTestInstallation::Write(library);
    setenv("ZOR_ALTERNATEDSM", library.c_str(), 1);
    EXPECT_TRUE(COsCfg::GetTwainDsm(path, sizeof path, false));
    EXPECT_EQ(path, library);
    setenv("ZOR_ALTERNATEDSM", "/nowhere/libtwaindsm.so", 1);
    EXPECT_FALSE(COsCfg::GetTwainDsm(path, sizeof path, false));
    EXPECT_STREQ(path, "");
}

}  // namespace
