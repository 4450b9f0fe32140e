#pragma once
// The transport's back end over libusb-1.0, which is opened at run time: one context, its event thread, a list of the
// attached devices and at most one open device.
//
// Results are the library's. Without the library, an entry point, a context or a device a wrapper calls nothing and
// answers LIBUSB_ERROR_NOT_SUPPORTED, null or 0.

#include <libusb-1.0/libusb.h>

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <shared_mutex>
#include <string>
#include <vector>

#include "os/core/os_def.h"

class COsThread;
struct OsLibusbEntries;

// One thread at a time lists, walks and opens. What works on the open device may be called from every thread.
// Completions and hot-plug events are called back on the event thread, where nothing may block.
class CLibusb {
public:
    CLibusb();
    ~CLibusb();
    CLibusb(const CLibusb&) = delete;
    CLibusb& operator=(const CLibusb&) = delete;

    static constexpr const char* kLibraryNames[] = {"libusb-1.0.so.0", "libusb-1.0.so"};

    // Whether a transport takes this back end, and not libopenusb.
    static bool UseLibusb();

    int LibusbInit(int level, libusb_log_cb callback, int mode);
    void LibusbExit();
    const char* LibusbStrerror(int result);

    // ---- The attached devices. The current one is that under the cursor, without a cursor the chosen one ----

    // Their number, or the library's error. The first call starts the event thread.
    int64_t LibusbGetDeviceList(bool refresh);
    void LibusbFreeDeviceList();
    libusb_device* GetDeviceFirst();
    libusb_device* GetDeviceNext();
    void GetDeviceDone();
    libusb_device* CurrentDevice();
    // Chooses the device. It stays valid as long as this object, whatever is listed or chosen later.
    void SetLibusbDevice(libusb_device* device);
    void LibusbRefDevice(libusb_device* device);
    void LibusbUnrefDevice(libusb_device* device);

    // Of the current device, unless one is given.
    int LibusbGetDeviceDescriptor(libusb_device_descriptor* descriptor, libusb_device* device = nullptr);
    // The first one. It belongs to this object, until the next call.
    int LibusbGetConfigDescriptor(libusb_config_descriptor** descriptor);
    void LibusbFreeConfigDescriptor();
    int LibusbGetDeviceSpeed();
    int LibusbGetMaxPacketSize(unsigned char endpoint);
    // Leaves the open device alone. Empty when the device has none, or can't be asked.
    std::string ReadSerialNumber(libusb_device* device);

    // ---- The open device ----

    int LibusbOpen();
    int LibusbClose();  // its claims end with it
    bool IsOpen() const { return m_handle != nullptr; }
    libusb_device* LibusbGetDevice();
    int LibusbGetStringDescriptorAscii(unsigned char index, unsigned char* data, int length);
    int LibusbGetConfiguration(int* configuration);
    int LibusbSetConfiguration(int configuration);
    // Of interface 0, counted: the library hears of the first claim and of the last release.
    int LibusbClaimInterface();
    int LibusbReleaseInterface();
    int GetClaimCount();
    int LibusbSetInterfaceAltSetting(int interface, int alternate);
    int LibusbResetDevice();
    int LibusbClearHalt(unsigned char endpoint);

    int LibusbControlTransfer(unsigned char type, unsigned char request, unsigned short value, unsigned short index,
                              unsigned char* data, unsigned short length, unsigned int timeout);
    int LibusbInterruptTransfer(unsigned char endpoint, unsigned char* data, int length, int* transferred,
                                unsigned int timeout);
    int LibusbBulkTransfer(unsigned char endpoint, unsigned char* data, int length, int* transferred, unsigned int timeout);

    // ---- Asynchronous transfers. They are the caller's, who frees none that is under way ----

    libusb_transfer* LibusbAllocTransfer();
    void LibusbFillBulkTransfer(libusb_transfer* transfer, unsigned char endpoint, unsigned char* buffer, int length,
                                libusb_transfer_cb_fn callback, void* context, unsigned int timeout);
    int LibusbSubmitTransfer(libusb_transfer* transfer);
    int LibusbCancelTransfer(libusb_transfer* transfer);
    void LibusbFreeTransfer(libusb_transfer* transfer);
    void LibusbForgetTransfer(libusb_transfer* transfer);  // one that the library never gave back

    // ---- Events ----

    // Also after it was stopped. From now on completions are served without delay.
    void StartEventLoop();
    int LibusbHandleEvents();
    // One at a time: while one is registered, this does nothing.
    int LibusbHotplugRegisterCallback(int events, int flags, int vendor, int product, int deviceclass,
                                      libusb_hotplug_callback_fn callback, void* context);
    // Cancels all transfers, tells the owner so, and stops the event thread.
    void LibusbHotplugDeregisterCallback();
    void CancelCallbackSet(EOSSTS (*callback)(void*), void* context);
    void CancelCallbackCall();

private:
    static constexpr int64_t kNoCursor = -1;

    static void* EventLoopLaunchpad(void* thread);
    void EventLoop(COsThread* thread);
    void LaunchEventLoop();
    const void* Handle() const { return m_handle; }  // for the log
    int OpenDevice(libusb_device* device, libusb_device_handle** handle);

    template <class Entry, class... Args>
    int CallOnHandle(Entry entry, Args... args);

    std::unique_ptr<OsLibusbEntries> m_entries;
    libusb_context* m_context = nullptr;

    libusb_device** m_list = nullptr;
    int64_t m_count = 0;
    int64_t m_cursor = kNoCursor;
    libusb_device* m_chosen = nullptr;
    std::vector<libusb_device*> m_held;  // all that were ever chosen
    libusb_config_descriptor* m_configuration = nullptr;

    std::shared_mutex m_handlelock;  // shared during a call on the handle, so that no close comes between
    std::atomic<libusb_device_handle*> m_handle = nullptr;
    int m_claims = 0;  // under s_vpvLockClaimInterfaceReferenceCount

    std::mutex m_mutex;  // for the next three
    std::array<libusb_transfer*, 16> m_transfers{};
    EOSSTS (*m_cancelcallback)(void*) = nullptr;
    void* m_cancelcontext = nullptr;

    COsThread* m_thread = nullptr;
    bool m_loopstarted = false;
    std::atomic<bool> m_stop = false;
    libusb_hotplug_callback_handle m_hotplug = 0;
};

// Routes the library's messages into the log.
void LibusbLogCallback(libusb_context* context, libusb_log_level level, const char* text);
