#include "sim/scanner/machine.h"

#include <fcntl.h>

#include <cstring>
#include <stdexcept>

Machine::Machine(const MachineOptions& options)
    : firmware([this] { Connect("", /*plugged=*/false); }), m_options(options),
      m_cable(options.usb ? std::make_unique<Cable>(firmware) : nullptr),
      m_network(options.address.empty() ? nullptr : std::make_unique<Network>(firmware, options.address, options.tls))
{
    firmware.web.Set("SerialNum", options.serial);
    firmware.web.Set("ETH0_IP_ADDRESS", options.address);
    firmware.web.Set("HCC_ENABLE_SSL", options.tls ? "on" : "off");
}

Machine::~Machine()
{
    firmware.tasks.Stop();
    Switch("", /*plugged=*/false);
}

void Machine::Connect(std::string_view wire, bool plugged)
{
    const std::lock_guard lock(m_lock);
    Switch(wire, plugged);
    if (!m_options.list.empty())
        WriteList();
}

void Machine::Switch(std::string_view wire, bool plugged)
{
    const auto set = [&](auto& one, bool& state, const char* key) {
        if (std::exchange(state, plugged) == plugged)
            return;
        firmware.web.Set(key, plugged ? "1" : "0");
        if (plugged)
            return one.Plug();
        one.Unplug();
        firmware.lock.Gone({&one});
    };
    if (m_cable && wire != "net")
        set(*m_cable, m_onusb, "USB_HOST_CONNECTED");
    if (m_network && wire != "usb")
        set(*m_network, m_onnetwork, "ETH0_CARRIER_DETECTED");
}

// In place and under a lock, as the service does it.
void Machine::WriteList()
{
    const std::string model = Tag("group", "models") + Tag("devicetype", "adf") + Tag("model", kScannerModel) +
                              Tag("devicefriendlyname", kScannerModel) + Tag("folder", "zor_pilvo") +
                              Tag("deviceapi", "scannerentry") + Tag("velmond", "true");
    const std::string identity = kScannerIds + Tag("mfg", kScannerMaker) + Tag("mdl", kScannerModel) +
                                 CdataTag("serialnumber", firmware.web.Get("SerialNum"));
    std::string device;
    if (m_onusb)
        device = Tag("device", model + Tag("usb", identity + Tag("speed", "0x200")));
    else if (m_onnetwork)
        device =
            Tag("device", model + Tag("ether", identity + Tag("ipdns", m_options.address) + Tag("ipv4", m_options.address) +
                                                   Tag("mdnsname", firmware.web.Get("HostName") + "._scanner._tcp.local") +
                                                   Tag("lockportin", FactsOf(Pipe::LockIn).port) +
                                                   Tag("lockportout", FactsOf(Pipe::LockOut).port) +
                                                   Tag("tls", m_options.tls ? "on" : "off")));
    const std::string text = Tag("devicelist", device);

    const OsDescriptor file(open(m_options.list.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
    const struct flock whole = {.l_type = F_WRLCK};
    if (fcntl(file.Get(), F_SETLKW, &whole) != 0 || write(file.Get(), text.data(), text.size()) != std::ssize(text) ||
        ftruncate(file.Get(), std::ssize(text)) != 0)
        throw std::runtime_error("can't write " + m_options.list + ": " + strerror(errno));
}

void Machine::Twin(const std::string& serial)
{
    const std::lock_guard lock(m_lock);
    if (!m_cable)
        return;
    if (serial.empty())
        m_cable->Device().RemoveTwins();
    else
        m_cable->Device().AddTwin(serial);
}

void Machine::SpoilEchoes(int times)
{
    if (m_network)
        m_network->SpoilEchoes(times);
}

Wire& Machine::WireOf(Pipe pipe)
{
    if (m_cable && !FactsOf(pipe).port)
        return *m_cable;
    if (Wire* const owners = firmware.lock.OwnersWire())
        return *owners;
    const std::lock_guard lock(m_lock);
    if (m_onusb || !m_network)
        return *m_cable;
    return *m_network;
}
