#define OS_UNIT "db_cdbprofilelist"

#include "db/profiles/db_profiles.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <iterator>

#include "db/core/db_cdbenum.h"
#include "db/core/db_text.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr size_t kProfileSmallest = 15;  // no document is as short as that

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

EOSSTS DbProfileText::Read(const char* path)
{
    char* read = nullptr;
    const EOSSTS status = COsFile::ReadFile(path, &read, true, 0, &size);
    text = OsPtr<char>(read);
    if (status != OS_STS_SUCCESS) {
        OsLogError("Failed to open profile...<%s>", path);
        return OS_STS_FAIL;
    }
    if (size <= kProfileSmallest) {
        OsLogSerious("OsMemGetSettings failed...%d", static_cast<int>(size));
        return OS_STS_FAIL;
    }
    return OS_STS_SUCCESS;
}

bool DbProfileText::IsDocument() const
{
    return memchr(text.get(), '<', std::min<size_t>(size, 4)) != nullptr;
}

EOSSTS DbProfileText::Parse(COsXml& xml) const
{
    const std::string_view document = DbWithoutMark({text.get(), size});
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

std::string DbXmlName(COsXml& xml)
{
    char name[256] = "";
    xml.NodeGetName(name, sizeof name);
    return name;
}

int DbProfileWindows()
{
    CDbDatum* const window = CDbDatum::ms_pdatumcommon->slot[0][DB_ID_WINDOW][DB_BIN_MACHINE];
    return window ? std::min(static_cast<CDbEnum*>(window)->GetDefaultItemCount(), kDbWindows) : 0;
}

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
    if (COsFile::GetTempName(folder.c_str(), temporary, "saving", sizeof temporary) != OS_STS_SUCCESS)
        return OS_STS_FAIL;
    const bool saved = write(temporary) == OS_STS_SUCCESS && COsFile::Move(temporary, filename) == OS_STS_SUCCESS;
    if (!saved && COsFile::Exists(temporary))
        COsFile::Delete(temporary, OS_FILETYPE_FILE);
    return saved ? OS_STS_SUCCESS : OS_STS_FAIL;
}

EOSSTS DbSaveDocument(const char* filename, COsXmlTask& task)
{
    return DbReplaceFile(filename, [&](const char* temporary) {
        return COsFile::WriteFile(temporary, task.GetTaskBuffer(), false, true, -1, task.Size());
    });
}

EOSSTS DbCopyFile(const char* source, const char* filename)
{
    return DbReplaceFile(filename, [=](const char* temporary) { return COsFile::Copy(source, temporary); });
}

void DbStore(CDbDatum* datum, int value)
{
    datum->CopyCurrentLong(value);
    datum->SetProfileLong(value);
}

void DbStore(CDbDatum* datum, const char* text)
{
    datum->CopyCurrentString(text);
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
    return database->IsIdSupported(owner) && database->GetCurrentLongFromId(owner) == value;
}
