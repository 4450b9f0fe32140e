// Gives an application a session on the USB transport's monitor, of one of two kinds that its
// opening task picks. With configure the session reads the device list and can then pair scanners;
// with register it keeps the application's callback and passes the monitor's events on to it. Do
// tells the two kinds apart by whether m_devices is filled.
#define OS_UNIT "deviceevent"
// DeviceEvent: tarnix pairs a scanner through it, and applications hear of scanners and buttons.

#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "sim/device/evententry.h"

const char* g_szOsXml =
    "<arguments>\n"
    "\t<uniquename>deviceevent</uniquename>\n"
    "\t<entity>utility</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "</arguments>";

namespace {

class ClientSession : public EventSession {
public:
    std::string Open(const Element& command) override
    {
        if (command.Find("configure"))
            return OpenToPair();
        const Element* const registration = command.Find("register");
        if (!registration)
            return "fail";
        // Set before the monitor gets this session as its argument, since OnEvent calls through
        // it.
        m_callback = EventCallback(*registration);
        m_transport = MakeMonitor({.mode = OS_USBMONITORMODE_CLIENT3, .callback = OnEvent, .argument = this});
        return "success";
    }

    std::string Do(const Element& command) override
    {
        if (!m_devices.empty()) {
            if (command.name == "configureset")
                return Pair(command.Get("pairingid"));
            // The work is all in configureset; these two are merely acknowledged.
            return command.name == "configurebegin" || command.name == "configureend" ? "success" : "fail";
        }
        if (command.name == "registerbegin")
            return StatusWord(m_transport->MonitorStart(false));
        if (command.name != "registerend")
            return "fail";
        m_transport->MonitorStop();
        return "success";
    }

private:
    std::string OpenToPair()
    {
        const OsPtr<char> configuration(COsUsb::DeviceConfig(nullptr, false));
        const std::string devices = configuration ? Between(configuration.get(), "<devicelist>", "</devicelist>") : "";
        // Covers a missing configuration as well as a list without content; m_devices then stays
        // empty.
        if (devices.empty())
            return "fail";
        // Filled before MakeMonitor, whose options point into this string, and left unchanged from
        // then on.
        m_devices = Tag("devicelist", devices);
        m_transport = MakeMonitor({.mode = OS_USBMONITORMODE_CLIENT, .devices = m_devices.c_str()});
        return "success";
    }

    std::string Pair(const std::string& pairingid)
    {
        char* paired = nullptr;
        const EOSSTS status =
            m_transport->MonitorConfigureSet(m_devices.c_str(), pairingid.c_str(), "false", &paired, nullptr, nullptr);
        // The text that came back is released unread: the caller gets just the status word.
        OsFree(paired);
        return StatusWord(status);
    }

    static int OnEvent(const char* document, void* session)
    {
        const EventCallback& callback = static_cast<ClientSession*>(session)->m_callback;
        callback(document, callback.argument);
        return 0;
    }

    std::string m_devices;  // of a session that pairs. Without them a pairing by USB would be an unpairing
    EventCallback m_callback;
    // Declared last, so destroyed first, while the callback and the device list still exist.
    std::unique_ptr<COsUsb> m_transport;
};

OsLasting<EventEntry> g_client("event", []() -> EventSession* { return new ClientSession; });

}  // namespace

extern "C" [[gnu::visibility("default")]] const char* DeviceEvent(const char* task)
{
    return g_client->Enter(task);
}
