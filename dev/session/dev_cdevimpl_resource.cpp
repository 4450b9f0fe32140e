#define OS_UNIT "dev_cdevimpl"
// The scanner's locks: one around each command, and a lasting one under which those of the commands do nothing.

#include <mutex>
#include <utility>

#include "dev/dev_cdevimpl.h"
#include "dev/dev_leaving.h"
#include "dev/module/dev_cdevdevice.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/core/os_habits.h"

EDEVSTS CDevImpl::ResourceLock(bool flatbedonly)
{
    OsLogDebug("ResourceLock...");
    if (!m_pod->devdevice) {
        OsLogError("ResourceLock: m_pdevdevice is null, we're allowing the lock, but check this out!!!");
        return DEV_STS_SUCCESS;
    }
    const std::lock_guard whole(m_pod->resource.lock);
    const EDEVSTS status = m_pod->devdevice->ResourceLock(flatbedonly);
    m_pod->resource.commands += status == DEV_STS_SUCCESS && !flatbedonly;
    return status;
}

void CDevImpl::ResourceUnlock(bool flatbedonly)
{
    OsLogDebug("ResourceUnlock...");
    if (!m_pod->devdevice)
        return;
    const std::lock_guard whole(m_pod->resource.lock);
    m_pod->resource.commands -= m_pod->resource.commands > 0 && !flatbedonly;
    m_pod->devdevice->ResourceUnlock(flatbedonly);
}

// Answers what held before.
bool CDevImpl::ResourceRemainLocked(bool remain)
{
    return m_pod->devdevice && !m_pod->devdevice->SetAllowResourceLock(!remain);
}

// The thread that a command has started goes on with the command's lock.
void CDevImpl::ResourceKeep()
{
    DevResource& resource = m_pod->resource;
    const std::lock_guard whole(resource.lock);
    resource.kept = resource.commands > 0 && !ResourceRemainLocked(true);
}

// A command that runs just now frees the scanner when it ends.
void CDevImpl::ResourceKeepNoLonger()
{
    DevResource& resource = m_pod->resource;
    const std::lock_guard whole(resource.lock);
    if (!std::exchange(resource.kept, false))
        return;
    ResourceRemainLocked(false);
    if (resource.commands == 0)
        m_pod->devdevice->ResourceUnlock(false);
}

EDEVSTS CDevImpl::ResourceBegin(bool keeplocked)
{
    OS_FORWARD(m_pod->devdevice, DEV_STS_FAIL);
    if (const EDEVSTS status = m_pod->devdevice->ResourceBegin(keeplocked)) {
        OsLogError("ResourceBegin(devman) failed...%d", status);
        return status;
    }
    const DevSettingUp settingup;
    if (const EDEVSTS status = ZirivRestart()) {
        m_pod->devdevice->ResourceEnd();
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
    constexpr int kLookMs = 50;
    while (IsCalibrating())  // it has the scanner until its run has ended
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    const DevLeaving leaving;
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
