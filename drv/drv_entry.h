#pragma once
// What the library's entry points share: the one session, the locks around it, and how a reply gets out.

#include <map>
#include <mutex>
#include <string>
#include <thread>

#include "drv/drv_turns.h"

class CDriver;

struct DrvShared {
    DrvTurns turns;
    std::mutex sessionlock;      // for the calls that must get through while a command waits; held only for moments
    CDriver* session = nullptr;  // changed in one's turn and under the lock, used in either
};
extern DrvShared g_drvshared;

// Copies that stand until the calling thread's next one: while one is read, another thread may get its own reply, or close
// the session.
class DrvReplies {
public:
    const char* Keep(const char* reply);

private:
    std::mutex m_lock;
    std::map<std::thread::id, std::string> m_replies;
};

// Runs a task for the host program: in the plain locale, and without letting an exception out.
const char* DrvEnter(const char* (*run)(const char* task), const char* task);
