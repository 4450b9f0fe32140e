#define OS_UNIT "os_cosusbhttp"
// The connection to a scanner on USB: its open and close, and the event loop.

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <utility>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/monitor/panel/os_usbframe.h"
#include "os/usb/os_cosusb_velmond.h"

namespace {

constexpr int kUsbChannelLockMs = 1000;  // the service can't end meanwhile
constexpr int kUsbChannelLookMs = 1000;
constexpr int kUsbChannelRefusedMs = 30000;
constexpr int kUsbChannelOpenLockMs = 1000;
constexpr int kUsbChannelAsleepMs = 10000;
constexpr int kUsbChannelSuspendedLookMs = 50;

std::mutex s_vpvLockUsbOpenClose;

bool UsbChannelHasPipe(std::string_view config, std::string_view pipe)
{
    const size_t at = config.find(pipe);
    return at != config.npos && atoi(OsUsbElement(config.substr(at), "endpoint").c_str()) != 0;
}

EOSSTS UsbChannelStep(const char* step, EOSSTS status)
{
    if (status != OS_STS_SUCCESS)
        OsLogDebug("UsbOpen: %s failed...%d", step, status);
    return status;
}

// Takes only the lock of this computer's programs, so that the scanner stays free for the network.
EOSSTS UsbChannelOpen(COsUsb& transport, const std::string& config)
{
    transport.SetSkipPhysicalScannerLock(true);
    const auto open = std::make_unique<OsUsbOpen>();
    if (const EOSSTS found = UsbChannelStep("FindFirstConnected", transport.FindFirstConnected(&open->osusbfind, nullptr)))
        return found;
    const std::string pipes(OsCfgTrim(OsUsbElement(config, "osusbopen")));
    OsLogDebug("UsbOpen: osusbopen <%s>", pipes.c_str());
    if (const EOSSTS loaded = UsbChannelStep("LoadOsUsbOpen", transport.LoadOsUsbOpen(pipes.c_str(), open.get())))
        return loaded;
    if (const EOSSTS locked = UsbChannelStep("Lock", transport.Lock(kUsbChannelLockMs)))
        return locked;
    open->pvHandle = open->osusbfind.pvOsUsbInfo;
    open->u8Adf = open->u8ButtonMonitor = open->u8EventChannel = 1;
    open->i32LockTime = kUsbChannelOpenLockMs;
    return UsbChannelStep("OpenAndLock", transport.OpenAndLock(open.get(), true));
}

}  // namespace

EOSSTS COsUsbHttp::UsbOpen()
{
    std::string pipes = std::exchange(m_pod->givenconfig, "");
    if (pipes.empty())
        pipes = OsMonitorDeviceConfig(nullptr);
    if (m_pod->testfolder.empty() &&
        !(UsbChannelHasPipe(pipes, "OS_USBPIPE_BULKINTERRUPT") && UsbChannelHasPipe(pipes, "OS_USBPIPE_BULKOUTINTERRUPT"))) {
        OsLogError("missing interrupt info...<%s>", pipes.c_str());
        return OS_STS_FAIL;
    }

    OsLogDebug("UsbOpen: enter");
    const std::lock_guard one(s_vpvLockUsbOpenClose);
    const std::string library = OsCfgPath(OS_PATH_READABLE_FILE_MODELDIR_DEVICEDLL);
    OsLogDebug("devicedll...<%s>", library.c_str());
    char* list = nullptr;
    OsFree(COsUsb::DeviceConfigOnline(library.c_str(), &list, nullptr, /*adf=*/true, /*skiplist=*/false));
    const OsPtr<char> online(list);
    const std::string config = OsMonitorDeviceConfig(library.c_str());
    if (config.empty()) {
        OsLogDebug("UsbOpen: OsUsbDeviceConfig failed...");
        return OS_STS_FAIL;
    }
    OsLogDebug("UsbOpen: online <%s>", COsString::StrRedactFilterFile(list));

    m_pod->transport = OsNew<COsUsb>();
    if (const EOSSTS ready = UsbChannelStep(
            "Init", m_pod->transport ? m_pod->transport->Init(OS_USBWIRE_USB, list, nullptr, nullptr) : OS_STS_FAIL))
        return ready;
    m_pod->transport->CancelCallbackSet(CancelCallbackLaunchpad, this);
    return UsbChannelOpen(*m_pod->transport, config);
}

void COsUsbHttp::UsbClose()
{
    if (!m_pod->transport)
        return;
    const std::lock_guard one(s_vpvLockUsbOpenClose);
    m_pod->transport->Unlock();
    m_pod->transport->Close(/*disconnectonly=*/false, OS_UNIT, __LINE__);
    OsDelete(m_pod->transport);
    m_pod->readbuffer.reset();
}

EOSSTS COsUsbHttp::CancelCallbackLaunchpad(void* channel)
{
    if (channel)
        static_cast<COsUsbHttp*>(channel)->CancelCallback();
    return OS_STS_SUCCESS;
}

// The transport closes the device.
EOSSTS COsUsbHttp::CancelCallback()
{
    return m_pod->registered ? DeleteApiScannerEvent(/*drain=*/false, /*retry=*/false, /*once=*/true) : OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ProgramInfoMonitorLaunchpad(void* monitor)
{
    bool starting = false;
    void* channel = nullptr;
    OsFileMonitorEvent change = {};
    static_cast<COsFile*>(monitor)->MonitorGetInfo(&starting, nullptr, 0, nullptr, nullptr, &channel, &change);
    return channel && !starting ? static_cast<COsUsbHttp*>(channel)->ProgramInfoMonitor(change.szName) : OS_STS_SUCCESS;
}

EOSSTS COsUsbHttp::ProgramInfoMonitor(const char* changedfile)
{
    if (COsString::StrEndsWith(changedfile, ".programinfo"))
        m_pod->programannounced = true;
    else if (COsString::StrEndsWith(changedfile, ".pifilterset") ||
             COsUsb::IsInstallerRunning(OS_INSTALLER_CONNECTION | OS_INSTALLER_UNINSTALL, nullptr))
        m_pod->release = true;
    m_pod->Wake();
    return OS_STS_SUCCESS;
}

// OS_STS_SUCCESS asks for another connection.
EOSSTS COsUsbHttp::MonitorUsb()
{
    m_pod->baseurl = "http://usb";
    m_pod->usbpause = kUsbChannelLookMs;
    for (;;) {
        const EOSSTS opened = UsbOpen();
        // Once it has started nobody starts it again: it has to try until it has the scanner.
        const bool starts = opened == OS_STS_SUCCESS || opened == OS_STS_BUSY;
        if (m_pod->SetMonitorStatus(starts ? OS_STS_SUCCESS : OS_STS_FAIL) != OS_STS_SUCCESS) {
            OsLogError("event>>> COsUsbHttp::MonitorUsb: UsbOpen failed...");
            UsbClose();
            return OS_STS_OFFLINE;
        }
        if (opened == OS_STS_SUCCESS) {
            const EOSSTS result = ServeUsb();
            UsbClose();
            m_pod->programannounced = false;
            if (!std::exchange(m_pod->lost, false) || m_pod->stop)
                return result;
            OsLogError("event>>> the scanner has failed, so it is opened again in %d ms...", m_pod->usbpause);
        }
        const bool goeson = WaitForLock(opened == OS_STS_BUSY ? kUsbChannelLookMs : m_pod->usbpause);
        UsbClose();
        if (!goeson)
            return OS_STS_OFFLINE;
        if (opened != OS_STS_BUSY)
            m_pod->usbpause = std::min(2 * m_pod->usbpause, kUsbChannelRefusedMs);
    }
}

// Also for an application that has the scanner, maybe for long: the buttons shall work soon after it. False when the channel
// stops.
bool COsUsbHttp::WaitForLock(int pause)
{
    do
        m_pod->monitorthread.WaitForEvent(std::exchange(pause, kUsbChannelLookMs), OS_UNIT, __LINE__);
    while (!m_pod->stop && m_pod->transport && m_pod->transport->Lock(0) == OS_STS_BUSY);
    return !m_pod->stop;
}

EOSSTS COsUsbHttp::ServeUsb()
{
    m_pod->handover.Begin(m_pod->transport, OsCfgReplaceAll(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_BUTTONS),
                                                            ".buttons", ".programinfo"));
    COsFile programs;
    programs.MonitorStart("COsUsbHttp::Readusb(programinfo/pifilterset)",
                          OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS).c_str(), "*.programinfo;*.pifilterset",
                          ProgramInfoMonitorLaunchpad, this, OS_FILEMONITOR_WRITTEN);
    UsbHttpTest();
    while (!m_pod->buttonsonly && WaitForScanner()) {
        const EOSSTS read = GetApiConfigSettings(/*deletefirst=*/true);
        if (read == OS_STS_UPDATE)
            return read;
        if (read == OS_STS_SUCCESS)
            break;
        OsLogDebug("event>>> COsUsbHttp::MonitorUsb: GetApiConfigSettings failed. TCM asleep?");
        m_pod->handover.LetGo();
        const EOSSTS woken = Wait(kUsbChannelAsleepMs);
        OsLogDebug("event>>> COsUsbHttp::MonitorUsb: done waiting...%d", woken);
        if (woken != OS_STS_TIMEOUT && !m_pod->programannounced)
            return woken;
    }

    COsFile buttons;
    if (!WatchButtons(buttons))
        OsLogError("event>>> COsUsbHttp::MonitorUsb: MonitorStart failed...<%s>", m_pod->paths.buttons.c_str());
    if (!m_pod->buttonsonly)
        return ReadUsb();
    while (WaitForScanner())
        Wait(-1);
    return OS_STS_SUCCESS;
}

// For as long as another program has it. False when the channel stops, or has lost it.
bool COsUsbHttp::WaitForScanner()
{
    while (!m_pod->stop && !m_pod->lost) {
        m_pod->programannounced = false;
        if (m_pod->handover.HoldScanner())
            return true;
        Wait(kUsbChannelSuspendedLookMs);
    }
    return false;
}

// The event loop.
EOSSTS COsUsbHttp::ReadUsb()
{
    m_pod->needsregistration = m_pod->mustdelete = m_pod->useractive = true;
    m_pod->release = false;
    EOSSTS result = OS_STS_SUCCESS;
    while (WaitForScanner()) {
        if (!KeepRegistered())
            continue;
        const auto begin = std::chrono::steady_clock::now();
        const bool goeson = PollUsb(result);
        // One that takes each registration and then fails at once is opened ever more rarely, too.
        if (!m_pod->lost || std::chrono::steady_clock::now() - begin > std::chrono::milliseconds(kUsbChannelLookMs))
            m_pod->usbpause = kUsbChannelLookMs;
        if (!goeson)
            break;
    }
    if (!m_pod->lost && m_pod->handover.HoldScanner())  // else the registration stays: we must not disturb a scan
        DeleteApiScannerEvent(/*drain=*/false, /*retry=*/false, /*once=*/false);
    m_pod->registered = false;
    if (!m_pod->lost && !m_pod->release)
        TellEnd(result);
    return result;
}

// One long poll. False, with the reason, when the event loop shall end.
bool COsUsbHttp::PollUsb(EOSSTS& result)
{
    const Unwanted unwanted = [this] { return m_pod->IsPollUnwanted(); };
    const auto end = [&result](EOSSTS reason) {
        result = reason;
        return false;
    };
    const std::string url = m_pod->PollUrl();
    OsLogDebug("event>>> req <GET> <%s> <%d>", COsString::StrRedactUrl(url.c_str()), m_pod->PollMs());
    EOSSTS moved = WriteFrame(kOsUsbTagEvent, OsUsbRequestText("GET", url, ""), unwanted);
    if (moved == OS_STS_TIMEOUT)
        OsLogError("event>>> rsp <waitforsingleobject timeout>");
    else if (moved != OS_STS_SUCCESS && moved != OS_STS_CANCEL)
        OsLogError("event>>> rsp <waitforsingleobject failed> %d", moved);
    if (moved != OS_STS_SUCCESS && moved != OS_STS_CANCEL)
        return end(OS_STS_OFFLINE);

    std::string_view received;
    if (moved == OS_STS_SUCCESS)
        moved = ReadFrame(received, m_pod->PollMs(), unwanted);
    if (moved == OS_STS_TIMEOUT || (moved == OS_STS_CANCEL && !m_pod->release))
        return true;
    if (moved != OS_STS_SUCCESS)
        return end(moved);

    const OsUsbReplyFrame frame(received);
    if (OsUsbHas(frame.text, "Status: 429")) {
        Wait(kOsUsbHttpRetryMs);
        return true;
    }
    if (OsUsbHas(frame.text, "420 Method Failure"))
        return end(OS_STS_FAIL);
    const OsUsbHttpReply reply = ReplyOf(frame, /*raw=*/false);
    if (reply.result != OS_STS_SUCCESS)
        return end(reply.result);
    if (reply.status == kOsHttpOk)
        TakeUsbEvent(frame.tag, reply.text);
    else if (reply.status != kOsHttpNoEvent)
        RegisterAgain();
    return true;
}

void COsUsbHttp::TakeUsbEvent(char tag, const std::string& text)
{
    if (tag >= '0' && tag <= '9')
        return;  // the late reply to a request that was given up
    if (tag != kOsUsbTagEvent) {
        OsLogDebug("event>>> rsp <%zu> <unrecognized reply - 0x%x> <%s>", text.size(), static_cast<unsigned char>(tag),
                   OsWithoutPin(text).c_str());
        RegisterAgain();
        return;
    }
    const bool late = m_pod->handover.IsJustBack() && OsCfgNumber(OS_CFGTAG_FORCEBUTTONDEBOUNCETIME) != 0;
    if (!late)
        m_pod->handover.SuspendForPress();
    m_pod->Queue({text, /*own=*/false, late});
    OsLogDebug("event>>> rsp <%d> <%zu> <%s>", kOsHttpOk, text.size(), OsWithoutPin(text).c_str());
    if (OsUsbHas(text, "EventSeqNum") && !m_pod->TakeSequence(text))
        RegisterAgain();
}
