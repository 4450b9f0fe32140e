#pragma once
// Sheets that were fed together go to a tray of their own.

#include "db/sorting/db_cdbsortfeature.h"

class CDbSortMultifeed final : public CDbSortFeature {
public:
    explicit CDbSortMultifeed(CDbSorter* sorter)
        : CDbSortFeature(sorter, DB_SORTER_FEATURE_MULTIFEED),
          m_destination(sorter->GetDefaultDestination(), DB_ACCESS_DISABLED)
    {
    }

    std::unique_ptr<CDbSortFeature> Copy() const override { return std::make_unique<CDbSortMultifeed>(*this); }
    void ClearModifiedFlags() override { m_enable.modified = m_destination.modified = false; }

private:
    static constexpr DbSortChoice kDestination = {"sortmultifeedpaperdestination", kDbSortTrays};

    EOSSTS Read(const DbSortElement& child) override
    {
        m_destination.modified |= child.name == GetNames().enable;  // its access follows
        return child.name == kDestination.id ? SetPlainText(m_destination, child) : OS_STS_SUCCESS;
    }

    EOSSTS Check() override
    {
        m_destination.access = DbSortEnabled(IsEnabled());
        return OS_STS_SUCCESS;
    }

    void Write(std::string& out, bool report) override
    {
        if (report) {
            m_sorter->ReportEnum(out, {GetNames().enable}, m_enable);
            m_sorter->ReportEnum(out, kDestination, m_destination);
        } else {
            DbSortWrite(out, 1, GetNames().enable, m_enable);
            DbSortWrite(out, 1, kDestination.id, m_destination);
        }
    }

    CDbSortString m_destination;
};
