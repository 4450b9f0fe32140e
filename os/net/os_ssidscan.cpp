#define OS_UNIT "os_ssidscan"

#include "os/net/os_ssidscan.h"

#include <cstdio>
#include <cstring>
#include <optional>
#include <string>
#include <vector>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr int kSsidCurrentMs = 100;
constexpr int kSsidScanLineMs = 1000;
constexpr int kSsidReapMs = 1000;

// The network that a line of the tools names.
std::optional<std::string> SsidOfLine(const char* line)
{
    constexpr char kMarker[] = "ESSID:\"";
    const char* const marker = strstr(line, kMarker);
    if (!marker)
        return std::nullopt;
    char rest[256] = "";
    COsString::SStrCpy(rest, sizeof rest, marker + strlen(kMarker));
    const std::string name = rest;
    return name.substr(0, name.rfind('"'));
}

// The networks that a tool names until it falls silent; nothing when it can't be started.
template <class... Words>
std::optional<std::vector<std::string>> SsidAsk(int silence, Words... command)
{
    COsThread tool;
    if (tool.Spawn(OS_SPAWNFLAGS_STDIO, "/usr/bin/stdbuf", "/usr/bin/stdbuf", "-oL", "-eL", command..., nullptr)) {
        OsLogError("Spawn failed...");
        return std::nullopt;
    }
    std::vector<std::string> names;
    unsigned char line[1024];
    for (unsigned long length = 0; tool.SpawnReadLine(line, sizeof line, &length, silence) == OS_STS_SUCCESS;)
        if (const std::optional<std::string> name = SsidOfLine(reinterpret_cast<const char*>(line)))
            names.push_back(*name);
    tool.SpawnStop(0);
    tool.SpawnWait(kSsidReapMs);
    return names;
}

std::string SsidHexadecimal(const std::string& name)
{
    std::string digits;
    for (const unsigned char byte : name) {
        char pair[3];
        snprintf(pair, sizeof pair, "%02x", byte);
        digits += pair;
    }
    return digits;
}

}  // namespace

void LinuxIwlistSsidScan(const char* interface, COsXmlTask* task)
{
    const auto current = SsidAsk(kSsidCurrentMs, "/sbin/iwgetid", interface);
    const auto visible = current ? SsidAsk(kSsidScanLineMs, "/sbin/iwlist", interface, "scanning", "last") : std::nullopt;
    if (!visible)
        return;
    for (const std::string& name : *visible) {
        // Anybody nearby can name a network. The digits still tell one whose name would end its CDATA section.
        const char* const shown = name.find("]]>") == name.npos ? name.c_str() : "";
        task->StartCommand("ssid", 1);
        task->AddArgumentSafe("ssidname", shown);
        task->AddArgumentSafe("ssidnamehex", SsidHexadecimal(name).c_str());
        task->AddArgumentSafe("ssidprofile", shown);
        task->AddArgument("connected", !current->empty() && name == current->front() ? "true" : "false");
        task->FinalizeCommand("ssid");
    }
}
