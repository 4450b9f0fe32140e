#define OS_UNIT "vel_cbackgroundprocess"
// What the worker and the library `device` say to each other.

#include "apps/velmond/vel_cbackgroundprocess.h"
#include "apps/velmond/vel_cprojectinstaller.h"
#include "apps/velmond/vel_log.h"
#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/xml/os_cosxmltask.h"

bool CBackgroundProcess::StillNeeded()
{
    const bool needed = DoInterfaceLoad(VEL_LOADTYPE_GETSTATUS, /*senduser=*/false);
    InterfaceUnload();
    OsLogDebug("Exit method: %s", VelTruth(needed));
    return needed;
}

bool CBackgroundProcess::DoInterfaceLoad(EINTERFACELOADTYPE type, bool senduser)
{
    const EINTERFACESTATUS status = InterfaceLoad(type, senduser);
    if (status == VEL_INTERFACESTATUS_SUCCESS)
        return true;
    InterfaceUnload();
    if (status == VEL_INTERFACESTATUS_FAIL) {
        VelSay("***Load failed***");
        return type == VEL_LOADTYPE_GETSTATUS;  // nothing is uninstalled on a guess
    }
    if (status == VEL_INTERFACESTATUS_UNINSTALL) {
        VelSay("***service no longer needed***");
        if (!CProjectInstaller::UninstallWithin())
            VelSay("***Unable to a remove service");
    }
    return false;
}

// After a failure the caller unloads what is left.
EINTERFACESTATUS CBackgroundProcess::InterfaceLoad(EINTERFACELOADTYPE type, bool senduser)
{
    if (m_library.IsLoaded()) {
        OsLogDebug("InterfaceLoad() was already called");
        return VEL_INTERFACESTATUS_SUCCESS;
    }
    const std::string folder(OsCfgFolderOf(OsCfgPath(OS_PATH_READABLE_FILE_APPLICATION)));
    if (m_library.Load(folder + "/device.so") != OS_STS_SUCCESS)
        return VEL_INTERFACESTATUS_FAIL;
    if (const EINTERFACESTATUS status = InterfaceOpen(type))
        return status;
    if (senduser)
        SendCurrentUser();
    if (InterfaceMonitorStart())
        return VEL_INTERFACESTATUS_SUCCESS;
    VelSay("Monitor Start failed");
    return VEL_INTERFACESTATUS_FAIL;
}

EINTERFACESTATUS CBackgroundProcess::InterfaceOpen(EINTERFACELOADTYPE type)
{
    m_monitorcommand = type == VEL_LOADTYPE_DESKTOP ? "register" : type == VEL_LOADTYPE_DESKTOPUSER ? "monitor" : "";
    const std::string reply = m_library.Send("interfaceopen", [this](COsXmlTask& task) {
        task.AddArgument("callername", "velmond");
        if (m_monitorcommand.empty())
            return task.AddArgument("monitor", "");
        task.StartCommand(m_monitorcommand.c_str(), 2);
        task.AddArgument("callbackname", "events");
        task.AddArgumentHexPtr("functionptr", reinterpret_cast<const void*>(InterfaceLexiconEventMethodLaunchpad));
        task.AddArgumentHexPtr("userargumentptr", this);
        task.FinalizeCommand(m_monitorcommand.c_str());
    });
    if (reply.empty()) {
        OsLogDebug("<%s> failed", "interfaceopen");
        m_library.Free();
        return VEL_INTERFACESTATUS_FAIL;
    }

    const std::string status = OsEventLibrary::StatusOf(reply);
    if (status == "success")
        return VEL_INTERFACESTATUS_SUCCESS;
    if (status == "uninstall") {
        OsLogDebug("no longer needed");
        return VEL_INTERFACESTATUS_UNINSTALL;
    }
    if (status != "notconfigured") {
        OsLogDebug("<interfaceopen> failed: %s", reply.c_str());
        return VEL_INTERFACESTATUS_FAIL;
    }
    OsLogDebug("no scanner is configured at this time");
    if (type != VEL_LOADTYPE_SERVICE)
        return VEL_INTERFACESTATUS_SUCCESS;
    OsLogDebug("Service is not needed, so unload DLL");
    return VEL_INTERFACESTATUS_NOTNEEDED;
}

void CBackgroundProcess::InterfaceUnload()
{
    InterfaceMonitorStop();
    if (m_library.IsLoaded())
        m_library.Send("interfaceclose");
    m_library.Free();
    // Each of its threads that has called us keeps a buffer in our log.
    if (g_poslog)
        g_poslog->CleanMessageSlots(/*lock=*/true);
}

bool CBackgroundProcess::InterfaceMonitorSend(const char* ending)
{
    const std::string command = m_monitorcommand + ending;
    const std::string reply = m_library.Send(command);
    if (reply.find("success") != std::string::npos)
        return true;
    OsLogDebug("<%s> failed: %s", command.c_str(), reply.empty() ? "(null)" : reply.c_str());
    return false;
}

bool CBackgroundProcess::InterfaceMonitorStart()
{
    if (m_monitorcommand.empty()) {
        OsLogDebug("nothing to monitor");
        return true;
    }
    m_monitoring = InterfaceMonitorSend("begin");
    return m_monitoring;
}

void CBackgroundProcess::InterfaceMonitorStop()
{
    if (std::exchange(m_monitoring, false))
        InterfaceMonitorSend("end");
}

const void* CBackgroundProcess::InterfaceLexiconEventMethodLaunchpad(const char* xml, void* worker)
{
    static_cast<CBackgroundProcess*>(worker)->InterfaceLexiconEventMethod(xml);
    return nullptr;
}

// On a thread of the library, also before its open has returned.
void CBackgroundProcess::InterfaceLexiconEventMethod(const char* xml)
{
    if (!xml || !*xml) {
        VelSay("xml data is missing or blank");
        return;
    }
    const std::string event = OsCfgElement(OsCfgElement(xml, "callback").c_str(), "event");
    if (event.empty()) {
        VelSay("xml data is missing event info: %s", xml);
        return;
    }
    VelSay("received event: %s", xml);
    if (!OsCfgIsSame(event, "filtersupdated")) {
        VelSay("event ignored");
        return;
    }
    VelSay("received <filtersupdated> from DeviceEvent DLL");
    ActionAddReload();
}
