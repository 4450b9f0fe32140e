#define OS_UNIT "os_cosusbhttp"

#include "os/monitor/panel/os_usbhandover.h"

#include <algorithm>
#include <climits>
#include <cstdlib>

#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"
#include "os/core/threads/os_costhread.h"
#include "os/monitor/os_monitorhabits.h"
#include "os/usb/os_cosusb.h"

namespace {

constexpr int kHandOverLockMs = 1000;
constexpr int kHandOverUnlocks = 3;  // the lock is counted, and the open has taken it more than once
constexpr int kHandOverNamesakes = 8;
constexpr std::chrono::seconds kHandOverLatePresses{1};

bool HandOverIsRunning(unsigned long pid)
{
    return pid > 0 && pid <= INT_MAX && COsThread::IsProcessRunning(pid);
}

// Whether it is the program that has written this, and not a later one with its number.
bool HandOverIsProgram(unsigned long pid, const char* info)
{
    if (!HandOverIsRunning(pid))
        return false;
    // Of another user's program nothing else can be seen for sure.
    const long long starttime = strtoll(OsUsbElement(info, "starttime").c_str(), nullptr, 10);
    if (starttime > 0)
        return starttime == OsGetProcessFacts(pid).starttime;
    const std::string path = OsUsbElement(info, "path");
    if (path.empty())
        return false;
    // It may have been started under another name: through a link, or as the interpreter of a script.
    char file[PATH_MAX] = "";
    if (readlink(OsMonitorFormat("/proc/%lu/exe", pid).c_str(), file, sizeof file - 1) > 0 && path == file)
        return true;
    unsigned long namesakes[kHandOverNamesakes] = {};
    COsThread::FindProcessByName(std::string(OsCfgNameOf(path)).c_str(), false, namesakes, kHandOverNamesakes, nullptr,
                                 /*ignoreself=*/false, OS_STS_FILE_NOTFOUND);
    return std::ranges::count(namesakes, pid) > 0;
}

}  // namespace

void OsUsbHandOver::Begin(COsUsb* transport, std::string programinfo)
{
    m_transport = transport;
    m_programinfo = std::move(programinfo);
    m_suspended = m_forpress = m_used = false;
    m_back = {};
    m_applications.clear();
}

void OsUsbHandOver::SuspendForPress()
{
    m_started = kAwaited;
    m_forpress = true;
    Suspend();
}

void OsUsbHandOver::SetStartedProgram(unsigned long pid)
{
    m_started = pid;
}

bool OsUsbHandOver::HoldScanner()
{
    CheckProgramInfo();
    if (!m_suspended)
        return true;
    if (const unsigned long started = m_started; m_forpress && (started == kAwaited || HandOverIsRunning(started)))
        return false;
    m_used |= m_forpress && m_started > 0 && m_started <= INT_MAX;
    m_forpress = false;
    std::erase_if(m_applications, [](unsigned long pid) { return !HandOverIsRunning(pid); });
    // A child of theirs may still have the lock.
    m_suspended = !m_applications.empty() || m_transport->Lock(0) != OS_STS_SUCCESS;
    if (!m_suspended && std::exchange(m_used, false))
        m_back = std::chrono::steady_clock::now();
    return !m_suspended;
}

bool OsUsbHandOver::IsJustBack() const
{
    return m_back != std::chrono::steady_clock::time_point{} &&
           std::chrono::steady_clock::now() - m_back < kHandOverLatePresses;
}

// The application waits until the file is gone.
void OsUsbHandOver::CheckProgramInfo()
{
    if (!COsFile::Exists(m_programinfo.c_str()))
        return;
    OsLogDebug("event>>> program detected, checking to see if it's running...");
    char info[4096];
    const EOSSTS read =
        COsFile::ReadFile(m_programinfo.c_str(), info, /*quiet=*/true, sizeof info, /*count=*/nullptr, kHandOverLockMs);
    if (read == OS_STS_SUCCESS && !*info)
        return;  // it is just being written

    const unsigned long pid = strtoul(OsUsbElement(info, "pid").c_str(), nullptr, 10);
    if (HandOverIsProgram(pid, info)) {
        OsLogDebug("event>>> program is running, unlocking so it can continue...");
        if (std::ranges::count(m_applications, pid) == 0)
            m_applications.push_back(pid);
        m_used = true;
        m_forpress = false;  // it stands for the program that started it, which may run on without the scanner
        Suspend();
    }
    COsFile::Delete(m_programinfo.c_str(), OS_FILETYPE_FILE);
}

void OsUsbHandOver::Suspend()
{
    if (std::exchange(m_suspended, true))
        return;
    for (int unlock = 0; unlock < kHandOverUnlocks; ++unlock)
        m_transport->Unlock();
}
