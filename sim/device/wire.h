#pragma once
// The module with ZOR_SIMWIRE=1: in the place of its own Scanner it has the one of the program sim/scanner, through the
// transport. Only callbacks stay here, and the answers while the scanner is away.

#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "os/usb/os_cosusb.h"
#include "sim/device/callbacks.h"
#include "sim/device/element.h"
#include "sim/device/images.h"

class WireScanner {
public:
    // As Scanner::Do.
    std::string Do(const Element& command, std::string& reports);

private:
    // Whether the scanner is there, and where.
    struct Link {
        bool online = true;
        std::string wire;
        int changes = 0;  // of online
    };

    std::string Open(const Element& command, std::string& reports);
    EOSSTS OpenTransport(const std::string& config);
    std::string Forward(const Element& command, std::string& reports);
    std::string AnswerAlone(const Element& command, const std::string& refusal);
    void Settle(const std::string& command, const std::string& status);
    void Unlock();

    std::string Exchange(const std::string& command, const std::string& content, std::string& reports);
    bool ReadReply(std::string& reply);
    bool ReadImage(std::string& report);
    size_t Read(EOSUSBIOCTL pipe, size_t most);

    static EOSSTS ConnectionChanged(void* callback);
    void SetOnline(bool online);
    Link CurrentLink();
    std::string Lost(const Link& before);

    Callbacks m_callbacks;
    Images m_images;
    std::mutex m_linklock;  // short: the transport's threads take it
    Link m_link;

    std::mutex m_lock;      // covers an exchange, and what follows
    std::string m_opening;  // the content of the driver's interfaceopen
    int m_opened = 0;       // the link's changes when the scanner got it
    bool m_locked = false;
    bool m_resourcelock = false;
    bool m_resourcebegin = false;
    std::map<std::string, std::string> m_names;  // what the scanner calls each image
    std::vector<unsigned char> m_piece;
    std::unique_ptr<COsUsb> m_usb;
};
