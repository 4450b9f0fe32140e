#pragma once
// One way of sorting. A feature is a value: a command works on it in place and keeps a copy to put back when it fails.

#include <memory>
#include <optional>
#include <string>

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"

struct DbSortNames {
    const char* name;     // "patch"
    const char* title;    // "Patch", in messages
    const char* inquiry;  // "sortpatch"
    const char* config;   // "sortpatchconfig"
    const char* enable;   // "sortpatchenable"
};

inline constexpr DbSortNames kDbSortNames[] = {
    {"barcode", "Barcode", "sortbarcode", "sortbarcodeconfig", "sortbarcodeenable"},
    {"multifeed", "Multifeed", "sortmultifeed", "sortmultifeedconfig", "sortmultifeedenable"},
    {"patch", "Patch", "sortpatch", "sortpatchconfig", "sortpatchenable"},
    {"size", "Size", "sortsize", "sortsizeconfig", "sortsizeenable"},
};

class CDbSortFeature {
public:
    static std::unique_ptr<CDbSortFeature> Create(CDbSorter* sorter, int feature);  // switched off, without rules
    virtual ~CDbSortFeature() = default;
    virtual std::unique_ptr<CDbSortFeature> Copy() const = 0;
    std::unique_ptr<CDbSortFeature> Cleanup() const;  // a new one that has only the profile copy of this

    int GetNumber() const { return m_number; }
    const DbSortNames& GetNames() const { return kDbSortNames[m_number - 1]; }

    const char* Get(EDB_SORTER_DATATYPE kind);
    EOSSTS Set(EDB_SORTER_DATATYPE kind, const char* text);
    bool IsProfileModified();
    EOSSTS Dump(EDB_SORTER_DATATYPE kind);

    // Reads the feature's element as the sorter's command says, and checks everything. 3: a value was refused, and what
    // was read before it is good.
    EOSSTS Validate(const std::string& block);
    EOSSTS Validate();
    std::optional<std::string> ReconstructXML(bool report);  // none when it is too long
    virtual void ClearModifiedFlags() { m_enable.modified = false; }

    // Edits of a list. An item is the feature's element of a request; the level is the sorter's report context.
    virtual EOSSTS BackupRule(const DbSortElement& item);
    virtual void EndAdd(E_SORTER_REPORTCONTEXT, bool /*cancel*/) {}
    virtual EOSSTS EndChange(E_SORTER_REPORTCONTEXT, bool /*cancel*/) { return OS_STS_SUCCESS; }
    virtual void CancelEdit() {}
    virtual EOSSTS DeleteRuleOrGroup(const DbSortElement& item);
    virtual EOSSTS MoveRuleGroup(const DbSortElement& item, E_SORTER_CMD_ACTION action);

protected:
    CDbSortFeature(CDbSorter* sorter, int number) : m_sorter(sorter), m_number(number) {}
    CDbSortFeature(const CDbSortFeature&) = default;

    virtual EOSSTS Read(const DbSortElement& child) = 0;  // each child of the element, the switch too once it is stored
    virtual EOSSTS Check() = 0;                           // the values, and sets every access
    virtual void Write(std::string& out, bool report) = 0;

    bool IsEnabled() const { return m_enable == "true"; }
    void WriteSwitch(std::string& out, const char* id, const CDbSortString& value, bool report);
    static EOSSTS SetPlainText(CDbSortString& value, const DbSortElement& element);  // one that no list checks

    CDbSorter* m_sorter;
    CDbSortString m_enable{"false", DB_ACCESS_ENABLED};

private:
    int m_number;
    std::string m_default;
    std::string m_current;
    std::optional<std::string> m_szProfile;
};
