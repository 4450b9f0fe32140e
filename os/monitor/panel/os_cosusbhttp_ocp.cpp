#define OS_UNIT "os_cosusbhttp"
// The buttons file as the layout of the scanner's operator panel, and the registration that carries it.

#include <climits>
#include <cstdlib>
#include <cstring>
#include <span>

#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_user.h"
#include "os/files/os_sharedtext.h"
#include "os/monitor/os_buttons.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"

namespace {

constexpr char kPanelTemplate[] =
    "<ocpbuttons enter='this.EnterOcpbuttons' exit='this.ExitOcpbuttons'>"
    "<displayimage exit='this.ExitOcpbuttonsDisplayimage'/>"
    "<displaystring exit='this.ExitOcpbuttonsDisplaystring'/>"
    "<securitypin exit='this.ExitOcpbuttonsSecuritypin'/>"
    "<button enter='this.EnterOcpbuttonsButton' exit='this.ExitOcpbuttonsButton'>"
    "<buttonnumber exit='this.ExitOcpbuttonsButtonButtonnumber'/>"
    "<text exit='this.ExitOcpbuttonsButtonText'/>"
    "<papersource exit='this.ExitOcpbuttonsButtonPapersource'/>"
    "<filename exit='this.ExitOcpbuttonsButtonFilename'/>"
    "<ocpgraphiclocation exit='this.ExitOcpbuttonsButtonOcpgraphiclocation'/>"
    "<program exit='this.ExitOcpbuttonsButtonProgram'/>"
    "</button>"
    "</ocpbuttons>";

// The longest texts that a panel is sent.
constexpr size_t kPanelPath = 511;
constexpr size_t kPanelDisplayString = 1023;
constexpr size_t kPanelPin = 15;
constexpr size_t kPanelText = 2047;

struct PanelWord {
    const char* infile;
    const char* onpanel;
};
constexpr PanelWord kPanelSources[] = {{"adf", "ADF"}, {"flatbed", "Flatbed"}, {"either", "Either"}};
constexpr PanelWord kPanelLocations[] = {
    {"leftoftext", "Left"}, {"topoftext", "Top"}, {"bottomoftext", "Bottom"}, {"rightoftext", "Right"}};

// Only the first word may be written in any letter case.
const char* PanelWordFor(const OsXmlCallback* element, std::span<const PanelWord> words, const PanelWord& otherwise)
{
    const std::string_view text = element->szContent;
    for (const PanelWord& word : words)
        if (&word == &words.front() ? OsCfgIsSame(text, word.infile) : text == word.infile)
            return word.onpanel;
    OsLogError("unrecognized %s...<%s>..using %s", element->szTag, element->szContent, otherwise.infile);
    return otherwise.onpanel;
}

// The text isn't logged: it may be the PIN.
std::string PanelText(const OsXmlCallback* element, size_t longest)
{
    if (strlen(element->szContent) <= longest)
        return element->szContent;
    OsLogSerious("buttons file: <%s> is longer than %zu bytes...", element->szTag, longest);
    return "";
}

using PanelEncoder = EOSSTS (*)(void*, int, int*, const void*, int);

std::string PanelEncode(std::string_view bytes, PanelEncoder encode)
{
    constexpr size_t kGrowth = 3;
    if (bytes.empty() || bytes.size() > INT_MAX / (kGrowth + 1))
        return "";
    std::string text(kGrowth * (bytes.size() + 1), '\0');
    int length = 0;
    encode(text.data(), static_cast<int>(text.size()), &length, bytes.data(), static_cast<int>(bytes.size()));
    text.resize(static_cast<size_t>(length));
    return text;
}

std::string PanelUri(std::string_view text)
{
    return PanelEncode(text, COsMem::ConvertToUri);
}

// Empty when the user can't read the file: he chooses its path, and the scanner that gets it.
std::string PanelImage(const std::string& path)
{
    constexpr size_t kLargestImage = 1 << 20;
    std::string bytes;
    const OsWithUsersRights user;
    if (!user || path.empty() || OsReadLimited(path.c_str(), kLargestImage, bytes) != OS_STS_SUCCESS)
        return "";
    return PanelEncode(bytes, [](void* to, int room, int* length, const void* from, int count) {
        return COsMem::ConvertToBase64(to, room, length, from, count, /*url=*/true);
    });
}

// The one that the file names, or the user's avatar.
std::string PanelDisplayImage(const std::string& path, const std::string& username)
{
    if (std::string image = OsUsbHas(path, ".png") ? PanelImage(path) : ""; !image.empty()) {
        OsLogDebug("user image from registercallback caller...");
        return image;
    }
    const std::string avatar =
        OsMonitorFormat("%s/velmond/avatars/%s.png", OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY), username.c_str());
    if (std::string image = PanelImage(avatar); !image.empty()) {
        OsLogDebug("user image from username.png file...");
        return image;
    }
    OsLogDebug("user image not found...<%s>", path.c_str());
    return "";
}

}  // namespace

void COsUsbHttp::LoadLayoutTemplate()
{
    if (m_pod->dispatcher.DispatchAddObject("this", "COsUsbHttp", this) != OS_STS_SUCCESS)
        OsLogSerious("DispatchAddObject failed...");
    else if (m_pod->dispatcher.DispatchLoad(kPanelTemplate) != OS_STS_SUCCESS)
        OsLogSerious("DispatchLoad failed...");
}

// Without a button to show, the panel gets neither text nor image nor PIN.
std::string COsUsbHttp::RegistrationBody(const std::string& buttons, bool withbuttons,
                                         const std::optional<std::string>& pairingid)
{
    if (m_pod->dispatcher.DocumentLoadAndDispatch(buttons.c_str(), nullptr) != OS_STS_SUCCESS)
        OsLogError("buttons file: not well formed, the panel doesn't show its changes...<%s>", m_pod->paths.buttons.c_str());
    const OsPanelLayout& layout = m_pod->layout;
    const bool full = withbuttons && !layout.list.empty();
    const auto shown = [full](const std::string& text) { return full ? text : ""; };

    std::string body = R"({"EventType":"SetOcpButtons")";
    if (pairingid)
        body += "," + OsJsonMember("PairingId", *pairingid);
    const std::lock_guard lock(m_pod->lock);
    const std::pair<const char*, std::string> members[] = {
        {"PCID", m_pod->pcid},
        {"EventSeqNum", std::to_string(m_pod->sequence)},
        {"DisplayString", shown(PanelUri(m_pod->displaystring))},
        {"SecurityPin", shown(layout.pin)},
        {"JobInfoId", std::to_string(COsMem::ChecksumInternet(layout.list.data(), std::ssize(layout.list)))},
        {"DisplayImage", shown(layout.image)},
    };
    for (const auto& [key, value] : members)
        body += "," + OsJsonMember(key, value);
    return body + shown("," + layout.list) + "}";
}

EOSSTS COsUsbHttp::EnterOcpbuttons(OsXmlCallback*)
{
    m_pod->layout = {};
    m_pod->SetDisplayString(m_pod->UserName());
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttons(OsXmlCallback*)
{
    OsPanelLayout& layout = m_pod->layout;
    layout.image = PanelDisplayImage(layout.imagepath, m_pod->UserName());
    for (unsigned number = 1; number < layout.buttons.size(); ++number) {
        const OsPanelButton button = std::exchange(layout.buttons[number], {});
        if (button.number == 0) {
            OsLogDebug("Skipping #%u: no data...%u", number, button.number);
        } else if (!COsFile::Exists(button.program.c_str())) {
            OsLogDebug("Skipping #%u: missing program...%u <%s>", number, button.number, button.program.c_str());
        } else {
            layout.list += layout.list.empty() ? R"("EventButtons":[)" : ",";
            layout.list += OsMonitorFormat(
                R"({"ButtonNumber":"%u","Text":"%s","PaperSource":"%s","OcpGraphicLocation":"%s","Image":"%s"})", number,
                PanelUri(button.text).c_str(), button.papersource.c_str(), button.location.c_str(), button.image.c_str());
        }
    }
    if (!layout.list.empty())
        layout.list += ']';
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsDisplayimage(OsXmlCallback* element)
{
    m_pod->layout.imagepath = PanelText(element, kPanelPath);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsDisplaystring(OsXmlCallback* element)
{
    m_pod->SetDisplayString(PanelText(element, kPanelDisplayString));
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsSecuritypin(OsXmlCallback* element)
{
    m_pod->layout.pin = PanelText(element, kPanelPin);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::EnterOcpbuttonsButton(OsXmlCallback*)
{
    m_pod->layout.current = {};
    return OS_STS_SUCCESS;
}

// A later button takes the place of an earlier one with its number.
EOSSTS COsUsbHttp::ExitOcpbuttonsButton(OsXmlCallback*)
{
    OsPanelLayout& layout = m_pod->layout;
    if (const unsigned number = layout.current.number; number <= m_pod->maxbuttons && number < layout.buttons.size())
        layout.buttons[number] = std::move(layout.current);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsButtonButtonnumber(OsXmlCallback* element)
{
    m_pod->layout.current.number = static_cast<unsigned>(atoi(element->szContent));
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsButtonText(OsXmlCallback* element)
{
    m_pod->layout.current.text = PanelText(element, kPanelText);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsButtonPapersource(OsXmlCallback* element)
{
    m_pod->layout.current.papersource = PanelWordFor(element, kPanelSources, std::end(kPanelSources)[-1]);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsButtonFilename(OsXmlCallback* element)
{
    m_pod->layout.current.image = PanelImage(element->szContent);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsButtonOcpgraphiclocation(OsXmlCallback* element)
{
    m_pod->layout.current.location = PanelWordFor(element, kPanelLocations, kPanelLocations[0]);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ExitOcpbuttonsButtonProgram(OsXmlCallback* element)
{
    m_pod->layout.current.program = PanelText(element, kPanelPath);
    return OS_STS_SUCCESS;
}
