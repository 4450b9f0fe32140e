#include "os/core/os_def.h"

COsMem* g_posmem = nullptr;
COsString* g_posstring = nullptr;
COsLog* g_poslog = nullptr;
COsCfg* g_poscfg = nullptr;
COsLocale* g_poslocale = nullptr;
