// Checks two texts that pass between driver and front end or scanner: the inquiry report that
// CDevImpl writes from the database, and the list of dropout colours that ParseEcdo reads from a
// scanner's reply. Report() builds a database for a named scanner, overrides some of its strings,
// has the report made and returns it without line breaks and tabs, so that the tests can search
// for whole elements. The colour test needs no database and compares both result lists as one line
// of text each.
#define OS_UNIT "test"
// What the front end is told about a scanner, and which dropout colours it can choose.

#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "dev/dev_cdevimpl.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/support/driver/database.h"

namespace {

class Inquiry : public testing::Test {
protected:
    // The report on a scanner, without the blanks between its elements.
    std::string Report(const std::string& scanner, const std::vector<std::pair<const char*, const char*>>& strings = {})
    {
        OsTestDatabase database(scanner);
        // The overrides go in before the device writes its report, since the report is made from
        // the database.
        for (const auto& [key, value] : strings)
            database->ConfigSetString(key, value, DB_CONFIGTARGET_MODEL);
        CDevImpl device(database.Get(), nullptr, nullptr, nullptr, nullptr, nullptr);
        // CreateReportInquiry writes into this task, so it has to exist first; 65536 is the size
        // given for it.
        device.m_pod->inquirytask = OsNew<COsXmlTask>(nullptr, 65536u);
        device.CreateReportInquiry();
        EXPECT_FALSE(device.m_pod->inquirytask->IsError(false));

        const std::string text = device.GetReportInquiry();
        COsXml xml;
        // Parsed only to prove that the report is well-formed XML; the text itself is what gets
        // searched.
        EXPECT_EQ(xml.DocumentLoad(text.c_str()), 0);
        std::string report;
        // Spaces stay, because they can belong to a value such as "Demo 1000".
        for (const char c : text)
            if (c != '\n' && c != '\t')
                report += c;
        return report;
    }

    OsTestInstallation m_installation;
    OsTestDriverServices m_services;
};

TEST_F(Inquiry, ReportsWhatTheScannerHas)
{
    const std::string report = Report("feeder", {{"model_adf", "Demo 1000"}, {"serialnumber", "4711"}});
    // Single parts are looked for instead of comparing the whole report, so an added element
    // breaks nothing here. The model, set as model_adf, appears under the plain id model.
    for (const char* const part : {
             "<string><id>model</id><value><![CDATA[Demo 1000]]></value></string>",
             "<string><id>serialnumber</id><value>4711</value></string>",
             "<enum><id>cameratype</id><value>front</value><value>rear</value></enum>",
             "<enum><id>imageformat</id><value>bw</value><value>gray_8</value><value>rgb_24</value></enum>",
             "<range><id>barcodecount</id><rangemin>1</rangemin><rangemax>10</rangemax></range>",
             "<range><id>sheetwidth</id><rangemin>3000</rangemin><rangemax>14400</rangemax></range>",
             "<enum><id>resolutionxoptical</id><value>600_dpi</value></enum>",
             "<enum><id>background</id><value>black</value><value>white</value></enum>",
             "<stamp><supported><id>stampcount</id></supported></stamp>",
             "<id>paperdetectable</id>",
             "<id>endofsheet</id>",
         })
        EXPECT_NE(report.find(part), report.npos) << part;
    EXPECT_EQ(report.find("inquiryflatbed"), report.npos);
    EXPECT_EQ(report.find("prompttostart"), report.npos);
}

TEST_F(Inquiry, LeavesOutASerialNumberThatIsNone)
{
    // A number of zeros counts as none, and the whole element is missing, not just its value.
    EXPECT_EQ(Report("feeder", {{"serialnumber", "0000"}}).find("<id>serialnumber</id>"), std::string::npos);
}

TEST_F(Inquiry, SpeaksOfTheFlatbedWhenThereIsNoFeeder)
{
    const std::string report = Report("flatbed", {{"model_flatbed", "Demo Flat"}, {"serialnumber", "4711"}});
    EXPECT_NE(report.find("<id>model</id><value><![CDATA[Demo Flat]]></value>"), report.npos) << report;
    // The serial number was set but is left out for this scanner, and the flatbed's name takes the
    // place of the model instead of an entry of its own.
    EXPECT_EQ(report.find("<id>serialnumber</id>"), report.npos);
    EXPECT_EQ(report.find("<id>modelflatbed</id>"), report.npos);
}

TEST_F(Inquiry, ReadsDropoutColors)
{
    const std::string success = "<task><reportstatus><status>success</status></reportstatus>";
    // Builds one colour as a scanner lists it; without an algorithm the element is missing
    // altogether, which must read as "normal".
    const auto color = [](const std::string& name, const std::string& algorithm) {
        return "<ecdo>" + name + "</ecdo><text>" + name + " text</text>" +
               (algorithm.empty() ? "" : "<algorithm>" + algorithm + "</algorithm>");
    };
    std::string many;
    for (int i = 0; i < 70; ++i)
        many += color("c" + std::to_string(i), "normal");
    const struct {
        std::string reply;
        EDEVSTS status;
        std::string colors;  // names, and the last text and algorithm
        std::string custom;
    } cases[] = {
        {success + "<reportecdo>" + color("red", "normal") + color("blue", "pmcdo") + color("mine", "learned") +
             "</reportecdo></task>",
         DEV_STS_SUCCESS, "red blue :blue text:pmcdo", "mine :mine text:learned"},
        {success + "<reportecdo>" + color("red", "") + "<strange>1</strange>" + color("blue", "") + "</reportecdo></task>",
         DEV_STS_SUCCESS, "red blue :blue text:normal", ""},
        {success + "</task>", DEV_STS_SUCCESS, "", ""},
        {"<task><reportstatus><status>fail</status></reportstatus><reportecdo>" + color("red", "normal") +
             "</reportecdo></task>",
         DEV_STS_FAIL, "", ""},
        {"no document", DEV_STS_FAIL, "", ""},
    };
    CDevImpl device(nullptr, nullptr, nullptr, nullptr, nullptr, nullptr);
    // The lists are used again for each case, so an expected empty list also proves that ParseEcdo
    // clears what the case before left.
    const auto list = std::make_unique<DbEcdoHeader>();
    const auto custom = std::make_unique<DbEcdoCustomHeader>();
    const auto names = [](const DbEcdo* entry) {
        std::string text;
        // An empty name ends the list. The look at the next entry finds the last one, whose text
        // and algorithm are added: red and blue become "red blue :blue text:pmcdo".
        for (; entry->name[0]; ++entry)
            text += std::string(entry->name) + " " +
                    (entry[1].name[0] ? "" : std::string(":") + entry->text + ":" + entry->algorithm);
        return text;
    };
    for (const auto& each : cases) {
        EXPECT_EQ(device.ParseEcdo(each.reply.c_str(), list.get(), custom.get()), each.status) << each.reply;
        EXPECT_EQ(names(list->ecdo), each.colors) << each.reply;
        EXPECT_EQ(names(custom->ecdo), each.custom) << each.reply;
    }
    EXPECT_EQ(device.ParseEcdo((success + "<reportecdo>" + many + "</reportecdo></task>").c_str(), list.get(), custom.get()),
              0);
    // Of 70 colours the first 62 are kept, c0 to c61, and the empty name behind them ends the
    // list. The surplus is dropped without an error.
    EXPECT_STREQ(list->ecdo[61].name, "c61");
    EXPECT_STREQ(list->ecdo[62].name, "");
}

}  // namespace
