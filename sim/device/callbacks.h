#pragma once
// The driver's functions that the module calls, each from this one thread: panel buttons, the connection, new images.

#include <chrono>
#include <condition_variable>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "sim/device/element.h"

class Callbacks {
public:
    using Function = int (*)(void*);

    ~Callbacks() { Stop(); }

    bool Register(const Element& command);  // false when the registercallback lacks name or function
    // content: elements beside the callback's name and the registered argument. Before: what happens to the scanner then.
    void Call(const std::string& name, const std::string& content, int milliseconds = 0, std::function<void()> before = {});
    // Waits for a running call: the driver's functions and their arguments are gone soon.
    void Stop();

private:
    using Clock = std::chrono::steady_clock;
    struct Target {
        Function function;
        std::string user;
    };
    struct Pending {
        std::string name;
        std::string content;
        std::function<void()> before;
    };

    void Run();

    std::mutex m_lock;
    std::condition_variable m_wake;
    std::map<std::string, Target> m_targets;
    std::multimap<Clock::time_point, Pending> m_pending;
    bool m_stop = false;
    std::thread m_thread;
};
