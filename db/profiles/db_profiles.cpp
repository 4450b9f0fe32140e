// Turns the bytes of a profile file into UTF-8 text that the XML reader can load, tells which
// setting value an element belongs to, and replaces files only by complete ones. DbProfileText
// must be filled by Read or Take before its checks and parses are of use; Parse and ParseHeader
// leave the caller's XML object on the root or the header, from where the caller walks on. Saving
// and copying both write a temporary file and move it into place. The rest stores values in
// settings and as the profile's.
#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_profiles.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "db/core/db_text.h"
#include "db/core/settings/db_cdbenum.h"
#include "os/core/text/os_utf8.h"
#include "os/files/os_sharedpath.h"
#include "os/files/os_sharedtext.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr size_t kProfileSmallest = 15;  // no document is as short as that
constexpr std::string_view kTemporaryName = "saving";

}  // namespace

std::string DbProfileTime()
{
    OsTimeRecord now{};
    char text[32] = "";
    COsTime::GetSystemTime(&now);
    COsTime::GetStringTime(&now, text, sizeof text);
    return text;
}

std::string DbProfilePath(EOSPATH kind, const char* name)
{
    char path[512] = "";
    COsCfg::GetPath(path, sizeof path, kind);
    if (name)
        COsFile::PathAppend(path, sizeof path, name);
    return path;
}

const char* DbFileName(const char* path)
{
    // Without a separator find_last_of gives npos, and npos + 1 wraps to 0, so the whole path is
    // the name.
    return path + (std::string_view(path).find_last_of("/\\") + 1);
}

bool DbFiles::Next()
{
    do {
        const EOSSTS found = m_started ? COsFile::FindNext(&m_info) : COsFile::FindFirst(m_pattern.c_str(), &m_info);
        m_started = true;
        if (found != OS_STS_SUCCESS)
            return false;
    } while (strcmp(m_info.szName, ".") == 0 || strcmp(m_info.szName, "..") == 0);
    return true;
}

static bool IsBadControl(char c)
{
    // The zero byte passes, because a document ends with one.
    return c && OsIsBareControl(static_cast<unsigned char>(c));
}

std::string DbSoundText(std::string_view text, bool keepcontrols)
{
    std::string sound;
    sound.reserve(text.size());
    while (!text.empty()) {
        // Each piece is judged alone, so one Latin-1 value doesn't cause the UTF-8 around it to be
        // converted. The search starts at 1 because a piece may begin with the character that
        // ended the last one; from 0 the piece would be empty and the loop endless.
        const std::string_view one = text.substr(0, text.find_first_of("<\n", 1));
        const bool latin = !OsIsUtf8(one);
        for (const char c : one) {
            const auto byte = static_cast<unsigned char>(c);
            // A Latin-1 byte becomes two of UTF-8: 0xE9 gives 0xC0 | 3 = 0xC3 and 0x80 | 0x29 =
            // 0xA9.
            if (latin && byte >= 0x80)
                sound += {static_cast<char>(0xC0 | byte >> 6), static_cast<char>(0x80 | (byte & 0x3F))};
            else
                sound += !keepcontrols && IsBadControl(c) ? '?' : c;
        }
        text.remove_prefix(one.size());
    }
    return sound;
}

EOSSTS DbProfileText::Read(const char* path, size_t size)
{
    char* read = nullptr;
    size_t whole = 0;
    const EOSSTS status = OsReadSharedText(path, &read, /*quiet=*/true, 0, &whole);
    const OsPtr<char> owner(read);
    if (status != OS_STS_SUCCESS || size > whole) {
        OsLogError("Failed to open profile...<%s>", path);
        return OS_STS_FAIL;
    }
    return Take({read, size ? size : whole});
}

EOSSTS DbProfileText::Take(std::string_view bytes)
{
    text = DbSoundText(bytes);
    // A control character is replaced byte for byte, so both texts have the same length and the
    // same offsets, on which Rules relies.
    withcontrols = std::ranges::any_of(bytes, IsBadControl) ? DbSoundText(bytes, /*keepcontrols=*/true) : "";
    if (bytes.size() > kProfileSmallest)
        return OS_STS_SUCCESS;
    OsLogSerious("OsMemGetSettings failed...%d", static_cast<int>(bytes.size()));
    return OS_STS_FAIL;
}

bool DbProfileText::IsDocument() const
{
    // Four bytes leave room for a UTF-8 mark of three before the first tag.
    return std::string_view(text).substr(0, 4).find('<') != std::string_view::npos;
}

bool DbProfileText::IsFormer() const
{
    for (std::string_view rest = DbWithoutMark(text); !rest.empty();) {
        const std::string_view line = rest.substr(0, rest.find_first_of("\r\n"));
        // A section heading such as [a] is enough; empty brackets don't count.
        if (line.size() > 2 && line.starts_with('[') && line.ends_with(']'))
            return true;
        rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    }
    return false;
}

EOSSTS DbProfileText::Parse(COsXml& xml) const
{
    const std::string_view document = DbWithoutMark(text);
    if (xml.DocumentLoad(document.data(), static_cast<int>(document.size())) != OS_STS_SUCCESS) {
        OsLogSerious("Load failed...");
        return OS_STS_FAIL;
    }
    if (DbXmlName(xml) != "profile") {
        OsLogSerious("profile tag not found...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

EOSSTS DbProfileText::ParseHeader(COsXml& xml) const
{
    if (const EOSSTS status = Parse(xml))
        return status;
    if (xml.NodeChild() != OS_STS_SUCCESS) {
        OsLogSerious("empty profile...");
        return OS_STS_FAIL;
    }
    if (DbXmlName(xml) != "header") {
        OsLogSerious("header tag not found...");
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

bool DbProfileText::IsProfile() const
{
    if (!IsDocument())
        return IsFormer();
    COsXml xml;
    if (ParseHeader(xml) != OS_STS_SUCCESS)
        return false;
    // The search goes on from the header, so a database element counts only behind it. Other
    // elements may stand between.
    while (xml.NodeSibling() == OS_STS_SUCCESS)
        if (DbXmlName(xml) == "database")
            return true;
    OsLogSerious("database tag not found...");
    return false;
}

std::string DbProfileText::Rules(COsXml& xml) const
{
    int offset = 0;
    int size = 0;
    if (xml.NodeGetContentLocation(&offset, &size) != OS_STS_SUCCESS)
        return "";
    // The offset was found in text, but the cut is made in withcontrols when there is one, so that
    // the control characters of a rule aren't lost.
    return std::string(DbWithoutMark(withcontrols.empty() ? text : withcontrols).substr(offset, size));
}

std::string DbXmlName(COsXml& xml)
{
    char name[256] = "";
    xml.NodeGetName(name, sizeof name);
    return name;
}

int DbProfileWindows()
{
    CDbDatum* const window = CDbDatum::ms_pdatumcommon->slot[0][DB_ID_WINDOW][DB_BIN_MACHINE];
    // The cap keeps window loops inside slot. Without a window setting the 0 makes DbVisitSettings
    // visit nothing.
    return window ? std::min(static_cast<CDbEnum*>(window)->GetDefaultItemCount(), kDbWindows) : 0;
}

// A name that begins with m is the machine's, in window 0. Otherwise the decimal number after the
// prefix is the window: rc01 is window 1 of the rear color image, and a bare fb is window 0. The
// number isn't limited here, so it has to be checked before it is used as an index. On false,
// place is unchanged.
bool DbProfilePlace::Parse(const std::string& element, DbProfilePlace& place)
{
    if (element.starts_with('m')) {
        place = {0, DB_BIN_MACHINE};
        return true;
    }
    constexpr struct {
        const char* prefix;
        EDBBIN bin;
    } kImages[] = {
        {"fb", DB_BIN_BITONAL_FRONT}, {"rb", DB_BIN_BITONAL_REAR}, {"fc", DB_BIN_COLOR_FRONT}, {"rc", DB_BIN_COLOR_REAR}};
    for (const auto& image : kImages) {
        if (element.starts_with(image.prefix)) {
            place = {static_cast<int>(strtol(element.c_str() + 2, nullptr, 10)), image.bin};
            return true;
        }
    }
    return false;
}

CDbDatum* DbProfilePlace::Find(EDBID id) const
{
    if (window < 0 || window >= kDbWindows)
        return nullptr;
    CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[window][id][bin];
    return datum && DbIsProfileAccess(datum->GetAccess()) ? datum : nullptr;
}

EOSSTS DbReplaceFile(const char* filename, const std::function<EOSSTS(const char* temporary)>& write)
{
    char temporary[512] = "";
    const std::string folder(filename, DbFileName(filename));
    if (COsFile::GetTempName(folder.c_str(), temporary, kTemporaryName.data(), sizeof temporary) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    const EOSSTS written = write(temporary);
    if (written == OS_STS_SUCCESS && COsFile::Move(temporary, filename) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    // When write succeeded but its file is gone, the folder has been exchanged, and the code for
    // that makes ReplaceInProfiles try again. Other failures are final, and a temporary file that
    // is left gets deleted.
    if (!COsFile::Exists(temporary))
        return written == OS_STS_SUCCESS ? OS_STS_FILE_NOTFOUND : OS_STS_FAIL;
    COsFile::Delete(temporary, OS_FILETYPE_FILE);
    return OS_STS_FAIL;
}

bool DbIsTemporary(std::string_view name)
{
    constexpr size_t kRandom = 6;
    // Six letters and six more characters, all alphanumeric: savingA1b2C3 fits, saving.profile
    // with its 14 characters doesn't.
    return name.size() == kTemporaryName.size() + kRandom && name.starts_with(kTemporaryName) &&
           std::ranges::all_of(name, [](unsigned char c) { return isalnum(c) != 0; });
}

// An import may exchange the folder at any moment; the new one takes the file as well.
static EOSSTS ReplaceInProfiles(const char* filename, const std::function<EOSSTS(const char* temporary)>& write)
{
    constexpr int kAttempts = 5;
    // This first value lets the loop begin; success or any other failure ends it. As write may run
    // up to five times, it must be able to make the whole file anew.
    EOSSTS status = OS_STS_FILE_NOTFOUND;
    for (int attempt = 0; attempt < kAttempts && status == OS_STS_FILE_NOTFOUND; ++attempt)
        status = DbReplaceFile(filename, write);
    return status;
}

EOSSTS DbSaveDocument(const char* filename, std::string_view document)
{
    return ReplaceInProfiles(filename, [=](const char* temporary) {
        // Flushed, so that the content is written out before the file takes the target's name.
        return COsFile::WriteFile(temporary, document.data(), /*quiet=*/false, /*flush=*/true, -1, document.size());
    });
}

EOSSTS DbCopyFile(const char* source, const char* filename)
{
    return ReplaceInProfiles(filename, [=](const char* temporary) { return COsFile::Copy(source, temporary); });
}

bool DbIsSameFile(const char* one, const char* other)
{
    constexpr size_t kLargestPicture = 64 << 20;
    struct stat first;
    struct stat second;
    std::string bytes;
    std::string others;
    // Files of different size aren't read at all. A missing file or a failed read counts as
    // different; the limit for each read is 64 << 20 = 67,108,864 bytes.
    return OsPathStat(one, &first) == 0 && OsPathStat(other, &second) == 0 && first.st_size == second.st_size &&
           OsReadLimited(one, kLargestPicture, bytes) == OS_STS_SUCCESS &&
           OsReadLimited(other, kLargestPicture, others) == OS_STS_SUCCESS && bytes == others;
}

void DbStore(CDbDatum* datum, int value)
{
    datum->CopyCurrentLong(value);
    datum->SetProfileLong(value);
}

void DbStore(CDbDatum* datum, const char* text)
{
    datum->CopyCurrentString(text);
    // This call gets no text, so the current string has to be set before it.
    datum->UpdateProfilesString();
}

void DbTakeAsProfile(CDatabase* database)
{
    for (CDbDatum* datum = database->NotifyGetFirst(DB_NOTIFY_PROFILES); datum;
         datum = database->NotifyGetNext(DB_NOTIFY_PROFILES, datum)) {
        if (datum->GetDataType() == DB_DATATYPE_STRING)
            datum->UpdateProfilesString();
        else
            datum->SetProfileLong(datum->GetCurrentLongNoCallback());
    }
    // The reset has to wait for the end of the walk, which goes through these same notifications.
    database->NotifyResetProfiles();
}

const DbSharedValue* DbFindShared(EDBID id)
{
    const DbSharedValue* const found = std::find_if(std::begin(kDbSharedValues), std::end(kDbSharedValues),
                                                    [=](const DbSharedValue& value) { return value.id == id; });
    return found == std::end(kDbSharedValues) ? nullptr : found;
}

bool DbIsOwnerSet(CDatabase* database, EDBID owner, int value)
{
    // False for either value when the scanner lacks the owner, so a false for kDbTrue doesn't mean
    // that the values are the machine's.
    return database->IsIdSupported(owner) && database->GetCurrentLongFromId(owner) == value;
}
