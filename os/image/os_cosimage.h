#pragma once
// Image files of scans. An image is described by a <reportimage> document that names the shared-memory block with its
// data; COsImage makes a file of it, or describes an existing file with such a document.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

enum EOSIMAGEFILEFORMAT : int32_t {
    OS_IMAGEFILEFORMAT_UNDEFINED = 0,
    OS_IMAGEFILEFORMAT_AUTO = 1,  // by the name's extension, else by the data
    OS_IMAGEFILEFORMAT_TIFF = 2,
    OS_IMAGEFILEFORMAT_TIFFMULTIPAGE = 3,
    OS_IMAGEFILEFORMAT_JFIF = 4,
    OS_IMAGEFILEFORMAT_BMP = 5,         // bottom-up rows
    OS_IMAGEFILEFORMAT_BMPTOPDOWN = 6,  // rows as they are stored
    OS_IMAGEFILEFORMAT_DIB = 7,         // no file header, bottom-up rows
    OS_IMAGEFILEFORMAT_DIBTOPDOWN = 8,  // no file header, rows as they are stored
    OS_IMAGEFILEFORMAT_RAWBITMAP = 9,   // the same, but Save doesn't copy it
    OS_IMAGEFILEFORMAT_PDFRASTER = 10,
    OS_IMAGEFILEFORMAT_RAW = 11,      // only Open
    OS_IMAGEFILEFORMAT_MEMFILE = 12,  // only Open
};

enum EOSIMAGEFORMAT : int32_t {
    OS_IMAGEFORMAT_UNDEFINED = 0,
    OS_IMAGEFORMAT_BW = 1,
    OS_IMAGEFORMAT_GRAY8 = 2,
    OS_IMAGEFORMAT_RGB24 = 3,
};

enum EOSIMAGECOMPRESSION : int32_t {
    OS_IMAGECOMPRESSION_UNDEFINED = 0,
    OS_IMAGECOMPRESSION_NONE = 1,
    OS_IMAGECOMPRESSION_GROUP4 = 2,
    OS_IMAGECOMPRESSION_JPEG = 3,
};

enum EOSIMAGEMULTIPAGE : int32_t {
    OS_IMAGEMULTIPAGE_NONE = 1,
    OS_IMAGEMULTIPAGE_FIRST = 2,
    OS_IMAGEMULTIPAGE_NEXT = 3,
    OS_IMAGEMULTIPAGE_LAST = 4,
};

// Makes a file of uncompressed rows: context, data name, image size, compression, format, width, height, output name,
// in/out length.
using OsImageDecompressFunction = EOSSTS (*)(void*, const char*, uint32_t, EOSIMAGECOMPRESSION, EOSIMAGEFORMAT, uint32_t,
                                             uint32_t, const char*, uint32_t*);

class COsImageImpl;

// One file after the other, each from Create or Open to Close. One thread at a time.
class COsImage {
public:
    COsImage();
    ~COsImage();
    COsImage(const COsImage&) = delete;
    COsImage& operator=(const COsImage&) = delete;

    EOSSTS Create(const char* a_szFilename, const char* a_szReportImage, bool a_bTemporary, bool a_bKeepMapped,
                  EOSIMAGEFILEFORMAT a_eosimagefileformat, EOSIMAGEMULTIPAGE a_eosimagemultipage, bool a_bDirectFile,
                  bool a_bIccProfile, uint64_t a_u64DataOffset, const char* a_szPfxFile, const char* a_szPfxPassword,
                  const char* a_szEncryptionProfile, bool a_bSign, bool a_bDateTime, bool a_bHeaderOnly);
    // Fills the buffer with the file's <reportimage>.
    EOSSTS Open(const char* a_szFilename, char* a_szReportImage, size_t a_sizetReportImage,
                EOSIMAGEFILEFORMAT* a_peosimagefileformat, bool a_bMemfile);
    void Close(bool a_bDeleteInput, bool a_bDeleteOutput, bool a_bCloseOnly);
    EOSSTS Save(const char* a_szFilename);

    EOSSTS GetHeaderData(void* a_pvHeader, size_t a_sizetHeader, size_t* a_pvTransferred);
    EOSSTS GetImageData(void* a_pvHeader, size_t a_sizetOffset, size_t a_sizetBytes, size_t* a_pvTransferred);
    EOSSTS MapImageData(void** a_ppvData, size_t* a_psizetData);
    void UnmapImageData();
    bool IsMemfile();

    // Through the image-function library; the last argument has the image size on entry, the file's length after it.
    EOSSTS Compress(const char* a_szInput, uint32_t a_u32ImageSize, EOSIMAGECOMPRESSION a_eosimagecompression,
                    EOSIMAGEFORMAT a_eosimageformat, uint32_t a_u32Width, uint32_t a_u32Height, int a_iArg1, int a_iArg2,
                    const char* a_szOutput, uint32_t* a_pu32Size);
    void SetMetadata(char* a_szMetadata);  // a tracked text, which the object keeps and frees
    void SetTiffVersion(int a_iTiffVersion);
    // Instead of the library's. It is called without a context, whatever is given here.
    void RegisterDecompressionFunction(void* a_pvContext, OsImageDecompressFunction a_pfnDecompress);

    static EOSSTS GetBinaryIcon(const char* a_szFilename, void** a_ppvData, size_t* a_psizetData, int* a_piWidth,
                                int* a_piHeight, int* a_piDepth);
    static EOSSTS CreateReportImage(char* a_szReportImage, size_t a_sizetReportImage, const char* a_szImageFilename,
                                    uint32_t a_u32ImageSize, uint32_t a_u32Width, uint32_t a_u32Height,
                                    uint32_t a_u32Resolution, EOSIMAGEFORMAT a_eosimageformat, int a_iBitsPerSample,
                                    int a_iSamplesPerPixel, EOSIMAGECOMPRESSION a_eosimagecompression, bool a_bPixels);

    // Puts a TIFF header in front of the data in its shared-memory block and changes the report accordingly.
    static EOSSTS ConvertReportimageToTiff(char* a_szReportImage, size_t a_sizetReportImage, bool a_bSkipJpeg);
    static EOSSTS CreateTiffImageFromData(void* a_pvBuffer, size_t a_sizetBuffer, size_t* a_psizetTotal,
                                          const void* a_pvData, uint32_t a_u32ImageSize, uint32_t a_u32Width,
                                          uint32_t a_u32Height, uint32_t a_u32Resolution, EOSIMAGEFORMAT a_eosimageformat,
                                          int a_iBitsPerSample, int a_iSamplesPerPixel,
                                          EOSIMAGECOMPRESSION a_eosimagecompression, bool a_bPixels);
    static EOSSTS CreateTiffFileFromData(const char* a_szFilename, const void* a_pvData, uint32_t a_u32ImageSize,
                                         uint32_t a_u32Width, uint32_t a_u32Height, uint32_t a_u32Resolution,
                                         EOSIMAGEFORMAT a_eosimageformat, int a_iBitsPerSample, int a_iSamplesPerPixel,
                                         EOSIMAGECOMPRESSION a_eosimagecompression, bool a_bPixels);

private:
    COsImageImpl* m_posimageimpl;
};
