// Creates, holds and releases the state of the database and hands many of its calls on to the
// parts. The constructor takes the state block, then the process-wide table of settings, then the
// parts and the items, and gives up at the first of the early allocations that fails. The caller
// therefore has to ask IsWhole before using the object, and can then call Load, which opens the
// lookup and the profiles. Replies are written with the task and reply numbers set beforehand, and
// change marks go to the notify object that CDbDatum supplies. The destructor copes with a state
// that was only partly built.
#define OS_UNIT "db_cdatabase"

#include "db/core/database/db_cdatabase.h"

#include <cstdlib>
#include <cstring>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/db_cdbia.h"
#include "db/core/db_cfg.h"
#include "db/core/db_flatbed.h"
#include "db/core/model/db_cdbconfig.h"
#include "db/core/model/db_cdblookup.h"
#include "db/core/model/db_cdbversion.h"
#include "db/core/settings/db_cdbdatum.h"
#include "db/core/settings/db_cdbframe.h"
#include "db/core/settings/db_cdblabel.h"
#include "db/core/settings/db_cdbnotify.h"
#include "db/core/settings/db_cdbstamps.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/sorting/db_cdbsorter.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

namespace {

// This is 384 * 1024, the size given to the task that holds the replies.
constexpr uint32_t kReplyBytes = 393216;
constexpr unsigned kProfileCapacity = 64;

// The sentinels before the first and behind the last capability.
class CUNDEFINED : public CDbDatum {};
class CLAST : public CDbDatum {};

// Makes one item for each of the two bins. The pointers are not kept here: DeleteSentinels finds
// the items again in the slots of the common table. A failed allocation is passed over without a
// message.
template <class Item>
void NewSentinels(EDBID id, const char* name)
{
    for (const EDBBIN bin : {DB_BIN_SEARCH, DB_BIN_MACHINE}) {
        if (Item* const item = OsNew<Item>()) {
            item->InitCDbDatum(id, bin, item);
            item->SetIdentity(id, bin, name);
        }
    }
}

// The id is a plain int because it serves as an index. The common table must still exist when this
// runs.
void DeleteSentinels(int id)
{
    for (const int bin : {DB_BIN_SEARCH, DB_BIN_MACHINE})
        OsDelete(CDbDatum::ms_pdatumcommon->slot[0][id][bin]);
}

// Clears the record and copies at most its size less one, so the text stays terminated and a
// longer one is cut. The text must not be null, because a string_view cannot be made from null.
void StoreModelText(DbModelText& record, const char* text)
{
    record = {};
    std::string_view(text).copy(record.text, sizeof record.text - 1);
}

}  // namespace

// Can stop early and still leave an object behind: m_state is null, or some of its members are.
// Such an object may be asked IsWhole and be deleted, nothing else.
CDatabase::CDatabase(const char* interfaceopen)
{
    // The table of settings belongs to the process: a second database would pull it from under the first.
    if (CDbDatum::ms_pdatumcommon) {
        // m_state is still null here, so deleting the refused object leaves the first database's
        // table alone.
        OsLogSerious("a database is open already...");
        return;
    }
    // No constructor runs on this block, and an early return leaves members unset that the
    // destructor reads, so it has to arrive zeroed. A member with a constructor of its own, such
    // as the vector told, must be held by pointer.
    m_state = static_cast<DbDatabaseState*>(OsAlloc(sizeof(DbDatabaseState)));
    if (!m_state) {
        OsLogSerious("Nope nope nope...");
        return;
    }
    m_state->setalways = DbCfgNumber(DB_CFGTAG_FORCESETALWAYSSETS) != 0;

    const size_t size = g_posmem->ReportimageSize();
    m_state->interfaceopen = static_cast<char*>(OsAlloc(size));
    if (!m_state->interfaceopen) {
        OsLogSerious("OsMemReportimageAlloc failed...");
        return;
    }
    // Keeps a copy of the caller's text. Null or an empty text leaves the buffer as it was
    // allocated.
    if (interfaceopen && interfaceopen[0])
        COsString::SStrCpy(m_state->interfaceopen, size, interfaceopen);

    // From here on another CDatabase is refused, and the destructor also takes down the settings.
    CDbDatum::ms_pdatumcommon = static_cast<DbDatumCommon*>(OsAlloc(sizeof(DbDatumCommon)));
    if (!CDbDatum::ms_pdatumcommon) {
        OsLogSerious("OsMemAlloc failed...");
        return;
    }
    m_state->reply = OsNew<COsXmlTask>(nullptr, kReplyBytes);
    m_state->version = OsNew<CDbVersion>();
    // CDbDatum has to know its database and be initialised before the items below are made, as
    // they derive from it or are filled through it.
    CDbDatum::SetDatabase(this);
    CDbDatum::InitStatic(true);
    m_state->lookup = OsNew<CDbLookup>();
    m_state->labels = OsNew<CDbLabel>();
    m_state->frame = OsNew<CDbFrame>();
    m_state->stamps = OsNew<CDbStamps>(this);
    m_state->profiles = OsNew<CDbProfileList>(this, kProfileCapacity);
    m_state->config = OsNew<CDbConfig>(this);
    m_state->sorter = OsNew<CDbSorter>(this);
    m_state->flatbed = OsNew<DbFlatbed>();
    m_state->told = OsNew<std::vector<DbToldValue>>();

    // The items are made between the two pairs of sentinels. EDBID{} is 0, the id under which the
    // destructor removes the first pair.
    NewSentinels<CUNDEFINED>(EDBID{}, "UNDEFINED");
    NewMachine();
    NewCamera();
    NewWindow();
    NewSentinels<CLAST>(static_cast<EDBID>(kDbLastId), "LAST");
    // Borrowed from CDbDatum, so the destructor does not delete it along with the other parts.
    m_state->notify = CDbDatum::GetDbNotify();
    m_state->scansource = DB_SCANSOURCE_NONE;
}

// The tests run from left to right, so m_state and reply are known to exist before they are
// followed. The interfaceopen buffer and the common table need no test: without them the
// constructor returns before it makes reply. The ia member is not asked about, since the
// constructor does not make it.
bool CDatabase::IsWhole() const
{
    return m_state && m_state->reply && m_state->reply->GetTaskBuffer() && m_state->version && m_state->lookup &&
           m_state->labels && m_state->frame && m_state->stamps && m_state->profiles && m_state->config && m_state->sorter &&
           m_state->flatbed && m_state->told && HasAllItems();
}

CDatabase::~CDatabase()
{
    // Without a state the constructor stopped at once, and a common table, if there is one,
    // belongs to another database.
    if (!m_state)
        return;
    OsDelete(m_state->labels);
    OsDelete(m_state->frame);
    OsDelete(m_state->lookup);
    OsDelete(m_state->version);
    OsDelete(m_state->reply);
    OsDelete(m_state->profiles);
    OsDelete(m_state->stamps);
    OsDelete(m_state->config);
    OsDelete(m_state->ia);
    OsDelete(m_state->sorter);
    OsDelete(m_state->flatbed);
    OsDelete(m_state->told);
    OsFree(m_state->interfaceopen);
    for (auto& data : m_state->data)
        OsFree(data.text);
    // The table is missing when the constructor failed before or at its allocation. The items go
    // before Shutdown, because they are found through the table.
    if (CDbDatum::ms_pdatumcommon) {
        DeleteSentinels(0);
        DeleteMachine();
        DeleteCamera();
        DeleteWindow();
        DeleteSentinels(kDbLastId);
        CDbDatum::Shutdown();
    }
    OsFree(m_state);
}

// Refuses an api other than the driver's before it loads anything. The status returned is that of
// the lookup, and the profiles are loaded after it in either case.
EOSSTS CDatabase::Load(EDBAPI api, EDBLOADMETHOD method, const char* lookupsource, const char* profiledata, bool)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::Load(%d,%s)", method, lookupsource);
    if (api != DB_API_DRIVER) {
        OsLogError("Unrecognized api...%d", api);
        return static_cast<EOSSTS>(DB_STS_BADARG);
    }
    const EOSSTS status = LoadLookup(api, method, lookupsource);
    m_state->profiles->Load(profiledata);
    return status;
}

// Can be called without Load and therefore tests the api itself. The method has no part in opening
// the lookup; it appears only in the message.
EOSSTS CDatabase::LoadLookup(EDBAPI api, EDBLOADMETHOD method, const char* source)
{
    if (api != DB_API_DRIVER) {
        OsLogError("Unrecognized API...%d %d", api, method);
        return static_cast<EOSSTS>(DB_STS_BADARG);
    }
    return m_state->lookup->Open2(api, source, nullptr, 0, true);
}

// Members

// clang-format off
CDbConfig* CDatabase::GetDbConfig() { return m_state->config; }
// Null unless something has set it since, as the constructor makes no such part; the destructor
// deletes it.
CDbIa* CDatabase::GetDbIa() { return m_state->ia; }
CDbSorter* CDatabase::GetDbSorter() { return m_state->sorter; }
CDbStamps* CDatabase::GetDbStamps() { return m_state->stamps; }
DbFlatbed* CDatabase::GetFlatbed() { return m_state->flatbed; }
CDbNotify* CDatabase::GetDbNotify() { return m_state->notify; }
CDbVersion* CDatabase::GetDbVersion() { return m_state->version; }
COsXmlTask* CDatabase::GetXmlTask() { return m_state->reply; }
// Comes from the common table of CDbDatum, not from the state of this object.
DbMakeXml* CDatabase::GetDbMakeXml() { return CDbDatum::ms_pdatumcommon->makexml; }
// clang-format on

// Session values

// clang-format off
int CDatabase::GetWindowMax() { return CDbDatum::ms_pdatumcommon->windows; }
// The number goes into the next reply that CreateTaskReportStatus starts, so it has to be set
// before that call, as does the reply id.
void CDatabase::SetTaskId(int id) { m_state->taskid = id; }
int CDatabase::GetTaskId() { return m_state->taskid; }
void CDatabase::SetReplyId(int id) { m_state->replyid = id; }
int CDatabase::GetReplyId() { return m_state->replyid; }
void CDatabase::SetScanSource(EDBSCANSOURCE source) { m_state->scansource = source; }
void CDatabase::SetFeederEmpty(bool empty) { m_state->feederempty = empty; }
EDBSCANSOURCE CDatabase::GetScanSource() { return m_state->scansource; }
void CDatabase::SetCopyImages(int mark) { m_state->copyimages = mark; }
void CDatabase::SetEdbidFirmwareForceDownload(EDBID_FIRMWARE firmware) { m_state->firmware = firmware; }
EDBID_FIRMWARE CDatabase::GetEdbidFirmwareForceDownload() { return m_state->firmware; }
DbOverride* CDatabase::GetOverride() { return &m_state->override; }
DbEcdoCustomSettings* CDatabase::GetEcdoCustomSettings() { return &m_state->ecdocustomsettings; }
DbColorTableHeader* CDatabase::DeviceGetColorTableHeader() { return &m_state->colortables; }
DbEcdoHeader* CDatabase::DeviceGetEcdoHeader() { return &m_state->ecdo; }
DbEcdoCustomHeader* CDatabase::DeviceGetEcdoCustomHeader() { return &m_state->ecdocustom; }
const char* CDatabase::GetInterfaceopen() { return m_state->interfaceopen; }
DbDebug* CDatabase::GetDebug() { return &m_state->debug; }
// The flag is used as an index: false takes the first of two records, true the second.
DbSimulate* CDatabase::GetSimulate(bool reported) { return &m_state->simulate[reported]; }
// The pointer goes stale when SetData has to replace the buffer for a longer text.
const char* CDatabase::GetData(bool second) { return m_state->data[second].text; }
// clang-format on

EDBSTS CDatabase::SetData(const char* text, bool second)
{
    // Room beyond the text, so that small changes in length need no new buffer: a first text of
    // 100 characters gets 4196 bytes, and later ones of up to 4195 fit into them.
    constexpr size_t kSpare = 4096;
    auto& data = m_state->data[second];
    // Null blanks the text but keeps the buffer for the next one.
    if (!text) {
        if (data.text)
            memset(data.text, 0, data.size);
        return DB_STS_SUCCESS;
    }
    const size_t length = strlen(text);
    // Equal lengths need a new buffer too, because of the terminating zero. The old buffer is
    // released before the copy, so text must not be the pointer that GetData returned.
    if (length >= data.size) {
        OsFree(data.text);
        data = {static_cast<char*>(OsAlloc(length + kSpare)), length + kSpare};
        if (!data.text) {
            // With the size back at 0, the next call with a text tries to allocate again instead
            // of writing through null.
            data.size = 0;
            OsLogSerious("OsMemAlloc failed...");
            return DB_STS_FAIL;
        }
    }
    // Zeroing the whole buffer supplies the terminator and removes the rest of a longer earlier
    // text.
    memset(data.text, 0, data.size);
    memcpy(data.text, text, length);
    return DB_STS_SUCCESS;
}

// The firmware is used directly as an index and must lie within the array; the name is cut to the
// record.
void CDatabase::SetModelName(EDBID_FIRMWARE firmware, const char* name)
{
    StoreModelText(m_state->modelname[firmware], name);
}

const char* CDatabase::GetModelName(EDBID_FIRMWARE firmware)
{
    return m_state->modelname[firmware].text;
}

void CDatabase::SetWire(EDBID_FIRMWARE firmware, const char* wire)
{
    StoreModelText(m_state->wire[firmware], wire);
}

const char* CDatabase::GetWire(EDBID_FIRMWARE firmware)
{
    return m_state->wire[firmware].text;
}

void CDatabase::SetEncryptionProfile(const char* profile)
{
    COsString::SStrCpy(m_state->encryptionprofile, sizeof m_state->encryptionprofile, profile);
}

const char* CDatabase::GetEncryptionProfile()
{
    return m_state->encryptionprofile;
}

// Replies, names and labels

EOSSTS CDatabase::CreateTaskReportStatus(const char* status, COsXmlTask* task, bool finalize, const char* detail)
{
    // Without a task of the caller's the database's own reply is used. It is cleared first, so an
    // earlier reply must have been read by then.
    COsXmlTask* const writer = task ? task : m_state->reply;
    writer->Clear();
    writer->StartTask(m_state->taskid, m_state->replyid, status, detail);
    // Left open when finalize is false, so that the caller can add to the task and finalize it
    // himself.
    if (finalize)
        writer->FinalizeTask(false, false);
    return writer->IsError(false) ? OS_STS_FAIL : OS_STS_SUCCESS;
}

const char* CDatabase::GetName(CDbDatum* datum)
{
    if (!datum) {
        OsLogError("Bad a_hdbdatum...");
        return nullptr;
    }
    if (!datum->GetLookup()) {
        OsLogSerious("Add edbid %d to lookup.dez...", datum->GetId());
        return "???";
    }
    return datum->GetLookup()->symbol + strlen("DB_ID_");
}

// The fallback is returned as it is, so a caller who passes null has to expect null.
const char* CDatabase::LabelGet(const char* key, const char* fallback, int index)
{
    const char* const label = m_state->labels->Get(key, index);
    return label ? label : fallback;
}

void CDatabase::UpdateLabels()
{
    m_state->labels->Open();
}

void CDatabase::LookupDump(const char* name)
{
    if (m_state->lookup)
        m_state->lookup->Dump(name);
}

// Change marks

void CDatabase::NotifySet(EDBNOTIFY kinds, CDbDatum* datum)
{
    // A null datum is passed on as well; the test protects only the log line, because GetName
    // would complain and return null.
    if (datum)
        OsLogDebug("db>>> NotifySet <%s>", GetName(datum));
    m_state->notify->Set(kinds, datum);
}

// clang-format off
void CDatabase::NotifyReset(EDBNOTIFY kinds, CDbDatum* datum) { m_state->notify->Reset(kinds, datum); }
CDbDatum* CDatabase::NotifyGetFirst(EDBNOTIFY kind) { return m_state->notify->GetFirst(kind); }
// Continues a walk that NotifyGetFirst began: the caller passes the same kind and the datum he got
// last.
CDbDatum* CDatabase::NotifyGetNext(EDBNOTIFY kind, CDbDatum* datum) { return m_state->notify->GetNext(kind, datum); }
int CDatabase::NotifyGetSidesCount() { return m_state->notify->GetSidesCount(); }
int CDatabase::NotifyGetImagesCount() { return m_state->notify->GetImagesCount(); }
void CDatabase::NotifyResetProfiles() { m_state->notify->ResetAll(DB_NOTIFY_PROFILES); }
// clang-format on

CDbDatum* CDatabase::NotifyGet(EDBNOTIFY kind, EDBID_WINDOW window, EDBBIN bin, EDBID id)
{
    return m_state->notify->Get(kind, window, bin, id);
}

// Clears three sorts of marks and leaves those of the profiles, which have NotifyResetProfiles.
// The cast is needed because joining the enumerators gives an integer.
void CDatabase::NotifyResetAll()
{
    m_state->notify->ResetAll(static_cast<EDBNOTIFY>(DB_NOTIFY_VALUE | DB_NOTIFY_ACCESS | DB_NOTIFY_CONSTRAINT));
}
