/*
 * Translates the setting values of former INI profiles into the words used today. Each table is a
 * flat array: a former name stands at an even index, today's value right behind it, and nullptr
 * takes the place of the next name, since an array handed on as a pointer no longer tells its
 * length. So kIniAutoColorContent has five pairs and its nullptr at index 10. An entry without its
 * partner would shift every later pair, and a missing comma would silently join two strings into
 * one, with the same effect.
 */
#pragma once
// What former versions called the values of each setting: pairs of that name and today's, for CDbProfileItem::LookupIni.

// clang-format off
inline constexpr const char* kIniAutoColorContent[] = {
    "TWCL_CUSTOM", "custom",  "TWCL_HIGH", "high",  "TWCL_LOW", "low",  "TWCL_MEDIUM", "medium",  "TWCL_NONE", "none",
    nullptr,
};
// The plain case: today's value is the former name without its prefix, in lower case, so
// "TWBA_NEUTRAL" becomes "neutral". Other tables depart from this, so the value can't be derived
// from the name in general.
inline constexpr const char* kIniBackgroundApplyTo[] = {
    "TWBA_ALL", "all",  "TWBA_NEUTRAL", "neutral",  "TWBA_PREDOMINATE", "predominate",  nullptr,
};
// Words such as "none" and "automatic" recur in other tables under other prefixes; a value has a
// meaning only together with its setting.
inline constexpr const char* kIniBackgroundMode[] = {
    "TWBS_AUTOMATIC", "automatic",  "TWBS_CHANGETOWHITE", "changetowhite",  "TWBS_NONE", "none",  nullptr,
};
// "TWBM_COMPSIZE" becomes "size", not "compsize"; the other two follow their names.
inline constexpr const char* kIniBlankPageMode[] = {
    "TWBM_COMPSIZE", "size",  "TWBM_CONTENT", "content",  "TWBM_NONE", "none",  nullptr,
};
// "TWCBM_AUTOMATIC" is also the beginning of "TWCBM_AUTOMATICBASIC", so names have to be compared
// whole; a match on the beginning could pick the wrong pair.
inline constexpr const char* kIniColorBalanceMode[] = {
    "TWCBM_AUTOMATIC", "automatic",  "TWCBM_AUTOMATICBASIC", "automaticbasic",  "TWCBM_MANUAL", "manual",
    "TWCBM_NONE", "none",  nullptr,
};
inline constexpr const char* kIniCompression[] = {
    "TWCP_NONE", "none",  "TWCP_JPEG", "jpeg",  "TWCP_GROUP4", "group4",  nullptr,
};
// Several values have a word of their own: "TWCR_CONTINUOUS" becomes "longpaper", "TWCR_DOCUMENT"
// becomes "relative" and "TWCR_TRANSPORT" becomes "fixed". "TWCR_PHOTO" and "TWCR_PHOTOINROI" are
// different modes that begin alike.
inline constexpr const char* kIniCroppingMode[] = {
    "TWCR_AGGRESSIVEAUTOCROP", "aggressive",  "TWCR_AUTOMATICBORDERDETECTION", "automatic",  "TWCR_CONTINUOUS", "longpaper",
    "TWCR_DOCUMENT", "relative",  "TWCR_PHOTO", "photo",  "TWCR_PHOTOINROI", "photoinroi",  "TWCR_TRANSPORT", "fixed",
    nullptr,
};
inline constexpr const char* kIniDocumentType[] = {
    "TWDT_PHOTO", "photo",  "TWDT_TEXT", "text",  "TWDT_TEXTWITHGRAPHICS", "textwithgraphics",
    "TWDT_TEXTWITHPHOTO", "textwithphoto",  nullptr,
};
inline constexpr const char* kIniEdgeFill[] = {
    "TWIE_BLACK", "black",  "TWIE_NONE", "none",  "TWIE_WHITE", "white",  nullptr,
};
// "TWIF_LOWPASS" becomes "halftoneremoval", while the high-pass and band-pass filters keep their
// names.
inline constexpr const char* kIniImageFilter[] = {
    "TWIF_AUTO", "auto",  "TWIF_BANDPASS", "bandpass",  "TWIF_HIGHPASS", "highpass",  "TWIF_LOWPASS", "halftoneremoval",
    "TWIF_NONE", "none",  nullptr,
};
inline constexpr const char* kIniImageMerge[] = {
    "TWIM_FRONTONBOTTOM", "frontonbottom",  "TWIM_FRONTONLEFT", "frontonleft",  "TWIM_FRONTONRIGHT", "frontonright",
    "TWIM_FRONTONTOP", "frontontop",  "TWIM_NONE", "none",  nullptr,
};
inline constexpr const char* kIniMediaType[] = {
    "TWMT_CARDSTOCK", "cardstock",  "TWMT_GLOSSYPAPER", "glossypaper",  "TWMT_MAGAZINE", "magazine",
    "TWMT_PLAINPAPER", "plainpaper",  "TWMT_THINPAPER", "thinpaper",  nullptr,
};
// Ending the job has two forms, with and without "leavepaper", and they must stay apart.
inline constexpr const char* kIniMultifeedResponse[] = {
    "TWMR_CONTINUE", "continue",  "TWMR_ENDOFJOB", "endofjob",  "TWMR_ENDOFJOBLEAVEPAPER", "endofjobleavepaper",
    "TWMR_STOPFEEDER", "stopfeeder",  nullptr,
};
inline constexpr const char* kIniNoiseFilter[] = {
    "TWNF_AUTO", "auto",  "TWNF_LONEPIXEL", "lonepixel",  "TWNF_MAJORITYRULE", "majorityrule",  "TWNF_NONE", "none",
    nullptr,
};
// "TWPU_AUTO" becomes "adfflatbed" and "TWPU_PLATEN" becomes "flatbed". The names are unique, so
// the order of the elevators makes no difference to an exact match.
inline constexpr const char* kIniPaperSource[] = {
    "TWPU_ADF", "adf",  "TWPU_AUTO", "adfflatbed",  "TWPU_ELEVATOR500", "elevator500",  "TWPU_ELEVATOR250", "elevator250",
    "TWPU_ELEVATOR100", "elevator100",  "TWPU_PLATEN", "flatbed",  nullptr,
};
// Here the flavor is a yes or no: vanilla is "true", chocolate is "false". The next table has the
// same two names.
inline constexpr const char* kIniPixelFlavor[] = {
    "TWPF_CHOCOLATE", "false",  "TWPF_VANILLA", "true",  nullptr,
};
// The same former names as above, but with words as values. Exchanging the two tables would still
// find every name and yield a value of the wrong form.
inline constexpr const char* kIniPixelFlavorCodes[] = {
    "TWPF_CHOCOLATE", "chocolate",  "TWPF_VANILLA", "vanilla",  nullptr,
};
inline constexpr const char* kIniDateDelimiter[] = {
    "TWPD_BLANK", "blank",  "TWPD_FORWARDSLASH", "forwardslash",  "TWPD_HYPHEN", "hyphen",  "TWPD_NONE", "none",
    "TWPD_PERIOD", "period",  nullptr,
};
// Three of these formats, such as "yyyymmdd", are also values in kIniWriteSequence, there under
// the prefix TWPW_ instead of TWPE_.
inline constexpr const char* kIniDateFormat[] = {
    "TWPE_DDMMYYYY", "ddmmyyyy",  "TWPE_MMDDYYYY", "mmddyyyy",  "TWPE_YYYYMMDD", "yyyymmdd",  "TWPE_DDD", "ddd",
    "TWPE_YYYYDDD", "yyyyddd",  nullptr,
};
inline constexpr const char* kIniIndexFormat[] = {
    "TWPI_COMPRESSLEADINGZEROS", "compressleadingzeros",  "TWPI_DISPLAYLEADINGZEROS", "displayleadingzeros",
    "TWPI_SUPPRESSLEADINGZEROS", "suppressleadingzeros",  nullptr,
};
// "TWTP_BOTHSIDE" gains an "s" and becomes "bothsides", and "TWTP_DISABLED" becomes "none".
inline constexpr const char* kIniPatchToggle[] = {
    "TWTP_BOTHSIDE", "bothsides",  "TWTP_DETECTONLY", "detectonly",  "TWTP_DISABLED", "none",
    "TWTP_FRONTSIDE", "frontside",  "TWTP_SAMESIDE", "sameside",  nullptr,
};
// Two of the responses in kIniMultifeedResponse, with the same values but the prefix TWTR_. A name
// with TWMR_ has no pair here.
inline constexpr const char* kIniTimeoutResponse[] = {
    "TWTR_ENDOFJOB", "endofjob",  "TWTR_STOPFEEDER", "stopfeeder",  nullptr,
};
// Switched off is "none" here, as one of several levels; in kIniUltrasonicSensor below, the same
// ending "DISABLED" becomes "false".
inline constexpr const char* kIniUltrasonicSensitivity[] = {
    "TWUS_DISABLED", "none",  "TWUS_HIGH", "high",  "TWUS_MEDIUM", "medium",  "TWUS_LOW", "low",  nullptr,
};
inline constexpr const char* kIniUltrasonicSensor[] = {
    "TWUO_DISABLED", "false",  "TWUO_ENABLED", "true",  nullptr,
};
// Nine patterns are listed twice, plain and as error diffusion, and both lead to the same value:
// "TWHT_64LEVELSCREEN" and "TWHT_ERRORDIFFUSION_64LEVELSCREEN" each give "64levelscreen". The way
// back is therefore ambiguous. "TWHT_AUTO" becomes "atp", which is not the "autoatp" of
// "TWHT_AUTOATP", and "TWHT_THRESHOLDING" becomes "fixed".
inline constexpr const char* kIniHalftone[] = {
    "TWHT_3LEVELSCREEN", "3levelscreen",  "TWHT_16LEVELSCREEN", "16levelscreen",  "TWHT_32LEVELSCREEN", "32levelscreen",
    "TWHT_64LEVELSCREEN", "64levelscreen",  "TWHT_4LEVELBAYERDITHER", "4levelbayerdither",
    "TWHT_16LEVELBAYERDITHER", "16levelbayerdither",  "TWHT_64LEVELBAYERDITHER", "64levelbayerdither",
    "TWHT_64LEVEL45DEGREECLUSTERDOT", "64level45degreeclusterdot",  "TWHT_64LEVELDISPERSEDDOT", "64leveldisperseddot",
    "TWHT_ERRORDIFFUSION_3LEVELSCREEN", "3levelscreen",  "TWHT_ERRORDIFFUSION_16LEVELSCREEN", "16levelscreen",
    "TWHT_ERRORDIFFUSION_32LEVELSCREEN", "32levelscreen",  "TWHT_ERRORDIFFUSION_64LEVELSCREEN", "64levelscreen",
    "TWHT_ERRORDIFFUSION_4LEVELBAYERDITHER", "4levelbayerdither",
    "TWHT_ERRORDIFFUSION_16LEVELBAYERDITHER", "16levelbayerdither",
    "TWHT_ERRORDIFFUSION_64LEVELBAYERDITHER", "64levelbayerdither",
    "TWHT_ERRORDIFFUSION_64LEVEL45DEGREECLUSTERDOT", "64level45degreeclusterdot",
    "DB_ID_HALFTONES_ENUM_ERRORDIFFUSION_64LEVELDISPERSEDDOT", "64leveldisperseddot",  "TWHT_AUTO", "atp",
    "TWHT_AUTOATP", "autoatp",  "TWHT_CHROMATHR", "chromathr",  "TWHT_ERRORDIFFUSION", "errordiffusion",
    "TWHT_NONE", "none",  "TWHT_THRESHOLDING", "fixed",  nullptr,
};
// "BOLDLARGE" turns into "extrabold", but "BOLDSMALL" stays "boldsmall". The ending "180" is
// carried over, so each font has a pair with it and one without.
inline constexpr const char* kIniPrinterFont[] = {
    "TWPN_BOLDLARGECINE", "extraboldcine",  "TWPN_BOLDLARGECINE180", "extraboldcine180",
    "TWPN_BOLDLARGECOMIC", "extraboldcomic",  "TWPN_BOLDLARGECOMIC180", "extraboldcomic180",
    "TWPN_BOLDSMALLCINE", "boldsmallcine",  "TWPN_BOLDSMALLCINE180", "boldsmallcine180",
    "TWPN_BOLDSMALLCOMIC", "boldsmallcomic",  "TWPN_BOLDSMALLCOMIC180", "boldsmallcomic180",  "TWPN_LARGECINE", "largecine",
    "TWPN_LARGECINE180", "largecine180",  "TWPN_LARGECOMIC", "largecomic",  "TWPN_LARGECOMIC180", "largecomic180",
    "TWPN_SMALLCINE", "smallcine",  "TWPN_SMALLCINE180", "smallcine180",  "TWPN_SMALLCOMIC", "smallcomic",
    "TWPN_SMALLCOMIC180", "smallcomic180",  nullptr,
};
// Numbers are written with "#" in front and go from 0 to 100 in steps of 5. Five of them became
// words: 40 is "draft", 50 "good", 80 "better", 90 "best" and 100 "superior"; "#45" simply becomes
// "45". A number between the steps, such as "#42", has no pair.
inline constexpr const char* kIniJpegQuality[] = {
    "TWJQ_UNKNOWN", "unknown",  "#0", "0",  "#5", "5",  "#10", "10",  "#15", "15",  "#20", "20",  "#25", "25",  "#30", "30",
    "#35", "35",  "#40", "draft",  "#45", "45",  "#50", "good",  "#55", "55",  "#60", "60",  "#65", "65",  "#70", "70",
    "#75", "75",  "#80", "better",  "#85", "85",  "#90", "best",  "#95", "95",  "#100", "superior",  nullptr,
};
// The "#" goes and "_dpi" is added: "#200" becomes "200_dpi". Only the listed resolutions have a
// pair; "#350" has none.
inline constexpr const char* kIniResolution[] = {
    "#50", "50_dpi",  "#75", "75_dpi",  "#100", "100_dpi",  "#150", "150_dpi",  "#200", "200_dpi",  "#240", "240_dpi",
    "#250", "250_dpi",  "#260", "260_dpi",  "#300", "300_dpi",  "#400", "400_dpi",  "#600", "600_dpi",  "#1200", "1200_dpi",
    "#2400", "2400_dpi",  "#3600", "3600_dpi",  "#4800", "4800_dpi",  "#9600", "9600_dpi",  "#19200", "19200_dpi",  nullptr,
};
// The underscore inside the image address names is dropped: "TWPW_IMAGEADDRESS_A" becomes
// "imageaddressa". The messages are numbered from 1 to 9.
inline constexpr const char* kIniWriteSequence[] = {
    "TWPW_DDMMYYYY", "ddmmyyyy",  "TWPW_MMDDYYYY", "mmddyyyy",  "TWPW_YYYYMMDD", "yyyymmdd",
    "TWPW_CURRENTLEVELIA", "currentlevelia",  "TWPW_DATE", "date",  "TWPW_DAY", "day",  "TWPW_DELIMITER", "delimiter",
    "TWPW_DOCUMENTCOUNT", "documentcount",  "TWPW_FIXEDIA", "fixedia",  "TWPW_FULLIAALLDELIMITERS", "fulliaalldelimiters",
    "TWPW_FULLIAFIXEDDELIMITERS", "fulliafixeddelimiters",  "TWPW_FULLIANODELIMITERS", "fullianodelimiters",
    "TWPW_IMAGEADDRESS_A", "imageaddressa",  "TWPW_IMAGEADDRESS_B", "imageaddressb",
    "TWPW_IMAGEADDRESS_C", "imageaddressc",  "TWPW_IMAGEADDRESS_D", "imageaddressd",  "TWPW_INDEX", "index",
    "TWPW_INDEXIA", "indexia",  "TWPW_MESSAGE1", "message1",  "TWPW_MESSAGE2", "message2",  "TWPW_MESSAGE3", "message3",
    "TWPW_MESSAGE4", "message4",  "TWPW_MESSAGE5", "message5",  "TWPW_MESSAGE6", "message6",  "TWPW_MESSAGE7", "message7",
    "TWPW_MESSAGE8", "message8",  "TWPW_MESSAGE9", "message9",  "TWPW_NONE", "none",  "TWPW_SPACE", "space",
    "TWPW_TEXT", "text",  "TWPW_TIME", "time",  nullptr,
};
// Width and height count in their order: "4x6" and "6x4" are two sizes. The B sizes come in three
// families that must not be merged: "TWSS_B3" gives "b3", "TWSS_ISOB3" gives "isob3" and
// "TWSS_JISB3" gives "jisb3".
inline constexpr const char* kIniPageSize[] = {
    "TWSS_3X5", "3x5",  "TWSS_4X6", "4x6",  "TWSS_4X7", "4x7",  "TWSS_4X10", "4x10",  "TWSS_5X3", "5x3",  "TWSS_5X7", "5x7",
    "TWSS_6X4", "6x4",  "TWSS_6X5", "6x5",  "TWSS_7X4", "7x4",  "TWSS_7X5", "7x5",  "TWSS_8X10", "8x10",
    "TWSS_12X12", "12x12",  "TWSS_57X88", "57x88",  "TWSS_88X57", "88x57",  "TWSS_90X130", "90x130",
    "TWSS_100X150", "100x150",  "TWSS_127X177", "122x177",  "TWSS_130X90", "130x90",  "TWSS_150X100", "150x100",
    "TWSS_177X127", "177x127",  "TWSS_2A0", "2a0",  "TWSS_4A0", "4a0",  "TWSS_A0", "a0",  "TWSS_A1", "a1",  "TWSS_A2", "a2",
    "TWSS_A3", "a3",  "TWSS_A4", "a4",  "TWSS_A5", "a5",  "TWSS_A6", "a6",  "TWSS_A7", "a7",  "TWSS_A8", "a8",
    "TWSS_A9", "a9",  "TWSS_A10", "a10",  "TWSS_B3", "b3",  "TWSS_BUSINESSCARD", "businesscard",  "TWSS_C0", "c0",
    "TWSS_C1", "c1",  "TWSS_C2", "c2",  "TWSS_C3", "c3",  "TWSS_C4", "c4",  "TWSS_C5", "c5",  "TWSS_C6", "c6",
    "TWSS_C7", "c7",  "TWSS_C8", "c8",  "TWSS_C9", "c9",  "TWSS_C10", "c10",  "TWSS_ISOB0", "isob0",  "TWSS_ISOB1", "isob1",
    "TWSS_ISOB2", "isob2",  "TWSS_ISOB3", "isob3",  "TWSS_ISOB4", "isob4",  "TWSS_ISOB5", "isob5",  "TWSS_ISOB6", "isob6",
    "TWSS_ISOB7", "isob7",  "TWSS_ISOB8", "isob8",  "TWSS_ISOB9", "isob9",  "TWSS_ISOB10", "isob10",  "TWSS_JISB0", "jisb0",
    "TWSS_JISB1", "jisb1",  "TWSS_JISB2", "jisb2",  "TWSS_JISB3", "jisb3",  "TWSS_JISB4", "jisb4",  "TWSS_JISB5", "jisb5",
    "TWSS_JISB6", "jisb6",  "TWSS_JISB7", "jisb7",  "TWSS_JISB8", "jisb8",  "TWSS_JISB9", "jisb9",  "TWSS_JISB10", "jisb10",
    "TWSS_NONE", "none",  "TWSS_USER0", "user0",  "TWSS_USER1", "user1",  "TWSS_USER2", "user2",  "TWSS_USER3", "user3",
    "TWSS_USER4", "user4",  "TWSS_USER5", "user5",  "TWSS_USER6", "user6",  "TWSS_USER7", "user7",  "TWSS_USER8", "user8",
    "TWSS_USER9", "user9",  "TWSS_USEXECUTIVE", "usexecutive",  "TWSS_USLEDGER", "usledger",  "TWSS_USLEGAL", "uslegal",
    "TWSS_USLETTER", "usletter",  "TWSS_USSTATEMENT", "usstatement",  nullptr,
};
// clang-format on
