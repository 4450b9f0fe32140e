// Turns a report into a file and finishes that file. Create parses the report into the object's
// state, settles the file format and hands over to one writer; plain saves of scans that have
// their file header already go through SaveRaw, which leaves that state alone. Close lets go of
// what the writer left open or mapped, deletes files or cuts the output to its length, and clears
// the state for the next image. It has to come after Create, since it works on the names and the
// file end found there.
#define OS_UNIT "os_cosimage"
// From a report to a file: the choice of the writer, and the end of a file.

#include <strings.h>

#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/image/os_cosimageimpl.h"

namespace {

constexpr int kCreateRetryMs = 10;
constexpr int kCreateRetryLimitMs = 5000;
constexpr uint32_t kCreateDefaultChunk = 16777216;

struct CreateExtension {
    const char* extension;
    EOSIMAGEFILEFORMAT format;
};
constexpr CreateExtension kCreateExtensions[] = {
    {".tif", OS_IMAGEFILEFORMAT_TIFF},         {".tiff", OS_IMAGEFILEFORMAT_TIFF},     {".jpg", OS_IMAGEFILEFORMAT_JFIF},
    {".jpeg", OS_IMAGEFILEFORMAT_JFIF},        {".bmp", OS_IMAGEFILEFORMAT_BMP},       {".dib", OS_IMAGEFILEFORMAT_DIB},
    {".rawbmp", OS_IMAGEFILEFORMAT_RAWBITMAP}, {".pdf", OS_IMAGEFILEFORMAT_PDFRASTER},
};

// Base 0 takes decimal, hexadecimal with 0x, and octal with a leading 0, so "010" is 8. Text that
// isn't a number gives 0.
int CreateSetting(EOSCFGTAG tag)
{
    return static_cast<int>(strtol(OsCfgSetting(tag), nullptr, 0));
}

// A dot counts only behind the last slash: "/scan.tif/page" is undefined, while "/scan/page.TIF"
// is a TIFF, as upper and lower case are the same.
EOSIMAGEFILEFORMAT CreateFormatFromName(const char* name)
{
    const char* const slash = strrchr(name, '/');
    const char* const extension = strrchr(slash ? slash : name, '.');
    for (const CreateExtension& one : kCreateExtensions)
        if (extension && strcasecmp(extension, one.extension) == 0)
            return one.format;
    return OS_IMAGEFILEFORMAT_UNDEFINED;
}

bool CreateIsJfif(const uint8_t* data)
{
    return memcmp(data, "\xFF\xD8\xFF\xE0", 4) == 0;
}

}  // namespace

COsImageImpl::COsImageImpl()
    : tiffversion(CreateSetting(OS_CFGTAG_FORCETIFFVERSION)), m_chunk(CreateSetting(OS_CFGTAG_FORCEFILECHUNKSIZE)),
      m_bitmapwidthmask(CreateSetting(OS_CFGTAG_FORCEBITMAPWIDTH))
{
    // Zero, which is also what an unreadable setting gives, and values beyond a signed 32-bit
    // number are replaced by 16 MiB.
    if (m_chunk == 0 || m_chunk > INT32_MAX)
        m_chunk = kCreateDefaultChunk;

    // With 2, only for sessions that serve such files over the network.
    const int supported = CreateSetting(OS_CFGTAG_FORCEPDFRASTERSUPPORTED);
    char protocol[16] = "";
    if (supported == 2)
        COsCfg::GetEnv("ZOR_TWAINPROTOCOL", "", sizeof protocol, protocol);
    if (supported == 1 || *protocol)
        LoadPdfraster();
}

COsImageImpl::~COsImageImpl()
{
    OsDelete(m_pdfrasterlibrary);
}

EOSSTS COsImageImpl::Create(const char* name, const char* report, const OsImageTarget& target, EOSIMAGEFILEFORMAT format,
                            EOSIMAGEMULTIPAGE multipage, bool iccprofile, uint64_t dataoffset, const char* pfxfile,
                            const char* pfxpassword, const char* encryptionprofile, bool sign, bool datetime,
                            bool headeronly)
{
    if (!name) {
        OsLogSerious("a_szFilename is null...");
        return OS_STS_FAIL;
    }
    if (!report) {
        OsLogSerious("a_szReportImage is null...");
        return OS_STS_FAIL;
    }
    OsLogDebug("COsImageImpl::Create - <%s>", name);
    OsLogDebug("%s", report);

    // The scan session saves each image as it is; one with an extension has its file header already.
    const bool plain = !target.temporary && !target.keepmapped && !target.direct && !sign && !datetime && !headeronly &&
                       !dataoffset && !pfxfile && !pfxpassword && !encryptionprofile;
    // Taken only for exactly this set of arguments. One option more, such as a date or a data
    // offset, leads to the writers below, because SaveRaw can't honour it.
    if (*name && *report && plain && iccprofile && format == OS_IMAGEFILEFORMAT_AUTO &&
        multipage == OS_IMAGEMULTIPAGE_NONE && strstr(report, "<imagefileext>"))
        return SaveRaw(name, report);

    m_image = {};
    fileformat = OS_IMAGEFILEFORMAT_UNDEFINED;
    // A copy, since GetFormatFromData may append an extension. The writers get this name, not the
    // caller's.
    if (!COsString::SStrCpy(m_outputname, sizeof m_outputname, name))
        return OS_STS_FAIL;
    if (const EOSSTS status = ParseReportImage(report, !headeronly); status != OS_STS_SUCCESS)
        return status;

    fileformat = format;
    if (format == OS_IMAGEFILEFORMAT_AUTO) {
        fileformat = CreateFormatFromName(name);
        if (fileformat == OS_IMAGEFILEFORMAT_UNDEFINED && !GetFormatFromData())
            return OS_STS_FAIL;
    }
    // Checked only now because the extension may just have changed the output name. Creating the
    // output would destroy data that is still to be read.
    if (OsImageIsSameFile(m_dataname, m_outputname)) {
        OsLogError("an image can't be written over its own data...<%s>", m_outputname);
        return OS_STS_FAIL;
    }
    // Leaves before the release below, so that m_kept isn't dropped between the pages of one file.
    if (fileformat == OS_IMAGEFILEFORMAT_TIFFMULTIPAGE)
        return CreateTiffMultiPage(m_outputname, multipage, target);

    m_kept.Release();
    m_outputkept = false;
    // The data offset reaches only the TIFF, JFIF and PDF/raster writers, and signing and
    // encryption only the last. The formats that can only be opened end in the default.
    switch (fileformat) {
    case OS_IMAGEFILEFORMAT_TIFF: return CreateTiff(m_outputname, target, iccprofile, datetime, dataoffset, headeronly);
    case OS_IMAGEFILEFORMAT_JFIF: return CreateJfif(m_outputname, target, dataoffset);
    case OS_IMAGEFILEFORMAT_BMP: return CreateBitmap(m_outputname, target, true, true);
    case OS_IMAGEFILEFORMAT_BMPTOPDOWN: return CreateBitmap(m_outputname, target, false, true);
    case OS_IMAGEFILEFORMAT_DIB: return CreateBitmap(m_outputname, target, true, false);
    case OS_IMAGEFILEFORMAT_DIBTOPDOWN:
    case OS_IMAGEFILEFORMAT_RAWBITMAP: return CreateBitmap(m_outputname, target, false, false);
    case OS_IMAGEFILEFORMAT_PDFRASTER:
        return CreatePdfraster(m_outputname, target, dataoffset, pfxfile, pfxpassword, encryptionprofile, sign);
    default: OsLogSerious("unrecognized a_eosimagefileformat...%d", fileformat); return OS_STS_FAIL;
    }
}

EOSSTS COsImageImpl::SaveRaw(const char* name, const char* report)
{
    const std::string data = OsImageGetElement(report, "imagefilename").value_or("");
    const uint64_t size = strtoul(OsImageGetElement(report, "imagesize").value_or("").c_str(), nullptr, 10);
    OsImageView view;
    const uint8_t* image = nullptr;
    // With size 0 there is nothing to read, and Data only shows that the block could be opened.
    // The result is then an empty .raw file.
    if (data.size() < sizeof m_dataname && view.Open(data.c_str(), COsMem::GetPageSize()))
        image = size ? view.Read(0, size) : view.Data();
    if (!image) {
        OsLogError("OsMemSharedAllocReadonly failed...");
        COsFile::Delete(name, OS_FILETYPE_FILE);
        return OS_STS_FAIL;
    }

    // Each comparison is guarded by the size, so short data isn't read past its end: a single byte
    // becomes .raw.
    const char* const extension = size >= 4 && CreateIsJfif(image)           ? ".jpg"
                                  : size >= 2 && memcmp(image, "BM", 2) == 0 ? ".bmp"
                                  : size >= 2 && memcmp(image, "II", 2) == 0 ? ".tif"
                                                                             : ".raw";
    const std::string path = std::string(name) + extension;
    const EOSSTS status =
        COsFile::WriteFile(path.c_str(), size ? static_cast<const void*>(image) : "", false, false, -1, size);
    if (status != OS_STS_SUCCESS) {
        OsLogError("OsFileWriteFile failed...");
        COsFile::Delete(path.c_str(), OS_FILETYPE_FILE);  // not half an image
    }
    return status;
}

// The name says nothing: the data's first bytes decide, and the name gets its extension.
bool COsImageImpl::GetFormatFromData()
{
    OsImageView data;
    const uint8_t* const image = data.Open(m_dataname, 4) ? data.Move(0, 4) : nullptr;
    if (!image) {
        OsLogSerious("failed to open input image file...");
        return false;
    }
    // Unlike in SaveRaw, unknown bytes count as TIFF, since bare pixels are to get a header from
    // the writer.
    const char* extension = ".tif";
    fileformat = OS_IMAGEFILEFORMAT_TIFF;
    if (CreateIsJfif(image)) {
        fileformat = OS_IMAGEFILEFORMAT_JFIF;
        extension = ".jpg";
    } else if (memcmp(image, "BM", 2) == 0) {
        fileformat = OS_IMAGEFILEFORMAT_BMP;
        extension = ".bmp";
    } else if (memcmp(image, "II", 2) != 0) {
        OsLogDebug("unspecified image file format, assuming TIFF...");
    }
    return COsString::SStrCat(m_outputname, sizeof m_outputname, extension) != nullptr;
}

// The undefined formats are 0 and fail here too. CreateBitmap relies on this check before it
// divides by the height.
bool COsImageImpl::IsComplete(bool needsdata) const
{
    if (m_image.width && m_image.height && m_image.size && m_image.resolution && m_eosimageformat && m_eosimagecompression &&
        (*m_dataname || !needsdata))
        return true;
    OsLogSerious("Parse data has a problem, something is missing from <reportimage>...");
    return false;
}

bool COsImageImpl::IsTarget(const OsImageTarget& target) const
{
    if (!target.direct || (!target.temporary && !target.keepmapped))
        return true;
    OsLogSerious("Flag error...");
    return false;
}

// Also the reset before the next image. A second call finds empty names and no kept output, so it
// touches no file.
void COsImageImpl::Close(bool deleteinput, bool deleteoutput, bool closeonly)
{
    // Finishes only the PDF/raster output and keeps the names, so that a later call can still
    // delete the files. Without such an output, the flag has no effect and the full close follows.
    if (closeonly && m_pdfrasteroutput) {
        m_pdfrasteroutput.reset();
        return;
    }
    // The mapping and the writer go first, because the file under them is to be deleted or
    // shortened next.
    m_kept.Release();
    m_pdfrasteroutput.reset();
    if (deleteinput && *m_dataname)
        COsFile::Delete(m_dataname, OS_FILETYPE_FILE);
    if (deleteoutput && *m_outputname)
        COsFile::Delete(m_outputname, OS_FILETYPE_FILE);

    // A kept output can be longer than its contents; fileend, when set, is where they end. Opening
    // is tried at least once, then again after each of up to 500 waits of 10 ms.
    if (m_outputkept && m_image.fileend && !deleteoutput) {
        COsFile file;
        int waited = 0;
        EOSSTS status;
        // Whoever looks at new files may still hold it. A temporary one is gone.
        while ((status = file.Open(m_outputname, OS_FILEOPEN_EXISTING, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE)) !=
                   OS_STS_SUCCESS &&
               status != OS_STS_FILE_NOTFOUND && waited < kCreateRetryLimitMs) {
            COsTime::Sleep(kCreateRetryMs, OS_UNIT, __LINE__);
            waited += kCreateRetryMs;
        }
        if (status == OS_STS_SUCCESS) {
            if (waited)
                OsLogProgress("COsImageImpl::Close: Had to wait to truncate file...%dms", waited);
            // The end is set at the current position, so the move has to come first.
            file.SetFilePointer64(OS_FILEPOINTER_BEGIN, m_image.fileend);
            file.SetEndOfFile();
        } else if (status != OS_STS_FILE_NOTFOUND) {
            OsLogError("COsImageImpl::Close: Failed to truncate file...");
        }
    }

    // Cleared last, as the steps above still need the names and fileend.
    m_image = {};
    m_outputkept = false;
    m_eosimageformat = OS_IMAGEFORMAT_UNDEFINED;
    m_eosimagecompression = OS_IMAGECOMPRESSION_UNDEFINED;
    m_dataname[0] = m_outputname[0] = 0;
}
