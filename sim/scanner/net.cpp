#include "sim/scanner/net.h"

#include <arpa/inet.h>
#include <poll.h>
#include <sys/socket.h>

#include <cctype>
#include <cstring>
#include <stdexcept>

namespace {

constexpr uint16_t kHttpPort = 80;
constexpr uint16_t kHttpsPort = 443;
constexpr size_t kLongestEcho = 32;
constexpr size_t kLongestFrame = 64 << 20;

struct FrameHeader {
    uint32_t total;
    uint16_t version = 1;
    uint16_t size = sizeof(FrameHeader);
    uint32_t unused = 0;
    int32_t lockid;
};
static_assert(sizeof(FrameHeader) == 16);

bool WriteMessage(Connection& connection, const Message& message)
{
    constexpr size_t kWithHeader = 4096;
    if (!message.framed)
        return connection.Write(message.bytes);
    const FrameHeader header = {.total = static_cast<uint32_t>(sizeof header + message.bytes.size()),
                                .lockid = message.lockid};
    std::string first(reinterpret_cast<const char*>(&header), sizeof header);
    first += message.bytes.substr(0, kWithHeader);
    return connection.Write(first) && connection.Write(message.bytes.substr(first.size() - sizeof header));
}

}  // namespace

Network::Network(Firmware& firmware, std::string address, bool tls)
    : m_firmware(firmware), m_address(std::move(address)), m_tls(tls ? MakeTlsContext() : TlsContext(nullptr, SSL_CTX_free))
{
}

// ---- Ports ----

void Network::Plug()
{
    for (const PipeFacts& facts : kPipes)
        if (facts.port && !Listen(facts.port, &facts, m_tls != nullptr))
            throw std::runtime_error("can't listen at " + m_address + ":" + std::to_string(facts.port) + ": " +
                                     strerror(errno));
    // Not everybody may have these.
    Listen(kHttpPort, nullptr, /*tls=*/false);
    if (m_tls)
        Listen(kHttpsPort, nullptr, /*tls=*/true);
    m_acceptor = std::jthread([this](const std::stop_token& stop) { Accept(stop); });
}

void Network::Unplug()
{
    m_acceptor = {};
    m_ports.clear();
    std::list<Peer> peers;
    const std::lock_guard lock(m_lock);  // given back before their threads are waited for
    peers.swap(m_peers);
    for (Peer& peer : peers)
        peer.connection.Cut();
    m_waiting.clear();
}

bool Network::Listen(uint16_t port, const PipeFacts* facts, bool tls)
{
    const int on = 1;
    sockaddr_in place = {.sin_family = AF_INET, .sin_port = htons(port)};
    OsDescriptor listener(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!inet_aton(m_address.c_str(), &place.sin_addr) ||
        setsockopt(listener.Get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on) ||
        bind(listener.Get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) || listen(listener.Get(), SOMAXCONN))
        return false;
    m_ports.push_back({std::move(listener), facts, tls});
    return true;
}

void Network::Accept(const std::stop_token& stop)
{
    std::vector<pollfd> watched;
    for (const Port& port : m_ports)
        watched.push_back({port.socket.Get(), POLLIN});
    const std::stop_callback wake(stop, [this] { shutdown(m_ports.front().socket.Get(), SHUT_RDWR); });

    while (TEMP_FAILURE_RETRY(poll(watched.data(), watched.size(), -1)) > 0 && !stop.stop_requested()) {
        for (size_t i = 0; i < watched.size(); ++i) {
            OsDescriptor accepted(watched[i].revents ? accept4(watched[i].fd, nullptr, nullptr, SOCK_CLOEXEC) : -1);
            if (!accepted)
                continue;
            const std::lock_guard lock(m_lock);
            m_peers.remove_if([](const Peer& peer) { return peer.ended; });
            Peer& peer = m_peers.emplace_front(std::move(accepted), ++m_lastid, m_ports[i].facts);
            peer.thread =
                std::jthread([this, &peer, tls = m_ports[i].tls](const std::stop_token& own) { Serve(peer, tls, own); });
        }
    }
}

// ---- A connection's thread ----

void Network::Serve(Peer& peer, bool tls, const std::stop_token& stop)
{
    if (!tls || peer.connection.Secure(m_tls.get())) {
        if (!peer.facts)
            ServeWeb(peer.connection, stop);
        else if (Greet(peer))
            peer.facts->IsIn() ? WriteFrames(peer, stop) : ReadFrames(peer, stop);
    }
    m_firmware.lock.Gone({this, peer.id});
    const std::lock_guard lock(m_lock);
    peer.connection.Cut();
    peer.ended = true;
}

void Network::ServeWeb(Connection& connection, const std::stop_token& stop)
{
    char piece[4096];
    std::string text;
    std::optional<HttpRequest> request;
    while (!(request = HttpRequest::Parse(text))) {
        const size_t count = connection.ReadSome(piece, sizeof piece);
        if (!count)
            return;
        text.append(piece, count);
    }
    if (const std::optional<HttpReply> reply = m_firmware.web.Answer(*request, stop))
        connection.Write(reply->Text());
    else
        connection.Read(piece, sizeof piece);  // until the client gives up
}

// The connection counts before the client has its echo: what the client does next may need it.
bool Network::Greet(Peer& peer)
{
    std::string echo;
    for (char letter = 1; letter; echo += letter)
        if (echo.size() == kLongestEcho || !peer.connection.Read(&letter, 1) || (letter && !isprint(letter & 0xff)))
            return false;
    {
        const std::lock_guard lock(m_lock);
        peer.echo = echo;
        if (const Pipe pipe = peer.facts->pipe; pipe != Pipe::LockIn) {
            m_readers[pipe] = peer.id;
            peer.unsent.swap(m_waiting[pipe]);
        }
    }
    if (m_spoiledechoes > 0 && m_spoiledechoes-- > 0)
        echo.front() ^= 1;
    return peer.connection.Write(echo);
}

void Network::ReadFrames(Peer& peer, const std::stop_token& stop)
{
    const Pipe pipe = peer.facts->pipe;
    std::string payload;
    for (bool first = true;; first = false) {
        FrameHeader header;
        peer.connection.Wait();
        SitOutStall(pipe, stop);
        if (!peer.connection.Read(&header, sizeof header) || header.total < sizeof header || header.total > kLongestFrame)
            return;
        payload.resize(header.total - sizeof header);
        if (!peer.connection.Read(payload.data(), payload.size()))
            return;
        if (pipe != Pipe::LockOut && header.lockid != m_firmware.lock.Id())
            return;
        if (pipe == Pipe::LockOut && first)
            Pair(peer);
        m_firmware.Receive({this, peer.id}, pipe, payload);
    }
}

void Network::WriteFrames(Peer& peer, const std::stop_token& stop)
{
    for (char ignored[64];;) {
        if (const std::optional<Message> message = NextUnsent(peer)) {
            SitOutStall(peer.facts->pipe, stop);
            if (!WriteMessage(peer.connection, *message))
                return;
        } else if (peer.connection.Wait() && !peer.connection.ReadSome(ignored, sizeof ignored)) {
            return;
        }
    }
}

std::optional<Message> Network::NextUnsent(Peer& peer)
{
    const std::lock_guard lock(m_lock);
    if (peer.unsent.empty())
        return std::nullopt;
    const Message message = peer.unsent.front();
    peer.unsent.pop_front();
    return message;
}

// With the newest free lock-in connection. One that sent the same echo goes first: a ping may have come in between.
void Network::Pair(const Peer& lockout)
{
    const std::lock_guard lock(m_lock);
    for (const bool sameecho : {true, false}) {
        for (Peer& peer : m_peers) {
            const bool free = peer.facts && peer.facts->pipe == Pipe::LockIn && !peer.client && !peer.ended;
            if (free && (sameecho ? peer.echo == lockout.echo : !peer.echo.empty())) {
                peer.client = lockout.id;
                return;
            }
        }
    }
}

void Network::SitOutStall(Pipe pipe, const std::stop_token& stop) const
{
    while (m_firmware.IsStalled(pipe) && !stop.stop_requested())
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
}

// ---- For the firmware ----

Network::Peer* Network::Reader(Pipe pipe, uint64_t client)
{
    for (Peer& peer : m_peers)
        if (!peer.ended && (client ? peer.client == client : peer.id == m_readers[pipe]))
            return &peer;
    return nullptr;
}

void Network::Send(Pipe pipe, Message message, uint64_t client)
{
    const std::lock_guard lock(m_lock);
    if (Peer* const reader = Reader(pipe, client)) {
        reader->unsent.push_back(std::move(message));
        reader->connection.Wake();
    } else if (!client) {
        m_waiting[pipe].push_back(std::move(message));
    }
}

// The connection stays open, but gets nothing any more.
void Network::Drop(Pipe pipe)
{
    const std::lock_guard lock(m_lock);
    if (Peer* const reader = Reader(pipe, 0))
        reader->unsent.clear();
    m_readers.erase(pipe);
    m_waiting.erase(pipe);
}

void Network::HangUp(uint64_t client)
{
    const std::lock_guard lock(m_lock);
    for (Peer& peer : m_peers)
        if (peer.id == client || peer.client == client)
            peer.connection.Cut();
}
