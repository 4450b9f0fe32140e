// Identifies a scanner from its device text, keeps its logged-in user, and sends commands to the
// model's event library one at a time. The state sits in a pod that several threads share under
// three locks: one for monitoring, one for the exchange with the library, and a small one for
// short reads and writes. A command is wrapped as a task, sent, and repeated while the library is
// busy. Whoever wants to stop things cuts the pauses between the tries short through Hurry.
#define OS_UNIT "os_cosmonitorcache"
// A cache's scanner, its user, and the exchange of tasks with the device-event library.

#include "os/monitor/cache/os_cosmonitorcache.h"

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_pin.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/cache/os_cosmonitorcacheimpl.h"
#include "os/xml/os_foreign.h"

namespace {

const char* CacheCall(const char* (*entrypoint)(const char*), const std::string& task)
{
    // A null reply becomes a failure report, so callers always have a text to examine.
    const char* const reply = OsCallForeign(entrypoint, task.c_str(), [] { OsLogError("scannerentry crashed..."); });
    return reply ? reply : COsXmlTask::ReportStatusFail();
}

std::string CacheTask(const std::string& command, unsigned id)
{
    const auto task = [&](size_t bytes) {
        return OsMonitorFormat("<task bytes='%020zu' id='%020u' reply='00000000000000000000'>\n%s\n</task>", bytes, id,
                               command.c_str());
    };
    // The first pass only measures. The size is padded to 20 digits, so putting in the real number
    // doesn't change the length: 0 and 150 take up the same room.
    return task(task(0).size());
}

}  // namespace

OsScannerIdentity::OsScannerIdentity(const std::string& device)
    : wire(OsUsbWireOf(device)), vid(OsUsbElement(device, "vid")), serial(OsUsbElement(device, "serialnumber"))
{
    // A <pid> before the vendor's id is that of a process.
    const size_t ids = device.find("<vid>");
    // In <pid>812</pid><vid>0x1234</vid><pid>0x0056</pid> the search begins at <vid> and finds
    // 0x0056. Without a <vid> it begins at the start of the text.
    pid = OsUsbElement(device.c_str() + (ids == device.npos ? 0 : ids), "pid");
}

bool OsScannerIdentity::MayHaveSerialOf(const OsScannerIdentity& other) const
{
    // This isn't transitive: a scanner without a serial number matches both A and B, though A and
    // B don't match each other.
    return serial.empty() || other.serial.empty() || OsCfgIsSame(serial, other.serial);
}

OsMonitorCachePod::OsMonitorCachePod(bool mayspawn, const std::string& text, EOSSTS (*function)(void*), void* argument)
    : spawn(mayspawn), device(text), folder(OsUsbElement(text, "folder")), identity(text), notify(function),
      context(argument)
{
}

OsMonitorUser OsMonitorCachePod::User()
{
    // Returns a copy, so the caller can go on using it without the lock.
    const std::lock_guard lock(small);
    return user;
}

COsThread* OsMonitorCachePod::Thread()
{
    const std::lock_guard lock(small);
    return reconnection;
}

void OsMonitorCachePod::Hurry(const std::function<void()>& end)
{
    std::unique_lock lock(small);
    // A count, not a flag, because two callers may overlap: when the first is done, it falls from
    // 2 to 1 and pauses still end at once. The lock is open while end runs, since threads that end
    // waits for may need it to leave their pause.
    ++hurrying;
    hurried.notify_all();
    lock.unlock();
    end();
    lock.lock();
    --hurrying;
}

bool OsMonitorCachePod::Pause(int ms)
{
    std::unique_lock lock(small);
    // True after the full time, false when someone hurries, also if that began before the pause.
    return !hurried.wait_for(lock, std::chrono::milliseconds(ms), [this] { return hurrying > 0; });
}

COsMonitorCache::COsMonitorCache(bool spawn, const char* device, const char* loggedin, const char* sessionid,
                                 const char* username, EOSSTS (*notify)(void*), void* context)
    : m_pod(OsNew<OsMonitorCachePod>(spawn, device ? device : "", notify, context))
{
    if (!m_pod) {
        OsLogSerious("Nope nope nope...");
        return;
    }
    m_pod->user = {loggedin ? loggedin : "", sessionid ? sessionid : "", username ? username : ""};
    if (m_pod->identity.wire == OS_USBWIRE_UNDEFINED)
        OsLogError("unrecognized wire...<%s>", m_pod->device.c_str());
}

COsMonitorCache::~COsMonitorCache()
{
    if (!m_pod)
        return;
    // The reconnection thread goes first, as it could otherwise start the monitoring again behind
    // the cleanup. The pod goes last because both steps use it.
    ReconnectionStop();
    CleanupButtonMonitoring(nullptr);
    OsDelete(m_pod);
}

int32_t COsMonitorCache::GetVid() const
{
    OS_FORWARD(m_pod, 0);
    return static_cast<int32_t>(COsString::StrToFastHex(m_pod->identity.vid.c_str()));
}

int32_t COsMonitorCache::GetPid() const
{
    OS_FORWARD(m_pod, 0);
    return static_cast<int32_t>(COsString::StrToFastHex(m_pod->identity.pid.c_str()));
}

EOSUSBWIRE COsMonitorCache::GetWire() const
{
    OS_FORWARD(m_pod, OS_USBWIRE_UNDEFINED);
    return m_pod->identity.wire;
}

const char* COsMonitorCache::GetSerialnumber() const
{
    OS_FORWARD(m_pod, "");
    // Points into the pod's own string, so it must not be used once the cache is deleted.
    return m_pod->identity.serial.c_str();
}

bool COsMonitorCache::CheckPnpList(const char* entry) const
{
    OS_FORWARD(m_pod, false);
    const OsScannerIdentity& own = m_pod->identity;
    const OsScannerIdentity other(entry ? entry : "");
    return own.wire == other.wire && OsCfgIsSame(own.vid, other.vid) && OsCfgIsSame(own.pid, other.pid) &&
           own.MayHaveSerialOf(other);
}

void COsMonitorCache::MonitorUserChanged(const char* loggedin, const char* sessionid, const char* username)
{
    OS_FORWARD(m_pod, );
    const std::lock_guard monitoring(m_pod->monitoring);
    // The three are taken together or not at all. The inner block gives the small lock back before
    // User takes it again below, which would otherwise block this thread for good.
    if (loggedin && sessionid && username) {
        const std::lock_guard lock(m_pod->small);
        m_pod->user = {loggedin, sessionid, username};
    }
    // The user is already stored by now, so a later call with nulls can still tell the library.
    if (!m_pod->httpbegun)
        return;

    const OsMonitorUser user = m_pod->User();
    const std::string reply =
        DeviceEntry(OsMonitorFormat("\t<userchanged>\n\t\t<loggedin>%s</loggedin>\n\t\t<sessionid>%s</sessionid>\n"
                                    "\t\t<username><![CDATA[%s]]></username>\n\t</userchanged>",
                                    user.loggedin == "true" ? "true" : "false", user.sessionid.c_str(), user.name.c_str()));
    if (OsMonitorCacheSucceeded(reply))
        OsLogDebug("event>>> COsMonitorCache::MonitorUserChanged: <%s> <%s>", user.loggedin.c_str(), user.name.c_str());
    else
        OsLogError("usbpnp>>> COsMonitorCache::MonitorUserChanged: userchanged failed...<%s>", reply.c_str());
}

std::string COsMonitorCache::DeviceEntry(const std::string& command, int tries, int pausems)
{
    // Held over all tries and pauses, so a busy library also holds up other commands. The usual 5
    // tries have up to 4 pauses of 1000 ms between them.
    const std::lock_guard one(m_pod->exchange);
    if (!m_pod->entrypoint) {
        OsLogError("scannerentry is null...");
        return COsXmlTask::ReportStatusFail();
    }
    // Each try uses up an id, but all of them carry the first.
    const std::string task = CacheTask(command, m_pod->taskid + 1);
    for (;;) {
        // With the counter at 7, two tries both send 8 and leave it at 9, so the next command
        // sends 10.
        ++m_pod->taskid;
        OsLogDebugAt(OS_LOG_PROGRESS, "<OSVEL2DRV>%s</OSVEL2DRV>",
                     COsString::StrRedactFilterFile(OsWithoutPin(task).c_str()));
        // The task is filtered just for the log and reaches the library whole, but the reply loses
        // its PIN before it is logged or returned.
        const std::string reply = OsWithoutPin(CacheCall(m_pod->entrypoint, task));
        OsLogDebugAt(OS_LOG_PROGRESS, "<DRV2OSVEL>%s</DRV2OSVEL>", reply.c_str());
        // The pause stands last, so there is no waiting after success, another failure or the
        // final try. A hurried pause returns the busy reply.
        if (OsMonitorCacheSucceeded(reply) || !OsUsbHas(reply, "<status>busy</status>") || --tries <= 0 ||
            !m_pod->Pause(pausems))
            return reply;
    }
}
