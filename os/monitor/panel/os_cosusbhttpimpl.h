#pragma once
// The record of an event channel, and what its threads hand to each other.

#include <array>
#include <atomic>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "os/core/threads/os_costhread.h"
#include "os/monitor/os_monitorhabits.h"
#include "os/monitor/panel/os_breakable.h"
#include "os/monitor/panel/os_cosusbhttp.h"
#include "os/monitor/panel/os_usbhandover.h"
#include "os/net/os_cossocket.h"
#include "os/net/os_coswebapi.h"
#include "os/usb/os_cosusb.h"

// What the statuses of HTTP mean here.
constexpr int kOsHttpOk = 200;
constexpr int kOsHttpFirstFailure = 400;
constexpr int kOsHttpNotOwner = 403;
constexpr int kOsHttpNotFound = 404;
constexpr int kOsHttpNotAllowed = 405;
constexpr int kOsHttpNoEvent = 408;
constexpr int kOsHttpMethodFailure = 420;
constexpr int kOsHttpBusy = 429;

constexpr int kOsUsbHttpRetryMs = 100;  // before a request is repeated that the scanner has refused

struct OsUsbHttpRequest {
    std::string method;
    std::string path;  // below the scanner's root
    int timeoutms;     // on the network; the pipes have their own
    std::string body;
    bool raw = false;  // on USB: a reply of any status, also an empty one
    bool wantsreply = true;
};

struct OsUsbHttpReply {
    EOSSTS result;
    int status = 0;  // of HTTP; 0 without one
    std::string text;
};

// A request of another thread, which the monitor thread makes for it.
struct OsUsbHttpSolicited {
    OsUsbHttpRequest request;
    std::optional<OsUsbHttpReply> reply;
};

struct OsUsbHttpEvent {
    std::string text;
    bool own = false;   // made by the channel, not by the scanner
    bool late = false;  // a press that the scanner has kept while somebody had it
};

struct OsUsbHttpPaths {
    std::string pnplist;
    std::string buttons;
    std::string events;
    std::string filter;
    std::string inquiry;
    // While the connection program pairs a scanner: its id, that the pairing goes on, and how it has ended.
    std::string pairingid;
    std::string filterset;
    std::string pairingstatus;
};

struct OsPanelButton {
    unsigned number = 0;
    std::string text;
    std::string papersource;
    std::string location;  // of the image
    std::string image;     // Base64
    std::string program;
};

// What the panel shall show, from the buttons file.
struct OsPanelLayout {
    std::string imagepath;
    std::string image;  // Base64
    std::string pin;
    OsPanelButton current;
    std::array<OsPanelButton, 32> buttons;  // by number
    std::string list;                       // the member "EventButtons"; empty without a button
};

struct OsUsbHttpPod {
    std::string UserName();
    void SetDisplayString(const std::string& text);
    EOSSTS SetMonitorStatus(EOSSTS status);  // what it has been first
    void Queue(OsUsbHttpEvent event);
    void Wake();  // the monitor thread shall look at the flags, whatever it waits for
    bool IsPollUnwanted();
    int PollMs() const;
    std::string PollUrl() const;
    bool TakeSequence(const std::string& reply);
    void Trace(const std::string& text) const;

    // ---- Fixed by the construction ----

    unsigned maxbuttons = 0;
    bool buttonsonly = false;
    EOSSTS (*trace)(void*) = nullptr;
    std::string testfolder;
    char pcid[kOsUsbPcidSize] = "";
    OsUsbHttpPaths paths;

    // ---- Shared by the threads. Nothing waits under the lock ----

    std::mutex lock;
    std::condition_variable changed;
    bool started = false;
    bool stopping = false;
    EOSSTS startstatus = OS_STS_NOTCOMPLETE;  // the first that the monitor thread has reported
    std::string username;                     // empty while nobody is logged in
    std::string displaystring;
    std::deque<OsUsbHttpEvent> events;
    std::deque<std::shared_ptr<OsUsbHttpSolicited>> solicited;

    std::atomic<bool> stop{false};
    std::atomic<bool> deregister{false};  // on the way out
    std::atomic<bool> abandon{false};     // the stop waits no longer for that
    std::atomic<bool> needsregistration{false};
    std::atomic<bool> programannounced{false};
    std::atomic<bool> release{false};     // the connection program or an uninstaller wants the USB scanner
    std::atomic<bool> registered{false};  // the scanner may have a registration of ours
    OsBreakable transfer;
    OsUsbHandOver handover;
    COsThread monitorthread;
    COsThread eventthread;

    // ---- The monitor thread's own, while it runs ----

    std::string givenlist;  // each is used once
    std::string givenconfig;
    OsUsbFind scanner{};
    std::string baseurl;
    COsSocket* socket = nullptr;  // of a network connection
    COsUsb* transport = nullptr;  // of one on USB
    std::unique_ptr<char[]> readbuffer;
    bool lost = false;  // a transfer of this connection has failed. The scanner may have stayed, as when the computer slept
    int usbpause = 0;   // before it is opened again
    WebApiData settings{};

    COsXml dispatcher;
    OsPanelLayout layout;
    std::string buttonstext;  // as last registered
    std::string toldmissing;  // the programs that the log has named
    unsigned sequence = 0;    // of the last event
    bool useractive = false;  // so that a logout has something to take back
    bool mustdelete = false;  // before the next registration on USB
    bool monitoringannounced = false;
};

// The scanner's merged settings as the text of the inquiry file.
std::string OsInquiryText(const WebApiData& data);
// What a scanner leaves out when it is asked on another wire is taken from what it said before.
WebApiData OsInquiryMerge(const WebApiData& current, const WebApiData& previous);
// In the service program, pairs the network side of a scanner that is attached by USB. OS_STS_UPDATE when the filter has
// changed.
EOSSTS OsFilterFollowSettings(const std::string& path, const WebApiData& current, const WebApiData& previous);
