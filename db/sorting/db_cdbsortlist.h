#pragma once
// A list of rules or of groups, with what an edit must be able to undo. An item's id is its position.

#include <algorithm>
#include <optional>
#include <vector>

#include "db/sorting/db_cdbsortitem.h"

template <class Item>
class CDbSortList {
public:
    auto begin() { return m_items.begin(); }
    auto end() { return m_items.end(); }
    auto begin() const { return m_items.begin(); }
    auto end() const { return m_items.end(); }
    int Count() const { return static_cast<int>(m_items.size()); }
    bool IsFull() const { return Count() >= m_limit; }
    void SetLimit(int limit) { m_limit = limit; }

    // Back to the start; the limit stays.
    void Clear()
    {
        const int limit = m_limit;
        *this = {};
        m_limit = limit;
    }

    // Null where there is none. An item stays where it is until the list changes.
    Item* At(int position) { return position >= 0 && position < Count() ? &m_items[position] : nullptr; }
    Item* Find(std::string_view id) { return At(DbSortPosition(id)); }
    Item* FindOrLast(std::string_view id) { return id.empty() ? At(Count() - 1) : Find(id); }

    const std::string& GetSelected() const { return m_selected; }
    void Select(const std::string& id) { m_selected = id; }

    // Tentative: by an add, whose cancel takes it away again.
    Item* Append(Item item, bool tentative)
    {
        item.SetSortMgrId(Count());
        item.m_added = tentative;
        Select(item.GetSortMgrId());
        return &m_items.emplace_back(std::move(item));
    }

    void Delete(int position)
    {
        m_items.erase(begin() + position);
        Renumber();
        if (Count() > 0)
            Select(DbSortId(std::min(position, Count() - 1)));
    }

    // After stored items were read, of any number.
    void LeaveOutUnusable()
    {
        int used = 0;
        for (Item& item : m_items)
            if (!item.IsUnusable() && ++used > m_limit)
                item.SetUnusable(Item::kElement);
        std::erase_if(m_items, [](const Item& item) { return item.IsUnusable(); });
        Renumber();
        Select(DbSortId(std::max(Count() - 1, 0)));
    }

    void Swap(int one, int other)
    {
        std::swap(m_items[one], m_items[other]);
        Renumber();
    }

    // The selection follows its item.
    template <class Predicate>
    void MoveToEnd(Predicate last)
    {
        std::stable_partition(begin(), end(), [&](const Item& item) { return !last(item); });
        const auto selected = std::ranges::find(m_items, m_selected, &Item::GetSortMgrId);
        const int position = static_cast<int>(selected - begin());
        Renumber();
        if (position < Count())
            Select(DbSortId(position));
    }

    void EndAdd(bool cancel)
    {
        for (int position = Count() - 1; position >= 0; --position)
            if (std::exchange(m_items[position].m_added, false) && cancel)
                Delete(position);
    }

    bool IsChanging() const { return m_kept.has_value(); }
    void BeginChange(Item& item)
    {
        m_kept = item;
        item.m_changing = true;
    }
    void EndChange(bool cancel)
    {
        for (Item& item : m_items) {
            if (std::exchange(item.m_changing, false) && cancel) {
                m_kept->m_id = item.m_id;
                m_kept->m_added = item.m_added;
                item = *m_kept;
            }
        }
        m_kept.reset();
    }

    // Adding: the item that filled the list is still being made, and the editor keeps its button until that has an id.
    void SetAccess(bool enabled, bool adding, EDBACCESS list, EDBACCESS move)
    {
        m_eAccessAdd = DbSortEnabled(enabled && (adding || !IsFull()));
        m_eAccessList = list;
        m_eAccessMove = move;
    }

    void ReportAccess(CDbSorter* sorter, std::string& out, int depth) const
    {
        DbSortOpen(out, depth, "sortmgraccessitemlist");
        DbSortWrite(out, depth + 1, "sortmgridselected", m_selected);
        sorter->ReportAccess(out, depth + 1, "sortmgraccesslist", m_eAccessList);
        sorter->ReportAccess(out, depth + 1, "sortmgraccessadd", m_eAccessAdd);
        sorter->ReportAccess(out, depth + 1, "sortmgraccessmove", m_eAccessMove);
        DbSortClose(out, depth, "sortmgraccessitemlist");
    }

    // Only: the id of the one item to write, empty for the last; null for all.
    void Write(std::string& out, bool report, const std::string* only)
    {
        for (Item& item : m_items)
            if (!only || &item == FindOrLast(*only))
                item.ReconstructXML(out, report);
    }

    void ClearModifiedFlags() { std::ranges::for_each(m_items, &Item::ClearModifiedFlags); }
    void Dump() const { std::ranges::for_each(m_items, &Item::Dump); }

private:
    void Renumber()
    {
        for (int position = 0; position < Count(); ++position)
            m_items[position].SetSortMgrId(position);
    }

    std::vector<Item> m_items;
    std::optional<Item> m_kept;  // the item of an open change, as it was
    int m_limit = 0;
    std::string m_selected = "0";
    EDBACCESS m_eAccessList = DB_ACCESS_DISABLED;
    EDBACCESS m_eAccessAdd = DB_ACCESS_DISABLED;
    EDBACCESS m_eAccessMove = DB_ACCESS_DISABLED;
};
