#pragma once
// Connects a scanner: the model's device-event library does it, and is loaded anew for each attempt. The results are the
// program's. An interactive connection guides the user, and is repeated as long as he wants.

#include <string>

#include "apps/tarnix/trx_cdata.h"
#include "apps/tarnix/trx_cprompt.h"
#include "os/monitor/os_eventlibrary.h"

class CDevice {
public:
    CDevice(const CPrompt& prompt, const CData& data);

    int ConnectUsb(bool interactive);
    int ConnectNetwork(const std::string& pairingid, bool interactive);  // without an id it asks for one

private:
    // An empty pairing id means USB.
    int Connect(const char* caller, const std::string& pairingid, bool interactive, bool& again);
    std::string AskPairingId(const std::string& given) const;
    std::string FailureText(EOSSTS status, const std::string& pairingid) const;

    EOSSTS SendConnection(const std::string& pairingid);
    EOSSTS Load();
    EOSSTS SendCommand(const std::string& command, const std::string& value = "");

    const CPrompt& m_prompt;
    const CData& m_data;
    OsEventLibrary m_library;
};
