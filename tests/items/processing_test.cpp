// What becomes of an image: tone, black and white, compression, the kind of document, barcodes.

#include <gtest/gtest.h>

#include "db/core/db_lookup2.h"

#include "tests/items/support/rules.h"

// Checks through tables of rules how the settings of an image depend on its modes, on the
// abilities of the scanner and on the settings of the other images. A prefix such as frontcolor or
// rearbitonal picks one of the images; a change to one may reach the other image of its side, both
// sides or none, and many rows check just how far it goes. Entries with > are checked apart from
// the setting, which may keep the user's value while they expect another. A single test works on a
// database directly, to see labels change with the language.
TEST(ToneRules, FollowTheirModes)
{
    // clang-format off
    OsTestRules({
        {"brightness is the user's while manual", "everything", {"frontcolor.colorbrightnessmode=manual"},
         {"frontcolor.colorbrightness@readwrite", "frontcolor.contrast@readwrite", "rearcolor.colorbrightness@disabledrw", "rearcolor.contrast@disabledrw"}},
        {"contrast of a bitonal image follows its threshold", "everything",
         {"frontbitonal.binarizationmode=atp", "rearbitonal.binarizationmode=fixed"},
         {"frontbitonal.contrast@readwrite", "rearbitonal.contrast@disabled"}},
        {"colours are corrected by hand", "everything", {"frontcolor.colorbalancemode=manual"},
         {"frontcolor.colorbalancered@readwrite", "frontcolor.colorbalanceautomaticaggressiveness@disabled", "rearcolor.colorbalancered@disabledrw"}},
        {"or by the scanner", "everything", {"frontcolor.colorbalancemode=automatic"},
         {"frontcolor.colorbalanceblue@disabledrw", "frontcolor.colorbalanceautomaticaggressiveness@readwrite"}},
        {"gray has none", "everything", {"frontcolor.colorbalancemode=manual", "frontcolor.imageformat=gray_8"},
         {"frontcolor.colorbalancemode@disabled", "frontcolor.colorbalancegreen@disabled"}},
        {"modes that the model lacks", "everything -colorbalancemode=manual", {},
         {"frontcolor.colorbalancemode{none automaticbasic automatic}"}},
    });
    // clang-format on
}

// The quality opens with jpeg and only for the image that uses it. A preview expects compression
// none although the user has chosen jpeg. Where the application allows no compression, jpeg is
// refused and none is the only choice left. For group4 with vanilla the image has to be inverted,
// so invertcolor is expected without the user asking for it. If the user inverts as well, the two
// cancel out and it is expected to be absent. Both rows enable the window first.
TEST(ToneRules, Compress)
{
    // clang-format off
    OsTestRules({
        {"quality belongs to jpeg", "everything", {"frontcolor.compressionmode=jpeg"},
         {"frontcolor.compressionjpegquality@readwrite", "rearcolor.compressionjpegquality@disabled", ">compressionmode=jpeg"}},
        {"a preview isn't compressed", "everything", {"frontcolor.compressionmode=jpeg", "previewmode=true"},
         {">compressionmode=none", ">!compressionmode=jpeg"}},
        {"some applications take none", "everything +compressionallowed=false", {"frontcolor.compressionmode!jpeg"},
         {"frontcolor.compressionmode{none}"}},
        {"a group 4 image inverted twice", "everything",
         {"frontbitonal.windowenabled=true", "frontbitonal.compressionmode=group4", "frontbitonal.invertcolor=true",
          "frontbitonal.PIXELFLAVORCODES=vanilla"},
         {">!invertcolor=true"}},
        {"and once", "everything",
         {"frontbitonal.windowenabled=true", "frontbitonal.compressionmode=group4", "frontbitonal.PIXELFLAVORCODES=vanilla"},
         {">invertcolor=true"}},
    });
    // clang-format on
}

// The label of a colour table is held in two places, the table of the device and the choices of
// the setting, and a change of language has to reach both.
TEST(ToneRules, LabelColorTablesInTheUsersLanguage)
{
    const OsTestInstallation installation;
    const OsTestDriverServices services;
    OsTestDatabase database("everything");
    OsTestExpect(database.Get(), "frontcolor.COLORTABLE{file01 file02 file03}");
    // The default is the last of the three, which is the one whose label is read below.
    OsTestExpect(database.Get(), "frontcolor.COLORTABLE=file03");
    OsTestChange(database.Get(), "language=de_deu");
    // Tables count from 0, so index 2 is file03. It is read after the language has changed and
    // must show the new label.
    const DbColorTable& text = database->DeviceGetColorTableHeader()->table[2];
    EXPECT_STREQ(text.label, "Text");
    // The value stored in the table finds the matching choice. This would fail if only the table
    // had been translated, or if the two no longer agreed on the value.
    EXPECT_STREQ(database->LookupDbEnum(database->LookupEdbid(DB_ID_COLORTABLE), text.value)->label, "Text");
}

// A fixed threshold is the user's to set; with autoatp it is disabled, but the noise filter stays
// open. The modes offered depend on the scanner and the application: without autoatpbasic three
// are left, and support from the application brings that one back and adds the quality check. When
// a model lacks lonepixel, the filter still offers its other four choices. A missing lower limit
// is enough to make the whole thinthickenamount undefined. The processing filter is shared by both
// sides, while the strengths for boldness and streaks open only on the side whose switch is on.
TEST(BitonalRules, FollowTheThreshold)
{
    // clang-format off
    OsTestRules({
        {"one that the user sets", "everything", {"frontbitonal.binarizationmode=fixed"},
         {"frontbitonal.binarizationthreshold@readwrite", "frontbitonal.filternoise@readwrite", "frontbitonal.filterimage@readwrite"}},
        {"one that follows the page", "everything", {"frontbitonal.binarizationmode=autoatp"},
         {"frontbitonal.binarizationthreshold@disabled", "frontbitonal.filternoise@readwrite"}},
        {"what needs the application or the scanner", "everything -autoatpbasic", {},
         {"frontbitonal.binarizationmode{autoatp atp fixed}"}},
        {"what the application supports", "everything +app_binarizationmode=autoatpwithqualitycheck +app_binarizationmode_action=support",
         {},
         {"frontbitonal.binarizationmode{autoatpwithqualitycheck autoatp autoatpbasic atp fixed}"}},
        {"both sides are processed alike", "everything", {"rearbitonal.FILTERPROCESSING=lowres"},
         {"frontbitonal.FILTERPROCESSING=lowres"}},
        {"gray images have a background to drop", "everything", {"frontcolor.imageformat=gray_8"},
         {"frontcolor.FILTERBACKGROUND@readwrite"}},
        {"colour images haven't", "everything", {"frontcolor.imageformat=gray_8", "frontcolor.imageformat=rgb_24"},
         {"frontcolor.FILTERBACKGROUND@disabled"}},
        {"the default gives way to a list without it", "everything -filternoise=lonepixel", {},
         {"frontbitonal.filternoise{none auto majorityrule background}"}},
        {"limits of the model", "everything -thinthickenamount_rangemin -textenhancement", {},
         {"frontbitonal.thinthickenamount@undefined", "frontbitonal.textenhancement@undefined"}},
        {"strengths belong to their switches", "everything",
         {"frontcolor.foregroundboldnessmode=automatic", "frontcolor.streakremoval=true"},
         {"frontcolor.foregroundboldnessaggressiveness@readwrite", "rearcolor.foregroundboldnessaggressiveness@disabled",
          "frontcolor.streakremovalaggressiveness@readwrite", "rearcolor.streakremovalaggressiveness@disabled"}},
    });
    // clang-format on
}

// The mode decides which of the two limits is open, but the other can be set beforehand: 2048 is
// accepted as the size although the mode is content. Searching by content is expected to go on
// with its limit of 5. Searching by size is beyond the scanner, so mode none and no content limit
// are expected there, while the setting keeps size and the size stays writable.
TEST(BitonalRules, FindBlankPages)
{
    // clang-format off
    OsTestRules({
        {"by what is on them", "everything", {"frontcolor.blankimagemode=content", "frontcolor.blankimagecontent=5", "frontcolor.blankimagesize=2048"},
         {"frontcolor.blankimagecontent@readwrite", "frontcolor.blankimagesize@disabledrw", ">blankimagemode=content", ">blankimagecontent=5"}},
        {"by their size, which the scanner can't", "everything", {"frontcolor.blankimagemode=size"},
         {"frontcolor.blankimagecontent@disabled", "frontcolor.blankimagesize@readwrite", ">blankimagemode=none", ">!blankimagecontent"}},
    });
    // clang-format on
}

// How far a choice spreads depends on the model. Without documentmediatypeperside the text chosen
// for the front colour image reaches even the rear bitonal one; with it, magazine stays on the
// front and the rear keeps plainpaper. A colour table brings a kind of document and a medium with
// it, so file01 sets photo and glossypaper on its own side only. The scripts open with automatic
// rotation of that side, and without their ability they are undefined, not just disabled.
TEST(DocumentRules, ShareTheKindOfDocument)
{
    // clang-format off
    OsTestRules({
        {"all images", "everything -documentmediatypeperside", {"frontcolor.documenttype=text"},
         {"rearbitonal.documenttype=text", ">documenttype=text"}},
        {"or those of a side", "everything", {"frontcolor.mediatype=magazine"},
         {"frontbitonal.mediatype=magazine", "rearcolor.mediatype=plainpaper"}},
        {"a colour table implies it", "everything", {"frontcolor.COLORTABLE=file01"},
         {"frontcolor.documenttype=photo", "frontcolor.mediatype=glossypaper", "rearcolor.documenttype=textwithgraphics"}},
        {"scripts belong to automatic rotation", "everything", {"frontcolor.imagerotateorthogonal=auto_90_degrees"},
         {"frontcolor.imagerotateorthogonalcharset{none numbers latin chinese_japanese korean}",
          "frontcolor.imagerotateorthogonalcharset@readwrite", "rearcolor.imagerotateorthogonalcharset@disabled"}},
        {"a model without them", "everything -imagerotateorthogonalcharset_adf", {},
         {"frontcolor.imagerotateorthogonalcharset@undefined"}},
    });
    // clang-format on
}

// Braces in a change choose several entries at once, and the choice replaces the list offered:
// latin and numbers leave two of five. Images of one side share it at once, while the other side
// keeps all five. For barcodes the order matters: upca and ean8 are chosen while only the front is
// scanned, and the rear takes them over when inputdocument becomes twosided. The last row repeats
// this without bitonal images, since the copy must not depend on one being there.
TEST(DocumentRules, ShareWhatIsChosenOfAList)
{
    // clang-format off
    OsTestRules({
        {"by the images of a side", "everything",
         {"frontcolor.imagerotateorthogonal=auto", "frontcolor.imagerotateorthogonalcharset{latin numbers}"},
         {"frontbitonal.imagerotateorthogonalcharset{latin numbers}",
          "rearcolor.imagerotateorthogonalcharset{none numbers latin chinese_japanese korean}"}},
        {"by both sides when both are scanned alike", "everything",
         {"inputdocument=onesidedfront", "frontcolor.barcodeenable=true", "frontcolor.barcodetype{upca ean8}", "inputdocument=twosided"},
         {"rearcolor.barcodetype{upca ean8}", "rearbitonal.barcodetype{upca ean8}"}},
        {"also without bitonal images", "everything -imageformat=bw",
         {"inputdocument=onesidedfront", "frontcolor.barcodeenable=true", "frontcolor.barcodetype{upca ean8}", "inputdocument=twosided"},
         {"frontcolor.barcodetype{upca ean8}", "rearcolor.barcodetype{upca ean8}"}},
    });
    // clang-format on
}

// Reading is switched on for a side, so the colour switch also opens the settings of the bitonal
// image, while the rear stays disabled. The search region needs a partial search area besides. If
// the types come from image processing instead of the scanner, they are listed but can't be
// chosen, and the region is undefined. If none is the only type, nobody can read, so even the
// switch is undefined.
TEST(BarcodeRules, ReadThem)
{
    // clang-format off
    OsTestRules({
        {"settings belong to reading", "everything", {},
         {"frontcolor.barcodecount@disabled", "frontcolor.barcodetype@disabled", "frontcolor.barcodesearchmode@disabled"}},
        {"a side reads or doesn't", "everything", {"frontcolor.barcodeenable=true"},
         {"frontbitonal.barcodeenable=true", "frontbitonal.barcodecount@readwrite", "frontbitonal.barcodetype@readwrite",
          "frontbitonal.barcodesearcharea@readwrite", "frontbitonal.barcodesearchregionheight@disabled", "rearcolor.barcodecount@disabled"}},
        {"image processing reads what the scanner doesn't", "everything -barcodetype_adf +ziriv_barcodetype_adf=qrcode +ziriv_barcodetype_adf=upca",
         {"frontcolor.barcodeenable=true"},
         {"frontcolor.barcodetype{qrcode upca}", "frontcolor.barcodetype@disabledrw", "frontcolor.barcodesearchregionheight@undefined"}},
        {"nobody reads", "everything -barcodetype_adf +barcodetype_adf=none", {},
         {"frontcolor.barcodeenable@undefined", "frontcolor.barcodesearchregionwidth@undefined"}},
    });
    // The callback applies to a whole table, so this row has a call of its own. It lowers the
    // highest count to 1, and a count without a choice is hidden once reading is on, where it
    // would otherwise be writable.
    OsTestRules({
        {"a single barcode is no choice", "everything", {"frontcolor.barcodeenable=true"},
         {"frontcolor.barcodecount@hiddenrw", "rearcolor.barcodecount@disabled"}},
    }, [](CDatabase* database) { database->ConfigRangeSetMax("barcodecount", 1, DB_CONFIGTARGET_ADF); });
    // clang-format on
}

// Offset and height together must stay within the sheet, and it is the height that gives way. On a
// sheet of 12000 with an offset of 3000, a height of 10800 is cut to 9000. When the sheet shrinks
// to 12000 later, an offset of 9000 is kept and the height falls from 6000 to 3000. An offset has
// a limit of its own: 20400 becomes 16788. What is set on the bitonal image is checked on the
// colour one too, because a side has one region.
TEST(BarcodeRules, SearchAPartOfThePage)
{
    // clang-format off
    OsTestRules({
        {"the user's part", "everything", {"frontcolor.barcodeenable=true", "frontcolor.barcodesearcharea=partialdocument"},
         {"frontbitonal.barcodesearchregionwidth@readwrite", "frontbitonal.barcodesearchregionoffsetx@readwrite",
          "rearcolor.barcodesearchregionwidth@disabled"}},
        {"lies on the sheet", "everything",
         {"sheetheight=12000", "frontcolor.barcodeenable=true", "frontcolor.barcodesearcharea=partialdocument",
          "frontcolor.barcodesearchregionheight=1200", "frontcolor.barcodesearchregionoffsety=3000",
          "frontbitonal.barcodesearchregionheight=10800"},
         {"frontbitonal.barcodesearchregionheight=9000", "frontcolor.barcodesearchregionheight=9000"}},
        {"also a shorter one", "everything",
         {"frontcolor.barcodeenable=true", "frontcolor.barcodesearcharea=partialdocument",
          "frontcolor.barcodesearchregionheight=6000", "frontcolor.barcodesearchregionoffsety=9000", "sheetheight=12000"},
         {"frontcolor.barcodesearchregionheight=3000", "frontbitonal.barcodesearchregionoffsety=9000"}},
        {"in both images of the side", "everything",
         {"frontcolor.barcodeenable=true", "frontcolor.barcodesearcharea=partialdocument", "frontbitonal.barcodesearchregionoffsetx=20400"},
         {"frontcolor.barcodesearchregionoffsetx=16788"}},
    });
    // clang-format on
}
