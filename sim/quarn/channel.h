#pragma once
// The partner's end of the exchange with the driver: reads task after task and writes a reply to each.

#include <functional>
#include <string>

struct ChannelPlace {
    std::string address;
    std::string port;
    std::string name;
    unsigned long driver = 0;  // its process
};

// Until the driver closes the interface or is gone. False when there was no connection.
bool ServeDriver(const ChannelPlace& place, const std::function<std::string(const std::string& task)>& answer,
                 const std::function<int()>& pieces);

// The text of an argument that is written in Base64.
std::string DecodeArgument(const char* base64);
