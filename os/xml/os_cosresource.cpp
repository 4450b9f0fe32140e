#define OS_UNIT "os_cosresource"

#include "os/xml/os_cosresource.h"

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include <elf.h>
#include <fcntl.h>
#include <strings.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "os/xml/os_resourcecontainer.h"

namespace {

struct ResourceSection {
    uint64_t start = 0;
    uint64_t size = 0;  // 0: the file has none
};

template <class Header, class Section>
ResourceSection ResourceFindSection(const ResourceFile& file)
{
    Header header;
    if (!file.Read(&header, sizeof header, 0) || header.e_shentsize != sizeof(Section) ||
        header.e_shstrndx >= header.e_shnum)
        return {};
    std::vector<Section> sections(header.e_shnum);
    if (!file.Read(sections.data(), sections.size() * sizeof(Section), header.e_shoff))
        return {};
    const Section& names = sections[header.e_shstrndx];
    const std::string wanted = ResourceSectionName();
    char name[16];
    for (const Section& section : sections) {
        if (section.sh_name < names.sh_size && file.Read(name, wanted.size() + 1, names.sh_offset + section.sh_name) &&
            memcmp(name, wanted.c_str(), wanted.size() + 1) == 0 && section.sh_offset <= file.size &&
            section.sh_size <= file.size - section.sh_offset)
            return {section.sh_offset, section.sh_size};
    }
    return {};
}

ResourceSection ResourceFindSection(const ResourceFile& file)
{
    unsigned char identity[EI_NIDENT];
    if (!file.Read(identity, sizeof identity, 0) || memcmp(identity, ELFMAG, SELFMAG) != 0)
        return {};
    return identity[EI_CLASS] == ELFCLASS32 ? ResourceFindSection<Elf32_Ehdr, Elf32_Shdr>(file)
                                            : ResourceFindSection<Elf64_Ehdr, Elf64_Shdr>(file);
}

// An older container is appended to its file, behind everything that the linker wrote.
bool ResourceReadAppended(const ResourceFile& file, ResourceContainer& container)
{
    if (!container.ReadFooter(file, file.size))
        return false;
    OsLogDebug("LoadFooter>>> detected old style footer...");
    if (container.Trailer().u64Flags & kResourceRelative) {
        OsLogDebug("LoadFooter>>> switching to absolute offsets...");
        return container.Place(0, file.size);
    }
    container.start = container.end = file.size;
    for (int slot = 0; slot < kResourceSlots; ++slot)
        if (container.footer.aentry[slot].szName[0])
            container.start = std::min(container.start, container.footer.aentry[slot].u64Offset);
    return true;
}

// A tracked copy of the container with offsets that count from its start.
void* ResourceExtract(const char* path, const ResourceFile& file, const ResourceContainer& container)
{
    const uint64_t size = container.end - container.start;
    OsPtr<char> copy(size >= sizeof(OsResourceFooter) ? OsAlloc(size) : nullptr);
    if (!copy) {
        OsLogError("LoadFooter>>> OsMemAlloc failed...");
        return nullptr;
    }
    if (!file.Read(copy.get(), size, container.start)) {
        OsLogError("LoadFooter>>> OsMemSharedRemap failed...<%s> %d %d", path, static_cast<int>(container.start),
                   static_cast<int>(size));
        return nullptr;
    }
    OsResourceFooter footer = container.footer;
    for (int slot = 0; slot < kResourceSlots; ++slot)
        if (footer.aentry[slot].szName[0])
            footer.aentry[slot].u64Offset -= container.start;
    footer.aentry[kResourceSlots].u64Size = size;
    footer.aentry[kResourceSlots].u64Flags |= kResourceRelative;
    memcpy(copy.get() + size - sizeof footer, &footer, sizeof footer);
    return copy.release();
}

const char* ResourceProcessorOfElf(unsigned char machine)
{
    switch (machine) {
    case 3: return "x86";
    case 8: return "mips64el";
    case 40: return "arm";
    case 62: return "x64";
    case 183: return "arm64";
    default: return "unknown";
    }
}

const char* ResourceProcessorOfPe(const ResourceFile& file, const unsigned char* begin)
{
    uint32_t header;
    uint16_t machine;
    memcpy(&header, begin + 60, sizeof header);
    if (!file.Read(&machine, sizeof machine, uint64_t{header} + 4))
        return "unknown";
    switch (machine) {
    case 0x14C: return "x86";
    case 0x1C0: return "arm";
    case 0x8664: return "x64";
    case 0xAA64: return "arm64";
    default: return "unknown";
    }
}

}  // namespace

// Put together at run time: tools search whole files for the two marks, so neither may stand in one as a literal.
static std::string ResourceMark(const char* begin, const char* middle, const char* end)
{
    return std::string(begin) + middle + end;
}

std::string ResourceTrailerName()
{
    return ResourceMark("@!@", "zor", "@!@");
}

std::string ResourceSectionName()
{
    return ResourceMark(".", "zorzor", "zor");
}

std::string ResourceFullFilename(const char* file)
{
    char path[512] = "";
    if (!file)
        return path;
    if (strcmp(file, OS_RESOURCE_LOCAL) != 0) {
        COsFile::PathAbsolute(path, sizeof path, file);
        return path;
    }
    if (const char* const driver = OsCfgSetting(OS_CFGTAG_DRIVERPATH); *driver)
        return driver;
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FILE_MODULEPATH);
    return path;
}

EOSSTS ResourceLoadFooter(const char* path, const ResourceFile& file, ResourceContainer& container)
{
    if (!file.descriptor) {
        OsLogError("LoadFooter>>> OsFileGetFileInfo failed...%d <%s>", OS_STS_FILE_NOTFOUND, path);
        return OS_STS_FAIL;
    }
    if (ResourceReadAppended(file, container))
        return OS_STS_SUCCESS;
    OsLogDebug("LoadFooter>>> ELF or no footer...");
    const ResourceSection section = ResourceFindSection(file);
    if (section.size == 0) {
        OsLogDebug(
            "LoadFooter>>> failed to find the ELF section footer (this is okay, it just means there's no "
            "resource section in the file)...");
        return OS_STS_NODATA;
    }
    if (!container.ReadFooter(file, section.start + section.size)) {
        OsLogError("LoadFooter>>> we found the ELF section, but couldn't find the footer, this is bad. <%s>", path);
        return OS_STS_FAIL;
    }
    return container.Place(section.start, section.start + section.size) ? OS_STS_SUCCESS : OS_STS_NODATA;
}

// ---- one open resource ----

class COsResourceImpl {
public:
    ~COsResourceImpl() { Unmap(); }

    bool Map(const ResourceFile& file, const OsResourceEntry& entry);
    void Unmap();

    bool m_open = false;
    void* m_data = nullptr;
    uint64_t m_size = 0;
    uint64_t m_offset = 0;

    bool m_listed = false;  // between FindFirst and FindClose
    std::vector<std::string> m_names;
    size_t m_next = 0;

private:
    void* m_window = nullptr;
    size_t m_windowSize = 0;
};

bool COsResourceImpl::Map(const ResourceFile& file, const OsResourceEntry& entry)
{
    if (entry.u64Size == 0 || entry.u64Size > file.size || entry.u64Offset > file.size - entry.u64Size)
        return false;
    const uint64_t start = entry.u64Offset & ~uint64_t{COsMem::GetPageSize() - 1};
    const size_t length = entry.u64Offset + entry.u64Size - start;
    void* const window = mmap(nullptr, length, PROT_READ, MAP_PRIVATE, file.descriptor.Get(), static_cast<off_t>(start));
    if (window == MAP_FAILED)
        return false;
    m_window = window;
    m_windowSize = length;
    m_data = static_cast<char*>(window) + (entry.u64Offset - start);
    m_size = entry.u64Size;
    m_offset = entry.u64Offset;
    return true;
}

void COsResourceImpl::Unmap()
{
    if (m_window)
        munmap(m_window, m_windowSize);
    m_open = false;
    m_window = m_data = nullptr;
    m_size = m_offset = 0;
}

COsResource::COsResource() : m_posresourceimpl(OsNew<COsResourceImpl>()) {}

COsResource::~COsResource()
{
    OsDelete(m_posresourceimpl);
}

EOSSTS COsResource::Open(const char* a_szFile, const char* a_szResourceName, EOSRESOURCETYPE)
{
    OS_FORWARD(m_posresourceimpl, OS_STS_FAIL);
    if (!a_szResourceName) {
        OsLogSerious("a_szResourceName is NULL...");
        return OS_STS_BADARG;
    }
    if (m_posresourceimpl->m_open) {
        OsLogSerious("this osresource is already in use...");
        return OS_STS_FAIL;
    }
    const std::string path = ResourceFullFilename(a_szFile);
    const EOSCFGOSPLATFORM kind = GetFileType(path.c_str(), nullptr, false);
    if (kind == OS_CFGOSPLATFORM_UNKNOWN) {
        OsLogError("file not found...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    if (kind == OS_CFGOSPLATFORM_WINDOWS) {
        m_posresourceimpl->m_open = true;  // its resources aren't ours to read
        return OS_STS_SUCCESS;
    }

    const ResourceFile file(path.c_str());
    ResourceContainer container;
    if (ResourceLoadFooter(path.c_str(), file, container) != OS_STS_SUCCESS)
        return OS_STS_NODATA;
    for (int slot = 0; slot < kResourceSlots; ++slot) {
        const OsResourceEntry& entry = container.footer.aentry[slot];
        if (!entry.szName[0])
            continue;
        OsLogDebug("searching...%02d <%.32s> <%s>", slot, entry.szName, a_szResourceName);
        if (strncasecmp(entry.szName, a_szResourceName, sizeof entry.szName) != 0)
            continue;
        if (m_posresourceimpl->Map(file, entry)) {
            m_posresourceimpl->m_open = true;
            return OS_STS_SUCCESS;
        }
        OsLogDebug("OsMemSharedRemap failed...<%s> <%s> %d %d", path.c_str(), a_szResourceName,
                   static_cast<int>(entry.u64Offset), static_cast<int>(entry.u64Size));
        return OS_STS_NODATA;
    }
    OsLogDebug("FindResource failed...<%s>", a_szResourceName);
    return OS_STS_NODATA;
}

void* COsResource::GetPointer()
{
    OS_FORWARD(m_posresourceimpl, nullptr);
    return m_posresourceimpl->m_data;
}

uint64_t COsResource::GetSize()
{
    OS_FORWARD(m_posresourceimpl, 0);
    return m_posresourceimpl->m_size;
}

uint64_t COsResource::GetOffset()
{
    OS_FORWARD(m_posresourceimpl, 0);
    return m_posresourceimpl->m_offset;
}

void COsResource::Close()
{
    OS_FORWARD(m_posresourceimpl);
    m_posresourceimpl->Unmap();
}

// ---- the list of names ----

EOSSTS COsResource::FindFirst(const char* a_szFile, char* a_szName, size_t a_sizetName, uint64_t* a_pu64Start,
                              uint64_t* a_pu64End, void** a_ppvCopy, uint64_t* a_pu64Size,
                              EOSCFGOSPLATFORM* a_peoscfgosplatform, const char** a_pszProcessor,
                              const char** a_pszPlacement, EOSRESOURCETYPE)
{
    OS_FORWARD(m_posresourceimpl, OS_STS_FAIL);
    const auto set = [](auto* out, auto value) {
        if (out)
            *out = value;
    };
    set(a_pu64Start, 0);
    set(a_pu64End, 0);
    set(a_ppvCopy, nullptr);
    set(a_pu64Size, 0);
    set(a_pszPlacement, "undefined");
    if (a_szName && a_sizetName)
        a_szName[0] = '\0';

    const std::string path = ResourceFullFilename(a_szFile);
    const char* processor = "unknown";
    const EOSCFGOSPLATFORM kind = GetFileType(path.c_str(), &processor, false);
    set(a_peoscfgosplatform, kind);
    set(a_pszProcessor, processor);
    if (kind == OS_CFGOSPLATFORM_UNKNOWN) {
        OsLogError("file not found...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    m_posresourceimpl->m_listed = true;
    m_posresourceimpl->m_names.clear();
    m_posresourceimpl->m_next = 0;
    if (kind == OS_CFGOSPLATFORM_WINDOWS)
        return FindNext(a_szName, a_sizetName);

    const ResourceFile file(path.c_str());
    ResourceContainer container;
    if (ResourceLoadFooter(path.c_str(), file, container) != OS_STS_SUCCESS) {
        OsLogDebug("LoadFooter failed...<%s>", path.c_str());
        return OS_STS_NODATA;
    }
    for (int slot = 0; slot < kResourceSlots; ++slot) {
        const OsResourceEntry& entry = container.footer.aentry[slot];
        if (entry.szName[0])
            m_posresourceimpl->m_names.emplace_back(entry.szName, strnlen(entry.szName, sizeof entry.szName));
    }
    set(a_pszPlacement, !a_pu64Size ? "inaccessible" : "error");
    const bool extracts = a_pu64Start && a_pu64End && a_ppvCopy && a_pu64Size;
    if (!extracts && (a_pu64Start || a_pu64End || a_ppvCopy || a_pu64Size))
        OsLogError("LoadFooter>>> bad arguments...%p %p %p %p", static_cast<void*>(a_pu64Start),
                   static_cast<void*>(a_pu64End), static_cast<void*>(a_ppvCopy), static_cast<void*>(a_pu64Size));
    if (extracts && (*a_ppvCopy = ResourceExtract(path.c_str(), file, container))) {
        *a_pu64Start = container.start;
        *a_pu64End = container.end;
        *a_pu64Size = container.end - container.start;
        set(a_pszPlacement, container.end == file.size ? "appended" : "elf");
    }
    return FindNext(a_szName, a_sizetName);
}

EOSSTS COsResource::FindNext(char* a_szName, size_t a_sizetName)
{
    OS_FORWARD(m_posresourceimpl, OS_STS_FAIL);
    if (!m_posresourceimpl->m_listed) {
        OsLogError("must call FindFirst first...");
        return OS_STS_FAIL;
    }
    if (a_szName && a_sizetName)
        a_szName[0] = '\0';
    if (m_posresourceimpl->m_next >= m_posresourceimpl->m_names.size())
        return OS_STS_ENDOFLIST;
    const std::string& name = m_posresourceimpl->m_names[m_posresourceimpl->m_next++];
    if (a_szName && a_sizetName)
        COsString::SStrCpy(a_szName, a_sizetName, name.c_str());
    return OS_STS_SUCCESS;
}

void COsResource::FindClose()
{
    OS_FORWARD(m_posresourceimpl);
    m_posresourceimpl->m_listed = false;
    m_posresourceimpl->m_names.clear();
}

// ---- versions and kinds of files ----

EOSSTS COsResource::GetVersion(const char* a_szFile, char* a_szVersion, size_t a_sizetVersion, const char* a_szResourceName,
                               bool a_blNoFallback)
{
    if (a_szVersion && a_sizetVersion)
        a_szVersion[0] = '\0';
    if (!a_szFile || !*a_szFile || (strcmp(a_szFile, OS_RESOURCE_LOCAL) != 0 && !COsFile::Exists(a_szFile)))
        return OS_STS_FILE_NOTFOUND;
    if (!a_szVersion || a_sizetVersion == 0)
        return OS_STS_FAIL;

    COsResource resource;
    if (resource.Open(a_szFile, a_szResourceName) != OS_STS_SUCCESS || !resource.GetPointer()) {
        if (!a_blNoFallback)
            return GetVersionInfo(a_szFile, a_szVersion, a_sizetVersion);
        OsLogDebug("Resource %s not found", a_szResourceName ? a_szResourceName : "");
        return OS_STS_NODATA;
    }
    const std::string digits(static_cast<const char*>(resource.GetPointer()),
                             std::min<size_t>(resource.GetSize(), a_sizetVersion - 1));
    COsString::StrConvertVersion(a_szVersion, a_sizetVersion, true, digits.c_str());
    return OS_STS_SUCCESS;
}

EOSSTS COsResource::GetVersionInfo(const char* a_szFile, char* a_szVersion, size_t a_sizetVersion, bool)
{
    if (a_szVersion && a_sizetVersion)
        a_szVersion[0] = '\0';
    const std::string path = ResourceFullFilename(a_szFile);
    char text[1024];
    const char* const identify[] = {"file", path.c_str(), nullptr};
    if (OsCfgReadProgram(identify, text, 512, true) < 0) {
        OsLogDebug("popen failed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    if (!strstr(text, ".Net assembly")) {
        OsLogDebug("Not a .NET assembly so cannot determine version...<%s> <%s>", path.c_str(), text);
        return OS_STS_NODATA;
    }
    const char* const describe[] = {"monodis", "--assembly", path.c_str(), nullptr};
    if (OsCfgReadProgram(describe, text, sizeof text, true) < 0) {
        OsLogDebug("popen failed...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    constexpr std::string_view kLabel = "Version:";
    char* version = strstr(text, kLabel.data());
    if (!version) {
        OsLogDebug("Version: not found...<%s>", path.c_str());
        return OS_STS_FAIL;
    }
    version += kLabel.size();
    version += strspn(version, " \t\r\n");
    version[strcspn(version, " \t\r\n")] = '\0';
    COsString::StrConvertVersion(a_szVersion, a_sizetVersion, true, version);
    return OS_STS_SUCCESS;
}

EOSCFGOSPLATFORM COsResource::GetFileType(const char* a_szFile, const char** a_pszProcessor, bool a_blLogUnknown)
{
    const auto answer = [a_pszProcessor](EOSCFGOSPLATFORM kind, const char* processor) {
        if (a_pszProcessor)
            *a_pszProcessor = processor;
        return kind;
    };
    const ResourceFile file(a_szFile ? a_szFile : "");
    unsigned char begin[64];
    if (!file.Read(begin, sizeof begin, 0))
        return answer(OS_CFGOSPLATFORM_UNKNOWN, "unknown");
    if (memcmp(begin, "MZ", 2) == 0)
        return answer(OS_CFGOSPLATFORM_WINDOWS, ResourceProcessorOfPe(file, begin));
    if (memcmp(begin, ELFMAG, SELFMAG) == 0)
        return answer(OS_CFGOSPLATFORM_LINUX, ResourceProcessorOfElf(begin[18]));
    for (const char* const magic : {"\xCA\xFE\xBA\xBE", "\xCE\xFA\xED\xFE", "\xCF\xFA\xED\xFE"})
        if (memcmp(begin, magic, 4) == 0)
            return answer(OS_CFGOSPLATFORM_MAC, "x64");
    if (a_blLogUnknown)
        OsLogError("GetFileType>>> unrecognized file...(0x%02x 0x%02x 0x%02x 0x%02x)", begin[0], begin[1], begin[2],
                   begin[3]);
    else
        OsLogDebug("GetFileType>>> unrecognized file...(0x%02x 0x%02x 0x%02x 0x%02x)", begin[0], begin[1], begin[2],
                   begin[3]);
    return answer(OS_CFGOSPLATFORM_UNKNOWN, "unknown");
}

EOSSTS COsResource::GetVersionFileDescription(const char* a_szFile, char* a_szDescription, size_t a_sizetDescription)
{
    if (!a_szFile || !a_szDescription || a_sizetDescription == 0) {
        OsLogError("null argument...");
        return OS_STS_BADARG;
    }
    COsString::SStrCpy(a_szDescription, a_sizetDescription, a_szFile);
    return OS_STS_SUCCESS;
}

int COsResource::CheckVersion(const char*, bool, bool)
{
    return 0;
}

// A file's directory is found with a few small reads each time: nothing is kept that could grow old.
void OsResourceCleanupStatic() {}
