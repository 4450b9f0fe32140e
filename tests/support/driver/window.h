#pragma once
// The simulated settings program as a test wants it: told line by line what to do, and everything that it got. See
// sim/pelmat/main.cpp. Documents come without line breaks and tabs. Make it after the front end.

#include <string>
#include <vector>

#include "tests/support/common/installation.h"

class OsTestWindow {
public:
    explicit OsTestWindow(const OsTestInstallation& installation);  // installs the program
    ~OsTestWindow();
    OsTestWindow(const OsTestWindow&) = delete;
    OsTestWindow& operator=(const OsTestWindow&) = delete;

    // The status of the front end's "uibegin", with a new program that has these lines before it.
    std::string Begin(const std::string& lines = "send <uiready></uiready>\nsend <uivisible></uivisible>",
                      const std::string& mode = "scan");
    // Lines of the script; the id of the latest task that the program was told to send.
    int Tell(const std::string& lines);

    // These wait, for 20 seconds at most; then they fail the test and give an empty text.
    std::string Ask(const std::string& requests);  // the first reply
    std::string Status(const std::string& request, const std::string& arguments = "");
    std::string Set(const std::string& id, const std::string& value);  // the first reply of "setvalue"
    std::string Reply(int id, size_t index = 0) const;
    std::string Await(const std::string& part) const;  // the first document that holds it

    std::string Value(const std::string& symbol);  // by its symbolic name
    void RegisterAll();                            // every setting of the catalogue
    std::vector<std::string> Documents() const;
    std::string Sockets() const;  // what the program found in ZOR_UISOCKETS; empty before it runs

private:
    const std::vector<std::string>& Lines() const;
    std::string Find(const std::string& part, size_t index, size_t next = 1) const;  // from that line on

    const std::string m_script;
    int m_fifo = -1;
    int m_id = 0;
    mutable std::vector<std::string> m_lines;  // of the program's log, as far as it was read
    mutable long m_logread = 0;
};
