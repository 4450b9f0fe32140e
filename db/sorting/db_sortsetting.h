#pragma once
// What is fixed about a value of a rule: its element, who says what it may be, and the order in which choices are shown.

#include <span>

using SorterUIOrder = const char*;

struct DbSortSetting {
    enum Source {
        Sorter,  // a list of the sorter's configuration
        Model,   // a list of the model's feeder
        Typed,   // no list: the user types it
    };

    const char* id;
    std::span<const SorterUIOrder> order = {};  // empty: the configuration's
    Source source = Sorter;
    const char* list = id;
};

// clang-format off
inline constexpr SorterUIOrder kDbSortTrays[] = {"uppertray", "lowertray", "rearexit"};
inline constexpr SorterUIOrder kDbSortFollowingModes[] = {"none", "some", "between", "all"};

inline constexpr SorterUIOrder s_sortBarcodeTypeUI[] = {
    "codabar", "code128", "code3of9", "ean13", "ean8", "interleaved2of5", "upca", "upce", "pdf417", "qrcode", "any1d",
    "nonedetected"};
inline constexpr SorterUIOrder s_sortBarcodeSideUI[] = {"bothsides", "front", "rear"};
inline constexpr SorterUIOrder s_sortBarcodeCompareModeUI[] = {"none", "number", "string"};
inline constexpr SorterUIOrder s_sortBarcodeCompareModeNumberUI[] = {
    "equal", "notequal", "lessthan", "greaterthan", "lessthanequal", "greaterthanequal"};
inline constexpr SorterUIOrder s_sortBarcodeCompareModeStringUI[] = {
    "equal", "notequal", "contains", "startswith", "notstartwith", "endswith", "notendwith"};
inline constexpr SorterUIOrder s_sortBarcodeLengthModeUI[] = {
    "any", "equal", "notequal", "lessthan", "greaterthan", "between"};
inline constexpr SorterUIOrder s_sortBarcodeSearchModeUI[] = {"horizontal", "vertical", "horizontalandvertical"};
inline constexpr SorterUIOrder s_sortBarcodeSearchAreaUI[] = {"entiredocument", "partialdocument"};
inline constexpr auto& s_sortBarcodePaperDestinationUI = kDbSortTrays;
inline constexpr auto& s_sortBarcodeFollowingModeUI = kDbSortFollowingModes;
inline constexpr auto& s_sortBarcodeFollowingPaperDestinationUI = kDbSortTrays;

inline constexpr auto& s_sortMultifeedPaperDestinationUI = kDbSortTrays;

inline constexpr SorterUIOrder s_sortPatchTypeUI[] = {
    "patchtransfer", "patchtype1", "patchtype2", "patchtype3", "patchtype4", "patchtype6", "patchtype10", "patchtype11",
    "patchtype12", "patchtype13", "patchtype14", "patchtype15", "all"};
inline constexpr auto& s_sortPatchPaperDestinationUI = kDbSortTrays;
inline constexpr auto& s_sortPatchFollowingModeUI = kDbSortFollowingModes;
inline constexpr auto& s_sortPatchFollowingPaperDestinationUI = kDbSortTrays;

inline constexpr auto& s_sortSizePaperDestinationUI = kDbSortTrays;
inline constexpr SorterUIOrder s_sortSizeLengthModeUI[] = {"lessthan", "greaterthan", "between"};
// clang-format on
