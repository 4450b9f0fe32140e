#pragma once
// Arithmetic of scan frames and page sizes, all lengths in 1/1200 inch, angles in 1/10000 degree.

#include "db/core/db_types.h"

struct DbSupportedSize {
    int32_t size;  // EDBID_SUPPORTEDSIZES, equal to the entry's index
    int32_t width;
    int32_t height;
};

class CDbFrame {
public:
    int GetMaxHeight(int x, int y, int w, int h, int angle);
    bool IsValidFrame(int x, int y, int w, int h, int angle, int minw, int minh, int physw, int physh);
    EDBID_SUPPORTEDSIZES SupportedSizesFromCurrentFrame(int x, int y, int w, int h);
    int Cvt1200FromSupportedSizes(EDBID_SUPPORTEDSIZES size, bool withoffset, int w, int h, EDBID id);
    int CvtLongFromEdbidXnativeResolution(EDBID_XNATIVERESOLUTION resolution);
    void LoadCustomSupportedSizes();

    // Entries 0 and 85 are empty; 75 to 84 are the sizes that the configuration names.
    static const DbSupportedSize& GetSupportedSize(int size);
};
