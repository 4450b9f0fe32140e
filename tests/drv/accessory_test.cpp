// A flatbed accessory is a device of its own beside the feeder scanner. Each has what is its own, and the feeder works
// without the flatbed.

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <string>
#include <thread>

#include "tests/support/driver/frontend.h"

// Declared by hand; the C linkage must agree with the definition, or the program won't link.
extern "C" const char* DataEntry(const char* task);

namespace {

using testing::HasSubstr;
using testing::Not;

constexpr char kAccessory[] = "accessory zor_platen\nsheets 2\n";
// Two sheets, both sides each, as the feeder delivers them. The flatbed delivers "flatbed1
// endofoutput" instead.
constexpr char kPages[] = "front1 rear1 front2 rear2 endofoutput";

// Works through the driver's front end with tasks as an application sends them, and looks at the
// module's commands and log to see which of the two devices was addressed.
class Accessory : public testing::Test, protected OsTestFrontEnd {
protected:
    Accessory() { module.AddFlatbed("zor_platen"); }

    // The events until that one has come, or for a moment when none is named.
    static std::string Events(const std::string& last = "")
    {
        using Clock = std::chrono::steady_clock;
        // That an event does not come can only be shown by waiting, so without a name the full 100
        // ms pass. With a name the loop stops as soon as it is found, or after 20 seconds without
        // reporting a failure.
        const Clock::time_point deadline = Clock::now() + std::chrono::milliseconds(last.empty() ? 100 : 20000);
        std::string events;
        while (Clock::now() < deadline && (last.empty() || events.find(last) == events.npos)) {
            // The lists are joined, so an event seen once stays found even if later lists don't
            // hold it.
            events += Send("get", "<id>eventlist</id>");
            std::this_thread::sleep_for(std::chrono::milliseconds(5));
        }
        return events;
    }

    // Whether the modules have been told so since the last look.
    bool WasTold(const std::string& command) const { return std::ranges::count(module.Tasks(), command) > 0; }
};

// Serial number, clock, history folder and firmware belong to each device separately, whichever
// one is chosen at the moment.
TEST_F(Accessory, HasWhatIsItsOwn)
{
    constexpr struct {
        const char* device;
        const char* source;
        const char* serialnumber;
        const char* folder;
        const char* firmware;
    } kDevices[] = {{"adf", "adf", "12345678", "/zor_pilvo/data/", "1.2.3"},
                    {"flatbed", "flatbed", "87654321", "/zor_platen/data/", "4.5.6"}};
    module.SetScript(kAccessory + std::string("lacks serialnumber\n"));
    ASSERT_EQ(Status("interfaceopen"), "success");
    EXPECT_THAT(Send("sessionbegin"), HasSubstr("12345678"));
    module.Tasks();
    // All four pairs of chosen device and paper source are scanned, since the chosen device must
    // not decide which one scans.
    for (const auto& chosen : kDevices) {
        EXPECT_EQ(Set("devicetype", chosen.device), "success");
        for (const auto& scans : kDevices) {
            EXPECT_EQ(Set("papersource", scans.source), "success");
            EXPECT_THAT(RunScan(kAccessory), HasSubstr(" endofoutput"));
        }
    }
    // Each was sent the time of its own clock; the flatbed's is a day ahead.
    std::string day[2];
    for (const auto& device : kDevices) {
        EXPECT_EQ(Set("devicetype", device.device), "success");
        EXPECT_EQ(Current("serialnumber"), device.serialnumber);
        // The first ten characters are the date without the time. The pointer difference is the
        // index, 0 for the feeder and 1 for the flatbed.
        day[&device - kDevices] = Current("timedateutc").substr(0, 10);
    }
    EXPECT_NE(day[0], day[1]);
    const std::string log = module.Log();
    // The line break ties the match to the start of a line. Without it "setconfig" would also be
    // found inside "flatbed.setconfig".
    EXPECT_THAT(log, HasSubstr("\nflatbed.setconfig <timedate><![CDATA[" + day[1]));
    EXPECT_THAT(log, Not(HasSubstr("\nflatbed.setconfig <timedate><![CDATA[" + day[0])));
    EXPECT_THAT(log, Not(HasSubstr("\nsetconfig <timedate><![CDATA[" + day[1])));

    ASSERT_THAT(DataEntry("<task id='1' reply='0'><interfaceopen/></task>"), HasSubstr("success"));
    // Asked through DataEntry, each device is found by its own serial number and type.
    for (const auto& device : kDevices) {
        const std::string folder = installation.Var(device.folder);
        EXPECT_THAT(OsTestInstallation::Read(folder + device.serialnumber + "/scanhistory.xml"),
                    HasSubstr(std::string("<devicetype>") + device.device));
        const std::string known =
            DataEntry((std::string("<task id='1' reply='0'><get><id>device</id><serialnumber>") + device.serialnumber +
                       "</serialnumber><devicetype>" + device.device + "</devicetype></get></task>")
                          .c_str());
        EXPECT_THAT(known, HasSubstr(std::string("<versionfirmware>") + device.firmware));
    }
    EXPECT_THAT(DataEntry("<task id='1' reply='0'><interfaceclose/></task>"), HasSubstr("success"));

    // It has neither printer nor panel.
    module.Tasks();
    // The loop above left the flatbed chosen, yet these commands arrive without the "flatbed."
    // prefix, so they go to the feeder.
    for (const char* const service : {"getcartridgedetected", "setocpbuttons"}) {
        Status(service);
        EXPECT_TRUE(WasTold(service));
    }
}

// Applications stop at "deviceoffline"; whoever was told "disconnected" waits for "deviceonline".
TEST_F(Accessory, MayBeSwitchedOffAndOn)
{
    Open(kAccessory);
    // The same course twice, first with the scanner free between commands, then held by
    // resourcebegin.
    for (const bool held : {false, true}) {
        if (held) {
            EXPECT_EQ(Status("resourcebegin"), "success");
        }
        EXPECT_EQ(Set("papersource", "adf"), "success");
        // The pause between the sheets keeps the feeder scanning while the flatbed is switched
        // off.
        module.SetScript("accessory zor_platen\nsheet\npause 200\nsheet\n");
        EXPECT_EQ(Status("scanbegin"), "success");
        module.SwitchFlatbed(false);
        EXPECT_EQ(TakeAll(), kPages);
        EXPECT_EQ(Status("scanend"), "success");
        EXPECT_EQ(RunScan(kAccessory), kPages);
        for (const char* const service : {"diagnosticbegin", "diagnosticend"})
            EXPECT_EQ(Status(service), "success") << service;
        // The value differs between the two passes, so the second pass has a change to send too.
        EXPECT_EQ(Set("powerofftimeout", held ? "30" : "60"), "success");

        // A source that includes the flatbed can't scan now, although the feeder is there.
        EXPECT_EQ(Set("papersource", "adfflatbed"), "success");
        EXPECT_EQ(RunScan("accessory zor_platen\n"), "disconnected");
        EXPECT_EQ(Set("papersource", "flatbed"), "success");
        EXPECT_EQ(Status("scanbegin"), "disconnected");
        // "deviceo" covers both "deviceoffline" and "deviceonline".
        EXPECT_THAT(Events(), Not(HasSubstr("deviceo")));
        // Empties the list, so that the lock found below can only stem from the flatbed's return.
        module.Tasks();
        module.SwitchFlatbed(true);
        Events("deviceonline");
        // If the application holds the scanner, the returning flatbed has to be locked as well;
        // otherwise it stays free until a command needs it.
        EXPECT_EQ(WasTold("flatbed.resourcelock"), held);
        EXPECT_EQ(RunScan("accessory zor_platen\n"), "flatbed1 endofoutput");
        if (held) {
            EXPECT_EQ(Status("resourceend"), "success");
            EXPECT_TRUE(WasTold("flatbed.resourceunlock")) << "others may have it again";
        }
    }
}

TEST_F(Accessory, EndsOnlyItsOwnScanWhenItGoes)
{
    // Makes the flatbed's getoutput slow, so that the switch-off falls into the running scan.
    Open(std::string(kAccessory) + "takes flatbed.getoutput 200\n");
    EXPECT_EQ(Set("papersource", "flatbed"), "success");
    EXPECT_EQ(Status("scanbegin"), "success");
    module.SwitchFlatbed(false);
    EXPECT_EQ(TakeAll(), "disconnected");
    // The scan must still be ended in the usual way, after which the feeder works as before.
    EXPECT_EQ(Status("scanend"), "success");
    EXPECT_THAT(Events(), Not(HasSubstr("deviceo")));
    EXPECT_EQ(Set("papersource", "adf"), "success");
    EXPECT_EQ(RunScan(kAccessory), kPages);
}

TEST_F(Accessory, IsLeftOutOfASessionThatDoesNotFindIt)
{
    module.SetScript(kAccessory);
    ASSERT_EQ(Status("interfaceopen"), "success");
    // Between the two steps of the open: the interface has seen the flatbed, the session no longer
    // does.
    module.SwitchFlatbed(false);
    const auto begin = std::chrono::steady_clock::now();
    ASSERT_EQ(Status("sessionbegin"), "success");
    // Bounds the whole begin, so a wait for the missing flatbed would show as a failure.
    EXPECT_LT(std::chrono::steady_clock::now() - begin, std::chrono::seconds(8)) << "nobody waits for it";
    // The paper sources on offer must not name a device that the session has left out.
    EXPECT_THAT(Send("get", "<id>papersource</id>"), Not(HasSubstr("flatbed")));
    EXPECT_EQ(RunScan(kAccessory), kPages);
}

}  // namespace
