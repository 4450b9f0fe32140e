#pragma once
// The process's one environment. The C library lets a change invalidate what another thread reads, so every read and every
// change of ours is made under one lock. Starting a program with this environment is a read.

#include <unistd.h>

#include <memory>
#include <string>
#include <utility>
#include <vector>

// Each copy of the framework would have its own mutex. This is one of those that the C++ library keeps, by address, for the
// atomic operations on shared pointers: the same for all copies, and it outlives them. Nothing is logged while it is held.
class OsEnvironmentLock {
    std::_Sp_locker m_lock{&environ};
};

std::string OsCfgEnvText(const char* name);  // empty when it isn't set
void OsCfgEnvRemove(const char* prefix);     // every variable whose name begins so, in any case

using OsVariables = std::vector<std::pair<std::string, std::string>>;  // names and values

// The variables that hand the services arguments to a child. This process's own stay as they are.
OsVariables OsCfgArgumentsForChild();
