// A model whose own library reports the buttons.

#include <sys/stat.h>

#include <filesystem>
#include <fstream>

#include "tests/programs/panel.h"

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

namespace {

// Plays a model whose buttons come through its own library: the tests write presses into a named
// pipe and read the library's calls from kTasks. Layout waits for the newest button layout sent to
// the library, Touch sends one line from the panel. The pipe and ZOR_SIMPANEL have to be there
// before the service starts, since it inherits the environment. Where order matters, a test
// empties or removes the record first, so that a later match can't come from an earlier call.
class LegacyPanel : public Panel {
protected:
    static inline const std::string kPanel = "/run/panel";

    // The last layout that the library has got, once it holds the text.
    static std::string Layout(const std::string& text)
    {
        std::string layout;
        OsTestWaitUntil([&] {
            const std::string tasks = Read(kTasks);
            // Without such a call rfind gives npos, which min turns into the end of the text, so
            // substr yields an empty layout instead of throwing.
            const size_t begin = std::min(tasks.rfind("legacy.setocpbuttons"), tasks.size());
            layout = tasks.substr(begin, tasks.find('\n', begin) - begin);
            // All white space goes, so a text to be looked for must not contain any.
            std::erase_if(layout, isspace);
            return layout.find(text) != layout.npos;
        });
        // Also returned when the wait was in vain, so that the caller's matcher can show what was
        // there instead.
        return layout;
    }

    // Opening a pipe for writing blocks until somebody has it open for reading, so this waits for
    // a listener. The stream closes at the end of the statement.
    static void Touch(const std::string& line) { std::ofstream(kPanel) << line << std::endl; }
};

TEST_F(LegacyPanel, GetsEachLayoutAndStartsPrograms)
{
    UseLegacyModel();
    mkfifo(kPanel.c_str(), 0);
    // chmod sets the mode because the umask would have cut the one given to mkfifo.
    chmod(kPanel.c_str(), 0666);
    setenv("ZOR_SIMPANEL", kPanel.c_str(), 1);
    const std::string other = Script("other", "");
    // Leaves the item's end tag out, so it matches whatever else follows the text.
    const auto item = [](int number, const std::string& text) {
        return "<ocpbuttonitem><buttonnumber>" + std::to_string(number) + "</buttonnumber><text>" + text + "</text>";
    };
    BindButtons({{1, m_note, {"by button"}, "Note"}, {2, other, {}, "Other"}});
    StartScanner({"--usb"});
    const Running service = StartService();
    const Running application = StartWatcher();
    ASSERT_THAT(Layout("Other"), AllOf(HasSubstr(item(1, "Note")), HasSubstr(item(2, "Other"))));

    BindButtons({{2, m_note, {"by button"}, "Note"}, {1, other, {}, "Other"}});
    EXPECT_THAT(Layout(item(1, "Other")), HasSubstr(item(2, "Note")));
    std::filesystem::remove(other);
    Write(kButtons, Read(kButtons).insert(sizeof "<ocpbuttons>", "<securitypin>471108</securitypin>"));
    // Button 1 keeps its number but loses its text, as its program is gone. Neither that program's
    // path nor its name may reach the panel.
    EXPECT_THAT(Layout(item(1, "")), AllOf(HasSubstr("471108"), HasSubstr(item(2, "Note")), Not(HasSubstr(other))));
    EXPECT_THAT(Read(kButtons), HasSubstr(other));  // the user may put it back

    // The second round shows that the service takes up the panel again after "offline".
    for (const long starts : {1, 2}) {
        ASSERT_TRUE(WaitForText(kEvents, R"("Event":"monitoring")"));
        Touch("button 2");
        ASSERT_TRUE(OsTestWaitUntil([&] { return Starts() == starts; }));
        EXPECT_TRUE(application->WaitFor("button 2\n"));
        std::string record;
        // json.tool fails on a broken record and prints a space after each colon, hence the spaces
        // in the patterns below but not in the one above.
        EXPECT_EQ(Run(kUser, {"python3", "-m", "json.tool", kEvents}, &record), 0);
        EXPECT_THAT(record, AllOf(HasSubstr(R"("username": "anna")"), HasSubstr(m_note), HasSubstr(R"("Source": "ADF")")));

        // Emptied first, so that the layout and the close found below come after "offline".
        Write(kTasks, "", kRoot, 0666);
        Touch("offline");
        EXPECT_THAT(Layout("Note"), HasSubstr(item(2, "Note")));
        EXPECT_THAT(Read(kTasks), HasSubstr("legacy.interfaceclose"));
    }
    EXPECT_EQ(Read(kRan), "anna " + kHome + " by button\nanna " + kHome + " by button\n");
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    EXPECT_THAT(Logs(), Not(testing::ContainsRegex("\\b471108\\b")));
}

TEST_F(LegacyPanel, WorksOnWhenOneOfTwoScannersOfItsModelLeaves)
{
    UseLegacyModel();
    mkfifo(kPanel.c_str(), 0);
    chmod(kPanel.c_str(), 0666);
    setenv("ZOR_SIMPANEL", kPanel.c_str(), 1);
    StartScanner({"--usb", "--unplugged"});
    ASSERT_EQ(StartService()->Stop(SIGTERM), 0);  // the first one starts afresh for its filter
    const Running service = StartService();
    for (const char* const line : {"plug", "twin 10000002"}) {
        // Removed each time, or the first scanner's record would pass for the twin's.
        std::filesystem::remove(kEvents);
        Tell(line);
        ASSERT_TRUE(WaitForText(kEvents, R"("Event":"monitoring")")) << line;
    }
    Tell("unplug");
    // The press has to come after the service has noticed the loss, as the twin alone must then
    // answer for it.
    ASSERT_TRUE(OsTestWaitUntil([] { return Read(kPnpList).find("10000001") == std::string::npos; }));
    Touch("button 1");
    EXPECT_TRUE(OsTestWaitUntil([&] { return Starts() == 1; }));
}

TEST_F(LegacyPanel, IsAskedAgainWhileItIsBusyAndMayThrow)
{
    UseLegacyModel();
    Write(
        kScript,
        "answer legacy.monitorbegin busy 1\nanswer legacy.setocpbuttons exception 1\nanswer legacy.resourcelock busy 99 1\n",
        kRoot);
    StartScanner({"--usb"});
    ASSERT_EQ(StartService()->Stop(SIGTERM), 0);  // the first one starts afresh for its filter
    EmptyLogs();                                  // it may have got as far as this
    const Running service = StartService();
    ASSERT_TRUE(WaitForLog("scannerentry crashed..."));
    ASSERT_TRUE(WaitForLog("UpdateOcp(): exit...1"));  // the watch's first call has sent the layout again

    // From here on the record shows only what the new binding causes.
    Write(kTasks, "", kRoot, 0666);
    BindButtons({{2, m_note}});
    ASSERT_TRUE(WaitForText(kTasks, "legacy.resourcelock"));
    EXPECT_EQ(service->Stop(SIGTERM), 0);
    // The pattern takes five mentions, so up to four tries may have been made before the service
    // ended.
    EXPECT_THAT(Read(kTasks), Not(testing::ContainsRegex("(legacy.resourcelock.*){5}")));  // its tries weren't waited for
    EXPECT_THAT(Read(kTasks), AllOf(HasSubstr("legacy.interfaceclose"), Not(HasSubstr("legacy.setocpbuttons"))));
}

}  // namespace
