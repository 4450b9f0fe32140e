#include "sim/scanner/http.h"

#include <cstdlib>
#include <cstring>
#include <sstream>

#include "sim/device/element.h"

namespace {

// clang-format off
constexpr struct {
    const char* key;
    const char* value;
    bool instatus;
} kWebSettings[] = {
    {"USB_HOST_CONNECTED",    "0"},
    {"ETH0_CARRIER_DETECTED", "0"},
    {"ETH0_IP_ADDRESS",       ""},
    {"ETH0_NETMASK",          "255.0.0.0"},
    {"ETH0_MAC_ADDRESS",      "02:00:00:00:10:00"},
    {"ETH0_IP_MODE",          "STATIC"},
    {"WIFI_IP_ADDRESS",       ""},
    {"WIFI_NETMASK",          ""},
    {"WIFI_MAC_ADDRESS",      ""},
    {"WIFI_SIGNAL_STRENGTH",  "0"},
    {"WIFI_LINK_QUALITY",     "0"},
    {"WIFI_BITRATE",          ""},
    {"WIFI_ESSID",            ""},
    {"WIFI_MODE",             "OFF"},
    {"WIFI_STA_IP_MODE",      ""},
    {"LOW_POWER_MODE",        "0"},
    {"FLATBED_CONNECTED",     "0"},
    {"SW_UPDATE_STATUS",      "idle"},
    {"UserMode",              "MULTI"},
    {"HCC_ENABLE_SSL",        "off"},
    {"LockPortOut",           "5000"},
    {"LockPortIn",            "5001"},
    {"Vid",                   "feed",        true},
    {"Pid",                   "1000",        true},
    {"Mfg",                   "Pilvo",       true},
    {"Mdl",                   "Demo%201000", true},
    {"DisplayName",           "Demo%201000", true},
    {"HostName",              "scan1",       true},
    {"SerialNum",             "",            true},
    {"PlatformVersion",       "1.2.3",       true},
    {"OCPGraphicFormat",      "png"},
    {"OCPGraphicWidth",       "96"},
    {"OCPGraphicHeight",      "96"},
};
// clang-format on

const char* HttpReason(int status)
{
    constexpr std::pair<int, const char*> kReasons[] = {{200, "OK"},
                                                        {403, "Forbidden"},
                                                        {404, "Not Found"},
                                                        {405, "Method Not Allowed"},
                                                        {408, "Request Timeout"},
                                                        {420, "Method Failure"},
                                                        {429, "Too Many Requests"}};
    for (const auto& [number, reason] : kReasons)
        if (number == status)
            return reason;
    return "Error";
}

}  // namespace

std::optional<HttpRequest> HttpRequest::Parse(std::string_view text)
{
    constexpr std::string_view kHeadEnd = "\r\n\r\n";
    constexpr char kLength[] = "\r\nContent-Length:";
    const size_t end = text.find(kHeadEnd);
    if (end == text.npos)
        return std::nullopt;
    const std::string head(text.substr(0, end));
    text.remove_prefix(end + kHeadEnd.size());
    const char* const announced = strcasestr(head.c_str(), kLength);
    const size_t length = announced ? strtoul(announced + strlen(kLength), nullptr, 10) : 0;
    if (text.size() < length)
        return std::nullopt;

    HttpRequest request = {.body = std::string(text.substr(0, length))};
    std::string target;
    std::istringstream(head) >> request.method >> target;
    if (!target.starts_with('/'))
        target.erase(0, target.find('/', target.find("//") + 2));
    request.path = target.substr(0, target.find('?'));
    request.query = Between(target, "?", " ");
    return request;
}

std::string HttpRequest::Parameter(const std::string& name) const
{
    return Between("&" + query, "&" + name + "=", "&");
}

// Clients on USB look for the status in a line of its own.
std::string HttpReply::Text() const
{
    const std::string words = std::to_string(status) + " " + HttpReason(status);
    return "HTTP/1.1 " + words + "\r\nStatus: " + words +
           "\r\nContent-Type: application/json\r\nContent-Length: " + std::to_string(body.size()) +
           "\r\nConnection: close\r\n\r\n" + body;
}

WebApi::WebApi()
{
    for (const auto& setting : kWebSettings)
        m_settings[setting.key] = setting.value;
}

std::optional<HttpReply> WebApi::Answer(const HttpRequest& request, const std::stop_token& stop)
{
    Lock lock(m_lock);
    const bool event = request.path == "/api/scanner/event";
    if (Failure& failure = m_failures[event ? request.method : "SETTINGS"]; failure.times > 0) {
        --failure.times;
        return failure.reply;
    }
    if (event)
        return AnswerEvent(request, stop, lock);
    if (request.method == "GET" && request.path == "/api/config/settings")
        return Document("SystemStatus", /*whole=*/true);
    if (request.method == "GET" && request.path == "/api/scanner/status")
        return Document("Status", /*whole=*/false);
    return HttpReply{404};
}

HttpReply WebApi::Document(const char* name, bool whole) const
{
    std::string members;
    for (const auto& setting : kWebSettings)
        if (whole || setting.instatus)
            members +=
                std::string(members.empty() ? "\"" : ",\"") + setting.key + "\":\"" + m_settings.at(setting.key) + "\"";
    return {200, std::string("{\"") + name + "\":{" + members + "}}"};
}

void WebApi::Set(const std::string& key, const std::string& value)
{
    const Lock lock(m_lock);
    m_settings[key] = value;
}

std::string WebApi::Get(const std::string& key)
{
    const Lock lock(m_lock);
    return m_settings[key];
}
