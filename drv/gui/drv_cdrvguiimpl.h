#pragma once
// The channel to the settings program: its start and stop, the requests that it serves, the messages that it shows, and the
// lock that keeps its requests and the front end's commands apart.
//
// "Gui2Drv" reads documents and serves the few that can't wait, and never takes the interface lock; "DriverGuiDispatcher"
// serves the others in their order, under that lock; "Drv2Gui" writes what anybody has to say.

#include <atomic>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "db/core/db_lookup2.h"
#include "db/core/db_snapshot.h"
#include "dev/dev_types.h"
#include "drv/gui/drv_cdrvtaskmgr.h"
#include "drv/gui/drv_cstamp.h"
#include "drv/gui/drv_guireply.h"

class CDriver;

enum EDRVGUIACTION : int32_t {
    DRV_GUIACTION_AUTOCOLORLEARN = 1,
    DRV_GUIACTION_START = 2,  // answers an EDRVGUISTART
    DRV_GUIACTION_STOP = 3,
    DRV_GUIACTION_UPDATEVALUES = 4,
    DRV_GUIACTION_UPDATEALL = 5,  // after another profile: more than values has changed
    DRV_GUIACTION_MESSAGEMANAGERANDWAITFOROK = 13,
    DRV_GUIACTION_NOGUI = 17,  // 1 while a program is connected
    DRV_GUIACTION_RESETFLAGS = 19,
};

// The argument of the one action that has any.
struct CDrvGuiBase {
    EDEVDLG dialog;
    EDEVMSG message;
    const char* text;
};

enum EDRVGUISTART : int32_t { DRV_GUISTART_SUCCESS = 0, DRV_GUISTART_FAIL = 1, DRV_GUISTART_NOPROGRAM = 2 };

// What the user answered.
enum EDBINFOBUTTON : int32_t { DB_INFOBUTTON_OK = 1, DB_INFOBUTTON_CANCEL = 2, DB_INFOBUTTON_NO = 4 };

// Which of the registered settings a report holds.
enum EDRVREPORT : int32_t {
    DRV_REPORT_ONE = 1,  // the given one; clears all change marks
    DRV_REPORT_ALL = 2,
    DRV_REPORT_DIFFERENT = 3,  // those whose allowed values differ between the bins
    DRV_REPORT_CHANGED = 4,    // the given one, and the later ones with the same change mark
};

class CDrvGuiImpl {
public:
    explicit CDrvGuiImpl(CDriver* driver);
    ~CDrvGuiImpl();
    CDrvGuiImpl(const CDrvGuiImpl&) = delete;
    CDrvGuiImpl& operator=(const CDrvGuiImpl&) = delete;

    // START and STOP without the interface lock, the others with it.
    int Action(EDRVGUIACTION action, CDrvGuiBase* argument);
    // Recursive. It comes after the command lock, which the channel's threads never take.
    void InterfaceLock(const char* name);
    void InterfaceUnlock(const char* name);
    // From any thread. With an answer it waits for the user, and gives the interface lock up meanwhile.
    void MessageManager(EDEVDLG dialog, EDEVMSG message, const char* text, int number, EDEVBUTTONS buttons,
                        EDBINFOBUTTON* answer);

private:
    // A request's handler. The document stands on the request's element; it may be null where a handler calls another.
    using Handler = int(COsXml* request, long long reply);

    // ---- channel ----
    EDRVGUISTART GuiActionStart();
    bool Connect(const char* program);
    void GuiActionStop();
    void DrvGuiDriverToGui();
    bool IsProgramThere();
    bool WriteDocument(const std::string& text);
    void DrvGuiGuiToDriver();
    void Receive(std::string document);
    void Lose(const char* why);
    void CancelForLostProgram();
    void CancelOwnWaits();
    void EndOpenWork();
    void ResetFlags();
    void ReleaseButtons();
    bool IsOver() const { return m_blGuiStopping || m_lost; }
    void Announce(const std::function<void()>& change);  // under the mutex, then wakes every waiter
    // The dispatcher does meanwhile what is urgent.
    void WaitUntil(std::unique_lock<std::mutex>& mutex, const std::function<bool()>& holds);
    bool Await(const std::function<bool()>& done);        // without the interface lock; false when the channel is over
    void UnderInterfaceLock(std::function<void()> work);  // the receiving thread leaves it to the dispatcher, as urgent
    void SuspendHealthCheck() { m_healthsuspended = true; }
    void ResumeHealthCheck() { m_healthsuspended = false; }
    // 1 when the program is lost.
    // The builtins tell the caller's place, also to tools for which std::source_location is none.
    int SendToGui(const DrvGuiReply& reply, const char* file = __builtin_FILE(), int line = __builtin_LINE());
    int SendToGui(const char* file = __builtin_FILE(), int line = __builtin_LINE())
    {
        return SendToGui(Reply(), file, line);
    }

    // ---- message ----
    void MessageManagerClear(EDEVDLG dialog);
    void MessageManagerAndWaitForOk(EDEVDLG dialog, EDEVMSG message, const char* text);
    EDBINFOBUTTON TestInfoBox();
    bool HasAnswer() const;  // these two under the mutex
    void ClearAnswers();
    void NoteAnswer(const std::string& button);
    Handler DispatcherMessageCleared, DispatcherDialogCleared, DispatcherUiReady, DispatcherUiVisible;

    // ---- dispatch ----
    struct Request;
    static const Request* FindRequest(std::string_view name);
    static void* DrvGuiDispatcherProc(void* thread);
    void DrvGuiDispatcher();
    bool ServeDocument(const std::string& text, bool atonce);
    bool ServeRequest(COsXml& document, long long id);
    bool ServeAtOnce(const std::string& text);
    bool IsScanning() const;  // the front end's scan: the scanner and image processing are the scan thread's

    // The calling thread's reply: TaskBegin, CmdStatus, reports, TaskEnd, SendToGui.
    DrvGuiReply& Reply();
    void TaskBegin(long long reply) { Reply().Begin(reply); }
    void CmdStatus(EDRVSTS status) { Reply().Status(status); }
    void TaskEnd() { Reply().End(); }
    int CreateUiTaskReportStatus(long long reply, EDRVSTS status);  // a bare status, sent; leaves Reply() alone
    // A status and what reports adds to Reply(). Answer sends it, too.
    void TaskReports(long long reply, EDRVSTS status, const auto& reports)
    {
        TaskBegin(reply);
        CmdStatus(status);
        reports();
        TaskEnd();
    }
    int Answer(long long reply, EDRVSTS status, const auto& reports)
    {
        TaskReports(reply, status, reports);
        return SendToGui();
    }

    // ---- report: each adds to Reply() ----
    EDBBIN CameraBin();
    std::vector<CDbDatum*> Reported(EDBNOTIFY kind, CDbDatum* first);
    std::vector<CDbDatum*> Registered();
    std::vector<CDbDatum*> Chosen(EDRVREPORT kind, EDBNOTIFY marks, CDbDatum* datum, bool currentbinonly);
    int NumberOf(CDbDatum* datum);
    const char* TextOf(CDbDatum* datum);
    bool ReportValue(CDbDatum* datum);
    bool CreateReportValuesEnum(CDbDatum* datum, const DbLookup2* lookup);
    void ReportContainer(CDbDatum* datum, EDRVREPORT kind);
    int CmdReportValues(EDRVREPORT kind, CDbDatum* datum, bool currentbinonly = false);
    int CmdReportContainers(EDRVREPORT kind, CDbDatum* datum);
    int CmdReportAccesses(CDbDatum* datum, bool currentbinonly = false);  // null: all registered
    void ReportAllValuesAndAccesses(bool currentbinonly = false);
    void ReportChangedValuesAndAccesses();
    void ReportChanges();            // with the allowed values
    void CmdSetContext(EDBBIN bin);  // which no task holds at present
    void CmdReportUndefines();
    void CmdReportWindows();
    void CmdReportAllCameraWindowValues(EDBID id);
    void CmdReportValuesMag();
    void CmdReportLog();  // fetches the chosen log first; nothing when that fails, or during a scan
    int CmdReportImage(const char* report);
    void SendEmptyImage();
    void SendChangedValues();
    void SendAllValues();
    // The reply to a changed setting. Not sent, it stays in Reply().
    int SendDispatcherSetValueReportsToGui(long long reply, EDRVREPORT kind, CDbDatum* datum, bool send = true);

    // ---- query ----
    void ClearRegistration();
    void ReportStampFormats();
    void TaskGet(long long reply);  // the full reply, not sent
    void TaskGetValues(long long reply);
    void TaskGetValuesCurrentBin(long long reply);
    std::string LabelText(const std::string& name);
    void ReportRangeLabels(const std::string& name);
    Handler DispatcherRegister, DispatcherGetRegistered, DispatcherGetValuesRegistered, DispatcherGet, DispatcherGetValues,
        DispatcherGetLabels, DispatcherGetAllCameraWindowValues, DispatcherGetAllVersions, DispatcherQuerySupport,
        DispatcherReportVersionUser, DispatcherGetValuesRegisteredCurrentBin;

    // ---- scan ----
    struct Preview;
    bool RequestOkCancel(bool ok, bool onlyrestore);
    void RaiseButton(const char* button);
    int IssueOk(long long reply);
    int IssueCancel(long long reply);
    void SetPreviewFlag(EDBID id, bool on);
    bool IsAcquiringPreview();
    void PreviewCancel();
    void StopFeeding();
    bool IsFlatbedLearning();
    bool ReadPreviewRequest(COsXml* request);
    EDEVSTS RunPreview(Preview& preview, bool mayrescan);
    EDEVSTS TakePreviewOutput(Preview& preview);
    bool IsShownImage(const char* report);
    void EndShownPreview();
    int ShowPreviewRescanMessage();  // 1 when the user wants a new preview
    Handler DispatcherRequestScan, DispatcherRequestPreview, DispatcherRequestPreviewCancel, DispatcherRequestScanCancel,
        DispatcherRequestOk, DispatcherRequestCancel, DispatcherImageEnd, DispatcherUpdateSuspend, DispatcherUpdateResume;

    // ---- ecdo ----
    bool AskEcdoOwner(const DrvElement& command, long long reply, EDBID_FIRMWARE firmware);
    void NameEcdoColor(const char* name);
    void EndEcdoSession();
    bool AskEcdoOwners(const DrvElement& command, long long reply);
    bool CreateEcdoCustomTask(const char* answer, long long reply);
    Handler DispatchEcdoCustom, DispatcherEcdoCustomBegin, DispatcherEcdoCustomEnd, DispatcherEcdoCustomLearnVariability;

    // ---- set, window, stamp ----
    struct Change;
    struct ChangeList;
    bool DispatchSetValueSubCommand(CDbDatum* datum, const DrvElement& command);
    int SetValue(Change& change, long long reply);
    EDRVSTS ReadValue(Change& change);
    bool IsUnchanged(const Change& change);
    EDRVSTS StoreValue(const Change& change);
    int RefuseValue(const Change& change, EDRVSTS status, long long reply);
    int AnswerValue(long long reply, EDRVSTS status, CDbDatum* datum);
    int AnswerChange(CDbDatum* datum, long long reply);
    void MarkPreview(EDBID id, int number);
    bool AskAboutPreview();
    void RefreshPreview(long long reply);  // when one is due
    void OfferPreview(long long reply);
    int SetProfile(const std::string& name, long long reply);
    bool TakeListElement(ChangeList& list, const DrvElement& element);
    bool TakeListValue(ChangeList& list, const std::string& value);
    bool SetValueLexicon(CDbDatum* datum, const std::string& text);
    int ResetEnum(const char* name, CDbDatum* datum, long long reply);
    int AnswerWindows(long long reply);
    int AnswerStampGraphics(long long reply);
    Handler DispatcherSet, DispatcherSetValue, DispatcherSetValueList, DispatcherReset, DispatcherWindowAdd,
        DispatcherWindowDelete;
    Handler DispatcherStampGraphicAdd, DispatcherStampGraphicDelete, DispatcherStampTextRemember, DispatcherStampTextRestore;

    // ---- maintenance ----
    int AnswerDevice(long long reply, EDEVSTS status);
    int HandOn(const char* answer, long long reply);  // a module's reply, with its own status
    void CmdReportDebug();
    void CmdReportSimulation();
    void CmdReportSimulationModels();
    void CmdReportSimulationInquiry();
    void CmdReportSimulationFlatbed();
    void EndMaintenance();  // a calibration, a diagnostic or a download that the program left open
    Handler DispatcherAutoColorLearn, DispatcherCalibrateBegin, DispatcherCalibrateEnd, DispatcherCalibrateReset,
        DispatcherCalibrateRun, DispatcherClearLog, DispatcherDiagnosticBegin, DispatcherDiagnosticEnd,
        DispatcherDiagnosticRun, DispatcherDownloadBegin, DispatcherDownloadEnd, DispatcherDownloadRun,
        DispatcherGetLogDirectory, DispatcherPassThroughZiriv, DispatcherQuerySimulation, DispatcherResetScanner,
        DispatcherSetDebug, DispatcherSetSimulation;

    // ---- profile ----
    struct ProfileRequest {
        std::string id, text, filename, action;
        bool saveimages = false;  // or shared settings

        // Then no document could name the profile or its picture.
        bool EndsCdata() const { return text.find("]]>") != text.npos || filename.find("]]>") != text.npos; }
    };
    static ProfileRequest DispatchProfile(COsXml* request);
    int RefuseId(const char* complaint, const ProfileRequest& wanted, long long reply);  // a format, for the id
    int AnswerWholeList(long long reply);
    int AnswerNaming(const char* complaint, EOSSTS status, const std::string& name, long long reply);
    int AnswerLogProgress(const ProfileRequest& wanted, long long reply);
    void AddSorterDataToDispatcher(const char* data, const char* type);
    void CmdReportSorter();
    void TaskGetSorter(long long reply);
    void CancelSorterEdit();
    void CmdReportProfiles();
    void CmdReportProfileItem();
    Handler DispatcherCreate, DispatcherDestroy, DispatcherExport, DispatcherGetSorter, DispatcherImport, DispatcherRename,
        DispatcherSortmgrSend;

    CDriver* const m_driver;
    CDatabase* const m_database;
    CDev* const m_dev;

    // The interface lock
    std::mutex m_interface;
    std::atomic<std::thread::id> m_interfaceowner;
    unsigned m_interfacecount = 0;

    // The channel. The mutex guards the rings and the answer; whoever changes what a waiter looks at uses Announce.
    std::mutex m_mutex;
    std::condition_variable m_changed;
    CDrvTaskMgr m_drv2gui, m_gui2drv, m_dispatcher;
    std::deque<std::function<void()>> m_urgent;  // under the mutex: goes before the requests that wait
    COsThread m_program;                         // has no thread: it owns the process
    unsigned long m_programid = 0;
    DrvGuiReply m_dispatcherreply, m_receiverreply, m_otherreply;  // the last under the interface lock
    std::atomic<std::thread::id> m_dispatcherid, m_receiverid;
    unsigned long long m_nextid = 0;
    bool m_started = false;  // the front end's thread only
    std::atomic<bool> m_connected{false}, m_blRequestUiReady{false}, m_visible{false}, m_lost{false};
    std::atomic<bool> m_received{false}, m_served{false};  // the lost program's last document
    std::atomic<bool> m_blGuiStopping{false}, m_healthsuspended{false};
    std::atomic<bool> m_buttonraised{false};
    std::atomic<unsigned> m_dialogs{0};  // the open ones, as bits 1 << EDEVDLG
    bool m_blRequestInfoOkPressed = false, m_blRequestInfoCancelPressed = false, m_blRequestInfoYesPressed = false,
         m_blRequestInfoNoPressed = false;

    // Each button works once, until RESETFLAGS.
    std::atomic<bool> m_blRequestScanPressed{false}, m_blRequestOkPressed{false}, m_blRequestCancelPressed{false},
        m_blRequestPreviewPressed{false}, m_blAutoColorLearnPressed{false}, m_blEcdoCustomLearnPressed{false};
    std::atomic<bool> m_scanended{true};  // no preview image is out

    // Under the interface lock
    DbSnapshot m_kept;                                        // what Cancel goes back to
    bool m_endafterscan = false, m_restoreafterscan = false;  // what the front end's scan has held up
    CDbDatum* m_registered[kDbBins][kDbIds] = {};
    std::vector<std::string> m_undefined[kDbBins];
    std::vector<EDBID> m_camerawindowids;
    bool m_wholelist = false;  // the next profile report holds every profile
    bool m_previewrefresh = false, m_refreshquestion = false, m_updatessuspended = false;
    CStamp m_stamp{m_database};
    int m_diagnostics = 0;  // begun, and not ended
    bool m_downloading = false;
    std::atomic<bool> m_calibrating{false};  // ended without the lock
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
