#define OS_UNIT "os_cosusb"

#include "os/usb/search/os_cosusbprobe.h"

#include <cstdlib>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/search/os_cosusbprobestrategy.h"

COsUsbProbe::COsUsbProbe(COsUsb* transport, COsUsbPnpList* pnplist, bool newpnplist)
{
    const int service = COsUsb::IsVelmondAvailable(/*force=*/false, nullptr);
    OsLogDebug("usbpnp>>> COsUsbProbe(%p,%p,%d) %d", static_cast<void*>(transport), static_cast<void*>(pnplist), newpnplist,
               service);
    if (!service)
        m_strategy = OsNew<COsUsbProbeLegacy>(transport);
    else if (newpnplist)
        m_strategy =
            OsNew<COsUsbProbeNewPnpList>(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST).c_str(), transport);
    else
        m_strategy = OsNew<COsUsbProbePnpList>(transport);
    if (!m_strategy)
        OsLogError("usbpnp>>> OsMemNew failed...");
}

COsUsbProbe::~COsUsbProbe()
{
    OsDelete(m_posfileMonitor);  // first: its thread probes
    OsDelete(m_strategy);
}

template <class Result, class Operation, class... Arguments>
Result COsUsbProbe::Forward(Result otherwise, Operation operation, Arguments... arguments)
{
    if (!m_strategy) {
        OsLogError("usbpnp>>> Not initialized...");
        return otherwise;
    }
    const std::lock_guard lock(m_mutex);
    if constexpr (std::is_void_v<decltype((m_strategy->*operation)(arguments...))>) {
        (m_strategy->*operation)(arguments...);
        return otherwise;
    } else {
        return (m_strategy->*operation)(arguments...);
    }
}

void COsUsbProbe::SetLibusb(CLibusb* libusb)
{
    Forward(nullptr, &COsUsbProbeStrategy::SetLibusb, libusb);
}

void COsUsbProbe::SetOpenUsb(COpenUsb* openusb)
{
    Forward(nullptr, &COsUsbProbeStrategy::SetOpenUsb, openusb);
}

EOSSTS COsUsbProbe::RegisterDevicesForProbe(const char* devicelist, const char* options)
{
    return Forward(OS_STS_FAIL, &COsUsbProbeStrategy::RegisterDevicesForProbe, devicelist, options);
}

bool COsUsbProbe::IsSimulation()
{
    return Forward(false, &COsUsbProbeStrategy::IsSimulation);
}

EOSSTS COsUsbProbe::Probe(const char* serialnumber)
{
    return Forward(OS_STS_FAIL, &COsUsbProbeStrategy::ProbeFor, serialnumber);
}

OsUsbInfo* COsUsbProbe::GetFirst()
{
    return Forward<OsUsbInfo*>(nullptr, &COsUsbProbeStrategy::GetFirst);
}

OsUsbInfo* COsUsbProbe::GetNext()
{
    return Forward<OsUsbInfo*>(nullptr, &COsUsbProbeStrategy::GetNext);
}

OsUsbInfo* COsUsbProbe::GetFirstOnline()
{
    return Forward<OsUsbInfo*>(nullptr, &COsUsbProbeStrategy::GetFirstOnline);
}

OsUsbInfo* COsUsbProbe::GetNextOnline()
{
    return Forward<OsUsbInfo*>(nullptr, &COsUsbProbeStrategy::GetNextOnline);
}

OsUsbInfo* COsUsbProbe::GetFirstFilter()
{
    return Forward<OsUsbInfo*>(nullptr, &COsUsbProbeStrategy::GetFirstFilter);
}

OsUsbInfo* COsUsbProbe::GetNextFilter()
{
    return Forward<OsUsbInfo*>(nullptr, &COsUsbProbeStrategy::GetNextFilter);
}

bool COsUsbProbe::HasList()
{
    return m_strategy && !dynamic_cast<COsUsbProbeLegacy*>(m_strategy);
}

bool COsUsbProbe::Online(OsUsbFind* entry, COsFile* monitor)
{
    return Forward(false, &COsUsbProbeStrategy::Online, entry, monitor);
}

bool COsUsbProbe::MonitorStart()
{
    constexpr char kLabel[] = "COsUsbProbe::MonitorStart:pnp.list";
    constexpr uint32_t kEvents = OS_FILEMONITOR_START | OS_FILEMONITOR_WRITTEN;
    if (!HasList() || m_posfileMonitor)
        return true;
    if (!(m_posfileMonitor = OsNew<COsFile>())) {
        OsLogError("OsMemNew failed...");
        return false;
    }
    const OsPtr<char> config(COsUsb::DeviceConfig(nullptr, /*whql=*/false));
    EOSSTS status;
    if (UseNewPnpList(config.get())) {
        const std::string list = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST);
        status = m_posfileMonitor->MonitorStart(kLabel, std::string(OsCfgFolderOf(list)).c_str(),
                                                OsCfgLower(OsCfgNameOf(list)).c_str(),
                                                COsUsbProbeMonitorStartCallbackLaunchpad, this, kEvents);
    } else {
        status = m_posfileMonitor->MonitorStart(kLabel, OsCfgPath(OS_PATH_WRITEABLE_FILE_PNPLIST).c_str(),
                                                COsUsbProbeMonitorStartCallbackLaunchpad, this, kEvents);
    }
    if (status == OS_STS_SUCCESS)
        return true;
    OsLogError("MonitorStart failed...");
    OsDelete(m_posfileMonitor);
    return false;
}

EOSSTS COsUsbProbe::MonitorStartCallback(COsFile*)
{
    if (dynamic_cast<COsUsbProbePnpList*>(m_strategy))
        Probe();
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbProbeMonitorStartCallbackLaunchpad(void* monitor)
{
    COsFile* const file = static_cast<COsFile*>(monitor);
    bool starting = false;
    void* probe = nullptr;
    file->MonitorGetInfo(&starting, /*path=*/nullptr, 0, /*status=*/nullptr, /*callback=*/nullptr, &probe,
                         /*event=*/nullptr);
    if (!starting && probe)
        static_cast<COsUsbProbe*>(probe)->MonitorStartCallback(file);
    return OS_STS_SUCCESS;
}

int GetForceProbe(const char* name)
{
    constexpr int kDefault = 3;
    char value[16] = "";
    COsCfg::GetEnv("ZOR_FORCEPROBE", "", sizeof value, value);
    if (*value) {
        OsLogDebug("usbpnp>>> force probe from ZOR_FORCEPROBE...<%s>", value);
        return atoi(value);
    }

    const std::string given = name ? name : "";
    char path[512] = "";
    if (given.size() > strlen(".ini") && OsCfgEndsWith(given, ".ini"))
        COsFile::PathSet(path, sizeof path, name);
    else
        COsCfg::SetConstIniPath(path, sizeof path,
                                (std::string(OsCfgSetting(OS_CFGTAG_ROOTPATH)) + "/" + given + "/device").c_str());
    if (g_poscfg)
        g_poscfg->ProfileGet(path, "dsidentity", "ForceProbe", value, sizeof value, /*lock=*/true, /*shunt=*/false);
    if (*value) {
        OsLogDebug("usbpnp>>> force probe from const.ini...<%s> <%s>", value, path);
        return atoi(value);
    }
    OsLogDebug("usbpnp>>> force probe default...<%d>", kDefault);
    return kDefault;
}
