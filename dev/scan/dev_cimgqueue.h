#pragma once
// The queue through which the scan hands its results to the front end: a status each, as a rule with the report of one
// image. Before an entry is queued, the driver assistant may take it. Every thread may call; texts are copied both ways.

#include <condition_variable>
#include <mutex>
#include <vector>

#include "dev/dev_types.h"
#include "os/core/os_habits.h"

class CDrvAssistant;

inline constexpr int kDevImageQueueSlots = 96;
inline constexpr int kDevUserInputQueueSlots = 8;

enum EDRVASSISTANTACTION : int32_t { DRV_ASSISTANTACTION_USERACTION = 4 };

// What the driver assistant is offered. It may keep the record until the next offer.
class CDrvAssistantAction {
public:
    EDRVASSISTANTACTION action = DRV_ASSISTANTACTION_USERACTION;
    EDEVSTS status = DEV_STS_SUCCESS;
    OsPtr<char> report;  // null when the entry has none
    OsPtr<char> extra;
};

// The assistant's answer when it took an entry.
inline constexpr int kDrvAssistantTaken = 51;

enum EIMGQDUMP : int32_t { IMGQ_DUMP_ALL = 0, IMGQ_DUMP_FIRST = 1, IMGQ_DUMP_LAST = 2 };

class CImgQueue {
public:
    // assistant: null for none.
    CImgQueue(int count, CDrvAssistant* assistant);
    ~CImgQueue();
    CImgQueue(const CImgQueue&) = delete;
    CImgQueue& operator=(const CImgQueue&) = delete;

    // 0 also when the assistant took the entry; DEV_STS_LOWMEMORY when the queue is full or a text too long. The counts
    // are kept only with a report. dump: list the queue in a debug log.
    EDEVSTS Push(EDEVSTS status, const char* report, const char* extra, int imagecount, int pagecount, int pageimagecount,
                 int pagesidecount, bool dump);
    // The oldest entry's status, DEV_STS_NOIMAGEAVAILABLE without one. Outputs may be null.
    EDEVSTS Pop(char* report, int reportsize, int* imagecount, int* pagecount, int* pageimagecount, int* pagesidecount,
                char* extra, int extrasize, bool dump);

    // Whether so many entries wait; ends of sheets don't count.
    bool IsFull(unsigned limit);
    bool HasRoom(int entries);  // of any kind
    // Whether the oldest entry is the last image of its sheet although its report denies it: 1 yes, 0 no, -1 when the
    // entries that tell aren't there yet. Images of the feeder are looked at when the first flag is false, those of the
    // flatbed when the second one is true.
    int CheckEndOfSheetStatus(bool skipadf, bool flatbed);
    // Returns at once when there is an entry.
    void WaitForEntry(int ms);
    void ResetAll();

private:
    struct Slot {
        EDEVSTS status;
        int imagecount;
        int pagecount;
        int pageimagecount;
        int pagesidecount;
        char* report;  // both texts have room for m_textsize bytes
        char* extra;
    };

    Slot& At(int index) { return m_slots[static_cast<size_t>(m_first + index) % m_slots.size()]; }
    EDEVSTS Append(EDEVSTS status, const char* report, const char* extra, int imagecount, int pagecount, int pageimagecount,
                   int pagesidecount);
    bool OfferToAssistant(EDEVSTS status, const char* report, const char* extra);  // true when it has taken it
    void Free(Slot& slot);
    void DumpInternal(EIMGQDUMP which);

    std::recursive_mutex m_lock;  // while it answers, the assistant may push into this queue
    std::condition_variable_any m_arrived;
    int m_pushes = 0;  // that are under way, one within the other
    size_t m_textsize;
    OsPtr<char> m_texts;        // of all slots
    std::vector<Slot> m_slots;  // a ring
    int m_first = 0;
    int m_count = 0;
    CDrvAssistant* m_assistant;
    CDrvAssistantAction* m_lastaction = nullptr;
};
