#define OS_UNIT "os_coscfg"
// The process's environment.

#include <algorithm>
#include <atomic>
#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include <strings.h>
#include <sys/mman.h>
#include <unistd.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"
#include "os/core/os_lasting.h"

namespace {

// To add a variable, the C library moves its table and frees the old one. Another thread of the application may just be
// reading that: its getenv takes no lock of ours. So we add variables in a table of our own, which stays. The copies of the
// framework know it by its head, which shares the first page with the first places.
struct EnvironmentTable {
    uint64_t mark;
    size_t places;
    char newname[496];  // "NAME=", until the variable gets its value
    char* variables[];
};
constexpr uint64_t kEnvironmentMark = 0x7461626C65206F66;
constexpr size_t kEnvironmentPage = 4096;

// A sanitizer would see another block's memory in what lies before a foreign table.
__attribute__((no_sanitize("address", "thread"))) EnvironmentTable* EnvironmentOwnTable()
{
    auto* const table = reinterpret_cast<EnvironmentTable*>(reinterpret_cast<uintptr_t>(environ) & ~(kEnvironmentPage - 1));
    return table->variables == environ && table->mark == kEnvironmentMark ? table : nullptr;
}

EnvironmentTable* EnvironmentMoveToOwnTable(size_t count)
{
    const size_t size =
        (sizeof(EnvironmentTable) + 2 * (count + 1) * sizeof(char*) + kEnvironmentPage) & ~(kEnvironmentPage - 1);
    void* const memory = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (memory == MAP_FAILED)
        return nullptr;
    auto* const table = static_cast<EnvironmentTable*>(memory);
    table->mark = kEnvironmentMark;
    table->places = (size - sizeof(EnvironmentTable)) / sizeof(char*);
    std::copy_n(environ, count, table->variables);
    environ = table->variables;
    return table;
}

// Afterwards the variable exists, and to set it only exchanges its text. Under the environment's lock.
void EnvironmentAdd(const std::string& name)
{
    size_t count = 0;
    while (environ && environ[count])
        ++count;
    EnvironmentTable* table = EnvironmentOwnTable();
    if (!table || count + 1 >= table->places)
        table = EnvironmentMoveToOwnTable(count);
    if (!table || name.size() + 1 >= sizeof table->newname)
        return;  // the C library adds it in its own way
    strcpy(table->newname, (name + "=").c_str());
    table->variables[count + 1] = nullptr;
    std::atomic_ref(table->variables[count]).store(table->newname, std::memory_order_release);
}

}  // namespace

std::string OsCfgEnvText(const char* name)
{
    const OsEnvironmentLock lock;
    const char* const value = getenv(name);
    return value ? value : "";
}

std::vector<std::string> OsCfgCopyEnvironment()
{
    const OsEnvironmentLock lock;
    std::vector<std::string> texts;
    for (char** entry = environ; entry && *entry; ++entry)
        texts.emplace_back(*entry);
    return texts;
}

void OsCfgEnvRemove(const char* prefix)
{
    const OsEnvironmentLock lock;
    std::vector<std::string> names;
    for (char** entry = environ; entry && *entry; ++entry)
        if (strncasecmp(*entry, prefix, strlen(prefix)) == 0)
            names.emplace_back(*entry, strcspn(*entry, "="));
    for (const std::string& name : names)
        unsetenv(name.c_str());
}

EOSSTS COsCfg::SetEnv(const char* name, const char* value)
{
    if (!name || !name[0]) {
        OsLogError("SetEnv bad arg...");
        return OS_STS_BADARG;
    }
    int failed;
    {
        const OsEnvironmentLock lock;
        const bool added = value && !getenv(name) && !strchr(name, '=');
        if (added)
            EnvironmentAdd(name);
        failed = value ? setenv(name, value, 1) : unsetenv(name);
        if (failed && added)
            unsetenv(name);  // its place still has the text that the next new name will use
    }
    if (failed) {
        OsLogError("SetEnv error...<%s> <%s>", name, value ? value : "");
        return OS_STS_LOWMEMORY;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsCfg::SetEnvUtf8ToUnicode(const char* name, const char* value)
{
    return SetEnv(name, value);
}

int COsCfg::ExistEnv(const char* name)
{
    const OsEnvironmentLock lock;
    return name && getenv(name) ? 0 : 1;
}

EOSSTS COsCfg::GetEnv(const char* name, const char* defaultvalue, size_t size, char* value, bool)
{
    if (!name || !name[0]) {
        OsLogError("a_szEnvName is null or empty");
        return OS_STS_BADARG;
    }
    if (!value) {
        OsLogError("a_szValue is null...<%s>", name);
        return OS_STS_BADARG;
    }
    if (size <= 1) {
        OsLogError("a_sizetBytes <= 1...<%s> %d", name, static_cast<int>(size));
        return OS_STS_BADARG;
    }

    const std::string found = OsCfgEnvText(name);
    if (found.size() >= size) {
        OsLogError("GetEnv error...<%s> %d %d", name, static_cast<int>(found.size()), static_cast<int>(size));
        return OS_STS_LOWMEMORY;
    }
    const char* const text = !found.empty() ? found.c_str() : defaultvalue ? defaultvalue : "";
    if (strlen(text) >= size) {
        OsLogError("GetEnv error...<%s> <%s> %d", name, text, static_cast<int>(size));
        return OS_STS_LOWMEMORY;
    }
    strcpy(value, text);
    return OS_STS_SUCCESS;
}

int32_t COsCfg::GetEnvLong(const char* name, int32_t defaultvalue)
{
    if (!name) {
        OsLogSerious("a_szEnvName is null...");
        return 0;
    }
    char value[32];
    const std::string text = std::to_string(defaultvalue);
    return GetEnv(name, text.c_str(), sizeof(value), value) == OS_STS_SUCCESS ? atoi(value) : defaultvalue;
}

bool COsCfg::GetEnvBool(const char* name, bool defaultvalue)
{
    if (!name) {
        OsLogSerious("a_szEnvName is null...");
        return false;
    }
    char value[16];
    if (GetEnv(name, defaultvalue ? "true" : "false", sizeof(value), value) != OS_STS_SUCCESS)
        return defaultvalue;
    if (strcasecmp(value, "false") == 0 || strcmp(value, "0") == 0)
        return false;
    if (strcasecmp(value, "true") == 0 || strcmp(value, "1") == 0)
        return true;
    OsLogSerious("unrecognized value...<%s>, returning default...%d", value, defaultvalue);
    return defaultvalue;
}

// Without a terminal the process counts as a service; velmond is one of its own kind.
bool COsCfg::IsService(bool terminalonly)
{
    static const bool s_blNoTerminal = OsCfgEnvText("TERM").empty();
    return s_blNoTerminal && (terminalonly || (!IsWia() && !IsVelmond()));
}

const char* COsCfg::GetDrvletMode()
{
    static OsLasting<const std::string> s_strMode(OsCfgElement(GetDrvletIdentity(), "mode"));
    return s_strMode->c_str();
}
