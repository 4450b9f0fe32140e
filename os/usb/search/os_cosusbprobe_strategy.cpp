#define OS_UNIT "os_cosusb"
// What the three probes have in common: their lists and walks, the simulation, and the look at the bus.

#include <algorithm>
#include <cstdlib>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/usb/os_cosusb.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/ports/os_clibusb.h"
#include "os/usb/ports/os_copenusb.h"
#include "os/usb/search/os_cosusbprobestrategy.h"

namespace {

void ProbeLogRange(const OsUsbInfo& model, const std::string& serialnumber)
{
    const long long number = atoll(serialnumber.c_str());
    const long long minimum = atoll(model.szMinimumSerialNumber);
    const long long maximum = atoll(model.szMaximumSerialNumber);
    if (!model.szMaximumSerialNumber[0])
        OsLogDebug("usbpnp>>> scanner doesn't meet the minimum serial number value...<%lld> < <%lld> fails", number,
                   minimum);
    else if (!model.szMinimumSerialNumber[0])
        OsLogDebug("usbpnp>>> scanner doesn't meet the maximum serial number value...<%lld> > <%lld> fails", number,
                   maximum);
    else
        OsLogDebug("usbpnp>>> scanner doesn't meet the serial number range...<%lld> < <%lld> < <%lld> fails", minimum,
                   number, maximum);
    OsLogDebug("usbpnp>>> Vendor Id...........0x%04x", model.lVid);
    OsLogDebug("usbpnp>>> Product Id..........0x%04x", model.lPid);
}

}  // namespace

// ---- Lists and walks ----

OsUsbInfo* OsUsbRecords::Append(const OsUsbInfo& record)
{
    if (m_records.size() < kMost)
        return &m_records.emplace_back(record);
    OsLogError("usbpnp>>> too many devices, dropping...<%s> <%s>", record.szModelName, record.szSerialNumber);
    return nullptr;
}

OsUsbInfo* OsUsbRecords::At(size_t index)
{
    return index < m_records.size() && m_records[index].eosusbwire ? &m_records[index] : nullptr;
}

void OsUsbRecords::PutModelsFirst()
{
    for (size_t next = 1; next < m_records.size(); ++next)
        for (size_t at = next; at && OsUsbIsModel(m_records[at]) && strcmp(m_records[at - 1].szGroup, "flatbed") == 0; --at)
            std::swap(m_records[at - 1], m_records[at]);
}

OsUsbInfo* COsUsbProbeStrategy::Offer(OsUsbInfo* record)
{
    return record && OsUsbIsModel(*record) && !std::exchange(m_probedOffered, true) ? &m_probed : record;
}

OsUsbInfo* COsUsbProbeStrategy::GetFirst()
{
    m_probedOffered = false;
    return Offer(m_online.At(m_resultAt = 0));
}

OsUsbInfo* COsUsbProbeStrategy::GetNext()
{
    return Offer(m_online.At(++m_resultAt));
}

EOSSTS COsUsbProbeStrategy::RegisterDevicesForProbe(const char* devicelist, const char* options)
{
    constexpr size_t kModelSize = 64;
    const std::string_view wishes = options ? options : "";
    m_simulatedModel.clear();
    if (OsUsbHas(wishes, "<simulation>true</simulation>")) {
        m_simulatedModel = OsUsbElement(wishes, "mdl", kModelSize);
        m_simulation = true;
    } else if (OsUsbHas(wishes, "<simulation>once</simulation>")) {
        m_simulatedModel = "*";
        m_simulation = true;
    }
    m_filter.Clear();
    return Register(devicelist);
}

void COsUsbProbeStrategy::AddFilter(const OsUsbFind& entry)
{
    if (OsUsbInfo* const record = m_filter.Append({entry, OS_USBSTATE_CONFIGURED}))
        record->eosusbconnection = OS_USBCONNECTION_DISCONNECTED;
}

EOSSTS COsUsbProbeStrategy::LoadFilter(COsDeviceList& list, const char* devicelist)
{
    if (list.Load(/*all=*/true, devicelist) != OS_STS_SUCCESS) {
        OsLogError("usbpnp>>> Load failed...");
        return OS_STS_FAIL;
    }
    for (const OsUsbFind& entry : list.Entries())
        AddFilter(entry);
    return OS_STS_SUCCESS;
}

bool COsUsbProbeStrategy::ChooseFirstModel()
{
    m_online.PutModelsFirst();
    const OsUsbInfo* const model = m_online.FindIf(OsUsbIsModel);
    if (model)
        m_probed = *model;
    return model;
}

void COsUsbProbeStrategy::MarkFound(OsUsbInfo& record)
{
    strcpy(record.szSerialNumber, kOsUsbNoSerialNumber);
    record.lRev = 0;
    record.eosusbversion = OS_USBVERSION_2;
    record.eosusbstate = OS_USBSTATE_FOUND;
    record.eosusbconnection = OS_USBCONNECTION_CONNECTED;
}

// ---- Simulation ----

const OsUsbInfo* COsUsbProbeStrategy::SimulatedModel(bool usbonly)
{
    if (m_simulatedModel.empty() || !m_filter.Size())
        return nullptr;
    const OsUsbInfo* const marked = m_filter.FindIf([](const OsUsbInfo& model) { return model.blSimDefault; });
    const OsUsbInfo* const usual = marked ? marked : &*m_filter.begin();
    if (m_simulatedModel == "*") {
        OsLogDebug("usbpnp>>> probe: simulation is 'once': first model found is <%s>", usual->szModelName);
        return usual;
    }
    const OsUsbInfo* const named = m_filter.FindIf([&](const OsUsbInfo& model) {
        return m_simulatedModel == model.szModelName && (!usbonly || model.eosusbwire == OS_USBWIRE_USB);
    });
    if (named) {
        OsLogDebug("usbpnp>>> probe: simulation model requested and found is <%s>", named->szModelName);
        return named;
    }
    OsLogDebug("usbpnp>>> probe: simulation model <%s> requested and NOT found; defaulting to model <%s>",
               m_simulatedModel.c_str(), usual->szModelName);
    return usual;
}

void COsUsbProbeStrategy::OfferSimulated(const OsUsbInfo& record)
{
    OsLogDebug("usbpnp>>> probe: <%s> <%s> 0x%04x <%s> (simulation)", record.szModelName, record.szDeviceFileName,
               record.eosusbversion, record.szSerialNumber);
    m_probed = record;
    m_online.Clear();
    m_online.Append(record);
    OsLogDebug("usbpnp>>> probe exit...");
}

// When the options name no model, the one of the last probe stays.
EOSSTS COsUsbProbeStrategy::ProbeSimulation(bool usbonly)
{
    if (!m_filter.Size())
        return OS_STS_ENDOFLIST;
    const OsUsbInfo* const model = SimulatedModel(usbonly);
    OsUsbInfo record = model ? *model : m_probed;
    record.szDeviceFileName[0] = 0;
    MarkFound(record);
    OfferSimulated(record);
    return OS_STS_SUCCESS;
}

// ---- The bus ----

EOSSTS COsUsbProbeStrategy::WalkOpenUsb(const std::function<void(OsUsbBusDevice&)>& visit)
{
    openusb_devid_t* ids = nullptr;
    unsigned count = 0;
    if (const int result = m_openusb->OpenusbGetDevidsByBus(/*bus=*/0, &ids, &count)) {
        OsLogAt(OS_LOG_DEVICEIO, "usbpnp>>> probe: Couldn't get device id list...%d", result);
        return OS_STS_FAIL;
    }
    for (unsigned index = 0; index < count; ++index) {
        usb_device_desc descriptor{};
        if (const int result = m_openusb->OpenusbParseDeviceDesc(ids[index], nullptr, 0, &descriptor)) {
            OsLogError("usbpnp>>> probe: Unable to parse device descriptor %d: %s", static_cast<int>(ids[index]),
                       m_openusb->OpenusbStrerror(result));
            continue;
        }
        OsUsbBusDevice device{descriptor.idVendor, descriptor.idProduct, ids[index], nullptr};
        visit(device);
    }
    m_openusb->OpenusbFreeDevidList(ids);
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbProbeStrategy::WalkBus(const std::function<void(OsUsbBusDevice&)>& visit)
{
    m_outOfRange.clear();
    if (m_openusb)
        return WalkOpenUsb(visit);
    if (!m_libusb)
        return OS_STS_SUCCESS;
    if (const int64_t count = m_libusb->LibusbGetDeviceList(/*refresh=*/true); count < 0) {
        OsLogAt(OS_LOG_DEVICEIO, "usbpnp>>> probe: Couldn't get device list...%d", static_cast<int>(count));
        return OS_STS_FAIL;
    }
    for (libusb_device* listed = m_libusb->GetDeviceFirst(); listed; listed = m_libusb->GetDeviceNext()) {
        libusb_device_descriptor descriptor{};
        if (m_libusb->LibusbGetDeviceDescriptor(&descriptor) != LIBUSB_SUCCESS)
            continue;
        OsUsbBusDevice device{descriptor.idVendor, descriptor.idProduct, 0, listed};
        visit(device);
    }
    m_libusb->GetDeviceDone();
    return OS_STS_SUCCESS;
}

const std::string& COsUsbProbeStrategy::SerialNumberOf(OsUsbBusDevice& device)
{
    if (device.serialnumber)
        return *device.serialnumber;
    if (device.libusbdevice)
        return device.serialnumber.emplace(m_libusb->ReadSerialNumber(device.libusbdevice));
    OsUsbInfo info{};
    if (m_transport)
        m_transport->GnuGetInfo(device.openusbid, /*libusbdevice=*/0, &info);
    return device.serialnumber.emplace(info.szSerialNumber);
}

bool COsUsbProbeStrategy::Matches(const OsUsbInfo& model, OsUsbBusDevice& device)
{
    if (model.lVid != device.vid || model.lPid != device.pid)
        return false;
    if (!model.szMinimumSerialNumber[0] && !model.szMaximumSerialNumber[0])
        return true;
    const std::string& serialnumber = SerialNumberOf(device);
    if (serialnumber.empty() || OsUsbIsInRange(serialnumber.c_str(), model))
        return true;
    ProbeLogRange(model, serialnumber);
    m_outOfRange = serialnumber;
    return false;
}

OsUsbInfo* COsUsbProbeStrategy::AddBusDevice(const OsUsbInfo& record, const OsUsbBusDevice& device)
{
    OsUsbInfo* const added = m_online.Append(record);
    if (!added)
        return nullptr;
    added->ulOpenusbId = device.openusbid;
    added->plibusbdevice = device.libusbdevice;
    if (device.libusbdevice)
        m_libusb->SetLibusbDevice(device.libusbdevice);  // it outlasts the listing now
    OsLogDebug("usbpnp>>> probe(%zu): 0x%04x 0x%04x 0x%04x(hardcoded) <%s> rev_0000(hardcoded)", m_online.Size() - 1,
               added->lVid, added->lPid, added->eosusbversion, added->szSerialNumber);
    return added;
}

void COsUsbProbeStrategy::LogOutOfRange()
{
    if (!m_outOfRange.empty())
        OsLogError("usbpnp>>> probe failed because the serial number is out of range...<%s>", m_outOfRange.c_str());
}
