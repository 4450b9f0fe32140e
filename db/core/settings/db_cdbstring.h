/*
 * Declares the string form of CDbDatum, whose values travel as a long; here that long is the
 * address of a text.
 */
#pragma once
// A text setting. Its length is limited in characters, its buffers in bytes.

#include "db/core/settings/db_cdbdatum.h"

class CDbString : public CDbDatum {
public:
    // Size of each buffer with its terminating zero, so 1023 bytes of text fit.
    static constexpr size_t kBytes = 1024;

    CDbString();
    CDbString(EDBID id, EDBBIN bin);
    ~CDbString() override = default;

    int Compare(long a, long b) override;
    virtual EDBSTS InitString(EDBID id, EDBBIN bin, EDBACCESS access, EDBDEVICEDATA devicedata, unsigned long length,
                              const char* current, const char* value, const char* previous, const char* profile);
    virtual void Reset();
    virtual EDBSTS Validate(EDBID_WINDOW window, const char* text);
    virtual EDBSTS FixAccess();
    virtual EDBSTS FixCurrent();
    virtual EDBSTS FixDefault();
    virtual void MakeXml(long text, EDBDEVICEDATA mask);
    virtual void Copy(long text);
    virtual void FixDefaultReset();
    using CDbDatum::MakeXml;

private:
    // The buffers are part of the object, and InitString registers their addresses with the base
    // class.
    char m_current[kBytes];
    char m_default[kBytes];
    char m_previous[kBytes];
    char m_profile[kBytes];
};
