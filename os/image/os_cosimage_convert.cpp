// Gives bare image data a TIFF header: in the shared-memory block where it lies, in a caller's
// buffer, or in a file. The header isn't built here; a report describes the data, and
// COsImageImpl::Create makes a TIFF of the header alone. ConvertMakeHeader fetches it back from a
// temporary file for the first two, while the third keeps that file as its output. The data then
// goes behind the header unchanged, so the report must describe it exactly.
#define OS_UNIT "os_cosimage"
// TIFF headers for data that isn't in a file of its own.

#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"

namespace {

constexpr size_t kConvertHeader = 65536;
constexpr size_t kConvertReport = 512;

// The header that a TIFF file of the report's image would have. Its file is gone afterwards.
EOSSTS ConvertMakeHeader(const char* file, const char* report, std::span<const uint8_t> data, bool profileanddate,
                         void* header, size_t size, size_t* length)
{
    COsImageImpl* image = OsNew<COsImageImpl>();
    if (!image) {
        OsLogError("OsMemNew failed...");
        return OS_STS_LOWMEMORY;
    }
    // Only a view, so the caller's data must stay until the image is deleted.
    // ConvertReportimageToTiff passes an empty one.
    image->memorydata = data;
    // With headeronly the report may come without a data name, as the one from
    // CreateTiffImageFromData does. The flags also keep Create off its SaveRaw path, which would
    // copy the data without making a header.
    EOSSTS status = image->Create(file, report, {.temporary = true, .keepmapped = true}, OS_IMAGEFILEFORMAT_TIFF,
                                  OS_IMAGEMULTIPAGE_NONE, profileanddate, 0, /*pfxfile=*/nullptr, /*pfxpassword=*/nullptr,
                                  /*encryptionprofile=*/nullptr, /*sign=*/false, profileanddate, /*headeronly=*/true);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Create failed...%d", status);
    } else {
        status = image->GetHeaderData(header, size, length);
        if (status != OS_STS_SUCCESS)
            OsLogError("GetHeaderData failed...%d", status);
    }
    OsDelete(image);
    return status;
}

// Changes only the first match, and leaves the text alone when there is none.
bool ConvertReplace(std::string& text, const std::string& from, const std::string& to)
{
    const size_t at = text.find(from);
    if (at == text.npos)
        return false;
    text.replace(at, from.size(), to);
    return true;
}

}  // namespace

// Changes the block and its report in place. Success also covers two cases in which nothing
// changes: JPEG data that is to be skipped, and a block that starts with a TIFF header already.
// The block isn't enlarged, so it needs spare room behind the image.
EOSSTS COsImage::ConvertReportimageToTiff(char* a_szReportImage, size_t a_sizetReportImage, bool a_bSkipJpeg)
{
    if (!a_szReportImage || !*a_szReportImage || !a_sizetReportImage) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    if (a_bSkipJpeg && strstr(a_szReportImage, "<compressionmode>jpeg"))
        return OS_STS_SUCCESS;

    const std::string name = OsImageGetElement(a_szReportImage, "imagefilename").value_or("");
    const std::string sizetext = OsImageGetElement(a_szReportImage, "imagesize").value_or("");
    const size_t size = strtoul(sizetext.c_str(), nullptr, 10);
    const std::string file =
        std::string(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY)) + "/tiffheader." + std::to_string(OsTimeGetPerformanceTick());
    OsPtr<uint8_t> header(OsAlloc(kConvertHeader));
    if (!header) {
        OsLogError("OsMemAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    size_t length = 0;
    if (const EOSSTS status =
            ConvertMakeHeader(file.c_str(), a_szReportImage, {}, true, header.get(), kConvertHeader, &length);
        status != OS_STS_SUCCESS)
        return status;

    OsImageView data;
    if (!data.Open(name.c_str(), 0, true)) {
        OsLogError("OsMemSharedAlloc failed...");
        return OS_STS_LOWMEMORY;
    }
    if (data.Length() <= 7) {
        OsLogError("bad image, too small...");
        return OS_STS_FAIL;
    }
    // A little-endian TIFF. Without this check, a second call would put another header in front of
    // the first.
    if (memcmp(data.Data(), "II*\0", 4) == 0)
        return OS_STS_SUCCESS;
    // A header of 1000 bytes and an image of 50000 need a block of at least 51000, which is also
    // the image size that the report gets.
    if (data.Length() < length + size) {
        OsLogError("Shared memory buffer is too small to add the header...<%s>", name.c_str());
        return OS_STS_LOWMEMORY;
    }

    // The report first: when its new text doesn't fit, the data must stay as the old one says.
    std::string report = a_szReportImage;
    // Searched with its tags, so that the same digits elsewhere in the report aren't hit.
    ConvertReplace(report, "<imagesize>" + sizetext + "</imagesize>",
                   "<imagesize>" + std::to_string(size + length) + "</imagesize>");
    if (const std::optional<std::string> extension = OsImageGetElement(a_szReportImage, "imagefileext"))
        ConvertReplace(report, "<imagefileext>" + *extension + "</imagefileext>", "<imagefileext>tif</imagefileext>");
    else
        ConvertReplace(report, "</imagesize>", "</imagesize>\n\t\t<imagefileext>tif</imagefileext>");
    if (!COsString::SStrCpy(a_szReportImage, a_sizetReportImage, report.c_str()))
        return OS_STS_LOWMEMORY;
    // The ranges can overlap, which rules out memcpy, and the move must come before the header
    // overwrites the data's first bytes.
    memmove(data.Data() + length, data.Data(), size);
    memcpy(data.Data(), header.get(), length);
    return OS_STS_SUCCESS;
}

// The header goes straight into the caller's buffer, and the data is copied behind it. The source
// must not overlap the buffer, as the header would overwrite it. After the argument check, a
// failure leaves the total at 0.
EOSSTS COsImage::CreateTiffImageFromData(void* a_pvBuffer, size_t a_sizetBuffer, size_t* a_psizetTotal, const void* a_pvData,
                                         uint32_t a_u32ImageSize, uint32_t a_u32Width, uint32_t a_u32Height,
                                         uint32_t a_u32Resolution, EOSIMAGEFORMAT a_eosimageformat, int a_iBitsPerSample,
                                         int a_iSamplesPerPixel, EOSIMAGECOMPRESSION a_eosimagecompression, bool a_bPixels)
{
    if (!a_pvBuffer || !a_psizetTotal || !a_pvData) {
        OsLogError("bad argument...");
        return OS_STS_BADARG;
    }
    *a_psizetTotal = 0;
    char report[kConvertReport];
    if (const EOSSTS status =
            CreateReportImage(report, sizeof report, nullptr, a_u32ImageSize, a_u32Width, a_u32Height, a_u32Resolution,
                              a_eosimageformat, a_iBitsPerSample, a_iSamplesPerPixel, a_eosimagecompression, a_bPixels);
        status != OS_STS_SUCCESS)
        return status;
    char file[512];
    if (const EOSSTS status = COsFile::GetTempName(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY), file, "tifhdr", sizeof file);
        status != OS_STS_SUCCESS)
        return status;

    size_t length = 0;
    const EOSSTS status = ConvertMakeHeader(file, report, {static_cast<const uint8_t*>(a_pvData), a_u32ImageSize}, false,
                                            a_pvBuffer, a_sizetBuffer, &length);
    if (status != OS_STS_SUCCESS) {
        // A length that is set despite the error tells a header without enough room from a failure
        // before that point. The first is returned as OS_STS_FAIL, the second keeps its own
        // status.
        if (status == OS_STS_LOWMEMORY && length)
            OsLogError("not enough room for TIF header");
        return length ? OS_STS_FAIL : status;
    }
    if (length + a_u32ImageSize > a_sizetBuffer) {
        OsLogError("not enough room for the image");
        return OS_STS_FAIL;
    }
    memcpy(static_cast<char*>(a_pvBuffer) + length, a_pvData, a_u32ImageSize);
    *a_psizetTotal = length + a_u32ImageSize;
    return OS_STS_SUCCESS;
}

// Works in two steps on one name: Create leaves a file with just the header, then WriteFile brings
// the data from the caller's memory. The empty target makes the file neither temporary nor kept
// mapped.
EOSSTS COsImage::CreateTiffFileFromData(const char* a_szFilename, const void* a_pvData, uint32_t a_u32ImageSize,
                                        uint32_t a_u32Width, uint32_t a_u32Height, uint32_t a_u32Resolution,
                                        EOSIMAGEFORMAT a_eosimageformat, int a_iBitsPerSample, int a_iSamplesPerPixel,
                                        EOSIMAGECOMPRESSION a_eosimagecompression, bool a_bPixels)
{
    char report[kConvertReport] = "";
    CreateReportImage(report, sizeof report, nullptr, a_u32ImageSize, a_u32Width, a_u32Height, a_u32Resolution,
                      a_eosimageformat, a_iBitsPerSample, a_iSamplesPerPixel, a_eosimagecompression, a_bPixels);
    COsImageImpl image;
    image.memorydata = {static_cast<const uint8_t*>(a_pvData), a_u32ImageSize};
    const EOSSTS status = image.Create(a_szFilename, report, {}, OS_IMAGEFILEFORMAT_TIFF, OS_IMAGEMULTIPAGE_NONE,
                                       /*iccprofile=*/false, 0, /*pfxfile=*/nullptr, /*pfxpassword=*/nullptr,
                                       /*encryptionprofile=*/nullptr, /*sign=*/false, /*datetime=*/false,
                                       /*headeronly=*/true);
    if (status != OS_STS_SUCCESS)
        return status;
    return COsFile::WriteFile(a_szFilename, a_pvData, false, false, -1, a_u32ImageSize, true);
}
