#define OS_UNIT "os_cosusbhttp"
// The event thread: of each event a record in the events file and, in the service program, the start of the button's
// program. The texts come from a peer.

#include <cstdlib>

#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/monitor/cache/os_cosmonitorcache.h"
#include "os/monitor/os_buttons.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/usb/os_cosusb_velmond.h"
#include "os/xml/os_cosjson.h"

namespace {

constexpr int kEventButtonsLockMs = 3000;
constexpr int kEventRecordLockMs = 10000;
constexpr int kEventSpawnFlags = OS_SPAWNFLAGS_DETACH | 0x202;  // the other bits are for other platforms

// Those who follow the events file start what its "program" names, and put "Source" and "Event" into their documents.
bool EventIsSound(const std::string& text)
{
    COsJson json;
    if (!json.Load(text.c_str()) || !OsCfgTrim(text).starts_with('{')) {
        OsLogError("event>>> dropping an event that is no JSON object...%zu bytes", text.size());
        return false;
    }
    if (json.Get("program", nullptr, 0)) {
        OsLogError("event>>> dropping an event that names a program...<%s>", OsBeginWithoutPin(text).c_str());
        return false;
    }
    for (const char* const key : {"Source", "Event"})
        if (OsMonitorJson(json, key, static_cast<uint32_t>(text.size())).find_first_of("<>&") != text.npos) {
            OsLogError("event>>> dropping an event with markup...<%s>", OsBeginWithoutPin(text).c_str());
            return false;
        }
    return true;
}

// The entry of the button that the event names; empty without one.
std::string EventButton(const std::string& text, const std::string& path)
{
    constexpr std::string_view kKey = R"("Event":")";
    const size_t key = text.find(kKey);
    const long number = key == text.npos ? 0 : strtol(text.c_str() + key + kKey.size(), nullptr, 10);
    std::string buttons;
    if (number == 0 || OsButtonsRead(path, kEventButtonsLockMs, buttons) != OS_STS_SUCCESS)
        return "";
    return OsButtonsFind(buttons, std::to_string(number));
}

// Our members come first: a reader takes the first one of a name.
std::string EventRecord(std::string_view text, const std::string& username, const std::string& button)
{
    std::string record = "{" + OsEventStamp(username);
    for (const char* const key : {"owner", "program"})
        if (const std::string path = OsButtonsPath(button, key); !path.empty())
            record += "," + OsJsonMember(key, path);
    text.remove_prefix(text.find('{') + 1);
    if (!OsCfgTrim(text).starts_with('}'))
        record += ',';
    return record += text;
}

}  // namespace

void OsUsbHttpPod::Queue(OsUsbHttpEvent event)
{
    const std::lock_guard held(lock);
    events.push_back(std::move(event));
    eventthread.SetEvent(1);
}

void* COsUsbHttp::EventLaunchpad(void* thread)
{
    auto* const own = static_cast<COsThread*>(thread);
    static_cast<COsUsbHttp*>(own->GetArg())->Event(own);
    return nullptr;
}

void COsUsbHttp::Event(COsThread* thread)
{
    while (thread->GetCommand() == OS_THREADCMD_RUN) {
        std::unique_lock lock(m_pod->lock);
        if (m_pod->events.empty()) {
            lock.unlock();
            if (thread->WaitForEvent(-1, OS_UNIT, __LINE__) == OS_STS_FAIL)
                return;
            continue;
        }
        const OsUsbHttpEvent event = std::move(m_pod->events.front());
        m_pod->events.pop_front();
        lock.unlock();
        // On USB each of the scanner's events has suspended the channel, which waits to hear for whom.
        if (!HandleEvent(event) && !event.own && !event.late && OsIsServiceProgram())
            SetLinuxUsbSuspendButtonMonitoringPid(kNoProgram);
    }
}

// False when it is no press of a bound button.
bool COsUsbHttp::HandleEvent(const OsUsbHttpEvent& event)
{
    if (!EventIsSound(event.text))
        return false;
    const std::string button = EventButton(event.text, m_pod->paths.buttons);
    const std::string record = EventRecord(event.text, m_pod->UserName(), button);
    if (COsCfg::UseLegacyButtons(COsCfg::GetDrvletModeldir()))
        OsMonitorWrite(m_pod->paths.events, record, kEventRecordLockMs, /*flush=*/true);
    if (event.late)
        OsLogDebug("event>>> pressed while somebody had the scanner, which starts nothing...");
    else if (!button.empty() && OsIsServiceProgram() && !COsMonitorCache::Spawn(button.c_str(), kEventSpawnFlags, this))
        OsLogError("COsMonitorCache::Spawn failed...<%s>", button.c_str());
    OsLogDebug("event>>> COsMonitorCache::ButtonEvent: <%s> <%s>", m_pod->paths.events.c_str(),
               OsWithoutPin(record).c_str());
    return !button.empty();
}
