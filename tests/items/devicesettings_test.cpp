// What a scanner is told before a scan: a series of documents, one command each.

#include <gtest/gtest.h>

#include <cstdlib>

#include "db/core/settings/db_cdbdatum.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/items/support/rules.h"

namespace {

// Checks the task documents that a database makes for a scan, without a scanner. MakeXmlAll hands
// each document to Take, which files a copy in the Receiver and answers in the scanner's place:
// success, or the chosen status at the command named in refused. Commands then boils the documents
// down to one line, so a test can compare content, order and repeats at once. The tests cover
// which commands a setup leads to, whether free text keeps the documents well formed, and where a
// refusal ends the series.
struct Receiver {
    std::vector<std::string> documents;
    std::string refused;  // the command at which the scanner answers with the status
    EOSSTS status = OS_STS_SUCCESS;

    // The commands, each with the camera or the windows that it speaks of.
    std::string Commands() const
    {
        std::string commands;
        for (const std::string& document : documents) {
            // The + 1 inside steps over the opening bracket of the task tag itself, so the next
            // bracket opens the command and its name runs up to the closing one. A createcamera
            // task with a cameraid of front gives createcamera:front.
            const size_t begin = document.find('<', document.find("<task") + 1) + 1;
            const std::string command = document.substr(begin, document.find('>', begin) - begin);
            commands += (commands.empty() ? "" : " ") + command;
            const std::string subject = command == "createcamera" ? "<cameraid>" : "<windowid>";
            for (size_t at = document.find(subject); at != std::string::npos; at = document.find(subject, at)) {
                at += subject.size();
                commands += ":" + document.substr(at, document.find('<', at) - at);
            }
        }
        return commands;
    }
};

EOSSTS Take(void* user)
{
    Receiver& receiver = *static_cast<Receiver*>(user);
    // The copy is filed before the answer is chosen, so a refused document counts too:
    // sortpatchconfig is the fifth, after two setconfig, sortbarcodeconfig and
    // sortmultifeedconfig.
    receiver.documents.emplace_back(CDbDatum::ms_pdatumcommon->makexml->task->GetTaskBuffer());
    const bool refuses =
        !receiver.refused.empty() && receiver.documents.back().find("<" + receiver.refused + ">") != std::string::npos;
    return refuses ? receiver.status : OS_STS_SUCCESS;
}

class DeviceSettings : public testing::Test {
protected:
    OsTestInstallation m_installation;
    OsTestDriverServices m_services;
};

TEST_F(DeviceSettings, SpeakOfTheImagesThatAreWanted)
{
    const struct {
        const char* scanner;
        std::vector<const char*> changes;
        const char* commands;
    } cases[] = {
        {"everything",
         {"inputdocument=twosided"},
         "setconfig sortbarcodeconfig sortmultifeedconfig sortpatchconfig sortsizeconfig "
         "stampconfig createcamera:front createcamera:rear windowadd:window_004 windowadd:window_005 "
         "setwindoworder:window_004:window_005"},
        {"everything",
         {"inputdocument=onesidedfront", "frontbitonal.autocolorcontent=low"},  // the scanner chooses the image
         "setconfig sortbarcodeconfig sortmultifeedconfig sortpatchconfig sortsizeconfig "
         "stampconfig createcamera:front windowadd:window_002 windowadd:window_004 setwindoworder:window_002:window_004"},
        {"everything -stamp +modeldirectoryflatbed",
         {"papersource=flatbed"},  // each module has its own settings
         "setconfig setconfig sortbarcodeconfig sortmultifeedconfig sortpatchconfig sortsizeconfig "
         "createcamera:flatbed windowadd:window_004 setwindoworder:window_004"},
    };
    for (const auto& scan : cases) {
        OsTestDatabase database(scan.scanner);
        for (const char* const change : scan.changes)
            OsTestChange(database.Get(), change);
        Receiver receiver;
        EXPECT_EQ(database->MakeXmlAll(nullptr, Take, &receiver), 0);
        EXPECT_EQ(receiver.Commands(), scan.commands);
    }
}

TEST_F(DeviceSettings, StayReadableWhateverUsersWrite)
{
    OsTestDatabase database("everything");
    // Raw text like this breaks a document whichever way it is embedded: the b would open an
    // element, the double bracket would end a CDATA section and the ampersand would begin an
    // entity.
    OsTestChange(database.Get(), "printerwritesequencemessage1=<b> ]]> &");
    Receiver receiver;
    ASSERT_EQ(database->MakeXmlAll(nullptr, Take, &receiver), 0);
    const std::string file = m_installation.Var("/document.xml");
    for (const std::string& document : receiver.documents) {
        OsTestInstallation::Write(file, document);
        // xmllint returns 0 for well-formed input; it has to be on the path, or the check fails.
        EXPECT_EQ(system(("xmllint --noout " + file).c_str()), 0) << document;
    }
}

TEST_F(DeviceSettings, EndWithTheFirstThatTheScannerRefuses)
{
    constexpr EDBSTS kOffline = 15;
    OsTestDatabase database("everything +modeldirectoryflatbed");
    const struct {
        const char* refused;
        EOSSTS status;
        // Offline is passed on as 15 at setconfig and sortpatchconfig, yet comes back as 1 at
        // createcamera, like the failure at stampconfig.
        EDBSTS result;
        size_t documents;
    } cases[] = {{"setconfig", OS_STS_OFFLINE, kOffline, 1},
                 {"sortpatchconfig", OS_STS_OFFLINE, kOffline, 5},
                 {"stampconfig", OS_STS_FAIL, 1, 7},
                 {"createcamera", OS_STS_OFFLINE, 1, 8}};
    for (const auto& refusal : cases) {
        Receiver receiver{{}, refusal.refused, refusal.status};
        EXPECT_EQ(database->MakeXmlAll(nullptr, Take, &receiver), refusal.result) << refusal.refused;
        EXPECT_EQ(receiver.documents.size(), refusal.documents);
        // The cases share one database, so a module choice left behind by a refusal could change
        // the next run's documents and upset its count.
        EXPECT_EQ(database->GetEdbidFirmwareForceDownload(), 0) << "the next scan is for both modules again";
    }
}

}  // namespace
