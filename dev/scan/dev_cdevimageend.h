#pragma once
// Who still has to be told that an image is done with. Its producer keeps an image until its image end, and gets exactly
// one. An image is ended by the thread that recorded it, because the producers of a scan are driven from that thread.

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

class CDevImpl;
class COsSync;

class CDevImageEnd {
public:
    explicit CDevImageEnd(CDevImpl* devimpl);
    ~CDevImageEnd();
    CDevImageEnd(const CDevImageEnd&) = delete;
    CDevImageEnd& operator=(const CDevImageEnd&) = delete;

    // All texts are a report or the image's file name.

    // Images on their way to the front end, and those that a worker replaced by its own.
    void AddPendingPushed(const char* text);
    void AddPendingScratchpad(const char* text);
    // The front end is done with the image.
    void ClearPendingFlagPushed(const char* text);
    // The images that were replaced are done with: those of the scanner's module, those of image processing.
    void ClearPendingFlagScratchpad(bool device, bool ziriv);

    // Sends the image ends that are due. ownthreadonly: of replaced images, too, only those of the calling thread.
    void SendAll(bool ownthreadonly);
    // The calling thread ends: sends what is due of its images and leaves the others to whoever sends next.
    void LeaveThread();

    int GetCountPushed();
    int GetCountPending();  // of the pushed ones, those that the front end isn't done with
    void ClearLists();      // sends nothing
    // Set whenever the front end is done with an image, one for each worker. Null keeps the former one; clear forgets
    // those that are given, or both without any.
    void RegisterEventsPushed(COsSync* first, COsSync* second, bool clear);
    static void GetImagefilename(const char* text, char* filename, size_t size);

private:
    struct Entry {
        std::string filename;
        uint64_t thread;  // of the kernel; 0 when that thread has ended
        bool pending;
    };
    struct List {
        const char* name;
        std::vector<Entry> entries;
    };
    enum class Owner { kCaller, kAnybody };

    void Add(List& list, const char* text);
    bool SendDue(List& list, Owner owner);

    CDevImpl* m_devimpl;
    std::mutex m_lock;  // never held while a producer is called
    COsSync* m_first = nullptr;
    COsSync* m_second = nullptr;
    List m_scratchpad{"scratchpad", {}};
    List m_pushed{"pushed", {}};
};
