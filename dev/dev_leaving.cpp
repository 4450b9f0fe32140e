#include "dev/dev_leaving.h"

#include <algorithm>
#include <chrono>

namespace {

using LeavingClock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLeavingTime{10};
constexpr std::chrono::milliseconds kLeavingLeast{1000};  // for a partner that is asked when another has used up the time

constinit thread_local LeavingClock::time_point t_leavingEnd{};

}  // namespace

DevLeaving::DevLeaving() : m_outermost(!IsUnderWay())
{
    if (m_outermost)
        t_leavingEnd = LeavingClock::now() + kLeavingTime;
}

DevLeaving::~DevLeaving()
{
    if (m_outermost)
        t_leavingEnd = {};
}

bool DevLeaving::IsUnderWay()
{
    return t_leavingEnd != LeavingClock::time_point{};
}

unsigned DevLeaving::Patience(unsigned usual)
{
    if (!IsUnderWay())
        return usual;
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(t_leavingEnd - LeavingClock::now());
    return std::min(usual, static_cast<unsigned>(std::max(left, kLeavingLeast).count()));
}
