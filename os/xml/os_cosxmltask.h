#pragma once
// Writes task documents and plain XML texts into one buffer, in strict order: start, commands with their arguments,
// end. A fault is logged, leaves the text as it was and raises an error flag that stays up until it is read with reset,
// cleared or a new document starts: test IsError before sending.

#include <cstddef>
#include <cstdint>

#include "os/core/os_def.h"

class COsXmlTaskImpl;

// One thread at a time.
class COsXmlTask {
public:
    // With a name the text lies in a buffer of that name that belongs to the calling thread; without one the writer
    // owns its buffer. The size is at least 65,536 bytes.
    COsXmlTask(const char* a_szName, uint32_t a_u32Size);
    ~COsXmlTask();
    COsXmlTask(const COsXmlTask&) = delete;
    COsXmlTask& operator=(const COsXmlTask&) = delete;

    void Clear();

    // A negative id is left open for SetId. A status adds the element reportstatus.
    void StartTask(int a_nTaskId, int a_nReplyId, const char* a_szStatus, const char* a_szStatusInfo);
    void StartNonTask(const char* a_szRoot, uint32_t a_u32Indentation);
    // The depth is the current one plus 1; a task's commands have 1.
    void StartCommand(const char* a_szName, uint32_t a_u32Depth);
    uint32_t FinalizeCommand(const char* a_szName);  // the new depth

    // Texts are written as they stand; AddArgumentSafe wraps them as CDATA.
    void AddArgument(const char* a_szName, const char* a_szValue, bool a_blNoIndent = false, bool a_blCheckOrder = true);
    void AddArgument(const char* a_szName, int a_nValue, bool a_blNoIndent = false);
    void AddArgument(const char* a_szName, long a_lValue, bool a_blNoIndent = false);
    void AddArgument(const char* a_szName, unsigned int a_uValue, bool a_blNoIndent = false);
    void AddArgument(const char* a_szName, unsigned long a_ulValue, bool a_blNoIndent = false);
    void AddArgumentDouble(const char* a_szName, double a_dValue, bool a_blNoIndent = false);
    void AddArgumentHexPtr(const char* a_szName, const void* a_pvValue);
    void AddArgumentSafe(const char* a_szName, const char* a_szValue);
    void AddArgumentCheck(const char* a_szName, const char* a_szValue);  // as CDATA when the value holds markup
    void AddStatus(const char* a_szStatus);
    // Ready-made text; length 0 means all of it.
    void AddPassThrough(const char* a_szXml, size_t a_sizetXml = 0, int a_lIndentation = 0);

    void SetId(int a_nTaskId);
    void SetReplyId(int a_nReplyId);
    void SetBytes();

    void FinalizeTask(bool a_blKeepBytes = false, bool a_blPrettify = false);
    void FinalizeNonTask(const char* a_szRoot);  // Size then counts the terminator too

    char* GetTaskBuffer();
    EOSSTS SetTaskBuffer(const char* a_szTask);
    size_t Size();
    bool IsError(bool a_blReset);

    static int GetTaskId(const char* a_szTask);

    // Turn what a called library answered into a reply of this process: a new id from the counter, the request's id
    // as reply. The first builds it in the writer, the second patches the text.
    static const char* FixReplyTaskAttributes(const char* a_szRequest, const char* a_szReply, COsXmlTask* a_posxmltask,
                                              int* a_pnTaskId);
    static void FixDestroyReplyTaskAttributes(const char* a_szRequest, char* a_szReply, int* a_pnTaskId);

    // Ready-made replies; never freed.
    static const char* ReportStatusSuccess();
    static const char* ReportStatusFail();
    static const char* ReportStatusBusy();
    static const char* ReportStatusDisconnected();
    static const char* ReportStatusNotavailable();
    static const char* ReportStatusNotowner();
    static const char* ReportStatusTimeout();

private:
    COsXmlTaskImpl* m_posxmltaskimpl;
};
