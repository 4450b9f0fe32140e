// The caches' rules, and a press as a library of the legacy kind reports it.

#include <atomic>
#include <ctime>

#include "os/core/os_pin.h"
#include "os/monitor/cache/os_cosmonitorcache.h"
#include "os/monitor/os_buttons.h"
#include "tests/monitor/monitorhome.h"

using testing::ElementsAre;

// Seconds by which time() lags behind the real clock; zero until a test sets it. Atomic, because
// other threads may ask for the time meanwhile.
static std::atomic<time_t> s_clockBehind;

// The machine's own clock is not ours to set.
extern "C" time_t time(time_t* out) noexcept
{
    // This definition stands in for the C library's within the test program, so the real time has
    // to come from another call.
    timespec now;
    clock_gettime(CLOCK_REALTIME_COARSE, &now);
    now.tv_sec -= s_clockBehind;
    return out ? *out = now.tv_sec : now.tv_sec;
}

namespace {

// With the defaults, entries that differ only in the wire describe one scanner that is reached in
// several ways.
std::string CacheDevice(const std::string& wire, const std::string& serial = "10000001", const std::string& pid = "0x1000")
{
    return "<device><folder>zor_pilvo</folder><" + wire + "><vid>0xfeed</vid><pid>" + pid + "</pid><serialnumber><![CDATA[" +
           serial + "]]></serialnumber></" + wire + "></device>";
}

class Caches : public MonitorHome {
protected:
    Caches()
    {
        setenv("ZOR_TELLOXASVELMOND", "1", 1);
        Set(OS_CFGTAG_FORCERECONENCTIONSTART, "1");
        Set(OS_CFGTAG_FORCENETINITIALIZEBUTTONCHANGINGWIRES, "600000");
        // No press counts as a bounce until a test sets a time.
        Set(OS_CFGTAG_FORCEBUTTONDEBOUNCETIME, "0");
        // The program writes each of its arguments with a "|" behind it. It collects them under
        // another name and copies them at the end, so the awaited file doesn't appear before the
        // last argument is written.
        Write(m_program, "#!/bin/sh\nprintf '%s|' \"$@\" >>" + m_started + ".part\ncp " + m_started + ".part " + m_started);
        std::filesystem::permissions(m_program, std::filesystem::perms::all);
    }

    COsMonitorCache* New(const std::string& device)
    {
        // The quotation mark in the user's name shows whether the record escapes it.
        return m_caches.New(true, true, device.c_str(), "true", "1", "an\"na", nullptr, nullptr);
    }

    // The wires of those that have the thread.
    std::vector<int> Elected()
    {
        std::vector<int> wires;
        // The list stays locked from here until Unlock, so no cache can come or go during the
        // walk.
        for (COsMonitorCache* cache = m_caches.GetFirstAndLock("test", "test", 1); cache; cache = m_caches.GetNext())
            if (cache->ReconnectionStop()) {
                wires.push_back(cache->GetWire());
                cache->ReconnectionStart();
            }
        m_caches.Unlock();
        return wires;
    }

    static void Press(COsMonitorCache* cache, const std::string& button, const char* name = "buttonevent")
    {
        // The cache's address travels as text in the document, as the user argument of a library's
        // callback does.
        std::string document = OsMonitorFormat("<callbackname>%s</callbackname><userargumentptr>%p</userargumentptr>%s",
                                               name, static_cast<void*>(cache), button.c_str());
        OsUsbFind scanner = Scanner(OS_USBWIRE_USB);
        COsMonitorCache::ButtonEventLaunchpad(document.data(), &scanner);
    }

    std::string Recorded(const char* key)
    {
        COsJson json;
        // The text for a missing or broken file differs from the values expected, so a comparison
        // fails readably.
        return json.Load(Read(m_lists + "zor_pilvo.events").c_str()) ? OsMonitorJson(json, key, 4096) : "no JSON";
    }

    // Initialised before the constructor's body, which writes the program and needs both paths.
    const std::string m_program = m_installation.Opt("/scan");
    const std::string m_started = m_installation.Var("/started");
    COsMonitorCacheMgr m_caches;
};

// The results give the order usb, ether, wifi, staticip for one scanner. Another serial number of
// the same model gets no thread of its own while the first scanner has a wire left, even a worse
// one: its ether waits until the static address is gone. Another product number is elected
// separately.
TEST_F(Caches, TheBestWireOfAScannerWatchesItsButtons)
{
    COsMonitorCache* staticip = New(CacheDevice("staticip"));
    COsMonitorCache* wifi = New(CacheDevice("wifi"));
    EXPECT_THAT(Elected(), ElementsAre(OS_USBWIRE_WIFI));
    COsMonitorCache* usb = New(CacheDevice("usb"));
    COsMonitorCache* ether = New(CacheDevice("ether"));
    New(CacheDevice("ether", "another"));
    EXPECT_THAT(Elected(), ElementsAre(OS_USBWIRE_USB));

    // Delete gets the address of the caller's pointer, so a copy is needed to name the same cache
    // a second time.
    COsMonitorCache* again = usb;
    m_caches.Delete(&usb);
    m_caches.Delete(&again);  // by another thread that had found it, too
    EXPECT_THAT(Elected(), ElementsAre(OS_USBWIRE_ETHER));
    m_caches.Delete(&wifi);
    m_caches.Delete(&ether);
    EXPECT_THAT(Elected(), ElementsAre(OS_USBWIRE_STATICIP));
    New(CacheDevice("usb", "10000001", "0x2000"));
    EXPECT_THAT(Elected(), ElementsAre(OS_USBWIRE_STATICIP, OS_USBWIRE_USB));
    m_caches.Delete(&staticip);
    EXPECT_THAT(Elected(), ElementsAre(OS_USBWIRE_ETHER, OS_USBWIRE_USB)) << "another scanner of the model";
}

TEST_F(Caches, KnowTheirScannerInAList)
{
    const COsMonitorCache* const cache = New(CacheDevice("usb", "AB1"));
    // The serial number matches regardless of case, an empty one matches too, and a product number
    // outside the device isn't looked at.
    for (const std::string& entry :
         {CacheDevice("usb", "ab1"), CacheDevice("usb", ""), "<pid>77</pid>" + CacheDevice("usb", "AB1")})
        EXPECT_TRUE(cache->CheckPnpList(entry.c_str())) << entry;
    // Each of these differs in just one point: the wire, the serial number or the product number.
    for (const std::string& entry :
         {CacheDevice("ether", "AB1"), CacheDevice("usb", "AB2"), CacheDevice("usb", "AB1", "0x1001")})
        EXPECT_FALSE(cache->CheckPnpList(entry.c_str())) << entry;
}

TEST_F(Caches, APressIsRecordedAndStartsItsProgramUnlessItBounces)
{
    // 481 characters, which must come back from the record uncut.
    const std::string owner = "/" + std::string(480, 'o');
    std::string arguments = "<argument><![CDATA[two words]]></argument>";
    // Together with "two words" these are 17 arguments, of which the program is to receive the
    // first 15.
    for (int number = 2; number <= 17; ++number)
        arguments += "<argument>" + std::to_string(number) + "</argument>";
    Write(m_filters + "zor_pilvo.buttons",
          "<ocpbuttons><button><buttonnumber>03</buttonnumber><program>/bin/true</program></button>"
          "<button><buttonnumber>7</buttonnumber><owner>" +
              owner + "</owner><papersource>either</papersource><program>" + m_program + "</program>" + arguments +
              "</button></ocpbuttons>");
    COsMonitorCache* const cache = New(CacheDevice("usb"));

    // None of these three may leave a record: a press of button 3, a callback of another name, and
    // one without a cache.
    Press(cache, "<buttonnumber>3</buttonnumber>");
    Press(cache, "<buttonnumber>7</buttonnumber>", "other");
    Press(nullptr, "<buttonnumber>7</buttonnumber>");
    EXPECT_FALSE(Exists(m_lists + "zor_pilvo.events"));

    Press(cache, "<button>7</button>");
    // The program runs in a process of its own, so its output has to be awaited. "two words"
    // arrives as one argument.
    EXPECT_TRUE(OsTestWaitUntil([&] { return Read(m_started) == "two words|2|3|4|5|6|7|8|9|10|11|12|13|14|15|"; }));
    EXPECT_THAT(
        std::vector({Recorded("username"), Recorded("owner"), Recorded("program"), Recorded("Source"), Recorded("Event")}),
        ElementsAre("an\\\"na", owner, m_program, "EITHER", "7"));

    Set(OS_CFGTAG_FORCEBUTTONDEBOUNCETIME, "600");
    // This press follows the last one at once, so it is a bounce and the number stays 1.
    Press(cache, "<button>7</button>");
    EXPECT_EQ(Recorded("EventSeqNum"), "1");
    // Within the debounce time the start is skipped and still counts as success, even for a
    // program that doesn't exist. The same entry fails below, where the time is 0.
    EXPECT_TRUE(COsMonitorCache::Spawn("<program>/nowhere</program>", 0, nullptr));
    // The last press now lies an hour in the future. A difference of about -3600 is less than 600,
    // yet the press must count, or buttons would be dead after the clock is set back.
    s_clockBehind = 3600;
    Press(cache, "<button>7</button>");
    s_clockBehind = 0;
    EXPECT_EQ(Recorded("EventSeqNum"), "2");
    Set(OS_CFGTAG_FORCEBUTTONDEBOUNCETIME, "0");
    // The second and third name a program that exists, but their argument or its CDATA isn't
    // closed.
    for (const char* entry : {"<program>/nowhere</program>", "<program>/bin/true</program><argument>x",
                              "<program>/bin/true</program><argument><![CDATA[x</argument>"})
        EXPECT_FALSE(COsMonitorCache::Spawn(entry, 0, nullptr)) << entry;
}

TEST(ButtonsFile, AStaleEntryKeepsItsNumberAndItsNeighbours)
{
    const std::string valid = "<button><buttonnumber>1</buttonnumber><owner>Any</owner><program>/bin/sh</program></button>";
    const std::string unbound = "<button><buttonnumber>3</buttonnumber></button>";
    // What is left of a stale entry: its number and an empty text, without program and owner.
    const std::string emptied = "\t\t<button>\n\t\t\t<buttonnumber>2</buttonnumber>\n\t\t\t<text></text>\n\t\t</button>";
    // An entry is stale if its program is missing, or if its owner is a path that is missing. The
    // owner "Any" above is no path and doesn't make its entry stale.
    for (const std::string gone : {"<program>/nowhere</program>", "<program>/bin/sh</program><owner>/nowhere</owner>"}) {
        const std::string stale = "<button><buttonnumber>2</buttonnumber>" + gone + "</button>";
        // The white space in front of the entry is replaced along with it, while the line break
        // behind it stays.
        EXPECT_EQ(OsButtonsWithoutStale("<a>\n  " + stale + "\n" + unbound), "<a>" + emptied + "\n" + unbound);
        EXPECT_EQ(OsButtonsWithoutStale("<a>\n" + valid + stale + "</a>"), "<a>\n" + valid + emptied + "</a>");
        // Neither the emptied entry nor the unbound one has a program; a single neighbour with one
        // is enough below.
        EXPECT_FALSE(OsButtonsHaveProgram(OsButtonsWithoutStale(stale + unbound)));
        EXPECT_TRUE(OsButtonsHaveProgram(OsButtonsWithoutStale(stale + "<button><program>/bin/sh</program></button>")));
    }
}

TEST(ButtonsFile, ThePinIsTakenOutOfWhatIsLogged)
{
    // The escaped quotation mark doesn't end the value, so "3" is hidden as well. An element that
    // is never closed is hidden to the end of the text.
    EXPECT_EQ(OsWithoutPin(R"(<securitypin>1</securitypin>{"SecurityPin":"2\"3","a":"b"}<securitypin>4)"),
              R"x(<securitypin>(redacted)</securitypin>{"SecurityPin":"(redacted)","a":"b"}<securitypin>(redacted))x");
    // White space around the colon, a second occurrence and an empty value make no difference.
    EXPECT_EQ(OsWithoutPin("{\"SecurityPin\" :\n \"1\",\"SecurityPin\":\"\",\"a\":\"b\"}"),
              "{\"SecurityPin\" :\n \"(redacted)\",\"SecurityPin\":\"(redacted)\",\"a\":\"b\"}");
}

}  // namespace
