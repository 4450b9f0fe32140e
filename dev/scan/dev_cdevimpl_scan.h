#pragma once
// What the files of the scan share.

#include <cstdio>
#include <string>

#include "db/core/database/db_cdatabase.h"
#include "dev/dev_cdevimpl.h"
#include "dev/processing/dev_cdevziriv.h"
#include "os/config/os_coscfg.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosxml.h"

// The current value of a setting, 0 when the scanner hasn't got it.
inline int DevScanValue(CDatabase* database, EDBID id)
{
    CDbDatum* const datum = database->Find(id);
    return datum ? database->GetCurrentLong(datum) : 0;
}
inline int DevScanValue(CDatabase* database, EDBBIN bin, EDBID id)
{
    CDbDatum* const datum = database->FindInBin(bin, id);
    return datum ? database->GetCurrentLong(datum) : 0;
}

inline bool DevScanIsPreview(CDatabase* database)
{
    return DevScanValue(database, DB_ID_PREVIEWMODE) == kDbTrue;
}

// What an element of an image report holds; empty when there is none, or more than anybody expects.
inline std::string DevScanText(const char* report, const char* element)
{
    char start[64];
    char end[64];
    char text[512];
    snprintf(start, sizeof start, "<%s>", element);
    snprintf(end, sizeof end, "</%s>", element);
    COsXml::GetContent(report, start, end, text, sizeof text, true);
    return text;
}

// Whether the image can be there. A name that is no path may stand for something else than a file.
inline bool DevScanHasImageFile(const char* report)
{
    const std::string name = DevScanText(report, "imagefilename");
    return !name.starts_with('/') || COsFile::Exists(name.c_str());
}

// Whether the images of the running scan go through image processing.
inline bool DevScanUsesZiriv(CDevImpl& devimpl, const char* command = nullptr)
{
    CDevZiriv* const ziriv = devimpl.UseZiriv(DEV_ZIRIV_ACTIVE, devimpl.m_pod->firmwarecurrent);
    return ziriv && ziriv->UseImageProcessing(command, nullptr);
}

// Hands the feeder's module a text that is ready, within that command if there is one. Whether the module took it.
bool DevScanSendText(CDevDevice& module, const char* text, const char* command = nullptr);

// The other module of a scanner with two, when it wants to be told about this scan; else none.
EDBID_FIRMWARE DevScanModuleToNotify(CDatabase* database, EDBID_FIRMWARE scanning);
