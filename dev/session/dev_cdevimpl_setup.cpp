#define OS_UNIT "dev_cdevimpl"
// The set-up exchange: sends the database's settings to the scanner's module and to image processing.

#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_papersource.h"
#include "db/core/settings/db_cdbdatum.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_leaving.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/core/os_habits.h"

namespace {

// Marks the exchange in the database for as long as it lasts.
class SetupMarks {
public:
    SetupMarks(CDatabase* database, bool settingsonly) : m_database(database)
    {
        m_database->SetDbState(DB_STATE_SET);
        if (settingsonly)
            m_database->SetDbState(DB_STATE_ATTRIBUTES);
    }
    ~SetupMarks()
    {
        m_database->ClearDbState(DB_STATE_ATTRIBUTES);
        m_database->ClearDbState(DB_STATE_SET);
    }
    SetupMarks(const SetupMarks&) = delete;
    SetupMarks& operator=(const SetupMarks&) = delete;

private:
    CDatabase* m_database;
};

}  // namespace

// Whether the scan comes from the flatbed, kept as a state of the database. False for a paper source that doesn't exist.
bool CDevImpl::DecideFlatbedState()
{
    CDatabase* const database = m_pod->database;
    database->SetFeederEmpty(false);
    const auto decide = [database](bool flatbed) {
        if (flatbed)
            database->SetDbState(DB_STATE_PREVIEW);
        else
            database->ClearDbState(DB_STATE_PREVIEW);
        return true;
    };
    if (database->TestDbState(DB_STATE_CUSTOMLEARN))
        return true;
    if (database->TestDbState(DB_STATE_SCANLEARN))
        return decide(false);
    if (database->IsIdSupported(DB_ID_INPUTDOCUMENT) &&
        database->GetCurrentLongFromId(DB_ID_INPUTDOCUMENT) == DB_ID_INPUTDOCUMENT_ENUM_ONESIDEDREAR)
        return decide(false);

    switch (DbSheetsFromSource(database->GetCurrentLongFromId(DB_ID_PAPERSOURCE))) {
    case DbSheetsFrom::Feeder: return decide(false);
    case DbSheetsFrom::Flatbed: return decide(true);
    case DbSheetsFrom::Both: {
        // Paper in the feeder goes first.
        constexpr int kPaper = 2;
        const bool preview = database->GetCurrentLongFromId(DB_ID_PREVIEWMODE) == kDbTrue;
        if (!database->ConfigExists("inquiryflatbed", DB_CONFIGTARGET_MODEL))
            return decide(ScanIsFeederLoaded(preview) != kPaper);
        // This scanner chooses by itself, and is told where the page lies.
        database->SetFeederEmpty(m_pod->devdevice->IsFeederLoaded() != kPaper);
        return decide(false);
    }
    case DbSheetsFrom::Unknown: break;
    }
    OsLogError("Unknown papersource...");
    return false;
}

EDEVSTS CDevImpl::SetAttributes(bool settingsonly, bool flatbed)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    CDatabase* const database = m_pod->database;
    const SetupMarks marks(database, settingsonly);
    if (database->GetCurrentLongFromId(DB_ID_DEVICEONLINE) == kDbFalse) {
        OsLogError("Device offline...");
        return DEV_STS_DISCONNECTED;
    }
    const DevSettingUp settingup;
    if (const EDEVSTS status = settingsonly ? DEV_STS_SUCCESS : ZirivRestart())
        return status;
    if (!DecideFlatbedState())
        return DEV_STS_FAIL;
    if (flatbed)
        database->SetDbState(DB_STATE_PREVIEW);
    const EDBID_FIRMWARE slot =
        flatbed || database->NeedScanFromFlatbed(false) ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
    if (m_pod->devdevice->IsGone(slot)) {
        OsLogError("Flatbed offline...");
        return DEV_STS_DISCONNECTED;
    }

    // The scanner decides anew whether image processing is left out.
    if (CDevZiriv* const active = m_pod->zirivactive[slot])
        active->ResetSkipImageProcessingZiriv();
    // Whatever happened before, both partners hear the end of the set-up.
    CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, slot);  // null for a flatbed that the feeder's module drives
    if (ziriv)
        ziriv->CheckForZirivSetupScan(settingsonly);
    EDEVSTS status = SendAttributes(slot, ziriv, !settingsonly);
    const EDEVSTS deviceend = m_pod->devdevice->SetupEnd(slot, false);
    if (status == DEV_STS_SUCCESS && deviceend != DEV_STS_SUCCESS) {
        OsLogError("CDevImpl::SetAttributes - device SetupEnd failed...%d", deviceend);
        status = deviceend;
    }
    const EDEVSTS zirivend = ziriv ? ziriv->SetupEnd(false) : DEV_STS_SUCCESS;
    if (status == DEV_STS_SUCCESS && zirivend != DEV_STS_SUCCESS) {
        OsLogError("CDevImpl::SetAttributes - ziriv SetupEnd failed...%d", zirivend);
        status = zirivend;
    }
    return status;
}

EDEVSTS CDevImpl::SendAttributes(EDBID_FIRMWARE slot, CDevZiriv* ziriv, bool setupscan)
{
    constexpr EDBSTS kOffline = 15;  // the scanner's callback answered OS_STS_OFFLINE
    if (const EDEVSTS status = m_pod->devdevice->SetupBegin(slot, setupscan)) {
        OsLogError("CDevImpl::SetAttributes - device SetupBegin failed...%d", status);
        return status;
    }
    if (const EDEVSTS status = ziriv ? ziriv->SetupBegin(setupscan) : DEV_STS_SUCCESS) {
        OsLogError("CDevImpl::SetAttributes - ziriv SetupBegin failed...%d", status);
        return status;
    }
    m_pod->firmwaresetup = slot;
    const bool processing = ziriv && ziriv->UseImageProcessing(nullptr, nullptr);
    const EDBSTS sent =
        m_pod->database->MakeXmlAll(processing ? ZuvOrareCallbackFriend : nullptr, ScannerEntryCallbackFriend, this);
    m_pod->firmwaresetup = kDevNoModule;
    if (sent == DB_STS_SUCCESS)
        return DEV_STS_SUCCESS;
    const EDEVSTS status = sent == kOffline ? DEV_STS_DISCONNECTED : DEV_STS_FAIL;
    OsLogError("CDevImpl::SetAttributes - ziriv MakeXmlAll failed...%d %d", sent, status);
    return status;
}

// ---- Called by the database for each command that it has written ----

// Whom the database writes its settings for: it addresses both devices in turn with some of them.
EDBID_FIRMWARE CDevImpl::GetSettingsSlot()
{
    return m_pod->database->NeedScanFromFlatbed(false) ? DB_ID_FIRMWARE_ENUM_FLATBED : DB_ID_FIRMWARE_ENUM_ADF;
}

const char* CDevImpl::ScannerEntry()
{
    return m_pod->devdevice ? m_pod->devdevice->ScannerEntry(GetSettingsSlot(), m_pod->database->GetDbMakeXml()->task)
                            : nullptr;
}

const char* CDevImpl::ZuvOrare()
{
    CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, GetSettingsSlot());
    return ziriv ? ziriv->ZuvOrare(m_pod->database->GetDbMakeXml()->task, /*text=*/nullptr, /*forwardall=*/false,
                                   /*lock=*/true)
                 : nullptr;
}

EOSSTS CDevImpl::ScannerEntryCallbackFriend(void* devimpl)
{
    CDevImpl* const self = static_cast<CDevImpl*>(devimpl);
    if (!self)
        return OS_STS_FAIL;
    CDevDevice* const device = self->m_pod->devdevice;
    if (!device)
        return OS_STS_SUCCESS;
    const EDBID_FIRMWARE slot = self->GetSettingsSlot();
    const auto send = [&] { return device->Dispatch(self->ScannerEntry(), nullptr, false, slot); };
    const bool feederscans = slot == kDevFlatbed && self->m_pod->firmwaresetup == kDevAdf;
    switch (feederscans ? device->SendToFlatbedToo(send) : send()) {
    case DEV_STS_SUCCESS: return OS_STS_SUCCESS;
    case DEV_STS_DISCONNECTED: return OS_STS_OFFLINE;
    default: return OS_STS_FAIL;
    }
}

EOSSTS CDevImpl::ZuvOrareCallbackFriend(void* devimpl)
{
    CDevImpl* const self = static_cast<CDevImpl*>(devimpl);
    if (!self)
        return OS_STS_FAIL;
    const EDBID_FIRMWARE slot = self->m_pod->firmwaresetup;
    CDevZiriv* const ziriv = self->UseZiriv(DEV_ZIRIV_ACTIVE, slot);
    if (!ziriv || !ziriv->UseImageProcessing(nullptr, nullptr))
        return OS_STS_SUCCESS;
    const char* const reply = self->ZuvOrare();
    if (!reply)
        return OS_STS_SUCCESS;
    CDevDevice* const device = self->m_pod->devdevice;
    const bool success = device ? device->Dispatch(reply, nullptr, false, slot) == DEV_STS_SUCCESS
                                : strstr(reply, "<status>success</status>") != nullptr;
    return success ? OS_STS_SUCCESS : OS_STS_FAIL;
}

// ---- The set-up of the scanner's modules alone ----

EDEVSTS CDevImpl::SetupBegin(bool setupscan)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    const EDEVSTS status = m_pod->devdevice->SetupBegin(DB_ID_FIRMWARE_ENUM_ADF, setupscan);
    if (status != DEV_STS_SUCCESS)
        return status;
    return m_pod->devdevice->SendToFlatbedToo(
        [&] { return m_pod->devdevice->SetupBegin(DB_ID_FIRMWARE_ENUM_FLATBED, setupscan); });
}

void CDevImpl::SetupEnd(bool cancel)
{
    OS_FORWARD(m_pod->devdevice);
    m_pod->devdevice->SetupEnd(DB_ID_FIRMWARE_ENUM_ADF, cancel);
    if (HasFlatbed())
        m_pod->devdevice->SetupEnd(DB_ID_FIRMWARE_ENUM_FLATBED, cancel);
}
