#pragma once
// A transfer that other threads can call off. Transport and socket forget a cancel that comes just before a transfer begins,
// so the reason stands in the owner's state, and the cancel is repeated until the transfer has ended.

#include <chrono>
#include <condition_variable>
#include <functional>
#include <mutex>

#include "os/core/os_def.h"

class OsBreakable {
public:
    // One thread at a time. OS_STS_CANCEL when the transfer is unwanted before it begins, or has failed and is unwanted.
    // unwanted and cancel are called under the lock, also by other threads.
    EOSSTS Run(std::function<bool()> unwanted, std::function<void()> cancel, const std::function<EOSSTS()>& transfer)
    {
        std::unique_lock lock(m_lock);
        if (unwanted())
            return OS_STS_CANCEL;
        m_unwanted = unwanted;
        m_cancel = std::move(cancel);
        lock.unlock();
        const EOSSTS result = transfer();
        lock.lock();
        m_unwanted = nullptr;
        m_ended.notify_all();
        return result != OS_STS_SUCCESS && unwanted() ? OS_STS_CANCEL : result;
    }

    // Call it after a change of the state. Returns when no unwanted transfer is under way.
    void Review()
    {
        constexpr std::chrono::milliseconds kAgain{10};
        for (std::unique_lock lock(m_lock); m_unwanted && m_unwanted(); m_ended.wait_for(lock, kAgain))
            m_cancel();
    }

private:
    std::mutex m_lock;
    std::condition_variable m_ended;
    std::function<bool()> m_unwanted;  // of the transfer under way
    std::function<void()> m_cancel;
};
