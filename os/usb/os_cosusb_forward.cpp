#define OS_UNIT "os_cosusb"

// What a COsUsb only hands on: to the device lists, to pnp.list and to the event monitor.

#include <cstring>

#include "os/monitor/os_cosmonitor.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr size_t kUsbSessionIdLength = 15;
constexpr size_t kUsbUserNameLength = 255;

// The registration, or else a reader that stays.
COsUsbPnpList* UsbPnpListOf(COsUsbImpl& transport)
{
    COsUsbPnpList*& list = transport.m_pod->m_posusbpnplist;
    if (!list && !(list = OsNew<COsUsbPnpList>(transport.m_posusb)))
        OsLogError("OsMemNew failed...");
    return list;
}

COsMonitor* UsbMonitorOf(const COsUsbImpl* transport)
{
    if (!transport)
        OsLogError("m_posusbimpl is null...");
    return transport ? transport->m_posmonitor : nullptr;
}

bool UsbIsGiven(const void* argument)
{
    if (!argument)
        OsLogError("argument is null...");
    return argument;
}

}  // namespace

// ---- Device lists ----

OsUsbFind* COsUsb::ParseDeviceList(const char* library, const char* text)
{
    return COsDeviceList::ParseDeviceList(library, text);
}

char* COsUsb::CreateDeviceList(COsDeviceList* list, bool pnplist, OsUsbFind* single, char* buffer, int size,
                               OsUsbFind* filter, bool skipstatic, bool resolve, COsDnsResolver* resolver, bool keepipv4,
                               bool processid, bool skipusb)
{
    return COsDeviceList::CreateDeviceList(list, pnplist, single, buffer, std::max(size, 0), filter, skipstatic, resolve,
                                           resolver, keepipv4, processid, skipusb);
}

// ---- pnp.list ----

EOSSTS COsUsb::PnpAdd(const char* a_szEntry)
{
    OS_USB_FORWARD("usb>>> ", OS_STS_BUSY);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    if (COsUsbPnpList* const list = m_posusbimpl->m_pod->m_posusbpnplist)
        return list->Add(a_szEntry);
    OsLogError("PnpAdd called at a bad time...");
    return OS_STS_FAIL;
}

void COsUsb::PnpRemove()
{
    OS_USB_FORWARD("usb>>> ");
    OS_USB_OPERATION();
    if (COsUsbPnpList* const list = m_posusbimpl->m_pod->m_posusbpnplist)
        list->Remove();
    else
        OsLogError("Remove called at a bad time...");
}

EOSSTS COsUsb::PnpGetSerialNumbers(char* a_szSerialNumbers, size_t a_sizetSerialNumbers)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    COsUsbPnpList* const list = UsbPnpListOf(*m_posusbimpl);
    return list ? list->PnpGetSerialNumbers(a_szSerialNumbers, static_cast<unsigned>(a_sizetSerialNumbers)) : OS_STS_BUSY;
}

EOSSTS COsUsb::IsResourceAvailable(const char* a_szDeviceFileName)
{
    OS_USB_FORWARD("usb>>> ", OS_STS_BUSY);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    COsUsbPnpList* const list = UsbPnpListOf(*m_posusbimpl);
    return list ? list->IsResourceAvailable(a_szDeviceFileName) : OS_STS_BUSY;
}

// Changes are told by the monitor's callback; none is kept here.
const char* COsUsb::PnpGetChange()
{
    OS_USB_FORWARD("", "");
    return nullptr;
}

// ---- The event monitor ----

EOSSTS COsUsb::MonitorStart(bool a_blFlag)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    COsUsbImpl& transport = *m_posusbimpl;
    if (!transport.m_posmonitor) {
        OsLogError("m_posmonitor is NULL...");
        return OS_STS_SUCCESS;
    }
    if (!transport.m_posmonitor->MonitorStart(a_blFlag))
        return OS_STS_FAIL;
    std::unique_lock lock(transport.m_mutexUser);
    const OsUsbUser user = transport.m_user;
    lock.unlock();
    if (user.blLoggedIn)
        transport.m_posmonitor->MonitorUserChanged("true", user.szSessionId.c_str(), user.szUserName.c_str());
    return OS_STS_SUCCESS;
}

void COsUsb::MonitorStop()
{
    if (COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl))
        monitor->MonitorStop();
}

void COsUsb::MonitorUserChanged(const char* a_szLoggedIn, const char* a_szSessionId, const char* a_szUserName)
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    if (!monitor)
        return;
    const auto kept = [](const char* text, size_t most) { return std::string(text ? text : "").substr(0, most); };
    std::unique_lock lock(m_posusbimpl->m_mutexUser);
    m_posusbimpl->m_user = {a_szLoggedIn && strcmp(a_szLoggedIn, "true") == 0, kept(a_szSessionId, kUsbSessionIdLength),
                            kept(a_szUserName, kUsbUserNameLength)};
    lock.unlock();
    monitor->MonitorUserChanged(a_szLoggedIn, a_szSessionId, a_szUserName);
}

COsDeviceList* COsUsb::MonitorGetSnapshot(bool a_blFlag1, bool a_blFlag2, EOSUSBWIRE a_eosusbwire)
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    return monitor ? monitor->MonitorGetSnapshot(a_blFlag1, a_blFlag2, a_eosusbwire) : nullptr;
}

void COsUsb::MonitorFreeSnapshot(COsDeviceList** a_pposdevicelist)
{
    OS_USB_FORWARD("");
    if (a_pposdevicelist)
        OsDelete(*a_pposdevicelist);
}

char* COsUsb::MonitorConfigureGet()
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    return monitor ? monitor->FilterGet() : nullptr;
}

EOSSTS COsUsb::MonitorConfigureSet(const char* filter, const char* pairingid, const char* force, char** reply,
                                   const char* imagepath, const char* displaytext)
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    return monitor ? monitor->FilterSet(filter, pairingid, force, reply, imagepath, displaytext) : OS_STS_FAIL;
}

char* COsUsb::MonitorConfigureNicsGet()
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    return monitor ? monitor->NicsGet() : nullptr;
}

bool COsUsb::MonitorConfigureNicsSet(const char* path, const char* text)
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    return monitor && monitor->NicsSet(path, text);
}

bool COsUsb::MonitorConfigureNicsRevert(const char* path, const char* text)
{
    COsMonitor* const monitor = UsbMonitorOf(m_posusbimpl);
    return monitor && monitor->NicsRevert(path, text);
}

OsUsbFind* COsUsb::MonitorLinkGetFirstAndLock(const char* a_szLockName, const char* a_szFile, int a_iLine,
                                              COsDeviceList* a_posdevicelist)
{
    OS_USB_FORWARD("", nullptr);
    return UsbIsGiven(a_posdevicelist) ? a_posdevicelist->LinkGetFirstAndLock(a_szLockName, a_szFile, a_iLine) : nullptr;
}

OsUsbFind* COsUsb::MonitorLinkGetNext(COsDeviceList* a_posdevicelist, OsUsbFind* a_posusbfind)
{
    OS_USB_FORWARD("", nullptr);
    return UsbIsGiven(a_posdevicelist) && UsbIsGiven(a_posusbfind) ? a_posdevicelist->LinkGetNext(a_posusbfind) : nullptr;
}

void COsUsb::MonitorLinkUnlock(COsDeviceList* a_posdevicelist)
{
    OS_USB_FORWARD("");
    if (UsbIsGiven(a_posdevicelist))
        a_posdevicelist->LinkUnlock();
}
