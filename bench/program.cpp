// Makes the bench program one of the suite's programs.

#include "os/config/os_services.h"

const char* g_szOsXml =
    "<arguments><uniquename>bench</uniquename><entity>application</entity><loglevel>0</loglevel></arguments>";

[[gnu::constructor]] static void SayProgram()
{
    g_OsCfgHinstance = g_szApplicationPath;
}
