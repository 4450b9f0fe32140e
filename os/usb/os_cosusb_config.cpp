#define OS_UNIT "os_cosusb"

#include <cstring>
#include <memory>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/usb/os_cosusb.h"
#include "os/xml/os_cosresource.h"

namespace {

constexpr size_t kUsbWhqlRoom = 65536;  // for what a caller adds to such a text

char* UsbEmptyText()
{
    return static_cast<char*>(OsAlloc(1));
}

// The device library's variant that belongs to the platform's own scanner system.
void UsbUseWhqlLibrary(std::string& path)
{
    if (COsString::StrEndsWith(path.c_str(), "wia.dll"))
        return;
    path = path.substr(0, path.rfind('.')) + "wia.dll";
    OsLogDebug("updated for whql...<%s>", path.c_str());
}

}  // namespace

char* COsUsb::DeviceConfig(const char* a_szLibrary, bool a_blWhql, COsResource** a_pposresource)
{
    OsLogDebug("DeviceConfig(%s,%d,%p)", a_szLibrary ? a_szLibrary : "(null)", a_blWhql, static_cast<void*>(a_pposresource));
    if (a_pposresource)
        *a_pposresource = nullptr;
    const bool whql = a_blWhql || COsCfg::IsWia();
    std::string path;
    if (a_szLibrary && *a_szLibrary) {
        path = a_szLibrary;
        if (whql)
            UsbUseWhqlLibrary(path);
        if (!COsFile::Exists(path.c_str())) {
            OsLogDebug("File not found...<%s>", path.c_str());
            return UsbEmptyText();
        }
    } else {
        char library[512] = "";
        COsCfg::GetPath(library, sizeof(library), OS_PATH_READABLE_FILE_MODELDIR_DEVICEDLL);
        path = *library ? library : OS_RESOURCE_LOCAL;
    }

    std::unique_ptr<COsResource> resource(OsNew<COsResource>());
    if (!resource) {
        OsLogError("usbpnp>>> Open failed...<%s>", path.c_str());
        return UsbEmptyText();
    }
    if (resource->Open(path.c_str(), "DEVICECONFIG") != OS_STS_SUCCESS) {
        OsLogDebug("usbpnp>>> Open failed...<%s>", path.c_str());
        return UsbEmptyText();
    }
    char* const text = static_cast<char*>(OsAlloc(resource->GetSize() + 1 + (whql ? kUsbWhqlRoom : 0)));
    if (!text) {
        OsLogError("OsMemAlloc failed...<%s>", path.c_str());
        return UsbEmptyText();
    }
    memcpy(text, resource->GetPointer(), resource->GetSize());
    if (a_pposresource)
        *a_pposresource = resource.release();
    return text;
}
