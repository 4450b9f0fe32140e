/*
 * Carries bytes over one socket, plain at first and through TLS once Secure has set m_tls, which
 * the read and write methods test on each call. The owning thread blocks in Wait or in a read;
 * another thread gets it out with Wake, which leaves the connection alone, or with Cut, which ends
 * it.
 */
#include "sim/scanner/connection.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <openssl/x509.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <stdexcept>

TlsContext MakeTlsContext()
{
    constexpr long kValidSeconds = 365 * 24 * 3600;
    const std::unique_ptr<EVP_PKEY, decltype(&EVP_PKEY_free)> key(EVP_EC_gen("P-256"), EVP_PKEY_free);
    const std::unique_ptr<X509, decltype(&X509_free)> certificate(X509_new(), X509_free);
    X509_NAME* const name = X509_get_subject_name(certificate.get());
    X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("scan1"), -1, -1, 0);
    // The issuer is the subject itself, and the key below signs its own certificate.
    X509_set_issuer_name(certificate.get(), name);
    X509_gmtime_adj(X509_getm_notBefore(certificate.get()), 0);
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), kValidSeconds);

    TlsContext context(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
    // The public key has to be in place before the signing, which covers it. The context takes its
    // own references to certificate and key, so the local owners may release theirs.
    if (!X509_set_pubkey(certificate.get(), key.get()) || !X509_sign(certificate.get(), key.get(), EVP_sha256()) ||
        !SSL_CTX_use_certificate(context.get(), certificate.get()) || !SSL_CTX_use_PrivateKey(context.get(), key.get()))
        throw std::runtime_error("can't make a certificate");
    return context;
}

Connection::Connection(OsDescriptor socket) : m_socket(std::move(socket)), m_wake(eventfd(0, EFD_CLOEXEC))
{
    const int on = 1;
    setsockopt(m_socket.Get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
    // A client that the network has lost can't end his lock himself.
    const int seconds = 5;
    // The first probe goes out after 5 idle seconds, and 3 unanswered ones 5 seconds apart end the
    // connection: about 20 seconds in all.
    const int times = 3;
    setsockopt(m_socket.Get(), SOL_SOCKET, SO_KEEPALIVE, &on, sizeof on);
    setsockopt(m_socket.Get(), IPPROTO_TCP, TCP_KEEPIDLE, &seconds, sizeof seconds);
    setsockopt(m_socket.Get(), IPPROTO_TCP, TCP_KEEPINTVL, &seconds, sizeof seconds);
    setsockopt(m_socket.Get(), IPPROTO_TCP, TCP_KEEPCNT, &times, sizeof times);
}

bool Connection::Secure(SSL_CTX* context)
{
    m_tls.reset(SSL_new(context));
    return m_tls && SSL_set_fd(m_tls.get(), m_socket.Get()) && SSL_accept(m_tls.get()) == 1;
}

size_t Connection::ReadSome(void* data, size_t most)
{
    if (m_tls) {
        size_t count = 0;
        return SSL_read_ex(m_tls.get(), data, most, &count) ? count : 0;
    }
    // An error's -1 becomes 0, so callers see it as the end; a call that a signal interrupts is
    // repeated.
    return std::max<ssize_t>(TEMP_FAILURE_RETRY(recv(m_socket.Get(), data, most, 0)), 0);
}

bool Connection::Read(void* data, size_t size)
{
    // Goes on until exactly size bytes are there, as one read may bring fewer. If the end comes
    // first, the buffer holds only a part.
    for (size_t at = 0, count; at < size; at += count)
        if (count = ReadSome(static_cast<char*>(data) + at, size - at); !count)
            return false;
    return true;
}

bool Connection::Write(std::string_view bytes)
{
    for (ssize_t count; !bytes.empty(); bytes.remove_prefix(count)) {
        count = m_tls ? SSL_write(m_tls.get(), bytes.data(), static_cast<int>(bytes.size()))
                      : TEMP_FAILURE_RETRY(send(m_socket.Get(), bytes.data(), bytes.size(), 0));
        if (count <= 0)
            return false;
    }
    return true;
}

bool Connection::Wait()
{
    // TLS may already have taken bytes off the socket; poll wouldn't report those and could wait
    // forever.
    if (m_tls && SSL_has_pending(m_tls.get()))
        return true;
    pollfd watched[] = {{m_socket.Get(), POLLIN}, {m_wake.Get(), POLLIN}};
    TEMP_FAILURE_RETRY(poll(watched, std::size(watched), -1));
    // Reading sets the counter back to 0, so several Wakes count as one and the next poll doesn't
    // return at once.
    if (eventfd_t count; watched[1].revents)
        eventfd_read(m_wake.Get(), &count);
    // The socket wins when both are ready. A hangup or an error sets revents too, and the next
    // read then finds the end.
    return watched[0].revents;
}

void Connection::Wake()
{
    eventfd_write(m_wake.Get(), 1);
}

void Connection::Cut()
{
    // Only shuts down and doesn't close: a blocked read or poll returns, while the descriptor
    // stays valid for the thread that uses it.
    shutdown(m_socket.Get(), SHUT_RDWR);
}
