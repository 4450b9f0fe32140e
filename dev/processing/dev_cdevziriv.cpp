#define OS_UNIT "dev_cdevziriv"
// The host itself, and the exchange of one task and its reply with the partner.

#include "dev/processing/dev_cdevziriv.h"

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <string_view>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "dev/dev_leaving.h"
#include "dev/processing/dev_cdevziriv_pod.h"
#include "dev/processing/dev_cpassthroughquarn.h"
#include "dev/processing/dev_creportimage.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/net/os_cossocket.h"
#include "os/xml/os_cosxmltask.h"
#include "os/xml/os_foreign.h"

namespace {

constexpr unsigned kZirivReplyMs = 600000;
constexpr unsigned kZirivOwedReplyMs = 10000;
constexpr std::string_view kZirivReplyEnd = "</task>";

// One call of image processing at a time in the whole process, with everything that follows from it.
std::mutex s_zirivCall;

bool ZirivHas(const char* text, const char* part)
{
    return strstr(text, part) != nullptr;
}

// Only its last characters matter to whoever looks for the end of a reply.
void ZirivKeepEnd(std::string& text)
{
    if (text.size() >= kZirivReplyEnd.size())
        text.erase(0, text.size() - (kZirivReplyEnd.size() - 1));
}

}  // namespace

CDevZiriv::CDevZiriv(EDEVZIRIV role, EDBID_FIRMWARE firmware, const char* name, CDatabase* database)
    : m_pod(OsNew<DevZirivPod>())
{
    if (!m_pod)
        return;
    if (!database) {
        OsLogSerious("a_pdatabase is NULL...");
        return;
    }
    m_pod->role = role;
    m_pod->firmware = firmware;
    m_pod->database = database;
    m_pod->name = std::string(name).substr(0, 63);
    if (const int forced = DbCfgNumber(DB_CFGTAG_FORCEZIRIVCALL))
        m_pod->call = static_cast<EDEVZIRIVCALL>(forced);
    m_pod->reportimage = OsNew<CReportImage>(database);
}

CDevZiriv::~CDevZiriv()
{
    if (!m_pod)
        return;
    OsDelete(m_pod->passthroughquarn);
    OsDelete(m_pod->reportimage);
    if (g_posmem)
        g_posmem->ThreadSafeFree(m_pod->name.c_str(), OS_UNIT, __LINE__, OS_LOG_MEMORY);
    OsDelete(m_pod);
}

bool CDevZiriv::IsSkipImageProcessingZiriv()
{
    return m_pod->skipimageprocessing;
}
void CDevZiriv::ResetSkipImageProcessingZiriv()
{
    m_pod->skipimageprocessing = false;
}

bool CDevZiriv::UseImageProcessing(const char* command, const char*)
{
    if (command && strcasecmp(command, "scanend") == 0)
        m_pod->skipimageprocessing = false;
    if (m_pod->role == DEV_ZIRIV_PROCESSING && m_pod->skipimageprocessing)
        return false;
    return m_pod->useimageprocessing;
}

bool CDevZiriv::CheckQuarn()
{
    const EDEVZIRIVCALL loaded = m_pod->loaded;
    switch (loaded) {
    case DEV_ZIRIVCALL_NONE:
    case DEV_ZIRIVCALL_INPROCESS: return true;
    case DEV_ZIRIVCALL_QUARN:
    case DEV_ZIRIVCALL_DEFAULT: break;
    default: OsLogSerious("unrecognized edevzirivcall...%d", loaded); return false;
    }
    const std::lock_guard lock(m_pod->partnerlock);
    return !m_pod->gone && m_pod->thread && m_pod->thread->SpawnIsRunning();
}

void CDevZiriv::GiveUp(int waited)
{
    const long long since = m_pod->awaited;
    if (since == 0 || DevZirivWait::Now() - since < waited)
        return;
    const std::lock_guard lock(m_pod->partnerlock);
    if (!m_pod->socket)
        return;
    if (!m_pod->gone.exchange(true))
        OsLogError("image processing doesn't answer, and is given up...%d %d", m_pod->role, m_pod->firmware);
    m_pod->socket->CancelSelect();
}

// Whoever leaves doesn't ask twice. One that has ended, or closed its channel, was in time.
void CDevZiriv::GiveUpIfLate(EOSSTS status)
{
    if (DevLeaving::IsUnderWay() && (status == OS_STS_TIMEOUT || status == OS_STS_RETRY))
        GiveUp();
}

bool CDevZiriv::IsReady()
{
    if (m_pod->loaded == DEV_ZIRIVCALL_NONE || !CheckQuarn())
        return false;
    return m_pod->loaded == DEV_ZIRIVCALL_INPROCESS || !m_pod->drvlethost || m_pod->drvlethost->IsReady();
}

const char* CDevZiriv::ZuvOrare(COsXmlTask* task, const char* text, bool forwardall, bool lock)
{
    std::unique_lock whole(s_zirivCall, std::defer_lock);
    if (lock)
        whole.lock();
    const std::lock_guard exchange(m_pod->exchangelock);

    if (task)
        text = task->GetTaskBuffer();
    if (!text) {
        OsLogSerious("gotta pick one, silly programmer...");
        return COsXmlTask::ReportStatusFail();
    }
    const EDEVZIRIVCALL loaded = m_pod->loaded;
    if (loaded == DEV_ZIRIVCALL_NONE || loaded > DEV_ZIRIVCALL_DEFAULT) {
        OsLogError("unrecognized edevzirivcall...%d %d <%s>", m_pod->firmware, loaded, text);
        return nullptr;
    }
    if (loaded != DEV_ZIRIVCALL_INPROCESS && !IsAlive())
        return COsXmlTask::ReportStatusFail();

    if (task)
        task->SetId(++m_pod->taskid);
    else if (loaded == DEV_ZIRIVCALL_INPROCESS)
        ++m_pod->taskid;
    if (m_pod->role == DEV_ZIRIV_PROCESSING)
        if (const char* const changed = DevZirivModify(DEV_ZIRIVMODIFIER_ZIRIVTASK, m_pod->firmware, text, nullptr))
            text = changed;
    OsLogDebugAt(OS_LOG_PROGRESS, "<%s>%s</%s>", m_pod->tagto, text, m_pod->tagto);
    return loaded == DEV_ZIRIVCALL_INPROCESS ? CallLibrary(text) : CallPartner(text, forwardall);
}

// The library may use its reply again at its next call, which another thread may make at any time: the caller gets a copy.
const char* CDevZiriv::CallLibrary(const char* text)
{
    const char* const reply = OsCallForeign(m_pod->zuvorare, text, [] { OsLogError("ZIRIV crashed..."); });
    OsLogDebugAt(OS_LOG_PROGRESS, "<%s>%s</%s>", m_pod->tagfrom, reply ? reply : "", m_pod->tagfrom);
    if (!reply)
        return nullptr;
    const size_t size = strlen(reply) + 1;
    auto* const copy = static_cast<char*>(g_posmem->ThreadSafeAlloc(
        m_pod->name.c_str(), std::max<size_t>(size, COsMem::ReportimageSize()), OS_UNIT, __LINE__, OS_LOG_MEMORY));
    if (!copy) {
        OsLogSerious("OsMemThreadSafeAlloc failed...");
        return COsXmlTask::ReportStatusFail();
    }
    memcpy(copy, reply, size);
    return copy;
}

const char* CDevZiriv::CallPartner(const char* text, bool forwardall)
{
    const size_t size = COsMem::ReportimageSize();
    auto* const reply =
        static_cast<char*>(g_posmem->ThreadSafeAlloc(m_pod->name.c_str(), size + 1, OS_UNIT, __LINE__, OS_LOG_MEMORY));
    if (!reply) {
        OsLogSerious("OsMemThreadSafeAlloc failed...");
        return COsXmlTask::ReportStatusFail();
    }
    {
        const DevZirivWait waits(*m_pod);
        if (!DropOwedReply() || !Send(text)) {
            OsLogError("ZIRIV problem...");
            return COsXmlTask::ReportStatusFail();
        }
        if (!Receive(reply, size, text)) {
            // The partner may end before its answer is out.
            const bool closes = ZirivHas(text, "<interfaceclose>");
            return closes ? COsXmlTask::ReportStatusSuccess() : COsXmlTask::ReportStatusFail();
        }
    }

    const EDBID_FIRMWARE firmware = m_pod->firmware;
    const bool processing = m_pod->role == DEV_ZIRIV_PROCESSING;
    if (processing || m_pod->inuse) {
        const EDEVZIRIVMODIFIER modifier = processing ? DEV_ZIRIVMODIFIER_ZIRIVREPLY : DEV_ZIRIVMODIFIER_DRVLETREPLY;
        if (const char* const changed = DevZirivModify(modifier, firmware, text, reply))
            COsString::SStrCpy(reply, size, changed);
    }
    OsLogDebugAt(OS_LOG_PROGRESS, "<%s>%s</%s>", m_pod->tagfrom, reply, m_pod->tagfrom);

    // The images go to the drvlet one by one, from a thread of their own; and each image is ended with its producer alone.
    const bool ofimage = ZirivHas(text, "<setinput>") || ZirivHas(text, "<getoutput>") || ZirivHas(text, "<imageend>");
    if (!m_pod->drvlethost || (!forwardall && ofimage))
        return reply;
    const OsPtr<char> merged(UpdateTaskWithTaskreply(text, reply));
    if (!merged)
        return COsXmlTask::ReportStatusFail();
    const char* const forwarded =
        DevZirivModify(DEV_ZIRIVMODIFIER_DRVLETTASK, firmware, merged.get(), nullptr) ? merged.get() : text;
    const char* const answer = m_pod->drvlethost->ZuvOrare(nullptr, forwarded, true, false);
    const char* const changed = DevZirivModify(DEV_ZIRIVMODIFIER_DRVLETREPLY, firmware, forwarded, answer);
    return changed && COsString::SStrCpy(reply, size, changed) ? reply : answer;
}

bool CDevZiriv::Send(const char* text)
{
    const OsCancelOff whole;  // half a task would spoil the next one
    const size_t size = strlen(text);
    for (size_t sent = 0; sent < size;) {
        size_t count = 0;
        if (m_pod->socket->WriteString(text + sent, &count) != OS_STS_SUCCESS || count == 0) {
            m_pod->gone = m_pod->gone || sent > 0;
            return false;
        }
        sent += count;
    }
    m_pod->owed = true;
    m_pod->owedend.clear();
    return true;
}

// Reads until the reply is complete; the buffer has room for a NUL behind its size. When that fails, also because the thread
// is cancelled, the rest stays owed.
bool CDevZiriv::Receive(char* reply, size_t size, const char* text)
{
    size_t offset = 0;
    while (m_pod->owed) {
        size_t count = 0;
        const EOSSTS status =
            m_pod->socket->ReadString(reply + offset, size - offset, &count, DevLeaving::Patience(kZirivReplyMs));
        if (status != OS_STS_SUCCESS) {
            GiveUpIfLate(status);
            OsLogError("ZIRIV problem...firmware=%d", m_pod->firmware);
            OsLogError("eossts=%d task=<%s>", status, text);
            OsLogError("offset=%zu reply=<%.*s>", offset, static_cast<int>(offset), reply);
            return false;
        }
        m_pod->owedend.append(reply + offset, count);
        m_pod->owed = m_pod->owedend.find(kZirivReplyEnd) == std::string::npos;
        ZirivKeepEnd(m_pod->owedend);
        offset += count;
    }
    reply[offset] = 0;
    // What the partner writes behind a reply comes with the next one.
    const size_t blanks = strspn(reply, " \t\r\n");
    memmove(reply, reply + blanks, strlen(reply + blanks) + 1);
    return true;
}

// The reply to an earlier task that was too long or too late. The next one must not be taken for it.
bool CDevZiriv::DropOwedReply()
{
    while (m_pod->owed) {
        char part[4096];
        size_t count = 0;
        const EOSSTS status = m_pod->socket->ReadString(part, sizeof part, &count, DevLeaving::Patience(kZirivOwedReplyMs));
        if (status != OS_STS_SUCCESS) {
            GiveUpIfLate(status);
            return false;
        }
        m_pod->owedend.append(part, count);
        m_pod->owed = m_pod->owedend.find(kZirivReplyEnd) == std::string::npos;
        ZirivKeepEnd(m_pod->owedend);
    }
    return true;
}

// The task with its reply inside, as the element taskreply.
char* CDevZiriv::UpdateTaskWithTaskreply(const char* task, const char* reply)
{
    const auto trimmed = [](std::string_view text) {
        const size_t begin = std::min(text.find_first_not_of(" \t\r\n"), text.size());
        const size_t end = text.find_last_not_of(" \t\r\n") + 1;
        return std::string(text.substr(begin, end > begin ? end - begin : 0));
    };
    const auto replace = [](std::string& text, std::string_view from, std::string_view to) {
        if (const size_t at = text.find(from); at != std::string::npos)
            text.replace(at, from.size(), to);
    };
    std::string inner = trimmed(reply);
    replace(inner, "<task ", "<taskreply ");
    replace(inner, "</task>", "</taskreply>");
    std::string merged = trimmed(task);
    replace(merged, "</task>", inner + "\r\n</task>");
    return COsString::StrDuplicate(merged.c_str(), OS_UNIT, __LINE__);
}
