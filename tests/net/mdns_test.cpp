// The discovery's own engine, which only a test can switch on.

#include <arpa/nameser.h>

#include <algorithm>
#include <map>

#include "os/monitor/os_cosmonitor.h"
#include "tests/net/discovery.h"

namespace {

using namespace std::string_literals;

// Two bytes, high one first, as DNS wants its numbers: 5000 becomes 0x13 0x88.
std::string MdnsWord(size_t value)
{
    return {static_cast<char>(value >> 8), static_cast<char>(value)};
}

// Puts a length byte before each string. That is the form of a text record and also of a name,
// whose closing "" yields the zero byte that ends it: {"_tcp", "local", ""} becomes 4 _tcp 5 local
// 0.
std::string MdnsStrings(std::initializer_list<std::string> strings)
{
    std::string bytes;
    for (const std::string& one : strings)
        bytes += static_cast<char>(one.size()) + one;
    return bytes;
}

// The lifetime has 32 bits on the wire; its upper half is fixed at 0 here, so ttl must stay below
// 65536. The length of the data is always the true one, so a damaged record needs damaged data.
std::string MdnsRecord(const std::string& name, int type, const std::string& data, int ttl = 120)
{
    return name + MdnsWord(type) + MdnsWord(ns_c_in) + MdnsWord(0) + MdnsWord(ttl) + MdnsWord(data.size()) + data;
}

std::string MdnsMessage(const std::vector<std::string>& records)
{
    // The header has 12 bytes: id 0, the flags 0x8400 for an authoritative response, no questions,
    // the number of answers, and two empty sections. Tests that use offsets rely on the first
    // record starting at 12.
    std::string message = "\0\0\x84\0\0\0"s + MdnsWord(records.size()) + "\0\0\0\0"s;
    for (const std::string& record : records)
        message += record;
    return message;
}

// PTR, SRV, TXT and A.
std::vector<std::string> MdnsScanner(const std::string& name, char number, int ttl = 120,
                                     const std::string& text = "ver=1.0")
{
    const std::string service = MdnsStrings({name, "_scanner", "_tcp", "local", ""});
    const std::string host = MdnsStrings({"host"s + number, "local", ""});
    // The tests pick records by these positions, 0 to 3. The address ends in the digit, so '1'
    // gives host1 at 10.0.0.1. A ttl of 0 says goodbye. "VID" is in capitals and the serial number
    // has a fraction: the scanner must still match, and is reported with serial number 7.
    return {MdnsRecord(MdnsStrings({"_scanner", "_tcp", "local", ""}), ns_t_ptr, service, ttl),
            MdnsRecord(service, ns_t_srv, "\0\0\0\0"s + MdnsWord(5000) + host, ttl),
            MdnsRecord(service, ns_t_txt, MdnsStrings({std::string(100, 'x'), "VID=feed", "pid=1000", "sn=7.1", text}), ttl),
            MdnsRecord(host, ns_t_a, "\x0a\0\0"s + static_cast<char>(number - '0'), ttl)};
}

class Mdns : public DiscoveryTest {
protected:
    // The engine hears nothing from the network here: the test's thread brings it each datagram.
    void StartDeaf()
    {
        Configure(OS_CFGTAG_FORCENETADAPTERINDEX, "99");
        Configure(OS_CFGTAG_FORCEDISABLESURPRISEREMOVALS, "1");
        Start();
    }
    void Start()
    {
        m_engine = std::make_unique<COsDnsMonitorImpl>(&m_models, nullptr);
        // Has to be set before MonitorStart, so that this engine runs instead of the system's
        // browser.
        m_engine->m_blForceUseDnsSd = false;
        // The scanner's type is the second in the list, so the entries after the comma must count
        // too.
        ASSERT_TRUE(m_engine->MonitorStart("_other._tcp.local,_scanner._tcp.local", Hear, this));
    }
    static SocketDataList Datagram(const std::string& message)
    {
        return {{.family = AF_INET, .index = 2, .wire = OS_USBWIRE_ETHER},
                {reinterpret_cast<const uint8_t*>(message.data()), message.size()}};
    }
    // Takes the same two steps for each datagram: what the filter turns down goes no further. The
    // callbacks have run when this returns, so tests can call Heard() without a count.
    void Bring(const std::string& message)
    {
        if (const SocketDataList datagram = Datagram(message); m_engine->FilterResourceRecords(datagram))
            m_engine->LogRecordResources(datagram);
    }
    // Copies the entries, since the snapshot is freed on return. No snapshot counts as no entries.
    std::vector<OsUsbFind> Cache()
    {
        const std::unique_ptr<COsDeviceList> snapshot(m_engine->CacheGetSnapshot());
        return snapshot ? snapshot->Entries() : std::vector<OsUsbFind>();
    }

    // Being in the derived class, the engine is destroyed before the lock and the list that Hear
    // uses.
    std::unique_ptr<COsDnsMonitorImpl> m_engine;
};

TEST_F(Mdns, FindsWhatTheSystemAnnounces)
{
    m_network.AddAdapter();
    m_network.StartDiscovery();
    OsTestNetwork::Announcement first = OsTestNetwork::Announce("A");
    const auto second = OsTestNetwork::Announce("B", "scan2", "127.3.4.6", {"sn=2", "vid=feed", "pid=1000"});
    // Ties the engine to one adapter by its index, the number before the first colon in ip's
    // output.
    Configure(OS_CFGTAG_FORCENETADAPTERINDEX, OsTestNetwork::Run("ip -o link show enscan0 | cut -d: -f1").c_str());
    Start();
    Words heard = Heard(2);
    // The two may be found in either order.
    std::ranges::sort(heard);
    EXPECT_EQ(heard, (Words{"+A 127.3.4.5 10000001", "+B 127.3.4.6 2"}));
    EXPECT_TRUE(ListComesToHold(2));
    EXPECT_EQ(Cache().size(), 2u);

    first.clear();
    EXPECT_EQ(Heard(1).at(0), "-A");
    EXPECT_TRUE(ListComesToHold(1));
    // Stopping must not wait for the next datagram or question.
    EXPECT_LT(Milliseconds([&] { m_engine->MonitorStop(); }), 1000);
}

TEST_F(Mdns, RecordsComeInAnyOrder)
{
    const std::vector<std::string> a = MdnsScanner("A", '1');
    const std::vector<std::string> b = MdnsScanner("B", '2');
    StartDeaf();
    // Starts sorted, so next_permutation goes through all 24 orders before it reports none. The
    // records of both scanners alternate, and each round ends with an empty cache for the next.
    size_t order[] = {0, 1, 2, 3};
    do {
        std::vector<std::string> mixed;
        for (const size_t index : order)
            mixed.insert(mixed.end(), {a[index], b[index]});
        Bring(MdnsMessage(mixed));
        Words heard = Heard();
        std::ranges::sort(heard);
        ASSERT_EQ(heard, (Words{"+A 10.0.0.1 7", "+B 10.0.0.2 7"}));
        ASSERT_EQ(Cache().size(), 2u);

        // The two are alike in all that the list compares.
        Bring(MdnsMessage({MdnsScanner("B", '2', 0)[0]}));
        // The goodbye of the PTR record alone is enough to remove the scanner.
        ASSERT_EQ(Heard(), Words{"-B"});
        // The one left must be A: a removal that went by the list's comparison could have taken
        // the wrong entry.
        ASSERT_STREQ(Cache().at(0).szIpv4, "10.0.0.1");
        Bring(MdnsMessage(MdnsScanner("A", '1', 0)));
        ASSERT_EQ(Heard(), Words{"-A"});
    } while (std::ranges::next_permutation(order).found);

    // Two records of A come with the address of B's host, which none of them refers to. A is
    // reported only once its text and address have arrived as well; the earlier datagrams are
    // remembered.
    Bring(MdnsMessage({a[0], a[1], b[3]}));
    Bring(MdnsMessage({a[2]}));
    EXPECT_EQ(Heard(), Words{}) << "its address is missing";
    Bring(MdnsMessage({a[2], a[3]}));
    EXPECT_EQ(Heard(), Words{"+A 10.0.0.1 7"});
    EXPECT_EQ(Cache().size(), 1u) << "a stranger's address is dropped";
}

TEST_F(Mdns, DamagedDatagramsDoNoHarm)
{
    StartDeaf();
    const std::vector<std::string> scanner = MdnsScanner("A", '1');
    const std::string whole = MdnsMessage(scanner);
    // Each beginning of a valid message, from nothing at all to one byte short.
    for (size_t size = 0; size < whole.size(); ++size)
        Bring(whole.substr(0, size));
    const std::string type = MdnsStrings({"_scanner", "_tcp", "local", ""});
    // The name is a pointer to offset 12, where the first record starts, and so to itself.
    Bring(MdnsMessage({MdnsRecord("\xc0\x0c", ns_t_ptr, type)}));
    // Here the data points to itself: 12 bytes of header, 21 of name and 10 of type, class,
    // lifetime and length put it at offset 43.
    Bring(MdnsMessage({MdnsRecord(type, ns_t_ptr, "\xc0"s + static_cast<char>(12 + type.size() + 10))}));
    // One byte, where priority, weight and port alone take six.
    Bring(MdnsMessage({MdnsRecord(type, ns_t_srv, "\1")}));
    // The string claims 127 bytes, but only three follow.
    Bring(MdnsMessage({MdnsRecord(type, ns_t_txt,
                                  "\x7f"
                                  "a=b",
                                  0)}));
    // 296 copies of the address and then the four records make 300. Although a complete scanner is
    // among them, nothing may be reported.
    std::vector<std::string> many(296, scanner[3]);
    many.insert(many.end(), scanner.begin(), scanner.end());
    Bring(MdnsMessage(many));
    EXPECT_EQ(Heard(), Words{});
    EXPECT_EQ(Cache().size(), 0u);

    // Markup in the name keeps the scanner out altogether, while markup in the text of B and C
    // does not.
    Bring(MdnsMessage(MdnsScanner("]]><a>", '1')));
    Bring(MdnsMessage(MdnsScanner("B", '2', 120, "mdl=]]><a>")));
    Bring(MdnsMessage(MdnsScanner("C", '3', 120, "lockportin=<a>")));
    EXPECT_EQ(Heard(), (Words{"+B 10.0.0.2 7", "+C 10.0.0.3 7"}));
    // xmllint can count only in well-formed XML, so this also shows that the texts left the list
    // intact.
    EXPECT_TRUE(ListComesToHold(2));
}

TEST_F(Mdns, TheRecordManagerKeepsCompleteScanners)
{
    StartDeaf();
    const std::vector<std::string> scanner = MdnsScanner("A", '1');
    EXPECT_TRUE(m_engine->CaptureResourceRecords(Datagram(MdnsMessage({scanner[0], scanner[1], scanner[2]}))));
    EXPECT_EQ(Cache().size(), 0u);
    // Repeating the address must not add a second entry.
    for (int again = 0; again < 2; ++again)
        EXPECT_FALSE(m_engine->CaptureResourceRecords(Datagram(MdnsMessage({scanner[3]}))));
    ASSERT_EQ(Cache().size(), 1u);
    // The port comes from the SRV record.
    EXPECT_STREQ(Cache()[0].szLockPortOut, "5000");
    m_engine->CaptureResourceRecords(Datagram(MdnsMessage({MdnsScanner("A", '1', 0)[0]})));
    EXPECT_EQ(Heard(), Words{"-A"});
}

TEST_F(Mdns, PrintsWhatItReports)
{
    StartDeaf();
    g_blPrintf = true;
    std::string message = MdnsMessage(MdnsScanner("A", '1'));
    // Puts two questions right behind the header and sets the low byte of their count to 2. The
    // first asks for PTR with the top bit of the class set, printed as QU; the second is named x
    // plus a pointer to offset 12, and has type 0x41, which is printed as a number. The records
    // spell out their names, so moving them breaks no pointer.
    message.insert(12, MdnsStrings({"_scanner", "_tcp", "local", ""}) + "\0\x0c\x80\1"s + "\1x\xc0\x0c\0\x41\0\1"s)[5] = 2;
    testing::internal::CaptureStdout();
    Bring(message);
    const std::string printed = testing::internal::GetCapturedStdout();
    for (const char* const line :
         {" aa=1 op=0 qr=1 rcode=0 ra=0 qd=2 an=4 ", "  Q: name=_scanner._tcp.local type=PTR class=INTERNET/QU\r\n",
          "  Q: name=x._scanner._tcp.local type=0x41 class=INTERNET/QM\r\n", " sn=7 ver=1 \r\n",
          "  A: name=host1.local ttl=120 ipv4=10.0.0.1\r\n"})
        EXPECT_NE(printed.find(line), printed.npos) << line << printed;

    // A label "a" followed by a pointer back to offset 0 would expand to a.a.a without end; it
    // must be refused.
    const uint8_t loop[] = {1, 'a', 0xc0, 0};
    std::string name;
    size_t cursor = 0;
    EXPECT_FALSE(ExpandDnsName(name, loop, cursor));
}

TEST_F(Mdns, AdaptersAreAskedAndHeardApart)
{
    m_network.AddAdapter();
    COsDnsNics nics(nullptr);
    bool changed = false;
    // The first update finds the adapters, which counts as a change.
    nics.UpdateList(&changed, nullptr, nullptr);
    EXPECT_TRUE(changed);
    const std::vector<uint8_t> asked(600, 1);
    const std::vector<uint8_t> last(1, 2);
    EXPECT_EQ(nics.Write(asked, /*unicast=*/true), OS_STS_SUCCESS);
    // The same question again: it must not go out twice. The single byte written after it marks
    // the end, so a repeat would show up as a second 600 before the 1.
    EXPECT_EQ(nics.Write(asked, /*unicast=*/true), OS_STS_SUCCESS);
    EXPECT_EQ(nics.Write(last, /*unicast=*/false), OS_STS_SUCCESS);
    std::vector<SocketDataList> queue;
    // Two datagrams from each of the two adapters.
    while (queue.size() < 4)
        ASSERT_TRUE(nics.Read(queue));
    std::map<EOSUSBWIRE, std::vector<size_t>> sizes;
    for (const SocketDataList& datagram : queue)
        sizes[datagram.adapter.wire].push_back(datagram.Bytes().size());
    EXPECT_EQ(sizes, (decltype(sizes){{OS_USBWIRE_ETHER, {600, 1}}, {OS_USBWIRE_WIFI, {600, 1}}}));

    nics.Cancel(OSDNS_CANCEL_EXIT);
    // A later request to update must not replace the one to exit, or the reading thread would
    // carry on.
    nics.Cancel(OSDNS_CANCEL_UPDATE);
    EXPECT_FALSE(nics.Read(queue));
    EXPECT_EQ(nics.CancelReason(), OSDNS_CANCEL_EXIT);
}

}  // namespace
