#define OS_UNIT "os_cosusb"

// Whether a scanner on the network answers, what it is called, and which model it is.

#include <arpa/inet.h>
#include <netdb.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_models.h"
#include "os/core/text/os_cosstring.h"
#include "os/net/os_cosdnsresolver.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr int kReachLockPortOut = 5000;
constexpr int kReachTimeoutMs = 1000;
constexpr int kReachAttempts = 4;
constexpr int kReachPingLockMs = 500;
constexpr int kReachPingLockTries = 4;  // between them the ping can be called off
constexpr int kReachDiscoverLockMs = 3000;
constexpr size_t kReachAddressSize = 256;
constexpr int kReachSilentSeconds = 60;

void ReachLogNotFound(const char* host, const char* port, const char* address)
{
    static std::atomic<time_t> s_last = 0;
    const time_t now = COsTime::GetTimeStamp();
    time_t last = s_last;
    if (now - last < OsCfgNumber(OS_CFGTAG_FORCESTATICIPLOGTHROTTLE) || !s_last.compare_exchange_strong(last, now))
        return;
    const std::string shown = COsString::StrRedactIpDns(host);
    OsLogAt(OS_LOG_DEBUG, "usbpnp>>> COsUsb::Ping: Scanner not found...<%s> <%s> <%s>", shown.c_str(), port,
            COsString::StrRedactIpDns(address));
}

struct ReachPing {
    const char* host;
    int port;
    int tries;
    int timeout;
    EOSSOCKETTLS tls;
    const char* model;
    bool lognotfound;
    EOSSOCKETTLS* spoken;
    const char* lastaddress = "";  // counts as long as the host's name can't be looked up
    OsUsbPingRunner run = [](COsSocket&, const std::function<EOSSTS()>& attempt) { return attempt(); };

    std::string Port() const { return std::to_string(port ? port : kReachLockPortOut); }
    bool Echoes() const { return strcmp(model, kOsCfgModelWithoutEcho) != 0; }

    // Pings of one address take turns as long as the file is open; one that doesn't get its turn goes on all the same.
    void TakeTurn(COsFile& file, std::string address) const
    {
        const std::string data = OsUsbModelPath(OS_PATH_WRITEABLE_FOLDER_XMODELDIRX_DATA, model);
        if (data.empty())
            return;
        const std::string folder = data.substr(0, data.rfind('/')) + "/common";
        COsFile::Create(folder.c_str());
        std::ranges::replace(address, '.', '0');
        char name[32];
        snprintf(name, sizeof(name), "/ping_%lx.lock", strtoul(address.c_str(), nullptr, 10));
        if (file.Open((folder + name).c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE))
            return;
        COsSocket unused;
        const auto lock = [&file] { return file.Lock(0, 1, kReachPingLockMs, "ping"); };
        for (int tried = 0; tried < kReachPingLockTries && run(unused, lock) == OS_STS_BUSY;)
            ++tried;
    }

    // OS_STS_BUSY asks for another attempt.
    EOSSTS Attempt(COsSocket& socket, const char* address, bool& connected) const
    {
        EOSSTS status = OS_STS_FAIL;
        for (int tried = 0; tried < tries && status != OS_STS_SUCCESS; ++tried)
            status = socket.Connect(address, Port().c_str(), "COsUsb::Ping:Lockportout", 0, /*a_blReserved=*/true, timeout,
                                    /*a_blLogErrors=*/false, /*a_blUnused=*/false, tls);
        connected = status == OS_STS_SUCCESS;
        if (!connected || !Echoes())
            return status;
        if (spoken)
            *spoken = socket.IsSecure() ? OS_SOCKETTLS_ON : OS_SOCKETTLS_OFF;
        const unsigned wait = OsUsbWantsEcho() ? OsCfgNumber(OS_CFGTAG_FORCENETTIMEOUTLOCKOUTCONNECTECHO) : 0;
        return wait ? OsUsbEcho(socket, "ping", "lockout", wait, /*ping=*/true) : status;
    }

    bool Connects(const char* address) const
    {
        bool connected = false;
        for (int attempt = 1;; ++attempt) {
            COsSocket socket;
            if (run(socket, [&] { return Attempt(socket, address, connected); }) != OS_STS_BUSY || attempt == kReachAttempts)
                return connected;
            OsLogDebug("usbpnp>>> ping retry %d", attempt);
        }
    }

    bool Answers(char* found, size_t size) const
    {
        if (found && size)
            *found = '\0';
        if (tries == 0 || timeout == 0)
            return true;
        if (spoken)
            *spoken = OS_SOCKETTLS_UNDEFINED;
        if (!model || !*model) {
            OsLogError("a_szFolder is null or empty...");
            return false;
        }
        char address[kReachAddressSize] = "";
        if (!host || COsUsb::DnsLookup(host, address, sizeof(address)) != OS_STS_SUCCESS) {
            OsLogDebug("QueryA failed...<%s>", COsString::StrRedactIpDns(host ? host : ""));
            if (!COsDnsResolver::IsDottedAddress(lastaddress))
                return false;
            COsString::SStrCpy(address, sizeof address, lastaddress);
        }
        // Those who only ask how a scanner speaks all share one turn.
        COsFile turn;
        TakeTurn(turn, found || !spoken ? address : "");

        const bool connected = Connects(address);
        if (!connected && Echoes() && lognotfound)
            ReachLogNotFound(host, Port().c_str(), address);
        if (connected && found && size)
            COsString::SStrCpy(found, size, address);
        return connected;
    }
};

// The static addresses of all installed models.
std::vector<OsUsbFind> ReachStaticModels()
{
    COsDeviceList list;
    if (list.Load(/*all=*/true, nullptr) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Load failed...");
        return {};
    }
    std::vector<OsUsbFind> models = list.Entries();
    std::erase_if(models, [](const OsUsbFind& model) { return model.eosusbwire != OS_USBWIRE_STATICIP; });
    if (models.empty())
        OsLogError("upbpnp>>> DiscoverStaticipModel: no staticip's found...");
    return models;
}

// The name server's name for an address; empty without one. A silent server holds the caller for ten seconds: for a while it
// isn't asked again.
std::string ReachNameOf(const char* ipv4)
{
    static std::atomic<time_t> s_silent = 0;  // since then
    char name[NI_MAXHOST] = "";
    sockaddr_in address = {};
    address.sin_family = AF_INET;
    const bool asks =
        std::abs(COsTime::GetTimeStamp() - s_silent) >= kReachSilentSeconds;  // the clock may have been set back
    if (!asks || inet_pton(AF_INET, ipv4, &address.sin_addr) != 1)
        return "";
    const int failure =
        getnameinfo(reinterpret_cast<sockaddr*>(&address), sizeof(address), name, sizeof(name), nullptr, 0, NI_NAMEREQD);
    if (failure == EAI_AGAIN)
        s_silent = COsTime::GetTimeStamp();
    return failure ? "" : name;
}

template <size_t Size>
void ReachSetPort(char (&field)[Size], const char* given)
{
    if (const int port = given ? atoi(given) : 0)
        OsUsbSetText(field, std::to_string(port).c_str());
}

}  // namespace

bool COsUsb::Ping(const char* a_szHost, int a_iLockPortOut, int, int a_iTries, int a_iTimeout, EOSSOCKETTLS* a_peossockettls,
                  char* a_szAddr, size_t a_sizetAddr, bool a_blLogNotFound, EOSSOCKETTLS a_eossockettls,
                  const char* a_szModelDirectory)
{
    const ReachPing ping = {.host = a_szHost,
                            .port = a_iLockPortOut,
                            .tries = a_iTries,
                            .timeout = a_iTimeout,
                            .tls = a_eossockettls,
                            .model = a_szModelDirectory,
                            .lognotfound = a_blLogNotFound,
                            .spoken = a_peossockettls};
    return ping.Answers(a_szAddr, a_sizetAddr);
}

bool OsUsbPingStatic(const OsUsbFind& scanner, int tries, int timeout, char* address, size_t size,
                     const OsUsbPingRunner& run)
{
    const ReachPing ping = {.host = scanner.szIpDns,
                            .port = atoi(scanner.szLockPortOut),
                            .tries = tries,
                            .timeout = timeout,
                            .tls = scanner.eossockettls,
                            .model = scanner.szFolder,
                            .lognotfound = false,  // the caller asks again and again
                            .spoken = nullptr,
                            .lastaddress = scanner.szIpv4,
                            .run = run};
    return ping.Answers(address, size);
}

bool OsUsbPing(const char* host, int tries, EOSSOCKETTLS tls, const char* modeldirectory, EOSSOCKETTLS* spoken,
               const OsUsbPingRunner& run, const char* lastaddress)
{
    ReachPing ping = {.host = host,
                      .port = kReachLockPortOut,
                      .tries = tries,
                      .timeout = kReachTimeoutMs,
                      .tls = tls,
                      .model = modeldirectory,
                      .lognotfound = false,
                      .spoken = spoken,
                      .lastaddress = lastaddress};
    if (run)
        ping.run = run;
    return ping.Answers(nullptr, 0);
}

EOSSTS COsUsb::DnsLookup(const char* a_szHost, char* a_szAddr, size_t a_sizetAddr)
{
    return COsDnsResolver::DnsLookup(a_szHost, a_szAddr, a_sizetAddr);
}

// A name counts only when the scanner answers under it.
EOSSTS COsUsb::GetDnsName(const char* a_szHost, EOSUSBWIRE, const char* a_szIpv4, char* a_szName, size_t a_sizetName,
                          EOSSOCKETTLS a_eossockettls)
{
    if (!a_szHost || !a_szIpv4 || !a_szName || !a_sizetName) {
        OsLogError("null argument...");
        return OS_STS_FAIL;
    }
    *a_szName = '\0';
    const std::string name = ReachNameOf(a_szIpv4);
    EOSSOCKETTLS spoken;
    const bool known =
        !name.empty() && OsUsbPing(name.c_str(), 1, a_eossockettls, OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL), &spoken);
    return known && COsString::SStrCpy(a_szName, a_sizetName, name.c_str()) ? OS_STS_SUCCESS : OS_STS_FAIL;
}

void COsUsb::DiscoverStaticipModel(const char* a_szHost, const char* a_szLockPortOut, const char* a_szLockPortIn,
                                   const char* a_szEventPortIn, char* a_szDevice, size_t a_sizetDevice)
{
    OS_USB_FORWARD("");
    if (!a_szHost || !a_szDevice || !a_sizetDevice)
        return;
    *a_szDevice = '\0';
    OS_USB_OPERATION();
    std::vector<OsUsbFind> models = ReachStaticModels();
    if (models.empty())
        return;
    for (OsUsbFind& model : models) {
        if (!*model.szIpDns)
            OsUsbSetText(model.szIpDns, a_szHost);
        ReachSetPort(model.szLockPortOut, a_szLockPortOut);
        ReachSetPort(model.szLockPortIn, a_szLockPortIn);
        ReachSetPort(model.szEventPortIn, a_szEventPortIn);
    }

    OsUsbInfo scanner{};
    scanner.eosusbwire = OS_USBWIRE_STATICIP;
    DnsLookup(a_szHost, scanner.szAddress, sizeof(scanner.szAddress));
    const std::string shown = COsString::StrRedactIpDns(a_szHost);
    OsLogDebug("upbpnp>>> DiscoverStaticipModel: <%s> --> <%s>", shown.c_str(),
               COsString::StrRedactIpDns(scanner.szAddress));
    if (!*scanner.szAddress) {
        OsLogError("usbpnp>>> DiscoverStaticipModel: couldn't find anything for...<%s>", shown.c_str());
        return;
    }
    const OsUsbIds ids = m_posusbimpl->AskForIds(scanner, models.front());
    if (!ids.u16Vid && !ids.u16Pid) {
        OsLogError("usbpnp>>> DiscoverStaticipModel: no device found...");
        return;
    }
    const auto model = std::ranges::find_if(
        models, [&](const OsUsbFind& entry) { return entry.lVid == ids.u16Vid && entry.lPid == ids.u16Pid; });
    if (model != models.end())
        COsDeviceList::CreateDeviceList(nullptr, /*pnplist=*/false, &*model, a_szDevice, a_sizetDevice);
}

// A scanner tells its ids in the reply to a lock, also in one that refuses it. The transport is of no other use afterwards.
OsUsbIds COsUsbImpl::AskForIds(const OsUsbInfo& scanner, const OsUsbFind& ports)
{
    OsUsbPod& pod = *m_pod;
    AdoptEntry(scanner);
    pod.m_oOsUsbOpen = {};
    for (const EOSUSBPIPE pipe : {OS_USBPIPE_LOCKIN, OS_USBPIPE_LOCKOUT})
        pod.m_oOsUsbOpen.aosusbopenpipe[pipe].eosusbpipe = pipe;
    pod.m_lIsOpen = 1;
    pod.m_blHasInquiry = false;
    pod.m_aiPort[OS_USBPIPE_LOCKOUT] = atoi(ports.szLockPortOut);
    pod.m_aiPort[OS_USBPIPE_LOCKIN] = atoi(ports.szLockPortIn);
    pod.m_aiPort[OS_USBPIPE_INTERRUPT] = atoi(ports.szEventPortIn);

    OsUsbIds ids;
    DeviceLock(kReachDiscoverLockMs, "DiscoverStaticipModel", /*reconnect=*/true, &ids);
    DeviceUnlock(/*force=*/true);
    m_posusbinfo = nullptr;
    return ids;
}
