#define OS_UNIT "os_coscfg"
// Facts about the machine and the process. They are collected once and read by item number.

#include <cpuid.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <initializer_list>
#include <memory>
#include <string>
#include <string_view>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr int kPlatformLinux = 3;

constexpr size_t kProcFileSize = 65536;

struct SysProcessor {
    uint32_t index;
    char vendor[16];
    char hypervisor[16];
    char model[64];
    int32_t family;
    int32_t modelNumber;
    int32_t stepping;
    int32_t mhz;
    int32_t cacheKb;
    uint32_t leaf1Ecx;
    uint32_t leaf1Edx;
    uint32_t extendedEcx;
    uint32_t extendedEdx;
};

// Bytes; re-read whenever somebody asks for what is available.
struct SysMemory {
    std::atomic<int64_t> totalPhysical{0};
    std::atomic<int64_t> availablePhysical{0};
    std::atomic<int64_t> totalVirtual{0};
    std::atomic<int64_t> availableVirtual{0};
    std::atomic<int64_t> load{0};
};

struct SysInfo {
    OsCfgRelease release;
    char kernel[16] = "";
    int processorCount = 1;
    std::unique_ptr<SysProcessor[]> processors;
};

// Built aside and then published, so that nobody waits and nobody sees half of it.
std::atomic<SysInfo*> s_oscfgsysteminfo{nullptr};
SysMemory s_sysMemory;
OsCfgOnceText<128> s_sysVolumeSerial;
OsCfgOnceText<512> s_sysHostname;

// 5.15.0-91-generic gives 05150000.
void SysLoadKernel(SysInfo& info)
{
    utsname system{};
    uname(&system);
    std::string digits;
    for (const char* part = system.release; part; part = strchr(part, '.') ? strchr(part, '.') + 1 : nullptr) {
        char number[16];
        snprintf(number, sizeof number, "%02d", atoi(part));
        digits += number;
    }
    digits += "00000000";
    digits.resize(8);
    strcpy(info.kernel, digits.c_str());
}

void SysLoadProcessor(SysProcessor& processor)
{
    unsigned eax = 0;
    unsigned ebx = 0;
    unsigned ecx = 0;
    unsigned edx = 0;
    const auto copy = [](char* to, std::initializer_list<unsigned> registers) {
        for (const unsigned value : registers) {
            memcpy(to, &value, sizeof value);
            to += sizeof value;
        }
    };
    if (!__get_cpuid(0, &eax, &ebx, &ecx, &edx))
        return;
    copy(processor.vendor, {ebx, edx, ecx});

    if (__get_cpuid(1, &eax, &ebx, &ecx, &edx)) {
        processor.family = eax >> 8 & 15;
        processor.modelNumber = eax >> 4 & 15;
        processor.stepping = eax & 15;
        processor.leaf1Ecx = ecx;
        processor.leaf1Edx = edx;
        constexpr unsigned kUnderHypervisor = 1U << 31;
        if (ecx & kUnderHypervisor) {
            __cpuid(0x40000000, eax, ebx, ecx, edx);
            copy(processor.hypervisor, {ebx, ecx, edx});
        }
    }
    if (__get_cpuid(0x80000001, &eax, &ebx, &ecx, &edx)) {
        processor.extendedEcx = ecx;
        processor.extendedEdx = edx;
    }
    char model[49] = "";
    for (unsigned leaf = 0; leaf < 3; ++leaf)
        if (__get_cpuid(0x80000002 + leaf, &eax, &ebx, &ecx, &edx))
            copy(model + 16 * leaf, {eax, ebx, ecx, edx});
    strcpy(processor.model, model + strspn(model, " \t"));
    if (__get_cpuid(0x80000006, &eax, &ebx, &ecx, &edx))
        processor.cacheKb = ecx >> 16;
}

// The clock rate of each processor, as the system measures it.
void SysLoadClockRates(SysInfo& info)
{
    const long size = COsCfg::GetEnvLong("ZOR_FORCECPUINFO", 1000000);
    if (size <= 1)
        return;
    const std::unique_ptr<char[]> text(new (std::nothrow) char[size]);
    if (!text || OsCfgReadText("/proc/cpuinfo", text.get(), size) <= 0)
        return;
    long processor = 0;
    for (const char* line = text.get(); *line;) {
        const char* const colon = strchr(line, ':');
        if (!colon)
            break;
        if (strncmp(line, "processor", 9) == 0)
            processor = strtol(colon + 1, nullptr, 10);
        else if (strncmp(line, "cpu MHz", 7) == 0 && processor >= 0 && processor <= info.processorCount)
            info.processors[processor].mhz = atoi(colon + 1);
        line += strcspn(line, "\n");
        line += strspn(line, "\n");
    }
}

void SysLoadProcessors(SysInfo& info)
{
    info.processorCount = std::max(1, static_cast<int>(sysconf(_SC_NPROCESSORS_ONLN)));
    info.processors.reset(new (std::nothrow) SysProcessor[info.processorCount + 1]{});
    if (!info.processors)
        return;
    SysLoadProcessor(info.processors[0]);
    for (int i = 1; i <= info.processorCount; ++i) {
        info.processors[i] = info.processors[0];
        info.processors[i].index = i;
    }
    SysLoadClockRates(info);
}

const SysInfo& SysGetInfo()
{
    static OsLasting<const SysInfo> s_nothing;
    COsCfgImpl::LoadSystemInfo();
    const SysInfo* const info = s_oscfgsysteminfo.load(std::memory_order_acquire);
    return info ? *info : *s_nothing;
}

const char* SysGetVolumeSerial()
{
    if (const char* const kept = s_sysVolumeSerial.Get())
        return kept;
    char serial[37] = "";
    const std::unique_ptr<char[]> text(new (std::nothrow) char[kProcFileSize]);
    if (text && OsCfgReadText("/proc/mounts", text.get(), kProcFileSize) > 0) {
        constexpr std::string_view kById = "/dev/disk/by-uuid/";
        for (std::string_view rest = text.get(); !rest.empty();) {
            const std::string_view line = rest.substr(0, rest.find('\n'));
            if (line.starts_with(kById) && line.find(" / ") != std::string_view::npos) {
                snprintf(serial, sizeof serial, "%.36s", line.data() + kById.size());
                break;
            }
            rest.remove_prefix(std::min(line.size() + 1, rest.size()));
        }
    }
    const char* const kept = s_sysVolumeSerial.Keep(serial);
    OsLogDebug("OS_CFGINFO_VOLUME_DEVICEID.............<%s>", "/");
    OsLogDebug("OS_CFGINFO_VOLUME_SERIALNUMBER.........<%s>", serial);
    return kept;
}

const char* SysGetHostname()
{
    if (const char* const kept = s_sysHostname.Get())
        return kept;
    char name[512] = "";
    gethostname(name, sizeof name - 1);
    name[strcspn(name, ".")] = 0;
    const char* const kept = s_sysHostname.Keep(name);
    OsLogDebug("OS_CFGINFO_NETWORK_HOSTNAME...........%s", kept);
    return kept;
}

// Which accessors answer an item, and how.
enum : unsigned { kS = 1, kL = 2, kLL = 4, kB = 8, kFresh = 16 /* the memory figures are read again first */ };
using SysText = const char* (*)(const SysInfo&, const SysProcessor*);
using SysNumber = int64_t (*)(const SysInfo&, const SysProcessor&);
struct SysItem {
    EOSCFGINFO item;
    unsigned answers;
    SysText text;
    SysNumber number;
};

#define SYS_NUMBER(expression) nullptr, [](const SysInfo& info, const SysProcessor& cpu) -> int64_t { return expression; }
#define SYS_FLAG(word, bit) SYS_NUMBER(cpu.word >> bit & 1)
#define SYS_TEXT(expression) [](const SysInfo& info, const SysProcessor*) -> const char* { return expression; }, nullptr
#define SYS_CPUTEXT(expression) \
    [](const SysInfo&, const SysProcessor* cpu) -> const char* { return cpu ? expression : "***none***"; }, nullptr

constexpr SysItem kSysItems[] = {
    {OS_CFGINFO_OS_BUILDSTRING, kS, SYS_TEXT("0")},
    {OS_CFGINFO_OS_NAMESTRING, kS, SYS_TEXT(info.release.szName)},
    {OS_CFGINFO_OS_VERSIONSTRING, kS, SYS_TEXT(info.kernel)},
    {OS_CFGINFO_OS_KERNELVERSIONSTRING, kS | kL,
     [](const SysInfo& info, const SysProcessor*) -> const char* { return info.kernel; },
     [](const SysInfo& info, const SysProcessor&) -> int64_t { return strtol(info.kernel, nullptr, 10); }},
    {OS_CFGINFO_OS_DISTRIBUTION, kL | kLL, SYS_NUMBER(info.release.iDistribution)},
    {OS_CFGINFO_RESERVED6, kL | kLL, SYS_NUMBER(0)},
    {OS_CFGINFO_OS_PLATFORM, kL | kLL, SYS_NUMBER(kPlatformLinux)},
    {OS_CFGINFO_RESERVED8, kL | kLL, SYS_NUMBER(0)},
    {OS_CFGINFO_OS_USERNAME, kS, SYS_TEXT(COsCfg::GetUsername(nullptr))},
    {OS_CFGINFO_MEM_TOTALPHYSICAL, kLL, SYS_NUMBER(s_sysMemory.totalPhysical)},
    {OS_CFGINFO_MEM_AVAILABLEPHYSICAL, kLL | kFresh, SYS_NUMBER(s_sysMemory.availablePhysical)},
    {OS_CFGINFO_MEM_TOTALVIRTUAL, kLL, SYS_NUMBER(s_sysMemory.totalVirtual)},
    {OS_CFGINFO_MEM_AVAILABLEVIRTUAL, kLL | kFresh, SYS_NUMBER(s_sysMemory.availableVirtual)},
    {OS_CFGINFO_MEM_TOTALPAGEFILE, kLL, SYS_NUMBER(0)},
    {OS_CFGINFO_MEM_AVAILABLEPAGEFILE, kLL | kFresh, SYS_NUMBER(0)},
    {OS_CFGINFO_MEM_LOAD, kL | kLL | kFresh, SYS_NUMBER(s_sysMemory.load)},
    {OS_CFGINFO_CPU_CACHESIZE, kL | kLL, SYS_NUMBER(cpu.cacheKb)},
    {OS_CFGINFO_CPU_FAMILY, kL | kLL, SYS_NUMBER(cpu.family)},
    {OS_CFGINFO_CPU_IS_FPU, kB | kL | kLL, SYS_FLAG(leaf1Edx, 0)},
    {OS_CFGINFO_CPU_IS_MMX, kB | kL | kLL, SYS_FLAG(leaf1Edx, 23)},
    {OS_CFGINFO_CPU_IS_SSE, kB | kL | kLL, SYS_FLAG(leaf1Edx, 25)},
    {OS_CFGINFO_CPU_IS_SSE2, kB | kL | kLL, SYS_FLAG(leaf1Edx, 26)},
    {OS_CFGINFO_CPU_IS_SSE3, kB | kL | kLL, SYS_FLAG(leaf1Ecx, 0)},
    {OS_CFGINFO_CPU_IS_SSSE3, kB | kLL, SYS_FLAG(leaf1Ecx, 9)},
    {OS_CFGINFO_CPU_IS_SSE41, kB | kL | kLL, SYS_FLAG(leaf1Ecx, 19)},
    {OS_CFGINFO_CPU_IS_SSE42, kB | kL | kLL, SYS_FLAG(leaf1Ecx, 20)},
    {OS_CFGINFO_CPU_IS_SSE4A, kB | kL | kLL, SYS_FLAG(extendedEcx, 6)},
    {OS_CFGINFO_CPU_IS_POPCNT, kB | kL | kLL, SYS_FLAG(leaf1Ecx, 23)},
    {OS_CFGINFO_CPU_IS_3DNOW, kB | kL | kLL, SYS_FLAG(extendedEdx, 31)},
    {OS_CFGINFO_CPU_LEVEL, kL | kLL, SYS_NUMBER(0)},
    {OS_CFGINFO_CPU_MODEL, kL | kLL, SYS_NUMBER(cpu.modelNumber)},
    {OS_CFGINFO_CPU_MHZ, kL | kLL, SYS_NUMBER(cpu.mhz)},
    {OS_CFGINFO_CPU_MODELSTRING, kS, SYS_CPUTEXT(cpu->model)},
    {OS_CFGINFO_CPU_STEPPING, kL | kLL, SYS_NUMBER(cpu.stepping)},
    {OS_CFGINFO_CPU_TOTAL, kL | kLL, SYS_NUMBER(info.processorCount)},
    {OS_CFGINFO_CPU_VENDORSTRING, kS, SYS_CPUTEXT(cpu->vendor)},
    {OS_CFGINFO_CPU_HYPERVENDORSTRING, kS, SYS_CPUTEXT(cpu->hypervisor)},
    {OS_CFGINFO_CPU_PROCESSBITS, kL | kLL, SYS_NUMBER(64)},
    {OS_CFGINFO_CPU_MACHINEBITS, kL | kLL, SYS_NUMBER(64)},
    {OS_CFGINFO_CPU_IS_HYPERTHREADING, kB | kL | kLL, SYS_FLAG(leaf1Edx, 28)},
    {OS_CFGINFO_VOLUME_DEVICEID, kS, SYS_TEXT((SysGetVolumeSerial(), "/"))},
    {OS_CFGINFO_VOLUME_SERIALNUMBER, kS, SYS_TEXT(SysGetVolumeSerial())},
    {OS_CFGINFO_NETWORK_HOSTNAME, kS, SYS_TEXT(SysGetHostname())},
    {OS_CFGINFO_RESERVED44, kL | kLL, SYS_NUMBER(0)},
    {OS_CFGINFO_OS_NAMERAWSTRING, kS, SYS_TEXT(*info.release.szText ? info.release.szText : info.release.szName)},
    {OS_CFGINFO_CPU_VENDORNAMESTRING, kS, SYS_CPUTEXT("")},
};
#undef SYS_NUMBER
#undef SYS_FLAG
#undef SYS_TEXT
#undef SYS_CPUTEXT

// The row of an item that the accessor answers; null, with a message when the caller wants one, for anything else.
const SysItem* SysFindItem(const char* accessor, unsigned answer, EOSCFGINFO item, uint32_t processor, bool log)
{
    const uint32_t count = SysGetInfo().processorCount;
    if (processor >= count) {
        if (log)
            OsLogError("COsCfg::%s: Unsupported...%d %ld >= %ld", accessor, item, static_cast<long>(processor),
                       static_cast<long>(count));
        return nullptr;
    }
    // Items count from 1 without a gap.
    if (item >= 1 && static_cast<size_t>(item) <= std::size(kSysItems) && kSysItems[item - 1].answers & answer)
        return &kSysItems[item - 1];
    if (log)
        OsLogError("COsCfg::%s: Unsupported...%d", accessor, item);
    return nullptr;
}

constexpr bool SysItemsAreInOrder()
{
    for (size_t i = 0; i < std::size(kSysItems); ++i)
        if (kSysItems[i].item != static_cast<int>(i) + 1)
            return false;
    return true;
}
static_assert(SysItemsAreInOrder());

int64_t SysGetNumber(const SysItem* row, uint32_t processor)
{
    static constexpr SysProcessor kNone{};
    const SysInfo& info = SysGetInfo();
    return row ? row->number(info, info.processors ? info.processors[processor] : kNone) : 0;
}

}  // namespace

EOSSTS COsCfgImpl::LoadSystemInfo()
{
    if (s_oscfgsysteminfo.load(std::memory_order_acquire))
        return OS_STS_SUCCESS;
    std::unique_ptr<SysInfo> info(new (std::nothrow) SysInfo);
    if (!info)
        return OS_STS_SUCCESS;
    SysLoadKernel(*info);
    OsCfgFindRelease(info->release);
    SysLoadProcessors(*info);
    LoadMemoryInfo();
    SysInfo* expected = nullptr;
    if (s_oscfgsysteminfo.compare_exchange_strong(expected, info.get(), std::memory_order_acq_rel))
        info.release();
    return OS_STS_SUCCESS;
}

void COsCfgImpl::LoadMemoryInfo()
{
    // Not on the stack: an application's thread may have a small one.
    const std::unique_ptr<char[]> text(new (std::nothrow) char[kProcFileSize]);
    if (!text || OsCfgReadText("/proc/meminfo", text.get(), kProcFileSize) <= 0)
        return;
    const auto kilobytes = [&text](std::string_view key) {
        const std::string_view value = OsCfgLineValue(text.get(), key);
        return value.empty() ? 0 : strtoll(value.data(), nullptr, 10);
    };
    const int64_t total = kilobytes("MemTotal:");
    const int64_t available = kilobytes("MemFree:");
    s_sysMemory.totalPhysical = total * 1024;
    s_sysMemory.availablePhysical = available * 1024;
    s_sysMemory.totalVirtual = kilobytes("SwapTotal:") * 1024;
    s_sysMemory.availableVirtual = kilobytes("SwapFree:") * 1024;
    const int64_t percent = total * 1024 / 100;
    s_sysMemory.load = 100 - (percent ? available * 1024 / percent : s_sysMemory.load.load());
}

void OsCfgCleanupStatic()
{
    delete s_oscfgsysteminfo.exchange(nullptr, std::memory_order_acq_rel);
}

const char* COsCfg::InfoGetString(EOSCFGINFO item, uint32_t index, bool log)
{
    const SysItem* const row = SysFindItem("InfoGetString", kS, item, index, log);
    if (!row)
        return "(nodata)";
    const SysInfo& info = SysGetInfo();
    return row->text(info, info.processors ? &info.processors[index] : nullptr);
}

int64_t COsCfg::InfoGetLongLong(EOSCFGINFO item, uint32_t index, bool log)
{
    const SysItem* const row = SysFindItem("InfoGetLongLong", kLL, item, index, log);
    if (row && row->answers & kFresh)
        COsCfgImpl::LoadMemoryInfo();
    return SysGetNumber(row, index);
}

uint32_t COsCfg::InfoGetLong(EOSCFGINFO item, uint32_t index, bool log)
{
    return static_cast<uint32_t>(SysGetNumber(SysFindItem("InfoGetLong", kL, item, index, log), index));
}

bool COsCfg::InfoGetBool(EOSCFGINFO item, uint32_t index, bool log)
{
    return SysGetNumber(SysFindItem("InfoGetBool", kB, item, index, log), index) != 0;
}

uint32_t COsCfg::NumberOfProcessors()
{
    return InfoGetLong(OS_CFGINFO_CPU_TOTAL, 0, true);
}

bool COsCfg::IsSystemUser()
{
    char name[512] = "";
    GetEnv("USERNAME", nullptr, sizeof name, name);
    return strcasecmp(name, (std::string(SysGetHostname()) + "$").c_str()) == 0;
}
