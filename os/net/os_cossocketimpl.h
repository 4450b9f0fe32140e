#pragma once
// What a COsSocket holds.

#include <netinet/in.h>
#include <poll.h>
#include <signal.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "os/core/os_guards.h"
#include "os/core/threads/os_cossync.h"
#include "os/net/os_cossocket.h"

class SocketRing;
struct SocketTlsLibrary;

// What stands for the address of a local channel.
inline constexpr char kSocketSharedMemory[] = "@SHAREDMEMORY";
inline constexpr char kSocketMessageQueue[] = "@MESSAGEQUEUE";

std::string SocketInLogFolder(const char* name);
void SocketAppendToLogFile(const char* name, const std::string& text);
std::optional<uid_t> SocketPeerUser(int connected);

// The end of a wait. A time below 0 means none.
class SocketDeadline {
public:
    explicit SocketDeadline(int ms);
    int Left() const;  // milliseconds, as poll takes them

private:
    bool m_forever;
    std::chrono::steady_clock::time_point m_end;
};

// While it lives, a library's write to a peer that is gone raises no SIGPIPE in the calling thread. The host's handlers
// stay as they are, and so does errno.
class SocketNoSigpipe {
public:
    SocketNoSigpipe();
    ~SocketNoSigpipe();
    SocketNoSigpipe(const SocketNoSigpipe&) = delete;
    SocketNoSigpipe& operator=(const SocketNoSigpipe&) = delete;

private:
    sigset_t m_pipe;
    bool m_wasBlocked;
    bool m_wasPending;  // then the signal is the host's own
};

// Lets one HTTP request in at a time, and lets any thread end it.
class SocketHttpGate {
public:
    ~SocketHttpGate();  // ends the running request, and waits for it

    EOSSTS Enter();               // OS_STS_BUSY while another request runs
    EOSSTS Leave(EOSSTS result);  // the request's result, or the refusal that came meanwhile
    bool Watch(int socket);       // one of the running request; false when that is abandoned already
    bool IsAbandoned() const { return m_abandoned; }
    bool HasWatched() const { return m_watched; }  // any socket of the last request
    void Cancel(bool close);

private:
    EOSSTS Refusal() const;
    void Abandon();

    std::mutex m_lock;
    std::condition_variable m_left;
    bool m_busy = false;
    bool m_closed = false;
    bool m_destroying = false;
    std::atomic<bool> m_abandoned = false;
    std::atomic<bool> m_watched = false;
    std::vector<OsDescriptor> m_sockets;  // duplicates: the request closes its own whenever it likes
};

// One direction of a local channel. While it is open it has a ring or a queue.
struct SocketLocalSide {
    std::string path;
    std::shared_ptr<SocketRing> ring;
    OsDescriptor queue;
};

class COsSocketImpl {
public:
    COsSocketImpl();

    std::atomic<EOSSOCKETTYPE> m_esockettype = OS_SOCKETTYPE_UNDEFINED;
    int m_iRetry = 8;        // further attempts of a send that would block
    int m_iSleepTime = 100;  // ms between them

    // ---- TCP ----

    char m_szAddr[512] = "";
    uint16_t m_u16Port = 0;
    std::atomic<int> m_iListen = -1;
    std::atomic<int> m_iConnected = -1;
    bool m_blOwnsListener = false;  // else the descriptor is another object's

    // The connected descriptor, else the listening one, else -1.
    int Descriptor() const;
    void CloseListener();

    // Waits until the descriptor has one of the events of poll, and tells which. Else OS_STS_TIMEOUT, OS_STS_CANCEL, or
    // OS_STS_BADARG without a descriptor. A time-out below 0 is none. Only waits for input notice a cancel at once,
    // others within a second.
    EOSSTS Select(short events, short* happened, int timeout, bool logerrors);
    // Connects the descriptor within the time.
    bool ConnectWithin(int descriptor, const sockaddr_in& address, int timeout);
    // OS_STS_RETRY when TLS has nothing for the caller yet.
    EOSSTS Receive(unsigned char* buffer, size_t size, size_t* received);
    ssize_t Send(const unsigned char* data, size_t size);
    void DumpTraffic(bool written, const unsigned char* data, size_t size);

    // ---- Cancellation: the mark and the byte in the pipe come and go together ----

    std::atomic<bool> m_blCancel = false;
    std::atomic<bool> m_blDestroying = false;
    OsDescriptor m_descriptorWakeRead;
    OsDescriptor m_descriptorWakeWrite;
    OsSpinWord m_pvCancelLock = nullptr;

    void Cancel();
    void ForgetCancel();
    bool IsCancelled() const { return m_blCancel || m_blDestroying; }

    // ---- TLS: its descriptor never blocks ----

    std::atomic<void*> m_pvTls = nullptr;  // the connection's, null for a plain one
    std::shared_ptr<SocketTlsLibrary> m_tlsLibrary;
    std::optional<int> m_tlsEnd;  // what the read answered that found the connection ended
    std::mutex m_tlsLock;         // held for each step, so that a close never frees the connection under a reader

    EOSSTS ConnectTls(int timeout);
    // As recv and send answer.
    int TlsRead(unsigned char* buffer, size_t size);
    int TlsWrite(const unsigned char* data, size_t size);
    void TlsClose();
    static void TlsCleanupStatic();

    // ---- HTTP ----

    SocketHttpGate m_http;

    static void HttpCleanupStatic();

    // ---- Shared memory and message queues: the types from OS_SOCKETTYPE_SHAREDMEMORY_READONLY on ----

    unsigned long m_ulWatchedPid = 0;  // its end ends the use of a queue
    bool m_blWatchesChild = false;

    bool IsLocalChannel() const
    {
        return m_esockettype >= OS_SOCKETTYPE_SHAREDMEMORY_READONLY && m_esockettype <= OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE;
    }

    EOSSTS LocalOpen(const char* addr, const char* port, const char* socketname, bool create);
    EOSSTS LocalAccept(unsigned timeout, COsThread* thread);
    EOSSTS LocalConnect(const char* addr, const char* names, const char* socketname, unsigned long pid);
    EOSSTS LocalRead(unsigned char* buffer, size_t size, size_t* received, unsigned timeout);
    EOSSTS LocalWrite(const unsigned char* data, size_t size, size_t* written, unsigned timeout);
    EOSSTS LocalGetAddress(char* addr, size_t addrsize, char* port, size_t portsize);
    void LocalCancel();
    void LocalClose();

private:
    template <class Step>
    int TlsStep(Step step);
    void TlsFree();

    bool UsesRings() const { return m_esockettype <= OS_SOCKETTYPE_SHAREDMEMORY_READWRITE; }
    bool LocalReads() const;
    bool LocalWrites() const;
    void SetSharedFilename(const char* addr, const char* port, const char* socketname, bool create);
    EOSSTS CreateSharedMemory(SocketLocalSide& side, bool create);
    EOSSTS RingsWatch(unsigned long peer);
    EOSSTS QueuesOpen(bool create);
    void QueuesClose();
    bool QueuePeerHasEnded();
    EOSSTS QueueRead(unsigned char* buffer, size_t size, size_t* received, unsigned timeout);
    EOSSTS QueueWrite(const unsigned char* data, size_t size, size_t* written, unsigned timeout);

    SocketLocalSide m_reading;
    SocketLocalSide m_writing;
    std::mutex m_ringsLock;  // a cancel from another thread meets no ring that comes or goes
};
