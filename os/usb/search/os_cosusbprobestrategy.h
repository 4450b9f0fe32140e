#pragma once
// The three ways of COsUsbProbe to find a scanner, and what they have in common. The probe lets one thread in at a time.

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/lists/os_cosusbpnplist.h"
#include "os/usb/os_usbinfo.h"
#include "os/xml/os_cosxml.h"

class CLibusb;
class COpenUsb;

inline constexpr char kOsUsbNoSerialNumber[] = "0000000000000000";

inline bool OsUsbIsModel(const OsUsbFind& record)
{
    return std::string_view(record.szGroup) == "models";
}

// Records that never move, since the transport keeps pointers to them.
class OsUsbRecords {
public:
    static constexpr size_t kMost = 128;

    OsUsbRecords() { m_records.reserve(kMost); }

    // Null when the list is full.
    OsUsbInfo* Append(const OsUsbInfo& record);
    void Clear() { m_records.clear(); }
    size_t Size() const { return m_records.size(); }
    // Null where a walk ends: behind the last one, and at one without a wire.
    OsUsbInfo* At(size_t index);
    template <class Test>
    OsUsbInfo* FindIf(Test test)
    {
        for (OsUsbInfo& record : m_records)
            if (test(record))
                return &record;
        return nullptr;
    }
    // Models go ahead of the flatbeds that stand directly before them.
    void PutModelsFirst();

    auto begin() { return m_records.begin(); }
    auto end() { return m_records.end(); }

private:
    std::vector<OsUsbInfo> m_records;
};

// A device on the bus, as one of the two USB libraries knows it.
struct OsUsbBusDevice {
    int32_t vid;
    int32_t pid;
    unsigned long openusbid;
    libusb_device* libusbdevice;
    std::optional<std::string> serialnumber;  // once it has been asked for
};

class COsUsbProbeStrategy {
public:
    explicit COsUsbProbeStrategy(COsUsb* transport) : m_transport(transport) {}
    virtual ~COsUsbProbeStrategy() = default;

    EOSSTS RegisterDevicesForProbe(const char* devicelist, const char* options);
    virtual EOSSTS Probe() = 0;
    EOSSTS ProbeFor(const char* serialnumber)
    {
        m_wanted = serialnumber;
        return Probe();
    }
    virtual bool Online(OsUsbFind* entry, COsFile* monitor) = 0;

    void SetLibusb(CLibusb* libusb) { m_libusb = libusb; }
    void SetOpenUsb(COpenUsb* openusb) { m_openusb = openusb; }
    bool IsSimulation() const { return m_simulation; }

    OsUsbInfo* GetFirst();
    OsUsbInfo* GetNext();
    OsUsbInfo* GetFirstOnline() { return m_online.At(m_onlineAt = 0); }
    OsUsbInfo* GetNextOnline() { return m_online.At(++m_onlineAt); }
    OsUsbInfo* GetFirstFilter() { return m_filter.At(m_filterAt = 0); }
    OsUsbInfo* GetNextFilter() { return m_filter.At(++m_filterAt); }

protected:
    // Fills the empty filter list.
    virtual EOSSTS Register(const char* devicelist) = 0;
    void AddFilter(const OsUsbFind& entry);
    EOSSTS LoadFilter(COsDeviceList& list, const char* devicelist);

    // Orders the online list and chooses its first model. False without one.
    bool ChooseFirstModel();

    // The registered device that the options ask for; null when they name none.
    const OsUsbInfo* SimulatedModel(bool usbonly);
    // Makes the record the only one that is online, and the chosen one.
    void OfferSimulated(const OsUsbInfo& record);
    EOSSTS ProbeSimulation(bool usbonly);
    // As a device on USB 2.0 that hasn't been asked for its serial number.
    static void MarkFound(OsUsbInfo& record);

    // Lists the bus anew. libopenusb counts when both libraries are there.
    EOSSTS WalkBus(const std::function<void(OsUsbBusDevice&)>& visit);
    const std::string& SerialNumberOf(OsUsbBusDevice& device);
    // Whether the device is one of that model. One that tells no serial number is in every range.
    bool Matches(const OsUsbInfo& model, OsUsbBusDevice& device);
    OsUsbInfo* AddBusDevice(const OsUsbInfo& record, const OsUsbBusDevice& device);
    void LogOutOfRange();

    COsUsb* const m_transport;
    CLibusb* m_libusb = nullptr;
    COpenUsb* m_openusb = nullptr;
    OsUsbRecords m_filter;
    OsUsbRecords m_online;
    OsUsbInfo m_probed{};
    std::string m_wanted;  // the serial number of the only scanner that counts

private:
    EOSSTS WalkOpenUsb(const std::function<void(OsUsbBusDevice&)>& visit);
    OsUsbInfo* Offer(OsUsbInfo* record);

    bool m_simulation = false;
    std::string m_simulatedModel;  // "*": the default one
    std::string m_outOfRange;      // the last serial number of this probe that no range had
    size_t m_resultAt = 0;
    size_t m_onlineAt = 0;
    size_t m_filterAt = 0;
    bool m_probedOffered = false;  // in this walk
};

// Looks at the USB bus itself.
class COsUsbProbeLegacy : public COsUsbProbeStrategy {
public:
    using COsUsbProbeStrategy::COsUsbProbeStrategy;

    EOSSTS Probe() override;
    bool Online(OsUsbFind*, COsFile*) override { return false; }

private:
    EOSSTS Register(const char* devicelist) override;
    void TakeDevice(OsUsbBusDevice& device);

    OS_XML_HANDLER(COsUsbProbeLegacy, EnterDevicelistDevice);
    OS_XML_HANDLER(COsUsbProbeLegacy, ExitDevicelistDevice);
    OS_XML_HANDLER(COsUsbProbeLegacy, EnterDevicelistDeviceValue);
    OS_XML_HANDLER(COsUsbProbeLegacy, EnterDevicelistDeviceUsbValue);
    OS_XML_HANDLER(COsUsbProbeLegacy, ExitDevicelistDeviceUsb);

    OsUsbFind m_reading{};
};

// Reads the shared pnp.list.
class COsUsbProbePnpList : public COsUsbProbeStrategy {
public:
    explicit COsUsbProbePnpList(COsUsb* transport) : COsUsbProbeStrategy(transport), m_reader(transport) {}

    EOSSTS Probe() override;
    bool Online(OsUsbFind* entry, COsFile* monitor) override;

private:
    EOSSTS Register(const char* devicelist) override;
    EOSSTS Poll(std::string& changes);
    std::vector<OsUsbFind> EntriesOfProbed(COsDeviceList& list) const;
    bool Follow(const std::vector<OsUsbFind>& entries, EOSUSBWIRE wire, OsUsbFind* out);
    bool OnlineAsBefore(OsUsbFind* out) const;
    bool OnlineInModelList(const char* path, OsUsbFind* out);
    bool OnlineInChanges(OsUsbFind* out);

    COsUsbPnpList m_reader;
    OsUsbFind m_current{};  // the chosen scanner as it was last announced
    bool m_announced = false;
};

// Reads the list file that the service program keeps for the model.
class COsUsbProbeNewPnpList : public COsUsbProbeStrategy {
public:
    COsUsbProbeNewPnpList(const char* path, COsUsb* transport);

    EOSSTS Probe() override;
    bool Online(OsUsbFind* entry, COsFile* monitor) override;

private:
    enum class Kind { Unknown, Adf, Flatbed };

    EOSSTS Register(const char* devicelist) override { return LoadFilter(m_registered, devicelist); }
    EOSSTS Simulate();
    static bool IsOther(const OsUsbFind& entry, std::string_view serialnumber);
    EOSSTS ReadOnline();
    bool AwaitOnline();
    void TakeOnline(COsDeviceList& listed);
    bool ChooseByKind();
    void AddFlatbed(const std::string& list);
    void AddPairedFlatbed();
    void AddAccessory();
    EOSSTS MatchBus();
    void TellTransport(const OsUsbBusDevice& device);

    const std::string m_path;
    Kind m_kind = Kind::Unknown;
    COsDeviceList m_registered;
    OsUsbFind m_first{};  // the first entry that the last probe accepted: Online stays with its serial number
};
