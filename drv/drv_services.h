#pragma once
// The framework's services, shared by the library's entry points through one count. They start once per load of the
// library: after the last release a further acquisition is refused.

bool DrvServicesAcquire(const char* task);  // task: the interfaceopen that asks for them, or null
void DrvServicesRelease();

// Whether a program forked while it had them. The child has copies of their sockets and locks, and none of their threads.
bool DrvServicesAreOfAnotherProcess();

// After a failed open: without a data folder there is no log to tell it, so the log of last resort does.
void DrvServicesCheckDataFolder();
