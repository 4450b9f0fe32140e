#pragma once

// While one lives, image processing has ten seconds in all to answer the calling thread: somebody ends the scan, or closes
// the application. A partner that hasn't answered by then is given up.
class DevLeaving {
public:
    DevLeaving();
    ~DevLeaving();
    DevLeaving(const DevLeaving&) = delete;
    DevLeaving& operator=(const DevLeaving&) = delete;

    // Whether a partner that is late for the calling thread is given up.
    static bool IsUnderWay();
    // How many milliseconds the next wait may take: the usual ones, unless somebody leaves or sets up.
    static unsigned Patience(unsigned usual);

private:
    const bool m_outermost;
};

// While one lives, image processing has a minute for each answer to the calling thread: it only hears what comes, and an
// application with one thread can't end the wait. The next scan starts it again.
class DevSettingUp {
public:
    DevSettingUp();
    ~DevSettingUp();
    DevSettingUp(const DevSettingUp&) = delete;
    DevSettingUp& operator=(const DevSettingUp&) = delete;

private:
    const bool m_outermost;
};
