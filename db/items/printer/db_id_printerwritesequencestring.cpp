// Keeps the sequence in the layout that this scanner's slots and image address levels ask for, and
// sends it in pieces. FixDefault may first shorten the maximum to one piece; FitLayout later
// divides that maximum into groups to convert a sequence of the other layout. MakeXml cuts pieces
// of fixed length, so groups have to be as long as a piece for both to agree.
#define OS_UNIT "db_id_printerwritesequencestring"
// What is printed, as letters. With image addresses the sequence consists of groups of equal length, of which each is a
// print string of its own; the last one holds what a sequence without groups would.

#include <cstring>
#include <string>

#include "db/items/printer/db_printer.h"
#include "os/core/os_habits.h"

namespace {

constexpr size_t kPiece = 40;  // what a scanner takes at once
// Fills groups that have no text of their own, and replaces a sequence that had to be cleared.
constexpr char kEmptySlot = 'Z';
constexpr char kLongSequence[] = "iawritesequence160";

// A sequence that was written for a scanner with (or without) groups is fitted into this one's.
void FitLayout(CPRINTERWRITESEQUENCESTRING* item)
{
    const std::string text = item->GetCurrentString();
    const size_t slots = item->GetSizetMaxString();
    size_t groups = 1;
    if (DbItems()->IsIdSupported(DB_ID_IMAGEADDRESS))
        if (CDbDatum* const levels = CDbDatum::DbDatumFind(0, DB_ID_PRINTERIMAGEADDRESSLEVEL, DB_BIN_MACHINE))
            groups = std::max(DbItems()->EnumGetCurrentItemCount(levels), 1);
    const size_t group = slots / groups;
    // With fewer slots than groups the remainder below would divide by zero. A text that fills the
    // slots already has the right layout.
    if (group == 0 || text.size() == slots)
        return;

    std::string fitted;
    // With 160 slots and 4 levels a group is 40: a text of 40 letters gets 120 fillers in front
    // and so lands in the last group.
    if (text.size() < slots && text.size() == group) {
        OsLogDebug("Convert print string from non-IA to IA. before: %s", text.c_str());
        fitted = std::string(group * (groups - 1), kEmptySlot) + text;
        OsLogDebug("Convert print string from non-IA to IA. afer: %s", fitted.c_str());
    } else if (text.size() > slots && text.size() % group == 0) {
        OsLogDebug("Convert print string from IA to non-IA. before: %s", text.c_str());
        fitted = text.substr(text.size() - group);
        // Letters A to D stand for image address fields, which mean nothing without groups; a
        // single one clears the whole text.
        if (fitted.find_first_of("ABCD") != std::string::npos) {
            OsLogSerious("Printer string has IA fields, so it has been cleared");
            fitted.assign(group, kEmptySlot);
        }
        OsLogDebug("Convert print string from IA to non-IA. afer: %s", fitted.c_str());
    } else {
        // Other lengths fit neither layout, and the text stays as it is.
        return;
    }
    item->SetCurrentStringSimple(fitted.c_str());
}

}  // namespace

EDBSTS CPRINTERWRITESEQUENCESTRING::FixDefault()
{
    DbPrintingSupported(this);
    // The model knows the long sequence, but without an image address part a single piece is
    // enough; maximum and default are shortened together so that the default fits.
    if (DbHasKey(kLongSequence) && !DbItems()->GetDbIa()) {
        const std::string text = std::string(GetDefaultString()).substr(0, kPiece);
        SetSizetMaxString(kPiece);
        SetDefaultString(text.c_str());
        FixDefaultReset();
    }
    return DB_STS_SUCCESS;
}

EDBSTS CPRINTERWRITESEQUENCESTRING::FixCurrent()
{
    // The new indexing format changes the text first; a profile brings its own text, which must
    // not be changed here.
    if (DbWasModified({DB_ID_INDEXINGFORMAT}) && !DbIsProfileApplied())
        DbItems()->UpdatePrintString(this, GetModified()->GetCurrentLong());
    DbPrintingAfterChange(this);
    // Only a sequence that was itself set can come in the other layout.
    if (WasModified())
        FitLayout(this);
    return DbIaFixCurrent(this);
}

EDBSTS CPRINTERWRITESEQUENCESTRING::FixAccess()
{
    return DbPrinterAccess(this);
}

// What doesn't fit is left out, by whoever stores the text too.
EDBSTS CPRINTERWRITESEQUENCESTRING::Validate(EDBID_WINDOW, const char* text)
{
    if (!text)
        return DB_STS_BADVALUE;
    const size_t slots = GetSizetMaxString();
    if (strlen(text) > slots)
        OsLogDebug("Exceeds the limit of %d unique 'items' in a print string...", static_cast<int>(slots));
    return DbCheckPrintSequence(std::string(text).substr(0, slots).c_str());
}

void CPRINTERWRITESEQUENCESTRING::MakeXml(long value, EDBDEVICEDATA mask)
{
    // The number is really a pointer to the text; it is copied before pieces are cut from it.
    const std::string text = reinterpret_cast<const char*>(value);
    const auto send = [&](const char* name, const std::string& piece) {
        CDbDatum::MakeXml(reinterpret_cast<long>(piece.c_str()), mask, name);
    };
    if (!DbItems()->IsIdSupported(DB_ID_IMAGEADDRESS)) {
        send("printerwritesequence1", text);
        return;
    }
    const bool alllevels = DbValue(DB_ID_PRINTERIMAGEADDRESSLEVEL) == DB_ID_PRINTERIMAGEADDRESSLEVEL_ENUM_ALLLEVELS;
    // Groups can't be sent without the key for the long sequence; then nothing is sent but a log
    // entry remains.
    if (!DbHasKey(kLongSequence)) {
        OsLogSerious(alllevels ? "Unsupported write sequence..." : "Unsupported write sequence length...");
        return;
    }
    // A piece past the end is empty, since substr would throw for a start beyond the text.
    const auto piece = [&](size_t index) { return index * kPiece < text.size() ? text.substr(index * kPiece, kPiece) : ""; };
    // With all levels, letters 120 to 159 go out three times; otherwise the three pieces start at
    // 0, 40 and 80, and the last group isn't sent.
    send("printerwritesequence1", piece(alllevels ? 3 : 0));
    send("printerwritesequence2", piece(alllevels ? 3 : 1));
    send("printerwritesequence3", piece(alllevels ? 3 : 2));
}
