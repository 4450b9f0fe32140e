// Creates the state record that the device object's methods share and answers the short requests
// made to it. Questions and commands for the scanner go on to the device module, history files to
// the data object, and configuration questions to the database. Status, error text and callbacks
// stay in the record, partly as atomics, since several threads meet there. The device module is
// null until the interface has been opened, so what needs it checks for that first.
#define OS_UNIT "dev_cdevimpl"
// The device object's construction, its status words, and the small things that it passes on.

#include "dev/dev_cdevimpl.h"

#include <algorithm>
#include <iterator>

#include "db/core/database/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/module/dev_cdevdevice.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"

CDevImpl::CDevImpl(CDatabase* database, CDev* dev, CDriver* driver, DevCallback statuscallback, CDevData* data,
                   CDevData** dataout)
{
    // A constructor has no status to return, so a null m_pod tells the creator that this failed.
    // Test it before calling other methods, for they use the record without a check.
    m_pod = OsNew<DevImplPod>();
    if (!m_pod) {
        OsLogSerious("Nope nope nope...");
        return;
    }
    m_pod->database = database;
    m_pod->dev = dev;
    m_pod->driver = driver;
    m_pod->statuscallback = statuscallback;
    m_pod->devdataout = dataout;
    if (!data)
        return;
    m_pod->devdata = data;
    m_pod->devdataborrowed = true;
    if (dataout)
        *dataout = data;
}

// ---- Status ----

static constexpr OsRow<EDEVSTS, const char*> kDevStatusWords[] = {
    {DEV_STS_SUCCESS, "success"},
    {DEV_STS_FAIL, "fail"},
    {DEV_STS_BADARG, "fail"},
    {DEV_STS_BUSY, "busy"},
    {DEV_STS_CALIBRATIONREQUIRED, "calibrationrequired"},
    {DEV_STS_CANCEL, "cancel"},
    {DEV_STS_CLEANGUIDES, "cleanguides"},
    {DEV_STS_COVEROPEN, "coveropen"},
    {DEV_STS_CRITICALERROR, "criticalerror"},
    {DEV_STS_DISCONNECTED, "disconnected"},
    {DEV_STS_DOUBLEDOCUMENT, "multifeed"},
    {DEV_STS_ECDOCUSTOMLEARNFAIL, "ecdocustomlearnfail"},
    {DEV_STS_ENDOFJOB, "endofoutput"},
    {DEV_STS_ENDOFOUTPUT, "fail"},
    {DEV_STS_LAMPSWARMINGUP, "lampswarming"},
    {DEV_STS_LOWMEMORY, "nomemory"},
    {DEV_STS_NOFEEDERFOUND, "nofeederfound"},
    {DEV_STS_NOIMAGEAVAILABLE, "noimageready"},
    {DEV_STS_NOPRINTHEADFOUND, "noprintheadfound"},
    {DEV_STS_NOTCOMPLETE, "notcomplete"},
    {DEV_STS_NOTENOUGHCOLOR, "notenoughcolor"},
    {DEV_STS_NOTENOUGHPAGES, "notenoughpages"},
    {DEV_STS_NOWHITEPATCHFOUND, "nowhitepatchfound"},
    {DEV_STS_PAPERJAM, "paperjam"},
    {DEV_STS_PROCESSERROR, "imageprocessingerror"},
    {DEV_STS_NOMEDIA, "nomedia"},
    {DEV_STS_ENDOFSHEET, "endofsheet"},
    {DEV_STS_ENDOFMESSAGES, "fail"},
    {DEV_STS_BLANKIMAGE, "fail"},
    {DEV_STS_USERACTION, "useraction"},
    {DEV_STS_USERINPUT, "fail"},
    {DEV_STS_NOTOWNER, "notowner"},
};
static_assert(OsNamesAll(kDevStatusWords, DEV_STS_LAST));

// The words go by the table, not by the names of the enum: DEV_STS_DOUBLEDOCUMENT gives
// "multifeed" and DEV_STS_ENDOFJOB gives "endofoutput", while DEV_STS_ENDOFOUTPUT itself gives
// "fail".
const char* CDevImpl::GetLexiconStatus(EDEVSTS status)
{
    return OsValueOf(kDevStatusWords, status, "fail");
}

// Without a device module the answer is kDevNotAllOnline, so IsOnline is then false with no check
// of its own.
int CDevImpl::GetDeviceStatus()
{
    return m_pod->devdevice ? m_pod->devdevice->GetDeviceStatus() : kDevNotAllOnline;
}

bool CDevImpl::IsOnline()
{
    return GetDeviceStatus() == kDevAllOnline;
}

bool CDevImpl::IsGone(EDBID_FIRMWARE firmware)
{
    return m_pod->devdevice && m_pod->devdevice->IsGone(firmware);
}

int CDevImpl::GetDriverState()
{
    return g_poslog ? g_poslog->GetDsState() : int{DRV_STATE_CLOSED};
}

EDEVSTS CDevImpl::GetDeviceStatusCallback()
{
    return m_pod->callbackstatus;
}

void CDevImpl::SetDeviceStatusCallback(EDEVSTS status)
{
    m_pod->callbackstatus = status;
    // Cuts the link to a datum whose reading was refused earlier; code that wants to name one has
    // to set it after this call.
    m_pod->unread = nullptr;
}

void CDevImpl::SetLastErrorText(const char* text)
{
    if (text)
        m_pod->lasterror.Set(text);
}

const char* CDevImpl::GetLastErrorText()
{
    return m_pod->lasterror.Get();
}

bool CDevImpl::SetUpdateMeters(bool update)
{
    return m_pod->updatemeters.exchange(update);
}

// ---- Callbacks of the session ----

void CDevImpl::MessageProc(EDEVDLG dialog, EDEVMSG message, char* text, int number, EDEVBUTTONS buttons)
{
    // Loaded once, so the pointer tested is the one called even if another thread changes it in
    // between.
    if (const DevMessageProc proc = m_pod->messageproc)
        proc(dialog, message, text, number, buttons);
}

EOSSTS CDevImpl::RegisterPnpchangeProc(DevCallback callback, void* user)
{
    // The user pointer goes in first because PnpChange loads the callback first: whoever sees the
    // first registered callback then finds its user as well.
    m_pod->pnpchangeuser = user;
    m_pod->pnpchange = callback;
    return OS_STS_SUCCESS;
}

void CDevImpl::PnpChange(const char* text)
{
    const DevCallback callback = m_pod->pnpchange;
    if (!callback)
        return;
    // The block is on the stack and ends with this call, so the callback mustn't keep its address.
    DevCallBackData data{m_pod->pnpchangeuser, text};
    callback(&data);
}

// ---- What others answer ----

EOSSTS CDevImpl::UnpackScanHistory(const char* file, const char* out, OsTimeRecord* since)
{
    if (!m_pod->devdata) {
        OsLogError("ppod->m_pdevdata is null...");
        return OS_STS_FAIL;
    }
    return m_pod->devdata->UnpackScanHistory(file, out, since);
}

EDEVSTS CDevImpl::SendMeterCommand(EDBID_FIRMWARE firmware, EDEVCMDTYPE type, EDBID id, const char* text)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->SendMeterCommand(firmware, type, id, text);
}

EDEVSTS CDevImpl::SetOcpButtons(const char* text)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->SetOcpButtons(text);
}

EDEVSTS CDevImpl::Sortappconfig(const char* text)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    return m_pod->devdevice->Sortappconfig(text);
}

// The module's reply lands in the model configuration, from which the number is read once the
// command has succeeded. No feeder, a refused lock, no module and a failed command all give 0, as
// does a value of -1: max(-1, 0) is 0.
int CDevImpl::GetOcpButton()
{
    if (!HasFeeder())
        return 0;
    if (const EDEVSTS status = ResourceLock(false)) {
        OsLogError("CDevImpl::Failed to lock resource %d", status);
        return 0;
    }
    // No return between lock and unlock: a missing module becomes a status instead, so that the
    // lock is given back on this path too.
    const EDEVSTS status = m_pod->devdevice ? m_pod->devdevice->GetOcpButton(DB_ID_FIRMWARE_ENUM_ADF) : DEV_STS_FAIL;
    ResourceUnlock(false);
    // A reply without a number leaves -1.
    return status == DEV_STS_SUCCESS ? std::max(m_pod->database->ConfigGetNumber("ocpbutton", DB_CONFIGTARGET_MODEL), 0) : 0;
}

bool CDevImpl::HasFeeder()
{
    return m_pod->database->ConfigEnumExists("papersource", "adf", DB_CONFIGTARGET_MODEL);
}

bool CDevImpl::HasFlatbed()
{
    return m_pod->database->ConfigExists("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL);
}
