// One static buffer holds the document: OsServicesSetArguments takes over a finished one or builds
// it from the configuration and the log collector's numbers. On the way out ArgumentsVariables
// encodes it as Base64 under several names, which ServicesArgumentsSetAndLock puts into this
// process's environment and OsCfgArgumentsForChild returns as a list. On the way in
// ServicesArgumentsGet searches such variables and remembers which one answered. Exports and
// rebuilds share one lock, so a ServicesArgumentsSetAndLock with true must be followed by one with
// false before the next can go on.
#define OS_UNIT "os_coscfg"
// The services arguments: one small document in which a process hands its folders, log level and name to its threads and
// children. It travels in environment variables whose names begin with ZOR_OSSERVICESARGUMENTS.

#include <atomic>
#include <cstring>
#include <mutex>
#include <new>
#include <string>
#include <vector>

#include <strings.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/xml/os_cosxml.h"

// An empty string means that no document is held: exports then yield no variables and the log
// collector's numbers are not written.
char s_szOsServicesArguments[4096];

#define ARGUMENTS_VARIABLE "ZOR_OSSERVICESARGUMENTS"

namespace {

// The variable that the held document was read from.
char s_szOsServicesArgumentsName[64] = ARGUMENTS_VARIABLE "B64";

// Zero in a field means not yet known, which is what lets OsCfgTakeLogCollector fill it from a
// document.
struct ArgumentsLogCollector {
    int iPort;
    int64_t i64PidApp;
    int64_t i64PidLogCollector;
};
ArgumentsLogCollector s_argumentslogcollector;

// Held from an export until the library that reads it is loaded, which takes long: waiters sleep. Not a mutex,
// because releasing it without holding it is harmless here.
class ArgumentsLock {
public:
    // exchange returns the former value, so false means that the caller has just taken the lock.
    // The loop is needed because another thread may take it between the wake-up and the next try.
    void lock()
    {
        while (m_held.exchange(true, std::memory_order_acquire))
            m_held.wait(true, std::memory_order_relaxed);
    }
    void unlock()
    {
        // The flag must fall before the notification, or a woken waiter would still see true and
        // go back to sleep. The release pairs with the acquire in lock, so the next holder sees
        // the finished document.
        m_held.store(false, std::memory_order_release);
        m_held.notify_one();
    }

private:
    std::atomic<bool> m_held{false};
};
ArgumentsLock s_argumentslock;

// The name under which one thread's arguments are found.
std::string ArgumentsKeyed(const char* form)
{
    // Form B64 in process 0x1a2b and thread 0x7f gives ZOR_OSSERVICESARGUMENTSB64_1a2b_7f. Both
    // ids are the caller's, so another thread or a child builds a different name and has to rely
    // on the shared variable.
    char name[128];
    COsString::SStrPrintf(name, sizeof(name), ARGUMENTS_VARIABLE "%s_%llx_%llx", form,
                          static_cast<unsigned long long>(COsThread::GetProcessId()),
                          static_cast<unsigned long long>(COsThread::GetThreadId()));
    return name;
}

bool ArgumentsAreWhole(const std::string& document)
{
    return document.find("<arguments>") != std::string::npos && document.find("</arguments>") != std::string::npos;
}

void ArgumentsReplace(const char* element, const std::string& content)
{
    const std::string name = element;
    COsXml::ReplaceContent(s_szOsServicesArguments, sizeof(s_szOsServicesArguments), ("<" + name + ">").c_str(),
                           ("</" + name + ">").c_str(), content.c_str());
}

// Takes a document that is already complete.
void ArgumentsTake(const char* document, const char* logpath, const char* logmodel, const char* loglevel)
{
    COsString::SStrCpy(s_szOsServicesArguments, sizeof(s_szOsServicesArguments), document);
    if (!s_szOsServicesArguments[0])
        return;
    const std::string file = OsCfgUnwrap(OsCfgElement(document, "logfile"));
    const std::string model = OsCfgUnwrap(OsCfgElement(document, "logmodel"));
    const std::string level = OsCfgUnwrap(OsCfgElement(document, "loglevel"));
    if (OsCfgValues* const values = OsCfgCurrentValues()) {
        // The arguments serve as switches here: non-null asks for the value from the document, and
        // the argument's own text is not used.
        if (logpath && !file.empty())
            COsString::SStrCpy(values->m_szLogDirectory, sizeof(values->m_szLogDirectory), file.c_str());
        if (logmodel && !model.empty())
            COsString::SStrCpy(values->m_szModelDirectory, sizeof(values->m_szModelDirectory), model.c_str());
    }
    // Without a level in the document atoi sees an empty text and the level becomes 0.
    if (g_poslog && loglevel)
        g_poslog->SetDebugLevel(atoi(level.c_str()));
}

}  // namespace

std::string OsCfgUnwrap(std::string text)
{
    // The text _T("/tmp") has 10 characters; 4 are skipped in front and 2 dropped behind, which
    // leaves /tmp. The minimum of 6 keeps the length from going below zero.
    if (text.starts_with("_T(\"") && text.size() >= 6)
        text = text.substr(4, text.size() - 6);
    if (text == "0" || strcasecmp(text.c_str(), "NULL") == 0)
        text.clear();
    return text;
}

void OsServicesSetArguments(const char* logpath, const char* logmodel, const char* loglevel, const char* document,
                            const char* rootpath, const char* legacyrootpath, const char* application,
                            bool frominterfaceopen, bool forcesetaccess)
{
    if (g_szOsXml && strstr(g_szOsXml, "<inherit>false</inherit>"))
        return;
    // Null, not emptiness, decides: an empty document also comes here and clears the held one.
    if (document) {
        ArgumentsTake(document, logpath, logmodel, loglevel);
        return;
    }

    auto given = [](const char* text) { return text && text[0]; };
    OsCfgValues* const values = OsCfgCurrentValues();
    if (values && given(logpath))
        COsString::SStrCpy(values->m_szLogDirectory, sizeof(values->m_szLogDirectory), logpath);
    if (values && given(logmodel))
        COsString::SStrCpy(values->m_szModelDirectory, sizeof(values->m_szModelDirectory), logmodel);
    if (g_poslog && given(loglevel))
        g_poslog->SetDebugLevel(atoi(loglevel));

    // The configuration's value when there is one, else what the caller gave, else the root that was handed down.
    auto value = [&](EOSCFGTAG tag, const char* argument, const char* otherwise) {
        // Once there are values the configuration alone answers, even with an empty text; argument
        // and fallback count only without them.
        if (values)
            return g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, tag);
        return given(argument) ? argument : otherwise;
    };
    // The line is left out when the caller names no model folder. ArgumentsVariables looks for the
    // missing element and can then add the drvlet's own.
    const std::string model =
        given(logmodel) ? "\t<logmodel>" + std::string(value(OS_CFGTAG_MODELDIRECTORY, logmodel, "")) + "</logmodel>\n" : "";
    const int level = g_poslog ? g_poslog->GetDebugLevel() : given(loglevel) ? atoi(loglevel) : 0;

    char text[sizeof(s_szOsServicesArguments)];
    const int length = COsString::SStrPrintf(
        text, sizeof(text),
        "<arguments>\n"
        "\t<rootpath><![CDATA[%s]]></rootpath>\n"
        "\t<legacyrootpath><![CDATA[%s]]></legacyrootpath>\n"
        "\t<userrootpath><![CDATA[%s]]></userrootpath>\n"
        "\t<logpath><![CDATA[%s]]></logpath>\n"
        "%s"
        "\t<loglevel>%d</loglevel>\n"
        "\t<callersuniquename>%s</callersuniquename>\n"
        "\t<overridefoldername>%s</overridefoldername>\n"
        "\t<frominterfaceopen>%s</frominterfaceopen>\n"
        "\t<forcesetaccess>%s</forcesetaccess>\n"
        "\t<app><![CDATA[%s]]></app>\n"
        "\t<drvletidentity>%s</drvletidentity>\n"
        "\t<lcport>%d</lcport>\n"
        "\t<lcpidapp>%lld</lcpidapp>\n"
        "\t<lcpidlc>%lld</lcpidlc>\n"
        "</arguments>",
        value(OS_CFGTAG_ROOTPATH, rootpath, s_szWriteableRootPath),
        value(OS_CFGTAG_ROOTPATHLEGACY, legacyrootpath, s_szWriteableRootPath),
        value(OS_CFGTAG_ROOTPATHUSER, rootpath, s_szWriteableRootPath), value(OS_CFGTAG_LOGDIRECTORY, logpath, ""),
        model.c_str(), level, s_szUniqueName, s_osservicesdrvletinfo.szOverrideFolderName,
        frominterfaceopen ? "true" : "false", forcesetaccess ? "true" : "false",
        given(application) ? application : value(OS_CFGTAG_APPLICATION, nullptr, s_osservicesdrvletinfo.szDrvletApp),
        COsCfg::GetDrvletIdentity(), s_argumentslogcollector.iPort,
        static_cast<long long>(s_argumentslogcollector.i64PidApp),
        static_cast<long long>(s_argumentslogcollector.i64PidLogCollector));
    // The text was built in a local buffer, so the lock covers the copy only. A thread that still
    // holds the lock from ServicesArgumentsSetAndLock would wait here for itself.
    const std::lock_guard lock(s_argumentslock);              // another thread may just be starting a program
    strcpy(s_szOsServicesArguments, length < 0 ? "" : text);  // a cut document would mislead who edits it
}

void OsServicesSetLogCollectorArguments(bool on)
{
    if (!s_szOsServicesArguments[0])
        return;
    // Switching off writes zeros into the document but keeps the stored numbers, so a later call
    // with true brings them back.
    const ArgumentsLogCollector data = on ? s_argumentslogcollector : ArgumentsLogCollector{};
    ArgumentsReplace("lcport", std::to_string(data.iPort));
    ArgumentsReplace("lcpidapp", std::to_string(data.i64PidApp));
    ArgumentsReplace("lcpidlc", std::to_string(data.i64PidLogCollector));
}

void COsCfg::GetLogCollectorSettings(int* port, int64_t* pidapp, int64_t* pidlogcollector)
{
    if (port)
        *port = s_argumentslogcollector.iPort;
    if (pidapp)
        *pidapp = s_argumentslogcollector.i64PidApp;
    if (pidlogcollector)
        *pidlogcollector = s_argumentslogcollector.i64PidLogCollector;
}

void COsCfg::SetLogCollectorSettings(int port, int64_t pidlogcollector)
{
    s_argumentslogcollector = {port, static_cast<int64_t>(COsThread::GetProcessId()), pidlogcollector};
}

void OsCfgTakeLogCollector(const char* document)
{
    auto number = [&](const char* element) { return atoll(OsCfgElement(document, element).c_str()); };
    // A number already known here wins over the document's. An element without a number reads as 0
    // and stays open for a later document.
    if (!s_argumentslogcollector.iPort)
        s_argumentslogcollector.iPort = static_cast<int>(number("lcport"));
    if (!s_argumentslogcollector.i64PidApp)
        s_argumentslogcollector.i64PidApp = number("lcpidapp");
    if (!s_argumentslogcollector.i64PidLogCollector)
        s_argumentslogcollector.i64PidLogCollector = number("lcpidlc");
}

const char* OsCfgArgumentsVariable()
{
    return s_szOsServicesArgumentsName;
}

// What hands the arguments on. Under the arguments lock.
static OsVariables ArgumentsVariables()
{
    const char* const modeldirectory = COsCfg::GetDrvletModeldir();
    // The model folder is put in behind logpath by replacing the closing tag with itself plus the
    // new element. The held document changes, so the next export finds logmodel and adds nothing.
    if (modeldirectory[0] && s_szOsServicesArguments[0] && !strstr(s_szOsServicesArguments, "<logmodel>")) {
        const std::string element = "</logpath>\n\t<logmodel>" + std::string(modeldirectory) + "</logmodel>";
        COsString::SStrReplace(s_szOsServicesArguments, sizeof(s_szOsServicesArguments), "</logpath>", element.c_str(),
                               false);
    }
    OsLogDebug("ZOR_OSSERVICESARGUMENTS set...<%s>", s_szOsServicesArguments);
    OsLogDebug("ZOR_OSSERVICESOVERRIDE set...<%s>", s_osservicesdrvletinfo.szOverrideDocument);
    const size_t length = strlen(s_szOsServicesArguments);
    if (length == 0)
        return {};

    // Base64 turns 3 bytes into 4: the longest document, 4095 bytes, needs 5460 characters and a
    // NUL, well within 8192.
    char encoded[2 * sizeof(s_szOsServicesArguments)];
    int count = 0;
    if (COsMem::ConvertToBase64(encoded, sizeof(encoded), &count, s_szOsServicesArguments, static_cast<int>(length),
                                false) != OS_STS_SUCCESS)
        return {};
    // The keyed name cannot be overwritten by another thread's export, the shared one reaches
    // children, and the last carries the readable text.
    return {{ArgumentsKeyed("B64"), encoded},
            {ARGUMENTS_VARIABLE "B64", encoded},
            {ARGUMENTS_VARIABLE, s_szOsServicesArguments}};
}

OsVariables OsCfgArgumentsForChild()
{
    const std::lock_guard lock(s_argumentslock);
    return ArgumentsVariables();
}

void COsCfg::ServicesArgumentsSetAndLock(bool set)
{
    if (!set) {
        s_argumentslock.unlock();
        return;
    }
    // Taken before the export and still held on return, so the shared variables keep this thread's
    // document until the call with false. That call leaves the variables in place.
    s_argumentslock.lock();
    for (const auto& [name, value] : ArgumentsVariables())
        SetEnv(name.c_str(), value.c_str());
}

void COsCfg::ServicesArgumentsGet(char* document, size_t size, bool purge)
{
    // Without a caller's buffer the result becomes the held document; with one, the held document
    // stays untouched.
    if (!document || size == 0) {
        document = s_szOsServicesArguments;
        size = sizeof(s_szOsServicesArguments);
    }
    memset(document, 0, size);

    if (purge || OsCfgEnvText(ARGUMENTS_VARIABLE "DISABLED").starts_with("1"))
        OsCfgEnvRemove(ARGUMENTS_VARIABLE);

    // The thread's own variable goes first, because the shared one may hold what another thread
    // has exported since.
    const struct {
        std::string strName;
        bool blBase64;
    } sources[] = {{ArgumentsKeyed("B64"), true}, {ARGUMENTS_VARIABLE "B64", true}, {ArgumentsKeyed("UNICODE"), false}};
    for (const auto& source : sources) {
        std::string text = OsCfgEnvText(source.strName.c_str());
        if (text.empty())
            continue;
        if (source.blBase64)
            text = OsCfgFromBase64(text);
        // A failed decoding gives an empty text and is passed over here. So is a text too long for
        // the buffer, rather than cut: 4096 bytes take at most 4095 characters and the NUL.
        if (!ArgumentsAreWhole(text) || text.size() >= size)
            continue;
        memcpy(document, text.c_str(), text.size() + 1);
        COsString::SStrCpy(s_szOsServicesArgumentsName, sizeof(s_szOsServicesArgumentsName), source.strName.c_str());
        return;
    }
    strcpy(s_szOsServicesArgumentsName, ARGUMENTS_VARIABLE "B64");
}

void COsCfg::ServicesArgumentsClear(int flags)
{
    if (flags & OS_CFGARGUMENTSCLEAR_DOCUMENT)
        memset(s_szOsServicesArguments, 0, sizeof(s_szOsServicesArguments));
    if (flags & OS_CFGARGUMENTSCLEAR_THREAD) {
        for (const char* form : {"", "B64", "UNICODE"}) {
            SetEnv(ArgumentsKeyed(form).c_str(), nullptr);
            // Other threads fall back on the shared names, so these go only for the topmost
            // application or on request.
            if (s_blTopMostApplication || (flags & OS_CFGARGUMENTSCLEAR_SHARED))
                SetEnv((std::string(ARGUMENTS_VARIABLE) + form).c_str(), nullptr);
        }
    }
    if (flags & OS_CFGARGUMENTSCLEAR_ALL) {
        OsCfgEnvRemove(ARGUMENTS_VARIABLE);
        for (const char* name : {"ZIRIV_LOGDEBUG", "ZIRIV_LOGPATH", "ZOR_APPPROTOCOL", "ZOR_FIRMWARE", "ZOR_UIRESOURCEFILE",
                                 "ZOR_UISOCKETUNICODE", "UI_TIMEOUT"})
            SetEnv(name, nullptr);
    }
    if (flags & OS_CFGARGUMENTSCLEAR_LOGCOLLECTOR) {
        s_argumentslogcollector = {};
        // Zeroes the numbers in the document as well; does nothing when the document has just been
        // cleared.
        OsServicesSetLogCollectorArguments(false);
    }
}

std::string OsCfgFromBase64(const std::string& text)
{
    // Decoding shrinks the text to about three quarters, so its own length is room enough. A
    // failure gives an empty string.
    std::string decoded(text.size() + 4, '\0');
    int count = 0;
    if (COsMem::ConvertFromBase64(decoded.data(), static_cast<int>(decoded.size()), &count, text.data(),
                                  static_cast<int>(text.size())) != OS_STS_SUCCESS)
        return {};
    decoded.resize(count);
    return decoded.c_str();  // up to the first NUL
}

#undef ARGUMENTS_VARIABLE
