#pragma once
// The scanner's web API: two documents that describe it, and the events of its panel. The same on either wire.

#include <condition_variable>
#include <map>
#include <mutex>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

struct HttpRequest {
    // Nothing until the text holds the head and the whole body.
    static std::optional<HttpRequest> Parse(std::string_view text);
    std::string Parameter(const std::string& name) const;

    std::string method;
    std::string path;  // without scheme and host
    std::string query;
    std::string body;
};

struct HttpReply {
    std::string Text() const;

    int status;
    std::string body = "{}";
};

// Any thread may call.
class WebApi {
public:
    WebApi();

    // A poll for events waits here. Nothing: it was stopped meanwhile, or the scanner is to stay silent.
    std::optional<HttpReply> Answer(const HttpRequest& request, const std::stop_token& stop);

    // The keys of the settings document. A value stands there as it is.
    void Set(const std::string& key, const std::string& value);
    std::string Get(const std::string& key);

    void Press(const std::string& button);
    void Event(const std::string& body);  // delivered once, whatever number it holds
    void SetOwner(const std::string& pcid);
    // The next so many event requests of the method get this reply, or none. "SETTINGS" stands for the two documents.
    void Fail(const std::string& method, std::optional<HttpReply> reply, int times);
    std::string Registration();

private:
    struct PanelEvent {
        unsigned long number;
        std::string body;
        bool once;
    };
    struct Failure {
        std::optional<HttpReply> reply;
        int times;
    };
    using Lock = std::unique_lock<std::mutex>;

    HttpReply Document(const char* name, bool whole) const;
    std::optional<HttpReply> AnswerEvent(const HttpRequest& request, const std::stop_token& stop, Lock& lock);
    std::optional<HttpReply> Poll(const HttpRequest& request, const std::stop_token& stop, Lock& lock);

    std::mutex m_lock;
    std::condition_variable_any m_changed;
    std::map<std::string, std::string> m_settings;
    std::string m_owner;
    std::string m_pcid;  // empty: nobody is registered
    std::string m_registration;
    uint64_t m_deletions = 0;
    unsigned long m_lastnumber = 0;
    std::vector<PanelEvent> m_events;
    std::map<std::string, Failure> m_failures;
};
