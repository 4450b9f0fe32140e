// Passes calls on to libopenusb, which is opened at run time, and logs each of them. The
// constructor tries the candidate names and starts an instance; the destructor ends the instance
// before it unloads the library. A wrapper typically writes a trace line, goes through Call,
// CallOnDevice or CallOnId, and hands the result to one of the done helpers, which logs it and
// returns it. Those three turn a missing entry point, instance, device or id into
// OPENUSB_NOT_SUPPORTED, so most wrappers need no checks of their own. A successful open records
// the handle in m_current, and m_selected stands in for an id of zero.
#define OS_UNIT "os_cosusb"

#include "os/usb/ports/os_copenusb.h"

#include <string>
#include <type_traits>
#include <utility>

#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_library.h"
#include "os/usb/os_usbtext.h"
#include "os/usb/ports/os_usbtrace.h"

// The library's functions, looked up by name when it is opened. The optional ones may be null
// although the library is open; their wrappers test for that before the call and choose their own
// answer, which is not the same for all of them.
struct OsOpenusbEntries : OsLibrary {
    OS_ENTRY_POINT(openusb_init);
    OS_ENTRY_POINT(openusb_fini);
    OS_ENTRY_POINT(openusb_set_event_callback);
    OS_ENTRY_POINT(openusb_coldplug_callbacks_done);
    OS_ENTRY_POINT(openusb_set_debug);
    OS_ENTRY_POINT(openusb_set_default_timeout);
    OS_ENTRY_POINT(openusb_strerror);
    OS_ENTRY_POINT(openusb_parse_data);
    OS_ENTRY_POINT(openusb_get_busid_list);
    OS_ENTRY_POINT(openusb_free_busid_list);
    OS_ENTRY_POINT(openusb_get_devids_by_bus);
    OS_ENTRY_POINT(openusb_get_devids_by_vendor);
    OS_ENTRY_POINT(openusb_get_devids_by_class);
    OS_ENTRY_POINT(openusb_free_devid_list);
    OS_OPTIONAL_ENTRY_POINT(openusb_get_device_data);
    OS_ENTRY_POINT(openusb_free_device_data);
    OS_ENTRY_POINT(openusb_get_raw_desc);
    OS_ENTRY_POINT(openusb_free_raw_desc);
    OS_ENTRY_POINT(openusb_parse_device_desc);
    OS_ENTRY_POINT(openusb_parse_config_desc);
    OS_ENTRY_POINT(openusb_parse_interface_desc);
    OS_ENTRY_POINT(openusb_parse_endpoint_desc);
    OS_ENTRY_POINT(openusb_get_max_xfer_size);
    OS_ENTRY_POINT(openusb_open_device);
    OS_ENTRY_POINT(openusb_close_device);
    OS_ENTRY_POINT(openusb_get_devid);
    OS_ENTRY_POINT(openusb_get_lib_handle);
    OS_ENTRY_POINT(openusb_get_configuration);
    OS_ENTRY_POINT(openusb_set_configuration);
    OS_ENTRY_POINT(openusb_claim_interface);
    OS_ENTRY_POINT(openusb_release_interface);
    OS_ENTRY_POINT(openusb_is_interface_claimed);
    OS_ENTRY_POINT(openusb_get_altsetting);
    OS_ENTRY_POINT(openusb_set_altsetting);
    OS_OPTIONAL_ENTRY_POINT(openusb_reset);
    OS_OPTIONAL_ENTRY_POINT(usbi_find_handle);
    OS_OPTIONAL_ENTRY_POINT(openusb_resetep);
    OS_OPTIONAL_ENTRY_POINT(usb_clear_halt);
    OS_OPTIONAL_ENTRY_POINT(openusb_clear_halt);
    OS_ENTRY_POINT(openusb_xfer_wait);
    OS_ENTRY_POINT(openusb_xfer_aio);
    OS_ENTRY_POINT(openusb_ctrl_xfer);
    OS_ENTRY_POINT(openusb_intr_xfer);
    OS_ENTRY_POINT(openusb_bulk_xfer);
    OS_ENTRY_POINT(openusb_isoc_xfer);
    OS_ENTRY_POINT(openusb_abort);
    OS_ENTRY_POINT(openusb_wait);
    OS_ENTRY_POINT(openusb_poll);
    OS_ENTRY_POINT(openusb_start);
    OS_ENTRY_POINT(openusb_stop);
};

// Announces a call before it is made. The done line follows only after the library has returned,
// so a call that hangs shows in the log as a trace line without its done line.
#define OpenusbTrace(...) OsUsbTraceCall("openusb>>>", __VA_ARGS__)

namespace {

// Returns the result unchanged, so that a wrapper can log and return in one expression. The
// library call is an argument here and is therefore finished before the line is written.
int OpenusbDone(const char* entry, int result)
{
    OsLogDebug("openusb>>> %s done: %d", entry, result);
    return result;
}

// For entry points that return nothing. The line says good whether or not Call reached the
// library, since these wrappers drop what Call answers.
void OpenusbDone(const char* entry)
{
    OsLogDebug("openusb>>> %s done: good", entry);
}

// The done line of the calls that fill a list. The count is passed as a pointer, because it has
// its value only after the library call, which is evaluated among the same arguments.
int OpenusbListed(const char* entry, int result, const unsigned* count)
{
    // A failed call may have left the count unset, so it is read on success only. On success it is
    // read without a test, so the caller must give a valid pointer.
    if (result != OPENUSB_SUCCESS)
        return OpenusbDone(entry, result);
    OsLogDebug("usb>>> %s done: %d num_devids=%d", entry, result, *count);
    return result;
}

// The done line of a call that tells one value.
template <class Value>
int OpenusbTold(const char* entry, int result, const char* label, const Value* value)
{
    // The value is fetched through its pointer only on success, when the library has filled it.
    // The cast cuts a value wider than unsigned, but in the log alone; the caller's copy is
    // untouched.
    if (result == OPENUSB_SUCCESS)
        OsUsbFieldTrace("openusb")(label, static_cast<unsigned>(*value));
    return OpenusbDone(entry, result);
}

}  // namespace

// Has the signature of the library's debug callback, so that it can be given to OpenusbSetDebug.
// The instance is ignored: messages of all instances go to the same log.
void OsUsbDebugCallback(openusb_handle_t, const char* format, va_list values)
{
    // Leaves before formatting, which would be wasted work for each library message while debug
    // logging is off.
    if (!OsLogIsDebug())
        return;
    char text[1024];
    COsString::SStrVprintf(text, sizeof text, format, values);
    // The finished text is passed as an argument to "%s", since a percent sign in it would
    // otherwise be taken for a conversion.
    OsLogAt(OS_LOG_DEVICEIO, "%s", text);
}

EOSSTS GnuConvertString(char* text, unsigned long size, usb_string_desc* descriptor)
{
    if (!text || !size || !descriptor)
        return OS_STS_BADARG;
    size_t length = 0;
    // bLength counts the two header bytes as well. For "AB" it is 6: the tests 3 < 6 and 5 < 6
    // pass, 7 < 6 ends the loop after two characters. An odd last byte is never read as half a
    // unit: with a bLength of 5 only one character is taken. The second condition keeps a place
    // for the terminator, so a size of 1 gives an empty string.
    for (size_t at = 0; offsetof(usb_string_desc, bString) + at + 1 < descriptor->bLength && length + 1 < size; at += 2)
        text[length++] = descriptor->bString[at + 1] ? '?' : static_cast<char>(descriptor->bString[at]);
    text[length] = '\0';
    return OS_STS_SUCCESS;
}

// The gate to the library for nearly all wrappers. Arguments are taken by value, so output
// parameters have to be passed as pointers.
template <class Entry, class... Args>
int COpenUsb::Call(Entry entry, Args... args)
{
    // Either can be missing alone: an optional function in an open library, or the instance when
    // openusb_init failed although the library was loaded.
    if (!entry || !IsOpen())
        return OPENUSB_NOT_SUPPORTED;
    // Some entry points return void. The choice is made at compile time, as returning their result
    // as an int would not compile; having been called counts as success.
    if constexpr (std::is_void_v<decltype(entry(args...))>) {
        entry(args...);
        return OPENUSB_SUCCESS;
    } else {
        return entry(args...);
    }
}

// Adds the device handle as the first argument. A caller may pass zero and leave the choice to
// DevOrCurrent; the wrappers have written their trace line by then, so the log shows dev=0 in that
// case.
template <class Entry, class... Args>
int COpenUsb::CallOnDevice(Entry entry, openusb_dev_handle_t dev, Args... args)
{
    dev = DevOrCurrent(dev);
    return dev ? Call(entry, dev, args...) : OPENUSB_NOT_SUPPORTED;
}

// Adds the instance and the device id as the first two arguments. An id of zero stands for the
// selected device.
template <class Entry, class... Args>
int COpenUsb::CallOnId(Entry entry, openusb_devid_t id, Args... args)
{
    // m_selected is atomic and is loaded once, so the id that is tested below is the same one that
    // the library gets, even if another thread selects a different device meanwhile.
    id = id ? id : m_selected.load();
    return id ? Call(entry, m_instance, id, args...) : OPENUSB_NOT_SUPPORTED;
}

// ---- The instance ----

COpenUsb::COpenUsb() : m_entries(std::make_unique<OsOpenusbEntries>())
{
    // Comes before the library is opened and initialised, so that the variable is already there
    // when the library looks for it.
    if (OsCfgNumber(OS_CFGTAG_FORCEOPENUSBJUSTONEFETCHANDPARSE) != 0)
        COsCfg::SetEnv("OPENUSB_FORCE_JUST_ONE_FETCH_AND_PARSE", "1");
    std::string path;
    // The assignment inside the call keeps the name in path, so after the loop it holds the
    // candidate that opened or, if none did, the last one tried. Both log lines below rely on
    // this.
    for (const std::string& candidate : LibraryCandidates())
        if (m_entries->Open(path = candidate))
            break;
    OsLogDebug("openusb...<%s>", path.c_str());
    if (!m_entries->IsOpen()) {
        OsLogError("dlopen for openusb failed...<%s>", path.c_str());
        return;
    }
    // Any result but zero is a failure. The library stays loaded then, which lets OpenusbStrerror
    // explain the result.
    if (const int result = OpenusbInit(0)) {
        OsLogError("openusb_init failed: %s", OpenusbStrerror(result));
        // Clears whatever the failed call may have left there, so that it is not taken for a
        // usable instance.
        m_instance = 0;
    }
}

// The order matters: the debug callback is taken away first, then the instance is ended, and only
// then is the library unloaded, because the first two steps still run code inside it.
COpenUsb::~COpenUsb()
{
    if (!m_entries->IsOpen())
        return;
    // Without an instance there is nothing to end, but a library that was loaded must still be
    // closed below.
    if (IsOpen()) {
        OsLogDebug("openusb SetDebug...");
        OpenusbSetDebug(0, 0, nullptr);
        OsLogDebug("openusb Fini...");
        OpenusbFini();
    }
    OsLogDebug("openusb dlclose...");
    m_entries->Close();
    OsLogDebug("openusb memset(0)...");
}

// Calls the entry point directly and not through Call, which refuses everything until there is an
// instance, and this is what creates it.
int COpenUsb::OpenusbInit(unsigned flags)
{
    OpenusbTrace("openusb>>> openusb_init(flags=0x%x)", flags);
    return OpenusbDone("openusb_init",
                       m_entries->openusb_init ? m_entries->openusb_init(flags, &m_instance) : OPENUSB_NOT_SUPPORTED);
}

void COpenUsb::OpenusbFini()
{
    OpenusbTrace("openusb>>> openusb_fini()");
    Call(m_entries->openusb_fini, m_instance);
    // The handle is dead once openusb_fini has returned. Zeroing it keeps it from being handed to
    // the library again.
    m_instance = 0;
    OpenusbDone("openusb_fini");
}

// Skips Call as well, since the constructor needs the text just when openusb_init has failed and
// there is no instance. The text belongs to the library and must not be freed.
const char* COpenUsb::OpenusbStrerror(int result)
{
    return m_entries->openusb_strerror ? m_entries->openusb_strerror(result) : "no libopenusb";
}

// A null callback with level 0 turns the messages off, as the destructor does before it ends the
// instance.
void COpenUsb::OpenusbSetDebug(unsigned level, unsigned flags, openusb_debug_callback_t callback)
{
    OpenusbTrace("openusb>>> openusb_set_debug(level=%d, flags=0x%x, callback=%p)", level, flags, OsUsbAddress(callback));
    Call(m_entries->openusb_set_debug, m_instance, level, flags, callback);
    OpenusbDone("openusb_set_debug");
}

int COpenUsb::OpenusbSetEventCallback(openusb_event type, openusb_event_callback_t callback, void* arg)
{
    OpenusbTrace("openusb>>> openusb_set_event_callback(type=%d, callback=%p, arg=%p)", type, OsUsbAddress(callback), arg);
    return OpenusbDone("openusb_set_event_callback",
                       Call(m_entries->openusb_set_event_callback, m_instance, type, callback, arg));
}

// The log spells some entry points differently from the library, here and in the calls that list
// ids by bus or vendor. Whoever searches a log has to use the spelling in the trace text.
void COpenUsb::OpenusbColdplugCallbacksDone()
{
    OpenusbTrace("openusb>>> openusb_cold_plug_callback_done()");
    Call(m_entries->openusb_coldplug_callbacks_done, m_instance);
    OpenusbDone("openusb_cold_plug_callback_done");
}

int COpenUsb::OpenusbSetDefaultTimeout(openusb_transfer_type type, unsigned timeout)
{
    OpenusbTrace("openusb>>> openusb_set_default_timeout(type=%d, timeout=%d)", type, timeout);
    return OpenusbDone("openusb_set_default_timeout",
                       Call(m_entries->openusb_set_default_timeout, m_instance, type, timeout));
}

// The library's function takes no instance, yet the call still goes through Call and is refused
// while there is none.
int COpenUsb::OpenusbParseData(char* format, uint8_t* data, unsigned length, void* record, unsigned size, unsigned* count)
{
    OpenusbTrace("openusb>>> openusb_parse_data(format=%s, data=%p, datalen=%d, structure=%p, structlen=%d, count=%p)",
                 format, OsUsbAddress(data), length, record, size, OsUsbAddress(count));
    return OpenusbDone("openusb_parse_data", Call(m_entries->openusb_parse_data, format, data, length, record, size, count));
}

// ---- The attached devices ----

int COpenUsb::OpenusbGetBusidList(openusb_busid_t** buses, unsigned* count)
{
    OpenusbTrace("openusb>>> openusb_get_busid_list(busids=%p, num_busids=%p)", OsUsbAddress(buses), OsUsbAddress(count));
    return OpenusbListed("openusb_get_busid_list", Call(m_entries->openusb_get_busid_list, m_instance, buses, count), count);
}

// Like the other wrappers that free something, this does nothing when Call refuses, so what the
// library handed out must be given back while the instance still exists.
void COpenUsb::OpenusbFreeBusidList(openusb_busid_t* buses)
{
    OpenusbTrace("openusb>>> openusb_free_busid_list(busids=%p)", OsUsbAddress(buses));
    Call(m_entries->openusb_free_busid_list, buses);
    OpenusbDone("openusb_free_busid_list");
}

// On success the array in ids was allocated by the library and goes back through
// OpenusbFreeDevidList, as with the lists by vendor and by class.
int COpenUsb::OpenusbGetDevidsByBus(openusb_busid_t bus, openusb_devid_t** ids, unsigned* count)
{
    OpenusbTrace("openusb>>> openusb_get_devid_by_bus(busid=%lu, devids=%p, num_devids=%p)", bus, OsUsbAddress(ids),
                 OsUsbAddress(count));
    return OpenusbListed("openusb_get_devid_by_bus", Call(m_entries->openusb_get_devids_by_bus, m_instance, bus, ids, count),
                         count);
}

int COpenUsb::OpenusbGetDevidsByVendor(int vendor, int product, openusb_devid_t** ids, unsigned* count)
{
    OpenusbTrace("openusb>>> openusb_get_devid_by_vendor(vendor=0x%x, product=0x%x, devids=%p, num_devids=%p)", vendor,
                 product, OsUsbAddress(ids), OsUsbAddress(count));
    return OpenusbListed("openusb_get_devid_by_vendor",
                         Call(m_entries->openusb_get_devids_by_vendor, m_instance, vendor, product, ids, count), count);
}

int COpenUsb::OpenusbGetDevidsByClass(short deviceclass, short subclass, short protocol, openusb_devid_t** ids,
                                      unsigned* count)
{
    OpenusbTrace("openusb>>> openusb_get_devids_by_class(devclass=%d, subsclass=%d, protocol=%d, devids=%p, num_devids=%p)",
                 deviceclass, subclass, protocol, OsUsbAddress(ids), OsUsbAddress(count));
    return OpenusbListed(
        "openusb_get_devids_by_class",
        Call(m_entries->openusb_get_devids_by_class, m_instance, deviceclass, subclass, protocol, ids, count), count);
}

void COpenUsb::OpenusbFreeDevidList(openusb_devid_t* ids)
{
    OpenusbTrace("openusb>>> openusb_free_devid_list(devids=%p)", OsUsbAddress(ids));
    // A null list, such as a caller may still hold after a failed listing, is not passed on. The
    // done line is written all the same.
    if (ids)
        Call(m_entries->openusb_free_devid_list, ids);
    OpenusbDone("openusb_free_devid_list");
}

int COpenUsb::OpenusbGetDeviceData(openusb_devid_t id, unsigned flags, openusb_dev_data** data)
{
    OpenusbTrace("openusb>>> openusb_get_device_data(devid=%lu, flag=0x%x, data=%p)", id, flags, OsUsbAddress(data));
    // Call would give the same answer for a missing entry point; testing here lets the log name
    // the reason in place of a bare number.
    if (!m_entries->openusb_get_device_data) {
        OsLogDebug("openusb>>> openusb_get_device_data done: OPENUSB_NOT_SUPPORTED");
        return OPENUSB_NOT_SUPPORTED;
    }
    return OpenusbDone("openusb_get_device_data", CallOnId(m_entries->openusb_get_device_data, id, flags, data));
}

void COpenUsb::OpenusbFreeDeviceData(openusb_dev_data* data)
{
    OpenusbTrace("openusb>>> openusb_free_device_data(data=%p)", OsUsbAddress(data));
    Call(m_entries->openusb_free_device_data, data);
    OpenusbDone("openusb_free_device_data");
}

// On success the buffer comes from the library and has to be returned through OpenusbFreeRawDesc,
// not with free or delete.
int COpenUsb::OpenusbGetRawDesc(openusb_devid_t id, uint8_t type, uint8_t index, uint16_t language, uint8_t** buffer,
                                uint16_t* length)
{
    OpenusbTrace("openusb>>> openusb_get_raw_desc(devid=%lu, type=%d, descidx=%d, langid=%d, buffer=%p, buflen=%p)", id,
                 type, index, language, OsUsbAddress(buffer), OsUsbAddress(length));
    return OpenusbDone("openusb_get_raw_desc",
                       CallOnId(m_entries->openusb_get_raw_desc, id, type, index, language, buffer, length));
}

void COpenUsb::OpenusbFreeRawDesc(uint8_t* buffer)
{
    OpenusbTrace("openusb>>> openusb_free_raw_desc(buffer=%p)", OsUsbAddress(buffer));
    Call(m_entries->openusb_free_raw_desc, buffer);
    OpenusbDone("openusb_free_raw_desc");
}

int COpenUsb::OpenusbGetMaxXferSize(openusb_busid_t bus, openusb_transfer_type type, unsigned* bytes)
{
    OpenusbTrace("openusb>>> openusb_get_max_xfer_size(bus=%lu, type=%d, %p)", bus, type, OsUsbAddress(bytes));
    const int result = Call(m_entries->openusb_get_max_xfer_size, m_instance, bus, type, bytes);
    // The type is logged here and the size in OpenusbTold, so that both stand before the done
    // line, and neither appears after a failure.
    if (result == OPENUSB_SUCCESS)
        OsUsbFieldTrace("openusb")("transfer type", type);
    return OpenusbTold("openusb_get_max_xfer_size", result, "bytes", bytes);
}

// The pattern of all four parse wrappers: the descriptor is traced field by field only after
// success, because a failed call may have left it unfilled. It is then read without a test, so it
// must not be null.
int COpenUsb::OpenusbParseDeviceDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, usb_device_desc* descriptor)
{
    OpenusbTrace("openusb>>> openusb_parse_device_desc(devid=%lu, buffer=%p, buflen=%d, devdesc=%p)", id,
                 OsUsbAddress(buffer), length, OsUsbAddress(descriptor));
    const int result = CallOnId(m_entries->openusb_parse_device_desc, id, buffer, length, descriptor);
    if (result == OPENUSB_SUCCESS)
        OsUsbFieldTrace("openusb").Device(*descriptor);
    return OpenusbDone("openusb_parse_device_desc", result);
}

int COpenUsb::OpenusbParseConfigDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, uint8_t configuration,
                                     usb_config_desc* descriptor)
{
    OpenusbTrace("openusb>>> openusb_parse_config_desc(devid=%lu, buffer=%p, buflen=%d, cfgidx=%d, cfgdesc=%p)", id,
                 OsUsbAddress(buffer), length, configuration, OsUsbAddress(descriptor));
    const int result = CallOnId(m_entries->openusb_parse_config_desc, id, buffer, length, configuration, descriptor);
    if (result == OPENUSB_SUCCESS)
        OsUsbFieldTrace("openusb").Configuration(*descriptor, descriptor->bMaxPower);
    return OpenusbDone("openusb_parse_config_desc", result);
}

// Goes one level below OpenusbParseConfigDesc: the configuration, the interface and its alternate
// setting together pick the descriptor. OpenusbParseEndpointDesc adds the endpoint to these.
int COpenUsb::OpenusbParseInterfaceDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, uint8_t configuration,
                                        uint8_t interface, uint8_t alternate, usb_interface_desc* descriptor)
{
    OpenusbTrace(
        "openusb>>> openusb_parse_interface_desc(devid=%lu, buffer=%p, buflen=%d, cfgidx=%d, ifcidx=%d. alt=%d, "
        "ifcdesc=%p)",
        id, OsUsbAddress(buffer), length, configuration, interface, alternate, OsUsbAddress(descriptor));
    const int result = CallOnId(m_entries->openusb_parse_interface_desc, id, buffer, length, configuration, interface,
                                alternate, descriptor);
    if (result == OPENUSB_SUCCESS)
        OsUsbFieldTrace("openusb").Interface(*descriptor);
    return OpenusbDone("openusb_parse_interface_desc", result);
}

int COpenUsb::OpenusbParseEndpointDesc(openusb_devid_t id, uint8_t* buffer, uint16_t length, uint8_t configuration,
                                       uint8_t interface, uint8_t alternate, uint8_t endpoint, usb_endpoint_desc* descriptor)
{
    OpenusbTrace(
        "openusb>>> openusb_parse_endpoint_desc(devid=%lu, buffer=%p, buflen=%d, cfgidx=%d, ifcidx=%d. alt=%d, "
        "eptdesc=%p)",
        id, OsUsbAddress(buffer), length, configuration, interface, alternate, OsUsbAddress(descriptor));
    const int result = CallOnId(m_entries->openusb_parse_endpoint_desc, id, buffer, length, configuration, interface,
                                alternate, endpoint, descriptor);
    if (result == OPENUSB_SUCCESS)
        OsUsbFieldTrace("openusb").Endpoint(*descriptor);
    return OpenusbDone("openusb_parse_endpoint_desc", result);
}

// ---- An open device ----

int COpenUsb::OpenusbOpenDevice(openusb_devid_t id, openusb_init_flag flags, openusb_dev_handle_t* dev)
{
    OpenusbTrace("openusb>>> openusb_open_device(devid=%lu, flags=0x%x, dev=%p)", id, flags, OsUsbAddress(dev));
    const int result = CallOnId(m_entries->openusb_open_device, id, flags, dev);
    // Remembers the handle for later calls that name no device. A failed open leaves the former
    // one in place.
    if (result == OPENUSB_SUCCESS)
        m_current = *dev;
    return OpenusbTold("openusb_open_device", result, "dev", dev);
}

int COpenUsb::OpenusbCloseDevice(openusb_dev_handle_t dev)
{
    OpenusbTrace("openusb>>> openusb_close_device(dev=%lu)", dev);
    const int result = CallOnDevice(m_entries->openusb_close_device, dev);
    // Has to follow the call, which may need the current handle when dev is zero. It is cleared
    // whatever the library answered.
    m_current = 0;
    return OpenusbDone("openusb_close_device", result);
}

// The way back from an open handle to the id it was opened by. The id pointer must be valid, as
// OpenusbTold reads it on success.
int COpenUsb::OpenusbGetDevid(openusb_dev_handle_t dev, openusb_devid_t* id)
{
    OpenusbTrace("openusb>>> openusb_get_devid(dev=%lu, devid=%p)", dev, OsUsbAddress(id));
    return OpenusbTold("openusb_get_devid", CallOnDevice(m_entries->openusb_get_devid, dev, id), "devid", id);
}

int COpenUsb::OpenusbGetConfiguration(openusb_dev_handle_t dev, uint8_t* configuration)
{
    OpenusbTrace("openusb>>> openusb_get_configuration(dev=%lu, cfg=%p)", dev, OsUsbAddress(configuration));
    return OpenusbTold("openusb_get_configuration", CallOnDevice(m_entries->openusb_get_configuration, dev, configuration),
                       "cfg", configuration);
}

int COpenUsb::OpenusbSetConfiguration(openusb_dev_handle_t dev, uint8_t configuration)
{
    OpenusbTrace("openusb>>> openusb_set_configuration(dev=%lu, cfg=%d)", dev, configuration);
    return OpenusbDone("openusb_set_configuration", CallOnDevice(m_entries->openusb_set_configuration, dev, configuration));
}

// Keeps no count, unlike the libusb back end: each claim is passed to the library, and so is each
// release. Pairing them is up to the caller.
int COpenUsb::OpenusbClaimInterface(openusb_dev_handle_t dev, uint8_t interface, openusb_init_flag flags)
{
    OpenusbTrace("openusb>>> openusb_claim_interface(dev=%lu, ifc=%d, flags=0x%x)", dev, interface, flags);
    return OpenusbDone("openusb_claim_interface", CallOnDevice(m_entries->openusb_claim_interface, dev, interface, flags));
}

int COpenUsb::OpenusbReleaseInterface(openusb_dev_handle_t dev, uint8_t interface)
{
    OpenusbTrace("openusb>>> openusb_release_interface(dev=%lu, ifc=%d)", dev, interface);
    return OpenusbDone("openusb_release_interface", CallOnDevice(m_entries->openusb_release_interface, dev, interface));
}

// Answers 1 for claimed, 0 for not claimed, and otherwise an error code. A caller must compare
// with 1, since an error is not zero either and would pass for a claim in a plain truth test.
int COpenUsb::OpenusbIsInterfaceClaimed(openusb_dev_handle_t dev, uint8_t interface)
{
    OpenusbTrace("openusb>>> openusb_interface_claimed(dev=%lu, ifc=%d)", dev, interface);
    const int result = CallOnDevice(m_entries->openusb_is_interface_claimed, dev, interface);
    // Only 0 and 1 are answers; anything else, including OPENUSB_NOT_SUPPORTED from CallOnDevice,
    // is logged as a number and returned as it is.
    if (result != 0 && result != 1)
        return OpenusbDone("openusb_interface_claimed", result);
    OsLogDebug("openusb>>> openusb_interface_claimed done: %s", result ? "true" : "false");
    return result;
}

int COpenUsb::OpenusbGetAltSetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t* alternate)
{
    // Writes an empty line and then the call straight to the log, where the other wrappers use
    // OpenusbTrace.
    OsLogDebug("%s", "");
    OsLogDebug("openusb>>> openusb_get_alt_setting(dev=%lu, ifc=%d, alt=%p)", dev, interface, OsUsbAddress(alternate));
    return OpenusbTold("openusb_get_alt_setting", CallOnDevice(m_entries->openusb_get_altsetting, dev, interface, alternate),
                       "alt", alternate);
}

int COpenUsb::OpenusbSetAltSetting(openusb_dev_handle_t dev, uint8_t interface, uint8_t alternate)
{
    OpenusbTrace("openusb>>> openusb_set_alt_setting(dev=%lu, ifc=%d, alt=%d)", dev, interface, alternate);
    return OpenusbDone("openusb_set_alt_setting",
                       CallOnDevice(m_entries->openusb_set_altsetting, dev, interface, alternate));
}

int COpenUsb::OpenusbReset(openusb_dev_handle_t dev)
{
    OpenusbTrace("openusb>>> openusb_reset(dev=%lu)", dev);
    // Tested here because Call would answer OPENUSB_NOT_SUPPORTED for a missing function, while
    // this wrapper reports success then. That answer does not depend on a device being open, and
    // no reset has taken place.
    if (m_entries->openusb_reset)
        return OpenusbDone("openusb_reset", CallOnDevice(m_entries->openusb_reset, dev));
    OsLogDebug("openusb>>> openusb_reset done: OPENUSB_SUCCESS (we're lying about this, it's not supported)");
    return OPENUSB_SUCCESS;
}

int COpenUsb::OpenusbResetEp(openusb_dev_handle_t dev, unsigned endpoint)
{
    // Fetched once, so that the trace and the call agree. Without the function the line is marked
    // SKIPPED and the result is success, so callers can go on as after a real reset.
    const auto entry = m_entries->openusb_resetep;
    OpenusbTrace("openusb>>> openusb_resetep(dev=%lu, ep=0x%02x)%s", dev, endpoint, entry ? "" : " (SKIPPED)");
    return OpenusbDone("openusb_resetep", entry ? CallOnDevice(entry, dev, endpoint) : OPENUSB_SUCCESS);
}

// Takes the first of three ways that the loaded library offers: its public function, the pair of
// inner functions, or nothing at all, which counts as success. The trace line tells them apart by
// "clear_halt2", "clear_halt" and "(SKIPPED)".
int COpenUsb::OpenusbClearHalt(openusb_dev_handle_t dev, unsigned endpoint)
{
    int result = OPENUSB_SUCCESS;
    if (m_entries->openusb_clear_halt) {
        OpenusbTrace("openusb>>> openusb_clear_halt2(dev=%lu, ep=0x%02x)", dev, endpoint);
        result = CallOnDevice(m_entries->openusb_clear_halt, dev, endpoint);
    } else if (m_entries->usbi_find_handle && m_entries->usb_clear_halt) {
        // An older library has it only among its inner functions.
        OpenusbTrace("openusb>>> openusb_clear_halt(dev=%lu, ep=0x%02x)", dev, endpoint);
        openusb_handle_t instance = 0;
        result = CallOnDevice(m_entries->openusb_get_lib_handle, dev, &instance);
        // The inner lookup needs the library handle, which is only filled in on success. Otherwise
        // the error from the step before is what gets returned.
        if (result == OPENUSB_SUCCESS) {
            const auto inner = m_entries->usbi_find_handle(instance);
            // Called directly, because the branch has already tested both functions and the
            // successful call above has shown that the instance is there. Only the lookup can
            // still fail, with null.
            result = inner ? m_entries->usb_clear_halt(inner, endpoint) : OPENUSB_NOT_SUPPORTED;
        }
    } else {
        OpenusbTrace("openusb>>> openusb_clear_halt(dev=%lu, ep=0x%02x) (SKIPPED)", dev, endpoint);
    }
    return OpenusbDone("openusb_clear_halt", result);
}

// ---- Transfers ----

template <class Entry, class Request>
int COpenUsb::CallOnRequest(const char* name, Entry entry, Request* request)
{
    // One body for single and multi-request handles, whose types are deduced from the entry point.
    // The request already names its device, so none is looked up, and the address is logged as a
    // number to match the trace with later calls.
    OpenusbTrace("openusb>>> %s(handle=%lu)", name, reinterpret_cast<unsigned long>(request));
    return OpenusbDone(name, Call(entry, request));
}

// Shared by the four transfer types. The kind is used for the function's name and for the label of
// the request in the log, so "bulk" gives "openusb_bulk_xfer(... bulk=...)". A dev of zero is
// settled in CallOnDevice.
template <class Entry, class Request>
int COpenUsb::Xfer(const char* kind, Entry entry, openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint,
                   Request* request)
{
    OpenusbTrace("openusb>>> openusb_%s_xfer(dev=%lu, ifc=%d, ept=%d, %s=%p)", kind, dev, interface, endpoint, kind,
                 OsUsbAddress(request));
    const int result = CallOnDevice(entry, dev, interface, endpoint, request);
    OsLogDebug("openusb>>> openusb_%s_xfer done: %d", kind, result);
    return result;
}

int COpenUsb::OpenusbXferWait(openusb_request_handle* request)
{
    return CallOnRequest("openusb_xfer_wait", m_entries->openusb_xfer_wait, request);
}

// Returns once the transfer is under way, so the request and its buffers must stay alive until it
// is completed or aborted. OpenusbWait and OpenusbPoll find out when that is.
int COpenUsb::OpenusbXferAio(openusb_request_handle* request)
{
    return CallOnRequest("openusb_xfer_aio", m_entries->openusb_xfer_aio, request);
}

int COpenUsb::OpenusbAbort(openusb_request_handle* request)
{
    return CallOnRequest("openusb_abort", m_entries->openusb_abort, request);
}

int COpenUsb::OpenusbCtrlXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_ctrl_request* request)
{
    return Xfer("ctrl", m_entries->openusb_ctrl_xfer, dev, interface, endpoint, request);
}

int COpenUsb::OpenusbIntrXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_intr_request* request)
{
    return Xfer("intr", m_entries->openusb_intr_xfer, dev, interface, endpoint, request);
}

int COpenUsb::OpenusbBulkXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_bulk_request* request)
{
    return Xfer("bulk", m_entries->openusb_bulk_xfer, dev, interface, endpoint, request);
}

int COpenUsb::OpenusbIsocXfer(openusb_dev_handle_t dev, uint8_t interface, uint8_t endpoint, openusb_isoc_request* request)
{
    return Xfer("isoc", m_entries->openusb_isoc_xfer, dev, interface, endpoint, request);
}

// Blocks until one of the requests is finished and stores that one in done. OpenusbPoll asks the
// same without blocking.
int COpenUsb::OpenusbWait(unsigned count, openusb_request_handle** requests, openusb_request_handle** done)
{
    OpenusbTrace("openusb>>> openusb_wait(num_reqs=%d, handles=%p, handle=%p)", count, OsUsbAddress(requests),
                 OsUsbAddress(done));
    return OpenusbDone("openusb_wait", Call(m_entries->openusb_wait, count, requests, done));
}

int COpenUsb::OpenusbPoll(unsigned count, openusb_request_handle** requests, openusb_request_handle** done)
{
    OpenusbTrace("openusb>>> openusb_poll(num_reqs=%d, handles=%p, handle=%p)", count, OsUsbAddress(requests),
                 OsUsbAddress(done));
    return OpenusbDone("openusb_poll", Call(m_entries->openusb_poll, count, requests, done));
}

// Takes a multi-request handle, which is a type of its own and can't be passed to OpenusbXferAio
// or OpenusbAbort. OpenusbStop is its counterpart.
int COpenUsb::OpenusbStart(openusb_multi_request_handle* requests)
{
    return CallOnRequest("openusb_start", m_entries->openusb_start, requests);
}

int COpenUsb::OpenusbStop(openusb_multi_request_handle* requests)
{
    return CallOnRequest("openusb_stop", m_entries->openusb_stop, requests);
}
