#define OS_UNIT "os_cosfile"

// The console editor isn't built yet.

#include "os/files/os_cosfile.h"

void COsFile::EditLineCleanup() {}

void COsFile::CleanStatic() {}

void COsFile::Shutdown() {}
