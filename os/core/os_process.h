#pragma once
// Other processes: the plain start of one, and how they are, without taking a child's exit status from its owner.

#include <spawn.h>
#include <sys/types.h>

#include "os/core/os_guards.h"

// posix_spawnp with this process's environment: 0, or the error. The arguments begin with the program and end with a null.
int OsStartProgram(pid_t& child, const char* const* arguments, const posix_spawn_file_actions_t* actions = nullptr,
                   const posix_spawnattr_t* attributes = nullptr);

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

// A descriptor that becomes readable when the process, whoever's it is, has ended. None when it is gone already, or on an
// old kernel.
OsDescriptor OsWatchProcess(unsigned long pid);
