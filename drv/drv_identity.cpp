#define OS_UNIT "drv_identity"
// Who the driver is to its own copy of the framework.
#include "os/config/os_services.h"

const char* g_szOsXml =
    "<arguments>\n"
    "\t<uniquename>driver</uniquename>\n"
    "\t<entity>driver</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "</arguments>";
