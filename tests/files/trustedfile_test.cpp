/*
 * Checks when OsReadTrustedFile hands out a file's text and when it refuses, judged by owner,
 * mode, content and what has happened to the file before. The fixture creates files with a chosen
 * owner and mode and reads them back, with "(missing)" standing for a refusal. The first two tests
 * look at files in a fixed state and at the log. The others write through COsFile, under a second
 * name or with a descriptor already open, and then read the file again under its usual name.
 */
#include "os/files/os_trustedfile.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <thread>

#include "os/core/os_guards.h"
#include "os/core/os_user.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedpath.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

// The test is root, and "daemon" is logged in.
class TrustedFile : public testing::Test {
protected:
    TrustedFile()
    {
        setenv("ZOR_USERNAME", "daemon", 1);
        // The services are optional only to delay them: as a plain member they would be built
        // before the constructor's body sets the user name.
        m_services.emplace();
    }

    std::string Make(const std::string& name, const std::string& text, const char* owner, mode_t mode)
    {
        const std::string path = m_installation.Var("/common/" + name);
        OsTestInstallation::Write(path, text);
        // Both calls return 0 or -1, so the combined value is 0 only if both succeeded. The group
        // is always root's.
        EXPECT_EQ(chown(path.c_str(), OsFindUserAccount(owner)->user, 0) | chmod(path.c_str(), mode), 0);
        return path;
    }

    static std::string Trusted(const std::string& path)
    {
        std::string text;
        return OsReadTrustedFile(path.c_str(), text, 0) == OS_STS_SUCCESS ? text : "(missing)";
    }

    OsTestInstallation m_installation;
    std::optional<OsTestServices> m_services;
};

TEST_F(TrustedFile, IsOneThatOnlyRootOrTheUserCanHaveWritten)
{
    // Owner and mode decide first: root or "daemon", with no write bit for others and no execute
    // bit. The content must also fit the extension. For .buttons the root element counts, after an
    // optional byte order mark, declaration and comments, so neither a tag inside JSON text nor an
    // ocpbuttons nested in another element will do.
    const struct {
        const char* name;
        const char* text;
        const char* owner;
        mode_t mode;
        bool trusted;
    } cases[] = {
        {"root.buttons", "<ocpbuttons/>", "root", 0644, true},
        {"user.buttons", "\xEF\xBB\xBF\n <ocpbuttons/>", "daemon", 0600, true},
        {"user.events", "{}", "daemon", 0644, true},
        {"other.buttons", "<ocpbuttons/>", "nobody", 0644, false},
        {"group.buttons", "<ocpbuttons/>", "daemon", 0664, false},
        {"script.buttons", "<ocpbuttons/>", "daemon", 0755, false},
        {"world.events", "{}", "root", 0646, false},
        {"renamed.buttons", "{\"a\":\"<button>\"}", "daemon", 0644, false},
        {"filter.buttons", "<devicelist><ocpbuttons/></devicelist>", "daemon", 0644, false},
        {"prolog.buttons", "<?xml version='1.0'?>\n<!-- 1 > 0 -->\n<ocpbuttons/>", "daemon", 0644, true},
    };
    // A refusal must be logged and an acceptance must not. The file goes on existing for
    // COsFile::Exists either way, so only the reading is denied.
    for (const auto& [name, text, owner, mode, trusted] : cases) {
        const std::string path = Make(name, text, owner, mode);
        EXPECT_EQ(Trusted(path), trusted ? text : "(missing)") << name;
        EXPECT_EQ(m_installation.IsLogged("not trusted (check its owner and mode)...<" + path), !trusted) << name;
        EXPECT_TRUE(COsFile::Exists(path.c_str()));
    }
    const std::string pipe = m_installation.Var("/common/pipe.events");
    // Nobody writes to this pipe, so a reader that opened it in the ordinary way would wait
    // forever.
    ASSERT_EQ(mkfifo(pipe.c_str(), 0644), 0);
    EXPECT_EQ(Trusted(pipe), "(missing)");
}

// The service looks at it all day.
TEST_F(TrustedFile, IsNamedInTheLogOnceForEachStateItHas)
{
    const std::string path = Make("other.buttons", "<ocpbuttons/>", "nobody", 0644);
    const auto told = [&] {
        return std::ranges::count_if(m_installation.Log(), [&](const OsTestLogLine& line) {
            return line.text.find("not trusted") != line.text.npos && line.text.find(path) != line.text.npos;
        });
    };
    // Three looks at an unchanged file add one line in total. The chmod at the end of the first
    // round gives the file a new state, so the second round adds one more and the count is 2.
    for (const int times : {1, 2}) {
        for (int look = 0; look < 3; ++look)
            EXPECT_EQ(Trusted(path), "(missing)");
        EXPECT_EQ(told(), times);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));  // a file's times are as fine as the system's clock
        ASSERT_EQ(chmod(path.c_str(), 0664), 0);
    }
}

// Anybody can give it another name, and the first one again.
TEST_F(TrustedFile, IsNoneIntoWhichTheSuiteHasWrittenUnderAnotherName)
{
    const std::string his = Make("his", "<ocpbuttons>his</ocpbuttons>", "nobody", 0444);
    const std::string other = m_installation.Var("/common/other");
    const char* const path = other.c_str();
    // Each way changes the file through the other name while root stays its owner, so owner and
    // mode alone wouldn't reveal it afterwards. The lambdas copy the pointer, which stays valid
    // because "other" outlives them.
    const std::function<bool()> ways[] = {
        [=] { return COsFile::WriteFile(path, "<ocpbuttons>his</ocpbuttons>") == OS_STS_SUCCESS; },
        [=] { return COsFile::WriteFile(path, "his", false, false, -1, 0, /*append=*/true) == OS_STS_SUCCESS; },
        [=] { return COsFile::Copy(his.c_str(), path, /*keeptimes=*/true) == OS_STS_SUCCESS; },
        [=] { return chmod(path, 0666) == 0 && COsFile::SetFileAccess(path, OS_FILEACCESS_READ, false) == OS_STS_SUCCESS; },
        [=] {  // a new file, where the folder's default rights keep it closed
            unlink(path);
            const OsOpenedFile file = OsPathOpen(path, O_WRONLY | O_CREAT, 0400);
            file.HandOver();
            return write(file.Get(), "<ocpbuttons/>", 13) == 13;
        },
    };
    for (const auto& way : ways) {
        SCOPED_TRACE(&way - ways);
        const std::string buttons = Make("model.buttons", "<ocpbuttons/>", "root", 0644);
        ASSERT_EQ(Trusted(buttons), "<ocpbuttons/>");
        // The order matters: the file moves to the other name, is written there, and moves back.
        // Reading it before proves that it was accepted until then.
        ASSERT_TRUE(rename(buttons.c_str(), path) == 0 && way() && rename(path, buttons.c_str()) == 0);
        EXPECT_EQ(Trusted(buttons), "(missing)");

        // Where the system lets him, he needn't even take the first name away.
        Make("model.buttons", "<ocpbuttons/>", "root", 0644);
        // Now both names lead to one file. The result of the way is ignored because it may well be
        // refused; it is enough that his text never comes out under the first name.
        ASSERT_EQ(link(buttons.c_str(), path), 0);
        way();
        unlink(path);
        EXPECT_EQ(Trusted(buttons).find("his"), std::string::npos);
    }
}

TEST_F(TrustedFile, IsWrittenInPlaceUnlessSomebodyElseMayHoldIt)
{
    const std::string path = Make("model.events", "", "daemon", 0666);
    // Opened while everybody may write, this descriptor keeps its right to write whatever the mode
    // becomes later. Only a new file under the name can shut it out.
    const OsDescriptor forger(open(path.c_str(), O_WRONLY));
    ASSERT_EQ(COsFile::WriteFile(path.c_str(), "the first"), OS_STS_SUCCESS);
    // In the same file these six bytes would turn "the first" into "forgedrst". They land in the
    // old file, which no longer has a name.
    ASSERT_EQ(write(forger.Get(), "forged", 6), 6);
    EXPECT_EQ(Trusted(path), "the first");

    const OsDescriptor follower(open(path.c_str(), O_RDONLY));
    ASSERT_EQ(COsFile::WriteFile(path.c_str(), "second"), OS_STS_SUCCESS);
    char text[16] = "";
    // The second write finds a file that others can't have open for writing, so it stays in place.
    // Had it been replaced too, this descriptor would still read the nine bytes of "the first".
    EXPECT_EQ(read(follower.Get(), text, sizeof text), 6);
    EXPECT_STREQ(text, "second");
}
