#pragma once
// Whether a process is a child of this one and has ended, without taking its exit status from its owner.

#include <sys/types.h>

enum class OsChildState {
    NotOurs,  // no child, or its status was taken already
    Running,
    Ended,
    Failed,
};

// status: as waitpid gives it.
OsChildState OsLookAtChild(pid_t pid, int* status = nullptr);
