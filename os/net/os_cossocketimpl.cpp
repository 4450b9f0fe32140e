#define OS_UNIT "os_cossocket"

#include "os/net/os_cossocketimpl.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/in.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr int kSocketSliceMs = 1000;        // of a wait, so that it notices when its descriptor is gone
constexpr size_t kSocketDumpBytes = 21840;  // of one record of traffic

std::atomic<int> s_iSocketDumpRecord = 0;

}  // namespace

std::string SocketInLogFolder(const char* name)
{
    return std::filesystem::path(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY)) / name;
}

void SocketAppendToLogFile(const char* name, const std::string& text)
{
    COsFile::WriteFile(SocketInLogFolder(name).c_str(), text.data(), /*quiet=*/true, /*flush=*/false, /*locktimeout=*/-1,
                       text.size(), /*append=*/true);
}

SocketNoSigpipe::SocketNoSigpipe()
{
    sigemptyset(&m_pipe);
    sigaddset(&m_pipe, SIGPIPE);
    sigset_t signals;
    pthread_sigmask(SIG_BLOCK, &m_pipe, &signals);
    m_wasBlocked = sigismember(&signals, SIGPIPE);
    m_wasPending = m_wasBlocked && sigpending(&signals) == 0 && sigismember(&signals, SIGPIPE);
}

SocketNoSigpipe::~SocketNoSigpipe()
{
    constexpr timespec kAtOnce = {};
    const int error = errno;
    if (!m_wasPending)
        sigtimedwait(&m_pipe, nullptr, &kAtOnce);
    if (!m_wasBlocked)
        pthread_sigmask(SIG_UNBLOCK, &m_pipe, nullptr);
    errno = error;
}

SocketDeadline::SocketDeadline(int ms)
    : m_forever(ms < 0), m_end(std::chrono::steady_clock::now() + std::chrono::milliseconds(ms))
{
}

int SocketDeadline::Left() const
{
    if (m_forever)
        return -1;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(m_end - std::chrono::steady_clock::now());
    return std::max(0, static_cast<int>(left.count()));
}

COsSocketImpl::COsSocketImpl()
{
    int ends[2];
    if (pipe2(ends, O_CLOEXEC | O_NONBLOCK) != 0)
        return;
    m_descriptorWakeRead.Reset(ends[0]);
    m_descriptorWakeWrite.Reset(ends[1]);
}

int COsSocketImpl::Descriptor() const
{
    const int connected = m_iConnected;
    return connected >= 0 ? connected : m_iListen.load();
}

void COsSocketImpl::CloseListener()
{
    const int listener = m_iListen.exchange(-1);
    if (listener >= 0 && m_blOwnsListener)
        close(listener);
    m_blOwnsListener = false;
}

void COsSocketImpl::Cancel()
{
    {
        const OsSpinGuard whole(m_pvCancelLock);
        m_blCancel = true;
        if (write(m_descriptorWakeWrite.Get(), "\n", 1) != 1)
            errno = 0;  // the pipe is full: it wakes everybody already
    }
    if (IsLocalChannel())
        LocalCancel();
}

void COsSocketImpl::ForgetCancel()
{
    const OsSpinGuard whole(m_pvCancelLock);
    char bytes[16];
    while (read(m_descriptorWakeRead.Get(), bytes, sizeof(bytes)) > 0) {
    }
    m_blCancel = false;
}

EOSSTS COsSocketImpl::Select(short events, short* happened, int timeout, bool logerrors)
{
    const EOSSOCKETTYPE type = m_esockettype;
    if (type >= OS_SOCKETTYPE_SHAREDMEMORY_READONLY && type <= OS_SOCKETTYPE_SHAREDMEMORY_READWRITE)
        return OS_STS_SUCCESS;
    if (type != OS_SOCKETTYPE_TCPIP) {
        OsLogSerious("Unsupported...%d", type);
        return OS_STS_FAIL;
    }
    if (Descriptor() < 0) {
        if (logerrors)
            OsLogError("sock>>> select: must open a socket first...");
        return OS_STS_BADARG;
    }

    const SocketDeadline deadline(timeout == 0 ? 1 : timeout);
    for (int left = deadline.Left(); left != 0; left = deadline.Left()) {
        pollfd waits[] = {{Descriptor(), events, 0}, {m_descriptorWakeRead.Get(), POLLIN, 0}};
        const int slice = left < 0 ? kSocketSliceMs : std::min(left, kSocketSliceMs);
        const int ready = poll(waits, events & POLLIN ? 2 : 1, slice);
        if (m_blCancel || waits[1].revents) {
            OsLogDebug("sock>>> select: canceled...");
            ForgetCancel();
            return OS_STS_CANCEL;
        }
        if (ready < 0 && errno == EINTR)
            continue;
        if (ready < 0 || waits[0].fd < 0 || (waits[0].revents & POLLNVAL)) {
            if (logerrors)
                OsLogError("sock>>> select: select failed...");
            return OS_STS_FAIL;
        }
        if (waits[0].revents) {
            if (happened)
                *happened = waits[0].revents;
            return OS_STS_SUCCESS;
        }
    }
    if (logerrors)
        OsLogDebug("sock>>> select: select timeout...");
    return OS_STS_TIMEOUT;
}

bool COsSocketImpl::ConnectWithin(int descriptor, const sockaddr_in& address, int timeout)
{
    if (fcntl(descriptor, F_SETFL, O_NONBLOCK) != 0)
        return false;
    int error = connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof(address)) == 0 ? 0 : errno;
    if (error == EINPROGRESS || error == EAGAIN || error == EINTR) {
        const SocketDeadline deadline(timeout);
        pollfd waits[] = {{descriptor, POLLOUT, 0}, {m_descriptorWakeRead.Get(), POLLIN, 0}};
        int ready;
        do
            ready = poll(waits, std::size(waits), deadline.Left());
        while (ready < 0 && errno == EINTR);
        socklen_t size = sizeof(error);
        if (ready == 0)
            error = ETIMEDOUT;
        else if (waits[1].revents)
            error = ECANCELED;
        else if (ready < 0 || getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &size) != 0)
            error = errno;
    }
    const bool blocking = fcntl(descriptor, F_SETFL, 0) == 0;
    errno = error;
    return blocking && !error;
}

EOSSTS COsSocketImpl::Receive(unsigned char* buffer, size_t size, size_t* received)
{
    ssize_t count;
    if (m_pvTls) {
        count = TlsRead(buffer, size);
        if (count < 0 && errno == EAGAIN)
            return OS_STS_RETRY;
        if (count < 0) {
            OsLogError("sock>>> read: m_pfnsslread failed...%d", static_cast<int>(count));
            return OS_STS_OFFLINE;
        }
    } else {
        do
            count = recv(m_iConnected, buffer, size, 0);
        while (count < 0 && errno == EINTR);
        if (count < 0) {
            OsLogError("sock>>> read: recv failed...");
            return OS_STS_OFFLINE;
        }
    }
    if (count == 0 && size != 0) {
        OsLogDebug("The remote process has died...");
        return OS_STS_PROCESSEXITED;
    }
    if (static_cast<size_t>(count) < size)
        buffer[count] = '\0';  // many take what comes as text
    *received = count;
    return OS_STS_SUCCESS;
}

ssize_t COsSocketImpl::Send(const unsigned char* data, size_t size)
{
    if (m_pvTls)
        return TlsWrite(data, size);
    ssize_t sent;
    do
        sent = send(m_iConnected, data, size, MSG_DONTWAIT | MSG_NOSIGNAL);
    while (sent < 0 && errno == EINTR);
    return sent;
}

void COsSocketImpl::DumpTraffic(bool written, const unsigned char* data, size_t size)
{
    if (OsLogIsDebug() || strtol(OsCfgSetting(OS_CFGTAG_DEBUGSOCKETS), nullptr, 0) == 0)
        return;
    char name[64];
    snprintf(name, sizeof(name), "socket_%llu_%llu.log", COsThread::GetProcessId(), COsThread::GetThreadId());

    char begin[32] = "    rd:";
    if (written)
        snprintf(begin, sizeof(begin), "\n%03d wr:", ++s_iSocketDumpRecord);
    std::string record = begin;
    size = std::min(size, kSocketDumpBytes);
    record.reserve(record.size() + 3 * size + 1);
    for (size_t i = 0; i < size; ++i) {
        char byte[4];
        snprintf(byte, sizeof(byte), " %02x", data[i]);
        record += byte;
    }
    record += '\n';
    SocketAppendToLogFile(name, record);
}
