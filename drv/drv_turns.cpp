// Hands out the command mutex, with a counter beside it that makes ordinary commands stand back
// while somebody waits to leave.
#define OS_UNIT "drv_driverentry"

#include "drv/drv_turns.h"

#include <chrono>
#include <thread>

DrvTurns::Turn DrvTurns::Take()
{
    for (;;) {
        Turn turn(m_command);
        const int leaving = m_leaving;
        if (leaving == 0)
            return turn;
        turn.unlock();
        m_leaving.wait(leaving);
    }
}

DrvTurns::Turn DrvTurns::TryToTake()
{
    Turn turn(m_command, std::try_to_lock);
    return m_leaving == 0 ? std::move(turn) : Turn();
}

DrvTurns::Turn DrvTurns::TakeToLeave(const std::function<void()>& breakin)
{
    constexpr std::chrono::milliseconds kLook{20};
    struct Leaving {
        explicit Leaving(std::atomic<int>& count) : m_count(count) { ++m_count; }
        ~Leaving()
        {
            --m_count;
            m_count.notify_all();
        }
        std::atomic<int>& m_count;
    };
    // Destroyed after the returned turn is made: when the counter falls and wakes the others, the
    // mutex already belongs to the one who leaves.
    const Leaving leaving(m_leaving);
    for (;;) {
        if (Turn turn(m_command, std::try_to_lock); turn)
            return turn;
        breakin();
        std::this_thread::sleep_for(kLook);
    }
}
