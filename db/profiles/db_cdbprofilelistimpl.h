#pragma once
// The profiles of one database, in slots: the default profile in slot 0, then the installed ones, then the user's. Every
// search runs over all slots in ascending order.

#include <map>
#include <memory>
#include <utility>

#include "db/core/db_snapshot.h"
#include "db/profiles/db_cdbprofileitem.h"
#include "db/profiles/db_cdbprofilelist.h"
#include "db/profiles/db_profilefolder.h"
#include "os/core/os_habits.h"
#include "os/files/os_sharedtext.h"

class CDbProfileListImpl {
public:
    static constexpr unsigned kSlots = 2048;

    CDbProfileListImpl(CDatabase* database, unsigned capacity);
    ~CDbProfileListImpl();
    CDbProfileListImpl(const CDbProfileListImpl&) = delete;
    CDbProfileListImpl& operator=(const CDbProfileListImpl&) = delete;

    // Headeronly: the default profile's values stay as they are in the database.
    EOSSTS Load(bool headeronly, const char* text);
    void FilterProfilesByType(const char* type);
    const char* GetCurrentProfileDirectory();
    bool IsProfileReadOnly() { return Current() && Current()->IsProfileReadonly(); }
    bool GetSyncProfileFolder() { return m_folderchanged; }
    void ClearSyncProfileFolder() { m_folderchanged = false; }
    const char* ReportProfileList();
    const char* ProfileItem(int depth);
    const char* ReportProfileItem(int depth);
    void Free();
    void Dump();

    // Other programs change the folder of the user's profiles, too. Follow takes that into the list; the settings stay as
    // they are. Whoever is going to change the folder takes a turn first: it keeps the others away while it lives, and
    // follows.
    void Follow();
    std::shared_ptr<DbProfileFolder> TakeTurn();

    // Choosing
    EOSSTS SetCurrent(const char* name);
    EOSSTS SetFirst();
    EOSSTS SetCurrentNonScanner(const char* name);
    DbChosenProfile KeepChosen() const;
    bool PutBackChosen(const DbChosenProfile& kept);
    EOSSTS Reset(bool toresource);
    void MakeCurrentNonHidden();
    void NoteCounted() { m_counted = true; }

    // Values
    EOSSTS SetCurrent(const char* group, const char* filename, unsigned size);
    bool IsProfileModified() { return Current() && Current()->IsProfileModified(); }
    void FixCurrentValueRange(EDBID id);
    EOSSTS UpdateShare(EDBID id);
    EOSSTS ResetAllProfileNotifications();

    // Editing, in a turn
    EOSSTS Create(const char* name, const char* graphicfilename);
    EOSSTS Save();
    EOSSTS Save(const char* group, char* filename, unsigned filenamesize, unsigned* size);
    EOSSTS Rename(const char* name, const char* graphicfilename);
    EOSSTS Delete(const char* next);
    EOSSTS RestoreInstalledProfiles(bool resetshare);
    const char* ReportDataFile(const char* group);

    // Packages
    EOSSTS Export(const char* package, const char* user);
    EOSSTS Import(const char* package, bool noreload, const char* user);

    CDbProfileItem* GetCurrentProfile() { return Current(); }
    CDbProfileItem* GetDatabaseResourceProfile() { return m_items[0]; }

private:
    CDbProfileItem* Current() const { return m_items[m_current]; }
    // The first profile that meets a condition; kSlots without one.
    template <class Condition>
    unsigned Find(Condition condition, unsigned end = kSlots) const
    {
        unsigned slot = 0;
        while (slot < end && !(m_items[slot] && condition(*m_items[slot])))
            ++slot;
        return slot < end ? slot : kSlots;
    }
    unsigned FindVisible() const
    {
        return Find([](const CDbProfileItem& item) { return !item.IsProfileHidden(); });
    }

    unsigned FindNamed(const char* name) const;  // the one that an application means

    // A file of the user's folder, as it was when it was read.
    struct File {
        OsFileStamp stamp;
        bool damaged = false;
        bool own = false;  // of the process's user
        size_t place = 0;  // in the list
    };
    using Files = std::map<std::string, File>;
    // Which states of the current profile and of the machine's own values the database has got.
    using Revisions = std::pair<unsigned, unsigned>;

    bool HasChosen() const { return m_applied != Revisions{}; }
    bool SkipsInstalled() const;
    unsigned FindFirst() const;  // the current profile before one has been chosen

    void FirstRunCopy();
    CDbProfileItem* NewItem(EOSCFGPATHMODE pathmode, const char* filename, const char* graphicfilename = nullptr);
    // Fills the next slot. Answers 1 only when no profile can be made at all; one that doesn't load is left out.
    EOSSTS LoadFile(unsigned& next, const char* filename, CDbProfileItem*& loaded);
    EOSSTS LoadInstalled(unsigned& next);
    EOSSTS ConvertFormerFamily();
    EOSSTS Reload();

    std::shared_ptr<DbProfileFolder> LockFolder();
    void FollowFolder();
    void ReadFolder();
    bool ReadFile(const std::string& path, File& file);
    // Another program has deleted or damaged it; the current profile stays all the same.
    bool IsGone(const CDbProfileItem& item) const;
    void RemoveMissing();
    void Sort();
    unsigned FindInstalled(const CDbProfileItem& version) const;
    static void StandIn(CDbProfileItem& version, CDbProfileItem& installed);
    void TellApart();
    void FollowLanguage();
    void KeepNumber(CDbProfileItem& item);

    EOSSTS CheckNewName(const char* name) const;
    EOSSTS CheckRename(const char* name, const char* graphicfilename);
    bool IsOnlySharedModified() const;
    // A profile of the user's own or, when the current one is an installed profile, his version of that. It then keeps the
    // name unless it gets another one.
    struct NewProfile {
        const char* name = nullptr;
        const char* graphicfilename = nullptr;
        CDbProfileItem* installed = nullptr;
        bool withsettings = true;  // those of the database, not the installed profile's
        bool hidden = false;       // the installed profile is deleted
    };
    EOSSTS CreateFile(const NewProfile& wanted);
    EOSSTS SaveCurrent();
    EOSSTS SaveShare();
    void RemoveSlot(unsigned slot);

    Revisions GetRevisions() const { return {Current()->GetRevision(), m_items[0]->GetRevision()}; }
    EOSSTS Choose(unsigned slot);
    EOSSTS ApplyCurrent();
    EOSSTS FixApplied();  // what follows every choice of a profile
    void FixSheetHeight();
    void FollowLimits(bool whole);
    void PutBackStart(bool all);

    CDatabase* const m_database;
    OsPtr<char> m_loadtext;  // the task that opened the session
    COsXmlTask* m_report;    // every report of the list and of its items
    unsigned m_current = 0;
    CDbProfileItem* m_items[kSlots] = {};
    bool m_loadedbutnotset = false;  // no profile has been applied since the load
    DbSnapshot m_start;  // as the session found the settings: the rules have worked them out from the model's defaults
    bool m_folderchanged = false;
    Files m_files;
    OsFileStamp m_folder;
    bool m_full = false;  // one more of the user's own profiles would be left out of the list
    int m_language = 0;   // in which the profiles were told apart
    std::weak_ptr<DbProfileFolder> m_turn;
    Revisions m_applied = {};
    bool m_counted = false;      // choosing the current profile again changes numbers
    std::string m_filteredtype;  // of the profiles that this scanner can't use
};
