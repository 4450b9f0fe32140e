#define OS_UNIT "trx_cdevice"

#include "apps/tarnix/trx_cdevice.h"

#include "apps/common/app_program.h"
#include "os/config/os_coscfg_ask.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/xml/os_cosxmltask.h"

CDevice::CDevice(const CPrompt& prompt, const CData& data) : m_prompt(prompt), m_data(data), m_library(OS_UNIT) {}

// ---- The dialogue ----

int CDevice::ConnectUsb(bool interactive)
{
    OsLogDebug("ConnectUsb: %d", interactive);
    int result = kAppFailed;
    for (bool again = true; again;) {
        if (interactive) {
            m_prompt.PrintSeparation("HardwarePerformSteps");
            for (const std::string& step : m_data.StepsUsb())
                m_prompt.StdOut("%s\n", m_prompt.GetLabel(step.c_str()));
            m_prompt.GetResponseAny(m_prompt.Format("HardwarePerformSteps_Wait"));
            m_prompt.PrintSeparation();
        }
        result = Connect("ConnectUsb", "", interactive, again);
    }
    OsLogDebug("ConnectUsb: end method %d", result);
    return result;
}

int CDevice::ConnectNetwork(const std::string& pairingid, bool interactive)
{
    OsLogDebug("ConnectNetwork: %d", interactive);
    if (pairingid.empty() && !interactive) {
        OsLogError("ConnectNetwork: no pairing id and not interactive mode");
        return kAppFailed;
    }
    int result = kAppFailed;
    for (bool again = true; again;) {
        const std::string id = interactive ? AskPairingId(pairingid) : pairingid;
        if (id.empty()) {
            OsLogDebug("ConnectNetwork: update cancelled");
            return kAppCancelled;
        }
        result = Connect("ConnectNetwork", id, interactive, again);
    }
    OsLogDebug("ConnectNetwork: end method %d", result);
    return result;
}

// One that the command line gave is only shown.
std::string CDevice::AskPairingId(const std::string& given) const
{
    const char* const name = m_prompt.GetLabel("Scanner_Ocp_PairingId");
    const std::string question = m_prompt.Format("HardwarePairingId_Value", name);
    if (!given.empty()) {
        m_prompt.PrintSeparation();
        m_prompt.StdOut("%s%s\n\n", question.c_str(), given.c_str());
        return given;
    }
    m_prompt.PrintSeparation("HardwarePerformSteps");
    m_prompt.StdOut(m_data.StepNetwork(), name);
    m_prompt.StdOut("\n");
    std::string id = m_prompt.GetResponseAny(question);
    if (!id.empty())
        m_prompt.PrintSeparation();
    return id;
}

int CDevice::Connect(const char* caller, const std::string& pairingid, bool interactive, bool& again)
{
    if (interactive)
        m_prompt.StdOut("Hardware_PleaseWait");
    const EOSSTS status = SendConnection(pairingid);
    if (interactive) {
        m_prompt.StdOut("\n");
        m_prompt.PrintSeparation();
    }
    if (status == OS_STS_SUCCESS) {
        OsLogDebug("%s: scanner connected", caller);
        if (interactive)
            m_prompt.StdOut("%s\n", m_prompt.GetLabel("Hardware_Done"));
        again = false;
        return kAppSuccess;
    }
    OsLogError("%s: connection failed %d", caller, status);
    again = interactive && m_prompt.GetYesNoIsYes(FailureText(status, pairingid));
    return status == OS_STS_BUSY ? kAppBusy : status == OS_STS_NOTOWNER ? kAppNotOwner : kAppFailed;
}

// The web address is the last argument of a label, and those without "Web" leave it out.
std::string CDevice::FailureText(EOSSTS status, const std::string& pairingid) const
{
    const char* const address = m_data.Troubleshooting().c_str();
    const auto label = [address](const char* name) { return std::string(name) + (*address ? "Web" : ""); };
    const std::string number = std::to_string(status);
    if (status == OS_STS_BUSY)
        return m_prompt.Format(pairingid.empty() ? "Error_ScannerBusyUsb" : "Error_ScannerBusyNetwork", pairingid.c_str());
    if (status == OS_STS_NOTOWNER)
        return m_prompt.Format(label("Error_ScannerNotOwner").c_str(), address);
    if (pairingid.empty())
        return m_prompt.Format(label("Error_ScannerNotFoundUsb").c_str(), number.c_str(), address);
    return m_prompt.Format(label("Error_ScannerNotFoundNetwork").c_str(), pairingid.c_str(), number.c_str(), address);
}

// ---- The library ----

EOSSTS CDevice::SendConnection(const std::string& pairingid)
{
    OsLogDebug("SendConnection: <%s>", COsString::StrRedactIpDns(pairingid.c_str()));
    EOSSTS status = Load();
    if (status == OS_STS_SUCCESS) {
        status = SendCommand("configureset", pairingid);
        SendCommand("configureend");
        SendCommand("interfaceclose");
    }
    m_library.Free();
    return status;
}

EOSSTS CDevice::Load()
{
    const std::string path = OsCfgPath(OS_PATH_READABLE_FILE_XMODELDIRX_DEVICEEVENTDLL, m_data.ModelFolder().c_str());
    if (!COsFile::Exists(path.c_str())) {
        OsLogError("deviceevent dll missing <%s>", path.c_str());
        return OS_STS_FILE_NOTFOUND;
    }
    if (const EOSSTS status = m_library.Load(path))
        return status;
    if (const EOSSTS status = SendCommand("interfaceopen"))
        return status;
    const EOSSTS status = SendCommand("configurebegin");
    if (status != OS_STS_SUCCESS)
        SendCommand("interfaceclose");
    return status;
}

EOSSTS CDevice::SendCommand(const std::string& command, const std::string& value)
{
    OsLogDebug("SendCommand: %s <%s>", command.c_str(), COsString::StrRedactIpDns(value.c_str()));
    const std::string reply = m_library.Send(command, [&](COsXmlTask& task) {
        if (command == "interfaceopen") {
            task.AddArgument("callername", "tarnix");
            task.AddArgument("configure", "");
        } else if (command == "configureset") {
            task.AddArgumentCheck("pairingid", value.c_str());
        }
    });
    if (reply.empty()) {
        OsLogError("<%s> failed", command.c_str());
        return OS_STS_FAIL;
    }
    const std::string status = OsEventLibrary::StatusOf(reply);
    if (status == "success") {
        OsLogDebug("<%s> completed", command.c_str());
        return OS_STS_SUCCESS;
    }
    OsLogError("<%s> failed: %s", command.c_str(), reply.c_str());
    return status == "busy" ? OS_STS_BUSY : status == "notowner" ? OS_STS_NOTOWNER : OS_STS_FAIL;
}
