#define OS_UNIT "os_cosusb"

#include "os/usb/os_usblockexchange.h"

#include <algorithm>
#include <climits>
#include <cstring>
#include <map>

#include "os/config/os_coscfg_ask.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr size_t kExchangeLockReply = 2048;
constexpr size_t kExchangeUnlockReply = 1024;
constexpr size_t kExchangeKeptReply = 1023;
constexpr size_t kExchangeWord = 32;
constexpr size_t kExchangeNumber = 16;
constexpr int kExchangePauseMs = 1000;
constexpr int kExchangePingPollMs = 20;
constexpr int kExchangePingFactor = 10;
constexpr long kExchangeWakingGrace = 3;                 // counts beyond the scanner's own maximum
constexpr int kExchangeWakingStalls = 30;                // passes in which its count doesn't rise
constexpr std::chrono::seconds kExchangeWakingTime{60};  // whatever it says

// For an unlock over USB, which nothing can call off, and for a reconnection.
constexpr int kExchangeShortWriteMs = 3000;  // of three tries
constexpr int kExchangeShortReadMs = 10000;
constexpr int kExchangeSlowReadMs = 30000;  // once an earlier reply has come: the scanner is slow, but well

// The elements of a reply that name a port.
constexpr OsUsbLookup kExchangePorts[] = {
    {"bulkin", OS_USBPIPE_BULKIN},         {"bulkinterrupt", OS_USBPIPE_BULKINTERRUPT},
    {"bulkout", OS_USBPIPE_BULKOUT},       {"control", OS_USBPIPE_CONTROL},
    {"imagefront", OS_USBPIPE_IMAGEFRONT}, {"imagerear", OS_USBPIPE_IMAGEREAR},
    {"interrupt", OS_USBPIPE_INTERRUPT},   {"mgrin", OS_USBPIPE_MGRIN},
    {"mgrout", OS_USBPIPE_MGROUT},
};

long ExchangeNumber(const std::string& reply, const char* name)
{
    return strtol(OsUsbElement(reply, name, kExchangeNumber).c_str(), nullptr, 10);
}

uint16_t ExchangeId(const std::string& reply, const char* name)
{
    return static_cast<uint16_t>(COsString::StrToFastHex64(OsUsbElement(reply, name, kExchangeWord).c_str()));
}

void ExchangeRemove(std::string& text, const char* start, const char* end, bool line)
{
    COsXml::RemoveTag(text.data(), start, end, line);
    text.resize(strlen(text.c_str()));
}

// A name that can't be resolved leaves the address under which the scanner was found.
std::string ExchangeAddressOf(const OsUsbFind& entry)
{
    if (COsDnsResolver::IsDottedAddress(entry.szIpDns))
        return entry.szIpDns;
    char address[256] = "";
    if (*entry.szIpDns && COsUsb::DnsLookup(entry.szIpDns, address, sizeof(address)) == OS_STS_SUCCESS)
        return address;
    return *entry.szAddress ? entry.szAddress : entry.szIpv4;
}

}  // namespace

OsUsbLockExchange::OsUsbLockExchange(COsUsbImpl& transport)
    : m_transport(transport), m_pod(*transport.m_pod), m_network(OsUsbIsNetwork(transport.Wire()))
{
}

std::string OsUsbLockExchange::GetTaskLock(int id)
{
    COsXmlTask& task = *m_pod.m_posxmltask;
    task.StartTask(id, 0, nullptr, nullptr);
    task.StartCommand("resourcelock", 1);
    task.AddArgumentSafe("userid", COsCfg::GetUsername());
    if (!m_pod.m_blHasInquiry)
        task.AddArgument("getinquiry", "true");
    task.AddArgument("pcid", m_pod.m_szPcid);
    task.FinalizeCommand("resourcelock");
    task.FinalizeTask();
    return task.GetTaskBuffer();
}

EOSSTS OsUsbLockExchange::Lock(bool reconnect, OsUsbIds* reported)
{
    for (;;) {
        const EOSSTS status = Pass(reconnect, reported);
        if (status == OS_STS_RETRY)
            m_transport.FreeSockets();
        ReleasePingLock();
        if (status != OS_STS_RETRY)
            return status;
        if (!m_transport.m_turns.Pause(kExchangePauseMs))
            return GiveUp("failed to lock the scanner", OS_STS_OFFLINE);
    }
}

EOSSTS OsUsbLockExchange::Pass(bool reconnect, OsUsbIds* reported)
{
    if (m_network && (reconnect || !m_pod.m_sockets.Get(OS_USBPIPE_LOCKIN)))
        if (const EOSSTS connected = ConnectLockPipes(); connected != OS_STS_SUCCESS)
            return StepBack(connected);

    std::string reply;
    if (const EOSSTS asked = Ask(reply); asked != OS_STS_SUCCESS)
        return asked;
    OsLogDebug("usb>>> %s", reply.c_str());
    if (!IsOurScanner(reply, reported))
        return GiveUp("VID/PID mismatch", OS_STS_OFFLINE);
    if (const std::string status = OsUsbElement(reply, "status", kExchangeWord); status != "success")
        return Refused(status, reply);

    m_pod.m_lLockId = static_cast<int>(ExchangeNumber(reply, "lockid"));
    if (OsUsbHas(reply, "<reportinquiry>"))
        TakeInquiry(reply);
    const bool lost = m_pod.m_lIsOpen && !m_transport.IsConnected();
    m_transport.NoteThere();
    m_pod.m_blResourceLocked = true;  // so that the scanner hears of it when a pipe fails
    if (m_network && ConnectDataPipes() != OS_STS_SUCCESS) {
        m_pod.m_blHasInquiry = false;  // it may have other ports by now
        m_transport.DeviceUnlock(/*force=*/true);
        if (lost)
            m_transport.NoteAway(OsUsbPresence::kGone);
        return OS_STS_BUSY;
    }
    // An armed interrupt thread has ended with the last connection.
    if (m_network && m_pod.m_lIsOpen)
        m_transport.StartInterruptThread();
    return OS_STS_SUCCESS;
}

// ---- Connecting ----

// The processes of a machine talk to the lock pipes of network scanners one at a time.
EOSSTS OsUsbLockExchange::TakePingLock()
{
    COsFile*& file = m_pod.m_posfilePingLock;
    if (file && !file->IsOpen()) {
        const std::string folder = std::string(OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY)) + "/velmond/ping";
        const std::string path = folder + "/lock";
        COsFile::Create(folder.c_str());
        const EOSSTS opened = file->Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
        if (opened != OS_STS_SUCCESS) {
            OsLogError("usb>>> COsUsbImpl::DeviceLock: device lock deviceLock failed to open Lock file...<%s> %d",
                       path.c_str(), opened);
            OsDelete(file);
        }
    }
    if (!file)
        return OS_STS_SUCCESS;

    const int64_t limit = int64_t{OsCfgNumber(OS_CFGTAG_FORCENETPINGLOCKTIMEOUT)} * kExchangePingFactor;
    for (int64_t waited = 0;; waited += kExchangePingPollMs) {
        const EOSSTS status = file->Lock(0, 1, 0, "devicelock.ping", /*logbusy=*/waited == 0);
        if (status == OS_STS_SUCCESS)
            return status;
        if (status != OS_STS_BUSY || waited >= limit || !m_transport.m_turns.Pause(kExchangePingPollMs)) {
            OsLogError("usb>>> COsUsbImpl::DeviceLock: ping failed, we're changing this to a busy...%d", status);
            return OS_STS_BUSY;
        }
    }
}

void OsUsbLockExchange::ReleasePingLock()
{
    if (m_pod.m_posfilePingLock && m_pod.m_posfilePingLock->IsOpen())
        m_pod.m_posfilePingLock->Unlock(0, 1);
}

EOSSTS OsUsbLockExchange::ConnectLockPipes()
{
    m_echo = std::to_string(OsTimeGetPerformanceTick());
    m_address = ExchangeAddressOf(m_transport.CopyEntry());
    EOSSTS status = TakePingLock();
    for (const EOSUSBPIPE pipe : {OS_USBPIPE_LOCKOUT, OS_USBPIPE_LOCKIN})
        if (status == OS_STS_SUCCESS)
            status = m_transport.ConnectPipe(pipe, m_address, m_echo.c_str());
    return status;
}

EOSSTS OsUsbLockExchange::ConnectDataPipes()
{
    for (const EOSUSBPIPE pipe : m_pod.m_sockets.Order())
        if (const EOSSTS status = m_transport.ConnectPipe(pipe, m_address, m_echo.c_str()); status != OS_STS_SUCCESS)
            return status;
    return OS_STS_SUCCESS;
}

// ---- The task and its reply ----

// A read fills the text up to its size, and cuts it at what came.
EOSSTS OsUsbLockExchange::Transfer(EOSUSBIOCTL operation, std::string& text, bool noreconnect, unsigned timeout)
{
    const OsUsbRequest request = {.eosusbioctl = operation,
                                  .pu8Data = reinterpret_cast<unsigned char*>(text.data()),
                                  .ulData = text.size(),
                                  .uTimeout = timeout};
    unsigned long count = 0;
    const EOSSTS status =
        m_network ? m_transport.IoctlSocket(request, &count, noreconnect) : m_transport.Ioctl(request, &count);
    if (operation == OS_USBIOCTL_LOCKIN)
        text.resize(strnlen(text.c_str(), std::min<size_t>(count, text.size())));
    return status;
}

// Over USB the reply to an earlier task may still come, and isn't the answer to this one. A reply without a number is.
EOSSTS OsUsbLockExchange::ReadReply(std::string& reply, size_t size, bool noreconnect, unsigned timeout)
{
    const uint64_t task = m_transport.m_lTaskId;
    uint64_t& unanswered = m_transport.m_firstUnanswered;
    for (;;) {
        reply.assign(size, '\0');
        const EOSSTS status = Transfer(OS_USBIOCTL_LOCKIN, reply, noreconnect, timeout);
        if (m_network || status != OS_STS_SUCCESS)
            return status;
        uint64_t answered = 0;
        if (reply.starts_with("<task "))
            COsXml::GetTaskPropertyReply(reply.c_str(), &answered);
        if (answered < unanswered || answered >= task) {
            // One that was meant for another program leaves this task's own to come.
            unanswered = answered == 0 || answered == task ? task + 1 : task;
            return status;
        }
        unanswered = answered + 1;
        if (timeout)
            timeout = std::max<unsigned>(timeout, kExchangeSlowReadMs);
    }
}

// In any other mode a USB scanner is asked only until it has sent its inquiry, and no scanner answers an unlock.
bool OsUsbLockExchange::IsOrdinaryMode() const
{
    return m_pod.m_szLockMode.empty() || m_pod.m_szLockMode == "normal";
}

EOSSTS OsUsbLockExchange::Ask(std::string& reply)
{
    std::string task = GetTaskLock(++m_transport.m_lTaskId);
    OsLogDebug("usb>>> %s", task.c_str());
    if (!m_network && !IsOrdinaryMode()) {
        reply = m_pod.m_szLockReply;
        return OS_STS_SUCCESS;
    }
    if (!m_network)
        ExchangeRemove(task, "<getinquiry>", "</getinquiry>", /*line=*/true);

    const char* const path = m_pod.m_posfileDeviceLock->m_szLockPath.c_str();
    // The owner waits while the scanner is opened again, here or on a new wire. When that fails, it is tried again.
    const bool returns = m_transport.Presence() == OsUsbPresence::kBack || m_transport.m_turns.IsMine();
    const unsigned writems = returns ? AtMost(OS_USBPIPE_LOCKOUT, kExchangeShortWriteMs) : 0;
    const unsigned readms = returns ? AtMost(OS_USBPIPE_LOCKIN, kExchangeShortReadMs) : 0;
    if (const EOSSTS sent = Transfer(OS_USBIOCTL_LOCKOUT, task, /*noreconnect=*/true, writems); sent != OS_STS_SUCCESS) {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...%s", path);
        return GiveUp("failed to lock the scanner", sent);
    }
    const EOSSTS read = ReadReply(reply, kExchangeLockReply, /*noreconnect=*/true, readms);
    if (read == OS_STS_SUCCESS)
        return read;
    if ((read == OS_STS_BUSY || read == OS_STS_OFFLINE) && m_offlineLeft > 0) {
        OsLogDebug("usb>>> COsUsbImpl::DeviceLock: offline (we might be waking up)...(%d > 0)", m_offlineLeft);
        --m_offlineLeft;
        return OS_STS_RETRY;
    }
    OsLogError("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...%d %d %s", read, m_offlineLeft, path);
    return GiveUp("failed to lock the scanner", read);
}

// Another scanner may have got the address meanwhile.
bool OsUsbLockExchange::IsOurScanner(const std::string& reply, OsUsbIds* reported)
{
    if (!OsUsbHas(reply, "<vid>"))
        return true;
    const OsUsbIds ids = {ExchangeId(reply, "vid"), ExchangeId(reply, "pid")};
    if (reported)
        *reported = ids;
    const OsUsbFind& entry = m_transport.Entry();
    if ((!entry.lVid || entry.lVid == ids.u16Vid) && (!entry.lPid || entry.lPid == ids.u16Pid))
        return true;
    OsLogError("usb>>> COsUsbImpl::DeviceLock: VID/PID mismatch: vid=0x%04x/0x%04x pid=0x%04x/0x%04x", ids.u16Vid,
               entry.lVid, ids.u16Pid, entry.lPid);
    return false;
}

void OsUsbLockExchange::TakeInquiry(const std::string& reply)
{
    std::map<size_t, EOSUSBPIPE> listed;  // by their place in the reply
    for (const auto& [name, pipe] : kExchangePorts) {
        m_pod.m_aiPort[pipe] = static_cast<int>(ExchangeNumber(reply, name));
        // Both kinds of interrupt share one connection.
        if (m_pod.m_aiPort[pipe])
            listed[reply.find(std::string("<") + name + ">")] =
                pipe == OS_USBPIPE_BULKINTERRUPT ? OS_USBPIPE_INTERRUPT : static_cast<EOSUSBPIPE>(pipe);
    }
    std::vector<EOSUSBPIPE> order;
    for (const auto& [place, pipe] : listed)
        if (std::ranges::count(order, pipe) == 0)
            order.push_back(pipe);
    m_pod.m_sockets.SetOrder(std::move(order));

    m_pod.m_lReadTimeout = static_cast<int>(std::clamp<long>(ExchangeNumber(reply, "readtimeout") * 1000, 0, INT_MAX));
    m_pod.m_szLockMode = OsUsbElement(reply, "lockmode", kExchangeNumber);
    m_pod.m_blHasInquiry = true;
    m_pod.m_szLockReply = reply;
    ExchangeRemove(m_pod.m_szLockReply, "<reportinquiry>", "</reportinquiry>", /*line=*/false);
    m_pod.m_szLockReply.resize(std::min(m_pod.m_szLockReply.size(), kExchangeKeptReply));
}

// ---- The scanner says no ----

EOSSTS OsUsbLockExchange::Refused(const std::string& status, const std::string& reply)
{
    if (status == "waking")
        return Waking(reply);
    OsLogError("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...<%s>", reply.c_str());
    const char* const path = m_pod.m_posfileDeviceLock->m_szLockPath.c_str();
    if (status == "busy" && m_busyLeft > 0) {
        OsLogDebug("usb>>> COsUsbImpl::DeviceLock: busy...(%d > 0)", m_busyLeft);
        --m_busyLeft;
        return OS_STS_RETRY;
    }
    if (status == "busy") {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: scanner reports busy...%s", path);
        return GiveUp("scanner reports busy", OS_STS_BUSY);
    }
    if (status == "notowner") {
        OsLogError("usb>>> COsUsbImpl::DeviceLock: scanner reports notowner...%s", path);
        return GiveUp("scanner reports notowner", OS_STS_NOTOWNER);
    }
    OsLogError("usb>>> COsUsbImpl::DeviceLock: unrecognized error...<%s>", status.c_str());
    return GiveUp("unrecognized error", OS_STS_BUSY);
}

// The scanner says how long it needs, and is believed for a minute as long as it gets on.
EOSSTS OsUsbLockExchange::Waking(const std::string& reply)
{
    const std::string count = OsUsbElement(reply, "wakingcount", kExchangeNumber);
    const std::string most = OsUsbElement(reply, "wakingmax", kExchangeNumber);
    OsLogDebug("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...<%s>", reply.c_str());
    OsLogDebug("usb>>> COsUsbImpl::DeviceLock: waking...<%s> <%s>", count.c_str(), most.c_str());
    const long now = atol(count.c_str());
    m_wakingStalls = now > m_wakingCount ? 0 : m_wakingStalls + 1;
    m_wakingCount = std::max(m_wakingCount, now);
    if (now < atol(most.c_str()) + kExchangeWakingGrace && m_wakingStalls < kExchangeWakingStalls &&
        std::chrono::steady_clock::now() - m_begin < kExchangeWakingTime)
        return OS_STS_RETRY;
    OsLogError("usb>>> COsUsbImpl::DeviceLock: timeout waiting for scanner to wake...<%s> <%s>", count.c_str(),
               most.c_str());
    return GiveUp("ResourceLock: waking", OS_STS_BUSY);
}

// Releases the whole device lock.
EOSSTS OsUsbLockExchange::GiveUp(const char* why, EOSSTS status)
{
    OsLogError("usb>>> COsUsbImpl::DeviceLock: %s...(ref=%d)...%d", why, m_transport.m_lDeviceLockRef - 1, status);
    m_transport.DeviceUnlock(/*force=*/true);
    // One that refuses is still there.
    if (m_network && m_pod.m_lIsOpen && status != OS_STS_BUSY && status != OS_STS_NOTOWNER)
        m_transport.OsUsbSetConnection(OS_USBCONNECTION_DISCONNECTED);
    return status;
}

// The scanner wasn't reached: earlier references stay.
EOSSTS OsUsbLockExchange::StepBack(EOSSTS status)
{
    m_transport.FreeSockets();
    const int count = --m_transport.m_lDeviceLockRef;
    OsLogError("usb>>> COsUsbImpl::DeviceLock: failed to lock the scanner...(ref=%d)...%s %d", count,
               m_pod.m_posfileDeviceLock->m_szLockPath.c_str(), status);
    if (count == 0)
        m_transport.ReleaseFile();
    return status;
}

// ---- Giving it back. What fails here is only logged: the scanner frees a lock whose owner is gone ----

// A time-out for USB that is no longer than the pipe's own. Network pipes keep theirs.
unsigned OsUsbLockExchange::AtMost(EOSUSBPIPE pipe, int ms) const
{
    if (m_network)
        return 0;
    const int own = m_pod.m_alTimeout[pipe];
    return own > 0 ? std::min(own, ms) : ms;
}

void OsUsbLockExchange::Unlock()
{
    if (m_network ? !m_pod.m_sockets.Get(OS_USBPIPE_LOCKIN) : !m_transport.HasLockInEndpoint())
        return;
    COsXmlTask& writer = *m_pod.m_posxmltask;
    writer.StartTask(++m_transport.m_lTaskId, 0, nullptr, nullptr);
    writer.StartCommand("resourceunlock", 1);
    writer.AddArgument("lockid", m_pod.m_lLockId.load());
    writer.FinalizeCommand("resourceunlock");
    writer.FinalizeTask();
    std::string task = writer.GetTaskBuffer();
    OsLogDebug("usb>>> COsUsbImpl::DeviceUnlock: %s", task.c_str());
    if (!m_network && !IsOrdinaryMode())
        return;

    const EOSSTS sent =
        Transfer(OS_USBIOCTL_LOCKOUT, task, /*noreconnect=*/false, AtMost(OS_USBPIPE_LOCKOUT, kExchangeShortWriteMs));
    if (sent != OS_STS_SUCCESS)
        OsLogError("usb>>> COsUsbImpl::DeviceUnlock: failed to unlock the scanner...%d", sent);
    if (!IsOrdinaryMode())
        return;
    if (sent == OS_STS_SUCCESS) {
        std::string reply;
        const EOSSTS read =
            ReadReply(reply, kExchangeUnlockReply, /*noreconnect=*/false, AtMost(OS_USBPIPE_LOCKIN, kExchangeShortReadMs));
        if (read != OS_STS_SUCCESS)
            OsLogError("usb>>> COsUsbImpl::DeviceUnlock: failed to unlock the scanner, but we're going to keep going...%d",
                       read);
        else
            OsLogDebug("usb>>> COsUsbImpl::DeviceUnlock: %s", reply.c_str());
    }
    m_pod.m_lLockId = 0;
}
