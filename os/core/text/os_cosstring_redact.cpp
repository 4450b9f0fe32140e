#define OS_UNIT "os_cosstring"
// Masks addresses, host names and pairing ids in texts that are about to be logged.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr char kRedactAll[] = "(redacted)";
constexpr std::string_view kRedactPart = "(redacted}";  // in place of a part of the text
constexpr size_t kRedactUrlSize = 1024;
constexpr size_t kRedactServerSize = 256;
constexpr size_t kRedactFilterFileSize = 65536;

struct RedactMarkers {
    std::string_view start;
    std::string_view end;
};
constexpr RedactMarkers kRedactFilterFileMarkers[] = {
    {"\"ETH0_IP_ADDRESS\":\"", "\""},
    {"<pairingid>", "</pairingid>"},
    {"<ipdns><![CDATA[", "]]></ipdns>"},
    {"<ipv4><![CDATA[", "]]></ipv4>"},
};

// On unless ZOR_REDACT says 0, or what reads as 0. Asked once.
bool RedactIsOn()
{
    static std::atomic<int> s_iRedact{-1};
    int redact = s_iRedact.load(std::memory_order_relaxed);
    if (redact < 0) {
        char value[16] = {};
        COsCfg::GetEnv("ZOR_REDACT", "", sizeof(value), value);
        redact = !*value || atoi(value) != 0;
        s_iRedact.store(redact, std::memory_order_relaxed);
    }
    return redact != 0;
}

void RedactBetween(std::string& text, const RedactMarkers& markers, bool all)
{
    size_t at = 0;
    while ((at = text.find(markers.start, at)) != std::string::npos) {
        at += markers.start.size();
        const size_t end = text.find(markers.end, at);
        if (end == std::string::npos)
            return;
        text.replace(at, end - at, kRedactPart);
        if (!all)
            return;
        at += kRedactPart.size() + markers.end.size();
    }
}

}  // namespace

const char* COsString::StrRedactIpDns(const char* a_szText)
{
    if (!a_szText || !*a_szText)
        return "";
    return strchr(a_szText, '.') && RedactIsOn() ? kRedactAll : a_szText;
}

const char* COsString::StrRedactUrl(const char* a_szUrl)
{
    if (!a_szUrl || !*a_szUrl)
        return "";
    if (!strstr(a_szUrl, "://") || !RedactIsOn())
        return a_szUrl;
    if (strlen(a_szUrl) > kRedactUrlSize - 2)
        return kRedactAll;

    std::string text = a_szUrl;
    RedactBetween(text, {"://", "/"}, false);
    if (text.size() >= kRedactUrlSize)
        return kRedactAll;
    thread_local char s_szUrl[kRedactUrlSize];
    return SStrCpy(s_szUrl, sizeof(s_szUrl), text.c_str());
}

const char* COsString::StrRedactServer(const char* a_szUrl)
{
    if (!a_szUrl || !*a_szUrl)
        return "";
    const char* const host = strstr(a_szUrl, "://");
    if (!host || !RedactIsOn())
        return a_szUrl;
    const size_t length = strlen(a_szUrl);
    const int kept = static_cast<int>(host - a_szUrl) + 3;
    if (length > kRedactServerSize - 2 || kept + sizeof(kRedactAll) > kRedactServerSize)
        return kRedactAll;
    thread_local char s_szServer[kRedactServerSize];
    SStrPrintf(s_szServer, sizeof(s_szServer), "%.*s%s", kept, a_szUrl, kRedactAll);
    return s_szServer;
}

const char* COsString::StrRedactFilterFile(const char* a_szText)
{
    if (!a_szText || !*a_szText)
        return "";
    constexpr const char* kHints[] = {"ETH0_IP_ADDRESS", "<pairingid>", "<ipdns>", "<ipv4>"};
    const bool told =
        std::any_of(std::begin(kHints), std::end(kHints), [a_szText](const char* hint) { return strstr(a_szText, hint); });
    if (!told || !RedactIsOn())
        return a_szText;
    if (strnlen(a_szText, kRedactFilterFileSize) >= kRedactFilterFileSize - 1)
        return kRedactAll;

    try {
        std::string text = a_szText;
        for (const RedactMarkers& markers : kRedactFilterFileMarkers)
            RedactBetween(text, markers, true);
        if (text.size() >= kRedactFilterFileSize)
            return kRedactAll;
        // Too large to have one per thread. With several in turn, threads that log at the same time don't meet.
        static char s_szFilterFile[8][kRedactFilterFileSize];
        static std::atomic<unsigned> s_next{0};
        char* const copy = s_szFilterFile[s_next++ % std::size(s_szFilterFile)];
        return static_cast<char*>(memcpy(copy, text.c_str(), text.size() + 1));
    } catch (const std::bad_alloc&) {
        return kRedactAll;
    }
}
