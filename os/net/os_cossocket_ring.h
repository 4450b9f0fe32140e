#pragma once
// One direction of a channel over shared memory: a ring buffer, and the events by which its two processes wake each other.

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>

#include "os/core/memory/os_cosringbuffer.h"
#include "os/core/threads/os_cossync.h"

// One thread at a time, but for Cancel. Time-outs are in milliseconds; COsSync::kForever is none.
class SocketRing {
public:
    SocketRing(bool writer, bool creator) : m_writer(writer), m_creator(creator) {}

    // The creator makes the memory and the events; the other end opens them and announces itself.
    EOSSTS Open(const std::string& path);
    // The creator waits for that announcement, as long as the started process (0: none) lives.
    EOSSTS AwaitConnector(unsigned timeout, unsigned long started);
    // The other end's process, as the memory has it.
    EOSSTS FindPeer(unsigned long& peer, int attempts = kBusyAttempts);
    EOSSTS Watch(unsigned long peer);  // its death ends the waits

    EOSSTS Read(unsigned char* buffer, size_t size, size_t* received, unsigned timeout);
    EOSSTS Write(const unsigned char* data, size_t size, size_t* written);  // all of it
    void Cancel();

    static constexpr int kBusyAttempts = 500;
    static constexpr int kBusyPauseMs = 10;

private:
    // What the user area of the ring buffer holds.
    struct Processes {
        uint64_t creator;
        uint64_t connector;
    };

    COsSync& OwnEvent() { return m_writer ? m_okToWrite : m_okToRead; }
    COsSync& PeerEvent() { return m_writer ? m_okToRead : m_okToWrite; }
    EOSSTS ReadProcesses(Processes& processes, int attempts);
    EOSSTS EnterProcess();
    EOSSTS OpenEvents(const std::string& base);
    EOSSTS Wait(unsigned timeout);
    EOSSTS WaitForPeer(unsigned timeout);

    const bool m_writer;
    const bool m_creator;
    std::atomic<bool> m_cancelled = false;  // the connector's own mark: the cancel event wakes only the creator
    COsSync m_okToRead;
    COsSync m_okToWrite;
    COsSync m_cancel;
    COsRingBuffer m_ring;
};
