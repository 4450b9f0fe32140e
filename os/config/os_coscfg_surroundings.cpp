#define OS_UNIT "os_coscfg"
// What surrounds the process: its environment as a list, the displays, a terminal window, the file that carries it.

#include <dlfcn.h>
#include <link.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "os/config/os_coscfg.h"
#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/os_process.h"

namespace {

std::mutex s_sysEnvListMutex;
OsCfgEnv* s_sysEnvList;  // one block: the pairs, then the texts
OsCfgOnceText<1024> s_sysVideo;

}  // namespace

void OsCfgFreeEnvList()
{
    const std::lock_guard lock(s_sysEnvListMutex);
    free(s_sysEnvList);
    s_sysEnvList = nullptr;
}

OsCfgEnv* COsCfg::GetEnvList()
{
    OsCfgFreeEnvList();
    OsCfgEnv* list = nullptr;
    {
        const OsEnvironmentLock lock;
        size_t count = 1;
        size_t bytes = 0;
        for (char** entry = environ; entry && *entry; ++entry, ++count)
            bytes += strlen(*entry) + 1;
        list = static_cast<OsCfgEnv*>(calloc(1, count * sizeof(OsCfgEnv) + bytes));
        if (list) {
            OsCfgEnv* pair = list;
            char* text = reinterpret_cast<char*>(list + count);
            for (char** entry = environ; entry && *entry; ++entry) {
                const size_t length = strlen(*entry);
                memcpy(text, *entry, length + 1);
                char* const equals = strchr(text, '=');
                if (equals != text && length > 0) {
                    if (equals)
                        *equals = 0;
                    *pair++ = {text, equals ? equals + 1 : ""};
                }
                text += length + 1;
            }
            *pair = {"", ""};
        }
    }
    if (!list) {
        OsLogSerious("allocation failed...");
        return nullptr;
    }
    const std::lock_guard lock(s_sysEnvListMutex);
    free(std::exchange(s_sysEnvList, list));
    return list;
}

const char* COsCfg::GetVideoInfo()
{
    if (const char* const kept = s_sysVideo.Get())
        return kept;
    constexpr size_t kOutputSize = 65536;
    const std::unique_ptr<char[]> output(new (std::nothrow) char[kOutputSize]);
    const char* const command[] = {"lshw", "-quiet", "-C", "display", nullptr};
    std::string text = "<reportvideoinfo>";
    if (output && OsCfgReadProgram(command, output.get(), kOutputSize, true) > 0) {
        constexpr std::string_view kEnd = "</reportvideoinfo>";
        std::string product;
        std::string vendor;
        char* state = nullptr;
        for (const char* line = strtok_r(output.get(), "\r\n", &state); line; line = strtok_r(nullptr, "\r\n", &state)) {
            const char* const value = strstr(line, ": ");
            if (!value)
                continue;
            if (strcasestr(line, "product:"))
                product.assign(value + 2, strnlen(value + 2, 63));
            else if (strcasestr(line, "vendor:"))
                vendor.assign(value + 2, strnlen(value + 2, 63));
            if (product.empty() || vendor.empty())
                continue;
            const std::string adapter =
                "<videoinfo><description><![CDATA[" + vendor + " " + product + "]]></description></videoinfo>";
            if (text.size() + adapter.size() + kEnd.size() < 1024)
                text += adapter;
            product.clear();
            vendor.clear();
        }
    }
    text += "</reportvideoinfo>";
    return s_sysVideo.Keep(text.c_str());
}

bool COsCfg::IsVirtualMachine()
{
    const char* const video = GetVideoInfo();
    for (const char* const maker : {"vmware", "hyper-v", "vbox", "citrix"})
        if (strcasestr(video, maker))
            return true;
    return false;
}

bool COsCfg::CreateConsole(int count, char** arguments, bool sudo, bool force)
{
    if (count < 2 || !arguments || (isatty(STDOUT_FILENO) && !force))
        return false;
    constexpr const char* kTerminals[] = {"/usr/bin/mate-terminal", "/usr/bin/gnome-terminal", "/usr/bin/konsole",
                                          "/usr/bin/xterm"};
    const auto terminal =
        std::find_if(std::begin(kTerminals), std::end(kTerminals), [](const char* path) { return access(path, F_OK) == 0; });
    if (terminal == std::end(kTerminals))
        return false;

    constexpr size_t kMaxArguments = 64;
    std::vector<char*> command{const_cast<char*>(*terminal), const_cast<char*>("-e")};
    if (sudo)
        command.push_back(const_cast<char*>("sudo"));
    for (int i = 1; i < count && arguments[i] && command.size() + 1 < kMaxArguments; ++i)
        command.push_back(arguments[i]);
    command.push_back(nullptr);
    pid_t child = 0;
    if (const int error = OsStartProgram(child, command.data()))
        OsLogError("can't start the terminal...%d <%s>", error, *terminal);
    return true;
}

void* COsCfg::GetHmodule()
{
    const std::atomic_ref<void*> instance(g_OsCfgHinstance);
    void* handle = instance.load(std::memory_order_acquire);
    if (handle == g_szApplicationPath)
        return nullptr;
    if (!handle) {
        // The loader's own record serves as handle; keeping the file open once more would keep it from being unloaded.
        Dl_info file{};
        link_map* object = nullptr;
        const int found = dladdr1(reinterpret_cast<const void*>(&g_oscfglocatorfunction), &file,
                                  reinterpret_cast<void**>(&object), RTLD_DL_LINKMAP);
        COsLog::Assert(found != 0 && object);
        // A library that the program was linked with can't be searched before somebody has opened it.
        if (void* const opened = found ? dlopen(file.dli_fname, RTLD_LAZY | RTLD_NOLOAD) : nullptr)
            dlclose(opened);
        handle = object;
        instance.store(handle, std::memory_order_release);
    }
    return handle;
}

bool COsCfg::IsLibrary()
{
    return std::atomic_ref<void*>(g_OsCfgHinstance).load(std::memory_order_acquire) != g_szApplicationPath;
}
