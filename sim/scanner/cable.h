#pragma once
// The USB wire: what waits behind the device's endpoints, and the web API over the two event pipes.

#include <deque>
#include <map>
#include <mutex>
#include <thread>

#include "sim/scanner/firmware.h"
#include "sim/scanner/usb.h"

class Cable final : public Wire, private UsbEndpoints {
public:
    explicit Cable(Firmware& firmware) : m_firmware(firmware) {}

    // One of these at a time.
    void Plug();
    void Unplug();
    UsbDevice& Device() { return m_device; }

    void Send(Pipe pipe, Message message, uint64_t client = 0) override;
    void Drop(Pipe pipe) override;

private:
    bool Receive(uint64_t client, Pipe pipe, std::string_view bytes) override;
    std::optional<std::string> Take(Pipe pipe, size_t most) override;
    bool Fails() override { return m_firmware.cablefails.exchange(false); }
    unsigned Sleeps() override { return m_firmware.sleeps; }
    void Gone(uint64_t client) override;
    void DropUnreadReplies();
    void ReceiveRequest(std::string_view bytes);
    void DropRequest();

    Firmware& m_firmware;
    std::mutex m_lock;
    std::map<Pipe, std::deque<Message>> m_unread;
    std::mutex m_requestlock;  // before m_lock
    std::string m_begun;       // of the next request
    std::jthread m_request;
    UsbDevice m_device{*this};
};
