#pragma once
// How other processes are, without taking a child's exit status from its owner.

#include <sys/types.h>

enum class OsChildState {
    NotOurs,  // no child, or its status was taken already
    Running,
    Ended,
    Failed,
};

// status: as waitpid gives it.
OsChildState OsLookAtChild(pid_t pid, int* status = nullptr);

struct OsProcessFacts {
    bool lives = false;       // false also for one that has ended while its parent hasn't noticed yet
    long long starttime = 0;  // clock ticks since the system's start; tells it from a later one with the same id
};

OsProcessFacts OsGetProcessFacts(unsigned long pid);
