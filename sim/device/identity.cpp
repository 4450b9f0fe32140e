// Who the module is when it starts its services.

#include "os/config/os_services.h"

const char* g_szOsXml =
    "<arguments>\n"
    "\t<uniquename>device</uniquename>\n"
    "\t<entity>utility</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "\t<version>\n"
    "\t\t<major>1</major>\n"
    "\t\t<minor>0</minor>\n"
    "\t\t<patch>0</patch>\n"
    "\t\t<build>0</build>\n"
    "\t\t<year>2025</year>\n"
    "\t\t<month>7</month>\n"
    "\t\t<day>21</day>\n"
    "\t</version>\n"
    "</arguments>";
