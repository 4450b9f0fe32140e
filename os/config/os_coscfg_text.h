#pragma once
// Small pieces that the configuration and its neighbours share: reading a short file or a program's output without a
// shell, comparing and cutting texts, and values that are worked out once per process.

#include <sched.h>
#include <sys/types.h>

#include <atomic>
#include <cstddef>
#include <cstring>
#include <string>
#include <string_view>
#include <type_traits>

// Reads at most size - 1 bytes and terminates them. Works for /proc, whose files have no size, and needs neither the
// memory manager nor the log. -1 when the file can't be opened; the buffer is empty then. `own` tells whether the file is
// OsIsOwnFile.
ssize_t OsCfgReadText(const char* path, char* buffer, size_t size, bool* own = nullptr);

// The settings that count only in such a file: the rows OS_CFG_OWN_TAG. They have the same names in every section.
bool OsCfgNeedsOwnFile(std::string_view setting);

// Runs a program without a shell (its name and its arguments, ended by a null) and reads what it prints, at most
// size - 1 bytes; the rest is thrown away. With errors its error output is read too. -1 when it can't be started, or
// hasn't ended in time: then it is killed, with all that it started. So it is once the descriptor `unwanted` is readable.
ssize_t OsCfgReadProgram(const char* const* arguments, char* buffer, size_t size, bool errors, int ms = 60000,
                         int unwanted = -1);

std::string OsCfgLower(std::string_view text);
std::string_view OsCfgTrim(std::string_view text);
std::string OsCfgReplaceAll(std::string text, std::string_view find, std::string_view put);
// These ignore letter case.
bool OsCfgIsSame(std::string_view first, std::string_view second);
bool OsCfgStartsWith(std::string_view text, std::string_view start);
bool OsCfgEndsWith(std::string_view text, std::string_view end);

// Before and behind the last '/'. Without one the folder is empty.
std::string_view OsCfgFolderOf(std::string_view path);
std::string_view OsCfgNameOf(std::string_view path);
// An element's content without its CDATA wrapper; empty when the document (may be null) has none.
std::string OsCfgElement(const char* document, const char* element);
// The rest of the first line that begins with the key; a tab ends a line too. Empty when there is none.
std::string_view OsCfgLineValue(std::string_view text, std::string_view key);

// A value that is worked out once per process. Threads that come first together all work it out, and the first result
// stands: no lock is held meanwhile, so the work may ask for other values or write to the log.
template <class T>
class OsCfgOnce {
    static_assert(std::is_trivially_copyable_v<T>);

public:
    // Null while nothing is kept.
    const T* Get() const { return m_state.load(std::memory_order_acquire) == kKept ? &m_value : nullptr; }

    const T* Keep(const T& value)
    {
        int state = kEmpty;
        if (m_state.compare_exchange_strong(state, kWriting, std::memory_order_acquire)) {
            memcpy(&m_value, &value, sizeof value);
            m_state.store(kKept, std::memory_order_release);
        }
        while (m_state.load(std::memory_order_acquire) != kKept)
            sched_yield();
        return &m_value;
    }

private:
    enum { kEmpty, kWriting, kKept };
    std::atomic<int> m_state{kEmpty};
    T m_value{};
};

// The same for a text. One that doesn't fit is kept as the empty text.
template <size_t Size>
class OsCfgOnceText {
public:
    const char* Get() const
    {
        const Text* const kept = m_text.Get();
        return kept ? kept->text : nullptr;
    }

    const char* Keep(const char* text)
    {
        Text copy{};
        if (strlen(text) < Size)
            strcpy(copy.text, text);
        return m_text.Keep(copy)->text;
    }

private:
    struct Text {
        char text[Size];
    };
    OsCfgOnce<Text> m_text;
};
