#define OS_UNIT "vel_cbackgroundprocess"
// One worker at a time.

#include "apps/velmond/vel_cbackgroundprocess.h"
#include "apps/velmond/vel_cprojectinstaller.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_log.h"

// Without the file nobody can be waited for.
bool CBackgroundProcess::TakeTurn()
{
    if (!m_turn.IsOpen()) {
        const std::string path =
            CInterProcess::GetFolder() + "/" + CProjectInstaller::GetScannerServiceName() + "#turn.lock";
        if (m_turn.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) != OS_STS_SUCCESS)
            return true;
    }
    return m_turn.Lock(0, 1, 0) != OS_STS_BUSY;
}

bool CBackgroundProcess::AwaitTurn()
{
    constexpr std::chrono::milliseconds kLook(200);
    if (TakeTurn())
        return true;
    const auto ask = [this](EINTERPROCESSACTION action) {
        if (m_interrupts)
            CInterProcess::Send(VEL_IPCMODE_DESKTOP, VEL_IPCDESTINATION_SPECIFICUSER, action, CVelmond::GetUsername());
    };
    VelSay("another velmond watches the scanners, so wait until it %s", m_interrupts ? "pauses" : "ends");
    ask(VEL_IPCACTION_PAUSE);
    bool taken = false;
    {
        std::unique_lock lock(m_lock);
        while (m_actions.empty() && !(taken = TakeTurn()))
            m_wake.wait_for(lock, kLook);
    }
    ask(VEL_IPCACTION_START);
    if (taken && m_interrupts)
        VelSay("the other velmond goes on when this one ends");
    return taken;
}

void CBackgroundProcess::LeaveTurn()
{
    if (m_turn.IsOpen())
        m_turn.Close();
}
