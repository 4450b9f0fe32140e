// Pairs a scanner model with this computer, or ends a pairing, by rewriting the model's filter
// file and watching for the service's answers in other files. FilterSet() makes one Pairing for
// the length of a statement, and Pair() picks the way from the arguments: remove, take a given
// filter, go by USB or go by network. Unless forced, a new filter comes in steps: an empty one, a
// wait, then the real one and a wait for a new list. What a scanner says of itself is collected in
// m_scanner, from which Settle() makes the final filter. Old answers are removed or remembered
// before a new question is written, and one lock spans it all.
#define OS_UNIT "os_cosmonitor"
// A pairing, in the process of the connection program. It writes the model's filter; the service starts afresh with each
// one, and what it found is read from its files. The two share nothing but these files.

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cstring>
#include <sstream>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_models.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_costime.h"
#include "os/files/os_sharedpath.h"
#include "os/monitor/os_cosmonitorimpl.h"
#include "os/monitor/panel/os_cosusbhttp.h"
#include "os/net/os_coswebapi.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr int kPairLeastDelayMs = 20000;
constexpr int kPairNetworkExtraMs = 10000;  // static addresses are first asked so long after the service's start
constexpr int kPairLookMs = 500;
constexpr int kPairTurnMs = 60000;
constexpr int kPairShortWriteMs = 1000;
constexpr int kPairWriteMs = 5000;
constexpr size_t kPairEmptyList = 50;  // bytes; a list with a scanner is longer
constexpr size_t kPairEmptyInquiry = 10;
// Counts the terminating null, so a filter's text may have 262143 bytes.
constexpr size_t kPairFilterSize = 262144;
constexpr size_t kPairIdSize = 512;
constexpr size_t kPairAddresses = 8;
constexpr size_t kPairAddressSize = 128;
constexpr size_t kPairCodeDigits = 8;

// The panel shows an address as eight hexadecimal digits, which people read as they can. Empty for anything else.
std::string AddressOfCode(const std::string& token)
{
    // An O typed for a zero or an l or i for a one is forgiven: "OA" is read as 0a and gives 10.
    // The whole token must then be hexadecimal, but digits after the eighth are dropped;
    // FindByToken() tells such longer tokens apart by their size.
    std::string code = OsCfgLower(OsCfgTrim(token));
    std::ranges::replace(code, 'o', '0');
    std::ranges::replace_if(code, [](char c) { return c == 'l' || c == 'i'; }, '1');
    if (code.size() < kPairCodeDigits || code.find_first_not_of("0123456789abcdef") != code.npos)
        return "";
    const uint32_t number = COsString::StrToFastHex(code.substr(0, kPairCodeDigits).c_str());
    return OsMonitorFormat("%u.%u.%u.%u", number >> 24, number >> 16 & 0xff, number >> 8 & 0xff, number & 0xff);
}

// Empty when no name server knows it.
std::string AddressOfName(const std::string& token)
{
    char address[kPairAddressSize] = "";
    // A token without a letter, such as a dotted address, is not a name and costs no lookup. The
    // empty result lets FindByToken() use the token itself.
    if (std::ranges::none_of(token, [](unsigned char c) { return isalpha(c); }))
        return address;
    COsSocket::GetIPv4(token.c_str(), address, sizeof address);
    if (!*address)
        OsLogDebug("event>>> COsMonitor::FilterSet: can't resolve a_szPairingId...<%s>",
                   COsString::StrRedactIpDns(token.c_str()));
    return address;
}

// The words of a pairing id, in their order, at most eight. An id of 512 bytes or more counts as
// empty. A word of 128 bytes or more ends the reading, so the words behind it are lost too, while
// those before it are kept. Doubled spaces give empty words, which are skipped.
std::vector<std::string> TokensOf(const std::string& pairingid)
{
    std::vector<std::string> tokens;
    std::istringstream text(pairingid.size() < kPairIdSize ? pairingid : "");
    for (std::string token; tokens.size() < kPairAddresses && getline(text, token, ' ') && token.size() < kPairAddressSize;)
        if (!token.empty())
            tokens.push_back(token);
    return tokens;
}

// Without what changes whenever the scanner is found again.
std::string LastingPartOf(std::string filter)
{
    // Leaves room for the terminating null within kPairFilterSize. The contents are then emptied
    // in place, and returning by c_str() drops what is left behind the shortened text.
    filter.resize(std::min(filter.size(), kPairFilterSize - 1));
    const bool adhoc = OsUsbHas(filter, "<ssidadhoc>true</ssidadhoc>");
    // In an ad hoc network the scanner can't be found again without these values, so there only
    // adapterindex is emptied.
    for (const std::string name : {"adapterindex", "devicefilename", "nicfriendlyname", "nicguid", "ssidname", "ssidnamehex",
                                   "ipv4", "lockportin", "lockportout"})
        if (!adhoc || name == "adapterindex")
            COsXml::ReplaceContent(filter.data(), filter.size() + 1, ("<" + name + ">").c_str(), ("</" + name + ">").c_str(),
                                   "");
    return filter.c_str();
}

// The USB document scanners of a model's configuration; empty when it has no devicelist.
std::string UsbFilterOf(const std::string& configuration)
{
    const std::vector<std::string_view> lists = OsUsbElements(configuration, "devicelist");
    if (lists.empty()) {
        if (OsUsbHas(configuration, "<devicelist>"))
            OsLogError("event>>> COsMonitor::FilterSet: </devicelist> missing...<%s>", configuration.c_str());
        else
            OsLogError("event>>> COsMonitor::FilterSet: <devicelist> missing...<%s>", configuration.c_str());
        return "";
    }
    // The filter is a copy, because the devices are views into the configuration and must stay
    // valid while parts of the copy are erased. A device stays only with both a usb section and
    // the type adf. Of two devices with the same text find() may hit the other one, which does no
    // harm, as both fail the test.
    std::string filter(lists.front());
    for (const std::string_view device : OsUsbElements(lists.front(), "device"))
        if (!OsUsbHas(device, "<usb>") || !OsUsbHas(device, "<devicetype>adf</devicetype>"))
            filter.erase(filter.find(device), device.size());
    // The cleanup works in place and may lengthen the text by its layout, so it gets the full
    // buffer. The return by c_str() cuts off the null bytes of the padding.
    filter.resize(kPairFilterSize);
    FilterPnpListTagCleanup(filter.data(), filter.size(), /*prettify=*/true);
    return filter.c_str();
}

// The service answers the last filter only, and starts afresh for each model's. So pairings take turns, also those of
// several users; one that never ends is not waited for.
class PairingTurn {
public:
    // Waits up to 60 seconds for the lock. A failure to open or to lock is only logged, and the
    // pairing goes on without its turn, so callers can't rely on being alone.
    PairingTurn()
    {
        m_lock.SetLocksOwnedByFile(true);
        const std::string path = OsCfgPath(OS_PATH_WRITEABLE_FOLDER_VELMOND) + "/pairing.lock";
        if (m_lock.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) ||
            m_lock.Lock(0, 1, kPairTurnMs))
            OsLogError("event>>> COsMonitor::FilterSet: can't wait for other pairings...<%s>", path.c_str());
    }

private:
    COsFile m_lock;
};

class Pairing {
public:
    // The members are initialised before this body runs, so the turn has been waited for and the
    // path is known when the file that marks a pairing under way is written. The destructor
    // removes it again.
    Pairing(OsMonitorRecord& record, char** reply) : m_record(record), m_reply(reply) { OsMonitorWrite(m_underway, "", -1); }

    // The members, and with them the turn, are destroyed only after this body. So the files
    // deleted here are still those of this pairing and not of the next one.
    ~Pairing()
    {
        if (!m_statuschecked)
            OsLogDebug("event>>> COsMonitor::FilterSet: skipping .pistatus check...<%s>", m_outcome.c_str());
        for (const std::string& path : {m_underway, m_id, m_outcome})
            Delete(path);
    }

    EOSSTS Unpair()
    {
        OsLogDebug("event>>> COsMonitor::FilterSet: Removing .filter (and related files)...<%s>", m_filter.c_str());
        // A look afterwards wouldn't tell: a running service writes a new filter at once.
        const EOSSTS deleted = COsFile::Delete(m_filter.c_str(), OS_FILETYPE_FILE);
        DeleteModelFiles(std::string(OsCfgFolderOf(m_filter)), m_model);
        // Only the deletion of the filter decides the result; its other codes all become
        // OS_STS_FAIL. The model's remaining files are cleared in either case.
        return deleted == OS_STS_SUCCESS ? deleted : OS_STS_FAIL;
    }

    // The picture and the text by which the panel may show this user.
    void KeepDisplay(const char* image, const char* text)
    {
        // Without a text or an existing picture nothing is kept. This, like the failures below, is
        // only logged: the pairing itself goes on.
        if (!*text || !COsFile::Exists(image)) {
            OsLogError("event>>> COsMonitor::FilterSet: Error getting displaystring or displayimage...<%s> <%s>", text,
                       image);
            return;
        }
        // The files lie beside the filter and carry the user's name, so several users of one model
        // don't overwrite each other's.
        const std::string user =
            std::string(OsCfgFolderOf(m_filter)) + "/" + COsCfg::InfoGetString(OS_CFGINFO_OS_USERNAME, 0, false);
        const std::string imagefile = user + ".displayimage";
        const std::string textfile = user + ".displaystring";
        const bool copied = COsFile::Copy(image, imagefile.c_str()) == OS_STS_SUCCESS;
        if (!copied)
            OsLogError("event>>> COsMonitor::FilterSet: Error copying displayimage...<%s> <%s>", image, imagefile.c_str());
        if (OsMonitorWrite(textfile, text, kPairWriteMs) != OS_STS_SUCCESS || !copied)
            OsLogError("event>>> COsMonitor::FilterSet: Error writing displaystring...<%s> <%s>", text, textfile.c_str());
    }

    // Taken when the caller wants no reply, so m_reply is null here and nothing on this path may
    // call Reply(). The wait is the longer one, as the given filter may be for a network scanner.
    EOSSTS Direct(const std::string& filter) { return Replace(LastingPartOf(filter), m_networkms); }

    EOSSTS OverUsb(bool force)
    {
        OsLogDebug("event>>> COsMonitor::FilterSet: write an empty filter file...");
        // The empty id also clears the outcome of an earlier pairing, which CheckStatus() could
        // otherwise read at the end of ByInquiry().
        WriteId("");
        if (m_configuration.empty()) {
            OsLogError("event>>> COsMonitor::FilterSet: OsMemNew failed...<%s>", m_filter.c_str());
            return OS_STS_FAIL;
        }
        const std::string filter = UsbFilterOf(m_configuration);
        if (filter.empty())
            return OS_STS_FAIL;
        // A model that also has a network section is first asked over USB for its network data, so
        // that the final filter can hold all its wires. Force, or a model for USB only, skips
        // this.
        if (!force && m_model != kOsCfgUsbOnlyModel && (Has("<ether>") || Has("<wifi>") || Has("<staticip>")))
            return ByInquiry(filter);

        // Force writes the filter at once, with no empty one before it and no wait for the list.
        // In both cases the reply is the filter itself, not what the service lists.
        const EOSSTS status = force ? WriteFilter(filter) : Replace(filter, m_usbms);
        return status == OS_STS_SUCCESS ? Reply(filter) : status;
    }

    EOSSTS OverNetwork(const std::string& pairingid)
    {
        OsLogDebug("event>>> COsMonitor::FilterSet: bounce 1 of 2 (net)...");
        Delete(m_inquiry);
        // The former scanners are forgotten before any address is asked, and a failure here ends
        // the pairing before a request is sent.
        if (const EOSSTS status = Bounce(m_networkms))
            return status;

        OsLogDebug("event>>> COsMonitor::FilterSet: a_szPairingId...<%s>", COsString::StrRedactIpDns(pairingid.c_str()));
        // The first token that leads to a scanner of a known model decides, and later ones are not
        // tried. Nobody at an address means going on to the next token, but an answer that can't
        // be read ends the search with OS_STS_FAIL.
        for (const std::string& token : TokensOf(pairingid)) {
            OsPtr<OsUsbFind> entries;
            if (const EOSSTS found = FindByToken(token, entries); found == OS_STS_FAIL)
                return found;
            if (!entries)
                continue;
            // The id is written only once a scanner has been found, and before Settle() writes the
            // filter, so that the outcome CheckStatus() waits for belongs to this match.
            WriteId(pairingid);
            OsLogDebug("event>>> COsMonitor::FilterSet: match found...<%s>", COsString::StrRedactIpDns(token.c_str()));
            return CheckStatus(Settle(entries.get()));
        }
        return OS_STS_FILE_NOTFOUND;
    }

private:
    static void Delete(const std::string& path) { COsFile::Delete(path.c_str(), OS_FILETYPE_FILE); }

    // The condition and the size go to WaitForFile() as they are. The buffer it hands back is
    // owned here from the next line on; text keeps its former value when nothing was read.
    static EOSSTS WaitFor(const std::string& path, const char* condition, size_t size, int ms, std::string* text = nullptr)
    {
        char* read = nullptr;
        const EOSSTS status = COsFile::WaitForFile(path.c_str(), ms, kPairLookMs, &read, nullptr, condition, size);
        const OsPtr<char> owner(read);
        if (text && read)
            *text = read;
        return status;
    }

    static EOSSTS Awaited(EOSSTS status)
    {
        if (status != OS_STS_SUCCESS)
            OsLogError("event>>> COsMonitor::FilterSet: .pnp.list file never got updated...%d", status);
        return status;
    }

    bool Has(const char* section) const { return OsUsbHas(m_configuration, section); }

    // Gives the caller a copy of its own. It writes through m_reply, so it may only be reached
    // when the caller passed a reply pointer.
    EOSSTS Reply(const std::string& list)
    {
        *m_reply = COsString::StrDuplicate(list.c_str(), OS_UNIT, __LINE__);
        return *m_reply ? OS_STS_SUCCESS : OS_STS_LOWMEMORY;
    }

    // For the service's event channel, which answers in the status file.
    void WriteId(const std::string& pairingid)
    {
        // The old outcome goes before the id is written. Left in place it would be taken for the
        // answer to this id, and deleted later it could be the new answer that is lost.
        Delete(m_outcome);
        const EOSSTS written = OsMonitorWrite(m_id, pairingid, kPairWriteMs);
        const char* const shown = COsString::StrRedactIpDns(pairingid.c_str());
        if (written == OS_STS_SUCCESS)
            OsLogDebug("event>>> COsMonitor::FilterSet: pairingid write...<%s> <%s>", m_id.c_str(), shown);
        else
            OsLogError("event>>> COsMonitor::FilterSet: pairingid failed to write file...<%s> <%s>", m_id.c_str(), shown);
    }

    EOSSTS WriteFilter(const std::string& filter, int lockms = kPairWriteMs)
    {
        const EOSSTS written = OsMonitorWrite(m_filter, filter, lockms);
        if (written != OS_STS_SUCCESS)
            OsLogError("event>>> COsMonitor::FilterSet: OsFileWriteFile failed...<%s>", m_filter.c_str());
        return written;
    }

    // Makes the service forget the model's scanners. It puts the USB entries back at once, so an attached scanner is
    // hardly ever seen missing from the list; that write is its answer then, and must come before our next one.
    EOSSTS Bounce(int ms)
    {
        // This text has 25 bytes, below the 50 of kPairEmptyList, so with a USB model our own
        // write can't pass for the service's. Without USB the wait is for the list to become empty
        // or vanish.
        if (const EOSSTS written = WriteFilter("<devicelist></devicelist>", kPairShortWriteMs))
            return written;
        return Awaited(Has("<usb>") ? WaitFor(m_filter, ">", kPairEmptyList, ms)
                                    : WaitFor(m_list, "empty-or-notfound", kPairEmptyList, ms));
    }

    // A scanner on USB is in the list all along, and a start of the service that is under way still fills that by the former
    // filter. Each start makes a new file: the answer is in the next one.
    EOSSTS WriteAndAwaitScanner(const std::string& filter, int ms)
    {
        // Opened before the filter is written, and kept open through the wait: while it is open
        // its inode number can't be given to a new file, so the comparison in IsStillTheList()
        // can't mistake a new list for the former.
        const OsOpenedFile former = OsPathOpen(m_list.c_str(), O_RDONLY);
        if (const EOSSTS written = WriteFilter(OsFilterAsPrimed(filter, m_configuration)))
            return written;
        // With 20000 ms this looks 40 times, with 30000 ms 60 times. Only the sleeps are counted,
        // so slow reads make the wait longer. A new list of 50 bytes or less doesn't end it, since
        // the service may still fill it or make another.
        for (int waited = 0; waited < ms; waited += kPairLookMs) {
            COsTime::Sleep(kPairLookMs, OS_UNIT, __LINE__);
            if (IsStillTheList(former))
                continue;
            m_listed = OsUsbReadList(m_list, kPairLookMs);
            if (m_listed.size() > kPairEmptyList)
                return OS_STS_SUCCESS;
        }
        return Awaited(OS_STS_FILE_NOTFOUND);
    }

    // False also when there was no former list or the path can't be looked at now; the caller then
    // reads the list and judges by its size.
    bool IsStillTheList(const OsOpenedFile& file) const
    {
        struct stat opened, listed;
        return file && fstat(file.Get(), &opened) == 0 && OsPathStat(m_list.c_str(), &listed) == 0 &&
               opened.st_ino == listed.st_ino && opened.st_dev == listed.st_dev;
    }

    EOSSTS Replace(const std::string& filter, int ms)
    {
        const EOSSTS status = Bounce(ms);
        return status == OS_STS_SUCCESS ? WriteAndAwaitScanner(filter, ms) : status;
    }

    // The service asks the scanner over USB what it is on the network.
    EOSSTS ByInquiry(const std::string& filter)
    {
        OsLogDebug("event>>> COsMonitor::FilterSet: bounce 1 of 2 (usb)...");
        // An inquiry file left from before would end the wait below at once with old data. It has
        // to go before the filter is written, or the fresh answer could be deleted.
        Delete(m_inquiry);
        if (const EOSSTS status = Bounce(m_usbms))
            return status;
        OsLogDebug("event>>> COsMonitor::FilterSet: write the filter file...");
        if (const EOSSTS status = WriteFilter(filter))
            return status;

        OsLogDebug("event>>> COsMonitor::FilterSet: wait for .inquiry...");
        std::string inquiry;
        if (const EOSSTS status = WaitFor(m_inquiry, ">", kPairEmptyInquiry, m_usbms, &inquiry)) {
            OsLogError("event>>> COsMonitor::FilterSet: .inquiry data never arrived...");
            return status;
        }
        OsLogDebug("event>>> COsMonitor::FilterSet: USB <%s>", COsString::StrRedactFilterFile(inquiry.c_str()));
        if (!Parse(inquiry, /*clear=*/true))
            return OS_STS_FAIL;
        // No address is passed, as the scanner was reached over USB.
        const OsPtr<OsUsbFind> entries = EntriesAt("");
        if (!entries)
            OsLogError("event>>> COsMonitor::FilterSet: BuildOsUsbFindArray failed...");
        // A failure goes through CheckStatus() too, which may replace it by the more telling busy
        // or not owner.
        return CheckStatus(entries ? Settle(entries.get()) : OS_STS_FAIL);
    }

    bool Parse(const std::string& json, bool clear) { return m_webapi.GetWebApiData(json.c_str(), &m_scanner, clear); }

    // The body; empty when there is none, or none with the wanted part.
    std::string Get(const std::string& url, EOSCFGTAG timeout, const char* wanted = "")
    {
        // The answer and the url are kept in members even when the body is refused, because
        // NobodyThere() reports them. It must therefore be called before the next request.
        const int ms = OsCfgNumber(timeout);
        OsLogDebug("event>>> COsMonitor::FilterSet: HttpRequest(GET,%s,%u)", COsString::StrRedactUrl(url.c_str()), ms);
        m_answer = OsMonitorHttp(m_socket, "GET", url, ms);
        m_url = url;
        return OsUsbHas(m_answer.body, wanted) ? m_answer.body : "";
    }

    EOSSTS NobodyThere(const std::string& address) const
    {
        const std::string url = COsString::StrRedactUrl(m_url.c_str());
        OsLogError("event>>> COsMonitor::FilterSet: HttpRequest failed...<%d> <%d> <%s> <%s>", m_answer.result,
                   m_answer.status, url.c_str(), COsString::StrRedactIpDns(address.c_str()));
        return OS_STS_FILE_NOTFOUND;
    }

    // OS_STS_FAIL: what answers there makes no sense.
    EOSSTS AskScanner(const std::string& address)
    {
        const int tls = COsCfg::TlsSecurityLevel();
        const std::string resource = "://" + address + "/api/config/settings";
        // With TLS off only http is used, and with TLS required only https. When it is merely
        // tried, https comes first, and a missing answer or one without the system status leads to
        // a second request over http, whose body is taken without that test.
        std::string settings = Get((tls == kOsTlsOff ? "http" : "https") + resource,
                                   OS_CFGTAG_FORCEHTTPEVENTTIMEOUTFILTERSET, "{\"SystemStatus\":");
        if (settings.empty() && tls == kOsTlsTried)
            settings = Get("http" + resource, OS_CFGTAG_FORCEHTTPEVENTTIMEOUTFILTERSET);
        // The result is "not found" and not a failure, so that OverNetwork() goes on to the next
        // token.
        if (settings.empty())
            return NobodyThere(address);
        // Clearing keeps the data of an address asked earlier out of this scanner's.
        if (!Parse(settings, /*clear=*/true))
            return OS_STS_FAIL;
        const std::string url = COsString::StrRedactUrl(m_url.c_str());
        OsLogDebug("event>>> COsMonitor::FilterSet: GET <%s> <%s>", url.c_str(),
                   COsString::StrRedactFilterFile(settings.c_str()));
        // Settings with a serial number are enough. Otherwise the status is asked as well, and
        // parsed without clearing, so that it adds to the settings.
        if (*m_scanner.szSerialNum)
            return OS_STS_SUCCESS;

        // Here https is used only when required; the setting that merely tries TLS goes straight
        // to http.
        const std::string status = Get((tls == kOsTlsRequired ? "https://" : "http://") + address + "/api/scanner/status",
                                       OS_CFGTAG_FORCEAPISCANNERSTATUSTIMEOUT);
        if (status.empty())
            return NobodyThere(address);
        return Parse(status, /*clear=*/false) ? OS_STS_SUCCESS : OS_STS_FAIL;
    }

    // The panel's code goes before a name: some name servers answer every name, others none for half a minute.
    EOSSTS FindByToken(const std::string& token, OsPtr<OsUsbFind>& entries)
    {
        const std::string code = AddressOfCode(token);
        // Exactly eight digits make a code. A token such as facade01 may be a code or a host's
        // name: its address is asked first, and if that gives no scanner, for whatever reason, the
        // name is looked up.
        const bool iscode = !code.empty() && OsCfgTrim(token).size() == kPairCodeDigits;
        if (iscode && FindAt(code, entries) == OS_STS_SUCCESS)
            return OS_STS_SUCCESS;
        std::string address = AddressOfName(token);
        // When no name server helped, a token of more than eight hexadecimal digits is read by its
        // first eight, so 1234567890 counts as 12345678, and any other token is used as an address
        // as it stands. An eight-digit code has been tried already, so its address stays empty and
        // the result is "not found".
        if (address.empty() && !iscode)
            address = code.empty() ? token : code;
        return address.empty() ? OS_STS_FILE_NOTFOUND : FindAt(address, entries);
    }

    // The entries are made of whatever answers; only those of a known model get its folder.
    EOSSTS FindAt(const std::string& address, OsPtr<OsUsbFind>& entries)
    {
        if (const EOSSTS asked = AskScanner(address); asked != OS_STS_SUCCESS)
            return asked;
        OsPtr<OsUsbFind> all = EntriesAt(address);
        // The array has OS_USBWIRE_LAST entries. If none has a folder, the scanner is of no known
        // model. The caller's entries are set on success only, which is why OverNetwork() can test
        // them for null.
        if (!all || std::none_of(all.get(), all.get() + OS_USBWIRE_LAST, [](auto& entry) { return *entry.szFolder; }))
            return OS_STS_FILE_NOTFOUND;
        entries = std::move(all);
        return OS_STS_SUCCESS;
    }

    // One for each wire.
    OsPtr<OsUsbFind> EntriesAt(const std::string& address)
    {
        return OsPtr<OsUsbFind>(m_webapi.BuildOsUsbFindArray(&m_scanner, m_record.models.get(), address.c_str()));
    }

    // Writes the filter with all wires of the scanner, and replies with what the service then lists.
    EOSSTS Settle(OsUsbFind* entries)
    {
        const OsPtr<char> filter(m_webapi.CreateDeviceList(&m_scanner, entries, m_record.models.get()));
        if (!filter) {
            OsLogError("event>>> COsMonitor::FilterSet: CreateDeviceList failed...");
            return OS_STS_FAIL;
        }
        OsLogDebug("event>>> COsMonitor::FilterSet: bounce 2 of 2 (usb/net)...");
        // No empty filter is written here, because both callers have done that already. The longer
        // wait applies to USB too, as the filter may now hold network wires. On success m_listed
        // is the very list that ended the wait.
        const EOSSTS status = WriteAndAwaitScanner(filter.get(), m_networkms);
        return status == OS_STS_SUCCESS ? Reply(m_listed) : status;
    }

    // A scanner that serves one computer only has the last word.
    EOSSTS CheckStatus(EOSSTS sofar)
    {
        // Rests on m_scanner, so an answer must have been parsed before, and on WriteId(), which
        // put the question and removed the old word.
        m_statuschecked = OsCfgIsSame(m_scanner.szUserMode, "SINGLE") && m_model != kOsCfgUsbOnlyModel;
        if (!m_statuschecked)
            return sofar;
        OsLogDebug("event>>> COsMonitor::FilterSet: looking for .pistatus <%s>", m_outcome.c_str());
        std::string word;
        // Waits for more than one byte. When no word comes in time, the result so far stands.
        if (const EOSSTS status = WaitFor(m_outcome, ">", 1, m_networkms, &word)) {
            OsLogError("event>>> COsMonitor::FilterSet: .pistatus couldn't read <%s> %d", m_outcome.c_str(), status);
            return sofar;
        }
        OsLogDebug("event>>> COsMonitor::FilterSet: .pistatus read %s: <%s>", m_outcome.c_str(), word.c_str());
        // Busy and not owner overrule even a success, though the filter has been written by then.
        // Any other word leaves the result as it was.
        if (word == "busy")
            return OS_STS_BUSY;
        return word == "notowner" ? OS_STS_NOTOWNER : sofar;
    }

    const PairingTurn m_turn;  // the first, so that the files below are this pairing's
    OsMonitorRecord& m_record;
    char** const m_reply;
    // The environment can lengthen the wait but not shorten it: 5000 still gives 20000, while
    // 45000 is taken and makes the network wait 55000.
    const int m_usbms = std::max(COsCfg::GetEnvLong("ZOR_CONNECTIONDELAY", kPairLeastDelayMs), kPairLeastDelayMs);
    // The limit is applied before the addition, which would otherwise overflow for a huge setting:
    // 2147483647 is first cut to 2147473647 and ends at 2147483647 again. It needs m_usbms, so it
    // must be declared after it.
    const int m_networkms = std::min(m_usbms, INT32_MAX - kPairNetworkExtraMs) + kPairNetworkExtraMs;

    // Must stay above the paths that are made with it, since members are initialised in the order
    // of their declaration.
    const std::string m_model = OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL);
    const std::string m_filter = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_FILTER);
    const std::string m_list = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST);
    const std::string m_inquiry = OsCfgPath(OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_INQUIRY);
    const std::string m_id = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PI, m_model);
    const std::string m_underway = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PIFILTERSET, m_model);
    const std::string m_outcome = OsUsbModelPath(OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PISTATUS, m_model);
    const std::string m_configuration = OsMonitorDeviceConfig(nullptr);

    COsWebApi m_webapi;
    WebApiData m_scanner = {};  // what it says of itself
    COsSocket m_socket;
    std::string m_url;  // of the last request
    OsMonitorHttpReply m_answer;
    std::string m_listed;  // the service's answer to the last filter
    bool m_statuschecked = false;
};

EOSSTS Pair(Pairing&& pairing, const std::string& filter, const std::string& pairingid, bool force, bool replies,
            const char* imagepath, const char* displaytext)
{
    // Neither a filter nor an id means removal, whatever the other arguments say.
    if (filter.empty() && pairingid.empty())
        return pairing.Unpair();
    if (imagepath && displaytext)
        pairing.KeepDisplay(imagepath, displaytext);
    // Without a reply the filter's text is written as the new filter. With one its text goes
    // unused: it only has to be non-empty, when there is no id, to tell a USB pairing from a
    // removal.
    if (!replies)
        return pairing.Direct(filter);
    return pairingid.empty() ? pairing.OverUsb(force) : pairing.OverNetwork(pairingid);
}

}  // namespace

EOSSTS COsMonitor::FilterSet(const char* filter, const char* pairingid, const char* force, char** reply,
                             const char* imagepath, const char* displaytext)
{
    // Cleared before anything can return, so the caller finds null unless Reply() has put a list
    // there.
    if (reply)
        *reply = nullptr;
    OS_FORWARD(m_record, OS_STS_FAIL);
    OS_FORWARD(m_record->models, OS_STS_FAIL);
    // The Pairing is a temporary that ends with this statement, so its files are deleted before
    // the exit is logged. Null texts count as empty, and force is set by exactly "true" and no
    // other spelling.
    const EOSSTS status = Pair(Pairing(*m_record, reply), filter ? filter : "", pairingid ? pairingid : "",
                               force && strcmp(force, "true") == 0, reply != nullptr, imagepath, displaytext);
    OsLogDebug("event>>> COsMonitor::FilterSet: exit...%d", status);
    return status;
}
