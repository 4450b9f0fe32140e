#pragma once
// The simulated scanner's module as a test wants it: a script, and what the module was told. See sim/device/script.h.

#include <string>
#include <vector>

#include "tests/support/common/installation.h"

class OsTestModule {
public:
    // Installs the module and its script. Make it before the services start.
    OsTestModule(const OsTestInstallation& installation, const std::string& script);

    void SetScript(const std::string& script) const;
    // A second module, for a flatbed accessory, in a model folder of its own.
    void AddFlatbed(const std::string& model) const;
    void SwitchFlatbed(bool on) const;

    // The tasks since the last call, as "command content" or the command alone.
    std::vector<std::string> Tasks(bool content = false) const;
    std::string Log() const;  // all of them, a line for each, with those of image processing

private:
    const OsTestInstallation& m_installation;
    const std::string m_script;
    mutable size_t m_taken = 0;  // of the log
};
