#pragma once
// The service as it usually runs: in the background, once for the only user who is logged in, until a signal ends it.

#include "apps/velmond/vel_cbackgroundprocess.h"

class CDesktopMode {
public:
    // First thing in the process. From then on SIGHUP, SIGINT and SIGTERM end Run, and have no other effect.
    static void CatchSignals();
    static int SignalDescriptor();    // is readable once one of them has come; -1 in the modes that they don't end
    static bool AwaitSignal(int ms);  // whether one has come within the time; below 0: without limit
    static int Run(EINTERFACELOADTYPE type);
    // As after a login, wherever the application or the console stands that has started us. The buttons' programs begin
    // there.
    static void GoHome();

    // Asks every other instance to end, or those of other users, and kills what is left after the time (at least 10 s).
    static bool Stop(bool all, int seconds);

private:
    static bool StopViaKill();
    static int DesktopRunning(bool log);  // the process id of another service, or 0
};
