#pragma once
// The driver's entry point for scanning applications: one task document in, one reply out. The reply belongs to the library
// and stands until the thread's next call.

extern "C" const char* DriverEntry(const char* task);
