#pragma once
// A scanning application as tests want it: it scans with the simulated scanner, and knows what the scanner's module and
// image processing were told meanwhile. One in a process.

#include <functional>
#include <map>
#include <string>

#include "tests/support/driver/module.h"

class OsTestFrontEnd {
public:
    OsTestFrontEnd() = default;
    ~OsTestFrontEnd();  // closes the interface
    OsTestFrontEnd(const OsTestFrontEnd&) = delete;
    OsTestFrontEnd& operator=(const OsTestFrontEnd&) = delete;

    // Until a session has begun. Options are further arguments of the open.
    void Open(const std::string& script = "", const std::string& options = "");

    // The reply, its status, and the content of its first element of a name.
    static std::string Send(const std::string& command, const std::string& arguments = "");
    static std::string Status(const std::string& command, const std::string& arguments = "");
    static std::string Element(const std::string& xml, const std::string& name);

    // The status of a changed setting, and a setting's current value.
    static std::string Set(const std::string& id, const std::string& value);
    static std::string Current(const std::string& id);

    // What a scan of this script delivers, from its begin to its end.
    std::string RunScan(const std::string& script);
    // One answer that isn't "not yet".
    static std::string Next();
    // Takes and ends images until something else comes: "front1 rear1 ... endofoutput". The number is the sheet's. Look sees
    // the reply of each image before the image is ended.
    static std::string TakeAll(const std::function<void(const std::string& reply)>& look = nullptr);
    static void EndImage(const std::string& reply);

    // How often the scanner's module ("") or image processing ("ziriv.", "drvlet.") was told that an image is done with.
    std::map<std::string, int> ImageEnds(const std::string& who = "") const;

    OsTestInstallation installation;
    OsTestModule module{installation, ""};
};
