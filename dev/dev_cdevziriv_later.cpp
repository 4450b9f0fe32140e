#define OS_UNIT "dev_cdevziriv"
// Image processing isn't here yet: no library and no drvlet is ever found, so nobody uses a host.

#include "dev/dev_cdevziriv.h"
#include "os/xml/os_cosxmltask.h"

CDevZiriv::CDevZiriv(EDEVZIRIV, EDBID_FIRMWARE, const char*, CDatabase*) {}
CDevZiriv::~CDevZiriv() = default;

EDEVSTS CDevZiriv::CheckForZirivInterfaceOpen() { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::SetConfiguration(EDEVZIRIVCONFIG, bool, CDevZiriv*) { return DEV_STS_SUCCESS; }
bool CDevZiriv::HaveAdfZiriv() { return false; }
bool CDevZiriv::HaveAdfDrvlet() { return false; }
bool CDevZiriv::HaveFlatbedZiriv() { return false; }
bool CDevZiriv::HaveFlatbedDrvlet() { return false; }
bool CDevZiriv::HaveAdfZirivOrDrvlet() { return false; }
bool CDevZiriv::HaveFlatbedZirivOrDrvlet() { return false; }
bool CDevZiriv::HaveZirivAndDrvlet(EDBID_FIRMWARE) { return false; }
bool CDevZiriv::IsSkipImageProcessingZiriv() { return false; }
void CDevZiriv::ResetSkipImageProcessingZiriv() {}
bool CDevZiriv::UseImageProcessing(const char*, const char*) { return false; }

EDEVSTS CDevZiriv::Load() { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::LoadHelper(DevZirivLoadHelperData*) { return DEV_STS_SUCCESS; }
void* CDevZiriv::LoadHelperLaunchpad(void*) { return nullptr; }
void CDevZiriv::Unload() {}
void CDevZiriv::UnloadCleanup() {}
bool CDevZiriv::CheckQuarn() { return true; }
const char* CDevZiriv::ZuvOrare(COsXmlTask*, const char*, bool, bool) { return nullptr; }
char* CDevZiriv::UpdateTaskWithTaskreply(const char*, const char*) { return nullptr; }
EDEVSTS CDevZiriv::GetFreeMemory(OsMemList*) { return DEV_STS_FAIL; }

EDEVSTS CDevZiriv::InterfaceOpen() { return DEV_STS_SUCCESS; }
void CDevZiriv::InterfaceClose() {}
EDEVSTS CDevZiriv::SessionBegin() { return DEV_STS_SUCCESS; }
void CDevZiriv::SessionEnd() {}
EDEVSTS CDevZiriv::ResourceBegin() { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::ResourceEnd() { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::SetupBegin(bool) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::SetupEnd(bool) { return DEV_STS_SUCCESS; }
void CDevZiriv::CheckForZirivSetupScan(bool) {}
EDEVSTS CDevZiriv::ScanBegin(int) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::ScanEnd(bool) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::SetInput(const char*, bool) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::SetToggle(const char*) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::SetBaffle(const char*) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::GetOutput(char*, int, bool) { return DEV_STS_ENDOFOUTPUT; }
EDEVSTS CDevZiriv::ImageEnd(const char*) { return DEV_STS_SUCCESS; }
EDEVSTS CDevZiriv::MessageRelay(const char*) { return DEV_STS_ENDOFMESSAGES; }
const char* CDevZiriv::HipPassThrough(const char*) { return COsXmlTask::ReportStatusFail(); }
EDEVSTS CDevZiriv::GetVersion(CDevZiriv*) { return DEV_STS_SUCCESS; }
