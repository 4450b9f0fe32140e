#pragma once
// The objects that know the reports of a module's reply, one class for each element below the task. Only the dispatcher
// makes them. Their handlers are bound by name, see dp_template.inc.
//
// A report whose context isn't there (a log's report in a reply that is read into the database, say) changes nothing.

#include <string>

#include "db/core/db_types.h"
#include "dev/data/dev_devicelog.h"
#include "dev/module/replies/dp_cdispatch.h"
#include "os/xml/os_cosxml.h"

struct DbSimulate;

inline CDatabase* DpDatabase(const OsXmlCallback* element)
{
    return static_cast<const DpContext*>(element->pvArg)->database;
}

// Where settings may be stored; null when they are to stay.
inline CDatabase* DpSettings(const OsXmlCallback* element)
{
    return static_cast<const DpContext*>(element->pvArg)->keepssettings ? nullptr : DpDatabase(element);
}

// The device that answers: the feeder scanner or the flatbed beside it.
inline EDBID_FIRMWARE DpFirmware(const OsXmlCallback* element)
{
    return static_cast<const DpContext*>(element->pvArg)->firmware;
}

inline DeviceLog* DpLog(const OsXmlCallback* element)
{
    return static_cast<const DpContext*>(element->pvArg)->log;
}

// Marks the database as talking with the scanner, so that a value from there isn't sent back, and leaves the mark of an
// exchange that runs around it alone.
class DpDeviceExchange {
public:
    explicit DpDeviceExchange(CDatabase* database);
    ~DpDeviceExchange();
    DpDeviceExchange(const DpDeviceExchange&) = delete;
    DpDeviceExchange& operator=(const DpDeviceExchange&) = delete;

private:
    CDatabase* m_database;
};

// A setting that stands in dp_settings.inc. The unit is the one that the log names.
EOSSTS DpStoreSetting(const OsXmlCallback* element, const char* unit);
// An entry of the model configuration; without a key, the element's own name.
EOSSTS DpStoreText(const OsXmlCallback* element, const char* key = nullptr);
EOSSTS DpStoreNumber(const OsXmlCallback* element, const char* key = nullptr);
int DpInteger(const OsXmlCallback* element);

// A version as users know it. Modules and libraries may tell it as a number with two digits for each part but the first:
// 1020304 is 1.2.3.4. Parts at the end that are 0 are left out, but for the second.
std::string DpVersionText(const char* number);

// A handler that accepts its element and changes nothing.
#define DP_NOTHING(Class, Function)                                                            \
    [[gnu::used, gnu::visibility("default")]] static EOSSTS Class##_##Function(OsXmlCallback*) \
    {                                                                                          \
        return OS_STS_SUCCESS;                                                                 \
    }                                                                                          \
    static_assert(true)

class CTask {
    DP_NOTHING(CTask, EnterTask);
    DP_NOTHING(CTask, ExitTask);
};

class CSetContext {
    DP_NOTHING(CSetContext, EnterSetcontext);
    DP_NOTHING(CSetContext, ExitSetcontext);
    DP_NOTHING(CSetContext, EnterSetcontextContext);
};

class CReportStatus {
public:
    void Clear() { m_code = DP_STS_SUCCESS; }
    int Code() const { return m_code; }

private:
    OS_XML_HANDLER(CReportStatus, EnterReportstatus);
    OS_XML_HANDLER(CReportStatus, EnterReportstatusStatus);
    DP_NOTHING(CReportStatus, EnterReportstatusStatusinfo);
    DP_NOTHING(CReportStatus, EnterReportstatusOrigin);
    DP_NOTHING(CReportStatus, EnterReportstatusText);

    int m_code = DP_STS_SUCCESS;
};

// ---- Settings and meters ----

class CReportConfig {
    DP_NOTHING(CReportConfig, EnterReportconfig);
    DP_NOTHING(CReportConfig, ExitReportconfig);
#define DP_SETTING(element, Name, ...) OS_XML_HANDLER(CReportConfig, EnterReportconfig##Name);
#include "dev/module/replies/dp_settings.inc"
#undef DP_SETTING
};

class CReportMeter {
    DP_NOTHING(CReportMeter, EnterReportmeter);
    DP_NOTHING(CReportMeter, ExitReportmeter);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMeterfirstscan);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMeterlampfront);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMeterlamprear);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMeterpagecount);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMeterpower);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMeterrearexit);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMetertransport);
    OS_XML_HANDLER(CReportMeter, EnterReportmeterMetertray);
};

class CReportSerialNumber {
    DP_NOTHING(CReportSerialNumber, EnterReportserialnumber);
    DP_NOTHING(CReportSerialNumber, ExitReportserialnumber);
    OS_XML_HANDLER(CReportSerialNumber, EnterReportserialnumberSerialnumber);
};

class CReportCartridgeDetected {
    OS_XML_HANDLER(CReportCartridgeDetected, EnterReportcartridgedetected);
    OS_XML_HANDLER(CReportCartridgeDetected, ExitReportcartridgedetected);
    DP_NOTHING(CReportCartridgeDetected, EnterReportcartridgedetectedPrinter);
    OS_XML_HANDLER(CReportCartridgeDetected, EnterReportcartridgedetectedPrinterValue);
};

// ---- What the scanner can do, and who it is ----

class CReportInquiry {
    OS_XML_HANDLER(CReportInquiry, EnterReportinquiry);
};

class CReportInterfaceOpen {
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopen);
    DP_NOTHING(CReportInterfaceOpen, ExitReportinterfaceopen);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimulation);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimmodel);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimflatbed);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimflatbedIntegrated);
    OS_XML_HANDLER(CReportInterfaceOpen, ExitReportinterfaceopenSimulateSimflag);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimflagId);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimflagValue);
    OS_XML_HANDLER(CReportInterfaceOpen, EnterReportinterfaceopenSimulateSimflagText);

    DbSimulate* m_simulate = nullptr;  // null while a reply has no database
    uint32_t m_models = 0;
    uint32_t m_flatbeds = 0;
    uint32_t m_flags = 0;
};

class CReportVersion {
    DP_NOTHING(CReportVersion, EnterReportversion);
    DP_NOTHING(CReportVersion, ExitReportversion);
    OS_XML_HANDLER(CReportVersion, EnterReportversionVersionnumber);
    OS_XML_HANDLER(CReportVersion, EnterReportversionVersiontext);
};

class CReportVersionUser {
    DP_NOTHING(CReportVersionUser, EnterReportversionuser);
    DP_NOTHING(CReportVersionUser, ExitReportversionuser);
    OS_XML_HANDLER(CReportVersionUser, EnterReportversionuserVersiondevicemanager);
    OS_XML_HANDLER(CReportVersionUser, EnterReportversionuserVersionfirmware);
    OS_XML_HANDLER(CReportVersionUser, EnterReportversionuserVersionfirmwaretcm);
    OS_XML_HANDLER(CReportVersionUser, EnterReportversionuserVersionziriv);
    OS_XML_HANDLER(CReportVersionUser, EnterReportversionuserVersiondevice);
    OS_XML_HANDLER(CReportVersionUser, EnterReportversionuserVersionui);
};

class CReportResource {
    DP_NOTHING(CReportResource, EnterReportresource);
    DP_NOTHING(CReportResource, ExitReportresource);
    OS_XML_HANDLER(CReportResource, EnterReportresourceFlatbed);
    OS_XML_HANDLER(CReportResource, EnterReportresourceResourceDevicetype);
    OS_XML_HANDLER(CReportResource, EnterReportresourceResourceDevicefilename);
};

// ---- Scans and maintenance ----

class CReportSetupEnd {
    OS_XML_HANDLER(CReportSetupEnd, EnterReportsetupend);
    OS_XML_HANDLER(CReportSetupEnd, EnterReportsetupendSkipimageprocessing);
};

class CReportMessage {
    OS_XML_HANDLER(CReportMessage, EnterReportMessage);
};

class CReportScanEnd {
    DP_NOTHING(CReportScanEnd, EnterReportscanend);
    DP_NOTHING(CReportScanEnd, ExitReportscanend);
    OS_XML_HANDLER(CReportScanEnd, EnterReportscanendMultifeedcount);
    OS_XML_HANDLER(CReportScanEnd, EnterReportscanendPatchcountfront);
    OS_XML_HANDLER(CReportScanEnd, EnterReportscanendPatchcountrear);
    OS_XML_HANDLER(CReportScanEnd, EnterReportscanendStampcount);
    OS_XML_HANDLER(CReportScanEnd, EnterReportscanendPrinterindex);
};

class CReportCalibrateEnd {
    DP_NOTHING(CReportCalibrateEnd, EnterReportcalibrateend);
    DP_NOTHING(CReportCalibrateEnd, ExitReportcalibrateend);
    OS_XML_HANDLER(CReportCalibrateEnd, EnterReportcalibrateendMagnificationtestresultfront);
    OS_XML_HANDLER(CReportCalibrateEnd, EnterReportcalibrateendMagnificationtestresultrear);
};

class CReportLampStatus {
    DP_NOTHING(CReportLampStatus, EnterReportlampstatus);
    DP_NOTHING(CReportLampStatus, ExitReportlampstatus);
    OS_XML_HANDLER(CReportLampStatus, EnterReportlampstatusLampwarmuptime);
};

class CReportOcpButton {
    DP_NOTHING(CReportOcpButton, EnterReportOcpButton);
    DP_NOTHING(CReportOcpButton, ExitReportOcpButton);
    OS_XML_HANDLER(CReportOcpButton, EnterReportOcpButtonOcpButton);
};

class CReportLog {
    OS_XML_HANDLER(CReportLog, EnterReportlog);
    DP_NOTHING(CReportLog, ExitReportlog);
    OS_XML_HANDLER(CReportLog, EnterReportlogLogtype);
    OS_XML_HANDLER(CReportLog, EnterReportlogFilename);
    OS_XML_HANDLER(CReportLog, ExitReportlogDatafile);
    OS_XML_HANDLER(CReportLog, EnterReportlogDatafileFilename);
    OS_XML_HANDLER(CReportLog, EnterReportlogDatafileDatasize);
    DP_NOTHING(CReportLog, EnterReportlogDatafileDataoffset);

    int64_t m_datafile = 0;  // of those after the first; -1 within the first
    int64_t m_position = 0;  // in the record's buffer of names
};

class CReportDebugLog {
    DP_NOTHING(CReportDebugLog, EnterReportdebuglog);
    DP_NOTHING(CReportDebugLog, ExitReportdebuglog);
    OS_XML_HANDLER(CReportDebugLog, EnterReportdebuglogLogfilename);
};

class CReportDiagnostic {
    DP_NOTHING(CReportDiagnostic, EnterReportdiagnostic);
    DP_NOTHING(CReportDiagnostic, ExitReportdiagnostic);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticDiagendtime);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticDiagruntimeout);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticFilename);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticDiagnostictype);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticDiagnosticvalue);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticDatafileFilename);
    OS_XML_HANDLER(CReportDiagnostic, EnterReportdiagnosticDatafileDatasize);
    DP_NOTHING(CReportDiagnostic, EnterReportdiagnosticDatafileDataoffset);

    char m_type[512] = {};  // stays for later replies
};

// ---- Accepted without effect ----

class CReportCalibrate {
    DP_NOTHING(CReportCalibrate, EnterReportcalibrate);
    DP_NOTHING(CReportCalibrate, ExitReportcalibrate);
    DP_NOTHING(CReportCalibrate, EnterReportcalibrateCalibrationtimeout);
};

class CReportCommands {
    DP_NOTHING(CReportCommands, EnterReportcommands);
    DP_NOTHING(CReportCommands, ExitReportcommands);
    DP_NOTHING(CReportCommands, EnterReportcommandsCommand);
};

class CReportEnum {
    DP_NOTHING(CReportEnum, EnterReportenum);
    DP_NOTHING(CReportEnum, ExitReportenum);
    DP_NOTHING(CReportEnum, EnterReportenumId);
    DP_NOTHING(CReportEnum, EnterReportenumValue);
};

class CReportRange {
    DP_NOTHING(CReportRange, EnterReportrange);
    DP_NOTHING(CReportRange, ExitReportrange);
    DP_NOTHING(CReportRange, EnterReportrangeId);
    DP_NOTHING(CReportRange, EnterReportrangeRangemin);
    DP_NOTHING(CReportRange, EnterReportrangeRangemax);
    DP_NOTHING(CReportRange, EnterReportrangeRangestep);
};

class CReportString {
    DP_NOTHING(CReportString, EnterReportstring);
    DP_NOTHING(CReportString, ExitReportstring);
    DP_NOTHING(CReportString, EnterReportstringId);
    DP_NOTHING(CReportString, EnterReportstringStringmaxlength);
};

class CReportSimulationFlatbed {
    DP_NOTHING(CReportSimulationFlatbed, EnterReportsimulationflatbed);
    DP_NOTHING(CReportSimulationFlatbed, ExitReportsimulationflatbed);
    DP_NOTHING(CReportSimulationFlatbed, EnterReportsimulationflatbedId);
};

#undef DP_NOTHING
