// Writes the image of a parsed report as an uncompressed bitmap with 1, 8 or 24 bits per pixel.
// CreateBitmap has compressed data unpacked into a temporary file first, takes uncompressed data
// where it lies, and works out the row lengths. Then MakeBitmapHeader builds header and palette,
// and WriteBitmapRows copies the rows behind them window by window, so that a large image needn't
// be mapped whole. Both use m_image, whose size stands for the input until the rows are written
// and for the output after that.
#define OS_UNIT "os_cosimage"
// Bitmaps: BMP files, and the same without their file header.

#include <algorithm>
#include <cstring>

#include "os/core/os_habits.h"
#include "os/image/os_cosimageimpl.h"

namespace {

constexpr size_t kBitmapBuffer = 1024 * 1024;

struct BitmapHeader {
    uint32_t size;
    uint32_t width;
    uint32_t height;
    uint16_t planes;
    uint16_t bits;
    uint32_t compression;
    uint32_t imagesize;
    uint32_t xpixelspermetre;
    uint32_t ypixelspermetre;
    uint32_t colours;
    uint32_t importantcolours;
};
// The struct is written byte for byte, so a changed field or added padding would shift the palette
// and the pixels behind it.
static_assert(sizeof(BitmapHeader) == 40);

// A decompressed copy of the image data, gone with this.
struct BitmapTemporary {
    char name[512] = "";
    ~BitmapTemporary()
    {
        if (*name && COsFile::Exists(name))
            COsFile::Delete(name, OS_FILETYPE_FILE);
    }
};

}  // namespace

std::string COsImageImpl::MakeBitmapHeader(uint32_t padded, bool fileheader) const
{
    const bool bw = m_eosimageformat == OS_IMAGEFORMAT_BW;
    const bool gray = m_eosimageformat == OS_IMAGEFORMAT_GRAY8;
    const uint32_t colours = bw ? 2 : gray ? 256 : 0;
    const uint32_t bits = bw ? 1 : gray ? 8 : 24;
    // One mask bit for each pixel format. When it is set, the header gives the width of the padded
    // row: 100 pixels in black and white take 13 bytes, padded to 16, so the header says 128.
    const uint32_t maskbit = bw ? 1 : gray ? 2 : 4;
    const uint32_t permetre = static_cast<uint32_t>(m_image.resolution * 39.3701 + 0.5);
    const BitmapHeader header = {sizeof(BitmapHeader),
                                 m_bitmapwidthmask & maskbit ? padded * 8 / bits : m_image.width,
                                 m_image.height,
                                 1,
                                 static_cast<uint16_t>(bits),
                                 0,
                                 m_image.height * padded,
                                 permetre,
                                 permetre,
                                 colours,
                                 0};
    std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
    // A palette entry is four equal bytes: 0 and 255 for black and white, the index itself for
    // gray. With 24 bits there is no palette.
    for (uint32_t colour = 0; colour < colours; ++colour)
        bytes.append(4, static_cast<char>(bw ? colour * 255 : colour));
    if (!fileheader)
        return bytes;
    const uint32_t length = static_cast<uint32_t>(sizeof(OsBitmapFileHeader) + bytes.size());
    const OsBitmapFileHeader file = {{'B', 'M'}, length + header.imagesize, {}, length};
    return std::string(reinterpret_cast<const char*>(&file), sizeof file) + bytes;
}

// Each row is padded, turned and put into its place on the way from the data to the file. The data's last rows may be
// missing; they become zeros.
EOSSTS COsImageImpl::WriteBitmapRows(OsImageOutput& output, OsImageView& data, uint64_t stored, uint32_t packed,
                                     uint32_t padded, bool bottomup, bool swap)
{
    const size_t rowsinbuffer = std::max<size_t>(1, kBitmapBuffer / padded);
    const uint32_t rowsinwindow = static_cast<uint32_t>(std::max<uint64_t>(1, m_chunk / stored));
    OsPtr<uint8_t> buffer(OsAlloc(rowsinbuffer * padded));
    if (!buffer) {
        OsLogSerious("OsMemAlloc failed...");
        return OS_STS_FAIL;
    }

    size_t filled = 0;
    for (uint32_t done = 0; done < m_image.height;) {
        const uint32_t rows = std::min(rowsinwindow, m_image.height - done);
        // Bottom-up output takes its windows from the data's end: 10 rows in windows of 4 start at
        // rows 6, 2 and 0. Inside a window the rows are taken backwards too.
        const uint64_t from = (bottomup ? m_image.height - done - rows : done) * stored;
        // Cut to the bytes that exist. A window wholly past the end has none, isn't read, and
        // still yields its rows.
        const uint64_t there = std::min(rows * stored, m_image.size - std::min<uint64_t>(from, m_image.size));
        const uint8_t* const window = there ? data.Read(from, there) : nullptr;
        if (there && !window) {
            OsLogSerious("OsMemSharedRemap failed...");
            return OS_STS_FAIL;
        }
        for (uint32_t row = 0; row < rows; ++row) {
            const uint64_t at = (bottomup ? rows - 1 - row : row) * stored;
            const size_t length = std::min<uint64_t>(packed, there - std::min(at, there));
            uint8_t* const line = buffer.get() + filled * padded;
            if (length)
                memcpy(line, window + at, length);
            // Clears the padding, and with it any part of the row that the data lacks.
            memset(line + length, 0, padded - length);
            for (uint8_t* pixel = line; swap && pixel + 3 <= line + packed; pixel += 3)
                std::swap(pixel[0], pixel[2]);
            // Writes when the buffer is full or holds the image's last row, so rows from several
            // windows can share one write.
            if (++filled < rowsinbuffer && done + row + 1 < m_image.height)
                continue;
            if (output.Write(buffer.get(), filled * padded) != OS_STS_SUCCESS) {
                OsLogSerious("Write image failed...");
                return OS_STS_FAIL;
            }
            filled = 0;
        }
        done += rows;
    }
    return OS_STS_SUCCESS;
}

EOSSTS COsImageImpl::CreateBitmap(const char* name, const OsImageTarget& target, bool bottomup, bool fileheader)
{
    if (!IsComplete(true))
        return OS_STS_FAIL;

    // The library gives packed rows with the colours in a bitmap's order. Uncompressed data is in the order red, green,
    // blue, and its rows may be padded already.
    BitmapTemporary temporary;
    const bool compressed = m_eosimagecompression != OS_IMAGECOMPRESSION_NONE;
    if (compressed) {
        const OsImageDecompressFunction function = FindDecompression();
        if (!function || GetTempName(temporary.name) != OS_STS_SUCCESS)
            return OS_STS_FAIL;
        // m_image.size goes in as the compressed size and comes back as the size of the rows, from
        // which their length is worked out below.
        const EOSSTS status = function(nullptr, m_dataname, m_image.size, m_eosimagecompression, m_eosimageformat,
                                       m_image.width, m_image.height, temporary.name, &m_image.size);
        if (status != OS_STS_SUCCESS) {
            OsLogSerious("decompression function failed...");
            return status;
        }
        m_eosimagecompression = OS_IMAGECOMPRESSION_NONE;
    }
    const uint64_t stored = m_image.size / m_image.height;
    const uint64_t packed = compressed ? stored : GetPackedRowLength();
    // Rows in a bitmap end on a 4-byte boundary: 15 bytes become 16, and 16 stay. The sum is done
    // in 64 bits because the header's size field has only 32.
    const uint64_t padded = (packed + 3) / 4 * 4;
    if (!packed || padded * m_image.height > UINT32_MAX) {
        OsLogSerious("bad image size...%u", m_image.size);
        return OS_STS_FAIL;
    }

    // Declared after the temporary, so the view is destroyed before the file under it is deleted.
    OsImageView data;
    if (!data.Open(compressed ? temporary.name : m_dataname, COsMem::GetPageSize())) {
        OsLogSerious("OsMemSharedAlloc failed...");
        return OS_STS_FAIL;
    }
    const std::string header = MakeBitmapHeader(static_cast<uint32_t>(padded), fileheader);
    m_image.header = static_cast<uint32_t>(header.size());
    OsImageOutput output;
    if (output.Create(name, header.size() + padded * m_image.height, {target.temporary, target.keepmapped, false}) !=
        OS_STS_SUCCESS)
        return OS_STS_FAIL;
    if (output.Write(header.data(), header.size()) != OS_STS_SUCCESS) {
        OsLogSerious("Write header failed...");
        return OS_STS_FAIL;
    }
    // Rows are taken as padded only if the data's size says so: 10 rows of 5 RGB pixels lie 16
    // bytes apart in 160 bytes, but 15 apart in 150.
    const EOSSTS status =
        WriteBitmapRows(output, data, stored == padded ? padded : packed, static_cast<uint32_t>(packed),
                        static_cast<uint32_t>(padded), bottomup, !compressed && m_eosimageformat == OS_IMAGEFORMAT_RGB24);
    if (status != OS_STS_SUCCESS)
        return status;
    output.Close();
    // Not earlier, since WriteBitmapRows takes the old value as the end of the data.
    m_image.size = static_cast<uint32_t>(padded * m_image.height);
    if (target.keepmapped) {
        m_kept = std::move(output.View());
        m_outputkept = true;
    }
    return OS_STS_SUCCESS;
}
