#pragma once
// Behind COsImage: the description of the current file, its kept view, and the writer and reader of each format.

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "os/core/os_habits.h"
#include "os/image/os_cosimage.h"
#include "os/image/os_imagefiles.h"
#include "os/image/os_pdfraster.h"

struct OsImageDescription {
    uint32_t header = 0;  // bytes in front of the image data
    uint32_t width = 0;   // pixels
    uint32_t height = 0;
    uint32_t size = 0;        // bytes of image data
    uint32_t resolution = 0;  // dots per inch
    uint32_t fileend = 0;     // where Close cuts a kept output; 0: nowhere
    uint32_t position = 0;    // of the header in the file
};

struct [[gnu::packed]] OsBitmapFileHeader {
    char magic[2];
    uint32_t length;  // of the file
    uint16_t reserved[2];
    uint32_t header;  // bytes in front of the pixels
};
static_assert(sizeof(OsBitmapFileHeader) == 14);

// Makes a JPEG file of uncompressed rows; the arguments are those of COsImage::Compress behind a context.
using OsImageCompressFunction = EOSSTS (*)(void*, const char*, uint32_t, EOSIMAGECOMPRESSION, EOSIMAGEFORMAT, uint32_t,
                                           uint32_t, int, int, const char*, uint32_t*);

// The text of a document's element, its CDATA wrapper taken off. Nothing without the opening tag; empty when the first
// closing tag is missing or stands in front. Logs nothing, so it serves documents with passwords too.
std::optional<std::string> OsImageGetElement(const char* document, const char* name);

class COsImageImpl {
public:
    COsImageImpl();
    ~COsImageImpl();

    EOSSTS Create(const char* name, const char* report, const OsImageTarget& target, EOSIMAGEFILEFORMAT format,
                  EOSIMAGEMULTIPAGE multipage, bool iccprofile, uint64_t dataoffset, const char* pfxfile,
                  const char* pfxpassword, const char* encryptionprofile, bool sign, bool datetime, bool headeronly);
    EOSSTS Open(const char* name, char* report, size_t size, EOSIMAGEFILEFORMAT* format, bool memfile);
    void Close(bool deleteinput, bool deleteoutput, bool closeonly);
    EOSSTS Save(const char* name);

    EOSSTS GetHeaderData(void* buffer, size_t size, size_t* transferred);
    EOSSTS GetImageData(void* buffer, size_t offset, size_t bytes, size_t* transferred);
    EOSSTS MapImageData(void** data, size_t* size);
    void UnmapImageData();

    EOSSTS Compress(const char* input, uint32_t imagesize, EOSIMAGECOMPRESSION compression, EOSIMAGEFORMAT format,
                    uint32_t width, uint32_t height, int arg1, int arg2, const char* output, uint32_t* size);

    int tiffversion;
    EOSIMAGEFILEFORMAT fileformat = OS_IMAGEFILEFORMAT_UNDEFINED;
    OsImageDecompressFunction decompress = nullptr;  // a registered one, instead of the library's
    OsPtr<char> metadata;                            // of the scan, for PDF/raster
    std::span<const uint8_t> memorydata;             // the image data, when the report names no file with it

private:
    // One page of a TIFF file. Pages behind the first have no file header of their own.
    struct TiffPage {
        uint32_t start = 0;
        uint32_t next = 0;  // where the following page begins; 0 after the last one
        bool multipage = false;
    };

    EOSSTS SaveRaw(const char* name, const char* report);
    EOSSTS ParseReportImage(const char* report, bool needsdata);
    EOSSTS MakeReportImage(const char* name, char* report, size_t size) const;
    bool GetFormatFromData();
    bool IsComplete(bool needsdata) const;
    bool IsTarget(const OsImageTarget& target) const;
    uint64_t GetPackedRowLength() const;  // 0 for an unknown format

    EOSSTS CreateTiff(const char* name, const OsImageTarget& target, bool iccprofile, bool datetime, uint64_t dataoffset,
                      bool headeronly);
    EOSSTS CreateTiffMultiPage(const char* name, EOSIMAGEMULTIPAGE multipage, const OsImageTarget& target);
    EOSSTS GetTiffHeaderSize(uint32_t profile, bool named);
    void LookUpSubsampling(OsImageView& data, uint64_t dataoffset);
    EOSSTS FillInTiffHeader(uint8_t* header, const uint8_t* profile, uint32_t profilelength, const TiffPage& page);
    void SetTiffDate();

    EOSSTS CreateJfif(const char* name, const OsImageTarget& target, uint64_t dataoffset);
    EOSSTS CompressToJpeg();
    EOSSTS CreateBitmap(const char* name, const OsImageTarget& target, bool bottomup, bool fileheader);
    std::string MakeBitmapHeader(uint32_t padded, bool fileheader) const;
    EOSSTS WriteBitmapRows(OsImageOutput& output, OsImageView& data, uint64_t stored, uint32_t packed, uint32_t padded,
                           bool bottomup, bool swap);
    void LookUpFunctions();
    template <class Function>
    Function FindFunction(const Function& function);  // one of the library's; null without it
    OsImageDecompressFunction FindDecompression();
    EOSSTS GetTempName(char (&name)[512]) const;

    void LoadPdfraster();
    EOSSTS CreatePdfraster(const char* name, const OsImageTarget& target, uint64_t dataoffset, const char* pfxfile,
                           const char* pfxpassword, const char* encryptionprofile, bool sign);
    void* MakePdfrasterEncoder(const char* pfxfile, const char* pfxpassword, bool sign);
    void WritePdfrasterPage(void* encoder, int32_t format, int32_t compression, const uint8_t* strip, size_t length,
                            const std::string& xmp);
    const uint8_t* GetPdfrasterStrip(OsImageView& data, OsPtr<uint8_t>& copy, size_t& length);
    static uint32_t OutputWriterLaunchpad(const void* data, uint32_t offset, uint32_t length, void* context);
    uint32_t OutputWriter(const void* data, uint32_t offset, uint32_t length);

    EOSSTS ParseTiffHeader();
    EOSSTS ParseJfifHeader();
    EOSSTS ParsePdfrasterHeader();
    EOSSTS ParseBmpHeader();

    OsImageDescription m_image;
    EOSIMAGEFORMAT m_eosimageformat = OS_IMAGEFORMAT_UNDEFINED;
    EOSIMAGECOMPRESSION m_eosimagecompression = OS_IMAGECOMPRESSION_UNDEFINED;
    uint32_t m_subsampling = 0;    // of a colour JPEG, as TIFF's entry has it
    char m_profilename[512] = "";  // a colour profile to embed
    char m_datetime[32] = "";      // YYYY:MM:DD hh:mm:ss
    char m_dataname[512] = "";     // the shared-memory block or file with the image data
    char m_outputname[512] = "";   // the file being written or read

    OsImageView m_kept;         // of the current file, until Close
    bool m_outputkept = false;  // m_kept belongs to an output that Close must finish

    uint32_t m_chunk;  // bytes of one copy window
    uint32_t m_bitmapwidthmask;
    OsImageCompressFunction m_compress = nullptr;
    OsImageDecompressFunction m_decompress = nullptr;
    bool m_functionslookedup = false;

    COsFile* m_pdfrasterlibrary = nullptr;  // null when PDF/raster isn't supported
    OsPdfrasterFunctions m_pdfraster{};
    OsPdfrasterServices m_pdfrasterservices{};
    std::unique_ptr<OsImageOutput> m_pdfrasteroutput;
    uint64_t m_pdfrasterwritten = 0;
    uint64_t m_pdfrasterroom = 0;
    bool m_pdfrasterfailed = false;
};
