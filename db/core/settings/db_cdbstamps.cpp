// Manages the graphics that can be chosen as a stamp: it lists them from an installed folder and a
// user folder, and adds, deletes and restores them. The folders themselves are the state, so the
// list is worked out anew from the files when it is needed. Adding and deleting follow one path:
// check that the model has stamps, clear the old notifications, change the files, have the file
// name setting fixed, then mark it as changed for the profiles. BuildListFromFolderContents turns
// the files found into the lookup values of that setting. The public class at the end forwards to
// the implementation.
#define OS_UNIT "db_cdbstamps"

#include "db/core/settings/db_cdbstamps.h"

#include <cstring>
#include <string>
#include <vector>

#include "db/built/db_items.h"
#include "db/core/database/db_cdatabase.h"
#include "db/core/model/db_cdblookup.h"
#include "os/config/os_coscfg.h"
#include "os/core/os_habits.h"
#include "os/core/text/os_cosstring.h"
#include "os/files/os_cosfile.h"
#include "os/files/os_sharedtext.h"
#include "os/xml/os_cosxml.h"

// Installed graphics can't be deleted: an empty file of this name in the user's folder hides one.
static constexpr char kStampHidden[] = "_deleted";

class CDbStampsImpl {
public:
    // The database is borrowed and must outlive this object.
    explicit CDbStampsImpl(CDatabase* database) : m_database(database) {}

    bool IsStampGraphicSizeValid(const char* file);
    EDBSTS StampGraphicAdd(const char* xml);
    EDBSTS StampGraphicDelete(const char* xml);
    EDBSTS BuildListFromFolderContents(CSTAMPGRAPHICFILENAME* item);
    int CountFolderContents();
    bool StampGraphicRestore(bool onlycheck, bool ignoreconfiguration, bool norefresh);

private:
    // Size of the path buffers including the closing NUL, so a path has at most 511 characters.
    static constexpr size_t kPath = 512;
    static constexpr size_t kMostGraphics = 1000;

    static std::string InstalledFolder();
    static std::string UserFolder(EOSPATH kind, bool withstamps);  // made when it is missing
    static std::string ListFolder() { return UserFolder(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILESSTAMPS_USER, false); }
    static std::string MarkerFolder() { return UserFolder(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_SHARED, true); }
    static std::string Join(const std::string& folder, const std::string& name);
    static std::string NameOf(const std::string& path);
    static bool IsInStampFolder(const std::string& path);

    bool IsConfigured();
    bool IsGraphicsName(const std::string& name);  // else it is never listed
    // The usable graphics of both folders.
    std::vector<std::string> FindGraphics(const std::string& userfolder);
    void Changed();

    CDatabase* m_database;
};

std::string CDbStampsImpl::Join(const std::string& folder, const std::string& name)
{
    char path[kPath];
    COsString::SStrCpy(path, sizeof path, folder.c_str());
    COsFile::PathAppend(path, sizeof path, name.c_str());
    return path;
}

std::string CDbStampsImpl::NameOf(const std::string& path)
{
    // Without a slash, rfind gives npos, and npos + 1 wraps to 0, so the whole string is the name.
    // "/a/logo.png" gives "logo.png", and a trailing slash gives an empty name.
    return path.substr(path.rfind('/') + 1);
}

std::string CDbStampsImpl::InstalledFolder()
{
    // Starts empty so that the string is defined even if no path is written. Unlike UserFolder,
    // this doesn't create the folder.
    char path[kPath] = "";
    COsCfg::GetPath(path, sizeof path, OS_PATH_READABLE_FOLDER_MODELDIR_PROFILES_INSTALLED);
    return Join(path, "stamps");
}

std::string CDbStampsImpl::UserFolder(EOSPATH kind, bool withstamps)
{
    char path[kPath] = "";
    COsCfg::GetPath(path, sizeof path, kind);
    const std::string folder = withstamps ? Join(path, "stamps") : std::string(path);
    if (!COsFile::Exists(folder.c_str()))
        COsFile::Create(folder.c_str());
    return folder;
}

// A request may only touch the graphics, whatever file it names.
bool CDbStampsImpl::IsInStampFolder(const std::string& path)
{
    // Both sides of the comparison go through this, so a relative path or a trailing slash makes
    // no difference.
    const auto absolute = [](const std::string& folder) {
        char full[kPath] = "";
        COsFile::PathAbsolute(full, sizeof full, folder.c_str());
        COsFile::PathRemoveTrailingSlash(full);
        return std::string(full);
    };
    // A writable copy, since PathSplit takes a pointer that isn't const.
    char copy[kPath] = "";
    COsFile::PathSet(copy, sizeof copy, path.c_str());
    size_t folderlength = 0;
    char* name = nullptr;
    COsFile::PathSplit(copy, &folderlength, &name);
    const std::string folder = absolute(std::string(copy, folderlength));
    // The folder must equal one of these four; a file in a subfolder of them is refused. Building
    // the list also creates the user folders that are missing. The test for an empty folder keeps
    // a path that couldn't be resolved from matching an allowed folder that couldn't be either.
    for (const std::string& allowed : {InstalledFolder(), ListFolder(), MarkerFolder(),
                                       UserFolder(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, true)})
        if (!folder.empty() && folder == absolute(allowed))
            return true;
    return false;
}

bool CDbStampsImpl::IsConfigured()
{
    if (m_database->ConfigExists("stamp", DB_CONFIGTARGET_MODEL))
        return true;
    OsLogError("stamp not supported...");
    return false;
}

void CDbStampsImpl::Changed()
{
    // Without the setting there is nothing to mark, and the request still counts as done.
    if (CDbDatum* const file = m_database->FindDirect(DB_BIN_MACHINE, DB_ID_STAMPGRAPHICFILENAME))
        m_database->NotifySet(DB_NOTIFY_PROFILES, file);
}

// Checks more than the size: the model must support stamps and state a maximum, and the file must
// exist and begin as a PNG. The size is the number of pixels, not of bytes, and is read from the
// header without decoding the image.
bool CDbStampsImpl::IsStampGraphicSizeValid(const char* file)
{
    if (!IsConfigured())
        return false;
    if (!m_database->ConfigExists("stampgraphicsize_rangemax", DB_CONFIGTARGET_MODEL)) {
        OsLogError("Stamp Graphic Max Size was not found. Graphic size is not valid");
        return false;
    }
    if (!COsFile::Exists(file)) {
        OsLogError("Stamp Graphic file does not exist..%s", file);
        return false;
    }
    constexpr uint8_t kSignature[] = {0x89, 'P', 'N', 'G', 0x0D, 0x0A, 0x1A, 0x0A};
    // Room for the PNG signature of 8 bytes and the whole IHDR chunk of 25.
    uint8_t head[33] = {};
    size_t read = 0;
    if (COsFile::ReadFile(file, reinterpret_cast<char*>(head), /*quiet=*/true, sizeof head, &read) != OS_STS_SUCCESS) {
        OsLogError("Stamp Graphic file cannot be opened..%s", file);
        return false;
    }
    // Width and height stand at 16 and 20 with four bytes each, so 24 bytes must have been read.
    if (read < 24 || memcmp(head, kSignature, sizeof kSignature) != 0) {
        OsLogError("Unrecognized image file type...%s", file);
        return false;
    }
    // PNG stores numbers with the highest byte first: 00 00 02 58 gives 2 * 256 + 88 = 600.
    const auto number = [&](int at) {
        return uint64_t{head[at]} << 24 | uint64_t{head[at + 1]} << 16 | uint64_t{head[at + 2]} << 8 | head[at + 3];
    };
    // Multiplied in 64 bits, which holds the product of any two 32-bit numbers; 100000 by 100000
    // would already be too much for 32.
    const uint64_t pixels = number(16) * number(20);
    const int max = m_database->ConfigRangeGetMax("stampgraphicsize", DB_CONFIGTARGET_MODEL);
    // A negative maximum counts as 0; cast directly it would become a huge number and let
    // everything pass.
    if (pixels <= static_cast<uint64_t>(std::max(max, 0)))
        return true;
    OsLogError("Stamp Graphic Size exceeds the max size. (Graphic Size...%llu) > (Max Size...%d)",
               static_cast<unsigned long long>(pixels), max);
    return false;
}

bool CDbStampsImpl::IsGraphicsName(const std::string& name)
{
    constexpr char kFormats[] = "stampgraphicfileformat";
    // Must come before the formats: the marker "logo.png_deleted" also contains ".png", and the
    // search below accepts a format anywhere in the name, in upper or lower case.
    if (name.find(kStampHidden) != std::string::npos)
        return false;
    for (const char* format = m_database->ConfigEnumGetFirst(kFormats, DB_CONFIGTARGET_MODEL); format;
         format = m_database->ConfigEnumGetNext(kFormats, format, DB_CONFIGTARGET_MODEL))
        if (strcasestr(name.c_str(), (std::string(".") + format).c_str()))
            return true;
    return false;
}

std::vector<std::string> CDbStampsImpl::FindGraphics(const std::string& userfolder)
{
    std::vector<std::string> graphics;
    const std::string installed = InstalledFolder();
    // Installed graphics come first, then the user's. This order decides the values that
    // BuildListFromFolderContents gives out.
    for (const std::string& folder : {installed, userfolder}) {
        // Made anew for each folder, so damaged files in one don't use up the allowance of the
        // other.
        OsDamagedFiles damaged;
        for (const OsSharedFile& file : OsListSharedFiles(folder, "", kMostGraphics)) {
            const std::string& path = file.path;
            const std::string name = NameOf(path);
            if (damaged.AreEnough(file))
                break;
            // A marker counts for installed graphics alone: "logo.png_deleted" in the user's
            // folder hides the installed "logo.png". Files skipped here are not counted as
            // damaged.
            if (!IsGraphicsName(name) ||
                (folder == installed && COsFile::Exists(Join(userfolder, name + kStampHidden).c_str())))
                continue;
            if (IsStampGraphicSizeValid(path.c_str()))
                graphics.push_back(path);
            else
                damaged.Add();
        }
    }
    return graphics;
}

EDBSTS CDbStampsImpl::StampGraphicAdd(const char* xml)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> StampGraphicAdd...");
    if (!IsConfigured())
        return DB_STS_FAIL;
    // Cleared before any change, so that the marks found afterwards belong to this request. They
    // stay cleared when the request fails further down.
    m_database->NotifyResetAll();
    char source[kPath] = "";
    COsXml::GetContent(xml, "<stampgraphicfilename>", "</stampgraphicfilename>", source, sizeof source, true);
    if (!COsFile::Exists(source)) {
        OsLogError("Error - Cannot add StampGraphic. Provided file does not exist...");
        return DB_STS_FAIL;
    }
    if (!IsGraphicsName(NameOf(source))) {
        OsLogError("Error - Cannot add StampGraphic. Its name has no known ending, and would not be listed...");
        return DB_STS_FAIL;
    }
    // No task for a scanner and no package of profiles could name it.
    if (NameOf(source).find("]]>") != std::string::npos) {
        OsLogError("Error - Cannot add StampGraphic. Its name holds markup...");
        return DB_STS_FAIL;
    }
    if (!IsStampGraphicSizeValid(source)) {
        OsLogError("Error - Cannot add StampGraphic. Provided file exceeds max size...");
        return DB_STS_FAIL;
    }
    // Under the name of an installed one it could not be deleted, and would go when that one is restored.
    std::string destination = Join(ListFolder(), NameOf(source));
    // Tries names until one is free in both folders: "logo.png", "logo_copy.png",
    // "logo_copy_copy.png". Each round adds five characters, so the length test ends the loop at
    // the latest.
    while (COsFile::Exists(destination.c_str()) || COsFile::Exists(Join(InstalledFolder(), NameOf(destination)).c_str())) {
        // IsGraphicsName has already required a dot in the name, so the last dot of the path is in
        // the name and not in a folder.
        const size_t dot = destination.rfind('.');
        destination.insert(dot == std::string::npos ? destination.size() : dot, "_copy");
        if (destination.size() >= kPath) {
            OsLogError("Error - FileName '_copy' is too long");
            return DB_STS_FAIL;
        }
    }
    if (COsFile::Copy(source, destination.c_str()) != OS_STS_SUCCESS) {
        OsLogError("Error - Cannot add StampGraphic. Copy failed...<%s>", destination.c_str());
        return DB_STS_FAIL;
    }

    CDbDatum* const file = m_database->FindDirect(DB_BIN_MACHINE, DB_ID_STAMPGRAPHICFILENAME);
    // Comes before the search below, which needs the new file to be in the lookup.
    m_database->FixCurrentAll(file);
    // The lookup holds full paths, so the search uses the destination and not the bare name. If
    // the file isn't found there, the chosen graphic stays as it is and the request still
    // succeeds.
    if (file && file->GetLookup())
        if (const DbLookup2Enum* const entry = m_database->LookupLexiconEnum(file->GetLookup(), destination.c_str()))
            m_database->SetCurrentLong(file, entry->value, false);
    Changed();
    return DB_STS_SUCCESS;
}

EDBSTS CDbStampsImpl::StampGraphicDelete(const char* xml)
{
    OsLogDebugAt(OS_LOG_ENTRY, ">>> StampGraphicDelete...");
    if (!IsConfigured())
        return DB_STS_FAIL;
    m_database->NotifyResetAll();
    char path[kPath] = "";
    COsXml::GetContent(xml, "<stampgraphicfilename>", "</stampgraphicfilename>", path, sizeof path, true);
    // A file that is already gone is no error: the setting is refreshed and the request succeeds.
    if (COsFile::Exists(path)) {
        if (!IsInStampFolder(path)) {
            OsLogError("Error - Cannot delete StampGraphic. It isn't one...");
            return DB_STS_FAIL;
        }
        const std::string name = NameOf(path);
        // The name decides, not the folder in the request. If an installed graphic has it, an
        // empty marker such as "logo.png_deleted" is written and the file stays; otherwise the
        // file itself is deleted.
        const EOSSTS status = COsFile::Exists(Join(InstalledFolder(), name).c_str())
                                  ? COsFile::WriteFile(Join(MarkerFolder(), name + kStampHidden).c_str(), "")
                                  : COsFile::Delete(path, OS_FILETYPE_FILE, false);
        if (status != OS_STS_SUCCESS) {
            OsLogError("Error - Cannot delete StampGraphic...%d", status);
            return DB_STS_FAIL;
        }
    }
    m_database->FixCurrentAll(m_database->FindDirect(DB_BIN_MACHINE, DB_ID_STAMPGRAPHICFILENAME));
    Changed();
    return DB_STS_SUCCESS;
}

// Rebuilds the lookup and the items of the setting from the files, and keeps the chosen graphic if
// it is still there. Values are places in the list and shift when files come or go, so the choice
// is carried over by its path.
EDBSTS CDbStampsImpl::BuildListFromFolderContents(CSTAMPGRAPHICFILENAME* item)
{
    constexpr int kFirst = 2;  // values 0 and 1 name nothing
    if (!IsConfigured())
        return DB_STS_FAIL;
    DbLookup2* const lookup = item->GetLookup();
    if (!lookup || !g_posmem)
        return DB_STS_FAIL;
    const DbLookup2Enum* const chosen = m_database->LookupDbEnum(lookup, item->GetCurrentLong());
    if (!chosen)
        OsLogDebug(
            "pdblookupenum is NULL for the Id = %d; Value = %d. Looks like 'current' Stamp Graphic File is undefined.",
            item->GetId(), item->GetCurrentLong());
    // Copied into a string, because the table that holds the text is freed next.
    const std::string remembered = chosen ? chosen->lexicon : "";
    item->DeleteAllDefaultItems();
    item->FreeDynamicLookup2EnumTable();

    const std::vector<std::string> graphics = FindGraphics(ListFolder());
    // Three graphics give a count of 5 and the values 2, 3 and 4.
    const int count = static_cast<int>(graphics.size()) + kFirst;
    auto* const entries = static_cast<DbLookup2Enum*>(OsAlloc(count * sizeof(DbLookup2Enum)));
    bool complete = entries != nullptr;
    for (int i = 0; complete && i < count; ++i) {
        char* const text = static_cast<char*>(OsAlloc(kPath));
        complete = text != nullptr;
        if (text && i >= kFirst)
            COsString::SStrCpy(text, kPath, graphics[i - kFirst].c_str());
        // The three text fields share one allocation, so it may be freed through just one of them.
        entries[i] = {text, i >= kFirst ? i : 0, text, text};
    }
    if (!complete) {
        OsLogSerious("OsMemAlloc failed...");
        for (int i = 0; entries && i < count; ++i)
            OsFree(const_cast<char*>(entries[i].lexicon));
        OsFree(entries);
        return DB_STS_FAIL;
    }
    // Entries 0 and 1 are in the table but are not offered as items.
    for (int i = kFirst; i < count; ++i)
        item->AddDefaultItem(i);

    {
        const DbLookupUnlock unlock;
        lookup->enumcount = count;
        // From here the table belongs to the lookup and must not be freed in this method.
        lookup->enums = entries;
        lookup->dynamic = true;
    }
    item->FixDefaultReset();

    const DbLookup2Enum* const again = m_database->LookupLexiconEnum(lookup, remembered.c_str());
    int value = 0;
    // With graphics A, B and C at 2, 3 and 4 and C chosen, deleting A moves C to 3, which is found
    // by its path. If the chosen one is gone, the first item takes its place, and with no graphics
    // the value is 0.
    if (again && item->HasCurrentItem(again->value))
        value = again->value;
    else if (count > kFirst)
        value = item->GetCurrentItem(0);
    item->ForceCurrentLong(value);
    // The default follows the choice, so it can't point to a graphic that is no longer listed.
    item->SetOwnDefaultLong(value);
    return DB_STS_SUCCESS;
}

int CDbStampsImpl::CountFolderContents()
{
    if (!IsConfigured())
        return 0;
    // Counts the installed graphics that aren't hidden and the user's own. The header of each
    // candidate is read, so a call costs file access.
    return static_cast<int>(FindGraphics(UserFolder(OS_PATH_WRITEABLE_FOLDER_MODELDIR_PROFILES_USER, true)).size());
}

// Brings installed graphics back by deleting the markers and copies that stand under their names.
// With onlycheck it deletes nothing and just tells whether there is something to restore; with
// norefresh it deletes but leaves the setting and the notifications alone.
bool CDbStampsImpl::StampGraphicRestore(bool onlycheck, bool ignoreconfiguration, bool norefresh)
{
    if (!ignoreconfiguration && !IsConfigured())
        return false;
    bool found = false;
    OsFileInfo info;
    // Goes by the installed names, so a graphic that the user added under another name is not
    // touched.
    for (EOSSTS status = COsFile::FindFirst(Join(InstalledFolder(), "*").c_str(), &info); status == OS_STS_SUCCESS;
         status = COsFile::FindNext(&info)) {
        if (info.eosfiletype == OS_FILETYPE_FOLDER)
            continue;
        // What lies there under the name of an installed one is a copy of it. Any other is the user's own.
        for (const char* const ending : {"", kStampHidden}) {
            // For an installed "logo.png" this looks at "logo.png" and "logo.png_deleted".
            const std::string file = Join(MarkerFolder(), std::string(info.szName) + ending);
            if (!COsFile::Exists(file.c_str()))
                continue;
            // Set when the file exists, whatever becomes of the deletion.
            found = true;
            if (!onlycheck)
                COsFile::Delete(file.c_str(), OS_FILETYPE_FILE);
        }
    }
    COsFile::FindClose(&info);
    if (onlycheck || norefresh || !found)
        return found;
    if (CDbDatum* const file = m_database->FindDirect(DB_BIN_MACHINE, DB_ID_STAMPGRAPHICFILENAME))
        static_cast<CDbEnum*>(file)->FixDefault();
    Changed();
    return true;
}

// The public face

CDbStamps::CDbStamps(CDatabase* database) : m_pdbstampsimpl(OsNew<CDbStampsImpl>(database))
{
    // The object remains without its implementation; the methods below then return false,
    // DB_STS_FAIL or 0.
    if (!m_pdbstampsimpl)
        OsLogError("OsMemNew failed...");
}

CDbStamps::~CDbStamps()
{
    OsDelete(m_pdbstampsimpl);
}

bool CDbStamps::IsStampGraphicSizeValid(const char* file)
{
    return m_pdbstampsimpl && m_pdbstampsimpl->IsStampGraphicSizeValid(file);
}

EDBSTS CDbStamps::StampGraphicAdd(const char* xml)
{
    return m_pdbstampsimpl ? m_pdbstampsimpl->StampGraphicAdd(xml) : DB_STS_FAIL;
}

EDBSTS CDbStamps::StampGraphicDelete(const char* xml)
{
    return m_pdbstampsimpl ? m_pdbstampsimpl->StampGraphicDelete(xml) : DB_STS_FAIL;
}

EDBSTS CDbStamps::BuildListFromFolderContents(CSTAMPGRAPHICFILENAME* item)
{
    return m_pdbstampsimpl ? m_pdbstampsimpl->BuildListFromFolderContents(item) : DB_STS_FAIL;
}

int CDbStamps::CountFolderContents()
{
    return m_pdbstampsimpl ? m_pdbstampsimpl->CountFolderContents() : 0;
}

bool CDbStamps::StampGraphicRestore(bool onlycheck, bool ignoreconfiguration, bool norefresh)
{
    return m_pdbstampsimpl && m_pdbstampsimpl->StampGraphicRestore(onlycheck, ignoreconfiguration, norefresh);
}
