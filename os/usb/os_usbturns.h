#pragma once
// How the threads that share one transport take turns: operations run side by side, two locks order what changes the
// connection and the device lock, and a close or a reopen has the transport to itself.
//
// Whoever has it to himself calls the others off: their pauses and their waits for a lock end at once. That is why
// all of it shares one mutex.

#include <condition_variable>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

class OsUsbTurns {
public:
    static constexpr int kForever = -1;

    // Sleeps. False when the calling thread is called off, before or meanwhile.
    bool Pause(int ms);
    bool IsCalledOff();
    bool IsMine();  // whether the calling thread has the transport to itself

private:
    friend class OsUsbOperation;
    friend class OsUsbLock;
    friend class OsUsbHold;
    friend class OsUsbExclusive;

    bool CalledOff() const;  // with the mutex

    std::mutex m_mutex;
    std::condition_variable m_changed;
    std::vector<std::thread::id> m_running;  // one for each operation
    std::thread::id m_exclusive;
    int m_queued = 0;  // closes that wait for the end of a reopen
};

// One running operation. Refused while another thread has the transport to itself, unless it is part of one that runs.
class OsUsbOperation {
public:
    explicit OsUsbOperation(OsUsbTurns& turns);
    ~OsUsbOperation();
    OsUsbOperation(const OsUsbOperation&) = delete;
    OsUsbOperation& operator=(const OsUsbOperation&) = delete;

    explicit operator bool() const { return m_admitted; }

private:
    OsUsbTurns& m_turns;
    bool m_admitted;
};

// A lock that may be held for seconds: who waits for it sleeps.
class OsUsbLock {
public:
    explicit OsUsbLock(OsUsbTurns& turns) : m_turns(turns) {}

    bool IsMine() const;

private:
    friend class OsUsbHold;

    OsUsbTurns& m_turns;
    std::thread::id m_holder;
};

// Holds such a lock; a thread that has it already keeps it. Fails when the thread is called off while it waits, or at once
// when another one has the lock and it shall not wait.
class OsUsbHold {
public:
    explicit OsUsbHold(OsUsbLock& lock, bool wait = true);
    ~OsUsbHold();
    OsUsbHold(const OsUsbHold&) = delete;
    OsUsbHold& operator=(const OsUsbHold&) = delete;

    explicit operator bool() const { return m_held; }

private:
    OsUsbLock& m_lock;
    bool m_held;
    bool m_taken = false;
};

// Has the transport to itself. When another thread has it, a close waits and calls that one off; a reopen fails.
class OsUsbExclusive {
public:
    OsUsbExclusive(OsUsbTurns& turns, bool wait);
    ~OsUsbExclusive() { Release(); }
    OsUsbExclusive(const OsUsbExclusive&) = delete;
    OsUsbExclusive& operator=(const OsUsbExclusive&) = delete;

    explicit operator bool() const { return m_held; }
    // Waits until the operations of other threads have ended, and calls hurry again and again until then.
    bool Drain(int ms, const std::function<void()>& hurry);
    void Release();

private:
    OsUsbTurns& m_turns;
    bool m_held;
    bool m_taken = false;
};
