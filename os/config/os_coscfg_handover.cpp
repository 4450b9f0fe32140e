#define OS_UNIT "os_coscfg"
// What was decided elsewhere before the services start: by the host of a drvlet or a parent process, in environment
// variables, or by whoever opens this library, in an <interfaceopen> task.

#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>

#include <strings.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/config/os_services.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"

OsServicesDrvletInfo s_osservicesdrvletinfo;
char s_szInterfaceOpenUsername[256];
bool s_blTopMostApplication;
bool s_blNonOsWithoutConstIni;

namespace {

// Copies an element's content into a field. Missing elements leave it as it is.
template <size_t Size>
void HandoverTake(char (&field)[Size], const char* document, const char* element)
{
    if (const std::string text = OsCfgElement(document, element); !text.empty())
        COsString::SStrCpy(field, Size, text.c_str());
}

template <size_t Size>
void HandoverTakeIfEmpty(char (&field)[Size], const char* document, const char* element)
{
    if (!field[0])
        HandoverTake(field, document, element);
}

// A name that an application gives becomes a folder; it must not lead out of ours. A domain before a user's name stays.
void HandoverKeepInside(char* name)
{
    char before = '\\';
    for (; *name; before = *name++)
        if (*name == '/' || (*name == '.' && before == '\\'))
            *name = '_';
}

std::string HandoverPath(EOSPATH kind)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof(path), kind);
    COsFile::PathNormalize(path);
    return path;
}

void HandoverReadEnvironment(OsServicesDrvletInfo& info, const std::string& program)
{
    if (const std::string drvlet = OsCfgEnvText("ZOR_DRVLETINFOB64"); !drvlet.empty()) {
        const std::string text = OsCfgFromBase64(drvlet);
        HandoverTake(info.szModelDirectory, text.c_str(), "modeldir");
        HandoverTake(info.szDrvletApp, text.c_str(), "drvletapp");
        HandoverTake(info.szDrvletIdentity, text.c_str(), "drvletidentity");
    }
    if (const std::string override = OsCfgEnvText("ZOR_OSSERVICESOVERRIDEB64"); !override.empty()) {
        info.blOverride = true;
        const std::string text = OsCfgFromBase64(override);
        COsCfg::SetEnv("ZOR_OSSERVICESOVERRIDEB64", nullptr);
        HandoverTake(info.szCallersUniqueName, text.c_str(), "callersuniquename");
        if (program.find("lib/drvlet") == std::string::npos)
            HandoverTake(info.szOverrideFolderName, text.c_str(), "overridefoldername");
        HandoverTakeIfEmpty(info.szModelDirectory, text.c_str(), "modeldir");
        COsString::SStrCpy(info.szOverrideDocument, sizeof(info.szOverrideDocument), text.c_str());
    }
}

// Who is at the top cleans up at the end, and tidies the log folders.
void HandoverFindTopMost(const OsServicesDrvletInfo& info, const std::string& module, const std::string& program)
{
    const bool inherited = s_szOsServicesArguments[0] != '\0';
    const bool candidate = !inherited || strcasestr(module.c_str(), "device.") || strcasestr(module.c_str(), "driver.") ||
                           OsCfgEndsWith(module, ".exe") || OsCfgEndsWith(module, "zor.ds") || info.blOverride;
    if (!candidate)
        return;
    if (OsCfgEndsWith(module, "zor.ds"))
        s_blTopMostApplication = true;
    else if (OsCfgEndsWith(module, "device.dll") || OsCfgEndsWith(module, "device.so"))
        s_blTopMostApplication = OsCfgEndsWith(program, "velmond.exe") || OsCfgEndsWith(program, "velmond");
    else
        s_blTopMostApplication = !inherited;
}

void HandoverReadArguments(OsServicesDrvletInfo& info)
{
    char* const arguments = s_szOsServicesArguments;
    HandoverTakeIfEmpty(info.szOverrideFolderName, arguments, "overridefoldername");
    HandoverTakeIfEmpty(info.szModelDirectory, arguments, "logmodel");
    HandoverTakeIfEmpty(info.szLogPath, arguments, "logpath");
    HandoverTakeIfEmpty(info.szLogLevel, arguments, "loglevel");
    HandoverTakeIfEmpty(info.szDrvletIdentity, arguments, "drvletidentity");
    OsCfgTakeLogCollector(arguments);
    if (!info.szOverrideFolderName[0])
        return;

    auto replace = [&](const char* start, const char* end, const char* text) {
        COsXml::ReplaceContent(arguments, sizeof(s_szOsServicesArguments), start, end, text);
    };
    replace("<overridefoldername>", "</overridefoldername>", info.szOverrideFolderName);
    if (info.szCallersUniqueName[0]) {
        replace("<callersuniquename>", "</callersuniquename>", info.szCallersUniqueName);
        COsCfg::ServicesArgumentsSetAndLock(true);
        COsCfg::ServicesArgumentsSetAndLock(false);
    } else {
        HandoverTake(info.szCallersUniqueName, arguments, "callersuniquename");
    }
    if (info.szDrvletIdentity[0])
        replace("<drvletidentity>", "</drvletidentity>", info.szDrvletIdentity);
}

// Where the module lies tells the model: /opt/<brand>/<model>/lib/driver.so.
void HandoverFindModel(OsServicesDrvletInfo& info, const std::string& module)
{
    const std::string folder(OsCfgFolderOf(module));
    if (!info.szModelDirectory[0] && !folder.empty() && COsFile::Exists((folder + "/lib").c_str()))
        COsString::SStrCpy(info.szModelDirectory, sizeof(info.szModelDirectory), std::string(OsCfgNameOf(folder)).c_str());

    std::string real;
    if (const size_t lib = module.rfind("/lib/");
        lib != std::string::npos && module.find("/usr/local/") == std::string::npos)
        real = OsCfgNameOf(std::string_view(module).substr(0, lib));
    if (real.empty() && (OsCfgEndsWith(module, ".ds") || OsCfgEndsWith(module, "wia.dll")))
        real = OsCfgNameOf(folder);
    if (!real.empty())
        COsString::SStrCpy(info.szModelDirectoryReal, sizeof(info.szModelDirectoryReal), real.c_str());

    if (!info.szModelDirectory[0])
        memcpy(info.szModelDirectory, info.szModelDirectoryReal, sizeof(info.szModelDirectory));
    if (!info.szModelDirectoryReal[0])
        memcpy(info.szModelDirectoryReal, info.szModelDirectory, sizeof(info.szModelDirectoryReal));
}

// A log path .../a/b/b/log.123 belongs to the root .../a/b.
void HandoverFindLogRoot(OsServicesDrvletInfo& info)
{
    std::string path = info.szLogPath;
    for (char& letter : path)
        letter = letter == '\\' ? '/' : letter;
    const size_t run = path.find("/log.");
    if (run == std::string::npos)
        return;
    path.resize(run);
    const std::string parent(OsCfgFolderOf(path));
    if (!parent.empty() && OsCfgNameOf(parent) == OsCfgNameOf(path))
        COsString::SStrCpy(info.szLogRoot, sizeof(info.szLogRoot), parent.c_str());
}

// The level of the section's first "debug=" line. False when the file can't be opened.
bool HandoverReadLevel(const char* path, const std::string& section, std::string& level)
{
    char text[8192];
    if (OsCfgReadText(path, text, sizeof(text)) < 0)
        return false;
    bool inside = false;
    char* rest = nullptr;
    for (char* line = strtok_r(text, "\r\n", &rest); line; line = strtok_r(nullptr, "\r\n", &rest)) {
        if (inside && line[0] == '[')
            return true;
        if (inside && strncasecmp(line, "debug=", 6) == 0) {
            level = std::to_string(strtol(line + 6, nullptr, 0));
            return true;
        }
        inside = inside || strcasecmp(section.c_str(), line) == 0;
    }
    return true;
}

// <logging> "on" means at least level 1, "off" none.
std::string HandoverLogLevel(const char* task)
{
    const std::string logging = OsCfgElement(task, "logging");
    const std::string level = OsCfgElement(task, "logginglevel");
    if (logging == "off")
        return "0";
    if (!level.empty())
        return level;
    return logging == "on" ? "1" : "0";
}

}  // namespace

void OsServicesProcessDrvlets(bool purge)
{
    OsServicesDrvletInfo& info = s_osservicesdrvletinfo;
    if (info.blProcessed)
        return;
    info.blProcessed = true;

    const std::string module = HandoverPath(OS_PATH_READABLE_FILE_MODULEPATH);
    const std::string program = HandoverPath(OS_PATH_READABLE_FILE_MAINPROGRAM);
    HandoverReadEnvironment(info, program);

    const std::string caller = info.szCallersUniqueName;
    if (OsCfgEndsWith(caller, "-drvlet-app") || strcasecmp(caller.c_str(), "vecfgmgr-drvlet-vecfgmgr") == 0)
        COsCfg::ServicesArgumentsClear(OS_CFGARGUMENTSCLEAR_DOCUMENT | OS_CFGARGUMENTSCLEAR_ALL |
                                       OS_CFGARGUMENTSCLEAR_LOGCOLLECTOR);
    else if (!s_szOsServicesArguments[0])
        COsCfg::ServicesArgumentsGet(nullptr, 0, purge);

    HandoverFindTopMost(info, module, program);
    if (s_szOsServicesArguments[0])
        HandoverReadArguments(info);
    HandoverFindModel(info, module);
    HandoverFindLogRoot(info);
}

void OsServicesProcessInterfaceOpen(const char* task, bool purge)
{
    if (!task || !strstr(task, "<interfaceopen>")) {
        COsLog::Assert(0);
        return;
    }
    OsServicesProcessDrvlets(purge);

    if (s_szOsServicesArguments[0]) {
        if (strcasecmp(OsCfgElement(task, "inherit").c_str(), "false") != 0)
            return;
        COsCfg::ServicesArgumentsClear(OS_CFGARGUMENTSCLEAR_ALL | OS_CFGARGUMENTSCLEAR_LOGCOLLECTOR);
    }

    const OsServicesDrvletInfo& info = s_osservicesdrvletinfo;
    strcpy(s_szUniqueName, "vizi");
    if (info.szCallersUniqueName[0])
        COsString::SStrCpy(s_szUniqueName, sizeof(s_szUniqueName), info.szCallersUniqueName);
    else
        HandoverTake(s_szUniqueName, task, "callername");
    HandoverKeepInside(s_szUniqueName);
    std::string level = HandoverLogLevel(task);
    const bool forcesetaccess = OsCfgElement(task, "forcesetaccess") == "true";
    HandoverTake(s_szInterfaceOpenUsername, task, "username");
    HandoverKeepInside(s_szInterfaceOpenUsername);

    char root[512] = "", brand[64] = "", model[64] = "", brandroot[512] = "", extra[512] = "", programfolder[64] = "";
    {
        COsCfgImpl cfg(s_szUniqueName, OS_CFGENTITY_UTILITY);
        cfg.GetBrand();
        if (cfg.SetDirectories(root, sizeof(root), model, sizeof(model), brand, sizeof(brand), brandroot, sizeof(brandroot),
                               extra, sizeof(extra), programfolder, sizeof(programfolder)) != 0) {
            COsLog::Assert(0);
            return;
        }
    }
    if (!brand[0] || strcasecmp(brand, "pilvo") == 0)
        strcpy(brand, "pilvo");

    char folder[512];
    COsFile::PathSet(folder, sizeof(folder), root);
    if (!strstr(root, brand))
        COsFile::PathAppend(folder, sizeof(folder), brand);
    for (const char* part : {info.szModelDirectory, info.szOverrideFolderName, static_cast<const char*>(s_szUniqueName)})
        if (part[0])
            COsFile::PathAppend(folder, sizeof(folder), part);
    if (!COsFile::Exists(folder))
        COsFile::Create(folder);

    char constini[512] = "", debugini[512] = "";
    COsCfg::SetConstIniPath(constini, sizeof(constini), folder);
    if (!HandoverReadLevel(constini, "[dsidentity]", level)) {
        COsCfg::GetPath(debugini, sizeof(debugini), OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI);
        if (!HandoverReadLevel(debugini, "[" + std::string(s_szUniqueName) + ".dsidentity]", level))
            s_blNonOsWithoutConstIni = !info.blOverride;
    }

    OsTimeRecord now;
    char stamp[32] = "";
    COsTime::GetSystemTime(&now);
    COsTime::GetStringTimeEx(&now, 0, stamp, sizeof(stamp));
    COsFile::PathAppend(folder, sizeof(folder), ("log." + std::string(stamp)).c_str());
    OsServicesSetArguments(folder, info.szModelDirectory, level.c_str(), nullptr, root, root, info.szDrvletApp, true,
                           forcesetaccess);
    COsCfg::ServicesArgumentsSetAndLock(true);
    COsCfg::ServicesArgumentsSetAndLock(false);
}
