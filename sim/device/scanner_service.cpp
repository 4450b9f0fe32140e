// Answers questions about the scanner's values and keeps what the driver sets. SetConfig stores
// settings in m_values and ValueOf looks there first, so configuration, meters, serial number and
// the limits of a scan come from one place. The maintenance commands write small logs and keep
// open services by name: begin adds one, run needs one and end takes one away. The handlers expect
// m_lock to be held.
#define OS_UNIT "scanner"
// The scanner's values, and what it does besides scanning.

#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>

#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "sim/device/scanner.h"

// ---- Single values ----

namespace {

// An accessory is a device of its own: what it tells of itself differs from what the scanner beside it does.
constexpr int kFlatbedClockAhead = 24 * 60 * 60;  // seconds
// Used only when m_flatbed is set. A meter that isn't listed, such as meterlamprear, falls through
// to the later steps of ValueOf and comes out as 0.
constexpr std::pair<const char*, const char*> kFlatbedValues[] = {
    {"serialnumber", "87654321"}, {"meterfirstscan", "2024/01/31 09:30:00.000"},
    {"meterpagecount", "70"},     {"meterlampfront", "71"},
    {"meterpower", "72"},
};

}  // namespace

// The order of the steps decides: what the driver has set wins, then come the accessory's own
// values, then the scanner's. An unknown id gives 0 and not an error, so GetConfig has an answer
// for it, and NumberOf reads a sheetcount that was never set as 0.
std::string Scanner::ValueOf(const std::string& id) const
{
    if (const auto changed = m_values.find(id); changed != m_values.end())
        return changed->second;
    for (const auto& [name, value] : kFlatbedValues)
        if (m_flatbed && id == name)
            return value;
    if (id == "serialnumber")
        return m_serial;
    // Script::Read is asked and not m_script, whose steps ScanBegin replaces with a single page
    // for the glass.
    if (id == "paperdetected")
        return Script::Read().steps.empty() ? "false" : "true";
    if (id == "iascanner")
        return "1.1.1.1";
    if (id == "meterfirstscan")
        return "2025/07/21 08:00:00.000";
    if (id == "timedate" || id == "timedateutc") {
        const time_t now = time(nullptr) + (m_flatbed ? kFlatbedClockAhead : 0);
        tm parts = {};
        char text[32];
        // Both ids give the same moment, one in local time and one in UTC. A text such as
        // 2025/07/21 08:00:00.000 takes 23 characters and a closing zero, and its milliseconds are
        // always 000.
        strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S.000",
                 id == "timedate" ? localtime_r(&now, &parts) : gmtime_r(&now, &parts));
        return text;
    }
    return "0";
}

int Scanner::NumberOf(const std::string& id) const
{
    return atoi(ValueOf(id).c_str());
}

std::string Scanner::GetConfig(const Element& command, std::string& reports)
{
    std::string values;
    for (const Element& id : command.children)
        if (id.name == "id")
            values += Tag(id.text, ValueOf(id.text));
    reports += Tag("reportconfig", values);
    return "success";
}

// Check goes through the whole command before the first value is stored, so a refused command
// changes nothing. setmeter and setserialnumber come here too, and ValueOf then gives the new
// value in place of the built-in one.
std::string Scanner::SetConfig(const Element& command, std::string& reports)
{
    // The accessory gets the machine's settings too, and leaves alone what isn't for it.
    if (!m_flatbed && !Check(command, {"devicetype"}, reports))
        return "fail";
    for (const Element& setting : command.children)
        m_values[setting.name] = setting.text;
    return "success";
}

// No paper moves: the rules are only checked.
std::string Scanner::SortConfig(const Element& command, std::string&)
{
    const std::string refused = m_flatbed ? "" : m_settings.RefusedSorting(command);
    if (refused.empty())
        return "success";
    ScriptLog("refused", command.name + " " + refused);
    return "fail";
}

// Goes down into lists and regions with the same own names and stops at the first setting that
// isn't allowed. The reports gathered so far are thrown away, so that a refused command leaves
// only its status.
bool Scanner::Check(const Element& command, const std::set<std::string>& own, std::string& reports) const
{
    for (const Element& setting : command.children) {
        if (!setting.children.empty()) {  // a list or region within the command
            if (!Check(setting, own, reports))
                return false;
            continue;
        }
        if (own.contains(setting.name) || m_settings.Allows(setting.name, setting.text))
            continue;
        OsLogError("<%s> refused...<%s> <%s>", command.name.c_str(), setting.name.c_str(), setting.text.c_str());
        ScriptLog("refused", command.name + " " + setting.name + "=" + setting.text);
        reports.clear();
        return false;
    }
    return true;
}

// The meters come from ValueOf, so one changed by setmeter shows up here. Unchanged, the scanner's
// are 0 except for meterfirstscan.
std::string Scanner::GetMeter(const Element&, std::string& reports)
{
    std::string meters;
    for (const char* const id : {"meterfirstscan", "meterlampfront", "meterlamprear", "meterpagecount", "meterpower",
                                 "metertransport", "meterrearexit", "metertray"})
        meters += Tag(id, ValueOf(id));
    reports += Tag("reportmeter", meters);
    return "success";
}

std::string Scanner::GetSerialNumber(const Element&, std::string& reports)
{
    reports += Tag("reportserialnumber", Tag("serialnumber", ValueOf("serialnumber")));
    return "success";
}

std::string Scanner::GetCartridgeDetected(const Element&, std::string& reports)
{
    reports += Tag("reportcartridgedetected", Tag("printer", Tag("value", std::string("postimagefront"))));
    return "success";
}

std::string Scanner::GetConsumableMeters(const Element&, std::string& reports)
{
    reports += Tag("reportconsumablemeters", Tag("consumablemeter", Tag("id", std::string("roller")) + Tag("value", 100)));
    return "success";
}

std::string Scanner::GetOcpButton(const Element&, std::string& reports)
{
    reports += Tag("reportocpbutton", Tag("ocpbutton", m_button));
    return "success";
}

// ---- Maintenance ----

std::string Scanner::GetLog(const Element& command, std::string& reports)
{
    char folder[512] = "";
    COsFile::GetTempDir(folder, sizeof folder);  // none without the services
    const std::string& type = command.Get("logtype");
    const std::string file =
        std::string(*folder ? folder : "/tmp") + "/scannerlog_" + (type.empty() ? "debug" : type) + ".txt";
    // The line with the pages is left out once clearlog has named the same type. The datasize in
    // the report is the length of this text, so the file must hold exactly that.
    const std::string text =
        "Simulated scanner\n" + (m_clearedlogs.contains(type) ? "" : "Pages: " + ValueOf("meterpagecount") + "\n");
    std::remove(file.c_str());  // writing over a file waits for the disk
    if (COsFile::WriteFile(file.c_str(), text.c_str()) != OS_STS_SUCCESS)
        return "fail";
    if (command.name == "getdebuglog")
        reports += Tag("reportdebuglog", CdataTag("logfilename", file));
    else
        reports +=
            Tag("reportlog", Tag("logtype", type) + Tag("datafile", CdataTag("filename", file) +
                                                                        Tag("datasize", static_cast<long>(text.size())) +
                                                                        Tag("dataoffset", 0)));
    return "success";
}

std::string Scanner::ClearLog(const Element& command, std::string&)
{
    m_clearedlogs.insert(command.Get("logtype"));
    return "success";
}

std::string Scanner::EolReset(const Element&, std::string&)
{
    // Dropping the driver's changes is enough, as ValueOf then falls back to the built-in meters.
    // Other values, such as a changed serial number, stay.
    std::erase_if(m_values, [](const auto& value) { return value.first.starts_with("meter"); });
    return "success";
}

// Calibration, diagnostics and download are each begun, run and ended. A single diagnostic is begun and ended within others.
std::string Scanner::ServiceBegin(const Element& command, std::string&)
{
    // diagnosticbegin is kept as diagnostic, the name that ServiceRun and ServiceEnd also get by
    // cutting off their own endings. The multiset counts: after two begins and one end, one
    // diagnostic is still open.
    m_services.insert(command.name.substr(0, command.name.size() - strlen("begin")));
    return "success";
}

std::string Scanner::ServiceRun(const Element& command, std::string&)
{
    return m_services.contains(command.name.substr(0, command.name.size() - strlen("run"))) ? "success" : "invalidstate";
}

std::string Scanner::ServiceEnd(const Element& command, std::string&)
{
    const auto open = m_services.find(command.name.substr(0, command.name.size() - strlen("end")));
    if (open == m_services.end())
        return "invalidstate";
    // Erasing by iterator takes out a single entry. Erasing by name would close the outer
    // diagnostic together with the inner one.
    m_services.erase(open);
    return "success";
}

std::string Scanner::CalibrateBegin(const Element& command, std::string& reports)
{
    ServiceBegin(command, reports);
    return WarmUp(reports) ? "lampswarming" : "success";
}

// The firmware must be there, whole.
std::string Scanner::DownloadBegin(const Element& command, std::string& reports)
{
    const Element* const data = command.Find("datafile");
    std::error_code error;
    // A file of 900 bytes with a datasize of 1000 is refused. When file_size fails it returns the
    // largest number and sets error, so error has to be looked at after the call.
    if (!data ||
        std::filesystem::file_size(data->Get("filename"), error) !=
            std::strtoull(data->Get("datasize").c_str(), nullptr, 10) ||
        error)
        return "fail";
    return ServiceBegin(command, reports);
}

std::string Scanner::DiagnosticRun(const Element& command, std::string& reports)
{
    // Needs a diagnosticbegin before it. The type goes back as it came, and so does the value if
    // the command had one.
    if (ServiceRun(command, reports) != "success")
        return "invalidstate";
    const std::string& value = command.Get("diagnosticvalue");
    reports += Tag("reportdiagnostic", Tag("diagnostictype", command.Get("diagnostictype")) +
                                           (value.empty() ? "" : Tag("diagnosticvalue", value)));
    return "success";
}
