// tarnix connects the simulated scanner through the real service.

#include "tests/programs/programs.h"

class Connect : public Programs {
protected:
    static inline const std::string kAddress = "127.0.0.77";

    void Begin(const Words& options)
    {
        // The scanner is there before the service starts, so the service meets it in the state
        // that the options describe.
        StartScanner(options);
        m_service = StartSettledService();
    }

    // On a terminal: waits for each question and gives its answer.
    static Running Converse(const Words& options, const std::vector<std::pair<std::string, std::string>>& dialogue)
    {
        Words words = {kConnect};
        words.insert(words.end(), options.begin(), options.end());
        Running tarnix = Start(kUser, words, /*terminal=*/true);
        for (const auto& [question, answer] : dialogue) {
            // An answer is sent after its question has appeared. A missing question is reported
            // with the output so far, and the dialogue still goes on. The caller has to wait for
            // the program's end.
            EXPECT_TRUE(tarnix->WaitFor(question)) << question << "\n" << tarnix->Output();
            tarnix->Say(answer);
        }
        return tarnix;
    }

    Running m_service;
};

constexpr char kWhichWire[] = "[N/u] ";
constexpr char kWhichId[] = "Scanner's \"Pairing ID\": ";
constexpr char kAgain[] = "Do you want to try again? [Y/n] ";

TEST_F(Connect, ByUsbAlsoPairsTheScannersNetwork)
{
    Begin({"--usb", "--net", kAddress});
    // "x" is no choice, so the same question comes again before "u" is accepted.
    const Running tarnix = Converse({"-i"}, {{kWhichWire, "x"}, {kWhichWire, "u"}, {"press the 'Enter' key", ""}});
    EXPECT_EQ(tarnix->Wait(), 0);
    EXPECT_THAT(tarnix->Output(), HasSubstr("Attach the USB cable"));
    EXPECT_THAT(tarnix->Output(), HasSubstr("The scanner is now connected"));
    EXPECT_EQ(Commands("event"), "interfaceopen configurebegin configureset configureend interfaceclose ");
    // The address is in the filter although the user chose USB and never typed it.
    EXPECT_THAT(Read(kFilter), testing::AllOf(HasSubstr("<usb>"), HasSubstr(kAddress)));
    EXPECT_EQ(Run(kUser, {kConnect, "-u"}), 0) << "once more";
}

TEST_F(Connect, ByUsbFailsWithoutAScanner)
{
    Begin({"--usb", "--unplugged"});
    EXPECT_EQ(Run(kUser, {kConnect, "-u"}), 254);
}

TEST_F(Connect, ByAddressNameOrPairingCode)
{
    Write("/etc/hosts", "127.0.0.1 localhost\n" + kAddress + " scanner.test\n", kRoot);
    Begin({"--net", kAddress});
    // The pairing code is the address in hexadecimal, with the letter O accepted for zero: 7F 00
    // 00 4D is 127.0.0.77.
    for (const std::string& id : Words{kAddress, "scanner.test", "7FOOOO4D"}) {
        EXPECT_EQ(Run(kUser, {kConnect, "-n", id}), 0) << id;
        EXPECT_TRUE(WaitForText(kPnpList, "10000001")) << id;
    }
}

TEST_F(Connect, TellsAnOwnedScannerFromABusyOne)
{
    Begin({"--net", kAddress});
    Tell("set UserMode SINGLE");
    Tell("http POST 429 1000");
    std::string output;
    // Status 248 is -8 in eight bits, the number that the message shows.
    EXPECT_EQ(Run(kUser, {kConnect, "-n", kAddress}, &output), 248);
    EXPECT_THAT(output, HasSubstr("(-8)"));

    // The busy answer is taken back first, so that ownership alone causes the next failure, 249 or
    // -7.
    Tell("http POST 429 0");
    Tell("owner another-computer");
    const Running tarnix = Converse({"-i", "-n", kAddress}, {{"another computer owns the scanner", "n"}});
    EXPECT_EQ(tarnix->Wait(), 249);
}

TEST_F(Connect, AWrongAddressFailsAndLeavesTheUsbScannerListed)
{
    Begin({"--usb"});
    // Without this the check after the failed attempt could pass on an entry that arrived late.
    ASSERT_TRUE(WaitForText(kPnpList, "<usb>"));
    EXPECT_EQ(Run(kUser, {kConnect, "-n", "127.0.0.99"}), 254);
    EXPECT_TRUE(WaitForText(kPnpList, "<usb>"));
    const std::string attempt = "interfaceopen configurebegin configureset configureend interfaceclose ";
    // The failed connection leaves two complete rounds of events, where a successful one by USB
    // leaves one.
    EXPECT_EQ(Commands("event"), attempt + attempt);
}

TEST_F(Connect, AsksAgainUntilItWorksOrTheUserGivesUp)
{
    Begin({"--net", kAddress});
    // An empty answer takes the default, the network. The odd ID would be read as placeholders if
    // it were used as a printf format, so it must come back unchanged. "perhaps" repeats the
    // question, and "y" asks for a new ID.
    Running tarnix = Converse(
        {"-i"}, {{kWhichWire, ""}, {kWhichId, "%s%n<b>"}, {kAgain, "perhaps"}, {kAgain, "y"}, {kWhichId, kAddress}});
    EXPECT_EQ(tarnix->Wait(), 0);
    EXPECT_THAT(tarnix->Output(), HasSubstr("unable to connect to scanner \"%s%n<b>\" (1)"));

    // With the ID given as an argument, the first question is whether to try again.
    tarnix = Converse({"-i", "-n", "%s%n"}, {{kAgain, "N"}});
    EXPECT_EQ(tarnix->Wait(), 254);
    EXPECT_THAT(tarnix->Output(), HasSubstr(kWhichId + std::string("%s%n")));
    EXPECT_THAT(tarnix->Output(), HasSubstr("You have not successfully connected"));

    EXPECT_EQ(Converse({"-i", "-n"}, {{kWhichId, ""}})->Wait(), 255);
    EXPECT_EQ(Run(kUser, {kConnect, "-i"}), 255) << "no input";
    // When input ends after a failed attempt, the status is that of the failure, 254. Where input
    // ends before any attempt, it is 255.
    EXPECT_EQ(Run(kUser, {kConnect, "-i", "-n", "127.0.0.99"}), 254) << "no input";
}

// The whole way of a press, with the two applications that the documents point to.
TEST_F(Connect, AnApplicationHearsOfScannerAndButtonWhileTheButtonsProgramScans)
{
    BindButtons({{1, Script("scan", kScanPages + " " + kDriver + " --out /tmp/scans >/tmp/scanned 2>&1")}});
    // Starting unplugged lets the watcher run before the scanner appears, so it can't miss the
    // first event.
    Begin({"--usb", "--unplugged"});
    const Running watcher = StartWatcher();
    Tell("plug");
    EXPECT_TRUE(watcher->WaitFor("connected\n"));
    // Being connected is not yet being registered, so the press waits for both.
    ASSERT_TRUE(WaitForRegistration());
    Tell("press 1");
    EXPECT_TRUE(watcher->WaitFor("button 1\n"));
    EXPECT_TRUE(WaitForText("/tmp/scanned", "2 images in /tmp/scans")) << Read("/tmp/scanned");
    Tell("unplug");
    EXPECT_TRUE(watcher->WaitFor("disconnected\n"));
    EXPECT_EQ(watcher->Stop(SIGINT), 0) << watcher->Output();
    EXPECT_EQ(m_service->Stop(SIGTERM), 0);
}
