// Hands out the header and the image bytes of the current file and writes copies of it. The
// functions work through the view m_kept with the positions and sizes in m_image, so an image must
// have been opened, or created with its view kept, before they are called. Two of them copy into a
// buffer of the caller, one lends the mapped address itself, and Save streams the file piece by
// piece to a new name.
#define OS_UNIT "os_cosimage"
// Access to the current file, opened or kept after it was made, and copies of it.

#include <algorithm>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/image/os_cosimageimpl.h"

namespace {

constexpr size_t kDataCopy = 2 * 1024 * 1024;

}  // namespace

EOSSTS COsImageImpl::GetHeaderData(void* buffer, size_t size, size_t* transferred)
{
    if (!m_kept) {
        OsLogSerious("must Create/Open before GetHeaderData...");
        return OS_STS_FAIL;
    }
    // No buffer and a zero size together ask for the length alone; nothing is mapped or copied.
    if (!buffer && !size && transferred) {
        *transferred = m_image.header;
        return OS_STS_SUCCESS;
    }
    if (!buffer) {
        OsLogSerious("a_pvHeader is NULL...");
        return OS_STS_FAIL;
    }
    if (!transferred) {
        OsLogSerious("a_pvTransferred is NULL...");
        return OS_STS_FAIL;
    }
    *transferred = m_image.header;
    // The length needed is already in *transferred here, so a caller told that the buffer is too
    // small can allocate and call again.
    if (size < m_image.header) {
        OsLogSerious("a_sizetHeader is too small...");
        return OS_STS_LOWMEMORY;
    }
    // ParseJfifHeader sets a header length of 0, so this is a normal case and must not reach Move
    // with nothing to map.
    if (!m_image.header)
        return OS_STS_SUCCESS;
    const uint8_t* const header = m_kept.Move(m_image.position, m_image.header);
    if (!header) {
        OsLogSerious("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    memcpy(buffer, header, m_image.header);
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::GetImageData(void* buffer, size_t offset, size_t bytes, size_t* transferred)
{
    if (!m_kept) {
        OsLogSerious("must Create/Open before GetHeaderData...");
        return OS_STS_FAIL;
    }
    if (!buffer && !offset && !bytes && transferred) {
        *transferred = m_image.size;
        return OS_STS_SUCCESS;
    }
    if (!buffer) {
        OsLogSerious("a_pvHeader is NULL...");
        return OS_STS_FAIL;
    }
    if (!transferred) {
        OsLogSerious("a_pvTransferred is NULL...");
        return OS_STS_FAIL;
    }
    *transferred = m_image.size;
    if (!bytes) {
        OsLogSerious("a_sizetBytes is zero...");
        return OS_STS_LOWMEMORY;
    }
    // An offset equal to the size passes and ends below with success and 0 bytes, which lets a
    // reading loop find its end.
    if (offset > m_image.size) {
        OsLogSerious("a_sizetOffset goes beyond end of image...");
        return OS_STS_LOWMEMORY;
    }
    // The last piece is cut to what is left: with a size of 1000, an offset of 900 and 300 bytes
    // wanted, 100 are copied.
    const size_t count = std::min<size_t>(bytes, m_image.size - offset);
    *transferred = 0;
    if (!count)
        return OS_STS_SUCCESS;
    const uint8_t* const data = m_kept.Read(uint64_t{m_image.position} + m_image.header + offset, count);
    if (!data) {
        OsLogSerious("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    memcpy(buffer, data, count);
    *transferred = count;
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::MapImageData(void** data, size_t* size)
{
    const uint64_t length = uint64_t{m_image.header} + m_image.size;
    if (!m_kept || !data || !size || !length)
        return OS_STS_FAIL;
    *data = nullptr;
    *size = 0;
    // The results are cleared before this, so a failed mapping leaves the caller with null and 0.
    if (!m_kept.Move(0, length)) {
        OsLogSerious("OsMemSharedRemap failed...");
        return OS_STS_FAIL;
    }
    *data = m_kept.Data();
    *size = length;
    return OS_STS_SUCCESS;
}

void COsImageImpl::UnmapImageData()
{
    // The large mapping gives way to a view of one byte, while m_kept itself isn't released. Begin
    // needs somewhere to put its count, which isn't used.
    uint64_t count = 0;
    m_kept.Begin(1, count);
}

EOSSTS COsImageImpl::Save(const char* name)
{
    bool fileheader = false;
    switch (fileformat) {
    case OS_IMAGEFILEFORMAT_TIFF:
    case OS_IMAGEFILEFORMAT_JFIF:
    case OS_IMAGEFILEFORMAT_BMP:
    case OS_IMAGEFILEFORMAT_BMPTOPDOWN:
    case OS_IMAGEFILEFORMAT_PDFRASTER:
    case OS_IMAGEFILEFORMAT_MEMFILE: break;
    case OS_IMAGEFILEFORMAT_DIB:
    case OS_IMAGEFILEFORMAT_DIBTOPDOWN: fileheader = true; break;
    default: OsLogSerious("Unsupported a_eosimagefileformat...%d", fileformat); return OS_STS_FAIL;
    }
    // Saving onto the current file is refused, because the copy would overwrite the data it is
    // being read from.
    if (!m_kept || !name || OsImageIsSameFile(name, m_outputname)) {
        OsLogError("Failed to get header data...");
        return OS_STS_FAIL;
    }
    COsFile file;
    if (const EOSSTS status = file.Open(name, OS_FILEOPEN_CREATE, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE);
        status != OS_STS_SUCCESS) {
        OsLogSerious("Failed to Open file...%d", status);
        return OS_STS_FAIL;
    }

    // The whole file: a PDF goes on behind its image, and a TIFF file may have more pages.
    EOSSTS status = OS_STS_SUCCESS;
    if (fileheader) {
        const uint32_t added = sizeof(OsBitmapFileHeader);
        // Both numbers count the added bytes: a header of 40, data of 1000 and 14 added bytes give
        // a file size of 1054 and image data at 54.
        const OsBitmapFileHeader header = {{'B', 'M'}, m_image.header + m_image.size + added, {}, m_image.header + added};
        status = file.Write(&header, sizeof header, nullptr);
    }
    // A failed read or write ends the loop through status. A file of 5 MiB goes out as 2, 2 and 1
    // MiB.
    for (uint64_t at = 0; status == OS_STS_SUCCESS && at < m_kept.Length(); at += kDataCopy) {
        const size_t count = std::min<uint64_t>(kDataCopy, m_kept.Length() - at);
        const uint8_t* const data = m_kept.Read(at, count);
        if (!data) {
            OsLogError("Failed to get image data...");
            status = OS_STS_FAIL;
        } else {
            status = file.Write(data, count, nullptr);
            if (status != OS_STS_SUCCESS)
                OsLogSerious("Failed to Write file...%d", status);
        }
    }
    file.Close();
    if (status == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    // An incomplete copy isn't left behind; the file is closed first.
    COsFile::Delete(name, OS_FILETYPE_FILE);
    return OS_STS_FAIL;
}
