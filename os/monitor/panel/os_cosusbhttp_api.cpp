#define OS_UNIT "os_cosusbhttp"
// This computer's registration with the scanner. While the connection program pairs a scanner, the registration carries the
// pairing id from its file, and the scanner's answer goes back in another.

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/os_buttons.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"

#define API_POST "event>>> COsUsbHttp::PostApiScannerEvent: "

namespace {

constexpr int kApiPairingLockMs = 1000;
constexpr int kApiPairingLookMs = 100;
constexpr int kApiPairingCoolDownMs = 5000;
constexpr size_t kApiLongestPairingId = 127;
constexpr int kApiButtonsLockMs = 5000;
constexpr int kApiPostMs = 10000;
constexpr int kApiDeleteOnceMs = 1000;
constexpr int kApiDeleteMs = 2000;

bool ApiExists(const std::string& path)
{
    return COsFile::Exists(path.c_str());
}

// Empty for a pairing over USB. One that the connection program has left behind is none.
std::optional<std::string> ApiPairingId(const std::string& path)
{
    if (!ApiExists(path))
        return std::nullopt;
    if (!OsMonitorIsPairing()) {
        OsLogDebug(API_POST "pi delete...<%s> (setupwizard not running)", path.c_str());
        COsFile::Delete(path.c_str(), OS_FILETYPE_FILE);
    }
    std::string id;
    const EOSSTS read = OsUsbReadList(path, kApiPairingLockMs, id);
    OsLogDebug(API_POST "pairingid read...%d <%s> <%s> (0 means found, if pairingid is empty, it's usb)", read, path.c_str(),
               COsString::StrRedactIpDns(id.c_str()));
    return read == OS_STS_SUCCESS ? std::optional(id.substr(0, kApiLongestPairingId)) : std::nullopt;
}

// The first answer of a pairing stands. False when nobody waits for one.
bool ApiWritePairingStatus(const OsUsbHttpPaths& paths, const char* word)
{
    if (!ApiExists(paths.filterset) || ApiExists(paths.pairingstatus))
        return false;
    OsMonitorWrite(paths.pairingstatus, word, kApiPairingLockMs, /*flush=*/true);
    return true;
}

EOSSTS ApiAnswerPairing(const OsUsbHttpPaths& paths, EOSSTS result)
{
    const char* word = "fail";
    switch (result) {
    case OS_STS_SUCCESS:
    case OS_STS_FILE_NOTFOUND: word = "success"; break;
    case OS_STS_BUSY: word = "busy"; break;
    case OS_STS_NOTOWNER: word = "notowner"; break;
    default: break;
    }
    OsLogDebug("event>>> COsUsbHttp::PostApiScannerEvent blPairingIdFound...%d", result);
    if (ApiWritePairingStatus(paths, word))
        OsLogDebug(API_POST "pistatus write %s: <%s>", paths.pairingstatus.c_str(), word);
    return result;
}

// Empty without a program that this user's service finds.
EOSSTS ApiReadButtons(const std::string& path, std::string& text, std::string& toldmissing)
{
    const EOSSTS read = OsButtonsRead(path, kApiButtonsLockMs, text);
    if (read == OS_STS_SUCCESS && OsButtonsAreWhole(text))
        OsButtonsTellMissing(text, toldmissing);
    if (!OsButtonsHaveProgram(text))
        text.clear();
    return read;
}

EOSSTS ApiNoButtons()
{
    OsLogDebug(API_POST "we don't have any buttons, returning FILE_NOTFOUND...");
    return OS_STS_FILE_NOTFOUND;
}

}  // namespace

// False when there is nothing to poll for yet; it has waited a while then.
bool COsUsbHttp::KeepRegistered()
{
    ServeSolicited();
    int cooldown = OsCfgNumber(OS_CFGTAG_FORCEHTTPEVENTTIMEOUTPOSTCOOLDOWN);
    const bool loggedout = OsCfgNumber(OS_CFGTAG_FORCEHTTPEVENTLOGOUTSUPPORTED) != 0 &&
                           ApiExists(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_LOGOUT));
    if (loggedout || m_pod->UserName().empty()) {
        if (std::exchange(m_pod->useractive, false)) {
            OsLogDebug("event>>> COsUsbHttp::ReadUsb: we think our user just disconnected...");
            DeleteApiScannerEvent(/*drain=*/false, /*retry=*/true, /*once=*/false);
        }
        OsLogDebug("event>>> COsUsbHttp::ReadUsb: waiting for a username...");
    } else {
        m_pod->useractive = true;
        const bool pairing = OsMonitorIsPairing();
        if (pairing) {
            OsLogDebug("event>>> installer is running...");
            cooldown = kApiPairingCoolDownMs;
        }
        if ((!pairing && !m_pod->needsregistration) || Register())
            return true;
    }
    m_pod->needsregistration = true;
    if (m_pod->socket) {
        Wait(cooldown);
        return false;
    }
    // Without buttons, applications don't announce themselves. They have the scanner until there is something to register.
    m_pod->handover.LetGo();
    const auto isbound = [&] {
        std::string buttons;
        ApiReadButtons(m_pod->paths.buttons, buttons, m_pod->toldmissing);
        return !buttons.empty();
    };
    while (Wait(cooldown) == OS_STS_TIMEOUT && !isbound() && !OsMonitorIsPairing()) {
    }
    return false;
}

bool COsUsbHttp::Register()
{
    m_pod->needsregistration = false;  // a change that comes from here on asks for another
    if ((m_pod->socket || m_pod->mustdelete) &&
        DeleteApiScannerEvent(/*drain=*/true, /*retry=*/true, /*once=*/false) == OS_STS_NOTOWNER)
        return false;
    OsLogDebug("event>>> COsUsbHttp::PostApiScannerEvent(%d,%d,%s) enter...", true, true, m_pod->paths.buttons.c_str());
    const EOSSTS result = PostApiScannerEvent(/*withbuttons=*/true, /*force=*/true);
    OsLogDebug(API_POST "exit...%d", result);
    m_pod->mustdelete = result == OS_STS_SUCCESS;
    return result == OS_STS_SUCCESS;
}

// After a reply that made no sense. The pause is for a scanner that has no other.
void COsUsbHttp::RegisterAgain()
{
    m_pod->needsregistration = true;
    Wait(kOsUsbHttpRetryMs);
}

// When a pairing is under way, until it has an id. False when the channel stops meanwhile, or an application comes first.
bool COsUsbHttp::WaitForPairingId(std::optional<std::string>& id)
{
    const std::string& filterset = m_pod->paths.filterset;
    for (id = ApiPairingId(m_pod->paths.pairingid); ApiExists(filterset); id = ApiPairingId(m_pod->paths.pairingid)) {
        const bool pairing = OsMonitorIsPairing();
        if (pairing && id)
            return true;
        if (m_pod->stop) {
            OsLogDebug(API_POST "abort, we're shutting down");
            return false;
        }
        if (m_pod->programannounced || m_pod->lost)
            return false;
        if (!pairing) {
            OsLogDebug(API_POST ".pifilterset delete...<%s> (setupwizard not running)", filterset.c_str());
            COsFile::Delete(filterset.c_str(), OS_FILETYPE_FILE);
            id = ApiPairingId(m_pod->paths.pairingid);
            return true;
        }
        Wait(kApiPairingLookMs);
    }
    return true;
}

// OS_STS_FILE_NOTFOUND when there are no buttons to register.
EOSSTS COsUsbHttp::PostApiScannerEvent(bool withbuttons, bool force)
{
    std::optional<std::string> pairingid;
    m_pod->sequence = 0;
    if (!WaitForPairingId(pairingid))
        return OS_STS_FILE_NOTFOUND;

    const std::string& path = m_pod->paths.buttons;
    std::string text;
    const EOSSTS read = ApiReadButtons(path, text, m_pod->toldmissing);
    const bool hasprogram = !text.empty();
    if (!hasprogram && !pairingid) {
        OsLogDebug(API_POST "button file has gone AWOL...%d <%s>", read, path.c_str());
        return ApiNoButtons();
    }
    if (!hasprogram && OsCfgIsSame(m_pod->settings.szUserMode, "MULTI")) {
        OsLogDebug(API_POST
                   "we have a pairing id, but we're multi-pc with no buttons, so just say we're okay, there is no "
                   "'registering' in this case...");
        return ApiAnswerPairing(m_pod->paths, OS_STS_FILE_NOTFOUND);
    }
    if (!hasprogram)
        text = "<ocpbuttons></ocpbuttons>";
    if (std::exchange(m_pod->buttonstext, text) == text && !pairingid && !force) {
        OsLogDebug(API_POST "COsMonitorCache::UpdateOcp(): checksums match, we don't have any work to do...");
        return OS_STS_SUCCESS;
    }
    if (!OsUsbHas(text, "<ocpbuttons>")) {
        OsLogDebug(API_POST "button file doesn't have good data <%s> <%s>", path.c_str(), OsWithoutPin(text).c_str());
        return OS_STS_FILE_NOTFOUND;
    }

    const EOSSTS result = SendRegistration(RegistrationBody(text, withbuttons, pairingid), hasprogram);
    const bool broken = m_pod->stop || m_pod->programannounced || m_pod->lost;
    return pairingid && !broken ? ApiAnswerPairing(m_pod->paths, result) : result;
}

EOSSTS COsUsbHttp::SendRegistration(const std::string& body, bool hasprogram)
{
    m_pod->registered = true;
    const OsUsbHttpReply reply = Request({"POST", "api/scanner/event", kApiPostMs, body});
    if (m_pod->stop) {
        OsLogDebug(API_POST "exit monitor network...");
        return OS_STS_CANCEL;
    }
    if (reply.status == kOsHttpNotOwner)
        return OS_STS_NOTOWNER;

    const std::string server = COsString::StrRedactServer(m_pod->baseurl.c_str());
    if (reply.result != OS_STS_SUCCESS || reply.status >= kOsHttpFirstFailure) {
        const EOSSTS result = reply.status == kOsHttpBusy ? OS_STS_BUSY : reply.result ? reply.result : OS_STS_FAIL;
        OsLogError(API_POST "WriteRead failed...POST %s/api/scanner/event <%d> <%s>", server.c_str(), result,
                   OsWithoutPin(body).c_str());
        return result;
    }
    if (reply.text.empty()) {
        OsLogError(API_POST "WriteRead failed to get data...POST %s/api/scanner/event <%s>", server.c_str(),
                   OsWithoutPin(body).c_str());
        return OS_STS_FAIL;
    }
    if (OsUsbHas(reply.text, "<html>")) {
        OsLogDebug(API_POST "WriteRead payload reports an error...POST %s/api/scanner/event <%s> <%s>", server.c_str(),
                   OsWithoutPin(body).c_str(), OsWithoutPin(reply.text).c_str());
        return OS_STS_FAIL;
    }
    if (!hasprogram)
        return ApiNoButtons();
    if (!std::exchange(m_pod->monitoringannounced, true))
        m_pod->Queue({R"({"EventSeqNum":"skip","Event":"monitoring"})", /*own=*/true});
    return OS_STS_SUCCESS;
}

void COsUsbHttp::TellEnd(EOSSTS reason)
{
    if (!m_pod->stop)
        OsLogError("event>>> the scanner's events have ended, its buttons rest until it next arrives...%d", reason);
}

// With retry it asks a busy scanner again, and nothing once the channel stops. A registration that isn't there is no
// failure.
EOSSTS COsUsbHttp::DeleteApiScannerEvent(bool drain, bool retry, bool once)
{
    OsLogDebug("event>>> DeleteApiScannerEvent enter(%d,%d,%d)...", drain, retry, once);
    if (drain)
        DrainUsb(0);
    const bool single = once || (!retry && !m_pod->buttonsonly);
    const OsUsbHttpRequest request = {"DELETE", OsMonitorFormat("api/scanner/event?PCID=%s", m_pod->pcid),
                                      single ? kApiDeleteOnceMs : kApiDeleteMs};
    OsUsbHttpReply reply = {OS_STS_SUCCESS};
    if (single) {
        reply = Request(request);
        OsLogDebug("event>>> DeleteApiScannerEvent exit (%d) not waiting...", reply.status);
    } else {
        while (!m_pod->stop && (reply = Request(request)).status == kOsHttpBusy)
            Wait(kOsUsbHttpRetryMs);
        OsLogDebug("event>>> DeleteApiScannerEvent exit...(%d)", reply.status);
    }

    switch (reply.status) {
    case kOsHttpOk:
    case kOsHttpNotFound:
    case kOsHttpNotAllowed: m_pod->registered = false; return OS_STS_SUCCESS;
    case kOsHttpNotOwner:
        if (OsMonitorIsPairing() && ApiWritePairingStatus(m_pod->paths, "notowner"))
            OsLogDebug("event>>> COsUsbHttp::DeleteApiScannerEvent: pistatus write %s: <notowner>",
                       m_pod->paths.pairingstatus.c_str());
        return OS_STS_NOTOWNER;
    default: return single ? OS_STS_FAIL : reply.result;
    }
}

#undef API_POST
