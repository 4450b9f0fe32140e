// Brings the tasks of a scanning application, one turn at a time, to the single CDriver session.
// Two questions skip the turns and reach the session under sessionlock, while commands that end a
// scan or a session first cancel what is running. The services are acquired before a session is
// made and released after it is deleted.
#define OS_UNIT "drv_driverentry"

#include "drv/drv_driverentry.h"

#include <chrono>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <utility>

#include "dev/dev_cdev.h"
#include "dev/dev_leaving.h"
#include "drv/drv_cdriver.h"
#include "drv/drv_entry.h"
#include "drv/drv_services.h"
#include "drv/drv_text.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

OsLasting<DrvReplies> s_drvReplies;
bool s_drvServicesWait = false;  // started, but no session came of it: the next open takes them over

// Asks the session beside a running command.
const char* AskBeside(const char* (CDriver::*question)(const char*), const char* task)
{
    const std::lock_guard<std::mutex> lock(g_drvshared.sessionlock);
    // The reply is copied with the lock still held, so Close can't withdraw and delete the session
    // in between.
    return g_drvshared.session ? s_drvReplies->Keep((g_drvshared.session->*question)(task)) : COsXmlTask::ReportStatusFail();
}

// Hands back the previous session, so that Close can shut it down outside sessionlock, when nobody
// can find it through g_drvshared any more.
CDriver* SetSession(CDriver* session)
{
    const std::lock_guard<std::mutex> lock(g_drvshared.sessionlock);
    return std::exchange(g_drvshared.session, session);
}

// A ready-made reply with the status of another one, whose session ends.
const char* CannedReply(const char* reply)
{
    char word[64] = "";
    COsXml::GetLexiconStatus(reply, word, sizeof word);
    const std::string status = word;
    // Any other status becomes a fail: "invalidstate", for example, matches none of the three.
    return status == "busy"           ? COsXmlTask::ReportStatusBusy()
           : status == "disconnected" ? COsXmlTask::ReportStatusDisconnected()
           : status == "notowner"     ? COsXmlTask::ReportStatusNotowner()
                                      : COsXmlTask::ReportStatusFail();
}

const char* Open(const char* task)
{
    if (g_drvshared.session)
        return g_drvshared.session->Process(task);  // says that the state doesn't allow it
    // After a failed open the services are still held. Two failed opens and a close thus acquire
    // once and release once.
    if (!s_drvServicesWait && !DrvServicesAcquire(task))
        return COsXmlTask::ReportStatusFail();
    s_drvServicesWait = true;
    CDriver* session = OsNew<CDriver>(task, g_drvshared.turns);
    // The lines below test session again, so they rely on OsDelete leaving it null.
    if (session && !session->IsWhole())
        OsDelete(session);
    const char* const reply = session ? session->Process(task) : COsXmlTask::ReportStatusFail();
    char word[64] = "";
    if (session && COsXml::GetLexiconStatus(reply, word, sizeof word) && std::string(word) == "success") {
        // Published only after success, so AskBeside and TakeToLeave never meet a session that is
        // still opening or about to be deleted.
        SetSession(session);
        s_drvServicesWait = false;
        return reply;
    }
    DrvServicesCheckDataFolder();
    // Must come before the delete, since the reply may lie in the session's memory.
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
    // Covers a session just closed as well as services left by a failed open. With neither,
    // nothing is released and the close still succeeds.
    if (std::exchange(s_drvServicesWait, false))
        DrvServicesRelease();
    return COsXmlTask::ReportStatusSuccess();
}

// A getoutput may wait for paper for ever, a calibration for its lamps, and any command for image processing that hangs.
DrvTurns::Turn TakeToLeave(bool endssession)
{
    constexpr std::chrono::seconds kPatience{10};
    // The caller has no turn yet, so the session may change meanwhile and is read afresh under
    // sessionlock. The start time is captured once: a call after 9 seconds only cancels, one after
    // 10 also gives up the image processing. Waiting calibrations are stopped only when the
    // session ends, not for scanend.
    return g_drvshared.turns.TakeToLeave([=, begin = std::chrono::steady_clock::now()] {
        const std::lock_guard<std::mutex> lock(g_drvshared.sessionlock);
        CDriver* const session = g_drvshared.session;
        if (!session)
            return;
        session->CancelScan();
        if (endssession)
            session->GetDev()->CalibrateStopWaiting();
        if (std::chrono::steady_clock::now() - begin >= kPatience)
            session->GetDev()->GiveUpProcessing(0);
    });
}

const char* Enter(const char* task)
{
    const std::string_view name = DrvCommandOf(task);

    // These get through while a command runs.
    if (name == "get" && COsXml::CheckForCommand(task, "<id>eventlist</id>"))
        return AskBeside(&CDriver::GetDriverEvent, task);
    if (name == "scanrequeststop")
        return AskBeside(&CDriver::ScanRequestStop, task);

    DrvTurns::Turn turn;
    // Declared after turn and so destroyed before it: the leaving is over by the time the next
    // command can get the turn.
    std::optional<DevLeaving> leaving;
    if (name == "scanend" || name == "sessionend" || name == "interfaceclose") {
        leaving.emplace();
        turn = TakeToLeave(/*endssession=*/name != "scanend");
    } else if (name == "getoutput" || name == "imageend") {
        turn = g_drvshared.turns.TakeBesideLeaving();
    } else {
        turn = g_drvshared.turns.Take();
    }
    if (name == "interfaceopen")
        return s_drvReplies->Keep(Open(task));
    if (name == "interfaceclose")
        return Close();
    return g_drvshared.session ? s_drvReplies->Keep(g_drvshared.session->Process(task)) : COsXmlTask::ReportStatusFail();
}

}  // namespace

extern "C" const char* DriverEntry(const char* task)
{
    return DrvEnter(Enter, task);
}
