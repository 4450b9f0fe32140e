/*
 * Applies changes written as short texts to a scanner's settings database and compares what stands
 * there afterwards with expectations written the same way. Each rule gets a database of its own;
 * its changes run in order, so a later one sees what the earlier ones left, and its expectations
 * are read after the last change. A text is split at its marker character, the part in front is
 * resolved to a datum, and values are translated between keywords and numbers through the lookup
 * tables of the database. An expectation is checked by building the same text from the live datum
 * and comparing the two as strings.
 */
#include "tests/items/support/rules.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <cstring>
#include <regex>
#include <sstream>

#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "os/core/os_table.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// These words are compared letter by letter with what an expectation has after "@", so changing
// one here breaks each rule that uses it.
constexpr OsRow<EDBACCESS, const char*> kAccessNames[] = {
    {DB_ACCESS_UNDEFINED, "undefined"}, {DB_ACCESS_DISABLED, "disabled"},   {DB_ACCESS_HIDDEN, "hidden"},
    {DB_ACCESS_READONLY, "readonly"},   {DB_ACCESS_READWRITE, "readwrite"}, {DB_ACCESS_DISABLEDRW, "disabledrw"},
    {DB_ACCESS_HIDDENRW, "hiddenrw"},   {DB_ACCESS_HIDDENRO, "hiddenro"},   {DB_ACCESS_ENABLED, "enabled"},
};

const DbLookup2* FindLookup(CDatabase* database, const std::string& name)
{
    // A name that begins with a capital skips the keywords and goes straight to the symbols. A
    // keyword that isn't found falls through to the same search.
    if (const DbLookup2* const lookup = isupper(name[0]) ? nullptr : database->LookupLexicon(name.c_str()))
        return lookup;
    // A linear search by symbol: "FRAMEWIDTH" matches the entry whose symbol is
    // "DB_ID_FRAMEWIDTH". Ids without a lookup entry are passed over.
    for (int id = 1; id < kDbLastId; ++id)
        if (const DbLookup2* const lookup = database->LookupEdbid(static_cast<EDBID>(id));
            lookup && "DB_ID_" + name == lookup->symbol)
            return lookup;
    return nullptr;
}

std::string ValueText(CDatabase* database, CDbDatum* datum, int value)
{
    // Only enumerations have keywords for their values; numbers of other containers are written as
    // they are.
    const DbLookup2Enum* const entry = datum->GetContainerType() == DB_CONTAINERTYPE_ENUM
                                           ? database->LookupDbEnum(database->LookupGet(datum), value)
                                           : nullptr;
    // An entry with an empty keyword is written as its number too, so a value can't vanish from
    // the text.
    return entry && entry->lexicon[0] ? entry->lexicon : std::to_string(value);
}

std::string Current(CDatabase* database, CDbDatum* datum)
{
    return datum->GetDataType() == DB_DATATYPE_STRING ? datum->GetCurrentString()
                                                      : ValueText(database, datum, datum->GetCurrentLong());
}

EDBSTS SetValue(CDatabase* database, CDbDatum* datum, const std::string& value)
{
    if (datum->GetDataType() == DB_DATATYPE_STRING)
        return database->SetCurrentString(datum, value.c_str());
    // The keyword is tried first and the number second, so "600" reaches atoi only if no value of
    // this setting has that keyword.
    const DbLookup2Enum* const entry = database->LookupLexiconEnum(database->LookupGet(datum), value.c_str());
    return database->SetCurrentLong(datum, entry ? entry->value : atoi(value.c_str()), false);
}

void Choose(CDatabase* database, CDbDatum* datum, const std::string& values)
{
    // The old list has to go first, so that afterwards only the words given here are chosen, in
    // their order.
    database->EnumDeleteAllItems(datum);
    std::istringstream words(values);
    for (std::string word; words >> word;) {
        const DbLookup2Enum* const entry = database->LookupLexiconEnum(database->LookupGet(datum), word.c_str());
        // A failed assertion leaves this function at once, with the words before it already added;
        // the caller carries on.
        ASSERT_TRUE(entry) << word;
        EXPECT_EQ(database->EnumAddItem(datum, entry->value), DB_STS_SUCCESS) << word;
    }
    // The first of the chosen values also becomes the current one.
    EXPECT_EQ(database->SetCurrentLong(datum, database->EnumGetCurrentItem(datum, 0), false), DB_STS_SUCCESS) << values;
}

}  // namespace

CDbDatum* OsTestFindSetting(CDatabase* database, const std::string& name)
{
    static constexpr const char* kImages[] = {"frontbitonal", "rearbitonal", "frontcolor", "rearcolor"};
    const size_t dot = name.find('.');
    const std::string image = dot == std::string::npos ? "" : name.substr(0, dot);
    // Without a dot, npos + 1 wraps round to 0 and the whole text is taken as the name.
    const DbLookup2* const lookup = FindLookup(database, name.substr(dot + 1));
    if (lookup) {
        const int id = static_cast<int>(lookup->id);
        for (int bin = DB_BIN_BITONAL_FRONT; bin < DB_BIN_LAST; ++bin) {
            // The names are indexed by the distance from DB_BIN_BITONAL_FRONT, so kImages must
            // keep the order of the bins.
            const std::string camera = kImages[bin - DB_BIN_BITONAL_FRONT];
            if (image == camera)
                return CDbDatum::DbDatumFind(0, id, bin);
            // The number after the underscore is the window: for "rearcolor_02" the text behind
            // "rearcolor_" is "02", which gives 2.
            if (image.starts_with(camera + "_"))
                return CDbDatum::DbDatumFind(atoi(image.c_str() + camera.size() + 1), id, bin);
        }
        // A setting of the whole machine wins; only if there is none is the bin of the current
        // window searched. An image that isn't known skips this and ends in the failure below.
        if (image.empty()) {
            CDbDatum* const machine = CDbDatum::DbDatumFind(0, id, DB_BIN_MACHINE);
            return machine ? machine : database->FindInWindowBin(database->GetWindowBin(), static_cast<EDBID>(id));
        }
    }
    ADD_FAILURE() << "no setting is called " << name;
    return nullptr;
}

void OsTestChange(CDatabase* database, const std::string& change)
{
    if (change[0] == '#') {
        // The sign tells setting from clearing: "#-9" gives -9, and state 9 is cleared.
        const int state = atoi(change.c_str() + 1);
        state < 0 ? database->ClearDbState(static_cast<EDBSTATE>(-state))
                  : database->SetDbState(static_cast<EDBSTATE>(state));
        return;
    }
    if (change[0] == '~') {
        EXPECT_EQ(database->ResetCurrent(OsTestFindSetting(database, change.substr(1))), DB_STS_SUCCESS) << change;
        return;
    }
    // Without a marker the position is the end of the text, where reading a std::string yields a
    // zero character and not an error.
    const size_t mark = std::min(change.find_first_of("=!{"), change.size());
    CDbDatum* const datum = OsTestFindSetting(database, change.substr(0, mark));
    if (!datum)
        return;
    if (change[mark] == '{') {
        // Two characters less than what is left, for both braces: in "barcodetype{upca ean8}" the
        // mark is 11 and the size 22, so 9 characters remain, "upca ean8".
        Choose(database, datum, change.substr(mark + 1, change.size() - mark - 2));
        return;
    }
    const EDBSTS status = SetValue(database, datum, change.substr(std::min(mark + 1, change.size())));
    // One comparison covers both kinds: "=" wants success, and "!" wants any status but success.
    EXPECT_EQ(status == DB_STS_SUCCESS, change[mark] == '=')
        << change << ": " << status << " at access " << datum->GetAccess();
}

void OsTestExpect(CDatabase* database, const std::string& expectation)
{
    if (expectation[0] == '>') {
        const bool sent = expectation[1] != '!';
        const std::string argument = expectation.substr(sent ? 1 : 2);
        // The line break in front lets the first argument be found like the others, at the
        // beginning of a line, and keeps a name from matching the end of a longer one.
        const std::string all = "\n" + OsTestSentSettings(database);
        // A bare name is searched with "=" behind it, so any value will do. With a value the line
        // must end there: "papersource=adf" doesn't match a longer value that begins alike.
        const bool found =
            all.find("\n" + argument + (argument.find('=') == std::string::npos ? "=" : "\n")) != std::string::npos;
        EXPECT_EQ(found, sent) << argument << " in" << all;
        return;
    }
    const size_t mark = std::min(expectation.find_first_of("=@{["), expectation.size());
    CDbDatum* const datum = OsTestFindSetting(database, expectation.substr(0, mark));
    if (!datum)
        return;
    // The found text starts with the name as written, so a failed comparison prints two complete
    // expectations side by side.
    std::string found = expectation.substr(0, mark);
    switch (expectation[mark]) {
    case '=': found += "=" + Current(database, datum); break;
    case '@': found += std::string("@") + OsValueOf(kAccessNames, datum->GetAccess(), "?"); break;
    case '{':
        for (int i = 0; i < database->EnumGetCurrentItemCount(datum); ++i)
            found += (i == 0 ? "{" : " ") + ValueText(database, datum, database->EnumGetCurrentItem(datum, i));
        // If the size is still that of the name, the loop has added nothing and the empty list is
        // written as "{}".
        found += found.size() == mark ? "{}" : "}";
        break;
    case '[':
        found += "[" + std::to_string(database->RangeGetCurrentMin(datum)) + ".." +
                 std::to_string(database->RangeGetCurrentMax(datum)) + "]";
        break;
    default: ADD_FAILURE() << "not an expectation: " << expectation;
    }
    EXPECT_EQ(found, expectation);
}

std::string OsTestSentSettings(CDatabase* database)
{
    std::string tasks;
    // Neither callback captures anything; the string to collect in travels through the user
    // pointer, and the commands are read from the shared task buffer at each call.
    const auto keep = [](void* user) -> EOSSTS {
        *static_cast<std::string*>(user) += CDbDatum::ms_pdatumcommon->makexml->task->GetTaskBuffer();
        return OS_STS_SUCCESS;
    };
    const auto drop = [](void*) -> EOSSTS { return OS_STS_SUCCESS; };  // image processing gets the same
    EXPECT_EQ(database->MakeXmlAll(drop, keep, &tasks), DB_STS_SUCCESS);
    // Only innermost elements match, since the value may hold no "<", and the closing tag must
    // repeat the opening one. "<duplex>true</duplex>" and the same with CDATA both become
    // "duplex=true". A value with "]" or a line break isn't listed.
    static const std::regex kArgument(R"(<(\w+)>(?:<!\[CDATA\[)?([^<\]\n]*)(?:\]\]>)?</\1>)");
    std::string arguments;
    for (std::sregex_iterator at(tasks.begin(), tasks.end(), kArgument), end; at != end; ++at)
        arguments += (*at)[1].str() + "=" + (*at)[2].str() + "\n";
    return arguments;
}

void OsTestRules(const std::vector<OsTestRule>& rules, const std::function<void(CDatabase*)>& prepare)
{
    // The services are declared after the installation, so they are destroyed before it.
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    for (const OsTestRule& rule : rules) {
        // Adds the rule's description to each failure below, which otherwise would point only into
        // the shared functions.
        SCOPED_TRACE(rule.what);
        OsTestDatabase database(rule.scanner, nullptr, prepare);
        for (const char* const change : rule.changes)
            OsTestChange(database.Get(), change);
        for (const char* const expectation : rule.expected)
            OsTestExpect(database.Get(), expectation);
    }
}
