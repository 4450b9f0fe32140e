// Answers for what the device lists call and isn't built yet. Who builds one of them deletes it here.

#include "os/usb/os_cosusb.h"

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
