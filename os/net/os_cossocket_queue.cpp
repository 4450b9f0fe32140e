#define OS_UNIT "os_cossocket"
// Channels over message queues: one queue for each direction.

#include <fcntl.h>
#include <mqueue.h>
#include <signal.h>
#include <sys/wait.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <filesystem>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/net/os_cossocketimpl.h"

namespace {

constexpr long kQueueMessageBytes = 1024;
constexpr unsigned kQueuePriority = 1;
constexpr unsigned kQueueShortestWaitMs = 10000;
constexpr int kQueueLookMs = 1000;  // how often a reader looks whether its peer lives

std::string QueueName(const SocketLocalSide& side)
{
    return "/" + std::filesystem::path(side.path).filename().string();
}

int QueueBudget(unsigned timeout)
{
    return static_cast<int>(std::clamp<unsigned>(timeout, kQueueShortestWaitMs, INT_MAX));
}

size_t QueueMessageBytes(const SocketLocalSide& side)
{
    mq_attr attributes{};
    return mq_getattr(side.queue.Get(), &attributes) == 0 ? attributes.mq_msgsize : kQueueMessageBytes;
}

bool QueueProcessIsGone(unsigned long pid)
{
    return pid && kill(static_cast<pid_t>(pid), 0) != 0 && errno == ESRCH;
}

// A connector takes the name away, so that nobody can open the queue after him.
bool QueueOpen(SocketLocalSide& side, int access, const mq_attr* creation)
{
    const std::string name = QueueName(side);
    side.queue.Reset(creation ? mq_open(name.c_str(), access | O_CREAT | O_EXCL, 0600, creation)
                              : mq_open(name.c_str(), access));
    if (side.queue && !creation)
        mq_unlink(name.c_str());
    return static_cast<bool>(side.queue);
}

}  // namespace

EOSSTS COsSocketImpl::QueuesOpen(bool create)
{
    const mq_attr attributes = {.mq_maxmsg = OsCfgNumber(OS_CFGTAG_FORCEMAXMSG), .mq_msgsize = kQueueMessageBytes};
    if (LocalReads())
        OsLogDebug("m_aszFilename[OS_SOCKETTYPE_MESSAGEQUEUE_READONLY]....<%s>", m_reading.path.c_str());
    if (LocalWrites())
        OsLogDebug("m_aszFilename[OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY]...<%s>", m_writing.path.c_str());
    if (create) {
        OsLogDebug("mq_flags..............................................%ld", attributes.mq_flags);
        OsLogDebug("mq_maxmsg.............................................%ld", attributes.mq_maxmsg);
        OsLogDebug("mq_msgsize............................................%ld", attributes.mq_msgsize);
        OsLogDebug("mq_curmsgs............................................%ld", attributes.mq_curmsgs);
    }

    const mq_attr* const creation = create ? &attributes : nullptr;
    const bool readFails = LocalReads() && !QueueOpen(m_reading, O_RDONLY | O_NONBLOCK, creation);
    if (!readFails && (!LocalWrites() || QueueOpen(m_writing, O_WRONLY, creation)))
        return OS_STS_SUCCESS;
    if (m_esockettype != OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE)
        OsLogError("mq_open failed...<%s>", (readFails ? m_reading : m_writing).path.c_str());
    else
        OsLogError(readFails ? "mq_open read failed..." : "mq_open write failed...");
    return OS_STS_FAIL;
}

void COsSocketImpl::QueuesClose()
{
    for (SocketLocalSide* const side : {&m_reading, &m_writing}) {
        if (side->queue)
            mq_unlink(QueueName(*side).c_str());
        side->queue.Reset();
    }
}

// A child's exit status stays with whoever started it.
bool COsSocketImpl::QueuePeerHasEnded()
{
    if (!m_blWatchesChild || !m_ulWatchedPid) {
        const bool gone = QueueProcessIsGone(m_ulWatchedPid);
        if (gone)
            OsLogDebug("The remote process has died...");
        return gone;
    }
    const int child = static_cast<int>(m_ulWatchedPid);
    siginfo_t end{};
    if (waitid(P_PID, child, &end, WEXITED | WNOHANG | WNOWAIT) != 0)
        OsLogError("waitpid failed...%d", child);
    else if (end.si_pid != 0)
        OsLogDebug("process has exited...%d", child);
    else
        return false;
    m_ulWatchedPid = 0;
    return true;
}

// One message. What a peer sent before its end still arrives.
EOSSTS COsSocketImpl::QueueRead(unsigned char* buffer, size_t size, size_t* received, unsigned timeout)
{
    if (size < QueueMessageBytes(m_reading)) {
        OsLogError("sock>>> read: the buffer is shorter than a message...%zu", size);
        return OS_STS_BADARG;
    }
    const SocketDeadline deadline(QueueBudget(timeout));
    for (bool peerEnded = false; !m_blCancel;) {
        if (const ssize_t count = mq_receive(m_reading.queue.Get(), reinterpret_cast<char*>(buffer), size, nullptr);
            count >= 0) {
            *received = count;
            return OS_STS_SUCCESS;
        }
        if (errno != EAGAIN) {
            OsLogError("mq_timedreceive failed...");
            return OS_STS_FAIL;
        }
        if (peerEnded)
            return OS_STS_PROCESSEXITED;
        if (deadline.Left() == 0) {
            OsLogError("mq_timedsend timeout...%u", timeout);
            return OS_STS_TIMEOUT;
        }
        peerEnded = QueuePeerHasEnded();
        pollfd waits[] = {{m_reading.queue.Get(), POLLIN, 0}, {m_descriptorWakeRead.Get(), POLLIN, 0}};
        poll(waits, std::size(waits), peerEnded ? 0 : std::min(deadline.Left(), kQueueLookMs));
    }
    OsLogDebug("Socket read canceled...");
    ForgetCancel();
    return OS_STS_CANCEL;
}

EOSSTS COsSocketImpl::QueueWrite(const unsigned char* data, size_t size, size_t* written, unsigned timeout)
{
    const int budget = QueueBudget(timeout);
    timespec deadline;
    COsTime::CalculateTimeSpec(&deadline, budget);
    const size_t longest = QueueMessageBytes(m_writing);
    for (size_t sent = 0; sent < size;) {
        if (QueueProcessIsGone(m_ulWatchedPid)) {
            OsLogDebug("Our parent process has died...");
            return OS_STS_PROCESSEXITED;
        }
        const size_t count = std::min(longest, size - sent);
        const char* const message = reinterpret_cast<const char*>(data + sent);
        if (mq_timedsend(m_writing.queue.Get(), message, count, kQueuePriority, &deadline) == 0) {
            sent += count;
        } else if (errno == ETIMEDOUT) {
            OsLogError("mq_timedsend timeout...%u %u", timeout, static_cast<unsigned>(budget));
            return OS_STS_TIMEOUT;
        } else if (errno != EINTR) {
            OsLogError("mq_timedsend failed...");
            return OS_STS_FAIL;
        }
    }
    *written = size;
    return OS_STS_SUCCESS;
}
