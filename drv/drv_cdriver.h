#pragma once
// One session of a front end with one scanner: its database, its device, and the state that decides which commands are
// allowed. One per process, because the database's settings are process-wide.

#include <atomic>

#include "dev/data/dev_devicelog.h"
#include "dev/dev_types.h"
#include "drv/drv_cdrvassistant.h"
#include "os/core/threads/os_costhread.h"

class CDatabase;
class CDev;
class CDrvGuiImpl;
class CDrvProcessCommands;
class COsXmlTask;
class DrvTurns;

enum EDRVSCANTYPE : int32_t { DRV_SCANTYPE_NORMAL = 1, DRV_SCANTYPE_PREVIEW = 2, DRV_SCANTYPE_AUTOCOLORLEARN = 3 };

class CDriver {
public:
    // Process and Close are called in the caller's turn. A scan that goes on by itself takes one, too.
    CDriver(const char* interfaceopen, DrvTurns& turns);
    ~CDriver();
    CDriver(const CDriver&) = delete;
    CDriver& operator=(const CDriver&) = delete;
    bool IsWhole() const;  // else memory ran out while it was made, and it can only be deleted

    // The reply stands until the next call. One call at a time.
    const char* Process(const char* task);
    // Ends scan and session while the device still knows that there is one. Before the destruction, whoever causes it.
    void Close();

    // These run beside a command. Their replies stand until the next of them.
    const char* GetDriverEvent(const char* task);
    const char* ScanRequestStop(const char* task);
    void CancelScan();  // so that a command which waits for an image returns

    EDRVSTATE GetState() const { return m_state; }
    void SetState(EDRVSTATE state);
    CDatabase* GetDatabase() { return m_database; }
    CDev* GetDev() { return m_dev; }
    CDrvGuiImpl* GetGui() { return m_gui; }

    // The lasting lock on the scanner, from resourcebegin or scanbegin on.
    EDEVSTS HoldScanner();
    void FreeScanner();

    // For the commands, the user-interface channel and the device session
    CDrvAssistant* GetDrvAssistant() { return &m_assistant; }
    EDEVSTS ScanBegin(EDRVSCANTYPE type, bool again);
    // The front end's scan, begun by the settings program. The next output tells the front end of a failure.
    EDEVSTS ScanBeginUnasked();
    void ScanEnd(bool gui, bool unused);
    EDEVSTS GetOutput(char* report, int size, int* images, int* pages, int* pageimages);
    void SetGotImage() { m_gotimage = true; }
    bool NeedRescanFromFlatbed();
    // Whether that status of a scan is its flatbed accessory's, while the scanner itself is there.
    bool IsFlatbedGone(EDEVSTS status);
    EDEVSTS AutoColorLearn();
    void CmdReportWindowList(bool unused, COsXmlTask* task);
    DeviceLog* GetDeviceLog() { return &m_devicelog; }

private:
    static EOSSTS FirstImage(void* driver);
    static EOSSTS PnpChange(void* data);
    static EOSSTS FlatbedAfterAdf(void* driver);
    void ScanFromFlatbed();
    static void Message(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons);
    friend class CDrvProcessCommands;  // opens the device with these callbacks

    // In the order of their creation; destroyed in reverse.
    COsXmlTask* m_reply;       // answers before or without the database
    COsXmlTask* m_eventreply;  // its own buffer: events are asked for while a command runs
    CDatabase* m_database;
    CDrvProcessCommands* m_commands;
    CDev* m_dev;
    CDrvGuiImpl* m_gui;
    CDrvAssistant m_assistant;
    std::atomic<EDRVSTATE> m_state{DRV_STATE_CLOSED};

    DrvTurns& m_turns;
    COsThread m_adftoflatbed;
    std::atomic<bool> m_flatbedcomes{false};              // that thread has been started
    std::atomic<EDEVSTS> m_scanfailure{DEV_STS_SUCCESS};  // of a begin that no command asked for: the next output

    enum class Setup { kNone, kRuns, kAsked };  // of ScanBeginUnasked; asked: the front end wanted output meanwhile
    std::atomic<Setup> m_setup{Setup::kNone};

    DeviceLog m_devicelog{};
    std::atomic<int> m_nextid{0};
    std::atomic<bool> m_gotimage{false};
    bool m_asksinvain = false;                  // the latest command found no image
    std::atomic<bool> m_imageannounced{false};  // until the queue was found empty again
    bool m_held = false;
};
