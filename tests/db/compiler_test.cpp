#define OS_UNIT "test"
// The compiler of the database's sources, through its entry point, on small sources of its own.

#include <gtest/gtest.h>

#include <filesystem>
#include <string>

#include "db/compiler/drv_dbcentry.h"
#include "tests/support/common/installation.h"

namespace {

// GoogleTest makes a new object for every test, so the constructor writes the sources afresh and
// nothing a test replaces reaches the next one.
class Compiler : public testing::Test {
protected:
    Compiler()
    {
        // Not valid C++ as a whole: lines stand outside any enum, tabs mix with blanks, and values
        // are decimal, hexadecimal or the name of another symbol. DB_ID_A_ENUM_Y gets its number
        // only through OS_LANGUAGE_SECOND, which is 7 in the other header.
        Write("db_def.h",
              "enum EDBID {\n    DB_ID_A = 1,\n\tDB_ID_B = 2,\n};\nenum EDBID_A {\n    DB_ID_A_ENUM_X = 1,\n"
              "    DB_ID_A_ENUM_Y = OS_LANGUAGE_SECOND,\n};\n"
              "    DB_BIN_SEARCH = 0,\n    DB_BIN_MACHINE = 1,\n    DB_BIN_BITONAL_FRONT = 2,\n    DB_BIN_COLOR_REAR = 5,\n"
              "    DB_BIN_LAST\n    DB_ACCESS_NONE = 0,\n    DB_ACCESS_RW = 4,\n    DB_DATATYPE_LONG = 1,\n"
              "    DB_DEVICEDATA_STAMP = 0x40,\n    DB_GROUP_G = 0x2000000,\n");
        Write("os_coslocale.h", "    OS_LANGUAGE_FIRST = 1,\n    OS_LANGUAGE_SECOND = 7,\n");
        Write("lookup.dez", "<lookup_dez></lookup_dez>");
        Write("labels.dez", "<labels></labels>");
        Write("database.dez", "<db></db>");
    }

    std::string Path(const std::string& name) const { return m_installation.Opt("/" + name); }
    void Write(const std::string& name, const std::string& text) { OsTestInstallation::Write(Path(name), text); }
    std::string Read(const std::string& name) const { return OsTestInstallation::Read(Path(name)); }
    bool Compile(const std::string& target = "product")
    {
        const std::string folder = m_installation.Opt();
        const std::string task = "<task><source>" + folder + "</source><destination>" + folder + "</destination><target>" +
                                 target + "</target></task>";
        // The whole answer is compared, so anything but the plain success document counts as
        // failure.
        return std::string(DezEntry(task.c_str())) == "<status>success</status>";
    }

    OsTestInstallation m_installation;
};

TEST_F(Compiler, DatabaseFormHoldsTheNumbersOfTheSymbols)
{
    Write("database.dez",
          "<db><header>\n\t<id>x</id>\n</header>"
          "<enum id='DB_ID_A' type='DB_DATATYPE_LONG' device='DB_DEVICEDATA_STAMP'>"
          "<bin id='DB_BIN_MACHINE'><access>DB_ACCESS_RW</access><default>DB_ID_A_ENUM_Y</default>"
          "<defaultenum>DB_ID_A_ENUM_X</defaultenum><defaultenum>DB_ID_A_ENUM_Y</defaultenum>"
          "<currentenum>DB_ID_A_ENUM_Y</currentenum></bin>"
          "<bin id='DB_BIN_BITONAL_FRONT'><access>DB_ACCESS_NONE</access></bin></enum>"
          "<range id='DB_ID_B' type='DB_DATATYPE_LONG'><bin id='DB_BIN_COLOR_REAR'><access>DB_ACCESS_RW</access>"
          "<default>0</default><min>-10</min><max>200</max><step>1</step></bin></range></db>");
    ASSERT_TRUE(Compile());
    const std::string form = Read("database.brant");
    // Symbols become hexadecimal numbers: -10 turns into fffffff6, its 32-bit two's complement,
    // and 200 into c8. DB_ID_A_ENUM_Y arrives as 7. The range names no device and gets 0 in <c>,
    // where the enum has 40. The bin with DB_ACCESS_NONE leaves no element at all.
    EXPECT_EQ(form,
              "<db bytes='0000f3' records='000001' enums='000002'><H>\n\t<id>x</id>\n</H>"
              "<E><a>1</a><b>1</b><c>40</c><M><d>4</d><e>7</e><f>1</f><f>7</f><f>7</f></M></E>"
              "<R><a>2</a><b>1</b><c>0</c><CR><d>4</d><e>0</e><f>fffffff6</f><g>c8</g><h>1</h></CR></R></db>");
    // The bytes attribute states the length of the whole form, its own digits included: f3 is 243.
    EXPECT_EQ(form.size(), 0xf3u);
}

TEST_F(Compiler, IncludesGiveWhatTheSourceLacks)
{
    // The attribute goes directly behind "<item", so the caller supplies the leading blank.
    const auto item = [](const char* key, const char* text, const char* attribute = "") {
        return std::string("<item") + attribute + "><label>" + key + "</label><en_usa>" + text + "</en_usa></item>";
    };
    // The including file wins over what it includes: its "a" replaces "A" of one.dez, so case
    // doesn't matter in keys, and remove='yes' keeps the included "gone" out. For "b" the later
    // include, two.dez, wins over one.dez.
    Write("labels.dez",
          "<labels include='one.dez,two.dez'>" + item("a", "main@nline") + item("gone", "-", " remove='yes'") + "</labels>");
    Write("one.dez", "<labels>" + item("A", "one") + item("b", "one") + item("gone", "one") + "</labels>");
    Write("two.dez", "<labels>" + item("b", "<![CDATA[a<b]]>") + "</labels>");
    ASSERT_TRUE(Compile());
    const std::string form = Read("labels.brant");
    EXPECT_NE(form.find("records='000003'"), std::string::npos) << form;
    // "@n" has become a line break, while the CDATA section passes unchanged. The closing tag
    // belongs to the expected text, so nothing may follow "b".
    EXPECT_NE(form.find("<a>a</a><c>main\nline</c><a>b</a><c><![CDATA[a<b]]></c></labels>"), std::string::npos) << form;
}

TEST_F(Compiler, BadSourceFailsTheBuild)
{
    // Left open before the end of the item, so that a row can close it at once or add values
    // first.
    const std::string lookup =
        "<lookup_dez><item><db><id>DB_ID_A</id></db><lx><id></id></lx><tw><grp>DB_GROUP_G</grp><lx>a</lx></tw>";
    const struct {
        const char* file;
        std::string text;
        bool good;
    } cases[] = {
        {"lookup.dez", lookup + "</item></lookup_dez>", true},
        {"lookup.dez", lookup + "<en><db>DB_ID_A_ENUM_X</db><lx>x</lx><db>DB_ID_A_ENUM_Y</db></en></item></lookup_dez>",
         false},
        {"lookup.dez", "<lookup_dez><item><db><id>DB_ID_A</id></db></item></lookup_dez>", false},
        {"lookup.dez", "<lookup_dez><item><db><id></id></db></item></lookup_dez>", false},
        {"labels.dez", "<labels><item><label>a</label><ar_arb>x</ar_arb><en_usa>x</en_usa></item></labels>", false},
        {"labels.dez", "<labels include='labels.dez'></labels>", false},
        {"labels.dez", "<labels include='missing.dez'></labels>", false},
        {"database.dez", "<db><enum type='DB_DATATYPE_LONG'></enum></db>", false},
        {"database.dez", "<db><enum>", false},
    };
    for (const auto& source : cases) {
        const std::string former = Read(source.file);
        Write(source.file, source.text);
        // The first row succeeds, which shows that the next one fails because its second value has
        // no <lx>, not because of the common beginning.
        EXPECT_EQ(Compile(), source.good) << source.text;
        // Puts the good source back; otherwise one bad file would fail all rows after it.
        Write(source.file, former);
    }
    // Two files that include each other.
    Write("ring.dez", "<labels include='labels.dez'></labels>");
    // Here no file names itself, so a check of direct self-inclusion, enough for the row above,
    // would go round in circles.
    Write("labels.dez", "<labels include='ring.dez'></labels>");
    EXPECT_FALSE(Compile());
}

TEST_F(Compiler, TargetDecidesWhatIsCompiled)
{
    EXPECT_TRUE(Compile("component"));
    // Holds only as long as no product build ran earlier in this test, since that would have left
    // the file behind.
    EXPECT_FALSE(std::filesystem::exists(Path("database.brant")));
    EXPECT_TRUE(std::filesystem::exists(Path("lookup.brant")));
    EXPECT_FALSE(Compile("anything"));
    // Without this source the component build fails, but the product build still succeeds.
    std::filesystem::remove(Path("lookup.dez"));
    EXPECT_FALSE(Compile("component"));
    EXPECT_TRUE(Compile());  // the driver has names of its own
    EXPECT_STREQ(DezEntry(nullptr), "<status>fail</status>");
}

}  // namespace
