#pragma once
// The whole scanner: its firmware, the wires that it has, and the list that says where it is.

#include <memory>
#include <mutex>

#include "sim/scanner/cable.h"
#include "sim/scanner/net.h"

struct MachineOptions {
    bool usb = false;
    std::string address;  // empty: no network
    bool tls = false;
    std::string serial = "10000001";
    std::string list;
};

class Machine {
public:
    explicit Machine(const MachineOptions& options);  // unplugged
    ~Machine();

    // wire: "usb", "net", or empty for all that it has.
    void Connect(std::string_view wire, bool plugged);
    void Twin(const std::string& serial);  // without one they go
    std::string UsbFolder() const { return m_cable ? m_cable->Device().Folder() : ""; }
    void SpoilEchoes(int times);
    // Where a pipe's unasked messages go: to the lock's owner, else to the best wire that is up.
    Wire& WireOf(Pipe pipe);

    Firmware firmware;

private:
    void Switch(std::string_view wire, bool plugged);
    void WriteList();

    const MachineOptions m_options;
    const std::unique_ptr<Cable> m_cable;
    const std::unique_ptr<Network> m_network;
    std::mutex m_lock;
    bool m_onusb = false;
    bool m_onnetwork = false;
};
