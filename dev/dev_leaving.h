#pragma once

// While one lives, image processing has ten seconds in all to answer the calling thread: somebody ends the scan, or closes
// the application. A partner that hasn't answered by then is given up.
class DevLeaving {
public:
    DevLeaving();
    ~DevLeaving();
    DevLeaving(const DevLeaving&) = delete;
    DevLeaving& operator=(const DevLeaving&) = delete;

    static bool IsUnderWay();
    // How many milliseconds the next wait may take: the usual ones, unless somebody leaves.
    static unsigned Patience(unsigned usual);

private:
    const bool m_outermost;
};
