#include "sim/device/evententry.h"

#include <chrono>
#include <stdexcept>
#include <thread>
#include <utility>

#include "os/config/os_services.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

const char* EventEntry::Enter(const char* task)
{
    const std::lock_guard lock(m_lock);
    // Before the services run there is no reader of XML either.
    const bool opens = !m_session && task && std::string_view(task).find("<interfaceopen>") != std::string_view::npos;
    if (!task || (!m_session && !opens))
        return COsXmlTask::ReportStatusFail();
    if (opens) {
        OsServicesStart(nullptr, 0);
        m_session = m_make();
    }

    Element document;
    const Element command = document.Parse(task) && !document.children.empty() ? document.children.front() : Element();
    const std::string name = m_logname + ("." + command.name);
    ScriptLog(name, command.text);
    if (const auto takes = m_session->script.durations.find(name); takes != m_session->script.durations.end())
        std::this_thread::sleep_for(std::chrono::milliseconds(takes->second));
    const bool closes = command.name == "interfaceclose";
    std::string status = opens ? m_session->Open(command) : closes ? "success" : m_session->script.TakeAnswer(name);
    if (status == "exception")
        throw std::runtime_error(name);
    if (status.empty())
        status = m_session->Do(command);
    m_reply = Reply(task, status, "");
    if (closes || (opens && status == "fail")) {
        delete std::exchange(m_session, nullptr);
        OsServicesStop();
    }
    return m_reply.c_str();
}

EventCallback::EventCallback(const Element& registration)
    : function(reinterpret_cast<decltype(function)>(COsString::StrToFastHexIntPtr(registration.Get("functionptr").c_str()))),
      argument(reinterpret_cast<void*>(COsString::StrToFastHexIntPtr(registration.Get("userargumentptr").c_str())))
{
}

void EventCallback::operator()(const char* document, void* second) const
{
    if (function)
        function(document, second);
}

std::unique_ptr<COsUsb> MakeMonitor(const EventMonitor& monitor, std::string* status)
{
    char output[1024] = "";
    auto transport =
        std::make_unique<COsUsb>(nullptr, nullptr, nullptr, nullptr, /*a_blSkipClose=*/false, monitor.mode, monitor.devices,
                                 /*a_szMonitorName=*/nullptr, monitor.callback, monitor.argument,
                                 /*a_blMonitorFlag1=*/false, output, sizeof output, monitor.skipscan);
    if (status)
        *status = Between(output, "<status>", "</status>");
    return transport;
}

std::string StatusWord(EOSSTS status)
{
    return status == OS_STS_SUCCESS    ? "success"
           : status == OS_STS_BUSY     ? "busy"
           : status == OS_STS_NOTOWNER ? "notowner"
                                       : "fail";
}
