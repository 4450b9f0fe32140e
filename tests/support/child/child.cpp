#define OS_UNIT "child"
// A program of the suite that logs as many lines as its argument says, and ends.

#include <cstdlib>

#include "os/config/os_services.h"
#include "os/core/os_habits.h"

const char* g_szOsXml =
    "<arguments><uniquename>child</uniquename><entity>utility</entity><loglevel>0</loglevel></arguments>";

int main(int count, char** arguments)
{
    g_OsCfgHinstance = g_szApplicationPath;
    OsServicesStart(nullptr, 0);
    for (int line = 0; count > 1 && line < atoi(arguments[1]); ++line)
        OsLogProgress("child line %d", line);
    OsServicesStop();
    return 5;
}
