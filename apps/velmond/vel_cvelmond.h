#pragma once
// The service program: its command line becomes one action, which installs, starts, stops or runs the service.

#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "apps/common/app_program.h"
#include "apps/velmond/vel_cbackgroundprocess.h"
#include "os/files/os_cosfile.h"

enum EACTION : int32_t {
    VEL_ACTION_UNDEFINED = 0,
    VEL_ACTION_NONE = 1,
    VEL_ACTION_NORMAL = 2,
    VEL_ACTION_USAGE = 3,
    VEL_ACTION_INSTALL = 4,
    VEL_ACTION_INSTALLNODT = 5,  // "no desktop": without the login script
    VEL_ACTION_UNINSTALL = 6,
    VEL_ACTION_UNINSTALLSTOPRELAUNCHWAIT = 7,
    VEL_ACTION_UNINSTALLWAIT = 8,
    VEL_ACTION_UNINSTALLFORCE = 9,
    VEL_ACTION_ONLYINSTALL = 10,
    VEL_ACTION_ONLYINSTALLNODT = 11,
    VEL_ACTION_ONLYSTART = 12,
    VEL_ACTION_ONLYSTOP = 13,
    VEL_ACTION_DESKTOP = 14,      // one instance for the computer
    VEL_ACTION_DESKTOPUSER = 15,  // one for each user
};

int VelMain(int argc, const char** argv);

// One for the process, on its main thread, while the services run.
class CVelmond {
public:
    CVelmond();
    ~CVelmond();
    CVelmond(const CVelmond&) = delete;
    CVelmond& operator=(const CVelmond&) = delete;

    void ParseArguments(int argc, const char** argv);
    bool SetAction(EACTION action);  // a second one asks for the usage text instead
    int Start();

    static const char* ConvertAction(EACTION action);
    static CBackgroundProcess* GetBackgroundProcess();
    static const char* GetUsername();
    // Before the worker starts: whoever sits at the desk goes first.
    static void LookAtSessionFirst();

private:
    bool TakeValue(const char* option, const char* value);
    int Run();
    int RunDesktop(EINTERFACELOADTYPE type);
    void SaveUsername();

    // ---- vel_cvelmond_install.cpp ----

    int RunInstall();
    bool HandleInstall(int& result);  // false when another process has done it
    int HandleUninstall();
    bool Relaunch();
    bool WaitForDeletion();
    bool StopService();
    bool StartService();
    bool Uninstall();

    // ---- vel_cvelmond_session.cpp: the process ends with its user's last login session ----

    void StartSessionMonitor();
    static EOSSTS SessionMonitorLaunchpad(void* file);
    void LookAtSession(bool starting);

    EACTION m_action = VEL_ACTION_UNDEFINED;
    std::string m_option;  // the one that named the action
    std::string m_file;    // an uninstallation waits until it is deleted
    bool m_delete = true;
    int m_waitfile = 300;  // seconds
    int m_waitstart = 20;
    int m_waitstop = 20;
    bool m_console = false;

    CBackgroundProcess m_worker;
    std::string m_sessionscript;
    std::string m_sessionscriptpath;
    std::mutex m_sessionlook;  // the last look counts
    COsFile m_sessionwatch;
};
