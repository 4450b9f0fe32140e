#include "apps/tarnix/trx_ctarnix.h"
#include "os/config/os_services.h"

int main(int argc, const char** argv)
{
    g_OsCfgHinstance = g_szApplicationPath;
    return TrxMain(argc, argv);
}
