#pragma once
// What instances of velmond ask of each other, through the message files "desktop.xml" and "service.xml". Every user may
// write them; no message starts a program.

#include <cstdint>
#include <string>

#include "apps/velmond/vel_cosipc.h"

enum EINTERPROCESSMODE : int32_t {
    VEL_IPCMODE_DESKTOP = 1,
    VEL_IPCMODE_SERVICE = 2,
};

enum EINTERPROCESSDESTINATION : int32_t {
    VEL_IPCDESTINATION_ALL = 1,
    VEL_IPCDESTINATION_SPECIFICUSER = 2,
    VEL_IPCDESTINATION_ALLBUTUS = 3,
};

enum EINTERPROCESSACTION : int32_t {
    VEL_IPCACTION_UNSUPPORTED = 0,
    VEL_IPCACTION_DEBUG = 1,
    VEL_IPCACTION_PAUSE = 2,
    VEL_IPCACTION_START = 3,
    VEL_IPCACTION_STOP = 4,
};

class CInterProcess {
public:
    using Receiver = void (*)(void* context, EINTERPROCESSACTION action, const char* text);

    // The same for every user, also where each has folders of his own.
    static std::string GetFolder();

    // The user is the one who is meant, or the one who isn't.
    static bool Send(EINTERPROCESSMODE mode, EINTERPROCESSDESTINATION destination, EINTERPROCESSACTION action,
                     const char* user);

    // The receiver gets the messages for the program's user, on a thread of their own, until Stop returns.
    bool StartReader(EINTERPROCESSMODE mode, Receiver receiver, void* context);
    void Stop() { m_channel.Stop(); }

private:
    static EINTERPROCESSACTION ParseData(EINTERPROCESSMODE mode, const std::string& body);

    COsIpc m_channel;
};
