#pragma once
// A library with the entry point DeviceEvent: the service's `device`, or a model's `deviceevent`.

#include <functional>
#include <string>

#include "os/files/os_cosfile.h"

class COsXmlTask;

// One thread at a time. It is unloaded without a closing task when it goes.
class OsEventLibrary {
public:
    using Arguments = std::function<void(COsXmlTask&)>;

    explicit OsEventLibrary(const char* unit) : m_unit(unit) {}  // whose lines its failures are in the log

    EOSSTS Load(const std::string& path);
    bool IsLoaded() const { return m_entry != nullptr; }
    void Free();

    // The reply is the library's, until the next task; it may be null. A library that throws has failed.
    const char* Pass(const char* task);
    // A task of one command; they are numbered from 1 after each load. Empty when there is no reply.
    std::string Send(const std::string& command, const Arguments& arguments = nullptr);

    static std::string StatusOf(const std::string& reply);  // in lower case

private:
    const char* const m_unit;
    COsFile m_file;
    const char* (*m_entry)(const char*) = nullptr;
    int m_nexttask = 1;
};
