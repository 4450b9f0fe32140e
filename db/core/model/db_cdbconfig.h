#pragma once
// What the connected model can do: the store that the DBCONFIG resource and the scanner's report inquiry fill. A key is an
// id with the suffix of its target ("", "_adf", "_flatbed"); lists and ranges are keys with endings of their own. Unlike the
// rest of the database it may be used from every thread.

#include "db/core/db_types.h"

class CDbConfigImpl;

class CDbConfig {
public:
    explicit CDbConfig(CDatabase* database);  // loads DBCONFIG and merges what all models have in common
    ~CDbConfig();
    CDbConfig(const CDbConfig&) = delete;
    CDbConfig& operator=(const CDbConfig&) = delete;

    void Add(const char* id, EDBCONFIGTARGET target);
    void Delete(const char* id, EDBCONFIGTARGET target);
    bool Exists(const char* id, EDBCONFIGTARGET target);
    void SetString(const char* id, const char* text, EDBCONFIGTARGET target);
    const char* GetString(const char* id, EDBCONFIGTARGET target);
    void SetNumber(const char* id, int number, EDBCONFIGTARGET target);
    int GetNumber(const char* id, EDBCONFIGTARGET target);  // -1 when absent
    void RangeSetMin(const char* id, int number, EDBCONFIGTARGET target);
    void RangeSetMax(const char* id, int number, EDBCONFIGTARGET target);
    int RangeGetMin(const char* id, EDBCONFIGTARGET target);
    int RangeGetMax(const char* id, EDBCONFIGTARGET target);

    // The values of a list come in ascending byte order, each valid until its entry is deleted.
    void EnumAdd(const char* id, const char* value, EDBCONFIGTARGET target);
    void EnumDelete(const char* id, const char* value, EDBCONFIGTARGET target);
    bool EnumExists(const char* id, const char* value, EDBCONFIGTARGET target);
    const char* EnumGetFirst(const char* id, EDBCONFIGTARGET target);
    const char* EnumGetNext(const char* id, const char* previous, EDBCONFIGTARGET target);

    // The language keyword that the scanner module, or else the image-processing module, can show.
    const char* UseLanguage(bool scannermodule, EDBID_FIRMWARE firmware);
    bool LoadReportInquiry(const char* text, size_t length, bool interfaceopen, bool imageprocessing,
                           EDBID_FIRMWARE firmware);
    bool ProcessReportInquiry(const char* model, CDev* dev);
    bool ProcessReportInquiryXml(const char* prefix, const char* xml, EDBID_FIRMWARE firmware);
    const char* GetModelDb();
    void Dump();

private:
    CDbConfigImpl* m_pdbconfig;
};
