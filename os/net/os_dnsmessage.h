#pragma once
// Messages of multicast DNS (RFC 1035, RFC 6762): the questions that we ask, the records that come back, and their trace.

#include <cstdint>
#include <ctime>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "os/net/os_cosdnsnics.h"
#include "os/usb/os_usbfind.h"

class COsDnsResolver;

using DnsMessage = std::span<const uint8_t>;
using DnsNameFilter = std::function<bool(const std::string& name)>;

inline constexpr uint16_t kDnsUnicastResponse = 0x8000;  // a bit of a question's class

// A query without questions, and one more question for it.
std::vector<uint8_t> QueryCreate(uint16_t id);
void QueryAdd(std::vector<uint8_t>& query, const std::string& name, uint16_t type, uint16_t dnsclass);

enum class DnsRecordState { Unchanged, New, Expired, Updated };

// Of the type A, AAAA, PTR, SRV or TXT.
struct DnsRecord {
    uint16_t type = 0;
    uint32_t ttl = 0;  // seconds; 0 says goodbye
    std::string name;
    uint8_t address[16] = {};  // A, AAAA
    std::string target;        // PTR, SRV
    uint16_t port = 0;         // SRV
    uint16_t priority = 0;
    uint16_t weight = 0;
    std::vector<std::string> texts;  // TXT: each one "key=value"

    SocketInfo adapter{};  // where it arrived
    time_t time = 0;       // the record manager's
    DnsRecordState state = DnsRecordState::Unchanged;

    bool IsAddress() const;
    std::string AddressText() const;
    // Enters what the record and its adapter say about a scanner.
    void Describe(OsUsbFind& entry) const;
};

// The first 256 records that are addresses, or whose names pass. False for a message that can't be parsed. Nothing in them
// can end a CDATA section.
bool DnsReadRecords(COsDnsResolver& resolver, const SocketDataList& datagram, const DnsNameFilter& passes,
                    std::vector<DnsRecord>& records);

// The name at the cursor, which moves behind it. False when it leaves the message, runs in circles or is too long.
bool ExpandDnsName(std::string& name, DnsMessage message, size_t& cursor);
std::string LookupDnsType(uint16_t type);
std::string LookupDnsClass(uint16_t dnsclass);

// To the standard output: the header, the questions whose names pass, and the records.
void DnsPrintMessage(DnsMessage message, const DnsNameFilter& passes, std::span<const DnsRecord> records);

inline uint16_t DnsWordAt(DnsMessage message, size_t offset)
{
    return static_cast<uint16_t>(message[offset] << 8 | message[offset + 1]);
}
