#pragma once
// One setting of the scanner: a capability in one bin of one scan window. Its kind (CDbEnum, CDbRange, CDbString) adds the
// allowed values; the capability items derive from the kinds.
//
// All settings of the process stand in one table. Window 0 holds the items themselves; windows 1 to 10 hold plain
// CDbDatum copies of the window-level settings, with values of their own but without a kind: never cast those, ask the
// item of window 0.

#include <atomic>

#include "db/core/db_lookup2.h"
#include "db/core/db_types.h"

class CDbNotify;
class DbStateCopy;

// The writer into which every MakeXml puts its arguments.
struct DbMakeXml {
    COsXmlTask* task;
};

struct DbDatumCommon {
    CDbDatum* slot[kDbWindows][kDbIds][kDbBins];
    CDatabase* database;
    CDbNotify* notify;
    CDbDatum* fallback;  // what DbDatumFindQuick answers for an empty slot
    uint32_t state;      // EDBSTATE bits
    DbMakeXml* makexml;
    CDbDatum* modified;  // the setting whose change started the running cycle
    int32_t windows;
    bool languagesregistered;  // the scanner's languages are known to the process
    bool languageapplied;      // and the one chosen is in use
};

class CDbDatum {
public:
    CDbDatum();
    CDbDatum(EDBID id, EDBBIN bin);
    CDbDatum(EDBID id, EDBBIN bin, CDbDatum* datum);
    CDbDatum(EDBID_WINDOW window, EDBID id, EDBBIN bin);  // a copy of the window-0 setting, which may be missing
    virtual ~CDbDatum();
    CDbDatum(const CDbDatum&) = delete;
    CDbDatum& operator=(const CDbDatum&) = delete;

    // Non-zero when b counts as different from a for the marks of differing sides and images. Texts come as pointers.
    virtual int Compare(long a, long b);

    // The table
    static DbDatumCommon* ms_pdatumcommon;
    static void InitStatic(bool rearm);
    void InitCDbDatum(EDBID id, EDBBIN bin, CDbDatum* datum);
    static void Shutdown();
    static void SetDatabase(CDatabase* database);
    static CDbNotify* GetDbNotify();
    static CDbDatum* DbDatumFind(int window, int id, int bin);
    static CDbDatum* DbDatumFindQuick(int window, int id, int bin);
    static CDbDatum* DbDatumFindFirst();
    static CDbDatum* DbDatumFindNext(CDbDatum* datum);
    static CDbDatum* DbDatumFindFirstIgnoreAccess();
    static CDbDatum* DbDatumFindNextIgnoreAccess(CDbDatum* datum);
    static CDbDatum* DbDatumFindFirstInBin(EDBBIN bin);
    static CDbDatum* DbDatumFindNextInBin(CDbDatum* datum);
    static void SetDbState(EDBSTATE state);
    static void ClearDbState(EDBSTATE state);
    static bool TestDbState(EDBSTATE state) { return (State().load(std::memory_order_relaxed) >> state & 1) != 0; }
    static CDbDatum* GetModified();
    static void ClearModified();

    // What it is
    EDBID_WINDOW GetWindow() const { return m_window; }
    EDBID GetId() const { return m_id; }
    EDBBIN GetBin() const { return m_bin; }
    const char* GetName() const { return m_name; }  // the symbol without "DB_ID_"
    EDBDATATYPE GetDataType() const { return m_datatype; }
    EDBCONTAINERTYPE GetContainerType() const { return m_containertype; }
    DbLookup2* GetLookup() const { return m_lookup; }
    void SetIdentity(EDBID id, EDBBIN bin, const char* name);
    void SetLookup(DbLookup2* lookup) { m_lookup = lookup; }
    CDbDatum* Base() const { return ms_pdatumcommon->slot[0][m_id][m_bin]; }  // the item of window 0

    EDBSTS InitDatumLong(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, int current, int value);
    EDBSTS InitDatumString(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, size_t length, char* current,
                           char* value, char* previous, char* profile);

    // An application has named this image and given it a value, which cut a link between the sides: a change of the other
    // side leaves it alone. Of "windowtag": the application has named an image by that setting.
    bool HasOwnValue() const { return m_ownvalue != 0; }
    void SetHasOwnValue(bool own) { m_ownvalue = own; }

    EDBACCESS GetAccess() const;
    EDBACCESS SetAccess(EDBACCESS access);  // the former one
    bool IsModifiable() const;
    EDBDEVICEDATA GetDeviceData() const;
    static EDBBIN GetBinOtherSide(EDBBIN bin);
    static EDBBIN GetBinSameSide(EDBBIN bin);

    EDBSTS RegisterCallback(EDBCALLBACK kind, DbCallback callback, void* user);
    void Load();
    void DeviceUpdate();
    bool IsToldByScanner() const;  // it isn't the user's
    bool LivesInScanner() const;   // the scanner gets each new value at once
    void SendToScanner();
    void TakeBack();  // the former value, without a word

    // Long values
    int GetCurrentLong();                                    // asks the scanner first, when a callback is registered
    virtual int GetUsersLong() { return GetCurrentLong(); }  // also while a rule has put another value in its place
    int GetCurrentLongNoCallback() const { return Current().load(std::memory_order_relaxed); }
    int GetOwnDefaultLong() const { return m_long.value; }
    int GetPreviousLong() const { return m_long.previous; }
    int GetProfileLong() const { return m_long.profile; }
    void SetOwnDefaultLong(int value) { m_long.value = value; }
    void SetProfileLong(int value) { m_long.profile = value; }
    EDBSTS SetCurrentLong(int value);
    EDBSTS ForceCurrentLong(int value);
    void SetCurrentLongSimple(int value) { Current().store(value, std::memory_order_relaxed); }
    void CopyCurrentLong(int value);
    void MarkCopied();  // what a copy changed counts like any other change
    void FixDefaultResetLong(int value);

    // Texts
    const char* GetCurrentString();
    const char* GetCurrentStringNoCallback() const;
    const char* GetDefaultString() const;
    const char* GetPreviousString() const;
    const char* GetProfilesString() const;
    EDBSTS SetCurrentString(const char* text);
    EDBSTS ForceCurrentString(const char* text);
    void SetCurrentStringSimple(const char* text);
    void CopyCurrentString(const char* text);
    void FixDefaultResetString(const char* text);
    EDBSTS SetDefaultString(const char* text);
    void UpdateProfilesString();
    size_t GetSizetMaxString() const { return m_datatype == DB_DATATYPE_STRING ? m_string.length : 0; }
    EDBSTS SetSizetMaxString(size_t length);

    virtual void CopyState(DbStateCopy& copy);  // all that commands and rules change
    void SetModified();
    bool WasModified() const;
    bool WasModifiedWindow() const;

    EDBSTS FixDefault();
    // With a name: that argument, its value read as text. Without: under the capability's keyword, in its own form.
    void MakeXml(long value, EDBDEVICEDATA mask, const char* name);
    void FreeDynamicLookup2EnumTable();

protected:
    bool IsWanted(EDBDEVICEDATA mask) const;  // whether a device-settings document of that mask holds this setting
    // Into the make-XML task; as CDATA when asked to, or when the value holds markup.
    void AddToDocument(const char* name, const char* value, bool cdata);
    void MarkProfileDifference(bool differs);

    EDBCONTAINERTYPE m_containertype;

private:
    // One command at a time changes the settings, but threads of the device session read these meanwhile.
    static std::atomic_ref<uint32_t> State() { return std::atomic_ref(ms_pdatumcommon->state); }
    std::atomic_ref<int32_t> Current() const { return std::atomic_ref(const_cast<int32_t&>(m_long.current)); }
    std::atomic_ref<EDBACCESS> Access() const { return std::atomic_ref(const_cast<EDBACCESS&>(m_access)); }

    void Clear();
    EDBSTS CheckText(const char* text) const;
    void Call(EDBCALLBACK kind);
    void MarkTwinDifferences(long value);
    bool DiffersInTwin(EDBBIN twin, long value) const;
    long CurrentAsLong() const;
    const char* TextOf(char* text) const;

    EDBID_WINDOW m_window;
    EDBID m_id;
    EDBBIN m_bin;
    const char* m_name;
    EDBDATATYPE m_datatype;
    EDBDEVICEDATA m_devicedata;
    EDBACCESS m_access;
    int32_t m_ownvalue = 0;
    DbLookup2* m_lookup;
    union {
        struct {
            int32_t current, value, previous, profile;  // value: the default
        } m_long;
        struct {
            size_t length;  // most characters
            char *current, *value, *previous, *profile;
        } m_string;
    };
    DbCallback m_callback[DB_CALLBACK_LOAD];
    void* m_user[DB_CALLBACK_LOAD];
};

// The setting as DbDatumFind has it, when the model supports it; else null.
CDbDatum* DbFindSupported(int window, int id, int bin);
// Its current value, else the given one.
int DbSupportedValue(int window, int id, int bin, int otherwise = 0);

// Whether the model makes that image of a sheet.
bool DbHasImage(int bin);
