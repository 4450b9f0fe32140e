// The scanner goes and comes while an application has a session with it.

#include <filesystem>
#include <future>

#include "tests/support/common/command.h"
#include "tests/wire/wire_fixture.h"

namespace {

class Connection : public WireTest {
protected:
    // The events of the connection since the last call, up to the given one. The driver adds a "deviceoffline" of its
    // own to each answer "disconnected"; those in a row count as one.
    static std::string EventsUntil(const std::string& last)
    {
        std::string seen;
        // Events gather over several polls. A poll is read to its end even after the wanted event
        // has turned up, so the result can go beyond it; when the wait runs out, it holds what
        // came so far.
        OsTestWaitUntil([&] {
            const std::string list = Send("get", "<id>eventlist</id>");
            // The pattern fits both "deviceoffline" and "deviceonline". From ">deviceonline<" the
            // text between the brackets is taken and a blank added, so the events can be compared
            // as one line.
            for (size_t at = 0; (at = list.find(">deviceo", at)) != list.npos; ++at) {
                const std::string event = list.substr(at + 1, list.find('<', at) - at - 1) + " ";
                if (event != "deviceoffline " || !seen.ends_with(event))
                    seen += event;
            }
            return seen.find(last) != seen.npos;
        });
        return seen;
    }

    // The module has made the file for an image.
    static bool IsReadingImage()
    {
        // A descriptor may be closed between the listing and the look at its link. With the error
        // code this gives an empty path instead of an exception.
        std::error_code error;
        for (const auto& entry : std::filesystem::directory_iterator("/proc/self/fd"))
            if (std::filesystem::read_symlink(entry, error).string().find("/simscan_") != std::string::npos)
                return true;
        return false;
    }
};

TEST_P(Connection, IsLostInMidImageAndComesBack)
{
    // True for "usb" and for "openusb", which lose the scanner by its plug; the network wires lose
    // it by the end of its process.
    const bool usb = GetParam().ends_with("usb");
    Open("sheet\n");
    // The second round shows that a session which has recovered can be lost and recovered again.
    for (int round = 0; round < 2; ++round) {
        scanner->Do("stall imagefront 60000");
        ASSERT_EQ(Status("scanbegin"), "success");
        // TakeAll blocks until the scan's output ends, so it runs on a thread of its own while
        // this one takes the scanner away.
        std::future<std::string> seen = std::async(std::launch::async, [] { return TakeAll(); });
        // Without this wait the scanner could vanish before the image has begun, which would be
        // another case.
        EXPECT_TRUE(OsTestWaitUntil(IsReadingImage));
        // The cast to void gives both branches of the conditional the same type.
        usb ? void(scanner->Do("unplug")) : scanner->Kill();
        const Clock::time_point gone = Clock::now();
        EXPECT_EQ(seen.get(), "disconnected");
        // The loss has to be noticed by itself; a reader that sat out the stall would be far too
        // late.
        EXPECT_LT(Clock::now() - gone, std::chrono::seconds(1));
        EXPECT_EQ(Status("scanend"), "success");

        usb ? void(scanner->Do("plug")) : scanner->Start();
        // Lifted after the scanner is back and before the next scan, whose front image would
        // otherwise hang as well.
        scanner->Do("stall imagefront 0");
        EXPECT_EQ(EventsUntil("deviceonline"), "deviceoffline deviceonline ");
        EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
    }
}

TEST_P(Connection, IsFollowedWhileTheApplicationHoldsTheScanner)
{
    Open();
    ASSERT_EQ(Status("resourcebegin"), "success");
    scanner->Do("unplug");
    EXPECT_EQ(EventsUntil("deviceoffline"), "deviceoffline ");
    EXPECT_EQ(Status("scanbegin"), "disconnected");
    scanner->Do("plug");
    // The first "deviceoffline" was already taken above. This one stems from the answer
    // "disconnected" to the scanbegin in between.
    EXPECT_EQ(EventsUntil("deviceonline"), "deviceoffline deviceonline ");
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
    EXPECT_EQ(Status("resourceend"), "success");
}

TEST_P(Connection, IsMissingAtTheOpen)
{
    // Has to be in place before the first interfaceopen, which is the call under test.
    OsTestInstallation::Write(installation.Opt("/common/const/zor_pilvo_const.ini"),
                              "[driver.dsidentity]\nForceStartDesktopVelmond=0\n"
                              "[device.dsidentity]\nForceStartDesktopVelmond=0\nForceProbeRetries=1\n");
    scanner->Do("unplug");
    EXPECT_EQ(Status("interfaceopen", "<callername>test</callername>"), "disconnected");
    scanner->Do("plug");
    // The failed open must leave nothing behind that hinders a second one in the same process.
    Open();
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

class Hanging : public Connection {};

// The scan's thread waits in a transfer, which nothing can break off, and must not go on with that scan afterwards.
TEST_P(Hanging, IsLeftInMidScan)
{
    // Twenty sheets with pauses keep the scan going well past its first image, so there is still a
    // transfer for the stall to catch.
    std::string script;
    for (int sheet = 0; sheet < 20; ++sheet)
        script += "sheet\npause 300\n";
    Open(script);
    ASSERT_EQ(Status("scanbegin"), "success");
    EXPECT_EQ(Element(Next(), "status"), "success");
    // Set after the first image has arrived, so that the scan is known to be running.
    scanner->Do("stall bulkin 20000");
    EXPECT_EQ(Status("scanend"), "success");
    // The output must begin again with front1; an image left over from the abandoned scan would
    // show up here.
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

INSTANTIATE_TEST_SUITE_P(On, Hanging, testing::Values("usb"), WireTest::Name);

INSTANTIATE_TEST_SUITE_P(On, Connection, testing::Values("usb", "openusb", "network", "tls"), WireTest::Name);

// A suite of its own, because its scanner is attached by cable and network at once and the tests
// unplug one or the other.
class TwoWires : public Connection {};

TEST_P(TwoWires, FollowsTheScannerFromOneToTheOther)
{
    scanner->Do("unplug usb");
    Open();
    scanner->Do("plug usb");
    // The network was there throughout, yet the change to the cable shows as a loss and a return.
    EXPECT_EQ(EventsUntil("deviceonline"), "deviceoffline deviceonline ");
    // With the network gone, the scan can succeed over the cable alone, which proves that the
    // session has moved.
    scanner->Do("unplug net");
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");

    scanner->Do("plug net");
    scanner->Do("unplug usb");
    EXPECT_EQ(EventsUntil("deviceonline"), "deviceoffline deviceonline ");
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

// The list names the cable, another scanner in front of this one, nobody, a new name, half of all that.
TEST_P(TwoWires, KeepsEveryPageWhateverTheListSaysMeanwhile)
{
    scanner->Do("unplug usb");
    Open("paper 2400 3000\nsheets 40\n");
    const std::string list = OsTestInstallation::Read(scanner->ListFile());
    const std::string device = list.substr(list.find("<device>"), list.find("</devicelist>") - list.find("<device>"));
    // Replaces each occurrence and goes on behind the inserted text. This matters when the new
    // text contains the old, as in other + device, where the loop would otherwise never end. The
    // old text must not be empty.
    const auto with = [](std::string text, std::string_view old, std::string_view by) {
        for (size_t at = 0; (at = text.find(old, at)) != text.npos; at += by.size())
            text.replace(at, old.size(), by);
        return text;
    };
    // "ether>" matches the opening and the closing tag alike, so the changed entry stays well
    // formed. The other serial number makes it a different scanner.
    const std::string other = with(with(device, "ether>", "usb>"), scanner->Serial(), "10000002");
    const std::string lists[] = {with(list, "ether>", "staticip>"),
                                 with(list, device, other + device),
                                 with(list, device, other),
                                 with(list, ".local", "-2.local"),
                                 with(list, device, ""),
                                 list.substr(0, list.size() / 2)};
    std::string expected;
    for (int sheet = 1; sheet <= 40; ++sheet)
        expected += "front" + std::to_string(sheet) + " rear" + std::to_string(sheet) + " ";

    ASSERT_EQ(Status("scanbegin"), "success");
    size_t images = 0;
    // Runs for each image. The cable is plugged in at image 10, pulled at 20, plugged in at 30 and
    // so on, while the list changes every time: image 1 writes lists[1], image 6 starts over with
    // lists[0].
    const auto change = [&](const std::string&) {
        if (++images % 10 == 0)
            scanner->Do(images % 20 ? "plug usb" : "unplug usb");
        OsTestInstallation::Write(scanner->ListFile(), lists[images % std::size(lists)]);
    };
    // 40 sheets make 80 images; a page lost, doubled or out of order breaks the comparison.
    EXPECT_EQ(TakeAll(change), expected + "endofoutput");
    EXPECT_EQ(Status("scanend"), "success");
}

INSTANTIATE_TEST_SUITE_P(On, TwoWires, testing::Values("both"), WireTest::Name);

class Twin : public Connection {};

// The twin takes no tasks.
TEST_P(Twin, IsNotTakenForTheScanner)
{
    scanner->Do("twin 10000002");
    Open();
    EXPECT_EQ(Current("serialnumber"), scanner->Serial());
    scanner->Do("unplug");
    EXPECT_EQ(EventsUntil("deviceoffline"), "deviceoffline ");
    // Another twin appears while the scanner is away, when a session looking for it could most
    // easily pick the wrong one.
    scanner->Do("twin 10000003");
    scanner->Do("plug");
    // No "deviceoffline" in front this time: the earlier one is taken and no request has been
    // answered "disconnected" since.
    EXPECT_EQ(EventsUntil("deviceonline"), "deviceonline ");
    EXPECT_EQ(RunScan("sheet\n"), "front1 rear1 endofoutput");
}

INSTANTIATE_TEST_SUITE_P(On, Twin, testing::Values("both"), WireTest::Name);

}  // namespace
