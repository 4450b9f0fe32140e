/*
 * Decodes the image that a report describes into plain rows, changes them there and encodes them
 * again in the compression they came in. Read has to succeed first: it makes sure that the pixels
 * fill exactly the rows that the view promises, and the other methods count on that without
 * checking. Whatever changes the number of rows must change the height in the view too, because
 * the encoders get both.
 */
#include "sim/ziriv/picture.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <iterator>

#include "sim/device/compress.h"

namespace {

// Swaps the halves, then pairs, then single bits: 0001 0110 becomes 0110 0001, then 1001 0100,
// then 0110 1000.
uint8_t ReverseBits(uint8_t bits)
{
    bits = static_cast<uint8_t>((bits & 0xF0) >> 4 | (bits & 0x0F) << 4);
    bits = static_cast<uint8_t>((bits & 0xCC) >> 2 | (bits & 0x33) << 2);
    return static_cast<uint8_t>((bits & 0xAA) >> 1 | (bits & 0x55) << 1);
}

// The unused bits at the end of a row come to its front, so the row moves over them.
void ReverseBitRow(uint8_t* row, size_t bytes, int width)
{
    std::reverse(row, row + bytes);
    std::transform(row, row + bytes, row, ReverseBits);
    // With 12 pixels in two bytes, AB C0 has become 03 D5 by now. The 4 unused bits lead, and the
    // shift makes it 3D 50.
    const int unused = static_cast<int>(bytes) * 8 - width;
    if (unused == 0)
        return;
    // Goes forward, as each byte needs the next one not yet shifted.
    for (size_t i = 0; i < bytes; ++i)
        row[i] = static_cast<uint8_t>(row[i] << unused | (i + 1 < bytes ? row[i + 1] >> (8 - unused) : 0));
}

}  // namespace

bool Picture::Read(const Element& report)
{
    const auto number = [&](const char* name) { return atoi(report.Get(name).c_str()); };
    m_view.format = report.Get("imageformat");
    m_view.resolution = number("imageresolutionx");
    m_view.width = number("imagewidth");
    m_view.height = number("imageheight");
    m_compression = report.Get("compressionmode");
    std::ifstream file(report.Get("imagefilename"), std::ios::binary);
    std::vector<uint8_t> data{std::istreambuf_iterator<char>(file), {}};
    // A longer file is cut to the reported size; a negative size counts as 0 and makes Read fail.
    data.resize(std::min<size_t>(data.size(), static_cast<size_t>(std::max(number("imagesize"), 0))));

    if (m_compression == "jpeg")
        m_pixels = DecompressJpeg(data, m_view);
    else if (m_compression == "group4")
        m_pixels = DecompressGroup4(data, m_view);
    else
        m_pixels = std::move(data);
    return !m_pixels.empty() && m_pixels.size() == m_view.RowBytes() * static_cast<size_t>(m_view.PixelHeight());
}

void Picture::TurnOver()
{
    const size_t bytes = m_view.RowBytes();
    // A successful Read rules out a row length of 0.
    const size_t rows = m_pixels.size() / bytes;
    if (m_view.format != "bw") {
        // Reversing all bytes turns rows and pixels at once, but also the colours within a pixel:
        // 1 2 3 4 5 6 becomes 6 5 4 3 2 1, and the swap makes it 4 5 6 1 2 3.
        std::reverse(m_pixels.begin(), m_pixels.end());
        if (m_view.format == "rgb_24")
            for (size_t i = 0; i + 2 < m_pixels.size(); i += 3)
                std::swap(m_pixels[i], m_pixels[i + 2]);
        return;
    }
    for (size_t row = 0; row < rows; ++row)
        ReverseBitRow(&m_pixels[row * bytes], bytes, m_view.PixelWidth());
    // The middle row of an odd number stays where it is.
    for (size_t row = 0; row < rows / 2; ++row)
        std::swap_ranges(&m_pixels[row * bytes], &m_pixels[row * bytes] + bytes, &m_pixels[(rows - 1 - row) * bytes]);
}

void Picture::Trim(int margin)
{
    // An image this short stays whole, so trimming takes less than half of the height.
    if (m_view.height <= 4 * margin)
        return;
    const size_t bytes = m_view.RowBytes();
    // Bytes above the cut, not yet whole rows: a margin of 50 at 300 dpi with 100 bytes a row
    // gives 1250, which the erase rounds down to 1200, or 12 rows.
    const auto top = static_cast<ptrdiff_t>(bytes) * margin * m_view.resolution / 1200;
    m_view.height -= 2 * margin;
    m_pixels.erase(m_pixels.begin(), m_pixels.begin() + top / static_cast<ptrdiff_t>(bytes) * static_cast<ptrdiff_t>(bytes));
    // Cuts the bottom to whatever the new height asks for, so rounding at the top can't leave size
    // and height at odds.
    m_pixels.resize(bytes * static_cast<size_t>(m_view.PixelHeight()));
}

std::vector<uint8_t> Picture::Data() const
{
    // A JPEG is compressed anew, so its bytes differ from the file even where no pixel was
    // changed.
    constexpr int kQuality = 75;
    if (m_compression == "jpeg")
        return CompressJpeg(m_pixels, m_view, kQuality);
    return m_compression == "group4" ? CompressGroup4(m_pixels, m_view) : m_pixels;
}
