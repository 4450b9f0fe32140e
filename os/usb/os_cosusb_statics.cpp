#define OS_UNIT "os_cosusb"

// What a COsUsb offers without a scanner: Wi-Fi names, this computer's identifier, simulated serial numbers.

#include <cstring>

#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr size_t kSsidOctets = sizeof(OsUsbSsidName::au8Octets);
constexpr int kPcidLockMs = 5000;
constexpr size_t kPcidLength = 36;

bool SsidIsTooBig(std::string_view text, size_t most)
{
    if (text.size() > most)
        OsLogError("usb>>> ssid is too big...<%s>", std::string(text).c_str());
    return text.size() > most;
}

// The octets are a copy: they may come from the record itself.
bool SsidSet(OsUsbSsidName& ssid, const std::string& octets)
{
    if (SsidIsTooBig(octets, kSsidOctets))
        return false;
    ssid = {};
    ssid.u8Length = static_cast<uint8_t>(octets.copy(ssid.szName, kSsidOctets));
    memcpy(ssid.au8Octets, ssid.szName, kSsidOctets);
    for (size_t i = 0; i < ssid.u8Length; ++i)
        snprintf(ssid.szHex + 2 * i, 3, "%02x", ssid.au8Octets[i]);
    return true;
}

struct UsbSimulatedSerial {
    UsbSimulatedSerial(const char* variable, const char* otherwise)
    {
        if (COsSocket::IsPilvoOstrimNetwork(/*a_blDeveloper=*/true))
            COsCfg::GetEnv(variable, "", sizeof(text), text);
        if (!*text)
            OsUsbSetText(text, otherwise);
    }
    char text[32] = "";
};

struct UsbPcidPath {
    UsbPcidPath()
    {
        if (COsCfg::PcIsServerSystem() && (COsCfg::UseUsersFolder(/*raw=*/true) & 1)) {
            COsCfg::GetPath(text, sizeof(text), OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS);
        } else {
            COsFile::PathSet(text, sizeof(text), OsCfgSetting(OS_CFGTAG_ROOTCOMMONDIRECTORYLEGACY));
            COsFile::PathAppend(text, sizeof(text), "velmond/filters");
        }
        COsFile::Create(text);
        COsFile::PathAppend(text, sizeof(text), "pcid.txt");
    }
    char text[512] = "";
};

}  // namespace

// ---- Wi-Fi names ----

bool COsUsb::SsidNameClear(OsUsbSsidName* a_posusbssidname)
{
    return a_posusbssidname && SsidSet(*a_posusbssidname, "");
}

bool COsUsb::SsidNameCopy(OsUsbSsidName* a_posusbssidnameDst, const OsUsbSsidName* a_posusbssidnameSrc)
{
    if (!a_posusbssidnameDst || !a_posusbssidnameSrc)
        return false;
    *a_posusbssidnameDst = *a_posusbssidnameSrc;
    return true;
}

bool COsUsb::SsidNameSetFromName(OsUsbSsidName* a_posusbssidname, const char* a_szName)
{
    return a_posusbssidname && a_szName && SsidSet(*a_posusbssidname, a_szName);
}

bool COsUsb::SsidNameSetFromHex(OsUsbSsidName* a_posusbssidname, const char* a_szHex)
{
    if (!a_posusbssidname || !a_szHex || SsidIsTooBig(a_szHex, 2 * kSsidOctets))
        return false;
    const std::string hex = a_szHex;
    if (hex.size() % 2) {
        OsLogError("usb>>> odd number of hexits, that can't be right...<%s> %d", a_szHex, static_cast<int>(hex.size()));
        return false;
    }
    std::string octets;
    for (size_t i = 0; i < hex.size(); i += 2)
        octets += static_cast<char>(COsString::StrToFastHex(hex.substr(i, 2).c_str()));
    SsidSet(*a_posusbssidname, octets);
    OsUsbSetText(a_posusbssidname->szHex, hex.c_str());  // in the letter case that it came in
    return true;
}

bool COsUsb::SsidNameSetFromOctet(OsUsbSsidName* a_posusbssidname, const uint8_t* a_pu8Octets, size_t a_sizetOctets)
{
    return a_posusbssidname && a_pu8Octets && a_sizetOctets &&
           SsidSet(*a_posusbssidname, {reinterpret_cast<const char*>(a_pu8Octets), a_sizetOctets});
}

// ---- This computer's identifier ----

const char* COsUsb::GetPcidFilePath()
{
    static const UsbPcidPath s_path;
    return s_path.text;
}

void OsUsbReadPcid(const char* path, char (&pcid)[kOsUsbPcidSize])
{
    char* text = nullptr;
    const bool read = VelReadFile(path, &text, /*quiet=*/true) == OS_STS_SUCCESS;
    const OsPtr<char> owner(text);
    OsUsbSetText(pcid, text);
    pcid[strcspn(pcid, "\r\n")] = '\0';
    // Everybody can write the file, and its text goes into tasks and requests.
    GUID guid;
    const bool valid = COsString::StrToGuid(&guid, pcid, /*a_blBraces=*/false) && strlen(pcid) == kPcidLength;
    if (read && !valid) {
        COsFile::Delete(path, OS_FILETYPE_FILE);
        OsLogError("Bad pcid (we'll try to make a new one)...<%s>", pcid);
    }
    // Where a bad file can't be replaced, the new identifier holds for this object only.
    if (!valid)
        COsString::StrCreateGuid(pcid, sizeof(pcid), nullptr, /*a_blBraces=*/false);
    if (!valid && !COsFile::Exists(path) &&
        VelWriteFile(path, pcid, /*quiet=*/false, /*flush=*/false, kPcidLockMs) != OS_STS_SUCCESS)
        OsLogError("OsFileWriteFile failed...<%s>", path);
    OsLogDebug("pcid is: <%s>", pcid);
}

// ---- The rest ----

const char* COsUsb::SimulateSerialNumber(bool a_blAdf, bool a_blDefaults)
{
    constexpr const char* kAdf = "12345678";
    constexpr const char* kFlatbed = "87654321";
    if (a_blDefaults)
        return a_blAdf ? kAdf : kFlatbed;
    static const UsbSimulatedSerial s_adf("ZOR_SIMNUM", kAdf);
    static const UsbSimulatedSerial s_flatbed("ZOR_SIMNUMFB", kFlatbed);
    return a_blAdf ? s_adf.text : s_flatbed.text;
}

const char* COsUsb::GetInfData(const char*, char* a_szData, size_t a_sizetData)
{
    if (a_szData && a_sizetData)
        *a_szData = '\0';
    return "";
}

int COsUsb::IsFileFlagSessionAware()
{
    return 0;
}

void COsUsb::WaitForWia(COsUsb*) {}
