#define OS_UNIT "drv_cdrvprocesscommands"
// The scanner's services: calibration, diagnostics, firmware, logs, consumables, and texts for its modules.

#include <cstdlib>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_arguments.h"
#include "drv/drv_cdrvprocesscommands.h"
#include "drv/drv_text.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxmltask.h"

namespace {

std::string DrvPart(const std::string& content, std::string_view name)
{
    return DrvContent(DrvElements(content), name);
}

// A calibration that runs on is no failure.
EDEVSTS DrvCalibrateBegin(CDev* dev, const std::string&)
{
    return dev->IsCalibrating() ? DEV_STS_SUCCESS : dev->CalibrateBegin();
}

// The end tells how the calibration went. The device's own would break off the wait for the lamps.
EDEVSTS DrvCalibrateEnd(CDev* dev, const std::string&)
{
    constexpr int kLookMs = 50;
    while (dev->IsCalibrating())
        COsTime::Sleep(kLookMs, OS_UNIT, __LINE__);
    return DrvEndCalibration(dev);
}

EDEVSTS DrvClearLog(CDev* dev, const std::string& content)
{
    const std::string type = DrvPart(content, "logtype");
    return type.empty() ? DEV_STS_BADARG : dev->ClearLog(type.c_str());
}

struct DrvService {
    const char* command;
    EDEVSTS (*serve)(CDev* dev, const std::string& content);
};
constexpr DrvService kDrvServices[] = {
    {"calibratebegin", DrvCalibrateBegin},
    {"calibraterun", [](CDev* dev, const std::string&) { return dev->CalibrateRun(); }},
    {"calibrateend", DrvCalibrateEnd},
    {"calibratereset", [](CDev* dev, const std::string&) { return dev->CalibrateReset(); }},
    {"diagnosticbegin", [](CDev* dev, const std::string&) { return dev->DiagnosticBegin(true); }},
    {"diagnosticrun",
     [](CDev* dev, const std::string& text) {
         return dev->DiagnosticRun(DrvPart(text, "id").c_str(), DrvPart(text, "value").c_str());
     }},
    {"diagnosticend", [](CDev* dev, const std::string&) { return dev->DiagnosticEnd(); }},
    {"downloadbegin", DrvDownloadBegin},
    {"downloadrun", [](CDev* dev, const std::string&) { return dev->DownloadRun(); }},
    {"downloadend", [](CDev* dev, const std::string&) { return dev->DownloadEnd(); }},
    {"clearlog", DrvClearLog},
    {"resetscanner", [](CDev* dev, const std::string&) { return dev->ResetScanner(); }},
    {"getcartridgedetected", [](CDev* dev, const std::string&) { return dev->GetCartridgeDetected(); }},
    {"setconsumablemeter", [](CDev* dev, const std::string& text) { return dev->SetConsumableMeter(text.c_str()); }},
    {"resetconsumablemeter", [](CDev* dev, const std::string& text) { return dev->ResetConsumableMeter(text.c_str()); }},
    {"setocpbuttons", [](CDev* dev, const std::string& text) { return dev->SetOcpButtons(text.c_str()); }},
    {"sortappconfig", [](CDev* dev, const std::string& text) { return dev->Sortappconfig(text.c_str()); }},
    {"appinput", [](CDev* dev, const std::string& text) { return dev->Appinput(text.c_str()); }},
};

}  // namespace

const char* CDrvProcessCommands::Serve()
{
    CDev* const dev = m_driver->GetDev();
    for (const DrvService& service : kDrvServices)
        if (std::string_view(service.command) == m_command->name)
            return Answer(service.serve(dev, m_content));
    return Answer("badcmd");
}

const char* CDrvProcessCommands::GetConsumableMeters()
{
    CDev* const dev = m_driver->GetDev();
    char* text = nullptr;
    const EDEVSTS status = dev->GetConsumableMeters(&text);
    const OsPtr<char> meters(text);
    if (status != DEV_STS_SUCCESS)
        return Answer(status);
    COsXmlTask* const reply = BeginReply("success");
    reply->StartCommand("reportconsumablemeters", 1);
    reply->AddPassThrough(text);
    reply->FinalizeCommand("reportconsumablemeters");
    return EndReply();
}

// What a module answered, with its own status, in a reply of this session.
const char* CDrvProcessCommands::HandOn(const char* reply)
{
    const std::optional<std::string> reports = DrvModuleReports(reply);
    if (!reports)
        return Answer("fail");
    BeginReply(nullptr)->AddPassThrough(reports->c_str());
    return EndReply();
}

const char* CDrvProcessCommands::PassThroughDeviceManager()
{
    CDev* const dev = m_driver->GetDev();
    COsXmlTask task(nullptr, static_cast<uint32_t>(kDevTaskBytes + m_content.size()));
    task.StartTask(0, 0, nullptr, nullptr);
    task.StartCommand(m_command->name, 1);
    task.AddPassThrough(m_content.c_str());
    task.FinalizeCommand(m_command->name);
    task.FinalizeTask();
    return HandOn(dev->ScannerEntry(m_driver->GetDatabase()->GetFirmware(), &task));
}

const char* CDrvProcessCommands::PassThroughZiriv()
{
    return HandOn(m_driver->GetDev()->PassThroughZiriv(m_content.c_str()));
}

const char* CDrvProcessCommands::UserInput()
{
    return Answer(m_driver->GetDev()->UserInput(m_content.c_str()));
}
