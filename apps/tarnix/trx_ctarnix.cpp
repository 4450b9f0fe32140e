#define OS_UNIT "trx_ctarnix"

#include "apps/tarnix/trx_ctarnix.h"

#include <cstring>
#include <memory>

#include "apps/common/app_program.h"
#include "os/config/os_coscfg_ask.h"
#include "os/config/os_services.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/usb/os_cosusb.h"

const char* g_szOsXml =
    "<arguments>\n"
    "\t<uniquename>tarnix</uniquename>\n"
    "\t<entity>application</entity>\n"
    "\t<loglevel>0</loglevel>\n"
    "</arguments>";

namespace {

// The last words of the usage text, broken where a line gets too long.
std::string TarnixLanguageLines()
{
    constexpr size_t kWidth = 72;
    std::string text = "   lang        ";
    size_t line = 0;
    for (const std::string& language : CPrompt::Languages()) {
        if (text.size() - line + language.size() + 2 > kWidth) {
            line = text.size() + 1;
            text += '\n' + std::string(18, ' ');
        }
        text += ' ' + language + ',';
    }
    text.pop_back();
    return text;
}

}  // namespace

int TrxMain(int argc, const char** argv)
{
    OsServicesProcessInterfaceOpen("<interfaceopen></interfaceopen>", /*purge=*/false);
    const AppServices services;
    COsUsb::StartVelmondDesktop(0, /*a_blWriteProgramInfo=*/false);
    const std::unique_ptr<CTarnix> tarnix(OsNew<CTarnix>());
    return tarnix ? tarnix->Run(argc, argv) : kAppNoMemory;
}

int CTarnix::Run(int argc, const char** argv)
{
    OsLogDebug("our process: %s, %lld", OsCfgSetting(OS_CFGTAG_APPLICATION),
               static_cast<long long>(COsThread::GetProcessId()));
    if (const int result = m_prompt.Load(""))
        return Fail(result);
    if (const int result = m_data.Load())
        return Fail(result);

    const int parsed = ParseArguments(argc, argv);
    const int loaded = m_language.empty() ? kAppSuccess : m_prompt.Load(m_language);
    if (parsed != kAppSuccess) {
        m_prompt.StdErr("Error_MissingArg");
        return parsed;
    }
    if (loaded != kAppSuccess)
        return Fail(loaded);
    if (m_action != TRX_ACTION_NORMAL) {
        OsLogDebug("show usage");
        PrintUsage();
        return kAppSuccess;
    }

    OsLogDebug("connect scanner");
    const int result = Connect();
    if (result == kAppSuccess)
        return result;
    if (!m_interactive)
        return Fail(result);
    m_prompt.PrintSeparation();
    m_prompt.StdOut("%s\n", m_prompt.GetLabel("Hardware_Cancel"));
    return result;
}

int CTarnix::Fail(int result) const
{
    m_prompt.StdErr("Error_Fail", result);
    return result;
}

// ---- The command line ----

void CTarnix::SetAction(EACTION action)
{
    m_action = action;
    OsLogDebug("Action: %s", action == TRX_ACTION_NORMAL ? "normal" : "usage");
}

int CTarnix::TakeLanguage(const char* tag)
{
    if (!tag) {
        OsLogError("language is missing");
        return kAppMissingArgument;
    }
    if (!CPrompt::IsLanguage(tag)) {
        OsLogError("language is invalied <%s>", tag);
        m_language = "en_usa";  // for the complaint
        return kAppMissingArgument;
    }
    m_language = tag;
    return kAppSuccess;
}

int CTarnix::ParseArguments(int argc, const char** argv)
{
    constexpr size_t kLongestPairingId = 511;
    OsLogDebug("arguments: <%s>", AppQuoteArguments(argc, argv).c_str());
    for (int index = 1; index < argc; ++index) {
        const std::string option = OsCfgLower(argv[index]);
        const auto value = [&] { return ++index < argc ? argv[index] : nullptr; };
        if (AppIsHelpOption(option)) {
            SetAction(TRX_ACTION_USAGE);
            return kAppSuccess;
        }
        if (option == "-l") {
            if (const int result = TakeLanguage(value()))
                return result;
        } else if (option == "-n") {
            m_network = true;
            if (const char* const id = value()) {
                m_pairingid = strlen(id) <= kLongestPairingId ? id : "";
                SetAction(TRX_ACTION_NORMAL);
            }
        } else if (option == "-u" || option == "-i") {
            (option == "-u" ? m_usb : m_interactive) = true;
            SetAction(TRX_ACTION_NORMAL);
        } else {
            OsLogError("unexpected command-line option: <%s>", argv[index]);
            return kAppFailed;
        }
    }
    if (m_usb && m_network) {
        OsLogError("too many connections");
        return kAppFailed;
    }
    if (m_network && !m_interactive && m_pairingid.empty()) {
        OsLogError("missing pairing id");
        return kAppMissingArgument;
    }
    return kAppSuccess;
}

void CTarnix::PrintUsage() const
{
    const auto label = [this](const char* name) { return m_prompt.GetLabel(name); };
    const std::string program(OsCfgNameOf(OsCfgPath(OS_PATH_READABLE_FILE_MAINPROGRAM)));
    m_prompt.PrintSeparation(m_data.Title());
    m_prompt.StdOut("\n%s\n", label("Usage_Description"));
    m_prompt.StdOut("%s: %s [-i] [-n [pairing_id] | -u] [-l lang]\n\n", label("Usage_Usage"), program.c_str());
    m_prompt.StdOut("   %s\n   --------------------------------------------\n", label("Usage_Where"));
    m_prompt.StdOut("   -i           %s\n", label("Usage_Interactive"));
    m_prompt.StdOut("   -n           %s\n", label("Usage_Network"));
    m_prompt.StdOut("   -u           %s\n", label("Usage_USB"));
    m_prompt.StdOut("   -l           %s\n\n", label("Usage_Language"));
    m_prompt.StdOut("   pairing_id   %s\n", m_prompt.Format("Usage_PairingId", label("Scanner_Ocp_PairingId")).c_str());
    m_prompt.StdOut("                   %s\n\n", label("Usage_PairingId_Note"));
    m_prompt.StdOut("%s\n\n", TarnixLanguageLines().c_str());
}

// ---- Connecting ----

void CTarnix::AskConnectionType()
{
    const auto label = [this](const char* name) { return m_prompt.GetLabel(name); };
    OsLogDebug("ask for connection type");
    m_prompt.PrintSeparation(m_data.Title());
    m_prompt.StdOut("\n%s\n\n", label("HardwareConnectionType_Label"));
    m_prompt.StdOut("%s%s\n\n", label(m_data.ConnectionLabel()), label(m_data.ConnectionDescription()));
    m_prompt.StdOut("%s%s\n\n", label("HardwareConnectionType_Usb"), label("HardwareConnectionType_UsbDesc"));
    m_usb = m_prompt.GetResponseSpecific(label("HardwareConnectionType_Prompt"), "N", {"N", "U"}) == "U";
    OsLogDebug("%s", m_usb ? "user picked USB" : "user picked network");
}

int CTarnix::Connect()
{
    if (!m_usb && !m_network)
        AskConnectionType();
    if (m_usb)
        return m_device.ConnectUsb(m_interactive);
    // A user decides himself whether to try again.
    const int result = m_device.ConnectNetwork(m_pairingid, m_interactive);
    return result == kAppSuccess || m_interactive ? result : m_device.ConnectNetwork(m_pairingid, m_interactive);
}
