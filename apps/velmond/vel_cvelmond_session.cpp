#define OS_UNIT "vel_cvelmond"

#include <fcntl.h>
#include <signal.h>
#include <unistd.h>

#include <cstdlib>

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_display.h"
#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/files/os_sharedpath.h"

namespace {

constexpr char kSessionFolder[] = "/run/systemd/sessions";

// The copy beside the log is for whoever wants to try it by hand.
bool SessionWriteScript(const std::string& path, const std::string& text)
{
    OsPathUnlink(path.c_str());
    const OsOpenedFile file = OsPathOpen(path.c_str(), O_WRONLY | O_CREAT | O_EXCL, 0755);
    file.HandOver();
    if (file && write(file.Get(), text.data(), text.size()) == static_cast<ssize_t>(text.size()))
        return true;
    OsLogError("Write failed...<%s>", path.c_str());
    OsPathUnlink(path.c_str());
    return false;
}

// What activesession.sh ends with. Any other status, as when it was killed, tells nothing.
enum : int { kSessionAtDesk, kSessionClosed, kSessionElsewhere, kSessionUnknown };

int SessionRunScript(const std::string& script, int ms)
{
    const char* const shell[] = {"/bin/bash", "-c", "/bin/bash -c \"$0\" 2>/dev/null; echo $?", script.c_str(), nullptr};
    char status[16];
    const ssize_t length =
        OsCfgReadProgram(shell, status, sizeof status, /*errors=*/false, ms, CDesktopMode::SignalDescriptor());
    return length > 0 ? atoi(status) : kSessionUnknown;
}

}  // namespace

void CVelmond::StartSessionMonitor()
{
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
    if (!starting) {
        static_cast<CVelmond*>(velmond)->LookAtSession(/*starting=*/false);
        VelForgetLostDisplay();
    }
    return OS_STS_SUCCESS;
}

// What runs is the text that we carry: every user can replace or delete the file. A service that starts outside of all
// sessions, as for a program without a login, runs until they change.
void CVelmond::LookAtSession(bool starting)
{
    constexpr int kAnswerMs = 30000;
    constexpr int kFirstAnswerMs = 3000;  // he waits for his scanner
    if (starting && !COsFile::Exists(kSessionFolder))
        return;
    const std::lock_guard lock(m_sessionlook);
    if (!COsFile::Exists(m_sessionscriptpath.c_str()))
        OsLogError("SessionMonitor missing script <%s>", m_sessionscriptpath.c_str());
    const int status = SessionRunScript(m_sessionscript, starting ? kFirstAnswerMs : kAnswerMs);
    if (status == kSessionAtDesk || status == kSessionElsewhere)
        return m_worker.SetAtDesk(status == kSessionAtDesk);
    if (status != kSessionClosed)
        return starting ? m_worker.SetAtDesk(true) : void();  // later he is where he was
    if (starting)
        return;
    OsLogDebug("activesession says it terminated: %d", status);
    kill(getpid(), SIGTERM);
}
