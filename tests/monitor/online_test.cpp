#include <gtest/gtest.h>
#include <signal.h>

#include "os/config/os_coscfg.h"
#include "os/monitor/os_cosmonitoronline.h"
#include "tests/support/framework/program.h"
#include "tests/support/sandbox/sandbox.h"

TEST(Online, MeansALivingServiceThatHoldsItsMarker)
{
    OsTestSandbox box;
    setenv("ZOR_FORCEPROBE", "1", 1);  // the test program has no model that would say so
    const OsTestServices services;
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEVELTESTONLINE, "3", false);
    COsMonitorOnline client(OS_USBMONITORMODE_CLIENT3);
    EXPECT_FALSE(client.IsOnline());

    OsTestSandbox::Running service = box.StartService();
    uint64_t pid = 0;
    EXPECT_TRUE(COsUsb::IsVelmondRunning(&pid));
    EXPECT_EQ(static_cast<pid_t>(pid), service->Pid());
    EXPECT_TRUE(client.IsOnline());

    service->Stop(SIGKILL);
    box.Write(box.kOnline, "", box.kUser, 0666);
    EXPECT_FALSE(client.IsOnline());

    // It runs, but isn't online: the marker is the dead one's.
    service = box.Start(box.kUser, {box.kService, "-uw", "-f", "/tmp"});
    ASSERT_TRUE(OsTestWaitUntil([] { return COsUsb::IsVelmondRunning(nullptr); }));
    EXPECT_FALSE(client.IsOnline());
    EXPECT_TRUE(box.WaitForLog("velmond is offline...(not locked, stale file)"));
}
