#define OS_UNIT "os_cosresource"
// For developers' tools: changes the container of a file, and takes resources out of it.

#include <strings.h>

#include <algorithm>
#include <cstring>
#include <span>
#include <string>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"
#include "os/xml/os_resourcecontainer.h"

namespace {

constexpr char kUpdateObjCopy[] = "/usr/bin/objcopy";
constexpr int kUpdateObjCopyMs = 60000;
constexpr size_t kUpdateResources = kResourceSlots - 1;  // the first slot stays free

struct UpdateResource {
    std::string name;
    std::string data;
};

// A file's resources in the order of their slots, and where their container lies.
struct UpdateContents {
    enum { None, Appended, Section } placement = None;
    uint64_t start = 0;
    std::vector<UpdateResource> resources;
};

EOSSTS UpdateRead(const std::string& path, UpdateContents& contents)
{
    const ResourceFile file(path.c_str());
    ResourceContainer container;
    const EOSSTS status = ResourceLoadFooter(path.c_str(), file, container);
    if (status == OS_STS_NODATA)
        return OS_STS_SUCCESS;
    if (status != OS_STS_SUCCESS) {
        OsLogError("LoadFooter failed: %d", status);
        return status;
    }
    contents.placement = container.end == file.size ? UpdateContents::Appended : UpdateContents::Section;
    contents.start = std::min(container.start, container.end - sizeof container.footer);
    for (const OsResourceEntry& entry : std::span(container.footer.aentry, kResourceSlots)) {
        if (!entry.szName[0])
            continue;
        std::string data(std::min(entry.u64Size, file.size), '\0');
        if (!file.Read(data.data(), entry.u64Size, entry.u64Offset)) {
            OsLogError("LoadFooter failed: %d", OS_STS_FAIL);
            return OS_STS_FAIL;
        }
        contents.resources.push_back({{entry.szName, strnlen(entry.szName, sizeof entry.szName)}, std::move(data)});
    }
    return OS_STS_SUCCESS;
}

// The used slots are the last ones. With a position, the offsets count from the start of a file that holds it there.
std::string UpdateBuild(const std::vector<UpdateResource>& resources, uint64_t position = 0)
{
    std::string container;
    OsResourceFooter footer{};
    OsResourceEntry* entry = footer.aentry + kResourceSlots - resources.size();
    for (const auto& [name, data] : resources) {
        name.copy(entry->szName, sizeof entry->szName - 1);
        entry->u64Offset = position + container.size();
        entry->u64Size = data.size();
        container += data;
        ++entry;
    }
    ResourceTrailerName().copy(entry->szName, sizeof entry->szName - 1);
    if (position == 0) {
        entry->u64Size = container.size() + sizeof footer;
        entry->u64Flags = kResourceRelative;
    }
    return container.append(reinterpret_cast<const char*>(&footer), sizeof footer);
}

EOSSTS UpdateWrite(const std::string& path, const std::string& data, bool append = false)
{
    const EOSSTS status =
        COsFile::WriteFile(path.c_str(), data.c_str(), /*quiet=*/true, /*flush=*/true, -1, data.size(), append);
    if (status != OS_STS_SUCCESS)
        OsLogError("Write failed...<%s>", path.c_str());
    return status;
}

// What the section is made of.
std::string UpdateSectionFile(const std::string& path)
{
    return std::string(OsCfgFolderOf(path)) + "/resource.txt";
}

void UpdateKeepWithLog(const std::string& path, const std::string& container)
{
    const std::string folder = OsCfgSetting(OS_CFGTAG_LOGDIRECTORY);
    const std::string name(OsCfgNameOf(path));
    OsTimeRecord now;
    char time[32];
    COsTime::GetSystemTime(&now);
    COsTime::GetStringTime(&now, time, sizeof time);
    if (!folder.empty())
        UpdateWrite(folder + "/resource_" + time + "_" + name.substr(0, name.rfind('.')) + ".txt", container);
}

// Replaces, removes or adds one. A new one becomes the first.
EOSSTS UpdateChange(std::vector<UpdateResource>& resources, const char* name, std::string data)
{
    const auto found = std::ranges::find_if(
        resources, [name](const UpdateResource& one) { return strcasecmp(one.name.c_str(), name) == 0; });
    if (found != resources.end() && data.empty()) {
        resources.erase(found);
    } else if (found != resources.end()) {
        found->data = std::move(data);
    } else if (resources.size() >= kUpdateResources) {
        OsLogError("Update ran out of room in the footer...");
        return OS_STS_LOWMEMORY;
    } else if (!data.empty()) {
        resources.insert(resources.begin(), {name, std::move(data)});
    }
    return OS_STS_SUCCESS;
}

// The head of an icon file: a reserved word, the type and the number of images. What is wrong with it, or null.
const char* UpdateCheckIcon(const void* data, uint64_t size, uint16_t& count)
{
    constexpr uint64_t kBytesForEach = 24;
    uint16_t head[3];
    if (!data || size < sizeof head)
        return "invalid parameter";
    memcpy(head, data, sizeof head);
    count = head[2];
    if (head[0] != 0 || head[1] != 1)
        return "Not a valid icon data";
    return size > count * kBytesForEach + sizeof head ? nullptr : "Not enough icon data";
}

}  // namespace

EOSSTS COsResource::Update(const char* a_szFile, const char* a_szResourceName, EOSRESOURCETYPE a_eosresourcetype,
                           uint64_t a_u64Size, void* a_pvData, bool, uint64_t* a_pu64Size, bool a_blSwitchToElf,
                           bool a_blAbsolute)
{
    if (a_pu64Size)
        return UpdateDump(a_szFile, a_szResourceName, a_u64Size, a_pvData, a_pu64Size);
    if (a_blSwitchToElf)
        return UpdateSwitchToElf(a_szFile);

    const std::string path = ResourceFullFilename(a_szFile);
    if (GetFileType(path.c_str(), nullptr, /*a_blLogUnknown=*/false) == OS_CFGOSPLATFORM_UNKNOWN) {
        OsLogError("Update>>> file not found...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    if (a_eosresourcetype != OS_RESOURCETYPE_DATA && a_eosresourcetype != OS_RESOURCETYPE_ICON) {
        OsLogError("Unrecognized resource type: %d", a_eosresourcetype);
        return OS_STS_FAIL;
    }
    if (!a_szResourceName || !*a_szResourceName || strlen(a_szResourceName) >= sizeof OsResourceEntry::szName ||
        (a_u64Size && !a_pvData)) {
        OsLogSerious("bad argument...");
        return OS_STS_BADARG;
    }

    UpdateContents contents;
    if (const EOSSTS status = UpdateRead(path, contents))
        return status;
    std::string data = a_u64Size ? std::string(static_cast<const char*>(a_pvData), a_u64Size) : "";
    if (const EOSSTS status = UpdateChange(contents.resources, a_szResourceName, std::move(data)))
        return status;
    if (UpdateRemoveResource(path.c_str()) != OS_STS_SUCCESS) {
        OsLogError("UpdateRemoveResource failed...");
        return OS_STS_FAIL;
    }
    if (contents.resources.empty())
        return OS_STS_SUCCESS;
    OsLogDebug("Update>>> appending to the binary (old style)");
    return UpdateWrite(path, UpdateBuild(contents.resources, a_blAbsolute ? ResourceFile(path.c_str()).size : 0),
                       /*append=*/true);
}

EOSSTS COsResource::UpdateDump(const char* a_szFile, const char* a_szResourceName, uint64_t a_u64Room, void* a_pvData,
                               uint64_t* a_pu64Size)
{
    if (!a_szFile || !a_szResourceName || !a_pu64Size)
        return OS_STS_BADARG;
    *a_pu64Size = 0;
    COsResource resource;
    if (const EOSSTS status = resource.Open(a_szFile, a_szResourceName)) {
        OsLogError("Update>>> resource <%s> not found in <%s>", a_szResourceName, a_szFile);
        return status;
    }
    *a_pu64Size = resource.GetSize();
    if (!a_pvData || resource.GetSize() > a_u64Room) {
        OsLogDebug("Update>>> buffer too small to get resource <%s> found in <%s>", a_szResourceName, a_szFile);
        return OS_STS_LOWMEMORY;
    }
    std::copy_n(static_cast<const char*>(resource.GetPointer()), resource.GetSize(), static_cast<char*>(a_pvData));
    return OS_STS_SUCCESS;
}

EOSSTS COsResource::UpdateRemoveResource(const char* a_szFile)
{
    const std::string path = ResourceFullFilename(a_szFile);
    UpdateContents contents;
    if (const EOSSTS status = UpdateRead(path, contents);
        status != OS_STS_SUCCESS || contents.placement == UpdateContents::None)
        return status;
    if (contents.placement == UpdateContents::Section)
        return UpdateObjCopy(OS_CFGOSPLATFORM_LINUX, path.c_str(), /*a_blAdd=*/false);
    COsFile file;
    EOSSTS status = file.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    if (status == OS_STS_SUCCESS)
        status = file.SetFilePointer64(OS_FILEPOINTER_BEGIN, static_cast<int64_t>(contents.start));
    return status == OS_STS_SUCCESS ? file.SetEndOfFile() : status;
}

EOSSTS COsResource::UpdateSwitchToElf(const char* a_szFile)
{
    const std::string path = ResourceFullFilename(a_szFile);
    const EOSCFGOSPLATFORM kind = GetFileType(path.c_str(), nullptr, /*a_blLogUnknown=*/false);
    if (kind != OS_CFGOSPLATFORM_LINUX) {
        OsLogError("UpdateSwitchToElf>>> unsupported platform...<%d> <%s>", kind, path.c_str());
        return OS_STS_FAIL;
    }
    UpdateContents contents;
    if (const EOSSTS status = UpdateRead(path, contents);
        status != OS_STS_SUCCESS || contents.placement != UpdateContents::Appended)
        return status;

    const std::string container = UpdateBuild(contents.resources);
    UpdateKeepWithLog(path, container);
    EOSSTS status = UpdateWrite(UpdateSectionFile(path), container);
    if (status == OS_STS_SUCCESS)
        status = UpdateRemoveResource(path.c_str());
    if (status == OS_STS_SUCCESS && (status = UpdateObjCopy(kind, path.c_str(), /*a_blAdd=*/true)) != OS_STS_SUCCESS)
        UpdateWrite(path, container, /*append=*/true);  // the file keeps its resources
    COsFile::Delete(UpdateSectionFile(path).c_str(), OS_FILETYPE_FILE);
    return status;
}

EOSSTS COsResource::UpdateObjCopy(EOSCFGOSPLATFORM a_eoscfgosplatform, const char* a_szFile, bool a_blAdd)
{
    const std::string path = ResourceFullFilename(a_szFile);
    const std::string change = a_blAdd ? "--add-section=" + ResourceSectionName() + "=" + UpdateSectionFile(path)
                                       : "--remove-section=" + ResourceSectionName();
    COsThread objcopy;
    if (a_eoscfgosplatform == OS_CFGOSPLATFORM_LINUX && !path.empty() &&
        objcopy.Spawn(0, kUpdateObjCopy, kUpdateObjCopy, change.c_str(), path.c_str(), nullptr) == OS_STS_SUCCESS &&
        objcopy.SpawnWait(kUpdateObjCopyMs) == OS_STS_SUCCESS && objcopy.SpawnExitCode() == 0)
        return OS_STS_SUCCESS;
    OsLogError("UpdateObjCopy>>> objcopy failed...<%s> <%s>", change.c_str(), path.c_str());
    objcopy.SpawnStop(0);
    return OS_STS_FAIL;
}

EOSSTS COsResource::Dump(const char* a_szFile, const char* a_szResourceName, const char* a_szOutput, bool,
                         EOSRESOURCETYPE a_eosresourcetype)
{
    if (!a_szOutput)
        return OS_STS_BADARG;
    COsResource resource;
    const EOSSTS status = resource.Open(a_szFile, a_szResourceName, a_eosresourcetype);
    if (status == OS_STS_SUCCESS)
        return UpdateWrite(a_szOutput, resource.GetSize()
                                           ? std::string(static_cast<const char*>(resource.GetPointer()), resource.GetSize())
                                           : "");

    // An assembly has its version elsewhere.
    char dotted[64];
    char digits[16];
    if (status != OS_STS_NODATA || strcmp(a_szResourceName, "VERSION") != 0 ||
        GetVersionInfo(a_szFile, dotted, sizeof dotted) != OS_STS_SUCCESS)
        return status;
    COsString::StrConvertVersion(digits, sizeof digits, /*a_blDotted=*/false, dotted);
    return UpdateWrite(a_szOutput, digits);
}

// ---- Icons: no file of this platform has a place for them ----

EOSSTS COsResource::UpdateIcon(const char* a_szFile, const void* a_pvIcon, uint64_t a_u64Size)
{
    return UpdateIconOne(a_szFile, a_pvIcon, a_u64Size, 0);
}

EOSSTS COsResource::UpdateIconOne(const char*, const void* a_pvIcon, uint64_t a_u64Size, unsigned a_uImage)
{
    uint16_t count = 0;
    const char* const fault = UpdateCheckIcon(a_pvIcon, a_u64Size, count);
    OsLogError("%s", fault ? fault : a_uImage >= count ? "no more icons" : "Icon only valid for Windows");
    return OS_STS_FAIL;
}

EOSSTS COsResource::UpdateIconGetIds(const char*)
{
    OsLogError("Icon only valid for Windows");
    return OS_STS_FAIL;
}
