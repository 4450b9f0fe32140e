// Which section of a former version's profile becomes which setting, and how.

#include <strings.h>

#include <algorithm>
#include <cstdlib>
#include <sstream>

#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_profileini.h"
#include "db/profiles/db_profileinivalues.h"

namespace {

// ---- Readers: each tells whether the setting is written ----

bool IniReadEntry(const char* file, const char* section, DbIniSlots& slots)
{
    // Only slots[0] is offered to IniReadLines; the other slots stay as the row loop made them.
    // Rows that read this way therefore need a form that looks at slots[0] alone: IniMachine,
    // IniMachineText or IniImageOrder.
    return IniReadLines(file, section, std::span(slots).first(1), 1024);
}

bool IniReadLength(const char* file, const char* section, DbIniSlots& slots)
{
    return IniReadLines(file, section, std::span(slots).first(1), 64);
}

// For a setting that has to be in the document even when its section can't be read.
// IniReadLength's answer is dropped on purpose, and the value is then whatever slots[0] holds,
// which is empty if nothing was stored there.
bool IniReadLengthOrNothing(const char* file, const char* section, DbIniSlots& slots)
{
    IniReadLength(file, section, slots);
    return true;
}

// Serves the rows whose section is null. No slot is touched, so the value has to come from the
// row's conversion, here IniTrue, which ignores what it is given.
bool IniReadNothing(const char*, const char*, DbIniSlots&)
{
    return true;
}

// There was a size for grey and one for colour: the first counts unless it is 0.
bool IniReadBlankSize(const char* file, const char* section, DbIniSlots& slots)
{
    // rgb[0] is the front and rgb[1] the rear. Both stay empty when the section gives nothing.
    std::string rgb[2];
    IniReadLines(file, "CAP_BLANKPAGECOMPSIZERGB", rgb, 256);
    IniReadColorCamera(file, "CAP_BLANKPAGECOMPSIZEGRAY", slots);
    // Only the exact text "0" gives way to the colour size; an empty slot or "00" stays as it is.
    if (slots[DB_INISLOT_COLOR_FRONT] == "0")
        slots[DB_INISLOT_COLOR_FRONT] = rgb[0];
    // Has to follow the front's replacement, since the rear may borrow the front's final value.
    // With grey sizes "0" and "0" and a colour section that holds just "500", the front becomes
    // "500" and the rear, having no line of its own, "500" too. With grey "300" and "0" and no
    // colour sizes, the rear becomes "300".
    if (slots[DB_INISLOT_COLOR_REAR] == "0")
        slots[DB_INISLOT_COLOR_REAR] = rgb[1].empty() ? slots[DB_INISLOT_COLOR_FRONT] : rgb[1];
    // The bitonal section alone decides whether the setting is written; what the two reads above
    // return is not looked at. It also fills the bitonal slots, so that IniFourImages finds all
    // four.
    return IniReadBitonalCamera(file, section, slots);
}

// ---- Conversions of one slot ----

template <const auto& Table>
std::string IniByTable(std::string value)
{
    // The table is a template argument, not a parameter, so that each table yields a function of
    // its own with the plain signature that IniRow::convert asks for.
    return CDbProfileItem::LookupIni(value.c_str(), Table);
}

// Changes ASCII letters only and doesn't depend on the process locale, so "TRUE" becomes "true"
// everywhere and bytes of UTF-8 text stay whole.
std::string IniLower(std::string value)
{
    for (char& letter : value)
        if (letter >= 'A' && letter <= 'Z')
            letter += 'a' - 'A';
    return value;
}

// clang-format off
std::string IniTrue(std::string) { return "true"; }
// Anything other than exactly "0" counts as on, an empty value included. Rows that use it rely on
// their reader to return false when there is nothing to convert.
std::string IniIsNotZero(std::string value) { return value != "0" ? "true" : "false"; }
// The comparison is exact, case included: "PATCHCODE" would give "false".
std::string IniIsPatchCode(std::string value) { return value == "patchcode" ? "true" : "false"; }
std::string IniIsLandscape(std::string value) { return value == "TWOR_LANDSCAPE" ? "true" : "false"; }
// The argument is the grey switch, not a format. Case doesn't matter here, and whatever isn't
// "true", such as "false" or an empty value, gives colour.
std::string IniColorFormat(std::string gray) { return strcasecmp(gray.c_str(), "true") == 0 ? "gray_8" : "rgb_24"; }
// clang-format on

// It ran from -1000 to 1000.
std::string IniContrast(std::string value)
{
    // Dividing by 20 gives -50 to 50. The division cuts toward zero, so 500 becomes 25 while 19
    // and -19 both become 0. Text without a leading number also gives 0. Nothing clamps a value
    // outside the former range: 2000 would give 100.
    return std::to_string(strtol(value.c_str(), nullptr, 10) / 20);
}

std::string IniRotation(std::string value)
{
    const long degrees = strtol(value.c_str(), nullptr, 10);
    // Only the three quarter turns pass; everything else, such as 45, -90, 360 or text that isn't
    // a number, becomes "0_degrees". "90" gives "90_degrees".
    return std::to_string(degrees == 90 || degrees == 180 || degrees == 270 ? degrees : 0) + "_degrees";
}

// Of "left top width height".
template <int Index>
std::string IniFrameToken(std::string value)
{
    // A longer token is dropped altogether rather than cut, because a shortened number would be a
    // different number.
    constexpr size_t kLongest = 31;
    std::istringstream tokens(value);
    int index = 0;
    // Empty tokens don't advance index, since the && stops before the increment, so repeated
    // spaces don't shift the fields. In "0 10  8500 11000", Index 2 still finds "8500" and Index 3
    // "11000".
    for (std::string token; std::getline(tokens, token, ' ');)
        if (!token.empty() && index++ == Index)
            return token.size() <= kLongest ? token : "";
    // Reached when there are fewer fields than asked for; the setting is then written with an
    // empty value, not left out.
    return "";
}

std::string IniSequenceLetters(std::string value)
{
    // The two strings are read in parallel, so they must keep the same length and order: B becomes
    // a space, C becomes S, F becomes Y and S becomes 1.
    constexpr std::string_view kFormer = "BCFS";
    constexpr std::string_view kToday = " SY1";
    // One pass over the letters, each replaced at most once. Replacing letter by letter over the
    // whole text would turn the S made from C into 1 as well; here "CFS" correctly gives "SY1".
    // Letters not in the list stay.
    for (char& letter : value)
        if (const size_t at = kFormer.find(letter); at != kFormer.npos)
            letter = kToday[at];
    return value;
}

// ---- Forms of a setting's values ----

std::string IniBitonalImages(const DbIniSlots& slots)
{
    return IniElement(3, "fb00", slots[DB_INISLOT_BITONAL_FRONT]) + IniElement(3, "rb00", slots[DB_INISLOT_BITONAL_REAR]);
}

std::string IniColorImages(const DbIniSlots& slots)
{
    return IniElement(3, "fc00", slots[DB_INISLOT_COLOR_FRONT]) + IniElement(3, "rc00", slots[DB_INISLOT_COLOR_REAR]);
}

// clang-format off
std::string IniFourImages(const DbIniSlots& slots) { return IniBitonalImages(slots) + IniColorImages(slots); }
// The bitonal images are "bw" whatever was read, and only the colour ones take their format from
// the slots. The short list fills the first two slots, so it relies on the bitonal front and rear
// being those two.
std::string IniImageFormats(const DbIniSlots& slots) { return IniBitonalImages({"bw", "bw"}) + IniColorImages(slots); }
std::string IniMachine(const DbIniSlots& slots) { return IniElement(3, "m", slots[0]); }
// As CDATA the text may hold characters such as & and <, which would otherwise be taken for
// markup.
std::string IniMachineText(const DbIniSlots& slots) { return IniElement(3, "m", slots[0], /*cdata=*/true); }
// clang-format on

std::string IniImageOrder(const DbIniSlots& slots)
{
    // Just the beginning is compared, so longer names with this prefix count too. Every other
    // value, an empty one included, puts colour first.
    const bool bitonalfirst = slots[0].starts_with("TWCM_BW_BOTH");
    std::string list = "\t\t\t<enum>\n";
    // The front comes before the rear in either case; the value only decides the order within a
    // side. With bitonal first the list is frontbitonal_00, frontcolor_00, rearbitonal_00,
    // rearcolor_00.
    for (const std::string side : {"front", "rear"})
        for (const bool bitonal : {bitonalfirst, !bitonalfirst})
            list += IniElement(4, "v", side + (bitonal ? "bitonal_00" : "color_00"));
    return list + "\t\t\t</enum>\n";
}

// One setting of the new document. The same section may serve several rows: ICAP_FRAMES is read
// four times, each time for another of its numbers, and CAP_TRANSPORTTIMEOUT gives both a switch
// and a time.
struct IniRow {
    const char* section;
    // False leaves the setting out of the document. The reader must fill the slots that form looks
    // at, so the two are to be changed together: a reader of colour cameras goes with
    // IniColorImages, a reader of bitonal ones with IniBitonalImages.
    bool (*read)(const char* file, const char* section, DbIniSlots& slots);
    const char* keyword;
    std::string (*form)(const DbIniSlots& slots);
    // Called for every slot before form sees them, including slots the reader left empty, so it
    // has to cope with an empty value. Null keeps the values as read.
    std::string (*convert)(std::string value) = nullptr;
};

// In the order of the document.
// clang-format off
constexpr IniRow kIniRows[] = {
    {"ICAP_ADDBORDER", IniReadCamera, "addborder", IniFourImages, IniLower},
    {"CAP_TRANSPORTTIMEOUT", IniReadEntry, "adftimeoutenabled", IniMachine, IniIsNotZero},
    {nullptr, IniReadNothing, "adfunique", IniMachine, IniTrue},
    {"CAP_ALARMS", IniReadEntry, "patchalarm", IniMachine, IniIsPatchCode},
    {"ICAP_AUTOCOLORAMOUNT", IniReadCamera, "autocoloramount", IniFourImages},
    {"ICAP_AUTOCOLORCONTENT", IniReadCamera, "autocolorcontent", IniFourImages, IniByTable<kIniAutoColorContent>},
    {"ICAP_AUTOCOLORTHRESHOLD", IniReadCamera, "autocolorthreshold", IniFourImages},
    {"ICAP_AUTOMATICDESKEW", IniReadCamera, "imagedeskew", IniFourImages, IniLower},
    {"ICAP_BACKGROUNDADJUSTAGGRESSIVENESS", IniReadColorCamera, "backgroundadjustaggressiveness", IniColorImages},
    {"ICAP_BACKGROUNDADJUSTAPPLYTO", IniReadColorCamera, "backgroundadjustapplyto", IniColorImages, IniByTable<kIniBackgroundApplyTo>},
    {"ICAP_BACKGROUNDADJUSTMODE", IniReadColorCamera, "backgroundadjustmode", IniColorImages, IniByTable<kIniBackgroundMode>},
    {"CAP_BLANKPAGECONTENT", IniReadCamera, "blankimagecontent", IniFourImages, IniLower},
    {"CAP_BLANKPAGEMODE", IniReadCamera, "blankimagemode", IniFourImages, IniByTable<kIniBlankPageMode>},
    {"CAP_BLANKPAGECOMPSIZEBW", IniReadBlankSize, "blankimagesize", IniFourImages, IniLower},
    {"ICAP_BRIGHTNESS", IniReadColorCamera, "colorbrightness", IniColorImages},
    {"CAP_CAMERAENABLE", IniReadCamera, "windowenabled", IniFourImages, IniLower},
    {"ICAP_COLORBALANCEBLUE", IniReadColorCamera, "colorbalanceblue", IniColorImages},
    {"ICAP_COLORBALANCEGREEN", IniReadColorCamera, "colorbalancegreen", IniColorImages},
    {"ICAP_COLORBALANCEMODE", IniReadColorCamera, "colorbalancemode", IniColorImages, IniByTable<kIniColorBalanceMode>},
    {"ICAP_COLORBALANCERED", IniReadColorCamera, "colorbalancered", IniColorImages},
    {"ICAP_GAMMAENABLED", IniReadColorCamera, "coloroutputromm", IniColorImages, IniLower},
    {"ICAP_COLORSHARPEN", IniReadColorCamera, "colorsharpen", IniColorImages},
    {"ICAP_COMPRESSION", IniReadCamera, "compressionmode", IniFourImages, IniByTable<kIniCompression>},
    {"ICAP_CONTRAST", IniReadCamera, "contrast", IniFourImages, IniContrast},
    {"ICAP_CROPPINGMODE", IniReadCamera, "imagecroppingmode", IniFourImages, IniByTable<kIniCroppingMode>},
    {"ICAP_DOCUMENTTYPE", IniReadCamera, "documenttype", IniFourImages, IniByTable<kIniDocumentType>},
    {"ICAP_ECDO", IniReadCamera, "ecdoenum", IniFourImages},
    {"ICAP_FRAMES", IniReadCamera, "imageheight", IniFourImages, IniFrameToken<3>},
    {"ICAP_FRAMES", IniReadCamera, "imagewidth", IniFourImages, IniFrameToken<2>},
    {"ICAP_FRAMES", IniReadCamera, "imageoffsetx", IniFourImages, IniFrameToken<0>},
    {"ICAP_FRAMES", IniReadCamera, "imageoffsety", IniFourImages, IniFrameToken<1>},
    {"ICAP_HALFTONES", IniReadBitonalCamera, "binarizationmode", IniBitonalImages, IniByTable<kIniHalftone>},
    {"ICAP_HOLEFILLENABLED", IniReadCamera, "holefillenabled", IniFourImages, IniLower},
    {"ICAP_IMAGEEDGEBOTTOM", IniReadCamera, "edgefillbottom", IniFourImages},
    {"ICAP_IMAGEEDGEFILL", IniReadCamera, "edgefill", IniFourImages, IniByTable<kIniEdgeFill>},
    {"ICAP_IMAGEEDGEFILLALLSIZE", IniReadCamera, "edgefillallsides", IniFourImages, IniLower},
    {"ICAP_IMAGEEDGELEFT", IniReadCamera, "edgefillleft", IniFourImages},
    {"ICAP_IMAGEEDGERIGHT", IniReadCamera, "edgefillright", IniFourImages},
    {"ICAP_IMAGEEDGETOP", IniReadCamera, "edgefilltop", IniFourImages},
    {"ICAP_IMAGEFILTER", IniReadBitonalCamera, "filterimage", IniBitonalImages, IniByTable<kIniImageFilter>},
    {"ICAP_GRAYSCALE", IniReadColorCamera, "imageformat", IniImageFormats, IniColorFormat},
    {"CAP_IMAGEMERGE", IniReadEntry, "imagemerge", IniMachine, IniByTable<kIniImageMerge>},
    {"ICAP_SKEWANGLE", IniReadCamera, "imageskewangle", IniFourImages},
    {"ICAP_JPEGQUALITY", IniReadColorCamera, "compressionjpegquality", IniColorImages, IniByTable<kIniJpegQuality>},
    {nullptr, IniReadNothing, "lowpowermodeunique", IniMachine, IniTrue},
    {"CAP_ENERGYSTAR", IniReadEntry, "lowpowermodetimeout", IniMachine},
    {"ICAP_MEDIATYPE", IniReadCamera, "mediatype", IniFourImages, IniByTable<kIniMediaType>},
    {"CAP_PAGESIZELIMIT", IniReadLength, "multifeedlengthenabled", IniMachine, IniIsNotZero},
    {"CAP_MULTIFEEDRESPONSE", IniReadEntry, "multifeedresponse", IniMachine, IniByTable<kIniMultifeedResponse>},
    {"CAP_MULTIFEEDSOUND", IniReadEntry, "multifeedsound", IniMachineText},
    {"CAP_MULTIFEEDSOUND", IniReadEntry, "multifeedsoundenabled", IniMachineText, IniTrue},
    {"ICAP_NOISEFILTER", IniReadBitonalCamera, "filternoise", IniBitonalImages, IniByTable<kIniNoiseFilter>},
    {"ICAP_ORIENTATION", IniReadCamera, "imageframelandscape", IniFourImages, IniIsLandscape},
    {"ICAP_ROTATION", IniReadCamera, "imagerotateorthogonal", IniFourImages, IniRotation},
    {"CAP_PAGESIZELIMIT", IniReadLengthOrNothing, "multifeedlength", IniMachine},
    {"CAP_PAPERSOURCE", IniReadEntry, "papersource", IniMachine, IniByTable<kIniPaperSource>},
    {"ICAP_PIXELFLAVOR", IniReadCamera, "invertcolor", IniFourImages, IniByTable<kIniPixelFlavor>},
    {"ICAP_PIXELFLAVORCODES", IniReadCamera, "invertcolorgroup4", IniFourImages, IniByTable<kIniPixelFlavorCodes>},
    {"CAP_PRINTERDATEDELIMITER", IniReadEntry, "printerdatedelimiter", IniMachine, IniByTable<kIniDateDelimiter>},
    {"CAP_PRINTERDATEFORMAT", IniReadEntry, "printerdateformat", IniMachine, IniByTable<kIniDateFormat>},
    {"CAP_PRINTERENABLED", IniReadEntry, "printerenabled", IniMachine, IniLower},
    {"CAP_PRINTERFONT", IniReadEntry, "printerfont", IniMachine, IniByTable<kIniPrinterFont>},
    {"CAP_PRINTERINDEXFORMAT", IniReadEntry, "iapadding", IniMachine, IniByTable<kIniIndexFormat>},
    {"CAP_PRINTERINDEXDIGITS", IniReadEntry, "printerindexdigits", IniMachine},
    {"CAP_PRINTERPOSITION", IniReadEntry, "printerposition", IniMachine},
    {"CAP_PRINTERWRITESEQUENCE", IniReadEntry, "printerwritesequence", IniMachine, IniByTable<kIniWriteSequence>},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE1", IniReadEntry, "printerwritesequencemessage1", IniMachine},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE2", IniReadEntry, "printerwritesequencemessage2", IniMachine},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE3", IniReadEntry, "printerwritesequencemessage3", IniMachine},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE4", IniReadEntry, "printerwritesequencemessage4", IniMachine},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE5", IniReadEntry, "printerwritesequencemessage5", IniMachine},
    {"CAP_PRINTERWRITESEQUENCEMESSAGE6", IniReadEntry, "printerwritesequencemessage6", IniMachine},
    {"CAP_PRINTERWRITESEQUENCESTRING", IniReadEntry, "printerwritesequencestring", IniMachine, IniSequenceLetters},
    {"CAP_SIDESDIFFERENT", IniReadEntry, "sidesdifferent", IniMachine, IniLower},
    {"ICAP_STREAKREMOVALAGGRESSIVENESS", IniReadCamera, "streakremovalaggressiveness", IniFourImages},
    {"ICAP_STREAKREMOVALENABLED", IniReadCamera, "streakremoval", IniFourImages, IniLower},
    {"ICAP_SUPPORTEDSIZES", IniReadEntry, "imagepreset", IniMachine, IniByTable<kIniPageSize>},
    {"ICAP_THRESHOLD", IniReadBitonalCamera, "binarizationthreshold", IniBitonalImages},
    {"CAP_TOGGLEPATCH", IniReadEntry, "patchtogglemode", IniMachine, IniByTable<kIniPatchToggle>},
    {"CAP_TRANSPORTAUTOSTART", IniReadEntry, "adfautostart", IniMachine, IniLower},
    {"CAP_TRANSPORTTIMEOUT", IniReadEntry, "adftimeout", IniMachine},
    {"CAP_TRANSPORTTIMEOUTRESPONSE", IniReadEntry, "adftimeoutresponse", IniMachine, IniByTable<kIniTimeoutResponse>},
    {"CAP_ULTRASONICSENSITIVITY", IniReadEntry, "multifeeduddssensitivity", IniMachine, IniByTable<kIniUltrasonicSensitivity>},
    {"CAP_ULTRASONICSENSORCENTER", IniReadEntry, "multifeeduddssensorcenter", IniMachine, IniByTable<kIniUltrasonicSensor>},
    {"CAP_ULTRASONICSENSORLEFT", IniReadEntry, "multifeeduddssensorleft", IniMachine, IniByTable<kIniUltrasonicSensor>},
    {"CAP_ULTRASONICSENSORRIGHT", IniReadEntry, "multifeeduddssensorright", IniMachine, IniByTable<kIniUltrasonicSensor>},
    {"CAP_CAMERAORDER", IniReadEntry, "windowtag", IniImageOrder},
    {"ICAP_XRESOLUTION", IniReadCamera, "imageresolutionx", IniFourImages, IniByTable<kIniResolution>},
};
// clang-format on

}  // namespace

// Runs down kIniRows and strings together one d element for each row whose reader agrees. Even a
// file without a single known section yields adfunique, lowpowermodeunique and multifeedlength,
// because their readers return true regardless; the result is therefore not a sign that the file
// held settings.
std::string IniConvertSettings(const char* file)
{
    std::string settings;
    for (const IniRow& row : kIniRows) {
        // New for each row, so that a value from the row before can't turn up in a setting whose
        // reader stored nothing.
        DbIniSlots slots;
        if (!row.read(file, row.section, slots))
            continue;
        if (row.convert)
            std::ranges::transform(slots, slots.begin(), row.convert);
        // The keyword goes into the quoted attribute as it stands, without escaping, so a new
        // row's keyword must not contain a quote, & or <.
        settings += std::string("\t\t<d i='") + row.keyword + "'>\n" + row.form(slots) + "\t\t</d>\n";
    }
    return settings;
}
