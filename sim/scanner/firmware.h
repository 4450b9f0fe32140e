#pragma once
// The scanner behind its wires.

#include <array>
#include <atomic>
#include <chrono>

#include "sim/scanner/http.h"
#include "sim/scanner/lock.h"
#include "sim/scanner/tasks.h"

// Any thread may call, unless it holds a lock of a wire.
class Firmware {
public:
    explicit Firmware(std::function<void()> pull) : tasks([this] { return web.Get("SerialNum"); }, std::move(pull)) {}

    // What came in on a pipe other than the events'.
    void Receive(const Client& client, Pipe pipe, std::string_view bytes)
    {
        if (pipe == Pipe::LockOut)
            lock.Receive(client, bytes);
        else if (pipe == Pipe::BulkOut)
            tasks.Receive(*client.wire, bytes);
        else if (pipe == Pipe::MgrOut)
            client.wire->Send(Pipe::MgrIn, Message::Of(std::string(bytes)));
    }

    void Stall(Pipe pipe, std::chrono::milliseconds time) { m_stalls[static_cast<size_t>(pipe)] = Clock::now() + time; }
    bool IsStalled(Pipe pipe) const { return Clock::now() < m_stalls[static_cast<size_t>(pipe)].load(); }

    std::atomic<bool> cablefails = false;             // at the next transfer on USB
    std::atomic<unsigned> sleeps = 0;                 // of the computer
    std::atomic<std::chrono::milliseconds> thinks{};  // about each lock task on USB
    WebApi web;
    Tasks tasks;
    ScannerLock lock{tasks};

private:
    using Clock = std::chrono::steady_clock;

    std::array<std::atomic<Clock::time_point>, std::size(kPipes)> m_stalls{};
};
