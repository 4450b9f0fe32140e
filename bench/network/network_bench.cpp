// The network's layers beside the bare libraries, on the loopback of a network of its own. The two sides of a row
// take turns, so that a busy machine slows both.

#include <arpa/inet.h>
#include <curl/curl.h>
#include <gtest/gtest.h>
#include <openssl/ssl.h>
#include <sys/socket.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <functional>
#include <future>
#include <thread>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/net/os_cosdnsmonitor.h"
#include "os/net/os_cossocket.h"
#include "tests/support/common/installation.h"
#include "tests/support/common/network.h"
#include "tests/support/common/process.h"
#include "tests/support/framework/program.h"

namespace {

using Work = std::function<void()>;

double Milliseconds(const Work& work)
{
    const auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - begin).count();
}

// Takes a copy, so that sorting leaves the caller's order alone. It needs at least one value; of
// an even number it returns the upper of the two middle ones, such as index 1000 of 2000.
double Median(std::vector<double> values)
{
    std::ranges::sort(values);
    return values[values.size() / 2];
}

// Runs both sides once a round and prints the two medians and their quotient, so 1.50 means that
// ours takes half as long again. A failed ASSERT only leaves the work it stands in, whose time
// then means nothing, so a failure ends the rounds.
void Compare(const char* row, int rounds, const Work& ours, const char* against, const Work& theirs, const char* target)
{
    std::vector<double> times[2];
    for (int round = 0; round < rounds && !testing::Test::HasFailure(); ++round) {
        times[0].push_back(Milliseconds(ours));
        times[1].push_back(Milliseconds(theirs));
    }
    printf("%s: %.3f ms; %s: %.3f ms; %.2f times (target: %s)\n", row, Median(times[0]), against, Median(times[1]),
           Median(times[0]) / Median(times[1]), target);
}

sockaddr_in Loopback(uint16_t port)
{
    return {AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}};
}

// Serves one connection after the other.
class Server {
public:
    // The socket listens before the constructor returns, so a client may connect at once: it waits
    // in the backlog until the thread accepts it. The thread starts last, because it uses
    // m_listener.
    Server(uint16_t port, std::function<void(int connection)> serve) : m_listener(socket(AF_INET, SOCK_STREAM, 0))
    {
        const sockaddr_in address = Loopback(port);
        EXPECT_EQ(bind(m_listener.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        listen(m_listener.Get(), 16);
        m_thread = std::jthread([this, serve] {
            // The descriptor belongs to one turn of the loop, so a connection is closed as soon as
            // serve returns and before the next accept. A failing accept ends the loop and with it
            // the thread.
            while (const OsDescriptor connection{accept(m_listener.Get(), nullptr, nullptr)})
                serve(connection.Get());
        });
    }
    // Wakes the thread from a blocked accept, which then fails. The jthread is declared after the
    // listener and so destroyed first: it joins while the descriptor is still open. A serve that
    // is still running is waited for.
    ~Server() { shutdown(m_listener.Get(), SHUT_RDWR); }

private:
    OsDescriptor m_listener;
    std::jthread m_thread;
};

using Tls = std::unique_ptr<SSL, decltype(&SSL_free)>;

// Does the handshake on a connected socket: as the server with a certificate, as the client
// without one. The caller keeps the descriptor and must leave it open for as long as the result is
// used, since SSL_set_fd doesn't take ownership.
Tls TlsOn(int connection, const char* certificate = nullptr)
{
    // May go at the end of this function, because SSL_new takes its own reference to the context.
    const std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)> context(SSL_CTX_new(TLS_method()), SSL_CTX_free);
    if (certificate) {
        // The same PEM file is read twice, as it holds both the certificate and its key.
        SSL_CTX_use_certificate_file(context.get(), certificate, SSL_FILETYPE_PEM);
        SSL_CTX_use_PrivateKey_file(context.get(), certificate, SSL_FILETYPE_PEM);
    }
    Tls tls(SSL_new(context.get()), SSL_free);
    SSL_set_fd(tls.get(), connection);
    EXPECT_EQ(certificate ? SSL_accept(tls.get()) : SSL_connect(tls.get()), 1);
    return tls;
}

EOSSTS Get(COsSocket& socket, const char* url)
{
    // Starts as null, so that the guard below has a defined value even if the request fails before
    // it sets one.
    void* response = nullptr;
    size_t size = 0;
    const EOSSTS status = socket.HttpRequest(url, "GET", nullptr, 0, &response, &size, 60000, nullptr, nullptr, nullptr);
    const OsPtr<char> freed(response);
    return status;
}

void TlsRow()
{
    // 256 << 20 is 268,435,456 bytes, which the server sends as 256 pieces of 1 MiB on every
    // connection. Both sides open a new connection in each round, so both times include a connect
    // and a handshake.
    constexpr size_t kBytes = 256 << 20;
    const std::string certificate = OsTestNetwork::MakeCertificate();
    const Server server(5000, [&](int connection) {
        const Tls tls = TlsOn(connection, certificate.c_str());
        const std::string piece(1 << 20, 'x');
        for (size_t sent = 0; sent < kBytes; sent += piece.size())
            SSL_write(tls.get(), piece.data(), static_cast<int>(piece.size()));
    });
    std::vector<unsigned char> buffer(1 << 20);
    const auto ours = [&] {
        COsSocket socket;
        ASSERT_EQ(socket.Connect("127.0.0.1", "5000", "bench", 0, false, 1000, true, false, OS_SOCKETTLS_ON),
                  OS_STS_SUCCESS);
        // A read may return less than the buffer holds, so the loop adds up the counts and ends by
        // the number of bytes, not by the end of the connection.
        for (size_t got = 0, count = 0; got < kBytes; got += count)
            ASSERT_EQ(socket.Read(buffer.data(), buffer.size(), &count, 10000), OS_STS_SUCCESS);
    };
    const auto bare = [&] {
        const OsDescriptor connection(socket(AF_INET, SOCK_STREAM, 0));
        const sockaddr_in address = Loopback(5000);
        ASSERT_EQ(connect(connection.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address), 0);
        const Tls tls = TlsOn(connection.Get());
        for (size_t got = 0, count = 0; got < kBytes; got += count)
            ASSERT_EQ(SSL_read_ex(tls.get(), buffer.data(), buffer.size(), &count), 1);
    };
    Compare("read 256 MiB over TLS", 9, ours, "bare SSL_read", bare, "at most 1.11");
}

void GetRow()
{
    const std::string answer = "HTTP/1.1 200 OK\r\nContent-Length: 2048\r\n\r\n" + std::string(2048, 'x');
    // Takes what one recv returns for the whole request. The connection closes after one answer,
    // so neither side can reuse it and each GET pays for a new one.
    const Server server(80, [&](int connection) {
        char request[4096];
        recv(connection, request, sizeof request, 0);
        send(connection, answer.data(), answer.size(), MSG_NOSIGNAL);
    });
    const auto bare = [] {
        std::string response;
        CURL* const handle = curl_easy_init();
        curl_easy_setopt(handle, CURLOPT_URL, "http://127.0.0.1/");
        curl_easy_setopt(handle, CURLOPT_WRITEDATA, &response);
        // The plus turns the lambda into a plain function pointer, which a variadic function such
        // as curl_easy_setopt needs. The callback must return the number of bytes it got, or
        // libcurl aborts the transfer.
        curl_easy_setopt(
            handle, CURLOPT_WRITEFUNCTION, +[](char* data, size_t, size_t size, void* text) {
                static_cast<std::string*>(text)->append(data, size);
                return size;
            });
        EXPECT_EQ(curl_easy_perform(handle), CURLE_OK);
        curl_easy_cleanup(handle);
    };
    COsSocket socket;
    Compare(
        "GET of 2 KB", 2000, [&] { EXPECT_EQ(Get(socket, "http://127.0.0.1/"), OS_STS_SUCCESS); }, "bare libcurl", bare,
        "at most 1.5");
}

void CancelRow()
{
    std::promise<void> asked;
    const Server server(81, [&](int connection) {
        char request[4096];
        recv(connection, request, sizeof request, 0);
        // Puts a fresh promise in place before it fulfills the old one. The other way round, the
        // woken main thread could reach the next round's get_future while the used promise is
        // still there, and a promise gives out its future only once.
        std::exchange(asked, {}).set_value();
        // Sends no answer, so the request stays open until it is cancelled; this recv returns when
        // the client's end of the connection is gone.
        recv(connection, request, sizeof request, 0);
    });
    std::vector<double> times;
    for (int round = 0; round < 51; ++round) {
        COsSocket socket;
        // Fetched before the request starts, because the server swaps the promise as soon as a
        // request arrives.
        const std::future<void> arrived = asked.get_future();
        auto request = std::async([&] { return Get(socket, "http://127.0.0.1:81/"); });
        arrived.wait();
        // The time runs from the call of HttpCancel until the other thread's Get has returned, not
        // just until HttpCancel has.
        times.push_back(Milliseconds([&] {
            socket.HttpCancel(true);
            EXPECT_EQ(request.get(), OS_STS_OFFLINE);
        }));
    }
    printf("from HttpCancel to the request's end: %.3f ms (target: below 10)\n", Median(times));
}

// Another process that sends back what it gets.
class Echo {
public:
    explicit Echo(EOSSOCKETTYPE type) : m_type(type), m_peer([] { Serve(); }) {}

    // Listens on port 0, asks the socket for the address it really got and leaves that in two
    // files for the peer. The files must be written before Go, since Serve reads them to find the
    // socket. Both Echo objects use the same files, so one must finish Connect before the other
    // begins; Accept at the end sees to that.
    void Connect()
    {
        char address[32];
        char port[1024];
        m_socket.Create(nullptr, "0", m_type, "bench");
        m_socket.Listen(1);
        m_socket.GetAddress(address, sizeof address, port, sizeof port);
        OsTestInstallation::Write("/run/address", address);
        OsTestInstallation::Write("/run/port", port);
        m_peer.Go();
        ASSERT_EQ(m_socket.Accept(kTestPatienceMs), OS_STS_SUCCESS);
    }

    void operator()()
    {
        unsigned char bytes[1024] = {};
        m_socket.Write(bytes, sizeof bytes, nullptr);
        EXPECT_EQ(m_socket.Read(bytes, sizeof bytes, nullptr, kTestPatienceMs), OS_STS_SUCCESS);
    }

    void Close() { m_socket.Close(false); }

private:
    // The peer's side: it starts services of its own, connects and returns as many bytes as each
    // read brought, so a block that arrives in parts goes back in parts. It ends when a read
    // fails, be it because the connection was closed or because nothing came in time.
    static void Serve()
    {
        const OsTestServices services(0);
        COsSocket socket;
        socket.Connect(OsTestInstallation::Read("/run/address").c_str(), OsTestInstallation::Read("/run/port").c_str());
        unsigned char bytes[1024];
        for (size_t count = 0; socket.Read(bytes, sizeof bytes, &count, kTestPatienceMs) == OS_STS_SUCCESS;)
            socket.Write(bytes, count, nullptr);
    }

    const EOSSOCKETTYPE m_type;
    OsTestProcess m_peer;
    COsSocket m_socket;
};

void EchoRow(Echo& shared, Echo& tcp)
{
    shared.Connect();
    tcp.Connect();
    // Passed by std::ref, because a std::function would otherwise want a copy of the Echo with its
    // socket and process.
    Compare("1 KiB there and back over shared memory", 20000, std::ref(shared), "over TCP", std::ref(tcp), "at most 2");
    shared.Close();
    tcp.Close();
}

void IdleRow(OsTestNetwork& network)
{
    // The wake-ups and nanoseconds of all threads but the one that measures.
    const auto others = [] {
        std::pair<long, long> sum;
        for (const auto& thread : std::filesystem::directory_iterator("/proc/self/task")) {
            long running = 0;
            long wakeups = 0;
            // The three numbers of schedstat are the nanoseconds on a processor, the nanoseconds
            // spent waiting for one, and the number of time slices. The middle one is skipped, and
            // the slices stand for the wake-ups.
            sscanf(OsTestInstallation::Read(thread.path() / "schedstat").c_str(), "%ld %*s %ld", &running, &wakeups);
            // Leaves out the calling thread, whose reading of these files would otherwise count as
            // work.
            if (thread.path().filename() != std::to_string(gettid()))
                sum = {sum.first + wakeups, sum.second + running};
        }
        // A sum of zero would make the idle figures look perfect, so it counts as a failure.
        EXPECT_GT(sum.first, 0) << "the kernel keeps no such figures";
        return sum;
    };
    network.StartDiscovery();
    COsDnsMonitor monitor(nullptr, nullptr);
    ASSERT_TRUE(monitor.MonitorStart("_scanner._tcp.local", nullptr, nullptr));
    // Has a name so that the announcement lasts until the end of the function and the monitor has
    // a scanner to follow.
    const OsTestNetwork::Announcement scanner = OsTestNetwork::Announce("Scan");
    std::this_thread::sleep_for(std::chrono::seconds(12));  // until it has settled
    const auto before = others();
    std::this_thread::sleep_for(std::chrono::seconds(10));
    const auto after = others();
    printf("discovery, idle for 10 s: %ld wake-ups, %ld ns of processor time (target: none)\n", after.first - before.first,
           after.second - before.second);
}

}  // namespace

// The rows run as plain functions without a gtest runner; their failed assertions are still
// recorded, and the exit code is 1 if there was one. Both Echo objects come before this process
// starts its services, and their peers start their own.
int main()
{
    OsTestNetwork network;
    const OsTestInstallation installation;
    Echo shared(OS_SOCKETTYPE_SHAREDMEMORY_READWRITE);
    Echo tcp(OS_SOCKETTYPE_TCPIP);
    const OsTestServices services(0);
    EchoRow(shared, tcp);
    TlsRow();
    GetRow();
    CancelRow();
    IdleRow(network);
    return testing::Test::HasFailure();
}
