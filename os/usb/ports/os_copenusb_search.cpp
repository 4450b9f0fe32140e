#define OS_UNIT "os_cosusb"
// Where libopenusb is looked for. It comes with a model, and a process should use one copy only.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_library.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/ports/os_copenusb.h"

namespace {

constexpr char kOpenusbInModel[] = "/lib/openusb/libopenusb.so";
constexpr char kOpenusbLocal[] = "/usr/local/lib/libopenusb.so";
constexpr char kOpenusbLocal64[] = "/usr/local/lib64/libopenusb.so";

// The libraries of the folders in this one.
std::vector<std::string> OpenusbOfModels(const std::string& folder)
{
    std::vector<std::string> libraries;
    for (const OsFileInfo& entry : OsUsbListing(folder + "/*")) {
        const std::string library = entry.szPath + std::string(kOpenusbInModel);
        if (entry.eosfiletype == OS_FILETYPE_FOLDER && COsFile::Exists(library.c_str()))
            libraries.push_back(library);
    }
    return libraries;
}

// The service serves all models: it takes the library that is loaded already, else the newest. Empty without one.
std::string OpenusbForService(const std::string& brand)
{
    std::string best;
    long bestversion = 0;
    for (std::string library : OpenusbOfModels(brand)) {
        if (char target[512]; COsFile::GetLink(library.c_str(), target, sizeof target) == OS_STS_SUCCESS)
            library = *target == '/' ? target : library.substr(0, library.rfind('/') + 1) + target;
        if (OsLibrary::IsLoaded(library))
            return library;
        const long version = strtol(library.c_str() + library.rfind('.') + 1, nullptr, 10);
        if (best.empty() || version > bestversion) {
            best = library;
            bestversion = version;
        }
    }
    return best;
}

std::string OpenusbCompanyFolder()
{
    const std::string company = OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANYNAMESHORT);
    return "/opt/" + (company == "Pilvo" ? "pilvo" : company);
}

}  // namespace

std::vector<std::string> COpenUsb::LibraryCandidates()
{
    const std::string brand = OsCfgPath(OS_PATH_READABLE_FOLDER_BRAND);
    std::string own = strstr(OsCfgSetting(OS_CFGTAG_APPLICATION), "velmond") ? OpenusbForService(brand) : "";
    if (own.empty())
        own = brand + "/" + OsCfgSetting(OS_CFGTAG_MODELDIRECTORY) + kOpenusbInModel;

    std::vector<std::string> files{own};
    for (const char* const local : {kOpenusbLocal, kOpenusbLocal64})
        if (OsLibrary::IsLoaded(local))
            files.push_back(local);
    files.push_back(OsCfgSetting(OS_CFGTAG_HOMEDIRECTORY) + std::string("/openusb/libopenusb.so"));
    std::ranges::copy(OpenusbOfModels(OpenusbCompanyFolder()), std::back_inserter(files));
    files.push_back(kOpenusbLocal64);
    files.push_back(kOpenusbLocal);
    return files;
}
