#define OS_UNIT "vel_cbackgroundprocess"

#include "apps/velmond/vel_cbackgroundprocess.h"

#include <signal.h>
#include <unistd.h>

#include "apps/common/app_program.h"
#include "apps/velmond/vel_log.h"

namespace {

constexpr AppWord<EACTIONTYPE> kWorkerActions[] = {
    {VEL_ACTIONTYPE_PAUSE, "pause"},
    {VEL_ACTIONTYPE_START, "start"},
    {VEL_ACTIONTYPE_STOP, "stop"},
};

constexpr AppWord<EINTERFACELOADTYPE> kWorkerLoadTypes[] = {
    {VEL_LOADTYPE_DESKTOP, "desktop"},
    {VEL_LOADTYPE_DESKTOPUSER, "desktopuser"},
    {VEL_LOADTYPE_GETSTATUS, "getstatus"},
    {VEL_LOADTYPE_SERVICE, "service"},
};

}  // namespace

CBackgroundProcess::CBackgroundProcess() : m_library(OS_UNIT) {}

CBackgroundProcess::~CBackgroundProcess()
{
    ActionAdd(VEL_ACTIONTYPE_STOP);
    m_thread.ThreadWait(-1);
    m_messages.Stop();
}

void CBackgroundProcess::SetInstanceEvent(std::unique_ptr<VelInstance> instance)
{
    m_instance = std::move(instance);
}

int CBackgroundProcess::Start(EINTERFACELOADTYPE type, bool interrupts)
{
    VelSay("Background starting: %s", AppWordOf(kWorkerLoadTypes, type));
    m_loadtype = type;
    m_interrupts = interrupts;
    SetStartingActionAndIpc();
    m_busy = true;
    const std::string name = "CBackgroundProcess::Start(" + std::to_string(type) + ")";
    if (m_thread.Start(name.c_str(), bw_DoWorkLaunchpad, this) != OS_STS_SUCCESS) {
        m_busy = false;
        return kAppFailed;
    }
    VelSay("Background started");
    return kAppSuccess;
}

bool CBackgroundProcess::Stop(int ms)
{
    if (!IsBusy()) {
        VelSay("Background already stopped\n");
        return true;
    }
    VelSay("Background stopping...");
    ActionAdd(VEL_ACTIONTYPE_STOP);
    if (m_thread.ThreadWait(ms) == OS_STS_TIMEOUT)
        return false;
    VelSay("Background stopped");
    return true;
}

// ---- The queue ----

// A message that comes while the reader starts decides how the worker begins.
void CBackgroundProcess::SetStartingActionAndIpc()
{
    const EINTERPROCESSMODE mode = m_loadtype == VEL_LOADTYPE_SERVICE ? VEL_IPCMODE_SERVICE : VEL_IPCMODE_DESKTOP;
    if (m_loadtype != VEL_LOADTYPE_GETSTATUS && !m_messages.StartReader(mode, InterProcessCommandLaunchpad, this))
        VelSay("***Unable to watch for inter process messages***");
    const std::lock_guard lock(m_lock);
    m_actions = {m_actions.empty() ? VEL_ACTIONTYPE_START : m_actions.back()};
}

void CBackgroundProcess::ActionAdd(EACTIONTYPE action)
{
    const std::lock_guard lock(m_lock);
    m_actions.push_back(action);
    m_quit |= action == VEL_ACTIONTYPE_STOP;
    m_wake.notify_one();
}

// One that hasn't begun yet will see this change, too.
void CBackgroundProcess::ActionAddReload()
{
    const std::lock_guard lock(m_lock);
    const size_t count = m_actions.size();
    if (count < 2 || m_actions[count - 2] != VEL_ACTIONTYPE_PAUSE || m_actions.back() != VEL_ACTIONTYPE_START)
        m_actions.insert(m_actions.end(), {VEL_ACTIONTYPE_PAUSE, VEL_ACTIONTYPE_START});
    m_wake.notify_one();
}

EACTIONTYPE CBackgroundProcess::ActionTake()
{
    std::unique_lock lock(m_lock);
    if (m_actions.empty()) {
        VelSayDebug("waiting for action(s)...");
        m_wake.wait(lock, [this] { return !m_actions.empty(); });
        VelSay("got action(s)");
    }
    const EACTIONTYPE action = m_quit ? VEL_ACTIONTYPE_STOP : m_actions.front();
    m_actions.pop_front();
    return action;
}

// The library is only to be loaded afresh.
bool CBackgroundProcess::ActionIsRestart()
{
    const std::lock_guard lock(m_lock);
    return !m_quit && !m_actions.empty() && m_actions.front() == VEL_ACTIONTYPE_START;
}

void CBackgroundProcess::InterProcessCommandLaunchpad(void* worker, EINTERPROCESSACTION action, const char* text)
{
    static_cast<CBackgroundProcess*>(worker)->InterProcessCommand(action, text);
}

void CBackgroundProcess::InterProcessCommand(EINTERPROCESSACTION action, const char* text)
{
    switch (action) {
    case VEL_IPCACTION_UNSUPPORTED: OsLogDebug("received unsupported request"); return;
    case VEL_IPCACTION_DEBUG:
        OsLogDebug("received request to set debug: %s", text);
        return g_poslog->SetDebugLevel(atoi(text));
    case VEL_IPCACTION_PAUSE: OsLogDebug("received request to pause/unload DLL"); return ActionAdd(VEL_ACTIONTYPE_PAUSE);
    case VEL_IPCACTION_START: OsLogDebug("received request to re-start/load DLL"); return ActionAddReload();
    case VEL_IPCACTION_STOP: OsLogDebug("received request to stop and exit"); return ActionAdd(VEL_ACTIONTYPE_STOP);
    }
}

// ---- The worker's thread ----

void* CBackgroundProcess::bw_DoWorkLaunchpad(void* thread)
{
    auto* const worker = static_cast<CBackgroundProcess*>(static_cast<COsThread*>(thread)->GetArg());
    worker->bw_DoWork();
    worker->bw_RunWorkerCompleted();
    return nullptr;
}

void CBackgroundProcess::bw_DoWork()
{
    for (EACTIONTYPE action = VEL_ACTIONTYPE_START; action != VEL_ACTIONTYPE_STOP;) {
        action = ActionTake();
        VelSayDebug("action: %s", AppWordOf(kWorkerActions, action));
        if (action != VEL_ACTIONTYPE_START) {
            InterfaceUnload();
            if (!ActionIsRestart())
                LeaveTurn();
        } else if (AwaitTurn() && !DoInterfaceLoad(m_loadtype, /*senduser=*/true)) {
            OsLogDebug("bw_DoWork DoInterfaceLoad failed - end of worker");
            return LeaveTurn();
        }
        VelSayDebug("action complete");
    }
    VelSay("end of worker");
}

void CBackgroundProcess::bw_RunWorkerCompleted()
{
    VelSay("background completed");
    m_messages.Stop();
    m_instance.reset();
    OsLogDebug("backgrounded completed, so terminate");
    m_busy = false;
    kill(getpid(), SIGTERM);
    OsLogDebug("backgrounded completed, kill sent");
}
