#pragma once
// A list of rules or of groups, with what an edit must be able to undo. An item's id is its position.

#include <algorithm>
#include <optional>
#include <vector>

#include "db/sorting/db_cdbsorter.h"
#include "db/sorting/db_cdbsortvalue.h"

template <class Item>
class CDbSortList {
public:
    std::vector<Item> items;
    size_t selected = 0;
    EDBACCESS accesslist = DB_ACCESS_DISABLED;
    EDBACCESS accessadd = DB_ACCESS_DISABLED;
    EDBACCESS accessmove = DB_ACCESS_DISABLED;

    // No id means the last item.
    std::optional<size_t> Find(const std::string& id) const
    {
        const std::optional<size_t> position = id.empty() ? items.size() - 1 : DbSortPosition(id);
        return position && *position < items.size() ? position : std::nullopt;
    }
    bool IsFull(int limit) const { return std::ssize(items) >= limit; }

    Item& Append(Item item, bool undoable)
    {
        selected = items.size();
        if (undoable)
            m_appended = selected;
        return items.emplace_back(std::move(item));
    }

    void Delete(size_t position)
    {
        items.erase(items.begin() + static_cast<ptrdiff_t>(position));
        for (std::optional<size_t>* const mark : {&m_appended, &m_changed})
            if (*mark == position)
                mark->reset();
            else if (*mark > position)
                --**mark;
        if (!items.empty())
            selected = std::min(position, items.size() - 1);
    }

    void Swap(size_t one, size_t other)
    {
        std::swap(items[one], items[other]);
        for (std::optional<size_t>* const mark : {&m_appended, &m_changed})
            if (*mark == one || *mark == other)
                *mark = one + other - **mark;
    }

    void EndAdd(bool cancel)
    {
        if (cancel && m_appended)
            Delete(*m_appended);
        m_appended.reset();
    }

    bool IsChanging() const { return m_changed.has_value(); }
    void BeginChange(size_t position)
    {
        m_changed = position;
        m_kept.assign(1, items[position]);
    }
    void EndChange(bool cancel)
    {
        if (cancel && m_changed)
            items[*m_changed] = m_kept.front();
        m_changed.reset();
        m_kept.clear();
    }

    void ReportAccess(CDbSorter* sorter, std::string& out, int depth) const
    {
        DbSortOpen(out, depth, "sortmgraccessitemlist");
        DbSortWrite(out, depth + 1, "sortmgridselected", DbSortId(selected));
        sorter->ReportAccess(out, depth + 1, "sortmgraccesslist", accesslist);
        sorter->ReportAccess(out, depth + 1, "sortmgraccessadd", accessadd);
        sorter->ReportAccess(out, depth + 1, "sortmgraccessmove", accessmove);
        DbSortClose(out, depth, "sortmgraccessitemlist");
    }

private:
    std::optional<size_t> m_appended;  // by the open add
    std::optional<size_t> m_changed;   // by the open change
    std::vector<Item> m_kept;          // that one, as it was
};

// The head of an item's report: its id and what may be done with it.
inline void DbSortReportItem(CDbSorter* sorter, std::string& out, size_t position, EDBACCESS up, EDBACCESS down)
{
    DbSortWrite(out, 2, "sortmgrid", DbSortId(position));
    DbSortOpen(out, 2, "sortmgraccessitem");
    sorter->ReportAccess(out, 3, "sortmgraccesschange", DB_ACCESS_ENABLED);
    sorter->ReportAccess(out, 3, "sortmgraccessdelete", DB_ACCESS_ENABLED);
    sorter->ReportAccess(out, 3, "sortmgraccessmoveup", up);
    sorter->ReportAccess(out, 3, "sortmgraccessmovedown", down);
    DbSortClose(out, 2, "sortmgraccessitem");
}
