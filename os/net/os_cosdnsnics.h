#pragma once
// The computer's network adapters, each with the two sockets over which the discovery's own engine speaks multicast DNS.

#include <netinet/in.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <ctime>
#include <memory>
#include <mutex>
#include <span>
#include <vector>

#include "os/core/os_guards.h"
#include "os/usb/os_usbfind.h"

class COsDeviceList;

// One address of an adapter. This platform leaves the texts empty.
struct SocketInfo {
    int32_t family;  // AF_INET or AF_INET6
    uint32_t index;
    EOSUSBWIRE wire;
    sockaddr_in ipv4;
    sockaddr_in6 ipv6;
    char name[256];
    char description[128];
    char friendlyName[128];
    char guid[64];
    OsUsbSsidName ssid;
};

// Bits: how an adapter's peers have answered.
enum EOSUSBCAST : uint32_t {
    OS_USBCAST_MULTICAST = 1,
    OS_USBCAST_UNICAST = 2,
};

// An adapter in use. Its sockets stay open as long as somebody holds it.
struct SocketInfoList {
    SocketInfo info{};
    OsDescriptor receiver;  // at the group's port, a member of the group
    OsDescriptor sender;    // answers to our own questions may come here
    time_t added = 0;
    std::atomic<bool> found = true;  // by the latest scan
    std::atomic<bool> askedUnicast = false;
    std::atomic<uint32_t> cast = 0;
};

// A datagram, and where it came in. One of the classic size needs no memory of its own.
class SocketDataList {
public:
    SocketDataList(const SocketInfo& from, std::span<const uint8_t> bytes);
    std::span<const uint8_t> Bytes() const { return {m_long.empty() ? m_short.data() : m_long.data(), m_size}; }

    SocketInfo adapter;

private:
    size_t m_size;
    std::array<uint8_t, 512> m_short{};
    std::vector<uint8_t> m_long;
};

using OsDnsAdapterCallback = void (*)(void* user, const SocketInfoList* adapter);

// Every thread may use it.
class COsSocketInfoList {
public:
    using Item = std::shared_ptr<SocketInfoList>;

    void Add(Item item);
    std::vector<Item> Items();  // as they are now
    void Remove(const Item& item);
    void ClearAllAdapterFound();                                              // but for those that are new
    bool RemoveAllUnusedAdapters(OsDnsAdapterCallback callback, void* user);  // true when there were some

private:
    std::mutex m_lock;
    std::vector<Item> m_items;
};

enum EOSDNSCANCEL : int32_t {
    OSDNS_CANCEL_NONE = 0,
    OSDNS_CANCEL_EXIT = 1,  // final
    OSDNS_CANCEL_UPDATE = 2,
    OSDNS_CANCEL_SCANSSID = 3,
};

// One thread scans and reads; any thread may write and cancel.
class COsDnsNics {
public:
    explicit COsDnsNics(COsDeviceList* filters);  // the pairing filters, or null; not owned

    // Follows the adapters that came and went; at most once in five seconds in the process. The callback hears of each that
    // went.
    void UpdateList(bool* changed, OsDnsAdapterCallback callback, void* user);
    bool AddAdapter(const SocketInfo& adapter, bool* added);  // true also when it is known, or isn't wanted
    bool Find(const SocketInfo& adapter, SocketInfo* copy);   // by its address; marks it as found
    bool FindSocketInfo(uint32_t index, SocketInfo* copy);
    void Remove(const SocketInfo& adapter);

    // To the group, on every adapter; a query that asks for unicast answers only once on each. OS_STS_OFFLINE when one
    // failed.
    EOSSTS Write(std::span<const uint8_t> message, bool unicast);
    // Waits for datagrams and appends them. False after a Cancel or a failure.
    bool Read(std::vector<SocketDataList>& queue);
    void Cancel(EOSDNSCANCEL reason);
    EOSDNSCANCEL CancelReason() const { return m_cancel; }

    // The choice of adapters, their monitor, and joining a scanner's own Wi-Fi network: this platform has none of them.
    bool NicsGet(char* text, size_t size);
    bool NicsSet(const char* first, const char* second);
    bool NicsRevert(const char* first, const char* second);
    bool NetworkMonitorStart();
    void AutoConnect();

private:
    bool IsScanDue();
    bool Send(const SocketInfoList& adapter, std::span<const uint8_t> message);
    bool Receive(SocketInfoList& adapter, int socket, std::vector<SocketDataList>& queue);

    COsDeviceList* const m_filters;
    COsSocketInfoList m_adapters;
    std::vector<uint32_t> m_wanted;  // indexes of adapters; none: all
    bool m_scanned = false;
    std::vector<uint8_t> m_buffer;
    std::atomic<EOSDNSCANCEL> m_cancel = OSDNS_CANCEL_NONE;
    OsDescriptor m_wake;
};

// The lines of the log that follow each datagram, wanted by a debug bit of their own.
#define OsLogMdns(...)                         \
    do {                                       \
        if (g_poslog && g_poslog->GetIsMdns()) \
            OsLogDebug(__VA_ARGS__);           \
    } while (0)
