#pragma once
// HTTP on a scanner's event pipes: each request and reply stands behind 8 bytes with its total length and a tag, by which a
// reply is matched to its request.

#include <string>
#include <string_view>

constexpr char kOsUsbTagEvent = 'E';  // the long poll
constexpr char kOsUsbTagDelete = '8';
constexpr char kOsUsbTagRequest = '9';

// The text of a "GET", "DELETE" or "POST"; for "RAW" the target is that text. Empty for another method.
std::string OsUsbRequestText(std::string_view method, const std::string& target, const std::string& body);
std::string OsUsbFrame(char tag, std::string_view text);

// It points into the frame. A frame that is no longer than its header has no tag, and nothing else.
struct OsUsbReplyFrame {
    explicit OsUsbReplyFrame(std::string_view frame);

    char tag = 0;
    int status = 0;  // of its line "Status: "; 0 without one
    std::string_view text;
    std::string_view body;
};
