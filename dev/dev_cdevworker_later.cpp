#define OS_UNIT "dev_cdevimpl_scan"
// Without image processing: no images are handed over, so there is never any work.

#include "dev/dev_cdevimageend.h"
#include "dev/dev_cdevimpl.h"
#include "dev/dev_cdevworker.h"

CDevSecondary::CDevSecondary(EDBID_FIRMWARE, CDevImpl* devimpl, COsThread*, CDevDevice*, CImgQueue*,
                             CDevImageEnd* devimageend, CDevZiriv*)
    : m_devimpl(devimpl), m_devimageend(devimageend)
{
}

CDevSecondary::~CDevSecondary() = default;

void CDevSecondary::Start() {}

void CDevSecondary::AddWork(EDEVSTS, const char*) {}

void CDevSecondary::WaitTillWorkIsEmpty()
{
    m_devimageend->SendAll(true);
}

bool CDevSecondary::IsSkipImageProcessingZiriv()
{
    return false;
}

CDevPrimary::CDevPrimary(EDBID_FIRMWARE, CDevImpl* devimpl, COsThread*, CDevDevice*, CImgQueue*,
                         CDevImageEnd* devimageend, CDevZiriv*, CDevSecondary*)
    : m_devimpl(devimpl), m_devimageend(devimageend)
{
}

CDevPrimary::~CDevPrimary() = default;

void CDevPrimary::Start() {}

void CDevPrimary::AddWork(EDEVSTS, const char*) {}

void CDevPrimary::WaitTillWorkIsEmpty()
{
    m_devimageend->SendAll(true);
}

EDEVSTS CDevImpl::ProcessImageInit()
{
    return DEV_STS_SUCCESS;
}

EDEVSTS CDevImpl::ProcessImagePrimary(COsThread*, ProcessImageData*, bool)
{
    return DEV_STS_SUCCESS;
}

EDEVSTS CDevImpl::ProcessImageSecondary(COsThread*, ProcessImageData*)
{
    return DEV_STS_SUCCESS;
}

void CDevImpl::ProcessImageCleanup() {}
