#pragma once
// What the rules of the scan frame share. A frame is four settings of a window and one of its cameras, tilted by a fifth:
// lengths in 1/1200 inch, the angle in 1/10000 degree.

#include "db/items/db_rules.h"

struct DbFrame {
    int x, y, width, height, angle;
};
DbFrame DbGetFrame(int window, EDBBIN bin);
// The tilted frame lies on the sheet and is as large as that camera needs it.
bool DbIsOnSheet(const DbFrame& frame, EDBBIN bin);

EDBID_CROPPINGMODE DbCroppingMode(int window, EDBBIN bin);
// A change of the cropping mode concerns its own bin. Long paper is cropped alike in all bins, so all see it come and go.
bool DbIsCroppedAnew(const CDbDatum* item);
// The page size can be left open, which a frame of the user's own needs.
bool DbOffersFreeSize();
// Leaves the sizes that fit the model's sheet, and adds the user's own ones.
void DbFitPageSizes(CDbEnum* item);

// The rules of the frame's four lengths.
EDBSTS DbFrameFixDefault(CDbRange* item);
EDBSTS DbFrameFixCurrent(CDbRange* item);
EDBSTS DbFrameFixAccess(CDbRange* item);
void DbFrameMakeXml(CDbRange* item, EDBDEVICEDATA mask);
EDBSTS DbFrameValidateOffset(CDbRange* item, EDBID_WINDOW window, int value);
