/*
 * Sends requests through COsSocket to a Python server and compares the result, the HTTP status and
 * the body. Ask makes one request and returns the three as an HttpAnswer; Poll does so on another
 * thread and returns once the server has reported the request, so that a test can interfere while
 * it is under way. The tests share one socket per fixture, whose cancel state lasts from one
 * request to the next.
 */
#include <future>

#include "os/core/os_habits.h"
#include "tests/net/nettest.h"

namespace {

struct HttpAnswer {
    EOSSTS result;
    int status;
    std::string body;

    bool operator==(const HttpAnswer&) const = default;
};

// GoogleTest finds this by its name and prints failures with it. The body is cut because some are
// 200000 characters long.
void PrintTo(const HttpAnswer& answer, std::ostream* out)
{
    *out << answer.result << " " << answer.status << " " << answer.body.substr(0, 200);
}

class Http : public NetTest {
protected:
    // Nobody is there: a request that goes by a proxy fails.
    Http()
    {
        for (const char* const proxy : {"http_proxy", "https_proxy", "all_proxy"})
            setenv(proxy, "http://127.0.0.1:9", 1);
    }

    static HttpAnswer Ask(COsSocket& socket, const std::string& url, const char* method = "GET",
                          const std::string& body = "", unsigned timeout = 600000)
    {
        void* response = nullptr;
        size_t size = 0;
        // Starts zeroed, so a status of 0 means that no HTTP answer came at all.
        HttpAnswer answer{};
        answer.result = socket.HttpRequest(url.c_str(), method, body.data(), body.size(), &response, &size, timeout, nullptr,
                                           nullptr, &answer.status);
        // The response belongs to the caller, and OsPtr releases it. It stays null when there is
        // none, which counts as an empty body; the size must then be 0 as well.
        const OsPtr<char> text(response);
        answer.body = text ? text.get() : "";
        EXPECT_EQ(answer.body.size(), size);
        return answer;
    }

    // Returns when the server has the request.
    std::future<HttpAnswer> Poll(COsSocket& socket, const char* url)
    {
        std::future<HttpAnswer> poll = std::async([&socket, url] { return Ask(socket, url); });
        EXPECT_TRUE(m_server.WaitFor("waiting"));
        return poll;
    }

    OsTestCommand& m_server =
        m_network.StartServer({"python3", SUITE_SOURCE_DIR "/tests/net/httppeer.py", OsTestNetwork::MakeCertificate()}, 443);
    COsSocket m_socket;
};

TEST_F(Http, RequestsArriveWithTheirHeaders)
{
    const std::string json = "{\"long\":\"" + std::string(200000, 'j') + "\"}";
    // The server echoes method, Accept, content type and body, parted by "|". A redirect is
    // followed with method and body kept for PUT and POST, but for the DELETE it ends in failure
    // with the 302 as status. A 404 is still a success: the transfer worked, and the status tells
    // the rest. The path ":81/" is appended to the server's name and so becomes a port.
    const struct {
        const char* method;
        const char* path;
        std::string body;
        HttpAnswer answer;
    } cases[] = {
        {"GET", "/", "", {OS_STS_SUCCESS, 200, "GET|*/*|None|"}},
        {"PUT", "/moved", "", {OS_STS_SUCCESS, 200, "GET|*/*|None|"}},
        {"post", "/", json, {OS_STS_SUCCESS, 200, "POST|*/*|application/json|" + json}},
        {"POST", "/moved", json, {OS_STS_SUCCESS, 200, "POST|*/*|application/json|" + json}},
        {"GET", "/secured", "", {OS_STS_SUCCESS, 200, "GET|*/*|None|"}},
        {"DELETE", "/away", "", {OS_STS_FAIL, 302, ""}},
        {"DELETE", "/", "", {OS_STS_SUCCESS, 200, "DELETE|text / html, */*; q=0.01|None|"}},
        {"GET", "/missing", "", {OS_STS_SUCCESS, 404, "GET|*/*|None|"}},
        {"GET", "/huge", "", {OS_STS_FAIL, 200, ""}},
        {"GET", "/circle", "", {OS_STS_FAIL, 302, ""}},
        {"GET", ":81/", "", {OS_STS_FAIL, 0, ""}},
    };
    for (const std::string server : {"http://127.0.0.1", "https://127.0.0.1"})
        for (const auto& each : cases)
            EXPECT_EQ(Ask(m_socket, server + each.path, each.method, each.body), each.answer) << server << each.path;

    // Nobody has to want the answer.
    int status = 0;
    // Null for body, response and size must be accepted.
    EXPECT_EQ(m_socket.HttpRequest("http://127.0.0.1/", "GET", nullptr, 0, nullptr, nullptr, 0, nullptr, nullptr, &status),
              OS_STS_SUCCESS);
    EXPECT_EQ(status, 200);

    // Comes last, because after this cleanup even a request that worked before is cancelled.
    OsSocketCleanupStatic();
    EXPECT_EQ(Ask(m_socket, "http://127.0.0.1/").result, OS_STS_CANCEL);
}

TEST_F(Http, NothingGoesInTheClearWhereTlsIsRequired)
{
    OsTestInstallation::Write(m_installation.Opt("/common/const.ini.txt"), "TlsSecurityLevel=2\n");
    // The constants have to be read again for the new line to count.
    COsCfg::SysConstGetAll(/*reload=*/true);
    EXPECT_EQ(Ask(m_socket, "https://127.0.0.1/").status, 200);
    const HttpAnswer refused = {OS_STS_FAIL, 0, ""};
    EXPECT_EQ(Ask(m_socket, "http://127.0.0.1/"), refused);
    // Starting with https isn't enough: this path must fail although the plain "/" above succeeds
    // over TLS.
    EXPECT_EQ(Ask(m_socket, "https://127.0.0.1/bared").result, OS_STS_FAIL);
    EXPECT_TRUE(m_installation.IsLogged("TLS is required here"));
}

TEST_F(Http, ASilentServerGetsFiveSecondsAtLeast)
{
    // A timeout of 1 is asked for, but the request must last about five seconds; 4900 leaves some
    // room for the clocks.
    EXPECT_GE(Milliseconds([&] { EXPECT_EQ(Ask(m_socket, "http://127.0.0.1/silent", "GET", "", 1).result, OS_STS_FAIL); }),
              4900);
}

TEST_F(Http, ACancelEndsALongPoll)
{
    std::future<HttpAnswer> poll = Poll(m_socket, "https://127.0.0.1/silent");
    // The refused request must leave the running one alone, which the poll's own result shows
    // below.
    EXPECT_EQ(Ask(m_socket, "http://127.0.0.1/").result, OS_STS_CANCEL) << "one request at a time";
    // With true the cancel sticks: the running request ends as offline, and so does each new one
    // until HttpCancel(false) lifts it.
    m_socket.HttpCancel(true);
    EXPECT_EQ(poll.get().result, OS_STS_OFFLINE);
    EXPECT_EQ(Ask(m_socket, "http://127.0.0.1/").result, OS_STS_OFFLINE);
    m_socket.HttpCancel(false);

    // Half an answer is none.
    poll = Poll(m_socket, "http://127.0.0.1/endless");
    // With false the running request is ended too, but the socket stays usable, as the last
    // request shows.
    m_socket.HttpCancel(false);
    EXPECT_EQ(poll.get().result, OS_STS_FAIL);
    EXPECT_EQ(Ask(m_socket, "http://127.0.0.1/").result, OS_STS_SUCCESS);
}

}  // namespace
