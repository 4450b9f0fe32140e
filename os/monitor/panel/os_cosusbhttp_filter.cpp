#define OS_UNIT "os_cosusbhttp"
// What enters a model's filter without a pairing: its USB devices, and the network side of a scanner that is attached by
// USB. The service reloads at every write of a filter, so nothing is written that only looks different.

#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb_velmond.h"

namespace {

constexpr int kPrimeLockMs = 5000;
constexpr int kPrimeUpdateLockMs = 10000;

constexpr char kPrimeInterfaceOpen[] =
    "<task bytes='00000000000000000316' id='00000000000000000001' reply='00000000000000000000'>\n\t<interfaceopen>\n"
    "\t\t<callername>setup</callername>\n\t\t<logging>on</logging>\n\t\t<logginglevel>1</logginglevel>\n"
    "\t</interfaceopen>\n</task>";

const char* PrimeShown(const std::string& text)
{
    return COsString::StrRedactFilterFile(text.c_str());
}

std::string PrimeDevices(std::string_view list, bool usb)
{
    std::string devices;
    for (const std::string_view device : OsUsbElements(list, "device"))
        if (OsUsbHasSection(device, OS_USBWIRE_USB) == usb)
            devices.append("\r\n\t").append(device);
    return devices;
}

std::string PrimeCleaned(std::string text, bool prettify)
{
    text.resize(std::max(text.size() + 1, prettify ? COsDeviceList::kTextSize : 0));
    FilterPnpListTagCleanup(text.data(), text.size(), prettify);
    return text.c_str();
}

// What a filter says, without the ways of writing it.
std::string PrimeEssence(std::string text)
{
    text = OsCfgLower(OsCfgReplaceAll(OsCfgReplaceAll(std::move(text), "<![CDATA[", ""), "]]>", ""));
    std::erase_if(text, [](char c) { return strchr(" \t\r\n", c); });
    return OsCfgReplaceAll(OsCfgReplaceAll(std::move(text), "<vid>0x0", "<vid>0x"), "<pid>0x0", "<pid>0x");
}

std::string PrimeNetworkEssence(const std::string& filter)
{
    return PrimeEssence(PrimeCleaned(PrimeDevices(filter, /*usb=*/false), /*prettify=*/false));
}

std::string PrimeUsbDevices(const std::string& config)
{
    return "<devicelist>" + PrimeDevices(OsUsbElement(config, "devicelist"), /*usb=*/true);
}

bool PrimeFilter(const char* filterpath, const char* deviceconfig)
{
    const std::string config = deviceconfig && *deviceconfig ? deviceconfig : OsMonitorDeviceConfig(nullptr);
    if (config.empty()) {
        OsLogError("DeviceConfig failed...");
        return false;
    }
    OsLogDebug("COsUsbHttp::PrimeFilterFile: filternew...<%s>", PrimeUsbDevices(config).c_str());

    const bool given = filterpath && *filterpath;
    const std::string path = given ? filterpath : OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_FILTER);
    OsLogDebug("COsUsbHttp::PrimeFilterFile: path %s...<%s>", given ? "arg" : "get", path.c_str());
    std::string former;
    if (OsUsbReadList(path, kPrimeLockMs, former) == OS_STS_BUSY) {  // it may hold a pairing
        OsLogError("another program keeps the filter locked...<%s>", path.c_str());
        return false;
    }
    OsLogDebug("COsUsbHttp::PrimeFilterFile: filterold...<%s>", PrimeShown(former));
    const std::string filter = OsFilterAsPrimed(former, config);
    OsLogDebug("COsUsbHttp::PrimeFilterFile: filternew (updated)...<%s>", PrimeShown(filter));
    if (PrimeEssence(former) == PrimeEssence(filter))
        return true;

    OsLogDebug("COsUsbHttp::PrimeFilterFile: updating <%s>", path.c_str());
    if (OsMonitorWrite(path, filter, kPrimeLockMs) == OS_STS_SUCCESS)
        return true;
    OsLogError("OsFileWriteFile failed...");
    return false;
}

bool PrimeIsKnown(const std::string& path, const WebApiData& current, const WebApiData& previous)
{
    if (previous.u32Vid == 0)
        return false;
    if (!current.iUsbHostConnected)
        return true;
    const auto same = [&](auto... member) { return ((strcmp(current.*member, previous.*member) == 0) && ...); };
    if (!same(&WebApiData::szHostName, &WebApiData::szSerialNum, &WebApiData::szEth0IpAddress, &WebApiData::szWifiIpAddress,
              &WebApiData::szHccEnableSsl))
        return false;
    std::string filter;
    return OsUsbReadList(path, kPrimeLockMs, filter) != OS_STS_SUCCESS ||
           OsCfgIsSame(OsUsbElement(filter, "serialnumber"), previous.szSerialNum);
}

bool PrimeMayFollow(const std::string& path, const WebApiData& current)
{
    if (OsCfgNumber(OS_CFGTAG_FORCEUSBUPDATESFILTERFILE) == 0)
        OsLogDebug("event>>> skip updating the filter file (const.ini)...");
    else if (!OsIsServiceProgram())
        return false;
    else if (!current.iUsbHostConnected)
        OsLogDebug("event>>> USB not detected (this is okay)...<%s>", path.c_str());
    else if (!*current.szSerialNum)
        OsLogDebug("event>>> Missing inquiry's serial number...<%s>", path.c_str());
    else
        return true;
    return false;
}

// Empty when it fails.
std::string PrimeFilterOf(WebApiData data, const std::string& path)
{
    const std::string config = OsMonitorDeviceConfig(nullptr);
    if (config.empty()) {
        OsLogError("event>>> OsUsbDeviceConfig failed...<%s> <%s>", path.c_str(), data.szSerialNum);
        return "";
    }
    COsDeviceList models;
    if (models.Load(/*all=*/false, OsUsbElement(config, "devdevicelist").c_str()) != OS_STS_SUCCESS) {
        OsLogError("event>>> Load failed...<%s> <%s>", path.c_str(), config.c_str());
        return "";
    }
    COsWebApi webapi;
    const OsPtr<OsUsbFind> entries(webapi.BuildOsUsbFindArray(&data, &models, ""));
    if (!entries) {
        OsLogError("event>>> BuildOsUsbFindArray failed...<%s> <%s>", path.c_str(), data.szSerialNum);
        return "";
    }
    const OsPtr<char> filter(webapi.CreateDeviceList(&data, entries.get(), &models));
    if (!filter)
        OsLogError("event>>> CreateDeviceList failed...");
    return filter ? OsFilterAsPrimed(filter.get(), config) : "";
}

}  // namespace

std::string OsFilterAsPrimed(std::string_view filter, const std::string& config)
{
    return PrimeCleaned(PrimeUsbDevices(config) + PrimeDevices(filter, /*usb=*/false) + "\r\n</devicelist>",
                        /*prettify=*/true);
}

bool COsUsbHttp::PrimeFilterFile(bool startservices, const char* filterpath, const char* deviceconfig)
{
    OsLogDebug("COsUsbHttp::PrimeFilterFile(%d,%s,%s) enter...", startservices, filterpath ? filterpath : "(null)",
               deviceconfig ? deviceconfig : "(null)");
    if (startservices) {
        OsServicesProcessInterfaceOpen(kPrimeInterfaceOpen, /*purge=*/false);
        OsServicesStart(nullptr, /*logcollector=*/1);
    }
    const bool primed = PrimeFilter(filterpath, deviceconfig);
    if (startservices)
        OsServicesStop();
    return primed;
}

EOSSTS OsFilterFollowSettings(const std::string& path, const WebApiData& current, const WebApiData& previous)
{
    if (PrimeIsKnown(path, current, previous) || !PrimeMayFollow(path, current))
        return OS_STS_SUCCESS;
    const std::string former = OsUsbReadList(path, kPrimeLockMs);
    if (former.empty()) {
        OsLogDebug("event>>> Filter file not found, or empty...<%s> <%s>", path.c_str(), current.szSerialNum);
        return OS_STS_SUCCESS;
    }
    if (OsUsbElement(former, "serialnumber").empty())
        OsLogDebug("event>>> Missing filter file's serial number (okay for USB)...<%s> <%s>", path.c_str(),
                   PrimeShown(former));

    const std::string filter = PrimeFilterOf(OsInquiryMerge(current, previous), path);
    if (filter.empty())
        return OS_STS_FAIL;
    // The USB devices are left out: the service puts them back in a form of its own.
    if (PrimeNetworkEssence(former) == PrimeNetworkEssence(filter)) {
        OsLogDebug("event>>> No change to the filter data (CRC matches)...");
        return OS_STS_SUCCESS;
    }
    OsLogDebug("event>>> COsMonitor::FilterSet: <%s> <%s>", path.c_str(), PrimeShown(filter));
    const EOSSTS written = OsMonitorWrite(path, filter, kPrimeUpdateLockMs, /*flush=*/true);
    if (written == OS_STS_SUCCESS)
        return OS_STS_UPDATE;
    OsLogError("event>>> COsMonitor::FilterSet: OsFileWriteFile failed...<%s> %d", path.c_str(), written);
    return OS_STS_SUCCESS;
}
