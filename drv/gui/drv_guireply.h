#pragma once
// A task for the settings program while it is written, and the parts of a request.

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "drv/drv_text.h"

class COsXml;

enum EDRVSTS : int32_t { DRV_STS_SUCCESS = 0, DRV_STS_FAIL = 1, DRV_STS_BADVALUE = 7, DRV_STS_BADCMD = 22 };

inline constexpr size_t kDrvGuiDocumentBytes = 393216;  // the longest document, either way

// Writing stops at the first text that doesn't fit; End then leaves a bare "fail".
class DrvGuiReply {
public:
    void Begin(long long reply);
    void Status(EDRVSTS status);
    void Add(std::string_view xml);  // as it stands
    void Add(const char* xml) { Add(std::string_view(xml ? xml : "")); }
    // One element on a line of its own. Plain becomes CDATA when the text holds markup.
    void Plain(const char* name, std::string_view text, int depth = 2);
    void Cdata(const char* name, std::string_view text, int depth = 2);
    void Number(const char* name, long long number, int depth = 2);
    void Open(const char* name, int depth = 1);
    void Close(const char* name, int depth = 1);
    void End();

    bool IsFull() const { return m_full; }
    const std::string& Text() const { return m_text; }

    // Writes length and id into the start tag of a finished text.
    static void Stamp(std::string& text, unsigned long long id);

private:
    void Line(int depth, std::initializer_list<std::string_view> parts);

    std::string m_text;
    long long m_reply = 0;
    bool m_full = false;
};

// A number in the start tag of a task.
std::optional<long long> DrvGuiAttribute(std::string_view document, std::string_view name);

// Of the document's current element, which stays the current one. A null document has neither.
std::string DrvGuiContent(COsXml* request);  // what stands between its tags
std::vector<DrvElement> DrvGuiChildren(COsXml* request);
