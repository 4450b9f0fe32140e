#pragma once
// The service in the foreground, for watching it work: it prints its progress until the operator types "q".

#include "apps/velmond/vel_cbackgroundprocess.h"

class CConsoleMode {
public:
    static void Run(EINTERFACELOADTYPE type);
    static void StopWorker(CBackgroundProcess& worker);
};
