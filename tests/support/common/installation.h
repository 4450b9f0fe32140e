#pragma once
// An installation of the suite that belongs to one test: its own brand name, so that its folders below /opt and /var are
// nobody else's. Everything is removed in the end. Make it before anything asks for a path, because paths are worked
// out once per process; each test runs in a process of its own.

#include <string>
#include <vector>

// A message of a log file, with the fields of its line.
struct OsTestLogLine {
    long counter;
    std::string unit;
    int line;
    long thread;
    char kind;  // A serious, E error, P progress, '.' anything else
    std::string text;
};

// What a program writes where no log can be kept: one file for the whole computer. Tests that come to it take turns
// (tests/order.cmake), and begin without it; what was there before comes back.
class OsTestLastResort {
public:
    static constexpr char kPath[] = "/tmp/zor.log";

    OsTestLastResort();
    ~OsTestLastResort();
    OsTestLastResort(const OsTestLastResort&) = delete;
    OsTestLastResort& operator=(const OsTestLastResort&) = delete;
    bool Holds(const std::string& text) const;
};

class OsTestInstallation {
public:
    // Lines of the common constants file, such as "UseDebugIni=no\n".
    explicit OsTestInstallation(const std::string& constants = "");
    ~OsTestInstallation();  // shows the last errors of the logs when the test has failed
    OsTestInstallation(const OsTestInstallation&) = delete;
    OsTestInstallation& operator=(const OsTestInstallation&) = delete;

    const std::string& Brand() const { return m_brand; }
    std::string Opt(const std::string& path = "") const { return "/opt/" + m_brand + path; }  // programs and libraries
    std::string Var(const std::string& path = "") const { return "/var/" + m_brand + path; }  // data and logs

    // Links the built libraries and programs of a model, simulated ones too, into the installation.
    void AddModel(const std::string& model = "zor_pilvo") const;
    // Image processing for the model: the library, and the program that runs it apart.
    void AddProcessing(bool apart = true, const std::string& model = "zor_pilvo") const;
    void AddSettingsProgram(const std::string& model = "zor_pilvo") const;

    // The log files (*.log) that exist, and everything that stands in them, file by file.
    std::vector<std::string> LogFiles() const;
    std::vector<OsTestLogLine> Log() const;
    bool IsLogged(const std::string& part) const;

    // Makes a file and its folders; an empty text makes an empty file.
    static void Write(const std::string& path, const std::string& text = "");
    static std::string Read(const std::string& path);
    static std::vector<OsTestLogLine> ReadLog(const std::string& file);

private:
    void ShowErrors() const;

    std::string m_brand;
};
