// What the two programs make of their arguments, and the languages of tarnix.

#include <set>

#include "tests/programs/programs.h"

class CommandLine : public Programs {
protected:
    struct Case {
        Words arguments;
        int status;
        std::string printed;  // empty: nothing at all
    };

    CommandLine() { Set("ForceStartDesktopVelmond", "0"); }

    static void Check(const std::string& program, const std::vector<Case>& cases)
    {
        // Each case is copied, because the program's name is inserted in front of its arguments.
        for (auto [words, status, printed] : cases) {
            // Cut to 80 characters, as some cases carry an argument of 5000.
            SCOPED_TRACE(testing::PrintToString(words).substr(0, 80));
            words.insert(words.begin(), program);
            std::string output;
            EXPECT_EQ(Run(kUser, words, &output), status);
            EXPECT_THAT(output, HasSubstr(printed));
            // Every text contains the empty string, so the check above can't prove silence. This
            // one does.
            EXPECT_EQ(output.empty(), printed.empty()) << output;
        }
    }

    const std::string m_long = std::string(5000, 'x');
};

TEST_F(CommandLine, OfVelmond)
{
    const std::string usage = "\n\nUsage: velmond + [opt [flags]] | [-c]\n";
    // An exit status keeps the low eight bits of a result: 252 is -4. The long word alone brings
    // up the usage text, but after "-f" it is accepted without output.
    Check(kService, {
                        {{}, 252, ""},
                        {{"-f"}, 252, ""},
                        {{"-c"}, 252, ""},
                        {{"-f", "-h"}, 252, ""},
                        {{"/?"}, 0, usage},
                        {{"-i", "-I"}, 0, usage},
                        {{"-ox", "-x"}, 0, usage},
                        {{m_long}, 0, usage},
                        {{"-OS", "-f", m_long, "-ws"}, 0, ""},
                    });
    EXPECT_THAT(Find(kService), testing::IsEmpty());
}

TEST_F(CommandLine, OfTarnix)
{
    const std::string usage = "Usage: tarnix [-i] [-n [pairing_id] | -u] [-l lang]\n";
    const std::string invalid = "An argument is missing or invalid.\n";
    fs::remove(kLibraries + "deviceevent.so");
    // Order matters: "--help" is honoured before the unknown "-x", but not after it. An unknown
    // word ends with 254, a missing, overlong or repeated value with 252. The last case passes the
    // argument check and fails later, with -2, which is 254 as a status.
    Check(kConnect, {
                        {{}, 0, usage},
                        {{"-u", "--help", "-x"}, 0, usage},
                        {{"-l", "de_deu"}, 0, "Verwendung: tarnix"},
                        {{"-x", "-h"}, 254, invalid},
                        {{m_long}, 254, invalid},
                        {{"-u", "-n", "10.0.0.5"}, 254, invalid},
                        {{"-n"}, 252, invalid},
                        {{"-n", m_long}, 252, invalid},
                        {{"-l"}, 252, invalid},
                        {{"-l", "de_deu", "-l", "EN_USA"}, 252, invalid},
                        {{"-N", "-i"}, 254, "An unexpected error has occurred (-2)."},
                    });
}

TEST_F(CommandLine, TarnixSpeaksTheLanguageOfItsUser)
{
    const std::pair<std::string, std::string> languages[] = {
        {"EN_gb", "en_usa"}, {"ar_EG", "ar_arb"}, {"zh_SG", "ch_chn"}, {"zh_HK.UTF-8", "ch_twn"}, {"cs_CZ", "cs_cze"},
        {"de_AT", "de_deu"}, {"el_GR", "el_grc"}, {"es_MX", "es_esp"}, {"fr_CA", "fr_fra"},       {"hu_HU", "hu_hun"},
        {"it_IT", "it_ita"}, {"ja_JP", "jp_jpn"}, {"ko_KR", "ko_kor"}, {"nl_BE", "nl_nld"},       {"pl_PL", "pl_pol"},
        {"pt_PT", "pt_bra"}, {"ro_RO", "ro_rom"}, {"ru_RU", "ru_rus"}, {"tr_TR", "tr_tur"},       {"zh", "en_usa"},
    };
    std::set<std::string> texts;
    for (const auto& [locale, tag] : languages) {
        std::string chosen, forced;
        EXPECT_EQ(Run(kUser, {"LANG=" + locale, kConnect}, &chosen), 0);
        // Forcing the language by its tag gives the reference text for the choice made from LANG.
        EXPECT_EQ(Run(kUser, {kConnect, "-l", tag}, &forced), 0);
        EXPECT_EQ(chosen, forced) << locale;
        // Finds names of texts that were not replaced, placeholders left over, and a backslash
        // followed by "n" that was never turned into a line break.
        EXPECT_THAT(chosen, Not(testing::ContainsRegex("Usage_|Scanner_|%|\\\\n|@n"))) << tag;
        texts.insert(chosen);
        Write("/tmp/usage", chosen);
        // iconv fails on malformed input, so status 0 means that the text is valid UTF-8.
        EXPECT_EQ(OsTestCommand({"iconv", "-f", "UTF-8", "-t", "UTF-16", "/tmp/usage"}).Wait(), 0) << tag;
    }
    // There are 20 locales but 19 texts, since "EN_gb" and "zh" both lead to en_usa.
    EXPECT_EQ(texts.size(), 19u);
}

// They are printf formats: another placeholder would crash the program in one language only.
TEST(Prompts, HaveTheSamePlaceholdersInEveryLanguage)
{
    constexpr int kEnglishColumn = 2;
    std::istringstream rows(OsTestSandbox::Read(SUITE_SOURCE_DIR "/apps/tarnix/prompts.tsv"));
    for (std::string row; std::getline(rows, row);) {
        std::istringstream cells(row);
        std::string english;
        int column = 0;
        for (std::string cell; std::getline(cells, cell, '\t'); ++column) {
            std::string placeholders;
            // Collects each '%' with the character after it: "%s of %d" gives "%s%d". Stepping by
            // two counts "%%" once. The order has to agree too, since printf takes its arguments
            // in sequence.
            for (size_t at = cell.find('%'); at != cell.npos; at = cell.find('%', at + 2))
                placeholders += cell.substr(at, 2);
            // Columns 0 to 2 are compared with themselves and so pass. What column 2 leaves here
            // is the measure for all later columns.
            if (column <= kEnglishColumn)
                english = placeholders;
            EXPECT_EQ(placeholders, english) << cell;
        }
    }
}
