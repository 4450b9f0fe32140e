#define OS_UNIT "os_cosmonitor"
// A follower inside the service program starts the programs that fresh records of the events files name.

#include <map>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/core/os_lasting.h"
#include "os/monitor/os_buttons.h"
#include "os/monitor/os_cosmonitorimpl.h"
#include "os/xml/os_cosjson.h"

namespace {

constexpr time_t kEventFreshSeconds = 3;
constexpr int kEventReadMs = 3000;
constexpr uint32_t kEventProgramSize = 512;

// Every write of any events file brings all the fresh ones here again.
bool IsNewRecord(const std::string& file, const std::string& record)
{
    static std::mutex s_lock;
    static OsLasting<std::map<std::string, std::string>> s_last;
    const std::lock_guard lock(s_lock);
    return std::exchange((*s_last)[file], record) != record;
}

void StartProgramOfRecord(const OsFileInfo& file)
{
    std::string record;
    COsJson json;
    if (OsReadTrustedFile(file.szPath, record, kEventReadMs) != OS_STS_SUCCESS || record.empty() ||
        !json.Load(record.c_str()))
        return;
    const std::string program = OsJsonText(json, "program", kEventProgramSize);
    if (!program.empty() && IsNewRecord(file.szName, record))
        COsThread().Spawn(OS_SPAWNFLAGS_DETACH | OS_SPAWNFLAGS_LOGGEDINUSER, program.c_str(), program.c_str(), nullptr);
}

}  // namespace

EOSSTS EventStartProgramLaunchpad(void*)
{
    const time_t now = COsTime::GetTimeStamp();
    for (const OsFileInfo& file : OsUsbListing(OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS) + "/*.events")) {
        time_t written = 0;
        COsTime::ConvertSystemToTimet(&file.ostimerecordModified, &written);
        if (written + kEventFreshSeconds >= now)
            StartProgramOfRecord(file);
    }
    return OS_STS_SUCCESS;
}
