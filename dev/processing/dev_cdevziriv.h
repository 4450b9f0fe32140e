#pragma once
// The host of one slot's image-processing library or drvlet program: finds and loads it, sends each command as a task
// document and reads the reply. A session has four: two roles for each of the two slots.

#include "dev/dev_types.h"

class CDatabase;
class COsXmlTask;
struct DevZirivLoadHelperData;
struct DevZirivPod;
struct OsMemList;

class CDevZiriv {
public:
    // name: of the buffers in which each thread finds its replies.
    CDevZiriv(EDEVZIRIV role, EDBID_FIRMWARE firmware, const char* name, CDatabase* database);
    ~CDevZiriv();  // unloads nothing
    CDevZiriv(const CDevZiriv&) = delete;
    CDevZiriv& operator=(const CDevZiriv&) = delete;

    // What the model has
    EDEVSTS CheckForZirivInterfaceOpen();
    EDEVSTS SetConfiguration(EDEVZIRIVCONFIG config, bool inuse, CDevZiriv* drvlethost);
    bool HaveAdfZiriv();
    bool HaveAdfDrvlet();
    bool HaveFlatbedZiriv();
    bool HaveFlatbedDrvlet();
    bool HaveAdfZirivOrDrvlet();
    bool HaveFlatbedZirivOrDrvlet();
    bool HaveZirivAndDrvlet(EDBID_FIRMWARE firmware);
    bool IsSkipImageProcessingZiriv();
    void ResetSkipImageProcessingZiriv();
    // Whether this host takes part in the current scan. With the command scanend the next scan decides anew about skipping
    // it.
    bool UseImageProcessing(const char* command, const char* unused);

    // The partner, and one call of it. The reply holds until the same thread calls the same host again.
    EDEVSTS Load();
    EDEVSTS LoadHelper(DevZirivLoadHelperData* data);
    static void* LoadHelperLaunchpad(void* thread);
    void Unload();
    void UnloadCleanup();
    bool CheckQuarn();
    // From any thread: ends the call that has waited for the partner's reply, or for its start, for so many milliseconds.
    // The partner counts as gone then.
    void GiveUp(int waited = 0);
    // Whether the partner, and the drvlet behind it, can be talked to. Else another one starts, in the same session.
    bool IsReady();
    EDEVSTS Restart(bool held);  // held: the scanner is the session's
    const char* ZuvOrare(COsXmlTask* task, const char* text, bool forwardall, bool lock);
    char* UpdateTaskWithTaskreply(const char* task, const char* reply);  // released by the caller
    EDEVSTS GetFreeMemory(OsMemList* list);

    // Commands
    EDEVSTS InterfaceOpen();
    void InterfaceClose();
    EDEVSTS SessionBegin();
    void SessionEnd();
    EDEVSTS ResourceBegin();
    EDEVSTS ResourceEnd();
    EDEVSTS SetupBegin(bool setupscan);
    EDEVSTS SetupEnd(bool cancel);
    void CheckForZirivSetupScan(bool downloadonly);
    EDEVSTS ScanBegin(int imagebuffercount);
    EDEVSTS ScanEnd(bool force);
    // direct: only this host; else the linked drvlet host too. Busy: the host can't take input yet.
    EDEVSTS SetInput(const char* report, bool direct);
    EDEVSTS SetToggle(const char* report);
    EDEVSTS SetBaffle(const char* report);
    EDEVSTS GetOutput(char* report, int size, bool direct);
    EDEVSTS ImageEnd(const char* filename);
    EDEVSTS MessageRelay(const char* text);
    const char* HipPassThrough(const char* text);
    EDEVSTS GetVersion(CDevZiriv* flatbedhost);

private:
    // Steps of the load
    EDEVSTS LoadLibrary(const char* path);
    EDEVSTS StartPartner(const DevZirivLoadHelperData& data);
    EOSSTS WaitForExit();
    void Kill();

    // Steps of a call
    const char* CallLibrary(const char* text);
    const char* CallPartner(const char* text, bool forwardall);
    bool Send(const char* text);
    bool Receive(char* reply, size_t size, const char* text);
    bool DropOwedReply();
    void GiveUpIfLate(EOSSTS status);

    // Steps of the commands
    int Process(const char* reply, EDBID_FIRMWARE firmware, CDatabase* user, bool scanning = false);
    bool IsAlive();  // logs when it isn't

    DevZirivPod* m_pod = nullptr;
};
