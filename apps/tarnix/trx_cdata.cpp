#define OS_UNIT "trx_cdata"

#include "apps/tarnix/trx_cdata.h"

#include "apps/common/app_program.h"
#include "apps/tarnix/trx_document.h"
#include "os/core/os_habits.h"

static int LoadGetNumber(COsXml& xml, const char* attribute, int standard)
{
    const std::string text = TrxAttribute(xml, attribute);
    return text.empty() ? standard : atoi(text.c_str());
}

int CData::Load()
{
    COsXml xml;
    if (const int result = TrxLoadResource("TARNIX", xml))
        return result;
    TrxForEachChild(xml, [&](const std::string& name) {
        return name == "info" ? LoadNodeInfo(xml) : name != "hardware" || LoadNodeHardware(xml);
    });
    return kAppSuccess;
}

bool CData::LoadNodeInfo(COsXml& xml)
{
    const auto take = [&](const std::string& name) {
        if (name == "info") {
            m_title = TrxAttribute(xml, "title");
            m_modelfolder = TrxAttribute(xml, "modeldir");
        } else if (name == "hardware") {
            m_usb = LoadGetNumber(xml, "usb", m_usb) > 0;
            m_pairingid = LoadGetNumber(xml, "pairingid", m_pairingid);
            m_wifi = LoadGetNumber(xml, "wifi", m_wifi) > 0;
            m_ether = LoadGetNumber(xml, "ether", m_ether) > 0;
        } else if (name == "website") {
            m_troubleshooting = TrxAttribute(xml, "troubleshooting");
        }
        return true;
    };
    if (!TrxForEachChild(xml, take)) {
        OsLogError("no nodes found for 'info' section: %d", OS_STS_ENDOFLIST);
        return false;
    }
    if (!m_title.empty())
        m_title += '\n';
    return CheckInfo();
}

bool CData::CheckInfo() const
{
    if (m_title.empty() || m_modelfolder.empty())
        OsLogError("'info' section missing title or modeldir");
    else if (!m_usb)
        OsLogError("unsupported usb: %d", m_usb);
    else if (m_pairingid != kPairingIdInfo && m_pairingid < kPairingIdHome)
        OsLogError("unsupported pairing id: %d", m_pairingid);
    else if (!m_ether)
        OsLogError("unsupported wifi and ether combination: %d %d", m_wifi, m_ether);
    else
        return true;
    return false;
}

bool CData::LoadNodeHardware(COsXml& xml)
{
    constexpr size_t kMostSteps = 8;
    const auto take = [&](const std::string& name) {
        if (name == "image")
            m_usbsteps.push_back(TrxAttribute(xml, "label"));
        return true;
    };
    if (!TrxForEachChild(xml, take)) {
        OsLogError("no nodes found for 'hardware' section: %d", OS_STS_ENDOFLIST);
        return false;
    }
    if (m_usbsteps.size() <= kMostSteps)
        return true;
    OsLogError("no more room for USB lables");
    m_usbsteps.resize(kMostSteps);
    return false;
}

const char* CData::StepNetwork() const
{
    return m_pairingid == kPairingIdInfo ? "HardwarePairingId_Info" : "HardwarePairingId_Info_Home";
}

const char* CData::ConnectionLabel() const
{
    return m_wifi ? "HardwareConnectionType_NetworkBoth" : "HardwareConnectionType_NetworkEther";
}

const char* CData::ConnectionDescription() const
{
    return m_wifi ? "HardwareConnectionType_NetworkBothDesc" : "HardwareConnectionType_NetworkEtherDesc";
}
