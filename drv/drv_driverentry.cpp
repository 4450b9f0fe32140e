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
#include "drv/drv_text.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_lastresort.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// One command at a time: the database takes no locks.
std::mutex s_drvCommandLock;
// Guards the session pointer for the calls that must get through while a command waits; held only for moments.
std::mutex s_drvEventLock;
CDriver* s_drvSession = nullptr;
bool s_drvServicesWait = false;  // started, but no session came of it: the next open takes them over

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
    if (const char* const root = OsCfgSetting(OS_CFGTAG_ROOTPATH); *root && !COsFile::Exists(root))
        OsLogLastResort(std::string("the driver can't open: its data folder is missing, and can't be made...<") + root +
                        ">");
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

    const std::string_view name = DrvCommandOf(task);

    // These get through while a command runs.
    if (name == "get" && COsXml::CheckForCommand(task, "<id>eventlist</id>"))
        return AskBeside(&CDriver::GetDriverEvent, task);
    if (name == "scanrequeststop")
        return AskBeside(&CDriver::ScanRequestStop, task);

    std::unique_lock<std::mutex> command(s_drvCommandLock, std::try_to_lock);
    if (!command.owns_lock()) {
        // A getoutput may wait for paper for ever.
        if (name == "scanend" || name == "sessionend" || name == "interfaceclose") {
            const std::lock_guard<std::mutex> lock(s_drvEventLock);
            if (s_drvSession)
                s_drvSession->CancelScan();
        }
        command.lock();
    }
    if (name == "interfaceopen")
        return KeepReply(Open(task));
    if (name == "interfaceclose")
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
