#define OS_UNIT "os_cosdnsmonitor"
// Messages of multicast DNS as text, for whoever watches the discovery on a console.

#include <arpa/nameser.h>

#include <cstdio>

#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/net/os_dnsmessage.h"

namespace {

struct DnsWord {
    uint16_t value;
    const char* text;
};

// clang-format off
constexpr DnsWord kDnsTypes[] = {
    {1, "A"},        {2, "NS"},      {3, "MD"},       {4, "MF"},      {5, "CNAME"},     {6, "SOA"},       {7, "MB"},
    {8, "MG"},       {9, "MR"},      {10, "NULL"},    {11, "WKS"},    {12, "PTR"},      {13, "HINFO"},    {14, "MINFO"},
    {15, "MX"},      {16, "TXT"},    {17, "RP"},      {18, "AFSDB"},  {19, "X25"},      {20, "ISDN"},     {21, "RT"},
    {22, "NSAP"},    {23, "NSAPPTR"}, {24, "SIG"},    {25, "KEY"},    {26, "PX"},       {27, "GPOS"},     {28, "AAAA"},
    {29, "LOC"},     {30, "NXT"},    {31, "EID"},     {32, "NIMLOC"}, {33, "SRV"},      {34, "ATMA"},     {35, "NAPTR"},
    {36, "KX"},      {37, "CERT"},   {38, "A6"},      {39, "DNAME"},  {40, "SINK"},     {41, "OPT"},      {43, "DS"},
    {46, "RRSIG"},   {47, "NSEC"},   {48, "DNSKEY"},  {49, "DHCID"},  {100, "UINFO"},   {101, "UID"},     {102, "GID"},
    {103, "UNSPEC"}, {248, "ADDRS"}, {249, "TKEY"},   {250, "TSIG"},  {251, "IXFR"},    {252, "AXFR"},    {253, "MAILB"},
    {254, "MAILA"},  {255, "ALL"},   {0xFF01, "WINS"}, {0xFF02, "WINSR"},
};
constexpr DnsWord kDnsClasses[] = {{1, "INTERNET"}, {2, "CSNET"}, {3, "CHAOS"}, {4, "HESIOD"}, {254, "NONE"}, {255, "ALL"}};
// clang-format on

std::string DnsHexadecimal(uint16_t value)
{
    char text[16];
    snprintf(text, sizeof text, "0x%x", value);
    return text;
}

void DnsPrintHeader(DnsMessage message)
{
    OsTimeRecord now{};
    if (COsTime::GetLocalTime(&now) != OS_STS_SUCCESS)
        OsLogError("usbpnp>>> localtime failed...");
    const unsigned flags = DnsWordAt(message, 2);
    printf("%02d:%02d:%02d id=0x%04x rd=%u tc=%u aa=%u op=%u qr=%u rcode=%u ra=%u qd=%u an=%u ns=%u ar=%u\t\n", now.hour,
           now.minute, now.second, DnsWordAt(message, 0), flags >> 8 & 1, flags >> 9 & 1, flags >> 10 & 1, flags >> 11 & 15,
           flags >> 15, flags & 15, flags >> 7 & 1, DnsWordAt(message, 4), DnsWordAt(message, 6), DnsWordAt(message, 8),
           DnsWordAt(message, 10));
}

void DnsPrintQuestions(DnsMessage message, const DnsNameFilter& passes)
{
    size_t cursor = NS_HFIXEDSZ;
    std::string name;
    for (int left = DnsWordAt(message, 4);
         left > 0 && ExpandDnsName(name, message, cursor) && cursor + NS_QFIXEDSZ <= message.size();
         --left, cursor += NS_QFIXEDSZ)
        if (passes(name))
            printf("  Q: name=%s type=%s class=%s\r\n", name.c_str(), LookupDnsType(DnsWordAt(message, cursor)).c_str(),
                   LookupDnsClass(DnsWordAt(message, cursor + NS_INT16SZ)).c_str());
}

void DnsPrintRecord(const DnsRecord& record)
{
    printf("  %s: name=%s ttl=%u ", LookupDnsType(record.type).c_str(), record.name.c_str(), record.ttl);
    switch (record.type) {
    case ns_t_a: printf("ipv4=%s", record.AddressText().c_str()); break;
    case ns_t_aaaa: printf("ipv6=%s", record.AddressText().c_str()); break;
    case ns_t_ptr: printf("host=%s", record.target.c_str()); break;
    case ns_t_srv:
        printf("target=%s port=%u priority=%u weight=%u", record.target.c_str(), record.port, record.priority,
               record.weight);
        break;
    }
    for (const std::string& text : record.texts)
        printf("%s ", text.c_str());
    printf("\r\n");
}

}  // namespace

std::string LookupDnsType(uint16_t type)
{
    for (const DnsWord& word : kDnsTypes)
        if (word.value == type)
            return word.text;
    return DnsHexadecimal(type);
}

std::string LookupDnsClass(uint16_t dnsclass)
{
    for (const DnsWord& word : kDnsClasses)
        if (word.value == (dnsclass & ~kDnsUnicastResponse))
            return word.text + std::string(dnsclass & kDnsUnicastResponse ? "/QU" : "/QM");
    return DnsHexadecimal(dnsclass);
}

void DnsPrintMessage(DnsMessage message, const DnsNameFilter& passes, std::span<const DnsRecord> records)
{
    if (message.size() < NS_HFIXEDSZ)
        return;
    DnsPrintHeader(message);
    DnsPrintQuestions(message, passes);
    for (const DnsRecord& record : records)
        DnsPrintRecord(record);
    fflush(stdout);
}
