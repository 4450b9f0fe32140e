#define OS_UNIT "os_cosusb"

// The transport isn't built yet: no scanner is found or registered, and the service program isn't asked.

#include "os/core/os_habits.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_cosusbenum.h"

COsUsb::COsUsb(COsResource*, const char*, const char*, const char*, bool, EOSUSBMONITORMODE, const char*, const char*,
               OsUsbMonitorCallback, void*, bool, char*, size_t, bool)
    : m_posusbimpl(nullptr)
{
}

COsUsb::~COsUsb() {}

char* COsUsb::DeviceConfigOnline(const char*, char** a_pszList, const char*, bool, bool)
{
    if (a_pszList)
        *a_pszList = nullptr;
    return nullptr;
}

void COsUsbEnum::CleanStatic() {}

void OsUsbCleanupStatic() {}
