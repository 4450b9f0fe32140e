// The simulated scanner as other programs see it: the tests of the transport and of the monitor rely on this.

#include <gmock/gmock.h>

#include <cstdio>
#include <future>

#include "tests/support/common/scanner.h"

namespace {

using testing::HasSubstr;

// Returns what the command writes to its standard output, zero bytes included; its exit status is
// dropped. The "e" keeps the pipe from being inherited by other programs started meanwhile.
std::string Printed(const std::string& command)
{
    std::string output;
    FILE* const program = popen(command.c_str(), "re");
    // An int, so that the byte 255 is not mistaken for EOF.
    for (int letter; (letter = fgetc(program)) != EOF;)
        output += static_cast<char>(letter);
    pclose(program);
    return output;
}

class SimulatedScanner : public testing::Test {
protected:
    // The body, a blank and the status.
    static std::string Curl(const std::string& url, const std::string& options = "")
    {
        // -k accepts the scanner's certificate without a known issuer, and -m 20 ends a request
        // that gets no answer. The quotes keep the shell from splitting the address at its "&".
        return Printed("curl -sk --noproxy '*' -m 20 -w ' %{http_code}' " + options + " '" + url + "'");
    }

    const OsTestInstallation installation;
};

TEST_F(SimulatedScanner, IsOnTheBusWhilePluggedIn)
{
    OsTestScanner scanner(installation, {.usb = true});
    EXPECT_THAT(Printed("lsusb"), HasSubstr("ID feed:1000"));
    scanner.Do("unplug");
    // The whole output must be empty, so lsusb may see no device besides the simulated one.
    EXPECT_EQ(Printed("lsusb"), "");
}

TEST_F(SimulatedScanner, SpeaksTlsOnItsPipesAndItsWebApi)
{
    OsTestScanner scanner(installation, {.net = true, .tls = true});
    // The frame that follows the echo is too short, which ends the connection.
    EXPECT_EQ(Printed("(printf 4711; head -c 17 /dev/zero) | openssl s_client -quiet -connect " + scanner.Address() +
                      ":5000 2>/dev/null"),
              std::string("4711", 5));
    EXPECT_THAT(Curl("https://" + scanner.Address() + "/api/config/settings"), HasSubstr(R"("HCC_ENABLE_SSL":"on")"));
    EXPECT_THAT(Curl("http://" + scanner.Address() + "/api/scanner/status"), HasSubstr(R"({"Status":{"Vid":"feed",)"));
    EXPECT_EQ(Curl("http://" + scanner.Address() + "/other"), "{} 404");
    scanner.Do("unplug");
    // curl prints 000 when no HTTP answer came at all.
    EXPECT_EQ(Curl("http://" + scanner.Address() + "/other"), " 000");
}

TEST_F(SimulatedScanner, TellsPressesToWhoeverIsRegistered)
{
    OsTestScanner scanner(installation, {.net = true});
    const std::string events = "http://" + scanner.Address() + "/api/scanner/event";
    const auto poll = [&](const char* rest) { return Curl(events + "?PCID=me&" + rest); };
    EXPECT_EQ(poll("EventSeqNum=0&Timeout=30"), "{} 404");
    // -d turns the request into a POST, which registers. The number returned is the one that the
    // first poll has to name.
    EXPECT_EQ(Curl(events, R"(-d '{"PCID":"me"}')"), R"({"Registered":{"EventSeqNum":"0"}} 200)");
    EXPECT_EQ(scanner.Do("registration"), R"({"PCID":"me"})");

    std::future<std::string> waiting = std::async(std::launch::async, poll, "EventSeqNum=0&Timeout=30");
    // A second poll with a short timeout runs out with 408 while the first is still waiting, so
    // one does not hold up the other.
    EXPECT_EQ(poll("EventSeqNum=0&Timeout=1"), "{} 408");
    scanner.Do("press 2");
    EXPECT_EQ(waiting.get(), R"({"EventSeqNum":"1","Source":"ADF","Event":"2"} 200)");

    // Naming event 1 as already seen makes the poll wait for the next one instead of getting the
    // same press again.
    waiting = std::async(std::launch::async, poll, "EventSeqNum=1&Timeout=30");
    scanner.Do("http DELETE 429 1");
    // The refused DELETE uses up the one 429 and the repeated one succeeds. That ends the
    // registration, so the waiting poll returns 404 before its timeout.
    EXPECT_EQ(Curl(events + "?PCID=me", "-X DELETE"), "{} 429");
    EXPECT_EQ(Curl(events + "?PCID=me", "-X DELETE"), "{} 200");
    EXPECT_EQ(waiting.get(), "{} 404");

    scanner.Do("set UserMode SINGLE");
    scanner.Do("owner other");
    // In this mode a scanner that belongs to someone else refuses a new registration.
    EXPECT_EQ(Curl(events, R"(-d '{"PCID":"me"}')"), "{} 403");
}

}  // namespace
