/*
 * Tests COsResource, which keeps named pieces of data in a container inside a program file: the
 * data first, then a footer whose entries 0 to 62 describe the pieces and whose entry 63 describes
 * the container. SetUp takes the container of the running test program apart into m_blobs and
 * m_footer. Tests change these and let WriteProgram put them behind a shortened program, then read
 * the file back. One test instead updates a copy of a real program step by step and checks that it
 * still runs.
 */
#include "os/xml/os_cosresource.h"

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <map>
#include <string>

#include "os/core/memory/os_cosmem.h"
#include "tests/support/common/installation.h"

namespace {

using Resources = std::map<std::string, std::string>;

class ResourceTest : public testing::Test {
protected:
    void SetUp() override
    {
        COsResource resource;
        char name[64];
        void* copy = nullptr;
        uint64_t start, end, size;
        const char* placement = nullptr;
        // For the running program this hands out a copy of the whole container, which the caller
        // frees. It ends with the footer, so what comes before that is the data.
        ASSERT_EQ(resource.FindFirst(OS_RESOURCE_LOCAL, name, sizeof name, &start, &end, &copy, &size, nullptr, nullptr,
                                     &placement),
                  OS_STS_SUCCESS);
        EXPECT_STREQ(placement, "elf");
        m_blobs.assign(static_cast<char*>(copy), size - sizeof m_footer);
        std::memcpy(&m_footer, static_cast<char*>(copy) + m_blobs.size(), sizeof m_footer);
        g_posmem->Free(copy, "resource_test", __LINE__, OS_LOG_MEMORY, true);
        m_program = OsTestInstallation::Read("/proc/self/exe").substr(0, 5000);  // a file that has no sections any more
        // In the header of a 64-bit ELF file these 8 bytes are the offset of the section headers.
        // With zero there, the container can't be found as a section and has to be found at the
        // end of the file.
        std::memset(m_program.data() + 0x28, 0, 8);
    }

    static Resources ReadAll(const std::string& file)
    {
        Resources all;
        COsResource resource;
        char name[64] = "";
        for (EOSSTS sts = resource.FindFirst(file.c_str(), name, sizeof name, nullptr, nullptr, nullptr, nullptr, nullptr,
                                             nullptr, nullptr);
             sts == OS_STS_SUCCESS; sts = resource.FindNext(name, sizeof name)) {
            // Open and Close run on the same object between FindFirst and FindNext, so they must
            // not lose the place of the search.
            EXPECT_EQ(resource.Open(file.c_str(), name), OS_STS_SUCCESS);
            // Copied before Close, while the resource is still open.
            all[name].assign(static_cast<char*>(resource.GetPointer()), resource.GetSize());
            resource.Close();
        }
        return all;
    }

    std::string WriteProgram(const char* name)
    {
        const std::string file = m_installation.Var(std::string("/") + name);
        // The footer has to be the last thing in the file, directly behind the data it describes.
        OsTestInstallation::Write(file,
                                  m_program + m_blobs + std::string(reinterpret_cast<char*>(&m_footer), sizeof m_footer));
        return file;
    }

    OsTestInstallation m_installation;
    COsMem m_memory{OS_MEMMETHOD_GLOBALALLOC, 1};
    std::string m_blobs;  // of the test program's own container
    OsResourceFooter m_footer;
    std::string m_program;
};

TEST_F(ResourceTest, ReadsEachKindOfContainer)
{
    const Resources own = ReadAll(OS_RESOURCE_LOCAL);
    ASSERT_TRUE(own.contains("VERSION"));
    EXPECT_EQ(own.at("VERSION").size(), 8u);

    EXPECT_EQ(ReadAll(WriteProgram("relative")), own);
    // Offsets count from the start of the container at first. Adding the 5000 bytes of the program
    // makes them count from the start of the file, so 100 becomes 5100. Slots without a name are
    // unused and stay as they are.
    for (int slot = 0; slot < 63; ++slot)
        if (m_footer.aentry[slot].szName[0])
            m_footer.aentry[slot].u64Offset += m_program.size();
    // With flags and size of the container's own entry at zero, the entries have to be read by
    // their offsets in the file.
    m_footer.aentry[63].u64Flags = 0;
    m_footer.aentry[63].u64Size = 0;
    EXPECT_EQ(ReadAll(WriteProgram("absolute")), own);
}

TEST_F(ResourceTest, TellsVersions)
{
    // The new version is as long as the old one, 8 characters, so no other offset shifts. Two
    // digits make one part, without leading zeros: 01020003 reads as 1.2.0.3.
    for (int slot = 0; slot < 63; ++slot)
        if (strcmp(m_footer.aentry[slot].szName, "VERSION") == 0)
            m_blobs.replace(m_footer.aentry[slot].u64Offset, 8, "01020003");
    const std::string file = WriteProgram("program");
    char version[32];
    EXPECT_EQ(COsResource::GetVersion(file.c_str(), version, sizeof version, "version"), OS_STS_SUCCESS);
    EXPECT_STREQ(version, "1.2.0.3");
    // A missing file has a status of its own, different from that of a file without a container
    // below.
    EXPECT_EQ(COsResource::GetVersion((file + "x").c_str(), version, sizeof version), OS_STS_FILE_NOTFOUND);

    // A name that a shell would run must not.
    const std::string trap = m_installation.Var("/$(touch trapped)");
    OsTestInstallation::Write(trap, m_program);
    EXPECT_EQ(COsResource::GetVersion(trap.c_str(), version, sizeof version), OS_STS_NODATA);
    // A shell would have created the file in the working directory, hence the path without a
    // directory.
    EXPECT_FALSE(std::filesystem::exists("trapped"));
}

TEST_F(ResourceTest, ChangesTheResourcesOfAProgramThatStillRuns)
{
    const std::string program = m_installation.Opt("/scanpages");
    std::filesystem::create_directories(m_installation.Opt());
    std::filesystem::copy_file(SUITE_BUILD_DIR "/scanpages", program);
    const auto answer = [&] { return system((program + " >/dev/null 2>&1").c_str()); };
    // What the program returns before any change. The same value later on shows that it still
    // starts and behaves as before.
    const int usage = answer();
    const auto update = [&](const std::string& name, std::string data, bool absolute = false) {
        return COsResource::Update(program.c_str(), name.c_str(), OS_RESOURCETYPE_DATA, data.size(), data.data(), false,
                                   nullptr, false, absolute);
    };

    EXPECT_EQ(update("ONE", "1"), OS_STS_SUCCESS);
    EXPECT_EQ(update("TWO", "22", /*absolute=*/true), OS_STS_SUCCESS);
    EXPECT_EQ(update("THREE", "333"), OS_STS_SUCCESS);
    // Names match whatever their case: this replaces the data of ONE, which keeps its spelling.
    EXPECT_EQ(update("one", "other"), OS_STS_SUCCESS);
    // Empty data removes the resource.
    EXPECT_EQ(update("TWO", ""), OS_STS_SUCCESS);
    const Resources expected = {{"ONE", "other"}, {"THREE", "333"}};
    EXPECT_EQ(ReadAll(program), expected);

    EXPECT_EQ(COsResource::UpdateObjCopy(OS_CFGOSPLATFORM_LINUX, program.c_str(), /*a_blAdd=*/true), OS_STS_FAIL);
    // Moves the container from the end of the file into a section, where objdump lists it. The
    // resources must be the same afterwards.
    ASSERT_EQ(COsResource::UpdateSwitchToElf(program.c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(system(("objdump -h " + program + " | grep -q zorzor").c_str()), 0);
    EXPECT_EQ(ReadAll(program), expected);
    EXPECT_EQ(COsResource::Dump(program.c_str(), "THREE", m_installation.Opt("/out").c_str()), OS_STS_SUCCESS);
    EXPECT_EQ(OsTestInstallation::Read(m_installation.Opt("/out")), "333");
    EXPECT_EQ(answer(), usage);

    // Two resources are left, so N3 is the third and count is the number there would be after the
    // update. The 62nd still fits and the 63rd is refused.
    for (int count = 3; count <= 63; ++count)
        EXPECT_EQ(update("N" + std::to_string(count), "n"), count < 63 ? OS_STS_SUCCESS : OS_STS_LOWMEMORY);
    // The refused update must not cost any of the resources already there.
    EXPECT_EQ(ReadAll(program).size(), 62u);
    EXPECT_EQ(answer(), usage);
}

TEST_F(ResourceTest, RefusesWhatDoesNotFit)
{
    COsResource resource;
    // Each case starts from this copy, so that it shows the effect of its own damage alone.
    const OsResourceFooter intact = m_footer;
    const struct {
        const char* name;
        void (*damage)(OsResourceFooter&);
    } cases[] = {
        {"container-larger-than-file", [](OsResourceFooter& footer) { footer.aentry[63].u64Size = ~0ULL; }},
        {"container-smaller-than-directory", [](OsResourceFooter& footer) { footer.aentry[63].u64Size = 100; }},
        {"offset-outside",
         [](OsResourceFooter& footer) {
             // An offset of 2^64 - 5 plus the 8 bytes of VERSION wraps around to 3, so a check of
             // the sum alone would take it for a place inside the file. All slots are damaged
             // because VERSION may be in any of them.
             for (int slot = 0; slot < 63; ++slot)
                 footer.aentry[slot].u64Offset = ~0ULL - 4;
         }},
        {"size-outside",
         [](OsResourceFooter& footer) {
             // Here nothing wraps around; the size is simply far larger than the file.
             for (int slot = 0; slot < 63; ++slot)
                 footer.aentry[slot].u64Size = 1ULL << 40;
         }},
        {"no-trailer", [](OsResourceFooter& footer) { footer.aentry[63].szName[0] = 'x'; }},
    };
    for (const auto& [name, damage] : cases) {
        m_footer = intact;
        damage(m_footer);
        EXPECT_EQ(resource.Open(WriteProgram(name).c_str(), "VERSION"), OS_STS_NODATA) << name;
    }
    OsTestInstallation::Write(m_installation.Var("/short"), "short");
    // Five bytes can't hold a footer, which gives a different status from a footer that is there
    // but wrong.
    EXPECT_EQ(resource.Open(m_installation.Var("/short").c_str(), "VERSION"), OS_STS_FAIL);
}

}  // namespace
