#define OS_UNIT "os_cossocket"
// What can be asked of the network without a connection: names, echoes, the machine's interfaces.

#include <arpa/inet.h>
#include <net/if.h>
#include <netdb.h>
#include <netinet/ip.h>
#include <netinet/ip_icmp.h>
#include <sys/ioctl.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cossocketimpl.h"

namespace {

// In the machine's byte order: only we read what comes back.
struct NetEcho {
    uint8_t type;
    uint8_t code;
    uint16_t checksum;
    uint16_t identifier;
    uint16_t sequence;
    uint32_t tick;
    uint32_t filling[5];
};
static_assert(sizeof(NetEcho) == 32);

std::atomic<uint16_t> s_iCounter = 0;  // the next sequence number of an echo request

std::optional<sockaddr_in> NetLookUp(const char* name)
{
    const OsCancelOff whole;
    const addrinfo wanted = {.ai_family = AF_INET, .ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (!name || getaddrinfo(name, nullptr, &wanted, &found) != 0)
        return std::nullopt;
    sockaddr_in address;
    memcpy(&address, found->ai_addr, sizeof address);
    freeaddrinfo(found);
    return address;
}

std::optional<int> NetIcmpProtocol()
{
    protoent entry;
    protoent* found = nullptr;
    char names[1024];
    if (getprotobyname_r("icmp", &entry, names, sizeof names, &found) != 0 || !found)
        return std::nullopt;
    return found->p_proto;
}

OsDescriptor NetOpenEchoSocket(int protocol)
{
    constexpr int kTimeToLive = 255;
    OsDescriptor raw(socket(AF_INET, SOCK_RAW | SOCK_CLOEXEC | SOCK_NONBLOCK, protocol));
    if (!raw) {
        OsLogError("socket failed...");
    } else if (setsockopt(raw.Get(), IPPROTO_IP, IP_TTL, &kTimeToLive, sizeof kTimeToLive) != 0) {
        OsLogError("setsockopt failed...");
        raw.Reset();
    }
    return raw;
}

NetEcho NetEchoRequest()
{
    NetEcho request = {.type = ICMP_ECHO,
                       .identifier = static_cast<uint16_t>(getpid()),
                       .sequence = s_iCounter++,
                       .tick = static_cast<uint32_t>(OsTimeGetPerformanceTick())};
    std::ranges::fill(request.filling, 0xDEADBEEF);
    request.checksum = COsMem::ChecksumInternet(&request, sizeof request);
    return request;
}

// A raw socket gets every ICMP datagram that reaches the machine, our own requests among them.
bool NetTakeEchoReply(int raw, const std::vector<NetEcho>& requests)
{
    unsigned char datagram[1044];
    const ssize_t size = recv(raw, datagram, sizeof datagram, 0);
    if (size < static_cast<ssize_t>(sizeof(iphdr)))
        return false;
    const ssize_t header = 4 * (datagram[0] & 0x0f);
    if (size < header + ICMP_MINLEN)
        return false;
    NetEcho reply{};
    memcpy(&reply, datagram + header, ICMP_MINLEN);
    return reply.type == ICMP_ECHOREPLY && std::ranges::any_of(requests, [&](const NetEcho& request) {
               return request.identifier == reply.identifier && request.sequence == reply.sequence;
           });
}

bool NetAwaitEchoReply(int raw, const std::vector<NetEcho>& requests, int wait)
{
    const SocketDeadline deadline(std::max(wait, 0));
    for (int left = deadline.Left(); left > 0; left = deadline.Left()) {
        pollfd arrival = {raw, POLLIN, 0};
        if (poll(&arrival, 1, left) > 0 && NetTakeEchoReply(raw, requests))
            return true;
    }
    return false;
}

// Those with an IPv4 address.
std::vector<ifreq> NetInterfaces(int asker)
{
    constexpr size_t kNewcomers = 1024 / sizeof(ifreq);
    ifconf list{};
    if (ioctl(asker, SIOCGIFCONF, &list) != 0)
        return {};
    std::vector<ifreq> interfaces(list.ifc_len / sizeof(ifreq) + kNewcomers);
    list.ifc_len = static_cast<int>(interfaces.size() * sizeof(ifreq));
    list.ifc_req = interfaces.data();
    interfaces.resize(ioctl(asker, SIOCGIFCONF, &list) == 0 ? list.ifc_len / sizeof(ifreq) : 0);
    return interfaces;
}

}  // namespace

EOSSTS COsSocket::GetIPv4(const char* a_szName, char* a_szAddr, size_t a_sizetAddr, const char*)
{
    if (!a_szName || !*a_szName || !a_szAddr || !a_sizetAddr) {
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    const std::optional<sockaddr_in> found = NetLookUp(a_szName);
    memset(a_szAddr, 0, a_sizetAddr);
    return found && inet_ntop(AF_INET, &found->sin_addr, a_szAddr, a_sizetAddr) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

EOSSTS COsSocket::GetDnsName(const char* a_szAddr, char* a_szName, size_t a_sizetName)
{
    constexpr uint16_t kHttpsPort = 443;
    const OsCancelOff whole;
    sockaddr_in address = {.sin_family = AF_INET, .sin_port = htons(kHttpsPort)};
    char service[32];
    if (a_szAddr && inet_aton(a_szAddr, &address.sin_addr) &&
        getnameinfo(reinterpret_cast<sockaddr*>(&address), sizeof address, a_szName, a_sizetName, service, sizeof service,
                    NI_NUMERICSERV) == 0)
        return OS_STS_SUCCESS;
    OsLogError("getnameinfo failed...");
    return OS_STS_FAIL;
}

EOSSTS COsSocket::Ping(const char* a_szHost, int a_iTries, int a_iWait)
{
    const std::optional<int> protocol = NetIcmpProtocol();
    if (!protocol) {
        OsLogSerious("getprotobyname failed...");
        return OS_STS_FAIL;
    }
    const std::optional<sockaddr_in> host = NetLookUp(a_szHost);
    if (!host) {
        OsLogSerious("gethostbyname failed...");
        return OS_STS_FAIL;
    }
    const OsDescriptor raw = NetOpenEchoSocket(*protocol);
    if (!raw)
        return OS_STS_FAIL;

    std::vector<NetEcho> requests;
    for (int attempt = 0; attempt < a_iTries; ++attempt) {
        const NetEcho& request = requests.emplace_back(NetEchoRequest());
        if (sendto(raw.Get(), &request, sizeof request, 0, reinterpret_cast<const sockaddr*>(&*host), sizeof *host) < 0) {
            OsLogError("sendto failed...");
            return OS_STS_FAIL;
        }
        if (NetAwaitEchoReply(raw.Get(), requests, a_iWait))
            return OS_STS_SUCCESS;
    }
    OsLogError("ping failed: <%s>", COsString::StrRedactIpDns(a_szHost));
    return OS_STS_TIMEOUT;
}

bool COsSocket::CheckMacAddressPrefix(const char* a_szPrefix)
{
    const OsDescriptor asker(socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0));
    if (!asker || !a_szPrefix)
        return false;
    for (ifreq& interface : NetInterfaces(asker.Get())) {
        if (ioctl(asker.Get(), SIOCGIFFLAGS, &interface) != 0 || (interface.ifr_flags & IFF_LOOPBACK) ||
            ioctl(asker.Get(), SIOCGIFHWADDR, &interface) != 0)
            continue;
        const auto* const bytes = reinterpret_cast<const unsigned char*>(interface.ifr_hwaddr.sa_data);
        char text[32];
        snprintf(text, sizeof text, "%02x-%02x-%02x-%02x-%02x-%02x\n", bytes[0], bytes[1], bytes[2], bytes[3], bytes[4],
                 bytes[5]);
        if (COsString::StrStartsWith(text, a_szPrefix, /*a_blIgnoreCase=*/true))
            return true;
    }
    return false;
}

bool COsSocket::IsPilvoOstrimNetwork(bool)
{
    return false;
}

EOSSTS COsSocket::FirewallAddApplication(const char*, const char*, const char*, const char*, const char*, bool)
{
    return OS_STS_SUCCESS;
}

void SideLog(int level, const char* sourceFile, int line, const char* format, ...)
{
    constexpr size_t kLongestLine = 1020;
    const int error = errno;
    if (level <= 1 && error == 0)
        return;

    char text[1024];
    const char* const slash = strrchr(sourceFile, '/');
    const int begin = snprintf(text, sizeof text, "%-20.20s %06d %08d ", slash ? slash + 1 : sourceFile, line, error);
    va_list values;
    va_start(values, format);
    vsnprintf(text + begin, sizeof text - begin, format, values);
    va_end(values);
    if (strlen(text) > kLongestLine)
        OsLogError("buffer overflow...");
    else
        strcat(text, "\r\n");

    static std::mutex s_lock;
    const std::lock_guard one(s_lock);
    SocketAppendToLogFile("socketsidelog.txt", text);
    errno = error;
}
