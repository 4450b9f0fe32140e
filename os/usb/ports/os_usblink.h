#pragma once
// What runs between a transport and its USB library: the transfers of the pipes, and the news of the bus.

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "os/core/threads/os_costhread.h"
#include "os/usb/ports/os_usbport.h"

bool OsUsbIsCallingThread(COsThread* thread);  // false for null
// For a thread that runs the owner's callbacks, who may close and open from there: it ends, or goes on, on its return.
EOSSTS OsUsbStartThread(COsThread& thread, const char* name, OsThreadProc procedure, void* argument);
void OsUsbStopThread(COsThread& thread);

// Lets a thread wait for a transfer that ends on a thread of the library. Every thread may call.
class OsUsbTransfers {
public:
    explicit OsUsbTransfers(OsUsbLink& link) : m_link(link) {}

    // ---- From an open to its end ----

    void Begin(unsigned long chunk);
    // Takes no more, cancels, and waits for the library to give everything back. After meanwhile, which must see to it
    // that the library touches no buffer again, those that it has kept end as cancelled. No thread waits afterwards.
    void End(EOSSTS reason, const std::function<void()>& meanwhile);
    bool IsUp();
    void MarkLost();  // the device is gone: until the next Begin transfers answer OS_STS_OFFLINE. A failed one marks it, too
    bool IsLost();

    // ---- Transfers ----

    // In chunks, of which a short one is the last. The count includes what a chunk had moved before its time-out.
    EOSSTS Run(const OsUsbTransfer& whole, unsigned long& count);
    EOSSTS Control(const OsUsbControl& setup, unsigned char* data, unsigned timeout, unsigned long& count);
    void IoctlCallback(EOSUSBPIPE pipe, EOSSTS status, unsigned long count);

    // The request stands, and ends each transfer of the pipe, until it is taken back.
    void RequestCancel(EOSUSBPIPE pipe);
    bool TakeCancelRequest(EOSUSBPIPE pipe);
    // Ends those that run now, which answer with the reason.
    void Abort(EOSSTS reason);

private:
    struct Pipe {
        bool busy = false;      // a thread is in a transfer
        bool underway = false;  // the library has a chunk
        bool cancelrequest = false;
        EOSSTS aborted = OS_STS_SUCCESS;
        EOSSTS status = OS_STS_SUCCESS;  // of the last chunk
        unsigned long count = 0;
    };

    EOSSTS Enter(Pipe& pipe);
    EOSSTS Leave(Pipe& pipe, EOSSTS status);
    EOSSTS Submit(const OsUsbTransfer& chunk);
    EOSSTS RunChunk(const OsUsbTransfer& chunk, unsigned long& count);

    OsUsbLink& m_link;
    std::mutex m_submitting;  // no cancel comes between the look at its request and the submission; before m_mutex
    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::array<Pipe, OS_USBPIPE_LAST + 1> m_pipes;
    std::atomic<unsigned long> m_chunk = 0;
    std::chrono::steady_clock::time_point m_abortTime;  // of the last transfer that was ended
    bool m_begun = false;
    bool m_lost = false;
};

struct OsUsbPlugEvent {
    bool arrived;  // else it has left
    OsUsbDeviceId device;
    std::shared_ptr<void> reference;  // keeps the device valid
};

// What the bus tells, until the transport's own thread takes it, where it may wait for locks and transfers. As every change
// of a USB connection is made there, one after the other, a late report can't undo a reconnection. Any thread.
class OsUsbPlugEvents {
public:
    void Push(OsUsbPlugEvent event);
    std::optional<OsUsbPlugEvent> Take();
    bool IsEmpty();
    void Clear();

private:
    std::mutex m_mutex;
    std::deque<OsUsbPlugEvent> m_events;
};

class OsUsbLink {
public:
    template <class Library>
    OsUsbLink(Library& library, std::function<void()> waker) : port(OsUsbPort::On(library, *this)), wake(std::move(waker))
    {
    }

    const std::unique_ptr<OsUsbPort> port;
    const std::function<void()> wake;  // there is an event, or a transfer has failed
    OsUsbTransfers transfers{*this};
    OsUsbPlugEvents plugevents;
    std::atomic<bool> haslockin = false;  // the open device has the endpoint of that pipe
};
