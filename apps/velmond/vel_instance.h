#pragma once
// Whose service a process is, and that he has one only.

#include <memory>
#include <string>
#include <vector>

#include "os/core/threads/os_cossync.h"
#include "os/files/os_sharedpath.h"

// A service that root starts for somebody begins anew as that user, before it makes or reads anything of his: then nothing
// of root's stays open. So it returns only to a process that has the right rights already, or, with false, to one that can't
// get them and must end. It comes before the services of the framework.
bool VelBecomeUser(char* const* arguments);

// What tells other processes that this user's instance runs, for as long as it lives.
struct VelInstance {
    OsOpenedFile lock;  // private to its user; whoever holds the lock is the instance
    COsSync event;
};

// Null when another process is this user's instance. One whose buttons' programs can open no window gives way to one that a
// desktop starts.
std::unique_ptr<VelInstance> VelClaimInstance();
