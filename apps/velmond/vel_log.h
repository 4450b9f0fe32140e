#pragma once
// Lines of the log that the console mode also prints.

#include "os/core/os_habits.h"

#define VelSay(...) OsLogAt(OS_LOG_DEBUG | OS_LOG_CONSOLE, __VA_ARGS__)
#define VelSayDebug(...) OsLogDebugAt(OS_LOG_DEBUG | OS_LOG_CONSOLE, __VA_ARGS__)

inline const char* VelTruth(bool truth)
{
    return truth ? "true" : "false";
}
