// DeviceEventLegacy: a model whose library reports the buttons itself. Its panel is the FIFO that ZOR_SIMPANEL names, which
// takes the lines "button 2" and "offline".

#include <fcntl.h>
#include <poll.h>
#include <sys/eventfd.h>

#include <algorithm>
#include <map>
#include <sstream>
#include <thread>

#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_lasting.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "sim/device/evententry.h"

namespace {

// Do records the callbacks that the application registers, while a thread of the session reads the
// panel and calls them. m_lock guards the registrations, which both sides use; m_stop ends the
// thread.
class LegacySession : public EventSession {
public:
    ~LegacySession() override
    {
        // Wakes ReadPanel from a poll without timeout, so it has to come before the join. Where
        // Open failed there is no thread to join.
        eventfd_write(m_stop.Get(), 1);
        if (m_thread.joinable())
            m_thread.join();
    }

    std::string Open(const Element&) override
    {
        COsDeviceList model;
        model.Load(/*all=*/false, nullptr);
        const std::vector<OsUsbFind> devices = model.Entries();
        const auto usb = std::ranges::find(devices, OS_USBWIRE_USB, &OsUsbFind::eosusbwire);
        // Without a USB scanner in the list the session fails before the panel is opened or the
        // thread started.
        if (usb == devices.end())
            return "fail";
        m_device = *usb;
        char panel[512] = "";
        COsCfg::GetEnv("ZOR_SIMPANEL", "", sizeof panel, panel);
        m_panel.Reset(open(panel, O_RDWR | O_CLOEXEC));  // as a writer too: else it would end with each one that leaves
        // Started last, because ReadPanel uses m_panel and, through Call, m_device.
        m_thread = std::thread(&LegacySession::ReadPanel, this);
        return "success";
    }

    std::string Do(const Element& command) override
    {
        constexpr std::string_view kKnown[] = {"monitorbegin",   "monitorend",    "userchanged",     "resourcelock",
                                               "resourceunlock", "setocpbuttons", "registercallback"};
        if (command.name == "registercallback") {
            const std::lock_guard lock(m_lock);
            // A second registration under the same name replaces the first.
            m_registrations[command.Get("callbackname")] = command;
        }
        // The other known commands succeed without any effect here.
        return std::ranges::count(kKnown, command.name) ? "success" : "fail";
    }

private:
    void ReadPanel()
    {
        pollfd waits[] = {{m_stop.Get(), POLLIN, 0}, {m_panel.Get(), POLLIN, 0}};
        // Ends once m_stop is readable, which it stays, as nobody reads it.
        while (poll(waits, std::size(waits), -1) < 0 || !waits[0].revents) {
            // Zeroed and read one byte short: at most 4095 bytes arrive, and the text stays
            // terminated.
            char text[4096] = "";
            if (!waits[1].revents || read(m_panel.Get(), text, sizeof text - 1) <= 0)
                continue;
            std::istringstream lines(text);
            for (std::string line; std::getline(lines, line);)
                if (line == "offline")
                    Call("connectionchange", Tag("deviceonline", "false"));
                else if (line.starts_with("button "))
                    Call("buttonevent", Tag("buttonnumber", Between(line, " ", "\n")));
        }
    }

    void Call(const std::string& name, const std::string& content)
    {
        std::unique_lock lock(m_lock);
        // Copied so that the callback runs without the lock: one that registers another callback
        // would otherwise block on it in Do.
        const Element registration = m_registrations[name];
        lock.unlock();
        const std::string document = Tag(
            "callback", Tag("callbackname", name) + Tag("userargumentptr", registration.Get("userargumentptr")) + content);
        EventCallback{registration}(document.c_str(), &m_device);
    }

    OsUsbFind m_device{};
    std::mutex m_lock;
    std::map<std::string, Element> m_registrations;
    OsDescriptor m_panel;
    OsDescriptor m_stop{eventfd(0, EFD_CLOEXEC)};
    std::thread m_thread;
};

OsLasting<EventEntry> g_legacy("legacy", []() -> EventSession* { return new LegacySession; });

}  // namespace

extern "C" [[gnu::visibility("default")]] const char* DeviceEventLegacy(const char* task)
{
    return g_legacy->Enter(task);
}
