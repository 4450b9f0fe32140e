#define OS_UNIT "callbacks"

#include "sim/device/callbacks.h"

#include <utility>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

bool Callbacks::Register(const Element& command)
{
    const std::string& name = command.Get("callbackname");
    const auto function = reinterpret_cast<Function>(COsString::StrToFastHexIntPtr(command.Get("functionptr").c_str()));
    if (name.empty() || !function)
        return false;
    const std::lock_guard lock(m_lock);
    m_targets[name] = {function, command.Get("userargumentptr")};
    if (!m_thread.joinable()) {
        m_stop = false;
        m_thread = std::thread(&Callbacks::Run, this);
    }
    return true;
}

void Callbacks::Call(const std::string& name, const std::string& content, int milliseconds, std::function<void()> before)
{
    const std::lock_guard lock(m_lock);
    m_pending.emplace(Clock::now() + std::chrono::milliseconds(milliseconds), Pending{name, content, std::move(before)});
    m_wake.notify_one();
}

void Callbacks::Stop()
{
    {
        const std::lock_guard lock(m_lock);
        m_stop = true;
        m_wake.notify_one();
    }
    if (m_thread.joinable())
        m_thread.join();
    const std::lock_guard lock(m_lock);
    m_targets.clear();
    m_pending.clear();
}

void Callbacks::Run()
{
    std::unique_lock lock(m_lock);
    while (!m_stop) {
        if (m_pending.empty()) {
            m_wake.wait(lock);
            continue;
        }
        const auto first = m_pending.begin();
        if (first->first > Clock::now()) {
            m_wake.wait_until(lock, Clock::time_point(first->first));
            continue;
        }
        const Pending call = first->second;
        m_pending.erase(first);
        const auto found = m_targets.find(call.name);
        const Target target = found == m_targets.end() ? Target{} : found->second;
        lock.unlock();
        if (call.before)
            call.before();
        if (target.function) {
            std::string document =
                Tag("callback", Tag("callbackname", call.name) + Tag("userargumentptr", target.user) + call.content);
            OsLogDebug("calling back...%s", document.c_str());
            target.function(document.data());
        }
        lock.lock();
    }
}
