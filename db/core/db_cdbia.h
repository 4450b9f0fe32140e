#pragma once
// Rules of the image address: what the indexing, batch, patch and image-address settings allow and how they follow each
// other.

#include "db/core/db_types.h"

class CDbIaImpl;

// A front end that stores settings one by one can ask to have nothing checked that belongs together.
bool DbAreChecksSkipped();

class CDbIa {
public:
    explicit CDbIa(CDatabase* database);
    ~CDbIa();
    CDbIa(const CDbIa&) = delete;
    CDbIa& operator=(const CDbIa&) = delete;

    EDBSTS FixDefault(CDbDatum* datum);
    EDBSTS FixCurrent(CDbDatum* datum);
    EDBSTS FixAccess(CDbDatum* datum);
    EDBSTS Validate(CDbDatum* datum, EDBID_WINDOW window, const char* text);
    EDBSTS Validate(CDbDatum* datum, EDBID_WINDOW window, long value);
    void MakeXml(CDbDatum* datum, long value, EDBDEVICEDATA mask);

private:
    CDbIaImpl* m_pdbiaimpl;
};
