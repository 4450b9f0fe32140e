#define OS_UNIT "vel_cvelmond"
// The actions that install, start, stop and uninstall the service.

#include <cerrno>

#include "apps/velmond/vel_cprojectinstaller.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_log.h"
#include "apps/velmond/vel_services.h"
#include "os/config/os_coscfg_ask.h"

bool CVelmond::StopService()
{
    if (CProjectInstaller::Stop(m_waitstop))
        return true;
    OsLogError("***Unable to stop service");
    return false;
}

bool CVelmond::StartService()
{
    if (CProjectInstaller::Start(m_waitstart))
        return true;
    OsLogError("***Unable to start service");
    return false;
}

bool CVelmond::Uninstall()
{
    if (CProjectInstaller::Uninstall(m_delete))
        return true;
    OsLogError("***Unable to uninstall");
    return false;
}

int CVelmond::RunInstall()
{
    OsLogDebug("Install/Start begin");
    int result = kAppSuccess;
    VelFormerServices former;
    if (m_action != VEL_ACTION_ONLYSTART) {
        if (!HandleInstall(result)) {
            OsLogDebug("Install/Start request completed, actually done in other process");
            return result;
        }
        m_worker.StillNeeded();
        OsLogDebug("Stop prior relaunch");
        former.Note();
        StopService();
        const bool loginscript = m_action == VEL_ACTION_INSTALL || m_action == VEL_ACTION_ONLYINSTALL;
        OsLogDebug("install: %s", VelTruth(loginscript));
        if (!CProjectInstaller::Install(loginscript)) {
            OsLogError("***Unable to install");
            result = kAppFailed;
        }
        former.Note();
        if (!StopService())  // the former build: an application may have started it meanwhile
            result = kAppFailed;
    }
    if (m_action != VEL_ACTION_ONLYINSTALL && m_action != VEL_ACTION_ONLYINSTALLNODT) {
        OsLogDebug("start");
        if ((!former.Restore() && !StartService()) || !former.IsComplete())
            result = kAppFailed;
    }
    OsLogDebug("Install/Start completed");
    return result;
}

// Processes are found by their first argument, so the installation is left to one that was started by its full path.
bool CVelmond::HandleInstall(int& result)
{
    constexpr int kInstallMs = 180000;
    const std::string program = OsCfgPath(OS_PATH_READABLE_FILE_APPLICATION);
    // The search doesn't find every path ("|" separates names), and each child would start another.
    if (program == program_invocation_name ||
        COsThread::FindProcessByName(program.c_str(), false, nullptr, 0, nullptr, /*a_blIgnoreSelf=*/false,
                                     OS_STS_ENDOFLIST) == OS_STS_SUCCESS) {
        OsLogDebug("File names match, so just continue on");
        return true;
    }
    OsLogDebug("File names do NOT match - re-run with proper name");
    OsLogDebug("run ourselves: %s %s", program.c_str(), m_option.c_str());
    COsThread child;
    if (child.Spawn(0, program.c_str(), program.c_str(), m_option.c_str(), nullptr) != OS_STS_SUCCESS) {
        OsLogError("   could not re-start ourseleves");
        return true;
    }
    const bool ended = child.SpawnWait(kInstallMs) == OS_STS_SUCCESS;
    if (ended)
        OsLogDebug("   the launched process has completed");
    else
        OsLogError("   the launched process did NOT finish in time");
    result = ended && child.SpawnExitCode() == 0 ? kAppSuccess : kAppFailed;
    return false;
}

// Leaves the waiting to a child that outlives us. It is detached: whoever reads our output would wait for it.
bool CVelmond::Relaunch()
{
    OsLogDebug("Stop prior relaunch");
    VelFormerServices former;
    former.Note();
    StopService();
    OsLogDebug("Relaunch");
    const char* const program = OsCfgSetting(OS_CFGTAG_APPLICATION);
    OsLogDebug("run ourselves: <%s>", program);
    COsThread child;
    former.HandOver(child);
    if (child.Spawn(OS_SPAWNFLAGS_DETACH, program, program, "-uw", "-f", m_file.c_str(), "-wf",
                    std::to_string(m_waitfile).c_str(), "-ws", std::to_string(m_waitstart).c_str(),
                    nullptr) == OS_STS_SUCCESS)
        return true;
    OsLogError("   could not start driver");
    return false;
}

bool CVelmond::WaitForDeletion()
{
    constexpr int kSecondMs = 1000;
    OsLogDebug("wait for file to be deleted: <%d> <%s>", m_waitfile, m_file.c_str());
    for (int left = m_waitfile; left > 0; --left) {
        if (!COsFile::Exists(m_file.c_str())) {
            OsLogDebug("file is gone");
            return true;
        }
        COsTime::Sleep(kSecondMs, OS_UNIT, __LINE__);
    }
    OsLogError("file never deleted: <%s>", m_file.c_str());
    return false;
}

int CVelmond::HandleUninstall()
{
    if (m_action == VEL_ACTION_UNINSTALLSTOPRELAUNCHWAIT && !m_file.empty() && Relaunch())
        return kAppSuccess;
    VelFormerServices former;
    former.TakeOver();
    const bool waits = m_action != VEL_ACTION_UNINSTALL;
    int result = waits && !m_file.empty() && !WaitForDeletion() ? kAppFailed : kAppSuccess;

    OsLogDebug("see if still needed");
    if (!m_worker.StillNeeded()) {
        OsLogDebug("no longer needed, so uninstall");
        return Uninstall() ? result : kAppFailed;
    }
    OsLogDebug("is still needed");
    if (waits) {
        OsLogDebug("restart service");
        former.Note();
        if (!StopService())  // the former build: an application may have started it while we waited
            result = kAppFailed;
        if (!former.Restore())
            StartService();
    }
    return result;
}
