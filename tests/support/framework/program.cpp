/*
 * Gives the test program its identity text, sets the program handle before main through a
 * constructor, and keeps ZOR_DEBUG set while the services run.
 */
#include "tests/support/framework/program.h"

#include <cstdlib>

const char* g_szOsXml =
    "<arguments><uniquename>test</uniquename><entity>application</entity><loglevel>0</loglevel></arguments>";

[[gnu::constructor]] static void SayProgram()
{
    g_OsCfgHinstance = g_szApplicationPath;
}

OsTestServices::OsTestServices(int debug)
{
    setenv("ZOR_DEBUG", std::to_string(debug).c_str(), 1);
    OsServicesStart(nullptr, 0);
}

OsTestServices::~OsTestServices()
{
    OsServicesStop();
    unsetenv("ZOR_DEBUG");
}
