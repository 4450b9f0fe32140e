#pragma once
// Brightness, contrast and colours of an image, and how it is compressed.

#include "db/items/db_rules.h"

// Brightness and contrast of a colour image are the user's while their mode is manual.
EDBSTS DbManualBrightnessAccess(CDbDatum* item);
// One of the three colours whose share the user corrects while the balance is manual.
EDBSTS DbColorBalanceAccess(CDbRange* item);
EDBSTS DbColorBalanceAccessAfterChange(CDbRange* item);
// The modes that the model lists. One that lists none keeps them all.
EDBSTS DbListedModes(CDbEnum* item, const char* key);
bool DbIsGray(EDBBIN bin);

bool DbIsCompressionAllowed();

// Fills the scanner's list of colour tables, with labels in the current language.
void LoadColorTables();
