#pragma once
// The service in the foreground, for watching it work: it prints its progress until the operator types "q".

#include "apps/velmond/vel_cbackgroundprocess.h"

class CConsoleMode {
public:
    static void Run(EINTERFACELOADTYPE type);
    static bool StopWorker(CBackgroundProcess& worker, int ms = -1);  // false when it takes longer
};
