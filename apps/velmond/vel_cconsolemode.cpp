#define OS_UNIT "vel_cconsolemode"

#include "apps/velmond/vel_cconsolemode.h"

#include <cstdio>
#include <iostream>

#include "apps/velmond/vel_cdesktopmode.h"
#include "apps/velmond/vel_cvelmond.h"
#include "apps/velmond/vel_log.h"
#include "os/config/os_coscfg.h"

void CConsoleMode::Run(EINTERFACELOADTYPE type)
{
    const std::string system = COsCfg::InfoGetString(OS_CFGINFO_OS_NAMESTRING, 0, false);
    VelSay("VELMOND v%s %s-%s-%s (%s %s %d-bit)", "1.7", "21", "Jul", "2025", system.substr(0, system.find(' ')).c_str(),
           COsCfg::InfoGetString(OS_CFGINFO_CPU_VENDORSTRING, 0, false),
           static_cast<int>(COsCfg::InfoGetLong(OS_CFGINFO_CPU_PROCESSBITS, 0, false)));
    VelSay("enter 'q' to quit");

    CDesktopMode::GoHome();
    CBackgroundProcess& worker = *CVelmond::GetBackgroundProcess();
    worker.SetAtDesk(true);  // as his own service may be; the next change of the sessions tells
    worker.Start(type, /*interrupts=*/true);
    std::string line;
    do {
        fputs("vel>>> ", stdout);
        fflush(stdout);
    } while (std::getline(std::cin, line) && !OsCfgIsSame(OsCfgTrim(line), "q"));
    StopWorker(worker);
}

bool CConsoleMode::StopWorker(CBackgroundProcess& worker, int ms)
{
    if (worker.IsBusy()) {
        VelSay("console worker being stopped...");
        if (!worker.Stop(ms))
            return false;
        VelSay("console worker stopped");
    }
    return worker.Stop();
}
