#pragma once
// What a COsSocket holds.

#include <netinet/in.h>
#include <poll.h>

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>

#include "os/core/os_cossync.h"
#include "os/core/os_guards.h"
#include "os/net/os_cossocket.h"

// The end of a wait. A time below 0 means none.
class SocketDeadline {
public:
    explicit SocketDeadline(int ms);
    int Left() const;  // milliseconds, as poll takes them

private:
    bool m_forever;
    std::chrono::steady_clock::time_point m_end;
};

class COsSocketImpl {
public:
    COsSocketImpl();

    std::atomic<EOSSOCKETTYPE> m_esockettype = OS_SOCKETTYPE_UNDEFINED;
    int m_iRetry = 8;        // further attempts of a send that would block
    int m_iSleepTime = 100;  // ms between them
    unsigned long m_ulWatchedPid = 0;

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

    // ---- TLS ----

    void* m_pvTls = nullptr;  // the connection's, null for a plain one

    EOSSTS ConnectTls(EOSSOCKETTLS tls);
    bool TlsHasData();
    int TlsRead(unsigned char* buffer, size_t size);
    int TlsWrite(const unsigned char* data, size_t size);
    void TlsClose();

    // ---- Shared memory and message queues: the types from OS_SOCKETTYPE_SHAREDMEMORY_READONLY on ----

    bool IsLocalChannel() const { return m_esockettype >= OS_SOCKETTYPE_SHAREDMEMORY_READONLY; }

    EOSSTS LocalCreate(const char* socketname);
    EOSSTS LocalAccept(unsigned timeout, COsThread* thread);
    EOSSTS LocalConnect(const char* names, const char* socketname, unsigned long pid, int timeout);
    EOSSTS LocalRead(unsigned char* buffer, size_t size, size_t* received, unsigned timeout);
    EOSSTS LocalWrite(const unsigned char* data, size_t size, size_t* written, bool logerrors);
    EOSSTS LocalGetAddress(char* addr, size_t addrsize, char* port, size_t portsize);
    void LocalCancel();
    void LocalClose();
};
