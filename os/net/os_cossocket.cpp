// Gives TCP connections and the local channels, shared memory and message queues, one interface
// for both ends. A server calls Create, Listen and Accept, a client calls Connect; then both use
// Read and Write and finish with Close. The socket's type, set when it is opened, decides whether
// a call goes to the implementation's Local methods or works on its listening and connected
// descriptors. Accept and Read wait in the implementation's Select, which CancelSelect can end
// from another thread. When opening a socket fails after its type was set, Close clears up what
// was there.
#define OS_UNIT "os_cossocket"

#include "os/net/os_cossocket.h"

#include <arpa/inet.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>
#include <unistd.h>
#include <csignal>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/net/os_cossocketimpl.h"

namespace {

constexpr char kSocketLoopback[] = "127.0.0.1";

std::atomic<EOSSOCKETTYPE> s_eossockettype = OS_SOCKETTYPE_UNDEFINED;  // the preferred one; undefined: not read yet

long SocketSetting(EOSCFGTAG tag, long withoutconfiguration)
{
    // Base 0 takes decimal, octal and hexadecimal: "0x10" is 16 and "010" is 8. The default counts
    // only without a configuration object; a text that isn't a number gives 0 instead.
    return g_poscfg ? strtol(g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, tag), nullptr, 0) : withoutconfiguration;
}

sockaddr_in SocketAddress(const char* addr, const char* port)
{
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(atoi(port)));
    // Understands dotted addresses only, so a host's name must have been looked up before it gets
    // here.
    address.sin_addr.s_addr = inet_addr(addr);
    OsLogDebug("sock>>> sin_family:%d sin_port:%04x sin_addr.s_addr:%08x", address.sin_family, address.sin_port,
               address.sin_addr.s_addr);
    return address;
}

// A peer that is gone must not end the process. Whoever has a handler of his own keeps it.
void SocketIgnoreSigpipe()
{
    struct sigaction current;
    // With a null second argument sigaction only reports the present handler; nothing changes
    // unless that is the default, which would end the process.
    if (sigaction(SIGPIPE, nullptr, &current) == 0 && current.sa_handler == SIG_DFL)
        signal(SIGPIPE, SIG_IGN);
}

// The configured size of both buffers; 0 when those of the caller count.
size_t SocketForcedBufferSize()
{
    const int32_t forced = static_cast<int32_t>(SocketSetting(OS_CFGTAG_FORCEMAXCHUNKSOCKET, 0));
    // The top bit switches the override on and the rest is the size: 0x80010000 becomes negative
    // as an int32_t and gives 65536, while 0x00010000 stays positive and gives 0, so the caller's
    // sizes count.
    return forced < 0 ? forced & INT32_MAX : 0;
}

// Pipes and channels carry messages one way: without this, each second one would wait for a delayed acknowledgement.
void SocketSendAtOnce(int descriptor)
{
    const int on = 1;
    setsockopt(descriptor, IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on));
}

// Any user can connect to a port of the loopback, and may be quicker than the program that we started.
bool SocketIsOurUsers(int connected, uint16_t port)
{
    const std::optional<uid_t> user = SocketPeerUser(connected);
    // An optional without a value differs from every user, so a peer whose user can't be found out
    // is turned away too.
    if (user != geteuid())
        OsLogError("sock>>> accept: turned away a peer that isn't our user's...%d %d", user ? static_cast<int>(*user) : -1,
                   port);
    return user == geteuid();
}

EOSSTS SocketUnsupportedType(EOSSOCKETTYPE type)
{
    OsLogSerious("Unsupported...%d", type);
    return OS_STS_FAIL;
}

}  // namespace

void OsSocketOsServicesStart() {}

bool OsSocketInitializeStatic()
{
    return true;
}

void OsSocketCleanupStatic()
{
    COsSocketImpl::TlsCleanupStatic();
    COsSocketImpl::HttpCleanupStatic();
}

COsSocket::COsSocket() : m_possocketimpl(OsNew<COsSocketImpl>()) {}

COsSocket::~COsSocket()
{
    if (!m_possocketimpl)
        return;
    // The thread must not be cancelled between closing the descriptors and freeing the object that
    // holds them.
    const OsCancelOff whole;
    m_possocketimpl->m_blDestroying = true;
    Close(false);
    OsDelete(m_possocketimpl);
}

EOSSOCKETTYPE COsSocket::GetPreferredSocketType()
{
    // Nothing locks the first reading: two threads may both get past this line, and each then
    // stores what it has read.
    if (s_eossockettype != OS_SOCKETTYPE_UNDEFINED)
        return s_eossockettype;
    const char* const text = COsCfg::SysConstGetValue("SocketType", "1");
    if (strcmp(text, "1") != 0)
        OsLogDebug("switching socket type to...<%s>", text);
    int type = atoi(text);
    // The number comes from a setting, so it is checked before the cast; one outside the known
    // types means TCP/IP.
    if (type < OS_SOCKETTYPE_TCPIP || type > OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE) {
        OsLogSerious("bad socket type, switching to TCP/IP...<%s>", text);
        type = OS_SOCKETTYPE_TCPIP;
    }
    s_eossockettype = static_cast<EOSSOCKETTYPE>(type);
    return s_eossockettype;
}

// ---- Server ----

EOSSTS COsSocket::Create(const char* a_szSocketName, EOSSOCKETTYPE a_esockettype)
{
    // The preferred type, and not the argument, chooses between TCP and shared memory. A preferred
    // message queue passes the range check in GetPreferredSocketType but is refused here.
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    const EOSSOCKETTYPE preferred = GetPreferredSocketType();
    switch (preferred) {
    // Port "0" lets the system choose a free one; the caller learns its number from GetAddress and
    // passes it on to the peer.
    case OS_SOCKETTYPE_TCPIP: return Create(kSocketLoopback, "0", preferred, a_szSocketName);
    case OS_SOCKETTYPE_SHAREDMEMORY_READONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY_READWRITE:
        // Within shared memory the caller's type decides, as it tells the direction; only when it
        // is 0 does the preferred one stand in.
        return Create(nullptr, "", a_esockettype ? a_esockettype : preferred, a_szSocketName);
    default: OsLogSerious("unrecognized socket type...%d", preferred); return OS_STS_FAIL;
    }
}

// Prepares a listening socket of its own, or borrows that of a_psocketListener, so that several
// objects can accept from one port. The port text must not be null even then, though the
// listener's port replaces it.
EOSSTS COsSocket::Create(const char* a_szAddr, const char* a_szPort, EOSSOCKETTYPE a_esockettype, const char* a_szSocketName,
                         COsSocket* a_psocketListener)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    COsSocketImpl& socket = *m_possocketimpl;
    if (!a_szPort) {
        OsLogError("a_szPort is null...");
        return OS_STS_FAIL;
    }
    // Closes whatever was opened so far. A null text means that the reason has been logged
    // already.
    const auto failed = [this](const char* what) {
        if (what)
            OsLogError("sock>>> create: %s failed...", what);
        Close(false);
        return OS_STS_FAIL;
    };
    socket.m_esockettype = a_esockettype;
    // Close cancels the waits on a connected socket; an object that is opened again must not have
    // its first wait ended by that.
    socket.ForgetCancel();
    if (socket.IsLocalChannel())
        return socket.LocalOpen(a_szAddr, a_szPort, a_szSocketName, /*create=*/true) ? failed(nullptr) : OS_STS_SUCCESS;
    if (a_esockettype != OS_SOCKETTYPE_TCPIP) {
        SocketUnsupportedType(a_esockettype);
        return failed(nullptr);
    }

    socket.m_szAddr[0] = '\0';
    COsString::SStrCpy(socket.m_szAddr, sizeof(socket.m_szAddr), a_szAddr ? a_szAddr : kSocketLoopback);
    // The former listener goes before the ownership flag changes, as the flag speaks of whichever
    // listener is held at the time.
    socket.CloseListener();
    socket.m_blOwnsListener = !a_psocketListener;
    char port[16] = "";
    if (a_psocketListener) {
        // The descriptor stays the other object's, which has set its options and bound it already;
        // that is why the steps below ask who owns it. The port is fetched as text because
        // SocketAddress wants it so.
        socket.m_iListen = a_psocketListener->GetSocketListen();
        a_psocketListener->GetAddress(nullptr, 0, port, sizeof(port));
        a_szPort = port;
    } else {
        // It never blocks in accept: another object may have taken the connection that was waited for.
        socket.m_iListen = ::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    }
    const int listener = socket.m_iListen;
    if (listener < 0)
        return failed("socket");
    const int on = 1;
    // On Linux, accepted connections inherit this option from the listener.
    if (socket.m_blOwnsListener && setsockopt(listener, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on)) != 0)
        return failed("setsockopt");

    sockaddr_in address = SocketAddress(socket.m_szAddr, a_szPort);
    if (socket.m_blOwnsListener && bind(listener, reinterpret_cast<sockaddr*>(&address), sizeof(address)) != 0)
        return failed("bind");
    socklen_t size = sizeof(address);
    // Only the system knows which port a bind to 0 has taken. If it chose 40123, m_u16Port becomes
    // 40123, and so does the text from GetAddress.
    getsockname(listener, reinterpret_cast<sockaddr*>(&address), &size);
    socket.m_u16Port = ntohs(address.sin_port);
    return OS_STS_SUCCESS;
}

EOSSTS COsSocket::Listen(int a_iBacklog)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    if (m_possocketimpl->IsLocalChannel())
        return OS_STS_SUCCESS;
    if (m_possocketimpl->m_esockettype != OS_SOCKETTYPE_TCPIP)
        return SocketUnsupportedType(m_possocketimpl->m_esockettype);
    if (m_possocketimpl->m_iListen < 0) {
        OsLogError("sock>>> listen: must call SocketCreate() first...");
        return OS_STS_BADARG;
    }
    if (listen(m_possocketimpl->m_iListen, a_iBacklog) == 0)
        return OS_STS_SUCCESS;
    OsLogError("sock>>> listen: listen failed...");
    return OS_STS_FAIL;
}

EOSSTS COsSocket::Accept(unsigned a_uTimeout, COsThread* a_posthread, COsSync* a_possync, bool a_blUnused)
{
    // Waits for one connection and then gives up the listener. With a_posthread, the wait also
    // ends when that thread's process has ended, and only peers of our own user are let in.
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    COsSocketImpl& socket = *m_possocketimpl;
    if (socket.IsLocalChannel())
        return socket.LocalAccept(a_uTimeout, a_posthread);
    if (socket.m_esockettype != OS_SOCKETTYPE_TCPIP)
        return SocketUnsupportedType(socket.m_esockettype);
    if (socket.m_iListen < 0) {
        OsLogError("sock>>> accept: must call SocketCreate() first...");
        return OS_STS_BADARG;
    }
    SocketIgnoreSigpipe();

    // A peer that ends before it connects isn't waited for.
    constexpr int kPeerSliceMs = 100;
    const bool watches = a_posthread && a_posthread->SpawnGetProcessId() != 0;
    // A timeout of 0 means no limit, which is -1 for the deadline. Larger values are cut to
    // INT_MAX: 3000000000 would turn negative in an int and so lose its limit.
    const SocketDeadline deadline(a_uTimeout ? static_cast<int>(std::min<unsigned>(a_uTimeout, INT_MAX)) : -1);
    OsDescriptor connected;
    // The deadline is looked at after each round, also after a continue, so there is at least one
    // real wait. Once it has passed, the next round reports the timeout without waiting again.
    for (bool late = false; !connected; late = deadline.Left() == 0) {
        // Asked before the wait and not after it: a process that connected and then ended at once
        // still has its connection taken, by a last look that doesn't wait.
        const bool ended = watches && !a_posthread->SpawnIsRunning();
        const int left = deadline.Left();
        // With 250 ms and a watched process the waits are about 100, 100 and 50 ms; the last one
        // isn't a slice, so its timeout is the real one.
        const bool slice = watches && (left < 0 || left > kPeerSliceMs);
        const EOSSTS waited = late ? OS_STS_TIMEOUT
                                   : socket.Select(POLLIN, nullptr,
                                                   ended   ? 0
                                                   : slice ? kPeerSliceMs
                                                           : left,
                                                   !slice);
        // Must come before the test for a slice: without a limit, each wait after the process's
        // end would be a slice of 0 ms, and the loop would spin for ever.
        if (waited == OS_STS_TIMEOUT && ended) {
            OsLogDebug("The remote process has died...");
            return OS_STS_PROCESSEXITED;
        }
        if (waited == OS_STS_TIMEOUT && slice)
            continue;
        if (waited == OS_STS_TIMEOUT) {
            OsLogError("Select timeout on %u %d...", a_uTimeout, socket.m_u16Port);
            return waited;
        }
        if (waited != OS_STS_SUCCESS) {
            OsLogError("Select failed on %u %d...", a_uTimeout, socket.m_u16Port);
            return waited;
        }
        connected.Reset(accept4(socket.m_iListen, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK));
        // These three aren't failures: another object took the connection, a signal came, or the
        // peer gave up before it was accepted. The loop waits again within the same deadline.
        if (!connected && errno != EAGAIN && errno != EINTR && errno != ECONNABORTED) {
            OsLogError("sock>>> accept: accept failed...%u %d", a_uTimeout, socket.m_u16Port);
            return OS_STS_FAIL;
        }
        // A stranger's connection is closed by the Reset and the wait goes on, so it can't take
        // the place of the expected peer.
        if (connected && a_posthread && !SocketIsOurUsers(connected.Get(), socket.m_u16Port))
            connected.Reset();
    }
    SocketSendAtOnce(connected.Get());
    // Release hands the descriptor over to the object. Until then OsDescriptor would have closed
    // it on each early return.
    socket.m_iConnected = connected.Release();
    socket.CloseListener();
    return OS_STS_SUCCESS;
}

EOSSTS COsSocket::GetAddress(char* a_szAddr, size_t a_sizetAddr, char* a_szPort, size_t a_sizetPort)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    if (m_possocketimpl->IsLocalChannel())
        return m_possocketimpl->LocalGetAddress(a_szAddr, a_sizetAddr, a_szPort, a_sizetPort);
    if (m_possocketimpl->m_esockettype != OS_SOCKETTYPE_TCPIP)
        return SocketUnsupportedType(m_possocketimpl->m_esockettype);
    // Either output may be null when only the other is wanted. The address is the text given to
    // Create or Connect; the port is the number in use.
    if (a_szAddr)
        COsString::SStrCpy(a_szAddr, a_sizetAddr, m_possocketimpl->m_szAddr);
    if (a_szPort)
        COsString::SStrFromNum(m_possocketimpl->m_u16Port, a_szPort, a_sizetPort, 10);
    return OS_STS_SUCCESS;
}

// ---- Client ----

EOSSTS COsSocket::Connect(const char* a_szAddr, const char* a_szPort, const char* a_szSocketName, unsigned long a_ulPid,
                          bool a_blReserved, int a_iTimeout, bool a_blLogErrors, bool a_blUnused, EOSSOCKETTLS a_esockettls)
{
    // Opens the client's end. With OS_SOCKETTLS_ON the connection must become a TLS one, with
    // OS_SOCKETTLS_TRY a failed handshake leads to a second, plain connection. A failure past the
    // check of the port also closes what the object had open before.
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    COsSocketImpl& socket = *m_possocketimpl;
    OsLogDebug("sock>>> <%s> <%s> <%s> %llu %d %d %d", a_szSocketName ? a_szSocketName : "",
               COsString::StrRedactIpDns(a_szAddr ? a_szAddr : ""), a_szPort ? a_szPort : "",
               static_cast<unsigned long long>(a_ulPid), a_blReserved, a_iTimeout, a_esockettls);
    if (!a_szPort) {
        OsLogError("a_szPort is null...");
        return OS_STS_FAIL;
    }
    const char* const addr = a_szAddr ? a_szAddr : kSocketLoopback;
    socket.ForgetCancel();
    // These two addresses aren't real ones: they choose the local channel, and the port and name
    // are then handed to it.
    if (strcmp(addr, kSocketSharedMemory) == 0 || strcmp(addr, kSocketMessageQueue) == 0) {
        const EOSSTS connected = socket.LocalConnect(addr, a_szPort, a_szSocketName, a_ulPid);
        if (connected != OS_STS_SUCCESS)
            Close(false);
        return connected;
    }

    socket.m_esockettype = OS_SOCKETTYPE_TCPIP;
    socket.m_szAddr[0] = '\0';
    COsString::SStrCpy(socket.m_szAddr, sizeof(socket.m_szAddr), addr);
    // The new descriptor stays local until it is connected, so other threads never find a
    // half-open one in m_iConnected, and a failure closes it.
    OsDescriptor descriptor(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!descriptor) {
        OsLogError("sock>>> connect: socket failed...");
        Close(false);
        return OS_STS_FAIL;
    }
    const sockaddr_in address = SocketAddress(socket.m_szAddr, a_szPort);
    socket.m_u16Port = ntohs(address.sin_port);
    if (a_iTimeout == -1)
        OsLogDebug("connect(infinite)");
    if (!socket.ConnectWithin(descriptor.Get(), address, a_iTimeout)) {
        if (a_blLogErrors)
            OsLogError("sock>>> connect: connect failed...");
        else
            OsLogDebug("sock>>> connect: connect failed...");
        Close(false);
        return OS_STS_FAIL;
    }
    SocketSendAtOnce(descriptor.Get());
    // A TLS session of the former connection must end before its descriptor is replaced and
    // closed.
    socket.TlsClose();
    if (const int former = socket.m_iConnected.exchange(descriptor.Release()); former >= 0)
        close(former);
    // Values above OS_SOCKETTLS_TRY count as off.
    if (a_esockettls == OS_SOCKETTLS_OFF || a_esockettls > OS_SOCKETTLS_TRY)
        return OS_STS_SUCCESS;

    OsLogDebug("sock>>> calling ConnectTls()...%d", a_esockettls);
    const EOSSTS secured = socket.ConnectTls(a_iTimeout);
    if (secured == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    Close(false);
    // A cancel isn't followed by the plain attempt, even with OS_SOCKETTLS_TRY: the second Connect
    // would forget the cancel and go on against the caller's wish.
    if (a_esockettls == OS_SOCKETTLS_ON || secured == OS_STS_CANCEL) {
        OsLogError("sock>>> ConnectTls failed...%d", secured);
        return OS_STS_FAIL;
    }
    // The peer needs its time to give up on the first connection.
    COsTime::Sleep(static_cast<int>(SocketSetting(OS_CFGTAG_FORCEDELAYAFTERTLS, 0)), OS_UNIT, __LINE__);
    // Calls itself once at most, as OS_SOCKETTLS_OFF returns before the handshake. The whole
    // timeout is granted anew.
    return Connect(a_szAddr, a_szPort, a_szSocketName, a_ulPid, a_blReserved, a_iTimeout, a_blLogErrors, a_blUnused,
                   OS_SOCKETTLS_OFF);
}

// ---- Both ----

EOSSTS COsSocket::Read(unsigned char* a_pu8Buffer, size_t a_sizetBuffer, size_t* a_psizetReceived, unsigned a_uTimeout,
                       unsigned a_uUnused, COsThread* a_posthread, COsSync* a_possync, bool a_blQuiet)
{
    // Receives once and returns what came, which may be less than the buffer holds. A timeout of 0
    // means no limit.
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    COsSocketImpl& socket = *m_possocketimpl;
    size_t ignored;
    size_t& received = a_psizetReceived ? *a_psizetReceived : ignored;
    received = 0;
    switch (socket.m_esockettype) {
    case OS_SOCKETTYPE_TCPIP: break;
    case OS_SOCKETTYPE_SHAREDMEMORY_READONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY_READWRITE:
    case OS_SOCKETTYPE_MESSAGEQUEUE_READONLY:
    case OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE: return socket.LocalRead(a_pu8Buffer, a_sizetBuffer, &received, a_uTimeout);
    default: return SocketUnsupportedType(socket.m_esockettype);
    }
    if (socket.m_iConnected < 0) {
        OsLogError("sock>>> read: must open a socket first...");
        return OS_STS_BADARG;
    }

    // Callers see a cancel as OS_STS_OFFLINE, the same as a lost connection, and so need no case
    // of their own for it.
    const auto cancelled = [&] {
        if (!a_blQuiet)
            OsLogError("Cancel on %d...%u %u, turning it into a disconnect...", socket.m_u16Port, a_uUnused, a_uTimeout);
        return OS_STS_OFFLINE;
    };
    if (socket.IsCancelled())
        return cancelled();
    // TLS may hold bytes already; and what makes its descriptor readable need not be data.
    const SocketDeadline deadline(a_uTimeout ? static_cast<int>(a_uTimeout) : -1);
    // Plain TCP with a timeout starts at OS_STS_RETRY, which sends it into the loop to wait first.
    // The others try to receive at once, and wait only when that gives OS_STS_RETRY.
    EOSSTS status = socket.m_pvTls || !a_uTimeout ? socket.Receive(a_pu8Buffer, a_sizetBuffer, &received) : OS_STS_RETRY;
    // As in Accept, the deadline is checked after a round. So a descriptor that keeps waking
    // without giving data, as TLS can, still ends in a timeout.
    for (bool late = false; status == OS_STS_RETRY; late = deadline.Left() == 0) {
        if (!a_blQuiet)
            OsLogDebug(">>> socket Select(read,%u,%u)", a_uUnused, a_uTimeout);
        const EOSSTS waited = late ? OS_STS_TIMEOUT : socket.Select(POLLIN, nullptr, deadline.Left(), !a_blQuiet);
        if (waited == OS_STS_TIMEOUT) {
            if (!a_blQuiet)
                OsLogError("Select timeout on %d...%u %u", socket.m_u16Port, a_uUnused, a_uTimeout);
            return waited;
        }
        // The cancel may come while data arrives, and then the wait succeeds; so it is asked for
        // once more.
        if (waited == OS_STS_CANCEL || socket.IsCancelled())
            return cancelled();
        if (waited != OS_STS_SUCCESS) {
            OsLogAt(a_blQuiet ? OS_LOG_DEBUG : OS_LOG_ERROR, "Select failed on %d...%d", socket.m_u16Port, waited);
            return waited;
        }
        status = socket.Receive(a_pu8Buffer, a_sizetBuffer, &received);
    }
    if (status == OS_STS_SUCCESS)
        socket.DumpTraffic(false, a_pu8Buffer, received);
    return status;
}

EOSSTS COsSocket::ReadString(char* a_szBuffer, size_t a_sizetBuffer, size_t* a_psizetReceived, unsigned a_uTimeout,
                             unsigned a_uUnused, bool a_blUnused)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    if (!a_szBuffer || !a_sizetBuffer) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    if (a_psizetReceived)
        *a_psizetReceived = 0;
    // Clears the whole buffer, so a text shorter than the buffer is followed by zeros without any
    // work after the read.
    memset(a_szBuffer, 0, a_sizetBuffer);
    const EOSSOCKETTYPE type = m_possocketimpl->m_esockettype;
    if (type == OS_SOCKETTYPE_TCPIP && m_possocketimpl->m_iConnected < 0) {
        OsLogError("sock>>> readstring: must open a socket first...");
        return OS_STS_BADARG;
    }
    const EOSSTS status =
        Read(reinterpret_cast<unsigned char*>(a_szBuffer), a_sizetBuffer, a_psizetReceived, a_uTimeout, a_uUnused);
    // On the local channels a timeout comes back as OS_STS_RETRY; on TCP it stays OS_STS_TIMEOUT.
    return status == OS_STS_TIMEOUT && type != OS_SOCKETTYPE_TCPIP ? OS_STS_RETRY : status;
}

EOSSTS COsSocket::Write(const unsigned char* a_pu8Data, size_t a_sizetData, size_t* a_psizetWritten, unsigned a_uTimeout,
                        unsigned a_uUnused, bool a_blLogErrors)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    COsSocketImpl& socket = *m_possocketimpl;
    size_t ignored;
    size_t& written = a_psizetWritten ? *a_psizetWritten : ignored;
    written = 0;
    switch (socket.m_esockettype) {
    case OS_SOCKETTYPE_TCPIP: break;
    case OS_SOCKETTYPE_SHAREDMEMORY_WRITEONLY:
    case OS_SOCKETTYPE_SHAREDMEMORY_READWRITE:
    case OS_SOCKETTYPE_MESSAGEQUEUE_WRITEONLY:
    case OS_SOCKETTYPE_MESSAGEQUEUE_READWRITE: return socket.LocalWrite(a_pu8Data, a_sizetData, &written, a_uTimeout);
    default:
        if (a_blLogErrors)
            OsLogSerious("Unsuppported...%d", socket.m_esockettype.load());
        return OS_STS_FAIL;
    }
    if (socket.m_iConnected < 0) {
        if (a_blLogErrors)
            OsLogError("sock>>> write: must open a socket first...");
        return OS_STS_BADARG;
    }

    socket.DumpTraffic(true, a_pu8Data, a_sizetData);
    ssize_t sent = socket.Send(a_pu8Data, a_sizetData);
    // Only a full send buffer is worth another try. With m_iRetry at 4 and m_iSleepTime at 100
    // there are up to five more sends, each after a pause of at most 100 ms, so about half a
    // second in all. TCP doesn't use a_uTimeout here.
    for (int attempt = 0; sent < 0 && errno == EAGAIN && attempt <= socket.m_iRetry; ++attempt) {
        if (a_blLogErrors)
            OsLogDebug("sock>>> write: send failed EWOULDBLOCK. Sleep (%d) and retry again (%d)", socket.m_iSleepTime,
                       attempt);
        pollfd room = {socket.m_iConnected, POLLOUT, 0};  // the pause ends when there is room again
        poll(&room, 1, socket.m_iSleepTime);
        sent = socket.Send(a_pu8Data, a_sizetData);
    }
    if (sent >= 0) {
        // Success may cover only a part: when 1000 of 4000 bytes found room, written is 1000 and
        // the caller has to send the rest.
        written = sent;
        return OS_STS_SUCCESS;
    }
    if (a_blLogErrors)
        OsLogError("sock>>> write: %s failed...", socket.m_pvTls ? "pfnsslwrite" : "send");
    return OS_STS_OFFLINE;
}

EOSSTS COsSocket::WriteString(const char* a_szText, size_t* a_psizetWritten, bool a_blLogErrors)
{
    // Sends the characters without the closing zero, so the reader must know in another way where
    // the text ends.
    return Write(reinterpret_cast<const unsigned char*>(a_szText), strlen(a_szText), a_psizetWritten, 0, 0, a_blLogErrors);
}

EOSSTS COsSocket::SetBufferSizes(size_t a_sizetSend, size_t a_sizetReceive)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    if (m_possocketimpl->IsLocalChannel())
        return OS_STS_SUCCESS;
    if (m_possocketimpl->m_esockettype != OS_SOCKETTYPE_TCPIP)
        return SocketUnsupportedType(m_possocketimpl->m_esockettype);
    // A forced size replaces both of the caller's, for sending and receiving alike.
    const size_t forced = SocketForcedBufferSize();
    const int send = static_cast<int>(forced ? forced : a_sizetSend);
    const int receive = static_cast<int>(forced ? forced : a_sizetReceive);
    const int descriptor = m_possocketimpl->Descriptor();
    if (setsockopt(descriptor, SOL_SOCKET, SO_SNDBUF, &send, sizeof(send)) == 0 &&
        setsockopt(descriptor, SOL_SOCKET, SO_RCVBUF, &receive, sizeof(receive)) == 0)
        return OS_STS_SUCCESS;
    OsLogError("sock>>> setbuffersizes: setsockopt failed...");
    return OS_STS_FAIL;
}

EOSSTS COsSocket::GetBufferSizes(size_t* a_psizetSend, size_t* a_psizetReceive)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    if (m_possocketimpl->IsLocalChannel())
        return OS_STS_SUCCESS;
    if (m_possocketimpl->m_esockettype != OS_SOCKETTYPE_TCPIP)
        return SocketUnsupportedType(m_possocketimpl->m_esockettype);
    const size_t forced = SocketForcedBufferSize();
    // Skips a size that isn't wanted and reports a forced one without asking the system. Otherwise
    // Linux tells twice the number that was set: 65536 from SetBufferSizes usually reads back as
    // 131072, unless a system limit has cut it.
    const auto get = [&](int option, size_t* size) {
        if (!size)
            return true;
        *size = forced;
        int value = 0;
        socklen_t length = sizeof(value);
        if (forced)
            return true;
        if (getsockopt(m_possocketimpl->Descriptor(), SOL_SOCKET, option, &value, &length) != 0)
            return false;
        *size = value;
        return true;
    };
    if (get(SO_SNDBUF, a_psizetSend) && get(SO_RCVBUF, a_psizetReceive))
        return OS_STS_SUCCESS;
    OsLogError("sock>>> getbuffersizes: getsockopt failed...");
    return OS_STS_FAIL;
}

void COsSocket::LimitUnsent(size_t bytes)
{
    OS_FORWARD(m_possocketimpl, );
    const int most = static_cast<int>(bytes);
    // With this option the system reports room for writing only while few unsent bytes are queued,
    // so less data waits in its buffer. It only tunes the flow, so its result isn't checked.
    if (m_possocketimpl->m_esockettype == OS_SOCKETTYPE_TCPIP)
        setsockopt(m_possocketimpl->Descriptor(), IPPROTO_TCP, TCP_NOTSENT_LOWAT, &most, sizeof(most));
}

// With short pauses between the questions, a network that comes back within the limit is noticed within it.
void COsSocket::ExpectLife(int silence, int limit)
{
    OS_FORWARD(m_possocketimpl, );
    const int on = 1;
    const int pause = 1;
    // The option wants milliseconds, the arguments are seconds: a limit of 30 becomes 30000. With
    // it set, Linux goes by this time and not by the number of unanswered probes, so no such
    // number is set here.
    const int unanswered = limit * 1000;
    const int descriptor = m_possocketimpl->Descriptor();
    if (setsockopt(descriptor, SOL_SOCKET, SO_KEEPALIVE, &on, sizeof(on)) != 0 ||
        setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPIDLE, &silence, sizeof(silence)) != 0 ||
        setsockopt(descriptor, IPPROTO_TCP, TCP_KEEPINTVL, &pause, sizeof(pause)) != 0 ||
        setsockopt(descriptor, IPPROTO_TCP, TCP_USER_TIMEOUT, &unanswered, sizeof(unanswered)) != 0)
        OsLogError("sock>>> expectlife: setsockopt failed...");
}

bool COsSocket::HasPeerLeft()
{
    OS_FORWARD(m_possocketimpl, false);
    // POLLRDHUP also comes when the peer has closed only its sending side, and data may still be
    // waiting to be read. Without a connection the descriptor is -1, which poll passes over, so
    // the answer is false.
    pollfd connection = {m_possocketimpl->m_iConnected, POLLRDHUP, 0};
    return poll(&connection, 1, 0) > 0;
}

bool COsSocket::IsBroken()
{
    OS_FORWARD(m_possocketimpl, false);
    // A peer that has only stopped sending doesn't count here, unlike in HasPeerLeft.
    pollfd connection = {m_possocketimpl->m_iConnected, 0, 0};  // errors and a hang-up are always told
    return poll(&connection, 1, 0) > 0;
}

void COsSocket::CancelSelect()
{
    OS_FORWARD(m_possocketimpl, );
    // A socket that was never opened has no type yet, and nobody can be waiting on it.
    if (m_possocketimpl->m_esockettype != OS_SOCKETTYPE_UNDEFINED)
        m_possocketimpl->Cancel();
}

void COsSocket::ForgetCancel()
{
    OS_FORWARD(m_possocketimpl, );
    m_possocketimpl->ForgetCancel();
}

EOSSTS COsSocket::Close(bool a_blGraceful)
{
    // Ends the connection, the local channel and the listener, whichever there are; calling it
    // again finds nothing left and succeeds too.
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    COsSocketImpl& socket = *m_possocketimpl;
    // TLS ends first, while its descriptor is still open.
    socket.TlsClose();
    if (const int connected = socket.m_iConnected; connected >= 0) {
        // A graceful close ends only our sending, so the peer gets the rest of the data and then
        // the end of the stream, and can finish on its side. The other kind stops both directions
        // at once.
        shutdown(connected, a_blGraceful ? SHUT_WR : SHUT_RDWR);
        // Wakes a thread that still waits in Select, before its descriptor is closed and the
        // number can be given to another file.
        CancelSelect();
        // As a rule the wake-up that was just made ends this wait at once; it lasts when another thread took that.
        if (a_blGraceful)
            socket.Select(POLLIN, nullptr, static_cast<int>(SocketSetting(OS_CFGTAG_FORCENETCLOSEDELAY, 5000)), false);
    }
    socket.LocalClose();
    socket.CloseListener();
    // The exchange lets only one of two threads that close at the same time have the descriptor. A
    // second close could hit a file that has got the same number since.
    if (const int connected = socket.m_iConnected.exchange(-1); connected >= 0)
        close(connected);
    return OS_STS_SUCCESS;
}

void COsSocket::MonitorChildProcess(unsigned long a_ulPid)
{
    OS_FORWARD(m_possocketimpl, );
    m_possocketimpl->m_ulWatchedPid = a_ulPid;
    m_possocketimpl->m_blWatchesChild = true;
}

int COsSocket::IsSecure()
{
    return 0;
}

void COsSocket::SetRetry(int a_iRetry)
{
    OS_FORWARD(m_possocketimpl, );
    // Bounds the further tries of a TCP Write, which count from 0 up to this value: 0 still allows
    // one, and a negative value none.
    m_possocketimpl->m_iRetry = a_iRetry;
}

int COsSocket::GetRetry()
{
    OS_FORWARD(m_possocketimpl, 1);
    return m_possocketimpl->m_iRetry;
}

void COsSocket::SetSleepTime(int a_iSleepTime)
{
    OS_FORWARD(m_possocketimpl, );
    // In milliseconds, the longest pause before each further try in Write; it is shorter when room
    // appears earlier.
    m_possocketimpl->m_iSleepTime = a_iSleepTime;
}

int COsSocket::GetSleepTime()
{
    OS_FORWARD(m_possocketimpl, 1);
    return m_possocketimpl->m_iSleepTime;
}

int COsSocket::GetSocketListen()
{
    OS_FORWARD(m_possocketimpl, -1);
    // Create lends this descriptor to a second object, so this one must keep its listener open for
    // as long as the other waits on it.
    return m_possocketimpl->m_iListen;
}
