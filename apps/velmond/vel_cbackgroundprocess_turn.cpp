#define OS_UNIT "vel_cbackgroundprocess"
// One worker at a time, and whoever sits at the desk first.

#include "apps/velmond/vel_cbackgroundprocess.h"
#include "apps/velmond/vel_cprojectinstaller.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_log.h"

namespace {

// Bytes of the file. The worker that watches the scanners has locked the first one; the second is locked for whoever sits at
// the desk, while his watches or waits.
constexpr uint64_t kTurn = 0;
constexpr uint64_t kDesk = 1;

}  // namespace

void CBackgroundProcess::SetAtDesk(bool atdesk)
{
    {
        const std::lock_guard lock(m_lock);
        if (std::exchange(m_atdesk, atdesk) == atdesk)
            return;
        if (!atdesk)
            m_turn.Unlock(kDesk, 1);
    }
    OsLogDebug("the user %s", atdesk ? "sits at the desk" : "has left the desk");
    if (atdesk)
        ActionAddReload();  // only there he may open every scanner on USB
}

// Without the file nobody can be waited for. unused counts the looks at which nobody had the turn although somebody at the
// desk waits for it: his worker is suspended, and holds up nobody for long.
bool CBackgroundProcess::TakeTurn(int& unused)
{
    constexpr int kPatience = 5;
    const std::lock_guard lock(m_lock);
    if (!m_turn.IsOpen()) {
        const std::string path =
            CInterProcess::GetFolder() + "/" + CProjectInstaller::GetScannerServiceName() + "#turn.lock";
        if (m_turn.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
            return true;
    }
    const EOSSTS desk = m_atdesk ? m_turn.Lock(kDesk, 1, 0) : m_turn.TestLock(kDesk, 1);
    if (m_turn.Lock(kTurn, 1, 0) == OS_STS_BUSY) {
        unused = 0;
        return false;
    }
    if (desk != OS_STS_BUSY || ++unused > kPatience)
        return true;
    m_turn.Unlock(kTurn, 1);
    return false;
}

// The others load their libraries afresh, and so find out that somebody at the desk waits. False, and nobody is disturbed,
// while another one sits there: he keeps his turn.
bool CBackgroundProcess::AskForTurn()
{
    {
        const std::lock_guard lock(m_lock);
        if (!m_atdesk || m_turn.Lock(kDesk, 1, 0) != OS_STS_SUCCESS)
            return false;
    }
    CInterProcess::Send(VEL_IPCMODE_DESKTOP, VEL_IPCDESTINATION_ALLBUTUS, VEL_IPCACTION_START, CVelmond::GetUsername());
    return true;
}

bool CBackgroundProcess::AwaitTurn()
{
    using Clock = std::chrono::steady_clock;
    constexpr std::chrono::milliseconds kLook(200);
    constexpr std::chrono::milliseconds kLookFromAfar(1000);  // who isn't at the desk may wait for days
    constexpr std::chrono::seconds kAsk(1);
    constexpr std::chrono::seconds kAskAgain(30);  // a message may get lost, and who has the turn be suspended for days
    int unused = 0;
    if (TakeTurn(unused))
        return true;
    const auto ask = [this](EINTERPROCESSACTION action) {
        if (m_interrupts)
            CInterProcess::Send(VEL_IPCMODE_DESKTOP, VEL_IPCDESTINATION_SPECIFICUSER, action, CVelmond::GetUsername());
    };
    VelSay("another velmond watches the scanners, so wait until it %s", m_interrupts ? "pauses" : "ends");
    ask(VEL_IPCACTION_PAUSE);
    const auto waits = [&] {
        std::unique_lock lock(m_lock);
        return !m_wake.wait_for(lock, m_atdesk ? kLook : kLookFromAfar, [this] { return !m_actions.empty(); });
    };
    bool taken = false;
    for (auto next = Clock::now() + kAsk; !taken && waits();) {
        taken = TakeTurn(unused);
        if (!taken && Clock::now() >= next && AskForTurn())
            next = Clock::now() + kAskAgain;
    }
    ask(VEL_IPCACTION_START);
    if (taken && m_interrupts)
        VelSay("the other velmond goes on when this one ends");
    return taken;
}

void CBackgroundProcess::LeaveTurn()
{
    const std::lock_guard lock(m_lock);
    if (m_turn.IsOpen())
        m_turn.Close();
}
