// Answers for what the device lists call and isn't built yet. Who builds one of them deletes it here.

#include <arpa/inet.h>

#include <cstdio>

#include "os/net/os_cosdnsresolver.h"
#include "os/usb/os_cosusb.h"

[[gnu::weak]] EOSSTS COsDnsResolver::QueryA(const char* name, char* address, size_t size)
{
    return DnsLookup(name, address, size);
}

[[gnu::weak]] EOSSTS COsDnsResolver::DnsLookup(const char* name, char* address, size_t size)
{
    const bool dotted = IsDottedAddress(name);
    snprintf(address, size, "%s", dotted ? name : "");
    return dotted ? OS_STS_SUCCESS : OS_STS_FAIL;
}

[[gnu::weak]] bool COsDnsResolver::IsDottedAddress(const char* text)
{
    in_addr address;
    return inet_pton(AF_INET, text, &address) == 1;
}

[[gnu::weak]] EOSSTS COsUsb::GetDnsName(const char*, EOSUSBWIRE, const char*, char*, size_t, EOSSOCKETTLS)
{
    return OS_STS_FAIL;
}

[[gnu::weak]] bool COsUsb::SsidNameSetFromName(OsUsbSsidName*, const char*)
{
    return false;
}

[[gnu::weak]] bool COsUsb::SsidNameSetFromHex(OsUsbSsidName*, const char*)
{
    return false;
}

[[gnu::weak]] const char* COsUsb::SimulateSerialNumber(bool, bool)
{
    return "";
}

[[gnu::weak]] bool UseNewPnpList(const char*)
{
    return true;
}
