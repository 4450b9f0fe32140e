/*
 * Tests a ring buffer in shared memory with one writing and one reading end, both living in this
 * process. Messages go in through Write and come out through Read, which may take a message in
 * parts; the helpers turn the status codes into values that are easy to compare. Positions and
 * sizes lie in the shared header, where another program can change them, so the last test damages
 * them through a second mapping and expects refusals.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string>

#include "os/core/memory/os_cosmem.h"
#include "os/core/memory/os_cosringbuffer.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

class RingBuffer : public testing::Test {
protected:
    // Both ends in one process: its own locks never keep it out.
    void Open(int size)
    {
        // The ring has to exist before the other end can connect. The flag chooses the role: true
        // writes, false reads.
        ASSERT_EQ(writer.Create(path.c_str(), true, size), OS_STS_SUCCESS);
        ASSERT_EQ(reader.Connect(path.c_str(), false), OS_STS_SUCCESS);
    }
    // Gives the number of bytes taken, or the status as a negative number, so one comparison
    // covers both outcomes. The number may be smaller than the text.
    int Write(const std::string& text)
    {
        int written = 0;
        const EOSSTS status =
            writer.Write(reinterpret_cast<const unsigned char*>(text.data()), 0, static_cast<int>(text.size()), &written);
        return status == OS_STS_SUCCESS ? written : -status;
    }
    // Each call also sets the member remaining to what is left of the current message. The local
    // buffer has 1000 bytes, so max must not be more.
    std::string Read(int max = 1000)
    {
        unsigned char buffer[1000];
        int count = 0;
        const EOSSTS status = reader.Read(buffer, 0, max, &count, &remaining);
        return status == OS_STS_SUCCESS ? std::string(reinterpret_cast<char*>(buffer), static_cast<size_t>(count))
                                        : "status " + std::to_string(status);
    }
    // As another program sees and changes the memory.
    template <class Change>
    void Tamper(Change change)
    {
        // A second, writeable view of the same file: what change does to the header is seen at
        // once by the writer and the reader.
        void* const view = g_posmem->SharedAlloc(OS_SHAREDALLOC_OPEN, path.c_str(), 0, 0, 0, OS_SHAREDLOCK_NONE,
                                                 OS_SHAREDFLAG_OWNUSER, "test", 0);
        ASSERT_NE(view, nullptr);
        change(*static_cast<OsRingBufferHeader*>(view));
        g_posmem->Free(view, "test", 0, OS_LOG_MEMORY, true);
    }

    // The order matters: path is taken from installation, and the two ring ends are destroyed
    // before the services and the folder they need.
    const OsTestInstallation installation;
    const OsTestServices services{0};
    const std::string path = installation.Var("/ring");
    COsRingBuffer writer, reader;
    int remaining = 0;
};

TEST_F(RingBuffer, TakesWhatFits)
{
    Open(100);
    const std::string text = std::string(60, 'a') + std::string(40, 'b');
    // Status 14 stands for nothing to read, and Write gives the same one when there is no room.
    EXPECT_EQ(Read(), "status 14");
    EXPECT_EQ(Write(text), 100);
    EXPECT_EQ(Write(text), -14);
    EXPECT_EQ(reader.AvailableBytes(), 100);
    // Takes 60 of the 100 bytes; the message stays the current one, with 40 to come.
    EXPECT_EQ(Read(60), std::string(60, 'a'));
    EXPECT_EQ(remaining, 40);
    EXPECT_EQ(Write(text), -14) << "only a whole message gives its room back";
    EXPECT_EQ(Read(60), std::string(40, 'b'));
    EXPECT_EQ(remaining, 0);
    EXPECT_EQ(Write(std::string(64, 'c')), 64);
    // Of 100 bytes 64 are taken, yet 24 and not 36 go in, as the header of each message needs room
    // as well. The rest of the text is the caller's to send again.
    EXPECT_EQ(Write(text), 24) << "a part of the data";
    EXPECT_EQ(Read(), std::string(64, 'c'));
    EXPECT_EQ(Read(), std::string(24, 'a'));
    EXPECT_EQ(Read(), "status 14");
}

// Every size shifts the place where the ring's end cuts messages and headers.
TEST_F(RingBuffer, KeepsMessagesWholeAcrossItsEnd)
{
    Open(200);
    for (int round = 0; round < 2000; ++round) {
        // The lengths run through 1 to 83 and 1 to 37. These limits share no factor, so no pair of
        // lengths comes twice in 2000 rounds.
        const std::string first(static_cast<size_t>(1 + round % 83), static_cast<char>('a' + round % 26));
        const std::string second(static_cast<size_t>(1 + round % 37), static_cast<char>('A' + round % 26));
        ASSERT_EQ(Write(first), static_cast<int>(first.size())) << round;
        ASSERT_EQ(Write(second), static_cast<int>(second.size())) << round;
        // Two messages wait here, but only the bytes of the first are counted.
        ASSERT_EQ(reader.AvailableBytes(), static_cast<int>(first.size())) << round;
        ASSERT_EQ(Read(), first) << round;
        ASSERT_EQ(Read(), second) << round;
        ASSERT_EQ(Read(), "status 14") << round;
    }
}

TEST_F(RingBuffer, Reads256MessagesThatWaited)
{
    // A message of one byte takes 24 bytes of the ring, so this size lets all 256 wait at the same
    // time.
    Open(256 * 24);
    for (int message = 0; message < 256; ++message)
        ASSERT_EQ(Write("x"), 1);
    for (int message = 0; message < 256; ++message)
        ASSERT_EQ(Read(), "x") << message;
    EXPECT_EQ(Read(), "status 14");
}

TEST_F(RingBuffer, GivesEachRoleOnce)
{
    Open(100);
    COsRingBuffer other;
    EXPECT_EQ(other.Connect(path.c_str(), false), OS_STS_FAIL);
    reader.Close();
    EXPECT_EQ(other.Connect(path.c_str(), false), OS_STS_FAIL) << "also after the first one closed";
    unsigned char byte = 0;
    int count = 0;
    // The writing end can't read, not even from its own ring.
    EXPECT_EQ(writer.Read(&byte, 0, 1, &count, &count), OS_STS_FAIL);

    const std::string text(100, 'u');
    char back[64] = "";
    // The user area holds 64 bytes; of 100 offered the first 64 are stored, and count tells so
    // while the status is success.
    EXPECT_EQ(writer.UserAreaWrite(reinterpret_cast<const unsigned char*>(text.data()), 100, &count), OS_STS_SUCCESS);
    EXPECT_EQ(count, 64);
    EXPECT_EQ(writer.UserAreaRead(reinterpret_cast<unsigned char*>(back), 64, &count), OS_STS_SUCCESS);
    EXPECT_EQ(std::string(back, 64), text.substr(0, 64));
}

TEST_F(RingBuffer, RefusesOffsetsThatLeadOutOfTheMemory)
{
    Open(100);
    ASSERT_EQ(Write("text"), 4);
    // Saves the header, applies one change, expects each call to refuse, and puts the header back.
    // The message "text" is still waiting afterwards, so each case starts from the same state.
    const auto damage = [&](auto change) {
        OsRingBufferHeader whole;
        Tamper([&](OsRingBufferHeader& header) {
            whole = header;
            change(header);
        });
        EXPECT_EQ(Read(), "status 1");
        EXPECT_EQ(reader.AvailableBytes(), 0);
        EXPECT_EQ(Write("more"), -1);
        Tamper([&](OsRingBufferHeader& header) { header = whole; });
    };
    // Both positions point far behind the mapped memory; following them would read foreign
    // addresses.
    damage([](OsRingBufferHeader& header) { header.reader = header.writer = 1 << 30; });
    damage([](OsRingBufferHeader& header) { header.end = 1 << 30; });
    damage([](OsRingBufferHeader& header) { header.free = -8; });
    // Here the damage is in the first message, which begins right behind the header. Restoring the
    // header wouldn't mend it, so this case comes last.
    Tamper([](OsRingBufferHeader& header) { reinterpret_cast<OsRingBufferMessage*>(&header + 1)->size = 1 << 30; });
    EXPECT_EQ(Read(), "status 1");
}
