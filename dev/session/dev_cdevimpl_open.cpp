// Builds a session in dependent steps: the device and its hosts, the choice of host for each slot,
// the session objects, an optional data thread, the modules, the chosen hosts, and last an
// exclusive driver event. Everything hangs on the shared DevImplPod, where what was made before a
// failure stays until the destructor deletes it. Hosts are reached by role through UseZiriv, which
// builds on the active host that ConfigureDevZiriv records. If the feeder's module fails, the open
// fails; if the flatbed's fails, DropFlatbed takes it out and the session goes on. Taking down
// stops the threads before deleting what they use.
#define OS_UNIT "dev_cdevimpl"
// Makes a new device object ready for a session, and takes everything down again. Also here: which image-processing host
// serves which part of the scanner.

#include "db/core/database/db_cdatabase.h"
#include "dev/data/dev_cdevdata.h"
#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "dev/scan/dev_cdevimageend.h"
#include "dev/scan/dev_cimgqueue.h"
#include "drv/drv_cdriver.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/image/os_cosimage.h"
#include "os/net/os_cossocket.h"
#include "os/usb/os_cosusb.h"
#include "os/xml/os_cosxmltask.h"

// ---- Interface open ----

EDEVSTS CDevImpl::InterfaceOpen(EDEVDRIVER driver, CDev* dev)
{
    DevImplPod& pod = *m_pod;
    pod.drivertype = driver;
    pod.firmwarecurrent = kDevAdf;
    pod.firmwaresetup = kDevNoModule;

    // Has to succeed before anything else, because ConfigureDevZiriv and OpenModules use the hosts
    // without testing them for null.
    if (!CreateHosts(dev))
        return DEV_STS_FAIL;
    // Only the feeder's slot is set up here; the flatbed's waits until OpenModules has the feeder
    // open and knows that there is a flatbed.
    ConfigureDevZiriv(kDevAdf);

    const bool monitor = driver == DEV_DRIVER_WIA || driver == DEV_DRIVER_STI;
    // For a WIA or STI driver whose default firmware is the flatbed, the open ends early and
    // successfully: no modules, no session objects, no driver event. With another default firmware
    // the same driver gets the STI mode and a full open.
    const bool nomodules = monitor && pod.database->GetDefaultLongFromId(DB_ID_FIRMWARE) == DB_ID_FIRMWARE_ENUM_FLATBED;
    pod.devdevice->WIAMode(monitor && !nomodules ? DEV_WIAMODE_STI : DEV_WIAMODE_NONE);
    if (nomodules) {
        pod.firmwarecurrent = kDevNoModule;
        OsLogDebug("Skip loading firmware");
        return DEV_STS_SUCCESS;
    }
    pod.firmwarecurrent = kDevBothModules;
    CreateSessionObjects();
    StartDataThread();

    // Success is zero, so a status that tests true is a failure and is returned as it is.
    if (const EDEVSTS status = OpenModules())
        return status;
    if (const EDEVSTS status = ZirivInterfaceOpen())
        return status;
    return OpenDriverEvent();
}

// Makes the device first, then the four hosts. After the first failure the rest are not tried;
// what exists already stays in the pod for the destructor.
bool CDevImpl::CreateHosts(CDev* dev)
{
    DevImplPod& pod = *m_pod;
    CDatabase* const database = pod.database;
    pod.devdevice = OsNew<CDevDevice>(database, dev);
    bool made = pod.devdevice != nullptr;
    // Captures the flag by reference, so each call sees whether all the earlier ones worked and
    // leaves its host untouched if not.
    const auto create = [&](CDevZiriv*& host, EDEVZIRIV role, EDBID_FIRMWARE firmware, const char* name) {
        if (made)
            host = OsNew<CDevZiriv>(role, firmware, name, database);
        made = made && host;
    };
    create(pod.ziriv[kDevAdf], DEV_ZIRIV_PROCESSING, kDevAdf, "zirivadf");
    create(pod.zirivdrvlet[kDevAdf], DEV_ZIRIV_DRVLET, kDevAdf, "drvletquarnadf");
    create(pod.ziriv[kDevFlatbed], DEV_ZIRIV_PROCESSING, kDevFlatbed, "zirivflatbed");
    create(pod.zirivdrvlet[kDevFlatbed], DEV_ZIRIV_DRVLET, kDevFlatbed, "drvletquarnflatbed");
    if (!made)
        OsLogSerious("OsMemNew failed...");
    return made;
}

// What can't be made stays null, and the open goes on: whoever needs it tests for it.
void CDevImpl::CreateSessionObjects()
{
    DevImplPod& pod = *m_pod;
    pod.diagnostic.thread = OsNew<COsThread>();
    pod.calibration.thread = OsNew<COsThread>();
    pod.events.event = OsNew<COsSync>();
    pod.inquirytask = OsNew<COsXmlTask>(nullptr, kDevTaskBytes);
    // Without a driver the queue gets no assistant.
    pod.imgqueue = OsNew<CImgQueue>(kDevImageQueueSlots, pod.driver ? pod.driver->GetDrvAssistant() : nullptr);
    pod.devimageend = OsNew<CDevImageEnd>(this);
    pod.userinputqueue = OsNew<CImgQueue>(kDevUserInputQueueSlots, nullptr);
    pod.devdata = OsNew<CDevData>(pod.driver, pod.database, pod.dev);
    // Marks the data as this object's own, so the destructor deletes it. Whoever receives the
    // pointer through devdataout only shares it, and may receive null.
    pod.devdataborrowed = false;
    if (pod.devdataout)
        *pod.devdataout = pod.devdata;
}

// Only one application reads the device data itself.
void CDevImpl::StartDataThread()
{
    DevImplPod& pod = *m_pod;
    const char* const application = OsCfgSetting(OS_CFGTAG_APPLICATION);
    if (!pod.devdata || !COsString::StrIstr(application, "Trelvo.exe"))
        return;
    pod.devdatathread = OsNew<COsThread>();
    pod.devdatasocket = OsNew<COsSocket>();
    // Leaves without starting the thread; the destructor deletes whichever of the two was made.
    if (!pod.devdatathread || !pod.devdatasocket)
        return;
    // Set before the thread starts, so that the thread finds its socket from its first step.
    pod.devdata->DevDataCommSetSocket(pod.devdatasocket);
    const OsThreadProc run = [](void* thread) { return CDevData::DevDataCommThreadLaunchpad(thread); };
    pod.devdatathread->Start("DevDataThread", run, pod.devdata);
}

// The feeder's module must open; without the flatbed's, the model counts as one that has none.
EDEVSTS CDevImpl::OpenModules()
{
    CDevDevice* const device = m_pod->devdevice;
    if (const EDEVSTS status = device->Load(kDevAdf, false)) {
        OsLogError("Failed to load library %d...", status);
        return status;
    }
    // The module is loaded by now, so a failure here has to unload it again, unlike a failed load
    // above.
    if (const EDEVSTS status = device->InterfaceOpen(kDevAdf, UseZiriv(DEV_ZIRIV_PROCESSING, kDevAdf)->HaveAdfZiriv())) {
        OsLogError("Failed to open interface %d...", status);
        device->Unload(kDevAdf, m_pod->devdata);
        return status;
    }
    if (!HasFlatbed())
        return DEV_STS_SUCCESS;

    // Records the flatbed's active host, which DropFlatbed looks up if one of the next steps
    // fails.
    ConfigureDevZiriv(kDevFlatbed);
    if (const EDEVSTS status = device->Load(kDevFlatbed, true)) {
        OsLogError("***Running without flatbed: failed to load library %d...", status);
        DropFlatbed();
        return DEV_STS_SUCCESS;
    }
    const bool haveziriv = UseZiriv(DEV_ZIRIV_PROCESSING, kDevFlatbed)->HaveFlatbedZiriv();
    if (const EDEVSTS status = device->InterfaceOpen(kDevFlatbed, haveziriv)) {
        OsLogError("***Running without flatbed: failed to open interface %d...", status);
        DropFlatbed();
    }
    return DEV_STS_SUCCESS;
}

// Finds a name no other session holds by putting the system time after the prefix and creating the
// event exclusively. A name already taken means another try with a new time, up to 1000 tries; any
// other error ends the search at once. The winning name stays in the pod's events.
EDEVSTS CDevImpl::OpenDriverEvent()
{
    DevEvents& events = m_pod->events;
    constexpr char kPrefix[] = "DriverEvent_";
    constexpr int kAttempts = 1000;
    COsSync::EventRemoveAbandoned(kPrefix);
    // If CreateSessionObjects couldn't make the event, the loop doesn't run and the open fails
    // here.
    for (int attempt = 0; events.event && attempt < kAttempts; ++attempt) {
        OsTimeRecord now;
        char time[32];
        COsTime::GetSystemTime(&now);
        COsTime::GetStringTime(&now, time, sizeof time);
        COsString::SStrPrintf(events.name, sizeof events.name, "%s%s", kPrefix, time);
        const EOSSTS created = events.event->EventCreateExclusive(events.name);
        if (created == OS_STS_SUCCESS)
            return DEV_STS_SUCCESS;
        if (created != OS_STS_FILE_ALREADYEXISTS)
            break;
        COsTime::Sleep(1, OS_UNIT, __LINE__);  // another application has opened in this millisecond
    }
    OsLogError("EventCreate failed...");
    return DEV_STS_FAIL;
}

// Takes the flatbed out of the session: first its module, then its active host if there is one,
// then the configuration entries that say it exists.
void CDevImpl::DropFlatbed()
{
    m_pod->devdevice->Unload(kDevFlatbed, m_pod->devdata);
    if (CDevZiriv* const ziriv = UseZiriv(DEV_ZIRIV_ACTIVE, kDevFlatbed))
        ziriv->Unload();
    m_pod->database->ConfigDelete("modeldirectoryflatbed", DB_CONFIGTARGET_MODEL);
    m_pod->database->ConfigDelete("model", DB_CONFIGTARGET_FLATBED);  // the report inquiry names the scanner's devices
}

// ---- Image-processing hosts ----

EDEVSTS CDevImpl::ConfigureDevZiriv(EDBID_FIRMWARE firmware)
{
    // The firmware is used as an index into the host arrays below, so anything but these two must
    // be turned away first.
    if (firmware != kDevAdf && firmware != kDevFlatbed) {
        OsLogSerious("bad a_edbidfirmware...%d", firmware);
        return DEV_STS_FAIL;
    }
    const bool adf = firmware == kDevAdf;
    // The second host is asked only if the first answers with success. On a failure the
    // configurations and the active host stay as they were.
    EDEVSTS status = UseZiriv(DEV_ZIRIV_PROCESSING, firmware)->CheckForZirivInterfaceOpen();
    if (status == DEV_STS_SUCCESS)
        status = UseZiriv(DEV_ZIRIV_DRVLET, firmware)->CheckForZirivInterfaceOpen();
    if (status != DEV_STS_SUCCESS) {
        OsLogError("CheckForZirivInterfaceOpen failed...%d", status);
        return status;
    }

    CDevZiriv* const processing = m_pod->ziriv[firmware];
    CDevZiriv* const drvlet = m_pod->zirivdrvlet[firmware];
    // Both answers come from the processing host, also the one about the drvlet.
    const bool haveprocessing = adf ? processing->HaveAdfZiriv() : processing->HaveFlatbedZiriv();
    const bool havedrvlet = adf ? processing->HaveAdfDrvlet() : processing->HaveFlatbedDrvlet();
    if (haveprocessing && havedrvlet) {
        // When both are there, the processing host leads and is given the drvlet as its partner;
        // the drvlet gets no partner in return.
        processing->SetConfiguration(DEV_ZIRIVCONFIG_CHAINED, true, drvlet);
        drvlet->SetConfiguration(DEV_ZIRIVCONFIG_CHAINED, false, nullptr);
    } else if (haveprocessing) {
        processing->SetConfiguration(DEV_ZIRIVCONFIG_PROCESSING, true, nullptr);
        drvlet->SetConfiguration(DEV_ZIRIVCONFIG_NONE, false, nullptr);
    } else if (havedrvlet) {
        processing->SetConfiguration(DEV_ZIRIVCONFIG_PROCESSING, false, nullptr);
        drvlet->SetConfiguration(DEV_ZIRIVCONFIG_DRVLET, true, nullptr);
    } else {
        processing->SetConfiguration(DEV_ZIRIVCONFIG_NONE, false, nullptr);
        drvlet->SetConfiguration(DEV_ZIRIVCONFIG_NONE, false, nullptr);
    }
    // The drvlet becomes active only when it is alone. With both, with processing alone or with
    // neither, it is the processing host, so after a success the slot is filled.
    m_pod->zirivactive[firmware] = havedrvlet && !haveprocessing ? drvlet : processing;
    return DEV_STS_SUCCESS;
}

CDevZiriv* CDevImpl::UseZiriv(EDEVZIRIV role, EDBID_FIRMWARE firmware)
{
    const int slot = firmware == kDevFlatbed ? kDevFlatbed : kDevAdf;
    CDevZiriv* const active = m_pod->zirivactive[slot];
    CDevZiriv* const processing = m_pod->ziriv[slot];
    CDevZiriv* const drvlet = m_pod->zirivdrvlet[slot];

    CDevZiriv* host;
    // With the swap, a request for the processing or the active role gives the drvlet, and a
    // request for the drvlet gives the processing host.
    if (active && active->HaveZirivAndDrvlet(firmware) && active->IsSkipImageProcessingZiriv())
        host = role == DEV_ZIRIV_DRVLET ? processing : drvlet;  // the scan skips image processing: the roles swap
    else if (role == DEV_ZIRIV_ACTIVE)
        host = active;
    else
        host = role == DEV_ZIRIV_PROCESSING ? processing : drvlet;
    return host ? host : m_pod->zirivactive[firmware];
}

// The slots whose host in use has something to do; a model without a flatbed has only the first.
CDevImpl::ZirivSlots CDevImpl::GetZirivSlots()
{
    CDevZiriv* const adf = UseZiriv(DEV_ZIRIV_ACTIVE, kDevAdf);
    CDevZiriv* const flatbed = UseZiriv(DEV_ZIRIV_ACTIVE, kDevFlatbed);
    ZirivSlots slots;
    slots.adf = adf && adf->HaveAdfZirivOrDrvlet() ? adf : nullptr;
    slots.flatbed = flatbed && flatbed->HaveFlatbedZirivOrDrvlet() ? flatbed : nullptr;
    // The flatbed's slot is cleared only when the feeder's is filled as well; a flatbed host on
    // its own is kept.
    if (slots.adf && slots.flatbed && !HasFlatbed())
        slots.flatbed = nullptr;
    return slots;
}

EDEVSTS CDevImpl::ZirivInterfaceOpen()
{
    const ZirivSlots slots = GetZirivSlots();
    // Having no host to open is a success, not an error.
    if (!slots.adf && !slots.flatbed)
        return DEV_STS_SUCCESS;
    const bool both = slots.adf && slots.flatbed;

    // The feeder's host goes first if there is one. Its failure ends the open, and so does that of
    // a flatbed host which stands alone.
    CDevZiriv* const first = slots.adf ? slots.adf : slots.flatbed;
    EDEVSTS status = first->Load();
    if (status != DEV_STS_SUCCESS) {
        OsLogError("Failed to load library %d...", status);
    } else if ((status = first->InterfaceOpen()) != DEV_STS_SUCCESS) {
        OsLogError("Failed to open interface %d...", status);
        first->Unload();
    }
    if (status != DEV_STS_SUCCESS) {
        // Undoes the work of OpenModules for the devices whose hosts were to be opened: with both
        // slots filled, both modules go.
        m_pod->devdevice->Unload(both ? kDevBothModules : slots.adf ? kDevAdf : kDevFlatbed, m_pod->devdata);
        return status;
    }
    if (!both)
        return DEV_STS_SUCCESS;

    // The feeder works without the flatbed.
    if (const EDEVSTS load = slots.flatbed->Load()) {
        OsLogDebug("Failed to load library %d...", load);
        DropFlatbed();
    } else if (const EDEVSTS open = slots.flatbed->InterfaceOpen()) {
        OsLogDebug("Failed to open interface %d...", open);
        DropFlatbed();
    }
    return DEV_STS_SUCCESS;
}

// Before each scan. The former partner has died, or was given up.
EDEVSTS CDevImpl::ZirivRestart()
{
    const ZirivSlots slots = GetZirivSlots();
    // Hosts that are missing or still ready are passed over. The feeder comes first, and if its
    // restart fails the flatbed's is not tried.
    for (CDevZiriv* const host : {slots.adf, HasFlatbed() ? slots.flatbed : nullptr}) {
        const EDEVSTS status =
            host && !host->IsReady() ? host->Restart(m_pod->devdevice->IsResourceBegun()) : DEV_STS_SUCCESS;
        if (status != DEV_STS_SUCCESS) {
            OsLogError("Failed to start image processing again...%d", status);
            return status;
        }
    }
    return DEV_STS_SUCCESS;
}

// Reaches all four hosts, not just the active ones, and passes over those that were never made.
void CDevImpl::GiveUpProcessing(int waited)
{
    for (const EDBID_FIRMWARE firmware : {kDevAdf, kDevFlatbed})
        for (CDevZiriv* const host : {m_pod->ziriv[firmware], m_pod->zirivdrvlet[firmware]})
            if (host)
                host->GiveUp(waited);
}

// ---- Close ----

void CDevImpl::InterfaceClose()
{
    // Raised before the threads are stopped, so that the log saving can notice it and end by
    // itself.
    m_pod->savelog.cancel = true;
    EndMaintenance();
    // A calibration may still be at work in a module that is offline.
    for (COsThread* const thread : {m_pod->savelog.thread, m_pod->diagnostic.thread, m_pod->calibration.thread})
        if (thread)
            thread->Stop(false, COsThread::kStopMs);
    // The hosts are unloaded before the modules. Pointers are tested throughout, because the
    // destructor also comes here after an open that failed halfway.
    for (const EDBID_FIRMWARE firmware : {kDevAdf, kDevFlatbed})
        if (CDevZiriv* const host = m_pod->zirivactive[firmware])
            host->Unload();
    if (m_pod->devdevice)
        m_pod->devdevice->Unload(kDevBothModules, m_pod->devdata);
}

CDevImpl::~CDevImpl()
{
    if (!m_pod)
        return;
    // A named local, so it lasts until the destructor returns; an unnamed one would end with this
    // statement.
    const OsCancelOff whole;
    DevImplPod& pod = *m_pod;

    // First every thread ends, then what they use goes.
    if (pod.driver || ScanIsScanning())
        ScanEnd();
    if (pod.devdatathread) {
        // Without a socket StartDataThread never started the thread, so there is nothing to stop.
        // With one, the select is cancelled first, so that the thread isn't left waiting in it
        // while it is being stopped.
        if (pod.devdatasocket) {
            constexpr int kDataThreadMs = 2000;
            pod.devdatasocket->CancelSelect();
            pod.devdatathread->Stop(false, kDataThreadMs);
        }
        OsDelete(pod.devdatathread);
    }
    // Stops the remaining threads and unloads hosts and modules, so it must come before the
    // deletes below.
    InterfaceClose();
    OsDelete(pod.savelog.thread);
    OsDelete(pod.diagnostic.thread);
    OsDelete(pod.calibration.thread);
    OsDelete(pod.devdatasocket);
    OsDelete(pod.scan.image);
    OsDelete(pod.devdevice);
    for (const EDBID_FIRMWARE firmware : {kDevAdf, kDevFlatbed}) {
        // Only a second pointer to one of the two hosts deleted next, so it is cleared and never
        // deleted itself.
        pod.zirivactive[firmware] = nullptr;
        OsDelete(pod.ziriv[firmware]);
        OsDelete(pod.zirivdrvlet[firmware]);
    }

    if (pod.events.event)
        pod.events.event->SimpleEventClose();
    OsDelete(pod.devimageend);
    OsDelete(pod.events.event);
    OsDelete(pod.inquirytask);
    OsDelete(pod.imgqueue);
    OsDelete(pod.userinputqueue);
    OsDelete(pod.usb);
    // Borrowed data belongs to someone else and is left alone.
    if (!pod.devdataborrowed)
        OsDelete(pod.devdata);
    // Goes last, as the local reference used above points into it.
    OsDelete(m_pod);
}
