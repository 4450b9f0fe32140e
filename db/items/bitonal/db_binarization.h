#pragma once
// How an image becomes black and white (DB_ID_HALFTONES) decides which of its filters the user can set.

#include "db/items/db_rules.h"

// A threshold that follows the page.
inline bool DbIsAdaptiveThresholding(int mode)
{
    return mode == DB_ID_HALFTONES_ENUM_AUTO || mode == DB_ID_HALFTONES_ENUM_AUTOATP ||
           mode == DB_ID_HALFTONES_ENUM_AUTOATPWITHQUALITYCHECK || mode == DB_ID_HALFTONES_ENUM_AUTOATPBASIC;
}
// Any threshold, in contrast to screens and dithers.
inline bool DbIsThresholding(int mode)
{
    return mode == DB_ID_HALFTONES_ENUM_THRESHOLDING || DbIsAdaptiveThresholding(mode);
}
