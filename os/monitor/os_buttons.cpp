#define OS_UNIT "os_cosmonitorcache"

#include "os/monitor/os_buttons.h"

#include <algorithm>

#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/core/text/os_coslocale.h"
#include "os/files/os_trustedfile.h"
#include "os/monitor/cache/os_cosmonitorcache.h"
#include "os/monitor/os_monitorhabits.h"

namespace {

// An entry that is too long counts as empty.
std::string ButtonContent(std::string_view element)
{
    element.remove_prefix(sizeof "<button>" - 1);
    element.remove_suffix(sizeof "</button>" - 1);
    return std::string(element.size() < COsMonitorCache::kButtonSize ? element : "");
}

bool ButtonIsStale(std::string_view element)
{
    const std::string entry = ButtonContent(element);
    const std::string program = OsUsbElement(entry, "program");
    const std::string owner = OsUsbElement(entry, "owner");
    return (!program.empty() && !COsFile::Exists(program.c_str())) ||
           (!owner.empty() && !OsCfgIsSame(owner, "any") && !COsFile::Exists(owner.c_str()));
}

}  // namespace

EOSSTS OsButtonsRead(const std::string& path, int lockms, std::string& text)
{
    const EOSSTS status = OsReadTrustedFile(path.c_str(), text, lockms);
    text.erase(0, status == OS_STS_SUCCESS ? text.find('<') : text.npos);
    return status;
}

std::string OsButtonsFind(std::string_view text, std::string_view number)
{
    const std::string key = "<buttonnumber>" + std::string(number) + "</buttonnumber>";
    for (const std::string_view element : OsUsbElements(text, "button"))
        if (std::string entry = ButtonContent(element); OsUsbHas(entry, key))
            return entry;
    return "";
}

std::string OsButtonsPath(const std::string& entry, const char* element)
{
    std::string path = OsUsbElement(entry, element);
    COsFile::PathNormalize(path.data());
    return path.c_str();
}

bool OsButtonsAreWhole(std::string_view text)
{
    return OsUsbHas(text, "</ocpbuttons");
}

bool OsButtonsHaveProgram(std::string_view text)
{
    return std::ranges::any_of(OsUsbElements(text, "program"), [](std::string_view element) {
        const std::string program = OsUsbElement(element, "program");
        return !program.empty() && COsFile::Exists(program.c_str());
    });
}

void OsButtonsTellMissing(std::string_view text, std::string& told)
{
    std::string missing;
    for (const std::string_view element : OsUsbElements(text, "button")) {
        const std::string entry = ButtonContent(element);
        const std::string program = OsUsbElement(entry, "program");
        if (!program.empty() && !COsFile::Exists(program.c_str()))
            missing += OsMonitorFormat(" #%s <%s>", OsUsbElement(entry, "buttonnumber").c_str(), program.c_str());
    }
    if (std::exchange(told, missing) != missing && !missing.empty())
        OsLogError("buttons file: these programs aren't found, so the panel doesn't show their buttons...%s",
                   missing.c_str());
}

std::string OsButtonsWithoutStale(std::string_view text)
{
    std::string kept;
    size_t done = 0;
    for (const std::string_view element : OsUsbElements(text, "button")) {
        if (!ButtonIsStale(element))
            continue;
        // Its indentation and the line break before it go with it, but nothing else that stands on its lines.
        const auto begin = static_cast<size_t>(element.data() - text.data());
        kept += text.substr(done, begin - done);
        kept.erase(kept.find_last_not_of(" \t") + 1);
        if (kept.ends_with('\n'))
            kept.pop_back();
        kept += OsMonitorFormat("\t\t<button>\n\t\t\t<buttonnumber>%s</buttonnumber>\n\t\t\t<text></text>\n\t\t</button>",
                                OsUsbElement(ButtonContent(element), "buttonnumber").c_str());
        done = begin + element.size();
    }
    return kept += text.substr(done);
}

std::string OsJsonMember(std::string_view key, std::string_view value)
{
    std::string member = "\"" + std::string(key) + "\":\"";
    for (const char c : value) {
        if (c == '"' || c == '\\')
            member += '\\';
        if (static_cast<unsigned char>(c) < ' ')
            member += OsMonitorFormat("\\u%04x", c);
        else
            member += c;
    }
    return member += '"';
}

std::string OsJsonText(COsJson& json, const char* key, uint32_t size)
{
    constexpr std::string_view kLetters = "\"\\/bfnrt";
    constexpr std::string_view kMeanings = "\"\\/\b\f\n\r\t";
    constexpr uint32_t kDigits = 4;  // of "\u00e4"
    const std::string written = OsMonitorJson(json, key, size * (2 + kDigits));
    std::string text;
    for (size_t at = 0; at < written.size(); ++at) {
        if (written[at] != '\\') {
            text += written[at];
        } else if (const size_t letter = kLetters.find(written[++at]); letter != kLetters.npos) {
            text += kMeanings[letter];
        } else {
            const wchar_t character[] = {
                static_cast<wchar_t>(COsString::StrToFastHex(written.substr(at + 1, kDigits).c_str())), 0};
            char bytes[8];
            if (written[at] != 'u' || !COsLocale::CopyUtf8FromUnicode(bytes, sizeof bytes, character))
                return "";
            text += bytes;
            at += kDigits;
        }
    }
    return text.size() < size ? text : "";
}

std::string OsEventStamp(std::string_view username)
{
    return OsJsonMember("timestamp", std::to_string(COsTime::GetTimeStamp())) + "," + OsJsonMember("username", username);
}
