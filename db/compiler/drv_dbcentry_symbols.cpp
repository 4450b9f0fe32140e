// Reads the generated headers as text and keeps the names they define with their numbers, for the
// callbacks that translate a source. LoadLookupTable starts with the built-in names, then reads
// the languages into a table of their own and finally the database header, whose entries may refer
// to a language by name. LookupAddToTable enters the symbols and remembers the latest value, from
// which the end of the bins is numbered, so the order of the header's lines matters. Find,
// LookupString and Resolve read the finished table and differ in how they answer for an unknown
// name.
#define OS_UNIT "drv_dbcentry"
// The symbols of the generated headers: the sources name capabilities, bins and values by them.

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "db/compiler/drv_dbcentry.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

// Serves twice: it selects the lines of the locale header, and it recognises a value in the
// database header that is a language's name instead of a number.
constexpr char kDezLanguagePrefix[] = "OS_LANGUAGE_";

// The lines of a header, read whole.
class DezHeader {
public:
    // A constructor has no status to return, so a failure shows as an empty m_text, which ForEach
    // turns into OS_STS_FAIL.
    explicit DezHeader(const std::string& path)
    {
        COsFile file;
        size_t size = 0;
        if (file.Open(path.c_str(), OS_FILEOPEN_EXISTING, OS_FILEACCESS_READ, OS_FILESHARE_READ) != OS_STS_SUCCESS) {
            std::printf("File not found...<%s>\r\n", path.c_str());
            return;
        }
        if (file.Size(&size) == OS_STS_SUCCESS) {
            m_text.resize(size);
            if (file.Read(m_text.data(), size, &size) != OS_STS_SUCCESS)
                size = 0;
        }
        // Cuts the text to the size that Read left, or to nothing after a failed read, so that no
        // unread bytes are parsed as lines.
        m_text.resize(size);
        if (m_text.empty())
            std::printf("ReadFile failed...\r\n");
    }

    // Calls back with the name that begins each line and the text after its "=", which is null without one.
    template <class Callback>
    EOSSTS ForEach(Callback callback) const
    {
        // A missing, unreadable or empty file is an error here, not a header without symbols.
        if (m_text.empty())
            return OS_STS_FAIL;
        for (size_t begin = 0; begin < m_text.size();) {
            // The last line may lack a line end; the minimum then stops at the end of the text. A
            // carriage return with a line feed yields an extra empty line, whose empty name
            // matches no prefix.
            const size_t end = std::min(m_text.find_first_of("\r\n", begin), m_text.size());
            std::string line = m_text.substr(begin, end - begin);
            begin = end + 1;
            // For a line of blanks nothing is found, and the minimum makes the erase take the
            // whole line.
            line.erase(0, std::min(line.find_first_not_of(" \t"), line.size()));
            // The name ends at the first blank, so a definition needs one before its "=": "DB_ID_X
            // = 5," gives the name DB_ID_X and the value " 5,".
            const std::string name = line.substr(0, line.find_first_of(" \t"));
            const size_t equals = line.find('=');
            // The value points into the local line and is valid only during the callback. A
            // nonzero status ends the walk and goes back to the caller.
            if (const EOSSTS status = callback(name, equals == line.npos ? nullptr : line.c_str() + equals + 1))
                return status;
        }
        return OS_STS_SUCCESS;
    }

private:
    std::string m_text;
};

}  // namespace

EOSSTS CDez::LoadLookupTable()
{
    // Empties both tables first, so that symbols of an earlier load do not remain beside the new
    // ones.
    m_symbols.clear();
    m_languages.clear();
    for (const char* const name :
         {"ACCESS", "DATATYPE", "FAMILY", "INTERFACE", "DEVICEDATA", "SET", "CURRENTVALUE", "DEFAULTVALUE", "CURRENTRANGE",
          "DEFAULTRANGE", "CURRENTENUM", "DEFAULTENUM", "CURRENTSTRING", "DEFAULTSTRING", "MAXSTRINGSIZE"})
        LookupAddToTable(m_symbols, name, DB_TAGTYPE_BUILTIN, 0);
    LookupAddToTable(m_symbols, "TRUE", DB_TAGTYPE_BOOL, 1);
    LookupAddToTable(m_symbols, "FALSE", DB_TAGTYPE_BOOL, 0);
    // Without a database or a lookup to compile, the built-in names suffice and the headers are
    // not read at all.
    if (!m_database && !m_lookup)
        return OS_STS_SUCCESS;

    // The built tree is tried first, then the include folder. If neither has the header, the load
    // below fails on the second path.
    std::string locale = m_task.include + "/../../os/built/os_coslocale.h";
    if (!COsFile::Exists(locale.c_str()))
        locale = m_task.include + "/os_coslocale.h";
    // The languages must be in place before db_def.h is read, because LookupLoadCDatabase looks
    // them up as it goes.
    if (const EOSSTS status = LoadLookupEnum(locale, kDezLanguagePrefix, m_languages))
        return status;
    return LookupLoadCDatabase(m_task.include + "/db_def.h");
}

// Besides entering the symbol it leaves the value in m_lastvalue, which LookupLoadCDatabase needs
// for a line without a number.
void CDez::LookupAddToTable(SymbolTable& table, std::string_view name, EDBTAGTYPE type, int32_t value)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDez::LookupAddToTable(%.*s,%d)", static_cast<int>(name.size()), name.data(), type);
    table.emplace(name, Symbol{value, type});
    m_lastvalue = value;
}

// Takes the lines that have both the prefix and a value. The number is read as decimal and ends at
// the first other character, so " 9," gives 9.
EOSSTS CDez::LoadLookupEnum(const std::string& file, const char* prefix, SymbolTable& table)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDez::LoadLookupEnum(%s,%s)", file.c_str(), prefix);
    return DezHeader(file).ForEach([&](const std::string& name, const char* value) {
        if (value && name.starts_with(prefix))
            LookupAddToTable(table, name, DB_TAGTYPE_ENUM, static_cast<int32_t>(std::strtol(value, nullptr, 10)));
        return OS_STS_SUCCESS;
    });
}

EOSSTS CDez::LookupLoadCDatabase(const std::string& file)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDez::LookupLoadCDatabase(%s)", file.c_str());
    // No prefix here begins another one, so the order of the rows does not decide a match. Radix 0
    // lets the number's own prefix choose, "0x10" being 16 and "10" being 10, while radix 16 reads
    // both as 16.
    static constexpr struct {
        const char* prefix;
        EDBTAGTYPE type;
        int radix;
    } kKinds[] = {
        {"DB_ID_", DB_TAGTYPE_ID, 10},
        {"DB_BIN_", DB_TAGTYPE_BIN, 10},
        {"DB_ACCESS_", DB_TAGTYPE_ACCESS, 10},
        {"DB_CONTAINERTYPE_", DB_TAGTYPE_CONTAINERTYPE, 10},
        {"DB_DATATYPE_", DB_TAGTYPE_DATATYPE, 10},
        {"DB_GROUP_", DB_TAGTYPE_GROUP, 0},
        {"DB_DEVICEDATA_", DB_TAGTYPE_DEVICEDATA, 16},
    };
    return DezHeader(file).ForEach([&](const std::string& name, const char* value) {
        for (const auto& kind : kKinds) {
            if (!name.starts_with(kind.prefix))
                continue;
            if (!value) {
                // The end of the bins has no number of its own: it follows the last one.
                if (name.find("DB_BIN_LAST") != name.npos)
                    LookupAddToTable(m_symbols, name, DB_TAGTYPE_BIN, m_lastvalue + 1);
                // Other names without a value are dropped, and m_lastvalue stays as it was.
                break;
            }
            // A value of a capability shares the DB_ID_ prefix and is told apart by "_ENUM_"
            // inside its name. The checks below still use kind.type, so both sorts may refer to a
            // language.
            const bool entry = kind.type == DB_TAGTYPE_ID && name.find("_ENUM_") != name.npos;
            const EDBTAGTYPE type = entry ? DB_TAGTYPE_ENUM : kind.type;
            const std::string_view text(value + std::strspn(value, " \t"));
            if (kind.type == DB_TAGTYPE_ID && text.starts_with(kDezLanguagePrefix)) {
                const Symbol* const language = LookupInTable(m_languages, text);
                // An unknown language ends the load with a failure, unlike an unknown symbol in a
                // source, which is only reported.
                if (!language) {
                    OsLogDebugAt(OS_LOG_ENTRY, "LookupLoadCDatabase: could not find OS_LANGUAGE_*");
                    std::printf("ReadFile failed...\r\n");
                    return OS_STS_FAIL;
                }
                LookupAddToTable(m_symbols, name, type, language->value);
                break;
            }
            // Read in 64 bits and then narrowed, so 0xffffffff keeps its bits and becomes -1; a
            // strtol with a 32-bit long would stop at its maximum instead.
            LookupAddToTable(m_symbols, name, type, static_cast<int32_t>(std::strtoll(value, nullptr, kind.radix)));
            break;
        }
        return OS_STS_SUCCESS;
    });
}

// Cuts the text at the first comma or blank, since it is the rest of a header line and may have
// more behind the name. The pointer leads into the table and lasts as long as the entry does.
const CDez::Symbol* CDez::LookupInTable(const SymbolTable& table, std::string_view text) const
{
    const auto found = table.find(std::string(text.substr(0, text.find_first_of(", \t\r\n"))));
    return found != table.end() ? &found->second : nullptr;
}

// Wants the exact name, without the trimming of LookupInTable. Null means unknown and leaves the
// reaction to the caller.
const CDez::Symbol* CDez::Find(std::string_view name) const
{
    const auto found = m_symbols.find(std::string(name));
    return found != m_symbols.end() ? &found->second : nullptr;
}

// Logs an unknown name and returns -1, where Resolve prints it and returns 0.
int32_t CDez::LookupString(const char* name) const
{
    if (const Symbol* const symbol = Find(name))
        return symbol->value;
    OsLogSerious("<%s> not found...", name);
    return -1;
}

// The value of a symbol that a source names. One that the headers lack counts as 0; the build watches for the line.
int32_t CDez::Resolve(const char* name, const char* complaint, const char* logged) const
{
    if (const Symbol* const symbol = Find(name))
        return symbol->value;
    std::printf("\r\nUnrecognized %s: %s", complaint, name);
    // The console line appears in either case; a null here keeps the complaint out of the log.
    if (logged)
        OsLogSerious("Unrecognized %s: %s", logged, name);
    return 0;
}
