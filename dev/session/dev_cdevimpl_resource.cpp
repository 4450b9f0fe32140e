#define OS_UNIT "dev_cdevimpl"
// The scanner's locks: one around each command, and a lasting one under which those of the commands do nothing.

#include "dev/dev_cdevimpl.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/core/os_habits.h"

EDEVSTS CDevImpl::ResourceLock(bool flatbedonly)
{
    OsLogDebug("ResourceLock...");
    if (m_pod->devdevice)
        return m_pod->devdevice->ResourceLock(flatbedonly);
    OsLogError("ResourceLock: m_pdevdevice is null, we're allowing the lock, but check this out!!!");
    return DEV_STS_SUCCESS;
}

void CDevImpl::ResourceUnlock(bool flatbedonly)
{
    OsLogDebug("ResourceUnlock...");
    if (m_pod->devdevice)
        m_pod->devdevice->ResourceUnlock(flatbedonly);
}

void CDevImpl::ResourceRemainLocked(bool remain)
{
    if (m_pod->devdevice)
        m_pod->devdevice->SetAllowResourceLock(!remain);
}

EDEVSTS CDevImpl::ResourceBegin(bool keeplocked)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    if (const EDEVSTS status = m_pod->devdevice->ResourceBegin(keeplocked)) {
        OsLogError("ResourceBegin(devman) failed...%d", status);
        return status;
    }
    const ZirivSlots slots = GetZirivSlots();
    if (const EDEVSTS status = slots.flatbed ? slots.flatbed->ResourceBegin() : DEV_STS_SUCCESS) {
        OsLogError("ResourceBegin(ziriv,flatbed) failed...%d", status);
        m_pod->devdevice->ResourceEnd();
        return status;
    }
    if (const EDEVSTS status = slots.adf ? slots.adf->ResourceBegin() : DEV_STS_SUCCESS) {
        OsLogError("ResourceBegin(ziriv,adf) failed...%d", status);
        if (slots.flatbed)
            slots.flatbed->ResourceEnd();
        m_pod->devdevice->ResourceEnd();
        return status;
    }
    ResourceRemainLocked(true);
    return DEV_STS_SUCCESS;
}

void CDevImpl::ResourceEnd()
{
    ResourceRemainLocked(false);
    if (m_pod->devdevice)
        m_pod->devdevice->ResourceEnd();
    for (CDevZiriv* const active : m_pod->zirivactive)
        if (active)
            active->ResetSkipImageProcessingZiriv();
    const ZirivSlots slots = GetZirivSlots();
    for (CDevZiriv* const host : {slots.flatbed, slots.adf}) {
        if (!host)
            continue;
        host->ScanEnd(false);
        host->ResourceEnd();
    }
}
