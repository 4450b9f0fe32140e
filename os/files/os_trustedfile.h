#pragma once
// Files that name programs to start: those ending in ".buttons" and ".events". They lie where every user can write, so one
// counts only when it is trusted: a regular file of root or of the user whom the program would run as (in a root process:
// the logged-in user), which neither group nor others can write, which is no program, and into which the suite hasn't
// written under another name (the stamp of os_sharedpath.h). Every thread may call these.

#include <string>
#include <string_view>

#include "os/core/os_def.h"
#include "os/files/os_sharedpath.h"

// Whether only root and the process's own user can have written what stands in the file. This process takes the settings
// that name a library or a program from no other.
bool OsIsOwnFile(const OsOpenedFile& file);

bool OsIsProgramNamingFile(std::string_view path);

// OS_STS_FILE_NOTFOUND for a missing file and, with a line in the log, for one that isn't trusted. Neither is a buttons file
// whose root isn't <ocpbuttons>: it may be a renamed events file, whose text a peer wrote. A negative time-out
// reads without the lock. The rights are those of everybody but its owner.
EOSSTS OsReadTrustedFile(const char* path, std::string& text, int locktimeout, mode_t* rights = nullptr);

// Writes in place. A file that isn't trusted is deleted first, because somebody may still hold it open; so is an events file
// that we can't write. COsFile::WriteFile does this by itself for such names.
EOSSTS OsWriteTrustedFile(const char* path, std::string_view text, bool flush, int locktimeout, mode_t rights = 0044);
