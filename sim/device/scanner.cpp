#define OS_UNIT "scanner"

#include "sim/device/scanner.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <thread>

#include "os/core/os_cosstring.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

constexpr const char* kDropoutColors[] = {"Red", "Green", "Blue"};

// A number, or one of the words that stand for some.
int JpegQuality(const std::string& quality)
{
    constexpr std::pair<const char*, int> kWords[] = {{"draft", 40}, {"good", 50}, {"better", 80}, {"best", 90}, {"superior", 100}};
    for (const auto& [word, number] : kWords)
        if (quality == word)
            return number;
    const int number = atoi(quality.c_str());
    return number > 0 ? number : 75;
}

}  // namespace

// Every task that a driver of the family sends.
const Scanner::Command Scanner::kCommands[] = {
    {"interfaceopen", &Scanner::InterfaceOpen, true},
    {"interfaceclose", &Scanner::Accept, true},
    {"sessionbegin", &Scanner::Accept, false},
    {"sessionbounce", &Scanner::Accept, false},
    {"sessionend", &Scanner::Accept, true},
    {"getversionuser", &Scanner::GetVersionUser, false},
    {"querysupport", &Scanner::QuerySupport, false},
    {"registercallback", &Scanner::RegisterCallback, true},
    {"notifydevicestatus", &Scanner::Accept, true},
    {"messagerelay", &Scanner::Accept, false},
    {"passthroughdevicemanager", &Scanner::PassThrough, false},
    {"resourcebegin", &Scanner::Accept, false},
    {"resourceend", &Scanner::Accept, true},
    {"resourcelock", &Scanner::Accept, false},
    {"resourceunlock", &Scanner::Accept, true},

    {"setupbegin", &Scanner::SetupBegin, false},
    {"setconfig", &Scanner::SetConfig, false},
    {"stampconfig", &Scanner::SetConfig, false},
    {"createcamera", &Scanner::CreateCamera, false},
    {"windowadd", &Scanner::WindowAdd, false},
    {"setwindoworder", &Scanner::SetWindowOrder, false},
    {"sortbarcode", &Scanner::Accept, false},
    {"sortmultifeed", &Scanner::Accept, false},
    {"sortpatch", &Scanner::Accept, false},
    {"sortsize", &Scanner::Accept, false},
    {"sortappconfig", &Scanner::Accept, false},
    {"setupend", &Scanner::SetupEnd, false},
    {"scanbegin", &Scanner::ScanBegin, false},
    {"scanrequeststop", &Scanner::ScanRequestStop, true},
    {"getoutput", &Scanner::GetOutput, true},
    {"imageend", &Scanner::ImageEnd, true},
    {"scanend", &Scanner::ScanEnd, true},
    {"useraction", &Scanner::Accept, false},
    {"appinput", &Scanner::Accept, false},

    {"getconfig", &Scanner::GetConfig, false},
    {"getmeter", &Scanner::GetMeter, false},
    {"setmeter", &Scanner::SetConfig, false},
    {"getserialnumber", &Scanner::GetSerialNumber, false},
    {"setserialnumber", &Scanner::SetConfig, false},
    {"getconsumablemeters", &Scanner::GetConsumableMeters, false},
    {"setconsumablemeter", &Scanner::Accept, false},
    {"resetconsumablemeter", &Scanner::Accept, false},
    {"getcartridgedetected", &Scanner::GetCartridgeDetected, false},
    {"setocpbuttons", &Scanner::Accept, false},
    {"getocpbutton", &Scanner::GetOcpButton, false},
    {"getecdo", &Scanner::GetEcdo, false},
    {"calibratebegin", &Scanner::CalibrateBegin, false},
    {"calibraterun", &Scanner::ServiceRun, false},
    {"calibratereset", &Scanner::Accept, false},
    {"calibrateend", &Scanner::ServiceEnd, false},
    {"diagnosticbegin", &Scanner::ServiceBegin, false},
    {"diagnosticrun", &Scanner::DiagnosticRun, false},
    {"diagnosticend", &Scanner::ServiceEnd, false},
    {"downloadbegin", &Scanner::DownloadBegin, false},
    {"downloadrun", &Scanner::ServiceRun, false},
    {"downloadend", &Scanner::ServiceEnd, false},
    {"getlog", &Scanner::GetLog, false},
    {"getdebuglog", &Scanner::GetLog, false},
    {"clearlog", &Scanner::ClearLog, false},
    {"eolreset", &Scanner::EolReset, false},
};

std::string Scanner::Do(const Element& command, std::string& reports)
{
    // The driver's functions may ask the module in turn: wait for them without the lock.
    if (command.name == "sessionend" || command.name == "interfaceclose")
        m_callbacks.Stop();
    std::unique_lock lock(m_lock);
    if (command.name == "interfaceopen")
        m_script = Script::Read();
    const std::string status = Handle(command, reports);
    // Others may ask the module meanwhile.
    const auto duration = m_script.durations.find(ScriptName(command));
    const int milliseconds = duration == m_script.durations.end() ? 0 : duration->second;
    lock.unlock();
    std::this_thread::sleep_for(std::chrono::milliseconds(milliseconds));
    return status;
}

std::string Scanner::ScriptName(const Element& command)
{
    if (command.name == "interfaceopen")
        m_flatbed = command.Get("devicetype") == "flatbed";
    return (m_flatbed ? "flatbed." : "") + command.name;
}

std::string Scanner::Handle(const Element& command, std::string& reports)
{
    std::string status;
    if (IsRefused(command, status))
        return status;
    for (const Command& known : kCommands) {
        if (command.name != known.name)
            continue;
        if (!m_online && !known.offline)
            return "disconnected";
        return (this->*known.handler)(command, reports);
    }
    OsLogError("unknown command...<%s>", command.name.c_str());
    return "fail";
}

bool Scanner::IsRefused(const Element& command, std::string& status)
{
    const std::string name = ScriptName(command);
    for (ScriptAnswer& answer : m_script.answers) {
        if (answer.command != name || answer.times == 0)
            continue;
        if (answer.times > 0)
            --answer.times;
        status = answer.status;
        return true;
    }
    return false;
}

std::string Scanner::PassThrough(const Element& command, std::string& reports)
{
    return command.children.empty() ? "fail" : Handle(command.children.front(), reports);
}

// ---- Opening ----

std::string Scanner::InterfaceOpen(const Element&, std::string& reports)
{
    m_online = true;
    if (!m_settings.Load(m_flatbed ? "flatbed" : m_script.inquiry)) {
        OsLogError("no such inquiry...<%s>", m_script.inquiry.c_str());
        return "fail";
    }
    m_settings.Add("ecdo", {"(none)"});
    m_settings.Add("ecdo", {std::begin(kDropoutColors), std::end(kDropoutColors)});
    reports += Tag("reportconfig", Tag("model", std::string(m_flatbed ? "Demo 1001" : "Demo 1000")) + Tag("wire", std::string("usb")) +
                                       Tag("serialnumber", ValueOf("serialnumber")));
    if (!m_flatbed && !m_script.accessory.empty())
        reports += Tag("reportresource", Tag("flatbed", m_script.accessory));
    reports += Tag("reportinterfaceopen", Tag("simulate", Tag("simulation", std::string("true"))));
    reports += Tag("reportinquiry", Tag("enum", Tag("id", std::string("language")) + Tag("value", std::string("en_usa"))));
    return "success";
}

std::string Scanner::GetVersionUser(const Element&, std::string& reports)
{
    reports += Tag("reportversionuser", Tag("versiondevicemanager", std::string("1.0")) +
                                            Tag("versionfirmware", std::string("1.2.3")) + Tag("versiondevice", std::string("1.0")));
    return "success";
}

std::string Scanner::QuerySupport(const Element&, std::string& reports)
{
    reports += Tag("reportversion", Tag("versionnumber", std::string("1020300")) + Tag("versiontext", std::string("simulated")));
    std::string inquiry = m_settings.Inquiry();
    const std::string feature = "<id>" + m_script.lacks + "</id>";
    if (const size_t at = inquiry.find(feature); at != inquiry.npos)
        inquiry.erase(at, feature.size());
    reports += Tag("reportinquiry", inquiry);
    return "success";
}

std::string Scanner::RegisterCallback(const Element& command, std::string&)
{
    const std::string& name = command.Get("callbackname");
    const auto function = reinterpret_cast<Callbacks::Function>(COsString::StrToFastHexIntPtr(command.Get("functionptr").c_str()));
    if (name.empty() || !function)
        return "fail";
    m_callbacks.Register(name, function, command.Get("userargumentptr"));
    for (const ScriptEvent& event : m_script.events) {
        if (event.name == "button" && name == "buttonevent")
            m_callbacks.Call(name, Tag("button", event.value), event.milliseconds, [this, button = event.value] {
                const std::lock_guard lock(m_lock);
                m_button = button;
            });
        else if (event.name != "button" && name == "connectionchange")
            Connect(event.name == "connected", event.milliseconds);
    }
    return "success";
}

void Scanner::Connect(bool online, int milliseconds)
{
    m_callbacks.Call("connectionchange", Tag("deviceonline", std::string(online ? "true" : "false")) + Tag("wire", std::string("usb")),
                     milliseconds, [this, online] {
                         const std::lock_guard lock(m_lock);
                         m_online = online;
                     });
}

// ---- Single values ----

std::string Scanner::ValueOf(const std::string& id) const
{
    if (const auto changed = m_values.find(id); changed != m_values.end())
        return changed->second;
    if (id == "serialnumber")
        return "12345678";
    if (id == "paperdetected")
        return Script::Read().steps.empty() ? "false" : "true";
    if (id == "iascanner")
        return "1.1.1.1";
    if (id == "meterfirstscan")
        return "2025/07/21 08:00:00.000";
    if (id == "timedate" || id == "timedateutc") {
        const time_t now = time(nullptr);
        tm parts = {};
        char text[32];
        strftime(text, sizeof text, "%Y/%m/%d %H:%M:%S.000", id == "timedate" ? localtime_r(&now, &parts) : gmtime_r(&now, &parts));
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

std::string Scanner::SetConfig(const Element& command, std::string& reports)
{
    // The accessory gets the machine's settings too, and leaves alone what isn't for it.
    if (!m_flatbed && !Check(command, {"devicetype"}, reports))
        return "fail";
    for (const Element& setting : command.children)
        m_values[setting.name] = setting.text;
    return "success";
}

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

std::string Scanner::GetMeter(const Element&, std::string& reports)
{
    std::string meters;
    for (const char* const id : {"meterfirstscan", "meterlampfront", "meterlamprear", "meterpagecount", "meterpower", "metertransport",
                                 "meterrearexit", "metertray"})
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

std::string Scanner::GetEcdo(const Element&, std::string& reports)
{
    std::string colors;
    for (const char* const color : kDropoutColors)
        colors += Tag("ecdo", std::string(color)) + Tag("text", std::string(color)) + Tag("algorithm", std::string("normal"));
    reports += Tag("reportecdo", colors);
    return "success";
}

// ---- Maintenance ----

std::string Scanner::GetLog(const Element& command, std::string& reports)
{
    char folder[512] = "/tmp";
    COsFile::GetTempDir(folder, sizeof folder);
    const std::string& type = command.Get("logtype");
    const std::string file = std::string(folder) + "/scannerlog_" + (type.empty() ? "debug" : type) + ".txt";
    const std::string text = "Simulated scanner\n" + (m_clearedlogs.contains(type) ? "" : "Pages: " + ValueOf("meterpagecount") + "\n");
    if (COsFile::WriteFile(file.c_str(), text.c_str()) != OS_STS_SUCCESS)
        return "fail";
    if (command.name == "getdebuglog")
        reports += Tag("reportdebuglog", CdataTag("logfilename", file));
    else
        reports += Tag("reportlog", Tag("logtype", type) + Tag("datafile", CdataTag("filename", file) +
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
    std::erase_if(m_values, [](const auto& value) { return value.first.starts_with("meter"); });
    return "success";
}

// Calibration, diagnostics and download are each begun, run and ended. A single diagnostic is begun and ended within others.
std::string Scanner::ServiceBegin(const Element& command, std::string&)
{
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
    if (!data || std::filesystem::file_size(data->Get("filename"), error) != std::strtoull(data->Get("datasize").c_str(), nullptr, 10) || error)
        return "fail";
    return ServiceBegin(command, reports);
}

std::string Scanner::DiagnosticRun(const Element& command, std::string& reports)
{
    if (ServiceRun(command, reports) != "success")
        return "invalidstate";
    const std::string& value = command.Get("diagnosticvalue");
    reports += Tag("reportdiagnostic", Tag("diagnostictype", command.Get("diagnostictype")) +
                                           (value.empty() ? "" : Tag("diagnosticvalue", value)));
    return "success";
}

// ---- Set-up ----

std::string Scanner::SetupBegin(const Element& command, std::string&)
{
    m_papersource = command.Get("papersource");
    if (command.Get("setupscan") == "true") {
        m_cameras.clear();
        m_windows.clear();
        m_order.clear();
    }
    return "success";
}

std::string Scanner::SetupEnd(const Element& command, std::string& reports)
{
    if (command.Get("cancel") == "true")
        m_windows.clear();
    std::string fields;
    for (const auto& [name, value] : Script::Read().setupend)
        fields += Tag(name, value);
    reports += Tag("reportsetupend", fields);
    return "success";
}

std::string Scanner::CreateCamera(const Element& command, std::string& reports)
{
    static const std::set<std::string> kOwn = {"cameratype", "cameraid", "illumination"};
    const std::string& type = command.Get("cameratype");
    if (type != "flatbed" && !m_settings.HasValue("cameratype", type))
        return "fail";
    if (!Check(command, kOwn, reports))
        return "fail";
    m_cameras.insert(command.Get("cameraid"));
    return "success";
}

std::string Scanner::WindowAdd(const Element& command, std::string& reports)
{
    static const std::set<std::string> kOwn = {"cameraid", "windowtype", "windowid", "findregions", "patchtogglestate"};
    const std::string& camera = command.Get("cameraid");
    if (!m_cameras.contains(camera) || !Check(command, kOwn, reports))
        return "fail";

    ScanWindow window = {.id = command.Get("windowid"), .view = {}, .cropping = command.Get("imagecroppingmode")};
    const auto number = [&](const char* name) { return atoi(command.Get(name).c_str()); };
    window.view.camera = camera;
    window.view.format = command.Get("imageformat");
    window.view.resolution = number("imageresolutionx");
    window.view.x = number("imageoffsetx");
    window.view.y = number("imageoffsety");
    window.view.width = number("imagewidth");
    window.view.height = number("imageheight");
    window.view.invert = command.Get("invertcolor") == "true";
    if (const std::string& compression = command.Get("compressionmode"); !compression.empty())
        window.compression = compression;
    window.quality = JpegQuality(command.Get("compressionjpegquality"));
    const bool bitonal = window.view.format == "bw";
    if (window.view.resolution <= 0 || window.view.format.empty() || window.compression == (bitonal ? "jpeg" : "group4")) {
        OsLogError("this window can't be scanned...<%s>", window.id.c_str());
        return "fail";
    }
    m_windows[window.id] = window;
    m_order.push_back(window.id);
    return "success";
}

std::string Scanner::SetWindowOrder(const Element& command, std::string&)
{
    m_order.clear();
    for (const Element& id : command.children) {
        if (!m_windows.contains(id.text))
            return "fail";
        m_order.push_back(id.text);
    }
    return "success";
}

// ---- Scan ----

// True while the lamps aren't ready, with a report of how long that takes.
bool Scanner::WarmUp(std::string& reports)
{
    using namespace std::chrono;
    const auto now = steady_clock::now();
    if (m_lampson == steady_clock::time_point())
        m_lampson = now;
    const auto left = m_lampson + seconds(m_script.lampseconds) - now;
    if (left <= steady_clock::duration::zero())
        return false;
    reports += Tag("reportlampstatus", Tag("lampwarmuptime", static_cast<long>(ceil<seconds>(left).count())));
    return true;
}

std::string Scanner::ScanBegin(const Element& command, std::string& reports)
{
    if (command.Get("notificationonly") == "true")
        return "success";
    if (m_feeder || m_order.empty())
        return "invalidstate";
    std::vector<ScriptAnswer> answers = std::move(m_script.answers);  // those that were used up stay so
    m_script = Script::Read();
    m_script.answers = std::move(answers);

    if (WarmUp(reports))
        return "lampswarming";

    // A source such as "adfflatbed" means the glass when the feeder is empty, if it has one of its own.
    const bool either = m_papersource.ends_with("flatbed") && m_settings.HasValue("papersource", m_papersource);
    const bool glass = m_flatbed || m_papersource == "flatbed" || (either && m_script.steps.empty());
    if (glass)
        m_script.steps = {Script::Page()};

    ScanOrder order;
    for (const std::string& id : m_order) {
        order.windows.push_back(m_windows[id]);
        if (glass)
            order.windows.back().view.camera = "flatbed";
    }
    order.buffers = atoi(command.Get("imagebuffercount").c_str());
    order.images = NumberOf("imagecount");
    order.sheets = glass ? 1 : NumberOf("sheetcount");
    order.pathwidth = glass ? 0 : m_settings.Largest("sheetwidth");
    if (const int enough = std::max(order.sheets, order.images); m_script.refills && enough > 0)
        m_script.steps.resize(enough, m_script.steps.front());
    m_feeder = std::make_unique<Feeder>(m_script, order, m_images, [this] { m_callbacks.Call("imageavailable", ""); });
    return "success";
}

std::string Scanner::ScanRequestStop(const Element&, std::string&)
{
    if (m_feeder)
        m_feeder->RequestStop();
    return "success";
}

std::string Scanner::GetOutput(const Element&, std::string& reports)
{
    if (!m_online)
        return "disconnected";
    if (!m_feeder)
        return "invalidstate";
    const std::string status = m_feeder->Fetch(reports);
    if (status == "disconnected") {
        m_online = false;
        Connect(false, 0);
    }
    return status;
}

std::string Scanner::ImageEnd(const Element& command, std::string&)
{
    return m_images.Release(command.Get("imagefilename")) ? "success" : "fail";
}

std::string Scanner::ScanEnd(const Element&, std::string& reports)
{
    m_feeder.reset();
    m_images.ReleaseAll();
    std::string counts = Tag("multifeedcount", 0) + Tag("patchcountfront", 0) + Tag("patchcountrear", 0);
    for (const auto& [name, value] : m_script.scanend)
        counts += Tag(name, value);
    reports += Tag("reportscanend", counts);
    return "success";
}
