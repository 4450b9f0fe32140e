#define OS_UNIT "vel_cosipc"

#include "apps/velmond/vel_cosipc.h"

#include <atomic>
#include <cstdio>
#include <cstring>
#include <utility>

#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr size_t kIpcDocumentSize = 1024;

std::atomic<int64_t> s_ipcWritten;  // the stamp of this process's own last message

int64_t IpcKey(const OsTimeRecord& time)
{
    time_t seconds = 0;
    COsTime::ConvertSystemToTimet(&time, &seconds);
    return seconds * int64_t{1000} + time.millisecond;
}

int64_t IpcKeyOf(const std::string& stamp)
{
    OsTimeRecord time{};
    sscanf(stamp.c_str(), "%4hu-%2hu-%2hu %2hu:%2hu:%2hu.%3hu", &time.year, &time.month, &time.day, &time.hour, &time.minute,
           &time.second, &time.millisecond);
    return IpcKey(time);
}

}  // namespace

bool COsIpc::Write(const std::string& path, const std::string& data, bool stale)
{
    constexpr int kLockMs = 1000;
    const std::string folder(OsCfgFolderOf(path));
    if (const EOSSTS status = COsFile::Exists(folder.c_str()) ? OS_STS_SUCCESS : COsFile::Create(folder.c_str())) {
        OsLogDebug("Unable to create directory: %d %s", status, folder.c_str());
        return false;
    }
    OsTimeRecord now;
    COsTime::GetSystemTime(&now);
    char document[kIpcDocumentSize];
    if (COsString::SStrPrintf(document, sizeof document,
                              "<?xml version='1.0' ?>\r\n<osipc>\r\n\t<message>\r\n\t\t<stale>%d</stale>\r\n"
                              "\t\t<time>%04d-%02d-%02d %02d:%02d:%02d.%03d</time>\r\n\t\t<data><![CDATA[%s]]></data>\r\n"
                              "\t</message>\r\n</osipc>\r\n",
                              stale, now.year, now.month, now.day, now.hour, now.minute, now.second, now.millisecond,
                              data.c_str()) < 0)
        return false;
    s_ipcWritten = IpcKey(now);
    const EOSSTS status = COsFile::WriteFile(path.c_str(), document, /*quiet=*/false, /*flush=*/true, kLockMs);
    if (status != OS_STS_SUCCESS)
        OsLogError("OsFileWriteFile failed: %d <%s>", status, path.c_str());
    return status == OS_STS_SUCCESS;
}

bool COsIpc::StartReader(Receiver receiver, const std::string& path)
{
    const std::string folder(OsCfgFolderOf(path));
    if (!COsFile::Exists(folder.c_str()) && COsFile::Create(folder.c_str()) != OS_STS_SUCCESS) {
        OsLogError("unable to create directory <%s>", folder.c_str());
        return false;
    }
    // Appending nothing: a message that somebody writes at this moment stays.
    if (!COsFile::Exists(path.c_str()))
        if (const EOSSTS status =
                COsFile::WriteFile(path.c_str(), "", /*quiet=*/false, /*flush=*/false, -1, 0, /*append=*/true)) {
            OsLogError("unable to create file %d <%s>", status, path.c_str());
            return false;
        }
    m_receiver = std::move(receiver);
    m_path = path;
    m_lastkey = 0;
    const std::string label = "COsIpc::StartReader(" + std::string(OsCfgNameOf(path)) + ")";
    if (m_watch.MonitorStart(label.c_str(), path.c_str(), MonitorEventLaunchpad, this, kVelEveryChange) == OS_STS_SUCCESS)
        return true;
    OsLogError("usbpnp>>> MonitorStart failed...");
    return false;
}

EOSSTS COsIpc::MonitorEventLaunchpad(void* monitor)
{
    void* ipc = nullptr;
    OsFileMonitorEvent event{};
    static_cast<COsFile*>(monitor)->MonitorGetInfo(nullptr, nullptr, 0, nullptr, nullptr, &ipc, &event);
    static_cast<COsIpc*>(ipc)->MonitorEvent(event);
    return OS_STS_SUCCESS;
}

// Whatever has happened to the file, what counts is what stands in it now.
void COsIpc::MonitorEvent(const OsFileMonitorEvent& event)
{
    OsLogDebug("ipc file changed detected: %d <%s>", static_cast<int>(event.u32Event), m_path.c_str());
    // Everybody can write it: a file of any size costs no more than this.
    char text[16 * kIpcDocumentSize];
    if (const EOSSTS status = COsFile::ReadFile(m_path.c_str(), text, /*quiet=*/true, sizeof text)) {
        OsLogDebug("OsFileReadFile failed: %d <%s>", status, m_path.c_str());
        return;
    }
    if (const std::string data = ParseData(text, event.u32Event == OS_FILEMONITOR_START); !data.empty())
        m_receiver(data);
}

// The data of the file's last message; empty when it isn't to be taken.
std::string COsIpc::ParseData(const char* text, bool starting)
{
    constexpr char kMessage[] = "<message>";
    std::string data;
    for (const char* next = strstr(text, kMessage); next; next = strstr(next + 1, kMessage)) {
        const std::string message = OsCfgElement(next, "message");
        data = OsCfgElement(message.c_str(), "data");
        const int64_t key = IpcKeyOf(OsCfgElement(message.c_str(), "time"));
        // An old one is remembered, too: a mere touch of the file would bring it again.
        const bool known = key == std::exchange(m_lastkey, key) || key == s_ipcWritten;
        if (known) {
            OsLogDebug("already processed this message");
            return "";
        }
    }
    // Whatever it says: anybody could end every service at its start by leaving one there.
    if (starting) {
        OsLogDebug("data is from before we started");
        return "";
    }
    if (data.empty())
        OsLogDebug("Incomplete data, no payload...");
    return data;
}
