#pragma once
// A numeric setting with limits and a step. A step of 0 means one single value.

#include "db/core/settings/db_cdbdatum.h"

class CDbRange : public CDbDatum {
public:
    CDbRange();
    CDbRange(EDBID id, EDBBIN bin);
    ~CDbRange() override = default;

    int Compare(long a, long b) override;
    virtual EDBSTS InitRangeLong(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, int current, int min,
                                 int max, int step, int value, int defaultmin, int defaultmax, int defaultstep);
    virtual int GetMin();
    virtual int GetMax();
    virtual int GetStep();
    virtual int GetDefaultMin();
    virtual int GetDefaultMax();
    virtual int GetDefaultStep();
    virtual void Reset();
    virtual EDBSTS SetCurrent(int current, int min, int max, int step);
    virtual EDBSTS SetDefault(int value, int min, int max, int step);
    virtual EDBSTS Validate(EDBID_WINDOW window, int value);
    virtual EDBSTS FixAccess();
    virtual EDBSTS FixCurrent();
    virtual EDBSTS FixDefault();
    virtual void MakeXml(long value, EDBDEVICEDATA mask);
    virtual void Copy(long value);
    virtual void FixDefaultReset();
    using CDbDatum::MakeXml;
    void CopyState(DbStateCopy& copy) override;

    // A rule that has put its value in the place of the user's tells that one, which counts until another is set.
    void KeepUsersLong(int value) { m_users = {value, GetCurrentLongNoCallback()}; }
    int GetUsersLong() override;
    int MatchAcrossBins();

private:
    struct Limits {
        int32_t min, max, step;
        bool operator==(const Limits&) const = default;
    };
    Limits m_current;
    Limits m_default;
    struct {
        int32_t value, replacement;
    } m_users = {};
};
