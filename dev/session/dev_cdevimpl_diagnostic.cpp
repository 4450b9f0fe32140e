// Opens and closes the scanner's diagnostic mode, runs single diagnostics, and keeps chosen parts
// moving from a background thread. DiagnosticBegin and DiagnosticEnd are counted: the outermost
// begin resets the parts, tells the modules, prepares the shared state and then starts the thread,
// and the matching last end stops it again. The thread visits the cycling parts about ten times a
// second, and moves those whose current setting is "cycle" once their period has passed. It reads
// its start positions and paper sources from m_pod->diagnostic, so these must be complete before
// it starts.
#define OS_UNIT "dev_cdevimpl"
// Diagnostics move single parts of the scanner. While they are open, a thread keeps those moving that are set to "cycle".

#include <algorithm>
#include <chrono>
#include <iterator>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_papersource.h"
#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/module/replies/dp_reports.h"
#include "os/core/os_habits.h"

namespace {

// Put back to their defaults when diagnostics begin, in this order.
constexpr EDBID kDiagParts[] = {
    DB_ID_DIAGCOOLINGFAN, DB_ID_DIAGFEEDERCLUTCH,   DB_ID_DIAGFRONTLAMPS,      DB_ID_DIAGREARLAMPS,
    DB_ID_DIAGREAREXIT,   DB_ID_DIAGTRAY,           DB_ID_DIAGFLATBED,         DB_ID_DIAGIMAGETEST,
    DB_ID_DIAGLOCKCAMERA, DB_ID_DIAGTRANSPORTMOTOR, DB_ID_DIAGBACKGROUNDFRONT, DB_ID_DIAGBACKGROUNDREAR,
    DB_ID_DIAGELEVATOR,
};

struct DiagCycle {
    EDBID id;
    // Whole seconds. With 0 the part moves at every pass of the thread, so the pause between
    // passes sets its pace.
    int seconds;  // between two moves
};
// The row number also indexes the remembered positions and the deadlines, so DiagnosticBegin must
// push one position per row, in this order.
constexpr DiagCycle kDiagCycles[] = {
    {DB_ID_DIAGCOOLINGFAN, 3}, {DB_ID_DIAGFEEDERCLUTCH, 3},    {DB_ID_DIAGELEVATOR, 6},       {DB_ID_DIAGFRONTLAMPS, 3},
    {DB_ID_DIAGREARLAMPS, 3},  {DB_ID_DIAGREAREXIT, 3},        {DB_ID_DIAGTRANSPORTMOTOR, 3}, {DB_ID_DIAGTRAY, 3},
    {DB_ID_DIAGFLATBED, 0},    {DB_ID_DIAGBACKGROUNDFRONT, 3}, {DB_ID_DIAGBACKGROUNDREAR, 3},
};

// One bit for each paper source that can be chosen now; all bits without such a setting.
unsigned DiagPaperSources(CDatabase* database)
{
    CDbDatum* const datum = database->IsIdSupported(DB_ID_PAPERSOURCE) ? database->Find(DB_ID_PAPERSOURCE) : nullptr;
    if (!datum)
        return ~0u;
    // A datum without any choosable source gives 0, which is not the same as all bits: the
    // elevator then finds no paper source to go to. Feeder values serve as shift counts and must
    // stay below the width of unsigned.
    unsigned sources = 0;
    for (const DbFeederSource& row : kDbFeederSources)
        if (database->EnumHasCurrentItem(datum, row.feeder))
            sources |= 1u << row.feeder;
    return sources;
}

// Up and down, or from one paper source of the model to the next. The last position again when there is no other.
int DiagNextElevator(int last, unsigned sources)
{
    if (last == DB_ID_DIAGELEVATOR_ENUM_DOWN)
        return DB_ID_DIAGELEVATOR_ENUM_UP;
    if (last == DB_ID_DIAGELEVATOR_ENUM_UP)
        return DB_ID_DIAGELEVATOR_ENUM_DOWN;
    // A position that is in no row gives the end of the table, and the first step below then wraps
    // to row 0. From the last row the distance to the end is 1, which wraps too.
    const DbFeederSource* row = std::ranges::find(kDbFeederSources, last, &DbFeederSource::elevator);
    // As many steps as there are rows, so a start in row 1 of three tries 2, 0 and then 1 itself.
    // A model with one source thus gets that source again.
    for (size_t i = 0; i < std::size(kDbFeederSources); ++i) {
        row = std::end(kDbFeederSources) - row > 1 ? row + 1 : kDbFeederSources;
        if (sources >> row->feeder & 1)
            return row->elevator;
    }
    return last;
}

int DiagNextPosition(EDBID id, int last, unsigned sources)
{
    constexpr int kOff = 1;  // or black, closed, lower
    constexpr int kOn = 2;
    switch (id) {
    case DB_ID_DIAGELEVATOR: return DiagNextElevator(last, sources);
    case DB_ID_DIAGFLATBED:
        return last == DB_ID_DIAGFLATBED_ENUM_HOME ? DB_ID_DIAGFLATBED_ENUM_END : DB_ID_DIAGFLATBED_ENUM_HOME;
    // Anything but kOff leads to kOff, so a part whose default is neither of the two starts with
    // 1, then goes 2, 1, 2.
    default: return last == kOff ? kOn : kOff;
    }
}

}  // namespace

// ---- Begin and end ----

// To both modules. The first refusal counts.
EDEVSTS CDevImpl::DiagnosticSend(EDEVSTS (CDevDevice::*command)(EDBID_FIRMWARE))
{
    const EDEVSTS status = (m_pod->devdevice->*command)(kDevAdf);
    // The flatbed gets its turn even when the feeder has refused, which lets the clean-up after a
    // failed begin reach both.
    const EDEVSTS flatbed = m_pod->devdevice->SendToFlatbedToo([&] { return (m_pod->devdevice->*command)(kDevFlatbed); });
    return status != DEV_STS_SUCCESS ? status : flatbed;
}

EDEVSTS CDevImpl::DiagnosticBegin(bool quiet)
{
    DevDiagnostic& diagnostic = m_pod->diagnostic;
    CDatabase* const database = m_pod->database;
    if (!IsOnline())
        return DEV_STS_FAIL;
    database->ConfigSetNumber("diagruntimeout", 0, DB_CONFIGTARGET_MODEL);
    database->ConfigSetNumber("diagendtime", 0, DB_CONFIGTARGET_MODEL);
    // Runs for nested begins as well: a loud begin inside a quiet one still sets the state.
    if (!quiet)
        database->SetDbState(DB_STATE_DIAGNOSTIC);
    // Counts up before it decides, so a nested begin also needs its own DiagnosticEnd.
    if (diagnostic.nesting++ > 0)
        return DEV_STS_SUCCESS;

    {
        // Lives for the reset loop alone and is gone before the modules get their command.
        const DpDeviceExchange exchange(database);
        for (const EDBID part : kDiagParts)
            if (database->IsIdSupported(part))
                database->ForceCurrentLongFromId(part, database->GetDefaultLongFromId(part));
    }
    if (const EDEVSTS status = DiagnosticSend(&CDevDevice::DiagnosticBegin)) {
        // Nothing is open now, or the next begin would pass for a success.
        DiagnosticSend(&CDevDevice::DiagnosticEnd);
        // Only the outermost begin gets here, so no other caller's count is lost. The caller must
        // not add a DiagnosticEnd for a begin that failed.
        diagnostic.nesting = 0;
        database->ClearDbState(DB_STATE_DIAGNOSTIC);
        return status;
    }
    // The thread must not look through the lists and defaults of a database that is being changed.
    diagnostic.papersources = DiagPaperSources(database);
    // Unsupported parts get a 0 to keep the indexes in step. The thread holds pointers into this
    // vector, so it must not change size while the thread runs.
    diagnostic.positions.clear();
    for (const DiagCycle& part : kDiagCycles)
        diagnostic.positions.push_back(database->IsIdSupported(part.id) ? database->GetDefaultLongFromId(part.id) : 0);
    if (diagnostic.thread)
        diagnostic.thread->Start("FwDiagnostic", OsThreadProcDiagnostic, this);
    return DEV_STS_SUCCESS;
}

// An end too many changes nothing, and an inner end just counts down. When the scanner has gone
// offline, the last end still stops the thread and clears the state, but sends nothing and returns
// the failure.
EDEVSTS CDevImpl::DiagnosticEnd()
{
    DevDiagnostic& diagnostic = m_pod->diagnostic;
    const EDEVSTS online = IsOnline() ? DEV_STS_SUCCESS : DEV_STS_FAIL;
    if (diagnostic.nesting == 0 || --diagnostic.nesting > 0)
        return online;
    // Before the modules are told of the end, so that the thread does not go on sending moves to a
    // module that has left diagnostics.
    if (diagnostic.thread)
        diagnostic.thread->Stop(false, COsThread::kStopMs);
    const EDEVSTS status = online == DEV_STS_SUCCESS ? DiagnosticSend(&CDevDevice::DiagnosticEnd) : online;
    m_pod->database->ClearDbState(DB_STATE_DIAGNOSTIC);
    return status;
}

// ---- Single diagnostics ----

EDEVSTS CDevImpl::DiagnosticRun(const char* type, const char* value)
{
    if (!IsOnline())
        return DEV_STS_FAIL;
    CDevDevice* const device = m_pod->devdevice;
    const EDBID_FIRMWARE firmware = m_pod->database->GetFirmware();
    // Brackets the one run directly at the current module, without the nesting count or the
    // thread. The end is sent even if the run fails, and the run's status is the one returned.
    device->DiagnosticBegin(firmware);
    const EDEVSTS status = device->DiagnosticRun(type, value, nullptr);
    device->DiagnosticEnd(firmware);
    return status;
}

EDEVSTS CDevImpl::DiagnosticGetInputResult(DeviceLog* log)
{
    // Success with an untouched log when there is nothing to ask. A quiet begin does not set this
    // state by itself.
    if (!m_pod->database->TestDbState(DB_STATE_DIAGNOSTIC) || !IsOnline())
        return DEV_STS_SUCCESS;
    return m_pod->devdevice->DiagnosticRun("diaggetinputs", "", log);
}

// ---- Cycling ----

void* CDevImpl::OsThreadProcDiagnostic(void* thread)
{
    CDevImpl* const device = static_cast<CDevImpl*>(static_cast<COsThread*>(thread)->GetArg());
    if (device)
        device->DiagnosticRunCycle();
    else
        OsLogError("a_pvArg is NULL...");
    return nullptr;
}

void CDevImpl::DiagnosticRunCycle()
{
    constexpr int kPauseMs = 100;
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevImpl::DiagnosticRunCycle()");
    COsThread* const thread = m_pod->diagnostic.thread;
    std::vector<int>& last = m_pod->diagnostic.positions;
    long long deadline[std::size(kDiagCycles)] = {};

    EOSTHREADCMD command;
    while ((command = thread->GetCommand()) == OS_THREADCMD_RUN) {
        // The command is looked at again before each part, so that a stop does not have to wait
        // for the rest of the pass.
        for (size_t i = 0; i < std::size(kDiagCycles) && thread->GetCommand() == OS_THREADCMD_RUN; ++i)
            DiagnosticRunCycle(kDiagCycles[i].id, &last[i], &deadline[i], kDiagCycles[i].seconds);
        if (thread->WaitForEvent(kPauseMs, OS_UNIT, __LINE__) == OS_STS_FAIL)
            return;
    }
    if (command != OS_THREADCMD_HALT && command != OS_THREADCMD_SHUTDOWN)
        OsLogError("Unrecognized eosthreadcmd...%d", command);
}

void CDevImpl::DiagnosticRunCycle(EDBID id, int* last, long long* deadline, int period)
{
    CDatabase* const database = m_pod->database;
    if (!database->IsIdSupported(id))
        return;
    // Clearing the deadline makes a part that is set back to "cycle" wait a full period again, not
    // move at once on an old deadline.
    if (database->GetCurrentLongFromId(id) != DevCycleOf(id)) {
        *deadline = 0;
        return;
    }
    using std::chrono::steady_clock;
    // The steady clock does not jump when the system time is set. As seconds are rounded down, a
    // wait of 3 may really last a little over 2: from 100.9, counted as 100, to 103.0.
    const long long now = std::chrono::floor<std::chrono::seconds>(steady_clock::now().time_since_epoch()).count();
    // With a period of 3, a part first seen at 100 moves at 103 and then gets 106. With 0 the test
    // below passes at once.
    if (*deadline == 0)
        *deadline = now + period;
    if (now < *deadline)
        return;
    // The new position is remembered whatever the module answers, so a refused move is not
    // repeated; the next turn goes on from there.
    const int position = DiagNextPosition(id, *last, m_pod->diagnostic.papersources);
    if (position != DevCycleOf(id))  // an elevator without any place to go
        m_pod->devdevice->DiagnosticRun(id, position);
    *last = position;
    *deadline = now + period;
}
