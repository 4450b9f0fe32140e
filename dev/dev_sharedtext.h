#pragma once

#include <atomic>

#include "os/core/text/os_cosstring.h"

// A text that one thread at a time rewrites while others may still be reading the former one.
template <size_t Size>
class DevSharedText {
public:
    // A text that doesn't fit leaves the former one.
    void Set(const char* text)
    {
        const unsigned next = (m_shown.load(std::memory_order_relaxed) + 1) % kTexts;
        if (COsString::SStrCpy(m_texts[next], Size, text))
            m_shown.store(next, std::memory_order_release);
    }
    const char* Get() const { return m_texts[m_shown.load(std::memory_order_acquire)]; }

private:
    static constexpr unsigned kTexts = 4;
    char m_texts[kTexts][Size] = {};
    std::atomic<unsigned> m_shown{0};
};
