// Writes a task, an XML text of commands and arguments, piece by piece into one buffer. COsXmlTask
// hands its calls to COsXmlTaskImpl, whose Append adds text and whose WriteValue overwrites fixed
// places in the start tag. The order is StartTask, then StartCommand, AddArgument and
// FinalizeCommand in balance, then FinalizeTask, which fills in the byte count. A misstep sets an
// error flag that lasts until a reset or the next start, so one check at the end is enough. Static
// functions read a task's id, renumber a reply or return a ready-made one.
#define OS_UNIT "os_cosxmltask"

#include "os/xml/os_cosxmltask.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>
#include <initializer_list>
#include <string>
#include <string_view>

#include "os/core/os_guards.h"
#include "os/core/os_habits.h"
#include "os/xml/os_cosxml.h"

namespace {

// A floor, not a default: a smaller size given to the constructor is raised to it.
constexpr uint32_t kTaskMinSize = 65536;
constexpr size_t kTaskPrettifySpare = 8200;
constexpr int kTaskMaxIndentation = 10;
// The largest 64-bit number, 18446744073709551615, has 20 digits, so this width holds whatever
// WriteValue is given.
constexpr size_t kTaskValueDigits = 20;

// The places of the attributes' values are fixed, so that they can be written afterwards.
constexpr std::string_view kTaskHeader =
    "<task bytes='@2222222222222222222' id='@1111111111111111111' reply='00000000000000000000'>\n";
// The offsets add up along the header: 13 characters before the first value, 13 + 20 + 6 = 39
// before the second, 39 + 20 + 9 = 68 before the third.
constexpr size_t kTaskBytes = 13;
constexpr size_t kTaskId = 39;
constexpr size_t kTaskReply = 68;
constexpr size_t kTaskHeaderEnd = 89;  // the '>'
// Stops the build when header and offsets no longer agree. The @ is not a digit, so
// COsXml::GetTaskPropertyId reads an id that was never written as 0.
static_assert(kTaskHeader.size() == 91 && kTaskHeader[kTaskBytes] == '@' && kTaskHeader[kTaskId] == '@' &&
              kTaskHeader.substr(kTaskReply, 2) == "00" && kTaskHeader[kTaskHeaderEnd] == '>');
constexpr std::string_view kTaskEnd = "</task>\n";

// Builds a complete reply at compile time. The byte count comes as its last three digits behind 17
// zeros and is 151 plus the length of the word: 151 + 7 = 158 for success.
#define TASK_REPLY(bytes, word)                                   \
    "<task bytes='00000000000000000" bytes                        \
    "' id='00000000000000000000' reply='00000000000000000000'>\n" \
    "\t<reportstatus>\n\t\t<status>" word "</status>\n\t</reportstatus>\n</task>"
constexpr char kReplySuccess[] = TASK_REPLY("158", "success");
constexpr char kReplyFail[] = TASK_REPLY("155", "fail");
constexpr char kReplyBusy[] = TASK_REPLY("155", "busy");
constexpr char kReplyDisconnected[] = TASK_REPLY("163", "disconnected");
constexpr char kReplyNotavailable[] = TASK_REPLY("163", "notavailable");
constexpr char kReplyNotowner[] = TASK_REPLY("159", "notowner");
constexpr char kReplyTimeout[] = TASK_REPLY("158", "timeout");
#undef TASK_REPLY
// sizeof includes the terminator, which the byte count leaves out, hence the + 1.
static_assert(sizeof(kReplySuccess) == 158 + 1 && sizeof(kReplyFail) == 155 + 1 && sizeof(kReplyBusy) == 155 + 1 &&
              sizeof(kReplyDisconnected) == 163 + 1 && sizeof(kReplyNotavailable) == 163 + 1 &&
              sizeof(kReplyNotowner) == 159 + 1 && sizeof(kReplyTimeout) == 158 + 1);

// Several threads answer through the same counter.
OsSpinWord s_pvpLockReply = 0;

// Counts up before it returns, so a counter at 0 gives 1 first. The lock keeps two threads that
// come through here from getting the same number.
int TaskNextId(int* counter)
{
    const OsSpinGuard lock(s_pvpLockReply);
    return ++*counter;
}

// snprintf ends with a terminator, which must not reach the text, where the closing quote follows
// the value. So the digits are made aside and 20 characters copied: 158 becomes 17 zeros and 158.
void TaskWriteValue(char* at, uint64_t number)
{
    char digits[kTaskValueDigits + 1];
    snprintf(digits, sizeof(digits), "%020llu", static_cast<unsigned long long>(number));
    memcpy(at, digits, kTaskValueDigits);
}

}  // namespace

// A named writer holds no pointer to its buffer and looks it up at each use, while length, depth
// and offsets stay in the object. These describe what this writer wrote, so another writer of the
// same name can replace the text without their changing.
class COsXmlTaskImpl {
public:
    // A null or empty name gives the writer a buffer of its own. If no buffer can be had, the
    // error flag is set from the start.
    COsXmlTaskImpl(const char* a_szName, uint32_t a_u32Size) : m_u32Size(std::max(a_u32Size, kTaskMinSize))
    {
        if (a_szName)
            snprintf(m_szName, sizeof(m_szName), "%s", a_szName);
        if (!*m_szName) {
            m_buffer = OsPtr<char>(OsAlloc(m_u32Size));
            if (!m_buffer)
                OsLogSerious("OsMemAlloc failed");
        }
        m_blError = !Buffer();
    }

    ~COsXmlTaskImpl()
    {
        if (*m_szName && g_posmem)
            g_posmem->ThreadSafeFree(m_szName, OS_UNIT, __LINE__, OS_LOG_MEMORY);
    }

    // The own buffer, or the calling thread's one of that name.
    char* Buffer()
    {
        if (!*m_szName)
            return m_buffer.get();
        return g_posmem
                   ? static_cast<char*>(g_posmem->ThreadSafeAlloc(m_szName, m_u32Size, OS_UNIT, __LINE__, OS_LOG_MEMORY))
                   : nullptr;
    }

    // Resets text, offsets, depth and order, and the error flag too if there is a buffer. An own
    // buffer is zeroed as far as it was written, but at least one byte, so that it reads as an
    // empty text.
    void Clear()
    {
        char* const buffer = Buffer();
        // Another writer may have left a longer text in a named buffer.
        if (buffer)
            memset(buffer, 0, *m_szName ? m_u32Size : std::max<size_t>(m_sizetUsed, 1));
        m_sizetLength = m_sizetUsed = 0;
        // 0 marks a place as unknown; until it is set again, SetId, SetReplyId and SetBytes write
        // nothing.
        m_sizetBytes = m_sizetId = m_sizetReply = 0;
        m_blStarted = m_blInCommand = false;
        m_u32Depth = 0;
        m_blError = !buffer;
    }

    // A negative task id leaves the placeholder for a later SetId, and a reply id of 0 leaves the
    // header's zeros. A negative reply id goes on to SetReplyId, which sets the error.
    void StartTask(int a_nTaskId, int a_nReplyId, const char* a_szStatus, const char* a_szStatusInfo)
    {
        Clear();
        m_blStarted = true;
        if (!Append(0, {kTaskHeader}))
            return;
        // Set once the header stands in the buffer, and before the calls below, which write to
        // these places.
        m_sizetBytes = kTaskBytes;
        m_sizetId = kTaskId;
        m_sizetReply = kTaskReply;
        if (a_nTaskId >= 0)
            WriteValue(m_sizetId, a_nTaskId);
        if (a_nReplyId != 0)
            SetReplyId(a_nReplyId);
        if (a_szStatus && *a_szStatus)
            AddStatus(a_szStatus, a_szStatusInfo);
    }

    // The indentation serves as the starting depth: with 2, the root gets two tabs and the first
    // command must come with depth 3. Above 0 the root counts as an open command and takes
    // arguments at once.
    void StartNonTask(const char* a_szRoot, uint32_t a_u32Indentation)
    {
        Clear();
        if (!IsNamed(a_szRoot))
            return;
        m_blStarted = true;
        m_u32Depth = a_u32Indentation;
        m_blInCommand = a_u32Indentation > 0;
        Append(a_u32Indentation, {"<", a_szRoot, ">\n"});
    }

    // The caller states the depth so that a command left open shows up. After StartTask the first
    // command has depth 1, and another one with depth 1 is refused until FinalizeCommand has
    // closed the first. A refused command writes nothing and leaves the depth alone.
    void StartCommand(const char* a_szName, uint32_t a_u32Depth)
    {
        if (!IsNamed(a_szName) || !IsInOrder(m_blStarted))
            return;
        if (a_u32Depth != m_u32Depth + 1) {
            OsLogSerious("xmltask>>> depth error...%d, must be %d", static_cast<int>(a_u32Depth),
                         static_cast<int>(m_u32Depth + 1));
            m_blError = true;
            return;
        }
        // The depth rises even if Append then fails, so the matching FinalizeCommand still
        // balances it.
        m_u32Depth = a_u32Depth;
        m_blInCommand = true;
        Append(m_u32Depth, {"<", a_szName, ">\n"});
    }

    // Returns the depth that is left, or the unchanged one after an error. The writer keeps the
    // depth but not the names, so the caller must pass the name that StartCommand got.
    uint32_t FinalizeCommand(const char* a_szName)
    {
        if (!IsNamed(a_szName) || !IsInOrder(m_blStarted && m_blInCommand))
            return m_u32Depth;
        if (m_u32Depth == 0) {
            OsLogSerious("xmltask>>> depth error...0, must be 1 or more");
            m_blError = true;
            return 0;
        }
        Append(m_u32Depth, {"</", a_szName, ">\n"});
        --m_u32Depth;
        m_blInCommand = m_u32Depth > 0;
        return m_u32Depth;
    }

    // The value goes in as it is, so markup in it needs a_blCdata. a_blNoIndent drops the tabs and
    // also the demand for an open command; without a_blCheckOrder the order is not tested at all.
    void AddArgument(const char* a_szName, const char* a_szValue, bool a_blNoIndent, bool a_blCheckOrder, bool a_blCdata)
    {
        if (!a_szName || !a_szValue) {
            OsLogSerious("xmltask>>> a_pszName or a_pszValue is null...");
            m_blError = true;
            return;
        }
        if (a_blCheckOrder && !IsInOrder(m_blStarted && (m_blInCommand || a_blNoIndent)))
            return;
        if (a_blCdata && strstr(a_szValue, "]]>")) {
            // Whatever follows would be read as elements.
            OsLogSerious("xmltask>>> value ends its own CDATA section...<%s>", a_szName);
            m_blError = true;
            return;
        }
        // One call for the whole line, so that an overflow cannot leave half an element behind.
        Append(a_blNoIndent ? 0 : m_u32Depth + 1,
               {"<", a_szName, a_blCdata ? "><![CDATA[" : ">", a_szValue, a_blCdata ? "]]></" : "</", a_szName, ">\n"});
    }

    // The fixed depth of 1 means that no other command may be open. The info goes into a CDATA
    // section and may hold markup. A null status sets the error, but the command is still closed
    // again.
    void AddStatus(const char* a_szStatus, const char* a_szStatusInfo)
    {
        StartCommand("reportstatus", 1);
        AddArgument("status", a_szStatus, /*a_blNoIndent=*/false, /*a_blCheckOrder=*/true, /*a_blCdata=*/false);
        if (a_szStatusInfo && *a_szStatusInfo)
            AddArgument("statusinfo", a_szStatusInfo, /*a_blNoIndent=*/false, /*a_blCheckOrder=*/true, /*a_blCdata=*/true);
        FinalizeCommand("reportstatus");
    }

    // Takes the caller's XML over without a look at its tags or depth. A size of 0 reads up to the
    // terminator; another size is an upper bound, and an earlier terminator still ends the text.
    void AddPassThrough(const char* a_szXml, size_t a_sizetXml, int a_lIndentation)
    {
        if (!a_szXml) {
            OsLogSerious("xmltask>>> a_pszName is null...");
            m_blError = true;
            return;
        }
        if (!IsInOrder(m_blStarted))
            return;
        std::string_view text(a_szXml, a_sizetXml ? strnlen(a_szXml, a_sizetXml) : strlen(a_szXml));
        // A break in front would give an empty line behind a line that is already ended. A tab
        // left at the end would add to the tabs that the next Append brings.
        if (a_lIndentation <= 0) {
            if (text.starts_with('\n'))
                text.remove_prefix(1);
            if (Append(0, {text}) && m_sizetLength && Buffer()[m_sizetLength - 1] == '\t')
                Buffer()[--m_sizetLength] = 0;
            return;
        }
        // The caller's text brings one tab of its own.
        const uint32_t tabs = std::min(a_lIndentation, kTaskMaxIndentation) - 1;
        // An indentation of 3 puts two tabs before a line, and 50 is held to nine.
        while (!text.empty()) {
            // Without a further break, find gives npos and the min takes what is left: ab, a break
            // and cd go as 3 and then 2 characters.
            const size_t line = std::min(text.find('\n'), text.size() - 1) + 1;
            Append(tabs, {text.substr(0, line)});
            text.remove_prefix(line);
        }
    }

    // WriteValue takes an unsigned number, in which -1 would turn into 18446744073709551615, so
    // negative ids stop here.
    void SetId(int a_nTaskId)
    {
        if (a_nTaskId < 0) {
            OsLogSerious("xmltask>>> a_nTaskId is negative...");
            m_blError = true;
            return;
        }
        WriteValue(m_sizetId, a_nTaskId);
    }

    void SetReplyId(int a_nReplyId)
    {
        if (a_nReplyId < 0) {
            OsLogSerious("xmltask>>> a_nReplyId is negative...");
            m_blError = true;
            return;
        }
        WriteValue(m_sizetReply, a_nReplyId);
    }

    // Takes the full 64 bits, which SetReplyId with its int cannot; FixReplyTaskAttributes passes
    // on the request's id this way.
    void SetReplyValue(uint64_t a_u64ReplyId) { WriteValue(m_sizetReply, a_u64ReplyId); }

    // Measures the text itself instead of using m_sizetLength, so a change made through
    // GetTaskBuffer counts too.
    void SetBytes()
    {
        if (const char* const buffer = Buffer())
            WriteValue(m_sizetBytes, strlen(buffer));
        else
            m_blError = true;
    }

    // Needs the commands closed, which means depth 0. The byte count is written last: the end tag
    // and Prettify change the length, while 20 digits over 20 characters do not.
    void FinalizeTask(bool a_blKeepBytes, bool a_blPrettify)
    {
        if (!IsInOrder(m_blStarted && !m_blInCommand))
            return;
        if (m_u32Depth != 0) {
            OsLogSerious("xmltask>>> depth error...%d, must be 0", static_cast<int>(m_u32Depth));
            m_blError = true;
            return;
        }
        // From here on the task counts as closed, even if its end tag no longer fits.
        m_blStarted = false;
        if (m_sizetLength + kTaskEnd.size() >= m_u32Size) {
            OsLogSerious("buffer overflow...%d", static_cast<int>(m_sizetLength + kTaskEnd.size()));
            m_blError = true;
            return;
        }
        if (!Append(0, {kTaskEnd}))
            return;
        if (a_blPrettify)
            Prettify();
        if (!a_blKeepBytes)
            WriteValue(m_sizetBytes, m_sizetLength);
    }

    // The length then counts the terminator: a root named a without indentation gives 4 + 5 = 9
    // characters and a Size of 10.
    void FinalizeNonTask(const char* a_szRoot)
    {
        if (!IsNamed(a_szRoot) || !IsInOrder(m_blStarted && (!m_blInCommand || m_u32Depth > 0)))
            return;
        // Those who store the text write its terminator along.
        if (Append(m_u32Depth, {"</", a_szRoot, ">\n"}))
            ++m_sizetLength;
        m_blStarted = m_blInCommand = false;
        m_u32Depth = 0;
    }

    // Takes over a finished text so that SetId, SetReplyId and SetBytes can change its values. It
    // does not start the writer, so StartCommand and FinalizeTask stay out of order. A text that
    // does not fit gives OS_STS_FAIL and an empty buffer.
    EOSSTS SetTaskBuffer(const char* a_szTask)
    {
        char* const buffer = Buffer();
        if (!buffer || !a_szTask) {
            OsLogSerious("GetXmlTaskBuffer failed...");
            m_blError = true;
            return OS_STS_FAIL;
        }
        const std::string text(a_szTask);  // which may be the buffer itself
        Clear();
        if (!Append(0, {text}))
            return OS_STS_FAIL;
        // Gives the offset of a value, or 0 if the attribute is missing or its closing quote is
        // not exactly 20 characters on. An id of one digit therefore stays as it is whatever SetId
        // gets, as 20 digits would run over the text behind it.
        const auto place = [&](std::string_view attribute) {
            const size_t found = text.find(attribute);
            const size_t value = found + attribute.size();
            // Only a value of the full width can be written over.
            return found != text.npos && text.find('\'', value) == value + kTaskValueDigits ? value : 0;
        };
        m_sizetBytes = place("bytes='");
        m_sizetId = place("id='");
        m_sizetReply = place("reply='");
        return OS_STS_SUCCESS;
    }

    size_t Size() const { return m_sizetLength; }
    // Reading leaves the flag set unless a reset is asked for.
    bool IsError(bool a_blReset) { return a_blReset ? std::exchange(m_blError, false) : m_blError; }

private:
    // Refuses null alone; an empty name passes.
    bool IsNamed(const char* a_szName)
    {
        if (a_szName)
            return true;
        OsLogSerious("xmltask>>> a_pszName is null...");
        m_blError = true;
        return false;
    }

    bool IsInOrder(bool a_blInOrder)
    {
        if (a_blInOrder)
            return true;
        const char* const buffer = Buffer();
        OsLogError("xmltask>>> out of order...<%s>", buffer ? buffer : "");
        m_blError = true;
        return false;
    }

    // Everything or nothing, and always a terminator behind it.
    bool Append(uint32_t a_u32Tabs, std::initializer_list<std::string_view> a_texts)
    {
        char* const buffer = Buffer();
        size_t length = a_u32Tabs;
        for (const std::string_view text : a_texts)
            length += text.size();
        // The new text must stay below the free space, to leave a byte for the terminator: with 6
        // bytes free, 5 characters fit. The subtraction cannot wrap, as m_sizetLength never passes
        // m_u32Size.
        if (!buffer || length >= m_u32Size - m_sizetLength) {
            if (buffer)
                OsLogSerious("xmltask>>> overflow...");
            m_blError = true;
            return false;
        }
        char* at = buffer + m_sizetLength;
        at = std::fill_n(at, a_u32Tabs, '\t');
        for (const std::string_view text : a_texts) {
            memcpy(at, text.data(), text.size());
            at += text.size();
        }
        *at = 0;
        m_sizetLength += length;
        // Does not fall when AddPassThrough takes a tab back or Prettify shortens the text, so
        // Clear still reaches as far as the writer got.
        m_sizetUsed = std::max(m_sizetUsed, m_sizetLength);
        return true;
    }

    // Nothing happens as long as no place is known.
    void WriteValue(size_t a_sizetOffset, uint64_t a_u64Number)
    {
        char* const buffer = Buffer();
        if (!buffer)
            m_blError = true;
        else if (a_sizetOffset)
            TaskWriteValue(buffer + a_sizetOffset, a_u64Number);
    }

    // If there is no memory, the formatting fails or the result leaves no byte for a terminator,
    // the text stays as written and no error is set. The scratch buffer is needed because the text
    // is the input at the same time.
    void Prettify()
    {
        char* const buffer = Buffer();
        const OsPtr<char> scratch(OsAlloc(m_sizetLength + kTaskPrettifySpare));
        if (!scratch || COsXml::Prettify(scratch.get(), m_sizetLength + kTaskPrettifySpare, buffer, m_sizetLength, false, 0,
                                         true) != OS_STS_SUCCESS)
            return;
        const size_t length = strlen(scratch.get());
        if (length >= m_u32Size)
            return;
        // Without this, a shorter result would be followed by the end of the old text.
        memset(buffer, 0, m_sizetLength);
        memcpy(buffer, scratch.get(), length);
        m_sizetLength = length;
        m_sizetUsed = std::max(m_sizetUsed, length);
    }

    OsPtr<char> m_buffer;
    size_t m_sizetLength = 0;
    size_t m_sizetUsed = 0;  // how far the own buffer has been written since the last Clear
    // Offsets of the values' first characters. 0 can mean unknown because an attribute's name
    // stands before its value.
    size_t m_sizetBytes = 0;
    size_t m_sizetId = 0;
    size_t m_sizetReply = 0;
    bool m_blStarted = false;
    // True while the depth is above 0.
    bool m_blInCommand = false;
    // Empty for a writer with its own buffer; a longer name is cut to 63 characters.
    char m_szName[64] = {};
    const uint32_t m_u32Size;
    // The number of open commands, plus the indentation given to StartNonTask.
    uint32_t m_u32Depth = 0;
    bool m_blError = false;
};

COsXmlTask::COsXmlTask(const char* a_szName, uint32_t a_u32Size)
    : m_posxmltaskimpl(OsNew<COsXmlTaskImpl>(a_szName, a_u32Size))
{
}

COsXmlTask::~COsXmlTask()
{
    OsDelete(m_posxmltaskimpl);
}

void COsXmlTask::Clear()
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->Clear();
}

void COsXmlTask::StartTask(int a_nTaskId, int a_nReplyId, const char* a_szStatus, const char* a_szStatusInfo)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->StartTask(a_nTaskId, a_nReplyId, a_szStatus, a_szStatusInfo);
}

void COsXmlTask::StartNonTask(const char* a_szRoot, uint32_t a_u32Indentation)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->StartNonTask(a_szRoot, a_u32Indentation);
}

void COsXmlTask::StartCommand(const char* a_szName, uint32_t a_u32Depth)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->StartCommand(a_szName, a_u32Depth);
}

uint32_t COsXmlTask::FinalizeCommand(const char* a_szName)
{
    OS_FORWARD(m_posxmltaskimpl, 0);
    return m_posxmltaskimpl->FinalizeCommand(a_szName);
}

void COsXmlTask::AddArgument(const char* a_szName, const char* a_szValue, bool a_blNoIndent, bool a_blCheckOrder)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->AddArgument(a_szName, a_szValue, a_blNoIndent, a_blCheckOrder, false);
}

void COsXmlTask::AddArgument(const char* a_szName, int a_nValue, bool a_blNoIndent)
{
    AddArgument(a_szName, static_cast<long>(a_nValue), a_blNoIndent);
}

void COsXmlTask::AddArgument(const char* a_szName, long a_lValue, bool a_blNoIndent)
{
    // A 64-bit long takes at most 20 characters, sign included. to_chars writes no terminator, so
    // the last byte is held back for the 0 that is set where it stopped.
    char digits[24];
    *std::to_chars(digits, std::end(digits) - 1, a_lValue).ptr = 0;
    AddArgument(a_szName, digits, a_blNoIndent);
}

void COsXmlTask::AddArgument(const char* a_szName, unsigned int a_uValue, bool a_blNoIndent)
{
    AddArgument(a_szName, static_cast<unsigned long>(a_uValue), a_blNoIndent);
}

void COsXmlTask::AddArgument(const char* a_szName, unsigned long a_ulValue, bool a_blNoIndent)
{
    char digits[24];
    *std::to_chars(digits, std::end(digits) - 1, a_ulValue).ptr = 0;
    AddArgument(a_szName, digits, a_blNoIndent);
}

void COsXmlTask::AddArgumentDouble(const char* a_szName, double a_dValue, bool a_blNoIndent)
{
    char digits[336];  // the largest number has 309 digits before the point
    // Six digits follow the point, so 0.1234567 arrives as 0.123457. With sign, point and
    // terminator, the longest result takes 309 + 9 = 318 bytes.
    snprintf(digits, sizeof(digits), "%f", a_dValue);
    AddArgument(a_szName, digits, a_blNoIndent);
}

void COsXmlTask::AddArgumentHexPtr(const char* a_szName, const void* a_pvValue)
{
    // Sixteen hex digits and the terminator. Leading zeros keep the width fixed, and there is no
    // prefix: an address of 255 gives fourteen zeros and ff.
    char digits[17];
    snprintf(digits, sizeof(digits), "%016llx", static_cast<unsigned long long>(reinterpret_cast<uintptr_t>(a_pvValue)));
    AddArgument(a_szName, digits);
}

// Wraps the value whatever it holds. A value that contains the end of a CDATA section is refused
// and sets the error.
void COsXmlTask::AddArgumentSafe(const char* a_szName, const char* a_szValue)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->AddArgument(a_szName, a_szValue, /*a_blNoIndent=*/false, /*a_blCheckOrder=*/true, /*a_blCdata=*/true);
}

void COsXmlTask::AddArgumentCheck(const char* a_szName, const char* a_szValue)
{
    OS_FORWARD(m_posxmltaskimpl);
    // The wrapper is added just for a value with an angle bracket. Null must not reach strpbrk; it
    // goes on to AddArgument, which reports it.
    const bool markup = a_szValue && strpbrk(a_szValue, "<>");
    m_posxmltaskimpl->AddArgument(a_szName, a_szValue, false, true, markup);
}

void COsXmlTask::AddStatus(const char* a_szStatus)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->AddStatus(a_szStatus, nullptr);
}

void COsXmlTask::AddPassThrough(const char* a_szXml, size_t a_sizetXml, int a_lIndentation)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->AddPassThrough(a_szXml, a_sizetXml, a_lIndentation);
}

void COsXmlTask::SetId(int a_nTaskId)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->SetId(a_nTaskId);
}

void COsXmlTask::SetReplyId(int a_nReplyId)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->SetReplyId(a_nReplyId);
}

void COsXmlTask::SetBytes()
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->SetBytes();
}

void COsXmlTask::FinalizeTask(bool a_blKeepBytes, bool a_blPrettify)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->FinalizeTask(a_blKeepBytes, a_blPrettify);
}

void COsXmlTask::FinalizeNonTask(const char* a_szRoot)
{
    OS_FORWARD(m_posxmltaskimpl);
    m_posxmltaskimpl->FinalizeNonTask(a_szRoot);
}

// Hands out the live buffer, not a copy, so the next start or Clear empties what the caller holds.
char* COsXmlTask::GetTaskBuffer()
{
    OS_FORWARD(m_posxmltaskimpl, nullptr);
    return m_posxmltaskimpl->Buffer();
}

EOSSTS COsXmlTask::SetTaskBuffer(const char* a_szTask)
{
    OS_FORWARD(m_posxmltaskimpl, OS_STS_FAIL);
    return m_posxmltaskimpl->SetTaskBuffer(a_szTask);
}

size_t COsXmlTask::Size()
{
    OS_FORWARD(m_posxmltaskimpl, 0);
    return m_posxmltaskimpl->Size();
}

bool COsXmlTask::IsError(bool a_blReset)
{
    OS_FORWARD(m_posxmltaskimpl, false);
    return m_posxmltaskimpl->IsError(a_blReset);
}

// An id that is not 20 digits closed by a quote is logged, but its digits still count: a short id
// of 5 gives a log entry and 5. Without an id the result is 0.
int COsXmlTask::GetTaskId(const char* a_szTask)
{
    if (!a_szTask) {
        OsLogSerious("a_szTask is NULL...");
        return 0;
    }
    a_szTask += strspn(a_szTask, "\t\n\r ");
    if (strncmp(a_szTask, "<task", 5) != 0) {
        OsLogSerious("a_szTask does not start with: <task");
        return 0;
    }
    // Ends at the next angle bracket, so the id of an element inside the task is not taken for the
    // task's own.
    const std::string_view tag(a_szTask + 1, strcspn(a_szTask + 1, "<>"));
    const size_t attribute = tag.find("id='");
    const std::string_view value = attribute == tag.npos ? std::string_view() : tag.substr(attribute + 4);
    const size_t digits = std::min(std::min(value.find_first_not_of("0123456789"), value.size()), kTaskValueDigits);
    if (digits != kTaskValueDigits || value.size() <= digits || value[digits] != '\'')
        OsLogSerious("a_szTask does not have a valid id=");
    uint64_t number = 0;
    // Without digits the range is empty and number stays 0, as it does for 20 digits that exceed
    // 64 bits.
    std::from_chars(value.data(), value.data() + digits, number);
    return static_cast<int>(number);
}

// Writes the reply anew with the next id, the request's id as its reply value and a fresh byte
// count. The result is the writer's buffer, a constant text or, without a writer, a counter or an
// end tag, the reply itself. The caller gets no memory of its own and must use the result before
// the writer starts again.
const char* COsXmlTask::FixReplyTaskAttributes(const char* a_szRequest, const char* a_szReply, COsXmlTask* a_posxmltask,
                                               int* a_pnTaskId)
{
    if (!a_szReply || !*a_szReply) {
        OsLogSerious("Lexicon call returned NULL");
        return ReportStatusFail();
    }
    const char* body = strchr(a_szReply, '>');
    const char* const end = body ? strstr(body, "</task>") : nullptr;
    if (!a_posxmltask || !a_posxmltask->m_posxmltaskimpl || !a_pnTaskId || !end)
        return a_szReply;
    ++body;
    // Drops one break behind the old start tag, because the new header ends with its own.
    if (*body == '\r' && body[1] == '\n')
        ++body;
    if (*body == '\n')
        ++body;
    const std::string lines(body, end);  // the reply may lie in the writer's own buffer

    uint64_t request = 0;
    // request stays 0 if the request is null or has no id.
    COsXml::GetTaskPropertyId(a_szRequest, &request);
    // Clears the writer's buffer, so a reply that lies there is gone from here on and lines takes
    // its place.
    a_posxmltask->StartTask(TaskNextId(a_pnTaskId), 0, nullptr, nullptr);
    a_posxmltask->m_posxmltaskimpl->SetReplyValue(request);
    if (!lines.empty())
        a_posxmltask->AddPassThrough(lines.c_str(), lines.size(), 0);
    a_posxmltask->FinalizeTask(false, false);
    // A body too long for the writer sets the error, and the constant failure reply goes out
    // instead of an incomplete task.
    return a_posxmltask->IsError(false) ? ReportStatusFail() : a_posxmltask->GetTaskBuffer();
}

// Only a start tag as StartTask writes it has room for the new values.
void COsXmlTask::FixDestroyReplyTaskAttributes(const char* a_szRequest, char* a_szReply, int* a_pnTaskId)
{
    if (!a_szReply || !a_pnTaskId)
        return;
    // Compares the fixed parts of the start tag and skips the values, which leaves characters 0 to
    // 12, 33 to 38, 59 to 67 and 88 to 89.
    const auto matches = [&](size_t from, size_t to) {
        return strncmp(a_szReply + from, kTaskHeader.data() + from, to - from) == 0;
    };
    const size_t length = strlen(a_szReply);
    // A reply in another layout stays as it is and uses up no id, since TaskNextId is called after
    // this test.
    if (length <= kTaskHeaderEnd || !matches(0, kTaskBytes) || !matches(kTaskBytes + kTaskValueDigits, kTaskId) ||
        !matches(kTaskId + kTaskValueDigits, kTaskReply) || !matches(kTaskReply + kTaskValueDigits, kTaskHeaderEnd + 1))
        return;
    uint64_t request = 0;
    COsXml::GetTaskPropertyId(a_szRequest, &request);
    // The length taken above still holds afterwards, as 20 digits replace 20 characters.
    TaskWriteValue(a_szReply + kTaskBytes, length);
    TaskWriteValue(a_szReply + kTaskId, TaskNextId(a_pnTaskId));
    TaskWriteValue(a_szReply + kTaskReply, request);
}

// clang-format off
const char* COsXmlTask::ReportStatusSuccess() { return kReplySuccess; }
// These texts are constants that last as long as the program. Their start tag has the layout of
// kTaskHeader, so a writable copy can go through FixDestroyReplyTaskAttributes to get its ids.
const char* COsXmlTask::ReportStatusFail() { return kReplyFail; }
const char* COsXmlTask::ReportStatusBusy() { return kReplyBusy; }
const char* COsXmlTask::ReportStatusDisconnected() { return kReplyDisconnected; }
const char* COsXmlTask::ReportStatusNotavailable() { return kReplyNotavailable; }
const char* COsXmlTask::ReportStatusNotowner() { return kReplyNotowner; }
const char* COsXmlTask::ReportStatusTimeout() { return kReplyTimeout; }
// clang-format on
