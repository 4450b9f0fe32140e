#define OS_UNIT "os_coscfg"
// The process's environment.

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include <strings.h>
#include <unistd.h>

#include "os/config/os_coscfg_text.h"
#include "os/config/os_coscfgimpl.h"
#include "os/core/os_habits.h"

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
        failed = value ? setenv(name, value, 1) : unsetenv(name);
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
    static const std::string s_strMode = OsCfgElement(GetDrvletIdentity(), "mode");
    return s_strMode.c_str();
}
