/*
 * Admits, holds back and wakes the threads that share a transport. One mutex guards the list of
 * running operations, the lock holders, the exclusive owner and the count of queued closes, and
 * one condition variable tells of changes to them. Who wants the transport alone takes ownership
 * first, which keeps new operations of other threads out, and then drains those that still run.
 */
#include "os/usb/os_usbturns.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace {

constexpr std::chrono::milliseconds kTurnsHurryInterval(10);
const std::thread::id kTurnsNobody;

}  // namespace

bool OsUsbTurns::CalledOff() const
{
    // A queued close calls off the exclusive owner as well: that is how a reopen learns that it
    // should end.
    return m_queued > 0 || (m_exclusive != kTurnsNobody && m_exclusive != std::this_thread::get_id());
}

bool OsUsbTurns::IsCalledOff()
{
    const std::lock_guard lock(m_mutex);
    return CalledOff();
}

bool OsUsbTurns::IsMine()
{
    const std::lock_guard lock(m_mutex);
    return m_exclusive == std::this_thread::get_id();
}

bool OsUsbTurns::Pause(int ms)
{
    std::unique_lock lock(m_mutex);
    return !m_changed.wait_for(lock, std::chrono::milliseconds(ms), [this] { return CalledOff(); });
}

OsUsbOperation::OsUsbOperation(OsUsbTurns& turns) : m_turns(turns)
{
    const std::thread::id self = std::this_thread::get_id();
    const std::lock_guard lock(turns.m_mutex);
    // A thread that already runs an operation gets in even after another took ownership, so that
    // its outer operation can finish.
    m_admitted =
        turns.m_exclusive == kTurnsNobody || turns.m_exclusive == self || std::ranges::count(turns.m_running, self) > 0;
    if (m_admitted)
        turns.m_running.push_back(self);
}

OsUsbOperation::~OsUsbOperation()
{
    if (!m_admitted)
        return;
    const std::lock_guard lock(m_turns.m_mutex);
    // Removes one entry only, as nested operations of a thread have one each. It must therefore
    // run on the thread that was admitted.
    m_turns.m_running.erase(std::ranges::find(m_turns.m_running, std::this_thread::get_id()));
    if (m_turns.m_exclusive != kTurnsNobody)
        m_turns.m_changed.notify_all();
}

bool OsUsbLock::IsMine() const
{
    const std::lock_guard lock(m_turns.m_mutex);
    return m_holder == std::this_thread::get_id();
}

OsUsbHold::OsUsbHold(OsUsbLock& lock, bool wait) : m_lock(lock)
{
    const std::thread::id self = std::this_thread::get_id();
    OsUsbTurns& turns = lock.m_turns;
    std::unique_lock guard(turns.m_mutex);
    if (lock.m_holder != self) {
        turns.m_changed.wait(guard, [&] { return !wait || lock.m_holder == kTurnsNobody || turns.CalledOff(); });
        // A free lock is taken even by a thread that is called off. A nested hold leaves m_taken
        // false, and so its end doesn't free the outer one's lock.
        m_taken = lock.m_holder == kTurnsNobody;
    }
    if (m_taken)
        lock.m_holder = self;
    m_held = lock.m_holder == self;
}

OsUsbHold::~OsUsbHold()
{
    if (!m_taken)
        return;
    const std::lock_guard guard(m_lock.m_turns.m_mutex);
    m_lock.m_holder = kTurnsNobody;
    m_lock.m_turns.m_changed.notify_all();
}

OsUsbExclusive::OsUsbExclusive(OsUsbTurns& turns, bool wait) : m_turns(turns)
{
    const std::thread::id self = std::this_thread::get_id();
    std::unique_lock lock(turns.m_mutex);
    if (wait && turns.m_exclusive != kTurnsNobody && turns.m_exclusive != self) {
        ++turns.m_queued;
        turns.m_changed.notify_all();
        turns.m_changed.wait(lock, [&] { return turns.m_exclusive == kTurnsNobody; });
        --turns.m_queued;
    }
    m_taken = turns.m_exclusive == kTurnsNobody;
    if (m_taken) {
        turns.m_exclusive = self;
        turns.m_changed.notify_all();
    }
    m_held = turns.m_exclusive == self;
}

bool OsUsbExclusive::Drain(int ms, const std::function<void()>& hurry)
{
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
    const auto alone = [this] {
        // The caller's own operations don't count, or it would wait for itself.
        return std::ranges::count(m_turns.m_running, std::this_thread::get_id()) == std::ssize(m_turns.m_running);
    };
    std::unique_lock lock(m_turns.m_mutex);
    while (!alone()) {
        if (ms != OsUsbTurns::kForever && std::chrono::steady_clock::now() >= end)
            return false;
        // Again each time: an operation may begin its next wait just after a cancel.
        lock.unlock();
        // Without the mutex, which operations need in order to end.
        hurry();
        lock.lock();
        m_turns.m_changed.wait_for(lock, kTurnsHurryInterval, alone);
    }
    return true;
}

void OsUsbExclusive::Release()
{
    m_held = false;
    // Makes a second call harmless, and leaves the ownership to the outer object when this one was
    // nested.
    if (!std::exchange(m_taken, false))
        return;
    const std::lock_guard lock(m_turns.m_mutex);
    m_turns.m_exclusive = kTurnsNobody;
    m_turns.m_changed.notify_all();
}
