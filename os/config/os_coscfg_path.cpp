#define OS_UNIT "os_coscfg"
// Every file and folder of the installation has a path kind; here stands where each of them lies.

#include <sys/stat.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_models.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/log/os_lastresort.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_coslocale.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "os/files/os_sharedtext.h"
#include "os/xml/os_cosxml.h"

namespace {

constexpr size_t kPathSize = 512;

enum : unsigned {
    kCreated = 1,        // the folder is created when it is missing
    kFolderCreated = 2,  // the folder that holds the file is
    kOnce = 4,           // worked out once per process; later changes of brand or constants don't reach it
};

// Names in angle brackets are filled in from kPathWords, placeholders such as XMODELDIRX from the caller's pairs.
struct PathRule {
    EOSPATH kind;
    const char* text;
    unsigned flags = 0;
};

constexpr PathRule kPathRules[] = {
    {OS_PATH_READABLE_FILE_APPLICATION, "<application>"},
    {OS_PATH_READABLE_FILE_COMMON_CONSTINI, "<commonconstini>"},
    {OS_PATH_READABLE_FILE_PROTECTED_CONSTINI, "<constini>", kOnce},
    {OS_PATH_READABLE_FILE_VECFGMGREXE, "<brand>/vecfgmgr/vecfgmgr.exe"},
    {OS_PATH_READABLE_FILE_VELMONDEXE, "<brand>/velmond/velmond"},
    {OS_PATH_READABLE_FILE_LOGCOLLECTOREXE, "<logcollector>"},
    {OS_PATH_READABLE_FILE_MAINPROGRAM, "<program>", kOnce},
    {OS_PATH_READABLE_FILE_MODULEPATH, "<module>", kOnce},
    {OS_PATH_READABLE_FOLDER_BRAND, "/opt/<readablename>", kOnce},
    {OS_PATH_READABLE_FOLDER_DRVLET, "<brand>/drvlet"},
    {OS_PATH_READABLE_FOLDER_VECFGMGRDRVLET, "<brand>/vecfgmgr/drvlet"},
    {OS_PATH_READABLE_FOLDER_USRLIB, "<usrlib>"},
    {OS_PATH_READABLE_FILE_MODELDIR_DEVICEDLL, "<lib>/device.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEDLL, "<brand>/XMODELDIRX/lib/device.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_DEVICEEVENTDLL, "<lib>/deviceevent.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEEVENTDLL, "<brand>/XMODELDIRX/lib/deviceevent.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_DEVICEMANAGERDLL, "<lib>/devicemanager.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEMANAGERDLL, "<brand>/XMODELDIRX/lib/devicemanager.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_DRIVERDLL, "<lib>/driver.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_DRIVERDLL, "<brand>/XMODELDIRX/lib/driver.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_DRIVEREXTDLL, "<lib>/driverext.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_DRIVEREXTDLL, "<brand>/XMODELDIRX/lib/driverext.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_DRIVERQUARN, "<lib>/driverquarn"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_DRIVERQUARN, "<brand>/XMODELDIRX/lib/driverquarn"},
    {OS_PATH_READABLE_FILE_MODELDIR_SORVIK, "<lib>/sorvik"},
    {OS_PATH_READABLE_FILE_MODELDIR_SORVIKFORVERSIONING, "<lib>/sorvik.exe"},
    {OS_PATH_READABLE_FILE_MODELDIR_YARROW, "<lib>/drvlet/yarrow/yarrow.exe"},
    {OS_PATH_READABLE_FILE_MODELDIR_FIRMWARERDLL, "<lib>/firmware.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_FIRMWARERDLL, "<brand>/XMODELDIRX/lib/firmware.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_ZIRIVDLL, "<lib>/ziriv.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_ZIRIVDLL, "<brand>/XMODELDIRX/lib/ziriv.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_QUARN, "<lib>/quarn"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_QUARN, "<brand>/XMODELDIRX/lib/quarn"},
    {OS_PATH_READABLE_FILE_MODELDIR_LIBOPENUSBSO, "<lib>/openusb/libopenusb.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_TEMBRADLL, "<lib>/tembra.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_LIBCRYPTO_1_1, "<lib>/pdfras/libcrypto-1_1.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_LIBSSL_1_1, "<lib>/pdfras/libssl-1_1.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_DIGITALSIGNATURE, "<lib>/pdfras/pdfras_digitalsignature.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_ENCRYPTION, "<lib>/pdfras/pdfras_encryption.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_READER, "<lib>/pdfras/libpdfras_reader.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_WRITER, "<lib>/pdfras/libpdfras_writer.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_FORNAXDLL, "<lib>/fornax.so"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_FORNAXDLL, "<brand>/XMODELDIRX/lib/fornax.so"},
    {OS_PATH_READABLE_FILE_MODELDIR_SETUPTXT, "<lib>/setup.txt"},
    {OS_PATH_READABLE_FILE_XMODELDIRX_SETUPTXT, "<brand>/XMODELDIRX/lib/setup.txt"},
    {OS_PATH_READABLE_FILE_MODELDIR_PELMAT, "<lib>/pelmat"},
    {OS_PATH_READABLE_FILE_MODELDIR_PELMATFORVERSIONING, "<lib>/pelmat.exe"},
    {OS_PATH_READABLE_FILE_MODELDIR_WIADLL, "<brand>/<modeldirreal>/wia.so"},
    {OS_PATH_READABLE_FOLDER_MODELDIR_LIB, "<brand>/<installed>/lib"},
    {OS_PATH_READABLE_FOLDER_MODELDIR_LIB_DRVLET, "<lib>/drvlet"},
    {OS_PATH_READABLE_FOLDER_XMODELDIRX_LIB_DRVLET, "<brand>/XMODELDIRX/lib/drvlet"},
    {OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED, "<lib>/profiles"},
    {OS_PATH_READABLE_FOLDER_MODELDIR_STAMPS, "<lib>/stamps"},
    {OS_PATH_WRITEABLE_FILE_DRVLET_DRVLETSTXT, "<drvlet>/drvlets.txt"},
    {OS_PATH_WRITEABLE_FILE_DRVLET_PLUGINTXT, "<drvlet>/plugin.txt"},
    {OS_PATH_WRITEABLE_FILE_DRVLET_REGISTEREDPROGRAMS, "<drvlet>/registeredprograms.txt"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_LOGOUT, "<filters>/logout"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_NETLIST, "<lists>/net.list"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_NICLIST, "<lists>/nic.list"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_ONLINE, "<lists>/online"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_USBLIST, "<lists>/usb.list"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_USERLIST, "<lists>/user.list"},
    {OS_PATH_WRITEABLE_FILE_LOGCOLLECTORFLUSH, "<collector>/flush", kOnce},
    {OS_PATH_WRITEABLE_FILE_PNPLIST, "<data>/common/pnp.list"},
    {OS_PATH_WRITEABLE_FILE_UNPROTECTED_DEBUGINI, "<debugini>", kOnce},
    {OS_PATH_WRITEABLE_FOLDER_ROOT, "<programdata>", kOnce},
    {OS_PATH_WRITEABLE_FOLDER_LEGACY, "<prefix><root>", kOnce},
    {OS_PATH_WRITEABLE_FOLDER_LOCAL, "<legacy>", kOnce},
    {OS_PATH_WRITEABLE_FOLDER_LOCALORROAMING, "<legacy>"},
    {OS_PATH_WRITEABLE_FOLDER_ROAMING, "<legacy>", kOnce},
    {OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY, "<legacy>/<company>"},
    {OS_PATH_WRITEABLE_FOLDER_BRAND_LOCAL, "<data>"},
    {OS_PATH_WRITEABLE_FOLDER_BRAND_LOCALORROAMING, "<data>"},
    {OS_PATH_WRITEABLE_FOLDER_BRAND_ROAMING, "<data>"},
    {OS_PATH_WRITEABLE_FOLDER_BRAND_SHARED, "<rootshared>"},
    {OS_PATH_WRITEABLE_FOLDER_BRAND_USER, "<root>/<writeablename>"},
    {OS_PATH_WRITEABLE_FOLDER_DRVLET, "<data>/common/drvlet", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_VELMOND, "<data>/common/velmond", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS, "<service>/filters", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS, "<service>/lists", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_LOGCOLLECTOR, "<data>/common/logcollector", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_LOGDIRECTORYROOT, "<logroot>"},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_CACHE, "<log>/cache", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_DATA, "<data>/<modeldir>/data", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_LEGACY, "<profileslegacy>", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED, "<profiles>", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, "<profiles>", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_LEGACY, "<profileslegacy>/graphics", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_SHARED, "<profiles>/graphics", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESGRAPHICS_USER, "<profiles>/graphics", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSOUNDS_LEGACY, "<profileslegacy>/sounds", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSOUNDS_SHARED, "<profiles>/sounds", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSOUNDS_USER, "<profiles>/sounds", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSTAMPS_LEGACY, "<profileslegacy>/stamps", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSTAMPS_SHARED, "<profiles>/stamps", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSTAMPS_USER, "<profiles>/stamps", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_XMODELDIRX_DATA, "<data>/XMODELDIRX/data", kCreated},
    {OS_PATH_WRITEABLE_FOLDER_XMODELDIRX_DATA_XSERIALNUMBERX, "<data>/XMODELDIRX/data/XSERIALNUMBERX", kCreated},
    {OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PI, "<filters>/XMODELDIRX.pi"},
    {OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PIFILTERSET, "<filters>/XMODELDIRX.pifilterset"},
    {OS_PATH_WRITEABLE_FILE_XMODELDIRX_CONNECTION_PISTATUS, "<filters>/XMODELDIRX.pistatus"},
    {OS_PATH_WRITEABLE_FILE_XMODELDIRX_DRVLET_SCANNERTXT, "<data>/XMODELDIRX/drvlet/vecfgmgr/scanner.txt", kFolderCreated},
    {OS_PATH_WRITEABLE_FILE_MODELDIR_FORNAXCACHE, "<common>/<modeldirreal>_fornax_cache"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_BUTTONS, "<ownbuttons>"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_BUTTONS, "<filters>/XMODELDIRX<buttons>"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_EVENTS, "<lists>/<modeldirreal>.events"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_EVENTS, "<lists>/XMODELDIRX.events"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_FILTER, "<filters>/<modeldirreal>.filter"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_INQUIRY, "<filters>/<modeldirreal>.inquiry"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_NET, "<filters>/<modeldirreal>.net"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_MODELDIR_PNPLIST, "<lists>/<modeldirreal>.pnp.list"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST, "<lists>/XMODELDIRX.pnp.list"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST_ADF, "<lists>/XMODELDIRX.adf"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_PNPLIST_FLATBED, "<lists>/XMODELDIRX.flatbed"},
    {OS_PATH_WRITEABLE_FILE_VELMOND_XBRANDX_XMODELDIRX_PNPLIST, "<otherbrand>/common/velmond/lists/XMODELDIRX.pnp.list"},
    {OS_PATH_WRITEABLE_FILE_SHOWEXITMESSAGE, "<logroot>/showexitmessage"},
};

constexpr bool PathRulesAreInOrder()
{
    for (size_t i = 0; i < std::size(kPathRules); ++i)
        if (kPathRules[i].kind != static_cast<int>(i) + 1)
            return false;
    return kPathRules[std::size(kPathRules) - 1].kind + 1 == OS_PATH_SPECIALFOLDER_CURRENTUSER_APPDATA;
}
static_assert(PathRulesAreInOrder());

// A path under construction. One that doesn't fit is logged once and ends up empty: half a path would name another file.
class PathText {
public:
    const char* Get() const { return m_text; }

    void Append(std::string_view piece)
    {
        if (!m_fits)
            return;
        if (m_length + piece.size() >= sizeof m_text) {
            OsLogSerious("path is too long...<%s%.*s>", m_text, static_cast<int>(piece.size()), piece.data());
            Clear();
            m_fits = false;
            return;
        }
        memcpy(m_text + m_length, piece.data(), piece.size());
        m_length += piece.size();
        m_text[m_length] = 0;
    }

    void Replace(const char* find, const char* put)
    {
        if (!find || !*find || !put || !strstr(m_text, find))
            return;
        char before[kPathSize];
        strcpy(before, m_text);
        Clear();
        const char* from = before;
        while (const char* const hit = strstr(from, find)) {
            Append({from, static_cast<size_t>(hit - from)});
            Append(put);
            from = hit + strlen(find);
        }
        Append(from);
    }

    void Clear()
    {
        m_length = 0;
        m_text[0] = 0;
    }

private:
    char m_text[kPathSize] = "";
    size_t m_length = 0;
    bool m_fits = true;
};

bool PathSettingIsOn(EOSCFGTAG tag)
{
    return strtol(OsCfgSetting(tag), nullptr, 0) != 0;
}

bool PathExists(const char* path)
{
    return COsFile::Exists(path);
}

bool PathEndsWith(const char* path, std::initializer_list<const char*> endings)
{
    return std::any_of(endings.begin(), endings.end(), [path](const char* ending) { return OsCfgEndsWith(path, ending); });
}

template <EOSPATH Kind>
void PathAddKind(PathText& path, const char*)
{
    char folder[kPathSize];
    COsCfg::GetPath(folder, sizeof folder, Kind);
    path.Append(folder);
}

template <EOSCFGTAG Tag>
void PathAddSetting(PathText& path, const char*)
{
    path.Append(OsCfgSetting(Tag));
}

void PathAddApplication(PathText& path, const char*)
{
    char program[kPathSize];
    if (COsXml::GetContent(s_szOsServicesArguments, "<app>", "</app>", program, sizeof program, true, false))
        path.Append(program);
}

void PathAddUserLibraries(PathText& path, const char*)
{
    for (const char* const folder : {"/usr/lib/x86_64-linux-gnu", "/usr/lib64"})
        if (PathExists(folder))
            return path.Append(folder);
    path.Append("/usr/lib");
}

void PathAddModule(PathText& path, const char*)
{
    char module[kPathSize];
    COsCfg::GetModuleName(reinterpret_cast<const void*>(g_oscfglocatorfunction), module, sizeof module, false);
    path.Append(module);
}

void PathAddProgram(PathText& path, const char*)
{
    char program[kPathSize];
    COsCfg::GetModuleName(nullptr, program, sizeof program, false);
    path.Append(program);
}

// Beside a program or the driver's extension library, else in the model's library folder or above it.
void PathAddLogCollector(PathText& path, const char*)
{
    char base[kPathSize];
    COsCfg::GetPath(base, sizeof base, OS_PATH_READABLE_FILE_MODULEPATH);
    if (PathEndsWith(base, {"driverext.dll", "driverext.so"}) ||
        !PathEndsWith(base, {".dll", ".ds", ".so", ".bundle", ".dylib"})) {
        path.Append(OsCfgFolderOf(base));
    } else {
        COsCfg::GetPath(base, sizeof base, OS_PATH_READABLE_FOLDER_MODELDIR_LIB);
        path.Append(PathExists(base) ? std::string_view(base) : OsCfgFolderOf(base));
    }
    path.Append("/logcollector");
}

// The log folder up to the folder of this run, "log.<time>".
void PathAddLogRoot(PathText& path, const char*)
{
    const std::string_view folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    for (size_t slash = folder.find_first_of("/\\"); slash != std::string_view::npos;
         slash = folder.find_first_of("/\\", slash + 1))
        if (folder.substr(slash + 1).starts_with("log."))
            return path.Append(folder.substr(0, folder.find_first_of("/\\", slash + 1)));
    path.Append(folder);
}

// The name that a program's own constants and debug files begin with.
const char* PathIniOwner()
{
    if (*s_osservicesdrvletinfo.szModelDirectory)
        return s_osservicesdrvletinfo.szModelDirectory;
    return *s_szUniqueNameCaller ? s_szUniqueNameCaller : s_szUniqueName;
}

// The folder's "const.ini" as "<owner><ending>".
void PathSetOwnIni(PathText& path, EOSPATH base, const char* folder, const char* ending)
{
    char target[kPathSize];
    COsCfg::GetPath(target, sizeof target, base);
    COsFile::PathAppend(target, sizeof target, "common");
    COsFile::PathAppend(target, sizeof target, folder);
    COsCfg::SetConstIniPath(target, sizeof target, target);
    PathText name;
    name.Append(PathIniOwner());
    name.Append(ending);
    path.Append(target);
    path.Replace("const.ini", name.Get());
}

// Editors of other systems like to append ".txt".
void PathTakeTextVariant(PathText& path)
{
    if (PathExists(path.Get()))
        return;
    PathText variant;
    variant.Append(path.Get());
    variant.Append(".txt");
    if (PathExists(variant.Get()))
        path = variant;
}

void PathMergeDrvletNames(PathText& path)
{
    path.Replace("vecfgmgr-drvlet-vecfgmgr", "drvlet");
    path.Replace("bexley-drvlet-app", "drvlet");
}

void PathAddConstIni(PathText& path, const char*)
{
    PathSetOwnIni(path, OS_PATH_READABLE_FOLDER_BRAND, "const", "_const.ini");

    char program[kPathSize];
    COsCfg::GetPath(program, sizeof program, OS_PATH_READABLE_FILE_MAINPROGRAM);
    const std::string_view programname = OsCfgNameOf(program);
    for (const std::string_view first :
         {std::string_view(COsCfg::GetUsername()), programname.substr(0, programname.rfind('.'))}) {
        PathText variant;
        variant.Append(OsCfgFolderOf(path.Get()));
        variant.Append("/");
        variant.Append(first);
        variant.Append("_");
        variant.Append(OsCfgNameOf(path.Get()));
        if (PathExists(variant.Get())) {
            path = variant;
            break;
        }
    }
    PathTakeTextVariant(path);
    PathMergeDrvletNames(path);
}

void PathAddDebugIni(PathText& path, const char* model)
{
    if (strcasecmp(COsCfg::SysConstGetValue("UseDebugIni", "yes"), "yes") != 0)
        return PathAddKind<OS_PATH_READABLE_FILE_PROTECTED_CONSTINI>(path, model);
    PathSetOwnIni(path, OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY, "debug", "_debug.ini");
    PathTakeTextVariant(path);
    PathMergeDrvletNames(path);
}

void PathAddCommonConstIni(PathText& path, const char*)
{
    char target[kPathSize];
    COsCfg::GetPath(target, sizeof target, OS_PATH_READABLE_FOLDER_BRAND);
    COsFile::PathAppend(target, sizeof target, "common");
    COsCfg::SetConstIniPath(target, sizeof target, target);
    path.Append(target);
}

void PathAddProfiles(PathText& path, const char* root)
{
    if (const char* const chosen = COsCfg::GetZorProfilesDir(); *chosen)
        return path.Append(chosen);
    path.Append(root);
    path.Append("/");
    path.Append(OsCfgSetting(OS_CFGTAG_MODELDIRECTORY));
    path.Append("/profiles");
}

void PathAddProfilesLegacy(PathText& path, const char*)
{
    PathAddProfiles(path, OsCfgSetting(OS_CFGTAG_ROOTPATHLEGACY));
}

void PathAddProfilesBrand(PathText& path, const char*)
{
    char root[kPathSize];
    COsCfg::GetPath(root, sizeof root, OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY);
    PathAddProfiles(path, root);
}

// Each application may have a button file of its own, unless the model still uses the common one.
void PathAddButtons(PathText& path, const char* model)
{
    constexpr struct {
        EOSCFGTAG tag;
        const char* ending;
    } kApplications[] = {
        {OS_CFGTAG_APPLICATIONFENDRAL, ".fendral.buttons"}, {OS_CFGTAG_APPLICATIONTOVIK, ".tovik.buttons"},
        {OS_CFGTAG_APPLICATIONBRISKO, ".brisko.buttons"},   {OS_CFGTAG_APPLICATIONVELMOND, ".buttons"},
        {OS_CFGTAG_APPLICATIONVECFGMGR, ".buttons"},        {OS_CFGTAG_APPLICATIONBEXLEY, ".buttons"},
    };
    if (!g_poscfg || !PathSettingIsOn(OS_CFGTAG_FORCEUSEVECFGMGRBUTTONS) || COsCfg::UseLegacyButtons(model))
        return path.Append(".buttons");
    for (const auto& application : kApplications)
        if (PathSettingIsOn(application.tag))
            return path.Append(application.ending);
    path.Append(".other.buttons");
}

void PathAddOwnButtons(PathText& path, const char*)
{
    char buttons[kPathSize];
    COsCfg::GetPath(buttons, sizeof buttons, OS_PATH_WRITEABLE_FILE_VELMOND_XMODELDIRX_BUTTONS, "XMODELDIRX",
                    s_osservicesdrvletinfo.szModelDirectory);
    path.Append(buttons);
}

// The data folder of another brand, beside this one's.
void PathAddOtherBrand(PathText& path, const char*)
{
    char own[kPathSize];
    COsCfg::GetPath(own, sizeof own, OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY);
    const std::string_view above = OsCfgFolderOf(own);
    path.Append(above.empty() ? std::string_view(own) : above);
    if (!above.empty())
        path.Append("/XBRANDX");
}

// Each word adds its own text. The model is the one that the caller asks for, null when he names none.
constexpr struct {
    std::string_view name;
    void (*add)(PathText& path, const char* model);
} kPathWords[] = {
    {"brand", PathAddKind<OS_PATH_READABLE_FOLDER_BRAND>},
    {"lib", PathAddKind<OS_PATH_READABLE_FOLDER_MODELDIR_LIB>},
    {"root", PathAddKind<OS_PATH_WRITEABLE_FOLDER_ROOT>},
    {"legacy", PathAddKind<OS_PATH_WRITEABLE_FOLDER_LEGACY>},
    {"data", PathAddKind<OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY>},
    {"drvlet", PathAddKind<OS_PATH_WRITEABLE_FOLDER_DRVLET>},
    {"service", PathAddKind<OS_PATH_WRITEABLE_FOLDER_VELMOND>},
    {"filters", PathAddKind<OS_PATH_WRITEABLE_FOLDER_VELMOND_FILTERS>},
    {"lists", PathAddKind<OS_PATH_WRITEABLE_FOLDER_VELMOND_LISTS>},
    {"collector", PathAddKind<OS_PATH_WRITEABLE_FOLDER_LOGCOLLECTOR>},
    {"programdata", PathAddKind<OS_PATH_SPECIALFOLDER_PROGRAMDATA>},
    {"log", PathAddSetting<OS_CFGTAG_LOGDIRECTORY>},
    {"common", PathAddSetting<OS_CFGTAG_COMMONDIRECTORY>},
    {"modeldir", PathAddSetting<OS_CFGTAG_MODELDIRECTORY>},
    {"modeldirreal", PathAddSetting<OS_CFGTAG_MODELDIRECTORYREAL>},
    {"rootshared", PathAddSetting<OS_CFGTAG_ROOTPATHSHARED>},
    {"installed", [](PathText& path, const char*) { path.Append(s_osservicesdrvletinfo.szModelDirectoryReal); }},
    {"company", [](PathText& path, const char*) { path.Append(COsCfg::GetBrandCompanyNameShortForPath()); }},
    {"readablename",
     [](PathText& path, const char*) { path.Append(COsCfg::GetBrandValue(OS_CFGBRANDTAG_READABLEFOLDERNAME)); }},
    {"writeablename",
     [](PathText& path, const char*) { path.Append(COsCfg::GetBrandValue(OS_CFGBRANDTAG_WRITEABLEFOLDERNAME)); }},
    {"prefix", [](PathText& path, const char*) { path.Append(COsCfg::SysConstGetValue("WriteableFolderPrefix")); }},
    {"application", PathAddApplication},
    {"program", PathAddProgram},
    {"module", PathAddModule},
    {"usrlib", PathAddUserLibraries},
    {"logcollector", PathAddLogCollector},
    {"logroot", PathAddLogRoot},
    {"commonconstini", PathAddCommonConstIni},
    {"constini", PathAddConstIni},
    {"debugini", PathAddDebugIni},
    {"profileslegacy", PathAddProfilesLegacy},
    {"profiles", PathAddProfilesBrand},
    {"buttons", PathAddButtons},
    {"ownbuttons", PathAddOwnButtons},
    {"otherbrand", PathAddOtherBrand},
};

constexpr size_t PathFindWord(std::string_view name)
{
    size_t word = 0;
    while (word < std::size(kPathWords) && kPathWords[word].name != name)
        ++word;
    return word;
}

constexpr bool PathWordsAreKnown()
{
    for (const PathRule& rule : kPathRules) {
        const std::string_view text = rule.text;
        for (size_t open = text.find('<'); open != std::string_view::npos; open = text.find('<', open + 1))
            if (PathFindWord(text.substr(open + 1, text.find('>', open) - open - 1)) == std::size(kPathWords))
                return false;
    }
    return true;
}
static_assert(PathWordsAreKnown());

void PathExpand(PathText& path, std::string_view text, const char* model)
{
    while (!text.empty()) {
        const size_t open = text.find('<');
        path.Append(text.substr(0, open));
        if (open == std::string_view::npos)
            return;
        const size_t close = text.find('>', open);
        kPathWords[PathFindWord(text.substr(open + 1, close - open - 1))].add(path, model);
        text.remove_prefix(close + 1);
    }
}

// The serial number comes from the scanner: it may not lead out of the folder.
void PathReplaceSerial(PathText& path, const char* find, const char* put)
{
    if (!find || !put || strcmp(find, "XSERIALNUMBERX") != 0)
        return path.Replace(find, put);
    PathText safe;
    for (std::string_view rest = put;;) {
        const std::string_view component = rest.substr(0, rest.find_first_of("/\\"));
        safe.Append(component == ".." ? "__" : component);
        rest.remove_prefix(component.size());
        if (rest.empty())
            break;
        safe.Append("/");
        rest.remove_prefix(1);
    }
    path.Replace(find, safe.Get());
}

// A model's folder is named in files that everybody can write, and holds libraries: it must be one name.
bool PathIsBadModel(const char* find, const char* put)
{
    if (!find || !put || strcmp(find, "XMODELDIRX") != 0 || (!strpbrk(put, "/\\") && strcmp(put, "..") != 0))
        return false;
    OsLogError("not the name of a model's folder...<%s>", put);
    return true;
}

// Leaves paths alone that are still open ("XMODELDIRX", "{...}"), and those right below '/', which only come out while
// the configuration isn't there yet.
void PathCreateFolder(std::string_view folder, bool anywhere = false)
{
    char path[kPathSize];
    path[folder.copy(path, sizeof path - 1)] = 0;
    for (const char* const open : {"XMODELDIRX", "XSERIALNUMBERX", "XBRANDX", "{"})
        if (strstr(path, open))
            return;
    if (!*path || (!anywhere && !strchr(path + 1, '/')) || PathExists(path))
        return;
    static std::atomic_flag told;  // the folders that are missing now all have the same cause
    if (COsFile::Create(path) != OS_STS_SUCCESS && !told.test_and_set())
        OsLogLastResort("a data folder can't be made: whoever needs it finds no scanner...<" + std::string(path) + ">");
}

OsCfgOnceText<kPathSize> s_pathOnce[std::size(kPathRules)];

}  // namespace

EOSSTS COsCfg::GetPath(char* path, size_t size, EOSPATH kind, const char* find1, const char* put1, const char* find2,
                       const char* put2)
{
    if (!path || !size) {
        OsLogSerious("bad argument...");
        return OS_STS_FAIL;
    }
    path[0] = 0;
    if (kind >= OS_PATH_SPECIALFOLDER_CURRENTUSER_APPDATA && kind < OS_PATH_LAST) {
        GetSpecialFolder(path, size, static_cast<EOSSPECIALFOLDER>(kind - OS_PATH_SPECIALFOLDER_CURRENTUSER_APPDATA + 1));
        return OS_STS_SUCCESS;
    }
    if (kind <= OS_PATH_UNDEFINED || kind >= OS_PATH_LAST) {
        OsLogError("bad eospath...%d", kind);
        memset(path, 0, size);
        return OS_STS_FAIL;
    }

    if (PathIsBadModel(find1, put1) || PathIsBadModel(find2, put2))
        return OS_STS_FAIL;

    const PathRule& rule = kPathRules[kind - 1];
    OsCfgOnceText<kPathSize>& once = s_pathOnce[kind - 1];
    if (const char* const kept = once.Get()) {
        COsString::SStrCpy(path, size, kept);
        return OS_STS_SUCCESS;
    }

    PathText text;
    PathExpand(text, rule.text, find1 ? put1 : nullptr);
    if (strstr(rule.text, "XMODELDIRX")) {
        PathReplaceSerial(text, find1, put1);
        PathReplaceSerial(text, find2, put2);
    }
    char result[kPathSize];
    strcpy(result, text.Get());
    COsFile::PathNormalize(result, '/');

    if (kind == OS_PATH_WRITEABLE_FOLDER_BRAND_LEGACY)
        OsPathAddSharedRoot(result);
    // A folder that somebody has chosen may lie anywhere.
    if (rule.flags & kCreated)
        PathCreateFolder(result, /*anywhere=*/std::string_view(rule.text).starts_with("<profiles") && *GetZorProfilesDir());
    if (rule.flags & kFolderCreated)
        PathCreateFolder(OsCfgFolderOf(result));
    // While no folders are created, a folder on the way may be missing; ask again later.
    if (rule.flags & kOnce && *result && !DisableCreateDirectory())
        once.Keep(result);
    COsString::SStrCpy(path, size, result);
    return OS_STS_SUCCESS;
}

EOSSTS COsCfg::GetPathWidechar(wchar_t* path, size_t count, EOSPATH kind, const char* find1, const char* put1,
                               const char* find2, const char* put2)
{
    char narrow[kPathSize];
    const EOSSTS sts = GetPath(narrow, sizeof narrow, kind, find1, put1, find2, put2);
    if (sts == OS_STS_SUCCESS)
        COsLocale::CopyUnicodeFromUtf8(path, count, narrow);
    return sts;
}

void COsCfg::SetConstIniPath(char* target, size_t size, const char* folder)
{
    if (folder && *folder) {
        if (target != folder)
            COsFile::PathSet(target, size, folder);
        COsFile::PathAppend(target, size, "const.ini");
    }
    if (PathExists(target))
        return;
    PathText variant;
    variant.Append(target);
    variant.Append(".txt");
    if (PathExists(variant.Get()) && COsFile::Move(variant.Get(), target) != OS_STS_SUCCESS)
        COsString::SStrCpy(target, size, variant.Get());
}

bool COsCfg::UseLegacyButtons(const char* modeldirectory)
{
    if (!modeldirectory || !*modeldirectory)
        return false;
    char path[kPathSize];
    GetPath(path, sizeof path, OS_PATH_READABLE_FILE_VECFGMGREXE);
    if (!PathExists(path))
        return true;
    GetPath(path, sizeof path, OS_PATH_WRITEABLE_FILE_XMODELDIRX_DRVLET_SCANNERTXT, "XMODELDIRX", modeldirectory);
    if (!PathExists(path))
        return true;
    char* text = nullptr;
    size_t length = 0;
    if (OsReadSharedText(path, &text, /*quiet=*/true, 0, &length) != OS_STS_SUCCESS || !text)
        return true;
    const OsPtr<char> owner(text);
    return !strstr(text, "<button>true</button>");
}

// ---- The profiles folder that a user or an application has chosen ----

namespace {

OsCfgOnceText<kPathSize> s_pathProfiles;

void PathChooseProfiles(const char* value)
{
    PathText path;
    const char* const model = OsCfgSetting(OS_CFGTAG_MODELDIRECTORY);
    if (strcmp(value, "{LEGACY}") == 0) {
        path.Append(OsCfgSetting(OS_CFGTAG_ROOTPATHLEGACY));
        path.Append("/");
        path.Append(model);
        path.Append("/profiles");
        PathCreateFolder(path.Get());
    } else {
        path.Append(value);
        path.Replace("{MODELDIR}", model);
    }
    // An empty choice stands: nobody is asked again, and the usual folders apply.
    if (*value)
        for (const auto& older : kOsCfgOlderProfiles)
            if (strcasecmp(older.modeldirectory, model) == 0) {
                if (*older.folder) {
                    path.Append("/");
                    path.Append(older.folder);
                }
                break;
            }
    s_pathProfiles.Keep(path.Get());
}

}  // namespace

void COsCfg::SetZorProfilesDir(const char* document)
{
    if (s_pathProfiles.Get())
        return;
    char value[kPathSize] = "";
    GetEnv("ZOR_PROFILESDIR", nullptr, sizeof value, value);
    if (!*value) {
        if (!document || !*document)
            return;
        COsXml::GetContent(document, "<profilesdir>", "</profilesdir>", value, sizeof value, true, false);
    }
    PathChooseProfiles(value);
}

const char* COsCfg::GetZorProfilesDir()
{
    SetZorProfilesDir(nullptr);
    const char* const chosen = s_pathProfiles.Get();
    return chosen ? chosen : "";
}

// This platform has only one kind of profiles folder, so both are the same.
bool COsCfg::AreProfilesShared()
{
    char first[kPathSize];
    char second[kPathSize];
    GetPath(first, sizeof first, OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER);
    GetPath(second, sizeof second, OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER);
    return strcmp(first, second) == 0;
}
