#define OS_UNIT "os_cosusb"

// The trace of transfers.

#include <algorithm>
#include <cstring>

#include "os/core/os_pin.h"
#include "os/usb/os_cosusbimpl.h"

namespace {

constexpr size_t kTraceLine = 4096;
constexpr size_t kTraceShortLine = 128;
constexpr int kTraceShortLevel = 0x800;  // the debug level that asks for short lines
constexpr size_t kTraceLargeData = 12297;
constexpr size_t kTraceMargin = 64;
constexpr size_t kTraceTagRoom = 11;
constexpr size_t kTraceByteWidth = 3;
constexpr unsigned char kTraceControlIn = 0x80;

size_t TraceLimit(size_t datasize)
{
    const size_t display = std::max(g_poslog->DisplayLength(), 0);
    if (g_poslog->GetDebugLevel() == kTraceShortLevel)
        return std::min(kTraceShortLine, display);
    if (datasize <= kTraceLargeData)
        return std::min(kTraceLine, display);
    return std::min(kTraceByteWidth * (datasize + kTraceMargin) + kTraceMargin, display);
}

// Adds a tag and its bytes to the line, and writes what it holds then.
void TraceBytes(std::string& line, const char* tag, const unsigned char* bytes, size_t count, size_t limit)
{
    constexpr char kDigits[] = "0123456789abcdef";
    const std::string shown = OsWithoutPin({reinterpret_cast<const char*>(bytes), std::min(count, limit)});
    line += tag;
    for (size_t i = 0; i < shown.size() && kTraceTagRoom + kTraceByteWidth * i < limit; ++i)
        line += {' ', kDigits[(shown[i] >> 4) & 0xF], kDigits[shown[i] & 0xF]};
    OsLogProgress("%s", line.c_str());
}

bool TraceShowsTimeout(EOSUSBIOCTL operation)
{
    constexpr EOSUSBIOCTL kTimed[] = {OS_USBIOCTL_BULKIN, OS_USBIOCTL_BULKOUT, OS_USBIOCTL_IMAGEFRONT, OS_USBIOCTL_IMAGEREAR,
                                      OS_USBIOCTL_LOCKIN, OS_USBIOCTL_LOCKOUT, OS_USBIOCTL_MGRIN,      OS_USBIOCTL_MGROUT};
    return std::ranges::count(kTimed, operation) > 0;
}

}  // namespace

void COsUsbImpl::Log(EOSUSBSTYLE style, EOSUSBIOCTL operation, const unsigned char* command, unsigned long commandsize,
                     const unsigned char* data, unsigned long datasize, unsigned timeout)
try {
    if (!OsLogIsDebug() || (!commandsize && !datasize))
        return;
    const OsUsbIoctlRow& row = OsUsbLookupIoctl(operation);
    const size_t limit = TraceLimit(datasize);
    const bool hascommand = command && commandsize;
    std::string line;
    if (style != OS_USBSTYLE_DATA) {
        OsLogDebug("%s", "");
        OsLogProgress("USBARG: ioctl:%s cmd:%p/%d data:%p/%d timeout:%d/%d", row.szName, command,
                      static_cast<int>(commandsize), data, static_cast<int>(datasize),
                      TraceShowsTimeout(operation) ? m_pod->m_alTimeout[row.eosusbpipe].load() : -1, timeout);
        if (hascommand)
            TraceBytes(line, row.szCommandTag, command, commandsize, limit);
    }
    if (style == OS_USBSTYLE_COMMAND || !data || !datasize)
        return;

    const char* tag = row.szDataTag;
    bool written = strcmp(tag, "USBPUT:") == 0;
    if (operation == OS_USBIOCTL_CONTROL) {
        if (!hascommand) {
            OsLogError("usb>>> posusbcontrol is null...");
            return;
        }
        written = !(*command & kTraceControlIn);
        tag = written ? tag : "USBCIN:";
    }
    // What was written has been shown before the transfer.
    if (!written || style == OS_USBSTYLE_BOTH)
        TraceBytes(line, tag, data, datasize, limit);
} catch (const std::exception&) {
    OsLogError("usb>>> exception thrown during logging...");
}
