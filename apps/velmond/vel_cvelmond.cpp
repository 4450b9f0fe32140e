#define OS_UNIT "vel_cvelmond"

#include "apps/velmond/vel_cvelmond.h"

#include <malloc.h>

#include <cstdio>
#include <cstdlib>

#include "apps/velmond/vel_cconsolemode.h"
#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_instance.h"
#include "apps/velmond/vel_services.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_standardstreams.h"

const char* g_szOsXml =
    "<arguments>\n"
    "\t<uniquename>velmond</uniquename>\n"
    "\t<entity>application</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "</arguments>";

namespace {

CVelmond* s_velmond;

// The service runs all day, and its threads and libraries come and go with the scanners. Left alone, the C library gives
// each thread a heap, and once it has seen a large block freed it keeps megabytes in each.
void KeepHeapSmall()
{
    constexpr int kOwnPagesFrom = 128 * 1024;  // bytes; such a block goes back to the system when it is freed
    mallopt(M_MMAP_THRESHOLD, kOwnPagesFrom);
    mallopt(M_ARENA_MAX, 1);
}

char s_szUsername[128];

// clang-format off
constexpr struct VelAction {
    EACTION action;
    const char* text;
    const char* option;
} kVelActions[] = {
    {VEL_ACTION_NONE,                      "none",                      nullptr},
    {VEL_ACTION_NORMAL,                    "normal",                    nullptr},
    {VEL_ACTION_USAGE,                     "usage",                     "-h"},
    {VEL_ACTION_INSTALL,                   "install",                   "-i"},
    {VEL_ACTION_INSTALLNODT,               "installnodt",               "-ind"},
    {VEL_ACTION_UNINSTALL,                 "uninstall",                 "-u"},
    {VEL_ACTION_UNINSTALLSTOPRELAUNCHWAIT, "uninstallstoprelaunchwait", "-uxrw"},
    {VEL_ACTION_UNINSTALLWAIT,             "uninstallwait",             "-uw"},
    {VEL_ACTION_UNINSTALLFORCE,            "uninstallforce",            "-uf"},
    {VEL_ACTION_ONLYINSTALL,               "onlyinstall",               "-oi"},
    {VEL_ACTION_ONLYINSTALLNODT,           "onlyinstallnodt",           "-oind"},
    {VEL_ACTION_ONLYSTART,                 "onlystart",                 "-os"},
    {VEL_ACTION_ONLYSTOP,                  "onlystop",                  "-ox"},
    {VEL_ACTION_DESKTOP,                   "desktop",                   nullptr},
    {VEL_ACTION_DESKTOPUSER,               "desktopuser",               "-d"},
};
// clang-format on

constexpr char kVelUsage[] = R"(

Usage: velmond + [opt [flags]] | [-c]


   where 'opt' is one of following:
   --------------------------------
      -i     install the service (and Desktop) and start them
                -ws is optional
      -ind   install the service (no Desktop) and start it
                -ws is optional
      -u     if no longer needed, uninstall the service (and Desktop)
                -nd is optional
      -uxrw  stop the service (and Desktop), re-launch this program
             with '-uw', then immediately exit (waiting is done in
             separate process)
                -f is required; -wf, -wx, -ws & -nd are optional
      -uw    wait for given file to be deleted, then uninstall service
             (and Desktop) if not need or restart service (and Desktop
             if task exists) if still needed
                -f is required; -wf, -ws & -nd are optional
      -uf    uninstall the service (and Desktop), no matter what
                -nd is optional
      -oi    only install the service (and Desktop), do not start them
      -oind  only install the service (no Desktop), do not start it
      -os    only start the service (and Desktop if task exists), but
             it must already be installed
                -ws is optional
      -ox    only stop the service (and Desktop), if they are running
                -wx is optional
      -d     run in desktop mode (for Windows to launch apps)
                -c is optional

   where 'flag' is one of following:
   --------------------------------
      -f     file
      -wf    override # secs to wait for file to be deleted
      -ws    override # secs to wait for service to start
      -wx    override # secs to wait for service to stop
      -nd    no delete for uninstall
      -c     run in a console (only valid by itself or with -d)
)";

// For those who look for a fault in the start at a login.
void VelNoteStart()
{
    char folder[512] = "";
    COsCfg::GetEnv("ZOR_VELMONDSTARTED", "", sizeof folder, folder);
    if (!*folder || !COsFile::Exists(folder))
        return;
    if (COsCfg::ExistEnv("ZOR_DEBUG") != OS_STS_SUCCESS)
        COsCfg::SetEnv("ZOR_DEBUG", "7");
    OsTimeRecord now;
    char time[32] = "";
    COsTime::GetLocalTime(&now);
    COsTime::GetStringTime(&now, time, sizeof time);
    const std::string banner = "\n" + std::string(64, '*') + "\n" + time + ": desktop\n";
    COsFile::WriteFile((std::string(folder) + "/velmondstarted.log").c_str(), banner.c_str());
}

}  // namespace

int VelMain(int argc, const char** argv)
{
    constexpr int kNoProgramObject = 10;
    KeepHeapSmall();
    OsOpenStandardStreams();
    const bool entitled = !VelIsService({argv, argv + argc}) || VelBecomeUser(const_cast<char* const*>(argv));
    CDesktopMode::CatchSignals();
    if (!*COsCfg::GetUsername())
        return kAppSuccess;
    const AppServices services;
    if (!entitled) {
        OsLogError("root can't become the user whom this service is for...<%s>", COsCfg::GetUsername());
        return kAppFailed;
    }
    const std::unique_ptr<CVelmond> velmond(OsNew<CVelmond>());
    if (!velmond)
        return kNoProgramObject;
    velmond->ParseArguments(argc, argv);
    return velmond->Start();
}

CVelmond::CVelmond()
{
    snprintf(s_szUsername, sizeof s_szUsername, "%s", COsCfg::GetUsername());
    s_velmond = this;
    COsCfg::SetEnv("ZOR_LAUNCHEDBYVEL", "true");
    StartSessionMonitor();
}

CVelmond::~CVelmond()
{
    m_sessionwatch.MonitorStop();
    s_velmond = nullptr;
}

CBackgroundProcess* CVelmond::GetBackgroundProcess()
{
    return s_velmond ? &s_velmond->m_worker : nullptr;
}

void CVelmond::LookAtSessionFirst()
{
    if (s_velmond)
        s_velmond->LookAtSession(/*starting=*/true);
}

const char* CVelmond::GetUsername()
{
    return s_szUsername;
}

// ---- The command line ----

const char* CVelmond::ConvertAction(EACTION action)
{
    const VelAction* const row = std::ranges::find(kVelActions, action, &VelAction::action);
    return row == std::end(kVelActions) ? "undefined" : row->text;
}

bool CVelmond::SetAction(EACTION action)
{
    if (m_action != VEL_ACTION_UNDEFINED) {
        OsLogError("cannot do two actions: %s %s", ConvertAction(m_action), ConvertAction(action));
        m_action = VEL_ACTION_USAGE;
        return false;
    }
    m_action = action;
    OsLogDebug("Action: %s", ConvertAction(action));
    return true;
}

// False for an option that takes none. Without its value it changes nothing.
bool CVelmond::TakeValue(const char* option, const char* value)
{
    const std::string_view name = option;
    int* const seconds = name == "-wf" ? &m_waitfile : name == "-ws" ? &m_waitstart : name == "-wx" ? &m_waitstop : nullptr;
    if (seconds && value)
        *seconds = atoi(value);
    else if (name == "-f" && value)
        m_file = value;
    return seconds || name == "-f";
}

void CVelmond::ParseArguments(int argc, const char** argv)
{
    OsLogDebug("arguments: <%s>", AppQuoteArguments(argc, argv).c_str());
    for (int index = 1; index < argc; ++index) {
        const std::string option = AppIsHelpOption(argv[index]) ? "-h" : OsCfgLower(argv[index]);
        const VelAction* const row =
            std::ranges::find_if(kVelActions, [&](const VelAction& one) { return one.option && option == one.option; });
        if (row != std::end(kVelActions)) {
            if (!SetAction(row->action))
                return;
            m_option = option;
        } else if (TakeValue(option.c_str(), index + 1 < argc ? argv[index + 1] : nullptr)) {
            ++index;
        } else if (option == "-nd") {
            m_delete = false;
        } else if (option == "-c" || option == "-t") {
            m_console = true;
            g_poslog->SetConsole(true);
        } else {
            OsLogError("unexpected command-line option: <%s>", argv[index]);
            m_action = VEL_ACTION_USAGE;
            return;
        }
    }
}

// ---- The actions ----

int CVelmond::Start()
{
    const int result = Run();
    OsLogDebug("exit code set to: %d", result);
    return result;
}

int CVelmond::Run()
{
    VelNoteStart();
    OsLogDebug("our process: %s, %lld", OsCfgSetting(OS_CFGTAG_APPLICATION),
               static_cast<long long>(COsThread::GetProcessId()));
    OsLogDebug("our user: <%s>", COsCfg::GetUsername());
    switch (m_action) {
    case VEL_ACTION_UNDEFINED: break;
    case VEL_ACTION_NONE: OsLogDebug("nothing was done"); return kAppSuccess;
    case VEL_ACTION_NORMAL: OsLogError("unsupported..."); return kAppUnsupported;
    case VEL_ACTION_USAGE: fputs(kVelUsage, stderr); return kAppSuccess;
    case VEL_ACTION_INSTALL:
    case VEL_ACTION_INSTALLNODT:
    case VEL_ACTION_ONLYINSTALL:
    case VEL_ACTION_ONLYINSTALLNODT:
    case VEL_ACTION_ONLYSTART: return RunInstall();
    case VEL_ACTION_UNINSTALL:
    case VEL_ACTION_UNINSTALLSTOPRELAUNCHWAIT:
    case VEL_ACTION_UNINSTALLWAIT: {
        OsLogDebug("Uninstall begin");
        const int result = HandleUninstall();
        OsLogDebug("Uninstall completed");
        return result;
    }
    case VEL_ACTION_UNINSTALLFORCE:
        OsLogDebug("Force uninstall");
        if (!Uninstall())
            return kAppFailed;
        OsLogDebug("Uninstall completed");
        return kAppSuccess;
    case VEL_ACTION_ONLYSTOP:
        OsLogDebug("Stop begin");
        if (!StopService())
            return kAppFailed;
        OsLogDebug("Stop completed");
        return kAppSuccess;
    case VEL_ACTION_DESKTOP:
        OsLogDebug("Run in desktop mode, 1 per PC, with console...");
        return RunDesktop(VEL_LOADTYPE_DESKTOP);
    case VEL_ACTION_DESKTOPUSER:
        SaveUsername();
        OsLogDebug("Run in desktop mode, 1 per user%s...", m_console ? ", with console" : "");
        return RunDesktop(VEL_LOADTYPE_DESKTOPUSER);
    }
    OsLogError("missing action: %d", m_action);
    return kAppMissingArgument;
}

int CVelmond::RunDesktop(EINTERFACELOADTYPE type)
{
    int result = kAppSuccess;
    if (m_console)
        CConsoleMode::Run(type);
    else
        result = CDesktopMode::Run(type);
    OsLogDebug("Desktop mode completed");
    return result;
}

// Where each user has folders of his own, programs without a terminal learn from this file whom they serve.
void CVelmond::SaveUsername()
{
    if (COsCfg::UseUsersFolder(false) != 1)
        return;
    const std::string folder = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY) + "/common";
    COsFile::Create(folder.c_str());
    COsFile::WriteFile((folder + "/lastuser.txt").c_str(), s_szUsername);
}
