#define OS_UNIT "velmond"
// Not built yet: it only starts and stops the framework's services.

#include <cstdio>

#include "os/config/os_services.h"

const char* g_szOsXml =
    "<arguments>\n"
    "\t<uniquename>velmond</uniquename>\n"
    "\t<entity>application</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "</arguments>";

int main()
{
    g_OsCfgHinstance = g_szApplicationPath;
    OsServicesStart(nullptr, 0);
    std::fprintf(stderr, "velmond: not built yet\n");
    OsServicesStop();
    return 1;
}
