// Answers the requests that libusb makes of the kernel's usbfs. They all arrive on umockdev's one thread.

#include "sim/scanner/usb.h"

// clang-format off
#include <sys/ioctl.h>
#include <linux/usbdevice_fs.h>
// clang-format on
#include <linux/usb/ch9.h>
#include <sys/inotify.h>
#include <umockdev.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <list>
#include <mutex>
#include <thread>
#include <utility>

namespace {

using UsbClock = std::chrono::steady_clock;

constexpr char kUsbPreload[] = "libumockdev-preload.so.0";
constexpr int kUsbFirstNumber = 2;
constexpr int kUsbNumbersPerBus = 120;
constexpr int kUsbMajor = 189;

// The device node is a plain file, so libusb polls it without rest. While it is made to wait, it can't submit either.
constexpr std::chrono::microseconds kUsbIdlePause{500};
// A client that submitted or fetched something within the last millisecond isn't slowed down;
// after that each empty fetch costs it half a millisecond.
constexpr std::chrono::microseconds kUsbIdleAfter{1000};

// The values are string indexes in the device descriptor and places in the array of
// UsbStringDescriptor, so both must keep this order. The serial has to stay last, because
// ServeControl takes it as the upper bound.
enum UsbString : uint8_t { kUsbLanguages, kUsbMaker, kUsbModel, kUsbSerial };

struct UsbUnref {
    void operator()(void* object) const { g_object_unref(object); }
};
using UsbData = std::unique_ptr<UMockdevIoctlData, UsbUnref>;

// The client's memory that a pointer in its memory leads to. Changes go back when the request is answered.
UsbData UsbFollow(UMockdevIoctlData* from, size_t offset, size_t size)
{
    // Null stands for an empty size as well as for memory that can't be reached. Callers that need
    // the memory have to check.
    return UsbData(size ? umockdev_ioctl_data_resolve(from, offset, size, nullptr) : nullptr);
}

// Goes by the record's own bLength and not by its sizeof: the kernel's endpoint struct has 9
// bytes, of which a bulk or interrupt endpoint sends 7. Bytes come in memory order, so on a
// little-endian machine the vendor 0xfeed is written EDFE.
template <class Record>
std::string UsbHex(const Record& record)
{
    std::string hex;
    for (const unsigned char byte : std::string_view(reinterpret_cast<const char*>(&record), record.bLength))
        hex += {"0123456789ABCDEF"[byte >> 4], "0123456789ABCDEF"[byte & 15]};
    return hex;
}

// One configuration with one interface, which has an endpoint for each pipe.
std::string UsbDescriptors()
{
    constexpr uint8_t count = std::size(kPipes);
    // Covers the configuration, the interface and the endpoints, but not the device descriptor: 9
    // + 9 + 11 * 7 = 95 bytes for the eleven pipes. A new row in kPipes changes it by itself.
    constexpr uint16_t total = USB_DT_CONFIG_SIZE + USB_DT_INTERFACE_SIZE + count * USB_DT_ENDPOINT_SIZE;
    std::string hex = UsbHex(usb_device_descriptor{.bLength = USB_DT_DEVICE_SIZE,
                                                   .bDescriptorType = USB_DT_DEVICE,
                                                   .bcdUSB = 0x200,
                                                   .bMaxPacketSize0 = 64,
                                                   .idVendor = kScannerVendor,
                                                   .idProduct = kScannerProduct,
                                                   .bcdDevice = 0x100,
                                                   .iManufacturer = kUsbMaker,
                                                   .iProduct = kUsbModel,
                                                   .iSerialNumber = kUsbSerial,
                                                   .bNumConfigurations = 1});
    hex += UsbHex(usb_config_descriptor{.bLength = USB_DT_CONFIG_SIZE,
                                        .bDescriptorType = USB_DT_CONFIG,
                                        .wTotalLength = total,
                                        .bNumInterfaces = 1,
                                        .bConfigurationValue = 1,
                                        .bmAttributes = USB_CONFIG_ATT_ONE | USB_CONFIG_ATT_SELFPOWER});
    hex += UsbHex(usb_interface_descriptor{.bLength = USB_DT_INTERFACE_SIZE,
                                           .bDescriptorType = USB_DT_INTERFACE,
                                           .bNumEndpoints = count,
                                           .bInterfaceClass = USB_CLASS_VENDOR_SPEC});
    for (const PipeFacts& facts : kPipes) {
        usb_endpoint_descriptor endpoint{USB_DT_ENDPOINT_SIZE, USB_DT_ENDPOINT, facts.endpoint, USB_ENDPOINT_XFER_BULK, 512};
        if (facts.pipe == Pipe::Interrupt)
            endpoint = {USB_DT_ENDPOINT_SIZE, USB_DT_ENDPOINT, facts.endpoint, USB_ENDPOINT_XFER_INT, 8, 4};
        hex += UsbHex(endpoint);
    }
    return hex;
}

// The index must not be above kUsbSerial. Each char becomes one two-byte unit with a zero high
// byte, which is right for ASCII only. The first byte is the length, header included: "Pilvo"
// gives 5 * 2 + 2 = 12. The cut at 126 letters keeps it at 254 or less, so it fits the byte.
std::string UsbStringDescriptor(uint8_t index, const std::string& serial)
{
    const std::string texts[] = {"", kScannerMaker, kScannerModel, serial};
    std::string units = index == kUsbLanguages ? "\x09\x04" : "";
    for (const char letter : texts[index].substr(0, USB_MAX_STRING_LEN))
        units += {letter, '\0'};
    return std::string{static_cast<char>(units.size() + 2), USB_DT_STRING} + units;
}

// The address includes the direction bit, so 0x81 is found and 0x01 isn't. Null means that no pipe
// has it.
const PipeFacts* UsbPipeOf(uint8_t endpoint)
{
    const auto found = std::ranges::find(kPipes, endpoint, &PipeFacts::endpoint);
    return found == std::end(kPipes) ? nullptr : found;
}

// The error is taken by reference because callers fill it in the call that makes the first
// argument. By value, it might be copied before that call has run.
void UsbMust(bool done, GError* const& error)
{
    if (done)
        return;
    fprintf(stderr, "scanner: umockdev: %s\n", error ? error->message : "failed");
    _exit(EXIT_FAILURE);
}

// A transfer from its submission until it is fetched. It owns the views of the client's record and
// buffer, so both can still be written when the answer comes much later.
struct UsbRequest {
    unsigned long address;  // in the client, which names it so
    UsbData record;
    unsigned sleeps;  // before it
    UsbData buffer;
    bool ended = false;

    usbdevfs_urb& Urb() const { return *reinterpret_cast<usbdevfs_urb*>(record->data); }
    std::string_view Bytes() const
    {
        return buffer ? std::string_view(reinterpret_cast<char*>(buffer->data), buffer->data_len) : "";
    }
    // Only marks the request as done. It stays in the client's list until Reap hands it over.
    void End(int status, size_t count = 0)
    {
        Urb().status = status;
        Urb().actual_length = static_cast<int>(count);
        ended = true;
    }
    // Cuts the answer to the room behind the offset, which must not be greater than the buffer.
    // The count leaves the offset out: a 12-byte buffer with offset 8 takes 4 bytes and reports 4.
    void Answer(std::string_view bytes, size_t offset = 0)
    {
        bytes = bytes.substr(0, Bytes().size() - offset);
        if (!bytes.empty())
            memcpy(buffer->data + offset, bytes.data(), bytes.size());
        End(0, bytes.size());
    }
};

// The test bed tells its thread to end, but doesn't wait for it: this does.
class UsbThread {
public:
    UsbThread() = default;
    ~UsbThread()
    {
        // Returns at once if that thread never answered a request, since m_runs is false from the
        // start.
        std::unique_lock lock(m_mutex);
        m_left.wait(lock, [this] { return !m_runs; });
    }
    // On that thread.
    void Enter() { thread_local const Stay s_stay(*this); }

private:
    // Made by the first request on the thread and destroyed when the thread ends, which is what
    // tells the destructor above. Later calls of Enter on the same thread change nothing.
    struct Stay {
        explicit Stay(UsbThread& entered) : thread(entered) { thread.Set(/*runs=*/true); }
        ~Stay() { thread.Set(/*runs=*/false); }
        UsbThread& thread;
    };
    void Set(bool runs)
    {
        const std::lock_guard lock(m_mutex);
        m_runs = runs;
        // Notified under the lock: otherwise the waiting destructor could return and take the
        // condition variable away while it is still in use here.
        m_left.notify_all();
    }

    std::mutex m_mutex;
    std::condition_variable m_left;
    bool m_runs = false;
};

// One device from its plugging on. Its clients may outlast its unplugging.
class UsbNode {
public:
    UsbNode(UMockdevTestbed* testbed, UsbThread& thread, int index, std::string serial, UsbEndpoints* endpoints);
    void Remove();

private:
    // The object isn't owned. A weak reference, set in ClientOf, removes the entry when the object
    // dies.
    struct Client {
        UMockdevIoctlClient* object;
        uint64_t id;
        std::list<UsbRequest> requests;  // oldest first
        UsbClock::time_point active;
    };

    static gboolean OnIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* object, void* node);
    static void OnClientGone(void* node, GObject* object);

    bool IsRemoved();
    Client& ClientOf(UMockdevIoctlClient* object);
    // These answer an errno, or 0.
    int Handle(UMockdevIoctlClient* object);
    int Submit(Client& client, UMockdevIoctlData* argument, unsigned long address);
    int Discard(Client& client, unsigned long address);
    int Reap(Client& client, UMockdevIoctlData* argument, bool removed);
    void Serve(const Client& client, UsbRequest& request);
    void ServeControl(UsbRequest& request);

    UMockdevTestbed* const m_testbed;
    UsbThread& m_thread;
    const std::string m_serial;
    UsbEndpoints* const m_endpoints;  // null for a twin
    const std::unique_ptr<UMockdevIoctlBase, UsbUnref> m_handler{umockdev_ioctl_base_new()};
    std::string m_syspath;
    std::list<Client> m_clients;
    // The id of the client that holds the interface, or 0. Touched on umockdev's thread only, like
    // the list of clients, so neither needs the mutex.
    uint64_t m_claimant = 0;

    std::mutex m_mutex;
    bool m_removed = true;
};

UsbNode::UsbNode(UMockdevTestbed* testbed, UsbThread& thread, int index, std::string serial, UsbEndpoints* endpoints)
    : m_testbed(testbed), m_thread(thread), m_serial(std::move(serial)), m_endpoints(endpoints)
{
    // Numbers run from 2 to 121 on each bus, and each bus has 128 minors. Index 0 is bus 1, number
    // 2, minor 1; index 119 is number 121, minor 120; index 120 starts bus 2 with number 2 and
    // minor 129.
    const int bus = 1 + index / kUsbNumbersPerBus;
    const int number = kUsbFirstNumber + index % kUsbNumbersPerBus;
    const int minor = (bus - 1) * 128 + number - 1;
    const std::string path = "/devices/simulated/" + std::to_string(bus) + "-" + std::to_string(number);
    char node[32];
    snprintf(node, sizeof node, "bus/usb/%03d/%03d", bus, number);
    char text[2048];
    // The arguments are numbered, as most of them appear several times: a new one goes at the end,
    // or the numbers in the format must move with it.
    snprintf(text, sizeof text,
             "P: %1$s\nN: %2$s\n"
             "E: DEVNAME=/dev/%2$s\nE: DEVTYPE=usb_device\nE: SUBSYSTEM=usb\nE: BUSNUM=%3$03d\nE: DEVNUM=%4$03d\n"
             "E: PRODUCT=%5$x/%6$x/100\nE: MAJOR=%7$d\nE: MINOR=%8$d\n"
             "E: ID_VENDOR_ID=%5$04x\nE: ID_MODEL_ID=%6$04x\nE: ID_SERIAL_SHORT=%9$s\n"
             "A: busnum=%3$d\\n\nA: devnum=%4$d\\n\nA: speed=480\\n\nA: bConfigurationValue=1\\n\nA: dev=%7$d:%8$d\\n\n"
             "A: idVendor=%5$04x\\n\nA: idProduct=%6$04x\\n\nA: bcdDevice=0100\\n\nA: serial=%9$s\\n\n"
             "A: manufacturer=%10$s\\n\nA: product=%11$s\\n\nH: descriptors=%12$s\n",
             path.c_str(), node, bus, number, kScannerVendor, kScannerProduct, kUsbMajor, minor, m_serial.c_str(),
             kScannerMaker, kScannerModel, UsbDescriptors().c_str());
    m_syspath = "/sys" + path;
    {
        const std::lock_guard lock(m_mutex);
        m_removed = false;
    }

    GError* error = nullptr;
    // The order matters: the handler is connected and attached to the node's path before the
    // device appears, so a client that opens it at once finds its requests answered.
    g_signal_connect(m_handler.get(), "handle-ioctl", G_CALLBACK(OnIoctl), this);
    UsbMust(umockdev_testbed_attach_ioctl(testbed, (std::string("/dev/") + node).c_str(), m_handler.get(), &error), error);
    UsbMust(umockdev_testbed_add_from_string(testbed, text, &error), error);
    umockdev_testbed_uevent(testbed, m_syspath.c_str(), "bind");
}

void UsbNode::Remove()
{
    {
        const std::lock_guard lock(m_mutex);
        // Set before the event goes out, so a client that reacts to the event already finds the
        // device gone. The node itself stays for clients that still have it open.
        m_removed = true;
    }
    umockdev_testbed_uevent(m_testbed, m_syspath.c_str(), "remove");
    umockdev_testbed_remove_device(m_testbed, m_syspath.c_str());
}

bool UsbNode::IsRemoved()
{
    const std::lock_guard lock(m_mutex);
    return m_removed;
}

gboolean UsbNode::OnIoctl(UMockdevIoctlBase*, UMockdevIoctlClient* object, void* node)
{
    UsbNode& self = *static_cast<UsbNode*>(node);
    // Comes before any work on the node, so that the test bed's end waits for this thread from its
    // first request on.
    self.m_thread.Enter();
    const int error = self.Handle(object);
    umockdev_ioctl_client_complete(object, error ? -1 : 0, error);
    return true;
}

// The signal "client-vanished" never comes.
void UsbNode::OnClientGone(void* node, GObject* object)
{
    // The object is being destroyed, so only its address is used, to find the entry. Erasing the
    // entry drops the client's open requests too. The endpoints hear of it only while the device
    // is plugged in.
    UsbNode& self = *static_cast<UsbNode*>(node);
    const auto client = std::ranges::find(self.m_clients, reinterpret_cast<UMockdevIoctlClient*>(object), &Client::object);
    if (self.m_claimant == client->id)
        self.m_claimant = 0;
    if (self.m_endpoints && !self.IsRemoved())
        self.m_endpoints->Gone(client->id);
    self.m_clients.erase(client);
}

UsbNode::Client& UsbNode::ClientOf(UMockdevIoctlClient* object)
{
    // Shared by all nodes, so an id isn't used again after a replug. It starts at 1, which leaves
    // 0 for "nobody" in m_claimant. One thread calls this, so a plain counter will do.
    static uint64_t s_lastid = 0;
    if (const auto known = std::ranges::find(m_clients, object, &Client::object); known != m_clients.end())
        return *known;
    g_object_weak_ref(G_OBJECT(object), OnClientGone, this);
    return m_clients.emplace_back(Client{object, ++s_lastid});
}

int UsbNode::Handle(UMockdevIoctlClient* object)
{
    // Read once, so that the whole request is handled by the same answer even if Remove runs
    // meanwhile.
    const bool removed = IsRemoved();
    Client& client = ClientOf(object);
    const unsigned long code = umockdev_ioctl_client_get_request(object);
    UMockdevIoctlData* const argument = umockdev_ioctl_client_get_arg(object);
    unsigned long address = 0;
    // The argument is itself a pointer in the client. Its value names the request: Submit keeps
    // it, and Discard looks for it.
    memcpy(&address, argument->data, sizeof address);

    // Stands before the check for removal because a client must still be able to fetch its
    // requests from a device that is gone. It also stands before the time is noted: fetching in
    // vain would otherwise count as activity, and the idle pause would not come.
    if (code == USBDEVFS_REAPURBNDELAY)
        return Reap(client, argument, removed);
    if (removed)
        return ENODEV;
    client.active = UsbClock::now();
    switch (code) {
    case USBDEVFS_GET_CAPABILITIES: {
        // With no limit on the packet size, libusb hands over a large transfer as one request
        // instead of cutting it into pieces.
        const uint32_t capabilities = USBDEVFS_CAP_NO_PACKET_SIZE_LIM | USBDEVFS_CAP_ZERO_PACKET;
        const UsbData answer = UsbFollow(argument, 0, sizeof capabilities);
        if (answer)
            memcpy(answer->data, &capabilities, sizeof capabilities);
        return answer ? 0 : EFAULT;
    }
    // Tells libusb that no kernel driver holds the interface.
    case USBDEVFS_GETDRIVER: return ENODATA;
    case USBDEVFS_CLAIMINTERFACE:
    case USBDEVFS_DISCONNECT_CLAIM:  // after a reset
        // Claiming again by the holder succeeds; another client is refused until the holder
        // releases the interface or goes away.
        if (m_claimant && m_claimant != client.id)
            return EBUSY;
        m_claimant = client.id;
        return 0;
    case USBDEVFS_RELEASEINTERFACE:
        if (m_claimant != client.id)
            return EINVAL;
        m_claimant = 0;
        return 0;
    // Accepted without any effect: the claim and the queued requests stay as they are, even after
    // a reset.
    case USBDEVFS_SETCONFIGURATION:
    case USBDEVFS_SETINTERFACE:
    case USBDEVFS_CLEAR_HALT:
    case USBDEVFS_RESET: return 0;
    case USBDEVFS_SUBMITURB: return Submit(client, argument, address);
    case USBDEVFS_DISCARDURB: return Discard(client, address);
    default: return ENOTTY;
    }
}

// Only queues the request; Reap does the transfer. Control requests go to the device and not to a
// pipe, so they need neither a known endpoint nor the claim.
int UsbNode::Submit(Client& client, UMockdevIoctlData* argument, unsigned long address)
{
    UsbRequest request{address, UsbFollow(argument, 0, sizeof(usbdevfs_urb)), m_endpoints ? m_endpoints->Sleeps() : 0};
    if (!request.record)
        return EFAULT;
    const usbdevfs_urb& urb = request.Urb();
    if (urb.type != USBDEVFS_URB_TYPE_CONTROL) {
        // Serve relies on this check when it looks the pipe up again without testing for null.
        if (!UsbPipeOf(urb.endpoint))
            return ENOENT;
        if (m_claimant && m_claimant != client.id)
            return EBUSY;
    }
    // Stays null for a transfer without data, which Bytes shows as empty.
    request.buffer = UsbFollow(request.record.get(), offsetof(usbdevfs_urb, buffer), urb.buffer_length);
    client.requests.push_back(std::move(request));
    return 0;
}

int UsbNode::Discard(Client& client, unsigned long address)
{
    const auto request = std::ranges::find(client.requests, address, &UsbRequest::address);
    if (request == client.requests.end() || request->ended)
        return EINVAL;
    // The request isn't dropped here. The client still gets it from Reap, with this status, as it
    // would from the kernel.
    request->End(-ENOENT);
    return 0;
}

// A request is served in the moment in which it is fetched, so a discarded one has taken nothing from its pipe.
int UsbNode::Reap(Client& client, UMockdevIoctlData* argument, bool removed)
{
    // Goes through the requests from the oldest on and hands back the first that has ended, one
    // for each call. One that has to wait doesn't block the others: with nothing on bulkin but a
    // message on imagefront, the younger image request is returned and the older one stays.
    for (auto request = client.requests.begin(); request != client.requests.end(); ++request) {
        if (!request->ended && removed)
            request->End(-ESHUTDOWN);
        if (!request->ended)
            Serve(client, *request);
        if (!request->ended)
            continue;
        // If the client's memory can't be reached, the ended request stays in the list with its
        // result and is offered again next time.
        const UsbData answer = UsbFollow(argument, 0, sizeof(void*));
        if (!answer)
            return EFAULT;
        // The client gets the address of its own record back, by which libusb finds its transfer.
        // The record must still exist here, so the request is erased afterwards.
        umockdev_ioctl_data_set_ptr(answer.get(), 0, request->record.get());
        client.requests.erase(request);
        client.active = UsbClock::now();
        return 0;
    }
    if (UsbClock::now() - client.active > kUsbIdleAfter)
        std::this_thread::sleep_for(kUsbIdlePause);
    // After an unplug each call first returns one open request with -ESHUTDOWN. ENODEV comes only
    // when none is left, so a client loses no transfer.
    return removed ? ENODEV : EAGAIN;
}

void UsbNode::Serve(const Client& client, UsbRequest& request)
{
    // A sleep ends all requests from before it, control ones included: one submitted at count 3
    // fails once the count is 4. It is noticed here, when the request is next looked at.
    if (m_endpoints && m_endpoints->Sleeps() != request.sleeps)
        return request.End(-ESHUTDOWN);
    if (request.Urb().type == USBDEVFS_URB_TYPE_CONTROL)
        return ServeControl(request);
    // A twin can be found and asked for its strings, but its pipes stall.
    if (!m_endpoints)
        return request.End(-EPIPE);
    if (m_endpoints->Fails())
        return request.End(-EPROTO);
    const PipeFacts& facts = *UsbPipeOf(request.Urb().endpoint);
    const std::string_view bytes = request.Bytes();
    if (!facts.IsIn()) {
        // When Receive refuses the bytes, or Take has no message yet, the request is left open and
        // the next Reap tries again. A message that is there but empty does end the request, with
        // 0 bytes.
        if (m_endpoints->Receive(client.id, facts.pipe, bytes))
            request.End(0, bytes.size());
    } else if (const std::optional<std::string> message = m_endpoints->Take(facts.pipe, bytes.size())) {
        request.Answer(*message);
    }
}

// Only the strings can be asked for; everything else stalls.
void UsbNode::ServeControl(UsbRequest& request)
{
    // Stays zero if the buffer is too short for a setup packet. Zero isn't the request for a
    // descriptor, so such a transfer stalls below, and the offset given to Answer fits.
    usb_ctrlrequest setup{};
    if (request.Bytes().size() >= sizeof setup)
        memcpy(&setup, request.Bytes().data(), sizeof setup);
    const uint8_t index = setup.wValue & 0xff;
    // The high byte of wValue is the kind of descriptor and the low one its index: 0x0302 asks for
    // string 2, the model. The bound keeps the index inside the array of texts.
    if (setup.bRequest != USB_REQ_GET_DESCRIPTOR || setup.wValue >> 8 != USB_DT_STRING || index > kUsbSerial)
        return request.End(-EPIPE);
    request.Answer(UsbStringDescriptor(index, m_serial), sizeof setup);
}

std::string UsbFolder(UMockdevTestbed* testbed)
{
    // The caller owns this string, so it is copied and freed.
    gchar* const root = umockdev_testbed_get_root_dir(testbed);
    const std::string folder = root;
    g_free(root);
    return folder;
}

// Each client hears of plugs through a socket in the test bed, which umockdev names after its descriptor's number alone. A
// process with the same number would take the name, and the first one would hear nothing any more: so each socket gets
// another name as soon as it is there.
class UsbListeners {
public:
    explicit UsbListeners(std::string folder) : m_folder(std::move(folder)) {}

    std::mutex lock;  // held while events are sent: umockdev can't bear that a name goes meanwhile

private:
    void Run(const std::stop_token& stop)
    {
        // The thread sits in a blocking read, which a stop request alone wouldn't end. Removing
        // the watch makes the kernel queue a last event, so read returns and the loop sees the
        // stop.
        const std::stop_callback wake(stop, [this] { inotify_rm_watch(m_inotify.Get(), m_watch); });
        alignas(inotify_event) char records[4096];
        for (ssize_t size; !stop.stop_requested() && (size = read(m_inotify.Get(), records, sizeof records)) > 0;)
            for (const char* next = records; next < records + size;) {
                // Records vary in length, as the name follows the fixed part, and one read can
                // bring several. The next one starts after len more bytes, padding included.
                const auto* const record = reinterpret_cast<const inotify_event*>(next);
                next += sizeof *record + record->len;
                const std::string name = m_folder + "/" + (record->len ? record->name : "");
                // Taken for each record and not around the read, which may block for as long as no
                // client comes.
                const std::lock_guard held(lock);
                // The count keeps the new names apart: "event5" becomes "event5_1", and the next
                // socket of that name "event5_2". A rename raises no IN_CREATE, so the new name
                // doesn't come back as another event.
                if (name.find("/event") != name.npos)
                    rename(name.c_str(), (name + "_" + std::to_string(++m_count)).c_str());
            }
    }

    const std::string m_folder;
    const OsDescriptor m_inotify{inotify_init1(IN_CLOEXEC)};
    const int m_watch = inotify_add_watch(m_inotify.Get(), m_folder.c_str(), IN_CREATE);
    unsigned m_count = 0;
    // Declared last, so the thread starts when the descriptor, the watch and the counter are
    // ready, and is joined before they go.
    std::jthread m_thread{[this](const std::stop_token& stop) { Run(stop); }};
};

}  // namespace

// The order of the members is the order of the shutdown, read from the bottom: the listeners'
// thread is joined, the test bed is released and tells its thread to end, UsbThread waits for
// that, and only then do the nodes go.
class UsbDevice::Impl {
public:
    UsbNode& Add(const std::string& serial, UsbEndpoints* behind)
    {
        // Held while the node is made, because its constructor sends events.
        const std::lock_guard lock(listeners.lock);
        // Removed nodes stay in the list, so its size is an index not used before: a scanner that
        // is plugged in, pulled out and plugged in again moves from number 2 to number 3.
        return nodes.emplace_back(testbed.get(), thread, static_cast<int>(nodes.size()), serial, behind);
    }

    UsbEndpoints& endpoints;
    std::list<UsbNode> nodes;  // the thread uses them until it has ended
    UsbThread thread;
    std::unique_ptr<UMockdevTestbed, UsbUnref> testbed{umockdev_testbed_new()};
    UsbNode* plugged = nullptr;
    std::vector<UsbNode*> twins;
    UsbListeners listeners{UsbFolder(testbed.get())};
};

// Returns only in a process that has the library loaded by name; otherwise it starts the program
// again with the same arguments, and the second pass returns at the first check. Call it before
// anything that a restart would lose or repeat.
void UsbDevice::Preload(char** argv)
{
    const char* const former = getenv("LD_PRELOAD");
    if (former && strstr(former, kUsbPreload))
        return;
    setenv("LD_PRELOAD", kUsbPreload, /*overwrite=*/1);
    // The address sanitizer's library would like to come first.
    const char* const options = getenv("ASAN_OPTIONS");
    // Options that were already set are kept, and this one is added behind them.
    setenv("ASAN_OPTIONS", (std::string(options ? options : "") + " verify_asan_link_order=0").c_str(), 1);
    // Comes back only if it fails.
    execv("/proc/self/exe", argv);
    perror("scanner: can't start again");
    _exit(EXIT_FAILURE);
}

UsbDevice::UsbDevice(UsbEndpoints& endpoints) : m_impl(new Impl{endpoints}) {}

UsbDevice::~UsbDevice() = default;

std::string UsbDevice::Folder() const
{
    return UsbFolder(m_impl->testbed.get());
}

// One scanner at a time: Unplug removes the node that was added last, and needs a Plug before it.
void UsbDevice::Plug(const std::string& serial)
{
    m_impl->plugged = &m_impl->Add(serial, &m_impl->endpoints);
}

void UsbDevice::Unplug()
{
    // Remove sends an event, so no socket may be renamed meanwhile.
    const std::lock_guard lock(m_impl->listeners.lock);
    std::exchange(m_impl->plugged, nullptr)->Remove();
}

// A null for the endpoints is what makes it a twin: it has the scanner's vendor, product and
// descriptors, but its own serial and no pipes that work.
void UsbDevice::AddTwin(const std::string& serial)
{
    m_impl->twins.push_back(&m_impl->Add(serial, nullptr));
}

void UsbDevice::RemoveTwins()
{
    const std::lock_guard lock(m_impl->listeners.lock);
    // The list is emptied as it is read, so a second call finds nothing to remove.
    for (UsbNode* const twin : std::exchange(m_impl->twins, {}))
        twin->Remove();
}
