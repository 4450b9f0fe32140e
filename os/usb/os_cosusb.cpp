#define OS_UNIT "os_cosusb"

// The transport object: how it is built, initialised and taken apart.

#include "os/usb/os_cosusb.h"

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_clibusb.h"
#include "os/usb/search/os_cosusbprobe.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr uint32_t kUsbTaskSize = 65536;
constexpr size_t kUsbPnpEntrySize = 65536;
constexpr int kUsbBulkInterruptTimeoutMs = 1000;
constexpr long kUsbKernelWithLongTransfers = 2063200;  // 2.6.32

bool UsbHas16KLimit()
{
    if (OsCfgNumber(OS_CFGTAG_FORCEOPENUSB16K))
        return true;
    const long kernel = COsCfg::InfoGetLong(OS_CFGINFO_OS_KERNELVERSIONSTRING, 0, /*log=*/true);
    OsLogDebug("Kernel Version: %ld", kernel);
    return kernel < kUsbKernelWithLongTransfers;
}

// What pnp.list says of the flatbed. False when the configuration doesn't know it.
bool UsbDescribeFlatbed(const std::string& configuration, const OsUsbRegistration& flatbed, OsUsbFind& entry)
{
    const std::vector<std::string_view> devices = OsUsbElements(configuration, "device");
    const auto device = std::ranges::find_if(devices, [&](std::string_view text) {
        return OsUsbElement(text, "devicefriendlyname") == flatbed.szDeviceFriendlyName;
    });
    if (device == devices.end() || OsUsbElement(*device, "model").empty() || OsUsbElement(*device, "devicetype").empty())
        return false;

    // What the element itself doesn't say is taken from those behind it.
    const auto read = [rest = std::string_view(device->data())](const char* name) { return OsUsbElement(rest, name); };
    entry.blValid = true;
    entry.eosusbwire = OS_USBWIRE_USB;
    OsUsbSetText(entry.szDeviceFileName, flatbed.szDeviceFileName);
    OsUsbSetText(entry.szSerialNumber, flatbed.szSerialNumber);
    OsUsbSetText(entry.szNetSerialNumber, flatbed.szSerialNumber);
    OsUsbSetText(entry.szGroup, read("group").c_str());
    OsUsbSetText(entry.szDeviceType, read("devicetype").c_str());
    OsUsbSetText(entry.szModelName, read("model").c_str());
    OsUsbSetText(entry.szDeviceFriendlyName, read("devicefriendlyname").c_str());
    OsUsbSetText(entry.szFolder, read("folder").c_str());
    OsUsbSetText(entry.szDeviceApi, read("deviceapi").c_str());
    OsUsbSetText(entry.szMfg, read("mfg").c_str());
    OsUsbSetText(entry.szMdl, read("mdl").c_str());
    entry.lVid = static_cast<int32_t>(COsString::StrToFastHex(read("vid").c_str()));
    entry.lPid = static_cast<int32_t>(COsString::StrToFastHex(read("pid").c_str()));
    return true;
}

}  // namespace

bool UseNewPnpList(const char* device)
{
    return !device || (GetForceProbe(OsUsbElement(device, "folder").c_str()) != 0 &&
                       strstr(device, "<usenewpnplist>true</usenewpnplist>"));
}

COsUsb::COsUsb(COsResource* a_posresource, const char* a_szDeviceFileName, const char* a_szDeviceFriendlyName,
               const char* a_szSerialNumber, bool a_blSkipClose, EOSUSBMONITORMODE a_eosusbmonitormode,
               const char* a_szDevice, const char* a_szMonitorName, OsUsbMonitorCallback a_osusbmonitorcallback,
               void* a_pvArg, bool a_blMonitorFlag1, char* a_szOutput, size_t a_sizetOutput, bool a_blMonitorFlag2)
    : m_posusbimpl(OsNew<COsUsbImpl>(this, a_blSkipClose))
{
    const OsUsbRegistration flatbed = {a_posresource, a_szDeviceFileName, a_szDeviceFriendlyName, a_szSerialNumber};
    if (!m_posusbimpl || !m_posusbimpl->Constructor(a_eosusbmonitormode, a_szDevice, flatbed)) {
        OsLogError("OsMemNew failed...");
        OsDelete(m_posusbimpl);
        return;
    }
    if (a_eosusbmonitormode == OS_USBMONITORMODE_NONE)
        return;
    m_posusbimpl->m_posmonitor =
        OsNew<COsMonitor>(a_eosusbmonitormode, a_szDevice, a_szMonitorName, a_osusbmonitorcallback, a_pvArg,
                          a_blMonitorFlag1, a_szOutput, a_sizetOutput, m_posusbimpl->m_blUseNewPnpList, a_blMonitorFlag2);
    if (!m_posusbimpl->m_posmonitor)
        OsLogError("OsMemNew failed...");
}

// Callbacks may use the object until the threads that make them have ended, so the pointer goes last.
COsUsb::~COsUsb()
{
    OsLogDebug("In ~COsUsb...");
    if (!m_posusbimpl)
        return;
    while (m_posusbimpl->Close(/*disconnectonly=*/false, OS_UNIT, __LINE__) == OS_STS_BUSY)
        COsTime::Sleep(kOsUsbCloseRetryMs, OS_UNIT, __LINE__);
    MonitorStop();
    m_posusbimpl->Destructor(/*releasewatch=*/true);
    OsDelete(m_posusbimpl);
}

COsUsbImpl::COsUsbImpl(COsUsb* owner, bool skipclose)
    : m_posusb(owner), m_blSkipClose(skipclose), m_pod(std::make_unique<OsUsbPod>())
{
}

COsUsbImpl::~COsUsbImpl()
{
    OsDelete(m_posmonitor);
    OsDelete(m_posfilePnpListMonitor);
}

OsUsbPod::~OsUsbPod()
{
    OsDelete(m_posusbprobe);
    OsDelete(m_posusbpnplist);
    OsDelete(m_posfileLockAux);
    OsDelete(m_posfilePingLock);
    OsDelete(m_posxmltask);
}

// Fills a fresh record.
bool COsUsbImpl::Constructor(EOSUSBMONITORMODE mode, const char* device, const OsUsbRegistration& flatbed)
{
    OsLogDebug("COsUsbImpl::Constructor: enter(%p,%p,%p,%p)...", static_cast<void*>(m_posusb),
               static_cast<void*>(flatbed.posresource), flatbed.szDeviceFileName, flatbed.szDeviceFriendlyName);
    OsUsbPod& pod = *m_pod;
    pod.m_blIsNetXfer = g_poslog && g_poslog->GetIsNetXfer();
    pod.m_lDeviceLockInterval = OsCfgNumber(OS_CFGTAG_FORCEDEVICELOCKINTERVAL);
    OsUsbReadPcid(COsUsb::GetPcidFilePath(), pod.m_szPcid);
    m_blUseNewPnpList = UseNewPnpList(device);
    if (!(pod.m_posxmltask = OsNew<COsXmlTask>(nullptr, kUsbTaskSize)))
        return false;
    if (!m_posfilePnpListMonitor && !(m_posfilePnpListMonitor = OsNew<COsFile>()))
        return false;

    if (mode == OS_USBMONITORMODE_CLIENTTRANSPORT)
        OsLogDebug("COsUsbImpl::Constructor: driver path...");
    else if (mode != OS_USBMONITORMODE_NONE)
        return true;

    char debug[16] = "";
    COsCfg::GetEnv("ZOR_DEBUGUSB", "", sizeof(debug), debug);
    pod.m_blDebugUsb = *debug == '1';
    pod.m_posfileDeviceLock.emplace();
    if (mode == OS_USBMONITORMODE_NONE) {
        if (!(pod.m_posfilePingLock = OsNew<COsFile>())) {
            OsLogError("ResourceLock: device lock OsMemNew failed...");
            return false;
        }
        if (flatbed.posresource && flatbed.szDeviceFileName && flatbed.szDeviceFriendlyName && !RegisterFlatbed(flatbed))
            return false;
    }
    pod.m_posusbprobe = OsNew<COsUsbProbe>(m_posusb, pod.m_posusbpnplist, m_blUseNewPnpList);
    return pod.m_posusbprobe != nullptr;
}

// A flatbed that the configuration doesn't know is no failure.
bool COsUsbImpl::RegisterFlatbed(const OsUsbRegistration& flatbed)
{
    OsLogDebug("registering the flatbed in pnp.list...<%s> <%s>", flatbed.szDeviceFileName, flatbed.szDeviceFriendlyName);
    const auto* const bytes = static_cast<const char*>(flatbed.posresource->GetPointer());
    const std::string configuration = bytes ? std::string(bytes, flatbed.posresource->GetSize()) : "";
    OsUsbFind entry{};
    if (!UsbDescribeFlatbed(configuration, flatbed, entry)) {
        OsLogError("Bad device config (can't find friendly name)...<%s> <%s>", flatbed.szDeviceFriendlyName,
                   configuration.c_str());
        return true;
    }
    std::string text(kUsbPnpEntrySize, '\0');
    BuildPnpListEntry(text.data(), text.size(), &entry);
    m_pod->m_posusbpnplist = OsNew<COsUsbPnpList>(m_posusb, text.c_str());
    return m_pod->m_posusbpnplist != nullptr;
}

// Ends all that runs on the record, also where the close was skipped or found nothing open, and leaves a fresh one.
void COsUsbImpl::Destructor(bool releasewatch)
{
    OsUsbExclusive exclusive(m_turns, /*wait=*/true);
    EndOperations(exclusive);
    if (releasewatch)
        StopFollowing();
    m_pod->m_vblIsClosing = true;
    ReleaseWire();
    OsDelete(m_pod->m_posusbprobe);
    DeleteUsbBackEnd();
    m_posusbinfo = nullptr;
    m_lDeviceLockRef = 0;
    m_pod = std::make_unique<OsUsbPod>();
}

EOSSTS COsUsb::Init(int a_iWireMask, const char* a_szDeviceList, const char* a_szSimulation, COsFile* a_posfileSimulation)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    return m_posusbimpl->Init(a_iWireMask, a_szDeviceList, a_szSimulation, a_posfileSimulation);
}

EOSSTS COsUsbImpl::Init(int wiremask, const char* devicelist, const char* simulation, COsFile* library)
{
    OsLogDebug("usb>>> Init(%d,%p,%p,%p)", wiremask, devicelist, simulation, static_cast<void*>(library));
    OsUsbPod& pod = *m_pod;
    if (RefuseWhileOpen())
        return OS_STS_FAIL;
    if (wiremask < OS_USBWIRE_USB || wiremask > OS_USBWIRE_LAST) {
        OsLogError("usb>>> please specify one or more valid wires...%d", wiremask);
        return OS_STS_FAIL;
    }
    if (!simulation || !strstr(simulation, "<simulation>true</simulation>")) {
        m_osusbinfo.plibusbdevice = nullptr;  // it goes with an earlier back end
        if (CreateUsbBackEnd() != OS_STS_SUCCESS) {
            OsDelete(pod.m_posusbprobe);
            return OS_STS_FAIL;
        }
    }
    pod.m_blIs16KLimit = UsbHas16KLimit();
    OsLogDebug("Is16KLimit = %d", pod.m_blIs16KLimit);
    errno = 0;

    if (devicelist && !m_szDeviceList) {
        if (pod.m_posusbprobe && pod.m_posusbprobe->RegisterDevicesForProbe(devicelist, simulation) != OS_STS_SUCCESS) {
            OsLogError("usb>>> RegisterDevicesForProbe failed...");
            return OS_STS_FAIL;
        }
        m_szDeviceList = devicelist;
    }
    if (simulation && !m_szSimulation)
        m_szSimulation = simulation;
    if (!m_posfileSimulation)
        m_posfileSimulation = library;
    if (!m_posusbinfo) {
        std::ranges::fill(pod.m_alTimeout, kOsUsbDefaultTimeoutMs);
        pod.m_alTimeout[OS_USBPIPE_BULKINTERRUPT] = kUsbBulkInterruptTimeoutMs;
        if (!pod.m_posusbprobe)
            AdoptEntry({});
    }
    m_lWireMask = wiremask;
    const bool simulated = library && pod.m_posusbprobe && pod.m_posusbprobe->IsSimulation();
    return simulated ? RegisterSimulation(*library) : OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::RegisterSimulation(COsFile& library)
{
    if (!library.SharedLibraryInUse()) {
        OsLogError("usb>>> osfile provided, but no library loaded...");
        return OS_STS_FAIL;
    }
    const auto entry = reinterpret_cast<EOSSTS (*)(void*)>(library.SharedLibraryGetProc("SimulationCallback"));
    if (!entry) {
        OsLogError("usb>>> SimulationCallback not found...");
        return OS_STS_FAIL;
    }
    if (RegisterCallback(OS_USBPIPE_LAST, OS_USBCALLBACK_SIMULATION, entry, nullptr) != OS_STS_SUCCESS) {
        OsLogError("usb>>> RegisterCallback failed...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

bool COsUsbImpl::RefuseWhileOpen()
{
    if (!m_pod->m_lIsOpen)
        return false;
    OsLogError("usb>>> device is already open...");
    return true;
}

void COsUsb::CancelCallbackSet(EOSSTS (*a_pfn)(void*), void* a_pvArg)
{
    if (!m_posusbimpl)
        return;
    OS_USB_OPERATION();
    if (CLibusb* const libusb = m_posusbimpl->m_pod->m_poslibusb)
        libusb->CancelCallbackSet(a_pfn, a_pvArg);
}

// The transport keeps nothing for the whole process that would have to be released.
void OsUsbCleanupStatic() {}
