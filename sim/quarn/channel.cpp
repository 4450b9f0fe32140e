// Answers the driver over one socket, strictly in turn: a task is read whole, the caller's
// function makes a reply of it, and the reply is written before the next read. ServeDriver owns
// the socket and the loop, which ends when ReadTask or WriteReply fails or the driver closes the
// interface.
#define OS_UNIT "channel"

#include "sim/quarn/channel.h"

#include <unistd.h>

#include <algorithm>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/net/os_cossocket.h"

namespace {

constexpr std::string_view kEnd = "</task>";
constexpr unsigned kLookMs = 60000;  // how often a driver that says nothing is looked for

bool ReadTask(COsSocket& socket, unsigned long driver, std::string& task)
{
    task.clear();
    for (;;) {
        unsigned char part[65536];
        size_t count = 0;
        const EOSSTS status = socket.Read(part, sizeof part, &count, kLookMs);
        // Silence alone isn't the end: the read is repeated for as long as the driver's process
        // runs.
        if ((status == OS_STS_TIMEOUT || status == OS_STS_RETRY) && COsThread::IsProcessRunning(driver))
            continue;
        if (status != OS_STS_SUCCESS)
            return false;
        task.append(reinterpret_cast<char*>(part), count);
        // Searches all that has come so far, because a read may break off inside the tag: "</ta"
        // and then "sk>" still end the task.
        if (task.find(kEnd) != std::string::npos)
            return true;
    }
}

bool WriteReply(COsSocket& socket, const std::string& reply, int pieces)
{
    constexpr useconds_t kPause = 2000;
    // Rounded up, so it is never 0 and full writes make no more pieces than asked for: 10 bytes in
    // 3 pieces go as 4, 4 and 2.
    const size_t piece = reply.size() / static_cast<size_t>(std::max(pieces, 1)) + 1;
    for (size_t begin = 0; begin < reply.size();) {
        size_t count = 0;
        const size_t size = std::min(piece, reply.size() - begin);
        const auto* const data = reinterpret_cast<const unsigned char*>(reply.data() + begin);
        if (socket.Write(data, size, &count) != OS_STS_SUCCESS)
            return false;
        begin += count;
        if (pieces > 1)
            usleep(kPause);
    }
    return true;
}

}  // namespace

bool ServeDriver(const ChannelPlace& place, const std::function<std::string(const std::string& task)>& answer,
                 const std::function<int()>& pieces)
{
    constexpr int kConnectMs = 10000;
    COsSocket socket;
    if (socket.Connect(place.address.c_str(), place.port.c_str(), place.name.c_str(), place.driver, false, kConnectMs) !=
        OS_STS_SUCCESS)
        return false;
    // The write comes first in the condition, so the closing task still gets its reply.
    for (std::string task; ReadTask(socket, place.driver, task);)
        if (!WriteReply(socket, answer(task), pieces()) || task.find("<interfaceclose>") != std::string::npos)
            break;
    return true;
}

std::string DecodeArgument(const char* base64)
{
    const int length = static_cast<int>(strlen(base64));
    std::string text(static_cast<size_t>(length) + 1, '\0');
    int size = 0;
    COsMem::ConvertFromBase64(text.data(), static_cast<int>(text.size()), &size, base64, length);
    text.resize(static_cast<size_t>(std::max(size, 0)));
    // Going through c_str() ends the text at its first zero byte, even if the decoded size reaches
    // further.
    return text.c_str();
}
