// DeviceEventHttp: the service's monitor runs a scanner's event channel through it.

#include "os/config/os_coscfg_text.h"
#include "os/core/os_lasting.h"
#include "os/monitor/panel/os_cosusbhttp.h"
#include "sim/device/evententry.h"

namespace {

class HttpSession : public EventSession {
public:
    std::string Open(const Element&) override { return "success"; }

    std::string Do(const Element& command) override
    {
        if (command.name == "monitorbegin") {
            // The reader of device lists passes over one that doesn't say this.
            const std::string devices = OsCfgReplaceAll(command.text, "<device>", "<device>" + Tag("velmond", "true"));
            return m_channel.MonitorStart(devices.c_str(), /*usegiven=*/true, nullptr) ? "success" : "fail";
        }
        if (command.name == "monitorend")
            m_channel.MonitorStop(/*deregister=*/true);
        else if (command.name == "userchanged")
            m_channel.MonitorUserChanged(command.Get("loggedin").c_str(), command.Get("sessionid").c_str(),
                                         command.Get("username").c_str());
        else
            return "fail";
        return "success";
    }

private:
    COsUsbHttp m_channel{COsUsbHttp::kDefaultButtons, nullptr, nullptr, /*full=*/true, nullptr, 0, /*buttonsonly=*/false};
};

OsLasting<EventEntry> g_http("http", []() -> EventSession* { return new HttpSession; });

}  // namespace

extern "C" [[gnu::visibility("default")]] const char* DeviceEventHttp(const char* task)
{
    return g_http->Enter(task);
}
