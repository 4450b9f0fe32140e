// Runs the settings program as a child process and talks with it over two sockets, one for each
// direction. Requests are read, cut into documents and either served at once or put in a ring for
// the dispatcher; replies go through a second ring to the writing thread. One mutex with one
// condition variable covers the rings, the urgent work and the waits, while the interface lock
// keeps database work apart. A channel ends by a stop or by a loss; after a loss, what the program
// said last is still served before its open work is cancelled.
#define OS_UNIT "drv_cdrvguiimpl"
// The settings program's life: its start, the two sockets with their threads, its loss and its stop.

#include <cerrno>
#include <chrono>
#include <climits>
#include <utility>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_cdriver.h"
#include "drv/gui/drv_cdrvguiimpl.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr unsigned kGuiConnectMs = 5000;
constexpr std::chrono::seconds kGuiReadyTime{30};
constexpr std::chrono::seconds kGuiDeafTime{5};
constexpr unsigned kGuiLookMs = 500;  // between looks at a quiet program
constexpr int kGuiSliceMs = 50;
constexpr int kGuiPatienceMs = 10000;  // with image processing that the program has asked
constexpr int kGuiExitMs = 2000;
constexpr int kGuiKillMs = 500;
constexpr size_t kGuiNamesBytes = 2 * PATH_MAX;  // of a local channel, which is two files
constexpr size_t kGuiStartTagBytes = 255;
// Left to itself the system takes megabytes for a program that reads nothing, and nobody would notice.
constexpr size_t kGuiUnsentBytes = 65536;

// Makes a thread procedure of a member function. The thread object comes in as the argument and
// carries the CDrvGuiImpl in its own.
template <void (CDrvGuiImpl::*work)()>
void* GuiThread(void* thread)
{
    const OsPlainLocale plain;
    (static_cast<CDrvGuiImpl*>(static_cast<COsThread*>(thread)->GetArg())->*work)();
    return nullptr;
}

// What the program is told about the socket; empty when there is none.
std::string GuiListen(CDrvTaskMgr& end, const std::string& name)
{
    char address[256] = "";
    char port[kGuiNamesBytes] = "";
    end.socket = std::make_unique<COsSocket>();
    if (end.socket->Create(name.c_str(), OS_SOCKETTYPE_UNDEFINED) != OS_STS_SUCCESS ||
        end.socket->Listen(1) != OS_STS_SUCCESS ||
        end.socket->GetAddress(address, sizeof address, port, sizeof port) != OS_STS_SUCCESS)
        return "";
    return "<" + name + "><addr>" + address + "</addr><port>" + port + "</port></" + name + ">";
}

enum class GuiFrame { kIncomplete, kWhole, kBroken };

// Of the first document in what has come: it ends with a zero byte, just where its start tag says.
GuiFrame GuiFrameOf(std::string_view received)
{
    // A find that starts at npos finds nothing, so without a task tag hastag is false, even if a
    // bracket has come.
    const size_t zero = received.find('\0');
    const bool hastag = received.find('>', received.find("<task")) != received.npos;
    if (zero == received.npos && !hastag && received.size() < kGuiStartTagBytes)
        return GuiFrame::kIncomplete;
    const long long bytes = DrvGuiAttribute(received, "bytes").value_or(0);
    if (bytes <= 0 || bytes > static_cast<long long>(kDrvGuiDocumentBytes))
        return GuiFrame::kBroken;
    // The attribute doesn't count the closing zero. With bytes at 120, a zero at index 120 makes
    // the document whole and one at 100 breaks it; without a zero, 120 bytes are incomplete and
    // 121 are broken.
    if (zero == static_cast<size_t>(bytes))
        return GuiFrame::kWhole;
    return zero == received.npos && received.size() <= static_cast<size_t>(bytes) ? GuiFrame::kIncomplete
                                                                                  : GuiFrame::kBroken;
}

}  // namespace

CDrvGuiImpl::CDrvGuiImpl(CDriver* driver) : m_driver(driver), m_database(driver->GetDatabase()), m_dev(driver->GetDev()) {}

// The threads work on the members, so they must end before these are destroyed. Without a start
// the stop does nothing.
CDrvGuiImpl::~CDrvGuiImpl()
{
    GuiActionStop();
}

// The meaning of the result depends on the action: a device status for AUTOCOLORLEARN, an
// EDRVGUISTART for START, 1 or 0 for NOGUI, and otherwise 0. The argument is read for one action
// only, and may be null for the others.
int CDrvGuiImpl::Action(EDRVGUIACTION action, CDrvGuiBase* argument)
{
    switch (action) {
    case DRV_GUIACTION_AUTOCOLORLEARN: return IsOver() ? DEV_STS_CANCEL : m_driver->AutoColorLearn();
    case DRV_GUIACTION_START: return GuiActionStart();
    case DRV_GUIACTION_STOP: GuiActionStop(); break;
    case DRV_GUIACTION_UPDATEVALUES: SendChangedValues(); break;
    case DRV_GUIACTION_UPDATEALL: SendAllValues(); break;
    case DRV_GUIACTION_MESSAGEMANAGERANDWAITFOROK:
        MessageManagerAndWaitForOk(argument->dialog, argument->message, argument->text);
        break;
    case DRV_GUIACTION_NOGUI: return m_connected && !m_lost;
    case DRV_GUIACTION_RESETFLAGS: ResetFlags(); break;
    }
    return 0;
}

// After every scan.
void CDrvGuiImpl::ResetFlags()
{
    ReleaseButtons();
    Announce([&] { m_scanended = true; });
    // The flag is cleared before the call, because EndOpenWork sets it again if a scan still runs.
    if (std::exchange(m_endafterscan, false))
        EndOpenWork();
    if (std::exchange(m_restoreafterscan, false))
        m_database->PutBack(m_kept);
}

void CDrvGuiImpl::ReleaseButtons()
{
    m_blRequestScanPressed = m_blRequestOkPressed = m_blRequestCancelPressed = m_blRequestPreviewPressed = false;
}

// Locks and waits

void CDrvGuiImpl::InterfaceLock(const char* name)
{
    // Reading the owner without the lock is enough: a thread finds its own id there only if it
    // stored it itself and hasn't unlocked since.
    if (m_interfaceowner != std::this_thread::get_id()) {
        m_interface.lock();
        m_interfaceowner = std::this_thread::get_id();
    }
    ++m_interfacecount;
    if (m_connected)
        OsLogDebug("InterfaceLock: %s %u", name, m_interfacecount);
}

void CDrvGuiImpl::InterfaceUnlock(const char* name)
{
    --m_interfacecount;
    if (m_connected)
        OsLogDebug("InterfaceUnlock: %s %u", name, m_interfacecount);
    if (m_interfacecount > 0)
        return;
    // Before the unlock, or it could wipe out the id that the next owner has just stored.
    m_interfaceowner = std::thread::id();
    m_interface.unlock();
}

// The change runs with the mutex held, so it mustn't send or announce anything itself. Made
// outside the mutex, it could fall between a waiter's test and its sleep, and the wakeup would be
// lost.
void CDrvGuiImpl::Announce(const std::function<void()>& change)
{
    const std::lock_guard lock(m_mutex);
    change();
    m_changed.notify_all();
}

void CDrvGuiImpl::WaitUntil(std::unique_lock<std::mutex>& mutex, const std::function<bool()>& holds)
{
    const bool dispatches = std::this_thread::get_id() == m_dispatcherid;
    for (;;) {
        // Urgent work wakes the dispatcher even if its own condition doesn't hold, and is done
        // first if both are there. Other threads look at their condition only.
        m_changed.wait(mutex, [&] { return holds() || (dispatches && !m_urgent.empty()); });
        if (!dispatches || m_urgent.empty())
            return;
        // Taken out of the queue before the mutex is given up, since others may add to it
        // meanwhile. The work takes the interface lock and may announce something, so it can't run
        // under the mutex.
        const std::function<void()> work = std::move(m_urgent.front());
        m_urgent.pop_front();
        mutex.unlock();
        {
            const DrvInterfaceScope interface(this, "WaitUntil");
            work();
        }
        mutex.lock();
    }
}

// The condition is tested under the mutex, and once more after the wait: if it came true and the
// channel ended too, the result is true.
bool CDrvGuiImpl::Await(const std::function<bool()>& done)
{
    const auto wait = [&] {
        std::unique_lock lock(m_mutex);
        WaitUntil(lock, [&] { return done() || IsOver(); });
        return done();
    };
    if (m_interfaceowner != std::this_thread::get_id())
        return wait();

    // The front end's commands mustn't pass for the program's.
    std::vector<EDBSTATE> states;
    for (const EDBSTATE state : {DB_STATE_GUI, DB_STATE_GUISET}) {
        if (m_database->TestDbState(state))
            states.push_back(state);
        m_database->ClearDbState(state);
    }
    // Gives the lock up however deep it is held. At a depth of 3 the count becomes 1, one unlock
    // frees it, the lock afterwards makes it 1 again, and then the 3 is put back.
    const unsigned count = std::exchange(m_interfacecount, 1);
    InterfaceUnlock("Await");
    const bool came = wait();
    InterfaceLock("Await");
    m_interfacecount = count;
    for (const EDBSTATE state : states)
        m_database->SetDbState(state);
    return came;
}

// Without the lock this returns before the work is done, so the work must own what it uses. A stop
// clears the queue, and what still waits there is never done.
void CDrvGuiImpl::UnderInterfaceLock(std::function<void()> work)
{
    if (m_interfaceowner == std::this_thread::get_id())
        work();
    else
        Announce([&] { m_urgent.push_back(std::move(work)); });
}

// Start and stop

EDRVGUISTART CDrvGuiImpl::GuiActionStart()
{
    char program[1024] = "";
    if (COsCfg::GetPath(program, sizeof program, OS_PATH_READABLE_FILE_MODELDIR_PELMAT) != OS_STS_SUCCESS ||
        !COsFile::Exists(program)) {
        OsLogError("The model has no settings program...<%s>", program);
        return DRV_GUISTART_NOPROGRAM;
    }
    // Taken before the program can change anything; a loss of the program puts it back.
    m_kept = m_database->Keep();
    m_database->ProfileClearSyncProfileFolder();  // only this window's changes of the profiles turn Cancel into OK
    ClearRegistration();
    ReleaseButtons();
    m_previewrefresh = m_refreshquestion = m_updatessuspended = false;
    // Must be done before Connect: the threads that it starts look at these flags, and a stale one
    // would end them at once.
    m_blRequestUiReady = m_lost = m_received = m_blGuiStopping = m_healthsuspended = m_buttonraised = false;
    m_dialogs = 0;
    m_scanended = true;
    // Set before anything can fail, so that GuiActionStop also clears up after a start that got
    // only halfway.
    m_started = true;
    if (!Connect(program))
        return DRV_GUISTART_FAIL;

    std::unique_lock lock(m_mutex);
    // A program that ends early doesn't cost the whole 30 seconds: m_served ends the wait, too,
    // and then the ready flag decides.
    m_changed.wait_for(lock, kGuiReadyTime, [&] { return m_blRequestUiReady || m_served; });
    if (m_blRequestUiReady)
        return DRV_GUISTART_SUCCESS;
    OsLogError("Communication lost with GUI. GUI failed to load...%s at %d", OS_UNIT, __LINE__);
    return DRV_GUISTART_FAIL;
}

void* CDrvGuiImpl::DrvGuiDispatcherProc(void* thread)
{
    return GuiThread<&CDrvGuiImpl::DrvGuiDispatcher>(thread);
}

bool CDrvGuiImpl::Connect(const char* program)
{
    // Both sockets listen before the program is spawned, because it learns their addresses from
    // its environment.
    const std::string out = GuiListen(m_drv2gui, "drv2gui");
    const std::string in = GuiListen(m_gui2drv, "gui2drv");
    m_served = false;
    if (out.empty() || in.empty() ||
        m_dispatcher.thread.Start("DriverGuiDispatcher", DrvGuiDispatcherProc, this) != OS_STS_SUCCESS)
        return false;

    m_program.SpawnSetEnv("UI_TIMEOUT", OsCfgSetting(OS_CFGTAG_UITIMEOUT));
    m_program.SpawnSetEnv("ZOR_UISOCKETS", ("<uisockets>" + out + in + "</uisockets>").c_str());
    const EOSSTS spawned = m_program.Spawn(OS_SPAWNFLAGS_ALTSEARCH, program, program, nullptr);
    if (spawned != OS_STS_SUCCESS || m_drv2gui.socket->Accept(kGuiConnectMs, &m_program) != OS_STS_SUCCESS ||
        m_gui2drv.socket->Accept(kGuiConnectMs, &m_program) != OS_STS_SUCCESS) {
        OsLogError("The settings program didn't connect...<%s>", program);
        return false;
    }
    m_drv2gui.socket->LimitUnsent(kGuiUnsentBytes);
    m_programid = m_program.SpawnGetProcessId();
    // Set before the threads start: a request may come at once, and SendToGui would refuse the
    // answer to it as if the program were lost.
    m_connected = true;
    return m_drv2gui.thread.Start("Drv2Gui", GuiThread<&CDrvGuiImpl::DrvGuiDriverToGui>, this) == OS_STS_SUCCESS &&
           m_gui2drv.thread.Start("Gui2Drv", GuiThread<&CDrvGuiImpl::DrvGuiGuiToDriver>, this) == OS_STS_SUCCESS;
}

void CDrvGuiImpl::GuiActionStop()
{
    // A second stop, or one without a start, ends here.
    if (!std::exchange(m_started, false))
        return;
    Announce([&] { m_blGuiStopping = true; });
    if (m_gui2drv.socket)
        m_gui2drv.socket->CancelSelect();
    // Again and again: such a wait may be just about to begin.
    for (int waited = 0; waited < COsThread::kStopMs; waited += kGuiSliceMs) {
        // Tried every 50 ms until the dispatcher has ended. From 10000 ms on, which is after 200
        // rounds, image processing is given up in every round as well.
        CancelOwnWaits();
        if (waited >= kGuiPatienceMs)
            m_dev->GiveUpProcessing(0);
        if (m_dispatcher.thread.ThreadWait(kGuiSliceMs) != OS_STS_TIMEOUT)
            break;
    }
    for (CDrvTaskMgr* const end : {&m_dispatcher, &m_gui2drv, &m_drv2gui})
        end->thread.Stop(false, COsThread::kStopMs);
    Announce([&] {
        m_connected = m_visible = false;
        m_urgent.clear();
        m_gui2drv.ring.clear();
        m_drv2gui.ring.clear();
    });
    // The system may give the id of an ended thread to a new one, which would then pass for the
    // dispatcher or the receiver.
    m_dispatcherid = m_receiverid = std::thread::id();
    // Only now, when no thread uses them. The program then has 2000 ms to end by itself before it
    // is stopped.
    m_gui2drv.socket.reset();
    m_drv2gui.socket.reset();
    if (m_program.SpawnIsRunning() && m_program.SpawnWait(kGuiExitMs) == OS_STS_TIMEOUT)
        m_program.SpawnStop(kGuiKillMs);

    // Not taken earlier: the dispatcher may need this lock to finish its request, while the loop
    // above waits for the dispatcher.
    const DrvInterfaceScope interface(this, "GuiActionStop");
    EndOpenWork();
}

// A preview, a learning scan or a calibration without paper; never the front end's scan.
void CDrvGuiImpl::CancelOwnWaits()
{
    // Takes no lock, because the thread that waits for paper may hold the interface lock.
    if (m_blRequestPreviewPressed || m_database->TestDbState(DB_STATE_SCANLEARN))
        m_dev->ScanRequestStop(DEV_STOPACTION_CANCEL);
    if (m_calibrating)
        m_dev->CalibrateStopWaiting();
}

// Else the next scan would run with the settings that these force.
void CDrvGuiImpl::EndOpenWork()
{
    // Needs the interface lock. While the front end scans, nothing is ended; the flag leaves it to
    // ResetFlags.
    m_endafterscan = IsScanning();
    if (m_endafterscan)
        return;
    EndShownPreview();
    SetPreviewFlag(DB_ID_PREVIEWIMAGEACQUIRE, false);
    SetPreviewFlag(DB_ID_PREVIEWMODE, false);
    EndMaintenance();
    EndEcdoSession();
}

// A lost program

void CDrvGuiImpl::Lose(const char* why)
{
    // Mustn't be called with the mutex held, because Announce takes it. Once the channel is over,
    // further reasons are neither logged nor announced.
    if (IsOver())
        return;
    // After a raised button the program's end is no surprise, so it isn't logged as an error.
    OsLogAt(m_buttonraised ? OS_LOG_PROGRESS : OS_LOG_ERROR, "Communication lost with GUI...%s", why);
    Announce([&] { m_lost = true; });
}

// After its last request.
void CDrvGuiImpl::CancelForLostProgram()
{
    // A program that was never ready is reported by GuiActionStart, and after a raised button the
    // session has its outcome already.
    if (!m_blRequestUiReady || m_buttonraised)
        return;
    const DrvInterfaceScope interface(this, "CancelForLostProgram");
    EndOpenWork();
    // A scan that runs goes on with the settings that it has.
    if (!IsScanning())
        m_database->PutBack(m_kept);
    RaiseButton("cancel");
}

// Sending

int CDrvGuiImpl::SendToGui(const DrvGuiReply& reply, const char* file, int line)
{
    if (reply.Text().empty()) {
        OsLogSerious("Empty command from %s at %d", file, line);
        return 0;
    }
    std::unique_lock lock(m_mutex);
    // A full ring holds the sender back until a document is written or the channel is over.
    m_changed.wait(lock, [&] { return m_drv2gui.ring.size() < CDrvTaskMgr::kRing || IsOver(); });
    // A stop isn't a loss, so it gives 0 although nothing was sent.
    if (m_blGuiStopping)
        return 0;
    if (!m_connected || m_lost) {
        OsLogDebug("GUI is halted...%s at %d", file, line);
        return 1;
    }
    m_drv2gui.ring.push_back(reply.Text());
    // Numbered under the mutex, so that the numbers rise in the order in which the documents are
    // written.
    DrvGuiReply::Stamp(m_drv2gui.ring.back(), ++m_nextid);
    m_changed.notify_all();
    return 0;
}

// A document leaves the ring only when it is written.
void CDrvGuiImpl::DrvGuiDriverToGui()
{
    m_drv2gui.socket->SetRetry(0);
    m_drv2gui.socket->SetSleepTime(kGuiSliceMs);
    std::unique_lock lock(m_mutex);
    while (!IsOver()) {
        // Wakes after 500 ms at the latest; an empty ring then means a look at whether the program
        // still lives.
        m_changed.wait_for(lock, std::chrono::milliseconds(kGuiLookMs), [&] { return !m_drv2gui.ring.empty() || IsOver(); });
        if (IsOver())
            break;
        const std::string text = m_drv2gui.ring.empty() ? "" : std::move(m_drv2gui.ring.front());
        // Writing may take seconds, and Lose takes the mutex itself.
        lock.unlock();
        if (text.empty() ? !IsProgramThere() : !WriteDocument(text))
            Lose("it has ended, or closed its socket");
        lock.lock();
        if (!text.empty())
            m_drv2gui.ring.pop_front();
        m_changed.notify_all();
    }
    // Its last requests are still served, but none of them may wait for paper.
    while (!m_served && !m_blGuiStopping) {
        lock.unlock();
        CancelOwnWaits();
        lock.lock();
        m_changed.wait_for(lock, std::chrono::milliseconds(kGuiSliceMs), [&] { return m_served || m_blGuiStopping; });
    }
}

// Nothing comes on the driver's socket but its end. The other kinds of channel have none to look for.
bool CDrvGuiImpl::IsProgramThere()
{
    if (COsSocket::GetPreferredSocketType() == OS_SOCKETTYPE_TCPIP) {
        unsigned char byte;
        // A timeout is the usual case: the socket is open, and nothing has come.
        const EOSSTS status = m_drv2gui.socket->Read(&byte, 1, nullptr, 1, 0, nullptr, nullptr, /*quiet=*/true);
        if (status != OS_STS_TIMEOUT && status != OS_STS_SUCCESS)
            return false;
    }
    return COsThread::IsProcessRunning(m_programid);
}

// False when the socket is closed.
bool CDrvGuiImpl::WriteDocument(const std::string& text)
{
    OsLogProgress("<DRV2GUI>%s</DRV2GUI>", text.c_str());
    const auto* const bytes = reinterpret_cast<const unsigned char*>(text.c_str());
    auto taken = std::chrono::steady_clock::now();
    // The closing zero is written, too: a text of 10 bytes is done when 11 are out.
    for (size_t done = 0; done <= text.size() && !IsOver();) {
        size_t written = 0;
        const EOSSTS status =
            m_drv2gui.socket->Write(bytes + done, text.size() + 1 - done, &written, kGuiSliceMs, 0, /*logerrors=*/false);
        if (status != OS_STS_SUCCESS && status != OS_STS_TIMEOUT && errno != EAGAIN)
            return false;
        done += written;
        const auto now = std::chrono::steady_clock::now();
        // Every byte taken starts the 5 seconds anew, so a slow reader isn't lost, only one that
        // takes nothing at all. While the health check is suspended, the time doesn't run.
        if (written > 0 || m_healthsuspended)
            taken = now;
        if (now - taken >= kGuiDeafTime) {
            Lose("it doesn't read");
            m_gui2drv.socket->CancelSelect();  // it may well go on talking
        }
    }
    return true;
}

// Receiving

void CDrvGuiImpl::DrvGuiGuiToDriver()
{
    m_receiverid = std::this_thread::get_id();
    std::vector<unsigned char> piece(kDevTaskBytes);
    std::string received;
    GuiFrame frame = GuiFrame::kIncomplete;
    while (frame != GuiFrame::kBroken && !m_blGuiStopping) {
        size_t count = 0;
        // Read before the socket is: if the loss came during the read, another round follows, and
        // only a timeout in that one ends the loop.
        const bool lost = m_lost;  // then all that it has said is in the socket
        const EOSSTS status = m_gui2drv.socket->Read(piece.data(), piece.size(), &count, lost ? kGuiSliceMs : kGuiLookMs, 0,
                                                     nullptr, nullptr, /*quiet=*/true);
        if (status != OS_STS_SUCCESS && (status != OS_STS_TIMEOUT || lost))
            break;
        received.append(piece.begin(), piece.begin() + count);
        // One read may bring several documents, or only a part of one; the rest stays in received
        // for the next round.
        while ((frame = GuiFrameOf(received)) == GuiFrame::kWhole && !m_blGuiStopping) {
            // The copy ends at the zero byte, which the erase then removes together with the text.
            std::string document = received.c_str();
            received.erase(0, document.size() + 1);
            Receive(std::move(document));
        }
    }
    Lose(frame == GuiFrame::kBroken ? "bad framing" : "it has closed its socket");
    // Set after the last document has been handed over, so whoever sees it knows that no more will
    // come.
    Announce([&] { m_received = true; });
}

void CDrvGuiImpl::Receive(std::string document)
{
    OsLogProgress("<GUI2DRV>%s</GUI2DRV>", document.c_str());
    if (ServeAtOnce(document))
        return;
    std::unique_lock lock(m_mutex);
    // A full ring stops the reading. A loss doesn't end this wait, since the last requests are
    // still to be served; only a stop does, and it clears the ring afterwards.
    m_changed.wait(lock, [&] { return m_gui2drv.ring.size() < CDrvTaskMgr::kRing || m_blGuiStopping; });
    m_gui2drv.ring.push_back(std::move(document));
    m_changed.notify_all();
}
