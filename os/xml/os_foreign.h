#pragma once

#include <cxxabi.h>

#include <cerrno>

#include "os/xml/os_cosxmltask.h"

// Hands a task to a library that isn't ours. When that throws, it is reported, and the reply is "fail".
template <class Entry, class Text, class Report>
const char* OsCallForeign(Entry entry, Text task, Report crashed)
{
    try {
        errno = 0;
        const char* const reply = entry(task);
        errno = 0;
        return reply;
    } catch (const abi::__forced_unwind&) {
        throw;
    } catch (...) {
        crashed();
        return COsXmlTask::ReportStatusFail();
    }
}
