#pragma once
// The simulated scanner on a real wire: the program sim/scanner, whose main.cpp tells the lines that it takes. The fixture
// installs the model unless it is there, and sets the environment in which the transport and the module find this scanner.
// Make it after an OsTestModule, whose script it follows, and before any services or OsTestProcess start.

#include <sys/types.h>

#include <string>

#include "tests/support/common/installation.h"

// What `stream` sends at a place.
constexpr unsigned char OsTestStreamByte(size_t offset)
{
    return static_cast<unsigned char>(offset % 251);
}

class OsTestScanner {
public:
    struct Options {
        bool usb = false;      // alone: found by the legacy probe
        bool openusb = false;  // with USB: through the stand-in for libopenusb
        bool net = false;      // found in the model's list file, which the scanner writes; USB too, then
        bool tls = false;
        bool unplugged = false;
        bool service = false;  // a real service writes the lists: no list, no forced probe, no stand-ins in the installation
        std::string serial = "10000001";
        std::string address;  // empty: one in 127.0.0.0/8 that is made of the test's process id
    };

    // The USB bus is umockdev's.
#ifdef __SANITIZE_THREAD__
    // The sanitizer knows no names in a library that is loaded after its first finding, and suppressions go by names.
    static constexpr char kPreloads[] = "libumockdev-preload.so.0:libusb-1.0.so.0";
#else
    static constexpr char kPreloads[] = "libumockdev-preload.so.0";
#endif

    // USB needs these: starts the test program again with them, unless it has them. The constructor calls this; call it
    // earlier where the test does something before that must not be done twice.
    static void Preload();

    OsTestScanner(const OsTestInstallation& installation, Options options);
    ~OsTestScanner();
    OsTestScanner(const OsTestScanner&) = delete;
    OsTestScanner& operator=(const OsTestScanner&) = delete;

    // Sends a line and waits for its "ok"; the test fails without one. What the scanner printed before it.
    std::string Do(const std::string& line);
    // For `send` and `raw`: Do("send mgrin " + Hex("text")).
    static std::string Hex(const std::string& bytes);

    // As a power cut, which leaves the list as it was; and a new scanner at the same address. For the network only: clients
    // can't follow to a new test bed.
    void Kill();
    void Start();

    const std::string& Address() const { return m_options.address; }
    const std::string& Serial() const { return m_options.serial; }
    const std::string& ListFile() const { return m_list; }  // empty when it writes none
    pid_t Pid() const { return m_pid; }

private:
    void Install(const OsTestInstallation& installation);
    std::string ReadLine();

    Options m_options;
    std::string m_list;
    pid_t m_pid = 0;
    int m_channel = -1;  // the scanner's input and output
};
