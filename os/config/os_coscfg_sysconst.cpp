#define OS_UNIT "os_coscfg"
// The constants that all programs of an installation share, the models that log locally, and two libraries that are
// looked for in several places.

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr size_t kConstIniSize = 65536;
constexpr size_t kConstants = 128;

// The file's text, and a copy of it that is cut into keys and values.
struct ConstTable {
    char text[kConstIniSize];
    char pieces[kConstIniSize];
    struct {
        const char* key;
        const char* value;
    } entries[kConstants];
    size_t count;
};

// Callers keep pointers into the table in use, so a reload fills the other one.
ConstTable s_aconsttable[2];
std::atomic<const ConstTable*> s_constTable{nullptr};
std::mutex s_constMutex;

char* ConstTrim(char* text)
{
    COsString::SStrTrim(text, strlen(text) + 1, text);
    return text;
}

void ConstSplit(ConstTable& table)
{
    strcpy(table.pieces, table.text);
    table.count = 0;
    char* state = nullptr;
    for (char* line = strtok_r(table.pieces, "\r\n", &state); line && table.count < kConstants;
         line = strtok_r(nullptr, "\r\n", &state)) {
        line += strspn(line, " \t");
        const unsigned char first = static_cast<unsigned char>(*line);
        if (first <= ' ' || first >= 127 || strchr(";=[", first))
            continue;
        char* const equals = strchr(line, '=');
        if (equals)
            *equals = 0;
        table.entries[table.count++] = {ConstTrim(line), equals ? ConstTrim(equals + 1) : ""};
    }
}

const ConstTable& ConstGet(bool reload)
{
    if (const ConstTable* const known = s_constTable.load(std::memory_order_acquire); known && !reload)
        return *known;

    // Read before the lock is taken: finding the file may lead back here.
    char path[512];
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_COMMON_CONSTINI);
    const auto text = std::make_unique<char[]>(kConstIniSize);
    if (OsCfgReadText(path, text.get(), kConstIniSize) < 0) {
        COsString::SStrCat(path, sizeof path, ".txt");
        OsCfgReadText(path, text.get(), kConstIniSize);
    }
    ConstTrim(text.get());

    const std::lock_guard lock(s_constMutex);
    const ConstTable* const known = s_constTable.load(std::memory_order_acquire);
    if (known && (!reload || strcmp(known->text, text.get()) == 0))
        return *known;
    ConstTable& table = s_aconsttable[known == &s_aconsttable[0] ? 1 : 0];
    strcpy(table.text, text.get());
    ConstSplit(table);
    s_constTable.store(&table, std::memory_order_release);
    return table;
}

bool ConstExists(const std::string& path)
{
    return COsFile::Exists(path.c_str());
}

}  // namespace

std::string OsCfgReadDeviceConfig(const std::string& library)
{
    COsResource resource;
    if (!ConstExists(library) || resource.Open(library.c_str(), "DEVICECONFIG") != OS_STS_SUCCESS || !resource.GetPointer())
        return {};
    return {static_cast<const char*>(resource.GetPointer()), resource.GetSize()};
}

std::vector<std::string> OsCfgListFolder(const std::string& folder)
{
    std::vector<std::string> names;
    std::error_code error;
    for (std::filesystem::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
        names.push_back(entry->path().filename());
    std::sort(names.begin(), names.end());
    return names;
}

const char* COsCfg::SysConstGetAll(bool reload)
{
    return ConstGet(reload).text;
}

const char* COsCfg::SysConstGetValue(const char* key, const char* defaultvalue, bool* found)
{
    if (found)
        *found = false;
    if (key && *key) {
        const ConstTable& table = ConstGet(false);
        for (size_t i = 0; i < table.count; ++i) {
            if (strcasecmp(table.entries[i].key, key) != 0)
                continue;
            if (found)
                *found = true;
            return table.entries[i].value;
        }
    }
    return defaultvalue ? defaultvalue : "";
}

bool OsCfgSysConstIsYes(const char* key)
{
    return strcasecmp(COsCfg::SysConstGetValue(key, "yes"), "yes") == 0;
}

int COsCfg::TlsSecurityLevel()
{
    static std::atomic<int> s_iLevel{-1};
    int level = s_iLevel.load(std::memory_order_relaxed);
    if (level < 0) {
        level = atoi(SysConstGetValue("TlsSecurityLevel", "1"));
        if (level < 0 || level > 2)
            level = 1;
        s_iLevel.store(level, std::memory_order_relaxed);
    }
    return level;
}

void COsCfg::SetLocalLogFlags()
{
    static std::mutex s_mutex;
    static ptrdiff_t s_iFilecount = -1;

    char brand[512];
    GetPath(brand, sizeof brand, OS_PATH_READABLE_FOLDER_BRAND);
    const std::vector<std::string> names = OsCfgListFolder(brand);

    const std::lock_guard lock(s_mutex);
    if (s_iFilecount == static_cast<ptrdiff_t>(names.size()))
        return;
    s_iFilecount = static_cast<ptrdiff_t>(names.size());
    OsCfgLocalLog models[kLocalLogs]{};
    int count = 0;
    for (const std::string& name : names) {
        if (name.find('.') != std::string::npos || count == kLocalLogs)
            continue;
        const std::string config = OsCfgReadDeviceConfig(std::string(brand) + "/" + name + "/lib/deviceevent.so");
        if (config.find("<velmond>true</velmond>") == std::string::npos)
            continue;
        OsCfgLocalLog& model = models[count++];
        model.szName[name.copy(model.szName, sizeof model.szName - 1)] = 0;
        model.blLocal = config.find("<uselocalfolder>true</uselocalfolder>") != std::string::npos;
    }
    OsCfgSetLocalLogTable(models);
}

bool COsCfg::GetTwainDsm(char* path, size_t size, bool)
{
    if (!path || !size)
        return false;
    memset(path, 0, size);
    GetEnv("ZOR_ALTERNATEDSM", nullptr, size, path);
    if (*path && ConstExists(path))
        return true;

    const char* const brand = OsCfgSetting(OS_CFGSECTION_BRAND, OS_CFGTAG_COMPANYNAMESHORT);
    const std::string folder = "/opt/" + std::string(strcmp(brand, "Pilvo") == 0 ? "pilvo" : brand) + "/";
    std::vector<std::string> candidates{folder + OsCfgSetting(OS_CFGTAG_MODELDIRECTORY) + "/lib/libtwaindsm.so"};
    for (const std::string& name : OsCfgListFolder(folder))
        if (name[0] != '.')
            candidates.push_back(folder + name + "/lib/twaindsm/libtwaindsm.so");
    candidates.push_back("/usr/local/lib/libtwaindsm.so");
    candidates.push_back("/usr/local/lib64/libtwaindsm.so");

    memset(path, 0, size);
    const auto found = std::find_if(candidates.begin(), candidates.end(), ConstExists);
    if (found == candidates.end())
        return false;
    COsString::SStrCpy(path, size, found->c_str());
    return *path != 0;
}

// The library stays loaded, and its answer kept, as long as the configuration.
const char* COsCfgImpl::TembraGetReportFunctions()
{
    constexpr size_t kReplySize = 2048;
    static std::mutex s_mutex;
    const std::lock_guard lock(s_mutex);
    OsCfgValues& values = *m_pvalues;
    if (values.m_szTembraFunctions)
        return values.m_szTembraFunctions;

    OsPtr<char> reply(OsAlloc(kReplySize));
    if (!reply) {
        OsLogSerious("allocation failed...");
        return nullptr;
    }
    if (!values.m_posfileTembra)
        values.m_posfileTembra = OsNew<COsFile>();
    if (!values.m_posfileTembra) {
        OsLogSerious("allocation failed...");
        return nullptr;
    }

    char beside[512];
    COsFile::PathSet(beside, sizeof beside, Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_DRIVERPATH));
    size_t folder = 0;
    char* name = nullptr;
    COsFile::PathSplit(beside, &folder, &name);
    beside[folder] = 0;
    COsFile::PathAppend(beside, sizeof beside, "tembra");
    COsFile::PathAppendDll(beside, sizeof beside);
    char installed[512];
    COsCfg::GetPath(installed, sizeof installed, OS_PATH_READABLE_FILE_MODELDIR_TEMBRADLL);

    const auto load = [&values](const char* path) {
        return values.m_posfileTembra->SharedLibraryLoad(path, OS_FILEOPEN_CREATE, nullptr, OS_SHAREFLAG_QUIET) ==
               OS_STS_SUCCESS;
    };
    if (!load(beside) && !load(installed)) {
        COsString::SStrCpy(reply.get(), kReplySize, COsXmlTask::ReportStatusSuccess());
        return values.m_szTembraFunctions = reply.release();
    }

    values.m_pfnTembraEntry =
        reinterpret_cast<const char* (*)(const char*)>(values.m_posfileTembra->SharedLibraryGetProc("TembraEntry"));
    if (!values.m_pfnTembraEntry) {
        OsLogSerious("SharedLibraryGetProc failed...");
        values.m_posfileTembra->SharedLibraryFree();
        return nullptr;
    }
    COsXmlTask* task = OsNew<COsXmlTask>(nullptr, 65536);
    if (!task) {
        OsLogSerious("OsMemNew failed...");
        return nullptr;
    }
    task->StartTask(1, 0, nullptr, nullptr);
    task->StartCommand("interfaceopen", 1);
    task->FinalizeCommand("interfaceopen");
    task->FinalizeTask();
    const char* const answer = values.m_pfnTembraEntry(task->GetTaskBuffer());
    if (answer)
        memcpy(reply.get(), answer, strnlen(answer, kReplySize - 1));
    OsDelete(task);
    return values.m_szTembraFunctions = reply.release();
}
