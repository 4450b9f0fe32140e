#define OS_UNIT "vel_cvelmond"

#include <signal.h>
#include <spawn.h>
#include <sys/wait.h>

#include "apps/velmond/vel_cvelmond.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr char kSessionFolder[] = "/run/systemd/sessions";

// The copy beside the log is for whoever wants to try it by hand.
bool SessionWriteScript(const std::string& path, const std::string& text)
{
    if (COsFile::WriteFile(path.c_str(), text.data(), /*quiet=*/false, /*flush=*/false, -1, text.size()) != OS_STS_SUCCESS) {
        COsFile::Delete(path.c_str(), OS_FILETYPE_FILE);
        return false;
    }
    OsPathChmod(path.c_str(), 0755);
    return true;
}

// The script's status, -1 when it can't be started. Without an answer the session counts as active.
// Not through COsThread::Spawn: that changes the process's environment, which the worker's library may be reading.
int SessionRunScript(std::string script, std::vector<std::string> environment)
{
    constexpr int kAnswerMs = 30000;
    constexpr int kLookMs = 20;
    std::string shell = "/bin/bash", option = "-c";
    char* const arguments[] = {shell.data(), option.data(), script.data(), nullptr};
    std::vector<char*> variables;
    for (std::string& variable : environment)
        variables.push_back(variable.data());
    variables.push_back(nullptr);

    pid_t pid = 0;
    if (posix_spawn(&pid, shell.c_str(), nullptr, nullptr, arguments, variables.data()) != 0)
        return -1;
    int status = 0;
    for (int waited = 0; waitpid(pid, &status, WNOHANG) == 0; waited += kLookMs) {
        if (waited >= kAnswerMs)
            kill(pid, SIGKILL);
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    }
    return WIFEXITED(status) ? WEXITSTATUS(status) : 0;
}

}  // namespace

void CVelmond::StartSessionMonitor()
{
    m_sessionenvironment = OsCfgCopyEnvironment();
    m_sessionscriptpath = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY) + std::string("/activesession.sh");
    if (AppReadResource("ACTIVESESSION", m_sessionscript) && SessionWriteScript(m_sessionscriptpath, m_sessionscript) &&
        COsFile::Exists(kSessionFolder))
        m_sessionwatch.MonitorStart("CVelmond::StartSessionMonitor()", kSessionFolder, "*", SessionMonitorLaunchpad, this,
                                    kVelEveryChange);
}

EOSSTS CVelmond::SessionMonitorLaunchpad(void* file)
{
    bool starting = false;
    void* velmond = nullptr;
    static_cast<COsFile*>(file)->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &velmond, nullptr);
    if (!starting)
        static_cast<CVelmond*>(velmond)->SessionMonitor();
    return OS_STS_SUCCESS;
}

// What runs is the text that we carry: every user can replace or delete the file.
void CVelmond::SessionMonitor()
{
    if (!COsFile::Exists(m_sessionscriptpath.c_str()))
        OsLogError("SessionMonitor missing script <%s>", m_sessionscriptpath.c_str());
    const int status = SessionRunScript(m_sessionscript, m_sessionenvironment);
    if (status == 0)
        return;
    OsLogDebug("activesession says it terminated: %d", status);
    kill(getpid(), SIGTERM);
}
