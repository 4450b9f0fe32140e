#define OS_UNIT "drv_driverentry"

#include "drv/drv_driverentry.h"

#include <cxxabi.h>

#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "drv/drv_cdriver.h"
#include "drv/drv_services.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// One command at a time: the database takes no locks.
std::mutex s_drvCommandLock;
// Guards the session pointer for the calls that must get through while a command waits; held only for moments.
std::mutex s_drvEventLock;
CDriver* s_drvSession = nullptr;
bool s_drvServicesWait = false;  // started, but no session came of it: the next open takes them over

bool HasCommand(const char* task, const std::string& name)
{
    constexpr int kWindow = 256;
    return COsXml::CheckForCommand(task, ("<" + name + ">").c_str(), kWindow) ||
           COsXml::CheckForCommand(task, ("<" + name + "/>").c_str(), kWindow);
}

// A copy that stands until the calling thread's next one: while it is read, another thread may get its own reply, or close
// the session.
const char* KeepReply(const char* reply)
{
    static std::mutex s_drvRepliesLock;
    static std::map<std::thread::id, std::string> s_drvReplies;
    const std::lock_guard<std::mutex> lock(s_drvRepliesLock);
    return (s_drvReplies[std::this_thread::get_id()] = reply).c_str();
}

// Asks the session beside a running command.
const char* AskBeside(const char* (CDriver::*question)(const char*), const char* task)
{
    const std::lock_guard<std::mutex> lock(s_drvEventLock);
    return s_drvSession ? KeepReply((s_drvSession->*question)(task)) : COsXmlTask::ReportStatusFail();
}

CDriver* SetSession(CDriver* session)
{
    const std::lock_guard<std::mutex> lock(s_drvEventLock);
    return std::exchange(s_drvSession, session);
}

// A ready-made reply with the status of another one, whose session ends.
const char* CannedReply(const char* reply)
{
    char word[64] = "";
    COsXml::GetLexiconStatus(reply, word, sizeof word);
    const std::string status = word;
    return status == "busy"           ? COsXmlTask::ReportStatusBusy()
           : status == "disconnected" ? COsXmlTask::ReportStatusDisconnected()
           : status == "notowner"     ? COsXmlTask::ReportStatusNotowner()
                                      : COsXmlTask::ReportStatusFail();
}

const char* Open(const char* task)
{
    if (s_drvSession)
        return s_drvSession->Process(task);  // says that the state doesn't allow it
    if (!s_drvServicesWait && !DrvServicesAcquire(task))
        return COsXmlTask::ReportStatusFail();
    s_drvServicesWait = true;
    CDriver* session = OsNew<CDriver>(task, s_drvCommandLock);
    const char* const reply = session ? session->Process(task) : COsXmlTask::ReportStatusFail();
    char word[64] = "";
    if (session && COsXml::GetLexiconStatus(reply, word, sizeof word) && std::string(word) == "success") {
        SetSession(session);
        s_drvServicesWait = false;
        return reply;
    }
    const char* const canned = CannedReply(reply);
    if (session) {
        session->Close();
        OsDelete(session);
    }
    return canned;
}

const char* Close()
{
    CDriver* session = SetSession(nullptr);
    if (session) {
        session->Close();
        OsDelete(session);
        s_drvServicesWait = true;
    }
    if (std::exchange(s_drvServicesWait, false))
        DrvServicesRelease();
    return COsXmlTask::ReportStatusSuccess();
}

const char* Enter(const char* task)
{
    if (!task || !task[0])
        return COsXmlTask::ReportStatusFail();

    // These get through while a command runs.
    if (HasCommand(task, "get") && COsXml::CheckForCommandAndArgument(task, "<get>", "<id>eventlist</id>"))
        return AskBeside(&CDriver::GetDriverEvent, task);
    if (HasCommand(task, "scanrequeststop"))
        return AskBeside(&CDriver::ScanRequestStop, task);

    std::unique_lock<std::mutex> command(s_drvCommandLock, std::try_to_lock);
    if (!command.owns_lock()) {
        // A getoutput may wait for paper for ever.
        if (HasCommand(task, "scanend") || HasCommand(task, "sessionend") || HasCommand(task, "interfaceclose")) {
            const std::lock_guard<std::mutex> lock(s_drvEventLock);
            if (s_drvSession)
                s_drvSession->CancelScan();
        }
        command.lock();
    }
    if (HasCommand(task, "interfaceopen"))
        return KeepReply(Open(task));
    if (HasCommand(task, "interfaceclose"))
        return Close();
    return s_drvSession ? KeepReply(s_drvSession->Process(task)) : COsXmlTask::ReportStatusFail();
}

}  // namespace

extern "C" const char* DriverEntry(const char* task)
{
    const OsPlainLocale plain;
    try {
        return Enter(task);
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        OsLogSerious("A command ended with an exception...");
        return COsXmlTask::ReportStatusFail();
    }
}
