#define OS_UNIT "os_cosusb"

// The operations of a scanner on the network. Every message travels in a frame, which may be read in pieces.

#include <cerrno>
#include <chrono>
#include <cstring>
#include <vector>

#include "os/core/threads/os_costhread.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr size_t kFramesDropSize = 4096;
constexpr int kFramesSkippedMs = 500;
constexpr std::chrono::seconds kFramesFirstBytePatience(2);
constexpr std::chrono::seconds kFramesRestPatience(10);

bool FramesIsLoss(EOSSTS status)
{
    return status == OS_STS_OFFLINE || status == OS_STS_PROCESSEXITED || status == OS_STS_FAIL || status == OS_STS_TIMEOUT;
}

bool FramesIsVariable(EOSUSBIOCTL operation)
{
    return operation == OS_USBIOCTL_BULKINVARIABLE || operation == OS_USBIOCTL_IMAGEFRONTVARIABLE ||
           operation == OS_USBIOCTL_IMAGEREARVARIABLE;
}

bool FramesCarries(const OsUsbRequest& request, const char* command)
{
    return request.eosusbioctl == OS_USBIOCTL_LOCKOUT && request.pu8Data &&
           OsUsbHas({reinterpret_cast<const char*>(request.pu8Data), request.ulData}, command);
}

EOSSTS FramesAlreadyDisconnected()
{
    OsLogDebugAt(OS_LOG_PROGRESS, "USBXFR: 0 (already disconnected)");
    return OS_STS_SUCCESS;
}

EOSSTS FramesNoSocket(EOSUSBPIPE pipe)
{
    OsLogError("apossocket[%d] is null...", pipe);
    return OS_STS_FAIL;
}

EOSSTS FramesUnknown(EOSUSBIOCTL operation)
{
    OsLogError("usb>>> unrecognized a_eosusbioctl...%d", operation);
    return OS_STS_FAIL;
}

void FramesLogFailedRead(EOSUSBPIPE pipe, EOSSTS status, int timeout)
{
    if (status == OS_STS_BUSY)
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> eosusbpipe %d busy...%d", pipe, status);
    else if (status == OS_STS_TIMEOUT)
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> eosusbpipe %d timeout...%d %d", pipe, status, timeout);
    else if (status == OS_STS_CANCEL)
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> eosusbpipe %d cancelled...%d", pipe, status);
    else
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> eosusbpipe %d failed...%d", pipe, status);
}

void FramesLogFailedInterrupt(EOSSTS status, int timeout)
{
    if (status == OS_STS_TIMEOUT)
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> BULKIN timeout...%d %d", status, timeout);
    else if (status == OS_STS_CANCEL)
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> BULKIN cancelled...%d", status);
    else
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> BULKIN failed...%d", status);
}

}  // namespace

EOSSTS COsUsbImpl::IoctlSocket(const OsUsbRequest& request, unsigned long* returned, bool noreconnect)
{
    const EOSUSBIOCTL operation = request.eosusbioctl;
    if (!m_posusbinfo) {
        OsLogError("usb>>> must call init first...");
        return OS_STS_FAIL;
    }
    if (!m_pod->m_lIsOpen) {
        if (operation != OS_USBIOCTL_LOCKIN && operation != OS_USBIOCTL_LOCKOUT) {
            OsLogError("m_lIsOpen isn't open...");
            return OS_STS_FAIL;
        }
        OsLogDebug("usb>>> allowing locking IO, even though we don't think we're open...");
    }
    if (operation <= OS_USBIOCTL_UNDEFINED || operation >= OS_USBIOCTL_LAST)
        return FramesUnknown(operation);

    unsigned long ignored;
    unsigned long& count = returned ? *returned : ignored;
    count = 0;
    const EOSUSBPIPE pipe = OsUsbLookupIoctl(operation).eosusbpipe;
    if (operation != OS_USBIOCTL_CANCELIOINTERRUPT && !noreconnect && !IsConnected()) {
        OsLogDebug("IoctlSocket:: reconnecting...%d %d", pipe, m_pod->m_sockets.Get(pipe) != nullptr);
        OsUsbSetConnection(OS_USBCONNECTION_CONNECTED);
        if (!IsConnected()) {
            OsLogError("usb>>> device is offline...");
            return OS_STS_OFFLINE;
        }
    }
    const EOSSTS status = DispatchSocket(request, pipe, count);
    OsLogDebugAt(OS_LOG_PROGRESS, "USBSTS: %d", status);
    return status;
}

EOSSTS COsUsbImpl::DispatchSocket(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    switch (request.eosusbioctl) {
    case OS_USBIOCTL_BULKIN:
    case OS_USBIOCTL_IMAGEFRONT:
    case OS_USBIOCTL_IMAGEREAR:
    case OS_USBIOCTL_BULKINVARIABLE:
    case OS_USBIOCTL_IMAGEFRONTVARIABLE:
    case OS_USBIOCTL_IMAGEREARVARIABLE:
    case OS_USBIOCTL_LOCKIN:
    case OS_USBIOCTL_MGRIN: return ReadFramed(request, pipe, returned);
    case OS_USBIOCTL_BULKOUT:
    case OS_USBIOCTL_LOCKOUT:
    case OS_USBIOCTL_MGROUT:
    case OS_USBIOCTL_BULKOUTINTERRUPT: return WriteFramed(request, pipe, returned);
    case OS_USBIOCTL_CANCELIOBULKIN ... OS_USBIOCTL_CANCELIOINTERRUPT:
    case OS_USBIOCTL_CANCELIOLOCKIN ... OS_USBIOCTL_CANCELIOMGROUT:
        Log(OS_USBSTYLE_COMMAND, request);
        if (const OsUsbSockets::Share socket = m_pod->m_sockets.Get(pipe))
            socket->socket.CancelSelect();
        else
            OsLogError("we have no socket...");
        return OS_STS_SUCCESS;
    case OS_USBIOCTL_CONTROL: OsLogError("usb>>> control not supported for sockets..."); return OS_STS_FAIL;
    case OS_USBIOCTL_INTERRUPT: Log(OS_USBSTYLE_COMMAND, request); return ArmInterruptThread(request);
    case OS_USBIOCTL_RESETALL: Log(OS_USBSTYLE_COMMAND, request); return OS_STS_SUCCESS;
    default:
        const std::optional<EOSSTS> status = IoctlValue(request, pipe, returned);
        return status ? *status : FramesUnknown(request.eosusbioctl);
    }
}

// The pipe's connection, for which the scanner is locked again when there is none. It may still be null after a success.
EOSSTS COsUsbImpl::SocketOf(EOSUSBPIPE pipe, OsUsbSockets::Share& socket)
{
    // The lock exchange connects its own pipes.
    const bool exchange = (pipe == OS_USBPIPE_LOCKIN || pipe == OS_USBPIPE_LOCKOUT) && m_vpvLockDevice.IsMine();
    // Not the sockets of another thread's lock or reconnection, which that one may be about to close.
    const OsUsbHold settled(m_vpvLockDevice);
    if (settled && (socket = m_pod->m_sockets.Get(pipe)))
        return OS_STS_SUCCESS;
    if (!settled || exchange)
        return OS_STS_OFFLINE;
    const EOSSTS opened = OpenSocketAndDeviceLock(nullptr, /*lockports=*/true);
    if (opened == OS_STS_SUCCESS)
        socket = m_pod->m_sockets.Get(pipe);
    return opened;
}

// Runs a transfer as often as its pipe's retry record allows. An attempt that lost the connection answers OS_STS_RETRY.
template <class Attempt>
EOSSTS COsUsbImpl::Attempts(EOSUSBPIPE pipe, Attempt attempt)
{
    const int wanted = m_pod->m_aosusbretry[pipe].load().i32Attempts;
    if (wanted < 0)
        return OS_STS_SUCCESS;
    for (int done = 0; done < std::max(wanted, 1) && (done == 0 || !m_turns.IsCalledOff()); ++done) {
        if (wanted > 1)
            OsLogDebug("usb>>> attempt %d of %d", done + 1, wanted);
        if (const EOSSTS status = attempt(); status != OS_STS_RETRY)
            return status;
    }
    return OS_STS_OFFLINE;
}

// ---- Reading ----

EOSSTS COsUsbImpl::ReadFramed(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    Log(OS_USBSTYLE_COMMAND, request);
    if (m_pod->m_blSimulation)
        return Simulate(request, pipe, returned);
    if (pipe == OS_USBPIPE_LOCKIN && !m_pod->m_sockets.Get(pipe) && m_pod->m_blUnlockSent.exchange(false))
        return FramesAlreadyDisconnected();

    m_pod->m_sockets.ForgetCancel(pipe);
    const EOSSTS status = Attempts(pipe, [&] { return ReadAttempt(request, pipe, returned); });
    if (status != OS_STS_SUCCESS) {
        FramesLogFailedRead(pipe, status, m_pod->m_alTimeout[pipe]);
        return status;
    }
    OsLogDebugAt(OS_LOG_PROGRESS, "USBXFR: %d", static_cast<int>(returned));
    Log(OS_USBSTYLE_DATA, request.eosusbioctl, request.pu8Command, request.ulCommand, request.pu8Data, returned,
        request.uTimeout);
    return status;
}

EOSSTS COsUsbImpl::ReadAttempt(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    returned = 0;
    OsUsbSockets::Share socket;
    EOSSTS status = SocketOf(pipe, socket);
    if (status == OS_STS_SUCCESS && !socket)
        return FramesNoSocket(pipe);
    if (status == OS_STS_SUCCESS)
        status = ReadPiece(request, pipe, *socket, returned);
    if (status == OS_STS_SUCCESS)
        return status;

    // A scanner may answer an unlock, and refuse a lock, by closing the connection.
    const bool lockin = pipe == OS_USBPIPE_LOCKIN;
    if (lockin && (m_pod->m_blUnlockSent || m_pod->m_blLockSent)) {
        status = m_pod->m_blUnlockSent ? OS_STS_SUCCESS : OS_STS_BUSY;
        FreeSockets();
        return status;
    }
    if (!FramesIsLoss(status))
        return status;
    // A connection that was closed from this side isn't lost, and there may be a new one already.
    if (socket && socket != m_pod->m_sockets.Get(pipe))
        return OS_STS_RETRY;
    if (!lockin)
        OsLogError("usbpnp>>> looks like we've lost the connection...");
    const OsUsbFailedPipe failed = {pipe, socket};
    OsUsbSetConnection(OS_USBCONNECTION_DISCONNECTED, /*iofailure=*/lockin, /*lockpipe=*/lockin && status == OS_STS_OFFLINE,
                       &failed);
    return OS_STS_RETRY;
}

// What fits of the frame under way, or else of the next one.
EOSSTS COsUsbImpl::ReadPiece(const OsUsbRequest& request, EOSUSBPIPE pipe, OsUsbPipeSocket& socket, unsigned long& returned)
{
    const bool lockin = pipe == OS_USBPIPE_LOCKIN;
    const bool quiet = lockin && m_pod->m_blUnlockSent;
    const unsigned timeout = request.uTimeout ? request.uTimeout : m_pod->m_alTimeout[pipe].load();
    const bool begun = socket.pending > 0;
    if (!begun) {
        if (g_poslog && g_poslog->GetIsNetXfer())
            g_poslog->SetNetXfer(false);
        if (const EOSSTS status = socket.BeginFrame(timeout, quiet, m_pod->m_blIsNetXfer); status != OS_STS_SUCCESS)
            return lockin ? OS_STS_BUSY : status;
        if (lockin)
            m_pod->m_lLockId = socket.header.i32LockId;
    }
    const auto shown = [](size_t size) { return static_cast<int>(size); };
    if (begun && request.ulData > socket.pending)
        OsLogError("usb>>> size error, request greater than available...%d >= %d", shown(request.ulData),
                   shown(socket.pending));
    if (request.ulData < socket.pending && m_pod->m_blIsNetXfer)
        OsLogError(
            "usb>>> overflow detected, snapping to the caller's value (the smaller one)...data=%d caller=%d skip=%d "
            "net=%d hdr=%d",
            shown(socket.pending), shown(request.ulData), begun, shown(socket.header.u32TotalLength),
            socket.header.u16HeaderSize);
    return socket.ReadPending({request.pu8Data, request.pu8Data ? request.ulData : 0}, returned, timeout, quiet,
                              FramesIsVariable(request.eosusbioctl));
}

// ---- Writing ----

EOSSTS COsUsbImpl::WriteFramed(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    if (m_pod->m_blSimulation) {
        Log(OS_USBSTYLE_BOTH, request);
        return Simulate(request, pipe, returned);
    }
    // Other threads write on other pipes meanwhile.
    if (pipe == OS_USBPIPE_LOCKOUT)
        m_pod->m_blLockSent = m_pod->m_blUnlockSent = false;
    if (FramesCarries(request, "<resourceunlock>") && !m_pod->m_sockets.Get(pipe))
        return FramesAlreadyDisconnected();

    std::vector<unsigned char> frame(sizeof(OsUsbFrameHeader) + request.ulData);
    if (request.pu8Data)
        memcpy(frame.data() + sizeof(OsUsbFrameHeader), request.pu8Data, request.ulData);
    const EOSSTS status = Attempts(pipe, [&] {
        const EOSSTS written = WriteAttempt(request, pipe, frame);
        returned = written == OS_STS_SUCCESS && request.pu8Data ? request.ulData : 0;
        return written;
    });
    if (pipe == OS_USBPIPE_LOCKOUT) {
        m_pod->m_blLockSent = FramesCarries(request, "<resourcelock>");
        m_pod->m_blUnlockSent = FramesCarries(request, "<resourceunlock>");
    }
    if (status == OS_STS_SUCCESS)
        OsLogDebugAt(OS_LOG_PROGRESS, "USBXFR: %d", static_cast<int>(returned));
    else
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> Socket write failed...%d", status);
    return status;
}

EOSSTS COsUsbImpl::WriteAttempt(const OsUsbRequest& request, EOSUSBPIPE pipe, std::span<unsigned char> frame)
{
    OsUsbSockets::Share socket;
    if (const EOSSTS opened = SocketOf(pipe, socket); opened != OS_STS_SUCCESS) {
        OsLogError("usb>>> OpenSocketAndDeviceLock failed...");
        return opened;
    }
    if (!socket)
        return FramesNoSocket(pipe);
    // Only now: a new connection has a new lock id.
    const OsUsbFrameHeader header = {static_cast<uint32_t>(frame.size()), kOsUsbFrameVersion, sizeof(header), 0,
                                     m_pod->m_lLockId};
    memcpy(frame.data(), &header, sizeof(header));
    Log(OS_USBSTYLE_BOTH, request.eosusbioctl, request.pu8Command, request.ulCommand, frame.data(), frame.size(),
        request.uTimeout);

    const EOSSTS status = SendFrame(pipe, socket, frame);
    if (!FramesIsLoss(status))
        return status;
    if (socket != m_pod->m_sockets.Get(pipe))
        return OS_STS_RETRY;
    FreeSockets();
    if (status == OS_STS_OFFLINE && FramesCarries(request, "<resourcelock>"))
        return OS_STS_BUSY;  // the scanner refuses the lock
    const OsUsbFailedPipe failed = {pipe};
    OsUsbSetConnection(OS_USBCONNECTION_DISCONNECTED, /*iofailure=*/true, /*lockpipe=*/pipe == OS_USBPIPE_LOCKOUT, &failed);
    return OS_STS_RETRY;
}

// A scanner that has begun to take a frame gets more time for the rest. Each write waits only briefly for room, so that
// a close can end this.
EOSSTS COsUsbImpl::SendFrame(EOSUSBPIPE pipe, const OsUsbSockets::Share& socket, std::span<const unsigned char> frame)
{
    socket->socket.SetRetry(0);
    bool repeated = false;
    auto giveup = std::chrono::steady_clock::now() + kFramesFirstBytePatience;
    for (size_t sent = 0; sent < frame.size();) {
        size_t taken = 0;
        errno = 0;
        const EOSSTS status = socket->socket.Write(frame.data() + sent, frame.size() - sent, &taken,
                                                   m_pod->m_alTimeout[pipe], 0, /*a_blLogErrors=*/false);
        const bool full = status == OS_STS_OFFLINE && errno == EAGAIN;
        const auto now = std::chrono::steady_clock::now();
        if (taken) {
            sent += taken;
            giveup = now + kFramesRestPatience;
        } else if (status == OS_STS_OFFLINE && !full && sent == 0 && !std::exchange(repeated, true)) {
            OsLogDebug("usbpnp>>> retry (we may be recovering from a lock timeout)...");
        } else if (!full || now >= giveup) {
            OsLogError("usb>>> Socket write failed...%d", status);
            return status == OS_STS_SUCCESS ? OS_STS_OFFLINE : status;
        }
        if (sent < frame.size() && (socket != m_pod->m_sockets.Get(pipe) || m_turns.IsCalledOff()))
            return OS_STS_OFFLINE;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::Simulate(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    return DeviceIoSimulation(request.eosusbioctl, pipe, 0, request.pu8Command, request.ulCommand, request.pu8Data,
                              request.ulData, &returned, request.uTimeout, nullptr, nullptr);
}

// ---- The interrupt pipe ----

// Armed once, it reads frame after frame into the same buffer. The first failure ends it.
void COsUsbImpl::InterruptSocketThread(COsThread* thread)
{
    OsUsbInterrupt armed{};
    if (!TakeInterruptRequest(thread, armed))
        return;
    const OsUsbRequest request = {OS_USBIOCTL_INTERRUPT, armed.pu8Command, armed.u64Command, armed.pu8Data, armed.u64Data};
    Log(OS_USBSTYLE_COMMAND, request);
    while (thread->GetCommand() == OS_THREADCMD_RUN) {
        // A pipe whose transfers are skipped has nothing to report.
        if (m_pod->m_aosusbretry[OS_USBPIPE_INTERRUPT].load().i32Attempts < 0) {
            thread->WaitForEvent(kFramesSkippedMs, OS_UNIT, __LINE__);
            continue;
        }
        unsigned long count = 0;
        const EOSSTS status = m_pod->m_blSimulation
                                  ? Simulate(request, OS_USBPIPE_INTERRUPT, count)
                                  : Attempts(OS_USBPIPE_INTERRUPT, [&] { return InterruptAttempt(request, count); });
        if (status != OS_STS_SUCCESS) {
            FramesLogFailedInterrupt(status, m_pod->m_alTimeout[OS_USBPIPE_INTERRUPT]);
            m_pod->m_blInterruptRequest = false;
            ReportInterrupt(nullptr, 0, /*error=*/true);
            return;
        }
        OsLogDebugAt(OS_LOG_DEVICEIO, "USBINT:");
        OsLogDebugAt(OS_LOG_PROGRESS, "USBXFR: %d", static_cast<int>(count));
        Log(OS_USBSTYLE_DATA, request.eosusbioctl, nullptr, 0, request.pu8Data, count, 0);
        ReportInterrupt(request.pu8Data, count, /*error=*/false);
    }
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread being asked to stop...");
}

EOSSTS COsUsbImpl::InterruptAttempt(const OsUsbRequest& request, unsigned long& count)
{
    OsUsbSockets::Share socket;
    EOSSTS status = SocketOf(OS_USBPIPE_INTERRUPT, socket);
    if (status == OS_STS_SUCCESS && !socket) {
        OsLogError("apossocket[OS_USBPIPE_CONTROL] is null...");
        return OS_STS_FAIL;
    }
    if (status == OS_STS_SUCCESS) {
        // A panel that nobody touches is no lost scanner.
        const unsigned timeout = m_pod->m_alTimeout[OS_USBPIPE_INTERRUPT];
        if ((status = socket->BeginFrame(timeout, /*quiet=*/false, /*trace=*/false)) != OS_STS_SUCCESS) {
            OsLogError("usb>>> error...%d", status);
            m_pod->m_blInterruptLost = socket->socket.HasPeerLeft();
            return status;
        }
        status = socket->ReadPending({request.pu8Data, request.ulData}, count, timeout, /*quiet=*/false, /*once=*/false);
        unsigned char surplus[kFramesDropSize];
        for (size_t dropped = 0; status == OS_STS_SUCCESS && socket->pending;)
            status = socket->ReadPending(surplus, dropped, timeout, /*quiet=*/false, /*once=*/false);
    }
    if (!FramesIsLoss(status))
        return status;
    const OsUsbFailedPipe failed = {OS_USBPIPE_INTERRUPT, socket};
    OsUsbSetConnection(OS_USBCONNECTION_DISCONNECTED, /*iofailure=*/true, /*lockpipe=*/false, &failed);
    return OS_STS_RETRY;
}
