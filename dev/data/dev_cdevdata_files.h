#pragma once
// The files of one scanner's data folder. Two processes may use a scanner in turn, and both write here.

#include <string>

#include "dev/dev_types.h"
#include "os/files/os_cosfile.h"

class CDatabase;

// The path of a file in the scanner's folder, which is made when it is missing.
std::string DevDataPath(CDatabase* database, EDBID_FIRMWARE firmware, const char* name);

std::string DevDataRead(const std::string& path);  // empty without the file

// In one step: readers see the former text or the new one.
EOSSTS DevDataReplace(const std::string& path, const char* text);

// Held while a file is read and changed.
class DevDataLock {
public:
    DevDataLock(CDatabase* database, EDBID_FIRMWARE firmware);
    explicit operator bool() const { return m_held; }

private:
    COsFile m_file;
    bool m_held = false;
};
