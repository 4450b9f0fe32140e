// Sets the log up and gives the rest of the system its public face; COsLog forwards to a
// COsLogImpl, or does nothing when that couldn't be made. Construction reads the environment and
// publishes a first target but keeps the process silent. Setup derives new settings from the
// current target, publishes them and only then lets lines through. Published targets stay in
// memory until the log itself goes, so a thread can go on using one while Setup replaces it.
// Silence is kept in a process-wide and a per-thread value, and the process-wide one wins.
#define OS_UNIT "os_coslog"

#include "os/core/log/os_coslog.h"

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/log/os_coslogimpl.h"
#include "os/core/os_environment.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

// The two process-wide states stand in the first, whatever only silences one thread in the second.
std::atomic<int> s_lHopeless{0};
thread_local int t_lHopeless = 0;

int s_iEnableAssert = -1;

// Base 0 makes strtol read 0x10 as 16 and 010 as 8. Text that is no number gives 0; the fallback
// counts only for a variable that isn't set.
int LogEnvironmentNumber(const char* name, int otherwise)
{
    // getenv answers with a pointer into the environment, so the lock must last until the text has
    // been read.
    const OsEnvironmentLock lock;
    const char* const text = getenv(name);
    return text ? static_cast<int>(strtol(text, nullptr, 0)) : otherwise;
}

// "@VARIABLE@rest" is the variable's value and the rest. False for any other path.
bool LogExpandVariable(std::string& path)
{
    // With TMP set to /tmp, "@TMP@/a.log" gives end 4 and becomes "/tmp/a.log". With TMP unset it
    // becomes "./a.log", and the answer is still true.
    const size_t end = path.size() > 1 && path[0] == '@' ? path.find('@', 1) : std::string::npos;
    if (end == std::string::npos)
        return false;
    const OsEnvironmentLock lock;
    const char* const value = getenv(path.substr(1, end - 1).c_str());
    path = (value ? value : ".") + path.substr(end + 1);
    return true;
}

// Runs of blanks and tabs count as one separator, so no token is ever empty. LogSetFilter relies
// on that when it looks at token[0].
std::vector<std::string> LogSplitFilter(const std::string& filter)
{
    std::vector<std::string> tokens;
    for (size_t begin = 0; (begin = filter.find_first_not_of(" \t", begin)) != std::string::npos;) {
        const size_t end = std::min(filter.find_first_of(" \t", begin), filter.size());
        tokens.push_back(filter.substr(begin, end - begin));
        begin = end;
    }
    return tokens;
}

// "usb ~net" puts "usb" into only and "net" into except; a lone "~" is ignored. Both lists are
// emptied first because Setup hands in settings copied from the former target.
void LogSetFilter(LogSettings& settings, const std::string& filter)
{
    settings.only.clear();
    settings.except.clear();
    for (const std::string& token : LogSplitFilter(filter)) {
        if (token[0] != '~')
            settings.only.push_back(token);
        else if (token.size() > 1)
            settings.except.push_back(token.substr(1));
    }
}

// A developer's own folder takes the log, with a new file for each start.
void LogUseDebugFolder(LogSettings& settings)
{
    const std::string folder = OsCfgEnvText("ZOR_DEBUGDIR");
    if (folder.empty() || settings.path.empty())
        return;
    // The calls below may log themselves, and those lines would come in the middle of a set-up.
    const LogQuiet quiet;
    OsTimeRecord now{};
    char time[32] = "";
    COsTime::GetLocalTime(&now);
    COsTime::GetStringTime(&now, time, sizeof time);
    COsFile::Create(folder.c_str());
    // The ending matters: LogTarget takes only paths in ".log" as writable.
    settings.path = folder + "/" + time + ".log";
}

}  // namespace

// Sets the thread's value directly, because SetHopeless changes nothing while the process is off
// or not set up. Keeping the earlier value lets these objects nest.
LogQuiet::LogQuiet() : m_before(std::exchange(t_lHopeless, 1)) {}

LogQuiet::~LogQuiet()
{
    t_lHopeless = m_before;
}

// ---- construction and set-up ----

LogTarget::LogTarget(LogSettings settings, LogHeader state)
    : LogSettings(std::move(settings)), writable(path.ends_with(".log")), header(state)
{
    // "/var/a.log" gives "/var", "/a.log" gives "/" and "a.log" gives ".". WriteLine looks for
    // this folder before it opens the file.
    const size_t slash = path.rfind('/');
    folder = slash == std::string::npos ? "." : path.substr(0, std::max<size_t>(slash, 1));
}

COsLogImpl::COsLogImpl(std::atomic<int>& mask, const char* logpath, const char* filter)
    : m_assert(LogEnvironmentNumber("ZOR_ASSERT", 3)), m_state(&m_ownState), m_mask(mask)
{
    // Text that is no number reads as 0 and so ends at the lower bound of 8192.
    m_bufferSize = std::clamp(strtol(COsCfg::SysConstGetValue("LogMaxFinal", "8192"), nullptr, 10), 8192L, 65536L);
    // ZOR_NOLOGGING=1 at first silences only this thread; the next call finds that and turns it
    // into kLogOff for the whole process. With 0 or no variable the process waits as kLogNotSetUp.
    COsLog::SetHopeless(LogEnvironmentNumber("ZOR_NOLOGGING", 0));
    COsLog::SetHopeless(COsLog::GetHopeless() != 0 ? kLogOff : kLogNotSetUp);

    LogSettings settings;
    // Must come before TakeFlags, which stores the reduced mask in the same atomic that the
    // parameter refers to. The header shows the full one.
    settings.mask = mask;
    TakeFlags(mask);
    settings.path = logpath ? logpath : "";
    if (LogExpandVariable(settings.path)) {
        // Several programs may be given the same variable: each one's log carries the name of its file.
        char module[512] = "";
        COsCfg::GetPath(module, sizeof module, OS_PATH_READABLE_FILE_MODULEPATH);
        std::string name = module;
        for (int i = 0; i < 2; ++i)
            if (const size_t slash = name.rfind('/'); slash >= 1 && slash <= 7)
                name.resize(slash);
        name.erase(0, name.rfind('/') + 1);
        std::replace(settings.path.begin(), settings.path.end(), '\\', '/');
        // "/tmp/zor.log" is cut to "/tmp/zor", and for a name of "scan" ends as
        // "/tmp/zor_scan.log". Without a dot nothing is cut.
        settings.path.resize(std::min(settings.path.rfind('.'), settings.path.size()));
        settings.path += "_" + name + ".log";
    }
    m_filter = settings.filter = filter ? filter : "";
    Publish(std::move(settings), kLogHeaderPending);
}

COsLogImpl::~COsLogImpl()
{
    g_poslog = nullptr;  // nobody logs into a log that goes
    m_collector.reset();
    for (LogSlot& slot : m_slots)
        free(slot.buffer);
}

// Moves the bits that have a flag of their own out of the mask.
void COsLogImpl::TakeFlags(int mask)
{
    // Flags are only ever switched on here, so a later Setup whose mask lacks a bit doesn't clear
    // its flag.
    const auto take = [&mask](int bit, std::atomic<bool>& flag) {
        if (mask & bit)
            flag = true;
        mask &= ~bit;
    };
    take(kLogMaskDump, m_dump);
    take(kLogMaskMdns, m_mdns);
    take(kLogMaskNetXfer, m_netXfer);
    take(kLogMaskFind, m_find);
    if (mask & kLogMaskProgress)
        m_progress = true;  // and stays in the mask
    m_mask = mask;
}

// Adds a target and makes it the current one. Older ones stay in m_targets because other threads
// may still hold references to them; taking them out would leave those dangling.
const LogTarget& COsLogImpl::Publish(LogSettings settings, LogHeader header)
{
    const std::lock_guard whole(m_publish);
    m_targets.push_back(std::make_unique<const LogTarget>(std::move(settings), header));
    m_target.store(m_targets.back().get(), std::memory_order_release);
    return *m_targets.back();
}

// Starts a collector at most once. A failed start drops the object again, so the next Setup makes
// a new attempt.
void COsLogImpl::StartCollector(const std::string& path)
{
    if (m_collector || path.empty())
        return;
    const char* const wanted = COsCfg::SysConstGetValue("LogCollector", "disabled");
    const bool spawned = strcasecmp(wanted, "enabled") == 0;
    // Any user can pose as the central one, so only an administrator decides that it is looked for.
    if (!spawned && strcasecmp(wanted, "central") != 0)
        return;
    m_collector =
        std::make_unique<COsLogCollector>(spawned ? LOGCOLLECTORMODE_CLIENT : LOGCOLLECTORMODE_CENTRALCLIENT, path.c_str());
    if (m_collector->Start(path.c_str(), true) != OS_STS_SUCCESS)
        m_collector.reset();
}

void COsLogImpl::Setup(const char* logpath, int mask, const char* filter, unsigned char* state)
{
    const std::lock_guard whole(m_setup);
    // Stays valid after the Publish below, since that only adds targets.
    const LogTarget& former = Target();
    if ((!logpath || !*logpath) && former.path.empty()) {
        COsLog::SetHopeless(kLogOff);
        return;
    }
    // The choice of the new header state depends on a settled one, so a thread that is writing the
    // header finishes first.
    while (former.header == kLogHeaderBeingWritten)
        sched_yield();

    // Copies only the settings part of the target. Account and facts thus carry over when no new
    // header is due.
    LogSettings settings = former;
    LogHeader header = kLogHeaderWritten;
    if (logpath) {
        // Compares the path as it was given, before expansion. One that begins with a variable
        // therefore counts as new and gets a header again.
        if (former.header == kLogHeaderPending || former.path != logpath)
            header = kLogHeaderPending;
        settings.path = logpath;
        LogExpandVariable(settings.path);
    }

    // The header shows only a filter given with this call. Without one m_filter still holds the
    // earlier filter, and that goes on choosing the units.
    settings.filter.clear();
    if (filter) {
        for (const std::string& token : LogSplitFilter(filter))
            settings.filter += (settings.filter.empty() ? "" : " ") + token;
        std::transform(settings.filter.begin(), settings.filter.end(), settings.filter.begin(), tolower);
        m_filter = settings.filter;
    }
    // The constructor stores its filter as given. LogUnitName makes unit names lower case, so a
    // capital letter here would never match.
    std::transform(m_filter.begin(), m_filter.end(), m_filter.begin(), tolower);
    LogSetFilter(settings, m_filter);

    settings.mask = mask;
    TakeFlags(mask & ~kLogMaskPreserve);
    if (mask & kLogMaskPreserve)
        m_preserve = true;

    // Comes before the debug folder is applied, so the collector gets the configured path.
    StartCollector(settings.path);
    LogUseDebugFolder(settings);
    if (state)
        m_state = state;
    if (header == kLogHeaderPending) {
        // Gathering asks the configuration, files and accounts; whatever these log must not land
        // in the former target.
        const LogQuiet quiet;
        LogGatherFacts(settings);
    }
    // Published before logging is switched on, so that the first line let through finds the new
    // target.
    Publish(std::move(settings), header);
    COsLog::SetHopeless(kLogOn);
}

// ---- the public face ----

COsLog::COsLog(const char* a_szUniqueName, const char* a_szLogPath, int a_iMask, const char* a_szFilter)
    : m_iDebugLevel(a_iMask), m_poslogimpl(nullptr)
{
    try {
        // The implementation works on this object's own mask, so SetDebugLevel takes effect there
        // at once.
        m_poslogimpl = new COsLogImpl(m_iDebugLevel, a_szLogPath, a_szFilter);
    } catch (const std::exception&) {
        // A mask of 0 tells callers that no detail lines are wanted, and the null pointer makes
        // the methods below do nothing.
        m_iDebugLevel = 0;
    }
}

COsLog::~COsLog()
{
    if (GetDebugLevel())
        Message(OS_UNIT, __LINE__, OS_LOG_DEBUG, "mem>>> addr:%p delete-object", static_cast<void*>(m_poslogimpl));
    delete m_poslogimpl;
}

EOSSTS COsLog::Setup(const char* a_szLogPath, int a_iMask, const char* a_szFilter, unsigned char* a_pucDsState)
{
    if (!m_poslogimpl)
        return OS_STS_SUCCESS;
    m_poslogimpl->Setup(a_szLogPath, a_iMask, a_szFilter, a_pucDsState);
    if (GetDebugLevel())
        Message(OS_UNIT, __LINE__, OS_LOG_PROGRESS, "### OsServicesStart...");
    return OS_STS_SUCCESS;
}

void COsLog::Message(const char* a_szFile, int a_iLine, EOSLOGFLAG a_eoslogflag, const char* a_szFormat, ...)
{
    if (!m_poslogimpl)
        return;
    va_list args;
    va_start(args, a_szFormat);
    m_poslogimpl->Message(a_szFile, a_iLine, a_eoslogflag, a_szFormat, args);
    va_end(args);
}

void COsLog::Flush()
{
    if (m_poslogimpl)
        m_poslogimpl->Flush();
}

void COsLog::GetFilename(char* a_szFilename, size_t a_sizetFilename)
{
    if (m_poslogimpl)
        COsFile::PathSet(a_szFilename, a_sizetFilename, m_poslogimpl->Target().path.c_str());
}

EOSSTS COsLog::GetLogFile(char* a_szFilename, size_t a_sizetFilename)
{
    if (!m_poslogimpl)
        return OS_STS_FAIL;
    const std::string& path = m_poslogimpl->Target().path;
    // The terminating zero needs room too: a path of 10 characters fits into 11 bytes, not into
    // 10. Nothing is copied in part.
    if (!a_szFilename || path.size() + 1 > a_sizetFilename)
        return OS_STS_BADARG;
    memcpy(a_szFilename, path.c_str(), path.size() + 1);
    return OS_STS_SUCCESS;
}

bool COsLog::GetDebugFind()
{
    return m_poslogimpl && m_poslogimpl->m_find;
}

bool COsLog::GetIsDump()
{
    return m_poslogimpl && m_poslogimpl->m_dump;
}

bool COsLog::GetIsMdns()
{
    return m_poslogimpl && m_poslogimpl->m_mdns;
}

bool COsLog::GetIsNetXfer()
{
    return m_poslogimpl && m_poslogimpl->m_netXfer;
}

bool COsLog::GetIsPreserve()
{
    return m_poslogimpl && m_poslogimpl->m_preserve;
}

bool COsLog::IsFlushing()
{
    return m_poslogimpl && m_poslogimpl->m_flushing;
}

void COsLog::SetNetXfer(bool a_blNetXfer)
{
    if (m_poslogimpl)
        m_poslogimpl->m_netXfer = a_blNetXfer;
}

void COsLog::SetConsole(bool a_blConsole)
{
    if (m_poslogimpl)
        m_poslogimpl->m_console = a_blConsole;
}

int COsLog::GetDsState()
{
    // The byte may be the one handed to Setup and then belongs to the caller, who must keep it
    // alive as long as the log. It is a plain byte, hence the atomic builtins.
    return m_poslogimpl ? __atomic_load_n(m_poslogimpl->m_state.load(), __ATOMIC_RELAXED) : 0;
}

void COsLog::SetDsState(int a_iDsState)
{
    if (m_poslogimpl)
        __atomic_store_n(m_poslogimpl->m_state.load(), static_cast<unsigned char>(a_iDsState), __ATOMIC_RELAXED);
}

bool COsLog::GetIsTWAIN()
{
    return m_poslogimpl && GetDsState() != 9;
}

void COsLog::EnableAssert(int a_iEnableAssert)
{
    // Any value but 0 makes Message flush after a serious line, and bit 2 also sends that line's
    // format to standard error.
    if (m_poslogimpl)
        m_poslogimpl->m_assert = a_iEnableAssert;
}

void COsLog::Assert(int a_iCondition)
{
    if (!a_iCondition && s_iEnableAssert == -1)
        s_iEnableAssert = LogEnvironmentNumber("ZOR_ASSERT", 3);
}

int COsLog::GetHopeless()
{
    const int process = s_lHopeless.load(std::memory_order_relaxed);
    return process ? process : t_lHopeless;
}

int COsLog::SetHopeless(int a_iHopeless)
{
    const int before = GetHopeless();
    if (before == kLogOff)
        return before;
    // Until the first Setup only kLogOn has an effect. A thread can't silence itself in this
    // state, and asking for kLogOff leaves it as it is.
    if (before == kLogNotSetUp) {
        if (a_iHopeless == kLogOn)
            s_lHopeless = 0;
        return before;
    }
    // These two values go to the whole process. Any other touches only this thread: 1 silences it,
    // kLogOn or 0 lets it log again.
    if (a_iHopeless == kLogOff || a_iHopeless == kLogNotSetUp)
        s_lHopeless = a_iHopeless;
    else
        t_lHopeless = a_iHopeless == kLogOn ? 0 : a_iHopeless;
    return before;
}

void COsLog::CleanMessageSlots(bool a_blLock)
{
    if (m_poslogimpl)
        m_poslogimpl->CleanMessageSlots(a_blLock);
}

int COsLog::DisplayLength()
{
    return static_cast<int>(strtol(OsCfgSetting(OS_CFGTAG_DEBUGDISPLAYLENGTH), nullptr, 0));
}

int COsLog::GetStackUsage()
{
    return 0;
}

void COsLog::LogMemoryUsage() {}
