#pragma once
// The driver's entry point for scanning applications: one task document in, one reply out. The reply belongs to the library
// and stands until the thread's next call.

extern "C" const char* DriverEntry(const char* task);

// The same for what is kept on the disk: history, profiles and logs. It needs no scanner, and no open DriverEntry.
extern "C" const char* DataEntry(const char* task);

// The same for events: scanners that come and go, and their buttons. It only hands each task on to the model's device-event
// library, whose reply stands until the next call of any thread. The application's callback must not call it.
extern "C" const char* DeviceEvent(const char* task);
