#pragma once
// The simulated scanner with the commands of its module. A handler answers the status word of the reply and adds reports.

#include <chrono>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <set>
#include <string>
#include <vector>

#include "sim/device/callbacks.h"
#include "sim/device/colors.h"
#include "sim/device/element.h"
#include "sim/device/feeder.h"
#include "sim/device/script.h"
#include "sim/device/settings.h"

class Scanner {
public:
    Scanner() = default;
    // One behind a wire has no driver to call back; ready is told instead when an image has come.
    Scanner(std::string serial, std::function<void()> ready) : m_serial(std::move(serial)), m_ready(std::move(ready)) {}

    std::string Do(const Element& command, std::string& reports);
    // The command as the script and its log call it.
    std::string ScriptName(const Element& command);
    static bool WorksOffline(const std::string& command);
    void GiveUpScan();  // its driver is gone

private:
    using Handler = std::string (Scanner::*)(const Element&, std::string&);
    struct Command {
        const char* name;
        Handler handler;
        bool offline;  // works without the scanner
    };
    static const Command kCommands[];

    std::string Handle(const Element& command, std::string& reports);

    std::string Accept(const Element&, std::string&) { return "success"; }
    std::string PassThrough(const Element& command, std::string& reports);
    std::string InterfaceOpen(const Element& command, std::string& reports);
    std::string QuerySupport(const Element& command, std::string& reports);
    std::string GetVersionUser(const Element& command, std::string& reports);
    std::string RegisterCallback(const Element& command, std::string& reports);

    std::string GetConfig(const Element& command, std::string& reports);
    std::string SetConfig(const Element& command, std::string& reports);
    std::string SortConfig(const Element& command, std::string& reports);
    std::string GetMeter(const Element& command, std::string& reports);
    std::string GetSerialNumber(const Element& command, std::string& reports);
    std::string GetCartridgeDetected(const Element& command, std::string& reports);
    std::string GetConsumableMeters(const Element& command, std::string& reports);
    std::string GetOcpButton(const Element& command, std::string& reports);
    std::string GetEcdo(const Element& command, std::string& reports);
    std::string GetLog(const Element& command, std::string& reports);
    std::string ClearLog(const Element& command, std::string& reports);
    std::string EolReset(const Element& command, std::string& reports);
    std::string ServiceBegin(const Element& command, std::string& reports);
    std::string ServiceRun(const Element& command, std::string& reports);
    std::string ServiceEnd(const Element& command, std::string& reports);
    std::string CalibrateBegin(const Element& command, std::string& reports);
    std::string DownloadBegin(const Element& command, std::string& reports);
    std::string DiagnosticRun(const Element& command, std::string& reports);

    std::string SetupBegin(const Element& command, std::string& reports);
    std::string SetupEnd(const Element& command, std::string& reports);
    std::string CreateCamera(const Element& command, std::string& reports);
    std::string WindowAdd(const Element& command, std::string& reports);
    std::string SetWindowOrder(const Element& command, std::string& reports);
    std::string ScanBegin(const Element& command, std::string& reports);
    std::string ScanRequestStop(const Element& command, std::string& reports);
    std::string ScanEnd(const Element& command, std::string& reports);
    std::string GetOutput(const Element& command, std::string& reports);
    std::string ImageEnd(const Element& command, std::string& reports);

    // Whether every setting of a command is known; the names that belong to the command itself are not asked for.
    bool Check(const Element& command, const std::set<std::string>& own, std::string& reports) const;
    std::string ValueOf(const std::string& id) const;
    int NumberOf(const std::string& id) const;
    void Connect(bool online, int milliseconds);
    void WatchSwitch(bool on);
    bool IsOnline() const { return m_online && !(m_flatbed && ScriptIsFlatbedOff()); }
    bool WarmUp(std::string& reports);

    const std::string m_serial = "12345678";
    const std::function<void()> m_ready = [this] { m_callbacks.Call("imageavailable", ""); };
    std::mutex m_lock;
    Script m_script;
    Settings m_settings;
    Callbacks m_callbacks;
    CustomColors m_colors;
    bool m_flatbed = false;  // an accessory with a module of its own
    bool m_online = true;
    std::map<std::string, std::string> m_values;  // settings and meters that the driver has changed
    std::multiset<std::string> m_services;        // that are open: calibrate, diagnostic, download
    std::set<std::string> m_clearedlogs;
    std::set<std::string> m_cameras;
    std::map<std::string, ScanWindow> m_windows;
    std::vector<std::string> m_order;
    std::string m_papersource;
    std::string m_button = "0";
    std::chrono::steady_clock::time_point m_lampson = {};
    Images m_images;
    std::unique_ptr<Feeder> m_feeder;
};
