#define OS_UNIT "os_costhread"
// The child process of a COsThread after its start: its state, its end, its output.

#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstring>

#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"
#include "os/core/threads/os_costhreadimpl.h"

static constexpr size_t kChildLines = 65536;  // output that may wait for its line feed

// Children that have outlived their owners; 0: none.
static std::atomic<pid_t> s_childrenLeft[16];

OsChildProcess::~OsChildProcess()
{
    const OsCancelOff whole;
    ReapLeft();
    if (!m_pid || Reap() != Reaped::Running)
        return;
    for (std::atomic<pid_t>& left : s_childrenLeft)
        if (pid_t none = 0; left.compare_exchange_strong(none, m_pid))
            return;
}

void OsChildProcess::ReapLeft()
{
    for (std::atomic<pid_t>& left : s_childrenLeft)
        if (pid_t pid = left; pid && waitpid(pid, nullptr, WNOHANG) != 0)
            left.compare_exchange_strong(pid, 0);
}

// Only the owner takes the exit status. Who is no child of ours (a detached program) counts as failed.
OsChildProcess::Reaped OsChildProcess::Reap()
{
    int status = 0;
    const pid_t ended = waitpid(m_pid, &status, WNOHANG);
    if (ended == 0)
        return Reaped::Running;
    m_pid = 0;
    if (ended < 0)
        return Reaped::Failed;
    m_exitcode = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return Reaped::Ended;
}

bool OsChildProcess::IsGoneOrReplaced()
{
    const long long starttime = OsGetProcessFacts(static_cast<unsigned long>(m_pid)).starttime;
    if (starttime == m_starttime)
        return false;
    if (starttime == 0)
        OsLogDebug("process not found...%llu", RecordedProcessId());
    else
        OsLogDebug("not our process...%llu", RecordedProcessId());
    return true;
}

bool OsChildProcess::IsRunning()
{
    const unsigned long long pid = RecordedProcessId();
    if (!pid)
        return false;
    const Reaped reaped = Reap();
    if (reaped == Reaped::Failed)
        OsLogError("waitpid failed...%llu", pid);
    else if (reaped == Reaped::Ended)
        OsLogDebug("process has exited...%llu", pid);
    return reaped == Reaped::Running;
}

unsigned long long OsChildProcess::ProcessId()
{
    return IsRunning() ? RecordedProcessId() : 0;
}

EOSSTS OsChildProcess::Wait(int ms)
{
    constexpr int kLongestPauseMs = 100;
    if (!m_pid)
        return OS_STS_SUCCESS;
    if (IsGoneOrReplaced()) {
        Reap();
        m_pid = 0;
        return OS_STS_SUCCESS;
    }
    OsLogDebug("waiting for process to exit...%llu", RecordedProcessId());
    // Most children end soon: look often at first.
    int waited = 0;
    for (int pause = 1; Reap() == Reaped::Running; pause = std::min(2 * pause, kLongestPauseMs)) {
        if (ms >= 0 && waited >= ms)
            return OS_STS_TIMEOUT;
        const int step = ms < 0 ? pause : std::min(pause, ms - waited);
        COsTime::Sleep(step, OS_UNIT, __LINE__);
        waited += step;
    }
    return OS_STS_SUCCESS;
}

// First held still, so that it starts nothing new, then killed.
EOSSTS OsChildProcess::Stop(int ms)
{
    if (!IsRunning())
        return OS_STS_SUCCESS;
    if (kill(m_pid, SIGSTOP) == 0)
        if (const EOSSTS status = Wait(ms); status != OS_STS_TIMEOUT)
            return status;
    if (kill(m_pid, SIGKILL) != 0)
        return OS_STS_FAIL;
    return Wait(ms);
}

// ---- Pipes ----

// ms below 0: without limit.
OsChildProcess::Ready OsChildProcess::WaitForOutput(int ms)
{
    using Clock = std::chrono::steady_clock;
    const Clock::time_point end = Clock::now() + std::chrono::milliseconds(std::max(ms, 0));
    pollfd streams[] = {{m_cancel.Get(), POLLIN, 0}, {m_output.Get(), POLLIN, 0}};
    int left = ms;
    int ready;
    while ((ready = poll(streams, std::size(streams), left)) < 0 && errno == EINTR)
        if (ms >= 0)
            left = static_cast<int>(
                std::max<long long>(0, std::chrono::duration_cast<std::chrono::milliseconds>(end - Clock::now()).count()));
    if (ready < 0)
        return Ready::Failed;
    if (streams[0].revents)
        return Ready::Cancelled;
    return streams[1].revents ? Ready::Output : Ready::Timeout;
}

EOSSTS OsChildProcess::Read(unsigned char* buffer, unsigned long size, unsigned long* count, int ms)
{
    *count = 0;
    if (!m_output) {
        OsLogError("thr>>> not set up for standard io...");
        return OS_STS_FAIL;
    }
    switch (ms < 0 ? Ready::Failed : WaitForOutput(ms)) {
    case Ready::Failed: OsLogError("thr>>> select failed..."); return OS_STS_FAIL;
    case Ready::Cancelled: OsLogDebug("thr>>> select canceled..."); return OS_STS_CANCEL;
    case Ready::Timeout: return OS_STS_TIMEOUT;
    case Ready::Output: break;
    }
    const ssize_t got = read(m_output.Get(), buffer, size);
    if (got == 0) {
        OsLogDebug("thr>>> pipe closed...");
        return OS_STS_CANCEL;
    }
    *count = got > 0 ? static_cast<unsigned long>(got) : 0;
    return OS_STS_SUCCESS;
}

EOSSTS OsChildProcess::ReadLine(unsigned char* buffer, unsigned long size, unsigned long* count, int ms)
{
    *count = 0;
    if (!m_output) {
        OsLogError("thr>>> not set up for standard io...");
        return OS_STS_FAIL;
    }
    memset(buffer, 0, size);
    for (;;) {
        const size_t feed = m_lines.find('\n');
        // Output that fills the buffer without any line feed is handed over as one line.
        const size_t length = feed != std::string::npos ? feed + 1 : m_lines.size() == kChildLines ? kChildLines : 0;
        if (length >= size && length) {
            OsLogError("Buffer is too small...%u %u", static_cast<unsigned int>(length), static_cast<unsigned int>(size));
            return OS_STS_FAIL;
        }
        if (length) {
            memcpy(buffer, m_lines.data(), length);
            m_lines.erase(0, length);
            *count = length;
            return OS_STS_SUCCESS;
        }

        switch (WaitForOutput(ms)) {
        case Ready::Failed: OsLogDebug("thr>>> select failed (process exited?)...%d", errno); return OS_STS_PROCESSEXITED;
        case Ready::Cancelled: OsLogDebug("thr>>> select canceled..."); return OS_STS_CANCEL;
        case Ready::Timeout: return OS_STS_TIMEOUT;
        case Ready::Output: break;
        }
        char chunk[4096];
        const ssize_t got = read(m_output.Get(), chunk, std::min(sizeof chunk, kChildLines - m_lines.size()));
        if (got > 0)
            m_lines.append(chunk, static_cast<size_t>(got));
        if (got == 0) {
            OsLogDebug("thr>>> pipe closed...");
            return OS_STS_PROCESSEXITED;
        }
    }
}

EOSSTS OsChildProcess::Write(const unsigned char* data, unsigned long length, unsigned long* count)
{
    *count = 0;
    if (!m_input) {
        OsLogError("thr>>> not set up for standard io...");
        return OS_STS_FAIL;
    }
    while (*count < length) {
        const ssize_t written = write(m_input.Get(), data + *count, length - *count);
        if (written < 0 && errno == EINTR)
            continue;
        if (written < 0)
            return OS_STS_FAIL;
        *count += static_cast<unsigned long>(written);
    }
    if (length == 0) {
        OsLogDebug("thr>>> pipe closed...");
        return OS_STS_CANCEL;
    }
    return OS_STS_SUCCESS;
}

void OsChildProcess::ReadCancel()
{
    const std::lock_guard lock(m_pipes);
    static constexpr char kCancel[] = "X@X@X";
    if (!m_cancelwrite || write(m_cancelwrite.Get(), kCancel, sizeof kCancel) < 0)
        OsLogDebug("thr>>> not set up for standard io...");
}
