// Holds one scanner session together: it makes and destroys the database, the device, the command
// processor and the settings-window channel, and keeps the state by which commands are allowed.
// Process hands a task to m_commands, whose handlers come back to ScanBegin, GetOutput and ScanEnd
// here. GetDriverEvent and ScanRequestStop fill a buffer of their own, so that they can run beside
// a command. A scan that no command began leaves its failure in m_scanfailure for the next
// GetOutput. When the feeder was empty, a thread waits for its turn and scans from the flatbed.
#define OS_UNIT "drv_cdriver"

#include "drv/drv_cdriver.h"

#include <chrono>
#include <cstring>
#include <string>
#include <thread>

#include "db/core/database/db_cdatabase.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdrvprocesscommands.h"
#include "drv/drv_text.h"
#include "drv/drv_turns.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr uint32_t kReplyBytes = 393216;
constexpr uint32_t kEventReplyBytes = 65536;
constexpr int kLogWithoutSession = 9;

// For the device's message procedure, which gets no argument.
std::atomic<CDrvGuiImpl*> s_drvGui{nullptr};

// An id that the database doesn't support is passed over silently, so callers needn't ask first.
void SetIfSupported(CDatabase* database, EDBID id, int value)
{
    if (database->IsIdSupported(id))
        database->SetCurrentLongFromId(id, value, false);
}

}  // namespace

// The members are made in the header's order, so the database exists before the device that gets
// it. The helpers receive a pointer to a half-built object: their constructors may keep it, but
// not yet use what is set later, such as m_state or m_turns.
CDriver::CDriver(const char* interfaceopen, DrvTurns& turns)
    : m_reply(OsNew<COsXmlTask>(nullptr, kReplyBytes)), m_eventreply(OsNew<COsXmlTask>(nullptr, kEventReplyBytes)),
      m_database(OsNew<CDatabase>(interfaceopen)), m_commands(OsNew<CDrvProcessCommands>(this)),
      m_dev(OsNew<CDev>(m_database, this, FlatbedAfterAdf, /*data=*/nullptr, /*dataout=*/nullptr)),
      m_gui(OsNew<CDrvGuiImpl>(this)), m_turns(turns)
{
    s_drvGui = m_gui;
}

// An XML task can exist without its buffer, so the buffers are tested as well. The order matters:
// each pointer is tested before it is used.
bool CDriver::IsWhole() const
{
    return m_reply && m_reply->GetTaskBuffer() && m_eventreply && m_eventreply->GetTaskBuffer() && m_database &&
           m_database->IsWhole() && m_commands && m_dev && m_gui;
}

// Close must have run: its ScanEnd stops the flatbed thread, which uses the objects deleted here.
// s_drvGui goes first, so that Message no longer finds a channel that is about to vanish.
CDriver::~CDriver()
{
    s_drvGui = nullptr;
    OsDelete(m_gui);
    OsFree(m_devicelog.text);
    OsFree(m_devicelog.names);
    OsDelete(m_dev);
    OsDelete(m_commands);
    OsDelete(m_database);
    OsDelete(m_eventreply);
    OsDelete(m_reply);
    SetState(DRV_STATE_CLOSED);
}

void CDriver::SetState(EDRVSTATE state)
{
    m_state = state;
    if (g_poslog)
        g_poslog->SetDsState(state == DRV_STATE_CLOSED ? kLogWithoutSession : static_cast<int>(state));
}

const char* CDriver::Process(const char* task)
{
    // While a scan waits for paper, a front end may ask for images all night: only its first vain question is logged.
    const bool asksagain = m_asksinvain && DrvCommandOf(task) == "getoutput";
    if (!asksagain)
        OsLogProgress("<APP2DRV>%s</APP2DRV>", task);
    const char* const reply = m_commands->Process(task);
    m_asksinvain = strstr(reply, "<status>noimageready</status>");
    // The reply that ends a wait is logged although its question wasn't. Of three getoutputs that
    // bring nothing, nothing and an image, the first is logged with its reply, the second not at
    // all, and the third with its reply only.
    if (!asksagain || !m_asksinvain)
        OsLogProgress("<DRV2APP>%s</DRV2APP>", reply);
    return reply;
}

// The interface closes last, because the steps before it still call the device. ScanEnd may leave
// the state at held, but the lock itself is given back by FreeScanner.
void CDriver::Close()
{
    m_gui->Action(DRV_GUIACTION_STOP, nullptr);
    ScanEnd(false, false);
    m_dev->EndMaintenance();
    FreeScanner();
    m_dev->InterfaceClose();
}

// Beside a command

const char* CDriver::GetDriverEvent(const char* task)
{
    m_dev->GetDriverEvent(m_eventreply);
    // The ids come from the same counter as those of the commands, which may be running on another
    // thread; that is why it is atomic.
    m_eventreply->SetId(++m_nextid);
    m_eventreply->SetReplyId(COsXmlTask::GetTaskId(task));
    return m_eventreply->IsError(true) ? COsXmlTask::ReportStatusFail() : m_eventreply->GetTaskBuffer();
}

// Asks the same table as the commands do, but doesn't change the state: the front end still has to
// end the scan with scanend.
const char* CDriver::ScanRequestStop(const char* task)
{
    const char* word = "invalidstate";
    if (CDrvProcessCommands::IsAllowed("scanrequeststop", m_state)) {
        m_gotimage = true;  // the user doesn't want the flatbed's image either
        const EDEVSTS status = m_dev->ScanRequestStop(DEV_STOPACTION_STOPFEEDING);
        word = m_dev->GetLexiconStatus(status);
    }
    m_eventreply->Clear();
    m_eventreply->StartTask(++m_nextid, COsXmlTask::GetTaskId(task), word, nullptr);
    m_eventreply->FinalizeTask();
    return m_eventreply->GetTaskBuffer();
}

void CDriver::CancelScan()
{
    m_dev->ScanRequestStop(DEV_STOPACTION_CANCEL);
}

// The lasting lock

EDEVSTS CDriver::HoldScanner()
{
    // Holding twice counts once, so a single FreeScanner gives the scanner back. m_held is set
    // only on success, else FreeScanner would end a lock that was never taken.
    if (m_held)
        return DEV_STS_SUCCESS;
    if (m_dev->IsCalibrating())
        return DEV_STS_BUSY;
    const EDEVSTS status = m_dev->ResourceBegin(false);
    m_held = status == DEV_STS_SUCCESS;
    return status;
}

void CDriver::FreeScanner()
{
    if (!m_held)
        return;
    m_dev->ResourceEnd();
    m_held = false;
}

// Scanning

EDEVSTS CDriver::ScanBegin(EDRVSCANTYPE type, bool again)
{
    if (m_dev->IsCalibrating())
        return DEV_STS_BUSY;
    // Once the state tells of this scan, the front end may have stopped it.
    if (m_state < DRV_STATE_SCANNING)
        m_dev->ScanForgetStop();
    if (m_dev->ScanIsScanning()) {
        if (m_state >= DRV_STATE_SCANNING)
            return DEV_STS_BUSY;
        m_dev->ScanEnd();  // a preview whose image was never released
    }
    // What the last scan left would mislead this one: an old m_scanfailure would be the answer to
    // the next GetOutput, and a set m_imageannounced would swallow the first event. m_flatbedcomes
    // stays as it is, because the flatbed's scan begins here too and mustn't start that thread
    // again.
    m_database->ClearDbState(DB_STATE_ASSISTANT);
    m_gotimage = false;
    m_imageannounced = false;
    m_scanfailure = DEV_STS_SUCCESS;
    m_database->ConfigDelete("zirivstatusinfo", DB_CONFIGTARGET_MODEL);

    // Restored on failure. A caller that has set the scanning state beforehand gets that one back
    // and has to lower it itself if it wants to.
    const EDRVSTATE before = m_state;
    SetIfSupported(m_database, DB_ID_PREVIEWMODE, type == DRV_SCANTYPE_PREVIEW ? kDbTrue : kDbFalse);
    if (type == DRV_SCANTYPE_AUTOCOLORLEARN)
        m_database->SetDbState(DB_STATE_SCANLEARN);
    // Before the set-up: it asks whether there is paper, which only a scan can tell on models without a sensor.
    if (type == DRV_SCANTYPE_NORMAL)
        SetState(DRV_STATE_SCANNING);
    // A preview's thread may still announce its end when other events are let through again.
    m_dev->AllowNotifyImageAvailable(type == DRV_SCANTYPE_NORMAL);
    // Registered before the device begins, so that the first image finds the callback in place.
    m_dev->RegisterFirstImageCallback(FirstImage, this);

    EDEVSTS status = m_dev->SetAttributes(false, again);
    if (status == DEV_STS_SUCCESS)
        status = m_dev->ScanBegin();
    if (status == DEV_STS_SUCCESS)
        return status;
    m_database->ClearDbState(DB_STATE_SCANLEARN);
    SetState(before);
    if (status == DEV_STS_DISCONNECTED && !IsFlatbedGone(status))
        m_dev->SetDriverEvent(DEV_EVENT_DEVICEOFFLINE, nullptr, kDevNoModule);
    return status;
}

EDEVSTS CDriver::ScanBeginUnasked()
{
    // Set before the state allows getoutput, so that one which comes during the set-up is told to
    // wait and doesn't reach the device.
    m_setup = Setup::kRuns;
    m_dev->ScanForgetStop();
    SetState(DRV_STATE_SCANNING);
    m_dev->AllowNotifyImageAvailable(true);  // of a begin that is refused at once, too
    const EDEVSTS status = ScanBegin(DRV_SCANTYPE_NORMAL, false);
    // After ScanBegin, which clears it, and before m_setup is reset, else a getoutput in between
    // would miss the failure. The state stays at scanning, so that getoutput is allowed and can
    // fetch it.
    if (status != DEV_STS_SUCCESS)
        m_scanfailure = status;
    if (m_setup.exchange(Setup::kNone) == Setup::kAsked || status != DEV_STS_SUCCESS)
        m_dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
    return status;
}

void CDriver::ScanEnd(bool gui, bool)
{
    // Also called when nothing is scanning. The thread is stopped before m_flatbedcomes is
    // cleared, which lets the next scan start it anew. With gui set, the session's state is left
    // alone.
    m_dev->ScanEnd();
    m_adftoflatbed.Stop(false, COsThread::kStopMs);
    m_flatbedcomes = false;
    m_database->ClearDbState(DB_STATE_SCANLEARN);
    SetIfSupported(m_database, DB_ID_PREVIEWIMAGEACQUIRE, kDbFalse);
    if (!gui && m_state >= DRV_STATE_SCANNING)
        SetState(DRV_STATE_HELD);
    m_gui->Action(DRV_GUIACTION_RESETFLAGS, nullptr);
}

EDEVSTS CDriver::GetOutput(char* report, int size, int* images, int* pages, int* pageimages)
{
    // On a failed exchange, setup receives the present value. kRuns becomes kAsked and kAsked
    // stays: both answer that no image is there. kNone goes on to the device.
    if (Setup setup = Setup::kRuns; m_setup.compare_exchange_strong(setup, Setup::kAsked) || setup == Setup::kAsked)
        return DEV_STS_NOIMAGEAVAILABLE;
    // Taken out as it is read, so a failure is returned once. The test relies on DEV_STS_SUCCESS
    // being zero.
    if (const EDEVSTS failure = m_scanfailure.exchange(DEV_STS_SUCCESS))
        return failure;
    const EDEVSTS status = m_dev->GetOutput(report, size, images, pages, pageimages);
    if (status == DEV_STS_SUCCESS)
        m_gotimage = true;
    // The end of the feeder's job isn't the end of the scan while the flatbed is still to come, so
    // the front end is told to go on waiting.
    const bool goeson = status == DEV_STS_ENDOFJOB && m_state >= DRV_STATE_SCANNING && m_dev->ScanIsFlatbedNext();
    return goeson ? DEV_STS_NOIMAGEAVAILABLE : status;
}

// The feeder was empty although the user asked for either source.
bool CDriver::NeedRescanFromFlatbed()
{
    return !m_gotimage && m_database->GetScanSource() == DB_SCANSOURCE_ADF &&
           m_database->GetCurrentLongFromId(DB_ID_PAPERSOURCE) == DB_ID_PAPERSOURCE_ENUM_AUTO;
}

bool CDriver::IsFlatbedGone(EDEVSTS status)
{
    return status == DEV_STS_DISCONNECTED && m_database->NeedScanFromFlatbed(false) &&
           m_dev->GetDeviceStatus() == kDevAllOnline;
}

EDEVSTS CDriver::AutoColorLearn()
{
    // Runs a whole scan by itself: images are released as soon as they come, a wait is polled
    // every 100 ms, and the end of a sheet is passed over. Other statuses end the loop, and of
    // these the end of the job counts as success.
    m_dev->SkipSendingEvent(true);
    EDEVSTS status = ScanBegin(DRV_SCANTYPE_AUTOCOLORLEARN, false);
    if (status == DEV_STS_SUCCESS) {
        std::string report(g_posmem->ReportimageSize(), '\0');
        int images = 0;
        int pages = 0;
        int pageimages = 0;
        for (;;) {
            status = GetOutput(report.data(), static_cast<int>(report.size()), &images, &pages, &pageimages);
            if (status == DEV_STS_SUCCESS)
                m_dev->ImageEnd(report.c_str());
            else if (status == DEV_STS_BUSY || status == DEV_STS_NOIMAGEAVAILABLE)
                std::this_thread::sleep_for(std::chrono::milliseconds(100));
            else if (status != DEV_STS_ENDOFSHEET)
                break;
        }
        ScanEnd(true, false);
    }
    m_dev->SkipSendingEvent(false);
    if (status == DEV_STS_ENDOFJOB)
        status = DEV_STS_SUCCESS;
    const char* const word = m_dev->GetLexiconStatus(status);
    m_dev->SetLastErrorText(m_database->LabelGet((std::string("autocolorlearn_") + word).c_str(), word, -1));
    return status;
}

void CDriver::CmdReportWindowList(bool, COsXmlTask* task)
{
    task->StartNonTask("reportwindowlist", 1);
    CDbDatum* const windows = m_database->Find(DB_ID_WINDOWBIN);
    // A missing setting gives a count of 0 and so an empty list; values without a lookup entry are
    // left out.
    for (int i = 0, count = windows ? m_database->EnumGetItemCount(windows) : 0; i < count; ++i)
        if (const DbLookup2Enum* const entry =
                m_database->LookupDbEnum(windows->GetLookup(), m_database->EnumGetItem(windows, i)))
            task->AddArgument("windowid", entry->lexicon);
    task->FinalizeNonTask("reportwindowlist");
}

// Callbacks of the device

// Comes whenever images wait; the front end is told once, and again after it found the queue empty.
EOSSTS CDriver::FirstImage(void* driver)
{
    auto* const self = static_cast<CDriver*>(driver);
    // Test and set are one step, so that of two calls at the same time only one sends the event.
    if (!self->m_imageannounced.exchange(true))
        self->m_dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
    return OS_STS_SUCCESS;
}

EOSSTS CDriver::PnpChange(void* data)
{
    const auto* const change = static_cast<const DevCallBackData*>(data);
    static_cast<CDriver*>(change->user)->m_dev->SetDriverEvent(DEV_EVENT_PNPCHANGE, change->text, kDevNoModule);
    return OS_STS_SUCCESS;
}

// The feeder was empty, and the user had allowed the flatbed, too. This is the thread of the scan that ends, so another one
// begins the next. Comes more than once.
EOSSTS CDriver::FlatbedAfterAdf(void* driver)
{
    auto* const self = static_cast<CDriver*>(driver);
    if (self->m_state < DRV_STATE_SCANNING || self->m_scanfailure != DEV_STS_SUCCESS)
        return OS_STS_FAIL;
    // A repeated call reports success without a second thread. The flag stays set until ScanEnd.
    if (self->m_flatbedcomes.exchange(true))
        return OS_STS_SUCCESS;
    const OsThreadProc run = [](void* thread) -> void* {
        static_cast<CDriver*>(static_cast<COsThread*>(thread)->GetArg())->ScanFromFlatbed();
        return nullptr;
    };
    if (self->m_adftoflatbed.Start("AdfToFlatbed", run, self) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    // No flatbed scan will follow, so the next GetOutput has to end the job.
    self->m_scanfailure = DEV_STS_ENDOFJOB;
    return OS_STS_FAIL;
}

void CDriver::ScanFromFlatbed()
{
    constexpr int kCommandMs = 50;
    DrvTurns::Turn turn;
    // Polls and doesn't block: ScanEnd may be waiting for this thread while its caller has the
    // turn, and a blocked thread would never see the command to stop.
    while (!(turn = m_turns.TryToTake())) {
        if (m_adftoflatbed.GetCommand() != OS_THREADCMD_RUN)
            return;
        std::this_thread::sleep_for(std::chrono::milliseconds(kCommandMs));
    }
    // The stop may have come between the last look and the taking of the turn.
    if (m_adftoflatbed.GetCommand() != OS_THREADCMD_RUN)
        return;
    const DrvInterfaceScope interface(m_gui, "ScanFromFlatbed");
    EDEVSTS status = DEV_STS_ENDOFJOB;  // the user has stopped the scan meanwhile
    if (NeedRescanFromFlatbed()) {
        // The device's ScanEnd and not this class's, which would wait for the very thread that
        // runs here.
        m_dev->ScanEnd();
        status = ScanBegin(DRV_SCANTYPE_NORMAL, true);
    }
    if (status == DEV_STS_SUCCESS)
        return;
    // Set after ScanBegin, which clears it. The event makes the front end ask for output and so
    // learn of the failure.
    m_scanfailure = status;
    m_dev->SetDriverEvent(DEV_EVENT_IMAGEAVAILABLE, nullptr, kDevNoModule);
}

void CDriver::Message(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons)
{
    if (CDrvGuiImpl* const gui = s_drvGui)
        gui->MessageManager(dialog, message, text, number, buttons, nullptr);
}
