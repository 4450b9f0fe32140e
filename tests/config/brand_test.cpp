/*
 * Checks the names that the configuration derives from a brand, and what it hands on to a drvlet.
 * The brand comes from the build unless ZOR_COMPANYNAMESHORT replaces it, so the tests set or
 * clear that variable first. The identity is built as an encoded argument, which Decode turns back
 * into text for comparison. The last test adds libraries to an installation step by step and
 * watches the answer change.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/memory/os_cosmem.h"
#include "tests/support/common/installation.h"

namespace {

TEST(Brand, IsTheCompanysOwn)
{
    // A value left in the environment would take the place of the built-in brand.
    unsetenv("ZOR_COMPANYNAMESHORT");
    EXPECT_STREQ(COsCfg::GetBrandValue("CompanyNameShort"), "Pilvo");
    EXPECT_STREQ(COsCfg::GetBrandValue(OS_CFGBRANDTAG_READABLEFOLDERNAME), "pilvo");
    EXPECT_STREQ(COsCfg::GetBrandCompanyNameShortForPath(), "pilvo");
    // An unknown name or a tag out of range gives an empty string, not a null pointer.
    EXPECT_STREQ(COsCfg::GetBrandValue("productname"), "");
    EXPECT_STREQ(COsCfg::GetBrandValue(static_cast<EOSCFGBRANDTAG>(20)), "");
}

TEST(Brand, CanBeAnother)
{
    setenv("ZOR_COMPANYNAMESHORT", "Acme", 1);
    EXPECT_STREQ(COsCfg::GetBrandValue("companyname"), "Acme");
    EXPECT_STREQ(COsCfg::GetBrandValue("readablefoldername"), "acme");
    EXPECT_STREQ(COsCfg::GetBrandValue("writeablefoldername"), "acme");
    // Capitals stay here, while the folder names above are put in small letters.
    EXPECT_STREQ(COsCfg::GetBrandCompanyNameShortForPath(), "Acme");
}

// Takes over the argument and frees it through g_posmem, so it must come from there and can be
// decoded only once. The prefix is 14 characters long, as sizeof also counts the closing zero.
std::string Decode(char* argument)
{
    constexpr size_t kPrefix = sizeof "--identityb64=" - 1;
    char document[8192] = "";
    int length = 0;
    EXPECT_EQ(strncmp(argument, "--identityb64=", kPrefix), 0);
    COsMem::ConvertFromBase64(document, sizeof document, &length, argument + kPrefix,
                              static_cast<int>(strlen(argument + kPrefix)));
    g_posmem->Free(argument, __FILE__, __LINE__, OS_LOG_MEMORY, true);
    return document;
}

TEST(Brand, GoesWithADrvletsIdentity)
{
    // Decode needs g_posmem, so it has to exist before the first identity is built.
    if (!g_posmem)
        new COsMem(OS_MEMMETHOD_MALLOC, 1);
    std::string identity = Decode(COsCfg::BuildDrvletIdentity(nullptr, "m1", nullptr, nullptr, 7, 8, "127.0.0.1", "99",
                                                              nullptr, nullptr, false, true));
    EXPECT_TRUE(identity.starts_with("<identity><modeldir>m1</modeldir><langid>")) << identity;
    EXPECT_NE(identity.find("<configkey></configkey><simmodel></simmodel><debug>0</debug><appsave>false</appsave>"
                            "<devsave>true</devsave><pidapp>7</pidapp><piddriverext>8</piddriverext>"
                            "<addr>127.0.0.1</addr><port>99</port><brand>"),
              std::string::npos)
        << identity;
    EXPECT_TRUE(identity.ends_with("</identity>"));

    // An identity passed in is completed, not replaced: its own pidapp 1 gives way to 7, <mine>
    // stays, the missing opening tag is added, and what follows the closing tag is dropped.
    identity = Decode(COsCfg::BuildDrvletIdentity(" <mine>1</mine><pidapp>1</pidapp></identity> junk", nullptr, nullptr,
                                                  nullptr, 7, 8, nullptr, nullptr, nullptr, nullptr, false, false));
    EXPECT_TRUE(identity.starts_with("<identity>"));
    EXPECT_NE(identity.find("<mine>1</mine><pidapp>7</pidapp><piddriverext>8</piddriverext><brand>"), std::string::npos)
        << identity;
    EXPECT_EQ(identity.find("modeldir"), std::string::npos);
    EXPECT_EQ(identity.find("junk"), std::string::npos);
}

TEST(Brand, TellsModelsWithFoldersOfTheUser)
{
    const OsTestInstallation installation;
    const std::string data = installation.Opt("/x/data");
    // The answer is yes with neither library, no with driver.so alone, and yes again once
    // deviceevent.so lies beside it. A bare model name works as well as the path of a data folder.
    EXPECT_TRUE(COsCfg::UseUsersFolderForModeldir(data.c_str()));
    OsTestInstallation::Write(installation.Opt("/x/lib/driver.so"));
    EXPECT_FALSE(COsCfg::UseUsersFolderForModeldir(data.c_str()));
    OsTestInstallation::Write(installation.Opt("/y/lib/driver.so"));
    OsTestInstallation::Write(installation.Opt("/y/lib/deviceevent.so"));
    EXPECT_TRUE(COsCfg::UseUsersFolderForModeldir("y"));
}

}  // namespace
