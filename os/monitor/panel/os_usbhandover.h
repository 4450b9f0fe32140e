#pragma once
// On USB the event channel holds the scanner's lock while it waits for a press. It lets go for the program that a press
// starts, and for each application that announces itself in the program-information file; when they have ended, it takes the
// scanner again.

#include <atomic>
#include <chrono>
#include <string>
#include <vector>

class COsUsb;

// The channel's monitor thread calls it, but for SetStartedProgram.
class OsUsbHandOver {
public:
    void Begin(COsUsb* transport, std::string programinfo);  // the transport is open and locked

    void SuspendForPress();                     // until SetStartedProgram, and then for as long as that program runs
    void SetStartedProgram(unsigned long pid);  // one that doesn't exist ends the wait
    void LetGo() { Suspend(); }                 // until the channel next needs the scanner
    // Lets go for an application that has come, and takes the scanner again when nobody needs it any more. True when the
    // channel has it.
    bool HoldScanner();
    // The scanner keeps the presses that it can't deliver meanwhile. What comes right after a program or an application has
    // given it back was meant for nobody.
    bool IsJustBack() const;

private:
    static constexpr unsigned long kAwaited = static_cast<unsigned long>(-1);

    void CheckProgramInfo();
    void Suspend();

    COsUsb* m_transport = nullptr;
    std::string m_programinfo;
    bool m_suspended = false;
    bool m_forpress = false;
    bool m_used = false;  // somebody has the scanner, or had it
    std::chrono::steady_clock::time_point m_back{};
    std::atomic<unsigned long> m_started{kAwaited};
    std::vector<unsigned long> m_applications;
};
