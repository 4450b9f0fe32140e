#pragma once
// A computer of its own for one test or benchmark (tools/sandbox), in which velmond and tarnix may run: the suite is
// installed under its real brand, and kUser is logged in. The test itself is root.
//
// Make it first: outside a sandbox, its constructor starts the running test again inside one and never returns.
//
//     OsTestSandbox box;
//     box.BindButtons({{1, box.Script("scan", "echo $USER >>/tmp/pressed")}});
//     box.StartScanner({"--usb"});
//     const auto service = box.StartService();
//     ASSERT_TRUE(box.WaitForRegistration());
//     box.Tell("press 1");
//     EXPECT_TRUE(box.WaitForText("/tmp/pressed", "anna"));

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "tests/support/common/command.h"

class OsTestSandbox {
public:
    using Words = std::vector<std::string>;
    using Running = std::unique_ptr<OsTestCommand>;

    static inline const std::string kUser = "anna";
    static inline const std::string kHome = "/home/COMPANY/anna";  // as a directory service has it
    static inline const std::string kRoot = "root";                // as through kUser's sudo

    static inline const std::string kService = "/opt/pilvo/velmond/velmond";
    static inline const std::string kConnect = "/opt/pilvo/zor_pilvo/tarnix";
    static inline const std::string kLibraries = "/opt/pilvo/zor_pilvo/lib/";
    static inline const std::string kDriver = kLibraries + "driver.so";
    static inline const std::string kScanPages = "/run/bin/scanpages";
    static inline const std::string kWatchScanner = "/run/bin/watchscanner";

    static inline const std::string kLists = "/var/pilvo/common/velmond/lists/";
    static inline const std::string kFilters = "/var/pilvo/common/velmond/filters/";
    static inline const std::string kOnline = kLists + "online";
    static inline const std::string kPnpList = kLists + "zor_pilvo.pnp.list";
    static inline const std::string kEvents = kLists + "zor_pilvo.events";
    static inline const std::string kFilter = kFilters + "zor_pilvo.filter";
    static inline const std::string kButtons = kFilters + "zor_pilvo.buttons";
    static inline const std::string kScript = "/tmp/script";    // the scanner's: sim/device/script.h
    static inline const std::string kTasks = kScript + ".log";  // what scanner and simulated libraries were sent

    // hurried: the monitor's pauses are short, presses aren't debounced, and the logs are detailed.
    explicit OsTestSandbox(bool hurried = true);
    ~OsTestSandbox();  // fails the test for each report of a sanitizer; shows the logs' ends when it has failed
    OsTestSandbox(const OsTestSandbox&) = delete;
    OsTestSandbox& operator=(const OsTestSandbox&) = delete;

    // ---- The computer ----

    static void AddUser(const std::string& name, const std::string& home = "");  // empty: /home/<name>
    static void Login(const std::string& name);                                  // makes him when he is missing
    static void LogoutAll();
    // A setting of dsIdentity, for every program and library that starts from now on.
    void Set(const std::string& name, const std::string& value);
    static void UseLegacyModel();  // the model's libraries become those of the legacy kind

    // ---- Programs. Words may begin with NAME=value; the test's own environment is handed on ----

    static Running Start(const std::string& user, const Words& words, bool terminal = false);
    static int Run(const std::string& user, const Words& words, std::string* output = nullptr);
    // velmond -d, once it is online.
    static Running StartService(const std::string& user = kUser);
    // Milliseconds in which a service must end that something holds up: two seconds, and more while the machine is so busy
    // that an idle one takes long. It starts one, so call it before.
    static int StopLimit();
    // watchscanner, once it listens. It prints "connected", "button 1", "disconnected", ..., a line each.
    static Running StartWatcher(const std::string& user = kUser);
    static std::vector<pid_t> Find(const std::string& program);  // the living processes of that path

    // ---- The simulated scanner; it must run as the user of those who look for it on USB, and before them ----

    void StartScanner(const Words& options, const std::string& user = kUser);
    std::string Tell(const std::string& line);  // what it prints before its "ok"
    // Until it has a registration whose body holds the text.
    bool WaitForRegistration(const std::string& text = "{");

    // ---- Files ----

    struct Button {
        int number;
        std::string program;
        Words arguments;
        std::string text = "Scan";
    };
    static void BindButtons(const std::vector<Button>& buttons, const std::string& owner = kUser);
    // A shell script that everybody may run; its path.
    static std::string Script(const std::string& name, const std::string& lines);
    static void Write(const std::string& path, const std::string& text, const std::string& owner = kUser, int mode = 0644);
    static std::string Read(const std::string& path);
    static bool WaitForText(const std::string& path, const std::string& text, int ms = kTestPatienceMs);
    static std::string Logs();  // of all programs
    static bool WaitForLog(const std::string& text, int ms = kTestPatienceMs);

private:
    std::map<std::string, std::string> m_settings;
    Running m_scanner;
};
