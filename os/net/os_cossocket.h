#pragma once
// One end of a channel: a listening endpoint, an accepted connection or a client. TCP, shared memory or message queues;
// also the handle of an HTTP request.

#include <sys/types.h>

#include <cstddef>
#include <cstdint>
#include <optional>

#include "os/core/os_def.h"

class COsSync;
class COsThread;

enum EOSSOCKETTYPE : int32_t {
    OS_SOCKETTYPE_UNDEFINED = 0,  // where a kind is asked for: the preferred one
    OS_SOCKETTYPE_TCPIP = 1,
    OS_SOCKETTYPE_SHAREDMEMORY_READONLY = 3,
    OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY = 4,
    OS_SOCKETTYPE_SHAREDMEMORY_READWRITE = 5,
    OS_SOCKETTYPE_MESSAGEQUEUE_READONLY = 6,
    OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY = 7,
    OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE = 8,
};

enum EOSSOCKETTLS : int32_t {
    OS_SOCKETTLS_UNDEFINED = 0,  // as OS_SOCKETTLS_TRY
    OS_SOCKETTLS_OFF = 1,
    OS_SOCKETTLS_ON = 2,
    OS_SOCKETTLS_TRY = 3,  // plain when the peer does not speak it
};

class COsSocketImpl;

// One thread at a time, but for HasPeerLeft, IsBroken, CancelSelect and HttpCancel. Time-outs are in milliseconds.
class COsSocket {
public:
    COsSocket();
    ~COsSocket();
    COsSocket(const COsSocket&) = delete;
    COsSocket& operator=(const COsSocket&) = delete;

    // ---- Server: Create, Listen, Accept ----

    // Port "0": any free one. With a listener, the object accepts one further connection on that one's port.
    EOSSTS Create(const char* a_szAddr, const char* a_szPort, EOSSOCKETTYPE a_esockettype, const char* a_szSocketName,
                  COsSocket* a_psocketListener = nullptr);
    EOSSTS Create(const char* a_szSocketName, EOSSOCKETTYPE a_esockettype);  // of the preferred type
    EOSSTS Listen(int a_iBacklog);
    // Time-out 0 waits without limit. The thread is the one that started the peer: with it, connections
    // of other users are turned away.
    EOSSTS Accept(unsigned a_uTimeout, COsThread* a_posthread = nullptr, COsSync* a_possync = nullptr,
                  bool a_blUnused = false);
    // Whose the other end of a TCP connection is. Nothing when it is closed already, or on another computer.
    std::optional<uid_t> GetPeerUser();
    // What a client passes to Connect.
    EOSSTS GetAddress(char* a_szAddr, size_t a_sizetAddr, char* a_szPort, size_t a_sizetPort);

    // ---- Client ----

    // A dotted IPv4 address, "@SHAREDMEMORY" or "@MESSAGEQUEUE". Time-out -1 waits without limit; the process id is
    // the peer's, 0 when it isn't watched.
    EOSSTS Connect(const char* a_szAddr, const char* a_szPort, const char* a_szSocketName = nullptr,
                   unsigned long a_ulPid = 0, bool a_blReserved = false, int a_iTimeout = -1, bool a_blLogErrors = true,
                   bool a_blUnused = false, EOSSOCKETTLS a_esockettls = OS_SOCKETTLS_OFF);

    // ---- Both ----

    // What is there, up to the size. OS_STS_OFFLINE when cancelled or the peer is lost, OS_STS_PROCESSEXITED when it
    // closed its end. Time-out 0 receives without a wait before it.
    EOSSTS Read(unsigned char* a_pu8Buffer, size_t a_sizetBuffer, size_t* a_psizetReceived, unsigned a_uTimeout,
                unsigned a_uUnused = 0, COsThread* a_posthread = nullptr, COsSync* a_possync = nullptr,
                bool a_blQuiet = false);
    // Into a cleared buffer, which a full one leaves without a terminating NUL.
    EOSSTS ReadString(char* a_szBuffer, size_t a_sizetBuffer, size_t* a_psizetReceived, unsigned a_uTimeout,
                      unsigned a_uUnused = 0, bool a_blUnused = false);
    // May take less than the size; the caller sends the rest.
    EOSSTS Write(const unsigned char* a_pu8Data, size_t a_sizetData, size_t* a_psizetWritten, unsigned a_uTimeout = 0,
                 unsigned a_uUnused = 0, bool a_blLogErrors = true);
    EOSSTS WriteString(const char* a_szText, size_t* a_psizetWritten, bool a_blLogErrors = true);
    EOSSTS SetBufferSizes(size_t a_sizetSend, size_t a_sizetReceive);
    EOSSTS GetBufferSizes(size_t* a_psizetSend, size_t* a_psizetReceive);
    void LimitUnsent(size_t bytes);  // TCP: a write takes nothing while so much waits for the peer, whatever the buffers
    // TCP: a peer that is silent for so long is asked every second whether it is there; the connection ends when its
    // computer has answered nothing until the limit. Both in seconds.
    void ExpectLife(int silence, int limit);
    bool HasPeerLeft();   // TCP: the peer has closed, or is lost. From any thread; reads nothing
    bool IsBroken();      // TCP: only the latter
    void CancelSelect();  // from any thread: ends the current wait, or the next one
    void ForgetCancel();  // the next one goes on after all
    EOSSTS Close(bool a_blGraceful);

    void MonitorChildProcess(unsigned long a_ulPid);  // its end ends message-queue reads
    int IsSecure();
    void SetRetry(int a_iRetry);
    int GetRetry();
    void SetSleepTime(int a_iSleepTime);
    int GetSleepTime();
    int GetSocketListen();
    static EOSSOCKETTYPE GetPreferredSocketType();

    // ---- HTTP ----

    // "GET", "POST" or "DELETE". The response is a tracked text of less than 2 MiB that the caller frees. Success whatever
    // the HTTP status; OS_STS_FAIL for a failed transfer, also a time-out (5 s at least); OS_STS_OFFLINE after
    // HttpCancel(true); OS_STS_CANCEL while another request runs on the object, and after the services have stopped.
    EOSSTS HttpRequest(const char* a_szUrl, const char* a_szMethod, const void* a_pvBody, size_t a_sizetBody,
                       void** a_ppvResponse, size_t* a_psizetResponse, unsigned a_uTimeout, EOSSTS (*a_pfnUnused)(void*),
                       void* a_pvUnused, int* a_piHttpStatus);
    bool HttpFoundServer();           // false when the last request knew no address of its server, so asked nobody
    void HttpCancel(bool a_blClose);  // ends the running request at once; true: later ones are refused too

    // ---- The network ----

    static EOSSTS GetIPv4(const char* a_szName, char* a_szAddr, size_t a_sizetAddr, const char* a_szUnused = nullptr);
    static EOSSTS GetDnsName(const char* a_szAddr, char* a_szName, size_t a_sizetName);
    static EOSSTS Ping(const char* a_szHost, int a_iTries, int a_iWait);
    static bool CheckMacAddressPrefix(const char* a_szPrefix);
    static bool IsPilvoOstrimNetwork(bool a_blDeveloper);
    static EOSSTS FirewallAddApplication(const char*, const char*, const char*, const char*, const char*, bool);

private:
    COsSocketImpl* m_possocketimpl;
};

// A line in socketsidelog.txt beside the log, with errno. Levels up to 1 are written only when errno tells of a failure.
void SideLog(int level, const char* sourceFile, int line, const char* format, ...) __attribute__((format(printf, 4, 5)));

// Called by the start and the stop of the services.
void OsSocketOsServicesStart();
bool OsSocketInitializeStatic();
void OsSocketCleanupStatic();
