#define OS_UNIT "db_id_multifeedsound"
// The sound of a multifeed. Its file always lies in the user's sounds folder: one chosen elsewhere is copied there.

#include <array>
#include <cstring>
#include <string>

#include "db/items/multifeed/db_multifeed.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/files/os_cosfile.h"

namespace {

using SoundPath = std::array<char, 512>;

SoundPath InSoundsFolder(const char* name)
{
    SoundPath path = {};
    COsCfg::GetPath(path.data(), path.size(), OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSOUNDS_USER);
    if (name)
        COsFile::PathAppend(path.data(), path.size(), name);
    return path;
}

// The file that a value means. A name alone is one of the user's sounds.
bool FindSound(const char* value, OsFileInfo& sound)
{
    SoundPath path = {};
    COsFile::PathSet(path.data(), path.size(), value);
    size_t folderlength = 0;
    char* name = nullptr;
    COsFile::PathSplit(path.data(), &folderlength, &name);
    if (name == path.data())
        path = InSoundsFolder(name);
    return COsFile::GetFileInfo(path.data(), &sound) == OS_STS_SUCCESS && sound.eosfiletype == OS_FILETYPE_FILE &&
           sound.u64Size > 0;
}

// The destination keeps its former sound until the new one is complete.
bool CopySound(const char* source, const char* destination)
{
    SoundPath copy = {};
    if (COsFile::GetTempName(InSoundsFolder(nullptr).data(), copy.data(), "sound", copy.size()) != OS_STS_SUCCESS)
        return false;
    if (COsFile::Copy(source, copy.data()) == OS_STS_SUCCESS && COsFile::Move(copy.data(), destination) == OS_STS_SUCCESS)
        return true;
    COsFile::Delete(copy.data(), OS_FILETYPE_FILE);
    return false;
}

}  // namespace

EDBSTS CMULTIFEEDSOUND::FixDefault()
{
    const SoundPath sound = InSoundsFolder(GetDefaultString());
    if (!COsFile::Exists(sound.data())) {
        const std::string installed =
            std::string(DbItems()->ProfileGetCurrentProfileDirectory()) + "/sounds/" + GetCurrentString();
        if (COsFile::Exists(installed.c_str()))
            CopySound(installed.c_str(), sound.data());
    }
    SetDefaultString(sound.data());  // a path that is too long leaves the name alone, which means the same file
    FixDefaultReset();
    return DB_STS_SUCCESS;
}

EDBSTS CMULTIFEEDSOUND::FixCurrent()
{
    if (WasModified()) {
        OsFileInfo chosen = {};
        SoundPath sound = {};
        if (FindSound(GetCurrentString(), chosen)) {
            sound = InSoundsFolder(chosen.szName);
            if (strcmp(chosen.szPath, sound.data()) != 0 && !CopySound(chosen.szPath, sound.data()))
                sound = {};
        }
        SetCurrentString(sound.data());
    }
    return DbRecheckAccess(
        this, {DB_ID_MULTIFEEDLENGTHENABLED, DB_ID_MULTIFEEDSOUNDENABLED, DB_ID_PAPERSOURCE, DB_ID_ULTRASONICSENSITIVITY});
}

EDBSTS CMULTIFEEDSOUND::FixAccess()
{
    return DbAccessIf(this, DbIsMultifeedDetected() && DbMachineValue(DB_ID_MULTIFEEDSOUNDENABLED) == kDbTrue);
}

EDBSTS CMULTIFEEDSOUND::Validate(EDBID_WINDOW, const char* text)
{
    if (!text) {
        OsLogError("a_szValue is NULL...");
        return DB_STS_BADARG;
    }
    OsFileInfo sound = {};
    return text[0] && FindSound(text, sound) ? DB_STS_SUCCESS : DB_STS_BADVALUE;
}
