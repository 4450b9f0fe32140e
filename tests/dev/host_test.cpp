// Loads simulated feeder and flatbed modules into a CDevDevice and checks two things after each
// step: the status that comes back and the list of tasks that reached the modules. The ModuleHost
// fixture wires up installation, module, database, device and host, and its helpers bring them to
// a stage: Open has the feeder's interface open, Begin adds a session and default settings,
// OpenFlatbedToo has both modules open. Tasks() hands out what arrived since it was last asked, so
// the helpers end with a call that drops their own traffic. Load, InterfaceOpen and SessionBegin
// have to come in that order.
#define OS_UNIT "test"
// The host of the scanner's modules against simulated ones: what is sent to which of them, in which order, and what their
// answers change.

#include <gmock/gmock.h>

#include <thread>

#include "dev/data/dev_devicelog.h"
#include "dev/dev_cdev.h"
#include "dev/module/dev_cdevdevice.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "tests/support/common/command.h"
#include "tests/support/driver/database.h"
#include "tests/support/driver/module.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

constexpr EDBID_FIRMWARE kAdf = DB_ID_FIRMWARE_ENUM_ADF;
constexpr EDBID_FIRMWARE kFlatbed = DB_ID_FIRMWARE_ENUM_FLATBED;

class ModuleHost : public testing::Test {
protected:
    // The script steers the simulated module's answers; a test that needs other ones calls
    // SetScript before it opens the module.
    explicit ModuleHost(const std::string& script = "sheets 2") : m_module(m_installation, script) {}

    // Both modules, with their interfaces open.
    void OpenFlatbedToo()
    {
        m_module.AddFlatbed("zor_flatbed");
        // The host finds the flatbed's module through this setting of the model, so it must be
        // there before Load; without it Load fails, as RefusesWhatIsNoModule shows.
        m_database->ConfigSetString("modeldirectoryflatbed", "zor_flatbed", DB_CONFIGTARGET_MODEL);
        ASSERT_EQ(m_host.Load(kAdf, false), 0);
        ASSERT_EQ(m_host.Load(kFlatbed, true), 0);
        ASSERT_EQ(m_host.InterfaceOpen(kAdf, false), 0);
        ASSERT_EQ(m_host.InterfaceOpen(kFlatbed, false), 0);
        // 3 stands for both modules: the feeder alone gives 1, and 0 is left after the unload.
        ASSERT_EQ(m_host.GetFirmware(), 3);
        m_module.Tasks();
    }
    void Open()
    {
        ASSERT_EQ(m_host.Load(kAdf, false), 0);
        ASSERT_EQ(m_host.InterfaceOpen(kAdf, false), 0);
        m_module.Tasks();
    }
    void Begin()
    {
        Open();
        // The session comes before the defaults because it brings the model's settings, such as
        // duplex, into the database.
        ASSERT_EQ(m_host.SessionBegin(nullptr, kAdf, nullptr, nullptr), 0);
        ASSERT_EQ(m_database->FixDefaultAll(), 0);
        m_module.Tasks();
    }
    // Unloads while the members that the host points to still exist. The first test has unloaded
    // by then, so a second call must do no harm.
    ~ModuleHost() override { m_host.Unload(kDevBothModules, nullptr); }

    // The order of these members matters: each is built from ones above it, and they go in the
    // reverse order, the host first and the installation last.
    OsTestInstallation m_installation;
    OsTestModule m_module;
    OsTestDriverServices m_services;
    OsTestDatabase m_database{""};
    CDev m_device{m_database.Get(), nullptr, nullptr, nullptr, nullptr};
    CDevDevice m_host{m_database.Get(), &m_device};
};

TEST_F(ModuleHost, OpensASessionAndLearnsTheModel)
{
    ASSERT_EQ(m_host.Load(kAdf, false), 0);
    ASSERT_EQ(m_host.InterfaceOpen(kAdf, false), 0);
    // The model's name is known from the open interface alone, before there is a session.
    EXPECT_STREQ(m_database->ConfigGetString("model", DB_CONFIGTARGET_ADF), "Demo 1000");
    ASSERT_EQ(m_host.SessionBegin(nullptr, kAdf, nullptr, nullptr), 0);
    EXPECT_TRUE(m_database->ConfigExists("duplex", DB_CONFIGTARGET_MODEL));
    m_host.Unload(kDevBothModules, nullptr);
    EXPECT_EQ(m_host.GetFirmware(), 0);
    EXPECT_EQ(m_host.ScanRequestStop(kAdf), DEV_STS_FAIL);  // nobody there
    // The unload sends sessionend and interfaceclose by itself, in the reverse order of the
    // opening. The stop request after it left no task here.
    EXPECT_THAT(m_module.Tasks(), ElementsAre("interfaceopen", "sessionbegin", "getversionuser", "querysupport",
                                              "registercallback", "registercallback", "sessionend", "interfaceclose"));
}

TEST_F(ModuleHost, RefusesWhatIsNoModule)
{
    EXPECT_EQ(m_host.Load(kFlatbed, true), DEV_STS_FAIL);  // the model has none
    // A name that leads out of the directory is refused with another status than a missing one:
    // DEV_STS_BUSY, not DEV_STS_FAIL.
    m_database->ConfigSetString("modeldirectoryflatbed", "../zor_pilvo", DB_CONFIGTARGET_MODEL);
    EXPECT_EQ(m_host.Load(kFlatbed, true), DEV_STS_BUSY);
    ASSERT_EQ(m_host.Load(kAdf, false), 0);
    m_database->ConfigSetString("modeldirectoryflatbed", "zor_pilvo", DB_CONFIGTARGET_MODEL);
    EXPECT_EQ(m_host.Load(kFlatbed, true), DEV_STS_BUSY);  // the feeder's own library
    // The refused flatbed leaves the loaded feeder as it was.
    EXPECT_EQ(m_host.GetFirmware(), 1);
}

TEST_F(ModuleHost, OfNothingReachesNoModule)
{
    // Without a database and a device nothing can be loaded, and each later call has to answer
    // DEV_STS_FAIL by itself instead of relying on the caller to have checked Load.
    CDevDevice host(nullptr, nullptr);
    EXPECT_EQ(host.Load(kAdf, false), DEV_STS_FAIL);
    EXPECT_EQ(host.InterfaceOpen(kAdf, false), DEV_STS_FAIL);
    EXPECT_EQ(host.SessionBegin(nullptr, kAdf, nullptr, nullptr), DEV_STS_FAIL);
    EXPECT_EQ(host.SetupBegin(kAdf, true), DEV_STS_FAIL);
    EXPECT_EQ(host.SetConfig(kAdf, DB_ID_ENERGYSTAR), DEV_STS_FAIL);
    EXPECT_EQ(host.CalibrateRun(), DEV_STS_FAIL);
    EXPECT_EQ(host.ImageEnd(kAdf, "x"), DEV_STS_FAIL);
    host.Unload(kDevBothModules, nullptr);
}

TEST_F(ModuleHost, LocksBothModulesOrNone)
{
    m_module.SetScript("answer flatbed.resourcelock busy\nanswer flatbed.resourcebegin notowner");
    OpenFlatbedToo();
    // With locking switched off the call still succeeds but sends nothing, so callers needn't know
    // the switch.
    m_host.SetAllowResourceLock(false);
    EXPECT_EQ(m_host.ResourceLock(false), 0);
    EXPECT_THAT(m_module.Tasks(), IsEmpty());

    m_host.SetAllowResourceLock(true);
    EXPECT_EQ(m_host.ResourceLock(false), DEV_STS_BUSY);
    // The feeder is locked first; when the flatbed answers busy, the feeder's lock is given back.
    // The flatbed gets no unlock, since it was not locked.
    EXPECT_THAT(m_module.Tasks(), ElementsAre("resourcelock", "flatbed.resourcelock", "resourceunlock"));
    EXPECT_EQ(m_host.ResourceBegin(false), DEV_STS_NOTOWNER);
    m_host.ResourceEnd();  // nothing was begun
    // The single resourceend is the feeder being released after the flatbed's refusal; the
    // ResourceEnd above adds none.
    EXPECT_THAT(m_module.Tasks(), ElementsAre("resourcebegin", "flatbed.resourcebegin", "resourceend"));
    m_host.ResourceUnlock(false);
    // Unlocking runs against the order of locking, and it is sent although the last lock failed.
    EXPECT_THAT(m_module.Tasks(), ElementsAre("flatbed.resourceunlock", "resourceunlock"));
}

TEST_F(ModuleHost, IsOnlineWithoutItsAccessory)
{
    OpenFlatbedToo();
    for (const EDBID_FIRMWARE device : {kAdf, kFlatbed})
        m_host.SetDeviceStatus(device, 1);
    // Only the flatbed goes offline. The host still counts as all online, and the lock further
    // down is sent to the feeder alone.
    m_host.SetDeviceStatus(kFlatbed, 0);
    EXPECT_EQ(m_host.GetDeviceStatus(), kDevAllOnline);
    // The database mirrors the state: 2 while all are online, 1 when they are not.
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_DEVICEONLINE), 2);
    m_host.SetAllowResourceLock(true);
    EXPECT_EQ(m_host.ResourceLock(false), 0);
    EXPECT_THAT(m_module.Tasks(), ElementsAre("resourcelock"));

    char document[512];
    // The callback is static and gets nothing but a document, so it finds its host through the
    // address printed in userargumentptr.
    const auto report = [&](const char* online) {
        snprintf(document, sizeof document,
                 "<callback><callbackname>connectionchange</callbackname><userargumentptr>%p</userargumentptr>"
                 "<deviceonline>%s</deviceonline><wire>usb</wire></callback>",
                 static_cast<void*>(&m_host), online);
        CDevDevice::CallBackSetDeviceStatusAdf(document);
    };
    // The value is compared with its case: "TRUE" isn't "true" and therefore counts as offline.
    report("TRUE");
    EXPECT_EQ(m_host.GetDeviceStatus(), kDevNotAllOnline);
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_DEVICEONLINE), 1);
    report("true");
    EXPECT_EQ(m_host.GetDeviceStatus(), kDevAllOnline);
    EXPECT_EQ(m_database->GetCurrentLongFromId(DB_ID_DEVICEONLINE), 2);
    // A null document and one without the expected elements are ignored; the state stays online.
    CDevDevice::CallBackSetDeviceStatusAdf(nullptr);
    CDevDevice::CallBackSetDeviceStatusAdf(strcpy(document, "<callback></callback>"));
    EXPECT_EQ(m_host.GetDeviceStatus(), kDevAllOnline);
}

TEST_F(ModuleHost, HearsOfAPulledCable)
{
    m_module.SetScript("after 10 disconnected\n");
    Begin();
    // The module reports the loss in its own time, hence the wait instead of a single look.
    EXPECT_TRUE(OsTestWaitUntil([&] { return m_host.GetDeviceStatus() == kDevNotAllOnline; }));
    // Once the loss is known, a command tells it apart from an ordinary failure.
    EXPECT_EQ(m_host.GetConfig(kAdf, DB_ID_ENERGYSTAR), DEV_STS_DISCONNECTED);
}

TEST_F(ModuleHost, EndsAScanThatBegan)
{
    Begin();
    // No scan was begun, so ending the feeder's succeeds without a task. Asked for both modules,
    // the host sends scanend all the same.
    EXPECT_EQ(m_host.ScanEnd(kAdf, false, false), 0);
    EXPECT_THAT(m_module.Tasks(), IsEmpty());
    EXPECT_EQ(m_host.ScanEnd(kDevBothModules, false, false), 0);
    EXPECT_THAT(m_module.Tasks(), ElementsAre("scanend"));
    EXPECT_EQ(m_host.ScanBegin(kAdf, 2, false), DEV_STS_FAIL);  // without a set-up
    EXPECT_EQ(m_host.ImageEnd(kAdf, ""), 0);
    // The failed ScanBegin did reach the module, while the ImageEnd after it sent nothing.
    EXPECT_THAT(m_module.Tasks(), ElementsAre("scanbegin"));
}

TEST_F(ModuleHost, SendsAValueAsTheScannerKnowsIt)
{
    Begin();
    ASSERT_EQ(m_database->SetCurrentLongFromId(DB_ID_ENERGYSTAR, 30, false), 0);
    // The value is taken from the database, not from an argument, and goes out under the scanner's
    // own name for the setting.
    EXPECT_EQ(m_host.SetConfig(kAdf, DB_ID_ENERGYSTAR), 0);
    EXPECT_EQ(m_host.SetConfig(kAdf, DB_ID_PREVIEWSTYLE), DEV_STS_FAIL);  // no setting of this scanner
    EXPECT_THAT(m_module.Tasks(true), ElementsAre("setconfig <lowpowermodetimeout>30</lowpowermodetimeout>"));

    // This entry of the model makes the host name the device type within the meter command. Of the
    // two calls below only the first sends something; the type cast from 2 has no command.
    m_database->ConfigAdd("usedevicetypecommandset", DB_CONFIGTARGET_MODEL);
    m_host.SendMeterCommand(kAdf, DEV_CMDTYPE_GET, DB_ID_METERPOWER, "");
    m_host.SendMeterCommand(kAdf, static_cast<EDEVCMDTYPE>(2), DB_ID_METERPOWER, "");
    EXPECT_THAT(m_module.Tasks(true),
                ElementsAre("passthroughdevicemanager <getmeter><devicetype>adf</devicetype></getmeter>"));
}

TEST_F(ModuleHost, AnswersDiagnosticsThatTheModelLacks)
{
    Begin();
    DeviceLog log = {};
    strcpy(log.filename, m_installation.Var("/diagnostic").c_str());
    // A stale size, to see that the host sets it to 0 when it answers a diagnostic itself, with a
    // file but without a task.
    log.datasize = 7;
    EXPECT_EQ(m_host.DiagnosticRun("diagunheardof", "true", &log), 0);
    EXPECT_EQ(log.datasize, 0);
    EXPECT_TRUE(COsFile::Exists(log.filename));
    EXPECT_THAT(m_module.Tasks(), IsEmpty());
    ASSERT_EQ(m_host.DiagnosticBegin(kAdf), 0);
    m_module.Tasks();
    // The value "true" is left out of the task, whereas "on" is sent along as diagnosticvalue.
    EXPECT_EQ(m_host.DiagnosticRun("diagimagetest", "true", nullptr), 0);
    EXPECT_EQ(m_host.DiagnosticRun("diagcleanmode", "on", nullptr), 0);
    EXPECT_THAT(
        m_module.Tasks(true),
        ElementsAre("diagnosticrun <diagnostictype>diagimagetest</diagnostictype>",
                    "diagnosticrun <diagnostictype>diagcleanmode</diagnostictype><diagnosticvalue>on</diagnosticvalue>"));
}

TEST_F(ModuleHost, FetchesLogsAndConsumables)
{
    Begin();
    DeviceLog log = {};
    // The caller fills in the device and the kind of log; GetLog adds the type's name and the file
    // that holds the text.
    log.firmware = kAdf;
    log.log = DB_ID_LOG_ENUM_ACTIVITY;
    ASSERT_EQ(m_host.GetLog(&log), 0);
    EXPECT_STREQ(log.logtype, "activity");
    EXPECT_THAT(OsTestInstallation::Read(log.filename), HasSubstr("Pages"));
    // The host allocates this text and the caller has to release it with OsFree.
    char* meters = nullptr;
    EXPECT_EQ(m_host.GetConsumableMeters(&meters), 0);
    EXPECT_THAT(meters, HasSubstr("roller"));
    OsFree(meters);
}

// Scan thread, workers and front end all send and read replies; each must get the answer to its own task.
TEST_F(ModuleHost, ServesManyThreads)
{
    Begin();
    std::vector<std::thread> threads;
    std::atomic<int> wrong{0};
    for (int thread = 0; thread < 4; ++thread)
        threads.emplace_back([&, thread] {
            for (int i = 0; i < 50; ++i) {
                const std::string file = "/nowhere/" + std::to_string(thread) + "_" + std::to_string(i);
                // Odd threads end images that don't exist and must see a failure, even ones ask
                // for a stop and must see success. A reply that went to the wrong thread would
                // show as the other status.
                if (thread % 2 ? m_host.ImageEnd(kAdf, file.c_str()) != DEV_STS_FAIL : m_host.ScanRequestStop(kAdf) != 0)
                    ++wrong;
            }
        });
    for (std::thread& thread : threads)
        thread.join();
    EXPECT_EQ(wrong, 0);
    std::vector<std::string> ended;
    for (const std::string& task : m_module.Tasks(true))
        if (task.starts_with("imageend"))
            ended.push_back(task);
    // std::unique drops equal neighbours only, so the tasks are sorted first. Two threads with 50
    // names each leave 100 different ones, which shows that no request was lost or mixed up.
    std::sort(ended.begin(), ended.end());
    EXPECT_EQ(std::unique(ended.begin(), ended.end()) - ended.begin(), 100);
}

}  // namespace
