// Turns a scanner's name into a dotted IPv4 address, with the quickest source first: a text that
// is an address already, then the list of discovered devices if the monitor mask has its discovery
// bit, then a query through the resolver library, which is loaded at run time. The query runs on a
// helper thread, so that its caller can give up on it as soon as an OsLookUpsOff appears. Caller,
// helper and OsLookUpsOff meet at one mutex and one condition variable. Without the library,
// LookUp leaves the work to COsSocket.
#define OS_UNIT "os_cosdnsresolver"

#include "os/net/os_cosdnsresolver.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <pthread.h>
#include <resolv.h>
#include <strings.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <mutex>
#include <optional>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_library.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/net/os_cossocket.h"
#include "os/usb/os_usbtext.h"

// The system's header calls some of them outdated; they are still the ones that every version has.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
#pragma GCC diagnostic ignored "-Wignored-attributes"
struct OsResolverLibrary : OsLibrary {
    // Each of these may be null after loading, so the code below tests an entry before it calls
    // it.
    OS_OPTIONAL_ENTRY_POINT(res_query);
    OS_OPTIONAL_ENTRY_POINT(ns_get16);
    OS_OPTIONAL_ENTRY_POINT(ns_get32);
    OS_OPTIONAL_ENTRY_POINT(ns_initparse);
    OS_OPTIONAL_ENTRY_POINT(ns_name_uncompress);
    OS_OPTIONAL_ENTRY_POINT(ns_parserr);
};
#pragma GCC diagnostic pop

namespace {

constexpr int kResolverAnswerBytes = 4096;
constexpr int kResolverListLockMs = 10000;
constexpr std::chrono::seconds kResolverPatience(4);  // a server that says nothing for so long is silent
constexpr std::chrono::seconds kResolverRest(60);     // and isn't asked again for a while

// What the discovery has found for "scanner" or "scanner.local"; empty when it isn't listed.
std::string ResolverListedAddress(const char* name)
{
    constexpr std::string_view kServiceType = "._scanner._tcp";
    const std::string list = OsUsbReadList(OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_NETLIST), kResolverListLockMs);
    // A name without a dot is also compared with ".local" behind it; one with a dot is compared
    // only as it stands.
    const std::string local = strchr(name, '.') ? name : name + std::string(".local");
    for (const std::string_view device : OsUsbElements(list, "device")) {
        if (!OsUsbHasSection(device, OS_USBWIRE_ETHER) && !OsUsbHasSection(device, OS_USBWIRE_WIFI))
            continue;
        std::string listed = OsUsbElement(device, "mdnsname");
        // The service type is cut out of the middle: "office._scanner._tcp.local" becomes
        // "office.local", which then matches both "office" and "office.local".
        if (const size_t type = listed.find(kServiceType); type != listed.npos)
            listed.erase(type, kServiceType.size());
        if (!listed.empty() && (strcasecmp(listed.c_str(), name) == 0 || strcasecmp(listed.c_str(), local.c_str()) == 0))
            return OsUsbElement(device, "ipv4");
    }
    return {};
}

// Guards the count of OsLookUpsOff objects, the time of the last silence and the results that a
// helper thread leaves in its query.
std::mutex s_resolverLock;
OsLasting<std::condition_variable> s_resolverChanged;
int s_resolverOffs = 0;  // see OsLookUpsOff

// The library's query can't be called off. So it runs on a thread of its own, which can be cancelled while it waits.
class ResolverQuery {
public:
    // The function's type allows exceptions, as which a cancel leaves it.
    ResolverQuery(int (*query)(const char*, int, int, unsigned char*, int), const char* name, unsigned char* answer)
        : m_query(query), m_name(name), m_answer(answer)
    {
    }

    // The length of the answer; below 0 without one.
    int Run()
    {
        using Clock = std::chrono::steady_clock;
        // Shared by all queries in the process, so one silent server spares the later look-ups the
        // same wait. It is read and written only under s_resolverLock.
        static std::optional<Clock::time_point> s_silent;  // since then
        // The helper writes into this object and into the caller's buffer, so the calling thread
        // must not be cancelled before it has joined the helper.
        const OsCancelOff whole;
        const Clock::time_point begin = Clock::now();
        std::unique_lock lock(s_resolverLock);
        pthread_t thread;
        // After a silence noted at second 100, a query begun at 130 fails at once and one begun at
        // 160 is sent again. The lock is held while the thread starts, so the helper can't report
        // before the wait below has begun.
        if (s_resolverOffs || (s_silent && begin - *s_silent < kResolverRest) ||
            pthread_create(&thread, nullptr, Ask, this) != 0)
            return -1;
        s_resolverChanged->wait(lock, [this] { return m_answered || s_resolverOffs; });
        // Both conditions are needed: a server that quickly reports a temporary failure isn't
        // silent, and a query that was broken off by OsLookUpsOff has left m_unanswered false.
        if (m_unanswered && Clock::now() - begin >= kResolverPatience)
            s_silent = Clock::now();
        // The helper may be waiting for this lock to store its result; joining it with the lock
        // held would block both for ever.
        lock.unlock();
        // A helper that has finished isn't joined yet, so its id is still valid and the cancel
        // does nothing.
        pthread_cancel(thread);
        pthread_join(thread, nullptr);
        // Still -1 when the cancel came before the result. After the join nobody else writes it,
        // so it needs no lock.
        return m_length;
    }

private:
    static void* Ask(void* query)
    {
        auto& own = *static_cast<ResolverQuery*>(query);
        const int length = own.m_query(own.m_name, ns_c_in, ns_t_a, own.m_answer, kResolverAnswerBytes);
        // h_errno belongs to the thread that made the query, so it has to be read here and not in
        // Run.
        const bool unanswered = length < 0 && h_errno == TRY_AGAIN;
        // From here on a cancel must not come between the result and the notice.
        const OsCancelOff whole;
        const std::lock_guard lock(s_resolverLock);
        own.m_length = length;
        own.m_unanswered = unanswered;
        own.m_answered = true;
        s_resolverChanged->notify_all();
        return nullptr;
    }

    int (*const m_query)(const char*, int, int, unsigned char*, int);
    // Name and answer belong to the caller; they need to last only until Run returns, as it joins
    // the helper first.
    const char* const m_name;
    unsigned char* const m_answer;
    int m_length = -1;
    bool m_answered = false;    // the query has ended
    bool m_unanswered = false;  // without a word from a server
};

EOSSTS ResolverAnswer(const char* found, char* address, size_t size)
{
    return COsString::SStrCpy(address, size, found) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

}  // namespace

COsDnsResolver::COsDnsResolver(bool* opened) : m_library(std::make_unique<OsResolverLibrary>())
{
    const std::string path = OsLibrary::InSystemFolder("libresolv.so");
    // The plain name often comes only with development packages; the one ending in ".2" is what
    // programs load at run time.
    if (!m_library->Open(path) && !m_library->Open(path + ".2"))
        OsLogDebug("usbpnp>>> dlopen(resolv) failed...<%s.2> <%s>", path.c_str(), m_library->Error().c_str());
    if (opened)
        *opened = m_library->IsOpen();
}

// Defined here because the header only declares OsResolverLibrary, and deleting it needs the full
// type.
COsDnsResolver::~COsDnsResolver() = default;

bool COsDnsResolver::IsDottedAddress(const char* text)
{
    in_addr address;
    return inet_pton(AF_INET, text, &address) == 1;
}

EOSSTS COsDnsResolver::QueryA(const char* name, char* address, size_t size)
{
    if (!name || !address || !size) {
        OsLogError("null argument...");
        return OS_STS_FAIL;
    }
    const std::string wanted = name;  // some callers have both in one buffer
    memset(address, 0, size);
    if (IsDottedAddress(wanted.c_str()))
        return ResolverAnswer(wanted.c_str(), address, size);
    if (s_u32ForceMonitorMask & OS_MONITORMASK_DISCOVERY)
        if (const std::string listed = ResolverListedAddress(wanted.c_str()); !listed.empty())
            return ResolverAnswer(listed.c_str(), address, size);
    if (!m_library->res_query)
        return OS_STS_FAIL;

    unsigned char answer[kResolverAnswerBytes];
    // The length is that of the whole reply, also when only its begin was stored.
    const int length = ResolverQuery(m_library->res_query, wanted.c_str(), answer).Run();
    if (length < 0) {
        OsLogDebug("m_pfnresquery failed...<%s> %d", COsString::StrRedactIpDns(wanted.c_str()), length);
        return OS_STS_FAIL;
    }
    ns_msg message;
    // A reply of 5000 bytes has only its first 4096 in the buffer, so the parser must be given
    // 4096.
    const int count =
        NsInitParse(answer, std::min(length, kResolverAnswerBytes), &message) == 0 ? ns_msg_count(message, ns_s_an) : 0;
    ns_rr record;
    // Aliases may stand before the address, so records of other types are passed over. The first A
    // record with four bytes of data wins, and a record that can't be parsed ends the search.
    for (int index = 0; index < count && NsParserr(&message, ns_s_an, index, &record) == 0; ++index)
        if (char found[INET_ADDRSTRLEN]; ns_rr_type(record) == ns_t_a && ns_rr_rdlen(record) == NS_INADDRSZ)
            return ResolverAnswer(inet_ntop(AF_INET, ns_rr_rdata(record), found, sizeof found), address, size);
    OsLogError("We didn't find an A-record...<%s> %d", COsString::StrRedactIpDns(wanted.c_str()), count);
    return OS_STS_FAIL;
}

EOSSTS COsDnsResolver::DnsLookup(const char* name, char* address, size_t size)
{
    if (!name || !*name) {
        if (address)
            memset(address, 0, size);
        OsLogError("bad argument...");
        return OS_STS_FAIL;
    }
    return COsDnsResolver(/*opened=*/nullptr).LookUp(name, address, size);
}

EOSSTS COsDnsResolver::LookUp(const char* name, char* address, size_t size)
{
    return m_library->IsOpen() ? QueryA(name, address, size) : COsSocket::GetIPv4(name, address, size);
}

unsigned COsDnsResolver::NsGet16(const unsigned char* source)
{
    return m_library->ns_get16 ? m_library->ns_get16(source) : 0;
}

unsigned long COsDnsResolver::NsGet32(const unsigned char* source)
{
    return m_library->ns_get32 ? m_library->ns_get32(source) : 0;
}

int COsDnsResolver::NsInitParse(const unsigned char* message, int length, ns_msg* parsed)
{
    return m_library->ns_initparse ? m_library->ns_initparse(message, length, parsed) : -1;
}

int COsDnsResolver::NsNameUncompress(const unsigned char* message, const unsigned char* end, const unsigned char* source,
                                     char* name, size_t size)
{
    return m_library->ns_name_uncompress ? m_library->ns_name_uncompress(message, end, source, name, size) : -1;
}

int COsDnsResolver::NsParserr(ns_msg* parsed, ns_sect section, int index, ns_rr* record)
{
    return m_library->ns_parserr ? m_library->ns_parserr(parsed, section, index, record) : -1;
}

void COsDnsResolver::COsDnsResolverCleanupStatic() {}

OsLookUpsOff::OsLookUpsOff()
{
    const std::lock_guard lock(s_resolverLock);
    // A count and not a flag, so that several objects may overlap; queries start again when the
    // last one is gone.
    ++s_resolverOffs;
    s_resolverChanged->notify_all();
}

OsLookUpsOff::~OsLookUpsOff()
{
    const std::lock_guard lock(s_resolverLock);
    // Needs no notice: a waiting query wants to know only when the count rises.
    --s_resolverOffs;
}
