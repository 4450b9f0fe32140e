#define OS_UNIT "os_cosusb"

// A scanner on the network: its open, and the connection of each pipe.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr int kNetLockOutAttempts = 3;
constexpr int kNetConnectPauseMs = 1000;
constexpr int kNetSilenceSeconds = 5;
constexpr int kNetLifeSeconds = 20;
constexpr size_t kNetControlSendBuffer = 8192;
constexpr size_t kNetControlReceiveBuffer = 32768;

struct NetTimeouts {
    EOSCFGTAG transfer;
    EOSCFGTAG connect;
    EOSCFGTAG echo;
    bool scanners;  // the scanner's read time-out holds when it is longer
};

// clang-format off
#define NET_TIMEOUTS(PIPE, TRANSFER, scanners)                                           \
    NetTimeouts{OS_CFGTAG_FORCENETTIMEOUT##PIPE##TRANSFER, OS_CFGTAG_FORCENETTIMEOUT##PIPE##CONNECT, \
                OS_CFGTAG_FORCENETTIMEOUT##PIPE##CONNECTECHO, scanners}

constexpr struct NetPipe {
    EOSUSBPIPE pipe;
    const char* name;
    const char* word;
    EOSUSBPIPE partner;  // may share its port
    NetTimeouts timeouts;
} kNetPipes[] = {
    {OS_USBPIPE_LOCKOUT,    "LockOut",    "lockout",    OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(LOCKOUT, WRITE, false)},
    {OS_USBPIPE_LOCKIN,     "LockIn",     "lockin",     OS_USBPIPE_LOCKOUT,   NET_TIMEOUTS(LOCKIN,  READ,  false)},
    {OS_USBPIPE_BULKIN,     "BulkIn",     "bulkin",     OS_USBPIPE_BULKOUT,   NET_TIMEOUTS(BULKIN,  READ,  true)},
    {OS_USBPIPE_BULKOUT,    "BulkOut",    "bulkout",    OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(BULKOUT, WRITE, false)},
    {OS_USBPIPE_CONTROL,    "Control",    "control",    OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(LOCKIN,  READ,  false)},
    {OS_USBPIPE_IMAGEFRONT, "ImageFront", "imagefront", OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(BULKIN,  READ,  true)},
    {OS_USBPIPE_IMAGEREAR,  "ImageRear",  "imagerear",  OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(BULKIN,  READ,  true)},
    {OS_USBPIPE_INTERRUPT,  "Interrupt",  "interrupt",  OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(BULKIN,  READ,  true)},
    {OS_USBPIPE_MGRIN,      "MgrIn",      "mgrin",      OS_USBPIPE_MGROUT,    NET_TIMEOUTS(MGRIN,   READ,  true)},
    {OS_USBPIPE_MGROUT,     "MgrOut",     "mgrout",     OS_USBPIPE_UNDEFINED, NET_TIMEOUTS(MGROUT,  WRITE, false)},
};
#undef NET_TIMEOUTS
// clang-format on

// Only the first connection to a scanner is tried again: it may be the one that wakes it.
EOSSTS NetConnect(COsSocket& socket, const NetPipe& row, const std::string& address, const char* port,
                  const std::string& name, EOSSOCKETTLS tls, OsUsbTurns& turns)
{
    for (int left = row.pipe == OS_USBPIPE_LOCKOUT ? kNetLockOutAttempts : 1;; --left) {
        const EOSSTS status = socket.Connect(address.c_str(), port, name.c_str(), 0, /*a_blReserved=*/true,
                                             OsCfgNumber(row.timeouts.connect), /*a_blLogErrors=*/true,
                                             /*a_blUnused=*/false, tls);
        if ((status != OS_STS_FAIL && status != OS_STS_PROCESSEXITED) || left == 1 || !turns.Pause(kNetConnectPauseMs))
            return status;
    }
}

}  // namespace

// Without a description it connects again with the stored one: that takes a reference of the device lock, too.
EOSSTS COsUsbImpl::OpenSocketAndDeviceLock(OsUsbOpen* open, bool lockports)
{
    const OsUsbOperation running(m_turns);
    if (!running)
        return OS_STS_OFFLINE;
    const OsUsbHold held(m_vpvLockDevice);
    if (!held || m_turns.IsCalledOff() || !m_posusbinfo)
        return OS_STS_OFFLINE;
    if (open && StoreOpen(*open, /*network=*/true) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    OsUsbPod& pod = *m_pod;
    pod.m_vblIsClosing = false;

    if (!lockports)
        pod.m_alTimeout[OS_USBPIPE_CONTROL] = OsCfgNumber(OS_CFGTAG_FORCENETTIMEOUTLOCKOUTCONNECT);
    else if (const EOSSTS locked = LockSockets(open); locked != OS_STS_SUCCESS)
        return locked;

    if (const OsUsbSockets::Share control = pod.m_sockets.Get(OS_USBPIPE_CONTROL))
        if (control->socket.SetBufferSizes(kNetControlSendBuffer, kNetControlReceiveBuffer) != OS_STS_SUCCESS)
            OsLogDebug("usb>>> SetBufferSizes failed...");
    EOSSTS status = StartFollowing();
    if (status == OS_STS_SUCCESS)
        status = StartInterruptThread();
    if (status != OS_STS_SUCCESS) {
        if (lockports && !pod.m_oOsUsbOpen.u8NoDeviceLock)
            DeviceUnlock(/*force=*/false);
        return status;
    }
    pod.m_lIsOpen = 1;
    NoteThere();
    GiveBackLostLocks();
    return OS_STS_SUCCESS;
}

// The other ports come with the scanner's first reply.
EOSSTS COsUsbImpl::LockSockets(const OsUsbOpen* open)
{
    const OsUsbOpen& stored = m_pod->m_oOsUsbOpen;
    OsUsbPerPipe<int>& ports = m_pod->m_aiPort;
    ports[OS_USBPIPE_LOCKIN] = atoi(stored.osusbfind.szLockPortIn);
    ports[OS_USBPIPE_LOCKOUT] = atoi(stored.osusbfind.szLockPortOut);
    if (!m_pod->m_blHasInquiry)
        ports[OS_USBPIPE_INTERRUPT] = atoi(stored.osusbfind.szEventPortIn);
    if (!ports[OS_USBPIPE_LOCKIN] || !ports[OS_USBPIPE_LOCKOUT]) {
        OsLogError("Missing lock port...%d/%d", ports[OS_USBPIPE_LOCKIN], ports[OS_USBPIPE_LOCKOUT]);
        return OS_STS_FAIL;
    }
    if (stored.u8NoDeviceLock)
        return OS_STS_SUCCESS;
    const EOSSTS status = DeviceLock(open ? open->i32LockTime : 0, "OpenSocketAndDeviceLock", /*reconnect=*/true);
    if (status != OS_STS_SUCCESS)
        OsLogError("DeviceLock failed...%d", status);
    return status;
}

// Under m_vpvLockDevice. A pipe without a port is passed over; every failure counts as a busy scanner.
EOSSTS COsUsbImpl::ConnectPipe(EOSUSBPIPE pipe, const std::string& address, const char* echo)
{
    OsUsbPod& pod = *m_pod;
    const NetPipe& row = *std::ranges::find(kNetPipes, pipe, &NetPipe::pipe);
    const bool bulkinterrupt = pipe == OS_USBPIPE_INTERRUPT && pod.m_aiPort[OS_USBPIPE_BULKINTERRUPT];
    const int port = pod.m_aiPort[bulkinterrupt ? OS_USBPIPE_BULKINTERRUPT : pipe];
    if (!port)
        return OS_STS_SUCCESS;
    if (m_turns.IsCalledOff())
        return OS_STS_BUSY;
    auto& porttext = pod.m_oOsUsbOpen.aosusbopenpipe[pipe].szSocketPort;
    OsUsbSetText(porttext, std::to_string(port).c_str());
    OsLogDebug("usb>>> COsUsbImpl::DeviceLock: %s: port %s -> %d", bulkinterrupt ? "BulkInterrupt" : row.name, porttext,
               port);
    const int timeout = OsCfgNumber(row.timeouts.transfer);
    pod.m_alTimeout[pipe] = row.timeouts.scanners ? std::max(timeout, pod.m_lReadTimeout) : timeout;

    const bool lockpipe = pipe == OS_USBPIPE_LOCKOUT || pipe == OS_USBPIPE_LOCKIN;
    const std::string name = std::string("UsbPipe") + row.name + (pod.m_aiPort[row.partner] == port ? "Out" : "");
    const OsUsbSockets::Share socket = std::make_shared<OsUsbPipeSocket>(OsUsbIsOutPipe(pipe));
    // In the spare slot a close can end its waits, and no transfer gets it before the echo.
    pod.m_sockets.Put(OS_USBPIPE_UNDEFINED, socket);
    const EOSSTS connected = NetConnect(socket->socket, row, address, porttext, name, m_osusbinfo.eossockettls, m_turns);
    if (connected != OS_STS_SUCCESS) {
        if (lockpipe)
            OsLogError("usb>>> COsUsbImpl::DeviceLock: Connect failed: %s, we're changing this to a busy...", row.word);
        else
            OsLogError("usb>>> COsUsbImpl::DeviceLock: Connect failed: %s...(ref=%d)...%d (changing to busy)", row.word,
                       m_lDeviceLockRef - 1, connected);
        return OS_STS_BUSY;
    }
    // Most pipes only read, and would wait for a network that is gone as long as for a scanner that thinks.
    socket->socket.ExpectLife(kNetSilenceSeconds, kNetLifeSeconds);

    const unsigned echotimeout = OsUsbWantsEcho() ? OsCfgNumber(row.timeouts.echo) : 0;
    const EOSSTS echoed =
        echotimeout ? OsUsbEcho(socket->socket, echo, row.word, echotimeout, /*ping=*/false) : OS_STS_SUCCESS;
    if (echoed != OS_STS_SUCCESS && !lockpipe)
        OsLogError("usb>>> COsUsbImpl::DeviceLock: socket echo test failed: %s...(ref=%d)%s", row.word, m_lDeviceLockRef - 1,
                   pipe == OS_USBPIPE_CONTROL ? "..." : "");
    return echoed == OS_STS_SUCCESS && pod.m_sockets.Move(OS_USBPIPE_UNDEFINED, pipe) ? OS_STS_SUCCESS : OS_STS_BUSY;
}

void COsUsbImpl::FreeSockets()
{
    OsLogDebug("usb>>> FreeSockets...");
    // The scanner's lock ends with its connections.
    if (OsUsbIsNetwork(Wire()))
        m_pod->m_blResourceLocked = false;
    m_pod->m_sockets.Free();
    m_pod->m_blLockSent = false;
    m_pod->m_blUnlockSent = false;
}
