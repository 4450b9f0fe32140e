// A pairing against a service that the test plays. It starts afresh at each change of the filter: it puts the USB entries
// back into an emptied one, and makes a new list of what any other names.

#include <thread>

#include "os/monitor/panel/os_cosusbhttp.h"
#include "tests/monitor/monitorhome.h"
#include "tests/support/common/scanner.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

class PairingClient : public MonitorHome {
protected:
    PairingClient()
        : m_usbonly(ListOf({Scanner(OS_USBWIRE_USB, "")})),
          m_monitor(OS_USBMONITORMODE_CLIENT, m_usbonly.c_str(), nullptr, nullptr, nullptr, false, nullptr, 0, true, false)
    {
    }

    EOSSTS Pair(const std::string& pairingid, const char* force = "false", const std::string& outcome = "")
    {
        const std::jthread service([&](std::stop_token stop) {
            OsTestWaitUntil([&] { return Serve(outcome), stop.stop_requested(); }, INT32_MAX);
        });
        char* reply = nullptr;
        const EOSSTS status = m_monitor.FilterSet(m_usbonly.c_str(), pairingid.c_str(), force, &reply, nullptr, nullptr);
        m_reply = reply ? OsPtr<char>(reply).get() : "";
        for (const char* ending : {"pi", "pifilterset", "pistatus"})
            EXPECT_FALSE(Exists(m_filters + "zor_pilvo." + ending)) << ending;
        return status;
    }

    void Serve(const std::string& outcome)
    {
        const std::string filter = Filter();
        if (std::exchange(m_served, filter) == filter)
            return;
        if (filter == "<devicelist></devicelist>") {
            Write(m_filters + "zor_pilvo.filter", m_usbonly);
            return;
        }
        const bool paired = OsUsbHas(filter, "<staticip>");
        if (paired)
            Write(m_filters + "zor_pilvo.pistatus", outcome);
        std::filesystem::remove(m_lists + "zor_pilvo.pnp.list");
        Write(m_lists + "zor_pilvo.pnp.list", "");
        const auto time = std::chrono::milliseconds(m_startms);
        std::this_thread::sleep_for(time);
        Write(m_lists + "zor_pilvo.pnp.list", m_attached || paired ? filter : "");
        std::this_thread::sleep_for(time);
    }

    std::string Filter() { return Read(m_filters + "zor_pilvo.filter"); }

    const std::string m_usbonly;
    COsMonitor m_monitor;
    bool m_attached = false;
    int m_startms = 0;  // that the service takes to start afresh, and then to see the next change
    std::string m_served;
    std::string m_reply;
};

TEST_F(PairingClient, FindsTheScannerByAddressOrByItsCodeAsPeopleReadIt)
{
    OsTestScanner scanner(m_installation, {.net = true, .service = true});
    unsigned part[4];
    sscanf(scanner.Address().c_str(), "%u.%u.%u.%u", part, part + 1, part + 2, part + 3);
    char code[9];
    snprintf(code, sizeof code, "%02X%02X%02X%02X", part[0], part[1], part[2], part[3]);
    std::ranges::replace(code, '0', 'O');
    std::ranges::replace(code, '1', 'l');

    for (const std::string& id : {"127.0.0.254  " + scanner.Address(), std::string(code)}) {
        std::filesystem::remove(m_filters + "zor_pilvo.filter");
        m_served.clear();
        EXPECT_EQ(Pair(id), OS_STS_SUCCESS) << id;
        EXPECT_THAT(Filter(),
                    AllOf(HasSubstr("<usb>"), HasSubstr("<ether>"), HasSubstr(scanner.Address()), HasSubstr("10000001")));
        EXPECT_THAT(m_reply, HasSubstr("<staticip>"));

        const std::string paired = Filter();
        COsUsbHttp::PrimeFilterFile(/*startservices=*/false, nullptr, nullptr);
        EXPECT_EQ(Filter(), paired) << "the service would start afresh once more";
    }
}

TEST_F(PairingClient, TakesNoListFromBeforeItsFilterForTheAnswer)
{
    OsTestScanner scanner(m_installation, {.net = true, .service = true});
    m_attached = true;
    m_startms = 700;  // so that the start after the emptied filter is still under way
    EXPECT_EQ(Pair(scanner.Address()), OS_STS_SUCCESS);
    EXPECT_THAT(m_reply, HasSubstr("<staticip>"));
}

TEST_F(PairingClient, WaitsForAnotherToEnd)
{
    OsTestScanner scanner(m_installation, {.net = true, .service = true});
    const auto pair = [this](const std::string& pairingid, const char* force) {
        COsMonitor monitor(OS_USBMONITORMODE_CLIENT, m_usbonly.c_str(), nullptr, nullptr, nullptr, false, nullptr, 0, true,
                           false);
        char* reply = nullptr;
        EXPECT_EQ(monitor.FilterSet(m_usbonly.c_str(), pairingid.c_str(), force, &reply, nullptr, nullptr), OS_STS_SUCCESS);
        return reply ? std::string(OsPtr<char>(reply).get()) : "";
    };
    const std::jthread service(
        [&](std::stop_token stop) { OsTestWaitUntil([&] { return Serve(""), stop.stop_requested(); }, INT32_MAX); });
    std::thread first([&] { EXPECT_THAT(pair(scanner.Address(), "false"), HasSubstr("<staticip>")); });
    EXPECT_TRUE(OsTestWaitUntil([&] { return Exists(m_filters + "zor_pilvo.pifilterset"); }));
    const std::string last = pair("", /*force=*/"true");
    first.join();
    EXPECT_EQ(Filter(), last);
}

TEST_F(PairingClient, IsNoSuccessWhenNoScannerOfOursAnswersOrItRefuses)
{
    OsTestScanner scanner(m_installation, {.net = true, .service = true});
    scanner.Do("set UserMode SINGLE");
    EXPECT_EQ(Pair(scanner.Address(), "false", "notowner"), OS_STS_NOTOWNER);
    EXPECT_EQ(Pair(scanner.Address(), "false", "busy"), OS_STS_BUSY);

    m_attached = true;
    EXPECT_EQ(Pair("127.0.0.254"), OS_STS_FILE_NOTFOUND);
    scanner.Do("set Pid 2000");
    EXPECT_EQ(Pair(scanner.Address()), OS_STS_FILE_NOTFOUND);
    EXPECT_EQ(Filter(), m_usbonly);
    scanner.Do("set Mdl \"");
    EXPECT_NE(Pair(scanner.Address()), OS_STS_SUCCESS);
}

TEST_F(PairingClient, StoresAFilterWithoutWhatChangesAndTakesItBack)
{
    EXPECT_EQ(Pair("", /*force=*/"true"), OS_STS_SUCCESS);
    EXPECT_THAT(Filter(), AllOf(HasSubstr("<usb>"), Not(HasSubstr("<ether>")), Not(HasSubstr("usenewpnplist"))));
    EXPECT_EQ(m_reply, Filter());

    OsUsbFind paired = Scanner(OS_USBWIRE_STATICIP);
    strcpy(paired.szLockPortIn, "5001");
    Write(m_installation.Var("/me.png"), "picture");
    {
        const std::jthread service(
            [&](std::stop_token stop) { OsTestWaitUntil([&] { return Serve(""), stop.stop_requested(); }); });
        EXPECT_EQ(m_monitor.FilterSet(ListOf({paired}).c_str(), nullptr, "false", nullptr,
                                      m_installation.Var("/me.png").c_str(), "Anna"),
                  OS_STS_SUCCESS);
    }
    EXPECT_THAT(m_monitor.FilterGet(), AllOf(HasSubstr("127.0.0.9"), HasSubstr("<lockportin></lockportin>")));
    const std::string user = m_filters + COsCfg::InfoGetString(OS_CFGINFO_OS_USERNAME, 0, false);
    EXPECT_EQ(Read(user + ".displayimage") + Read(user + ".displaystring"), "pictureAnna");

    Write(m_filters + "zor_pilvo.buttons", "<ocpbuttons/>");
    Write(m_filters + "zor_other.filter", "");
    EXPECT_EQ(m_monitor.FilterSet("", "", "false", nullptr, nullptr, nullptr), OS_STS_SUCCESS);
    EXPECT_FALSE(Exists(m_filters + "zor_pilvo.filter"));
    EXPECT_TRUE(Exists(m_filters + "zor_pilvo.buttons") && Exists(m_filters + "zor_other.filter"));
}

}  // namespace
