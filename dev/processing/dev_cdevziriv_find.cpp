#define OS_UNIT "dev_cdevziriv"
// What there is for the scanner: the model's image-processing libraries, and drvlet programs that the application names and
// that are registered.

#include <strings.h>
#include <atomic>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "dev/dev_configtext.h"
#include "dev/processing/dev_cdevziriv_pod.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_sharedtext.h"
#include "os/usb/os_cosusb.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr int kFindSlots = 2;

struct FindModifier {
    const char* group;
    const char* elements[kFindSlots];  // feeder, flatbed
};
constexpr FindModifier kFindModifiers[DEV_ZIRIVMODIFIER_LAST] = {
    {"<drvletziriv>", {"drvletprezirivtaskmodifieradfcs", "drvletprezirivtaskmodifierflatbedcs"}},
    {"<drvletziriv>", {"drvletpostzirivreplymodifieradfcs", "drvletpostzirivreplymodifierflatbedcs"}},
    {"<drvletquarn>", {"drvletpredrvletquarntaskmodifieradfcs", "drvletpredrvletquarntaskmodifierflatbedcs"}},
    {"<drvletquarn>", {"drvletpostdrvletquarnreplymodifieradfcs", "drvletpostdrvletquarnreplymodifierflatbedcs"}},
};
std::atomic<uint64_t> s_findModifiers[DEV_ZIRIVMODIFIER_LAST][kFindSlots];

using FindTaskModifier = const char* (*)(const char* task);
using FindReplyModifier = const char* (*)(const char* task, const char* reply);

std::string FindElement(const std::string& text, const char* element, size_t size = 512)
{
    std::string content(size, '\0');
    const std::string tag = element;
    COsXml::GetContent(text.c_str(), ("<" + tag + ">").c_str(), ("</" + tag + ">").c_str(), content.data(), size, true);
    return content.c_str();
}

// The content however long it is.
std::string FindBlock(const std::string& text, const std::string& start, const std::string& end)
{
    const size_t begin = text.find(start);
    const size_t stop = text.find(end, begin);
    return begin == std::string::npos || stop == std::string::npos
               ? ""
               : text.substr(begin + start.size(), stop - begin - start.size());
}

// Whether the drvlet of that key is registered for the work that an image-processing host does.
bool FindIsRegistered(const std::string& key)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, OS_PATH_WRITEABLE_FILE_DRVLET_DRVLETSTXT);
    char* read = nullptr;
    if (!COsFile::Exists(path) || OsReadSharedText(path, &read, /*quiet=*/false) != OS_STS_SUCCESS)
        return false;
    const OsPtr<char> file(read);
    constexpr const char* kEnd = "</about>";
    for (const char* about = file.get(); (about = strstr(about, "<about>"));) {
        const char* const end = strstr(about, kEnd);
        if (!end) {
            OsLogError("unterminated data...<%s>", file.get());
            return false;
        }
        const std::string block(about, end);
        if (strcasecmp(FindElement(block, "key", 64).c_str(), key.c_str()) == 0)
            return COsString::StrIstr(block.c_str(), "<id>quarn</id>") != nullptr;
        about = end + strlen(kEnd);
    }
    return false;
}

// Of the flatbed that is connected, or simulated.
std::string FindFlatbedModel(const char* modeldirectory)
{
    if (strcmp(DbCfgSetting(DB_CFGSECTION_SIMULATION, DB_CFGTAG_SIMULATION), "true") == 0)
        return DbCfgSetting(DB_CFGSECTION_SIMULATION, DB_CFGTAG_SIMFLATBED);
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, "XMODELDIRX", modeldirectory);
    const OsPtr<char> configuration(COsUsb::DeviceConfigOnline(path, /*a_pszList=*/nullptr, /*a_szMatch=*/nullptr,
                                                               /*a_blAdf=*/false, /*a_blSkipList=*/false));
    return configuration ? FindElement(configuration.get(), "model") : "";
}

// Whether the driver extension is meant for this flatbed.
bool FindIsForFlatbed(const std::string& extension, const std::string& modeldirectory)
{
    if (extension.find("<id>anyflatbed</id>") != std::string::npos)
        return true;
    const size_t begin = extension.find("<id>" + modeldirectory + "</id>");
    if (begin == std::string::npos)
        return false;
    const std::string scanner = extension.substr(begin, extension.find("</scanner>", begin) - begin);
    return scanner.find("<model>") == std::string::npos ||
           extension.find("<model>" + FindFlatbedModel(modeldirectory.c_str()) + "</model>") != std::string::npos;
}

bool FindIsInsideVelmond()
{
    std::string application = OsCfgSetting(OS_CFGTAG_APPLICATION);
    application.erase(0, application.find_last_of("/\\") + 1);
    return COsString::StrIstr(application.c_str(), "velmond") || COsCfg::GetEnvLong("ZOR_TELLOXASVELMOND", 0) != 0;
}

}  // namespace

// ---- The application's functions ----

void DevZirivReadModifiers(const char* configuration)
{
    for (int modifier = 0; modifier < DEV_ZIRIVMODIFIER_LAST; ++modifier) {
        if (!strstr(configuration, kFindModifiers[modifier].group))
            continue;
        for (int slot = 0; slot < kFindSlots; ++slot)
            s_findModifiers[modifier][slot] =
                COsString::StrToFastHex64(FindElement(configuration, kFindModifiers[modifier].elements[slot], 32).c_str());
    }
}

const char* DevZirivModify(EDEVZIRIVMODIFIER modifier, EDBID_FIRMWARE firmware, const char* task, const char* reply)
{
    const auto& functions = s_findModifiers[modifier];
    uint64_t function = firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? functions[1].load() : 0;
    if (!function)
        function = functions[0];
    if (!function)
        return nullptr;
    const bool oftask = modifier == DEV_ZIRIVMODIFIER_ZIRIVTASK || modifier == DEV_ZIRIVMODIFIER_DRVLETTASK;
    if (!oftask && !reply)
        return nullptr;
    const char* const changed = oftask ? reinterpret_cast<FindTaskModifier>(function)(task)
                                       : reinterpret_cast<FindReplyModifier>(function)(task, reply);
    return changed && changed[0] ? changed : nullptr;
}

// ---- Discovery ----

EDEVSTS CDevZiriv::CheckForZirivInterfaceOpen()
{
    DevZirivPod& pod = *m_pod;
    if (pod.firmware == DB_ID_FIRMWARE_ENUM_ADF) {
        pod.zirivadf.clear();
        pod.drvletadf.clear();
    } else if (pod.firmware == DB_ID_FIRMWARE_ENUM_FLATBED) {
        pod.zirivflatbed.clear();
        pod.drvletflatbed.clear();
    } else {
        OsLogSerious("bad pod.m_edbidfirmware...%d", pod.firmware);
        return DEV_STS_FAIL;
    }
    if (FindIsInsideVelmond()) {
        OsLogDebug("***we're running inside of velmond...");
        return DEV_STS_SUCCESS;
    }
    if (DbCfgNumber(DB_CFGTAG_FORCEZIRIVOFF) != 0) {
        OsLogDebugAt(OS_LOG_ENTRY, "***ForceZirivOff is set");
        return DEV_STS_SUCCESS;
    }

    const std::string flatbeddirectory = DevConfigText(pod.database, "modeldirectoryflatbed");
    if (const std::string data = DevConfigText(pod.database, "cfgmgrdata"); !data.empty()) {
        OsLogDebug("drvlet quarn: configuration detected");
        DevZirivReadModifiers(data.c_str());
        const std::string extension = FindBlock(data, "<driverext>", "</driverext>");
        const std::string key = FindElement(extension, "key", 64);
        const std::string program = FindElement(extension, "program");
        if (!key.empty() && FindIsRegistered(key)) {
            if (program.empty() || !COsFile::Exists(program.c_str())) {
                OsLogError("drvlet quarn: drvlet not found...<%s>", extension.c_str());
                pod.drvletadf.clear();
                return DEV_STS_FAIL;
            }
            OsLogDebug("drvlet quarn: ADF drvlet found...<%s>", program.c_str());
            pod.drvletadf = program;
        }
        if (!flatbeddirectory.empty() && FindIsForFlatbed(extension, flatbeddirectory))
            pod.drvletflatbed = program;
    }

    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_MODELDIR_ZIRIVDLL);
    pod.zirivadf = COsFile::Exists(path) ? path : "";
    OsLogDebug("%s", pod.zirivadf.empty() ? "***No ADF ziriv found" : "Have ADF ziriv");
    if (!flatbeddirectory.empty()) {
        COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_XMODELDIRX_ZIRIVDLL, "XMODELDIRX",
                        flatbeddirectory.c_str());
        pod.zirivflatbed = COsFile::Exists(path) ? path : "";
        OsLogDebugAt(OS_LOG_ENTRY, "%s", pod.zirivflatbed.empty() ? "***No Flatbed ziriv found" : "Have Flatbed ziriv");
    }
    return DEV_STS_SUCCESS;
}

// clang-format off
bool CDevZiriv::HaveAdfZiriv() { return !m_pod->zirivadf.empty(); }
bool CDevZiriv::HaveAdfDrvlet() { return !m_pod->drvletadf.empty(); }
bool CDevZiriv::HaveFlatbedZiriv() { return !m_pod->zirivflatbed.empty(); }
bool CDevZiriv::HaveFlatbedDrvlet() { return !m_pod->drvletflatbed.empty(); }
bool CDevZiriv::HaveAdfZirivOrDrvlet() { return HaveAdfZiriv() || HaveAdfDrvlet(); }
bool CDevZiriv::HaveFlatbedZirivOrDrvlet() { return HaveFlatbedZiriv() || HaveFlatbedDrvlet(); }
// clang-format on

bool CDevZiriv::HaveZirivAndDrvlet(EDBID_FIRMWARE firmware)
{
    return firmware == DB_ID_FIRMWARE_ENUM_FLATBED ? HaveFlatbedZiriv() && HaveFlatbedDrvlet()
                                                   : HaveAdfZiriv() && HaveAdfDrvlet();
}

// ---- Configuration ----

EDEVSTS CDevZiriv::SetConfiguration(EDEVZIRIVCONFIG config, bool inuse, CDevZiriv* drvlethost)
{
    struct Tags {
        const char* to;
        const char* from;
    };
    constexpr Tags kTags[2][kFindSlots] = {
        {{"HIP2DRVLET", "DRVLET2HIP"}, {"HIPFLATBED2DRVLET", "DRVLET2HIPFLATBED"}},
        {{"DRV2HIP", "HIP2DRV"}, {"DRV2HIPFLATBED", "HIPFLATBED2DRV"}},
    };
    const Tags& tags = kTags[inuse][m_pod->firmware != DB_ID_FIRMWARE_ENUM_ADF];
    m_pod->config = config;
    m_pod->inuse = inuse;
    m_pod->drvlethost = drvlethost;
    m_pod->tagto = tags.to;
    m_pod->tagfrom = tags.from;
    if (!inuse)
        return DEV_STS_SUCCESS;

    // The library has a log of its own.
    COsCfg::SetEnv("ZIRIV_LOGDEBUG", OsCfgSetting(OS_CFGTAG_DEBUG));
    char folder[512] = "";
    COsCfg::GetPath(folder, sizeof folder, OS_PATH_WRITEABLE_FOLDER_LOGDIRECTORYROOT);
    COsFile::PathAppend(folder, sizeof folder, "ziriv");
    if (!COsFile::Exists(folder))
        COsFile::Create(folder);
    COsString::SStrCat(folder, sizeof folder, "/");
    COsCfg::SetEnv("ZIRIV_LOGPATH", folder);
    return DEV_STS_SUCCESS;
}
