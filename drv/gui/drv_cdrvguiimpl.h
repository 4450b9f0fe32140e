#pragma once
// The channel to the settings program: its start and stop, the messages that it shows, and the lock that keeps its requests
// and the front end's commands apart.

#include "dev/dev_types.h"

class CDriver;
class CDrvGuiBase;

enum EDRVGUIACTION : int32_t {
    DRV_GUIACTION_AUTOCOLORLEARN = 1,
    DRV_GUIACTION_START = 2,
    DRV_GUIACTION_STOP = 3,
    DRV_GUIACTION_UPDATEVALUES = 4,
    DRV_GUIACTION_MESSAGEMANAGERANDWAITFOROK = 13,
    DRV_GUIACTION_NOGUI = 17,
    DRV_GUIACTION_RESETFLAGS = 19,
};

// What the user answered.
enum EDBINFOBUTTON : int32_t { DB_INFOBUTTON_OK = 1, DB_INFOBUTTON_CANCEL = 2, DB_INFOBUTTON_NO = 4 };

class CDrvGuiImpl {
public:
    explicit CDrvGuiImpl(CDriver* driver);
    ~CDrvGuiImpl();
    CDrvGuiImpl(const CDrvGuiImpl&) = delete;
    CDrvGuiImpl& operator=(const CDrvGuiImpl&) = delete;

    int Action(EDRVGUIACTION action, CDrvGuiBase* argument);
    void InterfaceLock(const char* name);
    void InterfaceUnlock(const char* name);
    void MessageManager(EDEVDLG dialog, EDEVMSG message, const char* text, int number, EDEVBUTTONS buttons,
                        EDBINFOBUTTON* answer);
};

// Keeps the settings program's requests away from the database.
class DrvInterfaceScope {
public:
    DrvInterfaceScope(CDrvGuiImpl* gui, const char* name) : m_gui(gui), m_name(name) { m_gui->InterfaceLock(m_name); }
    ~DrvInterfaceScope() { m_gui->InterfaceUnlock(m_name); }
    DrvInterfaceScope(const DrvInterfaceScope&) = delete;
    DrvInterfaceScope& operator=(const DrvInterfaceScope&) = delete;

private:
    CDrvGuiImpl* m_gui;
    const char* m_name;
};
