#pragma once
// Bands painted along the edges of an image: of one colour and a width for each edge, or found automatically.

#include "db/items/db_rules.h"

// Automatic fill was chosen for the item's image, or for another one on long paper. It needs automatic cropping of a
// straight page.
bool DbWasEdgeFillMadeAutomatic(const CDbDatum* item);
// The image's bands have a colour, so that their widths matter.
bool DbIsEdgeColored(EDBBIN bin);

// The rules of the four widths, in 1/1200 inch.
EDBSTS DbEdgeFixDefault(CDbRange* item);
EDBSTS DbEdgeFixCurrent(CDbRange* item);
EDBSTS DbEdgeFixAccess(CDbRange* item);
void DbEdgeMakeXml(CDbRange* item, long value, EDBDEVICEDATA mask);
// And of their switches.
EDBSTS DbEdgeSwitchFixDefault(CDbEnum* item);
EDBSTS DbEdgeSwitchFixAccess(CDbEnum* item);
