#define OS_UNIT "os_cosmonitorcache"
// The thread that starts button monitoring once there is something to watch for. It ends the monitoring and starts it again
// when the scanner goes offline, when the buttons file comes or goes, and after a start that failed.

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/monitor/cache/os_cosmonitorcacheimpl.h"
#include "os/monitor/os_buttons.h"

namespace {

constexpr int kReconnectionLookMs = 10000;
constexpr int kReconnectionNoPause = -1;
constexpr int kReconnectionCopyLockMs = 10000;

// Ends early at a wake-up. False when the thread shall end.
bool ReconnectionPause(COsThread& thread, int ms)
{
    if (ms > 0 && thread.GetCommand() == OS_THREADCMD_RUN)
        thread.WaitForEvent(ms, OS_UNIT, __LINE__);
    return thread.GetCommand() == OS_THREADCMD_RUN;
}

// Until a wake-up, or until the buttons file has come or gone. False when the thread shall end.
bool ReconnectionWatch(COsThread& thread, const OsMonitorCachePod& pod, int pause, bool hadbuttons)
{
    while (ReconnectionPause(thread, pause))
        if (thread.WaitForEvent(kReconnectionLookMs, OS_UNIT, __LINE__) != OS_STS_TIMEOUT ||
            pod.HasButtonsFile() != hadbuttons)
            break;
    return thread.GetCommand() == OS_THREADCMD_RUN;
}

// A model whose driver doesn't know the local folder of the others keeps its buttons in the roaming one.
void ReconnectionSynchronize(const OsMonitorCachePod& pod)
{
    if (COsCfg::GetLocalLogFlag(pod.folder.c_str(), -1, nullptr, 0, nullptr))
        return;
    const std::string local = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LOCAL);
    const std::string used = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LOCALORROAMING);
    if (local.empty() || used.empty() || OsCfgIsSame(local, used) ||
        !OsCfgIsSame(local, OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_ROAMING)))
        return;

    const std::string from = OsCfgReplaceAll(pod.ButtonsPath(), local, used);
    const std::string to = OsCfgReplaceAll(pod.ButtonsPath(), used, local);
    std::string text;
    std::string former;
    OsButtonsRead(from, kReconnectionCopyLockMs, text);
    OsButtonsRead(to, kReconnectionCopyLockMs, former);
    if (!text.empty() && text.size() != former.size())
        COsFile::WriteFile(to.c_str(), text.c_str(), /*quiet=*/false, /*flush=*/false, kReconnectionCopyLockMs);
}

}  // namespace

void COsMonitorCache::ReconnectionStart()
{
    OS_FORWARD(m_pod, );
    const std::lock_guard one(m_pod->stopping);
    if (m_pod->Thread() || OsCfgNumber(OS_CFGTAG_FORCERECONENCTIONSTART) == 0)
        return;
    COsThread* const thread = OsNew<COsThread>();
    if (!thread) {
        OsLogError("OsMemNew failed...");
        return;
    }
    const std::lock_guard lock(m_pod->small);
    m_pod->reconnection = thread;
    if (thread->Start("reconnectionthread", ReconnectionThreadLaunchpad, this) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Start failed...");
        OsDelete(m_pod->reconnection);
    }
}

bool COsMonitorCache::ReconnectionStop()
{
    OS_FORWARD(m_pod, false);
    const std::lock_guard one(m_pod->stopping);
    COsThread* const thread = m_pod->Thread();
    if (!thread)
        return false;
    m_pod->Hurry([thread] { thread->Stop(false, COsThread::kStopMs); });
    const std::lock_guard lock(m_pod->small);
    OsDelete(m_pod->reconnection);
    return true;
}

void* COsMonitorCache::ReconnectionThreadLaunchpad(void* thread)
{
    auto* const own = static_cast<COsThread*>(thread);
    static_cast<COsMonitorCache*>(own->GetArg())->ReconnectionThread(own);
    return nullptr;
}

void COsMonitorCache::ReconnectionThread(COsThread* thread)
{
    // The delay in ms is also the number of starts that may fail.
    const int delay = OsCfgNumber(OS_CFGTAG_FORCENETINITIALIZEBUTTONMONITORINGDELAY);
    int failures = 0;
    // A scanner that has just come may be about to show a better wire.
    for (int before = OsCfgNumber(OS_CFGTAG_FORCENETINITIALIZEBUTTONCHANGINGWIRES); ReconnectionPause(*thread, before);
         before = delay) {
        // A start that failed counts as one without the file, so that the next look brings another.
        bool hadbuttons = m_pod->HasButtonsFile();
        int pause = kReconnectionLookMs;
        if (hadbuttons || OsMonitorIsPairing()) {
            ReconnectionSynchronize(*m_pod);
            const bool settled = InitializeButtonMonitoring(&pause);
            hadbuttons &= settled;
            if (settled || pause != 0) {
                pause = settled ? kReconnectionNoPause : pause;
                failures = 0;
            } else if (++failures > delay) {
                OsLogError(
                    "event>>> COsMonitorCache::ReconnectionThread: failed on InitializeButtonMonitoring, we hit our "
                    "retry limit...");
                pause = kReconnectionNoPause;
            } else {
                OsLogError(
                    "event>>> COsMonitorCache::ReconnectionThread: failed on InitializeButtonMonitoring, we'll try "
                    "again soon...");
                pause = delay;
            }
        }
        if (!ReconnectionWatch(*thread, *m_pod, pause, hadbuttons))
            return;
        OsLogDebug("event>>> ReconnectionThread waking up...<%d>", m_pod->HasButtonsFile());
        CleanupButtonMonitoring(nullptr);
    }
}

void COsMonitorCache::ConnectionChange(const char* document)
{
    const std::lock_guard lock(m_pod->small);
    if (m_pod->reconnection && OsUsbHas(document, "<deviceonline>false</deviceonline>"))
        m_pod->reconnection->SetEvent(1);
}
