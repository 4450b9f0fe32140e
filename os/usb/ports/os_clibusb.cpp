// Loads libusb at run time and wraps its calls with tracing, locks and tests for missing entry
// points. Control goes from the constructor, which opens library and context, over the device list
// with its cursor to a chosen device and its open handle, on which the transfers work. An event
// thread, started with the first device list, delivers hotplug news and the ends of asynchronous
// transfers. Closing takes both the handle lock and the claim lock, and so waits for calls that
// hold one of them. LibusbHotplugDeregisterCallback stops the events, and the destructor calls it
// before it gives anything back.
#define OS_UNIT "os_cosusb"

#include "os/usb/ports/os_clibusb.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_library.h"
#include "os/usb/ports/os_usbtrace.h"

// The options of libusb_init_context, which the headers of older versions don't have.
struct OsLibusbOption {
    // An array of these goes straight to the library, so the numbers and the layout have to match
    // libusb's own option structure.
    enum Kind : int { kLogLevel = 0, kLogCallback = 3 } kind;
    union {
        int number;
        libusb_log_cb callback;
    } value;
};

// Entry points that are looked up in the loaded library. An optional one may be null, so it is
// called through LibusbCall or after a test.
struct OsLibusbEntries : OsLibrary {
    OS_ENTRY_POINT(libusb_get_version);
    OS_ENTRY_POINT(libusb_init);
    OS_ENTRY_POINT_OF(libusb_init_context, "libusb_init_context", int(libusb_context**, const OsLibusbOption*, int),
                      kOptional);
    OS_ENTRY_POINT(libusb_exit);
    // Sets the log level where libusb_init_context is missing.
    OS_ENTRY_POINT_OF(libusb_set_debug, "libusb_set_debug", void(libusb_context*, int), kRequired);  // deprecated
    OS_OPTIONAL_ENTRY_POINT(libusb_set_log_cb);
    OS_ENTRY_POINT(libusb_strerror);
    OS_ENTRY_POINT(libusb_get_device_list);
    OS_ENTRY_POINT(libusb_free_device_list);
    OS_ENTRY_POINT(libusb_ref_device);
    OS_ENTRY_POINT(libusb_unref_device);
    OS_ENTRY_POINT(libusb_get_device_descriptor);
    OS_ENTRY_POINT(libusb_get_device_speed);
    OS_ENTRY_POINT(libusb_get_config_descriptor);
    OS_ENTRY_POINT(libusb_free_config_descriptor);
    OS_ENTRY_POINT(libusb_get_string_descriptor_ascii);
    OS_ENTRY_POINT(libusb_get_max_packet_size);
    OS_ENTRY_POINT(libusb_open);
    OS_ENTRY_POINT(libusb_close);
    OS_ENTRY_POINT(libusb_get_device);
    OS_ENTRY_POINT(libusb_get_configuration);
    OS_ENTRY_POINT(libusb_set_configuration);
    OS_ENTRY_POINT(libusb_claim_interface);
    OS_ENTRY_POINT(libusb_release_interface);
    OS_ENTRY_POINT(libusb_set_interface_alt_setting);
    OS_ENTRY_POINT(libusb_reset_device);
    OS_ENTRY_POINT(libusb_clear_halt);
    OS_ENTRY_POINT(libusb_alloc_transfer);
    OS_ENTRY_POINT(libusb_free_transfer);
    OS_ENTRY_POINT(libusb_submit_transfer);
    OS_ENTRY_POINT(libusb_handle_events);
    OS_OPTIONAL_ENTRY_POINT(libusb_interrupt_event_handler);
    OS_ENTRY_POINT(libusb_cancel_transfer);
    OS_ENTRY_POINT(libusb_control_transfer);
    OS_ENTRY_POINT(libusb_interrupt_transfer);
    OS_ENTRY_POINT(libusb_bulk_transfer);
    OS_OPTIONAL_ENTRY_POINT(libusb_hotplug_register_callback);
    OS_OPTIONAL_ENTRY_POINT(libusb_hotplug_deregister_callback);
};

#define LibusbTrace(...) OsUsbTraceCall("libusb>>>", __VA_ARGS__)

namespace {

constexpr int kLibusbInterface = 0;
// The delay applies before the first round of the event loop and after a failed one; the end is
// how long the deregistration waits for the thread.
constexpr int kLibusbLoopDelayMs = 100;
constexpr int kLibusbLoopEndMs = 1000;

// One lock for the whole process, though each object counts its own claims: two objects that claim
// at the same time wait for each other.
OsSpinWord s_vpvLockClaimInterfaceReferenceCount = nullptr;

// Calls the entry point with what it works on, when both are there.
template <class Entry, class Subject, class... Args>
int LibusbCall(Entry entry, Subject* subject, Args... args)
{
    // The null test matters for the context, too: libusb takes a null context for its default one,
    // which this class never set up. The result is negative like the library's own errors, so
    // callers need no extra case.
    if (!entry || !subject)
        return LIBUSB_ERROR_NOT_SUPPORTED;
    // A void result can't be cast to int, so such entry points are told apart at compile time and
    // count as successful.
    if constexpr (std::is_void_v<decltype(entry(subject, args...))>) {
        entry(subject, args...);
        return LIBUSB_SUCCESS;
    } else {
        return static_cast<int>(entry(subject, args...));
    }
}

// Hands the result through, so that a call can be logged within the return statement.
int LibusbDone(const char* entry, int result)
{
    OsLogDebug("libusb>>> %s done: %d", entry, result);
    return result;
}

void LibusbDone(const char* entry)
{
    OsLogDebug("libusb>>> %s done: good", entry);
}

int LibusbDoneWith(const char* entry, int value)
{
    OsLogDebug("libusb>>> %s done: good (%d)", entry, value);
    return value;
}

}  // namespace

void LibusbLogCallback(libusb_context*, libusb_log_level level, const char* text)
{
    // Warnings and lower levels go to the debug log, so the error log has nothing but libusb's
    // errors.
    if (level == LIBUSB_LOG_LEVEL_ERROR)
        OsLogError("libusb: %s", text);
    else
        OsLogDebug("libusb: %s", text);
}

// ---- The library ----

CLibusb::CLibusb() : m_entries(std::make_unique<OsLibusbEntries>()), m_thread(OsNew<COsThread>())
{
    std::string path;
    // The first library that opens wins. The path keeps the last name that was tried, so after a
    // complete failure the log shows that one alone.
    for (const char* const name : kLibraryNames)
        if (m_entries->Open(path = OsLibrary::InSystemFolder(name)))
            break;
    OsLogDebug("libusb...<%s>", path.c_str());
    if (!m_entries->IsOpen()) {
        OsLogError("dlopen for libusb failed...<%s>", path.c_str());
        return;
    }
    if (const int result = LibusbInit(LIBUSB_LOG_LEVEL_ERROR, LibusbLogCallback, LIBUSB_LOG_CB_CONTEXT))
        OsLogError("libusb_init failed: %s", LibusbStrerror(result));
}

CLibusb::~CLibusb()
{
    // Comes first, while library and context are still there: it cancels transfers and ends the
    // event loop, which work with both.
    LibusbHotplugDeregisterCallback();
    if (m_thread)
        m_thread->Stop(/*ignoreifself=*/true, COsThread::kStopMs);
    OsDelete(m_thread);
    // Without a library there is no handle, list or context to give back.
    if (!m_entries->IsOpen())
        return;
    if (IsOpen())
        LibusbClose();
    // The list, the configuration and the held devices belong to the context, so they must be
    // released before libusb_exit.
    LibusbFreeDeviceList();
    LibusbFreeConfigDescriptor();
    for (libusb_device* const device : m_held)
        LibusbUnrefDevice(device);
    if (!m_entries->libusb_init_context)
        LibusbCall(m_entries->libusb_set_debug, m_context, LIBUSB_LOG_LEVEL_NONE);
    LibusbExit();
    OsLogDebug("libusb dlclose...");
    // The entry points lead into the library's code, so it is unloaded after the last call.
    m_entries->Close();
    OsLogDebug("libusb memset(0)...");
}

int CLibusb::LibusbInit(int level, libusb_log_cb callback, int mode)
{
    if (m_entries->libusb_init_context) {
        // Given at the creation, level and callback hold already for messages of the
        // initialization itself. On the older way below they are set once the context exists.
        const OsLibusbOption options[] = {{OsLibusbOption::kLogLevel, {.number = level}},
                                          {OsLibusbOption::kLogCallback, {.callback = callback}}};
        LibusbTrace("libusb>>> libusb_init_context()");
        return LibusbDone("libusb_init_context", m_entries->libusb_init_context(&m_context, options, std::size(options)));
    }
    LibusbTrace("libusb>>> libusb_init()");
    if (const int result = LibusbDone("libusb_init", LibusbCall(m_entries->libusb_init, &m_context))) {
        // With a null context, later calls through LibusbCall fail in an orderly way, and
        // LaunchEventLoop starts nothing.
        m_context = nullptr;
        return result;
    }
    LibusbTrace("libusb>>> libusb_set_debug()");
    LibusbCall(m_entries->libusb_set_debug, m_context, level);
    LibusbDone("libusb_set_debug");
    if (m_entries->libusb_set_log_cb) {
        LibusbTrace("libusb>>> libusb_set_log_cb()");
        m_entries->libusb_set_log_cb(m_context, callback, mode);
        LibusbDone("libusb_set_log_cb");
    }
    return LIBUSB_SUCCESS;
}

void CLibusb::LibusbExit()
{
    LibusbTrace("libusb>>> libusb_exit()");
    // The exchange makes a second call harmless: it finds null, and LibusbCall doesn't reach the
    // library.
    LibusbCall(m_entries->libusb_exit, std::exchange(m_context, nullptr));
    LibusbDone("libusb_exit");
}

const char* CLibusb::LibusbStrerror(int result)
{
    return m_entries->libusb_strerror ? m_entries->libusb_strerror(static_cast<libusb_error>(result)) : "no libusb";
}

// ---- The attached devices ----

int64_t CLibusb::LibusbGetDeviceList(bool refresh)
{
    // The loop starts with the first list and not in the constructor. When the start fails,
    // m_loopstarted stays false and the next call tries again.
    if (!m_loopstarted)
        LaunchEventLoop();
    if (refresh)
        LibusbFreeDeviceList();
    // A cached list is walked from its beginning again. This also ends the state that
    // GetDeviceDone set, so the calls without a device parameter work on the list until
    // GetDeviceDone is called once more.
    m_cursor = 0;
    if (m_list) {
        OsLogDebug("libusb>>> libusb_get_device_list(cached)");
    } else {
        LibusbTrace("libusb>>> libusb_get_device_list()");
        // A failure gives a negative count. CurrentDevice then returns null, since no cursor is
        // below it.
        m_count = LibusbCall(m_entries->libusb_get_device_list, m_context, &m_list);
    }
    return LibusbDoneWith("libusb_get_device_list", static_cast<int>(m_count));
}

void CLibusb::LibusbFreeDeviceList()
{
    m_cursor = m_count = 0;
    if (!m_list)
        return;
    LibusbTrace("libusb>>> libusb_free_device_list()");
    // Takes the list's references back as well. A device from the list stays valid afterwards only
    // if something else holds a reference, as SetLibusbDevice does.
    LibusbCall(m_entries->libusb_free_device_list, std::exchange(m_list, nullptr), /*unref_devices=*/1);
    LibusbDone("libusb_free_device_list");
}

libusb_device* CLibusb::GetDeviceFirst()
{
    m_cursor = 0;
    return CurrentDevice();
}

libusb_device* CLibusb::GetDeviceNext()
{
    ++m_cursor;
    return CurrentDevice();
}

void CLibusb::GetDeviceDone()
{
    // From here on the calls without a device parameter, LibusbOpen among them, work on the chosen
    // device instead of the one under the cursor.
    m_cursor = kNoCursor;
}

libusb_device* CLibusb::CurrentDevice()
{
    // Two modes in one place: after GetDeviceDone the chosen device, during a walk the one at the
    // cursor. Behind the last device, or without a list, the answer is null, which ends the walk.
    if (m_cursor == kNoCursor)
        return m_chosen;
    return m_list && m_cursor < m_count ? m_list[m_cursor] : nullptr;
}

void CLibusb::SetLibusbDevice(libusb_device* device)
{
    LibusbTrace("libusb>>> SetLibusbDevice()");
    // One reference for each device, however often it is chosen. It is kept until the destructor,
    // also when another device is chosen, so earlier pointers stay valid. Null merely clears the
    // choice.
    if (device && std::ranges::find(m_held, device) == m_held.end()) {
        m_held.push_back(device);
        LibusbRefDevice(device);
    }
    m_chosen = device;
    OsLogDebug("libusb>>> SetLibusbDevice done: good (%p)", OsUsbAddress(device));
}

void CLibusb::LibusbRefDevice(libusb_device* device)
{
    // Called directly, as it returns a pointer, which LibusbCall couldn't cast to int.
    if (m_entries->libusb_ref_device)
        m_entries->libusb_ref_device(device);
}

void CLibusb::LibusbUnrefDevice(libusb_device* device)
{
    LibusbCall(m_entries->libusb_unref_device, device);
}

int CLibusb::LibusbGetDeviceDescriptor(libusb_device_descriptor* descriptor, libusb_device* device)
{
    // Null stands for the current device. When there is none either, the result is
    // LIBUSB_ERROR_NOT_SUPPORTED and the descriptor stays as it was.
    if (!device)
        device = CurrentDevice();
    LibusbTrace("libusb>>> libusb_get_device_descriptor(device=%p, plibusbdevicedescriptor=%p)", OsUsbAddress(device),
                OsUsbAddress(descriptor));
    const int result = LibusbCall(m_entries->libusb_get_device_descriptor, device, descriptor);
    if (result == LIBUSB_SUCCESS)
        OsUsbFieldTrace("libusb").Device(*descriptor);
    return LibusbDone("libusb_get_descriptor", result);
}

int CLibusb::LibusbGetConfigDescriptor(libusb_config_descriptor** descriptor)
{
    // One configuration lives at a time: a pointer that an earlier call gave out is invalid from
    // here on. The object owns it, so the caller must not free it.
    LibusbFreeConfigDescriptor();
    LibusbTrace("libusb>>> libusb_get_config_descriptor(device=%p)", OsUsbAddress(CurrentDevice()));
    // The 0 is the index of the first configuration, not the value by which a device numbers it.
    const int result = LibusbCall(m_entries->libusb_get_config_descriptor, CurrentDevice(), uint8_t{0}, &m_configuration);
    if (result == LIBUSB_SUCCESS)
        OsUsbFieldTrace("libusb").Configuration(*m_configuration, m_configuration->MaxPower);
    else
        m_configuration = nullptr;
    *descriptor = m_configuration;
    return LibusbDone("libusb_get_descriptor", result);
}

void CLibusb::LibusbFreeConfigDescriptor()
{
    if (!m_configuration)
        return;
    LibusbTrace("libusb>>> libusb_free_config_descriptor(libusb_config_descriptor=%p)", OsUsbAddress(m_configuration));
    LibusbCall(m_entries->libusb_free_config_descriptor, std::exchange(m_configuration, nullptr));
    LibusbDone("libusb_free_descriptor");
}

int CLibusb::LibusbGetDeviceSpeed()
{
    LibusbTrace("libusb>>> libusb_get_device_speed(device=%p)", OsUsbAddress(CurrentDevice()));
    // Errors are negative and become 0, which is libusb's value for an unknown speed.
    const int speed = std::max(LibusbCall(m_entries->libusb_get_device_speed, CurrentDevice()), 0);
    OsUsbFieldTrace("libusb")("speed", speed);
    return LibusbDoneWith("libusb_get_device_speed", speed);
}

int CLibusb::LibusbGetMaxPacketSize(unsigned char endpoint)
{
    LibusbTrace("libusb>>> libusb_get_max_packet_size(dev=%p, endpoint=0x%02x)", OsUsbAddress(CurrentDevice()), endpoint);
    // May be negative: libusb reports an error in this way when the device has no such endpoint.
    return LibusbDoneWith("libusb_get_max_packet_size",
                          LibusbCall(m_entries->libusb_get_max_packet_size, CurrentDevice(), endpoint));
}

int CLibusb::OpenDevice(libusb_device* device, libusb_device_handle** handle)
{
    const int result = LibusbCall(m_entries->libusb_open, device, handle);
    // The one failure that the user can cure himself, so it gets a line of advice besides the
    // result.
    if (result == LIBUSB_ERROR_ACCESS)
        OsLogError(
            "this user may not open the scanner: he must sit at the computer's desk, or be a member of the group "
            "\"scanner\" (sudo usermod -aG scanner NAME, and log in again)");
    return result;
}

std::string CLibusb::ReadSerialNumber(libusb_device* device)
{
    // Works with a handle of its own, so a device that is open in m_handle isn't disturbed. An
    // index of 0 means that the device has no serial number, and then it isn't opened at all.
    libusb_device_descriptor descriptor{};
    libusb_device_handle* handle = nullptr;
    if (LibusbGetDeviceDescriptor(&descriptor, device) != LIBUSB_SUCCESS || !descriptor.iSerialNumber ||
        OpenDevice(device, &handle) != LIBUSB_SUCCESS)
        return "";
    // A string descriptor has at most 255 bytes, 2 of them header, and two bytes for a character:
    // 126 characters and the NUL fit easily. When the read fails, the text stays empty.
    unsigned char text[256] = "";
    LibusbCall(m_entries->libusb_get_string_descriptor_ascii, handle, descriptor.iSerialNumber, text,
               static_cast<int>(sizeof text));
    LibusbCall(m_entries->libusb_close, handle);
    return reinterpret_cast<char*>(text);
}

// ---- The open device ----

template <class Entry, class... Args>
int CLibusb::CallOnHandle(Entry entry, Args... args)
{
    // Shared, so that transfers on several endpoints run side by side, while LibusbClose waits
    // until they have returned. After a close the handle is null and the call gives
    // LIBUSB_ERROR_NOT_SUPPORTED.
    const std::shared_lock lock(m_handlelock);
    return LibusbCall(entry, m_handle.load(), args...);
}

int CLibusb::LibusbOpen()
{
    // Otherwise the new handle would overwrite the old one, which nobody could close any more.
    // When the opening fails, the object is left without a handle.
    if (IsOpen())
        LibusbClose();
    LibusbTrace("libusb>>> libusb_open(device=%p)", OsUsbAddress(m_chosen));
    libusb_device_handle* handle = nullptr;
    const int result = OpenDevice(CurrentDevice(), &handle);
    if (result == LIBUSB_SUCCESS) {
        m_handle = handle;
        OsLogDebugAt(OS_LOG_DEVICEIO, "libusb>>>   dev_handle.............%p", OsUsbAddress(handle));
    }
    return LibusbDone("libusb_open", result);
}

int CLibusb::LibusbClose()
{
    LibusbTrace("libusb>>> libusb_close()");
    libusb_device_handle* handle;
    {
        // Handle lock first, claim lock second; code that takes both must keep this order.
        const std::lock_guard lock(m_handlelock);
        const OsSpinGuard claims(s_vpvLockClaimInterfaceReferenceCount);
        // Later calls find null at once, so the handle can be closed outside the locks. A second
        // close finds null, too, and does nothing in the library. The claims end with the handle,
        // hence the count starts again at 0.
        handle = m_handle.exchange(nullptr);
        m_claims = 0;
    }
    LibusbCall(m_entries->libusb_close, handle);
    return LibusbDone("libusb_close", LIBUSB_SUCCESS);
}

libusb_device* CLibusb::LibusbGetDevice()
{
    const std::shared_lock lock(m_handlelock);
    LibusbTrace("libusb>>> libusb_get_device(dev_handle=%p)", Handle());
    libusb_device* const device =
        m_entries->libusb_get_device && IsOpen() ? m_entries->libusb_get_device(m_handle) : nullptr;
    OsLogDebug("libusb>>>   device.................%p", OsUsbAddress(device));
    OsLogDebug("libusb>>> libusb_get_devid done: (good)");
    return device;
}

int CLibusb::LibusbGetStringDescriptorAscii(unsigned char index, unsigned char* data, int length)
{
    LibusbTrace("libusb>>> libusb_get_string_device_descriptor_ascii(dev_handle=%p, desc_index=%d, data=%p, length=%d)",
                Handle(), index, OsUsbAddress(data), length);
    // Leaves an empty string after a failure. The buffer must really have that length.
    memset(data, 0, length);
    // The number of bytes read, or a negative error.
    const int count = CallOnHandle(m_entries->libusb_get_string_descriptor_ascii, index, data, length);
    if (count >= 0) {
        OsLogDebugAt(OS_LOG_DEVICEIO, "libusb>>>   data...................%s", reinterpret_cast<char*>(data));
        OsUsbFieldTrace("libusb")("bytes", count);
    }
    return LibusbDoneWith("libusb_get_descriptor", count);
}

int CLibusb::LibusbGetConfiguration(int* configuration)
{
    LibusbTrace("libusb>>> libusb_get_configuration(dev_handle, config=%p)", OsUsbAddress(configuration));
    const int result = CallOnHandle(m_entries->libusb_get_configuration, configuration);
    if (result == LIBUSB_SUCCESS)
        OsUsbFieldTrace("libusb", OS_LOG_DEBUG)("config", *configuration);
    return LibusbDone("libusb_get_configuration", result);
}

int CLibusb::LibusbSetConfiguration(int configuration)
{
    LibusbTrace("libusb>>> libusb_set_configuration(dev_handle=%p, config=%d)", Handle(), configuration);
    const int result = CallOnHandle(m_entries->libusb_set_configuration, configuration);
    OsUsbFieldTrace("libusb", OS_LOG_DEBUG)("config", configuration);
    return LibusbDone("libusb_set_configuration", result);
}

int CLibusb::LibusbClaimInterface()
{
    LibusbTrace("libusb>>> libusb_claim_interface(dev=%p, refcount=%d)", Handle(), GetClaimCount());
    // Held during the library call as well, so that no second thread claims in between and
    // LibusbClose can't take the handle away.
    OsSpinGuard claims(s_vpvLockClaimInterfaceReferenceCount);
    // Counts as success without a device, but isn't counted, so a later open starts without a
    // claim.
    if (!IsOpen()) {
        claims.Unlock();
        OsLogDebug("libusb>>> libusb_claim_interface done: %d (ignored)", 0);
        return LIBUSB_SUCCESS;
    }
    // Only the first claim reaches the library. For two claims and two releases the count goes 1,
    // 2, 1, 0, and the library is called at the first and the last step. A failed claim leaves the
    // count as it was.
    const int result =
        m_claims ? LIBUSB_SUCCESS : LibusbCall(m_entries->libusb_claim_interface, m_handle.load(), kLibusbInterface);
    if (result == LIBUSB_SUCCESS)
        ++m_claims;
    claims.Unlock();
    return LibusbDone("libusb_claim_interface", result);
}

int CLibusb::LibusbReleaseInterface()
{
    LibusbTrace("libusb>>> libusb_release_interface(dev=%p, refcount=%d)", Handle(), GetClaimCount());
    OsSpinGuard claims(s_vpvLockClaimInterfaceReferenceCount);
    // Stops at 0, so that a surplus release can't swallow the next claim.
    m_claims = std::max(m_claims - 1, 0);
    const int result = m_claims || !IsOpen()
                           ? LIBUSB_SUCCESS
                           : LibusbCall(m_entries->libusb_release_interface, m_handle.load(), kLibusbInterface);
    claims.Unlock();
    return LibusbDone("libusb_release_interface", result);
}

int CLibusb::GetClaimCount()
{
    const OsSpinGuard claims(s_vpvLockClaimInterfaceReferenceCount);
    return m_claims;
}

int CLibusb::LibusbSetInterfaceAltSetting(int interface, int alternate)
{
    LibusbTrace("libusb>>> libusb_set_interface_alt_setting(dev=%lu, ifc=%d, alt=%d)",
                reinterpret_cast<unsigned long>(Handle()), interface, alternate);
    // libusb wants the interface claimed before this.
    return LibusbDone("libusb_set_interface_alt_setting",
                      CallOnHandle(m_entries->libusb_set_interface_alt_setting, interface, alternate));
}

int CLibusb::LibusbResetDevice()
{
    LibusbTrace("libusb>>> libusb_reset_device(dev_handle=%p)", Handle());
    // When the device comes back changed, libusb answers LIBUSB_ERROR_NOT_FOUND; the handle is
    // useless then and has to be closed and opened anew.
    return LibusbDone("libusb_reset_device", CallOnHandle(m_entries->libusb_reset_device));
}

int CLibusb::LibusbClearHalt(unsigned char endpoint)
{
    LibusbTrace("libusb>>> libusb_clear_halt(dev_handle=%p, endpoint=0x%02x)", Handle(), endpoint);
    return LibusbDone("libusb_clear_halt", CallOnHandle(m_entries->libusb_clear_halt, endpoint));
}

int CLibusb::LibusbControlTransfer(unsigned char type, unsigned char request, unsigned short value, unsigned short index,
                                   unsigned char* data, unsigned short length, unsigned int timeout)
{
    LibusbTrace(
        "libusb>>> libusb_control_transfer(dev_handle=%p, bmRequestType=%d bRequest=%d, wValue=%d, wIndex=%d "
        "data=%p length=%d timeout=%d)",
        Handle(), type, request, value, index, OsUsbAddress(data), length, timeout);
    // Unlike the interrupt and bulk transfers, a good result is the number of bytes, not 0.
    return LibusbDone("libusb_control_transfer",
                      CallOnHandle(m_entries->libusb_control_transfer, type, request, value, index, data, length, timeout));
}

int CLibusb::LibusbInterruptTransfer(unsigned char endpoint, unsigned char* data, int length, int* transferred,
                                     unsigned int timeout)
{
    LibusbTrace("libusb>>> libusb_interrupt_transfer(dev_handle=%p, endpoint=%d, data=%p, length=%d, timeout=%d)", Handle(),
                endpoint, OsUsbAddress(data), length, timeout);
    // The result is 0 or an error; the bytes are counted in transferred. A timeout of 0 waits
    // without limit, and LibusbClose waits along with it.
    return LibusbDone("libusb_interrupt_transfer",
                      CallOnHandle(m_entries->libusb_interrupt_transfer, endpoint, data, length, transferred, timeout));
}

int CLibusb::LibusbBulkTransfer(unsigned char endpoint, unsigned char* data, int length, int* transferred,
                                unsigned int timeout)
{
    LibusbTrace("libusb>>> libusb_bulk_transfer(dev_handle=%p, endpoint=%d, data=%p, length=%d, timeout=%d)", Handle(),
                endpoint, OsUsbAddress(data), length, timeout);
    // Some bytes may have travelled before a time-out, so transferred counts after
    // LIBUSB_ERROR_TIMEOUT, too.
    return LibusbDone("libusb_bulk_transfer",
                      CallOnHandle(m_entries->libusb_bulk_transfer, endpoint, data, length, transferred, timeout));
}

// ---- Asynchronous transfers ----

libusb_transfer* CLibusb::LibusbAllocTransfer()
{
    libusb_transfer* const transfer = m_entries->libusb_alloc_transfer ? m_entries->libusb_alloc_transfer(0) : nullptr;
    const std::lock_guard lock(m_mutex);
    // A null entry is a free slot. What stands here is cancelled by
    // LibusbHotplugDeregisterCallback, so a transfer must leave through LibusbForgetTransfer or
    // LibusbFreeTransfer.
    if (const auto slot = std::ranges::find(m_transfers, nullptr); slot != m_transfers.end())
        *slot = transfer;
    return transfer;
}

void CLibusb::LibusbFillBulkTransfer(libusb_transfer* transfer, unsigned char endpoint, unsigned char* buffer, int length,
                                     libusb_transfer_cb_fn callback, void* context, unsigned int timeout)
{
    LibusbTrace(
        "libusb>>> libusb_fill_bulk_transfer(transfer=%p, endpoint=%d, buffer=%p length=%d, "
        "libusb_transfer_cb_fn=%p, user_data=%p, timeout=%d)",
        OsUsbAddress(transfer), endpoint, OsUsbAddress(buffer), length, OsUsbAddress(callback), context, timeout);
    // An inline function of libusb's header, so it needs no entry point. It stores the present
    // handle in the transfer: after a reopen the transfer has to be filled again before it is
    // submitted.
    libusb_fill_bulk_transfer(transfer, m_handle, endpoint, buffer, length, callback, context, timeout);
    LibusbDone("libusb_fill_bulk_transfer");
}

int CLibusb::LibusbSubmitTransfer(libusb_transfer* transfer)
{
    LibusbTrace("libusb>>> libusb_submit_transfer(transfer=%p)", OsUsbAddress(transfer));
    // A transfer that was filled while no device was open has a null handle. It is refused here
    // instead of being given to the library.
    const int result = LibusbCall(m_entries->libusb_submit_transfer, transfer && transfer->dev_handle ? transfer : nullptr);
    LibusbDone("libusb_submit_transfer");
    return result;
}

int CLibusb::LibusbCancelTransfer(libusb_transfer* transfer)
{
    // The free slots of m_transfers come here as null, too.
    if (!transfer)
        return LIBUSB_SUCCESS;
    LibusbTrace("libusb>>> libusb_cancel_transfer(transfer=%p)", OsUsbAddress(transfer));
    // Merely asks for the end. The transfer is still in use until its callback has run on the
    // event thread, and must not be freed before.
    return LibusbDone("libusb_cancel_transfer", LibusbCall(m_entries->libusb_cancel_transfer, transfer));
}

void CLibusb::LibusbForgetTransfer(libusb_transfer* transfer)
{
    const std::lock_guard lock(m_mutex);
    std::ranges::replace(m_transfers, transfer, nullptr);
}

void CLibusb::LibusbFreeTransfer(libusb_transfer* transfer)
{
    // First out of the slots, then freed: in the other order a deregistration on another thread
    // could cancel freed memory.
    LibusbForgetTransfer(transfer);
    LibusbCall(m_entries->libusb_free_transfer, transfer);
}

// ---- Events ----

void CLibusb::LaunchEventLoop()
{
    if (!m_thread || !m_context)
        return;
    // Before the start, because the new thread tests it at once.
    m_stop = false;
    m_loopstarted = m_thread->Start("libusbeventloop", EventLoopLaunchpad, this) == OS_STS_SUCCESS;
}

void CLibusb::StartEventLoop()
{
    if (!m_thread)
        return;
    // After a deregistration the old thread may still be on its way out. It is waited for, so that
    // LaunchEventLoop, which clears m_stop, doesn't set it going again.
    if (m_stop)
        m_thread->Stop(/*ignoreifself=*/true, COsThread::kStopMs);
    if (m_thread->GetState() == OS_THREADSTATE_STOPPED)
        LaunchEventLoop();
    // Ends the delay before the first round.
    m_thread->SetEvent(1);
}

void* CLibusb::EventLoopLaunchpad(void* thread)
{
    COsThread* const self = static_cast<COsThread*>(thread);
    static_cast<CLibusb*>(self->GetArg())->EventLoop(self);
    return nullptr;
}

void CLibusb::EventLoop(COsThread* thread)
{
    thread->WaitForEvent(kLibusbLoopDelayMs, OS_UNIT, __LINE__);
    while (!m_stop && thread->GetCommand() == OS_THREADCMD_RUN) {
        // The host program's signals interrupt the wait. Other failures pass, too: one may be of a single transfer or of a
        // scanner that is leaving, while this thread serves all, and tells who comes.
        if (const int result = LibusbHandleEvents(); result != LIBUSB_SUCCESS && result != LIBUSB_ERROR_INTERRUPTED) {
            OsLogDebug("UseLibusb: EventLoop goes on after %d", result);
            // Without this pause a lasting failure would keep the thread spinning.
            thread->WaitForEvent(kLibusbLoopDelayMs, OS_UNIT, __LINE__);
        }
    }
}

int CLibusb::LibusbHandleEvents()
{
    // The library may sleep here for long, so setting m_stop alone doesn't end the loop:
    // LibusbHotplugDeregisterCallback also interrupts the wait.
    return m_stop ? LIBUSB_SUCCESS : LibusbCall(m_entries->libusb_handle_events, m_context);
}

int CLibusb::LibusbHotplugRegisterCallback(int events, int flags, int vendor, int product, int deviceclass,
                                           libusb_hotplug_callback_fn callback, void* context)
{
    // One registration at a time; m_hotplug is 0 when there is none. A library without hotplug
    // gives success as well, so the result doesn't tell whether news will come.
    if (!m_entries->libusb_hotplug_register_callback || m_hotplug)
        return LIBUSB_SUCCESS;
    LibusbTrace(
        "libusb>>> libusb_hotplug_register_callback(events=0x%x, flags=0x%d, vendor_id=0x%x, product_id=0x%x, "
        "dev_class=0x%x, cb_fn=%p, user_data=%p)",
        events, flags, vendor, product, deviceclass, OsUsbAddress(callback), context);
    return LibusbDone("libusb_hotplug_register_callback",
                      LibusbCall(m_entries->libusb_hotplug_register_callback, m_context, events, flags, vendor, product,
                                 deviceclass, callback, context, &m_hotplug));
}

void CLibusb::LibusbHotplugDeregisterCallback()
{
    // Lets the sequence run once for each start of the loop: the destructor may call it after
    // somebody else did.
    if (!m_loopstarted || m_stop)
        return;
    {
        // The block ends before CancelCallbackCall, which locks the same mutex.
        const std::lock_guard lock(m_mutex);
        for (libusb_transfer* const transfer : m_transfers)
            LibusbCancelTransfer(transfer);
    }
    CancelCallbackCall();

    // Set after the cancels and the callback, since the loop must still run to deliver the ends of
    // the cancelled transfers.
    m_stop = true;
    LibusbTrace("libusb>>> libusb_hotplug_deregister_callback(callback_handle=%p)",
                reinterpret_cast<void*>(static_cast<intptr_t>(m_hotplug)));
    // Back to 0, so that a callback can be registered again after a restart.
    if (m_hotplug)
        LibusbCall(m_entries->libusb_hotplug_deregister_callback, m_context, std::exchange(m_hotplug, 0));
    LibusbDone("libusb_hotplug_deregister_callback");

    // It sleeps in the library, or still before its first round.
    LibusbCall(m_entries->libusb_interrupt_event_handler, m_context);
    m_thread->SetEvent(1);
    // Waits for a limited time, so a callback that hangs on the event thread can't block the
    // caller forever.
    m_thread->ThreadWait(kLibusbLoopEndMs);
}

void CLibusb::CancelCallbackSet(EOSSTS (*callback)(void*), void* context)
{
    const std::lock_guard lock(m_mutex);
    // Both values are needed: with a null callback or a null context, CancelCallbackCall does
    // nothing. Passing null therefore withdraws an earlier setting.
    m_cancelcallback = callback;
    m_cancelcontext = context;
}

void CLibusb::CancelCallbackCall()
{
    std::unique_lock lock(m_mutex);
    if (!m_cancelcallback || !m_cancelcontext)
        return;
    // Taken out under the mutex, so one setting leads to one call at most, even when two threads
    // come here.
    const auto callback = std::exchange(m_cancelcallback, nullptr);
    void* const context = std::exchange(m_cancelcontext, nullptr);
    // The callback may come back into this object, for example to free a transfer, and that needs
    // the mutex.
    lock.unlock();
    callback(context);
}
