// Compresses plain image data to JPEG where needed and writes it out as a JFIF file. The
// compressing function isn't linked: its address is looked up in a reply of the configuration at
// first use and then kept in the object. CreateJfif leads the work: CompressToJpeg puts the
// compressed data into a temporary file, which takes the place of m_dataname, and that file is
// then copied to the target. For a target that isn't direct, the finished file is parsed again, so
// that m_image matches it.
#define OS_UNIT "os_cosimage"
// JFIF files, and the functions of the image library that compress and decompress.

#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"

namespace {

constexpr int kJfifArgument = 1;
constexpr int kJfifQuality = 80;

// The library isn't told the resolution. When its stream states none, the report's goes into the place for it.
void JfifSetResolution(const char* name, uint32_t resolution)
{
    constexpr uint64_t kDensity = 13;  // units, then x and y
    OsImageView view;
    uint8_t* const data = view.Open(name, COsMem::GetPageSize(), true) ? view.Move(0, kDensity + 5) : nullptr;
    // A stream that already states a unit keeps its own density. A resolution above 65535 is left
    // out because the fields have 16 bits.
    if (!data || memcmp(data + 6, "JFIF", 5) != 0 || data[kDensity] != 0 || resolution > UINT16_MAX)
        return;
    const uint8_t high = static_cast<uint8_t>(resolution >> 8);
    const uint8_t low = static_cast<uint8_t>(resolution);
    // Unit 1 means dots per inch, and the numbers stand high byte first: 300 is 0x012C and gives
    // 1, 1, 44, 1, 44.
    const uint8_t density[] = {1, high, low, high, low};
    memcpy(data + kDensity, density, sizeof density);
}

}  // namespace

// ---- The image library ----

// It is asked once for each object.
void COsImageImpl::LookUpFunctions()
{
    // Set before the search, so that a failed lookup counts as done too and isn't repeated.
    m_functionslookedup = true;
    const char* const reply = g_poscfg ? g_poscfg->TembraGetReportFunctions() : nullptr;
    const auto address = [reply](const char* name) -> uint64_t {
        // The name is searched for with its tags around it, so a longer name that merely contains
        // it doesn't match.
        const std::string entry = "<functionname>" + std::string(name) + "</functionname>";
        const char* const found = reply ? strstr(reply, entry.c_str()) : nullptr;
        // The search goes on behind the name found, so the pointer taken is the next one after it.
        const std::string text = found ? OsImageGetElement(found + entry.size(), "functionptr").value_or("") : "";
        return text.size() < 32 ? COsString::StrToFastHex64(text.c_str()) : 0;
    };
    m_compress = reinterpret_cast<OsImageCompressFunction>(address("OsImageCompress2"));
    m_decompress = reinterpret_cast<OsImageDecompressFunction>(address("OsImageDecompress"));
}

// The parameter must stay a reference: it refers to m_compress or m_decompress, which
// LookUpFunctions fills during the call. A copy would still be null when it is tested.
template <class Function>
Function COsImageImpl::FindFunction(const Function& function)
{
    const bool again = m_functionslookedup;
    if (!again)
        LookUpFunctions();
    if (!function)
        OsLogAt(again ? OS_LOG_SERIOUS : OS_LOG_ERROR, "no compression function registered...");
    return function;
}

OsImageDecompressFunction COsImageImpl::FindDecompression()
{
    // A function set in decompress goes first, and then no lookup takes place.
    return decompress ? decompress : FindFunction(m_decompress);
}

EOSSTS COsImageImpl::GetTempName(char (&name)[512]) const
{
    return COsFile::GetTempName(OsCfgSetting(OS_CFGTAG_LOGDIRECTORY), name, "osi", sizeof name);
}

EOSSTS COsImageImpl::Compress(const char* input, uint32_t imagesize, EOSIMAGECOMPRESSION compression, EOSIMAGEFORMAT format,
                              uint32_t width, uint32_t height, int arg1, int arg2, const char* output, uint32_t* size)
{
    if (!output) {
        OsLogSerious("a_szOutput is null...");
        return OS_STS_BADARG;
    }
    const OsImageCompressFunction function = FindFunction(m_compress);
    if (!function)
        return OS_STS_FAIL;
    const EOSSTS status = function(nullptr, input, imagesize, compression, format, width, height, arg1, arg2, output, size);
    if (status != OS_STS_SUCCESS) {
        OsLogSerious("compression function failed...");
        return status;
    }
    // The object turns to the new data after the function has succeeded; until then m_dataname
    // still names the input.
    COsString::SStrCpy(m_dataname, sizeof m_dataname, output);
    m_eosimagecompression = OS_IMAGECOMPRESSION_JPEG;
    return OS_STS_SUCCESS;
}

// ---- JFIF ----

EOSSTS COsImageImpl::CompressToJpeg()
{
    char name[512];
    if (GetTempName(name) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    const uint32_t resolution = m_image.resolution;
    // m_image.size is used twice: its value is the length of the input, and through its address it
    // receives the length of the compressed data.
    const EOSSTS status = Compress(m_dataname, m_image.size, OS_IMAGECOMPRESSION_JPEG, m_eosimageformat, m_image.width,
                                   m_image.height, kJfifArgument, kJfifQuality, name, &m_image.size);
    // After success the temporary file has to stay, since m_dataname names it now. After a
    // failure, whatever was written of it is removed.
    if (status == OS_STS_SUCCESS)
        JfifSetResolution(name, resolution);
    else if (COsFile::Exists(name))
        COsFile::Delete(name, OS_FILETYPE_FILE);
    return status;
}

EOSSTS COsImageImpl::CreateJfif(const char* name, const OsImageTarget& target, uint64_t dataoffset)
{
    if (!IsComplete(true) || !IsTarget(target))
        return OS_STS_FAIL;
    if (m_eosimagecompression == OS_IMAGECOMPRESSION_NONE) {
        // Compress takes a file name and no offset, so data that begins further inside a file
        // can't be handed to it.
        if (dataoffset) {
            OsLogError("only a whole data block can be compressed...<%s>", m_dataname);
            return OS_STS_FAIL;
        }
        if (const EOSSTS status = CompressToJpeg(); status != OS_STS_SUCCESS)
            return status;
    }

    OsImageView data;
    if (!data.Open(m_dataname, COsMem::GetPageSize())) {
        OsLogSerious("OsMemSharedAlloc failed...");
        return OS_STS_FAIL;
    }
    OsImageOutput output;
    // The size is read after the compression, so it is the compressed length. The first step that
    // fails keeps the later ones from running.
    if (output.Create(name, m_image.size, target) != OS_STS_SUCCESS ||
        output.Copy(data, dataoffset, m_image.size, m_chunk) != OS_STS_SUCCESS || output.Close() != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (target.direct)
        return OS_STS_SUCCESS;

    // The description says from now on what the file itself says.
    m_kept = std::move(output.View());
    // The parser reads through m_kept, so the view has to be moved there first, even when it is
    // released again below.
    if (ParseJfifHeader() != OS_STS_SUCCESS) {
        OsLogSerious("ParseJfifHeader failed...");
        m_kept.Release();
        return OS_STS_FAIL;
    }
    m_outputkept = target.keepmapped;
    if (!target.keepmapped)
        m_kept.Release();
    return OS_STS_SUCCESS;
}
