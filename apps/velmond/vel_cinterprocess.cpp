#define OS_UNIT "vel_cinterprocess"

#include "apps/velmond/vel_cinterprocess.h"

#include "apps/velmond/vel_cvelmond.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"

namespace {

constexpr AppWord<EINTERPROCESSMODE> kIpcModes[] = {
    {VEL_IPCMODE_DESKTOP, "desktop"},
    {VEL_IPCMODE_SERVICE, "service"},
};

constexpr AppWord<EINTERPROCESSACTION> kIpcActions[] = {
    {VEL_IPCACTION_DEBUG, "debug"},
    {VEL_IPCACTION_PAUSE, "pause"},
    {VEL_IPCACTION_START, "start"},
    {VEL_IPCACTION_STOP, "stop"},
};

std::string IpcFile(EINTERPROCESSMODE mode)
{
    return CInterProcess::GetFolder() + "/" + AppWordOf(kIpcModes, mode) + ".xml";
}

std::string IpcLine(const std::string& element, const std::string& text)
{
    return "\t<" + element + ">" + text + "</" + element + ">\r\n";
}

}  // namespace

std::string CInterProcess::GetFolder()
{
    return OsCfgPath(OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY) + "/common/velmond";
}

bool CInterProcess::Send(EINTERPROCESSMODE mode, EINTERPROCESSDESTINATION destination, EINTERPROCESSACTION action,
                         const char* user)
{
    const std::string outer = AppWordOf(kIpcModes, mode);
    OsLogDebug("Enter method: CInterProcess::Send(%s)", outer.c_str());
    std::string lines = IpcLine("action", AppWordOf(kIpcActions, action));
    if (destination != VEL_IPCDESTINATION_ALL) {
        if (!user || !*user) {
            OsLogDebug("User name is missing");
            return false;
        }
        lines += IpcLine(destination == VEL_IPCDESTINATION_SPECIFICUSER ? "user" : "notuser", user);
    }
    if (COsIpc::Write(IpcFile(mode), "<" + outer + ">\r\n" + lines + "</" + outer + ">", /*stale=*/false))
        return true;
    OsLogDebug("Unable to write inter process data");
    return false;
}

bool CInterProcess::StartReader(EINTERPROCESSMODE mode, Receiver receiver, void* context)
{
    const auto deliver = [=](const std::string& body) {
        if (const EINTERPROCESSACTION action = ParseData(mode, body))
            receiver(context, action, AppWordOf(kIpcActions, action));
    };
    if (m_channel.StartReader(deliver, IpcFile(mode)))
        return true;
    OsLogError("Unable to start");
    return false;
}

// VEL_IPCACTION_UNSUPPORTED for every message that isn't to be followed.
EINTERPROCESSACTION CInterProcess::ParseData(EINTERPROCESSMODE mode, const std::string& body)
{
    const std::string outer = std::string("<") + AppWordOf(kIpcModes, mode) + ">";
    if (body.find(outer) == std::string::npos) {
        OsLogError("Invalid outer tag: %s", outer.c_str());
        return VEL_IPCACTION_UNSUPPORTED;
    }
    const std::string word = OsCfgElement(body.c_str(), "action");
    const EINTERPROCESSACTION action = AppValueOf(kIpcActions, word);
    if (!action || word != AppWordOf(kIpcActions, action)) {
        OsLogError("unsupported action: %s", word.c_str());
        return VEL_IPCACTION_UNSUPPORTED;
    }
    const std::string user = OsCfgElement(body.c_str(), "user");
    if (!user.empty() && !OsCfgIsSame(user, CVelmond::GetUsername())) {
        OsLogDebug("Message not for us, only for: %s", user.c_str());
        return VEL_IPCACTION_UNSUPPORTED;
    }
    const std::string excluded = OsCfgElement(body.c_str(), "notuser");
    if (OsCfgIsSame(excluded, CVelmond::GetUsername())) {
        OsLogDebug("Message for everyone but us, so ignore it: %s", excluded.c_str());
        return VEL_IPCACTION_UNSUPPORTED;
    }
    OsLogDebug("ipc received: %s,%s", AppWordOf(kIpcActions, action), word.c_str());
    return action;
}
