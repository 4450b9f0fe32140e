#pragma once
// The graphics that can be stamped onto images: files in the installed and in the user's stamps folder.

#include "db/core/db_types.h"

class CDbStampsImpl;
class CSTAMPGRAPHICFILENAME;

class CDbStamps {
public:
    explicit CDbStamps(CDatabase* database);
    ~CDbStamps();
    CDbStamps(const CDbStamps&) = delete;
    CDbStamps& operator=(const CDbStamps&) = delete;

    bool IsStampGraphicSizeValid(const char* file);
    EDBSTS StampGraphicAdd(const char* xml);
    EDBSTS StampGraphicDelete(const char* xml);
    EDBSTS BuildListFromFolderContents(CSTAMPGRAPHICFILENAME* item);
    int CountFolderContents();
    bool StampGraphicRestore(bool onlycheck, bool ignoreconfiguration, bool norefresh);

private:
    CDbStampsImpl* m_pdbstampsimpl;
};
