#define OS_UNIT "dev_cdevdevice"
// Whether the scanner is there, and what its modules tell by themselves.

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdev.h"
#include "dev/module/dev_cdevdevice.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxml.h"

namespace {

// Guards the online flags of all hosts.
OsSpinWord g_devonlinelock;

// A value of a callback's document; empty when it is missing or longer than any that is known.
struct DevCallbackValue {
    DevCallbackValue(const char* document, const char* start, const char* end)
    {
        if (!COsXml::GetContent(document, start, end, text, sizeof text, true))
            text[0] = 0;
    }
    char text[64] = "";
};

// The host that registered the callback, or null after a complaint.
CDevDevice* DevCallbackHost(const char* document, const char* name, const char* module)
{
    if (!document) {
        OsLogSerious("a_pvArg is null...");
        return nullptr;
    }
    OsLogDebugAt(OS_LOG_ENTRY, "callback>>> %s(%s) %s", name, module, document);
    const DevCallbackValue callback(document, "<callbackname>", "</callbackname>");
    if (strcmp(callback.text, name) != 0) {
        OsLogSerious("Unknown callbackname <%s>...", callback.text);
        return nullptr;
    }
    const DevCallbackValue user(document, "<userargumentptr>", "</userargumentptr>");
    CDevDevice* const host = reinterpret_cast<CDevDevice*>(COsString::StrToFastHexIntPtr(user.text));
    if (!host)
        OsLogSerious("userargumentptr is null...");
    return host;
}

bool DevIsReportedOnline(const char* document)
{
    return strcmp(DevCallbackValue(document, "<deviceonline>", "</deviceonline>").text, "true") == 0;
}

}  // namespace

void CDevDevice::SetDeviceStatus(EDBID_FIRMWARE firmware, int online)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevDevice::SetDeviceStatus(%d)", online);
    if (!m_database)
        return;
    const EDBID_FIRMWARE slot = firmware == DB_ID_FIRMWARE_ENUM_ADF ? DB_ID_FIRMWARE_ENUM_ADF : DB_ID_FIRMWARE_ENUM_FLATBED;
    const bool isscanner = slot == MainSlot();
    CDbDatum* const datum = isscanner ? m_database->FindDirect(DB_BIN_MACHINE, DB_ID_DEVICEONLINE) : nullptr;
    bool changes;
    {
        const OsSpinGuard lock(g_devonlinelock);
        const Connection former = m_connection[slot].exchange(online ? Connection::Online : Connection::Offline);
        changes = (former == Connection::Offline) == (online != 0);
        // Only the value: this may be the module's thread, and the database's rules belong to the session's.
        if (datum)
            datum->SetCurrentLongSimple(online ? DB_ID_DEVICEONLINE_ENUM_TRUE : DB_ID_DEVICEONLINE_ENUM_FALSE);
    }
    if (!online && m_device->ScanNeeds(slot))
        m_device->ScanRequestStop(DEV_STOPACTION_DISCONNECTED);
    if (!changes)
        return;
    // Applications stop at "deviceoffline", so a flatbed accessory goes without a word. Whoever was told "disconnected"
    // waits for "deviceonline".
    if (isscanner)
        MessageProc(DEV_DLG_SCANNING, online ? DEV_MSG_DEVICEONLINE : DEV_MSG_DEVICEOFFLINE, nullptr, 0);
    if (isscanner || (online && GetDeviceStatus() == kDevAllOnline))
        m_device->SetDriverEvent(online ? DEV_EVENT_DEVICEONLINE : DEV_EVENT_DEVICEOFFLINE, nullptr, slot);
}

int CDevDevice::GetDeviceStatus()
{
    return IsGone(MainSlot()) ? kDevNotAllOnline : kDevAllOnline;
}

EOSSTS CDevDevice::CallBackSetDeviceStatusAdf(void* argument)
{
    const char* const document = static_cast<const char*>(argument);
    CDevDevice* const host = DevCallbackHost(document, "connectionchange", "adf");
    if (!host)
        return OS_STS_SUCCESS;
    if (const DevCallbackValue wire(document, "<wire>", "</wire>"); wire.text[0])
        host->m_database->SetWire(DB_ID_FIRMWARE_ENUM_ADF, wire.text);
    host->SetDeviceStatus(DB_ID_FIRMWARE_ENUM_ADF, DevIsReportedOnline(document));
    return OS_STS_SUCCESS;
}

EOSSTS CDevDevice::CallBackSetDeviceStatusFlatbed(void* argument)
{
    const char* const document = static_cast<const char*>(argument);
    if (CDevDevice* const host = DevCallbackHost(document, "connectionchange", "flatbed"))
        host->SetDeviceStatus(DB_ID_FIRMWARE_ENUM_FLATBED, DevIsReportedOnline(document));
    return OS_STS_SUCCESS;
}

EOSSTS CDevDevice::CallBackPnpChange(void* argument)
{
    const char* const document = static_cast<const char*>(argument);
    if (CDevDevice* const host = DevCallbackHost(document, "pnpchange", "adf"))
        host->m_device->PnpChange(document);
    return OS_STS_SUCCESS;
}

EOSSTS CDevDevice::CompleteOpenCallbackAdf(void* host)
{
    return static_cast<EOSSTS>(static_cast<CDevDevice*>(host)->CompleteOpen(true, DB_ID_FIRMWARE_ENUM_ADF));
}

EOSSTS CDevDevice::CompleteOpenCallbackFlatbed(void* host)
{
    return static_cast<EOSSTS>(static_cast<CDevDevice*>(host)->CompleteOpen(true, DB_ID_FIRMWARE_ENUM_FLATBED));
}
