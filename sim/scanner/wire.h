#pragma once
// What the scanner's two wires have in common.

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "sim/scanner/pipes.h"

struct Message {
    static Message Of(std::string text)
    {
        const auto kept = std::make_shared<const std::string>(std::move(text));
        return {.owner = kept, .bytes = *kept};
    }

    std::shared_ptr<const void> owner;  // of the bytes
    std::string_view bytes;
    bool framed = true;                             // on the network
    int32_t lockid = 0;                             // for the frame
    std::chrono::steady_clock::time_point ready{};  // on USB, not sent before
};

// Any thread may call. No call waits for the client, and none calls the machine.
class Wire {
public:
    // Only the lock's replies go to a certain client; the other pipes are their newest one's.
    virtual void Send(Pipe pipe, Message message, uint64_t client = 0) = 0;
    // Forgets what nobody has read.
    virtual void Drop(Pipe pipe) = 0;
    virtual void HangUp(uint64_t client) {}

    // Bulk data, cut into messages.
    void Stream(Pipe pipe, const Message& data)
    {
        for (size_t at = 0; at < data.bytes.size(); at += kImageMessageBytes)
            Send(pipe, {.owner = data.owner, .bytes = data.bytes.substr(at, kImageMessageBytes)});
    }

protected:
    ~Wire() = default;
};

struct Client {
    Wire* wire = nullptr;
    uint64_t id = 0;

    bool operator==(const Client&) const = default;
};
