#pragma once
// Which settings changed, and how. Nothing is called back: writers record marks, the command processing walks and clears
// them.

#include "db/core/db_types.h"

class CDbNotifyImpl;

class CDbNotify {
public:
    CDbNotify();
    ~CDbNotify();
    CDbNotify(const CDbNotify&) = delete;
    CDbNotify& operator=(const CDbNotify&) = delete;

    EDBSTS Set(EDBNOTIFY kinds, CDbDatum* datum);
    EDBSTS Reset(EDBNOTIFY kinds, CDbDatum* datum);
    void SetAll(EDBNOTIFY kinds);
    void ResetAll(EDBNOTIFY kinds);

    // These look at one kind: the first bit present in the order value, access, constraint, profiles, sides, images.
    CDbDatum* Get(EDBNOTIFY kind, EDBID_WINDOW window, EDBBIN bin, EDBID id);
    CDbDatum* GetFirst(EDBNOTIFY kind);
    CDbDatum* GetNext(EDBNOTIFY kind, CDbDatum* datum);

    int GetSidesCount();
    int GetImagesCount();

private:
    CDbNotifyImpl* m_pdbnotifyimpl;
};
