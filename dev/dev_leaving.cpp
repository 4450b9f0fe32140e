#include "dev/dev_leaving.h"

#include <algorithm>
#include <chrono>
#include <utility>

namespace {

using LeavingClock = std::chrono::steady_clock;

constexpr std::chrono::seconds kLeavingTime{10};
constexpr std::chrono::milliseconds kLeavingLeast{1000};  // for a partner that is asked when another has used up the time

constexpr unsigned kSettingUpMs = 60000;

constinit thread_local LeavingClock::time_point t_leavingEnd{};
constinit thread_local bool t_settingUp = false;

bool LeavingHasEnd()
{
    return t_leavingEnd != LeavingClock::time_point{};
}

}  // namespace

DevLeaving::DevLeaving() : m_outermost(!LeavingHasEnd())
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
    return LeavingHasEnd() || t_settingUp;
}

unsigned DevLeaving::Patience(unsigned usual)
{
    if (t_settingUp)
        usual = std::min(usual, kSettingUpMs);
    if (!LeavingHasEnd())
        return usual;
    const auto left = std::chrono::duration_cast<std::chrono::milliseconds>(t_leavingEnd - LeavingClock::now());
    return std::min(usual, static_cast<unsigned>(std::max(left, kLeavingLeast).count()));
}

DevSettingUp::DevSettingUp() : m_outermost(!std::exchange(t_settingUp, true)) {}

DevSettingUp::~DevSettingUp()
{
    if (m_outermost)
        t_settingUp = false;
}
