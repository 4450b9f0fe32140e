#define OS_UNIT "os_cosusbhttp"
// What requests and long polls have in common on both wires.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/xml/os_cosjson.h"

static constexpr int kRequestPollMarginMs = 5000;  // the scanner shall answer a long poll before we give up
static constexpr int kRequestTestMs = 5000;
static constexpr uint32_t kRequestNumberSize = 64;

void OsUsbHttpPod::Trace(const std::string& text) const
{
    if (trace)
        trace(const_cast<char*>(text.c_str()));
}

int OsUsbHttpPod::PollMs() const
{
    return std::max(OsCfgNumber(OS_CFGTAG_FORCEHTTPEVENTTIMEOUTGETEVENT) - kRequestPollMarginMs, 1);
}

std::string OsUsbHttpPod::PollUrl() const
{
    return OsMonitorFormat("%s/api/scanner/event?PCID=%s&EventSeqNum=%u&Timeout=%u&LP", baseurl.c_str(), pcid, sequence,
                           PollMs() / 1000);
}

bool OsUsbHttpPod::IsPollUnwanted()
{
    const std::lock_guard held(lock);
    return stop || needsregistration || programannounced || release || !solicited.empty();
}

// False when the reply leaves open where the next poll goes on. Only a new registration keeps the scanner from repeating
// that reply, or all earlier presses, for ever.
bool OsUsbHttpPod::TakeSequence(const std::string& reply)
{
    const char* const wire = socket ? "" : "event>>> rsp ";
    COsJson json;
    if (!json.Load(reply.c_str())) {
        OsLogError(socket ? "Load failed...%zu bytes" : "event>>> rsp load failed...%zu bytes", reply.size());
        return false;
    }
    const std::string number =
        OsMonitorJson(json, OsUsbHas(reply, "Registered") ? "Registered.EventSeqNum" : "EventSeqNum", kRequestNumberSize);
    if (number == "skip")
        return true;
    if (!number.empty())
        sequence = static_cast<unsigned>(strtoul(number.c_str(), nullptr, 10));
    if (number.empty() || (sequence == 0 && (socket || number != "0")))
        OsLogError("%sbad EventSeqNum...<%s> (but we'll keep going)", wire, number.c_str());
    return sequence != 0 || number.empty() || number == "0";
}

OsUsbHttpReply COsUsbHttp::Request(const OsUsbHttpRequest& request)
{
    const std::string url = m_pod->baseurl + "/" + request.path;
    if (request.body.empty())
        OsLogDebug("event>>> req <%s> <%s> <%d>", request.method.c_str(), COsString::StrRedactUrl(OsWithoutPin(url).c_str()),
                   request.timeoutms);
    else
        OsLogDebug("event>>> req <%s> <%s> <%d> <%s>", request.method.c_str(),
                   COsString::StrRedactUrl(OsWithoutPin(url).c_str()), request.timeoutms,
                   OsWithoutPin(request.body).c_str());

    // A stop still lets a registration be taken back, for a moment. An application waits for no scanner that is silent here:
    // its other pipes may answer.
    const std::atomic<bool>& over = request.method == "DELETE" ? m_pod->abandon : m_pod->stop;
    const Unwanted unwanted = [this, &over] { return over || (m_pod->programannounced && !m_pod->stop); };
    const OsUsbHttpReply reply = m_pod->socket ? RequestNetwork(request, url, unwanted) : RequestUsb(request, url, unwanted);
    if (reply.result == OS_STS_SUCCESS && request.wantsreply)
        for (const std::string& text : {std::string("\n>>> RESPONSE BEGIN"), reply.text, std::string(">>> RESPONSE END")})
            m_pod->Trace(text);
    OsLogDebug("event>>> rsp <%d> <%s>", reply.result,
               reply.result ? "error" : COsString::StrRedactFilterFile(OsWithoutPin(reply.text).c_str()));
    return reply;
}

EOSSTS COsUsbHttp::WriteRead(const char* method, const char* path, const char* body, unsigned long bodylength, char** reply,
                             unsigned long* replylength, int timeoutms, bool, int* status, bool rawreply)
{
    OS_FORWARD(m_pod, OS_STS_FAIL);
    OsUsbHttpReply answer = {OS_STS_BADARG};
    if (method && path)
        answer =
            Solicit({method, path, timeoutms, body ? std::string(body, bodylength) : "", rawreply, reply || replylength});
    if (status)
        *status = answer.status;
    if (replylength)
        *replylength = answer.text.size();
    if (reply)
        *reply = answer.text.empty() ? nullptr : COsString::StrDuplicate(answer.text.c_str(), OS_UNIT, __LINE__);
    return answer.result;
}

// The monitor thread breaks off its long poll for it.
OsUsbHttpReply COsUsbHttp::Solicit(const OsUsbHttpRequest& request)
{
    if (m_pod->monitorthread.GetState() != OS_THREADSTATE_RUNNING)
        return {OS_STS_FAIL};
    const auto asked = std::make_shared<OsUsbHttpSolicited>(request);
    std::unique_lock lock(m_pod->lock);
    m_pod->solicited.push_back(asked);
    lock.unlock();
    m_pod->Wake();

    lock.lock();
    if (m_pod->changed.wait_for(lock, std::chrono::milliseconds(request.timeoutms),
                                [&] { return asked->reply.has_value(); }))
        return *asked->reply;
    std::erase(m_pod->solicited, asked);
    OsLogError("Timeout waiting for event reply on USB...");
    return {OS_STS_TIMEOUT};
}

void COsUsbHttp::ServeSolicited()
{
    for (std::unique_lock lock(m_pod->lock); !m_pod->solicited.empty(); m_pod->changed.notify_all()) {
        const std::shared_ptr<OsUsbHttpSolicited> asked = m_pod->solicited.front();
        m_pod->solicited.pop_front();
        lock.unlock();
        OsUsbHttpReply reply = Request(asked->request);
        lock.lock();
        asked->reply = std::move(reply);
    }
}

// The monitor thread's pause: OS_STS_TIMEOUT unless it is woken, has lost the scanner, or an application waits for that.
EOSSTS COsUsbHttp::Wait(int ms)
{
    if (m_pod->stop)
        return OS_STS_CANCEL;
    if (m_pod->lost)
        return OS_STS_OFFLINE;
    if (m_pod->programannounced)
        return OS_STS_SUCCESS;
    const EOSSTS woken = m_pod->monitorthread.WaitForEvent(ms, OS_UNIT, __LINE__);
    ServeSolicited();
    return woken;
}

// For trying a scanner out: ZOR_USBHTTPTEST names a JSON file with one request, whose reply goes to the log.
EOSSTS COsUsbHttp::UsbHttpTest()
{
    char path[512] = "";
    COsCfg::GetEnv("ZOR_USBHTTPTEST", "", sizeof path, path);
    if (!*path || !COsFile::Exists(path))
        return OS_STS_FAIL;
    char* text = nullptr;
    if (const EOSSTS read = COsFile::ReadFile(path, &text))
        return read;
    const OsPtr<char> owner(text);
    COsJson json;
    if (!json.Load(text))
        return OS_STS_FAIL;

    const auto value = [&](const char* key) { return OsMonitorJson(json, key, static_cast<uint32_t>(strlen(text))); };
    const int timeout = atoi(value("timeout").c_str());
    const OsUsbHttpRequest request = {value("method"), value("uri"), timeout ? timeout : kRequestTestMs, value("body")};
    const OsUsbHttpReply reply = Request(request);
    OsLogDebug("httptest>>> req <%s> <%s> <%s>", request.method.c_str(), request.path.c_str(),
               OsWithoutPin(request.body).c_str());
    OsLogDebug("httptest>>> rsp <%d> <%d> <%s>", reply.result, reply.status, OsWithoutPin(reply.text).c_str());
    return reply.result;
}
