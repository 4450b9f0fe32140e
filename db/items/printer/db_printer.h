#pragma once
// Printing on the sheet (by the imprinter) or on its image. Both print the same text: a sequence of letters, each of
// which stands for a message, a counter, the date and so on (DB_ID_PRINTERWRITESEQUENCESTRING).

#include "db/items/printer/db_candidate.h"

// Supported with either way of printing.
EDBSTS DbPrintingSupported(CDbDatum* item);
EDBSTS DbPrintingSupportedWithIa(CDbDatum* item);  // and with image addresses
// The values first to last that the model lists; without a list unsupported.
EDBSTS DbPrintingList(CDbEnum* item, const char* key, int last);
// Access follows whether anything is printed, and the indexing format, which can make the printed text empty.
EDBSTS DbPrintingAfterChange(CDbDatum* item);
// A change that can turn printing on or off, apart from the indexing format, or with it.
bool DbWasPrintingModified();
inline bool DbWasPrintingOrIndexingModified()
{
    return DbWasPrintingModified() || DbWasModified({DB_ID_INDEXINGFORMAT});
}
// The same patch can't both count the index and reset it: the item gives way to the other one.
void DbKeepIndexPatchesApart(CDbEnum* item, EDBID other);

// Printing on the image of a side. Side: the input document that has only that side.
EDBSTS DbPrintOnSideAfterChange(CDbEnum* item);
EDBSTS DbPrintOnSideAccess(CDbEnum* item, EDBID_INPUTDOCUMENT side);

// The index that is printed, or starts anew, has no more digits than there is room for. Excess: what the log says then.
EDBSTS DbValidatePrinterIndex(CDbRange* item, EDBID_WINDOW window, int value, const char* excess);

// Whether the printed text stays within its length with the candidate. Kind: what the item's kind says.
EDBSTS DbCheckPrinting(EDBSTS kind, const DbCandidate& candidate);
EDBSTS DbCheckPrintSequence(const char* candidate);

// The text has the shape, in which 0 stands for any digit.
bool DbHasShape(const char* text, const char* shape);
