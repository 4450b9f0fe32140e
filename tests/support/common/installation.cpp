/*
 * Gives a test its own folders below /opt and /var, named after the process id, links built files
 * into them and reads back the logs. The constructor first clears what dead processes left and
 * then fixes the environment; the destructor prints the last errors of a failed test before it
 * deletes both folders. Questions about the logs go through LogFiles and ReadLog to Log, which
 * reads the files afresh at each call. The last-resort class works on one fixed file instead,
 * which it sets aside and puts back.
 */
#include "tests/support/common/installation.h"

#include <gtest/gtest.h>
#include <pwd.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <sstream>

// In the same folder as the file itself, so that rename needn't cross file systems.
static const std::string kLastResortBefore = std::string(OsTestLastResort::kPath) + ".before";

OsTestLastResort::OsTestLastResort()
{
    // Fails without effect when there is no such file; the test then begins without one all the
    // same.
    rename(kPath, kLastResortBefore.c_str());
}

OsTestLastResort::~OsTestLastResort()
{
    // Drops what the test wrote. If nothing was set aside, the rename after it fails and the path
    // stays free.
    unlink(kPath);
    rename(kLastResortBefore.c_str(), kPath);
}

bool OsTestLastResort::Holds(const std::string& text) const
{
    return OsTestInstallation::Read(kPath).find(text) != std::string::npos;
}

// What tests that crashed left behind.
static void RemoveDeadInstallations()
{
    // With an error code, a root that can't be listed is skipped instead of throwing.
    std::error_code error;
    // The process id is read back from the name: zortest1234 goes when signal 0, which is only a
    // question, can't be sent to process 1234.
    for (const char* const root : {"/opt", "/var"})
        for (const auto& entry : std::filesystem::directory_iterator(root, error))
            if (pid_t pid = 0; sscanf(entry.path().filename().c_str(), "zortest%d", &pid) == 1 && kill(pid, 0) != 0)
                std::filesystem::remove_all(entry.path(), error);
}

OsTestInstallation::OsTestInstallation(const std::string& constants) : m_brand("zortest" + std::to_string(getpid()))
{
    RemoveDeadInstallations();
    setenv("ZOR_COMPANYNAMESHORT", m_brand.c_str(), 1);
    // Folders, owners, modes and languages depend on these, and they differ from machine to machine.
    umask(022);
    setenv("TERM", "xterm", 1);
    setenv("LANG", "en_US.UTF-8", 1);
    const passwd* const user = getpwuid(geteuid());
    setenv("ZOR_USERNAME", user ? user->pw_name : "root", 1);
    if (!constants.empty())
        Write(Opt("/common/const.ini"), constants);
}

OsTestInstallation::~OsTestInstallation()
{
    // Has to come before the folders go, because the messages are read from the log files.
    if (testing::Test::HasFailure())
        ShowErrors();
    std::error_code error;
    std::filesystem::remove_all(Opt(), error);
    std::filesystem::remove_all(Var(), error);
}

void OsTestInstallation::AddModel(const std::string& model) const
{
    // The files are those of zor_pilvo whatever the model is called; only the folder that gets the
    // links bears the given name.
    const std::filesystem::path built = std::filesystem::path(SUITE_BUILD_DIR) / "model" / "zor_pilvo" / "lib";
    const std::filesystem::path installed = Opt("/" + model + "/lib");
    std::filesystem::create_directories(installed);
    // Throws when a link of that name exists, so a model can't be added twice.
    for (const auto& file : std::filesystem::directory_iterator(built))
        std::filesystem::create_symlink(file.path(), installed / file.path().filename());
}

void OsTestInstallation::AddProcessing(bool apart, const std::string& model) const
{
    const std::filesystem::path built = SUITE_BUILD_DIR "/processing";
    const std::filesystem::path installed = Opt("/" + model + "/lib");
    // Makes no folders: the model's lib must be there already, as AddModel leaves it.
    std::filesystem::create_symlink(built / "ziriv.so", installed / "ziriv.so");
    if (apart)
        std::filesystem::create_symlink(built / "quarn", installed / "quarn");
}

void OsTestInstallation::AddSettingsProgram(const std::string& model) const
{
    std::filesystem::create_symlink(SUITE_BUILD_DIR "/settings/pelmat", Opt("/" + model + "/lib/pelmat"));
}

std::vector<std::string> OsTestInstallation::LogFiles() const
{
    std::vector<std::string> files;
    std::error_code error;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(Var(), error))
        if (entry.path().extension() == ".log" && entry.is_regular_file(error))
            files.push_back(entry.path());
    // Folders are listed in no particular order; sorted paths give Log the same order each time.
    std::sort(files.begin(), files.end());
    return files;
}

std::vector<OsTestLogLine> OsTestInstallation::Log() const
{
    std::vector<OsTestLogLine> lines;
    for (const std::string& file : LogFiles())
        for (OsTestLogLine& line : ReadLog(file))
            lines.push_back(std::move(line));
    return lines;
}

void OsTestInstallation::ShowErrors() const
{
    // The type is that of std::ssize, because std::min wants both of its arguments alike.
    constexpr ptrdiff_t kLines = 20;
    constexpr int kLength = 300;
    std::vector<OsTestLogLine> errors = Log();
    std::erase_if(errors, [](const OsTestLogLine& line) { return line.kind != 'A' && line.kind != 'E'; });
    // Of 25 errors the first 5 are left out; of 3 all are shown, since the minimum keeps the start
    // from falling before the beginning.
    for (auto line = errors.end() - std::min(kLines, std::ssize(errors)); line != errors.end(); ++line)
        printf("==== %s %d: %.*s\n", line->unit.c_str(), line->line, kLength, line->text.c_str());
}

bool OsTestInstallation::IsLogged(const std::string& part) const
{
    const std::vector<OsTestLogLine> lines = Log();
    return std::any_of(lines.begin(), lines.end(),
                       [&](const OsTestLogLine& line) { return line.text.find(part) != std::string::npos; });
}

void OsTestInstallation::Write(const std::string& path, const std::string& text)
{
    std::filesystem::create_directories(std::filesystem::path(path).parent_path());
    std::ofstream(path, std::ios::binary) << text;
}

std::string OsTestInstallation::Read(const std::string& path)
{
    // A file that can't be opened reads as an empty text, just like an empty file.
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

// A line that doesn't begin like one belongs to the message before it.
std::vector<OsTestLogLine> OsTestInstallation::ReadLog(const std::string& file)
{
    std::vector<OsTestLogLine> lines;
    std::istringstream text(Read(file));
    for (std::string line; std::getline(text, line);) {
        if (line.ends_with('\r'))
            line.pop_back();
        OsTestLogLine entry{};
        // Room for the 32 characters that the format allows and the closing zero.
        char unit[33];
        int begin = 0;
        // The starred fields are read over and %n isn't counted, which leaves five. %n gives the
        // place where the message's text begins.
        if (sscanf(line.c_str(), "%5ld %*d %32s %d %*d T%ld S%*d V%c %n", &entry.counter, unit, &entry.line, &entry.thread,
                   &entry.kind, &begin) == 5 &&
            begin > 0) {
            entry.unit = unit;
            entry.text = line.substr(begin);
            lines.push_back(entry);
        } else if (!lines.empty()) {
            // Lines before the first message have nothing to belong to and are dropped.
            lines.back().text += "\n" + line;
        }
    }
    return lines;
}
