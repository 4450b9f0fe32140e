// The simulated settings program. It has no window and nothing of the suite, so it checks the framing on its own.
//
// It follows the script that ZOR_SIMUISCRIPT names, line by line as they come, and ends when the driver closes. It connects
// at the first send, post or raw. Without a script it shows itself and presses OK.
//
//     send XML        a task with the next id, from 1 on; waits for its first reply
//     post XML        the same without the wait
//     time XML        as send; the log gets <took>MICROSECONDS</took> in place of the reply's content
//     await TEXT      until a document with that text has come, after the one that the former await found
//     answer BUTTON   answers the next message box; this takes an id, too
//     raw TEXT        these bytes, unframed; \0 is a zero byte
//     pause MS        waits
//     deaf            stops reading
//     hangup          closes the socket that it reads, and stays
//     exit, kill      ends; ends by SIGKILL
//
// ZOR_UISOCKETS, and then every document that comes, go to the script's name + ".log": one a line, without their layout.

#include <arpa/inet.h>
#include <netinet/tcp.h>
#include <signal.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <mutex>
#include <sstream>
#include <string>
#include <thread>
#include <vector>

namespace {

[[noreturn]] void Fail(const char* why)
{
    fprintf(stderr, "pelmat: %s\n", why);
    _exit(1);
}

std::string Between(const std::string& text, const std::string& before, const std::string& after)
{
    const size_t at = text.find(before);
    if (at == text.npos)
        return "";
    const size_t begin = at + before.size();
    return text.substr(begin, text.find(after, begin) - begin);
}

unsigned long long Attribute(const std::string& document, const std::string& name)
{
    return strtoull(Between(document, " " + name + "='", "'").c_str(), nullptr, 10);
}

int Connect(const std::string& where)
{
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(atoi(Between(where, "<port>", "<").c_str())));
    if (inet_pton(AF_INET, Between(where, "<addr>", "<").c_str(), &address.sin_addr) != 1)
        Fail("no address");
    const int on = 1;
    const int connection = socket(AF_INET, SOCK_STREAM, 0);
    setsockopt(connection, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    if (connect(connection, reinterpret_cast<sockaddr*>(&address), sizeof address) != 0)
        Fail("the driver doesn't listen");
    return connection;
}

class Program {
public:
    Program(std::string sockets, const char* script) : m_sockets(std::move(sockets))
    {
        if (script)
            m_log.open(std::string(script) + ".log", std::ios::app);
        m_log << m_sockets << std::endl;
    }

    [[noreturn]] void Follow(std::istream& script)
    {
        for (std::string line; std::getline(script, line);) {
            const size_t blank = line.find(' ');
            Do(line.substr(0, blank), blank == line.npos ? "" : line.substr(blank + 1));
        }
        while (m_gui2drv >= 0)
            pause();
        _exit(0);
    }

private:
    using Clock = std::chrono::steady_clock;
    using Test = std::function<bool(const std::string&)>;

    void Do(const std::string& verb, const std::string& text)
    {
        m_timed = verb == "time";
        if (verb == "send" || verb == "time")
            Send(text);
        else if (verb == "post")
            Post(text);
        else if (verb == "await")
            Await(m_awaited, [&](const std::string& document) { return document.find(text) != text.npos; });
        else if (verb == "answer")
            Answer(text);
        else if (verb == "raw")
            Raw(text);
        else if (verb == "pause")
            std::this_thread::sleep_for(std::chrono::milliseconds(atoi(text.c_str())));
        else if (verb == "deaf")
            m_deaf = true;
        else if (verb == "hangup")
            HangUp();
        else if (verb == "exit")
            _exit(0);
        else if (verb == "kill")
            raise(SIGKILL);
        else if (!verb.empty())
            Fail("unknown line in the script");
    }

    void Post(const std::string& requests)
    {
        const auto task = [&](size_t bytes) {
            char start[128];
            snprintf(start, sizeof start, "<task bytes='%020zu' id='%020llu' reply='0'>", bytes, m_id);
            return start + requests + "</task>";
        };
        ++m_id;
        m_asked = Clock::now();
        Write(task(task(0).size()) + '\0');
    }

    void Send(const std::string& requests)
    {
        Post(requests);
        Await(m_replied, [&](const std::string& document) { return Attribute(document, "reply") == m_id; });
    }

    void Answer(const std::string& button)
    {
        Await(m_answered, [](const std::string& document) { return !Between(document, "<buttons>", "<").empty(); });
        Post("<messagecleared><button>" + button + "</button></messagecleared>");
    }

    void Raw(std::string text)
    {
        for (size_t at = 0; (at = text.find("\\0", at)) != text.npos;)
            text.replace(at, 2, 1, '\0');
        Write(text);
    }

    void HangUp()
    {
        m_deaf = true;
        shutdown(m_drv2gui, SHUT_RDWR);
    }

    // Next: the first document that this kind of wait hasn't looked at.
    void Await(size_t& next, const Test& wanted)
    {
        std::unique_lock lock(m_lock);
        do
            m_came.wait(lock, [&] { return next < m_documents.size(); });
        while (!wanted(m_documents[next++]));
    }

    void Write(const std::string& bytes)
    {
        if (m_gui2drv < 0) {
            m_drv2gui = Connect(Between(m_sockets, "<drv2gui>", "</drv2gui>"));
            m_gui2drv = Connect(Between(m_sockets, "<gui2drv>", "</gui2drv>"));
            std::thread([this] { Read(); }).detach();
        }
        for (size_t done = 0; done < bytes.size();) {
            const ssize_t count = send(m_gui2drv, bytes.data() + done, bytes.size() - done, MSG_NOSIGNAL);
            if (count <= 0)
                _exit(0);
            done += static_cast<size_t>(count);
        }
    }

    // Nothing ever comes on the other socket: there a deaf program only hears the driver close.
    [[noreturn]] void Read()
    {
        std::string pending;
        std::vector<char> piece(65536);
        for (ssize_t count; !m_deaf && (count = recv(m_drv2gui, piece.data(), piece.size(), 0)) > 0;) {
            pending.append(piece.data(), static_cast<size_t>(count));
            for (size_t end; (end = pending.find('\0')) != pending.npos; pending.erase(0, end + 1))
                Take(pending.substr(0, end));
        }
        if (m_deaf)
            recv(m_gui2drv, piece.data(), piece.size(), 0);
        _exit(0);
    }

    void Take(std::string document)
    {
        if (Attribute(document, "bytes") != document.size())
            Fail("a document isn't as long as it says");
        if (m_timed) {
            const auto took = std::chrono::duration_cast<std::chrono::microseconds>(Clock::now() - m_asked.load());
            document =
                document.substr(0, document.find('>') + 1) + "<took>" + std::to_string(took.count()) + "</took></task>";
            document.shrink_to_fit();
        }
        std::erase_if(document, [](char c) { return c == '\n' || c == '\t' || c == '\r'; });
        m_log << document << std::endl;
        const std::lock_guard lock(m_lock);
        m_documents.push_back(std::move(document));
        m_came.notify_all();
    }

    const std::string m_sockets;
    std::ofstream m_log;
    int m_drv2gui = -1, m_gui2drv = -1;
    unsigned long long m_id = 0;
    std::atomic<bool> m_deaf{false}, m_timed{false};
    std::atomic<Clock::time_point> m_asked;
    std::mutex m_lock;
    std::condition_variable m_came;
    std::vector<std::string> m_documents;
    size_t m_replied = 0, m_awaited = 0, m_answered = 0;
};

}  // namespace

int main()
{
    const char* const sockets = getenv("ZOR_UISOCKETS");
    if (!sockets)
        Fail("only the driver starts this program");
    const char* const name = getenv("ZOR_SIMUISCRIPT");
    Program program(sockets, name);
    if (name) {
        std::ifstream script(name);
        program.Follow(script);
    }
    std::istringstream script("send <uiready></uiready>\nsend <uivisible></uivisible>\nsend <requestok></requestok>\n");
    program.Follow(script);
}
