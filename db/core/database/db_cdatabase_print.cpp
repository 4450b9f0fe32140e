#define OS_UNIT "db_cdatabase"
// What the scanner prints on the sheet and stamps onto the image. Both are described by code letters, one a slot: the print
// sequence for the imprinter (with image addresses four strings of equal length), the template for stamps.

#include <algorithm>
#include <cctype>
#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase_state.h"
#include "db/core/settings/db_cdbdatum.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"

namespace {

constexpr int kPrintStrings = 4;
constexpr int kStampLines = 3;
constexpr char kEmptySlot = 'Z';

constexpr const char* kDelimiters[] = {nullptr, "", "/", "-", ".", " "};

// '|' stands for the delimiter.
constexpr const char* kDates[] = {nullptr,      "MM|DD|YYYY", "MM|DD|YY", "DD|MM|YYYY", "DD|MM|YY",
                                  "YYYY|MM|DD", "YY|MM|DD",   "DDD",      "YYYY|DDD",   "YY|DDD"};
constexpr const char* kTimes[] = {"HH:MM",    "HH:mm",       "HH:mm:ss", "HH:mm:ss.xx", "hh:mm",
                                  "hh:mm:ss", "hh:mm:ss.xx", "hh:mm tt", "hh:mm:ss tt", "hh:mm:ss.xx tt"};

const char* PrintDelimiter(int delimiter)
{
    return delimiter >= 1 && static_cast<size_t>(delimiter) < std::size(kDelimiters) ? kDelimiters[delimiter] : nullptr;
}

const char* PrintTime(int format)
{
    return format >= 0 && static_cast<size_t>(format) < std::size(kTimes) ? kTimes[format] : nullptr;
}

std::string PrintDate(int format, const char* delimiter)
{
    std::string date;
    if (format < 1 || static_cast<size_t>(format) >= std::size(kDates))
        return date;
    for (const char* c = kDates[format]; *c; ++c)
        date += *c == '|' ? std::string(delimiter) : std::string(1, *c);
    return date;
}

// Format 1 marks zeros that are left out, 2 shows them, 3 leaves their place free. Empty for another format.
std::string PrintIndex(int index, int digits, int format, bool leadingonly)
{
    if (format < 1 || format > 3)
        return "";
    char number[64];
    COsString::SStrPrintf(number, sizeof number, "%0*ld", std::clamp(digits, 0, 32), long{index});
    const char zero = format == 1 ? '<' : format == 2 ? '0' : '_';
    std::string text = number;
    const size_t end = leadingonly ? std::min(text.find_first_not_of('0'), text.size()) : text.size();
    std::replace(text.begin(), text.begin() + end, '0', zero);
    return text;
}

std::string PrintCounter(int value)
{
    char number[16];
    COsString::SStrPrintf(number, sizeof number, "%9d", value);
    return number;
}

// What both builders know how to write.
struct PrintFormats {
    const char* what;  // as the messages call it
    const char* delimiter;
    int dateformat, index, indexdigits, indexformat, timeformat;
    const char* const* messages;  // 1 to 6; each may be null
    bool leadingonly = false;     // the index format is for leading zeros only

    // False with a message for a format that doesn't exist, or a letter that isn't one of these.
    bool Write(char letter, std::string& text) const
    {
        if (letter >= '1' && letter <= '6') {
            const char* const message = messages[letter - '1'];
            text = message ? message : "";
            return true;
        }
        switch (letter) {
        case ' ': text = " "; return true;
        case 'S':
            text = PrintIndex(index, indexdigits, indexformat, leadingonly);
            if (text.empty())
                OsLogError("Invalid %s index format %d", what, indexformat);
            return !text.empty();
        case 'T': {
            const char* const time = PrintTime(timeformat);
            if (!time)
                OsLogError("Invalid %s time format %d", what, timeformat);
            text = time ? time : "";
            return time != nullptr;
        }
        case 'Y':
            text = PrintDate(dateformat, delimiter);
            if (text.empty())
                OsLogError("Invalid %s date format %d", strcmp(what, "Stamp Text") == 0 ? "Stamp" : what, dateformat);
            return !text.empty();
        default: return false;
        }
    }

    bool Knows(char letter) const { return letter == ' ' || (letter >= '1' && letter <= '6') || strchr("STY", letter); }
};

bool IsOnSwitch(CDatabase* database, EDBID id)
{
    CDbDatum* const datum = database->FindDirect(DB_BIN_MACHINE, id);
    return datum && datum->GetAccess() == DB_ACCESS_READWRITE && datum->GetCurrentLong() == kDbTrue;
}

// Documents are numbered by counters, which can be printed.
bool IsCounting(int indexingformat)
{
    return indexingformat == DB_ID_INDEXINGFORMAT_ENUM_SINGLEPAGE ||
           indexingformat == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE ||
           indexingformat == DB_ID_INDEXINGFORMAT_ENUM_BATESSTAMP;
}

bool IsWithoutCounters(int indexingformat)
{
    return indexingformat == DB_ID_INDEXINGFORMAT_ENUM_NONE || indexingformat == DB_ID_INDEXINGFORMAT_ENUM_IMAGEADDRESS;
}

bool HasPrinter(CDatabase* database)
{
    return database->ConfigExists("printer", DB_CONFIGTARGET_MODEL);
}
bool HasPrintOnImage(CDatabase* database)
{
    return database->ConfigExists("printonimage", DB_CONFIGTARGET_MODEL);
}

// The slots that hold the document and sheet counters: the last string of four, or all.
struct IndexingGroup {
    IndexingGroup(CDatabase* database, CDbDatum* datum)
    {
        const size_t slots = datum->GetSizetMaxString();
        const char* const current = datum->GetCurrentString();
        sequence = current ? current : "";
        sequence.resize(slots, kEmptySlot);
        size = database->IsIdSupported(DB_ID_IMAGEADDRESS) ? slots / kPrintStrings : slots;
        begin = database->IsIdSupported(DB_ID_IMAGEADDRESS) ? size * (kPrintStrings - 1) : 0;
    }

    std::string Get() const { return sequence.substr(begin, size); }
    void Set(std::string group)
    {
        group.resize(size, kEmptySlot);
        sequence.replace(begin, size, group);
    }

    std::string sequence;
    size_t begin;
    size_t size;
};

std::string WithoutLetters(const std::string& group, const char* letters)
{
    std::string rest;
    std::copy_if(group.begin(), group.end(), std::back_inserter(rest), [=](char c) { return !strchr(letters, c); });
    return rest;
}

bool IsPlainIndexing(CDatabase* database, CDbDatum* sequence)
{
    const IndexingGroup group(database, sequence);
    const std::string text = group.Get();
    const int slots = static_cast<int>(group.size);
    return database->IsPrintStringEmpty(text.c_str(), slots) || database->IsPrintStringE(text.c_str(), slots) ||
           database->IsPrintStringEF(text.c_str(), slots);
}

}  // namespace

// Building

EDBSTS CDatabase::ConstructPrinterStrings(char (*out)[512], const char* sequence, int delimiter, int dateformat, int index,
                                          int indexdigits, int indexformat, int timeformat, int document, int sheet,
                                          const char* message1, const char* message2, const char* message3,
                                          const char* message4, const char* message5, const char* message6,
                                          const char* fielda, const char* fieldb, const char* fieldc, const char* fieldd)
{
    const char* const separator = PrintDelimiter(delimiter);
    if (!separator) {
        OsLogError("Invalid printer delimiter %d", delimiter);
        return DB_STS_BADVALUE;
    }
    const char* const messages[] = {message1, message2, message3, message4, message5, message6};
    const char* const fields[] = {fielda, fieldb, fieldc, fieldd};
    const PrintFormats formats{"printer", separator, dateformat, index, indexdigits, indexformat, timeformat, messages};
    for (int i = 0; i < kPrintStrings; ++i)
        out[i][0] = '\0';

    const size_t length = StringGetMaxLength(DB_ID_PRINTERWRITESEQUENCESTRING);
    const size_t slots = IsIdSupported(DB_ID_IMAGEADDRESS) ? length / kPrintStrings : 0;
    for (size_t i = 0; sequence[i]; ++i) {
        const char letter = static_cast<char>(toupper(static_cast<unsigned char>(sequence[i])));
        std::string text;
        if (letter >= 'A' && letter <= 'D') {
            const char* const field = fields[letter - 'A'];
            text = field ? field : "";
        } else if (letter == 'E' || letter == 'F') {
            text = PrintCounter(letter == 'E' ? document : sheet);
        } else if (letter != '#' && letter != kEmptySlot && !formats.Write(letter, text)) {
            if (!formats.Knows(letter))
                OsLogError("Invalid template defined %c", letter);
            return DB_STS_BADVALUE;
        }
        const size_t string = slots ? i / slots : 0;
        if (string < kPrintStrings)
            COsString::SStrCat(out[string], sizeof out[string], text.c_str());
    }

    // A length that counts all four strings.
    const size_t limit = length >= 80 && length <= 249 ? length / kPrintStrings : length;
    for (int i = 0; i < kPrintStrings; ++i) {
        if (static_cast<size_t>(COsString::SUtf8Len(out[i])) > limit) {
            OsLogError("Print string exceeds maximum allowed %d.", static_cast<int>(limit));
            SetLastPrinterError("E_EXCEEDSMAXIMUM");
            return DB_STS_BADVALUE;
        }
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::ConstructStampTextStrings(char (*out)[512], const char* stamptemplate, int delimiter, int dateformat,
                                            int index, int indexdigits, int indexformat, int timeformat,
                                            const char* message1, const char* message2, const char* message3,
                                            const char* message4, const char* message5, const char* message6)
{
    const char* const separator = PrintDelimiter(delimiter);
    if (!separator) {
        OsLogError("Invalid Stamp Date delimiter %d", delimiter);
        return DB_STS_BADVALUE;
    }
    const char* const messages[] = {message1, message2, message3, message4, message5, message6};
    const PrintFormats formats{"Stamp Text", separator, dateformat, index, indexdigits, indexformat, timeformat, messages};
    for (int i = 0; i < kStampLines; ++i)
        out[i][0] = '\0';
    int line = 0;
    for (const char* c = stamptemplate; *c; ++c) {
        const char letter = static_cast<char>(toupper(static_cast<unsigned char>(*c)));
        std::string text;
        if (letter == 'N') {
            ++line;
        } else if (letter != kEmptySlot && !formats.Write(letter, text)) {
            if (!formats.Knows(letter))
                OsLogError("Invalid Stamp Text template character found: %c", letter);
            return DB_STS_BADVALUE;
        }
        if (line < kStampLines)
            COsString::SStrCat(out[line], sizeof out[line], text.c_str());
    }
    return DB_STS_SUCCESS;
}

EDBSTS CDatabase::ValidateStampTextStrings(const char* stamptemplate, int delimiter, int dateformat, int index,
                                           int indexdigits, int indexformat, int timeformat, const char* message1,
                                           const char* message2, const char* message3, const char* message4,
                                           const char* message5, const char* message6)
{
    if (!ConfigExists("stamp", DB_CONFIGTARGET_MODEL)) {
        OsLogSerious("Digital Stamping is not supported");
        return DB_STS_FAIL;
    }
    if (TestDbState(DB_STATE_PROFILE))
        return DB_STS_SUCCESS;
    char lines[kStampLines][512];
    const EDBSTS status =
        ConstructStampTextStrings(lines, stamptemplate, delimiter, dateformat, index, indexdigits, indexformat, timeformat,
                                  message1, message2, message3, message4, message5, message6);
    if (status != DB_STS_SUCCESS)
        return status;
    const int limit = static_cast<int>(StringGetMaxLength(DB_ID_STAMPTEXTTEMPLATE));
    for (int i = 0; i < kStampLines; ++i) {
        if (COsString::SUtf8Len(lines[i]) > limit) {
            OsLogError("Stamp Text string %d exceeds maximum length %d.", i, limit);
            SetLastPrinterError("E_EXCEEDSMAXIMUM");
            return DB_STS_BADVALUE;
        }
    }
    return DB_STS_SUCCESS;
}

// What one letter will print, from the current settings; 512 bytes.
EDBSTS CDatabase::ConvertPrinterSequenceToSimulation(char letter, char* out)
{
    constexpr size_t kSize = 512;
    if (!out) {
        OsLogSerious("a_szSimulation is null...");
        return DB_STS_FAIL;
    }
    if (!HasPrinter(this) && !HasPrintOnImage(this)) {
        OsLogSerious("Printer is not supported");
        return DB_STS_FAIL;
    }
    const auto text = [&](int id) {
        CDbDatum* const datum = Find(static_cast<EDBID>(id));
        const char* const current = datum ? datum->GetCurrentString() : nullptr;
        return std::string(current ? current : "");
    };
    const auto value = [&](EDBID id) { return GetCurrentLong(FindDirect(DB_BIN_MACHINE, id)); };

    std::string simulated;
    out[0] = '\0';
    if (letter >= '1' && letter <= '6') {
        simulated = text(DB_ID_PRINTERWRITESEQUENCEMESSAGE1 + letter - '1');
    } else if (letter >= 'A' && letter <= 'D') {
        simulated = text(DB_ID_IMAGEADDRESS_A + letter - 'A');
    } else {
        switch (letter) {
        case ' ': simulated = " "; break;
        case '#':
        case kEmptySlot: break;
        case 'E':
        case 'F': {
            const EDBID id = letter == 'E' ? DB_ID_INDEXINGDOCUMENT : DB_ID_INDEXINGSHEET;
            if (!IsIdSupported(id)) {
                OsLogError(letter == 'E' ? "Indexing Document not defined..." : "Indexing Sheet not defined...");
                return DB_STS_FAIL;
            }
            simulated = PrintCounter(value(id));
            break;
        }
        case 'S':
        case 'T':
        case 'Y': {
            const int delimiter = value(DB_ID_PRINTERDATEDELIMITER);
            if (letter == 'Y' && !PrintDelimiter(delimiter)) {
                OsLogError("Invalid printer delimiter %d", delimiter);
                return DB_STS_BADVALUE;
            }
            const PrintFormats formats{
                .what = "printer",
                .delimiter = PrintDelimiter(delimiter),
                .dateformat = value(DB_ID_PRINTERDATEFORMAT),
                .index = value(DB_ID_PRINTERINDEX),
                .indexdigits = value(DB_ID_PRINTERINDEXDIGITS),
                .indexformat = value(DB_ID_PRINTERINDEXFORMAT),
                .timeformat = IsIdSupported(DB_ID_PRINTERTIMEFORMAT) ? value(DB_ID_PRINTERTIMEFORMAT) : 0,
                .messages = nullptr,
                .leadingonly = true,
            };
            if (!formats.Write(letter, simulated))
                return DB_STS_BADVALUE;
            break;
        }
        default: OsLogError("Invalid template defined %c", letter); return DB_STS_BADVALUE;
        }
    }
    COsString::SStrCpy(out, kSize, simulated.c_str());
    return DB_STS_SUCCESS;
}

// The print sequence follows the indexing format

bool CDatabase::IsPrintStringEmpty(const char* group, int slots)
{
    return std::all_of(group, group + slots, [](char c) { return c == kEmptySlot; });
}

bool CDatabase::IsPrintStringE(const char* group, int slots)
{
    return slots > 0 && group[0] == 'E' && IsPrintStringEmpty(group + 1, slots - 1);
}

bool CDatabase::IsPrintStringEF(const char* group, int slots)
{
    constexpr char kShape[] = {'E', ' ', 'F'};
    const int given = std::min(slots, 3);
    return slots > 0 && std::equal(group, group + given, kShape) && IsPrintStringEmpty(group + given, slots - given);
}

bool CDatabase::StripIaFields(const char* group, int slots, char* out)
{
    const std::string text(group, slots);
    std::string rest = WithoutLetters(text, "ABCD");
    if (rest.size() == text.size())
        return false;
    rest.resize(slots, kEmptySlot);
    memcpy(out, rest.data(), slots);
    return true;
}

namespace {

bool HasLetter(const std::string& letters, char letter)
{
    return letters.find(letter) != std::string::npos;
}

std::string WithDocumentCounter(CDatabase* database, std::string letters)
{
    const int slots = static_cast<int>(letters.size());
    if (database->IsPrintStringEmpty(letters.c_str(), slots) || database->IsPrintStringEF(letters.c_str(), slots))
        return "E";
    if (HasLetter(letters, 'E'))
        return HasLetter(letters, 'F') ? WithoutLetters(letters, "F") : letters;
    if (HasLetter(letters, 'F')) {
        std::replace(letters.begin(), letters.end(), 'F', 'E');
        return letters;
    }
    const size_t free = letters.find(kEmptySlot);
    if (free == std::string::npos)
        return "E";
    letters[free] = 'E';
    return letters;
}

std::string WithBothCounters(CDatabase* database, const std::string& letters)
{
    constexpr char kBoth[] = "E F";
    const int slots = static_cast<int>(letters.size());
    if (database->IsPrintStringEmpty(letters.c_str(), slots) || database->IsPrintStringE(letters.c_str(), slots))
        return kBoth;
    const bool document = HasLetter(letters, 'E');
    const bool sheet = HasLetter(letters, 'F');
    if (document && sheet)
        return letters;
    // Each counter becomes both, without one the first free slot; what no longer fits is dropped.
    const char letter = document ? 'E' : sheet ? 'F' : kEmptySlot;
    const size_t free = std::count(letters.begin(), letters.end(), kEmptySlot);
    const size_t needed = letter == kEmptySlot ? 3 : 2 * std::count(letters.begin(), letters.end(), letter);
    if (free < needed)
        return kBoth;
    std::string expanded;
    bool done = false;
    for (const char c : letters) {
        const bool here = c == letter && !(letter == kEmptySlot && done);
        expanded += here ? kBoth : std::string(1, c);
        done = done || here;
    }
    return expanded.substr(0, slots);
}

}  // namespace

EDBSTS CDatabase::UpdatePrintString(CDbDatum* sequence, int indexingformat)
{
    IndexingGroup group(this, sequence);
    std::string letters = group.Get();
    const int slots = static_cast<int>(group.size);
    const auto store = [&](const std::string& changed) {
        group.Set(changed);
        SetCurrentStringFromId(DB_ID_PRINTERWRITESEQUENCESTRING, group.sequence.c_str());
    };
    if (IsWithoutCounters(indexingformat)) {
        if (HasLetter(letters, 'E') || HasLetter(letters, 'F')) {
            const bool plain = IsPrintStringE(letters.c_str(), slots) || IsPrintStringEF(letters.c_str(), slots);
            store(plain ? "" : WithoutLetters(letters, "EF"));
        }
    } else if (IsCounting(indexingformat)) {
        const bool stripped = StripIaFields(letters.c_str(), slots, letters.data());
        const std::string changed = indexingformat == DB_ID_INDEXINGFORMAT_ENUM_MULTIPLEPAGE
                                        ? WithBothCounters(this, letters)
                                        : WithDocumentCounter(this, letters);
        if (stripped || changed != letters)
            store(changed);
    }
    return DB_STS_SUCCESS;
}

// Access and switches

void CDatabase::FixAccessPrinterDatum(CDbDatum* datum, EDBID changed, int value)
{
    if (!HasPrinter(this) && !HasPrintOnImage(this)) {
        datum->SetAccess(DB_ACCESS_UNDEFINED);
        return;
    }
    if (changed == DB_ID_INDEXINGFORMAT) {
        CDbDatum* const sequence = FindDirect(DB_BIN_MACHINE, DB_ID_PRINTERWRITESEQUENCESTRING);
        if (IsCounting(value))
            datum->SetAccess(DB_ACCESS_READWRITE);
        else if (!IsWithoutCounters(value))
            OsLogSerious("Unexpected Indexing Format encountered... %d", value);
        else if (sequence && IsPlainIndexing(this, sequence))
            datum->SetAccess(DB_ACCESS_DISABLED);
        return;
    }

    EDBACCESS access = DB_ACCESS_READWRITE;
    if (!IsDigitalPrintingEnabled()) {
        CDbDatum* const test = Find(DB_ID_PRINTERTEST);
        if (!IsPhysicalPrintingEnabled() ||
            GetCurrentLong(FindDirect(DB_BIN_MACHINE, DB_ID_PAPERSOURCE)) == DB_ID_PAPERSOURCE_ENUM_PLATEN)
            access = DB_ACCESS_DISABLED;
        else if (test && test->GetCurrentLong() == kDbTrue)
            access = DB_ACCESS_DISABLEDRW;
    }
    datum->SetAccess(access);
}

EDBSTS CDatabase::TurnPrintingOnOff(EDBID which, CDbDatum* datum, int indexingformat)
{
    const bool printer = HasPrinter(this);
    const bool onimage = HasPrintOnImage(this);
    const auto ison = [&](EDBID id) { return (id == DB_ID_PRINTERENABLED ? printer : onimage) && IsOnSwitch(this, id); };
    const bool anyon = ison(DB_ID_PRINTERENABLED) || ison(DB_ID_PRINTONIMAGEFRONT) || ison(DB_ID_PRINTONIMAGEREAR);
    if (datum->GetAccess() != DB_ACCESS_READWRITE)
        return DB_STS_SUCCESS;
    if (IsWithoutCounters(indexingformat)) {
        CDbDatum* const sequence = FindDirect(DB_BIN_MACHINE, DB_ID_PRINTERWRITESEQUENCESTRING);
        if (anyon && ison(which) && sequence && IsPlainIndexing(this, sequence))
            datum->SetCurrentLong(kDbFalse);
    } else if (IsCounting(indexingformat)) {
        // The rear is the user's own wish.
        if (!anyon && ((which == DB_ID_PRINTERENABLED && printer) || (which == DB_ID_PRINTONIMAGEFRONT && onimage)))
            datum->SetCurrentLong(kDbTrue);
    }
    return DB_STS_SUCCESS;
}

bool CDatabase::IsPhysicalPrintingEnabled()
{
    return HasPrinter(this) && IsOnSwitch(this, DB_ID_PRINTERENABLED);
}

bool CDatabase::IsDigitalPrintingEnabled()
{
    return HasPrintOnImage(this) && (IsOnSwitch(this, DB_ID_PRINTONIMAGEFRONT) || IsOnSwitch(this, DB_ID_PRINTONIMAGEREAR));
}

bool CDatabase::IsDigitalStampingEnabled()
{
    const auto ison = [&](EDBID id) { return IsIdSupported(id) && GetCurrentLongFromId(id) == kDbTrue; };
    return ison(DB_ID_STAMPTEXT) || ison(DB_ID_STAMPGRAPHIC);
}

bool CDatabase::KeepStampingPreviewImageRear()
{
    const auto camera = [](EDBBIN bin) { return DbSupportedValue(0, DB_ID_CAMERAENABLE, bin) == kDbTrue; };
    return IsIdSupported(DB_ID_STAMPSIDE) && GetCurrentLongFromId(DB_ID_STAMPSIDE) == DB_ID_STAMPSIDE_ENUM_REAR &&
           m_state->scansource != DB_SCANSOURCE_FLATBED && IsDigitalStampingEnabled() &&
           (camera(DB_BIN_COLOR_REAR) || camera(DB_BIN_BITONAL_REAR));
}

int CDatabase::GetStampCounter()
{
    return GetCurrentLongFromId(IsIdSupported(DB_ID_STAMPCOUNT) ? DB_ID_STAMPCOUNT : DB_ID_PRINTERINDEX);
}

// Why the last text was refused. Kept for callers that ask; none of our programs does.

void CDatabase::SetLastPrinterError(const char* key)
{
    m_state->printererror[0] = '\0';
    if (key && key[0])
        COsString::SStrCpy(m_state->printererror, sizeof m_state->printererror, LabelGet(key, "???", -1));
}

void CDatabase::SetLastImageAddressError(const char* key)
{
    m_state->imageaddresserror[0] = '\0';
    if (key && key[0])
        COsString::SStrCpy(m_state->imageaddresserror, sizeof m_state->imageaddresserror, LabelGet(key, "???", -1));
}

const char* CDatabase::GetLastPrinterError()
{
    return m_state->printererror;
}
const char* CDatabase::GetLastImageAddressError()
{
    return m_state->imageaddresserror;
}
