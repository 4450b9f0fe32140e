/*
 * Keeps a queue of messages for each pipe: Send fills it, and Take empties it piece by piece for
 * the device's endpoints. Receive goes the other way and passes bytes to the firmware, except
 * those on EventOut, which are gathered into an HTTP request and answered on a thread of its own.
 * That thread puts its reply into the EventIn queue through Send, so it needs m_lock but not
 * m_requestlock.
 */
#include "sim/scanner/cable.h"

#include <cstring>

namespace {

// Before each request and reply on the event pipes.
struct EventHeader {
    // Counts the header as well: a text of 200 bytes makes 208.
    uint32_t total;
    char tag;
    char unused[3];
};
// The struct is copied to and from the pipe as raw bytes, so its layout is the wire format.
static_assert(sizeof(EventHeader) == 8);

bool IsReady(const Message& message)
{
    return message.ready <= std::chrono::steady_clock::now();
}

}  // namespace

void Cable::Plug()
{
    m_device.Plug(m_firmware.web.Get("SerialNum"));
}

void Cable::Unplug()
{
    m_device.Unplug();
    {
        // The request's thread is joined here, before the queues are cleared; otherwise its reply
        // could still arrive and wait for the next plug.
        const std::lock_guard lock(m_requestlock);
        m_begun.clear();
        DropRequest();
    }
    const std::lock_guard lock(m_lock);
    m_unread.clear();
}

void Cable::Send(Pipe pipe, Message message, uint64_t)
{
    // The reply is queued at once, but Take holds it back until this time has come.
    if (pipe == Pipe::LockIn)
        message.ready = std::chrono::steady_clock::now() + m_firmware.thinks.load();
    const std::lock_guard lock(m_lock);
    m_unread[pipe].push_back(std::move(message));
}

void Cable::Drop(Pipe pipe)
{
    const std::lock_guard lock(m_lock);
    m_unread.erase(pipe);
}

// A new lock task ends a reply that nobody has read. One that couldn't be sent yet comes all the same.
void Cable::DropUnreadReplies()
{
    const std::lock_guard lock(m_lock);
    if (!m_firmware.IsStalled(Pipe::LockIn))
        std::erase_if(m_unread[Pipe::LockIn], IsReady);
}

bool Cable::Receive(uint64_t client, Pipe pipe, std::string_view bytes)
{
    if (m_firmware.IsStalled(pipe))
        return false;
    if (pipe == Pipe::LockOut)
        DropUnreadReplies();
    if (pipe == Pipe::EventOut)
        ReceiveRequest(bytes);
    else
        m_firmware.Receive({this, client}, pipe, bytes);
    return true;
}

std::optional<std::string> Cable::Take(Pipe pipe, size_t most)
{
    const std::lock_guard lock(m_lock);
    std::deque<Message>& unread = m_unread[pipe];
    if (unread.empty() || !IsReady(unread.front()) || m_firmware.IsStalled(pipe))
        return std::nullopt;
    // Never joins two messages: with most = 512, one of 700 bytes goes as 512 and then 188. An
    // empty message gives an empty string, which differs from nullopt, and is removed.
    std::string taken(unread.front().bytes.substr(0, most));
    unread.front().bytes.remove_prefix(taken.size());
    if (unread.front().bytes.empty())
        unread.pop_front();
    return taken;
}

void Cable::Gone(uint64_t client)
{
    m_firmware.lock.Gone({this, client});
}

void Cable::ReceiveRequest(std::string_view bytes)
{
    const std::lock_guard lock(m_requestlock);
    m_begun += bytes;
    EventHeader header;
    if (m_begun.size() < sizeof header)
        return;
    memcpy(&header, m_begun.data(), sizeof header);
    // A request may come in several parts; they stay in m_begun until the header and then all of
    // total are there.
    if (m_begun.size() < header.total)
        return;
    const std::optional<HttpRequest> request = HttpRequest::Parse(std::exchange(m_begun, "").substr(sizeof header));
    DropRequest();
    m_request = std::jthread([this, request, tag = header.tag](const std::stop_token& stop) {
        const std::optional<HttpReply> reply = request ? m_firmware.web.Answer(*request, stop) : HttpReply{400};
        if (!reply)
            return;
        // Status 0 stands for a broken cable: nothing is sent, and Fails reports it once, since it
        // clears the flag as it reads it.
        if (reply->status == 0) {
            m_firmware.cablefails = true;
            return;
        }
        const std::string text = reply->Text();
        const EventHeader before = {static_cast<uint32_t>(sizeof before + text.size()), tag};
        Send(Pipe::EventIn, Message::Of(std::string(reinterpret_cast<const char*>(&before), sizeof before) + text));
    });
}

// A waiting poll, and a reply that nobody has read.
void Cable::DropRequest()
{
    // Assigning an empty jthread asks the old one to stop and joins it. The caller mustn't hold
    // m_lock, which the thread may need for its Send. Drop comes second, to catch a reply sent
    // during the join.
    m_request = {};
    Drop(Pipe::EventIn);
}
