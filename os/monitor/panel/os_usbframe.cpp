#define OS_UNIT "os_cosusbhttp"

#include "os/monitor/panel/os_usbframe.h"

#include <cstdlib>

#include "os/core/os_habits.h"
#include "os/monitor/os_monitorhabits.h"

static constexpr size_t kFrameHeader = 8;
static constexpr size_t kFrameLengthBytes = 4;  // little-endian; the tag follows
static constexpr size_t kFrameLine = 511;

std::string OsUsbRequestText(std::string_view method, const std::string& target, const std::string& body)
{
    if (method == "GET")
        return OsMonitorFormat("GET %s HTTP/1.1\r\nHost: USB\r\n\r\n", target.c_str());
    if (method == "DELETE")
        return OsMonitorFormat("DELETE %s HTTP/1.1\r\nHost: USB\r\nAccept: text/html, */*; q=0.01\r\n\r\n", target.c_str());
    if (method == "POST")
        return OsMonitorFormat(
                   "POST %s HTTP/1.1\r\nHost: USB\r\nContent-Length: %zu\r\n"
                   "Content-Type: application/json; charset=UTF-8\r\n\r\n",
                   target.c_str(), body.size()) +
               body;
    if (method == "RAW")
        return target.starts_with("POST") ? target + body : target;
    return "";
}

std::string OsUsbFrame(char tag, std::string_view text)
{
    std::string frame(kFrameHeader, '\0');
    for (size_t byte = 0; byte < kFrameLengthBytes; ++byte)
        frame[byte] = static_cast<char>((kFrameHeader + text.size()) >> 8 * byte);
    frame[kFrameLengthBytes] = tag;
    return frame += text;
}

OsUsbReplyFrame::OsUsbReplyFrame(std::string_view frame)
{
    if (frame.size() <= kFrameHeader)
        return;
    tag = frame[kFrameLengthBytes];
    text = frame.substr(kFrameHeader);
    text = text.substr(0, text.find('\0'));

    std::string_view rest = text;
    for (int index = 0; OsUsbHas(rest, "\n"); ++index) {
        std::string line(rest.substr(0, std::min(rest.find('\n'), kFrameLine)));
        rest.remove_prefix(rest.find('\n') + 1);
        if (line.ends_with('\r'))
            line.pop_back();
        if (line.empty()) {
            body = rest;
            return;
        }
        OsLogDebug("event>>> header[%d]: %s", index, line.c_str());
        if (constexpr std::string_view kStatus = "Status: "; OsUsbHas(line, kStatus))
            status = atoi(line.c_str() + kStatus.size());
    }
}
