#include "apps/velmond/vel_cvelmond.h"
#include "os/config/os_services.h"

int main(int argc, const char** argv)
{
    g_OsCfgHinstance = g_szApplicationPath;
    return VelMain(argc, argv);
}
