#pragma once
// A scanning application as tests want it: it scans with the simulated scanner, and knows what the scanner's module and image
// processing were told meanwhile. See sim/device/script.h. One in a process.

#include <map>
#include <string>

#include "tests/support/common/installation.h"

class OsTestFrontEnd {
public:
    OsTestFrontEnd();
    ~OsTestFrontEnd();  // closes the interface
    OsTestFrontEnd(const OsTestFrontEnd&) = delete;
    OsTestFrontEnd& operator=(const OsTestFrontEnd&) = delete;

    // Until a session has begun. Options are further arguments of the open.
    void Open(const std::string& script = "", const std::string& options = "");

    // The reply, its status, and the content of its first element of a name.
    static std::string Send(const std::string& command, const std::string& arguments = "");
    static std::string Status(const std::string& command, const std::string& arguments = "");
    static std::string Element(const std::string& xml, const std::string& name);

    // What a scan of this script delivers, from its begin to its end.
    std::string RunScan(const std::string& script);
    // One answer that isn't "not yet".
    static std::string Next();
    // Takes and ends images until something else comes: "front1 rear1 ... endofoutput". The number is the sheet's.
    static std::string TakeAll();
    static void EndImage(const std::string& reply);

    void SetScript(const std::string& text) const { OsTestInstallation::Write(m_script, text); }
    std::string Log() const { return OsTestInstallation::Read(m_script + ".log"); }
    // How often the scanner's module ("") or image processing ("ziriv.", "drvlet.") was told that an image is done with.
    std::map<std::string, int> ImageEnds(const std::string& who = "") const;

    OsTestInstallation installation;

private:
    const std::string m_script;
};
