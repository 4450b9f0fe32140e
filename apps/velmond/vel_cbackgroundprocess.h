#pragma once
// The service's worker: one thread that takes actions from a queue. "start" loads the library `device` from the program's
// folder and lets it watch the scanners, "pause" unloads it, "stop" ends the worker and with it the process.
//
// The lists that the library writes exist once, and it deletes them when it ends. So one worker at a time has its turn on
// this computer, whoever's it is; the others wait, also one that an instance in the foreground has interrupted. That of
// whoever sits at the desk goes first: another gives way once it is there and asks, never before.

#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>

#include "apps/velmond/vel_cinterprocess.h"
#include "apps/velmond/vel_instance.h"
#include "os/core/threads/os_costhread.h"
#include "os/monitor/os_eventlibrary.h"

enum EACTIONTYPE : int32_t {
    VEL_ACTIONTYPE_PAUSE = 1,
    VEL_ACTIONTYPE_START = 2,
    VEL_ACTIONTYPE_STOP = 3,
};

enum EINTERFACELOADTYPE : int32_t {
    VEL_LOADTYPE_DESKTOP = 1,      // one instance for the computer
    VEL_LOADTYPE_DESKTOPUSER = 2,  // one for each user
    VEL_LOADTYPE_GETSTATUS = 3,    // only asks whether the service is still needed
    VEL_LOADTYPE_SERVICE = 4,      // watches nothing, and unloads when no scanner is configured
};

enum EINTERFACESTATUS : int32_t {
    VEL_INTERFACESTATUS_SUCCESS = 0,
    VEL_INTERFACESTATUS_FAIL = 1,
    VEL_INTERFACESTATUS_NOTNEEDED = 2,
    VEL_INTERFACESTATUS_UNINSTALL = 3,
};

// The main thread owns it. The library's threads and the reader of messages only queue actions.
class CBackgroundProcess {
public:
    CBackgroundProcess();
    ~CBackgroundProcess();
    CBackgroundProcess(const CBackgroundProcess&) = delete;
    CBackgroundProcess& operator=(const CBackgroundProcess&) = delete;

    // Once. One that interrupts has its turn before the user's own service, which then goes on as soon as this one ends.
    int Start(EINTERFACELOADTYPE type, bool interrupts = false);
    bool Stop(int ms = -1);  // and waits for the worker; false when it takes longer
    bool IsBusy() const { return m_busy; }
    void SetAtDesk(bool atdesk);  // whether the user sits there; the watch on his sessions calls it
    void SetInstanceEvent(std::unique_ptr<VelInstance> instance);  // kept until the worker ends

    // While no worker runs. When the library says no, the login script is removed and the instances are stopped.
    bool StillNeeded();
    // Whether the program's user is the only one who is logged in. Else other is somebody who is, if there is one.
    static bool IsActiveUser(std::string& other);

private:
    void SetStartingActionAndIpc();
    void ActionAdd(EACTIONTYPE action);
    void ActionAddReload();
    EACTIONTYPE ActionTake();
    bool ActionIsRestart();
    static void InterProcessCommandLaunchpad(void* worker, EINTERPROCESSACTION action, const char* text);
    void InterProcessCommand(EINTERPROCESSACTION action, const char* text);
    static void* bw_DoWorkLaunchpad(void* thread);
    void bw_DoWork();
    void bw_RunWorkerCompleted();

    // ---- vel_cbackgroundprocess_turn.cpp ----

    bool TakeTurn(int& unused);
    bool AskForTurn();
    bool AwaitTurn();  // false when another action comes first
    void LeaveTurn();

    // ---- vel_cbackgroundprocess_library.cpp ----

    bool DoInterfaceLoad(EINTERFACELOADTYPE type, bool senduser);
    EINTERFACESTATUS InterfaceLoad(EINTERFACELOADTYPE type, bool senduser);
    EINTERFACESTATUS InterfaceOpen(EINTERFACELOADTYPE type);
    void InterfaceUnload();
    bool InterfaceMonitorStart();
    void InterfaceMonitorStop();
    bool InterfaceMonitorSend(const char* ending);
    static const void* InterfaceLexiconEventMethodLaunchpad(const char* xml, void* worker);
    void InterfaceLexiconEventMethod(const char* xml);

    // ---- vel_cbackgroundprocess_user.cpp ----

    // The only user who is logged in; with a wanted name, only when it is he. Else the empty text.
    static std::string GetActiveUser(const char* logprefix, const char* wanted, std::string* other = nullptr);
    void SendCurrentUser();
    void UserChanged(bool loggedin, const std::string& user);

    std::mutex m_lock;
    std::condition_variable m_wake;
    std::deque<EACTIONTYPE> m_actions;
    bool m_quit = false;  // a stop has come: it goes before what waits, and nothing takes it back
    bool m_atdesk = false;
    COsFile m_turn;  // locked from before the library is loaded until it is unloaded

    std::atomic<bool> m_busy = false;
    EINTERFACELOADTYPE m_loadtype = VEL_LOADTYPE_GETSTATUS;
    bool m_interrupts = false;
    std::unique_ptr<VelInstance> m_instance;
    CInterProcess m_messages;

    OsEventLibrary m_library;
    std::string m_monitorcommand;  // "register" or "monitor", which "begin" and "end" are joined to; empty: neither
    bool m_monitoring = false;

    COsThread m_thread;
};
