// Calls a CDev directly, without a front end in between, and compares the status it returns with
// the tasks that reached its module. The fixture owns an installation, a module, a database and
// the device; Open scripts the module, opens interface and session, and throws away what that
// caused. Tasks and Messages hand out what has come since they were last asked, so the order of
// the checks matters and a call may serve just to empty the list. Long work such as a calibration
// goes on after its call has returned, so tests poll for its state or for a task before they go
// on.
#define OS_UNIT "test"
// What the scanner does besides scanning, against the simulated module: its values, calibration, diagnostics, reset and
// firmware download, with what the application's message procedure hears of them.

#include <gmock/gmock.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <mutex>
#include <thread>

#include "db/core/db_papersource.h"
#include "db/core/model/db_cdbversion.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/data/dev_cdevdata_files.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevimpl.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxmltask.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/module.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

// The user under whose rights the logs are packed below, while the test itself runs as root.
constexpr uid_t kNobody = 65534;

// Guards g_messages, since a test may read it while a call in another thread reports something.
std::mutex g_messagelock;
std::vector<int> g_messages;

// Keeps the kind of message and ignores the other arguments; the tests compare kinds and their
// order.
void TakeMessage(EDEVDLG, EDEVMSG message, char*, int, EDEVBUTTONS)
{
    const std::lock_guard lock(g_messagelock);
    g_messages.push_back(message);
}

class Service : public testing::Test {
protected:
    // The inquiry line says what the scanner can do and stands before the script of the test. A
    // failed ASSERT in here leaves Open but not the test that called it.
    void Open(const std::string& script = "sheet\n", const std::string& scanner = "everything")
    {
        m_module.SetScript("inquiry " + scanner + "\n" + script);
        ASSERT_EQ(m_device.InterfaceOpen(DEV_DRIVER_APPLICATION), 0);
        ASSERT_EQ(m_device.SessionBegin(TakeMessage), 0);
        // Drops the tasks and messages of the opening, so that a test sees its own alone.
        m_module.Tasks();
        Messages();
    }
    // Runs after a failed ASSERT too, while module and database still exist. Some tests have
    // closed the interface themselves, so a second close has to be harmless.
    ~Service() override { m_device.InterfaceClose(); }

    // Those since the last call.
    static std::vector<int> Messages()
    {
        const std::lock_guard lock(g_messagelock);
        // Takes the list and leaves an empty one in a single step under the lock, so no message is
        // lost or seen twice.
        return std::exchange(g_messages, {});
    }
    // CalibrateRun merely starts the work, so this polls until the status is no longer busy and
    // returns the outcome. CalibrateBegin must have succeeded before.
    EDEVSTS CalibrateToTheEnd()
    {
        EXPECT_EQ(m_device.CalibrateRun(), 0);
        while (m_device.GetCalibrateStatus() == DEV_STS_BUSY)
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        return m_device.GetCalibrateStatus();
    }

    // Built in this order and destroyed in reverse: the module needs the installation, and the
    // device holds the database and so has to go before it.
    OsTestInstallation m_installation;
    OsTestModule m_module{m_installation, ""};
    OsTestDriverEntryServices m_services;
    OsTestDatabase m_database{""};
    CDev m_device{m_database.Get(), nullptr, nullptr, nullptr, nullptr};
};

// ---- Values ----

TEST_F(Service, AsksForValuesWhenThatDisturbsNobody)
{
    Open();
    const auto asked = [&](EDBID id) {
        // The value is of no interest here, just whether reading it made the driver ask the
        // module. Tasks(true) adds the arguments to the names of the tasks.
        m_database->GetCurrentLongFromId(id);
        return m_module.Tasks(true);
    };
    EXPECT_THAT(asked(DB_ID_METERTRAY), ElementsAre("getconfig <id>metertray</id>"));
    EXPECT_THAT(asked(DB_ID_MAGNIFICATIONFRONTX), ElementsAre("getconfig <id>magnificationfrontx</id>"));
    // In each of these states a read must be answered without a word to the module. The state is
    // cleared again so that the next one is tested alone.
    for (const EDBSTATE state : {DB_STATE_DEVICEEXCHANGE, DB_STATE_DIAGNOSTIC, DB_STATE_GUISET}) {
        m_database->SetDbState(state);
        EXPECT_THAT(asked(DB_ID_METERTRAY), IsEmpty()) << state;
        m_database->ClearDbState(state);
    }
    ASSERT_EQ(m_device.ScanBegin(), 0);
    // Removes what the beginning of the scan caused; the read that follows falls into the running
    // scan.
    m_module.Tasks();
    m_database->GetCurrentLongFromId(DB_ID_METERTRAY);
    m_device.ScanEnd();
    EXPECT_THAT(m_module.Tasks(), testing::Not(testing::Contains("getconfig")));
}

TEST_F(Service, HandsOverValuesThatWereSet)
{
    Open();
    // In the state called never, a change must not reach the module. The name in the task may
    // differ from the id: the value of DB_ID_ENERGYSTAR goes out as lowpowermodetimeout.
    const struct {
        EDBID id;
        int value;
        EDBSTATE never;
        std::vector<std::string> tasks;
    } cases[] = {
        {DB_ID_METERPAGECOUNT, 7, DB_STATE_DEVICEEXCHANGE, {"setconfig <meterpagecount>7</meterpagecount>"}},
        {DB_ID_MAGNIFICATIONREARY, 3, DB_STATE_DEVICEEXCHANGE, {"setconfig <magnificationreary>3</magnificationreary>"}},
        {DB_ID_ENERGYSTAR, 30, DB_STATE_PROFILE, {"setconfig <lowpowermodetimeout>30</lowpowermodetimeout>"}},
        {DB_ID_DIAGTRAY, DB_ID_DIAGTRAY_ENUM_UPPER, DB_STATE_PROFILE, {}},  // moves during diagnostics only
    };
    for (const auto& each : cases) {
        CDbDatum* const datum = m_database->Find(each.id);
        ASSERT_TRUE(datum);
        m_database->SetDbState(each.never);
        // One more than the value, so that setting the value itself afterwards is a real change.
        // The page count becomes 8 without a task and then 7 with one.
        datum->ForceCurrentLong(each.value + 1);
        m_database->ClearDbState(each.never);
        EXPECT_THAT(m_module.Tasks(), IsEmpty()) << datum->GetName();
        datum->ForceCurrentLong(each.value);
        EXPECT_EQ(m_module.Tasks(true), each.tasks) << datum->GetName();
    }
}

TEST_F(Service, TellsTheSerialNumberOfTheScanner)
{
    Open();
    EXPECT_STREQ(m_database->GetCurrentStringFromId(DB_ID_SERIALNUMBER), "12345678");
    EXPECT_EQ(m_device.GetDeviceStatusCallback(), DEV_STS_SUCCESS);
    // The configured number is emptied, and in the diagnostic state values are not asked for, yet
    // the number must still be known.
    m_database->ConfigSetString("serialnumber", "", DB_CONFIGTARGET_MODEL);
    m_database->SetDbState(DB_STATE_DIAGNOSTIC);
    EXPECT_STREQ(m_database->GetCurrentStringFromId(DB_ID_SERIALNUMBER), "12345678");
    m_database->ClearDbState(DB_STATE_DIAGNOSTIC);
}

// An accessory with a module of its own saves power with the feeder, and takes part in diagnostics.
TEST_F(Service, ReachesTheFlatbedAccessoryToo)
{
    // Has to be there before Open, whose script names it as an accessory.
    m_module.AddFlatbed("zor_platen");
    Open("accessory zor_platen\nanswer diagnosticbegin busy 1\nanswer flatbed.diagnosticend coveropen 2\n", "feeder");
    m_database->Find(DB_ID_POWEROFFTIMEOUT)->ForceCurrentLong(60);
    // The prefix "flatbed." marks what went to the accessory's module; the feeder's comes first.
    EXPECT_THAT(m_module.Tasks(true), ElementsAre("setconfig <powerofftimeout>60</powerofftimeout>",
                                                  "flatbed.setconfig <powerofftimeout>60</powerofftimeout>"));
    EXPECT_EQ(m_device.DiagnosticBegin(true), DEV_STS_BUSY);  // whatever the accessory says
    // Forgets the refused attempt, so that the list at the end shows one complete round.
    m_module.Tasks();
    EXPECT_EQ(m_device.DiagnosticBegin(true), 0);
    // The feeder ends well, but the cover reported by the accessory decides the result.
    EXPECT_EQ(m_device.DiagnosticEnd(), DEV_STS_COVEROPEN);
    EXPECT_THAT(m_module.Tasks(),
                ElementsAre("diagnosticbegin", "flatbed.diagnosticbegin", "diagnosticend", "flatbed.diagnosticend"));
}

// ---- Calibration ----

TEST_F(Service, CalibratesAndTellsHowItWent)
{
    // Each answer is given once and in this order, so the fourth run finds none left and succeeds.
    Open("answer calibraterun paperjam 1\nanswer calibraterun multifeed 1\nanswer calibraterun fail 1\n");
    const std::pair<EDEVSTS, EDEVMSG> outcomes[] = {{DEV_STS_PAPERJAM, DEV_MSG_PAPERJAM},
                                                    {DEV_STS_DOUBLEDOCUMENT, DEV_MSG_MULTIFEED},
                                                    {DEV_STS_FAIL, DEV_MSG_FAILED},
                                                    {DEV_STS_SUCCESS, DEV_MSG_SUCCESS}};
    for (const auto& [status, message] : outcomes) {
        EXPECT_EQ(m_device.CalibrateBegin(), 0);
        EXPECT_EQ(CalibrateToTheEnd(), status);
        // The first two messages are the same for each outcome; the last one tells how it went.
        EXPECT_THAT(Messages(), ElementsAre(DEV_MSG_PROGRESS, DEV_MSG_CALIBRATING, message));
        EXPECT_EQ(m_device.CalibrateEnd(), 0);  // the module has been told already
        EXPECT_THAT(m_module.Tasks(), ElementsAre("calibratebegin", "calibraterun", "calibrateend"));
        // Drops whatever CalibrateEnd has reported, so that the next round sees its own messages
        // alone.
        Messages();
    }
}

TEST_F(Service, LetsNobodyInterruptACalibration)
{
    Open("takes calibraterun 500\nanswer calibratebegin coveropen 1\n");
    // The scripted refusal comes back to the caller, and the user hears of the failure. It is used
    // up then, so the next attempt succeeds.
    EXPECT_EQ(m_device.CalibrateBegin(), DEV_STS_COVEROPEN);
    EXPECT_THAT(Messages(), ElementsAre(DEV_MSG_PROGRESS, DEV_MSG_FAILED));
    EXPECT_EQ(m_device.CalibrateBegin(), 0);
    EXPECT_EQ(m_device.CalibrateRun(), 0);
    EXPECT_EQ(m_device.GetCalibrateStatus(), DEV_STS_BUSY);
    // Refused by the driver itself: the tasks below hold one calibraterun, and two calibratebegin
    // for the attempt with the open cover and the one that succeeded.
    EXPECT_EQ(m_device.CalibrateRun(), DEV_STS_BUSY);
    EXPECT_EQ(m_device.CalibrateBegin(), DEV_STS_BUSY);
    EXPECT_EQ(m_device.CalibrateEnd(), 0);  // waits
    // No polling is needed, as CalibrateEnd has returned after the run was over.
    EXPECT_EQ(m_device.GetCalibrateStatus(), DEV_STS_SUCCESS);
    EXPECT_THAT(m_module.Tasks(), ElementsAre("calibratebegin", "calibratebegin", "calibraterun", "calibrateend"));
}

TEST_F(Service, LetsACalibrationFinishBeforeItsModuleGoes)
{
    Open("takes calibraterun 300\nsheet\n");
    ASSERT_EQ(m_device.CalibrateBegin(), 0);
    // Empties the list, since the loop below compares it with calibraterun alone.
    m_module.Tasks();
    ASSERT_EQ(m_device.CalibrateRun(), 0);
    // Goes on when the module has received the run, so that the close falls into the middle of it.
    while (m_module.Tasks() != std::vector<std::string>{"calibraterun"})
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    m_device.InterfaceClose();
    // Success rather than cancel shows that the close waited for the run instead of cutting it
    // off.
    EXPECT_EQ(m_device.GetCalibrateStatus(), DEV_STS_SUCCESS);
}

// The lamps need a while: the run waits for them, and can be ended meanwhile.
TEST_F(Service, EndsACalibrationThatWaitsForTheLamps)
{
    Open("lampswarming 30\n");
    EXPECT_EQ(m_device.CalibrateBegin(), 0);
    // Returns at once although the lamps are not ready; the wait goes on behind it.
    EXPECT_EQ(m_device.CalibrateRun(), 0);
    EXPECT_EQ(m_device.CalibrateEnd(), 0);
    EXPECT_EQ(m_device.GetCalibrateStatus(), DEV_STS_CANCEL);
    // There is no calibraterun among them: the run was ended before the module heard of it.
    EXPECT_THAT(m_module.Tasks(), ElementsAre("calibratebegin", "calibrateend"));
    COsXmlTask events(nullptr, 65536u);
    // A front end learns from the driver event why nothing is happening yet.
    EXPECT_EQ(m_device.GetDriverEvent(&events), 0);
    EXPECT_THAT(events.GetTaskBuffer(), HasSubstr("lampswarming"));
}

TEST_F(Service, StopsWaitingForPaperWhenTheCalibrationEnds)
{
    Open("");
    // With this setting and no sheet in the script, CalibrateBegin waits for paper.
    ASSERT_EQ(m_database->SetCurrentLongFromId(DB_ID_TRANSPORTAUTOSTART, DB_ID_TRANSPORTAUTOSTART_ENUM_TRUE, false), 0);
    EDEVSTS status = DEV_STS_SUCCESS;
    // CalibrateBegin blocks here, so it needs a thread of its own. It writes status, which is read
    // after join and so needs no lock.
    std::thread begin([&] { status = m_device.CalibrateBegin(); });
    // Each pass replaces seen by the newest messages. Ending before the message about the paper
    // has come could miss the wait that is to be stopped.
    for (std::vector<int> seen; seen.empty() || seen.back() != DEV_MSG_WAITFORPAPER; seen = Messages())
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    m_device.CalibrateEnd();
    begin.join();
    EXPECT_EQ(status, DEV_STS_CANCEL);
}

// ---- Diagnostics ----

TEST_F(Service, KeepsPartsMovingWhileDiagnosticsAreOpen)
{
    Open();
    EXPECT_EQ(m_device.DiagnosticBegin(false), 0);
    // Begins are counted: two of them need two ends, but the module is told of the first alone.
    EXPECT_EQ(m_device.DiagnosticBegin(false), 0);
    CDbDatum* const flatbed = m_database->Find(DB_ID_DIAGFLATBED);
    CDbDatum* const fan = m_database->Find(DB_ID_DIAGCOOLINGFAN);
    ASSERT_TRUE(flatbed && fan);
    // Setting the value is what moves the part; there is no separate call for it.
    fan->ForceCurrentLong(DB_ID_DIAGCOOLINGFAN_ENUM_ON);
    EXPECT_THAT(
        m_module.Tasks(true),
        ElementsAre("diagnosticbegin",
                    "diagnosticrun <diagnostictype>diagcoolingfan</diagnostictype><diagnosticvalue>on</diagnosticvalue>"));

    flatbed->ForceCurrentLong(DB_ID_DIAGFLATBED_ENUM_CYCLE);
    std::vector<std::string> moves;
    // The driver repeats the moves by itself, so tasks are collected until there are three. The
    // tag is 17 characters long and the next three name the position: "end", "hom" from home, and
    // "end" again.
    while (moves.size() < 3)
        for (const std::string& task : m_module.Tasks(true))
            moves.push_back(task.substr(task.find("<diagnosticvalue>") + 17, 3));
    EXPECT_EQ(moves[0] + moves[1] + moves[2], "endhomend");
    // Read without the callback, so that the look itself asks nothing. The value stays at cycle
    // while the module is sent single positions.
    EXPECT_EQ(flatbed->GetCurrentLongNoCallback(), DB_ID_DIAGFLATBED_ENUM_CYCLE);

    EXPECT_EQ(m_device.DiagnosticEnd(), 0);
    // One of the two begins is still open, so the state stays and the user hears nothing.
    EXPECT_TRUE(m_database->TestDbState(DB_STATE_DIAGNOSTIC));
    EXPECT_THAT(Messages(), IsEmpty());
    m_database->ConfigSetNumber("diagendtime", 2001, DB_CONFIGTARGET_MODEL);  // so long that the user is told
    EXPECT_EQ(m_device.DiagnosticEnd(), 0);
    EXPECT_THAT(Messages(), ElementsAre(DEV_MSG_PROGRESS, DEV_MSG_DONE));
    EXPECT_FALSE(m_database->TestDbState(DB_STATE_DIAGNOSTIC));
    EXPECT_EQ(m_module.Tasks().back(), "diagnosticend");
    // An end without a begin succeeds and does not reach the module.
    EXPECT_EQ(m_device.DiagnosticEnd(), 0);
    EXPECT_THAT(m_module.Tasks(), IsEmpty());
}

TEST_F(Service, MovesAnElevatorFromOnePaperSourceToTheNext)
{
    m_module.SetScript("inquiry everything\n");
    // The inner device is built here by itself, as the test calls its cycle step directly and
    // changes its data. The fixture's own device stays unopened.
    CDevImpl device(m_database.Get(), &m_device, nullptr, nullptr, nullptr, nullptr);
    ASSERT_EQ(device.InterfaceOpen(DEV_DRIVER_APPLICATION, &m_device), 0);
    ASSERT_EQ(device.SessionBegin(TakeMessage, false, nullptr), 0);
    ASSERT_EQ(device.DiagnosticBegin(false), 0);
    m_database->Find(DB_ID_DIAGELEVATOR)->ForceCurrentLong(DB_ID_DIAGELEVATOR_ENUM_CYCLE);
    m_module.Tasks();
    int position = DB_ID_DIAGELEVATOR_ENUM_ADF;
    // Takes one step and returns the new position, which carries over to the next call, while due
    // starts anew each time.
    const auto move = [&] {
        long long due = 1;
        device.DiagnosticRunCycle(DB_ID_DIAGELEVATOR, &position, &due, 6);
        return position;
    };
    // From the feeder by way of 250 and 500 back to the feeder: three steps, and one task for
    // each.
    EXPECT_EQ(move(), DB_ID_DIAGELEVATOR_ENUM_250);
    EXPECT_EQ(move(), DB_ID_DIAGELEVATOR_ENUM_500);
    EXPECT_EQ(move(), DB_ID_DIAGELEVATOR_ENUM_ADF);
    EXPECT_EQ(m_module.Tasks().size(), 3U);
    device.m_pod->diagnostic.papersources = 0;  // nowhere to go
    // Without paper sources the step leaves the position as it was.
    EXPECT_EQ(move(), DB_ID_DIAGELEVATOR_ENUM_ADF);

    // No scan would begin from one that isn't known.
    const DbLookup2* const sources = m_database->LookupEdbid(DB_ID_PAPERSOURCE);
    // Goes through the numbers from 1 until the lookup finds none, so a source added there is
    // checked as well.
    for (int source = 1; m_database->LookupDbEnum(sources, source); ++source)
        EXPECT_NE(DbSheetsFromSource(source), DbSheetsFrom::Unknown) << source;
}

TEST_F(Service, OpensNoDiagnosticsThatTheScannerRefuses)
{
    Open("answer diagnosticbegin busy 1\nanswer diagnosticend criticalerror 2\ndisconnected\n");
    EXPECT_EQ(m_device.DiagnosticBegin(false), DEV_STS_BUSY);
    // A refused begin must leave no state behind, or values would no longer be asked for.
    EXPECT_FALSE(m_database->TestDbState(DB_STATE_DIAGNOSTIC));
    EXPECT_EQ(m_device.DiagnosticBegin(false), 0);
    // The module's error reaches the caller; the begin after it starts from a closed state again.
    EXPECT_EQ(m_device.DiagnosticEnd(), DEV_STS_CRITICALERROR);

    // Without the scanner the end still ends everything here.
    EXPECT_EQ(m_device.DiagnosticBegin(false), 0);
    EXPECT_EQ(m_device.SetAttributes(false, false), 0);
    // The scan runs into the scripted disconnection, which is how the driver learns that the
    // scanner has gone.
    EXPECT_EQ(m_device.ScanBegin(), 0);
    std::vector<char> report(g_posmem->ReportimageSize());
    int count = 0;
    // None of the three numbers is looked at, so one variable takes them all.
    while (m_device.GetOutput(report.data(), static_cast<int>(report.size()), &count, &count, &count) !=
           DEV_STS_DISCONNECTED)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    m_device.ScanEnd();
    // Drops the tasks of the scan, so that the last check concerns DiagnosticEnd alone.
    m_module.Tasks();
    // The end reports failure and still clears the diagnostic state; the module is not asked, as
    // it cannot be reached.
    EXPECT_EQ(m_device.DiagnosticEnd(), DEV_STS_FAIL);
    EXPECT_FALSE(m_database->TestDbState(DB_STATE_DIAGNOSTIC));
    EXPECT_THAT(m_module.Tasks(), testing::Not(testing::Contains("diagnosticend")));
}

// A front end may close everything at once.
TEST_F(Service, EndsDiagnosticsWhenTheInterfaceCloses)
{
    Open();
    EXPECT_EQ(m_device.DiagnosticBegin(false), 0);
    // Opened twice and with a part in motion, so the close has to undo more than a single begin.
    EXPECT_EQ(m_device.DiagnosticBegin(false), 0);
    m_database->Find(DB_ID_DIAGFLATBED)->ForceCurrentLong(DB_ID_DIAGFLATBED_ENUM_CYCLE);
    // This file exists while the interface is open and must be gone after the close.
    const std::string online = DevDataPath(m_database.Get(), DB_ID_FIRMWARE_ENUM_ADF, "online");
    EXPECT_TRUE(std::filesystem::exists(online));
    m_device.InterfaceClose();
    EXPECT_FALSE(std::filesystem::exists(online));
    EXPECT_FALSE(m_database->TestDbState(DB_STATE_DIAGNOSTIC));
    const std::vector<std::string> tasks = m_module.Tasks();
    // Without three tasks, the range taken from the end below would begin before the list does.
    ASSERT_GE(tasks.size(), 3U);
    // Just the last three are compared, since the number of moves before them depends on the time.
    // Diagnostics have to end before the session, and the session before the interface.
    EXPECT_THAT(std::vector(tasks.end() - 3, tasks.end()), ElementsAre("diagnosticend", "sessionend", "interfaceclose"));
}

// ---- Reset and firmware ----

class Reset : public Service {
protected:
    // Where ResetScanner leaves its report, a file named by the serial number.
    std::string Report() const
    {
        return std::string(g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_ROOTMODELDIRECTORY)) + "12345678.log";
    }
};

TEST_F(Reset, KeepsAReportAndClearsTheScanner)
{
    Open();
    // This number has to appear in the report as "Pages: 4711" and be 0 afterwards, so the report
    // must be written before anything is cleared.
    m_database->Find(DB_ID_METERPAGECOUNT)->ForceCurrentLong(4711);
    m_database->GetDbVersion()->SetVersionDriver("9.8.7");
    m_module.Tasks();
    EXPECT_EQ(m_device.ResetScanner(), 0);
    const std::string report = OsTestInstallation::Read(Report());
    // Each part is looked for by itself, as what lies between them is not fixed. The lines of the
    // report end in \r\n, those within the scanner's log in \n.
    for (const char* const part :
         {"[System Information]\r\nOS:           Build: ", "\r\n\r\n[General]\r\n", "\r\n\r\nversion:  9.8.7\r\n\r\n",
          "\r\n\r\n[Version]\r\nSimulated scanner", "\r\n[Log]\r\nSimulated scanner\nPages: 4711"})
        EXPECT_THAT(report, HasSubstr(part));
    std::vector<std::string> tasks = m_module.Tasks(true);
    // Removes what was asked for the report. Were clearlog missing, this would empty the whole
    // list and the comparison would fail.
    tasks.erase(tasks.begin(), std::find(tasks.begin(), tasks.end(), "clearlog <logtype>activity</logtype>"));
    EXPECT_THAT(
        tasks, ElementsAre("clearlog <logtype>activity</logtype>", "setconfig <meterfirstscan><![CDATA[]]></meterfirstscan>",
                           "setconfig <meterpagecount>0</meterpagecount>", "setconfig <meterlampfront>0</meterlampfront>",
                           "setconfig <meterlamprear>0</meterlamprear>", "setconfig <meterpower>0</meterpower>",
                           "setconfig <metertransport>0</metertransport>", "setconfig <metertray>0</metertray>"));
}

TEST_F(Reset, ClearsNothingWithoutItsReport)
{
    Open("answer clearlog fail\n");
    // The device /dev/full can be opened, but each write fails for lack of room, so the report
    // breaks off while it is being written.
    std::filesystem::create_symlink("/dev/full", Report());
    EXPECT_EQ(m_device.ResetScanner(), DEV_STS_FAIL);
    EXPECT_THAT(m_module.Tasks(), testing::Not(testing::Contains("clearlog")));
    // Removes the link and not the device it points to.
    std::filesystem::remove(Report());
    // A directory in its place means that the report cannot even be opened.
    std::filesystem::create_directory(Report());
    EXPECT_EQ(m_device.ResetScanner(), DEV_STS_FAIL);
    std::filesystem::remove(Report());

    EXPECT_EQ(m_device.ResetScanner(), DEV_STS_FAIL);  // the scanner keeps its log
    EXPECT_STRNE(m_device.GetLastErrorText(), "");
    EXPECT_EQ(m_module.Tasks().back(), "clearlog");
    // With this entry the reset ends in the task eolreset and succeeds, though clearlog is still
    // scripted to fail.
    m_database->ConfigAdd("eolreset", DB_CONFIGTARGET_MODEL);
    EXPECT_EQ(m_device.ResetScanner(), 0);
    EXPECT_EQ(m_module.Tasks().back(), "eolreset");
}

TEST_F(Service, DownloadsFirmware)
{
    Open("answer downloadrun criticalerror 1\n");
    const std::string file = m_installation.Var("/firmware");
    OsTestInstallation::Write(file, "firmware");
    // The file holds 8 bytes, so a size of 7 does not match it and is refused.
    EXPECT_EQ(m_device.DownloadBegin(file.c_str(), 7), DEV_STS_FAIL);  // cut off
    EXPECT_EQ(m_device.DownloadBegin(file.c_str(), 8), 0);
    EXPECT_EQ(m_device.DownloadRun(), DEV_STS_CRITICALERROR);
    EXPECT_THAT(Messages(), ElementsAre(DEV_MSG_DOWNLOADING, DEV_MSG_FAILED));
    // The scripted error came once. The run can be repeated without another DownloadBegin.
    EXPECT_EQ(m_device.DownloadRun(), 0);
    EXPECT_THAT(Messages(), ElementsAre(DEV_MSG_DOWNLOADING, DEV_MSG_SUCCESS));
    EXPECT_EQ(m_device.DownloadEnd(), 0);
}

// What support asks for: the logs of the run, the scanner's data and the user's words.
TEST_F(Service, PacksItsLogs)
{
    Open();
    const std::string file = m_installation.Var("/support.qvlog.zip");
    const std::string out = m_installation.Var("/unpacked");
    // Unpacks the package into out and returns the user's words from comments.txt, wherever it
    // lies. It does not empty out first, so a test has to do that before it unpacks again.
    const auto unpack = [&] {
        std::filesystem::create_directories(out);
        COsFile package;
        EXPECT_EQ(package.Unpackage(out.c_str(), file.c_str(), false, nullptr, nullptr, true), 0);
        std::string text;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(out))
            if (entry.path().filename() == "comments.txt")
                text = OsTestInstallation::Read(entry.path());
        return text;
    };
    // The run that failed is an earlier one, perhaps of another program; the newest fill the room that there is.
    const std::string model = m_installation.Var("/zor_pilvo/");
    OsTestInstallation::Write(model + "app/log.20260101000000000000/driver/driver.log", "It hums.");
    OsTestInstallation::Write(model + "app/log.20260101000000000000/driver/images/1.tif", "a letter");
    OsTestInstallation::Write(model + "app/log.20250101000000000000/long.log", "");
    // Makes the file 64 MiB of zeros without writing them. This older run is too large for the
    // room left beside the newer one, so it has to stay out of the package.
    std::filesystem::resize_file(model + "app/log.20250101000000000000/long.log", 64 << 20);
    OsTestInstallation::Write(m_installation.Var("/velmond/velmond/log.20240101000000000000/velmond.log"), "It starts.");

    // Without images the folder of that name stays out, while the log beside it goes in.
    EXPECT_EQ(m_device.SaveLog(file.c_str(), "It jams.", /*saveimages=*/false), 0);
    EXPECT_EQ(unpack(), "It jams.");
    // The program's folder and the run's become one name: app/log.2026... is packed as
    // app.log.2026...
    EXPECT_EQ(OsTestInstallation::Read(out + "/support/app.log.20260101000000000000/driver/driver.log"), "It hums.");
    EXPECT_FALSE(std::filesystem::exists(out + "/support/app.log.20260101000000000000/driver/images"));
    EXPECT_FALSE(std::filesystem::exists(out + "/support/app.log.20250101000000000000"));
    EXPECT_EQ(OsTestInstallation::Read(out + "/support/velmond.log.20240101000000000000/velmond.log"), "It starts.");
    EXPECT_EQ(m_device.SaveLog("/nowhere/support.zip", "", /*saveimages=*/false), DEV_STS_FAIL);

    // Whatever somebody else has put beside them keeps nobody from asking for help, and is no way to a user's files.
    const std::string own = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    // At 70 MiB this is larger than the run left out above, but it belongs to the present run and
    // has to be packed.
    OsTestInstallation::Write(own + "/detailed.log", "");
    std::filesystem::resize_file(own + "/detailed.log", 70 << 20);
    const std::string his = model + "profiles/his.log";  // where no crowd keeps it out
    OsTestInstallation::Write(his, "");
    std::filesystem::resize_file(his, 65 << 20);
    EXPECT_EQ(chown(his.c_str(), 1, 1), 0);
    // The link leads back to the folder it lies in, so a walk that followed it would go round in
    // circles.
    std::filesystem::create_directory_symlink(own, own + "/itself");
    std::string nested = own + "/nested";
    for (int i = 0; i < 40; ++i)
        nested += "/n";
    std::filesystem::create_directories(nested);
    // Belongs to root and is closed to others, so the user who packs the logs below cannot read
    // it. The packing must succeed without it.
    OsTestInstallation::Write(own + "/closed/precious.log", "secret");
    chmod((own + "/closed").c_str(), 0700);
    OsTestInstallation::Write(m_installation.Opt("/home/diary.txt"), "secret");
    // Ten thousand small files, half of them owned by user 1 in the present run's folder and half
    // beside the former runs.
    for (int i = 0; i < 5000; ++i) {
        OsTestInstallation::Write(own + "/crowd/" + std::to_string(i));
        EXPECT_EQ(chown((own + "/crowd/" + std::to_string(i)).c_str(), 1, 1), 0);
        OsTestInstallation::Write(model + "app/" + std::to_string(i));
    }
    constexpr int kAmongThem = 20;
    // Twenty files in folders owned by user 1 and twenty former runs lie among the crowd; all of
    // them have to be found in spite of it.
    for (int i = 0; i < kAmongThem; ++i) {
        OsTestInstallation::Write(own + "/crowd/his" + std::to_string(i) + "/mine.txt");
        EXPECT_EQ(chown((own + "/crowd/his" + std::to_string(i)).c_str(), 1, 1), 0);
        OsTestInstallation::Write(model + "app/log.2023010100000000000" + std::to_string(i) + "/former.log");
    }
    // The name is also a pattern, and a file called so must not appear in the package.
    OsTestInstallation::Write(model + "app/log.20260101000000000000/*.log", "a pattern");
    // Looks like the newest run, but is a link of user 1 to the folder with the diary. The lchown
    // call changes the owner of the link, not of that folder.
    const std::string link = model + "app/log.20260201000000000000";
    std::filesystem::create_directory_symlink(m_installation.Opt("/home"), link);
    EXPECT_EQ(lchown(link.c_str(), 1, 1), 0);
    std::filesystem::remove_all(out);
    std::filesystem::remove(file);
    // Lets the other user create the package in here.
    chmod(m_installation.Var().c_str(), 0777);
    // Changes the user for file access in this thread alone, so SaveLog meets the files with the
    // rights of nobody while the process stays root.
    setfsuid(kNobody);
    EXPECT_EQ(m_device.SaveLog(file.c_str(), "He jams.", /*saveimages=*/false), 0);
    setfsuid(0);
    EXPECT_EQ(unpack(), "He jams.");
    // The names of all entries, folders too, each followed by a space, so that counting spaces
    // counts entries.
    std::string packed;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(out))
        packed += entry.path().filename().string() + " ";
    EXPECT_THAT(packed, HasSubstr("detailed.log"));
    // More than ten thousand files were laid out, so this shows that the crowd is packed in part
    // at most.
    EXPECT_LT(std::ranges::count(packed, ' '), 4300);
    // The space at the end of the name keeps longer names that merely begin the same from being
    // counted.
    for (const std::string name : {"mine.txt ", "former.log "}) {
        int found = 0;
        for (size_t at = packed.find(name); at != std::string::npos; at = packed.find(name, at + 1))
            ++found;
        EXPECT_EQ(found, kAmongThem) << name;
    }
    for (const char* const absent : {"his.log", "itself", "precious", "diary", "*"})
        EXPECT_THAT(packed, Not(HasSubstr(absent)));
    // The search reads every log that is left.
    std::filesystem::remove_all(out);
    // The large files go first, so that the search need not read their many MiB of zeros.
    for (const std::string& large : {own + "/detailed.log", his, model + "app/log.20250101000000000000/long.log"})
        std::filesystem::remove(large);
    EXPECT_FALSE(m_installation.IsLogged("diary"));

    // Sends one action and returns the reply as text. Each call builds a reply of its own, which
    // has to be finished before its buffer is read.
    const auto progress = [&](const char* action, const char* text = nullptr) {
        COsXmlTask reply(nullptr, 65536u);
        reply.StartTask(0, 0, nullptr, nullptr);
        m_device.SaveLogProgress(action, &reply, file.c_str(), text, /*saveimages=*/false);
        reply.FinalizeTask();
        return std::string(reply.GetTaskBuffer());
    };
    EXPECT_THAT(progress("begin", "It squeaks."), HasSubstr("<status>success</status>"));
    // The call with "begin" returns while the packing goes on, so the state is asked for until it
    // is no longer running.
    while (progress("status").find("<state>running</state>") != std::string::npos)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    EXPECT_THAT(progress("status"), HasSubstr("<state>done</state>"));
    // The folder was removed above, so these words can come from the new package alone.
    EXPECT_EQ(unpack(), "It squeaks.");
}

}  // namespace
