#pragma once
// Sheets that were fed together go to a tray of their own.

#include "db/sorting/db_cdbsortfeature.h"

class CDbSortMultifeed final : public CDbSortFeature {
public:
    explicit CDbSortMultifeed(CDbSorter* sorter);

    // It has no edits that would have read its values before: a document is always read.
    EOSSTS Validate(const char* xml, bool) override { return CDbSortFeature::Validate(xml, /*parsed=*/!xml); }
    void ClearModifiedFlags() override;

private:
    OS_XML_HANDLER(CDbSortMultifeed, EnterSortmultifeedconfig);
    OS_XML_HANDLER(CDbSortMultifeed, ExitSortmultifeedconfig);
    OS_XML_HANDLER(CDbSortMultifeed, EnterSortmultifeedconfigSortmultifeedenable);
    OS_XML_HANDLER(CDbSortMultifeed, EnterSortmultifeedconfigSortmultifeedpaperdestination);

    EOSSTS SetSortMultifeedEnable(const char* text) { return SetEnable(text, &m_destination); }
    EOSSTS SetSortMultifeedPaperDestination(const char* text);
    const char* GetSortMultifeedEnable() const { return m_enable.GetCurrentString(); }
    const char* GetSortMultifeedPaperDestination() const { return m_destination.GetCurrentString(); }

    void Initialize() override;
    Undo Keep() override { return KeepValues(m_enable, m_destination); }
    EOSSTS Check() override { return OS_STS_SUCCESS; }  // the tray is the scanner's to judge
    void Write(std::string& out, bool report) override;
    void DumpCurrent() override;

    CDbSortString m_destination;
};
