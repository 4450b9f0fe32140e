#pragma once
// The rules that route sheets to the output trays by barcode, multifeed, patch code or length.

#include "db/core/db_types.h"

enum EDB_SORTER_FEATURE : int32_t {
    DB_SORTER_FEATURE_BARCODE = 1,
    DB_SORTER_FEATURE_MULTIFEED = 2,
    DB_SORTER_FEATURE_PATCH = 3,
    DB_SORTER_FEATURE_SIZE = 4,
};

// Where several features can be meant at once.
inline constexpr int DB_SORTER_FEATURES_BARCODE = 0x10000000;
inline constexpr int DB_SORTER_FEATURES_ALL = 0x30000000;

enum EDB_SORTER_DATATYPE : int32_t {
    DB_SORTER_DATATYPE_INQUIRY = 1,
    DB_SORTER_DATATYPE_CURRENT = 3,
    DB_SORTER_DATATYPE_BACKUP = 4,
};

class CDbSorter {
public:
    explicit CDbSorter(CDatabase* database);
    ~CDbSorter();
    CDbSorter(const CDbSorter&) = delete;
    CDbSorter& operator=(const CDbSorter&) = delete;

    EOSSTS Set(int feature, EDB_SORTER_DATATYPE kind, const char* xml);
    const char* Get(EDB_SORTER_FEATURE feature, EDB_SORTER_DATATYPE kind, bool flag);
    char* GetAll(EDB_SORTER_DATATYPE kind, bool flag);
    EOSSTS Clear(int feature);
    EOSSTS SaveProfile();
    bool IsProfileModified();
    EOSSTS LoadSorterDbConfig();
    EOSSTS UpdateReportInquiry(COsXmlTask* task);
    bool FeatureExists(int feature);
    char* ReconstructXML(int feature, bool flag);  // released by the caller
    const char* GetFeatureName(int feature);
};
