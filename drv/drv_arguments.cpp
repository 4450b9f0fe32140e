#define OS_UNIT "drv_arguments"

#include "drv/drv_arguments.h"

#include <cerrno>
#include <cstdlib>
#include <cstring>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdev.h"
#include "drv/drv_text.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

std::optional<int> DrvWholeNumber(const std::string& text)
{
    char* end = nullptr;
    errno = 0;
    const long number = strtol(text.c_str(), &end, 10);
    if (text.empty() || *end != '\0' || errno != 0 || number != static_cast<int>(number))
        return std::nullopt;
    return static_cast<int>(number);
}

std::vector<int> DrvCurrentItems(CDatabase* database, CDbDatum* datum)
{
    std::vector<int> items;
    for (int i = 0, count = database->EnumGetCurrentItemCount(datum); i < count; ++i)
        items.push_back(database->EnumGetCurrentItem(datum, i));
    return items;
}

std::optional<int> DrvChooseItems(CDatabase* database, CDbDatum* datum, const std::vector<int>& items)
{
    database->EnumDeleteAllItems(datum);
    for (const int item : items)
        if (!database->EnumHasCurrentItem(datum, item) && database->EnumAddItem(datum, item) != DB_STS_SUCCESS)
            return item;
    return std::nullopt;
}

void DrvMarkItems(CDatabase* database, CDbDatum* datum, const std::vector<int>& former)
{
    if (DrvCurrentItems(database, datum) != former)
        database->NotifySet(DB_NOTIFY_PROFILES, datum);
}

EDEVSTS DrvEndCalibration(CDev* dev)
{
    const EDEVSTS status = dev->CalibrateEnd();
    return status != DEV_STS_SUCCESS ? status : dev->GetCalibrateStatus();
}

EDEVSTS DrvDownloadBegin(CDev* dev, const std::string& content)
{
    const std::vector<DrvElement> file = DrvElements(DrvContent(DrvElements(content), "datafile"));
    return dev->DownloadBegin(DrvContent(file, "filename").c_str(),
                              static_cast<unsigned>(atoi(DrvContent(file, "datasize").c_str())));
}

std::optional<std::string> DrvModuleReports(const char* reply)
{
    COsXml document;
    if (const EOSSTS status = reply ? document.DocumentLoad(reply) : OS_STS_BADARG) {
        OsLogError("Fail to DocumentLoad...%d", status);
        return std::nullopt;
    }
    std::string content(strlen(reply) + 1, '\0');
    if (document.NodeGetContent(content.data(), static_cast<int>(content.size())) != OS_STS_SUCCESS) {
        OsLogError("NodeGetContent failed...");
        return std::nullopt;
    }
    return content.c_str();
}
