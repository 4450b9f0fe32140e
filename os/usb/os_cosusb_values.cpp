#define OS_UNIT "os_cosusb"
// What an owner sets and asks on either wire without a transfer: time-outs, retries, sizes and callbacks.

#include <cstring>

#include "os/config/os_coscfg_ask.h"
#include "os/monitor/os_cosmonitor.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr unsigned long kValuePacketQuestion = 63;  // a buffer of this size asks for the size of a packet
constexpr uint32_t kValueNetworkControlBytes = 4096;
constexpr unsigned long kValueScanBeginCount = 8;
constexpr int kValueLastCallback = 8;

template <class T>
T ValueOf(const unsigned char* bytes)
{
    T value;
    memcpy(&value, bytes, sizeof value);
    return value;
}

// Into the request's buffer, if it has one.
template <class T>
EOSSTS ValueAnswer(const OsUsbRequest& request, T value, unsigned long& returned)
{
    if (request.pu8Data) {
        memcpy(request.pu8Data, &value, sizeof value);
        returned = sizeof value;
    }
    return OS_STS_SUCCESS;
}

// Command and buffer are optional, but each has the size of the value.
bool ValueFits(const OsUsbRequest& request, const char* name, unsigned long size, const char* inwords)
{
    if (request.pu8Command && request.ulCommand != size) {
        OsLogError("usb>>> %s command value must be exactly %s bytes in size...%lu", name, inwords, request.ulCommand);
        return false;
    }
    if (request.pu8Data && request.ulData != size) {
        OsLogError("usb>>> %s data return must be exactly %s bytes in size...%lu", name, inwords, request.ulData);
        return false;
    }
    return true;
}

int ValueDefaultTimeout(EOSUSBIOCTL operation, bool network)
{
    if (!network)
        return kOsUsbDefaultTimeoutMs;
    if (operation == OS_USBIOCTL_TIMEOUTBULKOUT)
        return OsCfgNumber(OS_CFGTAG_FORCENETTIMEOUTBULKOUTWRITE);
    if (operation == OS_USBIOCTL_TIMEOUTCONTROL || operation == OS_USBIOCTL_TIMEOUTINTERRUPT)
        return OsCfgNumber(OS_CFGTAG_FORCENETTIMEOUTLOCKINREAD);
    return OsCfgNumber(OS_CFGTAG_FORCENETTIMEOUTBULKINREAD);
}

uint32_t ValuePacketSize(int version)
{
    if (version == 0x100 || version == OS_USBVERSION_1)
        return 64;
    return version == OS_USBVERSION_2 ? 512 : 1024;
}

bool ValueIsPerPipe(EOSUSBCALLBACK kind)
{
    return kind == OS_USBCALLBACK_INTERRUPT || kind == 4 || kind == OS_USBCALLBACK_SIMULATION;
}

}  // namespace

std::optional<EOSSTS> COsUsbImpl::IoctlValue(const OsUsbRequest& request, EOSUSBPIPE pipe, unsigned long& returned)
{
    const bool network = OsUsbIsNetwork(Wire());
    const EOSSTS misfit = network ? OS_STS_SUCCESS : OS_STS_FAIL;  // what the modules of each wire expect
    switch (request.eosusbioctl) {
    case OS_USBIOCTL_TIMEOUTBULKIN ... OS_USBIOCTL_TIMEOUTINTERRUPT: {
        if (!ValueFits(request, "timeout", sizeof(int32_t), "four"))
            return misfit;
        const int ms =
            request.pu8Command ? ValueOf<int32_t>(request.pu8Command) : ValueDefaultTimeout(request.eosusbioctl, network);
        return ValueAnswer<int32_t>(request, SetTimeout(pipe, ms), returned);
    }
    case OS_USBIOCTL_RETRYBULKIN ... OS_USBIOCTL_RETRYINTERRUPT: {
        if (!ValueFits(request, "retry", sizeof(OsUsbRetry), "eight"))
            return misfit;
        const OsUsbRetry retry = request.pu8Command ? ValueOf<OsUsbRetry>(request.pu8Command) : OsUsbRetry{};
        m_pod->m_aosusbretry[pipe] = retry;
        return ValueAnswer(request, retry, returned);
    }
    case OS_USBIOCTL_GETCHUNKSIZEBULKIN ... OS_USBIOCTL_GETCHUNKSIZEINTERRUPT:
        return IoctlChunkSize(request, network, returned);
    case OS_USBIOCTL_SCANBEGIN:
        CalculateMaxChunkSize(Wire(), /*cached=*/false);
        returned = kValueScanBeginCount;
        return OS_STS_SUCCESS;
    case OS_USBIOCTL_DEVICEINFO: return GetDeviceInfo(request.pu8Data, request.ulData, &returned);
    case OS_USBIOCTL_SETMINIMUMDATAXFER:
        if (request.pu8Data && request.ulData != sizeof(uint32_t)) {
            OsLogError("usb>>> minimumdataxfer must be 4 bytes in size...%lu", request.ulData);
            return OS_STS_FAIL;
        }
        returned = request.ulData;  // no transfer needs it
        return OS_STS_SUCCESS;
    default: return std::nullopt;
    }
}

EOSSTS COsUsbImpl::IoctlChunkSize(const OsUsbRequest& request, bool network, unsigned long& returned)
{
    if (!request.pu8Data)
        return OS_STS_SUCCESS;
    if (request.eosusbioctl == OS_USBIOCTL_GETCHUNKSIZEBULKOUT && request.ulData == kValuePacketQuestion)
        return ValueAnswer(request, network ? 0 : ValuePacketSize(m_pod->m_oOsUsbOpen.osusbfind.eosusbversion), returned);
    if (request.ulData != sizeof(uint32_t) && request.ulData != sizeof(uint64_t)) {
        OsLogError("usb>>> getchunksize data return must be 4 or 8 bytes in size...%lu", request.ulData);
        return OS_STS_FAIL;
    }
    uint64_t size = kOsUsbInterruptBytes;
    if (request.eosusbioctl == OS_USBIOCTL_GETCHUNKSIZECONTROL)
        size = network ? kValueNetworkControlBytes : CopyEntry().u32MaxCtrlXfer;
    else if (request.eosusbioctl != OS_USBIOCTL_GETCHUNKSIZEINTERRUPT)
        size = CalculateMaxChunkSize(Wire(), /*cached=*/true);
    if (request.ulData == sizeof(uint32_t))
        return ValueAnswer(request, static_cast<uint32_t>(size), returned);
    return ValueAnswer(request, size, returned);
}

int COsUsb::SetTimeout(EOSUSBPIPE pipe, int ms)
{
    OS_USB_FORWARD("", 0);
    OS_USB_OPERATION(0);
    return m_posusbimpl->SetTimeout(pipe, ms);
}

int COsUsbImpl::SetTimeout(EOSUSBPIPE pipe, int ms)
{
    OsLogDebug("usb>>> COsUsbImpl::SetTimeout(%d,%d)", pipe, ms);
    if (pipe < OS_USBPIPE_UNDEFINED || pipe >= OS_USBPIPE_LAST) {
        OsLogError("usb>>> bad pipe...%d", pipe);
        return 0;
    }
    if (m_posusbinfo)
        return m_pod->m_alTimeout[pipe].exchange(ms);
    OsLogError("usb>>> COsUsbImpl::SetTimeout: must call init first...");
    return m_pod->m_alTimeout[pipe];
}

EOSSTS COsUsb::RegisterCallback(EOSUSBPIPE pipe, EOSUSBCALLBACK kind, EOSSTS (*function)(void*), void* argument)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    return m_posusbimpl->RegisterCallback(pipe, kind, function, argument);
}

EOSSTS COsUsbImpl::RegisterCallback(EOSUSBPIPE pipe, EOSUSBCALLBACK kind, EOSSTS (*function)(void*), void* argument)
{
    if (kind < OS_USBCALLBACK_INTERRUPT || kind > kValueLastCallback) {
        OsLogError("usb>>> unrecognized a_eosusbcallback...%d", kind);
        return OS_STS_FAIL;
    }
    if (!ValueIsPerPipe(kind)) {
        m_callbacks.Set(OS_USBPIPE_LAST, kind, {function, argument});
        if (kind == OS_USBCALLBACK_CONNECTIONCHANGED && m_blUseNewPnpList && m_posmonitor)
            m_posmonitor->MonitorNewPnpListSetCallback(function, argument, m_posusb);
        return OS_STS_SUCCESS;
    }
    const bool all = pipe <= OS_USBPIPE_UNDEFINED || pipe >= OS_USBPIPE_LAST;
    for (int each = OS_USBPIPE_BULKIN; each < OS_USBPIPE_LAST; ++each)
        if (all || each == pipe)
            m_callbacks.Set(static_cast<EOSUSBPIPE>(each), kind, {function, argument});
    return OS_STS_SUCCESS;
}

// Pipes aren't paused on this platform.
EOSSTS COsUsb::RemoteControl(int, int, char*, EOSUSBPIPE, EOSUSBREMOTECONTROL, unsigned long, unsigned char*)
{
    OS_USB_FORWARD("", OS_STS_FAIL);
    return OS_STS_SUCCESS;
}
