#define OS_UNIT "os_cosdnsnics"

#include "os/net/os_cosdnsnics.h"

#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <poll.h>
#include <strings.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <sstream>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_dnsmessage.h"

namespace {

constexpr uint16_t kNicsPort = 5353;
constexpr time_t kNicsScanSeconds = 5;
constexpr size_t kNicsMostWanted = 64;
constexpr size_t kNicsDatagramBytes = 65536;
constexpr int kNicsOn = 1;
constexpr int kNicsOff = 0;

std::atomic<time_t> s_nicsLastScan = 0;

// The multicast-DNS group of an adapter's family, or any address; at the group's port.
struct NicsAddress {
    NicsAddress(const SocketInfo& adapter, bool group) : isV4(adapter.family == AF_INET)
    {
        inet_pton(AF_INET, group ? "224.0.0.251" : "0.0.0.0", &ipv4.sin_addr);
        inet_pton(AF_INET6, group ? "ff02::fb" : "::", &ipv6.sin6_addr);
    }
    const sockaddr* Get() const
    {
        return isV4 ? reinterpret_cast<const sockaddr*>(&ipv4) : reinterpret_cast<const sockaddr*>(&ipv6);
    }
    socklen_t Size() const { return isV4 ? sizeof ipv4 : sizeof ipv6; }

    bool isV4;
    sockaddr_in ipv4 = {.sin_family = AF_INET, .sin_port = htons(kNicsPort)};
    sockaddr_in6 ipv6 = {.sin6_family = AF_INET6, .sin6_port = htons(kNicsPort)};
};

// Sets up a socket of an adapter; each step logs its own failure.
class NicsSocket {
public:
    NicsSocket(const SocketInfo& adapter, OsDescriptor& socket)
        : m_adapter(adapter), m_socket(socket), m_isV4(adapter.family == AF_INET)
    {
    }

    bool OpenReceiver()
    {
        if (!Open(m_isV4 ? "socket" : "setsockopt(socket)") ||
            !Check(Set(SOL_SOCKET, SO_REUSEADDR, kNicsOn), "setsockopt(SO_REUSEADDR)"))
            return false;
        Set(SOL_SOCKET, SO_REUSEPORT, kNicsOn);
        // Else it would hear the group on the other adapters too.
        m_isV4 ? Set(IPPROTO_IP, IP_MULTICAST_ALL, kNicsOff) : Set(IPPROTO_IPV6, IPV6_MULTICAST_ALL, kNicsOff);
        const NicsAddress any(m_adapter, /*group=*/false);
        return SetReach() && Check(bind(m_socket.Get(), any.Get(), any.Size()) == 0, m_isV4 ? "setsockopt(bind)" : "bind") &&
               SetMember(true);
    }

    bool OpenSender()
    {
        return Open("socket") && SetReach() &&
               (m_isV4 ? Check(Set(IPPROTO_IP, IP_MULTICAST_IF, m_adapter.ipv4.sin_addr), "setsockopt(IP_MULTICAST_IF)")
                       : Check(Set(IPPROTO_IPV6, IPV6_MULTICAST_IF, m_adapter.index), "setsockopt(IPV6_MULTICAST_IF)"));
    }

    bool SetMember(bool joins)
    {
        const NicsAddress group(m_adapter, /*group=*/true);
        if (!m_isV4)
            return Check(Set(IPPROTO_IPV6, joins ? IPV6_ADD_MEMBERSHIP : IPV6_DROP_MEMBERSHIP,
                             ipv6_mreq{group.ipv6.sin6_addr, m_adapter.index}),
                         joins ? "setsockopt(IPV6_ADD_MEMBERSHIP)" : "setsockopt(IPV6_DROP_MEMBERSHIP)");
        if (Set(IPPROTO_IP, joins ? IP_ADD_MEMBERSHIP : IP_DROP_MEMBERSHIP,
                ip_mreq{group.ipv4.sin_addr, m_adapter.ipv4.sin_addr}))
            return true;
        OsLogMdns("usbpnp>>> setsockopt(%s) failed: %u %s", joins ? "IP_ADD_MEMBERSHIP" : "IP_DROP_MEMBERSHIP",
                  m_adapter.index, m_adapter.description);
        return false;
    }

private:
    bool Check(bool done, const char* step) const
    {
        if (!done)
            OsLogError("usbpnp>>> %s failed: %u %s", step, m_adapter.index, m_adapter.description);
        return done;
    }

    template <class Value>
    bool Set(int level, int option, const Value& value)
    {
        return setsockopt(m_socket.Get(), level, option, &value, sizeof value) == 0;
    }

    bool Open(const char* step)
    {
        m_socket.Reset(socket(m_adapter.family, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        return Check(static_cast<bool>(m_socket), step);
    }

    // How far its datagrams go, and that this computer hears them too.
    bool SetReach()
    {
        const int hops = OsCfgNumber(OS_CFGTAG_FORCEMONITORSERVICEHOPS);
        if (m_isV4)
            return Check(Set(IPPROTO_IP, IP_MULTICAST_TTL, hops), "setsockopt(IP_MULTICAST_TTL)") &&
                   Check(Set(IPPROTO_IP, IP_MULTICAST_LOOP, kNicsOn), "setsockopt(IP_MULTICAST_LOOP)");
        return Check(Set(IPPROTO_IPV6, IPV6_MULTICAST_HOPS, hops), "setsockopt(IPV6_MULTICAST_HOPS)") &&
               Check(Set(IPPROTO_IPV6, IPV6_MULTICAST_LOOP, kNicsOn), "setsockopt(IPV6_MULTICAST_LOOP)");
    }

    const SocketInfo& m_adapter;
    OsDescriptor& m_socket;
    const bool m_isV4;
};

std::string NicsAddressText(const SocketInfo& adapter)
{
    char text[INET6_ADDRSTRLEN] = "";
    if (adapter.family == AF_INET)
        inet_ntop(AF_INET, &adapter.ipv4.sin_addr, text, sizeof text);
    else
        inet_ntop(AF_INET6, &adapter.ipv6.sin6_addr, text, sizeof text);
    return text;
}

// The IPv4 addresses of the computer.
bool NicsScan(std::vector<SocketInfo>& adapters)
{
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0)
        return false;
    for (const ifaddrs* one = first; one; one = one->ifa_next)
        if (one->ifa_addr && one->ifa_addr->sa_family == AF_INET)
            adapters.push_back({.family = AF_INET,
                                .index = if_nametoindex(one->ifa_name),
                                .wire = strncasecmp(one->ifa_name, "en", 2) == 0 ? OS_USBWIRE_ETHER : OS_USBWIRE_WIFI,
                                .ipv4 = *reinterpret_cast<const sockaddr_in*>(one->ifa_addr)});
    freeifaddrs(first);
    return true;
}

// By the class of its first question.
EOSUSBCAST NicsCastOf(DnsMessage message)
{
    constexpr size_t kFollowing = 6;
    std::string name;
    size_t cursor = NS_HFIXEDSZ;
    const bool unicast = ExpandDnsName(name, message, cursor) && cursor - 1 + kFollowing <= message.size() &&
                         (DnsWordAt(message, cursor + NS_INT16SZ) & kDnsUnicastResponse);
    return unicast ? OS_USBCAST_UNICAST : OS_USBCAST_MULTICAST;
}

}  // namespace

SocketDataList::SocketDataList(const SocketInfo& from, std::span<const uint8_t> bytes) : adapter(from), m_size(bytes.size())
{
    if (m_size <= m_short.size())
        std::ranges::copy(bytes, m_short.begin());
    else
        m_long.assign(bytes.begin(), bytes.end());
}

// ---- The list ----

void COsSocketInfoList::Add(Item item)
{
    item->added = COsTime::GetTimeStamp();
    const std::lock_guard whole(m_lock);
    m_items.push_back(std::move(item));
}

std::vector<COsSocketInfoList::Item> COsSocketInfoList::Items()
{
    const std::lock_guard whole(m_lock);
    return m_items;
}

void COsSocketInfoList::Remove(const Item& item)
{
    const SocketInfo& adapter = item->info;
    OsLogDebug("usbpnp>>> mdns remove nic index=%u desc=%s %s=%s port=5353", adapter.index, adapter.description,
               adapter.family == AF_INET ? "ipv4" : "ipv6", COsString::StrRedactIpDns(NicsAddressText(adapter).c_str()));
    NicsSocket(adapter, item->receiver).SetMember(false);
    const std::lock_guard whole(m_lock);
    std::erase(m_items, item);
}

void COsSocketInfoList::ClearAllAdapterFound()
{
    for (const Item& item : Items())
        if (COsTime::GetTimeStamp() - item->added >= kNicsScanSeconds)
            item->found = false;
}

bool COsSocketInfoList::RemoveAllUnusedAdapters(OsDnsAdapterCallback callback, void* user)
{
    bool removed = false;
    for (const Item& item : Items()) {
        if (item->found)
            continue;
        if (callback)
            callback(user, item.get());
        Remove(item);
        removed = true;
    }
    return removed;
}

// ---- Adapters ----

COsDnsNics::COsDnsNics(COsDeviceList* filters) : m_filters(filters), m_wake(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK))
{
    std::istringstream indexes(OsCfgSetting(OS_CFGTAG_FORCENETADAPTERINDEX));
    for (std::string text; getline(indexes, text, ',') && m_wanted.size() < kNicsMostWanted;)
        if (const int index = atoi(text.c_str()))
            m_wanted.push_back(index);
}

// A new list can't wait: without sockets nothing would ever wake it.
bool COsDnsNics::IsScanDue()
{
    const time_t now = COsTime::GetTimeStamp();
    if (std::exchange(m_scanned, true) && now - s_nicsLastScan < kNicsScanSeconds)
        return false;
    s_nicsLastScan = now;
    return true;
}

void COsDnsNics::UpdateList(bool* changed, OsDnsAdapterCallback callback, void* user)
{
    const auto exits = [this] {
        if (m_cancel == OSDNS_CANCEL_EXIT)
            OsLogDebug("COsDnsNics::UpdateList: exit detected...");
        return m_cancel == OSDNS_CANCEL_EXIT;
    };
    bool ignored;
    bool& change = changed ? *changed : ignored;
    change = false;
    if (exits() || !IsScanDue())
        return;
    m_adapters.ClearAllAdapterFound();
    std::vector<SocketInfo> present;
    if (!NicsScan(present)) {
        OsLogError("usbpnp>>> getifaddrs failed...");
        return;
    }
    for (const SocketInfo& adapter : present)
        if (bool added = false; AddAdapter(adapter, &added) && added)
            change = true;
    if (!exits() && m_adapters.RemoveAllUnusedAdapters(callback, user))
        change = true;
}

bool COsDnsNics::AddAdapter(const SocketInfo& adapter, bool* added)
{
    *added = false;
    if (Find(adapter, nullptr))
        return true;
    if (!m_wanted.empty() && !std::ranges::count(m_wanted, adapter.index)) {
        OsLogDebug("usbpnp>>> ForceAdapterIndex skipping...%d", static_cast<int>(adapter.index));
        return true;
    }
    if (adapter.family != AF_INET && adapter.family != AF_INET6) {
        OsLogError("usbpnp>>> unrecognized family: %u %s", adapter.index, adapter.description);
        return false;
    }
    const auto item = std::make_shared<SocketInfoList>();
    item->info = adapter;
    if (!NicsSocket(adapter, item->receiver).OpenReceiver() || !NicsSocket(adapter, item->sender).OpenSender())
        return false;
    m_adapters.Add(item);
    *added = true;
    return true;
}

bool COsDnsNics::Find(const SocketInfo& adapter, SocketInfo* copy)
{
    for (const COsSocketInfoList::Item& item : m_adapters.Items()) {
        if (item->info.family != adapter.family || NicsAddressText(item->info) != NicsAddressText(adapter))
            continue;
        item->found = true;
        if (copy)
            *copy = item->info;
        return true;
    }
    return false;
}

bool COsDnsNics::FindSocketInfo(uint32_t index, SocketInfo* copy)
{
    for (const COsSocketInfoList::Item& item : m_adapters.Items()) {
        if (item->info.index == index) {
            *copy = item->info;
            return true;
        }
    }
    return false;
}

void COsDnsNics::Remove(const SocketInfo& adapter)
{
    for (const COsSocketInfoList::Item& item : m_adapters.Items())
        if (item->info.index == adapter.index)
            return m_adapters.Remove(item);
}

// ---- Datagrams ----

EOSSTS COsDnsNics::Write(std::span<const uint8_t> message, bool unicast)
{
    EOSSTS result = OS_STS_SUCCESS;
    for (const COsSocketInfoList::Item& item : m_adapters.Items()) {
        const SocketInfo& adapter = item->info;
        OsLogMdns("usbpnp>>> mdns QUERY.........%s (index=%d uniflag=%d)", unicast ? "unicast" : "multicast",
                  static_cast<int>(adapter.index), item->askedUnicast.load());
        if ((unicast && item->askedUnicast.exchange(true)) || Send(*item, message))
            continue;
        OsLogError("usbpnp>>> sendto failed...<%s> <%s> <%s>", adapter.friendlyName, adapter.guid, adapter.ssid.szName);
        result = OS_STS_OFFLINE;
    }
    return result;
}

bool COsDnsNics::Send(const SocketInfoList& adapter, std::span<const uint8_t> message)
{
    const NicsAddress group(adapter.info, /*group=*/true);
    for (int retries = OsCfgNumber(OS_CFGTAG_FORCENETSENDTORETRIES);; --retries) {
        if (sendto(adapter.sender.Get(), message.data(), message.size(), 0, group.Get(), group.Size()) >= 0)
            return true;
        if (retries <= 0 || m_cancel == OSDNS_CANCEL_EXIT)
            return false;
        COsTime::Sleep(OsCfgNumber(OS_CFGTAG_FORCENETSENDTORETRYDELAY), OS_UNIT, __LINE__);
    }
}

bool COsDnsNics::Read(std::vector<SocketDataList>& queue)
{
    const std::vector<COsSocketInfoList::Item> items = m_adapters.Items();
    std::vector<pollfd> waits;
    for (const COsSocketInfoList::Item& item : items)
        waits.insert(waits.end(), {{item->receiver.Get(), POLLIN, 0}, {item->sender.Get(), POLLIN, 0}});
    waits.push_back({m_wake.Get(), POLLIN, 0});

    const size_t before = queue.size();
    while (queue.size() == before) {
        if (eventfd_t cancels; eventfd_read(m_wake.Get(), &cancels) == 0 || m_cancel == OSDNS_CANCEL_EXIT)
            return false;
        if (poll(waits.data(), waits.size(), -1) < 0 && errno != EINTR) {
            OsLogError("usbpnp>>> select failed...");
            return false;
        }
        for (size_t index = 0; index < 2 * items.size(); ++index)
            if (waits[index].revents && !Receive(*items[index / 2], waits[index].fd, queue))
                return queue.size() > before;
    }
    return true;
}

bool COsDnsNics::Receive(SocketInfoList& adapter, int socket, std::vector<SocketDataList>& queue)
{
    m_buffer.resize(kNicsDatagramBytes);
    const ssize_t size = recv(socket, m_buffer.data(), m_buffer.size(), 0);
    if (size < 0 && errno == EAGAIN)
        return true;
    if (size < 0) {
        OsLogError("usbpnp>>> recvfrom failed...");
        return false;
    }
    const DnsMessage message(m_buffer.data(), size);
    if (adapter.cast != (OS_USBCAST_MULTICAST | OS_USBCAST_UNICAST)) {
        const EOSUSBCAST cast = NicsCastOf(message);
        OsLogMdns("usbpnp>>> mdns QUERY REPLY...%s (%d)", cast == OS_USBCAST_UNICAST ? "unicast" : "multicast",
                  static_cast<int>(adapter.info.index));
        adapter.cast |= cast;
    }
    queue.emplace_back(adapter.info, message);
    return true;
}

void COsDnsNics::Cancel(EOSDNSCANCEL reason)
{
    for (EOSDNSCANCEL former = m_cancel; former != OSDNS_CANCEL_EXIT && !m_cancel.compare_exchange_weak(former, reason);) {
    }
    eventfd_write(m_wake.Get(), 1);
}

// ---- What this platform lacks ----

bool COsDnsNics::NicsGet(char*, size_t)
{
    return false;
}

bool COsDnsNics::NicsSet(const char* first, const char* second)
{
    OsLogDebug("usbpnp>>> COsDnsNics::NicsSet: enter <%s> <%s>", first ? first : "", second ? second : "");
    return false;
}

bool COsDnsNics::NicsRevert(const char* first, const char* second)
{
    OsLogDebug("usbpnp>>> COsDnsNics::NicsRevert: enter <%s> <%s>", first ? first : "", second ? second : "");
    return false;
}

bool COsDnsNics::NetworkMonitorStart()
{
    return true;
}

// There are no Wi-Fi profiles that a filter could match.
void COsDnsNics::AutoConnect()
{
    if (!OsCfgNumber(OS_CFGTAG_FORCENETAUTOCONNECT))
        OsLogDebug("usbpnp>>> autoconnect is disabled...");
    else if (!m_filters)
        OsLogDebug("usbpnp>>> autoconnect finds no filters...");
}
