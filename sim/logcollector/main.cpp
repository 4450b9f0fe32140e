// Accepts a single --xmlb64= argument, starts the OS services, runs a log collector in spawned
// mode and looks every 50 ms whether it is exiting.
#define OS_UNIT "logcollector"

// Serves the logs of the application that started it, until the last of its processes has gone.

#include <cstdio>
#include <cstring>

#include <unistd.h>

#include "os/config/os_services.h"
#include "os/core/log/os_coslogcollector.h"

const char* g_szOsXml =
    "<arguments><uniquename>logcollector</uniquename><entity>utility</entity><loglevel>0</loglevel></arguments>";

int main(int argc, char** argv)
{
    if (argc != 2 || strncmp(argv[1], "--xmlb64=", 9) != 0) {
        fprintf(stderr, "usage: logcollector --xmlb64=<what the application says>\n");
        return 1;
    }
    g_OsCfgHinstance = g_szApplicationPath;
    OsServicesStart(nullptr, 0);
    int result = 1;
    {
        // The inner block ends the collector's life before OsServicesStop; a failed Start skips
        // the wait and leaves the result at 1.
        COsLogCollector collector(LOGCOLLECTORMODE_SPAWNED, nullptr);
        if (collector.Start(nullptr, false) == OS_STS_SUCCESS) {
            while (!COsLogCollector::IsExiting())
                usleep(50000);
            collector.Stop();
            result = 0;
        }
    }
    OsServicesStop();
    return result;
}
