// Carries out one HTTP request at a time for each socket object, with a libcurl that is loaded on
// first use. HttpRequest enters the object's gate, runs an exchange on the calling thread and
// leaves the gate, which has the last word on the status. The exchange drives a libcurl handle
// whose callbacks collect the body, open the sockets and register them with the gate. A cancel or
// the gate's destructor marks the request as abandoned and shuts those sockets down. The library
// is shared by the process under a lock of its own.
#define OS_UNIT "os_cossocket"
// HTTP requests, through libcurl. Certificates aren't checked: scanners carry self-signed ones.

#include <curl/curl.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <netdb.h>
#include <openssl/crypto.h>
#include <strings.h>
#include <sys/socket.h>

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <set>
#include <span>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_library.h"
#include "os/net/os_cossocketimpl.h"

namespace {

// One byte below 2 MiB, as Run allocates one more than the body's size: the largest block is
// exactly 2 MiB.
constexpr size_t kHttpMostBytes = 2 * 1024 * 1024 - 1;  // of a response
constexpr unsigned kHttpShortestTimeoutMs = 5000;
constexpr int kHttpBusyLooks = 100;
constexpr long kHttpMostRedirections = 30;  // each may keep a descriptor until the request ends
// Results that can mean the server doesn't speak TLS. The last one also comes from a plain http
// address, since only HTTPS is allowed when TLS is required.
constexpr CURLcode kHttpWithoutTls[] = {CURLE_COULDNT_CONNECT, CURLE_SSL_CONNECT_ERROR, CURLE_UNSUPPORTED_PROTOCOL};
constexpr const char* kHttpLibraries[] = {"libcurl.so",   "libcurl.so.9", "libcurl.so.8", "libcurl.so.7",
                                          "libcurl.so.6", "libcurl.so.5", "libcurl.so.4", "libcurl.so.3"};

// The newer option of that kind isn't known to every version of the library.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
constexpr CURLoption kHttpProtocols = CURLOPT_PROTOCOLS;
#pragma GCC diagnostic pop

// The header is null when the method adds none of its own.
struct HttpMethod {
    const char* name;
    const char* header;
};
// Kept out of the table below because it is the fallback for a null or unknown name.
constexpr HttpMethod kHttpGet = {"GET", nullptr};
constexpr HttpMethod kHttpOtherMethods[] = {
    {"POST", "Content-Type: application/json"},
    {"DELETE", "Accept: text / html, */*; q=0.01"},
};

// The functions are looked up at run time. The optional one may be null, so it is tested before
// the call.
struct HttpLibrary : OsLibrary {
    OS_ENTRY_POINT(curl_global_init);
    OS_ENTRY_POINT(curl_easy_init);
    OS_ENTRY_POINT(curl_easy_strerror);
    OS_ENTRY_POINT(curl_easy_setopt);
    OS_ENTRY_POINT(curl_easy_perform);
    OS_ENTRY_POINT(curl_easy_getinfo);
    OS_ENTRY_POINT(curl_easy_cleanup);
    OS_ENTRY_POINT(curl_slist_append);
    OS_ENTRY_POINT(curl_slist_free_all);
    OS_OPTIONAL_ENTRY_POINT(OPENSSL_init_crypto);  // of the libcrypto that libcurl brings along
};

std::mutex s_httpLock;
// Empty before the first load and again after HttpCleanupStatic. Guarded by s_httpLock, like the
// flag below.
OsLasting<std::shared_ptr<HttpLibrary>> s_httpLibrary;  // each running request holds it too
bool s_httpWasFound = false;                            // a process takes the library once

// A configured path is taken as it is, without a look at the disk. Otherwise the first name that
// exists wins; when none does, the last one tried is returned, so that opening it fails and the
// log has a path to show.
std::string HttpFindLibrary()
{
    std::string path = OsCfgSetting(OS_CFGTAG_FORCELIBCURL);
    if (!path.empty())
        return path;
    for (const char* const name : kHttpLibraries) {
        path = OsLibrary::InSystemFolder(name);
        if (COsFile::Exists(path.c_str()))
            break;
    }
    return path;
}

EOSSTS HttpLoadLibrary(std::shared_ptr<HttpLibrary>& loaded)
{
    const std::lock_guard one(s_httpLock);
    // The flag is never reset. An empty pointer here therefore means that the library was given
    // up, not that it is still to be loaded, and the request is refused instead of loading it
    // again.
    if (s_httpWasFound) {
        loaded = *s_httpLibrary;
        return loaded ? OS_STS_SUCCESS : OS_STS_CANCEL;
    }
    const std::string path = HttpFindLibrary();
    auto library = std::make_shared<HttpLibrary>();
    // Its code stays mapped after the close: a lookup of a name may outlast the request on a thread of the library.
    if (!library->Open(path, RTLD_NODELETE)) {
        OsLogError("libcurl is not installed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    if (library->Missing()) {
        OsLogError("libcurl can't load all functions...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    // Set only once the library is complete: after a failure above, the next request searches
    // again. A failure of curl_global_init below comes after it, so later requests get
    // OS_STS_CANCEL.
    s_httpWasFound = true;
    // Or libcrypto tidies up as soon as the program ends, while requests may still run.
    if (library->OPENSSL_init_crypto)
        library->OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    if (const CURLcode failure = library->curl_global_init(CURL_GLOBAL_ALL)) {
        OsLogError("m_pfncurlglobalinit failed...<%s>", library->curl_easy_strerror(failure));
        return OS_STS_FAIL;
    }
    loaded = *s_httpLibrary = std::move(library);
    return OS_STS_SUCCESS;
}

// Case doesn't matter, and the spelling of the table is what gets sent: "post" becomes "POST",
// while "PUT" or null becomes "GET".
const HttpMethod& HttpFindMethod(const char* name)
{
    for (const HttpMethod& method : kHttpOtherMethods)
        if (name && strcasecmp(name, method.name) == 0)
            return method;
    return kHttpGet;
}

// One request, from its handle's birth to its end.
class HttpTransfer {
public:
    HttpTransfer(HttpLibrary& library, SocketHttpGate& gate)
        : m_library(library), m_gate(gate), m_handle(library.curl_easy_init())
    {
    }
    // The handle goes first, because it refers to the header list until then. Both calls accept
    // null, so this also holds when curl_easy_init failed or no header was added.
    ~HttpTransfer()
    {
        m_library.curl_easy_cleanup(m_handle);
        m_library.curl_slist_free_all(m_headers);
    }
    HttpTransfer(const HttpTransfer&) = delete;
    HttpTransfer& operator=(const HttpTransfer&) = delete;
    explicit operator bool() const { return m_handle != nullptr; }

    // A scanner is asked directly, whatever proxy the user has for the web: it may get a PIN.
    void Address(const char* url, unsigned timeout)
    {
        Set(CURLOPT_NOPROXY, "*");
        if (m_needstls)
            Set(kHttpProtocols, static_cast<long>(CURLPROTO_HTTPS));  // also after a redirection
        // Without signals for its time-outs, libcurl can be used on several threads.
        Set(CURLOPT_NOSIGNAL, 1L);
        Set(CURLOPT_QUICK_EXIT, 1L);  // a cancel doesn't wait for the name server
        // Whole seconds, rounded down, with a floor: 0 and 3000 both give 5 s, 7999 gives 7 s.
        Set(CURLOPT_TIMEOUT, static_cast<long>(std::max(timeout, kHttpShortestTimeoutMs) / 1000));
        Set(CURLOPT_SSL_VERIFYHOST, 0L);
        Set(CURLOPT_SSL_VERIFYPEER, 0L);
        Set(CURLOPT_SSL_VERIFYSTATUS, 0L);
        Set(CURLOPT_URL, url);
        Set(CURLOPT_FOLLOWLOCATION, 1L);
        Set(CURLOPT_MAXREDIRS, kHttpMostRedirections);
        // The default until Receive replaces it, so Receive has to come after Address. With no
        // function set, libcurl would write the body to standard output.
        Set(CURLOPT_WRITEFUNCTION, WriteCallbackDiscardLaunchpad);
        // A cancel ends the sockets at once; the progress function covers the time before there is one.
        Set(CURLOPT_OPENSOCKETFUNCTION, OpenSocketLaunchpad);
        Set(CURLOPT_OPENSOCKETDATA, this);
        Set(CURLOPT_XFERINFOFUNCTION, ProgressLaunchpad);
        Set(CURLOPT_XFERINFODATA, &m_gate);
        Set(CURLOPT_NOPROGRESS, 0L);
    }

    // libcurl keeps the pointer and doesn't copy the body, which must stay unchanged until Perform
    // returns.
    void Send(std::span<const char> body)
    {
        OsLogDebug("sending data...");
        Set(CURLOPT_POST, 1L);
        Set(CURLOPT_POSTFIELDS, body.data());
        Set(CURLOPT_POSTFIELDSIZE, static_cast<long>(body.size()));
        Set(CURLOPT_POSTREDIR, static_cast<long>(CURL_REDIR_POST_ALL));  // else it wouldn't be sent again
    }

    void Receive()
    {
        OsLogDebug("receiving data...");
        Set(CURLOPT_WRITEFUNCTION, WriteCallbackLaunchpad);
        Set(CURLOPT_WRITEDATA, this);
    }

    bool Perform(const HttpMethod& method, int* httpStatus)
    {
        // Replaces only the word in the request line. Whether a body goes along was decided by
        // Send, so a DELETE can carry one too.
        Set(CURLOPT_CUSTOMREQUEST, method.name);
        if (method.header) {
            m_headers = m_library.curl_slist_append(nullptr, method.header);
            Set(CURLOPT_HTTPHEADER, m_headers);
        }
        const CURLcode result = m_library.curl_easy_perform(m_handle);
        if (result != CURLE_OK)
            OsLogDebug("curl_easy_perform failed...<%s>", m_library.curl_easy_strerror(result));
        if (m_needstls && std::ranges::count(kHttpWithoutTls, result))
            OsLogError("TLS is required here, and the request failed...<%s>", m_library.curl_easy_strerror(result));
        // Filled in after a failed transfer as well: 0 when no response came, but possibly 200
        // when the body was refused for its size. The return value decides on success, not this
        // code.
        if (long code = 0; httpStatus) {
            m_library.curl_easy_getinfo(m_handle, CURLINFO_RESPONSE_CODE, &code);
            *httpStatus = static_cast<int>(code);
        }
        // A body that ends with its connection looks complete after a cancel.
        return result == CURLE_OK && !m_gate.IsAbandoned();
    }

    const std::string& Received() const { return m_received; }

private:
    template <class Value>
    void Set(CURLoption option, Value value)
    {
        m_library.curl_easy_setopt(m_handle, option, value);
    }

    // A scanner may send us on to another port of its own, but to nobody else: he would get requests in our name.
    curl_socket_t OpenSocket(const curl_sockaddr& peer)
    {
        const std::string address = AddressOf(peer);
        long redirections = 0;
        m_library.curl_easy_getinfo(m_handle, CURLINFO_REDIRECT_COUNT, &redirections);
        if (redirections == 0) {
            m_own.insert(address);
        } else if (!m_own.contains(address)) {
            OsLogError("refusing a redirection to another address...<%s>", COsString::StrRedactIpDns(address.c_str()));
            return CURL_SOCKET_BAD;
        }
        OsDescriptor socket(::socket(peer.family, peer.socktype | SOCK_CLOEXEC, peer.protocol));
        // When the request was abandoned in the meantime, Watch says no and the connection isn't
        // started. Otherwise libcurl becomes the owner of the descriptor.
        return socket && m_gate.Watch(socket.Get()) ? socket.Release() : CURL_SOCKET_BAD;
    }

    static std::string AddressOf(const curl_sockaddr& peer)
    {
        char text[NI_MAXHOST] = "";
        getnameinfo(&peer.addr, peer.addrlen, text, sizeof text, nullptr, 0, NI_NUMERICHOST);
        return text;
    }

    // Less than was offered ends the transfer.
    size_t WriteCallback(std::string_view data)
    {
        try {
            if (data.size() <= kHttpMostBytes - m_received.size()) {
                m_received += data;
                return data.size();
            }
        } catch (const std::bad_alloc&) {
            OsLogError("OsMemAlloc failed...");
        }
        return 0;
    }

    static size_t WriteCallbackLaunchpad(char* data, size_t size, size_t count, void* transfer)
    {
        return static_cast<HttpTransfer*>(transfer)->WriteCallback({data, size * count});
    }
    static size_t WriteCallbackDiscardLaunchpad(char*, size_t size, size_t count, void*) { return size * count; }
    static curl_socket_t OpenSocketLaunchpad(void* transfer, curlsocktype, curl_sockaddr* peer)
    {
        return static_cast<HttpTransfer*>(transfer)->OpenSocket(*peer);
    }
    // Any value but 0 makes libcurl abort the transfer.
    static int ProgressLaunchpad(void* gate, curl_off_t, curl_off_t, curl_off_t, curl_off_t)
    {
        return static_cast<SocketHttpGate*>(gate)->IsAbandoned();
    }

    HttpLibrary& m_library;
    SocketHttpGate& m_gate;
    CURL* const m_handle;
    curl_slist* m_headers = nullptr;
    const bool m_needstls = COsCfg::TlsSecurityLevel() == kOsTlsRequired;
    std::set<std::string> m_own;  // addresses of the server that was asked
    std::string m_received;
};

// The first six fields are the request and only borrow the caller's memory; the last two hold the
// result until HttpRequest hands it over.
struct HttpExchange {
    const char* url;
    const char* method;
    std::span<const char> body;
    unsigned timeout;
    bool wantsResponse;
    int* httpStatus;

    OsPtr<char> response;
    size_t responseSize = 0;

    EOSSTS Run(SocketHttpGate& gate)
    {
        // Declared before the transfer and so destroyed after it: the transfer's destructor still
        // calls into the library, even if HttpCleanupStatic has dropped the shared reference by
        // then.
        std::shared_ptr<HttpLibrary> library;
        if (const EOSSTS status = HttpLoadLibrary(library))
            return status;
        const SocketNoSigpipe quiet;
        HttpTransfer transfer(*library, gate);
        if (!transfer) {
            OsLogError("curl_easy_init failed...");
            return OS_STS_FAIL;
        }
        transfer.Address(url, timeout);
        if (!body.empty())
            transfer.Send(body);
        if (wantsResponse)
            transfer.Receive();
        if (!transfer.Perform(HttpFindMethod(method), httpStatus))
            return OS_STS_FAIL;
        if (!wantsResponse)
            return OS_STS_SUCCESS;
        responseSize = transfer.Received().size();
        response = OsPtr<char>(OsAlloc(responseSize + 1));
        if (!response) {
            OsLogError("OsMemAlloc failed...<%s>", COsString::StrRedactUrl(url));
            return OS_STS_FAIL;
        }
        transfer.Received().copy(response.get(), responseSize);
        return OS_STS_SUCCESS;
    }
};

}  // namespace

// ---- The gate ----

EOSSTS SocketHttpGate::Refusal() const
{
    return m_closed ? OS_STS_OFFLINE : m_destroying ? OS_STS_CANCEL : OS_STS_SUCCESS;
}

EOSSTS SocketHttpGate::Enter()
{
    const std::lock_guard whole(m_lock);
    if (const EOSSTS refusal = Refusal())
        return refusal;
    if (m_busy)
        return OS_STS_BUSY;
    m_busy = true;
    // A cancel without close that came between two requests is forgotten here; it ends only a
    // request that is already running.
    m_abandoned = m_watched = false;
    return OS_STS_SUCCESS;
}

// A refusal that arose during the request replaces its result, even a success. The waiting
// destructor is woken under the lock and can go on as soon as this returns, so the caller must not
// touch the gate afterwards.
EOSSTS SocketHttpGate::Leave(EOSSTS result)
{
    const std::lock_guard whole(m_lock);
    m_sockets.clear();
    m_busy = false;
    m_left.notify_all();
    const EOSSTS refusal = Refusal();
    return refusal ? refusal : result;
}

bool SocketHttpGate::Watch(int socket)
{
    const std::lock_guard whole(m_lock);
    m_watched = true;
    // The gate keeps a duplicate of its own. libcurl may close its descriptor at any time and the
    // number may be reused, but a shutdown through the duplicate still reaches the right
    // connection.
    m_sockets.emplace_back(fcntl(socket, F_DUPFD_CLOEXEC, 0));
    return !m_abandoned;
}

// The caller holds m_lock, so no socket can be added between the mark and the loop. One that comes
// later finds the mark in Watch.
void SocketHttpGate::Abandon()
{
    m_abandoned = true;
    for (const OsDescriptor& socket : m_sockets)
        shutdown(socket.Get(), SHUT_RDWR);
}

void SocketHttpGate::Cancel(bool close)
{
    const std::lock_guard whole(m_lock);
    m_closed = close;
    Abandon();
}

// Ends the running request and waits until it has left, as it works with this gate to the end. The
// mark set first keeps new requests from entering meanwhile.
SocketHttpGate::~SocketHttpGate()
{
    std::unique_lock whole(m_lock);
    m_destroying = true;
    Abandon();
    m_left.wait(whole, [this] { return !m_busy; });
}

// ---- Requests ----

EOSSTS COsSocket::HttpRequest(const char* a_szUrl, const char* a_szMethod, const void* a_pvBody, size_t a_sizetBody,
                              void** a_ppvResponse, size_t* a_psizetResponse, unsigned a_uTimeout, EOSSTS (*)(void*), void*,
                              int* a_piHttpStatus)
{
    OS_FORWARD(m_possocketimpl, OS_STS_FAIL);
    const OsCancelOff whole;  // libcurl can't be left halfway; HttpCancel ends it
    // The results are cleared before anything can be refused, so the caller never finds old values
    // after a failure.
    if (a_ppvResponse)
        *a_ppvResponse = nullptr;
    if (a_psizetResponse)
        *a_psizetResponse = 0;
    if (a_piHttpStatus)
        *a_piHttpStatus = 0;

    SocketHttpGate& gate = m_possocketimpl->m_http;
    EOSSTS status = OS_STS_BUSY;
    for (int look = 0; look < kHttpBusyLooks && (status = gate.Enter()) == OS_STS_BUSY; ++look)
        OsLogDebug("event>>> HttpRequest already running...(%d of %d) %s %s", 10 * look, 10 * kHttpBusyLooks,
                   a_szMethod ? a_szMethod : "", COsString::StrRedactUrl(a_szUrl));
    // OS_STS_BUSY stays internal; the caller sees OS_STS_CANCEL. Refusals of the gate are passed
    // on as they are.
    if (status != OS_STS_SUCCESS)
        return status == OS_STS_BUSY ? OS_STS_CANCEL : status;

    // A null body counts as empty whatever its size says. The response is kept only if both its
    // pointers are given; with one of them, that one stays cleared.
    HttpExchange exchange = {.url = a_szUrl,
                             .method = a_szMethod,
                             .body = {static_cast<const char*>(a_pvBody), a_pvBody ? a_sizetBody : 0},
                             .timeout = a_uTimeout,
                             .wantsResponse = a_ppvResponse && a_psizetResponse,
                             .httpStatus = a_piHttpStatus};
    // Run has destroyed its libcurl handle before Leave lets others in. From here on only local
    // variables and the caller's pointers are used.
    status = gate.Leave(exchange.Run(gate));
    if (status == OS_STS_SUCCESS && exchange.wantsResponse) {
        *a_ppvResponse = exchange.response.release();
        *a_psizetResponse = exchange.responseSize;
    }
    return status;
}

// Tells whether the last request that entered the gate got as far as opening a socket, not whether
// anyone answered. A refused request leaves the earlier answer in place.
bool COsSocket::HttpFoundServer()
{
    OS_FORWARD(m_possocketimpl, false);
    return m_possocketimpl->m_http.HasWatched();
}

void COsSocket::HttpCancel(bool a_blClose)
{
    OS_FORWARD(m_possocketimpl, );
    m_possocketimpl->m_http.Cancel(a_blClose);
}

// Drops only the shared reference; a running request keeps the library through its own. As
// s_httpWasFound stays set, later requests get OS_STS_CANCEL.
void COsSocketImpl::HttpCleanupStatic()
{
    const std::lock_guard one(s_httpLock);
    s_httpLibrary->reset();
}
