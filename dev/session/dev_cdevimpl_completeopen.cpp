// Brings a device from an open session to the state in which it can scan. CompleteOpen runs the
// steps in a fixed order, and only a failure to register the modules' callbacks makes it fail;
// later steps log their trouble or pass over it. The database is the common ground: ConnectValues
// ties its settings to the scanner by the table below, MessageRelay uses it as a letter box
// between module and image processing, and ChooseProfile fills it with the starting values. The
// lock on the scanner is let go last.
#define OS_UNIT "dev_cdevimpl"
// What follows when the modules are in a session: callbacks, dropout colours, versions, the starting profile and the
// report inquiry. At its end the scanner is free for others.

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_cfg.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdev.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/core/os_habits.h"

// The settings whose values live in the scanner, in the order in which their callbacks are registered.
struct CompleteValue {
    EDBID setting;
    // The direction that the callback serves. A setting that is both read from the scanner and
    // written to it has two rows, as DB_ID_METERPOWER has.
    EDBCALLBACK kind;
    CDevImpl::ValueCallback* callback;
    // When true, the row is left out for a scanner that doesn't support the setting; the other
    // rows are registered unasked.
    bool mustbesupported = false;
    EDBBIN bin = DB_BIN_MACHINE;
};
// The callbacks get the device as their user pointer, given by ConnectValues, so one constant
// table serves all devices.
static constexpr CompleteValue kCompleteValues[] = {
    {DB_ID_DIAGBACKGROUNDFRONT, DB_CALLBACK_SETLONG, CDevImpl::CallBackBackgroundFront},
    {DB_ID_DIAGBACKGROUNDREAR, DB_CALLBACK_SETLONG, CDevImpl::CallBackBackgroundRear},
    {DB_ID_DIAGELEVATOR, DB_CALLBACK_SETLONG, CDevImpl::CallBackElevator},
    {DB_ID_DIAGCOOLINGFAN, DB_CALLBACK_SETLONG, CDevImpl::CallBackCoolingFan},
    {DB_ID_ENERGYSTAR, DB_CALLBACK_SETLONG, CDevImpl::CallBackEnergyStar},
    {DB_ID_POWEROFFTIMEOUT, DB_CALLBACK_SETLONG, CDevImpl::CallBackPowerOffTimeout},
    {DB_ID_POWEROFFTIMEOUTENABLED, DB_CALLBACK_SETLONG, CDevImpl::CallBackPowerOffTimeoutEnabled},
    {DB_ID_DIAGFEEDERCLUTCH, DB_CALLBACK_SETLONG, CDevImpl::CallBackFeederClutch},
    {DB_ID_DIAGFRONTLAMPS, DB_CALLBACK_SETLONG, CDevImpl::CallBackFrontLamps},
    {DB_ID_DIAGREARLAMPS, DB_CALLBACK_SETLONG, CDevImpl::CallBackRearLamps},
    {DB_ID_DIAGREAREXIT, DB_CALLBACK_SETLONG, CDevImpl::CallBackRearExit},
    {DB_ID_DIAGTRANSPORTMOTOR, DB_CALLBACK_SETLONG, CDevImpl::CallBackTransportMotor},
    {DB_ID_DIAGTRAY, DB_CALLBACK_SETLONG, CDevImpl::CallBackTray},
    {DB_ID_DIAGFLATBED, DB_CALLBACK_SETLONG, CDevImpl::CallBackFlatbed},
    {DB_ID_FEEDERLOADED, DB_CALLBACK_GETLONG, CDevImpl::CallBackFeederLoaded},
    {DB_ID_MAGNIFICATIONFRONTX, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMagnificationFrontX},
    {DB_ID_MAGNIFICATIONFRONTX, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMagnificationFrontX},
    {DB_ID_MAGNIFICATIONFRONTY, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMagnificationFrontY},
    {DB_ID_MAGNIFICATIONFRONTY, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMagnificationFrontY},
    {DB_ID_MAGNIFICATIONREARX, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMagnificationRearX},
    {DB_ID_MAGNIFICATIONREARX, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMagnificationRearX},
    {DB_ID_MAGNIFICATIONREARY, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMagnificationRearY},
    {DB_ID_MAGNIFICATIONREARY, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMagnificationRearY},
    {DB_ID_TIMEDATE, DB_CALLBACK_GETSTRING, CDevImpl::CallBackTimeDate},
    {DB_ID_TIMEDATEUTC, DB_CALLBACK_GETSTRING, CDevImpl::CallBackTimeDateUtc},
    {DB_ID_METERLAMPFRONT, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterLampFront},
    {DB_ID_METERLAMPFRONT, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterLampFront},
    {DB_ID_METERLAMPREAR, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterLampRear},
    {DB_ID_METERLAMPREAR, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterLampRear},
    {DB_ID_METERPAGECOUNT, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterPageCount},
    {DB_ID_METERPAGECOUNT, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterPageCount},
    {DB_ID_METERPOWER, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterPower},
    {DB_ID_METERPOWER, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterPower},
    {DB_ID_METERTRANSPORT, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterTransport},
    {DB_ID_METERTRANSPORT, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterTransport},
    {DB_ID_METERTRAY, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterTray},
    {DB_ID_METERTRAY, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterTray},
    {DB_ID_METERFIRSTSCAN, DB_CALLBACK_GETSTRING, CDevImpl::CallBackGetMeterFirstScan},
    {DB_ID_METERFIRSTSCAN, DB_CALLBACK_SETSTRING, CDevImpl::CallBackSetMeterFirstScan},
    {DB_ID_METERREAREXIT, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetMeterRearExit},
    {DB_ID_METERREAREXIT, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetMeterRearExit},
    {DB_ID_SERIALNUMBER, DB_CALLBACK_SETSTRING, CDevImpl::CallBackSetSerialNumber},
    {DB_ID_SERIALNUMBER, DB_CALLBACK_GETSTRING, CDevImpl::CallBackGetSerialNumber},
    {DB_ID_IMAGEADDRESSSCANNER, DB_CALLBACK_GETSTRING, CDevImpl::CallBackGetImageAddressScanner},
    {DB_ID_INDEXINGDOCUMENT, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetIndexingDocument, true},
    {DB_ID_INDEXINGDOCUMENT, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetIndexingDocument, true},
    {DB_ID_INDEXINGSHEET, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetIndexingSheet, true},
    {DB_ID_INDEXINGSHEET, DB_CALLBACK_GETLONG, CDevImpl::CallBackGetIndexingSheet, true},
    {DB_ID_DEVICEONLINE, DB_CALLBACK_SETLONG, CDevImpl::CallBackSetDeviceOnline},
    {DB_ID_ECDO, DB_CALLBACK_LOAD, CDevImpl::CallBackEcdo, true, DB_BIN_BITONAL_FRONT},
    {DB_ID_PAPERSOURCE, DB_CALLBACK_SETLONG, CDevImpl::CallBackPaperSource},
};

// Fits CompleteOpen to a plain callback: the pointer is the device, and null or any status but
// success becomes OS_STS_FAIL.
EOSSTS CDevImpl::CompleteOpenCallback(void* devimpl)
{
    CDevImpl* const self = static_cast<CDevImpl*>(devimpl);
    return self && self->CompleteOpen(true) == DEV_STS_SUCCESS ? OS_STS_SUCCESS : OS_STS_FAIL;
}

// The flag appears in the log only; the steps are the same for both kinds of call.
EDEVSTS CDevImpl::CompleteOpen(bool calledback)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDevImpl::CompleteOpen(%d)", calledback);
    if (!RegisterModuleCallbacks())
        return DEV_STS_FAIL;
    GetEcdo();
    if (CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_PROCESSING, kDevAdf))
        ziriv->GetVersion(UseZiriv(DEV_ZIRIV_PROCESSING, kDevFlatbed));
    // Under DEV_DRIVER_STI the settings stay unconnected: none of the table's callbacks is
    // registered, and the defaults aren't fixed either.
    if (m_pod->drivertype != DEV_DRIVER_STI)
        ConnectValues();
    // Called for both units without a check, as MessageRelay itself returns when a unit or its
    // image processing isn't there.
    MessageRelay(kDevAdf);
    MessageRelay(kDevFlatbed);
    ChooseProfile();
    CreateReportInquiry();

    // A unit that the scanner lacks is passed over, so one with a feeder alone gets one round of
    // files.
    for (const EDBID_FIRMWARE firmware : {kDevAdf, kDevFlatbed}) {
        if (!m_pod->devdata || !(firmware == kDevAdf ? HasFeeder() : HasFlatbed()))
            continue;
        // Has to come before the two calls below, which write the files. The number is asked for
        // only when the database has none yet.
        if (!DevSerialNumber(m_pod->database, firmware)[0])
            AskSerialNumber(firmware);  // the files lie in a folder of that name
        m_pod->devdata->CreateOnlineFile(firmware, m_pod->database);
        m_pod->devdata->UpdateDeviceXml(firmware, m_pod->database, m_pod->dev);
    }

    ResourceRemainLocked(false);
    // Follows ChooseProfile, so that what is sent are the starting profile's settings. It takes
    // and releases a lock of its own, apart from the two unlocks below.
    UpdateScanner();
    // Only the entry's presence counts, not its value: even a 0 there keeps the lock from being
    // released here.
    if (!m_pod->database->ConfigExists("skipresourceunlock", DB_CONFIGTARGET_MODEL)) {
        // The modules get it twice.
        ResourceUnlock(false);
        ResourceUnlock(false);
    }
    return DEV_STS_SUCCESS;
}

bool CDevImpl::RegisterModuleCallbacks()
{
    // Registers both callbacks for one unit. The first failure ends it and becomes the result, so
    // a unit without the image callback gets no button callback. Images of both units arrive at
    // the same function, while each unit has its own for buttons, which tells the handler where
    // the button was pressed.
    const auto add = [this](EDBID_FIRMWARE firmware, DevCallback button) {
        EDEVSTS status = RegisterCallback(firmware, "imageavailable", CallBackImageAvailable, this);
        if (status != DEV_STS_SUCCESS)
            OsLogSerious("RegisterCallback failed...");
        else if ((status = RegisterCallback(firmware, "buttonevent", button, this)) != DEV_STS_SUCCESS)
            OsLogError("Report status failed from <registercallback> buttonevent...");
        return status;
    };
    // A scanner without a feeder counts as done for that half. When the feeder's part fails, the
    // flatbed's isn't tried, and CompleteOpen gives up.
    return (!HasFeeder() || add(kDevAdf, CallBackButtonEventAdf) == DEV_STS_SUCCESS) &&
           m_pod->devdevice->SendToFlatbedToo([&] { return add(kDevFlatbed, CallBackButtonEventFlatbed); }) ==
               DEV_STS_SUCCESS;
}

void CDevImpl::ConnectValues()
{
    CDatabase* const database = m_pod->database;
    // Comes before the loop, so the defaults are put right before this table's callbacks are
    // registered.
    database->FixDefaultAll();
    for (const CompleteValue& value : kCompleteValues)
        if (!value.mustbesupported || database->IsIdSupported(value.setting))
            database->RegisterCallback(value.kind, value.setting, value.bin, value.callback, this);

    // Fetched once from the scanner.
    if (database->IsIdSupported(DB_ID_IMAGEADDRESS)) {
        // This read and the two below go through the get callbacks registered in the loop, so they
        // have to stay behind it. The values are used for the log only; the reading itself is what
        // matters.
        const char* const address = database->GetCurrentStringFromId(DB_ID_IMAGEADDRESSSCANNER);
        OsLogDebug("DB_ID_IMAGEADDRESSSCANNER...%s", address ? address : "");
    }
    if (database->IsIdSupported(DB_ID_INDEXINGDOCUMENT)) {
        const long document = database->GetCurrentLongFromId(DB_ID_INDEXINGDOCUMENT);
        OsLogDebug("DB_ID_INDEXINGDOCUMENT...%ld", document);
    }
    if (database->IsIdSupported(DB_ID_INDEXINGSHEET)) {
        const long sheet = database->GetCurrentLongFromId(DB_ID_INDEXINGSHEET);
        OsLogDebug("DB_ID_INDEXINGSHEET...%ld", sheet);
    }
}

// Hands the scanner's module and image processing what each has to tell the other, until neither has more.
void CDevImpl::MessageRelay(EDBID_FIRMWARE firmware)
{
    // May be null, which the checks below treat like image processing that doesn't serve this
    // unit.
    CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, firmware);
    if (firmware == kDevAdf) {
        if (!ziriv || !ziriv->HaveAdfZiriv()) {
            OsLogDebug("Skip message relay - no adf ziriv");
            return;
        }
    } else if (firmware == kDevFlatbed) {
        if (!HasFlatbed())
            return;
        if (!ziriv || !ziriv->HaveFlatbedZiriv()) {
            OsLogDebug("Skip message relay - no flatbed ziriv");
            return;
        }
    } else {
        OsLogDebug("Skip message relay");
        return;
    }

    // Selects one of the two letter boxes in the database: true is the text meant for the
    // scanner's module, false the one for image processing.
    constexpr bool kForModule = true;
    constexpr bool kForZiriv = false;
    CDatabase* const database = m_pod->database;
    // A box that holds null and one that holds an empty text both count as empty.
    const auto haspending = [database](bool which) {
        const char* const text = database->GetData(which);
        return text && text[0];
    };
    // Both begin with success, so each side is asked at least once, even when no message waits.
    EDEVSTS module = DEV_STS_SUCCESS;
    EDEVSTS processing = DEV_STS_SUCCESS;
    do {
        // A side has its turn while its last answer was success, or when the other one has left it
        // a message. One that failed or has finished is thus called again only for new mail.
        if (module == DEV_STS_SUCCESS || haspending(kForModule)) {
            module = m_pod->devdevice->MessageRelay(firmware, database->GetData(kForModule));
            // Emptied after the call, as the text is handed over from this box. If it stayed,
            // haspending would find it again and the loop wouldn't end.
            database->SetData(nullptr, kForModule);
            // Success without a message for the other side means that this one has no more to say.
            // Say the module leaves a message in its first turn and image processing answers with
            // success and none: the latter is finished, the module gets one more turn, and if that
            // brings nothing the loop ends.
            if (module == DEV_STS_SUCCESS && !haspending(kForZiriv))
                module = DEV_STS_ENDOFMESSAGES;
        }
        if (processing == DEV_STS_SUCCESS || haspending(kForZiriv)) {
            processing = ziriv->MessageRelay(database->GetData(kForZiriv));
            database->SetData(nullptr, kForZiriv);
            if (processing == DEV_STS_SUCCESS && !haspending(kForModule))
                processing = DEV_STS_ENDOFMESSAGES;
        }
    } while (haspending(kForModule) || haspending(kForZiriv) || module == DEV_STS_SUCCESS || processing == DEV_STS_SUCCESS);
}

// The profile that the application asked for, else the default one.
void CDevImpl::ChooseProfile()
{
    CDatabase* const database = m_pod->database;
    // Null when the application has asked for no profile; the choice below then begins with the
    // default one.
    const char* const wanted = DevConfigText(database, "profileitem", DB_CONFIGTARGET_MODEL, nullptr);
    if (wanted)
        OsLogDebug("SessionBegin profile: <%s>", wanted);

    database->SetDbState(DB_STATE_DEVICEEXCHANGE);
    // A function of its own so that each success can leave by return and the database state is
    // still cleared after it.
    const auto choose = [&] {
        constexpr EOSSTS kNoSuchProfile = OS_STS_BADARG;
        // That there is no such profile is expected here and isn't logged; other errors are. In
        // both cases the search goes on with the ordinary profiles.
        if (CDbProfileList::CheckConfig(DB_PROFILECONFIG_STARTNONSCANNER)) {
            const EOSSTS status = database->ProfileSetCurrentNonScanner(wanted);
            if (status == OS_STS_SUCCESS)
                return;
            if (status != kNoSuchProfile)
                OsLogError("profile: ProfileSetNonScanner() failed...");
        }
        if (wanted && wanted[0]) {
            if (database->ProfileSetCurrent(wanted) == OS_STS_SUCCESS)
                return;
            OsLogError("profile: ProfileSetCurrent(%s) failed...", wanted);
        }
        // Each step is tried only when the one before has failed: "Default", then no name at all,
        // then a reset. A wanted profile that doesn't exist therefore logs an error and normally
        // ends with "Default". Even a failed reset doesn't stop the opening.
        if (database->ProfileSetCurrent("Default") == OS_STS_SUCCESS)
            return;
        OsLogDebug("profile: ProfileSetCurrent(Default) failed...");
        if (database->ProfileSetCurrent(nullptr) == OS_STS_SUCCESS)
            return;
        OsLogDebug("profile: ProfileSetCurrent(0) failed...");
        if (database->ProfileReset(true) != OS_STS_SUCCESS)
            OsLogDebug("profile: ProfileReset failed...");
    };
    choose();
    database->ClearDbState(DB_STATE_DEVICEEXCHANGE);
}

// An installation may want the scanner to have the settings before the first scan.
void CDevImpl::UpdateScanner()
{
    constexpr int kUpdate = 1;
    // Only this bit counts: a setting of 3 updates the scanner, one of 2 doesn't.
    if (!(DbCfgNumber(DB_CFGTAG_FORCEUPDATESCANNERONOPEN) & kUpdate))
        return;
    OsLogDebug("CompleteOpen: SetAttributes enter");
    // Without the lock the update is left out and the opening goes on, as nothing is reported to
    // the caller.
    if (ResourceLock(false) == DEV_STS_SUCCESS) {
        SetAttributes(true, false);
        // The settings go out once for each unit; the second flag picks the flatbed. Both passes
        // share one lock, so no one else gets in between them.
        if (HasFlatbed())
            SetAttributes(true, true);
        ResourceUnlock(false);
    }
    OsLogDebug("CompleteOpen: SetAttributes exit");
}
