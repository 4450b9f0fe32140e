/*
 * Prepares a folder and a configuration for each test and gives the tests their tools. A block
 * goes to disk with Make, Report describes it, Create passes both to COsImage, and Look or Run
 * lets other programs judge the result. Everything a test writes through Path lies in the one
 * folder, which the destructor removes.
 */
#include "tests/image/image_fixture.h"

#include <stdlib.h>
#include <sys/wait.h>

#include <cstdio>
#include <filesystem>
#include <sstream>

#include "os/config/os_coscfg.h"

namespace fs = std::filesystem;

OsImageTest::OsImageTest()
{
    // mkdtemp replaces the six X in place, so the name has to be a writable array and not a
    // literal.
    char name[] = "/tmp/osimageXXXXXX";
    m_folder = mkdtemp(name);
    // The libraries of the model that was built.
    const fs::path built = SUITE_BUILD_DIR "/model/zor_pilvo/lib";
    Set(OS_CFGTAG_DRIVERPATH, SUITE_BUILD_DIR "/model/zor_pilvo/lib/driver.so");
    char writer[512];
    COsCfg::GetPath(writer, sizeof writer, OS_PATH_READABLE_FILE_MODELDIR_PDFRAS_PDFRAS_WRITER);
    fs::create_directories(fs::path(writer).parent_path());
    // The writer is expected inside the model folder of the installation, so a link there leads to
    // the built one. create_symlink throws if the name is already taken.
    fs::create_symlink(built / "pdfras" / fs::path(writer).filename(), writer);
}

OsImageTest::~OsImageTest()
{
    fs::remove_all(m_folder);
}

std::string OsImageTest::Make(const std::string& name, const std::string& data) const
{
    OsTestInstallation::Write(Path(name), data);
    return Path(name);
}

std::string OsImageTest::Run(const std::string& command) const
{
    std::string output;
    FILE* const pipe = popen((command + " 2>&1").c_str(), "r");
    char buffer[4096];
    // The output is read to its end before pclose, so that the command is never cut off while it
    // still writes.
    for (size_t count; (count = fread(buffer, 1, sizeof buffer, pipe)) > 0;)
        output.append(buffer, count);
    const int status = pclose(pipe);
    // EXPECT and not ASSERT, since ASSERT can't be used in a function that returns a value. A
    // command ended by a signal counts as failed too.
    EXPECT_TRUE(WIFEXITED(status) && WEXITSTATUS(status) == 0) << command << "\n" << output;
    return output;
}

OsTestLook OsImageTest::Look(const std::string& path, int page) const
{
    // The system's own Python has the reader.
    const std::string pixels = Path("pixels");
    std::istringstream line(Run("/usr/bin/python3 '" SUITE_SOURCE_DIR "/tests/image/look.py' " + path + " " +
                                std::to_string(page) + " " + pixels));
    OsTestLook look;
    line >> look.pages >> look.width >> look.height >> look.dpi;
    // Every call uses the same file for the pixels, so they are fetched before another Look
    // replaces them.
    look.pixels = Read(pixels);
    return look;
}

void OsImageTest::Set(uint32_t tag, const char* value)
{
    g_poscfg->Set(OS_CFGSECTION_DSIDENTITY, tag, value, false);
}

// The block is the path of a file with the data, not the data itself, and the size need not match
// it, which some tests use.
std::string OsImageTest::Report(const std::string& block, size_t size, uint32_t width, uint32_t height, uint32_t resolution,
                                EOSIMAGEFORMAT format, EOSIMAGECOMPRESSION compression)
{
    char report[2048];
    EXPECT_EQ(COsImage::CreateReportImage(report, sizeof report, block.c_str(), static_cast<uint32_t>(size), width, height,
                                          resolution, format, 0, 0, compression, true),
              OS_STS_SUCCESS);
    return report;
}

// Works on a copy, so the caller's report stays as it was. Without the closing tag, insert would
// throw.
std::string OsImageTest::Insert(std::string report, const std::string& elements)
{
    return report.insert(report.find("</reportimage>"), elements);
}

// Turns named options into the long list of arguments, where several neighbours have the same type
// and could be exchanged unnoticed. Tests name just what differs from the defaults, in the order
// in which Options declares them.
EOSSTS OsImageTest::Create(COsImage& image, const std::string& file, const std::string& report, EOSIMAGEFILEFORMAT format,
                           const Options& options)
{
    return image.Create(file.c_str(), report.c_str(), options.temporary, options.keepmapped, format, options.multipage,
                        options.direct, options.iccprofile, options.dataoffset, options.pfxfile, options.pfxpassword,
                        options.encryption, options.sign, options.datetime, options.headeronly);
}
