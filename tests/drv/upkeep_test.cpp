// The scanner's services as an application uses them: which device they reach, what a calibration keeps away, and what the
// end of a session leaves behind.

#include <gmock/gmock.h>

#include <chrono>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "drv/drv_driverentry.h"
#include "tests/support/driver/frontend.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

using Clock = std::chrono::steady_clock;

// The front end is a base class, so the tests call Open, Status, Set, Current and RunScan
// directly. The module base member records the tasks that arrive at the simulated scanner, and
// most tests compare that record with the answers the application got.
class Upkeep : public testing::Test, protected OsTestFrontEnd {
protected:
    // The tasks since the last call, but for the locks around each command.
    std::vector<std::string> Served(const std::vector<std::string>& without = {"resourcelock", "resourceunlock",
                                                                               "scanend"}) const
    {
        // Taking the tasks also empties the record, which is why some tests call this without
        // using the result: it drops what came before the step they look at.
        std::vector<std::string> tasks = module.Tasks();
        std::erase_if(tasks, [&](const std::string& task) {
            // A task may carry a device in front, as in "flatbed.scanend", which is compared as
            // "scanend". Without a dot, find gives npos, adding 1 wraps to 0, and the whole name
            // is compared.
            return std::ranges::count(without, task.substr(task.find('.') + 1)) > 0;
        });
        return tasks;
    }
    static std::string Log(const std::string& type) { return "<logtype>" + type + "</logtype>"; }
};

TEST_F(Upkeep, ReachesTheDeviceThatWasChosen)
{
    module.AddFlatbed("zor_platen");
    const std::string script = "accessory zor_platen\nsheet\n";
    Open(script);
    // One comparison for two settings: the paper source is "adf" while the device type is
    // "flatbed". They are independent, so the loops below go through all four combinations.
    EXPECT_EQ(Current("papersource") + Current("devicetype"), "adfflatbed");
    const std::string file = installation.Var("/firmware");
    OsTestInstallation::Write(file, "firmware");
    // The size must match the file: "firmware" has 8 bytes.
    const std::string firmware = "<datafile><filename>" + file + "</filename><datasize>8</datasize></datafile>";
    // Those that don't go to the chosen device.
    const auto astray = [&] {
        const bool flatbed = Current("devicetype") == "flatbed";
        // Drops the tasks of the opening, of Set and of scans, so that the list below holds those
        // of these nine commands.
        Served();
        for (const auto& [command, arguments] :
             std::vector<std::pair<std::string, std::string>>{{"clearlog", Log("activity")},
                                                              {"calibratebegin", ""},
                                                              {"calibraterun", ""},
                                                              {"calibrateend", ""},
                                                              {"calibratereset", ""},
                                                              {"downloadbegin", firmware},
                                                              {"downloadrun", ""},
                                                              {"downloadend", ""},
                                                              {"resetscanner", ""}})
            EXPECT_EQ(Status(command, arguments), "success") << command << flatbed;
        std::vector<std::string> tasks = Served();
        // Without this an empty result could also mean that nothing had been recorded at all.
        EXPECT_GT(tasks.size(), 10U);
        // Removes what went the right way: with the flatbed chosen the tasks marked "flatbed.",
        // otherwise those without the mark. What is left reached the wrong device.
        std::erase_if(tasks, [&](const std::string& task) { return task.starts_with("flatbed.") == flatbed; });
        return tasks;
    };
    EXPECT_THAT(astray(), IsEmpty());
    for (const char* const device : {"adf", "flatbed"}) {
        EXPECT_EQ(Set("devicetype", device), "success");
        for (const char* const source : {"flatbed", "adf"}) {
            EXPECT_EQ(Set("papersource", source), "success");
            // The space in front means that something was delivered before the end of the output.
            EXPECT_THAT(RunScan(script), HasSubstr(" endofoutput"));
            // A scan from either paper source must leave the chosen device as it was.
            EXPECT_EQ(Current("devicetype"), device);
            EXPECT_THAT(astray(), IsEmpty());
        }
    }
    EXPECT_EQ(Set("devicetype", "adf"), "success");
    // Choosing a profile is another way in which the device could change unnoticed.
    EXPECT_EQ(Set("profile", "Color"), "success");
    EXPECT_EQ(Current("devicetype"), "adf");
    EXPECT_THAT(astray(), IsEmpty());
}

// Nobody else may scan meanwhile, neither this program nor another one.
TEST_F(Upkeep, LeavesTheScannerToACalibration)
{
    Open("inquiry everything\nsheet\ntakes calibraterun 1500\n");
    // The second round runs while the application itself holds the scanner. The order matters: the
    // scanner is still held after the loop, and the last line gives it back.
    for (const bool held : {false, true}) {
        if (held) {
            EXPECT_EQ(Status("resourcebegin"), "success");
        }
        EXPECT_EQ(Status("calibratebegin"), "success");
        // Not Served, since the locks are part of what is compared here.
        module.Tasks();
        // The answer comes while the calibration is still going on. The commands below depend on
        // that, and the script makes the task last long enough for them.
        EXPECT_EQ(Status("calibraterun"), "success");
        for (const auto& [command, arguments] :
             std::vector<std::pair<std::string, std::string>>{{"scanbegin", ""},
                                                              {"resetscanner", ""},
                                                              {"calibratereset", ""},
                                                              {"calibraterun", ""},
                                                              {"downloadrun", ""},
                                                              {"clearlog", Log("activity")},
                                                              {"passthroughdevicemanager", "<getlog/>"},
                                                              {held ? "resourceend" : "resourcebegin", ""}})
            EXPECT_EQ(Status(command, arguments), "busy") << command;
        // Beginning again in the middle is accepted, but sends nothing: no calibratebegin appears
        // in the tasks below.
        EXPECT_EQ(Status("calibratebegin"), "success");
        // Settings can still be read, as this needs no turn at the scanner.
        EXPECT_EQ(Current("imageformat"), "rgb_24");
        EXPECT_EQ(Status("calibrateend"), "success");
        // None of the refused commands may show up here. Without a hold by the application, one
        // lock spans the calibration from its run to its end; with one, no further lock is taken.
        const std::vector<std::string> tasks = module.Tasks();
        if (held)
            EXPECT_THAT(tasks, ElementsAre("calibraterun", "calibrateend"));
        else
            EXPECT_THAT(tasks, ElementsAre("resourcelock", "calibraterun", "calibrateend", "resourceunlock"));
        EXPECT_EQ(Status("clearlog", Log("activity")), "success");
        // With the application's hold there is the command alone, 1 task; without it the command
        // stands between lock and unlock, 3 tasks.
        EXPECT_EQ(module.Tasks().size(), held ? 1U : 3U) << "locks as before";
        EXPECT_EQ(RunScan("inquiry everything\nsheet\ntakes calibraterun 1500\n"), "front1 rear1 endofoutput");
    }
    EXPECT_EQ(Status("resourceend"), "success");
}

TEST_F(Upkeep, CalibratesWhenTheLampsAreWarm)
{
    Open("lampswarming 2\nsheet\n");
    EXPECT_EQ(Status("calibratebegin"), "success");
    EXPECT_EQ(Status("calibraterun"), "success");
    // The record is emptied after calibraterun was answered, yet calibraterun is expected below:
    // the task goes to the scanner only later, when the lamps allow it.
    module.Tasks();
    EXPECT_EQ(Status("calibrateend"), "success");
    // Other tasks may be recorded during the wait, so the list is not compared as a whole.
    EXPECT_THAT(module.Tasks(), testing::IsSupersetOf({"calibraterun", "calibrateend"}));
}

// Whoever closes the application doesn't wait for the lamps.
TEST_F(Upkeep, GivesTheLampsUpWhenTheSessionEnds)
{
    Open("lampswarming 60\nsheet\n");
    // The session's end comes first because a new session can follow it. After interfaceclose the
    // loop has nothing more to begin.
    for (const char* const end : {"sessionend", "interfaceclose"}) {
        EXPECT_EQ(Status("calibratebegin"), "success");
        EXPECT_EQ(Status("calibraterun"), "success");
        std::string told;
        // calibrateend waits for the calibration, so it needs a thread of its own while this one
        // ends the session.
        std::thread waits([&] { told = Status("calibrateend"); });
        // Gives the thread time to get into its wait; otherwise the session could end before
        // calibrateend was called.
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        const Clock::time_point begin = Clock::now();
        EXPECT_EQ(Status(end), "success");
        // The thread writes told, so it may be read only after the join.
        waits.join();
        EXPECT_EQ(told, "cancel");
        EXPECT_LT(Clock::now() - begin, std::chrono::seconds(5));
        // The waiting call was cancelled, but the scanner must still be told that the calibration
        // is over.
        EXPECT_THAT(Served(), testing::Contains("calibrateend"));
        if (std::string(end) == "sessionend") {
            EXPECT_EQ(Status("sessionbegin"), "success");
        }
    }
}

// ---- What stays on the disk ----

TEST_F(Upkeep, KeepsEachLogThatAResetErases)
{
    // The first setconfig fails, so the first reset stops after the log was erased.
    Open("inquiry everything\nsheet\nanswer setconfig fail 1\n");
    EXPECT_EQ(Status("resetscanner"), "fail") << "half-way: the log is gone, the meters aren't";
    EXPECT_EQ(Status("resetscanner"), "success");
    EXPECT_EQ(Status("resetscanner"), "success");
    const std::string reports = OsTestInstallation::Read(installation.Var("/zor_pilvo12345678.log"));
    int count = 0;
    // Moving on by one character after each match keeps find from giving the same place again.
    // When nothing more is found, at becomes npos and the loop ends.
    for (size_t at = 0; (at = reports.find("[System Information]", at)) != reports.npos; ++at)
        ++count;
    // One report for each of the three resets, the failed one included, because that one had
    // erased a log too.
    EXPECT_EQ(count, 3);
    EXPECT_THAT(reports, HasSubstr("[Log]\r\nSimulated scanner\nPages: 0\n\r\n\r\n[System Information]"));
}

TEST_F(Upkeep, SaysOnlyWhatItKnowsOfTheMeters)
{
    Open("inquiry everything\nsheet\n");
    // Reads the file anew at each call, so the same expression shows it before and after the
    // reset.
    const auto known = [this] { return OsTestInstallation::Read(installation.Var("/zor_pilvo/data/12345678/device.xml")); };
    EXPECT_THAT(known(), HasSubstr("<model>"));
    // Nothing has told the driver the meters yet, so the file must leave them out rather than
    // claim a zero.
    EXPECT_THAT(known(), Not(HasSubstr("<meter")));
    EXPECT_EQ(Status("resetscanner"), "success");
    EXPECT_EQ(RunScan("inquiry everything\nsheet\n"), "front1 rear1 endofoutput");
    // After a reset that succeeded, zero is a known value and may be written.
    EXPECT_THAT(known(), HasSubstr("<meterpagecount>0</meterpagecount>"));
}

// ---- What was begun and not ended ----

TEST_F(Upkeep, EndsWhatWasLeftOpen)
{
    Open("inquiry everything\nsheet\n");
    const std::string file = installation.Var("/firmware");
    OsTestInstallation::Write(file, "firmware");
    const std::string firmware = "<datafile><filename>" + file + "</filename><datasize>8</datasize></datafile>";
    const auto begin = [&] {
        EXPECT_EQ(Status("diagnosticbegin"), "success");
        // A second begin is accepted, but one diagnosticend is expected for both.
        EXPECT_EQ(Status("diagnosticbegin"), "success");
        EXPECT_EQ(Status("calibratebegin"), "success");
        EXPECT_EQ(Status("downloadbegin", firmware), "success");
        Served();
    };
    begin();
    EXPECT_EQ(Status("sessionend"), "success");
    // The order is fixed and is not that of the beginning, where the diagnostic came before the
    // calibration.
    EXPECT_THAT(Served(), ElementsAre("calibrateend", "diagnosticend", "downloadend"));
    EXPECT_EQ(Status("sessionbegin"), "success");
    Served();
    // A session in which nothing was begun must not send an end left over from the one before.
    EXPECT_EQ(Status("sessionend"), "success");
    EXPECT_THAT(Served(), IsEmpty()) << "only what was begun";
    EXPECT_EQ(Status("sessionbegin"), "success");
    begin();
    EXPECT_EQ(Status("interfaceclose"), "success");
    // The tasks sessionend and interfaceclose reach the module only now. The application's own
    // sessionend above brought neither of them.
    EXPECT_THAT(Served(), ElementsAre("calibrateend", "diagnosticend", "downloadend", "sessionend", "interfaceclose"));
}

}  // namespace
