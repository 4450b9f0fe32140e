#pragma once
// What the program knows of its family of scanners: the resource TARNIX, which is tarnix.xml.

#include <string>
#include <vector>

class COsXml;

class CData {
public:
    // A section with a fault is logged and ends the reading; what was read before it stays.
    int Load();

    const char* Title() const { return m_title.c_str(); }  // a whole line
    const std::string& ModelFolder() const { return m_modelfolder; }
    const std::string& Troubleshooting() const { return m_troubleshooting; }  // a web address, or empty

    // Labels of CPrompt.
    const std::vector<std::string>& StepsUsb() const { return m_usbsteps; }
    const char* StepNetwork() const;
    const char* ConnectionLabel() const;
    const char* ConnectionDescription() const;

private:
    // Where the scanner's panel shows its pairing id.
    static constexpr int kPairingIdInfo = 1;
    static constexpr int kPairingIdHome = 3;  // and above

    bool LoadNodeInfo(COsXml& xml);
    bool LoadNodeHardware(COsXml& xml);
    bool CheckInfo() const;

    std::string m_title;
    std::string m_modelfolder;
    std::string m_troubleshooting;
    int m_pairingid = kPairingIdHome;
    bool m_usb = true;
    bool m_wifi = false;
    bool m_ether = true;
    std::vector<std::string> m_usbsteps;
};
