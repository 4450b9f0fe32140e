// Holds what the ports share: starting and stopping threads, patient opening, checks of the wanted
// settings, the state of transfers and the queue of plug events. A transfer enters its pipe, is
// submitted in chunks, waits for the callback after each and then leaves the pipe. Begin has to
// come before transfers, and End stops them and waits until their callers are out. m_submitting is
// taken before m_mutex, and m_mutex is released around calls into the port, because the callback
// needs it.
#define OS_UNIT "os_cosusb"

#include "os/usb/ports/os_usblink.h"

#include <algorithm>
#include <chrono>
#include <utility>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/usb/os_usbtext.h"

namespace {

constexpr std::chrono::milliseconds kLinkCancelTime(5000);
constexpr int kLinkOpenStepMs = 100;

}  // namespace

// Null or a thread that isn't running gives false; the ids are compared only for a running thread.
bool OsUsbIsCallingThread(COsThread* thread)
{
    return thread && thread->GetState() == OS_THREADSTATE_RUNNING && thread->GetId() == COsThread::GetThreadId();
}

// A thread that starts itself again only takes back an earlier halt, as it can't wait for its own
// end. From outside, a thread told to halt is stopped first and then started anew, and one that
// runs as it should is left alone.
EOSSTS OsUsbStartThread(COsThread& thread, const char* name, OsThreadProc procedure, void* argument)
{
    if (OsUsbIsCallingThread(&thread))
        return thread.SetCommand(OS_THREADCMD_RUN, /*wake=*/false);
    if (thread.GetCommand() != OS_THREADCMD_RUN)
        thread.Stop(/*ignoreifself=*/true, COsThread::kStopMs);
    return thread.GetState() == OS_THREADSTATE_RUNNING ? OS_STS_SUCCESS : thread.Start(name, procedure, argument);
}

// From within, the thread is only told to halt and ends once it looks at its command; from
// outside, the call waits for it.
void OsUsbStopThread(COsThread& thread)
{
    if (OsUsbIsCallingThread(&thread))
        thread.SetCommand(OS_THREADCMD_HALT, /*wake=*/false);
    else
        thread.Stop(/*ignoreifself=*/true, COsThread::kStopMs);
}

// ---- What both ports do alike ----

bool OsUsbPort::LogText(int result)
{
    OsLogError("usb>>> %s", Text(result));
    return false;
}

// Turns a status that the port can't place into offline, so the transfer that gets it makes the
// device count as lost.
EOSSTS OsUsbPort::Unhandled(int status)
{
    OsLogError("Unhandled IO Status: %d (we're going to report it as offline)", status);
    return OS_STS_OFFLINE;
}

void OsUsbPort::LogSpeed(const OsUsbInfo& info)
{
    OsLogDebugAt(OS_LOG_DEVICEIO, "usb>>> we think the USB speed is 0x%04x...", info.eosusbversion);
}

// Only a time-out is tried again. With a limit of 500 the open is tried 5 times with 4 sleeps
// between; with 0 it is tried once. The time spent inside open isn't counted.
int OsUsbPort::OpenPatiently(const std::function<int()>& open)
{
    const int limit = OsCfgNumber(OS_CFGTAG_FORCEOPENUSBOPENTIMEOUT);
    for (int elapsed = kLinkOpenStepMs;; elapsed += kLinkOpenStepMs) {
        const int result = open();
        if (Status(result) != OS_STS_TIMEOUT || elapsed >= limit)
            return result;
        COsTime::Sleep(kLinkOpenStepMs, OS_UNIT, __LINE__);
    }
}

bool OsUsbPort::HasConfiguration(const OsUsbOpen& open, int configurations)
{
    if (configurations >= open.u8Configuration)
        return true;
    OsLogError("usb>>> bad configuration...%d >= %d", open.u8Configuration, configurations);
    return false;
}

bool OsUsbPort::HasInterface(const OsUsbOpen& open, int interfaces)
{
    if (interfaces >= open.u8Interface)
        return true;
    OsLogError("usb>>> bad interface...%d %d >= %d", open.u8Configuration, open.u8Interface, interfaces);
    return false;
}

bool OsUsbPort::HasEndpoints(const OsUsbOpen& open, int endpoints)
{
    if (endpoints > 0)
        return true;
    OsLogError("usb>>> no endponts...%d %d %d", open.u8Configuration, open.u8Interface, open.u8Alternate);
    return false;
}

// ---- Transfers ----

void OsUsbTransfers::Begin(unsigned long chunk)
{
    const std::lock_guard lock(m_mutex);
    m_chunk = chunk;
    m_begun = true;
    m_lost = false;
}

// Shuts the door, aborts what runs, gives it time to end, and then writes off what hasn't. It must
// not be called from a thread that is itself inside a transfer, since it waits for those to leave.
void OsUsbTransfers::End(EOSSTS reason, const std::function<void()>& meanwhile)
{
    const OsCancelOff whole;
    std::unique_lock lock(m_mutex);
    // From here on Enter refuses new transfers, so the pipes that Abort finds busy are the last
    // ones.
    m_begun = false;
    lock.unlock();
    Abort(reason);
    lock.lock();
    // The time counts from the latest abort, which may be older than this call. The lock is free
    // during the wait, so callbacks can come in.
    m_changed.wait_until(lock, m_abortTime + kLinkCancelTime,
                         [this] { return std::ranges::none_of(m_pipes, &Pipe::underway); });
    lock.unlock();
    meanwhile();

    lock.lock();
    for (size_t number = 0; number < m_pipes.size(); ++number) {
        // A transfer may have ended during meanwhile, so the flag is looked at again. Clearing it
        // releases the caller in RunChunk, though no callback has come.
        if (!std::exchange(m_pipes[number].underway, false))
            continue;
        OsLogError("usb>>> a cancelled transfer never ended...%zu", number);
        m_link.port->Abandon(static_cast<EOSUSBPIPE>(number));
        // How much was moved isn't known, and a cancel makes Run report 0.
        m_pipes[number].aborted = OS_STS_CANCEL;
    }
    m_changed.notify_all();
    // Without a time limit: the callers still use their pipes, and FreeTransfers may only follow
    // once they have left.
    m_changed.wait(lock, [this] { return std::ranges::none_of(m_pipes, &Pipe::busy); });
    lock.unlock();
    m_link.port->FreeTransfers();
}

bool OsUsbTransfers::IsUp()
{
    const std::lock_guard lock(m_mutex);
    return m_begun && !m_lost;
}

void OsUsbTransfers::MarkLost()
{
    const std::lock_guard lock(m_mutex);
    m_lost = true;
}

bool OsUsbTransfers::IsLost()
{
    const std::lock_guard lock(m_mutex);
    return m_lost;
}

// Takes the pipe for one caller. Clearing the abort here means that an old one can't hit the new
// transfer.
EOSSTS OsUsbTransfers::Enter(Pipe& pipe)
{
    const std::lock_guard lock(m_mutex);
    if (!m_begun || m_lost)
        return OS_STS_OFFLINE;
    if (pipe.busy) {
        OsLogError("usb>>> the pipe already has a transfer...%td", &pipe - m_pipes.data());
        return OS_STS_BUSY;
    }
    pipe.busy = true;
    pipe.aborted = OS_STS_SUCCESS;
    return OS_STS_SUCCESS;
}

// A loss is marked while the pipe is still busy, so it can't be taken for that of a later open.
EOSSTS OsUsbTransfers::Leave(Pipe& pipe, EOSSTS status)
{
    const std::lock_guard lock(m_mutex);
    if (status == OS_STS_OFFLINE) {
        m_lost = true;
        m_link.wake();
    }
    pipe.busy = false;
    m_changed.notify_all();
    // A cancel by request goes before an abort, and an abort before the transfer's own status. The
    // request stays set until TakeCancelRequest, so later transfers on this pipe are cancelled
    // too.
    if (pipe.cancelrequest)
        return OS_STS_CANCEL;
    return pipe.aborted != OS_STS_SUCCESS ? pipe.aborted : status;
}

// Starts one chunk. Holding m_submitting throughout keeps a cancel from coming after the pipe is
// marked but before the library has the request, when there would be nothing to cancel yet.
EOSSTS OsUsbTransfers::Submit(const OsUsbTransfer& chunk)
{
    Pipe& pipe = m_pipes[chunk.pipe];
    const std::lock_guard submitting(m_submitting);
    std::unique_lock lock(m_mutex);
    if (pipe.cancelrequest)
        OsLogDebug("usb>>> cancel request detected before openusb_xfer_aio call...%d", chunk.pipe);
    if (pipe.cancelrequest || pipe.aborted != OS_STS_SUCCESS)
        return OS_STS_CANCEL;
    pipe.underway = true;
    // These stand if the transfer is abandoned and no callback ever fills them in.
    pipe.status = OS_STS_CANCEL;
    pipe.count = 0;
    // The callback can come before port.Submit returns and needs m_mutex.
    lock.unlock();

    OsUsbPort& port = *m_link.port;
    const int result = port.Submit(chunk);
    if (result == 0)
        return OS_STS_SUCCESS;
    OsLogError("usb>>> openusb_xfer_aio failed: %d", result);
    port.LogText(result);
    lock.lock();
    pipe.underway = false;
    // Other failures, a time-out among them, become a plain failure, as the transfer never began.
    return port.Status(result) == OS_STS_OFFLINE ? OS_STS_OFFLINE : OS_STS_FAIL;
}

EOSSTS OsUsbTransfers::RunChunk(const OsUsbTransfer& chunk, unsigned long& count)
{
    if (const EOSSTS status = Submit(chunk))
        return status;
    Pipe& pipe = m_pipes[chunk.pipe];
    std::unique_lock lock(m_mutex);
    // No limit here: the end comes from the callback, or from End if the transfer is written off.
    m_changed.wait(lock, [&] { return !pipe.underway; });
    if (pipe.cancelrequest)
        OsLogDebug("usb>>> cancel request detected after openusb_xfer_aio call...%d", chunk.pipe);
    count = pipe.count;
    return pipe.status;
}

// Splits a transfer into chunks of at most m_chunk bytes: 100000 bytes with a chunk of 65536 go as
// 65536 and 34464. After a time-out, count still tells what was moved.
EOSSTS OsUsbTransfers::Run(const OsUsbTransfer& whole, unsigned long& count)
{
    const OsCancelOff buffered;  // the library has the caller's buffer
    count = 0;
    Pipe& pipe = m_pipes[whole.pipe];
    EOSSTS status = Enter(pipe);
    if (status != OS_STS_SUCCESS)
        return status;
    OsUsbTransfer chunk = whole;
    unsigned long moved;
    // A chunk that moves less than asked ends the transfer, since the device has no more for now.
    // A length of 0 still sends one empty transfer.
    do {
        chunk.data = whole.data + count;
        chunk.length = std::min(whole.length - count, m_chunk.load());
        moved = 0;
        status = RunChunk(chunk, moved);
        count += moved;
    } while (status == OS_STS_SUCCESS && moved == chunk.length && count < whole.length);

    status = Leave(pipe, status);
    if (status == OS_STS_CANCEL)
        count = 0;
    return status;
}

// Never marked as underway, so Abort can't cut it short: the call lasts until the port returns,
// and Leave then reports the abort.
EOSSTS OsUsbTransfers::Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count)
{
    const OsCancelOff buffered;
    Pipe& pipe = m_pipes[OS_USBPIPE_CONTROL];
    if (const EOSSTS status = Enter(pipe))
        return status;
    OsUsbPort& port = *m_link.port;
    const int result = port.Control(setup, data, timeout, count);
    if (result != 0) {
        OsLogError("usb>>> Failed to submit control io request: %d", result);
        port.LogText(result);
    }
    return Leave(pipe, port.Status(result));
}

// Takes only m_mutex, so it can come while another thread holds m_submitting for a submit or
// cancel.
void OsUsbTransfers::IoctlCallback(EOSUSBPIPE number, EOSSTS status, unsigned long count)
{
    const std::lock_guard lock(m_mutex);
    Pipe& pipe = m_pipes[number];
    pipe.status = status;
    pipe.count = count;
    pipe.underway = false;
    m_changed.notify_all();
}

// With nothing underway the request is just remembered and stops the next Submit. As m_submitting
// is held, the cancel can't hit a later chunk by mistake.
void OsUsbTransfers::RequestCancel(EOSUSBPIPE pipe)
{
    const std::lock_guard submitting(m_submitting);
    std::unique_lock lock(m_mutex);
    m_pipes[pipe].cancelrequest = true;
    if (!m_pipes[pipe].underway)
        return;
    lock.unlock();
    if (const int result = m_link.port->Cancel(pipe)) {
        OsLogError("usb>>> cancel io failed...");
        m_link.port->LogText(result);
    }
}

bool OsUsbTransfers::TakeCancelRequest(EOSUSBPIPE pipe)
{
    const std::lock_guard lock(m_mutex);
    return std::exchange(m_pipes[pipe].cancelrequest, false);
}

// The first reason stays, as pipes already aborted are skipped. A pipe between two chunks is only
// marked, and its next Submit then refuses.
void OsUsbTransfers::Abort(EOSSTS reason)
{
    const std::lock_guard submitting(m_submitting);
    for (size_t number = 0; number < m_pipes.size(); ++number) {
        std::unique_lock lock(m_mutex);
        Pipe& pipe = m_pipes[number];
        if (!pipe.busy || pipe.aborted != OS_STS_SUCCESS)
            continue;
        pipe.aborted = reason;
        m_abortTime = std::chrono::steady_clock::now();
        if (!pipe.underway)
            continue;
        lock.unlock();
        OsLogDebug("usb>>> cancel io...%zu", number);
        m_link.port->Cancel(static_cast<EOSUSBPIPE>(number));
    }
}

// ---- Arrivals and departures ----

void OsUsbPlugEvents::Push(OsUsbPlugEvent event)
{
    const std::lock_guard lock(m_mutex);
    m_events.push_back(std::move(event));
}

// Oldest first, so an arrival and a removal of one device are handled in the order they came. An
// empty queue gives no event and doesn't wait.
std::optional<OsUsbPlugEvent> OsUsbPlugEvents::Take()
{
    const std::lock_guard lock(m_mutex);
    if (m_events.empty())
        return std::nullopt;
    OsUsbPlugEvent event = std::move(m_events.front());
    m_events.pop_front();
    return event;
}

// True only for the moment: another thread may push an event right after.
bool OsUsbPlugEvents::IsEmpty()
{
    const std::lock_guard lock(m_mutex);
    return m_events.empty();
}

void OsUsbPlugEvents::Clear()
{
    const std::lock_guard lock(m_mutex);
    m_events.clear();
}
