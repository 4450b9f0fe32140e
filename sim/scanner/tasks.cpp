/*
 * Cuts the bytes of the bulk-out pipe into tasks, has a Scanner do them one after another, and
 * sends back each reply and any image. Receive and Forget change the queue under m_lock; Run takes
 * jobs from it on its own thread and works without the lock. The scanner is touched on that thread
 * alone until Stop has joined it. m_turn ties a job to the client that sent it, so a late reply
 * can be dropped.
 */
#include "sim/scanner/tasks.h"

#include <fcntl.h>
#include <sys/mman.h>

#include <cstdlib>

#include "os/core/os_guards.h"

namespace {

constexpr std::chrono::milliseconds kOutputHold(100);
constexpr size_t kUsbPacketBytes = 512;

// The file stays as it is until the image is ended, and by then it has been sent.
Message MapImage(const Element& report)
{
    // A missing size gives 0, which mmap refuses, as it does the descriptor of a file that didn't
    // open: both end in an empty message.
    const size_t size = strtoull(report.Get("imagesize").c_str(), nullptr, 10);
    const OsDescriptor file(open(report.Get("imagefilename").c_str(), O_RDONLY | O_CLOEXEC));
    void* const data = mmap(nullptr, size, PROT_READ, MAP_SHARED | MAP_POPULATE, file.Get(), 0);
    if (data == MAP_FAILED)
        return {};
    // The mapping outlives the descriptor, which closes here, and lasts until the message's last
    // owner goes.
    return {.owner = std::shared_ptr<void>(data, [size](void* mapped) { munmap(mapped, size); }),
            .bytes = {static_cast<const char*>(data), size}};
}

}  // namespace

Tasks::Tasks(std::function<std::string()> serial, std::function<void()> pull)
    : m_serial(std::move(serial)), m_pull(std::move(pull)), m_thread([this](const std::stop_token& stop) { Run(stop); })
{
}

void Tasks::Stop()
{
    // This asks the thread to stop and joins it; before that, the scanner may still be in use.
    m_thread = {};
    m_scanner.reset();
}

void Tasks::Receive(Wire& wire, std::string_view bytes)
{
    const std::lock_guard lock(m_lock);
    m_begun += bytes;
    // Bytes may bring half a task or several: what follows the last end mark waits in m_begun.
    for (size_t end; (end = m_begun.find(kTaskEnd)) != m_begun.npos; m_begun.erase(0, end + kTaskEnd.size()))
        m_jobs.push_back({&wire, m_begun.substr(0, end + kTaskEnd.size()), m_turn});
    m_wake.notify_one();
}

void Tasks::Forget(bool endscan)
{
    const std::lock_guard lock(m_lock);
    // A job that is already being done can't be taken from the queue, but Work sees by the new
    // turn that its reply is unwanted.
    ++m_turn;
    m_begun.clear();
    std::erase_if(m_jobs, [](const Job& job) { return job.wire; });
    if (endscan)
        m_jobs.push_back({nullptr, "", m_turn});
    m_wake.notify_one();
}

void Tasks::Run(const std::stop_token& stop)
{
    std::unique_lock lock(m_lock);
    // After a stop request this still returns true while jobs are left, so the queue is emptied
    // first.
    while (m_wake.wait(lock, stop, [this] { return !m_jobs.empty(); })) {
        const Job job = std::move(m_jobs.front());
        m_jobs.pop_front();
        // Work and the functions below it take m_lock themselves.
        lock.unlock();
        if (job.wire)
            Work(job);
        else if (m_scanner)
            m_scanner->GiveUpScan();
        lock.lock();
    }
}

void Tasks::Work(const Job& job)
{
    Element task;
    std::string reports;
    std::string status = "fail";
    if (task.Parse(job.task.c_str() + job.task.find('<')) && !task.children.empty())
        status = Do(task.children.front(), reports);
    if (status == "disconnected")
        return m_pull();

    std::string reply = Reply(job.task.c_str(), status, reports);
    // With the tail cut off, the size is final: 1024 bytes become 1025, still closed by the end
    // mark.
    reply.erase(reply.rfind(kTaskEnd) + kTaskEnd.size());
    // On USB only a short packet ends a transfer.
    if (reply.size() % kUsbPacketBytes == 0)
        reply.insert(reply.size() - kTaskEnd.size(), 1, '\n');
    Element report;
    const bool hasimage = reports.starts_with("<reportimage>") && report.Parse(reports.c_str());
    const Message image = hasimage ? MapImage(report) : Message();

    // Forget can't come between the check and the sending.
    const std::lock_guard lock(m_lock);
    if (job.turn != m_turn)
        return;
    job.wire->Send(Pipe::BulkIn, Message::Of(reply));
    job.wire->Stream(report.Get("cameratype") == "rear" ? Pipe::ImageRear : Pipe::ImageFront, image);
}

std::string Tasks::Do(const Element& command, std::string& reports)
try {
    ScriptLog(command.name, command.text);
    // Opening replaces a scanner that is already there.
    if (command.name == "interfaceopen" || !m_scanner) {
        m_scanner = std::make_unique<Scanner>(m_serial(), [this] { ImageAvailable(); });
        // Switched on while the driver wasn't looking.
        if (std::string ignored; command.name != "interfaceopen")
            m_scanner->Do({.name = "interfaceopen"}, ignored);
    }

    const auto deadline = std::chrono::steady_clock::now() + kOutputHold;
    std::string status;
    do
        status = m_scanner->Do(command, reports);
    while (status == "noimageready" && WaitForImage(deadline));
    return status;
} catch (const std::exception&) {
    return "fail";
}

void Tasks::ImageAvailable()
{
    const std::lock_guard lock(m_lock);
    // The flag stays set until it is taken, so an image that comes just before the wait isn't
    // missed.
    m_available = true;
    m_wake.notify_one();
}

bool Tasks::WaitForImage(std::chrono::steady_clock::time_point deadline)
{
    std::unique_lock lock(m_lock);
    return m_wake.wait_until(lock, deadline, [this] { return std::exchange(m_available, false); });
}
