#pragma once
// The event channel to one scanner: HTTP over its USB pipes or the network. It registers this computer with the user's
// buttons, keeps a long poll waiting for a press, writes each event into the model's events file and, inside the service
// program, starts the button's program. On USB it holds the scanner's lock meanwhile, and lets go for that program and for
// every application that announces itself in a program-information file.
//
// Its monitor thread alone talks to the scanner; the others change what it shall do and wake it. The event thread writes
// the records and starts the programs.

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "os/core/os_def.h"
#include "os/xml/os_cosxml.h"

class COsFile;
class COsThread;
struct OsUsbHttpEvent;
struct OsUsbHttpPod;
struct OsUsbHttpReply;
struct OsUsbHttpRequest;
struct OsUsbReplyFrame;

// Every thread may call the public operations.
class COsUsbHttp {
public:
    static constexpr unsigned int kDefaultButtons = 0xFFFFFFFF;
    static constexpr unsigned long kNoProgram = static_cast<unsigned long>(-2);  // in the place of a process id

    // Without full it only reads the PCID, or makes one. A test folder takes the place of the service's folders. The trace
    // gets the texts of requests and replies. buttonsonly: on USB it opens the scanner, but neither registers nor polls.
    COsUsbHttp(unsigned int maxbuttons, const char* testfolder, EOSSTS (*trace)(void*), bool full, char* pcid,
               unsigned long pcidsize, bool buttonsonly);
    ~COsUsbHttp();
    COsUsbHttp(const COsUsbHttp&) = delete;
    COsUsbHttp& operator=(const COsUsbHttp&) = delete;

    // The scanner is the first of the list: with usegiven of this one, else of the model's list file. False when it can't be
    // opened. Without a device configuration the model's counts.
    bool MonitorStart(const char* devicelist, bool usegiven, const char* deviceconfig);
    // Takes about a second at most, whatever the scanner does. On USB the registration is always taken back.
    void MonitorStop(bool deregister);
    // It registers only while somebody is logged in.
    void MonitorUserChanged(const char* loggedin, const char* sessionid, const char* username);
    // Register anew, because the buttons have changed; with cancel, without waiting for the long poll's end.
    bool UpdateOcp(bool cancel);
    // The program that a press has started, or kNoProgram. On USB it has the scanner until it ends.
    void SetLinuxUsbSuspendButtonMonitoringPid(unsigned long pid);

    // One request of a channel that runs: "GET", "POST" or "DELETE" with a path below the scanner's root; on USB also "RAW",
    // whose path is the whole request. The reply is a tracked text that the caller frees. On USB there is none with a status
    // other than 200, unless rawreply is set.
    EOSSTS WriteRead(const char* method, const char* path, const char* body, unsigned long bodylength, char** reply,
                     unsigned long* replylength, int timeoutms, bool returnonstatus, int* status, bool rawreply);

    // Puts a model's USB devices into its filter, beside the network scanners that are paired. Without texts: this model's.
    static bool PrimeFilterFile(bool startservices, const char* filterpath, const char* deviceconfig);
    // With ForceUsbEventDump, a file for each frame below the log folder.
    static void UsbEventDump(bool sent, const char* label, const unsigned char* data, unsigned long length);

private:
    using Unwanted = std::function<bool()>;  // whether a transfer shall be called off

    // ---- The threads: os_cosusbhttp.cpp, _event ----

    static void* MonitorLaunchpad(void* thread);
    static void* EventLaunchpad(void* thread);
    static EOSSTS UpdateOcpLaunchpad(void* monitor);
    void Monitor();
    bool FindScanner();
    bool WatchButtons(COsFile& watch);
    void Event(COsThread* thread);
    bool HandleEvent(const OsUsbHttpEvent& event);

    // ---- Requests on either wire: _request ----

    OsUsbHttpReply Request(const OsUsbHttpRequest& request);
    OsUsbHttpReply Solicit(const OsUsbHttpRequest& request);
    void ServeSolicited();
    EOSSTS Wait(int ms);
    EOSSTS UsbHttpTest();

    // ---- The scanner's web API: _api, _settings ----

    bool KeepRegistered();
    bool Register();
    void RegisterAgain();
    void TellEnd(EOSSTS reason);
    bool WaitForPairingId(std::optional<std::string>& id);
    EOSSTS PostApiScannerEvent(bool withbuttons, bool force);
    EOSSTS SendRegistration(const std::string& body, bool hasprogram);
    EOSSTS DeleteApiScannerEvent(bool drain, bool retry, bool once);
    EOSSTS GetApiConfigSettings(bool deletefirst);
    bool FetchSettings(bool deletefirst);

    // ---- The network: _net ----

    void MonitorNetwork();
    bool PollNetwork();
    OsUsbHttpReply RequestNetwork(const OsUsbHttpRequest& request, const std::string& url, const Unwanted& unwanted);

    // ---- USB: _usb, _pipes ----

    static EOSSTS CancelCallbackLaunchpad(void* channel);
    static EOSSTS ProgramInfoMonitorLaunchpad(void* monitor);
    EOSSTS CancelCallback();
    EOSSTS ProgramInfoMonitor(const char* changedfile);
    EOSSTS UsbOpen();
    void UsbClose();
    EOSSTS MonitorUsb();
    EOSSTS ServeUsb();
    bool WaitForLock(int pause);
    bool WaitForScanner();
    EOSSTS ReadUsb();
    bool PollUsb(EOSSTS& result);
    void TakeUsbEvent(char tag, const std::string& text);

    EOSSTS WriteFrame(char tag, const std::string& text, const Unwanted& unwanted);
    EOSSTS ReadFrame(std::string_view& frame, int timeoutms, const Unwanted& unwanted);
    static OsUsbHttpReply ReplyOf(const OsUsbReplyFrame& frame, bool raw);
    OsUsbHttpReply RequestUsb(const OsUsbHttpRequest& request, const std::string& url, const Unwanted& unwanted);
    void DrainUsb(int timeoutms);

    // ---- The buttons file as the panel's layout: _ocp ----

    std::string RegistrationBody(const std::string& buttons, bool withbuttons, const std::optional<std::string>& pairingid);
    void LoadLayoutTemplate();
    OS_XML_HANDLER(COsUsbHttp, EnterOcpbuttons);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttons);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsDisplayimage);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsDisplaystring);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsSecuritypin);
    OS_XML_HANDLER(COsUsbHttp, EnterOcpbuttonsButton);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButton);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButtonButtonnumber);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButtonText);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButtonPapersource);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButtonFilename);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButtonOcpgraphiclocation);
    OS_XML_HANDLER(COsUsbHttp, ExitOcpbuttonsButtonProgram);

    OsUsbHttpPod* m_pod;
};

// A filter in the service's own form, with the USB devices of the model's configuration. For any other, the service starts
// afresh a second time.
std::string OsFilterAsPrimed(std::string_view filter, const std::string& config);
