// velmond as the computer's only instance, which no option asks for.

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_cvelmond.h"
#include "os/config/os_services.h"

int main()
{
    g_OsCfgHinstance = g_szApplicationPath;
    CDesktopMode::CatchSignals();
    const AppServices services;
    CVelmond velmond;
    velmond.SetAction(VEL_ACTION_DESKTOP);
    return velmond.Start();
}
