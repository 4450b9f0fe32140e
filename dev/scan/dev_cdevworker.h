#pragma once
// The two threads that take a scan's images through image processing: the first feeds the image-processing library, the
// second the drvlet program that some models have behind it. The scan thread makes both. The device object owns them, so
// that they end with the scan also when its thread had to be given up.

#include <deque>
#include <mutex>

#include "dev/dev_types.h"
#include "os/core/threads/os_cossync.h"
#include "os/core/threads/os_costhread.h"

class CDevDevice;
class CDevImageEnd;
class CDevImpl;
class CDevZiriv;
class CImgQueue;

// One image report, and the status that came with it.
struct ProcessImageData {
    EDEVSTS status;
    char* report;
};

// What both have in common: a list of reports, and the thread that works it off. The thread ends at the first report that
// fails, and tells the front end. Reports that come later are only ended with their producers.
class CDevWorker {
public:
    virtual ~CDevWorker();
    CDevWorker(const CDevWorker&) = delete;
    CDevWorker& operator=(const CDevWorker&) = delete;

    void Start();
    void AddWork(EDEVSTS status, const char* report);
    // Returns also when the thread has ended. Sends the image ends that are due, too.
    void WaitTillWorkIsEmpty();
    CDevImpl* GetDrvImpl() { return m_devimpl; }

protected:
    CDevWorker(const char* name, EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
               CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv);
    void Stop();  // first of all in the destructor of each class

    // On the worker's thread
    virtual void Begin() {}
    virtual EDEVSTS Process(ProcessImageData* item) = 0;
    virtual void RegisterEvent(COsSync* event, bool forget) = 0;

    const EDBID_FIRMWARE m_firmware;
    CDevImpl* const m_devimpl;
    COsThread* const m_scanthread;  // while its command is to run, work goes on
    CDevDevice* const m_devdevice;
    CImgQueue* const m_imgqueue;
    CDevImageEnd* const m_devimageend;
    CDevZiriv* const m_devziriv;

private:
    static void* ThreadLaunchpad(void* thread);
    void Run();
    bool WaitForWork(ProcessImageData& item);
    void RemoveWork(bool all);
    void Fail(EDEVSTS status);

    const char* const m_name;
    COsThread m_thread;
    COsSync m_workevent;  // set when work arrives, and when the front end is done with an image
    COsSync m_emptyevent;

    std::mutex m_worklock;
    std::deque<ProcessImageData> m_work;  // the first one is being worked on
    bool m_ended = false;                 // nobody takes work any more
};

class CDevSecondary : public CDevWorker {
public:
    CDevSecondary(EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
                  CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv);
    ~CDevSecondary() override { Stop(); }

    bool IsSkipImageProcessingZiriv();

private:
    EDEVSTS Process(ProcessImageData* item) override;
    void RegisterEvent(COsSync* event, bool forget) override;
};

class CDevPrimary : public CDevWorker {
public:
    CDevPrimary(EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
                CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv, CDevSecondary* secondary);
    ~CDevPrimary() override { Stop(); }

private:
    void Begin() override;
    EDEVSTS Process(ProcessImageData* item) override;
    void RegisterEvent(COsSync* event, bool forget) override;

    CDevSecondary* const m_secondary;
    bool m_chained = false;  // its images go on to the other worker
};
