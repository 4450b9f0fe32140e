// Checks and measures scan frames that may be turned, and translates between frames and named page
// sizes by means of one table. Frames turn about their offset corner, and faulty input is rejected
// before the corners of a turned frame are computed. The table is shared by the whole process. Its
// custom entries are empty until LoadCustomSupportedSizes fills them from the configuration, so
// lookups made before that call don't know them.
#define OS_UNIT "db_cdbframe"

#include "db/core/settings/db_cdbframe.h"

#include <strings.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr int kFirstCustomSize = DB_ID_SUPPORTEDSIZES_ENUM_USER0;
constexpr int kLastSize = DB_ID_SUPPORTEDSIZES_ENUM_USER9;
constexpr int kCustomSizes = kLastSize - kFirstCustomSize + 1;
constexpr int kFullTurn = 3600000;
constexpr int kPerInch = 1200;

// Writable for the custom sizes.
DbSupportedSize s_dbsupportedsizes[] = {
    {0, 0, 0},           {1, 14400, 31200},  // none
    {2, 10200, 13200},                       // usletter
    {3, 10200, 16800},                       // uslegal
    {4, 6984, 9912},                         // a5
    {5, 13200, 20400},                       // usledger
    {6, 8700, 12600},                        // usexecutive
    {7, 14028, 19836},                       // a3
    {8, 16668, 23616},                       // b3
    {9, 4956, 6984},                         // a6
    {10, 10812, 15300},                      // c4
    {11, 7644, 10812},                       // c5
    {12, 5376, 7644},                        // c6
    {13, 79464, 112344},                     // 4a0
    {14, 56172, 79464},                      // 2a0
    {15, 39732, 56172},                      // a0
    {16, 28056, 39732},                      // a1
    {17, 19836, 28056},                      // a2
    {18, 9912, 14028},                       // a4
    {19, 3492, 4956},                        // a7
    {20, 2448, 3492},                        // a8
    {21, 1740, 2448},                        // a9
    {22, 1224, 1740},                        // a10
    {23, 47244, 66792},                      // isob0
    {24, 33396, 47244},                      // isob1
    {25, 23616, 33396},                      // isob2
    {26, 16668, 23616},                      // isob3
    {27, 11808, 16668},                      // isob4
    {28, 8304, 11808},                       // isob5
    {29, 5904, 8304},                        // isob6
    {30, 4152, 5904},                        // isob7
    {31, 2928, 4152},                        // isob8
    {32, 2076, 2928},                        // isob9
    {33, 1464, 2076},                        // isob10
    {34, 48660, 68784},                      // jisb0
    {35, 34392, 48660},                      // jisb1
    {36, 24324, 34392},                      // jisb2
    {37, 17196, 24324},                      // jisb3
    {38, 12132, 17196},                      // jisb4
    {39, 8592, 12132},                       // jisb5
    {40, 6036, 8592},                        // jisb6
    {41, 4296, 6036},                        // jisb7
    {42, 3012, 4296},                        // jisb8
    {43, 2124, 3012},                        // jisb9
    {44, 1500, 2124},                        // jisb10
    {45, 43320, 61272},                      // c0
    {46, 30612, 43320},                      // c1
    {47, 21636, 30612},                      // c2
    {48, 15300, 21636},                      // c3
    {49, 3816, 5376},                        // c7
    {50, 2688, 3816},                        // c8
    {51, 1884, 2688},                        // c9
    {52, 1320, 1884},                        // c10
    {53, 6600, 10200},                       // usstatement
    {54, 4248, 2376},                        // businesscard
    {55, 7200, 6000},                        // 6x5
    {56, 14400, 14400},                      // 12x12
    {57, 4200, 6000},                        // 3x5
    {58, 4800, 7200},                        // 4x6
    {59, 6000, 8400},                        // 5x7
    {60, 9600, 12000},                       // 8x10
    {61, 4800, 8400},                        // 4x7
    {62, 4800, 12000},                       // 4x10
    {63, 4716, 7080},                        // 100x150
    {64, 6000, 8352},                        // 122x177
    {65, 4248, 6132},                        // 90x130
    {66, 5748, 8004},                        // 57x88
    {67, 6000, 4200},                        // 5x3
    {68, 7200, 4800},                        // 6x4
    {69, 8400, 6000},                        // 7x5
    {70, 8400, 4800},                        // 7x4
    {71, 7080, 4716},                        // 150x100
    {72, 8352, 6000},                        // 177x127
    {73, 6132, 4248},                        // 130x90
    {74, 8004, 5748},                        // 88x57
    {75, 0, 0},                              // user0
    {76, 0, 0},                              // user1
    {77, 0, 0},                              // user2
    {78, 0, 0},                              // user3
    {79, 0, 0},                              // user4
    {80, 0, 0},                              // user5
    {81, 0, 0},                              // user6
    {82, 0, 0},                              // user7
    {83, 0, 0},                              // user8
    {84, 0, 0},                              // user9
    {85, 0, 0},
};
// Indexes 0 to 84 plus the empty closing entry 85 make 86 entries. Moving the last size without
// adding a matching row stops the build.
static_assert(std::size(s_dbsupportedsizes) == kLastSize + 2);

struct FrameTurn {
    double sine;
    double cosine;

    // An angle of 900000 is 90 degrees and gives sine 1 and cosine practically 0.
    explicit FrameTurn(int angle)
        : sine(std::sin(angle / 10000.0 * M_PI / 180)), cosine(std::cos(angle / 10000.0 * M_PI / 180))
    {
    }
};

// Returns the fault it was given, so checks can be chained with || and the first that fails is the
// one logged.
bool FrameFault(bool fault, const char* text)
{
    if (fault)
        OsLogDebug("%s", text);
    return fault;
}

bool IsFrameFaulty(int x, int y, int w, int h, int angle)
{
    constexpr int kLongest = 1 << 28;  // far beyond any sheet; sums of such lengths still fit
    // This goes first because later sums rely on it: y plus a turned width and height stays within
    // 3 * 2^28, which an int holds. Negative values pass the maximum and are left to the checks
    // that follow.
    return FrameFault(std::max({x, y, w, h}) > kLongest, "the frame is out of range") ||
           FrameFault(x < 0, "a_lFrameXoffset < 0") || FrameFault(y < 0, "a_lFrameYoffset < 0") ||
           FrameFault(w <= 0, "a_lFrameWidth <= 0") || FrameFault(h <= 0, "a_lFrameHeight <= 0") ||
           FrameFault(angle < -kFullTurn || angle > kFullTurn, "a_lFrameAngle out of range");
}

}  // namespace

const DbSupportedSize& CDbFrame::GetSupportedSize(int size)
{
    // A size outside 0 to 84 gets the empty entry 0. The reference is to the shared table, so a
    // caller holding it sees a custom size loaded later.
    return s_dbsupportedsizes[size >= 0 && size <= kLastSize ? size : 0];
}

int CDbFrame::GetMaxHeight(int x, int y, int w, int h, int angle)
{
    // The height of an unturned frame is returned without checking the other values.
    if (angle == 0)
        return h;
    if (IsFrameFaulty(x, y, w, h, angle))
        return 0;
    const FrameTurn turn(angle);
    // The result is how far the largest corner y lies beyond the frame's own y; corners on the
    // other side of y don't add to it. With w 1200, h 2400 and a quarter turn, y1 and y3 reach y +
    // 1200 and y2 stays at y, giving 1200.
    const int y1 = y + static_cast<int>(turn.sine * w);
    const int y2 = y + static_cast<int>(turn.cosine * h);
    const int y3 = y + static_cast<int>(turn.cosine * h + turn.sine * w);
    return std::max({y, y1, y2, y3}) - y;
}

bool CDbFrame::IsValidFrame(int x, int y, int w, int h, int angle, int minw, int minh, int physw, int physh)
{
    if (IsFrameFaulty(x, y, w, h, angle) || FrameFault(w < minw, "a_lFrameWidth < a_lMinWidth") ||
        FrameFault(h < minh, "a_lFrameHeight < a_lMinHeight"))
        return false;
    const FrameTurn turn(angle);
    // The corner (x, y) is the pivot. A quarter turn of w 1200 and h 2400 puts the third corner at
    // x - 2400, so such a frame needs an x of at least 2400. At x 2400 and y 0 it covers x from 0
    // to 2400 and y from 0 to 1200.
    const struct {
        int x, y;
    } corners[] = {
        {x, y},
        {x + static_cast<int>(turn.cosine * w), y + static_cast<int>(turn.sine * w)},
        {x + static_cast<int>(-h * turn.sine), y + static_cast<int>(turn.cosine * h)},
        {x + static_cast<int>(turn.cosine * w - h * turn.sine), y + static_cast<int>(turn.sine * w + turn.cosine * h)},
    };
    OsLogDebug(
        "a_lFrameXoffset:%d a_lFrameYoffset:%d a_lFrameWidth:%d a_lFrameHeight:%d a_lFrameAngle:%d "
        "a_lPhysicalWidth:%d a_lPhysicalHeight:%d  (x,y):(%d,%d);(%d,%d);(%d,%d);(%d,%d)",
        x, y, w, h, angle, physw, physh, corners[0].x, corners[0].y, corners[1].x, corners[1].y, corners[2].x, corners[2].y,
        corners[3].x, corners[3].y);
    for (int i = 0; i < 4; ++i) {
        // The sheet's edges belong to it, so a corner at exactly physw passes. Because the offsets
        // were cut toward zero, a corner less than one unit beyond an edge passes as well.
        if (corners[i].x < 0 || corners[i].x > physw) {
            OsLogDebug("(X%d < 0) || (X%d > a_lPhysicalWidth)", i, i);
            return false;
        }
        if (corners[i].y < 0 || corners[i].y > physh) {
            OsLogDebug("(Y%d < 0) || (Y%d > a_lPhysicalHeight)", i, i);
            return false;
        }
    }
    return true;
}

EDBID_SUPPORTEDSIZES CDbFrame::SupportedSizesFromCurrentFrame(int x, int y, int w, int h)
{
    OsLogDebug("a_lFrameXoffset:%d a_lFrameYoffset:%d a_lFrameWidth:%d a_lFrameHeight:%d", x, y, w, h);
    // The y test in the loop condition makes a frame that doesn't start at y 0 match nothing.
    // Sizes must agree to the unit, and the lowest index wins: 16668 by 23616 is both entry 8 and
    // entry 26 and gives 8. A custom size equal to a standard one therefore comes back as the
    // standard one.
    for (int size = DB_ID_SUPPORTEDSIZES_ENUM_NONE + 1; y == 0 && size <= kLastSize; ++size) {
        const DbSupportedSize& one = s_dbsupportedsizes[size];
        // Custom entries that the configuration didn't fill are 0 by 0 and are passed over.
        if (one.width > 0 && one.height > 0 && one.width == w && one.height == h)
            return static_cast<EDBID_SUPPORTEDSIZES>(size);
    }
    return DB_ID_SUPPORTEDSIZES_ENUM_NONE;
}

int CDbFrame::Cvt1200FromSupportedSizes(EDBID_SUPPORTEDSIZES size, bool withoffset, int w, int h, EDBID id)
{
    if (size < DB_ID_SUPPORTEDSIZES_ENUM_NONE || size > kLastSize) {
        OsLogError("bad a_edbidsupportedsizes...%d", size);
        return 0;
    }
    const bool none = size == DB_ID_SUPPORTEDSIZES_ENUM_NONE;
    const DbSupportedSize& one = s_dbsupportedsizes[size];
    switch (id) {
    case DB_ID_FRAMEHEIGHT: return none ? h : one.height;
    case DB_ID_FRAMEWIDTH: return none ? w : one.width;
    // Centres the page within the width w and cuts the margin to a multiple of 12 units, a
    // hundredth of an inch. For usletter in a width of 10400 that is 200 / 2 = 100, cut to 96. A
    // page wider than w can give a negative offset.
    case DB_ID_FRAMEXOFFSET: return none || !withoffset ? 0 : (w - one.width) / 2 / 12 * 12;
    case DB_ID_FRAMEYOFFSET: return 0;
    default: OsLogError("Unrecognized frame side...%d", id); return 0;
    }
}

int CDbFrame::CvtLongFromEdbidXnativeResolution(EDBID_XNATIVERESOLUTION resolution)
{
    constexpr int kDotsPerInch[] = {200, 300, 600};
    // The values 1, 2 and 3 pick 200, 300 and 600; anything else is logged and yields 1.
    if (resolution >= 1 && resolution <= 3)
        return kDotsPerInch[resolution - 1];
    OsLogError("Unrecognized xnativeresolution...%d", resolution);
    return 1;
}

// Lines of the configuration: "USER0 inches 8 50 11 0" is 8.50 by 11.00 inches; any other unit is centimetres.
void CDbFrame::LoadCustomSupportedSizes()
{
    for (int custom = 0; g_poscfg && custom < kCustomSizes; ++custom) {
        const char pattern[] = {'U', 'S', 'E', 'R', static_cast<char>('0' + custom), '\0'};
        for (uint32_t tag = OS_CFGTAG_N00; tag <= OS_CFGTAG_N50; ++tag) {
            const char* const text = g_poscfg->Get(OS_CFGSECTION_SUPPORTEDSIZES, tag);
            // The first missing or empty entry ends the search for this size, so lines after a gap
            // aren't read.
            if (!text || !text[0])
                break;
            // strtok_r writes into its input, so it works on a copy and the configuration's text
            // stays whole. A line for another size leaves the copy empty, yields no tokens and is
            // skipped.
            char line[256] = "";
            if (strstr(text, pattern))
                COsString::SStrCpy(line, sizeof line, text);
            const char* tokens[6] = {};
            char* state = nullptr;
            size_t count = 0;
            for (char* token = strtok_r(line, " \t", &state); token && count < std::size(tokens);
                 token = strtok_r(nullptr, " \t", &state))
                tokens[count++] = token;
            if (count < std::size(tokens))
                continue;
            const bool inches = strcasecmp(tokens[1], "inches") == 0;
            const auto length = [&](int first) {
                // The second number counts hundredths: "8 50" is 850, while "8 5" would be 8.05.
                // In inches 850 * 12 gives 10200 units; in centimetres "21 0" gives 2100 * 1200 /
                // 254 = 9921, rounded down.
                const int hundredths = atoi(tokens[first]) * 100 + atoi(tokens[first + 1]);
                return inches ? hundredths * (kPerInch / 100) : hundredths * kPerInch / 254;
            };
            // The search goes on after a match, so a later line for the same size replaces an
            // earlier one.
            s_dbsupportedsizes[kFirstCustomSize + custom].width = length(2);
            s_dbsupportedsizes[kFirstCustomSize + custom].height = length(4);
        }
    }
}
