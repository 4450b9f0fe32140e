#pragma once
// The lock in the scanner: one client at a time may use it.

#include <atomic>
#include <deque>
#include <mutex>
#include <optional>

#include "sim/scanner/tasks.h"
#include "sim/scanner/wire.h"

class ScannerLock {
public:
    explicit ScannerLock(Tasks& tasks) : m_tasks(tasks) {}

    void Receive(const Client& client, std::string_view task);
    // Id 0: every client of that wire.
    void Gone(const Client& client);

    // The next so many lock tasks are answered "busy", "waking" or "notowner"; "close" hangs up.
    void Refuse(const std::string& status, int times);
    void AnswerWith(Message reply);  // the next one, which locks nothing

    int32_t Id() const { return m_id; }  // 0: free
    Wire* OwnersWire();

private:
    std::optional<Message> Take(const Client& client, std::string_view task);
    void Release(bool abandoned);

    Tasks& m_tasks;
    std::mutex m_lock;
    Client m_owner;
    std::atomic<int32_t> m_id = 0;
    int32_t m_lastid = 0;
    std::string m_refusal;
    int m_refusals = 0;  // in all
    int m_refused = 0;
    std::deque<Message> m_answers;
};
