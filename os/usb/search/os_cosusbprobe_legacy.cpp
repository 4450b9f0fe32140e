// Finds scanners by looking at the USB bus directly. Register runs the device list through an XML
// dispatcher, whose callbacks collect one device at a time in m_reading and hand it to AddFilter.
// Probe walks the bus, TakeDevice compares what it meets with those registered models, and the
// matches go into m_online, from which the first model is chosen. Registration has to come first
// if the search is to be limited to certain models.
#define OS_UNIT "os_cosusb"

#include <cstring>

#include "os/core/os_habits.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/search/os_cosusbprobestrategy.h"

namespace {

// The names after "this." are methods of COsUsbProbeLegacy, found by their text. Whoever renames
// such a method has to change it here too.
constexpr char kLegacyTemplate[] =
    "<devicelist>"
    "<device enter='this.EnterDevicelistDevice' exit='this.ExitDevicelistDevice' unknown='this.EnterDevicelistDeviceValue'>"
    "<usb exit='this.ExitDevicelistDeviceUsb' unknown='this.EnterDevicelistDeviceUsbValue'/>"
    "</device>"
    "</devicelist>";

// The vendor of the current model; 0 without one.
int32_t LegacyVendor()
{
    const OsPtr<char> config(COsUsb::DeviceConfig(nullptr, /*whql=*/false));
    // Probe takes 0 to mean that the vendor doesn't matter.
    return config ? OsUsbIdOf(OsUsbElement(config.get(), "vid").c_str()) : 0;
}

}  // namespace

EOSSTS COsUsbProbeLegacy::EnterDevicelistDevice(OsXmlCallback*)
{
    // The value handlers test whether a field is still unset, so anything left over from the
    // device before would keep the new values out.
    m_reading = {};
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbProbeLegacy::ExitDevicelistDevice(OsXmlCallback*)
{
    AddFilter(m_reading);
    return OS_STS_SUCCESS;
}

// Of the two names the first one counts, of all else the last.
EOSSTS COsUsbProbeLegacy::EnterDevicelistDeviceValue(OsXmlCallback* element)
{
    const std::string_view name = element->szTag;
    if (!OsUsbIsKnownKind(name, element->szContent)) {
        OsLogError("unrecognized %s...<%s>", element->szTag, element->szContent);
        return OS_STS_FAIL;
    }
    const bool given =
        (name == "devicefilename" && m_reading.szDeviceFileName[0]) || (name == "mdnsname" && m_reading.szMdnsName[0]);
    if (!given && name != "pnp")
        OsUsbStoreElement(m_reading, OS_USBWIRE_UNDEFINED, name, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbProbeLegacy::EnterDevicelistDeviceUsbValue(OsXmlCallback* element)
{
    const std::string_view name = element->szTag;
    // A field is open as long as it is zero or empty. Of two vid elements the first one stays,
    // unless it was read as zero.
    if ((name == "vid" && !m_reading.lVid) || (name == "pid" && !m_reading.lPid) || (name == "mfg" && !m_reading.szMfg[0]) ||
        (name == "mdl" && !m_reading.szMdl[0]))
        OsUsbStoreElement(m_reading, OS_USBWIRE_USB, name, element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbProbeLegacy::ExitDevicelistDeviceUsb(OsXmlCallback*)
{
    // TakeDevice passes over models whose wire is still zero, so this mark is what lets the record
    // match on the bus.
    m_reading.eosusbwire = OS_USBWIRE_USB;
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbProbeLegacy::Register(const char* devicelist)
{
    COsXml xml;
    if (const EOSSTS status = xml.DispatchAddObject("this", "COsUsbProbeLegacy", this)) {
        OsLogError("DispatchAddObject failed...");
        return status;
    }
    if (const EOSSTS status = xml.DispatchLoad(kLegacyTemplate)) {
        OsLogError("DispatchLoad failed...<%s>", kLegacyTemplate);
        return status;
    }
    const EOSSTS status = xml.DocumentLoadAndDispatch(devicelist ? devicelist : "", nullptr);
    if (status != OS_STS_SUCCESS)
        OsLogError("DispatchLoadAndDispatch failed...<%s>", devicelist ? devicelist : "");
    return status;
}

// Once for each model that it matches. While none is registered, every device is taken for a scanner.
void COsUsbProbeLegacy::TakeDevice(OsUsbBusDevice& device)
{
    // The record is passed by value, so that marking it and adding the bus details leaves the
    // registered model as it was.
    const auto take = [&](OsUsbInfo record) {
        MarkFound(record);
        AddBusDevice(record, device);
    };
    if (!m_filter.Size()) {
        OsLogAt(OS_LOG_DEVICEIO, "usbpnp>>>    u32Filter...........%d of %d (%d)", 1, 1, 0);
        take({{.eosusbwire = OS_USBWIRE_USB,
               .szGroup = "models",
               .lVid = device.vid,
               .lPid = device.pid,
               .szDeviceType = "adf"}});
    }
    size_t pass = 0;
    for (const OsUsbInfo& model : m_filter) {
        OsLogAt(OS_LOG_DEVICEIO, "usbpnp>>>    u32Filter...........%zu of %zu (%zu)", ++pass, m_filter.Size(),
                m_filter.Size());
        if (model.eosusbwire && Matches(model, device))
            take(model);
    }
}

EOSSTS COsUsbProbeLegacy::Probe()
{
    OsLogDebug("usbpnp>>> probe enter...");
    if (IsSimulation())
        return ProbeSimulation(/*usbonly=*/true);

    m_online.Clear();
    const int32_t vendor = LegacyVendor();
    const EOSSTS listed = WalkBus([&](OsUsbBusDevice& device) {
        if (!vendor || device.vid == vendor)
            TakeDevice(device);
    });
    // After a failed walk nothing is chosen, even if some devices were added before the failure,
    // and the caller gets the status of the walk. OS_STS_ENDOFLIST stands for a complete walk
    // without a usable model.
    if (listed == OS_STS_SUCCESS && ChooseFirstModel())
        return OS_STS_SUCCESS;
    LogOutOfRange();
    OsLogDebug("usbpnp>>> probe exit...");
    return listed == OS_STS_SUCCESS ? OS_STS_ENDOFLIST : listed;
}
