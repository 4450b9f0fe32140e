#define OS_UNIT "os_cosusbhttp"
// The connection to a scanner on the network.

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"

namespace {

// Only a name of the DNS can match a certificate.
std::string NetBaseUrl(const OsUsbFind& scanner, bool byaddress = false)
{
    const std::string scheme = OsMonitorScheme(scanner);
    const bool byname = scheme == "https" && *scanner.szIpDns && !byaddress;
    return scheme + "://" + (byname ? scanner.szIpDns : scanner.szAddress);
}

OsUsbHttpReply NetExchange(OsUsbHttpPod& pod, const OsUsbHttpRequest& request, const std::string& url,
                           const std::function<bool()>& unwanted)
{
    OsUsbHttpReply reply = {OS_STS_FAIL};
    void* text = nullptr;
    size_t length = 0;
    reply.result = pod.transfer.Run(
        unwanted, [&pod] { pod.socket->HttpCancel(/*close=*/false); },
        [&] {
            return pod.socket->HttpRequest(url.c_str(), request.method.c_str(),
                                           request.body.empty() ? nullptr : request.body.data(), request.body.size(), &text,
                                           &length, static_cast<unsigned>(request.timeoutms), nullptr, nullptr,
                                           &reply.status);
        });
    const OsPtr<char> owner(text);
    if (reply.result == OS_STS_SUCCESS && owner)
        reply.text = owner.get();
    // The address stands in only while the name can't be looked up: another scanner may have it by now.
    if (reply.result == OS_STS_FAIL && reply.status == 0 && *pod.scanner.szAddress)
        pod.baseurl = NetBaseUrl(pod.scanner, /*byaddress=*/!pod.socket->HttpFoundServer());
    return reply;
}

}  // namespace

OsUsbHttpReply COsUsbHttp::RequestNetwork(const OsUsbHttpRequest& request, const std::string& url, const Unwanted& unwanted)
{
    for (const std::string& text : {std::string("\n>>> REQUEST BEGIN"), request.method, url, request.body})
        if (!text.empty())
            m_pod->Trace(text);
    m_pod->Trace(">>> REQUEST END");
    return NetExchange(*m_pod, request, url, unwanted);
}

// Until the channel stops, or the scanner has another owner.
void COsUsbHttp::MonitorNetwork()
{
    OsLogDebug("COsUsbHttp::MonitorNetwork...");
    m_pod->baseurl = NetBaseUrl(m_pod->scanner);
    OsLogDebug("event>>> server <%s>", COsString::StrRedactServer(m_pod->baseurl.c_str()));
    // The starter need not wait for a scanner that doesn't answer: nothing that follows can make the start fail.
    m_pod->SetMonitorStatus(OS_STS_SUCCESS);
    COsSocket socket;
    m_pod->socket = &socket;
    m_pod->programannounced = m_pod->release = m_pod->useractive = false;

    UsbHttpTest();
    GetApiConfigSettings(/*deletefirst=*/false);
    COsFile watch;
    if (!WatchButtons(watch))
        OsLogError("MonitorStart failed...<%s>", m_pod->paths.buttons.c_str());
    m_pod->needsregistration = true;
    while (!m_pod->stop)
        if (KeepRegistered() && !PollNetwork())
            break;
    TellEnd(OS_STS_NOTOWNER);

    if (!m_pod->stop || m_pod->deregister)
        DeleteApiScannerEvent(/*drain=*/false, /*retry=*/!m_pod->stop, /*once=*/false);
    m_pod->socket = nullptr;
}

// False when the connection shall end.
bool COsUsbHttp::PollNetwork()
{
    const std::string url = m_pod->PollUrl();
    OsLogDebug("event>>> req <GET> <%s> <%d>", COsString::StrRedactUrl(url.c_str()), m_pod->PollMs());
    const OsUsbHttpRequest poll = {"GET", "", OsCfgNumber(OS_CFGTAG_FORCEHTTPEVENTTIMEOUTGETEVENT)};
    const OsUsbHttpReply reply = NetExchange(*m_pod, poll, url, [this] { return m_pod->IsPollUnwanted(); });
    if (m_pod->stop || reply.result == OS_STS_OFFLINE || reply.result == OS_STS_CANCEL) {
        OsLogDebug("event>>> rsp <cancel>");
        return reply.result != OS_STS_OFFLINE;
    }
    if (reply.result == OS_STS_TIMEOUT) {
        OsLogDebug("event>>> rsp <timeout>");
        return true;
    }
    if (reply.text.empty()) {
        OsLogDebug("event>>> rsp <nodata> <%d> <%d>", reply.result, 0);
        Wait(OsCfgNumber(OS_CFGTAG_FORCEHTTPEVENTTIMEOUTWAITING));
        // It may have forgotten us, and say so without a word.
        if (reply.status >= kOsHttpFirstFailure && reply.status != kOsHttpNoEvent && reply.status != kOsHttpMethodFailure)
            m_pod->needsregistration = true;
        return true;
    }

    OsLogDebug("event>>> rsp <%s>", OsWithoutPin(reply.text).c_str());
    switch (reply.status) {
    case kOsHttpOk: {
        const unsigned former = m_pod->sequence;
        m_pod->Queue({reply.text});
        if (!m_pod->TakeSequence(reply.text))
            RegisterAgain();
        else if (m_pod->sequence == former)
            Wait(kOsUsbHttpRetryMs);  // it may say the same again at once, for ever
        return true;
    }
    case kOsHttpNotOwner: return false;
    case kOsHttpNoEvent:
    case kOsHttpMethodFailure: return true;
    default: RegisterAgain(); return true;
    }
}
