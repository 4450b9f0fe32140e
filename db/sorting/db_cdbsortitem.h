#pragma once
// What a rule and a group of rules have in common: an id, what may be done with them, and a table of values.

#include <span>
#include <string>

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"
#include "db/sorting/db_sortsetting.h"
#include "db/sorting/db_sorttext.h"

// A row of an item's table: a text or a number.
template <class Item>
struct DbSortField {
    constexpr DbSortField(CDbSortString Item::* member, const char* dump, DbSortSetting fixed)
        : text(member), label(dump), setting(fixed)
    {
    }
    constexpr DbSortField(CDbSortRange Item::* member, const char* dump, const char* id,
                          DbSortSetting::Source source = DbSortSetting::Sorter)
        : range(member), label(dump), setting{.id = id, .source = source}
    {
    }

    CDbSortValue& Of(Item& item) const { return text ? static_cast<CDbSortValue&>(item.*text) : item.*range; }
    std::string Current(const Item& item) const
    {
        return text ? (item.*text).GetCurrentString() : std::to_string((item.*range).GetCurrent());
    }
    // Whether the scanner lists anything for it.
    bool Exists(const Item& item) const
    {
        return text ? item.*text != "" : setting.source == DbSortSetting::Typed || (item.*range).GetMax() > 0;
    }

    CDbSortString Item::* text = nullptr;
    CDbSortRange Item::* range = nullptr;
    const char* label;  // of its line in a dump
    DbSortSetting setting;
};

class CDbSortItem {
public:
    const std::string& GetSortMgrId() const { return m_id; }
    void SetSortMgrId(int position) { m_id = DbSortId(position); }
    void SetAccessValues(EDBACCESS change, EDBACCESS moveup, EDBACCESS movedown, EDBACCESS remove);

    // A stored item that this scanner can't use: its list leaves it out once everything is read.
    bool IsUnusable() const { return m_unusable; }
    void SetUnusable(const char* element);

protected:
    CDbSortItem(CDbSorter* sorter, int position) : m_pDbSorter(sorter), m_id(DbSortId(position)) {}

    void WriteHead(std::string& out, int depth, const char* name, bool report) const;  // in a report with id and access
    // Logs a refusal. What the scanner doesn't list at all is empty.
    bool IsListed(const DbSortSetting& setting, const CDbSortString& value) const;
    static bool Refuse(const DbSortSetting& setting, const CDbSortString& value);  // that line of the log; false

    // The depth is that of the device form.
    template <class Item>
    void WriteField(std::string& out, int depth, const DbSortField<Item>& field, bool report) const
    {
        const Item& item = static_cast<const Item&>(*this);
        if (!report && !field.Exists(item))
            return;
        if (!report)
            DbSortWrite(out, depth, field.setting.id, field.Current(item));
        else if (field.range)
            m_pDbSorter->ReportRange(out, field.setting.id, item.*field.range);
        else if (field.setting.source == DbSortSetting::Typed)
            m_pDbSorter->ReportString(out, field.setting.id, item.*field.text);
        else
            m_pDbSorter->ReportEnum(out, field.setting, item.*field.text);
    }

    template <class Item, size_t Count>
    void DumpFields(const DbSortField<Item> (&fields)[Count]) const
    {
        for (const DbSortField<Item>& field : fields)
            DumpLine(field.label, field.Current(static_cast<const Item&>(*this)));
    }

    template <class Item, size_t Count>
    void ClearFields(const DbSortField<Item> (&fields)[Count])
    {
        for (const DbSortField<Item>& field : fields)
            field.Of(static_cast<Item&>(*this)).SetModified(false);
    }

    static void DumpLine(const char* label, const std::string& value);

    CDbSorter* m_pDbSorter;

private:
    template <class Item>
    friend class CDbSortList;

    std::string m_id;
    EDBACCESS m_eAccessChange = DB_ACCESS_UNDEFINED;
    EDBACCESS m_eAccessMoveUp = DB_ACCESS_UNDEFINED;
    EDBACCESS m_eAccessMoveDown = DB_ACCESS_UNDEFINED;
    EDBACCESS m_eAccessDelete = DB_ACCESS_UNDEFINED;
    // The list's marks for a cancel. They go with the item, so a delete or a move in between can't mislead it.
    bool m_added = false;
    bool m_changing = false;
    bool m_unusable = false;
};

// Where the sheets go that follow the one that matched; a patch rule and a group of barcode rules both say it.
class CDbSortFollowing {
protected:
    EOSSTS SetFollowingMode(const char* text, const char* id);
    void SetFollowingAccess(bool enabled);  // of count and destination

    CDbSortString m_followingmode;
    CDbSortRange m_followingcount;
    CDbSortString m_followingdestination;
};
