/*
 * Checks how a console object reads lines and plays sounds, with pipes, a pseudo-terminal and
 * plain files in place of keyboard, screen and sound card. StandardStream puts such a descriptor
 * in the place of a standard one and gives the former back when it goes out of scope. ReadLine
 * asks for one line, which comes either from the input or from what EditLinePush left.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string>

#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

namespace {

// Takes the place of a standard descriptor.
class StandardStream {
public:
    // The former descriptor is duplicated before dup2 closes the original, as nothing could bring
    // it back afterwards.
    StandardStream(int stream, int descriptor) : m_stream(stream), m_former(dup(stream)) { dup2(descriptor, stream); }
    ~StandardStream()
    {
        // What is still in the buffer belongs to the replacement, so it has to go out before the
        // descriptor changes back.
        fflush(stdout);
        dup2(m_former, m_stream);
        close(m_former);
    }

private:
    int m_stream;
    int m_former;
};

std::string ReadLine(COsFile& console, const char* prompt)
{
    char line[64];
    console.EditLineRead("", prompt, line, sizeof(line));
    return line;
}

TEST(Console, LinesWithoutEditor)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsFile console;
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // The text is in the pipe before anything reads, so a single thread is enough.
    ASSERT_EQ(write(ends[1], "first line\n", 11), 11);
    const StandardStream input(STDIN_FILENO, ends[0]);
    testing::internal::CaptureStdout();
    const std::string first = ReadLine(console, "name?");
    // The pushed line must be taken without touching the input: the pipe is empty by then and its
    // other end still open, so a read would wait forever.
    console.EditLinePush("yes");
    const std::string second = ReadLine(console, "sure?");
    // The pushed answer is shown behind its prompt, as nobody typed it. The line from the pipe is
    // not.
    EXPECT_EQ(testing::internal::GetCapturedStdout(), "name? sure? yes\n");
    EXPECT_EQ(first, "first line\n");
    EXPECT_EQ(second, "yes\n");
}

TEST(Console, LinesWithEditor)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    // O_NOCTTY keeps the test from getting this as its controlling terminal.
    const int typist = posix_openpt(O_RDWR | O_NOCTTY);
    ASSERT_TRUE(grantpt(typist) == 0 && unlockpt(typist) == 0);
    const int terminal = open(ptsname(typist), O_RDWR | O_NOCTTY);
    // A line, an empty one, the line before it again, and one that is corrected.
    const std::string keys = "first line\r\r\x10\rlast\b\bst\r";
    ASSERT_EQ(write(typist, keys.data(), keys.size()), static_cast<ssize_t>(keys.size()));
    std::string read;
    {
        // The console is made after both streams and therefore ends before them, while the
        // terminal is still in place. The block closes before the check, so that a failure is
        // printed to the real output.
        const StandardStream input(STDIN_FILENO, terminal);
        const StandardStream output(STDOUT_FILENO, terminal);
        COsFile console;
        console.EditLineInit();
        for (int i = 0; i < 4; ++i)
            read += ReadLine(console, i == 0 ? "B\xfcro?" : "name?") + "|";  // in whatever encoding
        console.EditLinePush("yes");
        read += ReadLine(console, "sure?");
    }
    // The bars separate the lines. The empty one comes back without a newline, so two bars stand
    // side by side.
    EXPECT_EQ(read, "first line\n||first line\n|last\n|yes\n");
}

TEST(Console, SoundsGoToThePlayer)
{
    const OsTestInstallation installation;
    const OsTestServices services;
    COsFile console;
    // The blank and the dollar sign in the name must reach the player unchanged.
    const std::string sound = installation.Var("/a $beep.wav");
    const std::string heard = installation.Var("/heard");
    EXPECT_EQ(console.Sound("", 0), OS_STS_BADARG);
    EXPECT_EQ(console.Sound(sound.c_str(), 0), OS_STS_FILE_NOTFOUND);
    OsTestInstallation::Write(sound, "beep");
    // The first character is the separator, so this is cp with three arguments: "--", the sound in
    // place of %s, and the target.
    const std::string command = "$/bin/cp$--$%s$" + heard;
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPLAYSOUND, command.c_str(), false);
    EXPECT_EQ(console.Sound(sound.c_str(), 0), OS_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(heard), "beep");
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPLAYSOUND, "$a$b$c$d$e$f$g", false);
    EXPECT_EQ(console.Sound(sound.c_str(), 0), OS_STS_FAIL);

    // The system's own player, whose sound card is a file.
    const std::string samples(1600, 'a');
    const std::string settings = installation.Var("/asound.conf");
    const std::string played = installation.Var("/played");
    // The length is given because the header contains zero bytes, at which the text would
    // otherwise end.
    const std::string header("RIFF\x64\x06\0\0WAVEfmt \x10\0\0\0\1\0\1\0\x40\x1F\0\0\x80\x3E\0\0\2\0\x10\0data\x40\6\0\0",
                             44);
    OsTestInstallation::Write(sound, header + samples);
    // Makes ALSA's default device write the raw samples into a file, so the test needs no sound
    // card.
    OsTestInstallation::Write(settings,
                              "pcm.!default { type file file \"" + played + "\" format raw slave.pcm { type null } }\n");
    setenv("ALSA_CONFIG_PATH", settings.c_str(), 1);
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_FORCEPLAYSOUND, "", false);
    EXPECT_EQ(console.Sound(sound.c_str(), 0), OS_STS_SUCCESS);
    // Only the beginning is compared, as more may follow the samples.
    EXPECT_TRUE(OsTestInstallation::Read(played).starts_with(samples));
}

}  // namespace
