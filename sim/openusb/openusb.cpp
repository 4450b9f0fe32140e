// Stands in for libopenusb: the entry points that the transport calls, on top of libusb, so that they reach the same
// simulated scanner.

#include <libusb-1.0/libusb.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <map>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

#include "os/usb/ports/os_openusb.h"

namespace {

constexpr uint32_t kLargestTransfer = 16384;
constexpr uint32_t kLargestControl = 4096;
constexpr uint16_t kEnglish = 0x409;

// Zero and positive values both mean success, because some libusb calls answer with a byte count:
// 18 bytes from a control transfer give OPENUSB_SUCCESS. The real count has to be kept elsewhere.
int ResultOf(int result)
{
    if (result >= 0)
        return OPENUSB_SUCCESS;
    if (result == LIBUSB_ERROR_TIMEOUT)
        return OPENUSB_IO_TIMEOUT;
    return result == LIBUSB_ERROR_NO_DEVICE ? OPENUSB_UNKNOWN_DEVICE : OPENUSB_PLATFORM_FAILURE;
}

// For transfers that ended asynchronously. A status outside the table, such as a stall or an
// overflow, becomes OPENUSB_PLATFORM_FAILURE.
int ResultOf(libusb_transfer_status status)
{
    constexpr std::pair<libusb_transfer_status, int> results[] = {{LIBUSB_TRANSFER_COMPLETED, OPENUSB_SUCCESS},
                                                                  {LIBUSB_TRANSFER_TIMED_OUT, OPENUSB_IO_TIMEOUT},
                                                                  {LIBUSB_TRANSFER_CANCELLED, OPENUSB_IO_CANCELED},
                                                                  {LIBUSB_TRANSFER_NO_DEVICE, OPENUSB_UNKNOWN_DEVICE}};
    for (const auto& [known, result] : results)
        if (known == status)
            return result;
    return OPENUSB_PLATFORM_FAILURE;
}

// Its address is its handle. A device's id is its place among all that the instance has ever seen.
class Instance {
public:
    // Takes over the context, which the destructor closes.
    explicit Instance(libusb_context* context) : m_context(context)
    {
        // Without the enumerate flag, devices that are already attached raise no event; they get
        // their ids when List first meets them.
        libusb_hotplug_register_callback(context, LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED | LIBUSB_HOTPLUG_EVENT_DEVICE_LEFT, 0,
                                         LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY, LIBUSB_HOTPLUG_MATCH_ANY,
                                         Plugged, this, nullptr);
        // This thread drives the hotplug events and the completions of asynchronous transfers.
        // Without it, Completed would depend on some other call happening to handle events.
        m_events = std::thread([this] {
            while (!m_stop)
                libusb_handle_events(m_context);
        });
    }

    ~Instance()
    {
        // The flag has to be set before the interruption, so that the awakened loop sees it and
        // ends. The join comes before the rest, since the thread uses the context and, through
        // Plugged, the device list.
        m_stop = true;
        libusb_interrupt_event_handler(m_context);
        m_events.join();
        // Gives back the references that IdOf took, while the context still exists.
        std::ranges::for_each(m_devices, libusb_unref_device);
        libusb_exit(m_context);
    }

    static Instance& Of(openusb_handle_t handle) { return *reinterpret_cast<Instance*>(handle); }

    std::vector<openusb_devid_t> List()
    {
        libusb_device** list = nullptr;
        const ssize_t count = libusb_get_device_list(m_context, &list);
        std::vector<openusb_devid_t> ids;
        // A negative count, which reports a failure, skips the loop and leaves the answer empty.
        for (ssize_t index = 0; index < count; ++index)
            ids.push_back(IdOf(list[index]));
        // This drops the list's own references. The devices stay valid, because IdOf holds one
        // more for each.
        libusb_free_device_list(list, /*unref_devices=*/1);
        return ids;
    }

    libusb_device* Device(openusb_devid_t id)
    {
        const std::lock_guard lock(m_mutex);
        // Ids begin at 1. For id 0 the subtraction wraps to a huge unsigned value, so that it
        // fails the bound like an id not yet given out. The pointer is borrowed and stays valid as
        // long as the instance.
        return id - 1 < m_devices.size() ? m_devices[id - 1] : nullptr;
    }

    // The former one isn't running when this returns.
    void Listen(openusb_event type, openusb_event_callback_t callback, void* arg)
    {
        // Plugged holds the same mutex while it calls the listener, so this waits for a running
        // one to end. For that reason a listener must not call Listen, List or Device itself: the
        // mutex isn't recursive.
        const std::lock_guard lock(m_mutex);
        m_listeners.at(type) = {callback, arg};
    }

private:
    // Compares devices by pointer. That works because the reference taken here keeps a device's
    // memory from being reused for another one, even after it was unplugged. The third device seen
    // gets id 3 and keeps it.
    openusb_devid_t IdOf(libusb_device* device)
    {
        const std::lock_guard lock(m_mutex);
        if (std::ranges::count(m_devices, device) == 0)
            m_devices.push_back(libusb_ref_device(device));
        return std::ranges::find(m_devices, device) - m_devices.begin() + 1;
    }

    static int Plugged(libusb_context*, libusb_device* device, libusb_hotplug_event event, void* instance)
    {
        Instance& self = *static_cast<Instance*>(instance);
        const openusb_event type = event == LIBUSB_HOTPLUG_EVENT_DEVICE_ARRIVED ? USB_ATTACH : USB_REMOVE;
        // IdOf locks the mutex itself, so it has to finish before the lock below. A device that
        // arrives for the first time gets its id here.
        const openusb_devid_t id = self.IdOf(device);
        const std::lock_guard lock(self.m_mutex);
        if (const auto [callback, arg] = self.m_listeners[type]; callback)
            callback(reinterpret_cast<openusb_handle_t>(instance), id, type, arg);
        // With 1, libusb would remove the callback.
        return 0;
    }

    libusb_context* const m_context;
    std::mutex m_mutex;
    // Entries are added but not removed, since the position is the id less one. Each entry owns a
    // reference.
    std::vector<libusb_device*> m_devices;
    std::array<std::pair<openusb_event_callback_t, void*>, 2> m_listeners{};
    std::atomic<bool> m_stop = false;
    std::thread m_events;
};

// The open devices of all instances, by their handles. Place 0 stays empty.
struct OpenDevice {
    // Null marks a free place.
    std::atomic<libusb_device_handle*> handle;
    // One flag for the whole device, whichever interface was claimed.
    std::atomic<bool> claimed;
    // The setting last chosen with success, kept here to answer openusb_get_altsetting; 0 after
    // closing.
    std::atomic<uint8_t> alternate;
};
// Usable handles run from 1 to 254.
std::array<OpenDevice, 255> g_open;

std::mutex g_underwaymutex;
// The submitted transfers that haven't completed, by the caller's request, so that openusb_abort
// can find them. The mutex above guards the map and also the life of the transfers in it.
std::map<openusb_request_handle*, libusb_transfer*> g_underway;

// Looks up the libusb handle and translates what the call returns. A handle that is out of range
// or not open gives OPENUSB_UNKNOWN_DEVICE without calling anything.
template <class Call>
int OnDevice(openusb_dev_handle_t dev, Call call)
{
    libusb_device_handle* const handle = dev < g_open.size() ? g_open[dev].handle.load() : nullptr;
    return handle ? ResultOf(static_cast<int>(call(handle))) : OPENUSB_UNKNOWN_DEVICE;
}

// Calls read, which says whether the configuration has what it wants.
template <class Read>
int OnConfiguration(openusb_handle_t instance, openusb_devid_t id, uint8_t index, Read read)
{
    libusb_device* const device = Instance::Of(instance).Device(id);
    libusb_config_descriptor* configuration = nullptr;
    // The index is the configuration's position in the device, not its bConfigurationValue. The
    // test relies on OPENUSB_SUCCESS being 0.
    if (const int result =
            device ? ResultOf(libusb_get_config_descriptor(device, index, &configuration)) : OPENUSB_UNKNOWN_DEVICE)
        return result;
    // The descriptor is freed right after this, so read has to copy what it wants and must not
    // keep pointers into it.
    const bool found = read(*configuration);
    libusb_free_config_descriptor(configuration);
    return found ? OPENUSB_SUCCESS : OPENUSB_PLATFORM_FAILURE;
}

// Takes number and alternate as positions in libusb's arrays and returns null when either is out
// of range. The result points into the configuration and shares its life.
const libusb_interface_descriptor* InterfaceOf(const libusb_config_descriptor& configuration, uint8_t number,
                                               uint8_t alternate)
{
    const bool there = number < configuration.bNumInterfaces && alternate < configuration.interface[number].num_altsetting;
    return there ? &configuration.interface[number].altsetting[alternate] : nullptr;
}

// The records of both libraries begin with the fields of the standard.
template <class Ours, class Theirs>
bool CopyDescriptor(Ours* ours, const Theirs* theirs)
{
    // The caller's record sets the size, so it must not be larger than libusb's.
    if (theirs)
        memcpy(ours, theirs, sizeof *ours);
    // Null becomes false, which OnConfiguration reports as OPENUSB_PLATFORM_FAILURE.
    return theirs;
}

// The record handed to the caller together with the strings that it points to, in one allocation,
// so that one delete frees it all.
struct DeviceData : openusb_dev_data {
    usb_string_desc strings[3];
};

// libusb calls this while it handles events, once for each transfer that was submitted with
// success, also after a cancellation or a time-out.
void Completed(libusb_transfer* transfer)
{
    auto* const request = static_cast<openusb_request_handle*>(transfer->user_data);
    {
        const std::lock_guard lock(g_underwaymutex);
        // Has to come before the transfer is freed, so that openusb_abort can't find a dead one.
        // The lock ends with this block, because the caller's callback may submit again, which
        // takes the same mutex.
        g_underway.erase(request);
    }
    // Interrupt requests use the bulk record too, as in openusb_xfer_aio.
    request->req.bulk->result = {ResultOf(transfer->status), static_cast<uint32_t>(transfer->actual_length)};
    libusb_free_transfer(transfer);
    // Comes last, and nothing touches the request afterwards: from here on it belongs to the
    // caller again.
    request->cb(request);
}

}  // namespace

// ---- The instance ----

int openusb_init(unsigned, openusb_handle_t* instance)
{
    libusb_context* context = nullptr;
    // On failure the caller's handle stays unwritten.
    if (const int result = ResultOf(libusb_init(&context)))
        return result;
    *instance = reinterpret_cast<openusb_handle_t>(new Instance(context));
    return OPENUSB_SUCCESS;
}

// Waits for the event thread, so it must not be called from a callback that runs there. libusb
// wants the devices closed before its context goes.
void openusb_fini(openusb_handle_t instance)
{
    delete &Instance::Of(instance);
}

int openusb_set_event_callback(openusb_handle_t instance, openusb_event type, openusb_event_callback_t callback, void* arg)
{
    Instance::Of(instance).Listen(type, callback, arg);
    return OPENUSB_SUCCESS;
}

// It has nothing to say, and each request brings its time-out.
void openusb_set_debug(openusb_handle_t, unsigned, unsigned, openusb_debug_callback_t) {}

int openusb_set_default_timeout(openusb_handle_t, openusb_transfer_type, unsigned)
{
    return OPENUSB_SUCCESS;
}

const char* openusb_strerror(int result)
{
    return result == OPENUSB_UNKNOWN_DEVICE ? "unknown device" : result == OPENUSB_IO_TIMEOUT ? "time-out" : "failure";
}

// ---- The attached devices ----

int openusb_get_devids_by_bus(openusb_handle_t instance, openusb_busid_t, openusb_devid_t** ids, unsigned* count)
{
    // The bus isn't looked at; devices of all buses are listed. Even an empty list is an allocated
    // array, to be given back with openusb_free_devid_list.
    const std::vector<openusb_devid_t> listed = Instance::Of(instance).List();
    *count = listed.size();
    *ids = new openusb_devid_t[listed.size()];
    std::ranges::copy(listed, *ids);
    return OPENUSB_SUCCESS;
}

void openusb_free_devid_list(openusb_devid_t* ids)
{
    delete[] ids;
}

int openusb_get_device_data(openusb_handle_t instance, openusb_devid_t id, unsigned, openusb_dev_data** answer)
{
    usb_device_desc device;
    libusb_device_handle* handle = nullptr;
    // Comes first because it rejects an unknown id, for which Device would return null below.
    if (const int result = openusb_parse_device_desc(instance, id, nullptr, 0, &device))
        return result;
    if (const int result = ResultOf(libusb_open(Instance::Of(instance).Device(id), &handle)))
        return result;
    // Stores the raw descriptor, its two header bytes and then UTF-16 text, straight into the
    // record and returns the record's address. Index 0 is the standard's way to say that there is
    // no such string; this and a failed read give null.
    const auto read = [handle](uint8_t index, usb_string_desc& string) {
        auto* const bytes = reinterpret_cast<unsigned char*>(&string);
        return index && libusb_get_string_descriptor(handle, index, kEnglish, bytes, UINT8_MAX) > 0 ? &string : nullptr;
    };
    // The members that aren't named here start as zero.
    DeviceData& data = *new DeviceData{{.ctrl_max_xfer_size = kLargestControl,
                                        .intr_max_xfer_size = kLargestTransfer,
                                        .bulk_max_xfer_size = kLargestTransfer}};
    data.manufacturer = read(device.iManufacturer, data.strings[0]);
    data.product = read(device.iProduct, data.strings[1]);
    data.serialnumber = read(device.iSerialNumber, data.strings[2]);
    libusb_close(handle);
    *answer = &data;
    return OPENUSB_SUCCESS;
}

void openusb_free_device_data(openusb_dev_data* data)
{
    // The cast restores the type that was allocated, which delete needs.
    delete static_cast<DeviceData*>(data);
}

int openusb_parse_device_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t*, uint16_t, usb_device_desc* descriptor)
{
    libusb_device* const device = Instance::Of(instance).Device(id);
    libusb_device_descriptor theirs;
    // libusb answers this from its cache, so the device needn't be open. The raw buffer that the
    // interface offers isn't used.
    if (!device || libusb_get_device_descriptor(device, &theirs) != LIBUSB_SUCCESS)
        return OPENUSB_UNKNOWN_DEVICE;
    CopyDescriptor(descriptor, &theirs);
    return OPENUSB_SUCCESS;
}

int openusb_parse_config_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t*, uint16_t, uint8_t configuration,
                              usb_config_desc* descriptor)
{
    return OnConfiguration(instance, id, configuration,
                           [&](const auto& theirs) { return CopyDescriptor(descriptor, &theirs); });
}

int openusb_parse_interface_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t*, uint16_t, uint8_t configuration,
                                 uint8_t interface, uint8_t alternate, usb_interface_desc* descriptor)
{
    return OnConfiguration(instance, id, configuration, [&](const auto& theirs) {
        // An interface or setting that doesn't exist arrives as null and ends as a failure.
        return CopyDescriptor(descriptor, InterfaceOf(theirs, interface, alternate));
    });
}

int openusb_parse_endpoint_desc(openusb_handle_t instance, openusb_devid_t id, uint8_t*, uint16_t, uint8_t configuration,
                                uint8_t interface, uint8_t alternate, uint8_t endpoint, usb_endpoint_desc* descriptor)
{
    return OnConfiguration(instance, id, configuration, [&](const auto& theirs) {
        const libusb_interface_descriptor* const found = InterfaceOf(theirs, interface, alternate);
        // The endpoint is a position, not an address: 0 means the first descriptor of the setting,
        // whatever its bEndpointAddress.
        return found && endpoint < found->bNumEndpoints && CopyDescriptor(descriptor, &found->endpoint[endpoint]);
    });
}

// ---- An open device ----

int openusb_open_device(openusb_handle_t instance, openusb_devid_t id, openusb_init_flag, openusb_dev_handle_t* dev)
{
    libusb_device* const device = Instance::Of(instance).Device(id);
    libusb_device_handle* handle = nullptr;
    if (const int result = device ? ResultOf(libusb_open(device, &handle)) : OPENUSB_UNKNOWN_DEVICE)
        return result;
    // The exchange finds and takes a free place in one step, so two threads can't get the same
    // one. The expected value has to be null anew on each pass, because a failed exchange
    // overwrites it with the handle it found.
    for (*dev = 1; *dev < g_open.size(); ++*dev)
        if (libusb_device_handle* free = nullptr; g_open[*dev].handle.compare_exchange_strong(free, handle))
            return OPENUSB_SUCCESS;
    // The table is full; *dev is now 255, which OnDevice refuses.
    libusb_close(handle);
    return OPENUSB_PLATFORM_FAILURE;
}

int openusb_close_device(openusb_dev_handle_t dev)
{
    return OnDevice(dev, [&](libusb_device_handle* handle) {
        // The flags are reset before the handle, because the place may be taken by another
        // openusb_open_device as soon as the handle is null.
        g_open[dev].claimed = false;
        g_open[dev].alternate = 0;
        g_open[dev].handle = nullptr;
        libusb_close(handle);
        return 0;
    });
}

int openusb_get_configuration(openusb_dev_handle_t dev, uint8_t* configuration)
{
    int value = 0;
    // A failure leaves the value at 0, which is also what libusb reports for an unconfigured
    // device.
    const int result = OnDevice(dev, [&](auto* handle) { return libusb_get_configuration(handle, &value); });
    *configuration = value;
    return result;
}

int openusb_set_configuration(openusb_dev_handle_t dev, uint8_t configuration)
{
    return OnDevice(dev, [&](auto* handle) { return libusb_set_configuration(handle, configuration); });
}

int openusb_claim_interface(openusb_dev_handle_t dev, uint8_t interface, openusb_init_flag)
{
    const int result = OnDevice(dev, [&](auto* handle) { return libusb_claim_interface(handle, interface); });
    if (result == OPENUSB_SUCCESS)
        g_open[dev].claimed = true;
    return result;
}

int openusb_release_interface(openusb_dev_handle_t dev, uint8_t interface)
{
    return OnDevice(dev, [&](auto* handle) {
        g_open[dev].claimed = false;
        return libusb_release_interface(handle, interface);
    });
}

int openusb_is_interface_claimed(openusb_dev_handle_t dev, uint8_t)
{
    // Ignores the interface number. A closed place answers false, and a handle beyond the table
    // makes at() throw.
    return g_open.at(dev).claimed;
}

int openusb_get_altsetting(openusb_dev_handle_t dev, uint8_t, uint8_t* alternate)
{
    // The lambda's result is the setting itself. It can't be negative, so ResultOf takes setting
    // 2, for example, as success.
    return OnDevice(dev, [&](auto*) { return *alternate = g_open[dev].alternate; });
}

int openusb_set_altsetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t alternate)
{
    const int result =
        OnDevice(dev, [&](auto* handle) { return libusb_set_interface_alt_setting(handle, interface, alternate); });
    if (result == OPENUSB_SUCCESS)
        g_open[dev].alternate = alternate;
    return result;
}

int openusb_reset(openusb_dev_handle_t dev)
{
    return OnDevice(dev, libusb_reset_device);
}

int openusb_clear_halt(openusb_dev_handle_t dev, unsigned endpoint)
{
    return OnDevice(dev, [&](auto* handle) { return libusb_clear_halt(handle, endpoint); });
}

int openusb_resetep(openusb_dev_handle_t dev, unsigned endpoint)
{
    return openusb_clear_halt(dev, endpoint);
}

// ---- Transfers: the transport waits for control requests only ----

int openusb_xfer_wait(openusb_request_handle* request)
{
    if (request->type != USB_TYPE_CONTROL)
        return OPENUSB_NOT_SUPPORTED;
    openusb_ctrl_request& control = *request->req.ctrl;
    int count = 0;
    // The count is kept apart, because OnDevice reduces it to a result code. With 18 bytes
    // received, the request gets OPENUSB_SUCCESS and 18; after a time-out it gets
    // OPENUSB_IO_TIMEOUT and 0.
    const int result = OnDevice(request->dev, [&](auto* handle) {
        return count =
                   libusb_control_transfer(handle, control.setup.bmRequestType, control.setup.bRequest, control.setup.wValue,
                                           control.setup.wIndex, control.payload, control.length, control.timeout);
    });
    control.result = {result, static_cast<uint32_t>(std::max(count, 0))};
    return result;
}

int openusb_xfer_aio(openusb_request_handle* request)
{
    return OnDevice(request->dev, [&](auto* handle) {
        const openusb_bulk_request& bulk = *request->req.bulk;
        libusb_transfer* const transfer = libusb_alloc_transfer(0);
        // The largest value asks for no time limit, which libusb writes as 0.
        libusb_fill_bulk_transfer(transfer, handle, request->endpoint, bulk.payload, bulk.length, Completed, request,
                                  bulk.timeout == UINT32_MAX ? 0 : bulk.timeout);
        // Both kinds of transfer are filled in alike and differ in this field alone.
        if (request->type == USB_TYPE_INTERRUPT)
            transfer->type = LIBUSB_TRANSFER_TYPE_INTERRUPT;
        // Held across the submission, because the transfer may complete on the event thread before
        // it is in the map. Completed then waits for the mutex and finds the entry to erase.
        const std::lock_guard lock(g_underwaymutex);
        const int result = libusb_submit_transfer(transfer);
        if (result == LIBUSB_SUCCESS)
            g_underway[request] = transfer;
        else
            libusb_free_transfer(transfer);
        return result;
    });
}

// Asks for the cancellation and doesn't wait for it. The request still ends through Completed,
// with OPENUSB_IO_CANCELED unless it finished otherwise first. The lock keeps the transfer from
// being freed in between.
int openusb_abort(openusb_request_handle* request)
{
    const std::lock_guard lock(g_underwaymutex);
    const auto found = g_underway.find(request);
    return found == g_underway.end() ? OPENUSB_PLATFORM_FAILURE : ResultOf(libusb_cancel_transfer(found->second));
}
