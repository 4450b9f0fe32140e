// Passes the driver's commands over the transport to a simulated scanner at the other end, and
// answers by itself when that one can't be reached. Do lets one command through at a time: Forward
// takes the transport's lock and reopens the session if need be, Exchange sends the task and reads
// the reply with its image, and Settle gives the lock back unless the driver holds a resource. The
// transport's threads report on the connection meanwhile. They share only the link with the
// commands, under a lock of its own, and its count of changes tells whether the scanner has been
// away.
#define OS_UNIT "wire"

#include "sim/device/wire.h"

#include <algorithm>
#include <cstdlib>

#include "os/core/os_habits.h"
#include "os/usb/os_usbtext.h"
#include "sim/device/scanner.h"
#include "sim/scanner/pipes.h"

namespace {

constexpr int kWireLockMs = 1000;

// Only the first occurrence is replaced; without one the text stays as it is.
void WireReplace(std::string& text, const std::string& old, const std::string& by)
{
    if (const size_t at = text.find(old); at != text.npos)
        text.replace(at, old.size(), by);
}

const char* WireRefusal(EOSSTS status)
{
    // Any other failure counts as disconnected, such as the OS_STS_OFFLINE of OpenTransport.
    return status == OS_STS_BUSY ? "busy" : status == OS_STS_NOTOWNER ? "notowner" : "disconnected";
}

}  // namespace

std::string WireScanner::Do(const Element& command, std::string& reports)
{
    if (command.name == "registercallback") {
        ScriptLog(command.name, command.text);
        return m_callbacks.Register(command) ? "success" : "fail";
    }
    // The driver's functions may ask the module in turn: wait for them without the lock.
    if (command.name == "sessionend" || command.name == "interfaceclose")
        m_callbacks.Stop();

    const std::lock_guard lock(m_lock);
    const std::string status = command.name == "interfaceopen" ? Open(command, reports) : Forward(command, reports);
    // Still under the lock, so that no other command comes between an answer and its consequences.
    Settle(command.name, status);
    return status;
}

// ---- Opening ----

std::string WireScanner::Open(const Element& command, std::string& reports)
{
    // The former transport goes before a new one is made, and with it what was known of its locks.
    m_usb.reset();
    m_locked = m_resourcelock = m_resourcebegin = false;
    const OsPtr<char> text(COsUsb::DeviceConfig(nullptr, /*whql=*/false));
    const std::string config = text ? text.get() : "";
    // The service holds such a scanner while it waits for a button; this makes it let go.
    if (config.find("OS_USBPIPE_BULKOUTINTERRUPT") != config.npos)
        COsUsb::StartVelmondDesktop(0, /*writeprograminfo=*/true);
    if (const EOSSTS status = OpenTransport(config)) {
        // Without a transport, Forward answers alone until the next interfaceopen succeeds.
        m_usb.reset();
        return WireRefusal(status);
    }

    // Kept so that Forward can open the session again after the scanner has been away.
    m_opening = command.text;
    // Set before Forward, which would otherwise take the new session for an outdated one and send
    // interfaceopen twice.
    m_opened = CurrentLink().changes;
    const std::string status = Forward(command, reports);
    // The report names usb; the driver is to see the wire that was really found.
    WireReplace(reports, Tag("wire", "usb"), Tag("wire", CurrentLink().wire));
    return status;
}

EOSSTS WireScanner::OpenTransport(const std::string& config)
{
    const std::string devices = OsUsbElement(config, "devdevicelist");
    m_usb = std::make_unique<COsUsb>(nullptr, nullptr, nullptr, nullptr, /*skipclose=*/false, OS_USBMONITORMODE_NONE,
                                     devices.c_str());
    OsUsbOpen open = {.i32LockTime = kWireLockMs};
    if (m_usb->Init(OS_USBWIRE_USB | OS_USBWIRE_ETHER | OS_USBWIRE_WIFI, devices.c_str(), nullptr, nullptr) ||
        m_usb->FindFirstConnected(&open.osusbfind, "models") ||
        m_usb->LoadOsUsbOpen(OsUsbElement(config, "osusbopen").c_str(), &open))
        return OS_STS_OFFLINE;
    open.pvHandle = open.osusbfind.pvOsUsbInfo;
    // No lock is needed yet: ConnectionChanged, the other writer, is registered only on the next
    // line.
    m_link = {.wire = std::string(OsUsbSectionName(open.osusbfind.eosusbwire))};
    m_usb->RegisterCallback(OS_USBPIPE_UNDEFINED, OS_USBCALLBACK_CONNECTIONCHANGED, ConnectionChanged, this);

    // The transport is locked here and again by OpenAndLock, which is why Unlock works in a loop.
    if (const EOSSTS status = m_usb->Lock(kWireLockMs))
        return status;
    if (const EOSSTS status = m_usb->OpenAndLock(&open, /*lockports=*/true))
        return status;
    m_locked = true;

    uint32_t chunk = 0;
    m_usb->Ioctl(OS_USBIOCTL_GETCHUNKSIZEBULKIN, nullptr, 0, reinterpret_cast<unsigned char*>(&chunk), sizeof chunk, nullptr,
                 0);
    // One read never asks for more than this buffer holds, and the buffer is never larger than an
    // image message.
    m_piece.resize(std::min<size_t>(chunk, kImageMessageBytes));
    return OS_STS_SUCCESS;
}

// ---- A task ----

std::string WireScanner::Forward(const Element& command, std::string& reports)
{
    // A copy from before the transfer. Lost compares it with the link as it is afterwards.
    const Link link = CurrentLink();
    if (!m_usb || !link.online)
        return AnswerAlone(command, "disconnected");
    // Settle has usually unlocked after the command before, so the lock is taken anew here.
    if (!m_locked || !m_usb->IsLocked()) {
        const EOSSTS status = m_usb->Lock(kWireLockMs);
        // Someone else has the scanner, but it is there: the link stays online and the driver may
        // try again.
        if (status == OS_STS_BUSY || status == OS_STS_NOTOWNER)
            return AnswerAlone(command, WireRefusal(status));
        if (status)
            return AnswerAlone(command, Lost(link));
        m_locked = true;
    }
    // A scanner that has been away knows nothing of this session.
    if (m_opened != link.changes) {
        if (std::string ignored; Exchange("interfaceopen", m_opening, ignored).empty())
            return AnswerAlone(command, Lost(link));
        m_opened = link.changes;
        // The names came from the scanner's former session. An imageend for such an image is now
        // answered alone.
        m_names.clear();
    }

    std::string content = command.text;
    if (command.name == "imageend") {
        // The driver knows the image by the module's file, the scanner by its own name. The entry
        // is taken out, so a second imageend for the file no longer reaches the scanner.
        const auto name = m_names.extract(command.Get("imagefilename"));
        if (!name)
            return AnswerAlone(command, "fail");
        WireReplace(content, name.key(), name.mapped());
    }
    const std::string status = Exchange(command.name, content, reports);
    if (status.empty())
        return AnswerAlone(command, Lost(link));
    // Whatever the scanner has answered, the driver is done with the file.
    if (command.name == "imageend")
        m_images.Release(command.Get("imagefilename"));
    return status;
}

// Without the scanner.
std::string WireScanner::AnswerAlone(const Element& command, const std::string& refusal)
{
    ScriptLog(command.name, command.text);
    // The file is the module's own, so it can be released without the scanner.
    if (command.name == "imageend")
        return m_images.Release(command.Get("imagefilename")) ? "success" : "fail";
    // These two get the refusal even if WorksOffline lists them.
    const bool needsscanner = command.name == "interfaceopen" || command.name == "getoutput";
    return Scanner::WorksOffline(command.name) && !needsscanner ? "success" : refusal;
}

// What follows from a command's answer. No count of the locks: the driver unlocks more often than it locks.
void WireScanner::Settle(const std::string& command, const std::string& status)
{
    // A refused second lock doesn't undo the first: success and then busy leaves it true. An
    // unlock clears it whatever the answer was.
    if (command == "resourcelock" || command == "resourceunlock")
        m_resourcelock = command == "resourcelock" && (m_resourcelock || status == "success");
    if (command == "resourcebegin" || command == "resourceend")
        m_resourcebegin = command == "resourcebegin" && (m_resourcebegin || status == "success");
    // Outside a resource the transport is let go after every command, so that others can get at
    // the scanner.
    if (!m_resourcelock && !m_resourcebegin)
        Unlock();
    if (command == "scanend") {
        m_images.ReleaseAll();
        m_names.clear();
    }
    // The scanner has waited for one, and will again.
    if (status == "noimageready")
        m_callbacks.Call("imageavailable", "");
}

void WireScanner::Unlock()
{
    m_locked = false;
    // m_usb is null after a failed opening; there is nothing to unlock then.
    for (int locks = m_usb ? m_usb->IsLocked() : 0; locks > 0; --locks)
        m_usb->Unlock();
}

// ---- The pipes ----

// The reply's status; empty when a transfer has failed.
std::string WireScanner::Exchange(const std::string& command, const std::string& content, std::string& reports)
{
    std::string task = "<task id='0' reply='0'>" + Tag(command, content) + std::string(kTaskEnd);
    unsigned long written = 0;
    std::string reply;
    if (m_usb->Ioctl(OS_USBIOCTL_BULKOUT, nullptr, 0, reinterpret_cast<unsigned char*>(task.data()), task.size(), &written,
                     0) ||
        !ReadReply(reply))
        return "";
    // The reports stand between the status and the end of the task.
    std::string told = Between(reply, "</reportstatus>", kTaskEnd);
    if (told.find("<reportimage>") != told.npos && !ReadImage(told))
        return "";
    // Set only when the image has come too, so a failed transfer leaves the caller's reports
    // untouched.
    reports = std::move(told);
    return OsUsbElement(reply, "status");
}

bool WireScanner::ReadReply(std::string& reply)
{
    // A reply may come in several pieces; its end mark tells that it is complete.
    while (!reply.ends_with(kTaskEnd)) {
        const size_t count = Read(OS_USBIOCTL_BULKIN, m_piece.size());
        if (!count)
            return false;
        reply.append(reinterpret_cast<const char*>(m_piece.data()), count);
    }
    return true;
}

// Into a file of the module, whose name then stands in the report.
bool WireScanner::ReadImage(std::string& report)
{
    Element image;
    if (!image.Parse(Tag("reportimage", OsUsbElement(report, "reportimage")).c_str()))
        return false;
    // Anything but "rear" is read from the front pipe.
    const EOSUSBIOCTL pipe = image.Get("cameratype") == "rear" ? OS_USBIOCTL_IMAGEREAR : OS_USBIOCTL_IMAGEFRONT;
    const size_t size = strtoull(image.Get("imagesize").c_str(), nullptr, 10);
    const std::string file = m_images.KeepPieces(size, [&](size_t at) {
        // A read never crosses the end of an image message. If messages had 100 bytes and the
        // image 250, a read at 130 would ask for min(120, 70) = 70 bytes, and one at 200 for the
        // last 50.
        const size_t inmessage = std::min(size - at, kImageMessageBytes - at % kImageMessageBytes);
        return std::span(m_piece).first(Read(pipe, std::min(inmessage, m_piece.size())));
    });
    if (file.empty())
        return false;
    // Forward needs this pair to turn the file back into the scanner's name at imageend.
    m_names[file] = image.Get("imagefilename");
    WireReplace(report, m_names[file], file);
    return true;
}

// The bytes that came into m_piece; 0 when the transfer has failed.
size_t WireScanner::Read(EOSUSBIOCTL pipe, size_t most)
{
    // most must not exceed the size of m_piece, as the transport writes straight into it.
    unsigned long count = 0;
    return m_usb->Ioctl(pipe, nullptr, 0, m_piece.data(), most, &count, 0) == OS_STS_SUCCESS ? count : 0;
}

// ---- The scanner goes and comes ----

// On any thread of the transport, which holds its locks meanwhile.
EOSSTS WireScanner::ConnectionChanged(void* callback)
{
    const auto& change = *static_cast<const OsUsbCallback*>(callback);
    auto& self = *static_cast<WireScanner*>(change.pvArg);
    const bool online = change.eosusbconnection != OS_USBCONNECTIONCHANGE_GONE;
    // Asked before the link's lock is taken. The wire is read anew because the scanner may come
    // back on another one.
    const OsUsbFind* const found = online ? change.posusb->GetOsUsbFind() : nullptr;
    const std::lock_guard lock(self.m_linklock);
    if (found)
        self.m_link.wire = OsUsbSectionName(found->eosusbwire);
    self.SetOnline(online);
    return OS_STS_SUCCESS;
}

// Under the link's lock.
void WireScanner::SetOnline(bool online)
{
    // News that changes nothing is neither counted nor passed on, so the driver hears of each
    // change once.
    if (std::exchange(m_link.online, online) == online)
        return;
    ++m_link.changes;
    m_callbacks.Call("connectionchange", Tag("deviceonline", online ? "true" : "false") + Tag("wire", m_link.wire));
}

WireScanner::Link WireScanner::CurrentLink()
{
    const std::lock_guard lock(m_linklock);
    return m_link;
}

// A transfer has failed. What the transport has told since that began is newer: the scanner may be back already.
std::string WireScanner::Lost(const Link& before)
{
    OsLogError("the scanner is gone...<%s>", before.wire.c_str());
    {
        const std::lock_guard lock(m_linklock);
        // If changes was 4 before and is still 4, the link goes offline here. If it is 6, the
        // scanner has gone and come back: it stays online, and the next Forward reopens the
        // session.
        if (m_link.changes == before.changes)
            SetOnline(false);
    }
    // The link's lock has ended by now. The transport's threads wait for it while they hold the
    // transport's own locks, so unlocking under it could leave both sides waiting.
    Unlock();
    return "disconnected";
}
