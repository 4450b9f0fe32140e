#pragma once
// What the monitor, its caches and the event channel do alike, beyond what all users of the lists do (os_usbtext.h).

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "os/core/os_habits.h"
#include "os/usb/os_cosdevicelist.h"
#include "os/usb/os_usbtext.h"
#include "os/xml/os_cosjson.h"

// One of the service's files, whole; lockms below 0 does without the file's lock.
inline EOSSTS OsMonitorWrite(const std::string& path, const std::string& text, int lockms, bool flush = false)
{
    return VelWriteFile(path.c_str(), text.c_str(), /*quiet=*/false, flush, lockms);
}

// A value of less than size bytes; else the empty text.
inline std::string OsMonitorJson(COsJson& json, const char* key, uint32_t size)
{
    std::string value(size, '\0');
    return json.Get(key, value.data(), size) ? value.c_str() : "";
}

// A copy, so that no list stays locked over a callback, a file or the network.
inline std::optional<OsUsbFind> OsMonitorFind(COsDeviceList& list, const OsUsbFind& wanted, bool anywire = false)
{
    return OsDeviceListFind(&list, wanted, anywire);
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
