#define OS_UNIT "os_cosusb"
// The operations of an open transport, and its transfers over USB.

#include <algorithm>
#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/usb/os_cosusbimpl.h"
#include "os/usb/ports/os_usblink.h"

namespace {

constexpr int kIoResetEndpoints = 3;  // ForceUsbReset; here any other value clears the halts

// The transfers that a caller waits for. A setting that isn't 0 replaces the caller's time-out.
struct IoPipe {
    EOSUSBPIPE pipe;
    EOSUSBIOCTL operation;  // as a simulation is told it
    const char* name;
    std::optional<EOSCFGTAG> timeout;
};
// clang-format off
constexpr IoPipe kIoPipes[] = {
    {OS_USBPIPE_BULKIN,           OS_USBIOCTL_BULKIN,           "bulk read",  OS_CFGTAG_FORCEUSBBULKINTIMEOUT},
    {OS_USBPIPE_BULKOUT,          OS_USBIOCTL_BULKOUT,          "bulk write", OS_CFGTAG_FORCEUSBBULKOUTTIMEOUT},
    {OS_USBPIPE_IMAGEFRONT,       OS_USBIOCTL_IMAGEFRONT,       "bulk read (imagefront)"},
    {OS_USBPIPE_IMAGEREAR,        OS_USBIOCTL_IMAGEREAR,        "bulk read (imagerear)"},
    {OS_USBPIPE_INTERRUPT,        OS_USBIOCTL_INTERRUPT,        "interrupt read"},
    {OS_USBPIPE_BULKINTERRUPT,    OS_USBIOCTL_INTERRUPT,        "bulk read",  OS_CFGTAG_FORCEUSBBULKINTIMEOUT},
    {OS_USBPIPE_LOCKIN,           OS_USBIOCTL_LOCKIN,           "lock read"},
    {OS_USBPIPE_LOCKOUT,          OS_USBIOCTL_LOCKOUT,          "lock write"},
    {OS_USBPIPE_MGRIN,            OS_USBIOCTL_MGRIN,            "mgr read"},
    {OS_USBPIPE_MGROUT,           OS_USBIOCTL_MGROUT,           "mgr write"},
    {OS_USBPIPE_BULKOUTINTERRUPT, OS_USBIOCTL_BULKOUTINTERRUPT, "bulk write", OS_CFGTAG_FORCEUSBBULKOUTTIMEOUT},
};
// clang-format on

const IoPipe& IoPipeOf(EOSUSBPIPE pipe)
{
    return *std::ranges::find(kIoPipes, pipe, &IoPipe::pipe);
}

OsUsbRequest IoReceived(OsUsbRequest request, unsigned long count)
{
    request.ulData = count;
    return request;
}

using IoSimulation = EOSSTS (*)(EOSUSBIOCTL, unsigned long, void*, unsigned long, void*, unsigned long, unsigned long*,
                                unsigned long, OsUsbCallback*, COsThread*);

}  // namespace

EOSSTS COsUsb::Ioctl(EOSUSBIOCTL operation, unsigned char* command, unsigned long commandsize, unsigned char* data,
                     unsigned long datasize, unsigned long* returned, unsigned timeout)
{
    if (returned)
        *returned = 0;
    OS_USB_FORWARD("", OS_STS_FAIL);
    OS_USB_OPERATION(OS_STS_OFFLINE);
    COsUsbImpl& impl = *m_posusbimpl;
    if (!impl.m_posusbinfo) {
        OsLogError("usb>>> must call init first...");
        return OS_STS_FAIL;
    }
    if (!impl.m_pod->m_lIsOpen) {
        OsLogError("m_lIsOpen isn't set...%d", operation);
        return OS_STS_FAIL;
    }
    const EOSUSBWIRE wire = impl.Wire();
    if (const size_t most = impl.CalculateMaxChunkSize(wire, /*cached=*/true); datasize > most) {
        OsLogError("usb>>> ioctl data size exceeds max chunk size...%ld > %ld", datasize, most);
        return OS_STS_FAIL;
    }
    const OsUsbRequest request{operation, command, commandsize, data, datasize, timeout};
    if (OsUsbIsNetwork(wire))
        return impl.IoctlSocket(request, returned);
    if (OsUsbIsBus(wire))
        return impl.Ioctl(request, returned);
    OsLogError("unrecognized eosusbwire...%d", wire);
    return OS_STS_FAIL;
}

EOSSTS COsUsbImpl::Ioctl(const OsUsbRequest& request, unsigned long* returned)
{
    const EOSUSBIOCTL operation = request.eosusbioctl;
    if (!m_posusbinfo) {
        OsLogError("usb>>> must call init first...");
        return OS_STS_FAIL;
    }
    // The lock is taken and given back at the edges of an open.
    if (!m_pod->m_lIsOpen && operation != OS_USBIOCTL_LOCKIN && operation != OS_USBIOCTL_LOCKOUT) {
        OsLogError("m_posusbimpl is null...");
        return OS_STS_FAIL;
    }
    if (operation != OS_USBIOCTL_CANCELIOINTERRUPT && !IsConnected()) {
        OsLogError("usb>>> device is offline...");
        return OS_STS_OFFLINE;
    }
    if (operation <= OS_USBIOCTL_UNDEFINED || operation >= OS_USBIOCTL_LAST) {
        OsLogError("usb>>> unrecognized a_eosusbioctl...%d", operation);
        return OS_STS_FAIL;
    }
    EOSUSBPIPE pipe = OsUsbLookupIoctl(operation).eosusbpipe;
    if (pipe == OS_USBPIPE_INTERRUPT && m_pod->m_blLockEndpoint) {
        OsLogDebug("usb>>> switching from interrupt to bulkinterrupt...");
        pipe = OS_USBPIPE_BULKINTERRUPT;
    }
    unsigned long count = 0;
    const EOSSTS status = IoctlOnPipe(request, pipe, count);
    if (returned)
        *returned = count;
    return status;
}

EOSSTS COsUsbImpl::IoctlOnPipe(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    if (const std::optional<EOSSTS> status = IoctlValue(request, pipe, returned))
        return *status;
    switch (request.eosusbioctl) {
    case OS_USBIOCTL_INTERRUPT:
        if (pipe == OS_USBPIPE_BULKINTERRUPT)
            return IoctlTransfer(request, pipe, returned);
        Log(OS_USBSTYLE_COMMAND, request);
        return ArmInterruptThread(request);
    case OS_USBIOCTL_BULKIN:
    case OS_USBIOCTL_BULKOUT:
    case OS_USBIOCTL_IMAGEFRONT:
    case OS_USBIOCTL_IMAGEREAR:
    case OS_USBIOCTL_BULKINVARIABLE ... OS_USBIOCTL_MGROUT:
    case OS_USBIOCTL_BULKOUTINTERRUPT: return IoctlTransfer(request, pipe, returned);
    case OS_USBIOCTL_CONTROL: return IoctlControl(request, returned);
    case OS_USBIOCTL_CANCELIOBULKIN ... OS_USBIOCTL_CANCELIOINTERRUPT:
    case OS_USBIOCTL_CANCELIOLOCKIN ... OS_USBIOCTL_CANCELIOMGROUT:
    case OS_USBIOCTL_CANCELIOBULKOUTINTERRUPT:
        Log(OS_USBSTYLE_COMMAND, request);
        if (pipe == OS_USBPIPE_INTERRUPT)
            CancelInterruptRequest();
        else if (m_pod->m_posusblink)
            m_pod->m_posusblink->transfers.RequestCancel(pipe);
        return OS_STS_SUCCESS;
    case OS_USBIOCTL_RESETALL: IoctlResetAll(request); return OS_STS_SUCCESS;
    default: OsLogError("usb>>> Unrecognized a_eosusbioctl...%d", request.eosusbioctl); return OS_STS_FAIL;
    }
}

EOSSTS COsUsbImpl::IoctlTransfer(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    const IoPipe& row = IoPipeOf(pipe);
    const bool write = OsUsbIsOutPipe(pipe);
    const int forced = row.timeout ? OsCfgNumber(*row.timeout) : 0;
    const unsigned timeout = forced ? forced : request.uTimeout;
    Log(write ? OS_USBSTYLE_BOTH : OS_USBSTYLE_COMMAND, request);
    if (m_pod->m_posusblink)
        m_pod->m_posusblink->transfers.TakeCancelRequest(pipe);

    // A write that timed out goes on where the scanner has stopped taking it.
    const unsigned long length = request.pu8Data ? request.ulData : 0;
    unsigned long done = 0;
    EOSSTS status;
    int attempts = write ? kOsUsbWriteAttempts : 1;
    do {
        unsigned long count = 0;
        status = BulkIOControl(pipe, request.pu8Data + done, length - done, count, timeout);
        done += std::min(count, length - done);
        if (write && status == OS_STS_TIMEOUT && length > 0 && done == length)
            status = OS_STS_SUCCESS;
    } while (status == OS_STS_TIMEOUT && --attempts > 0);

    if (status == OS_STS_TIMEOUT && pipe == OS_USBPIPE_BULKINTERRUPT)
        OsLogDebug("usb>>> bulk read timeout: %d", timeout);
    else if (status != OS_STS_SUCCESS)
        OsLogError("usb>>> %s failed: %d", row.name, status);
    if (status != OS_STS_SUCCESS)
        return status;
    returned = done;
    if (!write)
        Log(OS_USBSTYLE_DATA, IoReceived(request, done));
    return OS_STS_SUCCESS;
}

EOSSTS COsUsbImpl::BulkIOControl(EOSUSBPIPE pipe, unsigned char* data, unsigned long length, unsigned long& transferred,
                                 unsigned timeout)
{
    if (m_pod->m_blSimulation)
        return DeviceIoSimulation(IoPipeOf(pipe).operation, pipe, 0, nullptr, 0, data, length, &transferred, 0, nullptr,
                                  nullptr);
    if (!m_pod->m_posusblink)
        return OS_STS_FAIL;
    const OsUsbOpenPipe& entry = m_pod->m_oOsUsbOpen.aosusbopenpipe[pipe];
    const OsUsbTransfer transfer{
        .pipe = pipe,
        .address = static_cast<uint8_t>(entry.u8Endpoint | (OsUsbIsOutPipe(pipe) ? 0 : kOsUsbIn)),
        .interrupt = pipe == OS_USBPIPE_INTERRUPT && !(entry.eosusbpipeflags & OS_USBPIPEFLAGS_BULKINTERRUPT),
        .data = data,
        .length = length,
        .timeout = timeout ? timeout : m_pod->m_alTimeout[pipe].load(),
    };
    return m_pod->m_posusblink->transfers.Run(transfer, transferred);
}

EOSSTS COsUsbImpl::IoctlControl(const OsUsbRequest& request, unsigned long& returned)
{
    OsUsbControl setup;
    if (!request.pu8Command || request.ulCommand < sizeof setup) {
        OsLogError("usb>>> posusbcontrol is null...");
        return OS_STS_FAIL;
    }
    memcpy(&setup, request.pu8Command, sizeof setup);
    const bool in = setup.bmRequestType & kOsUsbIn;
    Log(in ? OS_USBSTYLE_COMMAND : OS_USBSTYLE_BOTH, request);
    if (m_pod->m_blSimulation)
        return DeviceIoSimulation(OS_USBIOCTL_CONTROL, OS_USBPIPE_CONTROL, 0, request.pu8Command, request.ulCommand,
                                  request.pu8Data, request.ulData, &returned, 0, nullptr, nullptr);
    if (!m_pod->m_posusblink)
        return OS_STS_FAIL;

    if (const uint32_t most = CopyEntry().u32MaxCtrlXfer; most != 0 && most < setup.wLength)
        OsLogError("usb>>> Control endpoint request must be less than %d (is %d) bytes", most, setup.wLength);
    setup.wLength = std::min<unsigned long>(setup.wLength, request.pu8Data ? request.ulData : 0);
    OsUsbTransfers& transfers = m_pod->m_posusblink->transfers;
    transfers.TakeCancelRequest(OS_USBPIPE_CONTROL);
    unsigned long count = 0;
    const unsigned timeout = request.uTimeout ? request.uTimeout : m_pod->m_alTimeout[OS_USBPIPE_CONTROL].load();
    if (const EOSSTS status = transfers.Control(setup, request.pu8Data, timeout, count))
        return status;
    returned = count;
    if (in)
        Log(OS_USBSTYLE_DATA, IoReceived(request, count));
    return OS_STS_SUCCESS;
}

void COsUsbImpl::IoctlResetAll(const OsUsbRequest& request)
{
    OsUsbLink* const link = m_pod->m_blSimulation ? nullptr : m_pod->m_posusblink;
    if (request.pu8Command && request.ulCommand == 1 && *request.pu8Command == 1) {
        OsLogError("usb>>> IOCTL_RESET_PIPE is running for the fornax...");
        if (link)
            ReclaimUsbInterface(OS_LOG_ERROR);
        return;
    }
    const int setting = OsCfgNumber(OS_CFGTAG_FORCEUSBRESET);
    if (setting == 0) {
        OsLogDebug("usb>>> IOCTL_RESET_PIPE is disabled (returning success and continuing)...");
        return;
    }
    for (const auto& [pipe, address] : ResettableEndpoints()) {
        if (!link)
            OsLogDebug("usb>>> Reset (skipped)...%d %d", pipe, address);
        else if (setting != kIoResetEndpoints)
            link->port->ClearHalt(address);
        else if (!link->port->ResetEndpoint(address))
            OsLogError("ResetEp isn's supported by libusb...");
    }
}

EOSSTS COsUsbImpl::DeviceIoSimulation(EOSUSBIOCTL operation, EOSUSBPIPE pipe, unsigned long code, void* command,
                                      unsigned long commandsize, void* data, unsigned long datasize, unsigned long* returned,
                                      unsigned long timeout, OsUsbCallback* callback, COsThread* thread)
{
    const OsUsbRegistered registered = m_callbacks.Get(pipe, OS_USBCALLBACK_SIMULATION);
    if (code != 0 || !registered.pfn) {
        OsLogError("usb>>> unexpected IOCTL...%lu on pipe %d", code, pipe);
        return OS_STS_FAIL;
    }
    // It is registered like every callback, but has arguments of its own.
    const auto simulate = reinterpret_cast<IoSimulation>(reinterpret_cast<void (*)()>(registered.pfn));
    return simulate(operation, 0, command, commandsize, data, datasize, returned, timeout, callback, thread);
}
