#pragma once
// Reading barcodes. The bitonal and the colour image of a side share its settings.

#include "db/items/db_rules.h"

// What barcodes can be is told for the feeder; the reader of image processing has lists of its own.
bool DbHasBarcodeList(const char* key);
void DbTakeBarcodeListOfImageProcessing(CDbEnum* item);

// Disabled unless the image's barcodes are read.
EDBSTS DbBarcodeAccess(CDbDatum* item, EDBACCESS reading = DB_ACCESS_READWRITE);
// For a list: follows the side's other image, and whether barcodes are read.
EDBSTS DbBarcodeAfterChange(CDbEnum* item);
// The change concerns the item's side, in either image.
bool DbWasModifiedOnSide(const CDbDatum* item, std::initializer_list<int> ids);

// The part of the page in which barcodes are searched: two offsets and two extents in 1/1200 inch.

struct DbBarcodeSheet {
    int width, height;  // the largest that the model takes
    int current;        // the height that the user set; while a profile is applied the largest
    int Longest() const { return width > height ? width : height; }
};
DbBarcodeSheet DbGetBarcodeSheet();

EDBSTS DbBarcodeRegionDefault(CDbRange* item, int value, int max);
EDBSTS DbBarcodeRegionAccess(CDbRange* item);
EDBSTS DbBarcodeOffsetAfterChange(CDbRange* item);
// Brings the region back onto a sheet of that length: by a shorter extent, then by a smaller offset.
EDBSTS DbFitBarcodeRegion(CDbRange* extent, CDbDatum* offset, int sheet);
