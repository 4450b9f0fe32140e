#define OS_UNIT "os_cosusbhttp"
// Requests and replies on the two event pipes of a USB scanner.

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"
#include "os/monitor/panel/os_usbframe.h"

namespace {

constexpr size_t kPipesReadSize = 262143;
constexpr int kPipesShortestMs = 10;  // 0 would mean the pipe's own time-out

EOSSTS PipesTransfer(OsUsbHttpPod& pod, EOSUSBIOCTL operation, EOSUSBIOCTL cancel, char* data, unsigned long& size,
                     int timeoutms, const std::function<bool()>& unwanted)
{
    if (pod.lost)
        return OS_STS_OFFLINE;
    COsUsb& transport = *pod.transport;
    const EOSSTS status = pod.transfer.Run(
        unwanted, [&] { transport.Ioctl(cancel, nullptr, 0, nullptr, 0, nullptr, 0); },
        [&] {
            return transport.Ioctl(operation, nullptr, 0, reinterpret_cast<unsigned char*>(data), size, &size,
                                   static_cast<unsigned>(timeoutms));
        });
    const bool silent = status == OS_STS_TIMEOUT && operation == OS_USBIOCTL_INTERRUPT;
    pod.lost = status != OS_STS_SUCCESS && status != OS_STS_CANCEL && !silent;
    return status;
}

void PipesDump(bool sent, const OsUsbHttpPod& pod, std::string_view frame)
{
    COsUsbHttp::UsbEventDump(sent, pod.scanner.szSerialNumber, reinterpret_cast<const unsigned char*>(frame.data()),
                             frame.size());
}

}  // namespace

EOSSTS COsUsbHttp::WriteFrame(char tag, const std::string& text, const Unwanted& unwanted)
{
    std::string frame = OsUsbFrame(tag, text);
    unsigned long size = frame.size();
    OsLogDebug("event>>> req usb header=(%lu,%u)", size, static_cast<unsigned>(tag));
    PipesDump(/*sent=*/true, *m_pod, frame);
    OsLogDebug("event>>> write <%s>", OsWithoutPin(text).c_str());
    return PipesTransfer(*m_pod, OS_USBIOCTL_BULKOUTINTERRUPT, OS_USBIOCTL_CANCELIOBULKOUTINTERRUPT, frame.data(), size,
                         m_pod->PollMs(), unwanted);
}

// The frame holds until the next read.
EOSSTS COsUsbHttp::ReadFrame(std::string_view& frame, int timeoutms, const Unwanted& unwanted)
{
    if (!m_pod->readbuffer)
        m_pod->readbuffer = std::make_unique_for_overwrite<char[]>(kPipesReadSize);
    unsigned long size = kPipesReadSize;
    const EOSSTS read = PipesTransfer(*m_pod, OS_USBIOCTL_INTERRUPT, OS_USBIOCTL_CANCELIOINTERRUPT, m_pod->readbuffer.get(),
                                      size, timeoutms, unwanted);
    if (read == OS_STS_SUCCESS) {
        OsLogDebug("event>>> rsp <success> %lu", size);
        frame = {m_pod->readbuffer.get(), size};
        PipesDump(/*sent=*/false, *m_pod, frame);
    } else if (read != OS_STS_TIMEOUT && read != OS_STS_CANCEL) {
        OsLogDebug("event>>> rsp <error>");
        OsLogError("event>>> COsUsbHttp::ReadUsb: BulkIOControl failed...%d %d", read, timeoutms);
    }
    return read;
}

// Unless it is raw, only a reply with the status 200 has a text.
OsUsbHttpReply COsUsbHttp::ReplyOf(const OsUsbReplyFrame& frame, bool raw)
{
    if (frame.body.empty() && !raw) {
        OsLogError("event>>> rsp no data...");
        return {OS_STS_FAIL, frame.status};
    }
    OsLogDebug("event>>> rsp usb header length=(%zu) body length=(%zu)", frame.text.size() - frame.body.size(),
               frame.body.size());
    if (raw || frame.status == kOsHttpOk)
        return {OS_STS_SUCCESS, frame.status, std::string(frame.body)};
    OsLogDebug("event>>> rsp <error> <%d> <%s>", frame.status, OsWithoutPin(frame.body).c_str());
    switch (frame.status) {
    case kOsHttpBusy: return {OS_STS_RETRY, frame.status};
    case kOsHttpNotOwner: return {OS_STS_NOTOWNER, frame.status};
    default: return {OS_STS_SUCCESS, frame.status};
    }
}

OsUsbHttpReply COsUsbHttp::RequestUsb(const OsUsbHttpRequest& request, const std::string& url, const Unwanted& unwanted)
{
    const std::string text = OsUsbRequestText(request.method, request.method == "RAW" ? request.path : url, request.body);
    if (text.empty()) {
        OsLogError("unrecognized method...<%s>", request.method.c_str());
        return {OS_STS_FAIL};
    }
    for (const std::string& line : {std::string("\n>>> REQUEST BEGIN"), text, std::string(">>> REQUEST END")})
        m_pod->Trace(line);
    if (!m_pod->transport) {
        OsLogError("event>>> rsp <osusb null>...");
        return {OS_STS_FAIL};
    }
    if (!m_pod->handover.HoldScanner())
        return {OS_STS_BUSY};

    const char tag = request.method == "DELETE" ? kOsUsbTagDelete : kOsUsbTagRequest;
    const EOSSTS written = WriteFrame(tag, text, unwanted);
    if (written == OS_STS_TIMEOUT) {
        OsLogError("event>>> rsp <Ioctl timeout>");
    } else if (written != OS_STS_SUCCESS && written != OS_STS_CANCEL) {
        OsLogError("event>>> rsp <Ioctl failed>...%d", written);
        return {OS_STS_FAIL};
    }
    if (written != OS_STS_SUCCESS || !request.wantsreply)
        return {written};

    for (;;) {
        std::string_view received;
        if (const EOSSTS read = ReadFrame(received, m_pod->PollMs(), unwanted))
            return {read == OS_STS_TIMEOUT ? read : OS_STS_CANCEL};
        const OsUsbReplyFrame frame(received);
        if (frame.tag != tag && !frame.text.empty())
            continue;  // another request's
        const OsUsbHttpReply reply = ReplyOf(frame, request.raw);
        if (OsUsbHas(reply.text, "EventSeqNum"))
            m_pod->TakeSequence(reply.text);
        return reply;
    }
}

void COsUsbHttp::DrainUsb(int timeoutms)
{
    if (!m_pod->transport)
        return;
    std::string_view unread;
    EOSSTS read = OS_STS_SUCCESS;
    while (read == OS_STS_SUCCESS)
        read = ReadFrame(unread, std::max(timeoutms, kPipesShortestMs), [this] { return m_pod->stop.load(); });
    if (read == OS_STS_TIMEOUT)
        OsLogDebug("event>>> draining <timeout>");
    else
        OsLogDebug("event>>> draining <error>...%d", read);
}

void COsUsbHttp::UsbEventDump(bool sent, const char* label, const unsigned char* data, unsigned long length)
{
    if (OsCfgNumber(OS_CFGTAG_FORCEUSBEVENTDUMP) == 0 || !data || length == 0 || data[0] == 0)
        return;
    const std::string folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY) + std::string("/usb");
    COsFile::Create(folder.c_str());
    OsTimeRecord now = {};
    COsTime::GetLocalTime(&now);
    char name[256] = "";
    COsFile::GetSafeFileName(name, sizeof name, label ? label : "");  // the scanner chooses its serial number
    const std::string stem =
        OsMonitorFormat("%s/%04d%02d%02d%02d%02d%02d%06d_%s_%s", folder.c_str(), now.year, now.month, now.day, now.hour,
                        now.minute, now.second, now.millisecond * 1000, name, sent ? "send" : "recv");
    std::string path;
    for (const char* const ending : {".txt", "a.txt", "b.txt", "c.txt"})
        if (path = stem + ending; !COsFile::Exists(path.c_str()))
            break;
    const std::string bytes = OsWithoutPin({reinterpret_cast<const char*>(data), length});
    COsFile::WriteFile(path.c_str(), bytes.data(), /*quiet=*/false, /*flush=*/false, -1, bytes.size());
}
