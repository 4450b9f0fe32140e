#define OS_UNIT "os_cosimage"

#include "os/image/os_cosimage.h"

#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"
#include "os/image/os_cosimageimpl.h"

COsImage::COsImage() : m_posimageimpl(OsNew<COsImageImpl>()) {}

COsImage::~COsImage()
{
    OsDelete(m_posimageimpl);
}

EOSSTS COsImage::Create(const char* a_szFilename, const char* a_szReportImage, bool a_bTemporary, bool a_bKeepMapped,
                        EOSIMAGEFILEFORMAT a_eosimagefileformat, EOSIMAGEMULTIPAGE a_eosimagemultipage, bool a_bDirectFile,
                        bool a_bIccProfile, uint64_t a_u64DataOffset, const char* a_szPfxFile, const char* a_szPfxPassword,
                        const char* a_szEncryptionProfile, bool a_bSign, bool a_bDateTime, bool a_bHeaderOnly)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->Create(a_szFilename, a_szReportImage, {a_bTemporary, a_bKeepMapped, a_bDirectFile},
                                  a_eosimagefileformat, a_eosimagemultipage, a_bIccProfile, a_u64DataOffset, a_szPfxFile,
                                  a_szPfxPassword, a_szEncryptionProfile, a_bSign, a_bDateTime, a_bHeaderOnly);
}

EOSSTS COsImage::Open(const char* a_szFilename, char* a_szReportImage, size_t a_sizetReportImage,
                      EOSIMAGEFILEFORMAT* a_peosimagefileformat, bool a_bMemfile)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->Open(a_szFilename, a_szReportImage, a_sizetReportImage, a_peosimagefileformat, a_bMemfile);
}

void COsImage::Close(bool a_bDeleteInput, bool a_bDeleteOutput, bool a_bCloseOnly)
{
    OS_FORWARD(m_posimageimpl, );
    m_posimageimpl->Close(a_bDeleteInput, a_bDeleteOutput, a_bCloseOnly);
}

EOSSTS COsImage::Save(const char* a_szFilename)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->Save(a_szFilename);
}

EOSSTS COsImage::GetHeaderData(void* a_pvHeader, size_t a_sizetHeader, size_t* a_pvTransferred)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->GetHeaderData(a_pvHeader, a_sizetHeader, a_pvTransferred);
}

EOSSTS COsImage::GetImageData(void* a_pvHeader, size_t a_sizetOffset, size_t a_sizetBytes, size_t* a_pvTransferred)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->GetImageData(a_pvHeader, a_sizetOffset, a_sizetBytes, a_pvTransferred);
}

EOSSTS COsImage::MapImageData(void** a_ppvData, size_t* a_psizetData)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->MapImageData(a_ppvData, a_psizetData);
}

void COsImage::UnmapImageData()
{
    if (m_posimageimpl)
        m_posimageimpl->UnmapImageData();
}

bool COsImage::IsMemfile()
{
    OS_FORWARD(m_posimageimpl, false);
    return m_posimageimpl->fileformat == OS_IMAGEFILEFORMAT_MEMFILE;
}

EOSSTS COsImage::Compress(const char* a_szInput, uint32_t a_u32ImageSize, EOSIMAGECOMPRESSION a_eosimagecompression,
                          EOSIMAGEFORMAT a_eosimageformat, uint32_t a_u32Width, uint32_t a_u32Height, int a_iArg1,
                          int a_iArg2, const char* a_szOutput, uint32_t* a_pu32Size)
{
    OS_FORWARD(m_posimageimpl, OS_STS_FAIL);
    return m_posimageimpl->Compress(a_szInput, a_u32ImageSize, a_eosimagecompression, a_eosimageformat, a_u32Width,
                                    a_u32Height, a_iArg1, a_iArg2, a_szOutput, a_pu32Size);
}

void COsImage::SetMetadata(char* a_szMetadata)
{
    OS_FORWARD(m_posimageimpl, );
    m_posimageimpl->metadata = OsPtr<char>(a_szMetadata);
}

void COsImage::SetTiffVersion(int a_iTiffVersion)
{
    OS_FORWARD(m_posimageimpl, );
    m_posimageimpl->tiffversion = a_iTiffVersion;
}

void COsImage::RegisterDecompressionFunction(void*, OsImageDecompressFunction a_pfnDecompress)
{
    OS_FORWARD(m_posimageimpl, );
    m_posimageimpl->decompress = a_pfnDecompress;
}

// There are no icons in image files: an existing file answers that it has none.
EOSSTS COsImage::GetBinaryIcon(const char* a_szFilename, void** a_ppvData, size_t* a_psizetData, int*, int*, int*)
{
    if (!a_szFilename || !*a_szFilename || !a_ppvData) {
        OsLogError("null or empty arg...");
        return OS_STS_BADARG;
    }
    if (!COsFile::Exists(a_szFilename)) {
        OsLogDebug("file not found...<%s>", a_szFilename);
        return OS_STS_FILE_NOTFOUND;
    }
    *a_ppvData = nullptr;
    if (a_psizetData)
        *a_psizetData = 0;
    return OS_STS_NODATA;
}
