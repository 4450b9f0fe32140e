// The entry point for velmond: it builds the service's event monitor, and tells velmond when a pairing has changed.

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_lasting.h"
#include "os/files/os_cosfile.h"
#include "sim/device/evententry.h"

namespace {

class ServiceSession : public EventSession {
public:
    ~ServiceSession() override { m_filters.MonitorStop(); }

    std::string Open(const Element& command) override
    {
        const Element* const registration = command.Find("monitor") ? command.Find("monitor") : command.Find("register");
        if (!registration)
            return "fail";
        m_callback = EventCallback(*registration);
        // A monitor first puts the models' USB entries into the filters. This one does it before they are watched, else the
        // service would start afresh for that. The next one reads them when they are, so that no change is lost.
        if (m_callback.function)
            MakeMonitor({.mode = OS_USBMONITORMODE_SERVICE, .skipscan = true});
        const uint32_t changes = OS_FILEMONITOR_WRITTEN | OS_FILEMONITOR_DELETED | OS_FILEMONITOR_MOVEDTO;
        const std::string folder = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS);
        if (m_callback.function && m_filters.MonitorStart("filters", folder.c_str(), "*.filter", OnFilter, this, changes))
            return "fail";
        std::string status;
        m_transport = MakeMonitor({.mode = OS_USBMONITORMODE_SERVICE, .skipscan = !m_callback.function}, &status);
        return status.empty() ? "fail" : status;
    }

    std::string Do(const Element& command) override
    {
        if (command.name == "monitorbegin" || command.name == "registerbegin")
            return StatusWord(m_transport->MonitorStart(false));
        if (command.name == "monitorend" || command.name == "registerend")
            m_transport->MonitorStop();
        else if (command.name == "userchanged")
            m_transport->MonitorUserChanged(command.Get("loggedin").c_str(), command.Get("sessionid").c_str(),
                                            command.Get("username").c_str());
        else
            return "fail";
        return "success";
    }

private:
    static EOSSTS OnFilter(void* watch)
    {
        bool starting = false;
        void* session = nullptr;
        static_cast<COsFile*>(watch)->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &session, nullptr);
        if (const EventCallback& callback = static_cast<ServiceSession*>(session)->m_callback; !starting)
            callback("<callback><event>filtersupdated</event></callback>", callback.argument);
        return OS_STS_SUCCESS;
    }

    EventCallback m_callback;
    COsFile m_filters;
    std::unique_ptr<COsUsb> m_transport;
};

OsLasting<EventEntry> g_service("service", []() -> EventSession* { return new ServiceSession; });

}  // namespace

extern "C" [[gnu::visibility("default")]] const char* DeviceEvent(const char* task)
{
    return g_service->Enter(task);
}
