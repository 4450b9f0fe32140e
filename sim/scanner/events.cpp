// The web API's events: a computer registers, polls for presses of the panel's buttons, and takes its registration back.

#include <algorithm>
#include <cstdlib>

#include "sim/device/element.h"
#include "sim/scanner/http.h"

std::optional<HttpReply> WebApi::AnswerEvent(const HttpRequest& request, const std::stop_token& stop, Lock& lock)
{
    const bool registers = request.method == "POST";
    const std::string pcid = registers ? Between(request.body, "\"PCID\":\"", "\"") : request.Parameter("PCID");
    if (m_settings["UserMode"] == "SINGLE" && !m_owner.empty() && pcid != m_owner)
        return HttpReply{403};

    if (registers) {
        m_pcid = pcid;
        m_registration = request.body;
        m_events.clear();
        m_lastnumber = 0;
        return HttpReply{200, R"({"Registered":{"EventSeqNum":"0"}})"};
    }
    if (pcid.empty() || pcid != m_pcid)
        return HttpReply{404};
    if (request.method == "GET")
        return Poll(request, stop, lock);
    if (request.method != "DELETE")
        return HttpReply{405};
    m_pcid.clear();
    m_registration.clear();
    ++m_deletions;
    m_changed.notify_all();
    return HttpReply{200};
}

std::optional<HttpReply> WebApi::Poll(const HttpRequest& request, const std::stop_token& stop, Lock& lock)
{
    const unsigned long seen = strtoul(request.Parameter("EventSeqNum").c_str(), nullptr, 10);
    const std::chrono::seconds patience(atoi(request.Parameter("Timeout").c_str()) - 1);
    const uint64_t deletions = m_deletions;
    const auto next = [&] {
        return std::ranges::find_if(m_events, [=](const PanelEvent& one) { return one.number > seen; });
    };

    m_changed.wait_for(lock, stop, patience, [&] { return m_deletions != deletions || next() != m_events.end(); });
    if (stop.stop_requested())
        return std::nullopt;
    if (m_deletions != deletions)
        return HttpReply{404};
    const auto event = next();
    if (event == m_events.end())
        return HttpReply{408};
    const HttpReply reply = {200, event->body};
    if (event->once)
        m_events.erase(event);
    return reply;
}

void WebApi::Press(const std::string& button)
{
    const Lock lock(m_lock);
    const std::string number = std::to_string(++m_lastnumber);
    m_events.push_back(
        {m_lastnumber, R"({"EventSeqNum":")" + number + R"(","Source":"ADF","Event":")" + button + "\"}", false});
    m_changed.notify_all();
}

void WebApi::Event(const std::string& body)
{
    const Lock lock(m_lock);
    m_events.push_back({++m_lastnumber, body, true});
    m_changed.notify_all();
}

void WebApi::SetOwner(const std::string& pcid)
{
    const Lock lock(m_lock);
    m_owner = pcid;
}

void WebApi::Fail(const std::string& method, std::optional<HttpReply> reply, int times)
{
    const Lock lock(m_lock);
    m_failures[method] = {std::move(reply), times};
}

std::string WebApi::Registration()
{
    const Lock lock(m_lock);
    return m_registration;
}
