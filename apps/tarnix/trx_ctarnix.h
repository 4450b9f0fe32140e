#pragma once
// The connection program: it connects a scanner of its family to this computer, by USB or by its pairing id.

#include <cstdint>
#include <string>

#include "apps/tarnix/trx_cdata.h"
#include "apps/tarnix/trx_cdevice.h"
#include "apps/tarnix/trx_cprompt.h"

enum EACTION : int32_t {
    TRX_ACTION_UNDEFINED = 0,
    TRX_ACTION_NORMAL = 1,  // connect
    TRX_ACTION_USAGE = 2,
};

int TrxMain(int argc, const char** argv);

class CTarnix {
public:
    int Run(int argc, const char** argv);

private:
    int ParseArguments(int argc, const char** argv);
    int TakeLanguage(const char* tag);
    void SetAction(EACTION action);
    int Fail(int result) const;
    void PrintUsage() const;
    void AskConnectionType();
    int Connect();

    EACTION m_action = TRX_ACTION_UNDEFINED;
    bool m_interactive = false;
    bool m_network = false;
    bool m_usb = false;
    std::string m_pairingid;  // or the scanner's address
    std::string m_language;   // empty: that of LANG

    CData m_data;
    CPrompt m_prompt;
    CDevice m_device{m_prompt, m_data};
};
