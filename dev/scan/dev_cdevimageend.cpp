#define OS_UNIT "dev_cdevimpl_scan"

#include "dev/scan/dev_cdevimageend.h"

#include <algorithm>
#include <cstring>

#include "dev/dev_cdevimpl.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

// How many image ends one call sends from each list, so that a scan isn't held up for long.
static constexpr size_t kImageEndBatch = 127;

CDevImageEnd::CDevImageEnd(CDevImpl* devimpl) : m_devimpl(devimpl) {}

CDevImageEnd::~CDevImageEnd()
{
    ClearLists();
}

void CDevImageEnd::GetImagefilename(const char* text, char* filename, size_t size)
{
    if (strstr(text, "</"))
        COsXml::GetContent(text, "<imagefilename>", "</imagefilename>", filename, size, true);
    else if (!COsString::SStrCpy(filename, size, text))
        filename[0] = 0;
    if (!filename[0])
        OsLogSerious("imagefilename is empty...");
}

void CDevImageEnd::Add(List& list, const char* text)
{
    if (!text || !text[0]) {
        OsLogSerious("null or empty argument...");
        return;
    }
    char filename[512];
    GetImagefilename(text, filename, sizeof filename);
    OsLogDebug("st: imageend.addpending%s <%s>", list.name, filename);
    if (!filename[0])
        return;

    const std::lock_guard lock(m_lock);
    if (std::ranges::find(list.entries, filename, &Entry::filename) == list.entries.end())
        list.entries.push_back({filename, COsThread::GetThreadId(), true});
    else if (&list == &m_pushed)
        OsLogError("st: duplicate imageend for...%s", text);
}

void CDevImageEnd::AddPendingPushed(const char* text)
{
    Add(m_pushed, text);
}

void CDevImageEnd::AddPendingScratchpad(const char* text)
{
    Add(m_scratchpad, text);
    m_devimpl->ScanThreadImageAvailable();
}

void CDevImageEnd::ClearPendingFlagPushed(const char* text)
{
    char filename[512];
    GetImagefilename(text, filename, sizeof filename);
    OsLogDebug("st: imageend.clearpendingflagpushed <%s>", filename);
    {
        const std::lock_guard lock(m_lock);
        const auto entry = std::ranges::find(m_pushed.entries, filename, &Entry::filename);
        if (entry != m_pushed.entries.end())
            entry->pending = false;
        // Under the lock, because the workers forget their events before they delete them.
        for (COsSync* event : {m_first, m_second})
            if (event)
                event->SimpleEventSet();
    }
    m_devimpl->ScanThreadImageAvailable();
}

void CDevImageEnd::ClearPendingFlagScratchpad(bool device, bool ziriv)
{
    OsLogDebug("st: imageend.clearpendingflagscratchpad(%d,%d)", device, ziriv);
    const std::lock_guard lock(m_lock);
    for (Entry& entry : m_scratchpad.entries) {
        const int producer = CDevImpl::GetCacheFromFilename(entry.filename.c_str());
        if (producer != DEV_PRODUCER_DEVICE && producer != DEV_PRODUCER_ZIRIV)
            OsLogSerious("bad cache...<%s>", entry.filename.c_str());
        else if (producer == DEV_PRODUCER_DEVICE ? device : ziriv)
            entry.pending = false;
    }
}

// Whether there may be more. The producers are called without the lock: they take their time.
bool CDevImageEnd::SendDue(List& list, Owner owner)
{
    const uint64_t caller = COsThread::GetThreadId();
    std::vector<std::string> due;
    {
        const std::lock_guard lock(m_lock);
        for (auto entry = list.entries.begin(); entry != list.entries.end() && due.size() < kImageEndBatch;) {
            const bool mine = owner == Owner::kAnybody || entry->thread == caller || entry->thread == 0;
            if (entry->pending || !mine) {
                ++entry;
                continue;
            }
            due.push_back(std::move(entry->filename));
            entry = list.entries.erase(entry);
        }
    }
    for (size_t i = 0; i < due.size(); ++i) {
        OsLogDebug("st: imageend.callall-%s(%zu) %d - <%s>", list.name, i, owner == Owner::kCaller, due[i].c_str());
        m_devimpl->ImageEnd(due[i].c_str(), true);
    }
    return due.size() == kImageEndBatch;
}

void CDevImageEnd::SendAll(bool ownthreadonly)
{
    SendDue(m_scratchpad, ownthreadonly ? Owner::kCaller : Owner::kAnybody);
    SendDue(m_pushed, Owner::kCaller);
    m_devimpl->ScanThreadSetEvent(false);
}

void CDevImageEnd::LeaveThread()
{
    const uint64_t caller = COsThread::GetThreadId();
    {
        const std::lock_guard lock(m_lock);
        for (List* list : {&m_scratchpad, &m_pushed})
            for (Entry& entry : list->entries)
                if (entry.thread == caller)
                    entry.thread = 0;
    }
    // What the front end has finished before this moment is due now; for the rest it calls SendAll itself.
    for (List* list : {&m_scratchpad, &m_pushed})
        while (SendDue(*list, Owner::kCaller)) {
        }
}

int CDevImageEnd::GetCountPushed()
{
    const std::lock_guard lock(m_lock);
    return static_cast<int>(m_pushed.entries.size());
}

int CDevImageEnd::GetCountPending()
{
    const std::lock_guard lock(m_lock);
    return static_cast<int>(std::ranges::count(m_pushed.entries, true, &Entry::pending));
}

void CDevImageEnd::ClearLists()
{
    OsLogDebug("st: imageend.clearlists");
    const std::lock_guard lock(m_lock);
    m_scratchpad.entries.clear();
    m_pushed.entries.clear();
}

void CDevImageEnd::RegisterEventsPushed(COsSync* first, COsSync* second, bool clear)
{
    const std::lock_guard lock(m_lock);
    const bool both = clear && !first && !second;
    if (both || first)
        m_first = clear ? nullptr : first;
    if (both || second)
        m_second = clear ? nullptr : second;
}
