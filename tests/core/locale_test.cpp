/*
 * Checks which language is chosen when the wanted one is missing, how text is converted between
 * UTF-8 and wide characters, and how a message reaches a separate program. Languages are
 * registered through static calls; SetLanguage then picks one, and GetLanguageName tells which it
 * became. The test of the system's language changes the environment and the locale of the whole
 * process, so its order of calls matters.
 */
#include "os/core/text/os_coslocale.h"

#include <gtest/gtest.h>

#include <clocale>
#include <cstdlib>
#include <filesystem>
#include <string>
#include <vector>

#include "os/core/memory/os_cosmem.h"
#include "tests/support/common/installation.h"

namespace {

class LocaleTest : public testing::Test {
protected:
    OsTestInstallation m_installation;
    COsMem m_memory{OS_MEMMETHOD_GLOBALALLOC, 1};
    COsLocale m_locale;
};

TEST_F(LocaleTest, RegistersAModelsLanguages)
{
    // The flag for sublanguages brings in the whole English range, while German comes alone.
    // Registered with true, en_usa is the default that Italian ends at below.
    COsLocale::RegisterLanguage("en_usa", OS_LANGREGISTER_REGISTER | OS_LANGREGISTER_SUBLANGUAGES, true);
    COsLocale::RegisterLanguage(OS_LANGUAGE_GERMAN, OS_LANGREGISTER_REGISTER, false);
    std::vector<int> registered;
    // Each call returns the language after the one given; 0 starts the walk and also ends it.
    for (int language = 0; (language = COsLocale::GetRegisteredLanguage(language)) != 0;)
        registered.push_back(language);
    std::vector<int> expected;
    for (int language = OS_LANGUAGE_ENGLISH; language <= OS_LANGUAGE_ENGLISH_ZIMBABWE; ++language)
        expected.push_back(language);
    expected.push_back(OS_LANGUAGE_GERMAN);
    EXPECT_EQ(registered, expected);

    // One that the model doesn't have: its neutral language, else the default.
    EXPECT_EQ(m_locale.SetLanguage("de_che"), OS_STS_SUCCESS);
    EXPECT_STREQ(m_locale.GetLanguageName(), "de_deu");
    EXPECT_EQ(m_locale.SetLanguage(OS_LANGUAGE_ITALIAN), OS_STS_SUCCESS);
    EXPECT_STREQ(m_locale.GetLanguageName(), "en_usa");
    EXPECT_EQ(m_locale.SetLanguage(uint16_t{52}), OS_STS_SUCCESS);  // as scanning applications number it
    EXPECT_STREQ(m_locale.GetLanguageName(), "en_gbr");
    EXPECT_STREQ(m_locale.GetLanguageLexicon(0), "en_usa");  // what the scanner knows it as
    EXPECT_EQ(m_locale.SetLanguage("xx_xxx"), OS_STS_FAIL);
    EXPECT_EQ(m_locale.SetLanguage(131), OS_STS_BADARG);
    // The two refused calls have left the language as it was.
    EXPECT_STREQ(m_locale.GetLanguageName(), "en_gbr");
}

TEST_F(LocaleTest, FallsBackWithinTheFamily)
{
    m_locale.SetLanguage("fr_can");
    std::vector<std::string> names;
    for (int i = 0; const char* const name = m_locale.FindLanguageName(i, OS_LANGFIND_FAMILYANDDEFAULT); ++i)
        names.push_back(name);
    // First the language itself, then its neutral one, the rest of the family, and the default at
    // the end.
    EXPECT_EQ(names, (std::vector<std::string>{"fr_can", "fr_fra", "fr_bel", "fr_lux", "fr_mco", "fr_che", "en_usa"}));
    EXPECT_STREQ(m_locale.FindLanguageName(1, OS_LANGFIND_NEUTRAL), "fr_fra");
    EXPECT_EQ(m_locale.FindLanguageName(2, OS_LANGFIND_NEUTRAL), nullptr);
    EXPECT_NE(std::string(m_locale.GetLangInfo()).find("<languageneutral>fr_fra</languageneutral>"), std::string::npos);
}

// Locales that a machine need not have: each is a copy of the one that it always has, under the name of the case.
TEST_F(LocaleTest, TakesTheLanguageOfTheOperatingSystem)
{
    const std::string folder = m_installation.Var("/locale");
    // The C library looks for locales here, so this must be set before setlocale is called below.
    setenv("LOCPATH", folder.c_str(), 1);
    // In de_XX the language is known but not the country, which gives the neutral de_deu; for
    // tlh_XX the language is unknown too, which gives the default en_usa.
    const struct {
        const char* locale;
        const char* language;
    } cases[] = {
        {"de_DE.UTF-8", "de_deu"}, {"de_AT.UTF-8", "de_aut"}, {"de_XX.UTF-8", "de_deu"}, {"pt_PT.UTF-8", "pt_prt"},
        {"zh_CN.UTF-8", "ch_chn"}, {"zh_TW.UTF-8", "ch_twn"}, {"ru_RU.UTF-8", "ru_rus"}, {"tlh_XX.UTF-8", "en_usa"},
    };
    for (const auto& [name, language] : cases) {
        std::filesystem::create_directories(folder);
        std::filesystem::copy("/usr/lib/locale/C.utf8", folder + "/" + name, std::filesystem::copy_options::recursive);
        ASSERT_NE(setlocale(LC_ALL, name), nullptr) << name;
        COsLocale locale;
        EXPECT_EQ(locale.SetLanguage(OS_LANGUAGE_AUTO), OS_STS_SUCCESS);
        EXPECT_STREQ(locale.GetLanguageName(), language) << name;
    }
    // The locale belongs to the process, so later tests would inherit that of the last case.
    setlocale(LC_ALL, "C");
}

TEST(LocaleText, ConvertsBothWays)
{
    const struct {
        const char* utf8;
        std::wstring wide;
        size_t result;  // characters, or the bytes before the fault
    } cases[] = {
        {"", L"", 0},
        {"a\xC3\xA9\xE2\x82\xAC", L"a\u00E9\u20AC", 3},
        {"\xF0\x9F\x98\x80", L"\U0001F600", 1},
        {"ab\x80"
         "c",
         L"ab", 2},                // a byte that begins nothing
        {"ab\xE2\x82", L"ab", 2},  // cut off
    };
    for (const auto& [utf8, wide, result] : cases) {
        wchar_t text[16];
        EXPECT_EQ(COsLocale::CopyUnicodeFromUtf8(text, 16, utf8), result) << utf8;
        // Compares up to the terminator, so it also checks that one is written after a fault.
        EXPECT_EQ(text, wide) << utf8;
    }

    char text[4];
    // Two bytes and the terminator just fill the 3.
    EXPECT_EQ(COsLocale::CopyUtf8FromUnicode(text, 3, L"\u00E9"), 2u);
    EXPECT_STREQ(text, "\xC3\xA9");
    EXPECT_EQ(COsLocale::CopyUtf8FromUnicode(text, 3, L"\u20AC"), 0u);  // no room for the terminator
    // The second character needs four bytes and is left out whole; the result counts what was
    // written.
    EXPECT_EQ(COsLocale::CopyUtf8FromUnicode(text, 4, L"a\U0001F600"), 1u);
    // Without a buffer it only measures: 1 + 2 + 3 bytes, the terminator not counted.
    EXPECT_EQ(COsLocale::CopyUtf8FromUnicode(nullptr, 0, L"a\u00E9\u20AC"), 6u);
    const uint16_t units[] = {'a', 0xE9, 0};
    EXPECT_EQ(COsLocale::CopyUtf8FromUnicode2(text, 4, units), 3u);
    EXPECT_STREQ(text, "a\xC3\xA9");
    uint16_t back[2];
    // Two bytes and a terminator exceed the limit of 2, although the character takes a single
    // unit.
    EXPECT_EQ(COsLocale::CopyUnicode2FromUtf8(back, 2, "\xC3\xA9"), 0u);  // bytes count here, as they always did
    EXPECT_EQ(COsLocale::CopyUnicode2FromUtf8(back, 2, "a"), 1u);
}

TEST_F(LocaleTest, ShowsAMessageThroughItsProgram)
{
    EXPECT_EQ(COsLocale::ShowMessage("Title", "question", "ok", "ok", "info", nullptr), -1);
    std::filesystem::create_directories(m_installation.Opt("/vecfgmgr"));
    std::filesystem::create_symlink(SUITE_SOURCE_DIR "/sim/vecfgmgr/vecfgmgr", m_installation.Opt("/vecfgmgr/vecfgmgr.exe"));
    EXPECT_EQ(COsLocale::ShowMessage("Title", "", "ok", "ok", "info", nullptr), -1);
    // Redirects the descriptor itself, so it also catches what a child process prints.
    testing::internal::CaptureStdout();
    // The last null ends the list of arguments, while the null before them is the icon and becomes
    // an empty element. The answer no is the second button, and the result is 2.
    EXPECT_EQ(COsLocale::ShowMessage("Title", "question", "yes,no", "no", nullptr, "a <b>", "c", nullptr), 2);
    EXPECT_EQ(testing::internal::GetCapturedStdout(),
              "<showmsg>\n\t<caption><![CDATA[Title]]></caption>\n\t<label>question</label>\n\t<buttons>yes,no</buttons>\n"
              "\t<defaultbutton>no</defaultbutton>\n\t<icon></icon>\n\t<arg1><![CDATA[a <b>]]></arg1>\n"
              "\t<arg2><![CDATA[c]]></arg2>\n</showmsg>\n");
}

}  // namespace
