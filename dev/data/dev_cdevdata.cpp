// Keeps a scanner's files in a folder chosen by model and serial number: a locked marker while it
// is open, a snapshot of its last known state, and running totals of its troubles. DevDataPath
// gives the place of each. The snapshot and the totals are written through DevDataReplace, which
// fills a new file and moves it over the old one. The totals depend on their former text, so they
// are also read and written under a DevDataLock; the snapshot is built afresh and does without.
#define OS_UNIT "dev_cdevdata"

#include "dev/data/dev_cdevdata.h"

#include "db/core/database/db_cdatabase.h"
#include "db/core/db_lookup2.h"
#include "dev/data/dev_cdevdata_files.h"
#include "dev/dev_cdev.h"
#include "dev/dev_configtext.h"
#include "dev/dev_versions.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/core/threads/os_costhread.h"
#include "os/files/os_sharedtext.h"
#include "os/xml/os_cosxml.h"
#include "os/xml/os_cosxmltask.h"

namespace {

constexpr int kDevDataLockMs = 5000;
constexpr EDBID kDevDataMeters[] = {DB_ID_METERFIRSTSCAN, DB_ID_METERLAMPFRONT, DB_ID_METERLAMPREAR,  DB_ID_METERPAGECOUNT,
                                    DB_ID_METERPOWER,     DB_ID_METERREAREXIT,  DB_ID_METERTRANSPORT, DB_ID_METERTRAY};

void DevDataAddMeter(CDatabase* database, COsXmlTask& text, EDBID id)
{
    // An id that is unsupported, or has no datum or name, is left out of the file; that isn't an
    // error.
    if (!database->IsIdSupported(id))
        return;
    CDbDatum* const datum = database->Find(id);
    const DbLookup2* const lookup = database->LookupEdbid(id);
    if (!datum || !lookup)
        return;
    // As last known: the scanner isn't asked.
    if (database->GetDataType(datum) == DB_DATATYPE_STRING)
        text.AddArgumentCheck(lookup->lexicon, database->GetCurrentStringNoCallback(id));
    else
        text.AddArgument(lookup->lexicon, database->GetCurrentLongNoCallback(datum));
}

}  // namespace

std::string DevDataPath(CDatabase* database, EDBID_FIRMWARE firmware, const char* name)
{
    const char* const model = firmware == DB_ID_FIRMWARE_ENUM_FLATBED
                                  ? DevConfigText(database, "modeldirectoryflatbed")
                                  : g_poscfg->Get(OS_CFGSECTION_DSIDENTITY, OS_CFGTAG_MODELDIRECTORYREAL);
    const char* const serialnumber = DevSerialNumber(database, firmware);
    char path[512] = "";
    // Without a serial number a fixed name stands in, so scanners of one model that lack one share
    // a folder.
    COsCfg::GetPath(path, sizeof path, OS_PATH_WRITEABLE_FOLDER_XMODELDIRX_DATA_XSERIALNUMBERX, "XMODELDIRX", model,
                    "XSERIALNUMBERX", serialnumber[0] ? serialnumber : "00000000");
    COsFile::PathAppend(path, sizeof path, name);
    return path;
}

std::string DevDataRead(const std::string& path)
{
    char* text = nullptr;
    size_t length = 0;
    OsReadSharedText(path.c_str(), &text, /*quiet=*/true, 0, &length);
    // Frees the buffer on return, after its text has been copied.
    const OsPtr<char> owner(text);
    return text ? std::string(text, length) : std::string();
}

EOSSTS DevDataReplace(const std::string& path, const char* text)
{
    // The thread's id in the name keeps two threads from filling the same new file. It lies beside
    // its target, so the move stays within one folder.
    const std::string fresh = path + "." + std::to_string(COsThread::GetThreadId());
    if (COsFile::WriteFile(fresh.c_str(), text) == OS_STS_SUCCESS &&
        COsFile::Move(fresh.c_str(), path.c_str()) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    // Reached when either the write or the move has failed, so that no partly written file is left
    // behind.
    COsFile::Delete(fresh.c_str(), OS_FILETYPE_FILE);
    return OS_STS_FAIL;
}

DevDataLock::DevDataLock(CDatabase* database, EDBID_FIRMWARE firmware)
{
    // The lock has a file of its own because DevDataReplace swaps the data files: a lock on one of
    // those would stay with the file that was replaced. All files of the folder share this one.
    const std::string path = DevDataPath(database, firmware, "data.lock");
    m_file.SetLocksOwnedByFile(true);
    // Waits up to 5000 ms for another holder. The constructor can't return a status, so callers
    // must test the object before they write.
    m_held =
        m_file.Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE) == OS_STS_SUCCESS &&
        m_file.Lock(0, 1, kDevDataLockMs, path.c_str()) == OS_STS_SUCCESS;
}

CDevData::CDevData(CDriver* driver, CDatabase* database, CDev* dev) : m_driver(driver), m_database(database), m_dev(dev) {}

CDevData::~CDevData()
{
    for (int slot = 0; slot < kDevModuleSlots; ++slot)
        DestroyOnlineFile(static_cast<EDBID_FIRMWARE>(slot));
}

// The file tells other programs that the scanner is open here.

EOSSTS CDevData::CreateOnlineFile(EDBID_FIRMWARE firmware, CDatabase* database)
{
    // A repeated call succeeds without a second file or lock.
    if (m_online[firmware])
        return OS_STS_SUCCESS;
    COsFile* file = OsNew<COsFile>();
    if (!file)
        return OS_STS_LOWMEMORY;
    const std::string path = DevDataPath(database, firmware, "online");
    file->SetLocksOwnedByFile(true);
    EOSSTS status = file->Open(path.c_str(), OS_FILEOPEN_ALWAYS, OS_FILEACCESS_READWRITE, OS_FILESHARE_READWRITE);
    // A wait of 0: if another program holds the marker, this fails at once. Only the file object
    // is then dropped, and the marker on disk is left to its holder.
    if (status == OS_STS_SUCCESS)
        status = file->Lock(0, 1, 0, path.c_str());
    if (status == OS_STS_SUCCESS)
        m_online[firmware] = file;
    else
        OsDelete(file);
    return status;
}

void CDevData::DestroyOnlineFile(EDBID_FIRMWARE firmware)
{
    COsFile*& file = m_online[firmware];
    if (!file)
        return;
    // While it is locked, it is ours to delete.
    char path[512] = "";
    if (file->GetName(path, sizeof path) == OS_STS_SUCCESS)
        COsFile::Delete(path, OS_FILETYPE_FILE);
    // Comes after the delete: once unlocked, the path may be taken by another program, whose
    // marker would then be the one removed.
    file->Unlock(0, 1);
    file->Close();
    OsDelete(file);
}

// What was last known of the scanner

EOSSTS CDevData::UpdateDeviceXml(EDBID_FIRMWARE firmware, CDatabase* database, CDev* dev)
{
    // A scanner that can't be reached is no failure: the former file stays as its last known
    // state.
    if (!dev || dev->GetDeviceStatus() != kDevAllOnline || dev->IsGone(firmware))
        return OS_STS_SUCCESS;
    OsTimeRecord now{};
    char time[20] = "";
    COsTime::GetSystemTime(&now);
    COsTime::GetStringTime(&now, time, sizeof time);
    const bool flatbed = firmware == DB_ID_FIRMWARE_ENUM_FLATBED;
    const char* const devicetype = flatbed ? DevConfigText(database, "devicetypeflatbed") : "adf";

    COsXmlTask text(nullptr, kDevTaskBytes);
    text.StartNonTask("device", 1);
    text.AddArgumentCheck("model", database->GetModelName(firmware));
    text.AddArgumentCheck("serialnumber", DevSerialNumber(database, firmware));
    // The fallback can only concern a flatbed whose configuration names no type, as the other case
    // is never empty.
    text.AddArgumentCheck("devicetype", devicetype[0] ? devicetype : "flatbed");
    text.AddArgument("time", time);
    // The table holds pointers to member functions, called here on the database's version object.
    // Only filled versions of this firmware are written.
    for (const DevVersion& version : kDevVersions)
        if (const char* const value = (database->GetDbVersion()->*version.get)();
            version.firmware == firmware && value && value[0])
            text.AddArgumentCheck((std::string("version") + version.name).c_str(), value);
    // A meter that the device object doesn't know is left out, so that a reader can tell it from a
    // known value.
    for (const EDBID id : kDevDataMeters)
        if (dev->KnowsMeter(firmware, id))
            DevDataAddMeter(database, text, id);
    text.FinalizeNonTask("device");
    // A text that couldn't be built whole is not written, and the former file remains.
    return text.IsError(true) ? OS_STS_FAIL
                              : DevDataReplace(DevDataPath(database, firmware, "device.xml"), text.GetTaskBuffer());
}

EOSSTS CDevData::IncrementAccumulators(EDBID_FIRMWARE firmware, bool addmultifeeds, int multifeeds, bool addpaperjams,
                                       int paperjams, bool addothererrors, int othererrors, CDatabase* database)
{
    struct {
        const char* name;
        unsigned count;
    } counts[] = {
        {"multifeeds", addmultifeeds ? multifeeds : 0U},
        {"paperjams", addpaperjams ? paperjams : 0U},
        {"othererrors", addothererrors ? othererrors : 0U},
    };
    // Nothing to add, so neither the lock nor the file is touched.
    if (counts[0].count == 0 && counts[1].count == 0 && counts[2].count == 0)
        return OS_STS_SUCCESS;

    const std::string path = DevDataPath(database, firmware, "accumulators.xml");
    // Taken before the read and kept until the return. Otherwise two processes could both read 4,
    // add 1 and write 5, and one count would be lost.
    const DevDataLock lock(database, firmware);
    std::string text = "<accumulators>\n";
    // Without the lock the totals below start from nothing, but they aren't written either.
    const std::string former = lock ? DevDataRead(path) : std::string();
    for (auto& [name, count] : counts) {
        const std::string start = std::string("<") + name + ">";
        // atoll stops at the '<' of the end tag: a stored 7 and 2 new ones give 9. A missing file
        // or element counts as 0.
        if (const size_t at = former.find(start); at != std::string::npos)
            count += atoll(former.c_str() + at + start.size());
        text += "\t" + start + std::to_string(count) + "</" + name + ">\n";
    }
    text += "</accumulators>\n";
    if (lock && DevDataReplace(path, text.c_str()) == OS_STS_SUCCESS)
        return OS_STS_SUCCESS;
    OsLogError("Failed to increment the accumulators...<%s>", path.c_str());
    return OS_STS_FAIL;
}

// No application reads the data itself, so the bridge has nothing to do.

void CDevData::DevDataCommSetSocket(COsSocket* socket)
{
    m_socket = socket;
}

void* CDevData::DevDataCommThreadLaunchpad(void*)
{
    return nullptr;
}

void CDevData::DevDataCommGetSocketInfo(const char** address, const char** port)
{
    *address = "";
    *port = "";
}
