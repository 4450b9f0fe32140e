// Looks up capabilities, their values and the texts shown for them, partly in the driver's own
// resource and partly in small forms built by hand. Open2 has to succeed before a search can find
// anything; the searches then return pointers to records, or nullptr when there is no match. Tests
// compare these pointers to show that different keys lead to the same record. Label texts depend
// on the language of the global locale, so labels are opened again after each change of it.
#define OS_UNIT "test"
// The driver's own names: how capabilities and their values are found, and what is shown for them.

#include <gtest/gtest.h>

#include <cstdlib>
#include <string>

#include "db/core/model/db_cdblookup.h"
#include "db/core/settings/db_cdblabel.h"
#include "os/config/os_services.h"
#include "os/core/text/os_coslocale.h"
#include "os/xml/os_cosresource.h"
#include "tests/support/common/installation.h"

namespace {

// Members are built before the constructor's body and destroyed after the destructor's, so the
// installation exists for the whole time in which the services run.
class Names : public testing::Test {
protected:
    Names() { OsServicesStart(nullptr, 0); }
    ~Names() override { OsServicesStop(); }

    OsTestInstallation m_installation;
};

TEST_F(Names, CapabilityIsFoundByIdAndBothKeywords)
{
    CDbLookup lookup;
    // The resource is named and no buffer given; the test of damaged forms does the reverse and
    // passes text and size instead.
    ASSERT_EQ(lookup.Open2(DB_API_DRIVER, OS_RESOURCE_LOCAL, nullptr, 0, false), 0);
    const struct {
        EDBID id;
        const char* lexicon;
        const char* driverlexicon;
    } cases[] = {
        {DB_ID_ADDBORDER, "addborder", "addborder"},
        {DB_ID_ECDO, "ecdo", "ecdoenum"},
        {DB_ID_SERIALNUMBER, "serialnumber", "serialnumber"},
        {DB_ID_METERPOWER, "meterpower", ""},  // not for host applications
        {DB_ID_DEVICEDLL, "", ""},
        {DB_ID_XRESOLUTION, "imageresolutionx", "imageresolutionx"},
    };
    for (const auto& wanted : cases) {
        DbLookup2* const record = lookup.FindEdbid(wanted.id);
        ASSERT_NE(record, nullptr) << wanted.id;
        EXPECT_STREQ(record->lexicon, wanted.lexicon);
        EXPECT_STREQ(record->driverlexicon, wanted.driverlexicon);
        // An empty keyword must find nothing, even though some records, such as that of
        // DB_ID_DEVICEDLL, hold an empty one; otherwise a search for "" would return an arbitrary
        // capability.
        EXPECT_EQ(lookup.FindLexicon(wanted.lexicon), *wanted.lexicon ? record : nullptr);
        EXPECT_EQ(lookup.FindDriverLexicon(wanted.driverlexicon), *wanted.driverlexicon ? record : nullptr);
    }
    EXPECT_EQ(lookup.FindEdbid(static_cast<EDBID>(157)), nullptr);
    // Keywords are compared with their case: "addborder" is found above, "AddBorder" is not.
    EXPECT_EQ(lookup.FindLexicon("AddBorder"), nullptr);
}

TEST_F(Names, ValueIsFoundByNumberPlaceAndKeyword)
{
    CDbLookup lookup;
    ASSERT_EQ(lookup.Open2(DB_API_DRIVER, OS_RESOURCE_LOCAL, nullptr, 0, false), 0);
    const DbLookup2* const halftones = lookup.FindEdbid(DB_ID_HALFTONES);
    ASSERT_NE(halftones, nullptr);
    // Several values share a keyword: the first one counts.
    EXPECT_EQ(lookup.FindLexiconEnum(halftones, "3levelscreen")->value, 4);
    // Goes by place, counted from 0, whereas FindDbEnum goes by number: place 0 holds the value 1.
    EXPECT_EQ(lookup.FindDbEnumIndex(halftones, 0)->value, 1);
    // Places run from 0 to enumcount - 1, so the count itself is already outside, as is -1.
    EXPECT_EQ(lookup.FindDbEnumIndex(halftones, halftones->enumcount), nullptr);
    EXPECT_EQ(lookup.FindDbEnumIndex(halftones, -1), nullptr);
    EXPECT_EQ(lookup.FindDbEnum(halftones, 4711), nullptr);
    // A caller may pass on the result of a failed FindEdbid unchecked: no record simply has no
    // values.
    EXPECT_EQ(lookup.FindDbEnum(nullptr, 1), nullptr);
}

// A scan history brings its own names, and may be damaged.
TEST_F(Names, DamagedFormIsRefused)
{
    const std::string record = "<a>DB_ID_X</a><b>1</b><c>x</c><k>1</k><l>y</l>";
    const std::string value = "<Z><l>DB_ID_X_ENUM_A</l><m>1</m><n>a</n></Z>";
    // The counts work as last places, not as numbers of entries: "000000" admits one record and
    // one value, and a second of either is refused. The bytes attribute is 0 although the form is
    // longer, and the good rows still pass.
    const auto root = [](const char* records, const char* enums, const std::string& content) {
        return std::string("<lookup bytes='000000' records='") + records + "' enums='" + enums + "'>" + content +
               "</lookup>";
    };
    const struct {
        const char* what;
        std::string text;
        int status;
    } cases[] = {
        {"good", root("000000", "000000", record + value), 0},
        {"behind a byte-order mark and blanks", "\xEF\xBB\xBF \r\n" + root("000000", "000000", record + value), 0},
        {"more records than stated", root("000000", "000000", record + record), 1},
        {"more values than stated", root("000000", "000000", record + value + value), 1},
        {"a value before the first record", root("000000", "000000", value), 1},
        {"a field before the first record", root("000000", "000000", "<b>1</b>" + record), 1},
        {"more records than there is room for", root("000200", "000000", record), 1},
        {"no counts", "<lookup><a>DB_ID_X</a></lookup>", 1},
        {"no form", "nothing of that kind", 1},
    };
    for (const auto& form : cases) {
        CDbLookup lookup;
        EXPECT_EQ(lookup.Open2(DB_API_DRIVER, nullptr, form.text.data(), form.text.size(), false), form.status) << form.what;
        // Searched after a refusal as well: a form that fails midway must not leave behind the
        // records read until then.
        DbLookup2* const found = lookup.FindLexicon("x");
        EXPECT_EQ(found != nullptr, form.status == 0) << form.what;
        if (found) {
            // The value's <m> is the number it is found by, and its <n> the keyword.
            EXPECT_STREQ(lookup.FindDbEnum(found, 1)->lexicon, "a");
        }
    }
}

TEST_F(Names, TextsComeInTheLanguageOrItsNearestRelative)
{
    const struct {
        const char* language;
        const char* text;
    } cases[] = {
        {"en_usa", "Brightness"}, {"de_deu", "Helligkeit"}, {"fr_can", "Luminosité"},
        {"ch_twn", "亮度"},       {"fi_fin", "Brightness"},
    };
    // One object serves all languages, so Open has to replace the texts of the language before. It
    // must come after SetLanguage, or the former language would be read again.
    CDbLabel labels;
    for (const auto& wanted : cases) {
        ASSERT_EQ(g_poslocale->SetLanguage(wanted.language), 0);
        labels.Open();
        ASSERT_NE(labels.Get("colorbrightness", -1), nullptr) << wanted.language;
        EXPECT_STREQ(labels.Get("colorbrightness", -1), wanted.text) << wanted.language;
    }
    EXPECT_EQ(labels.Get("nosuchlabel", -1), nullptr);
    // With an empty name the number selects a label by its place; the calls above give a name and
    // pass -1. A number far past the end yields nullptr.
    const std::string first = labels.Get("", 0);
    EXPECT_EQ(first, "about_copyright");
    EXPECT_EQ(labels.Get("", 1 << 20), nullptr) << "past the last one";
}

}  // namespace
