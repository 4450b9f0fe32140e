#pragma once
// One TCP connection to the scanner, plain or with TLS.

#include <openssl/ssl.h>

#include <memory>
#include <string_view>

#include "os/core/os_guards.h"

using TlsContext = std::unique_ptr<SSL_CTX, decltype(&SSL_CTX_free)>;

// With a new self-signed certificate.
TlsContext MakeTlsContext();

// Cut and Wake are for any thread, the rest for one. False and 0 mean that the connection has ended.
class Connection {
public:
    explicit Connection(OsDescriptor socket);

    bool Secure(SSL_CTX* context);
    size_t ReadSome(void* data, size_t most);
    bool Read(void* data, size_t size);
    bool Write(std::string_view bytes);
    // True when there is something to read, or the end; false when woken.
    bool Wait();

    void Wake();
    void Cut();

private:
    const OsDescriptor m_socket;
    const OsDescriptor m_wake;
    std::unique_ptr<SSL, decltype(&SSL_free)> m_tls{nullptr, SSL_free};
};
