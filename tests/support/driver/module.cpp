/*
 * Connects a test with the simulated scanner's module through files beside one path: the script
 * itself, an ".off" file as the flatbed's switch, and a ".log" that is read back. The constructor
 * writes the script before it puts the path into the environment. Tasks remembers in m_taken how
 * much of the log it has handed out.
 */
#include "tests/support/driver/module.h"

#include <cstdlib>
#include <filesystem>
#include <sstream>
#include <utility>

OsTestModule::OsTestModule(const OsTestInstallation& installation, const std::string& script)
    : m_installation(installation), m_script(installation.Var("/script"))
{
    m_installation.AddModel();
    SetScript(script);
    setenv("ZOR_SIMSCRIPT", m_script.c_str(), 1);
}

void OsTestModule::SetScript(const std::string& script) const
{
    OsTestInstallation::Write(m_script, script);
}

// A copy: through a link the process would take it for the same library.
void OsTestModule::AddFlatbed(const std::string& model) const
{
    const std::filesystem::path folder = m_installation.Opt("/" + model + "/lib");
    std::filesystem::create_directories(folder);
    std::filesystem::copy_file(SUITE_BUILD_DIR "/model/zor_pilvo/lib/device.so", folder / "device.so");
}

void OsTestModule::SwitchFlatbed(bool on) const
{
    if (on)
        std::filesystem::remove(m_script + ".off");
    else
        OsTestInstallation::Write(m_script + ".off", "");
}

std::vector<std::string> OsTestModule::Tasks(bool content) const
{
    const std::string log = Log();
    // The exchange gives the former length and stores the new one: after a log of 120 characters
    // the next call starts at 120.
    std::istringstream lines(log.substr(std::exchange(m_taken, log.size())));
    std::vector<std::string> tasks;
    for (std::string line; std::getline(lines, line);) {
        const size_t blank = line.find(' ');
        // A line without a blank comes whole either way.
        tasks.push_back(line.substr(0, content && blank + 1 < line.size() ? line.size() : blank));
    }
    return tasks;
}

std::string OsTestModule::Log() const
{
    return OsTestInstallation::Read(m_script + ".log");
}
