/*
 * Follows a scanner's JSON documents on their way into a devicelist and back out of it. Tell or
 * Fetch supplies a document, GetWebApiData reads it into m_data, and DeviceList combines that with
 * m_models, writes the XML, has xmllint check it and loads it again. The entries land in m_read by
 * their wire, so tests judge what a reader gets and not only the text. DeviceList must therefore
 * run again after each change of m_data that m_read should show.
 */
#include "os/net/os_coswebapi.h"

#include <cstring>
#include <map>

#include "os/core/os_habits.h"
#include "os/usb/lists/os_cosdevicelist.h"
#include "os/usb/os_usbtext.h"
#include "tests/net/nettest.h"
#include "tests/support/common/scanner.h"

namespace {

class WebApi : public NetTest {
protected:
    WebApi()
    {
        std::string models = "<devicelist>";
        // The same model once for each wire, with the vid and pid that Tell's documents name as
        // feed and 1000. Folder and port of the built entries can come only from here.
        for (const std::string wire : {"usb", "ether", "wifi", "staticip"})
            models +=
                "<device><group>models</group><devicetype>adf</devicetype><model>Demo_1000</model><folder>zor_pilvo</folder>"
                "<velmond>true</velmond><" +
                wire + "><vid>0xfeed</vid><pid>0x1000</pid><lockportout>5000</lockportout></" + wire + "></device>";
        EXPECT_EQ(m_models.Load(false, (models + "</devicelist>").c_str()), OS_STS_SUCCESS);
    }

    static std::string Fetch(const std::string& url)
    {
        void* response = nullptr;
        size_t size = 0;
        EXPECT_EQ(COsSocket().HttpRequest(url.c_str(), "GET", nullptr, 0, &response, &size, 0, nullptr, nullptr, nullptr),
                  OS_STS_SUCCESS);
        // The response belongs to the caller, and OsPtr releases it. It can still be null, which
        // std::string wouldn't take.
        const OsPtr<char> text(response);
        return std::string(text ? text.get() : "", size);
    }

    bool Tell(const std::string& members, bool clear = true)
    {
        // The members are spliced in behind Vid and Pid, so every document told this way names the
        // model from the constructor. With clear, nothing of an earlier document remains in
        // m_data.
        return m_api.GetWebApiData((R"({"SystemStatus":{"Vid":"feed","Pid":"1000",)" + members + "}}").c_str(), &m_data,
                                   clear);
    }

    // The scanner's devicelist; what a reader makes of it is in m_read.
    std::string DeviceList(const char* reached = "")
    {
        // Both results are owned here, and the entries must live until CreateDeviceList has read
        // them.
        const OsPtr<OsUsbFind> entries(m_api.BuildOsUsbFindArray(&m_data, &m_models, reached));
        const OsPtr<char> text(m_api.CreateDeviceList(&m_data, entries.get(), &m_models));
        OsTestInstallation::Write("/run/list.xml", text.get());
        OsTestNetwork::Run("xmllint --noout /run/list.xml");
        COsDeviceList list;
        EXPECT_EQ(list.Load(false, text.get()), OS_STS_SUCCESS);
        m_read.clear();
        // A second entry of the same wire would replace the first. A later m_read[...] of a
        // missing wire adds an empty entry, so sizes have to be checked before such a look.
        for (const OsUsbFind& entry : list.Entries())
            m_read[entry.eosusbwire] = entry;
        return text.get();
    }

    COsWebApi m_api;
    WebApiData m_data{};
    COsDeviceList m_models;
    std::map<EOSUSBWIRE, OsUsbFind> m_read;
};

TEST_F(WebApi, AScannersDocumentsBecomeItsDeviceList)
{
    const OsTestScanner scanner(m_installation, {.net = true, .tls = true, .service = true, .address = "127.3.4.5"});
    bool first = true;
    for (const std::string url : {"http://127.3.4.5/api/config/settings", "https://127.3.4.5/api/scanner/status"}) {
        const std::string document = Fetch(url);
        EXPECT_EQ(document, OsTestNetwork::Run("curl -sk " + url));
        // std::exchange yields true for the first document only. The second is added to it, so
        // m_data ends up with what both say.
        ASSERT_TRUE(m_api.GetWebApiData(document.c_str(), &m_data, std::exchange(first, false)));
    }
    EXPECT_STREQ(m_data.szMdl, "Demo 1000");

    // The list must be the same whether or not the address through which the scanner was reached
    // is known. The port to lock belongs to the static entry alone, and the USB entry carries no
    // serial number.
    for (const char* const reached : {"", "127.3.4.5"}) {
        const std::string text = DeviceList(reached);
        SCOPED_TRACE(text);
        EXPECT_STREQ(m_read[OS_USBWIRE_USB].szFolder, "zor_pilvo");
        EXPECT_STREQ(m_read[OS_USBWIRE_USB].szSerialNumber, "");
        const OsUsbFind& ether = m_read[OS_USBWIRE_ETHER];
        EXPECT_STREQ(ether.szMdnsName, "scan1._scanner._tcp.local");
        EXPECT_STREQ(ether.szSerialNumber, "10000001");
        EXPECT_STREQ(ether.szLockPortOut, "");
        EXPECT_EQ(ether.eossockettls, OS_SOCKETTLS_ON);
        EXPECT_EQ(ether.eosmdnsneeded, OS_MDNSNEEDED_FALSE);
        const OsUsbFind& fixed = m_read[OS_USBWIRE_STATICIP];
        EXPECT_STREQ(fixed.szIpDns, "127.3.4.5");
        EXPECT_STREQ(fixed.szAddress, "127.3.4.5");
        EXPECT_STREQ(fixed.szLockPortOut, "5000");
    }
}

TEST_F(WebApi, AStaticAddressIsKeptByItsName)
{
    m_network.StartNameServer();
    const OsTestScanner scanner(m_installation, {.net = true, .tls = true, .service = true, .address = "127.3.4.5"});
    ASSERT_TRUE(Tell(R"("HostName":"scan1","ETH0_IP_ADDRESS":"127.3.4.5","ETH0_IP_MODE":"DHCP")"));
    // Without a reached name, or with a bare address, the entry gets the name found for 127.3.4.5.
    // A name through which the scanner was reached is kept, even when it is an alias.
    const char* const cases[][2] = {{"", "scan1.test"}, {"127.3.4.5", "scan1.test"}, {"alias.test", "alias.test"}};
    for (const auto& [reached, name] : cases) {
        SCOPED_TRACE(DeviceList(reached));
        EXPECT_STREQ(m_read[OS_USBWIRE_STATICIP].szIpDns, name);
        EXPECT_STREQ(m_read[OS_USBWIRE_STATICIP].szIpv4, "127.3.4.5");
        EXPECT_EQ(m_read[OS_USBWIRE_ETHER].eosmdnsneeded, OS_MDNSNEEDED_FALSE);
    }

    // A list that is written again has the address of today, or else the last one known.
    OsUsbFind entry = m_read[OS_USBWIRE_STATICIP];
    strcpy(entry.szIpv4, "10.0.0.9");
    const char* const refreshed[][2] = {{"alias.test", "127.3.4.5"}, {"nobody.test", "10.0.0.9"}};
    for (const auto& [name, address] : refreshed) {
        strcpy(entry.szIpDns, name);
        char text[4096];
        EXPECT_EQ(OsUsbElement(COsDeviceList::CreateDeviceList(nullptr, false, &entry, text, sizeof text), "ipv4"), address);
    }
}

TEST_F(WebApi, TheWifiEntryFollowsTheScannersMode)
{
    const std::pair<const char*, EOSMDNSNEEDED> cases[] = {
        {R"("WIFI_MODE":"static")", OS_MDNSNEEDED_FALSE},
        {R"("WIFI_MODE":"STA")", OS_MDNSNEEDED_TRUE},
        {R"("WIFI_ESSID":"home","WIFI_IP_ADDRESS":"192.168.0.1")", OS_MDNSNEEDED_FALSE},
        {R"("WIFI_ESSID":"home","WIFI_IP_ADDRESS":"192.168.1.7")", OS_MDNSNEEDED_TRUE},
    };
    for (const auto& [members, needed] : cases) {
        ASSERT_TRUE(Tell(R"("HostName":"scan1",)" + std::string(members)));
        DeviceList();
        EXPECT_EQ(m_read[OS_USBWIRE_WIFI].eosmdnsneeded, needed) << members;
    }
    // m_read still holds the last case, whose wireless address also makes the static entry.
    EXPECT_STREQ(m_read[OS_USBWIRE_STATICIP].szAddress, "192.168.1.7");

    // As an access point the scanner gets no mDNS name in its wireless entry, although the
    // document has a host name.
    ASSERT_TRUE(Tell(R"("HostName":"scan1","WIFI_MODE":"AP")"));
    DeviceList();
    EXPECT_STREQ(m_read[OS_USBWIRE_WIFI].szSsidAdHoc, "true");
    EXPECT_STREQ(m_read[OS_USBWIRE_WIFI].szMdnsName, "");

    ASSERT_TRUE(Tell(R"("ETH0_IP_ADDRESS":"10.0.0.5")"));
    DeviceList();
    EXPECT_EQ(m_read.size(), 1u) << "without a host name there is only USB";
}

TEST_F(WebApi, WhatAScannerSaysAddsNoElements)
{
    // The document breaks off after 60000 spaces. The log must tell of the failure but hold
    // neither the pin nor the long run of spaces.
    EXPECT_FALSE(m_api.GetWebApiData(
        (R"({"SystemStatus":{"SecurityPin":"our-pin","Vid":)" + std::string(60000, ' ')).c_str(), &m_data, true));
    EXPECT_TRUE(m_installation.IsLogged("Load failed"));
    EXPECT_FALSE(m_installation.IsLogged("our-pin") || m_installation.IsLogged(std::string(200, ' ')));
    EXPECT_FALSE(m_api.GetWebApiData("", &m_data, true));
    // Values are percent-decoded, so %20 becomes a space and %5D%5D%3E becomes ]]>, which would
    // end a CDATA section. That serial number is dropped whole, and so are the model of 64 and the
    // maker of 600 characters, which are not cut to fit.
    ASSERT_TRUE(Tell(R"("SerialNum":"1%5D%5D%3E<folder>evil</folder>","Mdl":")" + std::string(64, 'm') + R"(","Mfg":")" +
                     std::string(600, 'm') + R"(","DisplayName":"Front%20desk")"));
    EXPECT_STREQ(m_data.szSerialNum, "");
    EXPECT_STREQ(m_data.szMdl, "");
    EXPECT_STREQ(m_data.szMfg, "");
    EXPECT_STREQ(m_data.szDisplayName, "Front desk");

    // Values that look like the lines which are filled in.
    ASSERT_TRUE(Tell(R"("HostName":"h%0A%09%09%09<ipdns></ipdns>%0A<a>","SerialNum":"%0A%09%09%09<tls><a>",)"
                     R"("ETH0_IP_ADDRESS":"10.0.0.5","HCC_ENABLE_SSL":"ON")"));
    DeviceList();
    EXPECT_EQ(OsTestNetwork::Run("xmllint --xpath 'count(//a)' /run/list.xml"), "0\n");

    // XML 1.0 forbids the character %01 even inside CDATA, so the xmllint run in DeviceList covers
    // it.
    ASSERT_TRUE(Tell(R"("HostName":"scan1","ETH0_IP_ADDRESS":"%01</device><device><usb>")"));
    const std::string text = DeviceList();
    // A smuggled second usb device would raise the number of elements but only replace the first
    // in the map, so the two counts would differ.
    EXPECT_EQ(OsUsbElements(text, "device").size(), m_read.size()) << text;
}

}  // namespace
