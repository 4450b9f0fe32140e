#pragma once
// An image as image processing sees it: its pixels, whatever form they came in.

#include <cstdint>
#include <string>
#include <vector>

#include "sim/device/chart.h"
#include "sim/device/element.h"

class Picture {
public:
    // What a report describes. False when its file doesn't hold that.
    bool Read(const Element& report);

    void TurnOver();        // by 180 degrees
    void Trim(int margin);  // at the top and at the bottom, in 1/1200 inch

    std::vector<uint8_t> Data() const;  // in the form in which it came
    int Height() const { return m_view.height; }

private:
    ChartView m_view;
    std::string m_compression;
    std::vector<uint8_t> m_pixels;
};
