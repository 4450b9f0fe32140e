// Whatever a scanner answers: nothing is started, applications get sound documents, and the service can be ended.

#include <chrono>
#include <filesystem>

#include "tests/programs/panel.h"
#include "tests/support/common/scanner.h"

namespace {

// Lets the scanner misbehave in one way after another and checks each time that the service logs
// it, ends in time on SIGTERM and leaves no PIN in its files. Suffer adds the misdeeds that both
// connections share to those of the caller, and starts a fresh service for each. One watching
// application lives through all rounds, and its collected output must be well-formed XML at the
// end. End closes each round: it stops the service, restores the scanner, searches for the PIN and
// empties the logs, in that order.
struct Misdeed {
    std::string line;
    std::string logged;       // when the service has met it
    bool registered = false;  // it happens once the computer is registered, else from the beginning
    std::string farewell;     // a line for just before the end
};

std::string RawReply(char tag, const std::string& text)
{
    // The length 4 is given because the literal holds nulls. The text begins at byte 8: for 'Z'
    // the bytes before it are 7f 00 00 00 5a 00 00 00, and 5a is what the service is expected to
    // log.
    return "raw bulkinterrupt " + OsTestScanner::Hex(std::string("\x7f\0\0\0", 4) + tag + std::string(3, '\0') + text);
}

class BadScanner : public Panel {
protected:
    static inline const std::string kPin = "471108";
    // Lacks its closing brace, so that a case can add fields, close it, or leave it broken.
    static inline const std::string kPress = R"({"EventSeqNum":"1","Event":"1")";

    void Suffer(std::vector<Misdeed> misdeeds, bool usb)
    {
        const std::string oneway = usb ? "rsp <error> <" : "rsp <{";
        const std::string nodata = usb ? "rsp no data" : "WriteRead failed to get data";
        misdeeds.insert(
            misdeeds.end(),
            {
                {"http POST 403 9999", "PostApiScannerEvent: exit...16"},
                {"http POST 429 9999", "PostApiScannerEvent: exit...4"},
                {"http POST 500 9999", "PostApiScannerEvent: exit...1"},
                {"http POST silent 9999", "req <POST>"},
                {"http POST 200 9999 -", nodata},
                {"http SETTINGS 200 9999 abc", "Load failed"},
                {"http DELETE 403 9999", "exit...(403)"},
                {"http DELETE 429 9999", "req <DELETE>"},
                {"http DELETE silent 9999", "req <DELETE>"},
                {"http GET 403 9999", "its buttons rest until it next arrives...16"},
                {"http GET 408 9999", usb ? oneway + "408" : oneway},
                {"http GET 429 9999", usb ? "Status: 429" : oneway},
                {"http GET 500 9999", usb ? oneway + "500" : oneway},
                {"http GET silent 9999", "&LP>", false, "http DELETE silent 9999"},
                {"event " + kPress + ",\"SecurityPin\" : \"" + kPin, "no JSON object", true},
                {"event " + kPress + R"(,"program":")" + m_note + "\"}", "names a program", true},
                {"event " + kPress + R"(,"Source":"<a>&"})", "with markup", true},
                {R"(event {"Event":"9","owner":"]]><a>","Source":"ADF"})", "]]><a>\",\"Source\":\"ADF\"}>", true},
            });
        // sizeof counts the terminating null, so this is position 13, one character past the 12 of
        // a tag that begins the file.
        Write(kButtons, Read(kButtons).insert(sizeof "<ocpbuttons>", "<securitypin>" + kPin + "</securitypin>"));
        Set("ForceUsbEventDump", "1");
        Running service = StartService();
        if (!usb) {
            ASSERT_NO_FATAL_FAILURE(Pair());
        }
        ASSERT_TRUE(WaitForRegistration(kPin));
        const Running application = Start(kUser, {kWatchScanner, kDriver, "--xml"});
        ASSERT_TRUE(application->WaitFor("watching\n"));
        ASSERT_NO_FATAL_FAILURE(End(*service));

        // Misdeeds from the beginning are told before the service starts, so that even its first
        // request meets them. The others wait until it polls.
        for (const auto& [line, logged, registered, farewell] : misdeeds) {
            SCOPED_TRACE(line.substr(0, 100));
            if (!registered)
                Tell(line);
            service = StartService();
            if (registered) {
                ASSERT_TRUE(WaitForLog("&LP>"));
            }
            // A request that is just on its way drops what the scanner had for the computer.
            ASSERT_TRUE(OsTestWaitUntil([&] { return Tell(line), WaitForLog(logged, 2000); }));
            // The service says goodbye with a DELETE, so this makes the scanner silent for that
            // request as well.
            if (!farewell.empty())
                Tell(farewell);
            // A goodbye without an answer gets 4 seconds, as with "http DELETE silent 9999"; a
            // refused one, as with "http DELETE 403 9999", has to do with 2.
            ASSERT_NO_FATAL_FAILURE(End(*service, line.starts_with("http DELETE silent") || !farewell.empty() ? 4 : 2));
        }

        // Covers all rounds, since kRan is never emptied between them. Some of the events are
        // presses of the bound button 1, and one names the program itself.
        EXPECT_EQ(Starts(), 0);
        EXPECT_EQ(application->Stop(SIGTERM), 0);
        // The output is a row of documents with plain lines between them, while XML allows a
        // single root, so it gets one around it.
        Write("/tmp/documents.xml", "<all>" + application->Output() + "</all>");
        std::string complaints;
        EXPECT_EQ(Run(kUser, {"xmllint", "--noout", "/tmp/documents.xml"}, &complaints), 0) << complaints;
    }

    // Afterwards the scanner is well again, and the logs are empty.
    void End(OsTestCommand& service, int seconds = 2)
    {
        ASSERT_EQ(service.Stop(SIGTERM, seconds * 1000), 0);
        // Only after the service has ended, or its last requests would no longer meet the misdeed.
        for (const std::string method : {"POST", "GET", "DELETE", "SETTINGS"})
            Tell("http " + method + " 500 0");
        std::string found;
        // Alone, for addresses and times may hold the same digits; or as transfers are traced.
        const std::string pin = "\\b" + kPin + "\\b| 34 37 31 31 30 38";
        Run(kRoot, {"grep", "-rlE", "--exclude=*.buttons", "-e", pin, "/var/pilvo"}, &found);
        ASSERT_EQ(found, "");
        // After the search, which needs the logs, and before the next round, which would otherwise
        // find its line in the old ones.
        EmptyLogs();
    }
};

TEST_F(BadScanner, OnUsb)
{
    StartScanner({"--usb"});
    // A reply without a body, an unknown tag around a perfect press, three bytes where the header
    // alone takes eight, and a body of 1048576 letters and more.
    Suffer(
        {
            {RawReply('E', "Status: 200 OK\r\n\r\n"), "rsp no data", true},
            {RawReply('Z', "Status: 200 OK\r\n\r\n" + kPress + "}"), "unrecognized reply - 0x5a", true},
            {"raw bulkinterrupt 010203", "rsp no data", true},
            {RawReply('E', "Status: 200 OK\r\n\r\n" + kPress + ",\"a\":\"" + std::string(1 << 20, 'a') + "\"}"),
             "no JSON object", true},
            {"stall bulkoutinterrupt 3000", "req <DELETE>"},
        },
        /*usb=*/true);
}

TEST_F(BadScanner, OnTheNetwork)
{
    StartScanner({"--net", kAddress});
    Announce();  // a static address is tried only ten seconds after each start
    Suffer(
        {
            {R"(event {"Event":"9","a":")" + std::string(1 << 20, 'a') + "\"}", "COsMonitorCache::ButtonEvent", true},
            {"http GET 200 9999 -", "rsp <nodata>"},
        },
        /*usb=*/false);
}

}  // namespace
