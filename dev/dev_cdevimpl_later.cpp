// Gives methods bodies that answer without reaching the scanner, so that the program can link and
// call them. The answer goes by the kind of method: operations with a status report failure, those
// with a text return null, and the value callbacks report success. Output arguments are left as
// they are, so callers must set them beforehand. The calibration status is the one piece of shared
// state: one method writes it to the record and another reads it back.
#define OS_UNIT "dev_cdevimpl"
// Not here yet: values that live in the scanner, calibration, diagnostics, reset, firmware download, pass-through, and
// the logs. Operations fail; values are read and written in the database alone.

#include "dev/dev_cdevimpl.h"

EDEVSTS CDevImpl::GetConfig(EDBID_FIRMWARE, EDBID) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::ClearMeters() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::GetCartridgeDetected() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::SetSortingFeature(EDB_SORTER_FEATURE, const char*) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::SetConsumableMeter(const char*) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::ResetConsumableMeter(const char*) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::GetConsumableMeters(char**) { return DEV_STS_FAIL; }

// Success rather than failure, because the database calls these before a read and after a set, and
// its own value is to stand. The parameter list is written out since the header's ValueCallback
// alias can declare a function but not define one.
#define DEV_VALUE_CALLBACK(name) \
    EOSSTS CDevImpl::CallBack##name(DbCallbackBlock*) { return OS_STS_SUCCESS; }
// For values with both directions: SerialNumber becomes CallBackGetSerialNumber and
// CallBackSetSerialNumber.
#define DEV_VALUE_CALLBACKS(name) DEV_VALUE_CALLBACK(Get##name) DEV_VALUE_CALLBACK(Set##name)
DEV_VALUE_CALLBACK(BackgroundFront)
DEV_VALUE_CALLBACK(BackgroundRear)
DEV_VALUE_CALLBACK(Elevator)
DEV_VALUE_CALLBACK(CoolingFan)
DEV_VALUE_CALLBACK(FeederClutch)
DEV_VALUE_CALLBACK(FrontLamps)
DEV_VALUE_CALLBACK(RearLamps)
DEV_VALUE_CALLBACK(RearExit)
DEV_VALUE_CALLBACK(TransportMotor)
DEV_VALUE_CALLBACK(Tray)
DEV_VALUE_CALLBACK(Flatbed)
DEV_VALUE_CALLBACK(EnergyStar)
DEV_VALUE_CALLBACK(PowerOffTimeout)
DEV_VALUE_CALLBACK(PowerOffTimeoutEnabled)
DEV_VALUE_CALLBACK(FeederLoaded)
DEV_VALUE_CALLBACK(TimeDate)
DEV_VALUE_CALLBACK(TimeDateUtc)
DEV_VALUE_CALLBACK(SetDeviceOnline)
DEV_VALUE_CALLBACK(Ecdo)
DEV_VALUE_CALLBACK(PaperSource)
DEV_VALUE_CALLBACKS(SerialNumber)
DEV_VALUE_CALLBACK(GetImageAddressScanner)
DEV_VALUE_CALLBACKS(MagnificationFrontX)
DEV_VALUE_CALLBACKS(MagnificationFrontY)
DEV_VALUE_CALLBACKS(MagnificationRearX)
DEV_VALUE_CALLBACKS(MagnificationRearY)
DEV_VALUE_CALLBACKS(MeterLampFront)
DEV_VALUE_CALLBACKS(MeterLampRear)
DEV_VALUE_CALLBACKS(MeterPageCount)
DEV_VALUE_CALLBACKS(MeterPower)
DEV_VALUE_CALLBACKS(MeterTransport)
DEV_VALUE_CALLBACKS(MeterTray)
DEV_VALUE_CALLBACKS(MeterFirstScan)
DEV_VALUE_CALLBACKS(MeterRearExit)
DEV_VALUE_CALLBACKS(IndexingDocument)
DEV_VALUE_CALLBACKS(IndexingSheet)
#undef DEV_VALUE_CALLBACKS
#undef DEV_VALUE_CALLBACK

EDEVSTS CDevImpl::CalibrateBegin() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::CalibrateRun() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::CalibrateReset() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::CalibrateEnd() { return DEV_STS_FAIL; }
// Reads the record, so what SetCalibrateStatus stored comes back although the calibration steps
// around it fail.
EDEVSTS CDevImpl::GetCalibrateStatus() { return m_pod->calibration.status; }
void CDevImpl::SetCalibrateStatus(EDEVSTS status) { m_pod->calibration.status = status; }
EDEVSTS CDevImpl::DiagnosticBegin(bool) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::DiagnosticRun(const char*, const char*) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::DiagnosticGetInputResult(DeviceLog*) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::DiagnosticEnd() { return DEV_STS_FAIL; }

EDEVSTS CDevImpl::ResetScanner() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::DownloadBegin(const char*, unsigned) { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::DownloadRun() { return DEV_STS_FAIL; }
EDEVSTS CDevImpl::DownloadEnd() { return DEV_STS_FAIL; }
// Null is the failure sign of the text methods and has to be tested before use.
const char* CDevImpl::ScannerEntry(EDBID_FIRMWARE, COsXmlTask*) { return nullptr; }
const char* CDevImpl::ZuvOrare(EDBID_FIRMWARE, COsXmlTask*) { return nullptr; }
const char* CDevImpl::PassThroughZiriv(const char*) { return nullptr; }
EDEVSTS CDevImpl::Appinput(const char*) { return DEV_STS_FAIL; }
// With no status to return, unchanged pointers are the caller's only sign that there is no
// address.
void CDevImpl::DevDataCommGetSocketInfo(const char**, const char**) {}
