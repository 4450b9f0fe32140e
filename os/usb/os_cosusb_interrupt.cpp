#define OS_UNIT "os_cosusb"
// The interrupt thread: its life on either wire, and its reads over USB.

#include <algorithm>
#include <chrono>
#include <cstring>
#include <utility>

#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_usblink.h"

namespace {

constexpr int kInterruptEndingMs = 1000;
constexpr int kInterruptOfflineMs = 500;
constexpr std::chrono::milliseconds kInterruptCancelTime(5000);

void InterruptTrace(const unsigned char* data, size_t size)
{
    if (!OsLogIsDebug())
        return;
    std::string line = "USBINT:";
    for (size_t at = 0; at < std::min<size_t>(size, g_poslog->DisplayLength()); ++at) {
        char byte[4];
        snprintf(byte, sizeof byte, " %02x", data[at]);
        line += byte;
    }
    OsLogAt(OS_LOG_DEVICEIO, "%s", line.c_str());
}

}  // namespace

// ---- Its owner ----

EOSSTS COsUsbImpl::StartInterruptThread()
{
    OsUsbPod& pod = *m_pod;
    std::unique_lock lock(pod.m_mutexInterrupt);
    if (COsThread* former = pod.m_posthreadInterrupt) {
        if (!pod.m_blInterruptEnded || OsUsbIsCallingThread(former))
            return OS_STS_SUCCESS;
        // It may still be telling the owner of its error, and wait there for a lock that we hold.
        pod.m_posthreadInterrupt = nullptr;
        lock.unlock();
        const bool ended = former->ThreadWait(kInterruptEndingMs) == OS_STS_SUCCESS;
        lock.lock();
        if (!ended) {
            pod.m_posthreadInterrupt = former;
            return OS_STS_SUCCESS;
        }
        OsDelete(former);
    }

    const EOSUSBPIPE pipe = pod.m_oOsUsbOpen.aosusbopenpipe[OS_USBPIPE_INTERRUPT].eosusbpipe;
    OsLogDebug("event>>> InterruptThread started if: %d == %d Or %d", pipe, OS_USBPIPE_INTERRUPT, OS_USBPIPE_BULKINTERRUPT);
    if (pipe != OS_USBPIPE_INTERRUPT && pipe != OS_USBPIPE_BULKINTERRUPT)
        return OS_STS_SUCCESS;
    if (!(pod.m_posthreadInterrupt = OsNew<COsThread>())) {
        OsLogError("event>>> OsMemNew failed...");
        return OS_STS_SUCCESS;
    }
    pod.m_blInterruptPending = pod.m_blInterruptEnded = pod.m_blInterruptLost = false;
    const EOSSTS status = pod.m_posthreadInterrupt->Start("InterruptThread", OsUsbInterruptThreadLaunchpad, this);
    if (status != OS_STS_SUCCESS) {
        OsLogError("event>>> the InterruptThread failed to start...%d", status);
        OsDelete(pod.m_posthreadInterrupt);
    }
    return status;
}

void COsUsbImpl::StopInterruptThread()
{
    OsUsbPod& pod = *m_pod;
    std::unique_lock lock(pod.m_mutexInterrupt);
    // From its own callback: it ends on its return, and the next open or the destructor deletes it.
    if (OsUsbIsCallingThread(pod.m_posthreadInterrupt)) {
        pod.m_posthreadInterrupt->SetCommand(OS_THREADCMD_HALT, /*wake=*/false);
        return;
    }
    COsThread* thread = std::exchange(pod.m_posthreadInterrupt, nullptr);
    lock.unlock();
    if (!thread)
        return;
    OsLogDebug("usb>>> kill off the interrupt thread...");
    thread->Stop(/*ignoreifself=*/false, COsThread::kStopMs);
    OsDelete(thread);
}

EOSSTS COsUsbImpl::ArmInterruptThread(const OsUsbRequest& request)
{
    OsUsbPod& pod = *m_pod;
    std::unique_lock lock(pod.m_mutexInterrupt);
    if (pod.m_blInterruptRequest || pod.m_blInterruptPending) {
        OsLogError("usb>>> an interrupt request is already running...");
        return OS_STS_FAIL;
    }
    if (!pod.m_posthreadInterrupt && !OsUsbIsNetwork(Wire())) {
        OsLogError("usb>>> the Interrupt Thread wasn't created...");
        return OS_STS_FAIL;
    }
    if (!request.pu8Data || !request.ulData) {
        OsLogError("usb>>> the OsUsbInterrupt structure has invalid data in it...(%d!=%d %p %lu)", OS_USBPIPE_INTERRUPT,
                   OS_USBPIPE_INTERRUPT, static_cast<void*>(request.pu8Data), request.ulData);
        return OS_STS_FAIL;
    }
    if (pod.m_posthreadInterrupt && !pod.m_blInterruptEnded) {
        if (pod.m_posusblink)
            pod.m_posusblink->transfers.TakeCancelRequest(OS_USBPIPE_INTERRUPT);
        pod.m_sockets.ForgetCancel(OS_USBPIPE_INTERRUPT);
        pod.m_osusbinterrupt = {sizeof(OsUsbInterrupt), m_posusb,        OS_USBPIPE_INTERRUPT, request.pu8Command,
                                request.ulCommand,      request.pu8Data, request.ulData};
        pod.m_blInterruptPending = true;
        pod.m_posthreadInterrupt->SetEvent(1);
        pod.m_interruptchanged.wait(lock, [&] { return !pod.m_blInterruptPending || pod.m_blInterruptEnded; });
        if (!std::exchange(pod.m_blInterruptPending, false))
            return OS_STS_SUCCESS;
    }
    OsLogError("usb>>> the Interrupt Thread isn't running...");
    return OS_STS_FAIL;
}

// When it returns the armed buffer is the owner's again, unless a callback keeps the thread.
void COsUsbImpl::CancelInterruptRequest()
{
    OsUsbPod& pod = *m_pod;
    if (!pod.m_blInterruptRequest || !pod.m_posusblink) {
        OsLogDebug("no device to cancel...");
        return;
    }
    pod.m_posusblink->transfers.RequestCancel(OS_USBPIPE_INTERRUPT);
    std::unique_lock lock(pod.m_mutexInterrupt);
    if (!pod.m_posthreadInterrupt || OsUsbIsCallingThread(pod.m_posthreadInterrupt))
        return;
    pod.m_posthreadInterrupt->SetEvent(1);
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> waiting for the interrupt to cancel");
    if (!pod.m_interruptchanged.wait_for(lock, kInterruptCancelTime, [&] { return !pod.m_blInterruptRequest; }))
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> timed out waiting for the interrupt to cancel");
}

// ---- The thread, on either wire ----

void* COsUsbImpl::OsUsbInterruptThreadLaunchpad(void* argument)
{
    COsThread* const thread = static_cast<COsThread*>(argument);
    COsUsbImpl& impl = *static_cast<COsUsbImpl*>(thread->GetArg());
    impl.m_interruptthread = std::this_thread::get_id();
    if (const EOSUSBWIRE wire = impl.Wire(); wire == OS_USBWIRE_USB) {
        OsLogDebug("event>>> OsUsbInterruptThreadLaunchpad running on USB...");
        impl.InterruptThread(thread);
    } else if (OsUsbIsNetwork(wire)) {
        OsLogDebug("event>>> OsUsbInterruptThreadLaunchpad running on ether, wifi, or staticip...");
        impl.InterruptSocketThread(thread);
    } else {
        OsLogError("event>>> bad wire...%d", wire);
    }
    impl.m_interruptthread = std::thread::id();
    impl.DisarmInterruptThread(/*ends=*/true);
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread exiting...");
    return nullptr;
}

void COsUsbImpl::DisarmInterruptThread(bool ends)
{
    const std::lock_guard lock(m_pod->m_mutexInterrupt);
    m_pod->m_blInterruptRequest = false;
    m_pod->m_blInterruptEnded |= ends;
    m_pod->m_interruptchanged.notify_all();
}

bool COsUsbImpl::InterruptThreadShallEnd(COsThread* thread)
{
    const bool closing = m_pod->m_vblIsClosing;
    if (!closing && thread->GetCommand() == OS_THREADCMD_RUN)
        return false;
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread being asked to stop...%d", closing);
    return true;
}

bool COsUsbImpl::TakeInterruptRequest(COsThread* thread, OsUsbInterrupt& request)
{
    OsUsbPod& pod = *m_pod;
    DisarmInterruptThread(/*ends=*/false);
    while (!InterruptThreadShallEnd(thread)) {
        if (const std::lock_guard lock(pod.m_mutexInterrupt); std::exchange(pod.m_blInterruptPending, false)) {
            request = pod.m_osusbinterrupt;
            pod.m_blInterruptRequest = true;
            pod.m_interruptchanged.notify_all();
            return true;
        }
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread going to sleep...");
        if (thread->WaitForEvent(-1, OS_UNIT, __LINE__) == OS_STS_FAIL)
            break;
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread waking up...");
    }
    return false;
}

void COsUsbImpl::ReportInterrupt(unsigned char* data, size_t size, bool error)
{
    if (error)
        DisarmInterruptThread(/*ends=*/true);
    else
        InterruptTrace(data, size);
    OsUsbCallback record{};
    record.i32Timeout = m_pod->m_alTimeout[OS_USBPIPE_INTERRUPT];
    record.i32Error = error;
    record.pu8Data = data;
    record.u64Data = size;
    InvokeCallback(OS_USBPIPE_INTERRUPT, OS_USBCALLBACK_INTERRUPT, record);
}

// ---- The thread on USB ----

void COsUsbImpl::InterruptThread(COsThread* thread)
{
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread launched...");
    OsUsbInterrupt request;
    while (TakeInterruptRequest(thread, request) && ReadInterrupts(thread, request))
        OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> InterruptThread canceled...");
}

// Until the owner cancels; false when the thread shall end.
bool COsUsbImpl::ReadInterrupts(COsThread* thread, const OsUsbInterrupt& request)
{
    while (!InterruptThreadShallEnd(thread)) {
        unsigned char packet[kOsUsbInterruptBytes] = {};
        unsigned long count = 0;
        const EOSSTS status = BulkIOControl(OS_USBPIPE_INTERRUPT, packet, sizeof packet, count, /*timeout=*/0);
        if (status == OS_STS_SUCCESS) {
            count = std::min({count, sizeof packet, request.u64Data});
            memset(request.pu8Data, 0, request.u64Data);
            memcpy(request.pu8Data, packet, count);
            ReportInterrupt(request.pu8Data, count, /*error=*/false);
        } else if (status != OS_STS_OFFLINE && status != OS_STS_CANCEL) {
            OsLogError("usb>>> InterruptThread unknown error...%d: %s", status, COsString::StrFromOsSts(status));
            OsLogError("usb>>>   endpoint  = 0x%x", m_pod->m_oOsUsbOpen.aosusbopenpipe[OS_USBPIPE_INTERRUPT].u8Endpoint);
            ReportInterrupt(nullptr, 0, /*error=*/true);
            return false;
        } else if (!AwaitInterruptPipe(thread, status)) {
            return true;
        }
    }
    return false;
}

// Sleeps until the scanner is back and ready, or the thread shall end. False when the owner has cancelled.
bool COsUsbImpl::AwaitInterruptPipe(COsThread* thread, EOSSTS status)
{
    OsUsbLink* const link = m_pod->m_blSimulation ? nullptr : m_pod->m_posusblink;
    const auto cancelled = [this] {
        return m_pod->m_posusblink && m_pod->m_posusblink->transfers.TakeCancelRequest(OS_USBPIPE_INTERRUPT);
    };
    if (cancelled() || status == OS_STS_CANCEL)
        return false;
    OsLogError("usb>>> InterruptThread offline...");
    while (thread->WaitForEvent(kInterruptOfflineMs, OS_UNIT, __LINE__) != OS_STS_FAIL && !InterruptThreadShallEnd(thread)) {
        if (cancelled()) {
            OsLogError("usb>>> InterruptThread canceled while offline...");
            return false;
        }
        if (IsConnected() && m_blDeviceIsReady && (!link || link->transfers.IsUp())) {
            OsLogError("usb>>> InterruptThread online again...");
            break;
        }
    }
    return true;
}
