#include "sim/scanner/lock.h"

#include "sim/device/element.h"

namespace {

constexpr int kReadTimeoutSeconds = 120;

Message LockReply(std::string_view task, const std::string& status, const std::string& reports = "", int32_t lockid = 0)
{
    Message reply = Message::Of(Reply(std::string(task).c_str(), status, reports));
    reply.lockid = lockid;
    return reply;
}

std::string LockInquiry()
{
    std::string inquiry = Tag("reportinquiry", "");
    for (const PipeFacts& facts : kPipes)
        if (facts.port && facts.pipe != Pipe::LockOut && facts.pipe != Pipe::LockIn)
            inquiry += Tag(facts.name, facts.port);
    return inquiry + Tag("readtimeout", kReadTimeoutSeconds) + Tag("lockmode", "normal");
}

}  // namespace

void ScannerLock::Receive(const Client& client, std::string_view task)
{
    const std::lock_guard lock(m_lock);
    std::optional<Message> reply;
    if (task.find("<resourcelock>") != task.npos) {
        reply = Take(client, task);
    } else if (task.find("<resourceunlock>") != task.npos && client == m_owner) {
        Release(/*abandoned=*/false);
        reply = LockReply(task, "success");
    } else {
        reply = LockReply(task, "fail");
    }
    if (reply)
        client.wire->Send(Pipe::LockIn, *reply, client.id);
    else
        client.wire->HangUp(client.id);
}

std::optional<Message> ScannerLock::Take(const Client& client, std::string_view task)
{
    if (!m_answers.empty()) {
        const Message answer = m_answers.front();
        m_answers.pop_front();
        return answer;
    }
    if (m_refused < m_refusals) {
        ++m_refused;
        if (m_refusal == "close")
            return std::nullopt;
        return LockReply(task, m_refusal,
                         m_refusal == "waking" ? Tag("wakingcount", m_refused) + Tag("wakingmax", m_refusals) : "");
    }
    if (m_owner.wire && m_owner != client)
        return LockReply(task, "busy");

    m_owner = client;
    m_id = ++m_lastid;
    const bool inquires = task.find("<getinquiry>") != task.npos;
    return LockReply(task, "success", Tag("lockid", m_id) + kScannerIds + (inquires ? LockInquiry() : ""), m_id);
}

void ScannerLock::Gone(const Client& client)
{
    const std::lock_guard lock(m_lock);
    if (client.wire == m_owner.wire && (!client.id || client.id == m_owner.id))
        Release(/*abandoned=*/true);
}

// The next owner gets nothing that was meant for this one.
void ScannerLock::Release(bool abandoned)
{
    m_tasks.Forget(/*endscan=*/abandoned);
    for (const Pipe pipe : {Pipe::BulkIn, Pipe::ImageFront, Pipe::ImageRear, Pipe::Interrupt, Pipe::MgrIn})
        m_owner.wire->Drop(pipe);
    m_owner = {};
    m_id = 0;
}

void ScannerLock::Refuse(const std::string& status, int times)
{
    const std::lock_guard lock(m_lock);
    m_refusal = status;
    m_refusals = times;
    m_refused = 0;
}

void ScannerLock::AnswerWith(Message reply)
{
    const std::lock_guard lock(m_lock);
    m_answers.push_back(std::move(reply));
}

Wire* ScannerLock::OwnersWire()
{
    const std::lock_guard lock(m_lock);
    return m_owner.wire;
}
