#include "sim/device/chart.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <cstring>
#include <string_view>

namespace {

struct Color {
    uint8_t red, green, blue;
};
constexpr Color kInk = {24, 24, 32};
constexpr Color kPaper = {252, 252, 250};

// Letters as strokes on a grid of 5 x 7 points: lines divided by commas, two digits (column, row) for each point.
struct Glyph {
    char letter;
    const char* strokes;
};
constexpr Glyph kGlyphs[] = {
    {'A', "062046,1434"},
    {'B', "06003041423303,3344453606"},
    {'C', "4130100105163645"},
    {'D', "06003041453606"},
    {'E', "40000646,0333"},
    {'F', "400006,0333"},
    {'G', "41301001051636454323"},
    {'H', "0006,4046,0343"},
    {'I', "1030,2026,1636"},
    {'J', "4045361605"},
    {'K', "0006,4003,0346"},
    {'L', "000646"},
    {'M', "0600234046"},
    {'N', "06004640"},
    {'O', "103041453616050110"},
    {'P', "06003041423303"},
    {'Q', "103041453616050110,2446"},
    {'R', "06003041423303,2346"},
    {'S', "413010010213334445361605"},
    {'T', "0040,2026"},
    {'U', "000516364540"},
    {'V', "002640"},
    {'W', "0016233640"},
    {'X', "0046,4006"},
    {'Y', "002340,2326"},
    {'Z', "00400646"},
    {'0', "103041453616050110,3115"},
    {'1', "112026,1636"},
    {'2', "01103041420646"},
    {'3', "0110304142334445361605,1333"},
    {'4', "36300444"},
    {'5', "400002324345361605"},
    {'6', "4130100105163645443303"},
    {'7', "004016"},
    {'8', "103041423313020110,13040516364544333"},
    {'9', "0516364541301001021343"},
    {'-', "1333"},
    {'.', "2526"},
    {',', "2516"},
    {'/', "0640"},
};

// From one letter to the next, against the height of a capital.
constexpr double kLetterPitch = 0.81;

const char* StrokesOf(char letter)
{
    for (const Glyph& glyph : kGlyphs)
        if (glyph.letter == letter)
            return glyph.strokes;
    return "";
}

// A part of a sheet with one or three bytes for each pixel. Drawing takes places on the sheet, in 1/1200 inch.
class Canvas {
public:
    Canvas(int samples, int resolution, int left, int top, int width, int height)
        : m_samples(samples), m_scale(resolution / 1200.0), m_left(left), m_top(top), m_width(width), m_height(height),
          m_pixels(static_cast<size_t>(width) * height * samples)
    {
        FillPixels(0, 0, width, height, kPaper);
    }

    int Width() const { return m_width; }
    int Height() const { return m_height; }
    const uint8_t* Row(int y) const { return &m_pixels[static_cast<size_t>(y) * m_width * m_samples]; }

    void Fill(int x, int y, int width, int height, Color color)
    {
        FillPixels(ToX(x), ToY(y), ToX(x + width), ToY(y + height), color);
    }

    void Frame(int x, int y, int width, int height, int thickness, Color color)
    {
        Fill(x, y, width, thickness, color);
        Fill(x, y + height - thickness, width, thickness, color);
        Fill(x, y, thickness, height, color);
        Fill(x + width - thickness, y, thickness, height, color);
    }

    void Line(double x1, double y1, double x2, double y2, double thickness, Color color)
    {
        x1 = x1 * m_scale - m_left, x2 = x2 * m_scale - m_left;
        y1 = y1 * m_scale - m_top, y2 = y2 * m_scale - m_top;
        const double reach = std::max(thickness * m_scale / 2, 0.5);
        const double dx = x2 - x1, dy = y2 - y1, length = dx * dx + dy * dy;
        const int right = std::min(m_width - 1, static_cast<int>(std::ceil(std::max(x1, x2) + reach)));
        const int bottom = std::min(m_height - 1, static_cast<int>(std::ceil(std::max(y1, y2) + reach)));
        for (int y = std::max(0, static_cast<int>(std::min(y1, y2) - reach)); y <= bottom; ++y) {
            for (int x = std::max(0, static_cast<int>(std::min(x1, x2) - reach)); x <= right; ++x) {
                const double at = length > 0 ? std::clamp(((x - x1) * dx + (y - y1) * dy) / length, 0.0, 1.0) : 0;
                const double distance = std::hypot(x - x1 - at * dx, y - y1 - at * dy);
                Blend(x, y, color, std::clamp(reach + 0.5 - distance, 0.0, 1.0));
            }
        }
    }

    // The height is that of a capital letter.
    void Text(int x, int y, int height, std::string_view text, Color color)
    {
        const double unit = height / 6.0;
        double left = x;
        for (const char letter : text) {
            int former = -1;
            for (const char* at = StrokesOf(letter); *at && at[1];) {
                if (*at == ',') {
                    former = -1;
                    ++at;
                    continue;
                }
                const int point = (at[0] - '0') * 10 + at[1] - '0';
                if (former >= 0)
                    Line(left + former / 10 * unit * 0.9, y + former % 10 * unit, left + point / 10 * unit * 0.9,
                         y + point % 10 * unit, height / 8.0, color);
                former = point;
                at += 2;
            }
            left += height * kLetterPitch;
        }
    }

private:
    int ToX(int x) const { return static_cast<int>(std::lround(x * m_scale)) - m_left; }
    int ToY(int y) const { return static_cast<int>(std::lround(y * m_scale)) - m_top; }

    static uint8_t Gray(Color color)
    {
        return static_cast<uint8_t>((color.red * 77 + color.green * 150 + color.blue * 29) >> 8);
    }

    void FillPixels(int left, int top, int right, int bottom, Color color)
    {
        left = std::max(left, 0), right = std::min(right, m_width);
        top = std::max(top, 0), bottom = std::min(bottom, m_height);
        if (left >= right || top >= bottom)
            return;
        uint8_t* const first = &m_pixels[(static_cast<size_t>(top) * m_width + left) * m_samples];
        for (int x = 0; x < right - left; ++x)
            Set(first + static_cast<size_t>(x) * m_samples, color);
        for (int y = 1; y < bottom - top; ++y)
            memcpy(first + static_cast<size_t>(y) * m_width * m_samples, first,
                   static_cast<size_t>(right - left) * m_samples);
    }

    void Set(uint8_t* pixel, Color color) const
    {
        if (m_samples == 1) {
            *pixel = Gray(color);
            return;
        }
        pixel[0] = color.red, pixel[1] = color.green, pixel[2] = color.blue;
    }

    void Blend(int x, int y, Color color, double share)
    {
        if (share <= 0)
            return;
        uint8_t ink[3];
        Set(ink, color);
        uint8_t* const pixel = &m_pixels[(static_cast<size_t>(y) * m_width + x) * m_samples];
        for (int sample = 0; sample < m_samples; ++sample)
            pixel[sample] = static_cast<uint8_t>(pixel[sample] + (ink[sample] - pixel[sample]) * share);
    }

    const int m_samples;
    const double m_scale;
    const int m_left;  // pixels of the sheet that lie outside
    const int m_top;
    const int m_width;
    const int m_height;
    std::vector<uint8_t> m_pixels;
};

// Dithers, so that greys stay visible. The place on the sheet decides, not the one in the canvas.
void PackRow(const uint8_t* gray, int width, int row, bool invert, uint8_t* packed)
{
    static constexpr uint8_t kPattern[4][4] = {{0, 8, 2, 10}, {12, 4, 14, 6}, {3, 11, 1, 9}, {15, 7, 13, 5}};
    for (int x = 0; x < width; x += 8) {
        uint8_t bits = 0;
        for (int bit = 0; bit < 8 && x + bit < width; ++bit)
            if (gray[x + bit] > kPattern[row & 3][bit & 3] * 15 + 12)
                bits |= static_cast<uint8_t>(0x80 >> bit);
        packed[x / 8] = invert ? static_cast<uint8_t>(~bits) : bits;
    }
}

// Puts a canvas into the image, its left edge on a byte.
void Copy(const Canvas& canvas, const ChartView& view, int left, int top, uint8_t* image)
{
    const int samples = view.format == "rgb_24" ? 3 : 1;
    for (int y = 0; y < canvas.Height(); ++y) {
        uint8_t* const row = image + static_cast<size_t>(top + y) * view.RowBytes();
        if (view.format == "bw")
            PackRow(canvas.Row(y), canvas.Width(), top + y, view.invert, row + left / 8);
        else
            memcpy(row + static_cast<size_t>(left) * samples, canvas.Row(y), static_cast<size_t>(canvas.Width()) * samples);
    }
}

// The same text in several sizes, as much of it as there is room for.
void DrawTextLines(Canvas& canvas, int x, int y, int room, std::string_view text)
{
    for (const int points : {6, 8, 10, 12, 18, 24}) {
        const int height = points * 1200 / 72 * 7 / 10;
        const std::string line = std::to_string(points) + " " + std::string(text);
        canvas.Text(x, y, height, std::string_view(line).substr(0, static_cast<size_t>(room / (height * kLetterPitch))),
                    kInk);
        y += height * 2;
    }
}

void DrawRuler(Canvas& canvas, int x, int y, int length)
{
    canvas.Fill(x, y, length, 8, kInk);
    for (int at = 0; at <= length; at += 150) {
        canvas.Fill(x + at, y, 8, at % 1200 ? (at % 600 ? 50 : 90) : 150, kInk);
        if (at % 1200 == 0)
            canvas.Text(x + at + 30, y + 110, 90, std::to_string(at / 1200), kInk);
    }
}

void DrawFront(Canvas& canvas, int width, int height)
{
    constexpr Color kColors[] = {{200, 30, 40}, {30, 150, 60}, {30, 70, 190}, {0, 160, 190}, {190, 40, 140}, {240, 200, 30}};
    const int room = width - 1200;
    DrawTextLines(canvas, 600, 2300, room, "THE QUICK BROWN FOX JUMPS OVER THE LAZY DOG 0123456789");
    for (int step = 0; step < 16; ++step) {
        const uint8_t gray = static_cast<uint8_t>(step * 17);
        canvas.Fill(600 + room * step / 16, 5300, room / 16 + 1, 700, {gray, gray, gray});
    }
    for (int color = 0; color < 6; ++color)
        canvas.Fill(600 + room * color / 6, 6200, room / 6 - 60, 900, kColors[color]);
    for (int line = 0; line < 60; ++line)
        canvas.Fill(600 + line * (20 + line), 7400, 10 + line / 2, 600, kInk);
    DrawRuler(canvas, 600, height - 900, room / 1200 * 1200);
}

void DrawRear(Canvas& canvas, int width, int height)
{
    const int room = width - 1200;
    DrawTextLines(canvas, 600, 2300, room, "PACK MY BOX WITH FIVE DOZEN LIQUOR JUGS - 9876543210");
    const int square = room / 20;
    for (int row = 0; row < 6; ++row)
        for (int column = row & 1; column < 20; column += 2)
            canvas.Fill(600 + column * square, 5300 + row * square, square, square, {60, 90, 120});
    for (int line = 0; line <= 12; ++line)
        canvas.Line(600, height - 1500, 600 + room * line / 12.0, 5300 + 7 * square, 12, kInk);
    DrawRuler(canvas, 600, height - 900, room / 1200 * 1200);
}

// Where the number stands on the sheet.
constexpr int kNumberX = 600;
constexpr int kNumberY = 1700;
constexpr int kNumberWidth = 4800;
constexpr int kNumberHeight = 420;

}  // namespace

size_t ChartView::RowBytes() const
{
    const size_t pixels = static_cast<size_t>(PixelWidth());
    return format == "rgb_24" ? pixels * 3 : format == "gray_8" ? pixels : (pixels + 7) / 8;
}

const std::vector<uint8_t>& Chart::Draw(const ChartView& view, int sheet)
{
    if (!(view == m_view)) {
        static std::atomic<uint64_t> s_pages{0};
        m_view = view;
        m_page = ++s_pages;
        DrawPage(view);
    }
    DrawNumber(view, sheet);
    return m_pixels;
}

void Chart::DrawPage(const ChartView& view)
{
    const int left = view.x * view.resolution / 1200;
    const int top = view.y * view.resolution / 1200;
    Canvas canvas(view.format == "rgb_24" ? 3 : 1, view.resolution, left, top, view.PixelWidth(), view.PixelHeight());
    canvas.Frame(300, 300, view.sheetwidth - 600, view.sheetheight - 600, 16, kInk);
    canvas.Text(600, 600, 800, view.camera == "rear" ? "REAR" : view.camera == "flatbed" ? "FLATBED" : "FRONT", kInk);
    if (view.camera == "rear")
        DrawRear(canvas, view.sheetwidth, view.sheetheight);
    else
        DrawFront(canvas, view.sheetwidth, view.sheetheight);
    m_pixels.assign(view.RowBytes() * view.PixelHeight(), 0);
    Copy(canvas, view, 0, 0, m_pixels.data());
}

void Chart::DrawNumber(const ChartView& view, int sheet)
{
    // The place in the image, as far as the frame shows it.
    const auto pixels = [&](int length) { return length * view.resolution / 1200; };
    const int left = std::max(pixels(kNumberX) - pixels(view.x), 0) / 8 * 8;
    const int top = std::max(pixels(kNumberY) - pixels(view.y), 0);
    const int right = std::min(pixels(kNumberX + kNumberWidth) - pixels(view.x), view.PixelWidth()) / 8 * 8;
    const int bottom = std::min(pixels(kNumberY + kNumberHeight) - pixels(view.y), view.PixelHeight());
    m_numberbegin = m_numberend = 0;
    if (left >= right || top >= bottom)
        return;
    m_numberbegin = static_cast<size_t>(top) * view.RowBytes();
    m_numberend = static_cast<size_t>(bottom) * view.RowBytes();
    Canvas canvas(view.format == "rgb_24" ? 3 : 1, view.resolution, pixels(view.x) + left, pixels(view.y) + top,
                  right - left, bottom - top);
    canvas.Text(kNumberX + 20, kNumberY + 40, 300, "SHEET " + std::to_string(sheet), kInk);
    Copy(canvas, view, left, top, m_pixels.data());
}
