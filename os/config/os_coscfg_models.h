#pragma once
// Scanners from before a model had one folder of its own. Some rules still treat them apart.

struct OsCfgOlderProfiles {
    const char* modeldirectory;
    const char* folder;  // below a chosen profiles folder; empty: none
};

// The first row of a model directory counts.
inline constexpr OsCfgOlderProfiles kOsCfgOlderProfiles[] = {
    {"zor_brellis", "Brellis"},    {"zor_brellis", "Brellis Plus"}, {"zor_corvane", "Corvane"}, {"zor_dormik", "Dormik"},
    {"zor_dormik", "Dormik Wide"}, {"zor_elvaro", "Elvaro"},        {"zor_fostrel", "Fostrel"}, {"zor_garnix", "Garnix"},
    {"zor_halvet", "Halvet"},      {"zor_ilmera", "Ilmera"},        {"zor_jorvas", "Jorvas"},   {"zor_kestrim", "Kestrim"},
    {"zor_lumbrek", ""},
};

// Models (and the bare prefix) whose constants files are never generated.
inline constexpr const char* kOsCfgWithoutConstants[] = {
    "zor",        "zor_abrisk", "zor_brellis", "zor_cindor", "zor_corvane", "zor_dormik", "zor_drovel",
    "zor_elvaro", "zor_ermat",  "zor_fostrel", "zor_galdin", "zor_garnix",  "zor_halvet", "zor_hirvan",
    "zor_ilmera", "zor_jorvas", "zor_kestrim", "zor_kolvar", "zor_lumbrek", "zor_mirdal", "zor_nostrel",
    "zor_ombrik", "zor_pardon", "zor_ralvik",  "zor_selmor", "zor_tarvok",  "zor_umbrel", "zor_vardim",
};

// The first so many of those have only zeros as the serial number of a simulated scanner.
inline constexpr int kOsCfgWithoutSimulatedSerialNumber = 14;

// Its buttons are watched, and it is paired, over USB only, although it has network wires.
inline constexpr char kOsCfgUsbOnlyModel[] = "zor_ombrik";
// Its settings document doesn't tell the serial number; its status document does.
inline constexpr char kOsCfgIdentifiedByStatusModel[] = "zor_abrisk";

// The network scanners of this family answer no echo.
inline constexpr char kOsCfgModelWithoutEcho[] = "zor_vardim";
