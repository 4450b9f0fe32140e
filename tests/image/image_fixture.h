#pragma once
// A synthetic page in every form that a scan can have, and the eyes of other programs for what becomes of it.

#include <gtest/gtest.h>

#include <cstdint>
#include <string>

#include "os/image/os_cosimage.h"
#include "tests/support/common/installation.h"
#include "tests/support/framework/program.h"

// What a reader that isn't ours finds in an image file.
struct OsTestLook {
    int pages = 0;
    uint32_t width = 0;
    uint32_t height = 0;
    int dpi = 0;
    std::string pixels;  // rows of bytes: grey, or red, green, blue
};

class OsImageTest : public testing::Test {
protected:
    OsImageTest();
    ~OsImageTest() override;

    std::string Path(const std::string& name) const { return m_folder + "/" + name; }
    std::string Make(const std::string& name, const std::string& data) const;
    static std::string Read(const std::string& path) { return OsTestInstallation::Read(path); }
    OsTestLook Look(const std::string& path, int page = 0) const;
    std::string Run(const std::string& command) const;  // its output; a failure fails the test

    static void Set(uint32_t tag, const char* value);

    // The report of a data block in pixels.
    static std::string Report(const std::string& block, size_t size, uint32_t width, uint32_t height, uint32_t resolution,
                              EOSIMAGEFORMAT format, EOSIMAGECOMPRESSION compression);
    static std::string Insert(std::string report, const std::string& elements);

    struct Options {
        bool temporary = false;
        bool keepmapped = false;
        bool direct = false;
        bool iccprofile = false;
        bool datetime = false;
        bool headeronly = false;
        bool sign = false;
        EOSIMAGEMULTIPAGE multipage = OS_IMAGEMULTIPAGE_NONE;
        uint64_t dataoffset = 0;
        const char* pfxfile = nullptr;
        const char* pfxpassword = nullptr;
        const char* encryption = nullptr;
    };
    static EOSSTS Create(COsImage& image, const std::string& file, const std::string& report, EOSIMAGEFILEFORMAT format,
                         const Options& options);
    static EOSSTS Create(COsImage& image, const std::string& file, const std::string& report, EOSIMAGEFILEFORMAT format)
    {
        return Create(image, file, report, format, Options());
    }

    const OsTestInstallation m_installation;
    const OsTestServices m_services;
    std::string m_folder;
};
