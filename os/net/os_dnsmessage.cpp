#define OS_UNIT "os_cosdnsmonitor"

#include "os/net/os_dnsmessage.h"

#include <arpa/inet.h>
#include <arpa/nameser.h>
#include <strings.h>

#include <algorithm>
#include <cstring>
#include <sstream>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cosdnsresolver.h"

namespace {

constexpr size_t kDnsMostRecords = 256;
constexpr size_t kDnsMostTexts = 256;
constexpr size_t kDnsNameBytes = 256;

// The keys of a TXT record that are texts of the entry.
struct DnsTextKey {
    const char* key;
    size_t offset;
    size_t size;
    bool digits;  // the list files write it as it is
};
#define DNS_TEXT_KEY(key, member, digits) {key, offsetof(OsUsbFind, member), sizeof(OsUsbFind::member), digits}
// clang-format off
constexpr DnsTextKey kDnsTextKeys[] = {
    DNS_TEXT_KEY("displayname", szDeviceFriendlyName, false),
    DNS_TEXT_KEY("lockportin",  szLockPortIn,         true),
    DNS_TEXT_KEY("eventportin", szEventPortIn,        true),
    DNS_TEXT_KEY("mdl",         szMdl,                false),
    DNS_TEXT_KEY("mfg",         szMfg,                false),
    DNS_TEXT_KEY("sn",          szSerialNumber,       false),
    DNS_TEXT_KEY("sn",          szNetSerialNumber,    false),
};
// clang-format on
#undef DNS_TEXT_KEY

void DnsAppendWord(std::vector<uint8_t>& message, uint16_t word)
{
    message.push_back(static_cast<uint8_t>(word >> 8));
    message.push_back(static_cast<uint8_t>(word));
}

bool DnsIsHarmless(const std::string& text)
{
    return text.find("]]>") == text.npos;
}

template <size_t Size>
void DnsSet(char (&field)[Size], const std::string& text)
{
    COsString::SStrCpy(field, Size, text.c_str());
}

void DnsDescribeText(const std::string& text, OsUsbFind& entry)
{
    const std::string key = text.substr(0, text.find('='));
    const char* const value = text.c_str() + key.size() + 1;
    for (const DnsTextKey& known : kDnsTextKeys)
        if (strcasecmp(key.c_str(), known.key) == 0 && (!known.digits || COsString::IsNum(value)))
            COsString::SStrCpy(reinterpret_cast<char*>(&entry) + known.offset, known.size, value);
    if (strcasecmp(key.c_str(), "vid") == 0)
        entry.lVid = static_cast<int32_t>(COsString::StrToFastHex(value));
    if (strcasecmp(key.c_str(), "pid") == 0)
        entry.lPid = static_cast<int32_t>(COsString::StrToFastHex(value));
}

void DnsDescribeTexts(const std::vector<std::string>& texts, OsUsbFind& entry)
{
    size_t used = 0;
    for (const std::string& text : texts) {
        if (used + text.size() + 1 >= sizeof entry.szText) {
            OsLogError("Data overflow!!!");
            return;
        }
        memcpy(entry.szText + used, text.c_str(), text.size() + 1);
        used += text.size() + 1;
        DnsDescribeText(text, entry);
    }
}

// Strings behind their lengths. A dot or a line feed ends a text, too.
std::vector<std::string> DnsReadTexts(DnsMessage data)
{
    std::vector<std::string> texts;
    while (!data.empty() && data[0] < data.size()) {
        std::string whole(data.begin() + 1, data.begin() + 1 + data[0]);
        data = data.subspan(1 + data[0]);
        std::ranges::replace_if(whole, [](char letter) { return letter == '\n' || letter == '\0'; }, '.');
        std::istringstream pieces(whole);
        for (std::string piece; getline(pieces, piece, '.');)
            if (piece.find('=') != piece.npos && DnsIsHarmless(piece) && texts.size() < kDnsMostTexts)
                texts.push_back(piece);
    }
    return texts;
}

bool DnsReadTarget(COsDnsResolver& resolver, DnsMessage message, DnsMessage data, DnsRecord& record)
{
    char target[kDnsNameBytes];
    if (data.empty() ||
        resolver.NsNameUncompress(message.data(), message.data() + message.size(), data.data(), target, sizeof target) < 0)
        return false;
    record.target = target;
    return DnsIsHarmless(record.target);
}

// False for a record of another type, and for a damaged one.
bool DnsReadData(COsDnsResolver& resolver, DnsMessage message, DnsMessage data, DnsRecord& record)
{
    constexpr size_t kServiceWords = 3 * NS_INT16SZ;
    switch (record.type) {
    case ns_t_a:
    case ns_t_aaaa:
        if (data.size() != (record.type == ns_t_a ? NS_INADDRSZ : NS_IN6ADDRSZ))
            return false;
        std::ranges::copy(data, record.address);
        return true;
    case ns_t_srv:
        if (data.size() < kServiceWords)
            return false;
        record.priority = DnsWordAt(data, 0);
        record.weight = DnsWordAt(data, NS_INT16SZ);
        record.port = DnsWordAt(data, 2 * NS_INT16SZ);
        return DnsReadTarget(resolver, message, data.subspan(kServiceWords), record);
    case ns_t_ptr: return DnsReadTarget(resolver, message, data, record);
    case ns_t_txt: record.texts = DnsReadTexts(data); return true;
    default: return false;
    }
}

}  // namespace

std::vector<uint8_t> QueryCreate(uint16_t id)
{
    std::vector<uint8_t> query;
    DnsAppendWord(query, id);
    query.resize(NS_HFIXEDSZ);
    return query;
}

void QueryAdd(std::vector<uint8_t>& query, const std::string& name, uint16_t type, uint16_t dnsclass)
{
    constexpr size_t kQuestionCount = 5;  // its low byte
    ++query[kQuestionCount];
    std::istringstream labels(name);
    for (std::string label; getline(labels, label, '.');) {
        query.push_back(static_cast<uint8_t>(label.size()));
        query.insert(query.end(), label.begin(), label.end());
    }
    query.push_back(0);
    DnsAppendWord(query, type);
    DnsAppendWord(query, dnsclass);
}

bool DnsRecord::IsAddress() const
{
    return type == ns_t_a || type == ns_t_aaaa;
}

std::string DnsRecord::AddressText() const
{
    char text[INET6_ADDRSTRLEN];
    return inet_ntop(type == ns_t_a ? AF_INET : AF_INET6, address, text, sizeof text);
}

void DnsRecord::Describe(OsUsbFind& entry) const
{
    entry.eosusbwire = adapter.wire;
    entry.u32AdapterIndex = adapter.index;
    DnsSet(entry.szNicSuffix, adapter.name);
    DnsSet(entry.szNicDescription, adapter.description);
    DnsSet(entry.szNicFriendlyName, adapter.friendlyName);
    DnsSet(entry.szNicGuid, adapter.guid);
    entry.osusbssidname = adapter.ssid;
    switch (type) {
    case ns_t_a:
        DnsSet(entry.szHostName, name);
        memcpy(entry.au8Ipv4, address, sizeof entry.au8Ipv4);
        DnsSet(entry.szIpv4, AddressText());
        break;
    case ns_t_aaaa:
        DnsSet(entry.szHostName, name);
        memcpy(entry.au8Ipv6, address, sizeof entry.au8Ipv6);
        DnsSet(entry.szIpv6, AddressText());
        break;
    case ns_t_ptr:
        DnsSet(entry.szServiceName, name);
        DnsSet(entry.szMdnsName, target);
        break;
    case ns_t_txt:
        DnsSet(entry.szMdnsName, name);
        DnsDescribeTexts(texts, entry);
        break;
    case ns_t_srv:
        DnsSet(entry.szMdnsName, name);
        DnsSet(entry.szHostName, target);
        DnsSet(entry.szLockPortOut, std::to_string(port));
        entry.u16Priority = priority;
        entry.u16Weight = weight;
        break;
    }
}

bool DnsReadRecords(COsDnsResolver& resolver, const SocketDataList& datagram, const DnsNameFilter& passes,
                    std::vector<DnsRecord>& records)
{
    records.clear();
    const DnsMessage message = datagram.Bytes();
    ns_msg parsed;
    if (resolver.NsInitParse(message.data(), static_cast<int>(message.size()), &parsed) != 0) {
        OsLogError("usbpnp>>> pfnnsinitparse failed...");
        return false;
    }
    for (const ns_sect section : {ns_s_an, ns_s_ns, ns_s_ar}) {
        for (int index = 0; index < ns_msg_count(parsed, section) && records.size() < kDnsMostRecords; ++index) {
            ns_rr raw;
            if (resolver.NsParserr(&parsed, section, index, &raw) != 0) {
                OsLogError("usbpnp>>> pfnnsparserr failed...");
                return false;
            }
            DnsRecord record = {.type = raw.type, .ttl = raw.ttl, .name = raw.name, .adapter = datagram.adapter};
            if (record.name.size() < kDnsNameBytes && DnsIsHarmless(record.name) &&
                (record.IsAddress() || passes(record.name)) &&
                DnsReadData(resolver, message, {raw.rdata, raw.rdlength}, record))
                records.push_back(std::move(record));
        }
    }
    return true;
}

bool ExpandDnsName(std::string& name, DnsMessage message, size_t& cursor)
{
    constexpr int kMostPointers = 64;
    constexpr uint16_t kOffsetBits = 0x3fff;
    name.clear();
    int pointers = 0;
    for (size_t at = cursor; at < message.size() && name.size() < kDnsNameBytes && pointers <= kMostPointers;) {
        const uint8_t length = message[at];
        const bool points = length >= NS_CMPRSFLGS;
        const size_t next = at + 1 + (points ? 1 : length);
        if (next > message.size())
            return false;
        if (pointers == 0)
            cursor = next;
        if (length == 0)
            return true;
        if (!points)
            name.append(name.empty() ? "" : ".").append(message.begin() + at + 1, message.begin() + next);
        pointers += points;
        at = points ? DnsWordAt(message, at) & kOffsetBits : next;
    }
    return false;
}
