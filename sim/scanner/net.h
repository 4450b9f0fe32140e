#pragma once
// The network wire: a port for each pipe and two for the web API, and a thread for each connection.

#include <deque>
#include <list>
#include <map>
#include <mutex>
#include <thread>

#include "sim/scanner/connection.h"
#include "sim/scanner/firmware.h"

class Network final : public Wire {
public:
    Network(Firmware& firmware, std::string address, bool tls);

    // One of these at a time. Plug throws when a pipe's port is taken.
    void Plug();
    void Unplug();

    void Send(Pipe pipe, Message message, uint64_t client = 0) override;
    void Drop(Pipe pipe) override;
    void HangUp(uint64_t client) override;
    void SpoilEchoes(int times) { m_spoiledechoes = times; }

private:
    struct Port {
        OsDescriptor socket;
        const PipeFacts* facts;  // null: the web API
        bool tls;
    };
    struct Peer {
        Peer(OsDescriptor socket, uint64_t number, const PipeFacts* pipe)
            : connection(std::move(socket)), id(number), facts(pipe)
        {
        }

        Connection connection;
        uint64_t id;
        const PipeFacts* facts;
        // Under the wire's lock:
        std::string echo;
        bool ended = false;
        uint64_t client = 0;  // of a lock-in connection: the lock-out one that it answers
        std::deque<Message> unsent;
        std::jthread thread;
    };

    bool Listen(uint16_t port, const PipeFacts* facts, bool tls);
    void Accept(const std::stop_token& stop);
    void Serve(Peer& peer, bool tls, const std::stop_token& stop);
    void ServeWeb(Connection& connection, const std::stop_token& stop);
    bool Greet(Peer& peer);
    void ReadFrames(Peer& peer, const std::stop_token& stop);
    void WriteFrames(Peer& peer, const std::stop_token& stop);
    std::optional<Message> NextUnsent(Peer& peer);
    void Pair(const Peer& lockout);
    void SitOutStall(Pipe pipe, const std::stop_token& stop) const;
    Peer* Reader(Pipe pipe, uint64_t client);

    Firmware& m_firmware;
    const std::string m_address;
    const TlsContext m_tls;
    std::atomic<int> m_spoiledechoes = 0;
    std::vector<Port> m_ports;
    std::jthread m_acceptor;

    std::mutex m_lock;
    std::list<Peer> m_peers;  // the newest first
    uint64_t m_lastid = 0;
    std::map<Pipe, uint64_t> m_readers;             // the connection that gets a data pipe's messages
    std::map<Pipe, std::deque<Message>> m_waiting;  // for one to come
};
