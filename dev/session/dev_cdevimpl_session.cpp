#define OS_UNIT "dev_cdevimpl"
// The begin of a session: takes the scanner and brings its modules into a session. A device without modules only enters
// itself into pnp.list.

#include <cstdlib>
#include <cstring>
#include <memory>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusb.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxml.h"

// Somebody else has the scanner: nothing is wrong with it, and a later begin may work.
static bool SessionIsTaken(EDEVSTS status)
{
    return status == DEV_STS_BUSY || status == DEV_STS_NOTOWNER;
}

EDEVSTS CDevImpl::SessionBegin(DevMessageProc messageproc, bool, COsThread*)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    m_pod->messageproc = messageproc;
    if (m_pod->devdevice->GetFirmware() == kDevNoModule)
        return RegisterInPnpList();

    ResourceRemainLocked(false);
    if (const EDEVSTS status = TakeScanner())
        return status;

    // The lock is held from here on: those of commands do nothing until the open is complete, or has failed.
    ResourceRemainLocked(true);
    const EDEVSTS status = BeginSessions();
    ResourceRemainLocked(false);
    return status;
}

EDEVSTS CDevImpl::TakeScanner()
{
    int again = DbCfgNumber(DB_CFGTAG_FORCEOPENTIMEOUT);
    for (;;) {
        const EDEVSTS status = ResourceLock(false);
        if (status == DEV_STS_SUCCESS)
            return status;
        if (status != DEV_STS_BUSY) {
            OsLogDebug("ResourceLock failed (probably no device)...%d", status);
            return DEV_STS_FAIL;
        }
        if (again-- <= 0) {
            OsLogDebug("ResourceLock failed (busy)...");
            return status;
        }
    }
}

EDEVSTS CDevImpl::BeginSessions()
{
    CDevDevice* const device = m_pod->devdevice;
    const int loaded = device->GetFirmware();
    EDEVSTS status;
    if (loaded == kDevBothModules) {
        status = BeginBothSessions();
        if (status == DEV_STS_FAIL || SessionIsTaken(status))
            return status;
    } else if (loaded == kDevAdf || loaded == kDevFlatbed) {
        status = device->SessionBegin(m_pod->messageproc, static_cast<EDBID_FIRMWARE>(loaded), CompleteOpenCallback, this);
        if (status != DEV_STS_SUCCESS) {
            OsLogError("Failed to begin session %d...", status);
            return status;
        }
    } else {
        OsLogSerious("You've done one impossible thing today...");
        return DEV_STS_FAIL;
    }

    if (const EDEVSTS ziriv = ZirivSessionBegin())
        return ziriv;
    if (device->GetDeviceStatus() == kDevNotAllOnline) {
        OsLogError("We went offline during the startup...");
        return DEV_STS_SUCCESS;  // the caller finds it out by the device's status
    }
    return status == DEV_STS_SUCCESS ? CompleteOpen(false) : status;
}

// The flatbed first, because the feeder's open waits for it. Without the flatbed the feeder works alone. One that fails or
// has gone drops out.
EDEVSTS CDevImpl::BeginBothSessions()
{
    CDevDevice* const device = m_pod->devdevice;
    const EDEVSTS flatbed =
        HasFlatbed() ? device->SessionBegin(m_pod->messageproc, kDevFlatbed, CompleteOpenCallback, this) : DEV_STS_SUCCESS;
    if (SessionIsTaken(flatbed))
        return flatbed;
    if (flatbed == DEV_STS_FAIL || flatbed == DEV_STS_DISCONNECTED) {
        OsLogError("SessionBegin failed for the flatbed...%d", flatbed);
        DropFlatbed();
    }
    const EDEVSTS status = device->SessionBegin(m_pod->messageproc, kDevAdf, CompleteOpenCallback, this);
    if (status == DEV_STS_FAIL || SessionIsTaken(status)) {
        OsLogError("SessionBegin failed for the adf...%d", status);
        return status;
    }
    if (HasFlatbed() && device->IsGone(kDevFlatbed)) {
        OsLogError("Flatbed was removed while we were opening the adf...");
        DropFlatbed();
    }
    return status;
}

EDEVSTS CDevImpl::ZirivSessionBegin()
{
    const ZirivSlots slots = GetZirivSlots();
    CDevZiriv* const first = slots.adf ? slots.adf : slots.flatbed;
    if (!first)
        return DEV_STS_SUCCESS;
    if (const EDEVSTS status = first->SessionBegin()) {
        OsLogError("Failed to begin session %d...", status);
        return status;
    }
    if (!slots.adf || !slots.flatbed)
        return DEV_STS_SUCCESS;
    if (const EDEVSTS status = slots.flatbed->SessionBegin()) {
        OsLogDebug("Failed to begin session %d...", status);
        DropFlatbed();
    }
    return DEV_STS_SUCCESS;
}

void CDevImpl::SessionBounce()
{
    if (m_pod->devdevice)
        m_pod->devdevice->SessionBounce();
}

// ---- Online state and callbacks of the modules ----

void CDevImpl::NotifyDeviceStatusDeviceOnline(EDBID_FIRMWARE firmware, bool online)
{
    OS_FORWARD(m_pod->devdevice);
    if (firmware != kDevAdf && firmware != kDevFlatbed && firmware != kDevBothModules) {
        OsLogDebug("Skip powersuspend");
        return;
    }
    if (firmware == kDevFlatbed || (firmware == kDevBothModules && HasFlatbed()))
        m_pod->devdevice->NotifyDeviceStatusDeviceOnline(kDevFlatbed, online);
    if (firmware != kDevFlatbed)
        m_pod->devdevice->NotifyDeviceStatusDeviceOnline(kDevAdf, online);
}

void CDevImpl::NotifyDeviceStatusDeviceOnline(bool online)
{
    OS_FORWARD(m_pod->devdevice);
    NotifyDeviceStatusDeviceOnline(static_cast<EDBID_FIRMWARE>(m_pod->devdevice->GetFirmware()), online);
}

EDEVSTS CDevImpl::RegisterCallback(EDBID_FIRMWARE firmware, const char* name, DevCallback callback, void* user)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->RegisterCallback(firmware, name, callback, user);
}

// ---- A flatbed that only registers itself ----

// Whether the scanner's serial number is below the one from which on the device list knows the model.
static bool SessionIsSerialNumberTooLow(const char* deviceconfig, const char* friendlyname, const char* serialnumber)
{
    constexpr char kBegin[] = "<device>";
    constexpr char kEnd[] = "</device>";
    char device[2048];
    char name[256];
    char minimum[256];
    const char* const list = strstr(deviceconfig, "<devdevicelist>");
    const char* const end = list ? strstr(list, "</devdevicelist>") : nullptr;
    for (const char* at = end ? strstr(list, kBegin) : nullptr; at && at < end; at = strstr(at + 1, kBegin)) {
        COsXml::GetContent(at, kBegin, kEnd, device, sizeof device, false);
        COsXml::GetContent(device, "<devicefriendlyname>", "</devicefriendlyname>", name, sizeof name, true);
        if (strcmp(name, friendlyname) != 0)
            continue;
        COsXml::GetContent(device, "<minimumserialnumber>", "</minimumserialnumber>", minimum, sizeof minimum, true);
        if (!minimum[0] || !serialnumber || strtoll(serialnumber, nullptr, 10) >= strtoll(minimum, nullptr, 10))
            continue;
        OsLogError("usbpnp>>> scanner doesn't meet the minimum serial number value...<%s> < <%s>", serialnumber, minimum);
        return true;
    }
    return false;
}

EDEVSTS CDevImpl::RegisterInPnpList()
{
    OsLogDebug("Skip sessionbegin for flatbed (registering with pnp.list)...");
    const char* const model = OsCfgSetting(OS_CFGTAG_MODELDIRECTORY);
    char library[512] = "";
    COsCfg::GetPath(library, sizeof library, OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, "XMODELDIRX", model);
    if (!COsFile::Exists(library)) {
        COsString::SStrReplace(library, sizeof library, "device.", "devicewia.", false);
        if (!COsFile::Exists(library)) {
            OsLogError("OsFileExists failed, continuing anyways without registering in pnp.list...<%s>", library);
            return DEV_STS_SUCCESS;
        }
    }

    COsResource* opened = nullptr;
    const OsPtr<char> config(COsUsb::DeviceConfig(library, false, &opened));
    const std::unique_ptr<COsResource> resource(opened);
    if (!config || !config[0]) {
        OsLogError("OsUsbDeviceConfig failed, continuing anyways without registering in pnp.list...<%s>", library);
        return DEV_STS_SUCCESS;
    }

    CDatabase* const database = m_pod->database;
    const auto text = [database](const char* key, const char* otherwise) {
        return DevConfigText(database, key, DB_CONFIGTARGET_MODEL, otherwise);
    };
    const char* const friendlyname = text("devicefriendlyname", "(unknown)");
    if (SessionIsSerialNumberTooLow(config.get(), friendlyname, text("serialnumber", nullptr)))
        return DEV_STS_SUCCESS;

    OsLogDebug("Register the entry into pnp.list...%p %p", static_cast<void*>(resource.get()),
               static_cast<void*>(m_pod->usb));
    OsDelete(m_pod->usb);  // of an earlier session
    m_pod->usb = OsNew<COsUsb>(resource.get(), text("devicefilename", "(unknown)"), friendlyname,
                               text("serialnumber", "0000000000000000"), false, OS_USBMONITORMODE_NONE);
    OsLogDebug("Register done...%p", static_cast<void*>(m_pod->usb));
    if (m_pod->usb)
        return DEV_STS_SUCCESS;
    OsLogSerious("OsMemNew failed...");
    return DEV_STS_LOWMEMORY;
}
