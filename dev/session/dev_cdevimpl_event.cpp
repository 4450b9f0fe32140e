#define OS_UNIT "dev_cdevimpl"
// Driver events: what the front end is told outside its own calls. Each is queued and signalled; the front end then asks
// for the list.

#include <algorithm>
#include <cstring>
#include <string>
#include <vector>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_configtext.h"
#include "dev/module/dev_cdevdevice.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/os_table.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

// Guards the event slots of all device objects.
static OsSpinWord s_eventlock = nullptr;

// For the log, and for the front end.
struct EventWords {
    const char* name;
    const char* word;
};
static constexpr OsRow<EDEVEVENT, EventWords> kEventWords[] = {
    {DEV_EVENT_UNDEFINED, {"DEV_EVENT_UNDEFINED", nullptr}},
    {DEV_EVENT_DEVICEBUTTON, {"DEV_EVENT_DEVICEBUTTON", "devicebutton"}},
    {DEV_EVENT_DEVICEOFFLINE, {"DEV_EVENT_DEVICEOFFLINE", "deviceoffline"}},
    {DEV_EVENT_DEVICEONLINE, {"DEV_EVENT_DEVICEONLINE", "deviceonline"}},
    {DEV_EVENT_IMAGEAVAILABLE, {"DEV_EVENT_IMAGEAVAILABLE", "imageavailable"}},
    {DEV_EVENT_LAMPSWARMING, {"DEV_EVENT_LAMPSWARMING", "lampswarming"}},
    {DEV_EVENT_MULTIFEED, {"DEV_EVENT_MULTIFEED", "multifeed"}},
    {DEV_EVENT_OPENCOMPLETE, {"DEV_EVENT_OPENCOMPLETE", "opencomplete"}},
    {DEV_EVENT_PAPERJAM, {"DEV_EVENT_PAPERJAM", "paperjam"}},
    {DEV_EVENT_UIBUTTON, {"DEV_EVENT_UIBUTTON", "uibutton"}},
    {DEV_EVENT_IDMODIFIED, {"DEV_EVENT_IDMODIFIED", "idmodified"}},
    {DEV_EVENT_PNPCHANGE, {"DEV_EVENT_PNPCHANGE", "pnpchange"}},
    {DEV_EVENT_LAST, {"DEV_EVENT_LAST", nullptr}},
};
static_assert(OsNamesAll(kEventWords, static_cast<EDEVEVENT>(DEV_EVENT_LAST + 1)));

// ---- Raising ----

// The flatbed accessory's own lock follows the feeder scanner: it is free while that one is away. One that comes back by
// itself knows of no lock either.
void CDevImpl::LockFlatbedWithFeeder(EDEVEVENT event, EDBID_FIRMWARE firmware)
{
    if ((event != DEV_EVENT_DEVICEOFFLINE && event != DEV_EVENT_DEVICEONLINE) || !m_pod->devdevice)
        return;
    if (event == DEV_EVENT_DEVICEONLINE && firmware == DB_ID_FIRMWARE_ENUM_FLATBED)
        m_pod->devdevice->ResourceLock(true);  // if the scanner is held
    if (GetDriverState() <= DRV_STATE_SESSION || firmware != DB_ID_FIRMWARE_ENUM_ADF)
        return;
    const std::string_view type = DevConfigText(m_pod->database, "devicetypeflatbed");
    if (type != "flatbedaccessory" && type != "flatbedintegrated")
        return;
    if (event == DEV_EVENT_DEVICEOFFLINE)
        m_pod->devdevice->ResourceUnlock(true);
    else
        m_pod->devdevice->ResourceLock(true);
}

// False when the table was full; now it is empty.
static bool EventQueue(DevEvents& events, const DevEventSlot& slot)
{
    const OsSpinGuard lock(s_eventlock);
    DevEventSlot* const free = std::find_if(std::begin(events.slots), std::end(events.slots),
                                            [](const DevEventSlot& each) { return each.kind == DEV_EVENT_UNDEFINED; });
    if (free == std::end(events.slots)) {
        std::fill(std::begin(events.slots), std::end(events.slots), DevEventSlot{});
        return false;
    }
    *free = slot;
    if (events.event)
        events.event->SimpleEventSet();
    return true;
}

EOSSTS CDevImpl::SetDriverEvent(EDEVEVENT event, const char* text, EDBID_FIRMWARE firmware, const char* name)
{
    DevEvents& events = m_pod->events;
    LockFlatbedWithFeeder(event, firmware);
    // The feeder was empty. The front end hears of it unless the session goes on with the flatbed by itself.
    if (m_pod->scan.adftoflatbed && event == DEV_EVENT_IMAGEAVAILABLE && m_pod->statuscallback &&
        m_pod->statuscallback(m_pod->driver) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;

    if (event >= 0 && event <= DEV_EVENT_LAST)
        OsLogDebug("callback>>> SetDriverEvent(%s,%s)", kEventWords[event].value.name, text ? text : "null");
    else
        OsLogSerious("callback>>> SetDriverEvent(%d,%s)", event, text ? text : "null");

    const bool always = event == DEV_EVENT_DEVICEBUTTON || event == DEV_EVENT_DEVICEOFFLINE ||
                        event == DEV_EVENT_DEVICEONLINE || event == DEV_EVENT_UIBUTTON;
    if (events.skipsending && !always)
        return OS_STS_SUCCESS;
    if (event == DEV_EVENT_IMAGEAVAILABLE && !events.allowimageavailable)
        return OS_STS_SUCCESS;

    DevEventSlot slot{event, {}, {}};
    if (name)
        COsString::SStrCpy(slot.name, sizeof slot.name, name);
    if (text)
        COsString::SStrCpy(slot.text, sizeof slot.text, text);

    if (EventQueue(events, slot))
        return OS_STS_SUCCESS;
    OsLogDebug("No more empty slot for event %d...", event);
    return OS_STS_FAIL;
}

const char* CDevImpl::GetDriverEventName()
{
    return m_pod->events.name;
}

void CDevImpl::SkipSendingEvent(bool skip)
{
    m_pod->events.skipsending = skip;
}

void CDevImpl::AllowNotifyImageAvailable(bool allow)
{
    m_pod->events.allowimageavailable = allow;
}

// ---- Reporting ----

// The queued events, oldest first. They leave the table, so that a reply can be written without its lock; a table with an
// event that nobody knows stays as it is.
bool CDevImpl::TakeDriverEvents(std::vector<DevEventSlot>& list)
{
    DevEvents& events = m_pod->events;
    list.reserve(kDevEventSlots);
    int unknown = DEV_EVENT_UNDEFINED;
    {
        const OsSpinGuard lock(s_eventlock);
        for (const DevEventSlot& slot : events.slots) {
            if (slot.kind == DEV_EVENT_UNDEFINED)
                break;
            if (slot.kind < 0 || slot.kind >= DEV_EVENT_LAST)
                unknown = slot.kind;
            list.push_back(slot);
        }
        if (unknown == DEV_EVENT_UNDEFINED)
            std::fill_n(events.slots, list.size(), DevEventSlot{});
    }
    if (list.empty())
        OsLogDebug("No event in the queue");
    else if (unknown != DEV_EVENT_UNDEFINED)
        OsLogSerious("Unrecognized the event %d...", unknown);
    return !list.empty() && unknown == DEV_EVENT_UNDEFINED;
}

// A TWAIN application that lets the settings program scan hears of images once for each scan request.
bool CDevImpl::IsImageAvailableKnown()
{
    CDatabase* const database = m_pod->database;
    const auto is = [database](const char* key, const char* value) {
        return strcasecmp(DevConfigText(database, key), value) == 0;
    };
    if (strcmp(DevConfigText(database, "callername"), "twain") != 0 || !is("state-uimode", "scan"))
        return false;
    CDbDatum* const imagecount = database->Find(DB_ID_XFERCOUNT);
    return imagecount && database->GetCurrentLongNoCallback(imagecount) >= 1 && is("state-requestscan", "true") &&
           is("state-imageavailablesent", "true");
}

EDEVSTS CDevImpl::GetDriverEvent(COsXmlTask* task)
{
    std::vector<DevEventSlot> list;
    if (!TakeDriverEvents(list)) {
        task->StartTask(0, 0, "fail", nullptr);
        task->FinalizeTask();
        return DEV_STS_FAIL;
    }

    const auto connection = std::find_if(list.rbegin(), list.rend(), [](const DevEventSlot& slot) {
        return slot.kind == DEV_EVENT_DEVICEOFFLINE || slot.kind == DEV_EVENT_DEVICEONLINE;
    });
    const bool isoffline = connection != list.rend() && connection->kind == DEV_EVENT_DEVICEOFFLINE;
    const bool isscanning = GetDriverState() >= DRV_STATE_SCANNING;  // else they are left over from a former scan
    const bool skipimages = !isscanning || isoffline || IsImageAvailableKnown();
    const char* const folder = OsCfgSetting(OS_CFGTAG_MODELDIRECTORYREAL);
    bool opencomplete = false, imageskipped = false;

    task->StartTask(0, 0, "success", nullptr);
    task->StartCommand("reporteventlist", 1);
    for (const DevEventSlot& slot : list) {
        if (slot.kind == DEV_EVENT_IMAGEAVAILABLE) {
            imageskipped |= skipimages;
            if (skipimages)
                continue;
            m_pod->database->ConfigSetString("state-imageavailablesent", "true", DB_CONFIGTARGET_MODEL);
        }
        opencomplete |= slot.kind == DEV_EVENT_OPENCOMPLETE;
        const bool isdocument = slot.kind == DEV_EVENT_PNPCHANGE;
        task->StartCommand("eventitem", 2);
        task->AddArgument("event", kEventWords[slot.kind].value.word);
        task->AddArgument("folder", folder);
        task->AddArgument("value", isdocument ? "" : slot.text);
        if (isdocument && slot.text[0])
            task->AddPassThrough(slot.text);
        if (slot.name[0])
            task->AddArgument("devicetype", slot.name);
        task->FinalizeCommand("eventitem");
    }
    task->FinalizeCommand("reporteventlist");
    if (opencomplete && GetReportInquiry())
        task->AddPassThrough(GetReportInquiry());
    task->FinalizeTask();
    // The front end may not know of the scan yet, which only it can end.
    if (imageskipped && isoffline && isscanning)
        EventQueue(m_pod->events, {DEV_EVENT_IMAGEAVAILABLE, {}, {}});
    return DEV_STS_SUCCESS;
}

// ---- Callbacks of the scanner's modules ----

// The device object to which a button's document belongs, or null after a complaint.
static CDevImpl* EventGetButtonOwner(const char* document, const char* module)
{
    if (!document) {
        OsLogSerious("a_pvArg is null...");
        return nullptr;
    }
    OsLogDebugAt(OS_LOG_ENTRY, "callback>>> buttonevent(%s) %s", module, document);
    char text[64];
    COsXml::GetContent(document, "<callbackname>", "</callbackname>", text, sizeof text, false);
    if (strcmp(text, "buttonevent") != 0) {
        OsLogSerious("Unknown callbackname <%s>...", text);
        return nullptr;
    }
    COsXml::GetContent(document, "<userargumentptr>", "</userargumentptr>", text, sizeof text, false);
    CDevImpl* const owner = reinterpret_cast<CDevImpl*>(COsString::StrToFastHexIntPtr(text));
    if (!owner)
        OsLogSerious("userargumentptr is null...");
    return owner;
}

EOSSTS CDevImpl::CallBackButtonEventAdf(void* document)
{
    const char* const xml = static_cast<const char*>(document);
    CDevImpl* const owner = EventGetButtonOwner(xml, "adf");
    char button[64];
    if (owner && COsXml::GetContent(xml, "<button>", "</button>", button, sizeof button, false) && button[0])
        owner->SetDriverEvent(DEV_EVENT_DEVICEBUTTON, button, kDevNoModule, "adf");
    return OS_STS_SUCCESS;
}

// The flatbed accessory has no buttons of its own: the feeder scanner tells which one was pressed.
EOSSTS CDevImpl::CallBackButtonEventFlatbed(void* document)
{
    CDevImpl* const owner = EventGetButtonOwner(static_cast<const char*>(document), "flatbed");
    const int button = owner ? owner->GetOcpButton() : 0;
    if (button != 0)
        owner->SetDriverEvent(DEV_EVENT_DEVICEBUTTON, std::to_string(button).c_str(), kDevNoModule, "flatbed");
    return OS_STS_SUCCESS;
}

EOSSTS CDevImpl::CallBackImageAvailable(void* document)
{
    const char* const xml = static_cast<const char*>(document);
    if (!xml) {
        OsLogSerious("a_pvArg is null...");
        return OS_STS_SUCCESS;
    }
    OsLogDebugAt(OS_LOG_ENTRY, "callback>>> imageavailable %s", xml);
    char text[64];
    COsXml::GetContent(xml, "<callbackname>", "</callbackname>", text, sizeof text, false);
    if (strcmp(text, "imageavailable") != 0) {
        OsLogError("Unknown callbackname <%s>...", text);
        return OS_STS_SUCCESS;
    }
    COsXml::GetContent(xml, "<userargumentptr>", "</userargumentptr>", text, sizeof text, false);
    if (!text[0]) {
        OsLogError("userargumentptr not found...");
        return OS_STS_SUCCESS;
    }
    if (CDevImpl* const owner = reinterpret_cast<CDevImpl*>(COsString::StrToFastHexIntPtr(text)))
        owner->ScanThreadSetEvent(true);
    else
        OsLogError("pdevimpl is null...");
    return OS_STS_SUCCESS;
}
