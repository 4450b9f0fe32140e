#define OS_UNIT "os_cossocket"
// TLS on a client's connection. The peer's certificate isn't checked: scanners carry self-signed ones.

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <strings.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <memory>
#include <mutex>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_library.h"
#include "os/net/os_cossocketimpl.h"

// Each optional entry point of today's versions stands beside what older ones have in its place.
struct SocketTlsLibrary : OsLibrary {
    OS_OPTIONAL_ENTRY_POINT(OPENSSL_init_ssl);
    OS_ENTRY_POINT_OF(library_init, "SSL_library_init", int(), kOptional);
    OS_ENTRY_POINT_OF(load_error_strings, "SSL_load_error_strings", void(), kOptional);
    OS_OPTIONAL_ENTRY_POINT(OPENSSL_init_crypto);
    OS_ENTRY_POINT_OF(add_all_algorithms, "OPENSSL_add_all_algorithms_conf", void(), kOptional);
    OS_OPTIONAL_ENTRY_POINT(TLS_client_method);
    OS_ENTRY_POINT_OF(v12_client_method, "TLSv1_2_client_method", const SSL_METHOD*(), kOptional);
    OS_OPTIONAL_ENTRY_POINT(ERR_clear_error);
    OS_ENTRY_POINT(SSL_CTX_new);
    OS_ENTRY_POINT(SSL_CTX_free);
    OS_ENTRY_POINT(SSL_new);
    OS_ENTRY_POINT(SSL_set_fd);
    OS_ENTRY_POINT(SSL_connect);
    OS_ENTRY_POINT(SSL_write);
    OS_ENTRY_POINT(SSL_read);
    OS_ENTRY_POINT(SSL_shutdown);
    OS_ENTRY_POINT(SSL_free);

    SSL_CTX* context = nullptr;

    ~SocketTlsLibrary()
    {
        if (context)
            SSL_CTX_free(context);
    }

    bool Load();
    bool HasEntryPoints(const std::string& path) const;
    bool MakeContext();
};

namespace {

constexpr int kTlsShortestHandshakeMs = 10000;
constexpr int kTlsRecordBytes = 16384;

std::mutex s_tlsLock;
OsLasting<std::shared_ptr<SocketTlsLibrary>> s_tlsLibrary;  // each connection holds it too

// The newest version in the system's folder.
std::string TlsFindLibrary()
{
    std::string newest;
    OsFileInfo entry{};
    EOSSTS found = COsFile::FindFirst(OsLibrary::InSystemFolder("libssl.so.*").c_str(), &entry);
    for (; found == OS_STS_SUCCESS; found = COsFile::FindNext(&entry))
        if (entry.eosfiletype == OS_FILETYPE_FILE && !entry.u8Link &&
            std::string_view(entry.szName).starts_with("libssl.so.") && strcasecmp(entry.szName, newest.c_str()) > 0)
            newest = entry.szName;
    COsFile::FindClose(&entry);
    return newest.empty() ? newest : OsLibrary::InSystemFolder(newest);
}

// Null when it can't be had; the next handshake tries again.
std::shared_ptr<SocketTlsLibrary> TlsLibrary()
{
    const OsCancelOff whole;
    const std::lock_guard one(s_tlsLock);
    if (!*s_tlsLibrary)
        if (auto library = std::make_shared<SocketTlsLibrary>(); library->Load())
            *s_tlsLibrary = std::move(library);
    return *s_tlsLibrary;
}

}  // namespace

bool SocketTlsLibrary::Load()
{
    std::string path = OsCfgSetting(OS_CFGTAG_FORCELIBSSL);
    if (path.empty())
        path = TlsFindLibrary();
    OsLogDebug("using <%s>", path.c_str());
    if (!Open(path)) {
        OsLogError("libssl not installed...<%s>", path.c_str());
        return false;
    }
    return HasEntryPoints(path) && MakeContext();
}

bool SocketTlsLibrary::HasEntryPoints(const std::string& path) const
{
    if (!OPENSSL_init_ssl && !library_init)
        OsLogError("libssl can't load all init functions...<%s>", path.c_str());
    else if (!TLS_client_method && !v12_client_method)
        OsLogError("libssl can't load all method functions...<%s>", path.c_str());
    else if (Missing())
        OsLogError("libssl can't load all functions...<%s>", path.c_str());
    else
        return true;
    return false;
}

bool SocketTlsLibrary::MakeContext()
{
    // Or libcrypto tidies up as soon as the program ends, and the scan can't be ended any more.
    if (OPENSSL_init_ssl)
        OPENSSL_init_ssl(OPENSSL_INIT_NO_ATEXIT, nullptr);
    else
        library_init();
    if (OPENSSL_init_crypto)
        OPENSSL_init_crypto(OPENSSL_INIT_ADD_ALL_CIPHERS | OPENSSL_INIT_ADD_ALL_DIGESTS | OPENSSL_INIT_LOAD_CONFIG, nullptr);
    else if (add_all_algorithms)
        add_all_algorithms();
    if (OPENSSL_init_ssl)
        OPENSSL_init_ssl(OPENSSL_INIT_LOAD_SSL_STRINGS | OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
    else if (load_error_strings)
        load_error_strings();

    const SSL_METHOD* const method = TLS_client_method ? TLS_client_method() : v12_client_method();
    if (!method) {
        OsLogError(TLS_client_method ? "m_pfntlsclientmethod failed..." : "m_pfntlsv12clientmethod failed...");
        return false;
    }
    context = SSL_CTX_new(method);
    if (!context)
        OsLogError("m_pfnsslctxnew failed...");
    return context != nullptr;
}

// One step on the connection. It never blocks: -1 with EAGAIN asks for a wait and the same step again.
template <class Step>
int COsSocketImpl::TlsStep(Step step)
{
    const OsCancelOff whole;
    const std::lock_guard one(m_tlsLock);
    const SocketNoSigpipe quiet;
    errno = 0;
    if (!m_pvTls)
        return -1;
    const int result = step(*m_tlsLibrary, static_cast<SSL*>(m_pvTls.load()));
    // What stays in the thread's queue of errors would mislead a host that uses the library too.
    if (const int error = errno; (result <= 0 || m_tlsEnd) && error != EAGAIN && m_tlsLibrary->ERR_clear_error) {
        m_tlsLibrary->ERR_clear_error();
        errno = error;
    }
    return result;
}

EOSSTS COsSocketImpl::ConnectTls(int timeout)
{
    m_tlsEnd.reset();
    m_tlsLibrary = TlsLibrary();
    if (!m_tlsLibrary)
        return OS_STS_FAIL;
    m_pvTls = m_tlsLibrary->SSL_new(m_tlsLibrary->context);
    if (!m_pvTls) {
        OsLogError("s_pfnsslnew failed...");
        return OS_STS_FAIL;
    }
    if (fcntl(m_iConnected, F_SETFL, O_NONBLOCK) != 0 ||
        TlsStep([this](auto& library, SSL* tls) { return library.SSL_set_fd(tls, m_iConnected); }) <= 0) {
        OsLogError("s_pfnsslsetfd failed...");
        TlsFree();
        return OS_STS_FAIL;
    }

    // What a client sends in a handshake always fits a fresh connection: only the peer is waited for.
    const int silence = timeout < 0 ? -1 : std::max(timeout, kTlsShortestHandshakeMs);
    EOSSTS waited = OS_STS_SUCCESS;
    while (waited == OS_STS_SUCCESS) {
        const int result = TlsStep([](auto& library, SSL* tls) { return library.SSL_connect(tls); });
        if (result > 0)
            return OS_STS_SUCCESS;
        waited = result < 0 && errno == EAGAIN ? Select(POLLIN, nullptr, silence, /*logerrors=*/true) : OS_STS_FAIL;
    }
    OsLogError("m_pfnsslconnect failed...");
    TlsFree();
    return waited == OS_STS_CANCEL ? waited : OS_STS_FAIL;
}

// Behind a full record more is to be expected: taking it in the same step spares a step's system calls. When the connection
// ends meanwhile, the next read tells that.
int COsSocketImpl::TlsRead(unsigned char* buffer, size_t size)
{
    const int wanted = static_cast<int>(std::min<size_t>(size, INT_MAX));
    return TlsStep([&](auto& library, SSL* tls) {
        int got = 0;
        for (int count = kTlsRecordBytes; count == kTlsRecordBytes && got < wanted && !m_tlsEnd;) {
            count = library.SSL_read(tls, buffer + got, wanted - got);
            if (count < 0 && errno == EAGAIN)
                return got ? got : count;
            if (count <= 0)
                m_tlsEnd = count;
            got += std::max(count, 0);
        }
        return got ? got : m_tlsEnd.value_or(0);
    });
}

// One record at most, so that a retry hands over the same bytes and each call makes headway.
int COsSocketImpl::TlsWrite(const unsigned char* data, size_t size)
{
    if (size == 0)
        return 0;
    const int offered = static_cast<int>(std::min<size_t>(size, kTlsRecordBytes));
    const int taken = TlsStep([&](auto& library, SSL* tls) { return library.SSL_write(tls, data, offered); });
    if (taken == 0)
        errno = EPIPE;
    return taken > 0 ? taken : -1;
}

void COsSocketImpl::TlsClose()
{
    if (!m_pvTls)
        return;
    TlsStep([](auto& library, SSL* tls) { return library.SSL_shutdown(tls); });
    TlsFree();
    // Who only writes never took the peer's session tickets. Closing over them would reset the connection, and drop what
    // is still on its way.
    char unread[kTlsRecordBytes];
    recv(m_iConnected, unread, sizeof unread, MSG_DONTWAIT);
}

void COsSocketImpl::TlsFree()
{
    const std::lock_guard one(m_tlsLock);
    if (void* const tls = m_pvTls.exchange(nullptr))
        m_tlsLibrary->SSL_free(static_cast<SSL*>(tls));
    m_tlsLibrary.reset();
}

void COsSocketImpl::TlsCleanupStatic()
{
    const std::lock_guard one(s_tlsLock);
    s_tlsLibrary->reset();
}
