// Opens a CDev on a simulated scanner module and compares the commands that the module received
// with the expected sequence. Most tests go through Open, which makes the two calls in the order
// they need, InterfaceOpen and then SessionBegin. Commands empties the module's list as it reads
// it, so each comparison covers just what happened since the last one. Scripts handed to the
// module make chosen commands fail, and the database then shows what the device has kept of the
// scanner's abilities.
#define OS_UNIT "test"
// Opening a scanner, its locks and its set-up, as the simulated scanner sees them.

#include <gtest/gtest.h>

#include <string>

#include "db/core/db_cfg.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdev.h"
#include "os/core/os_habits.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/module.h"

namespace {

constexpr EDBCONFIGTARGET kModel = DB_CONFIGTARGET_MODEL;

class Session : public testing::Test {
protected:
    // Writes to the global configuration, not to the test's database, so a test can change it
    // between two attempts on the same device.
    void Force(EDBCFGTAG tag, const char* value) { g_poscfg->Set(DB_CFGSECTION_DSIDENTITY, tag, value, false); }

    // Both steps of an open; the session begin's status.
    EDEVSTS Open()
    {
        // EXPECT and not ASSERT, because gtest's ASSERT macros return without a value and don't
        // compile in a function that returns a status.
        EXPECT_EQ(m_device.InterfaceOpen(DEV_DRIVER_APPLICATION), DEV_STS_SUCCESS);
        return m_device.SessionBegin(nullptr);
    }

    // The commands that the scanner got since the last call.
    std::string Commands()
    {
        std::string commands;
        // A space follows each name, the last one too. Expected strings therefore end in a space,
        // and a prefix check can't stop in the middle of a longer command name.
        for (const std::string& task : m_module.Tasks())
            commands += task + " ";
        return commands;
    }

    // The order matters: members are destroyed in reverse, so the device goes first, while
    // database, services and module still exist.
    OsTestInstallation m_installation;
    OsTestModule m_module{m_installation, "sheets 1\n"};
    OsTestDriverEntryServices m_services;
    OsTestDatabase m_database{""};
    CDev m_device{m_database.Get(), nullptr, nullptr, nullptr, nullptr};
};

TEST_F(Session, OpensCompletesAndCloses)
{
    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    EXPECT_EQ(m_device.GetDeviceStatus(), kDevAllOnline);
    // Searching backwards from position 0 can only match at 0, so this asks whether the name
    // starts with the prefix.
    EXPECT_EQ(std::string(m_device.GetDriverEventName()).rfind("DriverEvent_", 0), 0u);
    EXPECT_NE(std::string(m_device.GetReportInquiry()).find("Demo 1000"), std::string::npos);
    // Locked before the session begins, free for others at the end.
    EXPECT_EQ(Commands(),
              "interfaceopen resourcelock sessionbegin getversionuser querysupport registercallback "
              "registercallback registercallback registercallback getecdo resourceunlock resourceunlock ");
    m_device.InterfaceClose();
    EXPECT_EQ(Commands(), "sessionend interfaceclose ");
    // A second close finds nothing open and must not reach the scanner again.
    m_device.InterfaceClose();
    EXPECT_EQ(Commands(), "");
}

TEST_F(Session, AsksABusyScannerAsOftenAsWanted)
{
    // Three busy answers are prepared. Open asks once and uses up the first. The second begin,
    // with its timeout forced, meets the other two and gets the lock at its third request, hence
    // three times resourcelock before sessionbegin.
    m_module.SetScript("answer resourcelock busy 3\n");
    ASSERT_EQ(Open(), DEV_STS_BUSY);
    EXPECT_EQ(Commands(), "interfaceopen resourcelock ");
    Force(DB_CFGTAG_FORCEOPENTIMEOUT, "2");
    // Only the session begin is repeated: the interface stays open after a busy scanner.
    EXPECT_EQ(m_device.SessionBegin(nullptr), DEV_STS_SUCCESS);
    EXPECT_EQ(Commands().rfind("resourcelock resourcelock resourcelock sessionbegin ", 0), 0u);
}

TEST_F(Session, CanBeTriedAgainWhenItsBeginFailed)
{
    const struct {
        const char* refused;
        EDEVSTS status;
    } cases[] = {{"sessionbegin disconnected", DEV_STS_DISCONNECTED}, {"registercallback fail", DEV_STS_FAIL}};
    std::string script;
    // Both refusals are loaded at once, each for one use. The first begin fails at sessionbegin
    // and never gets to registercallback, so that refusal is still there for the second begin.
    for (const auto& each : cases)
        script += std::string("answer ") + each.refused + " 1\n";
    m_module.SetScript(script);
    ASSERT_EQ(m_device.InterfaceOpen(DEV_DRIVER_APPLICATION), DEV_STS_SUCCESS);
    for (const auto& each : cases) {
        EXPECT_EQ(m_device.SessionBegin(nullptr), each.status) << each.refused;
        // Drops the commands of the failed begin, so that the next look shows the unlock alone.
        Commands();
        m_device.ResourceUnlock();  // the caller's part; it must reach the scanner
        EXPECT_EQ(Commands(), "resourceunlock ") << each.refused;
    }
}

TEST_F(Session, GoesOnWithoutAFlatbedThatDoesNotOpen)
{
    // No flatbed module was added under this name, so there is nothing to open.
    m_database->ConfigSetString("modeldirectoryflatbed", "zor_nowhere", kModel);
    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    // The entry is removed from the model's configuration, so that later lookups find no flatbed.
    EXPECT_FALSE(m_database->ConfigExists("modeldirectoryflatbed", kModel));
    EXPECT_TRUE(m_installation.IsLogged("***Running without flatbed"));
}

// It has told what it can do, and goes before the feeder has.
TEST_F(Session, ForgetsAFlatbedThatGoesMeanwhile)
{
    m_module.AddFlatbed("zor_platen");
    m_module.SetScript("answer flatbed.registercallback disconnected 1\n");
    m_database->ConfigSetString("modeldirectoryflatbed", "zor_platen", kModel);
    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    // What the feeder can do must survive; only the flatbed's share is taken back.
    EXPECT_TRUE(m_database->ConfigExists("duplex", kModel));
    EXPECT_FALSE(m_database->ConfigExists("flatbedmultidoclocate", kModel));
}

TEST_F(Session, TakesFeederAndFlatbedTogether)
{
    m_module.AddFlatbed("zor_platen");
    m_database->ConfigSetString("modeldirectoryflatbed", "zor_platen", kModel);

    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    EXPECT_TRUE(m_database->ConfigExists("modeldirectoryflatbed", kModel));
    const std::string commands = Commands();
    // The feeder goes first for interface and lock, but the flatbed's session begins before the
    // feeder's.
    EXPECT_EQ(
        commands.rfind("interfaceopen flatbed.interfaceopen resourcelock flatbed.resourcelock flatbed.sessionbegin ", 0), 0u)
        << commands;
    // The leading space makes the match start at a whole command name.
    EXPECT_TRUE(commands.ends_with(" flatbed.resourceunlock resourceunlock flatbed.resourceunlock resourceunlock "))
        << commands;
    // Both sessions end before either interface is closed, the feeder's first each time.
    m_device.InterfaceClose();
    EXPECT_EQ(Commands(), "sessionend flatbed.sessionend interfaceclose flatbed.interfaceclose ");
}

TEST_F(Session, KeepsTheScannerBetweenCommands)
{
    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    Commands();
    // Without ResourceBegin each lock and unlock goes to the scanner.
    EXPECT_EQ(m_device.ResourceLock(), DEV_STS_SUCCESS);
    m_device.ResourceUnlock();
    EXPECT_EQ(Commands(), "resourcelock resourceunlock ");

    // Between ResourceBegin and ResourceEnd the scanner is held already, so the lock and unlock
    // inside succeed without sending anything.
    EXPECT_EQ(m_device.ResourceBegin(false), DEV_STS_SUCCESS);
    EXPECT_EQ(m_device.ResourceLock(), DEV_STS_SUCCESS);
    m_device.ResourceUnlock();
    m_device.ResourceEnd();
    EXPECT_EQ(Commands(), "resourcebegin resourceend ");
}

TEST_F(Session, SendsTheSettings)
{
    // Only the first setconfig fails, so the same call can succeed on the second attempt.
    m_module.SetScript("answer setconfig disconnected 1\n");
    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    Commands();
    // Whatever fails, the scanner hears the end of the set-up.
    EXPECT_EQ(m_device.SetAttributes(false, false), DEV_STS_DISCONNECTED);
    EXPECT_EQ(Commands(), "setupbegin getconfig getconfig setconfig setupend ");

    EXPECT_EQ(m_device.SetAttributes(false, false), DEV_STS_SUCCESS);
    const std::string commands = Commands();
    EXPECT_NE(commands.find("windowadd "), commands.npos) << commands;
    // The module notes a setting that it doesn't take as "refused"; its log is printed if that
    // happens.
    EXPECT_EQ(commands.find("refused"), commands.npos) << m_module.Log();
    EXPECT_FALSE(m_database->TestDbState(DB_STATE_SET));

    // With the database saying offline, SetAttributes gives up before setupbegin, so there is no
    // set-up to end either.
    m_database->ForceCurrentLongFromId(DB_ID_DEVICEONLINE, kDbFalse);
    EXPECT_EQ(m_device.SetAttributes(false, false), DEV_STS_DISCONNECTED);
    EXPECT_EQ(Commands(), "");
}

TEST_F(Session, LearnsADropoutColorFromAPlainScan)
{
    ASSERT_EQ(Open(), DEV_STS_SUCCESS);
    EXPECT_STREQ(m_database->DeviceGetEcdoHeader()->ecdo[1].name, "Red");
    const EDBBIN bin = m_database->GetBinFromWindowBin(m_database->GetWindowBin());
    // Gives the resolution a known value, to show that learning changes the input document but
    // leaves this alone.
    ASSERT_EQ(m_database->SetCurrentLongFromIdBin(DB_ID_XRESOLUTION, bin, DB_ID_XRESOLUTION_ENUM_300), 0);
    // Remembered because EcdoCustomEnd must come back to the same window and bin.
    const EDBID_WINDOWBIN window = m_database->GetWindowBin();

    EXPECT_EQ(m_device.EcdoCustomBegin(), DEV_STS_SUCCESS);
    EXPECT_TRUE(m_database->TestDbState(DB_STATE_CUSTOMLEARN));
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDFRONT);
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_XRESOLUTION), DB_ID_XRESOLUTION_ENUM_300);

    EXPECT_EQ(m_device.EcdoCustomEnd(), DEV_STS_SUCCESS);
    EXPECT_FALSE(m_database->TestDbState(DB_STATE_CUSTOMLEARN));
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_INPUTDOCUMENT), DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED);
    EXPECT_EQ(m_database->GetWindowBin(), window);
}

TEST_F(Session, OfAFlatbedThatIsOnlyWatchedLoadsNoModule)
{
    // Has to be set before InterfaceOpen, which then finds a flatbed and, opened for
    // DEV_DRIVER_STI, sends no command.
    m_database->Find(DB_ID_FIRMWARE)->SetOwnDefaultLong(DB_ID_FIRMWARE_ENUM_FLATBED);
    ASSERT_EQ(m_device.InterfaceOpen(DEV_DRIVER_STI), DEV_STS_SUCCESS);
    EXPECT_EQ(m_device.SessionBegin(nullptr), DEV_STS_SUCCESS);
    EXPECT_EQ(Commands(), "");
    // There are no queues, no event and no inquiry, and every operation copes with that.
    char report[64];
    // One variable serves for all three counts, as their values don't matter here.
    int count = 0;
    // Operations that would have to deliver or queue something report an error, while ending an
    // image and setting an event succeed with nothing to do.
    EXPECT_NE(m_device.GetOutput(report, sizeof report, &count, &count, &count), DEV_STS_SUCCESS);
    EXPECT_NE(m_device.ImageQueuePush(true, DEV_STS_SUCCESS, "text"), DEV_STS_SUCCESS);
    EXPECT_EQ(m_device.ImageEnd("image"), DEV_STS_SUCCESS);
    EXPECT_EQ(m_device.SetDriverEvent(DEV_EVENT_DEVICEONLINE, nullptr, kDevNoModule), DEV_STS_SUCCESS);
    EXPECT_STREQ(m_device.GetReportInquiry(), "");
}

}  // namespace
