#pragma once
// What the monitor, its caches and the event channel do alike, beyond what all users of the lists do (os_usbtext.h).

#include <algorithm>
#include <cstdarg>
#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <string>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_cosusb_velmond.h"
#include "os/usb/os_usbtext.h"
#include "os/xml/os_cosjson.h"

// One of the service's files, whole; lockms below 0 does without the file's lock.
inline EOSSTS OsMonitorWrite(const std::string& path, const std::string& text, int lockms, bool flush = false)
{
    return VelWriteFile(path.c_str(), text.c_str(), /*quiet=*/false, flush, lockms);
}

[[gnu::format(printf, 1, 2)]] inline std::string OsMonitorFormat(const char* format, ...)
{
    va_list values;
    va_start(values, format);
    std::string text(static_cast<size_t>(std::max(COsString::StrVcprintf(format, values), 0)), '\0');
    vsnprintf(text.data(), text.size() + 1, format, values);
    va_end(values);
    return text;
}

// The scheme by which a scanner's web API is asked.
inline std::string OsMonitorScheme(const OsUsbFind& scanner)
{
    const int level = COsCfg::TlsSecurityLevel();
    return level == kOsTlsRequired || (level == kOsTlsTried && scanner.eossockettls == OS_SOCKETTLS_ON) ? "https" : "http";
}

// Whether the connection program runs.
inline bool OsMonitorIsPairing()
{
    return COsUsb::IsInstallerRunning(OS_INSTALLER_CONNECTION, nullptr);
}

// The DEVICECONFIG of a library, or with null of this model's; empty without one.
inline std::string OsMonitorDeviceConfig(const char* library)
{
    const OsPtr<char> config(COsUsb::DeviceConfig(library, /*whql=*/false));
    return config ? config.get() : "";
}

// A value of less than size bytes; else the empty text.
inline std::string OsMonitorJson(COsJson& json, const char* key, uint32_t size)
{
    std::string value(size, '\0');
    return json.Get(key, value.data(), size) ? value.c_str() : "";
}

// Owns an object that OsNew has made.
struct OsMonitorDeleter {
    template <class T>
    void operator()(T* object) const
    {
        OsPlace{"os_cosmonitor", __LINE__}.Delete(object);
    }
};
template <class T>
using OsMonitorOwned = std::unique_ptr<T, OsMonitorDeleter>;
