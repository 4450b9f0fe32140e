#include "os/usb/os_cosusb_tables.h"

#include <strings.h>

#include <cctype>
#include <cstdlib>

#include "os/core/os_guards.h"

namespace {

// The manager pipes' cancels act on the lock pipes: scanner modules rely on it.
constexpr OsUsbIoctlRow s_aosusblookupusbpipe[] = {
    {OS_USBIOCTL_UNDEFINED, "undefined", OS_USBPIPE_UNDEFINED, "USB???:", "USB???:"},
    {OS_USBIOCTL_BULKIN, "bulkin", OS_USBPIPE_BULKIN, "USBBIN:", "USBGET:"},
    {OS_USBIOCTL_BULKOUT, "bulkout", OS_USBPIPE_BULKOUT, "USBBOU:", "USBPUT:"},
    {OS_USBIOCTL_CONTROL, "control", OS_USBPIPE_CONTROL, "USBCTL:", "USBCOU:"},
    {OS_USBIOCTL_IMAGEFRONT, "imagefront", OS_USBPIPE_IMAGEFRONT, "USBIMF:", "USBGET:"},
    {OS_USBIOCTL_IMAGEREAR, "imagerear", OS_USBPIPE_IMAGEREAR, "USBIMR:", "USBGET:"},
    {OS_USBIOCTL_INTERRUPT, "interrupt", OS_USBPIPE_INTERRUPT, "USBINT:", "USBGET:"},
    {OS_USBIOCTL_CANCELIOBULKIN, "canceliobulkin", OS_USBPIPE_BULKIN, "USBCIN:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOBULKOUT, "canceliobulkout", OS_USBPIPE_BULKOUT, "USBCOU:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOCONTROL, "canceliocontrol", OS_USBPIPE_CONTROL, "USBCCT:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOIMAGEFRONT, "cancelioimagefront", OS_USBPIPE_IMAGEFRONT, "USBCIF:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOIMAGEREAR, "cancelioimagerear", OS_USBPIPE_IMAGEREAR, "USBCIR:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOINTERRUPT, "canceliointerrupt", OS_USBPIPE_INTERRUPT, "USBCIT:", "USBPUT:"},
    {OS_USBIOCTL_TIMEOUTBULKIN, "timeoutbulkin", OS_USBPIPE_BULKIN, "USBTCI:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTBULKOUT, "timeoutbulkout", OS_USBPIPE_BULKOUT, "USBTCO:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTCONTROL, "timeoutcontrol", OS_USBPIPE_CONTROL, "USBTCC:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTIMAGEFRONT, "timeoutimagefront", OS_USBPIPE_IMAGEFRONT, "USBTCF:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTIMAGEREAR, "timeoutimagerear", OS_USBPIPE_IMAGEREAR, "USBTCR:", "USB???:"},
    {OS_USBIOCTL_TIMEOUTINTERRUPT, "timeoutinterrupt", OS_USBPIPE_INTERRUPT, "USBTCT:", "USB???:"},
    {OS_USBIOCTL_RESETALL, "resetall", OS_USBPIPE_CONTROL, "USBRST:", "USBRST:"},
    {OS_USBIOCTL_SCSIIN, "scsiin", OS_USBPIPE_CONTROL, "SCSIIN:", "SCSIIN:"},
    {OS_USBIOCTL_SCSIOUT, "scsiout", OS_USBPIPE_CONTROL, "SCSIOU:", "SCSIOU:"},
    {OS_USBIOCTL_RETRYBULKIN, "retrybulkin", OS_USBPIPE_BULKIN, "USBRTI:", "USB???:"},
    {OS_USBIOCTL_RETRYBULKOUT, "retrybulkout", OS_USBPIPE_BULKOUT, "USBRTO:", "USB???:"},
    {OS_USBIOCTL_RETRYCONTROL, "retrycontrol", OS_USBPIPE_CONTROL, "USBRTC:", "USB???:"},
    {OS_USBIOCTL_RETRYIMAGEFRONT, "retryimagefront", OS_USBPIPE_IMAGEFRONT, "USBRTF:", "USB???:"},
    {OS_USBIOCTL_RETRYIMAGEREAR, "retryimagerear", OS_USBPIPE_IMAGEREAR, "USBRTR:", "USB???:"},
    {OS_USBIOCTL_RETRYINTERRUPT, "retryinterrupt", OS_USBPIPE_INTERRUPT, "USBRTT:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEBULKIN, "getchunksizebulkin", OS_USBPIPE_BULKIN, "USBCZI:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEBULKOUT, "getchunksizebulkout", OS_USBPIPE_BULKOUT, "USBCZO:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZECONTROL, "getchunksizecontrol", OS_USBPIPE_CONTROL, "USBCZC:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEIMAGEFRONT, "getchunksizeimagefront", OS_USBPIPE_IMAGEFRONT, "USBCZF:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEIMAGEREAR, "getchunksizeimagerear", OS_USBPIPE_IMAGEREAR, "USBCZR:", "USB???:"},
    {OS_USBIOCTL_GETCHUNKSIZEINTERRUPT, "getchunksizeinterrupt", OS_USBPIPE_INTERRUPT, "USBCZT:", "USB???:"},
    {OS_USBIOCTL_SCANBEGIN, "scanbegin", OS_USBPIPE_CONTROL, "USBSBN:", "USB???:"},
    {EOSUSBIOCTL(35), "???", OS_USBPIPE_CONTROL, "USB???:", "USB???:"},
    {EOSUSBIOCTL(36), "???", OS_USBPIPE_CONTROL, "USB???:", "USB???:"},
    {EOSUSBIOCTL(37), "???", OS_USBPIPE_CONTROL, "USB???:", "USB???:"},
    {EOSUSBIOCTL(38), "???", OS_USBPIPE_CONTROL, "USB???:", "USB???:"},
    {OS_USBIOCTL_DEVICEINFO, "deviceinfo", OS_USBPIPE_CONTROL, "USBNFO:", "USB???:"},
    {OS_USBIOCTL_SETMINIMUMDATAXFER, "setminimumdataxfer", OS_USBPIPE_BULKIN, "USBMDX:", "USBMDX:"},
    {OS_USBIOCTL_BULKINVARIABLE, "bulkinvariable", OS_USBPIPE_BULKIN, "USBXIN:", "USBXET:"},
    {OS_USBIOCTL_IMAGEFRONTVARIABLE, "imagefrontvariable", OS_USBPIPE_IMAGEFRONT, "USBXMF:", "USBXET:"},
    {OS_USBIOCTL_IMAGEREARVARIABLE, "imagerearvariable", OS_USBPIPE_IMAGEREAR, "USBXMR:", "USBXET:"},
    {OS_USBIOCTL_LOCKIN, "lockin", OS_USBPIPE_LOCKIN, "USBLKI:", "USBGET:"},
    {OS_USBIOCTL_LOCKOUT, "lockout", OS_USBPIPE_LOCKOUT, "USBLKO:", "USBPUT:"},
    {OS_USBIOCTL_MGRIN, "mgrin", OS_USBPIPE_MGRIN, "USBMGI:", "USBGET:"},
    {OS_USBIOCTL_MGROUT, "mgrout", OS_USBPIPE_MGROUT, "USBMGO:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOLOCKIN, "canceliolockin", OS_USBPIPE_LOCKIN, "USBCLI:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOLOCKOUT, "canceliolockout", OS_USBPIPE_LOCKOUT, "USBCLO:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOMGRIN, "canceliomgrin", OS_USBPIPE_LOCKIN, "USBCMI:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOMGROUT, "canceliomgrout", OS_USBPIPE_LOCKOUT, "USBCMO:", "USBPUT:"},
    {OS_USBIOCTL_BULKOUTINTERRUPT, "bulkoutinterrupt", OS_USBPIPE_BULKOUTINTERRUPT, "USBBKI:", "USBPUT:"},
    {OS_USBIOCTL_CANCELIOBULKOUTINTERRUPT, "canceliobulkoutinterrupt", OS_USBPIPE_BULKOUTINTERRUPT, "USBCKI:", "USBPUT:"},
    {OS_USBIOCTL_LAST, "???", OS_USBPIPE_LAST, "USB???:", "USB???:"},
};

constexpr bool UsbOperationsAreInOrder()
{
    int next = 0;
    for (const OsUsbIoctlRow& row : s_aosusblookupusbpipe)
        if (row.eosusbioctl != next++)
            return false;
    return next == OS_USBIOCTL_LAST + 1;
}
static_assert(UsbOperationsAreInOrder());

}  // namespace

const OsUsbIoctlRow& OsUsbLookupIoctl(EOSUSBIOCTL operation)
{
    return s_aosusblookupusbpipe[operation >= 0 && operation < OS_USBIOCTL_LAST ? operation : OS_USBIOCTL_LAST];
}

std::optional<int32_t> OsUsbLookupValue(std::span<const OsUsbLookup> table, const char* text)
{
    const OsPlainLocale plain;
    if (isdigit(static_cast<unsigned char>(*text)))
        return atoi(text);
    for (const OsUsbLookup& row : table)
        if (strcasecmp(row.szText, text) == 0)
            return row.lValue;
    return std::nullopt;
}

const char* OsUsbLookupText(std::span<const OsUsbLookup> table, int32_t value)
{
    for (const OsUsbLookup& row : table)
        if (row.lValue == value)
            return row.szText;
    return nullptr;
}
