// 20 duplex colour sheets at 300 dpi from a scanner in the network: through the driver, and with plain sockets that send the
// same tasks and receive the same bytes into files. The driver shall reach 70 percent of their speed.

#include <arpa/inet.h>
#include <fcntl.h>
#include <netinet/tcp.h>
#include <sys/mman.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <optional>
#include <stdexcept>
#include <vector>

#include "os/core/os_guards.h"
#include "sim/scanner/pipes.h"
#include "tests/support/common/scanner.h"
#include "tests/support/driver/frontend.h"

namespace {

using Clock = std::chrono::steady_clock;
using App = OsTestFrontEnd;

constexpr int kRounds = 5;
// The fifth image goes into the first file again, so the memory needed does not grow with the
// number of images.
constexpr int kFiles = 4;  // that take the images in turn

// One connection to one pipe, with the echo done once it is constructed. It closes with the
// object, also when the constructor throws, because m_socket is complete by then.
class PlainPipe {
public:
    PlainPipe(const std::string& address, Pipe pipe) : m_socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0))
    {
        const int on = 1;
        const sockaddr_in place = {AF_INET, htons(FactsOf(pipe).port), {inet_addr(address.c_str())}};
        setsockopt(m_socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (connect(m_socket.Get(), reinterpret_cast<const sockaddr*>(&place), sizeof place) != 0)
            throw std::runtime_error("no scanner");
        char echo[] = "1";
        send(m_socket.Get(), echo, sizeof echo, 0);
        recv(m_socket.Get(), echo, sizeof echo, MSG_WAITALL);
    }

    void Write(const std::string& command, const std::string& content, uint32_t lockid)
    {
        const std::string task = "<task><" + command + ">" + content + "</" + command + "></task>";
        // The second word holds two halves, 1 below and the header's size above: 1 | 16 << 16 is
        // 0x00100001. For "scanend" without content the task has 32 bytes and the first word says
        // 48.
        const Header header = {static_cast<uint32_t>(sizeof header + task.size()), 1 | sizeof header << 16, 0, lockid};
        const std::string frame = std::string(reinterpret_cast<const char*>(&header), sizeof header) + task;
        send(m_socket.Get(), frame.data(), frame.size(), 0);
    }

    // The reference is to m_payload and holds until the next Read of this pipe.
    const std::string& Read()
    {
        Header header = {};
        if (recv(m_socket.Get(), &header, sizeof header, MSG_WAITALL) != sizeof header)
            throw std::runtime_error("the scanner is gone");
        // The first word counts the header, so 16 bytes less are still to come.
        m_payload.resize(header[0] - sizeof header);
        recv(m_socket.Get(), m_payload.data(), m_payload.size(), MSG_WAITALL);
        return m_payload;
    }

private:
    using Header = uint32_t[4];

    const OsDescriptor m_socket;
    std::string m_payload;
};

void ReceiveImage(PlainPipe& pipe, int file, off_t size)
{
    // The image comes in frames, and its size decides when it is complete. For 2,500,000 bytes in
    // frames of at most 1,000,000, at goes to 1,000,000, 2,000,000 and 2,500,000, and the loop
    // ends. Writing at an offset lets a file be used again without rewinding it.
    for (off_t at = 0; at < size;) {
        const std::string& piece = pipe.Read();
        if (pwrite(file, piece.data(), piece.size(), at) < 0)
            throw std::runtime_error("no room for an image");
        at += std::ssize(piece);
    }
}

// tasks: what the driver has sent for such a scan. The bytes of its images.
size_t ScanPlainly(const std::string& address, const std::vector<std::string>& tasks)
{
    // The lock comes before the other four pipes are connected. Its reply brings the id that later
    // tasks carry in their headers.
    PlainPipe lockout(address, Pipe::LockOut), lockin(address, Pipe::LockIn);
    lockout.Write("resourcelock", "", 0);
    const uint32_t id = std::stoi(App::Element(lockin.Read(), "lockid"));
    PlainPipe out(address, Pipe::BulkOut), in(address, Pipe::BulkIn);
    PlainPipe front(address, Pipe::ImageFront), rear(address, Pipe::ImageRear);
    // Returns a copy of the reply, so it outlives the next Read.
    const auto ask = [&](const std::string& command, const std::string& content = "") {
        out.Write(command, content, id);
        return in.Read();
    };
    // Repeats the driver's tasks up to its first getoutput, which must be in the list, as nothing
    // else ends the loop. The name ends at the first space and the rest is the content. Without a
    // space find gives npos, and min turns it into the size, for empty content.
    for (auto task = tasks.begin(); !task->starts_with("getoutput"); ++task)
        ask(task->substr(0, task->find(' ')), task->substr(std::min(task->find(' '), task->size())));

    std::vector<OsDescriptor> files;
    // Files in memory, so the speed of a disk has no part in the result.
    for (int i = 0; i < kFiles; ++i)
        files.emplace_back(memfd_create("image", MFD_CLOEXEC));
    size_t bytes = 0;
    int images = 0;
    // The condition itself asks for the next output. A status that is neither success nor the end
    // just leads to the next question.
    for (std::string reply; App::Element(reply = ask("getoutput"), "status") != "endofoutput";) {
        if (App::Element(reply, "status") != "success")
            continue;
        const off_t size = std::stol(App::Element(reply, "imagesize"));
        // The reply names the camera side, and its image waits on the pipe of that side. 20 duplex
        // sheets make 40 images, ten for each file.
        ReceiveImage(App::Element(reply, "cameratype") == "rear" ? rear : front, files[images++ % kFiles].Get(), size);
        ask("imageend", "<imagefilename>" + App::Element(reply, "imagefilename") + "</imagefilename>");
        bytes += size;
    }
    ask("scanend");
    lockout.Write("resourceunlock", "", id);
    // Waits for the answer, so the unlock is done before the connections close and the driver
    // scans again.
    lockin.Read();
    return bytes;
}

double Seconds(const std::function<void()>& work)
{
    const Clock::time_point begin = Clock::now();
    work();
    return std::chrono::duration<double>(Clock::now() - begin).count();
}

}  // namespace

int main()
{
    // Declared before the application but filled after it, because it needs the application's
    // installation. Locals go in reverse order, so the scanner outlives the application.
    std::optional<OsTestScanner> scanner;
    App application;
    scanner.emplace(application.installation, OsTestScanner::Options{.net = true});
    application.Open();
    App::Set("imageresolutionx", "300_dpi");

    double driver = 1e9;
    double plain = 1e9;
    size_t bytes = 0;
    for (int round = 0; round < kRounds; ++round) {
        // The result is dropped. The call is made for its effect, ahead of the scan whose tasks
        // are taken below.
        application.module.Tasks();
        driver = std::min(driver, Seconds([&] {
                              if (!application.RunScan("sheets 20\n").ends_with("rear20 endofoutput"))
                                  throw std::runtime_error("the scan has failed");
                          }));
        const std::vector<std::string> tasks = application.module.Tasks(/*content=*/true);
        // The plain side connects and locks anew in each round, and that is part of its time.
        plain = std::min(plain, Seconds([&] { bytes = ScanPlainly(scanner->Address(), tasks); }));
    }
    // Speed is the inverse of time, so plain stands above: 2.0 s against 2.5 s is 80 percent.
    printf("network %zu MB with plain sockets %.2f s, through the driver %.2f s: %.0f percent of the speed\n",
           bytes / 1000000, plain, driver, 100 * plain / driver);
}
