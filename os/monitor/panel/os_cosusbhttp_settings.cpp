#define OS_UNIT "os_cosusbhttp"
// What the scanner says about itself, kept in the model's inquiry file for the pairing and for applications.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/monitor/panel/os_cosusbhttpimpl.h"

namespace {

constexpr int kSettingsReadLockMs = 2000;
constexpr int kSettingsWriteLockMs = 10000;
constexpr int kSettingsRequestMs = 5000;
constexpr int kSettingsAttempts = 3;

// The reader decodes such sequences; a quote of the scanner's would end the value.
std::string SettingsEncode(std::string_view text)
{
    std::string encoded;
    for (const char c : text)
        if (strchr("\"\\%", c) || static_cast<unsigned char>(c) < ' ')
            encoded += OsMonitorFormat("%%%02X", c);
        else
            encoded += c;
    return encoded;
}

std::string SettingsValue(const WebApiData& data, const OsWebApiField& field)
{
    const char* const place = reinterpret_cast<const char*>(&data) + field.offset;
    if (field.kind == OsWebApiField::kText)
        return SettingsEncode(place);
    int32_t number = 0;
    memcpy(&number, place, sizeof number);
    return OsMonitorFormat(field.kind == OsWebApiField::kDecimal ? "%d" : "0x%04X", number);
}

bool SettingsParse(const std::string& text, WebApiData& data, bool clear)
{
    return COsWebApi().GetWebApiData(text.c_str(), &data, clear);
}

// A file that is damaged counts as missing: the next one replaces it.
WebApiData SettingsPrevious(const std::string& path)
{
    WebApiData previous = {};
    if (std::string text; OsUsbReadList(path, kSettingsReadLockMs, text) == OS_STS_SUCCESS) {
        OsLogDebug("usbpnp>>> USB <%s>", COsString::StrRedactFilterFile(text.c_str()));
        SettingsParse(text, previous, /*clear=*/true);
    }
    return previous;
}

// Two scanners of a model have addresses of their own.
bool SettingsAreOfOne(const WebApiData& one, const WebApiData& other)
{
    return one.u32Vid == other.u32Vid && one.u32Pid == other.u32Pid &&
           (!*one.szSerialNum || !*other.szSerialNum || OsCfgIsSame(one.szSerialNum, other.szSerialNum));
}

bool SettingsArrived(const OsUsbHttpReply& reply, const std::string& server, const char* path)
{
    if (reply.result == OS_STS_SUCCESS && (reply.status == kOsHttpOk || reply.status == 0) && !reply.text.empty())
        return true;
    OsLogDebug("event>>> WriteRead failed...GET %s/%s - %d %d <%s> %zu", COsString::StrRedactServer(server.c_str()), path,
               reply.result, reply.status, COsString::StrRedactFilterFile(reply.text.c_str()), reply.text.size());
    return false;
}

}  // namespace

std::string OsInquiryText(const WebApiData& data)
{
    // The file has the scanner's identity before the settings that begin with the user mode.
    std::vector<OsWebApiField> fields(COsWebApi::Fields().begin(), COsWebApi::Fields().end());
    std::rotate(std::ranges::find(fields, offsetof(WebApiData, szUserMode), &OsWebApiField::offset),
                std::ranges::find(fields, offsetof(WebApiData, u32Vid), &OsWebApiField::offset), fields.end());
    std::string text = "{\n\t\"SystemStatus\": {\n";
    for (const OsWebApiField& field : fields)
        text += OsMonitorFormat("\t\t\"%s\":\"%s\"%s\n", field.key, SettingsValue(data, field).c_str(),
                                &field == &fields.back() ? "" : ",");
    return text + "\t}\n}";
}

WebApiData OsInquiryMerge(const WebApiData& current, const WebApiData& previous)
{
    WebApiData merged = current;
    const auto take = [&](auto... member) { (memcpy(&(merged.*member), &(previous.*member), sizeof(merged.*member)), ...); };
    using Data = WebApiData;
    merged.iEth0CarrierDetected = 1;
    if (!current.iUsbHostConnected)
        take(&Data::iUsbHostConnected);
    if (!*current.szEth0IpAddress)
        take(&Data::szEth0IpAddress, &Data::szEth0IpMode, &Data::szEth0MacAddress, &Data::szEth0Netmask);
    if (!*current.szWifiIpAddress)
        take(&Data::szWifiBitrate, &Data::iWifiLinkQuality, &Data::iWifiSignalStrength, &Data::szWifiEssid,
             &Data::szWifiIpAddress, &Data::szWifiMacAddress, &Data::szWifiMode, &Data::szWifiNetmask,
             &Data::szWifiStaIpMode);
    if (!*current.szHostName)
        take(&Data::szHostName);
    if (!*current.szHccEnableSsl)
        take(&Data::szHccEnableSsl);
    return merged;
}

// OS_STS_UPDATE when the filter was rewritten, too.
EOSSTS COsUsbHttp::GetApiConfigSettings(bool deletefirst)
{
    OsLogDebug("event>>> GetApiConfigSettings enter...");
    const std::string& inquiry = m_pod->paths.inquiry;
    WebApiData previous = SettingsPrevious(inquiry);
    if (!FetchSettings(deletefirst))
        return OS_STS_FAIL;

    const WebApiData& current = m_pod->settings;
    if (!SettingsAreOfOne(previous, current))
        previous = {};
    if (OsMonitorWrite(inquiry, OsInquiryText(OsInquiryMerge(current, previous)), kSettingsWriteLockMs, /*flush=*/true)) {
        OsLogError("event>>> OsFileWriteFile failed...<%s>", inquiry.c_str());
        return OS_STS_SUCCESS;
    }
    if (OsMonitorIsPairing()) {
        OsLogDebug("event>>> installer detected, we wrote .inquiry, we're done...");
        return OS_STS_SUCCESS;
    }
    return OsFilterFollowSettings(m_pod->paths.filter, current, previous);
}

// A busy scanner is asked for as long as it takes.
bool COsUsbHttp::FetchSettings(bool deletefirst)
{
    constexpr char kSettings[] = "api/config/settings";
    constexpr char kStatus[] = "api/scanner/status";
    m_pod->settings = {};
    OsUsbHttpReply reply = {OS_STS_FAIL};
    for (int attempt = 1;; ++attempt) {
        if (deletefirst)
            DeleteApiScannerEvent(/*drain=*/true, /*retry=*/true, /*once=*/false);
        reply = Request({"GET", kSettings, kSettingsRequestMs});
        if (SettingsArrived(reply, m_pod->baseurl, kSettings))
            break;
        if (m_pod->stop) {
            OsLogDebug("event>>> exit requested...");
            return false;
        }
        if (reply.status == kOsHttpBusy || reply.status == kOsHttpNoEvent) {
            OsLogDebug("event>>> WriteRead failed...GET %s/api/config/settings, retrying",
                       COsString::StrRedactServer(m_pod->baseurl.c_str()));
            Wait(kOsUsbHttpRetryMs);
        } else if (attempt >= kSettingsAttempts || m_pod->lost) {
            return false;
        }
    }
    OsLogDebug("event>>> inquiry=<%s>", m_pod->paths.inquiry.c_str());
    if (!SettingsParse(reply.text, m_pod->settings, /*clear=*/true))
        return false;
    OsLogDebug("event>>> USB <%s>", COsString::StrRedactFilterFile(reply.text.c_str()));
    if (*m_pod->settings.szSerialNum)
        return true;

    reply = Request({"GET", kStatus, OsCfgNumber(OS_CFGTAG_FORCEAPISCANNERSTATUSTIMEOUT)});
    return SettingsArrived(reply, m_pod->baseurl, kStatus) && SettingsParse(reply.text, m_pod->settings, /*clear=*/false);
}
