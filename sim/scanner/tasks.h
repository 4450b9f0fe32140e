#pragma once
// The tasks of the bulk pipes, done one by one on a thread of their own by the scanner of sim/device.

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "sim/device/scanner.h"
#include "sim/scanner/wire.h"

class Tasks {
public:
    // pull: the script wants the cables pulled out.
    Tasks(std::function<std::string()> serial, std::function<void()> pull);

    void Receive(Wire& wire, std::string_view bytes);
    // The client has left: its tasks get no more replies.
    void Forget(bool endscan);
    void Stop();  // for good

private:
    struct Job {
        Wire* wire;  // null: the scan is to be ended
        std::string task;
        uint64_t turn;
    };

    void Run(const std::stop_token& stop);
    void Work(const Job& job);
    std::string Do(const Element& command, std::string& reports);
    void ImageAvailable();
    bool WaitForImage(std::chrono::steady_clock::time_point deadline);

    const std::function<std::string()> m_serial;
    const std::function<void()> m_pull;
    std::unique_ptr<Scanner> m_scanner;  // the thread's

    std::mutex m_lock;
    std::condition_variable_any m_wake;
    std::string m_begun;  // of the next task
    std::deque<Job> m_jobs;
    uint64_t m_turn = 0;  // counts the clients that have left
    bool m_available = false;
    std::jthread m_thread;
};
