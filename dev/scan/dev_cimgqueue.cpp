// Holds scan results in a ring of slots whose text buffers lie in one block taken by the
// constructor. Push offers an entry to the driver assistant first and, when it isn't taken, has
// Append copy it behind the newest one; Pop copies out the oldest, empties its slot and moves the
// ring's start. The slots, m_first and m_count are used under m_lock, and the private helpers
// expect their caller to hold it. WaitForEntry sleeps on m_arrived, which Append signals.
#define OS_UNIT "dev_cimgqueue"

#include "dev/scan/dev_cimgqueue.h"

#include <chrono>
#include <cstring>

#include "drv/drv_cdrvassistant.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxml.h"

namespace {

// Null stays null, so the copy still tells a missing text from an empty one. The size includes the
// closing zero: "abc" takes 4 bytes.
OsPtr<char> ImgQueueCopy(const char* text)
{
    const size_t size = text ? strlen(text) + 1 : 0;
    OsPtr<char> copy(text ? OsAlloc(size) : nullptr);
    if (copy)
        memcpy(copy.get(), text, size);
    return copy;
}

// The text is a valid string in any case: without the tag it is empty, so callers can search or
// print it unchecked.
void ImgQueueClip(const char* report, const char* start, const char* end, char* text, size_t size)
{
    if (!COsXml::GetContent(report, start, end, text, size, true))
        text[0] = 0;
}

}  // namespace

CImgQueue::CImgQueue(int count, CDrvAssistant* assistant)
    : m_textsize(COsMem::ReportimageSize()), m_texts(OsAlloc(2 * static_cast<size_t>(count) * m_textsize)),
      m_assistant(assistant)
{
    // Without the texts m_slots stays empty. Append then sees 0 of 0 slots used and answers
    // DEV_STS_LOWMEMORY, and Pop finds nothing.
    if (!m_texts) {
        OsLogSerious("OsMemAlloc failed...");
        return;
    }
    m_slots.resize(static_cast<size_t>(count));
    char* text = m_texts.get();
    // Each slot gets two neighbouring pieces of m_textsize bytes, so slot 1 has its report at 2 *
    // m_textsize and its extra text at 3 * m_textsize.
    for (Slot& slot : m_slots) {
        slot.report = text;
        slot.extra = text + m_textsize;
        text += 2 * m_textsize;
    }
}

CImgQueue::~CImgQueue()
{
    OsDelete(m_lastaction);
}

EDEVSTS CImgQueue::Push(EDEVSTS status, const char* report, const char* extra, int imagecount, int pagecount,
                        int pageimagecount, int pagesidecount, bool dump)
{
    // Lowers the count again on each way out of Push, also when the assistant has taken the entry.
    struct Depth {
        explicit Depth(int& pushes) : m_pushes(pushes)
        {
            if (m_pushes++ > 0)
                OsLogDebug("imgqueue: thread push reference count incremented %d", m_pushes - 1);
        }
        ~Depth()
        {
            if (--m_pushes > 0)
                OsLogDebug("imgqueue: thread push reference count decremented %d", m_pushes - 1);
        }
        int& m_pushes;
    };

    // Taken before the depth is counted and so released after it is lowered, which keeps m_pushes
    // under the lock.
    const std::lock_guard lock(m_lock);
    const Depth depth(m_pushes);

    // The assistant's own entries aren't offered to it again.
    if (m_assistant && status != DEV_STS_USERINPUT && m_pushes == 1 && OfferToAssistant(status, report, extra))
        return DEV_STS_SUCCESS;

    const EDEVSTS result = Append(status, report, extra, imagecount, pagecount, pageimagecount, pagesidecount);
    if (result == DEV_STS_SUCCESS && dump)
        DumpInternal(IMGQ_DUMP_ALL);
    return result;
}

bool CImgQueue::OfferToAssistant(EDEVSTS status, const char* report, const char* extra)
{
    OsLogDebug("imgqueue: check driver assistant");
    // A push that the assistant makes while it answers sees m_pushes at 2 and doesn't come here.
    // The record it is looking at therefore outlives the nested push.
    OsDelete(m_lastaction);
    m_lastaction = OsNew<CDrvAssistantAction>();
    if (m_lastaction) {
        m_lastaction->status = status;
        m_lastaction->report = ImgQueueCopy(report);
        m_lastaction->extra = ImgQueueCopy(extra);
    }
    const bool taken = m_assistant->Action(DRV_ASSISTANTACTION_USERACTION, m_lastaction) == kDrvAssistantTaken;
    OsLogDebug(taken ? "imgqueue: was processed driver assistant" : "imgqueue: not for driver assistant");
    return taken;
}

EDEVSTS CImgQueue::Append(EDEVSTS status, const char* report, const char* extra, int imagecount, int pagecount,
                          int pageimagecount, int pagesidecount)
{
    if (m_count == static_cast<int>(m_slots.size())) {
        OsLogSerious("imgqueue: is full...");
        DumpInternal(IMGQ_DUMP_ALL);
        return DEV_STS_LOWMEMORY;
    }
    // What the user is asked comes with its text alone.
    const bool userinput = status == DEV_STS_USERINPUT;
    if (!report || userinput)
        extra = nullptr;
    // A length equal to m_textsize is refused too, as the closing zero needs the last byte. Both
    // texts are checked before m_count goes up, so a refused entry leaves the ring as it was, and
    // the copies below can't overrun.
    if ((report && strlen(report) >= m_textsize) || (extra && strlen(extra) >= m_textsize)) {
        OsLogSerious("reportimage is too big...");
        return DEV_STS_LOWMEMORY;
    }

    // The first unused slot. With 8 slots, m_first 6 and 3 entries it is (6 + 3) % 8 = 1.
    Slot& slot = At(m_count++);
    slot.status = status;
    if (report)
        strcpy(slot.report, report);
    if (extra)
        strcpy(slot.extra, extra);
    if (report && !userinput) {
        slot.imagecount = imagecount;
        slot.pagecount = pagecount;
        slot.pageimagecount = pageimagecount;
        slot.pagesidecount = pagesidecount;
    }
    m_arrived.notify_all();
    return DEV_STS_SUCCESS;
}

void CImgQueue::WaitForEntry(int ms)
{
    // The condition covers an entry that is already there as well as a false wakeup. A timeout
    // isn't reported, so the caller has to find out with Pop. The wait gives up one level of the
    // recursive lock only: a thread that holds it already would keep the pushing threads out.
    std::unique_lock lock(m_lock);
    m_arrived.wait_for(lock, std::chrono::milliseconds(ms), [this] { return m_count > 0; });
}

EDEVSTS CImgQueue::Pop(char* report, int reportsize, int* imagecount, int* pagecount, int* pageimagecount,
                       int* pagesidecount, char* extra, int extrasize, bool dump)
{
    const std::lock_guard lock(m_lock);
    if (m_count == 0) {
        OsLogDebug("imgqueue: (empty)");
        return DEV_STS_NOIMAGEAVAILABLE;
    }
    if (dump)
        DumpInternal(IMGQ_DUMP_ALL);

    Slot& slot = At(0);
    const EDEVSTS status = slot.status;
    // The entry is removed whatever outputs are given; a text that the caller passes no buffer for
    // is lost.
    if (report)
        COsString::SStrCpy(report, static_cast<size_t>(reportsize), slot.report);
    else
        OsLogDebug("edevsts...%d", status);
    if (extra)
        COsString::SStrCpy(extra, static_cast<size_t>(extrasize), slot.extra);
    if (imagecount)
        *imagecount = slot.imagecount;
    if (pagecount)
        *pagecount = slot.pagecount;
    if (pageimagecount)
        *pageimagecount = slot.pageimagecount;
    if (pagesidecount)
        *pagesidecount = slot.pagesidecount;

    Free(slot);
    // The start wraps around: with 96 slots, 95 is followed by 0.
    m_first = (m_first + 1) % static_cast<int>(m_slots.size());
    --m_count;
    return status;
}

void CImgQueue::Free(Slot& slot)
{
    // Everything but the two buffer pointers goes back to zero. Append relies on it: it leaves the
    // counts and texts that an entry lacks untouched, and they would show the former entry's
    // values.
    slot = Slot{.report = slot.report, .extra = slot.extra};
    slot.report[0] = 0;
    slot.extra[0] = 0;
}

bool CImgQueue::IsFull(unsigned limit)
{
    const std::lock_guard lock(m_lock);
    unsigned waiting = 0;
    // Stops at the limit, as more needn't be known. An image, an end of sheet and another image
    // make 2: full for a limit of 2, not for 3. A limit of 0 is always reached.
    for (int i = 0; i < m_count && waiting < limit; ++i)
        waiting += At(i).status != DEV_STS_ENDOFSHEET;
    return waiting >= limit;
}

bool CImgQueue::HasRoom(int entries)
{
    const std::lock_guard lock(m_lock);
    // Holds only for the moment: another thread may fill the room before the caller pushes.
    return static_cast<int>(m_slots.size()) - m_count >= entries;
}

int CImgQueue::CheckEndOfSheetStatus(bool skipadf, bool flatbed)
{
    constexpr int kNo = 0;
    constexpr int kYes = 1;
    constexpr int kUnknown = -1;

    const std::lock_guard lock(m_lock);
    if (m_count == 0)
        return kNo;
    const char* const report = At(0).report;
    char text[64];
    ImgQueueClip(report, "<cameratype>", "</cameratype>", text, sizeof text);
    // A report without a camera type counts as one from the feeder.
    if (strstr(text, "flatbed") ? !flatbed : skipadf)
        return kNo;
    // Without the tag, or when the report itself says true, there is nothing to correct.
    if (!COsXml::GetContent(report, "<endofsheet>", "</endofsheet>", text, sizeof text, false) || !strcmp(text, "true"))
        return kNo;

    // The first later entry that tells decides. An image with the tag means that the sheet goes
    // on, an end of sheet, job or output that it was over; others are passed over. The image is
    // looked for first, as its status is not what counts.
    for (int i = 1; i < m_count; ++i) {
        const Slot& next = At(i);
        if (strstr(next.report, "<endofsheet>"))
            return kNo;
        if (next.status == DEV_STS_ENDOFSHEET || next.status == DEV_STS_ENDOFJOB || next.status == DEV_STS_ENDOFOUTPUT)
            return kYes;
    }
    return kUnknown;
}

void CImgQueue::ResetAll()
{
    const std::lock_guard lock(m_lock);
    // At() counts from m_first, so that is reset only when all entries are cleared.
    for (; m_count > 0; --m_count)
        Free(At(m_count - 1));
    m_first = 0;
}

void CImgQueue::DumpInternal(EIMGQDUMP which)
{
    if (!OsLogIsDebug())
        return;
    if (m_count == 0) {
        OsLogDebug("imgqueue: (empty)");
        return;
    }
    // With 3 entries, IMGQ_DUMP_LAST lists index 2, IMGQ_DUMP_FIRST index 0, and IMGQ_DUMP_ALL 0
    // to 2.
    const int first = which == IMGQ_DUMP_LAST ? m_count - 1 : 0;
    const int last = which == IMGQ_DUMP_FIRST ? 0 : m_count - 1;
    for (int i = first; i <= last; ++i) {
        const Slot& slot = At(i);
        const bool islast = i == m_count - 1;
        char windowid[64];
        char imageid[64];
        char filename[512];
        ImgQueueClip(slot.report, "<windowid>", "</windowid>", windowid, sizeof windowid);
        ImgQueueClip(slot.report, "<imageid>", "</imageid>", imageid, sizeof imageid);
        ImgQueueClip(slot.report, "<imagefilename>", "</imagefilename>", filename, sizeof filename);
        OsLogDebug(
            "imgqueue: sts=%3d ic=%6d pc=%6d pic=%2d pdc=%6d iu=%d t=%p n=%p sz=%d\n"
            "\t\ti=%2d l=%d wi=%s ii=%s\n\t\tif=%s",
            slot.status, slot.imagecount, slot.pagecount, slot.pageimagecount, slot.pagesidecount, 1,
            static_cast<void*>(this), islast ? nullptr : static_cast<void*>(&At(i + 1)), static_cast<int>(m_textsize), i,
            islast, windowid, imageid, filename);
    }
}
