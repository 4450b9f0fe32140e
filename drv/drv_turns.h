#pragma once
// Whose turn it is: one command at a time, because the database takes no locks.

#include <atomic>
#include <functional>
#include <mutex>

class DrvTurns {
public:
    using Turn = std::unique_lock<std::mutex>;  // until it is destroyed

    // Whoever leaves goes first: he breaks off what runs meanwhile, and that must be what ran when he came.
    Turn Take();
    Turn TryToTake();  // owns nothing when it isn't the caller's turn yet

    // For what belongs to the scan that is being broken off: its thread must hear so.
    Turn TakeBesideLeaving() { return Turn(m_command); }

    // To end the scan or the session. While it waits, breakin is called again and again: a command that is just beginning a
    // scan or a calibration doesn't notice the first time.
    Turn TakeToLeave(const std::function<void()>& breakin);

private:
    std::mutex m_command;
    std::atomic<int> m_leaving{0};  // how many wait to leave
};
