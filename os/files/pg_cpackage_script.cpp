#define OS_UNIT "pg_cpackage"
// Scripts, from which packages are packed.

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <string>
#include <string_view>
#include <vector>

#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/pg_cpackage.h"
#include "os/files/pg_cpackagetable.h"

namespace {

constexpr char kScriptExtension[] = ".script";
constexpr char kScriptBlanks[] = " \t";
constexpr char kScriptTestDescription[] = "Test file: INTERNAL USE ONLY";
constexpr char kScriptTestVersion[] = "Pre-release";

struct ScriptType {
    std::string_view name;
    EPGTYPE type;
    bool ofpackage;         // a whole package may be of the type
    const char* extension;  // of such a package
};
constexpr ScriptType kScriptTypes[] = {
    {"COLORTABLE", PG_TYPE_COLORTABLE, true, ".qvpgct"},
    {"FIRMWARE", PG_TYPE_FIRMWARE, true, ".qvpgfw"},
    {"GAMMATABLE", PG_TYPE_GAMMATABLE, false, ""},
    {"INFO", PG_TYPE_INFO, false, ""},
    {"LANGUAGE", PG_TYPE_LANGUAGE, true, ".qvpglg"},
    {"MISCELLANEOUS", PG_TYPE_MISCELLANEOUS, true, ""},
    {"REBOOT", PG_TYPE_REBOOT, false, ""},
    {"GAMMA", PG_TYPE_GAMMA, false, ""},
    {"COLOR_YCC", PG_TYPE_COLOR_YCC, false, ""},
    {"COLOR_CC", PG_TYPE_COLOR_CC, false, ""},
    {"ECDO", PG_TYPE_ECDO, true, ".qvpgcd"},
    {"MCDO", PG_TYPE_MCDO, true, ".qvpgcd"},
};

struct ScriptDestination {
    std::string_view name;
    EPGDESTINATION destination;
};
constexpr ScriptDestination kScriptDestinations[] = {
    {"SCANNER", PG_DESTINATION_SCANNER},
    {"ZIRIV", PG_DESTINATION_ZIRIV},
    {"NONE", PG_DESTINATION_NONE},
};

// In a path of the form ...\version\model\kind\..., the kind of package.
struct ScriptKind {
    const char* name;
    EPGTYPE type;
};
constexpr ScriptKind kScriptKinds[] = {
    {"CT", PG_TYPE_COLORTABLE}, {"FW", PG_TYPE_FIRMWARE}, {"LG", PG_TYPE_LANGUAGE}, {"CD", PG_TYPE_ECDO}};

std::string_view ScriptTrim(std::string_view text)
{
    const size_t begin = std::min(text.find_first_not_of(kScriptBlanks), text.size());
    return text.substr(begin, text.find_last_not_of(kScriptBlanks) + 1 - begin);
}

std::string_view ScriptUnquote(std::string_view text)
{
    if (text.starts_with('"'))
        text.remove_prefix(1);
    if (text.ends_with('"'))
        text.remove_suffix(1);
    return text;
}

size_t ScriptExtension(const std::string& path)
{
    const size_t dot = path.rfind('.');
    const size_t slash = path.rfind('/');
    return dot == std::string::npos || (slash != std::string::npos && dot < slash) ? path.size() : dot;
}

template <size_t Size>
void ScriptCopy(char (&field)[Size], std::string_view text)
{
    COsString::SStrCpy(field, Size, std::string(text).c_str());
}

void ScriptTakePath(const char* path, PgPackageRecord& package)
{
    std::vector<std::string> parts(1);
    for (; *path; ++path) {
        if (*path == '\\')
            parts.emplace_back();
        else
            parts.back() += *path;
    }
    if (parts.size() > 1)
        ScriptCopy(package.version, parts[1]);
    if (parts.size() > 2)
        package.model = static_cast<uint32_t>(strtoul(parts[2].c_str(), nullptr, 10));
    for (const ScriptKind& kind : kScriptKinds)
        if (parts.size() > 3 && strcasecmp(parts[3].c_str(), kind.name) == 0)
            package.type = kind.type;
}

enum class ScriptFault { kNone, kField, kValue, kUnknownField, kUnknownValue };

// Sets a value of the package, or of the file whose section it is.
ScriptFault ScriptSet(PgPackageRecord& package, PgFileRecord* file, std::string_view key, std::string_view value)
{
    if (key == "MODEL") {
        if (file)
            return ScriptFault::kField;
        package.model = static_cast<uint32_t>(strtoul(std::string(value).c_str(), nullptr, 10));
    } else if (key == "NAME") {
        if (!file)
            return ScriptFault::kField;
        ScriptCopy(file->name, value);
    } else if (key == "DESTINATION") {
        if (!file)
            return ScriptFault::kField;
        const auto known = std::find_if(std::begin(kScriptDestinations), std::end(kScriptDestinations),
                                        [&](const ScriptDestination& one) { return one.name == value; });
        if (known == std::end(kScriptDestinations))
            return ScriptFault::kUnknownValue;
        file->destination = known->destination;
    } else if (key == "TYPE") {
        const auto known = std::find_if(std::begin(kScriptTypes), std::end(kScriptTypes),
                                        [&](const ScriptType& one) { return one.name == value; });
        if (known == std::end(kScriptTypes))
            return ScriptFault::kUnknownValue;
        if (!file && !known->ofpackage)
            return ScriptFault::kValue;
        (file ? file->type : package.type) = known->type;
    } else if (key == "VERSION") {
        ScriptCopy(file ? file->version : package.version, value);
    } else if (key == "DESCRIPTION") {
        ScriptCopy(file ? file->description : package.description, value);
    } else {
        return ScriptFault::kUnknownField;
    }
    return ScriptFault::kNone;
}

}  // namespace

EPGSTS CPackage::OpenFile(const char* path)
{
    if (!path || !*path) {
        Fail("OpenFile", "Invalid Parameter");
        Cleanup();
        return PG_STS_FAIL;
    }
    Cleanup();
    const std::string file(path);
    const size_t extension = ScriptExtension(file);
    if (strcasecmp(path + extension, kScriptExtension) == 0)
        return OpenScript(path);

    COsString::SStrCpy(m_path, sizeof(m_path), (file.substr(0, extension) + ".qvpgfw").c_str());
    m_table = &s_apgfileheader;
    PgPackageRecord& package = m_table->package;
    package.type = PG_TYPE_FIRMWARE;
    ScriptCopy(package.description, kScriptTestDescription);
    ScriptCopy(package.version, kScriptTestVersion);
    PgFileRecord& record = m_table->files[0];
    record.destination = PG_DESTINATION_SCANNER;
    record.type = PG_TYPE_FIRMWARE;
    ScriptCopy(record.name, file.substr(file.rfind('/') + 1));
    ScriptCopy(record.description, kScriptTestDescription);
    ScriptCopy(record.version, kScriptTestVersion);
    m_files = 1;
    return FileFirst();
}

EPGSTS CPackage::OpenScript(const char* path)
{
    constexpr char kOperation[] = "OpenScript";
    if (!path || !*path) {
        Fail(kOperation, "Invalid Parameter");
        Cleanup();
        return PG_STS_FAIL;
    }
    Cleanup();
    const std::string script(path);
    m_table = &s_apgfileheader;
    char* text = nullptr;
    if (COsFile::ReadFile(path, &text, false) != OS_STS_SUCCESS) {
        Fail(kOperation, "Unable to open file: %s", path);
        Cleanup();
        return PG_STS_FAIL;
    }
    const OsPtr<char> owner(text);
    ScriptTakePath(script.c_str(), m_table->package);
    if (ParseScriptData(text) != PG_STS_SUCCESS) {
        Cleanup();
        return PG_STS_FAIL;
    }
    std::string package = script.substr(0, ScriptExtension(script));
    for (const ScriptType& type : kScriptTypes)
        if (type.type == m_table->package.type)
            package += type.extension;
    COsString::SStrCpy(m_path, sizeof(m_path), package.c_str());
    return PG_STS_SUCCESS;
}

EPGSTS CPackage::ParseScriptData(char* text)
{
    constexpr char kOperation[] = "ParseScriptData";
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CPackage::ParseScriptData()");
    if (!text)
        return Fail(kOperation, "Invalid Parameter");
    m_table = &s_apgfileheader;
    PgFileRecord* file = nullptr;  // null in the section of the package
    long number = 1;
    std::string shown;
    for (char* next = text; next;) {
        char* const begin = next;
        const long current = number;
        next = strpbrk(begin, "\r\n");
        if (next) {
            number += *next == '\n';
            *next++ = '\0';
        }
        std::string_view line = begin;
        line = ScriptTrim(line.substr(0, line.find(';')));
        if (line.empty())
            continue;
        shown = line;
        if (line == "[PACKAGE]") {
            file = nullptr;
            continue;
        }
        if (line == "[FILE]") {
            if (m_files == kPgMaxFiles)
                return Fail(kOperation, "Too many files on line %ld: %s", current, shown.c_str());
            file = &m_table->files[m_files++];
            m_file = m_files;
            continue;
        }
        if (line.starts_with('['))
            return Fail(kOperation, "Unexpected '[' on line %ld: %s", current, shown.c_str());
        const size_t equals = line.find('=');
        if (equals == std::string_view::npos)
            return Fail(kOperation, "Unexpected line %ld: %s", current, shown.c_str());
        const std::string_view value = ScriptUnquote(ScriptTrim(line.substr(equals + 1)));
        switch (ScriptSet(m_table->package, file, ScriptTrim(line.substr(0, equals)), value)) {
        case ScriptFault::kNone: break;
        case ScriptFault::kField: return Fail(kOperation, "Invalid field on line %ld: %s", current, shown.c_str());
        case ScriptFault::kValue: return Fail(kOperation, "Invalid value on line %ld: %s", current, shown.c_str());
        case ScriptFault::kUnknownField:
            return Fail(kOperation, "Unrecognized field on line %ld: %s", current, shown.c_str());
        case ScriptFault::kUnknownValue:
            return Fail(kOperation, "Unrecognized value on line %ld: %s", current, shown.c_str());
        }
    }
    if (!m_table->package.description[0])
        return Fail(kOperation, "Missing %ld: %s", number, shown.c_str());
    for (int i = 0; i < m_files; ++i) {
        const PgFileRecord& record = m_table->files[i];
        const char* const missing = !record.name[0]          ? "NAME"
                                    : !record.destination    ? "DESTINATION"
                                    : !record.type           ? "TYPE"
                                    : !record.description[0] ? "DESCRIPTION"
                                    : !record.version[0]     ? "VERSION"
                                                             : nullptr;
        if (missing)
            return Fail(kOperation, "Missing %s for file %d", missing, i + 1);
    }
    return FileFirst();
}
