#define OS_UNIT "os_cosmonitorcache"
// Start and end of button monitoring through the model's device-event library. A library of the HTTP kind runs an event
// channel and needs only to hear of the user; one of the legacy kind gets the layout from here, and calls back.

#include "os/config/os_coscfg_models.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/monitor/cache/os_cosmonitorcacheimpl.h"
#include "os/monitor/os_buttons.h"
#include "os/usb/os_cosusb.h"

struct COsMonitorCache::Outcome {
    int result;
    int wait;
    bool cleanup;

    static Outcome Settled(int wait = -1) { return {1, wait, false}; }  // it runs, or isn't wanted
    static Outcome GivenUp() { return {1, -1, true}; }
    static Outcome TryAgain() { return {0, 0, true}; }
};

namespace {

constexpr int kMonitoringPairingPauseMs = 1000;
constexpr int kMonitoringUnloadLooks = 10;
constexpr int kMonitoringUnloadPauseMs = 1000;
constexpr int kMonitoringEventsLockMs = 1000;
constexpr int kMonitoringCleanupWaitMs = 60000;
constexpr int kMonitoringCleanupLookMs = 100;

bool MonitoringIsLoaded(const std::string& library)
{
    COsFile probe;
    return probe.SharedLibraryLoad(library.c_str(), OS_FILEOPEN_EXISTING) == OS_STS_SUCCESS;
}

// A library of the HTTP kind serves one scanner for each load. OS_STS_CANCEL when the thread is asked to stop.
EOSSTS MonitoringWaitForUnload(const std::string& library, COsThread* thread)
{
    for (int look = 0; look < kMonitoringUnloadLooks; ++look) {
        if (!MonitoringIsLoaded(library))
            return OS_STS_SUCCESS;
        if (!thread) {
            COsTime::Sleep(kMonitoringUnloadPauseMs, OS_UNIT, __LINE__);
            continue;
        }
        thread->WaitForEvent(kMonitoringUnloadPauseMs, OS_UNIT, __LINE__);
        if (thread->GetCommand() != OS_THREADCMD_RUN)
            return OS_STS_CANCEL;
    }
    return OS_STS_TIMEOUT;
}

bool MonitoringNewLibrary(OsMonitorCachePod& pod)
{
    pod.library = OsNew<COsFile>();
    if (!pod.library)
        OsLogError("usbpnp>>> InitializeButtonMonitoring: OsMemNew failed...");
    return pod.library;
}

// The library learns its model from the process's arguments, and scanners of two models often begin at the same moment.
EOSSTS MonitoringLoadForModel(OsMonitorCachePod& pod)
{
    static std::mutex s_lock;
    const std::lock_guard one(s_lock);
    OsServicesSetArguments(/*logpath=*/nullptr, pod.folder.c_str(), /*loglevel=*/nullptr, /*document=*/nullptr,
                           /*rootpath=*/nullptr, /*legacyrootpath=*/nullptr, /*application=*/nullptr,
                           /*frominterfaceopen=*/false, /*forcesetaccess=*/false);
    return pod.library->SharedLibraryLoad(pod.librarypath.c_str(), OS_FILEOPEN_CREATE);
}

bool MonitoringSucceeded(const char* command, const std::string& reply)
{
    if (!OsMonitorCacheSucceeded(reply))
        OsLogError("usbpnp>>> InitializeButtonMonitoring: %s failed...<%s>", command, reply.c_str());
    return OsMonitorCacheSucceeded(reply);
}

}  // namespace

int COsMonitorCache::InitializeButtonMonitoring(int* wait)
{
    OS_FORWARD(m_pod, 1);
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: enter...<%s>", COsString::StrRedactFilterFile(m_pod->device.c_str()));
    const std::lock_guard monitoring(m_pod->monitoring);
    if (m_pod->library)
        EndMonitoring();  // left from before another scanner of the model had the thread
    const Outcome outcome = StartMonitoring();
    if (wait)
        *wait = outcome.wait;
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: exit...%d", outcome.result);
    if (outcome.cleanup)
        CleanupButtonMonitoring(nullptr);
    return outcome.result;
}

COsMonitorCache::Outcome COsMonitorCache::StartMonitoring()
{
    if (OsCfgIsSame(m_pod->folder, kOsCfgUsbOnlyModel) && OsUsbElement(m_pod->device, "wire") != "usb")
        return Outcome::GivenUp();
    if (OsMonitorIsPairing()) {
        const std::string filterset = m_pod->Path(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PIFILTERSET);
        if (!COsFile::Exists(filterset.c_str())) {
            OsLogDebug("usbpnp>>> InitializeButtonMonitoring: skip monitoring while setupwizard is running...<%s>",
                       filterset.c_str());
            return {0, kMonitoringPairingPauseMs, false};
        }
        OsLogDebug("usbpnp>>> InitializeButtonMonitoring: .filterset detected while setupwizard is running...<%s>",
                   filterset.c_str());
    }

    m_pod->librarypath = m_pod->Path(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEEVENTDLL);
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: using deviceevent...<%s>", m_pod->librarypath.c_str());
    if (OsUsbHas(OsMonitorDeviceConfig(m_pod->librarypath.c_str()), "BULKOUTINTERRUPT"))
        return StartHttpKind();
    if (m_pod->identity.wire == OS_USBWIRE_USB)
        return StartLegacyKind();
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: not loading the driver (it's only used for USB buttons)...");
    return Outcome::Settled();
}

COsMonitorCache::Outcome COsMonitorCache::StartHttpKind()
{
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: http-style buttons...");
    const char* const path = m_pod->librarypath.c_str();
    const EOSSTS unloaded = MonitoringWaitForUnload(path, m_pod->Thread());
    if (unloaded == OS_STS_TIMEOUT)
        OsLogError("usbpnp>>> InitializeButtonMonitoring: Device LoadLibrary <%s>, already loaded...", path);
    if (unloaded != OS_STS_SUCCESS || !MonitoringNewLibrary(*m_pod))
        return Outcome::GivenUp();

    if (MonitoringLoadForModel(*m_pod) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> InitializeButtonMonitoring: Device LoadLibrary <%p,%s>, could not find or load DLL file...",
                   static_cast<void*>(m_pod->library), path);
        return Outcome::GivenUp();
    }
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: Loaded DeviceEvent <%s>...", path);
    if (!OpenInterface("DeviceEventHttp", "DeviceEventHttp"))
        return Outcome::GivenUp();

    m_pod->httpbegun = true;
    const std::string begin = OsMonitorFormat(
        "\t<monitorbegin>\n\t    <devicelist>\n\t        <device>\n%s\t        </device>\n\t    </devicelist>\n"
        "\t</monitorbegin>",
        OsUsbElement(m_pod->device, "device").c_str());
    if (!MonitoringSucceeded("monitorbegin", DeviceEntry(begin)))
        return Outcome::TryAgain();  // an application may just hold the scanner
    if (m_pod->User().loggedin == "true")
        MonitorUserChanged(/*loggedin=*/nullptr, /*sessionid=*/nullptr, /*username=*/nullptr);
    return Outcome::Settled();
}

COsMonitorCache::Outcome COsMonitorCache::StartLegacyKind()
{
    const char* const path = m_pod->librarypath.c_str();
    if (!MonitoringNewLibrary(*m_pod))
        return Outcome::GivenUp();
    if (m_pod->library->SharedLibraryLoad(path, OS_FILEOPEN_CREATE) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> InitializeButtonMonitoring: Device LoadLibrary <%s>, could not find or load DLL file...",
                   path);
        return Outcome::GivenUp();
    }
    OsLogDebugAt(OS_LOG_DEVICEIO, "usbpnp>>> InitializeButtonMonitoring: Loaded Device <%s>...", path);
    if (!OpenInterface("DeviceEventLegacy", "ScannerEntry"))
        return Outcome::GivenUp();
    if (!MonitoringSucceeded("monitorbegin", DeviceEntry(OsMonitorCacheCommand("monitorbegin"))))
        return Outcome::TryAgain();
    if (!UpdateOcp(/*lock=*/false))
        OsLogDebug("usbpnp>>> InitializeButtonMonitoring: UpdateOcp failed...");

    const std::pair<const char*, void*> callbacks[] = {
        {"buttonevent", reinterpret_cast<void*>(ButtonEventLaunchpad)},
        {"connectionchange", reinterpret_cast<void*>(ConnectionChangeLaunchpad)},
    };
    for (const auto& [name, function] : callbacks) {
        const std::string command = OsMonitorFormat(
            "\t<registercallback>\n\t\t<callbackname>%s</callbackname>\n\t\t<functionptr>%p</functionptr>\n"
            "\t\t<userargumentptr>%p</userargumentptr>\n\t</registercallback>",
            name, function, static_cast<void*>(this));
        if (!MonitoringSucceeded("registercallback", DeviceEntry(command)))
            return Outcome::TryAgain();
    }
    OsLogDebug("usbpnp>>> InitializeButtonMonitoring: exit button init successful...");
    if (m_pod->HasButtonsFile())
        OsMonitorWrite(m_pod->Path(OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_EVENTS),
                       "{" + OsEventStamp(m_pod->User().name) + R"(,"EventSeqNum":"skip","Event":"monitoring"})",
                       kMonitoringEventsLockMs);
    return Outcome::Settled(0);
}

bool COsMonitorCache::OpenInterface(const char* entrypoint, const char* shown)
{
    m_pod->entrypoint = reinterpret_cast<decltype(m_pod->entrypoint)>(m_pod->library->SharedLibraryGetProc(entrypoint));
    if (!m_pod->entrypoint) {
        OsLogError("usbpnp>>> InitializeButtonMonitoring: Unabled to load the %s for the library", shown);
        return false;
    }
    m_pod->interfaceopen = true;
    return MonitoringSucceeded("interfaceopen", DeviceEntry(OsMonitorCacheCommand("interfaceopen")));
}

int COsMonitorCache::CleanupButtonMonitoring(const OsUsbFind* device)
{
    OS_FORWARD(m_pod, 1);
    std::unique_lock monitoring(m_pod->monitoring, std::defer_lock);
    for (int waited = 0; !monitoring.try_lock(); waited += kMonitoringCleanupLookMs) {
        if (waited >= kMonitoringCleanupWaitMs) {
            OsLogError(
                "usbpnp>>> COsMonitorCache::CleanupButtonMonitoring: OsSyncSpinLockNoWait timed out, we're going to "
                "keep going...");
            break;
        }
        COsTime::Sleep(kMonitoringCleanupLookMs, OS_UNIT, __LINE__);
    }
    OsLogDebug("usbpnp>>> COsMonitorCache::CleanupButtonMonitoring: enter...<%s>", m_pod->librarypath.c_str());
    if (!m_pod->library)
        return 1;
    if (device && (device->lVid != GetVid() || device->lPid != GetPid()))
        return 0;
    EndMonitoring();
    OsLogDebug("usbpnp>>> COsMonitorCache::CleanupButtonMonitoring: exit...%d", 1);
    return 1;
}

// Whatever can call into the library ends before it is unloaded.
void COsMonitorCache::EndMonitoring()
{
    if (m_pod->buttonsmonitor)
        m_pod->Hurry([this] { m_pod->buttonsmonitor->MonitorStop(); });
    OsDelete(m_pod->buttonsmonitor);
    m_pod->layout.clear();  // the library forgets it, and so may a scanner that has been offline

    const auto end = [this](bool& begun, const char* command) {
        if (!std::exchange(begun, false))
            return;
        if (const std::string reply = DeviceEntry(OsMonitorCacheCommand(command), 1); !OsMonitorCacheSucceeded(reply))
            OsLogError("usbpnp>>> COsMonitorCache::CleanupButtonMonitoring: %s failed...<%s>", command, reply.c_str());
    };
    end(m_pod->httpbegun, "monitorend");
    end(m_pod->interfaceopen, "interfaceclose");
    m_pod->entrypoint = nullptr;

    OsLogDebug("event>>> COsMonitorCache::CleanupButtonMonitoring: Unloaded DeviceEvent <%p>...",
               static_cast<void*>(m_pod->library));
    m_pod->library->SharedLibraryFree();
    OsDelete(m_pod->library);
    m_pod->librarypath.clear();
}
