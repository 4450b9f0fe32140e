#define OS_UNIT "db_cdbversion"

#include "db/core/model/db_cdbversion.h"

#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/xml/os_cosresource.h"

class CDbVersionImpl {
public:
    char text[24][33] = {};
};

CDbVersion::CDbVersion() : m_pdbversionimpl(OsNew<CDbVersionImpl>()) {}

CDbVersion::~CDbVersion()
{
    OsDelete(m_pdbversionimpl);
}

namespace {

// The version that a program of the installation carries; a missing program is looked for again next time.
void ReadProgramVersion(EOSPATH kind, char (&version)[33])
{
    char path[512] = "";
    if (version[0] || COsCfg::GetPath(path, sizeof path, kind) != OS_STS_SUCCESS || !COsFile::Exists(path))
        return;
    char text[33] = "";
    if (COsResource::GetVersion(path, text, sizeof text) == OS_STS_SUCCESS)
        COsString::SStrCpy(version, sizeof version, text);
}

}  // namespace

#define DB_VERSION_SET(slot, component)                                                                 \
    void CDbVersion::SetVersion##component(const char* version)                                         \
    {                                                                                                   \
        OS_FORWARD(m_pdbversionimpl);                                                                   \
        COsString::SStrCpy(m_pdbversionimpl->text[slot], sizeof m_pdbversionimpl->text[slot], version); \
    }
#define DB_VERSION(slot, component)                 \
    DB_VERSION_SET(slot, component)                 \
    const char* CDbVersion::GetVersion##component() \
    {                                               \
        OS_FORWARD(m_pdbversionimpl, nullptr);      \
        return m_pdbversionimpl->text[slot];        \
    }
#define DB_VERSION_OF_PROGRAM(slot, component, path)            \
    DB_VERSION_SET(slot, component)                             \
    const char* CDbVersion::GetVersion##component()             \
    {                                                           \
        OS_FORWARD(m_pdbversionimpl, nullptr);                  \
        ReadProgramVersion(path, m_pdbversionimpl->text[slot]); \
        return m_pdbversionimpl->text[slot];                    \
    }

DB_VERSION(0, NumberAdf)
DB_VERSION(1, TextAdf)
DB_VERSION(2, NumberFlatbed)
DB_VERSION(3, TextFlatbed)
DB_VERSION(4, NumberZirivAdf)
DB_VERSION(5, TextZirivAdf)
DB_VERSION(6, NumberZirivFlatbed)
DB_VERSION(7, TextZirivFlatbed)
DB_VERSION(8, DeviceManagerAdf)
DB_VERSION(9, DeviceManagerFlatbed)
DB_VERSION(10, FirmwareAdf)
DB_VERSION(11, FirmwareFlatbed)
DB_VERSION(12, FirmwareTcmAdf)
DB_VERSION(13, FirmwareTcmFlatbed)
DB_VERSION(14, ZirivAdf)
DB_VERSION(15, ZirivFlatbed)
DB_VERSION(16, DeviceAdf)
DB_VERSION(17, DeviceFlatbed)
DB_VERSION_OF_PROGRAM(18, Ui, OS_PATH_READABLE_FILE_MODELDIR_PELMATFORVERSIONING)
DB_VERSION_OF_PROGRAM(19, Sorvik, OS_PATH_READABLE_FILE_MODELDIR_SORVIKFORVERSIONING)
DB_VERSION(20, Driver)
DB_VERSION_OF_PROGRAM(21, DriverQuarn, OS_PATH_READABLE_FILE_MODELDIR_DRIVERQUARN)
DB_VERSION_OF_PROGRAM(22, Yarrow, OS_PATH_READABLE_FILE_MODELDIR_YARROW)
DB_VERSION(23, Caller)

#undef DB_VERSION_OF_PROGRAM
#undef DB_VERSION
#undef DB_VERSION_SET
