// Holds the rules that the printer items share. Support comes from the model's keys, access from
// what is printed, and a value is tried by building the print text with it. The functions for the
// time after a change ask which item is being modified, so they belong in FixCurrent, while a
// change is passed on. The checks give way when checks are skipped or a profile is applied.
#define OS_UNIT "db_printer"

#include "db/items/printer/db_printer.h"

#include <string>

#include "db/core/db_cdbia.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

static bool IsPrintingSupported()
{
    return DbHasKey("printer") || DbHasKey("printonimage");
}

EDBSTS DbPrintingSupported(CDbDatum* item)
{
    return DbSupportedByAnyKey(item, {"printer", "printonimage"});
}

EDBSTS DbPrintingSupportedWithIa(CDbDatum* item)
{
    if (DbItems()->GetDbIa())
        return DbPrintingSupported(item);
    item->SetAccess(DB_ACCESS_UNDEFINED);
    return DB_STS_SUCCESS;
}

EDBSTS DbPrintingList(CDbEnum* item, const char* key, int last)
{
    // Asked before the list is built, as no first value means that the model has no list at all.
    if (!DbItems()->ConfigEnumGetFirst(key, DB_CONFIGTARGET_MODEL)) {
        item->SetAccess(DB_ACCESS_UNDEFINED);
        return DB_STS_SUCCESS;
    }
    DbItems()->BuildOrderedListFromDbConfig(item, 1, last, key, DB_CONFIGTARGET_MODEL);
    // Names the class, so that the item's own FixDefault, which calls this function, isn't entered
    // again without end.
    return item->CDbEnum::FixDefault();
}

bool DbWasPrintingModified()
{
    return DbWasModified({DB_ID_INPUTDOCUMENT, DB_ID_PAPERSOURCE, DB_ID_PRINTERENABLED, DB_ID_PRINTERTEST,
                          DB_ID_PRINTONIMAGEFRONT, DB_ID_PRINTONIMAGEREAR});
}

EDBSTS DbPrintingAfterChange(CDbDatum* item)
{
    // The indexing format comes first, as it has a rule of its own for access; the other changes
    // share the plain one.
    if (DbWasModified({DB_ID_INDEXINGFORMAT}))
        return DbPrinterAccessAfterChange(item);
    return DbWasPrintingModified() ? DbPrinterAccess(item) : DB_STS_SUCCESS;
}

// Called from the item that gives way. Both enums have to number their patches alike, as the
// values are compared directly: if the increment is 3 and the reset is set to 3, the increment
// becomes 1.
void DbKeepIndexPatchesApart(CDbEnum* item, EDBID other)
{
    constexpr int kNoPatch = 1;
    // The modified item is the other one here, so its value is the one just chosen. No patch may
    // be shared by both.
    if (DbWasModified({other}) && item->GetCurrentLong() != kNoPatch &&
        item->GetCurrentLong() == CDbDatum::GetModified()->GetCurrentLong())
        item->SetCurrentLong(kNoPatch);
}

EDBSTS DbPrintOnSideAfterChange(CDbEnum* item)
{
    // A profile sets printing itself, so its indexing format must not switch the side.
    if (DbWasModified({DB_ID_INDEXINGFORMAT}) && !DbIsProfileApplied())
        return DbItems()->TurnPrintingOnOff(item->GetId(), item, CDbDatum::GetModified()->GetCurrentLong());
    return DbRecheckAccess(item, {DB_ID_INPUTDOCUMENT});
}

EDBSTS DbPrintOnSideAccess(CDbEnum* item, EDBID_INPUTDOCUMENT side)
{
    const int document = DbMachineValue(DB_ID_INPUTDOCUMENT);
    return DbAccessIf(item, document == DB_ID_INPUTDOCUMENT_ENUM_TWOSIDED || document == side, DB_ACCESS_READWRITE,
                      DB_ACCESS_DISABLEDRW);
}

// Checks

bool DbHasShape(const char* text, const char* shape)
{
    // A text that ends early fails at its closing zero, which is neither a digit nor a sign of the
    // shape, so nothing beyond it is read.
    for (; *shape; ++text, ++shape)
        if (*shape == '0' ? *text < '0' || *text > '9' : *text != *shape)
            return false;
    return *text == '\0';
}

EDBSTS DbValidatePrinterIndex(CDbRange* item, EDBID_WINDOW window, int value, const char* excess)
{
    if (DbAreChecksSkipped() || DbIsProfileApplied())
        return DB_STS_SUCCESS;
    // The digits matter only when something is printed; otherwise the plain range decides.
    if (DbItems()->IsPhysicalPrintingEnabled() || DbItems()->IsDigitalPrintingEnabled()) {
        CDbDatum* const digits = DbItems()->Find(DB_ID_PRINTERINDEXDIGITS);
        // Counted without a sign: -1 becomes 4294967295 and needs ten digits. With three digits
        // 999 passes and 1000 doesn't.
        const std::string number = std::to_string(static_cast<uint32_t>(value));
        if (digits && static_cast<int>(number.size()) > digits->GetCurrentLong()) {
            OsLogError("%s", excess);
            DbItems()->SetLastPrinterError("E_EXCEEDSMAXIMUMDIGITS");
            return DB_STS_BADVALUE;
        }
    }
    // Names the class, as the item's own Validate is what calls this function.
    return item->CDbRange::Validate(window, value);
}

// Only the status counts; the strings are built into a local buffer and dropped.
static EDBSTS BuildPrintStrings(const DbCandidate& with)
{
    const char* const sequence = with.Text(DB_ID_PRINTERWRITESEQUENCESTRING);
    // Counts on the ids of the six messages following one another.
    const auto message = [&](int number) { return with.Text(DB_ID_PRINTERWRITESEQUENCEMESSAGE1 + number - 1); };
    // Without an image address part the four fields are passed as null, not as empty text.
    const auto field = [&](int id) { return DbItems()->GetDbIa() ? with.Text(id) : nullptr; };
    char strings[4][512];
    return DbItems()->ConstructPrinterStrings(
        strings, sequence ? sequence : "", with.Number(DB_ID_PRINTERDATEDELIMITER), with.Number(DB_ID_PRINTERDATEFORMAT),
        with.Number(DB_ID_PRINTERINDEX), with.Number(DB_ID_PRINTERINDEXDIGITS), with.Number(DB_ID_PRINTERINDEXFORMAT),
        with.Number(DB_ID_PRINTERTIMEFORMAT), with.Number(DB_ID_INDEXINGDOCUMENT, 1), with.Number(DB_ID_INDEXINGSHEET),
        message(1), message(2), message(3), message(4), message(5), message(6), field(DB_ID_IMAGEADDRESS_A),
        field(DB_ID_IMAGEADDRESS_B), field(DB_ID_IMAGEADDRESS_C), field(DB_ID_IMAGEADDRESS_D));
}

EDBSTS DbCheckPrinting(EDBSTS kind, const DbCandidate& candidate)
{
    // Comes before the item's own verdict, so even a refusal turns into success here.
    if (DbAreChecksSkipped() || DbIsProfileApplied())
        return DB_STS_SUCCESS;
    if (!IsPrintingSupported()) {
        OsLogSerious("Printing is not supported");
        return DB_STS_FAIL;
    }
    if (kind == DB_STS_SUCCESS)
        return BuildPrintStrings(candidate);
    // Only a text can be too long by itself; the log and the printer error then name that cause,
    // and the refusal is returned either way.
    if (candidate.text) {
        const int limit = static_cast<int>(DbItems()->StringGetMaxLength(static_cast<EDBID>(candidate.id)));
        if (COsString::SUtf8Len(candidate.text) > limit) {
            OsLogError("Length would exceed maximum allowed %d characters by message.", limit);
            DbItems()->SetLastPrinterError("E_EXCEEDSMAXIMUM");
        }
    }
    return kind;
}

EDBSTS DbCheckPrintSequence(const char* candidate)
{
    if (DbAreChecksSkipped())
        return DB_STS_SUCCESS;
    if (!IsPrintingSupported()) {
        OsLogSerious("Printing is not supported");
        return DB_STS_FAIL;
    }
    // A profile is let through only after the test for support, unlike in DbCheckPrinting, so its
    // sequence still fails where printing is unsupported.
    return DbIsProfileApplied() ? DB_STS_SUCCESS : BuildPrintStrings({DB_ID_PRINTERWRITESEQUENCESTRING, 0, candidate});
}
