// Hands replies, as a scanner module would send them, to CDispatch and checks what they leave in
// the database or in a DeviceLog. Reply wraps the reports into a task document, and Read passes it
// to Process and returns the resulting status code, 0 for success. The context decides where the
// values go: a database by default, a log record when its address is given. Templates have to be
// set up before the first reply. Database and dispatcher last for a whole test, so what one reply
// stores is still there for the next, and several tests rely on that.
#define OS_UNIT "test"
// What a scanner module's replies change in the capability database and in a log's record.

#include <gtest/gtest.h>

#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_simulate.h"
#include "db/core/model/db_cdbversion.h"
#include "dev/data/dev_devicelog.h"
#include "dev/module/replies/dp_cdispatch.h"
#include "os/core/os_habits.h"
#include "tests/support/driver/database.h"

namespace {

// The reports go in as they are, without escaping, so the caller has to supply well-formed
// elements.
std::string Reply(const std::string& reports)
{
    return "<task bytes='00000000000000000000' id='00000000000000000001' reply='00000000000000000001'>\n" + reports +
           "</task>\n";
}

std::string Status(const std::string& word)
{
    return "<reportstatus><status>" + word + "</status></reportstatus>";
}

class Replies : public testing::Test {
protected:
    // GoogleTest calls this before the test's body and skips that body if an ASSERT fails here, so
    // no reply is processed without its templates.
    void SetUp() override
    {
        ASSERT_EQ(m_dispatch.SetupDispatchTemplate(), 0);
        ASSERT_EQ(m_dispatch.SetupDispatchOutput(), 0);
    }

    int Read(const std::string& reports, const DpContext& context)
    {
        // Replies are handed over as those of the feeder unit, which is why the tests look for ADF
        // versions and settings.
        return m_dispatch.Process(Reply(reports).c_str(), context, false, DB_ID_FIRMWARE_ENUM_ADF);
    }
    int Read(const std::string& reports) { return Read(reports, m_database.Get()); }
    std::string Config(const char* key, EDBCONFIGTARGET target = DB_CONFIGTARGET_MODEL)
    {
        // A text of its own for a missing key tells it apart from a key with an empty value.
        return m_database->ConfigExists(key, target) ? m_database->ConfigGetString(key, target) : "(none)";
    }

    OsTestInstallation m_installation;
    OsTestDriverServices m_services;
    OsTestDatabase m_database{"everything"};
    CDispatch m_dispatch;
};

TEST_F(Replies, StatusWordDecides)
{
    // An unknown, empty or overlong word gives 1, and so does "Success", as case counts. Of two
    // status reports the last one decides: "busy" gives 2 after "paperjam", and a status report
    // without a word goes back to 0. Unknown elements are passed over. The last row depends on its
    // place: the reply before it gave 5, which must not linger.
    const struct {
        std::string reports;
        int code;
    } cases[] = {
        {Status("success"), 0},
        {Status("notowner"), 25},
        {Status("Success"), 1},
        {Status(""), 1},
        {Status(std::string(40, 'x')), 1},
        {Status("paperjam") + Status("busy"), 2},
        {Status("paperjam") + "<reportstatus><origin>x</origin></reportstatus>", 0},
        {"<unheard><of>1</of></unheard>" + Status("coveropen"), 5},
        {"<reportcommands><command>x</command></reportcommands>", 0},  // not the status of the reply before
    };
    for (const auto& wanted : cases)
        EXPECT_EQ(Read(wanted.reports), wanted.code) << wanted.reports;
    // No document and one that breaks off are both reported as failure, with the same code as an
    // unknown word.
    EXPECT_EQ(m_dispatch.Process(nullptr, m_database.Get(), false, DB_ID_FIRMWARE_ENUM_ADF), 1);
    EXPECT_EQ(m_dispatch.Process("<task", m_database.Get(), false, DB_ID_FIRMWARE_ENUM_ADF), 1);
    EXPECT_EQ(m_dispatch.ProcessOutput(Reply(Status("endofoutput")).c_str(), nullptr), 11);
}

TEST_F(Replies, SerialNumberIsFitForAPath)
{
    // The text is kept up to the first character that isn't fit, so "AB12 34" becomes "AB12". If
    // nothing is left, eight zeros take its place instead of the number reported before, as "
    // AB12" shows right after a good one.
    const struct {
        const char* reported;
        const char* kept;
    } cases[] = {
        {"AB12-3_x", "AB12-3_x"}, {"AB12 34", "AB12"}, {" AB12", "00000000"}, {"../../x", "00000000"}, {"", "00000000"}};
    for (const auto& wanted : cases) {
        Read("<reportconfig><serialnumber>" + std::string(wanted.reported) + "</serialnumber></reportconfig>");
        EXPECT_EQ(Config("serialnumber"), wanted.kept);
    }
}

TEST_F(Replies, VersionsComeInBothForms)
{
    const struct {
        const char* reported;
        const char* kept;
    } cases[] = {{"1020304", "1.2.3.4"}, {"1020300", "1.2.3"}, {"1020000", "1.2"},
                 {"1020004", "1.2.0.4"}, {"2000000", "2.0"},   {"5.1.2", "5.1.2"}};
    for (const auto& wanted : cases) {
        Read("<reportversion><versionnumber>" + std::string(wanted.reported) + "</versionnumber></reportversion>");
        // A single element sets both the version number and the firmware version.
        EXPECT_STREQ(m_database->GetDbVersion()->GetVersionNumberAdf(), wanted.kept);
        EXPECT_STREQ(m_database->GetDbVersion()->GetVersionFirmwareAdf(), wanted.kept);
    }
}

TEST_F(Replies, SettingsTakeTheWordsOfTheirElement)
{
    // Words must match as a whole and in their case: "TRUE" and "spec" change nothing. A number is
    // read up to the blank, so "30 minutes" gives 30. A word that isn't known leaves the setting
    // alone, and the reply still succeeds.
    const struct {
        const char* element;
        const char* content;
        EDBID id;
        int before;
        int after;
    } cases[] = {
        {"adfautostart", "true", DB_ID_TRANSPORTAUTOSTART, 1, 2},
        {"adfautostart", "TRUE", DB_ID_TRANSPORTAUTOSTART, 1, 1},
        {"adfhandling", "spec", DB_ID_FEEDERMODE, 1, 1},
        {"adfhandling", "special", DB_ID_FEEDERMODE, 1, 2},
        {"paperdetected", "true", DB_ID_FEEDERLOADED, 1, 2},
        {"papersource", "adfflatbed", DB_ID_PAPERSOURCE, 2, 2},  // no word of a report
        {"lowpowermodetimeout", "30 minutes", DB_ID_ENERGYSTAR, 15, 30},
        {"meterpower", "4711", DB_ID_METERPOWER, 0, 4711},
        {"printerenabled", "true", DB_ID_PRINTERENABLED, 1, 1},
    };
    m_database->ForceCurrentLongFromId(DB_ID_ADFTIMEOUTENABLED, kDbTrue);  // else its response can't change
    for (const auto& wanted : cases) {
        // Each row starts from its own value, so that "unchanged" is told apart from what an
        // earlier row left there.
        m_database->ForceCurrentLongFromId(wanted.id, wanted.before);
        EXPECT_EQ(Read("<reportconfig><" + std::string(wanted.element) + ">" + wanted.content + "</" + wanted.element +
                       "></reportconfig>"),
                  0);
        EXPECT_EQ(m_database->GetCurrentLongFromId(wanted.id), wanted.after) << wanted.element << " " << wanted.content;
    }
}

// A value from the scanner isn't sent back, and the exchange around the reply goes on being one.
TEST_F(Replies, MetersAreStoredWithinAnExchange)
{
    // Static, because a callback without captures can reach it; only such a lambda converts to a
    // plain function pointer.
    static bool exchanging;
    m_database->RegisterCallback(
        DB_CALLBACK_SETSTRING, DB_ID_METERFIRSTSCAN, DB_BIN_MACHINE,
        [](DbCallbackBlock* block) {
            // Notes the state at the very moment of storing, as it may be different again when
            // Read returns.
            exchanging = block->database->TestDbState(DB_STATE_DEVICEEXCHANGE) != 0;
            return OS_STS_SUCCESS;
        },
        nullptr);
    std::string date = "2025/07/21 08:00:00.000";
    for (const bool around : {false, true}) {
        exchanging = false;
        // '1' + false is '1' and '1' + true is '2', so the two rounds store different dates and
        // the second is a real change.
        date.back() = static_cast<char>('1' + around);
        if (around)
            m_database->SetDbState(DB_STATE_DEVICEEXCHANGE);
        Read("<reportmeter><meterfirstscan>" + date + "</meterfirstscan></reportmeter>");
        EXPECT_TRUE(exchanging);
        // The state must be as it was before the reply: cleared if the reply set it itself, still
        // set if the caller had.
        EXPECT_EQ(m_database->TestDbState(DB_STATE_DEVICEEXCHANGE) != 0, around);
    }
    // One digit more than the form allows; the date stored before has to stay.
    Read("<reportmeter><meterfirstscan>" + date + "0</meterfirstscan></reportmeter>");
    EXPECT_EQ(m_database->GetCurrentStringNoCallback(DB_ID_METERFIRSTSCAN), date);
}

TEST_F(Replies, CartridgesBecomeTheItems)
{
    // Sends a reply and returns the capability's items as text, such as "4 3 ".
    const auto read = [this](const std::string& printers) {
        EXPECT_EQ(Read("<reportcartridgedetected>" + printers + "</reportcartridgedetected>"), 0);
        std::string items;
        CDbDatum* const datum = m_database->Find(DB_ID_CARTRIDGEDETECTED);
        for (int i = 0; i < m_database->EnumGetItemCount(datum); ++i)
            items += std::to_string(m_database->EnumGetItem(datum, i)) + " ";
        return items;
    };
    EXPECT_EQ(read("<printer><value>preimagefront</value></printer><printer><value>postimagerear</value></printer>"),
              "4 3 ");
    // The items are replaced, not added to: a report without printers leaves just the value 1.
    EXPECT_EQ(read(""), "1 ");
    // An unknown printer fails the reply, unlike the unknown words of a setting, which are
    // ignored.
    EXPECT_EQ(Read("<reportcartridgedetected><printer><value>elsewhere</value></printer></reportcartridgedetected>"), 1);
}

TEST_F(Replies, TheImageProcessingHearsOfTheSetup)
{
    ASSERT_EQ(m_database->SetCurrentLongFromId(DB_ID_FIRMWARE, DB_ID_FIRMWARE_ENUM_ADF, false), 0);
    const std::string setup = "<skipimageprocessing>TRUE</skipimageprocessing><other>1</other>";
    EXPECT_EQ(Read("<reportsetupend>" + setup + "</reportsetupend>"), 0);
    // The content is passed on literally, including an element that has no meaning here.
    EXPECT_EQ(m_database->GetData(false), setup);
    EXPECT_TRUE(m_database->ConfigExists("skipimageprocessing", DB_CONFIGTARGET_ADF));
}

TEST_F(Replies, LogRecordCollectsItsFiles)
{
    DeviceLog log = {};
    // Reports files f0, f1 and so on, with sizes 1, 2 and so on up to the count.
    const auto files = [](int count) {
        std::string reports = "<reportlog><logtype>trace</logtype>";
        for (int i = 0; i < count; ++i)
            reports += "<datafile><filename>f" + std::to_string(i) + "</filename><datasize>" + std::to_string(i + 1) +
                       "</datasize></datafile>";
        return reports + "</reportlog>";
    };
    EXPECT_EQ(Read(files(1), &log), 0);
    // A single file fits into the record's own filename field, so no block for further names is
    // allocated.
    EXPECT_EQ(log.names, nullptr);
    EXPECT_EQ(Read(files(3), &log), 0);
    EXPECT_STREQ(log.logtype, "trace");
    EXPECT_STREQ(log.filename, "f0");
    // The size of the last file, not the sum, which would be 6.
    EXPECT_EQ(log.datasize, 3);
    // Names after the first lie in one block, and nameoffsets says where each begins: entry 0
    // belongs to f1, entry 1 to f2, and -1 ends the list.
    EXPECT_STREQ(log.names + log.nameoffsets[0], "f1");
    EXPECT_STREQ(log.names + log.nameoffsets[1], "f2");
    EXPECT_EQ(log.nameoffsets[2], -1);
    EXPECT_EQ(Read(files(257), &log), 0);
    EXPECT_EQ(Read(files(258), &log), 1);  // one more than the record has room for
    EXPECT_EQ(Read("<reportconfig><adfautostart>true</adfautostart></reportconfig>", &log), 0);  // not for a log
    EXPECT_EQ(Read(files(2)), 0);
    // The block belongs to whoever holds the record. It is freed once, after the last reply that
    // could still use it.
    OsFree(log.names);
}

TEST_F(Replies, DiagnosticResultIsTheCapabilitysValue)
{
    const auto read = [this](const std::string& type, const std::string& value) {
        return Read("<reportdiagnostic><diagnostictype>" + type + "</diagnostictype><diagnosticvalue>" + value +
                    "</diagnosticvalue></reportdiagnostic>");
    };
    // Starts at 1, so that the 2 below can only come from the word "on".
    ASSERT_EQ(m_database->ForceCurrentLongFromId(DB_ID_DIAGCOOLINGFAN, 1), 0);
    EXPECT_EQ(read("diagcoolingfan", "on"), 0);
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_DIAGCOOLINGFAN), 2);
    // A known capability with an unknown word fails in the same way as an unknown capability.
    EXPECT_EQ(read("diagcoolingfan", "sideways"), 1);
    EXPECT_EQ(read("diagunheardof", "on"), 1);
    // The end time needs neither type nor value and goes to the configuration.
    EXPECT_EQ(Read("<reportdiagnostic><diagendtime>2001</diagendtime></reportdiagnostic>"), 0);
    EXPECT_EQ(m_database->ConfigGetNumber("diagendtime", DB_CONFIGTARGET_MODEL), 2001);
}

TEST_F(Replies, SimulationsAreListedUpToTheirRoom)
{
    std::string models;
    for (int i = 0; i < 40; ++i)
        models += "<simmodel>M" + std::to_string(i) + "</simmodel>";
    // The list of models gets no entry for "x1", so M0 comes first. 40 models are more than it
    // holds, and the surplus is dropped without failing the reply.
    EXPECT_EQ(Read("<reportinterfaceopen><simulate><simflatbed>X1</simflatbed><simmodel>x1</simmodel>" + models +
                   "<simflag><id>a</id><value>1</value></simflag></simulate></reportinterfaceopen>"),
              0);
    const DbSimulate& simulate = *m_database->GetSimulate(true);
    EXPECT_STREQ(simulate.flatbed[0], "X1");
    EXPECT_STREQ(simulate.model[0], "M0");
    EXPECT_STREQ(simulate.model[31], "M31");
    EXPECT_STREQ(simulate.flatbedintegrated, "");
    // The flag stands behind the surplus models, so reading has to go on after the list is full.
    EXPECT_STREQ(simulate.flag[0].id, "a");
}

}  // namespace
