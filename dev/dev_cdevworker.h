#pragma once
// The two threads that take a scan's images through image processing: the first feeds the image-processing library, the
// second the drvlet program that some models have behind it. The scan thread makes and deletes both.

#include "dev/dev_types.h"

class CDevDevice;
class CDevImageEnd;
class CDevImpl;
class CDevZiriv;
class CImgQueue;
class COsThread;

// One image report of the scanner's module, and the status that came with it.
struct ProcessImageData {
    EDEVSTS status;
    char* report;
};

class CDevSecondary {
public:
    CDevSecondary(EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
                  CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv);
    ~CDevSecondary();
    CDevSecondary(const CDevSecondary&) = delete;
    CDevSecondary& operator=(const CDevSecondary&) = delete;

    void Start();
    void AddWork(EDEVSTS status, const char* report);
    void WaitTillWorkIsEmpty();  // sends the image ends that are due, too
    CDevImpl* GetDrvImpl() { return m_devimpl; }
    bool IsSkipImageProcessingZiriv();

private:
    CDevImpl* m_devimpl;
    CDevImageEnd* m_devimageend;
};

class CDevPrimary {
public:
    CDevPrimary(EDBID_FIRMWARE firmware, CDevImpl* devimpl, COsThread* scanthread, CDevDevice* devdevice,
                CImgQueue* imgqueue, CDevImageEnd* devimageend, CDevZiriv* devziriv, CDevSecondary* secondary);
    ~CDevPrimary();
    CDevPrimary(const CDevPrimary&) = delete;
    CDevPrimary& operator=(const CDevPrimary&) = delete;

    void Start();
    void AddWork(EDEVSTS status, const char* report);
    void WaitTillWorkIsEmpty();
    CDevImpl* GetDrvImpl() { return m_devimpl; }

private:
    CDevImpl* m_devimpl;
    CDevImageEnd* m_devimageend;
};
