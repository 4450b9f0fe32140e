#pragma once
// The pages that the simulated scanner scans: a test chart with text, rulers, greys and colours. Front and rear differ, and
// each sheet has its number.

#include <cstdint>
#include <string>
#include <vector>

// How an image is to look. Lengths in 1/1200 inch; the frame is the part of the sheet that is scanned.
struct ChartView {
    std::string camera;  // front, rear, flatbed
    std::string format;  // bw, gray_8, rgb_24
    int resolution = 300;
    int sheetwidth = 0;
    int sheetheight = 0;
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
    bool invert = false;

    int PixelWidth() const { return static_cast<int>(static_cast<int64_t>(width) * resolution / 1200); }
    int PixelHeight() const { return static_cast<int>(static_cast<int64_t>(height) * resolution / 1200); }
    size_t RowBytes() const;
    bool operator==(const ChartView&) const = default;
};

// Raw pixels without gaps between the rows. In bw images the first pixel is a byte's highest bit, and 1 is white.
class Chart {
public:
    // The page with its number. Only the number is drawn anew while the view stays the same.
    const std::vector<uint8_t>& Draw(const ChartView& view, int sheet);

    // What is drawn: another number for each view, and the bytes in which its sheets differ.
    uint64_t Page() const { return m_page; }
    size_t NumberBegin() const { return m_numberbegin; }
    size_t NumberEnd() const { return m_numberend; }

private:
    void DrawPage(const ChartView& view);
    void DrawNumber(const ChartView& view, int sheet);

    ChartView m_view;
    uint64_t m_page = 0;
    size_t m_numberbegin = 0;
    size_t m_numberend = 0;
    std::vector<uint8_t> m_pixels;
};
