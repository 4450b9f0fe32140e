#pragma once
// One way of sorting, and what all four have in common: a switch, their texts, reading, writing and comparing them.
//
// There are three copies. The saved copy lasts for one command and is put back when that fails; the kept item of a list
// lasts from the begin of a change to its end; the profile copy tells whether the profile is modified.

#include <functional>
#include <optional>
#include <span>
#include <string>
#include <tuple>

#include "db/sorting/db_cdbsortitem.h"
#include "db/sorting/db_csortdispatch.h"

struct DbSortNames {
    EDB_SORTER_FEATURE feature;
    const char* name;  // these two in messages
    const char* title;
    const char* inquiry;  // elements
    const char* config;
    const char* enable;
};

// clang-format off
inline constexpr DbSortNames kDbSortNames[] = {
    {DB_SORTER_FEATURE_BARCODE,   "barcode",   "Barcode",   "sortbarcode",   "sortbarcodeconfig",   "sortbarcodeenable"},
    {DB_SORTER_FEATURE_MULTIFEED, "multifeed", "Multifeed", "sortmultifeed", "sortmultifeedconfig", "sortmultifeedenable"},
    {DB_SORTER_FEATURE_PATCH,     "patch",     "Patch",     "sortpatch",     "sortpatchconfig",     "sortpatchenable"},
    {DB_SORTER_FEATURE_SIZE,      "size",      "Size",      "sortsize",      "sortsizeconfig",      "sortsizeenable"},
};
// clang-format on

inline const DbSortNames& DbSortNamesOf(int feature)
{
    return kDbSortNames[feature - DB_SORTER_FEATURE_BARCODE];
}

inline std::span<const DbSortNames> DbSortSelection(int features)
{
    return {kDbSortNames, features == DB_SORTER_FEATURES_BARCODE ? 1 : std::size(kDbSortNames)};
}

class CDbSortFeature {
public:
    using Undo = std::function<void()>;  // can be called again

    virtual ~CDbSortFeature();
    CDbSortFeature(const CDbSortFeature&) = delete;
    CDbSortFeature& operator=(const CDbSortFeature&) = delete;

    const DbSortNames& GetNames() const { return m_names; }
    bool IsEnabled() const { return m_enable == "true"; }

    const char* Get(EDB_SORTER_DATATYPE kind);  // the feature keeps the text
    EOSSTS Set(EDB_SORTER_DATATYPE kind, const char* text);
    void Cleanup();  // switched off, without rules; the profile copy and the saved copy stay
    EOSSTS SaveBackupCopy(EDB_SORTER_DATATYPE kind);
    EOSSTS RestoreBackupCopy(EDB_SORTER_DATATYPE kind);
    bool IsProfileModified();
    std::function<void(bool withprofile)> KeepAll();  // the texts, too
    EOSSTS Dump(EDB_SORTER_DATATYPE kind);

    // Reads the document as the sorter's command says, unless it is parsed; then checks everything and sets every access.
    // After a failure the values are as far as it came.
    virtual EOSSTS Validate(const char* xml, bool parsed);
    std::optional<std::string> ReconstructXML(bool report);  // none when it is too long
    virtual void ClearModifiedFlags() = 0;

    // Edits of a list; here for a feature without one. A request names its item by sortmgrid.
    virtual EOSSTS BackupRule(const char* request);
    virtual EOSSTS RestoreBackupRule(const char* request);
    virtual EOSSTS ClearBackupRule(const char* request);
    virtual EOSSTS DeleteRuleOrGroup(const char* request);
    virtual EOSSTS MoveRuleGroup(const char* request, E_SORTER_CMD_ACTION action);
    virtual void EndAdd(E_SORTER_REPORTCONTEXT /*level*/, bool /*cancel*/) {}
    virtual void EndChange(E_SORTER_REPORTCONTEXT /*level*/, bool /*cancel*/) {}
    virtual void PutInOrder() {}  // after an add or a change

protected:
    // The last constructor calls Cleanup.
    CDbSortFeature(CDbSorter* sorter, EDB_SORTER_FEATURE feature, const DbSortTemplate& form);

    virtual void Initialize() = 0;  // its values but the switch
    virtual void ReadLimits();      // of its lists
    virtual Undo Keep() = 0;        // all its values, through KeepValues
    virtual EOSSTS Check() = 0;
    virtual void Write(std::string& out, bool report) = 0;
    virtual void DumpCurrent() = 0;

    template <class... Values>
    static Undo KeepValues(Values&... values)
    {
        return [places = std::tie(values...), kept = std::tuple(values...)]() mutable { places = kept; };
    }

    // Hands an element's text to its item. Of stored rules, one with a value that is refused is left out, not all of them;
    // an empty value is one that the scanner didn't list when it was stored.
    template <class Item>
    EOSSTS Read(Item& item, EOSSTS (Item::*set)(const char*), const char* text) const
    {
        if (!m_pDbSorter->IsLoading())
            return (item.*set)(text);
        if (*text && (item.*set)(text) != OS_STS_SUCCESS)
            item.SetUnusable(Item::kElement);
        return OS_STS_SUCCESS;
    }

    int GetLimit(const std::string& id);  // of a count, from the inquiry; 0 where it doesn't say
    EOSSTS SetEnable(const char* text, CDbSortString* dependent = nullptr);  // that one's access follows the switch
    void WriteValue(std::string& out, const DbSortSetting& setting, const CDbSortString& value, bool report);
    bool IsItemReport(bool report) const;  // of one group or rule: without the feature's own values
    bool IsChangesReport(bool report) const;
    EOSSTS NoteId(std::string& noted, const char* id, const CDbSortItem& item) const;
    EOSSTS Revalidate();  // after a delete or a move
    EOSSTS NoBackup(const char* item) const;
    void LogStaleBackup(const char* item) const;

    CDbSorter* const m_pDbSorter;
    CDbSortString m_enable;

private:
    bool IsBarcode() const { return m_names.feature == DB_SORTER_FEATURE_BARCODE; }
    EOSSTS ParseCurrent(const char* xml);

    const DbSortNames& m_names;
    const DbSortTemplate& m_template;
    CSortDispatch* m_dispatch = nullptr;  // from the first reading on
    std::string m_default;
    std::optional<std::string> m_current;  // as the last set left it
    std::optional<std::string> m_szProfile;
    Undo m_saved;
};
