#pragma once
// Paths and numbers of the configuration as plain values.

#include <cstdlib>
#include <string>

#include "os/config/os_coscfg.h"

// With the model folder in the place of XMODELDIRX. Empty when the kind or the folder is refused.
inline std::string OsCfgPath(EOSPATH kind, const char* model = nullptr)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, kind, model ? "XMODELDIRX" : nullptr, model);
    return path;
}

// COsCfg::TlsSecurityLevel: how a network scanner's web API is asked.
constexpr int kOsTlsOff = 0;
constexpr int kOsTlsTried = 1;
constexpr int kOsTlsRequired = 2;  // nothing goes in the clear

// A setting of this process, decimal or with a base prefix.
inline int OsCfgNumber(EOSCFGTAG tag)
{
    return static_cast<int>(strtol(OsCfgSetting(tag), nullptr, 0));
}
