#define OS_UNIT "db_cdatabase"
// Writes every setting of window 0 to a text file in the log folder, to see what a model supports.

#include <algorithm>
#include <cstring>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_dump.h"
#include "db/core/settings/db_cdbenum.h"
#include "db/core/settings/db_cdbrange.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_costime.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"

namespace {

const char* DumpAccess(EDBACCESS access)
{
    constexpr const char* kNames[] = {"unknown",           "disabled",        "hidden",         "readonly", "readwrite",
                                      "readwritedisabled", "readwritehidden", "readonlyhidden", "enabled"};
    return access >= 0 && static_cast<size_t>(access) < std::size(kNames) ? kNames[access] : kNames[0];
}

const char* DumpDeviceData(int devicedata)
{
    switch (devicedata) {
    case 1: return "fwadf";
    case 2: return "fwflatbed";
    case 4: return "fwadfflatbed";
    case 8: return "ziriv";
    case 64: return "fwadfflatbedziriv";
    default: return "unknown";
    }
}

std::string DumpNotifications(CDatabase* database, CDbDatum* datum)
{
    constexpr struct {
        EDBNOTIFY kind;
        const char* name;
    } kKinds[] = {{DB_NOTIFY_VALUE, "DB_NOTIFY_VALUE"},           {DB_NOTIFY_ACCESS, "DB_NOTIFY_ACCESS"},
                  {DB_NOTIFY_CONSTRAINT, "DB_NOTIFY_CONSTRAINT"}, {DB_NOTIFY_PROFILES, "DB_NOTIFY_PROFILES"},
                  {DB_NOTIFY_SIDES, "DB_NOTIFY_SIDES"},           {DB_NOTIFY_IMAGES, "DB_NOTIFY_IMAGES"}};
    std::string names;
    for (const auto& [kind, name] : kKinds)
        if (database->NotifyGet(kind, datum->GetWindow(), datum->GetBin(), datum->GetId()) == datum)
            names += (names.empty() ? "" : ",") + std::string(name);
    return names;
}

class DumpFile {
public:
    bool Open(const char* path)
    {
        return m_file.Open(path, OS_FILEOPEN_ALWAYS, OS_FILEACCESS_WRITE, OS_FILESHARE_EXCLUSIVE) == OS_STS_SUCCESS;
    }

    void Write(const char* format, ...) __attribute__((format(printf, 2, 3)))
    {
        char line[4096];
        va_list arguments;
        va_start(arguments, format);
        const int length = vsnprintf(line, sizeof line, format, arguments);
        va_end(arguments);
        size_t written;
        m_file.Write(line, std::min<size_t>(length, sizeof line - 1), &written);
    }

    void WriteList(CDbEnum* list, int (CDbEnum::*count)(), int (CDbEnum::*item)(int))
    {
        const int items = (list->*count)();
        Write("\t%d\r\n", items);
        for (int i = 0; i < items; ++i)
            Write("\t  %d\r\n", (list->*item)(i));
    }

private:
    COsFile m_file;
};

void DumpSetting(CDatabase* database, DumpFile& file, CDbDatum* datum)
{
    const std::string notes = DumpNotifications(database, datum);
    const int id = datum->GetId();
    const char* const name = database->GetName(datum);
    if (datum->GetAccess() == DB_ACCESS_UNDEFINED) {
        file.Write("%4d %-32s undefined (%s)\r\n", id, name, notes.c_str());
        return;
    }
    const char* const access = DumpAccess(datum->GetAccess());
    const char* const type = datum->GetDataType() == DB_DATATYPE_LONG     ? "long"
                             : datum->GetDataType() == DB_DATATYPE_STRING ? "string"
                                                                          : "unknown";
    const char* const device = DumpDeviceData(datum->GetDeviceData());
    switch (datum->GetContainerType()) {
    case DB_CONTAINERTYPE_ENUM: {
        CDbEnum* const list = static_cast<CDbEnum*>(datum);
        file.Write("%4d %-32s enum(%s,%s,%s): %d %d (%s)\r\n", id, name, access, type, device, datum->GetCurrentLong(),
                   datum->GetOwnDefaultLong(), notes.c_str());
        file.WriteList(list, &CDbEnum::GetCurrentItemCount, &CDbEnum::GetCurrentItem);
        file.WriteList(list, &CDbEnum::GetDefaultItemCount, &CDbEnum::GetDefaultItem);
        break;
    }
    case DB_CONTAINERTYPE_RANGE: {
        CDbRange* const range = static_cast<CDbRange*>(datum);
        file.Write("%4d %-32s range(%s,%s,%s): %d %d %d %d, %d %d %d %d (%s)\r\n", id, name, access, type, device,
                   datum->GetCurrentLong(), range->GetMin(), range->GetMax(), range->GetStep(), datum->GetOwnDefaultLong(),
                   range->GetDefaultMin(), range->GetDefaultMax(), range->GetDefaultStep(), notes.c_str());
        break;
    }
    case DB_CONTAINERTYPE_STRING:
        file.Write("%4d %-32s string(%s,%s,%s): %d <%s> <%s> (%s)\r\n", id, name, access, type, device,
                   static_cast<int>(datum->GetSizetMaxString()), datum->GetCurrentString(), datum->GetDefaultString(),
                   notes.c_str());
        break;
    default: break;
    }
}

}  // namespace

std::string DbDumpPath(const char* name)
{
    OsTimeRecord now;
    COsTime::GetLocalTime(&now);
    char stamp[32];
    COsString::SStrPrintf(stamp, sizeof stamp, "_%02d%02d%02d%03d", now.hour, now.minute, now.second, now.millisecond);
    std::string file = name;
    file.insert(std::min(file.rfind('.'), file.size()), stamp);
    char path[512] = "";
    COsString::SStrCpy(path, sizeof path, OsCfgSetting(OS_CFGTAG_LOGDIRECTORY));
    COsFile::PathAppend(path, sizeof path, file.c_str());
    return path;
}

EDBSTS CDatabase::Dump(const char* name)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> CDatabase::Dump(%s)", name ? name : "");
    const std::string path = DbDumpPath(name ? name : "ZorDbFixed.txt");
    DumpFile dump;
    if (!dump.Open(path.c_str())) {
        OsLogError("Unable to create file...<%s>", path.c_str());
        return DB_STS_FAIL;
    }
    for (int bin = DB_BIN_MACHINE; bin < DB_BIN_LAST; ++bin) {
        dump.Write("\r\n%s\r\n", kDbBinNames[bin]);
        for (int id = 1; id < kDbLastId; ++id)
            if (CDbDatum* const datum = CDbDatum::ms_pdatumcommon->slot[0][id][bin])
                DumpSetting(this, dump, datum);
    }
    return DB_STS_SUCCESS;
}
