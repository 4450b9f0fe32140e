/*
 * Leads the simulated settings program through a named pipe and learns what it got from the log
 * that it writes. Begin makes a new pipe, puts the first lines in and has the front end start the
 * program; Tell adds lines later and counts the tasks among them. Ask, Reply and Await all end in
 * Find, which reads the log again and again until a document fits. The count in m_id must agree
 * with the program's own, because replies are found by it.
 */
#include "tests/support/driver/window.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <sstream>
#include <thread>

#include "tests/support/common/command.h"
#include "tests/support/driver/frontend.h"

// The id is padded to 20 digits: 7 gives reply='00000000000000000007'. With its closing quote it
// can't match a part of another number.
static std::string ReplyTo(int id)
{
    char attribute[64];
    snprintf(attribute, sizeof attribute, " reply='%020d'", id);
    return attribute;
}

OsTestWindow::OsTestWindow(const OsTestInstallation& installation) : m_script(installation.Var("/window"))
{
    installation.AddSettingsProgram();
    setenv("ZOR_SIMUISCRIPT", m_script.c_str(), 1);
}

OsTestWindow::~OsTestWindow()
{
    if (m_fifo >= 0)
        close(m_fifo);
}

// A new pipe each time: what the former program left unread is not for this one.
std::string OsTestWindow::Begin(const std::string& lines, const std::string& mode)
{
    if (m_fifo >= 0)
        close(m_fifo);
    unlink(m_script.c_str());
    // The log goes with the pipe, so that reading from position 0 doesn't meet the former
    // program's documents.
    unlink((m_script + ".log").c_str());
    EXPECT_EQ(mkfifo(m_script.c_str(), 0600), 0);
    // Opened for both directions, a pipe on Linux neither blocks here nor fails on a write while
    // the program isn't there yet. The lines wait in it.
    m_fifo = open(m_script.c_str(), O_RDWR | O_CLOEXEC);
    m_id = 0;
    m_lines.clear();
    m_logread = 0;
    Tell(lines);
    return OsTestFrontEnd::Status("uibegin", "<mode>" + mode + "</mode>");
}

int OsTestWindow::Tell(const std::string& lines)
{
    const std::string text = lines + "\n";
    std::istringstream each(text);
    // Each comparison adds 0 or 1: after "send a" and "post b" a new program's count is 2, and a
    // line with another first word leaves it alone.
    for (std::string line; std::getline(each, line);)
        m_id += line.starts_with("send ") || line.starts_with("post ") || line.starts_with("time ") ||
                line.starts_with("answer ");
    EXPECT_EQ(write(m_fifo, text.data(), text.size()), static_cast<ssize_t>(text.size()));
    return m_id;
}

std::string OsTestWindow::Ask(const std::string& requests)
{
    const size_t before = std::max<size_t>(Lines().size(), 1);  // a long walk gets very many documents
    return Find(ReplyTo(Tell("post " + requests)), 0, before);
}

std::string OsTestWindow::Status(const std::string& request, const std::string& arguments)
{
    return OsTestFrontEnd::Element(Ask("<" + request + ">" + arguments + "</" + request + ">"), "status");
}

std::string OsTestWindow::Set(const std::string& id, const std::string& value)
{
    return Ask("<setvalue><id>" + id + "</id><value>" + value + "</value></setvalue>");
}

std::string OsTestWindow::Value(const std::string& symbol)
{
    return OsTestFrontEnd::Element(Ask("<getvalues><id>" + symbol + "</id></getvalues>"), "value");
}

void OsTestWindow::RegisterAll()
{
    const auto fields = [](const std::string& line) {
        std::vector<std::string> all;
        std::istringstream each(line);
        // An empty last field is lost here, which is why the column is checked against the row's
        // size below.
        for (std::string field; std::getline(each, field, '\t');)
            all.push_back(field);
        return all;
    };
    std::istringstream catalogue(OsTestInstallation::Read(SUITE_SOURCE_DIR "/db/data/capabilities.tsv"));
    std::string line, ids;
    std::getline(catalogue, line);
    const std::vector<std::string> heads = fields(line);
    const size_t keyword = static_cast<size_t>(std::ranges::find(heads, "keyword_c") - heads.begin());
    while (std::getline(catalogue, line))
        if (const std::vector<std::string> row = fields(line); keyword < row.size() && !row[keyword].empty())
            ids += "<id>" + row[keyword] + "</id>";
    EXPECT_FALSE(ids.empty());
    EXPECT_EQ(Status("register", ids), "success");
}

std::string OsTestWindow::Reply(int id, size_t index) const
{
    return Find(ReplyTo(id), index);
}

std::string OsTestWindow::Await(const std::string& part) const
{
    return Find(part, 0);
}

std::string OsTestWindow::Find(const std::string& part, size_t index, size_t next) const
{
    using Clock = std::chrono::steady_clock;
    // Once a test has failed, a second is enough; otherwise each further step would wait its full
    // time.
    const std::chrono::milliseconds patience(testing::Test::HasFailure() ? 1000 : kTestPatienceMs);
    size_t seen = 0;
    for (const auto deadline = Clock::now() + patience; Clock::now() < deadline;) {
        // The position is kept between the rounds, so a line is counted once. Index 0 is the first
        // match, 1 the second.
        for (const std::vector<std::string>& lines = Lines(); next < lines.size(); ++next)
            if (lines[next].find(part) != std::string::npos && seen++ == index)
                return lines[next];
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    ADD_FAILURE() << "the settings program got no document with " << part;
    return "";
}

// Only whole ones: the program may be writing.
const std::vector<std::string>& OsTestWindow::Lines() const
{
    std::ifstream log(m_script + ".log");
    log.seekg(m_logread);
    // A last line without its line break sets eof and is dropped. From "abc" with a break and "de"
    // without one, 4 characters count as read, and "de" is read again next time.
    for (std::string line; std::getline(log, line) && !log.eof();) {
        m_logread += static_cast<long>(line.size()) + 1;
        m_lines.push_back(std::move(line));
    }
    return m_lines;
}

std::vector<std::string> OsTestWindow::Documents() const
{
    std::vector<std::string> lines = Lines();
    if (!lines.empty())
        lines.erase(lines.begin());
    return lines;
}

std::string OsTestWindow::Sockets() const
{
    std::ifstream log(m_script + ".log");
    std::string line;
    return std::getline(log, line) && !log.eof() ? line : "";
}
